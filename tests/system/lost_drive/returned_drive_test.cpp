// A drive whose connection was gone for a moment has not restarted: it goes on with what it was told. All blocks have lost it,
// so the library ends that before anybody may use the axes again.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "brake.h"
#include "drive_status.h"
#include "error_numbers.h"
#include "event_moves.h"
#include "homing.h"
#include "moves.h"
#include "parameter_ids.h"
#include "parameter_lists.h"
#include "power_and_status.h"

#include <gtest/gtest.h>

using namespace bench;

namespace
{

/// A drive that is switched on and homed, and its virtual axis.
class ReturnedDrive : public testing::Test
{
protected:
    // An unusual value, so that a stop with the axis's own deceleration can be recognised in the
    // drive.
    static constexpr float own_deceleration = 1234;

    // The members are initialised before this body runs, so the blocks, the axes and the drive can
    // be used here. It ends with both axes homed.
    ReturnedDrive()
    {
        using namespace platform::powerlink;
        // A real drive does not let go of its limits while the axis moves.
        drive.script(parid::vax_limit_ignore_sw_ends, [&](const Request& request, Answer& answer) {
            // Reads, and writes while the virtual axis stands, go to the drive's usual handling.
            // Only a write during a movement is refused, so the movement has to end before the
            // limits can be written.
            if (!request.write || !moves(drive_status::VAX_MOVING))
                return false;
            answer = Answer::refused(1005);
            return true;
        });
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.program(2, [&] {
            // Both axes follow the power of the real one, so switching it off and on again homes
            // both.
            home.Execute = virtual_home.Execute = power.Status;
            plc.call(power);
            plc.call(home);
            plc.call(virtual_home);
            plc.call(reset);
            plc.call(virtual_reset);
        });
        plc.start();
        // EXPECT, because the ASSERT macros return from the function and cannot be used in a
        // constructor.
        EXPECT_TRUE(plc.run_until([&] { return home.Done && virtual_home.Done; }, 60s)) << home.ErrorID;
    }
    // The members still exist while this body runs, so the blocks and axes outlive the programs
    // that call them.
    ~ReturnedDrive() override { plc.stop(); }

    // Asks the simulated drive itself and not the library's axis data, so the answer holds during
    // a loss too. With several bits in the mask, one that is set is enough.
    bool moves(uint32_t bit = drive_status::MOVING) { return drive.input().status_word & bit; }

    /// Returns when the drive is back.
    void lose_connection(int cycles = 100)
    {
        // The wait for 0 has to come first: the flag is still set when the frames begin to get
        // lost, and the second wait would end at once. A failed ASSERT leaves only this helper,
        // not the test that called it.
        drive.faults.lost_frames = cycles;
        ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 0; }, 1s));
        ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 10s));
    }
    void reset_both()
    {
        // Execute may still be set from an earlier reset. The blocks need to see it false for a
        // while, or the next true is no rising edge.
        reset.Execute = virtual_reset.Execute = false;
        plc.run(10ms);
        reset.Execute = virtual_reset.Execute = true;
        EXPECT_TRUE(plc.run_until([&] { return reset.Done && virtual_reset.Done; }, 5s))
            << reset.ErrorID << " " << virtual_reset.ErrorID;
    }
    template <class Block>
    void use(Block& block)
    {
        // The program keeps a reference to the block, so the block must exist as long as cycles
        // run.
        plc.program(2, [&] { plc.call(block); });
    }

    // The order of these members matters: the bus comes from the controller, the drive from the
    // bus, and the axes and blocks build on them.
    Controller plc;
    PlkBus& bus = plc.bus("IF1", 1ms);
    SimulatedDrive& drive = bus.drive(3);
    DRX40AXIS_typ& axis = powerlink_axis(plc, "gAxis1", bus, 3);
    DRX40AXIS_typ& virtual_axis =
        powerlink_axis(plc, "gVirtual", bus, 3,
                       {.type = ncV_AXIS, .simulation = "OFF", .parameters = [](DRX40AXIS_typ& start) {
                            start.basis_move.decel_pos = start.basis_move.decel_neg = own_deceleration;
                        }});
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    MC_Home_typ home{.Axis = &axis}, virtual_home{.Axis = &virtual_axis};
    MC_Reset_typ reset{.Axis = &axis}, virtual_reset{.Axis = &virtual_axis};
};

// Nothing in the test orders the stop: the run block still has Execute set when the connection
// returns.
TEST_F(ReturnedDrive, AMovementIsStoppedAndTheAxisCanBeUsedAgain)
{
    // No deceleration is given here, so the value found in the drive later must come from the
    // axis's own parameters.
    MC_MoveVelocity_typ run{.Axis = &virtual_axis, .Velocity = 1000, .Acceleration = 2000};
    MC_MoveAbsolute_typ move{.Axis = &virtual_axis, .Position = 500, .Velocity = 1000, .Acceleration = 2000};
    use(run);
    use(move);
    run.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return moves(drive_status::VAX_MOVING); }, 1s));
    plc.run(20ms);

    lose_connection();
    EXPECT_EQ(run.ErrorID, error::connection_lost);
    EXPECT_TRUE(plc.run_until([&] { return !moves(drive_status::VAX_MOVING); }, 100ms));
    EXPECT_EQ(drive.get<float>(parid::vax_stop_with_deceleration), own_deceleration);
    reset_both();
    // A movement that ends with Done shows that neither the loss nor the stop still blocks the
    // axis.
    move.Execute = true;
    EXPECT_TRUE(plc.run_until([&] { return move.Done; }, 5s)) << move.ErrorID;
}

/// An emergency stop often takes the supply from the drives in the moment in which the program stops its axes.
TEST_F(ReturnedDrive, AStopOfAnyMomentOfTheLossHoldsNoAxisAfterwards)
{
    MC_Stop_typ stop{.Axis = &axis}, virtual_stop{.Axis = &virtual_axis};
    use(stop);
    use(virtual_stop);
    // The stop comes from 0 to 9 cycles after the frames begin to get lost, so it can fall before
    // or after the library notices the loss.
    for (int cycles = 0; cycles < 10; ++cycles) {
        drive.faults.lost_frames = 100;
        plc.cycles(cycles);
        stop.Execute = virtual_stop.Execute = true;
        // The two waits of lose_connection are repeated here because the stop has to be given
        // between the loss and the first wait.
        ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 0; }, 1s));
        ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 10s));
        // The stop is held through the whole loss. A stop whose Execute is set keeps its axis in
        // the stopping state, so it must be released before standstill can be expected.
        stop.Execute = virtual_stop.Execute = false;
        plc.run(100ms);
        reset_both();
        plc.run(100ms);
        EXPECT_EQ(axis.plcopen_state, plcopen_state::standstill) << "stopped after " << cycles << " cycles";
        EXPECT_EQ(virtual_axis.plcopen_state, plcopen_state::standstill)
            << "stopped after " << cycles << " cycles";
    }
}

/// Nobody expects that a load falls when the errors are acknowledged.
TEST_F(ReturnedDrive, ABrakeThatWasToOpenMeanwhileStaysClosed)
{
    MC_KQ_BrakeOperation_typ operation{.Axis = &axis, .Command = brake_command::release};
    MC_KQ_BrakeControl_typ control{.Axis = &axis, .Command = brake_command::release};
    use(operation);
    use(control);
    // Gives both blocks a rising edge and takes it back, so that each press is a new command. Both
    // must refuse it at once.
    const auto press = [&] {
        operation.Execute = control.Execute = true;
        plc.run(20ms);
        EXPECT_EQ(operation.ErrorID, error::axis_state_not_allowed);
        EXPECT_EQ(control.ErrorID, error::axis_state_not_allowed);
        operation.Execute = control.Execute = false;
        plc.run(20ms);
    };
    // The axis is switched off before the loss, so the brake is not released by its controller.
    power.Enable = false;
    ASSERT_TRUE(plc.run_until([&] { return axis.controller.on == 0; }, 5s));
    drive.faults.lost_frames = 100;
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 0; }, 1s));
    press();
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 10s));
    // The second press comes when the drive is back but the errors are not yet acknowledged, and
    // must be refused as well.
    press();
    reset_both();
    // Time for a command kept from one of the presses to reach the drive, if there were one.
    plc.run(1s);
    EXPECT_EQ(drive.written(parid::motor_holding_brake_command), 0);
}

TEST_F(ReturnedDrive, AnEventNoLongerStartsAMovement)
{
    MC_KQ_EventMoveVelocity_typ event_move{.Axis = &axis,
                                           .Velocity = 1000,
                                           .Acceleration = 2000,
                                           .Deceleration = 2000,
                                           .Mode = event_move_mode::once};
    event_move.EventInput.SourceParID = parid::digital_inputs_status_trigger1;
    use(event_move);
    event_move.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return event_move.Active; }, 1s)) << event_move.ErrorID;
    // The start mode is now in the drive, which could begin the movement by itself on the event,
    // even without a connection.
    ASSERT_NE(drive.get<uint16_t>(parid::basis_movements_event_start_mode), 0);

    lose_connection();
    EXPECT_EQ(event_move.ErrorID, error::connection_lost);
    // No reset is given here: the start mode has to be cleared without anybody acknowledging the
    // error.
    plc.run(20ms);
    EXPECT_EQ(drive.get<uint16_t>(parid::basis_movements_event_start_mode), 0);
}

TEST_F(ReturnedDrive, AVirtualAxisIsHomedUntilTheDriveRestarts)
{
    // Only frames are lost here and the drive runs on, so its virtual axis keeps a valid position.
    lose_connection();
    EXPECT_EQ(virtual_axis.homing.homed, 1);
    drive.power_off();
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 0; }, 1s));
    // Coming up from the boot loader is a real restart, so the wait is as long as for the first
    // start.
    drive.power_on(platform::powerlink::boot_state::boot_loader);
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 60s));
    EXPECT_EQ(virtual_axis.homing.homed, 0);
}

TEST_F(ReturnedDrive, AnAxisIsWhereItWasSet)
{
    MC_KQ_InitModPos_typ period{.Axis = &axis, .Period = 3600};
    MC_Home_typ set{.Axis = &axis, .Position = 2000, .HomingMode = home_mode::set_position};
    MC_ReadActualPosition_typ actual{.Axis = &axis};
    use(period);
    use(set);
    use(actual);
    period.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return period.Done; }, 1s)) << period.ErrorID;
    set.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return set.Done; }, 1s)) << set.ErrorID;
    // With the offset cleared, the -2000 at the end can only come from the library writing it
    // again after the loss.
    drive.set<int32_t>(parid::basis_movements_offset_actual_period, 0); // as with each new period

    lose_connection();
    reset_both();
    actual.Enable = true;
    EXPECT_TRUE(plc.run_until([&] { return actual.Valid; }, 1s)) << actual.ErrorID;
    EXPECT_EQ(actual.Position, 2000);
    // The offset is the negated position that was set: 2000 gives -2000.
    EXPECT_EQ(drive.get<int32_t>(parid::basis_movements_offset_actual_period), -2000);
}

/// Whatever is on its way when the connection breaks: afterwards both axes stand, and go when they are told to.
TEST_F(ReturnedDrive, IsQuietWheneverTheConnectionBreaks)
{
    MC_MoveAbsolute_typ move{.Axis = &axis, .Velocity = 1000, .Acceleration = 2000, .Deceleration = 2000};
    MC_MoveVelocity_typ run{.Axis = &virtual_axis, .Velocity = 1000, .Acceleration = 2000};
    MC_Halt_typ halt{.Axis = &virtual_axis, .Deceleration = 2000};
    MC_Stop_typ stop{.Axis = &axis, .Deceleration = 2000};
    use(move);
    use(run);
    use(halt);
    use(stop);
    drive.movement_times.to_target = 30'000;
    // Thirty rounds, with the loss from 0 to 58 cycles after the start. For moment 8 the axes run
    // for 4 cycles, get halt and stop, and lose the connection 4 cycles later. For moment 6 it
    // breaks after 3 and 3 cycles without a halt or stop.
    for (int moment = 0; moment < 60; moment += 2) {
        SCOPED_TRACE(moment);
        // A new target in each round, so that the axis has a way to go.
        move.Position += 100;
        move.Execute = run.Execute = true;
        plc.cycles(moment / 2);
        halt.Execute = stop.Execute = moment % 4 == 0;
        plc.cycles(moment - moment / 2);
        lose_connection();
        // The commands are taken back before the reset, so a movement seen afterwards could only
        // be left over from before.
        move.Execute = run.Execute = halt.Execute = stop.Execute = power.Enable = false;
        reset_both();
        ASSERT_TRUE(plc.run_until([&] { return !power.Busy && axis.controller.on == 0; }, 1s));
        EXPECT_FALSE(moves(drive_status::MOVING | drive_status::VAX_MOVING));
        power.Enable = true;
        ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 5s)) << power.ErrorID;
        ASSERT_TRUE(plc.run_until([&] { return home.Done && virtual_home.Done; }, 5s)) << home.ErrorID;
        // Both blocks saw Execute false during the reset, so this is a new command to the same
        // target.
        move.Execute = run.Execute = true;
        ASSERT_TRUE(plc.run_until([&] { return move.Done && moves(drive_status::VAX_MOVING); }, 5s))
            << move.ErrorID << " " << run.ErrorID;
        // The run at constant velocity has no end of its own, so the halt has to finish it before
        // the next round.
        halt.Execute = true;
        ASSERT_TRUE(plc.run_until([&] { return halt.Done; }, 5s)) << halt.ErrorID;
        move.Execute = run.Execute = halt.Execute = false;
        // The blocks must be called once with Execute false, or the next round would start without
        // a rising edge.
        plc.run(10ms);
    }
}

} // namespace
