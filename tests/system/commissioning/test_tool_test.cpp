// The test tool takes an axis for itself while the user program goes on.

#include "actions.h"
#include "error_numbers.h"
#include "gears.h"
#include "jog.h"
#include "nc_object.h"
#include "parameter_ids.h"
#include "parid_access.h"
#include "support/coupled_axes.h"
#include "support/test_tool.h"

#include <random>

using namespace bench;
using test_support::TestTool;

namespace
{

// Lets a test tool take an axis away from the running user program, work on its own copy of the
// axis structure and give it back. The program keeps calling its blocks meanwhile, and act()
// stands for a program that calls actions without a block. Most tests follow the order take, act,
// give back, and then compare block outputs and the PLCopen state. While the tool has the axis,
// its values are read from tool.copy(); afterwards they are read from axis again.
class Commissioning : public CoupledAxes
{
protected:
    Commissioning() : CoupledAxes({.master = MasterOn::other_drive}) {}

    /// An action of the user program, without a block.
    uint16_t act(uint16_t subject, uint16_t action)
    {
        // Goes through the axis's own action table, so the status comes straight back; a busy
        // action is not repeated as a waiting block would do.
        nc_object* const object = axis.head.nc_object;
        return object->action_table->ncaction_hw(object, subject, action);
    }

    // Brings the axis from whatever state a test left it in to a known one: commands withdrawn,
    // controller off, then made ready and moved to 300. The exact position and standstill at the
    // end show that no old command still interferes.
    void expect_a_usable_axis()
    {
        for (MachineAxis* each : {&slave, &master})
            each->move.Execute = each->run.Execute = each->stop.Execute = each->home.Execute = false;
        // The blocks need some cycles to see their inputs low before the power goes.
        plc.cycles(20);
        slave.power.Enable = false;
        // Making the axis ready must start from a controller that is really off, or an earlier
        // fault could stay hidden.
        ASSERT_TRUE(until([&] { return axis.controller.on == 0; }));
        plc.cycles(20);
        ASSERT_NO_FATAL_FAILURE(make_ready(slave));
        ASSERT_NO_FATAL_FAILURE(move_to(slave, 300));
        EXPECT_EQ(slave.position(), 300);
        EXPECT_EQ(state_of(slave), plcopen_state::standstill);
    }

    DRX40AXIS_typ& axis = *slave.axis;
    TestTool tool{plc, axis};
};

TEST_F(Commissioning, BlocksOfTheProgramWaitUntilTheAxisIsBack)
{
    float speed = 0;
    MC_KQ_ReadParID_typ read{
        .Axis = &axis, .ParID = parid::max_speed_positive, .DataAddress = &speed, .DataType = any_data_type};
    use(read);
    ASSERT_NO_FATAL_FAILURE(tool.take());
    // A mark in the tool's copy: the homing that waits meanwhile must use its own Position and end
    // at 50, untouched by this 700.
    tool.copy().homing.offset = 700; // the tool's own
    slave.home.Position = 50;
    raise(slave.home.Execute);
    read.Execute = true;
    plc.run(1s);
    // Both commands were raised while the tool had the axis. They must neither fail nor finish
    // within the second, but stay busy and carry on after the return.
    EXPECT_TRUE(read.Busy);
    EXPECT_TRUE(slave.home.Busy);

    ASSERT_NO_FATAL_FAILURE(tool.give_back());
    EXPECT_TRUE(until([&] { return read.Done; }, 1s)) << read.ErrorID;
    EXPECT_EQ(speed, axis.limits.speed_pos);
    EXPECT_TRUE(until([&] { return slave.home.Done; }, 1s)) << slave.home.ErrorID;
    plc.cycles(20);
    EXPECT_EQ(slave.position(), 50);
    move_to(slave, 100);
}

TEST_F(Commissioning, TheProgramMayStopTheAxisButNotUseItsStructure)
{
    ASSERT_NO_FATAL_FAILURE(tool.take());
    uint32_t other_value = 0;
    // Points the tool's service at a variable that must stay 0. A read of the program that slipped
    // through to the tool's copy would write there.
    tool.copy().service.data_address = &other_value;
    axis.service.par_id = parid::general_status;
    // Actions that stop, halt, switch off, acknowledge or merely ask for the interface name are
    // accepted; the others are answered with busy. Switching off stands last, since the controller
    // is expected to be off after the loop.
    const struct
    {
        const char* name;
        uint16_t subject, action, status;
    } cases[] = {
        {"read a parameter", ncSERVICE, ncREAD, action_status::busy},
        {"type of a parameter", ncSERVICE, ncINFO, action_status::busy},
        {"create a data module", ncDATA_MODULE, ncSAVE, action_status::busy},
        {"send limits", ncLIMITS, ncINIT, action_status::busy},
        {"upload a data block", ncDATA_BLOCK, ncUPLOAD, action_status::busy},
        {"switch on", ncCONTROLLER, ncSWITCH_ON, action_status::busy},
        {"report an error to the drive", ncMESSAGE, ncERROR_REACTION, action_status::busy},
        {"stop", ncMOVE, ncSTOP, action_status::accepted},
        {"acknowledge", ncMESSAGE, ncACKNOWLEDGE, action_status::accepted},
        {"name of the interface", ncNETWORK, ncINTERFACE_NAME, action_status::accepted},
        {"acknowledge a restart", ncNC_SYS_RESTART, ncACKNOWLEDGE, action_status::accepted},
        {"halt", ncBASIS_MOVE, ncHALT, action_status::accepted},
        {"switch off", ncCONTROLLER, ncSWITCH_OFF, action_status::accepted},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(act(test.subject, test.action), test.status) << test.name;
        // Gives an accepted action time to take effect before the next one is tried.
        plc.run(20ms);
    }
    EXPECT_EQ(tool.copy().controller.on, 0);
    EXPECT_EQ(other_value, 0u);
}

/// Its result would come into the tool's copy.
TEST_F(Commissioning, TheToolWaitsForATransferOfTheProgram)
{
    char memory[1000] = {};
    axis.data_block = {
        .block_par_id = parid::general_status, .buffer_length = sizeof memory, .buffer = memory};
    // Holding the idle task fixes the order: the request of the tool is already pending when the
    // program starts its transfer, and neither gets ahead by chance.
    plc.hold("Drx40NcIdleTask");
    tool.ask();
    plc.run(50ms); // the idle task will take it first
    ASSERT_EQ(act(ncDATA_BLOCK, ncREAD), action_status::accepted);
    plc.release("Drx40NcIdleTask");
    ASSERT_TRUE(until([&] { return tool.has_axis(); }, 10s));
    // By the time the tool has the axis, the transfer must have ended, with or without an error,
    // and must have reported so in the program's own structure.
    EXPECT_TRUE(axis.data_block.done || axis.data_block.error);
}

TEST_F(Commissioning, TheFirstStopOfTheProgramStopsTheToolsMovement)
{
    ASSERT_NO_FATAL_FAILURE(tool.take());
    ASSERT_EQ(tool.act(ncPOS_MOVE, ncINIT_AND_START), action_status::accepted);
    ASSERT_TRUE(until([&] { return tool.copy().status.speed > 1000; }, 5s));
    MC_Stop_typ stop{.Axis = &axis, .Deceleration = slave.acceleration, .Execute = true};
    use(stop);
    // The block gets a single edge, so the stop has to work at the first attempt although the tool
    // owns the movement.
    EXPECT_TRUE(until([&] { return stop.Done; }, 10s)) << stop.ErrorID;
    EXPECT_EQ(tool.copy().movement.subject, movement::none);
    EXPECT_EQ(tool.copy().status.speed, 0);
    // PLCopen keeps an axis in the stopping state as long as Execute of the stop is high, so
    // standstill can only be expected after this.
    stop.Execute = false;
    ASSERT_NO_FATAL_FAILURE(tool.give_back());
    EXPECT_EQ(state_of(slave), plcopen_state::standstill);
    move_to(slave, 0);
}

TEST_F(Commissioning, PowerTellsThatTheAxisWasOffMeanwhile)
{
    ASSERT_NO_FATAL_FAILURE(tool.take());
    ASSERT_EQ(tool.act(ncCONTROLLER, ncSWITCH_OFF), action_status::accepted);
    ASSERT_TRUE(until([&] { return tool.copy().controller.on == 0; }, 1s));
    ASSERT_EQ(tool.act(ncCONTROLLER, ncSWITCH_ON), action_status::accepted);
    // The controller is on again before the axis returns. Power can therefore not learn of the
    // interruption from the present state, yet it must drop Status and report the error.
    ASSERT_TRUE(until([&] { return tool.copy().controller.on != 0; }, 5s));
    ASSERT_NO_FATAL_FAILURE(tool.give_back());
    plc.cycles(2);
    EXPECT_FALSE(slave.power.Status);
    EXPECT_EQ(slave.power.ErrorID, error::drive_in_error_state);
    expect_a_usable_axis();
}

TEST_F(Commissioning, AnAxisThatComesBackMovingShowsHowItStands)
{
    for (const bool keep_movement : {false, true}) {
        SCOPED_TRACE(keep_movement ? "the movement goes on" : "the axis is stopped");
        ASSERT_NO_FATAL_FAILURE(tool.take());
        // A target 20'000 units away is still far off when the speed passes 1000, so the axis is
        // certainly moving when it is given back.
        tool.copy().basis_move.target = slave.position() + 20'000;
        tool.copy().basis_move.speed_pos = 10'000;
        ASSERT_EQ(tool.act(ncABS_MOVE, ncINIT_AND_START), action_status::accepted);
        ASSERT_TRUE(until([&] { return tool.copy().status.speed > 1000; }, 5s));
        ASSERT_NO_FATAL_FAILURE(tool.give_back(keep_movement));
        // Checked at once, before the movement can end: a movement that goes on shows as discrete
        // motion, a stopped one as standstill.
        EXPECT_EQ(state_of(slave),
                  keep_movement ? plcopen_state::discrete_motion : plcopen_state::standstill);
        ASSERT_TRUE(until([&] { return axis.movement.subject == movement::none; }, 10s));
        EXPECT_EQ(state_of(slave), plcopen_state::standstill);
        // Both rounds start from the same position.
        move_to(slave, 0);
    }
}

TEST_F(Commissioning, AGearEndsWhenTheToolStopsItsSlave)
{
    MC_GearIn_typ gear{.Master = master,
                       .Slave = slave,
                       .RatioNumerator = 1,
                       .RatioDenominator = 1,
                       .MasterMaxVelocity = 50'000};
    use(gear);
    run_at(master, 2000);
    raise(gear.Execute);
    ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    ASSERT_NO_FATAL_FAILURE(tool.take());
    // Taking the axis alone does not disturb the coupling; only the return with a stop ends it,
    // and then as an aborted command.
    EXPECT_TRUE(gear.InGear);
    ASSERT_NO_FATAL_FAILURE(tool.give_back());
    plc.cycles(2);
    EXPECT_FALSE(gear.InGear);
    EXPECT_TRUE(gear.CommandAborted);
    EXPECT_EQ(state_of(slave), plcopen_state::standstill);
}

/// This block stops its slave itself when it cannot catch up: that is no reason to overlook a stop of the tool.
TEST_F(Commissioning, AGearInPositionEndsWhenTheToolStopsItsSlave)
{
    // The master's start distance of 1500 before its sync position of 2000 puts the start of the
    // catching up at master position 500.
    MC_GearInPos_typ gear{.Master = master,
                          .Slave = slave,
                          .RatioNumerator = 1,
                          .RatioDenominator = 1,
                          .MasterSyncPosition = 2000,
                          .SlaveSyncPosition = 1000,
                          .MasterStartDistance = 1500,
                          .Velocity = 50'000,
                          .Acceleration = 50'000,
                          .MasterMaxVelocity = 2000};
    use(gear);
    gear.Execute = true;
    // Lets the block prepare while the master still stands, so that the start position is not
    // passed too early.
    plc.run(200ms);
    run_at(master, 1000);
    ASSERT_TRUE(until([&] { return gear.InSync; })) << gear.ErrorID;
    ASSERT_NO_FATAL_FAILURE(tool.take());
    EXPECT_TRUE(gear.InSync);
    ASSERT_NO_FATAL_FAILURE(tool.give_back());
    plc.cycles(2);
    EXPECT_FALSE(gear.InSync);
    EXPECT_TRUE(gear.CommandAborted);
    EXPECT_EQ(state_of(slave), plcopen_state::standstill);
}

TEST_F(Commissioning, AMovementEndsWhenTheToolHomesTheAxis)
{
    // At a speed of 1000 this target is some fifty seconds away, so the movement cannot end by
    // itself during the test.
    slave.move.Position = 50'000;
    slave.move.Velocity = 1000;
    slave.move.Acceleration = slave.move.Deceleration = slave.acceleration;
    raise(slave.move.Execute);
    ASSERT_TRUE(until([&] { return slave.speed() > 900; }));
    ASSERT_NO_FATAL_FAILURE(tool.take());
    tool.copy().homing.mode = homing_mode::direct;
    ASSERT_EQ(tool.act(ncHOMING, ncINIT_AND_START), action_status::accepted);
    plc.run(100ms);
    // The abort must show while the tool still has the axis, not only after the return.
    EXPECT_TRUE(slave.move.CommandAborted);
    ASSERT_NO_FATAL_FAILURE(tool.give_back());
    expect_a_usable_axis();
}

/// An axis whose jog is no longer called is halted, but not when the jog's command has ended.
TEST_F(Commissioning, TheToolMovesAnAxisThatAJogHasLeftInErrorStop)
{
    // Puts the software end only 500 units ahead, so that the jog runs into it and leaves the axis
    // in error stop.
    int32_t end = slave.position() + 500;
    MC_KQ_WriteParID_typ write{
        .Axis = &axis, .ParID = parid::software_end_positive, .DataAddress = &end, .DataType = any_data_type};
    MC_KQ_JogVelocity_typ jog{
        .Axis = &axis, .Velocity = 1000, .Acceleration = 50'000, .Deceleration = 50'000, .Enable = true};
    use(write);
    use(jog);
    raise(write.Execute);
    ASSERT_TRUE(until([&] { return write.Done; })) << write.ErrorID;
    jog.JogPositive = true;
    ASSERT_TRUE(until([&] { return jog.Error; }));
    ASSERT_EQ(state_of(slave), plcopen_state::error_stop);
    // Ends the jog's command before the reset, which is the condition under which the axis must no
    // longer be halted on its behalf.
    jog.Enable = false;
    // The write block takes its value through the address of end, so a new value and another edge
    // are enough to open the range again.
    end = INT32_MAX;
    raise(write.Execute);
    ASSERT_TRUE(until([&] { return write.Done; })) << write.ErrorID;
    raise(slave.reset.Execute);
    ASSERT_TRUE(until([&] { return slave.reset.Done; })) << slave.reset.ErrorID;

    ASSERT_NO_FATAL_FAILURE(tool.take());
    tool.copy().basis_move.speed_pos = 1000;
    ASSERT_EQ(tool.act(ncPOS_MOVE, ncINIT_AND_START), action_status::accepted);
    // Long enough for a halt to show itself: after two seconds the tool's movement must still have
    // its full speed.
    plc.run(2s);
    EXPECT_NEAR(tool.copy().status.speed, 1000, 1);
    ASSERT_NO_FATAL_FAILURE(tool.give_back());
}

/// Blocks send a speed only when the drive has another one, and the tool may have changed that.
TEST_F(Commissioning, MovementsAfterThoseOfTheToolHaveTheSpeedOfTheirInputs)
{
    for (const float speed_of_tool : {20'000.0F, 100.0F}) {
        move_to(slave, 0, 1000);
        // The second movement repeats the speed of the first, so the drive already has 1000 and
        // the block has no reason of its own to send it again.
        move_to(slave, 200, 1000);
        ASSERT_NO_FATAL_FAILURE(tool.take());
        tool.copy().basis_move.speed_pos = tool.copy().basis_move.speed_neg = speed_of_tool;
        // Only transfers the speeds and starts no movement, so the drive's values change without
        // any visible sign for the program.
        ASSERT_EQ(tool.act(ncBASIS_MOVE, ncINIT), action_status::accepted);
        ASSERT_NO_FATAL_FAILURE(tool.give_back());
        plc.cycles(2);
        // Forgets the steps of earlier movements. With the tool's 20'000 still in force, the next
        // movement would take steps longer than 1.
        slave.longest_step = 0;
        move_to(slave, 400, 1000);
        EXPECT_EQ(slave.longest_step, 1) << speed_of_tool;
    }
}

/// The tool takes the axis, does anything and gives it back, a cycle later each time.
class AnyCycle : public Commissioning, public testing::WithParamInterface<unsigned>
{
protected:
    // Gives 0 to count - 1, so any(4) is 0, 1, 2 or 3.
    unsigned any(unsigned count) { return random() % count; }

    void work()
    {
        switch (any(5)) {
        case 0:
            // Alternates between 0 and 5000, so that the new command does not repeat the last
            // target.
            slave.move.Position = slave.move.Position > 0 ? 0 : 5000;
            raise(slave.move.Execute);
            break;
        case 1:
            slave.home.Position = 10;
            raise(slave.home.Execute);
            break;
        case 2: raise(gear.Execute); break;
        case 3: raise(read.Execute); break;
        // Execute falls again at once; left high, it would hold the axis in the stopping state and
        // shut out the commands that follow.
        default: raise(slave.stop.Execute); slave.stop.Execute = false;
        }
    }

    void try_the_axis()
    {
        // Values 0 to 4 are actions of the tool, 6 is one of the program, and 5 and 7 only let
        // time pass. The statuses are not looked at, since a refusal is as good a disturbance as
        // an accepted action.
        switch (any(8)) {
        case 6: act(ncNETWORK, ncINIT_WITHOUT_DOWNLOAD); break;
        case 0: tool.act(ncCONTROLLER, ncSWITCH_OFF); break;
        case 1: tool.act(ncCONTROLLER, ncSWITCH_ON); break;
        case 2: tool.act(ncPOS_MOVE, ncINIT_AND_START); break;
        case 3: tool.act(ncHOMING, ncINIT_AND_START); break;
        case 4: tool.act(ncMOVE, ncSTOP); break;
        default: break;
        }
        plc.cycles(static_cast<int>(any(30)));
    }

    // Seeded with the test parameter, so a failing instance goes through the same choices when it
    // is run again.
    std::mt19937 random{GetParam()};
    MC_GearIn_typ gear{.Master = master,
                       .Slave = slave,
                       .RatioNumerator = 1,
                       .RatioDenominator = 1,
                       .MasterMaxVelocity = 50'000};
    uint32_t value = 0;
    MC_KQ_ReadParID_typ read{
        .Axis = &axis, .ParID = parid::general_status, .DataAddress = &value, .DataType = any_data_type};
};

TEST_P(AnyCycle, LeavesAnAxisThatWorks)
{
    use(gear);
    use(read);
    run_at(master, 500);
    slave.move.Velocity = 5000;
    slave.move.Acceleration = slave.move.Deceleration = slave.acceleration;
    slave.stop.Deceleration = slave.acceleration;
    for (int cycle = 0; cycle < 25; ++cycle) {
        work();
        // Round 0 takes the axis straight after the command, round 24 only 24 cycles later. The
        // tool thus cuts into the commands at ever later stages.
        plc.cycles(cycle);
        ASSERT_NO_FATAL_FAILURE(tool.take()) << cycle;
        for (unsigned i = any(4); i > 0; --i)
            try_the_axis();
        // In about a third of the rounds the program gives another command while the tool still
        // has the axis.
        if (any(3) == 0)
            work();
        // About one return in four keeps a movement of the tool going; the next round then begins
        // with an axis that may be moving.
        ASSERT_NO_FATAL_FAILURE(tool.give_back(any(4) == 0)) << cycle;
    }
    // These two blocks are not among those that expect_a_usable_axis() resets, so a gear left
    // active would pull at the slave.
    gear.Execute = read.Execute = false;
    expect_a_usable_axis();
    // A read still under way from the rounds must come to its end first; only then does the new
    // edge show that the service works.
    EXPECT_TRUE(until([&] { return !read.Busy; }, 30s));
    raise(read.Execute);
    EXPECT_TRUE(until([&] { return read.Done; }, 1s)) << read.ErrorID;
}

INSTANTIATE_TEST_SUITE_P(Any, AnyCycle, testing::Range(0u, 4u));

} // namespace
