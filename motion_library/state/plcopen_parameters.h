/// The axis parameters that PLCopen numbers, in user units.
#pragma once

#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

struct McObj;

struct PlcopenParameters
{
    float CommandedPosition;
    float SWLimitPos;
    float SWLimitNeg;
    bool EnableLimitPos;
    bool EnableLimitNeg;
    bool EnablePosLagMonitoring;
    /// Limits that replace small inputs: 1 the axis's, 2 the basis movements', 255 none.
    uint8_t stopConfigMode;
    float MaxPositionLag;
    float MaxVelocitySystem;
    float MaxVelocityAppl;
    float ActualVelocity;
    float CommandedVelocity;
    float MaxAccelerationSystem;
    float MaxAccelerationAppl;
    float MaxDecelerationSystem;
    float MaxDecelerationAppl;
    float MaxJerk;
    float velocityOverride; ///< 10000 = 100 %
    float basisMovement
        [6]; ///< limits: speed +, speed -, acceleration +, deceleration +, acceleration -, deceleration -
    uint32_t unitsFactor;
    uint32_t period;
    float targetTolerance; ///< a target this near is taken the short way round
    uint8_t interpolationModePos;
    uint8_t interpolationModeOther;
    uint8_t stopMode; ///< the drive's stop configuration that `MC_Stop` uses, 255 = the given deceleration
    uint8_t swLimitsIgnored; ///< as the drive has it; such an axis moves without being homed
};

inline constexpr uint8_t no_stop_configuration = 255;

/// Fills the parameters from the axis structure.
void setPLCopenParameters(McObj&, const DRX40AXIS_typ&);

/// Takes only the limits from the axis structure, in the axis's present units, with `MaxJerk` and the speed limits of both
/// directions. Switches and modes stay as they are.
void take_limits(McObj&, const DRX40AXIS_typ&);

/// The two halves of `take_limits`: the values of the basis movements, and all others.
void take_basis_movement(McObj&, const DRX40AXIS_typ&);
void take_axis_limits(McObj&, const DRX40AXIS_typ&);

} // namespace motion_library
