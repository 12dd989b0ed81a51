// The controller's web pages ask the manager about its axes, their errors and traces.

#include "actions.h"
#include "axis_structure.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "data_module.h"
#include "drive_status.h"
#include "error_numbers.h"
#include "nc_object.h"
#include "parameter_ids.h"
#include "selectors.h"
#include "trace_records.h"
#include "web_request.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

using namespace bench;
using testing::HasSubstr;
using testing::StartsWith;

namespace
{

// The top bit, combined by OR with an action number. Such a request for action 3 answers with an
// empty text, and for action 5 with a wrong ident it reports an error like a plain request does.
constexpr uint32_t release = 0x80000000;

// Takes the first match only, so in a list of errors it reads the record that stands first.
// Entities such as &quot; stay as they are, and an absent attribute gives "missing", which no
// expected number equals.
std::string value_of(const std::string& xml, const std::string& attribute)
{
    // The leading space keeps "Name" from matching inside "InterfaceName", and "Number" from
    // matching inside "NodeNumber".
    const size_t start = xml.find(" " + attribute + "=\"");
    if (start == std::string::npos)
        return "missing";
    // The 3 covers the space, the equals sign and the opening quote: for " Number=\"52\"" found at
    // 0, the value starts at 0 + 6 + 3 = 9.
    const size_t first = start + attribute.size() + 3;
    return xml.substr(first, xml.find('"', first) - first);
}

std::string error_of(const std::string& xml) { return value_of(xml, "Number"); }

// Decimal text for attributes such as DataAddress and PtrFunction. Only the low 32 bits are kept,
// so the pointer has to fit into them, and what it points to has to live until the request is
// done.
std::string address(const void* pointer)
{
    return std::to_string(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(pointer)));
}

// Sets up two axes of different kinds: gAxis1 on a simulated drive at node 3 of the bus, and
// gAxis2 emulated. Tests send requests through plc.web() and compare the XML text that comes back,
// while they change the drive or the axis structure behind it.
struct WebDiagnostics : testing::Test
{
    void SetUp() override
    {
        drive.type = 8;
        plc.load({"DRX40MAN", "DRX40PXC"});
        plc.start();
        // Both axes have to be initialised, as the tests ask about either one. If this times out,
        // GoogleTest skips the test body.
        ASSERT_TRUE(plc.run_until(
            [&] { return axis.network.initialised != 0 && emulated.network.initialised != 0; }, 60s));
    }

    // Gives the ident of the object at this position, counted from 0, as action 11 lists it.
    // Action 2 must have run before, because otherwise the answer is an error without idents and
    // substr() throws std::out_of_range. A number past the last object ends the same way.
    uint32_t ident(unsigned number)
    {
        std::string list = plc.web(11);
        // Each round erases up to and including the "I" of the next "Ident=", so that the
        // following search finds the one after it. For number 1 this happens once, and the second
        // object remains.
        for (unsigned i = 0; i < number; ++i)
            list.erase(0, list.find("Ident=") + 1);
        // value_of() looks for a space before the attribute, which the cut has removed, so it is
        // put back. Base 16 lets strtoul() accept the "0x" prefix.
        return std::strtoul(value_of(" " + list.substr(list.find("Ident=")), "Ident").c_str(), nullptr, 16);
    }

    // Provokes a real error on the axis: the drive refuses one limit parameter with the given
    // number while the limits are being initialised. The refusal is set on the fixture's bus
    // drive, so the target has to be the axis that belongs to it.
    void fail_action(DRX40AXIS_typ& target, uint16_t error = 52)
    {
        drive.refuse(parid::max_speed_positive, error, 0, 1);
        nc_object* const object = target.head.nc_object;
        // The action is accepted at once. The refusal shows only while the controller runs, hence
        // the wait below.
        ASSERT_EQ(object->action_table->ncaction_hw(object, ncLIMITS, ncINIT), action_status::accepted);
        // Earlier calls may have left errors on the axis, so the wait is for an increase and not
        // for a count above zero.
        const int before = target.message.errors;
        ASSERT_TRUE(plc.run_until([&] { return target.message.errors > before; }, 5s));
        plc.run(200ms); // the other limits follow
    }

    Controller plc;
    // Members are initialised in the order of their declaration: the bus needs the controller, the
    // drive needs the bus, and the axis needs both controller and bus.
    PlkBus& bus = plc.bus("IF1", 2ms);
    SimulatedDrive& drive = bus.drive(3);
    DRX40AXIS_typ& axis = powerlink_axis(plc, "gAxis1", bus, 3);
    DRX40AXIS_typ& emulated = emulated_axis(plc, "gAxis2");
};

// Action 11 repeats the list that action 2 has built, and until then it fails with 32753.
TEST_F(WebDiagnostics, ListsTheObjects)
{
    EXPECT_EQ(error_of(plc.web(11)), "32753");
    const std::string list = plc.web(2);
    EXPECT_THAT(list, StartsWith(R"(<HVC_Motion_NcObjList NcSwId="DRX40" NcSwVersionString="5.24.0" )"
                                 R"(NcObjNum="2" NcObjErrorListLen="20"><NcObject Name="gAxis1" )"
                                 R"(InterfaceName="IF1" InterfaceType="POWERLINK" Type="ncAXIS" )"
                                 R"(NodeNumber="3" Channel="1" NcSwId="DRX40" Ident="0x)"));
    // The list shows no more than the first 18 characters of the drive's order text.
    EXPECT_THAT(list, HasSubstr("HwNameDrive=\"" + drive.order_text.substr(0, 18) + "\" />"));
    EXPECT_THAT(list, HasSubstr("HwNameDrive=\"DRAXIS PXC\" /></HVC_Motion_NcObjList>"));
    EXPECT_EQ(plc.web(2), list); // the idents stay
    EXPECT_EQ(plc.web(11), list);
}

// With an ident, action 3 answers for that one axis; without one, it puts the elements of both
// axes one after the other, with no common root around them.
TEST_F(WebDiagnostics, ShowsHowTheAxesStand)
{
    plc.web(2);
    emulated.status.speed = 2.5f;
    const std::string second = plc.web(3, ident(1));
    EXPECT_THAT(second,
                StartsWith(R"(<HVC_Motion_AxisInfo Name="gAxis2" Drive="DRAXIS PXC"> <Status HomingOK="0" )"
                           R"(ControllerON="0" SimulationON=")"));
    EXPECT_THAT(second, testing::EndsWith(R"(Alarm="0" /> </HVC_Motion_AxisInfo>)"));
    const std::string all = plc.web(3);
    EXPECT_THAT(all, StartsWith(R"(<HVC_Motion_AxisInfo Name="gAxis1")"));
    EXPECT_THAT(all, HasSubstr(R"(</HVC_Motion_AxisInfo><HVC_Motion_AxisInfo Name="gAxis2")"));
    EXPECT_EQ(plc.web(release | 3), "");
    EXPECT_EQ(plc.web(12), R"(<HVC_Motion_BasicInfo ParTraceStatus="0" ParTraceKqModName="-" )"
                           R"(AxesConfigured="2" AxesInError="0" />)");
}

// When the drive goes away, its last position stays visible, but movement, homing and speed are
// reported as 0, although the test itself never clears the status bits it has set.
TEST_F(WebDiagnostics, ALostDriveDoesNotMove)
{
    plc.web(2);
    // The monitor's second field is what the answer shows as Speed, so 100 and 50 come back as
    // Position="100" Speed="50".
    drive.input().monitor[0] = {.position = 100, .fraction = 50};
    drive.input().status_word |= drive_status::MOVING | drive_status::HOMED;
    plc.run(20ms);
    EXPECT_THAT(plc.web(3, ident(0)), HasSubstr(R"(MovementActive="1" Position="100" Speed="50")"));
    drive.power_off();
    plc.run(100ms);
    EXPECT_THAT(plc.web(3, ident(0)), HasSubstr(R"(HomingOK="0" ControllerON="0" SimulationON="0" )"
                                                R"(MovementActive="0" Position="100" Speed="0" )"));
}

// Two failures with an acknowledgement between them leave one acknowledged and one open record,
// which makes the order of the list visible.
TEST_F(WebDiagnostics, TellsErrorsFromTheNewestOn)
{
    plc.web(2);
    EXPECT_EQ(plc.web(4, ident(0)), R"(<HVC_Motion_ErrorList Name="gAxis1"> </HVC_Motion_ErrorList>)");
    fail_action(axis);
    nc_object* const object = axis.head.nc_object;
    object->action_table->ncaction_hw(object, ncMESSAGE, ncACKNOWLEDGE);
    fail_action(axis);
    const std::string errors = plc.web(4, ident(0));
    EXPECT_THAT(errors,
                StartsWith(R"(<HVC_Motion_ErrorList Name="gAxis1"><ErrorRecord ParID="119" Number="52" )"
                           R"(Text_ParID=")"));
    // value_of() reads the first record, so "0" means that the open, newer error comes first. The
    // "1" expected below then belongs to the older record.
    EXPECT_EQ(value_of(errors, "Acknowledged"), "0");
    EXPECT_THAT(value_of(errors, "Time"), StartsWith("2026-03-01T14:25:3"));
    EXPECT_THAT(errors, HasSubstr("Acknowledged=\"1\""));
    EXPECT_EQ(value_of(plc.web(12), "AxesInError"), "1");

    // The text of this error contains quotation marks. Inside an attribute they have to arrive as
    // &quot;, or they would end the value early.
    fail_action(axis, error::broadcast_point_bits_or_class_zero);
    EXPECT_THAT(plc.web(4, ident(0)),
                HasSubstr("&quot;dp_data_bits&quot; or &quot;dp_task_class&quot; is zero\" "));
}

// Wrong requests get an error record with a number of its own for each kind of mistake, and the
// record has the same form as the errors of an axis.
TEST_F(WebDiagnostics, RefusesWhatItDoesNotKnow)
{
    const std::string answer = plc.web(13);
    EXPECT_THAT(answer,
                StartsWith(R"(<HVC_Motion_ErrorList Name=""> <ErrorRecord ParID="0" Number="32767" )"
                           R"(Text_ParID="" Text_Number="HVC_Motion_Action: Invalid actionID" )"
                           R"(Text_Info="actionID: 0x0000000D" Acknowledged="" Time="2026-03-01T14:25:)"));
    // The time carries seconds with six decimals.
    EXPECT_THAT(answer, testing::ContainsRegex("[0-9][0-9][.][0-9]{6}\" /> </HVC_Motion_ErrorList>$"));
    EXPECT_EQ(error_of(plc.web(3)), "32753");
    // Without the list, action 3 would stop at 32753 as above, and ident(1) in the table would
    // find nothing to read.
    plc.web(2);
    // The rows for action 7 get one step further each time: no request, no XML, another element,
    // no name, a name that is too long. Eleven characters give 32749, while ten pass the length
    // check and fail later with 32131. For action 6, an address without a length and a length
    // without an address have different numbers.
    const struct
    {
        uint32_t action, ident;
        std::string request;
        const char* number;
    } cases[] = {
        {3, 1, "", "32758"},
        {4, ident(1) + 4, "", "32758"},
        {12, ident(1), "", "32759"},
        {release | 5, 1, "", "32759"},
        {8, 0, "", "32744"},
        {7, 0, "", "32766"},
        {7, 0, "text", "32763"},
        {7, 0, "<Other />", "32762"},
        {7, 0, "<HVC_Motion_LoadParTraceConfig />", "32750"},
        {7, 0, R"(<HVC_Motion_LoadParTraceConfig KqModName="elevenchars" />)", "32749"},
        {7, 0, R"(<HVC_Motion_LoadParTraceConfig KqModName="tencharact" />)", "32131"},
        {6, 0, R"(<HVC_Motion_CreateParTraceConfig KqModName="a" />)", "32751"},
        {6, 0, R"(<HVC_Motion_CreateParTraceConfig FileName="f" KqModName="a" DataAddress="1" />)", "32748"},
        {6, 0, R"(<HVC_Motion_CreateParTraceConfig FileName="f" KqModName="a" DataLen="1" />)", "32747"},
        {1, 0, R"(<HVC_Motion_DefineExitFunction PtrFunctionPar="1" />)", "32761"},
        {1, 0, R"(<HVC_Motion_DefineExitFunction PtrFunction="1" />)", "32760"},
    };
    // The rows share one assertion, so the action and the request are added to the message to tell
    // which one failed.
    for (const auto& test : cases)
        EXPECT_EQ(error_of(plc.web(test.action, test.ident, test.request)), test.number)
            << test.action << ' ' << test.request;
}

// Calls the action function directly from a cycle, to see what plc.web() does not show: the call
// returns 0 and leaves the request busy, and the result arrives in a later cycle.
TEST_F(WebDiagnostics, AnswersWhenItIsDone)
{
    auto* const send = reinterpret_cast<web_action_function*>(
        plc.nc(ncalloc_hvc_network_kind, ncalloc_any, ncalloc_any, NCALLOC_HVC_ACTION_FN));
    // The manager writes to the request after the call has returned, so it has to outlive the wait
    // below.
    web_request request{};
    int32_t at_first = 0;
    plc.in_cycle(2, [&] {
        EXPECT_EQ(send(0, 13, &request), 0u);
        // Has to be copied within the cycle, before the manager can go on with the request.
        at_first = request.code;
    });
    EXPECT_EQ(at_first, web_code::busy);
    ASSERT_TRUE(plc.run_until([&] { return request.code != web_code::busy; }, 1s));
    EXPECT_EQ(request.code, web_code::failed);
    // The text is built from pointer and length, so the answer needs no terminating zero.
    EXPECT_EQ(error_of({request.error_answer, request.error_answer_length}), "32767");
}

// Three actions fail before the first two answers are read. Each request must still point to its
// own error text, so the actions cannot share one buffer.
TEST_F(WebDiagnostics, KeepsTheErrorAnswerOfEachAction)
{
    auto* const send = reinterpret_cast<web_action_function*>(
        plc.nc(ncalloc_hvc_network_kind, ncalloc_any, ncalloc_any, NCALLOC_HVC_ACTION_FN));
    web_request first{}, second{};
    plc.in_cycle(2, [&] {
        send(0, 3, &first);
        send(0, 8, &second);
    });
    ASSERT_TRUE(plc.run_until([&] { return second.code != web_code::busy; }, 1s));
    EXPECT_EQ(error_of(plc.web(5, 1)), "32759");
    EXPECT_EQ(error_of({first.error_answer, first.error_answer_length}), "32753");
    EXPECT_EQ(error_of({second.error_answer, second.error_answer_length}), "32744");
}

// Both actions answer with the object list, yet from separate memory: releasing the answer of
// action 11 must leave that of action 2 readable.
TEST_F(WebDiagnostics, KeepsTheAnswerOfEachAction)
{
    auto* const send = reinterpret_cast<web_action_function*>(
        plc.nc(ncalloc_hvc_network_kind, ncalloc_any, ncalloc_any, NCALLOC_HVC_ACTION_FN));
    web_request built{}, asked_again{};
    plc.in_cycle(2, [&] {
        send(0, 2, &built);
        // Sent in the same cycle, right after action 2. It can only succeed if requests are worked
        // off in their order, since it needs the finished list.
        send(0, 11, &asked_again);
    });
    ASSERT_TRUE(plc.run_until([&] { return asked_again.code != web_code::busy; }, 1s));
    ASSERT_EQ(asked_again.code, web_code::done);
    plc.web(release | 11);
    EXPECT_THAT(std::string(built.answer, built.answer_length), StartsWith("<HVC_Motion_NcObjList "));
    EXPECT_NE(built.answer, asked_again.answer);
}

// The kept name has 4 + 72 = 76 characters, and "&amp;" would take it to 81. A cut within the
// entity would leave broken XML in the module, so the name ends before it.
TEST_F(WebDiagnostics, CutsALongFileNameBeforeAnEntity)
{
    // Its 15 characters match the DataLen in the request. Only the address is passed on, so the
    // string has to stay alive during the call.
    const std::string configuration = "<Trace></Trace>";
    const std::string name = "&lt;" + std::string(72, 'x');
    EXPECT_EQ(plc.web(6, 0,
                      "<HVC_Motion_CreateParTraceConfig FileName='" + name +
                          "&amp;more' KqModName='config' DataLen='15' DataAddress='" +
                          address(configuration.data()) + "' />"),
              "");
    const auto* const entry = plc.modules().find("config");
    ASSERT_NE(entry, nullptr);
    // The text of the module starts right behind its header. value_of() does not decode entities,
    // so the stored name can be compared with "&lt;" still in it.
    EXPECT_EQ(value_of(static_cast<const char*>(entry->image) + sizeof(nc_module_header), "Name"), name);
}

// Uses a controller of its own with 40 emulated axes, so that the answer for all of them grows
// beyond 10240 bytes and must still reach the last axis and its closing tag.
TEST(WebDiagnosticsOfALargeMachine, AnswersWhole)
{
    Controller plc;
    std::vector<DRX40AXIS_typ*> axes;
    for (int i = 1; i <= 40; ++i)
        axes.push_back(&emulated_axis(plc, "gAxis" + std::to_string(i)));
    plc.load({"DRX40MAN", "DRX40PXC"});
    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return axes.back()->network.initialised != 0; }, 60s));
    plc.web(2);
    const std::string all = plc.web(3);
    // Makes sure that the answer is long enough for the checks below to mean something.
    EXPECT_GT(all.size(), 10240u);
    EXPECT_THAT(all, HasSubstr(R"(<HVC_Motion_AxisInfo Name="gAxis40")"));
    EXPECT_THAT(all, testing::EndsWith("</HVC_Motion_AxisInfo>"));
}

TEST_F(WebDiagnostics, SavesTheNetworkTrace)
{
    plc.web(5);
    // The module is named after day, hour, minute and second, for example "01142531$h" for the 1st
    // at 14:25:31. The clock is read after the request, so both have to fall into the same second.
    const std::string name = [&] {
        const CalendarTime now = plc.clock().calendar();
        char text[40];
        std::snprintf(text, sizeof text, "%02u%02u%02u%02u$h", now.day, now.hour, now.minute, now.second);
        return std::string(text);
    }();
    const auto* const entry = plc.modules().find(name.c_str());
    ASSERT_NE(entry, nullptr) << name;
    EXPECT_EQ(platform::ImageReader(entry->image).nc_type(), data_module_type::network_trace);
}

// Takes a trace through its whole life: action 6 creates the configuration, 7 loads it, 8 starts
// it and 10 reports its state. A second part lets a recording fail.
TEST_F(WebDiagnostics, RecordsParametersWithATraceOfItsOwn)
{
    // A tracing time of 0.1 at a sampling time of 0.002 makes 50 intervals, short enough to end
    // well within the wait of 5 s.
    const std::string configuration =
        R"(<Trace><Configuration Type="PARID" Active="True"><Sampling SamplingTime="0.002" TracingTime="0.1">)"
        R"(<Trigger Delay="0" Condition="ncOFF" NcObject="" ID="0"/></Sampling>)"
        R"(<Channels><Channel Traced="True" NcObject="gAxis2" ID="111"/></Channels></Configuration></Trace>)";
    EXPECT_EQ(
        plc.web(
            6, 0,
            R"(<HVC_Motion_CreateParTraceConfig FileName='my "first" trace' KqModName="config" DataLen=")" +
                std::to_string(configuration.size()) + "\" DataAddress=\"" + address(configuration.data()) +
                "\" />"),
        "");
    const auto* const entry = plc.modules().find("config");
    ASSERT_NE(entry, nullptr);
    // The file name is inserted as a new first child of Trace. It was given in single quotes with
    // plain double quotes inside, and these are stored as &quot; because the new attribute uses
    // double quotes.
    EXPECT_THAT(
        std::string(static_cast<const char*>(entry->image) + 88),
        StartsWith(R"(<Trace> <FileDescription Name="my &quot;first&quot; trace" /><Configuration )"));

    const auto status = [&] { return value_of(plc.web(10), "TraceStatus"); };
    EXPECT_EQ(plc.web(7, 0, R"(<HVC_Motion_LoadParTraceConfig KqModName="config" />)"), "");
    EXPECT_EQ(plc.web(10), R"(<HVC_Motion_ParTraceInfo KqModName="config" TraceStatus="0" TraceError="0">)"
                           "</HVC_Motion_ParTraceInfo>");
    EXPECT_EQ(plc.web(8), "");
    EXPECT_EQ(status(), "1");
    // While the recording runs, neither a second start nor another load is accepted.
    EXPECT_EQ(error_of(plc.web(8)), "32746");
    EXPECT_EQ(error_of(plc.web(7, 0, R"(<HVC_Motion_LoadParTraceConfig KqModName="config" />)")), "32746");
    ASSERT_TRUE(plc.run_until([&] { return status() == "0"; }, 5s));
    // Status 0 tells that recording has ended; the saving checked below gets extra time.
    plc.run(500ms);
    const auto* const trace = plc.nc<MultiAxTrace>(0x8000, 1, nc_object_type::multi_axis_trace, 2);
    EXPECT_EQ(trace->save.done, 1) << trace->message.shown.number << ' ' << trace->save.error;

    // A recording that fails says why, once.
    drive.force_state(0);
    std::string broken = configuration;
    // Moves the only channel from the emulated axis to the one whose drive state was just forced.
    // Both names have six characters.
    broken.replace(broken.find("gAxis2"), 6, "gAxis1");
    plc.add(
        {.name = "broken", .nc_type = data_module_type::multi_axis_trace_config, .sections = {{2, broken}}});
    EXPECT_EQ(plc.web(7, 0, R"(<HVC_Motion_LoadParTraceConfig KqModName="broken" />)"), "");
    plc.web(8);
    plc.run(2s);
    // Kept in a variable, because asking clears the error: the same request below already reports
    // TraceError 0.
    const std::string failed = plc.web(10);
    EXPECT_EQ(value_of(failed, "TraceError"), "1");
    EXPECT_THAT(failed, HasSubstr("<ErrorRecord "));
    EXPECT_EQ(value_of(plc.web(10), "TraceError"), "0");
}

// The function and its argument travel as numbers in the request, and the call must come when the
// controller stops, not before.
TEST_F(WebDiagnostics, CallsBackWhenTheManagerEnds)
{
    // Static, so that the lambda can use it without a capture; with one it would not convert to a
    // plain function pointer.
    static const void* called_with = nullptr;
    // The initialiser above runs only once per process, so a repeated test needs this reset.
    called_with = nullptr;
    void (*const function)(void*) = [](void* argument) { called_with = argument; };
    EXPECT_EQ(plc.web(1, 0,
                      "<HVC_Motion_DefineExitFunction PtrFunction=\"" +
                          address(reinterpret_cast<const void*>(function)) + "\" PtrFunctionPar=\"" +
                          address(&called_with) + "\" />"),
              "");
    EXPECT_EQ(called_with, nullptr);
    plc.stop();
    // The argument is the address of the variable itself, so one comparison proves both the call
    // and its parameter.
    EXPECT_EQ(called_with, &called_with);
}

// A fifo that cannot be created makes each request fail with the same number, but the logbook must
// not fill up with repetitions.
TEST_F(WebDiagnostics, SaysWhyItCannotWork)
{
    plc.fail("RtkCreateFifo", 7005);
    EXPECT_EQ(error_of(plc.web(2)), "32739");
    EXPECT_EQ(error_of(plc.web(2)), "32739");
    const std::string log = plc.logbook().text();
    EXPECT_THAT(log, HasSubstr("Error of RtkCreateFifo(): 7005"));
    // Searching from the front and from the back meets the same place, so the message does not
    // occur twice.
    EXPECT_EQ(log.find("Error creating HVC Motion Fifo"), log.rfind("Error creating HVC Motion Fifo"));
}

} // namespace
