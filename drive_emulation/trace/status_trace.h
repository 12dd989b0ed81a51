#pragma once
// Records up to ten values of an axis at a fixed sampling time. A trigger starts the recording, or ends it with a part
// from before the trigger; the result is read back as one data block.

#include <cstdint>
#include <span>

#include "parameters/parameter_table.h"
#include "state/trace.h"

namespace drive_emulation
{

void init_trac_first(pxc_axis& axis);
/// Ends the trace (command 261): what has been recorded so far is the result.
void stop_trace(pxc_axis& axis);
/// Starts with the configured parameters, at once or with the frame's start bit. `arms_only`: see status_trace.
void start_trace(pxc_axis& axis, bool with_frame, bool arms_only);

std::span<const parameter_binding> trace_parameters();

} // namespace drive_emulation
