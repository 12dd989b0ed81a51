// Data modules as the controller's module table reads them.

#include "bench/controller.h"
#include "data_module.h"
#include "memory.h"
#include "modules.h"
#include "nc_interface_calls.h"

#include <gtest/gtest.h>

using namespace bench;

namespace
{

// A failure of either call gives "missing", which tests can tell from a section that exists but is
// empty. The explicit length keeps zero bytes in the result.
std::string section(const void* module, uint32_t number)
{
    void* address = nullptr;
    uint32_t length = 0;
    if (MO_read(module, number, 0, &address) != 0 || MO_section_lng(module, number, &length) != 0)
        return "missing";
    return {static_cast<const char*>(address), length};
}

// The status of the search is dropped, so callers ask for names they have added before.
uint32_t handle_of(const char* name)
{
    uint32_t handle = 0;
    moFindByName(name, 1, 0, &handle);
    return handle;
}

TEST(ModuleTable, ReadsTheSectionsOfAnImage)
{
    Controller plc;
    plc.add(
        {.name = "texts", .nc_type = 13, .version = 0x1234, .sections = {{1, "one"}, {2, ""}, {4, "four4"}}});
    const uint32_t handle = handle_of("texts");
    const void* module = moGetModulePtr(handle);
    // Sections begin at a multiple of 4; the filling counts as part of the one before.
    EXPECT_EQ(section(module, 1), std::string("one\0", 4));
    EXPECT_EQ(section(module, 2), "");
    EXPECT_EQ(section(module, 4), "four4");
    EXPECT_EQ(section(module, 5), "missing");
    EXPECT_EQ(moGetVersion(handle) << 8 | moGetRevision(handle), 0x1234);

    uint8_t type = 0;
    // Byte 28 of section 0 holds the module type; the result is the number of bytes read.
    EXPECT_EQ(moReadS(handle, &type, moOffset(handle, 0, 28, 0), 1), 1);
    EXPECT_EQ(type, 13);
    std::string end(100, '\0');
    const uint32_t last_bytes = moOffset(handle, 4, 3, 0);
    // Section 4 holds five bytes, so two are left from offset 3: a read of 100 is cut at the end
    // of the image and returns 2.
    EXPECT_EQ(moReadS(handle, end.data(), last_bytes, 100), 2);
}

/// Built by hand, as the NC manager does it: the header's layout is agreed with others.
TEST(ModuleTable, InstallsAnImageThatStandsInMemory)
{
    Controller plc;
    plc.add({.name = "first", .nc_type = 27, .sections = {{2, "old data"}}});
    plc.add({.name = "second", .nc_type = 33});
    const uint32_t handle = handle_of("first");
    const void* old_module = moGetModulePtr(handle);

    // Section n runs from section_start[n] to the next entry: section 1 is empty (88 to 88),
    // section 2 has the 8 bytes from 88 to 96, and section 3 ends with the image at 100.
    nc_module_header header{.mark = {0x2B, 0x97},
                            .kind = 'F',
                            .format = 2,
                            .section_count = 3,
                            .total_size = 100,
                            .section_start = {48, 88, 88, 96},
                            .version = 1,
                            .revision = 2,
                            .info = {.type = 27}};
    conv_asc2kqstr("first", header.name);
    void* image = nullptr;
    ASSERT_EQ(KqmAllocModuleMemory(100, 65, &image), 0u);
    std::memcpy(image, &header, sizeof header);
    std::memcpy(static_cast<char*>(image) + 88, "new data\0\0\0\0", 12);
    uint32_t installed = 0;
    // The table takes the block itself, not a copy, so header and data must be complete before
    // this call.
    ASSERT_EQ(KQ_installEx(image, 0, 0, &installed), 0u);

    EXPECT_EQ(installed, handle) << "a replaced module keeps its place";
    EXPECT_EQ(moGetModulePtr(handle), image);
    EXPECT_EQ(section(old_module, 2), "old data") << "others may still read the old image";

    uint32_t ident = 0, length = 0, third = 1;
    void* data = nullptr;
    EXPECT_NE(ncda_id(33, "first", &ident), 0u) << "the type must agree";
    ASSERT_EQ(ncda_id(27, "first", &ident), 0u);
    ASSERT_EQ(ncda_inf(ident, &data, &length, &third), 0u);
    EXPECT_EQ(std::string(static_cast<char*>(data), length), "new data");
    // The two numbers add up to 8, exactly the section's size; 4 and 5 below would reach 9. The
    // write goes into the image itself, so the pointer obtained before shows it.
    EXPECT_EQ(ncda_wr(ident, "DATA", 4, 4), 0u);
    EXPECT_EQ(std::string(static_cast<char*>(data), length), "new DATA");
    EXPECT_NE(ncda_wr(ident, "DATA", 4, 5), 0u) << "beyond the end";
}

TEST(ModuleTable, RefusesImagesWhoseSectionsLeadOutside)
{
    Controller plc;
    plc.add({.name = "damaged", .nc_type = 27, .sections = {{2, "data"}}});
    auto* image = static_cast<uint8_t*>(moGetModulePtr(handle_of("damaged")));
    // Bounds are judged for the section being read: section 2 is refused, while section 1 does not
    // depend on this entry and stays readable.
    image[44] = 0x7F; // end of section 2
    EXPECT_EQ(section(image, 2), "missing");
    EXPECT_EQ(section(image, 1), "");
}

} // namespace
