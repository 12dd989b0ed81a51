// MC_ReadParameter and MC_ReadBoolParameter. All values but one are the library's own copies.

#include "axis_parameters.h"

#include "frame/block_frame.h"
#include "frame/service_request.h"

#include "function_block_ids.h"

#include <algorithm>
#include <optional>

namespace motion_library
{

namespace
{

namespace number = plcopen_parameter;

// `showing` refreshes the value with every call. The other three serve the torque limit, which the
// library keeps no copy of: ask, wait, then hold the answer.
constexpr uint8_t asking_drive = 1;
constexpr uint8_t waiting_for_drive = 2;
constexpr uint8_t showing = 3;
constexpr uint8_t showing_answer = 4;

// Converts any number type to the REAL output, or returns nothing when the axis lacks the
// parameter.
template <class Number>
std::optional<float> shown(Number value, bool exists = true)
{
    return exists ? std::optional(static_cast<float>(value)) : std::nullopt;
}

/// Returns nothing for a number that the axis does not have.
std::optional<float> value_of(int16_t parameter, const McObj& object)
{
    const PlcopenParameters& own = object.plcopen;
    const DRX40AXIS_typ& axis = axis_of(object);
    const nc_axis_record& configured = *object.ncObject->axis_record;
    // A slot with parameter number 0 is one that the axis's drive doesn't have. Its copy in `own`
    // would then mean nothing, so the number is refused.
    const auto has = [&](Slot slot) { return par_id(object, slot) != 0; };
    const bool has_cycle = axis.head.interface_type != interface_type::can;

    switch (parameter) {
    case number::commanded_position: return own.CommandedPosition;
    case number::sw_limit_pos: return shown(own.SWLimitPos, has(Slot::sw_limit_pos));
    case number::sw_limit_neg: return shown(own.SWLimitNeg, has(Slot::sw_limit_neg));
    case number::max_position_lag: return shown(own.MaxPositionLag, has(Slot::lag_stop));
    case number::max_velocity_system: return own.MaxVelocitySystem;
    case number::max_velocity_appl: return shown(own.MaxVelocityAppl, has(Slot::max_speed_pos));
    case number::actual_velocity: return own.ActualVelocity;
    // The override is a share of `full_override`: with half of that, a commanded velocity of 100
    // is shown as 50.
    case number::commanded_velocity: return own.CommandedVelocity * own.velocityOverride / full_override;
    case number::max_acceleration_system: return own.MaxAccelerationSystem;
    case number::max_acceleration_appl: return shown(own.MaxAccelerationAppl, has(Slot::max_accel_pos));
    case number::max_deceleration_system: return own.MaxDecelerationSystem;
    case number::max_deceleration_appl: return shown(own.MaxDecelerationAppl, has(Slot::max_decel_pos));
    case number::max_jerk: return own.MaxJerk;
    case number::velocity_override: return own.velocityOverride;
    case number::basis_speed_pos:
    case number::basis_speed_neg:
    case number::basis_acceleration_pos:
    case number::basis_deceleration_pos:
    case number::basis_acceleration_neg:
    // The six numbers must be consecutive and in the order of `basisMovement`: `basis_speed_pos`
    // gives index 0, `basis_deceleration_neg` index 5. `basis_value` in the writing block uses the
    // same index.
    case number::basis_deceleration_neg: return own.basisMovement[parameter - number::basis_speed_pos];
    case number::units_factor: return shown(own.unitsFactor);
    case number::period: return shown(own.period);
    case number::move_window: return shown(own.targetTolerance, has(Slot::start_automat_absolute));
    case number::position_interpolation: return shown(own.interpolationModePos);
    case number::other_interpolation: return shown(own.interpolationModeOther);
    case number::stop_config_mode: return shown(own.stopConfigMode);
    case number::stop_mode: return shown(own.stopMode);
    case number::sw_limit_mode: return shown(own.swLimitsIgnored);
    case number::half_encoder_range:
        // The range is kept in drive units; the reciprocal of the units factor brings it to the
        // user's units.
        return shown(object.endless.halfRange * object.modulo.reciprocal, !is_virtual(axis));
    case number::network_cycle_time: return shown(object.netCycleUs, has_cycle);
    case number::drive_cycle_time: return shown(object.drivePeriodUs, has_cycle);
    // A configured factor of 0 is shown as 1.
    case number::configured_units_factor: return shown(std::max<uint32_t>(configured.units_factor, 1));
    case number::configured_period: return shown(configured.period);
    default: return std::nullopt;
    }
}

using ReadCall = BlockCall<MC_ReadParameter_typ>;

uint16_t torque_parameter(const ReadCall& call) { return par_id(call.object(), Slot::max_accel_torque); }

Step show_value(ReadCall& call, MC_ReadParameter_typ& block, int16_t parameter)
{
    // Valid drops first, so that no path below leaves it set beside a value that belongs to
    // another number.
    block.Valid = false;
    // On a drive without the torque parameter this falls through to `value_of`, which has no case
    // for the number, and the block ends with an invalid number.
    if (parameter == number::max_acceleration_torque && torque_parameter(call) != 0)
        return call.go(asking_drive);
    const std::optional<float> value = value_of(parameter, call.object());
    if (!value)
        return call.fail(error::parameter_number_invalid);
    const bool of_network = parameter == number::network_cycle_time || parameter == number::drive_cycle_time;
    block.Value = *value;
    // The cycle times count as valid once the network is initialised and the value isn't 0. Until
    // then the block goes on asking without an error, and MC_ReadParameter shows 0.
    block.Valid = !of_network || (call.axis().network.initialised == 1 && *value != 0);
    // The state stays `showing`, so the next call reads the copy again, perhaps for another
    // number.
    return Step::wait;
}

Step ask_drive(ReadCall& call, MC_ReadParameter_typ& block)
{
    McObj& object = call.object();
    // The request goes out once the axis is initialised and the module is set up; before that the
    // block stays in `asking_drive`.
    if (object.initDone == 0 || object.mcMod->setupMark == 0)
        return Step::wait;
    // `later` is no error: the same request is tried with the next call. Any result other than
    // these two is reported as a drive error.
    switch (request_number(block.AxisLatch, block.ListLockKey, torque_parameter(call), call.fb_id())) {
    case ServiceStart::accepted: return call.go(waiting_for_drive, Step::wait);
    case ServiceStart::later: return Step::wait;
    default: return call.fail(error::drive_error);
    }
}

Step take_drive_answer(ReadCall& call, MC_ReadParameter_typ& block)
{
    // The parameter asked for is derived again from the slot, not from the input, which may have
    // changed since.
    const NumberAnswer torque = take_number(block.AxisLatch, block.ListLockKey, torque_parameter(call));
    if (torque.answer != ServiceAnswer::done)
        return torque.answer == ServiceAnswer::pending ? Step::wait : call.fail(error::drive_error);
    block.Value = static_cast<float>(torque.value);
    block.Valid = true;
    return call.go(showing_answer);
}

// Runs the states with the number that was read at the start of this call. The number isn't
// latched for longer: a change leads from any state back to `showing`.
Step read_parameter(ReadCall& call, MC_ReadParameter_typ& block, int16_t parameter)
{
    const bool wants_torque = parameter == number::max_acceleration_torque;
    switch (block.State) {
    case idle_state: call.report(MC_TRC_FB_DONE); return call.go(showing);
    case showing: return show_value(call, block, parameter);
    case asking_drive: return wants_torque ? ask_drive(call, block) : call.go(showing);
    // An open request is seen through even when the number has changed; its answer has to be taken
    // before the block turns to the new number.
    case waiting_for_drive: return take_drive_answer(call, block);
    // The torque limit is read once and then held. It is read anew when the input has shown
    // another number in between.
    default: return wants_torque ? Step::wait : call.go(showing);
    }
}

Step read_bool_parameter(BlockCall<MC_ReadBoolParameter_typ>& call, MC_ReadBoolParameter_typ& block)
{
    if (block.State == idle_state)
        return call.begin_when_initialised(showing);
    // A virtual axis is refused whatever the number, since the three switches belong to a real
    // drive.
    if (is_virtual(call.axis()))
        return call.fail(error::parameter_number_invalid);
    const PlcopenParameters& own = call.object().plcopen;
    // The switches are read from the library's copies with every call, so Value follows them while
    // the block is enabled.
    switch (block.ParameterNumber) {
    case number::enable_limit_pos: block.Value = own.EnableLimitPos; break;
    case number::enable_limit_neg: block.Value = own.EnableLimitNeg; break;
    case number::enable_pos_lag_monitoring: block.Value = own.EnablePosLagMonitoring; break;
    default: return call.fail(error::parameter_number_invalid);
    }
    block.Valid = true;
    return Step::wait;
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_ReadParameter(MC_ReadParameter_typ* block)
{
    const int16_t parameter =
        block->ParameterNumber; // once: a more urgent task may change it during the call
    run_block(*block, {.fb_id = fb_id::MC_ReadParameter},
              [parameter](ReadCall& call, MC_ReadParameter_typ& own) {
                  return read_parameter(call, own, parameter);
              });
    // Covers errors, waiting and a disabled block alike: a value from an earlier call doesn't
    // outlast Valid.
    if (!block->Valid)
        block->Value = 0;
}

void MC_ReadBoolParameter(MC_ReadBoolParameter_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_ReadBoolParameter}, read_bool_parameter, block->Value);
}
