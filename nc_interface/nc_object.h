#pragma once

// The objects that NC actions command, and the second record of those that are axes.

#include "axis_structure.h"

#include <cstdint>

struct nc_depl_rec;
struct nc_module;
struct nc_object;
struct nc_test_record;

namespace motion_library
{
struct McObj;
}

/// Action functions that a drive node offers to the platform.
struct nc_action_table
{
    uint16_t count; ///< 3
    uint16_t reserved_2;
    uint16_t (*ncaction_hw)(nc_object* object, uint16_t subject, uint16_t action);
    void* reserved_8;
    uint16_t (*ktf_action_hw)(DRX40AXIS_typ* axis, uint16_t request_type, void* out, uint16_t out_size);
};
static_assert(sizeof(nc_action_table) == 16);

/// The values of nc_object.kind.
namespace nc_object_kind
{
inline constexpr uint8_t nc = 128;
inline constexpr uint8_t cnc = 144; ///< object of the CNC software; passes the checks
} // namespace nc_object_kind

/// The bits of nc_object.flags.
namespace object_flag
{
inline constexpr uint8_t commands_allowed = 0x1;
inline constexpr uint8_t blocked = 0x2;
inline constexpr uint8_t kept = 0x80; ///< kept or linked
} // namespace object_flag

/// The bits of nc_object.command_flags and hprio_flags.
namespace command_flag
{
inline constexpr uint8_t requested = 0x1;
inline constexpr uint8_t reset_pending = 0x2;
} // namespace command_flag

/// The bits of nc_object.group_init: the groups of parameters that are in the drive.
namespace group_init
{
inline constexpr uint16_t limits = 0x1;
inline constexpr uint16_t controller = 0x2;
inline constexpr uint16_t encoder = 0x4;
inline constexpr uint16_t digital_inputs = 0x8;
inline constexpr uint16_t stop = 0x10;
inline constexpr uint16_t homing = 0x20;
inline constexpr uint16_t basis_move = 0x40;
} // namespace group_init

/// The values of nc_axis_record.stop_mode: which ramp the next stop takes.
namespace stop_mode
{
inline constexpr uint8_t configuration = 0; ///< the stop configuration selected in the axis structure
inline constexpr uint8_t quickstop = 1;
inline constexpr uint8_t deceleration = 2; ///< nc_axis_record.stop_decel
} // namespace stop_mode

/// `nc_axis_record::homing_request`: a homing counts when the drive has reported it and its results have been read.
namespace homing_request
{
inline constexpr uint8_t none = 0;
inline constexpr uint8_t results_wanted = 1;
inline constexpr uint8_t reading = 2;
inline constexpr uint8_t accepted = 10;
inline constexpr uint8_t running = 20;
inline constexpr uint8_t not_started = 30; ///< the last one; the axis may still have an earlier home position
} // namespace homing_request

/// The values of nc_transfer.kind.
namespace transfer_kind
{
inline constexpr uint8_t none = 0;
inline constexpr uint8_t block_download = 1; ///< data block, parameter sequence or cam data
inline constexpr uint8_t table_download = 4;
inline constexpr uint8_t table_upload = 5;
inline constexpr uint8_t block_upload = 6; ///< into a data module or a file
inline constexpr uint8_t block_read = 7;   ///< into memory
} // namespace transfer_kind

/// A transfer of a data block to or from a drive. Only the manager uses this record.
struct nc_transfer
{
    uint8_t kind;                  ///< see transfer_kind
    uint8_t cam_step;              ///< 0 to 13, parallel cam transfer only
    uint8_t parallel;              ///< cam data go out beside other commands
    uint8_t library_caller;        ///< parameters reserved for the library are allowed
    uint8_t init_written[2];       ///< start parameter written, for each half of a sequence
    uint8_t alternative_structure; ///< the axis's alternative structure describes the transfer
    uint8_t reserved_7;
    uint16_t target_par_id;     ///< parameter that takes the block
    uint16_t init_par_id;       ///< parameter that starts the sequence, or 0
    ParDataObjRequest* request; ///< the request of the caller
    uint32_t remaining;         ///< bytes
    uint8_t* next_data;         ///< next segment
    nc_object* axis_object;     ///< ncDATA_BLOCK: object whose axis structure describes the transfer; else 0
};
static_assert(sizeof(nc_transfer) == 28);

/// Second record of an axis object. The first 24 bytes are shared with the library, the rest is the manager's.
struct nc_axis_record
{
    uint32_t period;       ///< modulo period, du; 0 = none
    uint32_t units_factor; ///< du per user unit; 0 = 1
    uint8_t stop_mode;     ///< see stop_mode
    uint8_t stop_busy;     ///< a stop is being served; cleared with stop_mode and stop_lock at its end
    uint8_t stop_lock;     ///< the library holds the stop configuration
    uint8_t reserved_11;
    float stop_decel;      ///< for stop_mode::deceleration, du/s²
    uint8_t command_error; ///< the last command failed; cleared when a command is accepted
    uint8_t command_done;  ///< the last command ended; cleared when a command is accepted
    uint8_t reserved_18[2];
    uint16_t* state_word;         ///< the library's axis state; high byte = PLCopen state. 0 = no library
    uint16_t saved_subject;       ///< movement before the current command, as axis_movement.subject
    uint16_t saved_detail;        ///< as axis_movement.detail
    uint16_t sent_speed_override; ///< as last written to the drive
    uint16_t sent_accel_override; ///< as last written to the drive
    uint16_t override_countdown;  ///< cycles to the next comparison
    uint8_t homing_request;       ///< see homing_request
    uint8_t sent_controller_mode; ///< as last written to the drive; starts as 1
    uint32_t general_status;      ///< last seen, see general_status
    uint8_t error_reading_off;    ///< the manager does not read errors from the drive
    uint8_t override_off;         ///< bit 0 switched off by `NcManCtrl`, bit 1 autotuning runs
    uint8_t override_refused;     ///< by the drive, for the sake of the movement that ran
    uint8_t reserved_43;
    ParDataObjRequest* sequence;    ///< parameter sequence being initialised
    uint8_t sequence_busy;          ///< slot of the sequence is taken
    uint8_t sequence_starting;      ///< the drive has not reported the start yet
    uint8_t sequence_countdown;     ///< cycles until the drive must have reported it
    uint8_t identification_running; ///< a motor identification runs
    uint8_t setup_save_running;     ///< set-up data are being saved
    uint8_t reserved_53;
    uint16_t setup_kind;            ///< see setup_kind
    uint16_t setup_running_mode;    ///< mode of the running set-up function
    uint16_t setup_save_argument;   ///< kind of the data being saved
    uint16_t setup_poll_interval;   ///< cycles between two readings of the state
    uint16_t setup_poll_countdown;  ///< cycles to the next reading
    uint32_t setup_last_state;      ///< P1126 at the last reading
    uint32_t setup_state;           ///< P1126 now
    DRX40AXIS_typ* setup_structure; ///< axis structure that the set-up function uses
    nc_transfer transfer;           ///< the axis's data-block transfer
    uint8_t coupling[32];           ///< working record of a network coupling
    uint8_t request_copy[44];       ///< service, list or data-module request of the current command
    uint8_t text_request_copy[48];  ///< message text request while the idle task serves it
};
static_assert(sizeof(nc_axis_record) == 228);

/// An object that can be commanded: axis, virtual axis, module object, trace or manager.
struct nc_object
{
    nc_user_head* user_structure;        ///< starts with the head of all user structures
    nc_object* self;                     ///< own address; any other value marks an invalid object
    const nc_action_table* action_table; ///< the action functions of its node
    uint8_t kind;                        ///< nc_object_kind::nc; nc_object_kind::cnc is accepted too
    uint8_t busy;                        ///< bit 0 command in preparation, bit 7 locked for the library
    uint8_t channel_present;             ///< the drive has this channel
    uint8_t plcopen_disabled;            ///< the deployment keeps the library away
    uint16_t object_type;                ///< as `head.object_type`
    uint16_t channel;                    ///< drive channel, 0 to 2
    uint8_t deployed;                    ///< the deployment names this object
    uint8_t channel_absent;              ///< opposite of channel_present
    uint8_t reserved_22[2];
    nc_module* module;             ///< its drive node
    nc_object* next;               ///< next object of the node
    motion_library::McObj* mc_obj; ///< the library's record of the axis, 0 = none
    nc_axis_record* axis_record;   ///< second record of an axis
    nc_err_summary* message_part;  ///< error summary in the user structure; 0 = takes no errors
    nc_error_fifo error_fifo;
    uint8_t command_lock;      ///< taken while a command is in progress
    uint8_t command_flags;     ///< see command_flag
    uint16_t command_state;    ///< state of the command state machine
    uint8_t command_step;      ///< result of the last step
    uint8_t command_substep;   ///< variant within the state
    uint16_t command_argument; ///< argument of the state
    uint8_t hprio_lock;        ///< taken while a high-priority command is in progress
    uint8_t hprio_flags;       ///< as command_flags
    uint16_t hprio_state;      ///< state of the high-priority command
    uint8_t hprio_step;        ///< 2 = finished
    uint8_t reserved_389;
    uint16_t hprio_subject;           ///< subject of the high-priority command
    uint16_t user_structure_size;     ///< bytes: 1228, 424, 1100 or 232
    uint16_t axis_record_size;        ///< bytes: 228, or 4 for a module object
    uint8_t enabled;                  ///< takes commands
    uint8_t flags;                    ///< see object_flag
    uint8_t object_bit;               ///< see object_bit
    uint8_t in_use;                   ///< handed out without a deployment
    nc_depl_rec* depl_rec;            ///< deployment record, 0 = none
    axis_par_module* par_module_part; ///< in the user structure
    nc_service_req* service_part;     ///< in the user structure
    void* request_copy;               ///< in the axis record
    uint16_t index;                   ///< place of the object in the manager's list
    uint16_t next_index;              ///< next object in the ring of the channel's queue
    uint16_t group_init;              ///< groups that are in the drive, see group_init
    uint8_t absent_report;            ///< missing channel: 1 to be reported, 2 reported
    uint8_t reserved_423;
    char init_par_name[12];        ///< name of the init-parameter module loaded
    const void* init_par_module;   ///< its address
    nc_test_record* test_record;   ///< its record in the test link
    nc_user_head* other_structure; ///< user structure that is not in use while the test tool works on a copy
    uint32_t switch_time;          ///< start of the switch, µs
    uint8_t exclusive;             ///< exclusive mode of the test tool
    uint8_t pending_switch;        ///< 1 to the copy, 2 back
    uint8_t tested_flags;          ///< command as the test tool last saw it
    uint8_t tested_hprio_flags;    ///< high-priority command as the test tool last saw it
    uint16_t tested_state;         ///< command_state as the test tool last saw it
    uint16_t tested_hprio_state;   ///< hprio_state as the test tool last saw it
    uint8_t reserved_460[4];
};
static_assert(sizeof(nc_object) == 464);
