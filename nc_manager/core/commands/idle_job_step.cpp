/*
 * Posts a job to the idle task once and then watches the object's command step, which carries the
 * state from one call to the next: to_post, posted, done. A post that fails counts as a job that
 * has ended at once with an error. One variant reports the error itself and rearms the step, the
 * other leaves both to its caller.
 */
#include "core/commands/idle_job_step.h"

#include "core/state/error_entry.h"
#include "error_numbers.h"

namespace nc_manager
{

transfer run_idle_job(drive_node& node, nc_object& object, idle_job job, idle_argument a, idle_argument b,
                      idle_argument c)
{
    channel_record& channel = channel_of(node, object);
    nc_err_rec& error = channel.job_error;
    if (object.command_step == idle_step::to_post) {
        error = no_error;
        // Set before the post: the job itself sets done when it ends, and writing posted after
        // that would wipe the end out.
        object.command_step = idle_step::posted;
        if (const uint16_t status = postIdleMessage(manager_of(node), job, a, b, c)) {
            error = {0, error::idle_task_command_failed, status};
            object.command_step = idle_step::done;
        }
    }
    if (object.command_step != idle_step::done) {
        channel.stepped = 0; // nothing is sent: urgent commands may go on
        return transfer::waiting;
    }

    object.command_step = idle_step::to_post;
    if (error.number == 0)
        return transfer::done;
    write_err_rec(object, error);
    error = no_error;
    return transfer::failed;
}

bool idle_job_ended(const global_block& manager, nc_object& object, nc_err_rec& error, idle_job job,
                    idle_argument a, idle_argument b, idle_argument c)
{
    if (object.command_step == idle_step::to_post) {
        const uint16_t status = postIdleMessage(manager, job, a, b, c);
        object.command_step = idle_step::posted;
        if (status != 0) {
            error = {0, error::idle_message_failed, status};
            object.command_step = idle_step::done;
        }
    }
    return object.command_step == idle_step::done;
}

} // namespace nc_manager
