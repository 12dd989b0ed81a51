#include "frame/data_object_request.h"

#include "state/library_records.h"

#include <cstring>

namespace motion_library
{

DataObjectRequest::DataObjectRequest(DRX40AXIS_typ* axis, uint8_t& key)
    : access_(axis, object_of(axis).dataObjectLock, key), record_(object_of(axis).dataObjectRequest)
{
    if (!access_)
        return;
    // The answer of the last request stays until the manager accepts this one.
    record_ = {.result = record_.result,
               .init_done = record_.init_done,
               .done = record_.done,
               .error = record_.error};
}

void DataObjectRequest::name_object(const char* name)
{
    std::memcpy(record_.name, name, strnlen(name, sizeof(record_.name) - 1));
}

bool DataObjectRequest::send(uint16_t subject, uint16_t action, uint16_t fb_id)
{
    // Starting a sequence clears only its own answer: the `done` of the download before must not pass for it.
    record_.done = 0;
    return access_.send(subject, action, &record_, fb_id);
}

ServiceAnswer data_object_answer(const DRX40AXIS_typ* axis)
{
    const ParDataObjRequest& record = object_of(axis).dataObjectRequest;
    if (record.error != 0)
        return ServiceAnswer::error;
    return record.done != 0 || record.init_done != 0 ? ServiceAnswer::done : ServiceAnswer::pending;
}

void unlock_data_object(const DRX40AXIS_typ* axis, uint8_t& key)
{
    UnlockSemaphore(object_of(axis).dataObjectLock, key);
}

} // namespace motion_library
