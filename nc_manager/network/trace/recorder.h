/// The recorder of a drive channel, reached over the acyclic channel of its node through the channel's module object. All of
/// it waits for the drive: only for the idle task. Urgent commands of the node go first, before every request.
#pragma once

#include "core/state/manager_records.h"
#include "core/state/object_parts.h"
#include "core/state/parameter_list.h"
#include "failed.h"
#include "module_object.h"
#include "trace_records.h"

#include <cstdint>

namespace nc_manager
{

/// Status of a recorder, of a module object and of a multi-axis trace: from 2 on it is at work.
namespace recorder_status
{
inline constexpr uint8_t finished = 1;
inline constexpr uint8_t started = 20; ///< by the manager; the drive has not told a status of its own yet
} // namespace recorder_status

inline constexpr unsigned recorder_channels = 10;

/// All return true when they failed, with the reason in `error`. A warning of the drive stays there too, but is no
/// failure.
Failed write_recorder(global_block& manager, const nc_object& object, nc_err_rec& error, uint16_t par_id,
                      const void* value, uint16_t length);
Failed command_recorder(global_block& manager, const nc_object& object, nc_err_rec& error, uint16_t command);
Failed read_recorder_status(global_block& manager, const nc_object& object, nc_err_rec& error,
                            uint8_t& status);

/// Sends a list of parameters one after the other.
Failed rzt_init_execute(global_block& manager, const nc_object& object, nc_err_rec& error,
                        const parameter_list& list);

/// The recorder has been started: its status shows in the network trace from the next change on.
void mark_recorder_started(const nc_object& object);

/// Opens the recording and tells its length. From then on parameter lists that read blocks of the drive wait, until
/// `end_reading`.
Failed begin_reading(global_block& manager, const nc_object& object, nc_err_rec& error, uint32_t& length);
void end_reading(const nc_object& object);

/// Reads the next part of a recording of which `remaining` bytes are left; `count` bytes are stored, at most
/// `recording_segment`.
inline constexpr uint16_t recording_segment = 252;
Failed read_segment(global_block& manager, const nc_object& object, nc_err_rec& error, uint32_t remaining,
                    void* data, uint16_t& count);

} // namespace nc_manager
