// COUNT: counts the events that a comparison of two inputs gives.

#include "function_blocks/block_type.h"
#include "parameter_ids.h"

namespace drive_emulation
{

namespace
{

/// Bits of the mode.
namespace count_mode
{
// When the comparison of input 1 with input 2 is true; at least one and not all of them.
constexpr uint32_t less = 0x1;
constexpr uint32_t equal = 0x2;
constexpr uint32_t greater = 0x4;
constexpr uint32_t relations = less | equal | greater;
// Which of its changes count; with neither, every cycle counts in which it is true.
constexpr uint32_t to_true = 0x10;
constexpr uint32_t to_false = 0x20;
constexpr uint32_t down = 0x100;
constexpr uint32_t all = relations | to_true | to_false | down;
} // namespace count_mode

// The fields from mode to enable_par_id stand in the same order as the eleven entries of
// count_parinfo; a new parameter has to go into both at the same place.
struct count_block
{
    uint32_t mode;
    uint32_t input1_par_id;
    uint32_t input2_par_id;
    uint32_t set_trigger_par_id;
    uint32_t set_value;
    uint32_t highest;
    uint32_t compare_value;
    uint32_t counter;
    uint32_t comparator_status;
    uint32_t event_status;
    uint32_t enable_par_id;

    const int32_t* input1;
    const int32_t* input2;
    const int32_t* set_trigger;
    const int32_t* enable;
    bool was_enabled;
    bool was_true;
};
BLOCK_PARAMETER_AT(count_block, enable_par_id, count::parid_enable_input);
using count_write = block_write<count_block>;

void count_init_fct(pxc_axis& axis, count_block& block)
{
    // The cycle and comparison() read through these pointers without a null check, so they point
    // at a zero until a source is written.
    block.input1 = block.input2 = block.set_trigger = &zero_i4;
    block.highest = UINT32_MAX;
    block.enable_par_id = parid::function_block_constant_one;
    get_i4_ptr_rd(axis, block.enable, parid::function_block_constant_one);
}

// The words are compared as signed numbers, so -1 is less than 0. With less and equal set, inputs
// 5 and 5 give true, and 6 and 5 give false.
bool comparison(const count_block& block)
{
    if (*block.input1 == *block.input2)
        return (block.mode & count_mode::equal) != 0;
    return (block.mode & (*block.input1 < *block.input2 ? count_mode::less : count_mode::greater)) != 0;
}

// With to_true alone, the sequence false, true, true, false counts once; with both bits set it
// counts twice, and with neither it counts the two cycles that are true.
bool counts(uint32_t mode, bool was_true, bool is_true)
{
    if (!(mode & (count_mode::to_true | count_mode::to_false)))
        return is_true;
    return is_true != was_true && (mode & (is_true ? count_mode::to_true : count_mode::to_false)) != 0;
}

// The value highest belongs to the range: with highest 3 the counter runs 0, 1, 2, 3, 0 upwards
// and 0, 3, 2, 1, 0 downwards.
uint32_t next_count(const count_block& block)
{
    if (block.mode & count_mode::down)
        return block.counter == 0 ? block.highest : block.counter - 1;
    return block.counter == block.highest ? 0 : block.counter + 1;
}

void count_cycl_fct(count_block& block)
{
    if (block.mode == block_off)
        return;
    // A disabled block keeps its counter and both status values as they were.
    if (*block.enable == 0) {
        block.was_enabled = false;
        return;
    }
    if (!block.was_enabled) // what has changed meanwhile is no event
        block.was_true = comparison(block);
    block.was_enabled = true;
    // The trigger works by level and comes before the counting: while it is set the counter is
    // loaded in each enabled cycle, and an event in that cycle still counts. Set value 10 with an
    // upward event gives 11.
    if (*block.set_trigger != 0)
        block.counter = block.set_value;

    const bool is_true = comparison(block);
    block.event_status = counts(block.mode, block.was_true, is_true);
    block.was_true = is_true;
    if (block.event_status != 0)
        block.counter = next_count(block);
    // This comes after the counting, so the status belongs to the new counter value.
    block.comparator_status = block.counter == block.compare_value;
}

void count_wr_mode(count_write write)
{
    const uint32_t mode = write.u4();
    const uint32_t relations = mode & count_mode::relations;
    // A comparison with none of the relations is never true and one with all three always is, so
    // neither can run: 0x11 is taken, 0x10 and 0x17 are not.
    const bool runs = !(mode & ~count_mode::all) && relations != 0 && relations != count_mode::relations;
    if (write.accept_if(runs || mode == block_off) && runs) {
        // Starts from the present comparison, so that one which is already true is no change in
        // the first cycle.
        write.block.was_true = comparison(write.block);
        write.block.was_enabled = *write.block.enable != 0;
    }
}

void count_wr_ev1_parid(count_write write) { write.accept_integer_source(write.block.input1); }
void count_wr_ev2_parid(count_write write) { write.accept_integer_source(write.block.input2); }
void count_wr_set_trig_parid(count_write write) { write.accept_integer_source(write.block.set_trigger); }
void count_wr_enable_parid(count_write write) { write.accept_integer_source(write.block.enable); }

constexpr write_function count_wr_set_value = stored, count_wr_max_value = stored,
                         count_wr_cmp_value = stored, count_wr_value = stored;

constexpr auto count_parinfo =
    parinfo(drive_block::Type::count,
            {writer<count_wr_mode>, writer<count_wr_ev1_parid>, writer<count_wr_ev2_parid>,
             writer<count_wr_set_trig_parid>, count_wr_set_value, count_wr_max_value, count_wr_cmp_value,
             count_wr_value, read_only, read_only, writer<count_wr_enable_parid>});

} // namespace

constinit const fctblk_info count_type =
    block_type<count_block, count_init_fct, count_cycl_fct>(count_parinfo);

} // namespace drive_emulation
