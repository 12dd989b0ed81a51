/*
 * Resets what the objects and channels hold of a drive whose connection was lost. Freeing locks is
 * kept apart from forgetting values, because a drive that has not restarted still has its settings
 * and only the locks must go. For a list whose answer never came, the shadow addresses in its
 * entries tell which remembered values have become doubtful.
 */
#include "module/begin_hook/drive_restart.h"

#include "coupling/automat_list.h"
#include "frame/parameter_list.h"
#include "state/library_records.h"

#include <algorithm>
#include <cstring>
#include <span>

namespace motion_library
{

namespace
{

void free_stop_record(nc_axis_record& record)
{
    record.stop_mode = stop_mode::configuration;
    record.stop_busy = 0;
    record.stop_lock = 0;
    record.stop_decel = 0;
}

void forget_couplings(McObj& object)
{
    // A restarted drive has its start values, so the shadow is reloaded from the defaults and not
    // just cleared.
    reload_automat_shadow(object.automat, *object.autParDefaults, axis_of(object));
    object.autParFbId = 0;
    object.coupling = {};
    object.camCouplings = {};
}

void forget_network_channels(McMod& channel)
{
    std::ranges::fill(channel.sendChannel, NetSendChannel{});
    std::ranges::fill(channel.receiveChannel, NetReceiveChannel{});
}

/// A registration stays.
void forget_encoders(McMod& channel)
{
    // Members that are not named here go back to their defaults.
    for (DrxEncEndless& encoder : channel.encoder)
        encoder = {.record = encoder.record, .valid = encoder.valid};
}

template <class Record>
bool lies_in(const void* address, const Record& record)
{
    // The unsigned difference tests both ends at once. For a record of 100 bytes at 1000, address
    // 1099 gives 99 and lies in it, 1100 gives 100 and does not, and 999 wraps to a huge number.
    return reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(&record) < sizeof(record);
}

} // namespace

void doubt_last_list(McObj& object)
{
    void_shadow(object.shadow);
    void_shadow(object.startShadow);
    const ParameterListArea& list = object.parArray;
    if (list.header.mode != par_list_mode::library_shadow)
        return;
    // The header has the length in bytes. The limit keeps the loop inside the entry array whatever
    // length stands there.
    const size_t count = std::min<size_t>(list.header.length / sizeof(par_entry_shadow), list_capacity);
    for (const par_entry_shadow& entry : std::span(list.entry, count)) {
        // Every value of an automat's shadow means something, so the next coupling begins with a reset instead.
        if (lies_in(entry.shadow, object.automat))
            object.autParFbId = unfinished_writer;
        else if (lies_in(entry.shadow, object.camCouplings))
            std::memset(entry.shadow, 0xFF, entry.width);
    }
}

void free_axis_locks(McObj& object)
{
    object.claim.fb_id = 0; // a claim ends too
    unlock(object.objLock);
    free_lock(object.parArrayLock);
    free_lock(object.setupLock);
    free_lock(object.dataObjectLock);
    for (ShiftChannel* shift : {&object.phaseShift, &object.offsetShift}) {
        shift->activeKind = 0;
        free_lock(shift->lock);
    }
    free_stop_record(*object.ncObject->axis_record);
}

void free_channel_locks(McMod& channel)
{
    unlock(channel.dfxLock);
    free_lock(channel.cyclicLock);
    free_lock(channel.sendLock);
    free_lock(channel.receiveLock);
    free_lock(channel.compensationLock);
    free_lock(channel.powerMeterLock);
    free_lock(channel.velocityControlLock);
}

void forget_axis_values(McObj& object)
{
    void_shadow(object.startShadow);
    object.simulationMode = 0;
    forget_couplings(object);
}

/// The cam table stays, and so do the owner ids of the drive blocks: blocks keep theirs.
void forget_channel_values(McMod& channel)
{
    forget_saved_settings(channel);
    channel.cyclic = {};
    forget_network_channels(channel);
    std::ranges::fill(channel.dfx, DfxResource{});
    std::ranges::fill(channel.trigger, TriggerSlot{.owner = free_trigger_slot});
    forget_encoders(channel);
    std::ranges::fill(channel.sequenceLength, 0);
    channel.writersInDrive = 0;
    channel.camSwitch = {};
}

// Runs after a restart and also when a drive that kept running has confirmed the restore. Without
// it the next set-up would send the old settings again.
void forget_saved_settings(McMod& channel)
{
    channel.restoreSpeedCtrl = 0;
    channel.restoreTorqueLimiter = 0;
    channel.savedSpeedController = {};
    channel.realAxisObj->loadLimitFlags = 0;
    ++channel.realAxisObj->loadLimitResets;
}

} // namespace motion_library
