/*
 * Moves an axis by speeds that are sent to the drive cyclically, while the drive's speed
 * controller is rewired to take them. Each call runs the handler of the present state: it claims
 * the axis, saves the controller settings, changes the monitor, sets up cyclic variables, wires
 * the filter and starts the movement. While running, it feeds the inputs and sends gains on
 * request. Every end after the claim goes through stopping, restoring and releasing, so the
 * settings come back before the axis is given up. The saved settings and their restore flag are
 * shared through the channel's record.
 */
#include "velocity_control.h"

#include "frame/block_frame.h"
#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"
#include "frame/drive_stop.h"
#include "frame/read_list.h"
#include "frame/unit_conversion.h"
#include "single_axis/motor.h"
#include "single_axis/moves/movement_entries.h"
#include "single_axis/velocity_control/speed_controller.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

#include <bit>

namespace motion_library
{

namespace
{

/// Between `waiting_for_monitor` and `wiring` come the two states of `cyclic_setup::write`.
enum State : uint8_t
{
    saving = 1,
    waiting_for_values = 2,
    changing_monitor = 3,
    waiting_for_monitor = 4,
    wiring = 30,
    waiting_for_wiring = 31,
    starting = 32,
    waiting_for_start = 33,
    running = 100,
    writing_gains = 110,
    waiting_for_gains = 111,
    stopping = 200,
    restoring = 201,
    waiting_for_restoration = 202,
    releasing = 203,
};

using Block = MC_KQ_VelocityControl_typ;
using Call = BlockCall<Block>;

/// The drive refuses what the inputs have asked for.
constexpr uint16_t list_error = error::input_parameter_invalid;

// The block enters the waiting state only when the list has gone out. Callers therefore compare
// block.State with it afterwards before they record anything as sent.
Step send(Call& call, ParameterList& list, uint8_t waiting_state)
{
    return call.send(list, ListKind::setup_no_shadows, waiting_state, with_drive_blocks);
}

// ---- The cyclic values

/// Returns false, and keeps the old values, when an input gives no number for the drive.
bool take_cyclic_inputs(Call& call, Block& block)
{
    const DRX40AXIS_typ& axis = call.axis();
    const ModuloRecord& units = call.object().modulo;
    const float speed = to_drive_speed(units, block.Velocity);
    // The additive speed is converted twice, first to drive units and then to revolutions, because
    // it goes straight to the speed controller. Velocity needs only the first step, as it goes to
    // the cyclic movement.
    const float additive = to_revolutions(axis, to_drive_speed(units, block.AdditiveSpeed));
    const float coefficient = block.FilterCoefficient;
    if (!has_scaling(axis) || !all_finite(speed, additive, coefficient))
        return false;
    // Only mode c0 depends on the counting direction: on an inverted axis a FilterCoefficient of
    // 0.5 becomes -0.5 there, but stays 0.5 in mode c1. ModeLatch must therefore be set before
    // this runs.
    const bool reversed = block.ModeLatch == velocity_control_mode::coefficient_c0 && counts_inverted(axis);
    block.DriveSpeed = speed;
    block.DriveAdditiveSpeed = additive;
    block.DriveCoefficient = reversed ? -coefficient : coefficient;
    return true;
}

/// Hands the inputs to the cyclic data. Returns false when they are not valid.
bool feed(Call& call, Block& block)
{
    // With invalid inputs nothing is put, so the cyclic data keeps the last valid values until the
    // caller has dealt with the error.
    if (!take_cyclic_inputs(call, block))
        return false;
    const DriveBlocks blocks = speed_control_blocks(block.AxisLatch);
    put_cyclic_value(block.AxisLatch, blocks(speed_variable::set_speed), block.DriveSpeed);
    put_cyclic_value(block.AxisLatch, blocks(speed_variable::additive_speed), block.DriveAdditiveSpeed);
    put_cyclic_value(block.AxisLatch, blocks(speed_variable::coefficient), block.DriveCoefficient);
    return true;
}

// ---- Set-up

bool inputs_are_valid(Call& call, Block& block)
{
    const McObj& object = call.object();
    // The mode is latched first, since take_cyclic_inputs below takes the sign of the coefficient
    // from the latch and not from the input.
    block.ModeLatch = block.Mode;
    block.DriveAcceleration = to_drive_speed(object.modulo, block.Acceleration);
    block.DriveDeceleration = to_drive_speed(object.modulo, block.Deceleration);
    // Without a configured limit set both ramps must be above least_acceleration, so an
    // Acceleration of 0 is refused. With any other stop configuration small ramps pass here.
    const bool has_ramps = object.plcopen.stopConfigMode != limit_set::none ||
                           (static_cast<double>(block.Acceleration) > least_acceleration &&
                            static_cast<double>(block.Deceleration) > least_acceleration);
    const bool has_mode = block.ModeLatch == velocity_control_mode::coefficient_c0 ||
                          block.ModeLatch == velocity_control_mode::coefficient_c1;
    // The cyclic inputs come last in the chain, so DriveSpeed and its companions change only when
    // ramps and mode have passed.
    return has_ramps && has_mode && all_finite(block.DriveAcceleration, block.DriveDeceleration) &&
           take_cyclic_inputs(call, block);
}

Step begin(Call& call, Block& block)
{
    // These flags steer the way out: ControllerChanged decides whether there is anything to
    // restore, and Aborted which result the release reports. Values of an earlier run would send
    // this one the wrong way.
    block.ControllerChanged = block.Aborted = false;
    block.SetGainsLatch = 0;
    edge::note(block.SetGainsLatch, block.SetGains);
    const DRX40AXIS_typ& axis = call.axis();
    McObj& object = call.object();
    // An axis under velocity control stays its block's, however long that has not been called.
    if (object.axisState == state_velocity_control ||
        !LockSemaphore(object.mcMod->velocityControlLock, block.VelocityControlLockKey))
        return call.fail(error::block_already_active);
    if (object.axisState != state_standstill)
        return call.fail(error::axis_state_not_allowed);
    if (axis.head.interface_type == interface_type::can)
        return call.fail(error::not_available_on_can);
    if (!controls_motor(axis))
        return call.fail(error::axis_type_not_supported);
    if (!inputs_are_valid(call, block))
        return call.fail(error::input_parameter_invalid);
    // The claim comes after all checks, so that a refused start has not touched the state of the
    // axis.
    return call.try_claim(state_velocity_control) ? call.go(saving) : Step::wait;
}

/// Another block has the axis; the drive still has to get its values back.
Step give_way(Call& call, Block& block)
{
    // The flag outlasts the states that follow, until release reports the block as aborted and not
    // as halted.
    block.Aborted = true;
    return call.go(stopping);
}

/// Returns false when the block has to leave, and has dealt with that.
bool may_go_on(Call& call, Block& block)
{
    // The order of the tests decides what is reported: an error stop goes before the loss of the
    // axis, and that before a fallen Enable. Until the start is confirmed a claim is enough; from
    // then on the block must command the axis. A changed Mode is an error only after that too, as
    // the latched one is used throughout. On false the state may have changed already, so callers
    // must return at once.
    const McObj& object = call.object();
    if (object.axisState == state_error_stop)
        call.fail(error::continuous_movement_not_possible);
    else if (!(block.Active ? call.commands() : call.claimed()) || call.stopped())
        give_way(call, block);
    else if (!call.enabled())
        call.go(stopping);
    else if (object.poweredByLibrary == 0)
        call.fail(error::movement_not_allowed);
    else if (block.Active && block.Mode != block.ModeLatch)
        call.fail(error::input_changed_while_enabled);
    else
        return true;
    return false;
}

Step save(Call& call, Block& block)
{
    if (!may_go_on(call, block) || !call.ready(check::ready | check::homed))
        return Step::wait;
    // The drive's answers go into the block's saved fields, which are complete only after
    // waiting_for_values. When the list cannot be sent, the state stays and the next call tries
    // again.
    if (send_read_list(block.AxisLatch, block.ListLockKey,
                       {{parid::position_controller_encoder_position_parid, 0, &block.SavedEncoderParID},
                        {parid::speed_gain, 0, &block.SavedGain},
                        {parid::speed_integral_time, 0, &block.SavedIntegralTime},
                        {parid::position_prediction_time, 0, &block.SavedPredictionTime}},
                       call.fb_id()))
        call.go(waiting_for_values);
    return Step::wait;
}

/// From the first change on, the saved values stand in the channel's record: the begin hook needs them after a lost
/// connection, whether or not the block is called then. Values that still stand there have never been put back.
Step change_monitor(Call& call, Block& block)
{
    ParameterList list = call.list();
    if (!may_go_on(call, block) || !list)
        return Step::wait;
    DriveBlocks blocks = speed_control_blocks(block.AxisLatch);
    // A booking that fails without an error number is merely not possible yet, so the block waits
    // and books again at the next call.
    if (const Booking booking = blocks.book(); !booking)
        return booking.error != 0 ? call.fail(booking.error) : Step::wait;
    McMod& channel = *call.object().mcMod;
    // With the flag still set, the values just read may be those of velocity control itself.
    // Taking them would, for example, save the position controller's set position as its encoder,
    // and the real encoder would be lost.
    if (channel.restoreSpeedCtrl == 0)
        channel.savedSpeedController = {.integralTime = block.SavedIntegralTime,
                                        .gain = block.SavedGain,
                                        .predictionTime = block.SavedPredictionTime,
                                        .encoderParId = block.SavedEncoderParID};
    blocks.create(list, speed_variable::set_speed);
    blocks.create(list, dfx::arith::mode);
    // The encoder comes from the channel's record and not from the block, because the record may
    // hold the older, genuine value.
    add_actual_monitor(list, call.axis(), blocks, channel.savedSpeedController.encoderParId);
    const Step step = send(call, list, waiting_for_monitor);
    // Only a list that has gone out makes a restoration necessary. From here on stop no longer
    // takes the short way to releasing, and the channel knows that its saved values are due.
    if (block.State == waiting_for_monitor) {
        channel.restoreSpeedCtrl = 1;
        block.ControllerChanged = true;
    }
    return step;
}

Step set_up_variables(Call& call, Block& block)
{
    // Only the first of the two set-up states checks whether to go on. In the second, the set-up
    // that is under way is finished first, and an abort shows in its result.
    if (block.State == cyclic_setup::write && !may_go_on(call, block))
        return Step::wait;
    const DriveBlocks blocks = speed_control_blocks(block.AxisLatch);
    CyclicWriteRequest request = write_request(call);
    // The three entries name the same variables that feed writes, one float each, which makes 12
    // bytes of cyclic data.
    request.entry[0] = {.parId = blocks(speed_variable::set_speed), .size = sizeof(float)};
    request.entry[1] = {.parId = blocks(speed_variable::additive_speed), .size = sizeof(float)};
    request.entry[2] = {.parId = blocks(speed_variable::coefficient), .size = sizeof(float)};
    const SetupResult result = CyclicWriteInit(request, call.fb_id());
    return result == SetupResult::aborted ? give_way(call, block)
                                          : after_set_up(call, result, request.errorId, wiring);
}

// ---- Start and run

/// Does what `may_go_on` does, for the states in which the drive gets the cyclic values.
bool goes_on_fed(Call& call, Block& block)
{
    if (!may_go_on(call, block))
        return false;
    if (feed(call, block))
        return true;
    call.fail(error::input_parameter_invalid);
    return false;
}

/// Returns false when a gain is not the bits of a number.
bool add_gains(ParameterList& list, const Block& block)
{
    // Both inputs carry the bits of a float in an integer: 0x3F800000 is 1.0, while 0x7FC00000 is
    // no number and makes the result false. The entries are in the list by then, so the caller
    // must not send it.
    const uint32_t gain = block.ProportionalGain;
    const uint32_t integral_time = block.IntegralTime;
    list.set(parid::speed_gain, gain);
    list.set(parid::speed_integral_time, integral_time);
    return all_finite(std::bit_cast<float>(gain), std::bit_cast<float>(integral_time));
}

/// Sends the list of `wiring`, or the gains alone.
Step send_settings(Call& call, Block& block)
{
    const bool wires = block.State == wiring;
    ParameterList list = call.list();
    if (!goes_on_fed(call, block) || !list)
        return Step::wait;
    // Active is still false at the first start, so everything is wired. When restore comes back
    // here for a renewed Enable, Active tells that the speeds are wired already and only the
    // filter needs it.
    if (wires)
        add_speed_wiring(list, call.axis(), speed_control_blocks(block.AxisLatch), block.ModeLatch,
                         block.Active);
    // This remembers whether the present list carries gains, because the latch may change before
    // the answer comes.
    block.GainsSent = block.SetGainsLatch != 0;
    if (block.GainsSent && !add_gains(list, block))
        return call.fail(error::input_parameter_invalid);
    const uint8_t waiting_state = wires ? waiting_for_wiring : waiting_for_gains;
    const Step step = send(call, list, waiting_state);
    // The request is taken only when its list is out. If sending has to wait, it stays in the
    // latch and the next call builds the list again.
    if (block.State == waiting_state)
        edge::take(block.SetGainsLatch);
    return step;
}

Step wait_for_settings(Call& call, Block& block, uint8_t next_state)
{
    // The speeds are fed while the answer is pending too, so that they do not stand still during a
    // change of gains.
    if (block.Enable)
        feed(call, block); // the next state tells of inputs that are not valid
    call.after_list(next_state, list_error);
    // The gains count as written when the drive has accepted the list, the list carried them and
    // no newer request waits. Once set, the output is not cleared here.
    block.GainsWritten |= block.State == next_state && block.GainsSent && !edge::waits(block.SetGainsLatch);
    return Step::wait;
}

Step start(Call& call, Block& block)
{
    ParameterList list = call.list();
    if (!goes_on_fed(call, block) || !list)
        return Step::wait;
    const DRX40AXIS_typ& axis = call.axis();
    // The axis limits bound the movement; the commanded speed itself comes from the variable. Each
    // ramp is given twice, so both directions use the same one.
    MovementValues values = {axis.limits.speed_pos,   axis.limits.speed_neg,   block.DriveAcceleration,
                             block.DriveDeceleration, block.DriveAcceleration, block.DriveDeceleration};
    replace_small_values(axis, values, false);
    add_speeds_to_target(list, call.object(), values);
    add_accelerations(list, call.object(), values);
    const DriveBlocks blocks = speed_control_blocks(&axis);
    // The present speed goes into the same list ahead of the start entry, so the movement does not
    // begin with an old value of the variable.
    blocks.set(list, speed_variable::set_speed, block.DriveSpeed);
    if (block.ModeLatch == velocity_control_mode::coefficient_c1)
        blocks.set(list, speed_variable::coefficient, block.DriveCoefficient);
    add_speed_start(list);
    // A list that cannot go yet leaves the block in starting, where may_go_on looks at the axis
    // again. Only other failures end the block here.
    switch (list.send(ListKind::movement, call.fb_id(), with_drive_blocks)) {
    case Sent::accepted: break;
    case Sent::later:
    case Sent::axis_stopped: return Step::wait; // the next call finds the reason
    default: return call.fail(list.error());
    }
    call.claim(list, state_velocity_control); // anew: after a stop the block may only have commanded it
    return call.go(waiting_for_start, Step::wait);
}

Step wait_for_start(Call& call, Block& block)
{
    switch (call.take_start_answer(state_velocity_control)) {
    case StartAnswer::pending: return Step::wait;
    case StartAnswer::list_error: return call.fail(list_error);
    case StartAnswer::taken_over: return give_way(call, block);
    case StartAnswer::error_stop: return call.fail(error::continuous_movement_not_possible);
    case StartAnswer::confirmed: break;
    }
    // From now on may_go_on demands command of the axis and an unchanged Mode, and a later wiring
    // leaves the speed sources alone.
    block.Active = true;
    return call.go(running);
}

Step run(Call& call, Block& block)
{
    // Every call feeds the inputs first. Gains are sent from this state only, so a request that
    // came during another list waits until the block is back here.
    return goes_on_fed(call, block) && edge::waits(block.SetGainsLatch) ? call.go(writing_gains) : Step::wait;
}

// ---- Every end

Step stop(Call& call, Block& block)
{
    DRX40AXIS_typ& axis = call.axis();
    // If no list has changed the controller yet, no movement has been started either, and there is
    // nothing to stop or restore.
    if (!block.ControllerChanged)
        return call.go(releasing);
    // The additive speed enters the speed controller beside the movement, so the ramp of the stop
    // would not bring it down.
    clear_speed(&axis, speed_variable::additive_speed);
    const AxisLock lock(&axis);
    if (!lock)
        return Step::wait;
    // An axis that another block commands, or that stands stopped already, must not get a stop
    // from this one. The controller settings still have to go back.
    if (!call.commands() || is_stopped(call.object()))
        return call.go(restoring);
    // The limit is applied to a copy, because DriveDeceleration is needed unchanged if Enable
    // returns and the movement starts again.
    float deceleration = block.DriveDeceleration;
    CopyDecelLimit(&axis, deceleration);
    const bool sent = stop_axis(axis, {.deceleration = deceleration}, call.fb_id());
    // Restoring begins with the next call. If the stop could not be sent, the state stays and it
    // is tried again.
    return sent ? call.go(restoring, Step::wait) : Step::wait;
}

/// The drive may refuse the stop of an axis that it runs.
void stop_quickly_if_refused(Call& call, Block& block)
{
    // DeferredError also marks that the quick stop has been sent, so it goes out once. If the axis
    // lock is not free, restore comes here again at the next call.
    if (!call.commands() || block.DeferredError == error::drive_error || !stop_is_refused(call.axis()))
        return;
    const AxisLock lock(&call.axis());
    if (lock && stop_axis(call.axis(), quickstop(call.axis()), call.fb_id()))
        block.DeferredError = error::drive_error;
}

/// The movement of another block does not wait for its position controller.
Step restore(Call& call, Block& block)
{
    const McObj& object = call.object();
    const bool slows_down = call.commands() || is_stopped(object);
    // The controller must not change under a movement that is slowing down, so the block stays
    // here until the axis has none. Homing and the movements of other blocks are not waited for.
    if (slows_down && object.axisState != state_homing && call.axis().movement.subject != movement::none) {
        stop_quickly_if_refused(call, block);
        return Step::wait;
    }
    const bool has_axis = call.commands() && object.axisState == state_velocity_control;
    // If Enable is back and the block still commands the axis without an error, it goes on from
    // wiring. Monitor and cyclic variables are still set up, so the earlier states are left out.
    if (block.Enable && has_axis && !call.halts_for_error()) {
        block.EnableFell = false; // the stop has served the fall
        return call.go(wiring, Step::wait);
    }
    // The set speed is cleared only after the wait above, and even if no list is free yet, so no
    // old speed is left for a later start.
    clear_speed(block.AxisLatch, speed_variable::set_speed);
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    // The begin hook may have done it meanwhile, and somebody may have set other gains since.
    if (object.mcMod->restoreSpeedCtrl == 0)
        return call.go(releasing);
    // The channel's values are used and not the block's, which may have been read from a
    // controller that was already changed.
    add_saved_controller(list, object.mcMod->savedSpeedController);
    return send(call, list, waiting_for_restoration);
}

/// A refused list is sent once more, unless there has been an error before.
Step wait_for_restoration(Call& call, Block& block)
{
    const ListAnswer answer = call.take_answer();
    if (answer == ListAnswer::pending)
        return Step::wait;
    // The first refusal fails the block, which leads back through stopping, and as
    // ControllerChanged is still set the list is sent again. A second refusal releases the axis
    // and leaves the channel's flag set, so the saved values are not lost.
    if (answer != ListAnswer::done)
        return call.halts_for_error() ? call.go(releasing) : call.fail(list_error);
    call.object().mcMod->restoreSpeedCtrl = 0;
    block.ControllerChanged = false;
    return call.go(releasing);
}

Step release(Call& call, Block& block)
{
    const AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    McObj& object = call.object();
    // A request for this state that has not been carried out is withdrawn, or the axis could enter
    // velocity control after the block has left.
    if (object.axisStateRequest == state_velocity_control)
        object.axisStateRequest = 0;
    // Only an axis that is still in this state is moved to its state at rest. If another block has
    // changed the state, its commanded values are left alone. The commanded position is set to the
    // present one, so it does not keep a value from before the movement.
    if (object.axisState == state_velocity_control) {
        enter_state(lock, object, state_at_rest(call.axis()));
        object.plcopen.CommandedVelocity = 0;
        object.plcopen.CommandedPosition = object.modulo.position;
    }
    call.release(lock);
    return block.Aborted ? call.aborted() : call.halted();
}

/// Without the lock, another instance has the speed controller.
bool must_restore(const Block& block) { return block.Token != 0 && block.VelocityControlLockKey != 0; }

Step step(Call& call, Block& block)
{
    // The two states of cyclic_setup have no case of their own and reach set_up_variables through
    // the default.
    switch (block.State) {
    case idle_state: return begin(call, block);
    case saving: return save(call, block);
    case waiting_for_values: return call.after_list(changing_monitor, list_error);
    case changing_monitor: return change_monitor(call, block);
    case waiting_for_monitor: return call.after_list(cyclic_setup::write, list_error);
    case wiring:
    case writing_gains: return send_settings(call, block);
    case waiting_for_wiring: return wait_for_settings(call, block, starting);
    case starting: return start(call, block);
    case waiting_for_start: return wait_for_start(call, block);
    case running: return run(call, block);
    case waiting_for_gains: return wait_for_settings(call, block, running);
    case stopping: return stop(call, block);
    case restoring: return restore(call, block);
    case waiting_for_restoration: return wait_for_restoration(call, block);
    case releasing: return release(call, block);
    default: return set_up_variables(call, block);
    }
}

} // namespace
} // namespace motion_library

void MC_KQ_VelocityControl(MC_KQ_VelocityControl_typ* block)
{
    using namespace motion_library;
    // The input is noted at every call and before the state runs, so a request made during set-up
    // or another list is kept in the latch. The first list of settings then carries the gains
    // along.
    edge::note_request(block->SetGainsLatch, block->SetGains, block->GainsWritten);
    // Ends lead to stopping. A falling Enable is left to the block, because may_go_on has to slow
    // the axis down before anything is released.
    run_block(*block,
              {.fb_id = fb_id::MC_KQ_VelocityControl,
               .on_disable = OnDisable::own_way,
               .halt_state = stopping,
               .must_halt = must_restore,
               .halt_restores = true},
              step, block->GainsWritten);
}
