// How an emulated slave moves under MC_KQ_CamIn.

#include "cam_machine.h"

#include "extended_cam_in.h"
#include "gears.h"

namespace cam_couplings::extended_cam_in
{

using Machine = CamMachine<MC_KQ_CamIn_typ>;

// The expected positions below show wave as 1000 long with a lift of 500, along 500 * (3x^2 -
// 2x^3): 52 at 200, 250 at 500 and 448 at 800. With both factors 1 the passes lie on a grid of
// 1000 through the start position, so every expected value is whole passes of 500 plus the part of
// the present one.
constexpr MC_KQ_CamIn_typ plain = {
    .CamTableID = wave, .MasterStartPosition = 1000, .MasterFactor = 1, .SlaveFactor = 1};

/// The acceleration rises and falls evenly in lead-in and lead-out: their slower half covers a sixth of the way.
constexpr MC_KQ_CamIn_typ led = {.CamTableID = slope,
                                 .MasterStartPosition = 1000,
                                 .MasterFactor = 1,
                                 .SlaveFactor = 1,
                                 .CouplingMode = cam_coupling_mode::lead_in_and_out,
                                 .LeadInMasterDistance = 200,
                                 .LeadInSlaveDistance = 50,
                                 .LeadOutMasterDistance = 400,
                                 .LeadOutSlaveDistance = 100};

// Start and end are both served at a pass boundary, not at the moment of the command. The test
// follows one coupling through start, reversal and end, then couples the same enabled block once
// more.
TEST(ExtendedCamIn, RunsWholePassesBetweenItsCommandsAndStartsAgain)
{
    for (const MasterOn where : {MasterOn::same_drive, MasterOn::other_drive}) {
        Machine m(plain, {.master = where});
        int passes = 0;
        // EndOfProfile is counted in each cycle of a program of its own, because looking only at
        // the stops of the master would miss the passes that end in between.
        m.plc.program(1, [&] { passes += m.block.EndOfProfile; });
        m.enable();
        EXPECT_SLAVE_AT(m, 1200, 0) << "not started";
        EXPECT_EQ(m.state_of(m.slave), plcopen_state::standstill);

        m.command(m.block.StartCoupling);
        EXPECT_EQ(m.state_of(m.slave), plcopen_state::synchronized_motion);
        // The start came at 1200, when the boundary at 1000 was already behind the master. The
        // slave therefore rests until 2000, and 2200 is 200 into its first pass.
        EXPECT_SLAVE_AT(m, 1900, 0);
        EXPECT_FALSE(m.block.InSync);
        EXPECT_SLAVE_AT(m, 2200, 52);
        EXPECT_TRUE(m.block.InSync && m.block.InCam);
        // The passes from 2000 and 3000 are complete, which gives 2 * 500, and 500 into the third
        // adds 250.
        EXPECT_SLAVE_AT(m, 4500, 1250);
        EXPECT_EQ(passes, 2);
        // The master goes back over the boundary at 4000, so the slave has to return into the
        // second pass: 500 + 448.
        EXPECT_SLAVE_AT(m, 3800, 948) << "backwards into the pass before";

        m.command(m.block.EndCoupling);
        // The end was commanded at 3800 and is served at 4000, where two passes make 1000. The
        // last 500 of the master no longer move the slave.
        EXPECT_SLAVE_AT(m, 4500, 1000);
        EXPECT_TRUE(m.block.Active && !m.block.InSync && !m.block.Standby);
        EXPECT_EQ(m.state_of(m.slave), plcopen_state::standstill);
        m.expect_no_trouble();

        // The block is still active after the end, but it must not hold the slave: another
        // movement takes it to 2000, and the next coupling adds to that position.
        m.move_to(m.slave, 2000, 1000);
        EXPECT_TRUE(m.block.Active) << "the slave was free";
        m.command(m.block.StartCoupling);
        EXPECT_SLAVE_AT(m, 5500, 2250);
        m.expect_no_trouble();
    }
}

/// The lead-in follows the longer lead-out at once. Behind the shorter one the slave waits for it.
TEST(ExtendedCamIn, LeadsInAndOutAndInAgainAtTheNextPeriodOfTheCam)
{
    // The lead-out is 400 or 800 long and begins at 2000. The next lead-in begins at 2800, so it
    // follows at once for a way of 200 and after a rest of 400 for a way of 100.
    for (const int way : {100, 200}) {
        SCOPED_TRACE(way);
        Machine m(led);
        m.block.LeadOutMasterDistance = static_cast<float>(4 * way);
        m.block.LeadOutSlaveDistance = static_cast<float>(way);
        // The command is already true when the block is enabled and still has to count: the slave
        // is in the lead-in at 900 without another edge.
        m.block.StartCoupling = true; // before it is active
        m.enable();
        EXPECT_SLAVE_AT(m, 900, 50 / 6);
        EXPECT_TRUE(m.block.InLeadIn && m.block.InSync && !m.block.InCam);
        // slope rises evenly by 0.5 for each step of the master. Behind the lead-in's 50 come 500
        // * 0.5 = 250.
        EXPECT_SLAVE_AT(m, 1500, 300);
        EXPECT_TRUE(m.block.InCam && !m.block.InLeadIn);
        m.command(m.block.EndCoupling);
        // This is the middle of the lead-out. The cam has ended at 50 + 500, and the faster half
        // of the lead-out comes first, so only a sixth of its way is left.
        EXPECT_SLAVE_AT(m, 2000 + 2 * way, 550 + way - way / 6);
        EXPECT_TRUE(m.block.InLeadOut && m.block.InSync && !m.block.InCam);

        m.command(m.block.StartCoupling);
        // The second lead-in adds 50, and 100 into the cam from 3000 adds another 50.
        EXPECT_SLAVE_AT(m, 3100, 550 + way + 50 + 50);
        m.command(m.block.EndCoupling);
        EXPECT_SLAVE_AT(m, 5000, 550 + way + 50 + 500 + way);
        EXPECT_EQ(m.state_of(m.slave), plcopen_state::standstill);
        m.expect_no_trouble();
    }
}

/// An encoder trembles when its machine sets off slowly.
TEST(ExtendedCamIn, AMasterThatTurnsRoundInTheLeadInDisplacesNoPass)
{
    Machine m(led);
    m.enable();
    m.command(m.block.StartCoupling);
    // Both places lie in the lead-in, which runs from 800 to 1000. From each the master returns to
    // 300, and the slave has to come back to 0 exactly.
    for (const int turn : {850, 990}) {
        m.slave_at(turn);
        EXPECT_SLAVE_AT(m, 300, 0) << "the slave has never been behind its start";
    }
    EXPECT_SLAVE_AT(m, 1500, 300);
    // The passes still start at 1000: 50 for the lead-in, four passes of 500, and 250 for half a
    // pass. A pass counted twice or left out by the turns would show here as 500.
    EXPECT_SLAVE_AT(m, 5500, 2300);
    m.expect_no_trouble();
}

// Lead-in and lead-out are run as cams with factors of their own instead of distances. Both have a
// negative slave factor, so the slave goes back 500, forward 500 in the cam and back 500 again.
TEST(ExtendedCamIn, LeadsInAndOutByCams)
{
    // One unit of the master is 10 steps of a cam, so a pass of wave takes 100 units. The
    // positions below are in units.
    Machine m(plain, {.master_axis = {.units = 10}});
    m.block.CouplingMode = cam_coupling_mode::lead_in_and_out;
    m.block.MasterStartPosition = 300;
    m.block.LeadInCamTableID = m.block.LeadOutCamTableID = wave;
    m.block.LeadInMasterFactor = 2;
    m.block.LeadInSlaveFactor = m.block.LeadOutSlaveFactor = -1;
    m.block.LeadOutMasterFactor = 1;
    m.enable();
    m.command(m.block.StartCoupling);
    // With a master factor of 2 the lead-in takes 200 units and runs from 100 to 300. At 200 it is
    // half done: -250.
    EXPECT_NEAR(m.slave_at(200, 200), -250, 1);
    EXPECT_TRUE(m.block.InLeadIn && !m.block.InCam);
    // 80 units behind the start are 800 steps into the cam, hence 448 on top of the -500 of the
    // lead-in.
    EXPECT_NEAR(m.slave_at(380, 200), -500 + 448, 1);
    m.command(m.block.EndCoupling);
    // The cam ends at 400 with the slave back at 0. The lead-out is 20 units, or 200 steps, old
    // and has taken 52 away.
    EXPECT_NEAR(m.slave_at(420, 200), -52, 1);
    EXPECT_TRUE(m.block.InLeadOut);
    EXPECT_NEAR(m.slave_at(600, 200), -500, 1);
    m.expect_no_trouble();
}

// A lead-out position inside the cam is used only once the cam itself runs, even if the end was
// commanded long before and the master has passed the same place of an earlier period.
TEST(ExtendedCamIn, TheDriveLeavesTheCamAtTheLeadOutPosition)
{
    Machine m(led);
    m.block.LeadOutMasterPosition = 600;
    m.enable();
    // The block is enabled once with the short lead-in and then again, so the second Enable has to
    // bring the changed distances into effect.
    m.disable();
    m.block.LeadInMasterDistance = 800; // the lead-in does not count as a place in the cam
    m.block.LeadInSlaveDistance = 200;
    m.enable();
    m.command(m.block.StartCoupling);
    // The lead-in now runs from 200 to 1000. The end is commanded inside it at 300, and at 950 the
    // master has passed 600 without a lead-out having begun.
    m.slave_at(300);
    m.command(m.block.EndCoupling);
    m.slave_at(950);
    EXPECT_TRUE(m.block.InLeadIn);
    // 1580 is still 20 before the lead-out position of this pass, 1600: the lead-in's 200 and 580
    // * 0.5 = 290.
    EXPECT_SLAVE_AT(m, 1580, 200 + 290);
    EXPECT_TRUE(m.block.InCam);
    m.slave_at(1620);
    EXPECT_TRUE(m.block.InLeadOut);
    // Although the cam is left at 600 of 1000, the slave still ends at the cam's full lift plus
    // the lead-out distance. The lead-out thus covers the missing 200 as well as its own 100.
    EXPECT_SLAVE_AT(m, 2500, 200 + 500 + 100);
    EXPECT_EQ(m.state_of(m.slave), plcopen_state::standstill);
    m.expect_no_trouble();
}

// An end waits for its lead-out position. If the coupling is aborted before that, the waiting end
// has to be gone when the slave is coupled again.
TEST(ExtendedCamIn, AnEndThatNeverCameDoesNotEndTheNextCoupling)
{
    Machine m(led);
    m.block.LeadOutMasterPosition = 600;
    m.enable();
    m.command(m.block.StartCoupling);
    m.slave_at(1100);
    m.command(m.block.EndCoupling);
    // The master stands at 1100, far from 1600, so the end is still waiting when the slave is
    // stopped at 50 + 50 = 100.
    m.stop(m.slave);
    EXPECT_TRUE(m.block.CommandAborted && !m.block.Active && !m.block.InSync);

    m.block.LeadOutMasterPosition = 0;
    m.enable();
    m.command(m.block.StartCoupling);
    // The new lead-in reaches the cam at 2000. 1500 further the slave has gone 50 + 750; an end
    // left over from before would have taken it out of the cam by now.
    EXPECT_SLAVE_AT(m, 3500, 100 + 50 + 750);
    EXPECT_TRUE(m.block.InCam);
}

// A homing changes the shown position without moving the axis. The start has to follow what the
// master shows, and ten periods of travel make sure that shown and travelled position differ
// widely before.
TEST(ExtendedCamIn, StartsWhereItsMasterShowsTheStartPositionAfterAHoming)
{
    Machine m(plain, {.master_axis = {.period = 4000}});
    MC_ReadActualPosition_typ shown{.Axis = m.master, .Enable = true};
    const int program = m.use(shown);
    m.run_at(m.master, 20'000);
    m.plc.run(std::chrono::seconds(2));
    m.stop(m.master);
    m.enable(); // ten periods on
    for (const uint8_t mode : {home_mode::direct, home_mode::set_position}) {
        SCOPED_TRACE(int{mode});
        m.master.home.HomingMode = mode;
        m.master.home.Position = 300;
        m.raise(m.master.home.Execute);
        ASSERT_TRUE(m.until([&] { return m.master.home.Done; })) << m.master.home.ErrorID;
        // The slave keeps its position from one homing mode to the next, so each round measures
        // from where it stands.
        const int32_t from = m.slave.position();
        m.command(m.block.StartCoupling);
        // After the homing the master shows 300. It still shows less than 1000 here, so the slave
        // rests, and 200 behind the start it has gone 52.
        EXPECT_SLAVE_AT(m, 900, from);
        EXPECT_SLAVE_AT(m, 1200, from + 52);
        EXPECT_EQ(shown.Position, 1200);
        m.command(m.block.EndCoupling);
        EXPECT_SLAVE_AT(m, 2500, from + 500);
    }
    m.expect_no_trouble();
    m.plc.end_program(program);
}

// In direct mode the slave is in the cam at once, at the place that belongs to the master's
// position, and goes on from there without a jump. An end takes effect at once too.
TEST(ExtendedCamIn, CouplesDirectlyWhereTheMasterIs)
{
    struct Case
    {
        const char* name;
        MachineSetup setup;
        uint16_t master_par_id;
        float master_position; ///< 200 into the cam
    };
    // Each position is 200 into a pass on the grid through 100: 3300 - 100 = 3200, and -700 - 100
    // = -800, which is 200 behind -1000. The periodic axis counts from its present period: 1300 -
    // 100 = 1200. Counted from the first period it would be 4700, a place of 700.
    const Case cases[] = {
        {"an axis", {}, 0, 3300},
        {"before the start position", {.master = MasterOn::other_drive}, 0, -700},
        {"a periodic axis in its second period", {.master_axis = {.period = 3500}}, 0, 1300},
        {"a parameter of the own drive", {}, parid::vax_position, 2300},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(row.name);
        Machine m(plain, row.setup);
        m.block.CouplingMode = cam_coupling_mode::direct;
        m.block.MasterStartPosition = 100;
        m.block.MasterParID = row.master_par_id;
        if (row.master_par_id != 0)
            m.block.Master = nullptr;
        m.enable();
        // This stop at 3000 lets the next move to 1300 lead over the end of the period at 3500.
        if (row.setup.master_axis.period != 0)
            m.slave_at(3000);
        m.slave_at(row.master_position);
        m.command(m.block.StartCoupling);
        EXPECT_TRUE(m.block.InCam);
        // From 200 to 500 in the cam the slave moves only by the difference, 250 - 52 = 198. It
        // does not catch up on the 52 that lie before its entry.
        EXPECT_SLAVE_AT(m, row.master_position + 300, 250 - 52);
        m.command(m.block.EndCoupling);
        EXPECT_SLAVE_AT(m, row.master_position + 600, 250 - 52) << "it ends at once";
        EXPECT_EQ(m.state_of(m.slave), plcopen_state::standstill);
        m.expect_no_trouble();
    }
}

// The end of the first coupling must not reach into the second, and an update made at rest between
// them has to be in effect at the direct start.
TEST(ExtendedCamIn, ADirectStartKnowsNothingOfTheLastEndAndHasTheLastUpdate)
{
    Machine m(led);
    m.block.CouplingMode = cam_coupling_mode::direct_with_lead_out;
    m.block.LeadOutMasterPosition = 600;
    m.enable();
    m.command(m.block.StartCoupling);
    m.command(m.block.EndCoupling);
    // The slave enters at 0 and leaves at 600, yet ends at the full lift of 500 plus the
    // lead-out's 100.
    EXPECT_SLAVE_AT(m, 2000, 600);

    m.block.SlaveFactor = 2;
    m.update();
    m.command(m.block.StartCoupling);
    // With a slave factor of 2 slope gives one step for each step of the master, so 2500 steps add
    // 2500. No lead-out interrupts them.
    EXPECT_SLAVE_AT(m, 4500, 600 + 2500);
    m.expect_no_trouble();
}

// A start that comes before the lead-out cancels the end. Once the lead-out has begun it is
// finished first, and the slave then enters the cam directly where the master is.
TEST(ExtendedCamIn, ADirectStartTakesAnEndBackAndWaitsForALeadOutThatHasBegun)
{
    Machine m(led);
    m.block.CouplingMode = cam_coupling_mode::direct_with_lead_out;
    m.enable();
    m.command(m.block.StartCoupling);
    m.slave_at(1200);
    m.command(m.block.EndCoupling);
    m.command(m.block.StartCoupling);
    // The end commanded at 1200 would have been served at 2000. The start took it back, so the
    // slave follows all the way: 2500 * 0.5.
    EXPECT_SLAVE_AT(m, 2500, 1250);

    m.command(m.block.EndCoupling);
    m.slave_at(3200);
    EXPECT_TRUE(m.block.InLeadOut);
    m.command(m.block.StartCoupling);
    // The lead-out runs from 3000 to 3400 and adds its 100 to three passes of 500. The waiting
    // start couples right there, and the next 800 of the master give 400.
    EXPECT_SLAVE_AT(m, 3400, 1500 + 100);
    EXPECT_SLAVE_AT(m, 4200, 1600 + 400);
    m.expect_no_trouble();
}

// The first start is called off by disabling the block as soon as the drive shows synchronized
// motion. The second is then given at each place of the master's 50 steps, so that remains of the
// first would show at some place.
TEST(ExtendedCamIn, NoStartIsLostAfterOneThatWasCalledOff)
{
    // The high limit lets the slave take up the cam's speed although the cam is only 50 steps
    // long.
    Machine m(plain, {.slave_axis = {.acceleration_limit = 1e6F}});
    m.block.CamTableID = cam_table_id::line;
    m.block.MasterStartPosition = 0;
    m.block.MasterFactor = 50; // the start position comes again so often
    m.block.SlaveFactor = 1;
    m.run_at(m.master, 1000);
    for (int place = 0; place < 50; ++place) {
        SCOPED_TRACE(place);
        m.block.Enable = true;
        ASSERT_TRUE(m.until([&] { return m.block.Active; }));
        m.pulse(m.block.StartCoupling);
        ASSERT_TRUE(
            m.until([&] { return m.slave.axis->plcopen_state == plcopen_state::synchronized_motion; }));
        m.disable();
        m.block.Enable = true;
        ASSERT_TRUE(m.until([&] { return m.block.Active; }));
        ASSERT_TRUE(m.until([&] { return m.master.position() % 50 == place; }));
        m.pulse(m.block.StartCoupling);
        m.plc.cycles(150);
        ASSERT_TRUE(m.block.InCam);
        m.disable();
    }
    m.expect_no_trouble();
}

// Starts and ends follow each other within a few cycles, with every combination of gaps from 0 to
// 5 cycles in three situations. The last command is an end each time, so the slave has to rest
// afterwards and the block must stay active.
TEST(ExtendedCamIn, TheLastOfSeveralQuickCommandsCounts)
{
    Machine m(plain, {.slave_axis = {.acceleration_limit = 1e6F}});
    m.block.CamTableID = cam_table_id::line;
    m.block.MasterFactor = m.block.SlaveFactor = 50;
    m.run_at(m.master, 1000);
    m.enable();
    // The counter holds three choices: gaps / 36 the situation, gaps % 6 the first pause and gaps
    // / 6 % 6 the second. 50, for example, is coupled with pauses of 2 and 2 cycles.
    for (int gaps = 0; gaps < 108; ++gaps) {
        const bool coupled = gaps / 36 == 1;
        const bool about_to_start = gaps / 36 == 2;
        SCOPED_TRACE(testing::Message() << (coupled          ? "coupled, "
                                            : about_to_start ? "about to start, "
                                                             : "at rest, ")
                                        << gaps);
        if (about_to_start) {
            m.pulse(m.block.StartCoupling);
            m.plc.cycles(gaps % 6);
        }
        if (coupled) {
            m.pulse(m.block.StartCoupling);
            ASSERT_TRUE(m.until([&] { return m.block.InCam; }, std::chrono::seconds(1)));
            m.pulse(m.block.EndCoupling);
            m.plc.cycles(gaps % 6);
        }
        m.pulse(m.block.StartCoupling);
        m.plc.cycles(gaps / 6 % 6);
        m.pulse(m.block.EndCoupling);
        m.plc.cycles(200);
        ASSERT_TRUE(m.block.Active && !m.block.InSync) << m.block.ErrorID;
        ASSERT_EQ(m.state_of(m.slave), plcopen_state::standstill);
    }
}

/// The start comes just as the master is where the cam may be left.
TEST(ExtendedCamIn, AnEndThatTakesBackALateStartCounts)
{
    Machine m(led, {.master_axis = {.period = 1000}});
    // The lead-out position is reached once in each turn of the master. The places from 590 to 608
    // put the second start shortly before, at and behind it, so it either takes back the end or
    // comes too late for that.
    m.block.LeadOutMasterPosition = 600;
    m.block.LeadOutMasterDistance = 100;
    m.enable();
    m.run_at(m.master, master_speed);
    const auto wait_for = [&](int place) {
        // The master is seen once per cycle and may skip a single position, so a small window is
        // used instead of an exact match.
        ASSERT_TRUE(m.until([&] { return std::abs(m.master.position() % 1000 - place) < 2; }));
    };
    for (int place = 590; place < 610; place += 2) {
        SCOPED_TRACE(place);
        m.pulse(m.block.StartCoupling);
        m.plc.cycles(1100);
        wait_for(400);
        m.pulse(m.block.EndCoupling);
        wait_for(place);
        // The end given at 400 is still waiting or has just begun its lead-out. Whichever the
        // start meets, the end three cycles later is the last command and has to win.
        m.pulse(m.block.StartCoupling);
        m.plc.cycles(3);
        m.pulse(m.block.EndCoupling);
        m.plc.cycles(1600);
        ASSERT_FALSE(m.block.InSync);
    }
    m.expect_no_trouble();
}

// The slave stops almost at once, so it may be at rest before the block learns why. The block must
// still report an abort and not take the rest for a standby. The halt runs in each of three task
// classes to vary when it acts relative to the block.
TEST(ExtendedCamIn, AHaltIsAnAbortAlsoWhenTheSlaveRestsBeforeItsBlockHasTheAnswer)
{
    for (const int task_class : {1, 2, 3}) {
        SCOPED_TRACE(task_class);
        Machine m(plain, {.slave_axis = {.acceleration_limit = 1e6F}});
        m.block.CamTableID = slope;
        m.enable();
        m.command(m.block.StartCoupling);
        m.slave_at(1050);
        // slope makes the slave run at 100 here, and a deceleration of 1e6 stops that in 0.1 ms.
        m.run_at(m.master, 200);
        ASSERT_TRUE(m.block.InCam);
        MC_Halt_typ halt{.Axis = m.slave, .Deceleration = 1e6F, .Execute = true};
        const int program = m.use(halt, task_class);
        ASSERT_TRUE(m.until([&] { return halt.Done; })) << halt.ErrorID;
        m.plc.cycles(2);
        EXPECT_TRUE(m.block.CommandAborted && !m.block.Standby);
        m.plc.end_program(program);
    }
}

// New parameters take effect at a pass boundary, so the slave's position has no jump. Parameters
// that cannot be used stop the slave, even while the master goes on.
TEST(ExtendedCamIn, AnUpdateCountsFromTheNextPassAndAWrongOneHalts)
{
    Machine m(plain);
    m.enable();
    m.command(m.block.StartCoupling);
    m.slave_at(1200);
    m.block.MasterFactor = 2;
    m.block.SlaveFactor = -1;
    m.update();
    // The old pass is finished first: 800 into it gives 448 as before the update.
    EXPECT_SLAVE_AT(m, 1800, 448);
    // The new pass starts at 2000 and is 2000 long. At 3000 half of its way back is done, 250 off
    // the 500.
    EXPECT_SLAVE_AT(m, 3000, 500 - 250);
    m.expect_no_trouble();

    m.run_at(m.master, master_speed);
    m.block.CamTableID = 15;
    m.pulse(m.block.UpdateParameters);
    EXPECT_EQ(m.error_shown(), error::cam_table_id_invalid);
    EXPECT_EQ(m.slave.speed(), 0);
    EXPECT_EQ(m.state_of(m.slave), plcopen_state::standstill);
}

// A start that is still waiting has to use the new grid. The update comes at 200, before any of
// the starts, and the slave must neither go at the old place nor lose the command.
TEST(ExtendedCamIn, AnUpdateMovesTheStartOfASlaveThatWaitsForIt)
{
    const struct
    {
        const char* name;
        float start_position;
        int master_factor;
        // For the second row the grid through 0 with a pass of 3000 has its next boundary at 3000,
        // since 0 is already behind the master.
        int start;
    } rows[] = {{"another place", 1300, 1, 1300}, {"another period", 0, 3, 3000}, {"nothing", 1000, 1, 1000}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        Machine m(plain);
        m.enable();
        m.slave_at(100);
        m.command(m.block.StartCoupling);
        m.slave_at(200);
        m.block.MasterStartPosition = row.start_position;
        m.block.MasterFactor = row.master_factor;
        m.update();
        EXPECT_SLAVE_AT(m, row.start - 10, 0);
        // The place is scaled with the factor, so each row is a fifth into its pass: 3000 + 600
        // for the second.
        EXPECT_SLAVE_AT(m, row.start + 200 * row.master_factor, 52);
        m.expect_no_trouble();
    }
}

// The start waits for the end of the lead-out when the cam changes beneath it. It has to be kept
// and then served with the new cam.
TEST(ExtendedCamIn, AStartInTheLeadOutOutlastsAnUpdate)
{
    Machine m(led);
    m.block.LeadOutMasterDistance = 800; // the lead-in could follow at once, but not with the new cam
    m.block.LeadOutSlaveDistance = 200;
    m.enable();
    m.command(m.block.StartCoupling);
    m.slave_at(1500);
    m.command(m.block.EndCoupling);
    m.slave_at(2100);
    EXPECT_TRUE(m.block.InLeadOut);
    m.command(m.block.StartCoupling);
    m.block.MasterFactor = 2;
    m.update();
    // The lead-out ends at 2800 with the slave at 750, and the slave still rests at 4700. The
    // lead-in begins at 4800.
    EXPECT_SLAVE_AT(m, 4700, 50 + 500 + 200);
    // The cam starts at 5000 and is now 2000 long: 400 into it is a fifth of slope's 500, so 100.
    EXPECT_SLAVE_AT(m, 5400, 750 + 50 + 100);
    m.expect_no_trouble();
}

// A restart takes up the coupling at the place in the cam where the master is, with the slave's
// present position as the new base.
TEST(ExtendedCamIn, AHaltedCouplingIsRestartedWhereItWas)
{
    Machine m(plain);
    m.enable();
    m.command(m.block.StartCoupling);
    m.slave_at(1200);
    m.disable();
    m.move_to(m.slave, 1000, 1000);

    m.enable();
    EXPECT_TRUE(m.block.Standby && !m.block.InSync);
    m.command(m.block.RestartCoupling);
    EXPECT_TRUE(m.block.InCam && !m.block.Standby);
    // The slave was moved to 1000 while the master stood at 200 in the cam. From there to 800 the
    // cam adds 448 - 52 = 396.
    EXPECT_SLAVE_AT(m, 1800, 1000 + 448 - 52);
    m.expect_no_trouble();
}

// The master has been at 3000 and come back to 2700 before the block is enabled. The boundaries of
// its present period are 500, 1500, 2500 and 3500, and the next one counts.
TEST(ExtendedCamIn, StartsInThePresentPeriodOfAPeriodicMaster)
{
    Machine m(plain, {.master = MasterOn::other_drive, .master_axis = {.period = 4000}});
    m.block.MasterStartPosition = 500;
    m.slave_at(3000);
    m.slave_at(2700);
    m.enable();
    m.command(m.block.StartCoupling);
    EXPECT_SLAVE_AT(m, 3400, 0);
    // The pass from 3500 runs over the end of the period at 4000 and ends where the master shows
    // 500. 200 into the next one the slave is at 552.
    EXPECT_SLAVE_AT(m, 700, 500 + 52);
    m.expect_no_trouble();
}

// The master's 32-bit position jumps from its largest to its smallest value during the second
// pass, and the place in the cam has to go on across it.
TEST(ExtendedCamIn, FollowsAcrossTheWrapOfThePosition)
{
    // A float can hold only multiples of 128 in this range. Both this value and the start 1024
    // behind it are such multiples and are therefore exact.
    constexpr float before_wrap = 2147481600; // 2048 are left
    Machine m(plain);
    m.make_ready(m.master, before_wrap);
    m.block.MasterStartPosition = before_wrap + 1024;
    m.enable();
    m.command(m.block.StartCoupling);
    m.run_at(m.master, master_speed);
    // The wrap lies 1024 behind the start. Up to 400 further the master is at most 1424 into the
    // coupling, so the end still falls into the second pass and leaves two lifts of 500.
    ASSERT_TRUE(m.until([&] { return m.master.position() < 0 && m.master.position() > INT32_MIN + 400; }));
    m.command(m.block.EndCoupling);
    ASSERT_TRUE(m.until([&] { return !m.block.InSync; }));
    m.plc.cycles(20);
    EXPECT_NEAR(m.slave.position(), 1000, 1);
    m.expect_no_trouble();
}

// The start is given at 30 to 59 cycles into a lead-out of about 50, hence before, at and behind
// its end. Each round begins by checking that the start of the round before has led into the cam.
TEST(ExtendedCamIn, NoStartIsLostAtTheEndOfTheLeadOut)
{
    Machine m(led);
    m.block.CamTableID = cam_table_id::line;
    m.block.MasterFactor = 200;
    m.block.SlaveFactor = 100;
    m.block.LeadOutMasterDistance = 100;
    m.block.LeadOutSlaveDistance = 25;
    m.run_at(m.master, master_speed);
    m.enable();
    m.pulse(m.block.StartCoupling);
    for (int cycles = 30; cycles < 60; ++cycles) { // the lead-out lasts 50
        ASSERT_TRUE(m.until([&] { return m.block.InCam; }, std::chrono::seconds(1))) << cycles;
        m.pulse(m.block.EndCoupling);
        ASSERT_TRUE(m.until([&] { return m.block.InLeadOut; }));
        m.plc.cycles(cycles);
        m.pulse(m.block.StartCoupling);
    }
    m.expect_no_trouble();
}

// Enabling only prepares the coupling and may happen during another movement. The start is what
// needs the slave at rest, and its refusal must leave that movement alone.
TEST(ExtendedCamIn, IsLoadedWhileTheSlaveMoves)
{
    Machine m(plain);
    m.run_at(m.slave, 1000);
    m.enable();
    EXPECT_NEAR(m.slave.speed(), 1000, 1);
    m.pulse(m.block.StartCoupling);
    EXPECT_EQ(m.error_shown(), error::axis_state_not_allowed);
    EXPECT_TRUE(m.slave.run.InVelocity) << "the movement is none of its business";
}

// After the change of roles the test moves m.slave and m.master follows it.
TEST(ExtendedCamIn, CouplesAVirtualSlave)
{
    Machine m(led);
    m.change_roles();
    for (const int32_t round : {0, 1}) {
        m.enable();
        m.command(m.block.StartCoupling);
        // Each round lies three passes behind the one before, so the lead-in, the cam and the end
        // at the next boundary fall at the same places.
        m.move_to(m.slave, round * 3000 + 1500, master_speed);
        EXPECT_TRUE(m.block.InCam);
        m.command(m.block.EndCoupling);
        m.move_to(m.slave, round * 3000 + 2900, master_speed);
        // One round gives 50 + 500 + 100 = 650, and its lead-out is over 400 behind the boundary,
        // well before 2900.
        EXPECT_NEAR(m.master.position(), (round + 1) * 650, 1);
        m.move_to(m.slave, 3000, master_speed);
    }
    EXPECT_EQ(m.state_of(m.master), plcopen_state::standstill);
}

// Commands are refused with an error of their own when nothing is coupled, nothing can be
// restarted, two come together or another block has the slave.
TEST(ExtendedCamIn, RefusesCommandsThatDoNotFit)
{
    Machine m(plain);
    m.enable();
    m.pulse(m.block.EndCoupling);
    EXPECT_EQ(m.error_shown(), error::axis_state_not_allowed);

    m.enable();
    m.pulse(m.block.RestartCoupling);
    EXPECT_EQ(m.error_shown(), error::synchronized_movement_not_possible) << "there is nothing to restart";
    m.make_ready(m.slave);

    m.enable();
    m.command(m.block.StartCoupling);
    // Both are set directly, so that the block sees them in the same cycle. Such a pair ends the
    // coupling with an error and leaves the slave at rest.
    m.block.EndCoupling = m.block.RestartCoupling = true;
    EXPECT_EQ(m.error_shown(), error::multiple_commands_not_possible);
    EXPECT_EQ(m.state_of(m.slave), plcopen_state::standstill);
    m.block.EndCoupling = m.block.RestartCoupling = false;

    m.enable();
    MC_GearIn_typ gear{.Master = m.master,
                       .Slave = m.slave,
                       .RatioNumerator = 1,
                       .RatioDenominator = 1,
                       .MasterMaxVelocity = master_speed};
    const int gear_program = m.use(gear);
    m.raise(gear.Execute);
    // The gear holds the slave from here on. The same drive state as for a cam must not mislead
    // the block into accepting an update or an Enable.
    ASSERT_TRUE(m.until([&] { return m.slave.axis->plcopen_state == plcopen_state::synchronized_motion; }));
    m.pulse(m.block.UpdateParameters);
    EXPECT_EQ(m.error_shown(), error::automat_data_not_initialized);
    m.raise(m.block.Enable);
    EXPECT_EQ(m.error_shown(), error::axis_state_not_allowed);
    EXPECT_SLAVE_AT(m, 1000, 1000) << "the gear is not disturbed";
    m.plc.end_program(gear_program);
}

// Two instances may be active for one slave at the same time. Only the start decides between them.
TEST(ExtendedCamIn, TheInstanceThatStartsAbortsTheOther)
{
    Machine m(plain);
    // The copy is taken before the first Enable and brings along the axes and parameters of the
    // machine's block.
    MC_KQ_CamIn_typ other = m.block;
    const int program = m.use(other);
    other.Enable = true;
    m.enable();
    ASSERT_TRUE(m.until([&] { return other.Active; })) << other.ErrorID;
    m.command(m.block.StartCoupling);
    EXPECT_TRUE(other.CommandAborted);
    EXPECT_SLAVE_AT(m, 1500, 250);
    m.plc.end_program(program);
}

// Both instances prepare their data for the same slave, and the later one must not replace what
// the earlier one starts with.
TEST(ExtendedCamIn, AnInstanceRunsItsOwnCamAlthoughAnotherWasLoadedAfterIt)
{
    Machine m(plain);
    MC_KQ_CamIn_typ other = m.block;
    other.CamTableID = slope;
    other.SlaveFactor = 3;
    other.MasterStartPosition = 700;
    const int program = m.use(other);
    m.enable();
    other.Enable = true;
    ASSERT_TRUE(m.until([&] { return other.Active; })) << other.ErrorID;
    m.command(m.block.StartCoupling);
    // The own cam gives 52 at 200. That of the other would have started at 700 and given 500 * 0.5
    // * 3 = 750.
    EXPECT_SLAVE_AT(m, 1200, 52);
    m.expect_no_trouble();
    m.plc.end_program(program);
}

// The grid must belong to the shown position even after the travelled way has exceeded 32 bits,
// which at 1e9 takes about 4.3 s.
TEST(ExtendedCamIn, StartsOnItsGridHoweverFarAPeriodicMasterHasTravelledSinceEnable)
{
    constexpr uint32_t period = 3'000'000;
    Machine m(plain, {.master_axis = {.period = period, .speed_limit = 1e9F, .acceleration_limit = 4e10F}});
    // 2^32 leaves a remainder of 1 when divided by 3. A place worked out from a wrapped position
    // would therefore shift, while a pass of a power of two would hide it.
    m.block.MasterFactor = 3; // 2^32 is no multiple of this pass
    m.enable();
    for (int round = 0; round < 3; ++round) {
        SCOPED_TRACE(round);
        m.run_at(m.master, 1e9F);
        m.plc.cycles(2300);
        m.stop(m.master);
        m.move_to(m.master, 0, 1e8F);
        const int32_t from = m.slave.position();
        m.command(m.block.StartCoupling);
        // The pass runs from 1000 to 4000, so 600 is a fifth of it and gives 52.
        EXPECT_SLAVE_AT(m, 1000 + 600, from + 52);
        m.command(m.block.EndCoupling);
        EXPECT_SLAVE_AT(m, 4500, from + 500);
    }
}

// An error of the drive during the coupling has to reach the block's outputs, and after a reset
// the same instance has to couple as if new.
TEST(ExtendedCamIn, ShowsAnErrorOfTheDriveAndCouplesAgainAfterIt)
{
    Machine m(plain);
    // At factor 1 this cam is a single step long, so at a speed of 5000 a pass lasts only 0.2 ms.
    m.block.CamTableID = cam_table_id::line; // far too short for the master's speed
    m.block.SlaveFactor = 0;
    m.enable();
    m.command(m.block.StartCoupling);
    m.slave_at(1200, 5000);
    EXPECT_EQ(m.error_shown(), error::synchronized_movement_not_possible);
    EXPECT_EQ(m.state_of(m.slave), plcopen_state::error_stop);

    m.make_ready(m.slave);
    m.block.CamTableID = wave;
    m.block.SlaveFactor = 1;
    m.enable();
    m.command(m.block.StartCoupling);
    // The slave factor of 0 has left the slave at 0. The new coupling starts at 2000 and is half
    // through its first pass.
    EXPECT_SLAVE_AT(m, 2500, 250);
}

} // namespace cam_couplings::extended_cam_in
