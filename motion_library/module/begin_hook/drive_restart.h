/// The one place where the library lets go of a drive that has been away. When it comes back, all locks are free; when it
/// has also restarted, it has its start values again, and all that the library remembers of it is void.
///
/// A family of blocks that keeps something in `McObj` or `McMod` adds one call here.
#pragma once

namespace motion_library
{

struct McMod;
struct McObj;

/// Voids the shadows that a list without an answer may have made untrue: the drive can have taken a value just before the
/// connection was lost.
void doubt_last_list(McObj&);

/// Frees the locks of an axis that comes up, before blocks may use it.
void free_axis_locks(McObj&);
/// Frees the locks of a channel, once, before its two axes come up.
void free_channel_locks(McMod&);

/// These void what the library remembers of a drive that has restarted.
void forget_axis_values(McObj&);
void forget_channel_values(McMod&);

/// Forgets the saved controller settings, when the drive has its own again.
void forget_saved_settings(McMod&);

} // namespace motion_library
