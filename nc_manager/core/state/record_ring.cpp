/*
 * Keeps the read and write positions of a ring as byte offsets from its head, wrapping from the
 * end offset to the first record. The access functions hand out a record and the offset behind it,
 * and the access is complete when the caller has stored that offset.
 */
#include "core/state/record_ring.h"

namespace nc_manager
{
namespace
{

uint16_t following(const nc_fifo& ring, uint16_t offset)
{
    const uint16_t next = static_cast<uint16_t>(offset + ring.record_size);
    return next == ring.end_offset ? static_cast<uint16_t>(sizeof(nc_fifo)) : next;
}

void* record_at(nc_fifo& ring, uint16_t offset) { return reinterpret_cast<uint8_t*>(&ring) + offset; }

} // namespace

void nc_fifo_init(nc_fifo& ring, uint16_t record_size, uint16_t record_count)
{
    constexpr uint16_t first = sizeof(nc_fifo);
    ring = {.write_offset = first,
            .read_offset = first,
            .end_offset = static_cast<uint16_t>(first + record_size * record_count),
            .record_size = record_size};
}

Failed nc_fifo_get_p_wr_data(nc_fifo& ring, void*& record, uint16_t& next)
{
    if (ring.flags != 0)
        return true;
    record = record_at(ring, ring.write_offset);
    next = following(ring, ring.write_offset);
    // This write takes the last free record. Once the caller stores the offset, both offsets are
    // equal, and only the flag tells a full ring from an empty one.
    if (next == ring.read_offset)
        ring.flags |= ring_flag::full;
    return false;
}

Failed nc_fifo_get_p_rd_data(nc_fifo& ring, void*& record, uint16_t& next)
{
    if (ring.read_offset == ring.write_offset && (ring.flags & ring_flag::full) == 0)
        return true;
    record = record_at(ring, ring.read_offset);
    next = following(ring, ring.read_offset);
    return false;
}

} // namespace nc_manager
