/// What the drive blocks of the cam couplings of a slave have been told. All is 0 in a drive that has just started.
#pragma once

#include <cstdint>

namespace motion_library
{

/// The settings of the drive blocks of a coupling that is entered and left on request.
struct RequestShadow
{
    uint16_t masterParId;
    uint16_t endParId;
    uint16_t startParId;
    uint8_t used; ///< the drive blocks have served a coupling, and may still hold a request of it
    float exitPosition;
};

/// The settings of the drive blocks of `MC_KQ_CamIn`.
struct CamInShadow
{
    uint16_t masterParId;
    float exitPosition;
    float leadInShift;
    const void* loadedBy; ///< the instance whose values the automat has; it is only compared
};

/// The shadows of one slave. Each kind of coupling has drive blocks of its own.
struct CamCouplingShadows
{
    RequestShadow camDwell;
    RequestShadow autoCamDwell;
    RequestShadow camTransition;
    uint16_t transitionSpeedParId; ///< the master whose speed is measured
    CamInShadow camIn;
};

} // namespace motion_library
