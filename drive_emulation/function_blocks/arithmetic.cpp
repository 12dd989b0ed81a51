// ARITH computes with two positions, VARITH with two vectors of f32 values.

#include "function_blocks/block_type.h"

namespace drive_emulation
{

namespace
{

// --- ARITH ---

enum class arith_mode : uint32_t
{
    off,
    add,
    subtract,
    multiply,
    weighted_sum,
    divide,
};

// The first eight words are the parameters, with result filling three of them, in the order in
// which arith_parinfo lists their writers. The inputs stand behind them, where no parameter index
// reaches.
struct arith_block
{
    arith_mode mode;
    uint32_t input1_par_id;
    uint32_t input2_par_id;
    block_result result;
    float factor1;
    float factor2;

    position_source input1;
    position_source input2;
};
BLOCK_PARAMETER_AT(arith_block, factor2, arith::factor2);
using arith_write = block_write<arith_block>;

void arith_init_fct(arith_block& block) { block.input1 = block.input2 = no_position; }

void show_sum(block_result& result, int32_t units, float fraction)
{
    // The summed fractions can reach a whole unit or fall below zero, so the pair goes through
    // shifted. 5.25 - 3.75 arrives as 2 units and -0.5, and r4 becomes 1.5.
    result = {shifted({units, 0}, fraction), static_cast<float>(units) + fraction};
}

/// The whole units wrap; the f32 result does not.
void show_product(block_result& result, const axis_position& a, const axis_position& b)
{
    // Holds all of the product except units times units, which stays in integers. For 2.5 * 3.5
    // this is 3.5 * 0.5 + 2 * 0.5 = 2.75, and with 2 * 3 = 6 the product is 8.75.
    const double of_fractions = as_double(b) * a.fraction + static_cast<double>(a.units) * b.fraction;
    result = {shifted({a.units * b.units, 0}, of_fractions), static_cast<float>(as_double(a) * as_double(b))};
}

double as_divisor(double value)
{
    // Keeps the division away from a divisor of 0. A small negative value keeps its sign, and 0
    // counts as positive.
    if (std::fabs(value) < epsilon)
        return value < 0 ? -epsilon : epsilon;
    return value;
}

void arith_cycl_fct(arith_block& block)
{
    // Both inputs are read once, before a result is written. Mode off leaves the results as they
    // are; weighted_sum and divide set r4 alone, so the pair still shows what an earlier mode put
    // there.
    const axis_position a = block.input1.value();
    const axis_position b = block.input2.value();
    switch (block.mode) {
    case arith_mode::off: break;
    case arith_mode::add: show_sum(block.result, a.units + b.units, a.fraction + b.fraction); break;
    case arith_mode::subtract: show_sum(block.result, a.units - b.units, a.fraction - b.fraction); break;
    case arith_mode::multiply: show_product(block.result, a, b); break;
    case arith_mode::weighted_sum:
        block.result.r4 = static_cast<float>(as_double(a) * block.factor1 + as_double(b) * block.factor2);
        break;
    case arith_mode::divide:
        block.result.r4 = static_cast<float>(as_double(a) / as_divisor(as_double(b)));
        break;
    }
}

void arith_wr_mode(arith_write write) { write.accept_if(arith_mode{write.u4()} <= arith_mode::divide); }
void arith_wr_in1_parid(arith_write write) { write.accept_pair_source(write.block.input1); }
void arith_wr_in2_parid(arith_write write) { write.accept_pair_source(write.block.input2); }

constexpr write_function arith_wr_k1 = stored, arith_wr_k2 = stored;

constexpr auto arith_parinfo = parinfo(
    drive_block::Type::arith, {writer<arith_wr_mode>, writer<arith_wr_in1_parid>, writer<arith_wr_in2_parid>,
                               read_only, read_only, read_only, arith_wr_k1, arith_wr_k2});

// --- VARITH ---

namespace varith_mode
{
constexpr uint32_t add = 1;
constexpr uint32_t scalar_product = 3;
} // namespace varith_mode

constexpr uint32_t largest_dimension = 5;

struct varith_block
{
    uint32_t mode;
    uint32_t dimension;
    uint32_t input_par_id[2 * largest_dimension];
    float result[largest_dimension];

    const float* input[2 * largest_dimension]; ///< the elements of a, then those of b
};
BLOCK_PARAMETER_AT(varith_block, result, varith::result_value1);
using varith_write = block_write<varith_block>;

void varith_init_fct(varith_block& block)
{
    // Starts with the least dimension that varith_wr_dimension accepts. The inputs need a target
    // from the beginning, because the cycle also dereferences elements whose source has not been
    // written.
    block.dimension = 1;
    std::ranges::fill(block.input, &zero_r4);
}

void varith_cycl_fct(varith_block& block)
{
    const float* const* a = block.input;
    const float* const* b = block.input + largest_dimension;
    if (block.mode == varith_mode::add) {
        for (uint32_t k = 0; k < block.dimension; k++)
            block.result[k] = *a[k] + *b[k];
    } else if (block.mode == varith_mode::scalar_product) {
        // Gathered in a local, so result[0] changes once, to the finished product: (1, 2) and (3,
        // 4) give 1 * 3 + 2 * 4 = 11. The other results keep their values.
        float sum = 0;
        for (uint32_t k = 0; k < block.dimension; k++)
            sum += *a[k] * *b[k];
        block.result[0] = sum;
    }
}

void varith_wr_mode(varith_write write)
{
    write.accept_one_of({block_off, varith_mode::add, varith_mode::scalar_product});
}
void varith_wr_dimension(varith_write write) { write.accept_u4(1, largest_dimension); }

void varith_wr_in_parid(varith_write write)
{
    // One writer serves all ten inputs: the distance from a1 is the place in input, so place 5 is
    // the first element of b.
    write.accept_r4_source(write.block.input[write.index() - drive_block::varith::parid_input_element_a1]);
}

constexpr auto varith_parinfo = []() consteval
{
    namespace place = drive_block::varith;
    // The results get no writer below and stay null, which makes them read-only.
    write_function writers[place::result_value5 + 1] = {writer<varith_wr_mode>, writer<varith_wr_dimension>};
    std::fill(writers + place::parid_input_element_a1, writers + place::result_value1,
              writer<varith_wr_in_parid>);
    return parinfo(drive_block::Type::varith, writers);
}
();

} // namespace

constinit const fctblk_info arith_type =
    block_type<arith_block, arith_init_fct, arith_cycl_fct>(arith_parinfo);
constinit const fctblk_info varith_type =
    block_type<varith_block, varith_init_fct, varith_cycl_fct>(varith_parinfo);

} // namespace drive_emulation
