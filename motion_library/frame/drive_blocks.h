/// The function blocks that a library block runs inside the drive, described by a table: which kinds it needs, how many
/// of each, and how each is wired when it is created. They are booked once, created once for each start of the drive,
/// and found again in every call that needs their parameter numbers, so the block need not remember any.
///
///     constexpr Wire status_word[] = {{dfx::bit::parid_input1, Slot::automat_status},
///                                     {dfx::bit::parid_input2, dfx::cmp::result_value[1]}, // of the second CMP
///                                     {dfx::bit::mode, 4}};
///     constexpr DriveBlockRow table[] = {{DriveBlockKind::cmp, 2}, {DriveBlockKind::bit, 1, status_word}};
///
///     DriveBlocks blocks(axis, fb_id::MC_KQ_CamIn, table);
///     const Booking booking = blocks.book();               // while the list is under construction
///     if (!booking) ...                                    // `booking.error`, or 0: again in the next call
///     blocks.create_all(list);                             // only what the drive has not got yet
///     blocks.set(list, dfx::cmp::threshold[1], position);  // what depends on the block's inputs
///     list.send(..., with_drive_blocks);
///
/// When the list is done, `BlockCall::take_answer` and its like mark what it has created.
#pragma once

#include "frame/parameter_list.h"
#include "state/drive_block_pool.h"
#include "state/parid_table.h"

#include "pool_parameters.h"

#include <bit>
#include <cstdint>
#include <span>
#include <type_traits>

namespace motion_library
{

/// A parameter of one of the caller's drive blocks, whatever the type of its value.
struct BlockParameter
{
    template <class Value>
    constexpr BlockParameter(dfx::Parameter<Value> parameter) : base(parameter.base), nth(parameter.nth)
    {}

    uint16_t base;
    uint8_t nth;
};

/// Returns the number of a parameter for the pool index `index` + `parameter.nth`.
uint16_t pool_parameter(BlockParameter parameter, uint16_t index);

/// One setting that a drive block gets when it is created.
struct Wire
{
    /// Makes a setting that is a constant.
    template <class Value>
    constexpr Wire(dfx::Parameter<Value> to, std::type_identity_t<Value> value)
        : target(to), width(sizeof(Value)), bits(bits_of(value))
    {}
    /// Makes an input read another of the caller's drive blocks.
    constexpr Wire(dfx::Parameter<uint16_t> input, BlockParameter from)
        : target(input), source(Source::block), link(from)
    {}
    /// Makes an input read a parameter of the axis, be it real or virtual.
    constexpr Wire(dfx::Parameter<uint16_t> input, Slot from)
        : target(input), source(Source::axis), bits(static_cast<uint32_t>(from))
    {}

    enum class Source : uint8_t
    {
        constant,
        block,
        axis
    };

    BlockParameter target;
    Source source = Source::constant;
    uint8_t width = sizeof(uint16_t);
    uint32_t bits = 0; ///< the constant, or the slot
    BlockParameter link = target;

private:
    template <class Value>
    static constexpr uint32_t bits_of(Value value)
    {
        if constexpr (std::is_floating_point_v<Value>)
            return std::bit_cast<uint32_t>(value);
        else
            return static_cast<uint32_t>(value);
    }
};

/// The drive blocks of one kind. A table names each kind once.
struct DriveBlockRow
{
    DriveBlockKind kind;
    uint8_t count = 1;
    std::span<const Wire> wiring = {}; ///< the wires of all instances; each gets its own in this order
    uint8_t booked_as = 0;             ///< id of another library block whose instances are shared, 0 = none
};

/// Result of booking. It is true when all is booked.
struct Booking
{
    bool booked;
    uint16_t error; ///< 0 = the pool was locked: try again in the next call

    explicit operator bool() const { return booked; }
};

/// A table of drive blocks, laid over the pool of an axis for one call.
class DriveBlocks
{
public:
    /// Finds what is booked already. With `owner`, a member of the block's record, each instance of the library block
    /// has drive blocks of its own; without it, all instances on the axis share them.
    DriveBlocks(const DRX40AXIS_typ* axis, uint16_t fb_id, std::span<const DriveBlockRow> table,
                uint8_t* owner = nullptr);

    /// Makes `book` and `create_all` pass over this kind: the block's inputs don't need it this time.
    void leave_out(DriveBlockKind kind);
    /// Books what is missing, under the lock of the pool. What was booked before an error stays booked.
    Booking book();

    /// Returns whether the caller has this instance and the drive has made it. A restart of the drive ends both.
    bool created(DriveBlockKind kind, int nth = 0) const;
    /// Returns the lowest pool index of a booked kind.
    uint16_t index(DriveBlockKind kind) const;
    /// Returns the number of a parameter of a booked instance.
    uint16_t operator()(BlockParameter parameter) const;

    /// Adds the creation and the wiring of every instance that the drive has not made yet, in the order of the table.
    /// The drive runs its blocks in the order of their creation.
    void create_all(ParameterList& list) const;
    /// Adds the creation and the wiring of the one instance that `parameter` belongs to. Returns false when it exists
    /// already.
    bool create(ParameterList& list, BlockParameter parameter) const;

    /// Adds a value in the type of its parameter.
    template <class Value>
    void set(ParameterList& list, dfx::Parameter<Value> parameter, std::type_identity_t<Value> value) const
    {
        list.set((*this)(parameter), value);
    }

private:
    static constexpr uint8_t not_found = 0xFF;
    static constexpr uint8_t left_out = 0xFE;

    uint8_t& index_of(DriveBlockKind kind) { return index_[static_cast<int>(kind) - 1]; }
    uint8_t booking_id(const DriveBlockRow& row) const;
    void add(ParameterList& list, const Wire& wire) const;

    const DRX40AXIS_typ* axis_;
    uint16_t fb_id_;
    std::span<const DriveBlockRow> table_;
    uint8_t* owner_;
    uint8_t index_[drive_block_kinds];
};

/// Marks every drive block as made that the axis's last list has created. The list is done, and its lock is still held.
void note_created_blocks(const DRX40AXIS_typ* axis);

} // namespace motion_library
