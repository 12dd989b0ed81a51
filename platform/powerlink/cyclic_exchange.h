/// The cyclic user data of one channel of a simulated drive. The controller names the parameters that it sends and
/// those that it wants in each record; from then on their values travel between the frames and the drive's store.
#pragma once

#include <array>
#include <cstdint>

#include "drive_frames.h"
#include "powerlink/drive_request.h"
#include "powerlink/drive_values.h"

namespace platform::powerlink
{

class CyclicExchange
{
public:
    /// Takes a request that sets up the lists. Returns the error with which the drive refuses it; 0 also for a request
    /// that does not concern the lists.
    uint16_t set_up(const Request& request, DriveValues& values);

    /// Stores the values of a new frame, and answers with its counter and the record that it asks for.
    void process(uint8_t channel, const output_image& output, input_image& input, DriveValues& values);

private:
    static constexpr size_t most_entries = 18;
    static constexpr size_t most_records = 16;
    /// Parameter numbers; the first 0 ends the list.
    using List = std::array<uint16_t, most_entries>;

    static uint16_t enter(List& list, size_t index, const Request& request, DriveValues& values);

    List to_drive_{};
    std::array<List, most_records> from_drive_{};
    uint8_t to_drive_index_ = 0;
    uint8_t from_drive_index_ = 0;
    uint8_t edited_record_ = 0;
    uint8_t sent_record_ = 0;
};

} // namespace platform::powerlink
