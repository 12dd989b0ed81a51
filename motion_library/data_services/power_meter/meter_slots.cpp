/*
 * Puts the power meter's counter and figures into the cyclic records that come from the drive, and
 * reads them back as one consistent set. provide_slots comes first: it uses the slots that the
 * axis has or places new ones, notes their offsets in the block and lists what the drive must
 * still confirm. After that, confirm_slots marks the slots as valid, or take_back_slots removes
 * those that were placed in vain. read_slots relies on the noted offsets and compares the counters
 * of all records, because the figures are spread over several of them.
 */
#include "data_services/power_meter/meter_slots.h"

#include "frame/cyclic_data/setup.h"
#include "frame/cyclic_data/slots.h"
#include "frame/cyclic_data/values.h"
#include "state/library_records.h"

#include "parameter_ids.h"

#include <algorithm>
#include <bit>
#include <span>
#include <utility>

namespace motion_library::power_meter
{

namespace
{

constexpr uint16_t counter_id = parid::powermeter_cycle_counter;
// The order matters: a figure's index here is also its place in ValueOffset, its bit in find_slots
// and its word in Figures. A change here needs the same change in Figures, or values get swapped
// without an error.
constexpr uint16_t figure_ids[] = {parid::powermeter_actual_cycle_time,   parid::powermeter_mean_active_power,
                                   parid::powermeter_min_active_power,    parid::powermeter_max_active_power,
                                   parid::powermeter_mean_reactive_power, parid::powermeter_consumed_energy,
                                   parid::powermeter_produced_energy};
constexpr size_t figure_count = std::size(figure_ids);

constexpr int most_long_values = 3; ///< of four bytes, in a record
constexpr int room_for_figure = 8;  ///< bytes that must be free: its own, and as many for others

// Gives figure_count for a number that is no figure, so compare the result before using it as an
// index.
size_t figure_of(uint16_t par_id) { return std::ranges::find(figure_ids, par_id) - figure_ids; }
bool is_of_meter(const CyclicReadSlot& slot)
{
    return slot.parId == counter_id || figure_of(slot.parId) < figure_count;
}

struct Records
{
    explicit Records(const DRX40AXIS_typ* axis)
        : axis(axis), data(object_of(axis).mcMod->cyclic), layout(*object_of(axis).mcNode->layout)
    {}

    // All records share one array, with recordEntries places for each: with 8 places, record 2
    // starts at 16. The span covers only the entries in use at this moment, so take a new one
    // after placing or removing a slot.
    std::span<CyclicReadSlot> slots(int record) const
    {
        return {&data.readSlot[record * layout.recordEntries],
                static_cast<size_t>(data.record[record].entries())};
    }

    template <class Visit>
    void for_each_meter_slot(Visit visit) const
    {
        for (int record = 0; record < layout.records; ++record) {
            for (CyclicReadSlot& slot : slots(record)) {
                if (is_of_meter(slot))
                    visit(slot);
            }
        }
    }

    bool takes_counter(const RecordUse& use) const
    {
        // Asks for one more entry and room_for_figure bytes beyond the counter's own two. With 20
        // bytes from the drive, a record that uses 10 still passes (10 + 2 + 8), one that uses 11
        // does not.
        return use.twoByte < layout.twoByteEntries && use.entries() + 1 < layout.recordEntries &&
               use.bytes + int{sizeof(uint16_t)} + room_for_figure <= data.fromDriveBytes;
    }

    bool takes_figure(const RecordUse& use) const
    {
        return use.fourByte < most_long_values && use.entries() < layout.recordEntries &&
               use.bytes + room_for_figure <= data.fromDriveBytes;
    }

    bool place(uint8_t record, uint16_t par_id, uint8_t size) const
    {
        uint16_t value_offset = 0;
        uint8_t entry = 0;
        // The offset and entry are dropped here; find_slots later takes the offsets from the slots
        // themselves.
        return CycReadPMAlloc(axis, par_id, size, record, value_offset, entry) == 0;
    }

    /// Adds the slots that the drive has not confirmed.
    void add_unconfirmed(ParameterList& list) const
    {
        for (uint8_t record = 0; record < layout.records; ++record) {
            uint8_t entry = 0;
            for (const CyclicReadSlot& slot : slots(record)) {
                if (is_of_meter(slot) && slot.valid == 0)
                    add_read_entry(list, record, entry, slot.parId);
                // Counts the slots of other blocks and the confirmed ones too, since the entry
                // number is the place within the record.
                ++entry;
            }
        }
    }

    // Each record that gets figures gets a counter first, by which read_slots can tell whether the
    // records belong together. With at most three long values in a record, the seven figures need
    // at least three records, as 3 + 3 + 1. On failure, slots already placed stay until
    // take_back_slots.
    bool place_all() const
    {
        size_t placed = 0;
        for (uint8_t record = 0; record < layout.records && placed < figure_count; ++record) {
            if (!takes_counter(data.record[record]))
                continue;
            if (!place(record, counter_id, sizeof(uint16_t)))
                return false;
            while (placed < figure_count && takes_figure(data.record[record])) {
                if (!place(record, figure_ids[placed++], sizeof(uint32_t)))
                    return false;
            }
        }
        return placed == figure_count;
    }

    const DRX40AXIS_typ* axis;
    CyclicDataArea& data;
    const McCycLayout& layout;
};

/// Notes where the slots are. Returns whether they are a meter's whole set, not single values that other blocks read.
bool find_slots(MC_KQ_PowerMeter_typ& block, const Records& records)
{
    unsigned found = 0;
    block.Counters = 0;
    records.for_each_meter_slot([&](const CyclicReadSlot& slot) {
        if (slot.parId == counter_id) {
            block.CounterOffset[block.Counters++] = slot.valueOffset;
        } else {
            block.ValueOffset[figure_of(slot.parId)] = slot.valueOffset;
            found |= 1U << figure_of(slot.parId);
        }
    });
    // All seven bits must be set, and there must be more than one counter. A figure found twice
    // counts once, and its last slot gives the offset.
    return std::popcount(found) == figure_count && block.Counters > 1;
}

bool counters_show(const MC_KQ_PowerMeter_typ& block, uint16_t counter)
{
    return std::ranges::all_of(std::span(block.CounterOffset, block.Counters), [&](uint16_t offset) {
        // A value that can't be read is an empty optional, which equals no counter, so it counts
        // as a mismatch.
        return cyclic_value<uint16_t>(block.AxisLatch, counter_id, offset) == counter;
    });
}

} // namespace

bool provide_slots(MC_KQ_PowerMeter_typ& block, ParameterList& list)
{
    const Records records(block.AxisLatch);
    bool any_slot = false;
    records.for_each_meter_slot([&](const CyclicReadSlot&) { any_slot = true; });
    // Set before placing, so that take_back_slots can also undo a set that was placed only in
    // part. If the axis has any meter slot already, nothing is added, and an incomplete set makes
    // the call fail.
    block.SlotsPlaced = !any_slot;
    if ((!any_slot && !records.place_all()) || !find_slots(block, records))
        return false;
    records.add_unconfirmed(list);
    return true;
}

void confirm_slots(MC_KQ_PowerMeter_typ& block)
{
    // From here on take_back_slots does nothing for this block, and the slots stay.
    block.SlotsPlaced = false;
    Records(block.AxisLatch).for_each_meter_slot([](CyclicReadSlot& slot) { slot.valid = 1; });
}

void take_back_slots(MC_KQ_PowerMeter_typ& block)
{
    if (!std::exchange(block.SlotsPlaced, false))
        return;
    const Records records(block.AxisLatch);
    // Works from the last record to the first and only from the end of each, stopping at a slot
    // that is confirmed or not the meter's. The slots of others thus keep their places. The span
    // is taken anew after each removal because the record has become shorter.
    for (uint8_t record = records.layout.records; record-- > 0;) {
        for (auto slots = records.slots(record);
             !slots.empty() && is_of_meter(slots.back()) && slots.back().valid == 0;
             slots = records.slots(record))
            CycReadPMDeAlloc(block.AxisLatch, record, slots.back().parId);
    }
}

std::optional<Reading> read_slots(const MC_KQ_PowerMeter_typ& block)
{
    const auto counter = cyclic_value<uint16_t>(block.AxisLatch, counter_id, block.CounterOffset[0]);
    if (!counter)
        return std::nullopt;
    // The counter goes back without figures if it has not moved since LastCounter or if the
    // records show different counters.
    if (*counter == block.LastCounter || !counters_show(block, *counter))
        return Reading{.counter = *counter};
    uint32_t words[figure_count];
    for (size_t i = 0; i < figure_count; ++i) {
        const auto word = cyclic_value<uint32_t>(block.AxisLatch, figure_ids[i], block.ValueOffset[i]);
        if (!word)
            return std::nullopt;
        words[i] = *word;
    }
    // A record may have come in meanwhile.
    return Reading{*counter, counters_show(block, *counter), std::bit_cast<Figures>(words)};
}

} // namespace motion_library::power_meter
