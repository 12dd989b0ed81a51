#pragma once
// What the manager and the motion library ask every axis about its cam automat and that of its virtual axis:
// its state and how it reports. Neither runs here.

#include <cstdint>
#include <span>

#include "parameters/parameter_table.h"

namespace drive_emulation
{

struct cam_automat
{
    uint32_t status; ///< 0 = off
    uint32_t state_index;
    uint32_t message_mode;
};

void init_cam_automats(pxc_axis& axis);

std::span<const parameter_binding> cam_automat_parameters();

} // namespace drive_emulation
