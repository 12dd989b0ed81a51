/// What tells the four cyclic moves apart: two follow a position and two a speed, and one of each has options. What a block is asked
/// for here counts as it was when `Enable` rose.
#pragma once

#include "cyclic_moves.h"

#include "frame/unit_conversion.h"
#include "single_axis/motor.h"
#include "single_axis/moves/movement_entries.h"

#include <cmath>

namespace motion_library
{

// clang-format off
template <class Block> concept FollowsPosition = requires(Block block) { block.CyclicPosition; };
template <class Block> concept HasOptions = requires(Block block) { block.AdditiveParID; };
template <class Block> concept CanSuspendOverrides = requires(Block block) { block.DisableOverride; };
// clang-format on

/// What only the blocks with options can choose.
struct CyclicOptions
{
    uint16_t additive = 0;
    bool unfiltered = false;
    bool ends_with_stop = false;
};

template <class Block>
CyclicOptions options_of(const Block& block)
{
    if constexpr (HasOptions<Block>)
        return {block.AdditiveParIDLatch, block.StartVariantLatch != cyclic_start::filtered,
                block.UseStopCommandLatch != 0};
    return {};
}

template <class Block>
uint8_t interpolation_of(const Block& block, const PlcopenParameters& axis)
{
    if constexpr (HasOptions<Block>)
        return block.InterpolationModeLatch;
    return FollowsPosition<Block> ? axis.interpolationModePos : axis.interpolationModeOther;
}

/// Returns the axis state during the movement.
template <class Block>
uint16_t axis_state_of(const Block& block)
{
    if constexpr (CanSuspendOverrides<Block>) {
        if (block.DisableOverrideLatch != 0)
            return state_cyclic_without_override;
    }
    return state_continuous_motion;
}

/// Returns whether the set values come from the block, and not from a parameter of the drive.
template <class Block>
bool uses_channel(const Block& block)
{
    return block.SetValueParIDLatch == 0;
}

/// Takes all inputs but the set value. Returns whether they are valid.
template <class Block>
bool latch_inputs(Block& block, const DRX40AXIS_typ& axis)
{
    const ModuloRecord& position = object_of(&axis).modulo;
    block.SetValueParIDLatch = block.SetValueParID;
    block.DriveAcceleration = to_drive_speed(position, block.Acceleration);
    block.DriveDeceleration = to_drive_speed(position, block.Deceleration);
    bool valid = all_finite(block.DriveAcceleration, block.DriveDeceleration);
    if constexpr (FollowsPosition<Block>) {
        block.cyclicAbsolute = false;
        block.DriveVelocity = to_drive_speed(position, block.Velocity);
        valid &= std::isfinite(block.DriveVelocity);
    } else {
        block.DirectionLatch = direction_of_speed(axis, block.Direction);
        valid &= block.Direction <= move_direction::current;
    }
    if constexpr (HasOptions<Block>) {
        block.AdditiveParIDLatch = block.AdditiveParID;
        block.InterpolationModeLatch = block.InterpolationMode;
        block.StartVariantLatch = block.StartVariant;
        block.UseStopCommandLatch = block.UseStopCommand;
        valid &= !uses_channel(block) || block.InterpolationMode <= receive_interpolation::highest;
    }
    if constexpr (CanSuspendOverrides<Block>)
        block.DisableOverrideLatch = block.DisableOverride;
    return valid;
}

} // namespace motion_library
