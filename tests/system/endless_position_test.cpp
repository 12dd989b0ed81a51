// A machine is switched off and on again: its axis knows where it is, without a homing movement.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "motion_blocks.h"
#include "servo_motor.h"

#include "actions.h"
#include "nc_object.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>
#include <vector>

using namespace bench;

namespace
{

/// The encoder's counter begins anew after eight revolutions of 1000 units.
constexpr uint32_t increments_per_revolution = 8192;

// One period between switching on and switching off. What outlives it belongs to the caller: the
// recorded position, and the motor's increments, which are handed to the next machine.
class EndlessMachine
{
public:
    // `position` is registered by its address and has to outlive the machine. The encoder
    // parameter is written once the axis is disabled, and before the record is registered.
    EndlessMachine(EndlessPosition_typ& position, const std::string& attributes, double increments)
        : motor(plc, increments),
          axis(emulated_axis(
              plc, "gAxis1",
              {.simulation = "OFF", .attributes = attributes, .parameters = set_motor_parameters}))
    {
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        record.Axis = home.Axis = power.Axis = move.Axis = actual.Axis = &axis;
        record.DataAddress = &position;
        plc.program(2, [this] {
            plc.call(record);
            plc.call(home);
            plc.call(power);
            plc.call(move);
            plc.call(actual);
        });
        plc.start();
        plc.run_until([&] { return axis.plcopen_state == plcopen_state::disabled; }, 10s);
        write_parameter(parid::encoder1_increments_per_rev, increments_per_revolution);
        record.Execute = true;
        plc.run_until([&] { return record.Done; }, 5s);
    }
    // The blocks are destroyed before `plc`, whose program calls them, so the controller has to
    // stop first.
    ~EndlessMachine() { plc.stop(); }

    // Returns the block's error, or 0. The 10 ms with Execute off give the block a new rising
    // edge; those at the end let `actual` catch up with the new position.
    uint16_t home_axis(uint8_t mode, float position)
    {
        home.Execute = false;
        plc.run(10ms);
        home.HomingMode = mode;
        home.Position = position;
        home.Execute = true;
        EXPECT_TRUE(plc.run_until([&] { return home.Done || home.Error; }, 10s)) << int(home.State);
        plc.run(10ms);
        return home.ErrorID;
    }
    void set_period(uint32_t length)
    {
        MC_KQ_InitModPos_typ period{.Axis = &axis, .Period = length};
        const int program = plc.program(2, [&] { plc.call(period); });
        plc.run(10ms);
        period.Execute = true;
        EXPECT_TRUE(plc.run_until([&] { return period.Done; }, 5s)) << period.ErrorID;
        // The program refers to the local block, so it has to end before this method returns.
        plc.end_program(program);
    }
    // Moves in the positive direction, even to a smaller target: with a period of 3600, going from
    // 3000 to 2000 passes the end of the period and covers 2600 units.
    void go_to(float position)
    {
        power.Enable = true;
        ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 10s)) << power.ErrorID;
        // This also clears Execute, and the 10 ms below let the block see that before it is set
        // again.
        move = {.Axis = &axis,
                .Position = position,
                .Velocity = 20'000,
                .Acceleration = 100'000,
                .Deceleration = 100'000,
                .Direction = move_direction::positive};
        plc.run(10ms);
        move.Execute = true;
        ASSERT_TRUE(plc.run_until([&] { return move.Done || move.Error; }, 60s));
        EXPECT_EQ(move.ErrorID, 0);
        plc.run(500ms);
    }

    Controller plc;
    ServoMotor motor;
    DRX40AXIS_typ& axis;
    MC_KQ_InitEndlessPosition_typ record{};
    MC_Home_typ home{};
    MC_Power_typ power{};
    MC_MoveAbsolute_typ move{};
    MC_ReadActualPosition_typ actual{.Enable = true};

private:
    // The service gets the address of the local `value`, so the method waits for the answer before
    // it returns.
    void write_parameter(uint16_t par_id, uint32_t value)
    {
        axis.service.data_address = &value;
        axis.service.par_id = par_id;
        nc_object* object = axis.head.nc_object;
        EXPECT_EQ(object->action_table->ncaction_hw(object, ncSERVICE, ncWRITE), 0);
        EXPECT_TRUE(plc.run_until([&] { return axis.service.answer == par_id; }, 1s));
    }
};

struct Way
{
    const char* attributes;
    // Has to agree with the attributes, as the test works out the expected position from it; 0
    // means no period.
    uint32_t period;
    std::vector<float> targets; ///< over more than one range of the encoder
};

class EndlessPosition : public testing::TestWithParam<Way>
{};

TEST_P(EndlessPosition, IsThereAgainAfterAPowerCycle)
{
    constexpr int turned_by_hand = -2; // revolutions, while it is off
    EndlessPosition_typ record = {};
    double increments = 30'000;
    {
        // The end of this block is the power failure: the machine goes, while `record` and
        // `increments` remain.
        EndlessMachine machine(record, GetParam().attributes, increments);
        ASSERT_EQ(machine.home_axis(1, 100), 0);
        EXPECT_NEAR(machine.actual.Position, 100, 1);
        for (const float target : GetParam().targets)
            machine.go_to(target);
        increments = machine.motor.increments();
    }
    // Two revolutions back are 16,384 increments or 2000 units, which the axis can learn only from
    // its encoder at the next start.
    increments += turned_by_hand * double(increments_per_revolution);

    EndlessMachine machine(record, GetParam().attributes, increments);
    ASSERT_EQ(machine.home_axis(11, 0), 0);
    EXPECT_TRUE(machine.actual.Valid);
    float expected = GetParam().targets.back() + turned_by_hand * 1000.0F;
    // Without a period, 32,000 becomes 30,000. With one, 1500 becomes -500 and then 3100; adding
    // the period once is enough, as 2000 units are less than 3600.
    if (expected < 0 && GetParam().period != 0)
        expected += GetParam().period;
    EXPECT_NEAR(machine.actual.Position, expected, 2);
    machine.go_to(500);
    EXPECT_NEAR(machine.actual.Position, 500, 1);
}

/// Its program sets the period of the format after each start.
TEST(EndlessPositionOfAFormat, OutlivesANewPeriodAndAPositionThatIsSet)
{
    const char* const attributes = R"(PLCopen_ModPos="3600,1")";
    for (const bool sets_position : {false, true}) {
        SCOPED_TRACE(sets_position);
        // The first pass changes the period to 2500 while the axis stands at 3000, beyond its new
        // end. The second keeps 3600 and sets the position to 700 instead.
        const uint32_t period = sets_position ? 3600 : 2500;
        EndlessPosition_typ record = {};
        double increments = 30'000;
        {
            EndlessMachine machine(record, attributes, increments);
            ASSERT_EQ(machine.home_axis(home_mode::direct, 100), 0);
            machine.go_to(3000);
            machine.set_period(period);
            if (sets_position) {
                EXPECT_EQ(machine.home_axis(home_mode::set_position, 700), 0);
            }
            // The falling targets take the axis through the end of its period again and again:
            // from 2000 to 1500 it covers 2000 units with a period of 2500, and 3100 with 3600.
            for (const float position : {2000, 1500, 1000, 500, 900})
                machine.go_to(position);
            increments = machine.motor.increments();
        }
        EndlessMachine machine(record, attributes, increments);
        // The new machine starts with the 3600 of its attributes, so the period comes before the
        // restore, which then works in the range the axis was left in.
        machine.set_period(period);
        ASSERT_EQ(machine.home_axis(home_mode::restore, 0), 0);
        EXPECT_NEAR(machine.actual.Position, 900, 2);
    }
}

// The encoder's range is 8000 units. The first axis travels to 32,000; the second covers 12,200
// units from its homing at 100, going forward to each target.
INSTANTIATE_TEST_SUITE_P(Axes, EndlessPosition,
                         testing::Values(Way{"", 0, {3000, 32'000}}, Way{R"(PLCopen_ModPos="3600,1")",
                                                                         3600,
                                                                         {3000, 2000, 900, 300, 1500}}));

} // namespace
