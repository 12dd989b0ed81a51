/// Blocks that send the parameters of the axis structure to the drive, save them as a data object and load them, and
/// blocks that read and write single ones by their PLCopen number, in user units.
///
/// Unlike what is written by ParID, the library learns of all that these blocks send: limits and basis values hold for
/// the next move block. The reason for a failure stands in the axis's error list.
#pragma once

#include "motion_block.h"

#include "actions.h"

/// `Subject` of `MC_KQ_InitAxisSubjectPar`, each with what it needs. Without that the block ends with 29238, or 29235
/// on a virtual axis.
namespace axis_subject
{
inline constexpr uint16_t limits = ncLIMITS;         ///< no movement
inline constexpr uint16_t all = ncGLOBAL;            ///< controller off, no movement
inline constexpr uint16_t digital_inputs = ncDIG_IN; ///< real axis, controller off, no movement
inline constexpr uint16_t encoder = ncENCODER_IF;    ///< real axis, controller off, no movement
inline constexpr uint16_t controller = ncCONTROLLER; ///< real axis
inline constexpr uint16_t homing = ncHOMING;         ///< real axis that is not homing
inline constexpr uint16_t basis_move = ncBASIS_MOVE;
inline constexpr uint16_t trigger_stop = ncTRIGGER_STOP; ///< real axis
inline constexpr uint16_t stop = ncMOVE_STOP;            ///< controller off, no movement
} // namespace axis_subject

/// The values of `ParameterNumber`. Those marked "w" can be written too; those marked "real" do not exist on a virtual axis.
namespace plcopen_parameter
{
/// The last target, or where the axis has come to rest since. It stays while the axis runs at a speed or follows a master.
inline constexpr int16_t commanded_position = 1;
inline constexpr int16_t sw_limit_pos = 2;              ///< w, real
inline constexpr int16_t sw_limit_neg = 3;              ///< w, real
inline constexpr int16_t enable_limit_pos = 4;          ///< BOOL, real
inline constexpr int16_t enable_limit_neg = 5;          ///< BOOL, real
inline constexpr int16_t enable_pos_lag_monitoring = 6; ///< BOOL, real
inline constexpr int16_t max_position_lag = 7;          ///< w, real
inline constexpr int16_t max_velocity_system = 8;
inline constexpr int16_t max_velocity_appl = 9; ///< w, real; both directions, and 8 follows
inline constexpr int16_t actual_velocity = 10;
inline constexpr int16_t commanded_velocity = 11; ///< with the override
inline constexpr int16_t max_acceleration_system = 12;
inline constexpr int16_t max_acceleration_appl = 13; ///< w, real; both directions, and 12 follows
inline constexpr int16_t max_deceleration_system = 14;
inline constexpr int16_t max_deceleration_appl = 15; ///< w, real; both directions, and 14 follows
inline constexpr int16_t max_jerk = 16; ///< w, above 0; the drive gets a jolt time, from the present 13
inline constexpr int16_t velocity_override = 1000; ///< w, 0 to 20000; 10000 = 100 %
inline constexpr int16_t basis_speed_pos = 1001;   ///< w, and so are the next five
inline constexpr int16_t basis_speed_neg = 1002;
inline constexpr int16_t basis_acceleration_pos = 1003;
inline constexpr int16_t basis_deceleration_pos = 1004;
inline constexpr int16_t basis_acceleration_neg = 1005;
inline constexpr int16_t basis_deceleration_neg = 1006;
inline constexpr int16_t units_factor = 1007; ///< drive units per user unit
inline constexpr int16_t period = 1008;       ///< drive units
inline constexpr int16_t move_window = 1009;  ///< w, real; a target this near is taken the short way round
/// w, one of `receive_interpolation`: how the drive interpolates cyclic set positions.
inline constexpr int16_t position_interpolation = 1010;
inline constexpr int16_t other_interpolation = 1011; ///< w, the same for the other cyclic set values
/// w, one of `limit_set`: what stands in for a speed or a ramp of 0 at the inputs of a block.
inline constexpr int16_t stop_config_mode = 1012;
/// w, the stop configuration 0 to 3 that `MC_Stop` uses, or `no_stop_configuration`.
inline constexpr int16_t stop_mode = 1013;
/// w, bits of `software_limit_mode`; an axis with a period needs `pass`. With any bit the axis moves without homing.
inline constexpr int16_t sw_limit_mode = 1014;
/// real; it is read from the drive, once for each `Enable`.
inline constexpr int16_t max_acceleration_torque = 1015;
inline constexpr int16_t half_encoder_range = 1016;      ///< real
inline constexpr int16_t network_cycle_time = 1017;      ///< µs; not `Valid` until the drive is up
inline constexpr int16_t drive_cycle_time = 1018;        ///< µs, of the cyclic data; `Valid` as 1017
inline constexpr int16_t configured_units_factor = 1019; ///< as the deployment gives it
inline constexpr int16_t configured_period = 1020;       ///< as the deployment gives it, drive units
} // namespace plcopen_parameter

/// The values of `plcopen_parameter::stop_config_mode`.
namespace limit_set
{
inline constexpr uint8_t axis = 1;            ///< the limits of the axis; only on a real axis
inline constexpr uint8_t basis_movements = 2; ///< the values of its basis movements
inline constexpr uint8_t none = 255;          ///< an axis starts with this
} // namespace limit_set

/// With this value of `plcopen_parameter::stop_mode`, which an axis starts with, `MC_Stop` uses its `Deceleration`.
inline constexpr uint8_t no_stop_configuration = 255;

/// The bits of `plcopen_parameter::sw_limit_mode`: how the drive treats its software limits.
namespace software_limit_mode
{
inline constexpr uint8_t watch = 0;           ///< the axis keeps within them
inline constexpr uint8_t pass = 0x1;          ///< the axis moves past them
inline constexpr uint8_t stay_at_limit = 0x2; ///< a coupled axis stays at a limit
} // namespace software_limit_mode

/// Sends all parameters of the axis structure to the drive. A real axis must be Disabled, a virtual one stand still.
struct MC_KQ_InitAxisPar_typ
{
    static constexpr auto exported_name = "MC_KQ_InitAxisPar";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t State;
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    uint32_t reserved_16[2];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
};
MOTION_BLOCK(MC_KQ_InitAxisPar);

/// Sends one group of parameters of the axis structure to the drive.
struct MC_KQ_InitAxisSubjectPar_typ
{
    static constexpr auto exported_name = "MC_KQ_InitAxisSubjectPar";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t Subject;    ///< in, one of `axis_subject`
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint16_t SubjectLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t ListLockKey;
    uint32_t reserved_20[3];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
};
MOTION_BLOCK(MC_KQ_InitAxisSubjectPar);

/// Saves the parameters of the axis structure as a data object. Waits until the axis's drive is up.
struct MC_KQ_SaveAxisPar_typ
{
    static constexpr auto exported_name = "MC_KQ_SaveAxisPar";

    DRX40AXIS_typ* Axis;      ///< in
    char DataObjectName[13];  ///< in
    uint16_t ErrorID;         ///< out
    uint32_t DataObjectIdent; ///< out, 0 unless `Done` is set
    DRX40AXIS_typ* AxisLatch;
    char NameLatch[13];
    uint8_t State;
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    uint32_t reserved_48[2];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
};
MOTION_BLOCK(MC_KQ_SaveAxisPar);

/// Loads parameters from a data object into the axis structure. The drive gets them only from `MC_KQ_InitAxisPar`.
struct MC_KQ_LoadAxisPar_typ
{
    static constexpr auto exported_name = "MC_KQ_LoadAxisPar";

    DRX40AXIS_typ* Axis;     ///< in
    char DataObjectName[13]; ///< in
    uint16_t ErrorID;        ///< out
    DRX40AXIS_typ* AxisLatch;
    char NameLatch[13];
    uint8_t State;
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    uint32_t reserved_44[2];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
};
MOTION_BLOCK(MC_KQ_LoadAxisPar);

/// Shows a parameter as the library knows it. The number may change while the block is enabled.
struct MC_ReadParameter_typ
{
    static constexpr auto exported_name = "MC_ReadParameter";

    DRX40AXIS_typ* Axis;     ///< in
    int16_t ParameterNumber; ///< in, one of `plcopen_parameter`
    uint16_t ErrorID;        ///< out
    float Value;             ///< out, 0 unless `Valid` is set
    DRX40AXIS_typ* AxisLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t ListLockKey;
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
    bool EnableFell;
};
MOTION_BLOCK(MC_ReadParameter);

/// Shows one of the three BOOL parameters of a real axis.
struct MC_ReadBoolParameter_typ
{
    static constexpr auto exported_name = "MC_ReadBoolParameter";

    DRX40AXIS_typ* Axis;     ///< in
    int16_t ParameterNumber; ///< in, one of `plcopen_parameter`
    uint16_t ErrorID;        ///< out
    DRX40AXIS_typ* AxisLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
    bool Value;  ///< out
    uint8_t reserved_20;
};
MOTION_BLOCK(MC_ReadBoolParameter);

/// Writes a parameter to the drive, and then into the axis structure. Needs an axis whose drive is up. A value that the
/// drive refuses ends with 29219 and changes nothing. So do limits of position, speed, acceleration and jerk (2, 3, 9, 13, 15 and
/// 16) while the axis moves or is coupled. Parameters 1010 to 1014 do not outlast a restart of the drive.
struct MC_WriteParameter_typ
{
    static constexpr auto exported_name = "MC_WriteParameter";

    DRX40AXIS_typ* Axis;     ///< in
    int16_t ParameterNumber; ///< in, one of `plcopen_parameter`
    float Value;             ///< in
    uint16_t ErrorID;        ///< out
    DRX40AXIS_typ* AxisLatch;
    int16_t NumberLatch;
    float ValueLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t ListLockKey;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    uint8_t reserved_37[2];
};
MOTION_BLOCK(MC_WriteParameter);

/// No BOOL parameter can be written: the block always ends with 29204, which it does not enter into the axis's error list.
struct MC_WriteBoolParameter_typ
{
    static constexpr auto exported_name = "MC_WriteBoolParameter";

    DRX40AXIS_typ* Axis;     ///< in
    int16_t ParameterNumber; ///< in
    uint16_t ErrorID;        ///< out
    DRX40AXIS_typ* AxisLatch;
    uint16_t reserved_12;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Execute; ///< in
    bool Value;   ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_WriteBoolParameter);
