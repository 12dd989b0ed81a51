#pragma once
// Wiring by parameter number: function blocks, traces, cyclic data and event starts take their values from,
// or write them to, the variable behind a parameter. The one place that turns numbers into variables.

#include <cstdint>

#include "failed.h"
#include "parameters/parameter_table.h"
#include "state/parameters.h"
#include "state/position.h"

namespace drive_emulation
{

struct encod_rec;

struct resolved_variable
{
    void* address; ///< null = not found
    uint32_t flags;
    write_function function;
    uint16_t parameter_index; ///< of a function-block parameter
    void* instance;

    parid_type type() const { return type_in(flags); }
};

/// Returns the variable of any parameter of this axis, those of function blocks included.
resolved_variable get_id_ptr(pxc_axis& axis, uint16_t par_id);
/// Returns the variable of a readable value of at most four bytes. Else it writes error 1017 and returns a null address.
resolved_variable get_id_ptr_rd(pxc_axis& axis, uint16_t par_id);
/// Returns the variable of a target of cyclic data or function blocks, or a null address, without an error, when it is none.
resolved_variable get_id_ptr_wr(pxc_axis& axis, uint16_t par_id);

/// The following return true when the source is refused; the response error is written, `source` unchanged.
/// Parameter 0 gives zeros.
Failed get_ax_pos_ptr(pxc_axis& axis, position_source& source, uint16_t par_id); ///< with encoder error
Failed get_intflo_ptr(pxc_axis& axis, position_source& source, uint16_t par_id); ///< and resets that error
Failed get_intflo_ptr_noencerr(pxc_axis& axis, position_source& source, uint16_t par_id);
Failed get_r4_ptr_rd(pxc_axis& axis, const float*& source, uint16_t par_id);
Failed get_i4_ptr_rd(pxc_axis& axis, const int32_t*& source, uint16_t par_id);
/// Takes any source that is not of `refused_type`, read as a word; `flags` gets the parameter's flags when it is given.
Failed check_set_id_ptr_rd(pxc_axis& axis, parid_type refused_type, uint16_t par_id, const int32_t*& source,
                           uint32_t* flags = nullptr);

/// Returns the encoder whose position the parameter shows, or null.
encod_rec* get_encoder_ptr(pxc_axis& axis, uint16_t par_id);
/// Clears the error flag of that encoder, unless its interface still shows the error.
void reset_ax_pos_enc_error(pxc_axis& axis, uint16_t par_id);

/// Lets a module-wide row read another variable. Returns true when refused.
Failed set_parid_varadr(uint16_t par_id, void* address);

/// Returns whether a raw address of a request lies, with its whole width, in a variable that a parameter shows.
bool is_parameter_memory(uint32_t address, uint32_t bytes);
/// Returns whether a trace may read there. As it only reads, that may be anywhere in the axis or the module's own data.
bool is_traceable_memory(const pxc_axis& axis, uint32_t address, uint32_t bytes);

} // namespace drive_emulation
