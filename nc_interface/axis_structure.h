#pragma once

// The structure of an axis or virtual axis: a variable of the user program, or the manager's own copy.
// P<n> is the drive parameter that a field is written to or read from; du = drive units. Status fields change in
// the NC cycle while the user program reads them: single words are consistent, groups are not.
// While the drive is away, network.initialised is 0, and they keep what it has told last: a speed, too.

#include "error_records.h"
#include "requests.h"
#include "user_structure.h"

#include <cstdint>

/// The bits of axis_digital_inputs.setting.
namespace input_setting
{
inline constexpr uint16_t active_level = 0x1;    ///< P186
inline constexpr uint16_t quickstop = 0x2;       ///< P583
inline constexpr uint16_t force_allowed = 0x120; ///< P184, only when both bits are set
} // namespace input_setting

/// The values of axis_controller.mode.
namespace controller_mode
{
inline constexpr uint8_t position = 1; ///< start value
inline constexpr uint8_t u_f = 7;
} // namespace controller_mode

/// The drive's homing methods: the values of axis_homing.mode (P156).
namespace homing_mode
{
inline constexpr uint8_t direct = 0;           ///< at once, or at the next reference pulse
inline constexpr uint8_t reference_switch = 1; ///< at the edge of one side
inline constexpr uint8_t any_edge = 2;         ///< at either edge of the reference switch
inline constexpr uint8_t end_switch = 4;
inline constexpr uint8_t absolute_encoder = 5; ///< the position is an offset to that of the encoder
inline constexpr uint8_t distance_coded = 7;
inline constexpr uint8_t restore_position = 9;
inline constexpr uint8_t block = 10;
inline constexpr uint8_t absolute_encoder_in_range = 133; ///< brings the position between the software ends
inline constexpr uint8_t distance_coded_in_range = 135;
inline constexpr uint8_t abort = 255; ///< only encoder 2
} // namespace homing_mode

/// Values of axis_movement that are neither a subject nor an action.
namespace movement
{
inline constexpr uint16_t none = 0;
inline constexpr uint16_t other_cause = 1;        ///< subject: the axis moves without a command of its own
inline constexpr uint16_t stopped_by_event = 136; ///< detail
} // namespace movement

/// The set-up functions, as axis_setup.kind names them; ncSETUP + kind is the subject.
namespace setup_kind
{
inline constexpr uint16_t table = 1;
inline constexpr uint16_t movement = 3;
inline constexpr uint16_t controller = 105;
inline constexpr uint16_t induction_motor = 141;
inline constexpr uint16_t synchronous_motor = 142;
inline constexpr uint16_t phasing = 143;
inline constexpr uint16_t torque_ripple = 144;
} // namespace setup_kind

/// The bits of axis_network.startup_settings.
namespace startup_setting
{
inline constexpr uint16_t basis = 0x1;
inline constexpr uint16_t automatic = 0x2;
inline constexpr uint16_t from_manager = 64; ///< origin of the settings; neither bit = default
inline constexpr uint16_t from_axis = 128;
} // namespace startup_setting

/// The values of DRX40AXIS_typ.plcopen_state, and of the high byte of the library's axis state.
namespace plcopen_state
{
inline constexpr uint8_t disabled = 1;
inline constexpr uint8_t standstill = 2;
inline constexpr uint8_t homing = 3;
inline constexpr uint8_t error_stop = 4;
inline constexpr uint8_t stopping = 5;
inline constexpr uint8_t discrete_motion = 6;
inline constexpr uint8_t continuous_motion = 7;
inline constexpr uint8_t synchronized_motion = 8;
inline constexpr uint8_t other_motion = 9; ///< without the library only
inline constexpr uint8_t error = 10;       ///< without the library only
} // namespace plcopen_state

/// One of the three filters of the current set value; filter n uses the parameters given + n.
struct nc_current_filter
{
    uint16_t type; ///< P1030 + n; 0 = off
    uint16_t reserved_2;
    float a0;           ///< P1033 + n
    float a1;           ///< P1036 + n
    float b0;           ///< P1039 + n
    float b1;           ///< P1042 + n
    float b2;           ///< P1045 + n
    uint16_t c0_par_id; ///< P824 + n
    uint16_t c1_par_id; ///< P827 + n
};
static_assert(sizeof(nc_current_filter) == 28);

/// How an axis stops, and what becomes of the controller.
struct nc_stop_config
{
    uint8_t ramp;             ///< P174 / P625; starts as 20, virtual axis 10
    uint8_t controller_after; ///< P175: 1 = the controller stays on; starts as 1, virtual axis 0
    uint8_t reserved_2[2];
};
static_assert(sizeof(nc_stop_config) == 4);

/// Simulation model of the drive (ncSIMULATION).
struct axis_simulation
{
    uint8_t init_done; ///< the model was sent or read back
    uint8_t reserved_93;
    uint8_t on;   ///< drive simulates its motor; a virtual axis shows what was commanded
    uint8_t mode; ///< set in the deployment: 0 off, 1 standard, 2 complete
    uint8_t reserved_96[4];
    uint16_t model;            ///< P660: 0 none; 2, 4 second mass; 3, 4 gearbox
    uint16_t additive_load;    ///< P664
    float inertia1;            ///< P661
    float static_friction1;    ///< P662
    float viscous_friction1;   ///< P663
    float inertia2;            ///< P1492
    float static_friction2;    ///< P1493
    float viscous_friction2;   ///< P1494
    float stiffness;           ///< P1495
    float damping;             ///< P1496
    uint8_t gearbox_direction; ///< P1621
    uint8_t reserved_137[3];
    uint32_t gearbox_input_revs;  ///< P1619
    uint32_t gearbox_output_revs; ///< P1620
};
static_assert(sizeof(axis_simulation) == 56);

/// Save and load of the axis parameters as a data module (ncGLOBAL).
struct axis_par_module
{
    uint8_t done;  ///< 1 after success
    uint8_t error; ///< 1 after a failure
    uint8_t reserved_154[2];
    uint32_t ident; ///< ident of the data module that was written
    uint8_t reserved_160[12];
};
static_assert(sizeof(axis_par_module) == 20);

/// Network state of the axis's drive.
struct axis_network
{
    uint8_t initialised; ///< 1 only while the drive is in cyclic operation; the library's "network ready"
    uint8_t phase;       ///< phase of the network start-up; not 0 while it runs
    uint8_t ready;       ///< copy of the node's ready byte (real axes only)
    uint8_t os_started;  ///< the drive (re)started; acknowledged with ncNC_SYS_RESTART
    uint16_t startup_settings; ///< see startup_setting
    uint16_t startup_step;     ///< 0 to 900; in cyclic operation the enable byte of the network cycle
};
static_assert(sizeof(axis_network) == 8);

/// Digital inputs, everywhere in this order: reference, positive limit, negative limit, trigger 1, trigger 2.
struct axis_digital_inputs
{
    uint8_t init_done; ///< parameters are in the drive (ncDIG_IN)
    uint8_t reserved_325[3];
    uint8_t reference_switch; ///< 1 = active
    uint8_t positive_limit;   ///< 1 = active
    uint8_t negative_limit;   ///< 1 = active
    uint8_t trigger1;         ///< 1 = active
    uint8_t trigger2;         ///< 1 = active
    uint8_t enable;           ///< 1 = active
    uint8_t reserved_334[2];
    uint16_t setting[5]; ///< one for each input, bits of input_setting
    uint8_t reserved_346[2];
    uint8_t force[5]; ///< 1 = input forced on (P185)
    uint8_t reserved_353[3];
};
static_assert(sizeof(axis_digital_inputs) == 32);

/// Encoder scaling.
struct axis_encoder
{
    uint8_t init_done; ///< parameters are in the drive (ncENCODER_IF)
    uint8_t reserved_357[3];
    uint8_t count_direction; ///< P672: 255 = inverted
    uint8_t reserved_361[3];
    uint32_t units_per_load_revs;       ///< P673, >= 1
    uint32_t encoder_revs_per_load_rev; ///< P674, >= 1
};
static_assert(sizeof(axis_encoder) == 16);

/// Limits of the axis.
struct axis_limits
{
    uint8_t init_done; ///< parameters are in the drive (ncLIMITS)
    uint8_t reserved_373[3];
    float speed_pos;        ///< P119, maximum speed in positive direction, du/s
    float speed_neg;        ///< P120, maximum speed in negative direction, du/s
    float accel_pos;        ///< P121, maximum acceleration in positive direction, du/s²
    float decel_pos;        ///< P122, maximum deceleration in positive direction, du/s²
    float accel_neg;        ///< P123, maximum acceleration in negative direction, du/s²
    float decel_neg;        ///< P124, maximum deceleration in negative direction, du/s²
    float jolt_time;        ///< P125 / P415, s; also the result of the set-up by a movement
    float in_position_time; ///< P150, s
    int32_t sw_end_pos; ///< P126, positive software end position, du; the start-up may clamp it to 8388607
    int32_t sw_end_neg; ///< P127, negative software end position, du; clamped to -8388608
    uint8_t reserved_416[4];
    float lag_warning; ///< P99, lag error that gives a warning, du
    /// P98, lag error that stops the axis, du. Until then an emulated drive may run its motor at `pos_gain` times this, also
    /// beyond the speed limits.
    float lag_stop;
    /// P635, du/s²: a slave that its master would accelerate by more is stopped. A master whose motor fails jumps back by
    /// its lag error in one cycle, so give this a value that the slave can do.
    float stop_accel;
    float speed_error_stop;    ///< P1150, speed error that stops the axis
    uint32_t speed_error_mode; ///< P1163
};
static_assert(sizeof(axis_limits) == 68);

/// Controller parameters and state; autotuning writes its results back here.
struct axis_controller
{
    uint8_t init_done; ///< parameters are in the drive (ncCONTROLLER)
    uint8_t ready;     ///< the drive is ready to switch on; starts as 1 on a virtual axis
    uint8_t on;        ///< the controller is on; a virtual axis shows what was commanded, also by the library
    uint8_t mode;      ///< P328, see controller_mode
    float pos_gain;    ///< P100, 1/s
    float pos_integral_time;    ///< P101, s
    float prediction_time;      ///< P102, s
    float total_delay_time;     ///< P103, s
    float pos_max_proportional; ///< P104
    float pos_max_integral;     ///< P105
    float speed_gain;           ///< P253; narrows the torque window
    float speed_integral_time;  ///< P255, s
    float speed_filter_time;    ///< P283, s
    nc_current_filter current_filter[3];
    uint8_t uf_type;        ///< P653; U/f values go out only in controller_mode::u_f
    uint8_t uf_auto_config; ///< P654; 0 = the next three are sent
    uint8_t reserved_566[2];
    float uf_boost_voltage;     ///< P655
    float uf_rated_voltage;     ///< P656
    float uf_rated_frequency;   ///< P657
    float uf_slip_compensation; ///< P957
    uint16_t ff_mode;           ///< P1393
    uint8_t reserved_586[2];
    float ff_load_torque;         ///< P746
    float ff_torque_pos;          ///< P87
    float ff_torque_neg;          ///< P89
    float ff_speed_torque_factor; ///< P24
    float ff_inertia;             ///< P301
    float ff_accel_filter_time;   ///< P747, s
    uint16_t model_feedback_mode; ///< P1630
    uint8_t reserved_614[2];
    float model_speed_mixing; ///< P1628
    float model_speed_gain;   ///< P1585
    float model_inertia1;     ///< P1600
    float model_friction1;    ///< P1626
    float model_inertia2;     ///< P1601
    float model_friction2;    ///< P1627
    float model_stiffness;    ///< P1602
    float model_damping;      ///< P1603
};
static_assert(sizeof(axis_controller) == 208);

/// The running movement.
struct axis_movement
{
    /// 0 = none, movement::other_cause, ncHOMING, ncBASIS_MOVE, ncMOVE_STOP, or ncSETUP for a movement list.
    uint16_t subject;
    /// Kind of movement: ncREL_MOVE to ncPOS_MOVE (+ 0x2000, 0x3083, 0x3084), ncHALT, ncSTOP, or
    /// movement::stopped_by_event.
    uint16_t detail;
};
static_assert(sizeof(axis_movement) == 4);

/// Stop configurations and ramps.
struct axis_stop
{
    uint8_t init_done; ///< parameters are in the drive (ncMOVE_STOP)
    uint8_t reserved_653[3];
    uint8_t config_index; ///< 0 to 3, for the next stop
    uint8_t reserved_657[3];
    nc_stop_config config[4];
    uint8_t quickstop_ramp; ///< P1193: 20 or 22
    uint8_t reserved_677[3];
    float quickstop_jolt_time; ///< P1618, s
    uint8_t drive_error_ramp;  ///< P197: 20 or 50
    uint8_t reserved_685[3];
};
static_assert(sizeof(axis_stop) == 36);

/// Homing parameters and results.
struct axis_homing
{
    uint8_t init_done; ///< parameters are in the drive (ncHOMING)
    uint8_t reserved_689[3];
    uint8_t homed; ///< the home position is valid; set after both results were read
    uint8_t reserved_693[3];
    float ref_pulse_distance; ///< result, P151: distance to the reference pulse
    int32_t offset;           ///< result, P172, du
    int32_t position;         ///< home position, du; goes out with the start command (P167, P577)
    float search_speed;       ///< P153, speed while searching the switch, du/s
    float trigger_speed;      ///< P154, speed while searching the trigger, du/s
    float accel;              ///< P155, du/s²
    uint8_t mode;             ///< P156, code of the homing method
    uint8_t mode_flag[5];     ///< 1 = bit i of P157; [3] = home at the reference pulse
    uint8_t reserved_726[2];
    float ref_pulse_block_distance; ///< P158
    float torque_limit;             ///< P1189
    float block_lag_error;          ///< P1188
    float lag_stop;                 ///< P1182
};
static_assert(sizeof(axis_homing) == 56);

/// Parameters and state of basis movements (P161 to P166, virtual axis P404 to P409).
struct axis_basis_move
{
    uint8_t init_done; ///< parameters are in the drive (ncBASIS_MOVE)
    uint8_t reserved_745[3];
    uint8_t target_reached; ///< the last movement reached its target
    uint8_t reserved_749[3];
    uint16_t speed_override; ///< 10000 = 100 %, at most 20000; starts as 10000
    uint16_t accel_override; ///< 10000 = 100 %, at most 20000; starts as 10000
    int32_t target;          ///< distance (ncREL_MOVE) or position (ncABS_MOVE), du
    float speed_pos;         ///< speed in positive direction, du/s
    float speed_neg;         ///< speed in negative direction, du/s
    float accel_pos;         ///< acceleration in positive direction, du/s²
    float decel_pos;         ///< deceleration in positive direction, du/s²
    float accel_neg;         ///< acceleration in negative direction, du/s²
    float decel_neg;         ///< deceleration in negative direction, du/s²
};
static_assert(sizeof(axis_basis_move) == 40);

/// The stop after a trigger, an option of a basis movement (P416).
struct axis_trigger_stop
{
    uint8_t init_done; ///< parameters are in the drive (ncTRIGGER_STOP); cleared when the command is accepted
    uint8_t event;     ///< P418, trigger event
    uint8_t reserved_786[2];
    int32_t remaining_distance; ///< P417, du
    uint8_t reserved_792[12];
};
static_assert(sizeof(axis_trigger_stop) == 20);

/// State common to all set-up functions (ncSETUP + kind).
struct axis_setup
{
    uint8_t active;   ///< a set-up function runs
    uint8_t accepted; ///< the drive took the parameters
    uint16_t kind;    ///< 0 none, see setup_kind; ncSTOP while stopping
    uint32_t ident;   ///< data module written by ncSAVE
    uint8_t done;     ///< 1 after success of the table or of ncSAVE
    uint8_t error;    ///< 1 after a failure of either
    uint8_t reserved_814[2];
    char name[12]; ///< data module, at most 11 characters
};
static_assert(sizeof(axis_setup) == 24);

/// Identification of an induction motor.
struct axis_setup_induction
{
    /// The mode while the function runs, ncSTOP when it is asked to stop, else 0. All set-up functions have this field.
    uint16_t running_mode;
    uint8_t done;  ///< 1 after success
    uint8_t error; ///< 1 after a failure
    float quality; ///< P998, 0 = failed
    uint16_t mode; ///< P1125
    uint8_t reserved_838[2];
    float rated_voltage;      ///< P977
    float rated_current;      ///< P986
    float rated_speed;        ///< P979
    float rated_frequency;    ///< P990
    float power_factor;       ///< P989
    float overload_trip_time; ///< P1283
    uint8_t pole_pairs;       ///< P976; from here on sent only when not 0
    uint8_t phase;            ///< P991
    uint8_t reserved_866[2];
    float voltage_constant;    ///< P978
    float max_speed;           ///< P980
    float stall_torque;        ///< P981
    float rated_torque;        ///< P982
    float peak_torque;         ///< P983
    float torque_constant;     ///< P984
    float stall_current;       ///< P985
    float peak_current;        ///< P987
    float magnetizing_current; ///< P988
    float line_cross_section;  ///< P974
    float inverter_gain;       ///< P992
    float inverter_exponent;   ///< P993
};
static_assert(sizeof(axis_setup_induction) == 88);

/// Identification of a synchronous motor.
struct axis_setup_synchronous
{
    uint16_t running_mode; ///< as in axis_setup_induction
    uint8_t done;          ///< 1 after success
    uint8_t error;         ///< 1 after a failure
    float quality;         ///< P998, 0 = failed
    uint16_t mode;         ///< P1125
    uint8_t pole_pairs;    ///< P976
    uint8_t reserved_927;
    float rated_voltage;      ///< P977
    float rated_current;      ///< P986
    float rated_speed;        ///< P979
    float rated_torque;       ///< P982
    float peak_torque;        ///< P983
    float peak_current;       ///< P987
    float overload_trip_time; ///< P1283
    uint8_t phase;            ///< P991; from here on sent only when not 0
    uint8_t reserved_957[3];
    float voltage_constant;   ///< P978
    float max_speed;          ///< P980
    float stall_torque;       ///< P981
    float torque_constant;    ///< P984
    float stall_current;      ///< P985
    float line_cross_section; ///< P974
    float inverter_gain;      ///< P992
    float inverter_exponent;  ///< P993
};
static_assert(sizeof(axis_setup_synchronous) == 76);

/// Motor phasing.
struct axis_setup_phasing
{
    uint16_t running_mode;    ///< as in axis_setup_induction
    uint8_t done;             ///< 1 after success
    uint8_t error;            ///< 1 after a failure
    float commutation_offset; ///< result, P63
    uint8_t pole_pairs;       ///< result, P47
    uint8_t reserved_1001[3];
    uint16_t mode; ///< starts as 34 (axes)
    uint8_t reserved_1006[2];
    float current; ///< P275
    float time;    ///< P874, s
};
static_assert(sizeof(axis_setup_phasing) == 24);

/// Autotuning of the controller.
struct axis_setup_controller
{
    /// As in axis_setup_induction; both bits of 0x24 (modes 36 to 38): runs with the controller on, ended
    /// by ncCONTROLLER_SETUP_STOP.
    uint16_t running_mode;
    uint8_t done;              ///< 1 after success
    uint8_t error;             ///< 1 after a failure
    uint16_t mode;             ///< P1125
    uint8_t option0;           ///< 1 = bit 0 of P1111
    uint8_t option1;           ///< 1 = bit 1; also forces override 100 %
    float max_current_percent; ///< P1101; starts as 25.0
    float max_speed_percent;   ///< P1102; starts as 50.0
    uint32_t max_distance;     ///< P1103, du
    float max_lag_error;       ///< P1104, du; starts as 2000.0
    float gain_percent;        ///< P1112
    uint32_t signal_order;     ///< P1110
    float max_gain;            ///< P1119
    float accel;               ///< P1120, du/s²
    uint16_t signal_type;      ///< P1124
    uint8_t reserved_1058[2];
    float start_frequency; ///< P1121, Hz
    float stop_frequency;  ///< P1122, Hz
    float signal_duration; ///< P1123, s
};
static_assert(sizeof(axis_setup_controller) == 56);

/// Compensation of the torque ripple.
struct axis_setup_ripple
{
    uint16_t running_mode; ///< as in axis_setup_induction
    uint8_t done;          ///< 1 after success
    uint8_t error;         ///< 1 after a failure
    float quality;         ///< P998, 0 = failed
    uint16_t mode;         ///< P1125
    uint8_t reserved_1082;
    uint8_t reference_system; ///< P1131
    float position_offset;    ///< P1134, sent when not 0
    float speed;              ///< P878
};
static_assert(sizeof(axis_setup_ripple) == 20);

/// The set-up function that finds the jolt time by a movement.
struct axis_setup_movement
{
    uint16_t running_mode; ///< as in axis_setup_induction
    uint8_t done;          ///< 1 after success
    uint8_t error;         ///< 1 after a failure
    uint16_t mode;         ///< not 0: starts the function
    uint8_t option0;       ///< not 0 = bit 0 of P1125
    uint8_t option1;       ///< not 0 = bit 1 of P1125
    int32_t distance;      ///< P1306, du
};
static_assert(sizeof(axis_setup_movement) == 12);

/// Present values and error flags.
struct axis_status
{
    int32_t position;    ///< set position of the drive's monitor data (P113 / P412), du
    float speed;         ///< set speed (P114 / P413), du/s
    uint8_t error;       ///< 1 = an error is active or not acknowledged
    uint8_t warning;     ///< 1 = a warning is active or not acknowledged
    uint8_t lag_warning; ///< 1 = the lag error exceeds its warning limit (real axes)
    uint8_t reserved_1115;
};
static_assert(sizeof(axis_status) == 12);

/// Reaction of the drive to an error of the library (ncMESSAGE, ncERROR_REACTION).
struct axis_error_reaction
{
    uint16_t command; ///< P1501 / P1502
    uint8_t done;     ///< 1 after success
    uint8_t error;    ///< 1 after a failure
};
static_assert(sizeof(axis_error_reaction) == 4);

/// The axis structure: everything that user program, motion library and manager share about one axis or virtual axis.
struct DRX40AXIS_typ
{
    nc_user_head head;
    nc_hw_info hw_info;
    axis_simulation simulation;
    uint8_t global_init_done; ///< all parameter groups of the axis are in the drive
    uint8_t reserved_149[3];
    axis_par_module par_module;
    axis_network network;
    nc_service_req service;
    nc_data_block data_block;
    axis_digital_inputs digital_inputs;
    axis_encoder encoder;
    axis_limits limits;
    axis_controller controller;
    axis_movement movement;
    axis_stop stop;
    axis_homing homing;
    axis_basis_move basis_move;
    axis_trigger_stop trigger_stop;
    axis_setup setup;
    axis_setup_induction setup_induction;
    axis_setup_synchronous setup_synchronous;
    axis_setup_phasing setup_phasing;
    axis_setup_controller setup_controller;
    axis_setup_ripple setup_ripple;
    axis_setup_movement setup_movement;
    axis_status status;
    nc_err_summary message;
    axis_error_reaction error_reaction;
    nc_test_link test_link;
    nc_object* object_link; ///< head.nc_object once more; way to the set-up part
    /// Address of a word that holds another axis structure, whose set-up and data parts are used for
    /// actions of CNC clients.
    DRX40AXIS_typ** alternative_link;
    uint8_t plcopen_state; ///< see plcopen_state
    uint8_t reserved_1225[3];
};
static_assert(sizeof(DRX40AXIS_typ) == 1228);
