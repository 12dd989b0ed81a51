/*
 * Runs a torque command with a speed bound as a state machine over the block's State. The idle
 * state checks and converts the numeric inputs and keeps them in the block, and the later states
 * work from those values. The axis is then claimed and the reading of the status word set up,
 * unless the block already commands the axis. One list carries the changed values and, if needed,
 * the switch-on, after which the status word drives the outputs until the block has to end torque
 * control.
 */
#include "torque_control.h"

#include "single_axis/torque/torque_call.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

namespace motion_library
{

namespace
{

using namespace torque_state;
constexpr uint8_t claiming = 1;

using Call = TorqueCall<MC_TorqueControl_typ>;

Step begin(Call& call, MC_TorqueControl_typ& block)
{
    const DRX40AXIS_typ& axis = call.axis();
    // Set before the checks, because must_halt reports it: a block that still commands the axis
    // counts as engaged even when its new inputs are refused.
    block.Engaged = call.commands();
    if (!controls_motor(axis))
        return call.fail(error::axis_type_not_supported);
    if (!may_control_torque(call.object().axisState))
        return call.fail(error::axis_state_not_allowed);
    const auto values = torque_values(axis, block.Torque, block.TorqueRamp, block.Acceleration);
    const float speed = to_motor_speed(axis, block.Velocity);
    if (!values || !std::isfinite(speed))
        return call.fail(error::input_parameter_invalid);
    call.keep(*values);
    // The speed takes the sign of the torque in the motor's sense: a torque of -2 with a speed of
    // 5 or -5 gives -5. Zero torque counts as forwards.
    block.DriveSpeed = values->torque < 0 ? -std::fabs(speed) : std::fabs(speed);
    block.InTorqueShown = false;
    return call.go(claiming);
}

Step claim(Call& call)
{
    if (!call.ready(check::ready_to_move))
        return Step::wait;
    if (call.commands()) // a new edge: the status word is set up
        return call.go(sending);
    // Checked again after begin, since the axis may have changed its state while this state waited
    // to be ready.
    if (call.object().axisState == state_velocity_control)
        return call.fail(error::axis_state_not_allowed);
    return call.try_claim(state_torque_control) ? call.go(cyclic_setup::read) : Step::wait;
}

void add_values(ParameterList& list, Call& call, MC_TorqueControl_typ& block)
{
    const DRX40AXIS_typ& axis = call.axis();
    StartShadows& shadow = call.object().startShadow;
    add_standard_decelerations(list, axis);
    list.set_changed(parid::torque_control_set_value_parid, parid::torque_control_set_value,
                     shadow.torqueSource);
    list.set_changed(parid::torque_control_ramp, block.DriveRamp, shadow.torqueRamp);
    // Or-ed, so that a list without a new torque does not clear a settling that is still under
    // way.
    block.Settling |= add_torque(list, axis, block.DriveTorque);

    const bool backwards = block.DriveTorque < 0;
    // Only the bound in the direction of the torque is replaced; the other stays at the axis's
    // limit. A DriveSpeed of -5 becomes the lower bound and is added last.
    SpeedWindow window = axis_speed_window(axis);
    (backwards ? window.lower : window.upper) = block.DriveSpeed;
    add_window(list, axis, window, backwards);
    list.set_changed(parid::torque_control_max_acceleration, block.DriveAcceleration,
                     shadow.torqueAcceleration);
}

Step send(Call& call, MC_TorqueControl_typ& block)
{
    const std::optional<uint16_t> status = call.read_status(parid::torque_control_status);
    if (!status)
        return Step::wait;
    ParameterList list = call.list();
    // Control is tested first, so a lost axis is dealt with even when no list is to be had.
    if (!call.has_control(check::controller_on) || !list)
        return Step::wait;
    if (!has_scaling(call.axis()))
        return call.fail(error::input_parameter_invalid);
    add_values(list, call, block);
    // Outside torque control the status reads as 0, so the switch-on is sent whatever an old
    // record says.
    if ((*status & torque_status::active) == 0) {
        list.set(parid::torque_control_command, ncSWITCH_ON);
        block.Settling = true;
    }
    // Torque control is already active with the same values, so there is no answer to wait for.
    if (list.count() == 0)
        return call.confirm_without_list(list);
    call.claim(list, state_torque_control); // anew: the block may only have commanded it
    return call.send_torque_list(list, waiting_for_start);
}

Step watch(Call& call, MC_TorqueControl_typ& block)
{
    if (!call.has_control(check::controller_on))
        return Step::wait;
    const std::optional<uint16_t> status = call.read_status(parid::torque_control_status);
    if (!status)
        return Step::wait;
    const bool reached = call.torque_reached(*status);
    // While Execute is held the output follows the status. After it has fallen, the output is
    // shown for one pass only: the line below sets InTorqueShown, which blocks the next one.
    block.InTorque = reached && (block.Execute || !block.InTorqueShown);
    block.InTorqueShown |= reached && !block.Execute;
    block.LimitActive = (*status & torque_status::limit_active) != 0;
    return Step::wait;
}

Step step(Call& call, MC_TorqueControl_typ& block)
{
    switch (block.State) {
    case idle_state: return begin(call, block);
    case claiming: return claim(call);
    case sending: return send(call, block);
    case waiting_for_start: return call.wait_for_start();
    case running: return watch(call, block);
    case ending: return call.send_end();
    case waiting_for_end: return call.wait_for_end();
    // The states of cyclic_setup end up here, until the reading is ready and the block goes on to
    // sending.
    default: return call.set_up_status(parid::torque_control_status, true);
    }
}

} // namespace
} // namespace motion_library

void MC_TorqueControl(MC_TorqueControl_typ* block)
{
    using namespace motion_library;
    unless_idle(*block, [=] {
        Call call(*block, fb_id::MC_TorqueControl);
        call.shows(block->LimitActive);
        call.run([&] { return step(call, *block); });
    });
}
