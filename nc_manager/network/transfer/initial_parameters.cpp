#include "network/transfer/initial_parameters.h"

#include "configuration_module.h"
#include "core/channels/cyclic_parameter_slot.h"
#include "core/channels/net_phase.h"
#include "core/configuration/drive_parameters.h"
#include "core/state/error_entry.h"
#include "core/state/logbook_entries.h"
#include "core/state/network_trace.h"
#include "core/state/participation.h"
#include "data_module.h"
#include "drive_status.h"
#include "error_numbers.h"
#include "kernel.h"
#include "network/drive_access/drive_waits.h"
#include "network/transfer/data_objects.h"
#include "network/transfer/table_parameters.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

/// `initial_parameters::state`
enum transfer_state : uint8_t
{
    next_parameter = 0,
    send = 1,
    await_answer = 2,
    ended = 5,
    source_failed = 10, ///< these two go on with the next parameter
    refused = 11,
    not_sent = 15, ///< these two end the channel
    no_answer = 16
};

/// `initial_parameters::source`, in this order
enum parameter_source : uint8_t
{
    configuration = 0,
    tables = 1,
    exhausted = 2
};

/// `initial_parameters::source_step` of the tables
enum table_step : uint8_t
{
    next_table = 0,
    await_encoder = 1,
    read_table = 2
};

/// The channel on which parameters are on their way. Its error record says why a source gives none.
struct channel_transfer
{
    global_block& manager;
    drive_node& node;
    const uint8_t channel;
    initial_parameters& parameters = node.initial[channel];
    nc_err_rec& error = node.channel_state[channel].error;

    void prepare_write(uint16_t par_id, const void* data, uint16_t length)
    {
        parameters.read = 0;
        parameters.par_id = par_id;
        parameters.length = static_cast<uint8_t>(length);
        std::memset(parameters.data, 0, sizeof parameters.data);
        std::memcpy(parameters.data, data, length);
    }

    void prepare_read(uint16_t par_id, uint8_t length)
    {
        parameters.read = 1;
        parameters.par_id = par_id;
        parameters.length = length;
        std::memset(parameters.data, 0, sizeof parameters.data);
    }
};

// --- configuration

/// Returns true when a parameter is ready.
bool DrxParInit_get_next_cfg_par(channel_transfer& job)
{
    initial_parameters& parameters = job.parameters;
    const uint8_t* const end = job.manager.drive_parameters_end;
    while (const uint8_t* const entry = parameters.configured) {
        parameters.configured = nullptr;
        uint16_t par_id = 0;
        if (end - entry >= static_cast<ptrdiff_t>(sizeof par_id)) {
            std::memcpy(&par_id, entry, sizeof par_id);
            if (par_id == 0)
                return false;
        }
        nc_cfg_parameter head;
        if (!drx_par_desc_valid(entry, end, sizeof parameters.data, job.error))
            return false;
        std::memcpy(&head, entry, sizeof head);
        const uint8_t* const value = entry + sizeof head;
        parameters.configured = value + head.length;
        if (head.selector > job.node.operating_system.version)
            continue;
        job.prepare_write(par_id, value, head.length);
        return true;
    }
    return false;
}

// --- parameter tables

/// The next object of this channel with tables. Returns false when there is none.
bool take_next_object(channel_transfer& job)
{
    initial_parameters& parameters = job.parameters;
    while (parameters.next_object < job.node.object_count) {
        nc_object& object = job.node.first_object[parameters.next_object++];
        if (object.channel != job.channel || object.depl_rec == nullptr ||
            object.depl_rec->drive_parameter_module.length == 0)
            continue;
        parameters.object = &object;
        parameters.list_position = object.depl_rec->drive_parameter_module.text;
        parameters.table_number = 0;
        return true;
    }
    return false;
}

/// The next name in the lists. Returns false when no table is left.
bool take_next_name(channel_transfer& job)
{
    initial_parameters& parameters = job.parameters;
    while (parameters.list_position != nullptr || take_next_object(job)) {
        const nc_xml_txt& list = parameters.object->depl_rec->drive_parameter_module;
        const char* const separator =
            string_copy_until_separator(parameters.table_name, sizeof parameters.table_name,
                                        parameters.list_position, list.text + list.length, ',', blanks::trim);
        parameters.list_position = separator != nullptr ? separator + 1 : nullptr;
        if (parameters.table_name[0] == '\0')
            continue;
        ++parameters.table_number;
        return true;
    }
    return false;
}

/// Returns false when there is none, or it cannot be used.
bool open_next_table(channel_transfer& job)
{
    if (!take_next_name(job))
        return false;
    object_data table;
    if (nc_get_datobj_data(job.manager,
                           {.name = job.parameters.table_name, .nc_type = data_module_type::parameter_table},
                           table, job.error)) {
        job.error.number += error::table_missing - error::data_module_missing;
        return false;
    }
    job.parameters.reader = reader_of(table.data, table.length);
    job.node.table_open_time = RtkReadUsecCounter();
    return true;
}

/// Parameters of the encoder are refused while it is being initialised.
bool encoder_is_busy(channel_transfer& job)
{
    constexpr uint32_t initialisation_runs = 0x20;
    constexpr uint32_t limit_us = 150000000;
    drive_node& node = job.node;
    uint32_t status;
    std::memcpy(&status, job.parameters.data, sizeof status);
    if ((status ^ node.last_general_status) & initialisation_runs)
        write_status4B_net_trace(node, static_cast<uint8_t>(job.parameters.object->object_type), job.channel,
                                 parid::general_status, status);
    node.last_general_status = status;
    if (!(status & initialisation_runs))
        return false;
    if (elapsed(node.table_open_time) < limit_us)
        return true;
    write_err_rec_into_NcObjects_and_NetTrace(node, {.number = error::encoder_init_timeout}, nullptr);
    return false;
}

void prepare_table_value(channel_transfer& job, const TableParameters& table, const table_value& value)
{
    if (value.fits_into_request()) {
        job.prepare_write(table.par_id(), value.data, value.length);
        return;
    }
    const uint32_t length = value.length;
    job.prepare_write(table.par_id(), &length, sizeof length);
    job.parameters.long_text = table.value();
    job.parameters.long_length = length;
}

/// Returns true when a parameter is ready.
bool DrxParInit_get_next_drx_par(channel_transfer& job)
{
    initial_parameters& parameters = job.parameters;
    TableParameters table(job.manager, job.node, parameters.reader, job.node.library_present);
    for (;;) {
        switch (parameters.source_step) {
        case next_table:
            if (!open_next_table(job))
                return false;
            parameters.source_step = await_encoder;
            job.prepare_read(parid::general_status, sizeof(uint32_t));
            return true;
        case await_encoder:
            if (encoder_is_busy(job)) {
                job.prepare_read(parid::general_status, sizeof(uint32_t));
                return true;
            }
            parameters.source_step = read_table;
            break;
        default:
            const table_reading found = table.next(job.error);
            table_value value;
            if (found == table_reading::parameter) {
                if (table.convert(value, job.error))
                    return false;
                prepare_table_value(job, table, value);
                return true;
            }
            // Behind a reserved parameter the table goes on, behind a fault in its text it doesn't.
            if (job.error.number == error::parameter_reserved_for_library)
                return false;
            parameters.source_step = next_table;
            if (found == table_reading::error)
                return false;
        }
    }
}

// --- one channel

/// Next 6 bytes of a long value; behind the end of its text they are zero.
void prepare_long_value(channel_transfer& job)
{
    initial_parameters& parameters = job.parameters;
    char piece[request_data_size] = {};
    const uint32_t length = std::min<uint32_t>(parameters.long_length, sizeof piece);
    const size_t text_length = strnlen(parameters.long_text, length);
    std::memcpy(piece, parameters.long_text, text_length);
    parameters.long_text += text_length;
    const bool last = parameters.long_length <= sizeof piece;
    parameters.long_length -= length;
    job.prepare_write(last ? parid::write_last_block_segment : parid::write_block_segment, piece, length);
}

/// Returns true when a parameter is ready.
bool DrxParInit_get_next_par(channel_transfer& job)
{
    initial_parameters& parameters = job.parameters;
    if (parameters.source == configuration) {
        if (DrxParInit_get_next_cfg_par(job))
            return true;
        if (job.error.number != 0)
            return false;
        parameters.source = tables;
    }
    if (parameters.source == tables) {
        if (DrxParInit_get_next_drx_par(job))
            return true;
        if (job.error.number != 0)
            return false;
        parameters.source = exhausted;
    }
    return false;
}

uint8_t take_next_parameter(channel_transfer& job)
{
    if (job.parameters.long_length != 0) {
        prepare_long_value(job);
        return send;
    }
    if (DrxParInit_get_next_par(job))
        return send;
    return job.error.number != 0 ? source_failed : ended;
}

uint8_t send_parameter(channel_transfer& job)
{
    const initial_parameters& parameters = job.parameters;
    parameter_slot& slot = job.node.slot[job.channel];
    slot.par_id = parameters.par_id;
    if (parameters.read)
        slot.trace_on_error = 1;
    else
        std::memcpy(slot.output.request.data, parameters.data, sizeof slot.output.request.data);
    const uint8_t object_type =
        parameters.object != nullptr ? static_cast<uint8_t>(parameters.object->object_type) : 0;
    return cyc_par_requ(job.node, job.error, parameters.read ? read_request : write_request, object_type,
                        job.channel)
               ? not_sent
               : await_answer;
}

uint8_t take_answer(channel_transfer& job)
{
    const parameter_slot& slot = job.node.slot[job.channel];
    if (job.error.number != 0) {
        job.parameters.long_length = 0; // the drive takes nothing more of a value that it has refused
        return slot.response_par_id != 0 ? refused : no_answer;
    }
    if (job.parameters.read)
        std::memcpy(job.parameters.data, slot.input.response.data, job.parameters.length);
    return next_parameter;
}

void report_error(channel_transfer& job)
{
    const initial_parameters& parameters = job.parameters;
    const bool channel_failed = parameters.state == not_sent || parameters.state == no_answer;
    if (parameters.source == tables && !channel_failed) {
        log_error(log_text("NC object '%s': Draxis Parameter table '%s' caused an error",
                           parameters.object->user_structure->name, parameters.table_name));
        write_err_rec_into_NcObjects_and_NetTrace(
            job.node, {.number = error::table_in_deployment_failed, .info = parameters.table_number},
            nullptr);
    }
    write_err_rec_into_NcObjects_and_NetTrace(job.node, job.error, nullptr);
    job.error = {};
}

void begin(drive_node& node)
{
    for (uint8_t channel = 0; channel < channels_per_node; ++channel) {
        node.initial[channel] = {};
        node.initial[channel].configured = node.configured_parameters[channel];
    }
}

/// One step on all channels of a drive. Returns true when it has to be called again.
bool step(global_block& manager, drive_node& node)
{
    bool again = false;
    for (uint8_t channel = 0; channel < channels_per_node; ++channel)
        again |= DrxParInit_transfer_par_channel(manager, node, channel);
    return again;
}

} // namespace

bool DrxParInit_transfer_par_channel(global_block& manager, drive_node& node, uint8_t channel)
{
    if (!node.channel_state[channel].exists)
        return false;
    channel_transfer job{manager, node, channel};
    uint8_t& state = job.parameters.state;
    for (;;) {
        switch (state) {
        case next_parameter: state = take_next_parameter(job); break;
        case send:
            state = send_parameter(job);
            if (state == await_answer)
                return true;
            break;
        case await_answer:
            if (node.slot[channel].busy && cyc_par_resp(node, job.error, channel))
                return true;
            state = take_answer(job);
            break;
        case source_failed:
        case refused:
            report_error(job);
            state = next_parameter;
            break;
        case not_sent:
        case no_answer:
            report_error(job);
            state = ended;
            break;
        default: return false;
        }
    }
}

void DrxParInit_transfer_par_AllNcMod(global_block& manager)
{
    for (drive_node& node : nodes(manager))
        if (takes_part(node))
            begin(node);
    step_all_until_done(manager, [&manager](drive_node& node) { return step(manager, node); });
}

void DrxParInit_transfer_par_NcMod(global_block& manager, drive_node& node)
{
    begin(node);
    while (step(manager, node))
        nc_sleep_minimim_time();
}

} // namespace nc_manager
