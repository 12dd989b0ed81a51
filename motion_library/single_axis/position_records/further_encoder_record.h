/// Positions of a drive's further encoders that outlive a power cycle. Unlike that of an axis, such a position is kept
/// with 64 bits.
#pragma once

#include <cstdint>

struct EndlessPosDrxEnc_typ;

namespace motion_library
{

struct DrxEncEndless;
struct McMod;

/// Registers the user program's record. It may hold no position yet.
void register_record(DrxEncEndless&, EndlessPosDrxEnc_typ*);
void ValidateChecksumEndlessPosExtEnc(DrxEncEndless&);

/// Takes the position out of a valid record.
void load_record(DrxEncEndless&);
/// Writes the position into the record.
void CalculateChecksumEndlessPosExtEnc(DrxEncEndless&);

/// Takes over the range from the position data just read. Returns false when they make no sense.
bool scale_encoder(DrxEncEndless&);
/// Returns whether the record was taken with the encoder whose position data have been read, and with its present scale.
bool is_of_this_encoder(const DrxEncEndless&);
/// Begins the record of an encoder that has just been homed.
void begin_record(DrxEncEndless&, int32_t homing_offset);
/// Finds the position after a start. The encoder may have passed the end of its range once meanwhile.
void restore_position(DrxEncEndless&);
void CorrectRefOffsetExtEnc(DrxEncEndless&);

/// Runs one cycle of a channel: it updates the positions of its homed encoders and their records.
void refresh_encoder_positions(McMod&);
/// Brings the position back into the counting range.
void HandleEncoderOverflowExtEncoder(DrxEncEndless&);

} // namespace motion_library
