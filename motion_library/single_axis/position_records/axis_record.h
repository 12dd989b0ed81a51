/// The position of an axis that outlives a power cycle. `MC_Home` fills the record that the user program has registered;
/// from then on the begin hook keeps it up to date, and after the next start `MC_Home` gives the position back.
#pragma once

#include <cstdint>

struct EndlessPosition_typ;

namespace motion_library
{

struct McObj;

// ---- Of the blocks

/// Registers the user program's record. It may hold no position yet.
void register_record(McObj&, EndlessPosition_typ*);

/// Returns whether the axis has just got another position or other periods, and the record still has those from before. The
/// begin hook mends that in its next cycles.
bool is_record_behind(const McObj&);

/// Takes the position out of the registered record. Returns false when there is none of this axis.
bool load_record(McObj&);

// ---- Of the begin hook

/// Begins to follow the encoder as `MC_Home` has found it, and writes the position into the registered record.
void begin_endless_position(McObj&);

/// Forgets the encoder and empties the registered record: the axis has to be homed before a position can be restored.
void forget_encoder(McObj&);

/// Lets the record follow an axis that is where it was, but in other periods. Returns false when it has got another position.
bool take_new_periods(McObj&);

/// Runs one cycle of a homed axis: it updates its endless position and, when a record is registered, the record.
void refresh_endless_position(McObj&);

} // namespace motion_library
