#pragma once
// The quickstop input: one of the digital inputs stops the axis, and the drive is not ready while it is active.

#include "parameters/parameter_table.h"

namespace drive_emulation
{

void init_quickstop_input(pxc_axis& axis);
void pmod_wr_dig_in_quickstop_enable(pxc_axis& axis, const parid_frame* frame);

} // namespace drive_emulation
