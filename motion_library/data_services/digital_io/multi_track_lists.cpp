/*
 * Turns the latched inputs of a multi-track cam switch into entries of parameter lists, which the
 * caller sends. Tracks go out in pieces: `add_tracks` fills a list as far as it has room and
 * returns where it stopped, and the caller keeps that with `note_progress` and passes it in again
 * for the next list. Once the tracks are through, `add_setup` adds the routers, the master, the
 * options, the start track and the routes to the same list.
 */
#include "data_services/digital_io/multi_track_lists.h"

#include <algorithm>
#include <iterator>

namespace motion_library::cam_switch::multi_track
{

namespace
{

constexpr uint8_t most_windows = std::size(CamSwitchTrack_typ{}.LastOnPosition);
constexpr uint16_t room_for_window = 8; ///< entries, with what may stand before and behind it
constexpr uint32_t whole_byte = 0xFF;

} // namespace

void SwitchLists::latch_options()
{
    const float options[] = {block.OnCompensation, block.OffCompensation, block.AdditionalValue,
                             block.Hysteresis};
    std::ranges::copy(options, block.OptionsLatch);
}

void SwitchLists::add_options(const BlockWriter& writer) const
{
    // The names bind by position, so their order must stay that of the array in `latch_options`.
    // Only the hysteresis is converted to drive units.
    const auto& [on_delay, off_delay, filter_time, hysteresis] = block.OptionsLatch;
    writer.set(camcon::delay_time_to_switch_output_on, on_delay);
    writer.set(camcon::delay_time_to_switch_output_off, off_delay);
    writer.set(camcon::switch_delay_filter_time, filter_time);
    writer.set(camcon::hysteresis_window, in_drive_units(call, hysteresis));
}

Progress SwitchLists::add_tracks(ParameterList& list, Progress from) const
{
    const BlockWriter writer = switch_writer(list);
    auto [track, window] = from;
    // Only the first track can begin in the middle, as `window` goes back to 0 with each further
    // one. With room for exactly 8 entries a track's opening entries still go in, but then the
    // room is too small for a window; the result is {track, 0}, and the next list opens the track
    // again.
    for (; track < block.EndTrack && list.room() >= room_for_window; ++track, window = 0) {
        const Windows windows = windows_of(track);
        const uint8_t count = windows.count();
        // Written again when a list resumes inside a track, because it names the track that the
        // following windows belong to.
        writer.set(camcon::parameter_record_one_track, track);
        if (window == 0)
            writer.set(camcon::max_number_cams, most_windows); // the first count reserves a track's room
        for (; window < count; ++window) {
            if (list.room() < room_for_window)
                return {track, window};
            add_window(call, writer, windows, window);
        }
        if (count != 0)
            writer.set(camcon::max_number_cams, count);
    }
    return {track, window};
}

void SwitchLists::note_progress(Progress reached)
{
    block.NextTrack = reached.track;
    block.NextWindow = reached.window;
}

void SwitchLists::add_route_switch(ParameterList& list, uint8_t router, bool enabled) const
{
    // The flag becomes the mask of this router input: 1 lets the switch's signal through, 0 blocks
    // it without touching the wiring.
    router_writer(list, router).set(bit::operand_a1 + input(router), enabled);
}

void SwitchLists::add_route_input(ParameterList& list, uint8_t router, uint32_t shift) const
{
    const BlockWriter writer = router_writer(list, router);
    writer.set(bit::operand_b1 + input(router), shift);
    writer.set(bit::parid_input1 + input(router), of_switch(camcon::output_value));
}

void SwitchLists::add_routes(ParameterList& list)
{
    const BlockWriter packer = router_writer(list, signal_router);
    packer.set(bit::operand_a1 + input(signal_router), whole_byte);
    // The shift equals the input's number, so each switch gets a bit of its own in the packed
    // byte. On input 2 an output value of 1 becomes 4, and `show_state` shifts it back by 2.
    add_route_input(list, signal_router, input(signal_router));
    packer.set(bit::mode, wiring::pack_inputs);

    // Remembers what the drive is told here, so that `serve_requests` can notice a later change of
    // either input.
    block.TargetEnabled = block.EnableTargetParID;
    block.OutputEnabled = block.EnableOutput;
    if (has_target()) {
        const BlockWriter router = router_writer(list, target_router);
        add_route_input(list, target_router, 0);
        add_route_switch(list, target_router, block.TargetEnabled);
        list.set(block.TargetParIDLatch, router(bit::result_value1 + input(target_router)));
        router.set(bit::mode, wiring::mask_and_shift);
    }
    if (has_output()) {
        const BlockWriter router = router_writer(list, output_router());
        if (has_target())
            make_output(list, call.axis(), output_of(call));
        add_route_input(list, output_router(), 0);
        if (!has_target())
            make_output(list, call.axis(), output_of(call));
        add_route_switch(list, output_router(), block.OutputEnabled);
        route_to_output(list, output_of(call), router(bit::result_value1 + input(output_router())));
        router.set(bit::mode, wiring::mask_and_shift);
    }
}

bool SwitchLists::add_setup(ParameterList& list)
{
    const BlockWriter writer = switch_writer(list);
    for (uint8_t router = 0; router < routers(); ++router)
        shared.create(list, DriveBlockKind::bit, bit::mode, shared.router(router));
    // On false the list is only half filled, so the caller must not send it.
    if (!add_master(call, writer, block.PeriodLatch, block.PeriodOffsetLatch))
        return false;
    add_options(writer);
    writer.set(camcon::select_parameter_record_one_track, block.StartTrack);
    writer.set(camcon::mode_to_select_parameter_record_one_track, kept.TrackCommand);
    writer.set(camcon::mode, running_mode());
    add_routes(list);
    return true;
}

} // namespace motion_library::cam_switch::multi_track
