#pragma once
// What ties the slave of a cam automat to its master at the moment: the cam of the actual state with its factors,
// or the compensation that leads to it. Both begin at a pair of offsets and give the slave's way from there as a
// function of the master's way from there.

#include <cstdint>

#include "cam_profile.h"
#include "state/long_position.h"

namespace drive_emulation
{

struct curve_point
{
    double y;
    double slope;
};

struct cubic_piece
{
    double a[4]; ///< coefficients; the argument counts from the end of the piece before
    double x_end;
};

/// A planned movement. It has room for two phases and a constant speed between them. A zeroed curve stands still at 0.
struct cubic_curve
{
    cubic_piece pieces[7];
    uint32_t count;
    double master_speed; ///< units/s
    double start_slope;
    double length;   ///< master distance of all pieces
    curve_point end; ///< at that distance
};

/// What a slave may do in a compensation, in units/s, units/s^2 and s. The accelerations are above 0.
struct compensation_limits
{
    double max_speed;
    double min_speed;
    double acceleration1; ///< of the first phase
    double acceleration2; ///< of the second phase
    double jolt_time;     ///< only for speed_change::fastest
};

/// A cam, stretched by the factors of a state.
struct scaled_cam
{
    const CamProfileData* data;
    int32_t master_factor; ///< at least 1
    int32_t slave_factor;
    double slave_scale; ///< the value that a parameter multiplies the slave factor with, 1 without one

    long_position master_length() const;
    long_position slave_length() const;
    /// These return the slave's way, and its slope, after the master's way w.
    double value_at(double w) const;
    curve_point point_at(double w) const;
    /// Returns the same, but goes straight on from both ends of the cam.
    curve_point straight_point_at(double w) const;
};

/// A compensation that is not planned ahead: the slave's speed changes in every cycle until it is the wanted one.
/// Speeds are in units per cycle, and their changes per cycle too.
struct online_speed
{
    long_position distance; ///< of the slave since the beginning
    double speed;
    double acceleration;
    double target; ///< the wanted speed of the last cycle
    double max_acceleration;
    double max_jerk;
    bool ramps;   ///< the last cycle has changed the speed towards a target
    bool matched; ///< the last cycle has reached the wanted speed
};

enum class curve_kind : uint8_t
{
    cam,
    compensation,
    online_speed,
    /// The slave keeps its speed until that of the master is known; then a compensation is planned.
    online_absolute,
};

struct running_curve
{
    curve_kind kind;
    long_position master_offset;
    long_position slave_offset;
    long_position master_length; ///< the curve ends after this way; online: the way of the last cycle
    long_position slave_length;  ///< of a planned compensation
    scaled_cam cam;              ///< runs, or follows the compensation
    long_position lead_in;       ///< master distance at which the compensation enters the cam
    cubic_curve compensation;
    online_speed online;
    bool held; ///< the slave stands at the start, since the master was still behind it in the last cycle

    bool is_online() const { return kind == curve_kind::online_speed || kind == curve_kind::online_absolute; }
    /// Returns whether the slave stood at the start when the master had the way w.
    bool was_held_at(double w) const { return held && w < 0; }
};

} // namespace drive_emulation
