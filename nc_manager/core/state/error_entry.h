/// Entering errors into NC objects: every error of a drive, of the manager or of a function block becomes a record in the
/// error list of its object, is counted in the user structure and shown there while it is the oldest one that has not been
/// acknowledged.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

inline constexpr nc_err_rec no_error{};

/// Returns whether the number is that of a warning. A warning is shown like an error, but what it concerns goes on.
constexpr bool is_warning(uint16_t error_number) { return error_number >= 0x8000; }

/// Returns whether the number is that of an error which a function block of the motion library reports.
constexpr bool is_block_error(uint16_t error_number)
{
    return error_number >= 29200 && error_number <= 29699;
}

/// Fills an error record and returns true, for a function whose result true means "failed".
inline Failed refuse(nc_err_rec& error, uint16_t number, uint32_t info = 0)
{
    error = {.number = number, .info = info};
    return true;
}

/// Enters an error and never fails: a record for which the list has no room is lost, and the next acknowledge reports that.
void write_err_rec(nc_object& object, const nc_err_rec& record);

/// Service for the motion library: enters an error of a function block. Returns an NC status.
uint16_t EnterErrorRecord(MC_NC_LIST* manager, DRX40AXIS_typ* axis, const nc_err_rec* record);

/// Enters the record into every deployed axis and virtual axis of the node. With `trace` it also goes into the network
/// trace, once for the node.
void write_err_rec_all(drive_node& node, const nc_err_rec& record, bool trace);

/// Enters an error into the object or, without one, into all objects of the node, and into the network trace.
void write_err_rec_into_NcObjects_and_NetTrace(drive_node& node, const nc_err_rec& record, nc_object* object);

/// Enters and clears the error record of the object's channel.
void write_and_clear_ncobj_cmd_err_rec(drive_node& node, nc_object& object);

/// Fills number and parameter of the channel's error record, whose info stays, and enters it into the object.
void write_err_rec_cmd(drive_node& node, nc_object& object, uint16_t error_number, uint16_t par_id);

/// Takes the oldest error away and shows the next one.
void acknowledge_error(nc_object& object);

} // namespace nc_manager
