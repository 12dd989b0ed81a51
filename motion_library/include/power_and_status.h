/// Blocks that switch an axis on, stop it, reset its errors, and show its state, position, speed and torque.
#pragma once

#include "motion_block.h"

/// Switches the controller of an axis on while `Enable` is set, and off with a quickstop when it falls. An axis has one
/// such block: a second one that is not enabled switches it off, and the first shows 29209. A virtual axis moves without it.
///
/// While the drive switches off, `Status` stays TRUE, also when `Enable` is set again by then: wait for FALSE before you
/// switch on again. When the drive refuses to switch on, its reason is in the axis's error list within some seconds: give a
/// new `Enable`. After 60 s `Error` comes and the axis goes into ErrorStop: then `MC_Reset` has to come before the new `Enable`.
///
/// When a start is broken off while the holding brake opens, an emulated drive is off only when that has engaged again. That may be
/// a second behind `Busy`, and until then the drive refuses parameters and commands that need it off.
///
/// An axis that has an error when the controller has started, such as that of an I/O module that came up late, waits for
/// `MC_Reset`. Until then the block stays Busy without an error.
struct MC_Power_typ
{
    static constexpr auto exported_name = "MC_Power";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ErrorID;    ///< out
    uint8_t State;
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    DRX40AXIS_typ* AxisLatch;
    uint32_t TimeStamp;   ///< ticks of the manager
    uint16_t TargetState; ///< PLCopen state of the axis when it is off
    bool Enable;          ///< in
    bool Status;          ///< out: the controller is on
    bool Busy;            ///< out
    bool Error;           ///< out
    bool ErrorLatch;
    bool EnableFell;
};
MOTION_BLOCK(MC_Power);

/// Stops an axis and holds it in Stopping until `Execute` falls, the axis is switched off or its drive is lost; no move starts
/// meanwhile. It is refused on an axis that is Disabled, under velocity control or held by another `MC_Stop` that is still called.
struct MC_Stop_typ
{
    static constexpr auto exported_name = "MC_Stop";

    DRX40AXIS_typ* Axis; ///< in
    /// in, units/s²; too small or 0 = the axis's limit. A stop that has begun keeps it: only switching the axis off is quicker.
    float Deceleration;
    uint16_t ErrorID; ///< out
    DRX40AXIS_typ* AxisLatch;
    uint16_t ErrorNumber;
    float DriveDeceleration;
    uint8_t State;
    uint8_t Token;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    /// out: the axis has been switched off. It is no longer held when it comes on again: that takes a new edge.
    bool CommandAborted;
    bool Error; ///< out
    uint8_t ExecuteLatch;
    bool ErrorLatch;
    bool AbortLatch;
};
MOTION_BLOCK(MC_Stop);

/// Acknowledges the errors of an axis, one in each call, and takes it out of ErrorStop once it stands. An `MC_Power`
/// that shows an error needs a new `Enable` afterwards.
struct MC_Reset_typ
{
    static constexpr auto exported_name = "MC_Reset";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ErrorID;    ///< out
    uint8_t EarlierRecords;
    DRX40AXIS_typ* AxisLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    bool ErrorLatch;
};
MOTION_BLOCK(MC_Reset);

/// Scales speed and acceleration of all movements. The factors stay when `Enable` falls; of several blocks, the last
/// call counts.
///
/// A factor that would take the running movement beyond its speed limit is refused by the drive: 5026 in the axis's error list.
/// It then holds from the next movement on, and one that it takes beyond a limit ends with 29217. A movement to a target keeps
/// its speed for the way back, too, so it needs room in both directions.
struct MC_SetOverride_typ
{
    static constexpr auto exported_name = "MC_SetOverride";

    DRX40AXIS_typ* Axis; ///< in
    float VelFactor;     ///< in, 0 to 2
    float AccFactor;     ///< in, 0.00005 to 2
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    float AppliedVelFactor;
    float AppliedAccFactor;
    uint32_t reserved_28;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Enable;  ///< in
    bool Enabled; ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    bool ErrorLatch;
};
MOTION_BLOCK(MC_SetOverride);

/// Shows the PLCopen state of an axis, also while its drive is away. A state that has no output is an error for as long
/// as it lasts.
struct MC_ReadStatus_typ
{
    static constexpr auto exported_name = "MC_ReadStatus";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Enable;             ///< in
    bool Valid;              ///< out
    bool Busy;               ///< out
    bool Error;              ///< out
    bool ErrorStop;          ///< out
    bool Disabled;           ///< out
    bool Stopping;           ///< out
    bool StandStill;         ///< out
    bool DiscreteMotion;     ///< out
    bool ContinuousMotion;   ///< out
    bool SynchronizedMotion; ///< out
    bool Homing;             ///< out
    bool ErrorLatch;
};
MOTION_BLOCK(MC_ReadStatus);

/// Shows the position of an axis; inside the period on an axis that has one. It is not `Valid` during a homing and
/// until the cycle after it. It is `Valid` before the first homing, too: `MC_KQ_ReadDriveStatus` tells whether the axis is
/// homed. This is the drive's set position: the motor follows it with a lag, which a position that a touch probe has
/// recorded does not have.
struct MC_ReadActualPosition_typ
{
    static constexpr auto exported_name = "MC_ReadActualPosition";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ErrorID;    ///< out
    float Position;      ///< out, units
    DRX40AXIS_typ* AxisLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
    bool ErrorLatch;
};
MOTION_BLOCK(MC_ReadActualPosition);

/// Shows the speed of an axis: its set speed, which a blocked motor does not have.
struct MC_ReadActualVelocity_typ
{
    static constexpr auto exported_name = "MC_ReadActualVelocity";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ErrorID;    ///< out
    float Velocity;      ///< out, units/s
    DRX40AXIS_typ* AxisLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
    bool ErrorLatch;
};
MOTION_BLOCK(MC_ReadActualVelocity);

/// Shows the torque of the motor of a real axis. It takes a place in the drive's cyclic data for good.
struct MC_ReadActualTorque_typ
{
    static constexpr auto exported_name = "MC_ReadActualTorque";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ErrorID;    ///< out
    float Torque;        ///< out, Nm
    DRX40AXIS_typ* AxisLatch;
    uint16_t ValueOffset;
    uint8_t reserved_18;
    uint8_t CyclicLockKey;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t ListLockKey;
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
    bool ErrorLatch;
    bool EnableFell;
};
MOTION_BLOCK(MC_ReadActualTorque);
