#include "watched_axis.h"

namespace badly_treated
{

double WatchedAxis::place() const
{
    const int64_t turn = setup.period;
    return in_units(turn != 0 ? (travel_ % turn + turn) % turn : axis.position());
}

bool WatchedAxis::is_at(float position) const
{
    const double half_drive_unit = in_units(0.5);
    const double rounding = std::abs(position) * 0x1p-23;
    return std::abs(place() - position) <= half_drive_unit + rounding;
}

bool WatchedAxis::is_close_to_its_end() const
{
    const double speed = 2.25 * pace.top_speed; // no relation is steeper
    const double braking_way = speed * speed / (2 * in_units(setup.acceleration_limit));
    return end() - std::abs(in_units(position_)) <= braking_way;
}

bool WatchedAxis::is_homed() const
{
    const DRX40AXIS_typ& shown = *axis.axis;
    return drive != Drive::on_bus && shown.homing.homed != 0;
}

/// The set position is the encoder's while the motor is not under position control.
bool WatchedAxis::follows_its_motor() const
{
    const DRX40AXIS_typ& shown = *axis.axis;
    return drive == Drive::with_motor &&
           (io_is_lost || shown.controller.on == 0 || shown.movement.detail == movement::stopped_by_event);
}

void WatchedAxis::watch(bool may_follow)
{
    const int32_t position = axis.position();
    const int32_t step = position - std::exchange(position_, position); // wraps
    // A homing that another command has forestalled leaves the axis its way.
    const bool homing = axis.home.Busy;
    const bool has_new_position = std::exchange(homing_, homing) && axis.home.Done;
    homings += has_new_position;
    homed_cycles_ = is_homed() && !has_new_position ? homed_cycles_ + 1 : 0;
    // If its drive has not begun it, the axis is not homed for some cycles, and then has the position that it had.
    const bool keeps_way = homed_cycles_ > cycles_to_settle || (step == 0 && !has_new_position);
    travel_ = keeps_way ? travel_ + step : position;
    const bool connected = axis.axis->network.initialised != 0;
    counted_cycles_ =
        connected && homed_cycles_ != 0 && !homing && !follows_its_motor() ? counted_cycles_ + 1 : 0;
    cycles_at_rest_ = step == 0 && position_counts() ? cycles_at_rest_ + 1 : 0;

    watch_state();
    if (may_follow || state_ == plcopen_state::synchronized_motion)
        follows_ = true;
    else if (state_ == plcopen_state::standstill && cycles_at_rest_ > cycles_to_settle)
        follows_ = false;

    if (position_counts())
        check_steps(step);
    check_rest(drive == Drive::on_bus ? drive_shows_movement() : position_counts() && step != 0);
    last_steps_[1] = std::exchange(last_steps_[0], step);
}

void WatchedAxis::watch_state()
{
    const int now = state();
    // A virtual axis does not show that it is switched off, nor does any axis in so short a time.
    if (!axis.power.Enable || now == plcopen_state::disabled || now == plcopen_state::homing ||
        now == plcopen_state::error_stop || now == plcopen_state::stopping ||
        axis.axis->network.initialised == 0 || axis.run.Busy || axis.stop.Busy || axis.home.Busy)
        last_interruption = diary_.cycle;
    if (std::exchange(state_, state()) == state())
        return;
    moving_cycles_ = 0;
    diary_.note(name + " is in state " + std::to_string(state_) + ", error " +
                std::to_string(axis.first_error()));
}

/// A coupling may change the speed at once, and go up to the axis's limit. Not even that may move the axis in one cycle
/// much further than in the cycles before and after it.
void WatchedAxis::check_steps(int32_t step)
{
    const float top_step = pace.way_in(1) * static_cast<float>(setup.units);
    const float longest_step = follows_ ? setup.speed_limit * pace.seconds() : top_step;
    const float least_jump = 1.5F * top_step;
    const float steepest_ramp = 3 + top_step / 40; // 3 by rounding
    const int64_t change = int64_t{step} - last_steps_[0];
    const int64_t change_before = int64_t{last_steps_[0]} - last_steps_[1];
    // A coupling begins where its master was when it got there, so its first step may hold the way of a further cycle.
    const bool begins = follows_ && last_steps_[1] == 0 &&
                        std::abs(int64_t{last_steps_[0]}) <= 2 * std::abs(int64_t{step}) + 1;

    const char* wrong = nullptr;
    if (std::abs(int64_t{step}) > longest_step + 1)
        wrong = " is too fast: ";
    else if (!begins && change * change_before < 0 &&
             std::min(std::abs(change), std::abs(change_before)) >= least_jump)
        wrong = " jumps: ";
    else if (!follows_ && std::abs(change) > steepest_ramp)
        wrong = " changes its speed without a ramp: ";
    if (wrong != nullptr)
        diary_.fail(name + wrong + "steps of " + std::to_string(last_steps_[1]) + ", " +
                    std::to_string(last_steps_[0]) + " and " + std::to_string(step) + " drive units");
}

void WatchedAxis::check_rest(bool moves)
{
    // A block sets the state when it has the drive's answer. After another edge that is the answer to its next list, and a
    // display in a slow task may come in between.
    constexpr int cycles_of_old_state = 60;
    if (!moves)
        return;
    if (must_stand)
        diary_.fail(name + " starts after its stop");
    const bool at_rest = state_ == plcopen_state::standstill || state_ == plcopen_state::disabled;
    const bool may_have_old_state = diary_.cycle - last_left < cycles_to_notice();
    if (at_rest && !may_have_old_state && ++moving_cycles_ > cycles_of_old_state)
        diary_.fail(name + " moves in state " + std::to_string(state_));
}

} // namespace badly_treated
