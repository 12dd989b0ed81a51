// The component library in a whole controller, beside the data server, with a program that calls its blocks in every
// cycle.

#include "com_library/com_library_test.h"
#include "runtime/memory_blocks.h"
#include "view_client.h"
#include "view_object.h"

#include <random>

using namespace bench;
using namespace test_support;

namespace
{

// Puts the component library to work beside the data server in a running controller, whose two
// programs call the blocks in turn. Program 1 calls finder, wiring and manager in that order,
// because each hands its link to the next through a pointer; viewer in program 2 takes the same
// output of wiring as manager does. The tests disturb the library by a restart, a held worker,
// refused jobs or random inputs. Most of them then go through expect_every_block_to_work() to
// prove that it is still usable.
class ComponentLibrary : public ComLibraryTest
{
protected:
    ComponentLibrary() : ComLibraryTest({"VtServer", "VtCom"})
    {
        component("Press1");
        speed() = "12.5";
        viewer.VtLink = &wiring.VtLinkOut;
        viewer.UISetup = {20, 0};
        viewer.UIConnect = &hmi;
        plc.program(1, [this] {
            plc.call(finder);
            plc.call(wiring);
            plc.call(manager);
        });
        plc.program(2, [this] {
            plc.call(dump);
            plc.call(viewer);
        });
    }
    // The programs hold this and call blocks that are members of the fixture. The controller
    // therefore has to stop before the members are destroyed, which happens right after this body
    // and before the base class gets its turn.
    ~ComponentLibrary() override { plc.stop(); }

    // Returns the stored text itself, so a test can both compare it and overwrite it behind the
    // library's back.
    std::string& speed()
    {
        platform::ConfigProperty& property = store.components["Press1"].groups["Limits"].properties["Speed"];
        property.type = "LREAL";
        return property.text;
    }

    /// Gives an edge and waits for the end of the command.
    template <class Block>
    int32_t command(Block& block, uint8_t& input)
    {
        block.Enable = true;
        // The block has to see the input low for a while first. An input still high from an
        // earlier step would otherwise give no edge, and the command would not start.
        input = false;
        plc.run(10ms);
        input = true;
        plc.run(10ms);
        EXPECT_TRUE(block.CommandDone);
        input = false;
        return block.StatusID;
    }

    // Exports 12.5, spoils the stored value with 99 and expects the import to bring 12.5 back, so
    // both the writing and the reading of press.xml are proved. The speed must be 12.5 on entry.
    void expect_every_block_to_work()
    {
        viewer.Enable = true;
        EXPECT_EQ(command(manager, manager.Export), 0);
        EXPECT_EQ(parent_of("Press1"), "vorta.Com.Main");
        speed() = "99";
        EXPECT_EQ(command(manager, manager.Import), 0);
        EXPECT_EQ(speed(), "12.5");
        EXPECT_EQ(command(dump, dump.Dump), 0);

        ASSERT_TRUE(viewer.Active);
        EXPECT_EQ(parent_of("gViewer"), "Press1");
        // Without the filter the entries of the successful commands could stand in the list too,
        // and row 0 would not have to be the failed import.
        set_text(hmi.SearchFilter, "Severity=ERROR");
        // The element is never closed, so the import must fail; the same status has to appear at
        // the block and in the viewer's list.
        plc.files().write("press.xml", "<Configuration>");
        EXPECT_EQ(command(manager, manager.Import), vtCOM_ERR_FILE_SYSTEM);
        EXPECT_EQ(hmi.List.StatusID[0], vtCOM_ERR_FILE_SYSTEM);
        EXPECT_STREQ(hmi.List.Component[0], "vorta.Com.Config.Import");
    }

    struct VtComGetLink finder = {.ComponentName = "Press1", .Execute = true};
    struct VtComLinkToParent wiring = {.Parent = {com_parent::main_registry, 0}, .VtLink = &finder.VtLink};
    struct VtComConfigManager manager = {
        .VtLink = &wiring.VtLinkOut, .DeviceName = "USER", .FileName = "press.xml"};
    struct VtComDump dump = {.DeviceName = "USER", .FileName = "dump.xml"};
    // Lives in the controller under the name gViewer, by which parent_of() finds its component.
    struct VtComLoggerUI& viewer = plc.variable<struct VtComLoggerUI>("gViewer");
    VtComLoggerUIConnectType hmi{};
};

TEST_F(ComponentLibrary, AnnouncesItself)
{
    using platform::PackageService;
    EXPECT_EQ(framework.packages().packages,
              (std::vector<PackageService::Package>{{"vorta", "5.24.3.10", 0x40900407, "$vorta"}}));
    EXPECT_EQ(framework.packages().libraries,
              (std::vector<PackageService::Library>{{"vorta", "VtCom", "5.24.3"}}));
    EXPECT_NE(framework.dump("VtCom"), "");
    EXPECT_EQ(store.patterns, (std::vector<platform::ConfigurationStore::Pattern>{
                                  {"vtcomunit/Display/Datapoints/*/DisplayUnits/*", "Local"},
                                  {"vtcomunit/Display/Datapoints/*/DisplayUnits/Unitgroup", "UnitGroup"},
                                  {"vtcomunit/Display/Units/*/DisplayUnits/*", "Local"},
                                  {"vtcomunit/Display/Units/*/DisplayUnits/Unitgroup", "UnitGroup"}}));

    // The patterns of the first start must go, or the check for an empty list after the restart
    // would fail. Without vorta.Com.Config the library still starts and can be dumped, but
    // registers no patterns.
    store.patterns.clear();
    framework.remove("vorta.Com.Config");
    plc.restart_modules();
    EXPECT_NE(framework.dump("VtCom"), "");
    EXPECT_TRUE(store.patterns.empty());
}

TEST_F(ComponentLibrary, WorksBesideTheDataServer)
{
    ViewObject press(plc, "Press1");
    press.getter("Count", [](auto&) {});
    ViewClient client(plc);
    expect_every_block_to_work();
    EXPECT_EQ(client.ask(subscribe("Press1")).substr(0, success(2).size()), success(2));
    EXPECT_EQ(occurrences(plc.files().read("dump.xml"), R"(<BaseInfo Name="VtServer")"), 1u);

    // Taken after all other commands, so that a difference can only come from the failed
    // subscription below.
    const uint16_t entries = viewer.Info.CurrentBufferEntries;
    client.ask(subscribe("Nobody"));
    plc.run(10ms);
    EXPECT_TRUE(plc.event_log("$hxlogconn").has(0xC0910A04));
    EXPECT_EQ(viewer.Info.CurrentBufferEntries, entries); // the data server keeps a log of its own
}

TEST_F(ComponentLibrary, EndsInTheMiddleOfItsWorkAndStartsAgain)
{
    viewer.Enable = manager.Enable = dump.Enable = true;
    // The blocks are enabled before the worker is held, so the commands that follow meet blocks
    // already at work.
    plc.run(10ms);
    hold_worker();
    manager.Export = dump.Dump = true;
    set_text(hmi.SearchFilter, "Press1");
    plc.run(10ms);
    ASSERT_TRUE(manager.CommandBusy && dump.CommandBusy && hmi.Status == vtCOM_LOGGERUI_REFRESH);

    plc.before("RtkSleepTaskUsec", 20, [this] { release_worker(); }); // while the module waits for it
    // The jobs may still finish during the stop, as both files show, but nothing may write into
    // the block's memory any more: its bytes are compared before and after.
    const std::string records(reinterpret_cast<char*>(&viewer), sizeof viewer);
    plc.stop();
    EXPECT_EQ(plc.files().names(), (Texts{"dump.xml", "press.xml"}));
    EXPECT_EQ(parent_of("gViewer"), "no component");
    EXPECT_EQ(std::string(reinterpret_cast<char*>(&viewer), sizeof viewer), records);

    plc.start();
    expect_every_block_to_work();
}

TEST_F(ComponentLibrary, IsNeverCalledAfterItHasGone)
{
    viewer.Enable = manager.Enable = true;
    plc.run(10ms);
    hold_worker();
    manager.Export = true;
    plc.run(10ms);
    // With the worker held throughout the stop, the job and whatever depends on it cannot be
    // cleared away, so these complaints are expected.
    for (const char* left : {"a job still waits", "a subscriber", "faceplate connection", "a reference"})
        plc.expect_complaint(left);
    plc.stop(); // gives up after five seconds
    release_worker();
    // Neither the released worker nor this event may wake the library again; an exported file
    // would betray that the waiting job ran after all.
    send_event(1);
    plc.run(10ms);
    EXPECT_TRUE(plc.files().names().empty());
}

TEST_F(ComponentLibrary, DoesNotGoOnWithAJobAfterItHasGone)
{
    manager = {.DeviceName = "USER", .FileName = "*.xml", .Enable = true, .Import = true};
    // Holds the worker from inside its own job, once the import is about to open the directory.
    // After the release the job must end there, without reading a single entry.
    plc.before("DirOpen", 1, [this] { hold_worker(); });
    plc.run(10ms);
    plc.expect_complaint("a job still runs");
    plc.stop();
    release_worker();
    EXPECT_EQ(plc.calls_of("DirReadEx"), 0);

    // Clears Enable and Import as well, so that the restarted controller does not find the old
    // command still set.
    manager = {.DeviceName = "USER", .FileName = "press.xml"};
    plc.start();
    expect_every_block_to_work();
}

TEST_F(ComponentLibrary, LeavesNothingBehindHoweverItsBlocksAreUsed)
{
    // Blocks of memory taken by the first calls belong to the baseline; counted later, they would
    // look like a leak.
    plc.run(10ms);
    const size_t blocks = platform::live_memory_blocks().size();
    uint8_t* const inputs[] = {&manager.Enable,    &manager.Export, &manager.Import, &manager.ErrorReset,
                               &dump.Enable,       &dump.Dump,      &viewer.Enable,  &viewer.Clear,
                               &hmi.List.PageDown, &hmi.List.StepUp};
    const char* const searches[] = {"", "Press1", "5", "ErrorNumber=1-9,Severity=SUCCESS,Facility=HXCORE"};
    // The fixed seed repeats the same sequence in each run, so a failure can be reproduced.
    std::mt19937 random(1);
    for (int round = 0; round < 3000; ++round) {
        *inputs[random() % std::size(inputs)] ^= 1;
        // Six of the sixteen values disturb the worker, the factory or the search; the other ten
        // send an event.
        switch (random() % 16) {
        case 0: hold_worker(); break;
        case 1: release_worker(); break;
        case 2: framework.worker().refuses_next_job = true; break;
        case 3: framework.worker().aborts_next_job = true; break;
        case 4: framework.factory().refuse_next().deletion_is_pending = true; break;
        case 5: set_text(hmi.SearchFilter, searches[random() % std::size(searches)]); break;
        default: send_event(1 + random() % 20, "Press1"); break;
        }
        plc.cycles(1);
    }
    for (uint8_t* input : inputs)
        *input = false;
    release_worker();
    plc.run(20ms);
    EXPECT_EQ(platform::live_memory_blocks().size(), blocks);
    EXPECT_EQ(parent_of("gViewer"), "no component");

    // A refusal or abort set in the last rounds may not have met a job yet and would spoil the
    // first command below.
    framework.worker().refuses_next_job = framework.worker().aborts_next_job = false;
    expect_every_block_to_work();
}

} // namespace
