/// Turns the `HomingMode` of a block into the drive's homing method, and notes the position that a homing gives.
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

/// Notes that the axis stands at a new position: the next distance counts from there.
void InitCommandedOffsetAndPosition(McObj&, int32_t actual);

} // namespace motion_library
