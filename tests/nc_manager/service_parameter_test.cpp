#include "core/channels/parameter_types.h"
#include "core/commands/command_queue.h"
#include "core/commands/command_reset.h"
#include "error_numbers.h"
#include "managed_drive.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

namespace nc_manager
{
namespace
{

using ParIds = std::vector<uint16_t>;

struct ServiceParameter : testing::Test
{
    ManagedDrive drive;
    nc_service_req& request = drive.axis().service;

    // A drive with a text of 40 bytes: its descriptor takes the place of the usual ones.
    static constexpr uint16_t long_text = 2999;
    static constexpr uint16_t length = 40;
    struct
    {
        uint16_t count = 1;
        par_descriptor text{long_text, parid_type::text, length};
    } long_descriptors;

    void serve_long_text()
    {
        drive.manager.parameter_descriptors.address = &long_descriptors;
        request.par_id = long_text;
    }

    void serve(uint16_t action)
    {
        ASSERT_EQ(drive.act(ncSERVICE, action), action_status::accepted);
        EXPECT_EQ(request.answer, service_answer::pending);
        ASSERT_TRUE(drive.finish());
    }
};

TEST_F(ServiceParameter, WritesAndReadsAShortValue)
{
    float gain = 12.5f;
    request.par_id = parid::position_gain;
    request.data_address = &gain;
    serve(ncWRITE);
    EXPECT_EQ(drive.requests.back().value<float>(), 12.5f);
    EXPECT_EQ(request.answer, parid::position_gain);

    drive.set_value(parid::position_gain, 3.0f);
    serve(ncREAD);
    EXPECT_EQ(gain, 3.0f);

    std::strcpy(request.text, "4.5");
    serve(ncWRITE | action_flag::as_text);
    EXPECT_EQ(drive.requests.back().value<float>(), 4.5f);
    serve(ncREAD | action_flag::as_text);
    EXPECT_STREQ(request.text, "3");
}

TEST_F(ServiceParameter, RefusesWhatItCannotServe)
{
    uint32_t value = 0;
    struct Case
    {
        uint16_t par_id;
        void* address;
        uint16_t action;
        uint16_t number;
    };
    const Case cases[] = {
        {0, &value, ncWRITE, error::service_parameter_id_zero},
        {parid::position_gain, nullptr, ncWRITE, error::service_data_address_zero},
        {0x9000, &value, ncWRITE, error::parameter_reserved_for_library},
        {1011, &value, ncWRITE | action_flag::as_text, error::text_to_data_impossible},
    };
    for (const Case& c : cases) {
        request.par_id = c.par_id;
        request.data_address = c.address;
        serve(c.action);
        EXPECT_EQ(request.answer, service_answer::error);
        EXPECT_EQ(drive.axis().message.shown.number, c.number);
        drive.act(ncMESSAGE, ncACKNOWLEDGE);
    }
    EXPECT_TRUE(drive.requests.empty());

    request.par_id = 0x9000; // everybody may read
    request.data_address = &value;
    serve(ncREAD);
    EXPECT_EQ(request.answer, 0x9000);
}

TEST_F(ServiceParameter, SendsLongValuesInSegments)
{
    serve_long_text();
    std::vector<uint8_t> value(length);
    for (size_t i = 0; i < value.size(); ++i)
        value[i] = static_cast<uint8_t>('a' + i % 26);
    request.data_address = value.data();
    serve(ncWRITE);

    const size_t segments = (length + 5) / 6;
    ASSERT_EQ(drive.requests.size(), 1 + segments);
    EXPECT_EQ(drive.requests[0].value<uint32_t>(), length);
    std::vector<uint8_t> sent;
    for (size_t i = 1; i <= segments; ++i) {
        const Request& segment = drive.requests[i];
        EXPECT_EQ(segment.par_id,
                  i < segments ? parid::write_block_segment : parid::write_last_block_segment);
        sent.insert(sent.end(), segment.data.begin(), segment.data.begin() + 6);
    }
    sent.resize(length);
    EXPECT_EQ(sent, value);
    EXPECT_EQ(request.answer, request.par_id);
}

TEST_F(ServiceParameter, ALongTextDoesNotLeaveItsField)
{
    serve_long_text();
    drive.set_value(long_text, uint32_t{length});
    const uint8_t segment[6] = {'a', 'b', 'c', 'd', 'e', 'f'};
    drive.set_value(parid::read_block_segment, segment);
    drive.set_value(parid::read_last_block_segment, segment);
    serve(ncREAD | action_flag::as_text);
    EXPECT_EQ(request.par_id, long_text) << "stands behind the text";
    EXPECT_EQ(request.answer, long_text);
    EXPECT_EQ(std::string(request.text, 6), "abcdef");
    EXPECT_EQ(strnlen(request.text, sizeof request.text), 31u);
    EXPECT_EQ(drive.requests.size(), 1u + (length + 5) / 6) << "the rest is read and dropped";
}

/// Outside cyclic operation a drive is asked over the acyclic channel, which its start needs too.
TEST_F(ServiceParameter, LeavesTheAcyclicChannelFree)
{
    PXC_AcycMailbox mailbox{};
    drive.node.channel_state[0].mailbox = &mailbox;
    uint32_t value = 0;
    request.par_id = parid::general_status;
    request.data_address = &value;
    const auto ask = [&] {
        drive.node.acyclic_trace = 0;
        ASSERT_EQ(drive.act(ncSERVICE, ncREAD), action_status::accepted);
        drive.cycle();
        ASSERT_EQ(drive.node.acyclic.lock, 1);
    };

    ask();
    ResetCommandNcMod(drive.manager, drive.node);
    EXPECT_EQ(drive.node.acyclic.lock, 0) << "the dropped request keeps the channel";
    EXPECT_EQ(request.answer, service_answer::error);

    forget_commands(drive.manager, drive.node);
    release_command(drive.axis_object);
    mailbox = {};
    ask();
    drive.node.acyclic_trace = 1; // in cyclic operation before the answer has come
    mailbox.response = mailbox.request;
    mailbox.response.data[0] = 5;
    mailbox.response_length = 10;
    mailbox.pending = 0;
    mailbox.ready = 1;
    EXPECT_TRUE(drive.finish());
    EXPECT_EQ(drive.node.acyclic.lock, 0);
    EXPECT_EQ(value, 5u);
}

TEST_F(ServiceParameter, TellsTypeAndLengthAtOnce)
{
    request.par_id = parid::controller_command;
    ASSERT_EQ(drive.act(ncSERVICE, ncINFO), action_status::accepted);
    EXPECT_EQ(request.answer, static_cast<uint16_t>(parid_type::u16));
    EXPECT_EQ(request.info_length, 2);
}

} // namespace
} // namespace nc_manager
