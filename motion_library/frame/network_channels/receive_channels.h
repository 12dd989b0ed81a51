/// The receive channels of a drive, and how one of them is set to a data point that any station of the network sends.
#pragma once

#include "frame/network_channels/master_send.h"
#include "state/network_channels.h"

#include "error_numbers.h"
#include "parameter_ids.h"
#include "parid_transfer.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace motion_library
{

class ParameterList;

/// The drive's parameters of one receive channel.
struct ReceiveParameters
{
    uint16_t configuration;
    uint16_t interpolation;
    uint16_t value;  ///< what the channel has received
    uint16_t status; ///< 0 = values arrive
};

/// The parameters of the five receive channels, by their index.
inline constexpr ReceiveParameters receive_parameters[receive_channels] = {
    {parid::receive_config_master1, parid::interpolation_mode_master1, parid::received_position_master1,
     parid::coupling_error_status1},
    {parid::receive_config_master2, parid::interpolation_mode_master2, parid::received_position_master2,
     parid::coupling_error_status2},
    {parid::receive_config_master3, parid::interpolation_mode_master3, parid::received_position_master3,
     parid::coupling_error_status3},
    {parid::receive_config_master4, parid::interpolation_mode_master4, parid::received_position_master4,
     parid::coupling_error_status4},
    {parid::receive_config_master5, parid::interpolation_mode_master5, parid::received_position_master5,
     parid::coupling_error_status5},
};

/// Returns whether a request that names the channel may set it to another value.
inline bool may_take_by_number(const NetReceiveChannel& channel)
{
    return channel.configured == 0 || channel.reserved != 0;
}

/// Chooses the first channel that has the wanted value and is not reserved, else a free one. Returns 0 or an error.
template <class HasValue>
uint16_t choose_shared_channel(const NetReceiveChannel (&channels)[receive_channels], HasValue has_value,
                               uint8_t& index)
{
    auto* channel = std::ranges::find_if(channels, [&](auto& c) { return c.reserved == 0 && has_value(c); });
    if (channel == std::end(channels))
        channel = std::ranges::find(channels, 0, &NetReceiveChannel::configured);
    if (channel == std::end(channels))
        return error::no_free_receive_channel;
    index = static_cast<uint8_t>(channel - channels);
    return 0;
}

/// Adds the entry that makes a channel (index 0 to 4) listen to a station. Bit offset and data type go before it.
void add_receive_station(ParameterList& list, uint8_t channel, uint8_t station);

/// Which data point a drive is to receive. The block begins with the state `channel_setup::receiver`.
struct ReceiveNetworkDataRequest
{
    DRX40AXIS_typ* axis;
    NetworkDataPoint point;
    uint8_t requestedChannel; ///< 1 to 5, 0 = any

    uint8_t& state;
    uint8_t& listKey;
    uint8_t& receiveKey;
    uint8_t& receiveChannel; ///< out: index 0 to 4

    uint16_t errorId = 0; ///< out
};

/// Does the next step of setting up the receive channel. Returns `done`, `busy` or `error`.
TransferResult ReceiveNetworkDataInit(ReceiveNetworkDataRequest&, uint16_t fb_id);

} // namespace motion_library
