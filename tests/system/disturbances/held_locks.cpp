/*
 * Looks into the motion library's own record of an axis, so that trials can check what the outputs
 * of a block do not show. Each function finds that record through `object_of` and works on the
 * live data, not on a copy. `held_locks` and `forget_calls` share one table of keyed locks and
 * treat by hand what does not fit into it. The remaining functions only read: the automat, shifts,
 * claims, the command number and the parameter list.
 */
#include "held_locks.h"

#include "frame/hand_over.h"
#include "shifts.h"
#include "state/library_records.h"

#include <algorithm>
#include <vector>

namespace
{

struct NamedLock
{
    // Shown in the text of a failed check. The lock beside it is a reference, so whoever walks the
    // table changes the library's lock itself.
    const char* name;
    motion_library::KeyedLock& lock;
};

/// Those that a block may hold from one call to the next.
std::vector<NamedLock> keyed_locks(const DRX40AXIS_typ& axis)
{
    // The locks come from the axis object, its channel and the library, and a lock counts whoever
    // holds it. The records behind the pointers have to exist already, as none is tested for 0.
    motion_library::McObj& object = motion_library::object_of(&axis);
    motion_library::McMod& channel = *object.mcMod;
    motion_library::McList& library = *object.mcList;
    return {{"list", object.parArrayLock},
            {"set-up", object.setupLock},
            {"data object", object.dataObjectLock},
            {"phase shift", object.phaseShift.lock},
            {"offset shift", object.offsetShift.lock},
            {"cyclic data", channel.cyclicLock},
            {"cam downloads", channel.camDownloads.lock},
            {"position compensation", channel.compensationLock},
            {"send", channel.sendLock},
            {"receive", channel.receiveLock},
            {"power meter", channel.powerMeterLock},
            {"velocity control", channel.velocityControlLock},
            {"network trace", library.traceLocks->networkTrace},
            {"parameter trace", library.traceLocks->parameterTrace},
            {"message", library.msgRecord->lock},
            {"data module", library.parStructRecord->lock},
            {"equations", library.equSysArea->lock}};
}

} // namespace

std::string held_locks(const DRX40AXIS_typ& axis)
{
    const motion_library::McObj& object = motion_library::object_of(&axis);
    std::string names;
    // Joins the names with commas: with the list and send locks held the result is "list, send",
    // and with nothing held it is empty.
    const auto add = [&](const char* name, bool held) {
        if (held)
            names += std::string(names.empty() ? "" : ", ") + name;
    };
    for (const auto& [name, lock] : keyed_locks(axis))
        add(name, lock.count != 0);
    add("object", object.objLock != 0);
    // The list lock also has two waiting lines, which its count does not cover: a place can be
    // taken while the lock itself is free.
    add("places for the list lock",
        object.parArrayLock.line[0].taken != 0 || object.parArrayLock.line[1].taken != 0);
    add("load limits", object.loadLimitFlags != 0);
    add("drive blocks", object.mcMod->dfxLock != 0);
    return names;
}

void forget_calls(const DRX40AXIS_typ& axis)
{
    // Moves the time stamps back by 6 s without waiting. Counts and taken places stay as they are,
    // so nothing is released here; the holders merely seem to have been silent for longer.
    constexpr uint32_t long_ago = 6'000'000; // µs
    // The entries are const, but `lock` is a reference, so the library's stamp does change,
    // although the axis was passed as const.
    for (const auto& [name, lock] : keyed_locks(axis))
        lock.last_call -= long_ago;
    motion_library::object_of(&axis).holderCalled -= long_ago;
    for (motion_library::WaitingLine& line : motion_library::object_of(&axis).parArrayLock.line)
        for (motion_library::WaitingLine::Place& place : line.place)
            place.last_ask -= long_ago;
}

bool follows_user_automat(const DRX40AXIS_typ& axis)
{
    return motion_library::object_of(&axis).axisState == motion_library::state_cam_automat;
}

bool has_whole_automat(const DRX40AXIS_typ& axis, std::initializer_list<uint8_t> states)
{
    const motion_library::CamAutParShadow& automat = motion_library::object_of(&axis).automat;
    // `states` needs at least one entry, and each must be a valid index into the automat. For {1,
    // 2}, the first event of state 0 has to lead to 1, and states 1 and 2 both need cam data;
    // state 0 is not asked for any.
    return automat.masterParId != 0 && automat.startState == 0 &&
           automat.state[0].event[0].nextState == *states.begin() &&
           std::ranges::all_of(states, [&](uint8_t state) { return automat.state[state].camDataIndex != 0; });
}

bool keeps_shift(const DRX40AXIS_typ& axis)
{
    const motion_library::McObj& object = motion_library::object_of(&axis);
    // Relies on the order of the `shift_kind` values: `absolute_kept` and all above it count as
    // kept. The larger of the two kinds decides, so one kept shift is enough.
    return std::max(object.phaseShift.activeKind, object.offsetShift.activeKind) >= shift_kind::absolute_kept;
}

bool is_claimed(const DRX40AXIS_typ& axis)
{
    return motion_library::has_open_claim(motion_library::object_of(&axis));
}

int command_number(const DRX40AXIS_typ& axis) { return motion_library::object_of(&axis).command.token; }

bool list_on_its_way(const DRX40AXIS_typ& axis)
{
    const McObjParArray& list = motion_library::object_of(&axis).parArray.header;
    // Judged by the absence of any outcome, so a header with all three fields at 0 counts as on
    // its way even if nothing has been sent.
    return list.processed == 0 && list.error == 0 && list.refused == 0;
}
