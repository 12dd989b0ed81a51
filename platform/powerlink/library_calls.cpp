// The functions of powerlink.h.
#include "powerlink.h"

#include <cstring>

#include "powerlink/driver.h"
#include "runtime/platform_call.h"
#include "task_classes.h"

using namespace platform;
using namespace platform::powerlink;

namespace
{

constexpr uint32_t wrong_ident = 0xFFFF;
constexpr uint32_t request_outstanding = 0x200;

Status get_ident(const Target*, NameQuestion& request)
{
    // 0 is no ident, so it serves as the answer for a missing name and for an unknown one.
    request.answer = request.name != nullptr ? driver().ident_of(std::string(request.name)) : 0;
    return request.answer != 0 ? status::done : status::powerlink_name_unknown;
}

/// A device is an interface, or a station that has named channels.
const PlkBus* bus_of_device(const std::string& name)
{
    for (const auto& bus : driver().buses()) {
        // Keys are pairs of device and channel. The search gives the first key that is not below
        // this one, which may belong to another device already, so the name is compared again.
        const auto channel = bus->channels.lower_bound({name, ""});
        if (channel != bus->channels.end() && channel->first.first == name)
            return bus.get();
    }
    // No channels under this name: it can still be that of an interface.
    return driver().find_bus(name);
}

Status get_bus_number(const Target*, NameQuestion& request)
{
    const PlkBus* bus = request.name != nullptr ? bus_of_device(request.name) : nullptr;
    if (bus == nullptr)
        return status::powerlink_name_unknown;
    request.answer = bus->number;
    return status::done;
}

Status get_interface_parameters(const Target* target, InterfaceParameters& parameters)
{
    // The target is used without a test here and in get_of_bus() and get_of_drive(), because
    // plAction() has act() turn away unknown handles for them.
    parameters = {.cycle_us = target->bus->cycle,
                  .second_cycle_us = target->bus->cycle,
                  .output_task_class = target->bus->output_task_class};
    return status::done;
}

// The member is a template argument, so that each instance has the signature that act() expects
// and one body serves several codes.
template <auto member>
Status get_of_bus(const Target* target, uint32_t& value)
{
    value = target->bus->*member;
    return status::done;
}

template <auto member>
Status get_of_drive(const Target* target, uint32_t& value)
{
    // The handle may stand for an interface or a broadcast channel, which have no drive.
    if (target->drive == nullptr)
        return status::no_such_object;
    value = target->drive->*member;
    return status::done;
}

Status get_interface_value(const Target*, uint32_t& value)
{
    value = 0;
    return status::done;
}

Status get_channel_information(const Target*, ChannelQuestion& information)
{
    // The question names no bus, so all are searched in the order of their creation and the first
    // match answers.
    for (const auto& bus : driver().buses()) {
        const auto found = bus->channels.find({information.device, information.channel});
        if (found == bus->channels.end())
            continue;
        const NamedChannel& channel = found->second;
        information.attribute = channel.attribute;
        information.bit_offset = channel.bit_offset;
        information.bit_length = channel.bit_length;
        information.data_type = channel.data_type;
        information.direction = channel.direction;
        information.frame_node = channel.node;
        return status::done;
    }
    return status::powerlink_name_unknown;
}

Status get_mapped_object(const Target*, MappingQuestion& object)
{
    // An unknown name gives ident 0, for which find() returns NULL. "PL1" is known but has no
    // drive and is refused too.
    const Target* node = driver().find(driver().ident_of(std::string(object.node)));
    if (node == nullptr || node->drive == nullptr)
        return status::powerlink_name_unknown;
    // An absent drive is reported as such before its layout is asked, whatever the layout would
    // say.
    if (node->drive->state() == node_state::absent)
        return status::node_inactive;
    FramePiece piece{};
    if (const Status failed = node->drive->layout.find(object.object, object.subindex, piece))
        return failed;
    // The layout counts bytes, the answer bits: a piece at 12 with 20 bytes becomes offset 96 and
    // length 160.
    object.bit_offset = static_cast<uint16_t>(8 * piece.offset);
    object.bit_length = static_cast<uint16_t>(8 * piece.length);
    return status::done;
}

Status get_task_class_information(const Target*, TaskClassTiming& information)
{
    // Kept aside because the whole record is written anew below.
    const uint8_t task_class = information.task_class;
    uint32_t cycle = 0;
    if (const Status failed = GetTaskclassCycleTime(task_class, &cycle))
        return failed;
    // Without a bus, the cycle of the task class also stands for that of the network; otherwise
    // the first bus counts.
    information = {.task_class = task_class,
                   .synchron = 1,
                   .sys_cycle = system_tick,
                   .pl_cycle = driver().buses().empty() ? cycle : driver().buses().front()->cycle,
                   .tc_cycle = cycle,
                   .min_out_time = cycle,
                   .max_out_time = cycle};
    return status::done;
}

/// Calls the action when the buffer holds its record and the handle, where the action needs one, stands for something.
template <class Record>
Status act(Status (*action)(const Target*, Record&), uint32_t handle, bool needs_target, void* buffer,
           uint32_t size)
{
    // NULL for an unknown handle, and passed on like that to actions that need no target. These
    // must not use it.
    const Target* target = driver().find(handle);
    if (needs_target && target == nullptr)
        return status::no_such_object;
    // A larger buffer is accepted; only the bytes of the record are read and written.
    if (buffer == nullptr || size < sizeof(Record))
        return status::wrong_argument;
    // The action works on a copy, so the buffer needs no alignment and stays unchanged when the
    // action fails. Records must be plain data for this.
    Record record;
    std::memcpy(&record, buffer, sizeof record);
    const Status result = action(target, record);
    if (result == status::done)
        std::memcpy(buffer, &record, sizeof record);
    return result;
}

/// "DRAXIS-Q2 12345 @1 Serial_Number=42"
std::string text_of(const PluggedComponent& component)
{
    std::string text = component.type_name != nullptr ? component.type_name : "station";
    text += ' ' + std::to_string(component.product_code) + " @" + std::to_string(component.position);
    for (uint32_t i = 0; i < component.attribute_count; ++i) {
        const PluggedAttribute& attribute = component.attributes[i];
        // The number is written only when the attribute has no text.
        text += std::string(" ") + attribute.name + '=' +
                (attribute.text != nullptr ? attribute.text : std::to_string(attribute.number));
    }
    return text;
}

Status plug(uint32_t handle, const void* entry, uint32_t size)
{
    const Target* target = driver().find(handle);
    // Only the ident of a name such as "IF1.ST3" is accepted. "PL1/3" may mean the same drive but
    // has an ident of another kind.
    if (target == nullptr || target->kind != TargetKind::tree_node)
        return status::no_such_object;
    // A call without an entry succeeds and leaves the list as it is.
    if (entry == nullptr)
        return status::done;
    // The size must match exactly, unlike in act(), where a larger buffer will do.
    if (size != sizeof(PluggedComponent))
        return status::wrong_argument;
    // Stored as text, so the caller's entry is not needed after the call. hwtreeShowEx() prints
    // the list.
    target->drive->plugged_entries.push_back(text_of(*static_cast<const PluggedComponent*>(entry)));
    return status::done;
}

} // namespace

Status plAction(uint32_t handle, uint32_t code, void* buffer, uint32_t size)
{
    PLATFORM_CALL(plAction);
    // Comes before any look at handle and buffer, so a test gets its status even for a call that
    // would fail otherwise.
    if (const auto refused = driver().refused_actions.find(code); refused != driver().refused_actions.end())
        return refused->second;
    switch (code) {
    // The flag tells whether the handle must be known. Where it is false, the record itself names
    // what is asked for.
    case pl_action::get_ident: return act(get_ident, handle, false, buffer, size);
    case pl_action::device_to_bus_number: return act(get_bus_number, handle, false, buffer, size);
    case pl_action::get_interface_value: return act(get_interface_value, handle, true, buffer, size);
    case pl_action::get_interface_parameters:
        return act(get_interface_parameters, handle, true, buffer, size);
    case pl_action::get_prescale: return act(get_of_bus<&PlkBus::prescale>, handle, true, buffer, size);
    case pl_action::get_protocol_version:
        return act(get_of_bus<&PlkBus::protocol_version>, handle, true, buffer, size);
    case pl_action::get_station_flags:
        return act(get_of_drive<&SimulatedDrive::station_flags>, handle, true, buffer, size);
    case pl_action::get_station_value:
        return act(get_of_drive<&SimulatedDrive::station_value>, handle, true, buffer, size);
    case pl_action::get_channel_information: return act(get_channel_information, handle, false, buffer, size);
    case pl_action::get_pdo_information: return act(get_mapped_object, handle, false, buffer, size);
    case pl_action::get_task_class_information:
        return act(get_task_class_information, handle, false, buffer, size);
    // These bypass act(), as the entry is only read and may be missing.
    case pl_action::node_plugged:
    case pl_action::node_unplugged: return plug(handle, buffer, size);
    default: return status::not_implemented;
    }
}

uint32_t plState(uint32_t ident)
{
    PLATFORM_CALL(plState);
    const Target* target = driver().find(ident);
    if (target == nullptr)
        return wrong_ident;
    // Must be asked before the line below: this channel has no drive and would otherwise report
    // the state of the bus.
    if (target->kind == TargetKind::broadcast_requests)
        return target->bus->broadcast_outstanding() ? request_outstanding : 0;
    // Nodes, tree nodes and request channels of a drive give the drive's state, interfaces and the
    // message channel that of the bus.
    return target->drive != nullptr ? target->drive->state() : target->bus->state;
}

Status plCECreate(const char* name, void* memory, uint32_t task_class, uint32_t* handle)
{
    PLATFORM_CALL(plCECreate);
    // The driver keeps the address and copies in every cycle of the task class, so the memory must
    // last until the data points are ended. The handle is set only on success.
    return driver().create_data_point(name, memory, task_class, *handle);
}

Status plAcycOpen(const char* name, uint32_t, uint32_t* handle)
{
    PLATFORM_CALL(plAcycOpen);
    const uint32_t opened = driver().open_channel(name);
    if (opened == 0)
        return status::powerlink_name_unknown;
    *handle = opened;
    return status::done;
}

Status plAcycWrite(uint32_t handle, const void* frame, uint32_t length, uint32_t* written)
{
    PLATFORM_CALL(plAcycWrite);
    const Target* target = driver().find(handle);
    // Relies on the order of TargetKind: the channels come last, from node_requests on. A new kind
    // must be put on the right side of it.
    if (target == nullptr || target->kind < TargetKind::node_requests)
        return status::no_such_object;
    *written = length;
    // The length has been reported as written by now, so only the status tells whether the drive
    // took the frame.
    if (target->kind == TargetKind::node_requests)
        return target->drive->send(frame, length);
    // Neither a broadcast nor a message reports a failure: both end with done.
    if (target->kind == TargetKind::broadcast_requests)
        target->bus->send_to_all(frame, length);
    else
        target->bus->messages.emplace_back(static_cast<const char*>(frame), length);
    return status::done;
}

Status plAcycRead(uint32_t handle, void* buffer, uint32_t size, uint32_t* length)
{
    PLATFORM_CALL(plAcycRead);
    const Target* target = driver().find(handle);
    if (target == nullptr || target->kind < TargetKind::node_requests)
        return status::no_such_object;
    // Only the channel of a single drive can have an answer to fetch. For the others the length is
    // left untouched.
    return target->kind == TargetKind::node_requests ? target->drive->receive(buffer, size, *length)
                                                     : status::nothing_received;
}

Status plGetNodeInfo(const char* node_name, void* buffer, uint32_t size)
{
    PLATFORM_CALL(plGetNodeInfo);
    // The lookup also enters a known node in the driver's list of targets, as opening it by name
    // would.
    if (node_name == nullptr || driver().ident_of(std::string(node_name)) == 0)
        return status::powerlink_name_unknown;
    // The answer is all zeros. The buffer is not tested, so it must hold the given size.
    std::memset(buffer, 0, size);
    return status::done;
}

// Found by the modules that bind the whole library, and never called.

Status plConfig()
{
    PLATFORM_CALL(plConfig);
    return status::done;
}

Status plCEDelete(uint32_t)
{
    PLATFORM_CALL(plCEDelete);
    // Data points go all at once, in Driver::end_data_points(); there is no way to remove a single
    // one.
    return status::no_such_object;
}

Status plAcycClose(uint32_t)
{
    PLATFORM_CALL(plAcycClose);
    // The ident of a channel lasts as long as the driver, so nothing is released here.
    return status::no_such_object;
}

Status plAcycInvite(uint32_t)
{
    PLATFORM_CALL(plAcycInvite);
    return status::no_such_object;
}
