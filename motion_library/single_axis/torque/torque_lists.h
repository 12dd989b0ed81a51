/// The drive's torque-control function as both torque blocks use it: its values, and the entries that start and end it.
#pragma once

#include <cstdint>
#include <optional>

struct DRX40AXIS_typ;

namespace motion_library
{

class ParameterList;

/// Bits of the function's status word.
namespace torque_status
{
inline constexpr uint16_t active = 0x1;
inline constexpr uint16_t torque_reached = 0x2;
inline constexpr uint16_t limit_active = 0x4;
} // namespace torque_status

/// Modes of the drive's start by an event.
namespace event_start
{
inline constexpr uint16_t off = 0;
inline constexpr uint16_t once = 1;
} // namespace event_start

/// Torque, ramp and acceleration as the drive takes them.
struct TorqueValues
{
    float torque; ///< in the motor's sense of rotation
    float ramp;
    float acceleration;     ///< revolutions/s²
    float end_deceleration; ///< the same in drive units
};

/// Speeds in revolutions/s, with their signs.
struct SpeedWindow
{
    float lower;
    float upper;
};

/// Returns whether torque control may take over an axis in this `McAxisState`.
bool may_control_torque(uint16_t state);

/// Converts the inputs of a block. Returns nothing when one of them, or the axis's scaling, is not valid.
std::optional<TorqueValues> torque_values(const DRX40AXIS_typ&, float torque, float ramp, float acceleration);
/// Converts a speed in user units into revolutions/s.
float to_motor_speed(const DRX40AXIS_typ&, float speed);
/// Returns a window of the axis, given in revolutions/s, in the motor's sense of rotation.
SpeedWindow motor_window(const DRX40AXIS_typ&, float lower, float upper);
/// Returns the window that the axis's speed limits give.
SpeedWindow axis_speed_window(const DRX40AXIS_typ&);

/// Adds the decelerations with which the drive ends torque control, as far as it has others: the axis's limits.
void add_standard_decelerations(ParameterList&, const DRX40AXIS_typ&);
/// Adds one deceleration for both directions in their place, for an end that follows in the same list.
void add_end_deceleration(ParameterList&, const DRX40AXIS_typ&, float deceleration);
/// Adds what has changed of the window, in the given order.
void add_window(ParameterList&, const DRX40AXIS_typ&, const SpeedWindow&, bool upper_first);
/// Adds the torque if it has changed, and returns whether it has.
bool add_torque(ParameterList&, const DRX40AXIS_typ&, float torque);
/// Adds all entries that disarm the start by an event and end torque control.
void add_end_of_torque(ParameterList&, const DRX40AXIS_typ&, float deceleration);

/// Makes the next list send every value: it is not known how far the drive has taken the last one.
void void_torque_shadows(const DRX40AXIS_typ&);

} // namespace motion_library
