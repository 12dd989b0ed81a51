/*
 * Takes NC actions from several kinds of callers and leads each to the code that serves it. The
 * entrances check the object, write the network trace and set the caller flags;
 * ncaction_hw_execute then answers immediate actions without the object's lock and passes the
 * others to the urgent or the normal path. Both paths take a lock of the object first and then
 * enter the critical section of the global data, in which the command is prepared and queued. A
 * caller in the NC task class takes the first step itself if nothing on the channel is in the way.
 * An accepted status therefore doesn't mean that a command is finished.
 */
#include "entrances/actions/action_dispatcher.h"

#include "core/channels/parameter_types.h"
#include "core/commands/command_queue.h"
#include "core/commands/commands.h"
#include "core/commands/setup_parameters.h"
#include "core/state/error_entry.h"
#include "core/state/locks.h"
#include "core/state/network_trace.h"
#include "core/state/object_search.h"
#include "entrances/actions/action_call.h"
#include "error_numbers.h"
#include "function_block_ids.h"

#include <algorithm>

namespace nc_manager
{
namespace
{

constexpr uint16_t without_trace_entry = 1; ///< flag of CNC clients

uint8_t type_of(const nc_object& object) { return static_cast<uint8_t>(object.object_type); }
uint8_t channel_of(const nc_object& object) { return static_cast<uint8_t>(object.channel); }

bool runs_in_nc_class(const action_call& call)
{
    return callers_task_class(call) == call.manager.nc_task_class;
}

// The pointer comes from the calling program, so the entrances read no member of the object before
// this check.
bool is_usable(const nc_object* object) { return the_manager && isValidObject(*the_manager, object); }

void trace_status(const nc_object& object, uint16_t status)
{
    if (status != action_status::accepted)
        write_info_net_trace(node_of(object), type_of(object), channel_of(object), trace_info::action_status,
                             status);
}

/// Runs the action between two entries of the network trace.
uint16_t traced_action(nc_object& object, uint16_t info, uint16_t subject, uint16_t action, uint16_t flags)
{
    // Written before the action runs, so that entries which the action itself causes stand behind
    // it.
    write_info_net_trace(node_of(object), type_of(object), channel_of(object), info, subject, action);
    const uint16_t status = ncaction_hw_execute(&object, subject, action, flags);
    trace_status(object, status);
    return status;
}

/// Why the object's lock cannot be had.
uint16_t status_of_taken_lock(const action_call& call)
{
    // An enabled object's lock is held by another command. Without enabled, the lock says nothing
    // about a command, and the channel tells the reason.
    if (call.object.enabled)
        return action_status::busy;
    // The range is checked first because the channel is the index into channel_state.
    const bool channel_exists =
        call.object.channel < channels_per_node && call.node.channel_state[call.object.channel].exists;
    return channel_exists ? action_status::not_ready : action_status::channel_missing;
}

/// An object whose lock the caller has got may be out of operation all the same: its drive was lost since, or the
/// manager has never started. The lock then stays taken, as with every object that takes no commands.
bool is_out_of_operation(const action_call& call)
{
    if (call.object.object_type == nc_object_type::multi_axis_trace) // it belongs to no drive
        return call.manager.init_error.number != 0;
    return !call.object.enabled;
}

/// The first action on a node tells its drive that the controller is alive from now on.
void mark_node_in_use(drive_node& node)
{
    if (node.in_use)
        return;
    node.in_use = 1;
    node.live_sign_pending = 1;
}

// These commands have a lock and a queue of their own, so they are accepted while a normal command
// still holds command_lock.
bool is_urgent(uint16_t subject, uint16_t action)
{
    return ((subject == ncMOVE || subject == ncSETUP) && action == ncSTOP) ||
           (subject == ncBASIS_MOVE && action == ncHALT);
}

// --- axes that the test tool has to itself

/// The program may always end a movement. The others of these need nothing of the axis structure but what it reports.
bool is_always_served(uint16_t subject, uint16_t action)
{
    switch (subject) {
    case ncNETWORK:
    case ncNET_TRACE:
    case ncNC_SYS_RESTART: return true;
    // ncERROR_REACTION is the one message action that goes through the normal path as a command,
    // so it has to wait like other commands.
    case ncMESSAGE: return action != ncERROR_REACTION;
    case ncCONTROLLER: return action == ncSWITCH_OFF;
    default: return is_urgent(subject, action);
    }
}

/// The manager works on a copy of the axis structure, with other addresses and values than those of the program: that has to
/// wait, from the moment when the tool asks for the axis.
bool must_wait_for_tool(const action_call& call)
{
    // A caller that knows of the copy passes, as do the actions that are served in any case.
    return call.object.exclusive && !(call.flags & caller::knows_copy) &&
           !is_always_served(call.subject, call.action);
}

// --- urgent commands

uint16_t refusal_of_urgent(const action_call& call)
{
    if (is_axis(call.object))
        return action_status::accepted;
    if (call.object.object_type == nc_object_type::module_object)
        return action_status::subject_invalid;
    // A virtual axis takes ncMOVE with ncSTOP. A stop of ncSETUP is refused for its object type,
    // and ncBASIS_MOVE with ncHALT for its action.
    if (!is_virtual_axis(call.object) || call.subject == ncSETUP)
        return action_status::object_type_invalid;
    return call.action == ncSTOP ? action_status::accepted : action_status::action_invalid;
}

void show_setup_stop(DRX40AXIS_typ& axis)
{
    // Must come before the assignments: it is given the kind that is still running, which ncSTOP
    // then replaces.
    show_running_mode(axis, axis.setup.kind, ncSTOP);
    axis.setup.active = 1;
    axis.setup.kind = ncSTOP;
}

// Expects that the caller holds hprio_lock and is inside the critical section.
void prepare_urgent(const action_call& call)
{
    nc_object& object = call.object;
    switch (call.subject) {
    case ncSETUP:
        save_movement(object);
        object.hprio_state = command_state::setup_stop;
        show_setup_stop(setup_structure(object, call.flags & caller::alternative_structure));
        // The word has one bit for each object, so the bit is added and those of other objects
        // stay.
        status_of(call.node, object).identification_stop |= object.object_bit;
        break;
    case ncMOVE: begin_stop(call.node, object, command_state::stop, {ncMOVE_STOP, ncSTOP}); break;
    // is_urgent lets nothing but ncBASIS_MOVE with ncHALT get here.
    default: begin_stop(call.node, object, command_state::halt, {ncBASIS_MOVE, ncHALT}); break;
    }
}

uint16_t urgent_action(const action_call& call)
{
    if (const uint16_t refusal = refusal_of_urgent(call))
        return refusal;
    // The lock refuses a second urgent command for the object at once, before the critical section
    // is entered.
    if (!sem_alloc(call.object.hprio_lock, call.manager.command_locks))
        return status_of_taken_lock(call);

    const CriticalSectionGuard guard(call.manager.global_data);
    nc_object& object = call.object;
    if (is_out_of_operation(call)) {
        object.hprio_flags = 0; // a restart need not wait for this command
        return status_of_taken_lock(call);
    }
    channel_record& channel = call.node.channel_state[object.channel];
    prepare_urgent(call);
    // The flag is kept together with the subject, because the call's own flags are gone when this
    // function returns.
    object.hprio_subject = call.subject | (call.flags & caller::alternative_structure);
    queue_hprio_command(call.node, object);
    // The pending count already includes this command, so 1 means that it is alone. With others
    // before it, a normal command running or a caller in another task class, the command stays in
    // the queue for the NC cycle.
    if (channel.hprio.pending > 1 || channel.running || !runs_in_nc_class(call))
        return action_status::accepted;
    // A command that is finished with its first step leaves the queue here and frees its lock.
    // Otherwise it becomes the head, where the next step finds it.
    if (hprio_command_execute(call.node, object) == finished) {
        release_hprio_command(object);
        --channel.hprio.pending;
    } else {
        channel.hprio.head = object.index;
    }
    return action_status::accepted;
}

// --- all other commands

void queue_and_step(const action_call& call)
{
    nc_object& object = call.object;
    channel_record& channel = call.node.channel_state[object.channel];
    queue_command(call.node, object);
    // Unlike the urgent path, this one also stands back while an urgent command is pending on the
    // channel.
    if (channel.normal.pending > 1 || channel.hprio.pending != 0 || !runs_in_nc_class(call))
        return;
    if (command_execute(call.node, object) == finished) {
        release_command(object);
        --channel.normal.pending;
    } else {
        channel.normal.head = object.index;
        // Keeps urgent_action from taking a step of its own while this command is under way.
        channel.running = 1;
    }
}

uint16_t normal_action(const action_call& call)
{
    nc_object& object = call.object;
    // Chooses the serving function by object type. The pointer is compared again below, since axis
    // commands are queued differently from the others.
    const auto serve = [&]() -> outcome (*)(const action_call&) {
        switch (object.object_type) {
        case nc_object_type::axis:
        case nc_object_type::virtual_axis: return axis_action;
        case nc_object_type::module_object: return module_object_action;
        case nc_object_type::multi_axis_trace: return multi_axis_trace_action;
        default: return nullptr;
        }
    }();
    if (!serve)
        return action_status::subject_invalid;
    // Held from here until the command is finished, and given back below when nothing is to be
    // queued.
    if (!sem_alloc(object.command_lock, call.manager.command_locks))
        return status_of_taken_lock(call);

    const CriticalSectionGuard guard(call.manager.global_data);
    if (is_out_of_operation(call)) {
        object.command_flags = 0; // a restart need not wait for this command
        return status_of_taken_lock(call);
    }
    // The check in ncaction_hw_execute ran outside the critical section, so it is repeated inside.
    // The lock is given back here, because the object itself is in operation and must take later
    // commands.
    if (must_wait_for_tool(call)) { // it has asked since
        object.command_lock = 0;
        return action_status::busy;
    }
    // Clears what the previous command left, and must come before serve, which sets the new
    // command's state.
    object.command_step = 0;
    object.command_substep = 0;
    object.command_argument = call.action;
    const outcome result = serve(call);
    // The action is done or refused, so no later step would free the lock.
    if (!result.to_queue) {
        object.command_lock = 0;
        return result.status;
    }
    // Axis commands share the queue of their channel and may take their first step now. Commands
    // of module objects and of the multi-axis trace just raise a flag.
    if (serve == axis_action)
        queue_and_step(call);
    else
        object.command_flags |= command_flag::requested; // looked for in every cycle
    return action_status::accepted;
}

/// Type and length of a parameter, into the answer fields of the service request.
uint16_t parameter_information(const action_call& call)
{
    nc_service_req* request = call.object.service_part;
    if (!request)
        return action_status::subject_invalid;
    // Begins with the present values, so a field that info_par_dat doesn't set is written back
    // unchanged.
    uint16_t type_and_length[2] = {request->answer, request->info_length};
    info_par_dat(call.manager, request->par_id, type_and_length);
    request->answer = type_and_length[0];
    request->info_length = type_and_length[1];
    return action_status::accepted;
}

} // namespace

uint8_t callers_task_class(const action_call& call)
{
    const global_block& manager = call.manager;
    const uint32_t nc_class = manager.nc_task_class;
    // Stands for any class but that of the NC; callers compare the result with nc_task_class.
    const uint32_t other_class = nc_class + 1;
    // The caller's flags go before the system's answer, and outside_nc_class wins if both are set.
    if (call.flags & caller::outside_nc_class)
        return other_class;
    if (call.flags & caller::in_nc_class)
        return nc_class;
    const HxFunct& functions = manager.functions;
    // Without the function or a current program the class is unknown and counts as another one, so
    // the command is queued and not stepped here. While the hook runs, the smaller number counts:
    // with NC class 1 and task class 4 the result is 1.
    const uint32_t program = functions.TcGetCurrentProgramId ? functions.TcGetCurrentProgramId() : 0;
    const uint32_t task_class = program ? functions.cypGetTcNo(program) : other_class;
    // The library's begin hook is part of the NC cycle, whichever task runs it.
    return manager.hook_running ? std::min(task_class, nc_class) : task_class;
}

uint16_t ncaction_hw_execute(nc_object* object, uint16_t subject, uint16_t action, uint16_t flags)
{
    if (!is_usable(object))
        return action_status::object_invalid;
    const action_call call{manager_of(*object->module), node_of(*object), *object, subject, action, flags};
    // Checked before anything is changed: a refused action neither takes a lock nor marks the node
    // as in use.
    if (must_wait_for_tool(call))
        return action_status::busy;

    // A subject that is left with break goes on as a command: ncSERVICE with ncINFO is answered
    // here, with another action it takes a lock and is queued or refused below.
    switch (subject) {
    case ncNETWORK: return network_action(call);
    case ncNET_TRACE: return net_trace_action(call);
    case ncNC_SYS_RESTART:
        if (action == ncACKNOWLEDGE)
            return restart_acknowledge(call);
        break;
    case ncSERVICE:
        if (action == ncINFO)
            return parameter_information(call);
        break;
    case ncDATA_MODULE:
        if (action == ncSAVE)
            return create_data_module(call);
        break;
    case ncMESSAGE:
        if (action != ncERROR_REACTION)
            return message_action(call);
        break;
    }
    // Immediate actions have returned by now, so they don't mark the node.
    mark_node_in_use(call.node);
    return is_urgent(subject, action) ? urgent_action(call) : normal_action(call);
}

uint16_t ncaction_hw(nc_object* object, uint16_t subject, uint16_t action)
{
    if (!is_usable(object))
        return action_status::object_invalid;
    const drive_node& node = node_of(*object);
    const bool traced = node.network_trace == 1;
    // Such reads leave no entry when they are accepted. After a refusal the action is entered
    // late, just before its status, so that the status can be matched to it.
    const bool only_errors = subject == ncSERVICE && action == (ncREAD | action_flag::without_trace);
    const auto trace_action = [&] {
        write_info_net_trace(node, type_of(*object), channel_of(*object), trace_info::user_action, subject,
                             action);
    };
    if (traced && !only_errors)
        trace_action();
    const uint16_t status = ncaction_hw_execute(object, subject, action, 0);
    if (traced && status != action_status::accepted) {
        if (only_errors)
            trace_action();
        trace_status(*object, status);
    }
    return status;
}

uint16_t MC_ncaction_hw(nc_object* object, uint16_t subject, uint16_t action, uint16_t block)
{
    if (!is_usable(object))
        return action_status::object_invalid;
    const drive_node& node = node_of(*object);
    // Block 0 means no entry in the trace, whatever the node's setting.
    const bool traced = node.network_trace == 1 && block != 0;
    if (traced)
        write_info_net_trace(node, type_of(*object), channel_of(*object), trace_info::library_action, block,
                             subject, action);
    // MC_InitFunction is let through even while the test tool has the axis to itself; other blocks
    // get the busy status for what must wait.
    const uint16_t flags = block == fb_id::MC_InitFunction ? caller::knows_copy : 0;
    const uint16_t status = ncaction_hw_execute(object, subject, action, flags);
    if (traced)
        trace_status(*object, status);
    return status;
}

uint16_t CNC_ncaction_hw(DRX40AXIS_typ* axis, uint16_t subject, uint16_t action, uint16_t flags)
{
    if (!axis)
        return action_status::object_invalid;
    // The caller hands over an axis structure, so the object has to be found through it first. A
    // null link means that the structure belongs to no object yet.
    nc_object* object = axis->head.nc_object;
    if (!object)
        return action_status::structure_unused;
    if (!is_usable(object))
        return action_status::object_invalid;
    if (object->busy & 1)
        return action_status::busy;
    // Both bits are taken out: the first has a meaning just for this entrance, and a CNC client
    // may not claim to know the copy. Its other flags are passed on.
    const uint16_t caller_flags = flags & ~(without_trace_entry | caller::knows_copy);
    return flags & without_trace_entry
               ? ncaction_hw_execute(object, subject, action, caller_flags)
               : traced_action(*object, trace_info::cnc_action, subject, action, caller_flags);
}

uint16_t MotionComp_ncaction_hw(nc_object* object, uint16_t subject, uint16_t action)
{
    if (!is_usable(object))
        return action_status::object_invalid;
    // The object and its structure must point to each other, or the action would work on a
    // structure of something else. Acknowledging a message is allowed without that, so errors can
    // still be cleared.
    const bool structure_is_sound = object->user_structure && object->user_structure->nc_object == object;
    if (structure_is_sound || (subject == ncMESSAGE && action == ncACKNOWLEDGE))
        return traced_action(*object, trace_info::test_link_action, subject, action,
                             caller::outside_nc_class | caller::knows_copy);
    write_info_net_trace(node_of(*object), type_of(*object), channel_of(*object),
                         trace_info::test_link_action, subject, action);
    // The caller learns of this failure from the object's error record, since the status is
    // accepted all the same.
    write_err_rec(*object, {0, error::object_data_invalid, 0});
    return action_status::accepted;
}

uint16_t HvcMotion_ncaction_hw(nc_object* object, uint16_t subject, uint16_t action)
{
    if (!is_usable(object))
        return action_status::object_invalid;
    // Commands from here are queued and not stepped in the caller's task. Without knows_copy they
    // also wait while the test tool has the axis.
    return traced_action(*object, trace_info::diagnostics_action, subject, action, caller::outside_nc_class);
}

} // namespace nc_manager
