/*
 * Turns raw encoder counts into axis units. Each cycle, read_act_position works out the whole
 * revolutions since its last call, adds them to an integer sum with remainder, and puts the part
 * within the revolution, the offset and the optional filter on top. The sum is kept without the
 * count direction, which pos_inc2unit applies. The factors come from ink_einh_berechnung, which
 * has to run after each change of scaling or increments.
 */
#include "encoder/actual_position.h"

#include "encoder/position_filter.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

/// Adds the units of encoder revolutions, with the rest that does not make a whole unit yet.
void add_revolutions(encod_rec& encoder, int32_t revolutions)
{
    // Rounds down, so the remainder stays from 0 to load_revolutions - 1 and no fraction is lost
    // over long travel. With 10 units per 3 revolutions, one revolution back gives rest -1 and
    // whole -1: the units change by -3 - 1 = -4 and the remainder is 2, together -3 1/3.
    const int64_t rest =
        encoder.revolution_remainder + int64_t{revolutions} * int64_t{encoder.units_remainder};
    const int64_t whole = rest / encoder.load_revolutions - (rest % encoder.load_revolutions < 0 ? 1 : 0);
    encoder.revolution_units += revolutions * encoder.units_per_revolution + static_cast<int32_t>(whole);
    encoder.revolution_remainder = static_cast<int32_t>(rest - whole * encoder.load_revolutions);
}

} // namespace

axis_position pos_inc2unit(const encod_rec& encoder, int32_t increments)
{
    // units_per_increment already holds the direction; the revolution sum and its remainder do
    // not.
    const auto direction = static_cast<float>(encoder.count_direction);
    axis_position position{encoder.count_direction * encoder.revolution_units, 0};
    const float remainder =
        static_cast<float>(encoder.revolution_remainder) * encoder.inverse_load_revolutions;
    advance(position, static_cast<float>(increments) * encoder.units_per_increment + remainder * direction);
    return position;
}

void read_act_position(encod_rec& encoder)
{
    // What the encoder has moved without a change of its position in the revolution are whole revolutions.
    const int32_t turned =
        encoder.last_position_in_revolution + encoder.increments_moved - encoder.position_in_revolution;
    // The movement is used up here, or the next call would count it again. With 1000 increments, a
    // move of 200 from 900 to 100 gives turned = 900 + 200 - 100 = 1000, one revolution.
    encoder.last_position_in_revolution = encoder.position_in_revolution;
    encoder.increments_moved = 0;
    if (turned != 0)
        add_revolutions(encoder, turned / encoder.increments);

    axis_position position = pos_inc2unit(encoder, encoder.position_in_revolution);
    advance(position, encoder.offset);
    encoder.position = position;
    if (encoder.filter.active)
        fremdachs_pll_32(encoder.filter.output, position, encoder.filter);
    else
        encoder.filter.output = position;
}

void ink_einh_berechnung(encod_rec& encoder)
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
    // Replaces the sum instead of adding to it. The division truncates, so negative revolutions
    // can leave a negative remainder; pos_inc2unit takes either sign.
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
