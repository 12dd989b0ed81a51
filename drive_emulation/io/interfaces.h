#pragma once
// The six interfaces through which an emulated axis reaches real hardware: process variables that the user
// program connects to I/O modules. Each is bound once at the start and then served in every cycle.

#include <cstdint>

#include "emulation_hardware.h"
#include "parameters/parameter_message.h"
#include "state/io.h"

namespace drive_emulation
{

/// These bind an interface to its variable. They return 0 or the error number that ends the start; the reason is in the
/// logbook.
uint16_t pxc_pv_init_EncIf(pxc_axis& axis, int index, uint16_t type, const char* name);
uint16_t pxc_pv_init_DrvIf(pxc_axis& axis, uint16_t type, const char* name);
uint16_t pxc_pv_init_TrigIf(pxc_axis& axis, int index, uint16_t type, const char* name);
uint16_t pxc_pv_init_DiDoIf(pxc_axis& axis, uint16_t type, const char* name);

/// These run one cycle of each interface; those without a variable have nothing to do, except triggers: their input is 0.
void pxc_cyc_EncIf(pxc_axis& axis, pxc_encif_rec& interface);
void pxc_cyc_DrvIf(pxc_axis& axis);
void pxc_cyc_TrigIf(pxc_axis& axis, int index);
void pxc_cyc_DiDoIf(pxc_axis& axis);

inline constexpr int no_edge = -1;
/// Lets the state of a digital input follow its level, unless it is forced, and returns the edge of this cycle:
/// 0 into the active level, 1 out of it.
int follow_input(pxc_axis& axis, uint8_t level, uint32_t bit, uint32_t& state);

/// Computes the interface's numbers anew after a change of the counter range or of the increments per revolution.
void pxc_calc_parameter_EncIf(pxc_axis& axis, encod_rec& encoder);
/// Enters the errors of the encoder's interface into the error list.
void pxc_error_info_EncIf(pxc_axis& axis, encod_rec& encoder);

} // namespace drive_emulation
