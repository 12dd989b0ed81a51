#include "cam/running_curve.h"

#include <algorithm>
#include <cmath>

#include "cam/cam_polynomials.h"
#include "state/emulation.h"

namespace drive_emulation
{

long_position scaled_cam::master_length() const { return {int64_t{master_factor} * data->master_period, 0}; }

long_position scaled_cam::slave_length() const
{
    const int64_t length = int64_t{slave_factor} * data->slave_period;
    return slave_scale == 1 ? long_position{length, 0}
                            : long_distance(static_cast<double>(length) * slave_scale);
}

double scaled_cam::value_at(double w) const
{
    const double factor = slave_factor * slave_scale;
    // A gear divides last, so that whole results are exact.
    return data == &one_mod ? factor * w / master_factor : factor * poly_function(w / master_factor, *data);
}

curve_point scaled_cam::point_at(double w) const
{
    return {value_at(w),
            slave_factor * slave_scale * diff_poly_modp(w / master_factor, *data).slope / master_factor};
}

curve_point scaled_cam::straight_point_at(double w) const
{
    const double inside = std::clamp(w, 0.0, as_double(master_length()));
    const curve_point point = point_at(inside);
    return {point.y + point.slope * (w - inside), point.slope};
}

void init_compgear_onl_v(online_speed& online, double speed, const compensation_limits& limits)
{
    const double cycle = exact_cycle_time();
    const double acceleration = cycle * cycle * limits.acceleration1;
    online = {.speed = speed,
              .max_acceleration = acceleration,
              .max_jerk = cycle > limits.jolt_time ? acceleration : cycle * acceleration / limits.jolt_time};
}

void approach_speed(online_speed& online, double target)
{
    const double missing = std::fabs(target - online.speed);
    const double jerk = online.max_jerk;
    online.matched = missing < jerk;
    if (online.matched) {
        online.speed = target;
        online.acceleration = 0;
    } else {
        // The acceleration from which it can still fall to 0 in steps of the jerk, just as the target is reached.
        const double cycles = std::floor(std::sqrt(2 * missing / jerk + 0.25) - 0.5);
        const double closing =
            std::copysign(missing / (cycles + 1) + cycles * jerk / 2, target - online.speed);
        const double wanted = std::clamp(closing + (online.ramps ? target - online.target : 0),
                                         -online.max_acceleration, online.max_acceleration);
        online.acceleration += std::clamp(wanted - online.acceleration, -jerk, jerk);
        online.speed += online.acceleration;
    }
    online.ramps = !online.matched;
    online.target = target;
}

void begin_cam(running_curve& curve)
{
    curve.kind = curve_kind::cam;
    curve.master_length = curve.cam.master_length();
    if (curve.lead_in.units == 0)
        return;
    curve.master_offset -= curve.lead_in;
    curve.slave_offset -= long_distance(curve.cam.value_at(as_double(curve.lead_in)));
}

void end_compensation(running_curve& curve)
{
    curve.master_offset += curve.master_length;
    curve.slave_offset += curve.is_online() ? curve.online.distance : curve.slave_length;
    begin_cam(curve);
}

} // namespace drive_emulation
