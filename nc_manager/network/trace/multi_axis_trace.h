/// A trace over several axes. The drives record by themselves, each channel up to ten parameters; the manager distributes the
/// configuration, starts all recorders with the same cyclic frame, watches them, and joins their data into one module or
/// file. The manager's part of the record follows the part that the user program sees, in the same memory.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"
#include "trace_records.h"

#include <cstdint>

namespace nc_manager
{

/// The recorder of one drive channel: its module object, and which of the trace's channels it records.
struct mutrc_obj_rec
{
    nc_object* object;
    uint8_t first_channel;
    uint8_t channel_count;
    uint8_t reserved; ///< its command lock is held for this trace
    uint8_t unused;
    uint32_t data_length; ///< bytes of its recording
};
static_assert(sizeof(mutrc_obj_rec) == 12);

struct multi_axis_trace : MultiAxTrace
{
    /// What the cyclic frames of all recorders have to carry next (`network_command`).
    enum command : uint8_t
    {
        no_command,
        clear_bits,
        set_start_bit,
        set_trigger_bit
    };

    static constexpr uint8_t poll_status = 1; ///< `flags`
    static constexpr uint8_t stop_wanted = 2;

    uint8_t network_command;
    uint8_t flags;
    uint8_t record_count;
    uint8_t unused;
    mutrc_obj_rec trigger; ///< the recorder that holds the trigger; its channels are not among the records
    mutrc_obj_rec record[100];
    nc_err_rec error; ///< of the last command
    nc_object* requester;
    uint32_t poll_countdown; ///< cycles
    uint32_t poll_interval;  ///< cycles
};

inline multi_axis_trace& trace_of(const nc_object& object)
{
    return static_cast<multi_axis_trace&>(*reinterpret_cast<MultiAxTrace*>(object.user_structure));
}

/// Calls `action` for all recorders in the order of their data, that of the trigger last.
template <typename Action>
void for_all_recorders(multi_axis_trace& trace, Action action)
{
    for (unsigned i = 0; i < trace.record_count; ++i)
        action(trace.record[i]);
    if (trace.trigger.object != nullptr)
        action(trace.trigger);
}

/// Does the same for those that have recorded something: the trigger may need a recorder without channels.
template <typename Action>
void for_all_recordings(multi_axis_trace& trace, Action action)
{
    for_all_recorders(trace, [&](mutrc_obj_rec& recorder) {
        if (recorder.channel_count != 0)
            action(recorder);
    });
}

/// Returns the module object with the recorder of an axis; 0 when the structure is none of this manager's.
nc_object* ptr_trace_obj_list_for_nc_object(const global_block& manager, const nc_user_head* structure);

/// Distributes the configured channels to recorders and, with `reserve`, takes their command locks. Returns true when
/// it fails, and nothing is reserved.
Failed rzt_cmd_mutrc_init_ncman_config(global_block& manager, multi_axis_trace& trace, bool reserve);

/// Runs one NC cycle of all traces: starts and triggers the recorders, hands commands to the idle task, watches both.
void mutrc_command_execute(global_block& manager);

/// Gives a recorder back that the trace holds.
void release_recorder(const global_block& manager, mutrc_obj_rec& recorder, bool clear_status);

/// Returns whether the recorder's node is to be started again: that waits for the end of the trace, and needs the lock then.
bool restart_waits(const nc_object& object);

/// Reads the recordings and stores them. `rebuild` = the recorders are not known any more.
void rzt_cmd_mutrc_upload(global_block& manager, multi_axis_trace& trace, bool rebuild);

} // namespace nc_manager
