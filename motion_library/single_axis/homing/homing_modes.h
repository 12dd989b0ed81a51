/// How an axis is homed.
#pragma once

#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

struct McObj;

/// `HomingMode` of `MC_Home`, as far as the code treats them alone. Those of the drive are `::homing_mode`.
namespace home_mode
{
inline constexpr uint8_t from_axis_structure = 0; ///< as configured
inline constexpr uint8_t direct = 1;              ///< the axis stands at the given position
inline constexpr uint8_t set_position = 7;        ///< of a periodic axis, without the drive's homing
inline constexpr uint8_t restore = 11;            ///< from the record of the user program
inline constexpr uint8_t as_it_is = 12;           ///< the drive's own settings, no position
} // namespace home_mode

/// Writes the method alone, without further conditions.
void set_homing_method(DRX40AXIS_typ&, uint8_t drive_mode);

/// Writes method and flag of a mode into the axis structure. False: there is no such mode.
bool write_homing_mode(const McObj&, DRX40AXIS_typ&, uint8_t mode);

/// The axis stands at a new position: the next distance counts from there.
void InitCommandedOffsetAndPosition(McObj&, int32_t actual);

} // namespace motion_library
