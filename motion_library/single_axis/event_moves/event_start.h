/// The lists that arm and disarm the event start of a drive. All event moves of an axis share one comparator, which turns
/// the wanted edge of the source into a rising one, and one variable for the target.
#pragma once

#include "event_moves.h"

#include "frame/drive_blocks.h"

#include <optional>

namespace motion_library
{

/// An event and the movement that it starts, in drive units.
struct EventStart
{
    EventInput_typ event;
    uint16_t mode;
    uint16_t target_par_id; ///< 0 = the target is `position`, or `speed` for a start at a speed
    float speed;
    float acceleration;
    float deceleration;
    bool replaces_event; ///< an earlier one may still be armed
    Slot command;
    int32_t position; ///< or a distance
    std::optional<uint8_t> period_direction;
};

/// Books the drive blocks and, when that has worked, adds all entries. The last one arms the event.
Booking add_event_start(ParameterList&, const DRX40AXIS_typ&, const EventStart&);

/// Adds the entries that disarm the event and halt the axis.
void add_event_halt(ParameterList&, const DRX40AXIS_typ&, float deceleration);

} // namespace motion_library
