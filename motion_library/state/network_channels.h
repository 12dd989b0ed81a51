/// Values that a drive channel sends to other drives, and takes from them.
#pragma once

#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

inline constexpr int send_channels = 3;
inline constexpr int receive_channels = 5;

/// A channel on which the drive sends one of its parameters in every cycle.
struct NetSendChannel
{
    uint16_t parId;
    uint8_t active;   ///< the drive has confirmed the channel
    uint8_t assigned; ///< it was asked for by its number: no other request shares it
};
static_assert(sizeof(NetSendChannel) == 4);

/// Returns whether the drive has stopped sending on the channel, as it does when the encoder behind the value fails.
inline bool is_dropped(const NetSendChannel& channel) { return channel.active == 0 && channel.parId != 0; }

/// A channel on which the drive takes a value of another drive, of another station or of the controller.
struct NetReceiveChannel
{
    uint16_t parId;      ///< 0 for data of another station, and when it is not known what `source` sends
    uint8_t sendChannel; ///< index of the channel of `source` that it listens to
    uint8_t ownerFbId;   ///< cyclic set values: the block that books the channel
    DRX40AXIS_typ* source;
    uint8_t* sendBuffer; ///< cyclic set values: where they leave from
    uint16_t bitOffset;
    uint8_t station;
    uint8_t configured;
    uint8_t reserved; ///< it was asked for by its number: no other request shares it
    uint8_t option;
    uint16_t dataType;
};
static_assert(sizeof(NetReceiveChannel) == 20);

} // namespace motion_library
