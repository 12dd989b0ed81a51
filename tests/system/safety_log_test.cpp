// Errors that the safety controller has written into its log reach the axes that they name.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "drive_network.h"
#include "network_trace_reader.h"

#include <gtest/gtest.h>

using namespace bench;
using namespace test_support;

namespace
{

// Builds the binary part of an entry: the text, a zero byte and 21 bytes of data. The code stands
// in bytes 13 and 14 with the low byte first, the axis in 15 and 16 and the info in 17 to 20. Thus
// 0x10 and 0xC8 make the code 0xC810.
std::string entry_data(const std::string& text, uint8_t code_low, uint8_t code_high, uint16_t axis,
                       uint32_t info)
{
    std::string data(21, '\0');
    data[13] = static_cast<char>(code_low);
    data[14] = static_cast<char>(code_high);
    std::memcpy(&data[15], &axis, sizeof axis);
    std::memcpy(&data[17], &info, sizeof info);
    return text + '\0' + data;
}

/// The logbook of older controllers: one entry of 1024 bytes each.
std::vector<std::string> older_log;
// Reports the number of entries as the index of the newest one, or -1 for an empty log.
Status older_log_info(const char*, uint32_t* ident, int32_t* index)
{
    *ident = 5;
    *index = older_log.empty() ? -1 : static_cast<int32_t>(older_log.size());
    return 0;
}
// The index counts from 1, so index 1 reads element 0. At most 1024 bytes may be asked for, as an
// entry is no longer than that.
Status older_log_read(uint32_t, int32_t index, void* buffer, uint32_t size)
{
    std::memcpy(buffer, older_log.at(static_cast<size_t>(index) - 1).data(), size);
    return 0;
}
Status older_log_write() { return 0; }

// Sets up three axes on two drives: gFirst and gSecond are channels of station 7, and gOther at
// station 8 shows whether an error strays to the wrong drive.
struct SafetyLog : testing::Test
{
    Controller plc;
    DRX40AXIS_typ* axis[2];
    DRX40AXIS_typ* other = nullptr;

    explicit SafetyLog(Settings settings = {}) : plc(std::move(settings))
    {
        PlkBus& bus = plc.bus("IF3", 1ms);
        bus.drive(7).type = 8;
        bus.drive(8);
        axis[0] = &powerlink_axis(plc, "gFirst", bus, 7);
        axis[1] = &powerlink_axis(plc, "gSecond", bus, 7, {.channel = 2, .simulation = "OFF"});
        other = &powerlink_axis(plc, "gOther", bus, 8);
        NetworkConfiguration network;
        network.header.safety_log = 1;
        network.powerlink = {named_interface<nc_cfg_plk_if>("IF3")};
        plc.add(network.module());
        plc.load({"DRX40MAN"});
    }
    void start()
    {
        plc.start();
        ASSERT_TRUE(plc.run_until([&] { return axis[1]->network.initialised != 0; }, 60s));
    }

    // Runs 20 ms after each entry so that the log is read before a test looks at the axes.
    void enter(const std::string& binary, int32_t severity = 3, uint32_t event = 0xC810)
    {
        plc.event_log("$safety").enter({.event_id = event, .severity = severity, .binary = binary});
        plc.run(20ms);
    }
    std::vector<uint16_t> shown() const
    {
        return {axis[0]->message.shown.number, axis[1]->message.shown.number, other->message.shown.number};
    }
};

using Numbers = std::vector<uint16_t>;

TEST_F(SafetyLog, AnErrorReachesTheAxisThatItNames)
{
    // Written before the start, so it is old by the time the manager runs and must not show up on
    // gFirst.
    plc.event_log("$safety").enter(
        {.event_id = 0xC810, .severity = 3, .binary = entry_data("IF3.ST7.SS1: old", 1, 0xC8, 0, 0)});
    start();
    const std::string text = "IF3.ST7.SS2: Safe speed exceeded";
    // From here each entry departs from the good one further below in a single respect, starting
    // with severity and event.
    enter(entry_data(text, 0x10, 0xC8, 0, 5), 2);
    enter(entry_data(text, 0x10, 0xC8, 0, 5), 3, 0xC110);
    // The whole entry is the text plus 22 bytes, so this one lacks the last two bytes of the info.
    enter(entry_data(text, 0x10, 0xC8, 0, 5).substr(0, text.size() + 20));
    enter(entry_data("IF3.ST9.SS2: no such drive", 0x10, 0xC8, 0, 5));
    enter(entry_data("IF3.ST7.SS2 no colon", 0x10, 0xC8, 0, 5));
    enter(entry_data("IF3.ST7.SS3: no such axis", 0x10, 0xC8, 0, 5));
    enter(entry_data(text, 241, 0xC4, 0, 5));
    EXPECT_EQ(shown(), (Numbers{0, 0, 0}));

    // The complete entry, which proves that the ones above were turned away for their differences
    // alone.
    enter(entry_data(text, 0x10, 0xC8, 0, 5));
    EXPECT_EQ(shown(), (Numbers{0, 35272, 0}));
    EXPECT_EQ(axis[1]->message.shown.info, 5u);
    EXPECT_EQ(axis[1]->message.warnings, 1);
    const TraceEntry last = network_trace().back();
    EXPECT_EQ(last.info(), 0xB7);
    EXPECT_EQ(last.value<uint16_t>(), 35272);
    EXPECT_EQ(last.value<uint32_t>(4), 5u);
    EXPECT_EQ(last.object_type, 1);
    // The channel counts from 0 here, so 1 is gSecond.
    EXPECT_EQ(last.channel, 1);

    // The text names no SS channel this time, and the axis number 1 in the data leads to gFirst.
    enter(entry_data("IF3.ST7.CustosDrive1: by number", 0x10, 0xC4, 1, 0));
    EXPECT_EQ(shown(), (Numbers{35016, 35272, 0}));
}

/// What is written between two readings is carried over in one go, and an emptied log begins anew.
TEST_F(SafetyLog, NothingIsLostOrReadTwice)
{
    start();
    // No time passes between the five entries, so one reading finds them together. The count must
    // be exactly 5: fewer would mean a loss, more a second reading.
    for (int i = 0; i < 5; ++i)
        plc.event_log("$safety").enter(
            {.event_id = 0xC810, .severity = 3, .binary = entry_data("IF3.ST7.SS1: x", 0x10, 0xC8, 0, 5)});
    plc.run(100ms);
    EXPECT_EQ(axis[0]->message.warnings, 5);
}

struct OlderSafetyLog : SafetyLog
{
    OlderSafetyLog() : SafetyLog({.version = "V430"})
    {
        // The log is global and would otherwise carry entries over from an earlier test.
        older_log.clear();
        plc.replace("_HxLogGetInfo", reinterpret_cast<void*>(older_log_info));
        plc.replace("_HxLogRead", reinterpret_cast<void*>(older_log_read));
        plc.replace("_HxLogWrite", reinterpret_cast<void*>(older_log_write));
    }

    void enter_older(uint32_t code, uint32_t data_length)
    {
        std::string entry(1024, '\0');
        std::memcpy(&entry[16], &data_length, sizeof data_length);
        std::memcpy(&entry[20], &code, sizeof code);
        const std::string data = entry_data("", 0x10, 0xC8, 0, 5).substr(1);
        entry.replace(88, data.size(), data);
        // The text follows the data, at 88 plus the length. A huge length would put it outside the
        // entry and make replace() throw; below 900 the 14 characters end at 1001 at the latest.
        if (data_length < 900)
            entry.replace(88 + data_length, 14, "IF3.ST7.SS2: x");
        older_log.push_back(entry);
        plc.run(20ms);
    }
};

TEST_F(OlderSafetyLog, IsReadWhereThereIsNoOther)
{
    start();
    enter_older(0x1C100, 21);
    enter_older(0x1C810, 20);
    // Added to the offset 88 in 32 bits, this length would wrap round to 72 and seem to fit.
    enter_older(0x1C810, 0xFFFFFFF0);
    EXPECT_EQ(shown(), (Numbers{0, 0, 0}));
    enter_older(0x1C810, 21);
    EXPECT_EQ(shown(), (Numbers{0, 35272, 0}));
}

} // namespace
