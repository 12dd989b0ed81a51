// Both cam switches: their lists on a drive of the simulated bus, their switching on an emulated one.

#include "bus_drive.h"
#include "support/coupled_axes.h"

#include "cam_switches.h"
#include "gears.h"
#include "homing.h"
#include "parameter_lists.h"

#include "parameter_ids.h"

#include <algorithm>

namespace digital_io
{

// Each test here compares the parameter writes that the blocks cause on a simulated drive.
// `writes()` returns only what is new since its last call, so a call whose result is dropped
// clears the record for the next comparison. BusDrive is a base, so `axis` is already set when the
// initialisers of `single` read it.
struct CamSwitchOnBus : testing::Test, BusDrive
{
    // The second number is the scale: with 100 increments to a unit, the period of 360 is expected
    // on the drive as 36000 and the window from 10 to 20 as 1000 to 2000.
    CamSwitchOnBus() : BusDrive(8, "PLCopen_ModPos=\"0,100\"")
    {
        multi.Tracks[0].FirstOnPosition[0] = 10;
        multi.Tracks[0].LastOnPosition[0] = 20;
    }

    // OnCompensation is given as 500 and expected on the drive as 0.5. `Axis` is filled in by
    // `enable`.
    MC_DigitalCamSwitch_typ single{
        .Switches = {.FirstOnPosition = {10}, .LastOnPosition = {20}, .Period = 360},
        .Outputs = {axis, 2, 3},
        .TrackOptions = {.OnCompensation = 500},
        .EnableMask = 1};
    // This is the same slot and output as those of `single`, so a test that runs both must move
    // one of them.
    MC_KQ_DigitalCamSwitch_typ multi{.Period = 360, .Slot = 2, .OutputNumber = 3, .EnableOutput = true};
};

TEST_F(CamSwitchOnBus, OneTrackIsSetUpUpdatedAndStopped)
{
    enable(single);
    EXPECT_TRUE(single.InOperation);
    // The comparison covers order as well as content. Some of the values are parameter ids
    // themselves: 5794, the source of output 3, gets 0x841F, while 0x840F gets 0xA267 and 0x8417
    // gets 0x8807. The latter holds the enable mask, 1 here.
    Writes expected = {{777, 0xA207},   {777, 0x8407},        {777, 0x8807},    {6010, 12},
                       {5794, 0x841F},  {0x840F, 0xA267},     {0x8417, 0x8807}, {0x8407, 8},
                       {0x8807, 1},     {0xA207, 0},          {0xA20F, 428},    {0xA217, 0},
                       {0xA21F, 36000}, {0xA227, bits(0.5F)}, {0xA22F, 0},      {0xA23F, 0}};
    // 0xA27F selects the track that the writes after it refer to, so the pairs must stay together.
    for (uint32_t track = 0; track < 5; ++track)
        expected.insert(expected.end(), {{0xA27F, track}, {0xA247, 16}});
    // The window follows for track 0 alone, and 0xA207 becomes 2 only after the list is complete.
    // The last write hands 236 the id of 0xA297, which the test sets further down to answer for
    // the drive.
    expected.insert(expected.end(), {{0xA27F, 0},
                                     {0xA24F, 1},
                                     {0xA257, bits(1000)},
                                     {0xA25F, bits(2000)},
                                     {0xA247, 1},
                                     {0xA287, 0},
                                     {0xA207, 2},
                                     {234, 0},
                                     {235, 0},
                                     {236, 0xA297}});
    EXPECT_EQ(writes(), expected);

    // The wiring stays as it is when the mask is cleared, so a single write is enough.
    single.EnableMask = 0;
    drive.set<uint8_t>(0xA297, 1);
    run(single);
    EXPECT_EQ(writes(), (Writes{{0x8807, 0}}));

    single.UpdateSwitches = true;
    run(single);
    // The new list goes to track 2 and leaves track 0, filled at the start, untouched. 0xA28F is
    // cleared first and gets its 4 last, when the window has been written in full.
    EXPECT_EQ(writes(), (Writes{{0xA28F, 0},
                                {0xA27F, 2},
                                {0xA24F, 1},
                                {0xA257, bits(1000)},
                                {0xA25F, bits(2000)},
                                {0xA247, 1},
                                {0xA287, 2},
                                {0xA28F, 4}}));
    // Sending the list is not enough: the block reports the update only after 0xA297 has gone from
    // 1 to 2.
    EXPECT_FALSE(single.SwitchesUpdated);
    drive.set<uint8_t>(0xA297, 2);
    single.UpdateTrackOptions = true;
    run(single);
    EXPECT_TRUE(single.SwitchesUpdated && single.TrackOptionsUpdated);
    EXPECT_EQ(writes().size(), 3U);

    MC_Home_typ home{.Axis = axis, .HomingMode = home_mode::set_position, .Execute = true};
    run(home);
    EXPECT_TRUE(home.Done) << home.ErrorID;
    // Only `home` was called in its run, so `single` has not reacted to the new position yet.
    // Dropping the writes of the homing leaves just its own reaction for the next comparison.
    writes();
    run(single);
    EXPECT_EQ(writes(), (Writes{{0xA207, 0}, {0xA217, 0}, {0xA207, 2}})) << "its periods begin anew";

    // Half the former scale: 360 * 50 = 18000 and 10 * 50 = 500. The block stays enabled and has
    // to send its values again by itself.
    MC_KQ_InitModPos_typ units{.Axis = axis, .Factor = 50, .Execute = true};
    run(units);
    EXPECT_TRUE(units.Done) << units.ErrorID;
    run(single);
    EXPECT_TRUE(single.InOperation);
    EXPECT_EQ(std::pair(drive.get<uint32_t>(0xA21F), drive.get<float>(0xA257)), std::pair(18000U, 500.0F))
        << "period and window in the new units";
    writes();

    // The input no longer names the drive, yet the block still has to stop the cam switch there
    // and give output 3 its source 292 back.
    single.Outputs.Axis = nullptr;
    run(single);
    EXPECT_EQ(writes(), (Writes{{0xA207, 0}, {0xA267, 0}, {5794, 292}}));
    EXPECT_EQ(single.ErrorID, 29208);
    EXPECT_FALSE(single.InOperation || single.SwitchesUpdated);
}

TEST_F(CamSwitchOnBus, EveryWindowIsSentHoweverTheListsAreCut)
{
    for (const int windows : {37, 48, 49, 50, 64}) {
        // The sizes rise, so no entry of a longer list is left over from the round before. With 37
        // windows, entries 0 to 36 end at 1 to 37; the rest are 0 at both ends and are not sent.
        for (int window = 0; window < windows; ++window)
            multi.Tracks[0].LastOnPosition[window] = static_cast<float>(window + 1);
        enable(multi);
        EXPECT_TRUE(multi.InOperation) << windows << " windows: error " << multi.ErrorID;
        EXPECT_EQ(std::ranges::count(writes(), 0xA25F, &Writes::value_type::first), windows);
        EXPECT_EQ(drive.get<uint16_t>(5794), 0xAADF); // the first result of the second router
        enable(multi, false);
        EXPECT_EQ(drive.get<uint16_t>(5794), 292);
    }
}

TEST_F(CamSwitchOnBus, StartsAndLostConnectionsUseNothingUp)
{
    // Another slot keeps `multi` off the output of `single`, as both run at once here.
    multi.Slot = 3;
    // Ten rounds bring to light anything that a start or a loss fails to give back, since a later
    // start would then be refused or get another CAMCON.
    for (int round = 0; round < 10; ++round) {
        SCOPED_TRACE(round);
        enable(single);
        enable(multi);
        ASSERT_TRUE(single.InOperation && multi.InOperation) << single.ErrorID << ", " << multi.ErrorID;
        EXPECT_EQ(drive.get<uint16_t>(0xA206), 2); // the second CAMCON, every time
        // Nine rounds only lose the connection, with the blocks called meanwhile. In the last one
        // the drive restarts and the blocks are not called until it is back, so they must notice
        // the loss afterwards. Either way the error stays until they are disabled, although
        // `interrupt` has reset the axis.
        if (round == 9)
            interrupt(true);
        else
            interrupt(false, [&] { run(single, multi); });
        run(single, multi);
        EXPECT_EQ(std::pair(single.ErrorID, multi.ErrorID), (std::pair<uint16_t, uint16_t>(29265, 29265)));
        enable(single, false);
        enable(multi, false);
    }
}

TEST_F(CamSwitchOnBus, AnOutputThatCouldNotBeStoppedNeverFollowsAnotherBlock)
{
    MC_KQ_DigitalCamSwitch_typ other = multi;
    other.OutputNumber = 5;
    enable(multi);
    // The connection goes while `multi` is switching, so its output keeps its source on the drive.
    interrupt(false, [&] { run(multi); });
    enable(multi, false);
    enable(other);
    ASSERT_TRUE(other.InOperation);
    // Equal sources would mean that `other` had taken over what output 3 still listens to, and
    // output 3 would switch with the windows of `other`.
    EXPECT_NE(drive.get<uint16_t>(5810), drive.get<uint16_t>(5794)) << "the sources of outputs 5 and 3";

    writes();
    enable(multi);
    ASSERT_TRUE(multi.InOperation);
    EXPECT_EQ(writes().front(), (Writes::value_type{0xA207, 0})) << "stopped before its tracks are written";
    enable(multi, false);
    enable(other, false);
    writes();
    enable(other);
    EXPECT_EQ(writes().front().first, 0xA27F) << "the first slot is free again";
}

// These tests watch the output itself while a master on another drive moves. The master has 3600
// increments to a period and 10 to a unit, so `go_to` and the windows count to 360, whereas
// `master.position()` counts to 3600. Blocks with no Period of their own repeat their windows with
// the period of the master.
struct CamSwitchOnAxis : CoupledAxes
{
    using Switch = MC_KQ_DigitalCamSwitch_typ;

    CamSwitchOnAxis()
        : CoupledAxes({.master = MasterOn::other_drive, .master_axis = {.period = 3600, .units = 10}})
    {}

    Switch& add(float on, float off)
    {
        Switch& block =
            switches.emplace_back(Switch{.Axis = master, .OutputAxis = slave, .ReadOutputState = true});
        block.Tracks[0].FirstOnPosition[0] = on;
        block.Tracks[0].LastOnPosition[0] = off;
        use(block);
        return block;
    }

    /// Returns the error.
    int enable(Switch& block, bool level = true)
    {
        block.Enable = level;
        // Enabling ends in operation or with an error, and disabling only when the error has gone
        // too, so a block can be started again right afterwards. A result of 0 means that it
        // started.
        EXPECT_TRUE(
            until([&] { return level ? block.InOperation || block.Error : !block.Busy && !block.Error; }));
        return block.ErrorID;
    }

    void go_to(float position)
    {
        move_to(master, position, 1000);
        // The extra cycles let OutputState catch up with the position reached.
        plc.cycles(10);
    }

    // A deque leaves its elements in place when it grows at the end, so the references returned by
    // `add` survive further calls of it.
    std::deque<Switch> switches;
};

TEST_F(CamSwitchOnAxis, TracksAreLoadedAndChangedWhileItSwitches)
{
    Switch& block = add(90, 180);
    ASSERT_EQ(enable(block), 0);
    go_to(100);
    EXPECT_TRUE(block.OutputState);
    go_to(200);
    EXPECT_FALSE(block.OutputState);

    // Window 63 runs from 315 to 317, and 103 lies in the gap between 100 to 102 and 105 to 107.
    // Track 0 is on at 103 and off at 316, so these two positions tell the tracks apart.
    for (int window = 0; window < 64; ++window) {
        block.Tracks[3].FirstOnPosition[window] = static_cast<float>(5 * window);
        block.Tracks[3].LastOnPosition[window] = static_cast<float>(5 * window + 2);
    }
    block.TrackNumber = 3;
    pulse(block.LoadTrack);
    ASSERT_TRUE(until([&] { return block.TrackLoaded; }));
    pulse(block.SwitchTrack);
    ASSERT_TRUE(until([&] { return block.TrackSwitched; }));
    go_to(316);
    EXPECT_TRUE(block.ActualTrack == 0 && !block.OutputState) << "not before the next period";
    go_to(103);
    EXPECT_TRUE(block.ActualTrack == 3 && !block.OutputState);
    go_to(316);
    EXPECT_TRUE(block.OutputState);

    pulse(block.LoadTrack);
    ASSERT_TRUE(until([&] { return block.Error; }));
    EXPECT_EQ(block.ErrorID, 29217) << "the track is in use";
    enable(block, false);
    ASSERT_EQ(enable(block), 0);
    // Loading and switching requested in the same cycle are refused with an error of their own.
    block.LoadTrack = block.SwitchTrack = true;
    ASSERT_TRUE(until([&] { return block.Error; }));
    EXPECT_EQ(block.ErrorID, 29256);
}

/// The old window of track 1 is on at 25 and off at 300, the new ones the other way round. Loading them takes half a period.
TEST_F(CamSwitchOnAxis, ASelectedTrackThatIsLoadedAnewIsNeverUsedHalfway)
{
    Switch& block = add(90, 180);
    const auto set_windows = [&](int count, float from, float step) {
        block.Tracks[1] = {};
        for (int window = 0; window < count; ++window) {
            block.Tracks[1].FirstOnPosition[window] = from + step * static_cast<float>(window);
            block.Tracks[1].LastOnPosition[window] = from + step * static_cast<float>(window + 1);
        }
    };
    run_at(master, 1000);
    int refused = 0;
    for (const int32_t way_to_period : {1500, 600, 90, 70, 60, 50, 40, 30, 20, 10}) {
        SCOPED_TRACE(way_to_period);
        // `place` is in increments, so 250 is the position 25. Adding 3600 before the remainder
        // keeps the difference from becoming negative.
        const auto pass = [&](int32_t place) {
            ASSERT_TRUE(until([&] { return (master.position() + 3600 - place) % 3600 < 10; }));
        };
        set_windows(1, 10, 20);
        block.TrackNumber = 0;
        ASSERT_EQ(enable(block), 0);
        pass(100);
        block.TrackNumber = 1;
        // The switch is requested early in the period and takes effect at the start of the next
        // one. Until then track 1 is selected but not in use, and in that span it is loaded again.
        pulse(block.SwitchTrack);
        set_windows(64, 200, 2);
        pass(3600 - way_to_period);
        block.LoadTrack = true;
        bool in_use = false;
        // The comma operator records the track at every check, before the end of the loading is
        // tested, so a change in the middle of the download is not missed.
        ASSERT_TRUE(
            until([&] { return in_use |= block.ActualTrack == 1, block.TrackLoaded || block.Error; }));
        block.LoadTrack = false;
        if (block.Error) {
            EXPECT_EQ(block.ErrorID, 29217) << "the drive had changed to it already";
            ++refused;
        } else {
            EXPECT_FALSE(in_use);
            ASSERT_TRUE(until([&] { return block.ActualTrack == 1; })) << "the selection stands";
            pass(250);
            EXPECT_FALSE(block.OutputState);
            pass(3000);
            EXPECT_TRUE(block.OutputState);
        }
        enable(block, false);
    }
    // Both outcomes must occur, or the distances would not cover the moment of the change: at
    // least one loading comes too late and at least three of the ten are in time.
    EXPECT_GT(refused, 0);
    EXPECT_LT(refused, 8);
}

TEST_F(CamSwitchOnAxis, WindowsKeepTheirPlaceInThePeriodAcrossTheWrapOfThePosition)
{
    // That is 2,147,480,000 increments, which leaves 3647 up to INT32_MAX, little more than one
    // period. As 2^32 is no multiple of 3600 but leaves 1696, a window computed from the plain
    // counter would shift at the wrap.
    make_ready(master, 214'748'000.0F); // the counter wraps within the next two periods
    ASSERT_GT(master.position(), INT32_MAX - 7200);
    for (int round = 0; round < 4; ++round) {
        SCOPED_TRACE(round);
        add(90, 180); // each round has its own beside those that run on
        ASSERT_EQ(enable(switches.back()), 0);
        for (const float position : {88.F, 92.F, 178.F, 182.F}) {
            go_to(position);
            for (const Switch& block : switches)
                EXPECT_EQ(block.OutputState, position > 90 && position < 180) << position;
        }
    }
    EXPECT_LT(master.position(), 0);
}

TEST_F(CamSwitchOnAxis, WindowsStayInThePeriodWhenTheMasterIsGivenAnotherPosition)
{
    Switch& block = add(90, 180);
    // A period of 180 with an offset of 30 puts the window at 40 to 50 and again at 220 to 230,
    // hence the checks at 45 and 225.
    Switch& by_half_periods = add(10, 20);
    by_half_periods.Period = 180;
    by_half_periods.PeriodOffset = 30;
    make_ready(master, 214'748'300.0F);
    go_to(100); // the counter has wrapped, and its periods do not begin at multiples of one any more
    ASSERT_LT(master.position(), 0);
    ASSERT_EQ(enable(block), 0);
    ASSERT_EQ(enable(by_half_periods), 0);
    for (const uint8_t mode : {home_mode::direct, home_mode::set_position}) {
        SCOPED_TRACE(int{mode});
        master.home.HomingMode = mode;
        // 135 lies inside the window of `block`, whose output must be on after homing without any
        // movement.
        master.home.Position = 135;
        raise(master.home.Execute);
        ASSERT_TRUE(until([&] { return master.home.Done; })) << master.home.ErrorID;
        plc.cycles(20);
        EXPECT_TRUE(block.OutputState) << "at rest";
        for (const float position : {178.F, 182.F, 225.F, 45.F, 88.F, 92.F}) {
            go_to(position);
            EXPECT_EQ(block.OutputState, position > 90 && position < 180) << position;
            EXPECT_EQ(by_half_periods.OutputState, position == 225 || position == 45) << position;
        }
    }
}

TEST_F(CamSwitchOnAxis, WindowsAreInTheNewUnitsOfTheMaster)
{
    Switch& block = add(90, 180);
    ASSERT_EQ(enable(block), 0);
    // The period now has 2500 / 5 = 500 units, so 495 is a position that the former 360 did not
    // have. The block is not enabled again and must follow by itself.
    MC_KQ_InitModPos_typ units{.Axis = master, .Period = 2500, .Factor = 5};
    use(units);
    raise(units.Execute);
    ASSERT_TRUE(until([&] { return units.Done; })) << units.ErrorID;
    for (const float position : {88.F, 92.F, 178.F, 182.F, 495.F, 88.F, 92.F}) {
        go_to(position);
        EXPECT_EQ(block.OutputState, position > 90 && position < 180) << position;
    }
}

TEST_F(CamSwitchOnAxis, TheSignalReachesItsTargetParameter)
{
    Switch& block = add(90, 180);
    // As the additive slave position of a gear of 0, the signal is the slave's position.
    MC_GearIn_typ gear{.Master = master, .Slave = slave, .RatioDenominator = 1, .Execute = true};
    use(gear);
    ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    block.TargetParID = parid::automat_additive_slave;
    block.EnableTargetParID = true;
    ASSERT_EQ(enable(block), 0);
    go_to(100);
    EXPECT_EQ(slave.position(), 1);
    go_to(200);
    EXPECT_EQ(slave.position(), 0);
    // The master stays at 100, inside the window, from the next move to the end, so the slave
    // moves only because the target is switched off and on or the block is disabled.
    block.EnableTargetParID = false;
    go_to(100);
    EXPECT_TRUE(block.OutputState);
    EXPECT_EQ(slave.position(), 0);
    block.EnableTargetParID = true;
    plc.cycles(20);
    EXPECT_EQ(slave.position(), 1);
    EXPECT_EQ(enable(block, false), 0);
    plc.cycles(20);
    EXPECT_EQ(slave.position(), 0);
}

TEST_F(CamSwitchOnAxis, InputsThatAreNoNumberAreRefused)
{
    Switch& block = add(90, 180);
    // The two arrays stand for their first element, the start and the end of window 0.
    for (float* input : {&block.Period, &block.PeriodOffset, &block.Hysteresis, &block.OnCompensation,
                         block.Tracks[0].FirstOnPosition, block.Tracks[0].LastOnPosition}) {
        for (const float wrong : {NAN, 1e30F}) {
            const float right = std::exchange(*input, wrong);
            EXPECT_EQ(enable(block), 29217) << wrong << " in place of " << right;
            enable(block, false);
            *input = right;
        }
    }
    // Twelve refusals, two for each of six inputs, must leave the block able to start.
    ASSERT_EQ(enable(block), 0);
    go_to(100);
    EXPECT_TRUE(block.OutputState);
}

TEST_F(CamSwitchOnAxis, ALongDownloadAndAShortOneBeginTogether)
{
    Switch& large = add(0, 0);
    Switch& small = add(90, 180);
    for (CamSwitchTrack_typ& track : large.Tracks) {
        for (int window = 0; window < 64; ++window) {
            track.FirstOnPosition[window] = static_cast<float>(5 * window);
            track.LastOnPosition[window] = static_cast<float>(5 * window + 2);
        }
    }
    // `Enable` is set without waiting, so the long download is still to be done when `small`
    // starts. Lists that got mixed up would show at 103 and 316, where exactly one of the two is
    // on.
    large.Enable = true;
    ASSERT_EQ(enable(small), 0);
    ASSERT_EQ(enable(large), 0);
    go_to(103);
    EXPECT_TRUE(small.OutputState && !large.OutputState);
    go_to(316);
    EXPECT_TRUE(!small.OutputState && large.OutputState);
}

TEST_F(CamSwitchOnAxis, EightBlocksSwitchByTheirOwnWindowsInWhateverSlot)
{
    for (int i = 0; i < 9; ++i)
        add(static_cast<float>(10 + 20 * i), static_cast<float>(20 + 20 * i));
    switches[0].TargetParID = 9999;
    EXPECT_EQ(enable(switches[0]), 29217);
    enable(switches[0], false);
    switches[0].TargetParID = 0;
    ASSERT_EQ(enable(switches[0]), 0);
    enable(switches[0], false);
    // Starting from the last to the first gives the blocks slots that do not follow their index.
    // The refused start of block 0 must not have cost one, as all eight are needed here and the
    // ninth is turned down.
    for (int i = 7; i >= 0; --i)
        ASSERT_EQ(enable(switches[i]), 0);
    EXPECT_EQ(enable(switches[8]), 29233);
    for (const int on : {0, 3, 7}) {
        go_to(static_cast<float>(15 + 20 * on));
        for (int i = 0; i < 8; ++i)
            EXPECT_EQ(switches[i].OutputState, i == on) << "block " << i << " in the window of " << on;
    }
}

} // namespace digital_io
