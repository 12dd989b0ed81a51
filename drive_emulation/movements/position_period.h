#pragma once
// Endless axes count on for ever, while their users think in one period (a revolution, a belt length). The offset
// of the actual period tells where it begins; targets within a period become targets of the endless position.

#include <cstdint>

#include "profile/profile_generator.h"

namespace drive_emulation
{

/// Which way a movement to a target within the period goes (930, 934). Other values take the actual period.
namespace modulo_direction
{
inline constexpr int32_t positive = 0;
inline constexpr int32_t negative = 1;
inline constexpr int32_t current = 2;
inline constexpr int32_t shortest = 3;
inline constexpr int32_t within_period = 8;
} // namespace modulo_direction

/// Lets the offset of the period follow the position from now on.
void start_modulo_offset(pxc_axis& axis, spf_rec& record);
/// Finds the offset of the period again after the position has been set anew.
void reset_modulo_offset(spf_rec& record);
void sgen_reset_modulo_offset(pxc_axis& axis);

/// Returns the start flags for a target that is given as an absolute position. On an endless axis, one with a period
/// whose software ends are ignored, it lies the short way across the end of the number range.
uint32_t absolute_target_flags(const spf_rec& record);

/// Returns the endless position that a target within the period stands for, with the decelerations (units/s^2) that a
/// running movement would stop with.
int32_t init_cmd_modulo_move(const spf_rec& record, int32_t target, float a2_pos, float a2_neg);

} // namespace drive_emulation
