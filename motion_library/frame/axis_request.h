/// A request to the manager that is no list under construction: a single parameter, a list to read, a coupling, a data
/// object. A keyed lock guards the record of each from its first field to the answer, and the object lock guards the one
/// place in the axis structure where all of them are handed over.
#pragma once

#include "frame/scoped_key.h"

#include <cstdint>

namespace motion_library
{

struct McObj;

/// Starts an NC action that needs no list, under the object lock. It does not wait for the list lock, but in line with those who
/// do: a display that polls would else keep the manager busy whenever the block is called. Returns as `McNcaction`.
uint16_t act_in_turn(const AxisLock&, DRX40AXIS_typ* axis, uint8_t& list_key, uint16_t subject,
                     uint16_t action, uint16_t fb_id);

/// Holds a keyed lock and the object lock, and is false when one was refused. At the end of its scope it gives both
/// back, except that the keyed lock stays held for a request that is on its way.
class AxisRequest
{
public:
    /// Passes the list gate and takes the list lock. While the drive sets itself up, only a request with `during_setup`
    /// passes.
    AxisRequest(DRX40AXIS_typ* axis, uint8_t& list_key, Line line = Line::services,
                bool during_setup = false);
    /// Takes the lock of a record other than the parameter list.
    AxisRequest(DRX40AXIS_typ* axis, KeyedLock& lock, uint8_t& key);
    ~AxisRequest();

    explicit operator bool() const { return locked_; }
    DRX40AXIS_typ& axis() const { return *axis_; }

    /// Gives the locks back because the manager is busy. The block keeps its turn.
    void ask_again();

    /// Hands the record to the manager, which answers in `signs` (see `await_answer`). Returns whether it was accepted; every
    /// refusal is worth another try.
    template <class... Signs>
    [[nodiscard]] bool send(uint16_t subject, uint16_t action, void* record, uint16_t fb_id,
                            const Signs&... signs)
    {
        if (!hand_over(subject, action, record, fb_id))
            return false;
        await_answer(key_.lock(), signs...);
        return true;
    }

    /// Sends, as `send` does, the axis's own list header, which the caller has filled.
    [[nodiscard]] bool send_list(uint16_t action, uint16_t fb_id);

private:
    bool hand_over(uint16_t subject, uint16_t action, void* record, uint16_t fb_id);
    void give_object_locks_back();

    DRX40AXIS_typ* axis_;
    ScopedKey key_;
    bool locked_;
    McObj* other_ = nullptr; ///< the channel's other axis, when its object lock is held too
};

} // namespace motion_library
