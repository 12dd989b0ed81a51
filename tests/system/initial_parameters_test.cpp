// What a drive gets at each start: parameters of the configuration and parameter tables of its axes.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "configuration_module.h"
#include "data_module.h"
#include "nc_object.h"
#include "parameter_ids.h"
#include "support/drive_network.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace bench;
using platform::powerlink::Request;
using test_support::bytes_of;
using testing::ElementsAre;
using testing::HasSubstr;

namespace
{

// Puts parameters into tables and a configuration, starts the manager and checks which of them
// reach the drive, in what order and with which errors. A test calls add_table() for its tables
// and names them in add_axis(); start() then loads the modules and waits until the axis is
// initialised. All data modules have to be in place before start(). What arrived is read from the
// simulated drive, by value, by number of writes or through a script that sees the requests.
std::string parameter(int par_id, const std::string& value, const std::string& more = "")
{
    return "<Parameter ID=\"" + std::to_string(par_id) + "\" Value=\"" + value + "\" " + more + "/>";
}

struct InitialParameters : testing::Test
{
    void add_table(const std::string& name, const std::string& parameters)
    {
        plc.add({.name = name,
                 .nc_type = data_module_type::parameter_table,
                 .sections = {{2, "<DraxisParameters>" + parameters + "</DraxisParameters>"}}});
    }

    // The names go into the attribute as one list with commas. A name without a table is allowed,
    // which is how a missing table is tested.
    DRX40AXIS_typ& add_axis(const std::string& tables)
    {
        drive.type = 8;
        return powerlink_axis(
            plc, "gAxis1", bus, 3,
            {.simulation = "OFF", .attributes = "DraxisParameterModule=\"" + tables + "\""});
    }

    // Gives the result back instead of asserting it, because one test expects the start to hang
    // and passes a shorter limit.
    bool start(const DRX40AXIS_typ& axis, Usec limit = 60s)
    {
        plc.load({"DRX40MAN", "DRX40PXC"});
        plc.start();
        return plc.run_until([&] { return axis.network.initialised != 0; }, limit);
    }

    /// Errors of the object, oldest first.
    std::vector<int> errors(const DRX40AXIS_typ& axis)
    {
        // Counts on the first message lying at index 0 of the queue and on errors and warnings
        // both taking a place there. Without messages the result is empty.
        std::vector<int> numbers;
        for (int i = 0; i < axis.message.errors + axis.message.warnings; ++i)
            numbers.push_back(axis.head.nc_object->error_fifo.entry[i].rec.number);
        return numbers;
    }

    Controller plc;
    PlkBus& bus = plc.bus("IF1", 2ms);
    SimulatedDrive& drive = bus.drive(3);
};

TEST_F(InitialParameters, TablesAreSentOneAfterTheOther)
{
    add_table("tabA", parameter(161, "1000") + parameter(162, "77", "VersionFrom=\"0xF000\" ") +
                          parameter(1393, "3"));
    add_table("tabB", parameter(161, "2000"));
    // The empty name between the commas and the blanks around tabB must do no harm: both tables
    // are sent and no error is counted.
    const auto& axis = add_axis("tabA,, tabB ");
    std::vector<float> speeds;
    // Notes each value as it comes in, since the drive itself keeps just the last one. Returning
    // false leaves the request to the usual handling.
    drive.script(161, [&](const Request& request, auto&) {
        speeds.push_back(request.value<float>());
        return false;
    });
    ASSERT_TRUE(start(axis));
    EXPECT_THAT(speeds, ElementsAre(1000, 2000));
    EXPECT_EQ(drive.get<uint16_t>(1393), 3);
    EXPECT_EQ(drive.written(162), 0);
    EXPECT_EQ(axis.message.errors, 0) << axis.message.shown.number;
}

TEST_F(InitialParameters, OneBadTableOrParameterDoesNotStopTheOthers)
{
    add_table("tabA",
              parameter(161, "1000") + parameter(162, "1") + parameter(0x8410, "1") + parameter(163, "3000"));
    const auto& axis = add_axis("tabA, tabB");
    drive.refuse(162, 41);
    ASSERT_TRUE(start(axis));
    EXPECT_EQ(drive.get<float>(163), 3000);
    // Parameter 163 comes behind the refused one and still arrives. The 41 is the drive's own
    // answer from refuse(), embedded in the messages of the manager.
    EXPECT_THAT(errors(axis), ElementsAre(32144, 41, 32144, 32191, 32144, 32145));
    EXPECT_EQ(axis.head.nc_object->error_fifo.entry[4].rec.info, 2u);
    EXPECT_THAT(plc.logbook().text(),
                HasSubstr("NC object 'gAxis1': Draxis Parameter table 'tabB' caused an error"));
}

TEST_F(InitialParameters, WaitForTheEncoder)
{
    add_table("tabA", parameter(161, "1000"));
    add_table("tabB", parameter(163, "3000"));
    const auto& axis = add_axis("tabA, tabB");
    // The status bit is set while the first table is being sent, so the second one has to wait for
    // it to go out.
    drive.script(161, [&](auto&, auto&) { // its initialisation begins with the first table
        drive.set<uint32_t>(parid::general_status, 0x20);
        return false;
    });
    // The timeout is the expected result: after 5 s parameter 161 has been written once and 163
    // not at all.
    EXPECT_FALSE(start(axis, 5s));
    EXPECT_EQ(drive.written(161), 1);
    EXPECT_EQ(drive.written(163), 0);
    drive.set<uint32_t>(parid::general_status, 0);
    // Waits directly, as start() would load and start everything a second time.
    EXPECT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 5s));
    EXPECT_EQ(drive.get<float>(163), 3000);
}

TEST_F(InitialParameters, ConfigurationComesFirst)
{
    add_table("tabA", parameter(161, "2000"));
    const auto& axis = add_axis("tabA");
    // A head with number, version and length, then the value itself; the length 4 is that of a
    // float.
    const auto entry = [](uint16_t par_id, uint16_t version, float value) {
        return bytes_of(nc_cfg_parameter{par_id, version, 4}) + bytes_of(value);
    };
    const std::string list = bytes_of(nc_cfg_parameter_list{.node = 3, .offset = 16}) +
                             bytes_of(nc_cfg_parameter_list{.offset = 1}) + entry(161, 0, 1000) +
                             entry(162, 0xF000, 1) + entry(163, 0, 3000) + std::string(2, '\0');
    // add_axis() must have run by now, for the module it needs is looked up without a check. Its
    // section 2 is carried over unchanged and just section 1 is replaced by the list. The start of
    // the data counts from the start of the image.
    const auto* const image = plc.modules().find("drx40cfg")->image;
    uint32_t start_of_data = 0, length = 0;
    platform::ImageReader(image).section(2, start_of_data, length);
    plc.add({.name = "drx40cfg",
             .nc_type = data_module_type::configuration,
             .sections = {{1, list}, {2, {static_cast<const char*>(image) + start_of_data, length}}}});
    ASSERT_TRUE(start(axis));
    // The configuration sends 1000 and the table then 2000, so the table has the last word and two
    // writes are counted. Parameter 162 is left out because of its version, as in a table.
    EXPECT_EQ(drive.get<float>(161), 2000);
    EXPECT_EQ(drive.get<float>(163), 3000);
    EXPECT_EQ(drive.written(161), 2);
    EXPECT_EQ(drive.written(162), 0);
}

TEST_F(InitialParameters, EmulatedDriveGetsItsTables)
{
    add_table("tabA", parameter(161, "1234"));
    const auto& axis = emulated_axis(plc, "gAxis1", {.attributes = "DraxisParameterModule=\"tabA\""});
    ASSERT_TRUE(start(axis));
    EXPECT_EQ(axis.message.errors, 0) << axis.message.shown.number;
}

} // namespace
