/// Where the pieces of the channels' images lie in a drive's two frames. Drives that tell their mapping may have any
/// layout; the others have this one.
#pragma once

#include <array>
#include <cstdint>

#include "status_numbers.h"

namespace platform::powerlink
{

inline constexpr uint32_t largest_frame = 1490;

/// Bytes in a frame.
struct FramePiece
{
    uint16_t offset;
    uint16_t length; ///< 0 = not in the frame
};

struct ChannelLayout
{
    std::array<FramePiece, 2> output; ///< request, user data
    std::array<FramePiece, 7> input;  ///< response, status, monitor, user data, three pieces for other drives
};

struct FrameLayout
{
    bool told = false; ///< the drive tells its mapping
    std::array<ChannelLayout, 3> channel = {usual(0), usual(1), usual(2)};

    static constexpr ChannelLayout usual(uint16_t number)
    {
        const auto out = static_cast<uint16_t>(32 * number), in = static_cast<uint16_t>(76 * number);
        const auto at = [](int start, int offset) { return static_cast<uint16_t>(start + offset); };
        return {{{{out, 12}, {at(out, 12), 20}}},
                {{{in, 12},
                  {at(in, 12), 4},
                  {at(in, 16), 16},
                  {at(in, 32), 20},
                  {at(in, 52), 8},
                  {at(in, 60), 8},
                  {at(in, 68), 8}}}};
    }

    /// Mapped objects: 0x2020 + channel to the drive, 0x2030 + channel from it.
    Status find(uint16_t object, uint8_t subindex, FramePiece& piece) const
    {
        constexpr uint16_t output_object = 0x2020, input_object = 0x2030;
        if (!told)
            return status::no_mapping;
        if (subindex == 0)
            return status::object_not_mapped;
        if (object >= output_object && object < output_object + channel.size() && subindex <= 2)
            piece = channel[object - output_object].output[subindex - 1];
        else if (object >= input_object && object < input_object + channel.size() && subindex <= 7)
            piece = channel[object - input_object].input[subindex - 1];
        else
            return status::object_not_mapped;
        return piece.length != 0 ? status::done : status::object_not_mapped;
    }
};

} // namespace platform::powerlink
