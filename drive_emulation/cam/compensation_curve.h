#pragma once
// Compensation gears: the smooth movement that takes a slave from one speed to another over given distances of
// master and slave, within its limits. The cam automat runs these curves between its cams; the block CURVE only
// asks whether they are possible.

#include <cstdint>

#include "cam/cubic_curve.h"
#include "state/running_curve.h"

namespace drive_emulation
{

/// What a compensation has to do, in units and units/s.
struct compensation_block
{
    double master_distance;
    double slave_distance;
    double start_speed;
    double end_speed;
    double master_speed; ///< above 0
    compensation_limits limits;
};

/// How planning has ended. Whatever the result is, there is a curve that can be run.
enum class compensation_result
{
    within_limits,
    start_speed_too_high,
    end_speed_too_high,
    above_max_speed,
    below_min_speed,
    acceleration_too_high,
    distance_impossible,
};

/// Plans the curve that meets both distances: a phase of acceleration, a constant speed where a limit demands it,
/// and a phase in the other direction.
compensation_result init_compgear(const compensation_block& block, cubic_curve& curve);

/// What decides how long a mere change of speed takes.
enum class speed_change
{
    fastest,
    over_master_distance,
    over_slave_distance,
};

/// Plans one phase from the start speed to the end speed.
compensation_result init_compgear_v(const compensation_block& block, speed_change kind, cubic_curve& curve);

struct compensation_bound
{
    double distance; ///< 0 when refused
    bool refused;    ///< the limits allow no such compensation
};

/// Returns the shortest master distance for the block's slave distance.
compensation_bound sx_min_compgear(const compensation_block& block);
/// These return the longest slave distance, forwards and backwards, for the block's master distance.
compensation_bound sy_pos_max_compgear(const compensation_block& block);
compensation_bound sy_neg_max_compgear(const compensation_block& block);

} // namespace drive_emulation
