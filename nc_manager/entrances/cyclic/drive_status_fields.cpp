/*
 * Turns what a drive reports into fields of the real axis, the virtual axis and the module object
 * of a channel. take_frame stores the status word in the channel's status block, and the functions
 * for status bits, errors and movements read it from there, so they need it to run first. Both
 * axes share that block: its masks for active, started and stopped commands hold one bit per
 * object, and while a command is under way they keep the movement fields from following the drive.
 * set_PLCopen_AxState reads the finished fields, so it belongs after the others.
 */
#include "entrances/cyclic/drive_status_fields.h"

#include "actions.h"
#include "core/state/network_trace.h"
#include "core/state/object_parts.h"
#include "drive_status.h"

namespace nc_manager
{
namespace
{

constexpr bool has(uint32_t word, uint32_t bit) { return word & bit; }

// The real and the virtual axis report the same four facts in different bits of one word. Passing
// the masks along lets the same code follow both.
struct movement_bits
{
    uint32_t target_reached;
    uint32_t moving;
    uint32_t event_stop;
    uint32_t sequence_done;
};

constexpr movement_bits axis_bits{drive_status::TARGET_REACHED, drive_status::MOVING,
                                  drive_status::EVENT_STOP, drive_status::SEQUENCE_DONE};
constexpr movement_bits virtual_axis_bits{drive_status::VAX_TARGET_REACHED, drive_status::VAX_MOVING,
                                          drive_status::VAX_EVENT_STOP, drive_status::VAX_SEQUENCE_DONE};

// With HOMED set, a running request first turns into results_wanted and homed keeps its value.
// While results_wanted stands and HOMED stays set, no branch applies; homed becomes 1 once the
// request is back at none or not_started.
void follow_homing(const nc_object& object, uint32_t word)
{
    axis_homing& homing = axis_structure(object).homing;
    uint8_t& request = object.axis_record->homing_request;
    if (!has(word, drive_status::HOMED))
        homing.homed = 0;
    else if (request == homing_request::none || request == homing_request::not_started)
        homing.homed = 1;
    else if (request == homing_request::running)
        request = homing_request::results_wanted;
}

/// Watches a movement while a command for it is on its way, and until a stop by the drive has shown. A slow axis can have been stopped
/// and stand before the last parameter has got there, and only a movement makes up for that. A controller that is off shows by itself,
/// and may have been acknowledged already. Returns whether the movement fields follow the drive.
bool follow_command(nc_status_block& status, const nc_object& object, const movement_bits& bits)
{
    const uint8_t own = object.object_bit;
    const uint32_t word = status.status_word;
    // The stop bit outranks the moving bit: with both set the stop stays noted. The note goes when
    // a frame without the stop bit shows movement or, for a real axis, a controller that is off.
    if (has(word, bits.event_stop))
        status.unseen_stops |= own;
    else if (has(word, bits.moving) || (is_axis(object) && !has(word, drive_status::CONTROLLER_ON)))
        status.unseen_stops &= ~own;

    if (status.active & own) {
        // The drive has taken the command up: from the next frame on the fields follow it.
        if ((status.started & own) && !((status.start_pending | status.stop_requested) & own)) {
            status.active &= ~own;
            status.started &= ~own;
        }
        // The fields keep what the command has entered, since this frame may still describe the
        // time before it.
        return false;
    }
    if (!(status.unseen_stops & own))
        return true;
    // A stop noted during the command and not followed by movement is entered here once. Clearing
    // the bit lets the next frame take the normal way through follow_movement, even if the drive
    // still reports the stop.
    status.unseen_stops &= ~own;
    axis_structure(object).movement = {ncMOVE_STOP, movement::stopped_by_event};
    return false;
}

void follow_movement(nc_status_block& status, const nc_object& object, const movement_bits& bits)
{
    if (((status.active | status.unseen_stops) & object.object_bit) && !follow_command(status, object, bits))
        return;
    const uint32_t word = status.status_word;
    DRX40AXIS_typ& axis = axis_structure(object);
    axis.basis_move.target_reached = has(word, bits.target_reached);
    // The order decides: an event stop comes first, then standstill clears the subject. A drive
    // that moves keeps the subject a command has entered, and gets other_cause just when none is
    // there.
    if (has(word, bits.event_stop))
        axis.movement = {ncMOVE_STOP, movement::stopped_by_event};
    else if (!has(word, bits.moving))
        axis.movement = {movement::none, 0};
    else if (axis.movement.subject == movement::none)
        axis.movement = {movement::other_cause, 0};
}

// The countdown holds back the look at the done bit. With a value of 2, two calls just count down
// and the third clears sequence_busy and evaluates the bit. If it isn't set, sequence_starting
// stays and the next call looks again.
void watch_sequence(const nc_object& object, bool done)
{
    nc_axis_record& record = *object.axis_record;
    if (!record.sequence_starting)
        return;
    if (record.sequence_countdown != 0) {
        --record.sequence_countdown;
        return;
    }
    record.sequence_busy = 0;
    if (!done)
        return;
    if (record.sequence)
        record.sequence->init_done = 1;
    record.sequence_starting = 0;
}

// The detail is a basic movement with additions on top, so each accepted sum has its own label.
// ncREL_MOVE + 0x3000 is still discrete motion, whereas ncNEG_MOVE + 0x3000 has no label and
// becomes other_motion.
uint8_t state_of_basis_movement(uint16_t detail)
{
    constexpr uint16_t then_to_target = 0x3000; // a movement that goes on to a position after the trigger
    switch (detail) {
    case ncREL_MOVE:
    case ncABS_MOVE:
    case ncREL_MOVE + subject_flag::also_init:
    case ncABS_MOVE + subject_flag::also_init:
    case ncREL_MOVE + then_to_target:
    case ncABS_MOVE + then_to_target:
    case ncHALT: return plcopen_state::discrete_motion;
    case ncNEG_MOVE:
    case ncPOS_MOVE:
    case ncNEG_MOVE + subject_flag::also_init:
    case ncPOS_MOVE + subject_flag::also_init: return plcopen_state::continuous_motion;
    default: return plcopen_state::other_motion;
    }
}

/// Without the motion library the state follows the movement.
uint8_t state_of_movement(const DRX40AXIS_typ& axis)
{
    // The order of the checks sets the precedence: an axis whose exclusive_state isn't on shows
    // disabled even with an error, and an error shows even with the controller off.
    if (axis.test_link.exclusive_state != exclusive_state::on)
        return plcopen_state::disabled;
    if (axis.status.error)
        return plcopen_state::error;
    if (!axis.controller.on)
        return plcopen_state::disabled;
    switch (axis.movement.subject) {
    case movement::none: return plcopen_state::standstill;
    case ncHOMING: return plcopen_state::homing;
    case ncBASIS_MOVE: return state_of_basis_movement(axis.movement.detail);
    case ncMOVE_STOP:
        return axis.movement.detail == ncSTOP ? plcopen_state::stopping : plcopen_state::error_stop;
    default: return plcopen_state::other_motion;
    }
}

} // namespace

void show_network_state(drive_node& node, uint8_t channel)
{
    axis_network& axis = axis_structure(axis_of(node, channel)).network;
    axis.initialised = node.network_initialised;
    axis.phase = node.net_phase;
    axis.ready = node.node_ready;
    axis_network& virtual_axis = axis_structure(virtual_axis_of(node, channel)).network;
    virtual_axis.initialised = node.network_initialised;
    virtual_axis.phase = node.net_phase;
    nc_module_object& module = module_structure(module_object_of(node, channel));
    module.net_initialised = node.network_initialised;
    module.net_phase = node.net_phase;
}

bool take_frame(drive_node& node, uint8_t channel)
{
    const input_image& frame = node.slot[channel].input;
    nc_status_block& status = node.status[channel];
    status.status_word = frame.status_word;

    const auto show_values = [](const nc_object& object, const position_pair& monitor) {
        axis_status& shown = axis_structure(object).status;
        shown.position = monitor.position;
        shown.speed = monitor.fraction;
    };
    show_values(axis_of(node, channel), frame.monitor[0]);
    show_values(virtual_axis_of(node, channel), frame.monitor[1]);

    if (status.status_word == status.traced_word)
        return false;
    status.traced_word = status.status_word;
    write_status4B_net_trace(node, nc_object_type::module_object, channel, status.trace_code,
                             status.status_word);
    return true;
}

void show_status_bits(drive_node& node, uint8_t channel)
{
    const uint32_t word = node.status[channel].status_word;
    DRX40AXIS_typ& axis = axis_structure(axis_of(node, channel));
    axis.digital_inputs.reference_switch = has(word, drive_status::REFERENCE_SWITCH);
    axis.digital_inputs.positive_limit = has(word, drive_status::POSITIVE_LIMIT);
    axis.digital_inputs.negative_limit = has(word, drive_status::NEGATIVE_LIMIT);
    axis.digital_inputs.trigger1 = has(word, drive_status::TRIGGER1);
    axis.digital_inputs.trigger2 = has(word, drive_status::TRIGGER2);
    axis.digital_inputs.enable = has(word, drive_status::ENABLE_INPUT);
    axis.controller.on = has(word, drive_status::CONTROLLER_ON);
    axis.controller.ready = has(word, drive_status::DRIVE_READY);
    axis.status.lag_warning = has(word, drive_status::LAG_WARNING);
    axis.simulation.on = has(word, drive_status::SIMULATION_ON);
}

void show_errors(drive_node& node, uint8_t channel)
{
    const uint32_t word = node.status[channel].status_word;
    // The flag joins the drive's bit with the messages still counted in the axis. That count can
    // change while the status word doesn't, so these fields can't wait for a new word.
    const auto show = [word](const nc_object& object, uint32_t error, uint32_t warning) {
        DRX40AXIS_typ& axis = axis_structure(object);
        axis.status.error = has(word, error) || axis.message.errors != 0;
        axis.status.warning = has(word, warning) || axis.message.warnings != 0;
    };
    show(axis_of(node, channel), drive_status::ERROR, drive_status::WARNING);
    show(virtual_axis_of(node, channel), drive_status::VAX_ERROR, drive_status::VAX_WARNING);
}

void follow_movements(drive_node& node, uint8_t channel)
{
    nc_status_block& status = node.status[channel];
    const nc_object& axis = axis_of(node, channel);
    const nc_object& virtual_axis = virtual_axis_of(node, channel);
    follow_homing(axis, status.status_word);
    follow_movement(status, axis, axis_bits);
    follow_movement(status, virtual_axis, virtual_axis_bits);
    watch_sequence(axis, has(status.status_word, axis_bits.sequence_done));
    watch_sequence(virtual_axis, has(status.status_word, virtual_axis_bits.sequence_done));
}

void set_PLCopen_AxState(DRX40AXIS_typ& axis, nc_axis_record& record)
{
    // The state is in the upper byte of the word: 0x0300 gives 3. Without a state word it is
    // derived from the movement fields.
    const uint8_t state = record.state_word ? *record.state_word >> 8 : state_of_movement(axis);
    // The comparison needs the old state, so it comes before the assignment. States derived from
    // the movement go untraced.
    if (record.state_word && state != axis.plcopen_state) {
        const nc_object& object = *axis.object_link;
        write_info_net_trace_pardat1B(node_of(object), trace_scope::node,
                                      static_cast<uint8_t>(object.object_type),
                                      static_cast<uint8_t>(object.channel), trace_info::plcopen_state, state);
    }
    axis.plcopen_state = state;
}

} // namespace nc_manager
