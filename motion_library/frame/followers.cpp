#include "frame/followers.h"

#include "frame/axis_rest.h"
#include "frame/hand_over.h"
#include "state/library_state.h"

#include "automat_values.h"

#include <algorithm>

namespace motion_library
{

namespace
{

/// The drive may follow its master already when the block has not seen its answer yet, also behind the way to the begin of a
/// cam, and goes on doing so while an event move waits for its event.
bool may_follow(const McObj& slave)
{
    const bool is_to_follow = has_open_claim(slave) || slave.axisState == state_cam_approach;
    return is_coupled(slave) || (is_to_follow && is_coupled(slave.axisStateRequest)) ||
           event_move_commands(slave);
}

/// Returns whether a list that starts a movement is on its way. When its block is gone, the begin hook has dealt with the answer.
bool is_starting(const McObj& slave)
{
    return begins_movement(slave) && !is_left(slave.parArrayLock, longest_pause);
}

/// The master of a slave stays noted when its coupling has ended.
Followers relation(const McObj& slave, const DRX40AXIS_typ& master)
{
    const CouplingState& coupling = slave.coupling;
    if (slave.ncObject == nullptr || coupling.autMasterAxis != &master || coupling.autMasterParIdIn != 0)
        return Followers::none;
    if (axis_of(slave).movement.subject != movement::none && may_follow(slave))
        return Followers::present;
    return is_starting(slave) ? Followers::starting : Followers::none;
}

/// Returns whether an event move commands the axis, and its event has not come yet: what the axis did before goes on.
bool awaits_event(const McObj& slave)
{
    const uint16_t subject = axis_of(slave).movement.subject;
    return event_move_commands(slave) && subject != movement::none && subject != movement::other_cause;
}

/// Returns whether the axis is in a user's automat that follows another master, or has ended by itself.
bool is_in_other_automat(const McObj& slave)
{
    return slave.axisState == state_cam_automat &&
           (!uses_common_master(slave.automat) || axis_of(slave).movement.subject == movement::none);
}

/// Returns whether an axis follows its published master. A list that is on its way may begin or end that, and so may one that
/// still waits for its turn.
Followers bond(McObj& slave)
{
    if (slave.coupling.autMasterParIdIn != 0)
        return Followers::none;
    const bool follows = awaits_event(slave) || (is_coupled(slave) && !is_in_other_automat(slave));
    if (is_starting(slave))
        return follows || is_coupled(slave.axisStateRequest) ? Followers::starting : Followers::none;
    if (!follows)
        return Followers::none;
    return is_waited_for(slave.parArrayLock, Line::movements) ? Followers::starting : Followers::present;
}

} // namespace

bool uses_common_master(const CamAutParShadow& automat)
{
    return std::ranges::any_of(automat.state, [](const CamAutStateShadow& state) {
        return state.camDataIndex != cam_index::none &&
               (state.masterParId == 0 || !is_known(state.masterParId));
    });
}

Followers followers_of(const DRX40AXIS_typ& master)
{
    Followers most = Followers::none;
    for (const McObj& slave : all_objects(*p_mc_list))
        most = std::max(most, relation(slave, master));
    return most;
}

Followers is_led_by(const DRX40AXIS_typ& axis, const DRX40AXIS_typ& other)
{
    Followers weakest = Followers::present;
    const DRX40AXIS_typ* leader = &axis;
    for (size_t left = all_objects(*p_mc_list).size(); leader != &other; --left) {
        McObj& slave = object_of(leader);
        weakest = std::min(weakest, bond(slave));
        leader = slave.coupling.autMasterAxis;
        if (weakest == Followers::none || leader == nullptr || left == 0)
            return Followers::none;
    }
    return weakest;
}

} // namespace motion_library
