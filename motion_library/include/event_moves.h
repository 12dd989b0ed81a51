/// Movements that the drive starts by itself, in the cycle in which one of its values has an edge.
///
/// The axis needs what a move needs (`moves.h`). `Execute` arms the event, also while the axis moves; it stays armed
/// when `Execute` falls, until another block takes the axis. A new edge arms it anew. Before an error shows, the event
/// is disarmed and the axis halted. A speed or ramp of 0 stands for a limit only where
/// `plcopen_parameter::stop_config_mode` says so. A target, speed or ramp beyond a limit is noticed only at the event: the
/// block then shows 29215 or 29216, and the axis is in ErrorStop.
///
/// Any value of the drive can be the event: a trigger input, a bit of a drive block, a variable. A comparator of one's own
/// makes one of a position. To start when the virtual axis of the same drive passes 2000, write these parameters once
/// (`MC_KQ_WriteParID`), after each start of the drive:
///
///     777 := 6656         the first comparator exists
///     6656 := 412         it looks at the position of the virtual axis
///     6664 := 2000.0      its threshold, in drive units
///     6688 := 4           its result is 1 above the threshold
///
/// and give 6696, the result, as `SourceParID`. A position of another drive is received first (`parid_transfer.h`).
///
/// In the repeating modes the block stays `Busy`, and `Done` stands beside it from the end of each movement to the start
/// of the next. A movement that the event starts before the axis has stood once gives no `Done` in these modes.
#pragma once

#include "motion_block.h"
#include "moves.h"

/// The event: a value of the drive changes between 0 and more than 0.
struct EventInput_typ
{
    uint16_t SourceParID;
    uint8_t Edge; ///< `trigger_edge`
    uint8_t reserved;
};
static_assert(sizeof(EventInput_typ) == 4);

/// `Mode` of the event moves.
namespace event_move_mode
{
inline constexpr uint16_t once = 1;
inline constexpr uint16_t after_each_movement = 2; ///< events during the movement are ignored
inline constexpr uint16_t always = 3;              ///< every event starts a movement
} // namespace event_move_mode

/// Moves to a position at the event. On a periodic axis the position lies inside the period, unless `Direction` is
/// `beyond_period`; the value of `PositionParID` is always a position of the drive.
struct MC_KQ_EventMoveAbsolute_typ
{
    static constexpr auto exported_name = "MC_KQ_EventMoveAbsolute";

    DRX40AXIS_typ* Axis;       ///< in
    EventInput_typ EventInput; ///< in
    float Position;            ///< in
    float Velocity;            ///< in
    float Acceleration;        ///< in
    float Deceleration;        ///< in
    uint8_t Direction;         ///< in, `move_direction` without `with_automat`; only for a periodic axis
    uint16_t Mode;             ///< in, `event_move_mode`
    /// in: parameter of the drive that gives the target instead, in drive units; 0 = none.
    uint16_t PositionParID;
    uint16_t ErrorID; ///< out
    DRX40AXIS_typ* AxisLatch;
    EventInput_typ EventInputLatch;
    int32_t DriveTarget;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    uint16_t ModeLatch;
    uint16_t TargetParIDLatch;
    uint16_t ErrorNumber;
    uint8_t DirectionLatch;
    uint8_t reserved_63[9];
    uint16_t StatusOffset;
    uint8_t reserved_74;
    uint8_t CyclicMark;
    uint8_t State;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    uint8_t Token;
    uint8_t reserved_80;
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    bool Active;         ///< out: the drive waits for the event
    uint8_t ExecuteLatch;
    uint16_t DeferredError;
    bool StatusIsNew; ///< the cyclic status is younger than the arming
    bool MovementSeen;
    uint8_t AbortLatch;
    uint8_t Event;        ///< whether it has come, and whether the drive has started
    uint8_t ErrorsBefore; ///< the axis's unacknowledged errors while the event was awaited
    uint8_t reserved_95;
};
MOTION_BLOCK(MC_KQ_EventMoveAbsolute);

/// Moves by a distance at the event. During a movement to a position, the distance is added to the target of that. Else it counts
/// from where the axis is at the event, or when armed in the mode `once` without a `DistanceParID`.
struct MC_KQ_EventMoveAdditive_typ
{
    static constexpr auto exported_name = "MC_KQ_EventMoveAdditive";

    DRX40AXIS_typ* Axis;       ///< in
    EventInput_typ EventInput; ///< in
    float Distance;            ///< in
    float Velocity;            ///< in
    float Acceleration;        ///< in
    float Deceleration;        ///< in
    uint16_t Mode;             ///< in, `event_move_mode`
    /// in: parameter of the drive that gives the distance instead, in drive units; 0 = none.
    uint16_t DistanceParID;
    uint16_t ErrorID; ///< out
    DRX40AXIS_typ* AxisLatch;
    EventInput_typ EventInputLatch;
    int32_t DriveDistance;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    uint16_t ModeLatch;
    uint16_t TargetParIDLatch;
    uint16_t ErrorNumber;
    int32_t PeriodBase;
    int32_t TargetInside;
    uint8_t reserved_72[4];
    uint16_t StatusOffset;
    uint8_t reserved_78;
    uint8_t CyclicMark;
    uint8_t State;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    uint8_t Token;
    uint8_t reserved_84;
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    bool Active;         ///< out: the drive waits for the event
    uint8_t ExecuteLatch;
    uint16_t DeferredError;
    bool StatusIsNew; ///< the cyclic status is younger than the arming
    bool MovementSeen;
    uint8_t AbortLatch;
    uint8_t Event;        ///< whether it has come, and whether the drive has started
    uint8_t ErrorsBefore; ///< the axis's unacknowledged errors while the event was awaited
    uint8_t reserved_99;
};
MOTION_BLOCK(MC_KQ_EventMoveAdditive);

/// Runs at a speed from the event on. The block stays `Busy` until another one takes the axis. `InVelocity` compares with
/// the speed itself, so it never comes with an override other than 100 %. It shows for at least one call, and then as long
/// as `Execute`.
struct MC_KQ_EventMoveVelocity_typ
{
    static constexpr auto exported_name = "MC_KQ_EventMoveVelocity";

    DRX40AXIS_typ* Axis;       ///< in
    EventInput_typ EventInput; ///< in
    float Velocity;            ///< in, not negative
    float Acceleration;        ///< in
    float Deceleration;        ///< in
    uint8_t Direction;         ///< in, `move_direction`: positive, negative or current
    uint16_t Mode;             ///< in, `event_move_mode`: once or always
    /// in: REAL parameter of the drive that gives the speed instead, in drive units; 0 = none.
    uint16_t VelocityParID;
    uint16_t ErrorID; ///< out
    DRX40AXIS_typ* AxisLatch;
    EventInput_typ EventInputLatch;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    uint8_t DirectionLatch;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    uint16_t ModeLatch;
    uint16_t TargetParIDLatch;
    uint16_t ErrorNumber;
    uint8_t reserved_58[4];
    uint16_t StatusOffset;
    uint8_t reserved_64[2];
    uint16_t SpeedOffset;
    bool VelocityShown; ///< `InVelocity` has shown since the axis came to the speed
    uint8_t CyclicMark;
    uint8_t State;
    uint8_t Token;
    bool Execute;        ///< in
    bool InVelocity;     ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    bool Active;         ///< out: the drive waits for the event
    uint8_t ExecuteLatch;
    uint16_t DeferredError;
    bool StatusIsNew; ///< the cyclic status is younger than the arming
    bool MovementSeen;
    uint8_t AbortLatch;
    uint8_t Event;        ///< whether it has come, and whether the drive has started
    uint8_t ErrorsBefore; ///< the axis's unacknowledged errors while the event was awaited
};
MOTION_BLOCK(MC_KQ_EventMoveVelocity);
