#pragma once
// The cams that have been downloaded to an axis, by their index. A download never changes a cam that is being
// run: the old one stays in a slot of its index for as long as an automat or a block CURVE holds it.

#include <cstdint>
#include <span>

#include "cam/cam_polynomials.h"
#include "parameters/parameter_table.h"

namespace drive_emulation
{

inline constexpr uint32_t last_cam_index = 20;
/// The cams behind this one are only for the block CURVE.
inline constexpr uint32_t last_automat_cam_index = 14;

struct cam_data_slot
{
    CamProfileData* data; ///< from the module's heap, null = empty
    int32_t use_count;    ///< so many blocks CURVE hold the cam
};

/// The cams of one axis. Index 0 of the tables is not used.
struct cam_data_store
{
    uint32_t cam_updown_index; ///< the cam that uploads, downloads and the check of a polynomial mean
    uint32_t cam_pending_len;  ///< bytes that the running download has announced
    const CamProfileData* cam_data_tab[last_cam_index + 1]; ///< the newest cam, null = none
    uint32_t cam_data_len[last_cam_index + 1];
    cam_data_slot cam_slot[last_cam_index + 1][3];
    const CamProfileData* uploaded; ///< by the last upload, which may still run
};

void init_camaut_download(pxc_axis& axis);

/// Returns the cam of `new_index` (1 to 20, or one_mod_index) for a block CURVE, which holds it from now on in
/// place of its old one. Returns null and writes the response error when there is none.
const CamProfileData* get_curve_fb_data_ptr(pxc_axis& axis, uint32_t old_index,
                                            const CamProfileData* old_data, uint32_t new_index);
/// A block CURVE gives its cam back. Any index is allowed; a built-in cam is not counted.
void release_curve_fb_data(pxc_axis& axis, uint32_t index, const CamProfileData* data);

std::span<const parameter_binding> cam_data_parameters();

} // namespace drive_emulation
