// Updates of MC_KQ_CamTransition at every moment around the changes of state of its automat, with a master that runs on.

#include "cam_machine.h"

#include "cam_transition.h"

#include <random>

namespace cam_couplings::transition_timing
{

constexpr int interval = 200; // and as many cycles
constexpr int slave_interval = 100;
constexpr int lead_in_way = 10;
constexpr uint8_t short_line = 3; ///< 10 for master and slave

/// In every pass the slave keeps the pace of the master, for as long as `length`.
struct Pass
{
    uint8_t cam;
    float factor;
    int length;
};
// The length is the master period of the cam times its factor, as 10 * 3 = 30 for the last entry.
// Both factors are set alike, so the slave goes one unit per unit of the master whichever pass
// runs.
constexpr Pass passes[] = {{cam_table_id::line, 40, 40}, {cam_table_id::line, 60, 60}, {short_line, 3, 30}};
constexpr int shortest_pass = 30;

struct Knife : CamMachine<MC_KQ_CamTransition_typ>
{
    explicit Knife(int task_class = 1)
        : CamMachine({.LeadInMasterDistance = 40,
                      .LeadInSlaveDistance = lead_in_way,
                      .LeadOutMasterDistance = 60,
                      .LeadOutSlaveDistance = 20,
                      .LeadOutMasterPosition = 1000,
                      .MasterInterval = interval,
                      .SlaveInterval = slave_interval,
                      .MasterStartPosition = interval,
                      .CouplingOptions = coupling_option::all},
                     {.slave_axis = {.acceleration_limit = 1e6F}}, task_class),
          task_class(task_class)
    {
        EXPECT_EQ(download_cam(plc, *slave.axis, short_line, line_cam(10, 10)), 0);
        choose(passes[0]);
        block.Enable = true;
        EXPECT_TRUE(until([&] { return block.Active; })) << block.ErrorID;
        run_at(master, 1000);
        plc.program(1, [this] { watch_passes(); });
    }

    void choose(const Pass& pass)
    {
        block.CamTableID = pass.cam;
        block.MasterFactor = block.SlaveFactor = pass.factor;
    }

    /// Sets an input for one call of the block.
    void give(bool& input)
    {
        input = true;
        plc.cycles(1, task_class);
        input = false;
    }

    void change_to(const Pass& pass)
    {
        choose(pass);
        give(block.UpdateParameters);
    }

    int place() const { return master.position() % interval; }

    /// Runs until the master is at this place of an interval, which may be negative.
    void run_to(int wanted)
    {
        // One cycle runs before the first comparison, so asking for the place just reached waits a
        // whole interval. The place -15 becomes (-15 + 200) % 200 = 185.
        do
            plc.cycles(1);
        while (place() != (wanted + interval) % interval);
    }

    /// Returns at the place 100 of the interval before the first pass.
    void ask_to_enter()
    {
        run_to(30);
        give(block.EnterCam);
        run_to(100);
        // With the master at 500, place 100 of interval 2, the first pass is due in interval 3, at
        // 600. The slave still has its lead-in ahead, so that way is added to where it stands now.
        first_interval = master.position() / interval + 1;
        first_position = slave.position() + lead_in_way;
    }

    void leave()
    {
        run_to(100);
        give(block.LeaveCam);
        run_to(100);
        // No interval is that late, so the watch pauses until the next entry. This comes a full
        // interval after the command, so the beginning of the interval that follows the command is
        // still checked.
        first_interval = INT32_MAX;
        run_to(190);
    }

    /// Returns for how many cycles `InCam` shows the next pass; it is a few cycles late.
    int next_length()
    {
        run_to(0);
        int length = 0;
        // The minimum bridges the first cycles, in which `InCam` is not yet set; without it the
        // loop could stop at 0.
        while (block.InCam || length < shortest_pass)
            plc.cycles(1), ++length;
        return length;
    }

    void watch_passes()
    {
        const int pass = master.position() / interval - first_interval;
        // Only the first 30 units are common to all passes. There the slave must be at its first
        // position plus 100 per interval plus the place: from 10, at place 5 of the third pass, 10
        // + 200 + 5 = 215.
        if (pass >= 0 && place() < shortest_pass)
            worst_error = std::max(
                worst_error, std::abs(slave.position() - first_position - pass * slave_interval - place()));
    }

    const int task_class;
    int first_interval = INT32_MAX;
    int first_position = 0;
    int worst_error = 0; ///< of the slave, in the first part of any pass
};

// next_length() goes first, since it runs the pass whose errors the other two lines read. The
// accepted lengths are 30 to 38, 40 to 48 and 60 to 68; they do not overlap, so the length tells
// which pass came.
#define ASSERT_IN_STEP(knife, pass)                                                                          \
    ASSERT_NEAR((knife).next_length(), (pass).length + 4, 4);                                                \
    ASSERT_LE((knife).worst_error, 1);                                                                       \
    ASSERT_EQ((knife).block.ErrorID + (knife).slave.first_error(), 0)

TEST(CamTransitionTiming, AnotherCamAtAnyMomentAroundTheEndOfAPass)
{
    Knife knife;
    knife.ask_to_enter();
    knife.run_to(0);
    knife.run_to(100);
    for (int place = -15; place < 45; ++place) {
        SCOPED_TRACE(place);
        // Odd and even places take turns, so every update is a real change. A negative odd place
        // has the remainder -1, hence the comparison with 0 and not with 1.
        const Pass& next = passes[place % 2 != 0 ? 2 : 0];
        knife.run_to(place);
        knife.change_to(next);
        knife.run_to(150);
        knife.run_to(150);
        ASSERT_IN_STEP(knife, next);
        knife.run_to(100);
    }
}

TEST(CamTransitionTiming, ASecondUpdateAtAnyMomentAroundTheEndOfThePassThatBringsTheFirst)
{
    for (const int first : {1, 2}) { // other factors, another cam
        Knife knife;
        knife.ask_to_enter();
        knife.run_to(0);
        for (int place = 10; place < 50; ++place) {
            SCOPED_TRACE(testing::Message() << first << " at " << place);
            knife.run_to(100);
            knife.change_to(passes[first]);
            knife.run_to(place);
            // However far the first update has come, the second has to win. The stops at 150 leave
            // time for both to come through.
            knife.change_to(passes[0]);
            knife.run_to(150);
            knife.run_to(150);
            knife.run_to(150);
            ASSERT_IN_STEP(knife, passes[0]);
        }
    }
}

TEST(CamTransitionTiming, AnUpdateAtAnyMomentAroundTheEntry)
{
    Knife knife;
    for (int place = -85; place < -30; ++place) { // the lead-in begins at -40
        SCOPED_TRACE(place);
        const Pass& next = passes[(place + 86) % 3];
        knife.ask_to_enter();
        knife.run_to(place);
        knife.change_to(next);
        for (int pass = 0; pass < 3; ++pass)
            knife.run_to(100);
        ASSERT_IN_STEP(knife, next);
        knife.leave();
    }
}

TEST(CamTransitionTiming, AThousandUpdatesAtRandomMomentsFromAFastAndFromASlowTask)
{
    for (const int task_class : {1, 3}) {
        SCOPED_TRACE(task_class);
        Knife knife(task_class);
        std::minstd_rand random;
        knife.ask_to_enter();
        for (int round = 0; round < 500; ++round) {
            knife.plc.cycles(10 + static_cast<int>(random() % 150));
            knife.change_to(passes[random() % std::size(passes)]);
            ASSERT_LE(knife.worst_error, 1) << round;
        }
        knife.plc.cycles(10);
        knife.change_to(passes[1]);
        knife.plc.cycles(5 * interval);
        EXPECT_NEAR(knife.next_length(), passes[1].length + 6, 8);
        knife.expect_no_trouble();
    }
}

TEST(CamTransitionTiming, UpdatesAtRandomMomentsWhileItEntersAndLeaves)
{
    Knife knife(2);
    std::minstd_rand random;
    int pause = 0;
    knife.plc.program(2, [&] {
        // `UpdateParameters` is set for one call when the pause has run down to 0, and in that
        // call the next parameters are chosen. A pause of 40 puts the next edge 41 calls later.
        knife.block.UpdateParameters = pause-- == 0;
        if (pause < 0) {
            knife.choose(passes[random() % std::size(passes)]);
            pause = 40 + static_cast<int>(random() % 80);
        }
    });
    for (int round = 0; round < 60; ++round) {
        knife.ask_to_enter();
        // From place 100 before the first pass, 0 and 1 both lead to a leave command in the
        // interval of the first pass, 2 to one in the second and 3 to one in the third.
        for (int pass = round % 4; pass > 0; --pass)
            knife.run_to(50);
        knife.leave();
        ASSERT_LE(knife.worst_error, 1) << round;
    }
    knife.expect_no_trouble();
}

#undef ASSERT_IN_STEP

} // namespace cam_couplings::transition_timing
