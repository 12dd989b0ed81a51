/// Two blocks want the same thing, and the one in the more urgent task class comes in between any two steps of the other's
/// call. Each row of the sweep is such a contest:
///
///     Machine machine(Drive::emulated);
///     MC_KQ_ReadParID_typ one{...}, other{...};
///     machine.sweep({.one = {one, {.check = [&] { EXPECT_EQ(first_value, 5); }}}, .other = other});
///
/// Each of the two is the slow block in turn. It is interrupted in every call of its start and of its end in which it
/// changes its state, for one cycle or for many, by a block that has started with it or starts just then. After each trial
/// the outcome is the expected one, both blocks come back to rest, no lock is held, and no axis moves in StandStill.
///
/// Then each of them alone comes in between any two steps of the NC cycle, and the NC cycle between any two steps of the
/// idle task that works for it.
#pragma once

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "moves.h"
#include "power_and_status.h"
#include "steps.h"

#include <gtest/gtest.h>

#include <functional>
#include <optional>
#include <set>
#include <vector>

namespace sweep
{

/// What a row says about one of its blocks beyond the inputs.
struct Habits
{
    /// Returns whether the block has got what it wanted. Without it, the usual output of its kind tells.
    std::function<bool()> arrived = {};
    /// Looks at the results of a block that has arrived.
    std::function<void()> check = {};
    /// Before each call, counted from 0: inputs that come later, such as a start command.
    std::function<void(int call)> each_call = {};
    /// Returns whether a block that shows neither `CommandAborted` nor `Error` has given way all the same.
    std::function<bool()> stands_by = {};
    bool never_loses = false;
    uint16_t fails_with = 0; ///< the error that is the right result of the block's inputs
};

template <class Block>
concept FunctionBlock = requires
{
    Block::exported_name;
};

/// A block as the trials see it.
class Contender
{
public:
    struct Outputs
    {
        int state;
        bool busy;
        bool succeeded;
        bool aborted;
        uint16_t error;
    };

    template <FunctionBlock Block>
    Contender(Block& block, Habits habits = {});

    bool arrived() const;

    const char* name;
    bool ends_with_trigger; ///< it has work to do when its trigger falls
    Habits habits;
    std::function<void(bool)> set_trigger;
    std::function<void(bench::Controller&)> call;
    std::function<Outputs()> outputs;
};

enum class Winners : uint8_t
{
    both,
    one, ///< the other one is aborted, or shows one of the `refusals`
    one_or_both
};

struct Contest
{
    Contender one;
    Contender other;
    Winners winners = Winners::both;
    std::set<uint16_t> refusals = {};
    bool alike = false;      ///< the two do the same, so only the first needs to be the slow one
    bool books_anew = false; ///< slots, drive blocks, channels and cams are free before each trial
    bool switched_off = false;
    /// Before each trial, when the axes are ready.
    std::function<void()> prepare = {};
    /// Looks at what the two have done together, when both have arrived.
    std::function<void()> check = {};
};

enum class Drive : uint8_t
{
    none, ///< no axis is switched on or looked at
    emulated,
    simulated
};

/// A controller with two drives, whose tasks can be interrupted.
class Machine
{
public:
    static constexpr float master_speed = 1000;

    explicit Machine(Drive, const bench::AxisOptions& = {});
    ~Machine();

    void sweep(const Contest&);

    /// Calls a block with `Execute` until `arrived` is set, and leaves it like that.
    template <class Block>
    void execute(Block& block, const bool& arrived);
    /// Runs a block with `Execute` to `Done`, and returns it.
    template <class Block>
    Block execute(Block block)
    {
        execute(block, block.Done);
        return block;
    }

    /// Lets time pass, in which the blocks of a trial are called.
    void run(int cycles);
    /// Returns whether the condition comes true while they are.
    bool until(const std::function<bool()>& condition);
    bool moves() const { return axis.movement.subject != movement::none; }
    /// Returns the values that the simulated drive of `axis` has got for a parameter in this trial.
    std::vector<uint32_t> written(uint16_t par_id) const;

    bench::Controller plc;

private:
    bench::PlkBus* const bus_;

public:
    DRX40AXIS_typ& axis;                ///< real, switched on and homed
    DRX40AXIS_typ& twin;                ///< the virtual axis of the same drive channel
    DRX40AXIS_typ& other_axis;          ///< real, on the other drive
    DRX40AXIS_typ& master;              ///< the virtual axis of the other drive; it runs at `master_speed`
    bench::SimulatedDrive* const drive; ///< of `axis`; 0 when it is emulated

private:
    /// When the urgent block starts, and for how many cycles it keeps the slow one waiting.
    struct Timing
    {
        const char* name;
        enum : uint8_t
        {
            starts_with_slow,
            starts_then,
            starts_as_slow_ends
        } urgent;
        bool long_wait = false;
    };

    struct Runner
    {
        const Contender* block = nullptr;
        bool called = false;
        int calls = 0;
    };

    DRX40AXIS_typ& add_axis(const char* name, uint16_t node, bench::AxisOptions);
    void call(Runner&);
    void start(Runner&);
    void forget_bookings();
    void bring_up(bool switched_off);

    using Action = std::function<void()>;
    void sweep_moments(Steps&, const Contest&, const Timing&, const Action& call, const Action& urgent_task,
                       const Action& judge);
    void sweep_one_way(const Contest&, const Contender& slow, const Contender& urgent);
    void sweep_nc_cycle(const Contest&, const Contender&);
    void sweep_idle_task(const Contest&, const Contender&);
    std::set<int> find_moments(const Contest&, const Timing&);
    void run_alone(const Contest&, const Contender&);
    void prepare(const Contest&);
    void begin_trial(const Contest&, const Timing&);
    void interrupt(const Timing&);
    bool has_outcome(const Contest&, const Timing&) const;
    void judge(const Contest&, const Timing&);
    void judge_alone(bool ended);
    void clean_up();
    std::string outputs() const;

    const Drive kind_;
    std::optional<Steps> blocks_;
    std::optional<Steps> nc_cycle_;
    std::optional<Steps> idle_task_;
    MC_Power_typ power_{};
    MC_MoveVelocity_typ master_move_{};
    Runner slow_;
    Runner urgent_;
    size_t earlier_requests_ = 0;
    int trials_ = 0;
};

/// Returns the output by which a block says that it has done its job, or is doing it.
template <class Block>
bool success_of(const Block& block)
{
#define FIRST_OF(output)                                                                                     \
    if constexpr (requires { block.output; })                                                                \
        return block.output;                                                                                 \
    else

    FIRST_OF(Done)
    FIRST_OF(InOperation)
    FIRST_OF(Valid) FIRST_OF(Active) FIRST_OF(InVelocity) FIRST_OF(InGear) FIRST_OF(InSync) return false;
#undef FIRST_OF
}

template <FunctionBlock Block>
Contender::Contender(Block& block, Habits habits)
    : name(Block::exported_name),
      ends_with_trigger(requires { block.Enable; } || std::is_same_v<Block, MC_Stop_typ>),
      habits(std::move(habits))
{
    set_trigger = [&block](bool level) {
        if constexpr (requires { block.Execute; })
            block.Execute = level;
        else
            block.Enable = level;
    };
    call = [&block](bench::Controller& plc) { plc.call(block); };
    outputs = [&block] {
        Outputs now = {.busy = block.Busy, .succeeded = success_of(block), .error = block.ErrorID};
        if constexpr (requires { block.Internal; })
            now.state = block.Internal.State;
        else
            now.state = block.State;
        if constexpr (requires { block.CommandAborted; })
            now.aborted = block.CommandAborted;
        return now;
    };
}

template <class Block>
void Machine::execute(Block& block, const bool& arrived)
{
    block.Execute = true;
    until([&] {
        plc.call(block);
        return arrived || block.Error;
    });
    EXPECT_TRUE(arrived) << Block::exported_name << ": error " << block.ErrorID;
}

} // namespace sweep
