// Data modules and files that the manager writes and reads back.

#include "core/runtime/platform_functions.h"
#include "core/state/packed_date.h"
#include "data_module.h"
#include "error_numbers.h"
#include "managed_drive.h"
#include "network/transfer/data_objects.h"
#include "network/transfer/nc_files.h"
#include "network/transfer/transfer_jobs.h"
#include "runtime/module_image.h"

#include <gtest/gtest.h>

#include <string>

using namespace nc_manager;

namespace
{

struct DataObjects : testing::Test
{
    DataObjects()
    {
        InitHxFunct(manager.functions);
        manager.files = {1, FileCreate, FileOpen, FileClose, FileRead, FileWrite, FileCopy, FileDelete};
    }

    std::string content(const data_object& source)
    {
        object_data found;
        if (nc_get_datobj_data(manager, source, found, error))
            return "error " + std::to_string(error.number);
        return {reinterpret_cast<const char*>(found.data), found.length};
    }

    ManagedDrive drive;
    global_block& manager = drive.manager;
    nc_err_rec error{};
    platform::Files& files = drive.plc.files();
};

TEST(PackedDate, TellsYearsUpTo2089)
{
    const struct
    {
        nc_date_time time;
        uint8_t packed[5];
    } cases[] = {
        {{2026, 3, 1, 14, 25, 30, 7}, {0xFC, 0x61, 0x73, 0x2F, 0x07}},
        {{2027, 12, 31, 23, 59, 59, 99}, {0xFF, 0x9F, 0xBF, 0x7D, 0xE3}},
        {{2028, 1, 1, 0, 0, 0, 0}, {0x38, 0x21, 0x00, 0x00, 0x00}},
    };
    for (const auto& test : cases) {
        uint8_t packed[5];
        nc_pack_date_time_t5(test.time, packed);
        EXPECT_EQ(std::memcmp(packed, test.packed, sizeof packed), 0) << test.time.year;
    }
}

TEST_F(DataObjects, ModuleHasItsDataBehindTheHeader)
{
    const std::string first = "first ", second = "second";
    created_data_module created;
    ASSERT_FALSE(ncdatmod_create(
        manager,
        {.name = "block",
         .info = {.type = data_module_type::data_block, .par_id = 500, .index1 = 2, .version = 0x1000},
         .data = {{first.data(), first.size()}, {second.data(), second.size()}},
         .version = 0x1234},
        created, error));
    const auto* const entry = drive.plc.modules().find("block");
    ASSERT_NE(entry, nullptr);
    EXPECT_EQ(created.ident, entry->handle);
    EXPECT_EQ(entry->version, 0x1234);
    EXPECT_EQ(content({.name = "block", .nc_type = data_module_type::data_block}), first + second);

    const auto* const header = static_cast<const uint8_t*>(entry->image);
    const uint8_t expected_info[] = {33, 0, 1, 0xF4, 0, 2, 0, 2, 0x10, 0, 0, 0};
    EXPECT_EQ(std::memcmp(header + 76, expected_info, sizeof expected_info), 0);
    const uint8_t expected_date[] = {0xFC, 0x61, 0x73, 0x2F, 0x07};
    EXPECT_EQ(std::memcmp(header + 49, expected_date, 5), 0);
    EXPECT_EQ(std::memcmp(header + 55, expected_date, 5), 0);
}

TEST_F(DataObjects, ModuleHasRoomForChecksums)
{
    const struct
    {
        uint32_t length;
        uint8_t type;
        uint32_t end, size, section_2;
    } cases[] = {{420, 33, 508, 512, 88}, {421, 33, 512, 520, 88}, {421, 20, 512, 520, 512}};
    for (const auto& test : cases) {
        created_data_module created;
        ASSERT_FALSE(ncdatmod_create(
            manager, {.name = "size", .info = {.type = test.type}, .data = {{nullptr, test.length}}}, created,
            error));
        const auto& header = *reinterpret_cast<nc_module_header*>(created.data - sizeof(nc_module_header));
        EXPECT_EQ(header.section_start[3], test.end);
        EXPECT_EQ(header.total_size, test.size);
        EXPECT_EQ(header.section_start[2], test.section_2);
        EXPECT_EQ(header.section_start[1], 88u);
    }
}

TEST_F(DataObjects, RefusedModuleLeavesNothingBehind)
{
    const struct
    {
        const char* name;
        uint32_t first, second;
        const char* failing;
        uint16_t number;
        uint32_t info;
    } cases[] = {
        {"elevenchars", 4, 4, nullptr, 32172, 0},
        {"huge", 0xFFFFFFF0, 0x20, nullptr, 32173, 0xFFFFFFFF},
        {"memory", 4, 4, "KqmAllocModuleMemory", 32173, 100},
        {"flush", 4, 4, "KqmFlushModuleMemory", 32174, 77},
        {"install", 4, 4, "KQ_installEx", 32175, 77},
    };
    for (const auto& test : cases) {
        if (test.failing)
            drive.plc.fail(test.failing, 77);
        created_data_module created;
        EXPECT_TRUE(ncdatmod_create(
            manager, {.name = test.name, .info = {}, .data = {{nullptr, test.first}, {nullptr, test.second}}},
            created, error));
        EXPECT_EQ(error.number, test.number) << test.name;
        if (test.info != 0) {
            EXPECT_EQ(error.info, test.info) << test.name;
        }
        EXPECT_EQ(drive.plc.modules().find(test.name), nullptr);
    }
}

TEST_F(DataObjects, UserKeepsDataInAModuleOfHisType)
{
    const std::string data = "recipe..";
    nc_data_module_req request{.name = "recipe",
                               .module_type = 33,
                               .software_id = 0x9000,
                               .version = 0x0102,
                               .length = static_cast<uint32_t>(data.size()),
                               .data = data.data()};
    rzt_cmd_create_datmo(manager, error, request);
    EXPECT_EQ(error.number, 0);
    EXPECT_EQ(request.done, 1);
    EXPECT_EQ(request.ident, drive.plc.modules().find("recipe")->handle);
    EXPECT_EQ(static_cast<const uint8_t*>(drive.plc.modules().find("recipe")->image)[77], 0x90);

    const struct
    {
        std::function<void(nc_data_module_req&)> change;
        uint16_t number;
        uint32_t info;
    } cases[] = {
        {[](auto& r) { r.name[0] = 0; }, 32412, 0},
        {[](auto& r) { r.data = nullptr; }, 32413, 0},
        {[](auto& r) { r.length = 0; }, 32414, 0},
        {[](auto& r) { r.module_type = 27; }, 32133, 27 << 8 | 33},
        {[](auto& r) { std::memset(r.name, 'x', sizeof r.name); }, 32172, 0},
    };
    for (const auto& test : cases) {
        nc_data_module_req wrong = request;
        wrong.done = 0;
        test.change(wrong);
        error = {};
        rzt_cmd_create_datmo(manager, error, wrong);
        EXPECT_EQ(error.number, test.number);
        if (test.info != 0) {
            EXPECT_EQ(error.info, test.info);
        }
        EXPECT_EQ(wrong.done, 0);
    }
    EXPECT_EQ(content({.name = "recipe", .nc_type = 33}), data);
}

TEST_F(DataObjects, FileGetsItsDateAndItsPieces)
{
    ASSERT_FALSE(nc_file_create(manager,
                                {.device = "USER", .name = "trace", .extension = ".bin", .dated = true},
                                {"head", 4}, {"data", 4}, error));
    EXPECT_EQ(files.read("trace_20260301_14253007.bin"), "headdata");
    EXPECT_EQ(content({.name = "trace_20260301_14253007",
                       .kind = data_object_kind::file,
                       .device = "USER",
                       .extension = ".bin"}),
              "headdata");
}

TEST_F(DataObjects, OlderFileStaysUntilTheNewOneIsComplete)
{
    const file_place place{.device = "USER", .name = "table"};
    files.write("table", "old");
    files.write("table.being-written-by-the-nc-manager.tmp", "left by a failure");

    nc_file* file = nullptr;
    ASSERT_FALSE(nc_file_create_new_file(manager, place, file, error));
    std::string expected;
    for (int i = 0; i < 90; ++i) { // more than the buffer takes
        const std::string piece(252, static_cast<char>('a' + i % 26));
        ASSERT_FALSE(nc_file_write_buffered(manager, *file, piece.data(), piece.size(), error));
        expected += piece;
    }
    EXPECT_EQ(files.read("table"), "old");
    ASSERT_FALSE(nc_file_close(manager, file, error));
    EXPECT_EQ(files.read("table"), expected);
    EXPECT_EQ(files.names().size(), 1u);

    files.full(true);
    EXPECT_TRUE(nc_file_create(manager, place, {"new", 3}, {}, error));
    EXPECT_EQ(error.number, 32407);
    EXPECT_EQ(files.read("table"), expected);
    EXPECT_TRUE(nc_file_create(manager, {.device = "USER", .name = "first"}, {"new", 3}, {}, error));
    EXPECT_EQ(files.names().size(), 1u);
}

TEST_F(DataObjects, FilesTellWhyTheyFail)
{
    files.write("there", "x");
    const struct
    {
        file_place place;
        const char* failing;
        uint16_t number;
    } cases[] = {
        {{.device = "", .name = "a"}, nullptr, 32415},
        {{.device = nullptr, .name = "a"}, nullptr, 32415},
        {{.device = "USER", .name = ""}, nullptr, 32401},
        {{.device = "NONE", .name = "a"}, nullptr, 32406},
        {{.device = "USER", .name = "../a"}, nullptr, 32406},
        {{.device = "USER", .name = "a"}, "FileClose", 32408},
    };
    for (const auto& test : cases) {
        if (test.failing)
            drive.plc.fail(test.failing, 7);
        error = {};
        EXPECT_TRUE(nc_file_create(manager, test.place, {"x", 1}, {}, error));
        EXPECT_EQ(error.number, test.number);
    }
    EXPECT_EQ(content({.name = "gone", .kind = data_object_kind::file, .device = "USER"}), "error 32402");
    EXPECT_EQ(content({.name = "there", .kind = data_object_kind::file, .device = "USER"}), "x");
    manager.files.all_present = 0;
    EXPECT_EQ(content({.name = "there", .kind = data_object_kind::file, .device = "USER"}), "error 32416");
}

} // namespace
