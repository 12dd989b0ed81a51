#include "powerlink/block_transfer.h"

#include <algorithm>
#include <utility>

#include "error_numbers.h"

namespace platform::powerlink
{

Answer BlockTransfer::open_read(std::string block)
{
    block_ = std::move(block);
    position_ = 0;
    reading_ = true;
    return {bytes_of(remaining())};
}

void BlockTransfer::set_position(uint32_t position) { position_ = std::min<size_t>(position, block_.size()); }

Answer BlockTransfer::read_segment(const Request& request, bool last)
{
    if (!reading_)
        return Answer::refused(error::no_upload);
    const bool is_last = remaining() <= request.segment_size;
    if (is_last != last) {
        end_read();
        return Answer::refused(last ? error::upload_segment_not_last : error::upload_segment_is_last);
    }
    Answer answer{block_.substr(position_, request.segment_size)};
    position_ += answer.data.size();
    reading_ = !last;
    return answer;
}

Answer BlockTransfer::open_write(uint16_t par_id, uint32_t length)
{
    if (writing())
        return Answer::refused(error::download_active);
    received_.clear();
    expected_ = length;
    target_ = par_id;
    return {};
}

void BlockTransfer::take(const std::string& data)
{
    received_.append(data, 0, std::min(data.size(), expected_ - received_.size()));
}

Answer BlockTransfer::write_segment(const Request& request, bool last, bool& complete)
{
    complete = false;
    if (!writing())
        return Answer::refused(error::no_download);
    const bool is_last = expected_ - received_.size() <= request.segment_size;
    if (is_last != last) {
        end_write();
        return Answer::refused(last ? error::download_segment_not_last : error::download_segment_is_last);
    }
    take(request.data.substr(0, request.segment_size));
    complete = last;
    return {};
}

std::string BlockTransfer::end_write()
{
    target_ = 0;
    return std::exchange(received_, {});
}

} // namespace platform::powerlink
