/// Cam profiles in a user program, and the two descriptions from which the controller computes one: sections with a
/// motion law each, and a table of points. All positions are in drive units, before the factors of a coupling.
#pragma once

#include "cam_profile.h"

#include <cstdint>

/// A profile consists of so many polynomials at most.
inline constexpr uint32_t most_cam_polynomials = 128;

/// Room for a profile of any size. Blocks take the address of `head`.
struct CamProfile_typ
{
    CamProfileData head;
    CamProfilePolynomial polynomial[most_cam_polynomials];
};
static_assert(sizeof(CamProfile_typ) == 12 + 36 * 128);

/// How the slave gets from the start of a section to its end. Each law says which derivatives of the two points may
/// differ from 0, and how many of the profile's 128 polynomials it takes.
enum class CamSectionLaw : uint16_t
{
    end_of_list = 0,
    straight_line = 1,          ///< none, or both slopes, within 10 % of the line's own; 1. Also for a dwell
    quadratic_parabola = 2,     ///< none; 2
    simple_sine = 3,            ///< none, or both second derivatives; 4
    fifth_order_polynomial = 4, ///< any; 1
    inclined_sine = 5,          ///< none; 4
    modified_acceleration_trapezoid = 6, ///< none: 10; one second derivative: 8
    modified_sine = 7,                   ///< none: 6; one slope or both: 8
    harmonic_combination = 8, ///< one second derivative, which it needs, and the slope at the other end; 6
};

/// `CamSectionPoint::mode`: what the positions of a point count from.
namespace cam_point_mode
{
inline constexpr uint8_t absolute = 0;
/// The positions count from the point before, `lambda` from this point. Not for the last point.
inline constexpr uint8_t relative = 1;
} // namespace cam_point_mode

/// The start of a section and the end of the one before. The first point lies at master position 0, the last one at a
/// whole number. A list has 129 points at most.
struct CamSectionPoint
{
    float master;
    float slave;
    float firstDerivative;
    float secondDerivative;
    uint8_t mode; ///< one of `cam_point_mode`
    uint8_t reserved;
    CamSectionLaw law; ///< motion law of the section that starts here
    float lambda;      ///< master position of that section's turning point; 0 = the law chooses it
};
static_assert(sizeof(CamSectionPoint) == 24);

/// How a profile is laid through a table of points. Only the high byte counts; 0 is a spline too.
namespace cam_interpolation
{
inline constexpr uint16_t spline = 0x0100; ///< needs three points and two polynomials
inline constexpr uint16_t slopes = 0x0200; ///< quintics with the table's slopes, straight at the joints
inline constexpr uint16_t slopes_and_curvatures = 0x0300; ///< quintics with the table's slopes and curvatures
inline constexpr uint16_t best_fit_degree_5 = 0x0400; ///< smooths: meets only the first and the last point
inline constexpr uint16_t best_fit_degree_6 = 0x0500;
} // namespace cam_interpolation

/// How `MC_KQ_CalcCamFromPoints` makes a profile of its table.
struct CamPointsOptions
{
    uint16_t mode; ///< one of `cam_interpolation`
    /// 1 = both ends get the same derivatives; otherwise they get the four below, also if those are 0.
    uint8_t cyclic;
    uint8_t numberOfPolynomials; ///< at most; 0 = 128
    int32_t masterPeriod;        ///< only without master positions: the points divide it evenly
    float leftFirstDerivative;
    float leftSecondDerivative;
    float rightFirstDerivative;
    float rightSecondDerivative;
};
static_assert(sizeof(CamPointsOptions) == 24);
