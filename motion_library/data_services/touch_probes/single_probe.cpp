// MC_TouchProbe and MC_AbortTrigger. The drive's latch runs on between two activations; each one presets its result with
// a position far from the axis, and waits until that changes.

#include "touch_probes.h"

#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"
#include "frame/unit_conversion.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

#include <atomic>
#include <utility>

namespace motion_library
{

namespace
{

using Probe = MC_TouchProbe_typ;
using ProbeCall = BlockCall<Probe>;

/// Around the states of `cyclic_setup`.
enum State : uint8_t
{
    taking_slot = 1,
    configuring,
    waiting_for_list,
    // The numbers 4 to 8 are left free for `cyclic_setup`; probe_step() passes states it does not
    // name to set_up_result().
    marking_time = 9,
    waiting_for_new_values,
    watching
};

constexpr DriveBlockRow one_latch[] = {{DriveBlockKind::latch}};
constexpr uint16_t latch_off = 0;

// OwnerId lives in the block, so each call finds the latch that take_slot() has booked.
DriveBlocks latch_of(Probe& block)
{
    return {block.AxisLatch, fb_id::MC_TouchProbe, one_latch, &block.OwnerId};
}

// Slots count from 1. A latched 0 therefore means that the block is not bound to a slot yet.
bool is_slot(uint8_t number) { return number >= 1 && number <= trigger_slots; }

// The number must have passed is_slot(), since a 0 would reach in front of the array.
TriggerSlot& trigger_slot(const DRX40AXIS_typ* axis, uint8_t number)
{
    return object_of(axis).mcMod->trigger[number - 1];
}

/// Both axes of a channel share the slots, so the lock of one axis would not guard them.
std::atomic_ref<uint8_t> slot_owner(const DRX40AXIS_typ* axis, uint8_t number)
{
    return std::atomic_ref(trigger_slot(axis, number).owner);
}

// ---- Inputs

bool is_valid(const TouchProbeInput_typ& input)
{
    return (input.Source == trigger_source::trigger1 || input.Source == trigger_source::trigger2) &&
           input.Edge <= trigger_edge::falling &&
           (input.PositionSource == probe_position::set || input.PositionSource == probe_position::actual) &&
           is_slot(input.Slot);
}

/// Returns 0 or an error.
uint16_t take_window(Probe& block, const ModuloRecord& position)
{
    block.WindowOnlyLatch = block.WindowOnly;
    // Without a window the two positions are not looked at, and they may hold anything.
    if (!block.WindowOnlyLatch)
        return 0;
    if (!to_drive_position(position, block.FirstPosition, block.WindowStart) ||
        !to_drive_position(position, block.LastPosition, block.WindowEnd))
        return error::input_parameter_invalid;
    // With a period of 1000 the ends may be 0 to 999. The sign is tested first, because a negative
    // end would be a large number after the cast. An axis without a period has no such limits.
    const auto inside = [&](int32_t end) { return end >= 0 && static_cast<uint32_t>(end) < position.period; };
    const bool valid = position.period == 0 || (inside(block.WindowStart) && inside(block.WindowEnd));
    return valid ? 0 : error::touch_probe_window_invalid;
}

Step begin_probe(ProbeCall& call, Probe& block)
{
    const TouchProbeInput_typ input = block.TriggerInput;
    TouchProbeInput_typ& latched = block.TriggerInputLatch;
    // Once a slot is latched, the block keeps to it; only the error path in tidy_up() clears the
    // latch and lets it choose another.
    if (!is_valid(input) || (is_slot(latched.Slot) && input.Slot != latched.Slot))
        return call.fail(error::trigger_input_invalid);
    if (!call.axis_initialised())
        return Step::wait;
    if (const uint16_t error = take_window(block, call.object().modulo))
        return call.fail(error);
    // Added to what is already noted, not replaced. If an earlier activation ended before the
    // drive confirmed its list, its changes are still due, although the latched input already
    // shows them.
    block.SourceChanged |= input.Source != latched.Source;
    block.EdgeChanged |= input.Edge != latched.Edge;
    block.PositionSourceChanged |= input.PositionSource != latched.PositionSource;
    latched = input;
    return call.go(taking_slot);
}

// ---- The drive's latch

/// The booking draws the id under which the block holds its slot.
Step take_slot(ProbeCall& call, Probe& block)
{
    DriveBlocks latch = latch_of(block);
    // Comes before the slot is claimed, as OwnerId is not valid until the booking is done.
    if (const Booking booking = latch.book(); !booking)
        return booking.error != 0 ? call.fail(booking.error) : Step::wait;
    const uint8_t slot = block.TriggerInputLatch.Slot;
    // The index is stored before the owner, so that a slot shown as held already has its latch.
    trigger_slot(block.AxisLatch, slot).latchIndex = latch.index(DriveBlockKind::latch);
    // Overwrites whoever held the slot. That block finds another id in its next check and ends as
    // aborted.
    slot_owner(block.AxisLatch, slot) = block.OwnerId;
    block.HoldsSlot = true;
    return call.go(configuring);
}

Step configure_latch(ProbeCall& call, Probe& block, const DriveBlocks& latch)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    const bool is_new = latch.create(list, dfx::latch::mode);
    // A new latch knows none of the settings, and a change of axis makes the noted ones worthless,
    // so everything is sent.
    if (is_new || block.ConfiguredAxis != block.AxisLatch)
        block.SourceChanged = block.EdgeChanged = block.PositionSourceChanged = true;
    const bool changed = block.SourceChanged || block.EdgeChanged || block.PositionSourceChanged;
    const TouchProbeInput_typ& input = block.TriggerInputLatch;

    // A latch that may still run is turned off before its settings change. When nothing has
    // changed it runs on, and only its result is preset.
    if (changed && !is_new)
        latch.set(list, dfx::latch::mode, latch_off);
    if (block.PositionSourceChanged) {
        const bool actual = input.PositionSource == probe_position::actual;
        latch.set(list, dfx::latch::parid_input,
                  par_id(call.object(), actual ? Slot::actual_position : Slot::controller_set_position));
    }
    if (block.SourceChanged)
        latch.set(list, dfx::latch::parid_trigger_event_input,
                  input.Source == trigger_source::trigger1 ? parid::digital_inputs_status_trigger1
                                                           : parid::digital_inputs_status_trigger2);
    if (block.EdgeChanged)
        latch.set(list, dfx::latch::trigger_event_type, input.Edge);
    // About half the 32-bit range away from the axis: at 1000 it is -2147482647. The same value is
    // kept in the block, since wait_for_trigger() sees a mark when the result differs from it.
    block.LastResult = call.axis().status.position - INT32_MAX; // wraps
    latch.set(list, dfx::latch::result_value, block.LastResult);
    // The drive is told to work without a window, because is_in_window() checks the positions
    // here.
    if (changed)
        latch.set(list, dfx::latch::mode, probe_flag::without_window);
    return call.send(list, ListKind::setup_no_shadows, waiting_for_list, with_drive_blocks);
}

Step wait_for_latch(ProbeCall& call, Probe& block)
{
    const ListAnswer answer = call.take_answer();
    if (answer != ListAnswer::done)
        return answer == ListAnswer::pending ? Step::wait : call.fail(error::parameter_list_failed);
    block.ConfiguredAxis = block.AxisLatch;
    // The only place that clears the three, since only the drive's confirmation proves that it has
    // the settings.
    block.SourceChanged = block.EdgeChanged = block.PositionSourceChanged = false;
    return call.go(cyclic_setup::read);
}

Step set_up_result(ProbeCall& call, Probe& block, const DriveBlocks& latch)
{
    CyclicReadRequest request = read_request(call);
    request.entry[0] = {
        .parId = latch(dfx::latch::result_value), .size = sizeof(int32_t), .valueOffset = &block.ValueOffset};
    return set_up_reading(call, request, marking_time);
}

// ---- The result

bool is_in_window(const Probe& block, int32_t position)
{
    const bool behind_start = position >= block.WindowStart;
    const bool before_end = position <= block.WindowEnd;
    // Both ends belong to the window. A start behind the end means that it runs across the end of
    // the period: from 900 to 100, the positions 950 and 50 are inside and 500 is not.
    return block.WindowStart <= block.WindowEnd ? behind_start && before_end : behind_start || before_end;
}

Step wait_for_trigger(ProbeCall& call, Probe& block, const DriveBlocks& latch)
{
    const auto result =
        cyclic_value<int32_t>(block.AxisLatch, latch(dfx::latch::result_value), block.ValueOffset);
    if (!result)
        return call.fail(error::connection_lost);
    if (*result == block.LastResult)
        return Step::wait;
    // Noted before the window is checked, so that a mark outside it is passed over once and the
    // block waits for the next one.
    block.LastResult = *result;
    const ModuloRecord& axis = call.object().modulo;
    const int32_t from_base = *result - position_of(axis).base; // wraps
    // The position within the period, in units of the drive, which are also those of WindowStart
    // and WindowEnd. The conversion to the units of the user comes only after the check.
    const int32_t position = split_position(from_base, axis.period).inside;
    if (block.WindowOnlyLatch && !is_in_window(block, position))
        return Step::wait;
    block.RecordedPosition = static_cast<float>(position * axis.reciprocal64);
    return call.done();
}

Step probe_step(ProbeCall& call, Probe& block)
{
    if (block.State == idle_state)
        return begin_probe(call, block);
    // Comes before the check of the owner, since the block does not hold the slot yet.
    if (block.State == taking_slot)
        return take_slot(call, block);
    // The answer is taken even if the slot has been lost in the meantime; the loss shows in the
    // next state that checks it.
    if (block.State == waiting_for_list)
        return wait_for_latch(call, block);

    const DriveBlocks latch = latch_of(block);
    if (latch.index(DriveBlockKind::latch) >= pool_instances) // the drive has restarted between two calls
        return call.fail(error::connection_lost);
    // In these two states the loss of the slot is not acted on, so that a booking in the cyclic
    // data is not left halfway.
    const bool books_cyclic_place =
        block.State == cyclic_setup::read_list || block.State == cyclic_setup::read_confirmation;
    // Another probe has taken the slot, or MC_AbortTrigger has freed it.
    if (!books_cyclic_place && slot_owner(block.AxisLatch, block.TriggerInputLatch.Slot) != block.OwnerId)
        return call.aborted();

    switch (block.State) {
    case configuring: return configure_latch(call, block, latch);
    case marking_time:
        // Taken after the preset is confirmed and the reading set up. A record from before could
        // hold an older result, which would look like a mark.
        block.CyclicMark = cyclic_mark(block.AxisLatch);
        return call.go(waiting_for_new_values, Step::wait);
    case waiting_for_new_values:
        return every_record_served(block.AxisLatch, block.CyclicMark) ? call.go(watching) : Step::wait;
    case watching: return wait_for_trigger(call, block, latch);
    default: return set_up_result(call, block, latch);
    }
}

/// After every call, since the frame can end the block too.
void tidy_up(Probe& block)
{
    // The position is shown only together with Done.
    if (!block.Done)
        block.RecordedPosition = 0;
    // The block is still at work and keeps its slot.
    if (block.State != idle_state && block.State < done_state)
        return;
    // The exchange makes sure that the slot is given back once, however often an ended block is
    // called.
    if (std::exchange(block.HoldsSlot, false) && block.AxisLatch != nullptr) {
        // A copy, because the exchange below writes the present owner into it when it fails. It
        // fails when another block holds the slot by now, and that one must keep it.
        uint8_t own = block.OwnerId;
        slot_owner(block.AxisLatch, block.TriggerInputLatch.Slot)
            .compare_exchange_strong(own, free_trigger_slot);
    }
    // After an error it is not certain what the latch has. With no axis noted, the next activation
    // sends all settings, and the empty input lets it choose another slot.
    if (block.State == error_state) {
        block.TriggerInputLatch = {};
        block.ConfiguredAxis = nullptr;
    }
}

Step abort_step(BlockCall<MC_AbortTrigger_typ>& call, MC_AbortTrigger_typ& block)
{
    if (!call.axis_initialised())
        return Step::wait;
    const uint8_t slot = block.TriggerInput.Slot;
    if (!is_slot(slot))
        return call.fail(error::trigger_input_invalid);
    // Reads the holder and frees the slot in one step, so that a probe claiming it at the same
    // time is not missed. The probe itself is not touched; it ends when its own call finds the
    // slot without its id.
    const bool was_held = slot_owner(block.AxisLatch, slot).exchange(free_trigger_slot) != free_trigger_slot;
    return was_held ? call.done() : call.fail(error::touch_probe_block_not_enabled);
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_TouchProbe(MC_TouchProbe_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_TouchProbe, .on_edge = OnEdge::ignore}, probe_step);
    tidy_up(*block);
}

void MC_AbortTrigger(MC_AbortTrigger_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_AbortTrigger}, abort_step);
}
