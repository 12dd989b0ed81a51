#include "encoder/fast_sine.h"

#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>

#include "state/position.h"

namespace drive_emulation
{

namespace
{

constexpr int segments = 32;
constexpr int segment_bits = 17; ///< steps of a segment; a turn has 2^22
constexpr float steps_per_radian = 667544.19F;
constexpr float radians_per_step = 1.4980282e-6F;

/// Quadratic fits of sine and cosine over one segment: s0 + (s1 + f * s2) * f.
struct segment
{
    float s2, s1, s0;
    float c2, c1, c0;
};

/// The fit of the first segment, turned round to all others.
constexpr std::array<segment, segments> make_table()
{
    constexpr double s[] = {-0.0489748, 1.003841, -6.272781e-05};
    constexpr double c[] = {-0.4972495, -0.0002878867, 1.000005};
    std::array<segment, segments> table{};
    for (int k = 0; k < segments; k++) {
        const double angle = k * 2 * std::numbers::pi / segments;
        const double sine = std::sin(angle);
        const double cosine = std::cos(angle);
        const auto s_of = [&](int n) { return static_cast<float>(sine * c[n] + cosine * s[n]); };
        const auto c_of = [&](int n) { return static_cast<float>(cosine * c[n] - sine * s[n]); };
        table[static_cast<size_t>(k)] = {s_of(0), s_of(1), s_of(2), c_of(0), c_of(1), c_of(2)};
    }
    return table;
}
constexpr std::array<segment, segments> SICO_A = make_table();

} // namespace

void sincos_fast(float angle, float& sine, float& cosine)
{
    // Whole turns and negative angles wrap by themselves in the lower bits.
    const auto steps = static_cast<uint32_t>(truncate(angle * steps_per_radian));
    const segment& fit = SICO_A[steps >> segment_bits & (segments - 1)];
    const float f = static_cast<float>(steps & ((1U << segment_bits) - 1)) * radians_per_step;
    sine = fit.s0 + (fit.s1 + f * fit.s2) * f;
    cosine = fit.c0 + (fit.c1 + f * fit.c2) * f;
}

} // namespace drive_emulation
