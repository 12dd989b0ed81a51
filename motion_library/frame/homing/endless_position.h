/// Positions that outlive a power cycle: the begin hook keeps the records of the user program up to date.
#pragma once

namespace motion_library
{

struct McMod;
struct McObj;

/// One cycle of a homed axis: updates its endless position and, when a record is registered, the record.
void refresh_endless_position(McObj&);

/// One cycle of a channel: the same for its further encoders.
void refresh_encoder_positions(McMod&);

} // namespace motion_library
