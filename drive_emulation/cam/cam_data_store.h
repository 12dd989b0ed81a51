#pragma once
// The cams that have been downloaded to an axis, by their index. A download never changes a cam that is being
// run: the old one stays in a slot of its index for as long as an automat or a block CURVE holds it.

#include <cstdint>
#include <span>

#include "cam/cam_polynomials.h"
#include "parameters/parameter_table.h"
#include "state/cam_automat.h"

namespace drive_emulation
{

void init_camaut_download(pxc_axis& axis);

/// Returns the cam of `new_index` (1 to 20, or one_mod_index) for a block CURVE, which holds it from now on in
/// place of its old one. Returns null and writes the response error when there is none.
const CamProfileData* get_curve_fb_data_ptr(pxc_axis& axis, uint32_t old_index,
                                            const CamProfileData* old_data, uint32_t new_index);
/// A block CURVE gives its cam back. Any index is allowed; a built-in cam is not counted.
void release_curve_fb_data(pxc_axis& axis, uint32_t index, const CamProfileData* data);

std::span<const parameter_binding> cam_data_parameters();

} // namespace drive_emulation
