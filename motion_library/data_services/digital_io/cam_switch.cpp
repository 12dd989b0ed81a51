/*
 * Takes a cam switch from its checks to its stop by sending parameter lists to the drive's CAMCON.
 * `begin` latches the output and `link_master` brings the master value over; `add_master` and
 * `add_window` then fill the list that `send` hands on. `add_master` also stores `MasterMark`, so
 * it must have run before `has_new_position` or `has_new_units` compares with it. `Switching`
 * decides whether leaving leads through `stopping` or straight to idle.
 */
#include "data_services/digital_io/cam_switch.h"

#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"
#include "frame/network_channels/link_step.h"
#include "frame/unit_conversion.h"

#include <algorithm>
#include <cmath>

namespace motion_library::cam_switch
{

namespace
{

/// The period of a master that has none.
constexpr int32_t endless = 0x40000000;

const ModuloRecord& master_units(const Call& call) { return object_of(&call.master()).modulo; }

/// Returns false when the offset has no whole number of drive units.
bool find_period_start(const ModuloRecord& units, float offset, int32_t& start)
{
    if (!to_drive_position(units, offset, start))
        return false;
    // With period 1000, offset 50 and base 200000 the start is 201050. A master without a period
    // has the converted offset alone.
    if (units.period != 0)
        start = static_cast<int32_t>(units.period + start + position_of(units).base); // wraps
    return true;
}

// A CAMCON that is switching has to be stopped before the block may go idle.
uint8_t state_of_leaving(const Call& call) { return call.kept.Switching ? uint8_t{stopping} : idle_state; }

} // namespace

// Ends of 90, 180, 0, 270, 0 give 2: the window behind the gap does not count. Without any 0 the
// result is the full length.
uint8_t Windows::count() const { return static_cast<uint8_t>(std::ranges::find(off, 0.0F) - off.begin()); }

float in_drive_units(const Call& call, float user)
{
    // Unlike period and offset, the result may have a fraction.
    return user * static_cast<float>(master_units(call).units);
}

bool add_master(Call& call, const BlockWriter& camcon, float period, float offset)
{
    const ModuloRecord& units = master_units(call);
    // A period that is not above `units.reciprocal` gives way to the master's own. NaN fails this
    // comparison as well, so it is tested separately below.
    const bool own_period = period > units.reciprocal;
    const bool periodic = own_period || units.period != 0;
    CamSwitchState_typ& kept = call.kept;
    // Marked before the position is read: a change in between then shows up later as a new
    // position instead of being missed.
    kept.MasterMark = present_mark(object_of(&call.master()));
    int32_t length = periodic ? static_cast<int32_t>(units.period) : endless;
    int32_t start = 0;
    // A refusal comes before the first entry, so the list is still unchanged then.
    if (std::isnan(period) || (own_period && !to_drive_distance(units, period, length)) ||
        !find_period_start(units, offset, start))
        return false;

    // An endless master has no next period to wait for, so its track must change at once.
    kept.TrackCommand = periodic ? track_command::with_next_period : track_command::at_once;
    camcon.set(dfx::camcon::mode, mode::off);
    camcon.set(dfx::camcon::parid_input,
               master_source(&call.master(), &call.axis(), kept.MasterParIDLatch, kept.ReceiveChannel));
    camcon.set(dfx::camcon::start_position, start);
    camcon.set(dfx::camcon::interval, length);
    return true;
}

bool has_new_position(const Call& call)
{
    return !is_current(call.kept.MasterMark, object_of(&call.master()));
}

bool has_new_units(const Call& call)
{
    return !has_same_units(call.kept.MasterMark, object_of(&call.master()));
}

void add_window(const Call& call, const BlockWriter& camcon, const Windows& windows, uint8_t window)
{
    // Window 0 has index 1. The index goes first, as it selects the window to which the two
    // positions belong.
    camcon.set(dfx::camcon::index_parameter_record_one_cam, window + 1);
    camcon.set(dfx::camcon::start_position_cam_interval, in_drive_units(call, windows.on[window]));
    camcon.set(dfx::camcon::end_position_cam_interval, in_drive_units(call, windows.off[window]));
}

void add_stop(const BlockWriter& camcon)
{
    camcon.set(dfx::camcon::mode, mode::off);
    camcon.set(dfx::camcon::output_value, 0);
}

bool begin(Call& call, std::optional<Pin> output)
{
    // Nothing of this run is switching yet, so a failure or a fallen `Enable` needs no stop.
    call.kept.Switching = false;
    if (call.block.Master == nullptr || !axesLinkable(&call.master(), &call.axis())) {
        call.fail(error::axis_invalid);
        return false;
    }
    if (!call.ready(check::ready))
        return false;
    if (output && !has_pin(call.axis(), *output, PinUse::write_output)) {
        call.fail(error::input_parameter_invalid);
        return false;
    }
    // Without an output both latches become 0, so no pin of an earlier run remains.
    call.kept.SlotLatch = output ? output->slot : 0;
    call.kept.NumberLatch = output ? output->number : 0;
    return true;
}

Step link_master(Call& call)
{
    return transfer_master(call, call.kept.MasterParIDLatch, [&] { return call.go(booking); });
}

bool send(Call& call, ParameterList& list, uint8_t waiting_state)
{
    call.send(list, ListKind::setup_no_shadows, waiting_state, with_drive_blocks, 1);
    // The state tells whether the list was accepted, so this must be called from a state other
    // than `waiting_state`.
    return call.kept.State == waiting_state;
}

Step read_cyclically(Call& call, CyclicReadRequest& request)
{
    const Step step = set_up_reading(call, request, waiting_for_values, state_of_leaving(call));
    // The set-up enters the state by itself, but without a mark; `await_values` adds it, so that
    // older values are not taken for new ones.
    return call.kept.State == waiting_for_values ? await_values(call) : step;
}

Step await_values(Call& call)
{
    call.kept.CyclicMark = cyclic_mark(&call.axis());
    return call.go(waiting_for_values);
}

Step take_new_position(Call& call, ParameterList& list, const BlockWriter& camcon, float offset,
                       uint16_t running_mode)
{
    const uint16_t mark = present_mark(object_of(&call.master())).position;
    int32_t start = 0;
    if (!find_period_start(master_units(call), offset, start))
        return call.fail(error::input_parameter_invalid);
    camcon.set(dfx::camcon::mode, mode::off);
    camcon.set(dfx::camcon::start_position, start);
    camcon.set(dfx::camcon::mode, running_mode);
    // The mark is stored only with an accepted list. Otherwise `has_new_position` stays true and
    // the change is not lost.
    if (send(call, list, waiting_for_update))
        call.kept.MasterMark.position = mark;
    return Step::wait;
}

Step send_stop(Call& call, ParameterList& list)
{
    // Until the list is accepted, `Switching` stays set and the stop is still owed.
    if (send(call, list, waiting_for_stop))
        call.kept.Switching = false; // a stop that the drive refuses is not sent again
    return Step::wait;
}

Step wait_for_stop(Call& call, uint16_t error)
{
    switch (call.take_answer()) {
    case ListAnswer::pending: return Step::wait;
    case ListAnswer::done: return call.halted();
    default: return call.fail_at_once(error);
    }
}

bool is_disabled(const Call& call)
{
    const uint8_t state = call.kept.State;
    // Relies on the order of `State`: `stopping` and `waiting_for_stop` come last, so that a stop
    // under way is not begun again. A new state that `Enable` may end belongs before them.
    return !call.enabled() && state < stopping && state != cyclic_setup::read_confirmation;
}

Step leave(Call& call) { return call.go(state_of_leaving(call)); }

void note_request(const View& view, uint8_t& request, bool input, bool& answer)
{
    // Drops a request left from an earlier run, so it cannot act on the next one.
    if (view.Internal.State == idle_state)
        request = 0;
    edge::note_request(request, input, answer);
}

} // namespace motion_library::cam_switch
