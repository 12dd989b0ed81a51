// MC_DigitalCamSwitch. A LOGIC joins the signal of CAMCON with the mask, which a VAR holds, and feeds the output. New
// windows go into a track that the drive is not using, and the drive then changes to it.

#include "data_services/digital_io/cam_switch.h"
#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"
#include "frame/drive_block_modes.h"
#include "frame/network_channels/master_send.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

#include <utility>

namespace motion_library::cam_switch::single_track
{

namespace
{

using Block = MC_DigitalCamSwitch_typ;
namespace camcon = dfx::camcon;

constexpr uint8_t most_windows = std::size(CamSwitches_typ{}.LastOnPosition);
constexpr uint8_t tracks_in_turn = 4;
constexpr float ms_per_second = 1000;
constexpr auto mask_value = dfx::var::variable0_i4;
constexpr DriveBlockRow gated_switch[] = {
    {DriveBlockKind::camcon}, {DriveBlockKind::logic}, {DriveBlockKind::var}};

Windows windows_of(const CamSwitches_typ& switches)
{
    return {switches.FirstOnPosition, switches.LastOnPosition};
}

BlockWriter switch_writer(ParameterList& list, const DriveBlocks& blocks)
{
    return {list, blocks.index(DriveBlockKind::camcon)};
}

// Set-up lasts over several calls, so it works from copies of the inputs taken here. Later changes
// of Switches and TrackOptions wait for an update request, while watch itself notices a changed
// EnableMask.
Step start(Call& call, Block& block)
{
    if (!begin(call, Pin{block.Outputs.Slot, block.Outputs.OutputNumber}))
        return Step::wait;
    block.SwitchesLatch = block.Switches;
    block.TrackOptionsLatch = block.TrackOptions;
    block.EnableMaskLatch = block.EnableMask;
    // set_up fills and selects track 0, so the turn of tracks starts from there.
    block.Track = 0;
    block.SwitchesSent = block.OptionsSent = false;
    if (windows_of(block.SwitchesLatch).count() == 0)
        return call.fail(error::input_parameter_invalid);
    return call.go(channel_setup::sender);
}

// ---- Lists

void add_options(const Call& call, const BlockWriter& writer, const CamTrackOptions_typ& options)
{
    // Milliseconds go in and seconds come out: an OnCompensation of 250 is sent as 0.25.
    writer.set(camcon::delay_time_to_switch_output_on,
               static_cast<float>(options.OnCompensation) / ms_per_second);
    writer.set(camcon::delay_time_to_switch_output_off,
               static_cast<float>(options.OffCompensation) / ms_per_second);
    writer.set(camcon::hysteresis_window, in_drive_units(call, options.Hysteresis));
}

/// Returns the number of windows.
uint8_t add_track(const Call& call, const BlockWriter& writer, uint8_t track, const CamSwitches_typ& switches)
{
    // The track number is written first, as it picks the record that the windows then go into. The
    // count is returned rather than written, because the callers treat it differently: set_up
    // skips the write for a full track, and send_update refuses an empty one.
    const Windows windows = windows_of(switches);
    const uint8_t count = windows.count();
    writer.set(camcon::parameter_record_one_track, track);
    for (uint8_t window = 0; window < count; ++window)
        add_window(call, writer, windows, window);
    return count;
}

void add_gate(const Call& call, const Block& block, const DriveBlocks& blocks, ParameterList& list)
{
    // The instances are created before anything is written to them or wired from them, so this
    // loop has to stay at the front of the list.
    for (const uint16_t creator : {blocks(camcon::mode), blocks(dfx::logic::mode), blocks(mask_value)})
        list.set(parid::function_block_create, creator);
    make_output(list, call.axis(), output_of(call));
    route_to_output(list, output_of(call), blocks(dfx::logic::result_value));
    blocks.set(list, dfx::logic::parid_input1, blocks(camcon::output_value));
    blocks.set(list, dfx::logic::parid_input2, blocks(mask_value));
    blocks.set(list, dfx::logic::mode, wiring::first_and_second);
    // The cast keeps all 32 bits of the mask, also with bit 31 set; it only suits the signed type
    // of the parameter.
    blocks.set(list, mask_value, static_cast<int32_t>(block.EnableMaskLatch));
}

Step set_up(Call& call, Block& block, DriveBlocks& blocks)
{
    // The whole chain goes out in one list. If the list or the booking is not to be had yet, the
    // state stays as it is and a later call begins again from here.
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    if (const Booking booked = blocks.book(); !booked)
        return booked.error != 0 ? call.fail(booked.error) : Step::wait;
    const BlockWriter writer = switch_writer(list, blocks);
    add_gate(call, block, blocks, list);
    if (!add_master(call, writer, block.SwitchesLatch.Period, 0))
        return call.fail(error::input_parameter_invalid);
    add_options(call, writer, block.TrackOptionsLatch);
    for (uint8_t track = 0; track < tracks; ++track) { // the first count reserves a track's room
        writer.set(camcon::parameter_record_one_track, track);
        writer.set(camcon::max_number_cams, most_windows);
    }
    // The record of track 0 is still selected after add_track, so this lowers its count from the
    // reserved maximum to the windows given, say 3. A full track has the right count already.
    if (const uint8_t count = add_track(call, writer, 0, block.SwitchesLatch); count < most_windows)
        writer.set(camcon::max_number_cams, count);
    writer.set(camcon::select_parameter_record_one_track, 0);
    // SelectionOff is still set when a list with new windows was sent but has not been confirmed.
    // Such a list turns the track selection off while it works, so the command is written again
    // here.
    if (block.SelectionOff)
        writer.set(camcon::mode_to_select_parameter_record_one_track, call.kept.TrackCommand);
    // Switching on comes last, when gate, master and windows are all in place.
    writer.set(camcon::mode, mode::on);
    call.kept.Switching = send(call, list, waiting_for_setup);
    return Step::wait;
}

Step stop(Call& call, const DriveBlocks& blocks)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    add_stop(switch_writer(list, blocks));
    route_to_output(list, output_of(call), wiring::zero);
    return send_stop(call, list);
}

// ---- While it runs

Step send_mask(Call& call, Block& block, const DriveBlocks& blocks)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    // The input is read once, so that the latch holds exactly the mask that was sent. If the list
    // is not accepted, the latch keeps its old value and watch comes back here in a later call.
    const uint32_t mask = block.EnableMask;
    blocks.set(list, mask_value, static_cast<int32_t>(mask));
    if (send(call, list, waiting_for_update))
        block.EnableMaskLatch = mask;
    return Step::wait;
}

Step send_new_position(Call& call, const DriveBlocks& blocks)
{
    ParameterList list = call.list();
    return list ? take_new_position(call, list, switch_writer(list, blocks), 0, mode::on) : Step::wait;
}

// Goes round the tracks 0 to 3 and steps over the one in use. After track 1 it gives 2, or 3 while
// the drive uses 2; after track 3 it gives 0, or 1 while the drive uses 0.
uint8_t next_free_track(uint8_t last, uint8_t in_use)
{
    const uint8_t next = (last + 1) % tracks_in_turn;
    return next != in_use ? next : (next + 1) % tracks_in_turn;
}

Step send_update(Call& call, Block& block, const DriveBlocks& blocks, uint8_t track_in_use)
{
    const bool options = edge::waits(block.OptionsRequest);
    // New windows wait while earlier ones are sent but not yet in use, because SwitchesSent and
    // Track can follow just one change at a time. Options need no track of their own and may go
    // meanwhile.
    const bool switches = edge::waits(block.SwitchesRequest) && !block.SwitchesSent;
    if (!options && !switches)
        return Step::wait;
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    const BlockWriter writer = switch_writer(list, blocks);
    const uint8_t track = next_free_track(block.Track, track_in_use);
    if (options) {
        block.TrackOptionsLatch = block.TrackOptions;
        add_options(call, writer, block.TrackOptionsLatch);
    }
    if (switches) {
        block.SwitchesLatch = block.Switches;
        // The selection stays off until windows, count and track number are written, so that the
        // drive does not change to a half-filled track.
        writer.set(camcon::mode_to_select_parameter_record_one_track, track_command::never);
        const uint8_t count = add_track(call, writer, track, block.SwitchesLatch);
        if (count == 0)
            return call.fail(error::input_parameter_invalid);
        writer.set(camcon::max_number_cams, count);
        writer.set(camcon::select_parameter_record_one_track, track);
        writer.set(camcon::mode_to_select_parameter_record_one_track, call.kept.TrackCommand);
    }
    if (!send(call, list, waiting_for_update))
        return Step::wait;
    // The requests are taken only after the list was accepted. After a refusal they still wait,
    // and the next try latches the inputs afresh.
    block.OptionsSent = edge::take(block.OptionsRequest);
    if (switches) {
        edge::take(block.SwitchesRequest);
        block.SwitchesSent = block.SelectionOff = true;
        block.Track = track;
    }
    return Step::wait;
}

Step wait_for_update(Call& call, Block& block)
{
    // A list that went through completes an update of the options, but not one of the windows:
    // those count as updated when watch sees the drive report their track. A newer request for
    // options holds the flag back until that one is through as well.
    const Step step = call.after_list(running, error::input_parameter_invalid);
    if (call.kept.State == running) {
        block.SelectionOff = false;
        if (std::exchange(block.OptionsSent, false) && !edge::waits(block.OptionsRequest))
            block.TrackOptionsUpdated = true;
    }
    return step;
}

Step watch(Call& call, Block& block, const DriveBlocks& blocks)
{
    if (!call.ready(check::ready | check::send_channel_active, {.send_channel = call.kept.SendChannel}))
        return Step::wait;
    const auto track = cyclic_value<uint8_t>(&call.axis(), blocks(camcon::active_parameter_record_one_track),
                                             call.kept.TrackOffset);
    if (!track)
        return call.fail(error::connection_lost);
    block.InOperation = true;
    if (block.SwitchesSent && *track == block.Track) {
        block.SwitchesSent = false;
        block.SwitchesUpdated = !edge::waits(block.SwitchesRequest); // else newer windows are to come
    }
    // The order sets the priority, with one of these steps taken in a call: new units end the run,
    // then come a new position, the mask and at last the update requests.
    if (has_new_units(call))
        return leave(call);
    if (has_new_position(call))
        return send_new_position(call, blocks);
    return block.EnableMask != block.EnableMaskLatch ? send_mask(call, block, blocks)
                                                     : send_update(call, block, blocks, *track);
}

Step read_track(Call& call, const DriveBlocks& blocks)
{
    CyclicReadRequest request = read_request(call);
    request.triggerHeld = call.enabled();
    request.entry[0] = {.parId = blocks(camcon::active_parameter_record_one_track),
                        .size = sizeof(uint8_t),
                        .valueOffset = &call.kept.TrackOffset};
    return read_cyclically(call, request);
}

Step step(Call& call, Block& block)
{
    const uint8_t state = call.kept.State;
    if (state == idle_state)
        return start(call, block);
    DriveBlocks blocks(&call.axis(), call.fb_id(), gated_switch, &call.kept.OwnerId);
    if (call.kept.Switching && blocks.index(DriveBlockKind::camcon) >= pool_instances)
        return call.fail_at_once(error::connection_lost); // the drive has restarted between two calls
    if (is_disabled(call))
        return leave(call);
    if (channel_setup::contains(state))
        return link_master(call);

    switch (state) {
    case booking: return set_up(call, block, blocks);
    case waiting_for_setup: return call.after_list(cyclic_setup::read, error::input_parameter_invalid);
    case waiting_for_values:
        // watch relies on the track number that the drive sends cyclically, so running begins only
        // after the records have been served.
        return every_record_served(&call.axis(), call.kept.CyclicMark) ? call.go(running) : Step::wait;
    case running: return watch(call, block, blocks);
    case waiting_for_update: return wait_for_update(call, block);
    case stopping: return stop(call, blocks);
    case waiting_for_stop: return wait_for_stop(call, error::parameter_list_failed);
    default: return read_track(call, blocks);
    }
}

void run(Block& block)
{
    View view = {block.Outputs.Axis, block.Axis,    0, block.Enable, block.Busy, block.Error,
                 block.ErrorID,      block.Internal};
    note_request(view, block.SwitchesRequest, block.UpdateSwitches, block.SwitchesUpdated);
    note_request(view, block.OptionsRequest, block.UpdateTrackOptions, block.TrackOptionsUpdated);
    run_block(
        view, rules(fb_id::MC_DigitalCamSwitch), [&](Call& call, View&) { return step(call, block); },
        block.InOperation, block.SwitchesUpdated, block.TrackOptionsUpdated);
}

} // namespace
} // namespace motion_library::cam_switch::single_track

void MC_DigitalCamSwitch(MC_DigitalCamSwitch_typ* block)
{
    motion_library::cam_switch::single_track::run(*block);
}
