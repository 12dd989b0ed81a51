/// Holds a keyed lock for the time of a scope, or longer.
#pragma once

#include "state/list_line.h"

#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

/// Holds a keyed lock until the end of its scope, and after `keep` for longer. It is false when the lock was refused. A lock
/// that was held before stays held.
class ScopedKey
{
public:
    ScopedKey(KeyedLock& lock, uint8_t& key, bool wanted = true);
    /// Passes the list gate of an axis and takes its list lock. Whoever is refused waits in line, and gets his place in this
    /// call. The end of a set-up is not waited for there: while it goes on, requests with `during_setup` pass.
    ScopedKey(const DRX40AXIS_typ* axis, uint8_t& list_key, Line, bool during_setup = false);
    /// Takes another lock for a request to an axis. The manager serves it between two lists, so it waits in line with them, but
    /// not for the lock itself: whoever has that may need long.
    ScopedKey(const DRX40AXIS_typ* axis, KeyedLock& lock, uint8_t& key);
    ~ScopedKey();
    ScopedKey(const ScopedKey&) = delete;
    ScopedKey& operator=(const ScopedKey&) = delete;

    explicit operator bool() const { return taken_; }
    KeyedLock& lock() const { return lock_; }

    void keep();
    /// Gives the lock back, unless it was held before, and keeps the turn: the object lock or the manager was busy.
    void ask_again();
    /// Does so if the manager was busy with a list. Without one it is busy with a transfer: that may take long, and the block
    /// bars nobody meanwhile.
    void ask_after_list();

private:
    KeyedLock& lock_;
    uint8_t& key_;
    ListLock* list_ = nullptr; ///< set while the block has to do with its line
    Line line_ = {};
    bool kept_;
    bool taken_ = false;
};

} // namespace motion_library
