// Parameter numbers of the function blocks that run in a drive. Each type of block has up to 16 instances in an axis;
// the drive's own configuration uses the first eight, the motion library the others.
#pragma once

#include "drive_block_parameters.h"

#include <cstdint>

namespace drive_block
{
inline constexpr std::uint8_t instances = 16;
/// The library's pool begins here: its block i is instance `first_library_instance + i`.
inline constexpr std::uint8_t first_library_instance = 8;

inline constexpr std::uint16_t parameters_per_type = 512;
inline constexpr std::uint16_t library_offset = 0x7800;
} // namespace drive_block

/// Returns the number of one parameter of one instance: `block_parameter(drive_block::Type::mpgen,
/// drive_block::mpgen::mode, 8)`.
constexpr std::uint16_t block_parameter(drive_block::Type type, std::uint8_t parameter, std::uint8_t instance)
{
    const std::uint16_t library =
        instance < drive_block::first_library_instance ? 0 : drive_block::library_offset;
    return static_cast<std::uint16_t>(drive_block::parameters_per_type * static_cast<std::uint8_t>(type) +
                                      8 * parameter + instance % 8 + library);
}

static_assert(block_parameter(drive_block::Type::logic, 0, 0) == 3072);
static_assert(block_parameter(drive_block::Type::logic, 0, 8) == 33792);
