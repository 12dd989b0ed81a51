/// Looks at an axis in every cycle, and fails when it moves as no command can have asked for. It also counts the axis's
/// way without an end, so that other checks know where the axis is without asking the library. All ways are in user units.
#pragma once

#include "coupled_axes.h"
#include "diary.h"
#include "pace.h"

#include <cmath>

namespace badly_treated
{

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
    WatchedAxis(Diary& diary, MachineAxis& axis, std::string name, Drive drive, const AxisSetup& setup,
                const Pace& pace)
        : axis(axis), name(std::move(name)), drive(drive), setup(setup), pace(pace),
          last_left(-pace.patience()), diary_(diary)
    {}

    MachineAxis& axis;
    const std::string name;
    const Drive drive;
    const AxisSetup setup;
    const Pace pace;
    std::function<bool()> drive_shows_movement; ///< of a drive on the bus

    /// Once in each cycle. `may_follow`: a block is at work that couples the axis.
    void watch(bool may_follow);

    operator DRX40AXIS_typ*() const { return axis.axis; }
    int state() const { return axis.axis->plcopen_state; }
    bool is_real() const { return axis.axis->head.nc_object->object_type == ncAXIS; }

    /// Returns whether the position is the result of movements: not of a homing, a restart or a motor without power.
    bool position_counts() const { return counted_cycles_ > cycles_to_settle; }
    /// Returns the position as it would be if the drive's counter did not wrap.
    double travel() const { return in_units(travel_); }
    /// Returns the position inside the period.
    double place() const;
    /// Returns whether the axis stands at a position of a block, as exactly as that can be given.
    bool is_at(float position) const;
    /// Returns where the axis ends: the library gives a real axis without a period 2^23 drive units in either direction. All
    /// others go on for ever.
    double end() const { return setup.period == 0 && is_real() ? in_units(0x1p23) : HUGE_VAL; }
    /// Returns whether the drive brakes the axis ahead of its end, so that it can't keep up with a master.
    bool is_close_to_its_end() const;
    /// Returns the length of the period, 0 = none. It need not be a whole number.
    double period() const { return in_units(setup.period); }
    int cycles_at_rest() const { return cycles_at_rest_; }

    /// So often a homing has given the axis a new position.
    int homings = 0;
    /// The cycle of the edge of the last `MC_Stop` that has brought the axis to rest.
    int last_stop = 0;
    /// The last cycle in which the axis was not free for the operator's movements.
    int last_interruption = 0;
    /// The last cycle in which a block of the axis was forgotten in the middle of its work.
    int last_left;
    /// Set while the motor's I/O module is away.
    bool io_is_lost = false;
    /// Set while no command has come since that stop.
    bool must_stand = false;

    /// So many cycles later the library knows that such a block is no longer called.
    int cycles_to_notice() const { return pace.cycles_in(std::chrono::milliseconds(1100)); }
    /// Returns whether such a block may still keep the others of the axis waiting.
    bool may_be_held_up() const { return diary_.cycle - last_left < pace.patience(); }

private:
    static constexpr int cycles_to_settle = 5;

    double in_units(double way) const { return way / setup.units; }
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
