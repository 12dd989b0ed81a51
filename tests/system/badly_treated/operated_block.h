/// A function block in the hands of an operator who does not care what the machine is doing.
#pragma once

#include "axis_structure.h"
#include "bench/controller.h"

#include <functional>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace badly_treated
{

class Dice
{
public:
    explicit Dice(unsigned seed) : random_(seed) {}

    int below(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
    bool one_in(int count) { return below(count) == 0; }
    float between(int low, int high) { return static_cast<float>(low + below(high - low + 1)); }
    template <class Value>
    Value of(std::initializer_list<Value> values)
    {
        return values.begin()[below(static_cast<int>(values.size()))];
    }

private:
    std::mt19937 random_;
};

struct Outputs
{
    bool busy = false;
    bool done = false;
    bool aborted = false;
    bool error = false;
    bool reached = false; ///< `InGear`, `InSync`, `InVelocity`, `Active` or `Valid`
    uint16_t error_id = 0;
    int state = 0;

    bool operator==(const Outputs&) const = default;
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
    if constexpr (requires { block.Active; })
        shown.reached |= block.Active;
    if constexpr (requires { block.Valid; })
        shown.reached |= block.Valid;
    return shown;
}

/// What holds for a kind of block.
template <class Block>
struct Habits
{
    std::function<void(Block&)> choose_inputs = {}; ///< before each edge
    std::vector<bool Block::*> buttons = {};        ///< further commands; new inputs come with each
    std::function<void(Block&)> each_call = {};
    /// Returns what is wrong in the call in which `Done` comes, or "".
    std::function<std::string(const Block&)> check_done = {};
    /// Returns the way of the slave for each unit of the master while the block shows it in sync, else NaN.
    std::function<double(const Block&)> ratio = {};
    bool ends = false; ///< by itself, whatever the other blocks do
    bool shifts = false;
    bool done_beside_busy = false;
    int task_class = 0; ///< 0 = any
};

/// A block of any type, with what the operator remembers of it.
struct OperatedBlock
{
    std::string name;
    bool* trigger; ///< `Execute` or `Enable`
    std::vector<bool*> buttons;
    std::function<void()> choose_inputs;
    std::function<Outputs()> call;
    std::function<std::string()> check_done;
    std::function<double()> ratio;
    bool ends;
    bool shifts;
    bool done_beside_busy;
    int task_class;

    bool has_enable = false;
    bool triggered = false; ///< in its last call
    int calls_to_hold = 0;
    int last_command = 0; ///< the cycle of the last edge of any input
    Outputs shown = {};
};

template <class Block>
OperatedBlock operated(bench::Controller& plc, const Block& inputs, const Habits<Block>& habits)
{
    const auto block = std::make_shared<Block>(inputs);
    OperatedBlock result = {
        .name = Block::exported_name,
        .choose_inputs = [=] { habits.choose_inputs ? habits.choose_inputs(*block) : void(); },
        .call =
            [=, &plc] {
                if (habits.each_call)
                    habits.each_call(*block);
                plc.call(*block);
                return outputs_of(*block);
            },
        .check_done = [=] { return habits.check_done ? habits.check_done(*block) : ""; },
        .ends = habits.ends,
        .shifts = habits.shifts,
        .done_beside_busy = habits.done_beside_busy,
        .task_class = habits.task_class};
    if constexpr (requires { block->Execute; })
        result.trigger = &block->Execute;
    else
        result.trigger = &block->Enable;
    result.has_enable = requires { block->Enable; };
    for (bool Block::*button : habits.buttons)
        result.buttons.push_back(&(*block.*button));
    if (habits.ratio)
        result.ratio = [=] { return habits.ratio(*block); };
    return result;
}

/// Returns the blocks of a master and its slave. Cam 1 of the slave's drive has to be a periodic line of slope 1.
std::vector<OperatedBlock> block_catalogue(bench::Controller& plc, Dice& dice, DRX40AXIS_typ* master,
                                           DRX40AXIS_typ* slave, int slave_period);

/// The variable of the slave's drive whose edges start the event moves.
inline constexpr uint16_t event_variable = 4096;
inline constexpr int cam_period = 100;

} // namespace badly_treated
