/// The data of a multi-axis trace on their way into a data module, a binary file or a text: a header, the names of the
/// recordings, and the recordings as the drives have sent them.
#pragma once

#include "failed.h"
#include "network/trace/multi_axis_trace.h"

#include <cstdint>

struct nc_module_header;

namespace nc_manager
{

struct nc_file;

/// Where the data go. Only one of the three is set. Nothing of it can be seen from outside before it is complete.
struct trace_target
{
    nc_module_header* module = nullptr;
    nc_file* file = nullptr;
    uint8_t* image = nullptr; ///< all data, to be converted into a text
    uint32_t size = 0;
    uint32_t written = 0;
};

struct recording_name
{
    char text[48];
};

/// Returns the name of a recording: that of its axis, or the place of its channel in the network.
recording_name mutrc_init_par_trace_name(const global_block& manager, const multi_axis_trace& trace,
                                         const mutrc_obj_rec& recorder);

/// Creates the target that the user has asked for and writes its header. Returns true when it fails, see `trace.error`.
Failed mutrc_create_datobj(global_block& manager, multi_axis_trace& trace, uint32_t data_length,
                           trace_target& target);

/// Appends data. Returns true when it fails.
Failed mutrc_write_into_datobj(const global_block& manager, trace_target& target, const void* data,
                               uint32_t length, nc_err_rec& error);

/// Completes the target, or drops it if there was an error, and tells the user.
void rzt_cmd_mutrc_upload_completion(global_block& manager, multi_axis_trace& trace, trace_target& target);

} // namespace nc_manager
