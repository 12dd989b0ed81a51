/// Rings of records of one size inside a larger record: the errors of an object, the urgent commands of the modules. The
/// caller holds the lock of the record that contains the ring.
#pragma once

#include "error_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// The bits of nc_fifo.flags. While any of them is set, the ring refuses a write.
namespace ring_flag
{
inline constexpr uint16_t full = 1;
inline constexpr uint16_t overflow = 2; ///< a record was lost
} // namespace ring_flag

/// Makes an empty ring; its records lie directly behind the head.
void nc_fifo_init(nc_fifo& ring, uint16_t record_size, uint16_t record_count);

/// Points `record` to the free record at the write offset. Returns true when there is none. The caller fills it and
/// then stores `next` as write offset.
Failed nc_fifo_get_p_wr_data(nc_fifo& ring, void*& record, uint16_t& next);

/// Points `record` to the oldest record. Returns true when the ring is empty. The caller copies it, stores `next` as
/// read offset and clears the flags.
Failed nc_fifo_get_p_rd_data(nc_fifo& ring, void*& record, uint16_t& next);

} // namespace nc_manager
