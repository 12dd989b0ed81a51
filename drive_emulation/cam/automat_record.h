#pragma once
// The first values of a cam automat, and its parameters.

#include <cstdint>
#include <span>

#include "cam/cam_data_store.h"
#include "cam/running_curve.h"
#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_sources.h"
#include "state/cam_automat.h"

namespace drive_emulation
{

/// Gives all parameters their first values.
void init_camaut_first(pxc_axis& axis, camaut_rec& automat, const spf_rec& owner,
                       void (*abort)(pxc_axis&, abort_reason));
/// Stops the automat and forgets its program, as a drive does that starts anew.
void reset_automat(pxc_axis& axis, camaut_rec& automat);
/// These reset what all states share, and one state.
void init_glob_para(pxc_axis& axis, camaut_rec& automat);
void init_state_para(camaut_rec& automat, uint32_t index);
/// The states take over speed and acceleration of their axis as the limits of their compensations.
void init_camaut_axlim(camaut_rec& automat);
/// Stores a speed or an acceleration of the axis or its virtual axis; an automat that is limited by it follows.
void store_limit(pxc_axis& axis, const parid_frame* frame);

std::span<const parameter_binding> cam_automat_parameters();

} // namespace drive_emulation
