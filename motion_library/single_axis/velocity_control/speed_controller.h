/// How velocity control rewires a drive, and how it puts it back. Three variables in the drive take the cyclic values; the
/// position controller gets its own set position for an encoder, and so has nothing to do.
#pragma once

#include "frame/drive_blocks.h"

namespace motion_library
{

struct SavedSpeedController;

/// The variables that take the cyclic values.
namespace speed_variable
{
inline constexpr auto set_speed = dfx::var::variable0_r4;
inline constexpr auto additive_speed = dfx::var::variable1_r4;
inline constexpr auto coefficient = dfx::var::variable2_r4;
} // namespace speed_variable

/// Returns the drive blocks of velocity control on an axis: the variables, and one that scales the actual speed.
DriveBlocks speed_control_blocks(const DRX40AXIS_typ* axis);

/// Makes the cyclic value of one of the two speeds 0.
void clear_speed(const DRX40AXIS_typ* axis, BlockParameter variable);

/// Adds the entries with which the axis shows the encoder's position and speed in place of the set values.
void add_actual_monitor(ParameterList&, const DRX40AXIS_typ&, const DriveBlocks&, uint16_t encoder_par_id);
/// Adds the entries that wire speed controller and filter to the variables. With `again` only the filter is wired.
void add_speed_wiring(ParameterList&, const DRX40AXIS_typ&, const DriveBlocks&, uint8_t mode, bool again);
/// Adds the entries that switch the filter on and start the movement.
void add_speed_start(ParameterList&);
/// Adds the entries that undo all of this.
void add_saved_controller(ParameterList&, const SavedSpeedController&);

} // namespace motion_library
