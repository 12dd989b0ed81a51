/// Downloads of parameter sequences, parameter tables and cam profiles. An axis has one request record for all of them,
/// so one runs at a time: its lock is taken with the request and held until the answer.
///
///     DataObjectRequest request(axis, block.DataObjectLockKey);
///     if (!request)
///         return Step::wait;
///     request.name_object(block.NameLatch);
///     request->index = block.IndexLatch;
///     if (request.send(ncCAM_DATA, ncDOWNLOAD, fb_id)) ...         // else built anew in the next call
///
/// In later calls the block asks `data_object_answer` until it is no longer `pending`, and notes what the drive has now. The
/// frame gives the lock back when the block ends; one that goes on calls `unlock_data_object`.
#pragma once

#include "frame/axis_request.h"
#include "frame/service_request.h"

#include "requests.h"

#include <cstdint>

namespace motion_library
{

/// A request under construction; it begins empty. It holds the lock of the record and the object lock, and is false when one
/// was refused. At the end of its scope it gives both back, except that the lock of the record stays held for a request
/// that is on its way.
class DataObjectRequest
{
public:
    DataObjectRequest(DRX40AXIS_typ* axis, uint8_t& key);

    explicit operator bool() const { return static_cast<bool>(access_); }
    ParDataObjRequest* operator->() const { return &record_; }

    /// Takes the data from a data object. No more of the name is read than the record holds, which is 11 characters.
    void name_object(const char* name);

    /// Hands the request to the manager. Returns whether it was accepted.
    [[nodiscard]] bool send(uint16_t subject, uint16_t action, uint16_t fb_id);

private:
    AxisRequest access_;
    ParDataObjRequest& record_;
};

/// Returns the answer to the axis's last request, for the holder of the lock.
ServiceAnswer data_object_answer(const DRX40AXIS_typ* axis);

/// Gives the lock of the axis's request record back.
void unlock_data_object(const DRX40AXIS_typ* axis, uint8_t& key);

} // namespace motion_library
