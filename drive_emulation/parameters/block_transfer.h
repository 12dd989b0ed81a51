#pragma once
// Data blocks that are longer than one request: announced with their length, then moved segment by segment
// (parameters 1060 to 1062 and 1070 to 1072). One upload and one download at a time for each axis.

#include <cstdint>

#include "parameters/parameter_message.h"

namespace drive_emulation
{

struct parid_entry;

/// Points the upload at its next piece when the current one is used up.
using upload_read_function = void (*)(pxc_axis& axis);

struct block_transfer
{
    uint16_t upload_par_id;     ///< 0 = no upload
    uint32_t upload_length;     ///< bytes still to send
    const uint8_t* upload_data; ///< next byte
    const uint8_t* upload_end;  ///< end of this piece
    upload_read_function upload_read;

    uint16_t download_par_id; ///< 0 = no download, also while one is being announced
    bool final_write;         ///< a function block takes its completed block
    uint32_t download_length; ///< bytes still to come; the owner may change it at the announcement
    uint8_t* download_buffer; ///< from the module's heap; the owner keeps it by clearing this pointer
    uint8_t* download_write;

    uint32_t segment_length; ///< of the channel that carries the current request
};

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
