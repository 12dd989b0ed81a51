/*
 * Tests the encoders at two levels. Some tests go through parameters on a whole bench, where a
 * changed counter or flag takes effect in the next cycle; others call the filter, the reference
 * pulse and the fast sine directly with structures filled by hand. The filter test still needs a
 * bench, because its times depend on the global cycle time that the bench sets.
 */
#include "encoder/encoder.h"
#include "encoder/fast_sine.h"
#include "hardware_bench.h"

#include <cmath>
#include <numbers>

using namespace drive_emulation;

namespace
{

TEST(EncoderParameters, KeepTheirRangesAndWaitForTheControllerToBeOff)
{
    struct Case
    {
        uint16_t par_id;
        double value;
        uint16_t error;
        uint16_t error_while_on;
    };
    // Sent once with the controller off and once with it on. The state is checked before the
    // value: 1 as a count direction is not allowed, yet with the controller on the answer is
    // controller_is_on. The last two rows belong to the second encoder, which may be changed at
    // any time.
    const Case cases[] = {
        {parid::encoder_count_direction, 1, error::value_not_allowed, error::controller_is_on},
        {parid::encoder_count_direction, 255, 0, error::controller_is_on},
        {parid::encoder_units_per_load_revs, 0, error::u4_below_min, error::controller_is_on},
        {parid::encoder_revs_per_load_rev, 2147483648.0, error::u4_above_max, error::controller_is_on},
        {parid::encoder1_position_filter_time, 0.5, 0, error::controller_is_on},
        {parid::encoder1_position_filter_extrapolation_time, 1.5, error::r4_above_max,
         error::controller_is_on},
        {parid::encoder2_position_filter_time, 0.5, 0, 0},
        {parid::encoder2_units_per_load_rev, 360, 0, 0},
    };
    EmulatedDriveBench drive;
    for (const Case& c : cases)
        EXPECT_EQ(drive.write(c.par_id, c.value).error(), c.error) << c.par_id;
    drive.switch_on();
    for (const Case& c : cases)
        EXPECT_EQ(drive.write(c.par_id, c.value).error(), c.error_while_on) << c.par_id;
}

TEST(EncoderParameters, ScaleAndTurnThePosition)
{
    // Starts the counter at 0, so that the 2500 below is the whole distance travelled.
    HardwareBench drive(servo, [](auto& bench) { bench.encoder.counter = 0; });
    drive.write(parid::encoder_units_per_load_revs, 360);
    drive.write(parid::encoder_revs_per_load_rev, 3); // 10000 increments are 120 units
    // A quarter of the 10000 increments: 120 units / 4 = 30.
    drive.encoder.counter = 2500;
    drive.cycle();
    EXPECT_EQ(drive.read(parid::encoder1_actual_position).i4(), 30);
    // 255 is the byte of -1 and reverses the sign of the position.
    drive.write(parid::encoder_count_direction, 255);
    drive.cycle();
    EXPECT_EQ(drive.read(parid::encoder1_actual_position).i4(), -30);
}

TEST(Simulation, LosesTheHomePositionBothWays)
{
    HardwareBench drive(servo);
    for (int command : {258, 259}) {
        // Homed anew in each pass, since the command of the pass before has already taken the home
        // position away.
        drive.write(parid::start_homing, {100, 0, 0});
        EXPECT_EQ(drive.read(parid::homing_status_homed).u4(), drive_status::HOMED);
        EXPECT_EQ(drive.write(parid::simulation_command, command).error(), 0);
        EXPECT_EQ(drive.read(parid::homing_status_homed).u4(), 0U);
    }
}

/// The manager switches the simulation on when the drive has run for some cycles.
TEST(Simulation, TakesBackWhatMissingHardwareHasReported)
{
    AX_HwPv hardware = servo;
    hardware.EncIf2_Typ = ncPXC_SIM;
    HardwareBench drive(hardware, [](auto& bench) { bench.encoder.status = 0; });
    // 1 records an error and 0 a warning. Both are deliberate entries and have to survive, while
    // those about the missing encoder have to disappear.
    drive.write(parid::error_reaction, 1);
    drive.write(parid::error_reaction, 0);
    EXPECT_EQ(drive.write(parid::simulation_command, 1).error(), 0);
    drive.cycle(3);
    // The two reads find the entries by command at the front of the record, in the order in which
    // they were made, and with both taken out no error or warning bit may remain.
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::error_by_command);
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::warning_by_command);
    EXPECT_FALSE(drive.status() & (drive_status::ERROR | drive_status::WARNING));
    EXPECT_EQ(drive.write(parid::controller_command, 258).error(), 0);
}

// Feeds a position of constant speed into the filter and compares the distance between input and
// output once it has settled.
TEST(PositionFilter, SmoothsAndLooksAhead)
{
    struct Case
    {
        const char* what;
        float time_constant; ///< cycles
        float extrapolation;
        double ahead; ///< of a position that moves ten units per cycle
    };
    HardwareBench drive(servo); // sets the cycle time
    const float cycle = pxc.tc_cycle_time;
    const Case cases[] = {
        {"passes through", 3, 0, 0}, {"smooths without lag", 20, 0, 0}, {"looks ahead", 0, 4, 40}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        // The table counts in cycles and the filter in the unit of the cycle time, hence the
        // multiplication.
        encod_pll filter{.extrapolation_time = c.extrapolation * cycle,
                         .time_constant = c.time_constant * cycle};
        axis_position input{1000, 0};
        init_fremdachs_pll_32(input, filter);
        // The initialisation sets time constants below seven cycles to 0, which turns the
        // smoothing off: 3 becomes 0 and 20 stays.
        EXPECT_EQ(filter.time_constant, c.time_constant < 7 ? 0 : c.time_constant * cycle);
        axis_position output;
        // 400 cycles are twenty times the longest time constant, enough for the start to fade. At
        // ten units per cycle, looking four cycles ahead gives the 40 units of the last case.
        for (int k = 0; k < 400; k++) {
            input.units += 10;
            fremdachs_pll_32(output, input, filter);
        }
        EXPECT_NEAR(distance(input, output), c.ahead, 1.5);
    }
}

TEST(SecondEncoder, HasAHomePositionOfItsOwn)
{
    // `abort` goes into the second value of the homing command and `pulse` into the third; with 0
    // in both, the position is set at once.
    constexpr int pulse = 8, abort = 255;
    EmulatedDriveBench drive;
    encod_rec& encoder = drive.axis().encoder[1];
    // The second encoder begins with an error on this bench and can't be homed, so the test clears
    // the error directly in the state of the axis.
    EXPECT_EQ(drive.write(parid::encoder2_homing_start, {500, 0, 0}).error(), error::homing_encoder_error);
    encoder.error = 0;
    EXPECT_EQ(drive.write(parid::encoder2_homing_start, {500, 0, 1}).error(), error::value_not_allowed);
    EXPECT_EQ(drive.write(parid::encoder2_homing_start, {500, 3, 0}).error(), error::value_not_allowed);
    EXPECT_EQ(drive.write(parid::encoder2_homing_start, {500, 0, 0}).error(), 0);
    EXPECT_EQ(drive.read(parid::encoder2_actual_position).i4(), 500);
    EXPECT_EQ(drive.read(parid::encoder2_status_homed).u4(), 1U);

    // Homing on the pulse gives up the old home position at once and has a new one only when the
    // mark has been seen.
    drive.write(parid::encoder2_homing_start, {700, 0, pulse});
    EXPECT_EQ(drive.read(parid::encoder2_status_homed).u4(), 0U);
    drive.write(parid::encoder2_homing_start, {0, abort, 0});
    // The mark arrives after the abort and must not complete the homing that was given up.
    encoder.mark_seen = true;
    EXPECT_EQ(drive.read(parid::encoder2_status_homed).u4(), 0U); // no longer waits
    // No new mark is set here: the one from above is enough, and the position goes from 500 to
    // 700.
    drive.write(parid::encoder2_homing_start, {700, 0, pulse});
    EXPECT_EQ(drive.read(parid::encoder2_actual_position).i4(), 700);
}

// The distance is counter minus mark, taken the short way round: 30 - 10 = 20 increments are 40
// units. 10 - 990 = -980 lies beyond half a revolution, so 1000 is added and again gives 20; 990 -
// 10 = 980 becomes -20 and thus -40 units.
TEST(ReferencePulse, CountsOverTheEndOfARevolution)
{
    encod_rec encoder{.increments = 1000, .half_increments = 500, .units_per_increment = 2};
    struct Case
    {
        int32_t counter;
        int32_t mark;
        float distance;
    };
    for (const Case& c : {Case{30, 10, 40}, Case{10, 990, 40}, Case{990, 10, -40}}) {
        encoder.position_in_revolution = c.counter;
        encoder.mark_position = c.mark;
        EXPECT_EQ(encod_ref_delta_pos(encoder), c.distance);
    }
}

TEST(FastSine, StaysWithinItsError)
{
    double worst = 0;
    // Covers 6.25 pi to either side, a little over three turns, so that negative angles and those
    // beyond one turn are tested too.
    for (int k = -20000; k < 20000; k++) {
        const double angle = k * std::numbers::pi / 3200; // meets all segment borders
        float sine, cosine;
        // The angle is rounded to float here while the reference uses the double. Near 19.6 that
        // alone shifts it by up to about 1e-6, which the limit below has to allow for.
        sincos_fast(static_cast<float>(angle), sine, cosine);
        worst = std::max({worst, std::fabs(sine - std::sin(angle)), std::fabs(cosine - std::cos(angle))});
    }
    EXPECT_LE(worst, 6.6e-5); // 6.4e-5, and the rounding of large angles
}

} // namespace
