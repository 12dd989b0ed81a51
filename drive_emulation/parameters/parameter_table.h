#pragma once
// The parameters of an emulated drive. Access and type of each row come from the shared parameter table;
// the folders add what the code knows: where the value lives and what a write does. A row that nobody has
// bound answers like a parameter that does not exist.
//
// To add a parameter: give its value a member of the axis (four bytes of its own, whatever its type: traces
// and monitors read 32 bits) and add a line to the parameter_binding table of your folder.

#include <cstddef>
#include <cstdint>
#include <span>

#include "parameters/parameter_message.h"
#include "parid_type.h"

namespace drive_emulation
{

/// Bits of parid_entry::flags.
namespace parid_flag
{
inline constexpr uint32_t readable = 0x1;
inline constexpr uint32_t writable = 0x2;
inline constexpr uint32_t type_shift = 2; // 6 bits
inline constexpr uint32_t read_callback = 1U << 14;
inline constexpr uint32_t while_on = 1U << 15; // writable while the controller is on
inline constexpr uint32_t target = 1U << 16;   // of cyclic data and function blocks
inline constexpr uint32_t pair = 1U << 18;     // the variable is an axis_position
inline constexpr uint32_t of_axis = 1U << 19;  // the variable is a member of the axis
inline constexpr uint32_t constant = 1U << 20; // the variable is not ours to write
} // namespace parid_flag

constexpr parid_type type_in(uint32_t flags)
{
    return static_cast<parid_type>(flags >> parid_flag::type_shift & 0x3F);
}

/// Where a parameter's value lives: a member of each axis, a variable of the module, a constant, or nowhere.
struct parameter_variable
{
    void* address;   ///< of a module variable or constant
    uint32_t offset; ///< of a member of pxc_axis
    uint32_t flags;  ///< parid_flag::of_axis or parid_flag::constant
};
inline constexpr parameter_variable no_variable{};
constexpr parameter_variable module_variable(void* address) { return {address, 0, 0}; }
constexpr parameter_variable constant(const void* address)
{
    return {const_cast<void*>(address), 0, parid_flag::constant};
}
constexpr parameter_variable axis_variable(size_t offset)
{
    return {nullptr, static_cast<uint32_t>(offset), parid_flag::of_axis};
}
/// AXIS(homing.mode): a member of the axis; needs axis_state.h.
#define AXIS(member) ::drive_emulation::axis_variable(offsetof(::drive_emulation::pxc_axis, member))

/// What the code adds to a row of the shared table.
struct parameter_binding
{
    uint16_t par_id;
    parameter_variable variable;
    write_function function;
};

struct parid_entry
{
    void* address;           ///< of a module variable; null: none, or a member of the axis
    uint32_t offset;         ///< of a member of the axis, with parid_flag::of_axis
    write_function function; ///< null for parameters that are only read
    uint32_t flags;

    parid_type type() const { return type_in(flags); }
    bool has(uint32_t flag) const { return (flags & flag) != 0; }
    bool exists() const { return address != nullptr || function != nullptr || has(parid_flag::of_axis); }
    void* variable(pxc_axis& axis) const
    {
        return has(parid_flag::of_axis) ? reinterpret_cast<char*>(&axis) + offset : address;
    }
};

/// Numbers below this one have a row of their own; function-block parameters follow.
inline constexpr uint16_t first_function_block_parid = 1800;
/// Parameters that only an emulated drive has.
inline constexpr uint16_t first_pxc_parid = 64200;
inline constexpr uint16_t last_pxc_parid = 64250;

/// Returns the bindings of one folder.
using binding_list = std::span<const parameter_binding> (*)();
/// Builds the table from the shared rows and the bindings of all folders; once, at the start.
void init_parameter_table(std::span<const binding_list> bindings);
/// Returns the row of a parameter, or null for function-block parameters and numbers that have none.
parid_entry* find_parameter(uint16_t par_id);
/// Returns the members of a record parameter, at most four; the rest is 0.
const uint16_t* record_members(uint16_t par_id);

/// Returns the bytes of a value of type byte to f32, and 0 for all others.
uint32_t value_length(parid_type type);
/// Takes a value from unaligned data, extended to 32 bits, and returns the byte behind it.
const uint8_t* msg_read_para(parid_type type, const uint8_t* from, uint32_t& value);
/// Appends a variable's value to unaligned data and returns the byte behind it.
uint8_t* msg_write_para(parid_type type, const void* variable, uint8_t* to);

/// Stores an accepted value in the parameter's own variable.
void store(pxc_axis& axis, const parid_frame* frame);

/// These serve one request; the caller has set the positions in `message` (begin_request) and looks at
/// message.resp_error_no.
void msg_rd(pxc_axis& axis, uint16_t par_id);
void msg_wr(pxc_axis& axis, uint16_t par_id);

/// Serves the read of a data block: the response announces its length, the data follow in segments.
void start_upload(pxc_axis& axis, const parid_entry& row, uint16_t par_id);

/// Returns the bindings of error records, data-block segments and function blocks.
std::span<const parameter_binding> message_parameters();

} // namespace drive_emulation
