#include "frame/hand_over.h"
#include "frame/other_writers.h"
#include "frame/parameter_list.h"
#include "module/begin_hook/begin_hook.h"
#include "module/begin_hook/drive_restart.h"
#include "single_axis/moves/move_target.h"
#include "single_axis/position_records/axis_record.h"
#include "state/library_records.h"

#include "error_numbers.h"
#include "function_block_ids.h"

#include <algorithm>
#include <atomic>
#include <cstring>

namespace motion_library
{

namespace
{

constexpr uint8_t parameter_group_done = 1;
constexpr uint32_t message_mode = 2;

void fail(McObj& object, uint16_t error) { fail_initialisation(object, error); }

/// The hook can't wait for a block that it has interrupted under the object lock, and that block may yet write the state
/// that it had in mind. So ErrorStop is set again in every cycle until the lock has been free.
void force_error_stop(McObj& object)
{
    enter_error_stop(object);
    object.errorStopInDoubt = object.objLock;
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

/// Another axis may acknowledge the start first; the flag then goes with the next loss.
void note_restart(McObj& object, const DRX40AXIS_typ& axis)
{
    if (axis.network.os_started != 0)
        object.restartSeen = 1;
}

void wait_for_drive(McObj& object, const DRX40AXIS_typ& axis)
{
    object.initDone = 0;
    note_restart(object, axis);
    if (axis.network.initialised != 1)
        return;
    free_axis_locks(object);
    object.command.unwatched = 0;
    object.axisStateRequest = 0; // of an `MC_Stop` that began in the cycle of the loss
    object.requestPending = 0;
    object.initState = object.restartSeen != 0 ? init_wait_for_channel : init_wait_for_setup;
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

/// The periods of another position begin at 0.
void find_periods(McObj& object, const DRX40AXIS_typ& axis)
{
    const bool is_another =
        axis.homing.homed != 1 || outcome_of(object.endless.newPosition, object, axis) >= position_homed;
    (is_another ? ModuloInit : ModuloFind)(object.modulo, axis.status.position);
}

void wait_for_channel(McObj& object, const DRX40AXIS_typ& axis)
{
    note_restart(object, axis);
    if (axis.message.errors != 0 || object.mcMod->setupState != setup_running)
        return;

    const nc_module& node = *object.ncObject->module;
    object.netCycleUs = node.network_cycle_us;
    object.drivePeriodUs = node.network_cycle_us * node.multiplex_prescale;
    if (object.restartSeen != 0)
        forget_axis_values(object);
    note_lost_position(object, axis);
    find_periods(object, axis);
    object.parArray.header.processed = 1; // the list is free
    object.initState = init_acknowledge_restart;
}

void acknowledge_restart(McObj& object, const DRX40AXIS_typ& axis)
{
    if (axis.network.os_started == 0) {
        object.initState = init_send_parameters;
        return;
    }
    switch (McNcaction(&axis, ncNC_SYS_RESTART, ncACKNOWLEDGE, fb_id::MC_InitFunction)) {
    case action_status::accepted: object.initState = init_wait_for_acknowledge; break;
    case action_status::busy: break;
    default: fail(object, error::initialization_failed); break;
    }
}

/// The limits and the values that the drive got from the axis structure.
void take_parameters(McObj& object, const DRX40AXIS_typ& axis)
{
    const axis_basis_move& move = axis.basis_move;

    setPLCopenParameters(object, axis);
    take_limits(object, axis);
    object.shadow = {move.speed_pos, move.speed_neg, move.accel_pos,
                     move.decel_pos, move.accel_neg, move.decel_neg};
    object.parametersTaken = 1;
}

void send_parameters(McObj& object, const DRX40AXIS_typ& axis)
{
    object.velocityOverride = static_cast<float>(axis.basis_move.speed_override) / full_override;
    object.accelOverride = static_cast<float>(axis.basis_move.accel_override) / full_override;
    if (axis.simulation.mode != 0)
        object.mcNode->layout = &object.mcList->emulatedLayout;

    if (axis.global_init_done != 0) {
        if (object.parametersTaken == 0 || object.restartSeen != 0)
            take_parameters(object, axis);
        object.initState = init_message_mode;
    } else if (McNcaction(&axis, ncGLOBAL, ncINIT, fb_id::MC_InitFunction) == action_status::accepted) {
        object.initState = init_wait_for_parameters;
    }
}

/// An error counts only when the manager has given up: another one may come while it still sends the parameters.
void wait_for_parameters(McObj& object, const DRX40AXIS_typ& axis)
{
    if (axis.global_init_done == parameter_group_done) {
        take_parameters(object, axis);
        find_periods(object, axis);
        object.initState = init_message_mode;
    } else if (axis.message.errors != 0 && object.ncObject->command_lock == 0) {
        fail(object, error::initialization_failed);
    }
}

/// Returns true when the drive has taken the parameter.
bool parameter_written(McObj& object, const DRX40AXIS_typ& axis, uint16_t error)
{
    if (axis.service.answer == service_answer::pending)
        return false;
    object.requestPending = 0;
    if (axis.service.answer == axis.service.par_id)
        return true;
    fail(object, error);
    return false;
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

    if (object.initState != init_position_valid)
        find_position(object, axis);
    if (axis.status.speed != 0)
        object.lastSpeed = axis.status.speed;
    if (axis.test_link.exclusive_state != 0)
        follow_test_tool(object, axis);
    // Mostly nobody has left anything. The last three are neighbours, so they are one comparison.
    if (has_open_claim(object) || object.command.unwatched != 0 || object.command.attended != 0 ||
        object.haltKey != 0)
        follow_left_blocks(object);
    end_left_movement(object, axis);
}

void follow_valid_position(McObj& object, const DRX40AXIS_typ& axis)
{
    follow_axis(object, axis);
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

bool has_no_ends(const McObj& object, const DRX40AXIS_typ& axis)
{
    return !is_real(axis) || object.modulo.period != 0;
}

/// Returns how the drive is to ignore its software limits.
uint8_t sw_limit_mode(const McObj& object, const DRX40AXIS_typ& axis)
{
    return has_no_ends(object, axis) ? 1 : object.plcopen.swLimitsIgnored;
}

/// The drive has just laid its periods from 0 on. Those of the axis lie elsewhere if its position has been set, or has passed the
/// end of its counter.
bool periods_begin_at_0(const McObj& object, const DRX40AXIS_typ& axis)
{
    const int32_t position = axis.status.position;
    const int32_t from_base = position - object.modulo.base; // wraps
    const uint32_t period = object.modulo.period;
    return split_position(from_base, period).inside == split_position(position, period).inside;
}

void run_state(McObj& object, DRX40AXIS_typ& axis)
{
    switch (object.initState) {
    case init_start:
        object.axisState = state_none;
        void_shadow(object.startShadow); // the manager may have been told to leave the drive running
        object.initState = init_wait_for_drive;
        break;
    case init_wait_for_drive: wait_for_drive(object, axis); break;
    case init_wait_for_channel: wait_for_channel(object, axis); break;
    case init_acknowledge_restart: acknowledge_restart(object, axis); break;
    case init_wait_for_acknowledge:
        if (axis.network.os_started == 0)
            object.initState = init_send_parameters;
        break;
    case init_send_parameters: send_parameters(object, axis); break;
    case init_wait_for_parameters: wait_for_parameters(object, axis); break;
    case init_message_mode: write_parameter(object, axis, Slot::automat_message_mode, message_mode); break;
    case init_message_mode_answer:
        if (parameter_written(object, axis, error::initialization_failed))
            object.initState = init_period;
        break;
    case init_period:
        if (object.modulo.period == 0)
            object.initState = init_ignore_limits;
        else
            write_parameter(object, axis, Slot::period, object.modulo.period);
        break;
    case init_period_answer:
        if (parameter_written(object, axis, error::initialization_failed))
            object.initState = init_period_offset;
        break;
    case init_period_offset:
        if (periods_begin_at_0(object, axis))
            object.initState = init_ignore_limits;
        else
            write_parameter(object, axis, Slot::period_offset, static_cast<uint32_t>(object.modulo.base));
        break;
    case init_period_offset_answer:
        if (parameter_written(object, axis, error::initialization_failed))
            object.initState = init_ignore_limits;
        break;
    case init_ignore_limits:
        if (has_no_ends(object, axis) || object.periodInDoubt != 0)
            write_parameter(object, axis, Slot::ignore_sw_limits, sw_limit_mode(object, axis));
        else
            object.initState = init_position_open;
        break;
    case init_ignore_limits_answer:
        if (parameter_written(object, axis, error::sw_limit_initialization_failed)) {
            object.plcopen.swLimitsIgnored = sw_limit_mode(object, axis);
            object.periodInDoubt = 0;
            object.initState = init_position_open;
        }
        break;
    case init_position_unknown:
    case init_position_open:
        object.initDone = 1;
        object.restartSeen = 0;
        follow_axis(object, axis);
        break;
    case init_position_valid: follow_valid_position(object, axis); break;
    case error::initialization_failed:
    case error::sw_limit_initialization_failed:
    case error::vax_homing_initialization_failed: enter_error_stop(object); break;
    default:
        if (ends_lost_command(object))
            end_lost_command(object, axis);
        break;
    }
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

void fail_initialisation(McObj& object, uint16_t error)
{
    object.initState = error;
    object.initDone = 1;
    object.requestPending = 0;
}

void write_parameter(McObj& object, DRX40AXIS_typ& axis, Slot slot, uint32_t value)
{
    if (object.requestPending != 0)
        return;
    object.requestPending = 1;
    std::memcpy(object.singleParValue, &value, sizeof(value));
    const uint16_t result = request_parameter(&axis, ncWRITE, par_id(object, slot), object.singleParValue,
                                              fb_id::MC_InitFunction);
    if (result == action_status::accepted)
        ++object.initState;
    else
        object.requestPending = 0;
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
    else
        run_state(object, axis);
}

} // namespace motion_library
