// FILTER: digital filters of the first and second order. All but the general one work on the changes of their
// input, so they keep their resolution on a position that travels far.

#include <numbers>

#include "function_blocks/block_type.h"

namespace drive_emulation
{

namespace
{

namespace filter_mode
{
constexpr uint32_t low_pass = 1;           ///< A0 corner frequency
constexpr uint32_t high_pass = 2;          ///< A0 corner frequency
constexpr uint32_t dt1 = 3;                ///< A0 corner frequency, A1 gain
constexpr uint32_t band_stop = 4;          ///< A0 centre frequency, A1 damping
constexpr uint32_t variable_band_stop = 5; ///< A0 x C centre frequency, A1 damping, B0 offset correction
constexpr uint32_t general = 6;            ///< the coefficients of the transfer function
} // namespace filter_mode

constexpr float stability_margin = 0.001F;
constexpr float highest_gain = 1e30F;
constexpr float highest_damping = 10;
constexpr float highest_offset_correction = 100;
constexpr double fallback_frequency = 0.1; ///< Hz

struct filter_state
{
    axis_position input[2]; ///< of the last cycle and of the one before
    double output[2];       ///< the same for the part that the filter computes
    double offset;
};

struct filter_block
{
    uint32_t mode;
    float a0, a1, b0, b1, b2;
    uint32_t input_par_id;
    uint32_t c_par_id;
    block_result result;

    position_source input;
    const float* c;
    double input_weight;
    double output_weight[2];
    double warped_frequency; ///< Hz, the frequency that `warped` belongs to
    double warped;
    filter_state past;
};
BLOCK_PARAMETER_AT(filter_block, result, filter::result_value_i4);
using filter_write = block_write<filter_block>;

void filter_init_fct(filter_block& block)
{
    block.input = no_position;
    block.c = &zero_r4;
}

// --- Constants ---

double warped_period(double frequency)
{
    const double angle = std::numbers::pi * frequency * exact_cycle_time();
    return std::cos(angle) / std::sin(angle);
}

void calc_coeff_hp(filter_block& block, double gain)
{
    const double w = warped_period(block.a0);
    block.input_weight = gain * w / (w + 1);
    block.output_weight[0] = (1 - w) / (w + 1);
}

/// Sine and cosine take far longer than everything else in a cycle, so they wait for a new frequency.
void calc_coeff_bs(filter_block& block, double frequency)
{
    if (frequency != block.warped_frequency) {
        block.warped_frequency = frequency;
        block.warped = warped_period(frequency);
    }
    const double w = block.warped;
    const double damping = 2 * block.a1 * w;
    const double scale = 1 / (damping + 1 + w * w);
    block.input_weight = damping * scale;
    block.output_weight[0] = 2 * (1 - w * w) * scale;
    block.output_weight[1] = (1 - damping + w * w) * scale;
}

// --- The cycle: each function returns the new value of the part that its filter computes ---

double high_pass_part(const filter_block& block, const axis_position& input)
{
    return finite_or_zero(block.input_weight * way_between(block.past.input[0], input) -
                          block.output_weight[0] * block.past.output[0]);
}

double band_pass_part(const filter_block& block, const axis_position& input)
{
    const filter_state& past = block.past;
    return finite_or_zero(block.input_weight * way_between(past.input[1], input) -
                          block.output_weight[0] * past.output[0] - block.output_weight[1] * past.output[1] -
                          past.offset);
}

double filter_lp_hp_fct(filter_block& block, const axis_position& input)
{
    const double part = high_pass_part(block, input);
    block.result.show(block.mode == filter_mode::low_pass ? shifted(input, -part) : split_position(part));
    return part;
}

double filter_dt1_fct(filter_block& block, const axis_position& input)
{
    const double part = high_pass_part(block, input);
    block.result.r4 = static_cast<float>(part);
    return part;
}

double filter_bs_fct(filter_block& block, const axis_position& input)
{
    const double part = band_pass_part(block, input);
    block.result.show(shifted(input, -part));
    return part;
}

double filter_bs_var_fct(filter_block& block, const axis_position& input)
{
    const double frequency = static_cast<double>(block.a0) * *block.c;
    calc_coeff_bs(block, frequency > 0 ? std::min(frequency, 0.5 / exact_cycle_time()) : fallback_frequency);
    const double part = filter_bs_fct(block, input);
    block.past.offset = finite_or_zero(block.past.offset + part * block.b0 * exact_cycle_time());
    return part;
}

double filter_bs_tf_fct(filter_block& block, const axis_position& input)
{
    const filter_state& past = block.past;
    const double output = finite_or_zero(-block.a1 * past.output[0] - block.a0 * past.output[1] +
                                         block.b0 * as_double(past.input[1]) +
                                         block.b1 * as_double(past.input[0]) + block.b2 * as_double(input));
    block.result.r4 = static_cast<float>(output);
    return output;
}

double filtered(filter_block& block, const axis_position& input)
{
    switch (block.mode) {
    case filter_mode::low_pass:
    case filter_mode::high_pass: return filter_lp_hp_fct(block, input);
    case filter_mode::dt1: return filter_dt1_fct(block, input);
    case filter_mode::band_stop: return filter_bs_fct(block, input);
    case filter_mode::variable_band_stop: return filter_bs_var_fct(block, input);
    default: return filter_bs_tf_fct(block, input);
    }
}

void filter_cycl_fct(filter_block& block)
{
    if (block.mode == block_off)
        return;
    filter_state& past = block.past;
    const axis_position input = sound_position(block.input, past.input[0]);
    const double output = filtered(block, input);
    past = {{input, past.input[0]}, {output, past.output[0]}, past.offset};
}

// --- Parameters ---

Failed check_coefficient(uint8_t index, float value, float min, float max)
{
    return check_range_fl_par(block_parameter(drive_block::Type::filter, index, 0), value, min, max);
}

/// Returns true when the mode is unknown or cannot run with the coefficients.
Failed check_coefficients(const filter_block& block, uint32_t mode)
{
    namespace place = drive_block::filter;
    const auto check_a0 = [&](float min, float max) {
        return check_coefficient(place::coefficient_a0, block.a0, min, max);
    };
    const auto check_a1 = [&](float min, float max) {
        return check_coefficient(place::coefficient_a1, block.a1, min, max);
    };
    const float highest_frequency = static_cast<float>(0.5 / exact_cycle_time()) - stability_margin;
    switch (mode) {
    case block_off: return false;
    case filter_mode::low_pass:
    case filter_mode::high_pass: return check_a0(epsilon, highest_frequency);
    case filter_mode::dt1:
        return check_a0(epsilon, highest_frequency) || check_a1(-highest_gain, highest_gain);
    case filter_mode::band_stop:
        return check_a0(epsilon, highest_frequency) || check_a1(epsilon, highest_damping);
    case filter_mode::variable_band_stop:
        return check_a1(epsilon, highest_damping) ||
               check_coefficient(place::coefficient_b0, block.b0, 0, highest_offset_correction);
    case filter_mode::general: {
        const float stable = block.a0 + 1 - stability_margin;
        return check_a0(stability_margin - 1, 1 - stability_margin) || check_a1(-stable, stable);
    }
    default: return refuse(error::value_not_allowed);
    }
}

void filter_wr_mode(filter_write write)
{
    filter_block& block = write.block;
    if (!write.starts_or_stops() || check_coefficients(block, write.u4()))
        return;
    block.mode = write.u4();
    if (block.mode == filter_mode::low_pass || block.mode == filter_mode::high_pass)
        calc_coeff_hp(block, 1);
    else if (block.mode == filter_mode::dt1)
        calc_coeff_hp(block, 2 * std::numbers::pi * block.a0 * block.a1);
    else if (block.mode == filter_mode::band_stop)
        calc_coeff_bs(block, block.a0);
    const axis_position input = sound_position(block.input, {});
    block.past = {.input = {input, input}};
}

void filter_wr_coeff(filter_write write)
{
    if (write.block_is_off())
        write.accept_finite();
}

void filter_wr_in_parid(filter_write write)
{
    if (write.block_is_off())
        write.accept_pair_source(write.block.input);
}

void filter_wr_c_parid(filter_write write)
{
    if (write.block_is_off())
        write.accept_r4_source(write.block.c);
}

constexpr write_function filter_wr_a0 = writer<filter_wr_coeff>, filter_wr_a1 = filter_wr_a0,
                         filter_wr_b0 = filter_wr_a0, filter_wr_b1 = filter_wr_a0,
                         filter_wr_b2 = filter_wr_a0;

constexpr auto filter_parinfo =
    parinfo(drive_block::Type::filter,
            {writer<filter_wr_mode>, filter_wr_a0, filter_wr_a1, filter_wr_b0, filter_wr_b1, filter_wr_b2,
             writer<filter_wr_in_parid>, writer<filter_wr_c_parid>, read_only, read_only, read_only});

} // namespace

constinit const fctblk_info filter_type =
    block_type<filter_block, filter_init_fct, filter_cycl_fct>(filter_parinfo);

} // namespace drive_emulation
