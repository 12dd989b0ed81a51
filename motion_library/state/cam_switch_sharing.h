/// How the cam switches of a drive channel share their output routers.
#pragma once

#include <cstdint>

namespace motion_library
{

/// What the cam switches of one drive channel have booked together. A router is a drive block of the kind `bit`.
struct CamSwitchSharing
{
    uint8_t routers;      ///< how many are booked
    uint8_t lastInput[3]; ///< sub-input given out last, by router
    uint16_t routerInstance[3];
    uint8_t input[3][8];        ///< sub-input of a cam-switch instance in a router, 0 = none yet
    uint16_t instanceOfSlot[8]; ///< the cam-switch instance plus 1, 0 = none booked yet
    uint8_t slotInUse[8];
};

} // namespace motion_library
