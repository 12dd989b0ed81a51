/// How the command of an axis passes from block to block. A block *claims* the axis and gets a token; once the drive has
/// taken its list it *confirms*, and from then on it *commands* the axis until it *releases* it or another one confirms.
/// Whoever had the axis before sees that its token no longer counts. Token 0 owns nothing.
///
/// The later of two commands has the axis. The line at the list lock serves them in the order of their triggers. But a trigger
/// that comes while its block still ends or changes its last command asks for the lock long after that. So each block keeps
/// a mark of the moment when its trigger came, and the axis that of the latest command that it has served: no earlier one
/// starts behind it.
///
/// Blocks use these through `BlockCall`. Which one to ask:
///
/// | while the block | it asks | because |
/// |---|---|---|
/// | waits with its command, or builds its list | `stopped` | a stop or a later command also ends what has not begun |
/// | waits for the answer to its first list | `claimed` | of several blocks that claim, the last one gets the axis |
/// | sees the drive carry out its command | `commands` | another one's claim may yet come to nothing |
/// | changes a command that the drive carries out | `owns_axis` | it may have lost the axis or the new claim, but not both |
///
/// The functions that write need the object lock. Only the begin hook writes without it: it can't wait.
#pragma once

#include "state/library_records.h"

namespace motion_library
{

class ParameterList;

/// Returns whether the block has given this command, and it still counts.
inline bool is_of(const AxisCommand& command, uint16_t fb_id, uint8_t token)
{
    return token != 0 && command.fb_id == fb_id && command.token == token;
}

/// Returns whether nobody has claimed, stopped or begun to home the axis since the block's claim.
inline bool is_claimed(const McObj& object, uint16_t fb_id, uint8_t token)
{
    return is_of(object.claim, fb_id, token) && object.axisState != state_homing;
}

/// Returns whether the drive carries out the block's command.
inline bool is_commanded(const McObj& object, uint16_t fb_id, uint8_t token)
{
    return is_of(object.command, fb_id, token);
}

/// Returns whether the block that commands the axis has ended or is gone.
inline bool is_unwatched(const McObj& object)
{
    return object.command.token != 0 && object.command.unwatched == object.command.token;
}

/// Returns whether a block has claimed the axis and does not command it yet.
inline bool has_open_claim(const McObj& object)
{
    const AxisCommand& claim = object.claim;
    return claim.fb_id != 0 && claim.token != object.command.token && claim.token != claim.unwatched;
}

/// Tells that the block has ended before it got the axis. A later claim stays.
inline void end_claim(McObj& object, uint8_t token)
{
    if (token != 0 && object.claim.token == token)
        object.claim.unwatched = token;
}

/// Returns whether the axis is in a state in which no movement starts.
inline bool is_stopped(const McObj& object)
{
    const uint16_t state = object.axisState;
    return state == state_stopping || state == state_error_stop || state == state_disabled ||
           state == state_homing || state == state_brake_test;
}

/// Returns what changes whenever the axis changes its hands or its state.
inline uint32_t hand_over_mark(const McObj& object)
{
    return uint32_t{object.command.token} << 24 | object.axisState << 8 | object.lastToken;
}

/// Returns a mark of the present moment, never 0.
inline uint8_t mark_of_now(const McObj& object) { return object.moment | 0x80; }

/// Returns the mark of a moment of its own, for a trigger that has to wait. Triggers that are served in line may share one.
uint8_t mark_of_own_moment(McObj&);

/// Returns the moment of a mark; 0 stands for now. After 127 further moments a mark is taken for a later one.
inline uint32_t moment_of(const McObj& object, uint8_t mark)
{
    const uint32_t now = object.moment;
    return mark != 0 ? now - ((now - mark) & 0x7F) : now;
}

inline bool is_later(uint32_t moment, uint32_t other) { return static_cast<int32_t>(moment - other) > 0; }

/// Returns whether the axis has been stopped, switched off or homed, or has got an error, since the mark was taken.
inline bool was_stopped(const McObj& object, uint8_t mark)
{
    return is_later(object.lastStop, moment_of(object, mark));
}

/// Returns whether the axis is stopped, or has been since the mark was taken.
inline bool is_stopped(const McObj& object, uint8_t mark)
{
    return is_stopped(object) || was_stopped(object, mark);
}

/// Returns whether a command or a stop has been served that came after the mark was taken.
inline bool is_overtaken(const McObj& object, uint8_t mark)
{
    return is_later(object.lastServed, moment_of(object, mark));
}

/// Notes that the axis has just got another period or unit.
void note_new_units(McObj&);

/// Returns whether the axis has got another period or unit since the mark was taken: a block converts its inputs again then.
/// As long as it has the list lock, the axis keeps those that it has.
inline bool has_new_units(const McObj& object, uint8_t mark)
{
    return is_later(object.lastUnits, moment_of(object, mark));
}

/// Puts the axis into ErrorStop. Its block keeps the command, and learns the reason from the state. For the begin hook; a
/// block calls `enter_state`.
void enter_error_stop(McObj&);

/// Puts the axis into a state. It stays in ErrorStop, though, until `MC_Reset` calls `leave_error_stop`.
void enter_state(const AxisLock&, McObj&, uint16_t state);
void enter_state(const ParameterList&, McObj&, uint16_t state);
void leave_error_stop(const AxisLock&, McObj&, uint16_t state);

/// Claims the axis for a command that will put it into `state`. Needs the list lock too, so that no list of another block
/// is on its way. A block that commands the axis goes on doing so with its new token. `mark` is that of its trigger.
void claim_axis(McObj&, uint16_t fb_id, uint8_t& token, uint16_t state, uint8_t mark = 0);

/// Makes a claim the command and sets the axis state. Returns false, and changes nothing, when the claim is lost or the
/// axis has been stopped.
bool confirm_command(McObj&, uint16_t fb_id, uint8_t token, uint16_t state);

/// Claims and commands in one step, whatever is on its way: for stopping, switching off and homing. Returns the token.
/// Block 0 is the drive itself.
uint8_t seize_axis(McObj&, uint16_t fb_id);

/// Gives the command of a block that is no longer called to another id, which no block has. Whoever has claimed the axis since
/// keeps the claim.
void replace_left_command(const AxisLock&, McObj&, uint16_t fb_id, uint16_t state);

/// Ends the block's claim and command, as far as it still has them, and forgets the token. The axis state stays.
void release_command(McObj&, uint16_t fb_id, uint8_t& token);
/// Ends the claim and the command of the axis, whosever they are.
void end_commands(McObj&);

} // namespace motion_library
