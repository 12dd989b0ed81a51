/// The types of drive parameters, as the `DataType` inputs of the blocks name them.
#pragma once

#include <cstdint>

namespace parameter_type_code
{
inline constexpr uint16_t none = 0; ///< a command without a value
inline constexpr uint16_t boolean = 1;
inline constexpr uint16_t sint = 2;
inline constexpr uint16_t int16 = 3;
inline constexpr uint16_t dint = 4;
inline constexpr uint16_t usint = 5;
inline constexpr uint16_t uint16 = 6;
inline constexpr uint16_t udint = 7;
inline constexpr uint16_t real = 8;
inline constexpr uint16_t time = 9;  ///< five bytes
inline constexpr uint16_t text = 10; ///< `DataType` needs its length too: see `text_type`
inline constexpr uint16_t data = 11;
inline constexpr uint16_t record = 12; ///< up to four other parameters
} // namespace parameter_type_code

/// Returns the `DataType` of a text parameter with this many bytes.
constexpr uint16_t text_type(uint8_t length)
{
    return static_cast<uint16_t>(length << 8 | parameter_type_code::text);
}

/// `DataType` that accepts every parameter. The parameter's own length then decides how many bytes are copied.
inline constexpr uint16_t any_data_type = 0xFFFF;
