#pragma once

// The module object of a drive channel: recorder of the channel, and transfers of data blocks.

#include "error_records.h"
#include "user_structure.h"

#include <cstdint>

struct nc_object;
struct nc_transfer;

/// State of a recorder upload, in the memory of the application. Packed: never take the address of a member.
struct __attribute__((packed)) nc_upload_status
{
    uint8_t wanted; ///< not 0: the application wants the data
    uint8_t reserved_1;
    uint32_t data_length; ///< bytes of the whole recording
    uint16_t error;       ///< error number, 0 = none
    uint16_t buffer_size; ///< bytes of each upload buffer
};
static_assert(sizeof(nc_upload_status) == 10);

/// Head of an upload buffer of the application; the data follow.
struct nc_upload_buffer
{
    uint8_t state; ///< 0 free, 1 full, 2 last part
    uint8_t reserved_1;
    uint16_t length; ///< bytes of data
};
static_assert(sizeof(nc_upload_buffer) == 4);

/// The two buffers that are filled in turn.
struct nc_upload_control
{
    uint32_t remaining; ///< bytes still to upload
    uint8_t index;      ///< buffer being filled, 0 or 1
    uint8_t reserved_5[3];
    nc_upload_buffer* buffer[2]; ///< in the memory of the application
};
static_assert(sizeof(nc_upload_control) == 16);

/// The bits of module_command.word.
namespace module_command_word
{
inline constexpr uint16_t poll_status = 0x1;
inline constexpr uint16_t upload_pending = 0x2;
inline constexpr uint16_t clear_trace_bits = 0x4;
inline constexpr uint16_t transfer_for_axis = 0x100;
inline constexpr uint16_t transfer_for_virtual_axis = 0x200;
inline constexpr uint16_t save_setup = 0x1000;
} // namespace module_command_word

/// Data point of a drive's recorder that is given by its address.
struct trace_address
{
    uint8_t type; ///< P136: data type or length; 0 = not given by address
    uint8_t reserved_1[3];
    uint32_t address; ///< in the drive; P451, trigger P458
};
static_assert(sizeof(trace_address) == 8);

/// The drive channel's recorder.
struct module_trace
{
    uint8_t status; ///< 0 and 1 idle, 20 started, else the recorder status (P129)
    uint8_t reserved_97[3];
    uint32_t max_data_length;        ///< P144
    nc_upload_status* upload_status; ///< the application's record
    float tracing_time;              ///< P141, s
    float sampling_time;             ///< P142, s
    float trigger_delay;             ///< P143, s
    uint16_t trigger_par_id;         ///< P131
    uint8_t trigger_event;           ///< P132
    uint8_t reserved_123;
    float threshold;                ///< P133, 4 raw bytes in the type of the trigger parameter
    float window;                   ///< P134, 4 raw bytes in the type of the trigger parameter
    uint16_t test_par_id[10];       ///< 0 = none
    trace_address trigger_address;  ///< used instead of trigger_par_id
    trace_address test_address[10]; ///< used instead of test_par_id
};
static_assert(sizeof(module_trace) == 144);

/// The commands that a module object has in progress. Only the manager uses this record.
struct module_command
{
    uint16_t word;                     ///< see module_command_word
    uint16_t poll_countdown;           ///< cycles
    uint32_t poll_interval;            ///< cycles
    nc_err_rec error;                  ///< error of the normal command
    nc_err_rec hprio_error;            ///< error of the high-priority command
    nc_upload_control* upload_control; ///< buffers of the recorder upload
    nc_object* requester;              ///< object that asked for the normal command
    nc_object* hprio_requester;        ///< object that asked for the high-priority command
    nc_transfer* transfer;             ///< current transfer, in the requester's axis record
    uint8_t text_request_copy[48];     ///< message text request while the idle task serves it
};
static_assert(sizeof(module_command) == 88);

/// The user structure of a module object (first 336 bytes), followed by the manager's command state.
struct nc_module_object
{
    nc_user_head head;
    nc_hw_info hw_info;
    uint8_t net_initialised; ///< as axis_network.initialised
    uint8_t net_phase;       ///< as axis_network.phase
    uint8_t reserved_94[2];
    module_trace trace;
    nc_err_summary message;
    nc_test_link test_link;
    module_command command;
};
static_assert(sizeof(nc_module_object) == 424);
