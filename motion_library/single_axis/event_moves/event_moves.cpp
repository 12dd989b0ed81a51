// The three event moves: a comparator in the drive makes an edge of the source, and the drive's event start then runs a
// prepared command. The block arms that and watches its status.

#include "event_moves.h"

#include "frame/axis_rest.h"
#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"
#include "frame/unit_conversion.h"
#include "single_axis/event_moves/event_start.h"
#include "single_axis/motor.h"
#include "single_axis/moves/move_target.h"
#include "single_axis/moves/movement_entries.h"
#include "single_axis/moves/own_halt.h"

#include "drive_status.h"
#include "function_block_ids.h"
#include "nc_object.h"

#include <algorithm>
#include <optional>

namespace motion_library
{

namespace
{

using Absolute = MC_KQ_EventMoveAbsolute_typ;
using Additive = MC_KQ_EventMoveAdditive_typ;
using AtSpeed = MC_KQ_EventMoveVelocity_typ;

// Tells the two blocks that move to a position from the one that moves at a speed. What just one
// kind has, such as `Done`, stands behind `if constexpr` or in an overload.
template <class Block>
concept HasTarget = !std::is_same_v<Block, AtSpeed>;

/// Those of `cyclic_setup` stand between the first two.
enum State : uint8_t
{
    // `event_step` hands every number without a case of its own to `set_up_status`. A new state
    // therefore needs its own case, and must not take a number of `cyclic_setup`.
    claiming = 1,
    arming = 10,
    waiting_for_list = 20,
    watching = 30,
    halting = 40,
    waiting_for_halt,
    coming_to_rest
};

constexpr uint8_t status_armed = 1;

/// The values of `Event`.
enum EventState : uint8_t
{
    // `await_event` sets the first value as long as the event counts as armed. `has_failed` then
    // decides once between the other two, so an error later in the movement doesn't turn a start
    // into a refusal.
    event_awaited,
    event_started,
    event_refused
};

/// Returns whether the block ends with its one movement.
template <class Block>
bool is_discrete(const Block& block)
{
    // Reads the latched mode, so it has a meaning only after `take_inputs`. A move at a speed is
    // never discrete, not even with the mode `once`.
    return HasTarget<Block> && block.ModeLatch == event_move_mode::once;
}

template <class Block>
uint16_t axis_state_of(const Block& block)
{
    return is_discrete(block) ? state_discrete_update_error : state_event_move;
}

template <class Block>
std::optional<uint8_t> event_status(const Block& block)
{
    // Empty when the cyclic data has no value. `watch` then fails with a lost connection, while
    // `arm` takes it as not armed.
    return cyclic_value<uint8_t>(block.AxisLatch, par_id(object_of(block.AxisLatch), Slot::event_status),
                                 block.StatusOffset);
}

// ---- What differs between the blocks. First their inputs; these return 0 or an error.

uint16_t take_target(Absolute& block, const ModuloRecord& position)
{
    block.TargetParIDLatch = block.PositionParID;
    block.DirectionLatch = block.Direction;
    // With a `PositionParID` the target is known to the drive alone. The 0 gives `check_direction`
    // a defined value instead of one from an earlier run.
    block.DriveTarget = 0;
    if (block.PositionParID == 0 && !to_drive_position(position, block.Position, block.DriveTarget))
        return error::input_parameter_invalid;
    // Without a period the direction has no meaning, so any value of it passes; `choose_command`
    // and `target_of` don't use it then either.
    if (position.period == 0)
        return 0;
    if (block.Direction >= move_direction::with_automat)
        return error::input_parameter_invalid;
    return check_direction(position, block.DriveTarget, block.Direction);
}

uint16_t take_target(Additive& block, const ModuloRecord& position)
{
    block.TargetParIDLatch = block.DistanceParID;
    const bool valid =
        block.DistanceParID != 0 || to_drive_position(position, block.Distance, block.DriveDistance);
    return valid ? 0 : error::input_parameter_invalid;
}

uint16_t take_target(AtSpeed& block, const ModuloRecord&)
{
    block.TargetParIDLatch = block.VelocityParID;
    block.DirectionLatch = direction_of_speed(*block.AxisLatch, block.Direction);
    // The sign comes from the direction, so a negative `Velocity` is refused, and so is NaN, for
    // which the comparison is false. With a `VelocityParID` the sign is not checked, but
    // `take_inputs` still wants a finite number.
    const bool valid = block.Direction <= move_direction::current &&
                       (block.VelocityParID != 0 || block.Velocity >= 0) &&
                       block.Mode != event_move_mode::after_each_movement;
    return valid ? 0 : error::input_parameter_invalid;
}

// Then their commands; these return false when the target has no position in the drive.

bool choose_command(Absolute& block, const McObj& object, EventStart& start)
{
    const bool periodic = object.modulo.period != 0;
    // The start within the period is for a target that the block knows. One that comes from a
    // parameter is started as an absolute position, also on a periodic axis.
    start.command = periodic && block.TargetParIDLatch == 0 ? Slot::start_in_period : Slot::start_absolute;
    start.position = block.DriveTarget;
    if (periodic)
        start.period_direction = block.DirectionLatch;
    return true;
}

bool choose_command(Additive& block, const McObj& object, EventStart& start)
{
    start.command = Slot::start_relative;
    start.position = block.DriveDistance;
    // A repeated event has to add the distance anew each time, which needs the relative command. A
    // distance from a parameter is not known here, so no target can be worked out for it.
    if (!is_discrete(block) || block.TargetParIDLatch != 0)
        return true;

    // A single movement gets its target now, so that `note_command` can show it. From base 3600
    // and 3500 inside a period of 3600, a distance of 200 leads to base 7200 and 100 inside, and
    // the drive gets 7300.
    const PeriodicPosition from = start_of_distance(object);
    const PeriodicPosition target = split_target(from, block.DriveDistance, object.modulo.period);
    block.PeriodBase = target.base;
    block.TargetInside = target.inside;
    start.command = Slot::start_absolute;
    start.position = target.base + target.inside; // wraps
    return is_reachable(object, from.base + from.inside, block.DriveDistance);
}

bool choose_command(AtSpeed& block, const McObj&, EventStart& start)
{
    // The direction goes into the choice of the command, and `start.speed` stays without a sign.
    start.command =
        block.DirectionLatch == move_direction::negative ? Slot::start_negative : Slot::start_positive;
    return true;
}

// And where they send the axis.

PeriodicPosition target_of(const Absolute& block, const McObj& object)
{
    const ModuloRecord& position = object.modulo;
    if (position.period == 0)
        return {.base = 0, .inside = block.DriveTarget};
    // Finds the period in which the drive will reach the target in the latched direction, seen
    // from where the axis is now. From its start, with nothing inside, the way to the target is
    // the target itself.
    const int64_t base =
        period_base_of_target(position, position_of(position), 0, block.DriveTarget, block.DirectionLatch);
    return split_target({.base = static_cast<int32_t>(base)}, block.DriveTarget, position.period);
}

PeriodicPosition target_of(const Additive& block, const McObj&)
{
    // `choose_command` fills both members only for a single movement with a known distance.
    // `note_command` asks under just these conditions, and the two must stay in step.
    return {block.PeriodBase, block.TargetInside};
}

// ---- Arming

bool may_start(uint16_t state)
{
    // The high byte holds the PLCopen state and the low byte its variant, so the shift refuses
    // homing in every variant, while the other states are compared as a whole.
    return state != state_none && state != state_disabled && state >> 8 != plcopen_state::homing &&
           state != state_error_stop && state != state_stopping && state != state_velocity_control &&
           state != state_torque_control;
}

/// Returns 0 or an error.
template <class Block>
uint16_t take_inputs(Block& block, const ModuloRecord& position)
{
    // Runs in `begin` and again in `arm` when the units have changed. It reads the inputs of the
    // block afresh each time, so the second run takes what stands there then.
    if (const uint16_t error = take_target(block, position))
        return error;
    block.EventInputLatch = block.EventInput;
    block.ModeLatch = block.Mode;
    block.DriveVelocity = to_drive_speed(position, block.Velocity);
    block.DriveAcceleration = to_drive_speed(position, block.Acceleration);
    block.DriveDeceleration = to_drive_speed(position, block.Deceleration);
    const bool valid = block.EventInput.Edge <= trigger_edge::falling &&
                       block.Mode >= event_move_mode::once && block.Mode <= event_move_mode::always &&
                       all_finite(block.DriveVelocity, block.DriveAcceleration, block.DriveDeceleration);
    return valid ? 0 : error::input_parameter_invalid;
}

template <class Block>
Step begin(BlockCall<Block>& call, Block& block)
{
    if (!may_start(call.object().axisState))
        return call.fail(error::movement_not_allowed);
    const uint16_t error = take_inputs(block, call.object().modulo);
    return error == 0 ? call.go(claiming) : call.fail(error);
}

template <class Block>
Step claim(BlockCall<Block>& call, Block& block)
{
    // Checked again because claiming can take several calls, and the axis may have changed its
    // state since `begin`.
    if (!may_start(call.object().axisState))
        return call.fail(error::movement_not_allowed);
    return call.try_claim(axis_state_of(block)) ? call.go(cyclic_setup::read) : Step::wait;
}

template <class Block>
Step set_up_status(BlockCall<Block>& call, Block& block)
{
    // Asked only before the first step. Later steps have a request under way and must go on with
    // it.
    if (block.State == cyclic_setup::read && !call.ready(check::ready_to_move))
        return Step::wait;
    CyclicReadRequest request = read_request(call);
    // `set_up_reading` gets the address of `StatusOffset`, with which `event_status` finds the
    // value later. Nothing may read the status before this setup has ended in `arming`.
    request.entry[0] = {.parId = par_id(call.object(), Slot::event_status),
                        .size = sizeof(uint8_t),
                        .valueOffset = &block.StatusOffset};
    // The speed block also has the drive send its source parameter, since `watch_movement` must
    // compare the axis with a speed that may change. `SpeedOffset` is used only when the id is not
    // 0.
    if constexpr (!HasTarget<Block>)
        request.entry[1] = {
            .parId = block.TargetParIDLatch, .size = sizeof(float), .valueOffset = &block.SpeedOffset};
    return set_up_reading(call, request, arming);
}

template <class Block>
Step arm(BlockCall<Block>& call, Block& block)
{
    const McObj& object = call.object();
    if (object.axisState == state_error_stop)
        return call.fail(error::discrete_movement_not_possible);
    // Only a real axis has to be powered by the library; a virtual one passes.
    if (is_real(call.axis()) && object.poweredByLibrary == 0)
        return call.fail(error::movement_not_allowed);
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    // A block that has claimed the axis since may yet fail to start, and would leave the earlier event to nobody.
    if (!call.owns_axis() || is_stopped(object))
        return call.aborted();
    // The latched values are in drive units. If the units have changed since the trigger, they
    // would mean other distances and speeds, so they are converted anew before the start is put
    // together.
    if (has_new_units(object, call.trigger_mark())) {
        if (const uint16_t error = take_inputs(block, object.modulo))
            return call.fail(error);
    }

    EventStart start = {.event = block.EventInputLatch,
                        .mode = block.ModeLatch,
                        .target_par_id = block.TargetParIDLatch,
                        .speed = block.DriveVelocity,
                        .acceleration = block.DriveAcceleration,
                        .deceleration = block.DriveDeceleration,
                        .replaces_event = event_move_commands(object) || event_status(block) == status_armed};
    if (!choose_command(block, object, start))
        return call.fail(error::input_parameter_invalid);
    // A booking that fails without an error is tried again in the next call; nothing has been sent
    // by then.
    if (const Booking booking = add_event_start(list, call.axis(), start); !booking)
        return booking.error != 0 ? call.fail(booking.error) : Step::wait;
    return call.send(list, ListKind::movement, waiting_for_list, with_drive_blocks);
}

template <class Block>
void note_command(McObj& object, const Block& block)
{
    // Goes back to the units of the user: 5000 drive units per second at 1000 units give 5.0.
    const float velocity = block.DriveVelocity / static_cast<float>(object.modulo.units);
    if constexpr (HasTarget<Block>) {
        object.plcopen.CommandedVelocity = velocity;
        if (is_discrete(block)) {
            // A target that only the drive knows must not leave an old one in its place.
            const PeriodicPosition target =
                block.TargetParIDLatch == 0 ? target_of(block, object) : position_of(object.modulo);
            set_commanded_target(object, target.base, target.inside);
        }
    } else if (block.TargetParIDLatch == 0) {
        // Here the sign is put back, since `DriveVelocity` has none. With a speed from a parameter
        // the last commanded value stays as it is.
        object.plcopen.CommandedVelocity =
            block.DirectionLatch == move_direction::negative ? -velocity : velocity;
    }
}

template <class Block>
Step begin_watching(BlockCall<Block>& call, Block& block)
{
    note_command(call.object(), block);
    // The status in the cyclic data may still be from before the list. The mark lets `watch` tell
    // when every record has been served since, and until then `StatusIsNew` stays false.
    block.CyclicMark = cyclic_mark(block.AxisLatch);
    block.StatusIsNew = block.MovementSeen = false;
    block.ErrorsBefore = call.axis().message.errors;
    return call.go(watching);
}

/// The block has replaced its own event, and keeps the axis until the one that has claimed it meanwhile starts.
template <class Block>
Step take_answer_without_claim(BlockCall<Block>& call, Block& block)
{
    // The lock comes first, so that a call that fails to get it leaves the answer for the next
    // one. `enter_state` needs it too.
    const AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    if (call.take_answer() != ListAnswer::done)
        return call.fail(error::input_parameter_invalid);
    if (!call.commands() || is_stopped(call.object()))
        return call.aborted();
    enter_state(lock, call.object(), axis_state_of(block));
    return begin_watching(call, block);
}

template <class Block>
Step wait_for_list(BlockCall<Block>& call, Block& block)
{
    // This only looks at the answer. Which function takes it depends on who commands the axis and
    // who has claimed it.
    const ListAnswer answer = list_answer(block.AxisLatch);
    if (answer == ListAnswer::pending)
        return Step::wait;
    if (call.commands() && !call.claimed())
        return take_answer_without_claim(call, block);
    if (answer == ListAnswer::error && event_move_commands(call.object())) {
        // The list has disarmed the earlier event, whose block would take that for a start.
        const AxisLock lock(block.AxisLatch);
        if (!lock)
            return Step::wait;
        // The claim is confirmed although the list has failed: the block of the earlier event then
        // finds that it no longer commands the axis, and ends as aborted.
        call.confirm(lock, axis_state_of(block));
        call.release_list();
        return call.fail(error::input_parameter_invalid);
    }
    switch (call.take_start_answer(axis_state_of(block))) {
    case StartAnswer::pending: return Step::wait;
    case StartAnswer::list_error: return call.fail(error::input_parameter_invalid);
    case StartAnswer::taken_over: return call.aborted();
    case StartAnswer::error_stop: return call.fail(error::discrete_movement_not_possible);
    default: return begin_watching(call, block);
    }
}

// ---- Watching

template <class Block>
Step watch_movement(BlockCall<Block>& call, Block& block, const AxisLock& lock)
{
    const DRX40AXIS_typ& axis = call.axis();
    if (axis.movement.subject == movement::other_cause) {
        block.MovementSeen = true;
        block.Done = false;
        // In this mode the event is not active during a movement, so `Active` falls until the
        // movement has ended.
        block.Active &= block.ModeLatch != event_move_mode::after_each_movement;
    }
    // Without `MovementSeen`, the target reached by an earlier movement would end the block at
    // once. A single movement also waits until the event is no longer armed.
    if (!block.MovementSeen || !has_reached_target(call.object()) || (is_discrete(block) && block.Active))
        return Step::wait;
    // Each movement has to be seen anew. `Done` stays true until the next one begins, and the
    // block goes on watching.
    block.MovementSeen = false;
    if (!is_discrete(block)) {
        block.Done = true;
        return Step::wait;
    }
    call.object().plcopen.CommandedVelocity = 0;
    call.release(lock);
    return call.go(done_state);
}

Step watch_movement(BlockCall<AtSpeed>& call, AtSpeed& block, const AxisLock&)
{
    std::optional<float> speed = block.DriveVelocity;
    if (block.TargetParIDLatch != 0)
        speed = cyclic_value<float>(block.AxisLatch, block.TargetParIDLatch, block.SpeedOffset);
    if (!speed)
        return call.fail_at_once(error::connection_lost);
    const bool negative = block.DirectionLatch == move_direction::negative;
    const bool at_speed = runs_at(call.axis().status.speed, negative ? -*speed : *speed);
    // An axis that runs at this speed already has not reached it through the event. It must first
    // be seen at another speed, or, in the mode `once`, `watch` must have seen the start.
    block.MovementSeen |= !at_speed;
    const bool reached =
        at_speed && block.MovementSeen && (block.ModeLatch == event_move_mode::always || !block.Active);
    // With `Execute` true the output stays as long as the speed is reached. If `Execute` has
    // fallen before, it shows for one call: `VelocityShown` is still false then, and the next line
    // sets it. The two lines can't change places.
    block.InVelocity = reached && (block.Execute || !block.VelocityShown);
    block.VelocityShown = reached;
    return Step::wait;
}

/// Returns whether the axis has an error that it did not have while the event was awaited.
template <class Block>
bool has_new_error(const DRX40AXIS_typ& axis, const Block& block)
{
    const nc_object& nc = *axis.head.nc_object;
    // The status word tells of an error before its message is read and counted, so the count alone
    // would see it too late. Real and virtual axes have different bits for it.
    const uint32_t not_read_yet = is_real(axis) ? drive_status::ERROR : drive_status::VAX_ERROR;
    return axis.message.errors > block.ErrorsBefore ||
           (nc.module->channel[nc.channel].status_block->status_word & not_read_yet) != 0;
}

template <class Block>
void await_event(const DRX40AXIS_typ& axis, Block& block)
{
    const uint8_t errors = axis.message.errors;
    // While the status may be old, the drive may have started already, so the count may only fall.
    // With 2 before and 3 now it stays 2, and the third error still counts as new. If all are
    // acknowledged, it falls to 0 and the next one counts. With a fresh status it simply follows.
    block.ErrorsBefore = block.StatusIsNew ? errors : std::min(errors, block.ErrorsBefore);
    block.Event = event_awaited;
}

/// After the event: returns whether the drive has refused the start or ended the movement early. Either comes with an error.
/// Older ones say nothing, for other blocks may have left them.
template <class Block>
bool has_failed(const DRX40AXIS_typ& axis, Block& block)
{
    const bool new_error = has_new_error(axis, block);
    if (block.Event == event_awaited)
        block.Event = new_error ? event_refused : event_started;
    // After a start that was taken, a new error counts as a failure only while the target has not
    // been reached.
    return block.Event == event_refused || (new_error && axis.basis_move.target_reached == 0);
}

template <class Block>
Step watch(BlockCall<Block>& call, Block& block)
{
    const AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    const std::optional<uint8_t> status = event_status(block);
    if (!status)
        return call.fail_at_once(error::connection_lost);
    if (!call.commands())
        return call.aborted();
    McObj& object = call.object();
    const DRX40AXIS_typ& axis = call.axis();
    block.StatusIsNew |= every_record_served(&axis, block.CyclicMark);
    // A status that may be old counts as armed, or the block would see a start that has not
    // happened.
    const bool armed = !block.StatusIsNew || *status == status_armed;
    if (armed)
        await_event(axis, block);

    // The list of a block that takes over disarms the event too, and so does a start that the drive refuses.
    const bool being_taken_over = !call.claimed() && begins_movement(object);
    // `has_failed` also sets `Event`, so the order counts: it must not run while the event is
    // armed or another block is taking over. The last condition holds the error back until the
    // drive has ended its movement.
    const bool refused =
        !armed && !being_taken_over && has_failed(axis, block) && axis.movement.subject == movement::none;
    if (refused || object.axisState == state_error_stop) {
        // The axis goes to its error stop also when the drive has merely refused the start. The
        // state is entered before the release, under the same lock.
        enter_state(lock, object, state_error_stop);
        call.release(lock);
        return call.fail(is_discrete(block) ? error::discrete_movement_not_possible
                                            : error::continuous_movement_not_possible);
    }
    // The outputs stay as they are until the other block has its start; then `commands` is false
    // and this block ends as aborted.
    if (being_taken_over)
        return Step::wait;

    // On an axis that moves already, or between two calls, nothing else tells of the start.
    block.MovementSeen |= block.ModeLatch == event_move_mode::once && !armed;
    // Set before `watch_movement`, which reads it and may clear it again.
    block.Active = armed;
    return watch_movement(call, block, lock);
}

template <class Block>
Step halt(BlockCall<Block>& call, Block& block)
{
    // The outputs fall before the halt is sent, so they don't stay up while the block waits for a
    // free list.
    clear_status_outputs(block);
    if constexpr (HasTarget<Block>)
        block.Done = false;
    return send_own_halt(call, waiting_for_halt, [&](ParameterList& list) {
        add_event_halt(list, call.axis(), block.DriveDeceleration);
    });
}

template <class Block>
Step event_step(BlockCall<Block>& call, Block& block)
{
    switch (block.State) {
    case idle_state: return begin(call, block);
    case claiming: return claim(call, block);
    case arming: return arm(call, block);
    case waiting_for_list: return wait_for_list(call, block);
    case watching: return watch(call, block);
    case halting: return halt(call, block);
    case waiting_for_halt: return take_halt_answer(call, coming_to_rest);
    case coming_to_rest: return come_to_rest(call);
    default: return set_up_status(call, block);
    }
}

template <uint16_t fb_id, class Block>
void EventMove(Block& block)
{
    // No step goes to `halting` by itself; `run_block` gets it as `halt_state`. `must_halt` ties
    // this to a block that commands its axis, so the id has to fit the type of the block.
    run_block(block, {.fb_id = fb_id, .halt_state = halting, .must_halt = commands_its_axis<Block, fb_id>},
              event_step<Block>);
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_EventMoveAbsolute(MC_KQ_EventMoveAbsolute_typ* block)
{
    EventMove<fb_id::MC_KQ_EventMoveAbsolute>(*block);
}

void MC_KQ_EventMoveAdditive(MC_KQ_EventMoveAdditive_typ* block)
{
    EventMove<fb_id::MC_KQ_EventMoveAdditive>(*block);
}

void MC_KQ_EventMoveVelocity(MC_KQ_EventMoveVelocity_typ* block)
{
    EventMove<fb_id::MC_KQ_EventMoveVelocity>(*block);
}
