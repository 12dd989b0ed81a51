/*
 * Carries out work that would hold up the cyclic tasks. nc_man reads one message after the other
 * from message_fifo and execute picks the job by its code, so a job that waits, for instance for a
 * drive's answer, delays those queued behind it. Many jobs report back through fields in the
 * requester's structure or in the shared records, which are published after the data they announce
 * has been written. Where a cyclic step waits for such a field, the job has to publish it on
 * failure as well.
 */
#include "entrances/cyclic/idle_jobs.h"

#include "actions.h"
#include "core/channels/acyclic_parameter_channel.h"
#include "core/channels/net_phase.h"
#include "core/commands/command_reset.h"
#include "core/safety/safety_log.h"
#include "core/state/error_entry.h"
#include "core/state/idle_task.h"
#include "core/state/network_trace.h"
#include "core/state/startup_steps.h"
#include "core/texts/message_text.h"
#include "entrances/clients/library_services.h"
#include "entrances/test_link/test_link.h"
#include "kernel.h"
#include "network/drive_startup/drive_startup.h"
#include "network/hardware/hardware_request.h"
#include "network/interfaces/task_class_functions.h"
#include "network/trace/trace_commands.h"
#include "network/transfer/transfer_jobs.h"
#include "parameter_ids.h"
#include "publish.h"

#include <cstring>

namespace nc_manager
{
namespace
{

/// The text is composed in a copy when the requester's structure may change meanwhile.
void compose_text(global_block& manager, nc_msg_text_req& request, nc_msg_text_req* copy)
{
    // With a copy, lines is published last, so a requester that waits for it finds the status
    // already in place.
    message_text(manager, copy ? *copy : request);
    if (copy != nullptr) {
        request.status = copy->status;
        publish(request.lines, copy->lines);
    }
}

void start_all_drives(global_block& manager, startup_state kind)
{
    manager.state = startup_state::running_in_idle_task;
    BasisInitExecute(manager, kind);
    BasisInitEpilogue(manager, kind);
    publish(manager.state, startup_state::finished_by_idle_task);
}

void start_drive(global_block& manager, drive_node& node, int16_t start_step)
{
    nc_err_rec error{};
    // A true result takes the drive out of operation whether or not an error was recorded; number
    // 0 merely means there is nothing to enter.
    if (NetworkInit(manager, node, error, start_step)) {
        if (error.number != 0)
            write_err_rec_all(node, error, true);
        take_out_of_operation(manager, node, net_phase::off);
    }
}

void read_boot_state(drive_node& node)
{
    constexpr uint8_t trace_value = 6;
    constexpr uint8_t retries = 0;
    nc_err_rec error{};
    // Cleared first, so that a failed read leaves 0, which take_boot_state treats as a drive
    // without an answer. The answer is published in both cases, or the node's step would go on
    // waiting.
    node.boot_state = 0;
    if (!acyc_requ_wait_resp(node, error, parid::boot_state, read_request, 0, sizeof node.boot_state,
                             trace_value, 0, retries))
        std::memcpy(&node.boot_state, node.acyclic.response.data, sizeof node.boot_state);
    publish(node.reinit.idle_request, idle_request::answered);
}

void save_network_trace(global_block& manager, drive_node& node, nc_object* object)
{
    ncNET_GLOBAL& global = *manager.net_global;
    global.save_error = no_error;
    rzt_cmd_save_network_trace(manager, global.save_error, global.save);
    if (global.save_error.number != 0) {
        write_err_rec_into_NcObjects_and_NetTrace(node, global.save_error, object);
        publish(global.save.error, 1);
    }
}

void create_data_module(global_block& manager, nc_data_module_req& request, const nc_object* object)
{
    nc_err_rec error{};
    rzt_cmd_create_datmo(manager, error, request);
    if (error.number == 0)
        return;
    // The record has to be complete before the flag tells the requester to read it.
    request.error_record = error;
    publish(request.error, 1);
    if (object != nullptr)
        write_ncman_err_net_trace(node_of(*object), error, static_cast<uint8_t>(object->object_type),
                                  static_cast<uint8_t>(object->channel));
    else
        write_global_ncman_err_net_trace(manager, error);
}

/// The library's cyclic-data function runs in the manager's function of a task class. There is one for all classes: a later
/// installation replaces it everywhere.
void install_library_function(global_block& manager, mc_install_function_req& request, nc_err_rec& error)
{
    mc_cyc_us_task& task = task_of_class(manager, request.task_class);
    if (task.installed == nullptr) {
        // For the manager's own task class nothing is installed here; for another class a failure
        // ends the job before the function is entered.
        if (request.task_class != manager.nc_task_class &&
            install_mc_taskclass_function(manager, task, error, request.task_class)) {
            write_global_ncman_err_net_trace(manager, error);
            publish(request.status, library_function_status::failed);
            return;
        }
        set_library_function(manager, task, {.call = request.function, .argument = request.argument});
    }
    publish(request.status, library_function_status::installed);
}

void lock_for_library(nc_object& object, uint32_t action)
{
    // The lock is the top bit of busy, and the other bits are kept: 0x03 becomes 0x83 and then
    // 0x03 again. Other actions change nothing.
    constexpr uint8_t locked = 0x80;
    if (action == ncSWITCH_ON)
        object.busy |= locked;
    if (action == ncSWITCH_OFF)
        object.busy &= static_cast<uint8_t>(~locked);
}

/// A command may be dropped with its drive while its job waits. Its owner has been told that nothing was done.
bool is_still_wanted(const nc_object& object) { return object.command_flags & command_flag::requested; }

void execute(global_block& manager, const nc_idle_msg& message)
{
    // The code alone tells what a, b and c hold: a pointer to be cast or a plain number. Whoever
    // posts a message has to match the types used in its case; network_init, for example, takes a
    // node in a and the start step as a number in b.
    const auto& [code, a, b, c] = message;
    switch (code) {
    case idle_job::link_init:
        nclink_init(manager);
        // The request goes before the pending flag. In the opposite order the link task could run
        // in between, find a request that isn't pending and post the job a second time.
        manager.info.link_request = 0;
        manager.link_pending = 0;
        break;
    case idle_job::link_command: nclink_cmd_exe(manager); break;
    case idle_job::module_command:
        rzt_command_execute(manager, *a.as<drive_node>(), *b.as<nc_object>(), *c.as<nc_module_object>());
        break;
    case idle_job::message_text:
        compose_text(manager, *a.as<nc_msg_text_req>(), b.as<nc_msg_text_req>());
        break;
    case idle_job::basis_init: start_all_drives(manager, static_cast<startup_state>(a.value)); break;
    case idle_job::hprio_module_command:
        // Cleared before the commands run, so that a command arriving during the run can be
        // announced by a new message.
        manager.hprio_message_posted = 0;
        rzt_hprio_command_execute(manager, nullptr);
        break;
    case idle_job::load_init_parameters:
        // A dropped command is skipped, but the step is still set to done, so that nobody waits
        // for a job that has left the queue.
        if (is_still_wanted(*b.as<nc_object>()))
            rzt_cmd_load_init_par(manager, *a.as<drive_node>(), *b.as<nc_object>());
        publish(b.as<nc_object>()->command_step, idle_step::done);
        break;
    case idle_job::network_init:
        start_drive(manager, *a.as<drive_node>(), static_cast<int16_t>(b.value));
        break;
    case idle_job::read_boot_state: read_boot_state(*a.as<drive_node>()); break;
    case idle_job::save_init_parameters:
        if (is_still_wanted(*b.as<nc_object>()))
            rzt_cmd_save_whole_init_par(manager, *a.as<drive_node>(), *b.as<nc_object>());
        publish(b.as<nc_object>()->command_step, idle_step::done);
        break;
    case idle_job::multi_axis_trace_command:
        rzt_mutrc_command_execute(manager, *a.as<nc_object>(), *b.as<MultiAxTrace>());
        break;
    case idle_job::save_network_trace:
        save_network_trace(manager, *a.as<drive_node>(), b.as<nc_object>());
        break;
    case idle_job::create_data_module:
        create_data_module(manager, *a.as<nc_data_module_req>(), b.as<nc_object>());
        break;
    case idle_job::reset_network_trace: rzt_cmd_reset_network_trace(manager, *manager.net_global); break;
    case idle_job::hprio_module_command_direct:
        rzt_hprio_command_not_in_fifo_execute(manager, *a.as<drive_node>(), *b.as<nc_object>(),
                                              *c.as<nc_module_object>());
        break;
    case idle_job::install_library_function:
        install_library_function(manager, *a.as<mc_install_function_req>(), *b.as<nc_err_rec>());
        break;
    case idle_job::setup_parameter_table:
        rzt_cmd_setup_ini_apt_par(manager, *a.as<nc_object>(), *b.as<DRX40AXIS_typ>(),
                                  *c.as<parameter_list>());
        publish(a.as<nc_object>()->command_step, idle_step::done);
        break;
    case idle_job::read_safety_log: read_safety_logger(manager); break;
    case idle_job::read_hardware_information: rzt_read_drive_hw_info_all_ncmod(manager); break;
    case idle_job::lock_for_library: lock_for_library(*a.as<nc_object>(), b.value); break;
    }
}

} // namespace

void nc_man(void* argument)
{
    global_block& manager = *static_cast<global_block*>(argument);
    for (;;) {
        nc_idle_msg message{};
        // A result other than 0 brought no message, and the loop reads again with a cleared one.
        if (RtkReadFifo(manager.message_fifo, &message, sizeof message, -1) == 0)
            execute(manager, message);
    }
}

} // namespace nc_manager
