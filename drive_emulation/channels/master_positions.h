#pragma once
// Positions between axes: an axis receives up to five master positions from other drives or from the
// interface's receive area, and sends three of its own.

#include <cstdint>
#include <span>

#include "parameters/parameter_sources.h"
#include "parameters/parameter_table.h"
#include "state/channels.h"
#include "state/position.h"

namespace drive_emulation
{

void init_master_channels(pxc_axis& axis);
void init_netw_first(pxc_axis& axis);
void receive_master_positions(pxc_axis& axis);
void send_master_positions(pxc_axis& axis);
/// Returns the 1-based index of the interface's axis with this node number, or 0 after an error response.
uint32_t station_to_axis_number(pxc_axis& axis, uint32_t node);

std::span<const parameter_binding> network_parameters();

} // namespace drive_emulation
