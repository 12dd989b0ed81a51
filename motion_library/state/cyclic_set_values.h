/// The place in the controller's frame from which an axis's drive takes cyclic set values. The frame has few places and
/// gives none back, so an axis asks once and keeps the answer, also over a restart of its drive.
#pragma once

#include <cstdint>

namespace motion_library
{

/// Where the controller writes the set values of an axis, and how its drive finds them in the frame.
struct SetValuePlace
{
    uint8_t* buffer; ///< whole units and a fraction, then the time stamp; 0 = the axis has no place yet
    const uint32_t* timeSource; ///< 0 = the place has no time stamp
    uint32_t cycleUs;
    uint16_t bitOffset;
    uint16_t dataType;
    uint8_t station;
    bool feedsPosition; ///< the last cyclic move takes its positions from here, and is not being halted
};

} // namespace motion_library
