/*
 * Keeps the order in which blocks get the list lock of an axis, without ever blocking a caller. A
 * block is recognised by the address of its key, while the value of the key tells in which line it
 * stands. Places are claimed through a bit mask and published by storing the key, so tasks may
 * interrupt each other at any step. Searching a line also clears out places whose owners have
 * stopped asking.
 */
#include "state/list_line.h"

#include "state/library_state.h"

#include <atomic>
#include <bit>

namespace motion_library
{

namespace
{

using Place = WaitingLine::Place;

/// Calls `is_it` with each place that has an owner, until that returns true. Returns that place, or 0.
template <class Condition>
Place* find_place(WaitingLine& line, Condition is_it)
{
    // Clearing the lowest set bit in each pass visits the taken places by index, not by rank.
    for (uint32_t left = line.taken; left != 0; left &= left - 1) {
        Place& place = line.place[std::countr_zero(left)];
        // A place can be taken and still have no key, between `take_place` and the end of
        // `enter_line`; it is skipped.
        const uint8_t* const owner = std::atomic_ref(place.key).load();
        if (owner != nullptr && is_it(place, owner))
            return &place;
    }
    return nullptr;
}

Place* place_of(WaitingLine& line, const uint8_t& key)
{
    return find_place(line, [&](const Place&, const uint8_t* owner) { return owner == &key; });
}

/// Returns a place that the others don't see yet, or 0.
Place* take_place(WaitingLine& line)
{
    const std::atomic_ref taken(line.taken);
    uint32_t before = taken;
    do {
        // With all bits set, adding 1 would wrap to 0 and there would be no free bit to claim.
        if (before == UINT32_MAX)
            return nullptr;
    } while (!taken.compare_exchange_weak(before, before | (before + 1)));
    // The lowest clear bit was claimed: 0b0111 becomes 0b1111, and its three trailing ones give
    // index 3.
    return &line.place[std::countr_one(before)];
}

/// Does nothing when the place has another owner by now.
void free_place(WaitingLine& line, Place& place, const uint8_t* owner)
{
    // The key goes before the bit, so nobody can claim a place that still shows its old owner.
    if (std::atomic_ref(place.key).compare_exchange_strong(owner, nullptr))
        std::atomic_ref(line.taken).fetch_and(~(uint32_t{1} << (&place - line.place)));
}

/// Returns whether somebody stands before `own`, or anybody at all if that is 0.
bool somebody_is_before(WaitingLine& line, const Place* own)
{
    return find_place(line, [&](Place& place, const uint8_t* owner) {
               // The signed difference survives overflow: 0xFFFFFFFF is before 0, as the
               // difference is -1. A block is not before itself, as 0 shows.
               if (own != nullptr && static_cast<int32_t>(place.number - own->number) >= 0)
                   return false;
               if (!has_passed(place.last_ask, longest_pause))
                   return true;
               free_place(line, place, owner);
               return false;
           }) != nullptr;
}

/// Returns false when all places are taken.
bool enter_line(WaitingLine& line, const uint8_t& key)
{
    Place* const place = take_place(line);
    if (place == nullptr)
        return false;
    place->last_ask = p_nc_list->cycle_time_stamp;
    place->asks = true;
    // Number and time must be complete before the key makes the place visible.
    place->number = std::atomic_ref(line.last_number).fetch_add(1);
    std::atomic_ref(place->key).store(&key); // the others see it from now on
    return true;
}

WaitingLine& line_in(ListLock& lock, Line line) { return lock.line[static_cast<int>(line)]; }

} // namespace

bool is_waited_for(ListLock& lock, Line line) { return somebody_is_before(line_in(lock, line), nullptr); }

bool is_turn_of(ListLock& lock, const uint8_t& key, Line line)
{
    const Line other = line == Line::services ? Line::movements : Line::services;
    if (lock.served == line && is_waited_for(lock, other))
        return false;
    WaitingLine& own = line_in(lock, line);
    return !somebody_is_before(own, place_of(own, key));
}

void wait_in_line(ListLock& lock, uint8_t& key, Line line)
{
    WaitingLine& own = line_in(lock, line);
    if (Place* const place = place_of(own, key)) {
        place->last_ask = p_nc_list->cycle_time_stamp;
        place->asks = true;
    } else if (!enter_line(own, key)) {
        // The line is full, so the key does not become a waiting one.
        return;
    }
    key = waiting_key(line);
}

void keep_place_for_next(ListLock& lock, const uint8_t& key, Line line)
{
    // Leaving first means a new number, behind those already waiting.
    leave_line(lock, key, line);
    enter_line(line_in(lock, line), key);
}

void leave_line(ListLock& lock, const uint8_t& key, Line line)
{
    WaitingLine& own = line_in(lock, line);
    if (Place* const place = place_of(own, key))
        free_place(own, *place, &key);
}

bool has_place(ListLock& lock, const uint8_t& key)
{
    return place_of(line_in(lock, line_of(key)), key) != nullptr;
}

void stand_aside(ListLock& lock, uint8_t& key, Line line)
{
    if (Place* const place = place_of(line_in(lock, line), key)) {
        place->asks = false;
        key = waiting_key(line);
    }
}

void expect_request(ListLock& lock, const uint8_t& key)
{
    if (Place* const place = place_of(line_in(lock, line_of(key)), key))
        place->asks = false;
}

void leave_line_unless_asked(ListLock& lock, uint8_t& key)
{
    const Place* const place = place_of(line_in(lock, line_of(key)), key);
    if (place != nullptr && place->asks)
        return;
    // The key names the line, so it is cleared last.
    leave_line(lock, key, line_of(key));
    key = 0;
}

} // namespace motion_library
