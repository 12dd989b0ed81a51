/// The names by which the frame finds the members of a block's record. A record has those that it needs. Inputs and
/// outputs stand in the record itself; what the block keeps stands there too, or in a sub-record `Internal`.
///
/// | inputs and outputs                    | kept                                                              |
/// |---------------------------------------|-------------------------------------------------------------------|
/// | `ErrorID`, `Error`, `Busy`            | `State`, `ErrorNumber`; every record has these five               |
/// | `Execute` or `Enable`                 | `uint8_t ExecuteLatch`, unless the block never has to wait        |
/// | `Axis` or `Slave`, or none            | `AxisLatch` or `SlaveLatch`                                       |
/// | `Master`, `MasterParID`               | `MasterLatch`, `MasterParIDLatch`                                 |
/// | `Done`, `CommandAborted`              | `Token` of a block that commands the axis                         |
/// | those of `clear_status_outputs`       | `DeferredError` of a block that halts before it shows an error    |
/// |                                       | `uint8_t AbortLatch` of a block that starts movements             |
/// |                                       | `bool EnableFell` of a block with `Enable` that sends requests    |
/// |                                       | the keys of `held_keys.h`                                         |
#pragma once

#include <concepts>
#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

/// Returns the part of a record in which the block keeps its state.
template <class Block>
constexpr auto& kept_of(Block& block)
{
    if constexpr (requires { block.Internal; })
        return block.Internal;
    else
        return block;
}

// clang-format off
template <class Block> concept HasExecute = requires(Block block) { block.Execute; };
template <class Block> concept HasEdgeLatch = HasExecute<Block> && requires(Block block) { kept_of(block).ExecuteLatch; };
template <class Block> concept HasSlave = requires(Block block) { block.Slave; };
template <class Block> concept HasAxis = HasSlave<Block> || requires(Block block) { block.Axis; };
template <class Block> concept HasMasterLatch = requires(Block block) { kept_of(block).MasterLatch; }; // the block may set it itself
template <class Block> concept HasMaster = requires(Block block) { block.Master; kept_of(block).MasterLatch; };
template <class Block> concept HasMasterParId = requires(Block block) { block.MasterParID; kept_of(block).MasterParIDLatch; };
template <class Block> concept HasToken = requires(Block block) { kept_of(block).Token; };
template <class Block> concept HasDeferredError = requires(Block block) { kept_of(block).DeferredError; };
template <class Block> concept HasAbortLatch = requires(Block block) { { kept_of(block).AbortLatch } -> std::same_as<uint8_t&>; };
template <class Block> concept HasEnableLatch = requires(Block block) { kept_of(block).EnableFell; };
template <class Block> concept SendsRequests = requires(Block block) { kept_of(block).ListLockKey; } || requires(Block block) { kept_of(block).MessageLockKey; };
/// Each edge of `Execute` is a new command that starts a movement.
template <class Block> concept RepeatsCommands = HasAbortLatch<Block> && HasEdgeLatch<Block> && requires(Block block) { kept_of(block).ListLockKey; };
// clang-format on

/// Returns the input that starts a block: `Execute` or `Enable`.
template <class Block>
constexpr bool trigger_of(const Block& block)
{
    if constexpr (HasExecute<Block>)
        return block.Execute;
    else
        return block.Enable;
}

/// Returns the input that names the axis which the block works on.
template <HasAxis Block>
constexpr DRX40AXIS_typ* axis_input_of(const Block& block)
{
    if constexpr (HasSlave<Block>)
        return block.Slave;
    else
        return block.Axis;
}

/// Returns the member in which the block keeps the axis that it works on.
template <HasAxis Block>
constexpr auto& axis_latch_of(Block& block)
{
    if constexpr (HasSlave<Block>)
        return kept_of(block).SlaveLatch;
    else
        return kept_of(block).AxisLatch;
}

/// `AbortLatch` is the mark of the moment when the block's trigger came; see `hand_over.h`. After this, the frame takes it
/// anew when the block `wants_to_move` again.
template <class Block>
void forget_stops(Block& block)
{
    if constexpr (HasAbortLatch<Block>)
        kept_of(block).AbortLatch = 0;
}

/// Clears the outputs that say what a block is doing.
template <class Block>
void clear_status_outputs(Block& block)
{
#define CLEAR(output)                                                                                        \
    if constexpr (requires { block.output; })                                                                \
    block.output = false

    CLEAR(Valid);
    CLEAR(Enabled);
    CLEAR(Active);
    CLEAR(InVelocity);
    CLEAR(InGear);
    CLEAR(InSync);
    CLEAR(InCam);
    CLEAR(InTorque);
#undef CLEAR
}

/// One byte remembers a BOOL input and a rising edge of it that has not been served yet, so that no pulse is lost.
namespace edge
{

inline constexpr uint8_t level = 1;
inline constexpr uint8_t waiting = 2;

/// Notes the level of an input, and returns whether it has risen. A block does so in each of its calls.
inline bool note(uint8_t& latch, bool input)
{
    const bool rose = input && (latch & level) == 0;
    if (rose)
        latch = level | waiting;
    else if (!input)
        latch &= ~level;
    return rose;
}

/// Returns whether an edge has not been served yet.
inline bool waits(uint8_t latch) { return (latch & waiting) != 0; }

/// Notes an input each of whose edges asks for something. `answer` tells that the last one has been served, so it goes when the
/// input falls or rises again. A block sets it unless an edge `waits` again by then.
inline void note_request(uint8_t& latch, bool input, bool& answer)
{
    note(latch, input);
    answer = answer && input && !waits(latch);
}

/// Returns whether an edge was waiting; it is served now.
inline bool take(uint8_t& latch)
{
    const bool waited = waits(latch);
    latch &= ~waiting;
    return waited;
}

/// Returns whether an input that is noted only while the block works asks for something.
inline bool is_unserved(bool input, uint8_t latch) { return waits(latch) || (input && latch == 0); }

} // namespace edge

/// Notes the inputs that start the movement of a block whose `Enable` does not. A new edge takes the place of one that still waits, and
/// has not seen the stops that came before it.
template <class Block>
void note_start(Block& block, bool start, bool restart)
{
    auto& kept = kept_of(block);
    const bool waited = edge::waits(kept.StartLatch) || edge::waits(kept.RestartLatch);
    const bool starts = edge::note(kept.StartLatch, start);
    const bool restarts = edge::note(kept.RestartLatch, restart);
    if (waited && (starts || restarts))
        forget_stops(block);
}

/// Returns whether the input that starts the block's movement is set, or has been and is not served yet.
template <class Block>
constexpr bool wants_to_move(const Block& block)
{
    using edge::is_unserved;
    const auto& kept = kept_of(block);
    if constexpr (requires { block.JogPositive; })
        return block.Enable && block.JogPositive != block.JogNegative;
    else if constexpr (requires { block.RestartCoupling; })
        return block.Enable && (is_unserved(block.StartCoupling, kept.StartLatch) ||
                                is_unserved(block.RestartCoupling, kept.RestartLatch));
    else if constexpr (requires { block.Restart; })
        return block.Enable &&
               (is_unserved(block.Start, kept.StartLatch) || is_unserved(block.Restart, kept.RestartLatch));
    else
        return trigger_of(block);
}

} // namespace motion_library
