/// Starts, stops and saves the set-up functions of a drive, in which it moves or excites its motor, measures and computes
/// parameters; and two small blocks that configure the drive's checks and inputs.
///
/// The six set-up blocks need a real axis on a real drive that is Disabled. While a function runs the axis shows Homing, and
/// whatever writes parameters waits. The function goes on when `Execute` falls: only `setup_command::stop` ends it, from any
/// instance, and the one that started it then shows `CommandAborted`. A function that fails gives 29299, and a start while
/// another one runs gives that or 29238. A new edge for `setup_command::start` does nothing while the block's own function runs.
///
/// Members marked "bits of a REAL" are UDINTs that hold a REAL unconverted: fill and read them with `std::bit_cast`.
#pragma once

#include "motion_block.h"

#include "actions.h"

/// `Command` of the set-up blocks.
namespace setup_command
{
inline constexpr uint16_t start = ncSTART;
inline constexpr uint16_t stop = ncSTOP;
inline constexpr uint16_t save = ncSAVE; ///< writes the results into the data object that the parameters name
/// Only `MC_KQ_SetupController` takes this one: it ends a function that runs with the controller on.
inline constexpr uint16_t stop_controller_function = ncCONTROLLER_SETUP_STOP;
} // namespace setup_command

/// Modes of `MC_KQ_SetupController` from the first to the last of these start in any axis state and leave it alone. The
/// block is `Done` when the drive has begun; the function runs until it is stopped.
inline constexpr uint16_t first_mode_with_controller_on = 36;
inline constexpr uint16_t last_mode_with_controller_on = 38;

/// A data object's name has at most 10 characters.
using SetupObjectName = char[13];

/// What a set-up block keeps between its calls.
template <class Parameters>
struct SetupMemory
{
    DRX40AXIS_typ* AxisLatch;
    uint8_t ExecuteLatch;
    uint8_t State;
    uint8_t SetupLockKey;
    uint8_t Token;
    uint16_t ErrorNumber;
    uint16_t CommandLatch;
    Parameters ParametersLatch;
};

/// The settings of `MC_KQ_SetupController`.
struct SetupControllerParameters
{
    SetupObjectName DataObjectName; ///< for `setup_command::save`
    uint8_t reserved_13[59];
    uint16_t Mode;              ///< not 0; the drive gives its meaning
    uint8_t Option0;            ///< 0 or 1
    uint8_t Option1;            ///< 0 or 1; 1 holds the override at 100 %
    uint32_t MaxCurrentPercent; ///< bits of a REAL
    uint32_t MaxSpeedPercent;   ///< bits of a REAL
    uint32_t MaxDistance;       ///< drive units
    uint32_t MaxLagError;       ///< bits of a REAL
    uint32_t GainPercent;       ///< bits of a REAL
    uint32_t SignalOrder;
    uint32_t MaxGain;      ///< bits of a REAL
    uint32_t Acceleration; ///< bits of a REAL
    uint16_t SignalType;
    uint32_t StartFrequency; ///< bits of a REAL
    uint32_t StopFrequency;  ///< bits of a REAL
    uint32_t SignalDuration; ///< bits of a REAL
};

/// Tunes the controllers of the drive.
struct MC_KQ_SetupController_typ
{
    static constexpr auto exported_name = "MC_KQ_SetupController";

    DRX40AXIS_typ* Axis;                  ///< in
    uint16_t Command;                     ///< in, one of `setup_command`
    SetupControllerParameters Parameters; ///< in
    uint16_t ErrorID;                     ///< out
    uint32_t SetupResult;                 ///< out, always 0
    uint32_t DataObjectIdent;             ///< out, after a save
    SetupMemory<SetupControllerParameters> Internal;
    uint8_t reserved_280[16];
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
};
MOTION_BLOCK(MC_KQ_SetupController);

/// The settings of `MC_KQ_SetupInductionMotor`: the motor's rating plate, and what else is known of it.
struct SetupInductionMotorParameters
{
    SetupObjectName DataObjectName; ///< for `setup_command::save`
    uint8_t reserved_13[59];
    uint16_t Mode; ///< not 0; the drive gives its meaning
    float RatedVoltage;
    float RatedCurrent;
    float RatedSpeed;
    float RatedFrequency;
    float PowerFactor;
    float OverloadTripTime;
    uint8_t Phase; ///< from here on, 0 leaves the value to the drive
    uint8_t PolePairs;
    float VoltageConstant;
    float MaxSpeed;
    float StallTorque;
    float RatedTorque;
    float PeakTorque;
    float TorqueConstant;
    float StallCurrent;
    float PeakCurrent;
    float MagnetizingCurrent;
    float LineCrossSection;
    uint32_t InverterGain;     ///< bits of a REAL
    uint32_t InverterExponent; ///< bits of a REAL
};

/// Identifies an induction motor from the data of its rating plate.
struct MC_KQ_SetupInductionMotor_typ
{
    static constexpr auto exported_name = "MC_KQ_SetupInductionMotor";

    DRX40AXIS_typ* Axis;                      ///< in
    uint16_t Command;                         ///< in, one of `setup_command`
    SetupInductionMotorParameters Parameters; ///< in
    uint16_t ErrorID;                         ///< out
    uint32_t SetupResult;                     ///< out, bits of a REAL: the quality reached
    uint32_t DataObjectIdent;                 ///< out, after a save
    SetupMemory<SetupInductionMotorParameters> Internal;
    uint8_t reserved_336[16];
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
};
MOTION_BLOCK(MC_KQ_SetupInductionMotor);

/// The settings of `MC_KQ_SetupSynchronMotor`: the motor's rating plate, and what else is known of it.
struct SetupSynchronMotorParameters
{
    SetupObjectName DataObjectName; ///< for `setup_command::save`
    uint8_t reserved_13[59];
    uint16_t Mode;         ///< not 0; the drive gives its meaning
    uint32_t RatedVoltage; ///< bits of a REAL
    uint32_t RatedCurrent; ///< bits of a REAL
    uint32_t RatedSpeed;   ///< bits of a REAL
    uint32_t RatedTorque;  ///< bits of a REAL
    uint8_t PolePairs;
    uint32_t PeakCurrent;      ///< bits of a REAL
    uint32_t PeakTorque;       ///< bits of a REAL
    uint32_t OverloadTripTime; ///< bits of a REAL
    uint8_t Phase;             ///< from here on, 0 leaves the value to the drive
    uint32_t VoltageConstant;  ///< bits of a REAL
    uint32_t MaxSpeed;         ///< bits of a REAL
    uint32_t StallTorque;      ///< bits of a REAL
    uint32_t TorqueConstant;   ///< bits of a REAL
    uint32_t StallCurrent;     ///< bits of a REAL
    uint32_t LineCrossSection; ///< bits of a REAL
    uint32_t InverterGain;     ///< bits of a REAL
    uint32_t InverterExponent; ///< bits of a REAL
};

/// Identifies a synchronous motor from the data of its rating plate.
struct MC_KQ_SetupSynchronMotor_typ
{
    static constexpr auto exported_name = "MC_KQ_SetupSynchronMotor";

    DRX40AXIS_typ* Axis;                     ///< in
    uint16_t Command;                        ///< in, one of `setup_command`
    SetupSynchronMotorParameters Parameters; ///< in
    uint16_t ErrorID;                        ///< out
    uint32_t SetupResult;                    ///< out, bits of a REAL: the quality reached
    uint32_t DataObjectIdent;                ///< out, after a save
    SetupMemory<SetupSynchronMotorParameters> Internal;
    uint8_t reserved_320[16];
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
};
MOTION_BLOCK(MC_KQ_SetupSynchronMotor);

/// The settings of `MC_KQ_SetupMotorPhasing`.
struct SetupMotorPhasingParameters
{
    SetupObjectName DataObjectName; ///< for `setup_command::save`
    uint8_t reserved_13[59];
    uint16_t Mode;    ///< not 0; the drive gives its meaning
    uint32_t Current; ///< bits of a REAL
    uint32_t Time;    ///< bits of a REAL
};

/// Finds the commutation offset and the pole pairs of a motor.
struct MC_KQ_SetupMotorPhasing_typ
{
    static constexpr auto exported_name = "MC_KQ_SetupMotorPhasing";

    DRX40AXIS_typ* Axis;                    ///< in
    uint16_t Command;                       ///< in, one of `setup_command`
    SetupMotorPhasingParameters Parameters; ///< in
    uint16_t ErrorID;                       ///< out
    uint32_t SetupResult;                   ///< out, always 0
    uint32_t DataObjectIdent;               ///< out, after a save
    uint8_t PhasingResultByte;              ///< out, the pole pairs
    uint32_t PhasingResult;                 ///< out, bits of a REAL: the commutation offset
    SetupMemory<SetupMotorPhasingParameters> Internal;
    uint8_t reserved_208[36];
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
};
MOTION_BLOCK(MC_KQ_SetupMotorPhasing);

/// The settings of `MC_KQ_SetupIsqRipple`.
struct SetupIsqRippleParameters
{
    SetupObjectName DataObjectName; ///< for `setup_command::save`
    uint8_t reserved_13[59];
    uint16_t Mode; ///< not 0; the drive gives its meaning
    uint8_t ReferenceSystem;
    uint32_t PositionOffset; ///< bits of a REAL
    uint32_t Speed;          ///< bits of a REAL
};

/// Measures the torque ripple of a motor for its compensation.
struct MC_KQ_SetupIsqRipple_typ
{
    static constexpr auto exported_name = "MC_KQ_SetupIsqRipple";

    DRX40AXIS_typ* Axis;                 ///< in
    uint16_t Command;                    ///< in, one of `setup_command`
    SetupIsqRippleParameters Parameters; ///< in
    uint16_t ErrorID;                    ///< out
    uint32_t SetupResult;                ///< out, bits of a REAL: the quality reached
    uint32_t DataObjectIdent;            ///< out, after a save
    SetupMemory<SetupIsqRippleParameters> Internal;
    uint8_t reserved_200[12];
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
};
MOTION_BLOCK(MC_KQ_SetupIsqRipple);

/// What `MC_KQ_SetupFromParTabObj` keeps of its inputs.
struct SetupTableParameters
{
    SetupObjectName DataObjectName;
};

/// Writes the parameter table in a data object to the drive, and starts the set-up function that it describes.
struct MC_KQ_SetupFromParTabObj_typ
{
    static constexpr auto exported_name = "MC_KQ_SetupFromParTabObj";

    DRX40AXIS_typ* Axis;            ///< in
    uint16_t Command;               ///< in, one of `setup_command`
    SetupObjectName DataObjectName; ///< in
    uint16_t ErrorID;               ///< out
    uint32_t SetupResult;           ///< out, always 0
    uint32_t DataObjectIdent;       ///< out, after a save
    SetupMemory<SetupTableParameters> Internal;
    uint8_t reserved_60[12];
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
};
MOTION_BLOCK(MC_KQ_SetupFromParTabObj);

/// The tests that `MC_KQ_ConfigPowerStageCheck` chooses. Switch n is bit n of the drive's parameter "Motor: Test mode".
struct PowerStageCheckConfig
{
    bool Switch[10];
};

/// Chooses the tests that a real drive makes of its power stage. It needs a real axis that is Disabled.
struct MC_KQ_ConfigPowerStageCheck_typ
{
    static constexpr auto exported_name = "MC_KQ_ConfigPowerStageCheck";

    DRX40AXIS_typ* Axis;               ///< in
    PowerStageCheckConfig CheckConfig; ///< in
    uint16_t ErrorID;                  ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t ExecuteLatch;
    uint8_t reserved_21[13];
    uint16_t ErrorNumber;
    uint32_t TestMode;
    uint8_t State;
    uint8_t ListLockKey;
    uint8_t reserved_42[2];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_ConfigPowerStageCheck);

/// Forces the digital inputs of a real axis: once at the start, and then at each change. Only inputs whose setting has
/// `input_setting::force_allowed` follow. They stay as they were forced when `Enable` falls.
struct MC_KQ_SetHardwareInputs_typ
{
    static constexpr auto exported_name = "MC_KQ_SetHardwareInputs";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t reserved_12[4];
    uint16_t ErrorNumber;
    bool EnableFell;
    uint8_t Forced;
    uint8_t State;
    uint8_t ListLockKey;
    uint8_t reserved_22[6];
    bool Enable;          ///< in
    bool ReferenceSwitch; ///< in
    bool PosHWLimit;      ///< in
    bool NegHWLimit;      ///< in
    bool Trigger1;        ///< in
    bool Trigger2;        ///< in
    bool Valid;           ///< out
    bool Busy;            ///< out
    bool Error;           ///< out
    bool UpdateDone;      ///< out, for one call when the drive has taken the inputs
};
MOTION_BLOCK(MC_KQ_SetHardwareInputs);
