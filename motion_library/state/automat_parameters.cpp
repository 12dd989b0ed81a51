/*
 * Keeps a copy of a cam automat's parameters in step with the drive, so that a list can leave out
 * what has not changed. The copy is either loaded with the values after a reset or filled with a
 * pattern that counts as unknown, which makes the next write go out. Two visitors name the
 * parameters of the common part and of the states, and the functions that distrust differ in what
 * they pass over. A parameter's type selects the overload that finds its places in the copy.
 */
#include "state/automat_parameters.h"

#include "axis_structure.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <limits>

namespace motion_library
{

namespace
{

using motion_library::distrust;

// The three overloads here would hide the one for a single value, so the using declaration above
// brings that back in for the inner calls.
template <class Value>
void distrust(CamAutParShadow& automat, aut::Common<Value> parameter)
{
    distrust(automat.*parameter.shadow);
}

template <class Value>
void distrust(CamAutParShadow& automat, aut::OfState<Value> parameter)
{
    // One slot stands for the same parameter in all 15 states, and nothing here tells which state
    // was written, so it becomes unknown in each.
    for (CamAutStateShadow& state : automat.state) {
        distrust(state.*parameter.shadow);
        state.limitsSent = 1; // whatever limits it has now, they are not known to be the axis's
    }
}

template <class Value>
void distrust(CamAutParShadow& automat, aut::OfEvent<Value> parameter)
{
    // An event parameter becomes unknown in 15 states with 5 events each, which makes 75 places.
    for (CamAutStateShadow& state : automat.state)
        for (CamAutEventShadow& event : state.event)
            distrust(event.*parameter.shadow);
}

/// Calls `visit` for each parameter that all states have in common.
template <class Visit>
void for_common_part(Visit visit)
{
    using namespace aut;
    // The fold calls the visitor once for each parameter, in the order written. The parameters
    // differ in type, so the visitor has to be a generic lambda.
    const auto each = [&](auto... parameter) { (visit(parameter), ...); };
    each(master, additive_master, additive_slave, start_position, start_mode, start_interval, start_state,
         start_distance, max_master_speed, slave_factor_source, slave_latch_source);
}

/// Does so for those of a state and of its events. The repetitions are a command: `MC_KQ_InitAutData` sends only new ones.
template <class Visit>
void for_states(Visit visit)
{
    using namespace aut;
    const auto each = [&](auto... parameter) { (visit(parameter), ...); };
    each(state_master, cam, master_factor, slave_factor, initial_repetitions, compensation, master_distance,
         slave_distance, entry_distance, min_master_distance, min_slave_distance, max_slave_distance,
         min_slave_speed, max_slave_speed, max_acceleration_1, max_acceleration_2, jolt_time);
    each(type, attribute, action, next_state);
}

} // namespace

bool sets_automat(Slot slot)
{
    constexpr Slot commands[] = {Slot::automat_set_signal,  Slot::automat_reset_signal,
                                 Slot::automat_state_index, Slot::automat_event_index,
                                 Slot::automat_command,     Slot::automat_relative_start_index};
    // The test relies on the order of the Slot enumerators: everything from automat_master to
    // automat_function_mode counts, both included, except the six commands above.
    return slot >= Slot::automat_master && slot <= Slot::automat_function_mode &&
           std::ranges::find(commands, slot) == std::end(commands);
}

void set_automat_defaults(CamAutParShadow& shadow)
{
    // Members that are not named become 0, in the states too, so the loop has to come after this.
    // The interval starts at 16777216. The slave distances get the full range of int32_t, which
    // bounds nothing, and the limits for speed and acceleration stay 0 until reload_state_shadow.
    shadow = {.startInterval = 1 << 24, .maxMasterSpeed = 1.0F};
    for (CamAutStateShadow& state : shadow.state) {
        state = {.masterFactor = 1,
                 .slaveFactor = 1,
                 .compMasterDistance = 1,
                 .compMinMasterDistance = 1,
                 .compMinSlaveDistance = std::numeric_limits<int32_t>::min(),
                 .compMaxSlaveDistance = std::numeric_limits<int32_t>::max()};
    }
}

void reload_common_shadow(CamAutParShadow& shadow, const CamAutParShadow& defaults)
{
    // This copies everything in front of the states, the lock and start flags included. It holds
    // only as long as the states are the last member.
    std::memcpy(&shadow, &defaults, offsetof(CamAutParShadow, state));
}

void reload_state_shadow(CamAutStateShadow& state, const CamAutStateShadow& defaults,
                         const DRX40AXIS_typ& axis)
{
    // A real axis has its limits in its own record, any other takes them from the basis movement.
    // They are set after the defaults, which would overwrite them, and both accelerations get the
    // same value.
    const bool real = axis.head.object_type == ncAXIS;
    state = defaults;
    state.compMaxSlaveVelocity = real ? axis.limits.speed_pos : axis.basis_move.speed_pos;
    state.compMaxAccel1 = real ? axis.limits.accel_pos : axis.basis_move.accel_pos;
    state.compMaxAccel2 = state.compMaxAccel1;
}

void reload_automat_shadow(CamAutParShadow& shadow, const CamAutParShadow& defaults,
                           const DRX40AXIS_typ& axis)
{
    reload_common_shadow(shadow, defaults);
    for (int index = 0; index < automat_states; ++index)
        reload_state_shadow(shadow.state[index], defaults.state[index], axis);
}

void distrust_value(CamAutParShadow& automat, Slot slot)
{
    // The slot is compared at run time for every parameter, and a slot that neither visitor names
    // changes nothing here. The repetitions are one of these.
    const auto if_named = [&](auto parameter) {
        if (parameter.slot == slot)
            distrust(automat, parameter);
    };
    for_common_part(if_named);
    for_states(if_named);
    // The four sources share one array, so a change of source 3 makes all four unknown.
    if (slot >= Slot::automat_event_source_1 && slot <= Slot::automat_event_source_4)
        distrust(automat.eventParId);
    // The relative positions lie within the interval, so a new interval makes them unknown as
    // well.
    if (slot == Slot::automat_relative_start_position || slot == Slot::automat_start_interval)
        distrust(automat.relStartPosition);
}

void distrust_limits(CamAutParShadow& automat)
{
    for (CamAutStateShadow& state : automat.state) {
        // Limits that never came from the user still equal those of the axis and stay known. A
        // state with limitsSent 1 loses its speed and both accelerations, but keeps its distances.
        if (state.limitsSent == 0)
            continue;
        for (float* limit : {&state.compMaxSlaveVelocity, &state.compMaxAccel1, &state.compMaxAccel2})
            distrust(*limit);
    }
}

void distrust_states(CamAutParShadow& automat)
{
    for_states([&](auto parameter) {
        // The cam index tells whether a state is in use, and a state that is written never has the index of a reset.
        if (parameter.slot != Slot::automat_cam_index)
            distrust(automat, parameter);
    });
}

void distrust_common(CamAutParShadow& automat)
{
    // The start interval becomes unknown here, while distrust_all keeps it. The lock and start
    // flags are not parameters and stay as they are.
    for_common_part([&](auto parameter) {
        if (parameter.slot != Slot::automat_additive_master && parameter.slot != Slot::automat_additive_slave)
            distrust(automat, parameter);
    });
    distrust(automat.relStartPosition);
    distrust(automat.eventParId);
}

void distrust_all(CamAutParShadow& automat)
{
    for_common_part([&](auto parameter) {
        // Without the interval nobody could tell in which order the drive takes a new one and the places inside. The additive
        // sources tell whether a shift is connected.
        constexpr Slot kept[] = {Slot::automat_start_interval, Slot::automat_additive_master,
                                 Slot::automat_additive_slave};
        if (std::ranges::find(kept, parameter.slot) == std::end(kept))
            distrust(automat, parameter);
    });
    distrust(automat.eventParId);
    // This covers the events too and marks the limits of each state as sent, but leaves the cam
    // indices known.
    distrust_states(automat);
}

} // namespace motion_library
