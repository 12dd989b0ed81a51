#include "state/plcopen_parameters.h"

#include "state/library_records.h"

namespace motion_library
{

void setPLCopenParameters(McObj& object, const DRX40AXIS_typ& axis)
{
    const axis_limits& limits = axis.limits;
    const axis_basis_move& move = axis.basis_move;
    const float user = object.modulo.reciprocal;

    object.plcopen = {
        .CommandedPosition = object.plcopen.CommandedPosition,
        .SWLimitPos = static_cast<float>(limits.sw_end_pos) * user,
        .SWLimitNeg = static_cast<float>(limits.sw_end_neg) * user,
        .EnableLimitPos = true,
        .EnableLimitNeg = true,
        .EnablePosLagMonitoring = true,
        .stopConfigMode = no_stop_configuration,
        .MaxPositionLag = limits.lag_stop * user,
        .MaxVelocitySystem = limits.speed_pos * user,
        .MaxVelocityAppl = limits.speed_pos * user,
        .ActualVelocity = axis.status.speed * user,
        .CommandedVelocity = 0,
        .MaxAccelerationSystem = limits.accel_pos * user,
        .MaxAccelerationAppl = limits.accel_pos * user,
        .MaxDecelerationSystem = limits.decel_pos * user,
        .MaxDecelerationAppl = limits.decel_pos * user,
        .MaxJerk = object.plcopen.MaxJerk,
        .velocityOverride = static_cast<float>(move.speed_override),
        .basisMovement = {move.speed_pos * user, move.speed_neg * user, move.accel_pos * user,
                          move.decel_pos * user, move.accel_neg * user, move.decel_neg * user},
        .unitsFactor = object.modulo.units,
        .period = object.modulo.period,
        .targetTolerance = object.plcopen.targetTolerance,
        .interpolationModePos = 2,
        .interpolationModeOther = 1,
        .stopMode = no_stop_configuration,
        .swLimitsIgnored = 0,
    };
}

} // namespace motion_library
