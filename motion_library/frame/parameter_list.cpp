#include "frame/parameter_list.h"

#include "frame/hand_over.h"
#include "frame/other_writers.h"
#include "state/library_records.h"

#include "error_numbers.h"

#include <cstring>
#include <span>

namespace motion_library
{

namespace
{

/// Notes what the entries change beside their own shadows.
void note_further_changes(McObj& object, uint16_t count, bool shadows)
{
    for (const par_entry_shadow& entry : std::span(object.parArray.entry, count)) {
        note_entry(object, entry.par_id, shadows && entry.shadow != nullptr);
        if (entry.par_id == par_id(object, Slot::automat_lock)) {
            object.automat.lock = entry.value[0];
            object.automat.writerLock = false;
            object.automat.wasLocked |= entry.value[0] != 0;
        }
    }
}

} // namespace

uint16_t McNcaction(const DRX40AXIS_typ* axis, uint16_t subject, uint16_t action, uint16_t fb_id)
{
    return McNcaction(axis->head, subject, action, fb_id);
}

uint16_t McNcaction(const nc_user_head& structure, uint16_t subject, uint16_t action, uint16_t fb_id)
{
    nc_object* object = structure.nc_object;
    if (object->self != object)
        return action_status::object_invalid;
    if (object->busy != 0)
        return action_status::busy;
    if (object->module->mc_ncaction == nullptr)
        return action_status::no_action_function;
    return object->module->mc_ncaction(object, subject, action, fb_id);
}

uint8_t enterNewParamValueToParList(const DRX40AXIS_typ* axis, uint16_t& count, const void* value,
                                    void* shadow, uint8_t type, uint16_t par_id)
{
    return enterNewParamValueToParListForce(axis, count, value, shadow, type, par_id, 0);
}

uint8_t enterNewParamValueToParListForce(const DRX40AXIS_typ* axis, uint16_t& count, const void* value,
                                         void* shadow, uint8_t type, uint16_t par_id, uint8_t force)
{
    if (force == 0 && std::memcmp(value, shadow, type) == 0)
        return 0;
    if (count >= list_capacity) {
        count = list_capacity + 1;
        return 1;
    }
    par_entry_shadow& entry = object_of(axis).parArray.entry[count++];
    entry = {.par_id = par_id, .shadow = shadow, .width = type};
    std::memcpy(entry.value, value, type);
    return 1;
}

bool last_list_has_ended(const McObj& object)
{
    const McObjParArray& last = object.parArray.header;
    return last.processed != 0 || last.error != 0 || last.refused != 0;
}

std::span<const par_entry_shadow> own_entries(const McObj& object)
{
    const ParameterListArea& list = object.parArray;
    if (list.header.entries != list.entry)
        return {};
    return {list.entry, list.header.length / sizeof(list.entry[0])};
}

ListAnswer list_answer(const DRX40AXIS_typ* axis)
{
    const McObjParArray& list = object_of(axis).parArray.header;
    if (list.done != 0)
        return ListAnswer::done;
    if (list.error != 0)
        return ListAnswer::error;
    return list.refused != 0 ? ListAnswer::refused : ListAnswer::pending;
}

void await_list_answer(McObj& object)
{
    const McObjParArray& list = object.parArray.header;
    await_answer(object.parArrayLock, list.done, list.error, list.refused);
}

ParameterList::ParameterList(DRX40AXIS_typ* axis, uint8_t& key, Line line, uint8_t stop_mark,
                             std::optional<uint32_t> hand_over)
    : axis_(axis), key_(axis, key, line), stop_mark_(stop_mark), locked_(key_ && lockMcObj(axis))
{
    if (locked_ && hand_over && *hand_over != hand_over_mark(object_of(axis))) {
        unlockMcObj(axis);
        locked_ = false;
    }
    if (locked_)
        void_doubtful_shadows(object_of(axis));
    else
        key_.ask_again();
}

ParameterList::~ParameterList()
{
    if (locked_)
        unlockMcObj(axis_);
}

uint16_t ParameterList::room() const { return count_ < list_capacity ? list_capacity - count_ : 0; }

Sent ParameterList::send(ListKind kind, uint16_t fb_id, uint16_t action, uint16_t tail)
{
    if (count_ > list_capacity) {
        error_ = error::parameter_list_failed;
        return Sent::too_long;
    }
    McObj& object = object_of(axis_);
    const bool movement = kind == ListKind::movement || kind == ListKind::movement_no_shadows;
    if (movement && is_stopped(object, stop_mark_)) // since the block's own checks
        return Sent::axis_stopped;
    const bool shadows = kind == ListKind::movement || kind == ListKind::setup;
    ParameterListArea& list = object.parArray;
    list.header.length = count_ * sizeof(par_entry_shadow);
    list.header.entries = list.entry;
    list.header.tailCount = tail;
    list.header.flagWord = movement ? par_list_flag::movement : par_list_flag::tail_count;
    list.header.mode = shadows ? par_list_mode::library_shadow : par_list_mode::library;
    axis_->service.data_address = &list.header;

    const uint16_t result = McNcaction(axis_, ncPAR_LIST, action, fb_id);
    if (result == action_status::busy) {
        key_.ask_again();
        return Sent::later;
    }
    if (result != action_status::accepted) {
        error_ = result;
        return Sent::rejected;
    }
    key_.keep();
    await_list_answer(object);
    note_further_changes(object, count_, shadows);
    return Sent::accepted;
}

uint16_t request_parameter(DRX40AXIS_typ* axis, uint16_t action, uint16_t par_id, void* value, uint16_t fb_id)
{
    axis->service.data_address = value;
    axis->service.par_id = par_id;
    axis->service.answer = service_answer::pending;
    const uint16_t result = McNcaction(axis, ncSERVICE, action, fb_id);
    if (result == action_status::accepted)
        await_answer(object_of(axis).parArrayLock, axis->service.answer);
    return result;
}

} // namespace motion_library
