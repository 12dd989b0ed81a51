/*
 * Books instances of drive function blocks per channel and finds them again. Each kind has one
 * record that fills from instance 7 down, so a count of used instances is enough to tell where the
 * free ones begin. A caller normally searches first and books only when nothing is found; the
 * owner id written back at the first booking is what later searches match.
 */
#include "state/drive_block_pool.h"

#include "state/library_records.h"

#include "error_numbers.h"

#include <atomic>

namespace motion_library
{

namespace
{

/// Returns an owner id that the channel has not seen yet, or 0.
uint8_t draw_owner_id(const McObj& object)
{
    const OwnerIds& seen = object.mcMod->dfxOwners;
    // The lock of the pool guards only one channel.
    uint8_t id = std::atomic_ref(object.mcList->dfxOwnerCounter)++;
    // The increment comes before the test, so a counter of 0 yields id 1. The 256 tries let the
    // byte wrap through every value once, so 0 means that no id is left.
    for (size_t tries = 0; tries < seen.size(); ++tries) {
        if (++id != 0 && id != free_trigger_slot && !seen[id])
            return id;
    }
    return 0;
}

} // namespace

uint16_t SelectDfxResource(const DRX40AXIS_typ* axis, uint16_t kind, DfxResource*& record)
{
    if (kind < 1 || kind > drive_block_kinds)
        return error::dfx_type_invalid;
    record = &object_of(axis).mcMod->dfx[kind - 1];
    return 0;
}

uint16_t DfxAlloc(uint8_t* owner, const DRX40AXIS_typ* axis, uint8_t fb_id, uint16_t kind, uint8_t count,
                  uint16_t& index)
{
    // 0 is also a valid instance, so only the return value tells success from failure.
    index = 0;
    if (count > pool_instances)
        return error::dfx_count_not_available;
    DfxResource* record = nullptr;
    if (const uint16_t error = SelectDfxResource(axis, kind, record))
        return error;
    if (pool_instances - record->used < count)
        return error::dfx_not_available;

    // The id is settled before anything is booked, so a failure here leaves the instances
    // untouched. An id brought from another channel is marked as seen here too.
    if (owner != nullptr) {
        if (*owner == 0)
            *owner = draw_owner_id(object_of(axis));
        if (*owner == 0)
            return error::dfx_not_available;
        object_of(axis).mcMod->dfxOwners[*owner] = true;
    }
    // With 2 used and a count of 3, this books 5, 4 and 3, and the index becomes 3.
    for (int booked = 0; booked < count; ++booked) {
        const int instance = pool_instances - ++record->used;
        record->owner[instance] = owner != nullptr ? *owner : 0;
        record->fbId[instance] = fb_id;
        record->axis[instance] = axis;
    }
    index = static_cast<uint16_t>(pool_instances - record->used);
    return 0;
}

uint16_t DfxFind(const uint8_t* owner, const DRX40AXIS_typ* axis, uint8_t fb_id, uint16_t kind, uint8_t count,
                 uint16_t& index)
{
    index = 0;
    if (count > pool_instances)
        return error::dfx_count_not_available;
    DfxResource* record = nullptr;
    if (const uint16_t error = SelectDfxResource(axis, kind, record))
        return error;

    const auto matches = [&](int instance) {
        return record->fbId[instance] == fb_id && record->axis[instance] == axis &&
               (owner == nullptr || record->owner[instance] == *owner);
    };
    // In an empty pool this is 8, so both loops end at once and the result is `not_booked`.
    const int lowest = pool_instances - record->used;
    int instance = pool_instances - 1;
    while (instance >= lowest && !matches(instance))
        --instance;
    // Only the topmost unbroken run counts, and its length must equal the count.
    int found = 0;
    while (instance - found >= lowest && matches(instance - found))
        ++found;

    if (found == 0)
        return not_booked;
    if (found != count)
        return error::dfx_count_not_available;
    index = static_cast<uint16_t>(instance - found + 1);
    return 0;
}

uint16_t DfxFindAlloc(uint8_t* owner, const DRX40AXIS_typ* axis, uint8_t fb_id, uint16_t kind, uint8_t count,
                      uint16_t& index)
{
    const uint16_t result = DfxFind(owner, axis, fb_id, kind, count, index);
    // Other errors are passed on, so a differing count never books a second set.
    return result == not_booked ? DfxAlloc(owner, axis, fb_id, kind, count, index) : result;
}

} // namespace motion_library
