#include "entrances/clients/client_allocation.h"

#include "actions.h"
#include "core/state/error_entry.h"
#include "core/state/locks.h"
#include "core/state/object_search.h"
#include "core/texts/message_text.h"
#include "data_module.h"
#include "entrances/actions/action_dispatcher.h"
#include "entrances/clients/cyclic_data_allocation.h"
#include "entrances/clients/library_services.h"
#include "entrances/web/web_diagnostics.h"
#include "network/trace/library_entries.h"

#include <algorithm>
#include <string_view>

namespace nc_manager
{
namespace
{

// Types that are no object types.
constexpr uint16_t node_data_type = 272;

constexpr uint16_t global_objects_address = 1;

/// Functions are handed out as addresses, like records.
template <typename Function>
void* address_of(Function* function)
{
    return reinterpret_cast<void*>(function);
}

void* global_selection(global_block& manager, uint16_t selector)
{
    switch (selector) {
    case NCALLOC_NC_LIST: return &manager;
    case NCALLOC_CFG_HEADER: return manager.configuration;
    case NCALLOC_CNC_ACTION_FN: return address_of(CNC_ncaction_hw);
    case NCALLOC_PARSTRUCT_ACTION_FN: return address_of(McNcaction_pParStruct);
    case NCALLOC_MAN_INFO: return &manager.info;
    case NCALLOC_MESSAGE_TEXT_FN: return address_of(message_text_export);
    case NCALLOC_NET_TRACE_MC_FB_FN: return address_of(NetTraceInfo_MC_FB);
    case NCALLOC_CNC_AXES: return manager.cnc_axes;
    case NCALLOC_ENTER_ERROR_RECORD_FN: return address_of(EnterErrorRecord);
    case NCALLOC_NET_TRACE_PARDAT6B_FN: return address_of(NetTraceInfo_pardat6B);
    case NCALLOC_HW_INFO_FN: return address_of(DraxisHwInfoVersionIndependent);
    case NCALLOC_NWC_GLOBAL: return &manager.network_coupling;
    default: return nullptr;
    }
}

void* emulation_selection(global_block& manager, uint16_t instance)
{
    return instance >= 1 && instance <= std::size(manager.emulation) ? &manager.emulation[instance - 1]
                                                                     : nullptr;
}

/// What belongs to the manager itself; 0 when the arguments name something else.
void* select(global_block& manager, uint16_t type, uint16_t channel)
{
    switch (type) {
    case ncalloc_any: return global_selection(manager, channel);
    case NCALLOC_PXC_CFG: return emulation_selection(manager, channel);
    case NCALLOC_SIM_CFG: return channel == 1 ? &manager.simulation : nullptr;
    default: return nullptr;
    }
}

/// The web diagnostics show own axes only.
bool has_diagnosed_axis(const global_block& manager)
{
    const nc_depl_rec* const end = manager.deployment + manager.deployment_count;
    return std::any_of(static_cast<const nc_depl_rec*>(manager.deployment), end,
                       [](const nc_depl_rec& record) {
                           return record.owner == software_id::nc &&
                                  (record.object_type == ncAXIS || record.object_type == ncV_AXIS);
                       });
}

/// Trace objects and manager object.
uint16_t hand_out_global_object(const global_block& manager, nc_object* object, void** out)
{
    if (object == nullptr)
        return action_status::nothing_matches;
    *out = object->user_structure;
    if (manager.init_error.number != 0)
        return action_status::init_error;
    object->flags |= object_flag::commands_allowed;
    if (!(object->flags & object_flag::blocked))
        object->enabled = 1;
    return action_status::accepted;
}

uint16_t hand_out_object(global_block& manager, drive_node& node, uint16_t type, uint16_t channel, void** out)
{
    nc_object* const object = findObject(node, type, static_cast<uint16_t>(channel - 1));
    if (object == nullptr || (type == ncV_AXIS && !node.channel_state[object->channel].virtual_axis_enabled))
        return action_status::nothing_matches;
    *out = program_structure(*object);
    return ncalloc_standard_nc_obj(manager, node, *object);
}

} // namespace

uint16_t ncalloc_hw(uint16_t network_kind, uint16_t node_address, uint16_t type, uint16_t channel, void** out)
{
    global_block& manager = *the_manager;
    *out = nullptr;
    if (node_address == ncalloc_any && network_kind == ncalloc_network_kind) {
        if (void* const selected = select(manager, type, channel)) {
            *out = selected;
            return action_status::accepted;
        }
    }
    if (node_address == ncalloc_any && network_kind == ncalloc_hvc_network_kind && type == ncalloc_any &&
        channel == NCALLOC_HVC_ACTION_FN) {
        if (!has_diagnosed_axis(manager))
            return action_status::nothing_matches;
        *out = address_of(HvcMotionAction_Frame);
        return action_status::accepted;
    }

    if (type == nc_object_type::multi_axis_trace || type == nc_object_type::manager) {
        if (network_kind != ncalloc_network_kind || node_address != global_objects_address)
            return action_status::nothing_matches;
        if (type == nc_object_type::multi_axis_trace && channel == 2)
            return hand_out_global_object(manager, manager.diagnostics.trace_object, out);
        if (channel != 1)
            return action_status::nothing_matches;
        return hand_out_global_object(
            manager, type == nc_object_type::manager ? manager.manager_object : manager.trace_object, out);
    }

    drive_node* const node = findDriveNode(manager, network_kind, static_cast<uint8_t>(node_address >> 8),
                                           static_cast<uint8_t>(node_address));
    if (node == nullptr)
        return action_status::nothing_matches;
    if (type == node_data_type) {
        *out = &node->frame_counter;
        return action_status::accepted;
    }
    if (is_cyclic_data_type(type))
        return allocate_cyclic_data(*node, type, channel, out);
    return hand_out_object(manager, *node, type, channel, out);
}

uint16_t ncaccess_hw(uint8_t mode, const char* name, void** out, MC_NC_LIST* list)
{
    global_block& manager = *static_cast<global_block*>(list);
    *out = nullptr;
    const std::string_view wanted = name;
    nc_depl_rec* const end = manager.deployment + manager.deployment_count;
    const nc_depl_rec* const record =
        std::find_if(manager.deployment, end, [&](const nc_depl_rec& candidate) {
            return std::string_view(candidate.name) == wanted;
        });
    if (record == end)
        return action_status::nothing_matches;
    if (record->object == nullptr)
        return action_status::object_invalid;
    *out = program_structure(*record->object);
    if (mode == ncaccess_look_up_only)
        return action_status::accepted;
    return ncalloc_standard_nc_obj(manager, node_of(*record->object), *record->object);
}

uint16_t ncalloc_standard_nc_obj(global_block& manager, drive_node& node, nc_object& object)
{
    if (!object.deployed)
        set_nc_object_in_use_without_nc_mapping(manager, node, object);
    if (node.init_error.number != 0)
        return action_status::init_error;
    if (!node.channel_state[object.channel].exists)
        return action_status::channel_missing;
    enable_nc_object_cmd(node, object);
    return action_status::accepted;
}

void enable_nc_object_cmd(drive_node& node, nc_object& object)
{
    object.flags |= object_flag::commands_allowed;
    module_object_of(node, object.channel).flags |= object_flag::commands_allowed;
}

void set_nc_object_in_use_without_nc_mapping(global_block& manager, drive_node& node, nc_object& object)
{
    const CriticalSectionGuard guard(manager.global_data);
    if (object.in_use)
        return;
    object.in_use = 1;
    ++node.objects_without_deployment;
}

} // namespace nc_manager
