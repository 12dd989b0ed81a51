/*
 * Keeps the books of an axis's cyclic data: which parameter has which slot, where its value lies,
 * and how full the records are. Used slots stand without gaps at the front of each record and of
 * the write slots; new ones go behind them and only the last can be freed, so no value already
 * laid down has to move. A slot begins unconfirmed, and confirming it protects it from
 * `CyclicReadDealloc` and `CyclicWriteDealloc`. The packing can interrupt at any moment, so a slot
 * is filled before it is made visible, and hidden before it is cleared. A set-up calls
 * `begin_booking` first, which takes the lock and sorts out what earlier set-ups have left open.
 */
#include "frame/cyclic_data/slots.h"

#include "frame/cyclic_data/values.h"
#include "state/library_records.h"

#include "cyclic_data.h"
#include "error_numbers.h"

#include <algorithm>
#include <atomic>
#include <ranges>
#include <span>

namespace motion_library
{

namespace
{

/// The cyclic data of an axis's channel, with the size that its interface gives them.
struct Channel
{
    // Holds only references, so making one is cheap, and changes through it reach the axis's data
    // directly.
    explicit Channel(const DRX40AXIS_typ* axis)
        : data(object_of(axis).mcMod->cyclic), layout(*object_of(axis).mcNode->layout)
    {}

    std::span<CyclicReadSlot> slots(int record) const
    {
        // The slots of all records stand in one array: with 8 entries per record, those of record
        // 2 begin at index 16.
        return {&data.readSlot[record * layout.recordEntries], layout.recordEntries};
    }
    /// Returns the slots of a record before the first free one.
    std::span<CyclicReadSlot> used_slots(int record) const
    {
        return slots(record).first(data.record[record].entries());
    }
    std::span<CyclicWriteSlot> write_slots() const { return {data.writeSlot, layout.writeSlots}; }

    // Searches only the counted slots, so one that is still being filled is not found.
    CyclicReadSlot* find(int record, uint16_t par_id) const
    {
        const std::span<CyclicReadSlot> used = used_slots(record);
        const auto slot = std::ranges::find(used, par_id, &CyclicReadSlot::parId);
        return slot != used.end() ? &*slot : nullptr;
    }
    /// Returns the write slot of a parameter, else the first free one, else 0.
    CyclicWriteSlot* find_write(uint16_t par_id) const
    {
        // May stop at the first free slot because no used one stands behind it. Callers compare
        // `parId` to tell the two cases apart.
        for (CyclicWriteSlot& slot : write_slots()) {
            if (slot.parId == par_id || slot.parId == 0)
                return &slot;
        }
        return nullptr;
    }

    CyclicDataArea& data;
    const McCycLayout& layout;
};

// These are the sizes that `copy_value` moves at once.
bool size_allowed(uint8_t size) { return size == 1 || size == 2 || size == 4; }

uint8_t& count_of_size(RecordUse& record, uint8_t size)
{
    // Counts everything but 1 and 2 as four bytes, so the size must have passed `size_allowed`
    // before.
    return size == 1 ? record.oneByte : size == 2 ? record.twoByte : record.fourByte;
}

/// Returns the first gap in a record's part of the value area, at a multiple of the size. Entries stand where they were
/// laid down.
int free_place(std::span<const CyclicReadSlot> used, int area, uint8_t size)
{
    // Tests whether two ranges overlap. With one byte at 0 and two bytes at 2, a one-byte value
    // gets place 1, and a four-byte value fails at 0 and gets 4. The end of the area is checked by
    // the caller.
    for (int place = 0;; place += size) {
        const bool taken = std::ranges::any_of(used, [&](const CyclicReadSlot& slot) {
            return slot.valueOffset - area < place + size && place < slot.valueOffset - area + slot.size;
        });
        if (!taken)
            return place;
    }
}

/// Places a value in a record. Returns false when the record has no room.
bool place_in_record(const Channel& channel, int index, uint16_t par_id, uint8_t size, void* destination)
{
    RecordUse& record = channel.data.record[index];
    const McCycLayout& layout = channel.layout;
    // Four-byte values have no limit of their own here; the total of entries and the bytes of the
    // record bound them.
    if ((size == 1 && record.oneByte >= layout.oneByteEntries) ||
        (size == 2 && record.twoByte >= layout.twoByteEntries) || record.entries() >= layout.recordEntries ||
        record.bytes + size > channel.data.fromDriveBytes)
        return false;

    // A value has two positions: packed in the record, and aligned in the value area. One byte
    // followed by four gives record offsets 0 and 1, but places 0 and 4.
    const int area = index * layout.recordStride;
    const int place = free_place(channel.used_slots(index), area, size);
    // Alignment can use up the area although the packed bytes still fit: the two values above take
    // 5 bytes in the record and reach up to 8 in the area.
    if (place + size > layout.recordStride)
        return false;

    channel.slots(index)[record.entries()] = {.parId = par_id,
                                              .recordOffset = record.bytes,
                                              .valueOffset = static_cast<uint16_t>(area + place),
                                              .size = size,
                                              .destination = destination};
    // The packing may run at any moment: it sees the slot only when it is complete.
    std::atomic_signal_fence(std::memory_order_seq_cst);
    // The count makes the slot visible, so it grows after the slot is written.
    ++count_of_size(record, size);
    record.bytes += size;
    return true;
}

uint16_t allocate_in_every_record(const Channel& channel, uint16_t par_id, uint8_t size, void* destination)
{
    CyclicDataArea& data = channel.data;
    for (int record = 0; record < channel.layout.records; ++record) {
        if (!place_in_record(channel, record, par_id, size, destination)) {
            // When record 2 is full, records 0 and 1 already hold the value. Counting it here
            // balances the decrement in `CyclicReadDealloc`. Nothing is placed when record 0
            // fails, so nothing is counted.
            if (record != 0)
                ++data.readAllocations; // the caller takes back what is placed
            return error::cyclic_read_full;
        }
        // Rises from 0 to 1 at most, however many records get the value. The slot that raised it
        // is marked, and its removal lowers the number again.
        if (data.recordsInUse == 0) {
            data.recordsInUse = 1;
            channel.find(record, par_id)->countsRecord = 1;
        }
    }
    ++data.readAllocations;
    return 0;
}

/// Returns false when the record has no room.
bool allocate_in_record(const Channel& channel, int record, uint16_t par_id, uint8_t size, void* destination,
                        ReadPlace& place)
{
    CyclicDataArea& data = channel.data;
    if (!place_in_record(channel, record, par_id, size, destination))
        return false;
    CyclicReadSlot& slot = channel.used_slots(record).back();
    // With 1 record in use, a value placed in record 1 raises the number to 2, and removing the
    // marked slot brings it back to 1.
    if (record >= data.recordsInUse) {
        data.recordsInUse = static_cast<uint8_t>(record + 1);
        slot.countsRecord = 1;
    }
    // The count already includes the new slot, hence the minus 1. `valid` stays 0, which tells the
    // caller that the drive has to be informed.
    place = {.valueOffset = slot.valueOffset,
             .record = static_cast<uint8_t>(record),
             .entry = static_cast<uint8_t>(data.record[record].entries() - 1)};
    ++data.readAllocations;
    return true;
}

uint16_t allocate_in_one_record(const Channel& channel, uint16_t par_id, uint8_t size, void* destination,
                                ReadPlace& place)
{
    // Takes the first record with room, so the records fill from the front. The searches that stop
    // at an empty record depend on it.
    for (int record = 0; record < channel.layout.records; ++record) {
        if (allocate_in_record(channel, record, par_id, size, destination, place))
            return 0;
    }
    return error::cyclic_read_full;
}

// The record must not be empty. `readAllocations` is left to the callers, as one parameter may
// have a slot in every record.
void remove_last_slot(const Channel& channel, int index)
{
    // Must be fetched before the count falls; afterwards `back()` would be the slot in front of
    // it.
    CyclicReadSlot& slot = channel.used_slots(index).back();
    RecordUse& record = channel.data.record[index];
    --count_of_size(record, slot.size);
    record.bytes -= slot.size;
    if (slot.countsRecord != 0 && channel.data.recordsInUse != 0)
        --channel.data.recordsInUse;
    std::atomic_signal_fence(std::memory_order_seq_cst);
    slot = {};
}

void drop_unconfirmed_reads(const Channel& channel)
{
    // Goes from the last record to the first, so that a parameter in every record is counted down
    // once: with 3 records, the removals from 2 and 1 still find it in the record before, and only
    // the one from 0 lowers the number.
    for (int record = channel.layout.records - 1; record >= 0; --record) {
        while (!channel.used_slots(record).empty() && channel.used_slots(record).back().valid == 0) {
            // Copied because the removal clears the slot.
            const uint16_t par_id = channel.used_slots(record).back().parId;
            remove_last_slot(channel, record);
            if (record == 0 || channel.find(record - 1, par_id) == nullptr) // one in every record counts once
                --channel.data.readAllocations;
        }
    }
}

} // namespace

bool begin_booking(const DRX40AXIS_typ* axis, uint8_t& key)
{
    // Once the lock is held, no other set-up is under way, so slots still unconfirmed come from
    // set-ups that did not finish. On success the caller has to release the lock.
    if (!lockCyclData(axis, key))
        return false;
    drop_unconfirmed_reads(Channel(axis));
    // Open write slots are kept, unlike reads, since the drive may already have them. The last
    // value is put into the slot before the variable is let go.
    for_each_open_write(axis, [&](CyclicWriteSlot& slot) {
        if (slot.source != nullptr) // the variable may have ended with its block
            put_value(axis, slot, slot.source, false);
        slot.source = nullptr;
    });
    return true;
}

uint16_t CyclicReadAlloc(const DRX40AXIS_typ* axis, uint16_t par_id, uint8_t size, void* destination,
                         ReadPlace& place, uint16_t mode)
{
    place.valueOffset = 0;
    place.valid = 0;
    if (!size_allowed(size))
        return error::parid_size_not_supported;
    const Channel channel(axis);
    const int records = channel.layout.records;
    const bool every_record = mode == cyclic_read_mode::every_cycle;

    CyclicReadSlot* slots[most_records];
    int found = 0;
    // Reading in turn may stop at the first empty record. Reading in every cycle looks at all of
    // them, to learn whether the parameter is missing in one.
    for (int record = 0; record < records && (every_record || channel.data.record[record].bytes != 0);
         ++record) {
        CyclicReadSlot* slot = channel.find(record, par_id);
        if (slot == nullptr)
            continue;
        if (found == 0)
            place = {.valueOffset = slot->valueOffset,
                     .record = static_cast<uint8_t>(record),
                     .entry = static_cast<uint8_t>(slot - channel.slots(record).data()),
                     .valid = slot->valid};
        slots[found++] = slot;
        if (!every_record)
            break;
    }
    if (found == 0)
        return every_record ? allocate_in_every_record(channel, par_id, size, destination)
                            : allocate_in_one_record(channel, par_id, size, destination, place);
    // Found in 1 of 4 records, the parameter is already read in turn and cannot also be read in
    // every cycle.
    if (every_record && found != records)
        return error::parid_read_mode_not_possible;
    // A slot has one destination: a new variable replaces the earlier one, and a null pointer
    // leaves it in place.
    for (CyclicReadSlot* slot : std::span(slots, found)) {
        if (destination != nullptr)
            slot->destination = destination;
    }
    return 0;
}

uint16_t CyclicReadValid(const DRX40AXIS_typ* axis, uint16_t par_id, uint16_t mode)
{
    const Channel channel(axis);
    // One slot is enough when reading in turn; otherwise each record must have one, and a missing
    // one ends in the error below.
    int missing = mode == cyclic_read_mode::in_turn ? 1 : channel.layout.records;
    if (missing == 0)
        return error::cyclic_configuration_failed;
    for (int record = 0; record < channel.layout.records && channel.data.record[record].bytes != 0;
         ++record) {
        if (CyclicReadSlot* slot = channel.find(record, par_id)) {
            slot->valid = 1;
            if (--missing == 0)
                return 0;
        }
    }
    return error::cyclic_configuration_failed;
}

uint16_t CyclicReadDealloc(const DRX40AXIS_typ* axis, uint16_t par_id, uint16_t mode)
{
    const Channel channel(axis);
    CyclicDataArea& data = channel.data;
    bool freed = false;

    for (int index = 0; index < channel.layout.records; ++index) {
        RecordUse& record = data.record[index];
        if (record.bytes == 0) {
            if (!freed)
                return error::cyclic_configuration_failed;
            break;
        }
        CyclicReadSlot* slot = channel.find(index, par_id);
        if (slot == nullptr)
            continue;
        // A confirmed slot may serve other blocks as well, so it stays, and this is not an error.
        if (slot->valid != 0)
            return 0;
        // Freeing a slot in the middle would leave a gap among the used ones.
        if (slot != &channel.used_slots(index).back())
            return error::cyclic_configuration_failed;

        remove_last_slot(channel, index);
        freed = true;
        if (mode != cyclic_read_mode::every_cycle)
            break;
    }
    // Lowered once per parameter, even when slots in several records were freed.
    if (freed)
        --data.readAllocations;
    return 0;
}

uint16_t CycReadPMAlloc(const DRX40AXIS_typ* axis, uint16_t par_id, uint8_t size, uint8_t record,
                        uint16_t& value_offset, uint8_t& entry_index)
{
    ReadPlace place = {};
    // The caller names the record, and no slot that already holds the parameter is looked for. A
    // wrong size and a full record give the same error.
    if (!size_allowed(size) || !allocate_in_record(Channel(axis), record, par_id, size, nullptr, place))
        return error::parid_size_not_supported;
    value_offset = place.valueOffset;
    entry_index = place.entry;
    return 0;
}

uint16_t CycReadPMDeAlloc(const DRX40AXIS_typ* axis, uint8_t record, uint16_t par_id)
{
    const Channel channel(axis);
    const std::span<CyclicReadSlot> used = channel.used_slots(record);
    // Frees only the last slot of the record, but does so even when it is valid, unlike
    // `CyclicReadDealloc`.
    if (used.empty() || used.back().parId != par_id)
        return error::parid_size_not_supported;
    remove_last_slot(channel, record);
    --channel.data.readAllocations;
    return 0;
}

uint16_t CyclicWriteAlloc(const DRX40AXIS_typ* axis, uint16_t par_id, uint8_t size, const void* source,
                          uint8_t& slot_index, uint8_t& valid)
{
    valid = 0;
    if (!size_allowed(size))
        return error::parid_size_not_supported;
    const Channel channel(axis);
    CyclicDataArea& data = channel.data;
    CyclicWriteSlot* slot = channel.find_write(par_id);
    if (slot == nullptr)
        return error::cyclic_write_full;
    const auto index = static_cast<uint8_t>(slot - data.writeSlot);
    // The parameter shares its slot. `valid` tells whether the drive has confirmed it, and a null
    // source keeps the variable that feeds it.
    if (slot->parId == par_id) {
        slot_index = index;
        valid = slot->valid;
        if (source != nullptr)
            slot->source = source;
        return 0;
    }

    const int room = std::min<int>(data.toDriveBytes, most_write_bytes);
    int offset = 0;
    // The map holds a value's size at its first byte, so the walk leaps from value to value up to
    // the first 0. After sizes 4 and 2 it goes 0, 4, 6; another 4 bytes then need a room of at
    // least 10.
    while (offset < room && data.byteMap[offset] != 0)
        offset += data.byteMap[offset];
    if (offset + size > room)
        return error::cyclic_write_full;

    data.byteMap[offset] = size;
    slot->offset = static_cast<uint32_t>(offset);
    slot->source = source;
    std::atomic_signal_fence(std::memory_order_seq_cst);
    // Written last, since a `parId` other than 0 marks the slot as used.
    slot->parId = par_id;
    data.writeSlotsInUse = index + 1;
    slot_index = index;
    return 0;
}

uint16_t CyclicWriteValid(const DRX40AXIS_typ* axis, uint16_t par_id)
{
    CyclicWriteSlot* slot = Channel(axis).find_write(par_id);
    // `find_write` returns a free slot when the parameter has none, so the number has to be
    // compared.
    if (slot == nullptr || slot->parId != par_id)
        return error::cyclic_configuration_failed;
    slot->valid = 1;
    return 0;
}

uint16_t CyclicWriteDealloc(const DRX40AXIS_typ* axis, uint16_t par_id)
{
    const Channel channel(axis);
    CyclicDataArea& data = channel.data;
    CyclicWriteSlot* slot = channel.find_write(par_id);
    if (slot == nullptr)
        return 0;
    if (slot->parId != par_id)
        return error::cyclic_configuration_failed;
    if (slot->valid != 0)
        return 0;
    const std::span<CyclicWriteSlot> slots = channel.write_slots();
    // Keeps the used slots without gaps, on which `find_write` relies. The last slot has no
    // neighbour to look at.
    if (slot != &slots.back() && slot[1].parId != 0)
        return error::cyclic_configuration_failed;

    // Kept for the map, because the slot is cleared first.
    const uint32_t offset = slot->offset;
    slot->parId = 0;
    std::atomic_signal_fence(std::memory_order_seq_cst);
    *slot = {};
    // Ends the walk of `CyclicWriteAlloc` here again, so the next value gets the same offset.
    data.byteMap[offset] = 0;
    --data.writeSlotsInUse;
    return 0;
}

} // namespace motion_library
