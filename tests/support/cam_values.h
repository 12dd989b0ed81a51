/// A look at cam profiles that does not go through the library.
#pragma once

#include "cams.h"

#include <algorithm>
#include <cmath>
#include <limits>

inline constexpr float not_a_number = std::numeric_limits<float>::quiet_NaN();

/// Returns a derivative of one piece at a master position of the profile.
inline double piece_value(const CamProfile_typ& cam, uint32_t piece, double x, int order = 0)
{
    const double h = x - (piece == 0 ? 0 : cam.polynomial[piece - 1].x_end);
    double sum = 0;
    double power = 1;
    for (int i = order; i < 7; ++i, power *= h)
        sum += cam.polynomial[piece].a[i] * power * (order > 0 ? i : 1) * (order > 1 ? i - 1 : 1);
    return sum;
}

inline double cam_value(const CamProfile_typ& cam, double x, int order = 0)
{
    uint32_t piece = 0;
    while (piece + 1 < cam.head.polynomial_count && x > cam.polynomial[piece].x_end)
        ++piece;
    return piece_value(cam, piece, x, order);
}

/// Returns the greatest step of a derivative at any joint.
inline double widest_jump(const CamProfile_typ& cam, int order = 0)
{
    double widest = 0;
    for (uint32_t k = 0; k + 1 < cam.head.polynomial_count; ++k) {
        const double x = cam.polynomial[k].x_end;
        widest =
            std::max(widest, std::fabs(piece_value(cam, k, x, order) - piece_value(cam, k + 1, x, order)));
    }
    return widest;
}
