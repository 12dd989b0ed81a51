#include "channels/master_positions.h"

#include <cstring>

#include "controller/controller.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "parameters/error_fifo.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr uint8_t data_point_slot = 255;
constexpr uint32_t cycles_until_time_out = 3;

/// Data types of a data point: 4 to 7 are plain integers, the others positions with a fraction.
namespace data_type
{
constexpr uint32_t i32 = 4;
constexpr uint32_t u8 = 5;
constexpr uint32_t u16 = 6;
constexpr uint32_t u32 = 7;
constexpr uint32_t position = 64;
constexpr uint32_t position_counted = 65;
constexpr uint32_t position_stamped = 66;
} // namespace data_type

bool is_position(uint32_t type) { return type >= data_type::position; }

bool has_counter(uint32_t type)
{
    return type == data_type::position_counted || type == data_type::position_stamped;
}

uint32_t item_length(uint32_t type)
{
    if (has_counter(type))
        return 10;
    return is_position(type) ? 8 : 4;
}

// --- Interpolation: a data cycle may be longer than the emulation's ---

axis_position missing_way(const pxc_ma_channel& channel) { return channel.received - channel.output; }

float as_speed(const axis_position& way) { return static_cast<float>(way.units) + way.fraction; }

void interpolate_net_recv0(pxc_ma_channel& channel)
{
    channel.output = channel.received;
    channel.speed = channel.speed_change = 0;
}

void interpolate_net_recv1(pxc_ma_channel& channel)
{
    channel.speed = as_speed(missing_way(channel)) * channel.ratio;
    channel.speed_change = 0;
    if (channel.speed < epsilon && channel.speed > -epsilon) {
        channel.output = channel.received;
        channel.speed = 0;
    }
}

void interpolate_net_recv2(pxc_ma_channel& channel)
{
    channel.speed_change = channel.ratio * (as_speed(missing_way(channel)) * channel.ratio - channel.speed);
}

void interpolate_net_recv4(pxc_ma_channel& channel)
{
    channel.speed_change = channel.ratio * (as_speed(missing_way(channel)) * channel.ratio -
                                            channel.speed * ((3.0F - channel.ratio) / 2.0F));
}

void interpolate(pxc_ma_channel& channel)
{
    switch (channel.interpolation) {
    case 0: return interpolate_net_recv0(channel);
    case 1: return interpolate_net_recv1(channel);
    case 2: return interpolate_net_recv2(channel);
    default: return interpolate_net_recv4(channel);
    }
}

// --- Receiving ---

axis_position source_value(const pxc_ma_channel& channel)
{
    axis_position value{};
    std::memcpy(&value.units, channel.source, 4);
    value.units = static_cast<int32_t>(static_cast<uint32_t>(value.units) & channel.mask);
    if (channel.has_fraction)
        std::memcpy(&value.fraction, channel.source + 4, 4);
    return value;
}

bool has_new_value(const pxc_ma_channel& channel, uint16_t counter)
{
    if (counter == channel.last_counter)
        return false;
    // A time stamp in the future belongs to a later cycle.
    return channel.data_type != data_type::position_stamped ||
           static_cast<int16_t>(static_cast<uint16_t>(pxc.pctrl_sys_time) - counter) >= 0;
}

void get_cyclic_data(pxc_ma_channel& channel)
{
    if (channel.counter == nullptr) {
        channel.output = source_value(channel);
        return;
    }
    uint16_t counter;
    std::memcpy(&counter, channel.counter, 2);
    if (has_new_value(channel, counter)) {
        channel.last_counter = counter;
        channel.received = source_value(channel);
        channel.cycles_without_data = 0;
        interpolate(channel);
    } else if (++channel.cycles_without_data >= channel.time_out) {
        channel.active = false;
        channel.status = channel_status::timed_out;
        return;
    }
    channel.speed += channel.speed_change;
    advance(channel.output, channel.speed);
}

// --- Binding a channel to its source ---

struct data_source
{
    const uint8_t* address; ///< null = refused
    uint32_t data_type;
};

bool fits(uint32_t bit_offset, uint32_t type, uint32_t area_bytes)
{
    const uint32_t end = bit_offset / 8 + item_length(type);
    return !check_range_ui4_par(parid::receive_data_bit_offset, end, 0, area_bytes);
}

const input_image* image_of(pxc_axis& axis, uint32_t node)
{
    const uint32_t index = station_to_axis_number(axis, node);
    return index == 0 ? nullptr : axis.group->axes[index - 1].frames.input;
}

data_source slot_source(pxc_axis& axis, uint32_t node, uint8_t slot)
{
    const input_image* image = image_of(axis, node);
    if (image == nullptr)
        return {};
    return {reinterpret_cast<const uint8_t*>(&image->drive_to_drive[slot]), data_type::position};
}

data_source data_point_source(pxc_axis& axis, uint32_t node)
{
    const receive_data_point& point = axis.network.data_point;
    const uint8_t* area = nullptr;
    uint32_t length = 0;
    if (node == 0) { // the interface's own receive area
        area = axis.group->configuration->receive_area;
        length = area != nullptr ? axis.group->configuration->receive_length : 0;
    } else {
        const input_image* image = image_of(axis, node);
        if (image == nullptr)
            return {};
        area = reinterpret_cast<const uint8_t*>(image);
        length = sizeof(*image);
    }
    return fits(point.bit_offset, point.data_type, length)
               ? data_source{area + point.bit_offset / 8, point.data_type}
               : data_source{};
}

uint32_t mask_of(uint32_t type)
{
    switch (type) {
    case data_type::u8: return 0xFF;
    case data_type::u16: return 0xFFFF;
    default: return 0xFFFFFFFF;
    }
}

void init_plk_ipl(pxc_ma_channel& channel, uint32_t data_cycle)
{
    const bool timed = channel.counter != nullptr && data_cycle != 0;
    channel.ratio = timed ? static_cast<float>(pxc.tc_cycle_time_us) / static_cast<float>(data_cycle) : 1.0F;
    channel.time_out = cycles_until_time_out * (timed ? data_cycle / pxc.tc_cycle_time_us : 1);
}

void netw_config_ma_station(pxc_axis& axis, uint32_t node, uint8_t slot, pxc_ma_channel& channel)
{
    const data_source source =
        slot == data_point_slot ? data_point_source(axis, node) : slot_source(axis, node, slot);
    if (source.address == nullptr)
        return;
    channel.slot = slot;
    channel.data_type = source.data_type;
    channel.source = source.address;
    channel.mask = mask_of(source.data_type);
    channel.has_fraction = is_position(source.data_type);
    channel.counter = has_counter(source.data_type) ? source.address + 8 : nullptr;
    channel.cycles_without_data = 0;
    init_plk_ipl(channel, axis.network.data_point.cycle_time);
    if (!channel.active) {
        channel.output = channel.received = source_value(channel);
        channel.speed = channel.speed_change = 0;
        channel.status = channel_status::running;
        channel.active = true;
    }
}

/// Sets an error response and returns true when the data point does not suit the channel.
bool data_point_refused(const receive_data_point& point, const pxc_ma_channel& channel)
{
    uint16_t conflict = 0;
    if (point.cycle_time != 0 && !has_counter(point.data_type))
        conflict = parid::receive_data_cycle_time;
    else if (channel.interpolation != 0 &&
             (point.data_type == data_type::u8 || point.data_type == data_type::u16))
        conflict = parid::receive_data_type;
    if (conflict != 0)
        write_error_resp_ui4(error::needed_parameter_invalid, conflict);
    return conflict != 0;
}

constexpr uint16_t configuration_parameters[receive_channels] = {
    parid::receive_config_master1, parid::receive_config_master2, parid::receive_config_master3,
    parid::receive_config_master4, parid::receive_config_master5};

void plk_wr_config_ma_cyclic_pos(pxc_axis& axis, const parid_frame* frame)
{
    uint32_t index = 0;
    while (configuration_parameters[index] != frame->par_id)
        index++;
    pxc_ma_channel& channel = axis.network.receive[index];
    const uint32_t node = frame->u4(0);
    const uint32_t par_id = frame->u4(1);
    axis.network.sender_node = node;
    axis.network.sender_par_id = par_id;
    switch (par_id) {
    case 0:
        channel.active = false;
        channel.status = channel_status::not_configured;
        channel.source = nullptr;
        break;
    case parid::send_data_master1: return netw_config_ma_station(axis, node, 0, channel);
    case parid::send_data_master2: return netw_config_ma_station(axis, node, 1, channel);
    case parid::send_data_master3: return netw_config_ma_station(axis, node, 2, channel);
    case parid::receive_data_bit_offset:
        if (!data_point_refused(axis.network.data_point, channel))
            netw_config_ma_station(axis, node, data_point_slot, channel);
        break;
    default: write_error_resp(error::value_not_allowed);
    }
}

void plk_wr_cyclic_dp_data_offset(pxc_axis& axis, const parid_frame* frame)
{
    if (frame->u4() % 8 != 0)
        write_error_resp(error::value_not_allowed);
    else
        axis.network.data_point.bit_offset = frame->u4();
}

void plk_wr_cyclic_dp_data_type(pxc_axis& axis, const parid_frame* frame)
{
    const uint32_t type = frame->u4();
    const bool known = (type >= data_type::i32 && type <= data_type::u32) ||
                       (type >= data_type::position && type <= data_type::position_stamped);
    if (known)
        axis.network.data_point.data_type = type;
    else
        write_error_resp(error::value_not_allowed);
}

void plk_wr_cyclic_dp_cycle_time(pxc_axis& axis, const parid_frame* frame)
{
    if (frame->u4() % pxc.tc_cycle_time_us != 0)
        write_error_resp(error::value_not_allowed);
    else
        axis.network.data_point.cycle_time = frame->u4();
}

void set_ipl_mode(pxc_ma_channel& channel, uint32_t mode)
{
    if (mode <= 2 || mode == 4)
        channel.interpolation = mode;
    else
        write_error_resp(error::value_not_allowed);
}

template <uint32_t index>
void pmod_wr_ma_cyclic_ipl_mode(pxc_axis& axis, const parid_frame* frame)
{
    set_ipl_mode(axis.network.receive[index], frame->u4());
}

// --- Sending ---

void set_cyclic_send(pxc_axis& axis, pxc_ma_send& slot, uint32_t par_id)
{
    if (!get_ax_pos_ptr(axis, slot.source, static_cast<uint16_t>(par_id)))
        slot.par_id = par_id;
}

template <uint32_t index>
void pmod_wr_ma_cyclic_send(pxc_axis& axis, const parid_frame* frame)
{
    set_cyclic_send(axis, axis.network.send[index], frame->u4());
}

// --- Module-wide settings, crosslink and frame offsets ---

void pmod_wr_ma_cycle_time_factor(pxc_axis&, const parid_frame* frame)
{
    constexpr uint32_t largest_factor = 10000;
    if (!check_range_ui4(frame->u4(), 1, largest_factor))
        pxc.ma_cycle_time_factor = frame->u4();
}

void pmod_wr_network_live_ctrl(pxc_axis& axis, const parid_frame* frame)
{
    pxc.network_live_ctrl = frame->u4();
    if (pxc.network_live_ctrl == 0)
        ctrl_error_clr(axis, controller_error::network);
}

void msg_wr_crosslink_axis(pxc_axis& axis, const parid_frame* frame)
{
    const uint32_t index = station_to_axis_number(axis, frame->u4());
    if (index == 0)
        return;
    axis.network.crosslink_node = frame->u4();
    axis.network.crosslink_axis = index;
}

void msg_wr_crosslink_parid(pxc_axis& axis, const parid_frame* frame)
{
    axis.network.crosslink_par_id = frame->u4();
}

/// The offsets are constants; nothing to prepare for a read.
void plk_rd_frame_data_offset(pxc_axis&, const parid_frame*) {}

} // namespace

void init_master_channels(pxc_axis& axis)
{
    axis.network.data_point.data_type = data_type::i32;
    for (pxc_ma_channel& channel : axis.network.receive) {
        channel.status = channel_status::not_configured;
        channel.interpolation = 1;
    }
    for (pxc_ma_send& slot : axis.network.send)
        slot.source = no_position;
}

void init_netw_first(pxc_axis& axis)
{
    network_coupling& network = axis.network;
    network.parameter_request_offset = 8 * offsetof(output_image, request);
    network.data_to_drive_offset = 8 * offsetof(output_image, user_data);
    network.parameter_response_offset = 8 * offsetof(input_image, response);
    network.monitor_data_offset = 8 * offsetof(input_image, status_word);
    network.data_from_drive_offset = 8 * offsetof(input_image, user_data);
    network.send_data_offset = 8 * offsetof(input_image, drive_to_drive);
    axis.general_status |= general_status::READY;
    axis.status_bits |= drive_status::SYNCHRONISED;
}

void receive_master_positions(pxc_axis& axis)
{
    for (pxc_ma_channel& channel : axis.network.receive)
        if (channel.active)
            get_cyclic_data(channel);
}

void send_master_positions(pxc_axis& axis)
{
    for (uint32_t k = 0; k < send_slots; k++) {
        pxc_ma_send& slot = axis.network.send[k];
        if (slot.par_id == 0)
            continue;
        if (*slot.source.encoder_error != 0) {
            write_error_fifo_ui4(axis, error::coupling_master_lost, k + 1);
            slot.par_id = 0;
            continue;
        }
        axis.frames.input->drive_to_drive[k] = {*slot.source.units, *slot.source.fraction};
    }
}

uint32_t station_to_axis_number(pxc_axis& axis, uint32_t node)
{
    if (node >= std::size(axis.group->node_map)) {
        write_error_resp(error::value_not_allowed);
        return 0;
    }
    const uint32_t index = axis.group->node_map[node];
    if (index == 0)
        write_error_resp_ui4(error::station_unknown, node);
    return index;
}

std::span<const parameter_binding> network_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::received_position_master1, AXIS(network.receive[0].output), nullptr},
        {parid::received_position_master2, AXIS(network.receive[1].output), nullptr},
        {parid::received_position_master3, AXIS(network.receive[2].output), nullptr},
        {parid::received_position_master4, AXIS(network.receive[3].output), nullptr},
        {parid::received_position_master5, AXIS(network.receive[4].output), nullptr},
        {parid::coupling_error_status1, AXIS(network.receive[0].status), nullptr},
        {parid::coupling_error_status2, AXIS(network.receive[1].status), nullptr},
        {parid::coupling_error_status3, AXIS(network.receive[2].status), nullptr},
        {parid::coupling_error_status4, AXIS(network.receive[3].status), nullptr},
        {parid::coupling_error_status5, AXIS(network.receive[4].status), nullptr},
        {parid::interpolation_mode_master1, AXIS(network.receive[0].interpolation),
         pmod_wr_ma_cyclic_ipl_mode<0>},
        {parid::interpolation_mode_master2, AXIS(network.receive[1].interpolation),
         pmod_wr_ma_cyclic_ipl_mode<1>},
        {parid::interpolation_mode_master3, AXIS(network.receive[2].interpolation),
         pmod_wr_ma_cyclic_ipl_mode<2>},
        {parid::interpolation_mode_master4, AXIS(network.receive[3].interpolation),
         pmod_wr_ma_cyclic_ipl_mode<3>},
        {parid::interpolation_mode_master5, AXIS(network.receive[4].interpolation),
         pmod_wr_ma_cyclic_ipl_mode<4>},
        {parid::receive_config_master1, no_variable, plk_wr_config_ma_cyclic_pos},
        {parid::receive_config_master2, no_variable, plk_wr_config_ma_cyclic_pos},
        {parid::receive_config_master3, no_variable, plk_wr_config_ma_cyclic_pos},
        {parid::receive_config_master4, no_variable, plk_wr_config_ma_cyclic_pos},
        {parid::receive_config_master5, no_variable, plk_wr_config_ma_cyclic_pos},
        {parid::coupling_sender_station, AXIS(network.sender_node), nullptr},
        {parid::coupling_sender_master_parid, AXIS(network.sender_par_id), nullptr},
        {parid::receive_data_bit_offset, no_variable, plk_wr_cyclic_dp_data_offset},
        {parid::receive_data_type, no_variable, plk_wr_cyclic_dp_data_type},
        {parid::receive_data_cycle_time, no_variable, plk_wr_cyclic_dp_cycle_time},

        {parid::send_data_master1, AXIS(network.send[0].par_id), pmod_wr_ma_cyclic_send<0>},
        {parid::send_data_master2, AXIS(network.send[1].par_id), pmod_wr_ma_cyclic_send<1>},
        {parid::send_data_master3, AXIS(network.send[2].par_id), pmod_wr_ma_cyclic_send<2>},

        {parid::coupling_cycle_time_factor, module_variable(&pxc.ma_cycle_time_factor),
         pmod_wr_ma_cycle_time_factor},
        {parid::live_sign_time, module_variable(&pxc.network_live_ctrl), pmod_wr_network_live_ctrl},
        {parid::axis_crosslink_axis_number, AXIS(network.crosslink_node), msg_wr_crosslink_axis},
        {parid::axis_crosslink_parid, AXIS(network.crosslink_par_id), msg_wr_crosslink_parid},

        {parid::frame_offset_parameter_request, AXIS(network.parameter_request_offset),
         plk_rd_frame_data_offset},
        {parid::frame_offset_parameter_response, AXIS(network.parameter_response_offset),
         plk_rd_frame_data_offset},
        {parid::frame_offset_to_drive, AXIS(network.data_to_drive_offset), plk_rd_frame_data_offset},
        {parid::frame_offset_from_drive, AXIS(network.data_from_drive_offset), plk_rd_frame_data_offset},
        {parid::frame_offset_monitor, AXIS(network.monitor_data_offset), plk_rd_frame_data_offset},
        {parid::frame_offset_send_master1, AXIS(network.send_data_offset), plk_rd_frame_data_offset},
    };
    return rows;
}

} // namespace drive_emulation
