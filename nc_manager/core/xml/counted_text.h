/// Texts inside modules and documents have a length instead of a terminator. Comparing them, copying them into bounded
/// buffers and reading numbers from them. Every copy is cut to its buffer and terminated.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace nc_manager
{

/// A text in the buffer of someone else: not copied, not terminated.
struct nc_xml_txt
{
    const char* text;
    uint32_t length;

    operator std::string_view() const { return {text, length}; }
};
static_assert(sizeof(nc_xml_txt) == 8);

bool is_blank(char character);

/// Appends the number and the text.
void strcat_number_and_string(char* destination, size_t size, uint32_t number, const char* text);

/// Turns a text into upper case, in place; 0 is allowed.
void nc_strupr(char* text);

void text_string_copy(const char* source, size_t length, char* destination, size_t size);

/// Returns the position behind the copied text.
const char* copy_nc_xml_text_to_string(const nc_xml_txt& source, char* destination, size_t size);

/// Returns 0 when the string is exactly these `length` characters.
int text_string_compare(const char* text, const char* string, size_t length);

/// Returns 0 for equal texts, and 1 when their lengths differ.
int nc_xml_txt_compare(const nc_xml_txt& left, const nc_xml_txt& right);

enum class blanks
{
    keep,
    skip_leading,
    trim
};

/// Copies what stands before the separator and returns the separator's position, or 0 when there is none.
const char* string_copy_until_separator(char* destination, size_t size, const char* text, const char* end,
                                        char separator, blanks treatment);

/// Returns the number in a text, hexadecimal after "0x" and else decimal; 0 when the text is no number.
uint32_t nc_text_to_ulong(std::string_view text);
/// Does the same, cut to 16 bits: 65537 is 1.
uint16_t nc_text_to_UINT(std::string_view text);
float nc_text_to_REAL(std::string_view text);

/// Reads a number of 16 bits. Returns false when the text is anything else: "1 61" is not 1.
bool nc_text_is_UINT(std::string_view text, uint16_t& number);
/// Reads a number with a decimal point. Returns false when the text is anything else: "0,5" is not 0.
bool nc_text_is_REAL(std::string_view text, float& number);

/// Writes a version as text: 0x2450 is "2.45.0".
void nc_version_to_string(uint16_t version, char (&text)[7]);

} // namespace nc_manager
