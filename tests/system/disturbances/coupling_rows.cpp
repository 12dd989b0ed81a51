// The gear and the dwell couplings under disturbances.

#include "disturbances.h"

#include "cam_dwell.h"
#include "gears.h"

#include "parameter_ids.h"

namespace disturbances::coupling_rows
{

/// The simulated drive has no automat of its own.
void show_second_state(Machine& machine)
{
    if (machine.drive != nullptr)
        machine.drive->set(parid::automat_actual_state, uint8_t{2});
}

constexpr MC_GearIn_typ gear = {.RatioNumerator = 3, .RatioDenominator = 2, .MasterMaxVelocity = 5000};

TEST(Disturbed, MC_GearIn)
{
    disturb<MC_GearIn_typ>({.inputs = gear,
                            .fresh_drive = true,
                            .set_up = show_second_state,
                            .change_input = change_master_parameter<MC_GearIn_typ>});
}

TEST(Disturbed, MC_GearInWithItsMasterOnAnotherDrive)
{
    disturb<MC_GearIn_typ>(
        {.inputs = gear, .master = MasterAxis::on_other_drive, .set_up = show_second_state});
}

/// The gear that the block ends is left to itself, so it goes on after an error.
TEST(Disturbed, MC_GearOut)
{
    const auto couple = [](Machine& machine, MC_GearOut_typ&) {
        MC_GearIn_typ block = gear;
        block.Master = &machine.master;
        block.Slave = &machine.axis;
        block.Execute = true;
        for (int call = 0; call < 1000 && !block.InGear && !block.Error; ++call)
            machine.plc.in_cycle(2, [&] { machine.plc.call(block); });
        EXPECT_TRUE(block.InGear) << "error " << block.ErrorID;
    };
    disturb<MC_GearOut_typ>(
        {.after_error = AfterError::goes_on, .set_up = show_second_state, .prepare = couple});
}

/// The start request is served at once. An update follows, so that its list is disturbed too.
template <class Block>
void disturb_dwell(Block inputs, MasterAxis master)
{
    inputs.LeadInMasterDistance = inputs.LeadOutMasterDistance = 100;
    inputs.LeadInSlaveDistance = inputs.LeadOutSlaveDistance = 50;
    inputs.MaxMasterSpeed = 1000;
    inputs.StartCoupling = true;
    const auto update = [](Block& block, int call) {
        block.UpdateParameters = call != 0 && (block.UpdateParameters || block.Active);
        block.DwellMasterDistance = block.UpdateParameters ? 20 : 10;
    };
    disturb<Block>({.inputs = inputs,
                    .master = master,
                    .fresh_drive = master == MasterAxis::virtual_of_same_drive,
                    .each_call = update,
                    .change_input = change_master_parameter<Block>});
}

TEST(Disturbed, MC_KQ_CamDwell)
{
    disturb_dwell(
        MC_KQ_CamDwell_typ{.MasterFactor = 1000, .SlaveFactor = 1000, .CamTableID = cam_table_id::line},
        MasterAxis::virtual_of_same_drive);
}

TEST(Disturbed, MC_KQ_AutoCamDwell)
{
    disturb_dwell(MC_KQ_AutoCamDwell_typ{.CamMasterDistance = 1000, .CamSlaveDistance = 1000},
                  MasterAxis::on_other_drive);
}

} // namespace disturbances::coupling_rows
