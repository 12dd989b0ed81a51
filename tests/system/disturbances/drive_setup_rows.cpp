// Set-up functions, simulation and forced inputs under disturbances.

#include "disturbances.h"

#include "drive_setup.h"
#include "drive_state.h"

#include "parameter_ids.h"

namespace disturbances::drive_setup_rows
{

/// The six set-up blocks share all their states. The drive's function has ended when the manager first asks.
TEST(Disturbed, MC_KQ_SetupInductionMotor)
{
    disturb<MC_KQ_SetupInductionMotor_typ>(
        {.inputs = {.Command = setup_command::start, .Parameters = {.Mode = 1}},
         .drives = Drives::simulated,
         .switched_off = true,
         .set_up = [](Machine& machine) { machine.drive->set(parid::identification_quality, 90.0F); }});
}

TEST(Disturbed, MC_KQ_ConfigPowerStageCheck)
{
    disturb<MC_KQ_ConfigPowerStageCheck_typ>({.drives = Drives::simulated, .switched_off = true});
}

TEST(Disturbed, MC_KQ_SetHardwareInputs)
{
    disturb<MC_KQ_SetHardwareInputs_typ>({.after_error = AfterError::goes_on});
}

TEST(Disturbed, MC_KQ_Simulation)
{
    disturb<MC_KQ_Simulation_typ>({.inputs = {.Mode = simulation_mode::write_model},
                                   .drives = Drives::simulated,
                                   .switched_off = true});
}

} // namespace disturbances::drive_setup_rows
