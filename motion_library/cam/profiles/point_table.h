/// The table of points through which a cam profile is laid, and what can be read from it without a curve: slopes,
/// curvatures, and the points at which the profile's pieces should join.
#pragma once

#include "cam_profile_records.h"

#include <cstdint>

namespace motion_library
{

/// A table of points. The arrays are the caller's.
struct PointTable
{
    const float* masters; ///< 0 = the points divide `period` evenly
    const float* slaves;
    int count;
    int32_t period;
};

/// The points at which pieces begin or end, as indices into the table. The first and the last point are among them.
struct Knots
{
    uint16_t point[most_cam_polynomials + 1];
    int count;
};

/// Returns master position `index` of `count` that divide a period evenly. The last one is the period exactly.
float equidistant_position(float period, int count, int index);

/// Returns 0, or why the master positions cannot be those of a profile.
uint16_t checkIpPos(const PointTable&);

/// Returns the master position of a point.
float getIpposition(const PointTable&, int index);

/// Returns the index of the point that is nearest to a master position.
int next(const PointTable&, float x);

/// Returns the slope of the chord between a point's neighbours; at an end, of the chord that ends there.
float getSlope(const PointTable&, int index);
/// Returns the second derivative of the parabola through a point and its neighbours; at an end, 0.
float getCurv(const PointTable&, int index);

/// Chooses the knots: all points if there are pieces enough, else points at equal distances along their polyline.
void insertBoundaries(const PointTable&, int most_pieces, Knots&);

} // namespace motion_library
