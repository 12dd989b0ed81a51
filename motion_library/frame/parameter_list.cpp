#include "frame/parameter_list.h"

#include "state/library_records.h"

#include "error_numbers.h"

#include <cstring>

namespace motion_library
{

namespace
{

/// A stop, an error or `MC_Power` can come between a block's own checks and its list.
bool may_move(const McObj& object)
{
    return object.axisState != state_stopping && object.axisState != state_error_stop &&
           object.axisState != state_disabled;
}

} // namespace

uint16_t McNcaction(const DRX40AXIS_typ* axis, uint16_t subject, uint16_t action, uint16_t fb_id)
{
    nc_object* object = axis->head.nc_object;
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

bool list_is_free(const McObj& object)
{
    const McObjParArray& last = object.parArray.header;
    return (last.processed != 0 || last.error != 0 || last.refused != 0) && object.setupLock.count == 0;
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

ParameterList::ParameterList(DRX40AXIS_typ* axis, uint8_t& key) : axis_(axis), key_(key), locked_(false)
{
    if (!list_is_free(object_of(axis)) || !lockMcObjParArray(axis, key))
        return;
    locked_ = lockMcObj(axis);
    if (!locked_)
        unlockMcObjParArray(axis, key);
}

ParameterList::~ParameterList()
{
    if (!locked_)
        return;
    unlockMcObj(axis_);
    if (!sent_)
        unlockMcObjParArray(axis_, key_);
}

uint16_t ParameterList::send(ListKind kind, uint16_t fb_id, uint16_t action, uint16_t tail)
{
    if (count_ > list_capacity)
        return error::parameter_list_failed;

    const bool movement = kind == ListKind::movement || kind == ListKind::movement_no_shadows;
    if (movement && !may_move(object_of(axis_)))
        return action_status::busy;
    const bool shadows = kind == ListKind::movement || kind == ListKind::setup;
    ParameterListArea& list = object_of(axis_).parArray;
    list.header.length = count_ * sizeof(par_entry_shadow);
    list.header.entries = list.entry;
    list.header.tailCount = tail;
    list.header.flagWord = movement ? par_list_flag::movement : par_list_flag::tail_count;
    list.header.mode = shadows ? par_list_mode::library_shadow : par_list_mode::library;
    axis_->service.data_address = &list.header;

    const uint16_t result = McNcaction(axis_, ncPAR_LIST, action, fb_id);
    sent_ = result == action_status::accepted;
    return result;
}

uint16_t request_parameter(DRX40AXIS_typ* axis, uint16_t action, uint16_t par_id, void* value, uint16_t fb_id)
{
    axis->service.data_address = value;
    axis->service.par_id = par_id;
    axis->service.answer = service_answer::pending;
    return McNcaction(axis, ncSERVICE, action, fb_id);
}

} // namespace motion_library
