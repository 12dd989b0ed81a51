/// How an axis lies to the counting range of its encoder, which begins again at its end. On a linear axis the reference offset
/// makes up for that, on a periodic one the phase between range and period.
#pragma once

#include <cstdint>

namespace motion_library
{

struct EncoderData;
struct EncoderRelation;
struct McObj;

/// Takes over range and scaling from the position data just read. Returns false when they make no sense for this axis.
bool scale_encoder(McObj&);

/// Relates the encoder's range to another period of the axis.
void relate_to_period(EncoderRelation&, const EncoderData&, uint32_t period);

/// Takes the mark out of the fraction that comes from a record. Returns false when that belongs to another encoder, scale or
/// period.
bool take_stored_fraction(EncoderRelation&);

/// Relates an axis that has just been homed to its encoder.
void relate_to_encoder(McObj&);

/// Returns the home position with which the drive restores the position in the record. The encoder may have passed the
/// end of its range once while the controller was off.
int32_t restore_offset(McObj&);

/// Brings the position back into the counting range, by one range at most: on periodic axes and on linear ones.
void ModuloMT(EncoderRelation&);
void HandleEncoderOverflow(EncoderRelation&);

} // namespace motion_library
