/// What tells the movements apart, and the parameter list that starts each of them.
#pragma once

#include "frame/block_frame.h"
#include "frame/parameter_list.h"
#include "single_axis/moves/limits.h"
#include "single_axis/moves/move_engine.h"

namespace motion_library
{

enum class Way : uint8_t
{
    to_position,
    by_distance,
    at_speed,
    halt,
    at_current_speed ///< leaves a coupling
};

struct MoveKind
{
    uint16_t fb_id;
    Way way;
    bool trigger_stop;
    uint16_t coupling; ///< axis state that the block ends

    bool has_target() const { return way == Way::to_position || way == Way::by_distance; }
    /// Returns the axis state while the movement runs.
    uint16_t axis_state() const
    {
        if (way == Way::halt)
            return state_discrete_by_drive;
        return has_target() ? state_discrete_motion : state_continuous_motion;
    }
    uint16_t error_stop_error() const
    {
        return has_target() || way == Way::halt ? error::discrete_movement_not_possible
                                                : error::continuous_movement_not_possible;
    }
};

struct Move : BlockCall<BasisMoveBlock>
{
    /// The blocks that leave a coupling have no `CommandAborted`.
    Move(BasisMoveBlock& block, const MoveKind& kind)
        : BlockCall(block, {.fb_id = kind.fb_id, .abort_is_error = kind.way == Way::at_current_speed}),
          kind(kind)
    {}

    const MoveKind& kind;
};

/// Returns the speeds and accelerations of the movement in drive units.
MovementValues drive_values(Move&);

/// Builds the list that starts the movement. Returns false when the target has no position in the drive.
bool build_list(ParameterList&, Move&, const MovementValues&);

} // namespace motion_library
