// MC_KQ_DigitalCamSwitch. The first router packs the signals of all switches of the channel into one byte for the cyclic
// data. The next one passes a block's signal to its target parameter, and the last one that it uses to its digital output.

#include "data_services/digital_io/multi_track_lists.h"
#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"
#include "frame/network_channels/master_send.h"

#include "function_block_ids.h"

#include <algorithm>
#include <utility>

namespace motion_library::cam_switch::multi_track
{

namespace
{

/// The states of the block.
class Switch : SwitchLists
{
public:
    Switch(Call& call, Block& block) : SwitchLists(call, block) {}

    Step step();
    void show_state();

private:
    bool loads_selected_track() const
    {
        // Compares with the track last asked for, not with the one in use: the drive may still be
        // about to change to it.
        return edge::waits(block.LoadRequest) && block.TrackToLoad == block.SelectedTrack;
    }

    Step start();
    Step take_slot();
    Step set_up();
    Step wait_for_setup();
    Step read_state();
    uint16_t check_requests() const;
    Step suspend_selection(ParameterList& list);
    Step serve_requests();
    Step go_on_loading();
    Step wait_for_update();
    Step stop();
};

void free_slot(Block& block)
{
    // Uses the axis noted at booking, since the block may have been given another one since. The
    // exchange for null makes a second call do nothing.
    block.LeftRunning = false;
    const DRX40AXIS_typ* axis = std::exchange(block.SlotAxis, nullptr);
    if (axis != nullptr && block.Internal.SlaveLatch != nullptr) // else the library's memory is gone
        SharedSwitches(axis).free_slot(block.SwitchSlot, block.Internal.OwnerId);
}

// ---- The start

Step Switch::start()
{
    // A slot kept from an earlier run is used again if it is on the same axis and still held
    // there. Otherwise it is given back before a new one is booked.
    if (block.SlotAxis != nullptr && (block.SlotAxis != &call.axis() || !holds_slot()))
        free_slot(block);
    block.ActualTrack = 0;
    // A digital output needs both numbers: slot 2 with output number 0 counts as no output.
    const bool output = block.Slot != 0 && block.OutputNumber != 0;
    if (!begin(call, output ? std::optional(Pin{block.Slot, block.OutputNumber}) : std::nullopt))
        return Step::wait;
    // The lists are built over many calls, so they work from copies; changes to the inputs during
    // the download don't mix into it.
    block.PeriodLatch = block.Period;
    block.PeriodOffsetLatch = block.PeriodOffset;
    std::ranges::copy(block.Tracks, block.TracksLatch);
    latch_options();
    block.TargetParIDLatch = block.TargetParID;
    block.StartOptionLatch = block.StartOption;
    block.StartTrack = block.SelectedTrack = block.TrackNumber;
    block.SwitchSent = block.LoadSent = block.OptionsSent = block.SelectionOff = false;
    // The first download runs over the whole range of tracks, from track 0 and window 0. A later
    // load narrows the range to one track.
    block.EndTrack = tracks;
    note_progress({});
    // Only the start track must have windows; others may be empty until they are selected.
    return is_usable(block.StartTrack) ? call.go(channel_setup::sender)
                                       : call.fail(error::input_parameter_invalid);
}

Step Switch::take_slot()
{
    const bool has_slot = block.SlotAxis != nullptr;
    // A booking that fails without an error is tried again in the next call. SlotAxis is set only
    // after success, as it is the mark by which `free_slot` knows that there is something to give
    // back.
    if (const Booking booked = shared.take_slot(kept.OwnerId, routers(), block.SwitchSlot, has_slot); !booked)
        return booked.error != 0 ? call.fail(booked.error) : Step::wait;
    block.SlotAxis = &call.axis();
    return call.go(setting_up);
}

/// The two axes of a channel have a list each, so it takes a lock of the channel to keep two blocks from wiring the same
/// inputs of the routers.
Step Switch::set_up()
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    shared.create(list, DriveBlockKind::camcon, camcon::mode, shared.camcon(block.SwitchSlot));
    // Belongs only in the first list. While that can't be sent, the progress stays at zero and the
    // stop is added again.
    if (block.LeftRunning && block.NextTrack == 0 && block.NextWindow == 0)
        add_stop(switch_writer(list)); // else it would switch by half-written tracks
    const Progress reached = add_tracks(list, {block.NextTrack, block.NextWindow});
    // The setup must fit into one list as a whole. If the tracks end with 30 entries left, the
    // list goes out without it; the next pass finds no track to add and has the room.
    if (reached.track < block.EndTrack || list.room() < room_for_setup) {
        // The progress moves only with a list that was sent; otherwise the same piece is built
        // again.
        if (send(call, list, waiting_for_download))
            note_progress(reached);
        return Step::wait;
    }
    // The download so far concerns only the block's own CAMCON and needs no lock. Without the lock
    // the list is dropped and built again in the next call.
    if (!lockCyclData(&call.axis(), kept.CyclicLockKey))
        return Step::wait;
    if (!add_setup(list))
        return call.fail(error::input_parameter_invalid);
    // From here on the drive may be switching, which `run` must know if the block ends before a
    // stop. The lock is kept until `wait_for_setup` sees the outcome, or is released at once if
    // nothing was sent.
    kept.Switching = send(call, list, waiting_for_setup);
    if (kept.Switching) {
        note_progress(reached);
        block.LeftRunning = false;
    } else {
        unlockCyclData(&call.axis(), kept.CyclicLockKey);
    }
    return Step::wait;
}

Step Switch::wait_for_setup()
{
    const Step step = call.after_list(cyclic_setup::read, error::input_parameter_invalid);
    // The inputs are noted only after success, and before the unlocking, so that the next block to
    // get the lock finds them taken. The lock is released on failure too.
    if (kept.State == cyclic_setup::read)
        shared.note_inputs(routers(), block.SwitchSlot);
    if (kept.State != waiting_for_setup)
        unlockCyclData(&call.axis(), kept.CyclicLockKey);
    return step;
}

Step Switch::read_state()
{
    CyclicReadRequest request = read_request(call);
    // The packed byte carries the signals of all switches, while the second entry is the block's
    // own active track. `show_state` must ask for the same parameters with the offsets stored
    // here.
    request.entry[0] = {.parId = signals(), .size = sizeof(uint8_t), .valueOffset = &block.SignalOffset};
    request.entry[1] = {.parId = of_switch(camcon::active_parameter_record_one_track),
                        .size = sizeof(uint8_t),
                        .valueOffset = &kept.TrackOffset};
    return read_cyclically(call, request);
}

// ---- While it runs

void Switch::show_state()
{
    const auto track = cyclic_value<uint8_t>(
        &call.axis(), of_switch(camcon::active_parameter_record_one_track), kept.TrackOffset);
    const auto all_signals = cyclic_value<uint8_t>(&call.axis(), signals(), block.SignalOffset);
    // Missing cyclic values show as track 0 and an output that is off. On input 3 a byte of 0b1000
    // gives 1 after the shift.
    block.ActualTrack = track.value_or(0);
    block.OutputState = block.ReadOutputState && (all_signals.value_or(0) >> input(signal_router) & 1) != 0;
}

/// Returns 0 or an error.
uint16_t Switch::check_requests() const
{
    const bool load = edge::waits(block.LoadRequest);
    const bool change = edge::waits(block.SwitchRequest);
    // A load and a track change exclude each other, but new options may go along with either.
    if (load && change)
        return error::multiple_commands_not_possible;
    // The range check must come first, as the last condition indexes the tracks with the same
    // number. A change is judged by the latched tracks, which is what the drive was given, whereas
    // a load of the selected track is judged by the inputs.
    if ((load && (block.TrackToLoad >= tracks || block.TrackToLoad == block.ActualTrack)) ||
        (change && !is_usable(block.TrackToSwitch)) ||
        (loads_selected_track() && block.Tracks[block.TrackToLoad].LastOnPosition[0] == 0))
        return error::input_parameter_invalid;
    return 0;
}

/// The drive must not change to a track while that is being loaded. Whether it has done so already is checked once more
/// when the cyclic values are newer than this list.
Step Switch::suspend_selection(ParameterList& list)
{
    // The load request is not taken here, so it still waits when the block is back in `running`,
    // and `check_requests` then compares it with a fresh ActualTrack.
    switch_writer(list).set(camcon::mode_to_select_parameter_record_one_track, track_command::never);
    block.SelectionOff = send(call, list, waiting_for_update);
    return Step::wait;
}

Step Switch::serve_requests()
{
    // The windows and the hysteresis in the drive were converted with the former units, so the
    // block leaves this state instead of updating.
    if (has_new_units(call))
        return leave(call);
    block.InOperation = true;
    show_state();
    // Without a router for it, the input is replaced by the remembered value, so it never counts
    // as a change.
    const bool target = has_target() ? block.EnableTargetParID : block.TargetEnabled;
    const bool output = has_output() ? block.EnableOutput : block.OutputEnabled;
    if (!any(edge::waits(block.LoadRequest), edge::waits(block.SwitchRequest),
             edge::waits(block.OptionsRequest), target != block.TargetEnabled, output != block.OutputEnabled,
             block.SelectionOff, has_new_position(call)))
        return Step::wait;
    if (const uint16_t error = check_requests())
        return call.fail(error);
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    // A new position gets a list to itself; the requests keep waiting, as none of their edges is
    // taken.
    if (has_new_position(call))
        return take_new_position(call, list, switch_writer(list), block.PeriodOffsetLatch, running_mode());
    // Worked out before the sending, because taking the edges and setting SelectedTrack below
    // would change the answer.
    const bool keeps_track = loads_selected_track();
    if (keeps_track && !block.SelectionOff)
        return suspend_selection(list);

    const BlockWriter writer = switch_writer(list);
    // The automatic selection is off while the track number changes, and the command after it puts
    // the new track into effect.
    if (edge::waits(block.SwitchRequest)) {
        writer.set(camcon::mode_to_select_parameter_record_one_track, track_command::never);
        writer.set(camcon::select_parameter_record_one_track, block.TrackToSwitch);
    }
    // Loading the selected track 3 takes three lists: the first turns the selection off, the
    // second starts the load and leaves it off, and a later one, with no such load waiting,
    // restores the command.
    if (edge::waits(block.SwitchRequest) || (block.SelectionOff && !keeps_track))
        writer.set(camcon::mode_to_select_parameter_record_one_track, kept.TrackCommand);
    if (edge::waits(block.OptionsRequest)) {
        latch_options();
        add_options(writer);
    }
    if (target != block.TargetEnabled)
        add_route_switch(list, target_router, target);
    if (output != block.OutputEnabled)
        add_route_switch(list, output_router(), output);
    if (edge::waits(block.LoadRequest)) {
        // Only this track is latched and the end set right behind it, so a load of track 3 runs
        // from {3, 0} up to 4. If the list can't be sent, the request still waits and all this is
        // repeated.
        block.TracksLatch[block.TrackToLoad] = block.Tracks[block.TrackToLoad];
        block.EndTrack = block.TrackToLoad + 1;
        note_progress(add_tracks(list, {block.TrackToLoad, 0}));
    }
    // Edges are taken only once the list is on its way; a failed attempt thus loses no request.
    if (send(call, list, waiting_for_update)) {
        block.SwitchSent = edge::take(block.SwitchRequest);
        if (block.SwitchSent)
            block.SelectedTrack = block.TrackToSwitch;
        block.SelectionOff = keeps_track;
        block.LoadSent = edge::take(block.LoadRequest);
        block.OptionsSent = edge::take(block.OptionsRequest);
        block.TargetEnabled = target;
        block.OutputEnabled = output;
    }
    return Step::wait;
}

Step Switch::go_on_loading()
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    const Progress reached = add_tracks(list, {block.NextTrack, block.NextWindow});
    if (send(call, list, waiting_for_update))
        note_progress(reached);
    return Step::wait;
}

Step Switch::wait_for_update()
{
    // A finished list leads to `loading` even if nothing is left to load; the rest of this method
    // then decides whether that state stays.
    const Step step = call.after_list(loading, error::input_parameter_invalid);
    if (kept.State != loading)
        return step;
    // A request that has been made again meanwhile is answered when that one is done.
    const auto answer = [](bool& sent, uint8_t request, bool& output) {
        // The exchange stands first so that the flag is cleared even when the answer is held back.
        if (std::exchange(sent, false) && !edge::waits(request))
            output = true;
    };
    answer(block.SwitchSent, block.SwitchRequest, block.TrackSwitched);
    answer(block.OptionsSent, block.OptionsRequest, block.OptionsUpdated);
    // Track change and options were complete with the first list, but a load is answered only
    // after its last window.
    if (block.NextTrack < block.EndTrack)
        return step;
    answer(block.LoadSent, block.LoadRequest, block.TrackLoaded);
    return await_values(call);
}

Step Switch::stop()
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    // Besides stopping the switch, the target parameter and the output are given a zero source, so
    // they no longer follow the routers.
    add_stop(switch_writer(list));
    if (has_target())
        list.set(block.TargetParIDLatch, wiring::zero);
    if (has_output())
        route_to_output(list, output_of(call), wiring::zero);
    return send_stop(call, list);
}

Step Switch::step()
{
    if (kept.State == idle_state)
        return start();
    // Checked before the disabling, because after a restart the slot, and with it what a stop
    // would address, is no longer the block's. Before the booking SlotAxis is null and the check
    // is passed over.
    if (block.SlotAxis != nullptr && !holds_slot())
        return call.fail_at_once(error::connection_lost); // the drive has restarted between two calls
    if (is_disabled(call))
        return leave(call);
    if (channel_setup::contains(kept.State))
        return link_master(call);
    // Keeps the outputs current during updates and the stop; in `running`, `serve_requests` does
    // it.
    if (block.InOperation && kept.State != running)
        show_state();

    switch (kept.State) {
    case booking: return take_slot();
    case setting_up: return set_up();
    case waiting_for_download: return call.after_list(setting_up, error::input_parameter_invalid);
    case waiting_for_setup: return wait_for_setup();
    case waiting_for_values:
        // ActualTrack may be judged again only when the cyclic values are newer than the list just
        // sent.
        return every_record_served(&call.axis(), kept.CyclicMark) ? call.go(running) : Step::wait;
    case running: return call.ready(check::ready) ? serve_requests() : Step::wait;
    case loading: return go_on_loading();
    case waiting_for_update: return wait_for_update();
    case stopping: return stop();
    case waiting_for_stop: return wait_for_stop(call, error::input_parameter_invalid);
    default: return read_state();
    }
}

/// The track of a request is the one that `TrackNumber` names at its edge.
void note_track_request(const View& view, const Block& block, uint8_t& request, bool input, bool& answer,
                        uint8_t& track)
{
    // Must run before `note_request`, which brings the stored level up to date. If SwitchTrack
    // rises with TrackNumber 4 and the number then changes to 6 while the input stays high, the
    // request keeps 4.
    if (input && ((request & edge::level) == 0 || view.Internal.State == idle_state))
        track = block.TrackNumber;
    note_request(view, request, input, answer);
}

void run(Block& block)
{
    // Without an OutputAxis the switch runs on Axis itself.
    View view = {block.OutputAxis != nullptr ? block.OutputAxis : block.Axis,
                 block.Axis,
                 block.MasterParID,
                 block.Enable,
                 block.Busy,
                 block.Error,
                 block.ErrorID,
                 block.Internal};
    note_track_request(view, block, block.SwitchRequest, block.SwitchTrack, block.TrackSwitched,
                       block.TrackToSwitch);
    note_track_request(view, block, block.LoadRequest, block.LoadTrack, block.TrackLoaded, block.TrackToLoad);
    note_request(view, block.OptionsRequest, block.UpdateOptions, block.OptionsUpdated);
    run_block(
        view, rules(fb_id::MC_KQ_DigitalCamSwitch),
        [&](Call& call, View&) { return Switch(call, block).step(); }, block.InOperation, block.TrackSwitched,
        block.TrackLoaded, block.OptionsUpdated, block.OutputState);
    if (!has_ended(view))
        return;
    block.ActualTrack = 0;
    // A drive that was out of reach still feeds the block's outputs from its CAMCON, which must not get another's windows.
    block.LeftRunning |= std::exchange(block.Internal.Switching, false);
    // A switch left running keeps its slot, so that the next start can find it and `set_up` can
    // stop it before writing new tracks.
    if (!block.LeftRunning || block.Internal.SlaveLatch == nullptr)
        free_slot(block);
}

} // namespace
} // namespace motion_library::cam_switch::multi_track

void MC_KQ_DigitalCamSwitch(MC_KQ_DigitalCamSwitch_typ* block)
{
    motion_library::cam_switch::multi_track::run(*block);
}
