#include "network/drive_access/boot_parameters.h"

#include "core/channels/cyclic_parameter_slot.h"
#include "core/state/participation.h"
#include "drive_status.h"
#include "error_numbers.h"
#include "network/drive_access/drive_waits.h"
#include "network/drive_access/status_trace.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

boot_parameter& add(boot_parameter_list& list, uint16_t par_id, request_type type, uint8_t length)
{
    boot_parameter& entry = list.entry[std::min<uint16_t>(list.count, boot_parameter_list::capacity - 1)];
    if (list.count < boot_parameter_list::capacity)
        ++list.count;
    entry = {.par_id = par_id, .type = type, .length = length};
    return entry;
}

uint8_t* data_of(boot_parameter& entry)
{
    return entry.data ? static_cast<uint8_t*>(entry.data) : entry.value;
}

/// The next state after an answer.
uint8_t take_answer(const parameter_slot& slot, boot_parameter& entry)
{
    if (entry.type != read_request)
        return boot_transfer::sending;
    std::memcpy(data_of(entry), slot.input.response.data, entry.length);
    const bool differs = entry.compare && std::memcmp(data_of(entry), entry.expected, entry.length) != 0;
    return differs ? boot_transfer::value_differs : boot_transfer::sending;
}

/// Returns true when the answer is still on its way.
bool receive(drive_node& node, boot_parameter_list& list, nc_err_rec& error)
{
    boot_parameter& entry = list.entry[list.current];
    parameter_slot& slot = node.slot[entry.channel];
    if (slot.busy && cyc_par_resp(node, error, entry.channel))
        return true;
    if (error.number != 0) {
        list.state = slot.response_par_id != 0 ? boot_transfer::error_answer : boot_transfer::no_answer;
        return false;
    }
    list.state = take_answer(slot, entry);
    if (list.state == boot_transfer::sending)
        ++list.current;
    return false;
}

/// Returns true when a request is out.
Failed send(drive_node& node, boot_parameter_list& list, nc_err_rec& error)
{
    if (list.current >= list.count) {
        list.state = boot_transfer::done;
        return false;
    }
    boot_parameter& entry = list.entry[list.current];
    parameter_slot& slot = node.slot[entry.channel];
    slot.par_id = entry.par_id;
    if (entry.type == write_request)
        std::memcpy(slot.output.request.data, data_of(entry), entry.length);
    slot.trace_on_error = entry.trace_on_error;
    if (cyc_par_requ(node, error, static_cast<request_type>(entry.type), entry.trace_value, entry.channel)) {
        list.state = boot_transfer::refused;
        return false;
    }
    list.state = boot_transfer::waiting;
    return true;
}

bool not_synchronous(drive_node& node, nc_err_rec& error)
{
    error = {0, error::drive_not_synchronous, synchronisation_limit_ms / 1000};
    node.slot[0].busy = 0;
    return false;
}

/// The drive answers and its operating system, or its boot loader, has nothing more to prepare.
bool is_ready(uint32_t status)
{
    constexpr uint32_t still_starting = 0x10;
    return (status & general_status::READY) && !(status & still_starting);
}

bool receive_general_status(drive_node& node, boot_parameter_list& list, nc_err_rec& error, bool late)
{
    parameter_slot& slot = node.slot[0];
    if (slot.busy && cyc_par_resp(node, error, 0))
        return true;
    if (error.number != 0) {
        if (slot.response_par_id != 0 || late) {
            list.state = slot.response_par_id != 0 ? boot_transfer::error_answer : boot_transfer::no_answer;
            return false;
        }
        error = {};
    } else {
        uint32_t status;
        std::memcpy(&status, slot.input.response.data, sizeof status);
        trace_general_status(node, status);
        if (is_ready(status))
            return false;
        if (late)
            return not_synchronous(node, error);
    }
    list.state = boot_transfer::sending;
    return true;
}

bool request_general_status(drive_node& node, boot_parameter_list& list, nc_err_rec& error)
{
    parameter_slot& slot = node.slot[0];
    slot.par_id = parid::general_status;
    slot.trace_on_error = 1;
    if (cyc_par_requ(node, error, read_request, 0, 0)) {
        list.state = boot_transfer::refused;
        return false;
    }
    list.state = boot_transfer::waiting;
    return true;
}

} // namespace

void clear(boot_parameter_list& list) { list = {}; }

boot_parameter& add_read(boot_parameter_list& list, uint16_t par_id, uint8_t length, void* destination)
{
    boot_parameter& entry = add(list, par_id, read_request, length);
    entry.data = destination;
    return entry;
}

boot_parameter& add_write(boot_parameter_list& list, uint16_t par_id, uint8_t length, uint32_t value)
{
    boot_parameter& entry = add(list, par_id, write_request, length);
    std::memcpy(entry.value, &value, sizeof value);
    return entry;
}

bool BootCycParTransfer(drive_node& node, boot_parameter_list& list, nc_err_rec& error)
{
    if (list.state == boot_transfer::waiting && receive(node, list, error))
        return true;
    return list.state == boot_transfer::sending && send(node, list, error);
}

bool BootCycPar_WaitDriveSynchron(drive_node& node, boot_parameter_list& list, nc_err_rec& error)
{
    if (is_virtual(node))
        return false;
    const uint32_t status = node.slot[0].input.status_word;
    trace_status_word(node, status);
    const bool late = elapsed(node.wait_start) >= synchronisation_limit_ms * 1000;

    if (!(status & drive_status::SYNCHRONISED)) {
        if (late)
            return not_synchronous(node, error);
        if (list.state == boot_transfer::waiting) {
            node.slot[0].busy = 0;
            list.state = boot_transfer::sending;
        }
        return true;
    }
    switch (list.state) {
    case boot_transfer::waiting: return receive_general_status(node, list, error, late);
    case boot_transfer::sending: return request_general_status(node, list, error);
    default: return false;
    }
}

} // namespace nc_manager
