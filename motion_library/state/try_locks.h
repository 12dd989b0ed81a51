/// Locks for everything that blocks of several tasks share. Nobody waits: a lock that is taken is tried again in the
/// block's next call. A keyed lock may be held across calls; its holder gives it back with the key that it got, so a
/// late holder can't open a lock that has passed to somebody else. Key 0 holds nothing; giving back leaves it.
///
/// Order: list gate, list lock, object lock, then the lock of the drive-block pool or of the cyclic data.
#pragma once

#include <atomic>
#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

struct KeyedLock
{
    uint8_t count;
    uint8_t key;
};

inline bool try_lock(uint8_t& count)
{
    uint8_t free = 0;
    return std::atomic_ref(count).compare_exchange_strong(free, 1);
}

/// False when the lock was free already: the begin hook frees the locks of an axis that starts again.
inline bool unlock(uint8_t& count)
{
    uint8_t taken = 1;
    return std::atomic_ref(count).compare_exchange_strong(taken, 0);
}

bool LockSemaphore(KeyedLock& lock, uint8_t& key);
bool UnlockSemaphore(KeyedLock& lock, uint8_t& key);

/// Command access to an axis: the hand-over tokens, the PLCopen state, the request fields of the axis structure.
bool lockMcObj(const DRX40AXIS_typ* axis);
bool unlockMcObj(const DRX40AXIS_typ* axis);

/// The axis's parameter list, from its first entry to the drive's answer.
bool lockMcObjParArray(const DRX40AXIS_typ* axis, uint8_t& key);
bool unlockMcObjParArray(const DRX40AXIS_typ* axis, uint8_t& key);

/// The drive-block pool of the axis's channel.
bool lockMcModDfx(const DRX40AXIS_typ* axis);
bool unlockMcModDfx(const DRX40AXIS_typ* axis);

/// The cyclic read and write slots of the axis's channel.
bool lockCyclData(const DRX40AXIS_typ* axis, uint8_t& key);
bool unlockCyclData(const DRX40AXIS_typ* axis, uint8_t& key);

/// A trace record; the byte stands in the trace lock area.
bool lockTrcObj(uint8_t& count);
bool unlockTrcObj(uint8_t& count);

/// The message-text request that all axes share.
bool lockMcObjMsgRecord(uint8_t& key);
bool unlockMcObjMsgRecord(uint8_t& key);

/// One of the two shift channels: phase for `MC_Phasing` and `MC_KQ_Phasing`, offset for all others.
bool lockShiftFB(const DRX40AXIS_typ* axis, uint8_t& key, uint16_t fb_id);
bool unlockShiftFB(const DRX40AXIS_typ* axis, uint8_t& key, uint16_t fb_id);

/// The stop settings in the manager's axis record. The manager opens the lock when it has served the stop.
bool LockStopConfig(const DRX40AXIS_typ* axis);
bool UnlockStopConfig(const DRX40AXIS_typ* axis);

/// The record of the axis's network interface.
bool lockPlkPxcIfEle(const DRX40AXIS_typ* axis);
bool unlockPlkPxcIfEle(const DRX40AXIS_typ* axis);

/// Command access to an axis for the time of a scope; false when it was refused.
class AxisLock
{
public:
    explicit AxisLock(const DRX40AXIS_typ* axis) : axis_(lockMcObj(axis) ? axis : nullptr) {}
    ~AxisLock()
    {
        if (axis_ != nullptr)
            unlockMcObj(axis_);
    }
    AxisLock(const AxisLock&) = delete;
    AxisLock& operator=(const AxisLock&) = delete;

    explicit operator bool() const { return axis_ != nullptr; }

private:
    const DRX40AXIS_typ* axis_;
};

} // namespace motion_library
