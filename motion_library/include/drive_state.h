/// Tells what a drive is and how it is doing, and controls its start-up and its simulation. None of these blocks needs a
/// powered or homed axis.
#pragma once

#include "motion_block.h"
#include "parameter_types.h"

#include "actions.h"
#include "hardware_record.h"

/// The state of a drive, as `MC_KQ_ReadDriveStatus` writes it.
struct DriveStatusData
{
    bool Simulation; ///< the drive simulates its motor; stays FALSE where the deployment wants that
    bool NetworkInitialised;
    bool ReferenceSwitch;
    bool PosHWLimit;
    bool NegHWLimit;
    bool Trigger1;
    bool Trigger2;
    bool EnableInput;
    bool ControllerReady;
    bool ControllerOn;
    bool Homed;     ///< FALSE also while a homing runs
    bool AxisError; ///< an error or a warning waits to be acknowledged; errors of function blocks don't count
    bool LagWarning;
    bool Restarted; ///< the drive has started, and the axis has not got its parameters since
    bool BrakeReleased;
};

/// Writes the state of the axis's drive into a record in every call, also while the drive is away: `Valid` is FALSE then.
/// The record is cleared when the block ends, so it has to exist until that call.
struct MC_KQ_ReadDriveStatus_typ
{
    static constexpr auto exported_name = "MC_KQ_ReadDriveStatus";

    DRX40AXIS_typ* Axis;          ///< in
    DriveStatusData* DataAddress; ///< in
    uint16_t ErrorID;             ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t State;
    uint16_t ErrorNumber;
    DriveStatusData* DataAddressLatch;
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
    uint8_t reserved_28;
};
MOTION_BLOCK(MC_KQ_ReadDriveStatus);

/// What a drive, its cards and its motors tell of themselves. A text that fills its field has no terminator. What could
/// not be read is empty.
struct HardwareInfoData
{
    nc_hw_card Drive;
    uint8_t reserved_44[4];
    nc_hw_card Card[4]; ///< plug-in cards
    nc_hw_motor Motor[3];
};

/// Shows order and serial numbers of the axis's drive, its cards and its motors. It is Busy until the drive has started.
struct MC_KQ_GetHardwareInfo_typ
{
    static constexpr auto exported_name = "MC_KQ_GetHardwareInfo";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ErrorID;    ///< out
    uint16_t reserved_6;
    HardwareInfoData HardwareInfo; ///< out, with `Done`
    DRX40AXIS_typ* AxisLatch;
    uint8_t ExecuteLatch;
    uint8_t reserved_417[3];
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t reserved_423;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_GetHardwareInfo);

/// Shows type and length of a parameter, from the manager's tables: it needs no drive. An unknown parameter gives 29217.
struct MC_KQ_GetParIDInfo_typ
{
    static constexpr auto exported_name = "MC_KQ_GetParIDInfo";

    uint16_t ParID;      ///< in
    uint16_t ErrorID;    ///< out
    uint16_t DataType;   ///< out, with `Done`: one of `parameter_type_code`, or a `text_type`
    uint16_t DataLength; ///< out, with `Done`: bytes
    uint8_t ExecuteLatch;
    uint16_t ParIDLatch;
    uint8_t reserved_12[4];
    uint16_t ErrorNumber;
    uint8_t reserved_18[4];
    uint8_t State;
    uint8_t reserved_23;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_GetParIDInfo);

/// `Command` of `MC_KQ_NetworkInit`.
namespace network_command
{
inline constexpr int16_t start = ncSTART; ///< starts one drive, also one that runs, or all that don't
inline constexpr int16_t stop = ncSTOP;   ///< takes one drive out of the first start-up of the network
inline constexpr int16_t first_start = 2; ///< starts the whole network, unless that has been done
} // namespace network_command

/// Controls the start-up of the drive of a real axis, or with `all_axes()` that of the whole network. `Done` comes when
/// the start-up has ended; the axis is initialised by the library after that. A drive that is started again loses its
/// homing, unless it is emulated. While the block is Busy, another command or axis counts with the next edge; the same one does
/// nothing.
///
/// `start` leaves a drive that runs as it is, but its axes lose the connection for a moment and go to ErrorStop. So it gives
/// 29282 while an axis of that drive, or with `all_axes()` of any drive, moves, is coupled or under torque control, waits for an
/// event or runs a set-up function; virtual axes count, too. A drive that is away can always be started.
struct MC_KQ_NetworkInit_typ
{
    static constexpr auto exported_name = "MC_KQ_NetworkInit";

    DRX40AXIS_typ* Axis; ///< in
    int16_t Command;     ///< in, one of `network_command`
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t ExecuteLatch;
    uint8_t reserved_13[3];
    uint16_t ErrorNumber;
    int16_t CommandLatch;
    uint8_t State;
    uint8_t reserved_21;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_NetworkInit);

/// `Mode` of `MC_KQ_Simulation`. An emulated drive has only the first two.
namespace simulation_mode
{
inline constexpr uint16_t on = ncSWITCH_ON;
inline constexpr uint16_t off = ncSWITCH_OFF;
inline constexpr uint16_t read_model = ncREAD;  ///< from the drive into `simulation` of the axis structure
inline constexpr uint16_t write_model = ncINIT; ///< from the axis structure into the drive
inline constexpr uint16_t write_model_and_on = ncINIT_AND_SWITCH_ON;
inline constexpr uint16_t special_on = ncSIMULATION_SPECIAL;
} // namespace simulation_mode

/// Lets the drive of a real axis simulate its motor, or ends that. Except to read the model, the axis must be Disabled.
/// A simulation that the deployment asks for goes on whatever this block commands.
struct MC_KQ_Simulation_typ
{
    static constexpr auto exported_name = "MC_KQ_Simulation";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t Mode;       ///< in, one of `simulation_mode`
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t ExecuteLatch;
    uint8_t ListLockKey;
    uint8_t reserved_14[2];
    uint16_t ErrorNumber;
    uint8_t State;
    uint16_t ModeLatch;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_Simulation);
