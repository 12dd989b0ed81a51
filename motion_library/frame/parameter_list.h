/// How the library commands a drive: an NC action, mostly with a list of parameters that the drive takes in order.
///
/// A block sends a list in two states. The first, in one call:
///
///     ParameterList list = call.list();
///     if (!list)
///         return Step::wait;                                    // somebody else's list is on its way
///     list.set(par_id(object, Slot::halt), deceleration);
///     return call.send(list, ListKind::movement, waiting);      // if the manager is busy, built anew in the next call
///
/// The second, in later calls, is `call.after_list` or `call.take_answer`.
#pragma once

#include "frame/scoped_key.h"

#include "actions.h"

#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <type_traits>

struct DRX40AXIS_typ;
struct nc_user_head;
struct par_entry_shadow;

namespace motion_library
{

struct McObj;

/// Starts an NC action. Returns 0, 1 for "try again in the next call", or an error. The result of the command comes later.
uint16_t McNcaction(const DRX40AXIS_typ* axis, uint16_t subject, uint16_t action, uint16_t fb_id);
/// Starts an NC action on any object of the manager: the network, a trace.
uint16_t McNcaction(const nc_user_head& structure, uint16_t subject, uint16_t action, uint16_t fb_id);

/// Adds an entry to the axis's list, unless the drive has the value already (`shadow`). `type` is the value's width.
/// Returns 1 when it is added. An entry that has no room makes `count` too large for the list; such a list is not sent.
uint8_t enterNewParamValueToParList(const DRX40AXIS_typ* axis, uint16_t& count, const void* value,
                                    void* shadow, uint8_t type, uint16_t par_id);
/// Adds an entry as `enterNewParamValueToParList` does, but with `force` in any case; `shadow` may be 0 then.
uint8_t enterNewParamValueToParListForce(const DRX40AXIS_typ* axis, uint16_t& count, const void* value,
                                         void* shadow, uint8_t type, uint16_t par_id, uint8_t force);

bool last_list_has_ended(const McObj&);

/// Returns the entries of the axis's last list, or none when they stand elsewhere: in the user's memory, or in a list to read.
std::span<const par_entry_shadow> own_entries(const McObj&);

/// What has become of the last list of an axis.
enum class ListAnswer : uint8_t
{
    pending,
    done,
    error,  ///< the reason stands in the axis's error list
    refused ///< a movement list that was not started
};
ListAnswer list_answer(const DRX40AXIS_typ* axis);

/// Whether a list starts a movement, and whether the manager updates the shadows of its entries.
enum class ListKind : uint8_t
{
    movement, ///< starts a movement
    setup,    ///< shadows are updated
    setup_no_shadows,
    movement_no_shadows
};

/// The action of every list that may hold parameters of drive blocks.
inline constexpr uint16_t with_drive_blocks = ncINIT | action_flag::library;

/// The result of handing a list to the manager.
enum class Sent : uint8_t
{
    accepted,
    later,        ///< the manager is busy: build the list anew in the next call
    axis_stopped, ///< a movement, and the axis is or has been stopped: it must not be sent later
    too_long,
    rejected ///< by the manager
};

/// Makes a shadow unknown, so that the next value is sent whatever it is. A float becomes NaN.
template <class Value>
void void_shadow(Value& shadow)
{
    std::memset(&shadow, 0xFF, sizeof(shadow));
}

/// A list under construction. It holds the gate, the list lock and the object lock; a failed one holds nothing, and its block
/// waits in line. At the end of its scope it gives back the object lock, and the list lock too unless the list is on its way
/// or the block held that lock before.
class ParameterList
{
public:
    /// With a `stop_mark`, a movement is not sent when the axis has been stopped since the mark was taken. With a
    /// `hand_over_mark` that is no longer the axis's, the list fails.
    ParameterList(DRX40AXIS_typ* axis, uint8_t& key, Line line = Line::services, uint8_t stop_mark = 0,
                  std::optional<uint32_t> hand_over = {});
    ~ParameterList();
    ParameterList(const ParameterList&) = delete;
    ParameterList& operator=(const ParameterList&) = delete;

    explicit operator bool() const { return locked_; }
    uint16_t count() const { return count_; }
    /// Returns how many more entries fit.
    uint16_t room() const;

    /// Notes that the list changes a value in the drive without an entry for it. Starts at a speed are known to do so.
    template <class Value>
    void overwrites(Value& shadow)
    {
        void_shadow(shadow);
    }

    /// Adds an entry without a shadow. The value must have the width of the parameter.
    template <class Value>
    void set(uint16_t par_id, const Value& value)
    {
        static_assert(is_drive_value<Value>);
        enterNewParamValueToParListForce(axis_, count_, &value, nullptr, sizeof(Value), par_id, 1);
    }

    /// Adds the entry only when the drive has another value.
    template <class Value>
    void set_changed(uint16_t par_id, const std::type_identity_t<Value>& value, Value& shadow)
    {
        static_assert(is_drive_value<Value>);
        enterNewParamValueToParList(axis_, count_, &value, &shadow, sizeof(Value), par_id);
    }

    /// Adds the entry in any case, with its shadow.
    template <class Value>
    void set_always(uint16_t par_id, const std::type_identity_t<Value>& value, Value& shadow)
    {
        static_assert(is_drive_value<Value>);
        enterNewParamValueToParListForce(axis_, count_, &value, &shadow, sizeof(Value), par_id, 1);
    }

    /// Hands the list to the manager. The last `tail` entries wait until the drive has taken all others; the last one
    /// of a movement always does.
    Sent send(ListKind, uint16_t fb_id, uint16_t action = ncINIT, uint16_t tail = 0);
    /// Returns the error number of a list that was too long or rejected.
    uint16_t error() const { return error_; }

private:
    /// A drive has no doubles and no numbers of 64 bits; only its records are longer than four bytes.
    template <class Value>
    static constexpr bool is_drive_value = std::is_trivially_copyable_v<Value> && !std::is_pointer_v<Value> &&
                                           sizeof(Value) <= (std::is_scalar_v<Value> ? 4 : 8);

    DRX40AXIS_typ* axis_;
    ScopedKey key_;
    uint16_t count_ = 0;
    uint16_t error_ = 0;
    uint8_t stop_mark_;
    bool locked_ = false;
};

/// Notes that the manager has accepted a list under the axis's list lock; see `await_answer`.
void await_list_answer(McObj&);

/// Starts the transfer of one parameter through the axis structure, and returns what `McNcaction` does. Needs the list
/// lock, which guards the request fields too, and the object lock. The answer comes in `axis->service.answer`.
uint16_t request_parameter(DRX40AXIS_typ* axis, uint16_t action, uint16_t par_id, void* value,
                           uint16_t fb_id);

} // namespace motion_library
