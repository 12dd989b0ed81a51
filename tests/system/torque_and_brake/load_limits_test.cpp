/*
 * Checks how blocks that limit the load share the one torque limiter of a drive, and that they put
 * it back when they end, fail or lose the drive. The fixture calls all five blocks in one program,
 * and most checks compare the exact list of writes. Parameters 1484 to 1487 receive the number of
 * the parameter that holds a limit, and 1480 is 2 while the limiter is in use and 1 once it is put
 * back. As `written()` returns only what is new since its last call, each expected list depends on
 * where the previous one was taken.
 */
#include "servo_axis.h"

#include "../disturbances/held_locks.h"
#include "load_limits.h"
#include "parameter_lists.h"

namespace torque_and_brake::load_limits
{

struct LoadLimits : ServoAxis
{
    void SetUp() override
    {
        ServoAxis::SetUp();
        // The number is kept so that a test can end the program and leave its blocks uncalled for
        // a while.
        program = use(positive, negative, both, four, cam);
    }
    template <class Block>
    Entries update(Block& block)
    {
        // `Update` is set for one call only, and `UpdateDone` must be gone one call after it was
        // seen. On an error the returned list holds what the block wrote to put the limiter back.
        pulse(block.Update);
        EXPECT_TRUE(until([&] { return block.UpdateDone || block.Error; }));
        calls(1);
        EXPECT_FALSE(block.UpdateDone);
        return written();
    }

    int program = 0;
    // The loads differ from block to block, so a value found in the drive tells which block it
    // came from.
    MC_LimitLoad_typ positive{.Axis = &axis, .Load = 1, .Direction = load_direction::positive};
    MC_LimitLoad_typ negative{.Axis = &axis, .Load = 2, .Direction = load_direction::negative};
    MC_LimitLoad_typ both{.Axis = &axis, .Load = 3, .Direction = load_direction::both};
    MC_KQ_LimitLoad_typ four{
        .Axis = &axis, .PosAccelTorque = 5, .PosDecelTorque = 6, .NegAccelTorque = 7, .NegDecelTorque = 8};
    MC_KQ_LimitLoadCam_typ cam{.Axis = &axis, .PosCamIndex = 3, .PosValueA = 10};
};

TEST_F(LoadLimits, TwoDirectionsShareTheLimiterAndLeaveItToTheNextBlock)
{
    ASSERT_EQ(enable(positive), 0);
    EXPECT_EQ(written(), (Entries{{777, 0x8827}, {1484, 0x8827}, {1480, 2}}));
    ASSERT_EQ(enable(negative), 0);
    // The second direction adds only its own limit; the entry of the first one stays as it is.
    EXPECT_EQ(written(), (Entries{{1485, 0x882F}, {1480, 2}}));
    EXPECT_EQ(enable(both), error::block_already_active);
    EXPECT_EQ(enable(four), error::block_already_active);
    // `both` keeps its `Enable` and its error. It must not try again by itself, or it could take
    // the limiter before `four` does further down.
    disable(four);

    // A single-direction block passes on a new load without an `Update`, and the load of the other
    // direction stays at 2.
    positive.Load = 1.5F;
    drive.set<uint16_t>(parid::torque_limiter_status, 0x8);
    calls(5);
    EXPECT_EQ(drive.get<float>(0x8827), 1.5F);
    EXPECT_EQ(drive.get<float>(0x882F), 2);
    EXPECT_TRUE(negative.Limiting && !positive.Limiting);

    disable(positive);
    EXPECT_EQ(written(), (Entries{{1484, 248}}));
    disable(negative);
    // Only the last block to leave writes 1 to 1480; the first one puts back just its own limit.
    EXPECT_EQ(written(), (Entries{{1485, 249}, {1480, 1}}));
    ASSERT_EQ(enable(four), 0);
    calls(5);
    EXPECT_EQ(drive.get<float>(0x8827), 5);
    EXPECT_EQ(drive.get<float>(0x882F), 6);
    EXPECT_TRUE(four.Limiting);
}

TEST_F(LoadLimits, OfBlocksEnabledTogetherOnlyThoseRunThatFit)
{
    positive.Enable = negative.Enable = both.Enable = four.Enable = cam.Enable = true;
    calls(100);
    // Counts the active blocks that need the limiter for themselves. With 0 of them both single
    // directions must run, with 1 both must have failed, and 2 or more fail the test. Those that
    // did not get it must report an error, so one active block means 3 - 1 = 2 errors.
    const int whole = both.Active + four.Active + cam.Active;
    EXPECT_TRUE(whole == 0 ? positive.Active && negative.Active
                           : whole == 1 && positive.Error && negative.Error);
    EXPECT_EQ(both.Error + four.Error + cam.Error, 3 - whole);
    positive.Enable = negative.Enable = both.Enable = four.Enable = cam.Enable = false;
    calls(50);
    EXPECT_EQ(drive.get<uint32_t>(1480), 1u);

    ASSERT_EQ(enable(positive), 0);
    ASSERT_EQ(enable(negative), 0);
    // Both halves are released in the same call, and the limiter must still end up free for `cam`.
    positive.Enable = negative.Enable = false;
    calls(50);
    EXPECT_EQ(drive.get<uint32_t>(1480), 1u);
    EXPECT_EQ(enable(cam), 0);
}

TEST_F(LoadLimits, ALoadThatIsNoNumberPutsTheLimiterOfAnInvertedAxisBack)
{
    axis.encoder.count_direction = 255;
    drive.set<uint16_t>(parid::torque_limiter_status, 0x2);
    ASSERT_EQ(enable(positive), 0);
    EXPECT_TRUE(positive.Limiting);
    positive.Load = not_a_number;
    ASSERT_TRUE(until([&] { return positive.Error; }));
    EXPECT_EQ(positive.ErrorID, error::input_parameter_invalid);
    // The list covers everything from the enabling to the error. On the inverted axis the positive
    // direction uses 1485 instead of 1484, and the invalid load itself is never sent, so 0x8827
    // still holds 1.
    EXPECT_EQ(written(), (Entries{{777, 0x8827}, {1485, 0x8827}, {1480, 2}, {1485, 249}, {1480, 1}}));
    EXPECT_EQ(drive.get<float>(0x8827), 1);

    four.PosDecelTorqueParID = 277;
    ASSERT_EQ(enable(four), 0);
    // The sides are swapped: the negative loads 7 and 8 go to 1484 and 1486, the positive 5 to
    // 1485. The positive deceleration comes from parameter 277, so its value 6 is not written. The
    // failed `positive` is still enabled but no longer holds the limiter.
    EXPECT_EQ(written(), (Entries{{0x8827, 7.F},
                                  {0x882F, 8.F},
                                  {0x8837, 5.F},
                                  {1484, 0x8827},
                                  {1486, 0x882F},
                                  {1485, 0x8837},
                                  {1487, 277},
                                  {1480, 2}}));
}

TEST_F(LoadLimits, FourLimitsSendOnlyWhatAnUpdateChanges)
{
    four.Mode = load_limit_mode::add_feed_forward;
    four.NegAccelTorqueParID = 277;
    ASSERT_EQ(enable(four), 0);
    // Each value is written before the entry that points to it, and 1480 comes last, so the
    // limiter is not switched over to limits that are not there yet.
    EXPECT_EQ(written(), (Entries{{777, 0x8827},
                                  {1488, 0},
                                  {1483, 281},
                                  {0x8827, 5.F},
                                  {0x882F, 6.F},
                                  {0x883F, 8.F},
                                  {1484, 0x8827},
                                  {1486, 0x882F},
                                  {1485, 277},
                                  {1487, 0x883F},
                                  {1480, 2}}));
    // An update without a change still ends with `UpdateDone` but writes nothing.
    EXPECT_EQ(update(four), Entries{});
    four.PosDecelTorque = 0;
    four.NegAccelTorqueParID = 0;
    // Zero is a valid load. Without a parameter number the negative acceleration falls back to its
    // own value, so 7 is written first and 1485 is then turned from 277 to 0x8837.
    EXPECT_EQ(update(four), (Entries{{0x882F, 0.F}, {0x8837, 7.F}, {1485, 0x8837}}));
    four.NegDecelTorque = -1;
    // A negative load is refused, and the block gives up all four limits and also undoes the two
    // writes made for its mode, 1488 and 1483.
    EXPECT_EQ(
        update(four),
        (Entries{{1488, 281}, {1483, 0}, {1484, 248}, {1486, 348}, {1485, 249}, {1487, 349}, {1480, 1}}));
    EXPECT_EQ(four.ErrorID, error::input_parameter_invalid);
}

TEST_F(LoadLimits, ProfilesComeAndGoWithUpdates)
{
    ASSERT_EQ(enable(cam), 0);
    EXPECT_EQ(written(), (Entries{{777, 0x9806},
                                  {777, 0x9807},
                                  {0x9806, 0},
                                  {0x980E, 111},
                                  {0x9816, 3},
                                  {0x9856, 10},
                                  {0x985E, 0},
                                  {0x9806, 1},
                                  {1484, 0x9846},
                                  {1480, 2}}));
    cam.PosValueB = 4;
    // A profile is stopped with 0 in 0x9806, changed and started again with 1. Only the changed
    // value 4 is sent; the index 3 and the value 10 are not repeated.
    EXPECT_EQ(update(cam), (Entries{{0x9806, 0}, {0x980E, 111}, {0x985E, 4}, {0x9806, 1}, {1484, 0x9846}}));
    cam.PosCamIndex = 0;
    cam.NegCamIndex = 20;
    // Index 0 takes the positive profile away and puts its limit back to 248, while the negative
    // side gets a full set of its own.
    EXPECT_EQ(update(cam), (Entries{{0x9806, 0},
                                    {0x9807, 0},
                                    {0x980F, 111},
                                    {0x9817, 20},
                                    {0x9857, 0},
                                    {0x985F, 0},
                                    {0x9807, 1},
                                    {1484, 248},
                                    {1485, 0x9847}}));
    cam.PosCamIndex = 21;
    // Index 20 was accepted and 21 is not. It is refused before any profile data are written.
    EXPECT_EQ(update(cam), (Entries{{1484, 248}, {1485, 249}, {1480, 1}}));
    EXPECT_EQ(cam.ErrorID, error::data_object_index_invalid);
}

TEST_F(LoadLimits, AfterALostConnectionTheLimiterIsPutBack)
{
    ASSERT_EQ(enable(both), 0);
    // The drive keeps its values here, so the limiter would stay pointed at the old load if nobody
    // put it back.
    lose_drive(false);
    EXPECT_EQ(both.ErrorID, error::connection_lost);
    EXPECT_EQ(drive.get<uint16_t>(1484), 248);
    EXPECT_EQ(drive.get<uint32_t>(1480), 1u);
    disable(both);
    EXPECT_EQ(enable(both), 0);
}

TEST_F(LoadLimits, ABlockThatHasMissedARestartLeavesTheLimiterToItsNewOwner)
{
    ASSERT_EQ(enable(both), 0);
    plc.end_program(program);
    lose_drive(true);
    use(positive, four);
    ASSERT_EQ(enable(positive), 0);
    // `both` is still enabled from before the restart and learns of it only now. It must report
    // the loss without touching the limiter, which `positive` has taken meanwhile.
    use(both);
    calls(2);
    EXPECT_EQ(both.ErrorID, error::connection_lost);
    EXPECT_EQ(drive.get<float>(0x8827), 1);
    EXPECT_EQ(enable(four), error::block_already_active);
}

TEST_F(LoadLimits, ABlockThatHasLostItsListToAnotherOnePutsTheLimiterBack)
{
    plc.end_program(program);
    // The list is lost once while the block is being enabled and once during an update of the
    // active block.
    for (const bool during_update : {false, true}) {
        SCOPED_TRACE(during_update);
        program = use(four);
        if (during_update) {
            ASSERT_EQ(enable(four), 0);
            // Without a change the update would have nothing to send, and the wait for its list
            // would fail.
            ++four.PosAccelTorque;
        }
        four.Enable = four.Update = true;
        ASSERT_TRUE(until([&] { return list_on_its_way(axis); }));
        plc.end_program(program);
        forget_calls(axis);
        ASSERT_TRUE(takes_a_move());
        // The limiter is still in use although its block is no longer called; only the next call
        // of `four` can put it back.
        ASSERT_EQ(drive.get<uint32_t>(1480), 2u);

        program = use(four);
        ASSERT_TRUE(until([&] { return four.Error; }));
        EXPECT_EQ(four.ErrorID, error::aborted_by_other_block);
        EXPECT_EQ(drive.get<uint16_t>(1484), 248);
        EXPECT_EQ(drive.get<uint32_t>(1480), 1u);
        four.Update = false;
        disable(four);
        plc.end_program(program);
    }
}

TEST_F(LoadLimits, TheDriveHasTheLoadBeforeTheLimiterReadsIt)
{
    MC_LimitLoad_typ fast = positive;
    plc.program(1, [&] { plc.call(fast); });
    std::vector<float> loads;
    drive.script(parid::torque_limiter_parid_lim_t1_pos, [&](const powerlink::Request& request, auto&) {
        // The load is read at the moment the limiter is pointed to it. Other values written to
        // this parameter, as when the block is disabled, are passed over. The second round would
        // find the old 9 instead of 2 if the order were wrong.
        if (request.value<uint16_t>() == 0x8827)
            loads.push_back(drive.get<float>(0x8827));
        return false;
    });
    for (const float load : {9.F, 2.F}) {
        fast.Load = load;
        EXPECT_EQ(enable(fast), 0);
        disable(fast);
    }
    EXPECT_EQ(loads, (std::vector{9.F, 2.F}));
    // The program and the script refer to local variables, so the controller stops before these
    // go.
    plc.stop();
}

TEST_F(LoadLimits, UpdateDoneTellsOfTheLastUpdate)
{
    ASSERT_EQ(enable(four), 0);
    four.PosAccelTorque = four.PosDecelTorque = four.NegAccelTorque = four.NegDecelTorque = 1;
    // The first update sends 1 for all four loads. The second edge comes before it is finished, so
    // `UpdateDone` may only appear once the 2 is in the drive.
    update_twice(four.Update, four.UpdateDone, [&] { four.PosAccelTorque = 2; });
    EXPECT_EQ(drive.get<float>(0x8827), 2);
}

TEST_F(LoadLimits, ProfilesRepeatOnAPeriodicAxisAndChangeSidesOnAnInvertedOne)
{
    axis.encoder.count_direction = 255;
    MC_KQ_InitModPos_typ period{.Period = 360'000, .Factor = 1000};
    switch_off();
    ASSERT_EQ(execute(period), 0);
    ASSERT_EQ(enable(cam), 0);
    // On the periodic axis the profile is started with 2 instead of 1. The inversion moves the
    // positive profile from 1484 to 1485, and disabling must put back that same side.
    EXPECT_EQ(drive.get<uint16_t>(0x9806), 2);
    EXPECT_EQ(drive.get<uint16_t>(1485), 0x9846);
    written();
    disable(cam);
    EXPECT_EQ(written(), (Entries{{1485, 249}, {1480, 1}}));
}

} // namespace torque_and_brake::load_limits
