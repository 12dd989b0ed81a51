/// The two ways on which the library hands a cam profile to the manager: into a drive, and into a data object. Each is a
/// request that is sent under a keyed lock and answered some cycles later; the lock is given back with the answer.
#pragma once

#include "frame/service_request.h"
#include "state/cam_tables.h"

#include "cam_profile.h"
#include "requests.h"

#include <cstdint>

namespace motion_library
{

/// Returns whether a name of a block's inputs fits into the cam table, and is not empty.
bool is_cam_name(const char* name);

struct CamDownload
{
    const char* name;              ///< name of the data object, or 0
    const CamProfileData* profile; ///< without a name; the manager reads it until the answer
    bool periodic;
    uint8_t first_index;
    /// 0 = `first_index` is overwritten. Else the first index up to this one is taken that is free or has the same cam.
    uint8_t last_index = 0;
    const char* listed_as = nullptr; ///< what the cam table calls it, 0 = by its source
};

enum class DownloadStart : uint8_t
{
    accepted,
    later,     ///< locks or manager are busy: try again in the next call
    table_full ///< nothing is sent
};

/// Asks the manager for a download. `key` is the block's `DataObjectLockKey`.
DownloadStart send_cam_download(DRX40AXIS_typ* axis, uint8_t& key, const CamDownload& download,
                                uint16_t fb_id);

/// Returns the answer. When it is `done`, the cam stands in the channel's table under `index`.
ServiceAnswer take_cam_download_answer(const DRX40AXIS_typ* axis, uint8_t& key, uint8_t& index);

/// Returns whether the manager has accepted the request. `key` is the block's `DataModuleLockKey`.
[[nodiscard]] bool send_cam_save(uint8_t& key, const char* name, const CamProfileData& profile,
                                 uint16_t version, uint16_t fb_id);

struct SaveAnswer
{
    ServiceAnswer state;
    uint32_t ident;   ///< of the data object
    nc_err_rec error; ///< why there is none
};
SaveAnswer take_cam_save_answer(uint8_t& key);

} // namespace motion_library
