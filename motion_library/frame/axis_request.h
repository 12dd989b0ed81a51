/// A request to the manager that is no list under construction: a single parameter, a list to read, a coupling, a data
/// object. A keyed lock guards the record of each from its first field to the answer, and the object lock guards the one
/// place in the axis structure where all of them are handed over.
#pragma once

#include "state/try_locks.h"

#include <cstdint>

namespace motion_library
{

/// Holds a keyed lock for the time of a scope, or longer after `keep`. It is false when the lock was refused. A lock
/// that was held before stays held.
class ScopedKey
{
public:
    ScopedKey(KeyedLock& lock, uint8_t& key, bool wanted = true)
        : lock_(lock), key_(key), kept_(holds(lock, key)), taken_(wanted && LockSemaphore(lock, key))
    {}
    ~ScopedKey()
    {
        if (taken_ && !kept_)
            UnlockSemaphore(lock_, key_);
    }
    ScopedKey(const ScopedKey&) = delete;
    ScopedKey& operator=(const ScopedKey&) = delete;

    explicit operator bool() const { return taken_; }
    void keep() { kept_ = true; }
    KeyedLock& lock() const { return lock_; }

private:
    KeyedLock& lock_;
    uint8_t& key_;
    bool kept_;
    bool taken_;
};

/// Holds a keyed lock and the object lock, and is false when one was refused. At the end of its scope it gives both
/// back, except that the keyed lock stays held for a request that is on its way.
class AxisRequest
{
public:
    /// Passes the list gate and takes the list lock. While the drive sets itself up, only a request with `during_setup`
    /// passes.
    AxisRequest(DRX40AXIS_typ* axis, uint8_t& list_key, bool during_setup = false);
    /// Takes the lock of a record other than the parameter list.
    AxisRequest(DRX40AXIS_typ* axis, KeyedLock& lock, uint8_t& key);
    ~AxisRequest();

    explicit operator bool() const { return locked_; }

    /// Hands the record to the manager, which answers in `signs` (see `await_answer`). Returns whether it was accepted; every
    /// refusal is worth another try.
    template <class... Signs>
    [[nodiscard]] bool send(uint16_t subject, uint16_t action, void* record, uint16_t fb_id,
                            const Signs&... signs)
    {
        if (!hand_over(subject, action, record, fb_id))
            return false;
        await_answer(key_.lock(), signs...);
        return true;
    }

    /// Sends, as `send` does, the axis's own list header, which the caller has filled.
    [[nodiscard]] bool send_list(uint16_t action, uint16_t fb_id);

private:
    bool hand_over(uint16_t subject, uint16_t action, void* record, uint16_t fb_id);

    DRX40AXIS_typ* axis_;
    ScopedKey key_;
    bool locked_;
};

} // namespace motion_library
