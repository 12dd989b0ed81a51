/// The cyclic parameter channel: one request per drive channel travels with the cyclic frames, its answer arrives in a
/// later network cycle. Used by the commands of the NC task, one step a cycle, and by the start-up.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

enum request_type : uint8_t
{
    read_request = 0,
    write_request = 1
};

/// With this in place of the parameter, the answer is an error {u16 number, u32 info}.
inline constexpr uint16_t error_answer = 0xFFFF;

/// Places the request whose parameter and data the caller has written into the slot. Returns true when refused, with
/// the reason in `error`.
Failed cyc_par_requ(drive_node& node, nc_err_rec& error, request_type type, uint8_t value, uint8_t channel);

/// Looks for the answer, once a cycle. Returns true while it still waits. Returns false when it has been ended by an
/// answer, an error answer or a time-out; the slot's `response_par_id` tells which.
bool cyc_par_resp(drive_node& node, nc_err_rec& error, uint8_t channel);

/// Reads the error that an error answer carries in its data bytes.
void read_error_answer(const uint8_t* data, nc_err_rec& error);

} // namespace nc_manager
