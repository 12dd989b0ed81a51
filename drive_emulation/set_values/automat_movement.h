#pragma once
// The movement in which an axis, or its virtual axis, follows its cam automat: directly, or, in the software-end
// modes that stay at an end, through the profile and within its limits.
//
// Another command or a stop takes an axis off its automat, which runs on unseen so that a restart can come back to
// it. The automat of a virtual axis ends with its movement.

#include <span>

#include "cam/automat_record.h"

namespace drive_emulation
{

/// The automats call these when they have reached their end or cannot go on.
void sgen_cam_abortfct(pxc_axis& axis, abort_reason reason);
void vax1_cam_abortfct(pxc_axis& axis, abort_reason reason);

/// Takes the parameter set that is chosen for the automat over into the running movement.
void set_move_para_cam_sgen(pxc_axis& axis);

std::span<const parameter_binding> automat_command_parameters();

} // namespace drive_emulation
