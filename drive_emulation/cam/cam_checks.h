#pragma once
// What the drive asks of a cam: a sound format before it is stored, and, on request, polynomials that the axis can
// follow. Findings are written as the response error.

#include <cstdint>

#include "cam_profile.h"
#include "failed.h"
#include "state/profile.h"

namespace drive_emulation
{

struct move_para;

/// The information of a format error.
namespace cam_fault
{
inline constexpr uint32_t polynomial_count = 1;
inline constexpr uint32_t start_not_zero = 2;
inline constexpr uint32_t ends_not_rising = 4;
inline constexpr uint32_t end_not_master_period = 5;
inline constexpr uint32_t end_not_slave_period = 6;
inline constexpr uint32_t master_period = 7;
inline constexpr uint32_t block_length = 8;
inline constexpr uint32_t reserved_word = 9;
} // namespace cam_fault

/// Returns true when a block of `length` bytes, which holds at least a head, is refused. A cam that is accepted
/// may still have caused a warning.
Failed check_cam_format(const CamProfileData& cam, uint32_t length, bool must_start_at_zero);

/// Warns when polynomial k, which counts from 1, exceeds the limits at this master speed or misses a neighbour.
void check_polynomial(const CamProfileData& cam, uint32_t k, float master_speed, const move_para& limits);

} // namespace drive_emulation
