/// Positions that outlive a power cycle. An encoder that counts its revolutions starts again from 0 after some thousands
/// of them; the controller keeps account of that in a variable that the user program declares in permanent memory.
///
///     EndlessPosition_typ gPosition;          // permanent
///     MC_KQ_InitEndlessPosition(&init);       // DataAddress = &gPosition; once after each start
///     MC_Home(&home);                         // `home_mode::restore` gives the position back, any other begins anew
///
/// Three things go wrong unnoticed:
/// - Register the record before the axis is homed: else the position of an earlier homing stays in it, and is restored.
/// - While the axis is switched off, or not homed yet, it may turn by less than half the range of its encoder: longer ways are
///   taken for shorter ones.
/// - The encoder of an emulated drive is a counter of 16 or 32 bits. It has to begin anew with a whole revolution, so the increments
///   of a revolution must be a power of 2.
///
/// The restore ends with 29297 when there is no position that counts: home the axis then. So it is
/// - at the very first start, and after a homing by somebody else than `MC_Home`, such as the test tool;
/// - when the position comes from a simulation, or the encoder has got other units, another gear or direction;
/// - when the axis had another period when it was switched off. If that is not the one of the deployment, set it by
///   `MC_KQ_InitModPos` before the restore, and a new one after it. When a homed axis gets its first period, or loses it, the
///   record is emptied.
#pragma once

#include "motion_block.h"

/// The permanent position of an axis. Only the library writes it; the values are in drive units.
struct EndlessPosition_typ
{
    struct Data
    {
        int32_t endlessPosition; ///< within the encoder's counting range
        int32_t phaseInt;        ///< shift of that range against the period of the axis ...
        uint32_t phaseFrac;      ///< ... and its fraction
        int32_t refOffset;
    };
    struct Copy
    {
        Data data;
        uint32_t checksum;
    };
    Copy copy[2]; ///< power may fail while one is written
};
static_assert(sizeof(EndlessPosition_typ) == 40);

/// The permanent position of a further encoder of a drive.
struct EndlessPosDrxEnc_typ
{
    struct Data
    {
        uint32_t positionLow; ///< 64 bits
        int32_t positionHigh;
        uint32_t refOffsetFrac;
        int32_t refOffset;
        uint32_t encoderMark; ///< tells the encoder and its scale from others; 0 in older records
        uint32_t reserved[2]; ///< 0
    };
    struct Copy
    {
        Data data;
        uint32_t checksum;
    };
    Copy copy[2];
};
static_assert(sizeof(EndlessPosDrxEnc_typ) == 64);

/// Registers the record of an axis. One that holds no position yet is no error: the next homing fills it.
struct MC_KQ_InitEndlessPosition_typ
{
    static constexpr auto exported_name = "MC_KQ_InitEndlessPosition";

    DRX40AXIS_typ* Axis;              ///< in
    EndlessPosition_typ* DataAddress; ///< in
    uint16_t ErrorID;                 ///< out
    DRX40AXIS_typ* AxisLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    bool ErrorLatch;
};
MOTION_BLOCK(MC_KQ_InitEndlessPosition);

/// Registers the record of a further encoder of a drive, for `MC_KQ_HomeDrxEncoder`. An emulated drive has no such encoder.
struct MC_KQ_InitEndlessPosDrxEnc_typ
{
    static constexpr auto exported_name = "MC_KQ_InitEndlessPosDrxEnc";

    DRX40AXIS_typ* Axis;               ///< in, real axis of the drive
    uint8_t Encoder;                   ///< in, number of the encoder in the drive
    EndlessPosDrxEnc_typ* DataAddress; ///< in
    uint16_t ErrorID;                  ///< out
    DRX40AXIS_typ* AxisLatch;
    uint16_t ErrorNumber;
    bool ErrorLatch;
    uint8_t EncoderIndex;
    uint8_t State;
    bool DataValidLatch;
    bool BusyLatch;
    bool DoneLatch;
    bool Execute;   ///< in
    bool Done;      ///< out
    bool Busy;      ///< out
    bool Error;     ///< out
    bool DataValid; ///< out: the record holds a position
};
MOTION_BLOCK(MC_KQ_InitEndlessPosDrxEnc);

/// Tells whether a record of an axis holds a position, and whether it is the registered one.
struct MC_KQ_CheckEndlessPosition_typ
{
    static constexpr auto exported_name = "MC_KQ_CheckEndlessPosition";

    DRX40AXIS_typ* Axis;              ///< in
    EndlessPosition_typ* DataAddress; ///< in, 0 = the registered record
    uint16_t ErrorID;                 ///< out
    DRX40AXIS_typ* AxisLatch;
    bool DoneLatch;
    bool BusyLatch;
    bool ErrorLatch;
    bool RegisteredLatch;
    uint16_t ErrorNumber;
    bool DataValidLatch;
    uint8_t State;
    bool Execute;    ///< in
    bool Done;       ///< out
    bool Busy;       ///< out
    bool Error;      ///< out
    bool Registered; ///< out: the record is the registered one
    bool DataValid;  ///< out: the record holds a position
};
MOTION_BLOCK(MC_KQ_CheckEndlessPosition);
