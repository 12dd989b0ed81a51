#include "position_loop/actual_position.h"

#include <cstdlib>

#include "axis_state.h"

namespace drive_emulation
{

namespace
{

/// Adds the units of one encoder revolution, with the rest that does not make a whole unit yet.
void add_revolution(encod_rec& encoder, int32_t direction)
{
    encoder.revolution_units += direction * encoder.units_per_revolution;
    encoder.revolution_remainder += direction * encoder.units_remainder;
    if (encoder.revolution_remainder >= encoder.load_revolutions) {
        encoder.revolution_remainder -= encoder.load_revolutions;
        encoder.revolution_units++;
    } else if (encoder.revolution_remainder < 0) {
        encoder.revolution_remainder += encoder.load_revolutions;
        encoder.revolution_units--;
    }
}

} // namespace

axis_position pos_inc2unit(const encod_rec& encoder, int32_t increments)
{
    const auto direction = static_cast<float>(encoder.count_direction);
    axis_position position{encoder.count_direction * encoder.revolution_units, 0};
    const float remainder =
        static_cast<float>(encoder.revolution_remainder) * encoder.inverse_load_revolutions;
    advance(position, static_cast<float>(increments) * encoder.units_per_increment + remainder * direction);
    return position;
}

void read_act_position(pxc_axis&, encod_rec& encoder)
{
    // A position that falls by more than a cycle can move has completed a revolution.
    const int32_t moved = encoder.position_in_revolution - encoder.last_position_in_revolution;
    encoder.last_position_in_revolution = encoder.position_in_revolution;
    if (moved < -encoder.half_increments)
        add_revolution(encoder, 1);
    else if (moved > encoder.half_increments)
        add_revolution(encoder, -1);

    axis_position position = pos_inc2unit(encoder, encoder.position_in_revolution);
    advance(position, encoder.offset);
    encoder.position = position;
    if (encoder.filter.active)
        fremdachs_pll_32(encoder.filter.output, position, encoder.filter);
    else
        encoder.filter.output = position;
}

void ink_einh_berechnung(pxc_axis&, encod_rec& encoder)
{
    const auto units = static_cast<float>(encoder.load_units);
    const auto revolutions = static_cast<float>(encoder.load_revolutions);
    const auto increments = static_cast<float>(encoder.increments);
    const auto direction = static_cast<float>(encoder.count_direction);
    encoder.units_per_revolution = encoder.load_units / encoder.load_revolutions;
    encoder.units_remainder = encoder.load_units % encoder.load_revolutions;
    encoder.inverse_load_revolutions = 1.0F / revolutions;
    encoder.units_per_encoder_revolution = units / revolutions;
    encoder.units_per_increment = direction * units / (revolutions * increments);
    encoder.increments_per_unit = direction * revolutions * increments / units;
    encoder.revolutions_per_unit = direction * revolutions / units;
    encoder.scaling_changes++;
}

void set_pos_revo_sum(encod_rec& encoder, int32_t revolutions)
{
    const int64_t rest = static_cast<int64_t>(revolutions) * encoder.units_remainder;
    encoder.revolution_units =
        revolutions * encoder.units_per_revolution + static_cast<int32_t>(rest / encoder.load_revolutions);
    encoder.revolution_remainder = static_cast<int32_t>(rest % encoder.load_revolutions);
}

double counting_range(const encod_rec& encoder)
{
    return static_cast<double>(encoder.absolute_range) * encoder.load_units / encoder.load_revolutions;
}

} // namespace drive_emulation
