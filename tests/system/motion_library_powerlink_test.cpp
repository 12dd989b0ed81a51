// Function blocks on a drive behind POWERLINK that does what it is told: it can go and come back.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "motion_blocks.h"

#include "actions.h"
#include "drive_status.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

using namespace bench;

namespace
{

// Drives the motion blocks against a simulated drive at node 3 of a POWERLINK bus and checks both
// sides: the outputs of the blocks and what was written to the drive. A program in task class 2
// calls the four common blocks, and the tests change inputs between runs of the controller. Most
// tests begin with home_axis(), which leaves the axis switched on and homed. Derived fixtures
// change only the attributes of the axis, and so its period, its scale or the task class of its
// cyclic data.
class BlocksOnPowerlink : public testing::Test
{
protected:
    explicit BlocksOnPowerlink(const std::string& attributes = R"(PLCopen_ModPos="3600,1")")
        : axis(powerlink_axis(plc, "gAxis1", bus, 3, {.simulation = "OFF", .attributes = attributes}))
    {}

    void SetUp() override
    {
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.start();
        plc.program(2, [&] {
            plc.call(power);
            plc.call(home);
            plc.call(move);
            plc.call(reset);
        });
    }

    // Can be called again after an error. It leaves power.Enable set but takes home.Execute back;
    // the home block notices that only in a later cycle, so a test lets the controller run before
    // it sets Execute anew. A failed ASSERT leaves only this method, not the test that called it.
    void home_axis()
    {
        power.Enable = true;
        ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 60s))
            << power.ErrorID << plc.logbook().text();
        home.Execute = true;
        ASSERT_TRUE(plc.run_until([&] { return home.Done; }, 10s)) << home.ErrorID;
        home.Execute = false;
    }

    /// What the library writes when it brings the axis up.
    void expect_initialised(int times)
    {
        // The drive counts writes over the whole test, also across a loss of power, so a second
        // start of the axis is expected as 2 and not as 1.
        EXPECT_EQ(drive.written(parid::automat_message_mode), times);
        EXPECT_EQ(drive.get<uint32_t>(parid::automat_message_mode), 2U);
        EXPECT_EQ(drive.written(parid::basis_movements_position_period), times);
        // The period is the first number of PLCopen_ModPos, so this check fits only the fixtures
        // with "3600,1".
        EXPECT_EQ(drive.get<uint32_t>(parid::basis_movements_position_period), 3600U);
        EXPECT_EQ(drive.written(parid::limit_ignore_sw_ends), times);
        EXPECT_EQ(drive.get<uint8_t>(parid::limit_ignore_sw_ends), 1);
    }

    // The cycle time is a parameter because it depends on the task class that serves the cyclic
    // data, while both blocks here are called in task class 2 either way.
    void read_torque(Usec data_cycle)
    {
        home_axis();
        MC_ReadActualTorque_typ torque{.Axis = &axis, .Enable = true};
        MC_KQ_CyclicReadDataInfo_typ info{.Axis = &axis, .Enable = true};
        plc.program(2, [&] {
            plc.call(torque);
            plc.call(info);
        });
        ASSERT_TRUE(plc.run_until([&] { return torque.Valid; }, 5s)) << torque.ErrorID;
        EXPECT_EQ(drive.get<uint16_t>(parid::cyclic_from_drive_parid), parid::motor_torque);
        EXPECT_EQ(Usec(info.CycleTime), data_cycle);
        const float value = -2.5F;
        drive.set(parid::motor_torque, value);
        // Long enough for three cycles even where the data come every 10 ms.
        plc.run(30ms);
        EXPECT_EQ(torque.Torque, value);
        plc.stop(); // the programs use variables of this function
    }

    // The order of these members matters: the bus comes from the controller, the drive from the
    // bus, and the constructor needs controller and bus for the axis. The blocks then take the
    // address of the axis.
    Controller plc;
    PlkBus& bus = plc.bus("IF1", 1ms);
    SimulatedDrive& drive = bus.drive(3);
    DRX40AXIS_typ& axis;
    MC_Power_typ power{.Axis = &axis};
    MC_Home_typ home{.Axis = &axis, .HomingMode = home_mode::direct};
    MC_Reset_typ reset{.Axis = &axis};
    MC_MoveAbsolute_typ move{.Axis = &axis,
                             .Position = 100,
                             .Velocity = 1000,
                             .Acceleration = 2000,
                             .Deceleration = 2000,
                             .Direction = move_direction::negative};
};

TEST_F(BlocksOnPowerlink, IsSwitchedOnAndOff)
{
    home_axis();
    EXPECT_EQ(drive.written(parid::controller_command), 1);
    EXPECT_EQ(drive.get<uint16_t>(parid::controller_command), 258);
    plc.run(10ms);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::standstill);

    MC_Power_typ second{.Axis = &axis, .Enable = true};
    // The first power block still holds the axis, so another one on the same axis gets an error
    // and does not take over.
    plc.in_cycle(2, [&] { plc.call(second); });
    EXPECT_EQ(second.ErrorID, 29238);

    power.Enable = false;
    ASSERT_TRUE(plc.run_until([&] { return !power.Busy; }, 5s));
    EXPECT_EQ(drive.written(parid::quickstop), 1);
    plc.run(10ms);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::disabled);
}

TEST_F(BlocksOnPowerlink, HomedAxisThatIsNotHomedAgainGivesAnError)
{
    home_axis();
    plc.run(10ms);
    drive.refuse(parid::start_homing, 1002, 0, 1);
    home.Position = 500;
    home.Execute = true;
    // Waiting for either output lets a homing that wrongly succeeds fail at the check of the
    // number below, without using up the whole time.
    ASSERT_TRUE(plc.run_until([&] { return home.Done || home.Error; }, 10s));
    EXPECT_EQ(home.ErrorID, 29214);
    // The cycles that pass until the reset is done also show the home block a low Execute, so
    // home_axis() can start it again.
    home.Execute = false;
    reset.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return reset.Done; }, 10s)) << reset.ErrorID;
    home_axis();
}

TEST_F(BlocksOnPowerlink, MovementEndsWithItsDriveAndStartsAgainAfterAReset)
{
    home_axis();
    expect_initialised(1);
    move.Execute = true;
    ASSERT_TRUE(
        plc.run_until([&] { return drive.written(parid::basis_movements_start_in_period) == 1; }, 5s));
    // Time for a second start or direction to show up, if one were sent by mistake; the direction
    // is expected exactly once for this movement.
    plc.run(20ms);
    EXPECT_TRUE(move.Busy);
    EXPECT_EQ(drive.written(parid::basis_movements_period_direction), 1);

    drive.power_off();
    ASSERT_TRUE(plc.run_until([&] { return move.Error; }, 5s));
    EXPECT_EQ(move.ErrorID, 29265);
    plc.run(10ms);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::error_stop);
    // Without this the inputs would still be set when the drive returns, and the blocks would see
    // no rising edge for the new attempt.
    move.Execute = power.Enable = false;

    drive.power_on(platform::powerlink::boot_state::boot_loader);
    // The drive begins in its boot loader, so the axis must go through the whole network start
    // before a reset can succeed.
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 1; }, 60s));
    reset.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return axis.plcopen_state == plcopen_state::disabled; }, 10s))
        << reset.ErrorID << " " << int(axis.message.errors) << " " << axis.message.shown.number;
    home_axis();
    move.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return drive.written(parid::basis_movements_start_in_period) == 2; }, 5s))
        << move.ErrorID;
    EXPECT_EQ(drive.written(parid::basis_movements_period_direction), 2);
    EXPECT_EQ(drive.get<uint8_t>(parid::basis_movements_period_direction), 1);
    expect_initialised(2);
    EXPECT_EQ(axis.network.os_started, 0); // acknowledged
}

TEST_F(BlocksOnPowerlink, ErrorOfTheDriveEndsTheMovementUntilItIsAcknowledged)
{
    home_axis();
    move.Execute = true;
    // The movement has to be under way before the error comes, as it is the running block that
    // must report it.
    plc.run(40ms);
    drive.raise_error(4007, 7);
    ASSERT_TRUE(plc.run_until([&] { return move.Error; }, 1s));
    plc.run(50ms);
    EXPECT_EQ(axis.message.errors, 1);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::error_stop);

    move.Execute = false;
    reset.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return reset.Done; }, 1s));
    // Execute was low during the reset, so this is a new edge and the same block starts a second
    // movement.
    move.Execute = true;
    EXPECT_TRUE(plc.run_until([&] { return move.Done; }, 1s)) << move.ErrorID;
}

class LinearAxisOnPowerlink : public BlocksOnPowerlink
{
protected:
    LinearAxisOnPowerlink() : BlocksOnPowerlink(R"(PLCopen_ModPos="0,100")") {}
};

TEST_F(LinearAxisOnPowerlink, IsHomedWhenTheDriveSaysSo)
{
    home_axis();
    MC_ReadActualPosition_typ position{.Axis = &axis, .Enable = true};
    plc.program(2, [&] { plc.call(position); });
    // The factor of 100 makes 1234.5 of this, which goes to the drive as 1235 units. Read back,
    // 1235 units are 12.35, so the position differs from the one asked for in the third decimal.
    home.Position = 12.345F;
    plc.run(20ms);
    for (const auto& [mode, flags] : {std::pair{1, 0}, {5, 8}}) {
        SCOPED_TRACE(mode);
        // The status is set before Execute, so the drive reports an active homing from the start
        // and the block has to stay busy until the bit goes.
        drive.set<uint32_t>(parid::general_status, general_status::HOMING_ACTIVE);
        home.HomingMode = static_cast<uint8_t>(mode);
        home.Execute = true;
        plc.run(100ms);
        EXPECT_TRUE(home.Busy) << home.ErrorID;
        EXPECT_EQ(drive.get<int32_t>(parid::start_homing), 1235);
        // The parameter is 64 bits wide: the position is in the lower half, and the flags are in
        // the second byte of the upper half. For the pair {5, 8} the upper half is 8 << 8 = 2048.
        EXPECT_EQ(drive.get<uint64_t>(parid::start_homing) >> 32, uint64_t(flags)
                                                                      << 8); // mode of the drive 0

        // The position is in place before the homing bit is cleared, so it is already there when
        // the block reports done.
        drive.input().monitor[0].position = 1235;
        drive.set<uint32_t>(parid::general_status, 0);
        ASSERT_TRUE(plc.run_until([&] { return home.Done; }, 1s)) << home.ErrorID;
        plc.run(20ms);
        EXPECT_FLOAT_EQ(position.Position, 12.35F);
        EXPECT_TRUE(position.Valid);
        home.Execute = false;
        // The block must see Execute low before the next pass raises it again.
        plc.run(20ms);
    }
    plc.stop(); // the program uses variables of this function
}

TEST_F(BlocksOnPowerlink, TorqueComesWithTheCyclicData) { read_torque(1ms); }

// Moves the cyclic data from the bus cycle of 1 ms to task class 3, for which the test expects a
// cycle of 10 ms.
class CyclicDataInAnotherTaskClass : public BlocksOnPowerlink
{
protected:
    CyclicDataInAnotherTaskClass()
        : BlocksOnPowerlink(R"(PLCopen_ModPos="3600,1" PLCopen_CyclicData_TaskClass="3")")
    {}
};

TEST_F(CyclicDataInAnotherTaskClass, IsServedThere) { read_torque(10ms); }

} // namespace
