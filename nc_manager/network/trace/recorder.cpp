/*
 * Reads and writes parameters of a drive channel to run its recorder and to fetch what it
 * recorded. Every request passes through write_recorder or read, which wait for the drive's
 * answer. A recording is fetched in a fixed order: begin_reading reserves the block access and
 * gets the length, read_segment takes one part after the other, and end_reading gives the access
 * back. The flags trace_reading and list_read_running in the channel state keep a recording and a
 * list read apart.
 */
#include "network/trace/recorder.h"

#include "core/channels/net_phase.h"
#include "core/state/error_entry.h"
#include "core/state/locks.h"
#include "network/drive_access/parameter_access.h"
#include "network/transfer/transfer_jobs.h"
#include "parameter_ids.h"

#include <algorithm>

namespace nc_manager
{
namespace
{

uint8_t channel_of(const nc_object& object) { return static_cast<uint8_t>(object.channel); }

/// A warning does not end anything, but is not lost either.
Failed is_failure(Failed failed, const nc_err_rec& result, nc_err_rec& error)
{
    if (!failed)
        return false;
    // Copied before the kind is looked at, so a warning reaches the caller although the result is
    // false. After a success error stays untouched.
    error = result;
    return !is_warning(result.number);
}

Failed read(global_block& manager, const nc_object& object, nc_err_rec& error, uint16_t par_id, void* value,
            uint16_t length)
{
    drive_node& node = node_of(object);
    rzt_hprio_command_execute(manager, &node);
    nc_err_rec result{};
    const Failed failed =
        read_parameter(node, result, par_id, value, length, usual_retries, channel_of(object));
    // Stricter than write_recorder: a failed read counts even if its number is a warning, because
    // the caller would otherwise go on with a value that was not read.
    if (failed)
        error = result;
    return failed;
}

/// The recording is read like any other data block of the drive, of which one can be open at a time.
void reserve_block_access(const global_block& manager, const nc_object& object)
{
    channel_record& channel = node_of(object).channel_state[object.channel];
    for (;;) {
        {
            // Test and reservation share one guard, so no list read can begin between them. The
            // guard ends before the sleep, which lets others clear list_read_running.
            const CriticalSectionGuard guard(manager.global_data);
            if (!channel.list_read_running) {
                channel.trace_reading = 1;
                return;
            }
        }
        nc_sleep_milliseconds(1);
    }
}

} // namespace

Failed write_recorder(global_block& manager, const nc_object& object, nc_err_rec& error, uint16_t par_id,
                      const void* value, uint16_t length)
{
    drive_node& node = node_of(object);
    rzt_hprio_command_execute(manager, &node);
    nc_err_rec result{};
    const Failed failed =
        write_parameter(node, result, par_id, value, length, usual_retries, channel_of(object));
    return is_failure(failed, result, error);
}

Failed command_recorder(global_block& manager, const nc_object& object, nc_err_rec& error, uint16_t command)
{
    return write_recorder(manager, object, error, parid::trace_command, &command, sizeof command);
}

Failed read_recorder_status(global_block& manager, const nc_object& object, nc_err_rec& error,
                            uint8_t& status)
{
    return read(manager, object, error, parid::trace_status, &status, sizeof status);
}

Failed rzt_init_execute(global_block& manager, const nc_object& object, nc_err_rec& error,
                        const parameter_list& list)
{
    for (unsigned i = 0; i < list.count; ++i) {
        const parameter_entry& entry = list.entry[i];
        const bool closes_block = entry.par_id == parid::abort_block_read;
        // This entry touches the block access itself, so it is reserved for just this one write
        // and given back whether or not the write succeeds.
        if (closes_block)
            reserve_block_access(manager, object);
        const Failed failed = write_recorder(manager, object, error, entry.par_id, entry.value, entry.length);
        if (closes_block)
            end_reading(object);
        // The first failure ends the list; later entries are not sent.
        if (failed)
            return true;
    }
    return false;
}

void mark_recorder_started(const nc_object& object)
{
    node_of(object).channel_state[object.channel].last_trace_status = recorder_status::started;
}

Failed begin_reading(global_block& manager, const nc_object& object, nc_err_rec& error, uint32_t& length)
{
    length = 0;
    reserve_block_access(manager, object);
    // An open block is closed first, and the length is read only if that worked. The reservation
    // stays after a failure, so end_reading is due then too.
    return write_recorder(manager, object, error, parid::abort_block_read, nullptr, 0) ||
           read(manager, object, error, parid::trace_data, &length, sizeof length);
}

void end_reading(const nc_object& object) { node_of(object).channel_state[object.channel].trace_reading = 0; }

Failed read_segment(global_block& manager, const nc_object& object, nc_err_rec& error, uint32_t remaining,
                    void* data, uint16_t& count)
{
    // With 600 bytes left, successive calls read 252, 252 and 96 bytes. Only the third uses
    // read_last_block_segment; exactly 252 bytes left also count as the last segment.
    count = static_cast<uint16_t>(std::min<uint32_t>(remaining, recording_segment));
    const uint16_t par_id =
        remaining > recording_segment ? parid::read_block_segment : parid::read_last_block_segment;
    return read(manager, object, error, par_id, data, count);
}

} // namespace nc_manager
