// Offsets and phases of a slave that follows its master at 3 : 2.

#include "shifted_gear.h"

#include "drive_setup.h"
#include "extended_cam_in.h"
#include "parameter_lists.h"

#include "parameter_ids.h"

using namespace bench;

namespace
{

// A test gets a started machine with `gear`, `offset` and `phase` in its program already, so it
// sets their inputs and waits for their outputs. Offsets count in units of the slave, phases in
// units of the master, so a phase shows up in `lead()` times 3 / 2.
class Shifts : public testing::Test, public ShiftedGear
{
protected:
    explicit Shifts(const MachineSetup& setup = {}) : ShiftedGear(setup) {}
};

TEST_F(Shifts, ArriveAtTheirTargetsToTheUnit)
{
    offset.Enable = true;
    plc.run(100ms);
    offset.Shift = 500;
    pulse(offset.StartShift); // before the coupling: used up
    couple();
    enable(offset);
    plc.run(100ms);
    // Had the early pulse been stored until the coupling, the slave would now be on its way to
    // 500.
    EXPECT_EQ(lead(), 0);
    // Halves round away from zero, for either sign. The targets are absolute, so the second 700
    // moves nothing but must still report `ShiftDone`.
    for (const auto& [shift, reached] : {std::pair{2.5F, 3}, {-2.5F, -3}, {700.0F, 700}, {700.0F, 700}}) {
        shift_by(offset, shift);
        EXPECT_EQ(lead(), reached);
        EXPECT_EQ(offset.ActualShift, reached);
    }

    phase.ShiftKind = shift_kind::additive;
    enable(phase);
    run_at(master, 1000);
    // Cleared when the master already runs, so that the value covers just the two phase shifts.
    slave.longest_step = 0;
    shift_by(phase, 100);
    shift_by(phase, 100);
    // Together that is 3000 units/s, or 3 in a millisecond.
    EXPECT_LE(slave.longest_step, 4) << "1500 of the gear and 1500 of the shift in a second";
    // `lead()` compares two positions that are read one after the other, so the master has to
    // stand again first.
    move_to(master, 4000);
    EXPECT_EQ(phase.ActualShift, 200);
    // The two additive shifts make 200 of the master, which are 300 of the slave, on top of the
    // 700 that the offset still holds.
    EXPECT_EQ(lead(), 700 + 300);
}

TEST_F(Shifts, OutliveTheirCouplingAsTheirKindSays)
{
    for (const auto& [kind, kept] : {std::pair{shift_kind::absolute, 0},
                                     {shift_kind::additive, 0},
                                     {shift_kind::absolute_kept, 200},
                                     {shift_kind::additive_kept, 200}}) {
        SCOPED_TRACE(kind);
        offset.ShiftKind = kind;
        offset.Enable = true;
        plc.run(100ms);
        couple();
        enable(offset);
        // Disabling the block after its coupling has ended drops even a kept shift: the last pass
        // follows one that ended with a kept kind and begins at 0 too.
        EXPECT_EQ(offset.ActualShift, 0) << "the first coupling always begins at 0";
        shift_by(offset, 200);

        // A second offset block on the same axis is refused while the first one is active. It is
        // called for a single cycle and never becomes part of the program.
        MC_KQ_Offset_typ second = {.Axis = slave, .Mode = shift_mode::in_time, .Enable = true};
        plc.in_cycle(1, [&] { plc.call(second); });
        EXPECT_EQ(second.ErrorID, 29277);

        // Stopping the slave ends the coupling while `Enable` stays set. That is the case in which
        // the kinds differ.
        stop(slave);
        const int32_t stood_at = slave.position();
        EXPECT_FALSE(offset.Valid);
        couple();
        enable(offset);
        plc.run(100ms);
        EXPECT_EQ(offset.ActualShift, kept);
        // A kept shift is only a number that the block goes on counting from. Coupling again must
        // not drive the slave by it once more.
        EXPECT_EQ(slave.position(), stood_at);
        shift_by(offset, 50);
        // With `absolute_kept` the way from 200 to the target 50 is -150. `absolute` goes from 0
        // to 50, and the additive kinds add 50 to whatever they have.
        EXPECT_EQ(slave.position() - stood_at, kind == shift_kind::absolute_kept ? -150 : 50);
        stop(slave);
        disable(offset);
    }
}

/// MC_KQ_CamIn keeps its program between two couplings, so only the block itself sets the offset back.
TEST_F(Shifts, AnOffsetAtASpeedBeginsAtZeroInEachCoupling)
{
    MC_KQ_CamIn_typ cam{.Master = master,
                        .Slave = slave,
                        .CamTableID = cam_table_id::line,
                        .MasterFactor = 1000,
                        .SlaveFactor = 1000,
                        .CouplingMode = cam_coupling_mode::direct,
                        .MaxMasterSpeed = 1000,
                        .Enable = true};
    MC_KQ_OffsetVelocity_typ creep{.Axis = slave, .Acceleration = 50'000};
    use(cam), use(creep);
    ASSERT_TRUE(until([&] { return cam.Active; })) << cam.ErrorID;
    for (const int coupling : {1, 2}) {
        pulse(cam.StartCoupling);
        enable(creep);
        EXPECT_EQ(creep.ActualOffset, 0);
        creep.Velocity = 1000;
        // The ramps take 1000 / 50'000 = 0.02 s each. What the first one loses, the one after
        // `Velocity = 0` makes up, so 0.2 s give 200 units.
        plc.run(200ms);
        creep.Velocity = 0;
        plc.run(100ms);
        EXPECT_NEAR(creep.ActualOffset, 200, 2);
        // The master stands, so the slave moves by the offset alone and its position adds up over
        // the couplings, while `ActualOffset` starts anew.
        EXPECT_NEAR(slave.position(), coupling * 200, 4);
        pulse(cam.EndCoupling);
        // `Enable` stays set, so without this wait the next `enable()` could be satisfied by the
        // `Valid` of the coupling that just ended.
        ASSERT_TRUE(until([&] { return !creep.Valid; }));
        plc.run(50ms);
    }
}

TEST_F(Shifts, FollowAMasterOrRunAtASpeed)
{
    couple();
    offset.Mode = shift_mode::over_master_distance | shift_mode::by_coupling_master;
    offset.MasterDistance = 1000;
    offset.MasterMaxVelocity = 1000;
    offset.Shift = 100;
    enable(offset);
    raise(offset.StartShift);
    // The master may move only after the start, or a part of its 1000 units would pass before the
    // shift counts them.
    ASSERT_TRUE(until([&] { return offset.ShiftStarted; }));
    move_to(master, 500, 1000);
    // Half the distance gives half the shift, as the ramps at both ends are alike.
    EXPECT_NEAR(lead(), 50, 1);
    move_to(master, 1200, 1000);
    EXPECT_EQ(lead(), 100);
    EXPECT_TRUE(offset.ShiftDone);

    // A mode that changes while the block is enabled is an error. The block takes the new one
    // after it was disabled and enabled again.
    offset.Mode = shift_mode::at_velocity;
    ASSERT_TRUE(until([&] { return offset.Error; }));
    EXPECT_EQ(offset.ErrorID, 29275);
    disable(offset);
    offset.Velocity = -200;
    enable(offset);
    // This input is a level and not a pulse: the shift runs as long as it is set, here 1 s at
    // -200, and the sign of `Velocity` gives the direction.
    offset.VelocityShift = true;
    plc.run(1s);
    offset.VelocityShift = false;
    ASSERT_TRUE(until([&] { return offset.ShiftDone; }));
    EXPECT_NEAR(lead(), 100 - 200, 5);
}

TEST_F(Shifts, StandardPhasingGoesToItsLastTarget)
{
    MC_Phasing_typ phasing{
        .Master = master, .Slave = slave, .PhaseShift = 400, .Velocity = 1000, .Acceleration = 10'000};
    use(phasing);
    raise(phasing.Execute);
    EXPECT_EQ(phasing.ErrorID, 29207) << "not coupled";
    couple();
    // An enabled phase block holds the phase of the slave, so the standard block gets an error
    // until `phase` is disabled.
    enable(phase);
    raise(phasing.Execute);
    EXPECT_EQ(phasing.ErrorID, 29276);
    disable(phase);

    raise(phasing.Execute);
    plc.run(150ms);
    // After 150 ms about 100 of the 400 are done: 50 in the ramp of 0.1 s and 50 at full speed.
    phasing.PhaseShift = -200; // during the shift
    pulse(phasing.Execute);
    ASSERT_TRUE(until([&] { return phasing.Done; })) << phasing.ErrorID;
    plc.cycles(5);
    // -200 of the master are -300 of the slave. The new target replaces the old one and counts
    // from the coupling, not from where the shift was interrupted.
    EXPECT_EQ(lead(), -300);
    // `phasing` is a local that dies before the fixture, so the controller stops while the block
    // still exists.
    plc.stop();
}

TEST_F(Shifts, OffsetRunsAtTheSpeedThatInputsOfTheDriveSwitch)
{
    MC_KQ_OffsetVelocity_typ creep{.Axis = slave, .Velocity = 100, .Acceleration = 10'000};
    MC_KQ_SetHardwareInputs_typ inputs{.Axis = slave, .Enable = true};
    use(creep);
    use(inputs);
    // The first 100 ms let the ramp end, at most 40 ms here, so that the measured second has a
    // constant speed.
    const auto way_in_a_second = [&] {
        plc.run(100ms);
        const int before = slave.position();
        plc.run(1s);
        return slave.position() - before;
    };
    couple();
    enable(creep);
    EXPECT_NEAR(way_in_a_second(), 100, 1);
    EXPECT_TRUE(creep.InVelocity);
    creep.Velocity = -300;
    plc.cycles(1);
    EXPECT_FALSE(creep.InVelocity);
    EXPECT_NEAR(way_in_a_second(), -300, 1);
    EXPECT_NEAR(creep.ActualOffset, lead(), 2);
    disable(creep);
    EXPECT_EQ(way_in_a_second(), 0);

    creep.Velocity = 200;
    creep.PositiveParID = parid::digital_inputs_status_trigger1;
    creep.NegativeParID = parid::digital_inputs_status_trigger2;
    enable(creep);
    // The two switches act as a sum: both on cancel each other, and the negative one alone
    // reverses `Velocity`.
    for (const auto& [positive, negative, way] :
         {std::tuple{false, false, 0}, {true, false, 200}, {true, true, 0}, {false, true, -200}}) {
        inputs.Trigger1 = positive;
        inputs.Trigger2 = negative;
        EXPECT_NEAR(way_in_a_second(), way, 1) << positive << negative;
    }
    plc.stop();
}

TEST_F(Shifts, PulsesThatComeFasterThanTheDriveAreAllAdded)
{
    offset.ShiftKind = shift_kind::additive;
    offset.Shift = 6.5F; // each is rounded by itself
    couple();
    enable(offset);
    // A single shift of 7 takes longer than a pulse, so new ones arrive while earlier ones still
    // run. 300 * 7 = 2100, whereas rounding the sum would give 1950.
    for (int i = 0; i < 300; ++i)
        pulse(offset.StartShift);
    ASSERT_TRUE(until([&] { return offset.ShiftDone; }));
    plc.cycles(5);
    EXPECT_EQ(lead(), 2100);
}

TEST_F(Shifts, ARelativeOutputCountsFromEachStart)
{
    phase.RelativeOutput = shift_output::since_start;
    couple();
    enable(phase);
    shift_by(phase, 100);
    EXPECT_EQ(phase.ActualShift, 100);
    shift_by(phase, 70);
    // The target is absolute, so the way from 100 to 70 is -30, and the output shows that way
    // instead of the target.
    EXPECT_EQ(phase.ActualShift, -30);
}

TEST_F(Shifts, AStopDuringAShiftLetsNoSlaveJump)
{
    offset.Velocity = 5000;
    run_at(master, 1000);
    for (const bool by_gear_out : {false, true}) {
        couple();
        enable(offset);
        offset.Shift = 20'000;
        pulse(offset.StartShift);
        // 20'000 units at 5000 units/s take 4 s, and the ramp 0.5 s, so after 1 s the shift is at
        // full speed.
        plc.run(1s);
        slave.longest_step = 0;
        // In the first pass `Execute` stays false and `stop()` ends the coupling. In the second,
        // MC_GearOut does it during the shift.
        MC_GearOut_typ out{.Slave = slave, .Execute = by_gear_out};
        for (int call = 0; call < 100; ++call)
            plc.in_cycle(1, [&] { plc.call(out); });
        stop(slave);
        // 1500 of the gear and 5000 of the shift are 6500 units/s, or 6.5 in a millisecond.
        EXPECT_LE(slave.longest_step, 7);
        EXPECT_TRUE(offset.Busy && !offset.Valid && !offset.ShiftDone);
    }
    EXPECT_FALSE(slave.has_errors());
}

TEST_F(Shifts, ACouplingThatBeginsBetweenTwoCallsGetsItsShift)
{
    // A copy with its own program, so that its calls can pause while the rest of the machine goes
    // on.
    MC_KQ_Offset_typ seldom = offset;
    bool called = true;
    plc.program(1, [&] {
        if (called)
            plc.call(seldom);
    });
    couple();
    enable(seldom);
    shift_by(seldom, 40);
    // The block misses the end of one coupling and the begin of the next: it sees a coupled slave
    // before and after.
    called = false;
    stop(slave);
    couple();
    called = true;
    // One call renews the outputs, as `Valid` is still set from before the pause and `enable()`
    // would return at once.
    plc.cycles(1);
    enable(seldom);
    shift_by(seldom, 10);
    // The new coupling counts from 0, so 10 is added to the 40 the slave already has. With the old
    // count, the absolute target 10 would take it back to a lead of 10.
    EXPECT_EQ(lead(), 50);
    plc.stop();
}

TEST_F(Shifts, AnErrorLeavesTheShiftWhereItIsAndTheGearRunning)
{
    couple();
    enable(offset);
    offset.Shift = 5000;
    pulse(offset.StartShift);
    plc.run(200ms);
    offset.Shift = NAN;
    pulse(offset.StartShift);
    ASSERT_TRUE(until([&] { return offset.Error; }));
    EXPECT_EQ(offset.ErrorID, 29217);
    plc.cycles(5);
    const int reached = lead();
    move_to(master, 1000);
    // An unchanged lead after 1000 units of the master shows both that the gear still follows and
    // that the shift stands.
    EXPECT_EQ(lead(), reached);

    disable(offset);
    // Within one coupling the shift survives `disable()`, so an absolute 10 would drive the slave
    // back instead of adding to `reached`.
    offset.ShiftKind = shift_kind::additive;
    enable(offset);
    shift_by(offset, 10);
    EXPECT_EQ(lead(), reached + 10);
}

TEST_F(Shifts, AnOffsetFollowsAParameter)
{
    offset.ShiftParID = parid::vax_position;
    couple();
    enable(offset);
    move_to(master, 400);
    // `ShiftDone` alone could belong to an earlier value of the parameter, so the shift must have
    // arrived at 400 as well.
    ASSERT_TRUE(until([&] { return offset.ShiftDone && offset.ActualShift == 400; }));
    plc.cycles(5);
    EXPECT_EQ(lead(), 400);
}

class ShiftsInMasterUnits : public Shifts
{
protected:
    // 3600 drive units at 10 for each unit make a period of 360 units. `lead()` still counts in
    // drive units.
    ShiftsInMasterUnits()
        : Shifts({.master = MasterOn::other_drive, .master_axis = {.period = 3600, .units = 10}})
    {}
};

TEST_F(ShiftsInMasterUnits, APhaseMovesWithItsMaster)
{
    phase.Mode = shift_mode::with_master;
    phase.Velocity = phase.MasterMaxVelocity = 100;
    phase.Acceleration = 1000;
    phase.Shift = 1.6F;
    couple();
    enable(phase);
    pulse(phase.StartShift);
    plc.run(300ms);
    // In this mode the shift moves only along with its master, so the pulse alone has no effect
    // while the master stands.
    EXPECT_EQ(lead(), 0);
    move_to(master, 50, 100);
    EXPECT_TRUE(phase.ShiftDone);
    EXPECT_FLOAT_EQ(phase.ActualShift, 1.6F);
    // 1.6 units are 16 drive units of the master, and 3 / 2 of them are 24 of the slave.
    EXPECT_EQ(lead(), 24);

    MC_KQ_InitModPos_typ units{.Axis = master, .Period = 3600, .Factor = 20};
    use(units);
    raise(units.Execute);
    ASSERT_TRUE(until([&] { return units.Done; })) << units.ErrorID;
    plc.cycles(2);
    // The phase itself stays at 16 drive units, which are 0.8 units at the new factor of 20.
    EXPECT_FLOAT_EQ(phase.ActualShift, 0.8F);
}

TEST_F(ShiftsInMasterUnits, AZoneTakesSeveralPassesAndNoLimitsOfAnotherBlock)
{
    MC_KQ_OffsetZone_typ zone{.Axis = slave,
                              .Velocity = 1000,
                              .Acceleration = 20'000,
                              .ZoneStart = 350,
                              .ZoneEnd = 10,
                              .MasterMaxVelocity = 100,
                              .Mode = shift_mode::by_coupling_master};
    use(zone);
    const auto pass_zone = [&] {
        move_to(master, 300, 500);
        // Crosses the end of the period through the zone, whose 20 units take 0.2 s at a speed of
        // 100.
        move_to(master, 20, 100);
    };
    couple();
    // 100 lies outside the zone, so the shift cannot begin before the first pass.
    move_to(master, 100, 500);
    enable(zone);
    zone.Shift = 200; // a pass of 0.2 s makes 150
    pulse(zone.StartShift);
    pass_zone();
    // The ramps take 1000 / 20'000 = 0.05 s each, so a pass makes 1000 * (0.2 - 0.05) = 150. The
    // other 50 wait for the next one.
    EXPECT_NEAR(lead(), 150, 1);
    EXPECT_FALSE(zone.ShiftDone);
    pass_zone();
    EXPECT_EQ(lead(), 200);
    EXPECT_TRUE(zone.ShiftDone);

    disable(zone);
    // If this limit stayed in force for the zone, a pass could make no more than 10 * 0.2 = 2
    // units.
    offset.Velocity = 10;
    enable(offset);
    disable(offset);
    enable(zone);
    zone.Shift = 100;
    pulse(zone.StartShift);
    pass_zone();
    EXPECT_EQ(lead(), 100);
    plc.stop();
}

class ShiftsOnAPeriodicMaster : public Shifts
{
protected:
    ShiftsOnAPeriodicMaster() : Shifts({.master = MasterOn::other_drive, .master_axis = {.period = 3600}}) {}
};

TEST_F(ShiftsOnAPeriodicMaster, OffsetMovesOnlyInItsZone)
{
    MC_KQ_OffsetZone_typ zone{.Axis = slave,
                              .Shift = 20,
                              .Velocity = 500,
                              .Acceleration = 20'000,
                              .ZoneStart = 3500,
                              .ZoneEnd = 100,
                              .MasterMaxVelocity = 1000,
                              .Mode = shift_mode::by_coupling_master};
    use(zone);
    couple();
    move_to(master, 1000);
    enable(zone);
    raise(zone.StartShift);
    ASSERT_TRUE(until([&] { return zone.ShiftStarted; })) << zone.ErrorID;
    move_to(master, 3490);
    // The shift has started but waits: 3490 is just short of the zone, which runs from 3500 over
    // the end of the period to 100.
    EXPECT_EQ(lead(), 0);
    move_to(master, 110, 1000);
    EXPECT_EQ(lead(), 20);
    EXPECT_TRUE(zone.ShiftDone);

    zone.ZoneStart = 0;
    // 3700 is beyond the period of 3600. The new start reports it, and the coupling goes on.
    zone.ZoneEnd = 3700;
    raise(zone.StartShift);
    ASSERT_TRUE(until([&] { return zone.Error; }));
    EXPECT_EQ(zone.ErrorID, 29217);
    EXPECT_TRUE(gear.InGear);
    plc.stop();
}

} // namespace
