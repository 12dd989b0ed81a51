#include "core/safety/safety_log.h"
#include "event_log.h"
#include "managed_drive.h"

#include <gtest/gtest.h>

using namespace nc_manager;

namespace
{

struct SafetyErrors : testing::Test
{
    ManagedDrive drive{ManagedDrive::powerlink_kind};
    nc_cfg_plk_if interface {
        .name = "IF3"
    };
    struct
    {
        uint32_t count = 2;
        safety_code_table::translation entry[2] = {{0x100005, 90, 0}, {0x110000, 91, 0}};
    } table;

    SafetyErrors()
    {
        global_block& manager = drive.manager;
        manager.interfaces.powerlink = &interface;
        manager.interfaces.powerlink_count = 1;
        manager.safety.code_table = &table;
        manager.safety.code_table_present = 1;
        manager.functions.eventLogCurrentRecordIdGet = eventLogCurrentRecordIdGet;
        manager.functions.eventLogRead = eventLogRead;
        manager.functions.eventLogBinaryDataRead = eventLogBinaryDataRead;
        manager.safety.log = eventLogIdToHandle(platform::safety_event_log);
        manager.safety.buffer = buffer;
        manager.safety.last_record = -1;
    }

    void enter(const std::string& text, uint8_t code_low, uint32_t info)
    {
        std::string data(21, '\0');
        data[13] = static_cast<char>(code_low);
        data[14] = static_cast<char>(0xC4);
        std::memcpy(&data[17], &info, sizeof info);
        drive.plc.event_log("$safety").enter(
            {.event_id = 0xC400, .severity = 3, .binary = text + '\0' + data});
    }
    void read()
    {
        eventLogCurrentRecordIdGet(drive.manager.safety.log, &drive.manager.safety.current_record);
        read_safety_logger(drive.manager);
        EXPECT_EQ(drive.manager.safety.last_record, drive.manager.safety.current_record);
    }

    uint8_t buffer[1024];
};

TEST_F(SafetyErrors, AreTranslatedByTheTableOfTheController)
{
    EXPECT_EQ(Custos_error_new_from_table(drive.manager, 0x10, 0xABCD0005), 90);
    EXPECT_EQ(Custos_error_new_from_table(drive.manager, 0x11, 0), 91);
    EXPECT_EQ(Custos_error_new_from_table(drive.manager, 0x11, 1), 0xFFFF);
    enter("IF3.ST3.SS1: x", 0x10, 5);
    read();
    EXPECT_EQ(drive.axis().message.shown.number, 35090);
}

TEST_F(SafetyErrors, OfAWholeDriveConcernItsSafeAxes)
{
    drive.node.mapping[1].safety_in.data_length = 8;
    enter("IF3.ST3.SS0: x", 0x20, 0);
    read();
    EXPECT_EQ(drive.axis().message.shown.number, 0);
    EXPECT_EQ(axis_of(drive.node, 1).message_part->shown.number, 35032);
}

} // namespace
