#pragma once
// What an emulated axis exchanges with the NC manager in each cycle: parameter requests and answers, status
// word, monitor values and user data, through the same images as a drive on the network.

#include <cstdint>
#include <span>

#include "emulation_config.h"
#include "parameters/parameter_table.h"
#include "state/channels.h"

namespace drive_emulation
{

/// Bytes of counter and spare byte in front of the user data's values.
inline constexpr uint32_t user_data_header = 2;

void pxc_init_com(pxc_axis& axis, const PXC_NcCfg_Axis& configuration);
void pxc_com_cycle_start(pxc_axis& axis);
void pxc_com_cycle_end(pxc_axis& axis);

std::span<const parameter_binding> frame_parameters();

} // namespace drive_emulation
