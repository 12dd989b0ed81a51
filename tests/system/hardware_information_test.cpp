// The manager knows what its drives are made of.

#include "actions.h"
#include "axis_structure.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "drive_node.h"
#include "manager_object.h"
#include "nc_object.h"
#include "parameter_ids.h"
#include "support/drive_network.h"
#include "support/network_trace_reader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace bench;
using platform::powerlink::HardwareUnit;
using test_support::node_information;
using test_support::traced_values;
using testing::ElementsAre;

namespace
{

// Describes a drive, starts the manager and checks what it has recorded about the hardware: the
// texts of drive, cards and motor, the summary in hw_info and the entries in plugged_entries. Each
// test sets up its drive before start(), which returns the record once the network is initialised.
// The texts lie in arrays of fixed size and are read up to the first null character or the end of
// the array.
template <size_t Size>
std::string text(const char (&field)[Size])
{
    return {field, strnlen(field, Size)};
}

// Fits drive, card and motor alike, as it needs nothing but these three arrays. Their order here
// is that of the expected values in the tests.
template <class Record>
std::vector<std::string> texts(const Record& record)
{
    return {text(record.order_number), text(record.serial_text), text(record.revision)};
}

struct HardwareInformation : testing::Test
{
    const nc_hw_record& start(DRX40AXIS_typ& axis)
    {
        plc.load({"DRX40MAN", "DRX40PXC"});
        plc.start();
        // The record is reached through the internal object of the axis, so it is fetched after
        // this wait. A timeout is reported, but the function goes on because it has to return a
        // reference.
        EXPECT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 60s));
        return axis.head.nc_object->module->hardware;
    }

    Controller plc;
    PlkBus& bus = plc.bus("IF1", 2ms);
    SimulatedDrive& drive = bus.drive(3);
};

TEST_F(HardwareInformation, TellsDriveCardsAndMotors)
{
    drive.type = 8;
    drive.slots = 3;
    // Places 2 to 4 of hardware turn up as card[0] to card[2]. Place 3 is left alone, so card[1]
    // has three empty texts; revision 0xFFFF gives an empty text too.
    drive.hardware[2] = {.product_type = 5, .product_code = 1234, .serial_number = 42, .revision = 0xFFFF};
    drive.hardware[4] = {.product_type = 511, .status = 2};
    // Two fields: 13 characters and 3 nulls make 16 bytes, 7 characters and 25 nulls make 32. The
    // explicit lengths keep the nulls, at which a plain literal would end.
    drive.motor_text = std::string("12340000042B1\0\0\0", 16) + "MOTOR-7" + std::string(25, '\0');
    auto& axis = powerlink_axis(plc, "gAxis1", bus, 3);
    const nc_hw_record& record = start(axis);

    const std::string order = drive.order_text.substr(0, 18);
    EXPECT_NE(record.valid, 0);
    // The drive's product code 12345 stands here in hexadecimal, 3039, followed by the serial
    // number 42 in seven digits. The card's 1234 appears with its decimal digits.
    EXPECT_THAT(texts(record.drive), ElementsAre(order, "30390000042", "A0"));
    EXPECT_THAT(texts(record.card[0]), ElementsAre(order, "12340000042", ""));
    EXPECT_THAT(texts(record.card[1]), ElementsAre("", "", ""));
    EXPECT_THAT(texts(record.card[2]), ElementsAre("DRAXIS-CARD-511", "-", ""));
    EXPECT_THAT(texts(record.motor[0]), ElementsAre("MOTOR-7", "12340000042", "B1"));

    const nc_hw_info& info = axis.hw_info;
    EXPECT_EQ(info.valid, 1);
    EXPECT_EQ(info.drive_type, 8);
    EXPECT_EQ(info.power_stages, 2);
    EXPECT_EQ(info.product_code, 12345u);
    EXPECT_EQ(info.serial_number, 42u);

    ASSERT_EQ(drive.plugged_entries.size(), 5u);
    EXPECT_EQ(drive.plugged_entries[0],
              "station 0 @0 BarCode_String=30390000042 PluggedOrderNumber=" + order +
                  " HardwareRevision_String=A0 FirmwareVersion_String=5.24.0 Serial_Number=42 "
                  "PlugModuleSuppressWarning=1");
    EXPECT_EQ(drive.plugged_entries[2],
              "DRAXIS-Q2 511 @3 BarCode_String=- PluggedOrderNumber=DRAXIS-CARD-511 HvcType=2");
    EXPECT_EQ(drive.plugged_entries[3],
              "DRAXIS-Q5 1 @1 BarCode_String=12340000042 PluggedOrderNumber=MOTOR-7 "
              "HardwareRevision_String=B1 Serial_Number=42 HvcType=2");
}

TEST_F(HardwareInformation, OldestDriveIsKnownByItsProductCode)
{
    drive.type = 1;
    drive.hardware[0].product_code = 303;
    const nc_hw_record& record = start(powerlink_axis(plc, "gAxis1", bus, 3));
    EXPECT_EQ(text(record.drive.order_number), "DRAXIS-S-08");
}

TEST_F(HardwareInformation, UnreadableDriveStartsAllTheSame)
{
    drive.type = 8;
    // The refusal is shown as error 77 of the axis, yet the start goes through and the record
    // counts as valid, with an empty serial text.
    drive.refuse(parid::fb_eprom_product_code, 77);
    auto& axis = powerlink_axis(plc, "gAxis1", bus, 3);
    const nc_hw_record& record = start(axis);
    EXPECT_EQ(axis.message.shown.number, 77);
    EXPECT_NE(record.valid, 0);
    EXPECT_EQ(text(record.drive.serial_text), "");
}

TEST_F(HardwareInformation, EmulatedDriveIsNotAsked)
{
    auto& axis = emulated_axis(plc, "gAxis1");
    const nc_hw_record& record = start(axis);
    EXPECT_THAT(texts(record.drive), ElementsAre("DRAXIS PXC", "-", ""));
    EXPECT_EQ(axis.hw_info.product_type, 128);
    EXPECT_EQ(axis.hw_info.power_stages, 1);
}

TEST_F(HardwareInformation, TreeIsWrittenIntoFilesOnRequest)
{
    drive.type = 8;
    auto& axis = powerlink_axis(plc, "gAxis1", bus, 3);
    plc.add(test_support::deployment_table(
        "manager", {R"(Type="ncMANAGER" AccessName="gManager" NcManCtrl="0x200000")"}));
    plc.files("C:");
    start(axis);
    // The station is missing from file 00 and present in file 01, so the tree has to be written
    // again once the drive is known.
    EXPECT_THAT(plc.files("C:").read("HxHwTree00.txt"), testing::Not(testing::HasSubstr("station")));
    EXPECT_THAT(plc.files("C:").read("HxHwTree01.txt"), testing::HasSubstr("station 0 @0 BarCode_String="));
}

TEST_F(HardwareInformation, IsReadAgainForTheNetworkTrace)
{
    drive.type = 8;
    drive.slots = 1;
    auto& axis = powerlink_axis(plc, "gAxis1", bus, 3);
    start(axis);
    constexpr uint16_t slot = 65460;
    // The start may have left values of its own in the trace, so the test compares with this count
    // instead of a fixed number.
    const auto before = traced_values<uint8_t>(node_information(3), slot).size();
    auto* global = plc.nc<ncNET_GLOBAL>(0x8000, 1, 12, 1);
    nc_object* const object = global->head.nc_object;
    EXPECT_EQ(object->action_table->ncaction_hw(object, ncNETWORK, ncREAD_HW_INFO), action_status::accepted);
    plc.run(500ms);
    EXPECT_EQ(traced_values<uint8_t>(node_information(3), slot).size(), before + 1);
}

} // namespace
