/// Locks for everything that blocks of several tasks share. Nobody waits: a lock that is taken is tried again in the
/// block's next call. A keyed lock may be held across calls; its holder gives it back with the key that it got, so a
/// late holder can't open a lock that has passed to somebody else. Key 0 holds nothing; giving back leaves it.
/// The holder may lock again with its key, and one unlock still frees the lock.
///
/// A holder that is no longer called loses a lock to the next who asks: its user program may have been exchanged.
///
/// Order: list gate, list lock, object lock, then the lock of the drive-block pool or of the cyclic data.
#pragma once

#include "publish.h"

#include <atomic>
#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

/// Tells where the manager answers the request that the holder of a lock has sent under it. Whoever else wants the lock looks
/// there at any moment: only `sign[0]` is ever cleared, and it is set last.
struct AwaitedAnswer
{
    const uint8_t* sign[3]; ///< the answer is there when one of these is not 0; [0] = 0: none is awaited
    bool seen;              ///< the answer was there when the holder last began a state
};

/// A block that is called at all is called again within this time, which is longer than the slowest task class.
inline constexpr uint32_t longest_pause = 1'000'000; // µs

/// A block that has not been called for so long loses what it holds to the next who asks.
inline constexpr uint32_t hold_is_lost_after = 5'000'000; // µs

/// The keys are 1 to this one.
inline constexpr uint8_t last_key = 253;

/// A lock that may be held across calls. Each new holder gets a new key.
struct KeyedLock
{
    uint8_t count;
    uint8_t key;
    uint8_t
        lost_key; ///< of the last holder that has lost the lock: nobody else gets it, for that block may return
    bool passed_on;     ///< a block has lost the lock to another one, and not with the drive
    uint32_t last_call; ///< µs, of the holder
    AwaitedAnswer awaited;
};

struct ShiftChannel;

/// Takes a lock without a key. Returns false when it is taken already.
inline bool try_lock(uint8_t& count)
{
    uint8_t free = 0;
    return std::atomic_ref(count).compare_exchange_strong(free, 1);
}

/// Gives a lock without a key back. Returns false when it was free already: the begin hook frees the locks of an axis
/// that starts again.
inline bool unlock(uint8_t& count)
{
    uint8_t taken = 1;
    return std::atomic_ref(count).compare_exchange_strong(taken, 0);
}

/// Takes a lock and sets `key`. Returns false when another holder has it, or while the caller's own request is open.
bool LockSemaphore(KeyedLock& lock, uint8_t& key);
/// Returns whether more than `limit` µs have passed since a time stamp that a more urgent task may renew at any moment.
bool has_passed(const uint32_t& stamp, uint32_t limit);
/// Notes that the holder is being called.
void note_call(KeyedLock&);
/// Returns whether the lock is held by a block whose request has been answered, and that has not been called for so long.
bool is_left(const KeyedLock&, uint32_t time);
/// Gives a lock back and clears `key`. Returns false when the key did not hold it.
bool UnlockSemaphore(KeyedLock& lock, uint8_t& key);

/// Opens a lock whoever holds it, because the drive was lost. Its key no longer fits.
void free_lock(KeyedLock&);

/// Returns whether the key is that of the lock's present holder.
inline bool holds(const KeyedLock& lock, uint8_t key)
{
    return key != 0 && key == lock.key && lock.count != 0;
}

/// Notes that the manager has accepted a request that the lock guards, and has cleared the bytes in which it will
/// answer. Until it answers, the holder can't lock again, and the frame neither ends its block nor gives back its keys.
inline void await_answer(KeyedLock& lock, const uint8_t& done, const uint8_t& error, const uint8_t& refused)
{
    AwaitedAnswer& awaited = lock.awaited;
    awaited.seen = false;
    awaited.sign[1] = &error;
    awaited.sign[2] = &refused;
    publish(awaited.sign[0], &done);
}
inline void await_answer(KeyedLock& lock, const uint8_t& done, const uint8_t& error)
{
    await_answer(lock, done, error, error);
}

/// Notes an accepted request whose answer is a number other than 0.
inline void await_answer(KeyedLock& lock, const uint16_t& answer)
{
    const auto* bytes = reinterpret_cast<const uint8_t*>(&answer);
    await_answer(lock, bytes[0], bytes[1]);
}

inline void forget_answer(KeyedLock& lock)
{
    lock.awaited.seen = false;
    publish(lock.awaited.sign[0], nullptr);
}

/// Returns whether the holder has an answer to wait for or to deal with.
inline bool answer_is_awaited(const KeyedLock& lock) { return lock.awaited.sign[0] != nullptr; }

/// Returns whether the manager still works on the holder's request.
inline bool request_is_open(const KeyedLock& lock)
{
    const auto& sign = lock.awaited.sign;
    const uint8_t* const done = published(sign[0]);
    return done != nullptr && (*done | *sign[1] | *sign[2]) == 0;
}

/// Notes whether the awaited answer is there. The frame calls this before a state of the holder runs.
inline void look_for_answer(KeyedLock& lock, uint8_t key)
{
    if (holds(lock, key))
        lock.awaited.seen = !request_is_open(lock);
}

/// Forgets an answer that was there before the state ran. The frame calls this when the state has been left: the block
/// has then dealt with the answer.
inline void drop_seen_answer(KeyedLock& lock, uint8_t key)
{
    if (holds(lock, key) && lock.awaited.seen)
        forget_answer(lock);
}

/// The object lock guards who commands an axis: the hand-over tokens, the PLCopen state, the request fields of the axis
/// structure.
bool lockMcObj(const DRX40AXIS_typ* axis);
bool unlockMcObj(const DRX40AXIS_typ* axis);

/// The list lock guards the axis's parameter list, from its first entry to the drive's answer.
bool lockMcObjParArray(const DRX40AXIS_typ* axis, uint8_t& key);
bool unlockMcObjParArray(const DRX40AXIS_typ* axis, uint8_t& key);

/// This lock guards the pool of drive blocks of the axis's channel.
bool lockMcModDfx(const DRX40AXIS_typ* axis);
bool unlockMcModDfx(const DRX40AXIS_typ* axis);

/// This lock guards the cyclic read and write slots of the axis's channel.
bool lockCyclData(const DRX40AXIS_typ* axis, uint8_t& key);
bool unlockCyclData(const DRX40AXIS_typ* axis, uint8_t& key);

/// These take and give back the lock of a trace, which stands in `McTraceLockArea`.
bool lockTrcObj(KeyedLock& lock, uint8_t& key);
bool unlockTrcObj(KeyedLock& lock, uint8_t& key);

/// This lock guards the requests for error texts: the one that all axes share, and those in the error summaries.
bool lockMcObjMsgRecord(uint8_t& key);
bool unlockMcObjMsgRecord(uint8_t& key);

/// Returns one of the two shift channels: phase for `MC_Phasing` and `MC_KQ_Phasing`, offset for all others.
ShiftChannel& shift_channel(const DRX40AXIS_typ* axis, uint16_t fb_id);
/// Gives the lock of a shift channel back, and forgets the kind of its shift.
void unlock(ShiftChannel&, uint8_t& key);
/// This lock is held by the block that has the axis's phase or its offset; `shift_channel` tells which.
bool lockShiftFB(const DRX40AXIS_typ* axis, uint8_t& key, uint16_t fb_id);

/// This lock guards the stop settings in the manager's axis record. The manager opens it when it has served the stop.
bool LockStopConfig(const DRX40AXIS_typ* axis);
bool UnlockStopConfig(const DRX40AXIS_typ* axis);

/// Holds the object lock of an axis for the time of a scope. It is false when the lock was refused.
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
