#include "cam/cam_checks.h"

#include <algorithm>
#include <cmath>

#include "cam/cam_polynomials.h"
#include "error_numbers.h"
#include "profile/profile_generator.h"

namespace drive_emulation
{

namespace
{

constexpr uint32_t most_polynomials = 128;
constexpr float unnoticed_gap = 0.1F; // slave units
constexpr float widest_gap = 1;

/// The information of the warning about a polynomial.
namespace excess
{
constexpr uint32_t gap_at_start = 1;
constexpr uint32_t gap_at_end = 2;
constexpr uint32_t acceleration_positive = 3;
constexpr uint32_t deceleration_positive = 4;
constexpr uint32_t acceleration_negative = 5;
constexpr uint32_t deceleration_negative = 6;
constexpr uint32_t speed_positive = 7;
constexpr uint32_t speed_negative = 8;
} // namespace excess

/// Returns the first cam_fault in the head and the master positions, 0 for none.
uint32_t find_layout_fault(const CamProfileData& cam, uint32_t length, bool must_start_at_zero)
{
    if (static_cast<int32_t>(cam.master_period) < 1)
        return cam_fault::master_period;
    if (cam.polynomial_count < 1 || cam.polynomial_count > most_polynomials)
        return cam_fault::polynomial_count;
    if (sizeof(cam) + cam.polynomial_count * sizeof(CamProfilePolynomial) > length)
        return cam_fault::block_length;
    if (must_start_at_zero && polynomials_of(cam).front().a[0] != 0)
        return cam_fault::start_not_zero;
    float end = 0;
    for (const CamProfilePolynomial& polynomial : polynomials_of(cam)) {
        if (!(polynomial.x_end >= end))
            return cam_fault::ends_not_rising;
        if (polynomial.reserved_32 != 0)
            return cam_fault::reserved_word;
        end = polynomial.x_end;
    }
    return std::fabs(static_cast<float>(cam.master_period) - end) <= epsilon
               ? 0
               : cam_fault::end_not_master_period;
}

bool has_numbers(const CamProfilePolynomial& polynomial)
{
    return std::ranges::all_of(polynomial.a, [](float a) { return std::isfinite(a); });
}

float curvature_at(float u, const CamProfilePolynomial& polynomial)
{
    float curvature = 0;
    for (int power = 6; power >= 2; power--)
        curvature = curvature * u + static_cast<float>(power * (power - 1)) * polynomial.a[power];
    return curvature;
}

/// Returns the highest excess at one point; its number is also its rank.
uint32_t excess_at(float u, const CamProfilePolynomial& polynomial, float master_speed,
                   const move_para& limits)
{
    const float speed = master_speed * dydx_poly_k6(u, polynomial);
    const float acceleration = master_speed * master_speed * curvature_at(u, polynomial);
    if (speed < 0) {
        if (-speed > limits.v_neg)
            return excess::speed_negative;
        if (acceleration > limits.a2_neg)
            return excess::deceleration_negative;
        return -acceleration > limits.a1_neg ? excess::acceleration_negative : 0;
    }
    if (speed > limits.v_pos)
        return excess::speed_positive;
    if (-acceleration > limits.a2_pos)
        return excess::deceleration_positive;
    return acceleration > limits.a1_pos ? excess::acceleration_positive : 0;
}

bool has_gap_behind(uint32_t k, std::span<const CamProfilePolynomial> polynomials)
{
    return k >= 1 && k < polynomials.size() &&
           std::fabs(polynomials[k].a[0] - polynom_xe(k, polynomials)) > unnoticed_gap;
}

} // namespace

Failed check_cam_format(const CamProfileData& cam, uint32_t length, bool must_start_at_zero)
{
    if (const uint32_t fault = find_layout_fault(cam, length, must_start_at_zero))
        return refuse(error::cam_data_format_error, fault);
    const std::span polynomials = polynomials_of(cam);
    const float rise = polynom_xe(cam.polynomial_count, polynomials) - polynomials.front().a[0];
    const float gap = std::fabs(rise - static_cast<float>(cam.slave_period));
    if (!(gap <= widest_gap) || !std::ranges::all_of(polynomials, has_numbers))
        return refuse(error::cam_data_format_error, cam_fault::end_not_slave_period);
    if (gap > unnoticed_gap)
        write_error_resp_r4(error::cam_end_differs_from_slave_period, gap);
    return false;
}

void check_polynomial(const CamProfileData& cam, uint32_t k, float master_speed, const move_para& limits)
{
    constexpr int samples = 10;
    const std::span polynomials = polynomials_of(cam);
    uint32_t worst = has_gap_behind(k - 1, polynomials) ? excess::gap_at_start : 0;
    if (has_gap_behind(k, polynomials))
        worst = excess::gap_at_end;
    const float length = polynomials[k - 1].x_end - start_of_piece(polynomials, k - 1);
    for (int sample = 0; sample < samples && length > 0; sample++) {
        const float u = length * static_cast<float>(sample) / samples;
        worst = std::max(worst, excess_at(u, polynomials[k - 1], master_speed, limits));
    }
    if (worst != 0)
        write_error_resp_ui4(error::cam_polynomial_exceeds_limit, worst);
}

} // namespace drive_emulation
