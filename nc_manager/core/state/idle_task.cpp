/*
 * Packs a job code and its three arguments into one message and writes it to the manager's message
 * FIFO. An address travels as a bare number, so what it points to must still exist when the job
 * runs.
 */
#include "core/state/idle_task.h"

#include "core/state/global_block.h"
#include "kernel.h"

namespace nc_manager
{

uint16_t postIdleMessage(const global_block& manager, idle_job job, idle_argument a, idle_argument b,
                         idle_argument c)
{
    const nc_idle_msg message{job, a, b, c};
    return static_cast<uint16_t>(RtkWriteFifo(manager.message_fifo, &message, sizeof message, 0));
}

} // namespace nc_manager
