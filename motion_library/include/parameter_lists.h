/// Many drive parameters in one command: lists in the user program's memory, tables in data objects, and sequences that
/// the drive keeps. Also the period and the units of an axis.
///
/// The blocks need only an initialised axis. The reason for a refusal stands in the axis's error list.
#pragma once

#include "motion_block.h"
#include "requests.h"

/// Describes a list of parameters. The entries are in use until the block is no longer Busy; where they hold addresses,
/// each parameter's own length decides how many bytes are copied.
struct ParList
{
    uint8_t reserved_0[12];
    uint32_t length; ///< bytes of the entries
    void* entries;
    uint8_t reserved_20[12];
    /// Last entries that wait until all others are accepted; needs `par_list_flag::tail_count`.
    uint16_t tailCount;
    uint16_t flagWord; ///< 0, or bits of `par_list_flag`
    uint16_t mode;     ///< form of the entries, one of `par_list_mode`
    uint16_t reserved_38;
};

/// Sequences that a drive channel keeps.
inline constexpr uint16_t parameter_sequences = 10;

/// Describes a sequence of parameters.
struct ParSequ
{
    uint8_t reserved_0[12];
    uint32_t length; ///< bytes of the entries
    void* entries;
    uint8_t reserved_20[12];
    uint16_t index; ///< 1 to `parameter_sequences`
    uint16_t reserved_34;
    uint16_t format; ///< form of the entries, `par_list_mode::address` to `text13`
    uint16_t reserved_38;
};

/// Writes a list of parameters, in their order. Parameters of the library's own drive blocks are refused.
struct MC_KQ_InitParList_typ
{
    static constexpr auto exported_name = "MC_KQ_InitParList";

    DRX40AXIS_typ* Axis;      ///< in
    const ::ParList* ParList; ///< in
    uint16_t ErrorID;         ///< out
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    DRX40AXIS_typ* AxisLatch;
    const ::ParList* ParListLatch;
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
};
MOTION_BLOCK(MC_KQ_InitParList);

/// Reads the parameters of a list into its entries. One that cannot be read ends the block with 29217.
struct MC_KQ_ReadParList_typ
{
    static constexpr auto exported_name = "MC_KQ_ReadParList";

    DRX40AXIS_typ* Axis;      ///< in
    const ::ParList* ParList; ///< in
    uint16_t ErrorID;         ///< out
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    DRX40AXIS_typ* AxisLatch;
    const ::ParList* ParListLatch;
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
};
MOTION_BLOCK(MC_KQ_ReadParList);

/// Writes the parameter table of a data object to the drive. That is a data module of type 16 with this text in section 2:
///
///     <DraxisParameters>
///         <Parameter ID="98" Value="500" />
///         <Parameter ID="99" Value="250.5" Disabled="True" />
///     </DraxisParameters>
///
/// Other elements may group the parameters. So one whose `Parameter` is misspelt is taken for a group, and not sent. At the first
/// one that is wrong the block ends with 29251, when those before it are in the drive; the axis's error list tells which it is.
/// With `DraxisParameterModule="NAME"` in the deployment, the axis gets the table whenever its drive starts; then come the
/// parameters of the axis structure.
struct MC_KQ_InitParTabObj_typ
{
    static constexpr auto exported_name = "MC_KQ_InitParTabObj";

    DRX40AXIS_typ* Axis;     ///< in
    char DataObjectName[13]; ///< in
    uint16_t ErrorID;        ///< out
    DRX40AXIS_typ* AxisLatch;
    char NameLatch[13];
    uint16_t ErrorNumber;
    uint8_t DataObjectLockKey;
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
};
MOTION_BLOCK(MC_KQ_InitParTabObj);

/// Stores a sequence in the drive under its index; no parameter changes yet. The drive forgets it when it restarts.
struct MC_KQ_DownloadParSequ_typ
{
    static constexpr auto exported_name = "MC_KQ_DownloadParSequ";

    DRX40AXIS_typ* Axis;      ///< in
    const ::ParSequ* ParSequ; ///< in
    uint16_t ErrorID;         ///< out
    DRX40AXIS_typ* AxisLatch;
    const ::ParSequ* ParSequLatch;
    uint16_t ErrorNumber;
    uint8_t DataObjectLockKey;
    uint8_t reserved_23[9];
    uint8_t SequencePlace; ///< the index, counted from 0
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    uint8_t reserved_39;
};
MOTION_BLOCK(MC_KQ_DownloadParSequ);

/// Makes the drive write the parameters of a stored sequence. Only the index of `ParSequ` counts; an index under which
/// nothing was downloaded gives 29261.
struct MC_KQ_InitParSequ_typ
{
    static constexpr auto exported_name = "MC_KQ_InitParSequ";

    DRX40AXIS_typ* Axis;      ///< in
    const ::ParSequ* ParSequ; ///< in
    uint16_t ErrorID;         ///< out
    DRX40AXIS_typ* AxisLatch;
    const ::ParSequ* ParSequLatch;
    uint8_t reserved_20[8];
    uint16_t ErrorNumber;
    uint8_t reserved_30[6];
    uint8_t SequencePlace; ///< the index, counted from 0
    uint8_t reserved_37[3];
    uint8_t State;
    uint8_t DataObjectLockKey;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
};
MOTION_BLOCK(MC_KQ_InitParSequ);

/// Gives an axis another period and another size of its user unit. The axis must be Disabled or in StandStill. From `Done`
/// on, every position, speed and limit of the axis is in the new units. An axis with a period has no software limits and
/// moves without being homed. A movement or a homing that waits for its turn meanwhile begins in the new units. Any other block
/// that is at work, such as a coupling, keeps the distances and speeds that it has taken, unless its header says that it takes
/// them anew.
struct MC_KQ_InitModPos_typ
{
    static constexpr auto exported_name = "MC_KQ_InitModPos";

    DRX40AXIS_typ* Axis; ///< in
    uint32_t Period;     ///< in, drive units, below 2^31; 0 = a linear axis
    uint32_t Factor;     ///< in, drive units of one user unit; 0 counts as 1
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint32_t PeriodLatch;
    uint32_t FactorLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t ListLockKey;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t reserved_36;
    uint8_t ExecuteLatch;
};
MOTION_BLOCK(MC_KQ_InitModPos);
