#include "error_numbers.h"
#include "parameter_ids.h"
#include "parameters/block_transfer.h"
#include "parameters/error_fifo.h"
#include "parameters/function_blocks.h"
#include "parameters/parameter_table.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

/// Error responses are written only while a request is being served.
class request_scope
{
public:
    request_scope()
    {
        message.write_resp_error = 1;
        message.resp_error_no = 0;
        message.resp_error_add_info = 0;
    }
    ~request_scope() { message.write_resp_error = 0; }
    request_scope(const request_scope&) = delete;
    request_scope& operator=(const request_scope&) = delete;
};

bool refused() { return message.resp_error_no != 0; }

/// The function of a row that is read through it, called without a frame.
bool read_callback_refuses(pxc_axis& axis, const parid_entry& row)
{
    if (!row.has(parid_flag::read_callback))
        return false;
    row.function(axis, nullptr);
    return refused();
}

void respond(parid_type type, const void* variable)
{
    message.cob_wr_dat_ptr = msg_write_para(type, variable, message.cob_wr_dat_ptr);
}

void read_record(pxc_axis& axis, const parid_entry& row, uint16_t par_id)
{
    if (read_callback_refuses(axis, row))
        return;
    const uint16_t* members = record_members(par_id);
    for (int k = 0; k < 4 && members[k] != 0; k++) {
        const parid_entry& member = *find_parameter(members[k]);
        respond(member.type(), member.variable(axis));
    }
}

void write_record(pxc_axis& axis, const parid_entry& row, parid_frame& frame)
{
    const uint16_t* members = record_members(frame.par_id);
    for (int k = 0; k < 4 && members[k] != 0; k++) {
        const parid_type type = find_parameter(members[k])->type();
        message.cob_rd_dat_ptr = msg_read_para(type, message.cob_rd_dat_ptr, frame.value[k]);
        if (type == parid_type::block) {
            init_dat_block_download(axis, row, frame.value[k], frame);
            return;
        }
    }
    row.function(axis, &frame);
}

} // namespace

void start_upload(pxc_axis& axis, const parid_entry& row, uint16_t par_id)
{
    // Asked first: the callback would replace the data of the upload that runs.
    if (axis.transfer.upload_par_id != 0) {
        write_error_resp(error::upload_active);
        return;
    }
    init_upload_parid(axis, nullptr, 0, nullptr);
    if (read_callback_refuses(axis, row))
        return;
    axis.transfer.upload_par_id = par_id;
    respond(parid_type::u32, &axis.transfer.upload_length);
}

void msg_rd(pxc_axis& axis, uint16_t par_id)
{
    const request_scope scope;
    const parid_entry* row = find_parameter(par_id);
    if (row == nullptr) {
        fctblk_para_rd_msg(axis, par_id);
        return;
    }
    if (!row->has(parid_flag::readable)) {
        write_error_resp(row->exists() ? error::parameter_write_only : error::parameter_unknown);
        return;
    }
    switch (row->type()) {
    case parid_type::record: read_record(axis, *row, par_id); return;
    case parid_type::function: row->function(axis, nullptr); return;
    case parid_type::block: start_upload(axis, *row, par_id); return;
    default:
        if (!read_callback_refuses(axis, *row))
            respond(row->type(), row->variable(axis));
    }
}

void msg_wr(pxc_axis& axis, uint16_t par_id)
{
    const request_scope scope;
    const parid_entry* row = find_parameter(par_id);
    if (row == nullptr) {
        fctblk_para_wr_msg(axis, par_id);
        return;
    }
    if (!row->has(parid_flag::writable)) {
        write_error_resp(row->exists() ? error::parameter_read_only : error::parameter_unknown);
        return;
    }
    if (!row->has(parid_flag::while_on) && check_ctrl_on(axis)) {
        write_error_resp(error::controller_is_on);
        return;
    }
    parid_frame frame{.par_id = par_id};
    switch (row->type()) {
    case parid_type::record: write_record(axis, *row, frame); return;
    case parid_type::function: // takes its segment from the request itself
        row->function(axis, &frame);
        return;
    case parid_type::block:
        message.cob_rd_dat_ptr = msg_read_para(row->type(), message.cob_rd_dat_ptr, frame.value[0]);
        init_dat_block_download(axis, *row, frame.value[0], frame);
        return;
    default:
        message.cob_rd_dat_ptr = msg_read_para(row->type(), message.cob_rd_dat_ptr, frame.value[0]);
        row->function(axis, &frame);
    }
}

namespace
{

/// Reading the error record takes the oldest entry out of the list.
void pmod_rd_error_rec(pxc_axis& axis, const parid_frame*) { read_error_fifo(axis, axis.errors); }

void pmod_rd_error_rec_vax1(pxc_axis& axis, const parid_frame*)
{
    read_error_fifo(axis, axis.virtual_errors);
}

} // namespace

std::span<const parameter_binding> message_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::read_block_segment, no_variable, msg_rd_block_segm},
        {parid::read_last_block_segment, no_variable, msg_rd_block_last_segm},
        {parid::abort_block_read, no_variable, msg_wr_cmd_rd_block_abort},
        {parid::write_block_segment, no_variable, msg_wr_block_segm},
        {parid::write_last_block_segment, no_variable, msg_wr_block_segm},
        {parid::abort_block_write, no_variable, msg_wr_cmd_wr_block_abort},

        {parid::drive_error_record, no_variable, pmod_rd_error_rec},
        {parid::messages_error_number, AXIS(errors.last_number), nullptr},
        {parid::messages_error_info, AXIS(errors.last_value), nullptr},
        {parid::messages_status_error, AXIS(errors.error_status), nullptr},
        {parid::messages_status_warning, AXIS(errors.warning_status), nullptr},
        {parid::vax_error_record, no_variable, pmod_rd_error_rec_vax1},
        {parid::vax_messages_error_number, AXIS(virtual_errors.last_number), nullptr},
        {parid::vax_messages_error_info, AXIS(virtual_errors.last_value), nullptr},

        {parid::function_block_create, no_variable, msg_wr_function_block_create},
    };
    return rows;
}

} // namespace drive_emulation
