// How an emulated slave moves under MC_CamIn and MC_CamOut.

#include "axis_parameters.h"
#include "cam_in_out.h"
#include "cams.h"
#include "coupled_axes.h"

#include "error_numbers.h"
#include "parameter_ids.h"

#include <functional>

namespace
{

/// The cams of the slave's drive. All have a master period of 1000.
enum Cam : uint8_t
{
    line_once = 1, ///< to 500
    line,          ///< to 500, periodic
    parabola,      ///< x² / 5000, to 200, periodic
    steep_once,    ///< a line to 800
    not_loaded
};

// Calls two MC_CamIn and one MC_CamOut for the same slave in every cycle. The tests set inputs,
// give edges and move the master; since an output may last a single call, the program counts some
// of them as they pass.
class CamMachine : public CoupledMachine
{
public:
    explicit CamMachine(const MachineSetup& setup = {}) : CoupledMachine(setup)
    {
        start();
        EXPECT_EQ(download_cam(plc, *slave.axis, line_once, line_cam(1000, 500)), 0);
        EXPECT_EQ(download_cam(plc, *slave.axis, line, line_cam(1000, 500), true), 0);
        EXPECT_EQ(download_cam(plc, *slave.axis, parabola, cam_of(1000, 200, {{{0, 0, 2e-4F}, 1000}}), true),
                  0);
        EXPECT_EQ(download_cam(plc, *slave.axis, steep_once, line_cam(1000, 800)), 0);
        plc.program(1, [this] {
            plc.call(cam);
            plc.call(second);
            plc.call(out);
            ends += cam.EndOfProfile + second.EndOfProfile;
            calls_in_sync += cam.InSync;
        });
    }
    // The program uses the blocks of this class, which are destroyed before the base class with
    // its controller, so it has to stop first.
    ~CamMachine() { plc.stop(); }

    /// Gives a block an edge, and returns when the drive has its lists or the block has ended.
    void execute(MC_CamIn_typ& block)
    {
        raise(block.Execute);
        plc.cycles(60);
        // The slave stands still once its approach is over. With a running master it may follow at
        // once and never stand, so then this does not wait.
        EXPECT_TRUE(until([&] { return slave.speed() == 0 || master.speed() != 0; }));
        plc.cycles(60);
    }

    /// Moves the master, and returns where the slave is then.
    int slave_at(float position, uint8_t direction = move_direction::positive)
    {
        move_to(master, position, 1000, direction);
        return slave.position();
    }

    MC_CamIn_typ cam{.Master = master,
                     .Slave = slave,
                     .MasterOffset = 1000,
                     .MasterScaling = 1,
                     .SlaveScaling = 1,
                     .CamTableID = line};
    // Copies the inputs when the machine is built and must therefore stand below `cam`; what a
    // test sets in `cam` later does not reach it.
    MC_CamIn_typ second = cam;
    MC_CamOut_typ out{.Slave = slave};
    int ends = 0;
    int calls_in_sync = 0;
};

TEST(CamIn, ASlaveMovesToItsOffsetWithinLimitsThatHaveBeenLowered)
{
    using namespace plcopen_parameter;
    for (const int16_t limit : {max_velocity_appl, max_acceleration_appl, max_deceleration_appl}) {
        SCOPED_TRACE(limit);
        CamMachine machine;
        MC_WriteParameter_typ lower{.Axis = machine.slave, .ParameterNumber = limit, .Value = 5000};
        ASSERT_EQ(execute_to_result(machine.plc, lower), 0);
        machine.cam.SlaveOffset = 100;
        machine.execute(machine.cam);
        EXPECT_EQ(machine.cam.ErrorID, 0);
        // The offset of 100 and half of the 500 units since the start make 350.
        EXPECT_EQ(machine.slave_at(1500), 350);
    }
}

TEST(CamIn, ACamThatIsNotPeriodicRunsOnceAndCanBeCoupledAgain)
{
    CamMachine machine;
    MC_CamIn_typ& cam = machine.cam;
    cam.CamTableID = line_once;
    for (const float start : {1000.0F, 4000.0F}) {
        cam.MasterOffset = start;
        machine.ends = 0;
        machine.execute(cam);
        // In the second round the slave comes from 500, where the first cam ended, so 0 shows that
        // the approach took it back to its offset.
        EXPECT_EQ(machine.slave_at(start - 5), 0);
        EXPECT_TRUE(cam.Busy && !cam.InSync);
        EXPECT_EQ(machine.slave_at(start + 504), 252);
        EXPECT_TRUE(cam.InSync && machine.ends == 0);
        EXPECT_EQ(machine.slave_at(start + 1500), 500);
        // The end has passed long ago, so `EndOfProfile` is off again and only the counter still
        // shows that it came once.
        EXPECT_FALSE(cam.InSync || cam.Busy || cam.Error || cam.CommandAborted || cam.EndOfProfile);
        EXPECT_EQ(machine.ends, 1);
        EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::standstill);
    }
    EXPECT_EQ(machine.slave.first_error(), 0);
}

TEST(CamIn, ACamThatIsNotPeriodicEndsOnePeriodBeforeItsStartWithAMasterThatTurnsRound)
{
    CamMachine machine;
    machine.cam.CamTableID = line_once;
    machine.execute(machine.cam);
    EXPECT_EQ(machine.slave_at(1400), 200);
    // Before its start the cam goes on for one period: 600 units back the slave is at -600 / 2 =
    // -300. That period ends at the master's 0 with -500, where the slave then stays.
    EXPECT_EQ(machine.slave_at(400, move_direction::negative), -300);
    EXPECT_TRUE(machine.cam.InSync);
    EXPECT_NEAR(machine.slave_at(-500, move_direction::negative), -500, 1);
    EXPECT_FALSE(machine.cam.Busy || machine.cam.Error);
    EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::standstill);
}

TEST(CamIn, APeriodicCamFollowsEveryKindOfMasterBothWays)
{
    const struct
    {
        const char* name;
        MasterOn master;
        uint16_t parameter;
    } rows[] = {
        {"same drive", MasterOn::same_drive},
        {"other drive", MasterOn::other_drive},
        {"parameter of the slave's drive", MasterOn::same_drive, parid::vax_position},
        {"parameter of another drive", MasterOn::other_drive, parid::position_controller_set_position},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        CamMachine machine({.master = row.master});
        MC_CamIn_typ& cam = machine.cam;
        cam.MasterParID = row.parameter;
        if (row.parameter == parid::vax_position)
            cam.Master = nullptr;
        cam.CamTableID = parabola;
        cam.StartMode = cam_in_start::relative;
        cam.MasterOffset = 100;
        cam.SlaveOffset = 30;
        cam.MasterScaling = 2;
        cam.SlaveScaling = -3;
        // The start is relative: 400 + 100 = 500 for the master and 70 + 30 = 100 for the slave.
        // Each period is 1000 * 2 long and moves the slave by 200 * -3 = -600.
        machine.move_to(machine.master, 400);
        machine.move_to(machine.slave, 70);
        machine.execute(cam);
        EXPECT_EQ(machine.slave.position(), 100);
        // The approach may make longer steps, so only the coupled run is measured from here.
        machine.slave.longest_step = 0;

        // 1000 units are half a period: the cam is read at 500, gives 50, and -3 times that is
        // -150.
        EXPECT_NEAR(machine.slave_at(500 + 1000), 100 - 150, 1);
        // Two whole periods give -1200; the remaining 400 read the cam at 200, which gives 8 and
        // so -24.
        EXPECT_NEAR(machine.slave_at(500 + 2 * 2000 + 400), 100 - 1200 - 24, 1);
        EXPECT_EQ(machine.ends, 2);
        EXPECT_NEAR(machine.slave_at(500 + 2000 + 1000, move_direction::negative), 100 - 600 - 150, 1);
        EXPECT_LE(machine.slave.longest_step, 1);
        EXPECT_TRUE(cam.InSync && !machine.slave.has_errors());
    }
}

TEST(CamIn, PeriodicAxesCountFromTheirPeriodsAlsoAcrossTheEndOfTheCounter)
{
    for (const float home : {0.0F, 2'147'479'552.0F}) { // a period before 2^31
        CamMachine machine({.master_axis = {.period = 4096}, .slave_axis = {.period = 4096}});
        machine.make_ready(machine.master, home);
        machine.make_ready(machine.slave, home);
        const int32_t base = machine.slave.position();
        machine.move_to(machine.master, 1200);
        machine.move_to(machine.slave, 4000);
        machine.cam.SlaveOffset = 3900;
        machine.execute(machine.cam);
        EXPECT_EQ(machine.slave_at(990) - base, 3900) << "the start comes in the master's next period";
        // The master is 1500 beyond its start, which gives 750. The sum is past the slave's period
        // of 4096, and the position counts on instead of beginning again at 0.
        EXPECT_EQ(machine.slave_at(2500) - base, 3900 + 750);
        EXPECT_EQ(machine.ends, 1);
    }
}

TEST(CamIn, ItStartsWithinTheCamWithoutAMovementOfTheSlave)
{
    CamMachine machine;
    machine.move_to(machine.slave, 70);
    machine.cam.CamTableID = parabola;
    machine.cam.StartMode = cam_in_start::within_cam;
    machine.cam.MasterOffset = 500;
    machine.execute(machine.cam);
    EXPECT_TRUE(machine.cam.InSync);
    EXPECT_NEAR(machine.slave.position(), 70, 1);
    // The cam was entered at 500, where the parabola is 50, so 200 - 50 = 150 are left of it; the
    // next 500 units begin a new period and add 50.
    EXPECT_NEAR(machine.slave_at(1000), 70 + 150 + 50, 1);
    EXPECT_EQ(machine.ends, 1);
}

TEST(CamIn, ANewEdgeChangesTheCamAtTheEndOfThePeriod)
{
    const struct
    {
        const char* name;
        bool other_instance;
        uint8_t cam;
        float scaling;
        // What the slave gains from 3000 on, half a period and three periods later. The parabola
        // gives 50 and 600; the single steep cam gives 400 and then stops at 800.
        int after_half, after_three;
    } rows[] = {
        {"another cam", true, parabola, 1, 50, 600},
        {"another cam by the same instance", false, parabola, 1, 50, 600},
        {"another scaling", true, line, 2, 500, 3000},
        {"another scaling by the same instance", false, line, 2, 500, 3000},
        {"a last period", true, steep_once, 1, 400, 800},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        CamMachine machine;
        machine.execute(machine.cam);
        // This is within the second period, which runs from 2000 to 3000, so the change has to
        // wait until 3000.
        machine.slave_at(2300);
        MC_CamIn_typ& block = row.other_instance ? machine.second : machine.cam;
        block.CamTableID = row.cam;
        block.SlaveScaling = row.scaling;
        machine.execute(block);
        EXPECT_EQ(machine.cam.CommandAborted, row.other_instance);

        EXPECT_EQ(machine.slave_at(2900), 950);
        EXPECT_TRUE(block.Busy && !block.InSync);
        EXPECT_EQ(machine.ends, 1);
        EXPECT_NEAR(machine.slave_at(3500), 1000 + row.after_half, 1);
        EXPECT_TRUE(block.InSync);
        EXPECT_EQ(machine.ends, 2);
        EXPECT_NEAR(machine.slave_at(6000), 1000 + row.after_three, 1);
        EXPECT_EQ(block.Busy, row.cam != steep_once);
        EXPECT_FALSE(block.Error || machine.slave.has_errors());
    }
}

TEST(CamIn, ARefusedEdgeLeavesTheCouplingAloneUntilCamOut)
{
    CamMachine machine;
    machine.execute(machine.cam);
    machine.run_at(machine.master, 1000);
    ASSERT_TRUE(machine.until([&] { return machine.cam.InSync; }));

    // The parameter of the slave's own drive goes with a null `Master`; here an axis is still
    // given, and the edge is refused.
    machine.second.MasterParID = parid::vax_position;
    machine.execute(machine.second);
    EXPECT_EQ(machine.second.ErrorID, error::movement_not_allowed);
    machine.second.MasterParID = 0;
    machine.second.CamTableID = not_loaded;
    machine.execute(machine.second);
    EXPECT_EQ(machine.second.ErrorID, error::input_parameter_invalid);
    EXPECT_TRUE(machine.cam.InSync);
    machine.cam.CamTableID = 15;
    machine.execute(machine.cam);
    EXPECT_EQ(machine.cam.ErrorID, error::cam_table_id_invalid);
    EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::synchronized_motion);

    machine.raise(machine.out.Execute);
    ASSERT_TRUE(machine.until([&] { return machine.out.Done; })) << machine.out.ErrorID;
    machine.stop(machine.master);
    // CamOut leaves the slave running at the speed it had, half of the master's 1000, although the
    // master has stopped.
    EXPECT_NEAR(machine.slave.speed(), 500, 1);
    EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::continuous_motion);
    machine.raise(machine.out.Execute);
    EXPECT_EQ(machine.out.ErrorID, error::movement_not_allowed);

    // The slave that runs on is brought back for the next coupling.
    machine.cam.CamTableID = line;
    machine.cam.MasterOffset = 5000;
    machine.execute(machine.cam);
    EXPECT_EQ(machine.slave_at(5400), 200);
}

TEST(CamIn, ACamThatIsOverBeforeItIsSeenStillShowsInSyncAndEnds)
{
    CamMachine machine;
    machine.cam.CamTableID = cam_in_table::line_once;
    // With this scaling the cam lasts only two cycles at the master's speed, yet `InSync` has to
    // appear, for exactly one call.
    machine.cam.MasterScaling = 2;
    machine.run_at(machine.master, 1000);
    machine.cam.StartMode = cam_in_start::within_cam;
    machine.cam.MasterOffset = 0;
    machine.pulse(machine.cam.Execute);
    ASSERT_TRUE(machine.until([&] { return !machine.cam.Busy; }));
    EXPECT_EQ(machine.calls_in_sync, 1);
    EXPECT_FALSE(machine.cam.Error || machine.cam.EndOfProfile);
    EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::standstill);
}

TEST(CamIn, TheApproachCanBeReplacedAndLeavesLaterMovesTheirSpeed)
{
    CamMachine machine;
    machine.move_to(machine.slave, 100, 1000);
    machine.cam.SlaveOffset = 30'000;
    machine.raise(machine.cam.Execute);
    ASSERT_TRUE(machine.until([&] { return machine.slave.position() > 1000; }));
    machine.cam.SlaveOffset = 5000;
    machine.cam.CamTableID = not_loaded;
    // The approach to 5000 replaces the one to 30'000 while the slave moves. It is completed
    // although the cam is missing; then the block ends with the error and the slave is at rest.
    machine.raise(machine.cam.Execute);
    ASSERT_TRUE(machine.until([&] { return !machine.cam.Busy; }));
    EXPECT_EQ(machine.cam.ErrorID, error::input_parameter_invalid);
    EXPECT_EQ(machine.slave.position(), 5000);
    EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::standstill);

    machine.slave.longest_step = 0;
    machine.move_to(machine.slave, 5500, 1000);
    // At 1000 units per second a cycle makes steps of about 1; a speed left over from the approach
    // would show as longer ones.
    EXPECT_LE(machine.slave.longest_step, 2);
}

TEST(CamIn, AVirtualSlaveIsCoupledAgainAfterEveryKindOfEnd)
{
    CamMachine machine;
    MC_CamIn_typ& cam = machine.cam;
    // From here the roles are exchanged: `machine.slave` leads and `machine.master` follows.
    std::swap(cam.Master, cam.Slave);
    machine.out.Slave = cam.Slave;
    cam.CamTableID = line_once;
    cam.StartMode = cam_in_start::relative;
    cam.MasterOffset = 100;
    cam.SlaveOffset = 10;
    // The following axis is stopped, uncoupled by CamOut, taken to the end of the cam, or its
    // block gets another master parameter. The last entry repeats the first, so that a coupling is
    // also made after the changed parameter.
    const std::function<void()> ends[] = {
        [&] { machine.stop(machine.master); }, [&] { machine.raise(machine.out.Execute); },
        [&] { machine.move_to(machine.slave, static_cast<float>(machine.slave.position() + 1000)); },
        [&] { cam.MasterParID = parid::vax_position; }, [&] { machine.stop(machine.master); }};
    for (const auto& end : ends) {
        const int start = machine.master.position();
        machine.raise(cam.Execute);
        machine.plc.cycles(200);
        EXPECT_TRUE(cam.Busy && !cam.InSync) << cam.ErrorID;
        machine.move_to(machine.slave, static_cast<float>(machine.slave.position() + 500));
        // The start is 100 ahead of the leading axis, so 500 units go 400 into the cam: that gives
        // 200, and the offset adds 10.
        EXPECT_EQ(machine.master.position() - start, 10 + 200);
        end();
        ASSERT_TRUE(machine.until([&] { return !cam.Busy; }));
        cam.MasterParID = 0;
    }
}

/// The edge comes in every cycle around the end of a single period. The new cam then either takes over or starts anew; a
/// block that comes too late for both shows an error, and no slave is left coupled without one.
TEST(CamIn, AChangeMayComeAtTheVeryEndOfTheLastPeriod)
{
    CamMachine machine;
    MC_CamIn_typ& cam = machine.cam;
    cam.StartMode = cam_in_start::within_cam;
    machine.run_at(machine.master, 1000);
    for (int delay = 10; delay < 40; ++delay) {
        cam.CamTableID = line_once;
        // The cam is entered at 970, so its last 30 units take 30 cycles, and the delays place the
        // new edge before, at and after that end.
        cam.MasterOffset = 970;
        machine.raise(cam.Execute);
        ASSERT_TRUE(machine.until([&] { return cam.InSync; })) << cam.ErrorID;
        machine.plc.cycles(delay);
        cam.CamTableID = line;
        machine.raise(cam.Execute);
        machine.plc.cycles(80);
        // The two outputs must agree: the new cam runs, or the block has ended with an error.
        EXPECT_EQ(cam.InSync, cam.Busy) << delay;
        EXPECT_EQ(machine.slave.speed() != 0, cam.Busy) << delay;
        EXPECT_EQ(machine.state_of(machine.slave) == plcopen_state::standstill, !cam.Busy) << delay;
        EXPECT_TRUE(cam.Busy || cam.Error) << delay;
        machine.stop(machine.slave);
    }
}

TEST(CamIn, ASinglePeriodThatComesTooLateShowsAnErrorAndNoInSync)
{
    CamMachine machine;
    MC_CamIn_typ& cam = machine.cam;
    cam.StartMode = cam_in_start::within_cam;
    cam.MasterOffset = 970;
    machine.second.CamTableID = cam_in_table::line_once;
    machine.run_at(machine.master, 1000);
    int too_late = 0;
    for (int delay = 10; delay < 60; ++delay) {
        SCOPED_TRACE(delay);
        const int length = delay % 2 != 0 ? 2 : 40; // the short one is over before it is seen
        machine.second.MasterScaling = machine.second.SlaveScaling = static_cast<float>(length);
        cam.CamTableID = line_once;
        const int32_t from = machine.slave.position();
        machine.raise(cam.Execute);
        ASSERT_TRUE(machine.until([&] { return cam.InSync; })) << cam.ErrorID;
        // Two delays share each wait: 10 and 11 both give 3 cycles, once with the long cam and
        // once with the short.
        machine.plc.cycles(delay / 2 - 2);
        machine.raise(machine.second.Execute);
        bool in_sync = false;
        // The comma expression notes `InSync` in every cycle before it asks for the end, because
        // the short cam may show it only briefly.
        ASSERT_TRUE(machine.until([&] { return in_sync |= machine.second.InSync, !machine.second.Busy; }));
        // The first cam adds 30 / 2 = 15 in both cases. The second adds its whole length if it
        // came in time and nothing if it was refused.
        if (machine.second.ErrorID == 0)
            EXPECT_NEAR(machine.slave.position() - from, 15 + length, 1);
        else
            EXPECT_NEAR(machine.slave.position() - from, 15, 1);
        EXPECT_EQ(in_sync, machine.second.ErrorID == 0);
        too_late += machine.second.ErrorID == error::movement_not_allowed;
        machine.plc.cycles(10);
    }
    // Both outcomes must occur among the 50 delays; otherwise the range would miss the moment in
    // question.
    EXPECT_GT(too_late, 0);
    EXPECT_LT(too_late, 50);
}

TEST(CamIn, APeriodThatEndsRightAfterTheStartShowsItsEnd)
{
    CamMachine machine;
    MC_CamIn_typ& cam = machine.cam;
    cam.StartMode = cam_in_start::within_cam;
    machine.run_at(machine.master, 1000);
    for (int rest = 1; rest < 12; ++rest) {
        // The cam is entered so that `rest` units are left, which pass in as many cycles. The next
        // end is 1000 cycles further, beyond what execute() waits here, so the counter must show
        // exactly 1.
        cam.MasterOffset = static_cast<float>(1000 - rest);
        machine.ends = 0;
        machine.execute(cam);
        EXPECT_EQ(machine.ends, 1) << rest;
        machine.stop(machine.slave);
    }
}

} // namespace
