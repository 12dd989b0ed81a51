/*
 * Controls the torque of an axis within a speed window while the block is enabled; the torque
 * starts with `Start` or with an event in the drive. The set-up reads the torque constant if
 * needed, creates drive function blocks that pack the status into one word, claims the axis and
 * has that word read cyclically. `send` then writes the first list, and `watch` reads the status
 * and passes on to updates, starts and the end. Inputs are taken over as a set by `take_inputs`,
 * and the lists are built from these latched values. `StartLatch` and `UpdateLatch` keep edges
 * until a state can deal with them.
 */
#include "torque_control.h"

#include "frame/axis_rest.h"
#include "frame/drive_block_modes.h"
#include "frame/read_list.h"
#include "single_axis/torque/torque_call.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

#include <limits>

namespace motion_library
{

namespace
{

using namespace torque_state;
// States such as `sending`, `running` and `ending` are not in this enum, but `step` switches over
// them together with these, so no number may occur twice.
enum State : uint8_t
{
    reading_motor = 10,
    waiting_for_motor = 11,
    creating_status = 20,
    waiting_for_status = 21,
    updating = 40,
    waiting_for_update = 41,
    starting = 90,
    waiting_for_torque = 91,
};

using Block = MC_KQ_TorqueControl_typ;
using Call = TorqueCall<Block>;

constexpr uint16_t all_modes = torque_mode::without_homing | torque_mode::axis_speed_limits |
                               torque_mode::narrowed_window | torque_mode::time_limit;
// In microseconds this is 3'600'000'000, which still fits into the 32 bits of `TimeLimitUs`; 4295
// s would not.
constexpr float longest_time_limit = 3600; ///< s

/// One word has the status of torque control in its low byte, and in its high byte whether the event is armed.
constexpr uint32_t event_shift = 8;
// The `a` operands are the masks of the two inputs, the `b` operands their shifts. An armed event
// without any status bit thus gives 256, and `show_status` finds it with 256 >> 8 = 1.
constexpr Wire status_wiring[] = {
    {dfx::bit::parid_input1, parid::torque_control_status},
    {dfx::bit::parid_input2, parid::basis_movements_event_start_status},
    {dfx::bit::operand_a1,
     torque_status::active | torque_status::torque_reached | torque_status::limit_active},
    {dfx::bit::operand_a2, 1},
    {dfx::bit::operand_b1, 0},
    {dfx::bit::operand_b2, event_shift},
    {dfx::bit::mode, wiring::pack_inputs},
};
constexpr DriveBlockRow status_blocks[] = {{DriveBlockKind::bit, 1, status_wiring}};

// True only if all the wanted bits are set: with `wanted` = 6, the bits 6 and 7 pass, but 4 does
// not.
bool has(uint16_t bits, uint16_t wanted) { return (bits & wanted) == wanted; }

// ---- Inputs

/// Returns 0 or an error.
uint16_t ErrorInputsValid(const Block& block, bool update)
{
    // The two limits count only without `axis_speed_limits`. Equal limits, for example 5 and 5,
    // leave no window and are refused, as is a NaN in either of them.
    const bool has_window =
        has(block.Mode, torque_mode::axis_speed_limits) ||
        block.PosVelocityLimit - block.NegVelocityLimit >= std::numeric_limits<float>::epsilon();
    const bool valid = block.TorqueRamp >= 0 && has_window && block.Mode <= all_modes &&
                       block.TimeLimit >= 0 && block.TimeLimit <= longest_time_limit &&
                       !has(block.Mode, torque_mode::axis_speed_limits | torque_mode::narrowed_window);
    if (!valid)
        return error::input_parameter_invalid;
    // The torque constant is only read at the start.
    const bool narrows_now = has(block.Mode & ~block.ModeLatch, torque_mode::narrowed_window);
    // Only a newly set bit is refused. An update may keep the narrowed window or drop it. At the
    // start `update` is false, so an old `ModeLatch` does not matter.
    return update && narrows_now ? error::input_changed_while_enabled : 0;
}

SpeedWindow window_of(const DRX40AXIS_typ& axis, const Block& block)
{
    if (has(block.Mode, torque_mode::axis_speed_limits))
        return axis_speed_window(axis);
    return motor_window(axis, to_motor_speed(axis, block.NegVelocityLimit),
                        to_motor_speed(axis, block.PosVelocityLimit));
}

/// Returns whether an update waits that brings another torque.
bool other_torque_waits(const Block& block)
{
    // `DriveTorque` has the counting direction of the drive, so the input is turned round before
    // the comparison. An update that changes only the ramp or the window leaves `InTorque` alone.
    const float torque = counts_inverted(*block.AxisLatch) ? -block.Torque : block.Torque;
    return edge::waits(block.UpdateLatch) &&
           (torque != block.DriveTorque || block.TorqueParID != block.TorqueParIDLatch);
}

/// Returns false, and keeps the old values, when an input gives no number for the drive.
bool take_inputs(Call& call, Block& block)
{
    // Everything that can fail is calculated before the first latch is written, so that a refused
    // update leaves no mixture of old and new values.
    const auto values = torque_values(call.axis(), block.Torque, block.TorqueRamp, block.Acceleration);
    const SpeedWindow window = window_of(call.axis(), block);
    if (!values || !all_finite(window.lower, window.upper))
        return false;
    call.keep(*values);
    block.LowerSpeed = window.lower;
    block.UpperSpeed = window.upper;
    block.ModeLatch = block.Mode;
    block.TimeLimitUs = static_cast<uint32_t>(static_cast<double>(block.TimeLimit) * 1e6);
    // Has to stand before `EventParIDLatch` is overwritten. An event that is replaced or set to 0
    // counts as dropped, and `send` then disarms it; without an earlier event there is nothing to
    // drop.
    block.EventDropped = block.EventParIDLatch != 0 && block.EventParID != block.EventParIDLatch;
    block.EventParIDLatch = block.EventParID;
    block.TorqueParIDLatch = block.TorqueParID;
    return true;
}

/// The speed controller builds up the torque from a difference in speed: the window that the drive gets is smaller by so
/// much. Returns 0 or an error.
uint16_t SpeedLimitCalculation(const DRX40AXIS_typ& axis, const Block& block, SpeedWindow& window)
{
    constexpr float peak_of_sine = 1.4142135F;
    if (!has(block.ModeLatch, torque_mode::narrowed_window))
        return 0;
    if (block.TorqueConstant == 0)
        return error::internal_error;
    // With a torque of 2, a constant of 1.4142135 and a gain of 4, the difference is 2 / (1 * 4) =
    // 0.5, and a window from -10 to 10 shrinks to -9.5 to 9.5.
    const float difference =
        std::fabs(block.DriveTorque) / (block.TorqueConstant / peak_of_sine * axis.controller.speed_gain);
    window = {.lower = window.lower + difference, .upper = window.upper - difference};
    // A difference of more than half the width would turn the window inside out. A gain of 0 gives
    // infinity or NaN, which is refused here too.
    return window.upper >= window.lower && std::isfinite(difference) ? 0 : error::input_parameter_invalid;
}

// ---- Set-up

Step begin(Call& call, Block& block)
{
    block.Engaged = false;
    // Edges from before the start are dropped, and the inputs are noted afresh as they stand now.
    // This repeats as long as the block waits in this state.
    block.StartLatch = block.UpdateLatch = 0;
    edge::note(block.StartLatch, block.Start);
    edge::note(block.UpdateLatch, block.Update);
    if (!call.axis_initialised())
        return Step::wait;
    if (!controls_motor(call.axis()))
        return call.fail(error::axis_type_not_supported);
    if (const uint16_t error = ErrorInputsValid(block, false))
        return call.fail(error);
    if (!call.ready(check::controller_on | (has(block.Mode, torque_mode::without_homing) ? 0 : check::homed)))
        return Step::wait;
    if (!may_control_torque(call.object().axisState))
        return call.fail(error::axis_state_not_allowed);
    if (!take_inputs(call, block))
        return call.fail(error::input_parameter_invalid);
    // The constant is only needed to narrow the window; the other modes save the extra list.
    return call.go(has(block.ModeLatch, torque_mode::narrowed_window) ? reading_motor : creating_status);
}

/// Returns false when the set-up can't go on before the block has claimed the axis, and has dealt with that.
bool may_set_up(Call& call)
{
    // The order decides what is reported when several reasons hold at once: an error of the axis
    // goes before an abort.
    const McObj& object = call.object();
    if (!call.enabled())
        call.go(idle_state);
    else if (!call.ready(check::controller_on))
        return false;
    else if (object.axisState == state_error_stop)
        call.fail(error::continuous_movement_not_possible);
    else if (object.poweredByLibrary == 0)
        call.fail(error::movement_not_allowed);
    else if (call.stopped() || object.axisState == state_velocity_control)
        call.aborted();
    else
        return true;
    return false;
}

Step read_motor(Call& call, Block& block)
{
    if (may_set_up(call) &&
        send_read_list(block.AxisLatch, block.ListLockKey,
                       {{parid::motor_torque_constant, 0, &block.TorqueConstant}}, call.fb_id()))
        call.go(waiting_for_motor);
    // Also returned after a change of state, which then takes effect in the next call.
    return Step::wait;
}

Step wait_for_motor(Call& call, Block& block)
{
    const Step step = call.after_list(creating_status, error::parameter_list_failed);
    // `SpeedLimitCalculation` divides by this constant, so a 0 from the drive ends the block here.
    return block.State == creating_status && block.TorqueConstant == 0 ? call.fail(error::internal_error)
                                                                       : step;
}

Step create_status(Call& call, Block& block)
{
    ParameterList list = call.list();
    if (!may_set_up(call) || !list)
        return Step::wait;
    DriveBlocks blocks(block.AxisLatch, call.fb_id(), status_blocks);
    if (const Booking booking = blocks.book(); !booking)
        return booking.error != 0 ? call.fail(booking.error) : Step::wait;
    block.StatusParID = blocks(dfx::bit::result_value1_ui2);
    blocks.create_all(list);
    // The claim comes after the booking: if no drive blocks can be had, or the block has to wait
    // for them, the axis is still unclaimed.
    call.claim(list, state_torque_control);
    // With nothing to write there is no answer to wait for, and the cyclic reading is set up at
    // once.
    if (list.count() == 0)
        return call.go(cyclic_setup::read);
    return call.send(list, ListKind::setup_no_shadows, waiting_for_status, with_drive_blocks);
}

// ---- The lists

void add_values(ParameterList& list, Call& call, Block& block, const SpeedWindow& window)
{
    // Puts mostly those values into the list that differ from the shadows. For the window, the
    // flag tells whether the upper end rises: from 0..10 to 20..30 the upper end must move first,
    // or the lower one would pass it.
    const DRX40AXIS_typ& axis = call.axis();
    StartShadows& shadow = call.object().startShadow;
    const bool from_input = block.TorqueParIDLatch == 0;
    const uint16_t source = from_input ? parid::torque_control_set_value : block.TorqueParIDLatch;
    // Compared before `set_changed` is handed the same shadow. A new source means that the torque
    // has to settle again, even if its value is equal.
    block.Settling |= source != shadow.torqueSource;
    list.set_changed(parid::torque_control_set_value_parid, source, shadow.torqueSource);
    if (from_input)
        block.Settling |= add_torque(list, axis, block.DriveTorque);
    list.set_changed(parid::torque_control_ramp, block.DriveRamp, shadow.torqueRamp);
    // The two ends never pass each other in the drive.
    add_window(list, axis, window,
               has(block.ModeLatch, torque_mode::axis_speed_limits) || window.upper > shadow.torqueSpeedPos);
    list.set_changed(parid::torque_control_max_acceleration, block.DriveAcceleration,
                     shadow.torqueAcceleration);
    add_standard_decelerations(list, axis);
}

void add_event(ParameterList& list, McObj& object, uint16_t event)
{
    StartShadows& shadow = object.startShadow;
    list.set_changed(par_id(object, Slot::event_source), event, shadow.eventSource);
    list.set_changed(par_id(object, Slot::event_command), parid::torque_control_command, shadow.eventCommand);
    // Source and command stand before the mode, so the event is armed only when both are in place.
    // The mode goes into the list each time, not only when it has changed.
    list.set(par_id(object, Slot::event_mode), event_start::once);
}

/// Returns false when a state that sends a list can't go on, and has dealt with that.
bool may_send(Call& call, Block& block, const ParameterList& list)
{
    // Once the block is engaged, a fallen `Enable` has to end the torque in the drive first;
    // before that, it can simply go idle.
    if (!call.enabled())
        call.go(block.Engaged ? ending : idle_state);
    else if (!call.has_control(check::controller_on))
        return false;
    else if (call.object().poweredByLibrary == 0)
        call.fail(error::movement_not_allowed);
    else
        return static_cast<bool>(list);
    return false;
}

/// Sends the first list, or that of an update.
Step send(Call& call, Block& block)
{
    const bool first = block.State == sending;
    const std::optional<uint16_t> status = call.read_status(block.StatusParID);
    if (!status)
        return Step::wait;
    ParameterList list = call.list();
    if (!may_send(call, block, list))
        return Step::wait;
    // A copy: the latched limits stay as wide as the user gave them, so the next update narrows
    // them from there and not a second time.
    SpeedWindow window = {block.LowerSpeed, block.UpperSpeed};
    if (const uint16_t error = SpeedLimitCalculation(call.axis(), block, window))
        return call.fail(error);

    // Only a start disarms an event by itself, and one that is armed may fire while its source changes.
    if (first ? may_have_event(call.object()) : block.EventDropped)
        list.set(par_id(call.object(), Slot::event_mode), event_start::off);
    const bool start = block.StartLatch != 0;
    // Without a start of its own, the block must not let the torque of its predecessor run on, so
    // it ends it with `EndDeceleration`. With a start it takes the running torque over.
    if (first && !start && call.object().axisState == state_torque_control) { // that of another block
        add_end_deceleration(list, call.axis(), block.EndDeceleration);
        list.set(parid::torque_control_command, ncSWITCH_OFF);
    }
    add_values(list, call, block, window);
    if (block.EventParIDLatch != 0)
        add_event(list, call.object(), block.EventParIDLatch);
    // A torque that is already active gets the new values without another command to switch on.
    const bool starts = start && !has(*status, torque_status::active);
    if (starts)
        list.set(parid::torque_control_command, ncSWITCH_ON);
    block.Settling |= first || starts;
    // While the torque settles, `InTorque` can only fall here; `show_status` sets it again.
    block.InTorque &= !block.Settling;

    Step step = Step::wait;
    if (list.count() != 0) {
        step = call.send_torque_list(list, first ? waiting_for_start : uint8_t{waiting_for_update});
    } else if (first) {
        // The drive already has all the values, so the start is confirmed without an answer to
        // wait for.
        step = call.confirm_without_list(list);
    } else {
        // If another update has come in meanwhile, it is not reported as done yet.
        block.UpdateDone = !edge::waits(block.UpdateLatch);
        step = call.go(running);
    }
    // The edge is used up only when the state has moved on. If the list could not be sent in this
    // call, the start is still there for the next try.
    if (block.State != sending && block.State != updating)
        edge::take(block.StartLatch);
    return step;
}

Step start(Call& call, Block& block)
{
    ParameterList list = call.list();
    if (!may_send(call, block, list))
        return Step::wait;
    // The values are already in the drive from the last list, so a start in `running` sends only
    // the command and the decelerations.
    list.set(parid::torque_control_command, ncSWITCH_ON);
    add_standard_decelerations(list, call.axis());
    block.Settling = true;
    return call.send_torque_list(list, waiting_for_torque);
}

/// Waits for a list of a block that commands the axis already.
Step wait_for_change(Call& call, Block& block)
{
    switch (call.take_answer()) {
    case ListAnswer::pending: return Step::wait;
    // A refused list means that the block has lost the axis, which is an abort and not an error.
    case ListAnswer::refused: return call.aborted();
    case ListAnswer::error: return call.list_failed();
    case ListAnswer::done: break;
    }
    // Only the answer to an update counts, not that to a start, and only if no newer update waits.
    block.UpdateDone |= block.State == waiting_for_update && !edge::waits(block.UpdateLatch);
    call.run_on();
    return block.UpdateDone ? Step::wait : Step::next; // it shows, whatever comes next
}

// ---- Running

void show_status(Call& call, Block& block, uint16_t status)
{
    block.InTorque = call.torque_reached(status) && !other_torque_waits(block);
    // Tests `LimitActive` of the last call, so this must stand before the new value is assigned.
    // In the first call with an active limit the stamp is still renewed; afterwards it stands
    // still and marks the beginning.
    if (!block.LimitActive || !has(block.ModeLatch, torque_mode::time_limit))
        block.TimeStamp = p_nc_list->cycle_time_stamp;
    block.LimitActive = has(status, torque_status::limit_active);
    // While a start waits, `ReadyToStart` keeps its value. With an event, it comes on only when
    // the status shows the event as armed.
    if (block.Active)
        block.ReadyToStart = false;
    else if (block.StartLatch == 0)
        block.ReadyToStart = block.EventParIDLatch == 0 || status >> event_shift != 0;
}

bool limit_lasts_too_long(const Block& block)
{
    // The difference stays right when the time stamp wraps around. With 400 µs per tick, a limit
    // of 0.5 s is 500'000 / 400 = 1250 ticks, and the block fails at 1251.
    const uint32_t ticks = p_nc_list->cycle_time_stamp - block.TimeStamp;
    return has(block.ModeLatch, torque_mode::time_limit) && block.LimitActive &&
           ticks > block.TimeLimitUs / p_nc_list->us_per_tick;
}

Step begin_update(Call& call, Block& block)
{
    if (const uint16_t error = ErrorInputsValid(block, true))
        return call.fail(error);
    if (!take_inputs(call, block))
        return call.fail(error::input_parameter_invalid);
    // The new values, and perhaps a new event, are not in the drive yet.
    block.ReadyToStart = false;
    return call.go(updating);
}

Step watch(Call& call, Block& block)
{
    if (!call.has_control(0))
        return Step::wait;
    // An old status may tell of a torque that the block has just ended, or not yet of the one that it has started.
    const bool in_doubt = !block.Active && !call.status_is_settled();
    const std::optional<uint16_t> status = call.read_status(block.StatusParID);
    if (!status)
        return Step::wait;
    // `in_doubt` was determined before the status was read; an `Active` that has come on since
    // then rests on a doubtful status and is taken back.
    block.Active &= !in_doubt;
    // Stands before the test for doubt, so that switching off does not have to wait for a settled
    // status.
    if (!call.enabled())
        return call.go(ending);
    if (in_doubt)
        return Step::wait;
    show_status(call, block, *status);
    if (limit_lasts_too_long(block))
        return call.fail(error::maximum_time_exceeded);
    // An update goes first, and takes a start of the same call along: the torque then starts with the new values.
    if (edge::take(block.UpdateLatch))
        return begin_update(call, block);
    // The edge is taken even if the torque is active, so such a start is dropped and does not fire
    // later.
    return edge::take(block.StartLatch) && !block.Active ? call.go(starting) : Step::wait;
}

Step step(Call& call, Block& block)
{
    switch (block.State) {
    case idle_state: return begin(call, block);
    case reading_motor: return read_motor(call, block);
    case waiting_for_motor: return wait_for_motor(call, block);
    case creating_status: return create_status(call, block);
    case waiting_for_status: return call.after_list(cyclic_setup::read, error::parameter_list_failed);
    case sending:
    case updating: return send(call, block);
    case waiting_for_start: return call.wait_for_start();
    case starting: return start(call, block);
    case waiting_for_update:
    case waiting_for_torque: return wait_for_change(call, block);
    case running: return watch(call, block);
    case ending: return call.send_end();
    case waiting_for_end: return call.wait_for_end();
    // The states of the cyclic set-up, from `cyclic_setup::read` on, which lead to reading
    // `StatusParID`.
    default: return call.set_up_status(block.StatusParID, false);
    }
}

} // namespace
} // namespace motion_library

void MC_KQ_TorqueControl(MC_KQ_TorqueControl_typ* block)
{
    using namespace motion_library;
    unless_idle(*block, [=] {
        // The edges are noted before the states run and whatever state the block is in, so a short
        // pulse during a pending list is not lost.
        edge::note(block->StartLatch, block->Start);
        edge::note_request(block->UpdateLatch, block->Update, block->UpdateDone);
        // Falls in the same call in which an update with another torque arrives, and not only when
        // the drive has got it.
        block->InTorque = block->InTorque && !other_torque_waits(*block);
        Call call(*block, fb_id::MC_KQ_TorqueControl);
        call.shows(block->UpdateDone, block->ReadyToStart, block->LimitActive);
        call.run([&] { return step(call, *block); });
    });
}
