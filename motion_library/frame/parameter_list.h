/// How the library commands a drive: an NC action, mostly with a list of parameters that the drive takes in order.
///
/// A block sends a list in two steps. The first, in one call:
///
///     ParameterList list(axis, block.ListLockKey);
///     if (!list)
///         return Step::wait;                                    // somebody else's list is on its way
///     list.set(par_id(object, Slot::halt), deceleration);
///     if (list.send(ListKind::movement, fb_id::MC_Halt) != 0)
///         return Step::wait;                                    // the manager is busy: built anew in the next call
///
/// The second, in later calls, is `list_answer(axis)` until it is no longer `pending`, then `unlockMcObjParArray`.
#pragma once

#include "actions.h"

#include <cstdint>
#include <type_traits>

struct DRX40AXIS_typ;

namespace motion_library
{

struct McObj;

/// 0 accepted, 1 busy: try again in the next call, else an error. The result of the command comes later.
uint16_t McNcaction(const DRX40AXIS_typ* axis, uint16_t subject, uint16_t action, uint16_t fb_id);

/// Adds an entry to the axis's list, unless the drive has the value already (`shadow`). `type` is the value's width.
/// 1 = added. An entry that has no room makes `count` too large for the list; such a list is not sent.
uint8_t enterNewParamValueToParList(const DRX40AXIS_typ* axis, uint16_t& count, const void* value,
                                    void* shadow, uint8_t type, uint16_t par_id);
/// With `force`, the entry is added in any case; `shadow` may be 0 then.
uint8_t enterNewParamValueToParListForce(const DRX40AXIS_typ* axis, uint16_t& count, const void* value,
                                         void* shadow, uint8_t type, uint16_t par_id, uint8_t force);

/// The list gate: the axis's last list has ended, and its drive is not setting itself up.
bool list_is_free(const McObj&);

enum class ListAnswer : uint8_t
{
    pending,
    done,
    error,  ///< the reason stands in the axis's error list
    refused ///< a movement list that was not started
};
ListAnswer list_answer(const DRX40AXIS_typ* axis);

enum class ListKind : uint8_t
{
    movement, ///< starts a movement
    setup,    ///< shadows are updated
    setup_no_shadows,
    movement_no_shadows
};

/// A list under construction. It holds the gate, the list lock and the object lock; a failed one holds nothing.
/// At the end of its scope it gives back the object lock, and the list lock too unless the list is on its way.
class ParameterList
{
public:
    ParameterList(DRX40AXIS_typ* axis, uint8_t& key);
    ~ParameterList();
    ParameterList(const ParameterList&) = delete;
    ParameterList& operator=(const ParameterList&) = delete;

    explicit operator bool() const { return locked_; }
    uint16_t count() const { return count_; }

    template <class Value>
    void set(uint16_t par_id, const Value& value)
    {
        static_assert(std::is_trivially_copyable_v<Value> && sizeof(Value) <= 8);
        enterNewParamValueToParListForce(axis_, count_, &value, nullptr, sizeof(Value), par_id, 1);
    }

    /// Only when the drive has another value.
    template <class Value>
    void set_changed(uint16_t par_id, const std::type_identity_t<Value>& value, Value& shadow)
    {
        enterNewParamValueToParList(axis_, count_, &value, &shadow, sizeof(Value), par_id);
    }

    template <class Value>
    void set_always(uint16_t par_id, const std::type_identity_t<Value>& value, Value& shadow)
    {
        enterNewParamValueToParListForce(axis_, count_, &value, &shadow, sizeof(Value), par_id, 1);
    }

    /// As `McNcaction`; `error::parameter_list_failed` when the entries had no room. Busy also for a movement of an axis
    /// that has been stopped since the block looked: it finds out in its next call. The last `tail` entries wait until
    /// the drive has taken all others; the last one of a movement always does.
    uint16_t send(ListKind, uint16_t fb_id, uint16_t action = ncINIT, uint16_t tail = 0);

private:
    DRX40AXIS_typ* axis_;
    uint8_t& key_;
    uint16_t count_ = 0;
    bool locked_;
    bool sent_ = false;
};

/// Starts the transfer of one parameter through the axis structure; as `McNcaction`. Needs the list lock, which guards
/// the request fields too, and the object lock. The answer comes in `axis->service.answer`.
uint16_t request_parameter(DRX40AXIS_typ* axis, uint16_t action, uint16_t par_id, void* value,
                           uint16_t fb_id);

} // namespace motion_library
