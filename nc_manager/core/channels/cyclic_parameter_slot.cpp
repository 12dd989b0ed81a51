/*
 * Carries one parameter request at a time over a slot of the cyclic frames and matches the answer
 * to it by sequence number. The caller fills in the parameter and data, cyc_par_requ sends them
 * and marks the slot busy, and cyc_par_resp is then polled until it returns false. An answer, an
 * error answer or a time-out ends the request and frees the slot.
 */
#include "core/channels/cyclic_parameter_slot.h"

#include "core/state/network_trace.h"
#include "error_numbers.h"
#include "publish.h"

#include <cstring>

namespace nc_manager
{
namespace
{

void trace_request(const drive_node& node, const parameter_slot& slot, uint8_t channel)
{
    const cyc_par_chan& request = slot.output.request;
    const bool write = request.command & write_request;
    wr_net_trace(manager_of(node),
                 write ? node.trace_code.cyclic_write_request : node.trace_code.cyclic_read_request, &request,
                 request.command, request.sequence, slot.trace_value, channel);
}

void trace_response(const drive_node& node, const parameter_slot& slot, uint8_t channel)
{
    const cyc_par_chan& response = slot.input.response;
    const bool write = response.command & write_request;
    wr_net_trace(manager_of(node),
                 write ? node.trace_code.cyclic_write_response : node.trace_code.cyclic_read_response,
                 &response, response.command, response.sequence, slot.trace_value, channel);
}

// With `trace_on_error` set, cyc_par_requ has not traced the request. A good answer then leaves no
// trace, while an error answer enters the request late, just before its response.
void trace_answer(const drive_node& node, const parameter_slot& slot, uint8_t channel)
{
    if (slot.trace_on_error) {
        if (slot.response_par_id != error_answer)
            return;
        trace_request(node, slot, channel);
    }
    trace_response(node, slot, channel);
}

} // namespace

// The info follows the number without padding, where it may be unaligned, so both are copied as
// bytes.
void read_error_answer(const uint8_t* data, nc_err_rec& error)
{
    std::memcpy(&error.number, data, sizeof error.number);
    std::memcpy(&error.info, data + sizeof error.number, sizeof error.info);
}

Failed cyc_par_requ(drive_node& node, nc_err_rec& error, request_type type, uint8_t value, uint8_t channel)
{
    parameter_slot& slot = node.slot[channel];
    if (slot.busy) {
        error.par_id = slot.par_id;
        error.number = type == read_request ? error::cyclic_read_slot_busy : error::cyclic_write_slot_busy;
        slot.trace_on_error = 0;
        return true;
    }

    cyc_par_chan& request = slot.output.request;
    request.par_id = slot.par_id;
    // The base must leave bit 0 clear, because the traces and the time-out error tell a write from
    // a read by that bit.
    request.command = type + slot.command_base;
    uint8_t sequence = request.sequence + 1;
    if (sequence == slot.input.response.sequence)
        ++sequence; // the numbers have come round in a long silence: the old answer would be taken for that to the new request
    publish(request.sequence, sequence); // the drive takes the request when this byte changes
    slot.busy = 1;
    slot.trace_value = value;
    slot.start_cycle = manager_of(node).cycle_counter;
    if (!slot.trace_on_error)
        trace_request(node, slot, channel);
    return false;
}

bool cyc_par_resp(drive_node& node, nc_err_rec& error, uint8_t channel)
{
    parameter_slot& slot = node.slot[channel];
    const cyc_par_chan& response = slot.input.response;
    // The cast takes the difference modulo 65536: a 16-bit counter that has gone from 65530 to 4
    // gives 10.
    slot.elapsed = static_cast<uint16_t>(manager_of(node).cycle_counter - slot.start_cycle);

    if (response.sequence != slot.output.request.sequence) {
        // With a limit of 10 cycles, the request still waits at 10 and times out at 11.
        if (slot.elapsed <= node.cyclic_timeout_cycles)
            return true;
        const bool write = slot.output.request.command & write_request;
        error = {slot.par_id, write ? error::cyclic_write_timeout : error::cyclic_read_timeout,
                 node.cyclic_timeout_cycles * node.cycle_us};
        // Without this the caller would see the parameter, or the error mark, of an earlier
        // answer.
        slot.response_par_id = 0;
    } else {
        slot.response_par_id = response.par_id;
        if (response.par_id == error_answer) {
            error.par_id = slot.par_id;
            read_error_answer(response.data, error);
        }
        trace_answer(node, slot, channel);
    }
    slot.busy = 0;
    slot.trace_on_error = 0;
    return false;
}

} // namespace nc_manager
