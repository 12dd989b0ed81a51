/// The inputs by which the cam couplings name and stretch a cam.
#pragma once

#include "automat_values.h"

#include <cstdint>
#include <optional>

namespace motion_library
{

/// Returns the automat's index for a `CamTableID` of an extended coupling, or nothing when it names no cam.
constexpr std::optional<uint16_t> cam_index_of(uint8_t table_id)
{
    if (table_id == cam_table_id::line)
        return cam_index::line;
    return table_id >= 1 && table_id <= cam_index::last_loaded ? std::optional<uint16_t>(table_id)
                                                               : std::nullopt;
}

/// Adds the half and cuts the fraction off. Returns false when the result does not fit 32 bits; `factor` is unchanged then.
constexpr bool to_factor(float input, double half, int32_t& factor)
{
    const double rounded = static_cast<double>(input) + half;
    if (!(rounded > -2147483649.0 && rounded < 2147483648.0))
        return false;
    factor = static_cast<int32_t>(rounded);
    return true;
}

/// A master factor is not meant to be negative; a slave factor is rounded half away from zero.
constexpr bool to_master_factor(float input, int32_t& factor) { return to_factor(input, 0.5, factor); }
constexpr bool to_slave_factor(float input, int32_t& factor)
{
    return to_factor(input, input >= 0 ? 0.5 : -0.5, factor);
}

} // namespace motion_library
