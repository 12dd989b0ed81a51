/*
 * Brings an axis from an unknown state to one that blocks can use, with one step in each call of
 * `initialise_axis`. `initState` selects the step, and a step that has to wait leaves it
 * unchanged. The parameters go out one after the other: `write_parameter` sends one and moves on
 * to the answer state, where `parameter_written` ends the request. A failure puts its error number
 * into the same `initState`, which takes the axis to ErrorStop.
 */
#include "frame/hand_over.h"
#include "frame/parameter_list.h"
#include "module/begin_hook/begin_hook.h"
#include "module/begin_hook/drive_restart.h"
#include "state/library_records.h"

#include "error_numbers.h"
#include "function_block_ids.h"

#include <cstring>

namespace motion_library
{

namespace
{

constexpr uint8_t parameter_group_done = 1;
constexpr uint32_t message_mode = 2;

void fail(McObj& object, uint16_t error) { fail_initialisation(object, error); }

/// Another axis may acknowledge the start first; the flag then goes with the next loss.
void note_restart(McObj& object, const DRX40AXIS_typ& axis)
{
    // The flag is only set here and keeps its value through the later steps, which decide by it
    // whether old values still hold. `follow_axis` clears it once the axis runs.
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
    // If this stayed set, `write_parameter` would return without sending in every cycle, and the
    // axis would never get on.
    object.requestPending = 0;
    // Only a restarted drive goes through the steps from here on at once. The other state has no
    // case in `initialise_axis`, so its default branch deals with it.
    object.initState = object.restartSeen != 0 ? init_wait_for_channel : init_wait_for_setup;
}

void wait_for_channel(McObj& object, const DRX40AXIS_typ& axis)
{
    note_restart(object, axis);
    if (axis.message.errors != 0 || object.mcMod->setupState != setup_running)
        return;

    const nc_module& node = *object.ncObject->module;
    object.netCycleUs = node.network_cycle_us;
    // With a network cycle of 400 µs and a prescale of 8, this is 3200 µs.
    object.drivePeriodUs = node.network_cycle_us * node.multiplex_prescale;
    if (object.restartSeen != 0)
        forget_axis_values(object);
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
    // `busy` leaves the state as it is, so the acknowledgement is tried again in the next cycle. A
    // status other than these two ends the initialisation.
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
    // The values are assigned by position, so their order must be that of the members of `shadow`:
    // both accelerations and decelerations go by direction, not by kind.
    object.shadow = {move.speed_pos, move.speed_neg, move.accel_pos,
                     move.decel_pos, move.accel_neg, move.decel_neg};
    // Lets `send_parameters` keep these values when the drive comes back without a restart.
    object.parametersTaken = 1;
}

void send_parameters(McObj& object, const DRX40AXIS_typ& axis)
{
    // The cast makes this a float division: half of `full_override` gives 0.5, where integers
    // would give 0.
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
    // False means either that the answer is still due or that the initialisation has failed.
    // Callers just leave `initState` alone then, since `fail` has already put the error number
    // there.
    if (axis.service.answer == service_answer::pending)
        return false;
    object.requestPending = 0;
    if (axis.service.answer == axis.service.par_id)
        return true;
    fail(object, error);
    return false;
}

// Such an axis gets mode 1 whatever `swLimitsIgnored` says.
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
    // With a period of 1000 and the position 7250, a base of 5000 gives 2250: both lie 250 inside
    // their period, and no offset is needed. A base of 5300 gives 1950, which lies 950 inside, so
    // the offset has to be written.
    const int32_t from_base = position - object.modulo.base; // wraps
    const uint32_t period = object.modulo.period;
    return split_position(from_base, period).inside == split_position(position, period).inside;
}

} // namespace

void fail_initialisation(McObj& object, uint16_t error)
{
    object.initState = error;
    // Marks the end of the attempt, not its success: `follow_axis` sets it as well when the axis
    // comes up.
    object.initDone = 1;
    object.requestPending = 0;
}

void write_parameter(McObj& object, DRX40AXIS_typ& axis, Slot slot, uint32_t value)
{
    if (object.requestPending != 0)
        return;
    object.requestPending = 1;
    // The request gets an address and is answered in a later cycle, so the value has to lie in the
    // object and not on the stack.
    std::memcpy(object.singleParValue, &value, sizeof(value));
    const uint16_t result = request_parameter(&axis, ncWRITE, par_id(object, slot), object.singleParValue,
                                              fb_id::MC_InitFunction);
    // Counting up works only while each writing state is directly followed by its answer state. A
    // refused request keeps the state and is repeated in the next cycle.
    if (result == action_status::accepted)
        ++object.initState;
    else
        object.requestPending = 0;
}

void initialise_axis(McObj& object, DRX40AXIS_typ& axis)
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
        // Without a period both writes are skipped, so `periods_begin_at_0` never gets a period of
        // 0 to divide by.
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
        // The base may be negative; the cast keeps its 32 bits, so -200 is sent as 4294967096.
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
        // An axis with ends normally needs no write. When its period was in doubt, the drive is
        // told again what `swLimitsIgnored` holds.
        if (has_no_ends(object, axis) || object.periodInDoubt != 0)
            write_parameter(object, axis, Slot::ignore_sw_limits, sw_limit_mode(object, axis));
        else
            object.initState = init_position_open;
        break;
    case init_ignore_limits_answer:
        if (parameter_written(object, axis, error::sw_limit_initialization_failed)) {
            // Recorded only now that the drive has confirmed it; after a failure the old value and
            // the doubt remain.
            object.plcopen.swLimitsIgnored = sw_limit_mode(object, axis);
            object.periodInDoubt = 0;
            object.initState = init_position_open;
        }
        break;
    // ErrorStop is entered again in every cycle that finds one of these numbers. `process_axis`
    // calls `restart_after_reset` before this, so a reset is noticed first.
    case error::initialization_failed:
    case error::sw_limit_initialization_failed:
    case error::vax_homing_initialization_failed: enter_error_stop(object); break;
    default:
        if (ends_lost_command(object))
            end_lost_command(object, axis);
        break;
    }
}

} // namespace motion_library
