/// Single parameters and data blocks of a drive over the acyclic channel of its node. All of it waits for the drive: only
/// for the idle task.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

inline constexpr uint8_t usual_retries = 3;

/// All return true when they failed, with the reason in `error`.
Failed write_parameter(drive_node& node, nc_err_rec& error, uint16_t par_id, const void* value,
                       uint16_t length, uint8_t retries = usual_retries, uint8_t channel = 0);
Failed read_parameter(drive_node& node, nc_err_rec& error, uint16_t par_id, void* value, uint16_t length,
                      uint8_t retries = usual_retries, uint8_t channel = 0);

/// Writes a command without a value.
inline Failed write_command(drive_node& node, nc_err_rec& error, uint16_t par_id)
{
    return write_parameter(node, error, par_id, nullptr, 0);
}

/// Reads a data block and stores its first bytes, at most `size`; `length` is that of the whole block. An access that
/// somebody has left open is ended first.
Failed read_data_block(drive_node& node, nc_err_rec& error, uint16_t par_id, void* buffer, uint32_t size,
                       uint32_t& length);

/// Lets the next request show in the network trace only when it fails.
inline void trace_only_failure(drive_node& node) { node.acyclic.trace_on_error = 1; }

} // namespace nc_manager
