// A master and its slave whose blocks are commanded at random, from three task classes, while the axes are switched off
// and their drives restarted. Nobody knows what each command should do then, so the test checks what always holds.
//
// Each round uses a few of the blocks, and ends with the machine being put in order. For a longer search:
//     MACHINE_SEEDS="100 500" MACHINE_ROUNDS=50 system_tests --gtest_filter='*BadlyTreated*'
// MACHINE_DIARY=200 shows so many of the last events with a failure.

#include "operated_block.h"

#include "../disturbances/held_locks.h"
#include "cams.h"
#include "coupled_axes.h"
#include "parid_access.h"

#include <cstdlib>
#include <sstream>

namespace badly_treated
{
namespace
{

using namespace std::chrono_literals;

/// Returns the number at a place of an environment variable.
int setting(const char* name, int otherwise, int place = 0)
{
    const char* const text = std::getenv(name);
    std::istringstream numbers(text != nullptr ? text : "");
    int value = 0;
    for (int i = 0; i <= place; ++i)
        numbers >> value;
    return numbers ? value : otherwise;
}

int32_t way_between(int32_t from, int32_t to)
{
    return static_cast<int32_t>(static_cast<uint32_t>(to) - static_cast<uint32_t>(from));
}

class Machine : CoupledMachine
{
public:
    Machine(Dice& dice, const MachineSetup& setup) : CoupledMachine(setup), dice_(dice), setup_(setup)
    {
        start();
        blocks_ = block_catalogue(plc, dice, master, slave, static_cast<int>(setup.slave_axis.period));
        for (OperatedBlock& block : blocks_)
            block.task_class = block.task_class != 0 ? block.task_class : dice.of({1, 1, 2, 2, 3});
        plc.program(1, [this] { watch_axes(); });
        for (const int task_class : {1, 2, 3})
            plc.program(task_class, [this, task_class] { operate(task_class); });
    }
    ~Machine() { plc.stop(); }

    /// Returns the first thing that went wrong, with the events before it, or "".
    std::string work(int rounds)
    {
        for (int round = 0; round < rounds && fault_.empty(); ++round) {
            set_up();
            treat_badly();
            put_in_order();
        }
        return fault_;
    }

private:
    static constexpr int longest_step = 51;          ///< at the axes' limit of speed
    static constexpr int longest_command = 4000;     ///< cycles
    static constexpr int cycles_of_old_outputs = 60; ///< for so long a slow block may show what has ended

    static constexpr int cycles_of_old_state = 25; ///< a block sets the state when it has the drive's answer

    struct WatchedAxis
    {
        MachineAxis& axis;
        const char* name;
        int32_t position = 0;
        int state = 0;
        int moving_cycles = 0;        ///< in this state
        bool position_counts = false; ///< not during a homing, nor after a restart
    };

    // ---- The rounds

    void set_up()
    {
        int32_t variable = event_variable;
        MC_KQ_WriteParID_typ create = {
            .Axis = slave, .ParID = create_drive_block, .DataAddress = &variable, .DataType = any_data_type};
        if (std::exchange(slave_drive_is_new_, false)) {
            expect(execute_to_result(plc, create) == 0, "the variable is not created");
            expect(download_cam(plc, *slave.axis, 1, line_cam(cam_period, cam_period), true) == 0,
                   "the cam is not loaded");
        }
        const int share = dice_.of({4, 8});
        in_use_.clear();
        for (OperatedBlock& block : blocks_)
            if (dice_.one_in(block.ratio ? share / 2 : share))
                in_use_.push_back(block);
        haste_ = dice_.of({20, 100, 300});
        if (!dice_.one_in(4))
            run_at(master, dice_.between(1000, 4000));
    }

    void treat_badly()
    {
        note("the round begins");
        operating_ = true;
        for (int part = 0; part < 4 && fault_.empty(); ++part) {
            plc.cycles(1 + dice_.below(600));
            WatchedAxis& victim = axes_[dice_.below(2)];
            if (dice_.one_in(8)) {
                note(std::string(victim.name) + " is switched off");
                victim.axis.power.Enable = false;
                plc.cycles(1 + dice_.below(dice_.of({3, 100})));
                victim.axis.power.Enable = true;
            } else if (dice_.one_in(25)) {
                restart_drive(victim);
            }
        }
        operating_ = false;
    }

    void restart_drive(WatchedAxis& victim)
    {
        const bool one_drive = setup_.master == MasterOn::same_drive;
        note(std::string("the drive of ") + victim.name + " restarts");
        for (WatchedAxis& watched : axes_)
            watched.position_counts &= !one_drive && &watched != &victim;
        slave_drive_is_new_ |= one_drive || &victim.axis == &slave;
        const DRX40AXIS_typ& axis = *(one_drive ? slave : victim.axis).axis;
        nc_object* const object = axis.head.nc_object;
        plc.in_cycle(1,
                     [&] { object->action_table->ncaction_hw(object, ncNETWORK, ncINIT_WITHOUT_DOWNLOAD); });
        if (until([&] { return axis.network.initialised == 0; }, 100ms))
            expect(until([&] { return axis.network.initialised != 0; }), "the drive does not come back");
        plc.cycles(dice_.below(200));
        for (WatchedAxis& watched : axes_) // the library takes an axis up again when it has no errors
            pulse(watched.axis.reset.Execute);
    }

    /// Every block ends, no lock stays held, and both axes take a plain move.
    void put_in_order()
    {
        note("the round ends");
        plc.cycles(dice_.of({20, 200}));
        for (WatchedAxis& watched : axes_) {
            MC_Stop_typ& stop = watched.axis.stop;
            raise(stop.Execute);
            expect(until([&] { return !stop.Busy; }, 4s), std::string(watched.name) + " does not stop");
            plc.cycles(150); // a command that still waits for its turn has to meet the stop
            stop.Execute = false;
        }
        plc.run_until(
            [&] {
                return std::ranges::none_of(in_use_, [](OperatedBlock& block) { return block.shown.busy; });
            },
            4s);
        plc.cycles(30);
        for (const OperatedBlock& block : blocks_)
            expect(block.shown == Outputs{}, block.name + " does not end: " + text_of(block.shown));
        for (WatchedAxis& watched : axes_)
            expect(held_locks(*watched.axis.axis).empty(),
                   "locks are held: " + held_locks(*watched.axis.axis));
        for (WatchedAxis& watched : axes_)
            if (fault_.empty())
                prove(watched);
    }

    void prove(WatchedAxis& watched)
    {
        MachineAxis& axis = watched.axis;
        // A real axis without a period has software ends at 2^23.
        const bool endless =
            &axis == &master && setup_.master == MasterOn::same_drive && setup_.master_axis.period == 0;
        if (axis.power.Error) {
            axis.power.Enable = false;
            plc.cycles(5);
        }
        if (axis.axis->plcopen_state != plcopen_state::standstill || !watched.position_counts ||
            dice_.one_in(3)) {
            watched.position_counts = false;
            constexpr float near_wrap = 2147482624.F;
            make_ready(axis, endless ? dice_.of({0.F, near_wrap, -near_wrap}) : 0);
            watched.position_counts = true;
        }
        raise(axis.reset.Execute);
        expect(until([&] { return !axis.reset.Busy; }), std::string(watched.name) + " keeps its errors");
        const int32_t start = axis.position();
        MC_MoveAdditive_typ move = {
            .Axis = axis, .Distance = 20, .Velocity = 4000, .Acceleration = 80'000, .Deceleration = 80'000};
        const int error = execute_to_result(plc, move);
        plc.cycles(5);
        const int32_t way = way_between(start, axis.position());
        const bool at_end = endless && start > INT32_MAX - 20;
        expect(at_end || (error == 0 && std::abs(way - 20) <= 1),
               std::string(watched.name) + " takes no plain move: error " + std::to_string(error) + " and " +
                   std::to_string(axis.first_error()) + ", way " + std::to_string(way));
        expect(!testing::Test::HasFatalFailure(), std::string(watched.name) + " does not get ready");
    }

    // ---- The operator

    void operate(int task_class)
    {
        bool chained = false;
        for (OperatedBlock& block : in_use_) {
            if (block.task_class != task_class)
                continue;
            if (operating_)
                press_buttons(block, std::exchange(chained, false) && dice_.one_in(2));
            else
                release_buttons(block);
            block.triggered = *block.trigger;
            const Outputs before = std::exchange(block.shown, block.call());
            if (block.shown != before)
                note(block.name + " shows " + text_of(block.shown));
            const bool succeeds =
                (block.shown.done && !before.done) || (block.shown.reached && !before.reached);
            chained |= succeeds;
            check_block(block, before);
        }
    }

    void press_buttons(OperatedBlock& block, bool chained)
    {
        const int calls = std::max(2, haste_ / (block.task_class == 3 ? 10 : block.task_class));
        if (*block.trigger) {
            if (--block.calls_to_hold <= 0 || ((block.shown.error || block.shown.done) && dice_.one_in(4))) {
                note(block.name + " falls");
                return release_buttons(block);
            }
            for (bool* button : block.buttons) {
                if (!dice_.one_in(*button ? dice_.of({1, 4 * calls}) : calls))
                    continue;
                *button = !*button;
                if (*button)
                    command(block, "gets command " + std::to_string(button - block.trigger));
                return;
            }
        } else if (chained || dice_.one_in(2 * calls)) {
            *block.trigger = true;
            block.calls_to_hold = 1 + dice_.below(dice_.of({1, 10, calls, 10 * calls, 10 * calls}));
            // A busy block may miss a short fall of `Enable`, and would go on with its old inputs.
            command(block, "rises", !block.has_enable || !block.shown.busy);
        }
    }

    void command(OperatedBlock& block, const std::string& what, bool new_inputs = true)
    {
        if (new_inputs)
            block.choose_inputs();
        block.last_command = cycle_;
        note(block.name + " (class " + std::to_string(block.task_class) + ") " + what);
    }

    static void release_buttons(OperatedBlock& block)
    {
        *block.trigger = false;
        for (bool* button : block.buttons)
            *button = false;
    }

    // ---- What always holds

    void check_block(const OperatedBlock& block, const Outputs& before)
    {
        const Outputs& shown = block.shown;
        const int results = (shown.busy || (block.done_beside_busy && shown.done)) +
                            (shown.done && !block.done_beside_busy) + shown.aborted + shown.error;
        if (results > 1 || (results == 0 && block.triggered && before == shown) ||
            (shown.reached && (shown.error || shown.aborted)) || shown.error != (shown.error_id != 0))
            fail(block.name + " has wrong outputs: " + text_of(shown));
        if (block.ends && shown.busy && cycle_ - block.last_command > longest_command)
            fail(block.name + " takes too long: " + text_of(shown));
        if (shown.done && !before.done && !block.check_done().empty())
            fail(block.name + " " + block.check_done());
    }

    void watch_axes()
    {
        ++cycle_;
        int32_t steps[2];
        for (WatchedAxis& watched : axes_) {
            const int32_t position = watched.axis.position();
            const int32_t step = way_between(std::exchange(watched.position, position), position);
            steps[&watched - axes_] = step;
            const int state = watched.axis.axis->plcopen_state;
            if (std::exchange(watched.state, state) != state) {
                watched.moving_cycles = 0;
                note(std::string(watched.name) + " is in state " + std::to_string(state) + ", error " +
                     std::to_string(watched.axis.first_error()));
            }
            if (!watched.position_counts || step == 0)
                continue;
            if (std::abs(int64_t{step}) > longest_step)
                fail(std::string(watched.name) + " jumps by " + std::to_string(step));
            const bool at_rest = state == plcopen_state::standstill || state == plcopen_state::disabled;
            if (at_rest && ++watched.moving_cycles > cycles_of_old_state)
                fail(std::string(watched.name) + " moves in state " + std::to_string(state));
        }
        check_sync(steps[0], steps[1]);
    }

    /// Over some cycles in which a block shows the slave in sync, that makes the way that the master's way demands.
    void check_sync(int32_t slave_step, int32_t master_step)
    {
        const OperatedBlock* coupling = nullptr;
        bool disturbed = !axes_[0].position_counts || !axes_[1].position_counts;
        for (const OperatedBlock& block : in_use_) {
            if (block.shown.reached && block.ratio && !std::isnan(block.ratio()))
                coupling = &block;
            disturbed |= block.shifts;
        }
        if (disturbed || coupling == nullptr || coupling != sync_.block || coupling->ratio() != sync_.ratio) {
            sync_ = {coupling, coupling != nullptr ? coupling->ratio() : 0};
            return;
        }
        if (++sync_.cycles < cycles_of_old_outputs)
            return;
        sync_.lag += slave_step - sync_.ratio * master_step;
        constexpr double lag_of_transfer = 25;
        if (std::abs(sync_.lag) > lag_of_transfer && ++sync_.cycles_astray > cycles_of_old_outputs)
            fail(coupling->name + " shows the slave in sync, and it is off by " +
                 std::to_string(int(sync_.lag)));
    }

    // ---- The diary

    static std::string text_of(const Outputs& shown)
    {
        return "state " + std::to_string(shown.state) + (shown.busy ? " busy" : "") +
               (shown.done ? " done" : "") + (shown.aborted ? " aborted" : "") +
               (shown.reached ? " reached" : "") +
               (shown.error ? " error " + std::to_string(shown.error_id) : "");
    }

    void note(const std::string& event)
    {
        diary_.push_back(std::to_string(cycle_) + " [" + std::to_string(master.position()) + " " +
                         std::to_string(slave.position()) + "] " + event + "\n");
        if (diary_.size() > diary_length_)
            diary_.pop_front();
    }

    void fail(const std::string& what)
    {
        if (!fault_.empty())
            return;
        note(what);
        fault_ = what + "\n";
        for (const std::string& line : diary_)
            fault_ += line;
        for (const OperatedBlock& block : in_use_)
            if (block.shown.busy)
                fault_ += "busy: " + block.name + ", " + text_of(block.shown) + "\n";
        fault_ += "locks: " + held_locks(*slave.axis) + "\n";
    }

    void expect(bool holds, const std::string& otherwise)
    {
        if (!holds)
            fail(otherwise);
    }

    static constexpr uint16_t create_drive_block = 777;

    Dice& dice_;
    const MachineSetup setup_;
    std::vector<OperatedBlock> blocks_;
    std::vector<std::reference_wrapper<OperatedBlock>> in_use_; ///< in this round; the others are not called
    WatchedAxis axes_[2] = {{.axis = slave, .name = "the slave", .position_counts = true},
                            {.axis = master, .name = "the master", .position_counts = true}};
    struct
    {
        const OperatedBlock* block = nullptr;
        double ratio = 0;
        int cycles = 0;
        double lag = 0;
        int cycles_astray = 0;
    } sync_;
    int cycle_ = 0;
    int haste_ = 0; ///< cycles between two commands of a block, roughly
    bool operating_ = false;
    bool slave_drive_is_new_ = true;
    const size_t diary_length_ = setting("MACHINE_DIARY", 40);
    std::deque<std::string> diary_;
    std::string fault_;
};

class BadlyTreated : public testing::TestWithParam<int>
{};

TEST_P(BadlyTreated, TheMachineStaysSound)
{
    Dice dice(GetParam());
    const MachineSetup setup = {
        .master = GetParam() % 2 == 0 ? MasterOn::same_drive : MasterOn::other_drive,
        .master_axis = {.period = dice.of({0U, 0U, 2000U})},
        .slave_axis = {.period = dice.of({0U, 1000U}), .jolt_time = dice.of({0.F, 0.F, 0.01F})}};
    Machine machine(dice, setup);
    const std::string fault = machine.work(setting("MACHINE_ROUNDS", 6));
    EXPECT_TRUE(fault.empty()) << "seed " << GetParam() << ": " << fault << "periods "
                               << setup.master_axis.period << " and " << setup.slave_axis.period
                               << ", jolt time " << setup.slave_axis.jolt_time;
}

INSTANTIATE_TEST_SUITE_P(Machines, BadlyTreated,
                         testing::Range(setting("MACHINE_SEEDS", 1), setting("MACHINE_SEEDS", 4, 1) + 1));
// Seeds that have once found a fault.
INSTANTIATE_TEST_SUITE_P(FoundBefore, BadlyTreated, testing::Values(122));

} // namespace
} // namespace badly_treated
