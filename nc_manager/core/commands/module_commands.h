/// Commands of the module objects. Each drive channel has one: it carries what cannot run as a short step of the NC cycle,
/// that is the channel's recorder, transfers of data blocks and the saving of set-up results. Most of it is handed to
/// the idle task and only watched here.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// `nc_object::command_state` and `hprio_state` of module and trace objects.
namespace module_state
{
inline constexpr uint16_t start = 600;
inline constexpr uint16_t stop = 601;
inline constexpr uint16_t prepare_upload = 602;
inline constexpr uint16_t upload_buffer = 603;
inline constexpr uint16_t report_error = 604;
inline constexpr uint16_t read_status = 605;
inline constexpr uint16_t transfer_block = 606; ///< urgent
inline constexpr uint16_t save_setup = 413;     ///< urgent
inline constexpr uint16_t upload = 609;
inline constexpr uint16_t load_configuration = 610;
inline constexpr uint16_t save_configuration = 611;
} // namespace module_state

/// Further bit of the command flags of module objects.
namespace module_command_flag
{
inline constexpr uint8_t end_after_step = 4; ///< the node is started again: the lock stays taken
}

/// Runs one cycle of a channel's module object, inside "Drx40GlVarCritS".
void mod_command_execute(global_block& manager, drive_node& node, nc_object& object);

/// Lets the module object of the channel serve the transfer that stands in the requester's axis record; while it serves
/// another one, the request waits. With `at_once` it takes its first step now.
void hand_over_transfer(global_block& manager, drive_node& node, nc_object& requester, bool at_once);

/// Passes the urgent command of a module object on.
void transfer_hprio_mod_cmd_to_nc_idle_task(global_block& manager, drive_node& node, nc_object& object);

/// Lets the axis start set-up functions and save results again.
void end_setup_save(nc_axis_record& record);

/// Starts a normal command of a module or trace object, which the idle task does. Returns false when another one runs.
bool start_command(const global_block& manager, nc_object& object, uint16_t state);

/// Keeps the channel's frames from starting or triggering its recorder any longer.
void clear_trace_bits(parameter_slot& slot);

} // namespace nc_manager
