/*
 * Binds caller memory to a named place in a node's cyclic frames: the wrappers build the name, and
 * the shared creator hands it to the POWERLINK driver and logs a refusal.
 */
#include "core/channels/cyclic_data_point.h"

#include "core/state/logbook_entries.h"
#include "error_numbers.h"

namespace nc_manager
{

uint32_t create_data_point(const drive_node& node, nc_err_rec& error, const char* name, void* memory,
                           uint8_t task_class, uint32_t& handle)
{
    // A point that already exists counts as success, so a repeated call creates nothing twice and
    // leaves `error` untouched.
    if (handle != 0)
        return 0;
    const Status status = node.powerlink->plCECreate(name, memory, task_class, &handle);
    if (status != 0) {
        // After a failure the handle is 0 again, so the next call makes a new attempt.
        handle = 0;
        log_error(name);
        log_error("plCECreate Error (see info)", status);
        error = {0, error::data_point_creation_failed, status};
    }
    return status;
}

uint32_t nc_CECreate(const drive_node& node, nc_err_rec& error, uint8_t task_class, char direction,
                     uint16_t frame_offset, void* memory, uint8_t length, uint32_t& handle)
{
    // Direction Q, bus 1, node 3, offset 16 and length 8 give "%QBPL1.3.16:SINT[8]".
    return create_data_point(
        node, error,
        log_text("%%%cBPL%u.%u.%u:SINT[%u]", direction, node.bus, node.node, frame_offset, length), memory,
        task_class, handle);
}

uint32_t nc_CECreate_NETTIME(const drive_node& node, nc_err_rec& error, uint8_t task_class, uint32_t& time,
                             uint32_t& handle)
{
    return create_data_point(node, error, log_text("%%IDPL%u.%u.NETTIME", node.bus, node.node), &time,
                             task_class, handle);
}

} // namespace nc_manager
