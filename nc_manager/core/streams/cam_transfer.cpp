/*
 * Sends cam data to drives in acyclic frames, driven by the step in each nc_transfer.
 * transfer_cam_parallel opens a transfer, takes the last answer and closes it; for virtual nodes
 * it also sends the frames. For real drives the frames before that are sent by
 * transfer_parallel_cams, called either directly from the cycle or from the cam task. The node's
 * acyclic lock is held from the sending of a frame until its answer, so a node has one frame under
 * way at a time. The active marks, derived from the counts of parallel transfers, let the cycle
 * skip idle nodes.
 */
#include "core/streams/cam_transfer.h"

#include "core/channels/acyclic_parameter_channel.h"
#include "core/state/error_entry.h"
#include "core/state/locks.h"
#include "core/state/object_parts.h"
#include "core/state/user_log.h"
#include "error_numbers.h"
#include "kernel.h"
#include "parameter_ids.h"
#include "publish.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

/// `nc_transfer::cam_step`
enum cam_step : uint8_t
{
    check_request = 0,
    first_segment = 1,
    next_segment = 3,
    await_segment = 7,
    // The order of the values matters: up to this step a transfer still has frames to send or
    // answers to take, and every higher step leads to its end. For real drives, the steps below
    // this one belong to transfer_parallel_cams.
    await_last_segment = 8,
    report_error = 10,
    mark_failed = 11,
    mark_done = 12,
    close = 13
};

/// The first frame begins with u16 index, u32 length and six reserved bytes.
constexpr uint32_t head_size = 12;

namespace user_event
{
constexpr uint32_t task_woken = 32784;
constexpr uint32_t task_busy = 32785;
constexpr uint32_t task_not_woken = 32786;
constexpr uint32_t cycle_begins = 32800;
constexpr uint32_t cycle_ends = 32801;
constexpr uint32_t look_for_answer = 32817;
constexpr uint32_t last_segment_sent = 32818;
} // namespace user_event

module_command& command_of(const nc_object& object) { return module_structure(object).command; }

uint16_t error_of(const ParDataObjRequest* request)
{
    // The first fault found is the one reported, and the null test must come first because the
    // later tests read the request.
    if (!request)
        return error::block_request_missing;
    if (request->index == 0)
        return error::block_index_zero;
    if (request->name[0] != '\0')
        return error::cam_module_name_not_allowed;
    if (!request->data)
        return error::block_data_address_zero;
    return request->length == 0 ? error::block_data_length_zero : 0;
}

void count_up(global_block& manager, drive_node& node)
{
    // A virtual node is counted only in its own record and never becomes active, since
    // transfer_parallel_cams has nothing to send for it.
    if (is_virtual(node)) {
        ++node.cam.running;
        return;
    }
    ++manager.cam.running;
    for (cam_transfers* transfers : {&manager.cam, &node.cam}) {
        ++transfers->parallel;
        transfers->active = 1;
    }
}

void count_down(global_block& manager, drive_node& node)
{
    if (is_virtual(node)) {
        --node.cam.running;
        return;
    }
    --manager.cam.running;
    // The mark falls with the last transfer: with two under way, the first end leaves the count at
    // 1 and the mark set, the second clears both.
    for (cam_transfers* transfers : {&manager.cam, &node.cam})
        transfers->active = --transfers->parallel != 0;
}

void begin(global_block& manager, drive_node& node, nc_object& object, nc_transfer& transfer)
{
    // Counting comes before the check because end() counts down for refused requests too.
    count_up(manager, node);
    if (const uint16_t number = error_of(transfer.request)) {
        command_of(object).hprio_error = {0, number, 0};
        transfer.cam_step = report_error;
        return;
    }
    transfer.next_data = static_cast<uint8_t*>(transfer.request->data);
    transfer.remaining = transfer.request->length;
    transfer.cam_step = first_segment;
}

/// Fills the channel's frame; returns the number of cam data in it.
uint32_t fill_segment(channel_multi_request& own, const nc_transfer& transfer)
{
    uint8_t* data = own.request.data;
    uint32_t room = acyclic_data_size;
    // The whole frame is sent whatever it holds, so the reserved bytes of the head and the unused
    // tail must be zero.
    std::memset(data, 0, room);
    if (transfer.cam_step == first_segment) {
        own.par_id = parid::cam_data_with_index;
        std::memcpy(data, &transfer.request->index, sizeof transfer.request->index);
        // Nothing has been sent yet, so this is still the full length of the cam data.
        std::memcpy(data + 2, &transfer.remaining, sizeof transfer.remaining);
        data += head_size;
        room -= head_size;
    } else {
        // With frames of 252 bytes, a cam of 600 bytes goes out as 240 behind the head, then 252
        // as a middle segment, then 108 as the last. Exactly 252 remaining bytes also count as the
        // last segment. A cam of up to 240 bytes needs the first frame only.
        own.par_id = transfer.remaining > acyclic_data_size ? parid::write_block_segment
                                                            : parid::write_last_block_segment;
    }
    const uint32_t count = std::min(transfer.remaining, room);
    std::memcpy(data, transfer.next_data, count);
    return count;
}

void send_segment(global_block& manager, drive_node& node, nc_object& object, nc_transfer& transfer)
{
    // The channel's frame may be filled only under the lock. When the lock is taken, the step
    // stays as it is and the same segment is tried again in the next cycle.
    if (!sem_alloc(node.acyclic.lock, manager.command_locks))
        return; // next cycle
    const auto channel = static_cast<uint8_t>(object.channel);
    const uint32_t count = fill_segment(node.multi.channel[channel], transfer);
    if (nc_net_AcycMultiRequ(node, command_of(object).hprio_error, write_request, acyclic_data_size,
                             static_cast<uint8_t>(object.object_type), channel)) {
        // No answer will come for a request that was not accepted, so the lock is given back here
        // instead of in take_answer.
        node.acyclic.lock = 0;
        transfer.cam_step = report_error;
        return;
    }
    // The position moves on only after the request was accepted.
    transfer.next_data += count;
    transfer.remaining -= count;
    transfer.cam_step = transfer.remaining == 0 ? await_last_segment : await_segment;
    if (transfer.remaining == 0)
        log_user_event(manager, user_event::last_segment_sent);
}

/// Returns true when the next segment can be sent at once.
bool take_answer(global_block& manager, drive_node& node, nc_object& object, nc_transfer& transfer)
{
    log_user_event(manager, user_event::look_for_answer);
    nc_err_rec& error = command_of(object).hprio_error;
    // While there is no answer, the step and the lock stay unchanged and the next cycle looks
    // again.
    if (nc_net_AcycMultiResp(node, error, write_request, static_cast<uint8_t>(object.channel)))
        return false;
    node.acyclic.lock = 0;
    if (error.number != 0)
        transfer.cam_step = report_error;
    else
        transfer.cam_step = transfer.remaining == 0 ? mark_done : next_segment;
    return transfer.cam_step == next_segment;
}

void end(global_block& manager, drive_node& node, nc_object& object, nc_transfer& transfer)
{
    module_command& command = command_of(object);
    if (transfer.cam_step == report_error) {
        write_err_rec(*command.hprio_requester, command.hprio_error);
        // A warning is passed to the requester like an error, but the transfer still counts as
        // done.
        transfer.cam_step = is_warning(command.hprio_error.number) ? mark_done : mark_failed;
        command.hprio_error = no_error;
    }
    // The request can be null here, because a missing request is itself one of the errors that end
    // a transfer.
    if (ParDataObjRequest* request = transfer.request) {
        if (transfer.cam_step == mark_done) {
            // The result is written before the done mark, so that a client that sees the mark
            // finds the length in place.
            request->result = request->length;
            publish(request->done, 1);
        } else {
            request->error = 1;
        }
    }
    // Back at the first step, the record is ready for the next request.
    transfer.cam_step = check_request;
    transfer.kind = transfer_kind::none;
    count_down(manager, node);
}

/// Frames to real drives are sent by `transfer_cam_parallel_control`.
bool is_sent_elsewhere(const drive_node& node, const nc_transfer& transfer)
{
    return !is_virtual(node) && transfer.cam_step < await_last_segment;
}

/// One wake-up at a time: the task looks at all transfers then.
void wake_cam_task(global_block& manager)
{
    network_cycle_state& cycle = manager.network_cycle;
    if (cycle.cam_wake_up) {
        log_user_event(manager, user_event::task_busy);
        return;
    }
    constexpr uint32_t message = 0;
    // The mark is set before the message is written: the task could otherwise finish and clear it
    // first, and the mark set afterwards would block all later wake-ups.
    cycle.cam_wake_up = 1;
    const bool woken = RtkWriteFifo(cycle.cam_fifo, &message, sizeof message, 0) == 0;
    // Without a message the task will not clear the mark, so it is cleared here and the next cycle
    // can try again.
    if (!woken)
        cycle.cam_wake_up = 0;
    log_user_event(manager, woken ? user_event::task_woken : user_event::task_not_woken);
}

} // namespace

void transfer_cam_parallel_data_transfer(global_block& manager, drive_node& node, nc_object& object,
                                         nc_transfer& transfer)
{
    const bool sent = transfer.cam_step == await_segment || transfer.cam_step == await_last_segment;
    // After a good answer the next segment follows in the same cycle. A transfer that is still
    // waiting for the lock has nothing to take and goes straight to sending.
    if (!sent || take_answer(manager, node, object, transfer))
        send_segment(manager, node, object, transfer);
}

bool transfer_cam_parallel(global_block& manager, drive_node& node, nc_object& object)
{
    nc_transfer& transfer = *command_of(object).transfer;
    if (transfer.cam_step == check_request)
        begin(manager, node, object, transfer);
    if (transfer.cam_step <= await_last_segment && !is_sent_elsewhere(node, transfer))
        transfer_cam_parallel_data_transfer(manager, node, object, transfer);
    // The step is tested again because the call above may have taken the last answer or met an
    // error, and then the transfer ends in this same cycle.
    if (transfer.cam_step <= await_last_segment)
        return true;
    end(manager, node, object, transfer);
    return false;
}

void transfer_parallel_cams(global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        if (!node.cam.active)
            continue;
        for (unsigned channel = 0; channel < node.drive_channels; ++channel) {
            nc_object& object = module_object_of(node, channel);
            nc_transfer* transfer = command_of(object).transfer;
            const bool runs = node.channel_state[channel].exists &&
                              (object.hprio_flags & command_flag::requested) && transfer &&
                              transfer->parallel;
            // Before transfer_cam_parallel has opened the transfer, its data pointer and remaining
            // length are not set. The last answer is also left to that function, which closes the
            // transfer.
            if (runs && transfer->cam_step != check_request && is_sent_elsewhere(node, *transfer))
                transfer_cam_parallel_data_transfer(manager, node, object, *transfer);
        }
    }
}

void transfer_cam_parallel_control(global_block& manager)
{
    if (!manager.cam.active)
        return;
    // When the cam task exists it does the sending, and the cycle only wakes it. Otherwise the
    // frames are sent here, within the caller's cycle.
    if (manager.cam_task.task != 0) {
        wake_cam_task(manager);
        return;
    }
    log_user_event(manager, user_event::cycle_begins);
    transfer_parallel_cams(manager);
    log_user_event(manager, user_event::cycle_ends);
}

} // namespace nc_manager
