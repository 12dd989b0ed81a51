// Drives follow each other's values over the network: one sends a parameter in each of its frames, another listens. Where
// the listener cannot see the sender's frames, the manager copies the values into its own broadcast frame.

#include "core/commands/axis_parameters.h"
#include "core/commands/broadcast_slots.h"
#include "core/state/error_entry.h"
#include "core/state/object_search.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "publish.h"

#include <cstddef>
#include <cstring>
#include <iterator>

namespace nc_manager
{
namespace
{

/// What the command has worked out, kept in the axis record while the drive takes it.
struct coupling_record
{
    NetCouplingRequest* request;
    uint16_t sending_par_id;  ///< 484, 485 or 494: the sender's parameter for this slot
    uint16_t sender;          ///< channel x 256 + node
    uint16_t bit_offset;      ///< of the data in the frame that the receiver reads
    uint16_t data_type;       ///< of a data point, 0 = the receiver knows the place
    uint32_t data_cycle_us;   ///< of a data point with time stamp, else 0
    uint16_t received_par_id; ///< under which the receiver shows the value
};
static_assert(sizeof(coupling_record) <= sizeof(nc_axis_record::coupling));

struct receive_channel
{
    uint16_t configuration;
    uint16_t interpolation;
    uint16_t received;
};

constexpr receive_channel receive_channels[] = {
    {parid::receive_config_master1, parid::interpolation_mode_master1, parid::received_position_master1},
    {parid::receive_config_master2, parid::interpolation_mode_master2, parid::received_position_master2},
    {parid::receive_config_master3, parid::interpolation_mode_master3, parid::received_position_master3},
    {parid::receive_config_master4, parid::interpolation_mode_master4, parid::received_position_master4},
    {parid::receive_config_master5, parid::interpolation_mode_master5, parid::received_position_master5},
};

constexpr uint16_t send_slots[] = {parid::send_data_master1, parid::send_data_master2,
                                   parid::send_data_master3};

constexpr uint8_t leave_interpolation = 255;

/// Data types of a receiver's data point.
constexpr uint16_t position_without_time = 64;

coupling_record& record_of(const nc_object& object)
{
    return *reinterpret_cast<coupling_record*>(object.axis_record->coupling);
}

nc_err_rec failure(uint16_t number, uint32_t info = 0) { return {0, number, info}; }

/// Finds out where the value stands in the sender's frames.
nc_err_rec drnwc_init_send_data(coupling_record& coupling, const drive_node& node, unsigned channel)
{
    const uint8_t slot = coupling.request->send_channel;
    if (slot < 1 || slot > std::size(send_slots))
        return failure(error::coupling_send_channel_invalid, slot);
    const frame_part& part = node.mapping[channel].part.drive_to_drive[slot - 1];
    if (part.length == 0)
        return failure(error::coupling_send_data_not_configured, slot);

    coupling.sending_par_id = send_slots[slot - 1];
    coupling.sender = static_cast<uint16_t>(channel * 256 + node.node);
    // A receiver looks at the usual place by itself; any other must be told.
    const size_t usual = channel * sizeof(input_image) + offsetof(input_image, drive_to_drive) +
                         (slot - 1) * sizeof(position_pair);
    if (part.offset != usual) {
        coupling.bit_offset = part.offset * 8;
        coupling.data_type = position_without_time;
    }
    return no_error;
}

/// The sender writes the parameter into its frames from now on.
nc_err_rec drnwc_init_tx_nr_data(coupling_record& coupling, const drive_node& node, const nc_object& object,
                                 parameter_list& list)
{
    if (coupling.request->par_id == 0)
        return failure(error::coupling_parameter_id_zero);
    const nc_err_rec error = drnwc_init_send_data(coupling, node, object.channel);
    if (error.number == 0)
        list.add(coupling.sending_par_id, coupling.request->par_id);
    return error;
}

/// Simulated drives belong to a POWERLINK interface but are not in its network.
bool hears(const drive_node& receiver, const drive_node& sender)
{
    return &receiver == &sender || (receiver.network_kind == sender.network_kind &&
                                    receiver.interface_index == sender.interface_index &&
                                    receiver.virtual_kind == sender.virtual_kind);
}

void add_receive_writes(parameter_list& list, const coupling_record& coupling, const receive_channel& channel)
{
    struct
    {
        uint8_t node, channel;
        uint16_t par_id;
    } source{static_cast<uint8_t>(coupling.sender), static_cast<uint8_t>(coupling.sender >> 8),
             coupling.sending_par_id};

    if (coupling.request->interpolation_mode != leave_interpolation)
        list.add(channel.interpolation, coupling.request->interpolation_mode);
    if (coupling.data_type != 0) {
        if (coupling.data_type != position_without_time)
            list.add(parid::receive_data_cycle_time, coupling.data_cycle_us);
        list.add(parid::receive_data_type, coupling.data_type);
        list.add(parid::receive_data_bit_offset, coupling.bit_offset);
        source.par_id = parid::receive_data_bit_offset;
    }
    list.add(channel.configuration, source);
    // The channel has taken the cycle time. Left standing, it makes the drive refuse the next data point without a stamp.
    if (coupling.data_cycle_us != 0)
        list.add(parid::receive_data_cycle_time, uint32_t{0});
}

nc_err_rec drnwc_init_receive_data(coupling_record& coupling, global_block& manager, drive_node& node,
                                   parameter_list& list)
{
    const NetCouplingRequest& request = *coupling.request;
    if (request.receive_channel < 1 || request.receive_channel > std::size(receive_channels))
        return failure(error::coupling_receive_channel_invalid, request.receive_channel);
    const nc_object* sender =
        request.master_axis ? object_of_structure(manager, request.master_axis) : nullptr;
    if (!sender || !is_any_axis(*sender))
        return failure(error::coupling_sender_invalid);

    drive_node& source = node_of(*sender);
    if (const nc_err_rec error = drnwc_init_send_data(coupling, source, sender->channel); error.number != 0)
        return error;
    if (!hears(node, source)) {
        broadcast_place place{};
        const forwarded_value value{source, sender->channel, static_cast<uint8_t>(request.send_channel - 1)};
        if (const nc_err_rec error = drnwc_init_copy_rec_data(manager, node, value, place); error.number != 0)
            return error;
        coupling.sender = place.node;
        coupling.bit_offset = place.bit_offset;
        coupling.data_type = place.data_type;
        coupling.data_cycle_us = place.cycle_us;
    }
    const receive_channel& channel = receive_channels[request.receive_channel - 1];
    coupling.received_par_id = channel.received;
    add_receive_writes(list, coupling, channel);
    return no_error;
}

progress fail_coupling(drive_node& node, nc_object& object, const nc_err_rec& error)
{
    channel_of(node, object).error = error;
    write_and_clear_ncobj_cmd_err_rec(node, object);
    if (NetCouplingRequest* request = record_of(object).request)
        request->error = 1;
    return finished;
}

} // namespace

progress cmd_drx_par_nw_coupl(drive_node& node, nc_object& object)
{
    coupling_record& coupling = record_of(object);
    parameter_list& list = channel_of(node, object).list;
    if (!object.command_step) {
        coupling = {};
        coupling.request = static_cast<NetCouplingRequest*>(request_of(object).data_address);
        if (!coupling.request)
            return fail_coupling(node, object, failure(error::coupling_request_missing));
        list.clear();
        const nc_err_rec error = object.command_argument == ncSEND
                                     ? drnwc_init_tx_nr_data(coupling, node, object, list)
                                     : drnwc_init_receive_data(coupling, manager_of(node), node, list);
        if (error.number != 0)
            return fail_coupling(node, object, error);
        object.command_step = 1;
    }
    if (par_init_execute(node, object, list, on_error::stop) == busy)
        return busy;
    if (list.result) {
        coupling.request->result_par_id = coupling.received_par_id;
        publish(coupling.request->done, 1);
    } else {
        coupling.request->error = 1;
    }
    return finished;
}

progress cmd_drx_par_brc_dp(drive_node& node, nc_object& object)
{
    auto* request = static_cast<nc_broadcast_req*>(request_of(object).data_address);
    const nc_err_rec error = request ? drnwc_init_brc_dp64(manager_of(node), node, *request)
                                     : failure(error::coupling_request_missing);
    if (error.number != 0) {
        channel_of(node, object).error = error;
        write_and_clear_ncobj_cmd_err_rec(node, object);
    }
    if (request) {
        publish(request->done, error.number == 0);
        publish(request->error, error.number != 0);
    }
    return finished;
}

} // namespace nc_manager
