/*
 * Gives blocks access to the cyclic values of an axis once the slots are set up. The look-ups
 * search the slot tables anew in each call and return null unless the parameter still stands
 * confirmed where the caller expects it. A written value is stored in its slot, from which the
 * next packing takes it. The marks count sent frames, so that a block can tell when its values are
 * new enough.
 */
#include "frame/cyclic_data/values.h"

#include "frame/cyclic_data/packing.h"
#include "state/library_records.h"

#include "cyclic_data.h"
#include "publish.h"

#include <algorithm>
#include <span>

namespace motion_library
{

namespace
{

inline const CyclicReadSlot* confirmed_slot(const McObj& object, int record, uint16_t par_id)
{
    const CyclicDataArea& data = object.mcMod->cyclic;
    const McCycLayout& layout = *object.mcNode->layout;
    // The record may come from an offset that a block has kept, or be 1 where the layout has a
    // single record, so it is checked before it indexes the tables.
    if (record >= layout.records)
        return nullptr;
    const std::span slots(&data.readSlot[record * layout.recordEntries], data.record[record].entries());
    const auto slot = std::ranges::find(slots, par_id, &CyclicReadSlot::parId);
    return slot != slots.end() && slot->valid != 0 ? &*slot : nullptr;
}

} // namespace

const CyclicReadSlot* own_read_slot(const DRX40AXIS_typ* axis, uint16_t par_id, uint16_t value_offset)
{
    const McObj& object = object_of(axis);
    // The offset alone gives the record: with a stride of 24, offset 50 lies in record 2. The
    // exact offset is compared afterwards, as the parameter may now stand elsewhere in that
    // record.
    const CyclicReadSlot* slot =
        confirmed_slot(object, value_offset / object.mcNode->layout->recordStride, par_id);
    return slot != nullptr && slot->valueOffset == value_offset ? slot : nullptr;
}

const CyclicReadSlot* own_slot_of_every_record(const DRX40AXIS_typ* axis, uint16_t par_id)
{
    // A parameter stands in one record or in all, so two of them tell.
    const McObj& object = object_of(axis);
    const int newest = object.mcMod->cyclic.lastRecord;
    const int other = newest == 0 ? 1 : 0;
    return confirmed_slot(object, other, par_id) != nullptr ? confirmed_slot(object, newest, par_id)
                                                            : nullptr;
}

const CyclicReadSlot* own_slot(const DRX40AXIS_typ* axis, uint16_t par_id, uint16_t value_offset,
                               uint16_t mode)
{
    return mode == cyclic_read_mode::every_cycle ? own_slot_of_every_record(axis, par_id)
                                                 : own_read_slot(axis, par_id, value_offset);
}

CyclicWriteSlot* own_write_slot(const DRX40AXIS_typ* axis, uint16_t par_id, uint8_t slot_index)
{
    if (slot_index >= most_write_slots)
        return nullptr;
    CyclicWriteSlot& slot = object_of(axis).mcMod->cyclic.writeSlot[slot_index];
    return slot.parId == par_id && slot.valid != 0 ? &slot : nullptr;
}

void put_value(const DRX40AXIS_typ* axis, CyclicWriteSlot& slot, const void* value, bool at_once)
{
    const McObj& object = object_of(axis);
    // The byte map holds the value's size at the slot's offset, so `value` has to point to at
    // least that many bytes.
    const uint8_t size = object.mcMod->cyclic.byteMap[slot.offset];
    copy_value(slot.value, value, size);
    const nc_cyc_datapoint& frame = object.mcNode->ncModule->cyclic[object.ncObject->channel].to_drive;
    if (at_once && frame.data != nullptr)
        copy_value(value_in_frame(frame.data, slot.offset), value, size);
}

bool put_cyclic_value(const DRX40AXIS_typ* axis, uint16_t par_id, float value)
{
    // The caller has no slot index, so all places are tried. The parameter has to be a float, for
    // its four bytes are copied without asking the slot's size.
    for (uint8_t index = 0; index < most_write_slots; ++index) {
        if (CyclicWriteSlot* slot = own_write_slot(axis, par_id, index)) {
            std::memcpy(slot->value, &value, sizeof(value));
            return true;
        }
    }
    return false;
}

const void* value_of(const DRX40AXIS_typ* axis, const CyclicReadSlot& slot)
{
    return &object_of(axis).mcMod->cyclic.values[slot.valueOffset];
}

uint8_t cyclic_mark(const DRX40AXIS_typ* axis) { return object_of(axis).mcMod->cyclic.sentMark; }

bool every_record_served(const DRX40AXIS_typ* axis, uint8_t mark, int frames_later)
{
    const CyclicDataArea& data = object_of(axis).mcMod->cyclic;
    // Read first: a cycle that comes in between makes the answers fewer than they are, and never more.
    const int sent = (published(data.sentMark) - mark + cyclic_marks) % cyclic_marks;
    // The cast keeps the difference right across a wrap: 2 sent and 254 answered give 4 open
    // frames.
    const auto unanswered = static_cast<uint8_t>(data.lastSent - data.lastAnswered);
    return sent - unanswered - frames_later >= data.recordsInUse;
}

} // namespace motion_library
