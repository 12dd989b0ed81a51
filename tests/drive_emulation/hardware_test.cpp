// Axes with real interfaces: the test plays the I/O modules behind their variables.

#include "hardware_bench.h"

#include <gtest/gtest.h>

#include "controller/controller.h"
#include "position_loop/position_loop.h"

using namespace drive_emulation;

namespace
{

// A cycle takes 1/64 s, so the total delay of 0.0625 s is four cycles and the prediction of
// 0.015625 s is one. The set position therefore jumps four cycles after the variable, the steps
// already after 4 - 1 = 3.
TEST(Stepper, StepsComeBeforeTheSetPositionByThePrediction)
{
    HardwareBench drive(stepper);
    EXPECT_EQ(drive.write(parid::position_total_delay_time, 0.0625).error(), 0);
    EXPECT_EQ(drive.write(parid::position_prediction_time, 0.015625).error(), 0);
    // One step is one unit, so that steps and set position can both be compared with 100.
    drive.write(parid::stepper_steps_per_motor_rev, 200);
    drive.write(parid::stepper_units_per_motor_revs, 200);
    EXPECT_EQ(drive.write(parid::position_controller_encoder_position_parid, 113).error(), 0);
    drive.write(parid::digital_inputs_ignore_limit_switch, 1);
    drive.write(parid::limit_ignore_sw_ends, 1);
    // The set position comes from a user variable in every cycle; the test moves the axis by
    // writing that variable.
    EXPECT_EQ(drive
                  .write(parid::position_controller_cyclic_set_position_parid,
                         parid::function_block_user_i4_variable1)
                  .error(),
              0);
    EXPECT_EQ(drive.write(parid::controller_command, 258).error(), 0);
    drive.cycle(3);
    EXPECT_TRUE(drive.status() & drive_status::CONTROLLER_ON);
    EXPECT_EQ(drive.write(parid::position_controller_start_cyclic_set_position, 260).error(), 0);
    drive.cycle(10);
    drive.write(parid::function_block_user_i4_variable1, 100);
    int steps_in_cycle = 0;
    int position_in_cycle = 0;
    // The checks run before the cycle of the same pass: at k = 1 no cycle has seen the new value,
    // at k = 4 three have, at k = 5 four.
    for (int k = 1; k <= 8; k++, drive.cycle()) {
        // Zero means "not seen yet", so only the first cycle with the value is kept.
        if (steps_in_cycle == 0 && drive.drive16.set_value == 100)
            steps_in_cycle = k;
        if (position_in_cycle == 0 && drive.set_position() == 100)
            position_in_cycle = k;
    }
    EXPECT_EQ(steps_in_cycle, 4);
    EXPECT_EQ(position_in_cycle, 5);
}

// Both times are kept as whole cycles of 0.015625 s, so a test value reads back unchanged only if
// it is a multiple of that. The total delay must never be shorter than the prediction: a longer
// prediction pulls the total up with it, while a shorter total is refused.
TEST(Delays, AreLimitedAndReadBackInWholeCycles)
{
    HardwareBench drive(stepper);
    // The error is a warning here: the limited value is taken over, as the next read shows.
    EXPECT_EQ(drive.write(parid::position_total_delay_time, 5).error(), error::parameter_limited);
    EXPECT_EQ(drive.read(parid::position_total_delay_time).r4(), 2.34375F); // 150 cycles
    drive.write(parid::position_total_delay_time, 0.03125);
    // Five cycles against a total of two.
    drive.write(parid::position_prediction_time, 0.078125); // raises the total
    EXPECT_EQ(drive.read(parid::position_total_delay_time).r4(), 0.078125F);
    // Refused, not limited: the five cycles stay in force.
    EXPECT_EQ(drive.write(parid::position_total_delay_time, 0.03125).error(),
              error::total_delay_below_prediction);
    EXPECT_EQ(drive.read(parid::position_total_delay_time).r4(), 0.078125F);
    EXPECT_EQ(drive.write(parid::position_prediction_time, -1).error(), error::parameter_limited);
    EXPECT_EQ(drive.read(parid::position_prediction_time).r4(), 0.0F);
    drive.write(parid::position_prediction_time, 0.0001); // a time that is not 0 takes one cycle
    EXPECT_EQ(drive.read(parid::position_prediction_time).r4(), 0.015625F);
}

// Switches on with easy numbers: full output 32767 at 65534 units/s gives 0.5 per unit/s, and with
// gain 1 a lag error of 10 units asks for 10 units/s, so for an output of 5. A failed ASSERT
// leaves only this function; the calling test goes on.
void switch_servo_on(HardwareBench& drive)
{
    drive.write(parid::digital_inputs_ignore_limit_switch, 1);
    drive.write(parid::servo_velocity_at_max_output, 65534); // scale 0.5
    drive.write(parid::position_gain, 1);
    ASSERT_EQ(drive.write(parid::controller_command, 258).error(), 0);
    // The switch-on takes a few cycles even without a brake to wait for.
    drive.cycle(3);
    ASSERT_TRUE(drive.status() & drive_status::CONTROLLER_ON);
}

// The set position stays at 0 here, so the lag error is the encoder position with its sign turned.
TEST(Servo, OutputFollowsTheLagError)
{
    HardwareBench drive(servo);
    switch_servo_on(drive);
    EXPECT_EQ(drive.write(parid::position_max_proportional, 0).error(), 0); // 0 limits nothing
    drive.encoder.counter = 65533;                                          // -3: the counter wraps
    drive.cycle();
    EXPECT_EQ(drive.drive16.set_value, 2); // 1.5 away from zero
    EXPECT_EQ(drive.read(parid::position_controller_actual_position).i4(), -3);
    // The lag error of -3 gives -1.5, which is rounded away from zero on this side too.
    drive.encoder.counter = 3;
    drive.cycle();
    EXPECT_EQ(drive.drive16.set_value, -2);
    // A new gain acts on the output at once, without a cycle in between.
    drive.write(parid::position_gain, 1e6);
    // -3 x 1e6 x 0.5 is far beyond the range; the limit is the same on both sides, so -32768 does
    // not occur.
    EXPECT_EQ(drive.drive16.set_value, -32767);
    drive.encoder.counter = 65533;
    drive.cycle();
    EXPECT_EQ(drive.drive16.set_value, 32767);
}

// The bench sets the limit to 1000. A lag error of exactly 1000 is still allowed, 1001 stops the
// axis.
TEST(Servo, StopsWhenTheLagErrorExceedsItsLimit)
{
    HardwareBench drive(servo);
    switch_servo_on(drive);
    drive.encoder.counter = 1000;
    drive.cycle(2);
    EXPECT_FALSE(drive.status() & drive_status::ERROR);
    drive.encoder.counter = 1001;
    drive.cycle(2);
    // The record begins with the error number in two bytes; the lag error follows it as a float,
    // here 0 - 1001.
    const Answer entry = drive.read(parid::drive_error_record);
    EXPECT_EQ(entry.u2(), error::lag_error_stop);
    EXPECT_EQ(entry.at<float>(2), -1001.0F);
    // Time enough for the stop ramp to end and the controller to go off.
    drive.cycle(100);
    EXPECT_FALSE(drive.status() & drive_status::CONTROLLER_ON);
    EXPECT_EQ(drive.drive16.set_value, 0);
}

/// Away from its place, a motor is given the highest set value. One that turns is not jolted; one that doesn't may come free.
TEST(Servo, StopsFromItsSpeedLimitWhenItsMotorDoesNotFollow)
{
    struct Case
    {
        const char* what;
        int step; ///< of the motor in each cycle
        std::function<void(HardwareBench&)> stop;
        // Speed in units/s, against the positive direction, from which the ramp of the stop
        // begins.
        int from_speed;
    };
    // Lowering the limit below the present lag error starts the stop with the next evaluation.
    const auto lag = [](auto& drive) { drive.write(parid::lag_error_stop, 1); };
    // A motor that stands or runs against its output starts its ramp from max_speed_negative,
    // 20000. One that turns the way it is driven starts from twice its own speed: 400 units a
    // cycle are 25600 units/s, so 51200, which may lie above that limit.
    for (const Case& c :
         {Case{"blocked", 0, lag, 20'000},
          Case{"blocked, and its amplifier fails", 0, [](auto& drive) { drive.drive16.drive_ok = 0; },
               20'000},
          Case{"blocked, and its encoder fails", 0, [](auto& drive) { drive.encoder.status = 0; }, 20'000},
          Case{"pulled away by its load", 500, lag, 20'000}, Case{"turns", -400, lag, 2 * 400 * 64}}) {
        SCOPED_TRACE(c.what);
        HardwareBench drive(servo);
        drive.write(parid::max_speed_negative, 20'000);
        switch_servo_on(drive);
        // Together with the huge gain this holds the output at its limit, without the lag error of
        // 3000 ending the test too early.
        drive.write(parid::lag_error_stop, 1e6);
        drive.write(parid::position_gain, 1e6);
        drive.encoder.counter = 3000;
        // The old hook is captured by value because it is being replaced: calling it through drive
        // would make the new hook call itself.
        drive.before_cycle = [&drive, step = c.step, modules = drive.before_cycle] {
            modules();
            drive.encoder.counter = static_cast<uint16_t>(drive.encoder.counter + step);
        };
        drive.cycle(2);
        EXPECT_EQ(drive.drive16.set_value, -32767);
        c.stop(drive);
        // The output may stay at its limit for some cycles until the stop begins. The loop ends at
        // the first other value, since the check below fits only the first cycle of the ramp.
        for (int k = 0; k < 3 && drive.drive16.set_value == -32767; ++k)
            drive.cycle();
        // With scale 0.5, 3906 is the speed of about 7812 units/s that the ramp takes away in its
        // first cycle. From 20000 this gives 3906 - 10000 = -6094, from 51200 it gives 3906 -
        // 25600 = -21694.
        EXPECT_EQ(drive.drive16.set_value, 3906 - c.from_speed / 2);
    }
}

// One cycle with an unchanged life sign is enough to switch the controller off, even if the module
// is alive again in the next one.
TEST(Supervision, ReportsADeadModuleOnce)
{
    HardwareBench drive(servo);
    switch_servo_on(drive);
    drive.drive_alive = false;
    drive.cycle();
    drive.drive_alive = true;
    drive.cycle(100);
    EXPECT_FALSE(drive.status() & drive_status::CONTROLLER_ON);
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::drive_module_failed);
    // Reading takes an entry out of the record, so 0 means that the failure was entered a single
    // time.
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), 0);

    drive.drive_alive = drive.inputs_alive = false; // nobody minds while the controller is off
    drive.cycle(5);
    EXPECT_FALSE(drive.status() & drive_status::ERROR);
    drive.drive_alive = drive.inputs_alive = true;

    // The axis can be switched on again once its error has been read.
    switch_servo_on(drive);
    drive.inputs_alive = false;
    drive.cycle(100);
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::digital_io_module_failed);
    EXPECT_FALSE(drive.status() & drive_status::CONTROLLER_ON);
}

// The controller stays active for 1 s, 64 cycles, after the stop. The error has to show within the
// three cycles after the failure, not when that time is over.
TEST(Supervision, AnAmplifierThatFailsDuringAStopIsNamedAtOnce)
{
    HardwareBench drive(servo);
    switch_servo_on(drive);
    drive.write(parid::limit_min_time_controller_active_after_stop, 1);
    drive.write(parid::stop_with_deceleration, 100);
    drive.cycle();
    // Proves that the axis is still in its stop when the amplifier fails.
    EXPECT_EQ(drive.read(parid::controller_state).u2(), 2);
    drive.drive16.drive_ok = 0;
    drive.cycle(3);
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::drive_not_ok);
    EXPECT_FALSE(drive.status() & drive_status::CONTROLLER_ON);
}

// The command sets the enable output and then waits up to 3 s for both answers of the power stage,
// drive_ok and drive_ready. When the time is over, enable is taken back and each missing answer is
// entered as an error of its own.
TEST(Supervision, APowerStageThatDoesNotComeEndsTheSwitchOn)
{
    struct Case
    {
        uint8_t drive_ok;
        uint8_t drive_ready;
        uint16_t error;
    };
    for (const Case& c : {Case{0, 1, error::drive_not_ok}, Case{1, 0, error::power_stage_not_ready},
                          Case{0, 0, error::drive_not_ok}}) {
        HardwareBench drive(servo);
        // The bench has started with both signals present; they are taken away before the command.
        drive.drive16.drive_ok = c.drive_ok;
        drive.inputs.drive_ready = c.drive_ready;
        EXPECT_EQ(drive.write(parid::controller_command, 258).error(), 0);
        EXPECT_EQ(drive.inputs.enable, 1);
        // No error may appear before the time is over, as a slow power stage is still within its
        // rights.
        drive.cycle(190);
        EXPECT_FALSE(drive.status() & drive_status::ERROR);
        drive.cycle(); // 3 s are 192 cycles
        EXPECT_TRUE(drive.status() & drive_status::ERROR);
        EXPECT_EQ(drive.inputs.enable, 0);
        EXPECT_EQ(drive.read(parid::drive_error_record).u2(), c.error);
        // With both signals missing, drive_not_ok comes first and power_stage_not_ready second;
        // otherwise the second read finds the record empty.
        const bool both = c.drive_ok == 0 && c.drive_ready == 0;
        EXPECT_EQ(drive.read(parid::drive_error_record).u2(), both ? error::power_stage_not_ready : 0);
        EXPECT_EQ(drive.read(parid::controller_state).u2(), 0);
    }
}

// The position has to go on when the 16-bit counter wraps. In each cycle the counter moves by
// 1000, far less than half its range of 65536, so the direction of the difference is clear.
TEST(Encoder, CountsOnOverTheEndOfItsCounter)
{
    HardwareBench drive(servo);
    drive.write(parid::encoder1_increments_per_rev, 4000);
    // Only differences are checked; the position at the start is not assumed to be 0.
    const int32_t start = drive.read(parid::encoder1_actual_position).i4();
    // Units per revolution are 10000: 2.5 units for each increment.
    uint16_t counter = 0;
    for (int k = 0; k < 100; k++) {
        // The cast does the wrapping: 65000 + 1000 becomes 464.
        drive.encoder.counter = counter = static_cast<uint16_t>(counter + 1000);
        drive.cycle();
    }
    // 100 x 1000 increments x 2.5 units, with one wrap on the way.
    EXPECT_EQ(drive.read(parid::encoder1_actual_position).i4(), start + 250000);
    for (int k = 0; k < 200; k++) {
        drive.encoder.counter = counter = static_cast<uint16_t>(counter - 1000);
        drive.cycle();
    }
    // 200 x 1000 increments back are -500000 units, which ends as far below the start as the axis
    // was above it.
    EXPECT_EQ(drive.read(parid::encoder1_actual_position).i4(), start - 250000);
}

// An encoder error takes DRIVE_READY away while the controller is off, and with it the right to
// switch on. The state returns by itself once the module reports a good status.
TEST(Encoder, ItsErrorsAreReportedAndKeepTheControllerOff)
{
    HardwareBench drive(servo);
    drive.cycle(3);
    EXPECT_FALSE(drive.status() & drive_status::ERROR);
    drive.encoder.status = 0;
    drive.cycle();
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::encoder_disturbed);
    EXPECT_FALSE(drive.status() & drive_status::DRIVE_READY);
    EXPECT_EQ(drive.write(parid::controller_command, 258).error(), error::drive_not_ready_for_on);
    drive.encoder.status = 1;
    drive.cycle(2);
    EXPECT_TRUE(drive.status() & drive_status::DRIVE_READY);
    // Empties the record however many entries the failure and the refused command have left; it
    // ends because each read removes one.
    while (drive.read(parid::drive_error_record).u2() != 0) {}
    EXPECT_EQ(drive.write(parid::controller_command, 258).error(), 0);
}

// The test never touches the encoder's counter: the actual position can only come from the
// simulated motor, which is driven by the output the loop computes.
TEST(Servo, MovesItsEncoderInSimulationMode)
{
    HardwareBench drive(servo);
    EXPECT_EQ(drive.write(parid::simulation_command, 258).error(), 0);
    // Scale 1: one output step for each unit/s.
    drive.write(parid::servo_velocity_at_max_output, 32767);
    drive.write(parid::position_gain, 32);
    drive.write(parid::digital_inputs_ignore_limit_switch, 1);
    EXPECT_EQ(drive.write(parid::controller_command, 258).error(), 0);
    // A simulated controller leaves the real power stage alone.
    EXPECT_EQ(drive.inputs.enable, 0);
    drive.cycle(3);
    EXPECT_EQ(drive.write(parid::start_homing, {0, 0, 0}).error(), 0);
    // 640 units/s are 10 units a cycle, so the 500 units take about 50 of the 300 cycles below.
    drive.write(parid::move_speed_positive, 640);
    EXPECT_EQ(drive.write(parid::start_absolute_move, {500, 0}).error(), 0);
    drive.cycle(300);
    EXPECT_NEAR(drive.read(parid::position_controller_actual_position).i4(), 500, 1);
    EXPECT_EQ(drive.drive16.set_value, 0); // the hardware rests
    EXPECT_TRUE(drive.status() & drive_status::TARGET_REACHED);
}

// The module reports an edge with a 16-bit time stamp, and the axis turns it into a full system
// time. The edge is set 10000 us after the present cycle; the next cycle comes 15625 us later, so
// it sees the edge 15625 - 10000 = 5625 us in the past.
TEST(Trigger, ALifelessModuleLosesItsEdges)
{
    // The constant is copied so that a trigger module can be added; the axes of the other tests
    // have none.
    AX_HwPv hardware = servo;
    hardware.TrigIf1_Typ = ncPXC_TRIG_TS;
    HardwareBench drive(hardware);
    drive.cycle(2);
    drive.trigger.level = 1;
    // The count announces the edge, the time alone would not tell a new one from an old one.
    drive.trigger.edge_counter[0]++;
    drive.trigger.edge_time[0] = static_cast<uint16_t>(drive.system_time + 10000);
    drive.cycle();
    EXPECT_TRUE(drive.status() & drive_status::TRIGGER1);
    EXPECT_EQ(drive.axis().inputs.trigger1_edges.rising, drive.system_time - 5625);
}

// A fifth of the cycle of 15625 us is 3125 us. The stamps are moved by 2968 us, which is accepted,
// and then by 3281 us more, which is not.
TEST(Encoder, ItsTimeStampsMayDeviateByAFifthOfTheCycle)
{
    HardwareBench drive(servo);
    const auto play = drive.before_cycle;
    int32_t late = 0;
    // Runs the bench's own modules first, then shifts the stamp they have written.
    drive.before_cycle = [&] {
        play();
        drive.encoder.time_stamp = static_cast<uint16_t>(drive.encoder.time_stamp + late);
    };
    drive.cycle(3);
    late = 15625 * 19 / 100;
    drive.cycle();
    EXPECT_FALSE(drive.status() & drive_status::ERROR);
    // Added to the first shift, so that the distance between two stamps is 15625 + 3281 = 18906
    // us. A plain assignment would change it by only 313 us.
    late += 15625 * 21 / 100;
    drive.cycle();
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::encoder_disturbed);
}

/// An open-loop stepper on its set position, which the test moves through a parameter.
class StepperOnParameter : public HardwareBench
{
public:
    // Scales the motor so that a unit has steps x revolutions / units steps, switches on and
    // starts the cyclic set position. When the constructor is through, the axis follows go_to().
    StepperOnParameter(double steps, double units, double revolutions) : HardwareBench(stepper)
    {
        write(parid::stepper_steps_per_motor_rev, steps);
        write(parid::stepper_units_per_motor_revs, units);
        write(parid::stepper_motor_revs, revolutions);
        write(parid::position_controller_encoder_position_parid, 113);
        write(parid::digital_inputs_ignore_limit_switch, 1);
        write(parid::limit_ignore_sw_ends, 1);
        write(parid::position_controller_cyclic_set_position_parid, parid::function_block_user_i4_variable1);
        write(parid::controller_command, 258);
        cycle(3);
        EXPECT_EQ(write(parid::position_controller_start_cyclic_set_position, 260).error(), 0);
        cycle(3);
    }
    // Writes the variable directly, past the parameter service; the axis sees it in its next
    // cycles.
    void go_to(int32_t position) { axis().service.user_i4[0] = position; }
};

// At 2 steps a unit, 350 units are 700 steps, or three and a half revolutions. A jump of the set
// position is shared among cycles: 200 steps, 200 more, and then the remaining 300.
TEST(Stepper, MakesAtMostOneRevolutionInACycle)
{
    StepperOnParameter drive(200, 100, 1);
    std::vector<int> steps;
    drive.go_to(350);
    for (int k = 0; k < 5; k++) {
        drive.cycle();
        steps.push_back(drive.drive16.set_value);
    }
    EXPECT_EQ(steps, (std::vector{200, 400, 700, 700, 700}));
    // The way back must end at exactly 0: no revolution may be lost or counted twice in either
    // direction.
    drive.go_to(0);
    drive.cycle(6);
    EXPECT_EQ(drive.drive16.set_value, 0);
}

// In the revolution of 10000 units, -0.0001 is 9999.9999, which a float rounds to 10000. That full
// revolution has to be carried over into the count of revolutions, or the steps would be wrong by
// 200.
TEST(Stepper, CountsAWayJustBelowARevolutionAsThatRevolution)
{
    StepperOnParameter drive(200, 10000, 1);
    // The cyclic movement is stopped before its source changes from the integer to the float
    // variable, which alone can hold such a small way.
    drive.write(parid::stop_with_deceleration, 10000);
    drive.cycle(20);
    drive.write(parid::position_controller_cyclic_set_position_parid,
                parid::function_block_user_r4_variable1);
    ASSERT_EQ(drive.write(parid::position_controller_start_cyclic_set_position, 260).error(), 0);
    drive.write(parid::function_block_user_r4_variable1, -1e-4);
    // One step is allowed for rounding; a lost revolution would show as 200.
    for (int k = 0; k < 5; k++, drive.cycle())
        EXPECT_NEAR(drive.drive16.set_value, 0, 1) << k;
}

// A unit has 200 x 2 / 3 steps. Whole steps must be derived from the total way, not added up from
// rounded units: 133 steps a unit would be 10 short after 30 units, while the test allows 1.
TEST(Stepper, SpreadsUnitsThatDoNotDivideEvenly)
{
    StepperOnParameter drive(200, 3, 2); // 133.3 steps in a unit
    for (int unit = 1; unit <= 30; unit++) {
        drive.go_to(unit);
        drive.cycle(2);
        EXPECT_NEAR(drive.drive16.set_value, unit * 400.0 / 3, 1) << unit;
    }
}

// While the controller is off, the scaling changes from 14 steps a unit to 2. What was left over
// from the old scaling must not appear in the new count.
TEST(Stepper, CountsAnewAfterAChangeOfItsScaling)
{
    StepperOnParameter drive(200, 100, 7);
    drive.go_to(20); // a rest of 4/7 units
    drive.cycle(5);
    // The scaling is written with the controller off.
    drive.command(parid::controller_power_off);
    drive.cycle(2);
    EXPECT_EQ(drive.write(parid::stepper_motor_revs, 1).error(), 0);
    drive.write(parid::controller_command, 258);
    drive.cycle(3);
    drive.write(parid::position_controller_start_cyclic_set_position, 260);
    drive.cycle(3);
    // Only the way from here on is checked, because the count at the restart depends on what
    // happened before.
    const int start = drive.drive16.set_value;
    // The variable still holds 20, so this is a way of 500 units, at 2 steps each.
    drive.go_to(520);
    drive.cycle(10);
    EXPECT_EQ(drive.drive16.set_value - start, 1000); // five revolutions
}

/// Steps got lost: the axis takes the position that its encoder shows, and the motor stays where it is.
TEST(Stepper, DoesNotMoveWhenItTakesItsActualPosition)
{
    constexpr int take_actual_position = 279;
    // The counter is set before start(), so that the axis begins at a known encoder position.
    HardwareBench drive({.EncIf1_Typ = ncPXC_ENC16, .DrvIf_Typ = ncPXC_SM16, .DiDoIf_Typ = ncPXC_DIDO},
                        [](auto& bench) { bench.encoder.counter = 0; });
    drive.write(parid::digital_inputs_ignore_limit_switch, 1);
    drive.write(parid::controller_command, 258);
    drive.cycle(3);
    const int steps = drive.drive16.set_value;
    // The encoder moves by 10 units although no step was given.
    drive.encoder.counter = 10;
    drive.cycle();
    EXPECT_EQ(drive.write(parid::controller_command, take_actual_position).error(), 0);
    drive.cycle(3);
    EXPECT_EQ(drive.set_position(), 10);
    // Exactly 0, because the set position was made equal to the actual one.
    EXPECT_EQ(drive.read(parid::position_controller_lag_error).r4(), 0.0F);
    EXPECT_EQ(drive.drive16.set_value, steps);
}

// This drive type closes the position loop through the encoder. When 100 steps are lost, the motor
// is 50 units behind, and the controller gives 100 more steps until the encoder shows the target
// again.
TEST(Stepper, MakesUpForLostStepsWithItsPositionController)
{
    HardwareBench drive({.EncIf1_Typ = ncPXC_ENC16, .DrvIf_Typ = ncPXC_SM16_PCTRL, .DiDoIf_Typ = ncPXC_DIDO},
                        [](auto& bench) { bench.encoder.counter = 0; });
    drive.write(parid::digital_inputs_ignore_limit_switch, 1);
    drive.write(parid::stepper_steps_per_motor_rev, 400);
    drive.write(parid::stepper_units_per_motor_revs, 200);
    drive.write(parid::position_gain, 8);
    int lost = 0;
    const auto play = drive.before_cycle;
    // The encoder shows the output of the cycle before, as the hook runs ahead of the cycle.
    drive.before_cycle = [&] { // two steps are one unit
        play();
        drive.encoder.counter = static_cast<uint16_t>((drive.drive16.set_value - lost) / 2);
    };
    drive.write(parid::controller_command, 258);
    drive.cycle(3);
    drive.write(parid::start_homing, {0, 0, 0});
    EXPECT_EQ(drive.write(parid::start_absolute_move, {500, 0}).error(), 0);
    drive.cycle(100);
    EXPECT_NEAR(drive.drive16.set_value, 1000, 2);
    // The motor falls back while it stands at its target, so nothing but the controller can
    // correct it.
    lost = 100;
    drive.cycle(100);
    // More steps than the 1000 of the way, while the position is back at 500.
    EXPECT_NEAR(drive.drive16.set_value, 1100, 2);
    EXPECT_NEAR(drive.read(parid::position_controller_actual_position).i4(), 500, 1);
}

/// Steps and increments that do not fit into 16 bits; the encoder's counter begins anew on the way.
TEST(Stepper, CountsFurtherWithItsLongVariables)
{
    constexpr uint32_t start = 0xFFFFFFF0;
    EmulatedDriveBench drive({.hardware = "gAxis1_HW", .start = false});
    drive.plc.variable<AX_HwPv>("gAxis1_HW") = {.EncIf1_Typ = ncPXC_ENC32,
                                                .DrvIf_Typ = ncPXC_SM32,
                                                .DiDoIf_Typ = ncPXC_DIDO,
                                                .EncIf1_PvName = "encoder",
                                                .DrvIf_PvName = "drive",
                                                .DiDoIf_PvName = "inputs"};
    auto& encoder = drive.plc.variable<pxc_encif32_pv>("encoder");
    auto& output = drive.plc.variable<pxc_drvif32_pv>("drive");
    auto& inputs = drive.plc.variable<pxc_didoif_pv>("inputs");
    // Has to be there before start(), like the module names, or the axis would begin from another
    // count.
    encoder.counter = start;
    ASSERT_EQ(drive.start(), 0);
    drive.before_cycle = [&] { // one step is one increment
        output.life_sign = ++encoder.life_sign;
        // Gives all signs of the module the same new value at once.
        std::memset(inputs.life_sign, encoder.life_sign, sizeof inputs.life_sign);
        output.drive_ok = encoder.status = inputs.drive_ready = 1;
        encoder.time_stamp = static_cast<uint16_t>(drive.system_time);
        // Unsigned addition wraps at 2^32: 0xFFFFFFF0 + 16 is 0.
        encoder.counter = start + static_cast<uint32_t>(output.set_value);
    };
    // The order counts: the controller command comes last, when scaling, limits and boot state are
    // set.
    for (const auto& [par_id, value] : {std::pair<uint16_t, double>{parid::lag_error_stop, 1000},
                                        {parid::stepper_steps_per_motor_rev, 500},
                                        {parid::stepper_units_per_motor_revs, 500},
                                        {parid::digital_inputs_ignore_limit_switch, 1},
                                        {parid::input_quickstop_enable, 0},
                                        {parid::move_speed_positive, 20000},
                                        {parid::system_change_boot_state, 24},
                                        {parid::controller_command, 258}})
        EXPECT_EQ(drive.write(par_id, value).error(), 0) << par_id;
    drive.cycle(3);
    drive.write(parid::start_homing, {0, 0, 0});
    // Above 65535, so neither steps nor increments would fit into 16 bits. At 20000 units/s the
    // way takes 3.5 s, or 224 cycles.
    EXPECT_EQ(drive.write(parid::start_absolute_move, {70000, 0}).error(), 0);
    drive.cycle(300);
    EXPECT_EQ(output.set_value, 70000);
    EXPECT_EQ(drive.read(parid::position_controller_actual_position).i4(), 70000);
    EXPECT_FALSE(drive.status() & drive_status::ERROR);
}

// The simulated axis travels, but the real motor must keep its 130 steps: during the simulation,
// at its end, and when the controller comes on again.
TEST(Stepper, StaysWhereItIsDuringASimulation)
{
    StepperOnParameter drive(200, 200, 1);
    drive.go_to(130);
    drive.cycle(5);
    EXPECT_EQ(drive.drive16.set_value, 130);
    drive.command(parid::controller_power_off);
    drive.cycle(2);
    EXPECT_EQ(drive.write(parid::simulation_command, 258).error(), 0);
    EXPECT_EQ(drive.write(parid::controller_command, 258).error(), 0);
    drive.cycle(3);
    drive.write(parid::start_homing, {0, 0, 0});
    EXPECT_EQ(drive.write(parid::start_absolute_move, {5000, 0}).error(), 0);
    drive.cycle(50);
    // Shows that the simulated axis did move away; otherwise the checks below would prove nothing.
    EXPECT_EQ(drive.set_position(), 5000);
    // The controller is off when the simulation ends.
    drive.command(parid::controller_power_off);
    drive.cycle(2);
    EXPECT_EQ(drive.write(parid::simulation_command, 259).error(), 0);
    // The first check comes before any cycle, so a jump caused by the command itself is found too.
    for (int k = 0; k < 30; k++, drive.cycle())
        EXPECT_EQ(drive.drive16.set_value, 130) << "cycle " << k;
    EXPECT_EQ(drive.write(parid::controller_command, 258).error(), 0);
    drive.cycle(5);
    EXPECT_EQ(drive.drive16.set_value, 130);
}

/// Without an encoder the axis is where its steps are, also after a stop that the position loop does not follow.
TEST(Stepper, KeepsItsPositionOnTheRampOfItsOutput)
{
    constexpr int output_ramp = 4, power_off = 5;
    for (int reaction : {output_ramp, power_off}) {
        HardwareBench drive(stepper);
        for (const auto& [par_id, value] :
             {std::pair<uint16_t, double>{parid::stepper_steps_per_motor_rev, 500},
              {parid::stepper_units_per_motor_revs, 500},
              {parid::position_total_delay_time, 0.0625},
              {parid::position_prediction_time, 0.046875},
              {parid::position_controller_encoder_position_parid, parid::position_controller_set_position},
              {parid::digital_inputs_ignore_limit_switch, 1},
              {parid::max_deceleration_positive, 50000},
              {parid::move_deceleration_positive, 50000},
              {parid::controller_command, 258}})
            EXPECT_EQ(drive.write(par_id, value).error(), 0) << par_id;
        drive.cycle(3);
        drive.write(parid::start_homing, {0, 0, 0});
        EXPECT_EQ(drive.write(parid::start_positive_move, {10000, 0}).error(), 0);
        drive.cycle(40);
        const int before = drive.set_position();
        // Writing the reaction starts it at once, here in the middle of the move.
        drive.write(parid::error_reaction, reaction);
        drive.cycle(40);
        EXPECT_FALSE(drive.status() & (drive_status::CONTROLLER_ON | drive_status::MOVING));
        // The ramp carries the axis on by more than 500 units. Even without a ramp the position
        // still advances, by the steps that were already given ahead of it.
        EXPECT_GT(drive.set_position(), before + (reaction == output_ramp ? 500 : 0));
        // One step is one unit, so both numbers can be compared directly.
        EXPECT_NEAR(drive.set_position(), drive.drive16.set_value, 1);
    }
}

// Boost belongs to a change of speed, standstill to a speed of 0; a motor at even speed shows
// neither.
TEST(Stepper, ShowsBoostAndStandstill)
{
    StepperOnParameter drive(200, 200, 1);
    EXPECT_EQ(drive.drive16.standstill, 1);
    EXPECT_EQ(drive.drive16.boost, 0);
    int32_t position = 0;
    // 10, 20 and 30 units a cycle: the speed rises in each, and the position goes to 10, 30 and
    // 60.
    for (int speed : {10, 20, 30}) {
        drive.go_to(position += speed);
        drive.cycle();
        EXPECT_EQ(drive.drive16.boost, 1);
        EXPECT_EQ(drive.drive16.standstill, 0);
    }
    for (int k = 0; k < 3; k++) {
        drive.go_to(position += 30);
        drive.cycle();
    }
    EXPECT_EQ(drive.drive16.boost, 0); // even speed
    EXPECT_EQ(drive.drive16.standstill, 0);
    // The position is no longer moved on, so the motor comes to rest.
    drive.cycle(3);
    EXPECT_EQ(drive.drive16.standstill, 1);
}

// A value that does not exist is refused without using up the change. The valid one is accepted
// once, after which the mode is fixed.
TEST(DriveMode, BelongsToSteppersWithoutPositionController)
{
    HardwareBench open_loop(stepper);
    EXPECT_EQ(open_loop.write(parid::drive_mode, 2).error(), error::value_not_allowed);
    EXPECT_EQ(open_loop.write(parid::drive_mode, 1).error(), 0);
    EXPECT_EQ(open_loop.write(parid::drive_mode, 1).error(), error::drive_mode_not_changeable);
}

/// The steps are those of the encoder's own position: a home position does not change them.
TEST(DriveMode, LetsTheStepsFollowTheEncoder)
{
    HardwareBench drive({.EncIf1_Typ = ncPXC_ENC16, .DrvIf_Typ = ncPXC_SM16, .DiDoIf_Typ = ncPXC_DIDO},
                        [](auto& bench) { bench.encoder.counter = 0; });
    drive.write(parid::digital_inputs_ignore_limit_switch, 1);
    drive.write(parid::stepper_steps_per_motor_rev, 400);
    drive.write(parid::stepper_units_per_motor_revs, 200);
    EXPECT_EQ(drive.write(parid::drive_mode, 1).error(), 0);
    drive.encoder.counter = 50;
    drive.cycle(3);
    EXPECT_EQ(drive.drive16.set_value, 100);
    drive.write(parid::start_homing, {1000, 0, 0});
    drive.cycle(3);
    EXPECT_EQ(drive.read(parid::position_controller_actual_position).i4(), 1000);
    EXPECT_EQ(drive.drive16.set_value, 100);
    drive.write(parid::controller_command, 258);
    drive.cycle(3);
    // Switching on takes over the present steps without a jump.
    EXPECT_EQ(drive.drive16.set_value, 100);
    const auto play = drive.before_cycle;
    // The motor stands at 100 steps and the encoder at 50, so the hook takes over without a jump.
    drive.before_cycle = [&] { // the motor follows its steps
        play();
        drive.encoder.counter = static_cast<uint16_t>(drive.drive16.set_value / 2);
    };
    EXPECT_EQ(drive.write(parid::start_absolute_move, {1350, 0}).error(), 0);
    drive.cycle(100);
    // 1350 - 950 = 400 units of the encoder, at 2 steps each.
    EXPECT_EQ(drive.drive16.set_value, 800);
    EXPECT_EQ(drive.set_position(), 1350);
    EXPECT_EQ(drive.read(parid::position_controller_lag_error).r4(), 0.0F);
}

TEST(DriveMode, IsRefusedForAServo)
{
    HardwareBench drive(servo);
    EXPECT_EQ(drive.write(parid::drive_mode, 1).error(), error::drive_mode_not_changeable);
}

// With an integral time of one cycle the integral grows by the whole lag error in every cycle,
// here by 10. The limit applies to the sum of both parts and not to the integral alone.
TEST(Servo, IntegratesALastingLagErrorUpToItsLimit)
{
    HardwareBench drive(servo);
    switch_servo_on(drive);
    drive.write(parid::position_integral_time, 0.015625); // one cycle
    drive.write(parid::position_max_integral, 100);
    drive.encoder.counter = 65526; // -10
    drive.cycle();
    int last = drive.drive16.set_value;
    EXPECT_EQ(last, 10); // (10 + 10) x 0.5
    // The integral is now 30: (10 + 30) x 0.5 = 20.
    drive.cycle(2);
    EXPECT_EQ(drive.drive16.set_value, 20);
    drive.cycle(50);
    // 100 x 0.5, although 50 cycles would have added up to much more.
    EXPECT_EQ(drive.drive16.set_value, 50); // integral and proportional part together reach the limit
    // Time 0 switches the integral off and drops what it held, at once: 10 x 0.5 = 5 remains.
    drive.write(parid::position_integral_time, 0);
    EXPECT_EQ(drive.drive16.set_value, 5);
}

// One data block splits the counter into revolutions and the position within one; its scaling is
// that of the moment it is requested.
TEST(Servo, TellsWhatItsEncoderKnows)
{
    HardwareBench drive(servo);
    // Each step is less than half a revolution of 10000 units.
    for (uint16_t counter : {4000, 8000, 12345}) {
        drive.encoder.counter = counter;
        drive.cycle();
    }
    EXPECT_EQ(drive.write(parid::encoder_index_position_data_block, 3).error(), error::value_not_allowed);
    // The index itself is accepted; only reading the block tells that this encoder has no such
    // position.
    drive.write(parid::encoder_index_position_data_block, 2);
    EXPECT_EQ(drive.read(parid::encoder_position_data_block).error(), error::encoder_position_unavailable);
    drive.write(parid::encoder_index_position_data_block, 1);
    // The request prepares the block and the segment read fetches it, so the two belong together
    // in this order.
    EXPECT_EQ(drive.mailbox(parid::encoder_position_data_block, false).u4(), 32U);
    const Answer data = drive.mailbox(parid::read_last_block_segment, false);
    EXPECT_EQ(data.at<int32_t>(0), 2345); // in the revolution
    EXPECT_EQ(data.at<int32_t>(4), 1);
    EXPECT_EQ(data.at<int32_t>(8), 12345); // one unit an increment
    EXPECT_EQ(data.at<int32_t>(24), 10000);

    drive.write(parid::encoder1_increments_per_rev, 1000); // the same counter has other revolutions
    // Has to be requested again, so that the block is built with the new scaling: 12345 is now 12
    // revolutions and 345.
    drive.mailbox(parid::encoder_position_data_block, false);
    const Answer scaled = drive.mailbox(parid::read_last_block_segment, false);
    EXPECT_EQ(scaled.at<int32_t>(0), 345);
    EXPECT_EQ(scaled.at<int32_t>(4), 12);
    // 65536 / 1000, whole revolutions only.
    EXPECT_EQ(scaled.at<int32_t>(12), 65); // in the counter's range
}

/// In simulation nothing keeps the motor from making more than a revolution in a cycle.
TEST(Servo, KeepsItsPositionInAFastSimulation)
{
    HardwareBench drive(servo);
    drive.write(parid::digital_inputs_ignore_limit_switch, 1);
    // Keeps a lag error at this speed from stopping the axis.
    drive.write(parid::lag_error_stop, 1e6);
    drive.write(parid::encoder_units_per_load_revs, 500);
    drive.write(parid::simulation_command, 258);
    drive.write(parid::controller_command, 258);
    drive.cycle(3);
    drive.write(parid::start_homing, {0, 0, 0});
    drive.write(parid::move_speed_positive, 90000);
    EXPECT_EQ(drive.write(parid::start_absolute_move, {300000, 0}).error(), 0);
    int32_t farthest = 0;
    for (int k = 0; k < 400; k++) {
        const int32_t before = drive.axis().loop.actual_position.units;
        drive.cycle();
        farthest = std::max(farthest, drive.axis().loop.actual_position.units - before);
    }
    // Makes sure that the fast case really occurred.
    EXPECT_GT(farthest, 1000); // two revolutions
    EXPECT_NEAR(drive.axis().loop.actual_position.units, 300000, 2);
}

TEST(HoldingBrake, IsAwaitedWhenTheControllerSwitches)
{
    HardwareBench drive(servo);
    drive.write(parid::digital_inputs_ignore_limit_switch, 1);
    drive.write(parid::motor_holding_brake_release_delay, 0.25);   // 16 cycles
    drive.write(parid::motor_holding_brake_engaging_delay, 0.125); // 8 cycles
    drive.write(parid::motor_holding_brake_mode, 77);
    // Counts the cycles until the controller has the wanted state. The bound of 100 turns a switch
    // that never comes into a failed check instead of an endless loop.
    const auto cycles_until = [&](bool on) {
        int cycles = 0;
        while (((drive.status() & drive_status::CONTROLLER_ON) != 0) != on && cycles < 100) {
            drive.cycle();
            cycles++;
        }
        return cycles;
    };
    drive.write(parid::controller_command, 258);
    EXPECT_EQ(drive.drive16.brake, 1); // released at once, the mechanics follow
    EXPECT_NEAR(cycles_until(true), 16, 1);
    drive.write(parid::controller_command, 259);
    EXPECT_EQ(drive.drive16.brake, 0);
    EXPECT_NEAR(cycles_until(false), 8, 1); // the controller holds the axis until then
}

/// A motor with a brake that takes 32 cycles to open and 32 to close.
class BrakedMotor : public HardwareBench
{
public:
    // Leaves the motor in the middle of its switch-on: the brake output is released, but only 20
    // of the 32 cycles have passed and the controller is still off. Tests that need it on have to
    // run at least 12 more.
    BrakedMotor() : HardwareBench(servo)
    {
        write(parid::digital_inputs_ignore_limit_switch, 1);
        write(parid::motor_holding_brake_release_delay, 0.5);
        write(parid::motor_holding_brake_engaging_delay, 0.5);
        write(parid::motor_holding_brake_mode, 77);
        EXPECT_EQ(write(parid::controller_command, 258).error(), 0);
        cycle(20);
        EXPECT_EQ(drive16.brake, 1);
    }
    bool is_on() const { return (status() & drive_status::CONTROLLER_ON) != 0; }
};

// The brake closes as soon as the amplifier drops out, and the time to open it begins anew when it
// returns. Had the old time run on, the controller would be on after 12 cycles; here it is still
// off after 30.
TEST(HoldingBrake, HoldsTheLoadWhileTheAmplifierIsAwaitedAgain)
{
    BrakedMotor drive;
    drive.drive16.drive_ok = 0;
    drive.cycle();
    EXPECT_EQ(drive.drive16.brake, 0);
    drive.drive16.drive_ok = 1;
    drive.cycle(30);
    EXPECT_FALSE(drive.is_on());
    drive.cycle(10);
    EXPECT_TRUE(drive.is_on());
    EXPECT_FALSE(drive.status() & drive_status::ERROR);
}

/// The program may cut the amplifier's power as soon as it has switched the axis off.
TEST(HoldingBrake, EngagesWithoutTheAmplifier)
{
    BrakedMotor drive;
    drive.cycle(20);
    ASSERT_TRUE(drive.is_on());
    drive.write(parid::controller_command, 259);
    drive.drive16.drive_ok = drive.inputs.drive_ready = 0;
    drive.cycle(40);
    EXPECT_FALSE(drive.is_on());
    EXPECT_FALSE(drive.status() & drive_status::ERROR);
}

// The amplifier drops out for one cycle in every 20, while the brake needs 32 to open, so the
// switch-on can never finish. Its limit of 3 s runs on through the interruptions, otherwise the
// axis would try forever.
TEST(HoldingBrake, ClosesForAnAmplifierThatComesAndGoes)
{
    BrakedMotor drive;
    // The constructor has already used 20 cycles since the command.
    int cycles = 20;
    for (; !(drive.status() & drive_status::ERROR) && cycles < 1000; ++cycles) {
        drive.drive16.drive_ok = cycles % 20 != 0;
        drive.cycle();
    }
    EXPECT_NEAR(cycles, 200, 10); // 3 s are 192 cycles
    EXPECT_EQ(drive.drive16.brake, 0);
    // Enable outlasts the error until the 32 cycles of engaging are over.
    EXPECT_EQ(drive.inputs.enable, 1) << "it still closes";
    drive.drive16.drive_ok = 1;
    drive.cycle(40);
    EXPECT_EQ(drive.inputs.enable, 0);
    EXPECT_FALSE(drive.is_on());
}

// The command to switch on is accepted before the brake has closed, and the switch-off turns round
// without passing through the off state first.
TEST(HoldingBrake, OpensAgainForACommandThatComesWhileItEngages)
{
    BrakedMotor drive;
    drive.write(parid::controller_command, 259);
    drive.cycle(5);
    EXPECT_EQ(drive.inputs.enable, 1); // it was half open
    EXPECT_EQ(drive.write(parid::controller_command, 258).error(), 0);
    // Longer than the 32 cycles the brake takes to open.
    drive.cycle(40);
    EXPECT_TRUE(drive.is_on());
}

/// Also in the last cycle, when no brake is awaited.
TEST(Controller, ComesOnAgainInAnyCycleOfItsSwitchingOff)
{
    for (const bool braked : {false, true}) {
        SCOPED_TRACE(braked);
        HardwareBench drive(servo);
        drive.write(parid::motor_holding_brake_release_delay, 0);
        drive.write(parid::motor_holding_brake_engaging_delay, 0.05);
        drive.write(parid::motor_holding_brake_mode, braked ? 77 : 76);
        int commands = 0;
        for (int cycles = 0; cycles < 20; ++cycles) {
            switch_servo_on(drive);
            drive.cycle(100);
            drive.command(parid::quickstop);
            drive.cycle(cycles);
            // Too early or already off: this pass has nothing to test.
            if (drive.axis().controller.phase != controller_phase::switching_off)
                continue;
            ++commands;
            drive.write(parid::controller_command, 258);
            drive.cycle(100);
            EXPECT_TRUE(drive.status() & drive_status::CONTROLLER_ON) << cycles;
        }
        // Guards against a test that passes because the phase was never met.
        EXPECT_GT(commands, 0);
    }
}

// Without mode 77 the program moves the brake itself. It may not engage it against a running
// controller, but it may during a stop, even while the controller is still active.
TEST(HoldingBrake, OfTheProgramEngagesByCommandDuringAStop)
{
    HardwareBench drive(servo);
    drive.write(parid::motor_holding_brake_command, 259);
    switch_servo_on(drive);
    EXPECT_EQ(drive.write(parid::motor_holding_brake_command, 258).error(), error::brake_command_while_on);
    // Keeps the controller active for 64 cycles after the stop, so the command falls into that
    // time.
    drive.write(parid::limit_min_time_controller_active_after_stop, 1);
    drive.write(parid::stop_with_deceleration, 100);
    EXPECT_EQ(drive.drive16.brake, 1);
    EXPECT_EQ(drive.write(parid::motor_holding_brake_command, 258).error(), 0);
    drive.cycle();
    EXPECT_EQ(drive.drive16.brake, 0);
}

/// The motor is real, and so is its load.
TEST(HoldingBrake, EngagesByCommandAlsoWhenItsAxisIsSimulated)
{
    HardwareBench drive(servo);
    drive.write(parid::motor_holding_brake_command, 259);
    EXPECT_EQ(drive.drive16.brake, 1);
    drive.write(parid::simulation_command, 258);
    drive.write(parid::motor_holding_brake_command, 258);
    EXPECT_EQ(drive.drive16.brake, 0);
}

// In mode 77 the controller owns the brake, and a release by the program is always refused here.
// To engage is accepted only when the controller is about to do it anyway, which is after a
// quickstop but not after a mere stop with deceleration.
TEST(HoldingBrake, BelongsToTheControllerWhileItIsMovedByIt)
{
    constexpr int engage = 258, release = 259;
    BrakedMotor drive;
    EXPECT_EQ(drive.write(parid::motor_holding_brake_command, engage).error(), error::brake_command_while_on);
    drive.cycle(20);
    EXPECT_TRUE(drive.is_on());
    // 0.2 s are about 13 cycles, fewer than the 20 that each pass below runs.
    drive.write(parid::limit_min_time_controller_active_after_stop, 0.2);
    drive.write(parid::stop_with_deceleration, 100);
    EXPECT_EQ(drive.write(parid::motor_holding_brake_command, engage).error(), error::brake_command_while_on)
        << "would stay engaged when the controller goes on";
    drive.cycle(20);
    EXPECT_TRUE(drive.is_on());
    drive.command(parid::quickstop);
    // In the first pass the accepted command leaves the brake open, as the axis is still held; in
    // the second the controller has engaged it.
    for (const bool stands : {false, true}) {
        EXPECT_EQ(drive.write(parid::motor_holding_brake_command, release).error(),
                  error::brake_command_while_on);
        EXPECT_EQ(drive.write(parid::motor_holding_brake_command, engage).error(), 0) << "it will do so";
        EXPECT_EQ(drive.drive16.brake, !stands);
        drive.cycle(20);
    }
    drive.cycle(20);
    EXPECT_FALSE(drive.is_on());
}

// Choosing the encoder's position as a master must not reset its error state, neither by the
// choice nor by the start of the automat.
TEST(FailedEncoder, DoesNotBecomeReadyByBeingChosenAsAMaster)
{
    HardwareBench drive(servo);
    drive.cycle(10);
    drive.encoder.status = 0;
    drive.cycle(10);
    for (uint16_t user : {parid::vax_automat_additive_master, parid::vax_automat_master}) {
        EXPECT_EQ(drive.write(user, parid::encoder1_actual_position).error(), 0);
        EXPECT_FALSE(encoder_ready(drive.axis().encoder[0])) << user;
    }
    EXPECT_EQ(drive.write(parid::vax_automat_command, 260).error(), 0);
    EXPECT_FALSE(encoder_ready(drive.axis().encoder[0]));
    EXPECT_EQ(drive.axis().virtual_axis.cam.status, 0U) << "it has not followed for a single cycle";
}

// The encoder fails at two points of the switch-on: with the brake already opening, and before it
// was released. Both must end the switch-on for good, even if the power stage reports ready
// afterwards.
TEST(HoldingBrake, EngagesAgainWhenTheEncoderFailsBeforeTheControllerIsOn)
{
    for (const bool power_stage_is_ready : {true, false}) {
        SCOPED_TRACE(power_stage_is_ready ? "while the brake opens" : "while the power stage is awaited");
        HardwareBench drive(servo);
        drive.write(parid::digital_inputs_ignore_limit_switch, 1);
        drive.write(parid::motor_holding_brake_release_delay, 0.5);
        drive.write(parid::motor_holding_brake_mode, 77);
        drive.inputs.drive_ready = power_stage_is_ready;
        ASSERT_EQ(drive.write(parid::controller_command, 258).error(), 0);
        drive.cycle(10);
        // Released only in the first case; without the power stage the load stays held.
        EXPECT_EQ(drive.drive16.brake, power_stage_is_ready);
        drive.encoder.status = 0;
        drive.cycle(2);
        // In the second case this is the signal the switch-on was waiting for; it must not go on
        // now.
        drive.inputs.drive_ready = 1;
        // 100 cycles are more than the brake's 32, so a switch-on that went on in secret would
        // show.
        for (int k = 0; k < 100; k++) {
            drive.cycle();
            ASSERT_FALSE(drive.status() & drive_status::CONTROLLER_ON);
            ASSERT_EQ(drive.drive16.brake, 0);
        }
        EXPECT_EQ(drive.inputs.enable, 0);
        drive.read(parid::drive_error_record); // what the encoder tells of its failure
        EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::encoder_not_ready);
    }
}

// The status tells of the simulated brake, the output of the real one. Neither the controller nor
// a release by command may reach the real brake, and a release given in simulation must not take
// effect when it ends.
TEST(HoldingBrake, StaysEngagedDuringASimulation)
{
    HardwareBench drive(servo);
    drive.write(parid::digital_inputs_ignore_limit_switch, 1);
    drive.write(parid::motor_holding_brake_mode, 77);
    drive.write(parid::simulation_command, 258);
    drive.write(parid::controller_command, 258);
    drive.cycle(100);
    EXPECT_TRUE(drive.status() & drive_status::CONTROLLER_ON);
    EXPECT_TRUE(drive.status() & drive_status::BRAKE_RELEASED);
    EXPECT_EQ(drive.drive16.brake, 0);
    drive.write(parid::controller_command, 259);
    drive.cycle(100);
    drive.write(parid::motor_holding_brake_command, 259);
    EXPECT_EQ(drive.write(parid::simulation_command, 259).error(), 0);
    drive.cycle();
    EXPECT_EQ(drive.drive16.brake, 0);
    EXPECT_FALSE(drive.status() & drive_status::BRAKE_RELEASED);
}

/// The position loop computes the same numbers on controllers of different make.
TEST(Servo, IsTheSameToTheBitOnEveryTarget)
{
    HardwareBench drive(servo);
    drive.write(parid::digital_inputs_ignore_limit_switch, 1);
    drive.write(parid::position_total_delay_time, 0.0625);
    drive.write(parid::position_prediction_time, 0.046875);
    drive.write(parid::position_gain, 7.3);
    drive.write(parid::position_integral_time, 0.9);
    drive.write(parid::position_max_integral, 50);
    drive.write(parid::encoder_units_per_load_revs, 3601);
    drive.write(parid::encoder_revs_per_load_rev, 7);
    drive.write(parid::servo_velocity_at_max_output, 30000);
    drive.write(parid::controller_command, 258);
    drive.cycle(3);
    drive.write(parid::start_homing, {0, 0, 0});
    drive.write(parid::start_absolute_move, {700, 0});
    uint32_t sum = 2166136261U;
    // The multiplication after the XOR makes the sum depend on the order of the words as well.
    const auto add = [&](uint32_t word) { sum = (sum ^ word) * 16777619U; };
    const position_loop& loop = drive.axis().loop;
    for (int k = 0; k < 400; k++) {
        // A simple motor: a quarter of the output as increments per cycle. The division drops the
        // remainder, so it stands still for outputs from -3 to 3.
        drive.encoder.counter = static_cast<uint16_t>(drive.encoder.counter + drive.drive16.set_value / 4);
        drive.cycle();
        add(static_cast<uint32_t>(loop.actual_position.units));
        // The bits are added, not the value: a difference in the last place counts.
        add(std::bit_cast<uint32_t>(loop.actual_position.fraction));
        add(std::bit_cast<uint32_t>(loop.lag_error));
        add(static_cast<uint32_t>(drive.drive16.set_value));
    }
    // Tells first whether the move itself was right, so that a wrong sum alone points to the
    // arithmetic.
    EXPECT_NEAR(loop.actual_position.units, 700, 2);
    // Holds for exactly these parameters and this order of calls; a change to either, or to the
    // arithmetic of the loop, gives another number.
    EXPECT_EQ(sum, 2300472093U);
}

} // namespace
