#pragma once
// The identification memory of an emulated drive. Instance 0 of the function block EPROM shows it; every axis has
// that instance from its start.

namespace drive_emulation
{

struct pxc_axis;

/// Fills the memory, which all axes share.
void eprom_file_read();
/// Creates the instance that shows the memory.
void init_eprom_fub(pxc_axis& axis);

} // namespace drive_emulation
