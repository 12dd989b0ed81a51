/// A function block of any type as the operator of the badly treated machine sees it: its buttons, its outputs, and what may
/// be expected of it.
#pragma once

#include "bench/controller.h"
#include "sync_watch.h"
#include "watched_axis.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace badly_treated
{

struct Outputs
{
    bool busy = false;
    bool done = false;
    bool aborted = false;
    bool error = false;
    bool reached = false; ///< `InGear`, `InSync`, `InVelocity`, `InOperation`, `Active` or `Valid`
    uint16_t error_id = 0;
    int state = 0;

    bool operator==(const Outputs&) const = default;

    std::string text() const { return "state " + std::to_string(state) + text_without_state(); }
    std::string text_without_state() const
    {
        return std::string(busy ? " busy" : "") + (done ? " done" : "") + (aborted ? " aborted" : "") +
               (reached ? " reached" : "") + (error ? " error " + std::to_string(error_id) : "");
    }
};

template <class Block>
Outputs outputs_of(const Block& block)
{
    Outputs shown = {.busy = block.Busy, .error = block.Error, .error_id = block.ErrorID};
    if constexpr (requires { block.State; })
        shown.state = block.State;
    else
        shown.state = block.Internal.State;
    if constexpr (requires { block.Done; })
        shown.done = block.Done;
    if constexpr (requires { block.CommandAborted; })
        shown.aborted = block.CommandAborted;
    if constexpr (requires { block.InGear; })
        shown.reached |= block.InGear;
    if constexpr (requires { block.InSync; })
        shown.reached |= block.InSync;
    if constexpr (requires { block.InVelocity; })
        shown.reached |= block.InVelocity;
    if constexpr (requires { block.InOperation; })
        shown.reached |= block.InOperation;
    if constexpr (requires { block.Active; })
        shown.reached |= block.Active;
    if constexpr (requires { block.Valid; })
        shown.reached |= block.Valid;
    return shown;
}

/// Returns an output of a cam coupling that rises at some point of each pass, or false.
template <class Block>
bool pass_mark(const Block& block)
{
    if constexpr (requires { block.EndOfProfile; })
        return block.EndOfProfile;
    else if constexpr (requires { block.InCam; })
        return block.InCam;
    else
        return false;
}

/// A round mostly uses blocks of one or two families.
enum class Family : uint8_t
{
    moves,
    gears,
    cams,
    automat,
    shifts,
    event_and_cyclic_moves,
    probes_and_switches,
    services,
    servo,
    count
};

/// What a block does to its axis.
enum class Role : uint8_t
{
    none,
    stops,
    halts_or_jogs,
    moves,   ///< from the edge of its trigger on
    couples, ///< likewise
    couples_on_command,
    shifts_offset,
    shifts_phase
};

struct Traits
{
    Role role = Role::none;
    bool ends = false; ///< by itself, whatever the other blocks do
    bool done_beside_busy = false;
    int task_class = 0; ///< 0 = any
};

/// How a kind of block is used, and what its outputs promise.
template <class Block>
struct Habits
{
    Traits traits = {};
    std::function<void(Block&)> choose_inputs = {}; ///< before each edge
    std::vector<bool Block::*> buttons = {}; ///< further commands, a start first; new inputs come with each
    std::function<void(Block&)> each_call = {};
    /// Returns what is wrong with the outputs of a call, or "".
    std::function<std::string(const Block&)> check = {};
    /// Returns how the slave follows while the block shows it in sync.
    std::function<std::optional<Relation>(const Block&)> relation = {};
    /// Returns the shift that the block shows, NaN while that is on its way, or nothing when the block has no part in it.
    std::function<std::optional<double>(const Block&)> shift = {};
};

struct OperatedBlock
{
    std::string name;
    Family family;
    WatchedAxis* axis; ///< of a coupling, the slave
    Traits traits;
    bool has_enable;
    bool* trigger; ///< `Execute` or `Enable`
    std::vector<bool*> buttons;
    std::function<void()> choose_inputs;
    std::function<Outputs()> call;
    std::function<bool()> pass_mark;
    std::function<std::string()> check;
    std::function<std::optional<Relation>()> find_relation;
    std::function<std::optional<double>()> find_shift;

    // What the operator remembers.
    int calls_to_hold = 0;
    int last_edge = 0;    ///< the cycle in which the trigger has risen
    int last_command = 0; ///< the cycle in which any input has risen
    int calls_to_skip = 0;
    Outputs shown = {};
    bool shown_pass_mark = false;
    std::optional<Relation> relation = {};
    std::optional<double> shift = {};
};

/// Returns a habit as a function of one instance, or an empty function.
template <class Habit, class Block>
auto bound_to(const std::shared_ptr<Block>& block, const Habit& habit)
{
    using Bound = std::function<decltype(habit(*block))()>;
    return habit ? Bound([=] { return habit(*block); }) : Bound();
}

template <class Block>
OperatedBlock operated(bench::Controller& plc, const Block& inputs, const Habits<Block>& habits)
{
    const auto block = std::make_shared<Block>(inputs);
    OperatedBlock result = {.name = Block::exported_name,
                            .traits = habits.traits,
                            .choose_inputs = bound_to(block, habits.choose_inputs),
                            .call =
                                [block, each_call = habits.each_call, &plc] {
                                    if (each_call)
                                        each_call(*block);
                                    plc.call(*block);
                                    return outputs_of(*block);
                                },
                            .pass_mark = [block] { return badly_treated::pass_mark(*block); },
                            .check = bound_to(block, habits.check),
                            .find_relation = bound_to(block, habits.relation),
                            .find_shift = bound_to(block, habits.shift)};
    if constexpr (requires { block->Execute; })
        result.trigger = &block->Execute;
    else
        result.trigger = &block->Enable;
    result.has_enable = requires { block->Enable; };
    for (bool Block::*button : habits.buttons)
        result.buttons.push_back(&(*block.*button));
    return result;
}

} // namespace badly_treated
