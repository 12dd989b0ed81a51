// PID: a controller whose derivative part is delayed (DT1) and whose integral does not wind up.

#include <cfloat>

#include "function_blocks/block_type.h"

namespace drive_emulation
{

namespace
{

// Adds a proportional, an integral and a delayed derivative part of one input while the enable
// source is not zero. The writers of the three times turn them into factors per cycle, so the
// cyclic code only multiplies. The integral and derivative parts are results and state at once:
// the next cycle continues from them, and from the input kept in last_input.
struct pid_block
{
    uint32_t input_par_id;
    float gain;
    float integral_time; ///< s; 0 = no integral part
    float max_integral_action;
    float derivative_time; ///< s
    float delay_time;      ///< s, of the derivative part
    float result;
    uint32_t enable_par_id;
    float p_part;
    float i_part;
    float dt1_part;

    position_source input;
    const int32_t* enable;
    axis_position last_input;
    float integral_rate;     ///< cycle time / integral time
    float derivative_cycles; ///< derivative time / cycle time
    float delay_rate;        ///< cycle time / delay time
};
BLOCK_PARAMETER_AT(pid_block, dt1_part, pid::result_dt1_part);
using pid_write = block_write<pid_block>;

void pid_init_fct(pid_block& block)
{
    block.input = no_position;
    block.enable = &zero_i4;
    // A rate of 1 means no delay. With 0 the derivative part would never take in a change.
    block.delay_rate = 1;
}

void control(pid_block& block, const axis_position& input)
{
    const double gain = block.gain;
    const double change = way_between(block.last_input, input);
    const double p_part = finite_or_zero(gain * as_double(input));
    // A weighted mean of the new and the old derivative part. With a 1 ms cycle and 4 ms delay the
    // rate is 0.25: an undelayed part of 8 for one cycle gives 2, then 1.5.
    const double dt1_part = finite_or_zero(gain * block.derivative_cycles * block.delay_rate * change +
                                           (1.0 - block.delay_rate) * block.dt1_part);
    // The integral gets only what the proportional part leaves of the maximum: with 10 and a part
    // of 7 it stays within 3 either way, and from 10 on it is forced to 0.
    const double limit = std::max(0.0, block.max_integral_action - std::fabs(p_part));
    const double i_part = std::clamp(block.i_part + p_part * block.integral_rate, -limit, limit);
    block.p_part = static_cast<float>(p_part);
    block.i_part = static_cast<float>(i_part);
    block.dt1_part = static_cast<float>(dt1_part);
    block.result = static_cast<float>(dt1_part + p_part + i_part);
}

void pid_cycl_fct(pid_block& block)
{
    const axis_position input = sound_position(block.input, block.last_input);
    if (*block.enable != 0)
        control(block, input);
    else
        block.p_part = block.i_part = block.dt1_part = block.result = 0;
    // Kept up while disabled too, so the first enabled cycle sees the change of one cycle and not
    // the whole way since.
    block.last_input = input;
}

void pid_wr_in_parid(pid_write write) { write.accept_pair_source(write.block.input); }
void pid_wr_enable_parid(pid_write write) { write.accept_integer_source(write.block.enable); }
void pid_wr_kp(pid_write write) { write.accept_finite(); }
void pid_wr_i_value(pid_write write) { write.accept_finite(); }

void pid_wr_ti(pid_write write)
{
    // A time of 0 must not be divided by. The rate 0 stops the integration but does not clear the
    // sum.
    if (write.accept_finite())
        write.block.integral_rate = write.r4() != 0 ? pxc.tc_cycle_time / write.r4() : 0;
}

void pid_wr_i_max(pid_write write)
{
    if (write.accept_finite() && write.r4() < 0) {
        write.block.max_integral_action = 0;
        write_error_resp(error::parameter_limited);
    }
}

void pid_wr_td(pid_write write)
{
    if (write.accept_finite())
        write.block.derivative_cycles = write.r4() / pxc.tc_cycle_time;
}

/// With a delay of half a cycle or less the derivative part would swing up; that counts as no delay.
void pid_wr_t1(pid_write write)
{
    // The old part has the weight 1 - cycle / delay, which reaches -1 at half a cycle, where it
    // would alternate without fading. The comparison also keeps a delay of 0 out of the division.
    if (write.accept_r4(0, FLT_MAX))
        write.block.delay_rate = write.r4() > pxc.tc_cycle_time / 2 ? pxc.tc_cycle_time / write.r4() : 1;
}

constexpr auto pid_parinfo = parinfo(
    drive_block::Type::pid, {writer<pid_wr_in_parid>, writer<pid_wr_kp>, writer<pid_wr_ti>,
                             writer<pid_wr_i_max>, writer<pid_wr_td>, writer<pid_wr_t1>, read_only,
                             writer<pid_wr_enable_parid>, read_only, writer<pid_wr_i_value>, read_only});

} // namespace

constinit const fctblk_info pid_type = block_type<pid_block, pid_init_fct, pid_cycl_fct>(pid_parinfo);

} // namespace drive_emulation
