/// What an encoder's position data block says: where the encoder stands, and how many drive units its counts are.
///
/// The units of a whole counting range are seldom a whole number. Whatever is added up over many ranges is therefore kept
/// with its fraction, so that nothing gets lost in years.
#pragma once

#include "state/endless_records.h"

#include <cstdint>

namespace motion_library
{

/// Returns whether the block has every number that is divided by or counted with.
bool is_usable(const EncoderData&);

/// Returns a number that tells an encoder with its scale, direction and range from others, on an axis with this period. A stored
/// position means something only to the one that it was taken with.
uint32_t encoder_mark(const EncoderData&, uint32_t period);

/// Returns the drive units from the encoder's own zero; negative when it counts so.
int64_t CalculateAbsoluteEncoderPosition(const EncoderData&);

/// Returns what turns this position into that of the axis. It is the drive's homing offset, unless the drive has not
/// counted from the encoder's own zero: until it uses the absolute position, it may begin with the revolution that it
/// woke up in.
int32_t reference_offset(const EncoderData&, int32_t homing_offset);

/// Returns the place within `count_range` counts, not negative.
int64_t RecoverMTPhase(const EncoderData&, uint32_t count_range);

/// Adds a fraction in 1/`denominator`. Returns true when that makes a whole, which the caller carries.
bool add_fraction(uint32_t& sum, uint32_t fraction, uint32_t denominator);
/// Subtracts such a fraction. Returns true when the caller has to give a whole for it.
bool subtract_fraction(uint32_t& sum, uint32_t fraction, uint32_t denominator);

/// Returns the ranges that the encoder has gone through since it was seen last: -1, 0 or 1. It takes the shorter way
/// for the true one.
int ranges_passed(int64_t difference, int64_t range);

} // namespace motion_library
