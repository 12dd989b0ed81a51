/// How long the cams are that a coupling names, before and after it has stretched them.
#pragma once

#include "cam/cam_inputs.h"
#include "cam/profiles/cam_objects.h"

#include "error_numbers.h"

namespace motion_library
{

/// The longest way of the master in a state or an interval of the automat.
inline constexpr int32_t longest_master_length = 2147483646;

struct NamedCam
{
    uint16_t index; ///< for the automat
    int32_t masterPeriod = 1;
    int32_t slavePeriod = 1;
};

/// Looks up the cam of a `CamTableID` in the slave's drive. Returns 0 or an error.
inline uint16_t find_cam(const DRX40AXIS_typ* slave, uint8_t table_id, NamedCam& cam)
{
    const std::optional<uint16_t> index = cam_index_of(table_id);
    if (!index)
        return error::cam_table_id_invalid;
    cam = {.index = *index};
    return *index == cam_index::line
               ? 0
               : getCamMasterSlavePeriod(slave, *index, &cam.masterPeriod, &cam.slavePeriod);
}

/// Returns false when the factor is below 1 or makes the cam too long; `length` is unchanged then.
constexpr bool stretch(int32_t master_period, int32_t master_factor, int32_t& length)
{
    if (master_factor < 1 || master_factor > longest_master_length / master_period)
        return false;
    length = master_period * master_factor;
    return true;
}

} // namespace motion_library
