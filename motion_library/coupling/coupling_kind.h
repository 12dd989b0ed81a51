/// What tells one coupling block from the others: a table of constants and a few hooks. `coupling.h` does the rest. No
/// hook sees a lock, a token or `State`; those that can fail return 0 or an error.
///
/// Beside the members of `frame/block_members.h` (both latches, `MasterParIDLatch`, `Token`, `DeferredError`), the record
/// keeps the keys `ListLockKey`, `CyclicLockKey`, `MasterListLockKey`, `MasterSendLockKey` and `ReceiveLockKey`, and the
/// bytes `SendChannel`, `ReceiveChannel`, `CyclicMark` and `ListId`.
#pragma once

#include "coupling/automat_list.h"
#include "coupling/master_link.h"
#include "coupling/start_position.h"
#include "frame/block_members.h"
#include "frame/cyclic_data/setup.h"
#include "frame/cyclic_data/values.h"
#include "frame/drive_blocks.h"

#include "error_numbers.h"

#include <span>

namespace motion_library
{

/// The steps from the trigger to the running automat.
enum class Stage : uint8_t
{
    claim,        ///< takes the slave. A block without this stage claims it with a `Wish`
    link,         ///< brings the master's position onto the slave's drive
    application,  ///< creates and sets the block's drive blocks
    reads,        ///< sets up what is read cyclically
    writes,       ///< sets up what is written cyclically
    approach,     ///< moves the slave to where the coupling begins
    master_value, ///< finds the master's position, also that of a `MasterParID`
    program       ///< writes the automat and, mostly, starts it; always the last
};

/// What stands in front of the program when the same kind of block has written the automat last. After any other writer
/// the automat is reset.
enum class Again : uint8_t
{
    stop,          ///< a real slave's automat is stopped
    stop_or_reset, ///< that, and a virtual slave's is reset
    nothing
};

struct CouplingErrors
{
    uint16_t wrong_state = error::movement_not_allowed; ///< the slave is in none of the start states
    /// The slave is in ErrorStop: before the start, when a list is answered, and at any later time.
    uint16_t error_stop_before = error::synchronized_movement_not_possible;
    uint16_t error_stop_at_answer = error::synchronized_movement_not_possible;
    uint16_t error_stop = error::synchronized_movement_not_possible;
    /// The drive has refused an entry of a list: of one that starts a slave which is at rest, of the halt, of any other.
    uint16_t start_at_rest = error::synchronized_movement_not_possible;
    uint16_t halt = error::parameter_list_failed;
    uint16_t list = error::input_parameter_invalid;
    /// For the list of `Stage::approach` these stand in for `error_stop_at_answer` and `start_at_rest`.
    uint16_t error_stop_at_approach = error::drive_error;
    uint16_t approach_at_rest = error::synchronized_movement_not_possible;
};

struct CouplingKind
{
    uint16_t fb_id;
    uint16_t axis_state;                    ///< of the coupled slave
    std::span<const uint16_t> start_states; ///< of the slave; empty = every state but SynchronizedMotion
    std::span<const Stage> stages;
    uint8_t automat_states;                       ///< so many are reset
    std::span<const uint8_t> further_states = {}; ///< these too
    uint8_t function_mode = function_mode::keeps_state_limits;
    Again again = Again::stop;
    /// An edge on a slave that this kind of block couples already changes that coupling, with `list_id::take_over`. If
    /// that is refused, the coupling goes on as it was.
    bool takes_over = false;
    /// Losing the slave while it is being halted shows as `CommandAborted`, or as the error of ErrorStop.
    bool shows_lost_halt = false;
    uint32_t always_checked = 0; ///< conditions of `check`, beside those of each stage
    CouplingErrors errors = {};
};

/// The lists of a coupling, as `change`, `sent` and `taken` know them. A block numbers its own from 1.
namespace list_id
{
inline constexpr uint8_t program = 0;
inline constexpr uint8_t new_start = 253; ///< the frame's own
inline constexpr uint8_t approach = 254;
inline constexpr uint8_t take_over = 255;
} // namespace list_id

/// What a coupled block wants next. The wish for a list is asked for again in every call until the list is accepted.
struct Wish
{
    enum class For : uint8_t
    {
        nothing,
        list,         ///< `change` builds it
        master_value, ///< the hook `master_value` gets it
        rest,         ///< the automat has ended: the slave is released, and the block goes on without it
        end,          ///< the same, and the block is idle, or shows `error` if there is one
        halt,         ///< the slave is halted, then `error` shows
        stop          ///< the same by a stop with `stop_deceleration`
    };

    For what = For::nothing;
    uint16_t error = 0;
    uint8_t id = 0; ///< of the list
    ListKind list_kind = ListKind::movement;
    uint16_t action = with_drive_blocks;
    bool claims = false;        ///< the list claims the slave, and its answer makes that the command
    bool resets_shifts = false; ///< see `ResetPhaseAndOffsetShift`

    static constexpr Wish list(uint8_t id, ListKind kind = ListKind::movement)
    {
        return {.what = For::list, .id = id, .list_kind = kind};
    }
    static constexpr Wish halt(uint16_t error) { return {.what = For::halt, .error = error}; }
};

/// How far a coupling is, for its outputs.
enum class Phase : uint8_t
{
    off,      ///< also while it is set up, and once the drive has taken its halt
    starting, ///< the drive has the program; the cyclic values may still be older than that
    coupled,
    ending ///< until the drive has taken the halt
};

/// Returns an output such as `InGear` of a block with `Execute`. Once its condition is reached, it shows while `Execute`
/// is set, and for one call at least. `shown` is the block's memory of that call.
inline bool shows_reached(bool reached, bool execute, bool& shown)
{
    const bool shows = reached && (execute || !shown);
    shown = reached;
    return shows;
}

template <class Block>
MasterLink master_of(const Block& block)
{
    const auto& kept = kept_of(block);
    return {kept.MasterLatch, kept.SlaveLatch, kept.MasterParIDLatch, kept.ReceiveChannel};
}

/// Returns the entry that reads a parameter of the slave's automat cyclically.
template <class Value>
CyclicReadEntry automat_read(const DRX40AXIS_typ* slave, Slot slot, uint16_t& value_offset)
{
    return {.parId = par_id(object_of(slave), slot), .size = sizeof(Value), .valueOffset = &value_offset};
}

/// Returns its value, or `lost` after a restart of the drive.
template <class Value>
Value automat_value(const DRX40AXIS_typ* slave, Slot slot, uint16_t value_offset, Value lost = 0)
{
    return cyclic_value<Value>(slave, par_id(object_of(slave), slot), value_offset).value_or(lost);
}

/// Returns the entry by which a block with a `StateOffset` follows the state of its automat.
template <class Block>
CyclicReadEntry read_of_state(Block& block)
{
    return automat_read<uint8_t>(block.SlaveLatch, Slot::automat_actual_state, block.StateOffset);
}

/// Returns that state, or 0 after a restart of the drive.
template <class Block>
inline uint8_t actual_state(const Block& block)
{
    return automat_value<uint8_t>(block.SlaveLatch, Slot::automat_actual_state, block.StateOffset);
}

/// Returns the program of the slave's automat as the drive has it.
template <class Block>
inline const CamAutParShadow& program_of(const Block& block)
{
    return object_of(kept_of(block).SlaveLatch).automat;
}

/// Returns the deceleration with which a coupling halts its slave: the limit of the axis.
float halt_deceleration(const DRX40AXIS_typ& slave);
void add_halt(ParameterList&, const DRX40AXIS_typ& slave, float deceleration);

/// A block's hooks are a struct that derives from this one. It has `kind` and the first five hooks, and hides those of
/// the others that it needs:
///
///     static constexpr CouplingKind kind = {...};
///     static uint16_t take_inputs(Block&);             // at the trigger, with both axes latched and initialised
///     static float max_master_speed(const Block&);     // converted, for `MasterLink::publish`
///     static void reads(Block&, CyclicReadRequest&);   // fills the entries
///     static uint16_t program(Block&, AutomatList&);   // what follows the reset, with the start command
///     static Wish watch(Block&);                       // while coupled, with cyclic values newer than the last list
template <class Record>
struct CouplingHooks
{
    using Block = Record;

    /// Runs first in every call, and after `take_inputs`: it notes the edges of command inputs.
    static void notice(Block&) {}
    /// Runs last in every call: it writes all outputs but `Busy`, `CommandAborted`, `Error` and `ErrorID`.
    static void show(Block&, Phase) {}

    /// Returns whether a stage of the kind is needed this time.
    static bool needs(const Block&, Stage) { return true; }
    /// Returns the drive blocks of `Stage::application`; `application` gets them when they are booked.
    static DriveBlocks drive_blocks(const Block& block) { return {kept_of(block).SlaveLatch, 0, {}}; }
    static void application(Block&, const DriveBlocks& blocks, ParameterList& list)
    {
        blocks.create_all(list);
    }
    static void writes(Block&, CyclicWriteRequest&) {}
    /// Returns false to keep the program back until a later call.
    static bool is_ready_for_program(Block&) { return true; }
    /// Enters the movement of `Stage::approach`. The next stage begins when the slave stands.
    static uint16_t approach(Block&, ParameterList&) { return 0; }
    static uint16_t master_value(Block&, int32_t) { return 0; }

    /// Enters what a `Wish` or a take-over has asked for. A list without entries is not sent, and counts as taken.
    static uint16_t change(Block&, AutomatList&, uint8_t) { return 0; }
    /// The manager has accepted such a list, or the program, or there was nothing to send.
    static void sent(Block&, uint8_t) {}
    /// The drive has taken it. Only `For::nothing`, `For::halt` and `For::stop` may be wished here.
    static Wish taken(Block&, uint8_t) { return {}; }
    /// Returns whether a coupled block serves a new edge of `Execute` now; if not, the edge waits.
    static bool takes_edge(const Block&) { return true; }
    /// Returns false to keep the list of a take-over back until a later call.
    static bool is_ready_for_take_over(const Block&) { return true; }

    /// Returns whether the automat stands and waits for a position in the master's period, which `place_start` enters. The frame
    /// starts it anew when the periods come to lie elsewhere.
    static bool awaits_start(const Block&) { return false; }
    static void place_start(const Block&, AutomatList&) {}

    /// Enters an end of the block's own in place of the halt, and tells when that is over although the slave still
    /// counts as moving. Should the drive refuse it, the halt follows.
    static void run_out(Block&, AutomatList&) {}
    static bool has_run_out(const Block&) { return false; }
    /// Enters the halt. Without entries the frame only waits for standstill.
    static void halt(Block& block, AutomatList& automat)
    {
        const DRX40AXIS_typ& slave = *kept_of(block).SlaveLatch;
        add_halt(automat.list(), slave, halt_deceleration(slave));
    }
    static float stop_deceleration(const Block& block)
    {
        return halt_deceleration(*kept_of(block).SlaveLatch);
    }
};

} // namespace motion_library
