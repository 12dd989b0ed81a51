// How an emulated slave moves under MC_GearIn and MC_GearOut.

#include "axis_parameters.h"
#include "cams.h"
#include "coupled_axes.h"
#include "gears.h"
#include "parid_access.h"
#include "polling_display.h"

#include "error_numbers.h"
#include "parameter_ids.h"

using namespace bench;

namespace
{

/// A machine with a gear of 3 to 2.
class GearedMachine : public CoupledMachine
{
public:
    explicit GearedMachine(const MachineSetup& setup = {}) : CoupledMachine(setup) {}
    // `gear` and `out` are destroyed before the base class, so the programs that call them must
    // have stopped by then.
    ~GearedMachine() { plc.stop(); }

    void start()
    {
        CoupledMachine::start();
        use(gear);
        // Kept so that a test can end the calls of `out` alone while `gear` is still called.
        out_program = use(out);
    }
    void couple(MC_GearIn_typ& block)
    {
        raise(block.Execute);
        // A block that gives up ends the wait too, and its error number is shown without waiting
        // for the time limit.
        ASSERT_TRUE(until([&] { return block.InGear || !block.Busy; }) && block.InGear)
            << "error " << block.ErrorID;
    }
    void couple() { couple(gear); }

    // The acceleration of 5000 is behind the catch-up times below: with the master at 1000 the
    // slave needs 1500 / 5000 = 0.3 s.
    MC_GearIn_typ gear{.Master = master,
                       .Slave = slave,
                       .RatioNumerator = 3,
                       .RatioDenominator = 2,
                       .Acceleration = 5000,
                       .MasterMaxVelocity = 50'000};
    MC_GearOut_typ out{.Slave = slave};
    int out_program = 0;
};

class GearIn : public testing::Test, public GearedMachine
{
    void SetUp() override { start(); }
};

TEST(Gears, TheSlaveFollowsEveryKindOfMasterBothWays)
{
    const struct
    {
        const char* name;
        MachineSetup setup;
        bool without_axis;
        uint16_t parameter;
    } rows[] = {
        {"same drive", {}},
        {"other drive", {.master = MasterOn::other_drive}},
        {"periods and units", {.master_axis = {.period = 3600, .units = 10}, .slave_axis = {.period = 700}}},
        {"parameter of the slave's drive", {}, true, parid::vax_position},
        {"parameter of another drive",
         {.master = MasterOn::other_drive},
         false,
         parid::position_controller_set_position},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        GearedMachine machine(row.setup);
        machine.start();
        machine.gear.MasterParID = row.parameter;
        // A parameter of the slave's own drive needs no master axis. For one of another drive the
        // axis stays connected.
        if (row.without_axis)
            machine.gear.Master = nullptr;
        machine.couple();
        EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::synchronized_motion);

        // Positions and speeds are divided by the units so that the master makes the same way in
        // its drive in all rows: 200 with 10 units is 2000 there, and 3000 for the slave.
        const auto units = static_cast<float>(row.setup.master_axis.units);
        machine.move_to(machine.master, 2000 / units, 5000 / units);
        EXPECT_EQ(machine.slave.position(), 3000);
        machine.move_to(machine.master, 100 / units, 5000 / units, move_direction::negative);
        EXPECT_EQ(machine.slave.position(), 150);
        // 5000 * 3 / 2 = 7500 units/s, or 7.5 in a cycle of 1 ms, rounded up.
        EXPECT_LE(machine.slave.longest_step, 8) << "7500 units/s";
        EXPECT_TRUE(machine.gear.InGear && !machine.slave.has_errors());
    }
}

/// The speed of its basis movements is what a virtual axis has for a limit.
TEST(Gears, AVirtualMasterMayRunFasterThanItsBasisMovements)
{
    GearedMachine machine;
    machine.start();
    machine.master.axis->basis_move.speed_pos = machine.master.axis->basis_move.speed_neg = 10'000;
    // At 1 to 1 the slave must end at the same position as the master, so anything lost on the way
    // would show directly.
    machine.gear.RatioNumerator = 1;
    machine.gear.RatioDenominator = 1;
    machine.couple();
    machine.move_to(machine.master, 200'000, 45'000);
    EXPECT_EQ(machine.slave.position(), 200'000);
    EXPECT_TRUE(machine.gear.InGear) << "error " << machine.gear.ErrorID;
}

TEST(Gears, AMasterThatRunsFasterThanItsBasisMovementsNeedsNoMaxVelocity)
{
    GearedMachine machine;
    machine.start();
    machine.master.axis->basis_move.speed_pos = machine.master.axis->basis_move.speed_neg = 10'000;
    // Assigns the whole block, so the acceleration and the maximum velocity from the class are
    // gone and MasterMaxVelocity is 0.
    machine.gear = {
        .Master = machine.master, .Slave = machine.slave, .RatioNumerator = 1, .RatioDenominator = 1};
    MC_KQ_GearIn_typ enabled{
        .Master = machine.master, .Slave = machine.slave, .RatioNumerator = -1, .RatioDenominator = 1};
    machine.use(enabled);
    // The master already runs at more than four times the speed of its basis movements when the
    // gear is asked for.
    machine.run_at(machine.master, 45'000);
    machine.couple();
    machine.plc.run(1s);
    EXPECT_EQ(machine.slave.speed(), 45'000);
    // Ends the first gear before the other block takes the same slave.
    machine.stop(machine.slave);

    machine.run_at(machine.master, -45'000);
    enabled.Enable = true;
    machine.plc.run(2s);
    EXPECT_TRUE(enabled.InGear) << "error " << enabled.ErrorID;
    // The ratio of -1 turns the master's -45'000 into a positive speed.
    EXPECT_EQ(machine.slave.speed(), 45'000);
}

/// The master passes 2^31 once in each direction, the slave more often.
TEST(Gears, AGearNeverDriftsToTheBitOnEveryTarget)
{
    constexpr AxisSetup fast = {.period = 3600, .speed_limit = 2e8F, .acceleration_limit = 1e10F};
    constexpr AxisSetup faster = {.period = 1000, .speed_limit = 2e9F, .acceleration_limit = 1e11F};
    // Neither 7 / 3 nor 11 / 7 has an exact binary form, so a ratio kept as a rounded number would
    // drift over such distances.
    for (const auto& [numerator, denominator] : {std::pair{7, 3}, std::pair{-11, 7}}) {
        GearedMachine machine({.master_axis = fast, .slave_axis = faster});
        machine.start();
        machine.gear.RatioNumerator = static_cast<int16_t>(numerator);
        machine.gear.RatioDenominator = static_cast<uint16_t>(denominator);
        machine.couple();

        // Summed up cycle by cycle in 64 bits, because the position itself wraps. It counts from
        // the coupling on.
        int64_t travel = 0;
        int32_t last = machine.master.position();
        machine.plc.program(1, [&] {
            travel += static_cast<int32_t>(machine.master.position() - last);
            last = machine.master.position();
        });
        const auto expect_exact = [&] {
            machine.stop(machine.master);
            machine.move_to(machine.master, 1000, 1e5F); // a stop ends between two units
            // Multiplied first, so that the division is the one place that rounds. The cast keeps
            // the lower 32 bits, as the slave's position does: a travel of 3'000'000'000 with 7 /
            // 3 gives 7'000'000'000, which becomes -1'589'934'592.
            const auto exact = static_cast<int32_t>(travel * numerator / denominator);
            EXPECT_LE(std::abs(machine.slave.position() - exact), 1)
                << numerator << " after " << travel << ", error " << machine.slave.first_error();
        };
        machine.run_at(machine.master, 1.9e8F);
        // 2^31 is 2'147'483'648. This limit lies above it and the next one below, so the master
        // passes it forwards and then backwards.
        ASSERT_TRUE(machine.until([&] { return travel > 2'200'000'000; }));
        expect_exact();
        machine.run_at(machine.master, -1.7e8F);
        ASSERT_TRUE(machine.until([&] { return travel < 2'000'000'000; }));
        expect_exact();
        EXPECT_TRUE(machine.gear.InGear && !machine.slave.has_errors());
    }
}

TEST(Gears, AChainOverThreeDrivesStandsAtTheExactPositions)
{
    GearedMachine machine({.master = MasterOn::other_drive});
    // The third drive has to be there before start() is called.
    MachineAxis& last = machine.add_axis("gLast", 3, ncAXIS);
    machine.start();
    MC_GearIn_typ second{.Master = machine.slave, .Slave = last, .RatioNumerator = -2, .RatioDenominator = 5};
    const int program = machine.use(second);
    machine.couple();
    machine.couple(second);

    machine.run_at(machine.master, 2000);
    // 2000 * 3 / 2 = 3000 for the middle axis, and 3000 * -2 / 5 = -1200 for the last.
    EXPECT_NEAR(last.speed(), -1200, 1);
    machine.move_to(machine.master, 10'000);
    // Compared without a tolerance: 10'000 gives whole numbers in both gears, so no rounding
    // excuses a difference.
    EXPECT_EQ(std::pair(machine.slave.position(), last.position()), std::pair(15'000, -6000));
    // `second` is local and must not be called after the test has returned.
    machine.plc.end_program(program);
}

TEST(Gears, AVirtualSlaveFollowsARealMaster)
{
    GearedMachine machine;
    machine.start();
    // The axis named `master` is the virtual one and is now the slave of the real axis.
    std::swap(machine.gear.Master, machine.gear.Slave);
    for (const int end : {1000, 3000}) { // the second time the automat is not reset
        machine.couple();
        machine.move_to(machine.slave, static_cast<float>(end));
        // The expected position is absolute. Both axes stand still between the rounds, so the
        // second coupling goes on from 1500 and adds 2000 * 3 / 2, which gives 4500.
        EXPECT_EQ(machine.master.position(), end * 3 / 2);
        machine.stop(machine.master);
    }
}

/// The drive has one acceleration for the movements of a virtual axis and for what resets its automat.
TEST(Gears, AVirtualSlaveCatchesUpWithTheRampOfTheGearAndNotOfItsLastMovement)
{
    GearedMachine machine;
    machine.start();
    MachineAxis& slave = machine.master;
    // The acceleration is copied here, while the axis still has its own, and before the movement
    // below brings in 1000.
    machine.gear = {.Master = machine.slave,
                    .Slave = slave,
                    .RatioNumerator = 1,
                    .RatioDenominator = 1,
                    .Acceleration = slave.axis->basis_move.accel_pos,
                    .MasterMaxVelocity = 50'000};
    slave.acceleration = 1000;
    machine.move_to(slave, 100, 500);
    machine.run_at(machine.slave, 5000);
    machine.raise(machine.gear.Execute);
    // With the 1000 of the last movement the same catch-up would take 5 s and miss the limit of
    // 500 ms.
    EXPECT_TRUE(machine.until([&] { return machine.gear.InGear; }, 500ms)) << "5000 / 100000 s and the start";
}

/// 1500 units/s are reached after 0.3 s, 2500 after 0.2 s more.
TEST_F(GearIn, AnEndThatWasNoLongerCalledBeforeItsTurnSaysThatItWasAborted)
{
    couple();
    // From here on `out` runs only where the test calls it.
    plc.end_program(out_program);
    int32_t value = 0;
    MC_KQ_ReadParID_typ other{.Axis = slave,
                              .ParID = parid::vax_position,
                              .DataAddress = &value,
                              .DataType = any_data_type,
                              .Execute = true};
    out.Execute = true;
    // The other block is called first, so the end has to wait for its turn. After this one cycle
    // neither of them is called.
    plc.in_cycle(1, [&] {
        plc.call(other);
        plc.call(out);
    });
    // Goes on reading from the same axis while the two blocks are left alone, so others do get
    // their turn in the meantime.
    const PollingDisplay display(plc, slave, 1, 1);
    plc.run(std::chrono::seconds(7)); // the other block is not called either, and has its lock for longer
    plc.in_cycle(1, [this] { plc.call(out); });
    EXPECT_EQ(out.ErrorID, error::aborted_by_other_block);
    // The end never reached the gear, so the slave must still be coupled while `out` reports the
    // error.
    EXPECT_TRUE(out.Error && gear.InGear);
}

TEST_F(GearIn, CatchesUpWithARunningMasterAndWithANewRatio)
{
    run_at(master, 1000);
    Usec begin = plc.clock().now();
    couple();
    // 300 ms for the ramp and about 30 ms until the drive has the command.
    EXPECT_NEAR((plc.clock().now() - begin) / 1ms, 330, 40);
    EXPECT_NEAR(slave.speed(), 1500, 1);
    EXPECT_LE(slave.longest_step, 2);

    gear.RatioNumerator = 5;
    begin = plc.clock().now();
    couple();
    // From 1500 to 2500 at 5000 takes 200 ms; the rest is the way of the command.
    EXPECT_NEAR((plc.clock().now() - begin) / 1ms, 220, 30);
    EXPECT_NEAR(slave.speed(), 2500, 1);
    // 2500 units/s are 2.5 in a cycle, so a step of 4 would be a jump.
    EXPECT_LE(slave.longest_step, 3);

    stop(master);
    gear.RatioNumerator = -2;
    couple();
    // The denominator is still 2, so the ratio is now -1: what the master gains the slave loses,
    // and the sum has to stay as it is.
    const int32_t sum = master.position() + slave.position();
    move_to(master, 5000);
    EXPECT_NEAR(master.position() + slave.position(), sum, 1);
}

TEST_F(GearIn, TakesOverASlaveThatRunsBackwards)
{
    run_at(master, 1000);
    run_at(slave, -1000);
    // Begins with the present speed, so that the first comparison does not take the running
    // movement for a jump.
    float last_speed = slave.speed(), largest_change = 0;
    const int watcher = plc.program(1, [&] {
        largest_change = std::max(largest_change, std::abs(slave.speed() - last_speed));
        last_speed = slave.speed();
    });
    couple();
    plc.end_program(watcher);
    // The movement that ran before must learn that the gear has taken its axis.
    EXPECT_TRUE(slave.run.CommandAborted);
    EXPECT_NEAR(slave.speed(), 1500, 1);
    EXPECT_LT(largest_change, 20) << "5 units/s in a cycle";
}

TEST_F(GearIn, APulseCouplesAndShowsInGearOnce)
{
    int shown = 0;
    // Adds one for each cycle that shows InGear. With Execute gone before the slave is in gear,
    // that must be a single cycle.
    const int watcher = plc.program(1, [&] { shown += gear.InGear; });
    pulse(gear.Execute);
    plc.run(100ms);
    plc.end_program(watcher);
    move_to(master, 2000);
    EXPECT_EQ(shown, 1);
    EXPECT_TRUE(gear.Busy);
    // The coupling outlasts the pulse: 2000 * 3 / 2.
    EXPECT_EQ(slave.position(), 3000);
}

TEST_F(GearIn, ASecondInstanceChangesTheRatioOnlyWithTheSameMaster)
{
    run_at(master, 1000);
    couple();
    // Names the slave as its own master, and so another master than the one of the running gear.
    MC_GearIn_typ second{.Master = slave, .Slave = slave, .RatioNumerator = 1, .RatioDenominator = 2};
    const int program = use(second);
    raise(second.Execute);
    EXPECT_EQ(second.ErrorID, error::movement_not_allowed);
    plc.run(20ms);
    EXPECT_TRUE(gear.InGear);

    second.Master = master;
    couple(second);
    // The new ratio of 1 to 2 holds for the master at 1000, and the first instance is told that it
    // has been replaced.
    EXPECT_NEAR(slave.speed(), 500, 1);
    EXPECT_TRUE(gear.CommandAborted);
    plc.end_program(program);
}

TEST_F(GearIn, ASecondInstanceThatComesDuringTheCatchUpIsInGearAtItsOwnRatio)
{
    MC_GearIn_typ second = gear;
    second.RatioNumerator = 5;
    use(second);
    run_at(master, 1000);
    gear.Execute = true;
    // Half of the 300 ms that the first gear needs, so the second finds the slave still on its
    // ramp.
    plc.run(150ms);
    couple(second);
    // InGear must mean 5 to 2 for this instance; at 1500, the speed of the first gear, it would
    // have come too early.
    EXPECT_NEAR(slave.speed(), 2500, 1);
    // `second` is still called by a program but is destroyed before the fixture is, so the
    // programs stop here.
    plc.stop();
}

TEST_F(GearIn, ARefusedEdgeLeavesTheGearRunningUntilGearOut)
{
    run_at(master, 1000);
    couple();
    // A denominator of 0 is refused before anything goes to the drive. The speed below shows that
    // the old ratio is still at work: 2000 * 3 / 2.
    gear.RatioDenominator = 0;
    raise(gear.Execute);
    EXPECT_EQ(gear.ErrorID, error::input_parameter_invalid);
    run_at(master, 2000);
    EXPECT_NEAR(slave.speed(), 3000, 1);

    raise(out.Execute);
    ASSERT_TRUE(until([&] { return out.Done; })) << out.ErrorID;
    // With the master at rest, a slave that still makes 3000 can no longer be coupled.
    stop(master);
    EXPECT_NEAR(slave.speed(), 3000, 1);
    EXPECT_EQ(state_of(slave), plcopen_state::continuous_motion);
    // There is no gear left to end, so a second request is an error and not a silent success.
    raise(out.Execute);
    EXPECT_EQ(out.ErrorID, error::movement_not_allowed);
}

/// As when a machine goes from set-up mode to work with its gear on.
TEST(Gears, AMasterMayRunFastAgainWhoseLimitWasLowWhenTheGearBegan)
{
    GearedMachine machine({.master = MasterOn::other_drive});
    machine.start();
    const auto limit_master = [&](float speed) {
        MC_WriteParameter_typ limit{
            .Axis = machine.master, .ParameterNumber = plcopen_parameter::max_velocity_appl, .Value = speed};
        ASSERT_EQ(execute_to_result(machine.plc, limit), 0);
    };
    // With 0 the block is given no speed of its own for the master, and the axis has its low limit
    // of 500 when the gear begins.
    machine.gear.MasterMaxVelocity = 0;
    limit_master(500);
    machine.couple();
    // Raised after the coupling, without a new edge at `gear`. At 30'000 the slave must make
    // 45'000, sixty times what the old limit would have allowed.
    limit_master(50'000);
    machine.run_at(machine.master, 30'000);
    EXPECT_NEAR(machine.slave.speed(), 45'000, 10) << "error " << machine.gear.ErrorID;
}

TEST_F(GearIn, ASlaveThatMayOnlyMoveSlowlyLeavesItsGear)
{
    MC_WriteParameter_typ limit{
        .Axis = slave, .ParameterNumber = plcopen_parameter::max_velocity_appl, .Value = 5000};
    ASSERT_EQ(execute_to_result(plc, limit), 0);
    // The test needs a limit below the speed of the basis movements; otherwise leaving the gear at
    // that speed would be no problem.
    ASSERT_LT(limit.Value, slave.axis->basis_move.speed_pos);
    run_at(master, 1000);
    couple();
    raise(out.Execute);
    ASSERT_TRUE(until([&] { return !out.Busy; }) && out.Done) << out.ErrorID;
    EXPECT_NEAR(slave.speed(), 1500, 1);
}

TEST_F(GearIn, ASlaveIsNotItsOwnMaster)
{
    run_at(slave, 1000);
    gear.Master = slave;
    raise(gear.Execute);
    EXPECT_EQ(gear.ErrorID, error::master_axis_missing);
    plc.run(500ms);
    // The refused edge must not touch the movement that the slave is making.
    EXPECT_NEAR(slave.speed(), 1000, 1);
}

TEST_F(GearIn, CouplesAgainAfterEveryKindOfEnd)
{
    const auto expect_error = [&](uint16_t number) {
        ASSERT_TRUE(until([&] { return !gear.Busy; }));
        EXPECT_EQ(gear.ErrorID, number);
    };
    const struct
    {
        const char* name;
        std::function<void()> end;
        // Says how the gear reports the end: true where a command takes the slave away and
        // CommandAborted comes, false where the block ends with an error.
        bool aborts;
    } rows[] = {
        {"gear out", [&] { raise(out.Execute), plc.run(50ms); }, true},
        {"stop", [&] { stop(slave); }, true},
        {"another movement", [&] { move_to(slave, 0); }, true},
        {"switched off", [&] { slave.power.Enable = false, plc.run(200ms), make_ready(slave); }, true},
        {"error of the drive",
         [&] {
             // A running gear does not accept another master, so the slave leaves it before the
             // parameter takes the place of the axis.
             stop(slave);
             gear.MasterParID = parid::vax_position;
             // Stays at 1000 for the rows that follow, which is enough there because the master
             // runs at 1000 again.
             gear.MasterMaxVelocity = 1000;
             couple();
             run_at(master, 20'000);
             expect_error(error::synchronized_movement_not_possible);
             plc.run(500ms);
             EXPECT_EQ(state_of(slave), plcopen_state::error_stop) << "the master has overrun the factors";
             make_ready(slave);
             gear.MasterParID = 0;
         }},
        {"another master",
         [&] {
             // Changed while the block is active and without an edge, which the block has to
             // notice by itself.
             gear.Master = slave;
             expect_error(error::axis_changed);
             EXPECT_EQ(slave.speed(), 0);
             gear.Master = master;
         }},
        {"restart of the drive",
         [&] {
             restart_slave_drive();
             expect_error(error::connection_lost);
         }},
    };
    run_at(master, 1000);
    couple();
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        row.end();
        EXPECT_EQ(gear.CommandAborted, row.aborts);
        EXPECT_FALSE(gear.InGear || gear.Busy);
        // Set again for each row, since the drive error leaves the master at 20'000.
        run_at(master, 1000);
        // The ends may take the slave anywhere, so steps are measured from the new coupling on.
        slave.longest_step = 0;
        couple();
        EXPECT_NEAR(slave.speed(), 1500, 1);
        EXPECT_LE(slave.longest_step, 2);
    }
}

/// A slow slave stands before the new ratio has got to its drive.
TEST(Gears, ASlaveThatItsDriveStopsDuringANewRatioIsNotShownInGear)
{
    int32_t end = 100;
    // At 300 units/s the slave is 10 ms or less from its end position at these places, so the
    // drive stops it at different moments of the change.
    for (const int place : {end - 3, end - 2, end - 1}) {
        SCOPED_TRACE(place);
        GearedMachine machine;
        machine.start();
        MC_KQ_WriteParID_typ write{machine.slave, parid::software_end_positive, &end, any_data_type};
        ASSERT_EQ(execute_to_result(machine.plc, write), 0);
        machine.couple();
        machine.run_at(machine.master, 200);
        ASSERT_TRUE(machine.until([&] { return machine.slave.position() >= place; }));
        // Ratio, acceleration and maximum velocity all change, so the new edge has more than one
        // value to bring to the drive.
        machine.gear.RatioNumerator = 4;
        machine.gear.Acceleration = 7000;
        machine.gear.MasterMaxVelocity = 40'000;
        machine.raise(machine.gear.Execute);
        machine.plc.run(100ms);
        EXPECT_EQ(machine.slave.position(), end);
        // The block must report the stop. The old gear was in order when the edge came, and that
        // must not be taken for the new one being in gear.
        EXPECT_EQ(machine.gear.ErrorID, error::synchronized_movement_not_possible);
        EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::error_stop);
    }
}

/// More often than any counter of a byte can count.
TEST(Gears, ManyCouplingsUseNothingUpInManagerAndDrives)
{
    GearedMachine machine({.master = MasterOn::other_drive});
    machine.start();
    int rounds = 0;
    // The two blocks drive each other: InGear starts the end, and while the end is busy or has
    // aborted the gear, Execute of the gear is off. Once that has passed, a new edge begins the
    // next round.
    const int program = machine.plc.program(1, [&] {
        rounds += machine.out.Done;
        machine.gear.Execute = !machine.gear.CommandAborted && !machine.out.Busy;
        machine.out.Execute = machine.gear.InGear;
    });
    // An error in either block ends the wait at once, and the message below then shows its number.
    ASSERT_TRUE(
        machine.until([&] { return rounds == 300 || machine.gear.Error || machine.out.Error; }, 100s));
    machine.plc.end_program(program);
    ASSERT_EQ(rounds, 300) << "errors " << machine.gear.ErrorID << ", " << machine.out.ErrorID;
    // After 300 rounds one more coupling must work as the first did. The master has not moved
    // until now, so the slave's target is again 2000 * 3 / 2.
    machine.couple();
    machine.move_to(machine.master, 2000);
    EXPECT_EQ(machine.slave.position(), 3000);
}

} // namespace
