/// Data blocks of a drive: cam profiles, parameter sequences, long texts. A block is announced with its length and travels
/// in segments over the acyclic channel. All of it waits for the drive: only for the idle task.
///
///     drive_requests requests(node, error);
///     if (requests.open_write(parid::cam_data, length) || BlockWriter(requests, length).append(data, length))
///         ...
#pragma once

#include "core/channels/acyclic_parameter_channel.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Acyclic requests to one drive channel. All return true when they fail; the reason stands in the error record that the
/// requests share.
class drive_requests
{
public:
    /// Start-up: on the drive's first channel, in nobody's name.
    drive_requests(drive_node& node, nc_err_rec& error);
    /// In the name of an object, on its channel.
    drive_requests(drive_node& node, const nc_object& requester, nc_err_rec& error);

    Failed write(uint16_t par_id, const void* data = nullptr, uint16_t length = 0);
    Failed read(uint16_t par_id, void* data, uint16_t length);
    /// Writes a frame of the full size. A warning stays in the error record and is no failure.
    Failed write_segment(uint16_t par_id, const void* data, uint16_t length);

    /// Announce a block. An access that somebody has left open is ended first.
    Failed open_write(uint16_t par_id, uint32_t length);
    Failed open_read(uint16_t par_id, uint32_t& length);

    drive_node& node() const { return node_; }
    nc_err_rec& error() const { return error_; }

private:
    drive_node& node_;
    nc_err_rec& error_;
    uint8_t object_type_ = 0;
    uint8_t channel_ = 0;
};

/// Sends a block whose length is known, as its bytes come.
class BlockWriter
{
public:
    BlockWriter(drive_requests& requests, uint32_t length);

    /// The first segment goes to a parameter of its own, behind a head that doesn't count.
    void begin(uint16_t par_id, const void* head, uint16_t head_length);
    /// Appends bytes, and returns true when that fails. Bytes beyond the announced length are dropped.
    Failed append(const void* data, uint32_t length);
    /// Fills up the rest with zeros.
    Failed finish();

private:
    Failed send();

    drive_requests& requests_;
    uint32_t remaining_; ///< bytes that have not come yet
    uint16_t first_par_id_ = 0;
    uint16_t filled_ = 0;
    uint8_t frame_[acyclic_data_size];
};

/// Reads an opened block segment by segment.
class BlockReader
{
public:
    BlockReader(drive_requests& requests, uint32_t length) : requests_(requests), length_(length) {}

    bool ended() const { return position_ == length_; }
    /// Returns the bytes read so far.
    uint32_t position() const { return position_; }
    /// Reads the next segment. Returns true when that fails.
    Failed read_segment();
    const uint8_t* segment() const { return segment_; }
    uint16_t segment_length() const { return segment_length_; }

private:
    drive_requests& requests_;
    const uint32_t length_;
    uint32_t position_ = 0;
    uint16_t segment_length_ = 0;
    uint8_t segment_[acyclic_data_size];
};

} // namespace nc_manager
