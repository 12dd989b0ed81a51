/// What an encoder's position data block says: where the encoder stands, and how many drive units its counts are.
///
/// The units of a whole counting range are seldom a whole number. Whatever is added up over many ranges is therefore kept
/// with its fraction, so that nothing gets lost in years.
#pragma once

#include "state/endless_records.h"

#include <cstdint>

namespace motion_library
{

/// Everything that is divided by or counted with is there.
bool is_usable(const EncoderData&);

/// Drive units from the encoder's own zero; negative when it counts so.
int64_t CalculateAbsoluteEncoderPosition(const EncoderData&);

/// What turns this position into that of the axis. It is the drive's homing offset, unless the drive has not counted from
/// the encoder's own zero: until it uses the absolute position, it may begin with the revolution that it woke up in.
int32_t reference_offset(const EncoderData&, int32_t homing_offset);

/// Place within `count_range` counts, not negative.
int64_t RecoverMTPhase(const EncoderData&, uint32_t count_range);

/// Adds a fraction in 1/`denominator`. True = it makes a whole, which the caller carries.
bool add_fraction(uint32_t& sum, uint32_t fraction, uint32_t denominator);
/// The same downwards. True = the caller gives a whole.
bool subtract_fraction(uint32_t& sum, uint32_t fraction, uint32_t denominator);

/// Ranges that the encoder has gone through since it was seen last: -1, 0 or 1. It takes the shorter way for the true one.
int ranges_passed(int64_t difference, int64_t range);

} // namespace motion_library
