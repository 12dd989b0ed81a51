// The blocks with which a user program reads and writes drive parameters in every cycle.

#include "cyclic_data.h"

#include "frame/block_frame.h"
#include "frame/cyclic_data/packing.h"
#include "frame/cyclic_data/setup.h"
#include "frame/cyclic_data/values.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

constexpr uint8_t read_running = 10;
constexpr uint8_t running = 30; ///< of `MC_KQ_CyclicWrite`

bool wrong_data(const void* address, uint16_t& error)
{
    error = address == nullptr ? error::data_address_invalid : 0;
    return error != 0;
}

template <class Block>
bool wrong_mode(const Block& block, uint16_t& error)
{
    const bool can = block.Axis->head.interface_type == interface_type::can;
    if (block.Mode > cyclic_read_mode::every_cycle)
        error = error::input_parameter_invalid;
    else if (block.Mode == cyclic_read_mode::every_cycle && can)
        error = error::not_available_on_can;
    return error != 0;
}

template <class Block>
void latch_inputs(Block& block)
{
    block.ParIDLatch = block.ParID;
    block.DataAddressLatch = block.DataAddress;
    block.DataTypeLatch = block.DataType;
    if constexpr (requires { block.ModeLatch; })
        block.ModeLatch = block.Mode;
}

template <class Block>
Step start(BlockCall<Block>& call, Block& block, uint8_t first_state)
{
    uint16_t error = 0;
    if (wrong_data(block.DataAddress, error))
        return call.fail(error);
    if constexpr (requires { block.ModeLatch; }) {
        if (wrong_mode(block, error))
            return call.fail(error);
    }
    latch_inputs(block);
    return call.go(first_state);
}

/// What a set-up's answer means for the block.
template <class Block>
Step after_setup(BlockCall<Block>& call, SetupResult result, uint16_t error, uint8_t next_state)
{
    switch (result) {
    case SetupResult::done: call.report(MC_TRC_FB_DONE); return call.go(next_state);
    case SetupResult::error: return call.fail(error);
    case SetupResult::restart: return call.go(idle_state);
    case SetupResult::released: return call.go(idle_state, Step::wait);
    case SetupResult::aborted: return call.fail(error::parameter_list_failed);
    case SetupResult::busy: break;
    }
    return Step::wait;
}

// ---- MC_KQ_InitCyclicRead, MC_KQ_InitCyclicWrite

SetupResult set_up(MC_KQ_InitCyclicRead_typ& block, uint16_t& error)
{
    CyclicReadRequest request = {.axis = block.AxisLatch,
                                 .state = block.State,
                                 .listKey = block.ListLockKey,
                                 .cyclicKey = block.CyclicLockKey,
                                 .expectedType = block.DataTypeLatch,
                                 .refusal = error::input_parameter_invalid,
                                 .mode = block.ModeLatch};
    request.entry[0] = {.parId = block.ParIDLatch,
                        .size = 1,
                        .destination = block.DataAddressLatch,
                        .valueOffset = &block.ValueOffset};
    const SetupResult result = CyclicReadInit(request, fb_id::MC_KQ_InitCyclicRead);
    error = request.errorId;
    return result;
}

SetupResult set_up(MC_KQ_InitCyclicWrite_typ& block, uint16_t& error)
{
    CyclicWriteRequest request = {.axis = block.AxisLatch,
                                  .state = block.State,
                                  .listKey = block.ListLockKey,
                                  .cyclicKey = block.CyclicLockKey,
                                  .expectedType = block.DataTypeLatch,
                                  .refusal = error::input_parameter_invalid};
    request.entry[0] = {.parId = block.ParIDLatch,
                        .size = 1,
                        .source = block.DataAddressLatch,
                        .slotIndex = &block.SlotIndex};
    const SetupResult result = CyclicWriteInit(request, fb_id::MC_KQ_InitCyclicWrite);
    error = request.errorId;
    return result;
}

/// A new edge waits for a set-up whose list has been sent.
template <class Block>
void call_init_block(Block& block, uint16_t fb_id, uint8_t first_state)
{
    run_block(block, {.fb_id = fb_id, .on_edge = OnEdge::wait}, [&](BlockCall<Block>& call, Block&) {
        if (block.State == idle_state)
            return start(call, block, first_state);
        if (block.State == first_state && call.new_edge())
            return call.go(idle_state);
        if (!call.ready(check::initialised))
            return Step::wait;
        uint16_t error = 0;
        const SetupResult result = set_up(block, error);
        return after_setup(call, result, error, done_state);
    });
}

// ---- MC_KQ_CyclicRead

Step run_cyclic_read(BlockCall<MC_KQ_CyclicRead_typ>& call, MC_KQ_CyclicRead_typ& block)
{
    switch (block.State) {
    case idle_state:
        if (start(call, block, idle_state) == Step::wait || !call.axis_initialised())
            return Step::wait;
        return call.go(cyclic_setup::read);

    case read_running: {
        if (!call.enabled())
            return call.go(idle_state);
        if (!channel_runs(call.object()))
            return Step::wait;
        const CyclicReadSlot* slot =
            own_slot(block.AxisLatch, block.ParIDLatch, block.ValueOffset, block.ModeLatch);
        if (slot == nullptr) // the drive has restarted meanwhile
            return call.go(cyclic_setup::read);
        if (block.DataAddress != nullptr)
            block.DataAddressLatch = block.DataAddress;
        copy_value(block.DataAddressLatch, value_of(block.AxisLatch, *slot), slot->size);
        block.Valid = true;
        return Step::wait;
    }

    default: {
        CyclicReadRequest request = {.axis = block.AxisLatch,
                                     .state = block.State,
                                     .listKey = block.ListLockKey,
                                     .cyclicKey = block.CyclicLockKey,
                                     .expectedType = block.DataTypeLatch,
                                     .refusal = error::input_parameter_invalid,
                                     .mode = block.ModeLatch,
                                     .triggerHeld = call.enabled()};
        request.entry[0] = {.parId = block.ParIDLatch, .size = 1, .valueOffset = &block.ValueOffset};
        const SetupResult result = CyclicReadInit(request, fb_id::MC_KQ_CyclicRead);
        return after_setup(call, result, request.errorId, read_running);
    }
    }
}

// ---- MC_KQ_CyclicWrite

Step run_cyclic_write(BlockCall<MC_KQ_CyclicWrite_typ>& call, MC_KQ_CyclicWrite_typ& block)
{
    if (block.DataAddress != nullptr)
        block.DataAddressLatch = block.DataAddress;
    switch (block.State) {
    case idle_state: return start(call, block, cyclic_setup::write);

    case running: {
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
        put_value(block.AxisLatch, *slot, block.DataAddressLatch, block.Mode == write_at_once);
        block.Valid = true;
        return Step::wait;
    }

    default: {
        if (block.State == cyclic_setup::write && !call.enabled())
            return call.go(idle_state, Step::wait);
        if (!call.ready(check::initialised))
            return Step::wait;
        CyclicWriteRequest request = {.axis = block.AxisLatch,
                                      .state = block.State,
                                      .listKey = block.ListLockKey,
                                      .cyclicKey = block.CyclicLockKey,
                                      .expectedType = block.DataTypeLatch,
                                      .refusal = error::input_parameter_invalid};
        request.entry[0] = {.parId = block.ParIDLatch,
                            .size = 1,
                            .initial = block.DataAddressLatch,
                            .slotIndex = &block.SlotIndex};
        const SetupResult result = CyclicWriteInit(request, fb_id::MC_KQ_CyclicWrite);
        return after_setup(call, result, request.errorId, running);
    }
    }
}

/// The common part of blocks that work while `Enable` is set.
template <class Block, class Run>
void call_enable_block(Block& block, uint16_t fb_id, Run run)
{
    block.Valid = false;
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
