// Whole programs of the cam automat, as the motion library writes them, with positions that were worked out by hand.

#include "automat_bench.h"

namespace
{

TEST(AutomatPrograms, GearsInAtAPosition)
{
    AutomatBench bench;
    bench.master = 3;
    bench.drive.write(parid::vax_start_homing, 40);
    bench.set(AUT(master_start_position), 1000);
    bench.set(AUT(master_start_interval), 100000);
    bench.events(0, {{on::start_position, 1}});
    // The compensation takes 500 units of the master and 625 of the slave. That is half of 500 *
    // 2.5, so the slave starts from rest and arrives with the ratio of the gear in state 2.
    bench.state(1, {no_cam, 100, 250, 30, 500, 625, {{on::state_end, 2, at_end}}});
    bench.state(2, {gear, 100, 250, 0, 1, 0, {{on::backwards, 2}}});
    bench.start();
    bench.master_speed = 10;

    const struct
    {
        int32_t master;
        double slave;
        int state;
        bool compensates;
    } points[] = {{993, 40, 0, false},     {1003, 40, 1, true},     {1253, 147.96, 1, true},
                  {1493, 647.5, 1, true},  {1503, 672.5, 1, false}, {1513, 697.5, 2, false},
                  {1993, 1897.5, 2, false}};
    // After the ramp the slave is at 40 + 625 = 665 for master 1500, and then gains 2.5 per unit:
    // 1503 gives 672.5 and 1993 gives 665 + 493 * 2.5 = 1897.5. The new state shows one cycle
    // after its position was passed.
    for (const auto& point : points) {
        SCOPED_TRACE(point.master);
        EXPECT_NEAR(bench.run_to(point.master), point.slave, 0.005);
        EXPECT_EQ(bench.actual_state(), point.state);
        EXPECT_EQ(bench.compensates(), point.compensates);
    }
    bench.master_speed = 0;
    // The offsets are those of the current period: it began at 1900, when the slave was at 665 +
    // 400 * 2.5 = 1665, and the master is 93 units into it.
    EXPECT_EQ(bench.read(AUT(cam_offset_master)).i4(), 1900);
    EXPECT_EQ(bench.read(AUT(cam_offset_slave)).i4(), 1665);
    EXPECT_EQ(bench.read(AUT(relative_distance)).r4(), 93);
    // The integer reading drops the half of 1897.5.
    EXPECT_EQ(bench.read(AUT(position_slave)).i4(), 1897);
    EXPECT_EQ(bench.read(AUT(actual_state_cam_index)).u2(), gear);
    // One change into state 1, one into state 2 at 1500, and four repeats at 1600, 1700, 1800 and
    // 1900.
    EXPECT_EQ(bench.read(AUT(transition_count)).u4(), 6U);
    EXPECT_EQ(bench.read(AUT(status)).u1(), 3);
    EXPECT_EQ(bench.errors(), ReportedErrors{});
}

TEST(AutomatPrograms, CouplesOnSignalAndPositionAndLeavesWithinTheCam)
{
    AutomatBench bench;
    bench.master = 5;
    bench.load(1, straight_cam(500));
    bench.set(AUT(master_start_position), 1000);
    bench.set(AUT(master_start_interval), 1000);
    // Both_next fires only when the two events behind it have come. The signal arrives after 1000
    // has gone by, so the start waits for the next start position, 2000.
    bench.events(
        0, {{on::both_next, 2}, {on::signal1, 0, at_end}, {on::start_position, 0}, {on::signal2, the_end}});
    bench.state(2, {.cam = 1,
                    .events = {{on::both_next, 3},
                               {on::signal2, 3, at_end},
                               {on::backwards, 2},
                               {on::signal3, 3},
                               {on::signal4, the_end}}});
    bench.state(3,
                {no_cam, 1, 0, 30, 200, 100, {{on::signal1, 1, at_end}, {on::state_end, the_end, at_end}}});
    bench.start();
    bench.master_speed = 10;

    bench.run_to(1495);
    bench.signal(1);
    EXPECT_EQ(bench.run_to(1995), 0);
    EXPECT_EQ(bench.run_to(2005), 2.5);
    EXPECT_EQ(bench.run_to(2395), 197.5);
    bench.signal(3);
    // The signal takes a cycle, in which the slave still gains 5 units; state 3 then starts in the
    // middle of the cam.
    EXPECT_EQ(bench.slave(), 202.5);
    EXPECT_EQ(bench.actual_state(), 3);
    EXPECT_TRUE(bench.compensates());
    // The rest of the cam is added to the compensation: it ends 200 master units after the cam's
    // end at 3000, with the slave at 500 + 100 = 600. On this longer way the slave must never turn
    // back.
    while (bench.master < 3205) {
        const double before = bench.slave();
        bench.drive.cycle();
        EXPECT_GE(bench.slave(), before) << bench.master;
    }
    EXPECT_EQ(bench.slave(), 600);
    EXPECT_EQ(bench.run_to(3305), 600);
    EXPECT_EQ(bench.read(AUT(actual_state)).u1(), the_end);
    EXPECT_EQ(bench.read(AUT(status)).u1(), 0);
    EXPECT_FALSE(bench.moves());
}

/// The slave may gain 0.1 units per cycle in each cycle.
void program_online_gear(AutomatBench& bench, std::vector<EventSetup> ends_of_ramp)
{
    bench.state(2, {gear, 100, 195, 0, 1, 0, {{on::signal1, 1}, {on::backwards, 2}}});
    // State 1 is set up last so that it stays selected for the limit below.
    bench.state(1, {no_cam, 100, 195, 39, 1, 0, ends_of_ramp});
    // 100000 units per second squared are the 0.1 units per cycle in each cycle.
    bench.set(AUT(compensation_max_acceleration1), 100000);
    bench.set(AUT(relative_start_distance), -1);
}

TEST(AutomatPrograms, GearsInAtOnceInBothDirections)
{
    const struct
    {
        const char* what;
        int direction;
        std::vector<EventSetup> events;
        int last_state;
    } cases[] = {
        {"forwards", 1, {{on::state_end, 2, at_end}}, 2},
        {"backwards", -1, {{on::state_end, 2, at_end}, {on::backwards, 2}}, 2},
        {"backwards without an event for it", -1, {{on::state_end, 2, at_end}}, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        AutomatBench bench;
        program_online_gear(bench, c.events);
        bench.master_speed = c.direction;
        bench.start(1);
        // The start has already made the first cycle, so the position is checked before the next
        // one is run.
        for (int cycle = 1; cycle <= 300; cycle++, bench.drive.cycle()) {
            // The ramp adds 0.1 + 0.2 + ... up to 1.9, which makes 19 after 19 cycles. From cycle
            // 20 on the slave moves at the full ratio, 1.95 per master unit.
            const double way = cycle < 20 ? 0.05 * cycle * (cycle + 1) : 19 + 1.95 * (cycle - 19);
            ASSERT_NEAR(bench.slave(), c.direction * way, 0.001) << cycle;
        }
        // Without an event for running backwards the automat stays in state 1, yet the slave keeps
        // the ratio it has reached.
        EXPECT_EQ(bench.actual_state(), c.last_state);
    }
}

TEST(AutomatPrograms, RampsToANewRatioFromTheSpeedThatItHas)
{
    for (int direction : {1, -1})
        for (int delay : {0, 1, 2, 3}) { // one of them meets the end of a period
            AutomatBench bench;
            program_online_gear(bench, {{on::state_end, 2, at_end}, {on::backwards, 2}});
            bench.master_speed = 25 * direction;
            bench.start(1);
            bench.drive.cycle(600 + delay);
            // The lock makes the new factors of both states wait for a transition. Without it
            // state 2 could take its new ratio at once, and the ramp would not begin at the old
            // speed.
            bench.set(AUT(parameter_lock), 1);
            for (int state : {1, 2}) {
                bench.set(AUT(state_index), state);
                bench.set(AUT(slave_factor), state == 1 ? 100 : 195);
            }
            bench.set(AUT(parameter_lock), 0);
            double last = bench.slave();
            bench.signal(1);
            // The slave moves 25 * 1.95 = 48.75 in a cycle and has to get down to 25. At 0.1 a
            // cycle that takes more than 237 cycles, so all 200 lie on the ramp.
            for (int cycle = 1; cycle <= 200; cycle++, bench.drive.cycle()) {
                ASSERT_NEAR(bench.slave() - last, direction * (48.75 - 0.1 * cycle), 0.001)
                    << direction << ' ' << delay << ' ' << cycle;
                last = bench.slave();
            }
        }
}

/// The mailbox is served when the master has made its step, as it is for a master on another axis.
TEST(AutomatPrograms, RampsAlsoWhenTheFirstCycleShowsNoStepOfTheMaster)
{
    AutomatBench bench;
    program_online_gear(bench, {{on::state_end, 2, at_end}});
    bench.set(AUT(start_state), 1);
    bench.master_speed = 1;
    bench.drive.mailbox(parid::vax_automat_command, true, {4, 1});
    bench.drive.cycle(10);
    // The ramp must still make ten steps, 0.1 + 0.2 + ... + 1.0 = 5.5, although the first cycle
    // had no master step to judge the speed by.
    EXPECT_NEAR(bench.slave(), 5.5, 0.001);
}

TEST(AutomatPrograms, StartsAtOnceOnlyWithAModeForThat)
{
    AutomatBench bench;
    program_online_gear(bench, {});
    // Only the mode is changed from the working setup of state 1, so the refusal must come from
    // it; the info names that parameter.
    bench.set(AUT(compensation_mode), 30);
    bench.set(AUT(start_state), 1);
    const Answer answer = bench.write(AUT(command), ncSTART);
    EXPECT_EQ(answer.error(), error::automat_start_parameter_out_of_range);
    EXPECT_EQ(answer.info(), parid::automat_compensation_mode);
    EXPECT_EQ(bench.actual_state(), the_end);
    EXPECT_FALSE(bench.moves());
}

TEST(AutomatPrograms, LockedChangesWaitForATransitionOrForTheAction)
{
    for (int lock : {1, 2}) {
        SCOPED_TRACE(lock);
        AutomatBench bench;
        bench.state(2, {gear, 100, 250, 0, 1, 0, {{on::signal2, 2, 0, 1}}});
        bench.start(2);
        bench.master_speed = 10;
        bench.run_to(1020);
        bench.set(AUT(parameter_lock), lock);
        bench.set(AUT(slave_factor), 500);
        bench.set(AUT(parameter_lock), 0);
        EXPECT_EQ(bench.run_to(1090), 2725);
        // With lock 1 the change takes effect at the end of the period, at 1100: 2750 + 10 * 5 =
        // 2800. With lock 2 that transition is passed by and the ratio stays 2.5.
        EXPECT_EQ(bench.run_to(1110), lock == 1 ? 2800 : 2775);
        if (lock == 1)
            continue;
        bench.run_to(1220);
        // This event carries the action that lock 2 waits for. It enters the state anew at 1230,
        // so the periods count from there.
        bench.signal(2);
        EXPECT_EQ(bench.slave(), 3075);
        EXPECT_EQ(bench.run_to(1240), 3125);

        // A held lock lets nothing through, and a second change builds on the first.
        bench.set(AUT(parameter_lock), 1);
        bench.set(AUT(master_factor), 50);
        // The period ends at 1330 and 1430 pass without effect while the lock is held.
        EXPECT_EQ(bench.run_to(1500), 3125 + 5 * 260);
        bench.set(AUT(parameter_lock), 0);
        // Released, the change takes effect at the next period end, 1530, which is 290 after 1240.
        // The ratio is then 500 / 50 = 10, since the earlier 500 is kept.
        EXPECT_EQ(bench.run_to(1600), 3125 + 5 * 290 + 10 * 70);
    }
}

TEST(AutomatPrograms, StartsADwellOnAMasterWithoutPeriod)
{
    AutomatBench bench;
    bench.master = 5;
    bench.set(AUT(master_start_position), 1000);
    // With an interval of 1 every master position from 1000 on is a start position, so only the
    // change of the parameter decides when the dwell begins.
    bench.set(AUT(master_start_interval), 1);
    bench.set(AUT(start_event_mode), 1);
    bench.set(AUT(event_parid1), bench.second_parid);
    bench.events(0, {{on::both_next, 1, 0, 1}, {on::parameter1, 0, at_end}, {on::start_position, 0}});
    bench.state(1, {no_cam, 1, 0, 30, 1000, 500, {{on::state_end, 0, at_end}}});
    bench.start();
    bench.master_speed = 10;
    EXPECT_EQ(bench.run_to(4995), 0);
    bench.second = 1;
    EXPECT_NEAR(bench.run_to(5005), 0.002, 0.0005);
    // The first start position after 4995, although the master steps over it to 5005. The
    // compensation is thus 9 units old at 5005 and ends at 5996.
    EXPECT_EQ(bench.automat().master_offset, 4996);
    EXPECT_NEAR(bench.run_to(5505), 259, 0.005);
    EXPECT_EQ(bench.run_to(6005), 500);
    EXPECT_EQ(bench.run_to(6015), 500);
    EXPECT_EQ(bench.actual_state(), 0);
    // The second master keeps its value of 1, so no new event comes and state 0 does not start
    // again.
    EXPECT_EQ(bench.run_to(9015), 500);
}

TEST(AutomatPrograms, StopsWhenTheMasterRunsAwayFromAShortCam)
{
    for (int speed : {25, -25}) {
        AutomatBench bench;
        // A period is 10 master units and the master makes 25 in a cycle. With one pass in each
        // cycle the automat falls 15 units further behind every time, until it gives up in the
        // fifth cycle.
        bench.state(3, {gear, 10, 1, 0, 1, 0, {{on::backwards, 3}}});
        bench.start(3);
        bench.master_speed = speed;
        bench.drive.cycle(4);
        EXPECT_EQ(bench.actual_state(), 3);
        const double before = bench.slave();
        bench.drive.cycle();
        EXPECT_EQ(bench.actual_state(), the_end);
        // The first step of the ramp: one period in 10 cycles, less what a cycle may take off.
        EXPECT_NEAR(bench.slave() - before, std::copysign(2.5 - 0.5, speed), 0.001);
        // The ramp falls by 0.5 a cycle from 2.5, so it is over long before these cycles are.
        bench.drive.cycle(20);
        EXPECT_FALSE(bench.moves());
        EXPECT_EQ(bench.errors(), (ReportedErrors{{error::too_many_cam_changes, 3}}));
    }
}

} // namespace
