// CMP: tells whether a value lies below, inside or above a window around a threshold, with hysteresis.

#include <cfloat>

#include "function_blocks/block_type.h"

namespace drive_emulation
{

namespace
{

/// Bits of the mode: the result in each of the three regions, and how the block begins.
namespace cmp_mode
{
constexpr uint32_t below = 1;
constexpr uint32_t inside = 2;
constexpr uint32_t above = 4;
constexpr uint32_t keeps_result = 8; ///< until the result of the comparison changes for the first time
constexpr uint32_t all = 15;
} // namespace cmp_mode

enum class cmp_state : uint32_t
{
    following,
    noting,  ///< the first comparison is only noted
    holding, ///< the result stays until the comparison gives another one than the noted
};

struct window_edges
{
    float low;
    float high;
};

struct cmp_block
{
    uint32_t input_par_id;
    float threshold;
    float window;
    float hysteresis;
    uint32_t mode;
    uint32_t result;

    const int32_t* input;
    uint32_t input_flags;
    window_edges edges;
    window_edges hysteresis_edges; ///< hold while the result is 1: they widen the regions that give it
    cmp_state state;
    bool noted;
};
BLOCK_PARAMETER_AT(cmp_block, result, cmp::result_value);
using cmp_write = block_write<cmp_block>;

void cmp_init_fct(cmp_block& block) { block.input = &zero_i4; }

float input_value(const cmp_block& block)
{
    switch (type_in(block.input_flags)) {
    case parid_type::f32: return std::bit_cast<float>(*block.input);
    case parid_type::u32: return static_cast<float>(static_cast<uint32_t>(*block.input));
    default: return static_cast<float>(*block.input);
    }
}

bool compare(const cmp_block& block, const window_edges& edges)
{
    const float value = input_value(block);
    const bool above = value > edges.high;
    if (value >= edges.low)
        return (block.mode & (above ? cmp_mode::above : cmp_mode::inside)) != 0;
    // Above and below at once: a hysteresis that is larger than the window has closed it.
    return above || (block.mode & cmp_mode::below) != 0;
}

void cmp_cycl_fct(cmp_block& block)
{
    switch (block.state) {
    case cmp_state::following:
        block.result = compare(block, block.result != 0 ? block.hysteresis_edges : block.edges);
        break;
    case cmp_state::noting:
        block.noted = compare(block, block.edges);
        block.state = cmp_state::holding;
        break;
    case cmp_state::holding:
        if (compare(block, block.edges) != block.noted) {
            block.result = !block.noted;
            block.state = cmp_state::following;
        }
        break;
    }
}

void compute_edges(cmp_block& block)
{
    const float hysteresis = block.hysteresis;
    block.edges = {block.threshold - block.window, block.threshold + block.window};
    block.hysteresis_edges = {block.edges.low + (block.mode & cmp_mode::below ? hysteresis : -hysteresis),
                              block.edges.high + (block.mode & cmp_mode::above ? -hysteresis : hysteresis)};
}

void cmp_wr_in_parid(cmp_write write)
{
    write.accept_any_source(write.block.input, &write.block.input_flags);
}

void cmp_wr_threshold(cmp_write write)
{
    write.store();
    compute_edges(write.block);
}

void cmp_wr_window(cmp_write write)
{
    if (write.accept_r4(0, FLT_MAX))
        compute_edges(write.block);
}

constexpr auto cmp_wr_hysteresis = cmp_wr_window;

void cmp_wr_mode(cmp_write write)
{
    if (!write.accept_u4(0, cmp_mode::all))
        return;
    compute_edges(write.block);
    write.block.state = write.u4() & cmp_mode::keeps_result ? cmp_state::noting : cmp_state::following;
}

constexpr auto cmp_parinfo =
    parinfo(drive_block::Type::cmp, {writer<cmp_wr_in_parid>, writer<cmp_wr_threshold>, writer<cmp_wr_window>,
                                     writer<cmp_wr_hysteresis>, writer<cmp_wr_mode>, read_only});

} // namespace

constinit const fctblk_info cmp_type = block_type<cmp_block, cmp_init_fct, cmp_cycl_fct>(cmp_parinfo);

} // namespace drive_emulation
