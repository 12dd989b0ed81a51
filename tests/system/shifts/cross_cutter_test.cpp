// A knife with a period of 3600 that cuts products of 2000. The middle of a cut is where the knife passes its offset.

#include "cams.h"
#include "coupled_axes.h"
#include "cross_cutter.h"
#include "gears.h"
#include "shifts.h"

#include "parameter_ids.h"

#include <gmock/gmock.h>

using namespace bench;
using testing::ElementsAre;

namespace
{

// Fixture with a cutter block whose knife is the slave and whose material is the master. A test
// sets inputs of the cutter, calls enable, moves the master and compares the knife's position or
// the lengths between cuts. Inputs that change while the cutter runs are handed over with update.
// A master enabled at 0 meets the middle of its first cut after half a product, at 1000, and the
// later ones a product apart. note_cut records in each cycle where the knife enters the material.
class CrossCutter : public CoupledAxes
{
protected:
    // The argument lets a derived fixture put the master on another drive and keep the rest.
    explicit CrossCutter(MasterOn where = MasterOn::same_drive)
        : CoupledAxes({.master = where, .slave_axis = {.period = 3600, .acceleration_limit = 1e7F}})
    {}

    void SetUp() override
    {
        CoupledAxes::SetUp();
        use(cutter);
        plc.program(1, [this] { note_cut(); });
    }
    void enable()
    {
        cutter.Enable = true;
        ASSERT_TRUE(until([&] { return cutter.Active; }, 2s)) << cutter.ErrorID;
        // Some more cycles, so that a test does not move the master in the very cycle in which
        // Active rises.
        plc.cycles(20);
    }
    // Only waits, so the master must already run towards the position. If it is there or beyond,
    // this returns at once.
    void run_to(int32_t position)
    {
        ASSERT_TRUE(until([&] { return master.position() - position >= 0; })) << cutter.ErrorID;
    }
    // The inputs have to be set before. Where the block is expected to refuse them, pulse Update
    // directly, since this waits for DataUpdated.
    void update()
    {
        pulse(cutter.Update);
        ASSERT_TRUE(until([&] { return cutter.DataUpdated; }, 2s)) << cutter.ErrorID;
    }
    /// Returns the lengths of the products.
    std::vector<int> products() const
    {
        // The distance from the begin of one cut to the begin of the next; fewer than two cuts
        // give an empty list.
        std::vector<int> lengths;
        for (size_t i = 1; i < cuts.size(); ++i)
            lengths.push_back(cuts[i].master - cuts[i - 1].master);
        return lengths;
    }

    /// The master runs a unit in each cycle, so the first cycle in the material is exact.
    struct Cut
    {
        int32_t master, knife;
    };
    std::vector<Cut> cuts;
    // The knife makes 360 while the material makes 400, so the cut around 1000 lasts from 800 to
    // 1200 and takes the knife from 3420 to 3780. The other 3240 of its turn are spread over the
    // 1600 up to the next cut.
    MC_KQ_CrossCutterControl_typ cutter{.Master = master,
                                        .Slave = slave,
                                        .SyncMasterDistance = 400,
                                        .SyncSlaveDistance = 360,
                                        .ProductLength = 2000,
                                        .MasterMaxVelocity = 1000,
                                        .Signal = true};

private:
    void note_cut()
    {
        // OutOfCut is true while the knife is in the material: the first test reads it as true at
        // 1000, the middle of a cut. Only its rising edge is recorded, which is the begin of the
        // cut.
        if (cutter.OutOfCut && !in_material_)
            cuts.push_back({master.position(), slave.position()});
        in_material_ = cutter.OutOfCut;
    }
    bool in_material_ = false;
};

TEST_F(CrossCutter, RunsWithTheMaterialParksAndGoesOn)
{
    enable();
    // Moves the material there and compares after it has arrived. CutCount goes up at the end of a
    // cut, so in the middle of the first one it is still 0.
    const auto expect_at = [&](float material, int knife, uint32_t count) {
        move_to(master, material, 1000);
        EXPECT_NEAR(slave.position(), knife, 1) << material;
        EXPECT_EQ(cutter.CutCount, count) << material;
    };
    expect_at(1000, 3600, 0);
    // The material's position at the middle of the cut.
    EXPECT_EQ(cutter.LatchedPosition, 1000);
    EXPECT_TRUE(cutter.OutOfCut);
    // A hundred past the middle the knife is 90 further, nine tenths of the way.
    expect_at(1100, 3690, 0);
    expect_at(3000, 7200, 1);
    EXPECT_EQ(cutter.LatchedPosition, 3000);
    move_to(master, 4000, 1000);
    // Halfway between two cuts this is too late for the cut at 5000, which still comes. The knife
    // then parks half a turn behind it, at 10800 + 1800 = 12600, while the material runs on.
    cutter.Signal = false;
    expect_at(5000, 10800, 2);
    expect_at(11000, 12600, 3);
    cutter.Signal = true;
    // The knife leaves its park at 12000 and is in the middle of a cut at 13000, in step with the
    // old spacing of 2000.
    expect_at(13000, 14400, 3);

    cutter.Signal = false; // inside a cut: one more follows
    expect_at(15000, 18000, 4);
    expect_at(19000, 19800, 5);
    EXPECT_FALSE(slave.has_errors());
}

TEST_F(CrossCutter, TakesLengthsCorrectionsAndOffsets)
{
    enable();
    run_at(master, 1000);
    // The cut that began at 800 is over, and the length up to the one at 2800 is settled already.
    // The correction therefore goes into the product after that, which ends at 4900.
    run_to(2000);
    cutter.LengthCorrection = 100;
    update();
    run_to(6000);
    cutter.LengthCorrection = 0;
    // Set between the cuts at 4900 and 6900, so one more product of 2000 comes before the first of
    // 1500.
    cutter.ProductLength = 1500;
    update();
    run_to(9200);
    EXPECT_THAT(products(), ElementsAre(2000, 2100, 2000, 1500));

    // An offset is a place for the knife and not a step: three updates with the same value must
    // move it by 10.5 once and not by 31.5.
    cutter.CutOffset = -10.5F;
    for (int again = 0; again < 3; ++again) {
        update();
        plc.run(1s);
    }
    plc.run(3s);
    // cuts[2] is from before the offset. Ten units less than full turns leave 3590 as the
    // remainder.
    EXPECT_NEAR((cuts.back().knife - cuts[2].knife) % 3600, 3590, 1) << "once, however often it is updated";
    EXPECT_FALSE(slave.has_errors());
}

/// The drive takes the length of the next product at the end of a cut.
TEST_F(CrossCutter, ACorrectionCountsOnceAtWhateverMomentOfACutItComes)
{
    // Short products with a cut of 60 bring many cuts in little time, one round for each moment
    // tried.
    cutter.ProductLength = 200;
    cutter.SyncMasterDistance = cutter.SyncSlaveDistance = 60;
    cutter.LengthCorrection = 10;
    enable();
    run_at(master, 1000);
    // The update comes from 16 units before the end of the cut to 4 after it.
    for (int early = 16; early >= -4; --early) {
        const size_t count = cuts.size();
        ASSERT_TRUE(until([&] { return cuts.size() == count + 1; }));
        run_to(cuts.back().master + 60 - early);
        update();
        ASSERT_TRUE(until([&] { return cuts.size() == count + 4; }));
        // Three products of 200 and one correction of 10. Measuring over three allows the
        // correction to fall into the first or a later one, but not to be lost or taken twice.
        EXPECT_EQ(cuts.back().master - cuts[count].master, 610) << early;
    }
}

TEST_F(CrossCutter, MovesTheComingCutButNotInsideTheMaterial)
{
    cutter.CutMode = cut_mode::correct_at_once;
    cutter.LengthCorrection = 100;
    enable();
    run_at(master, 1000);
    run_to(1600);
    // Between two cuts, so the coming cut moves at once, from 2800 to 2900.
    update();
    run_to(3050);
    ASSERT_TRUE(cutter.OutOfCut);
    // Inside the cut from 2900 to 3300 the correction has to wait and makes the next product 2100
    // long. The one after that has its plain length again.
    update();
    run_to(7600);
    EXPECT_THAT(products(), ElementsAre(2100, 2100, 2000));
}

TEST_F(CrossCutter, StartsAtASignalIsHaltedAndStartsAgain)
{
    cutter.Signal = false;
    cutter.CutMode = cut_mode::at_start_position;
    cutter.StartPosition = 1500;
    // In the second round the master already stands beyond 2700. The knife then takes the cut two
    // products after the start position, at 5500.
    for (const int first_cut : {1500, 5500}) {
        enable();
        // Without a signal the knife stands but is already coupled.
        EXPECT_EQ(state_of(slave), plcopen_state::synchronized_motion);
        cutter.Signal = true;
        plc.run(50ms);
        move_to(master, float(first_cut), 1000);
        // Adding 1 before the remainder lets 3599, 0 and 1 pass alike. Otherwise a knife one unit
        // short of its turn would look a whole turn wrong.
        EXPECT_NEAR((slave.position() + 1) % 3600, 1, 1);
        run_at(master, 1000);
        // Between two cuts, so the knife is turning when it is halted.
        run_to(first_cut + 1200);
        cutter.Enable = cutter.Signal = false;
        ASSERT_TRUE(until([&] { return !cutter.Busy; }));
        EXPECT_EQ(state_of(slave), plcopen_state::standstill);
        EXPECT_EQ(slave.speed(), 0);
        stop(master);
    }
}

TEST_F(CrossCutter, RefusesWhatLeavesNoRoom)
{
    using Block = MC_KQ_CrossCutterControl_typ;
    // Each entry spoils a copy of the valid fixture cutter, so the error comes from that one
    // change. In the second, 400 of material at half speed become 800, more than the product of
    // 700; in the third, the cut would begin right at the start.
    const std::pair<const char*, void (*)(Block&)> cases[] = {
        {"cut of a whole turn", [](Block& b) { b.SyncSlaveDistance = 3600; }},
        {"slow cut longer than the product",
         [](Block& b) { b.ProductLength = 700, b.SyncSpeedPercent = -50; }},
        {"first cut too near", [](Block& b) { b.FirstCutDistance = 200; }},
        {"no knife", [](Block& b) { b.SyncMasterDistance = 0, b.KnifeRadius = 100; }},
        {"product below a unit", [](Block& b) { b.SyncMasterDistance = 0.1F, b.ProductLength = 0.2F; }},
        {"no number", [](Block& b) { b.StartPosition = NAN; }},
        {"unknown mode", [](Block& b) { b.CutMode = 1; }}};
    for (const auto& [name, spoil] : cases) {
        Block block = cutter;
        spoil(block);
        block.Enable = true;
        // A single call has to be enough for the refusal.
        plc.in_cycle(1, [&] { plc.call(block); });
        EXPECT_EQ(block.ErrorID, 29217) << name;
    }

    enable();
    run_at(master, 1000);
    run_to(2000);
    // Leaves a product of 300 for a cut of 400. update would wait for DataUpdated, so the pulse is
    // given alone.
    cutter.LengthCorrection = -1700;
    pulse(cutter.Update);
    ASSERT_TRUE(until([&] { return cutter.Error; }));
    EXPECT_EQ(cutter.ErrorID, 29217);
    // The knife must stand as soon as the error shows.
    EXPECT_EQ(slave.speed(), 0);
}

TEST_F(CrossCutter, GoesForwardsToACutAtANegativeOffset)
{
    // A cut at -1000 is at 2600 within a turn, behind the knife at 3000. The knife goes on to 7200
    // - 1000 = 6200 instead of back.
    move_to(slave, 3000);
    cutter.CutOffset = -1000;
    enable();
    move_to(master, 1000, 1000);
    EXPECT_NEAR(slave.position(), 6200, 1);
}

TEST_F(CrossCutter, TakesANewOffsetWhileItIsParked)
{
    enable();
    move_to(master, 500, 1000);
    cutter.Signal = false;
    move_to(master, 3000, 1000);
    // The cut at 1000 was still made, and the knife has been parked at 3600 + 1800 since 2000.
    ASSERT_EQ(slave.position(), 5400);
    cutter.CutOffset = 300;
    cutter.Signal = true;
    update();
    move_to(master, 5000, 1000);
    // From its park the knife goes 2100 instead of 1800, to 7200 + 300. Each later cut is a full
    // turn on, so the offset is not added again.
    EXPECT_NEAR(slave.position(), 7500, 1);
    move_to(master, 9000, 1000);
    EXPECT_NEAR(slave.position(), 14700, 1);
}

TEST_F(CrossCutter, LosesNoOffsetThatComesJustAsTheKnifeLeavesItsPark)
{
    cutter.ProductLength = 800;
    cutter.SyncMasterDistance = cutter.SyncSlaveDistance = 100;
    enable();
    run_at(master, 1000);
    for (const int early : {12, 8, 4, 2, 0}) {
        cutter.Signal = false;
        // Cuts have their middle 400 after a multiple of 800, so the knife leaves its park at such
        // a multiple. Three products ahead leave time for the last cut and the parking.
        const int32_t leaves = (master.position() / 800 + 3) * 800;
        run_to(leaves - 300);
        ASSERT_EQ(slave.speed(), 0);
        cutter.Signal = true;
        // The new offset arrives between 12 units before the knife sets off and the very moment it
        // does.
        run_to(leaves - early);
        cutter.CutOffset += 100;
        update();
        // The middle of the fourth cut after the park, late enough for the offset whichever way
        // the drive took it.
        run_to(leaves + 3 * 800 + 400);
        EXPECT_NEAR(slave.position() % 3600, cutter.CutOffset, 1) << early;
    }
}

TEST_F(CrossCutter, ACorrectionThatIsTakenBackAtOnceStillWaitsForTheEndOfTheCut)
{
    cutter.CutMode = cut_mode::correct_at_once;
    enable();
    run_at(master, 1000);
    run_to(1400);
    cutter.LengthCorrection = -100;
    update();
    run_to(2900);
    ASSERT_TRUE(cutter.OutOfCut);
    // The value of the moment of the pulse must count, although it is kept waiting until the cut
    // is over. The input is back at 0 by then, but the next product is 1900 long all the same.
    pulse(cutter.Update);
    cutter.LengthCorrection = 0; // as a program does that sets it along with the pulse
    run_to(7000);
    EXPECT_THAT(products(), ElementsAre(1900, 1900, 2000));
    EXPECT_FALSE(slave.has_errors());
}

TEST_F(CrossCutter, ACorrectionJustBeforeTheMaterialNeverTakesTheKnifeBack)
{
    cutter.CutMode = cut_mode::correct_at_once;
    cutter.ProductLength = 600;
    cutter.LengthCorrection = 10;
    enable();
    run_at(master, 1000);
    int32_t knife = slave.position();
    int steps_back = 0;
    // Counts the cycles in which the knife stands behind its place of the cycle before. exchange
    // returns the old place and stores the new one.
    plc.program(1, [&] { steps_back += std::exchange(knife, slave.position()) > slave.position(); });
    for (int early = 16; early >= 0; --early) {
        const size_t count = cuts.size();
        ASSERT_TRUE(until([&] { return cuts.size() == count + 1; }));
        // Stops waiting early units before the next cut begins, where hardly any way is left to
        // make up for the correction.
        run_to(cuts.back().master + 600 - early);
        update();
        ASSERT_TRUE(until([&] { return cuts.size() == count + 3; }));
        // Two products of 600 and one correction of 10, whether it still moves the coming cut or
        // only the one after it.
        EXPECT_EQ(cuts.back().master - cuts[count].master, 1210) << early;
        EXPECT_EQ(steps_back, 0) << early;
    }
    // The program above refers to local variables, so it must not run after they are gone.
    plc.stop();
}

/// New distances of the cut make the list of the correction longer.
TEST_F(CrossCutter, ACorrectionThatBringsOtherValuesAlongNeverTakesTheKnifeBackEither)
{
    cutter.CutMode = cut_mode::correct_at_once;
    cutter.LengthCorrection = 10;
    enable();
    run_at(master, 1000);
    int32_t knife = slave.position();
    int steps_back = 0;
    plc.program(1, [&] { steps_back += std::exchange(knife, slave.position()) > slave.position(); });
    for (const int length : {600, 2000}) {
        cutter.ProductLength = static_cast<float>(length);
        update();
        // Lets the new length take effect, and what the knife did meanwhile is not counted.
        plc.run(4s);
        steps_back = 0;
        for (int early = 60; early >= 0; early -= 3) {
            const size_t count = cuts.size();
            ASSERT_TRUE(until([&] { return cuts.size() == count + 1; }));
            run_to(cuts.back().master + length - early);
            // Switches between two pairs of distances, so that every update brings new values for
            // the cut along with the correction.
            cutter.SyncMasterDistance = cutter.SyncMasterDistance == 400 ? 380 : 400;
            cutter.SyncSlaveDistance = cutter.SyncSlaveDistance == 360 ? 340 : 360;
            update();
            ASSERT_TRUE(until([&] { return cuts.size() == count + 3; }));
            // Reading the counter also clears it, so a step back is reported only for the moment
            // at which it happened.
            EXPECT_EQ(std::exchange(steps_back, 0), 0) << early << " before a cut, length " << length;
        }
    }
    EXPECT_FALSE(slave.has_errors());
    plc.stop();
}

TEST_F(CrossCutter, EachOfTwoCorrectionsMovesTheComingCut)
{
    cutter.CutMode = cut_mode::correct_at_once;
    enable();
    run_at(master, 1000);
    // Both updates come between the cuts at 800 and 2800. The second adds to the first: 2000 + 100
    // + 30 = 2130, and the next product is plain again.
    for (const auto& [material, correction] : {std::pair{1400, 100.0F}, {1800, 30.0F}}) {
        run_to(material);
        cutter.LengthCorrection = correction;
        update();
    }
    run_to(5500);
    EXPECT_THAT(products(), ElementsAre(2130, 2000));
}

/// The drive goes to a new offset at the end of a cut. A second `Update` comes at every moment around that.
TEST_F(CrossCutter, ANewOffsetCountsOnceWhateverUpdateFollowsIt)
{
    // What the second update adds: nothing, 10 more of offset, or a change that has nothing to do
    // with the offset.
    const struct
    {
        const char* name;
        float offset, master_speed;
    } second_updates[] = {{"without a change", 0, 0}, {"of the offset", 10, 0}, {"of something else", 0, 1}};
    cutter.ProductLength = 200;
    cutter.SyncMasterDistance = cutter.SyncSlaveDistance = 60;
    enable();
    run_at(master, 1000);
    for (const auto& second : second_updates) {
        for (int early = 8; early >= -2; --early) {
            // The middle of the cut in the next product; with a length of 200 the middles are at
            // 100, 300, 500 and so on.
            const int32_t cut = (master.position() / 200 + 1) * 200 + 100;
            run_to(cut - 100);
            cutter.CutOffset += 10;
            update();
            // The cut ends 30 after its middle, so the second update comes from 8 units before
            // that end to 2 after it.
            run_to(cut + 30 - early);
            cutter.CutOffset += second.offset;
            cutter.MasterMaxVelocity += second.master_speed;
            update();
            // Three products later the knife must be at the sum of the offsets so far. A loss or a
            // double count would show in the later rounds too, hence the ASSERT.
            run_to(cut + 600);
            ASSERT_NEAR(slave.position() % 3600, cutter.CutOffset, 1) << second.name << ", " << early;
        }
    }
}

TEST_F(CrossCutter, AnUpdateLeavesTheShiftOfARunningKnifeAlone)
{
    MC_KQ_Offset_typ offset{
        .Axis = slave, .Shift = 50, .Velocity = 1000, .Acceleration = 10'000, .Mode = shift_mode::in_time};
    use(offset);
    enable();
    offset.Enable = offset.StartShift = true;
    move_to(master, 1000, 1000);
    cutter.ProductLength = 1500;
    update();
    move_to(master, 2500, 1000);
    // The new length puts the second cut at 1000 + 1500 = 2500, where the knife is at 7200 and the
    // shift of 50. The update must neither remove nor repeat it.
    EXPECT_NEAR(slave.position(), 7250, 1);
    EXPECT_EQ(offset.ActualShift, 50);
    plc.stop();
}

/// The operator sets the offset and then a new length before the knife sets off.
TEST_F(CrossCutter, AnUpdateBeforeTheStartLeavesAKeptShiftAlone)
{
    // At a speed of 20 the shift of 50 takes two and a half seconds, so the update after one
    // second falls into the middle of it.
    MC_KQ_Offset_typ offset{.Axis = slave, .Shift = 50, .Velocity = 20, .Acceleration = 10'000};
    offset.Mode = shift_mode::in_time;
    offset.ShiftKind = shift_kind::absolute_kept;
    use(offset);
    // Without a signal the knife stays at rest while the shift is made.
    cutter.Signal = false;
    enable();
    offset.Enable = true;
    ASSERT_TRUE(until([&] { return offset.Valid; })) << offset.ErrorID;
    offset.StartShift = true;
    plc.run(1s);
    cutter.ProductLength = 1500;
    update();
    EXPECT_TRUE(until([&] { return offset.ShiftDone; }, 3s));
    EXPECT_EQ(offset.ActualShift, 50);
    plc.stop();
}

/// The drive has forgotten the cutter, and gives the shift a variable that took the product length.
TEST_F(CrossCutter, LeavesNothingBehindInADriveThatRestarts)
{
    enable();
    cutter.Enable = false;
    restart_slave_drive();
    // Gives the restarted slave a plain coupling for the shift, without the cutter.
    MC_GearIn_typ gear{.Master = master, .Slave = slave, .RatioNumerator = 1, .RatioDenominator = 1};
    MC_KQ_Offset_typ offset{
        .Axis = slave, .Shift = 50, .Velocity = 1000, .Acceleration = 10'000, .Mode = shift_mode::in_time};
    use(gear);
    use(offset);
    gear.Execute = offset.Enable = true;
    ASSERT_TRUE(until([&] { return offset.Valid; })) << gear.ErrorID;
    offset.StartShift = true;
    plc.run(500ms);
    // Were the product length still linked to the shift, the result would not be 50.
    EXPECT_EQ(offset.ActualShift, 50);
    plc.stop();
}

/// The cam is x + 2x² - 8x³ + 10x⁴ - 4x⁵. A quarter into the cut it is 9/256 of 360 ahead of the line.
TEST_F(CrossCutter, CutsAlongACam)
{
    // No table 3 has been loaded yet, so the start must fail. Enable goes low afterwards to let
    // the block start afresh.
    cutter.CamIndex = 3;
    cutter.Enable = true;
    ASSERT_TRUE(until([&] { return cutter.Error; }, 2s));
    EXPECT_EQ(cutter.ErrorID, 29230) << "the drive has no such cam";
    cutter.Enable = false;

    ASSERT_EQ(download_cam(plc, *slave.axis, 3, cam_of(1, 1, {{{0, 1, 2, -8, 10, -4}, 1}})), 0);
    enable();
    // The cut begins at 800 with the knife at 3420. At 900 a straight line would give 3510, and
    // 360 * 9/256 = 12.7 more make 3523; at 1100 the knife is as far behind the line.
    for (const auto& [material, knife] :
         {std::pair{800, 3420}, {900, 3523}, {1000, 3600}, {1100, 3677}, {2900, 7123}, {3000, 7200}}) {
        move_to(master, static_cast<float>(material), 1000);
        EXPECT_NEAR(slave.position(), knife, 1) << material;
    }

    // Comes in the middle of the cut at 3000. The next one follows the straight line again: 10800
    // - 90 = 10710 at 4900, where the cam would give about 10723.
    cutter.CamIndex = 0;
    update();
    move_to(master, 4900, 1000);
    EXPECT_NEAR(slave.position(), 10'710, 1);
    // Already names the middle of the present cut, although the material is still 100 before it.
    EXPECT_EQ(cutter.LatchedPosition, 5000);
}

TEST(CrossCutterOnAParameter, CutsInTheUnitsOfTheAxisThatStandsForItsMaster)
{
    // In both rows 200 of product are 2000 increments, by the units of the knife in the first and
    // of the master in the second.
    const struct
    {
        const char* name;
        MachineSetup setup;
        uint16_t parameter;
        bool names_master;
    } rows[] = {
        {"of the knife's drive", {.slave_axis = {.units = 10}}, parid::vax_position},
        {"of another drive, whose period does not count",
         {.master = MasterOn::other_drive, .master_axis = {.period = 1300, .units = 10}},
         parid::position_controller_set_position,
         true},
    };
    // Taken by value, because the setup is completed here.
    for (auto row : rows) {
        SCOPED_TRACE(row.name);
        row.setup.slave_axis.period = 3600;
        row.setup.slave_axis.acceleration_limit = 1e6F;
        CoupledMachine machine(row.setup);
        machine.start();
        MC_KQ_CrossCutterControl_typ cutter{.Master = row.names_master ? machine.master.axis : nullptr,
                                            .Slave = machine.slave,
                                            .SyncMasterDistance = 40,
                                            .SyncSlaveDistance = 360.0F / row.setup.slave_axis.units,
                                            .ProductLength = 200,
                                            .CutMode = cut_mode::at_start_position,
                                            .StartPosition = 50, // too near: the first cut is a product later
                                            .MasterParID = row.parameter,
                                            .MasterMaxVelocity = 200,
                                            .Enable = true,
                                            .Signal = true};
        machine.use(cutter);
        ASSERT_TRUE(machine.until([&] { return cutter.Active; })) << cutter.ErrorID;
        const auto units = static_cast<float>(row.setup.master_axis.units);
        // Positions in increments since the start. The first cut is at 2500, so the knife is still
        // at 0 at 1200, at 3600 - 90 at 2400, halfway at 3500 and 90 past the second cut at 4600.
        for (const auto& [material, knife] : {std::pair{1200, 0}, {2400, 3510}, {3500, 5400}, {4600, 7290}}) {
            // A periodic axis takes a target within its turn: with a period of 1300, 2400 becomes
            // 1100. The material still counts on through the wraps.
            const uint32_t period = row.setup.master_axis.period;
            machine.move_to(machine.master, (period != 0 ? material % period : material) / units,
                            2000 / units);
            EXPECT_NEAR(machine.slave.position(), knife, 1) << material;
        }
        EXPECT_EQ(std::pair(cutter.CutCount, cutter.LatchedPosition), std::pair(1U, 4500));
        // The cutter is destroyed before the machine, so the PLC must have ended its calls by
        // then.
        machine.plc.stop();
    }
}

TEST_F(CrossCutter, GoesBackNoFurtherThanToTheBeginOfItsCutOrCompensation)
{
    // Back from 1100 to 500 the knife stops at 3420, where its cut began. Back from 2000 to 900 it
    // stops at 3780, the end of the cut and the begin of the way to the next. Forwards again it
    // takes up its old relation to the material, and the cut that it passed counts once.
    enable();
    for (const auto& [material, knife] :
         {std::pair{1100, 3690}, {500, 3420}, {1000, 3600}, {2000, 5400}, {900, 3780}, {3000, 7200}}) {
        move_to(master, static_cast<float>(material), 1000);
        EXPECT_NEAR(slave.position(), knife, 1) << material;
    }
    EXPECT_EQ(cutter.CutCount, 1U);
}

TEST(CrossCutterInUserUnits, ACutIsShorterThanATurnOfTheKnife)
{
    CoupledMachine machine({.slave_axis = {.period = 3600, .units = 10}});
    machine.start();
    // With 10 increments to a unit, the period of 3600 is a turn of 360 units. Only a distance
    // below that is accepted, whereas 360 would pass if it were compared with the increments.
    for (const auto& [distance, error] : {std::pair{359.0F, 0}, {360.0F, 29217}, {361.0F, 29217}}) {
        MC_KQ_CrossCutterControl_typ cutter{.Master = machine.master,
                                            .Slave = machine.slave,
                                            .SyncMasterDistance = 400,
                                            .SyncSlaveDistance = distance,
                                            .ProductLength = 2000,
                                            .Enable = true};
        machine.plc.in_cycle(1, [&] { machine.plc.call(cutter); });
        EXPECT_EQ(cutter.ErrorID, error) << distance;
    }
    machine.plc.stop();
}

/// The material is on the real axis. It has passed its start position, which comes again in its next period.
TEST(CrossCutterOnAVirtualAxis, StartsInTheMastersNextPeriodAlsoAfterARestartOfTheDrive)
{
    CoupledMachine machine(
        {.master_axis = {.period = 3600, .acceleration_limit = 1e6F}, .slave_axis = {.period = 5000}});
    // The roles are swapped: the material is the machine's slave axis with a period of 5000, and
    // the knife is its master axis.
    MachineAxis &material = machine.slave, &knife = machine.master;
    machine.start();
    MC_KQ_CrossCutterControl_typ cutter{.Master = material,
                                        .Slave = knife,
                                        .SyncMasterDistance = 400,
                                        .SyncSlaveDistance = 360,
                                        .CutMode = cut_mode::at_start_position,
                                        .StartPosition = 1500,
                                        .MasterMaxVelocity = 5000,
                                        .Signal = true};
    machine.use(cutter);
    const auto knife_at = [&](float position) {
        return machine.move_to(material, position), knife.position();
    };
    // The second round repeats the first after the drive has lost everything, and must end the
    // same way.
    for (const char* when : {"at first", "after a restart"}) {
        SCOPED_TRACE(when);
        knife_at(1000);
        // The round before left 1000 here.
        cutter.ProductLength = 2000;
        // Enable is still high in the second round, so setting it to true would give no rising
        // edge.
        machine.raise(cutter.Enable);
        ASSERT_TRUE(machine.until([&] { return cutter.Active; })) << cutter.ErrorID;
        // The start position was only 500 ahead at 1000, too near for a first cut, so the material
        // passes it while the knife stands.
        EXPECT_EQ(knife_at(4000), 0);
        EXPECT_NEAR(knife_at(1500), 3600, 1);
        cutter.ProductLength = 1000;
        machine.pulse(cutter.Update);
        // The update comes in the middle of the cut at 1500, and the new length of 1000 puts the
        // next one at 2500.
        EXPECT_NEAR(knife_at(2500), 7200, 1);
        machine.restart_slave_drive();
        EXPECT_EQ(cutter.ErrorID, 29265);
    }
    machine.plc.stop();
}

/// The master has turned a few times and is homed when the knife has its program already.
TEST(CrossCutterWithAPeriodicMaster, BeginsWhereTheMasterIsAfterAHoming)
{
    CoupledMachine machine(
        {.master_axis = {.period = 3600}, .slave_axis = {.period = 3600, .acceleration_limit = 1e6F}});
    machine.start();
    // Each move is half a turn.
    for (const float position : {1800, 0, 1800, 0, 1800})
        machine.move_to(machine.master, position);
    MC_KQ_CrossCutterControl_typ cutter{.Master = machine.master,
                                        .Slave = machine.slave,
                                        .SyncMasterDistance = 400,
                                        .SyncSlaveDistance = 360,
                                        .ProductLength = 2000,
                                        .CutMode = cut_mode::at_start_position,
                                        .StartPosition = 1500,
                                        .MasterMaxVelocity = 5000,
                                        .Enable = true};
    machine.use(cutter);
    ASSERT_TRUE(machine.until([&] { return cutter.Active; })) << cutter.ErrorID;
    // Homes the master between Active and the signal. The start position must then count from the
    // new zero and not from the turns before.
    machine.make_ready(machine.master);
    cutter.Signal = true;
    // Lets the block take the signal before the material moves.
    machine.plc.run(50ms);
    machine.move_to(machine.master, 1500, 1000);
    EXPECT_NEAR(machine.slave.position(), 3600, 1);
    machine.plc.stop();
}

TEST_F(CrossCutter, IsRestartedWhereItWasHalted)
{
    enable();
    move_to(master, 2000, 1000);
    // The material is at 2000 and the knife at 5400, halfway between two cuts.
    cutter.Enable = cutter.Signal = false;
    ASSERT_TRUE(until([&] { return !cutter.Busy; }));
    cutter.CutMode = cut_mode::restart;
    enable();
    // Ready means that the knife waits for its signal, which is why this falls again once the
    // signal is there.
    EXPECT_TRUE(cutter.StatusReady);
    cutter.Signal = true;
    plc.run(50ms);
    EXPECT_FALSE(cutter.StatusReady);
    move_to(master, 5000, 1000);
    // The same place as without the halt: 5400 and one and a half turns.
    EXPECT_NEAR(slave.position(), 10800, 1);
    EXPECT_FALSE(cutter.Error) << cutter.ErrorID;
}

/// The knife stands between two cuts when its drive is switched off.
TEST_F(CrossCutter, ARestartKeepsTheShiftsThatItsCutsHad)
{
    const struct
    {
        uint16_t kind;
        bool stays_enabled;
    } rows[] = {
        {shift_kind::absolute, true}, {shift_kind::absolute_kept, true}, {shift_kind::absolute, false}};
    for (const auto& [kind, stays_enabled] : rows) {
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", stays enabled " << stays_enabled);
        MC_KQ_Phasing_typ phase{.Axis = slave,
                                .Shift = 60,
                                .Velocity = 1000,
                                .Acceleration = 50'000,
                                .Mode = shift_mode::in_time,
                                .ShiftKind = kind,
                                .Enable = true};
        const int program = use(phase);
        cutter.CutMode = cut_mode::at_once;
        enable();
        // The master does not return to 0 between the rows, so ways count from where each row
        // begins.
        const int32_t start = master.position();
        const auto knife_at = [&](int32_t way) {
            move_to(master, static_cast<float>(start + way), 1000);
            return slave.position() % 3600;
        };
        ASSERT_TRUE(until([&] { return phase.Valid; }));
        pulse(phase.StartShift);
        // A shift of 60 on the material is 54 on the knife, nine tenths of it. Cuts have their
        // middle at 1000, 3000, 5000 and so on from the start.
        EXPECT_NEAR(knife_at(3000), 54, 1);
        knife_at(3900); // between two cuts
        slave.power.Enable = false;
        // In the last row the shift block loses its Enable as well while the power is off.
        phase.Enable = stays_enabled;
        plc.run(200ms);
        cutter.Enable = false;
        slave.power.Enable = phase.Enable = true;
        ASSERT_TRUE(until([&] { return slave.power.Status; }));
        cutter.CutMode = cut_mode::restart;
        enable();
        // A lost shift would give 0 here and one that was added again 108. The second check shows
        // that it also stays in the next cut.
        EXPECT_NEAR(knife_at(5000), 54, 1);
        EXPECT_NEAR(knife_at(7000), 54, 1);
        cutter.Enable = phase.Enable = false;
        plc.run(200ms);
        // The block lives only for one row, so its program has to end with it.
        plc.end_program(program);
    }
}

/// A restarted knife would cut at another angle from then on. Less than a degree is a drift.
TEST_F(CrossCutter, IsNotRestartedWhenMaterialOrKnifeHasMovedMeanwhile)
{
    enable();
    move_to(master, 2000, 1000);
    cutter.Enable = false;
    ASSERT_TRUE(until([&] { return !cutter.Busy; }));
    const auto knife = static_cast<float>(slave.position());

    // Copied after the halt, so it brings the same cut values but is a block of its own that has
    // not yet run.
    MC_KQ_CrossCutterControl_typ second = cutter;
    second.CutMode = cut_mode::restart;
    use(second);
    const struct
    {
        const char* name;
        float material, knife;
        // A turn has 3600 units, so a degree is 10. The drift of -9 is just below it and is
        // accepted, while 100 is refused.
        int error;
    } rows[] = {{"material", 2250, 0, 29217}, {"knife", 2000, 100, 29217}, {"both drift", 2005, -9, 0}};
    for (const auto& row : rows) {
        // The movement must be noticed both when the signal is there with Enable and when it comes
        // 300 ms later.
        for (const bool signal_at_once : {true, false}) {
            SCOPED_TRACE(row.name);
            move_to(master, row.material, 1000, move_direction::shortest_way);
            // Targets are places within one turn, and the shortest way goes back as well as
            // forwards.
            move_to(slave, std::fmod(knife + row.knife, 3600.0F), 1000, move_direction::shortest_way);
            second.Signal = signal_at_once;
            second.Enable = true;
            plc.run(300ms);
            second.Signal = true;
            plc.run(300ms);
            EXPECT_EQ(second.ErrorID, row.error);
            second.Enable = false;
            // The error must be gone too, or the next round would read the old one.
            ASSERT_TRUE(until([&] { return !second.Busy && !second.Error; }));
        }
    }
    plc.stop();
}

TEST_F(CrossCutter, EachEnableBeginsWithItsOwnLength)
{
    run_at(master, 1000);
    for (const int length : {2000, 1500, 2000}) {
        cutter.ProductLength = static_cast<float>(length);
        // The record starts anew with each Enable, as CutCount does: it reaches 2 in every round.
        cuts.clear();
        enable();
        ASSERT_TRUE(until([&] { return cutter.CutCount == 2 && cutter.InCut; })) << cutter.ErrorID;
        EXPECT_THAT(products(), ElementsAre(length));
        // Recorded at the begin of the cut, 180 before the full turn.
        EXPECT_NEAR(cuts.back().knife % 3600, 3420, 5);
        // The update hands 1800 and the correction over, and the cutter is disabled soon after.
        // The next round must show neither in its first product.
        cutter.ProductLength = 1800; // and these are left behind in the drive
        cutter.LengthCorrection = 50;
        update();
        plc.run(400ms);
        cutter.Enable = false;
        ASSERT_TRUE(until([&] { return !cutter.Busy; }));
    }
    EXPECT_FALSE(slave.has_errors());
}

TEST(CrossCutterAtTheWrap, RunsWithTheMaterialInEveryCut)
{
    // The master starts 262144 units below the end of its 32-bit range and passes it after about
    // 131 cuts. At 8 million a turn the knife passes the end of its own range after about 268
    // turns, so 280 cuts cover both.
    constexpr int32_t period = 8'000'000, length = 2000, start = 2'147'221'504;
    CoupledMachine machine(
        {.slave_axis = {.period = period, .speed_limit = 2e9F, .acceleration_limit = 1e11F}});
    machine.start();
    machine.make_ready(machine.master, start);
    MC_KQ_CrossCutterControl_typ cutter{.Master = machine.master,
                                        .Slave = machine.slave,
                                        .SyncMasterDistance = 400,
                                        .SyncSlaveDistance = 400,
                                        .ProductLength = length,
                                        .MasterMaxVelocity = 40'000,
                                        .Enable = true,
                                        .Signal = true};
    machine.use(cutter);
    ASSERT_TRUE(machine.until([&] { return cutter.InCut; })) << cutter.ErrorID;
    machine.run_at(machine.master, 40'000);

    int checked = 0;
    while (cutter.CutCount < 280 && !cutter.Error && !HasFailure()) {
        machine.plc.cycles(1);
        const int32_t material = machine.master.position() - start;
        const int32_t from_cut = material % length - length / 2;
        // Only compares inside the cut, where the knife has to follow the material; between cuts
        // it runs at another speed.
        if (std::abs(from_cut) >= 200)
            continue;
        ++checked;
        EXPECT_NEAR(machine.slave.position() - (material / length + 1) * period, from_cut, 1) << material;
        EXPECT_EQ(cutter.LatchedPosition - start, material - from_cut);
    }
    // Shows that the loop did not end early or skip its checks. At 40 units a cycle a cut of 400
    // gives about ten of them.
    EXPECT_GT(checked, 2000) << cutter.ErrorID;
    // Negative positions prove that both axes have gone through the wrap.
    EXPECT_LT(machine.master.position(), 0);
    EXPECT_LT(machine.slave.position(), 0);
    machine.plc.stop();
}

// Differs from CrossCutter only in where the master is.
class CrossCutterOnAnotherDrive : public CrossCutter
{
protected:
    CrossCutterOnAnotherDrive() : CrossCutter(MasterOn::other_drive) {}
};

TEST_F(CrossCutterOnAnotherDrive, ComputesItsCutFromTheKnife)
{
    // With 0 here the block works out the material's way from the knife. Two knives share the
    // circumference of 6283, and 360 of 3600 is a tenth of the 3142 from one to the next, hence
    // 314. Ten per cent more speed makes that 285 of material.
    cutter.SyncMasterDistance = 0;
    cutter.KnifeRadius = 1000;
    cutter.KnifeCount = 2;
    cutter.SyncSpeedPercent = 10; // 314 of the knife's edge for 285 of the material
    enable();
    move_to(master, 1000 + 57, 1000);
    // 57 is a fifth of the 285, so the knife has made a fifth of its 360, which is 72.
    EXPECT_NEAR(slave.position(), 3600 + 72, 1);
}

} // namespace
