// What the begin hook does for an axis in every cycle.

#include "frame/hand_over.h"
#include "frame/other_writers.h"
#include "module/begin_hook/begin_hook.h"
#include "module/begin_hook/drive_restart.h"
#include "single_axis/moves/move_target.h"
#include "single_axis/position_records/axis_record.h"
#include "state/library_records.h"

#include "error_numbers.h"
#include "function_block_ids.h"

#include <algorithm>

namespace motion_library
{

namespace
{

/// The hook can't wait for a block that it has interrupted under the object lock, and that block may yet write the state
/// that it had in mind. So ErrorStop is set again in every cycle until the lock has been free.
void force_error_stop(McObj& object)
{
    enter_error_stop(object);
    object.errorStopInDoubt = object.objLock;
}

/// Returns what has become of the position. A homing that the drive has not begun leaves the axis where it was.
uint8_t outcome_of(uint8_t new_position, const McObj& object, const DRX40AXIS_typ& axis)
{
    const bool has_begun =
        !is_real(axis) || object.ncObject->axis_record->homing_request != homing_request::not_started;
    return has_begun ? new_position : std::min<uint8_t>(new_position, periods_moved);
}

/// Whoever homes the drive next gives the axis another position.
void note_lost_position(McObj& object, const DRX40AXIS_typ& axis)
{
    if (axis.homing.homed != 1)
        announce_foreign_position(object);
}

/// Another position lies in periods that begin at 0. Unless `MC_Home` has read the encoder for it, the record is emptied: the
/// position in there was that before.
void take_position(McObj& object, const DRX40AXIS_typ& axis)
{
    const uint8_t announced = published(object.endless.newPosition);
    const uint8_t position = outcome_of(announced, object, axis);
    const bool is_another = position >= position_homed;
    (is_another ? ModuloInit : ModuloFind)(object.modulo, axis.status.position);
    if (position == position_related)
        begin_endless_position(object);
    else if (position == position_homed && has_encoder(axis))
        forget_encoder(object);
    Modulo(object.modulo, axis.status.position);

    announce_new_periods(object);
    object.initState = init_position_valid;
    replace_new_position(object, announced, is_another ? uint8_t{position_taken} : position);
}

void find_position(McObj& object, const DRX40AXIS_typ& axis)
{
    if (object.axisState == state_none)
        object.axisState = state_without_power(axis);
    note_lost_position(object, axis);
    if (object.axisState == state_homing)
        object.initState = init_position_unknown;
    else if (axis.homing.homed == 1)
        take_position(object, axis);
    else if (object.axisState == state_error_stop || object.axisState == state_stopping)
        object.initState = init_position_open;

    if (object.initState == init_position_open)
        Modulo(object.modulo, axis.status.position);
}

/// While the test tool has the axis, nobody knows what it writes into the drive. A movement may outlast that.
void follow_test_tool(McObj& object, const DRX40AXIS_typ& axis)
{
    const uint16_t state = axis.test_link.exclusive_state;
    const bool has_axis = state == exclusive_state::on || state == exclusive_state::switching;
    if (has_axis)
        note_unknown_writes(object);
    const bool left_moving = state == exclusive_state::off && object.command.fb_id == 0 &&
                             object.claim.fb_id == 0 && object.axisStateRequest != state_stopping &&
                             object.axisState > state_standstill && object.axisState != state_error_stop;
    if (has_axis || left_moving)
        setAxisState(object);
}

/// Returns whether the axis has a movement that comes to an end, or a set-up that has ended. A movement at a speed goes on, also
/// when that is 0, unless it needs a block that is gone.
bool has_movement_with_end(const McObj& object, const DRX40AXIS_typ& axis)
{
    switch (object.axisState) {
    case state_discrete_motion:
    case state_discrete_by_drive: return true;
    case state_homing: return object.command.fb_id == fb_id::MC_Home;
    case state_homing_by_drive:
        return axis.setup.kind == 0 && axis.setup.active == 0 &&
               (object.setupLock.count == 0 || is_left(object.setupLock, longest_pause));
    case state_continuous_motion:
        return object.command.fb_id == fb_id::MC_KQ_MoveVelocityTriggStop || is_unattended(object);
    default: return false;
    }
}

/// The block of such a movement frees the axis when that has come to rest. One that is no longer called can't: then this does so
/// a second later.
void end_left_movement(McObj& object, const DRX40AXIS_typ& axis)
{
    if (axis.movement.subject != movement::none || !has_movement_with_end(object, axis)) {
        object.cyclesArrived = 0;
    } else if (++object.cyclesArrived * object.netCycleUs > longest_pause) {
        if (const AxisLock lock(&axis); lock) {
            if (object.axisState == state_homing)
                InitCommandedOffsetAndPosition(object, axis.status.position);
            enter_state(lock, object, state_at_rest(axis));
            object.plcopen.CommandedVelocity = 0;
        }
    }
}

/// Follows a valid position until the axis is homed anew.
void follow_position(McObj& object, const DRX40AXIS_typ& axis)
{
    const bool has_same_position = axis.homing.homed == 1 && object.axisState != state_homing &&
                                   (object.endless.newPosition == position_taken || take_new_periods(object));
    if (has_same_position) {
        Modulo(object.modulo, axis.status.position);
        refresh_endless_position(object);
    } else {
        note_lost_position(object, axis);
        object.initState = init_position_unknown;
    }
}

/// Every cycle of an axis that blocks may use.
void follow_axis(McObj& object, const DRX40AXIS_typ& axis)
{
    object.plcopen.ActualVelocity = axis.status.speed * object.modulo.reciprocal;

    const bool switched_off = object.poweredByLibrary != 0 && axis.controller.on == 0;
    if (switched_off)
        object.poweredByLibrary = 0;
    if (switched_off || axis.movement.detail == movement::stopped_by_event) {
        force_error_stop(object);
        object.plcopen.CommandedVelocity = 0;
    }

    const bool position_valid = object.initState == init_position_valid;
    if (!position_valid) {
        object.initDone = 1;
        object.restartSeen = 0;
        find_position(object, axis);
    }
    if (axis.status.speed != 0)
        object.lastSpeed = axis.status.speed;
    if (axis.test_link.exclusive_state != 0)
        follow_test_tool(object, axis);
    // Mostly nobody has left anything, and that is seen here without a call.
    if (has_open_claim(object) || object.command.unwatched != 0 || object.command.attended != 0 ||
        object.haltKey != 0)
        follow_left_blocks(object);
    end_left_movement(object, axis);
    if (position_valid)
        follow_position(object, axis);
}

void connection_lost(McObj& object)
{
    if (object.parArray.header.done == 0)
        doubt_last_list(object);
    object.poweredByLibrary = 0;
    object.plcopen.CommandedVelocity = 0;
    if (object.axisState != state_none) {
        object.axisStateRequest = 0;
        force_error_stop(object);
    }
    object.initState = init_wait_for_drive;
    object.requestPending = 0;
}

/// The drive does not have the channel, or has not said so yet.
void wait_until_present(McObj& object, const DRX40AXIS_typ& axis)
{
    if (axis.network.phase != 0) {
        object.netInitSeen = axis.network.phase;
        object.initState = init_wait_for_drive;
    } else if (object.netInitSeen != 0) {
        object.netInitSeen = 0;
        enter_error_stop(object);
        object.initState = error::initialization_failed;
    }
}

/// A block has put the axis back after an error: it starts again.
void restart_after_reset(McObj& object, const DRX40AXIS_typ& axis)
{
    if (object.initState <= error::endless_position_overwritten ||
        object.axisState != state_without_power(axis))
        return;
    object.initState = init_wait_for_drive;
    if (object.mcMod->setupState != setup_running)
        object.mcMod->setupState = setup_start;
}

} // namespace

void find_periods(McObj& object, const DRX40AXIS_typ& axis)
{
    note_lost_position(object, axis);
    const bool is_another =
        axis.homing.homed != 1 || outcome_of(object.endless.newPosition, object, axis) >= position_homed;
    (is_another ? ModuloInit : ModuloFind)(object.modulo, axis.status.position);
}

void process_axis(McObj& object)
{
    nc_object* nc = object.ncObject;
    if (nc == nullptr || nc->plcopen_disabled != 0 || object.parIdColumn == nullptr)
        return;
    DRX40AXIS_typ& axis = axis_of(object);
    if (axis.head.nc_object != nc) {
        object.initState = error::axis_structure_invalid;
        return;
    }
    if (nc->deployed == 0) {
        object.initState = error::initialization_failed;
        object.initDone = 1;
        return;
    }
    if (nc->channel_present == 0) {
        wait_until_present(object, axis);
        return;
    }
    object.netInitSeen = 0;
    if (object.errorStopInDoubt != 0)
        force_error_stop(object);
    restart_after_reset(object, axis);

    const bool connected = axis.network.initialised != 0;
    if (!connected && object.initState > init_wait_for_drive && object.initState < error::axis_invalid)
        connection_lost(object);
    else if (object.initState >= init_position_unknown && object.initState <= init_position_valid)
        follow_axis(object, axis);
    else
        initialise_axis(object, axis);
}

} // namespace motion_library
