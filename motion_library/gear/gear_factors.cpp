/*
 * Scales a gear ratio to whole factors for the automat and enters them into the chosen state. Both
 * factors grow by the same whole number, which keeps the ratio exact.
 */
#include "gear/gear_factors.h"

#include "frame/unit_conversion.h"

#include "error_numbers.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace motion_library
{

uint16_t CalculateGearFactors(const DRX40AXIS_typ* slave, float master_speed, int32_t denominator,
                              int32_t numerator, int32_t& master_factor, int32_t& slave_factor)
{
    const float in_one_cycle = master_speed * object_of(slave).mcNode->cycleTime;
    // At 500 units per cycle the travel is 1000. A ratio with denominator 3 and numerator 2 gets
    // the scale 334 and so the factors 1002 and 668. The lower bound of 1 gives a standing master
    // a scale of 1.
    const float travel = std::max(in_one_cycle + in_one_cycle, 1.0F);
    int32_t whole_travel = 0;
    int32_t scale = 0;
    if (!to_dint(travel, whole_travel) ||
        !to_dint(std::ceil(travel / static_cast<float>(denominator)), scale))
        return error::master_velocity_invalid;

    for (const auto& [part, factor] :
         {std::pair{denominator, &master_factor}, std::pair{numerator, &slave_factor}}) {
        // Multiplied in 64 bits, so that a product beyond 32 bits is detected and not wrapped.
        const int64_t product = int64_t{scale} * part;
        if (!std::in_range<int32_t>(product))
            return error::master_velocity_invalid;
        *factor = static_cast<int32_t>(product);
    }
    return 0;
}

AutomatList& add_ratio(AutomatList& automat, const DRX40AXIS_typ* slave, int32_t master_factor,
                       int32_t slave_factor)
{
    const Entering entering = entering_of_ratio(slave);
    return automat.set(aut::master_factor, master_factor, entering)
        .set(aut::slave_factor, slave_factor, entering);
}

} // namespace motion_library
