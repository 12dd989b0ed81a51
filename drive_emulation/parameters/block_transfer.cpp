/*
 * Carries blocks of data that are too long for one request, segment by segment. For an upload,
 * init_upload_parid names the source and the two read commands fetch it. For a download,
 * init_dat_block_download announces the block to its owner and msg_wr_block_segm collects it in a
 * buffer, which complete_download hands to the same owner. Both keep their state in axis.transfer,
 * so an axis has at most one upload and one download open, and a parameter number of 0 means that
 * there is none.
 */
#include "parameters/block_transfer.h"

#include <algorithm>
#include <cstring>

#include "error_numbers.h"
#include "parameter_ids.h"
#include "parameters/function_blocks.h"
#include "state/axis_state.h"
#include "state/module_heap.h"

namespace drive_emulation
{

namespace
{

// The members of a record take the first data bytes of a mailbox request; the block follows behind them.
constexpr uint32_t record_head = 12;

void end_upload(block_transfer& transfer) { transfer.upload_par_id = 0; }

void end_download(block_transfer& transfer)
{
    drx_free(transfer.download_buffer);
    transfer.download_buffer = nullptr;
    transfer.download_par_id = 0;
}

/// One segment into the response; behind the block's end it is filled with zeros.
void upload_parid(pxc_axis& axis)
{
    block_transfer& transfer = axis.transfer;
    const uint32_t used = std::min(transfer.upload_length, transfer.segment_length);
    uint8_t* to = message.cob_wr_dat_ptr;
    std::memset(to, 0, transfer.segment_length);
    for (uint32_t left = used; left > 0;) {
        // When the current piece is used up, the read function has to provide the next one by
        // setting upload_data and upload_end. A block that lies in memory as a whole has no such
        // function.
        if (transfer.upload_data == transfer.upload_end && transfer.upload_read != nullptr)
            transfer.upload_read(axis);
        const uint32_t available = static_cast<uint32_t>(transfer.upload_end - transfer.upload_data);
        const uint32_t piece = std::min(left, available);
        // The source has run dry before the announced length. The rest of the segment stays zero,
        // and upload_length still falls by the full amount, so the transfer comes to its end.
        if (piece == 0)
            break;
        std::memcpy(to, transfer.upload_data, piece);
        transfer.upload_data += piece;
        to += piece;
        left -= piece;
    }
    transfer.upload_length -= used;
    message.cob_wr_dat_ptr += transfer.segment_length;
    if (transfer.segment_length == mailbox_segment)
        message.response_length = used + 4;
}

void take_segment(block_transfer& transfer)
{
    const uint32_t used = std::min(transfer.download_length, transfer.segment_length);
    if (used == 0)
        return;
    // used is at most what is left of the announced length, so the copy cannot run over the end of
    // the buffer allocated for it.
    std::memcpy(transfer.download_write, message.cob_rd_dat_ptr, used);
    transfer.download_write += used;
    transfer.download_length -= used;
}

/// Gives the whole block to the parameter that it belongs to.
void complete_download(pxc_axis& axis, parid_frame& frame)
{
    block_transfer& transfer = axis.transfer;
    // The request carries the number of the segment command, so the owner is looked up by the
    // number kept from the announcement.
    frame.par_id = transfer.download_par_id;
    if (const parid_entry* row = find_parameter(frame.par_id)) {
        row->function(axis, &frame);
    } else {
        // Numbers outside the parameter table go to the function blocks; final_write is set only
        // during this call and marks the completion.
        transfer.final_write = true;
        fctblk_para_wr_msg(axis, frame.par_id);
        transfer.final_write = false;
    }
    // The buffer lasts until the owner has returned, so it must not be released any earlier.
    end_download(transfer);
}

} // namespace

void init_upload_parid(pxc_axis& axis, upload_read_function read, uint32_t length, const void* data)
{
    block_transfer& transfer = axis.transfer;
    transfer.upload_length = length;
    transfer.upload_data = static_cast<const uint8_t*>(data);
    // Equal pointers mean an empty piece, so with a read function the first segment begins by
    // calling it.
    transfer.upload_end = transfer.upload_data;
    if (read == nullptr && length > 0)
        transfer.upload_end += length;
    transfer.upload_read = read;
}

void end_upload_of(pxc_axis& axis, uint16_t par_id)
{
    if (axis.transfer.upload_par_id == par_id)
        end_upload(axis.transfer);
}

void msg_rd_block_segm(pxc_axis& axis, const parid_frame*)
{
    block_transfer& transfer = axis.transfer;
    if (transfer.upload_par_id == 0) {
        write_error_resp(error::no_upload);
    } else if (transfer.upload_length <= transfer.segment_length) {
        write_error_resp(error::upload_segment_is_last);
        end_upload(transfer);
    } else {
        upload_parid(axis);
    }
}

void msg_rd_block_last_segm(pxc_axis& axis, const parid_frame*)
{
    block_transfer& transfer = axis.transfer;
    if (transfer.upload_par_id == 0) {
        write_error_resp(error::no_upload);
        return;
    }
    if (transfer.upload_length > transfer.segment_length)
        write_error_resp(error::upload_segment_not_last);
    else
        upload_parid(axis);
    end_upload(transfer);
}

void msg_wr_cmd_rd_block_abort(pxc_axis& axis, const parid_frame*) { end_upload(axis.transfer); }

void init_dat_block_download(pxc_axis& axis, const parid_entry& row, uint32_t length, parid_frame& frame)
{
    block_transfer& transfer = axis.transfer;
    const bool record = row.type() == parid_type::record;
    // A record takes the place of a download that is still open; another type is refused and the
    // open download goes on.
    if (transfer.download_par_id != 0) {
        if (!record) {
            write_error_resp(error::download_active);
            return;
        }
        end_download(transfer);
    }

    // The owner tells this announcement from the completion by download_par_id, which is still 0.
    transfer.download_length = length;
    row.function(axis, &frame);
    if (message.resp_error_no != 0)
        return;
    // The length is read again from the transfer, since the owner's function has run in between
    // and the buffer must match what it left there.
    if (transfer.download_length > 0) {
        transfer.download_buffer = static_cast<uint8_t*>(drx_malloc(transfer.download_length));
        if (transfer.download_buffer == nullptr) {
            write_error_resp(error::out_of_drive_memory);
            return;
        }
    }
    transfer.download_write = transfer.download_buffer;
    // The download counts as open only from here, so a refusal by the owner or a failed allocation
    // leaves none behind.
    transfer.download_par_id = frame.par_id;

    if (record && transfer.segment_length == mailbox_segment) {
        // The first mailbox request also carries block data, but 12 bytes less of it than a plain
        // segment. A block that fits completely is handed over at once, without any segment
        // command.
        transfer.segment_length -= record_head;
        message.cob_rd_dat_ptr = message.request_data + record_head;
        take_segment(transfer);
        if (transfer.download_length == 0)
            complete_download(axis, frame);
    }
}

void msg_wr_block_segm(pxc_axis& axis, const parid_frame* request)
{
    block_transfer& transfer = axis.transfer;
    if (transfer.download_par_id == 0) {
        write_error_resp(error::no_download);
        return;
    }
    const bool last = request->par_id == parid::write_last_block_segment;
    const bool fits = transfer.download_length <= transfer.segment_length;
    // The last-segment command must come exactly when the remainder fits into one segment. With 20
    // bytes left and segments of 40 a plain write is refused, with 60 left the last one is. Either
    // mistake drops the data received so far.
    if (last != fits) {
        write_error_resp(last ? error::download_segment_not_last : error::download_segment_is_last);
        end_download(transfer);
        return;
    }
    take_segment(transfer);
    if (last) {
        // complete_download changes the parameter number in the frame, so it works on a copy of
        // the request.
        parid_frame frame = *request;
        complete_download(axis, frame);
    }
}

void msg_wr_cmd_wr_block_abort(pxc_axis& axis, const parid_frame*) { end_download(axis.transfer); }

} // namespace drive_emulation
