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
    bool ExecuteLatch;
    bool DoneLatch;
    bool AbortLatch;
    bool ErrorLatch;
};
MOTION_BLOCK(MC_Home);
