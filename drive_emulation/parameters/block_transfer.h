#pragma once
// Data blocks that are longer than one request: announced with their length, then moved segment by segment
// (parameters 1060 to 1062 and 1070 to 1072). One upload and one download at a time for each axis.

#include <cstdint>

#include "parameters/parameter_message.h"
#include "state/parameters.h"

namespace drive_emulation
{

struct parid_entry;

/// Bytes of a block in one request of the cyclic channel and of the mailbox.
inline constexpr uint32_t cyclic_segment = 6;
inline constexpr uint32_t mailbox_segment = 252;

/// Begins the upload of a block, for its owner when it is read. The block is one piece, or pieces that `read` delivers.
void init_upload_parid(pxc_axis& axis, upload_read_function read, uint32_t length, const void* data);
/// Ends an open upload of this parameter, whose data are about to be freed.
void end_upload_of(pxc_axis& axis, uint16_t par_id);
void init_dat_block_download(pxc_axis& axis, const parid_entry& row, uint32_t length, parid_frame& frame);

void msg_rd_block_segm(pxc_axis& axis, const parid_frame* frame);
void msg_rd_block_last_segm(pxc_axis& axis, const parid_frame* frame);
void msg_wr_cmd_rd_block_abort(pxc_axis& axis, const parid_frame* frame);
void msg_wr_block_segm(pxc_axis& axis, const parid_frame* frame);
void msg_wr_cmd_wr_block_abort(pxc_axis& axis, const parid_frame* frame);

} // namespace drive_emulation
