// Stopping an axis and switching it off always end, whatever the drive answers and whenever `Enable` returns.

#include "drive_status.h"
#include "error_numbers.h"
#include "homed_axis.h"
#include "parameter_ids.h"
#include "parid_access.h"
#include "polling_display.h"

using namespace bench;

namespace
{

/// A drive on the bus, whose real and virtual axis run at a speed.
class RunningDrive : public testing::Test
{
protected:
    // Waits at most 60 s until both axes move. A constructor cannot use `ASSERT_TRUE`, which
    // returns from the function, so a failed start is only noted and the body of the test still
    // runs.
    RunningDrive()
    {
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.program(2, [&] {
            // The blocks start each other without the test: `Status` starts both homings, and only
            // when both are `Done` do the movements begin. The inputs are written anew in each
            // pass, so they also fall with the outputs that they follow.
            home.Execute = virtual_home.Execute = power.Status;
            run.Execute = virtual_run.Execute = home.Done && virtual_home.Done;
            plc.call(power);
            plc.call(home);
            plc.call(virtual_home);
            plc.call(run);
            plc.call(virtual_run);
            plc.call(stop);
            plc.call(reset);
        });
        plc.start();
        EXPECT_TRUE(plc.run_until([&] { return moves(axis) && moves(virtual_axis); }, 60s)) << run.ErrorID;
        plc.run(20ms);
    }
    // The program refers to blocks that are declared behind `plc` and therefore destroyed before
    // it, so the controller is stopped while they still exist.
    ~RunningDrive() override { plc.stop(); }

    // Asks the drive's own status word, not the state in the controller. The axis is told by its
    // address: whatever is not `axis` itself, even a copy of it, counts as the virtual one.
    bool moves(const DRX40AXIS_typ& any)
    {
        const uint32_t bit = &any == &axis ? drive_status::MOVING : drive_status::VAX_MOVING;
        return drive.input().status_word & bit;
    }
    // Lets `Execute` fall for 10 ms first, so that the block sees a new rising edge on the new
    // axis. It does not wait for the stop.
    void begin_stop(DRX40AXIS_typ& any)
    {
        stop.Execute = false;
        plc.run(10ms);
        stop.Axis = &any;
        stop.Execute = true;
    }

    Controller plc;
    PlkBus& bus = plc.bus("IF1", 1ms);
    SimulatedDrive& drive = bus.drive(3);
    DRX40AXIS_typ& axis = powerlink_axis(plc, "gAxis1", bus, 3);
    DRX40AXIS_typ& virtual_axis =
        powerlink_axis(plc, "gVirtual", bus, 3, {.type = ncV_AXIS, .simulation = "OFF"});
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    MC_Home_typ home{.Axis = &axis}, virtual_home{.Axis = &virtual_axis};
    MC_MoveVelocity_typ run{.Axis = &axis, .Velocity = 1000, .Acceleration = 2000},
        virtual_run{.Axis = &virtual_axis, .Velocity = 1000, .Acceleration = 2000};
    MC_Stop_typ stop{.Axis = &axis, .Deceleration = 2000};
    MC_Reset_typ reset{.Axis = &axis};
};

TEST_F(RunningDrive, StopsQuicklyWhenItRefusesTheStop)
{
    drive.refuse(parid::stop_with_deceleration, 1065);
    drive.refuse(parid::vax_stop_with_deceleration, 1065, 0, 1);
    for (DRX40AXIS_typ* stopped : {&virtual_axis, &axis}) {
        SCOPED_TRACE(stopped->head.name);
        begin_stop(*stopped);
        ASSERT_TRUE(plc.run_until([&] { return !stop.Busy && !moves(*stopped); }, 1s));
        EXPECT_EQ(stop.ErrorID, error::drive_error);
        plc.run(10ms);
        EXPECT_EQ(stopped->plcopen_state, plcopen_state::error_stop);
    }
    EXPECT_EQ(axis.controller.on, 0);
}

struct BrieflyStoppedAxis : HomedAxis
{};

/// The button is let go before the axis stands, and the program goes on in the very cycle of `Done`.
TEST_F(BrieflyStoppedAxis, IsFreeBesideDone)
{
    MC_MoveVelocity_typ run{
        .Axis = &axis, .Velocity = 1000, .Acceleration = 5000, .Deceleration = 5000, .Execute = true};
    MC_Stop_typ stop{.Axis = &axis, .Deceleration = 5000};
    MC_Home_typ next{.Axis = &axis, .HomingMode = home_mode::direct};
    plc.program(2, [&] {
        plc.call(run);
        plc.call(stop);
        // Keeps the request once `Done` was seen, as with `Execute` already low it may last for a
        // single cycle only. Called behind `stop`, the homing starts in that same pass.
        next.Execute = next.Execute || stop.Done;
        plc.call(next);
    });
    ASSERT_TRUE(plc.run_until([&] { return run.InVelocity; }, 1s));
    stop.Execute = true;
    // From 1000 down at 5000 takes 200 ms. `Execute` falls after 50 ms, when the axis still has a
    // speed of about 750, so `Done` comes long after the button.
    plc.run(50ms);
    stop.Execute = false;
    EXPECT_TRUE(done(next)) << next.ErrorID;
}

/// Its program has been loaded anew, so nobody could end the first stop. Until that is certain, it holds the axis: its block may
/// be in a slow task class, behind a door that is open.
TEST_F(RunningDrive, IsFreedFromAStopThatIsNoLongerCalled)
{
    for (DRX40AXIS_typ* stopped : {&virtual_axis, &axis}) {
        SCOPED_TRACE(stopped->head.name);
        begin_stop(*stopped);
        ASSERT_TRUE(plc.run_until([&] { return stop.Done; }, 5s)) << stop.ErrorID;
        // Overwrites the block that holds the stop with a new one whose `Execute` is low and whose
        // inner state is gone. The fixture's program goes on calling it, but it knows nothing of
        // the first stop.
        stop = {.Axis = stopped, .Deceleration = 2000};
        plc.run(4s);
        stop.Execute = true;
        ASSERT_TRUE(plc.run_until([&] { return stop.Error; }, 1s));
        EXPECT_EQ(stop.ErrorID, error::movement_not_allowed);
        stop.Execute = false;
        // After 4 s the axis was still held and refused the new stop. These 2 s more are enough
        // for it to accept the next one, though its state remains `stopping` until that one is
        // released.
        plc.run(2s);
        EXPECT_EQ(stopped->plcopen_state, plcopen_state::stopping);
        stop.Execute = true;
        ASSERT_TRUE(plc.run_until([&] { return stop.Done; }, 1s)) << stop.ErrorID;
        stop.Execute = false;
        plc.run(10ms);
        EXPECT_EQ(stopped->plcopen_state, plcopen_state::standstill);
    }
}

TEST_F(RunningDrive, IsStoppedWhenItRefusesAHalt)
{
    MC_Halt_typ halt{.Axis = &axis, .Deceleration = 2000, .Execute = true};
    MC_KQ_JogVelocity_typ jog{.Axis = &axis, .Velocity = 1000, .Acceleration = 2000, .Deceleration = 2000};
    const int program = plc.program(2, [&] {
        plc.call(halt);
        plc.call(jog);
    });
    drive.refuse(parid::halt_with_deceleration, 1009, 0, 1);
    EXPECT_TRUE(plc.run_until([&] { return halt.Error && !moves(axis); }, 1s));
    EXPECT_EQ(halt.ErrorID, error::drive_error);
    // Behind the refused halt the drive got a stop with the limit of the axis, instead of the 2000
    // that the halt asked for.
    EXPECT_EQ(drive.get<float>(parid::stop_with_deceleration), axis.limits.decel_pos)
        << "it may have been too flat";
    EXPECT_TRUE(run.CommandAborted) << "its movement is over";

    plc.run(50ms);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::standstill);
    jog.Enable = jog.JogPositive = true;
    ASSERT_TRUE(plc.run_until([&] { return jog.Jogging && moves(axis); }, 1s)) << jog.ErrorID;
    drive.refuse(parid::halt_with_deceleration, 1009, 0, 1);
    jog.JogPositive = false;
    EXPECT_TRUE(plc.run_until([&] { return jog.Error && !moves(axis); }, 1s)) << jog.ErrorID;

    jog.Enable = false;
    plc.run(50ms);
    jog.Enable = jog.JogPositive = true;
    ASSERT_TRUE(plc.run_until([&] { return jog.Jogging && moves(axis); }, 1s)) << jog.ErrorID;
    // Now a stop is refused as well as the halt, and neither `halt` nor `jog` is called any more,
    // so the axis has to come to rest without them.
    drive.refuse(parid::halt_with_deceleration, 1009);
    drive.refuse(parid::stop_with_deceleration, 1065, 0, 1);
    plc.end_program(program); // nobody sees the button any more
    plc.run(2500ms);
    EXPECT_FALSE(moves(axis));
    EXPECT_EQ(axis.plcopen_state, plcopen_state::standstill);
}

/// The manager has given the start up by then, and the block shows its error. At first another movement runs.
TEST_F(RunningDrive, IsStoppedWhenItAnswersAStartTooLate)
{
    MC_MoveVelocity_typ faster{.Axis = &axis, .Velocity = 3000, .Acceleration = 2000};
    plc.program(2, [&] { plc.call(faster); });
    // The first pass replaces the movement of the fixture, the next ones start from rest, so the
    // same fault appears twice.
    for (bool* fault : {&drive.faults.silent, &drive.faults.silent, &drive.faults.stale_sequence}) {
        *fault = faster.Execute = true;
        ASSERT_TRUE(plc.run_until([&] { return faster.Error; }, 1s));
        *fault = false;
        plc.run(50ms);
        EXPECT_FALSE(moves(axis));
        EXPECT_EQ(axis.plcopen_state, plcopen_state::error_stop);
        EXPECT_FALSE(run.Busy) << "its movement is over";

        faster.Execute = false;
        reset.Execute = true;
        ASSERT_TRUE(plc.run_until([&] { return reset.Done; }, 5s)) << reset.ErrorID;
        reset.Execute = false;
        plc.run(10ms);
    }
}

TEST_F(RunningDrive, StopEndsOnAnAxisThatNobodyHasSwitchedOnSinceItWasLost)
{
    drive.faults.lost_frames = 100;
    ASSERT_TRUE(plc.run_until([&] { return run.Error; }, 1s));
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 10s));
    reset.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return reset.Done; }, 5s)) << reset.ErrorID;
    // The condition of this test: after the reset the controller still counts as on, though
    // `power` was not given a new edge.
    ASSERT_EQ(axis.controller.on, 1);
    begin_stop(axis);
    EXPECT_TRUE(plc.run_until([&] { return stop.Done; }, 1s)) << stop.ErrorID;
}

TEST_F(RunningDrive, IsSwitchedOffThoughItRefusesTheQuickstopOnce)
{
    // The text only labels the pass. The first one meets the movement of the fixture, the second
    // one the axis after it was switched off, reset and switched on again.
    for (const char* axis_state : {"moving", "at rest"}) {
        SCOPED_TRACE(axis_state);
        drive.refuse(parid::quickstop, 1065, 0, 1);
        power.Enable = false;
        ASSERT_TRUE(plc.run_until([&] { return !power.Busy; }, 3s));
        EXPECT_EQ(axis.controller.on, 0);
        EXPECT_FALSE(moves(axis));

        reset.Execute = false;
        plc.run(10ms);
        reset.Execute = true;
        ASSERT_TRUE(plc.run_until([&] { return reset.Done; }, 5s));
        power.Enable = true;
        ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 5s)) << power.ErrorID;
        plc.run(50ms);
    }
}

/// A display's request to the other axis of the drive is not answered yet, so the command to switch on has to wait.
TEST_F(RunningDrive, StaysOffWhenItIsSwitchedOffBeforeItsTurn)
{
    power.Enable = false;
    ASSERT_TRUE(plc.run_until([&] { return !power.Busy; }, 1s));
    const PollingDisplay display(plc, &virtual_axis, 1, 1);
    drive.faults.silent = true;
    // Both commands are given while the drive is silent, 10 ms each, so switching on is still
    // waiting when switching off follows.
    for (const bool enable : {true, false}) {
        power.Enable = enable;
        plc.run(10ms);
    }
    drive.faults.silent = false;
    EXPECT_TRUE(plc.run_until([&] { return !power.Busy; }, 1s));
    EXPECT_FALSE(plc.run_until([&] { return axis.controller.on != 0; }, 50ms))
        << "the stop has overtaken the command";
}

TEST_F(HomedAxis, PowerNeverGoesBlankWhenEnableReturnsOrFallsAgain)
{
    int blank_calls = 0;
    plc.program(2, [&] { blank_calls += power.Enable && !power.Busy && !power.Status && !power.Error; });
    MC_MoveVelocity_typ run{.Axis = &axis, .Velocity = 1000, .Acceleration = 2000, .Deceleration = 2000};
    use(run);
    // Each change comes with a call of `power` of its own, so the block sees `Enable` fall even
    // where it rises again at once.
    const auto enable = [&](bool on) {
        plc.in_cycle(2, [&] {
            power.Enable = on;
            plc.call(power);
        });
    };
    // Spreads the changes over different stages of switching on and off, with a movement in each
    // odd pass. For 7 that is 30 cycles with `run` set, 3 cycles off, 3 cycles on, then off and on
    // with no cycles between.
    for (int moment = 0; moment < 24; ++moment) {
        SCOPED_TRACE(moment);
        run.Execute = moment % 2 != 0;
        plc.cycles(moment % 4 * 10, 2);
        enable(false);
        plc.cycles(moment / 2, 2);
        enable(true);
        plc.cycles(moment / 2, 2);
        enable(false);
        enable(true);
        ASSERT_TRUE(plc.run_until(
            [&] { return power.Status && axis.controller.on != 0 && state() == plcopen_state::standstill; },
            10s))
            << power.ErrorID << " in state " << state();
        run.Execute = false;
        plc.cycles(2, 2);
    }
    EXPECT_EQ(blank_calls, 0);
}

/// A display asks again and again for a parameter that does not exist.
TEST_F(HomedAxis, IsResetThoughNewErrorsComeFasterThanTheBlockIsCalled)
{
    int32_t value = 0;
    MC_KQ_ReadParID_typ reader{
        .Axis = &axis, .ParID = 65000, .DataAddress = &value, .DataType = any_data_type};
    MC_Reset_typ reset{.Axis = &axis};
    plc.program(1, [&] {
        // Starts itself again: an error lowers `Execute`, that clears the error, and the next call
        // asks anew.
        reader.Execute = !reader.Error;
        plc.call(reader);
    });
    use(reset, 3);
    plc.run(100ms);
    reset.Execute = true;
    EXPECT_TRUE(plc.run_until([&] { return reset.Done; }, 1s));
}

} // namespace
