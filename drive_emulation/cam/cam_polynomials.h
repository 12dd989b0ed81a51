#pragma once
// The value and the slope of a cam at a master position. A cam is a row of polynomials; each holds from the end
// of the one before it to its own end and counts its argument from there.

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

#include "cam_profile.h"
#include "state/running_curve.h"

namespace drive_emulation
{

/// A cam that needs no download.
struct built_in_cam : CamProfileData
{
    CamProfilePolynomial polynomial;
};
extern const built_in_cam one_mod;   ///< y = x with the periods 1 and 1: a plain gear
extern const built_in_cam zero_mod;  ///< has no length, only the slope 1
extern const built_in_cam dummy_mod; ///< stands still over a very long period

/// The cam indices that select a built-in cam.
inline constexpr uint16_t one_mod_index = 0xFFFF;
inline constexpr uint16_t zero_mod_index = 0xFFFE;

/// Returns the polynomials, which stand behind the head of a cam.
inline std::span<const CamProfilePolynomial> polynomials_of(const CamProfileData& cam)
{
    return {reinterpret_cast<const CamProfilePolynomial*>(&cam + 1), cam.polynomial_count};
}

/// Returns the master position at which the piece with this index begins.
template <class Piece>
auto start_of_piece(std::span<const Piece> pieces, size_t index)
{
    return index > 0 ? pieces[index - 1].x_end : 0;
}

/// Returns the index of the piece that x lies in. Outside the pieces that is the first or the last one that has a
/// length; the others say nothing about how the curve goes on.
template <class Piece, class Real>
size_t find_piece(std::span<const Piece> pieces, Real x)
{
    const Real behind_start = std::max(x, Real{0});
    size_t low = 0;
    for (size_t high = pieces.size() - 1; low < high;) {
        const size_t middle = (low + high) / 2;
        if (behind_start < pieces[middle].x_end)
            high = middle;
        else
            low = middle + 1;
    }
    while (low > 0 && !(start_of_piece(pieces, low) < pieces[low].x_end))
        low--;
    return low;
}

/// Returns the value of one polynomial at the distance u from its start.
template <class Real>
Real y_poly_k6(Real u, const CamProfilePolynomial& polynomial)
{
    Real y = polynomial.a[6];
    for (int power = 5; power >= 0; power--)
        y = y * u + polynomial.a[power];
    return y;
}

/// Returns the slope of one polynomial at the distance u from its start.
template <class Real>
Real dydx_poly_k6(Real u, const CamProfilePolynomial& polynomial)
{
    Real slope = 0;
    for (int power = 6; power >= 1; power--)
        slope = slope * u + static_cast<Real>(power) * polynomial.a[power];
    return slope;
}

/// Returns the value at the end of polynomial k, which counts from 1.
float polynom_xe(uint32_t k, std::span<const CamProfilePolynomial> polynomials);

/// These return the cam at x. Outside its period the first or the last polynomial goes on.
double poly_function(double x, const CamProfileData& cam);
curve_point diff_poly_modp(double x, const CamProfileData& cam);

} // namespace drive_emulation
