#pragma once

// The seam between manager and drive emulation: the manager fills these records, the emulation's start reads them.

#include "drive_frames.h"

#include <cstdint>

struct nc_module;
struct PXC_NcCfg;
struct PXC_NcCfg_If;
struct PXC_NcCfg_Axis;

/// The manager expects this value in PXC_NcCfg.interface_version.
inline constexpr uint16_t pxc_interface_version = 0x5241;

/// Channel of a drive node that a simulation module serves.
struct simulated_channel
{
    nc_module* module;
    uint8_t channel;
};

/// Starts the emulation, and returns 0 when it has started. Only the first argument is used.
using emulation_start_function = uint16_t(PXC_NcCfg* cfg, PXC_NcCfg* same_cfg, const char* module_name,
                                          uint32_t argument);

/// Writes into the logbook, as `ER_write_string` does.
using logbook_function = uint32_t(uint16_t number, uint32_t info, uint16_t severity, uint32_t zero,
                                  const char* text);

/// How one instance of the drive emulation is bound to the manager.
struct PXC_NcCfg
{
    uint8_t task_class; ///< the task class in which the emulation runs
    uint8_t reserved_1[3];
    uint32_t cycle_us;               ///< cycle time of that task class, µs
    uint32_t tolerance_us;           ///< tolerance of that task class, µs; must be 0
    const uint32_t* system_time;     ///< µs, updated before each cycle
    uint16_t interface_count;        ///< number of interfaces
    uint16_t axis_count;             ///< 0 = instance unused
    PXC_NcCfg_If* interfaces;        ///< array
    emulation_start_function* start; ///< the emulation's `ncPxcStart`
    void (*cyclic)();                ///< the emulation's `pxc_cyclic`, set when the start succeeded
    uint32_t acyclic_timeout_us;     ///< µs, 0 = default
    uint32_t cyclic_timeout_us;      ///< µs, 0 = default
    uint16_t interface_version;      ///< 0x5241
    uint16_t reserved_42;
    logbook_function* logbook; ///< 0 = `ER_write_string`
    uint8_t reserved_48[12];
};
static_assert(sizeof(PXC_NcCfg) == 60);

/// One emulated interface with its axes.
struct PXC_NcCfg_If
{
    uint8_t interface_index; ///< index among the emulated interfaces
    uint8_t reserved_1;
    uint16_t axis_count;     ///< number of axes
    PXC_NcCfg_Axis* axes;    ///< array
    uint16_t receive_length; ///< bytes of the broadcast receive area
    uint16_t reserved_10;
    uint8_t* receive_area; ///< broadcast data of the controller
    uint8_t reserved_16[16];
};
static_assert(sizeof(PXC_NcCfg_If) == 32);

/// One emulated or simulated axis: the memory that stands in for its network frames.
struct PXC_NcCfg_Axis
{
    union
    {
        char hw_pv_name[36];   ///< emulation: name of the AX_HwPv variable, at most 35 characters
        simulated_channel sim; ///< simulation module
    };
    uint16_t node; ///< node number; simulation: + 256 x channel
    uint16_t reserved_38;
    output_image* output;                 ///< frame to the drive
    input_image* input;                   ///< frame from the drive
    acyc_request_part* mailbox_request;   ///< first half of the mailbox
    acyc_response_part* mailbox_response; ///< second half of the mailbox
    uint16_t todrv_length;                ///< bytes: 20, with cyclic data of the library 32
    uint16_t reserved_58;
    uint8_t* todrv;        ///< user data of the output image, or a buffer of its own
    uint16_t frdrv_length; ///< bytes: 20, with cyclic data of the library 40
    uint16_t reserved_66;
    uint8_t* frdrv; ///< user data of the input image, or a buffer of its own
};
static_assert(sizeof(PXC_NcCfg_Axis) == 72);
