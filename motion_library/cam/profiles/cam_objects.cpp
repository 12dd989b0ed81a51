/*
 * Resolves cam names to checked profiles and reads the periods of the cams that a channel holds.
 * The period lookup starts at the channel's table and uses the name lookup for cams that came from
 * data objects. Both write their results only on success, so a caller's variables survive a
 * failure.
 */
#include "cam/profiles/cam_objects.h"

#include "cam/profiles/polynomials.h"
#include "state/library_records.h"

#include "data_module.h"
#include "error_numbers.h"
#include "nc_interface_calls.h"

#include <cstring>

namespace motion_library
{

uint16_t getCamProfileDataAddress(const char* name, const CamProfileData*& profile)
{
    // A name of 12 characters may come without a terminator; the 13th byte stays zero and ends it.
    char terminated[13] = {};
    std::memcpy(terminated, name, strnlen(name, sizeof terminated - 1));

    uint32_t ident = 0;
    void* data = nullptr;
    uint32_t length = 0;
    uint32_t unused = 0;
    if (ncda_id(data_module_type::cam_data, terminated, &ident) != 0 ||
        ncda_inf(ident, &data, &length, &unused) != 0 || length < sizeof(CamProfileData))
        return error::cam_name_missing;

    const auto* found = static_cast<const CamProfileData*>(data);
    // The count is checked first because the full size is computed from it. Until then only the
    // fixed part is known to be there.
    if (!has_valid_polynomial_count(*found) || length < size_of(*found))
        return error::cam_profile_polynomial_count_invalid;
    profile = found;
    return 0;
}

uint16_t getCamMasterSlavePeriod(const DRX40AXIS_typ* axis, uint16_t index, int32_t* master_period,
                                 int32_t* slave_period)
{
    if (index < 1 || index > cam_profiles)
        return error::cam_table_id_invalid;
    // This is a copy, so filling in the periods below leaves the channel's table as it was.
    CamProfileTableEntry entry = object_of(axis).mcMod->camProfile[index - 1];
    if (entry.name[0] != cam_from_memory) {
        const CamProfileData* profile = nullptr;
        if (const uint16_t failure = getCamProfileDataAddress(entry.name, profile))
            return failure == error::cam_name_missing ? uint16_t{error::cam_table_id_invalid} : failure;
        entry.masterPeriod = static_cast<int32_t>(profile->master_period);
        entry.slavePeriod = profile->slave_period;
    }
    if (entry.masterPeriod < 1)
        return error::cam_table_id_invalid;
    if (master_period != nullptr)
        *master_period = entry.masterPeriod;
    if (slave_period != nullptr)
        *slave_period = entry.slavePeriod;
    return 0;
}

} // namespace motion_library
