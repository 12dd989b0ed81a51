// Values that are longer than one request: they are announced with their length and follow in pieces.

#include "core/channels/acyclic_parameter_channel.h"
#include "core/channels/parameter_types.h"
#include "core/runtime/platform_functions.h"
#include "error_numbers.h"
#include "managed_drive.h"
#include "network/transfer/initial_parameters.h"
#include "network/transfer/parameter_tables.h"
#include "parameter_ids.h"
#include "runtime/module_image.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

using namespace nc_manager;

namespace
{

constexpr uint16_t name_par_id = 161; ///< here a text of 14 characters
constexpr uint8_t name_length = 14;

struct Piece
{
    uint16_t par_id;
    std::string data;

    bool operator==(const Piece&) const = default;
};

/// The drive at the other end of the acyclic channel.
struct AcyclicDrive
{
    std::vector<Piece> written;
    std::map<uint16_t, std::string> values;
    acyc_par_frame request{};

    static AcyclicDrive*& current()
    {
        static AcyclicDrive* drive = nullptr;
        return drive;
    }
    static Status write(uint32_t, const void* frame, uint32_t length, uint32_t*)
    {
        AcyclicDrive& drive = *current();
        drive.request = {};
        std::memcpy(&drive.request, frame, length);
        if (drive.request.command & 1)
            drive.written.push_back(
                {drive.request.par_id, std::string(drive.request.data, drive.request.data + length - 4)});
        return 0;
    }
    static Status read(uint32_t, void* buffer, uint32_t size, uint32_t* length)
    {
        acyc_par_frame answer = current()->request;
        const std::string& value = current()->values[answer.par_id];
        std::memset(answer.data, 0, sizeof answer.data);
        std::memcpy(answer.data, value.data(), value.size());
        std::memcpy(buffer, &answer, size);
        *length = size;
        return 0;
    }
};

struct LongValues : testing::Test
{
    LongValues() : descriptors(par_desc, par_desc + sizeof par_desc)
    {
        InitHxFunct(manager.functions);
        for (size_t at = 2; at + 4 <= descriptors.size(); at += 4) {
            uint16_t key;
            std::memcpy(&key, &descriptors[at], sizeof key);
            if (key == name_par_id) {
                descriptors[at + 2] = static_cast<uint8_t>(parid_type::text);
                descriptors[at + 3] = name_length;
            }
        }
        manager.parameter_descriptors.address = descriptors.data();

        AcyclicDrive::current() = &acyclic;
        powerlink.plAcycWrite = AcyclicDrive::write;
        powerlink.plAcycRead = AcyclicDrive::read;
        drive.node.powerlink = &powerlink;
        drive.plc.add({.name = "names",
                       .nc_type = 16,
                       .sections = {{2, R"(<DraxisParameters><Parameter ID="161" Value="ten digits" />)"
                                        R"(</DraxisParameters>)"}}});
    }

    void deploy_table(const char* name)
    {
        deployed.drive_parameter_module = {name, static_cast<uint32_t>(std::strlen(name))};
        drive.axis_object.depl_rec = &deployed;
        drive.axis_object.deployed = 1;
    }

    void transfer_initial_parameters(int most_cycles)
    {
        while (DrxParInit_transfer_par_channel(manager, drive.node, 0) && --most_cycles > 0)
            drive.cycle();
    }

    std::vector<uint8_t> descriptors;
    nc_depl_rec deployed{};
    ManagedDrive drive{ManagedDrive::powerlink_kind};
    global_block& manager = drive.manager;
    AcyclicDrive acyclic;
    nc_plk_fkt_tab powerlink{};
    nc_err_rec error{};
};

TEST_F(LongValues, OfATableFillTheirLengthWithZeros)
{
    const module_request request{manager, drive.node, drive.axis_object, error};
    object_data table;
    ASSERT_FALSE(nc_get_datobj_data(manager, {.name = "names", .nc_type = 16}, table, error));
    EXPECT_EQ(rzt_cmd_xml_drx_par_download_execute(request, table, false), 1);
    EXPECT_EQ(error.number, 0);
    const std::string text = "ten digits" + std::string(acyclic_data_size - 10, '\0');
    const std::vector<Piece> expected = {{name_par_id, std::string("\x0E\0\0\0", 4)},
                                         {parid::write_last_block_segment, text}};
    EXPECT_EQ(acyclic.written, expected);
}

TEST_F(LongValues, OfTheDriveComeIntoTheTableUnlessTheyWouldBreakIt)
{
    const module_request request{manager, drive.node, drive.axis_object, error};
    object_data table;
    ASSERT_FALSE(nc_get_datobj_data(manager, {.name = "names", .nc_type = 16}, table, error));
    const struct
    {
        const char* value;
        uint8_t length;
        uint16_t number;
    } cases[] = {{"motor 1", 7, 0}, {"5\" drive", 8, 32156}, {"", 80, 32157}};
    for (const auto& test : cases) {
        acyclic.values[name_par_id] = std::string(1, static_cast<char>(test.length)) + std::string(3, '\0');
        acyclic.values[parid::read_last_block_segment] = test.value;
        error = {};
        stored_table stored;
        const Failed failed = rzt_cmd_xml_drx_par_upload_execute(
            request, table, false, {.name = "stored", .memory_type = 65}, stored);
        EXPECT_EQ(bool(failed), test.number != 0);
        EXPECT_EQ(error.number, test.number);
    }
    object_data stored;
    ASSERT_FALSE(nc_get_datobj_data(manager, {.name = "stored", .nc_type = 16}, stored, error));
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(stored.data)),
              R"(<DraxisParameters><Parameter ID="161" Value="motor 1" /></DraxisParameters>)");
}

TEST_F(LongValues, OfTheStartGoInPiecesOfARequest)
{
    deploy_table("names");
    transfer_initial_parameters(100);

    std::vector<Piece> sent;
    for (const Request& request : drive.requests)
        if (request.write)
            sent.push_back({request.par_id, std::string(request.data.begin(), request.data.begin() + 6)});
    const std::vector<Piece> expected = {{name_par_id, std::string("\x0E\0\0\0\0\0", 6)},
                                         {parid::write_block_segment, "ten di"},
                                         {parid::write_block_segment, std::string("gits\0\0", 6)},
                                         {parid::write_last_block_segment, std::string(6, '\0')}};
    EXPECT_EQ(sent, expected);
}

TEST_F(LongValues, AndAllOthersDoNotWaitForEverForTheEncoder)
{
    deploy_table("names");
    drive.set_value<uint32_t>(parid::general_status, 0x20);
    transfer_initial_parameters(100);
    const auto written = [&] {
        return std::any_of(drive.requests.begin(), drive.requests.end(),
                           [](const Request& request) { return request.write; });
    };
    EXPECT_FALSE(written());
    drive.node.table_open_time -= 150'000'000;
    transfer_initial_parameters(20);
    EXPECT_TRUE(written());
    EXPECT_EQ(drive.axis_object.error_fifo.entry[0].rec.number, 64011);
}

} // namespace
