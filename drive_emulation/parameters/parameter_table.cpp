#include "parameters/parameter_table.h"

#include <algorithm>
#include <cstring>

#include "emulated_parameters.h"
#include "error_numbers.h"

namespace drive_emulation
{

namespace
{

parid_entry parid_tab[first_function_block_parid];
parid_entry pxc_parid_tab[last_pxc_parid - first_pxc_parid + 1];

/// An integer of n bytes, extended to 32 bits.
template <class T>
const uint8_t* take(const uint8_t* from, uint32_t& value)
{
    T raw;
    std::memcpy(&raw, from, sizeof(raw));
    value = static_cast<uint32_t>(static_cast<int32_t>(raw));
    return from + sizeof(raw);
}

} // namespace

parid_entry* find_parameter(uint16_t par_id)
{
    if (par_id < first_function_block_parid)
        return &parid_tab[par_id];
    if (par_id >= first_pxc_parid && par_id <= last_pxc_parid)
        return &pxc_parid_tab[par_id - first_pxc_parid];
    return nullptr;
}

void init_parameter_table(std::span<const binding_list> bindings)
{
    std::memset(parid_tab, 0, sizeof(parid_tab));
    std::memset(pxc_parid_tab, 0, sizeof(pxc_parid_tab));
    for (const binding_list parameters : bindings)
        for (const parameter_binding& binding : parameters()) {
            parid_entry& row = *find_parameter(binding.par_id);
            row.address = binding.variable.address;
            row.offset = binding.variable.offset;
            row.function = binding.function;
            row.flags = binding.variable.flags;
        }
    for (const emulated_drive::row& shared : emulated_drive::rows) {
        parid_entry& row = *find_parameter(shared.par_id);
        if (row.exists())
            row.flags |= shared.flags;
    }
}

const uint16_t* record_members(uint16_t par_id)
{
    // The shared rows are sorted by number.
    return std::ranges::lower_bound(emulated_drive::rows, par_id, {}, &emulated_drive::row::par_id)->member;
}

uint32_t value_length(parid_type type)
{
    switch (type) {
    case parid_type::byte:
    case parid_type::i8:
    case parid_type::u8: return 1;
    case parid_type::i16:
    case parid_type::u16: return 2;
    case parid_type::i32:
    case parid_type::u32:
    case parid_type::f32: return 4;
    default: return 0;
    }
}

const uint8_t* msg_read_para(parid_type type, const uint8_t* from, uint32_t& value)
{
    switch (type) {
    case parid_type::byte:
    case parid_type::u8: return take<uint8_t>(from, value);
    case parid_type::i8: return take<int8_t>(from, value);
    case parid_type::i16: return take<int16_t>(from, value);
    case parid_type::u16: return take<uint16_t>(from, value);
    case parid_type::i32:
    case parid_type::u32:
    case parid_type::f32:
    case parid_type::block: return take<uint32_t>(from, value);
    case parid_type::none: return from;
    default: write_error_resp(error::parameter_unknown); return from;
    }
}

uint8_t* msg_write_para(parid_type type, const void* variable, uint8_t* to)
{
    const uint32_t length = value_length(type);
    if (length == 4)
        std::memcpy(to, variable, 4);
    else if (length == 2)
        std::memcpy(to, variable, 2);
    else if (length == 1)
        *to = *static_cast<const uint8_t*>(variable);
    return to + length;
}

void store(pxc_axis& axis, const parid_frame* frame)
{
    std::memcpy(find_parameter(frame->par_id)->variable(axis), frame->value, sizeof(uint32_t));
}

} // namespace drive_emulation
