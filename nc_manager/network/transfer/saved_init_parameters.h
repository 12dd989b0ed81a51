/// Contents of an axis structure are kept in init-parameter modules: byte ranges of the structure, each with its place.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"
#include "init_parameter_module.h"

#include <cstdint>

namespace nc_manager
{

/// A range of bytes in an axis structure.
struct structure_range
{
    uint16_t length;
    uint16_t offset;
};

/// What a block of a module has in common with the window that is to be saved.
struct common_range
{
    uint16_t count;         ///< bytes, 0 = nothing
    uint16_t source_offset; ///< in the structure
};

/// Returns where the common bytes lie in the block.
uint16_t get_ipar_copy_shift(const nc_init_par_block& block, const structure_range& window,
                             common_range& common);

struct init_parameters_to_save
{
    const nc_object& object;
    const DRX40AXIS_typ& source; ///< of the values
    const char* module;          ///< its name; a module that exists keeps what lies outside the window
    structure_range window;
    bool must_exist;
};

/// Saves the parameters into their module. Returns true when that fails.
Failed rzt_cmd_save_init_par(const global_block& manager, const init_parameters_to_save& job, uint32_t& ident,
                             nc_err_rec& error);

} // namespace nc_manager
