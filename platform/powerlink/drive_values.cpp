#include "powerlink/drive_values.h"

#include <algorithm>
#include <iterator>

#include "drive_parameters.h"

namespace platform::powerlink
{
namespace
{

/// Parameters of the drive's function blocks begin here: each instance brings its own.
constexpr uint16_t first_block_parameter = 2048;
constexpr size_t no_parameter = SIZE_MAX;

size_t length_of(uint16_t par_id)
{
    const auto* row =
        std::lower_bound(std::begin(parid::drive_parameters), std::end(parid::drive_parameters), par_id,
                         [](const auto& known, uint16_t wanted) { return known.par_id < wanted; });
    if (row != std::end(parid::drive_parameters) && row->par_id == par_id)
        return row->length;
    return par_id >= first_block_parameter ? sizeof(uint32_t) : no_parameter;
}

} // namespace

const std::string* DriveValues::find(uint8_t channel, uint16_t par_id)
{
    const auto found = values_.find({channel, par_id});
    if (found != values_.end())
        return &found->second;
    const size_t length = length_of(par_id);
    return length != no_parameter ? &(values_[{channel, par_id}] = std::string(length, '\0')) : nullptr;
}

bool DriveValues::write(uint8_t channel, uint16_t par_id, const std::string& data)
{
    const std::string* value = find(channel, par_id);
    if (value == nullptr)
        return false;
    std::string written = data.substr(0, value->size());
    written.resize(value->size());
    set(channel, par_id, std::move(written));
    return true;
}

} // namespace platform::powerlink
