/*
 * Checks how a trace configuration is read from XML into mutrc_config and which configurations the
 * writer refuses, along with the converters for trigger conditions and values. The tests of
 * reading and writing share a fixture whose manager knows two deployed names, so that names in the
 * XML can be resolved to objects. Its trace() wraps a fragment into a document, and read() parses
 * a text into the shared member configuration, which has to be looked at after a successful
 * read(). The last test alters one configuration step by step, so its steps depend on their order.
 */
#include "error_numbers.h"
#include "managed_drive.h"
#include "network/trace/trace_configuration.h"
#include "network/trace/trace_text_export.h"

#include <gtest/gtest.h>
#include <string>

using namespace nc_manager;

namespace
{

TEST(TraceTrigger, HasAConditionAsText)
{
    // A window condition has a code in tens and ncENTRY adds 4, so ncBELOW_WINDOW+ncENTRY is 50 +
    // 4 = 54. The order of the terms and the blanks around them do not matter. ncENTRY needs a
    // window beside it, ncOFF stands alone and a repeated term is refused with -1.
    const std::pair<const char*, int> conditions[] = {
        {"ncOFF", 0},
        {"ncIN_WINDOW", 20},
        {"ncBELOW_WINDOW+ncENTRY", 54},
        {"ncENTRY + ncOUT_WINDOW", 34},
        {" ncABOVE_WINDOW  +ncENTRY ", 44},
        {"ncOFF+ncENTRY", -1},
        {"ncIN_WINDOW+ncIN_WINDOW", -1},
        {"ncENTRY", -1},
        {"ncENTRY+ncENTRY", -1},
        {"ncIN_WINDOW+ncENTRY+ncENTRY", -1},
        {"", -1},
    };
    for (const auto& [text, event] : conditions)
        EXPECT_EQ(ParIDTraceTrigger_EventValue_for_ConditionText(text), event) << text;
    // These codes go to text and back, so writer and reader must agree on the names whatever
    // spelling the writer picks.
    for (const int event : {0, 20, 24, 30, 34, 40, 44, 50, 54}) {
        char text[32];
        ASSERT_TRUE(condition_text(static_cast<uint16_t>(event), text)) << event;
        EXPECT_EQ(ParIDTraceTrigger_EventValue_for_ConditionText(text), event) << text;
    }
    char text[32];
    // 4 would be ncENTRY without a window, and 25 and 58 are a window code plus something other
    // than 0 or 4.
    for (const uint16_t event : {1, 4, 25, 58})
        EXPECT_FALSE(condition_text(event, text)) << event;
}

TEST(TraceText, ShowsValuesByTheirType)
{
    const double wide = -0.25;
    const float real = 1.5f;
    const int32_t whole = -3;
    char text[longest_value_text];
    // The buffer is shared by the calls, so the result is copied into a string before the next
    // call overwrites it. The type alone decides how the bytes behind the pointer are read.
    const auto shown = [&text](uint8_t type, const void* value) {
        ParIdTrace_GetParDatString(text, type, value);
        return std::string(text);
    };
    EXPECT_EQ(shown(4, &whole), "-3.0");
    // The same four bytes read as unsigned: 4294967296 - 3 = 4294967293.
    EXPECT_EQ(shown(7, &whole), "4294967293.0");
    EXPECT_EQ(shown(8, &real), "1.5000000000000000");
    EXPECT_EQ(shown(17, &wide), "-0.2500000000000000");
    EXPECT_EQ(shown(9, &whole), "000000");
    const double largest = -1e308;
    // Sign, 309 digits before the point, the point and 16 decimals make 327 characters, which
    // longest_value_text has to hold together with the terminating zero.
    EXPECT_EQ(shown(17, &largest).size(), 1 + 309 + 1 + 16u);
}

struct TraceConfiguration : testing::Test
{
    ManagedDrive drive;
    // The manager gets a pointer to this array, so it has to live as long as the manager is used
    // for looking up names.
    nc_depl_rec deployed[2]{};
    mutrc_config configuration;

    TraceConfiguration()
    {
        // Names are counted: the number has to match the letters, 6 for gAxis1 and 9 for
        // gVirtual1.
        deployed[0].name = {"gAxis1", 6};
        deployed[0].object = &drive.axis_object;
        deployed[1].name = {"gVirtual1", 9};
        deployed[1].object = &drive.virtual_axis_object;
        drive.manager.deployment = deployed;
        drive.manager.deployment_count = 2;
    }

    nc_err_rec read(const std::string& text)
    {
        nc_err_rec error{};
        const Failed failed = read_xml_mtc_mutrc(drive.manager, text.c_str(),
                                                 static_cast<uint32_t>(text.size()), configuration, error);
        // The returned failure and the error number have to agree in both directions, so a caller
        // may test either of them.
        EXPECT_EQ(bool(failed), error.number != 0);
        return error;
    }

    static std::string trace(const std::string& content)
    {
        return R"(<?xml version="1.0"?><Trace><FileDescription Name="x"/>)"
               R"(<Configuration Type="PARID" Active="True">)" +
               content + "</Configuration></Trace>";
    }
};

TEST_F(TraceConfiguration, TakesTheTracedChannels)
{
    // Four channels stand in the text but two are taken, packed from index 0. A channel without
    // Traced is left out like one with "False", and the unknown name "nobody" does no harm there
    // because its channel is not traced. Traced is accepted as "True" and as "true", and an ID may
    // be hexadecimal.
    ASSERT_EQ(read(trace(R"(<Sampling SamplingTime="0.002" TracingTime="1.5">
                              <Trigger Delay="-0.5" Condition="ncOFF" NcObject="" ID="0"/></Sampling>
                            <Channels><Channel Traced="True" NcObject="gVirtual1" ID="111"/>
                              <Channel NcObject="gAxis1" ID="5"/><Channel Traced="False" NcObject="nobody" ID="-1"/>
                              <Channel Traced="true" NcObject="" ID="0x70"/></Channels>)"))
                  .number,
              0);
    EXPECT_EQ(configuration.sampling_time, 0.002f);
    EXPECT_EQ(configuration.tracing_time, 1.5f);
    EXPECT_EQ(configuration.trigger_delay, -0.5f);
    EXPECT_EQ(configuration.trigger_structure, nullptr);
    nc_user_head* const virtual_axis = drive.virtual_axis_object.user_structure;
    EXPECT_EQ(configuration.channel[0].user_structure, virtual_axis);
    EXPECT_EQ(configuration.channel[0].par_id, 111);
    // gAxis1 stands between the two in the text but is not traced, so it does not count as the
    // channel before.
    EXPECT_EQ(configuration.channel[1].user_structure, virtual_axis)
        << "without a name that of the channel before";
    EXPECT_EQ(configuration.channel[1].par_id, 0x70);
    // The first unused entry has no structure.
    EXPECT_EQ(configuration.channel[2].user_structure, nullptr);
}

TEST_F(TraceConfiguration, SaysWhatIsWrongWithAText)
{
    const std::string sampling = "<Sampling></Sampling>";
    const std::string other = R"(<Configuration Type="PARID" Active="true"></Configuration>)";
    std::string channels = sampling + "<Channels>";
    for (int i = 0; i < 101; ++i)
        channels += R"(<Channel Traced="True" NcObject="gAxis1" ID="7"/>)";
    // An inactive configuration counts as none, one without Active is invalid, and two active ones
    // are refused even though both are empty. Sampling and Channels are both required. Numbers
    // have to be used up to their end, so "0,002" and "25 1" fail instead of being read as 0 and
    // 25. The last text has 101 traced channels, which is over the limit.
    const std::pair<std::string, uint16_t> texts[] = {
        {"", error::mtc_without_xml},
        {"<Table></Table>", error::mtc_elements_invalid},
        {"<Trace></Trace>", error::mtc_configuration_missing},
        {R"(<Trace><Configuration Type="PARID"/></Trace>)", error::mtc_configuration_invalid},
        {R"(<Trace><Configuration Type="PARID" Active="false"/></Trace>)", error::mtc_configuration_missing},
        {"<Trace>" + other + other + "</Trace>", error::mtc_configuration_repeated},
        {trace("<Channels></Channels>"), error::mtc_elements_invalid},
        {trace("<Sampling><Channel/></Sampling>"), error::mtc_elements_invalid},
        {trace(R"(<Sampling SamplingTime="0,002"></Sampling>)"), error::mtc_elements_invalid},
        {trace(R"(<Sampling><Trigger Delay=0.5 /></Sampling>)"), error::mtc_elements_invalid},
        {trace(sampling + R"(<Channels><Channel Traced="True" NcObject="gAxis1" ID="25 1"/></Channels>)"),
         error::mtc_elements_invalid},
        {trace(sampling), error::mtc_elements_invalid},
        {trace(sampling + "<Channels><Trigger/></Channels>"), error::mtc_elements_invalid},
        {trace(R"(<Sampling><Trigger NcObject="nobody"/></Sampling>)"), error::mtc_trigger_object_invalid},
        {trace(R"(<Sampling><Trigger Condition="ncON"/></Sampling>)"), error::mtc_trigger_condition_invalid},
        {trace(sampling + R"(<Channels><Channel Traced="True" NcObject="nobody" ID="7"/></Channels>)"),
         error::mtc_channel_object_invalid},
        {trace(channels + "</Channels>"), error::mtc_too_many_points},
    };
    for (const auto& [text, number] : texts)
        EXPECT_EQ(read(text).number, number) << text.substr(0, 200);
}

/// A damaged text never harms, and none is taken that may have lost a channel.
TEST_F(TraceConfiguration, SurvivesAnyTruncation)
{
    const std::string text = trace(R"(<Sampling SamplingTime="0.002"><Trigger ID="3"/></Sampling><Channels>)"
                                   R"(<Channel Traced="True" NcObject="gAxis1" ID="7"/></Channels>)");
    // The copy has exactly the given length and no terminating zero, so a memory checker can
    // notice a read beyond it. A cut before or right at the closing Trace tag must be refused.
    // Once that tag has begun, the channels are complete and either answer is accepted.
    for (size_t length = 0; length < text.size(); ++length) {
        const std::vector<char> exact(text.begin(), text.begin() + static_cast<ptrdiff_t>(length));
        nc_err_rec error{};
        const Failed refused = read_xml_mtc_mutrc(drive.manager, exact.data(), static_cast<uint32_t>(length),
                                                  configuration, error);
        EXPECT_TRUE(refused || length > text.rfind("</Trace>")) << length;
    }
    // The uncut text is accepted, which shows that the refusals above come from the cut.
    EXPECT_EQ(read(text).number, 0);
}

TEST_F(TraceConfiguration, IsNotWrittenWhenItMakesNoSense)
{
    nc_user_head& axis = *drive.axis_object.user_structure;
    nc_user_head& global = *drive.manager.manager_object->user_structure;
    // Returns the error number with its info, and checks that a length of 0 goes with an error and
    // any other length with none.
    const auto error_of = [this](const mutrc_config& config) {
        char text[1000];
        nc_err_rec error{};
        const uint32_t length =
            write_mutrc_cfg_to_mtc(drive.manager, config, false, text, sizeof text, error);
        EXPECT_EQ(length == 0, error.number != 0);
        return std::pair{error.number, error.info};
    };
    mutrc_config config{};
    // The used channel may come after empty ones: entries 0 to 2 have no structure here.
    config.channel[3] = {&axis, 111};
    EXPECT_EQ(error_of(config).first, 0);
    config.trigger_event = 21;
    EXPECT_EQ(error_of(config).first, error::trace_trigger_event_invalid);
    config.trigger_event = trace_trigger::in_window;
    config.trigger_structure = &axis;
    EXPECT_EQ(error_of(config).first, error::trace_trigger_parameter_id_zero);
    // The parameter ID is still zero, yet the unsuitable object is what gets reported.
    config.trigger_structure = &global;
    EXPECT_EQ(error_of(config).first, error::trace_trigger_invalid);
    config.trigger_structure = nullptr;
    config.channel[3].user_structure = &global;
    // The info names the channel by its index, here 3. The trigger event is still set but raises
    // no complaint without a trigger structure.
    EXPECT_EQ(error_of(config), std::pair(error::trace_point_invalid, 3u));
    config.channel[3].user_structure = nullptr;
    EXPECT_EQ(error_of(config).first, error::trace_without_data_points);
}

} // namespace
