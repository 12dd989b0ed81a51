// The block that writes diagnostic dumps.

#include "com_library_test.h"
#include "runtime/memory_blocks.h"

using namespace test_support;

namespace
{

// Holds two dump blocks and turns a block's flags into one string, so that an expectation such as
// "active done" also fails when a further flag is set. StatusID follows as eight hex digits when
// it is not zero.
class ComDump : public ComLibraryTest
{
protected:
    using Block = struct VtComDump;

    static std::string outputs(const Block& block)
    {
        char status[16] = "";
        if (block.StatusID)
            std::snprintf(status, sizeof status, " %08X", unsigned(block.StatusID));
        return std::string(block.Active ? "active" : "off") + (block.CommandBusy ? " busy" : "") +
               (block.CommandDone ? " done" : "") + (block.Error ? " error" : "") + status;
    }
    std::string after_call(Block& block)
    {
        call(block);
        return outputs(block);
    }
    // Calls once with Dump FALSE so that the second call sees a rising edge, whatever Dump was
    // before.
    std::string after_edge(Block& block)
    {
        block.Dump = false;
        call(block);
        block.Dump = true;
        return after_call(block);
    }

    Block dump{.DeviceName = "USER", .FileName = "dump.xml", .Enable = true};
    Block second{.DeviceName = "USER", .FileName = "second.xml", .Enable = true};
};

TEST_F(ComDump, WritesWhatServicesAndComponentsTell)
{
    component("Axis1");
    // This call only hands the job to the worker, so the end shows one call later. The third call
    // proves that done stays while Dump is TRUE.
    EXPECT_EQ(after_edge(dump), "active busy");
    EXPECT_EQ(after_call(dump), "active done");
    EXPECT_EQ(after_call(dump), "active done");
    const std::string file = plc.files().read("dump.xml");
    for (const char* part : {"<Dump>", R"(<BaseInfo Name="VtCom" Classification="3145729")",
                             R"(<LibraryInfo Name="VtCom" Version="5.24.3">)",
                             R"(<Property Name="Library" Value="com_5.24.3"/>)", R"(<BaseInfo Name="Axis1")"})
        EXPECT_EQ(occurrences(file, part), 1u) << part << " in " << file;
    dump.Dump = false;
    EXPECT_EQ(after_call(dump), "active");
}

TEST_F(ComDump, ReportsWhatKeepsItFromWriting)
{
    Block unnamed{.Enable = true};
    EXPECT_EQ(after_edge(unnamed), "active error C0910102");
    set_text(unnamed.DeviceName, "USER");
    EXPECT_EQ(after_edge(unnamed), "active error C0910103");

    // A refused job fails in the same call as the edge and logs nothing, whereas an aborted one
    // shows its error a call later and writes a log line.
    framework.worker().refuses_next_job = true;
    EXPECT_EQ(after_edge(dump), "active error C09003E8");
    EXPECT_EQ(take_log(), "");

    framework.worker().aborts_next_job = true;
    after_edge(dump);
    EXPECT_EQ(after_call(dump), "active error C0910101");
    EXPECT_EQ(take_log(), "C0910101 by vorta.Com.Dump: 7, dump.xml, USER\n");

    set_text(dump.DeviceName, std::string(21, 'd')); // neither ends in NUL
    set_text(dump.FileName, std::string(43, 'f'));
    after_edge(dump);
    // The log has to show exactly 43 and 21 characters, so the block must stop reading at the size
    // of each field.
    EXPECT_EQ(after_call(dump), "active error C0910101");
    EXPECT_EQ(take_log(), "C0910101 by vorta.Com.Dump: 7201, " + std::string(43, 'f') + ", " +
                              std::string(21, 'd') + "\n");
    EXPECT_TRUE(plc.files().names().empty());
}

TEST_F(ComDump, ShowsAnEndOnlyForItsOwnCommand)
{
    dump = {.DeviceName = "USER", .FileName = "dump.xml", .Dump = true};
    call(dump);
    dump.Enable = true;
    EXPECT_EQ(after_call(dump), "active"); // that was no edge

    after_edge(dump);
    // Taking the command back does not lose its end: done still shows in this call. It also makes
    // the next TRUE a new edge.
    dump.Dump = false;
    EXPECT_EQ(after_call(dump), "active done");
    hold_worker();
    dump.Dump = true;
    EXPECT_EQ(after_call(dump), "active busy");
    EXPECT_EQ(after_edge(dump), "active busy");

    // Disabled while its job is held, the block stays active until it has shown the end; only the
    // call after that gives "off".
    dump.Enable = false;
    EXPECT_EQ(after_call(dump), "active busy");
    release_worker();
    EXPECT_EQ(after_call(dump), "active done");
    EXPECT_EQ(after_call(dump), "off");
}

TEST_F(ComDump, FollowsTheLatestRequestThatWasAccepted)
{
    hold_worker();
    after_edge(dump);
    // The refused request of the second block must leave the pending one of the first untouched.
    framework.worker().refuses_next_job = true;
    EXPECT_EQ(after_edge(second), "active error C09003E8");
    release_worker();
    EXPECT_EQ(after_call(dump), "active done");

    hold_worker();
    after_edge(dump);
    // This time both requests are accepted, and the later one counts: its failure is what both
    // blocks report.
    set_text(second.DeviceName, "nowhere");
    after_edge(second);
    release_worker();
    EXPECT_EQ(after_call(second), "active error C0910101"); // not the good end of the first
    EXPECT_EQ(after_call(dump), "active error C0910101");
}

TEST_F(ComDump, FreesWhatARecordThatWasOverwrittenHasLeft)
{
    const size_t blocks = platform::live_memory_blocks().size();
    const Block fresh = dump;
    after_edge(dump);
    // Puts back the record as it was before its first call, so the block no longer knows of the
    // dump it had started.
    dump = fresh;
    after_edge(dump);
    EXPECT_EQ(after_call(dump), "active done");
    EXPECT_EQ(platform::live_memory_blocks().size(), blocks);
}

TEST_F(ComDump, CountsADumpFromBeforeARestartAsAborted)
{
    after_edge(dump);
    // The restart falls between the request and its end. The old request must not pass for the new
    // one that second makes afterwards.
    plc.restart_modules();
    after_edge(second);
    EXPECT_EQ(after_call(dump), "active error C0910101");
    EXPECT_EQ(after_call(second), "active done");
}

} // namespace
