/// The manager's part of a multi-axis trace. It follows the part that the user program sees, in the same memory.
#pragma once

#include "error_records.h"
#include "trace_records.h"

#include <cstdint>

struct nc_object;

namespace nc_manager
{

/// The recorder of one drive channel: its module object, and which of the trace's channels it records.
struct mutrc_obj_rec
{
    nc_object* object;
    uint8_t first_channel;
    uint8_t channel_count;
    uint8_t reserved[2];
    uint32_t data_length;
};
static_assert(sizeof(mutrc_obj_rec) == 12);

struct multi_axis_trace : MultiAxTrace
{
    /// What the cyclic frames of all recorders have to carry next (`network_command`).
    enum command : uint8_t
    {
        no_command,
        clear_bits,
        set_start_bit,
        set_trigger_bit
    };

    static constexpr uint8_t poll_status = 1; ///< `flags`
    static constexpr uint8_t stop_wanted = 2;

    uint8_t network_command;
    uint8_t flags;
    uint8_t started_count;
    uint8_t record_count;
    mutrc_obj_rec trigger; ///< the recorder that holds the trigger; its channels are not among the records
    mutrc_obj_rec record[100];
    nc_err_rec error; ///< of the last command
    uint8_t reserved_2324[8];
    uint32_t poll_countdown; ///< cycles
    uint32_t poll_interval;  ///< cycles
    nc_object* requester;
    uint32_t header_length;
    uint32_t data_length;
    void* target; ///< data module, file or memory that is being written
    uint32_t write_offset;
    uint16_t to_file;
    uint16_t text_format;
    uint8_t* file_buffer;
    uint32_t file_buffer_size;
    uint8_t buffer_state[8];
    char* line_buffer;
    uint32_t line_buffer_size;
};
static_assert(sizeof(multi_axis_trace) == 2388);

} // namespace nc_manager
