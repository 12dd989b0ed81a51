#include "brake/holding_brake.h"

#include "actions.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr uint32_t engaged = 0;
constexpr uint32_t released = 4;
constexpr uint32_t largest_mode = 127;

bool controller_moves_brake(const pxc_axis& axis) { return axis.brake.mode & brake_mode::by_controller; }

bool is_under_way(uint32_t cycles, float delay)
{
    return static_cast<float>(cycles) * pxc.tc_cycle_time < delay;
}

/// The mechanics need their time: the state follows the output after the delay of its direction.
void brake_task(pxc_axis& axis, void*)
{
    holding_brake& brake = axis.brake;
    const bool release = brake.output != 0;
    uint32_t& cycles = release ? brake.release_cycles : brake.engage_cycles;
    (release ? brake.engage_cycles : brake.release_cycles) = 0;
    if (is_under_way(cycles, release ? brake.release_delay : brake.engaging_delay)) {
        cycles++;
    } else if (release) {
        brake.state = released;
        axis.general_status &= ~general_status::BRAKE_ENGAGED;
    } else {
        brake.state = engaged;
        axis.general_status |= general_status::BRAKE_ENGAGED;
    }
    brake.status = brake.output | brake.state;
}

void brak_wr_brake_mode(pxc_axis& axis, const parid_frame* frame)
{
    const uint32_t mode = frame->u4();
    if (check_range_ui4(mode, 0, largest_mode))
        return;
    if (mode < brake_mode::none ||
        mode > (brake_mode::none | brake_mode::by_controller | brake_mode::by_command)) {
        write_error_resp(error::value_not_allowed);
        return;
    }
    if (mode != brake_mode::none && axis.controller.stop.error_ramp == stop_ramp::power_off) {
        write_error_resp(error::not_with_holding_brake);
        return;
    }
    if (check_ctrl_on(axis)) {
        write_error_resp(error::controller_is_on);
        return;
    }
    axis.brake.mode = mode;
    if (mode != brake_mode::none)
        enter_cycsysfct(axis, axis.brake.node, brake_task, nullptr);
}

/// Returns true when the brake belongs to the controller now. A controller that goes off engages it by itself, as soon as the
/// axis stands; any other command gets an error response.
bool chk_brake_cmd(const pxc_axis& axis, bool release)
{
    const controller& controller = axis.controller;
    const controller_phase phase = controller.phase;
    const bool in_use =
        controller_moves_brake(axis) ? phase != controller_phase::off : phase == controller_phase::on;
    if ((axis.brake.mode & brake_mode::by_command) || !in_use)
        return false;
    const bool goes_off = phase == controller_phase::switching_off ||
                          (phase == controller_phase::stopping && controller.stop.off_afterwards);
    if (release || !goes_off)
        write_error_resp(error::brake_command_while_on);
    return true;
}

void brak_wr_cmd_brake(pxc_axis& axis, const parid_frame* frame)
{
    constexpr uint32_t engage = ncSWITCH_ON;
    constexpr uint32_t release = ncSWITCH_OFF;
    if (frame->u4() != engage && frame->u4() != release) {
        write_error_resp(error::value_not_allowed);
        return;
    }
    if (chk_brake_cmd(axis, frame->u4() == release))
        return;
    axis.brake.output = frame->u4() == release;
    enter_cycsysfct(axis, axis.brake.node, brake_task, nullptr);
}

} // namespace

void init_brake_var(pxc_axis& axis)
{
    axis.brake.mode = brake_mode::none;
    axis.brake.engaging_delay = axis.brake.release_delay = 1.0F;
}

void brake_on(pxc_axis& axis)
{
    if (!controller_moves_brake(axis))
        return;
    axis.brake.output = 0;
    axis.brake.release_cycles = 0;
}

void brake_off(pxc_axis& axis)
{
    if (!controller_moves_brake(axis))
        return;
    axis.brake.output = 1;
    axis.brake.engage_cycles = 0;
}

// A brake that turns back on its way is neither engaged nor released, though its state has not changed.

bool wait_brake_on(const pxc_axis& axis)
{
    const holding_brake& brake = axis.brake;
    return controller_moves_brake(axis) &&
           (brake.state != engaged || is_under_way(brake.engage_cycles, brake.engaging_delay));
}

bool wait_brake_off(const pxc_axis& axis)
{
    const holding_brake& brake = axis.brake;
    return controller_moves_brake(axis) &&
           (brake.state != released || is_under_way(brake.release_cycles, brake.release_delay));
}

bool brake_is_configured(const pxc_axis& axis) { return axis.brake.mode != brake_mode::none; }

std::span<const parameter_binding> brake_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::motor_holding_brake_mode, AXIS(brake.mode), brak_wr_brake_mode},
        {parid::motor_holding_brake_command, no_variable, brak_wr_cmd_brake},
        {parid::motor_holding_brake_status, AXIS(brake.status), nullptr},
    };
    return rows;
}

} // namespace drive_emulation
