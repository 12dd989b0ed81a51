/*
 * Streams a parameter list to a drive as write requests through the channel's cyclic slot and
 * matches the answers by an 8-bit sequence number, so several requests can be open at once.
 * begin_stream sets up the state and then `active`; after that the cyclic functions go from nodes
 * to channels, where an answer is taken in before a request is sent. `list.entry` points at the
 * next unsent entry, while request_sequence and expected_sequence enclose what is still
 * unanswered. The stream ends when `active` is cleared and pauses with slot_wanted.
 */
#include "core/streams/network_cycle.h"

#include "core/channels/cyclic_parameter_slot.h"
#include "core/channels/list_entry.h"
#include "core/channels/parameter_types.h"
#include "core/state/error_entry.h"
#include "core/state/network_trace.h"
#include "core/state/object_parts.h"
#include "error_numbers.h"
#include "publish.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

/// So many old answers may still come after a newer one has been matched.
constexpr uint8_t old_answers = 2;

// True when the next expected number is one past the last request. The cast is needed because the
// sum is an int: after request 255 it must give 0, not 256.
bool all_answered(const network_cycle& stream)
{
    return stream.expected_sequence == static_cast<uint8_t>(stream.request_sequence + 1);
}

/// The entry that was sent with this sequence number: the numbers follow each other like the entries.
const uint8_t* entry_of(const network_cycle& stream, const user_list& list, uint8_t sequence)
{
    // Counts back from `list.entry`, which already stands behind the last entry sent. With
    // request_sequence 1 and sequence 255 the difference wraps to 2, and the result lies three
    // entries back.
    const auto sent_after = static_cast<uint8_t>(stream.request_sequence - sequence);
    return list.entry - (sent_after + 1) * list.entry_size;
}

/// The error stays in the channel's record, where the list's command finds it. Returns true when the stream ends.
bool fail(channel_record& channel, const nc_err_rec& error)
{
    channel.error = error;
    channel.net_cycle.flags |= network_cycle::failed;
    return true;
}

void trace_frame(const drive_node& node, const nc_object& object, uint32_t code, const cyc_par_chan& frame)
{
    wr_net_trace(manager_of(node), code, &frame, frame.command, frame.sequence,
                 static_cast<uint8_t>(object.object_type), static_cast<uint8_t>(object.channel));
}

// --- Sending

/// Returns true when the stream ends with an error.
bool NcNetCyc_ParRequ(drive_node& node, nc_object& object)
{
    channel_record& channel = channel_of(node, object);
    network_cycle& stream = channel.net_cycle;
    user_list& list = channel.user;
    // Nothing new goes out while hprio is pending or after an error answer. The stream goes on all
    // the same, because answers to earlier requests may still be open.
    if (channel.hprio.pending != 0 || (stream.flags & network_cycle::error_answered))
        return false;
    const uint16_t par_id = par_id_of_entry(list.entry);
    if (reserved_for_library(par_id) && !list.library_caller)
        return fail(channel, {par_id, error::parameter_reserved_for_library, reserved_request::of_list});
    uint8_t data[8];
    uint16_t length = 0;
    if (const uint16_t number = read_list_entry(manager_of(node), list.header->mode, list.entry, data, length,
                                                parameter_list_errors))
        return fail(channel, {par_id, number, list.index});

    parameter_slot& slot = slot_of(node, object);
    cyc_par_chan& request = slot.output.request;
    request.par_id = par_id;
    std::memcpy(request.data, data, sizeof data);
    request.command = slot.command_base + write_request;
    stream.request_sequence = request.sequence + 1;
    publish(request.sequence, stream.request_sequence); // the drive takes the request when this byte changes
    trace_frame(node, object, node.trace_code.cyclic_write_request, request);
    // The first request fixes the first number to wait for; from then on only matched answers may
    // advance it.
    if (!(stream.flags & network_cycle::begun)) {
        stream.expected_sequence = stream.request_sequence;
        stream.flags |= network_cycle::begun;
    }
    list.entry += list.entry_size;
    ++list.index;
    if (list.entry > stream.last_entry)
        stream.flags |= network_cycle::all_sent;
    return false;
}

// --- Answers

enum class answer
{
    none,
    expected,
    wrong
};

answer NcNetCyc_TestNewParResp(drive_node& node, nc_object& object)
{
    channel_record& channel = channel_of(node, object);
    network_cycle& stream = channel.net_cycle;
    parameter_slot& slot = slot_of(node, object);
    const cyc_par_chan response = slot.input.response;
    if (response.sequence == stream.response_sequence)
        return answer::none;
    // Remembered before it is judged, so that an ignored answer isn't examined again in the next
    // cycle.
    stream.response_sequence = response.sequence;
    trace_frame(node, object,
                response.command & write_request ? node.trace_code.cyclic_write_response
                                                 : node.trace_code.cyclic_read_response,
                response);
    // Before the first match a wrong number is just passed over and the timeout keeps running.
    // After it, with 10 expected, 9 and 8 are late answers (behind 1 and 2), while 7 gives 3 and
    // 11 wraps to 255: both end the stream.
    if (response.sequence != stream.expected_sequence) {
        const auto behind = static_cast<uint8_t>(stream.expected_sequence - response.sequence);
        if (!(stream.flags & network_cycle::answer_matched) || behind <= old_answers)
            return answer::none;
        fail(channel, {.number = error::net_cycle_response_unexpected});
        return answer::wrong;
    }
    stream.flags |= network_cycle::answer_matched;
    ++stream.expected_sequence;
    slot.response_par_id = response.par_id;
    // An error answer has a marker in place of the parameter id, so the id is looked up in the
    // list by sequence number. It still counts as expected, which lets the other open requests be
    // matched before the stream ends.
    if (response.par_id == error_answer) {
        nc_err_rec error{.par_id = par_id_of_entry(entry_of(stream, channel.user, response.sequence))};
        read_error_answer(response.data, error);
        write_err_rec(object, error);
        stream.flags |= network_cycle::error_answered;
    }
    return answer::expected;
}

/// What the drive has taken is copied to where the caller remembers it.
void keep_written_value(const user_list& list, const uint8_t* sent)
{
    const auto& entry = *reinterpret_cast<const par_entry_shadow*>(sent);
    if (list.header->mode == par_list_mode::library_shadow && entry.shadow != nullptr)
        std::memcpy(entry.shadow, entry.value, std::min<size_t>(entry.width, sizeof entry.value));
}

/// Returns true when the stream ends.
bool NcNetCyc_ParResp(drive_node& node, nc_object& object)
{
    channel_record& channel = channel_of(node, object);
    network_cycle& stream = channel.net_cycle;
    parameter_slot& slot = slot_of(node, object);
    switch (NcNetCyc_TestNewParResp(node, object)) {
    case answer::wrong: return true;
    case answer::expected:
        slot.elapsed = 0;
        // The match has already advanced expected_sequence, so the answered entry is the one
        // before it; the conversion to uint8_t turns 0 - 1 into 255.
        if (slot.response_par_id != error_answer)
            keep_written_value(channel.user, entry_of(stream, channel.user, stream.expected_sequence - 1));
        break;
    case answer::none:
        // With no request open no time is counted. The slot is given up only here, when no answer
        // of the stream is outstanding.
        if (all_answered(stream)) {
            if (channel.hprio.pending != 0)
                stream.flags |= network_cycle::slot_wanted;
            return false;
        }
        // Counts calls without a matching answer: a timeout of 100 fails at the 101st. The error
        // names the oldest unanswered entry.
        if (++slot.elapsed > node.net_cycle_timeout)
            return fail(channel, {par_id_of_entry(entry_of(stream, channel.user, stream.expected_sequence)),
                                  error::net_cycle_response_timeout,
                                  node.net_cycle_timeout * manager_of(node).network_cycle.tick_us});
        return false;
    }
    // Having all answers isn't enough: with slow sending that also happens in the middle of the
    // list.
    constexpr uint8_t complete = network_cycle::all_sent | network_cycle::error_answered;
    return (stream.flags & complete) && all_answered(stream);
}

} // namespace

bool begin_stream(global_block& manager, drive_node& node, nc_object& object, uint16_t trailing)
{
    channel_record& channel = channel_of(node, object);
    const user_list& list = channel.user;
    const uint32_t entries = list.header->length / list.entry_size;
    // At least one entry must remain to be streamed; otherwise `entries - trailing - 1` below
    // would wrap.
    if (!manager.network_cycle.enabled || !node.net_cycle_enabled || trailing >= entries)
        return false;
    parameter_slot& slot = slot_of(node, object);
    slot.elapsed = 0;
    // Numbering continues from what the slot holds, so the answer already lying there isn't taken
    // for a new one. Members not named here return to their defaults, flags included. With 10
    // entries of 8 bytes and 2 trailing, last_entry lies 56 bytes after `list.entry`.
    channel.net_cycle = {.request_sequence = slot.output.request.sequence,
                         .response_sequence = slot.input.response.sequence,
                         .object = &object,
                         .last_entry = list.entry + (entries - trailing - 1) * list.entry_size};
    publish(channel.net_cycle.active, 1); // from now on the other task works on it
    return true;
}

void NcNetCyc_NcChannel_Funct(drive_node& node, uint8_t channel_index)
{
    channel_record& channel = node.channel_state[channel_index];
    network_cycle& stream = channel.net_cycle;
    if (!stream.active || (stream.flags & network_cycle::slot_wanted))
        return;
    nc_object& object = *stream.object;
    if (stream.flags & network_cycle::begun) {
        if (NcNetCyc_ParResp(node, object)) {
            stream.active = 0;
            return;
        }
    } else if (channel.hprio.pending != 0) {
        stream.flags |= network_cycle::slot_wanted;
    }
    if (stream.flags & (network_cycle::slot_wanted | network_cycle::all_sent))
        return;
    // A net_cycle_factor of 3 gives a request on every third call: the countdown is set to 3, two
    // calls lower it to 1, and the next one sends. Answers are read on each call regardless.
    if (stream.countdown > 1) {
        --stream.countdown;
        return;
    }
    stream.countdown = node.net_cycle_factor;
    if (NcNetCyc_ParRequ(node, object))
        stream.active = 0;
}

void NcNetCyc_NcMod_Funct(drive_node& node)
{
    for (uint8_t channel = 0; channel < channels_per_node; ++channel) {
        if (node.channel_state[channel].exists)
            NcNetCyc_NcChannel_Funct(node, channel);
    }
}

void NcNetCyc_Global_Funct(global_block& manager, uint8_t task_class)
{
    if (!manager.network_cycle.enabled)
        return;
    for (drive_node& node : nodes(manager)) {
        if (node.net_cycle_enabled && node.net_cycle_task_class == task_class)
            NcNetCyc_NcMod_Funct(node);
    }
}

} // namespace nc_manager
