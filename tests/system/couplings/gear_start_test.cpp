// A master that sets off, stops or turns at any moment while a gear starts or gets a new ratio.

#include "coupled_axes.h"
#include "gears.h"

#include "error_numbers.h"

using namespace bench;

namespace
{

/// Two gears of 3 to 2, each of which has to write its whole program when the other one has had the slave. The master has
/// a drive of its own, so its commands do not wait for that program.
struct StartedGears : CoupledMachine
{
    StartedGears() : CoupledMachine({.master = MasterOn::other_drive})
    {
        start();
        use(standard);
        use(enabled);
        plc.program(1, [this] {
            largest_change = std::max(largest_change, std::abs(slave.speed() - last_speed_));
            last_speed_ = slave.speed();
        });
    }
    ~StartedGears() { plc.stop(); }

    /// Gives the master another speed, or a stop, and does not wait for it.
    void drive_master(float speed)
    {
        MC_MoveVelocity_typ& run = master.run;
        run.Velocity = std::abs(speed);
        run.Direction = speed < 0 ? move_direction::negative : move_direction::positive;
        run.Acceleration = run.Deceleration = master.stop.Deceleration = master.acceleration;
        raise(speed != 0 ? run.Execute : master.stop.Execute);
    }
    void decouple()
    {
        standard.Execute = enabled.Enable = false;
        ASSERT_TRUE(until([&] { return !enabled.Busy; }));
        stop(slave);
        stop(master);
    }

    MC_GearIn_typ standard{
        .Master = master, .Slave = slave, .RatioNumerator = 3, .RatioDenominator = 2, .Acceleration = 20'000};
    MC_KQ_GearIn_typ enabled{.Master = master,
                             .Slave = slave,
                             .RatioNumerator = 3,
                             .RatioDenominator = 2,
                             .Acceleration = 20'000,
                             .Deceleration = 20'000};
    float largest_change = 0;

private:
    float last_speed_ = 0;
};

/// The master changes its speed by 25 units/s in a cycle, and a slave in gear its own by 37.5. A ramp is less steep.
constexpr float steepest_change = 38;

TEST(GearStart, NeverJerksTheSlaveWhateverTheMasterDoesMeanwhile)
{
    const struct
    {
        const char* name;
        float before, after;
    } rows[] = {
        {"sets off", 0, 3000}, {"sets off backwards", 0, -3000}, {"stops", 3000, 0}, {"turns", 3000, -3000}};
    StartedGears machine;
    for (const auto& row : rows) {
        for (int delay = 0; delay < 90; delay += 8) {
            for (bool* trigger : {&machine.standard.Execute, &machine.enabled.Enable}) {
                SCOPED_TRACE(testing::Message()
                             << "the master " << row.name << " after " << delay << " cycles");
                if (row.before != 0)
                    machine.run_at(machine.master, row.before);
                machine.largest_change = 0;
                *trigger = true;
                machine.plc.cycles(delay);
                machine.drive_master(row.after);
                machine.plc.run(450ms);
                EXPECT_LE(machine.largest_change, steepest_change);
                if (machine.standard.Error) // the master was backwards before the program
                    EXPECT_EQ(machine.standard.ErrorID, error::master_velocity_invalid);
                else
                    EXPECT_NEAR(machine.slave.speed(), row.after * 3 / 2, 1);
                machine.decouple();
            }
        }
    }
}

/// A master that sets off backwards just as the automat starts comes back behind the place of that start.
TEST(GearStart, FollowsAMasterThatRunsToAndFro)
{
    StartedGears machine;
    for (int delay = 42; delay < 50; ++delay) {
        for (bool* trigger : {&machine.standard.Execute, &machine.enabled.Enable}) {
            machine.largest_change = 0;
            *trigger = true;
            machine.plc.cycles(delay);
            machine.drive_master(-1000);
            machine.plc.cycles(60);
            machine.drive_master(1000);
            machine.plc.cycles(250);
            EXPECT_LE(machine.largest_change, steepest_change) << "after " << delay << " cycles";
            EXPECT_NEAR(machine.slave.speed(), machine.standard.Error ? 0 : 1500, 1);
            machine.decouple();
        }
    }
}

TEST(GearStart, ANewRatioAtAStandingMasterIsTakenWithARampWhenTheMasterSetsOff)
{
    StartedGears machine;
    for (int delay = 0; delay < 24; delay += 2) {
        for (const bool by_update : {false, true}) {
            SCOPED_TRACE(testing::Message() << "after " << delay << " cycles, by_update " << by_update);
            machine.standard.RatioNumerator = 3;
            machine.enabled.RatioNumerator = 3;
            bool& trigger = by_update ? machine.enabled.Enable : machine.standard.Execute;
            const bool& in_gear = by_update ? machine.enabled.InGear : machine.standard.InGear;
            trigger = true;
            ASSERT_TRUE(machine.until([&] { return in_gear; }));

            machine.largest_change = 0;
            machine.standard.RatioNumerator = -4;
            machine.enabled.RatioNumerator = -4;
            machine.pulse(by_update ? machine.enabled.Update : machine.standard.Execute);
            machine.plc.cycles(delay);
            machine.drive_master(3000);
            machine.plc.run(600ms);
            EXPECT_LE(machine.largest_change, 51) << "50 at the new ratio";
            EXPECT_NEAR(machine.slave.speed(), -6000, 1);
            machine.decouple();
        }
    }
}

/// From `InGear` on, the slave is where the ratio wants it, to the unit.
TEST(GearStart, AMasterThatWaitsForInGearIsFollowedExactly)
{
    StartedGears machine;
    for (bool* trigger : {&machine.standard.Execute, &machine.enabled.Enable}) {
        const int32_t master = machine.master.position(), slave = machine.slave.position();
        const int program = machine.plc.program(1, [&] {
            if (machine.standard.InGear || machine.enabled.InGear)
                machine.master.run.Execute = true;
        });
        machine.master.run = {
            .Axis = machine.master, .Velocity = 3000, .Acceleration = 25'000, .Deceleration = 25'000};
        *trigger = true;
        machine.plc.run(400ms);
        machine.plc.end_program(program);
        EXPECT_NEAR(machine.slave.speed(), 4500, 1);
        machine.stop(machine.master);
        EXPECT_NEAR(machine.slave.position() - slave, (machine.master.position() - master) * 3 / 2, 1);
        machine.decouple();
    }
}

} // namespace
