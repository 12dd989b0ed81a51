#include "frame/network_channels/master_send.h"

#include "frame/axis_checks.h"
#include "frame/axis_request.h"
#include "frame/hand_over.h"
#include "frame/network_channels/receive_channels.h"
#include "state/library_records.h"

#include "actions.h"
#include "error_numbers.h"

#include <algorithm>

namespace motion_library
{

namespace
{

constexpr uint8_t standard_option = 1;

McMod& channels_of(const DRX40AXIS_typ* axis) { return *object_of(axis).mcMod; }
NetCouplingRequest& coupling_of(const DRX40AXIS_typ* axis) { return object_of(axis).networkRequest.coupling; }

TransferResult fail(MasterSendRequest& request, uint16_t error)
{
    request.errorId = error;
    return TransferResult::error;
}

/// Returns whether the library knows the master. One that is disabled in the deployment belongs to another controller.
bool is_known(const DRX40AXIS_typ* master)
{
    const nc_object* object = master->head.nc_object;
    return object != nullptr && object->mc_obj != nullptr && object->plcopen_disabled == 0;
}

/// Returns the parameter that is transferred; 0 when only a send channel is named, and it is not known what that carries.
uint16_t transferred_parameter(const MasterSendRequest& request)
{
    if (request.parId != 0 || !is_known(request.master))
        return request.parId;
    if (request.receiverOnly)
        return channels_of(request.master).sendChannel[request.sendChannel].parId;
    return par_id(object_of(request.master), Slot::set_position);
}

bool channel_numbers_valid(const MasterSendRequest& request)
{
    return request.requestedSendChannel <= send_channels &&
           request.requestedReceiveChannel <= receive_channels &&
           (!request.receiverOnly || request.requestedSendChannel != 0);
}

enum class Answer : uint8_t
{
    not_asked,
    pending,
    done,
    error
};

Answer answer_of(const DRX40AXIS_typ* axis, uint8_t channel_key)
{
    if (channel_key == 0)
        return Answer::not_asked;
    const NetCouplingRequest& coupling = coupling_of(axis);
    if (coupling.error != 0)
        return Answer::error;
    return coupling.done != 0 ? Answer::done : Answer::pending;
}

Answer sender_answer(const MasterSendRequest& request) { return answer_of(request.master, request.sendKey); }
Answer receiver_answer(const MasterSendRequest& request)
{
    return answer_of(request.slave, request.receiveKey);
}

// ---- The sender

/// Sets `request.sendChannel`. Returns 0 or an error.
uint16_t choose_send_channel(MasterSendRequest& request, uint16_t par_id)
{
    const auto& channels = channels_of(request.master).sendChannel;
    if (request.requestedSendChannel != 0) {
        request.sendChannel = request.requestedSendChannel - 1;
        const NetSendChannel& channel = channels[request.sendChannel];
        const bool others = channel.active != 0 && channel.parId != par_id && channel.assigned == 0;
        return others ? error::master_channel_in_use : 0;
    }
    const auto shared = [&](const NetSendChannel& c) { return c.parId == par_id && c.assigned == 0; };
    auto* channel = std::ranges::find_if(channels, [&](auto& c) { return shared(c) && c.active != 0; });
    if (channel == std::end(channels))
        channel = std::ranges::find_if(channels, shared);
    if (channel == std::end(channels))
        channel = std::ranges::find(channels, 0, &NetSendChannel::active);
    if (channel == std::end(channels))
        return error::no_free_send_channel;
    request.sendChannel = static_cast<uint8_t>(channel - channels);
    return 0;
}

bool can_send(const DRX40AXIS_typ* axis)
{
    const McObj& object = object_of(axis);
    return object.mcNode->ncModule->cyclic[object.ncObject->channel].drive_to_drive.created != 0;
}

TransferResult configure_sender(MasterSendRequest& request, uint16_t fb_id)
{
    const bool sender_only = request.slave == nullptr;
    if (!sender_only && on_one_drive_channel(request.master, request.slave))
        return TransferResult::same_drive;

    AxisRequest access(request.master, request.masterListKey, request.line);
    McMod& drive = channels_of(request.master);
    ScopedKey send_lock(drive.sendLock, request.sendKey, static_cast<bool>(access));
    if (!send_lock)
        return TransferResult::busy;
    if (!can_send(request.master))
        return fail(request, error::no_free_send_channel);
    if (!channel_numbers_valid(request))
        return fail(request, error::input_parameter_invalid);
    const uint16_t par_id = transferred_parameter(request);
    if (const uint16_t error = choose_send_channel(request, par_id))
        return fail(request, error);

    const NetSendChannel& channel = drive.sendChannel[request.sendChannel];
    if (channel.active != 0 && channel.parId == par_id) {
        if (sender_only)
            return TransferResult::done;
        request.state = channel_setup::receiver;
        return TransferResult::busy;
    }
    NetCouplingRequest& coupling = coupling_of(request.master);
    coupling = {.par_id = par_id,
                .send_channel = static_cast<uint8_t>(request.sendChannel + 1),
                .interpolation_mode = keep_interpolation};
    if (access.send(ncNET_COUPLING, ncSEND, &coupling, fb_id, coupling.done, coupling.error)) {
        send_lock.keep();
        request.state = sender_only ? channel_setup::sender_answer : channel_setup::receiver;
    }
    return TransferResult::busy;
}

void release_sender(MasterSendRequest& request)
{
    unlockPositionSend(request.master, request.sendKey);
    unlockMcObjParArray(request.master, request.masterListKey);
}

/// Takes the answer of the sender: its channel counts only from now on.
void end_sender(MasterSendRequest& request, Answer answer)
{
    if (answer == Answer::done)
        channels_of(request.master).sendChannel[request.sendChannel] = {
            .parId = transferred_parameter(request),
            .active = 1,
            .assigned = request.requestedSendChannel != 0};
    release_sender(request);
}

/// Ends with the error of the sender. The manager also answers with an error for a drive that it has lost, and the
/// frame takes the keys of one that is back.
TransferResult sender_failed(MasterSendRequest& request, Answer answer)
{
    const bool lost = answer == Answer::not_asked || is_lost(request.master);
    return fail(request, lost ? error::connection_lost : error::drive_error);
}

// ---- The receiver

/// Returns whether the request can use the channel together with those who follow it already. A receiver alone must not
/// turn it to another send channel: that may carry nothing, or another value as soon as its user likes.
bool has_same_value(const NetReceiveChannel& channel, const MasterSendRequest& request)
{
    if (channel.source != request.master || channel.parId != transferred_parameter(request))
        return false;
    return !request.receiverOnly || channel.configured == 0 || channel.sendChannel == request.sendChannel;
}

/// Sets `request.receiveChannel`. Returns 0 or an error.
uint16_t choose_receive_channel(MasterSendRequest& request)
{
    const auto same_value = [&](const NetReceiveChannel& channel) {
        return has_same_value(channel, request);
    };
    const auto& channels = channels_of(request.slave).receiveChannel;
    if (request.requestedReceiveChannel != 0) {
        request.receiveChannel = request.requestedReceiveChannel - 1;
        const NetReceiveChannel& channel = channels[request.receiveChannel];
        return may_take_by_number(channel) || same_value(channel) ? 0 : error::slave_channel_in_use;
    }
    return choose_shared_channel(channels, same_value, request.receiveChannel);
}

/// Returns `done` when the request is on its way; at every other result nothing of the slave is held.
TransferResult request_receiver(MasterSendRequest& request, uint16_t fb_id)
{
    if (!channel_numbers_valid(request))
        return fail(request, error::input_parameter_invalid);
    if (request.receiverOnly) {
        if (on_one_drive_channel(request.master, request.slave))
            return TransferResult::same_drive;
        request.sendChannel = request.requestedSendChannel - 1;
    }
    const McObj& slave = object_of(request.slave);
    if (request.token != 0 && slave.axisState == state_error_stop)
        return fail(request, error::synchronized_movement_not_possible);
    if (request.token != 0 && !is_claimed(slave, fb_id, request.token))
        return TransferResult::aborted;

    ScopedKey receive_lock(slave.mcMod->receiveLock, request.receiveKey);
    if (!receive_lock)
        return TransferResult::busy;
    if (const uint16_t error = choose_receive_channel(request))
        return fail(request, error);
    AxisRequest access(request.slave, request.slaveListKey, request.line);
    if (!access)
        return TransferResult::busy;
    NetCouplingRequest& coupling = coupling_of(request.slave);
    coupling = {.master_axis = request.master,
                .send_channel = static_cast<uint8_t>(request.sendChannel + 1),
                .receive_channel = static_cast<uint8_t>(request.receiveChannel + 1),
                .interpolation_mode = request.option};
    if (!access.send(ncNET_COUPLING, ncRECEIVE, &coupling, fb_id, coupling.done, coupling.error))
        return TransferResult::busy;
    receive_lock.keep();
    return TransferResult::done;
}

/// Asks the slave's drive to receive. The sender's answer is taken here already. Two drives that send each other values
/// would otherwise each keep their own list while they wait for the other's.
TransferResult configure_receiver(MasterSendRequest& request, uint16_t fb_id)
{
    const Answer sender = sender_answer(request);
    if (sender == Answer::error) {
        release_sender(request);
        return sender_failed(request, sender);
    }
    const TransferResult result = request_receiver(request, fb_id);
    if (sender == Answer::done) {
        if (result == TransferResult::error)
            release_sender(request); // nobody will listen: the channel stays free
        else
            end_sender(request, sender);
    }
    if (result != TransferResult::done)
        return sender == Answer::pending ? TransferResult::busy : result;
    request.state = sender == Answer::pending ? channel_setup::sender_answer : channel_setup::receiver_answer;
    return TransferResult::busy;
}

/// Notes what the slave receives now. A channel that has the value already keeps its interpolation unless one is named.
/// If it is shared it stays so: once reserved, it could be set to another value under the couplings that follow it.
void note_receiver(const MasterSendRequest& request)
{
    NetReceiveChannel& channel = channels_of(request.slave).receiveChannel[request.receiveChannel];
    const uint16_t par_id = transferred_parameter(request);
    if (channel.configured == 0 || channel.parId != par_id || channel.source != request.master)
        channel = {.parId = par_id,
                   .source = request.master,
                   .configured = 1,
                   .reserved = request.requestedReceiveChannel != 0,
                   .option = standard_option};
    channel.sendChannel = request.sendChannel;
    if (request.option != keep_interpolation)
        channel.option = request.option;
}

void end_receiver(MasterSendRequest& request, Answer answer)
{
    if (answer == Answer::done)
        note_receiver(request);
    unlockPositionReceive(request.slave, request.receiveKey);
    unlockMcObjParArray(request.slave, request.slaveListKey);
}

TransferResult wait_for_receiver(MasterSendRequest& request)
{
    const Answer receiver = receiver_answer(request);
    if (receiver == Answer::pending)
        return TransferResult::busy;
    end_receiver(request, receiver);
    return receiver == Answer::done ? TransferResult::done : fail(request, error::drive_error);
}

TransferResult wait_for_sender(MasterSendRequest& request)
{
    const Answer sender = sender_answer(request);
    const Answer receiver = receiver_answer(request);
    if (sender == Answer::pending || (sender != Answer::done && receiver == Answer::pending))
        return TransferResult::busy;
    end_sender(request, sender);
    if (sender != Answer::done) {
        if (receiver != Answer::not_asked)
            end_receiver(request, Answer::error); // it listens to nothing: the channel stays free
        return sender_failed(request, sender);
    }
    if (request.slave == nullptr)
        return TransferResult::done;
    request.state = channel_setup::receiver_answer;
    return wait_for_receiver(request);
}

} // namespace

TransferResult MasterSendInit(MasterSendRequest& request, uint16_t fb_id)
{
    switch (request.state) {
    case channel_setup::sender: return configure_sender(request, fb_id);
    case channel_setup::receiver: return configure_receiver(request, fb_id);
    case channel_setup::sender_answer: return wait_for_sender(request);
    case channel_setup::receiver_answer: return wait_for_receiver(request);
    default: return TransferResult::busy;
    }
}

bool unlockPositionSend(const DRX40AXIS_typ* axis, uint8_t& key)
{
    return UnlockSemaphore(channels_of(axis).sendLock, key);
}
bool unlockPositionReceive(const DRX40AXIS_typ* axis, uint8_t& key)
{
    return UnlockSemaphore(channels_of(axis).receiveLock, key);
}

uint8_t FindMasterSendChannel(const DRX40AXIS_typ* axis, uint16_t par_id)
{
    const auto& channels = channels_of(axis).sendChannel;
    const auto* channel =
        std::ranges::find_if(channels, [&](auto& c) { return c.active != 0 && c.parId == par_id; });
    return channel == std::end(channels) ? 0 : static_cast<uint8_t>(channel - channels + 1);
}

uint16_t master_source(const DRX40AXIS_typ* master, const DRX40AXIS_typ* slave, uint16_t master_par_id,
                       uint8_t receive_channel)
{
    if (!on_one_drive_channel(master, slave))
        return receive_parameters[receive_channel].value;
    return master_par_id != 0 ? master_par_id : par_id(object_of(master), Slot::set_position);
}

} // namespace motion_library
