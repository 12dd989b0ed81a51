// The lists of the shift blocks and the cross cutter, and the inputs that they refuse.

#include "../coupling_test.h"

#include "coupling/automat_list.h"
#include "cross_cutter.h"
#include "gears.h"
#include "shifts.h"

#include "error_numbers.h"
#include "parameter_ids.h"

namespace
{

// Holds a gear from the virtual to the real axis and one ready-made block each for the offset and
// the cutter. The tests compare the parameter lists that the blocks send, entry by entry and in
// order.
class ShiftLists : public CouplingTest
{
protected:
    static constexpr int generator_status = 0x8C2F;

    // Brings the axes into gear, which the shift blocks need before they become Valid. The state
    // parameter is set before the call because the gear reports InGear from what it reads back. A
    // failed ASSERT leaves only this helper, not the test that called it.
    void couple()
    {
        manager.parameters[parid::automat_actual_state] = 2;
        gear.Execute = true;
        call(MC_GearIn, gear);
        ASSERT_TRUE(gear.InGear) << gear.ErrorID;
    }

    MC_GearIn_typ gear{.Master = &vax, .Slave = &axis, .RatioNumerator = 1, .RatioDenominator = 1};
    MC_KQ_Offset_typ offset{
        .Axis = &axis, .Velocity = 100, .Acceleration = 1000, .Mode = shift_mode::in_time, .Enable = true};
    MC_KQ_CrossCutterControl_typ cutter{.Master = &vax,
                                        .Slave = &axis,
                                        .SyncMasterDistance = 400,
                                        .SyncSlaveDistance = 360,
                                        .ProductLength = 2000,
                                        .MasterMaxVelocity = 1000,
                                        .Enable = true};
};

TEST_F(ShiftLists, AnOffsetFromEnableToDisable)
{
    // The index is kept because one call() may send several lists, and the one that creates the
    // blocks is the first of them.
    const size_t first = manager.lists.size();
    call(MC_KQ_Offset, offset);
    EXPECT_EQ(
        entries_of(manager.lists[first]),
        (Entries{
            {777, 0x8C07}, {0x8C07, 0}, {777, 0x8807}, {0x8C5F, 0x8807}, {0x8C6F, 0x8827}, {581, 0x8C17}}));
    // Without a coupling the generator is created and wired but stays in mode 0, so the block is
    // Busy and not yet Valid.
    EXPECT_TRUE(offset.Busy && !offset.Valid);

    couple();
    // The start of the gear clears the connection in 581 and the generator's mode. The offset
    // therefore has to send both again, as the next list shows.
    const Entries start = last_list();
    EXPECT_EQ(Entries(start.begin(), start.begin() + 3), (Entries{{581, 0}, {0x8C07, 0}, {0x8C0F, 0}}));
    call(MC_KQ_Offset, offset);
    // The mode in 0x8C07 comes last, so that the generator starts with its limits, its connection
    // and a shift of 0 already in place.
    EXPECT_EQ(last_list(), (Entries{{0x8C4F, real(1000)},
                                    {0x8C47, real(100)},
                                    {581, 0x8C17},
                                    {0x8807, 0},
                                    {0x8C37, 0},
                                    {0x8C07, 1}}));
    EXPECT_EQ(object.parArray.header.tailCount, 1);
    EXPECT_TRUE(offset.Valid);

    manager.parameters[generator_status] = 1;
    offset.Shift = -2.5;
    offset.StartShift = true;
    call(MC_KQ_Offset, offset);
    // The shift of -2.5 is rounded to -3. The connection and the mode are unchanged and are not
    // sent again.
    EXPECT_EQ(last_list(), (Entries{{0x8C4F, real(1000)}, {0x8C47, real(100)}, {0x8807, -3}}));
    EXPECT_TRUE(offset.ShiftStarted && !offset.ShiftDone); // the output is not at the target

    offset.Enable = false;
    call(MC_KQ_Offset, offset);
    // Disabling needs one entry: mode 0 stops the generator, and the created blocks stay as they
    // are.
    EXPECT_EQ(last_list(), (Entries{{0x8C07, 0}}));
    EXPECT_FALSE(offset.Busy || offset.Valid || offset.ShiftStarted);
}

TEST_F(ShiftLists, InputsThatAreRefusedSendNothing)
{
    const struct
    {
        const char* name;
        uint16_t mode, kind, parameter;
        uint8_t relative;
        // Left out in the other rows and so false there. 0x100 in the mode chooses a master: both
        // blocks refuse that with modes 1 and 4, but with mode 2 only the phasing does.
        bool offset_takes_it;
    } rows[] = {
        {"no mode", 0, 0, 0, 0},
        {"the mode of the zone", 5, 0, 0, 0},
        {"a master for a shift in time", 0x101, 0, 0, 0},
        {"a master for a shift at a speed", 0x104, 0, 0, 0},
        {"kind", 1, 4, 0, 0},
        {"output", 1, 0, 0, 2},
        {"relative output of a parameter", 1, 0, parid::vax_position, 1},
        {"a choice of the master", 0x102, 0, 0, 0, true},
    };
    // The block is taken by value and filled anew, so no row sees an error or an edge from the row
    // before it.
    const auto error_of = [&](auto function, auto block, const auto& row) {
        block = {.Axis = &axis,
                 .Mode = row.mode,
                 .ShiftKind = row.kind,
                 .ShiftParID = row.parameter,
                 .RelativeOutput = row.relative,
                 .Enable = true};
        const size_t lists = manager.lists.size();
        call(function, block, 5);
        // A refusal has to come before the first list, even though the block is called five times.
        EXPECT_TRUE(!block.Error || manager.lists.size() == lists);
        return block.ErrorID;
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        EXPECT_EQ(error_of(MC_KQ_Phasing, MC_KQ_Phasing_typ{}, row), error::input_parameter_invalid);
        EXPECT_EQ(error_of(MC_KQ_Offset, MC_KQ_Offset_typ{}, row),
                  row.offset_takes_it ? 0 : error::input_parameter_invalid);
    }
}

TEST_F(ShiftLists, MC_PhasingSendsItsModeAndItsSlotOnce)
{
    MC_Phasing_typ phasing{.Master = &vax,
                           .Slave = &axis,
                           .PhaseShift = -0.6F,
                           .Velocity = 10,
                           .Acceleration = 20,
                           .Execute = true};
    call(MC_Phasing, phasing);
    // Without a coupling there is no movement to shift, so the block ends with an error instead of
    // waiting as MC_KQ_Offset does.
    EXPECT_EQ(phasing.ErrorID, error::movement_not_allowed);

    couple();
    // The block acts on a rising edge of Execute, so it has to see one call with false before it
    // can start again.
    const auto execute = [&] {
        phasing.Execute = false;
        call(MC_Phasing, phasing, 1);
        phasing.Execute = true;
        call(MC_Phasing, phasing);
    };
    execute();
    // The first shift creates the generator and sends its mode and connection along with the
    // values. The second one below sends only speed, acceleration and target.
    EXPECT_EQ(manager.lists.back().par_ids(),
              (std::vector<uint16_t>{777, 0x8C07, 234, 235, 236, 579, 0x8C47, 0x8C4F, 0x8C0F}));
    EXPECT_EQ(manager.lists.back().value<int32_t>(0x8C0F), -1);
    EXPECT_TRUE(phasing.Busy);

    manager.parameters[generator_status] = 1;
    // Targets are rounded to the nearest unit: -0.6 was sent as -1, and -0.4 becomes 0. The target
    // is still sent, and the block reaches Done.
    phasing.PhaseShift = -0.4F;
    execute();
    EXPECT_EQ(last_list(), (Entries{{0x8C47, real(10)}, {0x8C4F, real(20)}, {0x8C0F, 0}}));
    EXPECT_TRUE(phasing.Done);
}

TEST_F(ShiftLists, OneBlockAtATimeHasThePhaseAndAnotherTheOffset)
{
    // Gives the master 1000 units and no period. The loop at the end of this test relies on this
    // factor.
    motion_library::set_period_and_units(motion_library::object_of(&vax).modulo, 0, 1000);
    MC_KQ_Phasing_typ first{
        .Axis = &axis, .Velocity = 1, .Acceleration = 1, .Mode = shift_mode::in_time, .Enable = true};
    MC_KQ_Phasing_typ second = first;
    MC_Phasing_typ phasing{.Master = &vax, .Slave = &axis, .Velocity = 1, .Acceleration = 1, .Execute = true};
    MC_KQ_OffsetVelocity_typ creep{.Axis = &axis, .Acceleration = 1, .Enable = true};
    MC_KQ_OffsetZone_typ zone{.Axis = &axis, .Enable = true};
    couple();
    call(MC_KQ_Phasing, first);
    call(MC_KQ_Offset, offset);
    // Called directly and only once, because the refusal must show in the very first call while
    // the other blocks hold the phase and the offset.
    MC_KQ_Phasing(&second);
    MC_Phasing(&phasing);
    MC_KQ_OffsetVelocity(&creep);
    MC_KQ_OffsetZone(&zone);
    EXPECT_TRUE(first.Valid && offset.Valid);
    // The phase and the offset have separate owners: 29276 says that the phase is taken, 29277
    // that the offset is. Neither gets in the way of the other, as both first blocks are Valid.
    EXPECT_EQ(std::tuple(second.ErrorID, phasing.ErrorID, creep.ErrorID, zone.ErrorID),
              std::tuple(29276, 29276, 29277, 29277));

    // Disabling the first block frees the phase for MC_Phasing, which was refused before.
    first.Enable = false;
    call(MC_KQ_Phasing, first);
    // The shift is scaled before it is rounded: -0.0004 * 1000 = -0.4 gives 0, and -0.0006 * 1000
    // = -0.6 gives -1. Rounding first would make both 0.
    for (const auto& [shift, target] : {std::pair{-0.0004F, 0}, {-0.0006F, -1}}) {
        phasing.Execute = false;
        call(MC_Phasing, phasing, 1);
        phasing.PhaseShift = shift;
        phasing.Execute = true;
        call(MC_Phasing, phasing);
        EXPECT_EQ(last_list().back(), std::pair(0x8C0D, target));
    }
}

TEST_F(ShiftLists, AZoneAcrossTheEndOfThePeriodAndItsStarts)
{
    // The period of 3600 is what lets a zone run from 3500 to 100: its end is sent as 100 + 3600 =
    // 3700, so that it lies behind its start.
    motion_library::set_period_and_units(motion_library::object_of(&vax).modulo, 3600, 1);
    MC_KQ_OffsetZone_typ zone{.Axis = &axis,
                              .Shift = 5,
                              .Velocity = -100,
                              .Acceleration = 1000,
                              .ZoneStart = 3500,
                              .ZoneEnd = 100,
                              .MasterMaxVelocity = 2000,
                              .Mode = shift_mode::by_coupling_master,
                              .Enable = true};
    couple();
    const size_t first = manager.lists.size();
    call(MC_KQ_OffsetZone, zone);
    EXPECT_EQ(entries_of(manager.lists[first]),
              (Entries{{777, 0x8C07}, {0x8C07, 0}, {777, 0x8807}, {0x8C5F, 0x8807}, {581, 0x8C17}}));
    // clang-format off
    EXPECT_EQ(last_list(), (Entries{
        {0x8C3F, real(2000)}, {0x8C4F, real(1000)}, {0x8C47, real(100)}, {0x8C8F, real(3500)}, {0x8C97, real(3700)},
        {0x8C7F, 0}, {0x8C87, 3600}, {0x8807, 0}, {0x8C37, 412}, {0x8C07, 5}}));
    // clang-format on

    const auto start = [&] {
        zone.StartShift = false;
        call(MC_KQ_OffsetZone, zone, 1);
        zone.StartShift = true;
        call(MC_KQ_OffsetZone, zone);
        return last_list();
    };
    // Nothing but the shift has changed since the block was enabled, so a start sends one entry.
    EXPECT_EQ(start(), (Entries{{0x8807, 5}}));
    // One period added to -200 gives 3400, which is before the start at 3500. The running
    // generator is then switched off with mode 0 and the block reports an error.
    zone.ZoneEnd = -200; // nothing is left of the zone
    EXPECT_EQ(start(), (Entries{{0x8C07, 0}}));
    EXPECT_EQ(zone.ErrorID, error::input_parameter_invalid);
}

TEST_F(ShiftLists, AnOffsetAtTheSpeedOfAParameterNeedsOnlyItsGenerator)
{
    MC_KQ_OffsetVelocity_typ creep{
        .Axis = &axis, .Acceleration = 1000, .VelocityParID = parid::vax_speed, .Enable = true};
    couple();
    // The axes are already coupled here, so one list creates the generator, gives it its values
    // and starts it in mode 4. No variable is created, because the speed comes straight from
    // parameter 413.
    const size_t first = manager.lists.size();
    call(MC_KQ_OffsetVelocity, creep);
    // clang-format off
    EXPECT_EQ(entries_of(manager.lists[first]), (Entries{
        {777, 0x8C07}, {0x8C07, 0}, {0x8C6F, 413}, {0x8C37, 0}, {0x8C4F, real(1000)}, {0x8C47, real(50'000)},
        {581, 0x8C17}, {0x8C07, 4}}));
    // clang-format on
    EXPECT_EQ(manager.lists.size(), first + 2) << "and the cyclic reads";

    // A new acceleration is sent without an Update input or a new Enable, and the generator keeps
    // running in its mode.
    creep.Acceleration = 500;
    call(MC_KQ_OffsetVelocity, creep);
    EXPECT_EQ(last_list(), (Entries{{0x8C4F, real(500)}}));
}

TEST_F(ShiftLists, TheCutterComputesItsCutFromTheKnife)
{
    motion_library::set_period_and_units(object.modulo, 3600, 1);
    // Without a distance of the master the block takes it from the knife. The expected 31 agrees
    // with 2 * pi * 100 / 2 knives * 360 / 3600 = 31.4.
    cutter.SyncMasterDistance = 0;
    cutter.KnifeRadius = 100;
    cutter.KnifeCount = 2;
    call(MC_KQ_CrossCutterControl, cutter);
    EXPECT_EQ(manager.lists.back().value<int32_t>(519), 31);
    // A SyncSpeedPercent of 10 shortens the cut from 31 to 28, and the change is sent only with
    // Update.
    cutter.SyncSpeedPercent = 10;
    cutter.Update = true;
    call(MC_KQ_CrossCutterControl, cutter);
    EXPECT_EQ(manager.lists.back().value<int32_t>(519), 28);
}

TEST_F(ShiftLists, TheCuttersLengthSpoilsTheProgramOfAnotherBlockAheadOfItsOwn)
{
    constexpr uint16_t other_block = 27;
    motion_library::set_period_and_units(object.modulo, 3600, 1);
    // Marks the axis as holding a program of another block, whose parameters the cutter is about
    // to overwrite.
    object.autParFbId = other_block;
    // Looks for the product length of 2000 in the cyclic write slots. It gets there before the
    // cutter's own program is complete, and the test needs to stop at just that moment.
    const auto length_is_written = [&] {
        return std::ranges::any_of(object.mcMod->cyclic.writeSlot, [](const auto& slot) {
            int32_t length = 0;
            std::memcpy(&length, slot.value, sizeof(length));
            return length == 2000;
        });
    };
    ASSERT_TRUE(call_until(MC_KQ_CrossCutterControl, cutter, length_is_written, 60));
    cutter.Enable = false;
    call(MC_KQ_CrossCutterControl, cutter);
    // The length is already overwritten, so the mark must no longer name block 27, or that block
    // would take its program for intact. The cutter has not finished one of its own either.
    EXPECT_EQ(object.autParFbId, motion_library::unfinished_writer);
}

TEST_F(ShiftLists, TheCutterSendsItsNetworkOnceAndNoUpdateWithoutAChange)
{
    motion_library::set_period_and_units(object.modulo, 3600, 1);
    const size_t first = manager.lists.size();
    call(MC_KQ_CrossCutterControl, cutter);
    ASSERT_TRUE(cutter.Active) << cutter.ErrorID;
    EXPECT_EQ(manager.lists[first].entries.size(), 85U);

    // Counts the lists after the start. An Update with unchanged inputs must report DataUpdated
    // and leave this number as it is.
    const size_t lists = manager.lists.size();
    cutter.Update = true;
    call(MC_KQ_CrossCutterControl, cutter);
    EXPECT_TRUE(cutter.DataUpdated);
    end_movement();
    cutter.Update = cutter.Enable = false; // a knife that never started gets no halt
    call(MC_KQ_CrossCutterControl, cutter);
    EXPECT_EQ(manager.lists.size(), lists);

    // The network of the first list still exists in the drive, so enabling the block again sends
    // one list instead of all 85 entries.
    cutter.Enable = true;
    call(MC_KQ_CrossCutterControl, cutter);
    EXPECT_TRUE(cutter.Active);
    EXPECT_EQ(manager.lists.size(), lists + 1) << "only the program";
}

} // namespace
