// The lists of MC_GearIn, and the ways in which the frame of the couplings ends when a list fails.

#include "../coupling_test.h"

#include "gear/gear_factors.h"
#include "gears.h"

#include "error_numbers.h"
#include "parameter_ids.h"

using namespace motion_library;

namespace
{

// Couples with a ratio of 3 to 2 and then compares the lists and end states that follow from
// changed inputs or from a drive that refuses. manager.list_end decides how the fake drive
// answers, and it stays as set until a test changes it.
class GearInLists : public CouplingTest
{
protected:
    void couple()
    {
        // Set before the start, so that the block finds the automat in state 2, the last of the
        // three states in its program.
        manager.parameters[parid::automat_actual_state] = 2;
        gear.Execute = true;
        ASSERT_TRUE(call_until(
            MC_GearIn, gear, [&] { return gear.InGear; }, 100))
            << gear.ErrorID;
    }
    // One call with Execute low is needed so that the block sees a rising edge; changed inputs are
    // taken over with that edge.
    void new_edge()
    {
        gear.Execute = false;
        call(MC_GearIn, gear, 1);
        gear.Execute = true;
        call(MC_GearIn, gear);
    }

    MC_GearIn_typ gear{.Master = &vax,
                       .Slave = &axis,
                       .RatioNumerator = 3,
                       .RatioDenominator = 2,
                       .Acceleration = 5000,
                       .MasterMaxVelocity = 50'000};
};

// The master factor is the smallest multiple of the denominator that covers the master's way in
// two cycles. For "negative" this is 1e6 * 0.0004 * 2 = 800, so 267 * 3 = 801, and the slave gets
// 267 * -2 = -534. For "single precision" the product in float lies just above 100, so 102 is
// taken. With "slave factor too large" the master's 2'120'000'000 still fits int32_t and is
// already written when twice that number is refused.
TEST_F(GearInLists, TheFactorsKeepTheRatioAndOutlastTwoCycles)
{
    constexpr int32_t untouched = -7;
    const struct
    {
        const char* name;
        float speed, cycle;
        int32_t denominator, numerator;
        uint16_t error;
        int32_t master, slave;
    } rows[] = {
        {"negative", 1e6F, 0.0004F, 3, -2, 0, 801, -534},
        {"slow master", 1000, 0.0004F, 3, 7, 0, 3, 7},
        {"single precision", 50'000, 0.001F, 2, 3, 0, 102, 153},
        {"too fast", 1e12F, 0.002F, 1, 1, error::master_velocity_invalid, untouched, untouched},
        {"slave factor too large", 5.3e11F, 0.002F, 1, 2, error::master_velocity_invalid, 2'120'000'000,
         untouched},
        {"no number", NAN, 0.002F, 1, 2, error::master_velocity_invalid, untouched, untouched},
    };
    for (const auto& row : rows) {
        object.mcNode->cycleTime = row.cycle;
        // Starts from a value that no row yields, so an output that was not written can be told
        // from a result.
        int32_t master = untouched, slave = untouched;
        EXPECT_EQ(CalculateGearFactors(&axis, row.speed, row.denominator, row.numerator, master, slave),
                  row.error)
            << row.name;
        EXPECT_EQ(std::pair(master, slave), std::pair(row.master, row.slave)) << row.name;
    }
}

TEST_F(GearInLists, TheProgramTheHaltAndTheSameStartAgain)
{
    object.mcNode->cycleTime = 0.001F;
    // A speed of 50'000 at 0.001 s and the ratio 3 to 2 give the factors 102 and 153, as in the
    // table above. They stand in state 1 as well as in state 2. The list ends with {502, 260},
    // after the whole program has been entered.
    couple();
    // clang-format off
    EXPECT_EQ(last_list(), (Entries{
        {194, 255}, {194, 0}, {194, 1}, {194, 2}, {920, 2}, {527, 0}, {503, 412}, {506, real(50'000)},
        {549, -1}, {495, 1}, {513, 92}, {515, 2}, {508, 1}, {513, 12}, {515, 1},
        {507, 1}, {509, 65534}, {519, 102}, {520, 153}, {510, 39}, {639, real(0.01F)}, {766, real(5000)}, {523, 0},
        {508, 0}, {513, 12}, {514, 12}, {515, 2}, {508, 1}, {513, 13}, {515, 2},
        {507, 2}, {509, 65535}, {519, 102}, {520, 153}, {508, 0}, {513, 91}, {528, 1}, {515, 1},
        {508, 1}, {513, 13}, {515, 2}, {508, 2}, {513, 92}, {528, 1}, {515, 2},
        {518, 15}, {502, 260}}));
    // clang-format on
    const SentList start = manager.lists.back();
    // Mode 255 belongs to this start; the halt below is sent with 254.
    EXPECT_EQ(std::tuple(start.mode, start.flag, start.action), std::tuple(255, 0x4000, 2560));
    EXPECT_EQ(object.axisState, state_gear_coupling);

    // The change of the input alone ends the coupling, although the program already names 412 as
    // the value of 503.
    gear.MasterParID = 412;
    call(MC_GearIn, gear);
    EXPECT_EQ(last_list(), (Entries{{518, 15}, {1009, real(100'000)}}));
    EXPECT_EQ(manager.lists.back().mode, 254);
    EXPECT_TRUE(gear.Busy && !gear.InGear) << "until the slave stands";
    // The error is held back until the movement has ended, so that the axis is not reported as
    // standing while it still runs down.
    end_movement();
    call(MC_GearIn, gear, 1);
    EXPECT_EQ(gear.ErrorID, error::master_parid_changed);
    EXPECT_EQ(object.axisState, state_standstill);

    // The input is as it was at the first start, so the shadows still match the program. The new
    // start sends four entries in place of the whole list.
    gear.MasterParID = 0;
    new_edge();
    EXPECT_EQ(last_list(), (Entries{{502, 261}, {527, 0}, {518, 15}, {502, 260}}));
}

TEST_F(GearInLists, ARatioThatNeverCameIntoForceIsSentAgain)
{
    object.mcNode->cycleTime = 0.001F;
    couple();
    // The slave is moving, so the new ratio is changed within the running coupling instead of by a
    // new start.
    axis.status.speed = -100;
    gear.RatioNumerator = 5;
    new_edge();
    // Numerator 5 gives 51 * 5 = 255, while the master factor stays at 102 and is not entered.
    // Both states get the new value between the lock {527, 2} and its release {527, 0}.
    EXPECT_EQ(last_list(),
              (Entries{{527, 2}, {507, 1}, {520, 255}, {507, 2}, {520, 255}, {527, 0}, {516, 1}}));
    EXPECT_EQ(manager.lists.back().action, 512);
    const size_t lists = manager.lists.size();
    new_edge();
    EXPECT_EQ(manager.lists.size(), lists) << "the same ratio";
    EXPECT_TRUE(gear.InGear);

    // From here on the drive refuses lists. The refused ratio gives an error but costs exactly one
    // list: no halt follows, and the axis stays in its coupling.
    manager.list_end = FakeManager::ListEnd::error;
    gear.RatioNumerator = 7;
    new_edge();
    EXPECT_EQ(gear.ErrorID, error::input_parameter_invalid);
    EXPECT_EQ(manager.lists.size(), lists + 1) << "no halt";
    EXPECT_EQ(object.axisState, state_gear_coupling);

    manager.list_end = FakeManager::ListEnd::done;
    // Goes back to the ratio that was in force before the refusal. Comparing with that ratio alone
    // would find no change and send nothing.
    gear.RatioNumerator = 5;
    new_edge();
    EXPECT_EQ(manager.lists.back().value<int32_t>(520), 255)
        << "the drive may have taken a part of the refused list";
    EXPECT_TRUE(gear.InGear);
}

TEST_F(GearInLists, AMovingSlaveIsCaughtUpAlsoFromTorqueControl)
{
    axis.status.speed = -100;
    object.axisState = state_torque_control;
    gear.Deceleration = 700;
    couple();
    // Kept as a copy so that both iterators below belong to the same object.
    const Entries start = last_list();
    EXPECT_EQ(manager.lists.back().value<int32_t>(549), -1);
    EXPECT_EQ(manager.lists.back().value<uint8_t>(495), 1);
    // The deceleration of 700 holds only around {1380, 259}: it is entered in 1180 and 1181 before
    // it, and 100'000 takes its place afterwards. The start {502, 260} has to remain the last
    // entry.
    EXPECT_EQ(Entries(start.end() - 7, start.end()), (Entries{{518, 15},
                                                              {1180, real(700)},
                                                              {1181, real(700)},
                                                              {1380, 259},
                                                              {1180, real(100'000)},
                                                              {1181, real(100'000)},
                                                              {502, 260}}));
}

TEST_F(GearInLists, ARefusedStartAtRestReleasesTheSlave)
{
    gear.Execute = true;
    // Waits for the list that begins with 234, which comes before the program. The check for empty
    // comes first because there is no last list at the beginning.
    ASSERT_TRUE(
        call_until(MC_GearIn, gear, [&] { return !manager.lists.empty() && last_list()[0].first == 234; }));
    // This list still ends well; the refusal set next therefore meets a later one.
    manager.cycle();
    manager.list_end = FakeManager::ListEnd::error;
    ASSERT_TRUE(call_until(
        MC_GearIn, gear, [&] { return last_list().back().first == 502; }, 60));
    // The block finishes only once the end of the movement is reported. The start is then still
    // the last list, and the automat belongs to nobody, so the next writer cannot build on it.
    end_movement();
    call(MC_GearIn, gear);
    EXPECT_EQ(gear.ErrorID, error::synchronized_movement_not_possible);
    EXPECT_EQ(last_list().back().first, 502) << "no halt";
    EXPECT_EQ(object.autParFbId, unfinished_writer);
    EXPECT_EQ(object.axisState, state_standstill);
}

TEST_F(GearInLists, ASlaveWhoseHaltIsRefusedIsStopped)
{
    couple();
    // Set before the input changes, so that the halt itself is what the drive refuses.
    manager.list_end = FakeManager::ListEnd::error;
    // A slave cannot follow itself, so this change ends the running coupling. With the halt list
    // refused, a plain stop command takes its place, and the error names the failed list rather
    // than the wrong master.
    gear.Master = &axis;
    call(MC_GearIn, gear);
    EXPECT_EQ(std::pair(manager.commands.back().subject, manager.commands.back().action),
              std::pair(ncMOVE, ncSTOP));
    EXPECT_EQ(gear.ErrorID, error::parameter_list_failed);
    EXPECT_EQ(object.axisState, state_standstill);
}

TEST_F(GearInLists, GearOutLeavesNoBlockInCommandAndIsNamedByTheGearThatItAborts)
{
    couple();
    MC_GearOut_typ out{.Slave = &axis, .Execute = true};
    // The comma calls the gear in every round and hands on only out.Done, so the gear can notice
    // that it has been aborted.
    ASSERT_TRUE(call_until(MC_GearOut, out, [&] { return MC_GearIn(&gear), out.Done; }));
    EXPECT_EQ(last_list().back(), std::pair(1028, 0));
    EXPECT_EQ(object.axisState, state_continuous_motion);
    EXPECT_EQ(object.command.fb_id, 0);
    EXPECT_TRUE(gear.CommandAborted && !gear.Busy && !gear.InGear && !gear.Error);
    // The gear was called in every round, yet it reports the abort once.
    EXPECT_EQ(std::ranges::count(manager.events, BlockEvent{0xFFBF, 27, 29}), 1);
}

TEST_F(GearInLists, TenThousandCouplingsUseNothingUp)
{
    MC_GearOut_typ out{.Slave = &axis};
    // A lock, generator or other resource that is not given back would run out over so many rounds
    // and make a later couple() fail.
    for (int round = 0; round < 10'000; ++round) {
        // A failed ASSERT in couple() leaves only couple(), so the macro is needed to end the test
        // there.
        ASSERT_NO_FATAL_FAILURE(couple());
        out.Execute = true;
        ASSERT_TRUE(call_until(MC_GearOut, out, [&] { return out.Done; })) << out.ErrorID;
        // The gear learns of the abort only when it is called again.
        MC_GearIn(&gear);
        ASSERT_TRUE(gear.CommandAborted);
        ASSERT_EQ(manager.lists.size(), round == 0 ? 3U : 2U) << "the cyclic read is set up once";
        // Both blocks have to see Execute low, or the next round would have no rising edge.
        gear.Execute = out.Execute = false;
        MC_GearIn(&gear);
        MC_GearOut(&out);
        // Keeps the count above to a single round: three lists in the first, two in each later
        // one.
        manager.lists.clear();
        manager.commands.clear();
    }
}

TEST_F(GearInLists, InputsThatAreRefusedAtTheEdge)
{
    const struct
    {
        const char* name;
        std::function<void(MC_GearIn_typ&)> change;
        uint16_t error;
    } rows[] = {
        {"no denominator", [](auto& gear) { gear.RatioDenominator = 0; }, error::input_parameter_invalid},
        {"no master", [](auto& gear) { gear.Master = nullptr; }, error::axis_invalid},
        {"no number", [](auto& gear) { gear.Acceleration = NAN; }, error::input_parameter_invalid},
        {"backwards", [&](auto&) { vax.status.speed = -1; }, error::master_velocity_invalid},
        {"in a cam", [&](auto&) { object.axisState = state_cam_coupling; }, error::movement_not_allowed},
    };
    for (const auto& row : rows) {
        // Every row changes a copy, so the inputs of one row do not reach the next.
        MC_GearIn_typ block = gear;
        // The speed belongs to the shared master and not to the copy, so it has to be set back by
        // hand. The axis state is not set back, which is why the row that changes it stands last.
        vax.status.speed = 0;
        row.change(block);
        block.Execute = true;
        // One direct call is enough, because these checks answer in the call that sees the edge.
        MC_GearIn(&block);
        EXPECT_EQ(block.ErrorID, row.error) << row.name;
    }
    // A refused start leaves no trace: no list has gone out and no master is noted at the slave.
    EXPECT_TRUE(manager.lists.empty());
    EXPECT_EQ(object.coupling.autMasterAxis, nullptr);
}

} // namespace
