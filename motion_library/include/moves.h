/// Movements of a single axis. Speeds in units/s, accelerations in units/s², positions in units.
///
/// A real axis has to be switched on by `MC_Power`, and homed unless it has a period. A new edge replaces the running
/// command, and any other move takes the axis over. The movement goes on when `Execute` falls, when a new edge is refused
/// and when `Axis` changes: only `MC_Halt` and `MC_Stop` end it. A speed or ramp of 0 stands for a limit only where
/// `plcopen_parameter::stop_config_mode` says so; else an acceleration or deceleration of 0 ends with 29217, so give both. At a
/// speed of 0 the axis stands and the block stays Busy, without an error.
///
/// A target beyond a software end is refused with 29217. An axis that runs at a speed comes to rest at the end, the block shows
/// 29216, and the axis is in ErrorStop: after `MC_Reset` it can move back.
#pragma once

#include "motion_block.h"

/// `EventSource` of a trigger input.
namespace trigger_source
{
inline constexpr uint8_t trigger1 = 20;
inline constexpr uint8_t trigger2 = 22;
} // namespace trigger_source

/// `Edge` of a trigger input.
namespace trigger_edge
{
inline constexpr uint8_t rising = 0;
inline constexpr uint8_t falling = 1;
} // namespace trigger_edge

/// Trigger input of the drive that ends a movement.
struct TriggerInput_typ
{
    uint8_t EventSource; ///< `trigger_source`
    uint8_t Edge;        ///< `trigger_edge`
    uint8_t reserved[2];
};
static_assert(sizeof(TriggerInput_typ) == 4);

/// `Direction` of movements to a position of a periodic axis.
namespace move_direction
{
inline constexpr uint8_t positive = 0;
inline constexpr uint8_t negative = 1;
inline constexpr uint8_t current = 2;
inline constexpr uint8_t shortest_way = 3;
inline constexpr uint8_t beyond_period = 8; ///< the target may lie outside the period
/// With this added to one of the others, a real axis gets there with the drive's cam automat.
inline constexpr uint8_t with_automat = 100;
} // namespace move_direction

/// Moves an axis to a position. On a periodic axis the position lies inside the period, unless `Direction` is
/// `beyond_period`.
struct MC_MoveAbsolute_typ
{
    static constexpr auto exported_name = "MC_MoveAbsolute";

    DRX40AXIS_typ* Axis; ///< in
    float Position;      ///< in
    float Velocity;      ///< in
    float Acceleration;  ///< in
    float Deceleration;  ///< in
    uint8_t Direction;   ///< in, `move_direction`
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t EffectiveDirection;
    uint8_t ListLockKey;
    int32_t DriveTarget;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    uint8_t State;
    int32_t PeriodBase;
    uint16_t ErrorNumber;
    uint8_t Token;
    uint8_t PreviousToken;
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    uint8_t ExecuteLatch;
    bool RestartRequest;
    bool DoneLatch;
    uint8_t AbortLatch;
    bool ErrorLatch;
};
MOTION_BLOCK(MC_MoveAbsolute);

/// Moves an axis by a distance; during a movement to a position, by a distance behind its target. A periodic axis can
/// be moved on for ever; on a linear one the target has to fit the drive's 32 bits.
struct MC_MoveAdditive_typ
{
    static constexpr auto exported_name = "MC_MoveAdditive";

    DRX40AXIS_typ* Axis; ///< in
    float Distance;      ///< in
    float Velocity;      ///< in
    float Acceleration;  ///< in
    float Deceleration;  ///< in
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    int32_t DriveDistance;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    int32_t TargetInside;
    int32_t PeriodBase;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t ListLockKey;
    uint8_t Token;
    uint8_t PreviousToken;
    uint8_t reserved_58;
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    uint8_t ExecuteLatch;
    bool RestartRequest;
    bool DoneLatch;
    uint8_t AbortLatch;
    bool ErrorLatch;
};
MOTION_BLOCK(MC_MoveAdditive);

/// Moves an axis at a constant speed. The block stays `Busy` until another one takes the axis. `InVelocity` compares
/// with `Velocity` itself, so it never comes with an override other than 100 %.
struct MC_MoveVelocity_typ
{
    static constexpr auto exported_name = "MC_MoveVelocity";

    DRX40AXIS_typ* Axis; ///< in
    float Velocity;      ///< in, not negative
    float Acceleration;  ///< in
    float Deceleration;  ///< in
    uint8_t Direction;   ///< in, `move_direction`: positive, negative or current
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    uint8_t EffectiveDirection;
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t Token;
    bool Execute;        ///< in
    bool InVelocity;     ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    uint8_t ExecuteLatch;
    bool RestartRequest;
    bool InVelocityLatch;
    uint8_t AbortLatch;
    bool ErrorLatch;
};
MOTION_BLOCK(MC_MoveVelocity);

/// Stops an axis; another movement may take over meanwhile. It also ends a coupling or torque control. A `Deceleration`
/// of 0, or one above the axis's limit, is that limit. An axis that goes on because its drive refuses the halt is stopped, and
/// the block shows 29226.
struct MC_Halt_typ
{
    static constexpr auto exported_name = "MC_Halt";

    DRX40AXIS_typ* Axis; ///< in
    float Deceleration;  ///< in
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    float DriveDeceleration;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t Token;
    uint8_t ListLockKey;
    uint8_t reserved_25[3];
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    uint8_t ExecuteLatch;
    bool RestartRequest;
    bool DoneLatch;
    uint8_t AbortLatch;
    bool ErrorLatch;
};
MOTION_BLOCK(MC_Halt);

/// Moves a real axis to a position, or only a given distance further once a trigger has come.
struct MC_KQ_MoveAbsoluteTriggStop_typ
{
    static constexpr auto exported_name = "MC_KQ_MoveAbsoluteTriggStop";

    DRX40AXIS_typ* Axis;           ///< in
    TriggerInput_typ TriggerInput; ///< in
    float Position;                ///< in
    float Velocity;                ///< in
    float Acceleration;            ///< in
    float Deceleration;            ///< in
    uint8_t Direction;             ///< in, `move_direction`
    float TriggerDistance;         ///< in, with its sign: negative for a movement backwards
    uint16_t ErrorID;              ///< out
    DRX40AXIS_typ* AxisLatch;
    int32_t DriveTarget;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    int32_t DriveTriggerDistance;
    TriggerInput_typ TriggerInputLatch;
    uint8_t EffectiveDirection;
    uint16_t ErrorNumber;
    int32_t PeriodBase;
    uint8_t State;
    uint8_t ListLockKey;
    uint8_t Token;
    uint8_t PreviousToken;
    bool Execute;        ///< in
    bool TriggerMode;    ///< in: TRUE = the trigger may also lengthen the movement, FALSE = only shorten it
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    bool TriggerModeLatch;
    uint8_t ExecuteLatch;
    bool RestartRequest;
    bool DoneLatch;
    uint8_t AbortLatch;
    bool ErrorLatch;
};
MOTION_BLOCK(MC_KQ_MoveAbsoluteTriggStop);

/// Moves a real axis by a distance, or only a given distance further once a trigger has come.
struct MC_KQ_MoveAdditiveTriggStop_typ
{
    static constexpr auto exported_name = "MC_KQ_MoveAdditiveTriggStop";

    DRX40AXIS_typ* Axis;           ///< in
    TriggerInput_typ TriggerInput; ///< in
    float Distance;                ///< in
    float Velocity;                ///< in
    float Acceleration;            ///< in
    float Deceleration;            ///< in
    float TriggerDistance;         ///< in, with its sign: negative for a movement backwards
    uint16_t ErrorID;              ///< out
    DRX40AXIS_typ* AxisLatch;
    int32_t DriveDistance;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    int32_t DriveTriggerDistance;
    TriggerInput_typ TriggerInputLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    int32_t PeriodBase;
    int32_t TargetInside;
    uint8_t ListLockKey;
    uint8_t Token;
    uint8_t PreviousToken;
    uint8_t reserved_75;
    bool Execute;        ///< in
    bool TriggerMode;    ///< in: TRUE = the trigger may also lengthen the movement, FALSE = only shorten it
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    bool TriggerModeLatch;
    uint8_t ExecuteLatch;
    bool RestartRequest;
    bool DoneLatch;
    uint8_t AbortLatch;
    bool ErrorLatch;
};
MOTION_BLOCK(MC_KQ_MoveAdditiveTriggStop);

/// Moves a real axis at a constant speed until a trigger has come, then only a given distance further.
struct MC_KQ_MoveVelocityTriggStop_typ
{
    static constexpr auto exported_name = "MC_KQ_MoveVelocityTriggStop";

    DRX40AXIS_typ* Axis;           ///< in
    TriggerInput_typ TriggerInput; ///< in
    float Velocity;                ///< in, not negative
    float Acceleration;            ///< in
    float Deceleration;            ///< in
    uint8_t Direction;             ///< in, `move_direction`: positive, negative or current
    float TriggerDistance;         ///< in, with its sign: negative for a movement backwards
    uint16_t ErrorID;              ///< out
    DRX40AXIS_typ* AxisLatch;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    uint8_t EffectiveDirection;
    uint16_t ErrorNumber;
    TriggerInput_typ TriggerInputLatch;
    uint8_t State;
    int32_t DriveTriggerDistance;
    uint8_t ListLockKey;
    uint8_t Token;
    uint8_t PreviousToken;
    uint8_t reserved_67;
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    uint8_t ExecuteLatch;
    bool RestartRequest;
    bool DoneLatch;
    uint8_t AbortLatch;
    bool ErrorLatch;
};
MOTION_BLOCK(MC_KQ_MoveVelocityTriggStop);
