// Blocks that keep values for later: FIFO from one event to another, DELAY for a number of cycles.

#include "function_blocks/block_type.h"
#include "state/module_heap.h"

namespace drive_emulation
{

namespace
{

// --- FIFO ---

/// Modes 0 and 1 leave the buffer alone.
namespace fifo_mode
{
constexpr uint32_t keeps_oldest = 2; ///< a full buffer takes no more values
constexpr uint32_t keeps_newest = 3;
} // namespace fifo_mode

constexpr uint32_t longest_fifo = 256;

/// An input whose event is a change away from 0.
struct fifo_event
{
    const int32_t* source;
    int32_t last;

    // Has to run once in each cycle, because it also remembers the value for the next comparison.
    // From 0 to 3 is an event, from 3 to 5 is not.
    bool occurs()
    {
        const int32_t before = last;
        last = *source;
        return before == 0 && last != 0;
    }
};

struct fifo_block
{
    uint32_t mode;
    uint32_t length;
    uint32_t distance; ///< places from the first output to the second
    uint32_t input_par_id;
    uint32_t input_event_par_id;
    uint32_t output_event_par_id;
    uint32_t count;
    axis_position output1;
    axis_position output2;

    position_source input;
    fifo_event input_event;
    fifo_event output_event;
    axis_position* buffer; ///< null until the length is written
    uint32_t allocated;
    uint32_t oldest; ///< place in the buffer

    // Turns the distance from the oldest entry into a place in the ring: with length 4 and oldest
    // 3, the entry 2 behind it is at 5 % 4 = 1. Needs a buffer and a length above 0.
    axis_position& entry(uint32_t behind_oldest) { return buffer[(oldest + behind_oldest) % length]; }
};
BLOCK_PARAMETER_AT(fifo_block, output2, fifo::output_value2_i4);
using fifo_write = block_write<fifo_block>;

void fifo_init_fct(fifo_block& block)
{
    block.input = no_position;
    block.input_event.source = block.output_event.source = &zero_i4;
}

void release_fifo(fifo_block& block) { drx_free(block.buffer); }

/// An output without an entry keeps its last value.
void show_entries(fifo_block& block)
{
    if (block.count > 0)
        block.output1 = block.entry(0);
    if (block.count > block.distance)
        block.output2 = block.entry(block.distance);
}

// Callers make sure that count is above 0; it is unsigned and would wrap.
void drop_oldest(fifo_block& block)
{
    block.oldest = (block.oldest + 1) % block.length;
    block.count--;
    show_entries(block);
}

void append(fifo_block& block)
{
    const axis_position value = block.input.value();
    if (block.count == block.length) {
        if (block.mode == fifo_mode::keeps_oldest)
            return;
        drop_oldest(block);
    }
    // entry(count) is the first free place. In a full ring it would be the oldest entry, which is
    // why that one is dropped first.
    block.entry(block.count++) = value;
    show_entries(block);
}

void fifo_cycl_fct(fifo_block& block)
{
    if (block.mode < fifo_mode::keeps_oldest)
        return;
    // The input goes first, so a value that enters an empty buffer together with an output event
    // is shown and dropped in the same cycle.
    if (block.input_event.occurs())
        append(block);
    // occurs() stands before the test of count so that it also runs for an empty buffer. Otherwise
    // an old change would count as an event once an entry is there.
    if (block.output_event.occurs() && block.count > 0)
        drop_oldest(block);
}

void fifo_wr_mode(fifo_write write)
{
    fifo_block& block = write.block;
    const uint32_t mode = write.u4();
    if ((mode == fifo_mode::keeps_oldest || mode == fifo_mode::keeps_newest) && block.buffer == nullptr) {
        refuse(error::needed_parameter_invalid,
               block_parameter(drive_block::Type::fifo, drive_block::fifo::max_length, 0));
        return;
    }
    // Worked out before accept_if, which overwrites block.mode. Only a start from off empties the
    // ring; a change between the other modes keeps the entries.
    const bool starts = block.mode == block_off && mode != block_off;
    if (!write.accept_if(mode <= fifo_mode::keeps_newest) || !starts)
        return;
    block.count = block.oldest = 0;
    // A source that is already away from 0 at the start does not count as an event.
    block.input_event.last = *block.input_event.source;
    block.output_event.last = *block.output_event.source;
}

void fifo_wr_max_length(fifo_write write)
{
    fifo_block& block = write.block;
    // The first length fixes the size of the buffer, and later ones may not exceed it: after 20, a
    // write of 8 and then of 20 is accepted, but 21 is refused.
    if (!write.block_is_off() ||
        check_range_ui4(write.u4(), 1, block.buffer != nullptr ? block.allocated : longest_fifo))
        return;
    if (block.buffer == nullptr) {
        block.buffer = static_cast<axis_position*>(safe_calloc(write.u4(), sizeof(axis_position)));
        if (block.buffer == nullptr) {
            refuse(error::out_of_drive_memory);
            return;
        }
        block.allocated = write.u4();
    }
    block.length = write.u4();
    // The distance has to stay below the length: 7 becomes 4 when the new length is 5.
    block.distance = std::min(block.distance, block.length - 1);
}

void fifo_wr_value2_distance(fifo_write write)
{
    // The max keeps the subtraction from wrapping while the length is 0; then only a distance of 0
    // is accepted.
    if (write.accept_u4(0, std::max(write.block.length, 1U) - 1))
        show_entries(write.block);
}

void fifo_wr_in_parid(fifo_write write) { write.accept_pair_source(write.block.input); }
void fifo_wr_in_ev_parid(fifo_write write) { write.accept_any_source(write.block.input_event.source); }
void fifo_wr_out_ev_parid(fifo_write write) { write.accept_any_source(write.block.output_event.source); }

/// Writes one part of the entry that stands `place` behind the oldest, and of the outputs that show it.
template <class T>
void write_entry(fifo_block& block, uint32_t place, T axis_position::*part, T value)
{
    // This does not raise count: a value written to an empty ring shows at the output but is no
    // entry.
    if (block.buffer != nullptr)
        block.entry(place).*part = value;
    if (place == 0)
        block.output1.*part = value;
    if (place == block.distance)
        block.output2.*part = value;
}

void fifo_wr_value_i4(fifo_write write) { write_entry(write.block, 0, &axis_position::units, write.i4()); }
void fifo_wr_value_r4(fifo_write write) { write_entry(write.block, 0, &axis_position::fraction, write.r4()); }
void fifo_wr_value2_i4(fifo_write write)
{
    write_entry(write.block, write.block.distance, &axis_position::units, write.i4());
}
void fifo_wr_value2_r4(fifo_write write)
{
    write_entry(write.block, write.block.distance, &axis_position::fraction, write.r4());
}

constexpr auto fifo_parinfo =
    parinfo(drive_block::Type::fifo,
            {writer<fifo_wr_mode>, writer<fifo_wr_max_length>, writer<fifo_wr_value2_distance>,
             writer<fifo_wr_in_parid>, writer<fifo_wr_in_ev_parid>, writer<fifo_wr_out_ev_parid>, read_only,
             writer<fifo_wr_value_i4>, writer<fifo_wr_value_r4>, writer<fifo_wr_value2_i4>,
             writer<fifo_wr_value2_r4>});

// --- DELAY ---

constexpr uint32_t longest_delay = 150; ///< cycles
// One place more than the longest delay, since the newest value and the one 150 cycles before it
// must both be there.
constexpr uint32_t ring_size = longest_delay + 1;

struct delay_block
{
    uint32_t input_par_id;
    float time; ///< s, whole cycles
    block_result result;

    position_source input;
    uint32_t cycles;
    uint32_t newest; ///< place in the ring
    axis_position ring[ring_size];
};
BLOCK_PARAMETER_AT(delay_block, result, delay::result_value_i4);
using delay_write = block_write<delay_block>;

void delay_init_fct(delay_block& block) { block.input = no_position; }

void delay_cycl_fct(delay_block& block)
{
    // The new value goes in before the delayed one is read, so a delay of 0 shows the input of
    // this cycle.
    block.newest = (block.newest + 1) % ring_size;
    block.ring[block.newest] = block.input.value();
    // Adding ring_size first keeps the unsigned difference from wrapping: newest 2 and 5 cycles
    // give (2 + 151 - 5) % 151 = 148.
    block.result.show(block.ring[(block.newest + ring_size - block.cycles) % ring_size]);
}

void delay_wr_in_parid(delay_write write) { write.accept_pair_source(write.block.input); }

void delay_wr_time(delay_write write)
{
    if (check_range_fl(write.r4(), 0, longest_delay * pxc.tc_cycle_time))
        return;
    // Adding 0.5 before truncating rounds to the nearest cycle, so 2.6 cycles become 3. The limit
    // below keeps the delay within the ring.
    const auto nearest = static_cast<uint32_t>(truncate(0.5F + write.r4() / pxc.tc_cycle_time));
    write.block.cycles = std::min(nearest, longest_delay);
    // The rounded time is stored in place of the written one, so the parameter shows the delay in
    // effect.
    write.block.time = static_cast<float>(write.block.cycles) * pxc.tc_cycle_time;
}

constexpr auto delay_parinfo =
    parinfo(drive_block::Type::delay,
            {writer<delay_wr_in_parid>, writer<delay_wr_time>, read_only, read_only, read_only});

} // namespace

constinit const fctblk_info fifo_type =
    block_type<fifo_block, fifo_init_fct, fifo_cycl_fct, release_fifo>(fifo_parinfo);
constinit const fctblk_info delay_type =
    block_type<delay_block, delay_init_fct, delay_cycl_fct>(delay_parinfo);

} // namespace drive_emulation
