/// A simulated POWERLINK interface with its drives.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "powerlink/frame_layout.h"
#include "powerlink/simulated_drive.h"

namespace platform::powerlink
{

/// A part of a frame that the configuration of the network names.
struct NamedChannel
{
    uint16_t bit_offset;
    uint16_t bit_length;
    uint8_t direction; ///< 1 from the node, 2 to it
    uint8_t node;      ///< whose frame it is
    uint8_t attribute = 0;
    uint16_t data_type = 0; ///< as `ChannelQuestion` has it
};

class PlkBus
{
public:
    PlkBus(std::string interface_name, uint32_t number, uint32_t cycle_time);

    /// Returns the drive with this node number; made when it is asked for first.
    SimulatedDrive& drive(uint16_t node);
    SimulatedDrive* find(uint16_t node);
    const std::map<uint16_t, std::unique_ptr<SimulatedDrive>>& drives() const { return drives_; }

    const std::string interface_name;
    const uint32_t number;
    const uint32_t cycle; ///< µs

    uint32_t state = node_state::cyclic; ///< of the interface itself
    uint32_t prescale = 1;
    uint32_t protocol_version = 2;
    uint8_t output_task_class = 0;
    bool has_broadcast_requests = true; ///< parameter requests to all drives at once
    bool broadcasts_stuck = false;      ///< the last of them never goes out
    /// By device and channel name. The coupling data to all drives stand here from the start.
    std::map<std::pair<std::string, std::string>, NamedChannel> channels;
    std::vector<uint8_t> broadcast_frame = std::vector<uint8_t>(largest_frame);
    std::vector<std::string> messages; ///< sent on the message channel

    // For the driver.
    void run_cycle(uint64_t now);
    void send_to_all(const void* frame, uint32_t length);
    bool broadcast_outstanding() const { return broadcasts_stuck || broadcast_cycles_ > 0; }
    uint64_t next_cycle() const { return next_cycle_; }

private:
    std::map<uint16_t, std::unique_ptr<SimulatedDrive>> drives_;
    uint64_t next_cycle_;
    int broadcast_cycles_ = 0; ///< until the last request to all has gone out
};

} // namespace platform::powerlink
