/// The locks that a block may hold from one call to the next, and the member of its record that takes the key of each.
/// The frame gives back all that a block holds when it ends, in whatever way, so a block has no unlock for a way out.
/// A new keyed lock gets a row here.
#pragma once

#include "frame/block_members.h"
#include "state/library_records.h"
#include "state/library_state.h"

namespace motion_library
{

/// A lock for which a block has a key, or waits.
struct HeldKey
{
    uint8_t& key;
    KeyedLock& lock;
    ListLock* list;            ///< in whose line the block may wait for it, 0 = none
    const DRX40AXIS_typ* axis; ///< the axis whose lock it is, 0 = the library's
    ShiftChannel* shift;       ///< the shift channel whose lock it is, else 0
};

inline ListLock* line_at(const DRX40AXIS_typ* axis)
{
    return axis != nullptr ? &object_of(axis).parArrayLock : nullptr;
}

// clang-format off
/// Each row names the member of the record, the axis whose lock it is, and the lock.
#define HELD_KEYS(KEY) \
    KEY(ListLockKey,            axis,    object_of(axis).parArrayLock) \
    KEY(CyclicLockKey,          axis,    object_of(axis).mcMod->cyclicLock) \
    KEY(SendLockKey,            axis,    object_of(axis).mcMod->sendLock) \
    KEY(ReceiveLockKey,         axis,    object_of(axis).mcMod->receiveLock) \
    KEY(SetupLockKey,           axis,    object_of(axis).setupLock) \
    KEY(DataObjectLockKey,      axis,    object_of(axis).dataObjectLock) \
    KEY(PowerMeterLockKey,      axis,    object_of(axis).mcMod->powerMeterLock) \
    KEY(VelocityControlLockKey, axis,    object_of(axis).mcMod->velocityControlLock) \
    KEY(CompensationLockKey,    axis,    object_of(axis).mcMod->compensationLock) \
    KEY(ShiftLockKey,           axis,    shift_channel(axis, fb_id).lock, &shift_channel(axis, fb_id)) \
    KEY(MasterListLockKey,      master,  object_of(master).parArrayLock) \
    KEY(MasterSendLockKey,      master,  object_of(master).mcMod->sendLock) \
    KEY(NetTraceLockKey,        nullptr, p_mc_list->traceLocks->networkTrace) \
    KEY(ParTraceLockKey,        nullptr, p_mc_list->traceLocks->parameterTrace) \
    KEY(MessageLockKey,         nullptr, p_mc_list->msgRecord->lock) \
    KEY(DataModuleLockKey,      nullptr, p_mc_list->parStructRecord->lock)
#define HAS(member, ...) || requires(Block block) { kept_of(block).member; }
/// Of a block that may have to wait for a lock or for an answer.
template <class Block> concept HasKeys = false HELD_KEYS(HAS);
#undef HAS
// clang-format on

/// Calls `visit` with a `HeldKey` for each key of the block that is not 0. `axis` and `master` are the latched ones.
template <class Block, class Visit>
void for_each_held_key(Block& block, [[maybe_unused]] const DRX40AXIS_typ* axis,
                       [[maybe_unused]] const DRX40AXIS_typ* master, [[maybe_unused]] uint16_t fb_id,
                       [[maybe_unused]] Visit visit)
{
    [[maybe_unused]] auto& kept = kept_of(block);
#define VISIT(member, owner, lock, ...)                                                                      \
    if constexpr (requires { kept.member; }) {                                                               \
        if (kept.member != 0)                                                                                \
            visit(HeldKey{kept.member, lock, line_at(owner), owner, __VA_ARGS__});                           \
    }
    HELD_KEYS(VISIT)
#undef VISIT
}

/// Clears the keys of a block whose locks are gone with the library's memory.
template <class Block>
void forget_keys(Block& block)
{
    [[maybe_unused]] auto& kept = kept_of(block);
#define FORGET(member, ...)                                                                                  \
    if constexpr (requires { kept.member; })                                                                 \
        kept.member = 0;
    HELD_KEYS(FORGET)
#undef FORGET
}

#undef HELD_KEYS

/// Gives a lock or a place in its line back, and clears the block's key.
inline void give_back(const HeldKey& held)
{
    if (waits(held.key))
        leave_line(*held.list, held.key, line_of(held.key));
    if (held.shift != nullptr)
        unlock(*held.shift, held.key);
    else
        UnlockSemaphore(held.lock, held.key);
}

} // namespace motion_library
