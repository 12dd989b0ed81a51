/// What the drive blocks of the cam couplings of a slave have been told. All is 0 in a drive that has just started.
#pragma once

#include <cstdint>

namespace motion_library
{

/// The drive blocks of a coupling that is entered and left on request.
struct RequestShadow
{
    uint16_t masterParId;
    uint16_t endParId;
    uint16_t startParId;
    uint8_t used; ///< they have served a coupling, and may still hold a request of it
    float exitPosition;
};

struct CamInShadow
{
    uint16_t masterParId;
    float exitPosition;
    float leadInShift;
};

struct CamCouplingShadows
{
    RequestShadow camDwell;
    RequestShadow autoCamDwell;
    RequestShadow camTransition;
    uint16_t transitionSpeedParId; ///< the master whose speed is measured
    CamInShadow camIn;
};

} // namespace motion_library
