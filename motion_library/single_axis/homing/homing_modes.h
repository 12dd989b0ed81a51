/// Turns the `HomingMode` of a block into the drive's homing method.
#pragma once

#include "homing.h"

#include <cstdint>

namespace motion_library
{

struct McObj;

/// The entry of the axis's `mode_flag` with which a homing ends at the encoder's reference pulse.
inline constexpr int reference_pulse_flag = 3;

/// Writes the method alone, without further conditions.
void set_homing_method(DRX40AXIS_typ&, uint8_t drive_mode);

/// Writes method and flag of a mode into the axis structure. Returns false when there is no such mode.
bool write_homing_mode(const McObj&, DRX40AXIS_typ&, uint8_t mode);

} // namespace motion_library
