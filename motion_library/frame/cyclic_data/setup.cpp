/*
 * Books slots in an axis's cyclic data area, names them to the drive in a parameter list, and
 * marks them valid once the drive has taken that list; read slots also wait until every record has
 * been served. Each call does one step and the block's state keeps the place, so a step that
 * cannot go on returns `busy` and is entered again. The cyclic lock is held from the booking until
 * the set-up ends or has to begin anew; a read set-up gives the list lock back earlier, as soon as
 * its list is done. When a list cannot be sent or is not taken, slots are taken back first and the
 * cyclic lock is released afterwards.
 */
#include "frame/cyclic_data/setup.h"

#include "frame/axis_request.h"
#include "frame/cyclic_data/packing.h"
#include "frame/cyclic_data/slots.h"
#include "frame/cyclic_data/values.h"
#include "frame/hand_over.h"
#include "frame/parameter_list.h"
#include "frame/service_request.h"
#include "state/library_records.h"

#include "cyclic_data.h"
#include "error_numbers.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <optional>
#include <span>
#include <type_traits>

namespace motion_library
{

namespace
{

// Comes after all changes to the slots in its callers, because booking and taking back rely on the
// cyclic lock.
template <class Request>
void release_locks(Request& request)
{
    unlockMcObjParArray(request.axis, request.listKey);
    unlockCyclData(request.axis, request.cyclicKey);
}

// Leaves the number in the request and returns the matching result, so that a step can end with a
// single return.
template <class Request>
SetupResult fail(Request& request, uint16_t error)
{
    request.errorId = error;
    return SetupResult::error;
}

/// Returns the entries before the first one without a parameter.
template <class Request>
auto entries(Request& request)
{
    // With the parameters {A, B, 0, C} the span holds A and B, and C is not booked. Without a 0 it
    // holds the whole array; a 0 in front makes it empty.
    auto end = std::ranges::find(request.entry, 0, [](const auto& entry) { return entry.parId; });
    return std::span(std::begin(request.entry), end);
}

// Also serves a set-up that has booked only some of its entries: `CyclicReadDealloc` leaves valid
// slots alone, and its errors for entries that were not booked are ignored.
void take_back(const CyclicReadRequest& request)
{
    // Runs backwards because only the last slot of a record can be freed. With A and B booked in
    // this order in one record, A could not go before B.
    for (int i = setup_entries - 1; i >= 0; --i) {
        if (request.entry[i].parId != 0)
            CyclicReadDealloc(request.axis, request.entry[i].parId, request.mode);
    }
}

/// Takes back the write slots from `first` on.
void take_back_writes(const DRX40AXIS_typ* axis, int first)
{
    const CyclicDataArea& data = object_of(axis).mcMod->cyclic;
    // Goes from the highest slot down, as a slot with a used one behind it is not freed. With 5
    // slots in use and `first` 3, slot 4 goes and then slot 3. Slots that are already valid stay.
    for (int slot = data.writeSlotsInUse - 1; slot >= first; --slot)
        CyclicWriteDealloc(axis, data.writeSlot[slot].parId);
}

/// Looks the user's parameter up and takes its size. Returns nothing when the set-up may go on.
template <class Request>
std::optional<SetupResult> check_user_parameter(Request& request)
{
    DRX40AXIS_typ* axis = request.axis;
    auto& entry = request.entry[0];
    if (object_of(axis).mcMod->cyclic.cyclicConfigured != CyclicSetup::done)
        return SetupResult::busy;
    if (entry.parId == 0)
        return fail(request, error::input_parameter_invalid);

    // Without access, or while the type is not known yet, the result is `busy` and the next call
    // asks again.
    AxisRequest access(axis, request.listKey, request.line);
    const std::optional<ParameterType> type = access ? parameter_type(access, entry.parId) : std::nullopt;
    if (!type)
        return SetupResult::busy;
    if (!type->matches(*request.expectedType))
        return fail(request, error::parid_type_wrong);
    // Lets a length of 3 pass; the allocation refuses it later with the same error, as it takes
    // only 1, 2 and 4.
    if (type->length > sizeof(uint32_t))
        return fail(request, error::parid_size_not_supported);
    entry.size = static_cast<uint8_t>(type->length);
    return std::nullopt;
}

/// Returns nothing while the block has the claim, or an earlier command to look after; else the result that ends its set-up.
std::optional<SetupResult> check_command(CyclicReadRequest& request, uint16_t fb_id)
{
    const McObj& object = object_of(request.axis);
    if (object.axisState == state_error_stop)
        return fail(request, error::drive_error);
    if (!is_claimed(object, fb_id, *request.token) && !is_commanded(object, fb_id, *request.token))
        return SetupResult::aborted;
    return std::nullopt;
}

/// Copies the newest value that has arrived to the entry's variable. From then on the packing does so.
void deliver(const CyclicReadRequest& request, const CyclicReadEntry& entry)
{
    const CyclicReadSlot* slot = own_slot(request.axis, entry.parId, *entry.valueOffset, request.mode);
    if (slot == nullptr || entry.destination == nullptr)
        return;
    const void* value = value_of(request.axis, *slot);
    // If the cycle interrupts between reading the value and storing it, the packing has put the
    // newer value into the variable and the older one is then stored over it. The comparison
    // notices this and copies again.
    do { // a cycle in between may have brought a newer one
        copy_value(entry.destination, value, slot->size);
    } while (std::memcmp(entry.destination, value, slot->size) != 0);
}

/// Books the entry and adds what the drive does not know yet.
uint16_t book(const CyclicReadRequest& request, const CyclicReadEntry& entry, ParameterList& list)
{
    ReadPlace place = {};
    const uint16_t error =
        CyclicReadAlloc(request.axis, entry.parId, entry.size, entry.destination, place, request.mode);
    if (error != 0)
        return error;
    *entry.valueOffset = place.valueOffset;
    // A valid slot is known to the drive from an earlier set-up, so it adds nothing to the list,
    // and its value can be delivered at once.
    if (place.valid != 0) {
        deliver(request, entry);
        return 0;
    }
    if (request.mode != cyclic_read_mode::every_cycle) {
        add_read_entry(list, place.record, place.entry, entry.parId);
        return 0;
    }
    // Each record is filled on its own, so the parameter may have slot 2 in one record and slot 0
    // in the next. The place is therefore looked up for each record. The search finds it, since
    // the allocation succeeds only when every record holds the parameter.
    const McObj& object = object_of(request.axis);
    const McCycLayout& layout = *object.mcNode->layout;
    for (uint8_t record = 0; record < layout.records; ++record) {
        const CyclicReadSlot* slots = &object.mcMod->cyclic.readSlot[record * layout.recordEntries];
        const CyclicReadSlot* slot = std::find_if(slots, slots + layout.recordEntries,
                                                  [&](auto& s) { return s.parId == entry.parId; });
        add_read_entry(list, record, static_cast<uint8_t>(slot - slots), entry.parId);
    }
    return 0;
}

/// Has the drive find the user's value as soon as it takes the slot. A block that brings its values itself ends a variable that
/// fed the slot before.
void feed(const CyclicWriteRequest& request, const CyclicWriteEntry& entry, uint8_t index)
{
    CyclicWriteSlot& slot = object_of(request.axis).mcMod->cyclic.writeSlot[index];
    // The initial variable goes before the source. With neither, the value that stands in the slot
    // is left as it is.
    if (const void* value = entry.initial != nullptr ? entry.initial : slot.source)
        put_value(request.axis, slot, value, true);
    if (entry.initial != nullptr)
        slot.source = nullptr;
}

// Adds nothing to the list itself: `add_open_writes` does so after all entries are booked, in the
// order of the slots, on which `list_failed` relies.
uint16_t book(const CyclicWriteRequest& request, const CyclicWriteEntry& entry, ParameterList&)
{
    uint8_t slot = 0;
    uint8_t valid = 0;
    const uint16_t error = CyclicWriteAlloc(request.axis, entry.parId, entry.size, entry.source, slot, valid);
    if (error != 0)
        return error;
    if (entry.slotIndex != nullptr)
        *entry.slotIndex = slot;
    feed(request, entry, slot);
    return 0;
}

/// Tells the drive also of the slots that lost set-ups have left: it has them already, or needs them in front of the new ones.
void add_open_writes(const DRX40AXIS_typ* axis, ParameterList& list)
{
    const CyclicWriteSlot* const first = object_of(axis).mcMod->cyclic.writeSlot;
    for_each_open_write(axis, [&](const CyclicWriteSlot& slot) {
        // Two list entries per slot, index and then parameter. `entries_of_slot` in `list_failed`
        // must match this number.
        list.set(parid::cyclic_to_drive_index, static_cast<uint8_t>(&slot - first));
        list.set(parid::cyclic_to_drive_parid, slot.parId);
    });
}

/// Books all entries and sends the list. Both keyed locks stay held while the list is on its way.
template <class Request>
SetupResult configure(Request& request, uint16_t fb_id, uint8_t next_state)
{
    ParameterList list(request.axis, request.listKey, request.line);
    // The cyclic lock is asked for only when the list is available, so this return leaves no
    // booking behind.
    if (!list || !begin_booking(request.axis, request.cyclicKey))
        return SetupResult::busy;

    constexpr bool writes = std::is_same_v<Request, CyclicWriteRequest>;
    // Slots below this number belong to earlier set-ups and stay when this one fails.
    const int writes_before = object_of(request.axis).mcMod->cyclic.writeSlotsInUse;
    // Up to the sending, `busy` means that no entry has failed.
    SetupResult result = SetupResult::busy;
    for (auto& entry : entries(request)) {
        if (const uint16_t error = book(request, entry, list)) {
            result = fail(request, error);
            break;
        }
    }
    if constexpr (writes)
        add_open_writes(request.axis, list);
    // An empty list means that the drive already knows every slot, so the set-up ends without
    // asking it.
    if (result == SetupResult::busy && list.count() == 0) {
        result = SetupResult::done;
    } else if (result == SetupResult::busy) {
        const ListKind kind = request.asMovement ? ListKind::movement_no_shadows : ListKind::setup_no_shadows;
        switch (list.send(kind, fb_id)) {
        // Returns past the clean-up below: slots and cyclic lock must last until the drive has
        // answered.
        case Sent::accepted: request.state = next_state; return SetupResult::busy;
        // The result stays `busy` and the state is unchanged. The new slots are taken back below,
        // and the next call books them again.
        case Sent::later: break;
        case Sent::axis_stopped:
            result = object_of(request.axis).axisState == state_error_stop ? fail(request, error::drive_error)
                                                                           : SetupResult::aborted;
            break;
        default: result = fail(request, list.error()); break;
        }
    }
    if constexpr (writes) {
        if (result != SetupResult::done)
            take_back_writes(request.axis, writes_before);
    } else if (result != SetupResult::done) {
        take_back(request);
    }
    unlockCyclData(request.axis, request.cyclicKey);
    return result;
}

/// Ends a set-up whose list the drive has not taken.
SetupResult list_failed(CyclicReadRequest& request, ListAnswer answer)
{
    // The slots must go while the cyclic lock is still held; another set-up may book as soon as it
    // is released.
    take_back(request);
    release_locks(request);
    return answer == ListAnswer::refused ? SetupResult::aborted : fail(request, request.refusal);
}

/// The drive has the slots in front of the one that it has refused; the others go. When the refused one was left by a lost
/// set-up, the block begins again without it.
SetupResult list_failed(CyclicWriteRequest& request, ListAnswer answer)
{
    const McObj& object = object_of(request.axis);
    constexpr uint32_t entries_of_slot = 2;
    uint32_t last_entry = 0;
    const CyclicWriteSlot* refused = nullptr;
    // Visits the slots in the order in which `add_open_writes` listed them. A slot counts as taken
    // only when its last entry lies below `processed`: with `processed` 3, the first slot (last
    // entry 2) becomes valid and the second (last entry 4) is the refused one.
    for_each_open_write(request.axis, [&](CyclicWriteSlot& slot) {
        last_entry += entries_of_slot;
        if (last_entry < object.parArray.header.processed)
            slot.valid = 1;
        else if (refused == nullptr)
            refused = &slot;
    });
    // Stays true when no refused slot is found, so that the failure is reported and not tried
    // again.
    bool own = true;
    if (refused != nullptr) {
        own =
            std::ranges::any_of(entries(request), [&](auto& entry) { return entry.parId == refused->parId; });
        // Also frees the open slots behind the refused one, which the drive has not taken either.
        take_back_writes(request.axis, static_cast<int>(refused - object.mcMod->cyclic.writeSlot));
    }
    release_locks(request);
    if (answer == ListAnswer::refused)
        return SetupResult::aborted;
    if (own)
        return fail(request, request.refusal);
    // Both locks are free by now, so the next call starts with a new booking. Its list no longer
    // holds the refused parameter.
    request.state = cyclic_setup::write;
    return SetupResult::busy;
}

SetupResult configure_read(CyclicReadRequest& request, uint16_t fb_id)
{
    // Nothing is booked in this state yet, so the set-up can end here without taking anything
    // back.
    if (!request.triggerHeld)
        return SetupResult::released;
    if (request.newEdge)
        return SetupResult::restart;
    std::optional<SetupResult> refused;
    if (request.expectedType)
        refused = check_user_parameter(request);
    if (!refused && request.token)
        refused = check_command(request, fb_id);
    return refused ? *refused : configure(request, fb_id, cyclic_setup::read_list);
}

// Does not look at the trigger: when it falls while the list is on its way, the next state takes
// the slots back.
SetupResult wait_for_read_list(CyclicReadRequest& request)
{
    AxisLock lock(request.axis);
    const ListAnswer answer = lock ? list_answer(request.axis) : ListAnswer::pending;
    if (answer == ListAnswer::pending)
        return SetupResult::busy;
    if (answer != ListAnswer::done)
        return list_failed(request, answer);

    // Other lists may go to the drive while this set-up waits for the records. The cyclic lock
    // stays, so the booking cannot change meanwhile.
    unlockMcObjParArray(request.axis, request.listKey);
    CyclicDataArea& data = object_of(request.axis).mcMod->cyclic;
    // Taken only after the drive has the list, so that records served with the old contents do not
    // count.
    data.confirmationMark = cyclic_mark(request.axis);
    request.state = cyclic_setup::read_confirmation;
    return SetupResult::busy;
}

/// The slots count once the drive has served every record with the new contents.
SetupResult wait_for_confirmation(CyclicReadRequest& request)
{
    CyclicDataArea& data = object_of(request.axis).mcMod->cyclic;
    // Only the cyclic lock is left to release, as the list lock went back with the answer.
    if (!request.triggerHeld) {
        take_back(request);
        unlockCyclData(request.axis, request.cyclicKey);
        return SetupResult::released;
    }
    if (!every_record_served(request.axis, data.confirmationMark))
        return SetupResult::busy;

    SetupResult result = SetupResult::done;
    for (const CyclicReadEntry& entry : entries(request)) {
        // An error does not end the loop: the other entries are still confirmed and delivered, and
        // the request keeps the last error.
        if (const uint16_t error = CyclicReadValid(request.axis, entry.parId, request.mode))
            result = fail(request, error);
        deliver(request, entry);
    }
    unlockCyclData(request.axis, request.cyclicKey);
    return result;
}

SetupResult wait_for_write_list(CyclicWriteRequest& request)
{
    // Repeated in every call, so the slot follows the initial variable until the drive has
    // answered. The slot index comes from the block's record, where `book` has left it.
    for (const CyclicWriteEntry& entry : entries(request)) {
        if (entry.initial != nullptr)
            feed(request, entry, *entry.slotIndex);
    }
    AxisLock lock(request.axis);
    const ListAnswer answer = lock ? list_answer(request.axis) : ListAnswer::pending;
    if (answer == ListAnswer::pending)
        return SetupResult::busy;
    if (answer != ListAnswer::done)
        return list_failed(request, answer);

    // Confirms the slots of lost set-ups too, because the list has named them along with the
    // block's own.
    for_each_open_write(request.axis,
                        [&](const CyclicWriteSlot& slot) { CyclicWriteValid(request.axis, slot.parId); });
    release_locks(request);
    return SetupResult::done;
}

} // namespace

// Three list entries per slot: a parameter read in every cycle adds 12 when the layout has 4
// records.
void add_read_entry(ParameterList& list, uint8_t record, uint8_t place, uint16_t par_id)
{
    list.set(parid::cyclic_from_drive_record_index, record);
    list.set(parid::cyclic_from_drive_index, place);
    list.set(parid::cyclic_from_drive_parid, par_id);
}

SetupResult CyclicReadInit(CyclicReadRequest& request, uint16_t fb_id)
{
    switch (request.state) {
    case cyclic_setup::read: return configure_read(request, fb_id);
    case cyclic_setup::read_list: return wait_for_read_list(request);
    case cyclic_setup::read_confirmation: return wait_for_confirmation(request);
    default: return SetupResult::busy;
    }
}

// Has no trigger or token to watch, so a list that is on its way is followed until the drive
// answers.
SetupResult CyclicWriteInit(CyclicWriteRequest& request, uint16_t fb_id)
{
    if (request.state == cyclic_setup::write_list)
        return wait_for_write_list(request);
    if (request.state != cyclic_setup::write)
        return SetupResult::busy;
    if (request.expectedType) {
        if (const auto refused = check_user_parameter(request))
            return *refused;
    }
    return configure(request, fb_id, cyclic_setup::write_list);
}

} // namespace motion_library
