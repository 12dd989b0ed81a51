/*
 * Exchanges parameter requests and answers with a drive node, over POWERLINK or, for a virtual
 * node, through the emulation. The blocking calls take the node's request lock, send, poll until
 * an answer with the right sequence number arrives, repeat after a timeout and free the lock. A
 * caller that must not block sends with acyc_requ and polls with acyc_resp, which frees the lock
 * at the end. Multi requests keep their state per drive channel, so several can be open together;
 * they share the sequence counter with the single request. Functions of type Failed return true on
 * failure, whereas acyc_resp and nc_net_AcycMultiResp return true while waiting.
 */
#include "core/channels/acyclic_parameter_channel.h"

#include "core/channels/emulation_mailbox.h"
#include "core/channels/net_phase.h"
#include "core/state/locks.h"
#include "core/state/network_trace.h"
#include "error_numbers.h"
#include "kernel.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace nc_manager
{
namespace
{

// This and the next code are returned in place of a driver status, so they too end up as the info
// of a send error.
constexpr uint32_t still_waiting_for_answer = 1;
constexpr uint32_t broadcast_read_refused = 2;

/// An error answer is longer than the acknowledgement of a write.
constexpr uint16_t error_answer_size = acyclic_head_size + 6;

// The handle selects own channel or broadcast for POWERLINK only; a virtual node is addressed by
// its drive channel instead.
uint32_t send_frame(drive_node& node, uint32_t handle, uint8_t channel, acyc_par_frame& frame,
                    uint16_t length)
{
    uint32_t written = 0;
    return is_virtual(node) ? PXC_AcycWrite(node, channel, frame, length, written)
                            : node.powerlink->plAcycWrite(handle, &frame, length, &written);
}

uint32_t receive_frame(drive_node& node, uint8_t channel, acyc_par_frame& frame, uint16_t size)
{
    uint32_t length = 0;
    const uint32_t status = is_virtual(node)
                                ? PXC_AcycRead(node, channel, &frame, size, length)
                                : node.powerlink->plAcycRead(node.node_channel, &frame, size, &length);
    // Behind a short answer still stands the one before it.
    if (status == 0 && length >= acyclic_head_size && length < size)
        std::memset(reinterpret_cast<uint8_t*>(&frame) + length, 0, size - length);
    return status;
}

// The command byte holds the type in its low four bits and the drive channel above them: channel 2
// gives 32 + type. A type of 16 or more would change the channel.
void fill_head(acyc_par_frame& frame, uint8_t sequence, uint8_t type, uint8_t channel, uint16_t par_id)
{
    frame.sequence = sequence;
    frame.command = type + 16 * channel;
    frame.par_id = par_id;
}

void trace_frame(const drive_node& node, uint32_t code, const acyc_par_frame& frame, uint8_t value,
                 uint8_t channel)
{
    // The trace gets the address of par_id, not of the frame, so sequence and command, which stand
    // before it, are passed separately.
    wr_net_trace(manager_of(node), code, &frame.par_id, frame.command, frame.sequence, value, channel);
}

void trace_request(const drive_node& node, uint8_t channel)
{
    const acyclic_request& acyclic = node.acyclic;
    const uint32_t code = acyclic.type == read_request ? node.trace_code.acyclic_read_request
                                                       : node.trace_code.acyclic_write_request;
    trace_frame(node, code, acyclic.request, acyclic.trace_value, channel);
}

void trace_response(const drive_node& node, const acyc_par_frame& response, uint8_t value, uint8_t channel)
{
    // The direction is taken from the answer's own command byte, not from the open request, so an
    // answer that belongs to no request gets the right code as well.
    const uint32_t code = response.command & write_request ? node.trace_code.acyclic_write_response
                                                           : node.trace_code.acyclic_read_response;
    trace_frame(node, code, response, value, channel);
}

/// Segments of data blocks would fill the trace while drives are loaded, the polling of a recorder all the time.
bool request_is_traced(const drive_node& node, uint16_t par_id)
{
    // The flag acyclic_trace works in opposite directions: when set, written segments are traced
    // and read ones are not; when clear, it is the other way round. A request left out here may
    // still be entered later by trace_answer if it fails.
    switch (par_id) {
    case parid::write_block_segment: return node.acyclic_trace;
    case parid::read_block_segment: return !node.acyclic_trace;
    case parid::trace_status: return false;
    default: return true;
    }
}

// Enters a polled status only when it differs from the last one of this drive channel: after a
// last status of 5, the answers 5, 5, 6, 6 give one entry, for the first 6.
void trace_recorder_status(drive_node& node, uint8_t channel)
{
    const uint8_t status = node.acyclic.response.data[0];
    uint8_t& last = node.channel_state[channel].last_trace_status;
    if (status != last)
        trace_response(node, node.acyclic.response, node.acyclic.trace_value, channel);
    last = status;
}

// Decides whether an answer is traced, in step with request_is_traced. It needs the error number
// that take_answer has just decoded, so it must run after it.
void trace_answer(drive_node& node, uint8_t channel)
{
    const acyclic_request& acyclic = node.acyclic;
    const bool failed = acyclic.response.par_id == error_answer;
    const bool segment_read = acyclic.par_id == parid::read_block_segment && node.acyclic_trace;
    if (acyclic.trace_on_error || segment_read) {
        if (!failed)
            return;
        // The request was left out when it was sent; it is entered now so that the error answer
        // doesn't stand in the trace without its cause.
        trace_request(node, channel);
    } else if (acyclic.par_id == parid::drive_identification && failed && acyclic.error_number == 1) {
        // Older drives don't know this parameter: that is no error.
        acyc_par_frame plain{acyclic.response.sequence, acyclic.response.command, acyclic.par_id, {}};
        trace_response(node, plain, acyclic.trace_value, channel);
        return;
    } else if (acyclic.par_id == parid::write_block_segment && !node.acyclic_trace) {
        return;
    } else if (acyclic.par_id == parid::trace_status && !failed) {
        trace_recorder_status(node, channel);
        return;
    }
    trace_response(node, acyclic.response, acyclic.trace_value, channel);
}

// Matches an answer with the open request. One with another sequence number, such as a late answer
// to a request already given up, leaves `pending` set, so the caller goes on waiting.
void take_answer(drive_node& node)
{
    acyclic_request& acyclic = node.acyclic;
    acyclic.error_number = 0;
    if (acyclic.response.sequence != acyclic.sequence)
        return;
    acyclic.pending = 0;
    acyclic.response_par_id = acyclic.response.par_id;
    if (acyclic.response_par_id == error_answer) {
        nc_err_rec error{};
        read_error_answer(acyclic.response.data, error);
        acyclic.error_number = error.number;
        acyclic.error_info = error.info;
    }
}

// The unsigned 32-bit difference stays right when the counter wraps: sent at 0xFFFFFF00 and read
// at 0x00000100, it gives 512 and not a huge value.
bool timed_out(const drive_node& node, uint32_t send_time)
{
    return RtkReadUsecCounter() - send_time > node.acyclic_timeout_us;
}

nc_err_rec send_error(const drive_node& node, uint16_t par_id, request_type type, uint32_t handle,
                      uint32_t status)
{
    const bool own_channel = handle == node.node_channel;
    if (type == read_request)
        return {par_id, own_channel ? error::acyclic_read_send_failed : error::broadcast_read_send_failed,
                status};
    return {par_id, own_channel ? error::acyclic_write_send_failed : error::broadcast_write_send_failed,
            status};
}

nc_err_rec receive_error(uint16_t par_id, request_type type, uint32_t status)
{
    return {par_id,
            type == read_request ? error::acyclic_read_receive_failed : error::acyclic_write_receive_failed,
            status};
}

nc_err_rec timeout_error(const drive_node& node, uint16_t par_id, request_type type)
{
    return {par_id, type == read_request ? error::acyclic_read_timeout : error::acyclic_write_timeout,
            node.acyclic_timeout_us};
}

// The lock is cleared last: once it is free another task may take the record, and its new settings
// would be wiped by the lines above.
void release(acyclic_request& acyclic)
{
    acyclic.trace_on_error = 0;
    acyclic.service = nullptr;
    acyclic.lock = 0;
}

enum class receipt
{
    nothing,
    answered,
    failed
};

/// One attempt to take the answer; what went wrong goes into `error`.
receipt try_receive(drive_node& node, nc_err_rec& error, uint16_t par_id, request_type type, uint8_t channel)
{
    acyclic_request& acyclic = node.acyclic;
    acyclic.read_status = nc_net_AcycRead(node, channel);
    // no_frame_yet is the normal result of polling too early and no failure. Any other status ends
    // the request, and `pending` must go so that the next send isn't refused.
    if (acyclic.read_status != 0 && acyclic.read_status != no_frame_yet) {
        error = receive_error(par_id, type, acyclic.read_status);
        acyclic.pending = 0;
        return receipt::failed;
    }
    // Still set after silence and after a foreign answer. A request must be open on entry: without
    // one, silence would count as an answer.
    if (acyclic.pending)
        return receipt::nothing;
    if (acyclic.error_number == 0)
        return receipt::answered;
    error = {par_id, acyclic.error_number, acyclic.error_info};
    return receipt::failed;
}

// Polls until the request is answered, fails or has used up its repetitions; true means failure.
// The first send isn't counted in `retries`: with 2, the frame goes out up to three times, each
// with a full timeout.
bool acyc_wait_resp_execute(drive_node& node, nc_err_rec& error, uint16_t par_id, request_type type,
                            uint8_t channel, uint8_t retries)
{
    acyclic_request& acyclic = node.acyclic;
    for (;;) {
        // Read before the channel is polled. If this task was held up past the deadline, an answer
        // that came meanwhile is still taken; checked afterwards, the deadline could pass between
        // poll and check and discard it.
        const bool late = timed_out(node, acyclic.send_time);
        const receipt received = try_receive(node, error, par_id, type, channel);
        if (received != receipt::nothing)
            return received == receipt::failed;
        if (!late) {
            nc_sleep_minimim_time();
            continue;
        }
        // Needed before a repetition as well, since nc_net_AcycWrite refuses to send while a
        // request is pending.
        acyclic.pending = 0;
        if (acyclic.retries >= retries) {
            error = timeout_error(node, par_id, type);
            return true;
        }
        ++acyclic.retries;
        // The repetition keeps the sequence number, so a slow answer to an earlier attempt is
        // accepted too. The frame's data are still in place because the lock is held.
        acyclic.write_status = nc_net_AcycWrite(node, node.node_channel, acyclic.trace_value, channel);
        if (acyclic.write_status != 0) {
            error = send_error(node, par_id, type, node.node_channel, acyclic.write_status);
            return true;
        }
    }
}

void take_request_lock(drive_node& node)
{
    // The holder may be less urgent than this task: give it time.
    while (!sem_alloc(node.acyclic.lock, manager_of(node).command_locks))
        nc_sleep_milliseconds(1);
}

/// The holder of the request lock sends its request; a failure frees the lock.
bool send_or_release(drive_node& node, nc_err_rec& error, uint16_t par_id, request_type type,
                     uint16_t data_length, uint8_t value, uint8_t channel)
{
    // After success the lock stays taken, and whoever waits for the answer has to free it.
    if (!acyc_requ(node, error, par_id, type, data_length, node.node_channel, value, channel))
        return false;
    release(node.acyclic);
    return true;
}

} // namespace

uint32_t nc_net_AcycWrite(drive_node& node, uint32_t handle, uint8_t value, uint8_t channel)
{
    acyclic_request& acyclic = node.acyclic;
    const bool own_channel = handle == node.node_channel;
    // The request record and its frame are shared, so an open request must not be overwritten.
    if (acyclic.pending) {
        acyclic.trace_on_error = 0;
        return still_waiting_for_answer;
    }
    if (!own_channel && acyclic.type == read_request)
        return broadcast_read_refused;

    fill_head(acyclic.request, acyclic.sequence, acyclic.type, channel, acyclic.par_id);
    if (const uint32_t status = send_frame(node, handle, channel, acyclic.request, acyclic.request_length))
        return status;

    // The timeout counts from the successful send. A broadcast is never pending, as no answer to
    // it is awaited; that is also why a broadcast read is refused above.
    acyclic.send_time = RtkReadUsecCounter();
    acyclic.pending = own_channel;
    if (own_channel)
        acyclic.trace_value = value;
    if (acyclic.trace_on_error || !request_is_traced(node, acyclic.par_id))
        return 0;
    if (own_channel)
        trace_request(node, channel);
    else
        trace_frame(node, node.trace_code.broadcast_request, acyclic.request, value, channel);
    return 0;
}

uint32_t nc_net_AcycRead(drive_node& node, uint8_t channel)
{
    acyclic_request& acyclic = node.acyclic;
    // A write expects only the head back, yet the drive may answer with an error; the larger size
    // leaves room for its 6 bytes.
    const uint16_t size = std::max(acyclic.expected_length, error_answer_size);
    if (const uint32_t status = receive_frame(node, channel, acyclic.response, size))
        return status;
    take_answer(node);
    trace_answer(node, channel);
    return 0;
}

// Starts a request without waiting and leaves the lock alone, even on failure. Data for a write
// must already be in the request frame.
Failed acyc_requ(drive_node& node, nc_err_rec& error, uint16_t par_id, request_type type,
                 uint16_t data_length, uint32_t handle, uint8_t value, uint8_t channel)
{
    acyclic_request& acyclic = node.acyclic;
    acyclic.retries = 0;
    acyclic.type = type;
    acyclic.par_id = par_id;
    acyclic.request_length = data_length + acyclic_head_size;
    // Only requests that get an answer need a new number; a broadcast goes out with the current
    // one.
    if (handle == node.node_channel)
        ++acyclic.sequence;
    acyclic.write_status = nc_net_AcycWrite(node, handle, value, channel);
    if (acyclic.write_status == 0)
        return false;
    error = send_error(node, par_id, type, handle, acyclic.write_status);
    return true;
}

Failed acyc_wait_resp(drive_node& node, nc_err_rec& error, uint16_t par_id, request_type type,
                      uint16_t response_length, uint8_t channel, uint8_t retries)
{
    node.acyclic.expected_length = response_length + acyclic_head_size;
    const bool failed = acyc_wait_resp_execute(node, error, par_id, type, channel, retries);
    release(node.acyclic);
    return failed;
}

// If sending fails, the wait is skipped: the lock has been given up by then and may belong to
// another task.
Failed acyc_requ_wait_resp(drive_node& node, nc_err_rec& error, uint16_t par_id, request_type type,
                           uint16_t data_length, uint16_t response_length, uint8_t value, uint8_t channel,
                           uint8_t retries)
{
    take_request_lock(node);
    return send_or_release(node, error, par_id, type, data_length, value, channel) ||
           acyc_wait_resp(node, error, par_id, type, response_length, channel, retries);
}

Failed acyc_write_data(drive_node& node, nc_err_rec& error, uint16_t par_id, const void* data,
                       uint16_t length, uint16_t frame_length, uint8_t value, uint8_t channel,
                       uint8_t retries)
{
    // The lock comes before the frame is filled, since the buffer is the node's only one for
    // single requests.
    take_request_lock(node);
    uint8_t* const frame = node.acyclic.request.data;
    // Pads short values with zeros: `length` 2 and `frame_length` 6 send two bytes of data and
    // four zeros. `length` must not exceed `frame_length`, or the end of the data isn't sent.
    std::memset(frame, 0, frame_length);
    if (length != 0)
        std::memcpy(frame, data, length);
    return send_or_release(node, error, par_id, write_request, frame_length, value, channel) ||
           acyc_wait_resp(node, error, par_id, write_request, 0, channel, retries);
}

Failed acyc_read_data(drive_node& node, nc_err_rec& error, uint16_t par_id, void* data, uint16_t length,
                      uint8_t value, uint8_t channel, uint8_t retries)
{
    take_request_lock(node);
    if (send_or_release(node, error, par_id, read_request, 0, value, channel))
        return true;
    // Waits without acyc_wait_resp, because that frees the lock before returning and another task
    // could overwrite the answer before it is copied. On failure `data` stays untouched.
    node.acyclic.expected_length = length + acyclic_head_size;
    const bool failed = acyc_wait_resp_execute(node, error, par_id, read_request, channel, retries);
    if (!failed)
        std::memcpy(data, node.acyclic.response.data, length);
    release(node.acyclic);
    return failed;
}

// Gives up an open request on behalf of the object that started it; a request of another object is
// left running. An answer arriving later no longer matches once the next request has raised the
// sequence number.
void drop_service_request(drive_node& node, const nc_object& object)
{
    if (node.acyclic.service != &object)
        return;
    node.acyclic.pending = 0;
    release(node.acyclic);
}

// One polling step without sleeping or repetition: true means call again, false means finished and
// the lock freed. `error` is written only on a failure, so the caller has to clear it beforehand.
bool acyc_resp(drive_node& node, nc_err_rec& error, uint16_t par_id, request_type type,
               uint16_t response_length, uint8_t channel)
{
    acyclic_request& acyclic = node.acyclic;
    acyclic.expected_length = response_length + acyclic_head_size;
    const bool late = timed_out(node, acyclic.send_time);
    if (try_receive(node, error, par_id, type, channel) == receipt::nothing) {
        if (!late)
            return true;
        error = timeout_error(node, par_id, type);
        acyclic.pending = 0;
        // Keeps the parameter number of an earlier answer from being taken for an answer to this
        // request.
        acyclic.response_par_id = 0;
    }
    release(acyclic);
    return false;
}

// Sends the request prepared in the channel's own record, whose par_id and data the caller has
// filled in. The channel's previous request must have ended, as a second one would be counted
// twice in `outstanding` but ended once.
Failed nc_net_AcycMultiRequ(drive_node& node, nc_err_rec& error, request_type type, uint16_t data_length,
                            uint8_t value, uint8_t channel)
{
    channel_multi_request& own = node.multi.channel[channel];
    own.request_length = data_length + acyclic_head_size;
    // The counter is shared with single requests, so that an answer can be assigned by its number
    // alone; a failed send takes the step back.
    fill_head(own.request, ++node.acyclic.sequence, type, channel, own.par_id);
    own.write_status = send_frame(node, node.node_channel, channel, own.request, own.request_length);
    if (own.write_status != 0) {
        --node.acyclic.sequence;
        error = send_error(node, own.par_id, type, node.node_channel, own.write_status);
        return true;
    }
    ++node.multi.outstanding;
    own.pending = 1;
    own.trace_value = value;
    own.send_time = RtkReadUsecCounter();
    const uint32_t code =
        type == read_request ? node.trace_code.acyclic_read_request : node.trace_code.acyclic_write_request;
    trace_frame(node, code, own.request, value, channel);
    return false;
}

// Takes one answer and books it to the channel that asked, which need not be the one polled: if
// channels 0, 1 and 2 sent 7, 8 and 9, an answer 8 read for channel 0 completes channel 1. Only
// parameter number and error are kept, not the data.
void nc_net_AcycMultiRead(drive_node& node, uint8_t channel)
{
    if (node.multi.outstanding == 0)
        return;
    acyc_par_frame answer{};
    // A read failure counts as silence here; the request then ends through its timeout.
    if (receive_frame(node, channel, answer, error_answer_size) != 0)
        return;
    const auto first = std::begin(node.multi.channel);
    const auto own =
        std::find_if(first, std::end(node.multi.channel), [&](const channel_multi_request& request) {
            return request.pending && request.request.sequence == answer.sequence;
        });
    if (own == std::end(node.multi.channel)) {
        // An answer nobody waits for any more, for instance after a timeout, is traced with value
        // 0 and dropped.
        trace_response(node, answer, 0, channel);
        return;
    }
    trace_response(node, answer, own->trace_value, static_cast<uint8_t>(own - first));
    own->pending = 0;
    --node.multi.outstanding;
    own->response_par_id = answer.par_id;
    nc_err_rec error{};
    if (answer.par_id == error_answer)
        read_error_answer(answer.data, error);
    // Stored for good answers too: the zeros remove the error of the channel's previous request.
    own->error_number = error.number;
    own->error_info = error.info;
}

// One polling step for a channel: true means still waiting. The answer may already have been
// booked by another channel's call, in which case this one only reports the stored outcome.
bool nc_net_AcycMultiResp(drive_node& node, nc_err_rec& error, request_type type, uint8_t channel)
{
    channel_multi_request& own = node.multi.channel[channel];
    const bool late = timed_out(node, own.send_time);
    nc_net_AcycMultiRead(node, channel);
    if (own.pending) {
        if (!late)
            return true;
        own.pending = 0;
        // A timed-out request has to leave the count as an answered one does, or
        // nc_net_AcycMultiRead would go on reading with nothing open.
        --node.multi.outstanding;
        error = timeout_error(node, own.par_id, type);
    } else if (own.error_number != 0) {
        error = {own.par_id, own.error_number, own.error_info};
    }
    return false;
}

} // namespace nc_manager
