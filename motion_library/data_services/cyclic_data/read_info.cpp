// How the read slots of a drive channel are occupied, and how often each record is refreshed.

#include "cyclic_data.h"

#include "frame/block_frame.h"

#include "function_block_ids.h"

#include <algorithm>
#include <iterator>

namespace motion_library
{

namespace
{

constexpr uint8_t info_running = 20;

// Runs in the idle state, so that a new start does not show the records of an earlier one.
void clear_info(MC_KQ_CyclicReadDataInfo_typ& block)
{
    block.RecordsInUse = 0;
    block.ReadEntries = 0;
    block.CycleTime = 0;
    block.RecordUpdateTime = 0;
    block.ActualRecord = 0;
    std::fill(std::begin(block.RecordInfo), std::end(block.RecordInfo), CyclicRecordInfo{});
}

// The caller must hold the lock of the cyclic data, as the counts and the slots have to fit
// together.
void show_records(MC_KQ_CyclicReadDataInfo_typ& block, const McObj& object)
{
    const CyclicDataArea& data = object.mcMod->cyclic;
    block.RecordsInUse = data.recordsInUse;
    block.ReadEntries = data.readAllocations;
    // Without records there is no last one: the arithmetic below would arrive at -1.
    if (data.recordsInUse == 0)
        return;
    // The record before the next one is the latest. With 3 records, `nextRecord` 2 gives 1, while
    // 0 gives -1 and so wraps to the last record, 2.
    const int last = data.nextRecord - 1;
    const bool in_use = last >= 0 && last < data.recordsInUse;
    block.ActualRecord = static_cast<uint16_t>(in_use ? last : data.recordsInUse - 1);
    // The records take turns, one per cycle. A task class of 2000 with divider 2 gives a cycle of
    // 4000, and with 3 records each is refreshed every 12000.
    block.CycleTime = block.TaskClassCycleTime * data.cycleDivider;
    block.RecordUpdateTime = block.CycleTime * data.recordsInUse;

    const int entries = object.mcNode->layout->recordEntries;
    for (int r = 0; r < data.recordsInUse; ++r) {
        const RecordUse& record = data.record[r];
        CyclicRecordInfo& info = block.RecordInfo[r];
        // Assigns the whole element, so `ParIDs` beyond the entries of this drive do not keep old
        // numbers.
        info = {.BytesUsed = record.bytes,
                .Entries1Byte = record.oneByte,
                .Entries2Byte = record.twoByte,
                .Entries4Byte = record.fourByte};
        // The slots lie record after record: with 4 entries per record, entry 1 of record 2 is
        // `readSlot[9]`.
        for (int entry = 0; entry < entries; ++entry)
            info.ParIDs[entry] = data.readSlot[r * entries + entry].parId;
    }
}

Step run_read_info(BlockCall<MC_KQ_CyclicReadDataInfo_typ>& call, MC_KQ_CyclicReadDataInfo_typ& block)
{
    const McObj& object = call.object();
    if (block.State == idle_state) {
        clear_info(block);
        block.TaskClass = object.mcNode->ncModule->cyclic[object.ncObject->channel].from_drive.task_class;
        block.TaskClassCycleTime = cycle_time_of(block.TaskClass);
        return call.begin_when_initialised(info_running);
    }
    // The lock comes first, and the channel is looked at only when it was obtained. Otherwise
    // `Valid` is false and the outputs keep what the last successful call showed.
    block.Valid = lockCyclData(block.AxisLatch, block.CyclicLockKey) && channel_runs(object);
    if (block.Valid)
        show_records(block, object);
    unlockCyclData(block.AxisLatch, block.CyclicLockKey);
    return Step::wait;
}

} // namespace
} // namespace motion_library

void MC_KQ_CyclicReadDataInfo(MC_KQ_CyclicReadDataInfo_typ* block)
{
    using namespace motion_library;
    run_block(*block, {.fb_id = fb_id::MC_KQ_CyclicReadDataInfo}, run_read_info);
}
