#include "held_locks.h"

#include "state/library_records.h"

#include <utility>

std::string held_locks(const DRX40AXIS_typ& axis)
{
    const motion_library::McObj& object = motion_library::object_of(&axis);
    const motion_library::McMod& channel = *object.mcMod;
    const motion_library::McList& library = *object.mcList;
    const std::pair<const char*, uint8_t> locks[] = {
        {"object", object.objLock},
        {"list", object.parArrayLock.count},
        {"places for the list lock",
         object.parArrayLock.line[0].taken != 0 || object.parArrayLock.line[1].taken != 0},
        {"set-up", object.setupLock.count},
        {"data object", object.dataObjectLock.count},
        {"phase shift", object.phaseShift.lock.count},
        {"offset shift", object.offsetShift.lock.count},
        {"load limits", object.loadLimitFlags},
        {"drive blocks", channel.dfxLock},
        {"cyclic data", channel.cyclicLock.count},
        {"cam downloads", channel.camDownloads.lock.count},
        {"position compensation", channel.compensationLock.count},
        {"send", channel.sendLock.count},
        {"receive", channel.receiveLock.count},
        {"power meter", channel.powerMeterLock.count},
        {"velocity control", channel.velocityControlLock.count},
        {"network trace", library.traceLocks->networkTrace.count},
        {"parameter trace", library.traceLocks->parameterTrace.count},
        {"message", library.msgRecord->lock.count},
        {"data module", library.parStructRecord->lock.count},
        {"equations", library.equSysArea->lock.count},
    };
    std::string names;
    for (const auto& [name, count] : locks) {
        if (count != 0)
            names += std::string(names.empty() ? "" : ", ") + name;
    }
    return names;
}

void forget_calls(const DRX40AXIS_typ& axis)
{
    constexpr uint32_t long_ago = 6'000'000; // µs
    motion_library::McObj& object = motion_library::object_of(&axis);
    motion_library::McMod& channel = *object.mcMod;
    motion_library::KeyedLock* const locks[] = {&object.parArrayLock,   &object.setupLock,
                                                &object.dataObjectLock, &channel.cyclicLock,
                                                &channel.sendLock,      &channel.receiveLock};
    for (motion_library::KeyedLock* lock : locks)
        lock->last_call -= long_ago;
    for (motion_library::WaitingLine& line : object.parArrayLock.line)
        for (motion_library::WaitingLine::Place& place : line.place)
            place.last_ask -= long_ago;
}

bool follows_user_automat(const DRX40AXIS_typ& axis)
{
    return motion_library::object_of(&axis).axisState == motion_library::state_cam_automat;
}

int command_number(const DRX40AXIS_typ& axis) { return motion_library::object_of(&axis).cmdCounter; }

bool list_on_its_way(const DRX40AXIS_typ& axis)
{
    const McObjParArray& list = motion_library::object_of(&axis).parArray.header;
    return list.processed == 0 && list.error == 0 && list.refused == 0;
}
