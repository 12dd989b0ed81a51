/// A function block in the drive that puts the "home position valid" bits of all its encoders into one value. The value
/// comes with the cyclic data.
#pragma once

#include <cstdint>

namespace motion_library
{

class ParameterList;

/// Makes the block. `instance`: of the pool.
void add_home_bits(ParameterList&, uint8_t drive_type, uint16_t instance);

/// The value, one byte.
uint16_t home_bits_parameter(uint16_t instance);

/// Bit of an encoder, by its index.
uint8_t home_bit(uint8_t drive_type, uint8_t encoder);

} // namespace motion_library
