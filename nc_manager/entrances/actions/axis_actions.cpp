// What axes and virtual axes understand: a table from subject and action to the command that serves them, with code only
// where accepting an action changes more than the command's state.

#include "core/commands/axis_parameters.h"
#include "core/commands/command_reset.h"
#include "core/commands/commands.h"
#include "core/commands/setup_parameters.h"
#include "core/state/idle_task.h"
#include "entrances/actions/action_call.h"
#include "entrances/actions/action_dispatcher.h"
#include "error_numbers.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

namespace nc_manager
{
namespace
{

enum object_types : uint8_t
{
    real_axes = 1,
    virtual_axes = 2,
    all_axes = 3
};

struct action_row
{
    uint16_t subject;
    uint16_t action;
    object_types types;
    uint16_t state;
    outcome (*accept)(const action_call&) = nullptr; ///< further effects; may also do the whole action
};

DRX40AXIS_typ& axis_of(const action_call& call) { return axis_structure(call.object); }

// --- groups of parameters

outcome write_group(const action_call& call)
{
    clear_group(call.object, call.object.command_state);
    return queue_command_now;
}

outcome write_controller_and_switch_on(const action_call& call)
{
    clear_group(call.object, command_state::controller);
    return queue_command_now;
}

void clear_module_result(const action_call& call)
{
    axis_par_module& result = *call.object.par_module_part;
    result.done = 0;
    result.error = 0;
    result.ident = 0;
}

outcome write_all_groups(const action_call& call)
{
    DeleteInitStatusAxObj(call.object);
    call.object.command_substep = from_axis_structure;
    return queue_command_now;
}

outcome load_parameters(const action_call& call)
{
    if (call.action & action_flag::also_init)
        DeleteInitStatusAxObj(call.object);
    clear_module_result(call);
    call.object.command_substep = from_module;
    return queue_command_now;
}

outcome save_parameters(const action_call& call)
{
    clear_module_result(call);
    return queue_command_now;
}

// --- controller and simulation

/// A virtual axis has no controller: its group and its switch are kept by the manager.
outcome init_virtual_controller(const action_call& call)
{
    axis_controller& controller = axis_of(call).controller;
    controller.init_done = 1;
    if (call.action == ncINIT_AND_SWITCH_ON)
        controller.on = 1;
    mark_group(call.object, group_init::controller);
    return answer(action_status::accepted);
}

outcome switch_virtual_controller(const action_call& call)
{
    axis_of(call).controller.on = call.action == ncSWITCH_ON;
    return answer(action_status::accepted);
}

outcome write_simulation_model(const action_call& call)
{
    axis_of(call).simulation.init_done = 0;
    return queue_command_now;
}

outcome write_trigger_stop(const action_call& call)
{
    axis_of(call).trigger_stop.init_done = 0;
    return queue_command_now;
}

outcome write_error_reaction(const action_call& call)
{
    axis_error_reaction& reaction = axis_of(call).error_reaction;
    reaction.done = 0;
    reaction.error = 0;
    call.object.command_argument = reaction.command;
    return queue_command_now;
}

// --- movements

/// The axis shows the movement from now on. Returns false when the object is still moving.
bool begin_movement(const action_call& call, axis_movement shown)
{
    nc_status_block& status = status_of(call.node, call.object);
    const uint8_t own = call.object.object_bit;
    if (status.active & own)
        return false;
    status.active |= own;
    status.start_pending |= own;
    status.started &= ~own;
    save_movement(call.object);
    axis_of(call).movement = shown;
    // This movement may be slow enough for an override that the last one was too fast for.
    if (std::exchange(call.object.axis_record->override_refused, 0) != 0)
        forget_sent_override(*call.object.axis_record);
    return true;
}

outcome start_homing(const action_call& call)
{
    if (!begin_movement(call, {ncHOMING, 0}))
        return answer(action_status::busy);
    axis_of(call).homing.homed = 0;
    if (is_axis(call.object))
        call.object.axis_record->homing_request = homing_request::accepted;
    if (call.action == ncINIT_AND_START) {
        clear_group(call.object, command_state::homing);
        call.object.command_substep = parameters_first;
    }
    return queue_command_now;
}

outcome start_move(const action_call& call)
{
    if (!begin_movement(call, {ncBASIS_MOVE, call.subject}))
        return answer(action_status::busy);
    DRX40AXIS_typ& axis = axis_of(call);
    axis.basis_move.target_reached = 0;
    const bool with_trigger = call.subject & subject_flag::also_init;
    if (with_trigger)
        axis.trigger_stop.init_done = 0;
    if (call.action == ncINIT_AND_START)
        clear_group(call.object, command_state::basis_move);
    if (with_trigger || call.action == ncINIT_AND_START)
        call.object.command_substep = parameters_first;
    call.object.command_argument = call.subject;
    return queue_command_now;
}

// --- requests that the axis structure points to

void copy_request(const action_call& call)
{
    request_of(call.object) = *call.object.service_part;
    call.object.service_part->answer = service_answer::pending;
}

/// Actions of the service channel come in two spellings for the library; one is left here.
outcome serve_parameter(const action_call& call)
{
    copy_request(call);
    uint16_t action = call.action & ~action_flag::as_text;
    if ((action & ~(action_flag::library | action_flag::without_trace)) == ncREAD)
        action |= action_flag::library; // everybody may read
    call.object.command_argument = action;
    return queue_command_now;
}

outcome show_hardware(const action_call& call)
{
    auto* record = static_cast<nc_hw_record*>(call.object.service_part->data_address);
    if (!record)
        return answer(action_status::address_missing);
    *record = call.node.hardware;
    record->valid = 1;
    return answer(action_status::accepted);
}

McObjParArray* clear_list_answer(const action_call& call)
{
    request_of(call.object) = *call.object.service_part;
    auto* header = static_cast<McObjParArray*>(call.object.service_part->data_address);
    if (header) {
        header->processed = 0;
        header->done = 0;
        header->error = 0;
        header->refused = 0;
    }
    return header;
}

outcome read_list(const action_call& call)
{
    clear_list_answer(call);
    call.object.command_argument = ncREAD | action_flag::library;
    return queue_command_now;
}

outcome write_list(const action_call& call)
{
    const auto* header = static_cast<const McObjParArray*>(call.object.service_part->data_address);
    if (header && (header->flagWord & par_list_flag::movement)) {
        if (!begin_movement(call, {ncSETUP, 0}))
            return answer(action_status::busy);
        axis_of(call).basis_move.target_reached = 0;
    }
    clear_list_answer(call);
    return queue_command_now;
}

outcome start_sequence(const action_call& call)
{
    nc_axis_record& record = *call.object.axis_record;
    if (record.sequence_busy)
        return answer(action_status::busy);
    begin_sequence(call.object, static_cast<ParDataObjRequest*>(call.object.service_part->data_address));
    if (record.sequence) {
        record.sequence->init_done = 0;
        record.sequence->error = 0;
    }
    return queue_command_now;
}

outcome couple(const action_call& call)
{
    nc_axis_record& record = *call.object.axis_record;
    std::memset(record.coupling, 0, sizeof record.coupling);
    request_of(call.object) = *call.object.service_part;
    if (auto* request = static_cast<NetCouplingRequest*>(request_of(call.object).data_address)) {
        request->done = 0;
        request->error = 0;
    }
    return queue_command_now;
}

/// The data point belongs to the task class of whoever asks for it, unless he names another.
outcome create_broadcast_point(const action_call& call)
{
    const outcome result = couple(call);
    auto* request = static_cast<nc_broadcast_req*>(request_of(call.object).data_address);
    if (request && request->task_class == 0)
        request->task_class = callers_task_class(call);
    return result;
}

outcome lock_for_library(const action_call& call)
{
    return answer(postIdleMessage(call.manager, idle_job::lock_for_library, &call.object, call.action));
}

// --- set-up functions

constexpr uint16_t kind_of(uint16_t subject)
{
    return subject == ncSETUP ? setup_kind::table : subject - ncSETUP;
}

uint16_t structure_flag(const action_call& call)
{
    return call.flags & caller::alternative_structure ? setup_in_alternative_structure : 0;
}

outcome start_setup(const action_call& call)
{
    DRX40AXIS_typ& axis = setup_structure(call.object, call.flags & caller::alternative_structure);
    const uint16_t kind = kind_of(call.subject);
    begin_setup_result(axis, kind);
    axis.setup.active = 1;
    axis.setup.accepted = 0;
    axis.setup.kind = kind;
    status_of(call.node, call.object).setup_active |= call.object.object_bit;
    call.object.command_argument = kind | structure_flag(call);
    return queue_command_now;
}

outcome save_setup(const action_call& call)
{
    DRX40AXIS_typ& axis = setup_structure(call.object, call.flags & caller::alternative_structure);
    axis.setup.done = 0;
    axis.setup.error = 0;
    axis.setup.ident = 0;
    axis.setup.kind = kind_of(call.subject);
    call.object.command_argument = kind_of(call.subject) | structure_flag(call);
    return queue_command_now;
}

outcome end_autotuning(const action_call& call)
{
    constexpr uint16_t runs_with_controller_on = 0x24;
    const nc_axis_record& record = *call.object.axis_record;
    const bool allowed = record.setup_kind == setup_kind::controller &&
                         (record.setup_running_mode & runs_with_controller_on) == runs_with_controller_on;
    return allowed ? queue_command_now : answer(action_status::setup_mode_invalid);
}

outcome setup_not_served(const action_call& call)
{
    call.object.command_argument = error::not_for_this_object_type;
    return queue_command_now;
}

// --- the table

/// Stands for all subjects that start a basis movement.
constexpr uint16_t any_move = ncREL_MOVE;

constexpr action_row rows[] = {
    {0, ncSWITCH_ON, all_axes, 0, lock_for_library},
    {0, ncSWITCH_OFF, all_axes, 0, lock_for_library},
    {ncMESSAGE, ncERROR_REACTION, all_axes, command_state::error_reaction, write_error_reaction},

    {ncLIMITS, ncINIT, all_axes, command_state::limits, write_group},
    {ncENCODER_IF, ncINIT, all_axes, command_state::encoder, write_group},
    {ncDIG_IN, ncINIT, all_axes, command_state::digital_inputs, write_group},
    {ncDIG_IN, ncFORCE, real_axes, command_state::force_inputs},
    {ncMOVE_STOP, ncINIT, all_axes, command_state::stop_config, write_group},
    {ncBASIS_MOVE, ncINIT, all_axes, command_state::basis_move, write_group},
    {ncHOMING, ncINIT, all_axes, command_state::homing, write_group},
    {ncTRIGGER_STOP, ncINIT, real_axes, command_state::trigger_stop, write_trigger_stop},

    {ncGLOBAL, ncINIT, all_axes, command_state::global_init, write_all_groups},
    {ncGLOBAL, ncINIT_FROM_MODULE, all_axes, command_state::global_init, load_parameters},
    {ncGLOBAL, ncLOAD, all_axes, command_state::global_init, load_parameters},
    {ncGLOBAL, ncSAVE, all_axes, command_state::global_save, save_parameters},

    {ncCONTROLLER, ncINIT, real_axes, command_state::controller, write_group},
    {ncCONTROLLER, ncINIT_AND_SWITCH_ON, real_axes, command_state::controller_init_on,
     write_controller_and_switch_on},
    {ncCONTROLLER, ncSWITCH_ON, real_axes, command_state::controller_command},
    {ncCONTROLLER, ncSWITCH_OFF, real_axes, command_state::controller_command},
    {ncCONTROLLER, ncCONTROLLER_SPECIAL, real_axes, command_state::controller_command},
    {ncCONTROLLER, ncINIT, virtual_axes, 0, init_virtual_controller},
    {ncCONTROLLER, ncINIT_AND_SWITCH_ON, virtual_axes, 0, init_virtual_controller},
    {ncCONTROLLER, ncSWITCH_ON, virtual_axes, 0, switch_virtual_controller},
    {ncCONTROLLER, ncSWITCH_OFF, virtual_axes, 0, switch_virtual_controller},

    {ncSIMULATION, ncSWITCH_ON, all_axes, command_state::simulation},
    {ncSIMULATION, ncSWITCH_OFF, all_axes, command_state::simulation},
    {ncSIMULATION, ncSIMULATION_SPECIAL, all_axes, command_state::simulation},
    {ncSIMULATION, ncREAD, real_axes, command_state::simulation_model, write_simulation_model},
    {ncSIMULATION, ncINIT, real_axes, command_state::simulation_model, write_simulation_model},
    {ncSIMULATION, ncINIT_AND_SWITCH_ON, real_axes, command_state::simulation_model, write_simulation_model},

    {ncHOMING, ncSTART, all_axes, command_state::start_homing, start_homing},
    {ncHOMING, ncINIT_AND_START, all_axes, command_state::start_homing, start_homing},
    {any_move, ncSTART, all_axes, command_state::start_move, start_move},
    {any_move, ncINIT_AND_START, all_axes, command_state::start_move, start_move},

    {ncSERVICE, ncWRITE, all_axes, command_state::service, serve_parameter},
    {ncSERVICE, ncWRITE | action_flag::library, all_axes, command_state::service, serve_parameter},
    {ncSERVICE, ncREAD, all_axes, command_state::service, serve_parameter},
    {ncSERVICE, ncREAD | action_flag::library, all_axes, command_state::service, serve_parameter},
    {ncSERVICE, ncREAD | action_flag::without_trace, all_axes, command_state::service, serve_parameter},
    {ncSERVICE, ncWRITE | action_flag::as_text, all_axes, command_state::service_text, serve_parameter},
    {ncSERVICE, ncWRITE | action_flag::as_text | action_flag::library, all_axes, command_state::service_text,
     serve_parameter},
    {ncSERVICE, ncREAD | action_flag::as_text, all_axes, command_state::service_text, serve_parameter},
    {ncSERVICE, ncREAD | action_flag::as_text | action_flag::library, all_axes, command_state::service_text,
     serve_parameter},
    {ncSERVICE, ncREAD_HW_INFO, all_axes, 0, show_hardware},

    {ncPAR_LIST, ncINIT, all_axes, command_state::write_list, write_list},
    {ncPAR_LIST, ncINIT | action_flag::library, all_axes, command_state::write_list, write_list},
    {ncPAR_LIST, ncREAD, all_axes, command_state::read_list, read_list},
    {ncPAR_LIST, ncREAD | action_flag::library, all_axes, command_state::read_list, read_list},
    {ncPAR_SEQUENCE, ncINIT, all_axes, command_state::start_sequence, start_sequence},

    {ncNET_COUPLING, ncSEND, all_axes, command_state::network_coupling, couple},
    {ncNET_COUPLING, ncRECEIVE, all_axes, command_state::network_coupling, couple},
    {ncNET_COUPLING, ncBROADCAST, all_axes, command_state::broadcast_point, create_broadcast_point},

    {ncSETUP, ncSTART, real_axes, command_state::setup, start_setup},
    {ncSETUP, ncSAVE, real_axes, command_state::setup_save, save_setup},
    {ncSETUP + setup_kind::controller, ncCONTROLLER_SETUP_STOP, real_axes, command_state::end_autotuning,
     end_autotuning},
    {ncSETUP, ncSTART, virtual_axes, command_state::report_error, setup_not_served},
    {ncSETUP, ncSAVE, virtual_axes, command_state::report_error, setup_not_served},
};

/// The upper byte of a move's subject adds a reaction to a trigger, which virtual axes don't know.
bool is_move(const action_call& call)
{
    const uint16_t kind = call.subject & 0xFF;
    if (kind < ncREL_MOVE || kind > ncPOS_MOVE)
        return false;
    switch (call.subject & 0xFF00) {
    case 0: return true;
    case subject_flag::also_init: return is_axis(call.object);
    case 0x3000: return is_axis(call.object) && kind <= ncABS_MOVE;
    default: return false;
    }
}

bool is_setup(uint16_t subject)
{
    constexpr uint16_t kinds[] = {0,
                                  setup_kind::movement,
                                  setup_kind::controller,
                                  setup_kind::induction_motor,
                                  setup_kind::synchronous_motor,
                                  setup_kind::phasing,
                                  setup_kind::torque_ripple};
    return std::any_of(std::begin(kinds), std::end(kinds),
                       [subject](uint16_t kind) { return subject == ncSETUP + kind; });
}

/// The subject under which the table lists the action.
uint16_t listed_subject(const action_call& call)
{
    if (is_move(call))
        return any_move;
    const bool has_own_row =
        call.subject == ncSETUP + setup_kind::controller && call.action == ncCONTROLLER_SETUP_STOP;
    return is_setup(call.subject) && !has_own_row ? ncSETUP : call.subject;
}

} // namespace

outcome axis_action(const action_call& call)
{
    if (is_transfer(call.subject, call.action))
        return transfer_action(call);

    const uint16_t subject = listed_subject(call);
    const object_types own_type = is_axis(call.object) ? real_axes : virtual_axes;
    uint16_t refusal =
        is_transfer_subject(subject) ? action_status::action_invalid : action_status::subject_invalid;
    for (const action_row& row : rows) {
        if (row.subject != subject || !(row.types & own_type))
            continue;
        refusal = action_status::action_invalid;
        if (row.action != call.action)
            continue;
        call.object.command_state = row.state;
        const outcome result = row.accept ? row.accept(call) : queue_command_now;
        if (result.to_queue) {
            call.object.axis_record->command_done = 0;
            call.object.axis_record->command_error = 0;
        }
        return result;
    }
    return answer(refusal);
}

} // namespace nc_manager
