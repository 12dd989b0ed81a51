/// Errors of an interface or of a module are found once and concern many drives: the manager collects them in its init
/// record and hands them to exactly those nodes, so that all others go on.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

/// The nodes that are not out already take the manager's init record for the reason that keeps them out.
template <typename Concerned>
void hand_init_error_to(global_block& manager, Concerned concerned)
{
    for (drive_node& node : nodes(manager)) {
        if (!concerned(node) || node.init_error.number != 0)
            continue;
        node.init_record = manager.init_record;
        node.init_error = {.number = manager.init_record.number,
                           .info = static_cast<uint16_t>(manager.init_record.info),
                           .par_id = manager.init_record.par_id};
    }
    manager.init_record = {};
}

} // namespace nc_manager
