// Data modules that the manager reads when it starts: start parameters, texts, parameters and blocks for drives.

#include "core/configuration/drive_parameters.h"
#include "core/configuration/error_text_modules.h"
#include "core/configuration/init_parameter_modules.h"
#include "core/texts/text_element.h"
#include "core/xml/parameter_table_reader.h"
#include "network/transfer/data_block_modules.h"

#include "configuration_module.h"
#include "core/runtime/platform_functions.h"
#include "init_parameter_module.h"
#include "managed_drive.h"
#include "parameter_ids.h"
#include "support/damaged_data.h"
#include "support/drive_network.h"

#include <gtest/gtest.h>

using namespace nc_manager;
using test_support::bytes_of;

namespace
{

// Common ground for the module tests: a simulated drive and PLC, with the manager's version and
// descriptor lengths set as the readers compare them with the modules. The references are bound to
// parts of drive, which therefore has to be declared before them.
struct DataModules : testing::Test
{
    explicit DataModules(uint16_t network_kind = ManagedDrive::emulated_kind) : drive(network_kind)
    {
        InitHxFunct(manager.functions);
        manager.manager_version = 0x5240;
        manager.error_descriptors.length = sizeof errinf_desc;
        manager.parameter_descriptors.length = sizeof par_desc;
    }

    // Puts a module into the simulated PLC; sections maps a section number to its raw bytes. The
    // default version equals manager_version, so a test names a version just where a difference
    // matters.
    void add(const std::string& name, uint8_t type, std::map<int, std::string> sections,
             const std::string& info = {}, uint16_t version = 0x5240)
    {
        drive.plc.add({.name = name,
                       .nc_type = type,
                       .version = version,
                       .sections = std::move(sections),
                       .info = info});
    }

    ManagedDrive drive;
    global_block& manager = drive.manager;
    DRX40AXIS_typ& axis = drive.axis();
};

// Start parameters

struct InitParameters : DataModules
{
    // The length is counted from the field kind onwards, not from the start of the header. Node 3
    // and object type 1 lead to the real axis of the fixture.
    nc_init_par_header header{.header_length = sizeof header - offsetof(nc_init_par_header, kind),
                              .kind = 128,
                              .version = 0x5243,
                              .network_kind = 0x8081,
                              .object_type = 1,
                              .node = 3};
    nc_depl_rec deployed{.object_type = ncAXIS};

    // Builds one block: its length, its offset in the axis structure, then the data. Both numbers
    // have 16 bits, so the data must stay shorter than 65536 bytes.
    static std::string block(uint16_t offset, const std::string& data)
    {
        return bytes_of(nc_init_par_block{static_cast<uint16_t>(data.size()), offset}) + data;
    }

    void load(const std::string& blocks, const std::string& name = "start")
    {
        add(name, 12, {{2, bytes_of(header) + blocks}});
        read_initpar_mod(manager);
    }

    // Names the module that the axis was deployed with. Just the pointer and the length of the
    // name are stored, so the string must outlive the reading; the callers pass literals.
    void deploy_with_module(const char* name)
    {
        deployed.object = &drive.axis_object;
        deployed.init_parameter_module = {name, static_cast<uint32_t>(std::strlen(name))};
        manager.deployment = &deployed;
        manager.deployment_count = 1;
    }
};

TEST_F(InitParameters, FillTheObjectThatTheyName)
{
    // Four zero bytes are a block of length 0, which closes the list.
    const std::string end(4, 0);
    // The first block ends at 1220 + 8 = 1228 and is accepted; a later test shows that 1220 + 10 =
    // 1230 is refused. The second block lands on the field at offset 404.
    load(block(1220, "12345678") + block(404, "abcd") + end);
    EXPECT_EQ(std::memcmp(&axis.limits.in_position_time, "abcd", 4), 0);
    EXPECT_STREQ(drive.axis_object.init_par_name, "start");
    EXPECT_EQ(manager.init_error.number, 0);
    EXPECT_EQ(manager.axis_template.flags, init_parameter_template::loaded | init_parameter_template::copied);
    // Object type 1 in the header selects the axis template, so the one for virtual axes stays
    // untouched.
    EXPECT_EQ(manager.virtual_axis_template.flags, 0);
}

TEST_F(InitParameters, WithoutANodeFillOnlyObjectsThatNameThem)
{
    // Node 0 addresses no particular object, so the name given at deployment decides.
    header.node = 0;
    deploy_with_module("start");
    std::strcpy(axis.head.name, "gAxis1");
    // The module is called "other" while the axis asks for "start". The axis gets an error and
    // keeps its zeros; the second load adds "start" and the same data arrives.
    load(block(404, "abcd") + std::string(4, 0), "other");
    EXPECT_EQ(axis.message.shown.number, 32088);
    EXPECT_TRUE(
        drive.plc.logbook().has(10560, 32088, "gAxis1: InitParameterModule \"start\" does not exist"));
    EXPECT_EQ(axis.limits.in_position_time, 0);
    load(block(404, "abcd") + std::string(4, 0));
    EXPECT_NE(axis.limits.in_position_time, 0);
}

TEST_F(InitParameters, AreCheckedBeforeTheyAreCopied)
{
    // For a bad block, info is the position in the module where reading stopped. The header takes
    // 16 bytes and block(404, "abcd") takes 4 + 4 = 8, so a fault in the first block gives 16, and
    // one behind it gives 24. For a wrong version, info is the version found.
    const std::string end(4, 0);
    const struct
    {
        const char* what;
        std::function<void(nc_init_par_header&)> change;
        std::string blocks;
        uint16_t number;
        uint32_t info;
    } cases[] = {
        {"beyond the structure", [](auto&) {}, block(404, "abcd") + block(1220, "0123456789") + end, 32091,
         24},
        {"beyond the module", [](auto&) {}, bytes_of(nc_init_par_block{400, 404}) + "abcd", 32091, 16},
        {"without an end", [](auto&) {}, block(404, "abcd"), 32091, 24},
        {"other version", [](auto& h) { h.version = 0x5230; }, end, 32040, 0x5230},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        // Each case changes its own copy, so that the version set by one case doesn't reach the
        // next.
        nc_init_par_header changed = header;
        test.change(changed);
        const std::string module = bytes_of(changed) + test.blocks;
        nc_err_rec error{};
        EXPECT_TRUE(enter_initpar_dat(
            manager, drive.axis_object, error,
            {reinterpret_cast<const uint8_t*>(module.data()), static_cast<uint32_t>(module.size())},
            "start"));
        EXPECT_EQ(error.number, test.number);
        EXPECT_EQ(error.info, test.info);
    }
}

TEST_F(InitParameters, LeaveTheStructureBoundToItsObject)
{
    // A block from offset 0 over 1228 bytes also covers the head and the link to the object. Both
    // must survive the copying, because they tie the structure to its axis, while the ordinary
    // fields behind them are overwritten.
    const nc_user_head head = axis.head;
    load(block(0, std::string(1228, 'x')) + std::string(4, 0));
    EXPECT_EQ(manager.init_error.number, 0);
    EXPECT_EQ(std::memcmp(&axis.head, &head, sizeof head), 0);
    EXPECT_EQ(axis.object_link, &drive.axis_object);
    EXPECT_NE(axis.limits.in_position_time, 0);
}

TEST_F(InitParameters, SurviveDamage)
{
    // The fixed seed makes a failing round repeatable.
    std::mt19937 random(41);
    const std::string module =
        bytes_of(header) + block(404, "abcd") + block(1100, std::string(100, 'x')) + std::string(4, 0);
    // Compared at the end, so that a damaged offset or length that let data spill into the other
    // axis would be noticed.
    const DRX40AXIS_typ neighbour = drive.virtual_axis();
    for (int i = 0; i < 2000; ++i) {
        const std::string text = test_support::damaged(module, random);
        const std::vector<uint8_t> data(text.begin(), text.end()); // nothing can be read behind it
        nc_err_rec error{};
        const Failed refused = enter_initpar_dat(manager, drive.axis_object, error,
                                                 {data.data(), static_cast<uint32_t>(data.size())}, "start");
        // Result and error record have to agree: a refusal always carries a number, and an
        // accepted module leaves it at 0.
        ASSERT_EQ(bool(refused), error.number != 0);
    }
    EXPECT_EQ(std::memcmp(&neighbour, &drive.virtual_axis(), sizeof neighbour), 0);
}

// Texts

std::string text_index(const uint8_t* descriptors, uint16_t count, uint32_t pool_length)
{
    std::string index = bytes_of(count) + bytes_of(pool_length);
    for (uint16_t i = 0; i < count; ++i)
        index += std::string(reinterpret_cast<const char*>(descriptors + 2 + 4 * i), 2) + std::string(4, 0);
    return index;
}

/// Number of different keys of a descriptor table, which is padded with its last one.
uint16_t real_count(const uint8_t* descriptors)
{
    // Entry count - 1 has its key at 2 + 4 * (count - 1) = 4 * count - 2. The search stops at the
    // first key 0xFFFF and includes it in the count. The table must contain that key, as the loop
    // has no other end.
    uint16_t count = 1;
    while (descriptors[4 * count - 2] != 0xFF || descriptors[4 * count - 1] != 0xFF)
        ++count;
    return count;
}

TEST_F(DataModules, WithTextsFollowTheManagersNumbers)
{
    const uint16_t errors = real_count(errinf_desc);
    const uint16_t parameters = real_count(par_desc);
    // Sections 1 and 3 are the indexes of errors and parameters, 2 and 4 their pools. The explicit
    // length 4 keeps the terminating zero, which the pool length in the index counts as well.
    const std::map<int, std::string> good = {{1, text_index(errinf_desc, errors, 4)},
                                             {2, std::string("txt", 4)},
                                             {3, text_index(par_desc, parameters, 4)},
                                             {4, std::string("nam", 4)}};
    // Both helpers work on a copy of the good sections, so a case has exactly one fault.
    const auto changed = [&](int section, size_t at, char byte) {
        auto sections = good;
        sections[section][at] = byte;
        return sections;
    };
    const auto shortened = [&](int section, size_t length) {
        auto sections = good;
        sections[section].resize(length);
        return sections;
    };
    // The last entry begins behind the 6-byte head and errors - 1 entries: 6 + 6 * (errors - 1) =
    // 6 * errors. Cutting there removes just that entry; writing 0xFE there turns the closing key
    // 0xFFFF into 0xFFFE = 65534.
    const size_t last_key = 6 * errors;
    // Byte 6 + 6 * 2 is the key of entry 2, and two bytes further on is its offset. An offset of 4
    // is already outside a pool of 4 bytes, and info then names entry 2. Wrong keys are reported
    // by their value, such as 77, and a section that is too short or a pool without its closing
    // zero by the section number.
    const struct
    {
        std::map<int, std::string> sections;
        uint16_t error;
        uint32_t info;
        uint16_t version = 0x5240;
    } cases[] = {
        {good, 0, 0},
        {good, 32102, 0, 0x5241},
        {shortened(3, 0), 32104, 3},
        {shortened(1, last_key), 32105, 1},
        {shortened(1, 3), 32105, 1},
        {shortened(4, 3), 32105, 4},
        {changed(1, 6 + 6 * 2 + 2, 4), 32105, 2},
        {changed(4, 3, 'e'), 32105, 4},
        {changed(1, 6 + 6 * 2, 77), 32106, 77},
        {changed(1, last_key, char(0xFE)), 32108, 65534},
        {changed(3, 6 + 6 * 2, 99), 32107, 99},
    };
    int number = 0;
    for (const auto& test : cases)
        add("text" + std::to_string(number++), 13, test.sections, {}, test.version);
    // Faulty modules don't make the reading fail as a whole; each keeps its error in its own
    // element.
    ASSERT_FALSE(read_nc_etx(manager));
    // The elements are expected in the order in which the modules were added, so list and cases
    // are walked in step.
    const etx_ele* element = manager.text_elements;
    for (const auto& test : cases) {
        ASSERT_NE(element, nullptr);
        EXPECT_EQ(element->init_error, test.error) << element->name;
        EXPECT_EQ(element->init_info, test.info) << element->name;
        element = element->next;
    }
    EXPECT_EQ(manager.text_elements->error_count, errors);
}

// Parameters in the configuration module

struct DriveParameters : DataModules
{
    DriveParameters() : DataModules(ManagedDrive::powerlink_kind) {}

    // Clears init_error before each reading, because one test reads several sections in a row and
    // must not see the error of an earlier one.
    Failed read(const std::string& section)
    {
        add("drx40cfg", 11, {{1, section}});
        manager.configuration_module = drive.plc.modules().find("drx40cfg")->image;
        manager.init_error = {};
        return read_p_cfg_drx_par(manager);
    }
};

TEST_F(DriveParameters, AreFoundForTheirChannels)
{
    // An entry with offset 1 closes the channel list. An entry of zeros doesn't: the first case
    // below expects 32071 for it.
    const std::string end = bytes_of(nc_cfg_parameter_list{.offset = 1});
    // One parameter of 4 bytes, followed by a zero id as the end of the list: 4 + 4 + 2 = 10 bytes
    // in all.
    const std::string list =
        bytes_of(nc_cfg_parameter{.par_id = 100, .length = 4}) + "data" + std::string(2, 0);
    const auto entry = [](uint8_t node, uint8_t channel, uint32_t offset) {
        return bytes_of(nc_cfg_parameter_list{.node = node, .channel = channel, .offset = offset});
    };
    // Offset 16 counts from the start of the section and skips the two 8-byte list entries in
    // front of the parameters. Just channel 1 is listed, so channel 0 keeps its null pointer.
    EXPECT_FALSE(read(entry(3, 1, 16) + end + list));
    const uint8_t* const first = drive.node.configured_parameters[1];
    ASSERT_NE(first, nullptr);
    EXPECT_EQ(drive.node.configured_parameters[0], nullptr);

    nc_err_rec error{};
    EXPECT_TRUE(drx_par_desc_valid(first, manager.drive_parameters_end, 8, error));
    // The third argument limits the length of a value: the 4 bytes of "data" pass with 8 but not
    // with 3.
    EXPECT_FALSE(drx_par_desc_valid(first, manager.drive_parameters_end, 3, error));
    EXPECT_EQ(error.number, 32250);
    EXPECT_EQ(error.info, 3u);
    // The list needs 10 bytes. An end at 9 cuts into the closing zero id, and an end at 5 cuts
    // into the data.
    EXPECT_FALSE(drx_par_desc_valid(first, first + 9, 8, error));
    EXPECT_EQ(error.number, 32249);
    EXPECT_FALSE(drx_par_desc_valid(first, first + 5, 8, error));

    // In turn: a list with a zero entry instead of its end, a section that stops where its offsets
    // point, a node 4, and a channel 3.
    const struct
    {
        std::string section;
        uint16_t number, info;
    } cases[] = {
        {entry(3, 0, 16) + bytes_of(nc_cfg_parameter_list{}) + list, 32071, 0},
        {entry(3, 0, 16) + entry(3, 1, 16), 32248, 3},
        {entry(4, 0, 16) + end + list, 32070, 4},
        {entry(3, 3, 16) + end + list, 32237, 3},
    };
    for (const auto& test : cases) {
        EXPECT_TRUE(read(test.section));
        EXPECT_EQ(manager.init_error.number, test.number);
        EXPECT_EQ(manager.init_error.info, test.info);
    }
}

// Parameter tables

struct TableReader
{
    std::string text;
    drive_parameter_reader state{};
    nc_err_rec error{};

    // Sets pointer and length anew on each call, so that text may still be extended after
    // construction, as the counting test does. The progress is kept in state, so text must not
    // change once reading has begun.
    table_reading next()
    {
        state.text = text.data();
        state.length = static_cast<uint32_t>(text.size());
        return rd_next_xml_drx_par(state, error);
    }
};

TEST(ParameterTable, GivesItsParametersOneByOne)
{
    // Three parameters have to come out. Those that are disabled, commented out, inside CDATA, in
    // an element of another name or behind the closing tag are passed over, in spite of tags and
    // brackets in comments and attribute values. Also accepted are single quotes, attributes in
    // either order, an ID with spaces and a leading zero, and zero bytes at the end.
    TableReader table{R"(<DraxisParameters><Group Name="Motor"><Sub> <Parameter ID="976" Value="4" /> </Sub>
        <Parameter ID="980" Value="3000.5" VersionFrom="0x1020" Disabled="False" />
        <Parameter ID="981" Value="1" Disabled="true" /> </Group> <Unit Value="mm" />
        <!-- <Parameter ID="161" Value="1" /> --> <!-- </Group> --> <Group Name="in/>out"></Group>
        <![CDATA[ <Parameter ID="161" Value="1" /> </Group> ]]> belt --> motor <Reserve ID="161" Value="1" />
        <Parameter Value='text' ID=" 0882 "></Parameter> </DraxisParameters>
        <!-- <Parameter ID="1" Value="1" /> isn't in the table -->)" +
                      std::string(3, '\0')};
    const struct
    {
        uint16_t par_id;
        const char* value;
        uint32_t version;
    } parameters[] = {{976, "4", 0}, {980, "3000.5", 0x1020}, {882, "text", 0}};
    for (const auto& parameter : parameters) {
        ASSERT_EQ(table.next(), table_reading::parameter);
        EXPECT_EQ(table.state.par_id, parameter.par_id);
        EXPECT_STREQ(table.state.value, parameter.value);
        EXPECT_EQ(table.state.version_from, parameter.version);
        // value is compared as a terminated string, whereas value_end points to the closing quote,
        // whichever kind the table uses.
        EXPECT_TRUE(*table.state.value_end == '"' || *table.state.value_end == '\'');
    }
    EXPECT_EQ(table.next(), table_reading::end);
}

TEST(ParameterTable, TellsWhatIsWrong)
{
    // Eleven open groups inside the root go too deep, which is reported with info 10.
    std::string nested = "<DraxisParameterTable>";
    for (int i = 0; i < 11; ++i)
        nested += "<Group>";
    const std::string parameter = R"(<DraxisParameters><Parameter ID="1" Value="1" />)";
    const std::string next = R"( <Parameter ID="3" Value="3" /></DraxisParameters>)";
    // Where a parameter itself is wrong, info is its ordinal number: 2, as the good one precedes
    // it. The ID 65697 is 65536 + 161 and would turn into 161 if it were cut to 16 bits; it has to
    // be refused instead.
    const struct
    {
        std::string text;
        uint16_t number;
        uint32_t info;
    } cases[] = {
        {"", 32152, 0},
        {"<Parameters></Parameters>", 32153, 0},
        {nested, 32155, 10},
        {parameter, 32153, 0}, // cut off, wherever
        {parameter + "<Group><Param", 32153, 0},
        {parameter + "<!-- </DraxisParameters>", 32153, 0},
        {parameter + R"(<Parameter ID="1" Value="1" Disab)", 32153, 0},
        {parameter + R"(<Parameter Value="1" />)", 32158, 2},
        {parameter + R"(<Parameter />)", 32158, 2},
        {parameter + R"(<Parameter ID="65697" Value="1" />)", 32158, 2}, // is not 161
        {parameter + R"(<Parameter ID="1 61" Value="1" />)", 32158, 2},  // is not 1
        {parameter + R"(<Parameter ID="1.61" Value="1" />)", 32158, 2},
        {parameter + R"(<Parameter ID="speed" Value="1" />)", 32158, 2},
        {parameter + R"(<Parameter ID="1" />)", 32159, 2},
        {parameter + R"(<Parameter ID="1" Value=")" + std::string(80, '1') + "\" />", 32159, 2},
        // Slips of the hand, which would lose a parameter or give it the value of the next one.
        {parameter + R"(<Parameter ID="2" Value="2/>)" + next, 32159, 2},
        {parameter + R"(<Parameter ID="2" Value=2/>)" + next, 32159, 2},
        {parameter + R"(<Parameter ID=2 Value=2/>)" + next, 32158, 2},
        {parameter + R"(<Parameter ID="2" Value="2")" + next, 32159, 2},
        {parameter + R"(Parameter ID="2" Value="2"/>)" + next, 32153, 0},
        {parameter + "</Group>" + next, 32153, 0},
        {parameter + R"(<Parameter ID="2" Value="2" Value="3" />)" + next, 32159, 2},
        {parameter + R"(<Parameter ID="2" Value="2" VersionFrom="0x1 020" />)" + next, 32159, 2}, // is not 1
        {parameter + R"(<Parameter ID="2" Value="2" ;Disabled="True" />)" + next, 32159, 2},
        {parameter + R"(<Parameter ID="2" Value="2"Disabled="True" />)" + next, 32159, 2},
        {parameter + R"(<Parameter"2" Value="2" />)" + next, 32158, 2},
        {parameter + R"(<![CDATA[ <Parameter ID="2" Value="2" /> )" + next, 32153, 0},
        {parameter + R"(<![CDAT[ <Parameter ID="2" Value="2" /> ]]>)" + next, 32153, 0},
        {parameter + R"(<!-- <Parameter ID="2" Value="2" /> <!-- fast --> -->)" + next, 32153, 0},
        {parameter + R"(<!-- slow -- <Parameter ID="2" Value="2" /> <!-- fast -->)" + next, 32153, 0},
        {parameter + R"(<!- <Parameter ID="2" Value="2" /> -->)" + next, 32153, 0},
        {parameter + R"(<! -- <Parameter ID="2" Value="2" /> -->)" + next, 32153, 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.text);
        TableReader table{test.text};
        table_reading result = table.next();
        // Most texts begin with a good parameter, so the error comes with the second call. The
        // first three fail at once, and their result is kept.
        if (result == table_reading::parameter)
            result = table.next();
        EXPECT_EQ(result, table_reading::error);
        EXPECT_EQ(table.error.number, test.number);
        EXPECT_EQ(table.error.info, test.info);
    }
}

TEST(ParameterTable, LosesNothingWithAMissingMark)
{
    // Writes the parameters as one string for comparison. An error discards what was read before
    // it, since a refused table counts as a whole.
    const auto read = [](const std::string& text) {
        TableReader table{text};
        std::string parameters;
        table_reading result;
        while ((result = table.next()) == table_reading::parameter)
            parameters += std::to_string(table.state.par_id) + "=" + table.state.value + " from " +
                          std::to_string(table.state.version_from) + "\n";
        return result == table_reading::error ? "refused" : parameters;
    };
    const std::string text = R"(<DraxisParameters><Group Name="Motor"><Parameter ID="976" Value="4" />
        <!-- with the 19" wheel: <Parameter ID="161" Value="1" /> --></Group>
        <Parameter Value='5' ID="980" VersionFrom="0x1020" /> <Parameter ID="981" Value="1" Disabled="True" />
        <Parameter ID="982" Value="6"></Parameter></DraxisParameters>)";
    // 981 is disabled and 161 is commented out, so neither appears; 0x1020 is 4128.
    const std::string parameters = "976=4 from 0\n980=5 from 4128\n982=6 from 0\n";
    // The intact text must pass first, or the comparisons below would prove nothing.
    ASSERT_EQ(read(text), parameters);
    test_support::for_each_missing_mark(text, [&](const std::string& wrong) {
        const std::string result = read(wrong);
        // A faulty text may be refused or may give the same parameters, but a lost or altered
        // parameter must not go unnoticed.
        EXPECT_TRUE(result == "refused" || result == parameters) << wrong << "\n" << result;
    });
}

TEST(ParameterTable, CountsMoreParametersThanSixteenBitsHold)
{
    // 65537 is 65536 + 1, so a counter of 16 bits would end at 1. The empty values are accepted as
    // well.
    constexpr uint32_t count = 65537;
    TableReader table{"<DraxisParameters>"};
    for (uint32_t i = 0; i < count; ++i)
        table.text += R"(<Parameter ID="1" Value=""/>)";
    table.text += "</DraxisParameters>";
    while (table.next() == table_reading::parameter) {}
    // The loop above also stops at an error, so this tells a complete reading from one that was
    // broken off.
    EXPECT_EQ(table.error.number, 0);
    EXPECT_EQ(table.state.count, count);
}

TEST(ParameterTable, SurvivesDamage)
{
    std::mt19937 random(42);
    const std::string good = R"(<DraxisParameters><Group Name="Motor"><Parameter ID="976" Value="4" /></Group>
        <Parameter ID="980" Value="3000.5" VersionFrom="0x1020" Disabled="False" /></DraxisParameters>)";
    for (int i = 0; i < 2000; ++i) {
        const std::string text = test_support::damaged(good, random);
        // Holds exactly the bytes of the text without a terminating zero, so the reader has to
        // rely on the length alone.
        const std::vector<char> exact(text.begin(), text.end());
        drive_parameter_reader reader{.text = exact.data(), .length = static_cast<uint32_t>(exact.size())};
        nc_err_rec error{};
        int parameters = 0;
        // The good text has two parameters, so reaching 20 means that the reader no longer moves
        // on; the limit turns an endless loop into a failure.
        while (rd_next_xml_drx_par(reader, error) == table_reading::parameter)
            ASSERT_LT(++parameters, 20);
    }
}

} // namespace
