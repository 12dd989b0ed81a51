/*
 * Keeps the account of who has which part of an axis's torque limiter, and builds the list entries
 * that redirect its limits. A block's share records its flags, its bent limits and the axis's
 * reset count; the flags of all shares together stand in `loadLimitFlags`. The list functions only
 * add entries, and sending them is up to the caller.
 */
#include "single_axis/load_limits/limiter.h"

#include "frame/axis_checks.h"
#include "frame/parameter_list.h"
#include "single_axis/motor.h"
#include "state/library_records.h"

#include "parameter_ids.h"

#include <atomic>

namespace motion_library
{

namespace
{

constexpr uint32_t standard_limits = 1;
constexpr uint32_t limits_by_parameter = 2;
constexpr uint16_t no_parameter = 0;

// Indexed by `Limit`, so the rows must keep the order of that enum.
constexpr struct
{
    uint16_t input;
    uint16_t standard_source;
} limits[limit_count] = {
    {parid::torque_limiter_parid_lim_t1_pos, parid::torque_limiter_max_acceleration_torque_positive},
    {parid::torque_limiter_parid_lim_t2_pos, parid::torque_limiter_max_deceleration_torque_positive},
    {parid::torque_limiter_parid_lim_t1_neg, parid::torque_limiter_max_acceleration_torque_negative},
    {parid::torque_limiter_parid_lim_t2_neg, parid::torque_limiter_max_deceleration_torque_negative},
};

} // namespace

// Inverted counting swaps the sides: the positive direction of an inverted axis is the motor's
// backwards.
Limit accelerating_limit(const DRX40AXIS_typ& axis, bool negative)
{
    return negative != counts_inverted(axis) ? accelerating_backwards : accelerating_forwards;
}

// A block that ends can't wait for the object lock, so the flags are changed in one step.
void take_flags(McObj& object, LimiterShare& share, uint8_t flags)
{
    std::atomic_ref(object.loadLimitFlags).fetch_or(flags);
    share.flags |= flags;
    share.resetCount = object.loadLimitResets;
}

bool share_is_void(const McObj& object, const LimiterShare& share)
{
    // The count is compared only while the share has flags, since an empty share holds no count
    // taken from the axis.
    return share.flags != 0 && share.resetCount != object.loadLimitResets;
}

void give_back(const DRX40AXIS_typ* axis, LimiterShare& share)
{
    // After a reset the same flags may belong to another block, so a void share must not clear
    // them. It is emptied in any case, which makes a second call do nothing.
    if (share.flags != 0 && axis != nullptr && !is_lost(axis) && !share_is_void(object_of(axis), share))
        std::atomic_ref(object_of(axis).loadLimitFlags).fetch_and(static_cast<uint8_t>(~share.flags));
    share = {};
}

void add_limit_source(ParameterList& list, Limit limit, uint16_t source)
{
    list.set(limits[limit].input, source != 0 ? source : limits[limit].standard_source);
}

void add_feed_forward(ParameterList& list, bool past_limiter)
{
    constexpr uint16_t current = parid::feed_forward_stator_current;
    // One input gets the current and the other gets 0, so that it isn't added both before and
    // after the limiter.
    list.set(parid::torque_limiter_parid_stator_current, past_limiter ? no_parameter : current);
    list.set(parid::torque_limiter_parid_additiv_output_current, past_limiter ? current : no_parameter);
}

void add_limiter_on(ParameterList& list) { list.set(parid::torque_limiter_mode, limits_by_parameter); }

void add_restoration(ParameterList& list, const McObj& object, const LimiterShare& share)
{
    for (uint8_t limit = 0; limit < limit_count; ++limit) {
        if ((share.bentLimits & bit_of(Limit{limit})) != 0)
            add_limit_source(list, Limit{limit}, no_parameter);
    }
    // With shares 0x3 and 0xC on the axis, the first to leave finds 0xF & ~0x3 = 0xC and lets the
    // mode be. The second finds 0 and sets the standard mode. The flags of the variables don't
    // count here.
    if ((object.loadLimitFlags & ~share.flags & limiter_flag::directions) == 0)
        list.set(parid::torque_limiter_mode, standard_limits);
}

} // namespace motion_library
