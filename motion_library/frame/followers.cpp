#include "frame/followers.h"

#include "frame/axis_rest.h"
#include "frame/hand_over.h"
#include "state/library_state.h"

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

/// The master of a slave stays noted when its coupling has ended.
Followers relation(const McObj& slave, const DRX40AXIS_typ& master)
{
    const CouplingState& coupling = slave.coupling;
    if (slave.ncObject == nullptr || coupling.autMasterAxis != &master || coupling.autMasterParIdIn != 0)
        return Followers::none;
    if (axis_of(slave).movement.subject != movement::none && may_follow(slave))
        return Followers::present;
    return begins_movement(slave) ? Followers::starting : Followers::none;
}

} // namespace

Followers followers_of(const DRX40AXIS_typ& master)
{
    Followers most = Followers::none;
    for (const McObj& slave : all_objects(*p_mc_list))
        most = std::max(most, relation(slave, master));
    return most;
}

} // namespace motion_library
