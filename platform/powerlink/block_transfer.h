/// Data blocks of a drive that go over the network in segments: at most one in each direction.
#pragma once

#include <cstdint>
#include <string>

#include "powerlink/drive_request.h"

namespace platform::powerlink
{

class BlockTransfer
{
public:
    // From the drive.
    Answer open_read(std::string block);
    bool reading() const { return reading_; }
    uint32_t remaining() const { return static_cast<uint32_t>(block_.size() - position_); }
    void set_position(uint32_t position);
    Answer read_segment(const Request& request, bool last);
    void end_read() { reading_ = false; }

    // To the drive.
    Answer open_write(uint16_t par_id, uint32_t length);
    bool writing() const { return target_ != 0; }
    /// Returns the parameter that the block is for.
    uint16_t target() const { return target_; }
    /// Takes what the segment holds; `complete` once the last one has arrived.
    Answer write_segment(const Request& request, bool last, bool& complete);
    /// Takes data that came with the announcement.
    void take(const std::string& data);
    bool is_complete() const { return received_.size() == expected_; }
    std::string end_write();

private:
    std::string block_;
    size_t position_ = 0;
    bool reading_ = false;

    std::string received_;
    size_t expected_ = 0;
    uint16_t target_ = 0;
};

} // namespace platform::powerlink
