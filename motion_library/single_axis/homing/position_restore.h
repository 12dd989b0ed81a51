/// What a homing makes of the encoder's position data: its counting range in the units of the axis, the contents of the
/// record, and after a start the offset that gives the axis its old position back.
#pragma once

#include <cstdint>

namespace motion_library
{

struct McObj;

/// Takes over range and scaling from the position data just read. Returns false when they make no sense for this axis.
bool scale_encoder(McObj&);

/// Relates the encoder's range, which is in 1/`denominator`, to the period that the axis has now.
void relate_to_period(McObj&, uint32_t denominator);

/// Begins the record of an axis that has just been homed.
void begin_record(McObj&);

/// Returns the home position with which the drive restores the position in the record. The encoder may have passed the
/// end of its range once while the controller was off.
int32_t restore_offset(McObj&);

/// Begins to follow an axis that has its position back.
void follow_restored_position(McObj&);

} // namespace motion_library
