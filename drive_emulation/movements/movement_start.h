#pragma once
// What it takes to start a movement and to change its speed on the way, alike for the axis and its virtual axis:
// its target or speed, the parameters in force, overrides. Functions that can refuse return true then, with the
// response error written.

#include <cstdint>
#include <span>

#include "failed.h"
#include "parameter_ids.h"
#include "profile/profile_generator.h"

namespace drive_emulation
{

/// How a command starts its movement.
namespace start_flag
{
inline constexpr uint32_t without_filters = 1;
inline constexpr uint32_t without_limit_check = 2; ///< basis parameters and overrides may exceed the limits
inline constexpr uint32_t follow = 4;              ///< the target's speed is fed forward
inline constexpr uint32_t force_lag_error = 8;
inline constexpr uint32_t target_wraps = 16; ///< it was counted from the position, modulo 2^32
} // namespace start_flag

Failed set_v_override_f(spf_rec& record, uint32_t raw);
Failed set_a_override_f(spf_rec& record, uint32_t raw);

/// Takes the goal of a command into the record.
Failed select_basis_move_init(pxc_axis& axis, spf_rec& record, uint16_t command, uint32_t flags);
/// Lets the profile go to this target and end there.
void set_target(spf_rec& record, const axis_position& target, bool wraps);
/// Lets the profile go after this source in every cycle; with `follow` its speed is fed forward.
void follow_source(spf_rec& record, const position_source& source, bool follow);
/// Takes a parameter set over into the running movement, with these override factors.
void set_move_para(spf_rec& record, const move_para& set, float speed_factor, float acceleration_factor);
/// Takes the command's parameter set over into the running movement.
void set_move_para_basis_sgen(spf_rec& record);
/// Stop and homing movements brake and accelerate with one value per direction, in units per cycle squared.
void set_cycle_accelerations(spf_rec& record, float a_pos, float a_neg);

/// Gives a target counted from the running positioning's target, else from the set position. Returns true when refused.
Failed relative_target(const spf_rec& record, int32_t distance, axis_position& target);

/// Starts a positioning with `start`, which returns true when refused: then the old target stays.
template <class Start>
Failed start_positioning(spf_rec& record, const axis_position& target, Start start)
{
    const axis_position previous = record.absolute_target;
    record.absolute_target = target;
    const Failed refused = start();
    if (refused)
        record.absolute_target = previous;
    return refused;
}

/// The values of a start command for cyclic set values, and the flags that they stand for.
struct start_code
{
    uint32_t code;
    uint32_t flags;
};
inline constexpr start_code cyclic_position_codes[] = {
    {1, 0},
    {2, start_flag::without_limit_check | start_flag::follow},
    {3, start_flag::without_limit_check | start_flag::follow | start_flag::without_filters},
    {260, start_flag::follow},
};
inline constexpr start_code cyclic_speed_codes[] = {
    {2, start_flag::without_limit_check},
    {3, start_flag::without_limit_check | start_flag::without_filters},
    {260, 0},
    {4, start_flag::force_lag_error}, // these two only for an axis with a position loop
    {5, start_flag::force_lag_error | start_flag::without_limit_check | start_flag::without_filters},
};
inline constexpr size_t virtual_cyclic_speed_codes = 3;
/// Gives the flags of a code. Returns true when the code is none of `codes`.
Failed find_start_flags(std::span<const start_code> codes, uint32_t code, uint32_t& flags);

} // namespace drive_emulation
