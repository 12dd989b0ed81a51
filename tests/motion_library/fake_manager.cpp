/*
 * Plays the NC manager for the motion library in memory, so that tests need no drive. The
 * constructor builds nodes, channels and axes, links them into `nc_list` and publishes the entry
 * record through the system globals; this must be done before the library is started. Commands of
 * the library arrive in `act`, which records them and runs the handler for their subject and
 * action. Handlers that take time put an answer into `answers_`, and `cycle` delivers these before
 * it exchanges cyclic data and calls the library's begin hook.
 */
#include "fake_manager.h"

#include "actions.h"
#include "block_parameter.h"
#include "drive_parameters.h"
#include "drive_status.h"
#include "module_entry.h"
#include "parameter_ids.h"
#include "system_globals.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <utility>

extern "C" int32_t Init(int32_t phase);
extern "C" int32_t exitMCLibrary(int32_t phase);

using namespace motion_library;

namespace
{
// The callbacks below are plain function pointers without room for an instance, so they reach the
// manager through this pointer. The constructor sets it, which means that the manager built last
// gets all calls.
FakeManager* the_manager;

void keep_event(MC_NC_LIST*, nc_user_head*, uint16_t, uint16_t code, uint16_t fb_id, uint16_t info, uint16_t)
{
    the_manager->events.push_back({code, fb_id, info});
}

// Stores a copy, so a test can look at the record after the library has reused its own.
uint16_t keep_error(MC_NC_LIST*, DRX40AXIS_typ*, const nc_err_rec* record)
{
    the_manager->errors.push_back(*record);
    return 0;
}

void no_text(MC_NC_LIST*, nc_msg_text_req*, uint16_t) {}

uint16_t no_action(MC_NC_LIST*, void*, uint32_t, uint16_t, uint16_t, uint16_t) { return 0; }

// The basic movement values stay well below the limits, for example speed 10000 against 100000, so
// a test can raise them without reaching a limit.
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

/// Returns the bytes of a parameter's value as the manager copies them; nothing for a parameter that the table lacks.
std::optional<uint8_t> length_in_table(uint16_t par_id)
{
    // Numbers of library instances have no rows of their own. Clearing the low three bits and
    // subtracting the offset leads eight neighbouring numbers to one row.
    if (par_id >= block_parameter(drive_block::Type::logic, 0, drive_block::first_library_instance))
        par_id = (par_id & ~7) - drive_block::library_offset;
    // The binary search needs the table sorted by `par_id`. For a number in a gap it stops at the
    // next larger row, hence the comparison before the length is used.
    const auto* row =
        std::ranges::lower_bound(parid::drive_parameters, par_id, {}, &parid::drive_parameter::par_id);
    return row->par_id == par_id ? std::optional(row->length) : std::nullopt;
}

// The anchor holds the address of the globals as a number, so it is read first and then turned
// into a pointer.
SystemGlobals& globals() { return *reinterpret_cast<SystemGlobals*>(*GetRpsAnchorAddress(0)); }
} // namespace

// Keeps the order of sending and any duplicates, so a test can compare the whole sequence.
std::vector<uint16_t> SentList::par_ids() const
{
    std::vector<uint16_t> ids;
    for (const SentEntry& entry : entries)
        ids.push_back(entry.par_id);
    return ids;
}

// Needs at least one node, because `nc_list` takes the address of the first.
FakeManager::FakeManager(std::vector<FakeNode> nodes)
{
    the_manager = this;
    initError = 0;
    add_handlers();
    for (const FakeNode& description : nodes) {
        // Both containers are deques: growing at the end leaves earlier elements in place, and the
        // records hold pointers to each other.
        nc_module& node = nodes_.emplace_back();
        node.network_kind = ncalloc_network_kind + description.interface;
        // The size is taken after the node was added, so node numbers start at 1.
        node.node = static_cast<uint8_t>(nodes_.size());
        node.channel_count = description.channels;
        node.mc_ncaction = act;
        node.network_cycle_us = 1000;
        node.multiplex_prescale = 1;
        node.network_initialised = 1;
        // Channels of all nodes share one sequence. With nodes of two and one channels, `axis(2)`
        // is channel 0 of the second node.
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
    // Entry 1 belongs to the task class chosen above; its cycle is two NC cycles long.
    nc_list.task_class[1].cycle_us = 2000;
    net_global.head.size = sizeof(net_global);
    net_global.head.manager_version = 0x5240;
    trace.head.size = sizeof(trace);
    trace.head.manager_version = 0x5240;

    element_ = {
        .revision = 2, .kind = nc_list_kind::nc_manager, .mc_nc_list = &nc_list, .ncalloc_hw = allocate};
    // The globals keep the address in 32 bits, so this builds only where a pointer fits into them.
    // `element_` has to stay in place as long as it is published.
    globals().ncElements = reinterpret_cast<uint32_t>(&element_);
}

// The library is shut down while the entry record is still published and the members still exist;
// only then is the address withdrawn.
FakeManager::~FakeManager()
{
    stop_library();
    globals().ncElements = 0;
}

// Gives a channel its real axis and its virtual axis, appends both to the node's object list and
// connects the channel's cyclic buffers.
void FakeManager::add_channel(nc_module& node, Channel& channel, uint16_t index, const FakeNode& description)
{
    // `link` points to the pointer that has to be filled next, so an empty list and the end of a
    // filled one need no separate cases.
    nc_object** link = &node.first_object;
    while (*link != nullptr)
        link = &(*link)->next;
    for (int i = 0; i < 2; ++i) {
        nc_object& object = channel.object[i];
        DRX40AXIS_typ& axis = channel.axis[i];
        // `act` casts `user_structure` back to the whole axis, so `head` must remain the first
        // member of the axis record.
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
        // The second object goes behind the first: a node with two channels lists axis 0, virtual
        // axis 0, axis 1, virtual axis 1.
        link = &object.next;
    }
    nc_cyc_block& cyclic = node.cyclic[index];
    cyclic.to_drive = {.created = 1, .data = channel.to_drive, .length = sizeof(channel.to_drive)};
    cyclic.from_drive = {.created = 1, .data = channel.from_drive, .length = sizeof(channel.from_drive)};
    cyclic.monitor = {.created = 1, .data = channel.monitor, .length = sizeof(channel.monitor)};
    // Both axes of the channel share this status block, so a homing of either one sets the bit for
    // both.
    node.channel[index].status_block = &channel.status;
}

void FakeManager::start_library() { Init(1); }

void FakeManager::stop_library() { exitMCLibrary(1); }

// The order within a cycle matters: answers first, then cyclic data, then the library, which thus
// sees the results of its earlier commands.
void FakeManager::cycle(int count)
{
    for (; count > 0; --count) {
        // The time moves on before anything else, so answers and hook see the new stamp; three
        // cycles add 3000.
        nc_list.cycle_time_stamp += nc_list.nc_cycle_us;
        // Taking the answers out first lets an answer queue another one: that one waits for the
        // next cycle and does not disturb this loop.
        const auto due = std::move(answers_);
        answers_.clear();
        for (const auto& answer : due)
            answer();
        for (Channel& channel : channels_)
            exchange_cyclic_data(channel);
        // The hook is null until one has been entered in the list, so cycles may run without a
        // started library.
        if (nc_list.begin_hook != nullptr)
            nc_list.begin_hook(nc_list.begin_argument);
    }
}

/// The drive answers at once, with the record that was asked for. It knows the slots as the library has booked them.
void FakeManager::exchange_cyclic_data(Channel& channel)
{
    constexpr int first_value = 2;
    // Echoed before the check below, so this byte is answered even when the library has no object
    // for the channel yet.
    channel.from_drive[0] = channel.to_drive[0];
    if (p_mc_list == nullptr || channel.object[0].mc_obj == nullptr)
        return;
    const McObj& object = library_object(channel.axis[0]);
    const CyclicDataArea& data = object.mcMod->cyclic;
    for (const CyclicWriteSlot& slot : data.writeSlot) {
        // `byteMap` gives the width at the slot's offset: a two-byte value at offset 3 comes from
        // bytes 5 and 6 of the buffer. The target is an `int32_t`; a narrower value leaves its
        // other bytes as they were.
        if (slot.parId != 0 && slot.valid != 0)
            std::memcpy(&parameters[slot.parId], &channel.to_drive[first_value + slot.offset],
                        data.byteMap[slot.offset]);
    }
    // Only the remainder picks the record, so a larger selector value still leads to a booked one.
    const int record = channel.to_drive[first_value + data.selectorSlot] % most_records;
    // The slots of all records lie in one array with a fixed share for each. With four entries per
    // record, record 2 starts at slot 8.
    const CyclicReadSlot* slot = &data.readSlot[record * object.mcNode->layout->recordEntries];
    for (int i = 0; i < data.record[record].entries(); ++i) {
        // Looked up with `find`, so nothing is added to the map. A parameter that a test has not
        // set leaves its old bytes in the buffer.
        if (const auto value = parameters.find(slot[i].parId); value != parameters.end())
            std::memcpy(&channel.from_drive[first_value + slot[i].recordOffset], &value->second,
                        slot[i].size);
    }
}

// Needs a started library, since it writes into the library's own axis objects.
void FakeManager::power_up()
{
    for (Channel& channel : channels_) {
        for (DRX40AXIS_typ& axis : channel.axis) {
            axis.network.initialised = 1;
            axis.homing.homed = 1;
        }
    }
    // An answer takes one cycle, so the library gets enough of them to go through its start-up
    // commands.
    cycle(30);
    for (Channel& channel : channels_) {
        for (DRX40AXIS_typ& axis : channel.axis) {
            axis.controller.on = 1;
            // No `MC_Power` runs here, so the state it would leave behind is entered by hand.
            library_object(axis).axisState = state_standstill;
            library_object(axis).poweredByLibrary = 1;
        }
    }
    // Drops the traffic of the start-up, so a test finds only its own. `events` and `errors` are
    // kept.
    lists.clear();
    commands.clear();
    written.clear();
}

// With `ncalloc_any` the channel number selects a record or callback; otherwise the object type
// does, and each node gets the same record.
uint16_t FakeManager::allocate(uint16_t, uint16_t node, uint16_t type, uint16_t channel, void** out)
{
    FakeManager& self = *the_manager;
    if (node == ncalloc_any) {
        switch (channel) {
        // The pointer is handed out even when `list_status` reports a failure.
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
    // A result set by the test serves one command only. That command is neither recorded nor
    // handled.
    if (self.next_result) {
        const uint16_t result = *self.next_result;
        self.next_result.reset();
        return result;
    }
    self.commands.push_back({&axis, subject, action, fb_id});
    // An exact action wins over `any_action`. A subject with neither is accepted and gets no
    // answer.
    auto handler = self.handlers.find({subject, action});
    if (handler == self.handlers.end())
        handler = self.handlers.find({subject, any_action});
    // The handler gets a copy, because a further command from within it could move the elements of
    // `commands`.
    if (handler != self.handlers.end())
        handler->second(SentCommand(self.commands.back()));
    return action_status::accepted;
}

// An entry in `types` wins. A parameter that neither `types` nor the table knows counts as type 7
// with four bytes.
std::pair<uint16_t, uint16_t> FakeManager::type_of(uint16_t par_id) const
{
    const auto type = types.find(par_id);
    return type != types.end() ? type->second
                               : std::pair<uint16_t, uint16_t>{7, length_in_table(par_id).value_or(4)};
}

void FakeManager::add_handlers()
{
    // Turns a change to an axis into a handler that makes it one cycle later. The axis pointer is
    // copied, since the command is gone by then.
    const auto in_next_cycle = [this](auto answer) {
        return [this, answer](const SentCommand& command) {
            next_cycle([answer, axis = command.axis] { answer(*axis); });
        };
    };

    handlers[{ncPAR_LIST, any_action}] = [this](const SentCommand& command) {
        // The library flag is masked only for this choice; the recorded action still carries it.
        const bool reads = (command.action & ~action_flag::library) == ncREAD;
        (this->*(reads ? &FakeManager::take_read_list : &FakeManager::take_list))(
            *command.axis, command.action, command.fb_id);
    };
    handlers[{ncDATA_BLOCK, any_action}] = [this](const SentCommand& command) {
        nc_data_block& block = command.axis->data_block;
        block.done = block.error = 0;
        next_cycle([this, &block] {
            // The data is copied when the answer is due, so a test can change `position_data`
            // until then. The buffer must not be longer than that record.
            std::memcpy(block.buffer, &position_data, block.buffer_length);
            block.done = 1;
        });
    };
    // `act` looks for the exact action number, so each service is entered with and without the
    // library flag.
    for (const uint16_t flag : {uint16_t{0}, action_flag::library}) {
        handlers[{ncSERVICE, ncINFO | flag}] = [this](const SentCommand& command) {
            nc_service_req& service = command.axis->service;
            std::tie(service.answer, service.info_length) = type_of(service.par_id);
        };
        handlers[{ncSERVICE, ncWRITE | flag}] = [this](const SentCommand& command) {
            nc_service_req& service = command.axis->service;
            const auto* value = static_cast<const uint8_t*>(service.data_address);
            // The bytes are taken at once and filled up with zeros, so `as` can read a wider type.
            // `parameters` does not change, and a later read returns what the test has set there.
            written.push_back({service.par_id, {value, value + type_of(service.par_id).second}});
            written.back().value.resize(sizeof(par_entry_shadow::value));
            // Zero stands for an answer still to come; the parameter number marks it as complete.
            service.answer = 0;
            next_cycle([&service] { service.answer = service.par_id; });
        };
        handlers[{ncSERVICE, ncREAD | flag}] = [this](const SentCommand& command) {
            nc_service_req& service = command.axis->service;
            service.answer = 0;
            next_cycle([this, &service] {
                read_into(service.data_address, service.par_id);
                service.answer = service.par_id;
            });
        };
    }
    handlers[{ncGLOBAL, any_action}] = in_next_cycle([](DRX40AXIS_typ& axis) { axis.global_init_done = 1; });
    handlers[{ncNC_SYS_RESTART, any_action}] =
        in_next_cycle([](DRX40AXIS_typ& axis) { axis.network.os_started = 0; });
    handlers[{ncCONTROLLER, any_action}] = in_next_cycle([](DRX40AXIS_typ& axis) { axis.controller.on = 1; });
    handlers[{ncMOVE, ncSTOP}] = in_next_cycle([](DRX40AXIS_typ& axis) {
        nc_axis_record& record = *axis.head.nc_object->axis_record;
        axis.movement = {};
        // Has to be looked at before the stop fields are cleared below. Other stops leave the
        // controller on.
        if (record.stop_mode == stop_mode::quickstop)
            axis.controller.on = 0;
        record.stop_mode = record.stop_busy = record.stop_lock = 0;
    });
    handlers[{ncHOMING, any_action}] = [this](const SentCommand& command) {
        DRX40AXIS_typ& axis = *command.axis;
        axis.homing.homed = 0;
        next_cycle([this, &axis] {
            // Runs before `homed` is set, so a test can place the axis first.
            if (home)
                home(axis);
            axis.homing.homed = 1;
            axis.head.nc_object->module->channel[axis.head.channel].status_block->status_word |=
                drive_status::HOMED;
        });
    };
    // Takes effect within the command itself, without waiting for a cycle.
    handlers[{ncMESSAGE, any_action}] = [](const SentCommand& command) {
        command.axis->message.errors = command.axis->message.warnings = command.axis->message.fb_errors = 0;
    };
}

void FakeManager::read_into(void* destination, uint16_t par_id)
{
    // A parameter that no test has set reads as zero and is in the map from then on. At most four
    // bytes are copied, so the rest of a longer one stays untouched.
    const int32_t value = parameters[par_id];
    std::memcpy(destination, &value, std::min<size_t>(sizeof value, type_of(par_id).second));
}

// Records the list at once and lets the answer of the next cycle mark its end. The header and
// entries are read again then, so they must stay in place until that cycle.
void FakeManager::take_list(DRX40AXIS_typ& axis, uint16_t action, uint16_t fb_id)
{
    auto& header = *static_cast<McObjParArray*>(axis.service.data_address);
    const auto* entry = static_cast<const par_entry_shadow*>(header.entries);
    SentList list = {&axis, action, fb_id, header.flagWord, header.mode, {}};
    for (uint32_t i = 0; i < header.length / sizeof(*entry); ++i) {
        list.entries.push_back({entry[i].par_id, {entry[i].value, entry[i].value + 8}});
        // A record may be given in part, or with more members than this parameter takes; a number may not.
        const uint8_t length = length_in_table(entry[i].par_id).value_or(0);
        // True for lengths such as 1, 2, 4 and 8. A length of 6 or the 0 of an unknown parameter
        // skips the check, while a width of 2 for a four-byte number fails.
        if (std::has_single_bit(length) && std::has_single_bit(entry[i].width)) {
            // The plus signs turn the bytes into integers, so a failure prints numbers and not
            // characters.
            EXPECT_EQ(+entry[i].width, +length) << "width of the value for parameter " << entry[i].par_id;
        }
    }
    lists.push_back(list);

    header.processed = 0;
    header.done = header.error = header.refused = 0;
    // The axis counts as moving from the command on, not from the answer.
    if ((header.flagWord & par_list_flag::movement) != 0) {
        axis.movement = {ncSETUP, 0};
        axis.basis_move.target_reached = 0;
    }
    // The list stays on its way for good: recorded, but without done, error or refused.
    if (list_end == ListEnd::none)
        return;
    // `list_end` is copied now, so a later change by the test affects later lists only.
    answers_.push_back([this, &header, entry, end = list_end] {
        const uint32_t count = header.length / sizeof(*entry);
        for (uint32_t i = 0;
             end == ListEnd::done && header.mode == par_list_mode::library_shadow && i < count; ++i) {
            // The library's copy of a value follows only after a successful list, and only for
            // entries that name one.
            if (entry[i].shadow != nullptr)
                std::memcpy(entry[i].shadow, entry[i].value, entry[i].width);
        }
        header.done = end == ListEnd::done;
        header.error = end == ListEnd::error;
        header.refused = end == ListEnd::refused;
        header.processed = count;
    });
}

/// Segments of a data block come from `position_data`, all other values from `parameters`.
void FakeManager::take_read_list(DRX40AXIS_typ& axis, uint16_t action, uint16_t fb_id)
{
    auto& header = *static_cast<McObjParArray*>(axis.service.data_address);
    const auto* entry = static_cast<const par_entry_address*>(header.entries);
    const uint32_t count = header.length / sizeof(*entry);
    lists.push_back({&axis, action, fb_id, header.flagWord, header.mode, {}});
    // Nothing is sent in a read list, so the entries carry just the parameter numbers.
    for (uint32_t i = 0; i < count; ++i)
        lists.back().entries.push_back({entry[i].par_id, {}});

    header.processed = 0;
    header.done = header.error = header.refused = 0;
    // Values are delivered whatever `list_end` says. It decides only the marks, and `refused` and
    // `none` set neither of them.
    answers_.push_back([this, &header, entry, count, end = list_end] {
        constexpr size_t segment = 6;
        const auto* data = reinterpret_cast<const uint8_t*>(&position_data);
        for (uint32_t i = 0; i < count; ++i) {
            if (entry[i].par_id == parid::read_block_segment ||
                entry[i].par_id == parid::read_last_block_segment)
                std::memcpy(entry[i].value, std::exchange(data, data + segment), segment);
            else
                read_into(entry[i].value, entry[i].par_id);
        }
        header.done = end == ListEnd::done;
        header.error = end == ListEnd::error;
        header.processed = count;
    });
}
