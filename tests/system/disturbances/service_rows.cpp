// Error readers and the blocks for axis parameters under disturbances.

#include "disturbances.h"

#include "axis_errors.h"
#include "axis_parameters.h"

namespace disturbances::service_rows
{

// Runs the error readers and the blocks for axis parameters through disturb, which gets one row
// per block with its inputs and with what becomes of the axis after an error. The rows agree that
// the axis goes on. Where a block needs something to work on, the row brings a function for it:
// the readers enter an axis error first, and the load block has its data object saved first.
TEST(Disturbed, ErrorReaders)
{
    // Both readers write into this buffer, so it has to live until the second disturb has
    // returned.
    char text[400];
    // The call has a length of one byte and no address, which puts an error on the axis for the
    // tested reader to find.
    const auto enter_error = [](Machine& machine, auto&) {
        MC_ReadAxisError_typ wrong{.Axis = &machine.axis, .DataLength = 1, .Enable = true};
        machine.plc.in_cycle(2, [&] { machine.plc.call(wrong); });
    };
    // They outlive their drive, so only the emulated one.
    disturb<MC_ReadAxisError_typ>({.inputs = {nullptr, text, sizeof(text), BUILT_IN_ERROR_TEXTS},
                                   .drives = Drives::emulated,
                                   .after_error = AfterError::goes_on,
                                   .prepare = enter_error});
    disturb<MC_KQ_ReadAxisError_typ>(
        {.inputs = {.Mode = error_reading::with_text,
                    .Configuration = {.Columns = 80, .DataLength = sizeof(text), .DataAddress = text}},
         .drives = Drives::emulated,
         .after_error = AfterError::goes_on,
         .prepare = enter_error});
}

TEST(Disturbed, MC_KQ_CommandError)
{
    disturb<MC_KQ_CommandError_typ>(
        {.inputs = {.Command = error_command::warning}, .after_error = AfterError::goes_on});
}

TEST(Disturbed, AxisParameters)
{
    constexpr auto goes_on = AfterError::goes_on; // none of them commands the axis
    disturb<MC_KQ_InitAxisPar_typ>({.switched_off = true, .after_error = goes_on});
    disturb<MC_KQ_InitAxisSubjectPar_typ>(
        {.inputs = {.Subject = axis_subject::basis_move}, .after_error = goes_on});
    disturb<MC_KQ_SaveAxisPar_typ>({.inputs = {.DataObjectName = "saved"}, .after_error = goes_on});
    // The load finds only what was saved under the same name, so set_up runs the save block on
    // this machine's own axis.
    disturb<MC_KQ_LoadAxisPar_typ>(
        {.inputs = {.DataObjectName = "saved"}, .after_error = goes_on, .set_up = [](Machine& machine) {
             machine.execute(MC_KQ_SaveAxisPar_typ{&machine.axis, "saved"});
         }});
}

TEST(Disturbed, PlcopenParameters)
{
    constexpr auto goes_on = AfterError::goes_on;
    // The first place is that of the axis. It stays null because the row is written before there
    // is a machine.
    disturb<MC_WriteParameter_typ>(
        {.inputs = {nullptr, plcopen_parameter::max_velocity_appl, 90'000}, .after_error = goes_on});
    disturb<MC_ReadParameter_typ>({.inputs = {nullptr, plcopen_parameter::max_acceleration_torque},
                                   .drives = Drives::simulated,
                                   .after_error = goes_on});
}

} // namespace disturbances::service_rows
