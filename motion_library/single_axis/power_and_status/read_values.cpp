#include "power_and_status.h"

#include "frame/block_frame.h"
#include "frame/cyclic_data/setup.h"

#include "function_block_ids.h"

#include <cstring>

namespace motion_library
{

namespace
{

constexpr uint8_t running = 1;
constexpr uint8_t torque_running = 10;

void show_value(const McObj& object, MC_ReadActualPosition_typ& block)
{
    block.Position = object.modulo.position;
    block.Valid = object.positionInvalid == 0;
}

void show_value(const McObj& object, MC_ReadActualVelocity_typ& block)
{
    block.Velocity = object.plcopen.ActualVelocity;
    block.Valid = true;
}

/// Shows a value that the begin hook keeps.
template <class Block>
Step run_read_value(BlockCall<Block>& call, Block& block)
{
    switch (block.State) {
    case idle_state: return call.begin_when_enabled(running);

    case running:
        if (call.still_enabled())
            show_value(call.object(), block);
        return Step::wait;

    default: return call.hold_error(block.Enable);
    }
}

template <class Block>
void ReadValueStruct(Block& block, float& value, uint16_t fb_id)
{
    if (!any(block.Enable, block.Valid, block.Busy, block.Error))
        return;
    BlockCall call(block, fb_id);
    call.connected(block.Valid);
    block.Valid = false;
    block.Busy = false;
    value = 0;
    call.run([&] { return run_read_value(call, block); });
}

Step set_up_torque(BlockCall<MC_ReadActualTorque_typ>& call, MC_ReadActualTorque_typ& block)
{
    CyclicReadRequest request = {.axis = block.AxisLatch,
                                 .state = block.State,
                                 .listKey = block.ListLockKey,
                                 .cyclicKey = block.CyclicLockKey,
                                 .triggerHeld = block.Enable};
    request.entry[0] = {.parId = par_id(call.object(), Slot::motor_torque),
                        .size = sizeof(float),
                        .valueOffset = &block.ValueOffset,
                        .recordIndex = &block.RecordIndex};
    switch (CyclicReadInit(request, fb_id::MC_ReadActualTorque)) {
    case SetupResult::done: call.report(MC_TRC_FB_DONE); return call.go(torque_running);
    case SetupResult::error: return call.fail(request.errorId);
    case SetupResult::released: return call.go(idle_state, Step::wait);
    default: return Step::wait;
    }
}

Step run_read_torque(BlockCall<MC_ReadActualTorque_typ>& call, MC_ReadActualTorque_typ& block)
{
    switch (block.State) {
    case idle_state:
        if (!block.Enable || !call.take_axis())
            return Step::wait;
        if (!is_real(call.axis()))
            return call.fail(error::axis_type_not_supported);
        if (!call.axis_initialised())
            return Step::wait;
        return call.go(cyclic_setup::read);

    case cyclic_setup::read:
    case cyclic_setup::read_list:
    case cyclic_setup::read_confirmation:
        if (!call.ready(check::axis_unchanged))
            return Step::wait;
        block.Busy = true;
        return set_up_torque(call, block);

    case torque_running:
        if (!call.still_enabled())
            return Step::wait;
        std::memcpy(&block.Torque, &call.object().mcMod->cyclic.values[block.ValueOffset], sizeof(float));
        block.Valid = true;
        return Step::wait;

    default:
        if (block.AxisLatch != nullptr)
            release_setup_locks(block.AxisLatch, block.ListLockKey, block.CyclicLockKey);
        return call.hold_error(block.Enable);
    }
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_ReadActualPosition(MC_ReadActualPosition_typ* block)
{
    ReadValueStruct(*block, block->Position, fb_id::MC_ReadActualPosition);
}

void MC_ReadActualVelocity(MC_ReadActualVelocity_typ* block)
{
    ReadValueStruct(*block, block->Velocity, fb_id::MC_ReadActualVelocity);
}

void MC_ReadActualTorque(MC_ReadActualTorque_typ* block)
{
    if (!any(block->Enable, block->Valid, block->Busy, block->Error))
        return;
    BlockCall call(*block, fb_id::MC_ReadActualTorque);
    call.connected(block->Valid);
    block->Torque = 0;
    block->Valid = false;
    block->Busy = false;
    call.run([&] { return run_read_torque(call, *block); });
}
