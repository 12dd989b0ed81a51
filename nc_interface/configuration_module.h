#pragma once

// The configuration module "drx40cfg". Section 2 is nc_cfg_header, the CAN interfaces, nc_cfg_count, the POWERLINK
// interfaces, nc_cfg_count, the emulated interfaces. Section 1 may hold parameters for the drives.

#include <cstdint>

/// First word of the configuration data.
inline constexpr uint16_t cfg_format_marker = 0xFFFE;

/// The bits of nc_cfg_header.flags.
namespace cfg_flag
{
inline constexpr uint16_t ignore_cnc_deployment = 0x1; ///< deployment tables of the CNC software are not read
} // namespace cfg_flag

/// The values of nc_cfg_header.network_startup: when the drives start together. Also the default of the attribute
/// `NetworkInit`.
namespace network_startup_mode
{
inline constexpr uint8_t off = 0;     ///< the drives are left out
inline constexpr uint8_t at_once = 1; ///< with the controller
inline constexpr uint8_t patient = 2; ///< with the controller, as soon as some drive answers
inline constexpr uint8_t on_request = 3;
} // namespace network_startup_mode

/// Start of the configuration data.
struct nc_cfg_header
{
    uint16_t format_marker; ///< cfg_format_marker
    uint16_t trace_entries; ///< entries of the network trace for each drive node
    uint16_t buffer_size;   ///< bytes of the manager's transfer buffer; at least 252
    uint8_t nc_task_class;  ///< number of the NC task class; 0 = 1
    uint8_t bind_axes; ///< 1 = deployed axes are bound to the axis structures of the user program by name
    uint8_t broadcast_download; ///< system modules of the drives are sent to all at once
    uint8_t software_reset; ///< not 0: a drive may be reset by software after the download of a system module
    uint8_t safety_log;     ///< not 0: messages of the safety controller become errors of their axes
    uint8_t reserved_11;
    uint8_t network_startup;     ///< see network_startup_mode
    uint8_t automatic_startup;   ///< 0 = automatic start-up off
    uint8_t note_boot_repeats;   ///< not 0: a repeated change of the boot state is noted
    uint8_t keep_live_sign_time; ///< not 0: the drives keep their own live-sign time (P189)
    uint8_t trace_sequences;     ///< 1 = entries of downloaded parameter sequences go into the network trace
    uint8_t trace_library;       ///< 1 = calls of the library go into the network trace
    uint8_t keep_startup_trace;  ///< 1 = start-up entries of the network trace are kept
    uint8_t large_trace;         ///< 1 = the network trace may have more than 65535 entries
    uint8_t parallel_cam_transfer; ///< 1 = cam data go out beside other commands
    uint8_t cam_task_class;        ///< task class of the cam transfer; 0 = NC task class
    uint8_t reserved_22[2];
    uint16_t flags; ///< see cfg_flag
    uint8_t reserved_26;
    uint8_t can_count; ///< number of nc_cfg_can_if that follow
};
static_assert(sizeof(nc_cfg_header) == 28);

/// Stands between the record arrays and counts the next one.
struct nc_cfg_count
{
    uint8_t reserved_0[3];
    uint8_t count; ///< number of records that follow
};
static_assert(sizeof(nc_cfg_count) == 4);

/// A CAN interface.
struct nc_cfg_can_if
{
    char name[32]; ///< name of the interface
    uint8_t reserved_32;
    uint8_t node_count; ///< written by the manager
    uint8_t reserved_34[6];
    int16_t node[32]; ///< node numbers 1 to 32, ended by 0
};
static_assert(sizeof(nc_cfg_can_if) == 104);

/// A POWERLINK interface.
struct nc_cfg_plk_if
{
    char name[32];             ///< name of the interface
    uint8_t task_class;        ///< the task class that processes the library's cyclic data
    uint8_t extended_coupling; ///< not 0: coupling data carry time stamps
    uint8_t drive_cycle_mode;  ///< as nc_module.drive_cycle_mode
    uint8_t reserved_35;
    uint8_t node_count; ///< written by the manager
    uint8_t reserved_37;
    int16_t node[253]; ///< node numbers 1 to 253, ended by 0
};
static_assert(sizeof(nc_cfg_plk_if) == 544);

/// An interface of emulated drives.
struct nc_cfg_pxc_if
{
    char name[32];             ///< name of the interface
    uint16_t data_size;        ///< bytes of the interface's data area
    uint8_t extended_coupling; ///< not 0: coupling data carry time stamps
    uint8_t task_class;        ///< the task class of the drive emulation; 0 = NC task class
    uint8_t reserved_36[3];
    uint8_t node_count; ///< written by the manager
    int16_t node[200];  ///< node numbers 1 to 200, ended by 0
};
static_assert(sizeof(nc_cfg_pxc_if) == 440);

/// Index entry of the drive parameters in section 1: where the list of a drive channel stands.
struct nc_cfg_parameter_list
{
    uint8_t interface_index; ///< interface of the drive node
    uint8_t reserved_1;
    uint8_t node;    ///< node number; 0 ends the index
    uint8_t channel; ///< drive channel, 0 to 2
    uint32_t offset; ///< place of the list in the section; not 0 in the last record either
};
static_assert(sizeof(nc_cfg_parameter_list) == 8);

/// Head of a drive parameter in such a list; the value follows, then the next head, without gaps.
struct nc_cfg_parameter
{
    uint16_t par_id;   ///< 0 ends the list
    uint16_t selector; ///< 0 = for every drive
    uint16_t length;   ///< bytes of the value that follows, at most 8
};
static_assert(sizeof(nc_cfg_parameter) == 6);
