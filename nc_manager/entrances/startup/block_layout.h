/// The one allocation that holds the manager's state: how large it has to be for a configuration, and where everything in
/// it lies.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Hands out the block piece by piece and never more than there is.
class block_cursor
{
public:
    block_cursor(void* start, uint32_t size) : next_(static_cast<uint8_t*>(start)), end_(next_ + size) {}

    /// Returns the next bytes, or 0 when the block is used up.
    uint8_t* take_bytes(uint32_t size);

    template <typename T>
    T* take(uint32_t count = 1)
    {
        static_assert(alignof(T) <= 4, "pieces begin at multiples of 4");
        return reinterpret_cast<T*>(take_bytes(count * sizeof(T)));
    }

    bool exhausted() const { return exhausted_; }

private:
    uint8_t* next_;
    uint8_t* end_;
    bool exhausted_ = false;
};

/// An interface with drives, as the layout of the network trace and the simulation use it.
struct interface_record
{
    uint32_t code_base; ///< of its entries in the network trace
    uint8_t type;
    uint8_t index;
    uint16_t node_count;
    PXC_NcCfg_If* emulation; ///< emulated and simulated interfaces
    uint16_t simulated_nodes;
};
static_assert(sizeof(interface_record) == 16);

/// What an emulated or simulated drive works on beside its node: axis record, buffer for user data, mailbox.
inline constexpr uint32_t user_data_buffer_size = 72;
inline constexpr uint32_t virtual_drive_size =
    sizeof(PXC_NcCfg_Axis) + user_data_buffer_size + sizeof(PXC_AcycMailbox);
static_assert(virtual_drive_size == 672);

/// Returns the bytes of the whole block. Completes the counts in the summary that depend on the number of nodes.
uint32_t measure_block(nc_cfg_info& summary);

/// Lays the block out and fills it from the configuration. Mistakes in the configuration become init errors of the
/// manager or of a node. Returns true when the block is too small.
Failed nc_list_init(global_block& manager, const nc_cfg_info& summary);

/// Sets the start values that an init-parameter module must not replace.
void nc_obj_init_after_read_initpar_mod(global_block& manager);

/// Fills the table of data lengths from the parameter descriptors.
void nc_list_init_pardatlen(global_block& manager);

/// Returns the priority of a task class, 0 for no class; the first class is the most urgent.
uint8_t nc_taskclass_priority(uint8_t task_class);

} // namespace nc_manager
