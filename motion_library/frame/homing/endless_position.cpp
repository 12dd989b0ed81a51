/*
 * Sets the endlessRefreshed flag of an axis whenever called, and computes no position.
 */
#include "frame/homing/endless_position.h"

#include "frame/library_records.h"

namespace motion_library
{

void refresh_endless_position(McObj& object) { object.endless.endlessRefreshed = 1; }

void refresh_encoder_positions(McMod&) {}

} // namespace motion_library
