// The four cyclic moves: claim the axis, open a way for the set values, start the drive's movement and feed it.

#include "single_axis/cyclic_moves/cyclic_inputs.h"

#include "frame/axis_request.h"
#include "frame/axis_rest.h"
#include "frame/drive_block_modes.h"
#include "frame/network_channels/receive_channels.h"
#include "frame/service_request.h"
#include "single_axis/cyclic_moves/set_value_channel.h"
#include "single_axis/moves/own_halt.h"
#include "single_axis/power_and_status/override.h"

#include "function_block_ids.h"

#include <algorithm>
#include <cmath>

namespace motion_library
{

namespace
{

enum State : uint8_t
{
    claiming = 1,
    booking_channel,
    waiting_for_place,
    ending_other_kind,
    waiting_for_other_kind,
    // From here on the block writes its set values.
    configuring,
    waiting_for_configuration,
    asking_channel,
    waiting_for_channel,
    starting,
    waiting_for_start,
    following,
    halting,
    waiting_for_halt,
    // And no longer here.
    coming_to_rest
};

constexpr uint16_t start_states[] = {
    state_standstill,        state_discrete_motion, state_discrete_by_drive, state_discrete_update_error,
    state_continuous_motion, state_event_move,      state_torque_control,    state_cyclic_without_override};

/// A channel that has just been set up may not have had a value yet.
constexpr uint8_t most_status_retries = 10;

/// Values of the drive's start commands.
constexpr uint16_t start_with_filters = 2;
constexpr uint16_t start_without_filters = 3;

/// Adds the second value, and makes a REAL of a speed that comes as whole units and a fraction.
constexpr Wire adder_wiring[] = {{dfx::arith::mode, wiring::sum}};
constexpr DriveBlockRow adder[] = {{DriveBlockKind::arith, 1, adder_wiring, fb_id::MC_KQ_MoveCyclicVelocity}};

template <class Block>
bool uses_adder(const Block& block)
{
    return !FollowsPosition<Block> || options_of(block).additive != 0;
}

template <class Block>
uint16_t source_of(const Block& block)
{
    return uses_channel(block) ? receive_parameters[block.ReceiveIndex].value : block.SetValueParIDLatch;
}

bool follows_position(uint16_t id)
{
    return id == fb_id::MC_KQ_MoveCyclicPosition || id == fb_id::MC_KQ_MoveCyclicPositionExt;
}

bool follows_speed(uint16_t id)
{
    return id == fb_id::MC_KQ_MoveCyclicVelocity || id == fb_id::MC_KQ_MoveCyclicVelocityExt;
}

/// Returns whether the drive may take the values of the axis's channel or adder for something else than the block means.
template <class Block>
bool may_follow_other_kind(const Block& block)
{
    const McObj& object = object_of(block.AxisLatch);
    // An event move before its event, and torque control before its start, leave the drive in the movement that an
    // earlier list has started.
    const bool moves_by_list = axis_of(object).movement.subject == ncSETUP;
    if (event_move_commands(object))
        return moves_by_list;
    uint16_t id = object.command.fb_id;
    if (id == fb_id::MC_KQ_TorqueControl && moves_by_list) {
        if (uses_adder(block) && DriveBlocks(block.AxisLatch, id, adder).created(DriveBlockKind::arith))
            return true; // who has used it last is not known
        if (uses_channel(block))
            id = object.mcMod->receiveChannel[block.ReceiveIndex].ownerFbId;
    }
    return FollowsPosition<Block> ? follows_speed(id) : follows_position(id);
}

// ---- Set values

/// Returns the position that the drive follows or is about to, if it comes from a block. The next one of a periodic axis is
/// the one nearest to that, and not to the axis: a fast axis may be turns behind, and an added value keeps it away for good.
template <class Block>
std::optional<int32_t> followed_position(const Block& block)
{
    const McObj& object = object_of(block.AxisLatch);
    const bool by_other = object.setValuePlace.feedsPosition && follows_position(object.command.fb_id);
    if (block.State < waiting_for_start && !by_other)
        return std::nullopt;
    return last_set_value(object).units;
}

/// Takes the input of this call. Returns false, and keeps the last value, when it is no number.
template <class Block>
bool take_set_value(Block& block, const ModuloRecord& position)
{
    if constexpr (FollowsPosition<Block>) {
        const auto value =
            to_set_position(position, block.CyclicPosition, block.cyclicAbsolute, followed_position(block));
        if (!value)
            return false;
        block.DrivePosition = value->units;
        block.DriveFraction = value->fraction;
    } else {
        const float speed = to_drive_speed(position, block.Velocity);
        if (!std::isfinite(speed))
            return false;
        block.DriveVelocity = block.DirectionLatch == move_direction::negative ? -speed : speed;
    }
    return true;
}

/// Returns whether an override of 0 keeps the axis at rest. It makes up for the way that it misses, but not for whole turns.
template <class Block>
bool is_held(const Block& block)
{
    return FollowsPosition<Block> && block.State == following &&
           block.AxisLatch->basis_move.speed_override == 0;
}

/// Returns false when the input is no number. From the fall of `Enable` to the halt, and while an override of 0 holds the
/// axis, the drive gets the last value.
template <class Block>
bool feed(BlockCall<Block>& call, Block& block)
{
    if (!uses_channel(block) || block.State < configuring || block.State > waiting_for_halt)
        return true;
    if (block.State < following ? !call.claimed() : !call.commands())
        return true;
    const bool keeps_value = !block.Enable || block.State >= halting || is_held(block);
    const bool valid = keeps_value || take_set_value(block, call.object().modulo);
    if constexpr (FollowsPosition<Block>)
        write_set_value(call.object(), {block.DrivePosition, block.DriveFraction});
    else
        write_set_value(call.object(), {0, block.DriveVelocity});
    return valid;
}

// ---- Overrides

template <class Block>
void suspend_overrides(Block& block)
{
    if constexpr (CanSuspendOverrides<Block>) {
        block.OverridesSuspended = block.DisableOverrideLatch != 0;
        if (block.OverridesSuspended)
            SetOverride(block.AxisLatch, 1, 1);
    }
}

/// After every call, since the frame can end the block too. Another block may have taken the axis without overrides.
void restore_overrides_at_end(MC_KQ_MoveCyclicPositionExt_typ& block)
{
    if (!block.OverridesSuspended || (block.State != idle_state && block.State < done_state))
        return;
    block.OverridesSuspended = false;
    if (block.AxisLatch == nullptr)
        return;
    const McObj& object = object_of(block.AxisLatch);
    if (object.axisState != state_cyclic_without_override)
        SetOverride(block.AxisLatch, object.velocityOverride, object.accelOverride);
}

// ---- Inputs and claim

template <class Block>
Step begin(BlockCall<Block>& call, Block& block)
{
    if (!call.axis_initialised())
        return Step::wait;
    if (call.axis().head.interface_type == interface_type::can)
        return call.fail(error::not_available_on_can);
    const bool valid = latch_inputs(block, call.axis()) &&
                       (!uses_channel(block) || take_set_value(block, call.object().modulo));
    return valid ? call.go(claiming) : call.fail(error::input_parameter_invalid);
}

template <class Block>
Step claim(BlockCall<Block>& call, Block& block)
{
    if (!call.ready(check::ready_to_move))
        return Step::wait;
    if (std::ranges::find(start_states, call.object().axisState) == std::end(start_states))
        return call.fail(error::movement_not_allowed);
    if (uses_channel(block) && !find_set_value_channel(call.axis()))
        return call.fail(error::no_free_receive_channel);
    if (!call.try_claim(axis_state_of(block)))
        return Step::wait;
    suspend_overrides(block);
    return call.go(uses_channel(block) ? booking_channel : ending_other_kind);
}

// ---- The way of the set values

template <class Block>
Step book_channel(BlockCall<Block>& call, Block& block)
{
    if (call.object().setValuePlace.buffer == nullptr) {
        const bool asked = request_place(call.axis(), block.ListLockKey, call.fb_id());
        return asked ? call.go(waiting_for_place, Step::wait) : Step::wait;
    }
    const ScopedKey lock(call.object().mcMod->receiveLock, block.ReceiveLockKey);
    if (!lock)
        return Step::wait;
    const std::optional<uint8_t> channel = find_set_value_channel(call.axis());
    if (!channel)
        return call.fail(error::no_free_receive_channel);
    block.ReceiveIndex = *channel;
    book_set_value_channel(call.axis(), *channel, call.fb_id());
    return call.go(ending_other_kind);
}

template <class Block>
Step wait_for_place(BlockCall<Block>& call)
{
    const ListAnswer answer = take_place(call.object());
    if (answer == ListAnswer::pending)
        return Step::wait;
    call.release_list();
    return answer == ListAnswer::done ? call.go(booking_channel) : call.fail(error::drive_error);
}

template <class Block>
Step end_other_kind(BlockCall<Block>& call, Block& block)
{
    if (!may_follow_other_kind(block))
        return call.go(configuring);
    ParameterList list = call.list();
    if (!list || !call.claimed())
        return Step::wait;
    if (call.object().axisState == state_torque_control)
        leave_torque_control(list, call.axis(), block.DriveDeceleration);
    add_limited_halt(list, call.axis(), block.DriveDeceleration);
    return call.send(list, ListKind::movement, waiting_for_other_kind);
}

/// The whole state that waits for a list with which the block takes command of the axis.
template <class Block>
Step take_command(BlockCall<Block>& call, uint16_t axis_state, uint8_t next_state)
{
    switch (call.take_start_answer(axis_state)) {
    case StartAnswer::pending: return Step::wait;
    case StartAnswer::list_error: return call.fail(error::parameter_list_failed);
    case StartAnswer::taken_over: return call.aborted();
    case StartAnswer::error_stop: return call.fail(error::drive_error);
    default: break;
    }
    call.object().plcopen.CommandedVelocity = 0; // that of the movement before
    return call.go(next_state);
}

template <class Block>
void add_limits(ParameterList& list, const Block& block)
{
    McObj& object = object_of(block.AxisLatch);
    const float speed = FollowsPosition<Block> ? block.DriveVelocity : 0;
    MovementValues values = in_both_directions(speed, block.DriveAcceleration, block.DriveDeceleration);
    replace_small_values(values, limits_in_force(*block.AxisLatch), true);
    keep_within_limits(*block.AxisLatch, values); // the drive checks a cyclic movement against none
    if (FollowsPosition<Block>) {
        add_speeds_to_target(list, object, values);
    } else {
        list.set_changed(par_id(object, Slot::speed_pos), values.speedPos, object.shadow.shadowSpeedPos);
        list.set_changed(par_id(object, Slot::speed_neg), values.speedNeg, object.shadow.shadowSpeedNeg);
    }
    add_accelerations(list, object, values);
}

template <class Block>
void add_additive(ParameterList& list, const DriveBlocks& blocks, const Block& block)
{
    const uint16_t additive = options_of(block).additive;
    blocks.set(list, dfx::arith::parid_input2, additive != 0 ? additive : wiring::zero);
}

template <class Block>
Step configure(BlockCall<Block>& call, Block& block)
{
    ParameterList list = call.list();
    if (!list || !call.claimed())
        return Step::wait;
    const McObj& object = call.object();
    if (uses_adder(block)) {
        DriveBlocks blocks(block.AxisLatch, call.fb_id(), adder);
        if (const Booking booking = blocks.book(); !booking)
            return booking.error != 0 ? call.fail(booking.error) : Step::wait;
        blocks.create_all(list);
        block.AdderInUse = !call.commands() &&
                           (follows_position(object.command.fb_id) || follows_speed(object.command.fb_id));
        // The running block would lose its added value, also when this one gives up.
        if (!block.AdderInUse)
            add_additive(list, blocks, block);
    }
    if (uses_channel(block))
        add_set_value_channel(list, object, block.ReceiveIndex, interpolation_of(block, object.plcopen));
    if (!event_move_commands(object)) // its movement would start with them, also when this block gives up
        add_limits(list, block);
    if (list.count() == 0)
        return call.go(starting);
    block.StatusReads = 0;
    return call.send(list, ListKind::setup, waiting_for_configuration, with_drive_blocks);
}

template <class Block>
Step ask_channel(BlockCall<Block>& call, Block& block)
{
    const uint16_t status = receive_parameters[block.ReceiveIndex].status;
    const bool asked =
        request_number(block.AxisLatch, block.ListLockKey, status, call.fb_id()) == ServiceStart::accepted;
    return asked ? call.go(waiting_for_channel, Step::wait) : Step::wait;
}

template <class Block>
Step wait_for_channel(BlockCall<Block>& call, Block& block)
{
    const NumberAnswer status =
        take_number(block.AxisLatch, block.ListLockKey, receive_parameters[block.ReceiveIndex].status);
    if (status.answer != ServiceAnswer::done)
        return status.answer == ServiceAnswer::pending ? Step::wait : call.fail(error::drive_error);
    if (status.value == 0)
        return call.go(starting);
    return block.StatusReads++ < most_status_retries ? call.go(asking_channel)
                                                     : call.fail(error::cyclic_configuration_failed);
}

// ---- The movement

/// Torque control ends with this list, not before: until then the block may still give up.
template <class Block>
Step start(BlockCall<Block>& call, Block& block)
{
    ParameterList list = call.list();
    if (!list || !call.claimed())
        return Step::wait;
    const McObj& object = call.object();
    if (object.axisState == state_torque_control)
        leave_torque_control(list, call.axis(), block.DriveDeceleration);
    add_limits(list, block);

    constexpr bool position = FollowsPosition<Block>;
    uint16_t source = source_of(block);
    if (uses_adder(block)) {
        const DriveBlocks blocks(block.AxisLatch, call.fb_id(), adder);
        if (block.AdderInUse)
            add_additive(list, blocks, block);
        blocks.set(list, dfx::arith::parid_input1, source);
        source = position ? blocks(dfx::arith::result_value_i4) : blocks(dfx::arith::result_value_r4);
    }
    list.set(par_id(object, position ? Slot::cyclic_position_source : Slot::cyclic_speed_source), source);
    list.set(par_id(object, position ? Slot::start_cyclic_position : Slot::start_cyclic_speed),
             options_of(block).unfiltered ? start_without_filters : start_with_filters);
    return call.send(list, ListKind::movement, waiting_for_start, with_drive_blocks);
}

template <class Block>
Step wait_for_start(BlockCall<Block>& call, Block& block)
{
    const Step step = take_command(call, axis_state_of(block), following);
    if (block.State == following) {
        suspend_overrides(block); // `MC_SetOverride` has not known of the block until now
        if (uses_channel(block))
            call.object().mcMod->receiveChannel[block.ReceiveIndex].ownerFbId = call.fb_id();
        call.object().setValuePlace.feedsPosition = uses_channel(block) && FollowsPosition<Block>;
        block.ParIDInUse = source_of(block);
        block.Active = true;
    }
    return step;
}

template <class Block>
Step halt(BlockCall<Block>& call, Block& block)
{
    block.Active = false;
    call.object().setValuePlace.feedsPosition = false; // the axis leaves the last one behind
    const Slot command = options_of(block).ends_with_stop ? Slot::stop : Slot::halt;
    return send_own_halt(call, waiting_for_halt, [&](ParameterList& list) {
        add_limited_halt(list, call.axis(), block.DriveDeceleration, command);
    });
}

// ---- The engine

constexpr bool waits_for_answer(uint8_t state)
{
    return state == waiting_for_place || state == waiting_for_other_kind ||
           state == waiting_for_configuration || state == waiting_for_channel || state == waiting_for_start;
}

/// Returns the step of a block that can't go on with its start or its movement, else nothing.
template <class Block>
std::optional<Step> interruption(BlockCall<Block>& call, Block& block, bool value_valid)
{
    if (block.State == idle_state || block.State >= halting || waits_for_answer(block.State))
        return std::nullopt;
    if (!call.enabled())
        return call.go(halting);
    if (block.State == claiming)
        return std::nullopt;
    if (block.State == following ? !call.commands() : !call.claimed())
        return call.aborted();
    if (call.object().axisState == state_error_stop) {
        if (const AxisLock lock(block.AxisLatch); lock)
            call.release(lock);
        return call.fail(error::continuous_movement_not_possible);
    }
    return value_valid ? std::nullopt : std::optional(call.fail(error::input_parameter_invalid));
}

template <class Block>
Step cyclic_step(BlockCall<Block>& call, Block& block)
{
    if (!FollowsPosition<Block> && uses_channel(block)) // the drive would go on with the last speed
        call.attend();
    if (const std::optional<Step> step = interruption(call, block, feed(call, block)))
        return *step;
    switch (block.State) {
    case idle_state: return begin(call, block);
    case claiming: return claim(call, block);
    case booking_channel: return book_channel(call, block);
    case waiting_for_place: return wait_for_place(call);
    case ending_other_kind: return end_other_kind(call, block);
    case waiting_for_other_kind: return take_command(call, state_discrete_by_drive, configuring);
    case configuring: return configure(call, block);
    case waiting_for_configuration:
        return call.after_list(uses_channel(block) ? asking_channel : starting, error::parameter_list_failed);
    case asking_channel: return ask_channel(call, block);
    case waiting_for_channel: return wait_for_channel(call, block);
    case starting: return start(call, block);
    case waiting_for_start: return wait_for_start(call, block);
    case following: return Step::wait;
    case halting: return halt(call, block);
    case waiting_for_halt: return take_halt_answer(call, coming_to_rest);
    default: return come_to_rest(call);
    }
}

template <uint16_t fb_id, class Block>
void CyclicMove(Block& block)
{
    run_block(block,
              {.fb_id = fb_id,
               .on_disable = OnDisable::own_way,
               .halt_state = halting,
               .must_halt = commands_its_axis<Block, fb_id>},
              cyclic_step<Block>);
    if (has_ended(block))
        block.ParIDInUse = 0;
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_MoveCyclicPosition(MC_KQ_MoveCyclicPosition_typ* block)
{
    CyclicMove<fb_id::MC_KQ_MoveCyclicPosition>(*block);
}

void MC_KQ_MoveCyclicVelocity(MC_KQ_MoveCyclicVelocity_typ* block)
{
    CyclicMove<fb_id::MC_KQ_MoveCyclicVelocity>(*block);
}

void MC_KQ_MoveCyclicPositionExt(MC_KQ_MoveCyclicPositionExt_typ* block)
{
    CyclicMove<fb_id::MC_KQ_MoveCyclicPositionExt>(*block);
    restore_overrides_at_end(*block);
}

void MC_KQ_MoveCyclicVelocityExt(MC_KQ_MoveCyclicVelocityExt_typ* block)
{
    CyclicMove<fb_id::MC_KQ_MoveCyclicVelocityExt>(*block);
}
