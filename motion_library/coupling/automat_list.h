/// Writes the cam automat of a slave's drive into a parameter list. Values go through the axis's shadows, and the index
/// of a state or an event is entered only in front of a value that has changed. So a program reads like its table:
///
///     AutomatList automat(list, slave);
///     automat.set(aut::max_master_speed, speed);
///     automat.state(1).set(aut::cam, cam_index::line).set(aut::master_factor, 3).set(aut::slave_factor, 2);
///     automat.events({{automat_event::state_end, event_attribute::at_state_end, 2}});
///     automat.command(ncSTART);
#pragma once

#include "frame/parameter_list.h"
#include "state/library_records.h"

#include "automat_values.h"

#include <cstring>
#include <initializer_list>
#include <span>
#include <type_traits>

namespace motion_library
{

/// `McObj::autParFbId` of an automat that may hold half a program. No block has this id; 0 is a drive that has just started.
inline constexpr uint16_t unfinished_writer = 0xFFFF;

/// The command that lets a halted automat go on where it was; the others are `ncSTART` and `ncSTOP`.
inline constexpr uint16_t automat_restart = 273;

/// `aut::start_distance` of a start that takes the slave over at the speed that it has.
inline constexpr int32_t online_start = -1;

/// Bits of the automat's function mode.
namespace function_mode
{
inline constexpr uint8_t runs_before_cam_start = 0x1; ///< the slave follows a master that is before the cam
/// New limits of the axis do not replace those of the states.
inline constexpr uint8_t keeps_state_limits = 0x2;
} // namespace function_mode

/// What the automat's status reads.
namespace automat_status
{
inline constexpr uint8_t stopped = 0;
inline constexpr uint8_t standby = 1; ///< it has been halted and can be restarted
inline constexpr uint8_t running = 3;
} // namespace automat_status

/// One row in the table of a state's events.
struct AutomatEvent
{
    uint8_t type;
    uint8_t attribute;
    uint8_t next_state;
    uint32_t action = event_action::none;
};

/// Which values enter the list.
enum class Entering : uint8_t
{
    changes,
    everything,
    past_shadows ///< everything, and the shadows learn nothing of it
};

/// What a writer that splits its lists wants to enter next.
enum class AutomatPart : uint8_t
{
    common,
    state,
    event
};

class AutomatList
{
public:
    AutomatList(ParameterList& list, const DRX40AXIS_typ& slave, Entering entering = Entering::changes);

    /// Returns the list itself, for entries that are not the automat's.
    ParameterList& list() { return list_; }
    /// Returns whether the part fits, with the release of the lock behind it. If not, the list is sent first.
    bool has_room(AutomatPart) const;

    /// From here on, also what the drive should have already.
    AutomatList& enter_everything();
    /// The following parameters belong to this state, or to this event of it. An index that the drive does not have
    /// is left to the drive to refuse.
    AutomatList& state(uint8_t index);
    AutomatList& event(uint8_t index);
    /// Enters the index of the state, although no value may follow.
    AutomatList& enter_state_index();

    template <class Record, class Value>
    AutomatList& set(AutomatParameter<Record, Value> parameter, std::type_identity_t<Value> value)
    {
        return set(parameter, value, entering_);
    }

    template <class Record, class Value>
    AutomatList& set(AutomatParameter<Record, Value> parameter, std::type_identity_t<Value> value,
                     Entering entering)
    {
        Record* record = shadow_of(static_cast<Record*>(nullptr));
        Value* shadow = record != nullptr ? &(record->*parameter.shadow) : nullptr;
        if (!is_due(value, shadow, entering))
            return *this;
        enter_held_back(!std::is_same_v<Record, CamAutParShadow>, std::is_same_v<Record, CamAutEventShadow>);
        return enter(parameter.slot, value, shadow, entering);
    }

    /// Enters one of the values that a lock holds back. One that still waits there is in its shadow, but not in force: without a
    /// lock it is entered again.
    template <class Record, class Value>
    AutomatList& set_in_force(AutomatParameter<Record, Value> parameter, std::type_identity_t<Value> value)
    {
        const bool in_doubt = object_.automat.wasLocked && !is_locked() && entering_ == Entering::changes;
        return set(parameter, value, in_doubt ? Entering::everything : entering_);
    }

    /// Enters the events of the chosen state, from its event 0 on.
    AutomatList& events(std::initializer_list<AutomatEvent>);
    /// Enters the source of the master position. A drive on a CAN bus gets it every time.
    AutomatList& master(uint16_t par_id);
    /// These enter the source of a parameter event and a relative start position; `number` is 1 to 4 in both.
    AutomatList& event_source(int number, uint16_t par_id);
    AutomatList& relative_start(uint8_t number, int32_t position);

    /// Releases the lock of a writer that has ended between its lists, because its drive was lost or it was no longer called.
    AutomatList& release_left_lock();
    /// The changes that follow take effect together. The lock is entered only in front of the first of them.
    AutomatList& begin_change(uint8_t lock_mode);
    /// Returns whether there was a change; the lock is released then.
    bool end_change();
    /// Returns whether the drive holds back what is entered next.
    bool is_locked() const { return (held_lock_ | drive_lock_) != automat_lock::none; }

    // These are entered in any case.
    AutomatList& lock(uint8_t mode);
    AutomatList& set_signals(uint8_t signals);
    AutomatList& reset_signals(uint8_t signals);
    AutomatList& command(uint16_t command);

    /// A reset changes the shadow at once. `autParFbId` is `unfinished_writer` from then on, until a writer whose list the
    /// drive has taken enters its id: should the list fail, nobody starts the automat, and the next writer resets again.
    AutomatList& reset_common();
    AutomatList& reset_state(uint8_t index);
    /// Resets the common part, the states 0 to `states` - 1 and the further ones. They take the limits of the axis.
    AutomatList& reset(uint8_t states, uint32_t function_mode = 0,
                       std::span<const uint8_t> further_states = {});
    /// Resets a program in doubt. What the user has added to the axes stays: nobody may have read it, so it has to be left alone.
    /// `autParFbId` stays, too.
    AutomatList& reset_but_additions(uint8_t states, uint32_t function_mode,
                                     std::span<const uint8_t> further_states);
    /// Resets everything.
    AutomatList& reset_for_data_of_user();
    /// Takes back the function mode of a coupling. The movements of a virtual axis leave the limits of the states alone from then on.
    AutomatList& set_function_mode_of_user();

private:
    static constexpr int unknown = -1;

    CamAutParShadow* shadow_of(CamAutParShadow*) { return &object_.automat; }
    CamAutStateShadow* shadow_of(CamAutStateShadow*);
    CamAutEventShadow* shadow_of(CamAutEventShadow*);

    AutomatList& reset_states(uint8_t states, uint32_t function_mode,
                              std::span<const uint8_t> further_states);
    uint32_t function_mode_of_user() const;
    AutomatList& set_function_mode(uint32_t bits);
    /// Enters the speed and the acceleration of the next movements.
    void set_movement(float speed, float acceleration);
    void enter_limits_of_axis(uint8_t state);
    void enter_held_back(bool state_index, bool event_index);

    template <class Value>
    static bool is_due(const Value& value, const Value* shadow, Entering entering)
    {
        return entering != Entering::changes || shadow == nullptr ||
               std::memcmp(&value, shadow, sizeof(Value)) != 0;
    }

    template <class Value>
    AutomatList& enter(Slot slot, Value value, Value* shadow = nullptr,
                       Entering entering = Entering::everything)
    {
        if (shadow == nullptr || entering == Entering::past_shadows)
            list_.set(par_id(object_, slot), value);
        else
            list_.set_always(par_id(object_, slot), value, *shadow);
        return *this;
    }

    ParameterList& list_;
    const DRX40AXIS_typ& slave_;
    McObj& object_;
    Entering entering_;
    uint8_t state_ = 0; ///< what the writer has chosen
    uint8_t event_ = 0;
    int drive_state_ = unknown; ///< what the drive has chosen at the present end of the list
    int drive_event_ = unknown;
    uint8_t drive_lock_; ///< what the drive has at the present end of the list
    bool left_lock_;     ///< see `CamAutParShadow::writerLock`
    uint8_t held_lock_ = automat_lock::none;
    bool locked_ = false;
};

} // namespace motion_library
