/// The pieces of a cam profile: where they lie, what they evaluate to, and how the computations make them. Coefficients
/// are worked out in double precision and stored in single, in which the drive evaluates them.
#pragma once

#include "cam_profile_records.h"

#include <cstdint>
#include <span>

namespace motion_library
{

/// Master positions that are closer together than this count as the same.
inline constexpr double least_cam_distance = 0x1p-23;

inline constexpr int highest_cam_degree = 6;

inline bool has_valid_polynomial_count(const CamProfileData& profile)
{
    return profile.polynomial_count >= 1 && profile.polynomial_count <= most_cam_polynomials;
}

/// Returns the bytes of a profile whose count of polynomials is valid.
inline uint32_t size_of(const CamProfileData& profile)
{
    return sizeof(CamProfileData) + sizeof(CamProfilePolynomial) * profile.polynomial_count;
}

inline std::span<const CamProfilePolynomial> polynomials_of(const CamProfileData& profile)
{
    return {reinterpret_cast<const CamProfilePolynomial*>(&profile + 1), profile.polynomial_count};
}

/// Returns whether all values of the polynomials are numbers.
bool has_finite_polynomials(const CamProfileData&);

/// Returns where the polynomials of a profile that is being made go.
inline CamProfilePolynomial* room_for_polynomials(CamProfileData& profile)
{
    return reinterpret_cast<CamProfilePolynomial*>(&profile + 1);
}

/// Returns the master position at which a piece begins.
inline float start_of(std::span<const CamProfilePolynomial> pieces, size_t piece)
{
    return piece == 0 ? 0.0F : pieces[piece - 1].x_end;
}

/// Returns the slave position at the distance `h` from the piece's start, rounded as the drive does.
float value_at(const CamProfilePolynomial& piece, float h);

/// Returns a derivative in double precision; order 0 is the value.
double evalPolyDerivative(const CamProfilePolynomial& piece, double h, int order);

/// Returns the nearest value that single precision holds with all its digits, or 0.
float to_coefficient(double value);

/// A point of a curve with its first and second derivative.
struct CamBoundary
{
    float x;
    float y;
    float slope;
    float curvature;
};

/// Returns the quintic that meets both boundaries with their derivatives.
CamProfilePolynomial CalcPoly(const CamBoundary& start, const CamBoundary& end);

/// Tells whether pieces that begin at `start_x` join each other and end at `end_y`. They do not where single precision
/// cannot hold the curve: a piece is far too short or too long for its stroke.
bool are_continuous(std::span<const CamProfilePolynomial> pieces, float start_x, float end_y);

/// Tells whether a master position can end a profile.
bool is_whole_period(float master);

/// Writes the head of a computed profile. Returns 0, or an error for a period that does not fit into it.
uint16_t write_head(CamProfileData& profile, uint32_t polynomial_count, float master_period,
                    float slave_distance);

} // namespace motion_library
