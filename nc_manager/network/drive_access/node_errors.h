/// Errors of an interface or of a module are found once and concern many drives: the manager collects them in its init
/// record and hands them to exactly those nodes, so that all others go on.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

/// In place of an error number in a node's init record: its objects show the reason already.
inline constexpr uint16_t reported_already = 0xFFFF;

/// The node is out of this start and of all later ones. Its objects show the reason when the start has ended.
inline void keep_out(drive_node& node, const nc_err_rec& reason)
{
    node.init_record = reason;
    node.init_error = {
        .number = reason.number, .info = static_cast<uint16_t>(reason.info), .par_id = reason.par_id};
}

/// The nodes that are not out already take the manager's init record for the reason that keeps them out.
template <typename Concerned>
void hand_init_error_to(global_block& manager, Concerned concerned)
{
    for (drive_node& node : nodes(manager)) {
        if (concerned(node) && node.init_error.number == 0)
            keep_out(node, manager.init_record);
    }
    manager.init_record = {};
}

} // namespace nc_manager
