#include "state/try_locks.h"

#include "state/library_records.h"
#include "state/library_state.h"

#include "function_block_ids.h"

#include <utility>

namespace motion_library
{

bool LockSemaphore(KeyedLock& lock, uint8_t& key)
{
    if (!try_lock(lock.count))
        return false;
    if (++lock.key == 0)
        ++lock.key;
    key = lock.key;
    return true;
}

bool UnlockSemaphore(KeyedLock& lock, uint8_t& key)
{
    const uint8_t held = std::exchange(key, 0);
    return held != 0 && held == lock.key && unlock(lock.count);
}

bool lockMcObj(const DRX40AXIS_typ* axis) { return try_lock(object_of(axis).objLock); }
bool unlockMcObj(const DRX40AXIS_typ* axis) { return unlock(object_of(axis).objLock); }

bool lockMcObjParArray(const DRX40AXIS_typ* axis, uint8_t& key)
{
    return LockSemaphore(object_of(axis).parArrayLock, key);
}
bool unlockMcObjParArray(const DRX40AXIS_typ* axis, uint8_t& key)
{
    return UnlockSemaphore(object_of(axis).parArrayLock, key);
}

bool lockMcModDfx(const DRX40AXIS_typ* axis) { return try_lock(object_of(axis).mcMod->dfxLock); }
bool unlockMcModDfx(const DRX40AXIS_typ* axis) { return unlock(object_of(axis).mcMod->dfxLock); }

bool lockCyclData(const DRX40AXIS_typ* axis, uint8_t& key)
{
    return LockSemaphore(object_of(axis).mcMod->cyclicLock, key);
}
bool unlockCyclData(const DRX40AXIS_typ* axis, uint8_t& key)
{
    return UnlockSemaphore(object_of(axis).mcMod->cyclicLock, key);
}

bool lockTrcObj(uint8_t& count) { return try_lock(count); }
bool unlockTrcObj(uint8_t& count) { return unlock(count); }

bool lockMcObjMsgRecord(uint8_t& key) { return LockSemaphore(p_mc_list->msgRecord->lock, key); }
bool unlockMcObjMsgRecord(uint8_t& key) { return UnlockSemaphore(p_mc_list->msgRecord->lock, key); }

namespace
{
ShiftChannel& shift_channel(const DRX40AXIS_typ* axis, uint16_t fb_id)
{
    McObj& object = object_of(axis);
    const bool phase = fb_id == fb_id::MC_Phasing || fb_id == fb_id::MC_KQ_Phasing;
    return phase ? object.phaseShift : object.offsetShift;
}
} // namespace

bool lockShiftFB(const DRX40AXIS_typ* axis, uint8_t& key, uint16_t fb_id)
{
    return LockSemaphore(shift_channel(axis, fb_id).lock, key);
}

bool unlockShiftFB(const DRX40AXIS_typ* axis, uint8_t& key, uint16_t fb_id)
{
    ShiftChannel& channel = shift_channel(axis, fb_id);
    if (UnlockSemaphore(channel.lock, key))
        channel.activeKind = 0;
    return true;
}

bool LockStopConfig(const DRX40AXIS_typ* axis)
{
    nc_axis_record& record = *axis->head.nc_object->axis_record;
    return record.stop_busy == 0 && try_lock(record.stop_lock);
}

bool UnlockStopConfig(const DRX40AXIS_typ* axis)
{
    return unlock(axis->head.nc_object->axis_record->stop_lock);
}

bool lockPlkPxcIfEle(const DRX40AXIS_typ* axis)
{
    return try_lock(p_mc_list->ifStations[axis->head.interface_index].lock);
}
bool unlockPlkPxcIfEle(const DRX40AXIS_typ* axis)
{
    return unlock(p_mc_list->ifStations[axis->head.interface_index].lock);
}

} // namespace motion_library
