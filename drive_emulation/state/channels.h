#pragma once
// What an axis exchanges with the manager and with other drives.

#include <cstdint>

#include "emulation_config.h"
#include "parid_type.h"
#include "state/parameters.h"
#include "state/position.h"

namespace drive_emulation
{

struct frame_images
{
    const output_image* output;
    input_image* input;
    acyc_request_part* mailbox_request;
    acyc_response_part* mailbox_response;
    const uint8_t* todrv_data; ///< u8 counter, u8 spare, values
    uint8_t* frdrv_data;
    uint32_t todrv_length; ///< with its two-byte header
    uint32_t frdrv_length;
    uint32_t todrv_counter; ///< parameter 909: last counter of the data to the drive
    uint32_t command;       ///< parameter 1069: command byte of the request, also starts and triggers traces
};

inline constexpr uint32_t todrv_entries = 10;
inline constexpr uint32_t frdrv_records = 16;
inline constexpr uint32_t frdrv_entries = 12;
inline constexpr uint32_t monitor_values = 4;

struct todrv_entry
{
    parid_type type;
    write_function function;
    parid_frame frame; ///< frame.par_id 0 ends the list
};

struct frdrv_entry
{
    const void* source;
    parid_type type; ///< none ends the record
};

struct cyclic_data
{
    todrv_entry todrv[todrv_entries];
    uint32_t todrv_bytes;
    uint32_t todrv_index;

    frdrv_entry frdrv[frdrv_records][frdrv_entries + 1];
    uint32_t frdrv_record; ///< being configured
    uint32_t frdrv_index;
    uint32_t frdrv_online; ///< record that is sent

    const uint32_t* monitor[monitor_values];
    uint32_t monitor_index;

    int32_t life_sign_limit; ///< us, 0 = not supervised
    cycfct_el life_sign_node;
    uint32_t life_sign_elapsed;
    uint32_t life_sign_counter;
};

inline constexpr uint32_t receive_channels = 5;
inline constexpr uint32_t send_slots = 3;

/// What a receive channel's error status says.
namespace channel_status
{
inline constexpr uint32_t running = 0;
inline constexpr uint32_t not_configured = 3;
inline constexpr uint32_t timed_out = 5;
} // namespace channel_status

struct pxc_ma_channel
{
    bool active;
    uint8_t slot;       ///< sender's slot 0 to 2, or data_point
    uint32_t data_type; ///< of a data point
    uint32_t mask;      ///< of the whole units
    axis_position received;
    axis_position output; ///< the cyclic position (542, 543, 548, 902, 903)
    float speed;          ///< per cycle
    float speed_change;
    int32_t status;         ///< channel_status
    uint32_t interpolation; ///< mode
    uint32_t time_out;      ///< cycles
    float ratio;            ///< emulation cycle to data cycle
    const uint8_t* source;  ///< whole units, unaligned
    bool has_fraction;
    const uint8_t* counter; ///< u16 counter or time stamp; null = none
    uint16_t last_counter;
    uint32_t cycles_without_data;
};

struct pxc_ma_send
{
    position_source source;
    uint32_t par_id; ///< 0 = off
};

/// The data point in a sender's frame or in the interface's area that channels are bound to next.
struct receive_data_point
{
    uint32_t bit_offset;
    uint32_t data_type;
    uint32_t cycle_time; ///< us, 0 = the emulation's cycle
};

struct network_coupling
{
    pxc_ma_channel receive[receive_channels];
    pxc_ma_send send[send_slots];
    receive_data_point data_point;
    uint32_t sender_node;
    uint32_t sender_par_id;
    uint32_t crosslink_node;
    uint32_t crosslink_axis; ///< 1-based, 0 = none
    uint32_t crosslink_par_id;
    uint32_t parameter_request_offset; ///< bit offsets that the drive reports for its frame data
    uint32_t parameter_response_offset;
    uint32_t data_to_drive_offset;
    uint32_t data_from_drive_offset;
    uint32_t monitor_data_offset;
    uint32_t send_data_offset;
};

} // namespace drive_emulation
