/// Finds the library's place for an encoder: each type of drive numbers its encoders differently.
#pragma once

#include <cstdint>
#include <optional>

namespace motion_library
{

enum class EncoderUse : uint8_t
{
    homing,
    record ///< of a position that outlives a power cycle
};

/// Returns the place of an encoder in `McMod::encoder`: 0 is the drive's virtual encoder, 1 to 3 are its encoders 1 to
/// 3. Returns nothing when the drive has no such encoder, or not for this use.
std::optional<uint8_t> encoder_index(uint8_t drive_type, uint8_t number, EncoderUse);

} // namespace motion_library
