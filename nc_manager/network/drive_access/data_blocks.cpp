#include "network/drive_access/data_blocks.h"

#include "core/state/error_entry.h"
#include "error_numbers.h"
#include "network/drive_access/parameter_access.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
drive_requests::drive_requests(drive_node& node, nc_err_rec& error) : node_(node), error_(error) {}

drive_requests::drive_requests(drive_node& node, const nc_object& requester, nc_err_rec& error)
    : node_(node), error_(error), object_type_(static_cast<uint8_t>(requester.object_type)),
      channel_(static_cast<uint8_t>(requester.channel))
{}

Failed drive_requests::write(uint16_t par_id, const void* data, uint16_t length)
{
    return acyc_write_data(node_, error_, par_id, data, length, length, object_type_, channel_,
                           usual_retries);
}

Failed drive_requests::read(uint16_t par_id, void* data, uint16_t length)
{
    return acyc_read_data(node_, error_, par_id, data, length, object_type_, channel_, usual_retries);
}

Failed drive_requests::write_segment(uint16_t par_id, const void* data, uint16_t length)
{
    return acyc_write_data(node_, error_, par_id, data, length, acyclic_data_size, object_type_, channel_,
                           usual_retries) &&
           !is_warning(error_.number);
}

Failed drive_requests::open_write(uint16_t par_id, uint32_t length)
{
    if (!write(par_id, &length, sizeof length))
        return false;
    if (error_.number != error::download_active)
        return true;
    error_ = {};
    return write(parid::abort_block_write) || write(par_id, &length, sizeof length);
}

Failed drive_requests::open_read(uint16_t par_id, uint32_t& length)
{
    length = 0;
    if (!read(par_id, &length, sizeof length))
        return false;
    if (error_.number != error::upload_active)
        return true;
    error_ = {};
    return write(parid::abort_block_read) || read(par_id, &length, sizeof length);
}

BlockWriter::BlockWriter(drive_requests& requests, uint32_t length) : requests_(requests), remaining_(length)
{}

void BlockWriter::begin(uint16_t par_id, const void* head, uint16_t head_length)
{
    first_par_id_ = par_id;
    std::memcpy(frame_, head, head_length);
    filled_ = head_length;
}

Failed BlockWriter::append(const void* data, uint32_t length)
{
    const auto* next = static_cast<const uint8_t*>(data);
    length = std::min(length, remaining_);
    while (length != 0) {
        const uint32_t count = std::min<uint32_t>(length, acyclic_data_size - filled_);
        std::memcpy(frame_ + filled_, next, count);
        filled_ += count;
        next += count;
        length -= count;
        remaining_ -= count;
        if ((filled_ == acyclic_data_size || remaining_ == 0) && send())
            return true;
    }
    return false;
}

Failed BlockWriter::finish()
{
    constexpr uint8_t zeros[acyclic_data_size] = {};
    while (remaining_ != 0)
        if (append(zeros, sizeof zeros))
            return true;
    return first_par_id_ != 0 && send(); // a block without data still has its head
}

Failed BlockWriter::send()
{
    const uint16_t segment_id =
        remaining_ != 0 ? parid::write_block_segment : parid::write_last_block_segment;
    const uint16_t par_id = first_par_id_ != 0 ? first_par_id_ : segment_id;
    const uint16_t length = filled_;
    first_par_id_ = 0;
    filled_ = 0;
    return requests_.write_segment(par_id, frame_, length);
}

Failed BlockReader::read_segment()
{
    const uint32_t remaining = length_ - position_;
    segment_length_ = std::min<uint32_t>(remaining, acyclic_data_size);
    const uint16_t par_id =
        remaining > acyclic_data_size ? parid::read_block_segment : parid::read_last_block_segment;
    if (requests_.read(par_id, segment_, segment_length_))
        return true;
    position_ += segment_length_;
    return false;
}

} // namespace nc_manager
