/// Velocity control: the user program gives the drive's speed controller its set values in every cycle, and the position
/// controller is out of the loop. Speeds in units/s, accelerations in units/s².
#pragma once

#include "motion_block.h"

/// `Mode` of `MC_KQ_VelocityControl`: what `FilterCoefficient` is to the drive's third filter of the set current.
namespace velocity_control_mode
{
inline constexpr uint8_t coefficient_c0 = 32; ///< C1 is the motor's peak torque; the sign is the axis's
inline constexpr uint8_t coefficient_c1 = 40; ///< C0 is not used
} // namespace velocity_control_mode

/// Runs a real axis at the speed that the inputs give in each call. The axis is on a POWERLINK servo drive or in complete
/// simulation, switched on by `MC_Power`, homed and in StandStill. It takes one instance at a time, which keeps twelve bytes
/// of the cyclic data to the drive until the drive restarts. The axis shows the encoder's position and speed meanwhile.
///
/// **`MC_Stop` and all moves are refused while the block has the axis**; `MC_Power` aborts it. When `Enable` falls, and
/// before every error, the block stops the axis and gives the drive its gains, prediction time and encoder back; the
/// third filter is left switched off. After a lost connection the library does so when the drive is back. An `Enable` that
/// comes back during the stop starts the axis again, with the same `Mode`, `Acceleration` and `Deceleration`. An axis whose
/// drive refuses the stop is switched off. When the block is not called for a second, the axis comes to rest and waits for it.
struct MC_KQ_VelocityControl_typ
{
    static constexpr auto exported_name = "MC_KQ_VelocityControl";

    DRX40AXIS_typ* Axis;     ///< in
    float Velocity;          ///< in, with its sign; reached with `Acceleration` and `Deceleration`
    float AdditiveSpeed;     ///< in, added without a ramp, in the motor's sense of rotation
    float FilterCoefficient; ///< in, see `velocity_control_mode`
    uint8_t Mode;            ///< in, one of `velocity_control_mode`; must not change
    float Acceleration;      ///< in; 0 = the limit that `plcopen_parameter::stop_config_mode` names
    float Deceleration;      ///< in, also of the stop; 0 as for `Acceleration`
    /// in: the **bits of a float**, such as `std::bit_cast<uint32_t>(2.5F)`; they are never converted
    uint32_t ProportionalGain;
    uint32_t IntegralTime; ///< in, s: the bits of a float, too
    uint16_t ErrorID;      ///< out
    DRX40AXIS_typ* AxisLatch;
    bool ControllerChanged; ///< the drive needs the saved values back
    uint8_t reserved_45[3];
    float DriveSpeed;
    uint8_t reserved_52[4];
    float DriveAdditiveSpeed; ///< revolutions/s
    float DriveCoefficient;
    uint8_t ModeLatch;
    float DriveAcceleration;
    float DriveDeceleration;
    uint8_t reserved_76[8];
    uint8_t SetGainsLatch;
    uint8_t reserved_85[5];
    uint16_t ErrorNumber;
    bool GainsSent; ///< the gains are in the list that is on its way
    bool Aborted;   ///< shown when the drive has its values back
    uint8_t State;
    uint8_t reserved_95[8];
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    uint8_t Token;
    uint8_t VelocityControlLockKey;
    uint8_t reserved_107[5];
    uint32_t SavedGain; ///< these three hold the bits of floats
    uint32_t SavedIntegralTime;
    uint32_t SavedPredictionTime;
    uint16_t SavedEncoderParID;
    uint8_t reserved_126[2];
    uint16_t DeferredError;
    uint8_t AbortLatch;
    bool EnableFell;
    bool Enable;         ///< in
    bool SetGains;       ///< in, a rising edge writes the two gains; so does TRUE at `Enable`
    bool Active;         ///< out: the block has the axis, also during its stop
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    /// out: the drive has the last gains; shown while `SetGains` is set, one call at least
    bool GainsWritten;
};
MOTION_BLOCK(MC_KQ_VelocityControl);
