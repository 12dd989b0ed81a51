/// Giving an axis its position.
#pragma once

#include "motion_block.h"

/// Homes an axis, or sets or restores its position.
struct MC_Home_typ
{
    static constexpr auto exported_name = "MC_Home";

    DRX40AXIS_typ* Axis; ///< in
    float Position;      ///< in, of the home position, units
    uint8_t HomingMode;  ///< in, 0 to 14
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    int32_t DrivePosition;
    uint8_t ModeLatch;
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t Token;
    float PositionLatch;
    uint32_t StatusData;
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    uint8_t ExecuteLatch;
    bool DoneLatch;
    bool AbortLatch;
    bool ErrorLatch;
};
MOTION_BLOCK(MC_Home);

/// Homes a further encoder of a drive, or its virtual encoder.
struct MC_KQ_HomeDrxEncoder_typ
{
    static constexpr auto exported_name = "MC_KQ_HomeDrxEncoder";

    DRX40AXIS_typ* Axis; ///< in, real axis of the drive
    uint8_t Encoder;     ///< in, its number in the drive
    uint8_t reserved_5[3];
    uint8_t HomingMode;       ///< in, 1, 4, 5 or 11
    uint8_t ReadHomingOffset; ///< in, 1 = show the homing offset
    float Position;           ///< in, of the home position, encoder units (modes 1 and 5)
    int32_t ReferenceOffset;  ///< in (mode 4)
    uint16_t ErrorID;         ///< out
    int32_t HomingOffset;     ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t ExecuteLatch;
    bool DoneLatch;
    bool BusyLatch;
    bool AbortLatch;
    bool ErrorLatch;
    uint8_t CyclicLockKey;
    uint16_t ErrorNumber;
    int32_t HomingOffsetLatch;
    uint8_t ModeLatch;
    uint8_t ModeBits;
    uint8_t ReadOffsetLatch;
    uint8_t EncoderIndex;
    uint8_t State;
    uint8_t ListLockKey;
    uint16_t DfxIndex;
    int32_t DrivePosition;
    int32_t OffsetLatch;
    uint16_t ValueOffset;
    uint8_t RecordIndex;
    uint8_t HomingNumber;
    uint32_t TimeStamp;
    uint8_t ModeCode;
    uint8_t reserved_69[3];
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
};
MOTION_BLOCK(MC_KQ_HomeDrxEncoder);
