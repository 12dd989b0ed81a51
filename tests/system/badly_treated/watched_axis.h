/// Looks at an axis in every cycle, and fails when it moves as no command can have asked for. It also counts the axis's
/// way without an end, so that other checks know where the axis is without asking the library.
#pragma once

#include "coupled_axes.h"
#include "diary.h"

namespace badly_treated
{

/// The speed, in units/s, and the ramp, in units/s², that the operator asks for at most.
inline constexpr float top_speed = 4000;
inline constexpr float ramp = 80'000;

/// What stands behind an axis.
enum class Drive : uint8_t
{
    emulated,
    with_motor, ///< emulated, with a motor on I/O variables
    on_bus      ///< simulated: it answers and shows a status, but its positions mean nothing
};

class WatchedAxis
{
public:
    WatchedAxis(Diary& diary, MachineAxis& axis, std::string name, Drive drive, int period)
        : axis(axis), name(std::move(name)), drive(drive), period(period), diary_(diary)
    {}

    MachineAxis& axis;
    const std::string name;
    const Drive drive;
    const int period;
    std::function<bool()> drive_shows_movement; ///< of a drive on the bus

    /// Once in each cycle. `may_follow`: a block is at work that couples the axis.
    void watch(bool may_follow);

    operator DRX40AXIS_typ*() const { return axis.axis; }
    int state() const { return axis.axis->plcopen_state; }
    bool is_real() const { return axis.axis->head.nc_object->object_type == ncAXIS; }

    /// Returns whether the position is the result of movements: not of a homing, a restart or a motor without power.
    bool position_counts() const { return counted_cycles_ > cycles_to_settle; }
    /// Returns the position as it would be if the drive's counter did not wrap.
    int64_t travel() const { return travel_; }
    /// Returns the position inside the period.
    int64_t place() const { return period != 0 ? (travel_ % period + period) % period : axis.position(); }
    int cycles_at_rest() const { return cycles_at_rest_; }

    /// The cycle of the edge of the last `MC_Stop` that has brought the axis to rest.
    int last_stop = 0;
    /// The last cycle in which the axis was not free for the operator's movements.
    int last_interruption = 0;
    /// The last cycle in which a block of the axis was forgotten in the middle of its work.
    int last_left = -time_to_notice;
    /// Set while the motor's I/O module is away.
    bool io_is_lost = false;
    /// Set while no command has come since that stop.
    bool must_stand = false;

    /// So many cycles later the library knows that such a block is no longer called.
    static constexpr int time_to_notice = 1100;

private:
    static constexpr int cycles_to_settle = 5;

    bool is_homed() const;
    bool follows_its_motor() const;
    void watch_state();
    void check_steps(int32_t step);
    void check_rest(bool moves);

    Diary& diary_;
    int32_t position_ = 0;
    int64_t travel_ = 0;
    int32_t last_steps_[2] = {}; ///< the newer one first
    int state_ = 0;
    bool homing_ = false;
    int homed_cycles_ = 0;
    int counted_cycles_ = 0;
    int cycles_at_rest_ = 0;
    int moving_cycles_ = 0; ///< in the present state
    bool follows_ = false;  ///< a coupling may have given the axis its speed
};

} // namespace badly_treated
