#pragma once

// A drive node with its channels, as the manager shows it to the library.

#include "hardware_record.h"

#include <cstdint>

struct MC_NC_LIST;
struct nc_object;

/// One piece of cyclic data of a drive channel.
struct nc_cyc_datapoint
{
    uint8_t created; ///< 1 = data are there
    uint8_t reserved_1;
    uint16_t status;    ///< status of the last creation
    uint8_t* data;      ///< part of the frame image, or a buffer of its own for an emulated drive
    uint8_t task_class; ///< the task class that processes the data, 0 = NC task class
    uint8_t length;     ///< bytes
    uint8_t reserved_10[2];
};
static_assert(sizeof(nc_cyc_datapoint) == 12);

/// Cyclic data of one drive channel.
struct nc_cyc_block
{
    uint8_t plcopen;   ///< 1 = the library handles the channel's cyclic data
    uint8_t user_data; ///< configured through ncalloc
    uint8_t reserved_2[2];
    nc_cyc_datapoint to_drive;       ///< 20 or 32 bytes
    nc_cyc_datapoint from_drive;     ///< 20 or 40 bytes; its task class is that of the channel
    nc_cyc_datapoint drive_to_drive; ///< 24 bytes
    nc_cyc_datapoint monitor;        ///< 16 bytes
};
static_assert(sizeof(nc_cyc_block) == 52);

/// Bits of the movement bytes of nc_status_block, one for each object of a drive channel.
namespace object_bit
{
inline constexpr uint8_t axis = 0x80;
inline constexpr uint8_t virtual_axis = 0x40;
} // namespace object_bit

/// State of a drive channel. Only the status word is fixed, the rest is the manager's.
struct nc_status_block
{
    uint32_t status_word;        ///< the word of this cycle, see drive_status
    uint32_t traced_word;        ///< last one traced; starts as all ones
    uint8_t active;              ///< movements: one bit for each object, see object_bit
    uint8_t started;             ///< the manager's part in the movement has ended
    uint8_t stop_requested;      ///< a stop was commanded
    uint8_t start_pending;       ///< a start was commanded
    uint8_t identification_stop; ///< the stop of a set-up function was commanded
    uint8_t setup_active;        ///< a set-up function runs
    uint8_t trace_value;         ///< movement byte as last traced
    uint8_t unseen_stops;        ///< the drive has stopped a movement, which does not show yet
    uint16_t trace_code;         ///< 179
    uint8_t trace_status[6];     ///< status word as traced, unaligned, and two zeros
};
static_assert(sizeof(nc_status_block) == 24);

/// What else the library reads of a drive channel.
struct nc_channel_link
{
    /// [k] = 1: the data of send channel k + 1 were lost; only [0] to [2] are read. The library clears it.
    uint8_t coupling_lost[4];
    nc_status_block* status_block; ///< 0 for unused channels
};
static_assert(sizeof(nc_channel_link) == 8);

/// Action entry for the library: the id of the calling function block goes into the network trace.
using library_action_function = uint16_t(nc_object* object, uint16_t subject, uint16_t action,
                                         uint16_t fb_id);

/// A drive node, fixed part; the manager's own part follows it.
struct nc_module
{
    uint16_t network_kind;   ///< 0x8000 + interface type
    uint8_t node;            ///< node number
    uint8_t interface_index; ///< index of the interface among those of its type
    uint16_t object_count;   ///< 9: three axes, three virtual axes, three module objects
    uint8_t reserved_6;
    uint8_t channel_count; ///< highest deployed channel + 1, 0 to 3
    MC_NC_LIST* mc_nc_list;
    nc_object* first_object;              ///< the first object of this node
    nc_module* next;                      ///< next drive node, 0 = last
    library_action_function* mc_ncaction; ///< `MC_ncaction_hw`
    nc_cyc_block cyclic[3];               ///< cyclic data of each channel
    nc_channel_link channel[3];           ///< coupling and status of each channel
    uint32_t network_cycle_us;            ///< network cycle of the node, µs
    uint32_t multiplex_prescale;          ///< 1 = not multiplexed
    uint8_t drive_cycle_mode;             ///< 0 none, 1 = 0.5 ms, 2 refused by the library
    uint8_t network_initialised;          ///< 1 only while the node is in cyclic operation
    uint8_t reserved_214[2];
    nc_hw_record hardware;
};
static_assert(sizeof(nc_module) == 624);
