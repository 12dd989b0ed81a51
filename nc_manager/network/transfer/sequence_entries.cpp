#include "network/transfer/sequence_entries.h"

#include "core/channels/parameter_types.h"
#include "error_numbers.h"

#include <cstring>

namespace nc_manager
{
namespace
{

uint32_t entry_size(uint16_t format)
{
    switch (format) {
    case par_list_mode::address: return sizeof(par_entry_address);
    case par_list_mode::text9: return sizeof(par_entry_text9);
    case par_list_mode::value: return sizeof(par_entry_value);
    case par_list_mode::text13: return sizeof(par_entry_text13);
    default: return 0;
    }
}

/// Of parameters of function blocks the drive takes 4 bytes in a sequence, whatever their length.
bool may_be_continued(uint16_t par_id)
{
    return par_id < 0x0C00 || (par_id >= 0x8000 && par_id <= 0x83FF) || par_id >= 0xF800;
}

constexpr uint16_t entry_value_size = sizeof sequence_entry::value;

} // namespace

SequenceSource::SequenceSource(const global_block& manager, const ParDataObjRequest& request)
    : manager_(manager), entries_(static_cast<const uint8_t*>(request.data)), format_(request.format),
      entry_size_(entry_size(format_)), count_(entry_size_ != 0 ? request.length / entry_size_ : 0)
{}

uint16_t SequenceSource::par_id(uint32_t index) const
{
    uint16_t par_id;
    std::memcpy(&par_id, entries_ + index * entry_size_, sizeof par_id);
    return par_id;
}

uint32_t SequenceSource::drive_length() const
{
    uint32_t entries = count_;
    for (uint32_t i = 0; i < count_; ++i)
        entries += may_be_continued(par_id(i)) && len_par_dat(manager_, par_id(i)) > entry_value_size;
    return entries * sizeof(sequence_entry);
}

uint16_t SequenceSource::read_value(const uint8_t* entry, uint16_t par_id, void* data, uint16_t& length) const
{
    const auto read_text = [&](size_t size) -> uint16_t {
        const auto* text = reinterpret_cast<const char*>(entry + offsetof(par_entry_text9, text));
        if (std::memchr(text, '\0', size) == nullptr)
            return error::sequence_text_too_long;
        return convert_text_to_wr_dat(manager_, par_id, text, data, length) != 0
                   ? error::sequence_text_invalid
                   : 0;
    };
    switch (format_) {
    case par_list_mode::text9: return read_text(sizeof par_entry_text9::text);
    case par_list_mode::text13: return read_text(sizeof par_entry_text13::text);
    case par_list_mode::value:
        copy_service_par_dat(manager_, par_id, entry + offsetof(par_entry_value, value), data, length);
        return 0;
    default: break;
    }
    const void* address;
    std::memcpy(&address, entry + offsetof(par_entry_address, value), sizeof address);
    if (address == nullptr)
        return error::sequence_value_address_zero;
    copy_service_par_dat(manager_, par_id, address, data, length);
    return 0;
}

uint16_t SequenceSource::convert(uint32_t index, converted_entry& entry) const
{
    const uint16_t id = par_id(index);
    uint8_t data[8] = {};
    uint16_t length = 0;
    if (const uint16_t error = read_value(entries_ + index * entry_size_, id, data, length))
        return error;
    if (length > request_data_size)
        return error::sequence_value_too_long;

    entry = {.part = {{.par_id = id}, {}}, .parts = 1};
    std::memcpy(entry.part[0].value, data, entry_value_size);
    if (length > entry_value_size && may_be_continued(id)) {
        entry.parts = 2;
        std::memcpy(entry.part[1].value, data + entry_value_size, request_data_size - entry_value_size);
    }
    return 0;
}

} // namespace nc_manager
