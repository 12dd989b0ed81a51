#pragma once
// Encoder 2 has a home position of its own: set at once, at its next reference pulse or from an absolute encoder.

#include "parameters/parameter_message.h"

namespace drive_emulation
{

void lreg_wr_encod2_cmd_homing(pxc_axis& axis, const parid_frame* frame);

} // namespace drive_emulation
