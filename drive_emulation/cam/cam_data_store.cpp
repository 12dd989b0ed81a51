#include "cam/cam_data_store.h"

#include <algorithm>
#include <utility>

#include "cam/cam_checks.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "parameters/block_transfer.h"
#include "state/axis_state.h"
#include "state/module_heap.h"

namespace drive_emulation
{

namespace
{

constexpr uint32_t shortest_block = 48; // bytes
constexpr uint32_t longest_block = 4624;

cam_data_slot* slot_of(cam_data_store& cams, uint32_t index, const CamProfileData* data)
{
    if (index <= last_cam_index)
        for (cam_data_slot& slot : cams.cam_slot[index])
            if (slot.data == data)
                return &slot;
    return nullptr;
}

bool is_held(const pxc_axis& axis, uint32_t index, const cam_data_slot& slot)
{
    if (slot.data == nullptr)
        return false;
    return slot.use_count > 0 ||
           (index <= last_automat_cam_index &&
            (axis.generator.cam.cams[index] == slot.data || axis.virtual_axis.cam.cams[index] == slot.data));
}

/// The completed block becomes the newest cam of the current index; its buffer is taken over.
void download_poly_data(pxc_axis& axis)
{
    cam_data_store& cams = axis.cams;
    const uint32_t index = cams.cam_updown_index;
    const uint32_t length = std::exchange(cams.cam_pending_len, 0);
    auto* cam = reinterpret_cast<CamProfileData*>(axis.transfer.download_buffer);
    if (check_cam_format(*cam, length, index <= last_automat_cam_index))
        return;
    cam_data_slot* slot = std::ranges::find_if_not(cams.cam_slot[index], [&](const cam_data_slot& candidate) {
        return is_held(axis, index, candidate);
    });
    if (slot == std::end(cams.cam_slot[index]))
        return write_error_resp(error::cam_data_in_use);

    if (slot->data == cams.uploaded)
        end_upload_of(axis, parid::cam_data);
    drx_free(slot->data);
    *slot = {cam, 0};
    axis.transfer.download_buffer = nullptr;
    cams.cam_data_tab[index] = cam;
    cams.cam_data_len[index] = length;
    axis.generator.cam.cams_changed = axis.virtual_axis.cam.cams_changed = true;
}

/// A download calls twice: with index (0 keeps the current one) and length, and when its block has arrived. A
/// function block can call at any time between.
void take_download_step(pxc_axis& axis, uint16_t par_id, uint32_t index, uint32_t length)
{
    const block_transfer& transfer = axis.transfer;
    if (transfer.download_par_id != 0) {
        if (transfer.download_par_id == par_id && transfer.download_length == 0)
            download_poly_data(axis);
        return;
    }
    if (check_range_ui4(index, 0, last_cam_index))
        return;
    if (length < shortest_block || length > longest_block)
        return write_error_resp_ui4(error::cam_data_format_error, cam_fault::block_length);
    axis.cams.cam_pending_len = length;
    if (index != 0)
        axis.cams.cam_updown_index = index;
}

void aut_rdwr_poly_data(pxc_axis& axis, const parid_frame* frame)
{
    if (frame != nullptr)
        return take_download_step(axis, frame->par_id, 0, frame->u4());
    cam_data_store& cams = axis.cams;
    cams.uploaded = cams.cam_data_tab[cams.cam_updown_index];
    if (cams.uploaded == nullptr)
        write_error_resp(error::upload_data_missing);
    else
        init_upload_parid(axis, nullptr, cams.cam_data_len[cams.cam_updown_index], cams.uploaded);
}

void aut_wr_index_data(pxc_axis& axis, const parid_frame* frame)
{
    take_download_step(axis, frame->par_id, frame->u4(0), frame->u4(1));
}

void aut_wr_data_index(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_range_ui4(frame->u4(), 1, last_cam_index))
        store(axis, frame);
}

void aut_wr_poly_check(pxc_axis& axis, const parid_frame* frame)
{
    const CamProfileData* cam = axis.cams.cam_data_tab[axis.cams.cam_updown_index];
    if (cam == nullptr)
        write_error_resp(error::cam_data_not_available);
    else if (!check_range_ui4(frame->u4(), 1, cam->polynomial_count))
        check_polynomial(*cam, frame->u4(), axis.generator.cam.inactive.max_master_speed,
                         axis.generator.profile.limits);
}

} // namespace

void init_camaut_download(pxc_axis& axis) { axis.cams.cam_updown_index = 1; }

const CamProfileData* get_curve_fb_data_ptr(pxc_axis& axis, uint32_t old_index,
                                            const CamProfileData* old_data, uint32_t new_index)
{
    const CamProfileData* cam = &one_mod;
    if (new_index != one_mod_index) {
        if (check_range_ui4(new_index, 1, last_cam_index))
            return nullptr;
        cam = axis.cams.cam_data_tab[new_index];
        if (cam == nullptr) {
            write_error_resp(error::cam_data_not_available);
            return nullptr;
        }
        slot_of(axis.cams, new_index, cam)->use_count++;
    }
    release_curve_fb_data(axis, old_index, old_data);
    return cam;
}

void release_curve_fb_data(pxc_axis& axis, uint32_t index, const CamProfileData* data)
{
    cam_data_slot* slot = slot_of(axis.cams, index, data);
    if (slot != nullptr && slot->use_count > 0)
        slot->use_count--;
}

std::span<const parameter_binding> cam_data_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::cam_data, no_variable, aut_rdwr_poly_data},
        {parid::automat_cam_data_index, AXIS(cams.cam_updown_index), aut_wr_data_index},
        {parid::cam_data_with_index, no_variable, aut_wr_index_data},
        {parid::automat_check_cam_polynomial_data, no_variable, aut_wr_poly_check},
    };
    return rows;
}

} // namespace drive_emulation
