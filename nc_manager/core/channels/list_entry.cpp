/*
 * Converts between list entries and the parameter bytes of the drive, in both directions. The mode
 * picks the form of the entry: texts pass through the text converters, values and addresses
 * through copy_service_par_dat, each given the parameter number from the entry. Failures come back
 * as numbers from the caller's own error set, so different lists can share this code.
 */
#include "core/channels/list_entry.h"

#include "core/channels/parameter_types.h"
#include "error_numbers.h"
#include "requests.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

/// Place of a text in an entry, with its end.
struct text_field
{
    char* text;
    size_t size;
};

// Any mode but text9 is taken as text13, so is_text has to be asked first.
text_field text_of(uint16_t mode, void* entry)
{
    if (mode == par_list_mode::text9)
        return {static_cast<par_entry_text9*>(entry)->text, sizeof(par_entry_text9::text)};
    return {static_cast<par_entry_text13*>(entry)->text, sizeof(par_entry_text13::text)};
}

bool is_text(uint16_t mode) { return mode == par_list_mode::text9 || mode == par_list_mode::text13; }

/// Values stand inside the entry, at the same place in all forms that hold them, or at an address.
void* value_of(uint16_t mode, void* entry)
{
    // The cast to par_entry_value below also serves the shadow form, which holds only while both
    // offsets agree.
    static_assert(offsetof(par_entry_value, value) == offsetof(par_entry_shadow, value));
    return mode == par_list_mode::address ? static_cast<par_entry_address*>(entry)->value
                                          : static_cast<par_entry_value*>(entry)->value;
}

} // namespace

const list_errors parameter_list_errors{error::list_text_too_long, error::list_text_invalid,
                                        error::list_value_too_long, error::list_value_address_zero};

// Each form of entry must begin with the parameter number; copying it makes no demand on the
// entry's alignment.
uint16_t par_id_of_entry(const void* entry)
{
    uint16_t par_id;
    std::memcpy(&par_id, entry, sizeof par_id);
    return par_id;
}

uint16_t read_list_entry(const global_block& manager, uint16_t mode, const void* entry, uint8_t* data,
                         uint16_t& length, const list_errors& errors)
{
    const uint16_t par_id = par_id_of_entry(entry);
    void* source = const_cast<void*>(entry);
    std::memset(data, 0, 8);
    if (is_text(mode)) {
        const text_field field = text_of(mode, source);
        // A text without an end inside its field would let the converter read on into whatever
        // follows.
        if (std::memchr(field.text, '\0', field.size) == nullptr)
            return errors.text_too_long;
        if (convert_text_to_wr_dat(manager, par_id, field.text, data, length) != 0)
            return errors.text_invalid;
    } else {
        const void* value = value_of(mode, source);
        if (!value)
            return errors.address_zero;
        copy_service_par_dat(manager, par_id, value, data, length);
    }
    return length > request_data_size ? errors.value_too_long : 0;
}

uint16_t write_list_entry(const global_block& manager, uint16_t mode, void* entry, const void* data,
                          const list_errors& errors)
{
    const uint16_t par_id = par_id_of_entry(entry);
    uint16_t length = 0;
    if (!is_text(mode)) {
        copy_service_par_dat(manager, par_id, data, value_of(mode, entry), length);
        return 0;
    }
    char text[parameter_text_size];
    if (convert_rd_dat_to_text(manager, par_id, data, text, length, real_text::eight_digits) != 0)
        return errors.text_invalid;
    const text_field field = text_of(mode, entry);
    // The end counts too: eight characters need nine bytes. Since the text is built in a local
    // buffer and measured first, one that does not fit leaves the entry as it was.
    const size_t size = std::strlen(text) + 1;
    if (size > field.size)
        return errors.text_too_long;
    std::memcpy(field.text, text, size);
    return 0;
}

} // namespace nc_manager
