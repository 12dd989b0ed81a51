/// Part of a command that has to wait and is therefore done by the idle task. The job leaves its error in the channel's
/// `job_error` and then sets the object's command step to `idle_step::done`.
#pragma once

#include "core/commands/command_step.h"
#include "core/state/idle_task.h"

#include <cstdint>

namespace nc_manager
{

/// Posts the job, later looks for its end, and then leaves the step ready for the next one. An error has been entered into the
/// object. Urgent commands of the channel pass meanwhile.
transfer run_idle_job(drive_node& node, nc_object& object, idle_job job, idle_argument a,
                      idle_argument b = {}, idle_argument c = {});

/// For commands that the idle task does as a whole: posts the job when the step is `idle_step::to_post`, and returns
/// whether it has ended. One that cannot be posted has ended with an error.
bool idle_job_ended(const global_block& manager, nc_object& object, nc_err_rec& error, idle_job job,
                    idle_argument a, idle_argument b, idle_argument c = {});

} // namespace nc_manager
