/// How the library has a drive stop an axis, whatever the axis does. The manager serves a stop before all other commands
/// of the drive, and ends those that have not begun.
#pragma once

#include "nc_object.h"

#include <cstdint>
#include <optional>

struct DRX40AXIS_typ;

namespace motion_library
{

struct McObj;

struct DriveStop
{
    uint8_t mode = stop_mode::deceleration;
    float deceleration = 0;    ///< drive units
    uint8_t configuration = 0; ///< which one to use, with `stop_mode::configuration`
};

/// Returns the stop that the user program has chosen for `MC_Stop`: a configuration of the drive, or a deceleration.
DriveStop chosen_stop(const McObj&, float deceleration);
/// Returns the stop after which the drive switches a real axis off. A virtual axis stops as steeply as it may.
DriveStop quickstop(const DRX40AXIS_typ&);

/// Hands a stop to the manager. Returns whether it was accepted; if not, it is worth another try in the next call.
[[nodiscard]] bool stop_axis(DRX40AXIS_typ&, const DriveStop&, uint16_t fb_id);

/// Returns whether the axis goes on although the manager has served every stop: the drive has refused the last one.
bool stop_is_refused(const DRX40AXIS_typ&);

/// Called when the drive has refused the last list of the axis. Returns the stop that takes the place of its halt, if it had one
/// and the axis goes on.
std::optional<DriveStop> stop_for_refused_halt(const DRX40AXIS_typ&);

} // namespace motion_library
