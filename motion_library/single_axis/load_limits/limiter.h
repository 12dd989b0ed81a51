/// The torque limiter of a drive, which the load limits of an axis share. Each of its four limits reads a parameter; a block
/// *bends* a limit to a parameter of its own. The axis's `loadLimitFlags` tell which parts are taken.
#pragma once

#include "load_limits.h"

#include <cstdint>

namespace motion_library
{

class ParameterList;
struct McObj;

/// The limits in the motor's sense of rotation, in the order in which they are sent.
enum Limit : uint8_t
{
    accelerating_forwards,
    braking_forwards,
    accelerating_backwards,
    braking_backwards,
    limit_count
};

constexpr uint8_t bit_of(Limit limit) { return static_cast<uint8_t>(1 << limit); }

/// Returns the limit of the accelerating torque for a direction of the axis.
Limit accelerating_limit(const DRX40AXIS_typ&, bool negative);

/// Bits of `loadLimitFlags`.
namespace limiter_flag
{
inline constexpr uint8_t positive = 0x3;
inline constexpr uint8_t negative = 0xC;
inline constexpr uint8_t directions = positive | negative;
inline constexpr uint8_t first_variable = 0x10; ///< of the two in the drive that `MC_LimitLoad` writes to
inline constexpr uint8_t second_variable = 0x20;
} // namespace limiter_flag

/// Marks parts of the limiter as the block's. Needs the object lock.
void take_flags(McObj&, LimiterShare&, uint8_t flags);
/// Returns whether the begin hook has taken the block's parts away: the drive was gone.
bool share_is_void(const McObj&, const LimiterShare&);
/// Ends the block's share. What it has of a lost drive stays marked, so that the begin hook puts the limiter back.
void give_back(const DRX40AXIS_typ*, LimiterShare&);

/// Adds the entry that makes a limit read `source`; 0 = the axis's own parameter.
void add_limit_source(ParameterList&, Limit, uint16_t source);
/// Adds the entries that lead the feed-forward current past the limiter, or through it again.
void add_feed_forward(ParameterList&, bool past_limiter);
/// Adds the entry with which the limiter begins to follow the bent limits.
void add_limiter_on(ParameterList&);
/// Adds the entries that put back what the block has bent, and the limiter's mode unless another block needs it.
void add_restoration(ParameterList&, const McObj&, const LimiterShare&);

} // namespace motion_library
