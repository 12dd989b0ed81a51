// Starting and stopping movements.

#include "core/commands/command_queue.h"
#include "core/commands/commands.h"
#include "core/commands/setup_parameters.h"
#include "core/state/locks.h"
#include "parameter_ids.h"

#include <iterator>

namespace nc_manager
{
namespace
{

// Phases of cmd_move, kept in command_substep. The first two are the entry points a command can
// come in with; the others count on from parameters_first, so start_at_once must not have one of
// the values that follow it.
enum move_phase : uint8_t
{
    start = start_at_once,
    choose_parameters = parameters_first,
    write_trigger_stop,
    write_group
};

bool is_homing(const nc_object& object) { return object.command_state == command_state::start_homing; }

// For a start that still owns the movement fields: it takes the announced movement back. If a stop
// has come in between, stopped_before_start is used, which leaves those fields alone.
progress give_up_start(drive_node& node, nc_object& object)
{
    if (is_homing(object))
        object.axis_record->homing_request = homing_request::not_started;
    take_back_movement(node, object);
    return finished;
}

/// A stop has come first: it owns the movement fields.
progress stopped_before_start(nc_object& object)
{
    if (is_homing(object))
        object.axis_record->homing_request = homing_request::not_started;
    return finished;
}

struct start_request
{
    uint16_t par_id;
    request_data data;
};

start_request homing_start(const nc_object& object)
{
    const axis_homing& homing = axis_structure(object).homing;
    request_data data = request_data::of(homing.position);
    if (is_virtual_axis(object))
        return {parid::vax_start_homing, data};
    data.byte[4] = homing.mode;
    // Packs the flags into one byte, flag i into bit i; a flag counts only if it is exactly 1.
    // Flags 0 and 2 set give 1 + 4 = 5.
    for (size_t i = 0; i < std::size(homing.mode_flag); ++i)
        data.byte[5] |= (homing.mode_flag[i] == 1) << i;
    return {parid::start_homing, data};
}

/// The upper byte of the subject tells how the movement reacts to a trigger.
uint8_t trigger_option(uint16_t subject)
{
    // Looks at two bits of the subject: 0x3000 gives 2 and 0x2000 gives 1, while 0x1000 alone
    // gives 0 like no bit at all.
    switch (subject & 0x3000) {
    case 0x3000: return 2;
    case 0x2000: return 1;
    default: return 0;
    }
}

start_request move_start(const nc_object& object)
{
    const axis_basis_move& move = axis_structure(object).basis_move;
    const bool real = is_axis(object);
    start_request request{};
    switch (object.command_argument & 0xFF) {
    case ncREL_MOVE:
        request = {real ? parid::start_relative_move : parid::vax_start_relative_move,
                   request_data::of(move.target)};
        break;
    case ncABS_MOVE:
        request = {real ? parid::start_absolute_move : parid::vax_start_absolute_move,
                   request_data::of(move.target)};
        break;
    case ncNEG_MOVE:
        request = {real ? parid::start_negative_move : parid::vax_start_negative_move,
                   request_data::of(move.speed_neg)};
        break;
    case ncPOS_MOVE:
        request = {real ? parid::start_positive_move : parid::vax_start_positive_move,
                   request_data::of(move.speed_pos)};
        break;
    }
    // Comes after the switch because each case there assigns the whole request and would wipe the
    // option out. Virtual axes get no trigger option.
    if (real)
        request.data.byte[4] = trigger_option(object.command_argument);
    return request;
}

void homing_started(nc_object& object)
{
    if (is_axis(object)) {
        // The drive's status word tells when it is done.
        object.axis_record->homing_request = homing_request::running;
        return;
    }
    // A virtual axis has no homing run to wait for: once the parameter is written it counts as
    // homed, and the movement is over.
    DRX40AXIS_typ& axis = axis_structure(object);
    axis.movement.subject = movement::none;
    axis.homing.homed = 1;
}

progress start_movement(drive_node& node, nc_object& object)
{
    // Step 0 means that nothing has been sent yet, so the start can still give way to another
    // object or be dropped for a stop. Once the write is under way these tests are skipped and its
    // answer is awaited.
    if (!object.command_step) {
        if (take_turn(node, object) == turn::given_away)
            return busy;
        if (!start_is_pending(node, object))
            return stopped_before_start(object);
    }

    const start_request request = is_homing(object) ? homing_start(object) : move_start(object);
    switch (write_parameter(node, object, object.command_step, request.par_id, request.data)) {
    case transfer::waiting: return busy;
    case transfer::failed:
        // The start is taken back first, since begin_stop saves the movement fields and then shows
        // the stop in them; the other way round the stop's own entries would be touched.
        give_up_start(node, object);
        stop_if_unanswered(node, object);
        return finished;
    case transfer::done: break;
    }
    if (is_homing(object))
        homing_started(object);
    hand_over_movement(node, object);
    return finished;
}

/// Runs another command inside this one.
progress run_as(drive_node& node, nc_object& object, uint16_t state, uint16_t argument)
{
    // The inner command finds its state and argument in the object, so they are swapped for the
    // call and put back even when it is busy. is_homing and the choice of phase depend on the
    // outer values, and the next cycle swaps them in again.
    const uint16_t own_state = object.command_state;
    const uint16_t own_argument = object.command_argument;
    object.command_state = state;
    object.command_argument = argument;
    // The choice rests on the numeric order of command_state: states up to homing are parameter
    // groups for cmd_init, higher ones go to cmd_write.
    const progress result =
        state <= command_state::homing ? cmd_init(node, object, on_error::stop) : cmd_write(node, object);
    object.command_state = own_state;
    object.command_argument = own_argument;
    return result;
}

bool writes_trigger_stop(const nc_object& object)
{
    return is_axis(object) && !is_homing(object) && (object.command_argument & subject_flag::also_init);
}

} // namespace

progress cmd_move(drive_node& node, nc_object& object)
{
    // The phases fall through, so one call can pass several of them when nothing is busy. A real
    // axis moving with also_init goes through trigger stop, group and start; a homing or a virtual
    // axis goes straight to its group. A command that comes in with start_at_once skips all of
    // these.
    if (object.command_substep == choose_parameters) {
        if (!start_is_pending(node, object))
            return stopped_before_start(object);
        object.command_substep = writes_trigger_stop(object) ? write_trigger_stop : write_group;
    }
    if (object.command_substep == write_trigger_stop) {
        if (run_as(node, object, command_state::trigger_stop, 0) == busy)
            return busy;
        if (!axis_structure(object).trigger_stop.init_done)
            return give_up_start(node, object);
        object.command_substep = write_group;
    }
    if (object.command_substep == write_group) {
        const uint16_t group = is_homing(object) ? command_state::homing : command_state::basis_move;
        if (run_as(node, object, group, 0) == busy)
            return busy;
        // Asked before the result is looked at: if a stop has come while the group was written,
        // the movement fields belong to it, and give_up_start must not take them back.
        if (!start_is_pending(node, object))
            return stopped_before_start(object);
        if (channel_of(node, object).list.result != 1)
            return give_up_start(node, object);
        object.command_substep = start;
    }
    return start_movement(node, object);
}

progress cmd_contr_init_sw_on(drive_node& node, nc_object& object)
{
    enum : uint8_t
    {
        parameters,
        switch_on
    };
    if (object.command_substep == parameters) {
        if (run_as(node, object, command_state::controller, 0) == busy)
            return busy;
        // Without the controller's parameters the command ends here and the controller is not
        // switched on.
        if (!axis_structure(object).controller.init_done)
            return finished;
        object.command_substep = switch_on;
    }
    return run_as(node, object, command_state::controller_command, ncSWITCH_ON);
}

namespace
{

start_request stop_request(const nc_object& object)
{
    const nc_axis_record& record = *object.axis_record;
    const uint8_t config_index = axis_structure(object).stop.config_index;
    const bool real = is_axis(object);
    // The order decides: halt and set-up stop are told by the command's state, the rest by the
    // stop mode. A virtual axis has no quickstop and takes the deceleration from the record
    // instead.
    if (object.hprio_state == command_state::halt)
        return {parid::halt_movement, {}};
    if (object.hprio_state == command_state::setup_stop)
        return {parid::identification_command, request_data::of(ncSTOP)};
    if (record.stop_mode == stop_mode::configuration)
        return {real ? parid::stop_movement : parid::vax_stop_movement, request_data::of(config_index)};
    if (real && (record.stop_mode & stop_mode::quickstop))
        return {parid::quickstop, {}};
    return {real ? parid::stop_with_deceleration : parid::vax_stop_with_deceleration,
            request_data::of(record.stop_decel)};
}

/// A function that runs is closed when the drive says so. If there is none, the axis must not show the stop for ever.
void end_setup_stop(const nc_object& object)
{
    if (object.axis_record->identification_running)
        return;
    axis_setup& setup = setup_structure(object, object.hprio_subject & setup_in_alternative_structure).setup;
    if (setup.kind == ncSTOP) {
        setup.active = 0;
        setup.kind = 0;
    }
}

void end_stop(drive_node& node, nc_object& object)
{
    nc_status_block& status = status_of(node, object);
    const uint8_t own = object.object_bit;
    status.setup_active &= ~own; // what has not begun does not begin any more
    if (object.hprio_state == command_state::setup_stop) {
        status.identification_stop &= ~own;
    } else {
        status.stop_requested &= ~own;
        hand_over_movement(node, object);
    }
    // Must come while hprio_state still names the stop, since release_stop chooses by it what to
    // reset.
    release_stop(object);
}

} // namespace

// Stop mode and deceleration have to be in the axis record by the time the stop is sent, as
// stop_request reads them there. The old movement is saved before the shown one replaces it, so
// that restore_movement can bring it back if the drive refuses the stop.
void begin_stop(drive_node& node, nc_object& object, uint16_t state, axis_movement shown)
{
    save_movement(object);
    object.hprio_state = state;
    if (state == command_state::stop && is_axis(object))
        object.axis_record->stop_busy = 1;
    axis_structure(object).movement = shown;
    nc_status_block& status = status_of(node, object);
    status.stop_requested |= object.object_bit;
    status.active |= object.object_bit;
}

void stop_if_unanswered(drive_node& node, nc_object& object)
{
    nc_axis_record& record = *object.axis_record;
    if (!drive_was_silent(node, object) || record.stop_lock != 0)
        return; // the library is about to stop the axis
    // A live sign cannot have been sent yet, since the start had the slot. It comes again after the stop.
    const bool replaces_live_sign =
        (object.hprio_flags & command_flag::requested) && object.hprio_state == command_state::live_sign;
    // A waiting live sign already holds the lock and its place among the urgent commands. The stop
    // takes both over by changing the state, which is why it is not queued again below.
    if (!replaces_live_sign && !sem_alloc(object.hprio_lock, manager_of(node).command_locks))
        return; // a stop waits there already, of the axis or of a set-up function
    const DRX40AXIS_typ& axis = axis_structure(object);
    record.stop_mode = stop_mode::deceleration;
    // Real axes take the deceleration from their limits, virtual ones from the basis movement.
    record.stop_decel = is_axis(object) ? axis.limits.decel_pos : axis.basis_move.decel_pos;
    begin_stop(node, object, command_state::stop, {ncMOVE_STOP, movement::stopped_by_event});
    if (!replaces_live_sign)
        queue_hprio_command(node, object);
}

void release_stop(nc_object& object)
{
    nc_axis_record& record = *object.axis_record;
    if (object.hprio_state == command_state::setup_stop) {
        end_setup_stop(object);
    } else if (object.hprio_state == command_state::stop) {
        // Back to the defaults: the next stop uses the configuration index again unless its caller
        // chooses another mode. Clearing stop_lock lets stop_if_unanswered act again. A halt
        // changes none of these fields, so it has no branch here.
        record.stop_mode = stop_mode::configuration;
        record.stop_busy = 0;
        record.stop_lock = 0;
        record.stop_decel = 0;
    }
}

progress hprio_cmd_move_stop(drive_node& node, nc_object& object)
{
    // An axis whose drive is silent for a moment must not run on: nobody would look after it.
    const start_request request = stop_request(object);
    switch (write_until_answered(node, object, object.hprio_step, request.par_id, request.data)) {
    case transfer::waiting: return busy;
    // The drive has answered but refused, so the axis shows its earlier movement again. The stop
    // still ends as usual below, or its request bits and fields would stay set.
    case transfer::failed: restore_movement(object); break;
    case transfer::done: break;
    }
    end_stop(node, object);
    return finished;
}

progress hprio_cmd_set_t_nw_ctrl(drive_node& node, nc_object& object)
{
    constexpr uint32_t always = 0xFFFFFFFF;
    switch (
        write_parameter(node, object, object.hprio_step, parid::live_sign_time, request_data::of(always))) {
    case transfer::waiting: return busy;
    case transfer::done: node.live_sign_pending = 0; break;
    case transfer::failed:
        // Only without an answer is it sent again: else it would keep the lock from every stop.
        node.live_sign_pending = drive_was_silent(node, object);
        break;
    }
    return finished;
}

} // namespace nc_manager
