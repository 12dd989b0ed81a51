#pragma once

// A cam profile as the library sends it to a drive.

#include <cstdint>

/// One piece of a cam profile: y(h) = sum of a[i] * h^i, h counted from the piece's start.
struct CamProfilePolynomial
{
    float a[7];  ///< coefficients
    float x_end; ///< master coordinate where the piece ends
    uint32_t reserved_32;
};
static_assert(sizeof(CamProfilePolynomial) == 36);

/// Head of a cam profile; its polynomials follow.
struct CamProfileData
{
    uint32_t master_period;    ///< in master units, >= 1
    int32_t slave_period;      ///< in slave units
    uint32_t polynomial_count; ///< 1 to 128
};
static_assert(sizeof(CamProfileData) == 12);
