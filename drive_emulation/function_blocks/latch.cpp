// LATCH: takes a position at the edges of a trigger, as for registration marks. A latched value counts only inside
// a window, which then moves on by an interval.

#include "encoder/encoder.h"
#include "function_blocks/block_type.h"
#include "parameter_ids.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

/// Bits of the mode; exactly one of the first three is set.
namespace latch_mode
{
constexpr uint32_t window_follows_latch = 0x1;
constexpr uint32_t window_follows_window = 0x2;
constexpr uint32_t no_window = 0x4;
constexpr uint32_t miss_repeats_result = 0x10;
constexpr uint32_t miss_gives_no_status = 0x20;
constexpr uint32_t first_latch_sets_window = 0x40;
} // namespace latch_mode

/// Which position of a pulse is latched.
namespace latch_event
{
constexpr uint32_t rising = 0;
constexpr uint32_t falling = 1;
constexpr uint32_t rising_of_fitting_pulse = 2;
constexpr uint32_t falling_of_fitting_pulse = 3;
constexpr uint32_t rising_at_minimum_width = 4;
constexpr uint32_t middle_of_fitting_pulse = 5;
/// Added to 2 to 5: a pulse that has begun before the start is ignored.
constexpr uint32_t whole_pulses_only = 16;
} // namespace latch_event

constexpr int32_t longest_delay = 20000; ///< us

struct latch_block
{
    uint32_t mode;
    uint32_t input_par_id;
    uint32_t trigger_par_id;
    uint32_t event_type;
    int32_t min_width;
    int32_t max_width;
    int32_t window;
    int32_t window_position;
    int32_t interval;
    int32_t elongation;
    int32_t delay; ///< us
    int32_t width;
    int32_t result;
    int32_t difference;
    uint32_t status;
    uint32_t error_counter;
    int32_t window_below;
    int32_t window_above;
    uint32_t status_counter;

    const int32_t* input;
    const int32_t* trigger;
    const edge_times* stamps; ///< null for a trigger without time stamps
    edge_times last_stamps;
    bool last_level;
    int32_t last_input;
    bool in_pulse;
    int32_t rising_position;
    bool window_is_set;

    uint32_t event() const { return event_type & ~latch_event::whole_pulses_only; }
};
BLOCK_PARAMETER_AT(latch_block, status_counter, latch::status_counter);
using latch_write = block_write<latch_block>;

void latch_init_fct(latch_block& block) { block.input = block.trigger = &zero_i4; }

// --- The window ---

void announce_result(latch_block& block)
{
    block.status = 1;
    count_up(block.status_counter);
}

void window_handling_nocyclic(latch_block& block, int32_t latched)
{
    block.result = latched;
    block.difference = block.window_position - latched;
    announce_result(block);
}

void window_handling_cyclic(latch_block& block, int32_t latched)
{
    const int64_t behind_window = latched - block.window_position;
    if (-behind_window > block.window_below || behind_window > block.window_above)
        return;
    window_handling_nocyclic(block, latched);
    if (block.mode & latch_mode::window_follows_latch)
        block.window_position = latched;
    block.window_position += block.interval + block.elongation;
}

void window_handling_set_1pos(latch_block& block, int32_t latched)
{
    block.window_position = latched;
    block.window_is_set = true;
}

void latch(latch_block& block, int32_t position)
{
    if (!block.window_is_set)
        window_handling_set_1pos(block, position);
    if (block.mode & latch_mode::no_window)
        window_handling_nocyclic(block, position);
    else
        window_handling_cyclic(block, position);
}

void out_of_window(latch_block& block, int32_t input)
{
    const bool window_moves = block.window_is_set && !(block.mode & latch_mode::no_window);
    if (!window_moves || block.status != 0 || input - block.window_position <= block.window_above)
        return;
    if (!(block.mode & latch_mode::miss_repeats_result))
        block.result = block.window_position;
    block.window_position += block.interval;
    block.difference = 0;
    count_up(block.error_counter);
    if (!(block.mode & latch_mode::miss_gives_no_status))
        announce_result(block);
}

// --- Edges ---

/// Returns where the input is at the delay time after an edge that came `edge_time` (us) after the present cycle's.
int32_t position_at(const latch_block& block, int32_t input, int32_t edge_time)
{
    const int64_t travel = input - block.last_input;
    return input + static_cast<int32_t>(travel * (edge_time + block.delay) / pxc.tc_cycle_time_us);
}

int32_t width_up_to(const latch_block& block, int32_t position)
{
    return std::abs(std::max(position - block.rising_position, -INT32_MAX));
}

void pos_edge(const pxc_axis& axis, latch_block& block, int32_t position)
{
    // The encoder itself knows where between two cycles its reference pulse was.
    if (block.trigger_par_id == parid::encoder1_inc_reference_pulse_state &&
        block.input_par_id == parid::encoder1_actual_position)
        position -= truncate(encod_ref_delta_pos(axis.encoder[0]));
    block.in_pulse = true;
    block.rising_position = position;
    if (block.event() == latch_event::rising)
        latch(block, position);
}

void ev_type4_cyc(latch_block& block, int32_t position)
{
    if (width_up_to(block, position) < block.min_width)
        return;
    block.in_pulse = false;
    latch(block, block.rising_position);
}

void neg_edge(latch_block& block, int32_t position)
{
    if (!block.in_pulse)
        return;
    block.in_pulse = false;
    block.width = width_up_to(block, position);
    const int32_t rising = block.rising_position;
    const auto latch_if_pulse_fits = [&](int32_t latched) {
        if (block.width >= block.min_width && block.width <= block.max_width)
            latch(block, latched);
    };
    switch (block.event()) {
    case latch_event::falling: latch(block, position); break;
    case latch_event::rising_of_fitting_pulse: latch_if_pulse_fits(rising); break;
    case latch_event::falling_of_fitting_pulse: latch_if_pulse_fits(position); break;
    case latch_event::rising_at_minimum_width: ev_type4_cyc(block, position); break;
    case latch_event::middle_of_fitting_pulse: latch_if_pulse_fits(rising + (position - rising) / 2); break;
    }
}

void latch_cycl_fct_no_t(const pxc_axis& axis, latch_block& block, int32_t input)
{
    const bool level = *block.trigger != 0;
    if (level == block.last_level)
        return;
    block.last_level = level;
    if (level)
        pos_edge(axis, block, position_at(block, input, 0));
    else
        neg_edge(block, position_at(block, input, 0));
}

void latch_cycl_fct_t(const pxc_axis& axis, latch_block& block, int32_t input)
{
    const edge_times stamps = *block.stamps;
    const auto position = [&](uint32_t stamp) {
        return position_at(block, input, static_cast<int32_t>(stamp - pxc.pctrl_sys_time));
    };
    const bool rose = stamps.rising != block.last_stamps.rising;
    const bool fell = stamps.falling != block.last_stamps.falling;
    const bool fell_first = static_cast<int32_t>(stamps.falling - stamps.rising) < 0;
    block.last_stamps = stamps;
    if (fell && fell_first)
        neg_edge(block, position(stamps.falling));
    if (rose)
        pos_edge(axis, block, position(stamps.rising));
    if (fell && !fell_first)
        neg_edge(block, position(stamps.falling));
}

void latch_cycl_fct(pxc_axis& axis, latch_block& block)
{
    if (block.mode == block_off)
        return;
    const int32_t input = *block.input;
    block.status = 0;
    if (block.stamps != nullptr)
        latch_cycl_fct_t(axis, block, input);
    else
        latch_cycl_fct_no_t(axis, block, input);
    if (block.in_pulse && block.event() == latch_event::rising_at_minimum_width)
        ev_type4_cyc(block, position_at(block, input, 0));
    out_of_window(block, input);
    block.last_input = input;
}

// --- Parameters ---

bool is_latch_mode(uint32_t mode)
{
    using namespace latch_mode;
    mode &= ~first_latch_sets_window;
    const uint32_t moving = mode & ~(miss_repeats_result | miss_gives_no_status);
    return mode == no_window || moving == window_follows_latch || moving == window_follows_window;
}

void start_latching(latch_block& block)
{
    block.last_level = *block.trigger != 0;
    if (block.stamps != nullptr)
        block.last_stamps = *block.stamps;
    block.error_counter = block.status_counter = 0;
    block.rising_position = block.last_input = *block.input;
    block.in_pulse = block.last_level && !(block.event_type & latch_event::whole_pulses_only);
    block.window_is_set = !(block.mode & latch_mode::first_latch_sets_window);
}

void latch_wr_mode(latch_write write)
{
    if (!write.starts_or_stops() || !write.accept_if(write.u4() == block_off || is_latch_mode(write.u4())))
        return;
    write.block.status = 0;
    if (write.block.mode != block_off)
        start_latching(write.block);
}

void latch_wr_in_parid(latch_write write)
{
    if (write.block_is_off())
        write.accept_integer_source(write.block.input);
}

void latch_wr_ev_parid(latch_write write)
{
    if (!write.block_is_off() || !write.accept_integer_source(write.block.trigger))
        return;
    switch (write.source()) {
    case parid::digital_inputs_status_trigger1: write.block.stamps = &write.axis.inputs.trigger1_edges; break;
    case parid::digital_inputs_status_trigger2: write.block.stamps = &write.axis.inputs.trigger2_edges; break;
    default: write.block.stamps = nullptr;
    }
}

void latch_wr_ev_type(latch_write write)
{
    const uint32_t event = write.u4() & ~latch_event::whole_pulses_only;
    const bool needs_pulse = event >= latch_event::rising_of_fitting_pulse;
    write.accept_if(event <= latch_event::middle_of_fitting_pulse && (needs_pulse || event == write.u4()));
}

void write_distance(latch_write write) { write.accept_i4(0, INT32_MAX); }

void latch_wr_window(latch_write write)
{
    if (write.accept_i4(0, INT32_MAX))
        write.block.window_below = write.block.window_above = write.i4();
}

void latch_wr_t_delay(latch_write write) { write.accept_i4(-longest_delay, longest_delay); }

constexpr write_function latch_wr_ev_width_min = writer<write_distance>,
                         latch_wr_ev_width_max = writer<write_distance>,
                         latch_wr_window1 = writer<write_distance>, latch_wr_window2 = writer<write_distance>;
constexpr write_function latch_wr_window_pos = stored, latch_wr_pos_iv = stored,
                         latch_wr_pos_iv_elong = stored, latch_wr_value = stored,
                         latch_wr_error_count = stored, latch_wr_status_count = stored;

constexpr auto latch_parinfo = parinfo(
    drive_block::Type::latch,
    {writer<latch_wr_mode>, writer<latch_wr_in_parid>, writer<latch_wr_ev_parid>, writer<latch_wr_ev_type>,
     latch_wr_ev_width_min, latch_wr_ev_width_max, writer<latch_wr_window>, latch_wr_window_pos,
     latch_wr_pos_iv, latch_wr_pos_iv_elong, writer<latch_wr_t_delay>, read_only, latch_wr_value, read_only,
     read_only, latch_wr_error_count, latch_wr_window1, latch_wr_window2, latch_wr_status_count});

} // namespace

constinit const fctblk_info latch_type =
    block_type<latch_block, latch_init_fct, latch_cycl_fct>(latch_parinfo);

} // namespace drive_emulation
