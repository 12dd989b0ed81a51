/// The records of `position_records.h` lie in the permanent memory of the user program, in two copies with a checksum
/// each: whatever the power failure interrupts, one of them is whole.
#pragma once

#include "frame/block_events.h"

#include <atomic>

namespace motion_library
{

template <class Copy>
bool is_whole(const Copy& copy)
{
    return CalculateChecksum(&copy.data, sizeof(copy.data)) == copy.checksum;
}

/// Returns whether one of the copies is whole.
template <class Record>
bool holds_position(const Record& record)
{
    return is_whole(record.copy[0]) || is_whole(record.copy[1]);
}

/// Returns whether one of the copies is whole, and mends the other one.
template <class Record>
bool validate(Record& record)
{
    if (is_whole(record.copy[0]))
        record.copy[1] = record.copy[0];
    else if (is_whole(record.copy[1]))
        record.copy[0] = record.copy[1];
    else
        return false;
    return true;
}

template <class Record>
void write_record(Record& record, const typename Record::Data& data)
{
    record.copy[0].data = data;
    std::atomic_signal_fence(std::memory_order_seq_cst); // one step after the other, as the power may fail
    record.copy[0].checksum = CalculateChecksum(&data, sizeof(data));
    std::atomic_signal_fence(std::memory_order_seq_cst);
    record.copy[1] = record.copy[0];
}

} // namespace motion_library
