// The blocks with which a user program reads and writes drive parameters in every cycle.

#include "cyclic_data.h"

#include "frame/cyclic_data/packing.h"
#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

// Shares `State` with the states of the set-up, which all end up in `default` of
// `run_cyclic_read`. It must therefore differ from each of them and from `idle_state`.
constexpr uint8_t read_running = 10;
constexpr uint8_t running = 30; ///< of `MC_KQ_CyclicWrite`

/// Returns 0 or an error.
template <class Block>
uint16_t take_inputs(Block& block)
{
    // All checks stand before the first latch, so refused inputs leave the latches as they were.
    if (block.DataAddress == nullptr)
        return error::data_address_invalid;
    // Asks for `ModeLatch` and not for `Mode`, because `MC_KQ_CyclicWrite` has a `Mode` too, with
    // another meaning.
    if constexpr (requires { block.ModeLatch; }) {
        const bool can = block.AxisLatch->head.interface_type == interface_type::can;
        // Relies on `every_cycle` being the greatest mode that is allowed.
        if (block.Mode > cyclic_read_mode::every_cycle)
            return error::input_parameter_invalid;
        if (block.Mode == cyclic_read_mode::every_cycle && can)
            return error::not_available_on_can;
        block.ModeLatch = block.Mode;
    }
    // The set-up takes several calls and works with the latches, so that inputs changed meanwhile
    // do not get mixed into it.
    block.ParIDLatch = block.ParID;
    block.DataAddressLatch = block.DataAddress;
    block.DataTypeLatch = block.DataType;
    return 0;
}

template <class Block>
Step begin(BlockCall<Block>& call, Block& block, uint8_t first_state)
{
    const uint16_t error = take_inputs(block);
    return error == 0 ? call.go(first_state) : call.fail(error);
}

/// Enters the parameter that the user program names. The set-up finds out its size.
template <class Request, class Block>
auto& enter_parameter(Request& request, const Block& block)
{
    request.expectedType = block.DataTypeLatch;
    request.refusal = error::input_parameter_invalid;
    request.entry[0].parId = block.ParIDLatch;
    // The caller adds what differs: where the value goes or comes from, and which output receives
    // the slot's place.
    return request.entry[0];
}

/// Reports the end of a set-up, which has led to `next_state` then.
template <class Block>
Step report_end(BlockCall<Block>& call, Step step, uint8_t next_state)
{
    // The set-up has run as an argument of this call, so `State` is already the new one. While the
    // set-up still waits, it differs from `next_state` and nothing is reported.
    if (call.kept.State == next_state)
        call.report(MC_TRC_FB_DONE);
    return step;
}

// ---- MC_KQ_InitCyclicRead, MC_KQ_InitCyclicWrite

Step set_up(BlockCall<MC_KQ_InitCyclicRead_typ>& call, MC_KQ_InitCyclicRead_typ& block)
{
    // The request is a local that each call builds anew from the latches; only the block's record
    // lasts from one cycle to the next.
    CyclicReadRequest request = read_request(call);
    request.mode = block.ModeLatch;
    CyclicReadEntry& entry = enter_parameter(request, block);
    // `MC_KQ_CyclicRead` names no destination, as it copies the value itself in its own call.
    entry.destination = block.DataAddressLatch;
    entry.valueOffset = &block.ValueOffset;
    return set_up_reading(call, request, done_state);
}

Step set_up(BlockCall<MC_KQ_InitCyclicWrite_typ>& call, MC_KQ_InitCyclicWrite_typ& block)
{
    CyclicWriteRequest request = write_request(call);
    CyclicWriteEntry& entry = enter_parameter(request, block);
    entry.source = block.DataAddressLatch;
    entry.slotIndex = &block.SlotIndex;
    return set_up_writing(call, request, done_state);
}

/// A new edge waits for a set-up whose list has been sent.
template <class Block>
void call_init_block(Block& record, uint16_t fb_id, uint8_t first_state)
{
    run_block(record, {.fb_id = fb_id, .on_edge = OnEdge::wait}, [&](BlockCall<Block>& call, Block& block) {
        if (block.State == idle_state)
            return begin(call, block, first_state);
        // Going back to idle lets `begin` take the inputs afresh. In the later states the edge is
        // not looked at here.
        if (block.State == first_state && call.new_edge())
            return call.go(idle_state);
        return call.ready(check::initialised) ? report_end(call, set_up(call, block), done_state)
                                              : Step::wait;
    });
}

// ---- MC_KQ_CyclicRead

Step run_cyclic_read(BlockCall<MC_KQ_CyclicRead_typ>& call, MC_KQ_CyclicRead_typ& block)
{
    switch (block.State) {
    case idle_state:
        // While the axis is not initialised the block stays idle, so the inputs are taken again in
        // each call and a change still counts.
        if (const uint16_t error = take_inputs(block))
            return call.fail(error);
        return call.axis_initialised() ? call.go(cyclic_setup::read) : Step::wait;

    case read_running: {
        if (!call.enabled())
            return call.go(idle_state);
        // `Valid` has been cleared before this call, so the user's variable keeps its last value
        // but is not reported as valid.
        if (!channel_runs(call.object()))
            return Step::wait;
        // The slot is looked up in each call instead of keeping a pointer, which would outlast the
        // slot when the set-up is lost.
        const CyclicReadSlot* slot =
            own_slot(block.AxisLatch, block.ParIDLatch, block.ValueOffset, block.ModeLatch);
        if (slot == nullptr) // the drive has restarted meanwhile
            return call.go(cyclic_setup::read);
        // A new address counts from this call on, without another set-up. A null one leaves the
        // last address in use.
        if (block.DataAddress != nullptr)
            block.DataAddressLatch = block.DataAddress;
        copy_value(block.DataAddressLatch, value_of(block.AxisLatch, *slot), slot->size);
        block.Valid = true;
        return Step::wait;
    }

    default: {
        CyclicReadRequest request = read_request(call);
        request.mode = block.ModeLatch;
        // A fallen `Enable` is handed to the set-up here, whereas `run_cyclic_write` tests it
        // itself.
        request.triggerHeld = call.enabled();
        enter_parameter(request, block).valueOffset = &block.ValueOffset;
        return report_end(call, set_up_reading(call, request, read_running), read_running);
    }
    }
}

// ---- MC_KQ_CyclicWrite

Step run_cyclic_write(BlockCall<MC_KQ_CyclicWrite_typ>& call, MC_KQ_CyclicWrite_typ& block)
{
    // Stands before the states, so that a set-up under way also starts from the variable named
    // last.
    if (block.DataAddress != nullptr)
        block.DataAddressLatch = block.DataAddress;
    switch (block.State) {
    case idle_state: return begin(call, block, cyclic_setup::write);

    case running: {
        // Looked up before `Enable` is tested, because disabling has to reach the slot as well. It
        // is null when the drive no longer has this assignment.
        CyclicWriteSlot* slot = own_write_slot(block.AxisLatch, block.ParIDLatch, block.SlotIndex);
        if (!call.enabled()) {
            if (slot != nullptr)
                slot->source = nullptr;
            return call.go(idle_state, Step::wait);
        }
        if (!channel_runs(call.object()))
            return Step::wait;
        if (slot == nullptr) // the drive has restarted meanwhile
            return call.go(cyclic_setup::write);
        // `Mode` is read directly and not from a latch, so a change takes effect in the next call.
        put_value(block.AxisLatch, *slot, block.DataAddressLatch, block.Mode == write_at_once);
        block.Valid = true;
        return Step::wait;
    }

    default: {
        // Only the first state can be left at once. If `Enable` falls later, the set-up runs to
        // its end, and `running` then clears the slot's source and goes idle.
        if (block.State == cyclic_setup::write && !call.enabled())
            return call.go(idle_state, Step::wait);
        if (!call.ready(check::initialised))
            return Step::wait;
        CyclicWriteRequest request = write_request(call);
        CyclicWriteEntry& entry = enter_parameter(request, block);
        // Only a start value: from `running` on, `put_value` supplies the slot in each call.
        entry.initial = block.DataAddressLatch;
        entry.slotIndex = &block.SlotIndex;
        return report_end(call, set_up_writing(call, request, running), running);
    }
    }
}

/// The common part of blocks that work while `Enable` is set.
template <class Block, class Run>
void call_enable_block(Block& block, uint16_t fb_id, Run run)
{
    // Cleared ahead of everything else, so each path that does not get as far as handling a value
    // leaves it false: waiting, set-up and errors alike.
    block.Valid = false;
    // With `own_way` the states test `enabled()` themselves, since a write slot has to be released
    // first.
    run_block(block, {.fb_id = fb_id, .on_disable = OnDisable::own_way}, run);
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_InitCyclicRead(MC_KQ_InitCyclicRead_typ* block)
{
    call_init_block(*block, fb_id::MC_KQ_InitCyclicRead, cyclic_setup::read);
}

void MC_KQ_InitCyclicWrite(MC_KQ_InitCyclicWrite_typ* block)
{
    call_init_block(*block, fb_id::MC_KQ_InitCyclicWrite, cyclic_setup::write);
}

void MC_KQ_CyclicRead(MC_KQ_CyclicRead_typ* block)
{
    call_enable_block(*block, fb_id::MC_KQ_CyclicRead, run_cyclic_read);
}

void MC_KQ_CyclicWrite(MC_KQ_CyclicWrite_typ* block)
{
    call_enable_block(*block, fb_id::MC_KQ_CyclicWrite, run_cyclic_write);
}
