/// The one place where the library lets go of a drive that has been away. When it comes back, all locks are free; when it
/// has also restarted, it has its start values again, and all that the library remembers of it is void.
///
/// A family of blocks that keeps something in `McObj` or `McMod` adds one call here.
#pragma once

namespace motion_library
{

struct McMod;
struct McObj;

/// Called once for each axis that comes up, before blocks may use it.
void free_axis_locks(McObj&);
/// Called once for a channel, before its two axes come up.
void free_channel_locks(McMod&);

/// Called in addition when the drive has restarted.
void forget_axis_values(McObj&);
void forget_channel_values(McMod&);

/// The drive has its own controller settings again.
void forget_saved_settings(McMod&);

} // namespace motion_library
