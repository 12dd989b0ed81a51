// An automat of the user's own, written and commanded in both ways, on the emulated drive.

#include "own_automat.h"

#include "cam_in_out.h"
#include "event_moves.h"
#include "extended_cam_in.h"
#include "gears.h"
#include "parameter_lists.h"
#include "shifts.h"

#include "error_numbers.h"
#include "parameter_ids.h"

using namespace std::chrono_literals;

namespace
{

// The slave gets its master's position from another drive, so the same automat has to work across
// the network.
struct OwnAutomatOverNetwork : OwnAutomat
{
    OwnAutomatOverNetwork() : OwnAutomat({.master = MasterOn::other_drive}) {}
};

// With 10 increments a unit and a period of 3600 increments, the slave's period is 360 units.
struct OwnAutomatOfRotarySlave : OwnAutomat
{
    OwnAutomatOfRotarySlave() : OwnAutomat({.slave_axis = {.period = 3600, .units = 10}}) {}
};

// The master's period is 3600, but its position counts on beyond it: 500 in the second turn is
// 4100. The tests below reckon with that.
struct OwnAutomatOfRotaryMaster : OwnAutomat
{
    OwnAutomatOfRotaryMaster() : OwnAutomat({.master_axis = {.period = 3600}}) {}
};

/// The writer finds the manager busy in most of its calls, so it can't send a list as soon as the last one is done.
struct OwnAutomatOfBusyManager : OwnAutomat
{
    // `trigger` and `written` are an input and an output of `writer` itself. They are references
    // because the block goes on working while the function waits.
    template <class Block>
    void expect_start_after_all_lists(Block& writer, bool& trigger, const bool& written);
};

} // namespace

// Shows the whole life of an automat: start, change of state, halt, restart from the right place,
// and the stop by a falling Enable.
TEST_F(OwnAutomat, RunsThroughItsStatesAndIsHaltedAndRestarted)
{
    ASSERT_EQ(write_data(), 0);
    start_by_command();
    EXPECT_EQ(state_of(slave), plcopen_state::synchronized_motion);
    // The first state gives 2 slave units for each master unit from master position 100 on: (1600
    // - 100) * 2 = 3000.
    move_to(master, 1600);
    EXPECT_EQ(slave.position(), 3000);
    EXPECT_TRUE(command.InCam);

    // The signal takes effect at the end of the pass that is under way, at master 2100, where the
    // slave is at 4000. The second state runs 1:1, so 500 more master units make 4500.
    pulse(command.SetSignal2);
    plc.cycles(20);
    move_to(master, 2600);
    EXPECT_EQ(slave.position(), 4500);
    EXPECT_EQ(command.ActualStateIndex, 2);

    pulse(command.Halt);
    // AutStatus1 tells that the automat is halted and can be restarted; AutStatus3, further down,
    // that it is running.
    ASSERT_TRUE(until([&] { return command.AutStatus1; })) << command.ErrorID;
    plc.cycles(20);
    EXPECT_EQ(state_of(slave), plcopen_state::standstill);
    // The master goes on alone. The halted slave has to stay where it is.
    move_to(master, 3000);
    EXPECT_EQ(slave.position(), 4500);

    // Asks where the slave would be now if it had not been halted: 4500 and the 400 units that the
    // master has gone since, thus 4900.
    MC_KQ_ReadAutPosition_typ wanted = {.Axis = slave};
    ASSERT_EQ(execute_to_result(plc, wanted), 0);
    EXPECT_EQ(wanted.Position, 4900);
    move_to(slave, wanted.Position);
    // The movement to that place may abort the block or leave it valid; both are allowed. Enable
    // is raised again for the first case.
    EXPECT_TRUE(command.CommandAborted || command.Valid);
    raise(command.Enable);
    ASSERT_TRUE(until([&] { return command.Valid; })) << command.ErrorID;
    // A restart goes on in the present pass instead of waiting for a start position: 4900 and
    // another 500 master units give 5400.
    pulse(command.Restart);
    ASSERT_TRUE(until([&] { return command.AutStatus3; })) << command.ErrorID;
    move_to(master, 3500);
    EXPECT_EQ(slave.position(), 5400);

    run_at(master, 1000);
    // Without Enable the block first brings the slave to a stand and then gives up Busy, so the
    // speed can be checked right behind it.
    command.Enable = false;
    ASSERT_TRUE(until([&] { return !command.Busy; }));
    EXPECT_EQ(slave.speed(), 0);
    EXPECT_EQ(state_of(slave), plcopen_state::standstill);
    EXPECT_FALSE(slave.has_errors()) << slave.first_error();
}

TEST_F(OwnAutomatOverNetwork, IsWrittenPieceByPiece)
{
    // Starts from reset parameters, so what runs later comes from the pieces written below.
    ASSERT_EQ(execute(MC_KQ_ResetAutPar_typ{.Axis = slave, .ResetSelect = 0xFF00}), 0);
    ASSERT_EQ(execute(MC_KQ_InitAutPar_typ{.Master = master,
                                           .Slave = slave,
                                           .StartPosition = 100,
                                           .StartInterval = 1000,
                                           .MaxMasterSpeed = 5000}),
              0);
    ASSERT_EQ(execute(MC_KQ_InitAutState_typ{.Master = master,
                                             .Slave = slave,
                                             .StateIndex = 1,
                                             .CamDataIndex = cam_index::line,
                                             .MasterFactor = 1000,
                                             .SlaveFactor = 500}),
              0);
    // This event belongs to the state in which the automat waits for its start. It leads to state
    // 1 as soon as the master passes the start position.
    ASSERT_EQ(execute(MC_KQ_InitAutEvent_typ{
                  .Slave = slave, .Type = automat_event::start_position, .NextState = 1}),
              0);
    // State 1 follows itself, so the line is repeated until somebody stops it.
    ASSERT_EQ(execute(MC_KQ_InitAutEvent_typ{.Slave = slave,
                                             .StateIndex = 1,
                                             .Type = automat_event::state_end,
                                             .Attribute = event_attribute::at_state_end,
                                             .NextState = 1}),
              0);
    start_by_command();
    move_to(master, 3100);
    // From 100 to 3100 the master makes three passes of 1000, each of which moves the slave by
    // 500.
    EXPECT_EQ(slave.position(), 1500);

    pulse(command.Stop);
    // Unlike a halt, a stop leaves neither the running nor the halted status, but the block stays
    // valid.
    ASSERT_TRUE(until([&] { return !command.AutStatus3 && !command.AutStatus1; }));
    EXPECT_TRUE(command.Valid) << command.ErrorID;
}

// The same way as in the first test, with the same positions, but by one block that writes the
// data and gives the commands.
TEST_F(OwnAutomatOverNetwork, OneBlockWritesStartsAndHalts)
{
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data, .Enable = true, .InitAutData = true};
    use(control);
    ASSERT_TRUE(until([&] { return control.DataInitialized; })) << control.ErrorID;
    pulse(control.Start);
    plc.cycles(30);
    move_to(master, 1600);
    EXPECT_EQ(slave.position(), 3000);
    // The signal stays set here. It still leads from state 1 to state 2 at the end of a pass, as
    // the pulse did above.
    control.Signal2 = true;
    plc.cycles(20);
    move_to(master, 2600);
    EXPECT_EQ(slave.position(), 4500);
    EXPECT_EQ(control.ActualStateIndex, 2);

    run_at(master, 1000);
    pulse(control.Stop);
    ASSERT_TRUE(until([&] { return slave.axis->plcopen_state == plcopen_state::standstill; }));
    EXPECT_EQ(slave.speed(), 0);
    EXPECT_TRUE(control.Valid) << control.ErrorID;
}

// A state with Skip is left as the drive has it. Here that is the 1000:3000 of another block, not
// the 1:1 of the record.
TEST_F(OwnAutomat, ControlLeavesAStateThatItSkipsAsAnotherBlockHasWrittenIt)
{
    ASSERT_EQ(write_data(), 0);
    ASSERT_EQ(execute(MC_KQ_InitAutState_typ{.Master = master,
                                             .Slave = slave,
                                             .StateIndex = 2,
                                             .CamDataIndex = cam_index::line,
                                             .MasterFactor = 1000,
                                             .SlaveFactor = 3000}),
              0);
    data.State[2].Skip = 1;
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data, .Enable = true, .InitAutData = true};
    use(control);
    ASSERT_TRUE(until([&] { return control.DataInitialized; })) << control.ErrorID;
    pulse(control.Start);
    plc.cycles(30);
    // The signal comes during the first pass, so state 2 begins at master 1100.
    control.Signal2 = true;
    plc.cycles(20);
    move_to(master, 2100);
    // One pass of state 1 gives 2000, one of the foreign state 2 gives 3000. Had the block
    // overwritten state 2, the sum would be 3000.
    EXPECT_EQ(slave.position(), 2000 + 3000);
}

// A master that goes back behind the start position must not take the slave with it, whatever has
// used the automat's parameters before.
TEST_F(OwnAutomat, ControlLetsItsSlaveWaitForAMasterThatRunsBackAlsoBehindACam)
{
    ASSERT_EQ(download_cam(plc, *slave.axis, 9, line_cam(1000, 1000), true), 0);
    MC_CamIn_typ cam = {
        .Master = master, .Slave = slave, .MasterScaling = 1, .SlaveScaling = 1, .CamTableID = 9};
    use(cam);
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data};
    use(control);
    enum Before
    {
        nothing,
        cam_coupling,
        cam_coupling_and_reset_of_state
    };
    // The rounds differ in what precedes the writing: nothing, a cam coupling, or a coupling and a
    // reset by another block. In each of them the slave has to behave alike.
    for (const Before before : {nothing, cam_coupling, cam_coupling_and_reset_of_state}) {
        SCOPED_TRACE(before);
        if (before != nothing) {
            raise(cam.Execute);
            ASSERT_TRUE(until([&] {
                return slave.axis->plcopen_state == plcopen_state::synchronized_motion;
            })) << cam.ErrorID;
            plc.cycles(300);
            // Ends the coupling, so that the automat's data may be written again.
            stop(slave);
        }
        if (before == cam_coupling_and_reset_of_state) {
            ASSERT_EQ(execute(MC_KQ_ResetAutPar_typ{.Axis = slave,
                                                    .ResetSelect = reset_select(5, automat_select::none)}),
                      0);
        }
        make_ready(master);
        make_ready(slave);
        raise(control.Enable);
        pulse(control.InitAutData);
        ASSERT_TRUE(until([&] { return control.DataInitialized; })) << control.ErrorID;
        pulse(control.Start);
        plc.cycles(30);
        move_to(master, 600);
        EXPECT_EQ(slave.position(), 1000);
        // At 600 the slave is at (600 - 100) * 2 = 1000. On the way back it returns to 0 and waits
        // there; if it followed on, it would end at -1000.
        move_to(master, -400, 5000, move_direction::negative);
        EXPECT_EQ(slave.position(), 0);
        stop(slave);
        control.Enable = false;
        // The block has to be idle before the next round raises Enable again.
        ASSERT_TRUE(until([&] { return !control.Busy; }));
    }
}

/// The end of the cam, for which the coupling has set a signal, never comes.
TEST_F(OwnAutomat, ControlLeavesNoSignalOfACouplingToTheDataOfTheUser)
{
    // Enabled beside the coupling from the beginning, so it is there while the cam block sets its
    // signal.
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data, .Enable = true};
    use(control);
    MC_KQ_CamIn_typ cam = {.Master = master,
                           .Slave = slave,
                           .CamTableID = cam_table_id::line,
                           .MasterStartPosition = 100,
                           .MasterFactor = 10'000,
                           .SlaveFactor = 10'000,
                           .LeadInMasterFactor = 1,
                           .LeadOutMasterFactor = 1,
                           .MaxMasterSpeed = 5000,
                           .Enable = true};
    const int program = use(cam);
    ASSERT_TRUE(until([&] { return cam.Active && control.Valid; })) << cam.ErrorID << control.ErrorID;
    pulse(cam.StartCoupling);
    plc.cycles(30);
    move_to(master, 600);
    ASSERT_TRUE(cam.InCam);
    // Asks for the end of a pass that is 10'000 units long. The master stops at 600, so the signal
    // for it is still unused when the slave is stopped.
    pulse(cam.EndCoupling);
    plc.cycles(30);
    stop(slave);
    // From here on the cam block is not called any more and can't tidy up.
    plc.end_program(program);
    // The coupling has moved the slave, so the way is measured from here.
    const int32_t begin = slave.position();

    pulse(control.InitAutData);
    ASSERT_TRUE(until([&] { return control.DataInitialized; })) << control.ErrorID;
    pulse(control.Start);
    plc.cycles(30);
    move_to(master, 3100);
    // The master stands at 600, behind the first start position, so the automat starts one
    // interval later, at 1100: (3100 - 1100) * 2 = 4000. A left signal that led to state 2 after
    // the first pass would give 2000 + 1000.
    EXPECT_EQ(slave.position() - begin, 4000);
}

/// The slave follows its master until the event comes.
TEST_F(OwnAutomat, ControlDoesNotWriteIntoACouplingThatAnEventWillEnd)
{
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data, .Enable = true};
    use(control);
    MC_GearIn_typ gear = {.Master = master, .Slave = slave, .RatioNumerator = 1, .RatioDenominator = 1};
    use(gear);
    run_at(master, 1000);
    raise(gear.Execute);
    ASSERT_TRUE(until([&] { return gear.InGear && control.Valid; })) << gear.ErrorID;
    // The test never sets this trigger, so the movement stays active and the gear goes on moving
    // the slave.
    MC_KQ_EventMoveAdditive_typ move = {.Axis = slave,
                                        .EventInput = {.SourceParID = parid::digital_inputs_status_trigger1},
                                        .Distance = 500,
                                        .Velocity = 1000,
                                        .Acceleration = 10'000,
                                        .Deceleration = 10'000,
                                        .Mode = event_move_mode::once};
    use(move);
    raise(move.Execute);
    ASSERT_TRUE(until([&] { return move.Active; })) << move.ErrorID;

    pulse(control.InitAutData);
    // Either end is awaited, so that a block which writes after all shows up as a wrong error
    // number and not as a timeout.
    EXPECT_TRUE(until([&] { return control.DataInitialized || control.Error; }));
    EXPECT_EQ(control.ErrorID, error::movement_not_allowed);
    // The refusal must leave gear and movement as they were, also some time later.
    plc.cycles(3000);
    EXPECT_NEAR(slave.speed(), 1000, 1);
    EXPECT_TRUE(move.Active);
    EXPECT_FALSE(slave.has_errors()) << slave.first_error();
}

TEST_F(OwnAutomatOfRotarySlave, ItsPositionIsReadWithinThePeriod)
{
    ASSERT_EQ(write_data(), 0);
    start_by_command();
    move_to(master, 3650);
    ASSERT_EQ(slave.position(), 7100);
    MC_KQ_ReadAutPosition_typ wanted = {.Axis = slave};
    ASSERT_EQ(execute_to_result(plc, wanted), 0);
    // The automat is at 7100 increments. Within the period of 3600 that is 3500, and with 10
    // increments a unit 350.
    EXPECT_EQ(wanted.Position, 350);
}

TEST_F(OwnAutomat, CommandsThatCannotBeServedAreRefused)
{
    ASSERT_EQ(write_data(), 0);
    enable_command();
    // Two commands in the same cycle contradict each other, so neither is carried out.
    command.Start = command.Stop = true;
    ASSERT_TRUE(until([&] { return command.Error; }));
    EXPECT_EQ(command.ErrorID, error::multiple_commands_not_possible);
    command.Start = command.Stop = command.Enable = false;

    MC_GearIn_typ gear = {
        .Master = master, .Slave = slave, .RatioNumerator = 1, .RatioDenominator = 1, .Execute = true};
    use(gear);
    ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    // The gear itself runs as an automat in the drive. Writing now would change the program that
    // is moving the slave.
    EXPECT_EQ(write_data(), error::init_axis_coupling_active);
    stop(slave);

    // The block starts nothing when the data in the drive are no longer the user's. Enable and
    // Start rise together, so the error has to come from the start.
    command.Enable = command.Start = true;
    ASSERT_TRUE(until([&] { return command.Error; }));
    EXPECT_EQ(command.ErrorID, error::automat_data_not_initialized) << "the gear has overwritten the data";
}

TEST_F(OwnAutomat, TheDriveTellsWhichCompensationsArePossible)
{
    using namespace compensation_check;
    // Asks for the shortest master distance in which the slave can go 5000 units while the master
    // runs at 1000 units/s.
    MC_KQ_CheckAutCompensation_typ check = {.Master = master,
                                            .Slave = slave,
                                            .Mode = least_master_distance,
                                            .MaxMasterSpeed = 1000,
                                            .CompSlaveDistance = 5000};
    ASSERT_EQ(execute_to_result(plc, check), 0);
    const float least = check.Distance;
    // Half the time accelerating and half braking, a way s at a limit a takes 2 * sqrt(s / a). For
    // 5000 units and 0.447 s that is a limit of about 100'000 units/s², and in this time the
    // master goes 447 units.
    EXPECT_GT(least, 447) << "accelerating and braking at the limit takes 0.447 s";
    EXPECT_LT(least, 700);

    check.Mode = both_distances;
    // A little more than the least distance has to be accepted, and half of it refused. This way
    // the answer is checked against the drive's own judgement and not against a fixed number.
    check.CompMasterDistance = least + 2;
    EXPECT_EQ(execute_to_result(plc, check), 0);
    check.CompMasterDistance = least / 2;
    EXPECT_EQ(execute_to_result(plc, check), error::compensation_exceeds_limits);

    // The question the other way round: the least master distance from above has to lead back to
    // about 5000 slave units.
    check.Mode = most_slave_distance;
    check.CompMasterDistance = least + 2;
    ASSERT_EQ(execute_to_result(plc, check), 0);
    EXPECT_NEAR(check.Distance, 5000, 100);
}

// Start works by its edge, not by its level. The second half shows that an edge which comes while
// the block is disabled is kept for the next Enable.
TEST_F(OwnAutomat, AStartThatIsStillSetStartsNothingAtTheNextEnable)
{
    ASSERT_EQ(write_data(), 0);
    enable_command();
    command.Start = true;
    ASSERT_TRUE(until([&] { return command.AutStatus3; })) << command.ErrorID;
    const auto disable = [&] {
        command.Enable = false;
        ASSERT_TRUE(until([&] { return !command.Busy; }));
    };
    disable();
    // Start has been true since before the block was disabled, so there is no new edge and the
    // slave has to stand still.
    command.Enable = true;
    plc.cycles(100);
    EXPECT_TRUE(command.Valid);
    EXPECT_EQ(state_of(slave), plcopen_state::standstill);

    disable();
    raise(command.Start);
    command.Enable = true;
    EXPECT_TRUE(until([&] { return command.AutStatus3; }, 1s)) << "this edge has not been served yet";
}

TEST_F(OwnAutomat, AStartWithASignalIsHaltedAndStoppedWithItsDeceleration)
{
    ASSERT_EQ(write_data(), 0);
    command.Deceleration = 2000;
    enable_command();
    run_at(master, 1000);
    // Halt comes twice, so that there is also a start behind a stop.
    for (bool* const end : {&command.Halt, &command.Stop, &command.Halt}) {
        command.SetSignal1 = true;
        pulse(command.Start);
        command.SetSignal1 = false;
        ASSERT_TRUE(until([&] { return slave.speed() > 1999; })) << command.ErrorID;
        const int32_t from = slave.position();
        pulse(*end);
        ASSERT_TRUE(until([&] { return slave.axis->plcopen_state == plcopen_state::standstill; }));
        EXPECT_EQ(slave.speed(), 0);
        // From 2000 units/s with 2000 units/s² the way is 2000² / (2 * 2000) = 1000 units. The
        // tolerance of 30 is what the slave goes in 15 ms before it brakes.
        EXPECT_NEAR(slave.position() - from, 1000, 30);
        plc.cycles(20);
        // A halted automat can be restarted, a stopped one can't.
        EXPECT_EQ(command.AutStatus1, end == &command.Halt);
    }
    EXPECT_FALSE(slave.has_errors()) << slave.first_error();
}

/// Either the start waits for the homing, or the homing is refused.
TEST_F(OwnAutomat, AMasterThatIsHomedMeanwhileDoesNotThrowTheSlave)
{
    // Begins in state 1 at once instead of waiting for a start position, so the coupling takes
    // hold close to the homing.
    data.Common.StartState = 1;
    ASSERT_EQ(write_data(), 0);
    enable_command();
    // Moves the homing in steps of 2 cycles from 8 before the start to 28 behind it, which makes
    // 19 rounds.
    for (int delay = -8; delay < 30; delay += 2) {
        SCOPED_TRACE(testing::Message() << "homed after " << delay << " cycles");
        make_ready(master);
        master.home.Position = 1500;
        master.home.Execute = false;
        plc.cycles(2);
        slave.longest_step = 0;
        // The loop covers both events in either order. With a delay of -8 it runs from -8 to 0,
        // homes in its first cycle and starts in its last; with 4 it starts in cycle 0 and homes
        // in cycle 4.
        for (int cycle = std::min(delay, 0); cycle <= std::max(delay, 0); ++cycle) {
            command.Start = cycle == 0;
            // Once set, Execute stays set; Start above is true for one cycle.
            master.home.Execute |= cycle == delay;
            plc.cycles(1);
        }
        command.Start = false;
        ASSERT_TRUE(until([&] { return command.AutStatus3; })) << command.ErrorID;
        plc.cycles(50);
        // The master doesn't move, its position merely jumps to the homing position. A single step
        // of the slave would mean that it has followed this jump.
        EXPECT_EQ(slave.longest_step, 0);
        pulse(command.Halt);
        ASSERT_TRUE(until([&] { return command.AutStatus1; })) << command.ErrorID;
    }
}

TEST_F(OwnAutomat, AHaltEndsWhenAnotherBlockStartsTheAutomatAgain)
{
    ASSERT_EQ(write_data(), 0);
    MC_KQ_AutControl_typ control = {.Slave = slave, .Enable = true};
    use(control);
    // At 2000 units/s the halt takes a whole second, which leaves time for the other block to
    // start the automat in the middle of it.
    command.Deceleration = 2000;
    start_by_command();
    run_at(master, 1000);
    ASSERT_TRUE(until([&] { return slave.speed() > 1999; }));
    // The falling Enable begins the halt.
    command.Enable = false;
    plc.cycles(50);
    pulse(control.Start);
    plc.cycles(30);
    // The block has to notice that the slave is coupled again. If it waited for a standstill, it
    // would stay busy, or brake a movement that now belongs to `control`.
    EXPECT_FALSE(command.Busy);
    EXPECT_TRUE(control.Valid) << control.ErrorID;
    EXPECT_EQ(state_of(slave), plcopen_state::synchronized_motion);
}

/// The automat of a coupling runs on without the axis after the end. It would take the slave along wherever its master is now.
TEST_F(OwnAutomat, ARestartDoesNotGoOnWithAnEndedCoupling)
{
    MC_GearIn_typ gear = {.Master = master, .Slave = slave, .RatioNumerator = 1, .RatioDenominator = 1};
    use(gear);
    raise(gear.Execute);
    ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    gear.Execute = false;
    stop(slave);

    // Writes new data behind the ended gear. They make the automat ready for a start, but there is
    // no halted automat that a restart could continue.
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data, .Enable = true, .InitAutData = true};
    use(control);
    ASSERT_TRUE(until([&] { return control.DataInitialized; })) << control.ErrorID;
    control.InitAutData = false;
    // With a running master, a slave that was coupled in would make a visible step.
    run_at(master, 1000);
    slave.longest_step = 0;
    pulse(control.Restart);
    plc.cycles(100);
    EXPECT_EQ(slave.longest_step, 0);
    EXPECT_EQ(control.ErrorID, error::movement_not_allowed);

    // The other block gets the same question, for which `control` has to let go of the axis first.
    // It refuses with an error number of its own.
    control.Enable = false;
    ASSERT_TRUE(until([&] { return !control.Busy; }));
    enable_command();
    pulse(command.Restart);
    plc.cycles(100);
    EXPECT_EQ(slave.longest_step, 0);
    EXPECT_EQ(command.ErrorID, error::axis_state_not_allowed);
}

TEST_F(OwnAutomat, AHaltedAutomatGoesOnBehindARecordThatTheDriveHasRefused)
{
    ASSERT_EQ(write_data(), 0);
    // State 2 follows itself at its end. The copy below takes what the record has for state 2, not
    // this event.
    ASSERT_EQ(execute(MC_KQ_InitAutEvent_typ{.Slave = slave,
                                             .StateIndex = 2,
                                             .Type = automat_event::state_end,
                                             .Attribute = event_attribute::at_state_end,
                                             .NextState = 2}),
              0);
    MC_KQ_AutControl_typ control = {.Slave = slave, .Deceleration = 50'000, .AutData = &data, .Enable = true};
    use(control);
    ASSERT_TRUE(until([&] { return control.Valid; })) << control.ErrorID;
    pulse(control.Start);
    plc.cycles(30);
    // The slave is now at 1000. As the master stays at 600 until the restart, there is nothing to
    // catch up with.
    move_to(master, 600);
    pulse(control.Stop);
    plc.cycles(100);

    // A further state with a cam that the drive doesn't know makes it refuse the record part of
    // the way through.
    data.State[3] = data.State[2];
    data.State[3].CamDataIndex = 7; // not in the drive
    pulse(control.InitAutData);
    ASSERT_TRUE(until([&] { return control.Error; }));
    // Falling Enable clears the error. The next record is then written with the cam put right.
    control.Enable = false;
    plc.cycles(100);
    data.State[3].CamDataIndex = cam_index::none;
    control.Enable = true;
    ASSERT_TRUE(until([&] { return control.Valid; })) << control.ErrorID;
    pulse(control.InitAutData);
    ASSERT_TRUE(until([&] { return control.DataInitialized; })) << control.ErrorID;
    pulse(control.Restart);
    plc.cycles(30);
    move_to(master, 1000);
    // Goes on along the old line: (1000 - 100) * 2 = 1800. The refused record has cost the halted
    // automat neither its place nor its data.
    EXPECT_EQ(slave.position(), 1800) << control.ErrorID;
}

// Errors that the drive finds only when the automat runs have to appear at the block, once at the
// start and once later.
TEST_F(OwnAutomat, AnErrorOfTheDriveShowsAtTheBlockThatHasStarted)
{
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data};
    use(control);
    const auto start = [&] {
        control.InitAutData = true;
        raise(control.Enable);
        ASSERT_TRUE(until([&] { return control.DataInitialized; })) << control.ErrorID;
        pulse(control.Start);
    };
    data.Common.StartState = 1;
    data.Common.StartDistance = -1; // needs a compensation
    start();
    EXPECT_TRUE(until([&] { return control.Error; }, 1s));
    EXPECT_EQ(control.ErrorID, error::drive_error);

    control.Enable = false;
    make_ready(slave);
    data.Common.StartDistance = 0;
    // A pass of 1 master unit lasts 0.2 ms at 5000 units/s.
    data.State[1].MasterFactor = data.State[1].SlaveFactor = 1; // too short for the master's speed
    start();
    run_at(master, 5000);
    EXPECT_EQ(state_of(slave), plcopen_state::error_stop);
    EXPECT_EQ(control.ErrorID, error::drive_error);
}

// Busy and Valid part here: the block still has to brake the slave, but takes no commands any
// more.
TEST_F(OwnAutomat, ControlIsNotValidWhileItHaltsAfterEnableHasFallen)
{
    MC_KQ_AutControl_typ control = {
        .Slave = slave, .Deceleration = 2000, .AutData = &data, .Enable = true, .InitAutData = true};
    use(control);
    ASSERT_TRUE(until([&] { return control.DataInitialized; })) << control.ErrorID;
    pulse(control.Start);
    run_at(master, 1000);
    ASSERT_TRUE(until([&] { return slave.speed() > 1999; }));
    control.Enable = false;
    // The halt from 2000 units/s takes 1 s, so the block is looked at in the middle of it.
    plc.cycles(50);
    EXPECT_TRUE(control.Busy);
    EXPECT_FALSE(control.Valid || control.DataInitialized);
    ASSERT_TRUE(until([&] { return !control.Busy; }));
    EXPECT_EQ(slave.speed(), 0);
}

TEST_F(OwnAutomat, NewFactorsTakeEffectTogetherWhileItRuns)
{
    ASSERT_EQ(write_data(), 0);
    start_by_command();
    // Halfway through the first pass, which goes from 100 to 1100.
    move_to(master, 600);
    data.State[1].MasterFactor = 500;
    data.State[1].SlaveFactor = 250;
    // The lock keeps the new values back until the state changes. Otherwise the running pass could
    // get the new master factor with the old slave factor.
    ASSERT_EQ(execute(MC_KQ_InitAutData_typ{.Slave = slave,
                                            .StateSelect = automat_select::all,
                                            .EventSelect = automat_select::all,
                                            .LockMode = automat_lock::until_next_state,
                                            .Force = 1,
                                            .AutData = &data}),
              0);
    move_to(master, 2100);
    // The first pass ends as it began, with 2000. From 1100 to 2100 there are then two passes of
    // 500, each with 250 for the slave.
    EXPECT_EQ(slave.position(), 2000 + 500);
}

// Writing data is no movement, so it must not disturb one. The start then takes the slave over
// without a stop between.
TEST_F(OwnAutomat, IsWrittenWhileTheSlaveMovesAndStartedFromThatMovement)
{
    run_at(slave, 1000);
    ASSERT_EQ(write_data(), 0);
    plc.cycles(20);
    EXPECT_NEAR(slave.speed(), 1000, 1);
    enable_command();
    // There is no automat to stop yet, so the other movement has to go on at its speed.
    pulse(command.Stop);
    plc.cycles(30);
    EXPECT_NEAR(slave.speed(), 1000, 1);
    EXPECT_EQ(state_of(slave), plcopen_state::continuous_motion);
    pulse(command.Start);
    ASSERT_TRUE(until([&] { return command.AutStatus3; })) << command.ErrorID;
    // The movement before has to learn that it has lost the axis.
    EXPECT_TRUE(until([&] { return slave.run.CommandAborted; }, 20ms));
}

TEST_F(OwnAutomat, AVirtualSlaveIsStartedAndStoppedAgainAndAgain)
{
    // The roles are exchanged: the axis that is the master elsewhere follows here, and the
    // machine's slave leads.
    MachineAxis& leader = slave;
    MachineAxis& follower = master;
    data = two_gears(leader);
    data.Common.StartState = 1;
    ASSERT_EQ(execute(MC_KQ_InitAutData_typ{.Slave = follower,
                                            .StateSelect = automat_select::all,
                                            .EventSelect = automat_select::all,
                                            .AutData = &data}),
              0);
    command.Slave = follower;
    enable_command();
    run_at(leader, 100);
    for (int round = 0; round < 300; ++round) {
        pulse(command.Start);
        // The leader runs at 100 units/s throughout, and the follower at twice that. More than 199
        // therefore means that it is fully coupled.
        ASSERT_TRUE(until([&] { return command.AutStatus3 && follower.speed() > 199; })) << round;
        pulse(command.Stop);
        // Waits for the standstill of the axis and then asks for the speed, as a state that came
        // too early would let the next start hit a moving axis.
        ASSERT_TRUE(until([&] { return follower.axis->plcopen_state == plcopen_state::standstill; }))
            << round;
        ASSERT_EQ(follower.speed(), 0);
    }
    EXPECT_TRUE(command.Valid) << command.ErrorID;
}

/// A compensation that needs 20000 units/s² and 1000 units/s.
TEST_F(OwnAutomat, AVirtualSlaveKeepsTheLimitsOfItsStatesBehindASlowMovement)
{
    MachineAxis& leader = slave;
    MachineAxis& follower = master;
    data = two_gears(leader);
    data.Common.MaxMasterSpeed = 1000;
    data.State[1].SlaveFactor = 1000;
    data.State[1].CompMode = compensation_mode::distances;
    data.State[1].CompMasterDistance = data.State[1].CompSlaveDistance = 100;
    MC_KQ_AutControl_typ control = {.Slave = follower, .AutData = &data, .Enable = true};
    use(control);
    ASSERT_TRUE(until([&] { return control.Valid; })) << control.ErrorID;
    const auto write_by_control = [&] {
        pulse(control.InitAutData);
        ASSERT_TRUE(until([&] { return control.DataInitialized; })) << control.ErrorID;
    };
    // Leaves the parameters of a gear in the drive, without a coupling that would still be active.
    const auto couple = [&] {
        MC_GearIn_typ gear = {
            .Master = leader, .Slave = follower, .RatioNumerator = 1, .RatioDenominator = 1};
        const int program = use(gear);
        raise(gear.Execute);
        ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
        stop(follower);
        plc.end_program(program);
    };
    const auto reset = [&] {
        const uint16_t everything = reset_select(automat_select::all, automat_select::common_part);
        ASSERT_EQ(execute(MC_KQ_ResetAutPar_typ{.Axis = follower, .ResetSelect = everything}), 0);
    };
    const auto write_by_other_block = [&] {
        ASSERT_EQ(execute(MC_KQ_InitAutData_typ{.Slave = follower,
                                                .StateSelect = automat_select::all,
                                                .EventSelect = automat_select::all,
                                                .AutData = &data}),
                  0);
    };
    // The ways differ in what the writing block can know of the drive's present parameters. The
    // limits have to be right in all four.
    const struct
    {
        const char* name;
        std::function<void()> write;
    } rows[] = {{"control alone", write_by_control},
                {"control behind a reset", [&] { reset(), write_by_control(); }},
                {"control behind a gear", [&] { couple(), write_by_control(); }},
                {"another block", [&] { reset(), write_by_other_block(); }}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        make_ready(leader);
        row.write();
        // A movement at 20 units/s and 100 units/s². The compensation needs 200 times this
        // acceleration.
        follower.acceleration = 100;
        move_to(follower, static_cast<float>(follower.position() + 10), 20);
        const int32_t start = follower.position();
        pulse(control.Start);
        plc.cycles(30);
        move_to(leader, 700, 1000);
        // The start is at leader position 100 and the state runs 1:1, so 700 - 100 = 600 units lie
        // behind the follower.
        EXPECT_EQ(follower.position() - start, 600);
        EXPECT_FALSE(follower.has_errors()) << follower.first_error();
        // Back to the usual value, so that the stop and the next round don't crawl.
        follower.acceleration = leader.acceleration;
        stop(follower);
    }
}

TEST_F(OwnAutomatOfRotaryMaster, ALateStartWaitsForTheStartPositionOfThePresentPeriod)
{
    ASSERT_EQ(write_data(), 0);
    move_to(master, 2000);
    // The master turns on through the end of its period and stands at 4100, behind the start
    // position of this turn at 3700.
    move_to(master, 500);
    ASSERT_EQ(master.position(), 3600 + 500);
    start_by_command();
    move_to(master, 3000);
    // At 6600 there has been no start position since the start. A slave that had begun from the
    // missed one would have moved.
    EXPECT_EQ(slave.position(), 0);
    move_to(master, 600);
    // The next one is at 2 * 3600 + 100 = 7300. The master is at 7800, and 500 * 2 = 1000.
    EXPECT_EQ(slave.position(), 1000);
}

/// As the drive has latched the position of a mark, for example.
TEST_F(OwnAutomatOfRotaryMaster, StartsAtAPositionOfItsDrive)
{
    move_to(master, 3000);
    move_to(master, 500);
    data.Common.StartMode = start_position_in_drive_units;
    // Counted in the drive's own position, which goes on over the turns: 4100 + 300 = 4400.
    data.Common.StartPositionDrive = master.position() + 300;
    ASSERT_EQ(write_data(), 0);
    start_by_command();
    move_to(master, 1100);
    // 1100 in this turn is 4700, which is 300 behind the start and gives 600.
    EXPECT_EQ(slave.position(), 600);
}

TEST_F(OwnAutomatOfRotaryMaster, StartsAtAPositionOfALaterTurn)
{
    data.Common.StartMode = start_position_in_drive_units;
    data.Common.StartPositionDrive = 3600 + 300;
    ASSERT_EQ(write_data(), 0);
    start_by_command();
    // Two stops on the way bring the master into its second turn, to 4200. A move straight to 600
    // would end in the first turn, before the start at 3900.
    for (const float position : {1500, 3000, 600})
        move_to(master, position);
    EXPECT_EQ(slave.position(), 600);
}

// Master, interval and speed can also come as a plain parameter list. The blocks for state and
// event then have to accept a common part that none of them has written.
TEST_F(OwnAutomat, MayHaveACommonPartThatIsWrittenByNumbers)
{
    int32_t interval = 1000;
    int32_t source = parid::vax_position;
    float speed = 5000;
    par_entry_address entries[] = {{parid::automat_master, 0, &source},
                                   {parid::automat_master_start_interval, 0, &interval},
                                   {parid::automat_master_max_speed, 0, &speed}};
    // The length is in bytes, not in entries.
    const ParList list = {.length = sizeof(entries), .entries = entries};
    ASSERT_EQ(execute(MC_KQ_InitParList_typ{.Axis = slave, .ParList = &list}), 0);
    ASSERT_EQ(execute(MC_KQ_InitAutState_typ{.Master = master,
                                             .Slave = slave,
                                             .StateIndex = 1,
                                             .CamDataIndex = cam_index::line,
                                             .MasterFactor = 1000,
                                             .SlaveFactor = 500}),
              0);
    ASSERT_EQ(execute(MC_KQ_InitAutEvent_typ{
                  .Slave = slave, .Type = automat_event::start_position, .NextState = 1}),
              0);
    start_by_command();
    move_to(master, 1600);
    // The list sets no start position, and the line begins at 0: 1600 * 500 / 1000 = 800.
    EXPECT_EQ(slave.position(), 800);
}

TEST_F(OwnAutomat, WhatAFailedCouplingHasLeftOfItsProgramIsNotStarted)
{
    ASSERT_EQ(write_data(), 0);
    // This coupling writes its program over the user's data and fails afterwards, because the
    // drive lacks the cam. What remains belongs to neither.
    MC_CamIn_typ cam = {.Master = master,
                        .Slave = slave,
                        .MasterScaling = 1,
                        .SlaveScaling = 1,
                        .StartMode = cam_in_start::within_cam,
                        .CamTableID = 9, // not in the drive
                        .Execute = true};
    // Start is set before Enable, so the start is tried as soon as the block is enabled below.
    MC_KQ_AutControl_typ control = {.Slave = slave, .Start = true};
    use(cam);
    use(control);
    ASSERT_TRUE(until([&] { return cam.Error; }));

    enable_command();
    pulse(command.Start);
    plc.cycles(30);
    EXPECT_EQ(command.ErrorID, error::automat_data_not_initialized);
    control.Enable = true;
    plc.cycles(100);
    EXPECT_EQ(control.ErrorID, error::automat_data_not_initialized);
    EXPECT_EQ(state_of(slave), plcopen_state::standstill);

    // Once the data are written again, everything works as if there had been no coupling.
    ASSERT_EQ(write_data(), 0);
    raise(command.Enable);
    pulse(command.Start);
    ASSERT_TRUE(until([&] { return command.AutStatus3; })) << command.ErrorID;
    move_to(master, 1600);
    EXPECT_EQ(slave.position(), 3000);
}

// A coupling marks the user's data as overwritten only if it has really sent something. This one
// is kept from sending and then aborted.
TEST_F(OwnAutomat, ACouplingThatNeverSentItsProgramDoesNotHideWhatTheDriveStillHas)
{
    MC_GearIn_typ gear = {
        .Master = master, .Slave = slave, .RatioNumerator = 1, .RatioDenominator = 1, .Execute = true};
    bool finds_manager_busy = false;
    plc.program(1, [&] {
        auto& busy = slave.axis->head.nc_object->busy;
        // Lets the gear alone see a busy manager: the flag is set for the one call and put back
        // behind it, so the other blocks find its true value.
        const auto was_busy = std::exchange(busy, busy || finds_manager_busy);
        plc.call(gear);
        busy = was_busy;
    });
    ASSERT_TRUE(until([&] { return gear.InGear; })) << "from now on its program is its first list";
    stop(slave);
    ASSERT_EQ(write_data(), 0);
    // From here on each call of the gear meets a busy manager, so its second program never leaves
    // the controller.
    finds_manager_busy = true;
    raise(gear.Execute);
    plc.cycles(50);
    stop(slave);
    ASSERT_TRUE(gear.CommandAborted) << gear.ErrorID;

    // Leaves out state 1, which is allowed only if the block knows that the drive still has the
    // one written above.
    data.State[1].Skip = 1;
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data, .Enable = true, .InitAutData = true};
    use(control);
    ASSERT_TRUE(until([&] { return control.DataInitialized; })) << control.ErrorID;

    // A factor of 1 is what the reset would have left.
    data.State[1].Skip = 0;
    data.State[1].SlaveFactor = 1;
    ASSERT_EQ(write_data(), 0);
    start_by_command();
    move_to(master, 3100);
    // Three passes with a factor of 1 make 3. If the value had not been sent because it looks like
    // the reset one, the old factor of 2000 would give 6000.
    EXPECT_EQ(slave.position(), 3);

    // Changes a state that isn't active, while the automat runs on.
    data.State[2].CompMode = compensation_mode::distances;
    data.State[2].CompMasterDistance = 100;
    EXPECT_EQ(write_data(), 0) << "the running automat gets the limits that nobody knows";
    EXPECT_FALSE(slave.has_errors()) << slave.first_error();
}

template <class Block>
void OwnAutomatOfBusyManager::expect_start_after_all_lists(Block& writer, bool& trigger, const bool& written)
{
    // Twelve more states make the record long enough to need many lists, with gaps between them.
    for (int state = 3; state < 15; ++state)
        data.State[state] = data.State[1];
    int calls = 0;
    plc.program(1, [&] {
        auto& busy = slave.axis->head.nc_object->busy;
        // Ten of eleven calls find the manager busy, so each list of the writer has to wait. A
        // start from outside could slip in between.
        const auto was_busy = std::exchange(busy, ++calls % 11 != 0);
        plc.call(writer);
        busy = was_busy;
    });
    enable_command();
    plc.cycles(200);
    trigger = true;
    // Among 15 calls in a row at most two find the manager free, so the writer is still in the
    // middle of its lists when the start comes.
    plc.cycles(15);
    pulse(command.Start);
    // The start may be delayed or refused. If it is carried out, the whole record has to be in the
    // drive by then.
    ASSERT_TRUE(until([&] { return command.AutStatus3 || command.Error; }));
    EXPECT_TRUE(written) << "error " << writer.ErrorID;
    move_to(master, 1600);
    EXPECT_EQ(slave.position(), 3000) << "error " << command.ErrorID;
}

// A record consists of several lists. This block has to hold the manager for all of them, or a
// start would run with half of the data.
TEST_F(OwnAutomatOfBusyManager, NothingComesBetweenTheListsOfOneRecord)
{
    MC_KQ_InitAutData_typ init = {.Slave = slave,
                                  .StateSelect = automat_select::all,
                                  .EventSelect = automat_select::all,
                                  .Force = 1,
                                  .AutData = &data};
    expect_start_after_all_lists(init, init.Execute, init.Done);
}

TEST_F(OwnAutomatOfBusyManager, NothingComesBetweenTheListsOfControl)
{
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data, .Enable = true};
    // The same demand on the other block, which is triggered by InitAutData while it is already
    // enabled.
    expect_start_after_all_lists(control, control.InitAutData, control.DataInitialized);
}

// Both blocks begin in the same cycle. Either record may be the last, but the drive must not end
// up with the start position of one and the factor of the other.
TEST_F(OwnAutomat, TwoRecordsThatAreWrittenAtOnceDoNotMixAndAStartMayFollowInTheSameCycle)
{
    CamAutData_typ slower = data;
    slower.Common.StartPosition = 600;
    slower.State[1].SlaveFactor = 500;
    MC_KQ_InitAutData_typ first = {.Slave = slave,
                                   .StateSelect = automat_select::all,
                                   .EventSelect = automat_select::all,
                                   .AutData = &data};
    MC_KQ_InitAutData_typ second = first;
    second.AutData = &slower;
    int results = 0;
    bool slower_is_last = false;
    first.Execute = second.Execute = command.Enable = true;
    plc.program(3, [&] {
        plc.call(first);
        plc.call(second);
        // Falls behind the first call, so each block gets one edge and shows its Done for one
        // cycle, which makes the count below right.
        first.Execute = second.Execute = false;
        results += first.Done + second.Done;
        // Remembers whose record came last. If both finish in the same cycle, the second counts,
        // as it is called behind the first.
        slower_is_last = second.Done || (slower_is_last && !first.Done);
        // True in the very cycle of the second result, so the start follows the writing without a
        // pause.
        command.Start = results == 2;
        plc.call(command);
    });
    ASSERT_TRUE(until([&] { return command.AutStatus3; })) << command.ErrorID;
    move_to(master, 1600);
    // The slower record gives (1600 - 600) / 2 = 500, the other one 3000. Mixed records would give
    // 2000 or 750.
    EXPECT_EQ(slave.position(), slower_is_last ? 500 : 3000);
}

TEST_F(OwnAutomat, AValueThatIsNoNumberIsRefusedAndLeavesNoLock)
{
    CamAutState_typ& state = data.State[2];
    // Switches on a compensation with limits and fills in plausible values, so that its inputs
    // matter and just the one exchanged below is wrong.
    state.CompMode = compensation_mode::distances;
    state.CompMasterDistance = state.CompSlaveDistance = state.CompMaxSlaveDistance = 1000;
    state.CompMaxSlaveVelocity = state.CompMaxAccel1 = state.CompMaxAccel2 = 20'000;
    state.CompLimits = 1;
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data, .InitAutData = true};
    use(control);
    CamAutCommon_typ& common = data.Common;
    int index = 0;
    // 17 inputs, each with two wrong values, make 34 refusals by either block.
    for (float* input :
         {&common.StartPosition, &common.StartInterval, &common.RelStartPosition[0],
          &common.RelStartPosition[4], &common.StartDistance, &common.MaxMasterSpeed,
          &state.CompMasterDistance, &state.CompSlaveDistance, &state.MasterEntryDistance,
          &state.CompMinMasterDistance, &state.CompMinSlaveDistance, &state.CompMaxSlaveDistance,
          &state.CompMinSlaveVelocity, &state.CompMaxSlaveVelocity, &state.CompMaxAccel1,
          &state.CompMaxAccel2, &state.CompJoltTime}) {
        SCOPED_TRACE(index++);
        for (const float wrong : {NAN, INFINITY}) {
            const float right = std::exchange(*input, wrong);
            // Refused before anything is sent, and by both blocks with the same number.
            EXPECT_EQ(write_data(), error::input_parameter_invalid);
            raise(control.Enable);
            ASSERT_TRUE(until([&] { return control.Error || control.DataInitialized; }));
            EXPECT_EQ(control.ErrorID, error::input_parameter_invalid);
            *input = right;
        }
    }
    // A refusal that kept the record's lock would block this writing or the start behind it.
    ASSERT_EQ(write_data(), 0);
    start_by_command();
    move_to(master, 1600);
    EXPECT_EQ(slave.position(), 3000);
}

// Looks for something that is left behind at each start or stop and shows only after many rounds.
TEST_F(OwnAutomat, ControlWritesStartsAndHaltsAThousandTimes)
{
    data.Common.StartState = 1;
    data.State[1].SlaveFactor = 1000;
    data.State[2].Skip = 1;
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data, .Enable = true};
    use(control);
    run_at(master, 100);
    for (int round = 0; round < 1000; ++round) {
        // New data come every fourth round, so most starts use what is already in the drive.
        if (round % 4 == 0) {
            pulse(control.InitAutData);
            ASSERT_TRUE(until([&] { return control.DataInitialized; })) << round << ": " << control.ErrorID;
        }
        pulse(control.Start);
        // The states are 1:1 here and the master runs at 100 units/s, so more than 99 means
        // coupled.
        ASSERT_TRUE(until([&] { return slave.speed() > 99; })) << round << ": " << control.ErrorID;
        pulse(control.Stop);
        ASSERT_TRUE(until([&] { return slave.axis->plcopen_state == plcopen_state::standstill; })) << round;
        plc.cycles(5);
    }
    EXPECT_EQ(control.ErrorID + slave.first_error(), 0);
}

/// A latched place has the offset in it, and an absolute one moves along with it.
TEST_F(OwnAutomat, FindsItsPlaceWithAKeptOffsetWhoseProgramHasBeenLeft)
{
    constexpr int shift = 200;
    // At 2000 units/s the shift of 200 is done within 0.1 s. At 100 units/s it takes 2 s, so after
    // the 500 ms below it is still on its way.
    constexpr float quick = 2000, slow = 100;
    // A row says how the state finds its place, whether the offset is at rest, and how far from
    // the first run the slave has to end.
    const struct
    {
        const char* name;
        uint8_t compensation;
        float velocity;
        bool returns; ///< the program, before the slave gets to the place
        int displaced;
    } rows[] = {
        {"latched, the offset rests", compensation_mode::slave_latch, quick, true, 0},
        {"latched, the offset is under way", compensation_mode::slave_latch, slow, true, 0},
        {"absolute, the offset rests", compensation_mode::slave_absolute, quick, false, shift},
        {"absolute, the offset is under way", compensation_mode::slave_absolute, slow, false, shift},
    };
    use(command);
    const auto start = [&] {
        raise(command.Enable);
        ASSERT_TRUE(until([&] { return command.Valid; })) << command.ErrorID;
        pulse(command.Start);
        ASSERT_TRUE(until([&] { return command.AutStatus3; })) << command.ErrorID;
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        CamAutState_typ& state = data.State[1];
        state.CompMode = row.compensation;
        state.CompMasterDistance = 1000;
        state.CompSlaveDistance = 2000;
        state.Event[1].NextState = 2;
        ASSERT_EQ(write_data(), 0);
        MC_KQ_Offset_typ offset{
            .Axis = slave, .Shift = shift, .Velocity = row.velocity, .Acceleration = 100'000};
        offset.Mode = shift_mode::in_time;
        offset.ShiftKind = shift_kind::absolute_kept;
        int program = use(offset);

        // The first run is without an offset and gives the place for comparison.
        start();
        move_to(master, 3000);
        const int place = slave.position();
        offset.Enable = true;
        ASSERT_TRUE(until([&] { return offset.Valid; })) << offset.ErrorID;
        pulse(offset.StartShift);
        plc.run(500ms);
        // The block is no longer called, but its offset is kept in the drive and may still be
        // growing.
        plc.end_program(program);
        command.Enable = false;
        ASSERT_TRUE(until([&] { return !command.Busy; }));
        move_to(slave, 0);
        move_to(master, 0);

        start();
        // In the latched rows the block is called again before the slave gets there, in the
        // absolute ones not until the place has been checked.
        if (row.returns) {
            program = use(offset);
            plc.run(300ms);
        }
        move_to(master, 3000);
        // The latched place has the offset in it already, so the slave ends where it did before.
        // The absolute one lies 200 further.
        EXPECT_EQ(slave.position(), place + row.displaced);

        if (!row.returns)
            program = use(offset);
        // The offset block has to be called to take its offset back, so it runs again in each row
        // by now.
        offset.Enable = command.Enable = false;
        ASSERT_TRUE(until([&] { return !offset.Busy && !command.Busy; }));
        // `offset` lives for one round, and the program that calls it must not outlive it.
        plc.end_program(program);
        move_to(slave, 0);
        move_to(master, 0);
    }
}

/// One pass for each product. The slave stays coupled between them, so no block sees an end.
TEST_F(OwnAutomat, AKeptShiftThatIsUnderWayOutlastsTheStartsOfItsPasses)
{
    data.Common.StartState = 1;
    // The automat ends after one pass instead of repeating it, so each product needs a start of
    // its own.
    data.State[1].Event[1].NextState = automat_state::end;
    ASSERT_EQ(write_data(), 0);
    // 200 units at 50 units/s take 4 s, which is longer than three passes.
    MC_KQ_Offset_typ offset{.Axis = slave, .Shift = 200, .Velocity = 50, .Acceleration = 100'000};
    offset.Mode = shift_mode::in_time;
    offset.ShiftKind = shift_kind::absolute_kept;
    use(offset);
    start_by_command();
    offset.Enable = true;
    ASSERT_TRUE(until([&] { return offset.Valid; })) << offset.ErrorID;
    offset.StartShift = true;
    run_at(master, 1000);
    for (int pass = 0; pass < 4; ++pass) {
        // A pass of 1000 units at 1000 units/s lasts 1 s and is over when the next start comes.
        // Four times 1.2 s is enough for the shift of 4 s.
        plc.run(1200ms);
        pulse(command.Start);
    }
    EXPECT_TRUE(offset.ShiftDone);
    // A shift that began anew, or was dropped, at one of the starts would not be complete by now.
    EXPECT_EQ(offset.ActualShift, 200);
    plc.stop();
}

TEST_F(OwnAutomat, IsWrittenAndStartedAgainAfterARestartOfTheDriveInTheMiddleOfItsLists)
{
    MC_KQ_InitAutData_typ init = {.Slave = slave,
                                  .StateSelect = automat_select::all,
                                  .EventSelect = automat_select::all,
                                  .LockMode = automat_lock::until_next_state,
                                  .AutData = &data};
    use(init);
    use(command);
    // The restart hits the writing at three different points of its progress.
    for (const int delay : {3, 25, 40}) {
        SCOPED_TRACE(delay);
        command.Enable = false;
        stop(slave);
        // The parameters are reset for each round, so a correct run can't come from the data of
        // the round before.
        ASSERT_EQ(execute(MC_KQ_ResetAutPar_typ{.Axis = slave, .ResetSelect = 0xFF00}), 0);
        raise(init.Execute);
        plc.cycles(delay);
        restart_slave_drive();
        // The block either was done before or has to say that the connection was lost. It must not
        // hang or claim another error.
        EXPECT_TRUE(init.Done || init.ErrorID == error::connection_lost) << init.ErrorID;
        // A new edge has to write the whole record again, as the restarted drive may have part of
        // it or nothing.
        raise(init.Execute);
        ASSERT_TRUE(until([&] { return init.Done; })) << init.ErrorID;
        command.Enable = true;
        raise(command.Start);
        ASSERT_TRUE(until([&] { return command.AutStatus3; })) << command.ErrorID;
        move_to(master, 1600);
        EXPECT_EQ(slave.position(), 3000);
    }
}
