// How an emulated slave moves under MC_KQ_GearIn.

#include "coupled_axes.h"
#include "gears.h"

#include "error_numbers.h"
#include "parameter_ids.h"

namespace
{

/// A machine with a gear of 3 to 2.
class EnabledGearMachine : public CoupledMachine
{
public:
    explicit EnabledGearMachine(const MachineSetup& setup = {}) : CoupledMachine(setup)
    {
        start();
        use(gear);
    }
    // Runs before the member gear is destroyed, so the controller has stopped before the block
    // that it was given goes away.
    ~EnabledGearMachine() { plc.stop(); }

    /// These return how many cycles they took; `couple` counts from the start of the automat.
    template <class Condition>
    int cycles_until(Condition condition)
    {
        // The condition is tested before each cycle, so one that already holds costs 0 cycles.
        // After 5000 cycles the test is marked as failed but goes on. The condition is evaluated
        // once more at the end, so it must have no side effects.
        int cycles = 0;
        for (; cycles < 5000 && !condition(); ++cycles)
            plc.cycles(1);
        EXPECT_TRUE(condition()) << "error " << gear.ErrorID << ", of the drive " << slave.first_error();
        return cycles;
    }
    // The wait for Active is thrown away; only the cycles from there to InGear are returned.
    // Enable stays set, so the coupling lasts until decouple() or an abort.
    int couple()
    {
        gear.Enable = true;
        cycles_until([&] { return gear.Active; });
        return cycles_until([&] { return gear.InGear; });
    }
    // Returns the sum of both waits. Cycles that pass within the pulse itself are not counted.
    int update()
    {
        pulse(gear.Update);
        return cycles_until([&] { return gear.UpdateDone; }) + cycles_until([&] { return gear.InGear; });
    }
    // Waiting for Error and CommandAborted to fall as well makes this usable after a failed or
    // aborted coupling, and leaves the block ready for another couple().
    int decouple()
    {
        gear.Enable = false;
        return cycles_until([&] { return !gear.Busy && !gear.Error && !gear.CommandAborted; });
    }

    // The initializers may use master and slave because the base class is constructed before this
    // member. The tests change single inputs and rely on the rest, above all on the two different
    // ramps of 5000 and 3000.
    MC_KQ_GearIn_typ gear{.Master = master,
                          .Slave = slave,
                          .RatioNumerator = 3,
                          .RatioDenominator = 2,
                          .Acceleration = 5000,
                          .Deceleration = 3000};
};

TEST(ExtendedGearIn, TheSlaveFollowsEveryKindOfMasterBothWaysAndAfterAnUpdate)
{
    const struct
    {
        const char* name;
        MasterOn master;
        // With 0 the master is the axis itself; otherwise it is this parameter.
        uint16_t parameter;
        bool virtual_slave;
    } rows[] = {
        {"same drive", MasterOn::same_drive},
        {"other drive", MasterOn::other_drive},
        {"parameter of the slave's drive", MasterOn::same_drive, parid::vax_position},
        {"parameter of another drive", MasterOn::other_drive, parid::position_controller_set_position},
        {"virtual slave", MasterOn::same_drive, 0, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        EnabledGearMachine machine({.master = row.master});
        // For the virtual slave the axes swap roles: the fixture's slave is moved and its master
        // follows.
        MachineAxis& master = row.virtual_slave ? machine.slave : machine.master;
        MachineAxis& slave = row.virtual_slave ? machine.master : machine.slave;
        // A parameter of the slave's own drive needs no master axis. For the other drive the axis
        // stays set, as the parameter number alone does not tell which drive is meant.
        machine.gear.Master = row.parameter == parid::vax_position ? nullptr : master.axis;
        machine.gear.Slave = slave;
        machine.gear.MasterParID = row.parameter;
        machine.gear.Options = gear_option::end_by_ramp;
        machine.couple();
        machine.move_to(master, 2000);
        EXPECT_EQ(slave.position(), 3000);

        machine.gear.RatioNumerator = -100'000; // beyond what MC_GearIn takes
        machine.gear.RatioDenominator = 400'000;
        machine.update();
        // The ratio is now -1 to 4, so 1000 units backwards move the slave forwards by 250, from
        // 3000 to 3250.
        machine.move_to(master, 1000, 5000, move_direction::negative);
        EXPECT_EQ(slave.position(), 3250);

        machine.decouple();
        EXPECT_EQ(machine.state_of(slave), plcopen_state::standstill);
        // The master moves while nothing is coupled, and the slave must stay where it is.
        machine.move_to(master, 2000);
        EXPECT_EQ(slave.position(), 3250);
        // Coupling starts from where both axes stand and does not make up for the way missed: the
        // 400 units that follow give -100, from 3250 to 3150.
        machine.couple();
        machine.move_to(master, 2400);
        EXPECT_EQ(slave.position(), 3150);
        EXPECT_EQ(slave.first_error(), 0);
    }
}

/// With the master at 1000 units/s the slave needs 300 ms to catch up, 200 ms more for 5 to 2, and 833 ms to come to rest.
TEST(ExtendedGearIn, TheOptionsChooseTheRamps)
{
    const struct
    {
        const char* name;
        uint8_t options;
        // In seconds. Where a ramp heeds it, 0.1 makes that ramp 100 ms longer, as from 300 to
        // 400.
        float jolt_time;
        // Expected ramp times in cycles of 1 ms: 1500 / 5000 for coupling, 1000 / 5000 for
        // updating and 2500 / 3000 for ending.
        int coupling, updating, ending;
    } rows[] = {
        {"none", 0, 0, 300, 200, 833},
        {"start at once", gear_option::start_without_ramp, 0, 0, 200, 833},
        {"update at once", gear_option::update_without_ramp, 0, 300, 0, 833},
        {"a halt knows no jolt time", 0, 0.1F, 400, 300, 833},
        {"the automat's ramp does", gear_option::end_by_ramp, 0.1F, 400, 300, 933},
    };
    EnabledGearMachine machine({.slave_axis = {.acceleration_limit = 1e6F}});
    // The master keeps this speed through all rows, while each row leaves the slave at rest for
    // the next.
    machine.run_at(machine.master, 1000);
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        // Allowance for what comes on top of the ramp. With the tolerance of 25, a ramp of 300 may
        // take from 290 to 340 cycles.
        constexpr int for_lists = 15;
        machine.gear.Options = row.options;
        machine.gear.JoltTime = row.jolt_time;
        // The row before left 5 here, and the expected coupling time holds only for 3 to 2.
        machine.gear.RatioNumerator = 3;
        EXPECT_NEAR(machine.couple(), row.coupling + for_lists, for_lists + 10);
        EXPECT_NEAR(machine.slave.speed(), 1500, 1);
        machine.gear.RatioNumerator = 5;
        EXPECT_NEAR(machine.update(), row.updating + for_lists, for_lists + 10);
        EXPECT_NEAR(machine.slave.speed(), 2500, 1);
        EXPECT_NEAR(machine.decouple(), row.ending + for_lists, for_lists + 10);
        EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::standstill);
        EXPECT_EQ(machine.slave.speed(), 0);
    }
}

TEST(ExtendedGearIn, TheRampEndsWhateverTheAutomatDoes)
{
    EnabledGearMachine machine;
    machine.gear.Options = gear_option::end_by_ramp;
    const auto expect_rest = [&](const char* name) {
        machine.decouple();
        machine.plc.cycles(5);
        EXPECT_EQ(machine.slave.speed(), 0) << name;
        EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::standstill) << name;
    };
    // The master still stands, so the slave is in gear before it moves and then follows to -1500
    // units/s. The ramp has to end a negative speed.
    machine.couple();
    machine.run_at(machine.master, -1000);
    expect_rest("master backwards");

    machine.run_at(machine.master, 1000);
    // couple() would wait for InGear. Here Enable is to fall at about 500 of the 1500 units/s,
    // while the slave is still speeding up.
    machine.gear.Enable = true;
    machine.cycles_until([&] { return machine.slave.speed() > 500; });
    expect_rest("while catching up");
    EXPECT_EQ(machine.slave.first_error(), 0);
}

TEST(ExtendedGearIn, AMovingSlaveIsCaughtUpAndARefusedUpdateBringsItToRestFirst)
{
    EnabledGearMachine machine;
    machine.run_at(machine.master, 1000);
    machine.run_at(machine.slave, -1000);
    // From -1000 to 1500 units/s are 2500, which takes 500 ms at 5000. A stop in between is not
    // part of it.
    EXPECT_NEAR(machine.couple(), 510, 15);
    // The coupling takes the slave away from the command that was moving it.
    EXPECT_TRUE(machine.slave.run.CommandAborted);

    machine.gear.Options = 8;
    machine.gear.Deceleration = 100'000; // is not taken
    machine.pulse(machine.gear.Update);
    // The error shows only when the slave is at rest. With the old deceleration that takes 1500 /
    // 3000, so 500 ms; the refused 100,000 would need just 15.
    EXPECT_NEAR(machine.cycles_until([&] { return machine.gear.Error; }), 510, 20);
    EXPECT_EQ(machine.gear.ErrorID, error::input_parameter_invalid);
    EXPECT_FALSE(machine.gear.Active || machine.gear.InGear || machine.gear.UpdateDone);
    EXPECT_EQ(machine.slave.speed(), 0);
}

/// At first the factors are the ratio itself: 10 is more than the master makes in two cycles.
TEST(ExtendedGearIn, AnUpdateForAFasterMasterBringsItsFactorsIntoForce)
{
    EnabledGearMachine machine;
    machine.gear.RatioNumerator = machine.gear.RatioDenominator = 10;
    machine.gear.MasterMaxVelocity = 1000;
    machine.couple();
    // The ratio stays 1, but the master may now make 20 units a cycle, so 40 in two, and factors
    // of 10 no longer suffice. If the update skipped an unchanged ratio, the fast move below would
    // show it.
    machine.gear.MasterMaxVelocity = 20'000;
    machine.update();
    machine.move_to(machine.master, 20'000, 20'000);
    EXPECT_EQ(machine.slave.position(), 20'000) << "error " << machine.gear.ErrorID;
}

TEST(ExtendedGearIn, NoPulseOfUpdateIsLost)
{
    EnabledGearMachine machine;
    machine.run_at(machine.master, 1000);
    machine.couple();
    // The pause of 0 to 11 cycles lets the second pulse fall into different stages of the work on
    // the first.
    for (int pause = 0; pause < 12; ++pause) {
        machine.gear.RatioNumerator = 1;
        machine.pulse(machine.gear.Update);
        machine.plc.cycles(pause);
        // Alternates between 2 and 3, so the result always differs from the 1 of the first pulse
        // and from the round before.
        machine.gear.RatioNumerator = 2 + pause % 2;
        machine.pulse(machine.gear.Update);
        // Ample for the ramps: even from 500 to 1500 units/s takes only 200 cycles at 5000.
        machine.plc.cycles(300);
        EXPECT_NEAR(machine.slave.speed(), 500 * machine.gear.RatioNumerator, 1) << pause;
        EXPECT_TRUE(machine.gear.InGear && !machine.gear.UpdateDone);
    }
}

/// A ratio that the drive takes as it stands, and an update before it that leaves the ratio alone.
TEST(ExtendedGearIn, InGearNeverSpeaksOfTheRatioBefore)
{
    EnabledGearMachine machine;
    MC_KQ_GearIn_typ& gear = machine.gear;
    gear.RatioNumerator = gear.RatioDenominator = 1000;
    machine.run_at(machine.master, 100);
    machine.couple();
    for (int pause = 1; pause < 8; ++pause) {
        // Changing only the acceleration gives an update without a new ratio, during which InGear
        // must stay true.
        ++gear.Acceleration;
        machine.pulse(gear.Update);
        machine.plc.cycles(pause);
        EXPECT_TRUE(gear.InGear) << pause;
        gear.RatioNumerator += 1000;
        machine.pulse(gear.Update);
        // The new ratio asks for 100 units/s more, about 20 cycles at 5000. If InGear were true
        // this early, it would still mean the old ratio, or the update before.
        EXPECT_FALSE(gear.InGear) << pause;
        machine.cycles_until([&] { return gear.InGear; });
        machine.plc.cycles(20);
    }
}

TEST(ExtendedGearIn, ASecondBlockIsRefusedAndGearOutAbortsTheFirst)
{
    EnabledGearMachine machine;
    // Copied with its inputs while the first block is idle, so both blocks want the same slave.
    MC_KQ_GearIn_typ second = machine.gear;
    MC_GearOut_typ out{.Slave = machine.slave};
    machine.use(second);
    machine.use(out);
    machine.run_at(machine.master, 1000);
    machine.couple();
    machine.raise(second.Enable);
    EXPECT_EQ(second.ErrorID, error::axis_state_not_allowed);
    EXPECT_TRUE(machine.gear.InGear);

    machine.raise(out.Execute);
    machine.cycles_until([&] { return out.Done; });
    EXPECT_TRUE(machine.gear.CommandAborted);
    EXPECT_FALSE(machine.gear.Active || machine.gear.InGear || machine.gear.Busy);
    // Clearing Enable on the aborted block must not touch the axis: the slave keeps the 1500
    // units/s at which GearOut released it.
    machine.decouple();
    EXPECT_NEAR(machine.slave.speed(), 1500, 1);
}

/// Master and slave pass 2^31 in both directions.
TEST(ExtendedGearIn, ItNeverDrifts)
{
    EnabledGearMachine machine(
        {.master_axis = {.period = 3600, .speed_limit = 2e8F, .acceleration_limit = 1e10F},
         .slave_axis = {.period = 1000, .speed_limit = 2e9F, .acceleration_limit = 1e11F}});
    machine.gear.RatioNumerator = -100'003;
    machine.gear.RatioDenominator = 70'001;
    machine.couple();
    // Counts the master's way in 64 bits, since its position has only 32 and wraps.
    int64_t travel = 0;
    int32_t last = 0;
    machine.plc.program(
        1, [&] { travel += machine.master.position() - std::exchange(last, machine.master.position()); });
    for (const float speed : {1.9e8F, -1.7e8F}) {
        machine.run_at(machine.master, speed);
        // At 190,000 units a cycle the way out takes about 11,600 cycles, more than cycles_until()
        // allows. The slave passes -2^31 at a travel of about 1.503e9, so the way back has to go
        // below that, to 1.4e9, for it to cross again.
        ASSERT_TRUE(
            machine.until([&] { return speed > 0 ? travel > 2'200'000'000 : travel < 1'400'000'000; }));
        machine.stop(machine.master);
        machine.move_to(machine.master, 1000, 1e5F); // a stop ends between two units
        // The product is formed in 64 bits and then cut to 32, to wrap as the slave's position
        // does. One unit is left for rounding, however long the way was.
        EXPECT_LE(std::abs(machine.slave.position() - static_cast<int32_t>(travel * -100'003 / 70'001)), 1);
    }
    EXPECT_TRUE(machine.gear.InGear);
}

/// More often than tokens and keys have values.
TEST(ExtendedGearIn, CouplingAgainAndAgainUsesUpNothing)
{
    EnabledGearMachine machine({.master = MasterOn::other_drive});
    // Stops at the first failure; otherwise each later round could wait out its 5000 cycles.
    for (int round = 0; round < 300 && !testing::Test::HasFailure(); ++round) {
        // Takes turns, so both ways of ending a coupling are repeated 150 times.
        machine.gear.Options = round % 2 != 0 ? gear_option::end_by_ramp : 0;
        machine.couple();
        machine.decouple();
    }
    machine.couple();
    machine.move_to(machine.master, 1000);
    // The master stood still in all rounds, so the slave must still have been at 0: 1000 * 3 / 2
    // is 1500.
    EXPECT_EQ(machine.slave.position(), 1500);
}

} // namespace
