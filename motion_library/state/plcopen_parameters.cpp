/*
 * Copies limits and basis movements from the axis structure into the PLCopen parameters,
 * multiplying by the reciprocal of the units to get from drive units to user units. The units in
 * the modulo record must therefore be right before a call, and the values have to be taken again
 * when the units change. The full fill also resets switches and modes, while the other functions
 * renew only their own group of values.
 */
#include "state/plcopen_parameters.h"

#include "axis_parameters.h"
#include "parid_transfer.h"

#include "state/library_records.h"

#include <algorithm>

namespace motion_library
{

namespace
{

// This is 2 to the power of 32, which a float holds exactly.
constexpr float virtual_axis_speed_limit = 4294967296.0F;

void convert_limits(McObj& object, const DRX40AXIS_typ& axis)
{
    const axis_limits& limits = axis.limits;
    // With 1000 drive units per user unit this is 0.001, so an end position of 5000 becomes 5.
    const float user = object.modulo.reciprocal;

    PlcopenParameters& plcopen = object.plcopen;
    plcopen.SWLimitPos = static_cast<float>(limits.sw_end_pos) * user;
    plcopen.SWLimitNeg = static_cast<float>(limits.sw_end_neg) * user;
    plcopen.MaxPositionLag = limits.lag_stop * user;
    plcopen.MaxVelocitySystem = plcopen.MaxVelocityAppl = limits.speed_pos * user;
    plcopen.MaxAccelerationSystem = plcopen.MaxAccelerationAppl = limits.accel_pos * user;
    plcopen.MaxDecelerationSystem = plcopen.MaxDecelerationAppl = limits.decel_pos * user;
    plcopen.unitsFactor = object.modulo.units;
    plcopen.period = object.modulo.period;
}

} // namespace

void setPLCopenParameters(McObj& object, const DRX40AXIS_typ& axis)
{
    // Members not named here become 0, so the limits and basis movements must be filled in
    // afterwards. The new value is complete before it is assigned, which lets three members carry
    // over their old contents. `MaxJerk` is one of them because neither call below computes it.
    object.plcopen = {
        .CommandedPosition = object.plcopen.CommandedPosition,
        .EnableLimitPos = true,
        .EnableLimitNeg = true,
        .EnablePosLagMonitoring = true,
        .stopConfigMode = limit_set::none,
        .ActualVelocity = axis.status.speed * object.modulo.reciprocal,
        .CommandedVelocity = 0,
        .MaxJerk = object.plcopen.MaxJerk,
        .velocityOverride = static_cast<float>(axis.basis_move.speed_override),
        .targetTolerance = object.plcopen.targetTolerance,
        .interpolationModePos = receive_interpolation::quadratic,
        .interpolationModeOther = receive_interpolation::linear,
        .stopMode = no_stop_configuration,
        .swLimitsIgnored = software_limit_mode::watch,
    };
    convert_limits(object, axis);
    take_basis_movement(object, axis);
}

void take_limits(McObj& object, const DRX40AXIS_typ& axis)
{
    take_axis_limits(object, axis);
    take_basis_movement(object, axis);
}

void take_basis_movement(McObj& object, const DRX40AXIS_typ& axis)
{
    const axis_basis_move& move = axis.basis_move;
    const float user = object.modulo.reciprocal;
    // The order is that of `basisMovement`, with both positive ramps before the negative ones. All
    // are floats, so the compiler would not notice a swap.
    const float basis[] = {move.speed_pos, move.speed_neg, move.accel_pos,
                           move.decel_pos, move.accel_neg, move.decel_neg};
    std::ranges::transform(basis, object.plcopen.basisMovement, [user](float value) { return value * user; });
}

void take_axis_limits(McObj& object, const DRX40AXIS_typ& axis)
{
    const axis_limits& limits = axis.limits;
    convert_limits(object, axis);
    // These speed limits stay in drive units, unlike the PLCopen values.
    object.speedLimitPos = is_real(axis) ? limits.speed_pos : virtual_axis_speed_limit;
    object.speedLimitNeg = is_real(axis) ? limits.speed_neg : virtual_axis_speed_limit;
    // This maximum only rises here: lowering the axis limit later leaves it unchanged.
    object.highestSpeedLimit = std::max(object.highestSpeedLimit, limits.speed_pos);
    take_jerk_limit(object, axis);
}

void take_jerk_limit(McObj& object, const DRX40AXIS_typ& axis)
{
    // A jolt time below one cycle counts as one cycle, which also keeps a jolt time of 0 out of
    // the division. An acceleration of 1000 with jolt time 0.5 and reciprocal 0.001 gives a jerk
    // of 2.
    const float jolt_time = std::max(axis.limits.jolt_time, object.mcNode->cycleTime);
    object.plcopen.MaxJerk = axis.limits.accel_pos / jolt_time * object.modulo.reciprocal;
}

} // namespace motion_library
