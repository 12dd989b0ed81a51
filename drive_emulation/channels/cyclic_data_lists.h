#pragma once
// Which parameters travel in the cyclic user data: a list that is written from the data to the drive, records
// that are read into the data from the drive, and four monitor values.

#include <cstdint>
#include <span>

#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_table.h"
#include "state/channels.h"

namespace drive_emulation
{

/// Empties all lists.
void init_cyclic_data(pxc_axis& axis);
/// Writes the listed parameters from packed values.
void msg_cyclic_data_todrv(pxc_axis& axis, const uint8_t* values);
/// Packs the values of the online record.
void msg_cyclic_data_frdrv(pxc_axis& axis, uint8_t* values);

std::span<const parameter_binding> cyclic_data_parameters();

} // namespace drive_emulation
