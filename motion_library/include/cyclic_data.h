/// Drive parameters that are read or written in every network cycle. Values have 1, 2 or 4 bytes.
///
/// The axis needs no power. A parameter keeps its place in the frames until the drive restarts, and the places are few.
#pragma once

#include "motion_block.h"
#include "parameter_types.h"

/// `Mode` of `MC_KQ_InitCyclicRead` and `MC_KQ_CyclicRead`: how often the drive sends the value. The first block that reads a
/// parameter decides; another mode gives 29305 until the drive restarts.
namespace cyclic_read_mode
{
inline constexpr uint16_t in_turn = 0;     ///< whenever its record of values has its turn
inline constexpr uint16_t every_cycle = 1; ///< takes room in every record
} // namespace cyclic_read_mode

/// `Mode` of `MC_KQ_CyclicWrite`.
inline constexpr uint16_t write_at_once = 256; ///< the value leaves with the next frame

/// Sets up a parameter that then arrives in a variable in every cycle, until the drive restarts. The variable has to
/// live as long. When several blocks name one parameter of a drive channel, only the variable of the last one goes on
/// getting its value. `MC_KQ_CyclicRead` reads beside them.
struct MC_KQ_InitCyclicRead_typ
{
    static constexpr auto exported_name = "MC_KQ_InitCyclicRead";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ParID;      ///< in
    void* DataAddress;   ///< in
    uint16_t DataType;   ///< in, one of `parameter_type_code`, or `any_data_type`
    uint16_t Mode;       ///< in, `cyclic_read_mode`
    uint16_t ErrorID;    ///< out
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    DRX40AXIS_typ* AxisLatch;
    void* DataAddressLatch;
    uint16_t ParIDLatch;
    uint16_t DataTypeLatch;
    uint16_t ModeLatch;
    uint16_t ErrorNumber;
    uint16_t ValueOffset;
    uint8_t reserved_38[10];
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    bool DoneLatch;
    bool ErrorLatch;
};
MOTION_BLOCK(MC_KQ_InitCyclicRead);

/// Sets up a parameter that then gets the value of a variable in every cycle, until the drive restarts. The variable
/// has to live as long. When several blocks name one parameter of a drive channel, only the variable of the last one is sent.
struct MC_KQ_InitCyclicWrite_typ
{
    static constexpr auto exported_name = "MC_KQ_InitCyclicWrite";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ParID;      ///< in
    void* DataAddress;   ///< in
    uint16_t DataType;   ///< in, one of `parameter_type_code`, or `any_data_type`
    uint16_t Mode;       ///< in, not used
    uint16_t ErrorID;    ///< out
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    DRX40AXIS_typ* AxisLatch;
    void* DataAddressLatch;
    uint16_t ParIDLatch;
    uint16_t DataTypeLatch;
    uint16_t ErrorNumber;
    uint8_t SlotIndex;
    uint8_t reserved_35[9];
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    bool DoneLatch;
    bool ErrorLatch;
};
MOTION_BLOCK(MC_KQ_InitCyclicWrite);

/// Reads a parameter in every cycle while `Enable` is set.
struct MC_KQ_CyclicRead_typ
{
    static constexpr auto exported_name = "MC_KQ_CyclicRead";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ParID;      ///< in
    void* DataAddress;   ///< in, may change
    uint16_t DataType;   ///< in, one of `parameter_type_code`, or `any_data_type`
    uint16_t Mode;       ///< in, `cyclic_read_mode`
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    bool ErrorLatch;
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    uint16_t ParIDLatch;
    void* DataAddressLatch;
    uint16_t DataTypeLatch;
    uint16_t ModeLatch;
    uint16_t ValueOffset;
    uint8_t reserved_42[2];
    uint8_t State;
    uint8_t CyclicLockKey;
    bool EnableFell;
    uint8_t reserved_47;
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
};
MOTION_BLOCK(MC_KQ_CyclicRead);

/// Writes a parameter in every cycle while `Enable` is set. Afterwards the drive goes on getting the last value. A variable that
/// `MC_KQ_InitCyclicWrite` has set up for the parameter is no longer sent.
struct MC_KQ_CyclicWrite_typ
{
    static constexpr auto exported_name = "MC_KQ_CyclicWrite";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ParID;      ///< in
    void* DataAddress;   ///< in, may change
    uint16_t DataType;   ///< in, one of `parameter_type_code`, or `any_data_type`
    uint16_t Mode;       ///< in, 0 or `write_at_once`
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    bool ErrorLatch;
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    uint16_t ParIDLatch;
    void* DataAddressLatch;
    uint16_t DataTypeLatch;
    uint8_t SlotIndex;
    uint8_t ValueSize;
    bool EnableFell;
    uint8_t State;
    uint8_t CyclicLockKey;
    uint8_t reserved_43[5];
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
};
MOTION_BLOCK(MC_KQ_CyclicWrite);

/// Contents of one record of values.
struct CyclicRecordInfo
{
    uint16_t BytesUsed;
    uint16_t reserved_2;
    uint8_t Entries1Byte;
    uint8_t Entries2Byte;
    uint8_t Entries4Byte;
    uint8_t reserved_7;
    uint16_t ParIDs[16];
};
static_assert(sizeof(CyclicRecordInfo) == 40);

/// Shows what a drive sends, and how often.
struct MC_KQ_CyclicReadDataInfo_typ
{
    static constexpr auto exported_name = "MC_KQ_CyclicReadDataInfo";

    DRX40AXIS_typ* Axis;             ///< in
    uint16_t ErrorID;                ///< out
    uint16_t RecordsInUse;           ///< out: records that the drive sends in turn
    uint16_t ReadEntries;            ///< out
    uint32_t CycleTime;              ///< out, µs between two records
    uint32_t RecordUpdateTime;       ///< out, µs until all values are new
    uint16_t ActualRecord;           ///< out: the record that was asked for last
    CyclicRecordInfo RecordInfo[16]; ///< out
    uint8_t reserved_662[2];
    DRX40AXIS_typ* AxisLatch;
    bool ErrorLatch;
    uint8_t TaskClass;
    uint16_t ErrorNumber;
    uint16_t State;
    uint8_t CyclicLockKey;
    uint32_t TaskClassCycleTime;
    uint8_t reserved_680[4];
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
};
MOTION_BLOCK(MC_KQ_CyclicReadDataInfo);
