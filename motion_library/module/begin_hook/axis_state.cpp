#include "frame/axis_rest.h"
#include "frame/hand_over.h"
#include "module/begin_hook/begin_hook.h"
#include "state/library_records.h"

#include "actions.h"
#include "function_block_ids.h"

#include <algorithm>
#include <iterator>
#include <optional>

namespace motion_library
{

namespace
{

/// Bits of the autotuning modes that leave the axis its state: the controller stays on in them.
constexpr uint16_t controller_stays_on = 0x24;
/// Blocks that set the state themselves when they stop the axis.
constexpr uint16_t stopping_blocks[] = {fb_id::MC_Stop, fb_id::MC_Power};

/// The drive does something that no block asked for: the block that commanded the axis finds itself aborted.
void take_command_away(McObj& object)
{
    if (object.command.fb_id != 0)
        seize_axis(object, 0);
    object.claim.fb_id = 0;
}

/// State of a movement that the drive runs of its own; none = the state stays.
std::optional<uint16_t> state_of_movement(uint16_t kind)
{
    constexpr uint16_t with_init = subject_flag::also_init;
    constexpr uint16_t with_trigger_stop = 0x3000;
    switch (kind) {
    case ncREL_MOVE:
    case ncABS_MOVE:
    case with_init | ncREL_MOVE:
    case with_init | ncABS_MOVE:
    case with_trigger_stop | ncREL_MOVE:
    case with_trigger_stop | ncABS_MOVE: return state_discrete_motion;
    case ncNEG_MOVE:
    case ncPOS_MOVE:
    case with_init | ncNEG_MOVE:
    case with_init | ncPOS_MOVE: return state_continuous_motion;
    case ncHALT: return state_discrete_by_drive;
    default: return std::nullopt;
    }
}

} // namespace

bool runs_setup(const DRX40AXIS_typ& axis)
{
    const uint16_t kind = axis.setup.kind;
    if (kind == setup_kind::controller)
        return (axis.setup_controller.running_mode & controller_stays_on) != controller_stays_on;
    return kind >= setup_kind::induction_motor && kind <= setup_kind::torque_ripple;
}

void setAxisState(McObj& object)
{
    const DRX40AXIS_typ& axis = axis_of(object);
    const axis_movement movement = axis.movement;
    uint16_t& state = object.axisState;

    if (runs_setup(axis)) {
        state = state_homing_by_drive;
        return;
    }
    if (is_real(axis) && axis.controller.on == 0) {
        if (state != state_homing && state != state_error_stop)
            state = state_disabled;
        return;
    }

    switch (movement.subject) {
    case ncMOVE_STOP: {
        const bool by_block =
            std::ranges::find(stopping_blocks, object.command.fb_id) != std::end(stopping_blocks);
        if (movement.detail == ncSTOP && !by_block) {
            state = state_stopping;
            take_command_away(object);
        }
        break;
    }
    case ncBASIS_MOVE:
        state = state_of_movement(movement.detail).value_or(state);
        take_command_away(object);
        break;
    case movement::none:
        if (object.command.fb_id == 0 && state != state_error_stop) {
            state = state_standstill;
            object.plcopen.CommandedVelocity = 0;
        }
        break;
    case ncHOMING:
        if (object.command.fb_id != fb_id::MC_Home) {
            state = state_homing;
            take_command_away(object);
        }
        break;
    case movement::other_cause:
        if (!event_move_commands(object))
            state = state_other;
        break;
    default: break;
    }
}

} // namespace motion_library
