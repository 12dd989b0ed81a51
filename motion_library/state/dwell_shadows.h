/// What the drive blocks of the two dwell couplings of a slave have been told. All is 0 in a drive that has just started.
#pragma once

#include <cstdint>

namespace motion_library
{

struct DwellShadow
{
    uint16_t masterParId;
    uint16_t endParId;
    uint16_t startParId;
    uint8_t used; ///< they have served a coupling, and may still hold a request of it
    float exitPosition;
};

struct DwellShadows
{
    DwellShadow camDwell;
    DwellShadow autoCamDwell;
};

} // namespace motion_library
