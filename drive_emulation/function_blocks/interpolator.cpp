// IPL: makes a smooth position of an input that gets a new sample only every few cycles.

#include "function_blocks/block_type.h"

namespace drive_emulation
{

namespace
{

namespace ipl_mode
{
constexpr uint32_t linear = 1;
constexpr uint32_t quadratic = 2;
constexpr uint32_t cubic = 4;
} // namespace ipl_mode

constexpr uint32_t longest_time = 50000000; ///< us
/// The share of its lag that the output makes up for with each sample.
constexpr double catch_up = 0.2;

struct ipl_block
{
    uint32_t mode;
    uint32_t input_par_id;
    uint32_t sample_time;        ///< us
    uint32_t extrapolation_time; ///< us
    block_result result;
    uint32_t event_par_id;

    position_source input;
    const int32_t* event;
    uint32_t sample_cycles;
    uint32_t extrapolation_cycles;
    axis_position sample;
    int32_t last_event;
    uint32_t elapsed;    ///< cycles since the sample
    double speed;        ///< units per cycle
    double acceleration; ///< change of the speed per cycle
};
BLOCK_PARAMETER_AT(ipl_block, event_par_id, ipl::parid_event_input);
using ipl_write = block_write<ipl_block>;

void ipl_init_fct(ipl_block& block)
{
    block.input = no_position;
    block.event = &zero_i4;
    block.sample_cycles = 1;
}

void take_sample(ipl_block& block, const axis_position& sample)
{
    const double cycles = block.sample_cycles;
    const double to_sample = way_between(block.result.pair, sample);
    const bool overdue = block.elapsed >= 1.5 * cycles;
    const double way =
        overdue ? to_sample
                : way_between(block.sample, sample) + catch_up * way_between(block.result.pair, block.sample);
    switch (block.mode) {
    case ipl_mode::linear: block.speed = way / cycles; break;
    case ipl_mode::quadratic: block.acceleration = (way / cycles - block.speed) / cycles; break;
    default: block.acceleration = (to_sample / cycles - block.speed * (3 - 1 / cycles) / 2) / cycles;
    }
    block.sample = sample;
    block.elapsed = 0;
}

void ipl_cycl_fct(ipl_block& block)
{
    if (block.mode == block_off)
        return;
    const axis_position input = sound_position(block.input, block.sample);
    const int32_t event = *block.event;
    if (block.event_par_id != 0 ? event != block.last_event : input != block.sample)
        take_sample(block, input);
    block.last_event = event;

    // The acceleration is meant for all cycles of a sample, also for the one in which it arrives.
    if (block.elapsed < block.sample_cycles + block.extrapolation_cycles)
        block.speed += block.acceleration;
    else
        block.speed = block.acceleration = 0;
    if (block.elapsed < UINT32_MAX)
        block.elapsed++;
    block.result.show(shifted(block.result.pair, block.speed));
}

void ipl_wr_mode(ipl_write write)
{
    ipl_block& block = write.block;
    if (!write.starts_or_stops() ||
        !write.accept_one_of({block_off, ipl_mode::linear, ipl_mode::quadratic, ipl_mode::cubic}) ||
        block.mode == block_off)
        return;
    block.sample = sound_position(block.input, {});
    block.result.show(block.sample);
    block.last_event = *block.event;
    block.elapsed = 0;
    block.speed = block.acceleration = 0;
}

void ipl_wr_in_parid(ipl_write write)
{
    if (write.block_is_off())
        write.accept_pair_source(write.block.input);
}

void ipl_wr_cycle_time(ipl_write write)
{
    if (write.block_is_off() && write.accept_u4(pxc.tc_cycle_time_us, longest_time))
        write.block.sample_cycles = cycles_in(write.u4());
}

void ipl_wr_extrapolation_time(ipl_write write)
{
    if (write.block_is_off() && write.accept_u4(0, longest_time))
        write.block.extrapolation_cycles = cycles_in(write.u4());
}

void ipl_wr_ev_parid(ipl_write write)
{
    if (write.block_is_off())
        write.accept_integer_source(write.block.event);
}

constexpr auto ipl_parinfo =
    parinfo(drive_block::Type::ipl,
            {writer<ipl_wr_mode>, writer<ipl_wr_in_parid>, writer<ipl_wr_cycle_time>,
             writer<ipl_wr_extrapolation_time>, read_only, read_only, read_only, writer<ipl_wr_ev_parid>});

} // namespace

constinit const fctblk_info ipl_type = block_type<ipl_block, ipl_init_fct, ipl_cycl_fct>(ipl_parinfo);

} // namespace drive_emulation
