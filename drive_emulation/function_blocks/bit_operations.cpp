// BIT: combines, packs and unpacks the bits of up to eight integer inputs.

#include "function_blocks/block_type.h"

namespace drive_emulation
{

namespace
{

namespace bit_mode
{
constexpr uint32_t all_of = 1;
constexpr uint32_t any_of = 2;
constexpr uint32_t exclusive_or = 3;
constexpr uint32_t pack = 4;
constexpr uint32_t invert = 8; ///< from here on each input has a result of its own
constexpr uint32_t mask_and_shift = 9;
constexpr uint32_t unpack = 10;
} // namespace bit_mode

constexpr uint32_t bit_inputs = 8;

struct bit_block
{
    uint32_t mode;
    uint32_t mask[bit_inputs];
    uint32_t shift[bit_inputs];
    uint32_t input_par_id[bit_inputs];
    uint32_t result1_ui1;
    uint32_t result1_ui2;
    uint32_t result[bit_inputs];

    const int32_t* input[bit_inputs];
};
BLOCK_PARAMETER_AT(bit_block, result, bit::result_value1);
using bit_write = block_write<bit_block>;

// C++ leaves a shift of a 32-bit value by 32 or more undefined, and the shift parameters take
// every value, so such counts give 0.
uint32_t shifted_left(uint32_t value, uint32_t count) { return count < 32 ? value << count : 0; }
uint32_t shifted_right(uint32_t value, uint32_t count) { return count < 32 ? value >> count : 0; }

/// Returns input k as the mode takes it.
uint32_t operand(const bit_block& block, uint32_t k)
{
    const auto value = static_cast<uint32_t>(*block.input[k]);
    switch (block.mode) {
    case bit_mode::invert: return ~value;
    case bit_mode::pack:
    // Masks before it shifts, while unpack shifts first, so the same mask and shift lead back:
    // 0x23 with mask 0xF and shift 4 packs to 0x30, and 0x30 unpacks to 3.
    case bit_mode::mask_and_shift: return shifted_left(value & block.mask[k], block.shift[k]);
    case bit_mode::unpack: return shifted_right(value, block.shift[k]) & block.mask[k];
    default: return value;
    }
}

uint32_t combined(const bit_block& block, uint32_t inputs)
{
    // Starts from the value that changes nothing: all ones for AND, 0 for OR and XOR. Without
    // inputs this is the result.
    uint32_t result = block.mode == bit_mode::all_of ? ~0U : 0U;
    for (uint32_t k = 0; k < inputs; k++) {
        switch (block.mode) {
        case bit_mode::all_of: result &= operand(block, k); break;
        case bit_mode::exclusive_or: result ^= operand(block, k); break;
        case bit_mode::any_of:
        case bit_mode::pack: result |= operand(block, k); break;
        }
    }
    return result;
}

void bit_cycl_fct(bit_block& block)
{
    if (block.mode == block_off)
        return;
    // The first source number 0 ends the list, and inputs behind it are ignored: 5, 7, 0, 9 give
    // two inputs. If none is 0, find returns the end and all eight count.
    const auto inputs = static_cast<uint32_t>(std::ranges::find(block.input_par_id, 0U) - block.input_par_id);
    if (block.mode < bit_mode::invert) {
        block.result[0] = combined(block, inputs);
    } else {
        for (uint32_t k = 0; k < inputs; k++)
            block.result[k] = operand(block, k);
    }
    // The narrower views follow the first result, also in the modes where each input has its own.
    block.result1_ui1 = block.result[0] & 0xFF;
    block.result1_ui2 = block.result[0] & 0xFFFF;
}

void bit_wr_mode(bit_write write)
{
    const uint32_t mode = write.u4();
    const bool known = mode <= bit_mode::pack || (mode >= bit_mode::invert && mode <= bit_mode::unpack);
    // The cycle takes no input from a list that begins with 0, so a mode other than off needs the
    // first source. An unknown mode, such as 5, goes on to accept_if and is refused for its value.
    if (known && mode != block_off && write.block.input_par_id[0] == 0)
        refuse(error::needed_parameter_invalid,
               block_parameter(drive_block::Type::bit, drive_block::bit::parid_input1, 0));
    else
        write.accept_if(known);
}

void bit_wr_in_parid(bit_write write)
{
    write.accept_integer_source(write.block.input[write.index() - drive_block::bit::parid_input1]);
}

constexpr write_function bit_wr_ab = stored;

constexpr auto bit_parinfo = []() consteval
{
    namespace place = drive_block::bit;
    write_function writers[place::result_value8 + 1] = {writer<bit_wr_mode>};
    // One fill covers the masks and the shifts, which stand one behind the other.
    std::fill_n(writers + place::operand_a1, 2 * bit_inputs, bit_wr_ab);
    std::fill_n(writers + place::parid_input1, bit_inputs, writer<bit_wr_in_parid>);
    return parinfo(drive_block::Type::bit, writers);
}
();

} // namespace

constinit const fctblk_info bit_type = block_type<bit_block, nullptr, bit_cycl_fct>(bit_parinfo);

} // namespace drive_emulation
