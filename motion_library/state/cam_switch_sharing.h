/// How the cam switches of a drive channel share their output routers.
#pragma once

#include <cstdint>

namespace motion_library
{

struct CamSwitchSharing
{
    uint8_t routers;
    uint8_t lastInput[3]; ///< sub-input given out last, by router
    uint16_t routerInstance[3];
    uint8_t input[3][8];        ///< sub-input of a cam-switch instance in a router, 0 = none yet
    uint16_t instanceOfSlot[8]; ///< plus 1, 0 = none booked yet
    uint8_t slotInUse[8];
};

} // namespace motion_library
