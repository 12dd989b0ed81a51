/// Drives of one family have the same cards and motors; the numbers are the drive types that the drives tell.
#pragma once

#include "user_structure.h"

#include <cstdint>

namespace nc_manager
{

/// The values of `hardware_reader::component`.
namespace hardware_component
{
inline constexpr uint8_t drive = 0;
inline constexpr uint8_t card = 1;
inline constexpr uint8_t motor = 2;
} // namespace hardware_component

/// `hardware_reader::eprom_status` has this value when the component's data are complete.
inline constexpr uint32_t eprom_complete = 3;

/// `parid::fb_eprom_id`: of which component the drive tells.
inline constexpr uint32_t own_eprom = 0;
inline constexpr uint32_t first_slot_eprom = 2;

struct drive_family
{
    uint8_t drive_type;
    const char* order_number; ///< of a drive that doesn't tell its own
    const char* card_name;    ///< in the hardware tree; 0 = the family has no components there
    uint8_t tree_index;       ///< of the family's motors
};

inline constexpr uint8_t oldest_drive_type = 1; ///< tells no order number

inline constexpr drive_family drive_families[] = {
    {oldest_drive_type, "DRAXIS-????", "DRAXIS", 0},
    {4, "DRAXIS-Q2-????", "DRAXIS-Q2", 1},
    {5, "DRAXIS-Q2-????", "DRAXIS-Q2", 1},
    {6, "DRAXIS-Q2-????", "DRAXIS-Q2", 1},
    {7, "DRAXIS-Q3-????", "DRAXIS-Q3", 2},
    {8, "DRAXIS-Q2-????", "DRAXIS-Q2", 1},
    {9, "DRAXIS-Q2-????", "DRAXIS-Q2", 1},
    {12, "DRAXIS-Q4-????", "DRAXIS-Q4", 3},
    {18, "DRAXIS-????", nullptr, 0},
    {drive_type::emulated, "DRAXIS PXC", nullptr, 0},
    {drive_type::simulated, "DRAXIS Simulation", nullptr, 0},
};

/// Returns the family of a drive type, or 0 when the type is not known.
constexpr const drive_family* family_of(uint8_t drive_type)
{
    for (const drive_family& family : drive_families)
        if (family.drive_type == drive_type)
            return &family;
    return nullptr;
}

constexpr bool DrxHwInfo_NcMod_ValidDraxisID(uint8_t drive_type) { return family_of(drive_type) != nullptr; }

} // namespace nc_manager
