#include "channels/frame_exchange.h"

#include <cstring>

#include "channels/cyclic_data_lists.h"
#include "channels/master_positions.h"
#include "parameter_ids.h"
#include "parameters/block_transfer.h"
#include "publish.h"
#include "set_values/set_value_generator.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

void serve(pxc_axis& axis, bool write, uint16_t par_id)
{
    if (write)
        msg_wr(axis, par_id);
    else
        msg_rd(axis, par_id);
}

void serve_parameter_channel(pxc_axis& axis)
{
    const cyc_par_chan& request = axis.frames.output->request;
    cyc_par_chan& response = axis.frames.input->response;
    axis.frames.command = request.command; // its trace bits count in every cycle
    if (request.sequence == response.sequence)
        return;
    axis.transfer.segment_length = cyclic_segment;
    begin_request(request.par_id, request.data, reinterpret_cast<uint8_t*>(&response.par_id));
    serve(axis, request.command & cyclic_command::write, request.par_id);
    response.command = request.command;
    publish(response.sequence, request.sequence);
}

void serve_mailbox(pxc_axis& axis)
{
    acyc_request_part& request = *axis.frames.mailbox_request;
    acyc_response_part& response = *axis.frames.mailbox_response;
    if (!request.pending || response.ready)
        return;
    axis.transfer.segment_length = mailbox_segment;
    begin_request(request.request.par_id, request.request.data,
                  reinterpret_cast<uint8_t*>(&response.response.par_id));
    serve(axis, request.request.command & acyclic_command::write, request.request.par_id);
    response.response.command = request.request.command;
    response.response.sequence = request.request.sequence;
    response.response_length = message.response_length;
    publish(request.pending, 0);
    publish(response.ready, 1);
}

void take_user_data(pxc_axis& axis)
{
    const uint8_t counter = axis.frames.todrv_data[0];
    if (counter == axis.frames.todrv_counter)
        return;
    axis.frames.todrv_counter = counter;
    msg_cyclic_data_todrv(axis, axis.frames.todrv_data + user_data_header);
}

void answer_user_data(pxc_axis& axis)
{
    const auto counter = static_cast<uint8_t>(axis.frames.todrv_counter);
    if (axis.frames.frdrv_data[0] == counter)
        return;
    msg_cyclic_data_frdrv(axis, axis.frames.frdrv_data + user_data_header);
    publish(axis.frames.frdrv_data[0], counter);
}

} // namespace

void pxc_init_com(pxc_axis& axis, const PXC_NcCfg_Axis& configuration)
{
    axis.frames = {
        .output = configuration.output,
        .input = configuration.input,
        .mailbox_request = configuration.mailbox_request,
        .mailbox_response = configuration.mailbox_response,
        .todrv_data = configuration.todrv,
        .frdrv_data = configuration.frdrv,
        .todrv_length = configuration.todrv_length,
        .frdrv_length = configuration.frdrv_length,
    };
}

void pxc_com_cycle_start(pxc_axis& axis)
{
    serve_parameter_channel(axis);
    take_user_data(axis);
    receive_master_positions(axis);
    serve_mailbox(axis);
}

void pxc_com_cycle_end(pxc_axis& axis)
{
    update_status_cyclic_bits(axis);
    input_image& image = *axis.frames.input;
    image.status_word = axis.generator.cyclic_bits;
    auto* monitor = reinterpret_cast<uint8_t*>(image.monitor);
    for (uint32_t k = 0; k < monitor_values; k++)
        std::memcpy(monitor + 4 * k, axis.cyclic.monitor[k], 4);
    answer_user_data(axis);
    send_master_positions(axis);
}

std::span<const parameter_binding> frame_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::channel_command_byte, AXIS(frames.command), nullptr},
    };
    return rows;
}

} // namespace drive_emulation
