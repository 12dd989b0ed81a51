// The service channel: writes or reads one parameter of any length, as binary value or as text. Values of more than 6
// bytes follow the first request in segments.

#include "core/channels/acyclic_parameter_channel.h"
#include "core/channels/parameter_types.h"
#include "core/commands/commands.h"
#include "core/state/error_entry.h"
#include "core/state/locks.h"
#include "core/state/network_trace.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "publish.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

/// `command_step`
enum service_step : uint8_t
{
    begin,
    await_first,
    send_segment,
    await_segment
};

enum class placed
{
    yes,
    later, ///< the acyclic channel is taken: try again in the next cycle
    refused
};

bool is_text(const nc_object& object) { return object.command_state == command_state::service_text; }

bool is_write(const nc_object& object)
{
    return (object.command_argument & ~(action_flag::library | action_flag::without_trace)) == ncWRITE;
}

/// Once the drive is in cyclic operation, services go with its frames.
bool uses_cyclic_slot(const drive_node& node) { return node.acyclic_trace; }

uint8_t channel_number(const nc_object& object) { return static_cast<uint8_t>(object.channel); }

placed svc_requ(drive_node& node, nc_object& object, request_type type, uint16_t par_id)
{
    channel_record& channel = channel_of(node, object);
    if (uses_cyclic_slot(node)) {
        const request_data data(channel.service_data, request_data_size);
        return place_request(node, object, type, par_id, data) ? placed::refused : placed::yes;
    }
    if (!sem_alloc(node.acyclic.lock, manager_of(node).command_locks))
        return placed::later;
    const uint16_t length = type == write_request ? request_data_size : 0;
    std::memcpy(node.acyclic.request.data, channel.service_data, length);
    if (!acyc_requ(node, channel.error, par_id, type, length, node.node_channel,
                   static_cast<uint8_t>(object.object_type), channel_number(object))) {
        node.acyclic.service = &object;
        return placed::yes;
    }
    node.acyclic.lock = 0;
    return placed::refused;
}

placed svc_wr_requ(drive_node& node, nc_object& object, uint16_t par_id)
{
    return svc_requ(node, object, write_request, par_id);
}

placed svc_rd_requ(drive_node& node, nc_object& object, uint16_t par_id)
{
    return svc_requ(node, object, read_request, par_id);
}

/// The drive may have reached or left cyclic operation since the request.
bool awaits_acyclic_answer(const drive_node& node, const nc_object& object)
{
    return node.acyclic.service == &object;
}

/// Returns true while it waits.
bool svc_resp(drive_node& node, nc_object& object, request_type type, uint16_t length)
{
    return awaits_acyclic_answer(node, object)
               ? acyc_resp(node, channel_of(node, object).error, node.acyclic.par_id, type, length,
                           channel_number(object))
               : await_answer(node, object);
}

bool svc_wr_resp(drive_node& node, nc_object& object)
{
    return svc_resp(node, object, write_request, request_data_size);
}

bool svc_rd_resp(drive_node& node, nc_object& object)
{
    const uint8_t* answer = awaits_acyclic_answer(node, object) ? node.acyclic.response.data
                                                                : slot_of(node, object).input.response.data;
    if (svc_resp(node, object, read_request, acyclic_data_size))
        return true;
    std::memcpy(channel_of(node, object).service_data, answer, request_data_size);
    return false;
}

/// Programs that read all the time would fill the network trace.
void leave_out_of_trace(drive_node& node, const nc_object& object, uint16_t par_id)
{
    global_block& manager = manager_of(node);
    if (!(object.command_argument & action_flag::without_trace) || !parid_ok_for_NoNetTrace(manager, par_id))
        return;
    if (uses_cyclic_slot(node))
        node.slot[object.channel].trace_on_error = 1;
    else
        node.acyclic.trace_on_error = 1;
    // The first such read leaves a mark in the entry that the start-up made for it.
    if (const void* entry = manager.trace.startup_entry) {
        constexpr size_t value_of_entry = 2;
        static_cast<nc_net_trace_rec*>(const_cast<void*>(entry))->data[value_of_entry] = 1;
        manager.trace.startup_entry = nullptr;
    }
}

progress end_service(nc_object& object, uint16_t answer)
{
    object.command_step = begin;
    publish(object.service_part->answer, answer);
    return finished;
}

progress fail_service(drive_node& node, nc_object& object)
{
    write_and_clear_ncobj_cmd_err_rec(node, object);
    return end_service(object, service_answer::error);
}

uint16_t error_of_request(const nc_object& object)
{
    const nc_service_req& request = request_of(object);
    if (request.par_id == 0)
        return error::service_parameter_id_zero;
    if (reserved_for_library(request.par_id) && !(object.command_argument & action_flag::library))
        return error::parameter_reserved_for_library;
    return !is_text(object) && !request.data_address ? error::service_data_address_zero : 0;
}

/// A long value is announced by its length; what the user has of it starts at `value`.
void begin_long_value(long_value& value, uint32_t length, void* start, uint32_t room)
{
    value.remaining = length;
    value.next = static_cast<uint8_t*>(start);
    value.room = room;
}

/// Puts the value, or the length of a long one, into the data of the first request.
uint16_t prepare_write(drive_node& node, nc_object& object)
{
    channel_record& channel = channel_of(node, object);
    const global_block& manager = manager_of(node);
    nc_service_req& request = request_of(object);
    uint16_t length = 0;
    uint32_t room = 0;
    void* start = request.data_address;
    std::memset(channel.service_data, 0, sizeof channel.service_data);
    if (is_text(object)) {
        char text[sizeof request.text + 1] = {};
        std::memcpy(text, request.text, sizeof request.text);
        if (const uint16_t number =
                convert_text_to_wr_dat(manager, request.par_id, text, channel.service_data, length))
            return number;
        start = request.text;
        room = std::strlen(text);
    } else {
        copy_service_par_dat(manager, request.par_id, request.data_address, channel.service_data, length);
        room = length;
    }
    channel.service = {};
    if (length > request_data_size) {
        begin_long_value(channel.service, length, start, room);
        std::memcpy(channel.service_data, &channel.service.remaining, sizeof channel.service.remaining);
    }
    return 0;
}

progress begin_service(drive_node& node, nc_object& object)
{
    const uint16_t par_id = request_of(object).par_id;
    uint16_t number = error_of_request(object);
    if (number == 0 && is_write(object))
        number = prepare_write(node, object);
    if (number != 0) {
        channel_of(node, object).error = {par_id, number, reserved_request::of_service};
        return fail_service(node, object);
    }
    if (!is_write(object))
        leave_out_of_trace(node, object, par_id);
    switch (is_write(object) ? svc_wr_requ(node, object, par_id) : svc_rd_requ(node, object, par_id)) {
    case placed::yes: object.command_step = await_first; return busy;
    case placed::later: return busy;
    default: return fail_service(node, object);
    }
}

/// Gives a short value to the user, or prepares to receive a long one.
uint16_t take_first_answer(drive_node& node, nc_object& object)
{
    channel_record& channel = channel_of(node, object);
    const global_block& manager = manager_of(node);
    const nc_service_req& request = request_of(object);
    const uint16_t length = len_par_dat(manager, request.par_id);
    channel.service = {};
    if (length != no_descriptor && length > request_data_size) {
        uint32_t announced;
        std::memcpy(&announced, channel.service_data, sizeof announced);
        announced = std::min<uint32_t>(announced, length);
        char* text = object.service_part->text;
        if (is_text(object)) {
            constexpr size_t text_size = sizeof request.text;
            std::memset(text, 0, text_size);
            begin_long_value(channel.service, announced, text, text_size - 1);
        } else {
            begin_long_value(channel.service, announced, request.data_address, announced);
        }
        return 0;
    }

    uint16_t copied = 0;
    if (!is_text(object)) {
        copy_service_par_dat(manager, request.par_id, channel.service_data, request.data_address, copied);
        return 0;
    }
    char text[parameter_text_size];
    if (const uint16_t number = convert_rd_dat_to_text(manager, request.par_id, channel.service_data, text,
                                                       copied, real_text::exact))
        return number;
    char* shown = object.service_part->text;
    std::memset(shown, 0, sizeof request.text);
    std::memcpy(shown, text, std::min(std::strlen(text), sizeof request.text - 1));
    return 0;
}

progress finish_first_request(drive_node& node, nc_object& object)
{
    channel_record& channel = channel_of(node, object);
    const uint16_t par_id = request_of(object).par_id;
    if (channel.error.number != 0)
        return fail_service(node, object);
    if (!is_write(object)) {
        if (const uint16_t number = take_first_answer(node, object)) {
            channel.error = {par_id, number, 0};
            return fail_service(node, object);
        }
    }
    if (channel.service.remaining == 0)
        return end_service(object, par_id);
    object.command_step = send_segment;
    return busy;
}

uint32_t segment_length(const long_value& value)
{
    return std::min<uint32_t>(value.remaining, request_data_size);
}

placed place_segment(drive_node& node, nc_object& object)
{
    channel_record& channel = channel_of(node, object);
    const bool last = channel.service.remaining <= request_data_size;
    if (!is_write(object))
        return svc_rd_requ(node, object, last ? parid::read_last_block_segment : parid::read_block_segment);
    std::memset(channel.service_data, 0, sizeof channel.service_data);
    std::memcpy(channel.service_data, channel.service.next,
                std::min(segment_length(channel.service), channel.service.room));
    return svc_wr_requ(node, object, last ? parid::write_last_block_segment : parid::write_block_segment);
}

void take_segment(channel_record& channel, bool write)
{
    long_value& value = channel.service;
    const uint32_t length = segment_length(value);
    const uint32_t used = std::min(length, value.room);
    if (!write)
        std::memcpy(value.next, channel.service_data, used);
    value.next += used;
    value.room -= used;
    value.remaining -= length;
}

} // namespace

progress cmd_service(drive_node& node, nc_object& object)
{
    const auto still_waits = is_write(object) ? svc_wr_resp : svc_rd_resp;
    channel_record& channel = channel_of(node, object);
    if (object.command_step == begin)
        return begin_service(node, object);

    if (object.command_step == await_first) {
        if (still_waits(node, object))
            return busy;
        if (finish_first_request(node, object) == finished)
            return finished;
    }
    if (object.command_step == await_segment) {
        if (still_waits(node, object))
            return busy;
        if (channel.error.number != 0)
            return fail_service(node, object);
        take_segment(channel, is_write(object));
        if (channel.service.remaining == 0)
            return end_service(object, request_of(object).par_id);
        object.command_step = send_segment;
    }
    if (take_turn(node, object) != turn::taken)
        return busy;
    switch (place_segment(node, object)) {
    case placed::yes: object.command_step = await_segment; return busy;
    case placed::later: return busy;
    default: return fail_service(node, object);
    }
}

} // namespace nc_manager
