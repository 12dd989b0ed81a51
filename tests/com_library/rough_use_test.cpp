// All blocks at work while memory runs out, and while the program switches them between any two steps of the worker.

#include "com_library_test.h"
#include "runtime/memory_blocks.h"
#include "runtime/scheduler.h"

#include <random>

using namespace test_support;

namespace
{

// Three blocks, manager, dump and viewer, run in one cyclic program, and the tests drive them by
// setting inputs and running cycles. One test counts the calls of tlsf_malloc in a good pass and
// then repeats the pass with one of them failing, the next one each time. The other flips inputs
// while a task of the communication service stands at a chosen call. Both switch the blocks off
// before they count the memory blocks that are left, and both end with a good pass.
class ComRoughUse : public ComLibraryTest
{
protected:
    ComRoughUse()
    {
        store.components["Axis1"].groups["Limits"].properties["Speed"] = {"LREAL", "12.5"};
        viewer = {
            .VtLink = &axis, .EntryFilter = "ErrorNumber=1,Axis1", .UISetup = {20, 0}, .UIConnect = &hmi};
        plc.program(1, [this] {
            plc.call(manager);
            plc.call(dump);
            plc.call(viewer);
        });
    }
    // The program calls members of this class through this, and they end before the base class
    // does, so the controller has to stop first.
    ~ComRoughUse() override { plc.stop(); }

    /// Gives every block its commands. Returns "done", or the first status that a block has shown.
    std::string use_every_block()
    {
        int32_t status = 0;
        // Looks at the statuses after every cycle, so one that shows for a single cycle is caught.
        // The first value other than 0 stays, whichever block it came from.
        const auto go_on = [&] {
            for (int cycle = 0; cycle < 4; ++cycle) {
                plc.cycles(1);
                for (const int32_t shown : {manager.StatusID, dump.StatusID, viewer.StatusID})
                    status = status ? status : shown;
            }
        };
        manager.Enable = dump.Enable = viewer.Enable = manager.Export = dump.Dump = true;
        go_on();
        // Import waits for the four cycles above because it reads the file that the export writes
        // under the same name.
        manager.Import = true;
        set_text(hmi.SearchFilter, "ErrorNumber=1,Axis1,a name that is too long for the room inside a text");
        send_event(1, "Axis1");
        go_on();
        // Read before the blocks are switched off, while the commands still stand. A status takes
        // precedence over it in the answer.
        const bool done = manager.CommandDone && dump.CommandDone && hmi.List.ErrorNumber[0] == 1;
        disable_every_block();
        return status ? std::to_string(status) : done ? "done" : "neither done nor failed";
    }
    void disable_every_block()
    {
        // Clear and StepDown are not touched here, so a test that flips Clear has to reset it
        // itself.
        manager.Enable = dump.Enable = viewer.Enable = manager.Export = manager.Import = dump.Dump = false;
        plc.cycles(4);
    }
    void expect_nothing_to_be_left()
    {
        EXPECT_EQ(platform::live_memory_blocks().size(), blocks_at_start);
        EXPECT_EQ(parent_of(viewer_name), "no component");
        EXPECT_FALSE(framework.faceplates().has_connection(viewer_name));
    }

    // 64 characters in all. It stands before manager, which keeps a pointer into this text.
    const std::string file = std::string(60, 'n') + ".xml";
    const std::string viewer_name = "ViewerWithALongName";
    VtComIdentType axis = link_to(component("Axis1"));
    struct VtComConfigManager manager = {.VtLink = &axis, .DeviceName = "USER", .FileName = file.c_str()};
    struct VtComDump dump = {.DeviceName = "USER", .FileName = "dump.xml"};
    struct VtComLoggerUI& viewer = plc.variable<struct VtComLoggerUI>(viewer_name);
    VtComLoggerUIConnectType hmi{};
    // As the last member it is counted when the viewer variable exists but no cycle has run yet.
    const size_t blocks_at_start = platform::live_memory_blocks().size();
};

TEST_F(ComRoughUse, ReportsEachAllocationThatFailsAndLeavesNothingBehind)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the address checks have a heap of their own, which never fails";
#endif
    const int before = plc.calls_of("tlsf_malloc");
    ASSERT_EQ(use_every_block(), "done");
    const int allocations = plc.calls_of("tlsf_malloc") - before;
    // Without this a pass that hardly allocates would leave the loop below with nothing to test.
    ASSERT_GT(allocations, 10);
    // With 12 allocations there would be 12 passes, failing at the first, the second and so on.
    // Each pass ends with all blocks off, so the next one starts from the same state.
    for (int failing = 1; failing <= allocations; ++failing) {
        SCOPED_TRACE(failing);
        plc.fail("tlsf_malloc", platform::status::out_of_memory, failing);
        EXPECT_EQ(use_every_block(), std::to_string(vtCOM_ERR_ACTIVATION));
        expect_nothing_to_be_left();
    }
    EXPECT_EQ(use_every_block(), "done");
}

TEST_F(ComRoughUse, MayBeSwitchedWhereverTheWorkerOrADeliveryStands)
{
    // viewer.Enable stands here twice and is picked in two of nine draws.
    uint8_t* const inputs[] = {&manager.Enable, &manager.Export, &manager.Import,
                               &dump.Enable,    &dump.Dump,      &viewer.Enable,
                               &viewer.Enable,  &viewer.Clear,   &hmi.List.StepDown};
    const char* const steps[] = {"RtkEnterCriticalSection",
                                 "RtkLeaveCriticalSection",
                                 "VtComHandle",
                                 "evdescGetFromEventId",
                                 "DirReadEx",
                                 "tlsf_malloc",
                                 "tlsf_free"};
    std::mt19937 random(1);
    const auto switch_one = [&] { *inputs[random() % std::size(inputs)] ^= 1; };
    bool switching = true;
    int interruptions = 0;
    // Runs in the middle of the worker's step: it flips an input and lets one to three cycles pass
    // before the step goes on.
    const auto interrupt = [&] {
        if (!switching || !std::string_view(platform::current_task_name()).starts_with("Com "))
            return;
        ++interruptions;
        switch_one();
        plc.cycles(1 + random() % 3);
    };
    for (int round = 0; round < 2000; ++round) {
        plc.before(steps[random() % std::size(steps)], 1 + random() % 8, interrupt);
        switch_one();
        manager.FileName = random() % 2 ? "*.xml" : "missing/file.xml";
        set_text(hmi.SearchFilter, std::string(random() % 3 * 20, 'x'));
        send_event(1, "Axis1");
        plc.cycles(1);
    }
    // A hook that is still waiting now returns at once, so the inputs hold still while the work
    // runs out.
    switching = false;
    plc.cycles(10);
    disable_every_block();
    // Proves that the hooks did strike; without them the test would pass and show nothing.
    EXPECT_GT(interruptions, 100);
    expect_nothing_to_be_left();
    manager.FileName = file.c_str();
    viewer.Clear = false;
    EXPECT_EQ(use_every_block(), "done");
}

} // namespace
