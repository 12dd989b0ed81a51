// Error readers and the blocks for axis parameters under disturbances.

#include "disturbances.h"

#include "axis_errors.h"

namespace disturbances::service_rows
{

TEST(Disturbed, ErrorReaders)
{
    char text[400];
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

} // namespace disturbances::service_rows
