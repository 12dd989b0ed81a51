// Export and import of configurations: the block, the files, and what they do to the store.

#include "com_library_test.h"
#include "damaged_data.h"
#include "framework/xml.h"
#include "runtime/memory_blocks.h"

using namespace test_support;

namespace
{

std::string property(const std::string& id, const std::string& type, const std::string& value)
{
    // The arguments are pasted in without escaping, so a caller can smuggle in a character
    // reference such as S&#0; but must not use a single quote in a value.
    return "<Property ID='" + id + "' DataType='" + type + "' Value='" + value + "'/>";
}
std::string group(const std::string& id, const std::string& content)
{
    return "<Group ID='" + id + "'>" + content + "</Group>";
}
std::string element(const std::string& id, const std::string& content)
{
    return "<Element ID='" + id + "'>" + content + "</Element>";
}
std::string older_document(const std::string& content)
{
    return "<Configuration>" + content + "</Configuration>";
}
// The version element decides how names are read: with ID 1 they are stored as they stand, while
// without it, or with ID 0, the import converts the older layout.
std::string document(const std::string& content) { return older_document("<Version ID='1'/>" + content); }

std::string repeated(const std::string& text, size_t times)
{
    std::string all;
    for (; times > 0; --times)
        all += text;
    return all;
}

/// "Axis1{Limits{Speed=LREAL:12.5}}"
std::string outline(const std::map<std::string, platform::ConfigGroup>& groups)
{
    // Each property ends with a semicolon and the nested groups follow the properties, so section
    // S with a = 1 in component P gives P{S{a=INT:1;}}. Expected texts in the tests have to keep
    // this order.
    std::string text;
    for (const auto& [name, content] : groups) {
        text += name + "{";
        for (const auto& [id, value] : content.properties)
            text += id + "=" + value.type + ":" + value.text + ";";
        text += outline(content.groups) + "}";
    }
    return text;
}

const std::string a_is_1 = property("a", "INT", "1");
// Holds one sample of each conversion from the older layout: alarm sections move below Alarms and
// get an ID from their index, right1 and right12 become rights [0] and [11], ftp is dropped, and
// the group name is cut to 19 bytes after its new prefix, giving DefGroup#OperatorsN.
const std::string older_press =
    element("Press", group("DefaultAlarm", group("Alarm[3]", property("Text", "STRING", "hot"))) +
                         group("UserAlarm", group("Alarm[12]", property("Level", "USINT", "2"))) +
                         group("Groups", group("Group#OperatorsNight", property("right1", "BOOL", "1") +
                                                                           property("right12", "BOOL", "0") +
                                                                           property("ftp", "BOOL", "1"))));

// The base constructor has already started the controller when the members below are initialised,
// and they are destroyed before the base destructor stops it. That order lets the initialisers
// create components.
class ComConfiguration : public ComLibraryTest
{
protected:
    using Block = struct VtComConfigManager;

    /// Gives one edge and returns the status when the job has ended.
    uint32_t command(uint8_t Block::*input, const char* file)
    {
        // The block gets the bare pointer, so the text must stay alive until both groups of calls
        // below are over.
        manager.FileName = file;
        manager.*input = true;
        // The first call sees the edge and starts the job, the worker carries it out after that
        // cycle, and the second call collects the result. With a held worker the block would still
        // be busy here.
        call(manager, 2);
        EXPECT_FALSE(manager.CommandBusy);
        // Read before the input falls, because the call after that may already change what the
        // block shows.
        const uint32_t status = manager.StatusID;
        // The block needs a call with the input low, otherwise the next command would bring no new
        // edge and start nothing.
        manager.*input = false;
        call(manager);
        return status;
    }
    uint32_t export_to(const char* file) { return command(&Block::Export, file); }
    uint32_t import_from(const char* file) { return command(&Block::Import, file); }
    uint32_t import_text(const std::string& text)
    {
        plc.files().write("in.xml", text);
        return import_from("in.xml");
    }

    void fill_store()
    {
        // The name contains an ampersand, quotes and a line break, which an export has to escape.
        // The assignment replaces whatever the section held before.
        limits().properties = {
            {"Speed", {"LREAL", "12.5"}}, {"On", {"BOOL", "TRUE"}}, {"Name", {"STRING", "A&B \"x\"\n"}}};
        store.components["Axis2"].groups["Gear"].groups["Ratio"].properties["In"] = {"DINT", "-3"};
        // This component is not in the tree, so an export with a link leaves it out and one
        // without a link includes it. The count 4000000000 is beyond a signed 32-bit number.
        store.components["Elsewhere"].groups["Mine"].properties["Count"] = {"UDINT", "4000000000"};
    }
    // Creates the component and the section when they are missing, so a test can also call it
    // after the store was cleared.
    platform::ConfigGroup& limits() { return store.components["Axis1"].groups["Limits"]; }

    // Must come before axis2, which is attached below the component made here. Tests of the branch
    // scope rely on this parent and child.
    VtComIdentType axis1 = link_to(component("Axis1"));
    Component axis2 = component("Axis2", "Axis1");
    Block manager{.DeviceName = "USER", .FileName = "cfg.xml", .Enable = true};
};

TEST_F(ComConfiguration, ExportsTheComponentsOfItsScope)
{
    fill_store();
    // Lies in the branch but has nothing in the store, so the exported file must not contain an
    // element for it.
    component("Unconfigured", "Axis2");
    manager.VtLink = &axis1;
    manager.Scope = vtCOM_CONFIG_SCOPE_BRANCH;
    // Both edges come in the same call. The export wins, and the import is not made up for later,
    // even though its input stays high after the export input has fallen.
    manager.Export = manager.Import = true;
    call(manager);
    EXPECT_TRUE(manager.Active && manager.CommandBusy && !manager.CommandDone);
    call(manager);
    EXPECT_TRUE(manager.CommandDone && !manager.CommandBusy && !manager.Error);
    manager.Export = false;
    call(manager);
    EXPECT_TRUE(manager.CommandDone && !manager.CommandBusy); // the import has lost its edge
    // The done signal lasts as long as one of the two inputs is high, so it falls with the second
    // one.
    manager.Import = false;
    call(manager);
    EXPECT_FALSE(manager.CommandDone);
    // Compared byte for byte. Components of a branch stand side by side, not nested as in the
    // tree, and names are in sorted order. The line break must be written as &#10; since an XML
    // parser turns a literal one in an attribute into a space.
    EXPECT_EQ(plc.files().read("cfg.xml"), R"(<?xml version="1.0" encoding="UTF-8"?>
<Configuration>
  <Version ID="1"/>
  <Element ID="Axis1">
    <Group ID="Limits">
      <Property ID="Name" DataType="STRING" Value="A&#38;B &#34;x&#34;&#10;"/>
      <Property ID="On" DataType="BOOL" Value="TRUE"/>
      <Property ID="Speed" DataType="LREAL" Value="12.5"/>
    </Group>
  </Element>
  <Element ID="Axis2">
    <Group ID="Gear">
      <Group ID="Ratio">
        <Property ID="In" DataType="DINT" Value="-3"/>
      </Group>
    </Group>
  </Element>
</Configuration>
)");

    // The same link now covers Axis1 alone, hence one element instead of two.
    manager.Scope = vtCOM_CONFIG_SCOPE_COMPONENT;
    EXPECT_EQ(export_to("one.xml"), 0u);
    EXPECT_EQ(occurrences(plc.files().read("one.xml"), "<Element"), 1u);
    // Without a link the scope no longer limits anything: Axis1, Axis2 and Elsewhere are exported
    // although the scope is still that of one component.
    manager.VtLink = nullptr;
    EXPECT_EQ(export_to("all.xml"), 0u);
    EXPECT_EQ(occurrences(plc.files().read("all.xml"), "<Element"), 3u);
}

TEST_F(ComConfiguration, BringsBackWhatItHasExported)
{
    fill_store();
    const platform::Configuration before = store.components;
    const std::string long_name = std::string(120, 'n') + ".xml";
    ASSERT_EQ(export_to(long_name.c_str()), 0u);

    // Three kinds of change since the export: a different value, an additional property in an
    // exported section, and a section the file does not know. The import must undo the first two
    // and leave the third alone.
    limits().properties["Speed"].text = "99";
    limits().properties["Old"] = {"INT", "1"};
    store.components["Axis1"].groups["Other"].properties["Kept"] = {"INT", "2"};
    EXPECT_EQ(import_from(long_name.c_str()), 0u);
    // Erasing returns 1, which proves that the import kept the section, and also removes it so
    // that the comparison with the earlier state can succeed.
    EXPECT_EQ(store.components["Axis1"].groups.erase("Other"), 1u);
    EXPECT_EQ(outline(store.components), outline(before));
    export_to("again.xml");
    EXPECT_EQ(plc.files().read("again.xml"), plc.files().read(long_name));
    EXPECT_EQ(take_log(), "");
}

TEST_F(ComConfiguration, LeavesTheOldFileWhenAnExportFails)
{
    // Writing the file below also makes the directory, which the loop then uses as an export name
    // that cannot be a file.
    fill_store();
    plc.files().write("folder/cfg.xml", "old");
    for (const std::string& name : Texts{"../x.xml", "", "folder", "missing/x.xml", std::string(5000, 'n')})
        EXPECT_EQ(export_to(name.c_str()), 0xC0910101) << name;
    // Discards the messages of the loop, so that the exact comparison below sees the one from the
    // full device alone.
    take_log();

    plc.files().full(true);
    EXPECT_EQ(export_to("folder/cfg.xml"), 0xC0910101);
    EXPECT_EQ(take_log(), "C0910101 by vorta.Com.Config.Export: 7204, folder/cfg.xml, USER\n");
    plc.files().full(false);
    // Neither text can stand in an XML file: 0x01 is a character that XML 1.0 forbids, and 0xC3
    // starts a UTF-8 sequence that never continues.
    for (const char* not_for_xml : {"\x01", "\xC3"}) {
        limits().properties["Name"].text = not_for_xml;
        EXPECT_EQ(export_to("folder/cfg.xml"), 0xC0910101);
    }
    // The old content is intact and neither directory holds a leftover file, so a failed export
    // must also clear away anything it wrote on the way.
    EXPECT_EQ(plc.files().read("folder/cfg.xml"), "old");
    EXPECT_EQ(plc.files().names(), Texts{"folder"});
    EXPECT_EQ(plc.files().names("folder"), Texts{"cfg.xml"});

    // The error outlasts the falling input and stays until it is reset. The code is the low 16
    // bits of the status: 0xC0910101 ends in 0x0101, which is 257. Being a reference, this also
    // shows the values after the reset.
    const VtComStatusIDType& shown = manager.Info.Diag.StatusID;
    EXPECT_EQ(std::tuple(shown.ID, shown.Severity, shown.Facility, shown.Code),
              std::tuple(vtCOM_ERR_FILE_SYSTEM, vtCOM_SEV_ERROR, vtCOM_FAC_VORTA_CORE, 257));
    manager.ErrorReset = true;
    call(manager);
    EXPECT_FALSE(manager.Error || manager.StatusID || shown.ID || shown.Code);
}

TEST_F(ComConfiguration, StartsNoJobWithoutWhatItNeeds)
{
    plc.files().write("in.xml", document(element("Axis1", group("S", a_is_1))));
    // Both name and device are missing in the first import, and the status for the name comes
    // back, so the name is checked first.
    manager.DeviceName = nullptr;
    EXPECT_EQ(import_from(nullptr), 0xC0910103);
    EXPECT_EQ(import_from("in.xml"), 0xC0910102);
    manager.DeviceName = "USER";

    // Has the address of a real component but zero as its second member. The status differs from
    // that of a deleted component further down.
    VtComIdentType link{axis1.address, 0};
    manager.VtLink = &link;
    EXPECT_EQ(import_from("in.xml"), 0xC0910005);
    link = link_to_deleted_component();
    EXPECT_EQ(import_from("in.xml"), 0xC0910001);
    link = axis1;
    // Affects a single job; the successful import at the end depends on the worker accepting jobs
    // again.
    framework.worker().refuses_next_job = true;
    EXPECT_EQ(import_from("in.xml"), 0xC09003E8);

    for (const char* service : {"vorta.Com.Config", "vorta.Com.XML"}) {
        framework.remove(service);
        EXPECT_EQ(import_from("in.xml"), 0xC0910001) << service;
        EXPECT_EQ(export_to("out.xml"), 0xC0910001) << service;
        framework.restore(service);
    }
    // None of the refused imports touched the store. The import that follows shows that the block
    // works again without an error reset once everything is in place.
    EXPECT_EQ(outline(store.components), "");
    EXPECT_EQ(import_from("in.xml"), 0u);
    EXPECT_EQ(outline(store.components), "Axis1{S{a=INT:1;}}");
}

TEST_F(ComConfiguration, LetsAJobEndWhenTheBlockIsDisabled)
{
    // Taken before the first call, so that the last line can tell whether the block gave back all
    // memory it had requested.
    const size_t blocks = platform::live_memory_blocks().size();
    // Keeps the job waiting, so that the block can be disabled and enabled again before anything
    // is written.
    hold_worker();
    std::string name = std::string(80, 'n');
    manager.FileName = name.c_str();
    manager.Export = true;
    call(manager);
    // Same length as before, so the characters change in place and the block's pointer stays
    // valid. The file must still appear under the old name.
    name.assign(80, 'x'); // the job has its own copy
    manager.Enable = manager.Export = false;
    call(manager);
    EXPECT_TRUE(!manager.Active && manager.CommandBusy);
    // Enabled again, the block no longer counts the waiting job as its own: it is not busy, and
    // the job's end later brings no done signal, although the file is written.
    manager.Enable = true;
    call(manager);
    EXPECT_TRUE(manager.Active && !manager.CommandBusy);

    release_worker();
    call(manager);
    EXPECT_FALSE(manager.CommandDone);
    EXPECT_EQ(plc.files().names(), Texts{std::string(80, 'n')});
    manager.Enable = false;
    call(manager);
    EXPECT_EQ(platform::live_memory_blocks().size(), blocks);
}

TEST_F(ComConfiguration, BelievesNoObjectThatIsNotItsOwn)
{
    call(manager);
    // The call before has given the block its internal object, so both copies carry a pointer to
    // an object that belongs to the original.
    Block copy = manager;
    Block corrupt = manager;
    corrupt.Internal.state = VtComJobRecord::State{9};
    for (Block* block : {&copy, &corrupt}) {
        call(*block);
        // The copies drop the pointer without freeing the object. If they freed it, the export by
        // the original below would work on released memory.
        EXPECT_TRUE(!block->Active && !block->Internal.object);
    }
    EXPECT_EQ(export_to("cfg.xml"), 0u);
}

TEST_F(ComConfiguration, FreesWhatARecordThatWasOverwrittenHasLeft)
{
    const size_t blocks = platform::live_memory_blocks().size();
    hold_worker();
    for (const char* file : {"first.xml", "second.xml"}) {
        // Overwrites the whole record, including the pointer to the internal object. In the second
        // pass this happens while the first job is still waiting, so the block no longer knows of
        // that job.
        manager = {.DeviceName = "USER", .FileName = file, .Enable = true, .Export = true};
        call(manager);
    }
    release_worker();
    call(manager, 2);
    EXPECT_TRUE(manager.CommandDone);
    // The first job was carried out too, although no block was left to collect its result.
    EXPECT_EQ(plc.files().names(), (Texts{"first.xml", "second.xml"}));
    manager.Enable = false;
    call(manager);
    EXPECT_EQ(platform::live_memory_blocks().size(), blocks);
}

TEST_F(ComConfiguration, ImportsWhatTheFileSays)
{
    // Section T follows the content under test. If it turns up in the store, the import went on
    // after that content; if it is missing, the import stopped there.
    const auto in_section = [](const std::string& content) {
        return document(element("P", group("S", content) + group("T", a_is_1)));
    };
    const auto older_group = [](const std::string& section, const std::string& id,
                                const std::string& content) {
        return older_document(element("P", group(section, group(id, content))));
    };
    const auto right = [](const std::string& number) { return property("right" + number, "BOOL", "y"); };
    // 300 digits with the value 7: leading zeros must not overflow the number, and the name keeps
    // its full length.
    const std::string long_index = "Alarm[" + std::string(299, '0') + "7]";
    // Numbers are cut at the first character that does not fit and not checked against their type,
    // so -300x as SINT gives -300. Of the numbered rights, 1 to 100 count: right100 becomes [99],
    // while 0 and 101 are ignored, as is 4294967297, which would wrap to 1 in 32 bits.
    const struct
    {
        const char* name;
        std::string file;
        // What the import leaves behind, in the form of outline. Nodes without an ID vanish with
        // all they contain, and a section that comes twice keeps the content of the second one.
        std::string store;
        // Empty where the import skips something silently. Unknown nodes are logged and skipped
        // with their children, but do not make the import fail.
        std::string log = "";
        // A property without a type or with an unknown one ends the import of the file with an
        // error. What was read before it stays in the store, so b and section T are missing but a
        // is there.
        uint32_t status = 0;
    } cases[] = {
        {"types",
         in_section(property("a", "BOOL", "yes") + property("b", "BOOL", "") +
                    property("c", "SINT", "-300x") + property("d", "UINT", " 12") +
                    property("e", "REAL", "1e3") + property("f", "WSTRING", "\xC3\xA4")),
         "P{S{a=BOOL:TRUE;b=BOOL:FALSE;c=SINT:-300;d=UINT:12;e=REAL:1e3;f=WSTRING:\xC3\xA4;}T{a=INT:1;}}"},
        {"a section twice",
         document(element("P", group("S", a_is_1) + group("S", property("b", "INT", "2")))),
         "P{S{b=INT:2;}}"},
        {"section without ID",
         document(element("P", "<Group>" + group("G", a_is_1) + a_is_1 + "</Group>" + group("T", a_is_1))),
         "P{T{a=INT:1;}}"},
        {"group without ID",
         in_section(group("G", "<Group>" + property("x", "INT", "9") + "</Group>" + a_is_1)),
         "P{S{G{a=INT:1;}}T{a=INT:1;}}"},
        {"element without ID",
         document("<Element>" + group("S", a_is_1) + element("Q", group("S", a_is_1)) + "</Element>" +
                  element("P", group("T", a_is_1))),
         "P{T{a=INT:1;}}"},
        {"property outside a section", document(element("P", a_is_1 + group("T", a_is_1))), "P{T{a=INT:1;}}"},
        {"unknown node between properties",
         in_section(group("G", a_is_1 + "<Note><Group ID='N'/></Note>" + property("b", "INT", "2"))),
         "P{S{G{a=INT:1;b=INT:2;}}T{a=INT:1;}}", "C0900638 by : -, Note\n"},
        {"group inside a property",
         in_section("<Property ID='a' DataType='INT' Value='1'><Group ID='N'/></Property>"),
         "P{S{a=INT:1;}T{a=INT:1;}}", "C0900638 by : -, Group\n"},
        {"property without type", in_section(a_is_1 + "<Property ID='b' Value='2'/>"), "P{S{a=INT:1;}}",
         "C0900636 by : -\n", 0xC0910106},
        {"unknown type", in_section(property("a", "Bool", "1")), "P{S{}}", "C0900637 by : -, Bool\n",
         0xC0910106},
        {"older layout", older_document(older_press),
         "Press{Alarms{DefaultAlarm{Alarm[3]{ID=UDINT:3;Text=STRING:hot;}}UserAlarm{Alarm[12]{ID=UDINT:12;"
         "Level=USINT:2;}}}"
         "Groups{DefGroup#OperatorsN{rights{[0]=BOOL:TRUE;[11]=BOOL:FALSE;}}}}"},
        {"older names in today's layout", document(older_press),
         "Press{DefaultAlarm{Alarm[3]{Text=STRING:hot;}}Groups{Group#OperatorsNight{ftp=BOOL:TRUE;right1="
         "BOOL:TRUE;"
         "right12=BOOL:FALSE;}}UserAlarm{Alarm[12]{Level=USINT:2;}}}"},
        {"version 0",
         older_document("<Version ID='0'/>" + element("P", group("UserAlarm", "") + group("S", a_is_1))),
         "P{Alarms{UserAlarm{}}S{a=INT:1;}}"},
        {"alarm without bracket", older_group("UserAlarm", "Alarm[3", ""), "P{Alarms{UserAlarm{Alarm[3{}}}}"},
        {"alarm without index", older_group("UserAlarm", "Alarm[]", ""), "P{Alarms{UserAlarm{Alarm[]{}}}}"},
        {"long index", older_group("UserAlarm", long_index, ""),
         "P{Alarms{UserAlarm{" + long_index + "{ID=UDINT:7;}}}}"},
        {"rights",
         older_group("Groups", "G",
                     right("") + right("0") + right("X") + right("100") + right("101") + right("4294967297") +
                         property("vortafp", "BOOL", "1") + a_is_1),
         "P{Groups{G{a=INT:1;rights{[39]=BOOL:TRUE;[99]=BOOL:TRUE;}}}}"},
        {"cut inside a character", older_group("Groups", "Group#123456789\xC3\xA4", ""),
         "P{Groups{DefGroup#123456789{}}}"},
    };
    for (const auto& tried : cases) {
        store.components.clear();
        EXPECT_EQ(import_text(tried.file), tried.status) << tried.name;
        EXPECT_EQ(outline(store.components), tried.store) << tried.name;
        EXPECT_EQ(take_log(), tried.log) << tried.name;
    }
}

TEST_F(ComConfiguration, ImportsOnlyForTheComponentsOfItsScope)
{
    const std::string section = group("S", a_is_1);
    // Axis1 also appears inside an element outside the scope. Its section must not be imported,
    // because skipping an element skips what is nested in it.
    const std::string file = document(element("Elsewhere", section + element("Axis1", group("Hidden", ""))) +
                                      element("Axis1", section) + element("Axis3", section));
    // Two levels below Axis1, so the branch scope has to reach further than direct children.
    component("Axis3", "Axis2");
    manager.VtLink = &axis1;
    EXPECT_EQ(import_text(file), 0u);
    EXPECT_EQ(outline(store.components), "Axis1{S{a=INT:1;}}");
    // Each skipped element is logged, yet the status is 0: a file may contain more than the scope
    // takes.
    EXPECT_EQ(take_log(), "C090060A by Axis1: -, Elsewhere\nC090060A by Axis1: -, Axis3\n");
    manager.Scope = vtCOM_CONFIG_SCOPE_BRANCH;
    EXPECT_EQ(import_text(file), 0u);
    EXPECT_EQ(outline(store.components), "Axis1{S{a=INT:1;}}Axis3{S{a=INT:1;}}");
}

TEST_F(ComConfiguration, ImportsEveryFileThatFitsAPattern)
{
    plc.files().write("cfgA.xml", document(element("Axis1", group("A", a_is_1))));
    // The unknown type makes this file fail halfway, leaving an empty section B. The files after
    // it are still imported, and its status is the one reported for the whole pattern.
    plc.files().write("cfgB.xml", document(element("Axis1", group("B", property("a", "Bool", "1")))));
    plc.files().write("cfgC.xml", document(element("Axis1", group("C", a_is_1))));
    plc.files().write("cfgD.xml", document(element("Axis9", group("D", a_is_1))));
    // Differs from the pattern in upper and lower case. If it matched, its content would add a
    // parser error to the log.
    plc.files().write("CFG1.XML", "not even XML");
    manager.VtLink = &axis1;
    EXPECT_EQ(import_from("cfg*.xml"), 0xC0910106);
    EXPECT_EQ(outline(store.components), "Axis1{A{a=INT:1;}B{}C{a=INT:1;}}");
    EXPECT_EQ(take_log(), "C0900637 by Axis1: -, Bool\nC090060A by Axis1: -, Axis9\n");
    // With a star in the name, the question mark stands for one character. The file found holds
    // just a component outside the scope, which is no error.
    EXPECT_EQ(import_from("?fgD*"), 0u);
    EXPECT_EQ(import_from("cfg?.xml"), 0xC0910101); // without a star it is a name
    take_log();

    plc.fail("DirReadEx", 7204, 2);
    EXPECT_EQ(import_from("cfg*"), 0xC0910101);
    manager.DeviceName = "nowhere";
    EXPECT_EQ(import_from("cfg*"), 0xC0910101);
    EXPECT_EQ(take_log(),
              "C09005E6 by vorta.Com.Config: 7204, USER\nC09005E6 by vorta.Com.Config: 7201, nowhere\n");
    // The directory on the unknown device was never opened and needs no closing, hence one less.
    // The one whose reading failed must have been closed.
    EXPECT_EQ(plc.calls_of("DirClose"), plc.calls_of("DirOpen") - 1);
}

TEST_F(ComConfiguration, ChangesNothingForAFileThatCannotBeRead)
{
    const std::string good = document(element("P", group("S", a_is_1)));
    // The root and the element count as levels too, so 63 groups make 65 levels, one too many, and
    // the 62 groups at the end of the test make 64, which is still accepted.
    const auto levels = [](size_t groups) {
        return document(element("P", repeated("<Group ID='G'>", groups) + repeated("</Group>", groups)));
    };
    const std::pair<const char*, std::string> cases[] = {
        {"empty", ""},
        {"cut off", good.substr(0, good.size() - 1)},
        {"doubled attribute", document(element("P", "<Group ID='S' ID='T'/>"))},
        {"NUL", document(element("P", group("S&#0;", "")))},
        {"DOCTYPE", "<!DOCTYPE Configuration [<!ENTITY e 'x'>]>" + good},
        {"65 levels", levels(63)},
        {"100,000 levels", levels(100'000)},
        {"too large", good + std::string(8 * 1024 * 1024, ' ')},
    };
    for (const auto& [name, file] : cases) {
        EXPECT_EQ(import_text(file), 0xC0910101) << name;
        // One message for each attempt, however deep in the file the parser gave up.
        EXPECT_EQ(occurrences(take_log(), "C0910101 by vorta.Com.Config.Import"), 1u) << name;
    }
    for (const std::string& name : Texts{"", "missing.xml", "../in.xml", std::string(5000, 'n')})
        EXPECT_EQ(import_from(name.c_str()), 0xC0910101) << name;
    EXPECT_EQ(outline(store.components), "");
    EXPECT_EQ(import_text(levels(62)), 0u);
}

TEST_F(ComConfiguration, TakesNoLongerForManyPropertiesBelowLongNames)
{
    // Comparing 500,000 characters for each of 10,000 properties would be five billion comparisons
    // for each of the two names. There is no time limit here; a slow import shows in the duration
    // of the test.
    const std::string name(500'000, 'n'); // compared once for each property, they would take minutes
    EXPECT_EQ(import_text(document(element(name, group(name, repeated(a_is_1, 10'000))))), 0u);
    // The properties share one ID and collapse into one. A section that the import had not made
    // would be created by this access and have size 0.
    EXPECT_EQ(store.components[name].groups[name].properties.size(), 1u);
}

/// Changes the tree and keeps it well-formed, so that the damage gets past the parser.
void mutate(platform::XmlNode& node, std::mt19937& random)
{
    static const Texts names = {"Element", "Group", "Property", "Version", "Other"};
    static const Texts values = {"",
                                 "Groups",
                                 "UserAlarm",
                                 "Alarm[",
                                 "Group#\xC3\xA4\xC3\xA4\xC3\xA4\xC3\xA4-\xC3\xA4",
                                 "right99999999999",
                                 "-1",
                                 "UDINT",
                                 "Elsewhere"};
    // Five of the forty outcomes change something, so about one node in eight is altered and most
    // of the document stays meaningful.
    switch (random() % 40) {
    case 0: node.name = names[random() % names.size()]; break;
    case 1: node.attributes.reverse(); break;
    case 2: node.attributes.remove_if([&](const auto&) { return random() % 2; }); break;
    case 3:
        for (auto& attribute : node.attributes)
            attribute.text = random() % 2 ? values[random() % values.size()] : attribute.text;
        break;
    // Puts a full copy of the node below itself and returns, since going on would also mutate the
    // copy, which could then double again.
    case 4: node.children.push_front(platform::XmlNode(node)); return;
    }
    for (platform::XmlNode& child : node.children)
        mutate(child, random);
}

TEST_F(ComConfiguration, SurvivesMutatedFiles)
{
    VtComIdentType press = link_to(component("Press"));
    manager.VtLink = &press;
    const std::string original = older_document(older_press + element("Elsewhere", group("Mine", a_is_1)));
    // The fixed seed gives the same files in each run, so a failure can be repeated.
    std::mt19937 random(1);
    std::map<uint32_t, int> outcomes;
    for (int round = 0; round < 400; ++round) {
        store.components.clear();
        fill_store();
        // No file names this section, so it has to survive each import.
        store.components["Press"].groups["Unnamed"].properties["Kept"] = {"INT", "5"};
        const platform::Configuration before = store.components;

        platform::XmlNode tree = *platform::parse_xml(original);
        mutate(tree, random);
        // Every fourth round damages the raw text and mostly tests the parser; the others write a
        // well-formed tree, which gets as far as the import itself.
        const std::string file = round % 4 ? platform::xml_file(tree) : damaged(original, random);
        SCOPED_TRACE(file);
        const uint32_t status = import_text(file);
        ++outcomes[status];
        const platform::Configuration after = store.components;
        if (status == 0xC0910101) {
            // A file that cannot be read must be rejected before the first change to the store.
            ASSERT_TRUE(after == before);
            continue;
        }
        // Whatever a mutated file has put into the store must itself be exportable and come back
        // unchanged.
        ASSERT_EQ(export_to("out.xml"), 0u);
        ASSERT_EQ(import_from("out.xml"), 0u);
        ASSERT_TRUE(store.components == after);

        // Removes the sections of Press that the import may have made. The rest must equal the
        // state before, which shows that neither the other components nor the unnamed section were
        // touched.
        std::erase_if(store.components["Press"].groups,
                      [](const auto& section) { return section.first != "Unnamed"; });
        ASSERT_EQ(outline(store.components), outline(before));
        take_log();
    }
    // No status other than these three may occur, and each has to come up more than 20 times, or
    // the mutations would no longer exercise all three outcomes.
    EXPECT_EQ(outcomes.size(), 3u);
    for (const uint32_t status : {0u, 0xC0910101, 0xC0910106})
        EXPECT_GT(outcomes[status], 20) << status;
}

} // namespace
