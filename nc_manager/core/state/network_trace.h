/// The network trace: a ring of entries in which every parameter request, NC action, change of a drive's status and
/// error of the manager leaves a time-stamped mark, so that the course of a start-up or of a failed command can be read
/// afterwards. Entering one allocates nothing and may be done in any task.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// What an entry belongs to; it decides the entry's code.
enum class trace_scope : uint8_t
{
    node = 0,
    interface = 1,
    global = 2
};

/// Codes inside information entries.
namespace trace_info
{
inline constexpr uint16_t date_time = 65398;
inline constexpr uint16_t trace_started = 65429; ///< its value becomes 1 at the first untraced read
inline constexpr uint16_t broadcast_download = 65444;
inline constexpr uint16_t output_displacement = 65445;
inline constexpr uint16_t output_synchronous = 65446;
inline constexpr uint16_t extended_coupling = 65447;
inline constexpr uint16_t net_phase = 65449;
inline constexpr uint16_t diagnostics_action = 65455;
inline constexpr uint16_t station_value = 65456;
inline constexpr uint16_t cyclic_data_class = 65459;
inline constexpr uint16_t busy_command = 65461;
inline constexpr uint16_t busy_hprio_command = 65462;
inline constexpr uint16_t reinit_step = 65463;
inline constexpr uint16_t plk_state = 65465;
inline constexpr uint16_t multiplexed_station = 65466;
inline constexpr uint16_t multiplex_prescale = 65467;
inline constexpr uint16_t module_hw_revision = 65472; ///< this and the next: of a drive's system module
inline constexpr uint16_t module_drive_type = 65473;
inline constexpr uint16_t hw_revision = 65474;
inline constexpr uint16_t drive_type = 65475;
inline constexpr uint16_t system_module_type = 65476;
inline constexpr uint16_t manager_length = 65477;
inline constexpr uint16_t interface_value = 65478;
inline constexpr uint16_t protocol_version = 65479;
inline constexpr uint16_t interface_cycle = 65480;
inline constexpr uint16_t runtime_version = 65481;
inline constexpr uint16_t system_tick = 65482;
inline constexpr uint16_t keep_index = 65483;
inline constexpr uint16_t task_class_tolerance = 65484;
inline constexpr uint16_t task_class_cycle = 65485;
inline constexpr uint16_t task_class = 65486;
inline constexpr uint16_t plcopen_state = 65487;
inline constexpr uint16_t cnc_action = 65488;
inline constexpr uint16_t test_link_action = 65489;
inline constexpr uint16_t user_action = 65490;
inline constexpr uint16_t library_action = 65491;
inline constexpr uint16_t action_status = 65492;
} // namespace trace_info

/// One entry of the ring.
struct nc_net_trace_rec
{
    uint32_t time;
    uint32_t code;
    uint8_t data[8];
    uint8_t command;  ///< command of a parameter frame, else 0
    uint8_t sequence; ///< sequence number of a parameter frame, else 0
    uint8_t object_type;
    uint8_t channel;
};
static_assert(sizeof(nc_net_trace_rec) == 20);

/// Start of the ring for up to 65535 entries.
struct small_ring_header
{
    uint16_t write_index;
    uint16_t capacity;
    uint8_t enabled;
    uint8_t flags;
    uint16_t keep_index; ///< writing goes on here after the ring has wrapped
    uint8_t reserved[8];
};
static_assert(sizeof(small_ring_header) == 16);

/// Start of a larger ring.
struct large_ring_header
{
    uint8_t reserved_0[4];
    uint8_t enabled;
    uint8_t flags;
    uint8_t reserved_6[10];
    uint32_t write_index;
    uint32_t capacity;
    uint32_t keep_index;
};
static_assert(sizeof(large_ring_header) == 28);

/// Starts or ends the recording.
void enable_net_trace(global_block& manager, bool on);

/// Ends the recording and waits for whoever is entering a record: afterwards the ring can be read or emptied.
void pause_net_trace(global_block& manager);
/// Empties the ring, which must be paused, and forgets what was to be kept.
void clear_net_trace(global_block& manager);

/// These two keep the entries made so far: when the ring wraps, writing goes on behind them. After the start-up this is
/// done only while they fill at most half of the ring; a command decides for itself, once.
void keep_startup_entries(global_block& manager);
void keep_entries_by_command(global_block& manager);
/// Lets the ring overwrite all entries again.
void clear_keep_index(global_block& manager);

/// Enters one record; `data` are 8 bytes.
void wr_net_trace(global_block& manager, uint32_t code, const void* data, uint8_t command, uint8_t sequence,
                  uint8_t object_type, uint8_t channel);

/// Enters up to four words of information about the node.
void write_info_net_trace(const drive_node& node, uint8_t object_type, uint8_t channel, uint16_t first,
                          uint16_t second = 0, uint16_t third = 0, uint16_t fourth = 0);

/// These enter information about the node, its interface or the manager: a code and a value of 1, 4 or 6 bytes.
void write_info_net_trace_pardat1B(const drive_node& node, trace_scope scope, uint8_t object_type,
                                   uint8_t channel, uint16_t info, uint8_t value);
void write_info_net_trace_pardat4B(const drive_node& node, trace_scope scope, uint8_t object_type,
                                   uint8_t channel, uint16_t info, uint32_t value);
void write_info_net_trace_pardat6B(const drive_node& node, trace_scope scope, uint8_t object_type,
                                   uint8_t channel, uint16_t info, const void* value);

/// Enters a date in the five bytes that data modules have.
void write_date_net_trace(const drive_node& node, trace_scope scope, uint16_t info, const void* date);

/// Enters a status word of the node.
void write_status4B_net_trace(const drive_node& node, uint8_t object_type, uint8_t channel, uint16_t info,
                              uint32_t status);

/// These two enter an error of the manager itself, for a node or for the whole manager. Numbers other than 32000 to
/// 32767 and 64000 to 64499 are left out.
void write_ncman_err_net_trace(const drive_node& node, const nc_err_rec& record, uint8_t object_type,
                               uint8_t channel);
void write_global_ncman_err_net_trace(global_block& manager, const nc_err_rec& record);

/// Enters an error that concerns the node, whatever its number.
void write_err_net_trace(const drive_node& node, const nc_err_rec& record, uint8_t object_type,
                         uint8_t channel);

/// Enters up to four words of information about the node, its interface or the manager.
void write_global_info_net_trace(global_block& manager, const drive_node& node, trace_scope scope,
                                 uint16_t first, uint16_t second = 0, uint16_t third = 0,
                                 uint16_t fourth = 0);

/// Enters the last request on the channel's parameter slot and its answer.
void write_last_requ_resp_net_trace(const drive_node& node, bool write, uint8_t object_type, uint8_t channel);

} // namespace nc_manager
