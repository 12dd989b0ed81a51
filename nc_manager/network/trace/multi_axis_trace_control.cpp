// The part of a multi-axis trace that belongs to the NC cycle: all recorders start and trigger with the same frames.

#include "core/commands/command_queue.h"
#include "core/commands/idle_job_step.h"
#include "core/commands/module_commands.h"
#include "core/state/error_entry.h"
#include "core/state/locks.h"
#include "core/state/object_parts.h"
#include "drive_status.h"
#include "network/trace/multi_axis_trace.h"

namespace nc_manager
{
namespace
{

parameter_slot& slot_of_recorder(const nc_object& object) { return node_of(object).slot[object.channel]; }

void set_bit(const nc_object& object, uint8_t bit)
{
    parameter_slot& slot = slot_of_recorder(object);
    slot.command_base |= bit;
    slot.output.request.command |= bit;
}

void clear_bits(const nc_object& object) { clear_trace_bits(slot_of_recorder(object)); }

// Leaves out the trigger's recorder, unlike `for_all_recorders`; the callers treat it separately
// because its trigger bit depends on the configuration.
template <typename Action>
void for_each_recorder(const multi_axis_trace& trace, Action action)
{
    for (unsigned i = 0; i < trace.record_count; ++i)
        action(*trace.record[i].object);
}

// Ends with no command, so the bits are cleared in one cycle only and a later start bit is not
// removed again.
void mutrc_obj_network_command_reset_bits(multi_axis_trace& trace)
{
    for_each_recorder(trace, clear_bits);
    if (trace.trigger.object)
        clear_bits(*trace.trigger.object);
    trace.network_command = multi_axis_trace::no_command;
}

void mutrc_obj_network_command_set_start_bit(multi_axis_trace& trace)
{
    const auto start = [](const nc_object& object) { set_bit(object, cyclic_command::trace_start); };
    for_each_recorder(trace, start);
    if (trace.trigger.object)
        start(*trace.trigger.object);
    // The trigger step follows in the next cycle at the earliest, since `run_network_command` does
    // one step per call.
    trace.network_command = multi_axis_trace::set_trigger_bit;
}

// Stays the pending command until the trigger's drive reports its condition, and is tried again in
// every cycle. Without a trigger recorder there is no wait, and the bit is set in the cycle after
// the start bit.
void mutrc_obj_network_command_set_trigger_bit(multi_axis_trace& trace)
{
    const nc_object* trigger = trace.trigger.object;
    if (trigger && !(node_of(*trigger).status[trigger->channel].status_word & drive_status::TRACE_CONDITION))
        return; // the condition has not come true yet
    const auto start = [](const nc_object& object) { set_bit(object, cyclic_command::trace_trigger); };
    for_each_recorder(trace, start);
    if (trigger && trace.config.trigger_delay > 0)
        start(*trigger);
    trace.network_command = multi_axis_trace::no_command;
}

void run_network_command(multi_axis_trace& trace)
{
    switch (trace.network_command) {
    case multi_axis_trace::clear_bits: mutrc_obj_network_command_reset_bits(trace); break;
    case multi_axis_trace::set_start_bit: mutrc_obj_network_command_set_start_bit(trace); break;
    case multi_axis_trace::set_trigger_bit: mutrc_obj_network_command_set_trigger_bit(trace); break;
    }
}

/// A command that the idle task has never got has not said itself that it failed.
void show_failure(const nc_object& object, multi_axis_trace& trace)
{
    switch (object.command_state) {
    case module_state::start:
        // With polling on, the status must stay, because the status reads still follow the
        // recorders until they end.
        if (!(trace.flags &
              multi_axis_trace::poll_status)) // else some recorders have started and are being stopped
            trace.status = 0;
        break;
    case module_state::upload:
    case module_state::load_configuration:
    // Shows an error only if the data were not finished: `done` = 1 gives 0, `done` = 0 gives 1.
    case module_state::save_configuration: trace.save.error = !trace.save.done; break;
    }
}

void finish_command(global_block& manager, nc_object& object, multi_axis_trace& trace)
{
    if (trace.error.number != 0) {
        show_failure(object, trace);
        // The error goes to the object that asked for the command, or to the trace object if none
        // is entered.
        write_err_rec(trace.requester ? *trace.requester : object, trace.error);
        trace.error = no_error;
    }
    // A trace stays active beyond its start command, because polling is on by then. It is cleared
    // by the first command that ends with polling off, normally the status read that finds all
    // recorders finished.
    if (!(trace.flags & multi_axis_trace::poll_status) && manager.active_trace == object.channel + 1) {
        manager.active_trace = 0;
        if (&trace != manager.multi_axis_trace)
            manager.multi_axis_trace->status = 0; // was blocked by this one
    }
    // Later commands that the trace gives itself report to its own object, unless another
    // requester is entered.
    trace.requester = &object;
    // Comes last: the object can take its next command from here on, and the error has already
    // been read.
    release_command(object);
}

void run_command(global_block& manager, nc_object& object, multi_axis_trace& trace)
{
    if (!(object.command_flags & command_flag::requested))
        return;
    // Asked again in each cycle until the idle task is through; only then are error and locks
    // dealt with.
    if (idle_job_ended(manager, object, trace.error, idle_job::multi_axis_trace_command, &object, &trace))
        finish_command(manager, object, trace);
}

void serve_flags(global_block& manager, nc_object& object, multi_axis_trace& trace)
{
    // If the command can't be placed, the flag stays and the next cycle tries again.
    if ((trace.flags & multi_axis_trace::stop_wanted) && start_command(manager, object, module_state::stop)) {
        trace.flags &= ~multi_axis_trace::stop_wanted;
        // Lets the status read repeat the stop while recorders are still running.
        manager.trace_stop_requested = 1;
    }
    if (!(trace.flags & multi_axis_trace::poll_status))
        return;
    // An interval of 100 counts down for 100 cycles and asks for the status in the next one. If
    // that command can't be placed, the countdown stays at 0 and each cycle tries again.
    if (trace.poll_countdown != 0)
        --trace.poll_countdown;
    else if (start_command(manager, object, module_state::read_status))
        trace.poll_countdown = trace.poll_interval;
}

void mutrc_obj_command_execute(global_block& manager, nc_object* object)
{
    // Either of the two trace objects may be absent.
    if (!object)
        return;
    auto& trace = static_cast<multi_axis_trace&>(*reinterpret_cast<MultiAxTrace*>(object->user_structure));
    run_network_command(trace);
    run_command(manager, *object, trace);
    // Comes after `run_command`, so a command that ends in this cycle can be followed at once by a
    // stop or a status read.
    serve_flags(manager, *object, trace);
}

} // namespace

void mutrc_command_execute(global_block& manager)
{
    // One lock covers both traces, as each of them can change the active trace and the stop
    // request that they share.
    const CriticalSectionGuard guard(manager.global_data);
    mutrc_obj_command_execute(manager, manager.trace_object);
    mutrc_obj_command_execute(manager, manager.diagnostics.trace_object);
}

} // namespace nc_manager
