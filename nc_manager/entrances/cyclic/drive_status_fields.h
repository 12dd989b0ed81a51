/// How the axis structures show a drive: its frames become the status fields of the axis and the virtual axis of a
/// channel.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Shows phase and readiness of the network, in every cycle.
void show_network_state(drive_node& node, uint8_t channel);

/// Takes status word and actual values of a new frame. Returns true when the status word has changed.
bool take_frame(drive_node& node, uint8_t channel);

/// Shows the fields that follow single bits of the status word. They are written only when the word changes.
void show_status_bits(drive_node& node, uint8_t channel);

/// Shows error and warning of both axes, in every cycle.
void show_errors(drive_node& node, uint8_t channel);

/// Shows homing and movements: commands of the manager show at once, then the fields follow the drive again.
void follow_movements(drive_node& node, uint8_t channel);

void set_PLCopen_AxState(DRX40AXIS_typ& axis, nc_axis_record& record);

} // namespace nc_manager
