/*
 * Shows the actual position, velocity or torque of an axis while the block is enabled. Position
 * and velocity are already in the axis object, and `run_read_value` copies them through the
 * `show_value` that fits the block. The torque has to be read cyclically from the drive first:
 * `run_read_torque` goes from the idle state through the set-up to `torque_running`, and back to
 * idle when the value is gone or `Enable` falls. The outputs are set to 0 before the states run,
 * so a call that shows nothing leaves no old value behind.
 */
#include "power_and_status.h"

#include "frame/block_frame.h"
#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

constexpr uint8_t running = 1;
constexpr uint8_t torque_running = 10;

void show_value(const McObj& object, MC_ReadActualPosition_typ& block)
{
    block.Position = object.modulo.position;
    // Replaces the `Valid` that `run_read_value` has set just before: an initialised axis may
    // still have no position. The velocity has no such condition.
    block.Valid = has_position(object);
}

void show_value(const McObj& object, MC_ReadActualVelocity_typ& block)
{
    block.Velocity = object.plcopen.ActualVelocity;
}

/// Shows a value that the begin hook keeps.
template <class Block>
Step run_read_value(BlockCall<Block>& call, Block& block)
{
    if (block.State == idle_state)
        return call.begin_when_initialised(running);
    block.Valid = call.object().initDone != 0; // the drive may have been away while the block was not called
    if (block.Valid)
        show_value(call.object(), block);
    return Step::wait;
}

template <class Block>
void ReadValueStruct(Block& block, float& value, uint16_t fb_id)
{
    value = 0;
    run_block(block, {.fb_id = fb_id}, run_read_value<Block>);
}

Step set_up_torque(BlockCall<MC_ReadActualTorque_typ>& call, MC_ReadActualTorque_typ& block)
{
    CyclicReadRequest request = read_request(call);
    // The block handles a fallen `Enable` in its own way, so the set-up has to be told whether the
    // request still holds.
    request.triggerHeld = call.enabled();
    request.entry[0] = {.parId = par_id(call.object(), Slot::motor_torque),
                        .size = sizeof(float),
                        .valueOffset = &block.ValueOffset};
    const Step step = set_up_reading(call, request, torque_running);
    // Reached once per set-up, in the call in which the state changes to `torque_running`; later
    // calls go to `show_torque`.
    if (block.State == torque_running)
        call.report(MC_TRC_FB_DONE);
    return step;
}

Step show_torque(BlockCall<MC_ReadActualTorque_typ>& call, MC_ReadActualTorque_typ& block)
{
    const std::optional<float> torque =
        cyclic_value<float>(block.AxisLatch, par_id(call.object(), Slot::motor_torque), block.ValueOffset);
    // `Valid` and `Torque` come from the same optional, so a missing value shows as 0 and not
    // valid together.
    block.Valid = torque.has_value();
    block.Torque = torque.value_or(0);
    // The drive has restarted while the block was not called: the first state waits for the axis and sets up again.
    return torque ? Step::wait : call.go(idle_state);
}

Step run_read_torque(BlockCall<MC_ReadActualTorque_typ>& call, MC_ReadActualTorque_typ& block)
{
    switch (block.State) {
    case idle_state:
        // Only a real axis is accepted, as the torque is a parameter read from its drive.
        if (!is_real(call.axis()))
            return call.fail(error::axis_type_not_supported);
        return call.axis_initialised() ? call.go(cyclic_setup::read) : Step::wait;

    case torque_running: return call.enabled() ? show_torque(call, block) : call.go(idle_state);

    // The states of the cyclic set-up, which begins with `cyclic_setup::read`.
    default: return set_up_torque(call, block);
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
    block->Torque = 0;
    run_block(*block, {.fb_id = fb_id::MC_ReadActualTorque, .on_disable = OnDisable::own_way},
              run_read_torque);
}
