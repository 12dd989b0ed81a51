/// Parameter sequences: the user describes them in one of four forms, the drive takes entries of 6 bytes.
#pragma once

#include "core/state/manager_records.h"
#include "requests.h"

#include <cstdint>

namespace nc_manager
{

/// Entry as the drive stores it. A value of 5 or 6 bytes goes on in a second entry with parameter 0.
struct sequence_entry
{
    uint16_t par_id;
    uint8_t value[4];
};
static_assert(sizeof(sequence_entry) == 6);

struct converted_entry
{
    sequence_entry part[2];
    uint8_t parts;
};

/// The user's entries.
class SequenceSource
{
public:
    SequenceSource(const global_block& manager, const ParDataObjRequest& request);

    bool format_valid() const { return entry_size_ != 0; }
    uint32_t count() const { return count_; }
    uint16_t par_id(uint32_t index) const;
    /// Returns the bytes of all entries on the drive.
    uint32_t drive_length() const;
    /// Returns 0 or an error number.
    uint16_t convert(uint32_t index, converted_entry& entry) const;

private:
    uint16_t read_value(const uint8_t* entry, uint16_t par_id, void* data, uint16_t& length) const;

    const global_block& manager_;
    const uint8_t* entries_;
    const uint16_t format_;
    const uint32_t entry_size_;
    const uint32_t count_;
};

} // namespace nc_manager
