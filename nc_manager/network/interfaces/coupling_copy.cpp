/*
 * Runs prepared lists of copies that carry 8-byte values, with an optional 4-byte addition, from
 * one frame to another. The interfaces are walked by kind, and the lists belonging to the calling
 * task class are run under a common lock. A second function sets the time stamp that data points
 * of the kind stamped_by_record use as their source.
 */
#include "network/interfaces/coupling_copy.h"

#include "core/state/locks.h"

#include <cstring>

namespace nc_manager
{
namespace
{

void run_copy(copy_entry& entry)
{
    constexpr size_t value_size = 8;
    if (entry.source == nullptr)
        return; // the place of a broadcast data point, which its owner fills
    auto* const destination = static_cast<uint8_t*>(entry.destination);
    std::memcpy(destination, entry.source, value_size);
    if (entry.extra == nullptr)
        return;
    // The value has been copied by now; the addition follows only when the counter has moved. With
    // 7 in both places it is skipped, and at 8 it is copied and 8 remembered. Without a counter it
    // is copied on each run.
    if (entry.counter != nullptr) {
        if (*entry.counter == entry.last_counter)
            return;
        entry.last_counter = *entry.counter;
    }
    std::memcpy(destination + value_size, entry.extra, sizeof(uint32_t));
}

/// Calls `work` for both task classes of each interface that run in this one.
template <typename Work>
void for_task_class(nc_bcast_if* interfaces, unsigned count, uint8_t task_class, Work work)
{
    for (unsigned i = 0; i < count; ++i) {
        for (nc_bcast_tc& part : interfaces[i].task_class) {
            if (part.task_class == task_class)
                work(part);
        }
    }
}

} // namespace

void nw_coupling_copy_records(const nc_bcast_tc& list)
{
    for (unsigned i = 0; i < list.copy_count; ++i)
        run_copy(list.copies[i]);
}

void nw_coupling_copy_function(global_block& manager, uint8_t task_class, uint8_t mode)
{
    const network_coupling_block& coupling = manager.network_coupling;
    // Held over all selected kinds, so code that changes the lists must take the same lock.
    const CriticalSectionGuard guard(manager.coupling);
    if (mode & network_coupling_block::copy_powerlink)
        for_task_class(coupling.powerlink, coupling.powerlink_count, task_class, nw_coupling_copy_records);
    if (mode & network_coupling_block::copy_emulated)
        for_task_class(coupling.emulated, coupling.emulated_count, task_class, nw_coupling_copy_records);
    // Uses the number of POWERLINK interfaces, so the simulated ones must be at least as many.
    if (mode & network_coupling_block::copy_simulated)
        for_task_class(coupling.simulated, coupling.powerlink_count, task_class, nw_coupling_copy_records);
}

void nw_coupling_timestamp_function(global_block& manager, uint8_t task_class, uint32_t time_stamp)
{
    const network_coupling_block& coupling = manager.network_coupling;
    // The latest output time counts: a stamp of 1000 and a max_out_time of 250 give 1250. The sum
    // wraps around at 32 bits.
    for_task_class(coupling.powerlink, coupling.powerlink_count, task_class,
                   [&](nc_bcast_tc& part) { part.time_stamp = time_stamp + part.timing.max_out_time; });
}

} // namespace nc_manager
