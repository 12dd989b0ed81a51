/*
 * Reads and writes the cyclic frames of the drives, channel by channel, for the task class that
 * calls. Each frame sent names the record wanted next and carries a sequence number; a ring
 * remembers which record went with which number, so the number in a received frame tells how to
 * read it. `ringWrite` stands on the newest request and `ringRead` on the last one answered or
 * given up. A received frame is unpacked before the next is packed, because unpacking also chooses
 * the record to ask for.
 */
#include "frame/cyclic_data/packing.h"

#include "state/library_records.h"
#include "state/library_state.h"

#include "publish.h"

#include <cstring>

namespace motion_library
{

namespace
{

constexpr int ring_places = 16;

constexpr uint16_t after(uint16_t place) { return (place + 1) % ring_places; }

/// Returns the request that the drive answers, or 0 when it is older than all that are open.
const RecordRequest* find_request(CyclicDataArea& data, uint8_t sequence)
{
    // An answer also closes the older requests that it overtakes. The search begins after
    // `ringRead`, so a frame that repeats the last number finds nothing and is not taken twice.
    for (uint16_t place = data.ringRead; place != data.ringWrite;) {
        place = after(place);
        if (data.ring[place].sequence == sequence) {
            data.ringRead = place;
            return &data.ring[place];
        }
    }
    return nullptr;
}

void take_record(CyclicDataArea& data, const McCycLayout& layout, uint8_t record, uint8_t* frame)
{
    // Each record has a fixed stretch of slots: with 8 `recordEntries`, record 2 begins at slot
    // 16. Only its used entries are read.
    const CyclicReadSlot* slot = &data.readSlot[record * layout.recordEntries];
    const CyclicReadSlot* end = slot + data.record[record].entries();
    for (; slot != end; ++slot) {
        const uint8_t* value = value_in_frame(frame, slot->recordOffset);
        copy_value(&data.values[slot->valueOffset], value, slot->size);
        if (slot->destination != nullptr && slot->valid != 0)
            copy_value(slot->destination, value, slot->size);
    }
    data.lastRecord = record;
}

void unpack(CyclicDataArea& data, const McCycLayout& layout, uint8_t* frame)
{
    if (const RecordRequest* request = find_request(data, frame[0]))
        take_record(data, layout, request->record, frame);
    // The records take turns, whether or not an answer was found: with three in use, 0, 1, 2 and 0
    // again.
    const int next = data.nextRecord + 1;
    data.nextRecord = next < data.recordsInUse ? static_cast<uint8_t>(next) : 0;
}

void pack(CyclicDataArea& data, const McCycLayout& layout, uint8_t* frame)
{
    // The drive takes a slot some cycles before its block learns that, so slots that are not confirmed count too.
    for (int i = data.selectorSlot + 1; i < layout.writeSlots && data.writeSlot[i].parId != 0; ++i) {
        const CyclicWriteSlot& slot = data.writeSlot[i];
        const void* value = slot.source != nullptr ? slot.source : slot.value;
        copy_value(value_in_frame(frame, slot.offset), value, data.byteMap[slot.offset]);
    }
    *value_in_frame(frame, data.selectorSlot) = data.nextRecord;
    // The number goes out after the values that it covers. It wraps from 255 to 0, which the ring
    // bears because it compares numbers only for equality.
    const uint8_t sequence = frame[0] + 1;
    publish(frame[0], sequence);
    data.ringWrite = after(data.ringWrite);
    data.ring[data.ringWrite] = {.sequence = sequence, .record = data.nextRecord};
    data.lastSent = sequence;
    publish(data.sentMark, data.sentMark + 1 < cyclic_marks ? data.sentMark + 1 : 0);
}

void take_monitor_values(McObj& object, const uint8_t* monitor)
{
    const bool initialising = object.initDone == 0;
    if (object.ncObject->deployed == 0 || object.axisState == state_homing || initialising)
        return;
    position_pair values;
    std::memcpy(&values, monitor, sizeof(values));
    object.setPosition = values.position;
    object.setSpeed = values.fraction * object.modulo.reciprocal;
}

} // namespace

// Copies nothing when the size is not 1, 2 or 4.
void copy_value(void* to, const void* from, uint8_t size)
{
    switch (size) {
    case 1: std::memcpy(to, from, 1); break;
    case 2: std::memcpy(to, from, 2); break;
    case 4: std::memcpy(to, from, 4); break;
    default: break;
    }
}

void ProcessCyclicPlkData(uint16_t index, McNode& node)
{
    McMod& channel = node.firstMod[index];
    const nc_cyc_block& frames = node.ncModule->cyclic[index];
    CyclicDataArea& data = channel.cyclic;
    // With a `cycleDivider` of 4, three calls return here and the fourth does the work.
    if (--data.dividerCountdown != 0)
        return;
    const bool receives = frames.from_drive.created != 0;
    const bool sends = frames.to_drive.created != 0;
    if (!receives && !sends)
        return;

    if (receives)
        unpack(data, *node.layout, frames.from_drive.data);
    if (sends)
        pack(data, *node.layout, frames.to_drive.data);
    if (receives) {
        // After packing, equal places mean a full ring, which `find_request` would take for an
        // empty one. With both at 3, `ringRead` moves to 4, and the 15 requests from 5 round to 3
        // stay open.
        if (data.ringRead == data.ringWrite)
            data.ringRead = after(data.ringRead); // the oldest request is given up
        publish(data.lastAnswered, frames.from_drive.data[0]);
    }
    data.dividerCountdown = data.cycleDivider;
}

void ProcessMonitorData(uint16_t index, McNode& node)
{
    const nc_cyc_datapoint& monitor = node.ncModule->cyclic[index].monitor;
    if (monitor.created == 0)
        return;
    McObj* objects = node.firstMod[index].realAxisObj;
    take_monitor_values(objects[0], monitor.data);
    take_monitor_values(objects[1], monitor.data + sizeof(position_pair));
}

void TcFunctCyclicPlkData(uint8_t task_class, void* argument)
{
    if (initError != 0)
        return;
    const McList& list = *static_cast<McList*>(argument);
    for (int i = 0; i < list.nodeCount; ++i) {
        McNode& node = list.nodes[i];
        const nc_module& module = *node.ncModule;
        if (module.network_initialised == 0)
            continue;
        for (uint16_t channel = 0; channel < module.channel_count; ++channel) {
            if (module.cyclic[channel].from_drive.task_class != task_class)
                continue;
            // A channel without an axis ends the walk through this node, while one that is
            // `notAvailable` is only passed over.
            const nc_object* axis = node.firstMod[channel].realAxisObj->ncObject;
            if (axis == nullptr || axis->channel_present == 0)
                break;
            if (node.firstMod[channel].notAvailable != 0)
                continue;
            // The monitor values are taken in each of these cycles, also when the divider skips
            // the frames.
            ProcessCyclicPlkData(channel, node);
            ProcessMonitorData(channel, node);
        }
    }
}

} // namespace motion_library
