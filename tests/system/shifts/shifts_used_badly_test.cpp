// Shifts whose coupling ends and begins at awkward moments, and shift blocks that are used again after an error.

#include "shifted_gear.h"

#include "error_numbers.h"

using namespace bench;

namespace
{

/// The slave is in Stopping and still follows its master, as it does when the task of `MC_Stop` is interrupted.
TEST(ShiftsUsedBadly, NoSlaveJumpsWhileItsStopWaitsForTheManager)
{
    // Both shifts are complete before the master runs, so the slave carries 300 units of offset
    // and 450 of phase when its stop comes.
    ShiftedGear machine;
    machine.couple();
    machine.enable(machine.offset);
    machine.enable(machine.phase);
    machine.shift_by(machine.offset, 300);
    machine.shift_by(machine.phase, 300);
    machine.run_at(machine.master, 1000);

    MachineAxis& slave = machine.slave;
    nc_axis_record& record = *slave.axis->head.nc_object->axis_record;
    // The shifts and the run-up of the master are behind it; clearing the value here keeps them
    // out of the check at the end.
    slave.longest_step = 0;
    // While the lock is 1 the stop cannot be carried out, though the block has already asked for
    // it. The 40 ms cover that state, in which the offset must have lost Valid.
    record.stop_lock = 1;
    slave.stop.Execute = true;
    machine.plc.run(40ms);
    EXPECT_FALSE(machine.offset.Valid);
    record.stop_lock = 0;
    ASSERT_TRUE(machine.until([&] { return slave.stop.Done; })) << slave.first_error();
    // A master at 1000 units/s moves the slave by 1.5 units in a cycle of 1 ms, so whole positions
    // differ by 1 or 2. A shift that dropped out at once would show as a far longer step.
    EXPECT_LE(slave.longest_step, 2);
}

TEST(ShiftsUsedBadly, AnEdgeCountsThatComesWithTheEnableRightAfterAnError)
{
    ShiftedGear machine;
    MC_KQ_Offset_typ& offset = machine.offset;
    machine.couple();
    // A shift that is not a number makes the block fail with both inputs at TRUE.
    offset.Shift = NAN;
    offset.Enable = offset.StartShift = true;
    ASSERT_TRUE(machine.until([&] { return offset.Error; }));
    offset.Enable = offset.StartShift = false;
    // The block needs one call with both inputs at FALSE, or the next assignment would be no edge
    // for it.
    machine.plc.cycles(1);
    offset.Shift = 10;
    // StartShift rises in the same cycle as Enable, when the block cannot be Valid yet. The edge
    // has to be remembered until it is, because the input just stays TRUE afterwards.
    offset.Enable = offset.StartShift = true;
    machine.plc.run(300ms);
    // An offset counts in units of the slave, so a shift of 10 is a lead of 10; a lost edge would
    // leave 0.
    EXPECT_EQ(machine.lead(), 10);
}

/// A new version of the user program begins with empty records, and nobody calls the old ones any more.
TEST(ShiftsUsedBadly, ANewBlockTakesOverFromOneWhoseProgramIsGone)
{
    ShiftedGear machine;
    MC_KQ_Phasing_typ& phase = machine.phase;
    // The copy is taken before the first call, so it holds the inputs but nothing that the block
    // remembers.
    const MC_KQ_Phasing_typ new_record = phase;
    machine.couple();
    machine.enable(phase);
    machine.shift_by(phase, 200);
    // A phase counts on the side of the master: 200 times the ratio of 3 to 2 is 300 at the slave.
    EXPECT_EQ(machine.lead(), 300);
    machine.slave.longest_step = 0;
    // This wipes the record in place without a call in which Enable falls, so the old block has no
    // chance to sign off.
    phase = new_record;
    machine.plc.run(5100ms);
    machine.enable(phase);
    EXPECT_EQ(machine.lead(), 300);
    machine.shift_by(phase, 100);
    // The shift is absolute and replaces the 200 of the old block: 100 times 3/2 is 150. A new
    // block that counted from zero would end at 450.
    EXPECT_EQ(machine.lead(), 150);
    EXPECT_LE(machine.slave.longest_step, 3);
}

/// The machine has been in another mode. Its gear begins in the very first call, before that of the shift.
TEST(ShiftsUsedBadly, AKeptShiftOutlastsAPauseOfItsProgram)
{
    ShiftedGear machine;
    // The test works on its own copy, because the program of this block has to end and begin again
    // while the gear goes on being called.
    MC_KQ_Offset_typ offset = machine.offset;
    offset.ShiftKind = shift_kind::absolute_kept;
    int program = machine.use(offset);
    machine.couple();
    machine.enable(offset);
    machine.shift_by(offset, 200);
    machine.plc.end_program(program);
    machine.stop(machine.slave);
    machine.plc.run(6s);
    // The order matters: Execute of the gear rises before the block has a program again, so the
    // coupling is under way when the block gets its first call.
    machine.raise(machine.gear.Execute);
    program = machine.use(offset);
    ASSERT_TRUE(machine.until([&] { return machine.gear.InGear && offset.Valid; }));
    EXPECT_EQ(offset.ActualShift, 200);
    // The lead is taken as it is after the new coupling, and the check below looks at the
    // difference alone.
    const int lead = machine.lead();
    machine.shift_by(offset, 250);
    // From 200 to 250 are 50 units. A block that had forgotten its kept shift would move the slave
    // by 250.
    EXPECT_EQ(machine.lead() - lead, 50);
    // The program refers to the local block, which goes out of scope before the machine does.
    machine.plc.end_program(program);
}

/// The mode of the machine was changed while the button for the shift was pressed.
TEST(ShiftsUsedBadly, AKeptShiftWhoseProgramPausesDoesNotMoveTheNextCoupling)
{
    // The two pauses put the new coupling shortly after the program has ended and long after it.
    for (const auto pause : {100ms, 2000ms}) {
        SCOPED_TRACE(pause.count());
        ShiftedGear machine;
        MC_KQ_Offset_typ offset = machine.offset;
        offset.Mode = shift_mode::at_velocity;
        offset.ShiftKind = shift_kind::absolute_kept;
        int program = machine.use(offset);
        machine.couple();
        machine.enable(offset);
        offset.VelocityShift = true;
        machine.plc.run(500ms);
        // VelocityShift is still TRUE here, so the block is never called with the input at FALSE
        // while the slave is moving.
        machine.plc.end_program(program);
        machine.stop(machine.slave);
        machine.plc.run(pause);
        // The master stands from here on, so a step of even one unit can come only from a speed
        // that was left behind.
        machine.slave.longest_step = 0;
        machine.couple();
        machine.plc.run(500ms);

        // The button is released before the block is called again; its first call must not take up
        // the old movement either.
        offset.VelocityShift = false;
        program = machine.use(offset);
        machine.plc.run(500ms);
        EXPECT_EQ(machine.slave.longest_step, 0);
        // A new press has to work as before, which shows that the slave stood still for the right
        // reason and not because the block was dead.
        offset.VelocityShift = true;
        machine.plc.run(500ms);
        EXPECT_NEAR(machine.slave.speed(), 1000, 1);
        machine.plc.end_program(program);
    }
}

/// All blocks are called in every cycle of one program, and the next coupling begins in the call in which the halt is over.
TEST(ShiftsUsedBadly, AKeptShiftThatFollowsItsSlaveDoesNotThrowItWhenItIsCoupledAgain)
{
    constexpr int slow_class = 4;
    CoupledMachine machine;
    machine.start();
    MC_GearIn_typ gear{
        .Master = machine.master, .Slave = machine.slave, .RatioNumerator = 3, .RatioDenominator = 2};
    MC_Halt_typ halt{.Axis = machine.slave, .Deceleration = 100'000};
    MC_KQ_Offset_typ offset{.Axis = machine.slave,
                            .Shift = 1500,
                            .Velocity = 100,
                            .Acceleration = 100'000,
                            .MasterDistance = 3000};
    offset.Mode = shift_mode::over_master_distance;
    offset.ShiftKind = shift_kind::absolute_kept;
    // The order of the calls makes the case. The gear loses Execute as soon as the halt is asked
    // for and gets it back in the call in which the halt reports Done, so the offset, called last,
    // meets the new coupling in that same cycle.
    machine.plc.program(slow_class, [&] {
        machine.plc.call(halt);
        gear.Execute = !halt.Execute || halt.Done;
        machine.plc.call(gear);
        machine.plc.call(offset);
    });
    ASSERT_TRUE(machine.until([&] { return gear.InGear; }));
    offset.Enable = true;
    ASSERT_TRUE(machine.until([&] { return offset.Valid; }));
    machine.run_at(machine.master, 1000);
    offset.StartShift = true;
    // The shift spreads over 3000 units of the master, which take 3 s at 1000 units/s. After 700
    // ms it is still under way when the halt comes.
    machine.plc.run(700ms);
    machine.slave.longest_step = 0;
    halt.Execute = true;
    ASSERT_TRUE(machine.until([&] { return halt.Done && gear.InGear; }));
    machine.plc.run(300ms);
    // The gear gives 1.5 units in a cycle of 1 ms and the shift about 0.5 on average, so 4 leaves
    // room for rounding and speeding up, but not for a jump.
    EXPECT_LE(machine.slave.longest_step, 4) << "1500 units/s of the gear, and the shift";
    // The program holds references to the local blocks, so the controller has to stop before they
    // go.
    machine.plc.stop();
}

/// The stop comes before the drive has got the entries that set the shift back.
TEST(ShiftsUsedBadly, ASlaveDoesNotSetOffBehindAStartThatWasStoppedAtOnce)
{
    ShiftedGear machine;
    MC_KQ_Offset_typ& offset = machine.offset;
    offset.ShiftKind = shift_kind::absolute_kept;
    machine.couple();
    // The number of cycles between the start of the gear and the stop moves the stop through the
    // moments at which the entries may still be on their way.
    for (int cycles = 1; cycles <= 6; ++cycles) {
        SCOPED_TRACE(cycles);
        machine.enable(offset);
        machine.shift_by(offset, 100);
        machine.disable(offset);
        machine.stop(machine.slave);
        // The block is enabled while the slave is uncoupled, so it already waits with its kept
        // shift when the gear starts.
        offset.Enable = true;
        machine.plc.run(100ms);
        // One cycle at FALSE gives the gear a fresh edge.
        machine.gear.Execute = false;
        machine.plc.cycles(1);
        machine.gear.Execute = true;
        machine.plc.cycles(cycles);
        machine.stop(machine.slave);

        // The place is taken after the stop. The master stands, so neither the coupling nor the
        // enabled block has a reason to move the slave from it.
        const int place = machine.slave.position();
        machine.couple();
        machine.enable(offset);
        machine.plc.run(500ms);
        EXPECT_EQ(machine.slave.position(), place);
        machine.disable(offset);
    }
}

TEST(ShiftsUsedBadly, ANewBlockDoesNotGoOnAtTheSpeedOfOneWhoseProgramIsGone)
{
    ShiftedGear machine;
    MC_KQ_Offset_typ& offset = machine.offset;
    offset.Mode = shift_mode::at_velocity;
    // VelocityShift is FALSE in this copy, so the new block never asks for a speed.
    const MC_KQ_Offset_typ new_record = offset;
    machine.couple();
    machine.enable(offset);
    offset.VelocityShift = true;
    machine.plc.run(500ms);
    EXPECT_NEAR(machine.slave.speed(), 1000, 1);
    offset = new_record;
    machine.plc.run(5100ms);
    machine.enable(offset);
    machine.plc.run(500ms);
    // The slave is still coupled; if the new block took over the speed of the old one, this would
    // read 1000.
    EXPECT_EQ(machine.slave.speed(), 0);
}

TEST(ShiftsUsedBadly, ACreepingOffsetDoesNotBeginAtTheSpeedOfOneWhoseProgramIsGone)
{
    ShiftedGear machine;
    // The acceleration reaches the 1000 units/s within 1 ms, so a speed taken over by mistake
    // would show at once.
    MC_KQ_OffsetVelocity_typ creep = {.Axis = machine.slave, .Velocity = 1000, .Acceleration = 1'000'000};
    machine.use(creep);
    machine.couple();
    machine.enable(creep);
    machine.plc.run(500ms);
    EXPECT_NEAR(machine.slave.speed(), 1000, 1);
    // Velocity is left out and therefore 0: the new block is enabled below without a speed of its
    // own.
    creep = {.Axis = machine.slave, .Acceleration = 1'000'000};
    machine.stop(machine.slave);
    machine.plc.run(5100ms);
    machine.couple();
    machine.slave.longest_step = 0;
    machine.enable(creep);
    machine.plc.run(100ms);
    // At the old speed the slave would make a step of one unit in each cycle.
    EXPECT_EQ(machine.slave.longest_step, 0);
}

/// Nobody says how fast the master will be, and one button starts both: the master sets off at any moment around the shift.
TEST(ShiftsUsedBadly, AShiftWithAMasterThatIsJustSettingOffKeepsItsSpeed)
{
    ShiftedGear machine({.master = MasterOn::other_drive});
    MC_KQ_OffsetZone_typ zone = {.Axis = machine.slave,
                                 .Velocity = 1000,
                                 .Acceleration = 50'000,
                                 .ZoneEnd = 20'000,
                                 .MasterInterval = 1e6F};
    machine.use(zone);
    machine.couple();
    // Runs one block through nine moments. The blocks have different types but share the inputs
    // used here, hence the generic parameter.
    const auto expect_no_jump = [&](auto& block, uint16_t mode) {
        block.Mode = mode;
        block.Acceleration = 50'000;
        machine.enable(block);
        for (int head_start = -12; head_start <= 12; head_start += 3) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << ", the master is " << head_start
                                            << " cycles ahead of the shift");
            machine.slave.longest_step = 0;
            MC_MoveVelocity_typ& run = machine.master.run;
            // A fresh record has Execute at FALSE, so the master gets a new edge in this round.
            run = {.Axis = machine.master, .Velocity = 2000, .Acceleration = 25'000, .Deceleration = 25'000};
            // The target lies 30 beyond the present shift, because an absolute shift to the same
            // target would have no way to go in the second round.
            block.Shift = block.ActualShift + 30;
            for (int cycle = -12; cycle <= 12; ++cycle) {
                // With a head start of 12 the master starts at cycle -12, with -12 at cycle 12,
                // and the shift at cycle 0 in both cases. The or keeps an input at TRUE once it
                // has risen.
                run.Execute |= cycle == -head_start;
                block.StartShift |= cycle == 0;
                machine.plc.cycles(1);
            }
            machine.plc.run(300ms);
            // The gear makes 3 units in a cycle of 1 ms and a phase 1.5, together 4.5. The limit
            // of 6 allows for rounding.
            EXPECT_LE(machine.slave.longest_step, 6) << "3000 units/s of the gear, and 1500 of a phase";
            // The limit above would also hold for a shift that never began.
            EXPECT_GT(std::abs(block.ActualShift), 0);
            block.StartShift = false;
            machine.stop(machine.master);
        }
        machine.disable(block);
    };
    // The offset takes the choice of its master as an addition to with_master, the zone takes it
    // as its whole mode.
    for (const uint16_t master : {shift_mode::by_slave, shift_mode::by_coupling_master}) {
        expect_no_jump(machine.offset, shift_mode::with_master | master);
        expect_no_jump(zone, master);
    }
    expect_no_jump(machine.phase, shift_mode::with_master);
    machine.plc.stop();
}

/// The shift blocks run in a class of 10 ms, so they see some ends of a coupling and miss others.
TEST(ShiftsUsedBadly, ASlowBlockMeetsACouplingThatEndsAndBeginsAtAnyMoment)
{
    constexpr int slow_class = 3;
    for (const uint16_t kind : {shift_kind::additive, shift_kind::additive_kept}) {
        ShiftedGear machine({}, slow_class);
        MC_GearOut_typ out{.Slave = machine.slave};
        machine.use(out);
        machine.offset.ShiftKind = machine.phase.ShiftKind = kind;
        machine.couple();
        machine.enable(machine.offset);
        machine.enable(machine.phase);
        for (int round = 1; round <= 8; ++round) {
            SCOPED_TRACE(testing::Message() << "kind " << kind << ", round " << round);
            machine.shift_by(machine.offset, 3);
            machine.shift_by(machine.phase, 2);
            machine.raise(out.Execute);
            ASSERT_TRUE(machine.until([&] { return out.Done; }));
            // The gap without a coupling grows from 0 to 21 cycles, so that a call of the slow
            // blocks falls sometimes into it and sometimes not.
            machine.plc.cycles(3 * (round - 1));
            machine.couple();
            // Counted in the slow class, this gives both blocks 15 calls to find the new coupling.
            machine.plc.cycles(15, slow_class);

            // A kept sum goes on across couplings, the other begins at 0 again. After round 3 the
            // offset shows 9 or 0 and the phase 6 or 0.
            const int kept = kind == shift_kind::additive_kept ? round : 0;
            EXPECT_TRUE(machine.offset.Valid && machine.phase.Valid);
            EXPECT_EQ(machine.offset.ActualShift, 3 * kept);
            EXPECT_EQ(machine.phase.ActualShift, 2 * kept);
            // A round adds 3 of the offset and 2 times 3/2 of the phase, which makes 6. The slave
            // keeps what it has moved, whatever the blocks report.
            EXPECT_EQ(machine.lead(), 6 * round);
        }
        machine.plc.stop();
    }
}

TEST(ShiftsUsedBadly, EveryBlockWorksAfterARefusedListAndAfterARestartOfTheDrive)
{
    constexpr uint16_t no_parameter = 9999;
    ShiftedGear machine;
    MC_KQ_Offset_typ& offset = machine.offset;
    MC_Phasing_typ phasing{
        .Master = machine.master, .Slave = machine.slave, .PhaseShift = 20, .Acceleration = 10'000};
    MC_KQ_OffsetVelocity_typ creep{.Axis = machine.slave, .Velocity = 100, .Acceleration = 10'000};
    machine.use(phasing);
    machine.use(creep);
    // The trigger is passed on its own, since one block starts with Execute and the others with
    // Enable.
    const auto expect_refused = [&](auto& block, bool& trigger) {
        machine.raise(trigger);
        ASSERT_TRUE(machine.until([&] { return block.Error; }, 1s));
        EXPECT_EQ(block.ErrorID, error::input_parameter_invalid);
        // The fall and one cycle clear the way for the next edge, with which the same block must
        // work.
        trigger = false;
        machine.plc.cycles(1);
    };
    // The second pass repeats everything with blocks that have lost their drive in between.
    for (const char* when : {"at first", "after a restart"}) {
        SCOPED_TRACE(when);
        machine.couple();
        phasing.Velocity = 0;
        offset.ShiftParID = creep.PositiveParID = no_parameter;
        expect_refused(phasing, phasing.Execute);
        expect_refused(offset, offset.Enable);
        expect_refused(creep, creep.Enable);

        phasing.Velocity = 1000;
        offset.ShiftParID = creep.PositiveParID = 0;
        machine.raise(phasing.Execute);
        machine.enable(offset);
        machine.shift_by(offset, 200);
        EXPECT_TRUE(phasing.Done);
        // The phase of 20 becomes 30 at the slave through the ratio of 3 to 2, and the offset adds
        // its 200 unchanged.
        EXPECT_EQ(machine.lead(), 30 + 200);
        machine.disable(offset);
        machine.enable(creep);
        machine.plc.run(100ms);
        EXPECT_NEAR(machine.slave.speed(), 100, 1);

        machine.restart_slave_drive();
        // The creeping offset is still enabled when the drive restarts, so it has to report the
        // loss itself.
        EXPECT_EQ(creep.ErrorID, error::connection_lost);
        machine.disable(creep);
    }
    machine.plc.stop();
}

TEST(ShiftsUsedBadly, AdditiveShiftsGoOnAcrossTheWrap)
{
    // The limits lie above the velocity and acceleration of the offset, so that a shift of 2e9
    // units takes about a second.
    ShiftedGear machine({.slave_axis = {.period = 3600, .speed_limit = 2e9F, .acceleration_limit = 1e11F}});
    machine.offset.ShiftKind = shift_kind::additive;
    machine.offset.Velocity = 1.9e9F;
    machine.offset.Acceleration = 5e10F;
    machine.couple();
    machine.enable(machine.offset);
    // The sum passes the largest int32_t of 2'147'483'647 with the second shift. The last one is
    // small on purpose: a float holds 3e9 exactly but not 7 more, so a sum kept as a float would
    // lose it.
    for (const float shift : {2e9F, 1e9F, 7.0F})
        machine.shift_by(machine.offset, shift);
    // The cast wraps in the same way as the position, to -1'294'967'289.
    EXPECT_EQ(machine.slave.position(), static_cast<int32_t>(3'000'000'007));
}

/// A virtual master counts as fast as the coupling says: the speed of its basis movements is no limit for it.
TEST(ShiftsUsedBadly, AShiftWithAVirtualMasterThatStandsKeepsItsSpeedWhenThatRuns)
{
    ShiftedGear machine;
    // These speeds are far below the 20'000 that the gear is told and the master really runs.
    machine.master.axis->basis_move.speed_pos = machine.master.axis->basis_move.speed_neg = 1000;
    machine.gear.RatioNumerator = machine.gear.RatioDenominator = 1;
    machine.gear.MasterMaxVelocity = 20'000;
    machine.couple();
    machine.phase.Mode = shift_mode::with_master;
    machine.phase.Velocity = 2000;
    machine.phase.Acceleration = 1e6F;
    machine.enable(machine.phase);
    // The shift starts while the master stands, so its speed can be laid out only from what is
    // known about the master in advance.
    machine.start_shift(machine.phase, 5000);
    machine.slave.longest_step = 0;
    machine.run_at(machine.master, 20'000);
    machine.plc.run(3s);
    // A shift laid out for a master at 1000 units/s would go twenty times too fast at 20'000.
    // Counted rightly it makes 2 units in a cycle beside the 20 of the gear.
    EXPECT_LE(machine.slave.longest_step, 23) << "20 units with the master, and 2 of the phase";
    // 5000 units at 2000 units/s take 2.5 s, which fits into the 3 s.
    EXPECT_EQ(machine.phase.ActualShift, 5000);
    EXPECT_TRUE(machine.gear.InGear) << "error " << machine.gear.ErrorID;
}

} // namespace
