// The function blocks that follow or make a position: marks, cam switches, curves and the position generator.

#include "block_bench.h"

namespace block_bench
{
namespace
{

using Positions = std::vector<int32_t>;

// --- LATCH ---

class Marks : public testing::Test
{
protected:
    // Makes a pulse whose edges fall exactly on the given positions: it stops one unit before,
    // changes the level, and lets the block see level and position in the same cycle. mark(1010,
    // 1020) is low at 1009, high from 1010 to 1019 and low again at 1020.
    void mark(int32_t from, int32_t to)
    {
        for (const auto& [position, level] : {std::pair{from, 1}, {to, 0}}) {
            drive.travel_to(position - 1);
            drive.other() = level;
            drive.feed(position);
        }
    }

    BlockBench drive;
    // The block is created while the fixture is built, so it must be declared after `drive`.
    // Pulses 10 to 30 units long fit, and a window reaches 50 units to either side of its
    // position.
    Block block = drive.create(Type::latch, {{latch::parid_input, user_i4},
                                             {latch::parid_trigger_event_input, other_i4},
                                             {latch::window, 50},
                                             {latch::interval_window_position, 500},
                                             {latch::min_signal_width_trigger_event, 10},
                                             {latch::max_signal_width_trigger_event, 30}});
};

// With the window at 1000, a mark at 1010 differs by -10. The next window lies 500 further,
// counted from the mark (1510) or from the old window (1500). The second mark at 1200 is in no
// window and must change nothing.
TEST_F(Marks, CountOnlyInsideTheWindowWhichThenMovesOn)
{
    const struct
    {
        const char* what;
        int mode;
        double difference, next_window, result_of_miss, results;
    } cases[] = {
        {"the window follows the mark", 1, -10, 1510, 1510, 2},
        {"the window follows its grid", 2, -10, 1500, 1500, 2},
        {"a miss repeats the result", 0x11, -10, 1510, 1010, 2},
        {"a miss is no result", 0x21, -10, 1510, 1510, 1},
        {"the first mark sets the window", 0x42, 0, 1510, 1510, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        drive.input() = 900;
        // Mode 0 stops the block, and the new mode starts it afresh: the error counter ended the
        // previous case at 1 and has to read 0 again. The input was put to 900 before, outside the
        // window that begins at 950.
        block.set({{latch::mode, 0}, {latch::window_position, 1000}, {latch::mode, c.mode}});
        mark(1010, 1020);
        EXPECT_EQ(block[latch::difference_window_position_minus_result_value], c.difference);
        mark(1200, 1220);
        EXPECT_EQ(block[latch::result_value], 1010);
        EXPECT_EQ(block[latch::window_position], c.next_window);
        // The window still includes its last position: at 50 units behind its middle no miss is
        // counted, at 51 it is. A miss normally yields the expected position as a result, so two
        // results are counted, unless the mode says that it is none.
        drive.travel_to(static_cast<int32_t>(c.next_window) + 50);
        EXPECT_EQ(block[latch::error_counter], 0);
        drive.feed(c.next_window + 51);
        EXPECT_EQ(block[latch::error_counter], 1);
        EXPECT_EQ(block[latch::result_value], c.result_of_miss);
        EXPECT_EQ(block[latch::status_counter], c.results);
    }
}

// The last two columns are the pulse width and the distance of the result from `start`, where the
// pulse begins 5 units on. A pulse of 20 units has its middle at 5 + 10 = 15. Widths 30 and 31
// stand on both sides of the maximum, 10 and 9 on both sides of the minimum.
TEST_F(Marks, AreLatchedWhereTheEventTypeSays)
{
    constexpr int32_t start = INT32_MAX - 10, nothing = 0;
    const struct
    {
        const char* what;
        int type;
        int32_t width, behind_start;
    } cases[] = {
        {"rising edge", 0, 2, 5},
        {"falling edge", 1, 2, 7},
        {"start of a fitting pulse", 2, 30, 5},
        {"too long", 2, 31, nothing},
        {"end of a fitting pulse", 3, 10, 15},
        {"long enough", 4, 50, 5},
        {"not long enough", 4, 9, nothing},
        {"middle", 5, 20, 15},
        {"too short", 5, 9, nothing},
    };
    for (const auto& c : cases) {
        drive.input() = start;
        // The result is preset to `start`, so a pulse that is not latched shows the distance 0. No
        // latched case gives 0, which lets `nothing` also decide whether the counter must be 1 or
        // 0.
        block.set({{latch::mode, 0},
                   {latch::result_value, start},
                   {latch::trigger_event_type, c.type},
                   {latch::mode, 4}});
        mark(start + 5, start + 5 + c.width);
        EXPECT_EQ(static_cast<int32_t>(block[latch::result_value]) - start, c.behind_start) << c.what;
        EXPECT_EQ(block[latch::status_counter], c.behind_start != nothing) << c.what;
    }
    // The level is already high when the block starts, so mark() brings no rising edge at 5, only
    // the falling one at 20. Type 2 accepts this pulse, while type 18, the same with 16 added,
    // leaves it out.
    for (const auto& [type, results] : {std::pair{2, 1}, {18, 0}}) {
        drive.input() = 0;
        drive.other() = 1;
        block.set({{latch::mode, 0}, {latch::trigger_event_type, type}, {latch::mode, 4}});
        mark(5, 20);
        EXPECT_EQ(block[latch::status_counter], results) << "a pulse from before the start, type " << type;
    }
}

// The pulse was seen at 100 in the revolution and the encoder now stands at 130. These 30
// increments of 0.5 units lie behind the position 1000, so the mark belongs to 985 and not to
// where the cycle finds the encoder.
TEST_F(Marks, OfTheReferencePulseLieWhereTheEncoderHasSeenIt)
{
    block.set({{latch::parid_input, parid::encoder1_actual_position},
               {latch::parid_trigger_event_input, parid::encoder1_inc_reference_pulse_state},
               {latch::mode, 4}});
    auto& encoder = drive.axis().encoder[0];
    encoder.position = {1000, 0};
    encoder.units_per_increment = 0.5F;
    encoder.position_in_revolution = 130;
    encoder.mark_position = 100;
    encoder.mark_state = 1;
    drive.run();
    EXPECT_EQ(block[latch::result_value], 985);
}

// The input moves 100 units in a cycle of 1000 us, a tenth of a unit per us. Edges 600 and 400 us
// ago have their middle 500 us ago, at position 50; the delay of -100 us moves it to 40. The width
// of 200 us is 20 units.
TEST_F(Marks, WithTimeStampsLieBetweenTheCyclesInTheOrderOfTheirTimes)
{
    block.set({{latch::parid_trigger_event_input, parid::digital_inputs_status_trigger2},
               {latch::trigger_event_type, 5},
               {latch::delay_time, -100},
               {latch::mode, 4}});
    auto& stamps = drive.axis().inputs.trigger2_edges;
    uint32_t& now = drive_emulation::pxc.pctrl_sys_time;
    // The clock starts at 500, so the stamp of 600 us ago lies before its zero. Ages have to be
    // taken as unsigned differences, which stay right across the wrap.
    now = 500;
    stamps = {.rising = now - 600, .falling = now - 400};
    drive.feed(100);
    EXPECT_EQ(block[latch::result_value], 40);
    EXPECT_EQ(block[latch::signal_width_trigger_event], 20);

    // The pulse now begins in one cycle and ends in the next, and the clock is advanced by hand
    // because feed() runs only the function list. In the second cycle the falling stamp (1600) is
    // older than the new rising one (2400), so it must close the pulse from 1500: positions 200 to
    // 210, middle 205, less 10 for the delay.
    stamps.rising = (now += 1000);
    drive.feed(200);
    now += 1000;
    stamps = {.rising = now - 100, .falling = now - 900};
    drive.feed(300);
    EXPECT_EQ(block[latch::result_value], 195);
}

// --- CAMCON ---

class CamSwitch : public testing::Test
{
protected:
    // Fills one track; cams are counted from 1. The track has to be selected before its cams, and
    // the start of a cam is written before its end, as an end below the start is refused.
    // Afterwards the track and its last cam stay selected for further writes.
    void write_track(int track, const std::vector<std::pair<int, int>>& cams)
    {
        block.set({{camcon::parameter_record_one_track, track}, {camcon::max_number_cams, cams.size()}});
        for (int index = 1; const auto& [on, off] : cams)
            block.set({{camcon::index_parameter_record_one_cam, index++},
                       {camcon::start_position_cam_interval, on},
                       {camcon::end_position_cam_interval, off}});
    }
    /// Moves by one unit in each cycle and returns where the output changes.
    Positions edges_up_to(int32_t end)
    {
        Positions edges;
        while (drive.input() != end) {
            // The output is read before the step, so a cam that is already on when the travel
            // begins is not reported as an edge.
            const double before = block[camcon::output_value];
            drive.feed(drive.input() + (end - drive.input() > 0 ? 1 : -1));
            if (block[camcon::output_value] != before)
                edges.push_back(drive.input());
        }
        return edges;
    }

    BlockBench drive;
    Block block = drive.create(
        Type::camcon,
        {{camcon::parid_input, user_i4}, {camcon::interval, 1000}, {camcon::parid_start_event, other_i4}});
};

// One unit per cycle is 1000 units/s, so 0.0105 s are 10.5 units and the cam from 100 switches on
// at 90, the first whole position past 89.5. On the way back the hysteresis of 5 keeps the state
// down to 1195, so the changes come at 1194 and 1094.
TEST_F(CamSwitch, SwitchesEarlyByItsDelayAndLateByItsHysteresis)
{
    block.set({{camcon::start_position_cam_interval, 100},
               {camcon::end_position_cam_interval, 200},
               {camcon::delay_time_to_switch_output_on, 0.0105},
               {camcon::mode, 1}});
    EXPECT_EQ(edges_up_to(1500), (Positions{90, 200, 1090, 1200}));
    block.set({{camcon::delay_time_to_switch_output_on, 0}, {camcon::hysteresis_window, 5}});
    EXPECT_EQ(edges_up_to(0), (Positions{1194, 1094, 194, 94}));
    EXPECT_NEAR(block[camcon::input_speed], -1000, 0.01);
}

// The cam from 900 to 1100 ends 100 units inside the next interval. At -1950, which is 50 into its
// interval, the cam of the interval before is still on, and the output shows it as soon as the
// mode is written, before a cycle. Backwards the edges lie at -901 and -1101, because a cam
// includes its start and not its end.
TEST_F(CamSwitch, KeepsACamThatReachesIntoTheNextIntervalInBothDirections)
{
    write_track(0, {{300, 400}, {900, 1100}});
    drive.input() = -1950;
    block.set({{camcon::mode, 2}});
    EXPECT_EQ(block[camcon::output_value], 1);
    EXPECT_EQ(edges_up_to(-800), (Positions{-1900, -1700, -1600, -1100, -900}));
    EXPECT_EQ(edges_up_to(-1500), (Positions{-901, -1101}));
    block.set({{camcon::mode, 0}, {camcon::mode, 18}});
    EXPECT_EQ(edges_up_to(-2500), Positions{}) << "only forwards";
}

// The interval of 1000 does not divide the 2^32 positions, so the grid has to be carried across
// the wrap. The cam ends at 2147483700, which appears as INT32_MIN + 52. After the jump the input
// lies 48 into an interval, and 552 units further is the 600 where the cam begins.
TEST_F(CamSwitch, KeepsItsGridAcrossTheWrapAndAfterAJump)
{
    write_track(0, {{600, 700}});
    drive.input() = 2147483000;
    block.set({{camcon::mode, 1}});
    EXPECT_EQ(edges_up_to(INT32_MIN + 100), (Positions{2147483600, INT32_MIN + 52}));
    drive.feed(INT32_MIN + 100000400);
    EXPECT_EQ(edges_up_to(INT32_MIN + 100001100), (Positions{INT32_MIN + 100000952, INT32_MIN + 100001052}));
}

TEST_F(CamSwitch, WaitsForTheNextIntervalOrForItsEvent)
{
    write_track(0, {{100, 200}});
    drive.input() = 2050;
    // Started at 2050, the block lets the cam at 2100 pass and begins with the interval from 3000.
    block.set({{camcon::mode, 4}});
    EXPECT_EQ(edges_up_to(3500), (Positions{3100, 3200}));

    // In this mode the cams do not lie on the fixed grid: the event is seen at 4321, which becomes
    // the zero of the interval, so the cam switches at 4421 and 4521. The level stays at 1, but
    // without a new event there is no second pass at 5421.
    block.set({{camcon::mode, 0}, {camcon::mode, 5}});
    EXPECT_EQ(edges_up_to(4320), Positions{});
    drive.other() = 1;
    EXPECT_EQ(edges_up_to(6000), (Positions{4421, 4521}));
}

TEST_F(CamSwitch, ChangesItsTrackAtOnceOrWithTheNextInterval)
{
    write_track(0, {{100, 200}});
    write_track(3, {{400, 600}});
    EXPECT_EQ(block.write(camcon::select_parameter_record_one_track, 1).error,
              error::cam_switch_positions_not_ascending);
    // Selecting track 3 has no effect yet, as the way of changing over is still unset. With way 4,
    // written at 1050, the running interval keeps track 0 up to 1200 and track 3 begins at 2000,
    // hence 2400.
    block.set({{camcon::mode, 1}, {camcon::select_parameter_record_one_track, 3}});
    EXPECT_EQ(edges_up_to(1050), (Positions{100, 200}));
    block.set({{camcon::mode_to_select_parameter_record_one_track, 4}});
    EXPECT_EQ(edges_up_to(2500), (Positions{1100, 1200, 2400}));
    EXPECT_EQ(block[camcon::active_parameter_record_one_track], 3);
    // Way 2 changes over at once: at 2500 the output is on by track 3 and goes off with the write
    // itself, since track 0 has no cam there.
    block.set({{camcon::select_parameter_record_one_track, 0},
               {camcon::mode_to_select_parameter_record_one_track, 2}});
    EXPECT_EQ(block[camcon::output_value], 0);
    EXPECT_EQ(edges_up_to(3500), (Positions{3100, 3200}));
}

// --- CURVE ---

class Curve : public testing::Test
{
protected:
    Curve()
    {
        // The first and the last piece have no length, and say nothing about how the cam goes on outside.
        EXPECT_EQ(drive.download_cam(15, 200, {{0, 0, 0}, {0, 1, 50}, {50, 3, 100}, {200, 0, 100}}), 0);
        // The cam spans 100 by 200 units, so these factors make one interval 200 units of input
        // and 2000 of output. Input 150 is 75 on the cam, which gives 50 + 3 * 25 = 125 and an
        // output of 1250.
        block.set({{curve::parid_input, user_i4},
                   {curve::index_cam_data, 15},
                   {curve::factor_input_interval, 2},
                   {curve::factor_output_interval, 10}});
    }
    // Expects the command to take exactly this many cycles: the status is still 1 one cycle before
    // the end. It returns the final status, 0 for a result and 2 when there is no solution.
    double run_command(int command, int cycles)
    {
        block.set({{curve::compensation_gears_command, command}});
        drive.run(cycles - 1);
        EXPECT_EQ(block[curve::compensation_gears_command_status], 1);
        drive.run();
        return block[curve::compensation_gears_command_status];
    }

    BlockBench drive;
    Block block = drive.create(Type::curve);
};

// The absolute result goes on beyond the interval, while the relative one stays within 0 and 2000:
// held at the ends in mode 1, folded back in mode 2, where -250 is two intervals back plus 150, so
// -4000 + 1250 = -2750. With a periodic input, the step from 20 to 150 is the shorter way back
// across 0, so the result returns to 1250. The gear is 10 / 2 = 5.
TEST_F(Curve, MapsItsInputAsItsModeSays)
{
    const struct
    {
        const char* what;
        int cam, mode;
        Values inputs, absolute, relative;
    } cases[] = {
        {"straight on outside", 15, 1, {-20, 150, 220}, {-100, 1250, 2300}, {0, 1250, 2000}},
        {"odd", 15, 3, {-220, -20, 20}, {-2300, -100, 100}, {-2000, -100, 100}},
        {"even", 15, 4, {-220, -20, 20}, {2300, 100, 100}, {2000, 100, 100}},
        {"periodic", 15, 2, {-250, -180, 20, -50}, {-2750, -1900, 100, -750}, {1250, 100, 100, 1250}},
        {"periodic input", 15, 5, {199, 0, 20, 150}, {1985, 2000, 2100, 1250}, {1985, 0, 100, 1250}},
        {"gear", 0xFFFF, 1, {-7, 1, 100000001}, {-35, 5, 500000005}, {0, 5, 10}},
    };
    for (const auto& c : cases)
        for (const auto& [result, expected] : {std::pair{curve::result_value_i4, c.absolute},
                                               {curve::result_value_i4_relative_interval, c.relative}}) {
            // The first input is set before the start, so that the block begins in the right
            // interval. Mode 0 has to come before the cam index, which a running block refuses to
            // change.
            drive.input() = static_cast<int32_t>(c.inputs[0]);
            block.set({{curve::mode, 0}, {curve::index_cam_data, c.cam}, {curve::mode, c.mode}});
            EXPECT_EQ(drive.responses(block, result, c.inputs), expected) << c.what;
        }
}

TEST_F(Curve, TakesNewFactorsAtTheEndOfAnIntervalAndDoesNotDrift)
{
    // The factors are changed while the curve runs. The old ones still hold up to the end of the
    // interval: (130 + 20) gives 1250 + 7, and (180 + 20) gives 2000 + 7. After that, one interval
    // is 100 * 1000000 of input and 200 * 3000001 = 600000200 of output, a number that single
    // precision cannot hold, so rounded sums would drift.
    block.set({{curve::additive_input_value, 20},
               {curve::additive_output_value, 7},
               {curve::mode, 2},
               {curve::factor_input_interval, 1000000},
               {curve::factor_output_interval, 3000001}});
    EXPECT_EQ(drive.responses(block, curve::result_value_i4, {130, 180}), (Values{1257, 2007}));
    for (int32_t intervals = 1; intervals <= 100; intervals++) {
        drive.feed(drive.input() + 100000000);
        ASSERT_EQ(block.pair(curve::result_value_i4), 2007 + intervals * 600000200);
    }
}

// A running block holds the cam data it was started with. Each download under the same index
// therefore needs another place, and while three blocks hold three sets a fourth is refused until
// the reset frees them. The first block still maps 100 to 500, the newer one maps 50 to 60.
TEST_F(Curve, KeepsItsCamThroughDownloadsAndGivesItBackAtAReset)
{
    block.set({{curve::mode, 1}});
    for (int held = 1; held < 3; held++) {
        EXPECT_EQ(drive.download_cam(15, 200, {{0, 1, 50}, {60, 2.8F, 100}}), 0);
        drive.create(Type::curve,
                     {{curve::parid_input, user_i4}, {curve::index_cam_data, 15}, {curve::mode, 1}});
    }
    EXPECT_EQ(drive.responses(block, curve::result_value_i4, {100}), Values{500});
    EXPECT_EQ(drive.responses({Type::curve, 1}, curve::result_value_i4, {50}), Values{60})
        << "the piece that begins there";
    EXPECT_EQ(drive.download_cam(15, 100, {{0, 1, 100}}), 5315);
    drive.command(parid::system_sw_reset);
    EXPECT_EQ(drive.download_cam(15, 100, {{0, 1, 100}}), 0);
}

TEST_F(Curve, TellsWhatACompensationCanDo)
{
    // From rest to rest with 400 units/s^2, 100 units take one second, in which the master travels 1000.
    block.set({{curve::entrance_gradient_compensation_gears, 1e-43},
               {curve::exit_gradient_from_compensation_gears, 0},
               {curve::master_max_speed, 1000},
               {curve::compensation_max_speed, 500},
               {curve::compensation_min_speed, 0},
               {curve::compensation_max_acceleration1, 400},
               {curve::compensation_max_acceleration2, 400},
               {curve::master_compensation_input_interval, 900},
               {curve::slave_compensation_output_interval, 100}});
    // The master interval of 900 is shorter than the 1000 needed, so command 1 finds no solution.
    // Command 2 gives the shortest master distance, 1000; commands 3 and 4 give the longest way in
    // either direction, 400 * 0.45^2 = 81 in the 0.9 s available. The entrance gradient of 1e-43
    // is not 0 but has to count as rest.
    EXPECT_EQ(run_command(1, 2), 2);
    for (const auto& [command, result] : {std::pair{2, 1000}, {3, 81}, {4, -81}}) {
        EXPECT_EQ(run_command(command, 3), 0) << command;
        EXPECT_NEAR(block[curve::compensation_gears_command_result], result, 0.001);
    }
    block.set({{curve::master_compensation_input_interval, 1100}});
    EXPECT_EQ(run_command(1, 2), 0);
    // A gradient of 1 at a master speed of 1000 means entering with 1000 units/s, above the 500
    // allowed. NAN is accepted by the write and must also end as no solution.
    for (const double gradient : {1.0, double{NAN}}) {
        block.set({{curve::entrance_gradient_compensation_gears, gradient}});
        EXPECT_EQ(run_command(2, 2), 2) << gradient;
    }
}

// Reaching 7e5 at 1e7 takes 0.07 s, and both ramps together cost 49000 units against full speed. A
// master distance d thus allows 0.7 * d - 49000, and a distance s needs (s + 49000) / 0.7. Near
// 1e8 single precision has steps of 8, so the tolerance of 16 is two of them.
TEST_F(Curve, FindsDistancesThatSinglePrecisionCannotTellToTheUnit)
{
    block.set({{curve::entrance_gradient_compensation_gears, 0},
               {curve::exit_gradient_from_compensation_gears, 0},
               {curve::master_max_speed, 1e6},
               {curve::compensation_max_speed, 7e5},
               {curve::compensation_max_acceleration1, 1e7},
               {curve::compensation_max_acceleration2, 1e7}});
    for (int32_t distance = 100000000; distance < 100000020; distance++) {
        block.set({{curve::master_compensation_input_interval, distance},
                   {curve::slave_compensation_output_interval, distance}});
        const double longest = 0.7 * distance - 49000;
        for (const auto& [command, result] :
             {std::pair{2, (distance + 49000) / 0.7}, {3, longest}, {4, -longest}}) {
            ASSERT_EQ(run_command(command, 3), 0) << command << " over " << distance;
            EXPECT_NEAR(block[curve::compensation_gears_command_result], result, 16);
        }
    }
}

// --- MPGEN ---

class PositionGenerator : public testing::Test
{
protected:
    double output() const { return block.pair(mpgen::output_value_i4); }
    double status() const { return block[mpgen::status]; }
    double output_after(int cycles)
    {
        drive.run(cycles);
        return output();
    }
    // Moves the master by at most 10 units per cycle, so positions between these steps are not
    // seen by the block.
    double output_at(int32_t master)
    {
        drive.travel_to(master, 10);
        return output();
    }

    BlockBench drive;
    Block block = drive.create(Type::mpgen, {{mpgen::parid_master_position, user_i4},
                                             {mpgen::max_master_speed, 1000},
                                             {mpgen::max_speed, 1000},
                                             {mpgen::max_acceleration, 100}});
};

TEST_F(PositionGenerator, MovesInTheShortestTimeAndEndsExactly)
{
    EXPECT_EQ(status(), 0);
    block.set({{mpgen::mode, 1}, {mpgen::target_position, 100}});
    EXPECT_NEAR(output_after(1000), 50, 1e-5);
    drive.run(999);
    EXPECT_EQ(status(), 2);
    EXPECT_EQ(output_after(1), 100);
    EXPECT_EQ(status(), 1);
    block.set({{mpgen::target_position, 100}});
    EXPECT_EQ(status(), 1);

    block.set({{mpgen::max_speed, 50}, {mpgen::target_position, 0}});
    EXPECT_NEAR(output_after(1000), 62.5, 1e-5);
    block.set({{mpgen::mode, 0}});
    EXPECT_NEAR(output_after(10), 62.5, 1e-5);
    EXPECT_EQ(status(), 0);
    // In mode 0 a new target is not approached; the output takes it at once, without a cycle.
    // Other tests use this to set the starting position.
    block.set({{mpgen::target_position, 0}});
    EXPECT_EQ(output(), 0);
}

TEST_F(PositionGenerator, TakesANewTargetAtTheEndOfItsMoveWithoutShowingARest)
{
    for (const bool from_source : {false, true}) {
        const auto aim_at = [&](int32_t target) {
            from_source ? void(drive.other() = target) : block.set({{mpgen::target_position, target}});
        };
        block.set({{mpgen::mode, 0},
                   {mpgen::target_position, INT32_MAX - 49},
                   {mpgen::parid_target_position, from_source ? other_i4 : 0},
                   {mpgen::mode, 1}});
        aim_at(INT32_MIN + 50);
        // A target from a source is seen first in the next cycle, while a written one starts the
        // move at once, hence one cycle more. The move of 100 units takes 2000 cycles; the 25
        // units to the target set meanwhile follow directly and take 1000, with no status of rest
        // between them.
        drive.run(from_source ? 101 : 100);
        aim_at(INT32_MIN + 75);
        EXPECT_EQ(output_after(1900), INT32_MIN + 50);
        EXPECT_EQ(status(), 2);
        EXPECT_EQ(output_after(1000), INT32_MIN + 75);
        EXPECT_EQ(status(), 1);
    }
}

// Time is measured by the master: 1000 units at its maximum speed of 1000 stand for one second. A
// standing master gives no motion, and one that runs backwards still moves the output towards its
// target.
TEST_F(PositionGenerator, MovesOnlyWithItsMasterInEitherDirection)
{
    drive.input() = INT32_MIN + 500;
    block.set({{mpgen::mode, 2}, {mpgen::target_position, 100}});
    EXPECT_EQ(output_after(100), 0);
    EXPECT_NEAR(output_at(INT32_MAX - 499), 50, 1e-5);
    EXPECT_EQ(output_at(INT32_MAX - 1499), 100);
    EXPECT_EQ(status(), 1);
}

// The move is stretched over 1000 units of the master, one second. For the triangles, a jerk of
// 3200 reaches 800 units/s^2 after 0.25 s and 3200 * 0.25^3 / 6 = 8.333 units. If a limit is too
// low for that time, the move still arrives on time and the error counter goes up: 100 units in 1
// s need at least 400 units/s^2, so 100 is not enough.
TEST_F(PositionGenerator, TakesExactlyTheMasterDistanceAndCountsBrokenLimits)
{
    const struct
    {
        const char* what;
        double speed, acceleration, at_a_quarter, jerk, errors;
    } cases[] = {
        {"triangles", 1000, 10000, 8.3333, 3200, 0},
        {"trapezoids", 1000, 500, 10.2083, 5000, 0},
        {"at the maximum speed", 125, 10000, 18.75, 12500, 0},
        {"above the maximum acceleration", 1000, 100, 12.5, 0, 1},
        {"above the maximum speed", 100, 10000, 13.0208, 5400, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        drive.input() = 0;
        block.set({{mpgen::mode, 0},
                   {mpgen::target_position, 0},
                   {mpgen::error_counter, 0},
                   {mpgen::max_speed, c.speed},
                   {mpgen::max_acceleration, c.acceleration},
                   {mpgen::master_compensation_distance, 1000},
                   {mpgen::mode, 3},
                   {mpgen::target_position, 100}});
        EXPECT_NEAR(output_at(250), c.at_a_quarter, 0.001);
        EXPECT_NEAR(output_at(500), 50, 0.001);
        EXPECT_NEAR(output_at(750), 100 - c.at_a_quarter, 0.001);
        EXPECT_EQ(output_at(1000), 100);
        EXPECT_EQ(status(), 1);
        EXPECT_NEAR(block[mpgen::jerk], c.jerk, 0.01);
        EXPECT_EQ(block[mpgen::error_counter], c.errors);
    }
}

// The speed grows by 0.1 per cycle and each cycle moves by the new speed, so 499 cycles give
// 0.0001 * 499 * 500 / 2 = 12.475. The target of 70 is limited to 50, which status 3 reports. A
// source that is NAN counts as speed 0: braking adds the same 12.475 and ends at 75.
TEST_F(PositionGenerator, RunsAtItsTargetSpeedWithinItsLimits)
{
    block.set({{mpgen::max_speed, 50}, {mpgen::mode, 4}, {mpgen::target_speed, 70}});
    EXPECT_NEAR(output_after(499), 12.475, 1e-5);
    EXPECT_EQ(status(), 2);
    EXPECT_NEAR(output_after(1001), 62.525, 1e-5);
    EXPECT_EQ(status(), 3);
    block.set({{mpgen::parid_target_speed, user_r4}});
    drive.input_r4() = NAN;
    EXPECT_NEAR(output_after(600), 75, 1e-5);
    EXPECT_EQ(status(), 1);
    drive.input_r4() = -1e-5F; // less in a cycle than the fraction can show
    EXPECT_NEAR(output_after(50000), 74.9995, 1e-5);
}

TEST_F(PositionGenerator, MovesOnlyInsideTheZoneAndKeepsTheRestForTheNextOne)
{
    // The zone reaches across the end of the interval and takes 0.4 s, enough for 40 units.
    block.set({{mpgen::max_acceleration, 1000},
               {mpgen::master_start_position, 5003},
               {mpgen::master_interval, 1000},
               {mpgen::master_start_position_interval, 800}});
    // Raising the start of the zone to 800 has pulled its end along, so the end is never below the
    // start. The wanted end of 1200 must therefore be written after the start.
    EXPECT_EQ(block[mpgen::master_end_position_interval], 800);
    drive.input() = 300;
    // The start position 5003 shifts the grid by 3, so the zones run from 803 to 1203, 1803 to
    // 2203 and so on. Two full zones give 80 of the 90 units. The last 10 take 0.2 s, so 100 units
    // into the zone from 2203 backwards, at 2103, half of them are done.
    block.set({{mpgen::master_end_position_interval, 1200}, {mpgen::mode, 5}, {mpgen::target_position, 90}});
    EXPECT_EQ(output_at(800), 0);
    EXPECT_EQ(status(), 4);
    EXPECT_NEAR(output_at(1003), 20, 1e-4);
    EXPECT_EQ(status(), 2);
    EXPECT_EQ(output_at(700), 0) << "the master has gone back";
    EXPECT_EQ(status(), 4);
    EXPECT_NEAR(output_at(1800), 40, 1e-4);
    EXPECT_NEAR(output_at(2500), 80, 1e-4);
    EXPECT_NEAR(output_at(2103), 85, 1e-4) << "backwards through the same zone";
    EXPECT_EQ(output_at(2000), 90);
    EXPECT_EQ(status(), 1);

    // The first cycle with this target finds the master at 1990, 187 units before the end of the
    // zone at 1803. In 0.187 s at 1000 units/s^2 the output covers 250 * 0.187^2 = 8.74 units and
    // comes to rest there.
    block.set({{mpgen::target_position, 0}});
    EXPECT_NEAR(output_at(1500), 90 - 0.187 * 0.187 * 250, 1e-4) << "what fits into the rest of the zone";
}

} // namespace
} // namespace block_bench
