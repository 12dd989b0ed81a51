/*
 * Fills the one data object request of an axis under its lock, hands it to the manager and reads
 * the answer from the flags in the same record.
 */
#include "frame/data_object_request.h"

#include "state/library_records.h"

#include "actions.h"

#include <cstring>

namespace motion_library
{

DataObjectRequest::DataObjectRequest(DRX40AXIS_typ* axis, uint8_t& key)
    : access_(axis, object_of(axis).dataObjectLock, key), record_(object_of(axis).dataObjectRequest)
{
    // Without the lock the record may belong to a running request, so it stays untouched.
    if (access_)
        record_ = {};
}

void DataObjectRequest::name_object(const char* name)
{
    // The last byte is never copied, so the cleared record supplies the final zero.
    std::memcpy(record_.name, name, strnlen(name, sizeof(record_.name) - 1));
}

bool DataObjectRequest::send(uint16_t subject, uint16_t action, uint16_t fb_id)
{
    const uint8_t& done = action == ncINIT ? record_.init_done : record_.done;
    return access_.send(subject, action, &record_, fb_id, done, record_.error);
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
