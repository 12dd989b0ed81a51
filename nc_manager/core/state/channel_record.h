/// What the manager keeps for a drive's channels: the requests on the cyclic and the acyclic parameter channel,
/// the command queues, and the state of the command under way. Changed by the NC task and the dispatcher, inside
/// "Drx40GlVarCritS"; the acyclic requests by whoever holds their lock.
#pragma once

#include "core/state/parameter_list.h"
#include "drive_frames.h"
#include "error_records.h"

#include <cstddef>
#include <cstdint>

struct nc_object;
struct McObjParArray;
struct PXC_AcycMailbox;
struct PXC_NcCfg_Axis;

namespace nc_manager
{

/// POWERLINK data points that carry the images of a channel, 0 = not created.
struct image_handles
{
    uint32_t request;
    uint32_t response;
    uint32_t status;
    uint32_t monitor;
    uint32_t user_data_out;
    uint32_t user_data_in;
    uint32_t drive_to_drive;
};

/// The cyclic parameter channel of a drive channel: at most one request is in flight.
struct parameter_slot
{
    uint16_t par_id;
    uint8_t trace_value;  ///< shown with the request in the network trace: type of the object that asks
    uint8_t command_base; ///< start and trigger bit of the multi-axis trace, part of every request
    uint32_t start_cycle;
    uint16_t response_par_id; ///< 0xFFFF = error answer, 0 = time-out
    uint8_t busy;
    uint8_t trace_on_error; ///< the request appears in the network trace only when it fails
    uint16_t elapsed;       ///< cycles since the request was placed
    output_image output;
    input_image input;
    image_handles handle;
};

/// The acyclic parameter channel of a node: one request at a time, owned by whoever holds `lock`.
struct acyclic_request
{
    uint8_t type;
    uint8_t sequence; ///< counts the requests of the node
    uint8_t trace_on_error;
    uint8_t trace_value;
    uint32_t send_time;
    uint16_t par_id;
    uint16_t request_length;
    uint32_t write_status;
    uint8_t lock; ///< one-byte lock, taken with `sem_alloc`
    uint8_t retries;
    uint8_t pending;
    uint8_t reserved;
    uint16_t response_par_id;
    uint16_t expected_length;
    uint32_t read_status;
    uint16_t error_number; ///< the error that was answered, 0 = none
    uint32_t error_info;
    const nc_object* service; ///< holds the lock over several cycles until its answer comes, 0 = none does
    acyc_par_frame request;
    acyc_par_frame response;
};

/// A write that shares the acyclic channel with those of the other channels of the node.
struct channel_multi_request
{
    uint32_t send_time;
    uint16_t par_id;
    uint16_t request_length;
    uint32_t write_status;
    uint8_t trace_value;
    uint8_t pending;
    uint16_t response_par_id;
    uint16_t error_number;
    uint32_t error_info;
    acyc_par_frame request;
};

/// The writes of all channels of a node that are under way together.
struct multi_request
{
    uint8_t outstanding;
    channel_multi_request channel[3];
};

/// How a node that has dropped out, or is asked to, is started again (step by step, in the NC task).
struct node_reinit
{
    uint16_t step;
    uint16_t traced_step;
    uint8_t idle_request; ///< reading of the boot state: 1 posted, 2 answered by the idle task
    uint8_t request;      ///< 0 none, 1 new, 2 running
    uint16_t action;      ///< the NC action that asked: 512 or 832
    uint16_t countdown;   ///< cycles
    uint16_t start_kind;  ///< start-up step at which the node's start begins
};

/// Cam profiles on their way to the drives, of one node or of all.
struct cam_transfers
{
    uint16_t running;  ///< counts all transfers; block transfers of the idle task wait for 0
    uint16_t parallel; ///< those that run beside each other on the acyclic channel
    uint8_t active;    ///< 1 while `parallel` is not 0
};

/// A queue names its objects by their index in the node: the objects of one channel form a ring.
struct command_queue
{
    uint16_t pending;
    uint16_t head;
};

/// A value of the service channel that is longer than the 6 bytes of one request.
struct long_value
{
    uint32_t remaining; ///< bytes that the drive still sends or expects
    uint8_t* next;
    uint32_t room; ///< bytes that the user has from `next` on: a text may be shorter than the drive's value
};

/// The user's parameter list that is being written or read.
struct user_list
{
    McObjParArray* header;
    uint8_t* entry;      ///< the one under way
    uint8_t* last_entry; ///< last address at which a whole entry fits
    uint16_t index;
    uint8_t entry_size;
    uint8_t library_caller; ///< parameters reserved for the motion library are allowed
};

/// A parameter list that streams to the drive at the rate of the network. The list's command starts it and waits for its end;
/// meanwhile the task that runs the node's network cycle moves the list on.
struct network_cycle
{
    // Bits of `flags`.
    static constexpr uint8_t begun = 0x01;
    static constexpr uint8_t answer_matched = 0x02; ///< before, answers to earlier requests may still come
    static constexpr uint8_t all_sent = 0x04;
    static constexpr uint8_t failed = 0x10;
    static constexpr uint8_t error_answered = 0x20;
    static constexpr uint8_t slot_wanted = 0x80; ///< stopped for an urgent command; asks for the slot again

    uint8_t flags;
    uint8_t active;
    uint8_t request_sequence;  ///< last one sent
    uint8_t response_sequence; ///< last one seen
    uint8_t expected_sequence;
    uint8_t reserved;
    uint16_t countdown; ///< cycles to the next request
    nc_object* object;
    const uint8_t* last_entry; ///< the last entry that streams; what starts a movement follows by itself
};

/// Values for other drives that a task class other than the NC task class passes on, read by data points of their own.
struct forwarded_data
{
    position_pair value[3];
    uint32_t handle[3];
    uint32_t network_time; ///< time of the frame that has brought the values
    uint32_t time_handle;
};

/// All that the manager keeps of one drive channel.
struct channel_record
{
    uint8_t exists; ///< the drive has this channel, and it can be used
    uint8_t virtual_axis_enabled;

    uint8_t running; ///< the command at the head of the normal queue keeps the queue
    uint8_t stepped; ///< a normal command has used the slot in this cycle
    command_queue normal;
    command_queue hprio;
    nc_err_rec error;     ///< error of the command under way; the parameter slot writes its answers here
    nc_err_rec job_error; ///< error of the job that the idle task does for the command under way

    parameter_list list;
    user_list user;
    long_value service;
    uint8_t service_data[8]; ///< one request or answer of the service channel, 6 bytes used
    network_cycle net_cycle;

    uint8_t list_read_running; ///< a parameter list that must be alone is being read
    uint8_t trace_reading;     ///< the recorder's data are being read
    uint8_t last_trace_status; ///< shown last in the network trace
    uint8_t missing_on_drive;  ///< only for that reason it doesn't exist: the next drive may have it

    PXC_AcycMailbox* mailbox;      ///< acyclic parameter frames of an emulated drive
    PXC_NcCfg_Axis* emulated_axis; ///< 0 for a real drive
    uint8_t* user_data_buffer;     ///< 32 bytes to and 40 bytes from an emulated drive

    forwarded_data forwarded;

    uint8_t reserved_2[57];
    uint8_t deployed;
    uint8_t simulation_configured;
    uint8_t simulation_on;
    uint8_t simulation_mode;
    uint8_t reserved_3[23];
};
static_assert(offsetof(channel_record, deployed) == 809);
static_assert(sizeof(channel_record) == 836);

} // namespace nc_manager
