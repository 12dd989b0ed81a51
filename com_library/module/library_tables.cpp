// What the module tells about itself: its package, its version and the tags of its build. The compiler makes the tables.

#include "life_cycle/library_info.h"

#include <algorithm>
#include <string_view>

namespace vorta::Library
{
namespace
{

// The values index texts and the entries of the string table, and the data table refers to texts
// by them. A new value needs its text at the same position, and text_count must stay last.
enum Text : unsigned long
{
    package_name,
    package_version,
    library_name,
    library_version,
    base_tag_name,
    base_tag,
    library_tag_name,
    library_tag,
    text_count,
};

constexpr std::string_view texts[text_count] = {
    "vorta", "5.24.3.10", "VtCom", "5.24.3", "Shared", "base_5.24.3", "Library", "com_5.24.3",
};

constexpr size_t charactersNeeded()
{
    size_t count = 0;
    // Each text needs one more byte for its NUL: "vorta" takes 6, and all eight together take 67.
    for (const std::string_view text : texts)
        count += text.size() + 1;
    return count;
}

struct StringTable
{
    Internal::StringArrayData entries[text_count];
    char characters[charactersNeeded()];
};

constexpr StringTable makeStringTable()
{
    // Zeroing the table supplies the NULs, since only the characters themselves are copied below.
    StringTable table{};
    size_t used = 0;
    for (size_t i = 0; i < text_count; ++i) {
        // An offset counts from its own entry, not from the start of the table. With entries of 8
        // bytes, entry 0 gets 8 * 8 + 0 = 64 and entry 1 gets 7 * 8 + 6 = 62.
        const size_t restOfEntries = (text_count - i) * sizeof(Internal::StringArrayData);
        table.entries[i] = {uint32_t(restOfEntries + used), uint32_t(texts[i].size())};
        std::ranges::copy(texts[i], table.characters + used);
        used += texts[i].size() + 1;
    }
    return table;
}

constexpr unsigned long table_revision = 200;
constexpr unsigned long property_count = 2;
// Index 9 in LIBRARY_INFO_DATA is base_tag_name, behind the revision, four names and four numbers.
// Anything inserted before it must raise this value.
constexpr unsigned long first_property = 9; ///< its place in the data table

constexpr StringTable LIBRARY_INFO_STRING_DATA = makeStringTable();

// clang-format off
constexpr unsigned long LIBRARY_INFO_DATA[] = {
    table_revision,
    package_name, package_version, library_name, library_version,
    property_count, first_property, 0, 0,
    base_tag_name, base_tag,
    library_tag_name, library_tag,
    0,
};
// clang-format on

[[maybe_unused]] const VtLibraryInfo* const info =
    Internal::registerLibraryInfo(LIBRARY_INFO_STRING_DATA.entries, LIBRARY_INFO_DATA);

} // namespace
} // namespace vorta::Library
