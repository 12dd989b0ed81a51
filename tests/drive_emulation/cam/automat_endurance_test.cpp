// What must hold for any program of the cam automat, however long it runs.

#include "automat_bench.h"

#include "cam/automat_cycle.h"
#include "emulated_parameters.h"
#include "set_values/virtual_axis.h"

#include <random>

using namespace drive_emulation;

namespace
{

/// The automat alone, without the rest of the drive's cycle: that is several times as fast.
void run_automat(AutomatBench& bench, int32_t speed, int cycles)
{
    // Puts the master straight into the first user variable, where the automat looks for it, and
    // keeps bench.master in step. Since no request or callback is involved, one pass is one step
    // of the master. It serves the automat of the virtual axis, so the bench has to be built for
    // that owner.
    pxc_axis& axis = bench.drive.axis();
    for (; cycles > 0; cycles--) {
        axis.service.user_i4[0] = bench.master += speed;
        camaut_cycle(axis, axis.virtual_axis.cam);
    }
}

/// A quarter of them each as a gear and as a cam, forwards and backwards. Master and slave wrap many times.
TEST(AutomatEndurance, ASlaveDoesNotDriftInAMillionPeriods)
{
    constexpr int periods = 250000;
    // The periods are 64 bits wide because the products do not all fit into a position: 96 *
    // 33554467 is 3221228832, more than an int32_t holds.
    const struct
    {
        const char* what;
        StateSetup state;
        int64_t master_period;
        int64_t slave_period;
        std::function<double(double)> within; ///< the slave, by the share of the period
    } cases[] = {
        {"gear",
         {gear, 1000000007, -999999937},
         1000000007,
         -999999937,
         [](double x) { return x * -999999937; }},
        {"cam",
         {1, 7812511, 33554467},
         128 * 7812511,
         96LL * 33554467,
         [](double x) { return 33554467 * curved_cam_at(128 * x); }},
    };
    for (auto c : cases) {
        SCOPED_TRACE(c.what);
        AutomatBench bench;
        bench.load(1, curved_cam());
        // Without this event the slave would be held once the master goes back behind the start of
        // the curve. Leading to state 1 itself, it lets the curve go on periodically in both
        // directions.
        c.state.events = {{on::backwards, 1}};
        bench.state(1, c.state);
        bench.start(1);
        int64_t master = 0;
        for (int32_t speed : {777777773, -777777781}) {
            const auto cycles = static_cast<int>(periods * c.master_period / std::abs(speed));
            run_automat(bench, speed, cycles);
            // The true way of the master, without any wrap. The expected slave comes from this
            // sum, so an error that adds up with the periods would show.
            master += int64_t{speed} * cycles;
            // The remainder has to be positive for a negative master as well: -3 in a period of 10
            // gives 7, and the period before is counted as a whole.
            const int64_t rest = (master % c.master_period + c.master_period) % c.master_period;
            const double within = c.within(static_cast<double>(rest) / static_cast<double>(c.master_period));
            // Whole periods are multiplied as integers and only the last part is a double, so the
            // expected value stays exact over long distances.
            const int64_t units =
                (master - rest) / c.master_period * c.slave_period + static_cast<int64_t>(within);
            // The cast wraps the units as a position does. Both it and fmod cut towards zero, so
            // units and fraction fit together below zero too: -2.25 becomes -2 and -0.25.
            const axis_position expected{static_cast<int32_t>(units),
                                         static_cast<float>(std::fmod(within, 1))};
            EXPECT_NEAR(distance(expected, bench.automat().set_position), 0, 1e-4) << speed;
        }
        EXPECT_EQ(bench.actual_state(), 1);
    }
}

TEST(AutomatEndurance, CompensationsOverLongDistancesDoNotDrift)
{
    AutomatBench bench;
    bench.set(AUT(master_max_speed), 1e10);
    // In mode 31 the two compensation distances span the gear and its compensation together, so a
    // full period is 400000003 of the master and 200000001 of the slave.
    bench.state(1, {gear, 100000001, 33333335, 31, 400000003, 200000001});
    bench.start(1);
    // 400000003 / 7 is 57142857 with a remainder of 4. After 7000 steps 4000 units are missing
    // from 1000 periods, and the single step below adds them.
    run_automat(bench, 400000003 / 7, 7 * 1000);
    run_automat(bench, 400000003 % 7 * 1000, 1);
    // Compared without a tolerance: at the end of a period there is no fraction, and 200000001000
    // wraps to -1863461912.
    EXPECT_EQ(bench.automat().set_position, (axis_position{static_cast<int32_t>(1000LL * 200000001), 0}));
}

TEST(AutomatEndurance, ACamMayBeLongerThanPositionsCanTell)
{
    AutomatBench bench;
    bench.load(1, straight_cam(500));
    // The cam is 1000 * 2000000000 units long, far more than 32 bits hold, and rises by 500 * 4 =
    // 2000. The master covers one and a half periods, and each of its steps of 1000000000 moves
    // the slave by one unit.
    bench.state(1, {1, 2000000000, 4});
    bench.start(1);
    run_automat(bench, 1000000000, 3001);
    EXPECT_NEAR(as_double(bench.automat().set_position), 3001, 1e-4);
    EXPECT_EQ(bench.automat().transition_count, 1U);
}

// Random numbers that a seed repeats on any platform. The standard fixes the sequence of mt19937
// but not the results of its distributions, so the ranges are made by hand. Adding or moving a
// call changes the rest of the program that belongs to a seed.
class Dice
{
public:
    explicit Dice(uint32_t seed) : random_(seed) {}
    int32_t between(int32_t low, int32_t high)
    {
        // Both ends are included; low must not be above high.
        return low + static_cast<int32_t>(random_() % static_cast<uint32_t>(high - low + 1));
    }
    bool one_in(int32_t count) { return between(1, count) == 1; }
    uint32_t any() { return random_(); }
    // A value that is listed twice is twice as likely.
    template <class T>
    T among(std::initializer_list<T> values)
    {
        return values.begin()[between(0, static_cast<int32_t>(values.size()) - 1)];
    }

private:
    std::mt19937 random_;
};

/// Writes as a function block does: without a request, and without a cycle.
void put(AutomatBench& bench, uint16_t par_id, uint32_t value)
{
    // The parameter's function is called at once and its answer is dropped, so a refused value
    // goes unnoticed. The number must belong to a parameter that has a function.
    const parid_frame frame{.par_id = par_id, .value = {value}};
    find_parameter(par_id)->function(bench.drive.axis(), &frame);
}
void put(AutomatBench& bench, AutomatParameter parameter, int32_t value)
{
    // The cast keeps the bits, so negative values arrive as they are.
    put(bench, bench.number(parameter), static_cast<uint32_t>(value));
}

/// Five events of any kind. A pair of signals takes three places.
void write_events(AutomatBench& bench, Dice& dice, int first_next, bool may_end)
{
    // The place has to be selected before the other writes. The next state lies between first_next
    // and 3, which lets a caller keep state 0 out of reach.
    const auto put_event = [&](int place, int type, bool waits) {
        put(bench, AUT(event_index), place);
        put(bench, AUT(event_type), type);
        put(bench, AUT(event_attribute), waits ? at_end : 0);
        put(bench, AUT(next_state), dice.between(first_next, 3));
    };
    for (int place = 0; place < 5; place++) {
        const int type = dice.among({on::start_position, on::state_end, on::signal1, on::signal2,
                                     on::trigger1_rising, on::trigger2_rising, on::both_next});
        // A pair needs two more places, so it can begin at place 2 at the latest and then fills 2,
        // 3 and 4. The index moves on inside the branch, so that the loop does not overwrite the
        // partners.
        if (type == on::both_next && place < 3) {
            put_event(place, type, false);
            // One of the first two signals, while the partner can only be the third: the pair does
            // not wait twice for the same one.
            put_event(++place, on::signal1 + dice.between(0, 1), true);
            // An old start position must not count, so it has to begin its state anew.
            const int second = dice.among({on::signal3, on::trigger1_rising, on::start_position});
            put_event(++place, second, second != on::start_position);
        } else if (type != on::both_next && (may_end || type != on::state_end)) {
            // A both_next too late for its partners, and a state_end where none is allowed, leave
            // the place as it was.
            put_event(place, type, may_end && type != on::start_position && dice.one_in(3));
        }
    }
}

/// Signals, edges and a new speed now and then.
void play_along(AutomatBench& bench, Dice& dice)
{
    if (dice.one_in(30))
        put(bench, AUT(set_signal), dice.between(1, 7));
    if (dice.one_in(30))
        bench.edge(dice.between(1, 2), static_cast<uint32_t>(dice.between(0, 1000)));
    if (dice.one_in(60))
        bench.master_speed = dice.between(-20, 20);
}

/// No slope of these programs' cams is above 2, and no compensation is steep.
void write_sound_program(AutomatBench& bench, Dice& dice)
{
    // Relative to the present master, so bench.master has to be set before this is called.
    put(bench, AUT(master_start_position), bench.master + dice.between(-500, 500));
    put(bench, AUT(master_start_interval), dice.between(1, 900));
    put(bench, AUT(trigger1_delay_time), dice.between(-1000, 0));
    for (int state = 0; state < 4; state++) {
        put(bench, AUT(reset_parameter), state);
        put(bench, AUT(state_index), state);
        write_events(bench, dice, 0, state != 0);
        // State 0 gets events only; it is where the automat waits.
        if (state == 0)
            continue;
        // Both kinds of curve get periods of 512 to 1024: the cam is 128 long and has factors from
        // 4 to 8. The slave factor is at most twice the smallest master factor, which bounds the
        // slope at 2, as the cam itself is nowhere steeper than 1.
        const bool curved = dice.one_in(2);
        const int32_t scale = curved ? 4 : 512;
        put(bench, AUT(state_cam_index), curved ? 1 : gear);
        put(bench, AUT(master_factor), dice.between(scale, 2 * scale));
        put(bench, AUT(slave_factor), dice.between(-2 * scale, 2 * scale));
        put(bench, AUT(relative_entry_distance), dice.one_in(3) ? dice.between(0, 200) : 0);
        put(bench, AUT(compensation_mode), dice.among({0, 0, 30, 31, 35, 36, 37, 39}));
        put(bench, AUT(master_compensation), dice.between(2000, 3000));
        put(bench, AUT(slave_compensation), dice.between(-1000, 1000));
        put(bench, AUT(min_master_compensation), 0);
    }
}

TEST(AutomatEndurance, ASlaveDoesNotJumpAtAnyChangeOfState)
{
    constexpr double steepest = 10; // a change to the opposite slope counts from up to two cycles before
    AutomatBench bench;
    bench.load(1, curved_cam());
    uint32_t transitions = 0;
    for (uint32_t seed = 1; seed <= 100; seed++) {
        Dice dice(seed);
        bench.master_speed = 0;
        // Master and slave both begin just below the largest position, so that many of the
        // programs cross the wrap.
        bench.master = INT32_MAX - dice.between(0, 3000);
        put(bench, parid::vax_start_homing, INT32_MAX - 100U);
        write_sound_program(bench, dice);
        bench.start(dice.between(0, 3));
        for (int cycle = 0; cycle < 400; cycle++) {
            play_along(bench, dice);
            // Taken before the cycle, as is the flag below: a compensation can end within the
            // cycle and still have moved the slave in it.
            const axis_position before = bench.slave_pair();
            const bool was_online = bench.automat().curve.is_online();
            bench.drive.cycle();
            // An online compensation has a speed of its own, which is at most what the master had before.
            const bool online = was_online || bench.automat().curve.is_online();
            // Offline the slave may move by ten times the step of the master, and with a standing
            // master just by the rounding. Online the bound is taken from 20, the highest speed
            // that play_along() gives.
            ASSERT_LE(std::fabs(distance(before, bench.slave_pair())),
                      steepest * (online ? 20 : std::abs(bench.master_speed)) + 1e-3)
                << "seed " << seed << ", cycle " << cycle;
        }
        transitions += bench.automat().transition_count;
        // Ends the movement, so that the next program starts from rest and not from what this one
        // left.
        end_movement_vax1(bench.drive.axis());
    }
    // Keeps the test from passing with programs that hardly ever change their state.
    EXPECT_GT(transitions, 1000U);
}

/// Gears and compensations of any length, for two masters, but all of them one to one.
TEST(AutomatEndurance, ASlaveStaysInStepThroughAllChangesOfState)
{
    AutomatBench bench;
    uint32_t transitions = 0;
    for (uint32_t seed = 1; seed <= 200; seed++) {
        Dice dice(seed);
        bench.master_speed = 0;
        bench.master = INT32_MAX - dice.between(0, 3000);
        put(bench, AUT(master_start_position), bench.master + dice.between(-500, 500));
        put(bench, AUT(master_start_interval), dice.between(50, 900));
        put(bench, AUT(trigger1_delay_time), dice.between(-2000, 0));
        put(bench, AUT(function_mode), dice.among({0, 1, 4, 5}));
        for (int state = 1; state < 4; state++) {
            const int32_t length = dice.between(200, 600);
            put(bench, AUT(reset_parameter), state);
            put(bench, AUT(state_index), state);
            // No event leads to state 0, where the slave would be uncoupled and lose its step.
            write_events(bench, dice, 1, true);
            // Place 4 is taken from the random events: a master that leaves a state backwards goes
            // on in state 1 and does not hold the slave.
            put(bench, AUT(event_index), 4);
            put(bench, AUT(event_type), on::backwards);
            put(bench, AUT(event_attribute), 0);
            put(bench, AUT(next_state), 1);
            put(bench, AUT(state_cam_index), gear);
            put(bench, AUT(master_factor), length);
            put(bench, AUT(slave_factor), length);
            put(bench, AUT(relative_entry_distance), dice.one_in(3) ? dice.between(100, 150) : 0);
            if (state > 1) {
                put(bench, AUT(compensation_mode), dice.among({0, 30, 35}));
                // Equal distances for both, so a compensation is one to one like the gears.
                put(bench, AUT(master_compensation), length);
                put(bench, AUT(slave_compensation), length);
                // The number 0 stands for the common master. The second one is somewhere else but
                // moves by the same steps, so a change between them must not be seen at the slave.
                put(bench, AUT(parid_master), dice.among({uint16_t{0}, bench.second_parid}));
            }
        }
        bench.second = 12345;
        bench.second_speed = 0;
        bench.start(dice.between(1, 3));
        // Taken after the start while the masters stand. Since everything is one to one, this
        // distance has to last for the whole program.
        const int32_t ahead = bench.slave_pair().units - bench.master;
        for (int cycle = 0; cycle < 400; cycle++) {
            play_along(bench, dice);
            // Has to follow play_along(), which may have just changed the speed of the first
            // master.
            bench.second_speed = bench.master_speed;
            bench.drive.cycle();
            ASSERT_NEAR(distance({bench.master + ahead, 0}, bench.slave_pair()), 0, 1e-6)
                << "seed " << seed << ", cycle " << cycle;
        }
        transitions += bench.automat().transition_count;
        end_movement_vax1(bench.drive.axis());
    }
    EXPECT_GT(transitions, 2000U);
}

TEST(AutomatEndurance, AHeldSlaveDoesNotJumpWhenItsCompensationIsLeftBackwards)
{
    AutomatBench bench;
    // State 1 has no event for backwards, so the slave is held at 0 while the master goes to -300.
    // The signal takes one more cycle: state 2 begins at -310 with the slave still at 0. The next
    // step leaves it backwards, and in state 3 the slave follows by those 10 units alone, without
    // making up for the way it was held.
    bench.state(1, {gear, 1000, 1000, 0, 1, 0, {{on::signal1, 2}}});
    bench.state(2, {gear, 1000, 1000, 30, 500, 500, {{on::backwards, 3}}});
    bench.state(3, {gear, 1000, 1000});
    bench.start(1);
    bench.master_speed = -10;
    EXPECT_EQ(bench.run_to(-300), 0);
    bench.signal(1);
    EXPECT_EQ(bench.slave(), 0);
    EXPECT_EQ(bench.run_to(-320), -10);
    EXPECT_EQ(bench.actual_state(), 3);
}

/// Returns a value that has a good chance of being accepted, or one that often breaks something.
uint32_t wild_value(Dice& dice, uint16_t par_id, AutomatBench& bench)
{
    // The parameters with a meaning of their own are asked for before the types. Further down, a
    // u16 is taken for a source, which would be wrong for a command or the index of a cam.
    const auto is = [&](AutomatParameter parameter) { return bench.number(parameter) == par_id; };
    // One value in eight ignores the type: the ends of the integer ranges, and 0x7FC00000, which
    // is not a number when read as a float.
    if (dice.one_in(8))
        return dice.among(
            {0U, 1U, 255U, 0xFFFFU, 0x7FFFFFFEU, 0x80000000U, 0xFFFFFFFFU, 0x7FC00000U, dice.any()});
    // The parameter gets the bits of the float, not its value turned into an integer.
    if (find_parameter(par_id)->type() == parid_type::f32)
        return std::bit_cast<uint32_t>(dice.among({0.0F, 1.2e-7F, 0.01F, 5.0F, 1e4F, -1e4F, 2e12F, 3e38F}));
    if (is(AUT(command)))
        return dice.among({ncSTART, ncSTART, ncSTOP, uint16_t{273}});
    if (is(AUT(compensation_mode)))
        return dice.between(30, 41);
    if (is(AUT(event_type)))
        return dice.among({10, 11, 12, 12, 13, 15, 16, 20, 22, 41, 91, 92});
    if (is(AUT(state_cam_index)))
        return dice.among({1, 2, gear, no_cam});
    if (find_parameter(par_id)->type() == parid_type::u16) // a source, among them the automat's own outputs
        return dice.among({bench.master_parid, bench.second_parid, parid::function_block_user_r4_variable1,
                           parid::vax_position, parid::automat_set_position,
                           parid::vax_automat_relative_distance, parid::automat_cam_offset_master,
                           uint16_t{0}});
    // Small numbers for a u8, so that indices often hit a state or an event that the program uses.
    // Negative values of the wider types become their bit pattern.
    return find_parameter(par_id)->type() == parid_type::u8 ? dice.between(0, 2) : dice.between(-300, 1000);
}

TEST(AutomatEndurance, RandomProgramsDoNoHarm)
{
    for (const auto owner : {AutomatBench::virtual_axis, AutomatBench::real_axis}) {
        AutomatBench bench(owner);
        std::vector<uint16_t> parameters;
        const std::span rows = cam_automat_parameters(); // the numbers of axis and virtual axis take turns
        for (size_t k = owner == AutomatBench::virtual_axis; k < rows.size(); k += 2)
            if (rows[k].function != nullptr)
                parameters.push_back(rows[k].par_id);
        // Ends of travel are ignored and the deceleration is huge, so that a wild program runs on
        // and the axis can still be stopped soon.
        bench.drive.write(parid::limit_ignore_sw_ends, 1);
        bench.drive.write(parid::max_deceleration_positive, 1e30);
        bench.drive.write(parid::max_deceleration_negative, 1e30);
        bench.load(1, curved_cam());
        uint32_t transitions = 0;
        for (uint32_t seed = 1; seed <= 1500; seed++) {
            Dice dice(seed);
            const auto write_wildly = [&](uint16_t par_id) {
                put(bench, par_id, wild_value(dice, par_id, bench));
            };
            const auto write_any = [&] { write_wildly(parameters[dice.any() % parameters.size()]); };
            if (!(bench.drive.status() & drive_status::CONTROLLER_ON)) // it has lost its lag
                bench.drive.switch_on();
            // Clears what the program before has left. The bench shows the record as const, though
            // the object itself is not. The common master is chosen anew right after it.
            reset_automat(bench.drive.axis(), const_cast<camaut_rec&>(bench.automat()));
            put(bench, AUT(master), bench.master_parid);
            for (int state = 0; state < 3; state++) {
                put(bench, AUT(state_index), state);
                // These parameters decide whether a program runs at all, so each state gets them
                // for certain. The six further writes may hit anything, also the index of the
                // state.
                for (const auto parameter :
                     {AUT(state_cam_index), AUT(compensation_mode), AUT(master_factor), AUT(slave_factor),
                      AUT(master_compensation), AUT(slave_compensation), AUT(event_type), AUT(next_state),
                      AUT(start_state)})
                    write_wildly(bench.number(parameter));
                for (int k = 0; k < 6; k++)
                    write_any();
            }
            put(bench, AUT(command), ncSTART);
            bench.master_speed = dice.among({0, 1, 100, 300, -100, INT32_MAX});
            bench.second_speed = dice.between(-1, 1);
            for (int cycle = 0; cycle < 12; cycle++) {
                write_any();
                if (dice.one_in(20))
                    write_wildly(
                        dice.among({parid::function_block_user_r4_variable1, bench.number(AUT(command))}));
                // Replaces cam 2 while the automat may be running it. Its coefficients are near
                // the limit of a float, so the sum overflows already for small x.
                if (dice.one_in(20))
                    bench.download(
                        2, TestCam{{1000, 0, 2},
                                   {{.a = {0, 3e38F, 0, 0, 0, 0, -3e38F}, .x_end = 999}, {.x_end = 1000}}}
                               .bytes());
                bench.drive.cycle();
                // Also fails for a fraction that is not a number, as no comparison holds for it.
                ASSERT_LE(std::fabs(bench.automat().set_position.fraction), 1) << "seed " << seed;
                ASSERT_LE(std::fabs(bench.slave_pair().fraction), 1) << "seed " << seed;
            }
            transitions += bench.automat().transition_count;
            // Stops both kinds of owner, since the loop serves either one, and waits until the
            // movement has ended, for at most 100 cycles.
            end_movement_vax1(bench.drive.axis());
            put(bench, parid::automat_command, ncSTOP);
            for (int k = 0; k < 100 && bench.moves(); k++)
                bench.drive.cycle();
        }
        EXPECT_GT(transitions, 500U) << "too few of the programs have run";
    }
}

TEST(AutomatEndurance, IsTheSameToTheBitOnEveryTarget)
{
    AutomatBench bench;
    // At 1000 the terms are 3330 - 4995 + 1998 = 333, the rise given in the head.
    bench.load(1, {{1000, 333, 1}, {{.a = {0, 0, 0, 3.33e-6F, -4.995e-9F, 1.998e-12F}, .x_end = 1000}}});
    // The four states follow each other in a ring and have the modes 0, 31, 36 and 39, so the sum
    // covers several kinds of curve.
    bench.state(1, {gear, 997, 1231, 0, 1, 0, {{on::state_end, 2}}});
    bench.state(2, {1, 3, 7, 31, 4567, 3210, {{on::state_end, 3}}});
    // Reaches state 2, the one edited last, so these extra writes have to stay behind the state
    // they belong to.
    bench.set(AUT(compensation_max_acceleration1), 123456.7);
    bench.state(3, {gear, 1013, -377, 36, 1, 0, {{on::state_end, 4}}});
    bench.set(AUT(compensation_jolt_time), 0.0123);
    bench.state(4, {gear, 701, 1999, 39, 1, 0, {{on::state_end, 1}}});
    bench.set(AUT(compensation_max_acceleration1), 654321);
    bench.set(AUT(compensation_jolt_time), 0.0077);
    bench.start(1);
    bench.master_speed = 7;
    uint32_t sum = 2166136261U;
    for (int cycle = 0; cycle < 3000; cycle++) {
        bench.drive.cycle();
        // Units and fraction enter as raw bits, and the sum depends on their order. A fraction
        // that differs in its last bit in a single cycle changes the result, so even a mere
        // reordering of the arithmetic in the automat would show here.
        for (uint32_t word : std::bit_cast<std::array<uint32_t, 2>>(bench.slave_pair()))
            sum = (sum ^ word) * 16777619U;
    }
    EXPECT_EQ(bench.automat().transition_count, 9U);
    EXPECT_EQ(sum, 476187145U);
}

} // namespace
