#pragma once
// The motor's holding brake: engaged and released by the controller or by commands, with the time that its
// mechanics take.

#include <cstdint>
#include <span>

#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_table.h"
#include "state/controller.h"

namespace drive_emulation
{

/// Brake modes (parameter 90).
namespace brake_mode
{
inline constexpr uint32_t none = 76;
inline constexpr uint32_t by_controller = 1; // bit: the controller engages, releases and waits
inline constexpr uint32_t by_command = 2;    // bit: commands are allowed while the controller is on
} // namespace brake_mode

void init_brake_var(pxc_axis& axis);
void brake_on(pxc_axis& axis);
void brake_off(pxc_axis& axis);
/// Returns true while the controller still has to wait for the brake.
bool wait_brake_on(const pxc_axis& axis);
bool wait_brake_off(const pxc_axis& axis);
bool brake_is_configured(const pxc_axis& axis);

std::span<const parameter_binding> brake_parameters();

} // namespace drive_emulation
