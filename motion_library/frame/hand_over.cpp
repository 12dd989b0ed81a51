/*
 * Keeps track of who commands an axis, by tokens, and of what came first, by the counter moment.
 * Claiming or seizing an axis issues a fresh token, which makes the older ones worthless. Stops
 * and new units advance the counter, and a mark taken from it tells a block later whether
 * something has overtaken it.
 */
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
    // When the counter wraps to 0 it is stepped once more, because token 0 owns nothing.
    if (++object.lastToken == 0)
        ++object.lastToken;
    return object.lastToken;
}

/// A more urgent task may look at the command between any two steps, so it is not assigned as a whole.
void enter(AxisCommand& command, uint16_t fb_id, uint8_t token, uint8_t attended = 0)
{
    // The token is written last, so a new owner counts only when the other members are in place.
    command.unwatched = 0;
    command.attended = attended;
    command.fb_id = fb_id;
    command.token = token;
}

void note_stop(McObj& object)
{
    // With moment at 20 the stop gets 21, so a command whose mark was taken at 20 counts as
    // stopped and as overtaken.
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
    // With moment at 10 this returns 11 | 0x80 = 139 and leaves moment at 12. moment_of turns 139
    // back into 11, so the trigger is earlier than one that takes mark_of_now afterwards.
    return (std::atomic_ref(object.moment).fetch_add(2) + 1) | 0x80; // later ones get the second
}

void note_new_units(McObj& object) { object.lastUnits = std::atomic_ref(object.moment).fetch_add(1) + 1; }

void enter_error_stop(McObj& object)
{
    // Only the entry counts as a stop; a repeated call must not overtake commands triggered since.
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
    // Asked before the token is replaced, because the test compares the block's old one.
    const bool commands = is_commanded(object, fb_id, token);
    token = new_token(object);
    object.claimedAt = p_nc_list->cycle_time_stamp;
    enter(object.claim, fb_id, token);
    if (commands)
        object.command.token = token;
    object.axisStateRequest = state;
}

bool confirm_command(McObj& object, uint16_t fb_id, uint8_t token, uint16_t state)
{
    if (!is_claimed(object, fb_id, token) || is_stopped(object))
        return false;
    object.command.unwatched = 0;
    publish(object.axisState, state); // the begin hook sets another one while it sees an unwatched command
    enter(object.command, fb_id, token, object.claim.attended);
    return true;
}

uint8_t seize_axis(McObj& object, uint16_t fb_id)
{
    note_stop(object);
    const uint8_t token = new_token(object);
    enter(object.command, fb_id, token);
    enter(object.claim, fb_id, token);
    return token;
}

void replace_left_command(const AxisLock& lock, McObj& object, uint16_t fb_id, uint16_t state)
{
    // Read before the command gets its new token: a claim that shared the old token would look
    // like an open one afterwards.
    const bool claimed_by_others = has_open_claim(object);
    const uint8_t token = new_token(object);
    // An unwatched command stays unwatched under its new token, which is why enter, which clears
    // that member, is not used here.
    if (is_unwatched(object))
        object.command.unwatched = token;
    object.command.fb_id = fb_id;
    object.command.token = token;
    if (!claimed_by_others)
        enter(object.claim, fb_id, token);
    enter_state(lock, object, state);
}

void release_command(McObj& object, uint16_t fb_id, uint8_t& token)
{
    for (AxisCommand* command : {&object.command, &object.claim}) {
        if (is_of(*command, fb_id, token))
            enter(*command, 0, 0);
    }
    token = 0;
}

void end_commands(McObj& object)
{
    enter(object.command, 0, 0);
    enter(object.claim, 0, 0);
}

} // namespace motion_library
