/// What a block tells the frame about itself, and the states that all blocks share. See `block_frame.h`.
#pragma once

#include "frame/axis_checks.h"
#include "frame/block_members.h"

#include <cstdint>

namespace motion_library
{

/// How a block goes on after the work of a state.
enum class Step : uint8_t
{
    next, ///< run the new state at once
    wait  ///< go on in the next call
};

/// These three and `error_state` are the frame's states. Those between `idle_state` and `done_state` are the block's
/// own: its working states.
inline constexpr uint8_t idle_state = 0;
inline constexpr uint8_t done_state = 253;
inline constexpr uint8_t aborted_state = 254;

/// Returns whether one of the outputs is set.
template <class... Outputs>
constexpr bool any(const Outputs&... outputs)
{
    return (outputs || ...);
}

/// What a rising edge of `Execute` does while the block is Busy.
enum class OnEdge : uint8_t
{
    restart, ///< the block begins again in `idle_state`, with its token
    wait,    ///< it begins again instead of showing `Done` or `CommandAborted`; or sooner, see `new_edge`
    ignore
};

/// What a block does when `Enable` falls.
enum class OnDisable : uint8_t
{
    end,    ///< it is idle at once
    own_way ///< its states ask `enabled` and go to `idle_state` themselves; they are not checked meanwhile
};

/// What a lost drive means for a working block.
enum class LostDrive : uint8_t
{
    ends_block,
    ignored
};

/// What the inputs may name.
enum class AxisInput : uint8_t
{
    required,       ///< `Master` may be 0 only with a `MasterParID`; the slave is then latched as the master
    or_all_axes,    ///< also `all_axes()`; see `has_axis`
    optional,       ///< also 0; see `has_axis`
    master_optional ///< `Master` may always be 0
};

/// What the frame has to know about a block.
template <class Block>
struct BlockRules
{
    uint16_t fb_id;
    OnEdge on_edge = OnEdge::restart;
    OnDisable on_disable = OnDisable::end;
    LostDrive lost_drive = LostDrive::ends_block;
    AxisInput axis_input = AxisInput::required;
    /// The conditions of `check` that are tested before every working state.
    uint32_t always_checked = check::axis_unchanged;
    /// In `halt_state` the block begins to undo what it has started; `must_halt` returns whether there is something to
    /// undo. The record needs `DeferredError`, and the last state of the halt ends with `halted`.
    uint8_t halt_state = idle_state;
    bool (*must_halt)(const Block&) = nullptr;
    /// The halt also puts settings of the drive back: it is passed even when the axis is stopped or another block's.
    bool halt_restores = false;
    /// An abort is shown as an error, as for every record without `CommandAborted`. Some share an engine with others.
    bool abort_is_error = false;
};

/// Inputs that must not change while a block works, and the channel of `check::send_channel_active`.
struct CheckedInputs
{
    struct Pair
    {
        uint16_t now, latched;
    };
    Pair input1, input2, input3;
    uint8_t send_channel;
};

/// Returns whether `Enable` has fallen while the block worked, and the block has not ended since.
template <class Block>
constexpr bool fall_waits(const Block& block)
{
    static_assert(HasExecute<Block> || !SendsRequests<Block> || HasEnableLatch<Block>,
                  "a block that waits for answers has to remember a short fall of Enable");
    if constexpr (HasEnableLatch<Block>)
        return kept_of(block).EnableFell && kept_of(block).State != idle_state;
    return false;
}

/// Returns whether the call has left the block without work, so that it can tidy up. One whose `Enable` has returned before
/// its end is Busy all the same: it begins anew in its next call.
template <class Block>
constexpr bool has_ended(const Block& block)
{
    if constexpr (HasEnableLatch<Block>) {
        if (kept_of(block).EnableFell && kept_of(block).State == idle_state)
            return true;
    }
    return !block.Busy;
}

/// Returns whether a call would change nothing: the block is idle, or its result has been shown and `Execute` is still set.
template <class Block>
bool is_idle(const Block& block)
{
    if constexpr (HasEdgeLatch<Block>) {
        if (kept_of(block).ExecuteLatch == edge::level && kept_of(block).State >= done_state)
            return block.Execute && !block.Busy;
        if (kept_of(block).ExecuteLatch != 0)
            return false;
    } else if constexpr (HasExecute<Block>) {
        if (block.Done || block.Error)
            return false;
    }
    return !trigger_of(block) && kept_of(block).State == idle_state && !block.Busy;
}

/// Calls `work` unless the block is idle. Most blocks are idle in most cycles, so the work is compiled as a function of its
/// own: an idle call then sets up neither stack nor registers for it.
template <class Block, class Work>
[[gnu::always_inline]] inline void unless_idle(Block& block, Work work)
{
    if (!is_idle(block))
        [](Work work) __attribute__((noinline)) { work(); }
    (work);
}

} // namespace motion_library
