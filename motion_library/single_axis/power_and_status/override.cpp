/*
 * Checks the two factors of the block and hands them to the axis as counts of 1/10000.
 * `run_override` waits in the idle state until the axis is initialised; from then on it checks and
 * applies the inputs each time it runs, so a changed factor needs no new edge of `Enable`.
 */
#include "power_and_status.h"

#include "frame/block_frame.h"
#include "single_axis/power_and_status/override.h"

#include "function_block_ids.h"

namespace motion_library
{

void SetOverride(DRX40AXIS_typ* axis, float velocity_factor, float acceleration_factor)
{
    constexpr double full = 10000.0;
    // The 0.5 rounds to the nearest count: 0.7F is slightly less than 0.7 and would give 6999
    // without it, but gives 7000. The largest factor, 2.0, gives 20000 and fits into 16 bits.
    axis->basis_move.speed_override = static_cast<uint16_t>(velocity_factor * full + 0.5);
    axis->basis_move.accel_override = static_cast<uint16_t>(acceleration_factor * full + 0.5);
    object_of(axis).plcopen.velocityOverride = velocity_factor * static_cast<float>(full);
}

namespace
{

constexpr uint8_t running = 2;

bool factors_valid(const MC_SetOverride_typ& block)
{
    // A speed of 0 is allowed, an acceleration of 0 is not: 0.00005 is where rounding still gives
    // one count. NaN fails the comparisons and is refused.
    return block.VelFactor >= 0.0F && block.VelFactor <= 2.0F &&
           static_cast<double>(block.AccFactor) >= 0.00005 && static_cast<double>(block.AccFactor) <= 2.0;
}

void apply_factors(McObj& object, MC_SetOverride_typ& block)
{
    // A cyclic movement without override runs at 100 %; the factors hold afterwards.
    const bool suspended = object.axisState == state_cyclic_without_override;
    block.AppliedVelFactor = suspended ? 1.0F : block.VelFactor;
    block.AppliedAccFactor = suspended ? 1.0F : block.AccFactor;
    SetOverride(block.AxisLatch, block.AppliedVelFactor, block.AppliedAccFactor);
    // The object keeps the wanted factors, not the applied ones.
    object.velocityOverride = block.VelFactor;
    object.accelOverride = block.AccFactor;
}

Step run_override(BlockCall<MC_SetOverride_typ>& call, MC_SetOverride_typ& block)
{
    if (block.State == idle_state)
        return call.begin_when_initialised(running);
    if (!factors_valid(block))
        return call.fail(error::input_parameter_invalid);
    apply_factors(call.object(), block);
    block.Enabled = true;
    return Step::wait;
}

} // namespace
} // namespace motion_library

void MC_SetOverride(MC_SetOverride_typ* block)
{
    using namespace motion_library;
    run_block(*block, {.fb_id = fb_id::MC_SetOverride}, run_override);
}
