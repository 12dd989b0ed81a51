#pragma once

// How the manager is found, and the header of its global state.

#include "drive_node.h"
#include "nc_object.h"

#include <cstdint>

struct mc_cyc_us_task;
struct MC_NC_LIST;

/// The values of nc_list_ele.kind.
namespace nc_list_kind
{
inline constexpr uint8_t none = 0;
inline constexpr uint8_t nc_manager = 128;
} // namespace nc_list_kind

/// Hands out records and functions of the manager by number, see selectors.h.
using ncalloc_function = uint16_t(uint16_t network_kind, uint16_t node_address, uint16_t type,
                                  uint16_t channel, void** out);

/// Finds the user structure of an object by its access name.
using ncaccess_function = uint16_t(uint8_t mode, const char* access_name, void** out, MC_NC_LIST* list);

/// Hook of the library at the start of every NC cycle.
using begin_hook_function = void(void* argument);

/// Hook of the library in every cycle of a task class that carries cyclic data of its axes.
using cyclic_data_function = void(uint8_t task_class, void* argument);

/// What the test tool reads first. Addresses and lengths stand as two halves, the low one first.
struct nc_man_info
{
    uint8_t laid_out;         ///< 1 = the manager's records are laid out
    uint8_t phase1_done;      ///< 1 = the manager's start is complete
    uint16_t manager_version; ///< version word of the manager
    uint16_t link_request;    ///< 1 = build the test link
    uint16_t link_error;      ///< 0, 10652, 10901 or 10906
    uint16_t link_error_info; ///< kernel status
    uint16_t link_area[2];    ///< 0 = none
    uint16_t link_marker1;    ///< 0xBA98 once the area exists
    uint16_t link_marker2;    ///< 0xFEDC
    uint8_t reserved_18[8];
    uint16_t trace_small[2]; ///< trace image, small format
    uint16_t cfg_copy[2];    ///< the manager's copy of the configuration module's data
    uint16_t cfg_length[2];  ///< its length in bytes
    uint16_t trace_large[2]; ///< trace image, large format
};
static_assert(sizeof(nc_man_info) == 42);

/// Element of the chain through which a manager is found. Packed: never take the address of a member.
struct __attribute__((packed)) nc_list_ele
{
    uint8_t revision;             ///< 2
    uint8_t kind;                 ///< nc_list_kind::nc_manager, or nc_list_kind::none after its exit
    MC_NC_LIST* mc_nc_list;       ///< 0 = not available
    ncalloc_function* ncalloc_hw; ///< hands out everything else; 0 = not available
    nc_list_ele* next;            ///< next element, 0 = last
    uint32_t cleared_14;          ///< only cleared
    uint8_t reserved_18[22];
    nc_man_info* man_info;          ///< for platform and test tool
    ncaccess_function* ncaccess_hw; ///< finds an object by its access name
    uint32_t cleared_48;            ///< only cleared
    uint8_t reserved_52[10];
};
static_assert(sizeof(nc_list_ele) == 62);

/// One task class as the manager uses it.
struct tc_entry
{
    uint32_t cycle_us;                  ///< cycle time, µs; 0 = no function installed
    struct mc_cyc_us_task* cyc_us_task; ///< the manager's task record
};
static_assert(sizeof(tc_entry) == 8);

/// Fixed header of the manager's global state; the manager's own part follows it.
struct MC_NC_LIST
{
    uint16_t revision;        ///< 2
    uint16_t manager_version; ///< version word of the manager
    uint16_t module_count;    ///< number of drive nodes
    uint16_t object_count;    ///< 9 x nodes + 1
    uint8_t max_channels;     ///< highest of all nodes
    uint8_t reserved_9[3];
    nc_module* first_module;                ///< first drive node
    nc_object* first_object;                ///< first object of the first node
    begin_hook_function* begin_hook;        ///< `cyclicBeginFunction`, 0 = none
    void* begin_argument;                   ///< the library's `McList`
    cyclic_data_function* cyclic_data_hook; ///< `TcFunctCyclicPlkData`, 0 = none
    void* cyclic_data_argument;             ///< the library's `McList`
    uint32_t cycle_time_stamp;              ///< µs, every NC cycle
    uint32_t us_per_tick;                   ///< 1
    uint32_t nc_cycle_us;                   ///< cycle time of the NC task class, µs
    uint8_t nc_task_class;                  ///< number of the NC task class
    uint8_t reserved_49[3];
    tc_entry task_class[8];   ///< class c at [c - 1]
    uint32_t nc_tolerance_us; ///< tolerance of the NC task class, µs
};
static_assert(sizeof(MC_NC_LIST) == 120);
