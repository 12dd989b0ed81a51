/// The axis parameters that PLCopen numbers, in user units.
#pragma once

#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

struct McObj;

/// The values that `MC_ReadParameter` shows; `plcopen_parameter` in `axis_parameters.h` has their numbers.
struct PlcopenParameters
{
    float CommandedPosition;
    float SWLimitPos;
    float SWLimitNeg;
    bool EnableLimitPos;
    bool EnableLimitNeg;
    bool EnablePosLagMonitoring;
    /// One of `limit_set`: the limits that replace inputs which are too small.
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
    /// The values of the basis movements: speed +, speed -, acceleration +, deceleration +, acceleration -,
    /// deceleration -.
    float basisMovement[6];
    uint32_t unitsFactor;
    uint32_t period;
    float targetTolerance; ///< a target this near is taken the short way round
    uint8_t interpolationModePos;
    uint8_t interpolationModeOther;
    uint8_t stopMode; ///< the drive's stop configuration that `MC_Stop` uses, or `no_stop_configuration`
    uint8_t swLimitsIgnored; ///< as the drive has it; such an axis moves without being homed
};

/// An override of 100 %, as the drive and the axis structure count it.
inline constexpr float full_override = 10000;

/// Fills the parameters from the axis structure.
void setPLCopenParameters(McObj&, const DRX40AXIS_typ&);

/// Takes only the limits from the axis structure, in the axis's present units, with `MaxJerk` and the speed limits of both
/// directions. Switches and modes stay as they are.
void take_limits(McObj&, const DRX40AXIS_typ&);

/// These are the two halves of `take_limits`: the first takes the values of the basis movements, the second all others.
void take_basis_movement(McObj&, const DRX40AXIS_typ&);
void take_axis_limits(McObj&, const DRX40AXIS_typ&);

/// Computes the jerk limit anew, which follows from the acceleration limit and the jolt time.
void take_jerk_limit(McObj&, const DRX40AXIS_typ&);

} // namespace motion_library
