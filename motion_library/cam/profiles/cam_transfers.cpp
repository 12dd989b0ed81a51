/*
 * Downloads cams to a channel and saves them as data modules, each in two steps: a send, and a
 * later call that takes the answer. A download notes its index and entry as pending for its axis,
 * and only a successful answer moves the entry to the table that both axes share. A lock of the
 * channel covers each of these steps. After an accepted send the caller must keep its key, because
 * taking the answer releases what the key holds.
 */
#include "cam/profiles/cam_transfers.h"

#include "cam/profiles/polynomials.h"
#include "frame/data_object_request.h"
#include "state/library_records.h"
#include "state/library_state.h"

#include "actions.h"
#include "data_module.h"

#include <cstring>

namespace motion_library
{
namespace
{

constexpr size_t longest_input_name = 12;

/// Returns the download that one of a channel's two axes has sent last.
PendingCam& pending_of(const McObj& object)
{
    // The distance between the pointers is the axis's number, 0 or 1, so the object has to be an
    // element of the channel's own array.
    return object.mcMod->camDownloads.pending[&object - object.mcMod->realAxisObj];
}

/// Returns what an index holds once the downloads are through that are on their way.
const CamProfileTableEntry& expected_entry(const McMod& channel, uint8_t index)
{
    for (const McObj* object : {channel.realAxisObj, channel.realAxisObj + 1}) {
        const PendingCam& pending = pending_of(*object);
        // A note counts only while its key still holds the axis's data object. One left over from
        // a request that lost the lock reserves nothing.
        if (pending.index == index && holds(object->dataObjectLock, pending.key))
            return pending.entry;
    }
    return channel.camProfile[index - 1];
}

/// Returns 0 when other cams have all indices.
uint8_t choose_index(const McMod& channel, const CamDownload& download, const CamProfileTableEntry& entry)
{
    // A last index of 0 asks for one fixed index, which is taken whatever it holds.
    if (download.last_index == 0)
        return download.first_index;
    // The first index that is empty or has the same cam wins. With 1 to 3 allowed, another cam at
    // 1 and this one at 2, the result is 2. The same name with a different periodic flag counts as
    // another cam.
    for (uint8_t index = download.first_index; index <= download.last_index; ++index) {
        const CamProfileTableEntry& other = expected_entry(channel, index);
        if (other.name[0] == '\0' ||
            (std::strcmp(other.name, entry.name) == 0 && other.periodic == entry.periodic))
            return index;
    }
    return 0;
}

CamProfileTableEntry entry_for(const CamDownload& download)
{
    CamProfileTableEntry entry = {.periodic = download.periodic};
    // The listed name outranks that of the object. A cam with neither is marked as coming from
    // memory and brings its periods along, since they cannot be looked up by name later.
    if (const char* name = download.listed_as != nullptr ? download.listed_as : download.name) {
        std::memcpy(entry.name, name, strnlen(name, sizeof entry.name - 1));
    } else {
        entry.name[0] = cam_from_memory;
        entry.masterPeriod = static_cast<int32_t>(download.profile->master_period);
        entry.slavePeriod = download.profile->slave_period;
    }
    return entry;
}

/// Needs the lock of the channel's downloads.
DownloadStart reserve_and_send(DRX40AXIS_typ* axis, uint8_t& key, const CamDownload& download, uint16_t fb_id)
{
    DataObjectRequest request(axis, key);
    if (!request)
        return DownloadStart::later;
    const McObj& object = object_of(axis);
    PendingCam& pending = pending_of(object);
    // The new note has index 0 at first, so it matches none of the indices that are searched next.
    pending = {.entry = entry_for(download)};
    request->index = choose_index(*object.mcMod, download, pending.entry);
    if (request->index == 0)
        return DownloadStart::table_full;

    if (download.name != nullptr) {
        request.name_object(download.name);
    } else {
        request->data = const_cast<CamProfileData*>(download.profile);
        request->length = size_of(*download.profile);
    }
    if (!request.send(ncCAM_DATA, ncDOWNLOAD, fb_id))
        return DownloadStart::later;
    // Filled in only after the send, so a refused request leaves a note that reserves no index.
    pending.index = static_cast<uint8_t>(request->index);
    pending.key = key;
    return DownloadStart::accepted;
}

} // namespace

bool is_cam_name(const char* name)
{
    constexpr size_t room = sizeof(CamProfileTableEntry::name);
    // The name must leave room for its terminator in the table, and must not begin with the mark
    // for cams from memory.
    return name[0] != '\0' && name[0] != cam_from_memory && strnlen(name, room) < room;
}

DownloadStart send_cam_download(DRX40AXIS_typ* axis, uint8_t& key, const CamDownload& download,
                                uint16_t fb_id)
{
    uint8_t downloads_key = 0;
    // Held from the choice of the index until it is noted; otherwise the channel's other axis
    // could choose the same one in between.
    const ScopedKey downloads(object_of(axis).mcMod->camDownloads.lock, downloads_key);
    return downloads ? reserve_and_send(axis, key, download, fb_id) : DownloadStart::later;
}

ServiceAnswer take_cam_download_answer(const DRX40AXIS_typ* axis, uint8_t& key, uint8_t& index)
{
    const ServiceAnswer answer = data_object_answer(axis);
    if (answer == ServiceAnswer::pending)
        return answer;
    const McObj& object = object_of(axis);
    uint8_t downloads_key = 0;
    const ScopedKey downloads(object.mcMod->camDownloads.lock, downloads_key);
    // Reporting a pending answer leaves the request as it is, so the next call can try again.
    if (!downloads)
        return ServiceAnswer::pending;

    PendingCam& pending = pending_of(object);
    if (answer == ServiceAnswer::done) {
        // A failed download skips this, and the table keeps what it had at that index.
        object.mcMod->camProfile[pending.index - 1] = pending.entry;
        index = pending.index;
    }
    pending = {};
    unlock_data_object(axis, key);
    return answer;
}

bool send_cam_save(uint8_t& key, const char* name, const CamProfileData& profile, uint16_t version,
                   uint16_t fb_id)
{
    constexpr uint16_t owned_by_the_manager = 0x8000;
    McParStructRecord& record = *p_mc_list->parStructRecord;
    // Every early return gives the record free again. Only an accepted save keeps it locked beyond
    // this call.
    ScopedKey lock(record.lock, key);
    if (!lock)
        return false;
    record.request = {.module_type = data_module_type::cam_data,
                      .software_id = owned_by_the_manager,
                      .version = version,
                      .length = size_of(profile),
                      .data = &profile};
    std::memcpy(record.request.name, name, strnlen(name, longest_input_name));
    if (p_McNcaction_pParStruct(p_nc_list, &record.request, nullptr, ncDATA_MODULE_SERVICE, ncSAVE, fb_id) !=
        action_status::accepted)
        return false;
    await_answer(record.lock, record.request.done, record.request.error);
    lock.keep();
    return true;
}

SaveAnswer take_cam_save_answer(uint8_t& key)
{
    McParStructRecord& record = *p_mc_list->parStructRecord;
    const nc_data_module_req& request = record.request;
    // The answer has arrived as soon as either field is set.
    if (request.done == 0 && request.error == 0)
        return {ServiceAnswer::pending};
    // The results are read before the record is unlocked, since another save may then overwrite
    // them.
    const SaveAnswer answer = {request.done != 0 ? ServiceAnswer::done : ServiceAnswer::error, request.ident,
                               request.error_record};
    UnlockSemaphore(record.lock, key);
    return answer;
}

} // namespace motion_library
