// MC_GearInPos, MC_KQ_GearIn and the standard cam coupling under disturbances.

#include "disturbances.h"

#include "cam_in_out.h"
#include "gears.h"

#include "parameter_ids.h"

namespace disturbances::gear_and_cam_rows
{

/// The simulated drive has no automat of its own.
void show_line_in_second_state(Machine& machine)
{
    // Rows that run on both drives share this function, and on the emulated drive there is nothing
    // to set.
    if (machine.drive == nullptr)
        return;
    machine.drive->set(parid::automat_actual_state, uint8_t{2});
    machine.drive->set(parid::automat_actual_state_cam_index, uint16_t{0xFFFF});
}

constexpr MC_GearInPos_typ at_position = {.RatioNumerator = 1,
                                          .RatioDenominator = 2,
                                          .MasterStartDistance = 100,
                                          .Velocity = 5000,
                                          .Acceleration = 50'000,
                                          .MasterMaxVelocity = 1000};

/// Lays the start point so far ahead of the master.
auto start_ahead(int lead)
{
    // Positions are read anew before each trial because the master runs on between trials; a fixed
    // start point would soon lie behind it.
    return [lead](Machine& machine, MC_GearInPos_typ& block) {
        // The 100 is the `MasterStartDistance` of `at_position` and has to follow it. With the
        // master at 1000 and a lead of 100, the sync position is 1200 and the start point 1100,
        // which the master reaches after 0.1 s at 1000 units/s.
        block.MasterSyncPosition = static_cast<float>(machine.master.status.position + lead + 100);
        // While the master covers its 100 units, the ratio rises from 0 to 1/2. With an even rise
        // the mean is 1/4, which gives the slave 25 units.
        block.SlaveSyncPosition = static_cast<float>(machine.axis.status.position + 25);
    };
}

TEST(Disturbed, MC_GearInPos)
{
    disturb<MC_GearInPos_typ>({.inputs = at_position,
                               .fresh_drive = true,
                               .set_up = show_line_in_second_state,
                               .prepare = start_ahead(100),
                               .change_input = change_master_parameter<MC_GearInPos_typ>});
}

TEST(Disturbed, MC_GearInPosWithAParameterOfAnotherDrive)
{
    MC_GearInPos_typ inputs = at_position;
    inputs.MasterParID = parid::vax_position;
    // No `prepare` moves this point along with the master. At 1000 units/s the master needs
    // 100'000 s for 1e8 units, so the start point stays far ahead.
    inputs.MasterSyncPosition = 1e8F;
    // There is no `change_input` here: the parameter is `vax_position` already, so
    // `change_master_parameter` would change nothing.
    disturb<MC_GearInPos_typ>(
        {.inputs = inputs, .master = MasterAxis::on_other_drive, .set_up = show_line_in_second_state});
}

/// An update follows the start, so that its list is disturbed too.
void disturb_extended_gear(uint8_t options, MasterAxis master)
{
    const auto update = [](MC_KQ_GearIn_typ& block, int call) {
        // Call 0 drops the request of the trial before; later the first call that finds the block
        // `Active` sets it, and it stays set to the end of the trial.
        block.Update = call != 0 && (block.Update || block.Active);
        // The ratio goes from 3:2 at the start to 1:2 with the update, so the update has something
        // to change.
        block.RatioNumerator = block.Update ? 1 : 3;
    };
    // A row with any option runs on the emulated drive alone. `set_up` then finds no simulated
    // drive and does nothing, and `fresh_drive` has no effect either, as it concerns only the
    // simulated one.
    disturb<MC_KQ_GearIn_typ>({.inputs = {.RatioDenominator = 2, .Options = options},
                               .drives = options == 0 ? Drives::both : Drives::emulated,
                               .master = master,
                               .fresh_drive = master == MasterAxis::virtual_of_same_drive,
                               .set_up = show_line_in_second_state,
                               .each_call = update,
                               .change_input = change_master_parameter<MC_KQ_GearIn_typ>});
}

TEST(Disturbed, MC_KQ_GearIn) { disturb_extended_gear(0, MasterAxis::on_other_drive); }

TEST(Disturbed, MC_KQ_GearInThatEndsByARamp)
{
    disturb_extended_gear(gear_option::end_by_ramp, MasterAxis::virtual_of_same_drive);
}

// Being constant, it is copied by the rows that need another parameter or start mode;
// `MasterParID` stays 0 here, the value to which `change_master_parameter` returns.
constexpr MC_CamIn_typ line = {.SlaveOffset = 10,
                               .MasterScaling = 1000,
                               .SlaveScaling = 500,
                               .StartMode = cam_in_start::relative,
                               .CamTableID = cam_in_table::line_periodic};

TEST(Disturbed, MC_CamIn)
{
    disturb<MC_CamIn_typ>({.inputs = line,
                           .fresh_drive = true,
                           .set_up = show_line_in_second_state,
                           .change_input = change_master_parameter<MC_CamIn_typ>});
}

TEST(Disturbed, MC_CamInWithAParameterOfAnotherDrive)
{
    MC_CamIn_typ inputs = line;
    inputs.MasterParID = parid::vax_position;
    disturb<MC_CamIn_typ>(
        {.inputs = inputs, .master = MasterAxis::on_other_drive, .set_up = show_line_in_second_state});
}

/// The cam that the block ends is left to itself, so it goes on after an error.
TEST(Disturbed, MC_CamOut)
{
    // Each trial needs a running cam to end, so it is coupled anew every time. The `MC_CamIn`
    // instance is local and is not called again after this function, while the coupling remains.
    const auto couple = [](Machine& machine, MC_CamOut_typ&) {
        MC_CamIn_typ block = line;
        block.Master = &machine.master;
        block.Slave = &machine.axis;
        block.StartMode = cam_in_start::within_cam;
        block.Execute = true;
        // The wait is for `InSync`, not for `Done` as in `Machine::execute`. An error or 1000
        // calls end it too, and the expectation below then reports the failure without stopping
        // the trial.
        for (int call = 0; call < 1000 && !block.InSync && !block.Error; ++call)
            machine.plc.in_cycle(2, [&] { machine.plc.call(block); });
        EXPECT_TRUE(block.InSync) << "error " << block.ErrorID;
    };
    disturb<MC_CamOut_typ>(
        {.after_error = AfterError::goes_on, .set_up = show_line_in_second_state, .prepare = couple});
}

} // namespace disturbances::gear_and_cam_rows
