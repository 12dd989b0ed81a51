// How an emulated slave moves under MC_KQ_CamTransition.

#include "cam_machine.h"

#include "cam_transition.h"
#include "cyclic_moves.h"
#include "parid_access.h"

namespace cam_couplings::transition
{

using Machine = CamMachine<MC_KQ_CamTransition_typ>;

// One pass fills its interval, so that the passes follow each other without a gap. A test that
// wants a transition between them enlarges `MasterInterval`.
constexpr MC_KQ_CamTransition_typ plain = {.MasterInterval = 1000,
                                           .SlaveInterval = 500,
                                           .MasterStartPosition = 1000,
                                           .MasterFactor = 1,
                                           .SlaveFactor = 1,
                                           .CamTableID = wave};

/// The slave keeps the pace of the master for 400 of every 2000, and covers 1000 in all.
constexpr MC_KQ_CamTransition_typ knife = {.LeadInMasterDistance = 400,
                                           .LeadInSlaveDistance = 200,
                                           .LeadOutMasterDistance = 400,
                                           .LeadOutSlaveDistance = 200,
                                           .LeadOutMasterPosition = 300,
                                           .MasterInterval = 2000,
                                           .SlaveInterval = 1000,
                                           .MasterStartPosition = 1000,
                                           .MasterFactor = 400,
                                           .SlaveFactor = 400,
                                           .CamTableID = cam_table_id::line,
                                           .CouplingOptions = coupling_option::all};

// Passes can begin at 1000, 2000, 3000 and so on. A request that comes at 1500 is therefore served
// at 2000, and at 3200 the slave has one pass of 500 and 52 of the next behind it.
TEST(CamTransition, WaitsForTheRequestAndTheStartPositionAndLeavesAtTheEndOfAPass)
{
    for (const MasterOn where : {MasterOn::same_drive, MasterOn::other_drive}) {
        Machine m(plain, {.master = where});
        m.enable();
        EXPECT_EQ(m.state_of(m.slave), plcopen_state::synchronized_motion);
        EXPECT_SLAVE_AT(m, 1500, 0) << "no request";
        m.command(m.block.EnterCam);
        EXPECT_SLAVE_AT(m, 1900, 0);
        EXPECT_SLAVE_AT(m, 3200, 552);
        EXPECT_TRUE(m.block.InCam && m.block.InSync);
        m.command(m.block.LeaveCam);
        // The request came at 3200, but the pass runs on to its end at 4000.
        EXPECT_SLAVE_AT(m, 4500, 1000);
        EXPECT_TRUE(m.block.Active && !m.block.InSync);

        m.command(m.block.EnterCam);
        // The new passes begin at 5000: two whole ones and half of a third add 1250 to the 1000.
        EXPECT_SLAVE_AT(m, 7500, 2250) << "the old request to leave is forgotten";
        // The third pass began at 7000 with the slave at 2000. Following the second one back would
        // give 1750.
        EXPECT_SLAVE_AT(m, 6500, 2000) << "backwards it waits at the start of the pass";
        m.expect_no_trouble(4);
    }
}

// The lead-in runs from 600 to 1000, the cam from 1000 to 1400 and the transition from there to
// 3000. The slave gains 200, 400 and 600 in them, so that the cam of each later interval starts
// 1000 further on.
TEST(CamTransition, FillsEachIntervalAndLeadsInAndOut)
{
    Machine m(knife);
    m.block.EnterCam = true;
    m.enable();
    m.slave_at(800);
    EXPECT_TRUE(m.block.InLeadIn && !m.block.InSync);
    EXPECT_SLAVE_AT(m, 1100, 300);
    // The cam ended at 600, and 2200 is the middle of the transition, where half of its 600 is
    // done.
    EXPECT_SLAVE_AT(m, 2200, 600 + 300);
    EXPECT_TRUE(m.block.InTransition && m.block.InSync && !m.block.InCam);
    EXPECT_SLAVE_AT(m, 5100, 2300);

    m.command(m.block.LeaveCam);
    // The lead-out begins at 300 of the cam, which is 5300 in this interval. The checks lie 20
    // before and 20 behind that.
    m.slave_at(5280);
    EXPECT_TRUE(m.block.InCam);
    m.slave_at(5320);
    EXPECT_TRUE(m.block.InLeadOut && !m.block.InSync);
    m.command(m.block.EnterCam); // it pauses until the lead-in of the next interval
    // The cam of this interval began at 2200. Although the lead-out starts at 300, the slave ends
    // where the whole cam of 400 and the 200 of the lead-out take it. It rests there until the
    // next lead-in at 6600.
    EXPECT_SLAVE_AT(m, 6500, 2200 + 400 + 200);
    EXPECT_SLAVE_AT(m, 7100, 2800 + 300);
    m.expect_no_trouble();

    // The master keeps running while the block is disabled, so the slave must come to rest by
    // itself.
    m.run_at(m.master, master_speed);
    m.disable();
    EXPECT_EQ(m.slave.speed(), 0);
    EXPECT_EQ(m.state_of(m.slave), plcopen_state::standstill);
}

// The first request to leave comes in the middle of a pass and is served at once, since the
// lead-out may begin anywhere from the start of the cam. It ends at 500, the end of that pass. The
// second one comes at 2700, while the slave rests, and turns the next pass into a lead-out to
// 1000.
TEST(CamTransition, ARequestToLeaveThatComesInThePauseIsServed)
{
    Machine m(plain);
    m.block.CouplingOptions = coupling_option::lead_out; // from the start of the cam on
    m.block.LeadOutMasterDistance = 500;
    m.block.EnterCam = true;
    m.enable();
    m.slave_at(1500);
    m.command(m.block.LeaveCam);
    m.command(m.block.EnterCam);
    EXPECT_SLAVE_AT(m, 2700, 500);
    m.command(m.block.LeaveCam);
    EXPECT_SLAVE_AT(m, 6000, 1000);
    EXPECT_FALSE(m.block.InSync);
}

// After `change_roles` it is `m.slave` that leads and `m.master` that follows. The lead-out ends
// at 1700 and the lead-in for the interval at 2200 starts at 1800, so the two fit behind each
// other.
TEST(CamTransition, AVirtualSlaveLeadsInAgainWithoutAPauseWhenThatFitsTheInterval)
{
    Machine m(knife);
    m.change_roles();
    m.block.MasterInterval = 1200;
    m.block.EnterCam = m.block.LeaveCam = true; // one pass
    float speed = 3000;                         // which the library does not know then
    MC_KQ_WriteParID_typ write = {.Axis = m.master,
                                  .ParID = parid::vax_move_speed_positive,
                                  .DataAddress = &speed,
                                  .DataType = any_data_type};
    ASSERT_EQ(execute_to_result(m.plc, write), 0);
    m.enable();
    m.move_to(m.slave, 1500, master_speed);
    EXPECT_TRUE(m.block.InLeadOut);
    m.command(m.block.EnterCam);
    m.move_to(m.slave, 2300, master_speed);
    // The first pass made 800, of 200, 400 and 200. The second lead-in adds 200, and the cam 100
    // up to 2300.
    EXPECT_NEAR(m.master.position(), 800 + 200 + 100, 1);

    m.disable();
    m.block.EnterCam = true;
    m.enable();
    m.move_to(m.slave, 5000, master_speed);
    // `LeaveCam` is still set, so enabling again gives exactly one more pass of 800.
    EXPECT_NEAR(m.master.position(), 1100 + 800, 1);
    EXPECT_FALSE(m.master.has_errors()) << m.master.first_error();
}

// A change takes effect with the next interval and must not move the slave's place at its start,
// which grows by 1000 for each 2000 of the master whatever the factors are.
TEST(CamTransition, NewFactorsKeepThePassesInTheirIntervals)
{
    Machine m(knife, {.master = MasterOn::other_drive});
    m.block.EnterCam = true;
    m.enable();
    m.slave_at(3100);
    // Both updates come in the pass that began at 3000. At 5000 only the second is left to be
    // used.
    for (const float factor : {800.F, 600.F}) { // the first never runs
        m.block.MasterFactor = m.block.SlaveFactor = factor;
        m.update();
    }
    // With the old factor of 400 the cam would have ended at 5400 already.
    EXPECT_SLAVE_AT(m, 5500, 2200 + 500);
    EXPECT_TRUE(m.block.InCam);

    m.block.MasterFactor = 500; // in the very pass of the last change
    m.block.SlaveFactor = 250;
    m.update();
    // The pass at 11'000 starts three intervals after the one at 5000, so at 5200. The factors 500
    // and 250 let the slave go half as far as the master, 200 for 400.
    EXPECT_SLAVE_AT(m, 11'400, 5200 + 200);

    m.block.MasterFactor = m.block.SlaveFactor = 400; // and one that a lead-out overtakes
    m.update();
    m.command(m.block.LeaveCam);
    // The lead-out still belongs to the cam with the slave factor 250. The factors of 400 were
    // taken over too late for it.
    EXPECT_SLAVE_AT(m, 12'200, 5200 + 250 + 200);
    m.command(m.block.EnterCam);
    // The lead-in adds 200 up to 13'000 and three intervals add 3000. The last 100 are made at the
    // pace of the master, which shows that the factors of 400 hold now.
    EXPECT_SLAVE_AT(m, 19'100, 5650 + 200 + 3000 + 100);
    m.expect_no_trouble();
}

TEST(CamTransition, AnotherCamNeverRunsWithTheFactorsOfTheOldOne)
{
    for (const float master_position : {1100.F, 3100.F}) { // in the first pass and in the second
        SCOPED_TRACE(master_position);
        Machine m(knife);
        m.block.EnterCam = true;
        m.enable();
        m.slave_at(master_position);
        m.block.CamTableID = wave;
        m.block.MasterFactor = m.block.SlaveFactor = 1;
        m.command(m.block.UpdateParameters);
        // Both places of the change lead to the same positions, as the intervals stay. The wave
        // gives 52 at 200. The line with its factor of 400 would give 200 there.
        EXPECT_SLAVE_AT(m, 5200, 2200 + 52);
        EXPECT_SLAVE_AT(m, 7200, 3200 + 52);
        m.expect_no_trouble();
    }
}

// With `by_speed` the cam is stretched so that it lasts 0.5 s: it is 1000 of the master long at
// 2000, 3000 at 6000 and 2000 at 4000. The slave's part stays 500, and the interval stays 4000.
TEST(CamTransition, APassLastsItsTimeAtEverySpeed)
{
    for (const uint16_t master_par_id : {uint16_t{0}, parid::vax_position}) {
        SCOPED_TRACE(master_par_id);
        Machine m(plain);
        m.block.MasterParID = master_par_id;
        m.block.MasterInterval = 4000;
        m.block.SlaveInterval = 1000;
        m.block.CouplingOptions = coupling_option::transitions;
        m.block.AutoFactorMode = auto_factor_mode::by_speed;
        m.block.AutoFactorTime = 0.5F;
        m.block.MaxMasterSpeed = 6000;
        m.block.EnterCam = true;
        m.enable();
        for (const float speed : {2000.F, 6000.F, 4000.F}) {
            m.run_at(m.master, speed);
            for (int pass = 0; pass < 4; ++pass) {
                // Waiting for the transition first makes sure that `InCam` then marks the
                // beginning of a pass and not the rest of one. Passes begin at 1000 within each
                // 4000.
                ASSERT_TRUE(m.until([&] { return m.block.InTransition; })) << m.block.ErrorID;
                ASSERT_TRUE(m.until([&] { return m.block.InCam; }));
            }
            EXPECT_NEAR(m.master.position() % 4000, 1015, 20) << speed;
            // The slave is at a multiple of 1000 here. The 500 added keep a position just below
            // it, such as 2999, from showing up as 999.
            EXPECT_NEAR((m.slave.position() + 500) % 1000, 500, 2) << speed;
            int cycles = 0;
            for (; m.block.InCam && cycles < 2000; ++cycles)
                m.plc.cycles(1);
            EXPECT_NEAR(cycles, 500, 3) << speed;
        }
        ASSERT_TRUE(m.until([&] { return m.block.InCam; }));
        m.pulse(m.block.LeaveCam);
        ASSERT_TRUE(m.until([&] { return !m.block.InSync; }));
        m.plc.cycles(20);
        EXPECT_NEAR(m.slave.position() % 1000, 500, 1) << "a pass that has grown is finished too";
        m.expect_no_trouble(8);
    }
}

// At 3000 a pass should last 0.3 s, or 300 cycles. The speed changes all the time here, and 240
// cycles are the least that is accepted.
TEST(CamTransition, NoPassIsHurriedWhileTheMasterChangesItsSpeed)
{
    for (const uint16_t master_par_id : {uint16_t{0}, parid::vax_position}) {
        SCOPED_TRACE(master_par_id);
        Machine m(plain, {.slave_axis = {.acceleration_limit = 1e6F}});
        m.block.MasterParID = master_par_id;
        m.block.CamTableID = cam_table_id::line;
        m.block.SlaveFactor = 300;
        m.block.MasterInterval = 4000;
        m.block.SlaveInterval = 1000;
        m.block.CouplingOptions = coupling_option::transitions;
        m.block.AutoFactorMode = auto_factor_mode::by_speed;
        m.block.AutoFactorTime = 0.3F;
        m.block.MaxMasterSpeed = 3000;
        m.block.EnterCam = true;
        m.enable();
        int pass = 0; // in cycles
        int shortest = 10'000;
        m.plc.program(1, [&] {
            // This is true in the first cycle behind a pass, when `pass` still holds its length.
            if (!m.block.InCam && pass != 0)
                shortest = std::min(shortest, pass);
            pass = m.block.InCam ? pass + 1 : 0;
        });
        for (int round = 0; round < 8; ++round) {
            SCOPED_TRACE(round);
            // With 1000 the master needs 4500 from rest to its speed, more than an interval, so
            // that passes begin on the ramp. With 20'000 it needs 225.
            m.master.acceleration = round % 2 != 0 ? 1000.F : 20'000.F;
            m.run_at(m.master, 3000);
            m.plc.cycles(3000 + 951 * round); // so that it stops at any place
            EXPECT_GE(shortest, 240);
            m.run_at(m.master, 1000);
            m.stop(m.master);
        }
        m.expect_no_trouble(8);
    }
}

// A pass that began at 2000 is 600 long and gets too short in time if the speed doubles within it.
// Each later one must be 1200 long and last its 300 cycles again.
TEST(CamTransition, AMasterThatGetsFasterHurriesOnlyThePassThatHasBegun)
{
    for (const int place : {0, 900, 1800, 2700}) { // of an interval, where the master gets faster
        SCOPED_TRACE(place);
        Machine m(plain, {.slave_axis = {.acceleration_limit = 1e6F}});
        m.block.CamTableID = cam_table_id::line;
        m.block.SlaveFactor = 300;
        m.block.MasterInterval = 4000;
        m.block.SlaveInterval = 1000;
        m.block.CouplingOptions = coupling_option::transitions;
        m.block.AutoFactorMode = auto_factor_mode::by_speed;
        m.block.AutoFactorTime = 0.3F;
        m.block.MaxMasterSpeed = 6000;
        m.block.EnterCam = true;
        m.enable();
        m.run_at(m.master, 2000);
        // At 21'000 the sixth interval begins, as 1000 + 5 * 4000.
        ASSERT_TRUE(m.until([&] { return m.master.position() > 21'000 + place; }));
        m.run_at(m.master, 4000);
        int hurried = 0;
        for (int pass = 0; pass < 4; ++pass) {
            ASSERT_TRUE(m.until([&] { return m.block.InTransition; }));
            ASSERT_TRUE(m.until([&] { return m.block.InCam; }));
            int cycles = 0;
            for (; m.block.InCam; ++cycles)
                m.plc.cycles(1);
            hurried += cycles < 290;
        }
        EXPECT_LE(hurried, 1);
        m.expect_no_trouble(8);
    }
}

/// The speeds of commands that the master never reaches: that of a short way, and those of the movements before.
TEST(CamTransition, OnlyTheSpeedThatTheMasterGetsCounts)
{
    Machine m(plain);
    m.block.MasterInterval = 4000;
    m.block.SlaveInterval = 1000;
    m.block.CouplingOptions = coupling_option::transitions;
    m.block.AutoFactorMode = auto_factor_mode::by_speed;
    m.block.AutoFactorTime = 0.5F;
    m.block.EnterCam = true;
    m.enable();
    m.master.acceleration = 4000;
    // Over 4000 with this acceleration the master gets no faster than 4000, the root of 4000 *
    // 4000. A pass reckoned for 40'000 would be 20'000 long and not fit the interval.
    for (int interval = 1; interval <= 4; ++interval)
        EXPECT_NEAR(m.slave_at(4000.F * static_cast<float>(interval), 40'000), 1000 * interval, 250);

    // The first passes give the factor time to settle. `cycles` starts again in each of them, so
    // only the fifth is judged.
    const auto expect_passes_for_its_speed = [&] {
        int cycles = 0;
        for (int pass = 0; pass < 5; ++pass) {
            ASSERT_TRUE(m.until([&] { return m.block.InTransition; }));
            ASSERT_TRUE(m.until([&] { return m.block.InCam; }));
            for (cycles = 0; m.block.InCam && cycles < 5000; ++cycles)
                m.plc.cycles(1);
        }
        EXPECT_NEAR(cycles, 500, 3);
    };
    m.run_at(m.master, 6000);
    MC_KQ_MoveCyclicVelocity_typ potentiometer{
        .Axis = m.master, .Velocity = 2000, .Acceleration = 20'000, .Deceleration = 20'000, .Enable = true};
    m.use(potentiometer);
    // If the 6000 of the command before still counted, the cam would be 3000 long and last 1500
    // cycles at 2000.
    expect_passes_for_its_speed();
    potentiometer.Enable = false;
    m.run_at(m.master, 6000);
    // This movement is started at the axis itself, without a function block that could tell the
    // library its speed.
    m.master.axis->basis_move.speed_pos = 2000;
    nc_object* const object = m.master.axis->head.nc_object;
    m.plc.in_cycle(1, [&] { object->action_table->ncaction_hw(object, ncPOS_MOVE, ncINIT_AND_START); });
    expect_passes_for_its_speed();
    // `potentiometer` is destroyed before `m`, so the program that calls it must stop here and not
    // only in the destructor of `m`.
    m.plc.stop();
}

TEST(CamTransition, ParametersOfTheDriveEnterAndLeaveTheCam)
{
    Machine m(plain, {.master = MasterOn::other_drive});
    // Two values of the slave's drive that nothing else uses.
    m.block.EnterCamParID = parid::vax_automat_trigger1_delay_time;
    m.block.LeaveCamParID = parid::vax_automat_trigger2_delay_time;
    const auto pulse_parameter = [&](uint16_t parameter) {
        // The 1 is followed by a 0, so that the next pulse is an edge again.
        for (int32_t value : {1, 0}) {
            MC_KQ_WriteParID_typ write{.Axis = m.slave,
                                       .ParID = parameter,
                                       .DataAddress = &value,
                                       .DataType = parameter_type_code::dint};
            EXPECT_EQ(execute_to_result(m.plc, write), 0);
        }
    };
    m.enable();
    pulse_parameter(m.block.EnterCamParID);
    EXPECT_SLAVE_AT(m, 2200, 552);
    pulse_parameter(m.block.LeaveCamParID);
    EXPECT_SLAVE_AT(m, 3500, 1000);
    pulse_parameter(m.block.EnterCamParID);
    EXPECT_SLAVE_AT(m, 5500, 1750);
    m.expect_no_trouble(4);
}

// The stop catches the slave at 250 with a request to leave still open. That request must not
// survive: the slave then makes two and a half passes from 1000 to 3500, which add 1250, where a
// single pass would add 500.
TEST(CamTransition, StartsInThePresentPeriodOfAPeriodicMasterAndAgainAfterAStop)
{
    Machine m(plain, {.master_axis = {.period = 4000}});
    m.slave_at(3000);
    m.slave_at(2000);
    m.block.EnterCam = true;
    m.enable();
    EXPECT_SLAVE_AT(m, 900, 0);
    EXPECT_SLAVE_AT(m, 1500, 250);

    m.command(m.block.LeaveCam);
    m.stop(m.slave);
    EXPECT_TRUE(m.block.CommandAborted && !m.block.InCam);
    m.enable();
    m.slave_at(900);
    EXPECT_SLAVE_AT(m, 3500, 250 + 1250);
    m.expect_no_trouble();
}

// The first pass starts 1024 before the counter wraps, and the second 2000 later, 976 behind the
// wrap. All positions given are multiples of 128, the step of a float at this size.
TEST(CamTransition, KeepsItsIntervalsAcrossTheWrapOfThePosition)
{
    constexpr float before_wrap = 2147481600; // 2048 are left
    Machine m(knife);
    m.make_ready(m.master, before_wrap);
    m.block.MasterStartPosition = before_wrap + 1024;
    m.block.EnterCam = true;
    m.enable();
    m.run_at(m.master, master_speed);
    ASSERT_TRUE(m.until([&] { return m.master.position() < 0 && m.block.InCam; }));
    EXPECT_NEAR(m.master.position() - INT32_MIN, 1024 + 2000 - 2048, 15);
    m.pulse(m.block.LeaveCam);
    m.plc.cycles(600);
    // In these 600 cycles the master travels 1200, enough for the rest of the cam and the
    // lead-out.
    EXPECT_NEAR(m.slave.position(), 200 + 1000 + 400 + 200, 1);
    m.expect_no_trouble();
}

} // namespace cam_couplings::transition
