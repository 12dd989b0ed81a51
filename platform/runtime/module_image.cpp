/*
 * Builds module images from a description and reads them back in place, without copying. An image
 * is a header with big-endian numbers, a table of section starts with one more entry for the end,
 * and the sections. ImageReader::valid is the one reading method that tests for NULL and the
 * marks, so it has to come before the others.
 */
#include "runtime/module_image.h"

#include <algorithm>

#include "clock_and_text.h"

namespace platform
{
namespace
{

// Further places in the header; its numbers are big-endian.
constexpr uint32_t packed_name_at = 4;
constexpr uint32_t size_at = 14;
constexpr uint32_t section_starts_at = 32;

// Places in section 0.
constexpr uint32_t version_at = 0;
constexpr uint32_t revision_at = 6;
constexpr uint32_t information_at = 28;
constexpr uint32_t description_length = 40;

constexpr uint8_t first_mark = 0x2B;
constexpr uint8_t second_mark = 0x97;
constexpr int usual_sections = 3;

uint32_t read_u32(const uint8_t* from)
{
    return uint32_t{from[0]} << 24 | uint32_t{from[1]} << 16 | uint32_t{from[2]} << 8 | from[3];
}

void write_u32(std::string& to, uint32_t at, uint32_t value)
{
    // Highest byte first: 0x1234 is written as 00 00 12 34.
    for (int shift = 24; shift >= 0; shift -= 8)
        to[at++] = static_cast<char>(value >> shift);
}

std::string description(const ModuleImage& image)
{
    std::string text(description_length, '\0');
    // The two halves of the version lie apart: 0x5240 puts 0x52 at 0 and 0x40 at 6.
    // ImageReader::version joins them again.
    text[version_at] = static_cast<char>(image.version >> 8);
    text[revision_at] = static_cast<char>(image.version);
    text[information_at] = static_cast<char>(image.nc_type);
    text[information_at + 1] = static_cast<char>(image.owner);
    // 40 - 28 - 2 leaves 10 bytes for info; what is longer is cut, what is shorter is followed by
    // zeros.
    const auto rest = std::min<size_t>(image.info.size(), description_length - information_at - 2);
    std::copy_n(image.info.begin(), rest, text.begin() + information_at + 2);
    return text;
}

} // namespace

std::string ModuleImage::bytes() const
{
    if (!raw.empty())
        return raw;
    // Numbers may have gaps: content for section 5 alone gives a count of 6, with the sections
    // between left empty.
    const int count = std::max(usual_sections, sections.empty() ? 0 : sections.rbegin()->first + 1);
    // With the usual 3 sections the table has 4 entries, so section 0 begins at 32 + 16 = 48.
    std::string image(section_starts_at + 4 * (count + 1), '\0');
    image[0] = static_cast<char>(first_mark);
    image[1] = static_cast<char>(second_mark);
    image[kind_at] = static_cast<char>(kind);
    image[3] = 2;
    uint8_t packed[8] = {};
    conv_asc2kqstr(name.c_str(), packed);
    std::copy_n(packed, sizeof packed, image.begin() + packed_name_at);
    image[section_count_at] = static_cast<char>(count);
    for (int number = 0; number < count; ++number) {
        image.resize((image.size() + 3) & ~size_t{3});
        write_u32(image, section_starts_at + 4 * number, image.size());
        // Section 0 comes from the description, so content given under the number 0 is not used.
        if (number == 0)
            image += description(*this);
        else if (const auto found = sections.find(number); found != sections.end())
            image += found->second;
    }
    // The end entry closes the last section. Lengths are differences of starts, so padding counts
    // as part of the section before it: 5 bytes followed by another section read as 8.
    write_u32(image, section_starts_at + 4 * count, image.size());
    write_u32(image, size_at, image.size());
    return image;
}

bool ImageReader::valid() const
{
    return image_ != nullptr && image_[0] == first_mark && image_[1] == second_mark;
}

uint32_t ImageReader::size() const { return read_u32(image_ + size_at); }

bool ImageReader::section(uint32_t number, uint32_t& start, uint32_t& length) const
{
    // A number below the count also has a following table entry, which serves as the section's
    // end.
    if (number >= section_count())
        return false;
    start = read_u32(image_ + section_starts_at + 4 * number);
    const uint32_t end = read_u32(image_ + section_starts_at + 4 * (number + 1));
    // Wraps when the end lies before the start; the result is then false, and start and length
    // must not be used.
    length = end - start;
    return start <= end && end <= size();
}

uint8_t ImageReader::nc_type() const
{
    uint32_t start = 0, length = 0;
    return section(0, start, length) && length > information_at ? image_[start + information_at] : 0;
}

uint16_t ImageReader::version() const
{
    uint32_t start = 0, length = 0;
    if (!section(0, start, length) || length <= revision_at)
        return 0;
    return static_cast<uint16_t>(image_[start + version_at] << 8 | image_[start + revision_at]);
}

bool ImageReader::name(char (&text)[12]) const
{
    return conv_kqstr2asc(image_ + packed_name_at, text) == status::done && text[0] != '\0';
}

} // namespace platform
