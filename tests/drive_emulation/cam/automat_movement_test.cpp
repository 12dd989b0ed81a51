// An axis that follows its cam automat: how it is stopped, taken off it and brought back, and its limits.

#include "automat_bench.h"

#include "profile/profile_generator.h"

namespace
{

/// Follows its master one to one, which makes 10 units in a cycle. The limits allow a change of 0.5 in a cycle.
class CoupledAxis : public testing::Test
{
protected:
    // Master and slave both stand at 0 here and the master gets its speed only after the start, so
    // the slave's position equals the master's and a test can expect run_to(2000) to return 2000.
    void couple(int sw_end_mode = 0)
    {
        EXPECT_EQ(drive.write(parid::limit_ignore_sw_ends, sw_end_mode).error(), 0);
        bench.state(1, {gear, 1000, 1000, 0, 1, 0, {{on::signal1, the_end}, {on::backwards, 1}}});
        bench.start(1);
        bench.master_speed = 10;
    }
    // The 2000 cycles bound the wait: an axis that never stops fails the expectation below instead
    // of hanging the test.
    double come_to_rest()
    {
        for (int k = 0; k < 2000 && bench.moves(); k++)
            drive.cycle();
        EXPECT_FALSE(bench.moves());
        return bench.slave();
    }
    // Reads 3 while the axis follows its automat, 1 while the automat runs on without the axis,
    // and 0 once the automat has ended.
    uint32_t status() { return bench.automat().status; }
    bool stopped_by_event() { return (drive.status() & drive_status::EVENT_STOP) != 0; }

    // A speed of 10 falls by 0.5 in each cycle, so the ramp adds 9.5 + 9 + ... + 0.5 = 95.
    static constexpr double braking_distance = 95;
    AutomatBench bench{AutomatBench::real_axis};
    EmulatedDriveBench& drive = bench.drive;
};

TEST_F(CoupledAxis, BrakesWhenItsAutomatIsStopped)
{
    couple();
    EXPECT_EQ(bench.run_to(2000), 2000);
    EXPECT_TRUE(drive.status() & drive_status::MOVING);
    EXPECT_EQ(drive.command(parid::halt_movement).error(), error::not_a_basis_movement);
    bench.set(AUT(command), ncSTOP);
    EXPECT_FALSE(stopped_by_event());
    EXPECT_EQ(bench.write(AUT(command), ncSTART).error(), error::move_stop_ramp_active);
    // The stop command lets one more full step through before the ramp begins: 2000 + 10 + 95 =
    // 2105.
    EXPECT_NEAR(come_to_rest(), 2010 + braking_distance, 0.01);
    EXPECT_EQ(status(), 0U);
    EXPECT_EQ(bench.actual_state(), the_end);
    // The stop has ended the automat itself, not only the coupling, so there is nothing left to
    // return to. After stop_movement the automat stays alive and 273 can be accepted.
    EXPECT_EQ(bench.write(AUT(command), 273).error(), error::automat_restart_not_possible);
}

TEST_F(CoupledAxis, ComesBackToAnAutomatThatHasRunOn)
{
    couple(1);
    bench.run_to(1000);
    // Takes only the axis off. The automat keeps computing positions from the master, which is why
    // its set position reads 3000 below while the slave still stands at rest.
    drive.write(parid::stop_movement, 0);
    const double rest = come_to_rest();
    bench.run_to(3000);
    bench.master_speed = 0;
    EXPECT_EQ(status(), 1U);
    EXPECT_EQ(bench.slave(), rest);
    EXPECT_EQ(drive.read(parid::automat_set_position).i4(), 3000);
    drive.axis().generator.ignore_limit_switches = 1;
    EXPECT_EQ(drive.write(parid::position_controller_start_cyclic_set_position, ncSTART).info(),
              parid::automat_status);

    // The variable is zeroed before it becomes the additive source, so attaching it adds nothing;
    // the 0.25 then arrives as a change of its own and shows up on top of the absolute target.
    drive.write(parid::function_block_user_r4_variable1, 0);
    bench.set(AUT(additive_slave), parid::function_block_user_r4_variable1);
    drive.write(parid::function_block_user_r4_variable1, 0.25);
    EXPECT_EQ(drive.write(parid::automat_start_absolute, 2000).error(), 0);
    EXPECT_EQ(come_to_rest(), 2000.25);
    bench.set(AUT(command), 273);
    EXPECT_EQ(status(), 3U);
    // The shift is the target of 2000 less the automat's 3000; the additive 0.25 is not part of
    // it. At master 4500 the slave is therefore at 4500 - 1000 + 0.25 = 3500.25.
    EXPECT_EQ(drive.read(parid::automat_position_shift_start).i4(), -1000);
    bench.master_speed = 10;
    EXPECT_EQ(bench.run_to(4500), 3500.25);

    // Another movement takes over at the speed that the axis has.
    drive.write(parid::start_positive_move, {10000, 0});
    EXPECT_NEAR(bench.run_to(4600), 3600.25, 0.001);
    EXPECT_EQ(status(), 1U);
    // The reset ends the automat, but the axis now belongs to the positive move and must not be
    // stopped by it.
    bench.set(AUT(reset_parameter), 255);
    EXPECT_EQ(status(), 0U);
    EXPECT_TRUE(bench.moves());
}

/// A master that is homed while the slave stands can be many passes ahead. The automat makes one of them in each cycle.
TEST_F(CoupledAxis, ComesBackOnlyToAnAutomatThatKeepsUpWithItsMaster)
{
    couple();
    drive.cycle(50);
    drive.write(parid::stop_movement, 0);
    const double rest = come_to_rest();
    bench.master_speed = 0;
    // This is 100 periods of 1000. At one pass a cycle about 80 are still open after 20 cycles, so
    // the return is refused; the next 100 cycles work them off.
    bench.master += 100'000;
    drive.cycle(20);
    EXPECT_EQ(bench.write(AUT(command), 273).error(), error::automat_restart_not_possible);
    drive.cycle(100);
    bench.set(AUT(command), 273);
    drive.cycle(20);
    EXPECT_EQ(bench.slave(), rest);
}

/// States with a master of their own share few places, which are dealt out anew when one of them gets another.
TEST_F(CoupledAxis, ComesBackToTheMasterOfItsState)
{
    // The index goes first because it selects the state that the master is written to.
    const auto give = [&](int state, uint16_t master) {
        bench.set(AUT(state_index), state);
        bench.set(AUT(parid_master), master);
    };
    bench.state(2, {gear, 1000, 1000, 0, 1, 0, {{on::backwards, 2}}});
    give(1, parid::manager_test_i4);
    give(2, bench.second_parid);
    bench.start(2);
    bench.second_speed = 10;
    drive.cycle(20);
    drive.write(parid::stop_movement, 0);
    come_to_rest();
    // Taking the master away from state 1 makes the places be dealt out again while state 2 is
    // active but not followed. State 2 must still find its own master afterwards: 50 cycles of 10
    // give the 500 expected below.
    give(1, 0);
    bench.second_speed = 0;
    drive.cycle();
    const double rest = bench.slave();
    bench.set(AUT(command), 273);
    bench.second_speed = 10;
    drive.cycle(50);
    EXPECT_EQ(bench.slave(), rest + 500);

    // It also goes on, without a jump, when its own state gets another master.
    drive.write(parid::stop_movement, 0);
    come_to_rest();
    // A value far from the old master's makes a missing realignment visible as a jump of the
    // slave.
    bench.master = 123456;
    bench.second_speed = 0;
    give(2, bench.master_parid);
    const double second_rest = bench.slave();
    // With 0 the state follows the master of the whole automat; the second master stands still, so
    // the 500 units below can come only from bench.master.
    give(2, 0);
    bench.set(AUT(command), 273);
    bench.master_speed = 10;
    drive.cycle(50);
    EXPECT_EQ(bench.slave(), second_rest + 500);
}

TEST_F(CoupledAxis, EndsWithItsAutomat)
{
    for (int sw_end_mode : {0, 1, 2, 3}) {
        SCOPED_TRACE(sw_end_mode);
        // The expected positions are absolute, so each pass puts the master back to 0 and homes
        // the axis to 0 before it couples again.
        bench.master = bench.master_speed = 0;
        drive.write(parid::start_homing, {0, 0, 0});
        drive.cycle(20);
        couple(sw_end_mode);
        EXPECT_NEAR(bench.run_to(2500), 2500, 0.01);
        bench.signal(1);
        EXPECT_EQ(status(), 0U);
        // In modes 0 and 1 the axis makes the step of the signal's cycle and then stands, at 2510.
        // In modes 2 and 3 that cycle is already the first of the ramp, which ends at 2595.
        EXPECT_NEAR(come_to_rest(), sw_end_mode < 2 ? 2510 : 2500 + braking_distance, 0.01);
        EXPECT_FALSE(drive.status() & drive_status::TARGET_REACHED);
    }
    EXPECT_EQ(bench.errors(), ReportedErrors{});
}

TEST_F(CoupledAxis, GivesUpAtASoftwareEnd)
{
    drive.write(parid::software_end_positive, 1500);
    couple();
    EXPECT_EQ(bench.run_to(1400), 1400);
    // At 1400 only 100 units are left and the ramp needs 95. Another full step would leave 90, so
    // the braking has to begin in the very next cycle.
    EXPECT_NEAR(come_to_rest(), 1500, 0.01);
    EXPECT_EQ(status(), 1U);
    EXPECT_EQ(bench.errors(), (ReportedErrors{{error::positive_sw_end_reached, 0}}));
}

TEST_F(CoupledAxis, StopsAtALimitSwitch)
{
    couple();
    bench.run_to(1000);
    drive.axis().generator.ignore_limit_switches = 0;
    drive.axis().inputs.positive_end = 1;
    // The ramp starts from the position at which the input is seen, with no further full step.
    EXPECT_NEAR(come_to_rest(), 1000 + braking_distance, 0.01);
    EXPECT_EQ(status(), 1U);
    EXPECT_EQ(bench.errors(), (ReportedErrors{{error::positive_limit_switch_reached, 0}}));
}

TEST_F(CoupledAxis, WaitsAtASoftwareEndInTheModeForThat)
{
    drive.write(parid::software_end_positive, 1500);
    couple(2);
    // The master goes on to 3000 while the slave is held at the end, without an error and still
    // coupled. On the way back the slave waits until the master is below 1500 again and then
    // follows it, so that both meet at 500.
    EXPECT_NEAR(bench.run_to(3000), 1500, 0.01);
    bench.master_speed = -10;
    drive.write(parid::basis_movements_cyclic_position_parid, bench.second_parid); // is for another movement
    EXPECT_NEAR(bench.run_to(500), 500, 0.01);
    EXPECT_EQ(status(), 3U);

    // A slower parameter set holds at once.
    drive.write(parid::move_speed_negative, 2000);
    drive.write(parid::automat_move_configuration_index, 1);
    // From 10 down to 2 units a cycle, in steps of 0.5, takes 16 cycles; 50 leave room for that.
    drive.cycle(50);
    EXPECT_NEAR(drive.axis().generator.profile.output_speed, -2, 1e-4);
    EXPECT_EQ(bench.errors(), ReportedErrors{});
}

TEST_F(CoupledAxis, StopsInsteadOfFollowingAJumpOfTheMaster)
{
    for (int sw_end_mode : {1, 3}) {
        SCOPED_TRACE(sw_end_mode);
        bench.master = bench.master_speed = 0;
        // Allows a change of speed of 20 units in a cycle, far more than coupling needs but far
        // less than the jump below.
        drive.write(parid::stop_acceleration, 2e7);
        couple(sw_end_mode);
        const double before = bench.run_to(2000);
        bench.master += 300;
        drive.cycle();
        EXPECT_TRUE(stopped_by_event());
        // The jump itself is not travelled: the ramp starts from the position and the speed before
        // it.
        EXPECT_NEAR(come_to_rest(), before + braking_distance, 0.01);
        const ReportedErrors errors = bench.errors();
        ASSERT_EQ(errors.size(), 1U);
        EXPECT_EQ(errors[0].number, error::stop_acceleration_exceeded);
        // The info carries the bits of a float, the acceleration that was asked for: a step of 310
        // after one of 10 is a change of 300 in a cycle, or 3e8 per second squared.
        EXPECT_NEAR(std::bit_cast<float>(errors[0].info), 3e8, 1e3);
    }
}

TEST_F(CoupledAxis, StopsWhenItsMasterFails)
{
    const struct
    {
        uint16_t master;
        // The second case needs no action, as nothing sends it set positions and the coupling
        // fails by itself.
        std::function<void()> failure;
        uint16_t error;
    } cases[] = {
        {parid::encoder2_actual_position, [&] { drive.axis().encoder[1].error = 1; },
         error::cam_coupling_encoder_error},
        {parid::received_position_master1, [] {}, error::cam_coupling_set_positions_missing},
    };
    for (const auto& c : cases) {
        bench.set(AUT(master), c.master);
        couple();
        c.failure();
        drive.cycle();
        come_to_rest();
        EXPECT_EQ(status(), 1U);
        // The info is the number of the state that was active, here 1.
        EXPECT_EQ(bench.errors(), (ReportedErrors{{c.error, 1}}));
    }
}

TEST_F(CoupledAxis, AnAutomatThatIsNotFollowedReportsOnlyWhenAskedTo)
{
    for (int message_mode : {0, 1}) {
        bench.master_speed = 0;
        bench.set(AUT(message_mode), message_mode);
        couple();
        drive.write(parid::stop_movement, 0);
        come_to_rest();
        // Two periods in each cycle, of which the automat can make one, so it falls behind for
        // certain.
        bench.master_speed = 2000;
        drive.cycle(10);
        // The parentheses matter: they build message_mode copies of the entry, so mode 0 expects
        // an empty list and mode 1 a single error.
        EXPECT_EQ(bench.errors(), ReportedErrors(message_mode, {error::too_many_cam_changes, 1}));
    }
}

TEST_F(CoupledAxis, AResetOfTheDriveEndsBothAutomats)
{
    couple();
    drive.write(parid::vax_automat_command, ncSTART);
    EXPECT_EQ(drive.read(parid::vax_automat_status).u1(), 3);
    drive.command(parid::system_sw_reset);
    for (uint16_t state : {parid::automat_actual_state, parid::vax_automat_actual_state})
        EXPECT_EQ(drive.read(state).u1(), the_end);
    EXPECT_EQ(drive.status() & (drive_status::MOVING | drive_status::VAX_MOVING), 0U);
    // The reset has also cleared the definition of state 1, not just ended the run.
    EXPECT_EQ(bench.write(AUT(check_state), 1).error(), error::cam_data_not_valid);
    EXPECT_EQ(bench.write(AUT(command), ncSTART).error(), error::controller_not_on);
}

TEST(CoupledVirtualAxis, LeavesItsAutomatForGood)
{
    const struct
    {
        const char* what;
        int sw_end_mode;
        uint16_t command;
        double value;
        // Distance from 2500 to rest. A deceleration of 1e6 takes 1 unit off the speed in each
        // cycle, so the halt needs 9 + 8 + ... + 1 = 45; the plain end makes one last step of 10.
        double way;
    } cases[] = {
        {"stop of the automat", 1, parid::vax_automat_command, ncSTOP, 95},
        {"halt", 1, parid::vax_halt_with_deceleration, 1e6, 45},
        {"end", 1, parid::vax_automat_set_signal, 1, 10},
        {"end, through the profile", 3, parid::vax_automat_set_signal, 1, 95},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        AutomatBench bench;
        bench.drive.write(parid::vax_limit_ignore_sw_ends, c.sw_end_mode);
        bench.state(1, {gear, 1000, 1000, 0, 1, 0, {{on::signal1, the_end}}});
        bench.start(1);
        bench.master_speed = 10;
        EXPECT_NEAR(bench.run_to(2500), 2500, 0.01);
        EXPECT_NEAR(bench.drive.virtual_speed(), 10000, 1);
        bench.drive.write(c.command, c.value);
        EXPECT_EQ(bench.automat().status, 0U);
        // The smallest first step is that of the halt, 9 units, so the slave must be at 2509 or
        // beyond, less a tolerance.
        EXPECT_GE(bench.slave(), 2508.9);
        EXPECT_NEAR(bench.run_to(3000), 2500 + c.way, 0.01);
        EXPECT_EQ(bench.drive.virtual_speed(), 0);
        EXPECT_FALSE(bench.moves());
        // The virtual axis does not know this command at all, whereas a real axis refuses it only
        // when it cannot return.
        EXPECT_EQ(bench.write(AUT(command), 273).error(), error::value_not_allowed);
    }
}

} // namespace
