/*
 * Takes and returns the shared locks by atomic exchange, so a call gets its answer at once and
 * never waits. A keyed lock is free while its count is 0, and each change of holder puts in a new
 * key, which makes the former holder's key useless. A holder that has stopped calling can be
 * replaced without the count ever dropping to 0. The functions per axis or channel only choose the
 * lock and pass the key on.
 */
#include "state/try_locks.h"

#include "state/library_records.h"
#include "state/library_state.h"

#include "function_block_ids.h"
#include "manager_lists.h"

#include <utility>

namespace motion_library
{

namespace
{
// Keys run from 1 to `last_key` and start over, so 0 is not handed out. The key of the last
// displaced holder is skipped: after 7 comes 9 if 8 was lost.
uint8_t next_key(const KeyedLock& lock)
{
    uint8_t key = lock.key;
    do {
        key = key >= last_key ? 1 : key + 1;
    } while (key == lock.lost_key);
    return key;
}

void change_key(KeyedLock& lock)
{
    lock.key = next_key(lock);
    forget_answer(lock);
}

/// Takes a lock from a holder that is no longer called. Its key tells whether somebody else has been faster.
bool take_over(KeyedLock& lock)
{
    // Read before the check: if another task takes the lock over in between, the key differs and
    // the exchange below fails.
    uint8_t holder = std::atomic_ref(lock.key).load();
    if (!is_left(lock, hold_is_lost_after))
        return false;
    // The fresh time stamp must stand before the key changes, or a task that interrupts right
    // after the exchange would find the lock abandoned again.
    note_call(lock);
    if (!std::atomic_ref(lock.key).compare_exchange_strong(holder, next_key(lock)))
        return false;
    lock.lost_key = holder;
    lock.passed_on = true;
    forget_answer(lock);
    return true;
}

/// Returns whether the caller holds the lock already, and may use it.
bool lock_again(KeyedLock& lock)
{
    // The manager is still working on the holder's request, so a second one must not start under
    // the same lock.
    if (request_is_open(lock))
        return false;
    forget_answer(lock);
    return true;
}
} // namespace

bool LockSemaphore(KeyedLock& lock, uint8_t& key)
{
    if (holds(lock, key))
        return lock_again(lock);
    if (lock.count == 0)
        note_call(lock); // first: a more urgent task might take the new holder for one that has left
    if (try_lock(lock.count))
        change_key(lock);
    else if (!take_over(lock))
        return false;
    key = lock.key;
    return true;
}

bool is_left(const KeyedLock& lock, uint32_t time)
{
    // An open request protects the lock however old the last call is, because the manager has yet
    // to answer it.
    return lock.count != 0 && !request_is_open(lock) && has_passed(lock.last_call, time);
}

// If the time were read first, a task renewing the stamp in between could make it the later of the
// two. The unsigned difference would then wrap to a huge number, and a live holder would seem to
// have left.
bool has_passed(const uint32_t& stamp, uint32_t limit)
{
    const uint32_t since = stamp; // read first: it is never later than the time then
    std::atomic_signal_fence(std::memory_order_seq_cst);
    return p_nc_list->cycle_time_stamp - since > limit;
}

void note_call(KeyedLock& lock) { lock.last_call = p_nc_list->cycle_time_stamp; }

bool UnlockSemaphore(KeyedLock& lock, uint8_t& key)
{
    // The caller's key is cleared even when it no longer fits; the comparison still gets the old
    // value.
    return holds(lock, std::exchange(key, 0)) && unlock(lock.count);
}

void free_lock(KeyedLock& lock)
{
    // The key changes while the count is still taken. After the unlock, a new holder might already
    // have its key, and this would invalidate it.
    change_key(lock);
    lock.passed_on = false;
    unlock(lock.count);
}

bool lockMcObj(const DRX40AXIS_typ* axis) { return try_lock(object_of(axis).objLock); }
bool unlockMcObj(const DRX40AXIS_typ* axis) { return unlock(object_of(axis).objLock); }

bool lockMcObjParArray(const DRX40AXIS_typ* axis, uint8_t& key)
{
    return LockSemaphore(object_of(axis).parArrayLock, key);
}
bool unlockMcObjParArray(const DRX40AXIS_typ* axis, uint8_t& key)
{
    ListLock& lock = object_of(axis).parArrayLock;
    // A block may give up while it is still in the line for the list, so it has to leave that line
    // as well.
    if (waits(key))
        leave_line(lock, key, line_of(key));
    return UnlockSemaphore(lock, key);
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

bool lockTrcObj(KeyedLock& lock, uint8_t& key) { return LockSemaphore(lock, key); }
bool unlockTrcObj(KeyedLock& lock, uint8_t& key) { return UnlockSemaphore(lock, key); }

bool lockMcObjMsgRecord(uint8_t& key) { return LockSemaphore(p_mc_list->msgRecord->lock, key); }
bool unlockMcObjMsgRecord(uint8_t& key) { return UnlockSemaphore(p_mc_list->msgRecord->lock, key); }

ShiftChannel& shift_channel(const DRX40AXIS_typ* axis, uint16_t fb_id)
{
    McObj& object = object_of(axis);
    // The parameter does not hide the scope of the same name, because a name before `::` is not
    // looked up among variables.
    const bool phase = fb_id == fb_id::MC_Phasing || fb_id == fb_id::MC_KQ_Phasing;
    return phase ? object.phaseShift : object.offsetShift;
}

void unlock(ShiftChannel& channel, uint8_t& key)
{
    // Cleared before the unlock and only by the true holder, otherwise the kind set by the next
    // holder could be wiped out.
    if (holds(channel.lock, key))
        channel.activeKind = 0;
    UnlockSemaphore(channel.lock, key);
}

bool lockShiftFB(const DRX40AXIS_typ* axis, uint8_t& key, uint16_t fb_id)
{
    // A block must pass the same `fb_id` throughout, since it selects the lock. Phase and offset
    // can be held by two blocks at once.
    return LockSemaphore(shift_channel(axis, fb_id).lock, key);
}

bool LockStopConfig(const DRX40AXIS_typ* axis)
{
    nc_axis_record& record = *axis->head.nc_object->axis_record;
    // The busy test comes first so that a refusal does not leave the lock taken.
    return record.stop_busy == 0 && try_lock(record.stop_lock);
}

bool UnlockStopConfig(const DRX40AXIS_typ* axis)
{
    return unlock(axis->head.nc_object->axis_record->stop_lock);
}

} // namespace motion_library
