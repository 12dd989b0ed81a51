#pragma once

// Multi-axis traces: what is recorded, when, and where it is saved. The network trace is saved with the same record.

#include "error_records.h"
#include "user_structure.h"

#include <cstdint>

/// The values of TraceSaveRecord.storage_kind: where a trace is saved.
namespace storage_kind
{
inline constexpr uint16_t data_module = 0;
inline constexpr uint16_t file = 1;
inline constexpr uint16_t dated_file = 2;                     ///< file with date and time in its name
inline constexpr uint16_t data_module_with_own_name = 0xFFFF; ///< generated name, multi-axis trace only
} // namespace storage_kind

/// The values of TraceSaveRecord.format for a multi-axis trace.
namespace trace_format
{
inline constexpr uint16_t binary = 0;
inline constexpr uint16_t csv = 1;
inline constexpr uint16_t chart_text = 2;
} // namespace trace_format

/// Where a trace is to be saved, and how that ended.
struct TraceSaveRecord
{
    uint32_t result; ///< address of the created data module (multi-axis trace); cleared at the start
    uint8_t done;    ///< 1 after success
    uint8_t error;   ///< 1 after a failure
    uint8_t reserved_6[2];
    char name[32];         ///< data module or file, at most 31 characters
    char device[32];       ///< file device, at most 31 characters
    uint16_t storage_kind; ///< see storage_kind
    uint16_t format;       ///< see trace_format; 0 for the network trace
};
static_assert(sizeof(TraceSaveRecord) == 76);

/// The values of mutrc_config.trigger_event and module_trace.trigger_event: what starts a recording.
namespace trace_trigger
{
inline constexpr uint16_t off = 0;
inline constexpr uint16_t in_window = 20;
inline constexpr uint16_t out_of_window = 30;
inline constexpr uint16_t above_window = 40;
inline constexpr uint16_t below_window = 50;
inline constexpr uint16_t at_entry = 4; ///< added to each of the four window events
} // namespace trace_trigger

/// Values of the parameter "trace command": what a drive's recorder does.
namespace recorder_command
{
inline constexpr uint16_t start = 260;
inline constexpr uint16_t stop = 261;
inline constexpr uint16_t start_with_frame = 280; ///< triggers by itself
/// The condition only shows its bit in the status word; the frame's trigger bit starts the recording.
inline constexpr uint16_t start_and_trigger_with_frame = 289;
} // namespace recorder_command

/// One recorded parameter of a multi-axis trace.
struct mutrc_channel
{
    nc_user_head* user_structure; ///< the object that is traced; 0 = channel unused
    uint16_t par_id;              ///< parameter to record
    uint16_t reserved_6;
};
static_assert(sizeof(mutrc_channel) == 8);

/// What a multi-axis trace records, and when.
struct mutrc_config
{
    float tracing_time;              ///< s
    float sampling_time;             ///< s
    float trigger_delay;             ///< s
    float net_trigger_delay;         ///< s
    nc_user_head* trigger_structure; ///< the object whose parameter triggers; 0 = no trigger
    uint16_t trigger_par_id;         ///< parameter that triggers
    uint16_t trigger_event;          ///< see trace_trigger
    float threshold;                 ///< in the unit of the trigger parameter
    float window;                    ///< width of the window around the threshold
    mutrc_channel channel[100];
};
static_assert(sizeof(mutrc_config) == 832);

/// User structure of a multi-axis trace; the manager's part follows it.
struct MultiAxTrace
{
    nc_user_head head; ///< type 11
    uint8_t reserved_76[16];
    /// 0 finished, 1 finished with data, 20 started, 21 blocked by the other trace, else recorder status.
    uint8_t status;
    uint8_t reserved_93[3];
    mutrc_config config;
    TraceSaveRecord save;   ///< where to save the recording or its configuration
    nc_err_summary message; ///< `shown` is also the library's error record of saving
    nc_test_link test_link;
};
static_assert(sizeof(MultiAxTrace) == 1100);
