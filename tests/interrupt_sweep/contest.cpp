/*
 * Lets two function blocks compete for an axis and interrupts one of them between any two steps of
 * its code. `sweep` runs each block alone first, then records in which calls the slow block
 * changes its state, and repeats those calls with an interruption at one step after another. The
 * slow block is called by the test itself, the urgent one by task class 1 of the emulated
 * controller; both are reached through the runners `slow_` and `urgent_`, which must point to
 * contenders before a trial begins. A trial is prepared, interrupted, judged and cleaned up, so
 * that the next one finds the axes at rest.
 */
#include "contest.h"

#include "homing.h"
#include "state/library_records.h"
#include "system/disturbances/held_locks.h"

#include <ranges>
#include <sstream>

namespace sweep
{

namespace
{

using namespace std::chrono_literals;

constexpr const char* any_symbol = "platform_module_description"; ///< every module exports it
constexpr const char* idle_task = "Drx40NcIdleTask";
// Bounds each wait in `until`, so that a block which hangs makes the trial fail instead of
// blocking the test.
constexpr int most_cycles = 3000;
constexpr int long_interruption = 60; ///< cycles at most
constexpr int settling_cycles = 10;
constexpr int farthest_position = 100'000;
constexpr float steep = 1'000'000;

bool has_failed() { return testing::Test::HasFailure(); }

bool is_idle(const Contender& block) { return !block.outputs().busy && block.outputs().state == 0; }

// True for any end, good or bad: a wait for a result must not go on after a refusal.
bool has_result(const Contender& block)
{
    return block.arrived() || block.outputs().aborted || block.outputs().error != 0;
}

// Tells whether a block has lost in a permitted way. An error goes before an abort: one that the
// contest does not list is no valid defeat, even if the block reports an abort too.
bool has_given_way(const Contest& contest, const Contender& block)
{
    const Contender::Outputs now = block.outputs();
    if (block.habits.never_loses || block.arrived())
        return false;
    if (now.error != 0)
        return contest.refusals.contains(now.error);
    return now.aborted || (block.habits.stands_by && block.habits.stands_by());
}

} // namespace

bool Contender::arrived() const
{
    const Outputs now = outputs();
    // A block that is expected to fail arrives with exactly that error. If `fails_with` is set and
    // there is no error yet, the comparison yields false, so success does not count for it.
    if (now.error != 0 || habits.fails_with != 0)
        return now.error == habits.fails_with;
    return habits.arrived ? habits.arrived() : now.succeeded;
}

// ---- The machine

Machine::Machine(Drive kind, const bench::AxisOptions& options)
    : bus_(kind == Drive::simulated ? &plc.bus("IF1", 1ms) : nullptr), axis(add_axis("gAxis", 1, options)),
      twin(add_axis("gTwin", 1, {.type = ncV_AXIS})), other_axis(add_axis("gOther", 2, {})),
      master(add_axis("gMaster", 2, {.type = ncV_AXIS})), drive(bus_ != nullptr ? &bus_->drive(1) : nullptr),
      kind_(kind)
{
    // `add_axis` has already used `bus_` at this point, so `bus_` must stay declared ahead of the
    // axes: members are initialised in the order of their declaration.
    power_ = {.Axis = &axis};
    master_move_ = {.Axis = &master, .Velocity = master_speed, .Acceleration = steep, .Deceleration = steep};
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    plc.start();
    // The urgent block runs in task class 1 during `plc.cycles`, whereas `MC_Power` is called from
    // class 3 throughout, also between trials.
    plc.program(1, [this] { call(urgent_); });
    plc.program(3, [this] { plc.call(power_); });
    EXPECT_TRUE(plc.run_until([&] { return axis.plcopen_state != 0 && master.plcopen_state != 0; }, 60s));
    // The symbol merely supplies an address inside each module. It tells the steppers whose code
    // is to be stepped: the library for blocks, library and manager for the NC cycle, the manager
    // alone for the idle task.
    const void* library = plc.function<void>("DRX40_MC", any_symbol);
    const void* manager = plc.function<void>("DRX40MAN", any_symbol);
    blocks_.emplace("Test", std::vector{library});
    nc_cycle_.emplace("Cyclic #1", std::vector{library, manager});
    idle_task_.emplace(idle_task, std::vector{manager});
}

// The programs capture `this`, so they have to stop before the members are destroyed.
Machine::~Machine() { plc.stop(); }

DRX40AXIS_typ& Machine::add_axis(const char* name, uint16_t node, bench::AxisOptions options)
{
    if (bus_ == nullptr) {
        options.node = node;
        return bench::emulated_axis(plc, name, options);
    }
    bus_->drive(node).movement_times.to_rest = 2000;
    options.simulation = "OFF";
    return bench::powerlink_axis(plc, name, *bus_, node, options);
}

void Machine::call(Runner& runner)
{
    if (!runner.called)
        return;
    // The habit gets the number of the call that is about to come, so the first call after `start`
    // has number 0.
    if (runner.block->habits.each_call)
        runner.block->habits.each_call(runner.calls);
    ++runner.calls;
    runner.block->call(plc);
}

// Only arms the runner. The first call comes with the next `call`, which for the urgent block
// means the next cycle of its task class.
void Machine::start(Runner& runner)
{
    runner.block->set_trigger(true);
    runner.called = true;
    runner.calls = 0;
}

/// The test itself is the slow task class.
void Machine::run(int cycles)
{
    for (; cycles > 0; --cycles) {
        call(slow_);
        plc.cycles(1);
    }
}

// Tests the condition ahead of each cycle, so one that holds already costs no cycle.
bool Machine::until(const std::function<bool()>& condition)
{
    for (int cycle = 0; cycle < most_cycles; ++cycle) {
        if (condition())
            return true;
        run(1);
    }
    return false;
}

std::vector<uint32_t> Machine::written(uint16_t par_id) const
{
    std::vector<uint32_t> values;
    // Skips the requests made while the trial was being prepared. `drive` must not be null, so
    // this is for machines with a simulated drive.
    for (size_t i = earlier_requests_; i < drive->requests().size(); ++i) {
        if (const auto& request = drive->requests()[i]; request.write && request.par_id == par_id)
            values.push_back(request.value<uint32_t>());
    }
    return values;
}

/// No block gives these back, and a restart of the drives would take fifty times as long as a trial.
void Machine::forget_bookings()
{
    for (const DRX40AXIS_typ* each : {&axis, &master}) {
        motion_library::McMod& channel = *motion_library::object_of(each).mcMod;
        std::ranges::fill(channel.dfx, motion_library::DfxResource{});
        std::ranges::fill(channel.sendChannel, motion_library::NetSendChannel{});
        std::ranges::fill(channel.receiveChannel, motion_library::NetReceiveChannel{});
        std::ranges::fill(channel.camProfile, motion_library::CamProfileTableEntry{});
        channel.camSwitch = {};

        motion_library::CyclicDataArea& cyclic = channel.cyclic;
        std::ranges::fill(cyclic.readSlot, motion_library::CyclicReadSlot{});
        std::ranges::fill(cyclic.record, motion_library::RecordUse{});
        cyclic.recordsInUse = cyclic.readAllocations = 0;
        // The first write slot selects the record.
        std::ranges::fill(cyclic.writeSlot | std::views::drop(1), motion_library::CyclicWriteSlot{});
        std::ranges::fill(cyclic.byteMap | std::views::drop(1), 0);
        // Matches the entry kept above: one write slot remains in use, and the count must agree
        // with the table.
        cyclic.writeSlotsInUse = 1;
    }
}

// Brings the axes to a known start: errors are reset first, then the master is set running, then
// the axis is powered and homed if needed. Axes already in order are left as they are, which keeps
// trials short.
void Machine::bring_up(bool switched_off)
{
    for (DRX40AXIS_typ* each : {&axis, &twin, &other_axis, &master}) {
        if (each->plcopen_state == plcopen_state::error_stop || each->message.errors != 0 ||
            each->message.fb_errors != 0)
            execute(MC_Reset_typ{.Axis = each});
    }
    if (master.plcopen_state != plcopen_state::continuous_motion) {
        // Works on a copy, so that `Execute` in the member stays off and a later start gives a
        // fresh edge.
        MC_MoveVelocity_typ move = master_move_;
        move.Execute = true;
        ASSERT_TRUE(until([&] {
            plc.call(move);
            return master.plcopen_state == plcopen_state::continuous_motion;
        })) << "the master does not run: error "
            << move.ErrorID;
    }
    power_.Enable = !switched_off;
    ASSERT_TRUE(until([&] { return switched_off ? !power_.Busy : power_.Status; }))
        << "MC_Power: error " << power_.ErrorID;
    // Homing also brings the position back once many trials have carried the axis more than
    // 100,000 units away in either direction.
    if (!switched_off && (axis.homing.homed == 0 || std::abs(axis.status.position) > farthest_position))
        execute(MC_Home_typ{.Axis = &axis, .HomingMode = home_mode::direct});
}

// ---- One trial

void Machine::prepare(const Contest& contest)
{
    if (contest.books_anew)
        forget_bookings();
    if (kind_ != Drive::none)
        bring_up(contest.switched_off);
    if (contest.prepare)
        contest.prepare();
    // Comes last, so that `written` reports nothing that the preparation itself has sent.
    earlier_requests_ = drive != nullptr ? drive->requests().size() : 0;
}

void Machine::begin_trial(const Contest& contest, const Timing& timing)
{
    prepare(contest);
    start(slow_);
    if (timing.urgent == Timing::starts_with_slow)
        start(urgent_);
    // For an interruption of the end, the slow block must have done its work before its trigger
    // falls. The calls counted afterwards then belong to its ending.
    if (timing.urgent == Timing::starts_as_slow_ends) {
        EXPECT_TRUE(until([&] { return slow_.block->arrived(); })) << outputs();
        slow_.block->set_trigger(false);
    }
}

/// Runs in a task of its own, while the slow block stands between two steps.
void Machine::interrupt(const Timing& timing)
{
    // With `starts_with_slow` the urgent block is running already and must not be started again,
    // which would reset its call count.
    if (!urgent_.called)
        start(urgent_);
    // Keeps the slow task where it stands while cycles pass and the urgent block is called.
    plc.hold("Test");
    const int cycles = timing.long_wait ? long_interruption : 1;
    // At least one cycle passes, even if the urgent block has its result. A long interruption ends
    // with that result, or after 60 cycles.
    for (int cycle = 0; cycle < cycles && (cycle == 0 || !has_result(*urgent_.block)); ++cycle) {
        plc.cycles(1);
        plc.run(100us); // this task has woken up ahead of the cycle
    }
    plc.release("Test");
}

bool Machine::has_outcome(const Contest& contest, const Timing& timing) const
{
    const Contender& slow = *slow_.block;
    const Contender& urgent = *urgent_.block;
    // Here the slow block has been told to end, so it must be idle, and the urgent one alone
    // decides the outcome.
    if (timing.urgent == Timing::starts_as_slow_ends)
        return is_idle(slow) &&
               (urgent.arrived() || (contest.winners != Winners::both && has_given_way(contest, urgent)));
    if (slow.arrived() && urgent.arrived())
        return contest.winners != Winners::one;
    // One block has arrived and the other has given way, whichever way round. Where both must win
    // this is no outcome.
    return contest.winners != Winners::both && ((slow.arrived() && has_given_way(contest, urgent)) ||
                                                (urgent.arrived() && has_given_way(contest, slow)));
}

void Machine::judge(const Contest& contest, const Timing& timing)
{
    int lasted = 0;
    const int least = kind_ == Drive::none ? 1 : settling_cycles;
    // The outcome must hold for ten cycles on end, as a break sets the count back to zero. A block
    // that reports success briefly and then loses the axis is not counted as the winner. Without
    // an axis a single cycle is enough.
    ASSERT_TRUE(until([&] { return (lasted = has_outcome(contest, timing) ? lasted + 1 : 0) == least; }))
        << outputs();
    SCOPED_TRACE(outputs());
    const bool both_arrived = slow_.block->arrived() && urgent_.block->arrived();
    // A loser is not checked: what it promises about the axis holds only if it has arrived.
    for (const Contender* block : {slow_.block, urgent_.block}) {
        if (block->arrived() && block->habits.check)
            block->habits.check();
    }
    if (both_arrived && contest.check)
        contest.check();
}

void Machine::clean_up()
{
    slow_.block->set_trigger(false);
    urgent_.block->set_trigger(false);
    if (kind_ != Drive::none) {
        // Lets both blocks see that their triggers have gone before the stop comes in.
        run(2);
        MC_Stop_typ stop{.Axis = &axis};
        const auto at_rest = [&] { return is_idle(*slow_.block) && is_idle(*urgent_.block); };
        // A coupling or a move outlives its trigger.
        EXPECT_TRUE(until([&] {
            const bool standstill = axis.plcopen_state == plcopen_state::standstill;
            // `Execute` rises if the powered axis is not at standstill, is held while the stop is
            // busy, and falls on `Done` or `Error`. With the axis at rest from the start it stays
            // off and the stop does nothing.
            stop.Execute = !stop.Done && !stop.Error && (stop.Busy || (!standstill && power_.Status));
            plc.call(stop);
            return at_rest() && !stop.Execute && stop.State == 0 && !moves();
        })) << "no rest: "
            << outputs();
    }
    EXPECT_TRUE(until([&] { return is_idle(*slow_.block) && is_idle(*urgent_.block); })) << outputs();
    // The blocks are called until both are idle. Taken out earlier, a block could keep state or a
    // lock that spoils the next trial.
    slow_.called = urgent_.called = false;
    for (const DRX40AXIS_typ* each : {&axis, &twin, &other_axis, &master})
        EXPECT_EQ(held_locks(*each), "") << "locks are held";
}

std::string Machine::outputs() const
{
    std::ostringstream text;
    for (const Contender* block : {slow_.block, urgent_.block}) {
        const Contender::Outputs now = block->outputs();
        text << block->name << " in state " << now.state << (block->arrived() ? ", arrived" : "")
             << (now.aborted ? ", aborted" : "") << ", error " << now.error << "; ";
    }
    text << "axis in state " << int{axis.plcopen_state} << " at speed " << axis.status.speed;
    for (const DRX40AXIS_typ* each : {&axis, &twin}) {
        if (each->message.errors != 0)
            text << "; " << each->head.name << " has error " << each->message.shown.number << " of parameter "
                 << each->message.shown.par_id;
    }
    return text.str();
}

// ---- All trials

/// The first run of a block sets up what later ones find. Some of that takes the NC task class.
void Machine::run_alone(const Contest& contest, const Contender& block)
{
    // Both runners refer to the one block, because `outputs` and `clean_up` read both. Only the
    // urgent one is started, so the block is called once per cycle.
    slow_ = urgent_ = {&block};
    prepare(contest);
    start(urgent_);
    EXPECT_TRUE(until([&] { return block.arrived(); })) << "alone: " << outputs();
    run(settling_cycles);
    if (block.habits.check)
        block.habits.check();
    clean_up();
}

/// Returns the calls in which the slow block changes its state, counted from the change of its trigger.
std::set<int> Machine::find_moments(const Contest& contest, const Timing& timing)
{
    std::set<int> moments;
    begin_trial(contest, timing);
    const Contender& slow = *slow_.block;
    const bool ends = timing.urgent == Timing::starts_as_slow_ends;
    // `quiet` counts the calls since the last change of state, and after 60 of them the search
    // ends. If the state changes in calls 0 and 4, the result is {0, 4}.
    for (int call = 0, quiet = 0; call < most_cycles && quiet < long_interruption; ++call, ++quiet) {
        const int state = slow.outputs().state;
        run(1);
        if (slow.outputs().state != state) {
            moments.insert(call);
            quiet = 0;
        }
        if (ends ? is_idle(slow) : has_result(slow))
            break;
    }
    clean_up();
    return moments;
}

/// Lets `urgent_task` come in at any step of `call`, wherever the slow block changes its state.
void Machine::sweep_moments(Steps& steps, const Contest& contest, const Timing& timing, const Action& call,
                            const Action& urgent_task, const Action& judge)
{
    if (timing.urgent == Timing::starts_as_slow_ends && !slow_.block->ends_with_trigger)
        return;
    for (const int moment : find_moments(contest, timing)) {
        if (has_failed())
            return;
        SCOPED_TRACE(testing::Message() << slow_.block->name << " in call " << moment << ", " << timing.name);
        // Each trial starts afresh and runs `moment` calls undisturbed. For moment 4 these are
        // calls 0 to 3, so the call that is stepped through is the one in which the state changed.
        trials_ += steps.interrupt(
            [&] {
                begin_trial(contest, timing);
                run(moment);
            },
            call, urgent_task,
            [&] {
                judge();
                clean_up();
            });
    }
}

void Machine::sweep_one_way(const Contest& contest, const Contender& slow, const Contender& urgent)
{
    static constexpr Timing timings[] = {
        {"the other started in a short interruption", Timing::starts_then, false},
        {"the other started in a long interruption", Timing::starts_then, true},
        {"the other started at the same time, short interruption", Timing::starts_with_slow, false},
        {"the other started at the same time, long interruption", Timing::starts_with_slow, true},
        {"the other started in a long interruption of the end", Timing::starts_as_slow_ends, true},
    };
    slow_ = {&slow};
    urgent_ = {&urgent};
    for (const Timing& timing : timings)
        sweep_moments(
            *blocks_, contest, timing, [&] { call(slow_); }, [&] { interrupt(timing); },
            [&] { judge(contest, timing); });
}

void Machine::judge_alone(bool ended)
{
    const Contender& block = *slow_.block;
    EXPECT_TRUE(until([&] { return ended ? is_idle(block) : block.arrived(); })) << outputs();
    if (!ended && block.habits.check)
        block.habits.check();
}

/// The NC task class need not be the most urgent one: then a block is called while the NC cycle stands between two steps.
void Machine::sweep_nc_cycle(const Contest& contest, const Contender& block)
{
    // Both runners name the same block, but only the slow one is started. The roles are turned
    // round: the cycle is stepped through and the block's call is the interruption.
    slow_ = urgent_ = {&block};
    const Action cycle = [&] { plc.cycles(1); };
    const Action call_block = [&] { call(slow_); };
    sweep_moments(*nc_cycle_, contest, {"in an interruption of the NC cycle", Timing::starts_then}, cycle,
                  call_block, [&] { judge_alone(false); });
    sweep_moments(*nc_cycle_, contest,
                  {"of the end, in an interruption of the NC cycle", Timing::starts_as_slow_ends}, cycle,
                  call_block, [&] { judge_alone(true); });
}

/// Whatever takes long is done for the block by the manager's idle task, and the NC cycle comes in between two steps of that.
void Machine::sweep_idle_task(const Contest& contest, const Contender& block)
{
    if (has_failed())
        return;
    slow_ = urgent_ = {&block};
    SCOPED_TRACE(testing::Message() << "the idle task, when it works for " << block.name);
    // No moments are looked up here: the whole wait for the block's arrival is stepped through,
    // wherever the idle task comes to run in it.
    trials_ += idle_task_->interrupt(
        [&] {
            begin_trial(contest, {"", Timing::starts_then});
        },
        [&] { judge_alone(false); },
        [&] {
            // The idle task is held so that it stays between its two steps while the NC cycle
            // passes.
            plc.hold(idle_task);
            plc.cycles(1); // this task has woken up ahead of the cycle
            plc.release(idle_task);
        },
        [&] { clean_up(); });
}

// Both blocks must have run alone before any moments are recorded, since a first run may take
// calls that later ones do not. The second sweep exchanges the roles, so that each block is once
// the interrupted one.
void Machine::sweep(const Contest& contest)
{
    trials_ = 0;
    run_alone(contest, contest.one);
    run_alone(contest, contest.other);
    const auto sweep_block = [&](const Contender& block, const Contender& rival) {
        sweep_one_way(contest, block, rival);
        sweep_nc_cycle(contest, block);
        sweep_idle_task(contest, block);
    };
    sweep_block(contest.one, contest.other);
    if (!contest.alike)
        sweep_block(contest.other, contest.one);
    // The contenders belong to the caller and may be gone after the return, so no pointer to them
    // is kept.
    slow_ = urgent_ = {};
    std::printf("%s and %s: %d trials\n", contest.one.name, contest.other.name, trials_);
}

} // namespace sweep
