// Digital inputs and outputs, cam switches and the power meter under disturbances. None of them commands the axis.

#include "disturbances.h"

#include "cam_switches.h"
#include "digital_io.h"
#include "power_meter.h"

namespace disturbances::digital_io_rows
{

// Puts the blocks for digital pins, cam switches and the power meter through the common trials.
// This helper overrides two conditions of a row: it runs on the simulated drive alone, and the
// axis need not stand after an error. It also names the block in each failure, since one test may
// hold several.
template <class Block>
void disturb_on_bus(Row<Block> row)
{
    SCOPED_TRACE(Block::exported_name);
    row.drives = Drives::simulated;
    row.after_error = AfterError::goes_on;
    disturb(row);
}

TEST(Disturbed, DigitalPins)
{
    disturb_on_bus<MC_ReadDigitalInput_typ>({.inputs = {.Slot = 2, .InputNumber = 1}, .fresh_drive = true});
    disturb_on_bus<MC_ReadDigitalOutput_typ>({.inputs = {.Slot = 2, .OutputNumber = 1}});
    disturb_on_bus<MC_WriteDigitalOutput_typ>({.inputs = {.Slot = 2, .OutputNumber = 1}});
}

TEST(Disturbed, MC_KQ_PowerMeter)
{
    // Trigger is set from the start, so the write for it can be disturbed too.
    disturb_on_bus<MC_KQ_PowerMeter_typ>({.inputs = {.Mode = 1, .IntervalTime = 1000, .Trigger = true}});
}

TEST(Disturbed, MC_DigitalCamSwitch)
{
    disturb_on_bus<MC_DigitalCamSwitch_typ>(
        {.inputs = {.Switches = {.LastOnPosition = {20}}, .Outputs = {.Slot = 2, .OutputNumber = 1}},
         .master = MasterAxis::on_other_drive,
         .prepare =
             [](Machine& machine, auto& block) {
                 // These replace the axis that the trial has set just before: the switch follows
                 // the master, and its output is on the drive of the axis under test.
                 block.Axis = &machine.master;
                 block.Outputs.Axis = &machine.axis;
             },
         .outlives_program = true});
}

TEST(Disturbed, MC_KQ_DigitalCamSwitch)
{
    // This row does not go through disturb_on_bus, so it keeps the default choice of drives.
    disturb<MC_KQ_DigitalCamSwitch_typ>(
        {.master = MasterAxis::on_other_drive,
         .after_error = AfterError::goes_on,
         .prepare =
             [](Machine& machine, auto& block) {
                 block.Axis = &machine.master;
                 block.OutputAxis = &machine.axis;
                 block.Tracks[0].LastOnPosition[0] = 20;
             },
         .change_input = [](auto& block, bool changed) { block.MasterParID = changed ? 412 : 0; },
         .outlives_program = true});
}

} // namespace disturbances::digital_io_rows
