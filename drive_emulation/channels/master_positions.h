#pragma once
// Positions between axes: an axis receives up to five master positions from other drives or from the
// interface's receive area, and sends three of its own.

#include <cstdint>
#include <span>

#include "parameters/parameter_sources.h"
#include "parameters/parameter_table.h"
#include "state/position.h"

namespace drive_emulation
{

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

void init_master_channels(pxc_axis& axis);
void init_netw_first(pxc_axis& axis);
void receive_master_positions(pxc_axis& axis);
void send_master_positions(pxc_axis& axis);
/// Returns the 1-based index of the interface's axis with this node number, or 0 after an error response.
uint32_t station_to_axis_number(pxc_axis& axis, uint32_t node);
/// Returns the axis that crosslink parameters read, or null.
pxc_axis* crosslink_axis(pxc_axis& axis);

std::span<const parameter_binding> network_parameters();

} // namespace drive_emulation
