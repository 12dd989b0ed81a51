/*
 * Looks after the test link in each cycle of its task: with a link area present it has the
 * commands tested, otherwise a link request is passed to the idle task.
 */
#include "entrances/cyclic/link_task.h"

#include "core/runtime/task_installation.h"
#include "core/state/idle_task.h"
#include "entrances/test_link/test_link.h"

namespace nc_manager
{

void nc_link_task_TK_begin_funct(void* argument)
{
    constexpr uint16_t request_not_posted = 10906;
    global_block& manager = *static_cast<global_block*>(argument);
    nc_man_info& info = manager.info;
    if (info.link_area[0] != 0 || info.link_area[1] != 0) {
        nclink_cmd_tst(manager);
    } else if (info.link_request == 1 && !manager.link_pending) {
        // Set before posting, because the idle task may run the job and clear the flag before the
        // post returns. A failed post takes request and flag back, so that a new request can be
        // made.
        manager.link_pending = 1;
        info.link_error_info = postIdleMessage(manager, idle_job::link_init);
        if (info.link_error_info != 0) {
            info.link_error = request_not_posted;
            info.link_request = 0;
            manager.link_pending = 0;
        }
    }
}

void nc_link_task_TK_begin(void* argument)
{
    run_every_cycle(static_cast<global_block*>(argument)->link_task, nc_link_task_TK_begin_funct, argument);
}

} // namespace nc_manager
