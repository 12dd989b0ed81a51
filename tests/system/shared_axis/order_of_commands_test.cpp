// Several blocks want one axis at the same time, beside a display that polls parameters: the later command has the axis, and
// everybody gets his turn.

#include "automat_control.h"
#include "axis_errors.h"
#include "axis_parameters.h"
#include "cam_in_out.h"
#include "cams.h"
#include "coupled_axes.h"
#include "cyclic_moves.h"
#include "event_moves.h"
#include "extended_cam_in.h"
#include "gears.h"
#include "jog.h"
#include "polling_display.h"

#include <memory>
#include <optional>
#include <span>

using namespace std::chrono_literals;

namespace
{

/// A way to command the slave, and what shows that it does as it was told.
struct Command
{
    // Taken from `exported_name` of the block. It serves the failure messages.
    const char* name;
    // Sets the start input and leaves it TRUE; nothing here takes it back. A block that is called
    // again later therefore sees no new rising edge, and several tests rely on that.
    std::function<void()> give;
    // Calls the block once in the PLC. Without this the block does not run, so a test can leave a
    // block in the middle of its start by no longer using `call`.
    std::function<void()> call;
    // Looks at the block's own output and, where a speed is expected, at the slave too. A block
    // that reports success while another command moves the slave is thus not taken for obeyed.
    std::function<bool()> obeyed;
    std::function<int()> error;
    std::function<int()> state;
    // TRUE for a block with a `Master` input. Two such commands in a row are a special case,
    // because a coupled slave refuses the second.
    bool couples;
};

// A machine whose master runs at 1000 units/s, with a cam in table 1, so that the commands of
// gears and cams can be told apart by the speed of the slave alone. `commands()` makes the blocks,
// `of()` wraps one of them, and the tests decide who is called, when, and in which task class.
class SharedAxis : public CoupledMachine
{
public:
    explicit SharedAxis(const MachineSetup& setup = {}) : CoupledMachine(setup)
    {
        // The order matters: the download needs a running machine, and the cam has to be in the
        // axis before a `MC_CamIn_typ` asks for table 1. The cam leads the slave 500 units for
        // 1000 of the master, hence 500 units/s at this master speed.
        start();
        EXPECT_EQ(download_cam(plc, *slave.axis, 1, line_cam(1000, 500), true), 0);
        run_at(master, 1000);
    }
    // This body runs before the base class is torn down, so the PLC stops while the axes and
    // blocks of the machine still exist.
    ~SharedAxis() { plc.stop(); }

    /// Returns fresh blocks for all kinds of commands, each with its own speed or target.
    std::vector<Command> commands()
    {
        // The targets are worked out from where the slave stands now: the absolute move aims 300
        // units ahead, and the cam takes the present position as its offset. Call this anew for
        // every round, with the slave at rest. In old blocks the absolute target may already be
        // reached, and their start inputs may still be set.
        constexpr float ramp = 50'000;
        return {
            of<MC_MoveAbsolute_typ>({.Axis = slave,
                                     .Position = static_cast<float>(slave.position() + 300),
                                     .Velocity = 2000,
                                     .Acceleration = ramp,
                                     .Deceleration = ramp},
                                    [this](auto& block) {
                                        // `Done` alone would also be true of a block that finished
                                        // and was then pushed away by another move. The position
                                        // is compared in the precision of the input, as `Position`
                                        // is a float.
                                        return block.Done &&
                                               static_cast<float>(slave.position()) == block.Position;
                                    }),
            of<MC_MoveAdditive_typ>({.Axis = slave,
                                     .Distance = -700,
                                     .Velocity = 2000,
                                     .Acceleration = ramp,
                                     .Deceleration = ramp},
                                    [](auto& block) { return block.Done; }),
            of<MC_MoveVelocity_typ>(
                {.Axis = slave, .Velocity = 1500, .Acceleration = ramp, .Deceleration = ramp},
                [this](auto& block) { return block.InVelocity && runs_at(1500); }),
            of<MC_Halt_typ>({.Axis = slave, .Deceleration = ramp},
                            [this](auto& block) { return block.Done && runs_at(0); }),
            of<MC_KQ_JogVelocity_typ>(
                {.Axis = slave, .Velocity = 800, .Acceleration = ramp, .Deceleration = ramp, .Enable = true},
                [this](auto& block) { return block.Jogging && runs_at(800); }),
            of<MC_GearIn_typ>({.Master = master, .Slave = slave, .RatioNumerator = 3, .RatioDenominator = 1},
                              [this](auto& block) { return block.InGear && runs_at(3000); }),
            of<MC_KQ_GearIn_typ>(
                {.Master = master, .Slave = slave, .RatioNumerator = 2, .RatioDenominator = 1},
                [this](auto& block) { return block.InGear && runs_at(2000); }),
            of<MC_CamIn_typ>({.Master = master,
                              .Slave = slave,
                              .SlaveOffset = static_cast<float>(slave.position()),
                              .MasterScaling = 1,
                              .SlaveScaling = 1,
                              .CamTableID = 1},
                             [this](auto& block) { return block.InSync && runs_at(500); })};
    }

    // The band of 20 units/s is far narrower than the gaps between the speeds that the commands
    // use (0, 500, 800, 1500, 2000, 3000), so one command cannot pass for another.
    bool runs_at(float speed) const { return std::abs(slave.speed() - speed) < 20; }

private:
    // Packs a block of any type into the uniform `Command`. What differs between the types, the
    // start input and the presence of a master, is found at compile time from the members that the
    // type has.
    template <class Block>
    Command of(const Block& inputs, std::function<bool(Block&)> obeyed)
    {
        // All the functions of the command share this one block and keep it alive. A copy of
        // `call` that is handed to a program stays valid after the vector of commands is gone. The
        // functions also hold `this`, so no command may outlive its machine.
        const auto block = std::make_shared<Block>(inputs);
        // A question to the compiler, not a look at the value: does the type have such a member?
        const bool couples = requires { block->Master; };
        return {Block::exported_name,
                [block] {
                    // The jog must be asked for first. Its `Enable` is already set in
                    // `commands()`, and it is the button that makes it move. Blocks with `Execute`
                    // start on that, and `MC_KQ_GearIn_typ` is left with `Enable`.
                    if constexpr (requires { block->JogPositive; })
                        block->JogPositive = true;
                    else if constexpr (requires { block->Execute; })
                        block->Execute = true;
                    else
                        block->Enable = true;
                },
                [block, this] { plc.call(*block); },
                [block, obeyed] { return obeyed(*block); },
                [block] { return block->ErrorID; },
                [block] { return block->State; },
                couples};
    }
};

// Tries each ordered pair of different kinds, 8 times 7, on one machine. Both blocks are called in
// every cycle, the earlier command is given first and the later one four cycles after it, while
// the first may still be on its way to the drive.
TEST(CommandsOfOneAxis, TheLaterOfTwoHasTheAxisThoughADisplayPolls)
{
    SharedAxis machine;
    PollingDisplay display(machine.plc, machine.slave, 2, 3);
    // This set of blocks is made just to be counted; the rounds below make their own.
    const size_t kinds = machine.commands().size();
    for (size_t first = 0; first < kinds; ++first) {
        for (size_t second = 0; second < kinds; ++second) {
            // Two instances of one kind have a test of their own further down, for gears and cams.
            if (first == second)
                continue;
            // Declared inside the loop, because the targets depend on where the slave stopped
            // after the last pair. The program refers to these commands, so it must end before
            // they do.
            const std::vector<Command> commands = machine.commands();
            const Command& earlier = commands[first];
            const Command& later = commands[second];
            // The block of the later command is called first in the cycle. If the order of the
            // calls decided instead of the order of the commands, the test would fail.
            const int program = machine.plc.program(1, [&] {
                later.call();
                earlier.call();
            });
            // The blocks run with their start inputs FALSE first, so that what follows is a rising
            // edge to them.
            machine.plc.cycles(5);
            earlier.give();
            machine.plc.cycles(4);
            later.give();
            // Counts the checks in a row at which the command was obeyed; one miss sets it back to
            // 0. A slave that ramps at 50'000 units/s² through 1500 to a higher speed is inside
            // the band of 20 for 40 / 50'000 s, not even a millisecond, and does not get to 200.
            int cycles_obeyed = 0;
            const auto stays_obeyed = [&](const Command& command) {
                return (cycles_obeyed = command.obeyed() ? cycles_obeyed + 1 : 0) == 200;
            };
            // A slave that is coupled already takes no other coupling.
            const bool refused =
                earlier.couples && later.couples && machine.until([&] { return later.error() != 0; }, 300ms);
            // After a refusal the earlier coupling must still hold, so the roles are exchanged:
            // the slave has to go on obeying the first command as if the second had not come.
            EXPECT_TRUE(machine.until([&] { return stays_obeyed(refused ? earlier : later); }, 3s))
                << earlier.name << ", then " << later.name << " (error " << later.error()
                << "): the slave runs at " << machine.slave.speed();
            // The blocks go out of use before the slave is stopped. Otherwise they would still be
            // called while the next pair is prepared.
            machine.plc.end_program(program);
            machine.stop(machine.slave);
        }
    }
}

/// A halt in the slowest task, while all the readers of a page wait: one of them comes first.
TEST(CommandsOfOneAxis, AHaltDoesNotWaitForAWholeDisplay)
{
    SharedAxis machine;
    PollingDisplay display(machine.plc, machine.slave, 8, 4);
    machine.run_at(machine.slave, 1500);
    MC_Halt_typ halt{.Axis = machine.slave, .Deceleration = 100'000};
    const int program = machine.use(halt);
    for (int try_ = 0; try_ < 5; ++try_) {
        machine.run_at(machine.slave, 1500);
        // Waits 1, 38, 75, 112 and 149 cycles, so that the halt meets the polling of the eight
        // readers at different points.
        machine.plc.cycles(1 + 37 * try_);
        machine.raise(halt.Execute);
        // Braking from 1500 units/s at 100'000 units/s² takes 15 ms. Nearly all of the 250 ms is
        // therefore room for the halt to get its turn, and this limit is what the test is about.
        EXPECT_TRUE(machine.until([&] { return machine.slave.speed() == 0; }, 250ms));
        // The block must have finished before its `Execute` is raised for the next try.
        ASSERT_TRUE(machine.until([&] { return halt.Done; }, 1s));
    }
    machine.plc.end_program(program);
}

// Two readers in class 1 ask without pause. Beside them a parameter write, all the kinds of
// commands and a second display must get through from class 3, then from class 4.
TEST(CommandsOfOneAxis, AFastTaskThatPollsLeavesASlowerOneItsTurn)
{
    SharedAxis machine;
    PollingDisplay fast(machine.plc, machine.slave, 2, 1);
    for (const int task_class : {3, 4}) {
        SCOPED_TRACE(testing::Message() << "class " << task_class);
        MC_WriteParameter_typ write{
            .Axis = machine.slave, .ParameterNumber = plcopen_parameter::sw_limit_pos, .Value = 1e8F};
        PollingDisplay slow(machine.plc, machine.slave, 2, task_class);
        // The writer runs alone with the two displays, and is removed before the commands come, so
        // that a failure can be put down to one of them.
        const int writer = machine.use(write, task_class);
        write.Execute = true;
        EXPECT_TRUE(machine.until([&] { return write.Done; }, 2s)) << "error " << write.ErrorID;
        machine.plc.end_program(writer);
        // All the blocks are made at once here. The absolute move is first in the list, so its
        // target is still 300 units away when it starts. The vector lives as long as the loop, and
        // so do the commands in it.
        for (const Command& command : machine.commands()) {
            const int program = machine.plc.program(task_class, command.call);
            // Counted in cycles of the slower class. Class 1 cycles might pass without the block
            // having been called with its start input FALSE.
            machine.plc.cycles(2, task_class);
            command.give();
            // Being obeyed once is enough here. The question is whether the command gets through
            // at all, not whether it is kept.
            EXPECT_TRUE(machine.until(command.obeyed, 4s)) << command.name;
            machine.plc.end_program(program);
            machine.stop(machine.slave);
        }
        machine.plc.cycles(2000);
        // The counters have run since this display was made, through the write and all the
        // commands. Each of its readers has to have had more than five answers; one that starved
        // shows up here even if the other was served.
        for (const int count : slow.answers)
            EXPECT_GT(count, 5);
    }
}

/// The manager takes a download between two lists. A slow task always comes in the same moment of a fast task's polling.
TEST(CommandsOfOneAxis, AFastTaskThatPollsLeavesADownloadItsTurn)
{
    SharedAxis machine({.master = MasterOn::other_drive});
    // The download gets a pointer into this profile, so it has to outlive the block.
    const CamProfile_typ cam = line_cam(1000, 500);
    for (const int readers : {1, 2, 3, 4}) {
        // Goes to index 2 and leaves table 1, the cam that the machine was set up with, as it is.
        MC_KQ_DownloadCamProfileData_typ download{
            .Axis = machine.slave, .DataAddress = &cam.head, .Index = 2, .Periodic = true};
        const int program = machine.use(download, 3);
        for (int moment = 0; moment < 10; ++moment) {
            // The first wait lines the test up with a cycle of class 3, the second shifts it by 0
            // to 9 cycles of the fast task. The display begins at that point, so each of the ten
            // rounds gives the polling another phase against the slow task.
            machine.plc.cycles(1, 3);
            machine.plc.cycles(moment);
            // Made anew in every round. A display that went on from the last round would keep its
            // old phase, and `moment` would mean nothing.
            const PollingDisplay fast(machine.plc, machine.slave, readers, 1);
            download.Execute = true;
            EXPECT_TRUE(machine.until([&] { return download.Done; }, 1s))
                << readers << " readers, moment " << moment;
            download.Execute = false;
            // The block in class 3 needs calls with `Execute` FALSE, or it would see no new edge
            // in the next round.
            machine.plc.cycles(2, 3);
        }
        machine.plc.end_program(program);
    }
}

// A block starts a movement and is then called no more, after 2 to 6 calls. Switching the axis off
// and on must wipe out what it had begun: the axis comes back to standstill and stays there,
// though the start input of the block is still TRUE.
TEST(CommandsOfOneAxis, AnAxisThatWasSwitchedOffBelongsToNoForgottenBlock)
{
    SharedAxis machine({.master = MasterOn::other_drive});
    for (int calls = 2; calls <= 6; ++calls) {
        // Entry 2 is the `MC_MoveVelocity_typ`, a movement without an end. If it did start, the
        // axis would still be moving at the check. The copy keeps the block alive though the
        // vector is a temporary.
        const Command abandoned = machine.commands()[2];
        // One call before `give()`, so that the block has seen its input FALSE.
        machine.plc.in_cycle(1, abandoned.call);
        abandoned.give();
        for (int call = 0; call < calls; ++call)
            machine.plc.in_cycle(1, abandoned.call);
        machine.plc.cycles(20);
        machine.slave.power.Enable = false;
        ASSERT_TRUE(machine.until([&] { return !machine.slave.power.Status; }));
        machine.slave.power.Enable = true;
        ASSERT_TRUE(machine.until([&] { return machine.slave.power.Status; }));
        // A start that was only delayed has time to show itself before the state is looked at.
        machine.plc.cycles(1500);
        EXPECT_EQ(machine.slave.axis->plcopen_state, plcopen_state::standstill)
            << "left after " << calls << " calls";
        machine.plc.cycles(5000); // until the lock of the forgotten block is lost
    }
}

/// The block is in a slow task class: it sees neither the error nor that somebody has acknowledged it.
TEST(CommandsOfOneAxis, ACommandDoesNotBeginBehindAnErrorThatItHasNotSeen)
{
    SharedAxis machine;
    const size_t kinds = machine.commands().size();
    for (size_t kind = 0; kind < kinds; ++kind) {
        // With 1, 3, 5 and 7 calls the block is caught at different stages of its start.
        for (int calls = 1; calls <= 7; calls += 2) {
            const Command command = machine.commands()[kind];
            SCOPED_TRACE(testing::Message() << command.name << " is called " << calls << " times before");
            machine.plc.in_cycle(1, command.call);
            command.give();
            for (int call = 0; call < calls; ++call)
                machine.plc.in_cycle(1, command.call);
            // Puts the axis into an error that stops it, while the block is not being called. The
            // reset below acknowledges it, so that the axis looks healthy again when the block
            // returns.
            MC_KQ_CommandError_typ error = {.Axis = machine.slave, .Command = error_command::stop};
            execute_to_result(machine.plc, error);
            machine.pulse(machine.slave.reset.Execute);
            // The slave has to stand before the block returns, or a rest of the old movement could
            // be taken for a new start.
            ASSERT_TRUE(machine.until([&] { return !machine.slave.reset.Busy && machine.runs_at(0); }));

            // The start input has stayed TRUE since `give()`. The block may go on from the step
            // where it was left, and that is what must not lead to a movement.
            const int program = machine.plc.program(1, command.call);
            machine.plc.cycles(60);
            EXPECT_EQ(machine.slave.axis->plcopen_state, plcopen_state::standstill)
                << "in state " << command.state();
            machine.plc.end_program(program);
            machine.stop(machine.slave);
        }
    }
}

/// The axis gets its parameters for some time after its drive has come back. Then the block in the fastest task class is served
/// first, whenever its command came.
TEST(CommandsOfOneAxis, TheLaterOfTwoHasAnAxisThatHasJustComeBack)
{
    SharedAxis machine;
    for (const bool run_comes_first : {true, false}) {
        SCOPED_TRACE(run_comes_first);
        machine.interrupt_slave_drive();
        // The commands go to the axis of the master here; the slave plays no part beyond its
        // reset.
        DRX40AXIS_typ& axis = *machine.master.axis;
        for (MachineAxis* each :
             {&machine.slave, &machine.master}) // the library waits for an axis without errors
            machine.pulse(each->reset.Execute);
        // Without this wait the first command could meet an axis that is still in its error state.
        ASSERT_TRUE(machine.until([&] { return axis.plcopen_state == plcopen_state::standstill; }));

        // Runs in class 1, the move below in class 2. If the order of service decided, `run` would
        // come out the same way in both rounds. So the test gives the commands in either order.
        MC_MoveVelocity_typ run{
            .Axis = &axis, .Velocity = 300, .Acceleration = 50'000, .Deceleration = 50'000};
        MC_MoveAdditive_typ move{
            .Axis = &axis, .Distance = 100, .Velocity = 500, .Acceleration = 50'000, .Deceleration = 50'000};
        const int programs[] = {machine.plc.program(1, [&] { machine.plc.call(run); }),
                                machine.plc.program(2, [&] { machine.plc.call(move); })};
        (run_comes_first ? run.Execute : move.Execute) = true;
        machine.plc.cycles(10);
        // The first command must be under way, but not necessarily finished, before the second
        // comes.
        EXPECT_TRUE(run.Busy || move.Busy);
        // The input that is TRUE already gets no edge from this. Just the other block sees a new
        // command.
        run.Execute = move.Execute = true;
        machine.plc.cycles(1000);
        // If the run came first, the move has replaced it, has covered its 100 units and stands.
        // If the move came first, the run replaced it and goes on at 300.
        EXPECT_EQ(machine.master.speed(), run_comes_first ? 0 : 300);
        EXPECT_TRUE(run_comes_first ? run.CommandAborted && move.Done : run.InVelocity && move.CommandAborted)
            << "errors " << run.ErrorID << " and " << move.ErrorID;
        for (const int program : programs)
            machine.plc.end_program(program);
        machine.stop(machine.master);
    }
}

/// They are enabled, but nobody has started them.
TEST(CommandsOfOneAxis, BlocksThatOnlyWaitForTheDriveDoNotMixUpTheCommandsOfOthers)
{
    SharedAxis machine;
    DRX40AXIS_typ& axis = *machine.master.axis;
    // The waiting block is taken by value, so each call works with a fresh one. It is enabled but
    // its start input stays FALSE: it takes part in every cycle without wanting the axis.
    const auto command_beside = [&](auto waiting) {
        SCOPED_TRACE(waiting.exported_name);
        machine.interrupt_slave_drive();
        for (MachineAxis* each : {&machine.slave, &machine.master})
            machine.pulse(each->reset.Execute);
        ASSERT_TRUE(machine.until([&] { return axis.plcopen_state == plcopen_state::standstill; }));

        waiting.Slave = &axis;
        waiting.Enable = true;
        // `Execute` is set from the beginning, so this command is given while the axis is still
        // getting its parameters.
        MC_MoveVelocity_typ run{
            .Axis = &axis, .Velocity = 300, .Acceleration = 50'000, .Deceleration = 50'000, .Execute = true};
        MC_MoveAdditive_typ move{
            .Axis = &axis, .Distance = 100, .Velocity = 500, .Acceleration = 50'000, .Deceleration = 50'000};
        // The waiting block comes last in each cycle, behind both commands. It has the chance to
        // disturb what they have just entered.
        const int program = machine.plc.program(1, [&] {
            machine.plc.call(run);
            machine.plc.call(move);
            machine.plc.call(waiting);
        });
        machine.plc.cycles(50);
        EXPECT_TRUE(run.Busy);
        move.Execute = true;
        machine.plc.cycles(1000);
        // The later command wins as it would without the third block: the run is aborted, and the
        // move arrives.
        EXPECT_TRUE(run.CommandAborted && move.Done) << "errors " << run.ErrorID << " and " << move.ErrorID;
        machine.plc.end_program(program);
        machine.stop(machine.master);
    };
    command_beside(MC_KQ_AutCommand_typ{});
    command_beside(MC_KQ_AutControl_typ{});
    // The roles are exchanged. The commanded axis is that of the master, so the slave has to serve
    // as its master here.
    command_beside(MC_KQ_CamIn_typ{.Master = machine.slave, .CamTableID = 1});
}

/// Their `Enable` does not start them, and their buttons are pressed at any moment.
class ButtonsOfTheAutomat : public SharedAxis
{
public:
    // Hands a fresh block of each of the three types to `check`, with references to its start
    // button and to the output that shows that it is ready. The test bodies need not know that
    // these members have different names.
    template <class Check>
    void for_each_block(Check check)
    {
        // The block is a copy that lives until `check` returns. The references point into it, so a
        // program that calls it must be ended inside `check`.
        const auto named = [&](auto block, auto button, auto ready) {
            SCOPED_TRACE(block.exported_name);
            block.Slave = slave;
            check(block, block.*button, block.*ready);
        };
        named(MC_KQ_AutCommand_typ{}, &MC_KQ_AutCommand_typ::Start, &MC_KQ_AutCommand_typ::Valid);
        named(MC_KQ_AutControl_typ{}, &MC_KQ_AutControl_typ::Start, &MC_KQ_AutControl_typ::Valid);
        // This type needs its master and its factors in the block itself, with the cam from table
        // 1. Its button is `StartCoupling`, and `Active` takes the place of `Valid`.
        named(MC_KQ_CamIn_typ{.Master = master,
                              .CamTableID = 1,
                              .MasterFactor = 1,
                              .SlaveFactor = 1,
                              .LeadInMasterFactor = 1,
                              .LeadOutMasterFactor = 1,
                              .MaxMasterSpeed = 2000},
              &MC_KQ_CamIn_typ::StartCoupling, &MC_KQ_CamIn_typ::Active);
    }
    // Asks the axis and not the block, so that a coupling that the block does not report is found
    // as well.
    bool is_coupled() { return state_of(slave) == plcopen_state::synchronized_motion; }
};

// The button stays TRUE from the first start to the end. When the block is enabled again and the
// slave is stopped at once, the level of the button must not count as a new start.
TEST(CommandsOfOneAxis, AButtonThatIsStillHeldDoesNotStartTheAutomatBehindAStop)
{
    ButtonsOfTheAutomat machine;
    machine.for_each_block([&](auto& block, bool& button, bool& ready) {
        // In class 4 there is time between two calls of the block, and the stop below fits in
        // between.
        const int program = machine.use(block, 4);
        button = block.Enable = true;
        // A coupling is really made once. Otherwise the check at the end would also pass for a
        // block that cannot couple at all.
        ASSERT_TRUE(machine.until([&] { return ready && machine.is_coupled(); }, 5s)) << block.ErrorID;
        block.Enable = false;
        ASSERT_TRUE(machine.until([&] { return !block.Busy && !machine.is_coupled(); }, 5s));

        block.Enable = true;
        // `Busy` shows that the block has taken the new `Enable`. A stop before that would test
        // nothing but an idle block.
        ASSERT_TRUE(machine.until([&] { return block.Busy; }));
        machine.stop(machine.slave); // before the next call
        machine.plc.run(2s);
        EXPECT_FALSE(machine.is_coupled());
        // Both inputs go back, and the block gets a second to see that, before its program ends.
        button = block.Enable = false;
        machine.plc.run(1s);
        machine.plc.end_program(program);
    });
}

/// The first start waits for a long record of somebody else.
TEST(CommandsOfOneAxis, AButtonThatIsPressedAgainBehindAStopStartsTheAutomat)
{
    ButtonsOfTheAutomat machine;
    // The record holds a pointer to this data, so it must outlive the record.
    CamAutData_typ data = {.Common = {.Master = machine.master, .MaxMasterSpeed = 2000}};
    // Leaves state 0 as it is, and gives all the others the straight cam at a factor of 1.
    for (CamAutState_typ& state : std::span(data.State).subspan(1))
        state = {.CamDataIndex = cam_index::line, .MasterFactor = 1, .SlaveFactor = 1};
    const auto check = [&](auto& block, bool& button, bool& ready) {
        if constexpr (requires { block.StartCoupling; })
            return; // its program is gone behind that record
        // The same course twice: without a second press the slave must stay uncoupled, with it the
        // slave must couple. The first half shows that the stop cancels the waiting start, the
        // second that it does not cancel a later one.
        for (const bool again : {false, true}) {
            SCOPED_TRACE(again);
            MC_KQ_InitAutData_typ record{.Slave = machine.slave,
                                         .StateSelect = automat_select::all,
                                         .EventSelect = automat_select::all,
                                         .Force = 1,
                                         .AutData = &data};
            // The record is called before the block, so it is ahead of the start in each cycle.
            const int program = machine.plc.program(1, [&] {
                machine.plc.call(record);
                machine.plc.call(block);
            });
            block.Enable = true;
            ASSERT_TRUE(machine.until([&] { return ready; })) << block.ErrorID;
            record.Execute = true;
            // Three cycles let the record get under way, so that the press that follows finds it
            // in the way.
            machine.plc.cycles(3);
            machine.pulse(button);
            machine.stop(machine.slave);
            if (again)
                machine.pulse(button);
            // If the record had finished by now, the first start need not have waited for
            // anything, and the result below would prove nothing.
            EXPECT_TRUE(record.Busy);
            ASSERT_TRUE(machine.until([&] { return record.Done; })) << record.ErrorID;
            machine.plc.cycles(100);
            EXPECT_EQ(machine.is_coupled(), again) << block.ErrorID;
            // The block is used again in the next round and must have shut down first; the record
            // is made anew.
            block.Enable = false;
            machine.plc.cycles(200);
            machine.plc.end_program(program);
        }
    };
    machine.for_each_block(check);
}

/// Its block is in a slow task class, and has not seen yet that the drive has carried it out.
TEST(CommandsOfOneAxis, AMoveDoesNotTakeTheArrivalOfALaterOneForItsOwn)
{
    SharedAxis machine;
    // An additive move counts from the target of the move before it. With `way` 85 the distance is
    // -915, so the slave is to arrive 1000 - 915 = 85 units from the start. The sixteen values
    // shift the arrival of the later move a little each time, against the calls of its block.
    for (int way = 85; way <= 100; ++way) {
        SCOPED_TRACE(way);
        MC_MoveAbsolute_typ move{.Axis = machine.slave,
                                 .Position = static_cast<float>(machine.slave.position() + 1000),
                                 .Velocity = 300,
                                 .Acceleration = 50'000,
                                 .Deceleration = 50'000,
                                 .Execute = true};
        MC_MoveAdditive_typ later{.Axis = machine.slave,
                                  .Distance = static_cast<float>(way - 1000),
                                  .Velocity = 300,
                                  .Acceleration = 50'000,
                                  .Deceleration = 50'000};
        // The first move is called in class 1 and the later one in class 3. The fast block can
        // therefore see an arrival before the block that it belongs to does.
        const int programs[] = {machine.plc.program(1, [&] { machine.plc.call(move); }),
                                machine.plc.program(3, [&] { machine.plc.call(later); })};
        machine.plc.cycles(300);
        later.Execute = true;
        // Waits for either outcome, so that a wrong `Done` is reported as such and not as a
        // timeout.
        EXPECT_TRUE(machine.until([&] { return move.Done || move.CommandAborted; }, 3s));
        // The slave has turned back long before `Position`. A `Done` here would be the arrival of
        // the other move.
        EXPECT_TRUE(move.CommandAborted)
            << move.ErrorID << " at " << machine.slave.position() << " of " << move.Position;
        EXPECT_TRUE(machine.until([&] { return later.Done; }, 3s));
        for (const int program : programs)
            machine.plc.end_program(program);
    }
}

/// A speed that follows a potentiometer: every second call is a new command.
TEST(CommandsOfOneAxis, ACommandInEveryCycleLeavesTheOthersTheirTurn)
{
    SharedAxis machine;
    MC_MoveVelocity_typ run{.Axis = machine.slave, .Acceleration = 50'000, .Deceleration = 50'000};
    MC_MoveAdditive_typ move{.Axis = machine.slave,
                             .Distance = 100,
                             .Velocity = 1000,
                             .Acceleration = 50'000,
                             .Deceleration = 50'000};
    PollingDisplay slow(machine.plc, machine.slave, 2, 3);
    int commanded = 0;
    const int program = machine.plc.program(1, [&] {
        // Gives 1001, 1002 and so on up to 1499, then 1000 again. Two commands in a row have
        // different speeds, so none of them repeats the one before.
        run.Velocity = static_cast<float>(1000 + ++commanded % 500);
        // Turns over in each call, which makes a rising edge in every second one.
        run.Execute = !run.Execute;
        machine.plc.call(run);
    });
    const int mover = machine.use(move, 3);
    machine.plc.cycles(100);
    move.Execute = true;
    int aborts = 0;
    // The move can hardly finish, since the next edge of the run takes the axis away again. That
    // it is aborted shows that it had its turn. The sum keeps the output of all the checks, as it
    // may go away again.
    EXPECT_TRUE(machine.until([&] { return (aborts += move.CommandAborted) != 0; }, 1s)) << "never sent";
    machine.plc.cycles(1000);
    // The slow readers must have had more than ten answers each, in spite of the stream of
    // commands.
    for (const int count : slow.answers)
        EXPECT_GT(count, 10);
    // After the move the run has the axis again. Its lowest speed is 1000, so 900 leaves room for
    // the ramps.
    EXPECT_GE(machine.slave.speed(), 900);
    machine.plc.end_program(program);
    machine.plc.end_program(mover);
}

/// A step sequence jumps to its stop step, and calls the block of the last step no more.
TEST(CommandsOfOneAxis, ABlockThatIsLeftInTheMiddleOfItsStartBarsNobody)
{
    SharedAxis machine({.master = MasterOn::other_drive});
    const size_t kinds = machine.commands().size();
    // Takes every second kind as the one that is left: the absolute move, the velocity move, the
    // jog and `MC_KQ_GearIn_typ`. This halves the number of rounds.
    for (size_t left = 0; left < kinds; left += 2) {
        for (int calls = 1; calls <= 11; ++calls) {
            const Command abandoned = machine.commands()[left];
            // The next command changes with the number of calls. With `left` 6 and 3 calls it is 9
            // % 8 = 1, the additive move. With 8 calls it is the same kind again, but another
            // instance.
            const Command next = machine.commands()[(left + static_cast<size_t>(calls)) % kinds];
            SCOPED_TRACE(testing::Message()
                         << abandoned.name << " is left after " << calls << " calls, then " << next.name);
            const PollingDisplay display(machine.plc, machine.slave, 1, 3);
            machine.plc.in_cycle(1, abandoned.call);
            abandoned.give();
            for (int call = 0; call < calls; ++call)
                machine.plc.in_cycle(1, abandoned.call);

            // The next block runs before it is told to start, but the left one is called no more.
            // Whatever that one still holds has to be given up without its help.
            const int program = machine.plc.program(1, next.call);
            if (abandoned.couples && next.couples) // a coupled slave takes no other coupling
                machine.stop(machine.slave);
            next.give();
            // The limit is long on purpose: the test asks that the axis becomes free at some time,
            // not that this is quick.
            EXPECT_TRUE(machine.until(next.obeyed, 20s))
                << "error " << next.error() << " in state " << next.state() << ", the slave runs at "
                << machine.slave.speed();
            machine.plc.end_program(program);
            machine.stop(machine.slave);

            // The old command comes back, and does not start any more.
            const int returned = machine.plc.program(1, abandoned.call);
            // The start input of the old block is still TRUE. It has lost its place, and a return
            // with the old level must not move the slave.
            machine.plc.cycles(100);
            EXPECT_TRUE(machine.runs_at(0)) << "the old command starts";
            machine.plc.end_program(returned);
            machine.stop(machine.slave);
        }
    }
}

/// The drive has taken the command, though nobody has seen that: the block before it does not go on as if it had the axis.
TEST(CommandsOfOneAxis, TheCommandOfAForgottenBlockCountsAllTheSame)
{
    // Differs from the speed of every command in the list. A slave at 700 is still in the hands of
    // `slave.run`.
    constexpr float own_speed = 700;
    SharedAxis machine;
    const size_t kinds = machine.commands().size();
    for (size_t kind = 0; kind < kinds; ++kind) {
        for (int calls = 1; calls <= 7; calls += 2) {
            machine.run_at(machine.slave, own_speed);
            const Command forgotten = machine.commands()[kind];
            SCOPED_TRACE(testing::Message() << forgotten.name << " is left after " << calls << " calls");
            machine.plc.in_cycle(1, forgotten.call);
            forgotten.give();
            for (int call = 0; call < calls; ++call)
                machine.plc.in_cycle(1, forgotten.call);
            // Long enough for a command that is already with the drive to take effect, while its
            // block is not called.
            machine.plc.cycles(1100);
            // Two outcomes are allowed. Either the forgotten command did not reach the drive, and
            // the run goes on at 700, or it did, and the run must report that it was aborted. A
            // run that lost its speed without a word fails, and so does one that reports a loss it
            // did not have.
            EXPECT_EQ(machine.slave.run.CommandAborted, !machine.runs_at(own_speed))
                << "the slave runs at " << machine.slave.speed();
            // A slave that moves must not claim to stand still, even though the block that moves
            // it is not there to say so.
            EXPECT_TRUE(machine.runs_at(0) || machine.state_of(machine.slave) != plcopen_state::standstill);
            machine.stop(machine.slave);
            // The old block is called for 20 cycles and then dropped for good, and the slave is
            // stopped once more, so that the next round begins from rest.
            const int returned = machine.plc.program(1, forgotten.call);
            machine.plc.cycles(20);
            machine.plc.end_program(returned);
            machine.stop(machine.slave);
        }
    }
}

/// The second edge waits until the slave is in gear.
TEST(CommandsOfOneAxis, AHaltStopsTheSlaveThoughItsGearWasJustCommandedAgain)
{
    SharedAxis machine;
    // The gaps make 30 combinations. With 3 and 5 the gear is commanded in cycle 0, released in 3,
    // commanded again with the new ratio in 4, and the halt comes in 9. The second command may
    // still be waiting at that moment, and must not be carried out behind the halt.
    for (const int first_gap : {1, 3, 5, 9, 12, 20}) {
        for (const int second_gap : {1, 3, 5, 12, 16}) {
            MC_GearIn_typ gear{
                .Master = machine.master, .Slave = machine.slave, .RatioNumerator = 2, .RatioDenominator = 1};
            MC_Halt_typ halt{.Axis = machine.slave, .Deceleration = 50'000};
            const int program = machine.plc.program(1, [&] {
                machine.plc.call(gear);
                machine.plc.call(halt);
            });
            gear.Execute = true;
            machine.plc.cycles(first_gap);
            gear.Execute = false;
            // One call with `Execute` FALSE is needed, or the second command has no edge.
            machine.plc.cycles(1);
            gear.RatioNumerator = 3;
            gear.Execute = true;
            machine.plc.cycles(second_gap);
            halt.Execute = true;
            machine.plc.cycles(400);
            // A slave at 2000 would show that the first gear won, one at 3000 that the second did.
            EXPECT_TRUE(machine.runs_at(0)) << "edges after " << first_gap << " and " << second_gap
                                            << " cycles, the slave runs at " << machine.slave.speed();
            machine.plc.end_program(program);
            machine.stop(machine.slave);
        }
    }
}

/// The slave is coupled by the first instance. Then both change the coupling, in either order.
TEST(CommandsOfOneAxis, TheLaterOfTwoInstancesChangesACoupling)
{
    SharedAxis machine;
    // The instances are copies that serve all the rounds. The speeds that are passed in say who
    // holds the slave in the end.
    const auto expect_order = [&](auto first, auto second, float first_speed, float second_speed) {
        for (const bool first_is_later : {false, true}) {
            // The two changes are 1, 4, 7 and so on up to 25 cycles apart, from nearly at once to
            // one well behind the other.
            for (int distance = 1; distance <= 25; distance += 3) {
                SCOPED_TRACE(testing::Message()
                             << first.exported_name << ", " << distance << " cycles, "
                             << (first_is_later ? "first" : "second") << " instance later");
                const int program = machine.plc.program(1, [&] {
                    machine.plc.call(first);
                    machine.plc.call(second);
                });
                machine.raise(first.Execute);
                // The slave has to be coupled by the first instance before anything is changed.
                // The expected result is a change of a coupling, not a new one.
                ASSERT_TRUE(machine.until([&] { return machine.runs_at(first_speed); }, 3s)) << first.ErrorID;
                machine.plc.cycles(50);
                // One cycle with `Execute` FALSE gives the first instance an edge of its own for
                // its second command.
                first.Execute = false;
                machine.plc.cycles(1);

                // References, not copies: the program calls `first` and `second`, and the inputs
                // have to be set in those.
                auto& later = first_is_later ? first : second;
                auto& earlier = first_is_later ? second : first;
                earlier.Execute = true;
                machine.plc.cycles(distance);
                later.Execute = true;
                machine.plc.cycles(2500);
                EXPECT_TRUE(machine.runs_at(first_is_later ? first_speed : second_speed))
                    << "the slave runs at " << machine.slave.speed();
                // The earlier one must report the loss, even if its change was overtaken before it
                // took effect.
                EXPECT_TRUE(earlier.CommandAborted) << earlier.ErrorID;
                EXPECT_FALSE(later.CommandAborted || later.Error) << later.ErrorID;
                // Both instances are used again, so they need calls with `Execute` FALSE before
                // their program ends.
                first.Execute = second.Execute = false;
                machine.plc.cycles(2);
                machine.plc.end_program(program);
                machine.stop(machine.slave);
            }
        }
    };
    const auto gear = [&](int16_t ratio) {
        return MC_GearIn_typ{
            .Master = machine.master, .Slave = machine.slave, .RatioNumerator = ratio, .RatioDenominator = 1};
    };
    // The master runs at 1000, so the ratios 2 and 3 give 2000 and 3000.
    expect_order(gear(2), gear(3), 2000, 3000);
    const auto cam = [&](float scaling) {
        return MC_CamIn_typ{.Master = machine.master,
                            .Slave = machine.slave,
                            .MasterScaling = 1,
                            .SlaveScaling = scaling,
                            .CamTableID = 1};
    };
    // The cam gives 500 at this master speed, and a slave scaling of 3 makes that 1500.
    expect_order(cam(1), cam(3), 500, 1500);
}

/// The second edge waits for the drive's answer to the first. A halt that comes meanwhile is later all the same.
TEST(CommandsOfOneAxis, AHaltStopsTheAxisThoughTheMovementWasJustCommandedAgain)
{
    SharedAxis machine;
    // Twelve rounds with gaps of a few cycles, where the drive may not have answered the first
    // command when the others come.
    for (int second = 1; second <= 3; ++second) {
        for (int third = 1; third <= 4; ++third) {
            SCOPED_TRACE(testing::Message() << second << " and " << third << " cycles");
            MC_MoveVelocity_typ run{
                .Axis = machine.slave, .Velocity = 1000, .Acceleration = 50'000, .Deceleration = 50'000};
            MC_Halt_typ halt{.Axis = machine.slave, .Deceleration = 50'000};
            const int program = machine.plc.program(1, [&] {
                machine.plc.call(run);
                machine.plc.call(halt);
            });
            run.Execute = true;
            machine.plc.cycles(second);
            run.Execute = false;
            machine.plc.cycles(1);
            run.Velocity = 1500;
            run.Execute = true;
            machine.plc.cycles(third);
            halt.Execute = true;
            EXPECT_TRUE(machine.until([&] { return halt.Done; }, 1s));
            // `Done` is not the end of the test. A second run command that was put off could still
            // start behind the halt, and gets 100 cycles to do so.
            machine.plc.cycles(100);
            EXPECT_TRUE(machine.runs_at(0)) << "at " << machine.slave.speed();
            machine.plc.end_program(program);
            machine.stop(machine.slave);
        }
    }
}

/// `Enable` comes back while the axis still ramps down, and a move comes before or behind that.
TEST(CommandsOfOneAxis, AnEnableThatComesBackHasItsPlaceAmongTheCommandsOfOthers)
{
    constexpr float ramp = 20'000; // 50 ms from 1000 units/s
    // Pairs of cycles in which `Enable` comes back and in which the move is commanded. In the
    // first four `Enable` is earlier, in the others the move is. The two are never equal, as then
    // neither would be later.
    constexpr std::pair<int, int> enabled_and_moved[] = {{2, 3}, {2, 6}, {2, 14}, {2, 30}, {3, 2}, {4, 2},
                                                         {6, 2}, {8, 2}, {10, 2}, {14, 2}, {30, 2}};
    SharedAxis machine;
    // Empty during the first pass and filled for the second. It has to be declared before the
    // function below, which mentions it in its messages.
    std::optional<PollingDisplay> display;
    const auto expect_order = [&](auto block, float speed) {
        for (const auto& [enabled, moved] : enabled_and_moved) {
            SCOPED_TRACE(testing::Message() << block.exported_name << ", enabled in cycle " << enabled
                                            << ", moved in " << moved << (display ? ", displayed" : ""));
            MC_MoveVelocity_typ move{
                .Axis = machine.slave, .Velocity = 300, .Acceleration = ramp, .Deceleration = ramp};
            const int program = machine.plc.program(1, [&] {
                machine.plc.call(block);
                machine.plc.call(move);
            });
            block.Enable = true;
            EXPECT_TRUE(machine.until([&] { return machine.runs_at(speed); }, 1s));
            // `Enable` drops in cycle 0 and returns in cycle `enabled`. With {2, 6} it is FALSE
            // for two cycles, and the move comes four cycles after its return: the slave must end
            // at 300. With {6, 2} the move comes first and the block takes the slave back to its
            // own speed.
            for (int cycle = 0; cycle < 400; ++cycle) {
                block.Enable = cycle >= enabled;
                move.Execute = cycle >= moved;
                machine.plc.cycles(1);
            }
            EXPECT_TRUE(machine.runs_at(enabled > moved ? speed : 300)) << "at " << machine.slave.speed();
            // Losing the axis is reported when the move was the later one. When the move came
            // before the new `Enable`, the block must end without `CommandAborted`.
            EXPECT_EQ(block.CommandAborted, enabled < moved) << block.ErrorID;
            // The same block serves the next pair, and has to be idle by then.
            block.Enable = false;
            machine.plc.cycles(2);
            EXPECT_TRUE(machine.until([&] { return !block.Busy; }, 1s));
            machine.plc.end_program(program);
            machine.stop(machine.slave);
        }
    };
// The inputs that the two blocks share. Designated initializers must keep the order of the
// members, so further inputs go behind these.
#define AXIS_AND_RAMPS .Axis = machine.slave, .Velocity = 1000, .Acceleration = ramp, .Deceleration = ramp
    for (const bool displayed : {false, true}) {
        // From here on two readers in class 3 compete with the commands as well. The display stays
        // until the end of the test.
        if (displayed)
            display.emplace(machine.plc, machine.slave, 2, 3);
        expect_order(MC_KQ_MoveCyclicVelocity_typ{AXIS_AND_RAMPS}, 1000);
        expect_order(MC_KQ_JogVelocity_typ{AXIS_AND_RAMPS, .JogPositive = true}, 1000);
        expect_order(MC_KQ_GearIn_typ{.Master = machine.master,
                                      .Slave = machine.slave,
                                      .RatioNumerator = 2,
                                      .RatioDenominator = 1,
                                      .Acceleration = ramp,
                                      .Deceleration = ramp},
                     2000);
    }
#undef AXIS_AND_RAMPS
}

/// The speed follows a potentiometer: the jog has a new list in nearly every cycle.
TEST(CommandsOfOneAxis, AJogThatChangesItsSpeedAllTheTimeIsHalted)
{
    SharedAxis machine;
    // Twelve moments, one cycle apart, because the halt may meet any stage of the jog's change of
    // lists.
    for (int moment = 0; moment < 12; ++moment) {
        MC_KQ_JogVelocity_typ jog{.Axis = machine.slave,
                                  .Velocity = 500,
                                  .Acceleration = 50'000,
                                  .Deceleration = 50'000,
                                  .Enable = true,
                                  .JogPositive = true};
        MC_Halt_typ halt{.Axis = machine.slave, .Deceleration = 50'000};
        const int program = machine.plc.program(1, [&] {
            // The change comes before the call, so the jog sees a new speed each time, also after
            // the halt was commanded.
            ++jog.Velocity;
            machine.plc.call(jog);
            machine.plc.call(halt);
        });
        machine.plc.cycles(60 + moment);
        halt.Execute = true;
        machine.plc.cycles(200);
        // All three belong together: the slave stands, the halt knows that it is done, and the jog
        // knows that it has lost the axis. A jog that did not would go on sending its new speeds.
        EXPECT_TRUE(machine.runs_at(0) && halt.Done && jog.CommandAborted) << "moment " << moment;
        machine.plc.end_program(program);
        machine.stop(machine.slave);
    }
}

/// The gear is prepared for some cycles before its list takes the slave. No change of the jog comes in between.
TEST(CommandsOfOneAxis, AJogThatChangesItsSpeedAllTheTimeLeavesTheSlaveToAGear)
{
    SharedAxis machine;
    MC_KQ_JogVelocity_typ jog{.Axis = machine.slave,
                              .Velocity = 500,
                              .Acceleration = 50'000,
                              .Deceleration = 50'000,
                              .Enable = true,
                              .JogPositive = true};
    MC_GearIn_typ gear{
        .Master = machine.master, .Slave = machine.slave, .RatioNumerator = 3, .RatioDenominator = 1};
    // The jog is called ahead of the gear, and has a new speed in each cycle while the gear is
    // being prepared.
    const int program = machine.plc.program(1, [&] {
        ++jog.Velocity;
        machine.plc.call(jog);
        machine.plc.call(gear);
    });
    machine.plc.cycles(60);
    gear.Execute = true;
    EXPECT_TRUE(machine.until([&] { return gear.InGear; }, 3s)) << gear.ErrorID;
    // The gear must hold the slave at 3 times 1000. The jog is still enabled with its button
    // pressed, so it has to know that the axis is no longer its own.
    EXPECT_TRUE(jog.CommandAborted && machine.runs_at(3000)) << "at " << machine.slave.speed();
    machine.plc.end_program(program);
}

/// A button that is pressed again while the axis still brakes is a new command, also when another one has come in between.
TEST(CommandsOfOneAxis, AButtonThatIsPressedAgainHasItsPlaceAmongTheCommandsOfOthers)
{
    constexpr float ramp = 20'000; // 50 ms from 1000 units/s
    SharedAxis machine;
    // Even cycles for the move and odd ones for the button, so the two do not fall together.
    for (const int moved : {2, 4, 6, 8, 12}) {
        for (const int pressed : {3, 5, 7, 9, 11}) {
            MC_KQ_JogVelocity_typ jog{.Axis = machine.slave,
                                      .Velocity = 1000,
                                      .Acceleration = ramp,
                                      .Deceleration = ramp,
                                      .Enable = true,
                                      .JogPositive = true};
            MC_MoveVelocity_typ move{
                .Axis = machine.slave, .Velocity = 300, .Acceleration = ramp, .Deceleration = ramp};
            const int program = machine.plc.program(1, [&] {
                machine.plc.call(jog);
                machine.plc.call(move);
            });
            EXPECT_TRUE(machine.until([&] { return machine.runs_at(1000); }, 1s));
            bool lost_before = false; // it then takes a new `Enable`
            for (int cycle = 0; cycle < 300; ++cycle) {
                // Looked at before the cycle is run, hence the state that the block showed when
                // the button was pressed. Losses after that do not count.
                lost_before |= cycle == pressed && jog.CommandAborted;
                jog.JogPositive = cycle >= pressed;
                move.Execute = cycle >= moved;
                machine.plc.cycles(1);
            }
            // With the button in cycle 5 and the move in 2, the jog is later and the slave must
            // run at 1000, unless the jog had already reported by then that it was aborted. With
            // the button in 3 and the move in 6 the move is later, and 300 is expected.
            const bool jogs = pressed > moved && !lost_before;
            EXPECT_TRUE(machine.runs_at(jogs ? 1000 : 300)) << "pressed in cycle " << pressed << ", moved in "
                                                            << moved << ", at " << machine.slave.speed();
            machine.plc.end_program(program);
            machine.stop(machine.slave);
        }
    }
}

/// Until its event, the slave goes on in the gear that it was taken from.
TEST(CommandsOfOneAxis, AGearTakesItsSlaveBackFromAnEventMove)
{
    SharedAxis machine;
    // `trigger` is the input that starts this kind of gear: `Execute` for one type, `Enable` for
    // the other.
    const auto take_back = [&](auto gear, auto trigger) {
        SCOPED_TRACE(gear.exported_name);
        // The test itself does nothing to bring the event about, so the move stays armed and its
        // own speed of 500 must not appear.
        MC_KQ_EventMoveVelocity_typ move{.Axis = machine.slave,
                                         .EventInput = {.SourceParID = parid::digital_inputs_status_trigger1},
                                         .Velocity = 500,
                                         .Acceleration = 50'000,
                                         .Deceleration = 50'000,
                                         .Mode = event_move_mode::once};
        const int program = machine.plc.program(1, [&] {
            machine.plc.call(gear);
            machine.plc.call(move);
        });
        machine.raise(gear.*trigger);
        EXPECT_TRUE(machine.until([&] { return gear.InGear; }, 3s)) << gear.ErrorID;
        machine.raise(move.Execute);
        // The move has taken the slave from the gear, though it does not move it yet. Both blocks
        // have to say so before the test goes on.
        EXPECT_TRUE(machine.until([&] { return move.Active && gear.CommandAborted; }, 3s)) << move.ErrorID;
        machine.plc.cycles(50);
        // Still 2 times 1000, even though the gear block has reported that it was aborted.
        EXPECT_TRUE(machine.runs_at(2000));
        machine.raise(gear.*trigger);
        EXPECT_TRUE(machine.until([&] { return gear.InGear; }, 3s)) << gear.ErrorID;
        // The speed is the same as before, so it proves little by itself. That the move is aborted
        // shows that the gear has the slave again.
        EXPECT_TRUE(move.CommandAborted && machine.runs_at(2000)) << "at " << machine.slave.speed();
        machine.plc.end_program(program);
        machine.stop(machine.slave);
    };
    take_back(
        MC_GearIn_typ{
            .Master = machine.master, .Slave = machine.slave, .RatioNumerator = 2, .RatioDenominator = 1},
        &MC_GearIn_typ::Execute);
    take_back(
        MC_KQ_GearIn_typ{
            .Master = machine.master, .Slave = machine.slave, .RatioNumerator = 2, .RatioDenominator = 1},
        &MC_KQ_GearIn_typ::Enable);
}

/// A step sequence leaves the block while that waits for its turn, and comes back to it with `Execute` FALSE.
TEST(CommandsOfOneAxis, AnEventMoveThatWasLeftIsNotArmedBehindALaterHalt)
{
    SharedAxis machine;
    const PollingDisplay display(machine.plc, machine.slave, 2, 4);
    // The block is left after 1 to 4 calls, in which the two readers may still keep it waiting for
    // its turn.
    for (int calls = 1; calls <= 4; ++calls) {
        // `Execute` is TRUE from the first call on, so there is no idle call before the start as
        // in the other tests.
        MC_KQ_EventMoveVelocity_typ move{
            .Axis = machine.slave,
            .EventInput = {.SourceParID = parid::position_controller_actual_position},
            .Velocity = 500,
            .Acceleration = 50'000,
            .Deceleration = 50'000,
            .Mode = event_move_mode::once,
            .Execute = true};
        for (int call = 0; call < calls; ++call)
            machine.plc.in_cycle(1, [&] { machine.plc.call(move); });
        MC_Halt_typ halt{.Axis = machine.slave, .Deceleration = 50'000};
        const int halting = machine.use(halt);
        halt.Execute = true;
        EXPECT_TRUE(machine.until([&] { return halt.Done; }, 10s)) << halt.ErrorID;
        // The halt is still called during this time, and the left block is not.
        machine.plc.cycles(1200);
        machine.plc.end_program(halting);
        move.Execute = false;
        const int program = machine.use(move);
        machine.plc.cycles(300);
        // The block comes back without a command. If it were busy now, it would be going on with
        // the start that the halt has overtaken, and the event could move the slave after all.
        EXPECT_FALSE(move.Busy) << "left after " << calls << " calls";
        machine.plc.end_program(program);
        machine.stop(machine.slave);
    }
}

} // namespace
