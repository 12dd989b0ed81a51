// A gear takes a slave over that is under torque control.

#include "servo_axis.h"

#include "gears.h"
#include "torque_control.h"

namespace torque_and_brake::gear_from_torque
{

// Checks which writes bring an axis from active torque control into a gear. `gear_of` gives either
// gear type the same inputs, and `expect_take_over` first gets the torque block to `Active`, then
// sets the gear's trigger and looks at what was written until `InGear`. The trigger is a reference
// into the gear itself, because one type starts with `Execute` and the other with `Enable`.
struct GearFromTorque : ServoAxis
{
    /// The gear's master is a parameter of the slave's drive. It has a `Deceleration` of 70.
    template <class Gear>
    void expect_take_over(Gear& gear, bool& trigger)
    {
        MC_TorqueControl_typ torque{.Axis = &axis, .Torque = 2, .Velocity = 10, .Execute = true};
        use(torque, gear);
        drive.set<uint16_t>(parid::torque_control_status, 1);
        drive.set<uint8_t>(parid::automat_actual_state, 2);
        ASSERT_TRUE(until([&] { return torque.Active; })) << torque.ErrorID;
        written();

        trigger = true;
        ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
        const Entries start = written();
        // The gear's own deceleration, 70 units * 1000 = 70'000, goes out before the start
        // command. Afterwards 1180 and 1181 get back the axis limits from the fixture, 300'000 and
        // 250'000.
        EXPECT_EQ(Entries(start.end() - 7, start.end()), (Entries{{518, 15},
                                                                  {1180, 70'000.F},
                                                                  {1181, 70'000.F},
                                                                  {1380, 259},
                                                                  {1180, 300'000.F},
                                                                  {1181, 250'000.F},
                                                                  {502, 260}}));
        EXPECT_EQ(std::ranges::count(start, Entry{1380, 259}), 1) << "the torque holds until the gear starts";
        EXPECT_TRUE(torque.CommandAborted);
        EXPECT_EQ(state(), plcopen_state::synchronized_motion);
        // `state()` has just run two more cycles with the torque block still called and its
        // `Execute` still set, so a late write of that block would show here.
        EXPECT_EQ(written(), Entries{}) << "the aborted block leaves the gear alone";
        plc.stop();
    }

    template <class Gear>
    Gear gear_of()
    {
        return {.Slave = &axis,
                .RatioNumerator = 1,
                .RatioDenominator = 1,
                .Deceleration = 70,
                .MasterParID = parid::vax_position};
    }
};

TEST_F(GearFromTorque, ByMC_GearIn)
{
    auto gear = gear_of<MC_GearIn_typ>();
    expect_take_over(gear, gear.Execute);
}

TEST_F(GearFromTorque, ByMC_KQ_GearIn)
{
    auto gear = gear_of<MC_KQ_GearIn_typ>();
    expect_take_over(gear, gear.Enable);
}

} // namespace torque_and_brake::gear_from_torque
