/// How the command of an axis passes from block to block. A block *claims* the axis and gets a token; once the drive has
/// taken its list it *confirms*, and from then on it *commands* the axis until it *releases* it or another one confirms.
/// Whoever had the axis before sees that its token no longer counts. Token 0 owns nothing.
///
/// Blocks use these through `BlockCall`. Which one to ask:
///
/// | while the block | it asks | because |
/// |---|---|---|
/// | waits with its command, or builds its list | `stopped` | a stop also ends what has not begun |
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

/// Returns whether nobody has claimed, stopped or begun to home the axis since the block's claim.
inline bool is_claimed(const McObj& object, uint16_t fb_id, uint8_t token)
{
    return token != 0 && object.moveFbId == fb_id && object.moveCounter == token &&
           object.axisState != state_homing;
}

/// Returns whether the drive carries out the block's command.
inline bool is_commanded(const McObj& object, uint16_t fb_id, uint8_t token)
{
    return token != 0 && object.cmdFbId == fb_id && object.cmdCounter == token;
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
    return uint32_t{object.axisState} << 16 | object.lastToken << 8 | object.cmdCounter;
}

/// Returns a number, never 0, that changes whenever the axis is stopped, switched off or homed, or gets an error.
inline uint8_t stop_mark(const McObj& object) { return object.stopCount | 0x80; }

/// Returns whether the axis is stopped, or has been since `stop_mark` was taken. A mark of 0 asks only for the present.
inline bool is_stopped(const McObj& object, uint8_t mark)
{
    return is_stopped(object) || (mark != 0 && mark != stop_mark(object));
}

/// Puts the axis into ErrorStop. Its block keeps the command, and learns the reason from the state. For the begin hook; a
/// block calls `enter_state`.
inline void enter_error_stop(McObj& object)
{
    if (object.axisState != state_error_stop)
        ++object.stopCount;
    object.axisState = state_error_stop;
}

/// Puts the axis into a state. It stays in ErrorStop, though, until `MC_Reset` calls `leave_error_stop`.
void enter_state(const AxisLock&, McObj&, uint16_t state);
void enter_state(const ParameterList&, McObj&, uint16_t state);
void leave_error_stop(const AxisLock&, McObj&, uint16_t state);

/// Claims the axis for a command that will put it into `state`. Needs the list lock too, so that no list of another block
/// is on its way. A block that commands the axis goes on doing so with its new token.
void claim_axis(McObj&, uint16_t fb_id, uint8_t& token, uint16_t state);

/// Makes a claim the command and sets the axis state. Returns false, and changes nothing, when the claim is lost or the
/// axis has been stopped.
bool confirm_command(McObj&, uint16_t fb_id, uint8_t token, uint16_t state);

/// Claims and commands in one step, whatever is on its way: for stopping, switching off and homing. Returns the token.
/// Block 0 is the drive itself.
uint8_t seize_axis(McObj&, uint16_t fb_id);

/// Ends the block's claim and command, as far as it still has them, and forgets the token. The axis state stays.
void release_command(McObj&, uint16_t fb_id, uint8_t& token);

} // namespace motion_library
