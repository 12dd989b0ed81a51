/// The types of drive parameters, as the `DataType` inputs of the blocks name them.
#pragma once

#include "parid_type.h"

#include <cstdint>

/// The values of a `DataType` input. A block refuses a parameter that has another type.
namespace parameter_type_code
{
constexpr uint16_t of(parid_type type) { return static_cast<uint16_t>(type); }

inline constexpr uint16_t none = of(parid_type::none); ///< a command without a value
inline constexpr uint16_t boolean = of(parid_type::byte);
inline constexpr uint16_t sint = of(parid_type::i8);
inline constexpr uint16_t int16 = of(parid_type::i16);
inline constexpr uint16_t dint = of(parid_type::i32);
inline constexpr uint16_t usint = of(parid_type::u8);
inline constexpr uint16_t uint16 = of(parid_type::u16);
inline constexpr uint16_t udint = of(parid_type::u32);
inline constexpr uint16_t real = of(parid_type::f32);
inline constexpr uint16_t time = of(parid_type::time); ///< five bytes
inline constexpr uint16_t text = of(parid_type::text); ///< `DataType` needs its length too: see `text_type`
inline constexpr uint16_t data = of(parid_type::function);
inline constexpr uint16_t record = of(parid_type::record); ///< up to four other parameters
} // namespace parameter_type_code

/// Returns the `DataType` of a text parameter with this many bytes.
constexpr uint16_t text_type(uint8_t length)
{
    return static_cast<uint16_t>(length << 8 | parameter_type_code::text);
}

/// `DataType` that accepts every parameter. The parameter's own length then decides how many bytes are copied.
inline constexpr uint16_t any_data_type = 0xFFFF;
