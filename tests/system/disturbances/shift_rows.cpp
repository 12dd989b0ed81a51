// The shifts and the cross cutter under disturbances.

#include "disturbances.h"

#include "cross_cutter.h"
#include "gears.h"
#include "shifts.h"

#include "parameter_ids.h"

namespace disturbances::shift_rows
{

/// The gear is left to itself, so the axis goes on after an error of a shift.
template <class Block>
void disturb_shift(Row<Block> row)
{
    row.after_error = AfterError::goes_on;
    // Only a machine with a simulated drive has a drive object. On the others there is nothing to
    // set, and the pointer must not be used.
    row.set_up = [](Machine& machine) {
        if (machine.drive == nullptr)
            return;
        machine.drive->set(parid::automat_actual_state, uint8_t{2});
        // Decided at compile time, so the additional parameter is set for MC_Phasing alone and the
        // other shifts keep the drive's own value.
        if constexpr (std::is_same_v<Block, MC_Phasing_typ>) { // it would wait for ever
            constexpr uint16_t generator_status = 0x8C2F;
            machine.drive->set(generator_status, uint8_t{1});
        }
    };
    // A shift needs a coupled axis, so a gear of 1:1 to the master is engaged first. The gear
    // block is local and gets no call after this function, yet the coupling has to last for the
    // shift.
    row.prepare = [](Machine& machine, Block&) {
        MC_GearIn_typ gear = {.Master = &machine.master,
                              .Slave = &machine.axis,
                              .RatioNumerator = 1,
                              .RatioDenominator = 1,
                              .MasterMaxVelocity = 5000,
                              .Execute = true};
        // Ends at the first of three events: the gear is in, it reports an error, or 1000 calls
        // are used up. The check behind the loop tells the last two from success.
        for (int call = 0; call < 1000 && !gear.InGear && !gear.Error; ++call)
            machine.plc.in_cycle(2, [&] { machine.plc.call(gear); });
        EXPECT_TRUE(gear.InGear) << "error " << gear.ErrorID;
    };
    disturb(row);
}

template <class Block>
void start_shift(Block& block, int call)
{
    // The input is off in calls 0 to 2 and on from call 3, so the block sees a rising edge after
    // it has been called without one.
    block.StartShift = call > 2;
}

template <class Block>
void change_kind(Block& block, bool changed)
{
    // The unchanged kind has to be the absolute one here, because this function also sets the
    // input back when changed is false.
    block.ShiftKind = changed ? shift_kind::additive : shift_kind::absolute;
}

TEST(Disturbed, OffsetAndPhase)
{
    using Offset = MC_KQ_Offset_typ;
    using Phase = MC_KQ_Phasing_typ;
    // Offset and phase get the same numbers and the same helpers, so a difference in their results
    // comes from the blocks and not from the row.
    disturb_shift<Offset>(
        {.inputs = {.Shift = 10, .Velocity = 1000, .Acceleration = 50'000, .Mode = shift_mode::in_time},
         .each_call = start_shift<Offset>,
         .change_input = change_kind<Offset>});
    disturb_shift<Phase>(
        {.inputs = {.Shift = 10, .Velocity = 1000, .Acceleration = 50'000, .Mode = shift_mode::in_time},
         .each_call = start_shift<Phase>,
         .change_input = change_kind<Phase>});
}

TEST(Disturbed, MC_KQ_OffsetZone)
{
    using Zone = MC_KQ_OffsetZone_typ;
    disturb_shift<Zone>(
        {.inputs =
             {.Shift = 10, .Velocity = 1000, .Acceleration = 50'000, .ZoneEnd = 50, .MasterInterval = 100},
         .each_call = start_shift<Zone>,
         .change_input = change_kind<Zone>});
}

TEST(Disturbed, MC_KQ_OffsetVelocity)
{
    using Creep = MC_KQ_OffsetVelocity_typ;
    // This block has no ShiftKind in its row, so the source of its velocity is what changes:
    // parameter number 0, or that of the axis speed.
    const auto change_source = [](Creep& block, bool changed) {
        block.VelocityParID = changed ? parid::vax_speed : 0;
    };
    disturb_shift<Creep>(
        {.inputs = {.Velocity = 100, .Acceleration = 50'000}, .change_input = change_source});
}

TEST(Disturbed, MC_Phasing)
{
    // Has no each_call and no change_input, unlike the other shifts above.
    disturb_shift<MC_Phasing_typ>(
        {.inputs = {.PhaseShift = 10, .Velocity = 1000, .Acceleration = 50'000}, .fresh_drive = true});
}

TEST(Disturbed, MC_KQ_CrossCutterControl)
{
    using Cutter = MC_KQ_CrossCutterControl_typ;
    const auto update = [](Cutter& block, int call) { // so that its list is disturbed too
        // Call 0 clears Update for a new run. Later it follows Active and then holds itself: if
        // Active first comes before call 5, Update is on from call 5 and stays on even when Active
        // goes.
        block.Update = call != 0 && (block.Update || block.Active);
        // The length changes together with Update, from 2000 to 1500, so the update has a new
        // value to bring to the drive.
        block.ProductLength = block.Update ? 1500 : 2000;
    };
    disturb<Cutter>({.inputs = {.SyncMasterDistance = 400,
                                .SyncSlaveDistance = 360,
                                .ProductLength = 2000,
                                .MasterMaxVelocity = 1000,
                                .Signal = true},
                     .axis = {.attributes = R"(PLCopen_ModPos="3600,1")"},
                     .each_call = update,
                     .change_input = change_master_parameter<Cutter>});
}

} // namespace disturbances::shift_rows
