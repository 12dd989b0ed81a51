#include "powerlink/cyclic_exchange.h"

#include <algorithm>

#include "error_numbers.h"
#include "parameter_ids.h"

namespace platform::powerlink
{
namespace
{

constexpr size_t first_value = 2; ///< behind the counter and a spare byte
constexpr size_t room = sizeof(output_image::user_data) - first_value;

uint16_t select(uint8_t& index, const Request& request, size_t count)
{
    if (request.value<uint8_t>() >= count)
        return error::value_not_allowed;
    index = request.value<uint8_t>();
    return 0;
}

} // namespace

uint16_t CyclicExchange::enter(List& list, size_t index, const Request& request, DriveValues& values)
{
    List changed = list;
    changed[index] = request.value<uint16_t>();
    size_t bytes = 0;
    for (size_t i = 0; i < changed.size() && changed[i] != 0; ++i) {
        if (!values.exists(request.channel, changed[i]))
            return error::parameter_unknown;
        bytes += values.find(request.channel, changed[i])->size();
    }
    if (bytes > room)
        return error::cyclic_data_too_long;
    list = changed;
    return 0;
}

uint16_t CyclicExchange::set_up(const Request& request, DriveValues& values)
{
    switch (request.par_id) {
    case parid::cyclic_to_drive_index: return select(to_drive_index_, request, most_entries);
    case parid::cyclic_from_drive_index: return select(from_drive_index_, request, most_entries);
    case parid::cyclic_from_drive_record_index: return select(edited_record_, request, most_records);
    case parid::cyclic_to_drive_parid: return enter(to_drive_, to_drive_index_, request, values);
    case parid::cyclic_from_drive_parid: {
        List record = from_drive_[edited_record_];
        std::fill(record.begin() + from_drive_index_, record.end(), 0); // a new entry ends its record
        const uint16_t refusal = enter(record, from_drive_index_, request, values);
        if (refusal == 0)
            from_drive_[edited_record_] = record;
        return refusal;
    }
    default: return 0;
    }
}

void CyclicExchange::process(uint8_t channel, const output_image& output, input_image& input,
                             DriveValues& values)
{
    const uint8_t counter = output.user_data[0];
    if (counter == input.user_data[0])
        return;

    const auto* sent = reinterpret_cast<const char*>(output.user_data + first_value);
    for (size_t i = 0, at = 0; i < most_entries && to_drive_[i] != 0; ++i) {
        const size_t length = std::min(values.find(channel, to_drive_[i])->size(), room - at);
        if (to_drive_[i] == parid::cyclic_from_drive_record_index)
            sent_record_ = static_cast<uint8_t>(sent[at]) % most_records;
        else
            values.write(channel, to_drive_[i], {sent + at, length});
        at += length;
    }

    const List& record = from_drive_[sent_record_];
    for (size_t i = 0, at = 0; i < most_entries && record[i] != 0; ++i)
        at += values.find(channel, record[i])
                  ->copy(reinterpret_cast<char*>(input.user_data + first_value + at), room - at);
    input.user_data[0] = counter;
}

} // namespace platform::powerlink
