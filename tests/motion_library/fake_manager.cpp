#include "fake_manager.h"

#include "actions.h"
#include "module_entry.h"
#include "system_globals.h"

extern "C" int32_t Init(int32_t phase);
extern "C" int32_t exitMCLibrary(int32_t phase);

using namespace motion_library;

namespace
{
FakeManager* the_manager;

void keep_event(MC_NC_LIST*, nc_user_head*, uint16_t, uint16_t code, uint16_t fb_id, uint16_t info, uint16_t)
{
    the_manager->events.push_back({code, fb_id, info});
}

uint16_t keep_error(MC_NC_LIST*, DRX40AXIS_typ*, const nc_err_rec* record)
{
    the_manager->errors.push_back(*record);
    return 0;
}

void no_text(MC_NC_LIST*, nc_msg_text_req*, uint16_t) {}

uint16_t no_action(MC_NC_LIST*, void*, uint32_t, uint16_t, uint16_t, uint16_t) { return 0; }

void set_limits(DRX40AXIS_typ& axis)
{
    axis.limits.speed_pos = axis.limits.speed_neg = 100000;
    axis.limits.accel_pos = axis.limits.decel_pos = axis.limits.accel_neg = axis.limits.decel_neg = 1000000;
    axis.limits.sw_end_pos = 8000000;
    axis.limits.sw_end_neg = -8000000;
    axis.basis_move.speed_pos = axis.basis_move.speed_neg = 10000;
    axis.basis_move.accel_pos = axis.basis_move.decel_pos = 100000;
    axis.basis_move.accel_neg = axis.basis_move.decel_neg = 100000;
    axis.basis_move.speed_override = axis.basis_move.accel_override = 10000;
}

SystemGlobals& globals() { return *reinterpret_cast<SystemGlobals*>(*GetRpsAnchorAddress(0)); }
} // namespace

std::vector<uint16_t> SentList::par_ids() const
{
    std::vector<uint16_t> ids;
    for (const SentEntry& entry : entries)
        ids.push_back(entry.par_id);
    return ids;
}

FakeManager::FakeManager(std::vector<FakeNode> nodes)
{
    the_manager = this;
    initError = 0;
    for (const FakeNode& description : nodes) {
        nc_module& node = nodes_.emplace_back();
        node.network_kind = ncalloc_network_kind + description.interface;
        node.node = static_cast<uint8_t>(nodes_.size());
        node.channel_count = description.channels;
        node.mc_ncaction = act;
        node.network_cycle_us = 1000;
        node.multiplex_prescale = 1;
        node.network_initialised = 1;
        for (uint16_t index = 0; index < description.channels; ++index)
            add_channel(node, channels_.emplace_back(), index, description);
    }
    for (size_t i = 1; i < nodes_.size(); ++i)
        nodes_[i - 1].next = &nodes_[i];

    nc_list = {.revision = 2,
               .manager_version = 0x5240,
               .module_count = static_cast<uint16_t>(nodes_.size()),
               .first_module = &nodes_.front(),
               .us_per_tick = 1,
               .nc_cycle_us = 1000,
               .nc_task_class = 1};
    nc_list.task_class[1].cycle_us = 2000;
    net_global.head.size = sizeof(net_global);
    net_global.head.manager_version = 0x5240;
    trace.head.size = sizeof(trace);
    trace.head.manager_version = 0x5240;

    element_ = {
        .revision = 2, .kind = nc_list_kind::nc_manager, .mc_nc_list = &nc_list, .ncalloc_hw = allocate};
    globals().ncElements = reinterpret_cast<uint32_t>(&element_);
}

FakeManager::~FakeManager()
{
    stop_library();
    globals().ncElements = 0;
}

void FakeManager::add_channel(nc_module& node, Channel& channel, uint16_t index, const FakeNode& description)
{
    nc_object** link = &node.first_object;
    while (*link != nullptr)
        link = &(*link)->next;
    for (int i = 0; i < 2; ++i) {
        nc_object& object = channel.object[i];
        DRX40AXIS_typ& axis = channel.axis[i];
        object = {.user_structure = &axis.head,
                  .self = &object,
                  .kind = nc_object_kind::nc,
                  .channel_present = 1,
                  .object_type = i == 0 ? ncAXIS : ncV_AXIS,
                  .channel = index,
                  .deployed = 1,
                  .module = &node,
                  .axis_record = &channel.record[i]};
        axis.head = {.nc_object = &object,
                     .size = sizeof(axis),
                     .interface_type = description.interface,
                     .node = node.node,
                     .object_type = object.object_type,
                     .channel = index,
                     .name = "axis"};
        axis.hw_info.drive_type = drive_type::emulated;
        axis.simulation.mode = 1;
        axis.controller.ready = 1;
        set_limits(axis);
        *link = &object;
        link = &object.next;
    }
    nc_cyc_block& cyclic = node.cyclic[index];
    cyclic.to_drive = {.created = 1, .data = channel.to_drive, .length = sizeof(channel.to_drive)};
    cyclic.from_drive = {.created = 1, .data = channel.from_drive, .length = sizeof(channel.from_drive)};
    cyclic.monitor = {.created = 1, .data = channel.monitor, .length = sizeof(channel.monitor)};
    node.channel[index].status_block = &channel.status;
}

void FakeManager::start_library() { Init(1); }

void FakeManager::stop_library() { exitMCLibrary(1); }

void FakeManager::cycle(int count)
{
    for (; count > 0; --count) {
        nc_list.cycle_time_stamp += nc_list.nc_cycle_us;
        const auto due = std::move(answers_);
        answers_.clear();
        for (const auto& answer : due)
            answer();
        for (Channel& channel : channels_)
            channel.from_drive[0] = channel.to_drive[0]; // the drive answers at once
        if (nc_list.begin_hook != nullptr)
            nc_list.begin_hook(nc_list.begin_argument);
    }
}

void FakeManager::power_up()
{
    for (Channel& channel : channels_) {
        for (DRX40AXIS_typ& axis : channel.axis) {
            axis.network.initialised = 1;
            axis.homing.homed = 1;
        }
    }
    cycle(30);
    for (Channel& channel : channels_) {
        for (DRX40AXIS_typ& axis : channel.axis) {
            axis.controller.on = 1;
            library_object(axis).axisState = state_standstill;
            library_object(axis).poweredByLibrary = 1;
        }
    }
    lists.clear();
    commands.clear();
    written.clear();
}

uint16_t FakeManager::allocate(uint16_t, uint16_t node, uint16_t type, uint16_t channel, void** out)
{
    FakeManager& self = *the_manager;
    if (node == ncalloc_any) {
        switch (channel) {
        case NCALLOC_NC_LIST: *out = &self.nc_list; return self.list_status;
        case NCALLOC_MESSAGE_TEXT_FN: *out = reinterpret_cast<void*>(no_text); return 0;
        case NCALLOC_NET_TRACE_MC_FB_FN: *out = reinterpret_cast<void*>(keep_event); return 0;
        case NCALLOC_ENTER_ERROR_RECORD_FN: *out = reinterpret_cast<void*>(keep_error); return 0;
        case NCALLOC_PARSTRUCT_ACTION_FN: *out = reinterpret_cast<void*>(no_action); return 0;
        default: return action_status::nothing_matches;
        }
    }
    if (type == nc_object_type::manager)
        *out = &self.net_global;
    else if (type == nc_object_type::multi_axis_trace)
        *out = &self.trace;
    else
        return action_status::nothing_matches;
    return 0;
}

uint16_t FakeManager::act(nc_object* object, uint16_t subject, uint16_t action, uint16_t fb_id)
{
    FakeManager& self = *the_manager;
    auto& axis = *reinterpret_cast<DRX40AXIS_typ*>(object->user_structure);
    if (self.next_result) {
        const uint16_t result = *self.next_result;
        self.next_result.reset();
        return result;
    }
    self.commands.push_back({&axis, subject, action, fb_id});
    return self.accept(axis, subject, action, fb_id);
}

uint16_t FakeManager::accept(DRX40AXIS_typ& axis, uint16_t subject, uint16_t action, uint16_t fb_id)
{
    nc_service_req& service = axis.service;
    const auto next_cycle = [this](auto answer) { answers_.push_back(answer); };

    if (subject == ncPAR_LIST && action == ncREAD) {
        take_read_list(axis, fb_id);
    } else if (subject == ncPAR_LIST) {
        take_list(axis, action, fb_id);
    } else if (subject == ncDATA_BLOCK) {
        axis.data_block.done = axis.data_block.error = 0;
        next_cycle([this, &block = axis.data_block] {
            std::memcpy(block.buffer, &position_data, block.buffer_length);
            block.done = 1;
        });
    } else if (subject == ncSERVICE && action == ncINFO) {
        const auto type = types.find(service.par_id);
        service.answer = type != types.end() ? type->second.first : 7;
        service.info_length = type != types.end() ? type->second.second : 4;
    } else if (subject == ncSERVICE && action == ncWRITE) {
        const auto* value = static_cast<const uint8_t*>(service.data_address);
        written.push_back({service.par_id, {value, value + 4}});
        next_cycle([&service] { service.answer = service.par_id; });
    } else if (subject == ncSERVICE && action == ncREAD) {
        next_cycle([this, &service] {
            const int32_t value = parameters[service.par_id];
            std::memcpy(service.data_address, &value, sizeof(value));
            service.answer = service.par_id;
        });
    } else if (subject == ncGLOBAL) {
        next_cycle([&axis] { axis.global_init_done = 1; });
    } else if (subject == ncNC_SYS_RESTART) {
        next_cycle([&axis] { axis.network.os_started = 0; });
    } else if (subject == ncCONTROLLER) {
        next_cycle([&axis] { axis.controller.on = 1; });
    } else if (subject == ncMOVE && action == ncSTOP) {
        next_cycle([&axis] {
            nc_axis_record& record = *axis.head.nc_object->axis_record;
            axis.movement = {};
            if (record.stop_mode == stop_mode::quickstop)
                axis.controller.on = 0;
            record.stop_mode = record.stop_busy = record.stop_lock = 0;
        });
    } else if (subject == ncHOMING) {
        axis.homing.homed = 0;
        next_cycle([this, &axis] {
            if (home)
                home(axis);
            axis.homing.homed = 1;
            axis.head.nc_object->module->channel[axis.head.channel].status_block->status_word |= 0x200;
        });
    } else if (subject == ncMESSAGE) {
        axis.message.errors = axis.message.warnings = axis.message.fb_errors = 0;
    }
    return 0;
}

void FakeManager::take_list(DRX40AXIS_typ& axis, uint16_t action, uint16_t fb_id)
{
    auto& header = *static_cast<McObjParArray*>(axis.service.data_address);
    const auto* entry = static_cast<const par_entry_shadow*>(header.entries);
    SentList list = {&axis, action, fb_id, header.flagWord, header.mode, {}};
    for (uint32_t i = 0; i < header.length / sizeof(*entry); ++i)
        list.entries.push_back({entry[i].par_id, {entry[i].value, entry[i].value + 8}});
    lists.push_back(list);

    header.processed = 0;
    header.done = header.error = header.refused = 0;
    if ((header.flagWord & par_list_flag::movement) != 0) {
        axis.movement = {ncSETUP, 0};
        axis.basis_move.target_reached = 0;
    }
    if (list_end == ListEnd::none)
        return;
    answers_.push_back([this, &header, entry, end = list_end] {
        const uint32_t count = header.length / sizeof(*entry);
        for (uint32_t i = 0;
             end == ListEnd::done && header.mode == par_list_mode::library_shadow && i < count; ++i) {
            if (entry[i].shadow != nullptr)
                std::memcpy(entry[i].shadow, entry[i].value, entry[i].width);
        }
        header.done = end == ListEnd::done;
        header.error = end == ListEnd::error;
        header.refused = end == ListEnd::refused;
        header.processed = count;
    });
}

/// Only the position data are read with a list: their length, then one segment after the other.
void FakeManager::take_read_list(DRX40AXIS_typ& axis, uint16_t fb_id)
{
    auto& header = *static_cast<McObjParArray*>(axis.service.data_address);
    const auto* entry = static_cast<const par_entry_address*>(header.entries);
    const uint32_t count = header.length / sizeof(*entry);
    lists.push_back({&axis, ncREAD, fb_id, header.flagWord, header.mode, {}});
    for (uint32_t i = 0; i < count; ++i)
        lists.back().entries.push_back({entry[i].par_id, {}});

    header.processed = 0;
    header.done = header.error = header.refused = 0;
    answers_.push_back([this, &header, entry, count, end = list_end] {
        constexpr size_t segment = 6;
        const auto* data = reinterpret_cast<const uint8_t*>(&position_data);
        for (uint32_t i = 1; i < count; ++i)
            std::memcpy(entry[i].value, data + (i - 1) * segment, segment);
        header.done = end == ListEnd::done;
        header.error = end == ListEnd::error;
        header.processed = count;
    });
}
