#pragma once
// The drive's controller: switching on waits for power stage and brake, switching off for the brake; its error
// flags decide whether the drive is ready.

#include <cstdint>
#include <span>

#include "controller/stops.h"
#include "parameters/parameter_table.h"
#include "state/controller.h"

namespace drive_emulation
{

/// Bits of controller::errors.
namespace controller_error
{
inline constexpr uint32_t network = 0x100;
inline constexpr uint32_t encoder_warning = 0x400;
inline constexpr uint32_t encoder_not_ready = 0x10000;
inline constexpr uint32_t quickstop = 0x20000;
inline constexpr uint32_t brake = 0x80000;
inline constexpr uint32_t without_stop = 0x2000000;
} // namespace controller_error

/// These run one cycle of an axis, for real and for simulated drive interfaces.
void pxc_lreg_std_cycle(pxc_axis& axis);
void pxc_lreg_simulation_cycle(pxc_axis& axis);
/// Supervises the axis after its output has been written.
void ctrl_task_middle(pxc_axis& axis);

void ctrl_state_on(pxc_axis& axis);
void ctrl_state_off(pxc_axis& axis);
void lreg_controller_off(pxc_axis& axis);
/// Switches the power off at once, whatever the axis does.
void power_off(pxc_axis& axis);

void ctrl_error_set(pxc_axis& axis, uint32_t flags);
void ctrl_error_clr(pxc_axis& axis, uint32_t flags);
/// Enters what keeps the controller from being switched on into the error list. Returns true when something does.
bool ctrl_chk_error(pxc_axis& axis);
/// Returns true, and reports them, when flags are set that would stop an axis whose controller is on.
bool check_stopping_errors(pxc_axis& axis);
/// Switches the supervision of the encoder. Simulation needs no encoder: its errors are cleared and no longer watched.
void ctrl_enc_chk(pxc_axis& axis, bool supervised);

std::span<const parameter_binding> controller_parameters();

} // namespace drive_emulation
