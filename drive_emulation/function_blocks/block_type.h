#pragma once
// What the types of function blocks are made of. A type is a record that begins with its parameters, one word each
// in the order of their indices, a table with the writer of each parameter, and a function for the cycle.
// Access and types of the parameters come from data/drive_block_parameters.tsv.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "block_parameter.h"
#include "emulated_parameters.h"
#include "error_numbers.h"
#include "parameters/function_blocks.h"
#include "parameters/parameter_sources.h"
#include "profile/profile_generator.h"
#include "state/emulation.h"

namespace drive_emulation
{

/// Mode 0 of every type: the block does nothing.
inline constexpr uint32_t block_off = 0;

/// The upper limit of positions that are written as f32: 2 to the power 31.
inline constexpr float farthest_position = 2147483648.0F;

/// Returns the way between two positions, whose whole units are compared modulo 2^32.
inline double way_between(const axis_position& from, const axis_position& to)
{
    return (to.units - from.units) + (static_cast<double>(to.fraction) - static_cast<double>(from.fraction));
}

/// Returns 0 for a value that is no finite f32, which would stay in the state of a block for ever.
inline double finite_or_zero(double value) { return std::isfinite(static_cast<float>(value)) ? value : 0; }

/// Returns the number of cycles that is nearest to a time in microseconds.
inline uint32_t cycles_in(uint32_t time_us)
{
    return (time_us + pxc.tc_cycle_time_us / 2) / pxc.tc_cycle_time_us;
}

/// Counts a parameter of type u8 up.
inline void count_up(uint32_t& byte_counter) { byte_counter = (byte_counter + 1) & 0xFF; }

/// Three parameters that show one result: "I4", "I4 fractional part" and "R4".
struct block_result
{
    axis_position pair;
    float r4;

    void show(const axis_position& value)
    {
        pair = value;
        r4 = static_cast<float>(value.units) + value.fraction;
    }
};

/// A write to a parameter of a block. The functions `accept...` store the value and return true, or write the error
/// response and return false.
class parameter_write
{
public:
    parameter_write(pxc_axis& axis, const parid_frame& frame) : axis(axis), frame_(frame) {}

    uint32_t u4() const { return frame_.u4(); }
    int32_t i4() const { return frame_.i4(); }
    float r4() const { return frame_.r4(); }
    uint16_t source() const { return static_cast<uint16_t>(frame_.u4()); }
    uint16_t index() const { return frame_.parameter_index; }

    void store() const;
    bool accept_u4(uint32_t min, uint32_t max) const;
    bool accept_i4(int32_t min, int32_t max) const;
    bool accept_r4(float min, float max) const;
    bool accept_finite() const;
    /// Refuses with "outside the valid range" unless the value is `allowed`.
    bool accept_if(bool allowed) const;
    bool accept_one_of(std::initializer_list<uint32_t> values) const;

    /// The value is the number of a source, and `input` is pointed at its variable.
    bool accept_pair_source(position_source& input) const;
    bool accept_integer_source(const int32_t*& input) const;
    bool accept_r4_source(const float*& input) const;
    bool accept_any_source(const int32_t*& input, uint32_t* flags = nullptr) const;

    pxc_axis& axis;

private:
    bool store_unless(Failed refused) const;
    const parid_frame& frame_;
};

template <class Block>
struct block_write : parameter_write
{
    block_write(pxc_axis& axis, const parid_frame& frame)
        : parameter_write(axis, frame), block(*static_cast<Block*>(frame.instance))
    {}

    /// Returns true while the block is off, and refuses the write otherwise.
    bool block_is_off() const { return block.mode == block_off || !refuse(error::function_block_is_active); }
    /// Returns the same for a write of the mode, where 0 is always allowed.
    bool starts_or_stops() const { return u4() == block_off || block_is_off(); }

    Block& block;
};

/// Makes a write function of a function that takes a block_write. Cyclic data may still hold the address of a
/// block that has ended; their writes are dropped.
template <auto Function>
void writer(pxc_axis& axis, const parid_frame* frame)
{
    if (function_block::of(frame->instance).exists)
        Function({axis, *frame});
}

/// The writer of parameters that take every value and that only the cycle looks at.
inline void store_value(parameter_write write) { write.store(); }
inline constexpr write_function stored = writer<store_value>;
inline constexpr write_function read_only = nullptr;

/// Returns the rows of the parameters of a type from their writers, which stand in the order of the indices.
template <size_t Count>
consteval std::array<fctblk_parinfo, Count> parinfo(drive_block::Type type,
                                                    const write_function (&writers)[Count])
{
    std::array<fctblk_parinfo, Count> rows{};
    size_t found = 0;
    for (const emulated_drive::block_row& row : emulated_drive::block_rows) {
        if (row.type != static_cast<uint8_t>(type))
            continue;
        rows.at(row.parameter) = {writers[row.parameter], row.flags};
        found++;
    }
    if (found != Count)
        throw "the writers do not match the table";
    return rows;
}

/// Makes a cyclic_function of a function that takes the record of a block, with or without the axis before it.
template <class Block, auto Function>
void on_block(pxc_axis& axis, void* instance)
{
    if constexpr (std::is_invocable_v<decltype(Function), Block&>)
        Function(*static_cast<Block*>(instance));
    else
        Function(axis, *static_cast<Block*>(instance));
}

template <class Block, auto Function>
consteval cyclic_function on_block_if_given()
{
    if constexpr (std::is_null_pointer_v<decltype(Function)>)
        return nullptr;
    else
        return on_block<Block, Function>;
}

/// Returns the description of a type for the frame.
template <class Block, auto Init, auto Cycle, auto Release = nullptr, size_t Count>
consteval fctblk_info block_type(const std::array<fctblk_parinfo, Count>& parameters)
{
    static_assert(std::is_standard_layout_v<Block> && sizeof(Block) >= 4 * Count);
    return {parameters.data(),
            Count,
            sizeof(Block),
            on_block_if_given<Block, Init>(),
            on_block_if_given<Block, Cycle>(),
            on_block_if_given<Block, Release>()};
}

/// Proves that a member of a block's record stands where the parameter with that index is read.
#define BLOCK_PARAMETER_AT(Block, member, index)                                                             \
    static_assert(offsetof(Block, member) == 4 * drive_block::index)

extern const fctblk_info logic_type, arith_type, var_type, evwr_type, mpgen_type, cmp_type, delay_type,
    pid_type, curve_type, ipl_type, varith_type, latch_type, eprom_type, camcon_type, mux_type, fifo_type,
    minmax_type, bit_type, count_type, filter_type;

} // namespace drive_emulation
