// The questions that a program may ask the slave's drive at any time: what a compensation would come to, and where the
// automat is.

#include "cams.h"
#include "coupled_axes.h"

#include "automat_control.h"
#include "gears.h"

#include "error_numbers.h"
#include "parameter_ids.h"

using namespace std::chrono_literals;

namespace
{

using Check = MC_KQ_CheckAutCompensation_typ;
using namespace compensation_check;

// Checks what the slave's drive answers about a compensation and about the position of its
// automat. The fixtures give master and slave different units, so that an answer in the wrong
// units stands out. Most tests build their inputs with farthest_way, run them through answer_to,
// and then use the way found as the yardstick for later questions. The last test plays the drive
// itself by setting its parameters.
class AutomatQueries : public CoupledAxes
{
protected:
    AutomatQueries() : CoupledAxes({.master_axis = {.units = 4}, .slave_axis = {.period = 3600, .units = 10}})
    {}

    /// The slave has a second to get as far as it can.
    Check farthest_way(float acceleration)
    {
        // The master covers 1000 at a speed of 1000, which makes the second. From rest to rest the
        // slave then gets at most acceleration / 4 far, for example 200 with 800.
        return {.Master = master,
                .Slave = slave,
                .Mode = most_slave_distance,
                .MaxMasterSpeed = 1000,
                .CompMasterDistance = 1000,
                .CompMaxAccel1 = acceleration,
                .CompMaxAccel2 = acceleration};
    }

    float answer_to(Check check)
    {
        EXPECT_EQ(execute_to_result(plc, check), 0);
        return check.Distance;
    }
};

// With the gear of 10,000 to 1, a master speed of 25,000 becomes 25,000 * 4 * 10,000 = 1e9 slave
// units a second, hence the high limits.
struct AutomatOfFastSlave : CoupledAxes
{
    AutomatOfFastSlave()
        : CoupledAxes(
              {.master_axis = {.units = 4, .speed_limit = 1e5F, .acceleration_limit = 1e6F},
               .slave_axis = {
                   .period = 3'000'000, .units = 10, .speed_limit = 2e9F, .acceleration_limit = 1e11F}})
    {}
};

} // namespace

TEST_F(AutomatQueries, AnswersAreInUserUnitsAndFitEachOther)
{
    const float way = answer_to(farthest_way(800));
    EXPECT_GT(way, 100);
    EXPECT_LE(way, 200) << "half a second of acceleration, and as much of braking";

    Check check = farthest_way(800);
    // The farthest way back mirrors the way forward. A minimum velocity of -5000 lets the slave
    // reverse without becoming the limit itself.
    check.Mode = least_slave_distance;
    check.CompMinSlaveVelocity = -5000;
    EXPECT_NEAR(answer_to(check), -way, 0.1);
    check.Mode = least_master_distance;
    check.CompSlaveDistance = -way;
    EXPECT_NEAR(answer_to(check), 1000, 1);
    // Without a master the block has no units for it and takes the numbers as they are. Speed and
    // distance are then both unscaled, so one second still comes to 1000.
    check.Master = nullptr;
    EXPECT_NEAR(answer_to(check), 1000, 1);
    // With both distances given, the question is just whether they fit, and Distance stays 0. The
    // extra 10 keep rounding from deciding it.
    check.Mode = both_distances;
    check.CompMasterDistance = 1010;
    EXPECT_EQ(answer_to(check), 0);
    check.MasterFactor = -1;
    EXPECT_EQ(execute_to_result(plc, check), error::compensation_exceeds_limits);
    EXPECT_FALSE(slave.has_errors()) << slave.first_error();
}

TEST_F(AutomatQueries, EachOfSeveralBlocksGetsItsOwnAnswerBesideACouplingAndDownloads)
{
    const float way = answer_to(farthest_way(100));
    MC_GearIn_typ gear = {.Master = master, .Slave = slave, .RatioNumerator = 1, .RatioDenominator = 1};
    use(gear);
    Check checks[] = {farthest_way(100), farthest_way(200), farthest_way(300)};
    // This block asks about the axis with 4 units instead of 10, and must still find three times
    // the way in user units.
    checks[2].Slave = master;
    const CamProfile_typ cam = line_cam(100, 100);
    MC_KQ_DownloadCamProfileData_typ download = {.Axis = slave, .DataAddress = &cam.head, .Index = 1};
    MC_KQ_ReadAutPosition_typ position = {.Axis = slave};

    // Each is pulsed again in the call after its result.
    int results[5] = {};
    // Execute follows the Busy of the call before, so it falls once the block is at work and rises
    // again after the result. Done then lasts for one call, and each result is counted once.
    const auto repeat = [&](auto& block, int& count) {
        block.Execute = !block.Busy && count < 5;
        plc.call(block);
        EXPECT_EQ(block.ErrorID, 0);
        count += block.Done;
        return block.Done;
    };
    // The blocks run in task classes 1, 2 and 1, so questions from different classes overlap.
    for (int i = 0; i < 3; ++i)
        plc.program(1 + i % 2, [&, i] {
            if (repeat(checks[i], results[i])) {
                EXPECT_NEAR(checks[i].Distance, way * (i + 1), 1) << i;
            }
        });
    plc.program(1, [&] {
        repeat(download, results[3]);
        repeat(position, results[4]);
    });
    plc.cycles(50);
    gear.Execute = true;
    EXPECT_TRUE(until([&] { return std::ranges::min(results) == 5 && gear.InGear; })) << gear.ErrorID;
    EXPECT_FALSE(slave.has_errors()) << slave.first_error();
}

TEST_F(AutomatQueries, ANewEdgeAtAnyMomentIsAnsweredForItsOwnInputs)
{
    const float way = answer_to(farthest_way(100));
    Check check = farthest_way(0);
    use(check);
    // The second edge comes 0 to 44 cycles after the first and meets the first question at
    // different stages. An acceleration of 500 gives five times the way of 100, so a leftover
    // answer cannot pass.
    for (int moment = 0; moment < 45; ++moment) {
        check.CompMaxAccel1 = check.CompMaxAccel2 = 500;
        pulse(check.Execute);
        plc.cycles(moment);
        check.CompMaxAccel1 = check.CompMaxAccel2 = 100;
        raise(check.Execute);
        ASSERT_TRUE(until([&] { return !check.Busy; }));
        ASSERT_NEAR(check.Distance, way, 0.01) << "at " << moment << ", error " << check.ErrorID;
    }
}

TEST_F(AutomatQueries, ACheckThatIsRefusedDoesNotSpoilTheNext)
{
    Check check = farthest_way(100);
    // A speed of 0 gets past the block's own checks and is refused by the drive, as the different
    // error number shows.
    check.MaxMasterSpeed = 0;
    EXPECT_EQ(execute_to_result(plc, check), error::drive_error);
    const float way = answer_to(farthest_way(100));

    // 3e38 is a valid REAL, but multiplied by the 4 or 10 units of an axis it exceeds the largest
    // one, about 3.4e38. It must be refused just as NAN is.
    for (float Check::*input : {&Check::MaxMasterSpeed, &Check::CompMasterDistance, &Check::CompSlaveDistance,
                                &Check::CompMaxSlaveVelocity, &Check::CompMinSlaveVelocity,
                                &Check::CompMaxAccel1, &Check::CompMaxAccel2})
        for (const float value : {NAN, 3e38F}) {
            check = farthest_way(100);
            check.*input = value;
            EXPECT_EQ(execute_to_result(plc, check), error::input_parameter_invalid);
        }
    for (const int16_t mode : {0, 5}) {
        check = farthest_way(100);
        check.Mode = mode;
        EXPECT_EQ(execute_to_result(plc, check), error::input_parameter_invalid);
    }

    restart_slave_drive();
    EXPECT_EQ(answer_to(farthest_way(100)), way);
}

TEST_F(AutomatOfFastSlave, ItsPositionStaysWithinThePeriodAcrossTheWrap)
{
    MC_KQ_ReadAutPosition_typ position = {.Axis = master};
    EXPECT_EQ(execute_to_result(plc, position), error::drive_error) << "a virtual axis has none";
    position.Axis = slave;
    MC_GearIn_typ gear = {.Master = master, .Slave = slave, .RatioNumerator = 10000, .RatioDenominator = 1};
    use(gear);
    raise(gear.Execute);
    ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    // The slave travels way * 4 * 10,000 drive units: -1,000.25 gives -40,010,000, which lies
    // 1,990,000 into the period, or 199,000 for the user. The last way gives 2,160,020,000 and
    // passes 2^31. The remainder of the wrapped counter would be 105,270.4 there instead of 2,000,
    // because 2^32 is no multiple of the period.
    for (const auto& [way, in_period] :
         {std::pair{-1'000.25F, 199'000}, {53'000.25F, 201'000}, {54'000.5F, 2'000}}) {
        move_to(master, way, 25'000, way < 0 ? move_direction::negative : move_direction::positive);
        ASSERT_EQ(execute_to_result(plc, position), 0);
        EXPECT_EQ(position.Position, in_period) << way;
    }
    EXPECT_LT(slave.position(), 0);
}

TEST(CompensationCheck, SendsDriveUnitsAndAsksUntilTheDriveHasItsPlan)
{
    bench::Controller plc;
    auto& bus = plc.bus("IF1", 2ms);
    auto& drive = bus.drive(3);
    DRX40AXIS_typ& axis = powerlink_axis(plc, "gAxis1", bus, 3,
                                         {.simulation = "OFF", .attributes = R"(PLCopen_ModPos="0,10")"});
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    plc.start();
    // The parameters of the drive block that is booked first.
    enum : uint16_t
    {
        command = 0x9867,
        master_distance = 0x986F,
        slave_distance = 0x9877,
        entrance = 0x987F,
        exit = 0x9887,
        master_speed = 0x988F,
        most_speed = 0x9897,
        least_speed = 0x989F,
        acceleration_1 = 0x98A7,
        acceleration_2 = 0x98AF,
        status = 0x98B7,
        result = 0x98BF
    };
    // The master's values go out unscaled and the slave's times 10: 99.5 is sent as 100, -2.46 as
    // -25 and -7 as -70. The 0.04 comes to 0.4 drive units and gives way to the axis limit, just
    // as the 0 does.
    Check check = {nullptr, &axis, both_distances, 500, 99.5F, -2.46F, 3, 4, 0.04F, -7, 0, 30};
    drive.set<uint8_t>(status, 0);
    drive.set(result, 1234.0F);
    ASSERT_EQ(execute_to_result(plc, check), 0);
    EXPECT_EQ(check.Distance, 0);
    EXPECT_EQ(drive.get<uint16_t>(parid::function_block_create), 0x9807);
    EXPECT_EQ(drive.get<uint16_t>(command), 1);
    for (const auto& [parameter, value] :
         {std::pair{master_distance, 100}, {slave_distance, -25}, {entrance, 3}, {exit, 4}})
        EXPECT_EQ(drive.get<int32_t>(parameter), value) << parameter;
    for (const auto& [parameter, value] : {std::pair{master_speed, 500.0F},
                                           {most_speed, axis.limits.speed_pos},
                                           {least_speed, -70},
                                           {acceleration_1, axis.limits.accel_pos},
                                           {acceleration_2, 300}})
        EXPECT_EQ(drive.get<float>(parameter), value) << parameter;

    // The drive takes no new command while it is planning.
    drive.set<uint8_t>(status, 1);
    check.Mode = least_slave_distance;
    check.Execute = false;
    plc.program(1, [&] { plc.call(check); });
    // A second edge during the planning must not add a command. The count stays at 2 until the
    // status is back at 0, and then one more is written.
    for (int edge = 0; edge < 2; ++edge) {
        check.Execute = false;
        plc.cycles(2);
        check.Execute = true;
        plc.cycles(300);
        EXPECT_TRUE(check.Busy);
        EXPECT_EQ(drive.written(command), 2);
    }
    drive.set<uint8_t>(status, 0);
    ASSERT_TRUE(plc.run_until([&] { return !check.Busy; }, 1s));
    EXPECT_FLOAT_EQ(check.Distance, 123.4F);
    EXPECT_EQ(drive.written(command), 3);
    EXPECT_EQ(drive.written(slave_distance), 1);
    // The program refers to check, which is destroyed before plc.
    plc.stop();
}
