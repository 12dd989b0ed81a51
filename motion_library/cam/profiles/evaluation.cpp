#include "cam/profiles/evaluation.h"

#include "cam/profiles/polynomials.h"

#include "error_numbers.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <optional>

namespace motion_library
{
namespace
{

using Pieces = std::span<const CamProfilePolynomial>;

/// Checks the profile, and gives the master position in the profile's own units.
uint16_t locate(const CamProfileData* profile, float master_position, uint32_t master_factor, float& x)
{
    if (profile == nullptr)
        return error::data_address_invalid;
    if (master_factor == 0)
        return error::input_parameter_invalid;
    if (!has_valid_polynomial_count(*profile))
        return error::cam_profile_polynomial_count_invalid;
    const auto period = static_cast<float>(profile->master_period);
    if (!(std::fabs(period - polynomials_of(*profile).back().x_end) <= least_cam_distance))
        return error::input_parameter_invalid;
    x = master_position / static_cast<float>(master_factor);
    return x >= 0 && x <= period ? 0 : error::input_parameter_invalid;
}

/// Returns the number of pieces for a position behind the last one.
size_t piece_at(Pieces pieces, float x)
{
    return std::ranges::find_if(pieces, [x](const auto& piece) { return x <= piece.x_end; }) - pieces.begin();
}

/// Finds the first step of one master unit at which a piece reaches a slave position. There may be billions of steps,
/// so it halves their range and leaves out every half in which the piece provably stays short.
class CrossingSearch
{
public:
    CrossingSearch(float target, bool falling, uint32_t master_factor)
        : target_(target), direction_(falling ? -1 : 1), factor_(master_factor)
    {}

    /// Step 0 lies `offset` master units behind the piece's start.
    std::optional<uint64_t> first_step(const CamProfilePolynomial& piece, double offset, uint64_t steps)
    {
        piece_ = &piece;
        offset_ = offset;
        return search(0, steps - 1);
    }

private:
    /// A range of fewer steps is not halved any further.
    static constexpr int short_range = 8;

    /// A double does not tell neighbouring steps apart in the longest ranges, which it could halve for ever.
    std::optional<uint64_t> search(uint64_t first, uint64_t last)
    {
        const float from = distance_at(first);
        const float to = distance_at(last);
        if (!may_reach(from, to))
            return std::nullopt;
        if (from == to)
            return try_steps(first, 1);
        if (last - first < short_range)
            return try_steps(first, static_cast<int>(last - first) + 1);
        const uint64_t middle = first + (last - first) / 2;
        const std::optional<uint64_t> found = search(first, middle);
        return found ? found : search(middle + 1, last);
    }

    std::optional<uint64_t> try_steps(uint64_t first, int count)
    {
        const bool rounded = rounded_tries_left_ > 0;
        for (int i = 0; i < count; ++i) {
            const float h = distance_at(first + i);
            const double y = rounded ? value_at(*piece_, h) : evalPolyDerivative(*piece_, h, 0);
            if (direction_ * (y - target_) >= 0)
                return first + i;
        }
        rounded_tries_left_ -= rounded ? 1 : 0;
        return std::nullopt;
    }

    /// Each step looks one master unit ahead.
    float distance_at(uint64_t step) const
    {
        return static_cast<float>((offset_ + static_cast<double>(step) + 1) / factor_);
    }

    /// Bounds the piece between two distances by its Taylor series around their middle.
    bool may_reach(double from, double to) const
    {
        const double middle = (from + to) / 2;
        const double radius = (to - from) / 2;
        double term[highest_cam_degree + 1];
        std::ranges::copy(piece_->a, term);
        for (int done = 0; done < highest_cam_degree; ++done)
            for (int i = highest_cam_degree - 1; i >= done; --i)
                term[i] += term[i + 1] * middle;

        double swing = 0;
        for (int i = highest_cam_degree; i >= 1; --i)
            swing = (swing + std::fabs(term[i])) * radius;
        const double beyond = direction_ * (term[0] - target_) + swing + rounding_up_to(to);
        return std::isfinite(beyond) && beyond >= 0;
    }

    /// Returns how far single precision may be off the true value.
    double rounding_up_to(double h) const
    {
        if (rounded_tries_left_ == 0)
            return 0;
        double size = 0;
        for (int i = highest_cam_degree; i >= 0; --i)
            size = size * h + std::fabs(piece_->a[i]);
        return size * highest_cam_degree * FLT_EPSILON;
    }

    double target_;
    double direction_;
    double factor_;
    const CamProfilePolynomial* piece_ = nullptr;
    double offset_ = 0;
    /// Steps are judged as the drive rounds them. A piece may stay within that rounding of the target for millions of
    /// steps, though; after so many short ranges without success the true values decide, which can be bounded closely.
    int rounded_tries_left_ = 64;
};

} // namespace

uint16_t camSlavePosition(const CamProfileData* profile, float master_position, uint32_t master_factor,
                          int32_t slave_factor, float& slave_position)
{
    float x = 0;
    if (const uint16_t failure = locate(profile, master_position, master_factor, x))
        return failure;
    auto y = static_cast<float>(profile->slave_period);
    if (std::trunc(double{x}) != profile->master_period) {
        const Pieces pieces = polynomials_of(*profile);
        const size_t k = std::min(piece_at(pieces, x), pieces.size() - 1);
        y = value_at(pieces[k], x - start_of(pieces, k));
    }
    y *= static_cast<float>(slave_factor);
    if (!std::isfinite(y))
        return error::input_parameter_invalid;
    slave_position = y;
    return 0;
}

uint16_t camMasterPosition(const CamProfileData* profile, float start, float slave_position,
                           uint32_t master_factor, int32_t slave_factor, float& master_position)
{
    float x = 0;
    if (const uint16_t failure = locate(profile, start, master_factor, x))
        return failure;
    if (slave_factor == 0)
        return slave_position == 0 ? 0 : error::input_parameter_invalid;
    if (!std::isfinite(slave_position))
        return error::input_parameter_invalid;

    const float target = slave_position / static_cast<float>(slave_factor);
    const Pieces pieces = polynomials_of(*profile);
    size_t k = piece_at(pieces, x);
    if (k == pieces.size())
        return target == static_cast<float>(profile->slave_period) ? 0 : error::cam_value_not_calculable;

    const bool falling = target < value_at(pieces[k], x - start_of(pieces, k));
    const double factor = master_factor;
    const double period = factor * profile->master_period;
    CrossingSearch search(target, falling, master_factor);
    double m = falling ? static_cast<float>(master_factor) * x : start;
    while (m < period) {
        // A piece that is shorter than a step still gets one.
        if (!(m < factor * pieces[k].x_end) && ++k == pieces.size())
            break;
        const double steps = std::max(1.0, std::ceil(std::min(period, factor * pieces[k].x_end) - m));
        if (const auto step = search.first_step(pieces[k], m - factor * start_of(pieces, k),
                                                static_cast<uint64_t>(steps))) {
            master_position = static_cast<float>(m + static_cast<double>(*step));
            return 0;
        }
        m = std::max(m + steps, std::nextafter(m, period));
    }
    return error::cam_value_not_calculable;
}

} // namespace motion_library
