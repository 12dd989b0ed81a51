/*
 * Finds, books and creates the drive blocks that a table asks for, and turns their parameters into
 * numbers of the pool. The constructor looks up existing bookings, `book` adds the missing ones,
 * and `create_all` then puts creation and wiring into a parameter list. The indexes last for one
 * call, while the created flags stay in the axis's pool. `note_created_blocks` sets these flags
 * from the finished list; until then `create` would add the same instance again.
 */
#include "frame/drive_blocks.h"

#include "state/library_records.h"

#include "block_parameter.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>

namespace motion_library
{

namespace
{

struct KnownKind
{
    DriveBlockKind kind;
    BlockParameter creator; ///< the parameter whose number creates an instance
};

// Every kind that a table names has to stand here, because `create_all` uses the search result
// without testing it.
constexpr KnownKind known_kinds[] = {
    {DriveBlockKind::arith, dfx::arith::mode},
    {DriveBlockKind::camcon, dfx::camcon::mode},
    {DriveBlockKind::cmp, dfx::cmp::mode},
    {DriveBlockKind::curve, dfx::curve::mode},
    {DriveBlockKind::delay, dfx::delay::parid_input},
    {DriveBlockKind::evwr, dfx::evwr::mode},
    {DriveBlockKind::latch, dfx::latch::mode},
    {DriveBlockKind::logic, dfx::logic::mode},
    {DriveBlockKind::mpgen, dfx::mpgen::mode},
    {DriveBlockKind::mux, dfx::mux::mode},
    {DriveBlockKind::pid, dfx::pid::parid_enable_input},
    {DriveBlockKind::var, dfx::var::variable0_i4},
    {DriveBlockKind::bit, dfx::bit::mode},
    {DriveBlockKind::count, dfx::count::mode},
};

constexpr DriveBlockKind no_kind{0};

/// Returns the kind that a parameter of the drive's lower instances belongs to.
DriveBlockKind kind_of(int base)
{
    for (const KnownKind& known : known_kinds) {
        if (known.creator.base / drive_block::parameters_per_type == base / drive_block::parameters_per_type)
            return known.kind;
    }
    return no_kind;
}

DfxResource& resource(const DRX40AXIS_typ* axis, DriveBlockKind kind)
{
    return object_of(axis).mcMod->dfx[static_cast<int>(kind) - 1];
}

} // namespace

uint16_t pool_parameter(BlockParameter parameter, uint16_t index)
{
    // With index 3 and nth 1 the number is that of pool instance 4.
    return static_cast<uint16_t>(parameter.base + drive_block::library_offset + index + parameter.nth);
}

DriveBlocks::DriveBlocks(const DRX40AXIS_typ* axis, uint16_t fb_id, std::span<const DriveBlockRow> table,
                         uint8_t* owner)
    : axis_(axis), fb_id_(fb_id), table_(table), owner_(owner)
{
    // Bookings only grow, so looking needs no lock: a half-made one is not found.
    std::ranges::fill(index_, not_found);
    for (const DriveBlockRow& row : table) {
        uint16_t index = 0;
        if (DfxFind(owner, axis, booking_id(row), static_cast<uint16_t>(row.kind), row.count, index) == 0)
            index_of(row.kind) = static_cast<uint8_t>(index);
    }
}

uint8_t DriveBlocks::booking_id(const DriveBlockRow& row) const
{
    return row.booked_as != 0 ? row.booked_as : static_cast<uint8_t>(fb_id_);
}

void DriveBlocks::leave_out(DriveBlockKind kind) { index_of(kind) = left_out; }

Booking DriveBlocks::book()
{
    if (!lockMcModDfx(axis_))
        return {.booked = false, .error = 0};
    uint16_t error = 0;
    for (const DriveBlockRow& row : table_) {
        // Passes over the kinds that the constructor found and also those left out, whose mark
        // differs from `not_found`.
        if (index_of(row.kind) != not_found)
            continue;
        uint16_t index = 0;
        error =
            DfxFindAlloc(owner_, axis_, booking_id(row), static_cast<uint16_t>(row.kind), row.count, index);
        // Leaving only the loop makes sure that the lock is given back below.
        if (error != 0)
            break;
        index_of(row.kind) = static_cast<uint8_t>(index);
    }
    unlockMcModDfx(axis_);
    return {.booked = error == 0, .error = error};
}

uint16_t DriveBlocks::index(DriveBlockKind kind) const
{
    return kind == no_kind ? not_found : index_[static_cast<int>(kind) - 1];
}

bool DriveBlocks::created(DriveBlockKind kind, int nth) const
{
    const int instance = index(kind) + nth;
    // The sum is an int, so `not_found` plus 1 gives 256 and does not wrap round to instance 0.
    // The range test has to come first: it also stops `no_kind`, for which `resource` would index
    // -1.
    return instance < pool_instances && resource(axis_, kind).created[instance] != 0;
}

uint16_t DriveBlocks::operator()(BlockParameter parameter) const
{
    // No drive takes parameter 0: an instance that is not booked never becomes somebody else's.
    const uint16_t first = index(kind_of(parameter.base));
    return first + parameter.nth < pool_instances ? pool_parameter(parameter, first) : 0;
}

void DriveBlocks::create_all(ParameterList& list) const
{
    for (const DriveBlockRow& row : table_) {
        if (index(row.kind) == left_out)
            continue;
        BlockParameter creator = std::ranges::find(known_kinds, row.kind, &KnownKind::kind)->creator;
        for (creator.nth = 0; creator.nth < row.count; ++creator.nth)
            create(list, creator);
    }
}

bool DriveBlocks::create(ParameterList& list, BlockParameter parameter) const
{
    const DriveBlockKind kind = kind_of(parameter.base);
    if (created(kind, parameter.nth))
        return false;
    // The creation goes ahead of the wires, as their targets belong to an instance that has to
    // exist first.
    list.set(parid::function_block_create, (*this)(parameter));
    for (const DriveBlockRow& row : table_) {
        for (const Wire& wire : row.wiring) {
            // A row holds the wires of all its instances, so for nth 1 only those aimed at nth 1
            // are added.
            if (row.kind == kind && wire.target.nth == parameter.nth)
                add(list, wire);
        }
    }
    return true;
}

void DriveBlocks::add(ParameterList& list, const Wire& wire) const
{
    uint32_t bits = wire.bits;
    // A link to a block that is not booked becomes 0, so `book` has to come before.
    if (wire.source == Wire::Source::block)
        bits = (*this)(wire.link);
    else if (wire.source == Wire::Source::axis)
        bits = par_id(object_of(axis_), static_cast<Slot>(wire.bits));

    const uint16_t target = (*this)(wire.target);
    // A float arrives as its bit pattern: 1.0 is 0x3F800000 and takes the four-byte way.
    switch (wire.width) {
    case sizeof(uint8_t): list.set(target, static_cast<uint8_t>(bits)); break;
    case sizeof(uint16_t): list.set(target, static_cast<uint16_t>(bits)); break;
    default: list.set(target, bits); break;
    }
}

void note_created_blocks(const DRX40AXIS_typ* axis)
{
    for (const par_entry_shadow& entry : own_entries(object_of(axis))) {
        if (entry.par_id != parid::function_block_create)
            continue;
        uint16_t creator = 0;
        std::memcpy(&creator, entry.value, sizeof(creator));
        // Without the library offset, base plus index is left, and the division in `kind_of` drops
        // the index.
        const DriveBlockKind kind = kind_of(creator - drive_block::library_offset);
        // The remainder is the pool index only as long as base plus library offset is a multiple
        // of `pool_instances`.
        if (kind != no_kind)
            resource(axis, kind).created[creator % pool_instances] = 1;
    }
}

} // namespace motion_library
