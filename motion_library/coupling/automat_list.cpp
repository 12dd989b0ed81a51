/*
 * Builds the parameter entries that bring the cam automat of a slave to a wanted program, with
 * shadows in the axis object to tell what the drive already has. Choosing a state or an event only
 * moves a cursor; the index entries, and a lock that begin_change holds back, are entered just
 * before a value that needs them. Resets put the shadows back to the defaults together with the
 * drive. Since the drive applies values to the index chosen last, the order of the entries is part
 * of their meaning.
 */
#include "coupling/automat_list.h"

#include "frame/axis_rest.h"

#include <cmath>
#include <utility>

namespace motion_library
{

namespace
{

// Shares its slot with the resets of single states, which use their own index.
constexpr uint8_t reset_common_part = 255;

/// A writer that splits its lists keeps them within this many entries.
constexpr int longest_list = 150;

// Upper bounds for has_room. A part that comes to need more entries must raise its number here, or
// a list may outgrow longest_list.
constexpr int entries_of(AutomatPart part)
{
    switch (part) {
    case AutomatPart::common: return 25;
    case AutomatPart::state: return 19;
    default: return 6;
    }
}

} // namespace

AutomatList::AutomatList(ParameterList& list, const DRX40AXIS_typ& slave, Entering entering)
    : list_(list), slave_(slave), object_(object_of(&slave)), entering_(entering),
      drive_lock_(object_.automat.lock), left_lock_(object_.automat.writerLock)
{}

// With 124 entries in the list, 26 are left and a common part of 25 fits; with 125 it is refused,
// so one place stays free.
bool AutomatList::has_room(AutomatPart part) const { return longest_list - list_.count() > entries_of(part); }

AutomatList& AutomatList::enter_everything()
{
    entering_ = Entering::everything;
    return *this;
}

AutomatList& AutomatList::state(uint8_t index)
{
    state_ = index;
    return *this;
}

AutomatList& AutomatList::event(uint8_t index)
{
    event_ = index;
    return *this;
}

AutomatList& AutomatList::enter_state_index()
{
    enter_held_back(true, false);
    return *this;
}

// The argument only selects the overload. A state index outside the shadows gives null.
CamAutStateShadow* AutomatList::shadow_of(CamAutStateShadow*)
{
    return state_ < automat_states ? &object_.automat.state[state_] : nullptr;
}

CamAutEventShadow* AutomatList::shadow_of(CamAutEventShadow*)
{
    const bool exists = state_ < automat_states && event_ < automat_events;
    return exists ? &object_.automat.state[state_].event[event_] : nullptr;
}

// The lock must come before the index entries and values that it protects, and the exchange makes
// sure that it is entered once for each change. A new state index makes the event index unknown,
// so event 0 of state 2 is chosen anew even if event 0 of state 1 was the last.
void AutomatList::enter_held_back(bool state_index, bool event_index)
{
    if (held_lock_ != automat_lock::none) {
        lock(std::exchange(held_lock_, automat_lock::none));
        locked_ = true;
    }
    if (state_index && drive_state_ != state_) {
        enter(Slot::automat_state_index, state_);
        drive_state_ = state_;
        drive_event_ = unknown;
    }
    if (event_index && drive_event_ != event_) {
        enter(Slot::automat_event_index, event_);
        drive_event_ = event_;
    }
}

// Fills the events from 0 upwards. Those after the last row keep what they had, so a shorter table
// needs a reset before it.
AutomatList& AutomatList::events(std::initializer_list<AutomatEvent> rows)
{
    uint8_t index = 0;
    for (const AutomatEvent& row : rows) {
        event(index++).set(aut::type, row.type).set(aut::attribute, row.attribute);
        set(aut::action, row.action).set(aut::next_state, row.next_state);
    }
    return *this;
}

AutomatList& AutomatList::master(uint16_t source)
{
    // On CAN the source is entered even if the shadow already has it.
    const bool on_can = slave_.head.interface_type == interface_type::can;
    return set(aut::master, source,
               on_can && entering_ == Entering::changes ? Entering::everything : entering_);
}

// Sources count from 1, so number 2 has the shadow at index 1. The check comes before
// enter_held_back, so that an unchanged source does not bring out the lock.
AutomatList& AutomatList::event_source(int number, uint16_t source)
{
    uint16_t* shadow = &object_.automat.eventParId[number - 1];
    if (!is_due(source, shadow, entering_))
        return *this;
    enter_held_back(false, false);
    const auto slot = static_cast<Slot>(static_cast<int>(Slot::automat_event_source_1) + number - 1);
    return enter(slot, source, shadow, entering_);
}

AutomatList& AutomatList::relative_start(uint8_t number, int32_t position)
{
    int32_t* shadow = &object_.automat.relStartPosition[number];
    if (!is_due(position, shadow, entering_))
        return *this;
    enter_held_back(false, false);
    enter(Slot::automat_relative_start_index, number);
    return enter(Slot::automat_relative_start_position, position, shadow, entering_);
}

AutomatList& AutomatList::release_left_lock() { return left_lock_ ? lock(automat_lock::none) : *this; }

AutomatList& AutomatList::begin_change(uint8_t lock_mode)
{
    // Nothing is entered yet; enter_held_back does so with the first value that is due.
    held_lock_ = lock_mode;
    return *this;
}

// Returns whether anything was entered under the lock. A lock that is still held back is dropped,
// so a change without a difference leaves no entry.
bool AutomatList::end_change()
{
    held_lock_ = automat_lock::none;
    if (locked_)
        lock(automat_lock::none);
    return std::exchange(locked_, false);
}

AutomatList& AutomatList::lock(uint8_t mode)
{
    drive_lock_ = mode;
    left_lock_ = false;
    return enter(Slot::automat_lock, mode);
}

AutomatList& AutomatList::set_signals(uint8_t signals) { return enter(Slot::automat_set_signal, signals); }

AutomatList& AutomatList::reset_signals(uint8_t signals)
{
    return enter(Slot::automat_reset_signal, signals);
}

AutomatList& AutomatList::command(uint16_t command) { return enter(Slot::automat_command, command); }

AutomatList& AutomatList::set_function_mode(uint32_t bits)
{
    return enter(Slot::automat_function_mode, bits);
}

AutomatList& AutomatList::reset_common()
{
    // Marks the program as unfinished for as long as its writer has not put in its own id.
    object_.autParFbId = unfinished_writer;
    object_.coupling.programInDoubt = false;
    reload_common_shadow(object_.automat, *object_.autParDefaults);
    drive_state_ = 0; // the reset chooses these
    drive_event_ = 0;
    drive_lock_ = automat_lock::none;
    return enter(Slot::automat_reset, reset_common_part);
}

AutomatList& AutomatList::reset_state(uint8_t index)
{
    object_.autParFbId = unfinished_writer;
    if (index < automat_states)
        reload_state_shadow(object_.automat.state[index], object_.autParDefaults->state[index], slave_);
    return enter(Slot::automat_reset, index);
}

AutomatList& AutomatList::reset(uint8_t states, uint32_t function_mode,
                                std::span<const uint8_t> further_states)
{
    reset_common();
    return reset_states(states, function_mode, further_states);
}

AutomatList& AutomatList::reset_but_additions(uint8_t states, uint32_t function_mode,
                                              std::span<const uint8_t> further_states)
{
    // reset_state overwrites the writer with the mark for an unfinished one, so it is kept here
    // and put back at the end.
    const uint16_t writer = object_.autParFbId;
    // The common part is not reset in the drive, so its shadows no longer count, and values that
    // an earlier program may have left are set to zero by hand.
    distrust_common(object_.automat);
    // Not every program has these.
    set(aut::slave_factor_source, 0)
        .set(aut::start_mode, 0)
        .set(aut::start_state, 0)
        .set(aut::start_distance, 0);
    reset_states(states, function_mode, further_states);
    object_.autParFbId = writer; // the program stays in doubt until the drive has it, so it may be sent again
    return *this;
}

void AutomatList::set_movement(float speed, float acceleration)
{
    MovementShadows& shadow = object_.shadow;
    list_.set_always(par_id(object_, Slot::speed_pos), speed, shadow.shadowSpeedPos);
    list_.set_always(par_id(object_, Slot::accel_pos), acceleration, shadow.shadowAccelPos);
}

void AutomatList::enter_limits_of_axis(uint8_t index)
{
    const axis_basis_move& limits = slave_.basis_move;
    state(index)
        .set(aut::max_slave_speed, limits.speed_pos, Entering::everything)
        .set(aut::max_acceleration_1, limits.accel_pos, Entering::everything)
        .set(aut::max_acceleration_2, limits.accel_pos, Entering::everything);
}

AutomatList& AutomatList::reset_states(uint8_t states, uint32_t function_mode,
                                       std::span<const uint8_t> further_states)
{
    const auto reset_all = [&](bool enters_limits) {
        const auto reset_one = [&](uint8_t index) {
            reset_state(index);
            // State 0 gets no limits.
            if (enters_limits && index != 0)
                enter_limits_of_axis(index);
        };
        for (uint8_t index = 0; index < states; ++index)
            reset_one(index);
        for (const uint8_t index : further_states)
            reset_one(index);
        if (function_mode != 0)
            set_function_mode(function_mode);
    };

    // For a virtual axis the drive has no limits: a state gets the speed and the acceleration of the last movement.
    const axis_basis_move& limits = slave_.basis_move;
    // Copied before set_movement overwrites the shadows. If the last movement had a speed of 300
    // and the axis a limit of 1000, the drive is given 1000 for the resets and then 300 again.
    const float speed = object_.shadow.shadowSpeedPos;
    const float acceleration = object_.shadow.shadowAccelPos;
    if (is_real(slave_) || (speed == limits.speed_pos && acceleration == limits.accel_pos)) {
        reset_all(false);
    } else if (event_move_commands(object_)) { // it may begin with these at any moment, so they stay
        // The movement parameters are left alone, so each state takes them over at its reset and
        // has to get the limits of the axis one by one.
        reset_all(true);
    } else {
        set_movement(limits.speed_pos, limits.accel_pos);
        reset_all(false);
        // A shadow that is not finite holds no value to go back to, so the limits stay.
        if (std::isfinite(speed) && std::isfinite(acceleration))
            set_movement(speed, acceleration);
    }
    return state(0);
}

AutomatList& AutomatList::reset_for_data_of_user() { return reset(automat_states, function_mode_of_user()); }

AutomatList& AutomatList::set_function_mode_of_user() { return set_function_mode(function_mode_of_user()); }

uint32_t AutomatList::function_mode_of_user() const
{
    return is_real(slave_) ? 0 : function_mode::keeps_state_limits;
}

} // namespace motion_library
