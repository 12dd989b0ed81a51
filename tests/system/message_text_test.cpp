// A user program asks for the text of the error that its axis shows.

#include "actions.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "nc_interface_calls.h"
#include "selectors.h"

#include <gtest/gtest.h>

using namespace bench;

// Reads a parameter that the drive does not know, so that the axis shows an error, and then has
// texts composed in two ways: by an NC action of the axis, and by the function that ncalloc hands
// out. Neither call delivers the text itself: it is complete when the line count leaves zero, so
// the test lets the controller run in between. Both ways fill the same buffer.
TEST(MessageText, OfTheShownErrorComesFromTheIdleTask)
{
    Controller plc;
    DRX40AXIS_typ& axis = emulated_axis(plc, "gAxis1");
    plc.load({"DRX40MAN", "DRX40PXC"});
    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 20s));
    const auto act = [&](uint16_t subject, uint16_t action) {
        nc_object* object = axis.head.nc_object;
        return object->action_table->ncaction_hw(object, subject, action);
    };

    constexpr uint16_t unknown = 1053;
    uint32_t value = 0;
    axis.service.par_id = unknown;
    axis.service.data_address = &value;
    ASSERT_EQ(act(ncSERVICE, ncREAD), action_status::accepted);
    ASSERT_TRUE(plc.run_until([&] { return axis.message.errors != 0; }, 1s));

    char buffer[240];
    // With 80 columns each line starts at a multiple of 80, so the 240 bytes hold three lines and
    // the second one begins at buffer + 80.
    axis.message.columns = 80;
    axis.message.format = text_format::terminated_lines;
    axis.message.buffer = buffer;
    axis.message.buffer_length = sizeof buffer;
    ASSERT_EQ(act(ncMESSAGE, ncMESSAGE_TEXT), action_status::accepted);
    ASSERT_TRUE(plc.run_until([&] { return axis.message.lines != 0; }, 1s));
    EXPECT_EQ(axis.message.status, text_status::done);
    EXPECT_EQ(axis.message.lines, 2);
    EXPECT_STREQ(buffer + 80, "Parameter does not exist");

    // The motion library calls the same service for any record.
    message_text_function* compose = nullptr;
    MC_NC_LIST* manager = nullptr;
    ASSERT_EQ(ncalloc(0x8000, 0xFFFF, 0xFFFF, NCALLOC_MESSAGE_TEXT_FN, reinterpret_cast<void**>(&compose)),
              0);
    ASSERT_EQ(ncalloc(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST, reinterpret_cast<void**>(&manager)), 0);
    // The last number of the record, 5, comes back at the end of the composed line.
    const nc_err_rec record{0, 32185, 5};
    nc_msg_text_req request{
        .columns = 80, .buffer_length = sizeof buffer, .buffer = buffer, .record = &record};
    // The request is handed over by address and polled afterwards, so it must outlive the wait, as
    // must its record and buffer.
    compose(manager, &request, 1);
    ASSERT_TRUE(plc.run_until([&] { return request.lines != 0; }, 1s));
    EXPECT_EQ(std::string(buffer + 80), "Index of this parameter in the parameter list: 5");
}
