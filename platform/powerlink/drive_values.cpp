/*
 * Keeps parameter values as byte strings whose length comes from the table of drive parameters.
 * Reading and writing both go through find(), which fills in zeros on first use; whether a library
 * block's parameter exists is decided by the set of created blocks instead.
 */
#include "powerlink/drive_values.h"

#include <algorithm>
#include <iterator>

#include "block_parameter.h"
#include "drive_parameters.h"

namespace platform::powerlink
{
namespace
{

/// Parameters of the drive's function blocks begin here: each instance brings its own.
constexpr uint16_t first_block_parameter = 2048;
constexpr size_t no_parameter = SIZE_MAX;

/// From here on the instances of a block, and the slots of a digital input, share a row.
constexpr uint16_t first_parameter_with_instances = 3072;
constexpr uint16_t instances_of_a_row = 8;

bool is_of_library_block(uint16_t par_id)
{
    constexpr uint16_t first =
        block_parameter(drive_block::Type::logic, 0, drive_block::first_library_instance);
    constexpr uint16_t last = 0xF7FF;
    return par_id >= first && par_id <= last;
}

uint16_t first_parameter_of_block(uint16_t par_id)
{
    // Rounds down to the first parameter of the block type, then adds the instance, so all
    // parameters of one instance give the same key.
    return par_id - par_id % drive_block::parameters_per_type + par_id % instances_of_a_row;
}

size_t length_of(uint16_t par_id)
{
    if (is_of_library_block(par_id))
        par_id -= drive_block::library_offset;
    // The table has only the first number of a row: 3085 is looked up as 3080.
    if (par_id >= first_parameter_with_instances)
        par_id -= par_id % instances_of_a_row;
    // The binary search needs a table sorted by number.
    const auto* row =
        std::lower_bound(std::begin(parid::drive_parameters), std::end(parid::drive_parameters), par_id,
                         [](const auto& known, uint16_t wanted) { return known.par_id < wanted; });
    if (row != std::end(parid::drive_parameters) && row->par_id == par_id)
        return row->length;
    // A number that is not in the table has four bytes from 2048 on and is unknown below.
    return par_id >= first_block_parameter ? sizeof(uint32_t) : no_parameter;
}

} // namespace

const std::string* DriveValues::find(uint8_t channel, uint16_t par_id)
{
    const auto found = values_.find({channel, par_id});
    if (found != values_.end())
        return &found->second;
    const size_t length = length_of(par_id);
    // Stores the zeros, so the pointer refers to a map entry, which later insertions do not move.
    return length != no_parameter ? &(values_[{channel, par_id}] = std::string(length, '\0')) : nullptr;
}

void DriveValues::create_block(uint8_t channel, uint16_t par_id)
{
    created_blocks_.insert({channel, first_parameter_of_block(par_id)});
}

void DriveValues::restart()
{
    values_ = presets_;
    created_blocks_.clear();
}

bool DriveValues::exists(uint8_t channel, uint16_t par_id)
{
    // find() has an answer for these even without a block.
    if (is_of_library_block(par_id))
        return created_blocks_.contains({channel, first_parameter_of_block(par_id)});
    return find(channel, par_id) != nullptr;
}

bool DriveValues::write(uint8_t channel, uint16_t par_id, const std::string& data)
{
    const std::string* value = find(channel, par_id);
    if (value == nullptr)
        return false;
    // Cuts long data and fills short data with zeros: 01 02 becomes 01 02 00 00 for four bytes.
    std::string written = data.substr(0, value->size());
    written.resize(value->size());
    values_[{channel, par_id}] = std::move(written);
    return true;
}

} // namespace platform::powerlink
