#pragma once
// Event starts: a movement that begins by itself in the cycle in which a parameter changes from 0 to another value.

#include <cstdint>

#include "failed.h"
#include "profile/profile_generator.h"

namespace drive_emulation
{

namespace event_start_mode
{
inline constexpr uint32_t off = 0;
inline constexpr uint32_t once = 1;
inline constexpr uint32_t after_each_movement = 2; ///< events during the started movement do nothing
inline constexpr uint32_t always = 3;
} // namespace event_start_mode

/// Arms or disarms the event start.
void set_evmove_mode(pxc_axis& axis, spf_rec& record, uint32_t mode);
/// Sets the command that an event starts. A virtual axis knows its commands by the numbers of the axis, too. Returns
/// true when there is no such command.
Failed set_event_command(spf_rec& record, uint16_t command);

} // namespace drive_emulation
