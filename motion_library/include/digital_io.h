/// The digital inputs and outputs of a drive. They are named by a slot and a number, counted from 1; what the drive has not
/// got gives 29217. The axis need not be switched on.
///
/// | drive type | slots  | inputs  | outputs                      |
/// |------------|--------|---------|------------------------------|
/// | 5, 6, 9    | 1      | 7 and 8 | 1 to 8                       |
/// | 12         | 1      | 1 to 10 | 1 to 10                      |
/// | others     | 2 to 4 | 1 to 8  | 1 to 10, of which 8 are read |
#pragma once

#include "motion_block.h"

/// What the two reading blocks keep between their calls.
struct DigitalReadState_typ
{
    DRX40AXIS_typ* AxisLatch;
    uint8_t SlotLatch;
    uint8_t NumberLatch;
    uint16_t ErrorNumber;
    uint16_t ValueOffset;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    uint8_t State;
    bool EnableFell;
    uint8_t reserved_14[10];
};

/// Shows an input for as long as it is enabled. `Slot` and the number are taken when `Enable` rises. All inputs of a slot
/// share one place in the cyclic data.
struct MC_ReadDigitalInput_typ
{
    static constexpr auto exported_name = "MC_ReadDigitalInput";

    DRX40AXIS_typ* Axis; ///< in
    uint8_t Slot;        ///< in
    uint8_t InputNumber; ///< in
    uint8_t reserved_6[2];
    uint16_t ErrorID; ///< out
    DigitalReadState_typ Internal;
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
    bool Value;  ///< out
    uint8_t reserved_41;
};
MOTION_BLOCK(MC_ReadDigitalInput);

/// Shows the state of an output, as `MC_ReadDigitalInput` shows an input.
struct MC_ReadDigitalOutput_typ
{
    static constexpr auto exported_name = "MC_ReadDigitalOutput";

    DRX40AXIS_typ* Axis;  ///< in
    uint8_t Slot;         ///< in
    uint8_t OutputNumber; ///< in
    uint8_t reserved_6[2];
    uint16_t ErrorID; ///< out
    DigitalReadState_typ Internal;
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
    bool Value;  ///< out
    uint8_t reserved_41;
};
MOTION_BLOCK(MC_ReadDigitalOutput);

/// Sets or clears an output. Pins become outputs in pairs (1 and 2, 3 and 4, ...), so the other pin is no input afterwards.
/// On drive types 5, 6 and 9, outputs 1 to 4 also change the type of encoder 1.
struct MC_WriteDigitalOutput_typ
{
    static constexpr auto exported_name = "MC_WriteDigitalOutput";

    DRX40AXIS_typ* Axis;  ///< in
    uint8_t Slot;         ///< in
    uint8_t OutputNumber; ///< in
    uint8_t reserved_6[2];
    uint16_t ErrorID; ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t SlotLatch;
    uint8_t NumberLatch;
    uint16_t ErrorNumber;
    uint8_t ListLockKey;
    uint8_t State;
    uint8_t reserved_22[8];
    bool Execute; ///< in
    bool Value;   ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    bool ValueLatch;
};
MOTION_BLOCK(MC_WriteDigitalOutput);
