// Blocks that pass one of their inputs on: MUX the one that a selector names, MINMAX the smallest or the largest.

#include <cfloat>

#include "function_blocks/block_type.h"

namespace drive_emulation
{

namespace
{

// --- MUX ---

/// What becomes of the difference between the old and the new input at a switch.
enum class mux_mode : uint32_t
{
    off,
    plain,       ///< the output jumps
    compensated, ///< it stays as an offset
    ramp_by_gradient,
    ramp_by_time,
};

constexpr uint32_t mux_inputs = 16;

// The output and the offset carry over between cycles: a switch derives the new offset from the
// output of the cycle before.
struct mux_block
{
    mux_mode mode;
    uint32_t selector_par_id;
    uint32_t highest_selection;
    axis_position output;
    axis_position offset;
    uint32_t input_par_id[mux_inputs];
    float ramp_gradient; ///< units/s
    uint32_t ramp_time;  ///< us

    const int32_t* selector;
    position_source input[mux_inputs];
    uint32_t last_selection;
    uint32_t ramp_steps; ///< still to do
    double ramp_step;    ///< units
};
BLOCK_PARAMETER_AT(mux_block, ramp_time, mux::time_offset_ramp);
using mux_write = block_write<mux_block>;

void mux_init_fct(mux_block& block)
{
    block.selector = &zero_i4;
    std::ranges::fill(block.input, no_position);
    // So steep a gradient gives a ramp of 0 cycles, so the offset is gone in the cycle of the
    // switch until a gradient is written.
    block.ramp_gradient = FLT_MAX;
}

/// A negative selector counts as too large.
uint32_t selection(const mux_block& block)
{
    // The cast turns -1 into 4294967295, so the minimum is highest_selection. Its writer allows 0
    // to 15, which keeps the index inside the input array.
    return std::min(static_cast<uint32_t>(*block.selector), block.highest_selection);
}

/// Returns true when the selection has changed; the offset then keeps the output where it is.
bool take_switch(mux_block& block)
{
    const uint32_t selected = selection(block);
    if (selected == block.last_selection)
        return false;
    // Must be set before show_with_offset runs, which finds its input through last_selection.
    block.last_selection = selected;
    // With the output at 100 and the new input at 70 the offset is 30, and 70 + 30 shows 100
    // again. What remains of an earlier offset is contained in the output and so carries over.
    block.offset = block.output - block.input[selected].value();
    // A fraction that is not finite would otherwise stay in the offset and spoil the output long
    // after the input has recovered.
    if (!std::isfinite(block.offset.fraction))
        block.offset.fraction = 0;
    return true;
}

void show_with_offset(mux_block& block)
{
    const axis_position input = block.input[block.last_selection].value();
    // Units and fractions are added separately, without a carry: 0.75 and 0.5 give a fraction of
    // 1.25 beside unchanged units.
    block.output = {input.units + block.offset.units, input.fraction + block.offset.fraction};
}

void start_ramp(mux_block& block)
{
    const double offset = as_double(block.offset);
    const double gradient = block.ramp_gradient * exact_cycle_time();
    // Rounds to the nearest number of cycles: an offset of 30 at 10 units per cycle takes 3.
    const uint32_t cycles = block.mode == mux_mode::ramp_by_time
                                ? cycles_in(block.ramp_time)
                                : static_cast<uint32_t>(truncate(0.5 + std::fabs(offset) / gradient));
    // The extra step is the one done in the cycle of the switch, and it prevents a division by 0
    // when there are 0 cycles. For 30 units and 3 cycles there are 4 steps of 7.5.
    block.ramp_steps = cycles + 1;
    block.ramp_step = offset / block.ramp_steps;
}

// Leaves last_selection and the offset alone, so mux_wr_mode has to set them afresh before another
// mode uses them.
void mux_cycl_fct_std(mux_block& block) { block.output = block.input[selection(block)].value(); }

void mux_cycl_fct_komp(mux_block& block)
{
    // The result is not needed, as the offset simply stays until the next switch replaces it.
    take_switch(block);
    show_with_offset(block);
}

void mux_cycl_fct_ramp(mux_block& block)
{
    // A switch during a ramp starts a new one from the present output.
    if (take_switch(block))
        start_ramp(block);
    if (block.ramp_steps > 0) {
        block.ramp_steps--;
        // Computed from the steps left rather than by repeated subtraction, so rounding does not
        // add up and the last step gives exactly 0. Four steps of 7.5 show 22.5, 15, 7.5 and 0.
        block.offset = split_position(block.ramp_step * block.ramp_steps);
    }
    show_with_offset(block);
}

void mux_cycl_fct(mux_block& block)
{
    switch (block.mode) {
    case mux_mode::off: break;
    case mux_mode::plain: mux_cycl_fct_std(block); break;
    case mux_mode::compensated: mux_cycl_fct_komp(block); break;
    case mux_mode::ramp_by_gradient:
    case mux_mode::ramp_by_time: mux_cycl_fct_ramp(block); break;
    }
}

void mux_wr_mode(mux_write write)
{
    mux_block& block = write.block;
    if (!write.accept_if(mux_mode{write.u4()} <= mux_mode::ramp_by_time) || block.mode == mux_mode::off)
        return;
    // A mode starts without an offset or a ramp. Taking the present selection as the last one
    // keeps the first cycle from seeing a switch.
    block.offset = {};
    block.ramp_steps = 0;
    block.last_selection = selection(block);
}

void mux_wr_selector_parid(mux_write write) { write.accept_integer_source(write.block.selector); }
void mux_wr_selector_max(mux_write write) { write.accept_u4(0, mux_inputs - 1); }
void mux_wr_offset_k(mux_write write) { write.accept_r4(epsilon, FLT_MAX); }
void mux_wr_offset_t(mux_write write) { write.accept_u4(0, INT32_MAX); }

void mux_wr_in_parid(mux_write write)
{
    // One writer serves all 16 inputs; the parameter's distance from the first input's gives the
    // array index.
    write.accept_pair_source(write.block.input[write.index() - drive_block::mux::parid_input0]);
}

constexpr auto mux_parinfo = []() consteval
{
    namespace place = drive_block::mux;
    write_function writers[place::time_offset_ramp + 1] = {writer<mux_wr_mode>, writer<mux_wr_selector_parid>,
                                                           writer<mux_wr_selector_max>};
    std::fill_n(writers + place::parid_input0, mux_inputs, writer<mux_wr_in_parid>);
    writers[place::gradient_offset_ramp] = writer<mux_wr_offset_k>;
    writers[place::time_offset_ramp] = writer<mux_wr_offset_t>;
    return parinfo(drive_block::Type::mux, writers);
}
();

// --- MINMAX ---

namespace minmax_mode
{
constexpr uint32_t minimum = 1;
constexpr uint32_t maximum = 2;
// Compares absolute values and puts out the magnitude without its sign: -7 and 5 give 7.
constexpr uint32_t largest_magnitude = 4;
} // namespace minmax_mode

constexpr uint32_t minmax_inputs = 4;

struct minmax_block
{
    uint32_t mode;
    int32_t output_i4;
    float output_r4;
    uint32_t input_par_id[minmax_inputs];

    position_source input[minmax_inputs];
    bool of_floats; ///< input 1 decides
};
BLOCK_PARAMETER_AT(minmax_block, input_par_id, minmax::parid_input1);
using minmax_write = block_write<minmax_block>;

/// A double holds the values of both kinds exactly.
double candidate(const minmax_block& block, uint32_t k)
{
    const double value = as_double(block.input[k].value());
    return block.mode == minmax_mode::largest_magnitude ? std::fabs(value) : value;
}

void minmax_cycl_fct(minmax_block& block)
{
    if (block.mode == block_off)
        return;
    double best = candidate(block, 0);
    // The first input without a parameter ID ends the search, so with input 3 unset input 4 is
    // ignored. Input 1 is read unasked because minmax_wr_mode refuses to start without it.
    for (uint32_t k = 1; k < minmax_inputs && block.input_par_id[k] != 0; k++) {
        const double value = candidate(block, k);
        best = block.mode == minmax_mode::minimum ? std::min(best, value) : std::max(best, value);
    }
    if (block.of_floats)
        block.output_r4 = static_cast<float>(best);
    else
        block.output_i4 = truncate(best);
}

void minmax_wr_mode(minmax_write write)
{
    const uint32_t mode = write.u4();
    const bool runs = mode == minmax_mode::minimum || mode == minmax_mode::maximum ||
                      mode == minmax_mode::largest_magnitude;
    if (runs && write.block.input_par_id[0] == 0)
        refuse(error::needed_parameter_invalid,
               block_parameter(drive_block::Type::minmax, drive_block::minmax::parid_input1, 0));
    else
        write.accept_if(runs || mode == block_off);
}

void minmax_wr_in_parid(minmax_write write)
{
    minmax_block& block = write.block;
    if (!write.block_is_off())
        return;
    const uint32_t k = write.index() - drive_block::minmax::parid_input1;
    if (write.source() != 0) {
        const parid_type type = get_id_ptr_rd(write.axis, write.source()).type();
        const bool is_float = type == parid_type::f32;
        const bool is_signed = type == parid_type::i8 || type == parid_type::i16 || type == parid_type::i32;
        // Unsigned sources are refused, and inputs 2 to 4 must be of the kind of input 1. So input
        // 1 is to be written first: while of_floats is still false, a float source for input 2 is
        // refused.
        if (!(is_float || is_signed) || (k != 0 && is_float != block.of_floats)) {
            refuse(error::source_invalid, write.source());
            return;
        }
        block.of_floats = is_float;
    }
    write.accept_pair_source(block.input[k]);
    if (!block.of_floats) // of a position only the whole units count
        block.input[k].fraction = &zero_r4;
}

constexpr write_function minmax_wr_value_i4 = stored, minmax_wr_value_r4 = stored;

constexpr auto minmax_parinfo =
    parinfo(drive_block::Type::minmax,
            {writer<minmax_wr_mode>, minmax_wr_value_i4, minmax_wr_value_r4, writer<minmax_wr_in_parid>,
             writer<minmax_wr_in_parid>, writer<minmax_wr_in_parid>, writer<minmax_wr_in_parid>});

} // namespace

constinit const fctblk_info mux_type = block_type<mux_block, mux_init_fct, mux_cycl_fct>(mux_parinfo);
// Needs no init function: without input 1 the block cannot be switched on, and the search stops
// before an unset input.
constinit const fctblk_info minmax_type = block_type<minmax_block, nullptr, minmax_cycl_fct>(minmax_parinfo);

} // namespace drive_emulation
