/*
 * Copies, compares and parses texts that are given by address and length. Copies into bounded
 * buffers go through text_string_copy, which does the cutting and terminating. The number
 * functions first make such a copy, because strtoul, strtol and strtod read up to a terminator.
 * The nc_text_to functions take the number that a text begins with; the nc_text_is functions also
 * demand that nothing but blanks follows it.
 */
#include "core/xml/counted_text.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace nc_manager
{
namespace
{

/// Room for the longest number that makes sense, with its terminator.
struct number_text
{
    char text[64];

    explicit number_text(std::string_view source)
    {
        text_string_copy(source.data(), source.size(), text, sizeof text);
    }
};

bool is_rest_blank(const char* text) { return std::all_of(text, text + std::strlen(text), is_blank); }

} // namespace

bool is_blank(char character) { return std::isspace(static_cast<unsigned char>(character)) != 0; }

void strcat_number_and_string(char* destination, size_t size, uint32_t number, const char* text)
{
    // If the destination has no terminator within size, used equals size, and snprintf has no room
    // and writes nothing.
    const size_t used = strnlen(destination, size);
    std::snprintf(destination + used, size - used, "%lu%s", static_cast<unsigned long>(number), text);
}

void nc_strupr(char* text)
{
    for (; text && *text; ++text)
        *text = static_cast<char>(std::toupper(static_cast<unsigned char>(*text)));
}

void text_string_copy(const char* source, size_t length, char* destination, size_t size)
{
    // With size 0 there is no room even for the terminator, and size - 1 below would wrap to a
    // huge number.
    if (size == 0)
        return;
    const size_t copied = std::min(length, size - 1);
    // An empty source may come with a null address, which memcpy must not get even for 0 bytes.
    if (copied != 0)
        std::memcpy(destination, source, copied);
    destination[copied] = 0;
}

const char* copy_nc_xml_text_to_string(const nc_xml_txt& source, char* destination, size_t size)
{
    text_string_copy(source.text, source.length, destination, size);
    // Counts from the source, so it is right even when the copy was cut.
    return source.text + source.length;
}

int text_string_compare(const char* text, const char* string, size_t length)
{
    return std::string_view(text, length).compare(string);
}

int nc_xml_txt_compare(const nc_xml_txt& left, const nc_xml_txt& right)
{
    return left.length != right.length ? 1 : std::string_view(left).compare(right);
}

const char* string_copy_until_separator(char* destination, size_t size, const char* text, const char* end,
                                        char separator, blanks treatment)
{
    if (treatment != blanks::keep) {
        while (text < end && is_blank(*text))
            ++text;
    }
    const char* found = std::find(text, end, separator);
    // With trim, " a b ;c" up to ';' gives "a b"; with skip_leading it gives "a b ".
    const char* last = found;
    if (treatment == blanks::trim) {
        while (last > text && is_blank(last[-1]))
            --last;
    }
    text_string_copy(text, static_cast<size_t>(last - text), destination, size);
    return found == end ? nullptr : found;
}

uint32_t nc_text_to_ulong(std::string_view text)
{
    const number_text number(text);
    // The base is chosen here and not by strtoul, which would take "010" as octal 8 instead of 10.
    const bool hexadecimal = text.size() > 1 && text[0] == '0' && (text[1] == 'x' || text[1] == 'X');
    return static_cast<uint32_t>(std::strtoul(number.text, nullptr, hexadecimal ? 16 : 10));
}

uint16_t nc_text_to_UINT(std::string_view text) { return static_cast<uint16_t>(nc_text_to_ulong(text)); }

float nc_text_to_REAL(std::string_view text)
{
    return static_cast<float>(std::strtod(number_text(text).text, nullptr));
}

bool nc_text_is_UINT(std::string_view text, uint16_t& number)
{
    const number_text source(text);
    const bool hexadecimal = source.text[0] == '0' && (source.text[1] == 'x' || source.text[1] == 'X');
    char* end = nullptr;
    const long value = std::strtol(source.text, &end, hexadecimal ? 16 : 10);
    number = static_cast<uint16_t>(value);
    // The comparison catches what the cast has changed: 65537 became 1 and -1 became 65535. An
    // empty text fails because end has not moved. The number is written even when the result is
    // false.
    return end != source.text && is_rest_blank(end) && number == value;
}

bool nc_text_is_REAL(std::string_view text, float& number)
{
    const number_text source(text);
    char* end = nullptr;
    number = static_cast<float>(std::strtod(source.text, &end));
    // strtod also accepts "inf" and "nan", and 1e39 is too large for a float; isfinite refuses
    // them.
    return end != source.text && is_rest_blank(end) && std::isfinite(number);
}

void nc_version_to_string(uint16_t version, char (&text)[7])
{
    char digits[5];
    // Leading zeros keep all four positions filled: 0x0123 becomes "0.12.3", which with its
    // terminator just fits into 7 characters.
    std::snprintf(digits, sizeof digits, "%04X", version);
    std::snprintf(text, sizeof text, "%c.%c%c.%c", digits[0], digits[1], digits[2], digits[3]);
}

} // namespace nc_manager
