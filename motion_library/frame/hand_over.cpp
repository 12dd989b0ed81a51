#include "frame/hand_over.h"

#include "state/library_state.h"

#include "publish.h"

#include <atomic>

namespace motion_library
{

namespace
{

uint8_t new_token(McObj& object)
{
    if (++object.lastToken == 0)
        ++object.lastToken;
    return object.lastToken;
}

void note_stop(McObj& object)
{
    object.lastStop = std::atomic_ref(object.moment).fetch_add(1) + 1;
    object.lastServed = object.lastStop;
}

void put_into_state(McObj& object, uint16_t state)
{
    if (state == state_error_stop)
        enter_error_stop(object);
    else if (object.axisState != state_error_stop)
        object.axisState = state;
}

} // namespace

uint8_t mark_of_own_moment(McObj& object)
{
    return (std::atomic_ref(object.moment).fetch_add(2) + 1) | 0x80; // later ones get the second
}

void note_new_units(McObj& object) { object.lastUnits = std::atomic_ref(object.moment).fetch_add(1) + 1; }

void enter_error_stop(McObj& object)
{
    if (object.axisState != state_error_stop)
        note_stop(object);
    object.axisState = state_error_stop;
}

void enter_state(const AxisLock&, McObj& object, uint16_t state) { put_into_state(object, state); }
void enter_state(const ParameterList&, McObj& object, uint16_t state) { put_into_state(object, state); }

void leave_error_stop(const AxisLock&, McObj& object, uint16_t state) { object.axisState = state; }

void claim_axis(McObj& object, uint16_t fb_id, uint8_t& token, uint16_t state, uint8_t mark)
{
    if (const uint32_t moment = moment_of(object, mark); is_later(moment, object.lastServed))
        object.lastServed = moment;
    const bool commands = is_commanded(object, fb_id, token);
    token = new_token(object);
    object.claimedAt = p_nc_list->cycle_time_stamp;
    object.endedClaim = 0;
    object.moveFbId = fb_id;
    object.moveCounter = token;
    if (commands)
        object.cmdCounter = token;
    object.axisStateRequest = state;
}

bool confirm_command(McObj& object, uint16_t fb_id, uint8_t token, uint16_t state)
{
    if (!is_claimed(object, fb_id, token) || is_stopped(object))
        return false;
    object.commandFailed = 0;
    publish(object.axisState, state); // the begin hook sets another one while it sees a failed command
    object.cmdFbId = fb_id;
    object.cmdCounter = token;
    return true;
}

uint8_t seize_axis(McObj& object, uint16_t fb_id)
{
    note_stop(object);
    object.commandFailed = 0;
    object.cmdFbId = object.moveFbId = fb_id;
    object.cmdCounter = object.moveCounter = new_token(object);
    return object.cmdCounter;
}

void replace_left_command(const AxisLock& lock, McObj& object, uint16_t fb_id, uint16_t state)
{
    const bool claimed_by_others = has_open_claim(object);
    object.cmdFbId = fb_id;
    object.cmdCounter = new_token(object);
    if (!claimed_by_others) {
        object.moveFbId = fb_id;
        object.moveCounter = object.cmdCounter;
    }
    enter_state(lock, object, state);
}

void release_command(McObj& object, uint16_t fb_id, uint8_t& token)
{
    if (is_commanded(object, fb_id, token)) {
        object.cmdFbId = 0;
        object.cmdCounter = 0;
    }
    if (token != 0 && object.moveFbId == fb_id && object.moveCounter == token) {
        object.moveFbId = 0;
        object.moveCounter = 0;
    }
    token = 0;
}

} // namespace motion_library
