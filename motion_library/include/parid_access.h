/// Reads and writes one parameter of a drive by its number, as a value or as text. `data/parameters.tsv` lists the numbers
/// with their types.
///
/// All four blocks need only an axis whose drive is up, and take some cycles. What the drive or the manager refuses ends with
/// 29226; the reason stands in the axis's error list. While the drive sets itself up, reading goes on and writing waits. A number
/// that no parameter has ends with 29241, as a wrong `DataType` does; with `any_data_type` the list says that there is none.
#pragma once

#include "motion_block.h"
#include "parameter_types.h"

/// `DataType` of `MC_KQ_ReadParID` that accepts every parameter and leaves no entry in the network trace.
inline constexpr uint16_t any_data_type_untraced = 0xFFFE;

/// Characters of a parameter's value as text.
inline constexpr int parameter_text_length = 32;

/// Reads a parameter into a variable. Without a type check the parameter's own length decides how many bytes are written
/// there. The variable is in use until the block is no longer Busy.
struct MC_KQ_ReadParID_typ
{
    static constexpr auto exported_name = "MC_KQ_ReadParID";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ParID;      ///< in
    void* DataAddress;   ///< in
    uint16_t DataType;   ///< in, one of `parameter_type_code`, `any_data_type` or `any_data_type_untraced`
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint16_t ParIDLatch;
    uint8_t ListLockKey;
    void* DataAddressLatch;
    uint32_t reserved_28;
    uint16_t DataTypeLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    uint8_t reserved_42[2];
};
MOTION_BLOCK(MC_KQ_ReadParID);

/// Writes a parameter from a variable. Without a type check the parameter's own length decides how many bytes are taken
/// from there. The variable is in use until the block is no longer Busy.
struct MC_KQ_WriteParID_typ
{
    static constexpr auto exported_name = "MC_KQ_WriteParID";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ParID;      ///< in
    void* DataAddress;   ///< in
    uint16_t DataType;   ///< in, one of `parameter_type_code`, or `any_data_type`
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint16_t ParIDLatch;
    uint8_t ListLockKey;
    void* DataAddressLatch;
    uint32_t reserved_28;
    uint16_t DataTypeLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    uint8_t reserved_42[2];
};
MOTION_BLOCK(MC_KQ_WriteParID);

/// Reads a parameter, and shows its value as text.
struct MC_KQ_ReadParIDText_typ
{
    static constexpr auto exported_name = "MC_KQ_ReadParIDText";

    DRX40AXIS_typ* Axis;                      ///< in
    uint16_t ParID;                           ///< in
    uint16_t ErrorID;                         ///< out
    char DataText[parameter_text_length + 1]; ///< out, empty unless `Done` is set
    DRX40AXIS_typ* AxisLatch;
    uint16_t ParIDLatch;
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    uint8_t reserved_60[2];
};
MOTION_BLOCK(MC_KQ_ReadParIDText);

/// Writes a parameter from a text. For a number, the text has to be that number and nothing else; "1500.0" is good for an
/// integer, and an empty text is 0. A unit, a decimal comma, a fraction for an integer and a number that the parameter can't
/// hold end with 29226.
struct MC_KQ_WriteParIDText_typ
{
    static constexpr auto exported_name = "MC_KQ_WriteParIDText";

    DRX40AXIS_typ* Axis;                      ///< in
    uint16_t ParID;                           ///< in
    char DataText[parameter_text_length + 1]; ///< in, taken when the request goes out: keep it while Busy
    uint16_t ErrorID;                         ///< out
    DRX40AXIS_typ* AxisLatch;
    uint16_t ParIDLatch;
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    uint8_t reserved_60[2];
};
MOTION_BLOCK(MC_KQ_WriteParIDText);
