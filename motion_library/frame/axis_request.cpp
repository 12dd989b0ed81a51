/*
 * Hands requests to the manager under two locks: a keyed lock for the record and the object lock
 * for the axis structure. An `AxisRequest` is usable only with both; `hand_over` then sends, and
 * the destructor gives the object locks back, while an accepted request keeps its keyed lock until
 * the answer. `act_in_turn` needs no list lock and only queues with those who want it.
 */
#include "frame/axis_request.h"

#include "frame/other_writers.h"
#include "frame/parameter_list.h"
#include "state/library_records.h"

namespace motion_library
{

uint16_t act_in_turn(const AxisLock&, DRX40AXIS_typ* axis, uint8_t& list_key, uint16_t subject,
                     uint16_t action, uint16_t fb_id)
{
    ListLock& lock = object_of(axis).parArrayLock;
    uint16_t status = action_status::busy;
    // `status` starts as busy, so a block whose turn has not come queues just like one that the
    // manager has refused. Every other status, errors included, leaves the line.
    if (is_turn_of(lock, list_key, Line::movements))
        status = McNcaction(axis, subject, action, fb_id);
    if (status == action_status::busy) {
        wait_in_line(lock, list_key, Line::movements);
        return status;
    }
    leave_line(lock, list_key, Line::movements);
    list_key = 0;
    lock.served = Line::movements;
    return status;
}

AxisRequest::AxisRequest(DRX40AXIS_typ* axis, uint8_t& list_key, Line line, bool during_setup)
    : axis_(axis), key_(axis, list_key, line, during_setup), locked_(key_ && lockMcObj(axis))
{
    if (!locked_)
        key_.ask_again();
}

AxisRequest::AxisRequest(DRX40AXIS_typ* axis, KeyedLock& lock, uint8_t& key)
    : axis_(axis), key_(axis, lock, key), locked_(key_ && lockMcObj(axis))
{
    if (!locked_)
        key_.ask_again();
}

AxisRequest::~AxisRequest() { give_object_locks_back(); }

// Clears both marks, so that the destructor unlocks nothing a second time after `ask_again`.
void AxisRequest::give_object_locks_back()
{
    if (locked_)
        unlockMcObj(axis_);
    if (other_ != nullptr)
        unlock(other_->objLock);
    locked_ = false;
    other_ = nullptr;
}

void AxisRequest::ask_again()
{
    give_object_locks_back();
    key_.ask_again();
}

bool AxisRequest::send_list(uint16_t action, uint16_t fb_id)
{
    McObj& object = object_of(axis_);
    if (!hand_over(ncPAR_LIST, action, &object.parArray.header, fb_id))
        return false;
    await_list_answer(object);
    return true;
}

bool AxisRequest::hand_over(uint16_t subject, uint16_t action, void* record, uint16_t fb_id)
{
    McObj& object = object_of(axis_);
    const bool writes = writes_for_others(subject, action);
    if (writes && other_ == nullptr) {
        // Tried once, without waiting: after a refusal the block's own locks go back too, so two
        // requests on the two axes of a channel can't block each other for good. Once taken, the
        // lock serves further requests in this scope.
        if (!try_lock(other_axis(object).objLock)) {
            ask_again();
            return false;
        }
        other_ = &other_axis(object);
    }
    axis_->service.data_address = record;
    const uint16_t status = McNcaction(axis_, subject, action, fb_id);
    if (status == action_status::accepted && writes)
        note_written_by_others(object, subject, action);
    if (status == action_status::accepted)
        key_.keep();
    else if (status == action_status::busy)
        key_.ask_after_list();
    return status == action_status::accepted;
}

} // namespace motion_library
