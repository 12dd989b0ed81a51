// The trace blocks with the real manager and emulated drives.

#include "../disturbances/held_locks.h"
#include "../transfers/two_drives.h"

#include "axis_errors.h"
#include "traces.h"

#include "error_numbers.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>

namespace services::traces
{

// Drives the trace blocks through starting, stopping, saving and configuring, and looks at both
// their answers and the files they leave. The parameter trace is one shared resource: while it
// records, a start from any block is refused, so tests stop it before they start again.
// par_trace() builds a fresh command block and execute() carries it to its end, whereas tests of
// overlapping commands set Execute and call the blocks themselves. The shared status block shows
// the state of the trace only as of its last call.
class TraceBlocks : public transfers::EmulatedDrives
{
protected:
    // Records one channel, the set position of axis a, every millisecond. The default 0.05 s ends
    // quickly, about 50 samples; tests that need the recording still running at their next step
    // ask for 1 s.
    MC_KQ_ParTrace_typ par_trace(uint16_t command, float seconds = 0.05F)
    {
        return {
            command,
            {to_file, {.tracing_time = seconds, .sampling_time = 0.001F, .channel = {{&a.head, position}}}}};
    }

    // Compares the whole name, so the ending counts: "trace.bin" and "trace.csv" are different
    // files.
    bool has_file(const std::string& name) { return std::ranges::count(plc.files().names(), name) != 0; }

    // Takes status values 2 to 19 as recording. The blocks passed in are called in the same loop,
    // because a start makes progress only while its block is called.
    template <class... Blocks>
    bool until_it_records(Blocks&... blocks)
    {
        return call_until([&] { return status.TraceStatus > 1 && status.TraceStatus < 20; }, status,
                          blocks...);
    }

    static constexpr uint16_t position = parid::position_controller_set_position;
    // With Reserved left at zero a save ends in ".bin"; tests that want readable text set Reserved
    // to the csv format.
    const TraceSaveConfig to_file = {"trace", storage_kind::file, 0, "USER"};
    MC_KQ_ReadParTraceStatus_typ status{.Enable = true};
};

TEST_F(TraceBlocks, TheNetworkTraceIsSwitchedAndEmptied)
{
    MC_KQ_ReadNetTraceStatus_typ on{.Enable = true};
    using namespace net_trace_command;
    // The order matters: the trace is off after the first command and on after the second, and the
    // remaining three must leave it on, hence the 1 for each.
    for (const auto& [command, expected] :
         {std::pair{switch_off, 0}, {switch_on, 1}, {keep_entries, 1}, {release_entries, 1}, {reset, 1}}) {
        EXPECT_EQ(execute(MC_KQ_NetTrace_typ{command}), 0) << command;
        call(on);
        EXPECT_EQ(std::tie(on.Valid, on.TraceStatus), std::tuple(true, expected)) << command;
    }
    EXPECT_EQ(execute(MC_KQ_NetTrace_typ{ncSTART}), error::input_parameter_invalid);
    // The command is valid here; the address alone causes the refusal. The status block below
    // refuses one in the same way.
    EXPECT_EQ(execute(MC_KQ_NetTrace_typ{switch_on, {.Address = &on}}), error::input_parameter_invalid);
    status.Configuration.Save.Address = &on;
    call(status);
    EXPECT_EQ(status.ErrorID, error::input_parameter_invalid);
}

TEST_F(TraceBlocks, SavesThatBeginTogetherEachGetTheirOwnAnswer)
{
    MC_KQ_NetTrace_typ wrong{net_trace_command::save, {"wrong", 3}};
    // The name has 33 characters, of which the file keeps the first 31 before its ending.
    MC_KQ_NetTrace_typ right{net_trace_command::save,
                             {"0123456789012345678901234567890AB", storage_kind::file, 0, "USER"}};
    wrong.Execute = right.Execute = true;
    // Both saves are under way at once, so an answer given to the wrong block would show as an
    // error in right or as Done in wrong.
    ASSERT_TRUE(call_until([&] { return wrong.Error && right.Done; }, right, wrong));
    EXPECT_EQ(wrong.ErrorID, error::see_error_record);
    EXPECT_EQ(wrong.ErrorRecord.Number, 32410);
    EXPECT_TRUE(has_file("0123456789012345678901234567890.bin"));
    // The record lasts as long as Execute; the next call with it low clears the number.
    wrong.Execute = false;
    call(wrong);
    EXPECT_EQ(wrong.ErrorRecord.Number, 0);
}

/// The virtual axis and the real one have a recorder in common.
TEST_F(TraceBlocks, EachColumnNamesItsAxis)
{
    MC_KQ_ParTrace_typ trace = par_trace(par_trace_command::start_and_save);
    trace.Configuration.Save.Reserved = trace_format::csv;
    // A reference to the array inside the block, so the assignments below change the configuration
    // that is executed.
    mutrc_channel(&channel)[100] = trace.Configuration.Trace.channel;
    channel[0] = {&virtual_a.head, parid::vax_position};
    channel[1] = {&b.head, position};
    channel[2] = {&a.head, position};
    ASSERT_EQ(execute(trace), 0);
    const std::string text = plc.files().read("trace.csv");
    std::vector<std::string> titles;
    // Takes what stands between TITLE=" (7 characters) and the next comma, for example gA:
    // ParID=113. The increment moves past the current hit, or find would return it forever.
    for (size_t at = 0; (at = text.find("TITLE=\"", at)) != std::string::npos; ++at)
        titles.push_back(text.substr(at + 7, text.find(',', at) - at - 7));
    // The channels were given as virtual axis, b, a. Columns come out grouped by recorder, so a
    // moves ahead of b to stand beside the virtual axis.
    EXPECT_EQ(titles, (std::vector<std::string>{"gVirtualA: ParID=412", "gA: ParID=113", "gB: ParID=113"}));
}

TEST_F(TraceBlocks, ARecordingIsStartedStoppedAndSaved)
{
    ASSERT_EQ(execute(par_trace(par_trace_command::start, 1)), 0);
    // The first recording lasts 1 s and is still running, so a second start is refused until the
    // stop.
    EXPECT_EQ(execute(par_trace(par_trace_command::start)), error::command_not_executable_now);
    ASSERT_EQ(execute(par_trace(par_trace_command::stop)), 0);
    ASSERT_EQ(execute(par_trace(par_trace_command::start)), 0);
    ASSERT_TRUE(call_until([&] { return status.TraceStatus == par_trace_status::finished; }, status));

    auto save = par_trace(par_trace_command::save);
    // An empty name makes the save fail without losing the recording: the same block saves it
    // below once the name is back.
    save.Configuration.Save.DataObjectName[0] = 0;
    EXPECT_EQ(execute(save), error::see_error_record);
    EXPECT_EQ(save.ErrorRecord.Number, 32401);
    save.Configuration.Save = to_file;
    save.Configuration.Save.Reserved = trace_format::csv;
    EXPECT_EQ(execute(save), 0);
    EXPECT_TRUE(has_file("trace.csv"));
    EXPECT_EQ(execute(par_trace(ncRESET)), error::input_parameter_invalid);
}

TEST_F(TraceBlocks, AStopRightBehindAStartCounts)
{
    // Each round puts the stop a call later behind the start, from none to five calls, to meet the
    // start in different stages.
    for (int pause = 0; pause < 6; ++pause) {
        MC_KQ_ParTrace_typ trace = par_trace(par_trace_command::start, 1);
        // Inside this loop the variable hides the helper execute(), so the pulse is made by hand:
        // one call high, one call low.
        for (const bool execute : {true, false}) {
            trace.Execute = execute;
            call(trace);
        }
        for (int calls = 0; calls < pause; ++calls)
            call(trace);
        // The same block is used again, perhaps before its start is finished. The stop must
        // neither be lost nor be overtaken by that start.
        trace.Command = par_trace_command::stop;
        ASSERT_EQ(execute(trace), 0) << pause;
        call(status);
        // A recording of 1 s would still be running here if the stop had not counted.
        EXPECT_LE(status.TraceStatus, par_trace_status::finished) << pause;
    }
}

TEST_F(TraceBlocks, AStartButtonMayBounce)
{
    for (int pause = 0; pause < 6; ++pause) {
        MC_KQ_ParTrace_typ trace = par_trace(par_trace_command::start, 1);
        for (const bool execute : {true, false}) {
            trace.Execute = execute;
            call(trace);
        }
        for (int calls = 0; calls < pause && trace.Busy; ++calls)
            call(trace);
        // A second press counts as a bounce only while the first start is in progress. Once the
        // block is ready the recording runs, and another start would be refused.
        if (trace.Busy) {
            EXPECT_EQ(execute(trace), 0) << pause;
        }
        // Ends the recording, as the start of the next round would otherwise be refused.
        ASSERT_EQ(execute(par_trace(par_trace_command::stop)), 0);
    }
}

TEST_F(TraceBlocks, ARefusedStartTellsWhy)
{
    for (const uint16_t command : {par_trace_command::start, par_trace_command::start_and_save}) {
        auto start = par_trace(command);
        start.Configuration.Trace.channel[0] = {};
        EXPECT_EQ(execute(start), error::input_parameter_invalid);
        // ErrorID only says that an input is invalid; the record names the cause, a trace without
        // data points.
        EXPECT_EQ(start.ErrorRecord.Number, error::trace_without_data_points);
    }
    // A refused start must not keep the trace occupied, so a correct one succeeds at once.
    EXPECT_EQ(execute(par_trace(par_trace_command::start_and_save)), 0);
    EXPECT_TRUE(has_file("trace.bin"));
}

TEST_F(TraceBlocks, AFailedSaveAtTheEndShowsItsOwnReasonBehindThatOfAnotherBlock)
{
    auto trace = par_trace(par_trace_command::start_and_save, 1);
    std::strcpy(trace.Configuration.Save.DeviceName, "NOWHERE");
    trace.Execute = true;
    ASSERT_TRUE(until_it_records(trace));
    // Puts a foreign error between the start and the failing save. The block must later report the
    // reason of its own save and not this one.
    ASSERT_EQ(execute(par_trace(par_trace_command::start)), error::command_not_executable_now);
    ASSERT_TRUE(call_until([&] { return !trace.Busy; }, trace));
    EXPECT_EQ(trace.ErrorID, error::see_error_record);
    EXPECT_NE(trace.ErrorRecord.Number, 0);
    EXPECT_EQ(trace.ErrorRecord.Type, error_type::axis_error);
}

TEST_F(TraceBlocks, ARecordingThatIsNotSavedGivesTheTraceBack)
{
    auto trace = par_trace(par_trace_command::start_and_save, 1);
    trace.Execute = true;
    ASSERT_TRUE(until_it_records(trace));
    // The stop comes from another block, so the recording ends early and the waiting block never
    // reaches its save.
    ASSERT_EQ(execute(par_trace(par_trace_command::stop)), 0);
    auto next = par_trace(par_trace_command::start, 1);
    next.Execute = true;
    ASSERT_TRUE(call_until([&] { return next.Done; }, trace, next));
    // The first block neither succeeds nor fails: it stays Busy until its Execute falls, yet no
    // longer prevents others from starting.
    EXPECT_TRUE(trace.Busy && !trace.Done && !trace.Error);
    EXPECT_FALSE(has_file("trace.bin"));
    trace.Execute = false;
    call(trace);
    EXPECT_FALSE(trace.Busy);

    // A new edge does not wait for the end of the recording.
    ASSERT_EQ(execute(par_trace(par_trace_command::stop)), 0);
    trace.Execute = true;
    ASSERT_TRUE(until_it_records(trace));
    // The new edge is answered at once with a refusal, since the recording begun by this same
    // block is still running.
    EXPECT_EQ(execute(trace), error::command_not_executable_now);
    ASSERT_EQ(execute(par_trace(par_trace_command::stop)), 0);
    EXPECT_EQ(execute(par_trace(par_trace_command::start_and_save)), 0);
}

TEST_F(TraceBlocks, AConfigurationIsSavedAndLoaded)
{
    ParTraceConfigData saved = {.Trace = par_trace(0, 0.25F).Configuration.Trace};
    // The 7 is a marker: a failed load must leave it alone, and a successful one overwrites it
    // with 0.
    ParTraceConfigData loaded = {.Status = 7};
    const TraceStorage file = {"config", storage_kind::file, 0, "USER"};
    MC_KQ_ParTraceConfig_typ load{trace_config_command::load, &loaded, file};
    // Nothing has been saved under this name yet, so the load fails.
    EXPECT_EQ(execute(load), error::see_error_record);
    EXPECT_EQ(loaded.Status, 7U);

    ASSERT_EQ(execute(MC_KQ_ParTraceConfig_typ{trace_config_command::save, &saved, file}), 0);
    ASSERT_EQ(execute(par_trace(par_trace_command::start, 1)), 0);
    // Loading is refused while a recording runs, even though the target is only the test's own
    // structure.
    EXPECT_EQ(execute(load), error::command_not_executable_now);
    ASSERT_EQ(execute(par_trace(par_trace_command::stop)), 0);
    ASSERT_EQ(execute(load), 0);
    EXPECT_EQ(loaded.Status, 0U);
    // 0.25 is exact in binary, so the values can be compared without a tolerance.
    EXPECT_EQ(loaded.Trace.tracing_time, 0.25F);
    EXPECT_EQ(loaded.Trace.channel[0].user_structure, &a.head);
    EXPECT_EQ(execute(MC_KQ_ParTraceConfig_typ{trace_config_command::load}), error::data_address_invalid);
    EXPECT_EQ(execute(MC_KQ_ParTraceConfig_typ{ncSTART, &loaded}), error::input_parameter_invalid);
}

/// The table of disturbances needs an axis, which these blocks have not.
TEST_F(TraceBlocks, NoLockStaysWhenExecuteFallsOrRisesAgainInAnyCall)
{
    // The block is taken by value, and this one copy goes through all eight rounds, so anything
    // left over from one round would disturb the next.
    const auto disturb = [&](auto block) {
        for (int calls = 1; calls <= 4; ++calls) {
            for (const bool rises_again : {false, true}) {
                SCOPED_TRACE(testing::Message() << block.exported_name << " " << calls << " " << rises_again);
                bool shown = false;
                for (int k = 0; k < calls + 2; ++k) {
                    // Execute is high for the first calls, low for one, then low or high in the
                    // last. With calls = 2 that gives high, high, low, low or high, high, low,
                    // high.
                    block.Execute = k < calls || (k > calls && rises_again);
                    call(block);
                    // Done or Error may be visible for a single call after Execute has fallen, so
                    // each call is looked at.
                    shown |= block.Done || block.Error;
                }
                block.Execute = false;
                ASSERT_TRUE(!block.Busy || call_until([&] { return !block.Busy; }, block));
                EXPECT_TRUE(shown || block.Done || block.Error);
                // Checked only once Busy has fallen, since a block still at work may rightly hold
                // a lock.
                EXPECT_EQ(held_locks(a), "");
                // A call with Execute low, so that the next round begins with a rising edge.
                call(block);
            }
        }
    };
    char text[160];
    // Only the trace part of the block is used; its command 0 is never executed.
    ParTraceConfigData data = {.Trace = par_trace(0).Configuration.Trace};
    disturb(MC_KQ_GetErrorText_typ{{0, 80, sizeof(text), 0, text, BUILT_IN_ERROR_TEXTS}, {.Number = 1018}});
    disturb(MC_KQ_NetTrace_typ{net_trace_command::save, to_file});
    disturb(MC_KQ_ParTraceConfig_typ{
        trace_config_command::save, &data, {"config", storage_kind::file, 0, "USER"}});
    disturb(par_trace(par_trace_command::save));
}

using TraceBlocksOnTheBus = transfers::BusDrives;

TEST_F(TraceBlocksOnTheBus, AStartThatOnlyOneOfTwoDrivesTakesIsNoSuccess)
{
    using namespace platform::powerlink;
    constexpr uint16_t position = parid::position_controller_set_position;
    drive_a.set<uint8_t>(parid::trace_status, par_trace_status::finished); // after the stop that follows
    // Everything but a stop is refused with 1018, so drive_a takes the start and drive_b does not.
    drive_b.script(parid::trace_command, [](const Request& request, Answer& answer) {
        if (request.value<uint16_t>() == ncSTOP)
            return false;
        answer = Answer::refused(1018);
        return true;
    });
    for (const uint16_t command : {par_trace_command::start, par_trace_command::start_and_save}) {
        MC_KQ_ParTrace_typ trace{
            command,
            {{"trace", storage_kind::file, 0, "USER"},
             {.tracing_time = 1, .channel = {{&a.head, position}, {&b.head, position}}}}};
        EXPECT_EQ(execute(trace), error::input_parameter_invalid) << command;
        // The refusal of the single drive must come through with its own number, whether or not a
        // save was to follow.
        EXPECT_EQ(trace.ErrorRecord.Number, 1018) << command;
    }
    EXPECT_TRUE(plc.files().names().empty());
}

} // namespace services::traces
