#include "frame/scoped_key.h"

#include "frame/drive_blocks.h"
#include "frame/parameter_list.h"
#include "state/library_records.h"

namespace motion_library
{

namespace
{

/// Frees an axis whose drive has set itself up for a block that is no longer called. Returns whether it is free.
bool end_left_setup(McObj& object)
{
    const axis_setup& setup = axis_of(object).setup;
    uint8_t key = 0;
    return setup.active == 0 && setup.kind == 0 && LockSemaphore(object.setupLock, key) &&
           UnlockSemaphore(object.setupLock, key);
}

} // namespace

ScopedKey::ScopedKey(KeyedLock& lock, uint8_t& key, bool wanted)
    : lock_(lock), key_(key), kept_(holds(lock, key)), taken_(wanted && LockSemaphore(lock, key))
{}

ScopedKey::ScopedKey(const DRX40AXIS_typ* axis, uint8_t& list_key, Line line, bool during_setup)
    : ScopedKey(object_of(axis).parArrayLock, list_key, false)
{
    McObj& object = object_of(axis);
    if (!during_setup && object.setupLock.count != 0 && !end_left_setup(object))
        return;
    if (kept_) {
        taken_ = last_list_has_ended(object) && LockSemaphore(lock_, key_);
        return;
    }
    list_ = &object.parArrayLock;
    line_ = waits(key_) ? line_of(key_) : line;
    const McObjParArray& last = object.parArray.header;
    const bool answer_waits = lock_.count != 0 && lock_.awaited.sign[0] == &last.done && last.done != 0;
    taken_ = last_list_has_ended(object) && is_turn_of(*list_, key_, line_) && LockSemaphore(lock_, key_);
    if (!taken_)
        ask_again();
    else if (answer_waits)
        note_created_blocks(axis); // its holder is no longer called
}

ScopedKey::ScopedKey(const DRX40AXIS_typ* axis, KeyedLock& lock, uint8_t& key) : ScopedKey(lock, key)
{
    if (!taken_ || kept_)
        return;
    list_ = &object_of(axis).parArrayLock;
    line_ = Line::services;
    if (!is_turn_of(*list_, key_, line_))
        ask_again();
}

ScopedKey::~ScopedKey()
{
    if (!taken_ || kept_)
        return;
    UnlockSemaphore(lock_, key_);
    if (list_ != nullptr)
        stand_aside(*list_, key_, line_);
}

void ScopedKey::keep()
{
    kept_ = true;
    if (list_ == nullptr)
        return;
    leave_line(*list_, key_, line_);
    list_->served = line_;
}

void ScopedKey::ask_again()
{
    if (kept_)
        return;
    if (taken_)
        UnlockSemaphore(lock_, key_);
    taken_ = false;
    if (list_ != nullptr)
        wait_in_line(*list_, key_, line_);
}

void ScopedKey::ask_after_list()
{
    if (list_ != nullptr && list_->count != 0)
        ask_again();
}

} // namespace motion_library
