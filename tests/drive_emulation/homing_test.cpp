// Homing of an axis with a real encoder and real switches: the test plays motor and machine.

#include "hardware_bench.h"

#include "axis_structure.h"

#include <cmath>

using namespace drive_emulation;

namespace
{

// Bits of the third homing value, joined by OR. A loop over 0 to 7 covers every mix of the first
// three, and 32, the next free bit, serves as the unknown one in the refusal test.
constexpr uint32_t edge_negative = 1, start_negative = 2, reference_negative = 4, pulse = 8, one_way = 16;
constexpr double reference_position = 5000;

/// A servo axis on a track: reference switch from 300 to 400, end switches at -1000 and 1000, and whatever blocks it.
/// The motor's encoder shows one increment per unit and a reference mark every 1000.
class Track : public HardwareBench
{
public:
    // The encoder starts at counter 0 whatever `start` is; the first move() puts it at the axis's
    // real place.
    explicit Track(double start)
        : HardwareBench(servo, [](auto& bench) { bench.encoder.counter = 0; }), place(start)
    {
        // The bench's own hook is copied into the lambda before the member is overwritten; calling
        // before_cycle from inside would recurse without end. The lambda also holds `this`, so a
        // Track must stay where it was built.
        before_cycle = [this, modules = before_cycle] {
            modules();
            move();
        };
        const std::pair<uint16_t, double> parameters[] = {
            {parid::encoder1_increments_per_rev, 1000},
            {parid::encoder_units_per_load_revs, 1000},
            {parid::position_gain, 10},
            {parid::homing_search_speed, 400},
            {parid::homing_trigger_speed, 64},
            {parid::homing_acceleration, 4096},
            {parid::controller_command, 258},
        };
        // EXPECT, since GoogleTest's ASSERT macros do not compile in a constructor. A failure here
        // is reported, but the test body still runs.
        for (const auto& [par_id, value] : parameters)
            EXPECT_EQ(write(par_id, value).error(), 0) << par_id;
        cycle(5);
        EXPECT_TRUE(status() & drive_status::CONTROLLER_ON);
    }

    Answer home(uint32_t mode, uint32_t control)
    {
        return write(parid::start_homing,
                     {reference_position, static_cast<double>(mode), static_cast<double>(control)});
    }
    bool is_homing() { return (axis().general_status & general_status::HOMING_ACTIVE) != 0; }
    /// Runs to the end of homing and answers which place has become the reference position; NaN = not homed.
    double found_place()
    {
        // The limit of 5000 cycles ends a homing that never finishes. Such an axis is not homed,
        // so the answer is NaN, which fails every EXPECT_NEAR.
        for (int k = 0; k < 5000 && is_homing(); k++)
            cycle();
        if (!(status() & drive_status::HOMED))
            return std::nan("");
        // The axis may have moved on since it took the reference, so the way it shows beyond 5000
        // is subtracted. At place 100 with an actual position of 4900 the answer is 100 - (-100) =
        // 200.
        return place - (axis().loop.actual_position.units - reference_position);
    }

    double place;
    // It holds in the positive direction only; the default lies too far away to be met.
    double block = 1e9; ///< the axis cannot go further

private:
    void move()
    {
        // An output value of 32767 moves the axis by 100000 / 64 = 1562.5 units in one cycle.
        constexpr double units_per_cycle = 100000.0 / 32767 / 64; // of the output value
        // The limit applies after the step, so the axis stands exactly at the block while it is
        // pushed and leaves it as soon as the output turns negative.
        place = std::min(place + drive16.set_value * units_per_cycle, block);
        // Rounds down, not towards zero, so that -0.5 reads as -1 and the unit around 0 is no
        // wider than the others.
        const int32_t now = static_cast<int32_t>(std::floor(place));
        // A mark is passed when the whole revolutions differ. From -1 to 0 they go from -1 to 0;
        // an integer division would give 0 for both and miss the mark at 0.
        if (std::floor(now / 1000.0) != std::floor(last_ / 1000.0)) {
            encoder.mark_counter++;
            // The larger of the two readings gives the same mark in both directions: 990 to 1005
            // and 1005 to 990 both latch 1000. If one cycle passes several marks, they count as
            // one and the highest is latched.
            encoder.latched_counter = static_cast<int16_t>(std::floor(std::max(now, last_) / 1000.0) * 1000);
        }
        // The counter has 16 bits and wraps, so place -1 shows as 65535.
        encoder.counter = static_cast<uint16_t>(now);
        last_ = now;
        inputs.reference_switch = now >= 300 && now < 400;
        inputs.positive_limit = now >= 1000;
        inputs.negative_limit = now < -1000;
    }
    // Begins at 0 like the encoder's counter. A track that starts at -600 therefore passes the
    // mark at 0 in its first move and latches it before any homing.
    int32_t last_ = 0;
};

// No cycle runs between the request and the checks, so the write itself must set the position and
// the homed bit.
TEST(Homing, DirectlySetsThePositionInTheSameCycle)
{
    EmulatedDriveBench drive;
    drive.switch_on();
    EXPECT_EQ(drive.write(parid::start_homing, {-123456, 0, 0}).error(), 0);
    EXPECT_EQ(drive.set_position(), -123456);
    EXPECT_TRUE(drive.status() & drive_status::HOMED);
    EXPECT_EQ(drive.read(parid::homing_reference_position).i4(), -123456);
}

TEST(Homing, FindsItsPlaceFromEverywhere)
{
    struct Case
    {
        const char* what;
        uint32_t mode;
        uint32_t control;
        double edge;
    };
    // Without reference_negative the edge is to be met in the positive direction, with it in the
    // negative one; the place found must be the same either way. edge_negative picks the other
    // edge of the switch, or the other end switch.
    const Case cases[] = {
        {"lower edge", homing_mode::reference_switch, 0, 300},
        {"lower edge, starting backwards", homing_mode::reference_switch, start_negative, 300},
        {"lower edge, found backwards", homing_mode::reference_switch, reference_negative, 300},
        {"upper edge", homing_mode::reference_switch, edge_negative, 400},
        {"upper edge, found backwards", homing_mode::reference_switch, edge_negative | reference_negative,
         400},
        {"positive end switch", homing_mode::end_switch, 0, 1000},
        {"positive end switch, found backwards", homing_mode::end_switch, reference_negative, 1000},
        {"negative end switch", homing_mode::end_switch, edge_negative | reference_negative, -1000},
    };
    // Every pair of case and start gets a new Track, so no latched mark or homed bit is carried
    // over. The starts lie below, on and above the reference switch, and some have to turn round
    // at an end switch.
    for (const Case& c : cases)
        for (double start : {0.0, 350.0, 700.0, -700.0}) {
            SCOPED_TRACE(testing::Message() << c.what << " from " << start);
            Track track(start);
            ASSERT_EQ(track.home(c.mode, c.control).error(), 0);
            EXPECT_NEAR(track.found_place(), c.edge, 2);
            // Running onto an end switch is part of the search here and must not be recorded as an
            // error.
            EXPECT_EQ(track.read(parid::drive_error_record).u2(), 0);
        }
}

/// Without end switches that would turn it round, it must not run away from the switch that it stands on.
TEST(Homing, TurnsRoundWhenItLeavesTheSwitchOnTheWrongSide)
{
    for (uint32_t control = 0; control < 8; control++) {
        SCOPED_TRACE(testing::Message() << "control bits " << control);
        Track track(350);
        // Set directly in the generator, because the parameter does not take effect while the
        // controller is on.
        track.axis().generator.ignore_limit_switches = 1;
        ASSERT_EQ(track.home(homing_mode::reference_switch, control).error(), 0);
        // `&` binds tighter than `?:`, so only the edge bit chooses between 400 and 300.
        EXPECT_NEAR(track.found_place(), control & edge_negative ? 400 : 300, 2);
    }
}

TEST(Homing, TakesTheEdgeOnItsSideOfTheSwitch)
{
    struct Case
    {
        double start;
        uint32_t control;
        double edge;
    };
    // The two starts at 350 stand on the switch and differ only in edge_negative, so that bit
    // alone must decide between 300 and 400.
    for (const Case& c :
         {Case{0, 0, 300}, Case{350, 0, 300}, Case{350, edge_negative, 400}, Case{700, edge_negative, 400},
          Case{0, reference_negative, 300}, Case{0, one_way, 300}}) {
        SCOPED_TRACE(testing::Message() << "from " << c.start << " control bits " << c.control);
        Track track(c.start);
        ASSERT_EQ(track.home(homing_mode::any_edge, c.control).error(), 0);
        // An axis that may not turn round cannot come back to the edge at trigger speed, hence the
        // wider tolerance.
        EXPECT_NEAR(track.found_place(), c.edge, c.control & one_way ? 8 : 2); // at search speed
    }
}

TEST(Homing, FindsTheReferencePulse)
{
    struct Case
    {
        double start;
        double blocked; ///< encoder revolutions
        double mark;
        double distance; ///< behind the blocked way, encoder revolutions
    };
    // The encoder's counter begins anew at 0, between the last mark and its reading.
    for (const Case& c : {Case{-600, 0, -1000, 0.4}, Case{-600, 0.5, -2000, 0.9}, Case{400, 0, 0, 0.4}}) {
        SCOPED_TRACE(testing::Message() << "from " << c.start << " blocked " << c.blocked);
        Track track(c.start);
        track.write(parid::digital_inputs_ignore_limit_switch, 1);
        ASSERT_EQ(track.axis().generator.ignore_limit_switches, 0); // only while the controller is off
        // The marks at -1000 and -2000 lie at and beyond the negative end switch, which would
        // otherwise end the way to them.
        track.axis().generator.ignore_limit_switches = 1;
        track.write(parid::homing_pulse_block_distance, c.blocked);
        ASSERT_EQ(track.home(homing_mode::direct, pulse | reference_negative).error(), 0);
        // Both requests must be refused without disturbing the homing, which still has to find its
        // mark below.
        EXPECT_EQ(track.write(parid::homing_search_speed, 100).error(), error::homing_is_active);
        EXPECT_EQ(track.write(parid::start_absolute_move, {0, 0}).error(), error::move_homing_active);
        EXPECT_NEAR(track.found_place(), c.mark, 2);
        EXPECT_NEAR(track.read(parid::reference_pulse_distance).r4(), c.distance, 0.01);
    }
}

/// The simulated motor begins at a mark; the next ones are a revolution away on either side.
TEST(Homing, FindsTheReferencePulseOfASimulatedMotor)
{
    for (uint32_t direction : {0U, reference_negative}) {
        HardwareBench drive(servo);
        const std::pair<uint16_t, double> parameters[] = {
            {parid::encoder1_increments_per_rev, 1000}, {parid::encoder_units_per_load_revs, 1000},
            {parid::homing_trigger_speed, 640},         {parid::homing_acceleration, 40960},
            {parid::simulation_command, 258},           {parid::controller_command, 258},
        };
        // Written in list order, so the simulation is on before the controller is.
        for (const auto& [par_id, value] : parameters)
            EXPECT_EQ(drive.write(par_id, value).error(), 0) << par_id;
        drive.cycle(3);
        EXPECT_EQ(drive.write(parid::start_homing, {5000, 0, double(pulse | direction)}).error(), 0);
        drive.cycle(200);
        EXPECT_TRUE(drive.status() & drive_status::HOMED);
        EXPECT_FALSE(drive.status() & drive_status::MOVING);
        const int32_t stopped_behind_mark =
            drive.read(parid::position_controller_actual_position).i4() - 5000;
        EXPECT_LT(std::abs(stopped_behind_mark), 50);
        // Marks lie at whole revolutions, so the way past the mark is also the position in the
        // revolution. Adding 1000 keeps the remainder positive: 20 units below the mark must read
        // 980.
        EXPECT_EQ(drive.axis().encoder[0].position_in_revolution, (stopped_behind_mark + 1000) % 1000);
    }
}

TEST(Homing, FindsThePulseBehindAnEdge)
{
    Track track(0);
    // The mark at 1000 is also where the positive end switch closes.
    track.axis().generator.ignore_limit_switches = 1;
    ASSERT_EQ(track.home(homing_mode::reference_switch, pulse).error(), 0);
    EXPECT_NEAR(track.found_place(), 1000, 2);
    // Counted from the edge at 300, not from the start at 0: 700 of 1000 units.
    EXPECT_NEAR(track.read(parid::reference_pulse_distance).r4(), 0.7, 0.01);
}

TEST(Homing, LeavesABlockBeforeItSetsThePosition)
{
    Track track(0);
    track.block = 200;
    // Three values work together: a lag of 50 tells the block, the lag stop is 500 during homing,
    // and 0.1 of a revolution is the way back, 100 units from 200 to place 100.
    track.write(parid::homing_block_lag_error, 50);
    track.write(parid::homing_lag_stop, 500);
    track.write(parid::homing_pulse_block_distance, 0.1);
    EXPECT_EQ(track.home(homing_mode::block, 0).info(),
              parid::homing_mode_control_bits); // would stay at the block
    ASSERT_EQ(track.home(homing_mode::block, reference_negative).error(), 0);
    EXPECT_NEAR(track.found_place(), 200, 2);
    EXPECT_NEAR(track.place, 100, 10); // a tenth of a revolution away
    // The ordinary lag limit is in force again afterwards, not the 500 of the homing.
    EXPECT_EQ(track.read(parid::lag_error_stop).r4(), 1000.0F);
}

TEST(Homing, TakesThePositionOfAnAbsoluteEncoder)
{
    Track track(250);
    ASSERT_EQ(track.home(homing_mode::absolute_encoder, 0).error(), 0);
    // The reference position acts as an offset here: 250 + 5000. No cycle is needed.
    EXPECT_EQ(track.axis().loop.actual_position.units, 5250); // encoder plus offset
    EXPECT_EQ(track.read(parid::homing_offset).i4(), 5000);
    EXPECT_EQ(track.home(homing_mode::absolute_encoder_in_range, 0).info(),
              1U); // range shorter than the track
}

/// The encoder shows the same position again after 64 revolutions of 1024 units.
TEST(Homing, BringsAnAbsolutePositionBetweenTheSoftwareEnds)
{
    struct Case
    {
        uint16_t counter;
        int32_t reference;
        int32_t position;
    };
    // The range is 64 * 1024 = 65536 units. 60000 + 500 = 60500 lies above 20000 and becomes 60500
    // - 65536 = -5036. 10000 + 30000 = 40000 fits neither way; -25536 is taken, being nearer to
    // its software end, and the axis still counts as homed.
    for (const Case& c : {Case{10000, 500, 10500}, Case{60000, 500, -5036}, Case{10000, 30000, -25536}}) {
        SCOPED_TRACE(c.counter);
        HardwareBench drive(servo, [&](auto& bench) { bench.encoder.counter = c.counter; });
        drive.write(parid::encoder1_increments_per_rev, 1024);
        drive.write(parid::encoder_units_per_load_revs, 1024);
        drive.write(parid::encoder1_absolute_measuring_range, 64);
        drive.write(parid::software_end_positive, 20000);
        drive.write(parid::software_end_negative, -20000);
        EXPECT_EQ(drive.write(parid::start_homing, {double(c.reference), 133, 0}).error(), 0);
        EXPECT_EQ(drive.read(parid::position_controller_actual_position).i4(), c.position);
        EXPECT_TRUE(drive.status() & drive_status::HOMED);
    }
}

TEST(Homing, GivesUpWithoutASwitch)
{
    Track track(500);
    track.write(parid::stop_min_time_drive_event_bit, 0);
    // The switch is cleared after the machine has moved, since move() sets it anew in every cycle.
    track.before_cycle = [&track, machine = track.before_cycle] {
        machine();
        track.inputs.reference_switch = 0; // broken wire
    };
    ASSERT_EQ(track.home(homing_mode::reference_switch, 0).error(), 0);
    EXPECT_TRUE(std::isnan(track.found_place()));
    EXPECT_EQ(track.read(parid::drive_error_record).u2(), error::homing_reference_switch_not_found);
    track.cycle(20);
    EXPECT_FALSE(track.status() & drive_status::MOVING);
}

TEST(Homing, RefusesWhatItCannotDoAndLosesThePositionAllTheSame)
{
    struct Case
    {
        const char* what;
        uint32_t mode;
        uint32_t control;
        uint16_t error;
        uint32_t info;
    };
    const Case cases[] = {
        {"distance-coded marks", homing_mode::distance_coded, 0, error::homing_mode_not_for_hardware, 0},
        {"restored position", homing_mode::restore_position, 0, error::homing_mode_not_for_hardware, 0},
        {"unknown mode", 3, 0, error::homing_parameter_out_of_range, parid::homing_mode},
        {"unknown control bit", homing_mode::direct, 32, error::homing_parameter_out_of_range,
         parid::homing_mode_control_bits},
        {"start and reference differ without turning round", homing_mode::reference_switch,
         one_way | start_negative, error::homing_direction_change_required, 0},
        {"a block needs two directions", homing_mode::block, one_way | start_negative,
         error::homing_direction_change_required, 0},
        {"no lag error for the block", homing_mode::block, start_negative,
         error::homing_parameter_out_of_range, parid::homing_lag_stop},
    };
    Track track(0);
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        // Homes the axis first, so that the check below shows the refused request taking the homed
        // bit away.
        ASSERT_EQ(track.home(homing_mode::direct, 0).error(), 0);
        const Answer answer = track.home(c.mode, c.control);
        EXPECT_EQ(answer.error(), c.error);
        EXPECT_EQ(answer.info(), c.info);
        EXPECT_FALSE(track.status() & drive_status::HOMED);
        EXPECT_FALSE(track.is_homing());
    }
    // The start of homing must refuse 300000 and name the speed as the culprit; -1 is already
    // refused when it is written.
    track.write(parid::homing_trigger_speed, 300000);
    EXPECT_EQ(track.home(homing_mode::reference_switch, 0).info(), parid::homing_trigger_speed);
    EXPECT_EQ(track.write(parid::homing_trigger_speed, -1).info(), parid::homing_trigger_speed);
}

} // namespace
