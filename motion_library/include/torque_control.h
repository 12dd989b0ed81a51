/// Torque control: the drive follows a torque, with a ramp, while it keeps the speed inside a window. It needs a real
/// axis on a servo drive or in complete simulation; an emulated drive has no torque. Torques in Nm, ramps in Nm/s, speeds
/// in units/s, accelerations in units/s².
///
/// The axis is in ContinuousMotion. Every move, also `MC_Halt`, ends torque control and aborts the block.
#pragma once

#include "motion_block.h"

/// Bits of `Mode` of `MC_KQ_TorqueControl`.
namespace torque_mode
{
inline constexpr uint16_t without_homing = 0x1;
inline constexpr uint16_t axis_speed_limits = 0x2; ///< they are the speed window; not with `narrowed_window`
/// The window is narrowed by the speed that the speed controller needs to build up the torque. An update can't add this bit.
inline constexpr uint16_t narrowed_window = 0x4;
inline constexpr uint16_t time_limit = 0x8; ///< see `TimeLimit`
} // namespace torque_mode

/// Applies a torque. The axis is switched on and homed; it may be moving. The torque outlives `Execute`: the block stays
/// Busy until a stop or another movement aborts it.
///
/// A new edge changes the values while the torque stands. If that edge is refused or names another axis, the block ends
/// torque control before it shows the error. Against the torque the axis may run up to its own speed limit.
struct MC_TorqueControl_typ
{
    static constexpr auto exported_name = "MC_TorqueControl";

    DRX40AXIS_typ* Axis; ///< in
    float Torque;        ///< in, with its sign
    float TorqueRamp;    ///< in; 0 = none
    float Velocity;      ///< in, highest speed in the direction of the torque; its sign does not count
    float Acceleration;  ///< in; 0 = the axis's limit
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t ExecuteLatch;
    float DriveTorque;
    float DriveRamp;
    float DriveSpeed;        ///< revolutions/s
    float DriveAcceleration; ///< revolutions/s²
    float EndDeceleration;   ///< the same in drive units
    bool InTorqueShown;
    uint16_t ErrorNumber;
    bool Engaged; ///< the drive may have a torque of this block
    uint8_t State;
    uint8_t reserved_58[2];
    uint16_t DeferredError;
    uint8_t reserved_62[2];
    uint8_t Token;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    uint16_t ValueOffset;
    uint8_t reserved_70[3];
    bool Settling; ///< the status may be older than the torque
    uint8_t CyclicMark;
    uint8_t AbortLatch;
    bool Execute;  ///< in
    bool InTorque; ///< out: the torque is reached; shown while `Execute` is set, and for one call at least
    bool Busy;     ///< out
    bool Active;   ///< out: the drive controls the torque
    bool CommandAborted; ///< out
    bool Error;          ///< out
    bool LimitActive;    ///< out: a limit holds the torque back
};
MOTION_BLOCK(MC_TorqueControl);

/// Prepares torque control and starts it with `Start` or at an event in the drive. The axis is switched on by `MC_Power`
/// and homed, unless `Mode` says otherwise. Changed inputs count from the next edge of `Update`.
///
/// The block ends torque control when `Enable` falls and before every error. The axis shows StandStill at once, while it
/// still slows down with `Acceleration`. A movement that runs when the block is enabled goes on until the torque starts; if
/// that never happens, the block halts it when it ends. An `Enable` that comes back during the end gives `CommandAborted`.
struct MC_KQ_TorqueControl_typ
{
    static constexpr auto exported_name = "MC_KQ_TorqueControl";

    DRX40AXIS_typ* Axis;    ///< in
    float Torque;           ///< in, with its sign
    float TorqueRamp;       ///< in; 0 = none
    float PosVelocityLimit; ///< in, upper end of the speed window
    float NegVelocityLimit; ///< in, lower end of the speed window, with its sign
    float Acceleration;     ///< in; 0 = the axis's limit
    uint16_t Mode;          ///< in, bits of `torque_mode`
    float TimeLimit;        ///< in, 0 to 3600 s: `LimitActive` for longer than this is an error
    uint16_t EventParID;    ///< in, parameter of the drive whose event starts the torque; 0 = none
    uint16_t TorqueParID;   ///< in, parameter of the drive that gives the torque; 0 = `Torque`
    uint16_t ErrorID;       ///< out
    DRX40AXIS_typ* AxisLatch;
    bool Engaged; ///< the drive may have a torque or an armed event of this block
    uint8_t UpdateLatch;
    uint8_t StartLatch;
    float DriveTorque;
    float DriveRamp;
    float UpperSpeed; ///< revolutions/s
    float LowerSpeed;
    float DriveAcceleration; ///< revolutions/s²
    uint16_t ModeLatch;
    uint32_t TimeLimitUs;
    uint16_t EventParIDLatch;
    uint16_t TorqueParIDLatch;
    float EndDeceleration; ///< drive units
    bool EventDropped;     ///< an update has taken the event away, or named another
    uint8_t reserved_85;
    uint16_t ErrorNumber;
    uint16_t DeferredError;
    uint8_t reserved_90[4];
    uint8_t State;
    uint8_t reserved_95[5];
    uint8_t Token;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    uint8_t reserved_103;
    uint16_t ValueOffset;
    uint8_t AbortLatch;
    bool EnableFell;
    uint16_t StatusParID;
    uint8_t CyclicMark;
    bool Settling;      ///< the status may be older than the torque
    uint32_t TimeStamp; ///< when `LimitActive` came
    float TorqueConstant;
    bool Enable;         ///< in
    bool Update;         ///< in, a rising edge takes the inputs anew
    bool Start;          ///< in, a rising edge starts the torque; so does TRUE at `Enable` and at an update
    bool InTorque;       ///< out: the torque is reached
    bool Busy;           ///< out
    bool Active;         ///< out: the drive controls the torque
    bool CommandAborted; ///< out
    bool Error;          ///< out
    bool UpdateDone;   ///< out: the drive has the last update; shown while `Update` is set, one call at least
    bool ReadyToStart; ///< out: the drive waits for `Start` or the event
    bool LimitActive;  ///< out: a limit holds the torque back
};
MOTION_BLOCK(MC_KQ_TorqueControl);
