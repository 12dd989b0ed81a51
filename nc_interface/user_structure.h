#pragma once

// What all user structures have in common: head, short hardware information, commands of the test tool.

#include <cstdint>

struct nc_object;

/// Types of objects as deployments and user programs name them.
inline constexpr uint16_t ncAXIS = 1;
inline constexpr uint16_t ncMODULE = 3;
inline constexpr uint16_t ncV_AXIS = 4;    ///< virtual axis
inline constexpr uint16_t ncMANAGER = 254; ///< in deployments; the object has nc_object_type::manager

/// The values of nc_user_head.object_type.
namespace nc_object_type
{
inline constexpr uint16_t axis = 1;
inline constexpr uint16_t module_object = 3;
inline constexpr uint16_t virtual_axis = 4;
inline constexpr uint16_t multi_axis_trace = 11;
inline constexpr uint16_t manager = 12;
} // namespace nc_object_type

/// The values of nc_user_head.interface_type.
namespace interface_type
{
inline constexpr uint16_t can = 0;
inline constexpr uint16_t powerlink = 1;
inline constexpr uint16_t emulated = 129;
} // namespace interface_type

/// The values of nc_hw_info.drive_type that name no real drive; the families of real drives have numbers from 1 to 18.
namespace drive_type
{
inline constexpr uint8_t emulated = 128;
inline constexpr uint8_t simulated = 129;
inline constexpr uint8_t unknown = 255;
} // namespace drive_type

/// Start of all user structures: axis, module object, trace object and manager object.
struct nc_user_head
{
    struct nc_object* nc_object; ///< the structure's object, which must point back to it
    uint16_t size;               ///< bytes of the structure as the user sees it
    uint16_t reserved_6;
    uint16_t manager_version; ///< 0x5240 and following; the upper 12 bits must agree
    uint16_t drive_version;   ///< version of the drive's operating system
    uint8_t reserved_12[4];
    uint16_t interface_type;  ///< see interface_type
    uint16_t interface_index; ///< index of the interface among those of its type
    uint16_t node;            ///< node number of the drive
    uint16_t object_type;     ///< ncAXIS, ncMODULE, ncV_AXIS, or see nc_object_type
    uint16_t channel;         ///< drive channel, 0 to 2
    uint16_t reserved_26;
    char name[48]; ///< access name from the deployment: at most 47 characters and NUL
};
static_assert(sizeof(nc_user_head) == 76);

/// Identification of a drive, short form.
struct nc_hw_info
{
    uint8_t valid; ///< 1 after the hardware step; cleared at re-initialisation
    uint8_t reserved_1;
    uint8_t drive_type;   ///< see drive_type
    uint8_t hw_revision;  ///< hardware revision of the drive node
    uint8_t product_type; ///< low byte of parameter 10280; 128, 129 for virtual drives
    uint8_t power_stages; ///< number of power stages
    uint8_t reserved_6[2];
    uint32_t product_code;  ///< product code of the drive node
    uint32_t serial_number; ///< serial number of the drive node
};
static_assert(sizeof(nc_hw_info) == 16);

/// Whether the test tool has an object for itself. 0 = it never had.
namespace exclusive_state
{
inline constexpr uint16_t on = 1; ///< the PLCopen state follows the drive
inline constexpr uint16_t off = 2;
inline constexpr uint16_t switching = 3;
inline constexpr uint16_t no_free_copy = 10911;
inline constexpr uint16_t copy_unknown = 10912;
} // namespace exclusive_state

/// Commands of the test tool on one object. Objects other than axes use only request, subject, action and result.
struct nc_test_link
{
    uint8_t direct_mode; ///< 1 = the tool works on the structure itself; preset by bit 17 of `NcManCtrl`
    /// 1 = a movement goes on when exclusive mode ends; preset by bit 16 of `NcManCtrl`.
    uint8_t keep_movement;
    uint8_t reserved_2[2];
    int16_t command;                ///< 1 exclusive mode on, 2 off, 0 none, -1 failed
    int16_t request;                ///< not 0: execute the action; -1 while busy, 0 when done
    uint16_t subject;               ///< subject of the action to execute
    uint16_t action;                ///< the action to execute
    uint16_t exclusive_state;       ///< see exclusive_state
    uint16_t result;                ///< status of the action
    nc_user_head* structure_in_use; ///< the structure itself, or the test tool's copy of it
    uint8_t reserved_20[32];
};
static_assert(sizeof(nc_test_link) == 52);
