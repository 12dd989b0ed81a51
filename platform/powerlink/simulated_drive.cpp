/*
 * Plays a drive as the controller meets it on the network, driven by `run_cycle` from the bus.
 * Each cycle first moves the start-up on and ages the waiting acyclic answers; in the cyclic state
 * it then copies the output frame into the channel images, processes every channel and copies the
 * results to the input frame. Parameter requests come from the cyclic channel, from acyclic frames
 * or from broadcasts, and all meet in `serve`. Time is only what the last cycle passed in, so
 * nothing progresses between cycles.
 */
#include "powerlink/simulated_drive.h"

#include <algorithm>
#include <cstddef>

#include "drive_status.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "powerlink/drive_services.h"

namespace platform::powerlink
{
namespace
{

constexpr uint32_t cyclic_segment_size = 6;
constexpr uint32_t acyclic_segment_size = 252;
constexpr size_t acyclic_header_size = offsetof(acyc_par_frame, data);

// Where each piece of a frame belongs in the image. Entry i goes with entry i of the channel's
// layout, so the order here must match the layout's, and a layout may not list more pieces than
// these tables.
constexpr uint16_t output_pieces[] = {offsetof(output_image, request), offsetof(output_image, user_data)};
constexpr uint16_t input_pieces[] = {offsetof(input_image, response),
                                     offsetof(input_image, status_word),
                                     offsetof(input_image, monitor),
                                     offsetof(input_image, user_data),
                                     offsetof(input_image, drive_to_drive),
                                     offsetof(input_image, drive_to_drive) + sizeof(position_pair),
                                     offsetof(input_image, drive_to_drive) + 2 * sizeof(position_pair)};

std::string error_data(const Answer& answer) { return bytes_of(answer.error) + bytes_of(answer.info); }

} // namespace

// ---- Life

void SimulatedDrive::power_on(uint16_t state_after_start)
{
    software.reset(now_);
    restart(state_after_start);
}

void SimulatedDrive::power_off()
{
    // With `restarting_` cleared, `move_on` leaves an absent node alone until the next start.
    state_ = node_state::absent;
    restarting_ = false;
    pending_.clear();
}

void SimulatedDrive::restart(uint16_t state_after_start)
{
    // Only arms the start; `move_on` changes the network state in later cycles. With the default
    // times the drive is reachable 50000 µs from now at the earliest and ready after 70000.
    restarting_ = true;
    next_boot_state_ = state_after_start;
    reachable_at_ = now_ + start_time;
    // Cancels an operating system start that was still under way.
    system_at_ = UINT64_MAX;
    ready_at_ = reachable_at_ + ready_time;
    transfer_ = {};
    pending_.clear();
    values_.restart();
    behaviour_ = {};
    for (input_image& input : input_)
        input.status_word = 0;
}

void SimulatedDrive::start_operating_system()
{
    // Does nothing if the system already runs or isn't loaded. Otherwise `move_on` completes the
    // change when `system_at_` has come.
    if (boot_state_ != boot_state::operating_system && software.operating_system.present())
        system_at_ = now_ + system_time;
}

void SimulatedDrive::move_on(uint64_t now)
{
    now_ = now;
    // With a start at 0 and a cycle of 2000, the defaults give identified at 50000, acyclic at
    // 52000 and cyclic at 54000. A node that was already acyclic or beyond falls back to starting
    // first.
    if (restarting_) {
        // One network state after the other, each for a cycle at least.
        if (state_ == node_state::absent || state_ >= node_state::acyclic)
            state_ = node_state::starting;
        else if (state_ == node_state::starting && now >= reachable_at_)
            state_ = node_state::identified;
        else if (state_ == node_state::identified) {
            state_ = node_state::acyclic;
            boot_state_ = next_boot_state_;
            restarting_ = false;
        }
    } else if (state_ == node_state::acyclic)
        state_ = node_state::cyclic;
    if (now >= system_at_) {
        boot_state_ = boot_state::operating_system;
        system_at_ = UINT64_MAX;
        // The parameters are disabled again for `ready_time`, counted from the change of the boot
        // state.
        ready_at_ = now + ready_time;
    }
}

uint32_t SimulatedDrive::general_status() const
{
    return is_ready() ? general_status::READY : general_status::PARAMETERS_NOT_ENABLED;
}

// ---- Parameters

int SimulatedDrive::written(uint16_t par_id) const
{
    // Refused writes count too, because `serve` records a request before it decides on it.
    return static_cast<int>(std::count_if(requests_.begin(), requests_.end(), [&](const Request& request) {
        return request.write && request.par_id == par_id;
    }));
}

Answer SimulatedDrive::serve(const Request& request)
{
    // The order is fixed: record, refusal, script, then the drive itself. A refusal thus hides a
    // script for the same parameter until its count is used up, and both apply on every channel.
    requests_.push_back(request);
    if (const auto refusal = refusals_.find(request.par_id);
        refusal != refusals_.end() && refusal->second.times > 0) {
        --refusal->second.times;
        return Answer::refused(refusal->second.error, refusal->second.info);
    }
    Answer answer;
    if (const auto script = scripts_.find(request.par_id);
        script != scripts_.end() && script->second(request, answer))
        return answer;
    // When a script returns `false`, whatever it put into `answer` is dropped.
    return serve_by_itself(request);
}

Answer SimulatedDrive::serve_by_itself(const Request& request)
{
    Answer answer;
    // Must come first: the channel number comes from the request and is used further on as an
    // index into arrays of three.
    if (request.channel >= channels())
        return Answer::refused(error::parameter_unknown);
    if (serve_special_parameter(*this, request, answer))
        return answer;
    if (!values_.exists(request.channel, request.par_id))
        return Answer::refused(error::parameter_unknown);
    return request.write ? write(request) : Answer{*values_.find(request.channel, request.par_id)};
}

Answer SimulatedDrive::write(const Request& request)
{
    ChannelBehaviour& behaviour = behaviour_[request.channel];
    // A refused setup returns before the value is stored, so the old value remains.
    if (const uint16_t refusal = behaviour.cyclic.set_up(request, values_))
        return Answer::refused(refusal, request.value<uint16_t>());
    values_.write(request.channel, request.par_id, request.data);
    if (request.par_id == parid::function_block_create)
        values_.create_block(request.channel, request.value<uint16_t>());
    // Both axes see every write; each acts only on its own commands.
    for (SimulatedAxis& axis : behaviour.axis)
        axis.obey(request, input_[request.channel], movement_times, now_);
    return {};
}

// ---- Cyclic frames

void SimulatedDrive::run_cycle(uint64_t now, uint32_t cycle)
{
    move_on(now);
    // Acyclic answers age in every network state, as they don't depend on cyclic frames.
    for (PendingAnswer& answer : pending_)
        --answer.cycles;
    if (state() != node_state::cyclic)
        return;
    for (uint8_t channel = 0; channel < channels(); ++channel) {
        const ChannelLayout& places = layout.channel[channel];
        auto* out = reinterpret_cast<uint8_t*>(&output_[channel]);
        for (size_t i = 0; i < places.output.size(); ++i)
            std::copy_n(&output_frame_[places.output[i].offset], places.output[i].length,
                        out + output_pieces[i]);
        process_channel(channel);
        // The channel has been processed all the same; only the input frame keeps its old bytes.
        if (faults.lost_frames > 0)
            continue;
        const auto* in = reinterpret_cast<const uint8_t*>(&input_[channel]);
        for (size_t i = 0; i < places.input.size(); ++i)
            std::copy_n(in + input_pieces[i], places.input[i].length, &input_frame_[places.input[i].offset]);
    }
    // Counted once per cycle, not per channel. With 2, two cycles leave the input frames and the
    // network time unchanged, and the third updates both.
    if (faults.lost_frames > 0)
        --faults.lost_frames;
    else
        network_time_ += cycle;
}

void SimulatedDrive::process_channel(uint8_t channel)
{
    input_image& input = input_[channel];
    // Requests come before the axes, so a switch-off written in this cycle also ends the movement
    // in this cycle.
    answer_cyclic_request(channel);
    // Ready is set once after a start, so that a test can take it away.
    if (is_ready() && !(input.status_word & drive_status::SYNCHRONISED))
        input.status_word |= drive_status::SYNCHRONISED | drive_status::DRIVE_READY;
    for (SimulatedAxis& axis : behaviour_[channel].axis)
        axis.process(input, now_);
    behaviour_[channel].cyclic.process(channel, output_[channel], input, values_);
}

void SimulatedDrive::answer_cyclic_request(uint8_t channel)
{
    const cyc_par_chan& request = output_[channel].request;
    cyc_par_chan& response = input_[channel].response;
    // A sequence number that differs from the last answered one marks a new request. With
    // `stale_sequence` the two never become equal here, so the same request is served again each
    // cycle.
    if (request.sequence == response.sequence || faults.silent)
        return;
    const bool write = (request.command & cyclic_command::code_mask) == cyclic_command::write;
    Answer answer =
        serve({channel, write, request.par_id,
               write ? std::string(reinterpret_cast<const char*>(request.data), sizeof request.data) : "",
               cyclic_segment_size});
    response.par_id = answer.error != 0 ? par_id_of_error_answer : request.par_id;
    const std::string data = answer.error != 0 ? error_data(answer) : answer.data;
    // Answers longer than the response field are cut.
    std::copy_n(data.begin(), std::min(data.size(), sizeof response.data), response.data);
    response.command = request.command;
    if (!faults.stale_sequence)
        response.sequence = request.sequence;
}

// ---- Acyclic frames

Status SimulatedDrive::send(const void* frame, uint32_t length)
{
    if (length < acyclic_header_size || length > sizeof(acyc_par_frame))
        return status::wrong_argument;
    if (!node_state::is_reachable(state()))
        return status::node_inactive;
    if (pending_.size() >= most_requests)
        return status::too_many_requests;
    const std::string request(static_cast<const char*>(frame), length);
    // The sender sees success but no answer will come. The frame isn't remembered, so sending it
    // again after the fault has ended serves it normally.
    if (faults.silent)
        return status::done;
    // A frame that comes once more has been served: only its answer was lost.
    if (request != last_request_)
        last_answer_ = answer_frame(request);
    last_request_ = request;
    if (!last_answer_.empty())
        pending_.push_back({faults.answer_cycles, last_answer_});
    return status::done;
}

std::string SimulatedDrive::answer_frame(const std::string& frame)
{
    acyc_par_frame request{};
    // Relies on the callers to have checked the length against the frame size; a shorter frame
    // leaves the rest 0.
    std::memcpy(&request, frame.data(), frame.size());
    const bool write = (request.command & (acyclic_command::per_channel - 1)) == acyclic_command::write;
    // The command byte holds the channel as a multiple of `per_channel` and the code in the
    // remainder.
    const Answer answer =
        serve({static_cast<uint8_t>(request.command / acyclic_command::per_channel), write, request.par_id,
               write ? frame.substr(acyclic_header_size) : "", acyclic_segment_size});
    if (request.par_id == parid::system_sw_reset)
        return {}; // the reset comes before the answer
    // Comes after `serve`, so the request takes full effect and only its answer no longer matches.
    if (faults.stale_sequence)
        --request.sequence;
    const uint16_t par_id = answer.error != 0 ? par_id_of_error_answer : request.par_id;
    return std::string{static_cast<char>(request.sequence), static_cast<char>(request.command)} +
           bytes_of(par_id) + (answer.error != 0 ? error_data(answer) : answer.data);
}

void SimulatedDrive::receive_broadcast(const void* frame, uint32_t length)
{
    // Repeats the checks of `send`, as `answer_frame` makes none. The answer is discarded, and
    // neither the waiting answers nor the remembered last request change.
    if (node_state::is_reachable(state()) && !faults.silent && length >= acyclic_header_size &&
        length <= sizeof(acyc_par_frame))
        answer_frame({static_cast<const char*>(frame), length});
}

Status SimulatedDrive::receive(void* buffer, uint32_t size, uint32_t& length)
{
    // With `answer_cycles` at 2, an answer can be fetched after two calls of `run_cycle`. The
    // first one that is due goes out, even if an older one with a longer delay still waits.
    const auto ready = std::find_if(pending_.begin(), pending_.end(),
                                    [](const PendingAnswer& answer) { return answer.cycles <= 0; });
    if (ready == pending_.end())
        return status::nothing_received;
    // An answer that exceeds the buffer is cut, and the rest is lost because the entry is removed.
    length = static_cast<uint32_t>(std::min<size_t>(size, ready->frame.size()));
    std::memcpy(buffer, ready->frame.data(), length);
    pending_.erase(ready);
    return status::done;
}

} // namespace platform::powerlink
