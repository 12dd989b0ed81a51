// How an emulated slave moves under the two dwell couplings. The master is moved from point to point, so that every position
// can be worked out by hand.

#include "cam_dwell.h"
#include "cams.h"
#include "coupled_axes.h"
#include "gears.h"

#include "error_numbers.h"
#include "parameter_ids.h"

using namespace bench;

namespace
{

/// The cam is a line of 400 for the master and, with the factor, 400 for the slave. Counted from the start position at
/// 1000: the lead-in has brought the slave to 50, the cam ends at 400 / 450, the dwell at 500 / 450, the next cam at 900 / 850.
///
/// The sections are 400 for the master and 200 for the slave, the first one 500 and 250; so they end at 400 / 250, then after
/// the dwell at 900 / 450.
class DwellMachine : public CoupledMachine
{
public:
    explicit DwellMachine(const MachineSetup& setup = {}) : CoupledMachine(setup) {}
    // `cam` and `sections` are destroyed before the base class, and programs still call them.
    // Stopping here keeps a program from running a block that is gone.
    ~DwellMachine() { plc.stop(); }

    void start()
    {
        CoupledMachine::start();
        // The table number is the CamTableID of `cam`. The line is 200 high, and the SlaveFactor
        // of 2 makes 400 of it.
        download_cam(plc, *slave.axis, 3, line_cam(400, 200), true);
        use(cam);
        use(sections);
    }

    template <class Block>
    void enable(Block& block)
    {
        raise(block.Enable);
        // The wait also ends when the block gives up, so an error is reported at once with its
        // number instead of after the time limit.
        ASSERT_TRUE(until([&] { return block.Active || !block.Busy; }) && block.Active)
            << "error " << block.ErrorID;
    }
    template <class Block>
    void disable(Block& block)
    {
        block.Enable = false;
        // The block must see the input off before its Busy means anything.
        plc.cycles(1);
        ASSERT_TRUE(until([&] { return !block.Busy; }));
    }
    /// Gives the drive time to take the command.
    void command(bool& input)
    {
        pulse(input);
        plc.run(50ms);
    }
    /// Returns where the slave is when the master has gone to the position.
    int32_t slave_at(float position, uint8_t direction = move_direction::positive)
    {
        move_to(master, position, 1000, direction);
        return slave.position();
    }

    // The lead-in ends at the start position and therefore begins at 1000 - 100 = 900. That is why
    // several tests expect a slave at rest with the master at 890.
    MC_KQ_CamDwell_typ cam{.Master = master,
                           .Slave = slave,
                           .LeadInMasterDistance = 100,
                           .LeadInSlaveDistance = 50,
                           .LeadOutMasterDistance = 80,
                           .LeadOutSlaveDistance = 40,
                           .LeadOutMasterPosition = 200,
                           .MasterStartPosition = 1000,
                           .DwellMasterDistance = 100,
                           .MasterFactor = 1,
                           .SlaveFactor = 2,
                           .CamTableID = 3,
                           .MaxMasterSpeed = 1000};
    MC_KQ_AutoCamDwell_typ sections{.Master = master,
                                    .Slave = slave,
                                    .LeadInMasterDistance = 100,
                                    .LeadInSlaveDistance = 50,
                                    .LeadOutMasterDistance = 80,
                                    .LeadOutSlaveDistance = 40,
                                    .MasterStartPosition = 1000,
                                    .DwellMasterDistance = 100,
                                    .CamMasterDistance = 400,
                                    .CamSlaveDistance = 200,
                                    .MaxMasterSpeed = 1000};
};

class Dwell : public testing::Test, public DwellMachine
{
protected:
    void SetUp() override { start(); }

    template <class Block>
    void couple_after_every_kind_of_end(Block&, int32_t way);
};

TEST(Dwells, LeadInCamDwellCamAndLeadOut)
{
    const struct
    {
        const char* name;
        MachineSetup setup;
        uint16_t parameter;
    } rows[] = {{"same drive"},
                {"other drive", {.master = MasterOn::other_drive}},
                {"periodic master", {.master_axis = {.period = 3600}}},
                {"parameter", {}, parid::vax_position}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        DwellMachine machine(row.setup);
        machine.start();
        MC_KQ_CamDwell_typ& cam = machine.cam;
        cam.MasterParID = row.parameter;
        // The parameter replaces the axis as master. It holds the position of the same virtual
        // axis, so the expected numbers stay the same.
        if (row.parameter != 0)
            cam.Master = nullptr;
        machine.enable(cam);
        machine.command(cam.StartCoupling);

        EXPECT_EQ(machine.slave_at(890), 0);
        machine.slave_at(950);
        EXPECT_FALSE(cam.InSync) << "in the lead-in";
        // 50 from the lead-in and 100 from the cam, which is 1 to 1 with its factor.
        EXPECT_NEAR(machine.slave_at(1100), 150, 1);
        EXPECT_TRUE(cam.InCam && cam.InSync && !cam.InDwell);
        EXPECT_NEAR(machine.slave_at(1450), 450, 1);
        EXPECT_TRUE(!cam.InCam && cam.InSync && cam.InDwell);
        // The dwell ends at 1500, so the second cam has run for 100: 450 + 100.
        EXPECT_NEAR(machine.slave_at(1600), 550, 1);

        machine.command(cam.EndCoupling);
        // The lead-out position of 200 counts from the start of the cam, here 1500 + 200 = 1700.
        // At 1690 the request is pending and the slave still follows the cam: 450 + 190.
        EXPECT_NEAR(machine.slave_at(1690), 640, 1) << "before the lead-out position";
        machine.slave_at(1750);
        EXPECT_FALSE(cam.InCam) << "in the lead-out, which takes the rest of the cam in";
        // The end is that of the second cam plus the lead-out distance, however far the master
        // goes on.
        EXPECT_NEAR(machine.slave_at(2500), 850 + 40, 1);
        EXPECT_TRUE(cam.Active && !cam.InSync);
        // A jump where two parts meet would show here even if the positions checked above were
        // right.
        EXPECT_LE(machine.slave.longest_step, 2);
        EXPECT_FALSE(machine.slave.has_errors());

        machine.disable(cam);
        EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::standstill);
    }
}

TEST(Dwells, SectionsAndDwells)
{
    for (const MasterOn master : {MasterOn::same_drive, MasterOn::other_drive}) {
        DwellMachine machine({.master = master});
        machine.start();
        MC_KQ_AutoCamDwell_typ& block = machine.sections;
        // Set before the block is enabled, so this also covers a start request that is there from
        // the beginning.
        block.StartCoupling = true;
        machine.enable(block);
        machine.plc.run(50ms);

        // The first section takes the lead-in in: it runs from 900 to 1400, and at 1150 half of
        // its 250 is done.
        EXPECT_NEAR(machine.slave_at(1150), 125, 1) << "half of the first section";
        EXPECT_TRUE(block.InCam && block.InSync);
        // The slave stands in the dwell from 1400 to 1500, so the position can be compared
        // exactly.
        EXPECT_EQ(machine.slave_at(1450), 250);
        EXPECT_TRUE(block.InDwell && !block.InCam);
        EXPECT_EQ(machine.slave_at(1950), 450);

        // At 1950 the master is in the second dwell, from 1900 to 2000. One more section of 200
        // follows, and then the 40 of the lead-out.
        machine.command(block.EndCoupling); // waits for the next section
        EXPECT_EQ(machine.slave_at(1990), 450);
        EXPECT_NEAR(machine.slave_at(3000), 450 + 200 + 40, 1);
        EXPECT_TRUE(block.Active && !block.InSync);
        EXPECT_LE(machine.slave.longest_step, 2);
        EXPECT_FALSE(machine.slave.has_errors());
    }
}

TEST(Dwells, WithAPeriodicMasterEachStartWaitsForTheStartPosition)
{
    DwellMachine machine({.master_axis = {.period = 3600}});
    machine.start();
    machine.slave_at(2000);
    machine.enable(machine.cam);
    // On the way from 2000 to 1500 the master goes past the end of its period and over 1000.
    // Without a start request this must not move the slave.
    EXPECT_EQ(machine.slave_at(1500), 0) << "passed without a request";
    machine.command(machine.cam.StartCoupling);
    EXPECT_EQ(machine.slave_at(890), 0);
    EXPECT_NEAR(machine.slave_at(1100), 150, 1);
}

/// The slave begins 256 before the wrap, and the lead-in 196 before the master's. `way` is that of the slave until the
/// second dwell.
template <class Block>
void couple_across_the_wrap(Block DwellMachine::*member, int32_t way)
{
    // The slave's position 256 before the wrap: 2^31 - 256.
    constexpr int32_t base = INT32_MAX - 255;
    // 4096 divides 2^32, so the position within the period runs on evenly where the 32-bit
    // position wraps.
    DwellMachine machine({.master_axis = {.period = 4096}, .slave_axis = {.period = 4096}});
    machine.start();
    // INT32_MIN is a power of two, which a float holds exactly, and it is a whole number of
    // periods, so both axes begin at 0 within theirs.
    machine.make_ready(machine.slave, static_cast<float>(INT32_MIN));
    machine.make_ready(machine.master, static_cast<float>(INT32_MIN));
    // Going backwards from 0 to 3840 is a way of 256, which takes the slave below INT32_MIN and so
    // to the upper end of the range.
    machine.move_to(machine.slave, 4096 - 256, 1000, move_direction::negative);
    machine.slave_at(3000, move_direction::negative);
    ASSERT_GT(machine.master.position(), 0) << "just before the wrap";

    Block& block = machine.*member;
    block.MasterStartPosition = 4000;
    machine.enable(block);
    machine.command(block.StartCoupling);
    // 4000 + 950 = 4950, which is 854 in the next period.
    EXPECT_NEAR(machine.slave_at(854) - base, way, 1) << "950 after the start position";
    // Both positions are negative again, which shows that both axes have really passed the wrap.
    EXPECT_LT(std::max(machine.master.position(), machine.slave.position()), 0);
    EXPECT_LE(machine.slave.longest_step, 2);
}

TEST(Dwells, AcrossTheWrapOfMasterAndSlave)
{
    // 950 after the start lies in the second dwell, where the cam has brought the slave to 850 and
    // the sections to 450.
    couple_across_the_wrap(&DwellMachine::cam, 850);
    couple_across_the_wrap(&DwellMachine::sections, 450);
}

TEST_F(Dwell, AMasterThatRunsBackTakesTheSlaveBackThroughDwellAndCam)
{
    enable(cam);
    command(cam.StartCoupling);
    // The third cam begins at 2000 with the slave at 850, and 100 of it have run.
    EXPECT_NEAR(slave_at(2100), 950, 1);
    EXPECT_NEAR(slave_at(1950), 850, 1);
    EXPECT_TRUE(cam.InDwell);
    EXPECT_NEAR(slave_at(1600), 550, 1);
    EXPECT_LE(slave.longest_step, 2);
}

TEST_F(Dwell, AnUpdateTakesEffectAfterTheNextDwell)
{
    enable(cam);
    command(cam.StartCoupling);
    slave_at(1100);
    // Halves the cam to 200 for the slave, so that the old and the new values end at different
    // positions.
    cam.SlaveFactor = 1;
    raise(cam.UpdateParameters);
    ASSERT_TRUE(until([&] { return cam.ParametersUpdated; }));
    // The update is confirmed while the old cam is still running; the confirmation does not mean
    // that the new values are in effect.
    EXPECT_TRUE(cam.InCam);
    EXPECT_NEAR(slave_at(1450), 450, 1);
    // The pass from 1500 to 1900 is the first with the new factor: 450 + 200.
    EXPECT_NEAR(slave_at(1950), 650, 1);
}

TEST_F(Dwell, AnUpdateThatTakesTheDwellAwayLeavesThePassThatRunsItsOwn)
{
    enable(cam);
    command(cam.StartCoupling);
    slave_at(1100);
    cam.SlaveFactor = 1;
    cam.DwellMasterDistance = 0;
    command(cam.UpdateParameters);
    // The running pass keeps its own dwell, from 1400 to 1500, though the update has set it to 0.
    EXPECT_NEAR(slave_at(1500), 450, 1);
    // Two passes of 400 without a dwell end at 1900 and 2300, with 200 for the slave in each.
    EXPECT_NEAR(slave_at(2300), 450 + 2 * 200, 1);
}

TEST_F(Dwell, AnUpdateThatNeverTookEffectDoesNotReachTheNextCoupling)
{
    enable(cam);
    command(cam.StartCoupling);
    slave_at(1100);
    cam.SlaveFactor = 1;
    command(cam.UpdateParameters);
    // Ends the coupling in the first pass, before the dwell after which the update would have
    // taken effect.
    disable(cam);

    cam.SlaveFactor = 3;
    cam.MasterStartPosition = 1500;
    enable(cam);
    command(cam.StartCoupling);
    // The slave was left at 150. The lead-in adds 50 and a whole cam with the factor 3 adds 600;
    // the factor 1 of the forgotten update would give 200.
    EXPECT_NEAR(slave_at(1950), 150 + 50 + 600, 2);
}

TEST_F(Dwell, AnEndRequestEndsOneCouplingOnly)
{
    cam.LeadOutMasterPosition = 1000; // no pass reaches it
    enable(cam);
    command(cam.StartCoupling);
    slave_at(1100);
    command(cam.EndCoupling);
    slave_at(1440);
    command(cam.EndCoupling); // once more, in the lead-out
    // No pass reaches the lead-out position, so the lead-out follows the end of the cam: from 1400
    // to 1480.
    EXPECT_NEAR(slave_at(1600), 450 + 40, 1);

    command(cam.StartCoupling);
    // The start position has been passed long ago, so the numbers are those of a lead-in that
    // begins at 1600 and ends at 1700. 2650 is 950 after that, in the second dwell. An end request
    // left over would have ended the coupling after one cam.
    EXPECT_NEAR(slave_at(2650), 490 + 850, 1);
    EXPECT_TRUE(cam.InDwell);
}

TEST_F(Dwell, AnEndRequestOutlastsAMasterThatRunsBackIntoThePassBefore)
{
    cam.DwellMasterDistance = 0;
    cam.LeadOutMasterPosition = 1000; // no pass reaches it
    enable(cam);
    command(cam.StartCoupling);
    // Without a dwell the passes end at 1400, 1800 and 2200, so the request comes in the third.
    slave_at(1900);
    command(cam.EndCoupling);
    EXPECT_NEAR(slave_at(1700), 750, 1);
    // The master has run back into the second pass, and the coupling now ends with this one, at
    // 850, and not with the third.
    EXPECT_NEAR(slave_at(3000), 850 + 40, 1);
}

TEST_F(Dwell, AnEndRequestBeforeTheStartGivesOnePass)
{
    cam.StartCoupling = cam.EndCoupling = true;
    enable(cam);
    plc.run(50ms);
    // One cam and the lead-out, although the master goes far enough for more passes.
    EXPECT_NEAR(slave_at(2500), 450 + 40, 1);
}

TEST_F(Dwell, AMasterThatRunsBackTakesTheSlaveToTheStartOfItsSection)
{
    enable(sections);
    command(sections.StartCoupling);
    EXPECT_NEAR(slave_at(1700), 350, 1);
    // The section from 1500 on began at 250. The slave goes back no further than that, even though
    // 1200 lies in the section before.
    EXPECT_EQ(slave_at(1200), 250);
    EXPECT_TRUE(sections.InCam);
    // Forwards again, the slave ends where it would have without the way back.
    EXPECT_EQ(slave_at(1950), 450);
    EXPECT_LE(slave.longest_step, 2);
}

TEST_F(Dwell, AVirtualSlaveCouplesAgainAfterAStop)
{
    // The axis named `master` is the virtual one. Swapping the inputs makes it the slave, with the
    // real axis as its master.
    MachineAxis& follower = master;
    std::swap(sections.Master, sections.Slave);
    for (const float start : {1000.F, 2000.F}) {
        const int32_t from = follower.position();
        sections.MasterStartPosition = start;
        enable(sections);
        command(sections.StartCoupling);
        move_to(slave, start + 700, 1000);
        // 700 after the start is 200 into the second section: 250 + 100.
        EXPECT_NEAR(follower.position() - from, 350, 1);
        stop(follower);
        EXPECT_TRUE(sections.CommandAborted);
    }
}

TEST_F(Dwell, AVirtualSlaveHasTheLimitsOfItsAxisBehindASlowMovement)
{
    cam.Master = slave;
    cam.Slave = master;
    // A slow movement with a low acceleration comes first. The coupling must not be held to these
    // values, or the slave would fall behind a master that runs at 1000.
    master.acceleration = 100;
    move_to(master, 10, 20);
    enable(cam);
    command(cam.StartCoupling);
    move_to(slave, 1400, 1000);
    // 10 from the slow movement and 450 from the lead-in and the first cam.
    EXPECT_EQ(master.position(), 460);
    EXPECT_FALSE(master.has_errors()) << "error " << master.first_error();
}

TEST_F(Dwell, WithoutADwellSectionFollowsSection)
{
    sections.DwellMasterDistance = 0;
    enable(sections);
    command(sections.StartCoupling);
    EXPECT_NEAR(slave_at(1600), 350, 1);
    sections.CamSlaveDistance = -100;
    // At 1600 the second section is running, so the new distance counts from the third, 1800 to
    // 2200: 450 - 100.
    command(sections.UpdateParameters);
    EXPECT_NEAR(slave_at(2200), 350, 1) << "450 at 1800, then back";
}

/// The virtual axis's position is above 0 from the first step on.
TEST_F(Dwell, ParametersOfTheDriveStartAndEndIt)
{
    cam.StartCouplingParID = parid::vax_position;
    enable(cam);
    // No StartCoupling has been given; the parameter alone has started the cam.
    EXPECT_NEAR(slave_at(1100), 150, 1);
    disable(cam);

    sections.MasterStartPosition = 2000;
    sections.EndCouplingParID = parid::automat_actual_state_cam_type; // 1 as soon as a section runs
    enable(sections);
    command(sections.StartCoupling);
    // The end request comes up with the first section, so one section and the lead-out are all
    // that is added to the 150 where the cam left the slave.
    EXPECT_NEAR(slave_at(3000), 150 + 250 + 40, 1);
}

/// Each end comes with an end request pending, which the next coupling must not find. `way` is that of the slave
/// until the first dwell.
template <class Block>
void Dwell::couple_after_every_kind_of_end(Block& block, int32_t way)
{
    MC_GearIn_typ gear{.Master = master, .Slave = slave, .RatioNumerator = 1, .RatioDenominator = 1};
    const int program = use(gear);
    const struct
    {
        const char* name;
        std::function<void()> end;
    } rows[] = {
        {"first time", [] {}},
        {"disabled", [&] { disable(block); }},
        {"stop", [&] { stop(slave); }},
        {"another movement", [&] { move_to(slave, 0); }},
        {"a gear in between", [&] { stop(slave), raise(gear.Execute), plc.run(200ms), stop(slave); }},
        {"restart of the drive",
         [&] {
             restart_slave_drive();
             EXPECT_EQ(block.ErrorID, error::connection_lost);
             download_cam(plc, *slave.axis, 3, line_cam(400, 200), true);
         }},
        {"error",
         [&] {
             block.DwellMasterDistance = NAN;
             command(block.UpdateParameters);
             EXPECT_EQ(block.ErrorID, error::input_parameter_invalid);
             block.DwellMasterDistance = 100;
         }},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        row.end();
        // The ends leave the slave at different places, so the way is measured from here.
        const int32_t from = slave.position();
        slave.longest_step = 0;
        // The start lies 200 ahead and the lead-in takes 100 of that, which leaves 100 in which
        // the master has not yet reached it.
        block.MasterStartPosition = static_cast<float>(master.position() + 200);
        enable(block);
        command(block.StartCoupling);
        // 450 after the start is the middle of the first dwell for both blocks.
        EXPECT_NEAR(slave_at(block.MasterStartPosition + 450) - from, way, 1);
        EXPECT_LE(slave.longest_step, 2);
        // Given in the dwell, the request has nothing to end yet, so it is still pending when the
        // next row ends the coupling in its own way.
        command(block.EndCoupling);
        EXPECT_TRUE(block.InDwell);
    }
    // `gear` is local, and the PLC outlives this function.
    plc.end_program(program);
}

// Up to the first dwell the cam moves the slave by 50 + 400, the sections by 250.
TEST_F(Dwell, TheCamCouplesAgainAfterEveryKindOfEnd) { couple_after_every_kind_of_end(cam, 450); }
TEST_F(Dwell, TheSectionsCoupleAgainAfterEveryKindOfEnd) { couple_after_every_kind_of_end(sections, 250); }

TEST_F(Dwell, AThirdUserOfTheEventWritersIsRefused)
{
    enable(cam);
    disable(cam);
    enable(sections);
    disable(sections);
    // With the axes swapped, `cam` works on the other axis and is a new user. Both blocks are
    // disabled by now, so the refusal shows that this does not give the writers back.
    std::swap(cam.Master, cam.Slave);
    raise(cam.Enable);
    ASSERT_TRUE(until([&] { return !cam.Busy; }));
    EXPECT_EQ(cam.ErrorID, error::dfx_not_available);
}

} // namespace
