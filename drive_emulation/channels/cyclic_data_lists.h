#pragma once
// Which parameters travel in the cyclic user data: a list that is written from the data to the drive, records
// that are read into the data from the drive, and four monitor values.

#include <cstdint>
#include <span>

#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_table.h"

namespace drive_emulation
{

inline constexpr uint32_t todrv_entries = 10;
inline constexpr uint32_t frdrv_records = 16;
inline constexpr uint32_t frdrv_entries = 12;
inline constexpr uint32_t monitor_values = 4;

struct todrv_entry
{
    parid_type type;
    write_function function;
    parid_frame frame; ///< frame.par_id 0 ends the list
};

struct frdrv_entry
{
    const void* source;
    parid_type type; ///< none ends the record
};

struct cyclic_data
{
    todrv_entry todrv[todrv_entries];
    uint32_t todrv_bytes;
    uint32_t todrv_index;

    frdrv_entry frdrv[frdrv_records][frdrv_entries + 1];
    uint32_t frdrv_record; ///< being configured
    uint32_t frdrv_index;
    uint32_t frdrv_online; ///< record that is sent

    const uint32_t* monitor[monitor_values];
    uint32_t monitor_index;

    int32_t life_sign_limit; ///< us, 0 = not supervised
    cycfct_el life_sign_node;
    uint32_t life_sign_elapsed;
    uint32_t life_sign_counter;
};

void init_cyclic_data(pxc_axis& axis);
/// Writes the listed parameters from packed values.
void msg_cyclic_data_todrv(pxc_axis& axis, const uint8_t* values);
/// Packs the values of the online record.
void msg_cyclic_data_frdrv(pxc_axis& axis, uint8_t* values);

std::span<const parameter_binding> cyclic_data_parameters();

} // namespace drive_emulation
