// A knife with a period of 3600 that cuts products of 2000. The middle of a cut is where the knife passes its offset.

#include "coupled_axes.h"
#include "cross_cutter.h"

#include <gmock/gmock.h>

using namespace bench;
using testing::ElementsAre;

namespace
{

class CrossCutter : public CoupledAxes
{
protected:
    explicit CrossCutter(MasterOn where = MasterOn::same_drive)
        : CoupledAxes({.master = where, .slave_axis = {.period = 3600, .acceleration_limit = 1e6F}})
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
        plc.cycles(20);
    }
    void run_to(int32_t position)
    {
        ASSERT_TRUE(until([&] { return master.position() - position >= 0; })) << cutter.ErrorID;
    }
    void update()
    {
        pulse(cutter.Update);
        ASSERT_TRUE(until([&] { return cutter.DataUpdated; }, 2s)) << cutter.ErrorID;
    }
    /// Returns the lengths of the products.
    std::vector<int> products() const
    {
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
        if (cutter.OutOfCut && !in_material_)
            cuts.push_back({master.position(), slave.position()});
        in_material_ = cutter.OutOfCut;
    }
    bool in_material_ = false;
};

TEST_F(CrossCutter, RunsWithTheMaterialParksAndGoesOn)
{
    enable();
    const auto expect_at = [&](float material, int knife, uint32_t count) {
        move_to(master, material, 1000);
        EXPECT_NEAR(slave.position(), knife, 1) << material;
        EXPECT_EQ(cutter.CutCount, count) << material;
    };
    expect_at(1000, 3600, 0);
    EXPECT_EQ(cutter.LatchedPosition, 1000);
    EXPECT_TRUE(cutter.OutOfCut);
    expect_at(1100, 3690, 0);
    expect_at(3000, 7200, 1);
    EXPECT_EQ(cutter.LatchedPosition, 3000);
    move_to(master, 4000, 1000);
    cutter.Signal = false;
    expect_at(5000, 10800, 2);
    expect_at(11000, 12600, 3);
    cutter.Signal = true;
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
    run_to(2000);
    cutter.LengthCorrection = 100;
    update();
    run_to(6000);
    cutter.LengthCorrection = 0;
    cutter.ProductLength = 1500;
    update();
    run_to(9200);
    EXPECT_THAT(products(), ElementsAre(2000, 2100, 2000, 1500));

    cutter.CutOffset = -10.5F;
    for (int again = 0; again < 3; ++again) {
        update();
        plc.run(1s);
    }
    plc.run(3s);
    EXPECT_NEAR((cuts.back().knife - cuts[2].knife) % 3600, 3590, 1) << "once, however often it is updated";
    EXPECT_FALSE(slave.has_errors());
}

TEST_F(CrossCutter, MovesTheComingCutButNotInsideTheMaterial)
{
    cutter.CutMode = cut_mode::correct_at_once;
    cutter.LengthCorrection = 100;
    enable();
    run_at(master, 1000);
    run_to(1600);
    update();
    run_to(3050);
    ASSERT_TRUE(cutter.OutOfCut);
    update();
    run_to(7600);
    EXPECT_THAT(products(), ElementsAre(2100, 2100, 2000));
}

TEST_F(CrossCutter, StartsAtASignalIsHaltedAndStartsAgain)
{
    cutter.Signal = false;
    cutter.CutMode = cut_mode::at_start_position;
    cutter.StartPosition = 1500;
    for (const int first_cut : {1500, 5500}) {
        enable();
        EXPECT_EQ(state_of(slave), plcopen_state::synchronized_motion);
        cutter.Signal = true;
        plc.run(50ms);
        move_to(master, float(first_cut), 1000);
        EXPECT_NEAR((slave.position() + 1) % 3600, 1, 1);
        run_at(master, 1000);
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
        plc.in_cycle(1, [&] { plc.call(block); });
        EXPECT_EQ(block.ErrorID, 29217) << name;
    }

    enable();
    run_at(master, 1000);
    run_to(2000);
    cutter.LengthCorrection = -1700;
    pulse(cutter.Update);
    ASSERT_TRUE(until([&] { return cutter.Error; }));
    EXPECT_EQ(cutter.ErrorID, 29217);
    EXPECT_EQ(slave.speed(), 0);
}

TEST_F(CrossCutter, GoesForwardsToACutAtANegativeOffset)
{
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
    ASSERT_EQ(slave.position(), 5400);
    cutter.CutOffset = 300;
    cutter.Signal = true;
    update();
    move_to(master, 5000, 1000);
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
        const int32_t leaves = (master.position() / 800 + 3) * 800;
        run_to(leaves - 300);
        ASSERT_EQ(slave.speed(), 0);
        cutter.Signal = true;
        run_to(leaves - early);
        cutter.CutOffset += 100;
        update();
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
    pulse(cutter.Update);
    cutter.LengthCorrection = 0; // as a program does that sets it along with the pulse
    run_to(7000);
    EXPECT_THAT(products(), ElementsAre(1900, 1900, 2000));
    EXPECT_FALSE(slave.has_errors());
}

TEST_F(CrossCutter, IsRestartedWhereItWasHalted)
{
    enable();
    move_to(master, 2000, 1000);
    cutter.Enable = cutter.Signal = false;
    ASSERT_TRUE(until([&] { return !cutter.Busy; }));
    cutter.CutMode = cut_mode::restart;
    enable();
    EXPECT_TRUE(cutter.StatusReady);
    cutter.Signal = true;
    plc.run(50ms);
    EXPECT_FALSE(cutter.StatusReady);
    move_to(master, 5000, 1000);
    EXPECT_NEAR(slave.position(), 10800, 1);
    EXPECT_FALSE(cutter.Error) << cutter.ErrorID;
}

TEST_F(CrossCutter, EachEnableBeginsWithItsOwnLength)
{
    run_at(master, 1000);
    for (const int length : {2000, 1500, 2000}) {
        cutter.ProductLength = static_cast<float>(length);
        cuts.clear();
        enable();
        ASSERT_TRUE(until([&] { return cutter.CutCount == 2 && cutter.InCut; })) << cutter.ErrorID;
        EXPECT_THAT(products(), ElementsAre(length));
        EXPECT_NEAR(cuts.back().knife % 3600, 3420, 5);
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
        if (std::abs(from_cut) >= 200)
            continue;
        ++checked;
        EXPECT_NEAR(machine.slave.position() - (material / length + 1) * period, from_cut, 1) << material;
        EXPECT_EQ(cutter.LatchedPosition - start, material - from_cut);
    }
    EXPECT_GT(checked, 2000) << cutter.ErrorID;
    EXPECT_LT(machine.master.position(), 0);
    EXPECT_LT(machine.slave.position(), 0);
    machine.plc.stop();
}

class CrossCutterOnAnotherDrive : public CrossCutter
{
protected:
    CrossCutterOnAnotherDrive() : CrossCutter(MasterOn::other_drive) {}
};

TEST_F(CrossCutterOnAnotherDrive, ComputesItsCutFromTheKnife)
{
    cutter.SyncMasterDistance = 0;
    cutter.KnifeRadius = 1000;
    cutter.KnifeCount = 2;
    cutter.SyncSpeedPercent = 10; // 314 of the knife's edge for 285 of the material
    enable();
    move_to(master, 1000 + 57, 1000);
    EXPECT_NEAR(slave.position(), 3600 + 72, 1);
}

} // namespace
