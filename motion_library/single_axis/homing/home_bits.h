/// A function block in the drive that puts the "home position valid" bits of all its encoders into one value. The value
/// comes with the cyclic data.
#pragma once

#include "frame/drive_blocks.h"

#include <cstdint>

namespace motion_library
{

/// Adds the settings of a BIT block that has just been created.
void wire_home_bits(ParameterList&, const DriveBlocks&, uint8_t drive_type);

/// Returns the parameter that holds the value, one byte.
uint16_t home_bits_parameter(uint16_t instance);

/// Returns the bit of an encoder, by its index.
uint8_t home_bit(uint8_t drive_type, uint8_t encoder);

} // namespace motion_library
