// LOGIC: a truth table of four inputs. The mode is the table.

#include "function_blocks/block_type.h"

namespace drive_emulation
{

namespace
{

// Looks up one bit in a table by the state of four integer inputs. Each cycle the inputs, read
// through pointers, form a row number, and that row's bit becomes the result. The pointers start
// at a shared zero, so the cyclic code can follow them before a source is written.
struct logic_block
{
    uint32_t truth_table;
    uint32_t input1_par_id;
    uint32_t input2_par_id;
    uint32_t result;
    uint32_t input3_par_id;
    uint32_t input4_par_id;

    const int32_t* input[4];
};
BLOCK_PARAMETER_AT(logic_block, input4_par_id, logic::parid_input4);
using logic_write = block_write<logic_block>;

void logic_init_fct(logic_block& block) { std::ranges::fill(block.input, &zero_i4); }

void logic_cycl_fct(logic_block& block)
{
    uint32_t row = 0;
    // Input 1 gives bit 0 and input 4 bit 3. Any nonzero value counts as 1, so the row stays
    // within 0 to 15.
    for (uint32_t k = 0; k < std::size(block.input); k++)
        row |= (*block.input[k] != 0 ? 1U : 0U) << k;
    // The shift binds tighter than the &. With the table 0x8000 only row 15 gives 1, an AND of all
    // inputs.
    block.result = block.truth_table >> row & 1;
}

void logic_wr_in1_parid(logic_write write) { write.accept_any_source(write.block.input[0]); }
void logic_wr_in2_parid(logic_write write) { write.accept_any_source(write.block.input[1]); }
void logic_wr_in3_parid(logic_write write) { write.accept_any_source(write.block.input[2]); }
void logic_wr_in4_parid(logic_write write) { write.accept_any_source(write.block.input[3]); }
void logic_wr_value(logic_write write) { write.accept_u4(0, 1); }

constexpr write_function logic_wr_mode = stored;

constexpr auto logic_parinfo =
    parinfo(drive_block::Type::logic,
            {logic_wr_mode, writer<logic_wr_in1_parid>, writer<logic_wr_in2_parid>, writer<logic_wr_value>,
             writer<logic_wr_in3_parid>, writer<logic_wr_in4_parid>});

} // namespace

constinit const fctblk_info logic_type =
    block_type<logic_block, logic_init_fct, logic_cycl_fct>(logic_parinfo);

} // namespace drive_emulation
