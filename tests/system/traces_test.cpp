// Traces from the NC action to the finished file: the network trace, the recorders of single drives, and traces over several
// axes. The drives are emulated and record their real values.

#include "actions.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "data_module.h"
#include "drive_network.h"
#include "error_numbers.h"
#include "manager_object.h"
#include "module_object.h"
#include "nc_object.h"
#include "network_trace_reader.h"
#include "parameter_ids.h"
#include "trace_records.h"

#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sstream>

using namespace bench;
using testing::HasSubstr;

namespace
{

constexpr uint16_t position = parid::position_controller_set_position;
constexpr uint16_t speed = parid::position_controller_set_speed;

// Splits at line feeds only, so a carriage return stays at the end of each line, and the CSV test
// expects it there. A line feed at the very end of the text adds no empty line, which keeps the
// row counts exact.
std::vector<std::string> lines_of(const std::string& text)
{
    std::vector<std::string> lines;
    std::istringstream in(text);
    for (std::string line; std::getline(in, line);)
        lines.push_back(line);
    return lines;
}

// Copies the bytes instead of casting the pointer, because an offset in a file need not be aligned
// for T. The value is read in the byte order of the machine that runs the test.
template <class T>
T value_at(const std::string& bytes, size_t offset)
{
    T value{};
    EXPECT_LE(offset + sizeof value, bytes.size());
    std::memcpy(&value, bytes.data() + offset, sizeof value);
    return value;
}

struct Traces : testing::Test
{
    // Must stay the first member: the two axis references below are initialised from it, in order
    // of declaration.
    Controller plc;
    DRX40AXIS_typ& first = emulated_axis(plc, "gAxis1");
    DRX40AXIS_typ& second = emulated_axis(plc, "gAxis2");
    MultiAxTrace* trace = nullptr;
    ncNET_GLOBAL* global = nullptr;

    // The axes are created by the member initialisers, so before the modules are loaded and the
    // controller starts. The objects of trace and manager are fetched only after both drives are
    // initialised. EXPECT is used since ASSERT returns from its function and can't stand in a
    // constructor.
    Traces()
    {
        plc.load({"DRX40MAN", "DRX40PXC"});
        plc.start();
        EXPECT_TRUE(plc.run_until(
            [this] { return first.network.initialised != 0 && second.network.initialised != 0; }, 20s));
        trace = plc.nc<MultiAxTrace>(0x8000, 1, nc_object_type::multi_axis_trace, 1);
        global = plc.nc<ncNET_GLOBAL>(0x8000, 1, nc_object_type::manager, 1);
    }

    /// As long as the object's last command ends, it answers busy.
    uint16_t act(nc_user_head& structure, uint16_t subject, uint16_t action)
    {
        // Any answer other than busy goes back to the caller, also a refusal. Between two tries
        // the controller has to run a cycle, otherwise the earlier command could never end.
        nc_object* object = structure.nc_object;
        for (;;) {
            const uint16_t status = object->action_table->ncaction_hw(object, subject, action);
            if (status != action_status::busy)
                return status;
            plc.cycles(1);
        }
    }

    // Only fills in the request; nothing is saved before an action is sent. Kind and format are
    // passed on unchecked, because some tests hand over invalid ones on purpose.
    void save_to(TraceSaveRecord& save, const char* name, uint16_t kind, uint16_t format = 0)
    {
        std::strcpy(save.name, name);
        std::strcpy(save.device, "USER");
        save.storage_kind = kind;
        save.format = format;
    }

    /// 0, or the number of the error that the object shows.
    uint16_t finish(nc_user_head& object, TraceSaveRecord& save, uint16_t subject, uint16_t action)
    {
        // The message part is reached through the object, so the same code serves the manager and
        // the multi-axis trace.
        nc_err_summary& message = *object.nc_object->message_part;
        EXPECT_EQ(act(object, subject, action), action_status::accepted);
        // An error counts only once its number is shown as well; with the flag alone, the number
        // read next could still be 0 and look like success.
        EXPECT_TRUE(plc.run_until([&] { return save.done || (save.error && message.shown.number); }, 5s));
        // Taken before the acknowledgement, so that the message is still there to be read. The
        // acknowledgement then clears the way for the next call in the same test.
        const uint16_t error = message.shown.number;
        act(object, ncMESSAGE, ncACKNOWLEDGE);
        return save.done ? 0 : error;
    }

    uint16_t save_network_trace(const char* name, uint16_t kind, uint16_t format = 0)
    {
        save_to(global->save, name, kind, format);
        return finish(global->head, global->save, ncNET_TRACE, ncSAVE);
    }

    uint16_t save_recording(const char* name, uint16_t kind, uint16_t format = 0)
    {
        save_to(trace->save, name, kind, format);
        return finish(trace->head, trace->save, ncTRACE, ncSAVE);
    }

    /// Positions of both axes, the first one every cycle of 1 ms, without a trigger.
    void configure(float seconds)
    {
        // The assignment replaces the whole configuration: whatever isn't named becomes zero, so a
        // trigger or further channels from an earlier step of the test don't survive. With 1 ms of
        // sampling time, 0.05 seconds give 50 samples.
        trace->config = {.tracing_time = seconds, .sampling_time = 0.001f};
        trace->config.channel[0] = {&first.head, position};
        trace->config.channel[1] = {&second.head, position};
        trace->config.channel[2] = {&second.head, speed};
    }

    // Waits in two steps, because the status is still 1 or less just after the start and a single
    // wait for the end would be over at once. True means only that the trace has ended, not that
    // it went well; callers who care also look at the message or the saved data.
    bool record()
    {
        EXPECT_EQ(act(trace->head, ncTRACE, ncSTART), action_status::accepted);
        // The second condition accepts a trace whose status is 1 or less when this wait is over,
        // for example one that ended before it was seen running.
        EXPECT_TRUE(plc.run_until([this] { return trace->status > 1 && trace->status != 20; }, 5s) ||
                    trace->status <= 1);
        return plc.run_until([this] { return trace->status <= 1; }, 10s);
    }
};

TEST_F(Traces, TheNetworkTraceIsSavedWhole)
{
    ASSERT_EQ(save_network_trace("netTrace", storage_kind::file), 0);
    const std::string file = plc.files().read("netTrace.bin");
    // The length is given because the text contains zero bytes, at which a string made from the
    // bare literal would end. The bytes 0x30 0x00 at offset 18 are the length of the header, 48
    // without any axis names, so the recording itself begins at 48.
    EXPECT_EQ(file.substr(0, 26),
              std::string("MTrcBinDat01\0\0\0\0\x00\x80\x30\x00\x40\x52\x01\x00\x01\x00", 26));
    EXPECT_EQ(value_at<uint32_t>(file, 48 + 8), 0x358637BDu);

    ASSERT_EQ(save_network_trace("netTrace", storage_kind::data_module), 0);
    // The same kind of storage has just worked with another name, so it is the module of this name
    // that is refused.
    EXPECT_EQ(save_network_trace("drx40cfg", storage_kind::data_module), error::data_module_type_invalid);
    ASSERT_EQ(save_network_trace("netTrace", storage_kind::dated_file), 0);
    // The name is extended by date and time. The comparison stops at the minutes, so the seconds
    // may differ.
    EXPECT_THAT(plc.files().names(), testing::Contains(testing::StartsWith("netTrace_20260301_1425")));
    EXPECT_EQ(save_network_trace("netTrace", storage_kind::file, 1), error::data_object_format_invalid);
    EXPECT_EQ(save_network_trace("", storage_kind::file), error::object_name_missing);
    EXPECT_EQ(save_network_trace("netTrace", 3), error::data_object_type_invalid);

    // It goes on recording afterwards.
    const size_t before = test_support::network_trace().size();
    // The command causes traffic to the drive, and that has to show up as new entries.
    act(first.head, ncENCODER_IF, ncINIT);
    plc.run(100ms);
    EXPECT_GT(test_support::network_trace().size(), before);
}

TEST_F(Traces, TheNetworkTraceCanBeEmptied)
{
    ASSERT_GT(test_support::network_trace().size(), 20u);
    ASSERT_EQ(act(global->head, ncNET_TRACE, ncRESET), action_status::accepted);
    // The action is only accepted at first; the trace is emptied later, and the pending flag tells
    // when.
    ASSERT_TRUE(plc.run_until([this] { return !global->trace_reset_pending; }, 1s));
    // Not compared with 0, because recording is still on and new entries may arrive right after
    // the reset.
    EXPECT_LT(test_support::network_trace().size(), 5u);
    // Switched off before the second reset, so nothing can be entered after it. The encoder
    // command would add entries if recording were still on, hence exactly 0 at the end.
    act(global->head, ncNET_TRACE, ncSWITCH_OFF);
    act(global->head, ncNET_TRACE, ncRESET);
    plc.run(100ms);
    act(first.head, ncENCODER_IF, ncINIT);
    plc.run(100ms);
    EXPECT_EQ(test_support::network_trace().size(), 0u);
}

TEST_F(Traces, SeveralAxesAreRecordedTogether)
{
    configure(0.05f);
    ASSERT_TRUE(record());
    ASSERT_EQ(save_recording("axes", storage_kind::file), 0);
    const std::string file = plc.files().read("axes.bin");
    EXPECT_EQ(value_at<uint16_t>(file, 18), 48 + 2 * 48); // header with two names
    EXPECT_EQ(value_at<uint16_t>(file, 22), 2);
    EXPECT_EQ(value_at<uint16_t>(file, 24), 2);
    EXPECT_STREQ(file.c_str() + 48, "gAxis1");
    EXPECT_STREQ(file.c_str() + 96, "gAxis2");
    EXPECT_EQ(value_at<uint32_t>(file, 144), 50u); // samples of the first recording
    // Each recording has a head of 60 bytes and 4 bytes for each value. gAxis1 has one channel, 60
    // + 200 = 260 bytes; gAxis2 has two, 60 + 400 = 460. With the file header of 144 that makes
    // 864.
    EXPECT_EQ(file.size(), 144 + (60 + 50 * 4) + (60 + 50 * 8));
    const size_t second_recording = 144 + 60 + 50 * 4;
    // Both heads hold their start at offset 12. Equal values show that the drives began together,
    // without which the rows of the axes could not be compared.
    EXPECT_EQ(value_at<uint32_t>(file, 144 + 12), value_at<uint32_t>(file, second_recording + 12))
        << "they didn't start in the same cycle";

    ASSERT_EQ(save_recording("axes", storage_kind::file, trace_format::csv), 0);
    const std::vector<std::string> csv = lines_of(plc.files().read("axes.csv"));
    // Three head lines stand before the 50 rows, so the first row has index 3.
    ASSERT_EQ(csv.size(), 3u + 50u);
    // The time of day isn't known in advance. Its eight characters are taken from the line itself,
    // so only their place and the text around them are checked.
    EXPECT_EQ(csv[0], "% TYPE=CHART-DATA-ASCII V=2.0 TITLE=\"gAxis1: ParID=" + std::to_string(position) +
                          ", 03/01/26, " + csv[0].substr(csv[0].find("/26, ") + 5, 8) +
                          "\" XUNIT=\"time/s\" YUNIT=\" \" FORMULA=\"DO_NOT_CHANGE_ORIGINAL_DATA\""
                          " ROWS=50 COLS=2 COLSEP=\"COMMA\" ,\r");
    EXPECT_EQ(csv[3].substr(0, 9), "0.000000,");
    EXPECT_EQ(csv[4].substr(0, 9), "0.001000,");

    ASSERT_EQ(save_recording("", storage_kind::data_module_with_own_name), 0);
    // With this kind of storage the driver picks the name and writes it back into the save record,
    // where the application can read it.
    EXPECT_THAT(trace->save.name, testing::EndsWith("$j"));
    EXPECT_NE(trace->save.result, 0u);
    // The same format was accepted for a file above; it is the combination with a data module that
    // is refused.
    EXPECT_EQ(save_recording("axes", storage_kind::data_module, trace_format::csv),
              error::data_object_format_invalid);
}

TEST_F(Traces, AConfigurationThatCannotWorkLeavesNothingReserved)
{
    // A start is accepted even with a useless configuration; the error comes later as a message.
    // It is copied before the acknowledgement. Status 0 shows that the attempt is over and no
    // trace is left active.
    const auto start = [this] {
        EXPECT_EQ(act(trace->head, ncTRACE, ncSTART), action_status::accepted);
        plc.run(100ms);
        const nc_err_rec error = trace->message.shown;
        act(trace->head, ncMESSAGE, ncACKNOWLEDGE);
        EXPECT_EQ(trace->status, 0);
        return std::pair{error.number, error.info};
    };
    trace->config = {};
    EXPECT_EQ(start(), std::pair(error::trace_without_data_points, 0u));
    // Eleven points on one drive, in the channels 1 to 11, are one more than the limit of ten.
    for (unsigned i = 0; i < 11; ++i)
        trace->config.channel[i + 1] = {&first.head, position};
    EXPECT_EQ(start(), std::pair(error::trace_too_many_points_on_channel, 10u));
    // The manager is no axis, so its point is invalid. Ten points remain on gAxis1, which is why
    // the number of points is no longer the error. The additional information 1 matches the index
    // of the changed channel.
    trace->config.channel[1].user_structure = &global->head;
    EXPECT_EQ(start(), std::pair(error::trace_point_invalid, 1u));
    // The actual proof: if one of the failed starts had kept a recorder reserved, this trace could
    // not run without an error.
    configure(0.01f);
    EXPECT_TRUE(record());
    EXPECT_EQ(trace->message.errors, 0) << trace->message.shown.number;
}

TEST_F(Traces, AMultiAxisTraceIsStoppedAndSavedByItself)
{
    // Long enough that the trace can't end by itself while the following actions are tried on it.
    configure(100);
    save_to(trace->save, "auto", storage_kind::file, trace_format::chart_text);
    ASSERT_EQ(act(trace->head, ncTRACE, ncSTART_AND_SAVE), action_status::accepted);
    plc.run(300ms);
    EXPECT_GT(trace->status, 1);
    // A second start is accepted like the first, but ends with a message. The running trace must
    // not be disturbed by it.
    EXPECT_EQ(act(trace->head, ncTRACE, ncSTART), action_status::accepted);
    plc.run(100ms);
    EXPECT_EQ(trace->message.shown.number, error::trace_is_active);
    act(trace->head, ncMESSAGE, ncACKNOWLEDGE);

    // Uploading while the drives record is refused by them and does no harm.
    EXPECT_EQ(save_recording("auto", storage_kind::file), error::trace_upload_while_recording);
    EXPECT_FALSE(plc.files().exists("auto.bin"));
    ASSERT_EQ(act(trace->head, ncTRACE, ncSTOP), action_status::accepted);
    ASSERT_TRUE(plc.run_until([this] { return trace->status <= 1; }, 5s));
    EXPECT_FALSE(plc.files().exists("auto.txt")) << "a stop also ends the automatic saving";

    configure(0.1f);
    // The request has to be filled in again, because save_recording has overwritten the format in
    // the same record.
    save_to(trace->save, "auto", storage_kind::file, trace_format::chart_text);
    ASSERT_EQ(act(trace->head, ncTRACE, ncSTART_AND_SAVE), action_status::accepted);
    // No save action is sent here: after 0.1 seconds the recording ends, and the file is written
    // as part of the start action.
    ASSERT_TRUE(plc.run_until([this] { return trace->save.done; }, 5s));
    EXPECT_THAT(plc.files().read("auto.txt"), HasSubstr("\r\n0.000000 \t "));
}

TEST_F(Traces, AConfigurationIsSavedAndLoadedAgain)
{
    configure(0.5f);
    trace->config.trigger_structure = &first.head;
    trace->config.trigger_par_id = speed;
    trace->config.trigger_event = trace_trigger::above_window + trace_trigger::at_entry;
    trace->config.threshold = 12.5f;
    // Kept for the comparison, as the original is cleared before loading. Only the stored data can
    // then bring the values back, including the pointers to the axes.
    const mutrc_config configuration = trace->config;
    for (const uint16_t kind : {storage_kind::file, storage_kind::data_module}) {
        save_to(trace->save, "traceCfg", kind);
        ASSERT_EQ(finish(trace->head, trace->save, ncTRACE_CONFIG, ncSAVE), 0);
        trace->config = {};
        ASSERT_EQ(finish(trace->head, trace->save, ncTRACE_CONFIG, ncLOAD), 0);
        EXPECT_EQ(std::memcmp(&trace->config, &configuration, sizeof configuration), 0);
    }
    // The axes are written by name and not by address, so loading has to look them up again. The
    // trigger's parameter also appears as a channel, but with Traced="False" and before the three
    // traced ones. The two trigger events, which are added as numbers, become names joined by a
    // plus sign.
    EXPECT_EQ(plc.files().read("traceCfg.mtc"), R"(<Trace>
<Configuration Type="PARID" Active="true">
<Sampling SamplingTime="0.001" TracingTime="0.5">
<Trigger Delay="0" Threshold="12.5" Window="0" Condition="ncABOVE_WINDOW+ncENTRY" NetTriggerDelay="0" NcObject="gAxis1" ID=")" +
                                                    std::to_string(speed) + R"(" />
</Sampling>
<Channels>
<Channel Traced="False" NcObject="gAxis1" ID=")" + std::to_string(speed) +
                                                    R"(" />
<Channel Traced="True" NcObject="gAxis1" ID=")" + std::to_string(position) +
                                                    R"(" />
<Channel Traced="True" NcObject="gAxis2" ID=")" + std::to_string(position) +
                                                    R"(" />
<Channel Traced="True" NcObject="gAxis2" ID=")" + std::to_string(speed) +
                                                    R"(" />
</Channels>
</Configuration>
</Trace>)");
}

/// The time of the text is that of the trigger; other drives get it with the next frames.
TEST_F(Traces, OneAxisTriggersTheOthers)
{
    constexpr uint16_t variable = parid::function_block_user_i4_variable1;
    configure(0.05f);
    trace->config.channel[0].par_id = variable;
    trace->config.trigger_structure = &first.head;
    trace->config.trigger_par_id = variable;
    trace->config.trigger_event = trace_trigger::above_window;
    trace->config.threshold = 5;
    // Recording begins 10.5 ms before the trigger. At 1 ms per sample ten whole samples fit in, so
    // the first one is at -0.010 and the trigger itself is the eleventh row.
    trace->config.trigger_delay = -0.0105f;
    ASSERT_EQ(act(trace->head, ncTRACE, ncSTART), action_status::accepted);
    // Much longer than the tracing time of 0.05 seconds: the trace must still be waiting, since
    // the variable hasn't exceeded the threshold of 5 yet.
    plc.run(2s);
    EXPECT_GT(trace->status, 1);

    // Above the threshold, so writing it sets off the trigger. The service gets only the address,
    // therefore the variable has to exist until the drive has been written.
    int32_t value = 7;
    first.service.par_id = variable;
    first.service.data_address = &value;
    ASSERT_EQ(act(first.head, ncSERVICE, ncWRITE), action_status::accepted);
    ASSERT_TRUE(plc.run_until([this] { return trace->status <= 1; }, 5s));
    ASSERT_EQ(save_recording("trigger", storage_kind::file, trace_format::csv), 0);
    const std::vector<std::string> csv = lines_of(plc.files().read("trigger.csv"));
    ASSERT_EQ(csv.size(), 3u + 50u);
    // The drive with the trigger stands last.
    EXPECT_THAT(csv[2], HasSubstr("gAxis1"));
    EXPECT_THAT(csv[3], HasSubstr(",-0.010000,0.0,"));
    EXPECT_THAT(csv[3 + 9], HasSubstr(",-0.001000,0.0,"));
    // Index 3 + 10 is the row at time 0 and the first with the new value 7; the row before, at -1
    // ms, still has 0.
    EXPECT_THAT(csv[3 + 10], HasSubstr(",0.000000,7.0,"));
    // The first column is the time of the other drive, and the conversion stops at the comma. It
    // may start up to 5 ms later than the drive with the trigger, but not earlier.
    const double second_starts = std::stod(csv[3]);
    EXPECT_GE(second_starts, -0.010);
    EXPECT_LE(second_starts, -0.005);
}

TEST_F(Traces, ARestartOfADriveEndsTheTrace)
{
    configure(1000);
    ASSERT_EQ(act(trace->head, ncTRACE, ncSTART), action_status::accepted);
    plc.run(700ms);
    ASSERT_GT(trace->status, 1);
    ASSERT_EQ(act(first.head, ncNETWORK, ncINIT_WITHOUT_DOWNLOAD), action_status::accepted);
    // Has to be 0 already at this point, otherwise the later wait for the initialisation would be
    // satisfied by the old state.
    EXPECT_EQ(first.network.initialised, 0);
    ASSERT_TRUE(plc.run_until([this] { return trace->status <= 1; }, 5s));
    ASSERT_TRUE(plc.run_until([this] { return first.network.initialised != 0; }, 20s));
    // A new trace without an error shows that the restart has left neither the recorder nor the
    // trace object occupied.
    configure(0.01f);
    EXPECT_TRUE(record());
    EXPECT_EQ(trace->message.errors, 0) << trace->message.shown.number;
}

/// Reads data blocks of a drive for two seconds; nobody else may meanwhile.
struct LongRead
{
    uint32_t value = 0;
    std::vector<par_entry_address> entries =
        std::vector<par_entry_address>(2000, {parid::general_status, 0, &value});
    McObjParArray list{.length = 2000 * sizeof entries[0],
                       .entries = entries.data(),
                       .flagWord = par_list_flag::single_read,
                       .mode = par_list_mode::address};
};

/// A recorder waits until nobody else reads data blocks of its drive: also when that reading is dropped.
TEST_F(Traces, ARestartEndsWhatARecorderWaitsFor)
{
    LongRead read;
    first.service.data_address = &read.list;
    ASSERT_EQ(act(first.head, ncPAR_LIST, ncREAD), action_status::accepted);
    plc.run(20ms);
    configure(0.01f);
    ASSERT_EQ(act(trace->head, ncTRACE, ncSTART), action_status::accepted);
    plc.run(200ms);
    // Checks the precondition of the test: had the list been finished by now, the recorder would
    // no longer be waiting and the restart would prove nothing.
    ASSERT_EQ(read.list.processed, 0u) << "the recorder has nothing to wait for";
    ASSERT_EQ(act(first.head, ncNETWORK, ncINIT_WITHOUT_DOWNLOAD), action_status::accepted);
    ASSERT_TRUE(plc.run_until([this] { return first.network.initialised != 0; }, 20s));
    ASSERT_TRUE(plc.run_until([this] { return trace->status <= 1; }, 5s));
}

/// Nobody learns of a job that the idle task has never got unless the manager tells him.
TEST_F(Traces, JobsThatCannotBePostedEndWithAnError)
{
    configure(0.01f);
    save_to(trace->save, "axes", storage_kind::data_module);
    const struct
    {
        const char* name;
        uint16_t subject, action;
    } jobs[] = {{"start", ncTRACE, ncSTART},
                {"save", ncTRACE, ncSAVE},
                {"load the configuration", ncTRACE_CONFIG, ncLOAD},
                {"save the configuration", ncTRACE_CONFIG, ncSAVE}};
    for (const auto& job : jobs) {
        SCOPED_TRACE(job.name);
        // Makes the posting to the idle task fail. It is set anew for each job and doesn't last:
        // the recording at the end succeeds without it being taken back.
        plc.fail("RtkWriteFifo", 3333);
        ASSERT_EQ(act(trace->head, job.subject, job.action), action_status::accepted);
        plc.run(100ms);
        EXPECT_EQ(trace->message.shown.number, error::idle_message_failed);
        EXPECT_EQ(trace->status, 0);
        // Starting isn't a job of the save record, so its error flag stays 0 there. That job is
        // the first in the table, before the others set the flag.
        EXPECT_EQ(trace->save.error, job.action != ncSTART);
        act(trace->head, ncMESSAGE, ncACKNOWLEDGE);
    }
    EXPECT_TRUE(record());
    EXPECT_EQ(trace->message.errors, 0) << trace->message.shown.number;
}

TEST_F(Traces, AStopThatCannotBePostedIsRepeated)
{
    configure(1000);
    ASSERT_EQ(act(trace->head, ncTRACE, ncSTART), action_status::accepted);
    plc.run(700ms);
    ASSERT_GT(trace->status, 1);
    plc.fail("RtkWriteFifo", 3333);
    ASSERT_EQ(act(trace->head, ncTRACE, ncSTOP), action_status::accepted);
    // The stop was sent only once and its posting failed. As 1000 seconds can't have passed, the
    // trace can end only if the driver posts the stop again.
    EXPECT_TRUE(plc.run_until([this] { return trace->status <= 1; }, 5s));
}

struct ModuleTrace : Traces
{
    // The module object of the same drive as the first axis. Its address has the interface index
    // in the upper byte and the node in the lower one: index 1 and node 3 would give 0x0103.
    nc_module_object& module = *plc.nc<nc_module_object>(
        0x8000 + interface_type::emulated, first.head.interface_index << 8 | first.head.node, ncMODULE, 1);
    struct Buffer : nc_upload_buffer
    {
        uint8_t data[504];
    };
    Buffer buffer[2]{};
    // The size counts only the data, not the administrative part in front of it that the buffer
    // inherits.
    nc_upload_status status{.wanted = 1, .buffer_size = sizeof Buffer::data};
    nc_upload_control control{.buffer = {&buffer[0], &buffer[1]}};

    ModuleTrace()
    {
        module.trace.upload_status = &status;
        module.command.upload_control = &control;
        // Chosen so that one buffer isn't enough: 135 samples of 4 bytes and a head of 60 make 600
        // bytes, against 504 in a buffer.
        module.trace.tracing_time = 0.135f;
        module.trace.sampling_time = 0.001f;
        module.trace.test_par_id[3] = position;
    }
};

TEST_F(ModuleTrace, FillsTheBuffersOfTheApplicationInTurn)
{
    ASSERT_EQ(act(module.head, ncTRACE, ncSTART), action_status::accepted);
    EXPECT_EQ(module.trace.status, 20);
    ASSERT_TRUE(plc.run_until([this] { return module.trace.status == 1; }, 5s));
    EXPECT_EQ(module.command.word, 0);

    ASSERT_EQ(act(module.head, ncTRACE, ncUPLOAD), action_status::accepted);
    // Waiting for the second buffer is enough, because they are filled in turn.
    ASSERT_TRUE(plc.run_until([this] { return buffer[1].state != 0; }, 5s));
    EXPECT_EQ(status.data_length, 60u + 135 * 4);
    EXPECT_EQ(buffer[0].state, 1);
    EXPECT_EQ(buffer[0].length, 504);
    // State 2 marks the buffer with the end of the data, state 1 one after which more follows. The
    // rest is 600 - 504 = 96 bytes.
    EXPECT_EQ(buffer[1].state, 2);
    EXPECT_EQ(buffer[1].length, 600 - 504);
    uint32_t samples = 0;
    std::memcpy(&samples, buffer[0].data, sizeof samples);
    EXPECT_EQ(samples, 135u);
    EXPECT_EQ(module.message.errors, 0) << module.message.shown.number;
}

TEST_F(ModuleTrace, ARestartEndsTheUpload)
{
    ASSERT_EQ(act(module.head, ncTRACE, ncSTART), action_status::accepted);
    ASSERT_TRUE(plc.run_until([this] { return module.trace.status == 1; }, 5s));
    ASSERT_EQ(act(module.head, ncTRACE, ncUPLOAD), action_status::accepted);
    ASSERT_TRUE(plc.run_until([this] { return buffer[0].state != 0; }, 5s));
    ASSERT_EQ(act(first.head, ncNETWORK, ncINIT_WITHOUT_DOWNLOAD), action_status::accepted);
    // Gives both buffers back, so that the upload can't be held up merely by a lack of room.
    buffer[0].state = buffer[1].state = 0;
    ASSERT_TRUE(plc.run_until([this] { return first.network.initialised != 0; }, 20s));
    EXPECT_EQ(status.error, error::cyclic_frames_missing);
    LongRead read; // others may read data blocks again
    first.service.data_address = &read.list;
    ASSERT_EQ(act(first.head, ncPAR_LIST, ncREAD), action_status::accepted);
    EXPECT_TRUE(plc.run_until([&] { return read.list.processed != 0; }, 10s));
}

TEST_F(ModuleTrace, WithoutBuffersAnUploadEndsWithAnError)
{
    // One missing buffer of the two is enough for the error. It appears in the upload status and
    // also as a message of the module.
    control.buffer[1] = nullptr;
    ASSERT_EQ(act(module.head, ncTRACE, ncUPLOAD), action_status::accepted);
    plc.run(100ms);
    EXPECT_EQ(status.error, error::block_buffer_address_zero);
    EXPECT_EQ(module.message.shown.number, error::block_buffer_address_zero);
}

TEST_F(ModuleTrace, AnUploadThatCannotBePostedEndsWithAnError)
{
    plc.fail("RtkWriteFifo", 3333);
    ASSERT_EQ(act(module.head, ncTRACE, ncUPLOAD), action_status::accepted);
    plc.run(100ms);
    EXPECT_EQ(status.error, error::idle_message_failed);
}

TEST_F(ModuleTrace, ExcludesTheMultiAxisTrace)
{
    // Replaces the short time of the fixture, so the module still occupies the recorder of gAxis1
    // when the multi-axis trace asks for it.
    module.trace.tracing_time = 100;
    ASSERT_EQ(act(module.head, ncTRACE, ncSTART), action_status::accepted);
    plc.run(300ms);
    configure(0.01f);
    ASSERT_EQ(act(trace->head, ncTRACE, ncSTART), action_status::accepted);
    plc.run(100ms);
    EXPECT_EQ(trace->message.shown.number, error::trace_point_object_busy);
    ASSERT_EQ(act(module.head, ncTRACE, ncSTOP), action_status::accepted);
    // Once stopped, the recorder is free for others, although nobody has uploaded its data.
    ASSERT_TRUE(plc.run_until([this] { return module.trace.status == 1; }, 5s));
    act(trace->head, ncMESSAGE, ncACKNOWLEDGE);
    EXPECT_TRUE(record());
    EXPECT_EQ(trace->message.errors, 0) << trace->message.shown.number;
}

TEST(NetworkTraceOnTheBus, BecomesAModule)
{
    Controller plc;
    plc.bus("IF1", 2ms).drive(3);
    test_support::NetworkConfiguration network;
    network.powerlink = {test_support::named_interface<nc_cfg_plk_if>("IF1")};
    plc.add(network.module());
    plc.add(test_support::deployment_table("NCMAP", {test_support::axis_attributes("gAxis1", 3)}));
    plc.load({"DRX40MAN"});
    plc.start();
    auto& global = *plc.nc<ncNET_GLOBAL>(0x8000, 1, nc_object_type::manager, 1);
    std::strcpy(global.save.name, "01142530$h");
    nc_object* const object = global.head.nc_object;
    ASSERT_EQ(object->action_table->ncaction_hw(object, ncNET_TRACE, ncSAVE), action_status::accepted);
    ASSERT_TRUE(plc.run_until([&] { return global.save.done; }, 120s)) << global.save_error.number;

    const auto* const image = static_cast<const uint8_t*>(plc.modules().find("01142530$h")->image);
    const auto bytes = [image](size_t at, size_t count) {
        return std::vector<int>(image + at, image + at + count);
    };
    // The head of the module has the high byte first: 0x0948 is 2376, and 0x0934 below is 2356.
    EXPECT_THAT(bytes(14, 4), testing::ElementsAre(0, 0, 0x09, 0x48)); // with 100 entries of one drive
    EXPECT_THAT(bytes(44, 4), testing::ElementsAre(0, 0, 0x09, 0x34));
    EXPECT_THAT(bytes(76, 12), testing::ElementsAre(0x1E, 0x80, 0, 0, 0, 2, 0, 0, 0x52, 0x40, 0, 0));
    EXPECT_EQ(std::memcmp(image + 88, "MTrcBinDat01", 12), 0);
    // From offset 88 on, the module contains the same header as a file, and these are its bytes 16
    // to 25. Here the low byte comes first: 0x40 0x52, where the head of the module above has 0x52
    // 0x40.
    EXPECT_THAT(bytes(88 + 16, 10), testing::ElementsAre(0, 0x80, 0x30, 0, 0x40, 0x52, 1, 0, 1, 0));
}

// These drives don't record anything. They answer with the parameters that a test has set, so the
// test decides when a recorder is running and when it has finished.
struct TracesOnTheBus : testing::Test
{
    Controller plc;
    PlkBus& bus = plc.bus("IF1", 1ms);
    std::vector<DRX40AXIS_typ*> axes;
    MultiAxTrace* trace = nullptr;

    // With status 1 a recorder looks finished right away, with 2 it goes on recording until the
    // test changes the parameter. It has to be set before the controller starts. An ASSERT that
    // fails in here leaves only this function, not the test.
    void start(uint8_t recorder_status)
    {
        for (uint16_t node = 1; node <= 2; ++node) {
            bus.drive(node).set<uint8_t>(parid::trace_status, recorder_status);
            axes.push_back(&powerlink_axis(plc, "gAxis" + std::to_string(node), bus, node));
        }
        plc.load({"DRX40MAN"});
        plc.start();
        ASSERT_TRUE(plc.run_until(
            [&] { return axes[0]->network.initialised != 0 && axes[1]->network.initialised != 0; }, 60s));
        trace = plc.nc<MultiAxTrace>(0x8000, 1, nc_object_type::multi_axis_trace, 1);
        trace->config = {.tracing_time = 1, .sampling_time = 0.001f};
        for (unsigned i = 0; i < 2; ++i)
            trace->config.channel[i] = {&axes[i]->head, position};
    }
    uint16_t act(uint16_t action) const
    {
        nc_object* object = trace->head.nc_object;
        return object->action_table->ncaction_hw(object, ncTRACE, action);
    }
};

TEST_F(TracesOnTheBus, RecordingsAreJoined)
{
    // Different letters and lengths show both the order of the drives and the exact seam. The
    // contents aren't real recordings, so the file can match only if the blocks are appended
    // unchanged behind the header of 144 bytes.
    const std::string recording[2] = {std::string(1000, 'a'), std::string(252, 'b')};
    for (uint16_t node = 1; node <= 2; ++node)
        bus.drive(node).block(parid::trace_data) = recording[node - 1];
    start(1);
    std::strcpy(trace->save.name, "joined");
    std::strcpy(trace->save.device, "USER");
    trace->save.storage_kind = storage_kind::file;
    ASSERT_EQ(act(ncSTART_AND_SAVE), action_status::accepted);
    ASSERT_TRUE(plc.run_until([this] { return trace->save.done || trace->save.error; }, 10s));
    EXPECT_EQ(plc.files().read("joined.bin").substr(144), recording[0] + recording[1])
        << trace->message.shown.number;
}

/// A drive drops out while it records: its recorder is given back, the others end.
TEST_F(TracesOnTheBus, ALostDriveEndsTheTrace)
{
    start(2);
    ASSERT_EQ(act(ncSTART), action_status::accepted);
    ASSERT_TRUE(plc.run_until([this] { return trace->status == 2; }, 5s));
    bus.drive(2).power_off();
    plc.run(5s);
    EXPECT_GE(bus.drive(1).written(parid::trace_command), 3) << "stop, start and stop again";
    // Drive 1 would report recording for ever. Only now can its recorder be seen as stopped, which
    // the end of the whole trace depends on.
    bus.drive(1).set<uint8_t>(parid::trace_status, 1);
    ASSERT_TRUE(plc.run_until([this] { return trace->status <= 1; }, 5s));
    EXPECT_NE(trace->message.errors, 0);
    bus.drive(2).power_on();
    EXPECT_TRUE(plc.run_until([this] { return axes[1]->network.initialised != 0; }, 60s));
}

/// The drive is lost while its recorder waits for somebody who reads data blocks of the drive.
TEST_F(TracesOnTheBus, ALostDriveEndsWhatItsRecorderWaitsFor)
{
    start(2);
    LongRead read;
    axes[1]->service.data_address = &read.list;
    nc_object* const axis = axes[1]->head.nc_object;
    ASSERT_EQ(axis->action_table->ncaction_hw(axis, ncPAR_LIST, ncREAD), action_status::accepted);
    plc.run(20ms);
    ASSERT_EQ(act(ncSTART), action_status::accepted);
    plc.run(200ms);
    // As in the test with the restart: the reading must still be going on, or the recorder of the
    // second drive has nothing to wait for.
    ASSERT_EQ(read.list.processed, 0u);
    bus.drive(2).power_off();
    // Switching off isn't noticed at once. The wait makes sure that the driver has seen the loss
    // before the other drive reports its end.
    ASSERT_TRUE(plc.run_until([this] { return axes[1]->network.initialised == 0; }, 5s));
    plc.run(5s);
    bus.drive(1).set<uint8_t>(parid::trace_status, 1);
    EXPECT_TRUE(plc.run_until([this] { return trace->status <= 1; }, 5s));
    bus.drive(2).power_on();
    EXPECT_TRUE(plc.run_until([this] { return axes[1]->network.initialised != 0; }, 60s));
}

} // namespace
