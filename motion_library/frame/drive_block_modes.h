/// The constant inputs and the modes with which the library's blocks wire their drive blocks.
#pragma once

#include "parameter_ids.h"

#include <cstdint>

namespace motion_library::wiring
{

inline constexpr uint16_t one = parid::function_block_constant_one;
inline constexpr uint16_t zero = parid::function_block_constant_zero;

// CMP
inline constexpr uint16_t equal_to = 2;
inline constexpr uint16_t above = 4;
inline constexpr uint16_t not_equal = 5;
inline constexpr uint16_t at_or_above = 6;
// ARITH
inline constexpr uint16_t no_result = 0;
inline constexpr uint16_t sum = 1;
inline constexpr uint16_t difference = 2;
inline constexpr uint16_t product = 3;
inline constexpr uint16_t weighted_sum = 4;
// MUX
inline constexpr uint16_t select_input = 1;
// BIT
inline constexpr uint16_t pack_inputs = 4;
inline constexpr uint16_t mask_and_shift = 9;
// COUNT
inline constexpr uint16_t inputs_differ = 5;
// LATCH
inline constexpr uint16_t latch_without_window = 4;
// EVWR
inline constexpr uint16_t when_event_begins = 1;
inline constexpr uint16_t while_event_lasts = 2;
// LOGIC: the mode is the truth table of the four inputs.
inline constexpr uint16_t first_not_second = 0x0002;
inline constexpr uint16_t first_and_second = 0x0008;
inline constexpr uint16_t first_not_second_and_third = 0x0020;
inline constexpr uint16_t first_three = 0x0080;
/// The first, but the negated third while the second is set.
inline constexpr uint16_t first_or_with_second_not_third = 0x002E;
inline constexpr uint16_t all_four = 0x8000;

} // namespace motion_library::wiring

/// Modes of CURVE.
namespace motion_library::curve_mode
{
inline constexpr uint16_t off = 0;
inline constexpr uint16_t once = 1;
inline constexpr uint16_t cyclic = 2;
} // namespace motion_library::curve_mode
