// The events of the cam automat, its further inputs, and how a cam is entered.

#include "automat_bench.h"

namespace
{

TEST(AutomatEvents, AStateIsLeftWhenItsRepetitionsAreCounted)
{
    AutomatBench bench;
    bench.state(1, {gear, 100, 100, 0, 1, 0, {{on::count, 2, at_end}}});
    // Belongs to state 1 and so has to come before state 2 is written.
    bench.set(AUT(initial_repetition_count), 3);
    bench.state(2, {gear, 100, 0, 0, 1, 0, {{on::state_end, 1, at_end}}});
    bench.start(1);
    bench.master_speed = 10;
    // Three periods of 100 bring the slave to 300, then state 2 lets it stand from 300 to 400. The
    // same again from 400 to 800 gives 600.
    EXPECT_EQ(bench.run_to(350), 300);
    EXPECT_EQ(bench.run_to(750), 600);
    // Written while state 2 is running. State 1 is entered again at 800 and now left after one
    // period, at 900, with the slave at 700.
    bench.set(AUT(state_index), 1);
    bench.set(AUT(repetition_count), 1);
    EXPECT_EQ(bench.run_to(950), 700);
}

TEST(AutomatEvents, SignalsStayUntilTheyAreUsedOrReset)
{
    AutomatBench bench;
    // The lowest four bits, one for each of the signals 1 to 4.
    const auto pending = [&] { return bench.read(AUT(event_status_bits)).u4() & 0xF; };
    bench.events(0, {{on::both_next, 1}, {on::signal1, 0, at_end}, {on::signal2, 0, at_end}});
    bench.state(1, {gear, 1000, 0, 0, 1, 0, {{on::signal3, 2}}});
    bench.state(2, {gear, 1000, 0});
    // Signals 1, 3 and 4 are set before the start. Signal 3 is taken back below, signal 1 waits
    // for its partner, and no event asks for signal 4, so it is still pending at the end.
    bench.set(AUT(set_signal), 0b1101);
    bench.start();
    bench.set(AUT(reset_signal), 0b0100);
    EXPECT_EQ(pending(), 0b1001U);
    EXPECT_EQ(bench.actual_state(), 0);
    bench.signal(2);
    EXPECT_EQ(bench.actual_state(), 1);
    // The change has used up signals 1 and 2 together.
    EXPECT_EQ(pending(), 0b1000U);
    bench.signal(3);
    EXPECT_EQ(bench.actual_state(), 2);
    EXPECT_EQ(pending(), 0b1000U);
}

TEST(AutomatEvents, TwoSignalsMayBeOlderThanTheStateThatTheyEnd)
{
    // State 2 is once the start state and once entered from state 1 by signal 3. Both times the
    // signals 1 and 2 were set before it began and have to count. The master stands, so the pair
    // must act without the end of a period.
    for (int start_state : {1, 2}) {
        AutomatBench bench;
        bench.state(1, {gear, 1000, 0, 0, 1, 0, {{on::signal3, 2}}});
        bench.state(2, {gear,
                        1000,
                        0,
                        0,
                        1,
                        0,
                        {{on::both_next, 3}, {on::signal1, 0, at_end}, {on::signal2, 0, at_end}}});
        bench.state(3, {gear, 1000, 0});
        bench.set(AUT(set_signal), 0b0011);
        bench.start(start_state);
        if (start_state == 1)
            bench.signal(3);
        bench.drive.cycle();
        EXPECT_EQ(bench.actual_state(), 3) << "started in state " << start_state;
    }
}

/// Master and slave go one to one all the time.
TEST(AutomatEvents, AnEventFromBeforeTheRunningCurveKeepsTheSlaveInStep)
{
    const struct
    {
        const char* what;
        int event; ///< leads to state 2
        std::function<void(AutomatBench&)> play;
    } cases[] = {
        {"an edge before the end of the period", on::trigger1_rising,
         [](AutomatBench& bench) {
             bench.run_to(1000);
             bench.edge(1, 500);
             bench.drive.cycle();
         }},
        {"a start position before the end of the compensation", on::start_position,
         [](AutomatBench& bench) {
             bench.run_to(100);
             bench.signal(1);
             bench.run_to(620);
         }},
        {"a signal as the master leaves backwards", on::signal2,
         [](AutomatBench& bench) {
             bench.run_to(100);
             bench.signal(1);
             bench.run_to(650);
             bench.master_speed = -15;
             bench.run_to(620);
             bench.signal(2);
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        AutomatBench bench;
        bench.set(AUT(trigger1_delay_time), -2000);
        bench.set(AUT(master_start_position), 612);
        bench.state(3, {gear, 1000, 1000, 0, 1, 0, {{on::signal1, 1}, {on::trigger1_rising, 2}}});
        // Mode 35 puts the compensation in front of the gear.
        bench.state(1, {gear, 1000, 1000, 35, 505, 505, {{c.event, 2}}});
        bench.state(2, {gear, 1000, 1000, 0, 1, 0, {{on::backwards, 2}}});
        bench.start(3);
        bench.master_speed = 10;
        c.play(bench);
        EXPECT_EQ(bench.actual_state(), 2);
        // Some more cycles, as a wrong start of state 2 could show only after the change.
        for (int cycle = 0; cycle < 5; cycle++, bench.drive.cycle())
            EXPECT_EQ(bench.slave(), bench.master);
    }
}

TEST(AutomatEvents, AHeldSlaveWaitsForAMasterThatComesCloser)
{
    AutomatBench bench;
    // 5000 us at 10 units per cycle are 50 units. The edge lies at 100, so the slave is coupled at
    // 150.
    bench.set(AUT(trigger1_delay_time), 5000);
    bench.events(0, {{on::trigger1_rising, 1}});
    // The master is still behind the start of the gear when the state begins, but it is
    // approaching. That must not count as leaving backwards, so the slave waits at 0.
    bench.state(1, {gear, 1000, 1000, 0, 1, 0, {{on::backwards, 1}}});
    bench.start();
    bench.master_speed = 10;
    bench.run_to(100);
    bench.edge(1, 1000);
    EXPECT_EQ(bench.run_to(140), 0);
    EXPECT_EQ(bench.run_to(300), 150);
}

TEST(AutomatEvents, ATriggerCouplesWhereTheMasterWasAtItsEdge)
{
    const struct
    {
        const char* what;
        std::vector<EventSetup> events;
        int32_t delay;
        // In the second cycle the master goes from 1100 to 1200, and the edge 400 us before its
        // end lies at 1160. A delay of -2000 us moves this by 200 to 960, one of 5000 us by 500 to
        // 1660. The first edge lies at 1080, so the middle of both is 1120.
        int32_t coupled_at;
    } cases[] = {
        {"one edge", {{on::trigger2_rising, 1}}, 0, 1160},
        {"a slow sensor", {{on::trigger2_rising, 1}}, -2000, 960},
        {"ahead of the master", {{on::trigger2_rising, 1}}, 5000, 1660},
        {"the middle of two",
         {{on::both_next, 1}, {on::trigger1_rising, 0, at_end}, {on::trigger2_rising, 0, at_end}},
         0,
         1120},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        AutomatBench bench;
        bench.events(0, c.events);
        bench.state(1, {gear, 100000, 100000});
        bench.set(AUT(trigger2_delay_time), c.delay);
        bench.start();
        bench.master_speed = 100;
        bench.run_to(1000);
        bench.edge(1, 200);
        bench.drive.cycle();
        bench.edge(2, 400);
        bench.drive.cycle();
        // For a point ahead of the master the slave still waits at 0.
        EXPECT_EQ(bench.slave(), std::max(1200 - c.coupled_at, 0));
        EXPECT_EQ(bench.run_to(2000), 2000 - c.coupled_at);
    }
}

TEST(AutomatEvents, CompensationsCountFromWhatATriggerHasLatched)
{
    // The edge comes at master 260 and latch value 520; the state ends at 1000 and 2000.
    const struct
    {
        // Mode 32 counts the master from the edge to the middle of the new gear, which is 400
        // long, hence the 200. The slave counts from the middle of the old gear to that of the new
        // one: 1000 + 100. Mode 34 has it the other way round: the master counts between the
        // middles, 500 + 200, and the slave from the latched 520.
        int mode;
        int32_t master_start;
        int32_t slave_start;
    } cases[] = {{32, 260 + 3000 - 200, 2000 + 5000 - 1100}, {34, 1000 + 3000 - 700, 520 + 5000 - 100}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.mode);
        AutomatBench bench;
        bench.set(AUT(slave_latch_parid), bench.second_parid);
        bench.state(1, {gear, 1000, 2000, 0, 1, 0, {{on::trigger1_rising, 2, at_end}}});
        bench.state(2, {gear, 400, 200, c.mode, 3000, 5000});
        bench.start(1);
        bench.master_speed = 100;
        bench.second_speed = 200;
        bench.run_to(200);
        bench.edge(1, 400);
        bench.drive.cycle();
        // The new gear has a slope of 200 / 400. In mode 32 it begins at 3060 and 5900, so the
        // slave is at 6070.
        EXPECT_EQ(bench.run_to(3400), c.slave_start + (3400 - c.master_start) / 2);
        EXPECT_EQ(bench.automat().master_offset, c.master_start);
    }
}

TEST(AutomatEvents, TheGridOfStartPositionsGoesOnAcrossTheWrap)
{
    const struct
    {
        const char* what;
        int event;
        int32_t master_beyond_start;
        int32_t coupled_at;
    } cases[] = {
        {"ahead", on::start_position, -2500, 0},
        {"some intervals later", on::start_position, 2500, 3000},
        {"on a point", on::start_position, 2000, 2000},
        {"second relative position", on::relative_start1 + 1, 2500, 3333},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // The wrap lies 1000 behind the start position, so the master crosses it on its way to
        // start + 5000 or has crossed it before.
        constexpr int32_t start = INT32_MAX - 1000;
        AutomatBench bench;
        // A master still ahead of the start position is not coupled at a point before it: from
        // -2500 it takes 0, not -2000. Beyond it the next point counts, and one that is met
        // exactly counts itself.
        bench.master = start + c.master_beyond_start;
        bench.set(AUT(master_start_position), start);
        bench.set(AUT(master_start_interval), 1000);
        // The first write fills the first relative position; the index then selects the second.
        // With 333 and the interval of 1000, the next point after 2500 is 3333.
        bench.set(AUT(master_interval_start), 111);
        bench.set(AUT(master_interval_start_index), 2);
        bench.set(AUT(master_interval_start), 333);
        bench.events(0, {{c.event, 1}});
        bench.state(1, {gear, 1000, 1000});
        bench.start();
        bench.master_speed = 50;
        bench.drive.cycle((5000 - c.master_beyond_start) / 50);
        EXPECT_EQ(bench.slave(), 5000 - c.coupled_at);
    }
}

TEST(AutomatEvents, AMasterBehindTheStartOfTheCamHoldsTheSlave)
{
    for (int function_mode : {0, 1}) {
        AutomatBench bench;
        // In mode 4 the slave is held at 0 behind the start; in mode 5 it goes along to -1000,
        // twice the way of the master.
        bench.set(AUT(function_mode), function_mode + 4);
        bench.state(1, {gear, 1000, 2000, 0, 1, 0, {{on::signal1, 2}}});
        bench.state(2, {gear, 1000, 3000});
        bench.start(1);
        bench.master_speed = -10;
        const double behind = bench.run_to(-500);
        EXPECT_EQ(behind, function_mode * -1000);
        bench.master_speed = 0;
        // The new state begins at -500, where the master stands. The slave keeps its place and
        // then moves by 3 * 100 on the way to -400, without first regaining the start of the old
        // gear.
        bench.signal(1);
        EXPECT_EQ(bench.slave(), behind);
        bench.master_speed = 10;
        EXPECT_EQ(bench.run_to(-400), behind + 300);
    }
}

TEST(AutomatEvents, ACamIsEnteredWhereTheProgramSays)
{
    const struct
    {
        const char* what;
        int start_state;
        int32_t start_distance;
        int32_t lead_in;
        int32_t speed;
        // In units of the cam, so the distances are divided by the master factor 10: 300 enters at
        // 30 and 700 at 70. Without a lead-in, a master going backwards enters at the end, 128.
        double entry;
    } cases[] = {
        {"start distance", 1, 300, 0, 10, 30},
        {"lead-in", 0, 0, 700, 10, 70},
        {"backwards", 0, 0, 0, -10, 128},
        {"backwards with a lead-in", 0, 0, 700, -10, 70},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        AutomatBench bench;
        bench.load(1, curved_cam());
        bench.events(0, {{on::signal1, 1}});
        bench.state(1, {1, 10, 3});
        bench.set(AUT(relative_entry_distance), c.lead_in);
        bench.set(AUT(relative_start_distance), c.start_distance);
        bench.start(c.start_state);
        bench.master_speed = c.speed;
        if (c.start_state == 0)
            bench.signal(1);
        EXPECT_EQ(bench.slave(), 0);
        bench.drive.cycle(40);
        // 40 cycles are 4 * speed units of the cam. From 30 to 70 it rises by 53.859375 -
        // 18.515625, which the slave factor 3 turns into 106.03125.
        EXPECT_NEAR(bench.slave(), 3 * (curved_cam_at(c.entry + 4 * c.speed) - curved_cam_at(c.entry)), 1e-4);
    }
}

TEST(AutomatEvents, AStateWithAMasterOfItsOwnTakesOverTheOvershoot)
{
    AutomatBench bench;
    bench.second = 50000;
    // The period of 105 ends in the middle of a step of 10. The second half of this cycle belongs
    // to the second master and is 20 of its 40 units, which are 5 of the slave. It therefore gets
    // to 110 without a gap.
    bench.state(1, {gear, 105, 105, 0, 1, 0, {{on::state_end, 2, at_end}}});
    bench.state(2, {gear, 4000, 1000});
    bench.set(AUT(parid_master), bench.second_parid);
    bench.start(1);
    bench.master_speed = 10;
    bench.second_speed = 40;
    for (int32_t master = 10; master < 300; master += 10)
        EXPECT_EQ(bench.run_to(master), master);
    // The slave now stands at 290 while the common master goes on, which shows that it follows the
    // second one.
    bench.second_speed = 0;
    EXPECT_EQ(bench.run_to(400), 290);
}

TEST(AutomatEvents, AStateWithAMasterOfItsOwnNeedsNoCommonOne)
{
    AutomatBench bench;
    bench.set(AUT(master), 0);
    bench.state(1, {gear, 1000, 1000});
    bench.set(AUT(parid_master), bench.second_parid);
    bench.start(1);
    bench.second_speed = 10;
    bench.drive.cycle(20);
    EXPECT_EQ(bench.slave(), 200);
}

TEST(AutomatEvents, SourcesAreChangedWithoutAJump)
{
    AutomatBench bench;
    const auto shift = [&](double value) {
        bench.drive.write(parid::function_block_user_r4_variable1, value);
    };
    // The sources are far from 0 when they are chosen, and choosing them must not move the slave.
    // What counts is how they change from then on.
    bench.second = -70000;
    shift(1000.5);
    bench.state(1, {gear, 1000, 2000});
    bench.start(1);
    bench.set(AUT(master), bench.second_parid);
    bench.set(AUT(additive_master), parid::function_block_user_r4_variable1);
    bench.set(AUT(additive_slave), parid::function_block_user_r4_variable1);
    EXPECT_EQ(bench.slave(), 0);
    bench.second += 100;
    shift(1010.75);
    // The master changes by 100 + 10.25, which the gear doubles to 220.5, and the additive slave
    // puts another 10.25 on top.
    EXPECT_EQ(bench.slave(), 200 + 3 * 10.25);
    // Without the additive slave: 220.5 less the 1000.5 that its source had when it was chosen.
    EXPECT_EQ(bench.read(AUT(position_slave)).i4(), 220 - 1000);
    // A source that is not a number leaves the slave where it was.
    shift(std::nan(""));
    EXPECT_EQ(bench.slave(), 230.75);
}

TEST(AutomatEvents, AParameterScalesTheSlaveFactor)
{
    AutomatBench bench;
    bench.drive.write(parid::function_block_user_r4_variable1, 0.25);
    bench.set(AUT(parid_slave_factor), parid::function_block_user_r4_variable1);
    bench.state(1, {gear, 100, 101});
    bench.start(1);
    bench.master_speed = 10;
    // A period of 100 moves the slave by 101 * 0.25 = 25.25, and ten of them by 252.5.
    EXPECT_EQ(bench.run_to(1000), 252.5);
    bench.drive.write(parid::function_block_user_r4_variable1, 0.5);
    // The master stood between two periods when the factor was written, so both periods up to 1200
    // have the new one: 2 * 50.5.
    EXPECT_EQ(bench.run_to(1200), 252.5 + 101);
}

} // namespace
