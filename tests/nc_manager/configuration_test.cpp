// Configuration module and deployment tables as people and tools write them: right, wrong and damaged.

#include "core/configuration/deployment_table.h"
#include "core/configuration/nc_configuration.h"

#include "axis_structure.h"
#include "bench/controller.h"
#include "core/runtime/platform_functions.h"
#include "support/damaged_data.h"
#include "support/drive_network.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

using namespace nc_manager;
using namespace test_support;

namespace
{

/// Reads a configuration in a controller of its own.
struct Reader
{
    // Begins with one POWERLINK interface, which a test may replace before it reads. The function
    // table goes into summary, because read_nc_cfg gets its functions from there.
    Reader()
    {
        network.powerlink = {named_interface<nc_cfg_plk_if>("IF1")};
        InitHxFunct(summary.functions);
    }

    // Builds the module from network at this moment, so changes to network have to be made before
    // the call.
    configuration_result read()
    {
        plc.add(network.module());
        return read_modules();
    }

    // For tests that have put their own configuration module into the controller, or none at all.
    // The version given here is the one that the module has to match.
    configuration_result read_modules()
    {
        return read_nc_cfg({.name = "drx40man", .version = 0x5247}, summary, error);
    }

    // Appends the info number to the text if it is not 0, so that a test compares both in one
    // string, as in "NodeNr invalid (see info) 201".
    std::vector<std::string> log()
    {
        std::vector<std::string> texts;
        for (const auto& entry : plc.logbook().entries())
            texts.push_back(entry.info == 0 ? entry.text : entry.text + " " + std::to_string(entry.info));
        return texts;
    }

    bench::Controller plc;
    NetworkConfiguration network;
    nc_cfg_info summary{};
    configuration_error error;
};

TEST(Configuration, SortsItsNodesAndMeasuresTheTrace)
{
    Reader reader;
    // The nodes are out of order on purpose, and node 4 is missing here because the deployment
    // table has to add it.
    reader.network.powerlink = {named_interface<nc_cfg_plk_if>("IF1", {7, 3, 5}),
                                named_interface<nc_cfg_plk_if>("IF2", {2})};
    reader.network.emulated = {named_interface<nc_cfg_pxc_if>("EMU", {9, 8})};
    reader.network.emulated[0].data_size = 128;
    reader.plc.add(deployment_table("map", {axis_attributes("gAxis", 4)}));
    ASSERT_EQ(reader.read(), configuration_result::usable);

    const nc_cfg_info& summary = reader.summary;
    // Four nodes at IF1, one at IF2 and two at EMU.
    EXPECT_EQ(summary.node_count, 7); // the axis has brought node 4 along
    EXPECT_EQ(summary.interfaces.count, 3);
    const nc_cfg_plk_if& first = summary.interfaces.powerlink[0];
    EXPECT_EQ(first.node_count, 4);
    // Reads one place more than there are nodes, to see that a 0 follows the last one.
    EXPECT_EQ(std::vector<int16_t>(first.node, first.node + 5), (std::vector<int16_t>{3, 4, 5, 7, 0}));
    EXPECT_EQ(summary.interfaces.emulated_nodes, 2);
    EXPECT_EQ(summary.interfaces.emulated_data_size, 128u);
    EXPECT_EQ(summary.emulation_in_nc_class, 1);
    // The trace grows with the number of nodes: 700 entries for seven nodes are 100 for each.
    EXPECT_EQ(summary.trace_entries, 700u);
    EXPECT_EQ(summary.header->buffer_size, 252);
}

TEST(Configuration, LimitsTheTraceUnlessALargeOneIsAllowed)
{
    // Two nodes with 40000 entries each ask for 80000, more than 16 bits can count. Without
    // permission the trace ends at 65535; with it the full number is kept, and the header of the
    // ring grows from 16 to 28 bytes.
    for (const uint8_t large : {0, 1}) {
        Reader reader;
        reader.network.header.trace_entries = 40000;
        reader.network.header.large_trace = large;
        reader.network.powerlink = {named_interface<nc_cfg_plk_if>("IF1", {1, 2})};
        ASSERT_EQ(reader.read(), configuration_result::usable);
        EXPECT_EQ(reader.summary.trace_entries, large ? 80000u : 65535u);
        EXPECT_EQ(reader.summary.trace_ring_header, large ? 28u : 16u);
    }
}

TEST(Configuration, TakesAnEmulatedInterfaceFromThePowerlinkList)
{
    Reader reader;
    // The prefix "PXC." marks an emulated interface in the POWERLINK list. It is expected among
    // the emulated ones under the bare name EMU, which is also what the deployment table has to
    // use.
    reader.network.powerlink = {named_interface<nc_cfg_plk_if>("PXC.EMU")};
    reader.plc.add(deployment_table(
        "map",
        {R"(Type="ncAXIS" InterfaceType="PXC" InterfaceName="EMU" NodeNumber="1" Channel="1" Name="a")"}));
    ASSERT_EQ(reader.read(), configuration_result::usable);
    EXPECT_EQ(reader.summary.interfaces.emulated_count, 1);
    EXPECT_STREQ(reader.summary.interfaces.emulated->name, "EMU");
    EXPECT_EQ(reader.summary.interfaces.emulated->node[0], 1);
    // The entry still counts in the list from which it was taken.
    EXPECT_EQ(reader.summary.interfaces.powerlink_count, 1);
    EXPECT_EQ(reader.summary.deployment_count, 1u);
}

TEST(Configuration, RefusesWhatDoesNotAddUp)
{
    // Each case puts its own modules into the controller. The reason comes back either as number
    // and info in error, or as texts in the logbook with both numbers 0; the interface that is
    // configured twice gives both.
    const struct
    {
        const char* what;
        std::function<void(Reader&)> prepare;
        uint16_t number;
        uint32_t info;
        std::vector<std::string> log = {};
    } cases[] = {
        {"missing", [](Reader&) {}, 32041, 0},
        {"no data module", [](Reader& r) { r.plc.add({.name = "drx40cfg", .kind = 'P', .raw = "code"}); },
         32042, 0},
        {"other version",
         [](Reader& r) {
             platform::ModuleImage module = r.network.module();
             module.version = 0x5230;
             r.plc.add(module);
         },
         32098, 0},
        {"empty",
         [](Reader& r) {
             r.plc.add({.name = "drx40cfg", .nc_type = 11, .sections = {{2, ""}}});
         },
         32046, 2},
        {"other format",
         [](Reader& r) {
             // The info number repeats the marker that was found.
             r.network.header.format_marker = 0x1234;
             r.plc.add(r.network.module());
         },
         32085, 0x1234},
        {"shorter than its counts say",
         [](Reader& r) {
             // The last four bytes are missing while the counts in the header stay, so reading by
             // the counts would run past the end of the section.
             const std::string section = r.network.section();
             r.plc.add({.name = "drx40cfg",
                        .nc_type = 11,
                        .sections = {{2, section.substr(0, section.size() - 4)}}});
         },
         32099, 2},
        {"POWERLINK node too high",
         [](Reader& r) {
             // IF2 stands at position 1, behind the IF1 of the constructor, and the expected info
             // is the node plus 256 times 1, that is 510.
             r.network.powerlink.push_back(named_interface<nc_cfg_plk_if>("IF2", {254}));
             r.plc.add(r.network.module());
         },
         32077, 254 + 256},
        {"emulated node twice",
         [](Reader& r) {
             r.network.emulated = {named_interface<nc_cfg_pxc_if>("EMU", {4, 4})};
             r.plc.add(r.network.module());
         },
         32227, 4},
        {"emulated interface twice",
         [](Reader& r) {
             // The same interface is named in both lists, once with the prefix and once without.
             r.network.powerlink = {named_interface<nc_cfg_plk_if>("PXC.EMU")};
             r.network.emulated = {named_interface<nc_cfg_pxc_if>("EMU")};
             r.plc.add(r.network.module());
         },
         32231,
         0,
         {"PXC IF also in NC configuration", "PLK IF with \"PXC.\" not allowed"}},
        {"emulation slower than the NC cycle",
         [](Reader& r) {
             r.network.emulated = {named_interface<nc_cfg_pxc_if>("EMU", {4})};
             r.network.emulated[0].task_class = 2;
             r.plc.add(r.network.module());
         },
         0,
         0,
         {"PXC IF TaskClassNumber > 0 (NcMan TaskClassNumber) not allowed"}},
        {"two other emulation classes",
         [](Reader& r) {
             // Classes 1 and 2 both differ from class 3 of the manager, and only one such class
             // may exist. Node 4 at both interfaces is no conflict, as they are different
             // networks.
             r.network.header.nc_task_class = 3;
             r.network.emulated = {named_interface<nc_cfg_pxc_if>("EMU", {4}),
                                   named_interface<nc_cfg_pxc_if>("EM2", {4})};
             r.network.emulated[0].task_class = 1;
             r.network.emulated[1].task_class = 2;
             r.plc.add(r.network.module());
         },
         0,
         0,
         {"Only one PXC IF TaskClassNumber different to NcMan TaskClassNumber allowed"}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        Reader reader;
        test.prepare(reader);
        // Calls read_modules(), since read() would add a good module and hide the fault that
        // prepare has set up.
        EXPECT_EQ(reader.read_modules(), configuration_result::error);
        EXPECT_EQ(reader.error.number, test.number);
        EXPECT_EQ(reader.error.info, test.info);
        // An empty list is compared too, so a case without texts also demands that nothing was
        // logged.
        EXPECT_EQ(reader.log(), test.log);
    }
}

// All that an axis needs except its type, so that a case can leave the type out or add one
// attribute to a complete object.
constexpr const char* emulated =
    R"(InterfaceType="PXC" InterfaceName="EMU" NodeNumber="1" Channel="1" Name="a")";

TEST(Deployment, TellsWhatIsWrongWithAnObject)
{
    const std::string axis = "Type=\"ncAXIS\" ";
    const std::string on_emulation = axis + emulated + " ";
    // The order of attributes counts. PXC_AX_HwPv is refused before InterfaceType has been read,
    // and of CNC_Enabled and PLCopen_Disabled the one that comes second is named. Node 65537 cut
    // to 16 bits would be 1, a valid node, so it must be refused and not shortened.
    const struct
    {
        std::string attributes;
        std::vector<std::string> log;
    } cases[] = {
        {axis + R"(PXC_AX_HwPv="v" )" + emulated, {"PXC_AX_HwPv", "Only for 'ncAXIS' at PXC IF"}},
        {axis, {"'AccessName' not defined"}},
        {emulated, {"'Type' not defined"}},
        {axis + R"(Name="a")", {"'InterfaceName' not defined"}},
        {axis + R"(Name="a" InterfaceName="")", {"'InterfaceName' not defined"}},
        {axis + R"(Name="a" InterfaceName="EMU")", {"'InterfaceType' not defined"}},
        {axis + R"(Name="a" InterfaceName="EMU" InterfaceType="PXC")", {"'NodeNumber' not defined"}},
        {axis + R"(Name="a" InterfaceName="EMU" InterfaceType="PXC" Channel="1" NodeNumber="201")",
         {"201", "NodeNr invalid (see info) 201"}},
        {axis + R"(Name="a" InterfaceName="EMU" InterfaceType="PXC" Channel="1" NodeNumber="1O")",
         {"1O", "NodeNr invalid (see info)"}},
        {axis + R"(Name="a" InterfaceName="EMU" InterfaceType="PXC" Channel="1" NodeNumber="65537")",
         {"65537", "NodeNr invalid (see info)"}},
        {axis + R"(Name="a" InterfaceName="EMU" InterfaceType="PXC" NodeNumber="1" Channel="2,5")",
         {"'Channel' invalid"}},
        {on_emulation + R"(NodeNumber="2")", {"NodeNumber", "Repeated, or no value in quotes"}},
        {axis + R"(Name="a" InterfaceName="EMU" InterfaceType="PXC" NodeNumber="1" Channel="4")",
         {"'Channel' invalid"}},
        {axis + R"(Name="a" InterfaceName="XXX" InterfaceType="PXC" NodeNumber="1" Channel="1")",
         {"XXX", "IF Type: PXC", "IF not in NC configuration"}},
        {R"(Type="axis")", {"axis", "Invalid NC Object Type"}},
        {R"(InterfaceType="Ethernet")", {"Ethernet", "Invalid Interface Type"}},
        {on_emulation + R"(DraxisSimulation="full")", {"full", "Invalid for 'DraxisSimulation':"}},
        {on_emulation + R"(PLCopen_CyclicData_TaskClass="2")",
         {"PLCopen_CyclicData_TaskClass", "Not for axes at PXC IF"}},
        {on_emulation + R"(CNC_Enabled="1" PLCopen_Disabled="1")",
         {"PLCopen_Disabled", "Not, if also 'CNC_Enabled' is set"}},
        {on_emulation + R"(PLCopen_Disabled="1" CNC_Enabled="1")",
         {"CNC_Enabled", "Not, if also 'PLCopen_Disabled' is set"}},
        {on_emulation + R"(NcManCtrl="1")", {"NcManCtrl", "Only for 'ncMANAGER'"}},
        {on_emulation + R"(PrioNcIdleTask="1")", {"PrioNcIdleTask", "Attribute only for 'ncMANAGER'"}},
        {R"(Type="ncMODULE" DraxisSimulation="OFF")", {"DraxisSimulation", "Only for 'ncAXIS', 'ncV_AXIS'"}},
        {R"(Type="ncMANAGER" Name="m" PXC_IF_TaskClass="EMU")",
         {"PXC_IF_TaskClass=\"<PXC_IF_Name>,<TaskClassNumber>\"", "Syntax error: TaskClassNumber missing"}},
        {R"(Type="ncMANAGER" Name="m" PXC_IF_TaskClass="EMU,x")",
         {"PXC_IF_TaskClass=\"<PXC_IF_Name>,<TaskClassNumber>\"",
          "Syntax error: TaskClassNumber is no decimal number"}},
        {R"(Type="ncMANAGER" Name="m" PXC_IF_TaskClass="EMU,0")", {"\"TaskClassNumber = 0\" is not allowed"}},
        {R"(Type="ncMANAGER" Name="m" DraxisCycleTimeMode="EMU,1")",
         {"EMU", "IF Type: Powerlink", "IF not in NC configuration"}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.attributes);
        Reader reader;
        reader.network.emulated = {named_interface<nc_cfg_pxc_if>("EMU")};
        // A correct object stands first, so the faulty one is number 2. This shows that the number
        // in the logbook really counts objects.
        reader.plc.add(deployment_table("NCMAP", {R"(Type="ncMANAGER" Name="manager")", test.attributes}));
        EXPECT_EQ(reader.read(), configuration_result::error);
        std::vector<std::string> expected = test.log;
        // Each fault ends with the place where it was found: the number of the object, then the
        // name of the table.
        expected.insert(expected.end(), {"NC object number (see info) 2", "NC Mapping table: NCMAP"});
        EXPECT_EQ(reader.log(), expected);
        for (const auto& entry : reader.plc.logbook().entries()) {
            EXPECT_EQ(entry.number, 10560u);
            EXPECT_EQ(entry.severity, 1);
        }
    }
}

TEST(Deployment, IsRefusedWhenItIsCutOff)
{
    // The first cut falls inside the attributes of the object, the second takes only the end of
    // the table, when the object is already complete. Both have to be refused with the same texts.
    for (const char* lost_from : {"PLCopen_ModPos", "</NcDeployment>"}) {
        SCOPED_TRACE(lost_from);
        Reader reader;
        reader.network.emulated = {named_interface<nc_cfg_pxc_if>("EMU")};
        auto table =
            deployment_table("NCMAP", {std::string(emulated) + R"( Type="ncAXIS" PLCopen_ModPos="360,10")"});
        std::string& text = table.sections[2];
        // Removes everything from the mark to the end. If the mark were not in the text, erase
        // would throw, so the test cannot pass with an uncut table.
        text.erase(text.find(lost_from));
        reader.plc.add(table);
        EXPECT_EQ(reader.read(), configuration_result::error);
        EXPECT_EQ(reader.log(),
                  (std::vector<std::string>{"'NcDeployment' is not closed, or too early",
                                            "NC object number (see info) 1", "NC Mapping table: NCMAP"}));
    }
}

/// The first object would be missing or lose attributes, or all that follow it would be missing.
TEST(Deployment, LosesNothingByASlipOfTheHand)
{
    const std::string too_early = "'NcDeployment' is not closed, or too early";
    const struct
    {
        // The mark as it should be, and what somebody typed in its place. Only the slip at the
        // start tag is reported without an object number, since no object has begun there.
        const char *right, *wrong;
        std::vector<std::string> log;
    } slips[] = {
        {"\"360,10\"",
         "360,10",
         {"PLCopen_ModPos", "Repeated, or no value in quotes", "NC object number (see info) 1"}},
        {"\"360,10\"", "\"360,10", {too_early, "NC object number (see info) 1"}},
        {"<NcObject", "NcObject", {too_early}},
        {"/>", "/></NcObject>", {too_early, "NC object number (see info) 1"}},
    };
    for (const auto& [right, wrong, log] : slips) {
        SCOPED_TRACE(std::string(wrong) + " for " + right);
        Reader reader;
        reader.network.emulated = {named_interface<nc_cfg_pxc_if>("EMU")};
        // The second object is correct. It is there to be lost: if the first swallowed it or ended
        // the table early, reading on without a message would hide that.
        auto table = deployment_table(
            "NCMAP", {std::string(emulated) + R"( Type="ncAXIS" PLCopen_ModPos="360,10")",
                      R"(InterfaceType="PXC" InterfaceName="EMU" NodeNumber="2" Name="b" Type="ncAXIS")"});
        std::string& text = table.sections[2];
        // Replaces only the first occurrence, so the slip is in the first object.
        text.replace(text.find(right), std::strlen(right), wrong);
        reader.plc.add(table);
        EXPECT_EQ(reader.read(), configuration_result::error);
        std::vector<std::string> expected = log;
        expected.push_back("NC Mapping table: NCMAP");
        EXPECT_EQ(reader.log(), expected);
    }
}

TEST(Deployment, LosesNothingWithAMissingMark)
{
    // Reads a table in a controller of its own and returns "refused" or one line for each object
    // with its name and modulo, so that two results can be compared as strings.
    const auto read = [](const std::string& text) {
        Reader reader;
        reader.network.emulated = {named_interface<nc_cfg_pxc_if>("EMU")};
        auto table = deployment_table("NCMAP", {});
        table.sections[2] = text;
        reader.plc.add(table);
        std::string objects;
        if (reader.read() != configuration_result::usable)
            return std::string("refused");
        for (uint32_t i = 0; i < reader.summary.deployment_count; ++i) {
            const nc_depl_rec& record = reader.summary.deployment[i];
            objects.append(record.name).append(" ").append(record.control_or_modulo).append("\n");
        }
        return objects;
    };
    // One object closes itself with "/>", the other has an end tag, so that missing marks are
    // tried on both forms.
    const std::string text = std::string("<NcDeployment>\n<NcObject ") + emulated +
                             R"( Type="ncAXIS" PLCopen_ModPos="360,10" />
        <NcObject Type="ncV_AXIS" InterfaceType="PXC" InterfaceName="EMU" NodeNumber="1" Channel="1" Name="b"
            PLCopen_ModPos="3600,1"></NcObject></NcDeployment>)";
    const std::string objects = "a 360,10\nb 3600,1\n";
    // The complete text must give both objects first. Otherwise the comparison below would have
    // nothing to measure against.
    ASSERT_EQ(read(text), objects);
    for_each_missing_mark(text, [&](const std::string& wrong) {
        const std::string result = read(wrong);
        // Either the whole table is refused or nothing has changed. A table that is accepted with
        // an object or a modulo missing would be the silent loss this test looks for.
        EXPECT_TRUE(result == "refused" || result == objects) << wrong << "\n" << result;
    });
}

TEST(Deployment, ComparesObjectsOfAllTables)
{
    // Measured against gAxis1 at node 3 in MAP1, the second table repeats first the name, then the
    // place, and last uses node 5, which the hardware configuration already has.
    const struct
    {
        std::string second;
        std::vector<std::string> log;
    } cases[] = {
        {axis_attributes("gAxis1", 4), {"gAxis1", "AccessName multiple used"}},
        {axis_attributes("gAxis2", 3), {"NC object repeatedly defined"}},
        {axis_attributes("gAxis2", 5), {"gAxis2", "NodeNr also in HwCfg (see info) 5"}},
    };
    for (const auto& test : cases) {
        Reader reader;
        reader.network.powerlink = {named_interface<nc_cfg_plk_if>("IF1", {5})};
        reader.plc.add(deployment_table("MAP1", {axis_attributes("gAxis1", 3)}));
        reader.plc.add(deployment_table("MAP2", {test.second}));
        EXPECT_EQ(reader.read(), configuration_result::error);
        std::vector<std::string> expected = test.log;
        // The fault is reported for the table that is read later, as its first object, although
        // the object in MAP1 takes part in it.
        expected.insert(expected.end(), {"NC object number (see info) 1", "NC Mapping table: MAP2"});
        EXPECT_EQ(reader.log(), expected);
    }
}

TEST(Deployment, KeepsWhatItNeeds)
{
    Reader reader;
    reader.network.powerlink = {named_interface<nc_cfg_plk_if>("IF1", {5})};
    reader.network.emulated = {named_interface<nc_cfg_pxc_if>("EMU")};
    // The manager has to run in a higher class than 1, or the attribute PXC_IF_TaskClass="EMU,1"
    // below would not be allowed.
    reader.network.header.nc_task_class = 2;
    reader.plc.variable<DRX40AXIS_typ>("gAxis");
    reader.plc.array<DRX40AXIS_typ>("gAxes", 2);
    reader.plc.add(deployment_table(
        "MAP1", {axis_attributes("gAxis", 5, 2,
                                 R"(Unknown="x" DraxisSimulation="complete" PLCopen_ModPos="1000,10")"),
                 axis_attributes("gOff", 6, 1, R"(Disabled="true")"), axis_attributes("gAxes", 5, 3),
                 R"(Type="ncMANAGER" Name="m" PXC_IF_TaskClass="EMU,1" DraxisCycleTimeMode=" IF1 ,1")"}));
    // Owner 144 keeps this table out, because read_cnc_tables is not set. If it were read, its
    // content would have the configuration refused.
    reader.plc.add({.name = "OTHER", .nc_type = 28, .owner = 144, .sections = {{2, "not even XML"}}});
    ASSERT_EQ(reader.read(), configuration_result::usable);

    const nc_cfg_info& summary = reader.summary;
    // Four objects are given, but gOff is disabled and is not kept.
    ASSERT_EQ(summary.deployment_count, 3u);
    const nc_depl_rec& axis = summary.deployment[0];
    EXPECT_EQ(std::string_view(axis.name), "gAxis");
    // Channels are counted from 1 in the table and from 0 in the record.
    EXPECT_EQ(axis.channel, 1);
    EXPECT_EQ(axis.simulation_mode, simulation_mode::complete);
    EXPECT_EQ(std::string_view(axis.control_or_modulo), "1000,10");
    EXPECT_NE(axis.user_variable, nullptr);
    EXPECT_EQ(summary.deployment[1].user_variable, nullptr); // an array is no axis structure
    EXPECT_EQ(summary.bound_axes, 1);
    EXPECT_EQ(summary.interfaces.emulated->task_class, 1);
    // The name was written with blanks on both sides, which must not keep it from being found.
    EXPECT_EQ(summary.interfaces.powerlink->drive_cycle_mode, 1);
    // Node 5 is already configured and is not counted again, and node 6 belongs only to the
    // disabled axis.
    EXPECT_EQ(summary.node_count, 1);
    // The unknown attribute is passed over without an entry; only the two settings of the manager
    // are logged.
    EXPECT_EQ(reader.log(),
              (std::vector<std::string>{"EMU: TaskClassNumber = 1 128", "IF1: DraxisCycleTimeMode = 1 128"}));
}

/// The CNC software writes its tables for its own purposes: only the axes of drives matter here.
TEST(Deployment, TakesTheAxesOfTheCncSoftware)
{
    Reader reader;
    // Without this, tables with owner 144 are passed over, as in the test above.
    reader.summary.read_cnc_tables = 1;
    reader.network.emulated = {named_interface<nc_cfg_pxc_if>("EMU")};
    // What would be an error in other tables is skipped here: an unknown type, an interface type
    // that does not fit, and NcManCtrl at an axis. Only "a", whose virtual interface has the
    // prefix "PXC:", and "e" remain.
    platform::ModuleImage table = deployment_table(
        "cnc",
        {R"(Type="ncAXIS" InterfaceType="Virtual" InterfaceName="PXC:EMU" NodeNumber="1" Channel="1" Name="a")",
         R"(Type="ncAXIS" InterfaceType="Virtual" InterfaceName="IO" NodeNumber="1" Channel="1" Name="b")",
         R"(Type="ncAXIS" InterfaceType="CAN" Name="c")", R"(Type="spindle" Name="d")",
         axis_attributes("e", 3, 1, R"(NcManCtrl="1")")});
    table.owner = 144;
    reader.plc.add(table);
    ASSERT_EQ(reader.read(), configuration_result::usable);
    ASSERT_EQ(reader.summary.deployment_count, 2u);
    // The prefix is gone, so the record names the interface as the configuration does.
    EXPECT_EQ(std::string_view(reader.summary.deployment[0].interface_name), "EMU");
    EXPECT_EQ(std::string_view(reader.summary.deployment[1].name), "e");
    EXPECT_TRUE(reader.log().empty());
}

TEST(Configuration, SurvivesDamagedModules)
{
    std::mt19937 random(40);
    Reader reader;
    reader.network.powerlink = {named_interface<nc_cfg_plk_if>("IF1", {7, 3}),
                                named_interface<nc_cfg_plk_if>("IF2")};
    reader.network.emulated = {named_interface<nc_cfg_pxc_if>("EMU", {2})};
    const std::string section = reader.network.section();
    const std::string table =
        deployment_table("map",
                         {std::string("Type=\"ncAXIS\" ") + emulated, axis_attributes("gAxis1", 3, 2),
                          R"(Type="ncMANAGER" Name="m" PXC_IF_TaskClass="EMU,1" NcManCtrl="0x400000")"})
            .sections.at(2);
    for (int i = 0; i < 4000; ++i) {
        // Two of three rounds damage the table, the others the configuration section. One of them
        // stays whole, so that damage to the table is not hidden by a section that is refused
        // first.
        const bool damage_table = i % 3 != 0;
        reader.plc.add({.name = "drx40cfg",
                        .nc_type = 11,
                        .sections = {{2, damage_table ? section : damaged(section, random)}}});
        reader.plc.add(
            {.name = "map", .nc_type = 28, .sections = {{2, damage_table ? damaged(table, random) : table}}});
        // The summary is emptied for each round, but the function table from the constructor has
        // to be carried over, since reading needs it.
        const HxFunct functions = reader.summary.functions;
        reader.summary = {.functions = functions};
        if (reader.read_modules() == configuration_result::usable) {
            // The intact table has three objects, so damage must not make up many more. A refusal
            // is a good result as well; above all, reading has to come back.
            ASSERT_LE(reader.summary.deployment_count, 4u);
        }
    }
}

} // namespace
