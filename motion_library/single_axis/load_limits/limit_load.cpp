/*
 * Keeps the accelerating torque of an axis, in one direction or both, within a load that may
 * change in every cycle. The block takes one of two variables in the drive, sets up the cyclic
 * reading of the limiter's status and the cyclic writing of the load, and only then makes the
 * limits read the variable. Each step function does one state and names the next; `LimiterCall`
 * has the way out. Blocks on the same axis meet in `loadLimitFlags`: the variable is marked early,
 * the direction only once the list that bends the limits is accepted.
 */
#include "load_limits.h"

#include "single_axis/load_limits/limiter_call.h"

namespace motion_library
{

namespace
{

using namespace limiter_state;
// These share the `State` byte with 13 to 18 of `limiter_state` and with the states of
// `cyclic_setup`. A new value must differ from all of them, as one that `step` doesn't list falls
// to its default.
enum State : uint8_t
{
    taking_variable = 1,
    waiting_for_variables = 2,
    first_load = 11,
    waiting_for_load = 12,
};

using Call = LimiterCall<MC_LimitLoad_typ>;

/// Bits of the limiter's status, in the motor's sense of rotation.
constexpr uint8_t limits_forwards = 0x5;
constexpr uint8_t limits_backwards = 0xA;

// Goes by the latched direction, so a change of the input while the block runs has no effect. The
// table has no range check: `begin` must have refused values above `both` before.
uint8_t direction_flags(const MC_LimitLoad_typ& block)
{
    constexpr uint8_t flags[] = {limiter_flag::positive, limiter_flag::negative, limiter_flag::directions};
    return flags[block.DirectionLatch];
}

Step begin(Call& call, MC_LimitLoad_typ& block)
{
    if (!call.axis_has_limiter())
        return Step::wait;
    block.DirectionLatch = block.Direction;
    if (block.DirectionLatch > load_direction::both)
        return call.fail(error::input_parameter_invalid);
    // An early answer only. Another block can still take the direction during the set-up, so the
    // check comes again in `take_variable` and in `bend`, each time with a list in hand.
    if (call.is_taken(direction_flags(block)))
        return call.fail(error::block_already_active);
    return is_torque_limit(block.Load) ? call.go(taking_variable) : call.fail(error::input_parameter_invalid);
}

/// Has the drive make the variables, and then takes one of the two.
Step take_variable(Call& call, MC_LimitLoad_typ& block)
{
    if (!call.enabled())
        return call.leave();
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    if (call.is_taken(direction_flags(block)))
        return call.fail(error::block_already_active);
    DriveBlocks variables(block.AxisLatch, call.fb_id(), limit_variables);
    if (const Booking booking = variables.book(); !booking)
        return booking.error != 0 ? call.fail(booking.error) : Step::wait;
    // The finished list leads back to this state, so the code below runs only when `create` has
    // nothing left to send.
    if (variables.create(list, dfx::var::variable0_r4)) {
        call.sent(list, waiting_for_variables);
        return Step::wait;
    }

    const bool second = call.is_taken(limiter_flag::first_variable);
    if (second && call.is_taken(limiter_flag::second_variable))
        return Step::wait; // two blocks are setting up, and one of them may yet fail
    // The direction isn't marked yet. If `Enable` falls before `bend` has sent its list, `leave`
    // gives the variable back and needs no restoration.
    take_flags(call.object(), block.Share,
               second ? limiter_flag::second_variable : limiter_flag::first_variable);
    block.LoadParID = variables(second ? dfx::var::variable1_r4 : dfx::var::variable0_r4);
    return call.go(cyclic_setup::read);
}

/// Returns false when `Load` is not valid; the block has failed then.
bool write_load(Call& call, MC_LimitLoad_typ& block)
{
    // Read once, so that the value checked is the value written.
    const float load = block.Load;
    if (!is_torque_limit(load)) {
        call.fail(error::input_parameter_invalid);
        return false;
    }
    put_cyclic_value(block.AxisLatch, block.LoadParID, load);
    return true;
}

Step set_up_load(Call& call, MC_LimitLoad_typ& block)
{
    if (!call.enabled())
        return call.leave();
    CyclicWriteRequest request = write_request(call);
    request.entry[0] = {.parId = block.LoadParID, .size = sizeof(float)};
    return set_up_writing(call, request, first_load);
}

/// The limiter must not read the variable before `Load` is there: it holds 0, or the limit of some earlier time.
Step send_load_ahead(Call& call, MC_LimitLoad_typ& block)
{
    if (!call.enabled())
        return call.leave();
    if (!write_load(call, block))
        return Step::wait;
    // The first pass puts the load and takes the mark, later ones compare with it. The mark comes
    // after the write, so that the wait is for records that carry the load.
    if (block.State == waiting_for_load)
        return every_record_served(block.AxisLatch, block.CyclicMark) ? call.go(bending) : Step::wait;
    block.CyclicMark = cyclic_mark(block.AxisLatch);
    return call.go(waiting_for_load, Step::wait);
}

Step bend(Call& call, MC_LimitLoad_typ& block)
{
    if (!call.enabled())
        return call.leave();
    if (!write_load(call, block))
        return Step::wait;
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    const uint8_t flags = direction_flags(block);
    if (call.is_taken(flags))
        return call.fail(error::block_already_active);
    uint8_t bent = 0;
    // With both directions, two limits read the same variable: on an axis that doesn't count
    // inverted, `bent` becomes 0x1 | 0x4 = 0x5. With the positive one alone on an inverted axis it
    // is 0x4.
    for (const bool negative : {false, true}) {
        if ((flags & (negative ? limiter_flag::negative : limiter_flag::positive)) == 0)
            continue;
        const Limit limit = accelerating_limit(call.axis(), negative);
        add_limit_source(list, limit, block.LoadParID);
        bent |= bit_of(limit);
    }
    add_limiter_on(list);
    // Marked only when the list is accepted: from then on `leave` goes through the restoration.
    if (call.sent(list, waiting_for_limiter)) {
        take_flags(call.object(), block.Share, flags);
        block.Share.bentLimits = bent;
    }
    return Step::wait;
}

Step limit(Call& call, MC_LimitLoad_typ& block)
{
    // `Enable` comes before the load, so a block that is switched off leaves normally even if
    // `Load` has become invalid.
    if (!call.enabled())
        return call.leave();
    if (!write_load(call, block))
        return Step::wait;
    const auto bends = [&](Limit limit) { return (block.Share.bentLimits & bit_of(limit)) != 0; };
    // Only the bits of the bent limits count. One direction gives 0x5 or 0xA, both give 0xF.
    call.show_status((bends(accelerating_forwards) ? limits_forwards : 0) |
                     (bends(accelerating_backwards) ? limits_backwards : 0));
    return Step::wait;
}

Step step(Call& call, MC_LimitLoad_typ& block)
{
    switch (block.State) {
    case idle_state: return begin(call, block);
    case taking_variable: return take_variable(call, block);
    case waiting_for_variables: return call.after_list(taking_variable, error::parameter_list_failed);
    case cyclic_setup::write:
    case cyclic_setup::write_list: return set_up_load(call, block);
    case first_load:
    case waiting_for_load: return send_load_ahead(call, block);
    case bending: return bend(call, block);
    case waiting_for_limiter: return call.after_list(limiting, error::parameter_list_failed);
    case limiting: return limit(call, block);
    // The states that set up the reading of the status. When `Enable` falls they end in `leaving`.
    default: return call.set_up_status(cyclic_setup::write, call.enabled());
    }
}

} // namespace
} // namespace motion_library

void MC_LimitLoad(MC_LimitLoad_typ* block)
{
    using namespace motion_library;
    unless_idle(*block, [=] {
        Call call(*block, fb_id::MC_LimitLoad);
        call.shows(block->Limiting);
        call.run_limiter([&] { return step(call, *block); });
    });
}
