/*
 * Converts parameter values between text and the bytes of a request, guided by descriptors looked
 * up in the manager's tables. The public functions turn a parameter into a table key and search
 * for it; the descriptor found gives the length and selects the conversion. Single numbers and the
 * members of records share number_to_text and text_to_number, while texts and functions are copied
 * as bytes. A text for a single number is checked to its end before it is accepted. Nothing is
 * kept between calls, and the tables are only read.
 */
#include "core/channels/parameter_types.h"

#include "core/state/manager_records.h"
#include "error_numbers.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>

namespace nc_manager
{
namespace
{

constexpr size_t record_members = 4;

/// A descriptor section: u16 count, the descriptors in ascending order, then the records of type 12.
class descriptor_table
{
public:
    // The section may be null, and find then returns no descriptor. for_each_member does not check
    // this, so it must get a descriptor that find took from the same table.
    explicit descriptor_table(const void* section) : section_(static_cast<const uint8_t*>(section)) {}

    const par_descriptor* find(uint16_t key) const
    {
        if (!section_)
            return nullptr;
        const par_descriptor* last = first() + count();
        // The binary search relies on ascending keys. It stops at the first entry that is not
        // below the key, which may be the next larger one or the end, so the key is compared once
        // more.
        const par_descriptor* found =
            std::lower_bound(first(), last, key,
                             [](const par_descriptor& entry, uint16_t wanted) { return entry.key < wanted; });
        return found != last && found->key == key ? found : nullptr;
    }

    /// Calls `visit` for each member until it returns false.
    template <typename Visit>
    void for_each_member(const par_descriptor& record, Visit visit) const
    {
        // Each record takes four u16 behind the last descriptor. With 100 descriptors the records
        // begin at byte 2 + 400 = 402, and record 3 begins 24 bytes later, at 426.
        const auto* member =
            reinterpret_cast<const uint16_t*>(first() + count()) + record_members * record.detail;
        // A member is the index of its descriptor. Index 0 ends a record with fewer than four
        // members, so the first descriptor of the table can't be a member; an index behind the
        // table ends the record too.
        for (size_t i = 0; i < record_members && member[i] != 0 && member[i] < count(); ++i)
            if (!visit(first()[member[i]]))
                return;
    }

private:
    uint16_t count() const { return *reinterpret_cast<const uint16_t*>(section_); }
    const par_descriptor* first() const { return reinterpret_cast<const par_descriptor*>(section_ + 2); }

    const uint8_t* section_;
};

descriptor_table parameters_of(const global_block& manager)
{
    return descriptor_table(manager.parameter_descriptors.address);
}

/// Eight parameters of a function block share one descriptor, and the library's blocks those of the user's.
uint16_t descriptor_key(uint16_t par_id)
{
    // The offset moves 0x8400 to 0x0C00, which is 3072, the first block of the user. So 0x8405 is
    // first rounded down to 0x8400 and then looked up as 3072, just like parameter 3077. Rounding
    // can't leave the library's range, as 0x8400 is a multiple of eight.
    constexpr uint16_t first_block = 3072, last_block = 32767, library_offset = 0x7800;
    if ((par_id >= first_block && par_id <= last_block) || reserved_for_library(par_id))
        par_id &= 0xFFF8;
    return reserved_for_library(par_id) ? par_id - library_offset : par_id;
}

// Gives 0 for a type without a known length and also for a record, whose members can be found only
// with the table: use the overload below for those.
uint16_t length_of(const par_descriptor& value)
{
    switch (value.type) {
    case parid_type::byte:
    case parid_type::u8:
    case parid_type::i8: return 1;
    case parid_type::i16:
    case parid_type::u16: return 2;
    case parid_type::i32:
    case parid_type::u32:
    case parid_type::f32:
    case parid_type::block:
    case parid_type::big_block: return 4;
    case parid_type::time: return 5;
    case parid_type::text:
    case parid_type::function: return value.detail;
    default: return 0;
    }
}

uint16_t length_of(const descriptor_table& table, const par_descriptor& value)
{
    if (value.type != parid_type::record)
        return length_of(value);
    // Members are measured without the table, so a record within a record would add 0. A u16
    // followed by an i32 gives 2 + 4 = 6.
    uint16_t sum = 0;
    table.for_each_member(value, [&](const par_descriptor& member) {
        sum += length_of(member);
        return true;
    });
    return sum;
}

// Copies the bytes because values in a request or a record need not be aligned for their type: an
// i32 may follow a u8 directly.
template <typename T>
T load(const uint8_t* data)
{
    T value;
    std::memcpy(&value, data, sizeof value);
    return value;
}

template <typename T>
void store(uint8_t* data, T value)
{
    std::memcpy(data, &value, sizeof value);
}

bool is_hexadecimal(const char* text) { return text[0] == '0' && (text[1] == 'x' || text[1] == 'X'); }

const char* behind_blanks(const char* text) { return text + std::strspn(text, " \t\n\v\f\r"); }

bool is_empty(const char* text) { return *behind_blanks(text) == '\0'; }

/// Returns whether a whole number fits into `length` bytes, with or without a sign.
bool fits(double number, uint16_t length)
{
    // For one byte the limit is 256, so -128 to 255 pass. The range covers the signed and the
    // unsigned reading of the same bytes; a caller that knows the sign has to check further.
    const auto values = static_cast<double>(int64_t{1} << 8 * length);
    return number >= -values / 2 && number < values;
}

/// Reads an integer of that type and leaves `end` behind it. Returns false when the type can't hold it.
template <typename Integer>
bool read_integer(const char* text, char*& end, uint8_t* data)
{
    const bool hexadecimal = is_hexadecimal(text); // gives the bits, also of a negative number
    const long long number = std::strtoll(text, &end, hexadecimal ? 16 : 10);
    store(data, static_cast<Integer>(number));
    // Hexadecimal needs only the right width: 0xFF is taken for an i8 and stored as -1, while
    // decimal 200 is refused because it exceeds 127. The data are written before this check, so
    // they mean nothing when it fails.
    return fits(static_cast<double>(number), sizeof(Integer)) &&
           (hexadecimal || number <= std::numeric_limits<Integer>::max());
}

/// Reads one number and leaves `text` behind it; an empty text is 0. Returns false for a word, for an integer that is too
/// large, and when the type cannot be written as text.
bool text_to_number(parid_type type, const char*& text, uint8_t* data)
{
    char* end = nullptr;
    bool held = true;
    switch (type) {
    case parid_type::byte:
    case parid_type::u8: held = read_integer<uint8_t>(text, end, data); break;
    case parid_type::i8: held = read_integer<int8_t>(text, end, data); break;
    case parid_type::u16: held = read_integer<uint16_t>(text, end, data); break;
    case parid_type::i16: held = read_integer<int16_t>(text, end, data); break;
    case parid_type::u32:
    case parid_type::block:
    case parid_type::big_block: held = read_integer<uint32_t>(text, end, data); break;
    case parid_type::i32: held = read_integer<int32_t>(text, end, data); break;
    case parid_type::f32: store(data, std::strtof(text, &end)); break;
    // Times, texts, functions and records end here, with the text pointer and the data unchanged.
    default: return false;
    }
    // strtoll and strtof leave the end at the start when they find no number. That is accepted
    // only if nothing but blanks remains, and the value is then 0.
    const bool is_number = end != text || is_empty(text);
    text = end;
    return is_number && held;
}

/// Takes a text only if it is one finite number and nothing else: of "12 000" or "2.9" an integer would else get the
/// beginning. An integer may have a fraction of zeros.
bool text_to_single_number(parid_type type, const char* text, uint8_t* data)
{
    // Blanks go first because is_hexadecimal looks at the very first characters.
    text = behind_blanks(text);
    if (!text_to_number(type, text, data))
        return false;
    if (type == parid_type::f32) {
        if (!std::isfinite(load<float>(data)))
            return false;
    } else if (*text == '.') {
        // The integer was read up to the point. From "2.0" nothing remains behind the zeros, so it
        // is taken as 2; from "2.9" the 9 remains and the text is refused.
        text += 1 + std::strspn(text + 1, "0");
    }
    return is_empty(text);
}

bool is_assumed_integer(const par_descriptor& value)
{
    // The comparison relies on the integer types standing together in parid_type, from byte to
    // u32.
    return value.type >= parid_type::byte && value.type <= parid_type::u32 && value.detail != 0;
}

/// The drive may have a real number or a text where an integer is assumed. So the text is taken only if it is a whole
/// number that fits into `length` bytes, with or without a sign.
bool text_to_whole_number(const char* text, uint16_t length, uint8_t* data)
{
    char* end = nullptr;
    // Being read as a real number, "1e3" is taken as 1000. An empty text is refused here, unlike
    // in text_to_single_number. NaN fails the comparison with floor and infinity fails the range,
    // so the cast below gets only values that it can represent.
    const double number = std::strtod(text, &end);
    const bool is_all_of_text = end != text && is_empty(end);
    if (!(is_all_of_text && number == std::floor(number) && fits(number, length)))
        return false;
    const auto whole = static_cast<int64_t>(number);
    // Copies the low bytes, which come first on a little-endian machine: -1 with a length of 2
    // gives FF FF.
    std::memcpy(data, &whole, length);
    return true;
}

bool record_to_text(const descriptor_table& table, const par_descriptor& record, const uint8_t* data,
                    char* text, real_text reals)
{
    bool converted = true;
    char* next = text;
    // Four members have room: the longest number, a REAL with nine digits, takes 15 characters,
    // which makes 63 with three blanks between them.
    const char* const end = text + parameter_text_size;
    table.for_each_member(record, [&](const par_descriptor& member) {
        if (next != text)
            *next++ = ' ';
        converted = number_to_text(member.type, data, next, end - next, reals);
        next += converted ? std::strlen(next) : 0;
        data += length_of(member);
        return converted;
    });
    return converted;
}

bool text_to_record(const descriptor_table& table, const par_descriptor& record, const char* text,
                    uint8_t* data)
{
    bool converted = true;
    bool first = true;
    table.for_each_member(record, [&](const par_descriptor& member) {
        // After a value the text points at the separator, which may be any character, so "3 5" and
        // "3,5" both give 3 and 5. When the text has run out, the remaining members read an empty
        // text and become 0.
        if (!first && *text != '\0')
            ++text; // one character stands between two values
        first = false;
        converted = text_to_number(member.type, text, data);
        data += length_of(member);
        return converted;
    });
    return converted;
}

void date_to_text(const uint8_t* data, char* text)
{
    const calendar_date date = unpack_date_time_t5(data);
    std::snprintf(text, parameter_text_size, "%u/%02u/%02u,%02u:%02u:%02u.%02u", date.year, date.month,
                  date.day, date.hour, date.minute, date.second, date.hundredths);
}

} // namespace

const par_descriptor* ptr_par_desc(const global_block& manager, uint16_t par_id)
{
    return parameters_of(manager).find(descriptor_key(par_id));
}

const par_descriptor* ptr_errinf_desc(const global_block& manager, uint16_t error_number)
{
    // Error numbers are looked up as they are; the grouping by eight in descriptor_key holds for
    // parameters only.
    return descriptor_table(manager.error_descriptors.address).find(error_number);
}

uint16_t len_par_dat(const global_block& manager, uint16_t par_id)
{
    const par_descriptor* value = ptr_par_desc(manager, par_id);
    return value ? length_of(parameters_of(manager), *value) : no_descriptor;
}

void info_par_dat(const global_block& manager, uint16_t par_id, uint16_t type_and_length[2])
{
    const par_descriptor* value = ptr_par_desc(manager, par_id);
    type_and_length[0] = value ? static_cast<uint16_t>(value->type) : no_descriptor;
    // For an unknown type the second element keeps what the caller had put there.
    if (!value || value->type < parid_type::unknown)
        type_and_length[1] = len_par_dat(manager, par_id);
}

void copy_service_par_dat(const global_block& manager, uint16_t par_id, const void* source, void* destination,
                          uint16_t& length)
{
    length = len_par_dat(manager, par_id);
    // Without a descriptor the full six bytes are copied, so source and destination must both have
    // that much room. For a value that is too long the caller still gets the length, by which it
    // can tell that nothing was copied.
    if (length == no_descriptor)
        length = request_data_size;
    if (length <= request_data_size)
        std::memcpy(destination, source, length);
}

bool number_to_text(parid_type type, const void* value, char* text, size_t room, real_text reals)
{
    const auto* const data = static_cast<const uint8_t*>(value);
    const auto as_unsigned = [&](unsigned long number) { std::snprintf(text, room, "%lu", number); };
    const auto as_signed = [&](long number) { std::snprintf(text, room, "%ld", number); };
    switch (type) {
    case parid_type::byte:
    case parid_type::u8: as_unsigned(data[0]); return true;
    case parid_type::u16: as_unsigned(load<uint16_t>(data)); return true;
    case parid_type::u32:
    case parid_type::block:
    case parid_type::big_block: as_unsigned(load<uint32_t>(data)); return true;
    case parid_type::i8: as_signed(load<int8_t>(data)); return true;
    case parid_type::i16: as_signed(load<int16_t>(data)); return true;
    case parid_type::i32: as_signed(load<int32_t>(data)); return true;
    case parid_type::f32: {
        const auto number = load<float>(data);
        std::snprintf(text, room, "%.8g", number);
        // Reads the eight digits back and adds a ninth only if they give another number; nine
        // digits identify every finite float. NaN is excluded because it never equals itself.
        if (reals == real_text::exact && std::isfinite(number) && std::strtof(text, nullptr) != number)
            std::snprintf(text, room, "%.9g", number);
        return true;
    }
    default: return false;
    }
}

uint16_t convert_rd_dat_to_text(const global_block& manager, uint16_t par_id, const void* data, char* text,
                                uint16_t& length, real_text reals)
{
    *text = '\0';
    const descriptor_table table = parameters_of(manager);
    const par_descriptor* value = ptr_par_desc(manager, par_id);
    if (!value)
        return error::parameter_id_invalid;

    length = length_of(table, *value);
    const auto* bytes = static_cast<const uint8_t*>(data);
    bool converted = true;
    switch (value->type) {
    case parid_type::none: break;
    case parid_type::time: date_to_text(bytes, text); break;
    case parid_type::record: converted = record_to_text(table, *value, bytes, text, reals); break;
    case parid_type::text:
    case parid_type::function:
        // The bytes from the drive need no terminator, so one is added. A longer value leaves the
        // text empty and still returns 0: the caller has to look at the length.
        if (length <= request_data_size) {
            std::memcpy(text, bytes, length);
            text[length] = '\0';
        }
        break;
    default: converted = number_to_text(value->type, bytes, text, parameter_text_size, reals);
    }
    return converted ? 0 : error::data_to_text_impossible;
}

uint16_t convert_text_to_wr_dat(const global_block& manager, uint16_t par_id, const char* text, void* data,
                                uint16_t& length)
{
    const descriptor_table table = parameters_of(manager);
    const par_descriptor* value = ptr_par_desc(manager, par_id);
    if (!value)
        return error::parameter_id_invalid;

    length = length_of(table, *value);
    auto* bytes = static_cast<uint8_t*>(data);
    bool converted = true;
    switch (value->type) {
    case parid_type::none: break;
    case parid_type::record: converted = text_to_record(table, *value, text, bytes); break;
    case parid_type::text:
    case parid_type::function:
        if (length <= request_data_size) {
            // A short text is filled up with zeros: "AB" with a length of 4 gives A, B, 0, 0. A
            // text that is as long as the value or longer fills it without a terminator.
            std::memset(bytes, 0, length);
            std::memcpy(bytes, text, strnlen(text, length));
        }
        break;
    default:
        converted = is_assumed_integer(*value) ? text_to_whole_number(text, length, bytes)
                                               : text_to_single_number(value->type, text, bytes);
    }
    return converted ? 0 : error::text_to_data_impossible;
}

bool parid_ok_for_NoNetTrace(const global_block& manager, uint16_t par_id)
{
    const par_descriptor* value = ptr_par_desc(manager, par_id);
    // Without a descriptor the answer is false, so reads of unknown parameters stay in the trace.
    return value && ((value->type >= parid_type::byte && value->type <= parid_type::f32) ||
                     value->type == parid_type::eight_bytes);
}

calendar_date unpack_date_time_t5(const void* packed)
{
    const auto* data = static_cast<const uint8_t*>(packed);
    uint64_t bits = 0;
    // The first byte holds the highest bits, whatever the byte order of the machine. The seven
    // fields fill the 40 bits exactly, from the year at bit 33 down to the hundredths at bit 0.
    for (int i = 0; i < 5; ++i)
        bits = bits << 8 | data[i];
    const auto take = [&](int shift, int width) {
        return static_cast<uint8_t>(bits >> shift & ((1u << width) - 1));
    };
    const uint8_t year = take(33, 7);
    // Two-digit years turn at 90: 24 becomes 2024 and 95 becomes 1995.
    return {.year = static_cast<uint16_t>(year < 90 ? 2000 + year : 1900 + year),
            .month = take(29, 4),
            .day = take(24, 5),
            .hour = take(19, 5),
            .minute = take(13, 6),
            .second = take(7, 6),
            .hundredths = take(0, 7)};
}

} // namespace nc_manager
