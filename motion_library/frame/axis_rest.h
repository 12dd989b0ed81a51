/// Whether anything goes on in an axis that would have no end if its drive were started again.
#pragma once

#include "state/library_records.h"

#include <span>

namespace motion_library
{

/// Returns the library's records of all axes. Some are not bound to an axis of the user program.
inline std::span<McObj> all_objects(McList& list) { return {list.objs, size_t{2} * list.channelCount}; }

/// Returns whether one of the event moves commands the axis.
bool event_move_commands(const McObj&);

/// Returns whether the block that commands the axis may have armed an event, at which the drive sets off by itself.
bool may_have_event(const McObj&);

/// Returns whether a list that starts a movement is on its way, or its block has not dealt with the answer yet.
bool begins_movement(const McObj&);

/// Returns whether the drive has taken a list that starts a movement, and the block has not dealt with that answer yet.
bool has_unseen_movement(const McObj&);

/// Returns whether the axis stands at the target of the block that commands it. Behind an unseen movement it stands at that of
/// another one.
bool has_reached_target(const McObj&);

/// Returns whether the axis is at rest, and nobody's: it neither moves nor is coupled, waits for no event, and its drive
/// does not set itself up. That is always so when the drive is away.
bool is_at_rest_and_free(const McObj&);

} // namespace motion_library
