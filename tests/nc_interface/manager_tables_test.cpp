// Reads the generated binary tables back, as the manager and its clients do.
#include "block_parameter.h"
#include "manager_texts.h"

#include <cstring>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <vector>

using namespace nc_manager;

namespace
{
using namespace test_support;

/// Ascending, a power of two, and filled up with copies of the last row.
void expect_sorted_and_padded(const std::uint8_t* table, std::size_t rows, std::size_t padded)
{
    // The count at the head of the table includes the copies, so a reader sees a full power of two
    // and not the number of real rows.
    ASSERT_EQ(read<std::uint16_t>(table), padded);
    // Strictly ascending, so no key occurs twice among the real rows.
    for (std::size_t i = 1; i < rows; ++i)
        ASSERT_LT(descriptor(table, i - 1).key, descriptor(table, i).key);
    // The copies keep the keys from falling towards the end, so a search by halving works over the
    // padded length as well.
    for (std::size_t i = rows; i < padded; ++i)
        ASSERT_EQ(descriptor(table, i), descriptor(table, rows - 1));
    // 65535 is the highest key that 16 bits can hold, so a search always finds a row whose key is
    // not below the one it looks for.
    EXPECT_EQ(descriptor(table, rows - 1).key, 65535);
}

TEST(ManagerTables, DescriptorsAreSortedAndPadded)
{
    // Each padded length is the next power of two above the number of rows: 2406 gives 4096 and
    // 1386 gives 2048.
    expect_sorted_and_padded(par_desc, 2406, 4096);
    expect_sorted_and_padded(errinf_desc, 1386, 2048);
}

TEST(ManagerTables, ParametersHaveTheirTypes)
{
    const std::map<std::uint16_t, std::uint8_t> types{{93, 6},   {113, 4},  {114, 8},   {117, 3},   {128, 5},
                                                      {178, 7},  {191, 0},  {500, 13},  {1011, 9},  {1577, 1},
                                                      {3072, 6}, {115, 12}, {1060, 11}, {65535, 12}};
    for (const auto& [key, type] : types)
        EXPECT_EQ(descriptor(par_desc, position_of(par_desc, key)).type, type) << key;
    EXPECT_EQ(descriptor(par_desc, position_of(par_desc, 1060)).detail, 6);
}

TEST(ManagerTables, RecordsNameTheDescriptorsOfTheirMembers)
{
    // The records lie behind the two bytes of the count and the four bytes of each descriptor,
    // copies included: 2 + 4 * 4096 = 16386 bytes from the start.
    const std::uint8_t* records = par_desc + 2 + 4 * read<std::uint16_t>(par_desc);
    // The members are expected in the order of the record and not sorted, as 432 with 501 before
    // 500 shows.
    const std::map<std::uint16_t, std::vector<std::uint16_t>> members{
        {115, {159, 419}}, {167, {152, 156, 157}}, {176, {171}}, {432, {501, 500}}, {65535, {180, 181}}};
    for (const auto& [key, expected] : members) {
        // For these parameters the detail of the descriptor is the index of a record of eight
        // bytes, which has room for four members.
        const std::uint8_t* record = records + 8 * descriptor(par_desc, position_of(par_desc, key)).detail;
        std::vector<std::uint16_t> found;
        // A zero ends a record with fewer than four members. The entries are positions in the
        // descriptor table and not parameter numbers, so each is looked up there to get its key.
        for (int i = 0; i < 4 && read<std::uint16_t>(record + 2 * i); ++i)
            found.push_back(descriptor(par_desc, read<std::uint16_t>(record + 2 * i)).key);
        EXPECT_EQ(found, expected) << key;
    }
}

TEST(ManagerTables, ErrorsHaveTextsAtThePositionOfTheirDescriptor)
{
    struct Case
    {
        std::uint8_t info_type;
        Text text;
    };
    const Case cases[] = {
        {0, {3, "Write access for a read-only parameter", ""}},
        {6, {29219, "Invalid value for PLCopen parameter ", "PLCopen_FB"}},
        {7,
         {32185, "Data of a parameter in a parameter list longer than 6 bytes",
          "Index of this parameter in the parameter list"}},
        {7,
         {64015, "No integral cycle time ratio between NetCyc and POWERLINK \"multiplexed\"",
          "NetCyc cycle time [usec]"}},
        {0, {11000, "Drive error 11000", ""}},
        {0, {65535, "Response error", ""}},
    };
    // The text index counts only the 1386 real rows, while the descriptor table is padded to 2048.
    // The four bytes behind the count hold the size of the text data.
    ASSERT_EQ(read<std::uint16_t>(etx_001_01), 1386);
    ASSERT_EQ(read<std::uint32_t>(etx_001_01 + 2), sizeof etx_001_02);
    for (const Case& c : cases) {
        // One position serves both tables, so they must have the same order. The key 65535 also
        // fills the padding, where there are no texts, so its position has to be that of the real
        // row.
        const std::size_t position = position_of(errinf_desc, c.text.number);
        EXPECT_EQ(descriptor(errinf_desc, position).type, c.info_type) << c.text.number;
        EXPECT_EQ(text(etx_001_01, etx_001_02, position), c.text) << c.text.number;
    }
}

TEST(ManagerTables, ParametersHaveNamesAtThePositionOfTheirDescriptor)
{
    // The texts are compared exactly, with double and trailing spaces, because clients read them
    // as they stand in the table.
    const Text cases[] = {
        {1, "INTERNAL1", ""},
        {4, "CustosDrive: Status", ""},
        {312, "CTRL Flux:  Magnetizing current limiter: Upper limit", ""},
        {1335, "Encoderless control: Transition time  ", ""},
        {65535, "Messages: Error response", ""},
    };
    ASSERT_EQ(read<std::uint16_t>(etx_001_03), 2406);
    ASSERT_EQ(read<std::uint32_t>(etx_001_03 + 2), 81690u);
    ASSERT_EQ(sizeof etx_001_04, 81690u);
    for (const Text& expected : cases)
        EXPECT_EQ(text(etx_001_03, etx_001_04, position_of(par_desc, expected.number)), expected);
}

TEST(ManagerTables, FunctionBlocksAreNamed)
{
    // Behind a count of four bytes each row takes 44 bytes: four for the number of the block and
    // 40 for its name, which ends with a zero.
    const auto id = [](std::size_t i) { return read<std::uint32_t>(MC_FB_INFO_BIN_DAT + 4 + 44 * i); };
    const auto name = [](std::size_t i) {
        return reinterpret_cast<const char*>(MC_FB_INFO_BIN_DAT + 8 + 44 * i);
    };
    constexpr std::uint32_t unused_row = 0xFFFFFFFF;
    ASSERT_EQ(read<std::uint32_t>(MC_FB_INFO_BIN_DAT), 256u);
    EXPECT_EQ(id(0), 1u);
    EXPECT_STREQ(name(0), "MC_InitFunction");
    EXPECT_EQ(id(31), 32u);
    EXPECT_STREQ(name(31), "FB_MC_MoveAbsolute");
    // Rows 0 and 31 have just been checked, so the search for the first unused row starts there.
    // From that row to the end all must be unused and without a name, so the used rows have no gap
    // after row 31.
    std::size_t end = 31;
    while (end < 256 && id(end) != unused_row)
        ++end;
    EXPECT_LT(end, 256u);
    for (std::size_t i = end; i < 256; ++i) {
        ASSERT_EQ(id(i), unused_row);
        ASSERT_STREQ(name(i), "");
    }
}

TEST(BlockParameter, CountsTypesParametersAndInstances)
{
    using namespace drive_block;
    // A parameter takes eight numbers, one for each instance, so parameter 5 of the eprom block
    // lies 5 * 8 = 40 above 10240, at 10280.
    EXPECT_EQ(block_parameter(Type::logic, logic::mode, 1), 3073);
    EXPECT_EQ(block_parameter(Type::latch, latch::mode, 15), 0x9E07);
    EXPECT_EQ(block_parameter(Type::eprom, 5, 0), 10280);
    // Instances of the library lie in a second range. For mux this is 0x2C00 + 0xC0 + 2 = 0x2CC2,
    // moved up by 0x7800 to 0xA4C2.
    EXPECT_EQ(block_parameter(Type::mux, 24, first_library_instance + 2), 0x2C00 + 24 * 8 + 2 + 0x7800);
}
} // namespace
