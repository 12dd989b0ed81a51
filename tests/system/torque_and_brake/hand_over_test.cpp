// Cyclic moves that take the axis from torque control.

#include "servo_axis.h"

#include "cyclic_moves.h"
#include "torque_control.h"

namespace torque_and_brake::hand_over
{

// Checks the order of the commands when a cyclic move takes the axis while torque control is
// running or only ready to start. Each test brings the blocks into the starting situation, clears
// the record with `written()`, enables the next move and compares what `commands()` filters out of
// the new writes. Only parameter numbers and their order are compared, not the values.
struct TorqueHandOver : ServoAxis
{
    void SetUp() override
    {
        ServoAxis::SetUp();
        use(torque);
        // The cyclic moves are called in program class 1, apart from the torque block, which `use`
        // puts into class 2.
        plc.program(1, [this] { plc.call(speed), plc.call(position); });
    }

    /// Returns the commands among what has been written.
    std::vector<int> commands()
    {
        std::vector<int> par_ids;
        for (const Entry& entry : written()) {
            if (entry.par_id == torque_command || entry.par_id == halt || entry.par_id == channel_source)
                par_ids.push_back(entry.par_id);
        }
        return par_ids;
    }

    static constexpr int torque_command = parid::torque_control_command;
    static constexpr int halt = parid::halt_with_deceleration;
    static constexpr int channel_source = parid::receive_config_master1;

    MC_KQ_TorqueControl_typ torque{.Axis = &axis, .Torque = 2, .PosVelocityLimit = 10};
    MC_KQ_MoveCyclicVelocity_typ speed{.Axis = &axis, .Velocity = 1};
    MC_KQ_MoveCyclicPosition_typ position{.Axis = &axis};
};

TEST_F(TorqueHandOver, CyclicMoveEndsTorqueControlWithItsStart)
{
    torque.Enable = torque.Start = true;
    ASSERT_TRUE(until([&] { return moves(); }));
    calls(20);
    written();
    ASSERT_EQ(enable(position), 0);
    // The new source is connected before torque control is ended, and no halt comes in between.
    EXPECT_EQ(commands(), (std::vector{channel_source, torque_command}));
    EXPECT_TRUE(until([&] { return torque.CommandAborted; }));
}

TEST_F(TorqueHandOver, SpeedThatRunsOnBeforeTheTorqueStartsIsHaltedForAPosition)
{
    ASSERT_EQ(enable(speed), 0);
    torque.Enable = true;
    ASSERT_TRUE(until([&] { return torque.ReadyToStart; }));
    // `Start` was never set, so the axis still moves at the speed of the first block although
    // torque control is ready.
    ASSERT_TRUE(moves());
    written();
    ASSERT_EQ(enable(position), 0);
    // Here the torque command comes first, and the halt must precede the new source because the
    // old speed is still running.
    EXPECT_EQ(commands(), (std::vector{torque_command, halt, channel_source}));
}

TEST_F(TorqueHandOver, SpeedFromAParameterIsHaltedBeforeAPositionIsAddedToIt)
{
    MC_KQ_MoveCyclicPositionExt_typ sum{
        .Axis = &axis, .SetValueParID = parid::vax_position, .AdditiveParID = parid::vax_position};
    use(sum);
    speed.SetValueParID = parid::position_controller_set_speed;
    ASSERT_EQ(enable(speed), 0);
    torque.Enable = true;
    ASSERT_TRUE(until([&] { return torque.ReadyToStart; }));
    written();
    ASSERT_EQ(enable(sum), 0);
    // The list ends with the halt: by the time `sum` is active, no new source for master 1 has
    // been written.
    EXPECT_EQ(commands(), (std::vector{torque_command, halt}));
}

} // namespace torque_and_brake::hand_over
