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

/// It ends a function that runs with the controller on.
TEST(Disturbed, MC_KQ_SetupController)
{
    constexpr SetupControllerParameters function = {.Mode = first_mode_with_controller_on};
    const auto run_until_stopped = [](Machine& machine) {
        using namespace platform::powerlink;
        machine.drive->set(parid::identification_quality, 90.0F);
        machine.drive->script(
            parid::identification_command, [&drive = *machine.drive](const Request& request, Answer&) {
                drive.set<uint32_t>(parid::identification_state_bits, request.value<uint16_t>() == ncSTART);
                return false;
            });
    };
    const auto start = [function](Machine& machine, MC_KQ_SetupController_typ&) {
        machine.plc.cycles(150); // the manager asks every 100 ms whether a function has ended
        if (machine.axis.setup.active == 0)
            machine.execute(MC_KQ_SetupController_typ{
                .Axis = &machine.axis, .Command = setup_command::start, .Parameters = function});
    };
    disturb<MC_KQ_SetupController_typ>(
        {.inputs = {.Command = setup_command::stop_controller_function, .Parameters = function},
         .drives = Drives::simulated,
         .after_error = AfterError::goes_on,
         .set_up = run_until_stopped,
         .prepare = start});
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
