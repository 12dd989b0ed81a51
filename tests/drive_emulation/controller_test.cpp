// Switching on and off, stops and the holding brake, on a simulated axis.

#include "emulated_drive_bench.h"

#include <cmath>
#include <gtest/gtest.h>

#include "controller/stops.h"

using namespace drive_emulation;

namespace
{

// Status bits of a cycled drive with nothing switched on. The tests compare the whole status word
// with it, so one additional bit, such as ERROR or SIMULATION_ON, makes them fail.
constexpr uint32_t at_rest = drive_status::SYNCHRONISED | drive_status::DRIVE_READY;

/// Switched on, homed at 0 and moving at one unit per cycle or faster.
void start_moving(EmulatedDriveBench& drive, double speed = 1024)
{
    // Boots the drive first, so the caller needs no step beforehand. A failed ASSERT below leaves
    // only this helper and the calling test goes on.
    drive.switch_on();
    drive.write(parid::start_homing, {0, 0, 0});
    // With times in seconds, 65536 adds 65536 / 64 = 1024 to the speed in a cycle of 1/64 s. The
    // default speed is thus due after about one cycle, while 32768 would need 32.
    drive.write(parid::move_acceleration_positive, 65536);
    ASSERT_EQ(drive.write(parid::start_positive_move, {speed, 0}).error(), 0);
    drive.cycle(5);
    ASSERT_TRUE(drive.status() & drive_status::MOVING);
}

// Walks through the conditions in the order in which the drive asks for them: boot state, then
// simulation mode, then the controller. Each refusal is provoked before its cause is removed.
TEST(SwitchingOn, NeedsBootStateAndSimulationMode)
{
    EmulatedDriveBench drive;
    drive.cycle();
    EXPECT_EQ(drive.status(), at_rest);

    // The refusal carries the number of the parameter that has to be written first, as its
    // additional information.
    const Answer early = drive.write(parid::controller_command, 258);
    EXPECT_EQ(early.error(), error::boot_state_wrong);
    EXPECT_EQ(early.info(), parid::system_change_boot_state);
    drive.write(parid::system_change_boot_state, 24);
    EXPECT_EQ(drive.read(parid::boot_state).u2(), 32);

    // Unlike the refusal for the boot state, this one also sets the ERROR bit and leaves an entry
    // in the error record.
    EXPECT_EQ(drive.write(parid::controller_command, 258).error(), error::drive_not_ready_for_on);
    EXPECT_EQ(drive.status(), at_rest | drive_status::ERROR);
    // Reading takes the entry out: the number is in bytes 0 and 1 and the information from byte 2.
    // With the only entry gone the ERROR bit falls, and a further read gives number 0.
    const Answer entry = drive.read(parid::drive_error_record);
    EXPECT_EQ(entry.u2(), error::only_in_simulation);
    EXPECT_EQ(entry.at<uint32_t>(2), 0U);
    EXPECT_EQ(drive.status(), at_rest);
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), 0);

    EXPECT_EQ(drive.write(parid::simulation_command, 258).error(), 0);
    EXPECT_EQ(drive.status(), at_rest | drive_status::SIMULATION_ON);
    EXPECT_EQ(drive.write(parid::controller_command, 258).error(), 0);
    EXPECT_EQ(drive.status(), at_rest | drive_status::SIMULATION_ON | drive_status::CONTROLLER_ON);
    // For both commands 258 switches on and 259 off. Simulation mode can't be left under a running
    // controller, so the controller has to go off first.
    EXPECT_EQ(drive.write(parid::simulation_command, 259).error(), error::controller_is_on);

    EXPECT_EQ(drive.write(parid::controller_command, 259).error(), 0);
    // Switching off is accepted in the cycle of the request, but the test allows one more before
    // it expects the status bit to be gone.
    drive.cycle();
    EXPECT_EQ(drive.status(), at_rest | drive_status::SIMULATION_ON);
    EXPECT_EQ(drive.write(parid::simulation_command, 259).error(), 0);
    EXPECT_EQ(drive.status(), at_rest);
}

TEST(SwitchingOff, IsRefusedWhileTheAxisMoves)
{
    EmulatedDriveBench drive;
    start_moving(drive);
    // The command to switch off is refused during a movement, while controller_power_off is
    // accepted in the same state and ends both the movement and the control.
    EXPECT_EQ(drive.write(parid::controller_command, 259).error(), error::off_while_moving);
    EXPECT_EQ(drive.command(parid::controller_power_off).error(), 0); // always
    drive.cycle(2);
    EXPECT_FALSE(drive.status() & (drive_status::CONTROLLER_ON | drive_status::MOVING));
}

// One way to stop. `stays_on` tells whether the controller is still on at standstill, and
// `drive_event` whether EVENT_STOP is set directly after the stop was requested.
struct StopCase
{
    const char* what;
    std::function<void(EmulatedDriveBench&)> stop;
    bool stays_on;
    bool drive_event;
};

TEST(Stops, BringTheAxisToStandstill)
{
    const StopCase cases[] = {
        {"quickstop", [](auto& drive) { drive.command(parid::quickstop); }, false, false},
        {"movement stop", [](auto& drive) { drive.write(parid::stop_movement, 0); }, true, false},
        {"movement stop with controller off", [](auto& drive) { drive.write(parid::stop_movement, 2); },
         false, false},
        {"stop with a deceleration", [](auto& drive) { drive.write(parid::stop_with_deceleration, 20000); },
         true, false},
        {"stop with an impossible deceleration",
         [](auto& drive) { drive.write(parid::stop_with_deceleration, std::nan("")); }, true, false},
        {"error, stays on", [](auto& drive) { drive.write(parid::error_reaction, 2); }, true, true},
        {"error, switches off", [](auto& drive) { drive.write(parid::error_reaction, 3); }, false, true},
        {"error on the output's ramp", [](auto& drive) { drive.write(parid::error_reaction, 4); }, false,
         true},
        {"error, off at once", [](auto& drive) { drive.write(parid::error_reaction, 5); }, false, true},
    };
    for (const StopCase& c : cases) {
        SCOPED_TRACE(c.what);
        // A new drive for each case, since a stop may leave the controller off, errors recorded
        // and the configuration changed.
        EmulatedDriveBench drive;
        drive.write(parid::stop_min_time_drive_event_bit, 100000);
        // The index selects the stop configuration that the next write changes, so it has to come
        // first. Only configuration 2 switches the controller off, which is why stop_movement with
        // 2 ends with it off and with 0 leaves it on.
        drive.write(parid::stop_config_index, 2);
        drive.write(parid::stop_controller_state, 0);
        // After the few cycles in the helper the axis is still accelerating, so each stop also has
        // to break off a ramp that has not reached its speed.
        start_moving(drive, 32768);
        int32_t last = drive.set_position();
        c.stop(drive);
        EXPECT_EQ(drive.status() & drive_status::EVENT_STOP, c.drive_event ? drive_status::EVENT_STOP : 0U);
        // 200 cycles are 3.125 s. Even from the full 32768, a deceleration of 20000 takes 1.64 s,
        // about 105 cycles, so the loop leaves room for the slowest ramp given here. The first
        // pass compares with the position from before the stop.
        for (int k = 0; k < 200; k++) {
            EXPECT_GE(drive.set_position(), last); // never back
            last = drive.set_position();
            drive.cycle();
        }
        EXPECT_FALSE(drive.status() & drive_status::MOVING);
        EXPECT_EQ(drive.set_speed(), 0);
        EXPECT_EQ((drive.status() & drive_status::CONTROLLER_ON) != 0, c.stays_on);
    }
}

// Checks which values each parameter takes, and the rules that tie the ramps and error reactions
// to the holding brake.
TEST(Stops, KeepTheirRulesOfConfiguration)
{
    EmulatedDriveBench drive;
    struct Case
    {
        uint16_t par_id;
        double value;
        uint16_t error;
    };
    // The rows run in order on one drive and build on each other. Brake mode 77 is refused while
    // drive_error_ramp is 50 and accepted once it is 20; from then on it is the ramp 50 that is
    // refused. Moving a row can change the expected errors of those below it.
    const Case cases[] = {
        {parid::stop_movement, 4, error::value_not_allowed},
        {parid::stop_config_index, 4, error::value_not_allowed},
        {parid::stop_ramp, 12, error::value_not_allowed},
        {parid::stop_ramp, 21, 0},
        {parid::drive_error_ramp, 21, error::value_not_allowed},
        {parid::drive_error_ramp, 50, 0},
        {parid::motor_holding_brake_mode, 77, error::not_with_holding_brake},
        {parid::drive_error_ramp, 20, 0},
        {parid::motor_holding_brake_mode, 77, 0},
        {parid::drive_error_ramp, 50, error::not_with_holding_brake},
        {parid::error_reaction, 5, error::not_with_holding_brake},
        {parid::quickstop_ramp, 21, error::value_not_allowed},
        {parid::quickstop_ramp, 22, 0},
        {parid::quickstop_jolt_time, 0.5, error::r4_above_max}, // half the jolt time is 0
        {parid::limit_min_time_controller_active_after_stop, 31, error::r4_above_max},
    };
    for (const Case& c : cases)
        EXPECT_EQ(drive.write(c.par_id, c.value).error(), c.error) << c.par_id << " = " << c.value;

    // The refused index 4 has left configuration 0 selected, so the table's 21 went there.
    // Configuration 1 still has 20, and going back to 0 finds the 21 again.
    drive.write(parid::stop_config_index, 1); // another configuration has its own values
    EXPECT_EQ(drive.read(parid::stop_ramp).u1(), 20);
    drive.write(parid::stop_config_index, 0);
    EXPECT_EQ(drive.read(parid::stop_ramp).u1(), 21);
}

TEST(HoldingBrake, FollowsItsOutputAfterItsDelay)
{
    EmulatedDriveBench drive;
    EXPECT_EQ(drive.write(parid::motor_holding_brake_mode, 80).error(), error::value_not_allowed);
    // 80 lies within the range but is no permitted mode, whereas 128 already fails the check of
    // the range and gets that error.
    EXPECT_EQ(drive.write(parid::motor_holding_brake_mode, 128).error(), error::u4_above_max);
    // The delay is in seconds: 0.125 s / (1/64 s) = 8 cycles.
    drive.write(parid::motor_holding_brake_release_delay, 0.125); // eight cycles
    EXPECT_EQ(drive.write(parid::motor_holding_brake_mode, 79).error(), 0);
    EXPECT_EQ(drive.write(parid::motor_holding_brake_command, 1).error(), error::value_not_allowed);

    // The status bit follows the command at once, and only the state of the brake itself waits for
    // the delay.
    EXPECT_EQ(drive.write(parid::motor_holding_brake_command, 259).error(), 0);
    EXPECT_TRUE(drive.status() & drive_status::BRAKE_RELEASED);
    int cycles = 0;
    // The limit of 100 turns a brake that never releases into a failed comparison instead of an
    // endless loop.
    while (drive.axis().brake.state == 0 && cycles < 100) {
        drive.cycle();
        cycles++;
    }
    EXPECT_EQ(cycles, 8);
    EXPECT_EQ(drive.read(parid::motor_holding_brake_status).u4(), 5U);

    // In mode 79 the brake takes commands even while the controller is on. The mode itself can't
    // be changed then.
    drive.switch_on();
    EXPECT_EQ(drive.write(parid::motor_holding_brake_command, 258).error(), 0);
    EXPECT_EQ(drive.write(parid::motor_holding_brake_mode, 77).error(), error::controller_is_on);
}

// Counterpart to mode 79 above: in mode 77 a command is accepted with the controller off and
// refused as soon as it is on.
TEST(HoldingBrake, BelongsToTheControllerWhileItIsOn)
{
    EmulatedDriveBench drive;
    drive.write(parid::motor_holding_brake_mode, 77);
    EXPECT_EQ(drive.write(parid::motor_holding_brake_command, 259).error(), 0);
    drive.switch_on();
    EXPECT_EQ(drive.write(parid::motor_holding_brake_command, 258).error(), error::brake_command_while_on);
}

// Starts a movement, the virtual axis, a trace and a download, then expects a reset to end them
// all.
TEST(Reset, LeavesNothingRunning)
{
    EmulatedDriveBench drive;
    start_moving(drive);
    drive.write(parid::vax_start_positive_move, 1000);
    drive.write(parid::trace_recording_time, 100);
    drive.write(parid::trace_sampling_time, 1);
    drive.write(parid::trace_command, 260);
    drive.write_bytes(parid::sequence_data, {20, 0, 0, 0}); // a download that nobody ends
    drive.command(parid::system_sw_reset);
    drive.cycle(2);
    EXPECT_FALSE(drive.status() &
                 (drive_status::CONTROLLER_ON | drive_status::MOVING | drive_status::VAX_MOVING));
    // Taken after the reset has had its cycles. The three requests below take a cycle each, so an
    // axis that still moved would show a different position at the end.
    const int32_t position = drive.set_position();
    const int32_t virtual_position = drive.virtual_position();
    EXPECT_EQ(drive.read(parid::trace_status).u1(), 1);
    // Had the announcement from before the reset survived, this one would be refused with
    // download_active.
    EXPECT_EQ(drive.write_bytes(parid::sequence_data, {20, 0, 0, 0}).error(), 0);
    EXPECT_EQ(drive.write(parid::simulation_command, 1).error(), 0); // only while the controller is off
    EXPECT_EQ(drive.set_position(), position);
    EXPECT_EQ(drive.virtual_position(), virtual_position);
}

TEST(BootState, IsSharedByAllAxes)
{
    EmulatedDriveBench drive({.nodes = {1, 2}});
    drive.boot(0);
    // The reset goes through the second axis but takes the boot state from the first as well, and
    // the second axis can bring it back for both.
    drive.command(parid::system_sw_reset, 1);
    EXPECT_EQ(drive.write(parid::controller_command, 258, 0).error(), error::boot_state_wrong);
    drive.write(parid::system_change_boot_state, 24, 1);
    // No new simulation command precedes this, so the mode that boot() set on axis 0 has to
    // outlast the reset.
    EXPECT_EQ(drive.write(parid::controller_command, 258, 0).error(), 0);
}

} // namespace
