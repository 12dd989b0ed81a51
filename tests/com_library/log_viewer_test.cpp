// The log viewer: its life, its filters, its list and its faceplate.

#include "com_library_test.h"
#include "damaged_data.h"
#include "log_viewer/faceplate.h"
#include "runtime/memory_blocks.h"

using namespace test_support;

namespace
{

using Numbers = std::vector<int>;
using JobState = VtComJobRecord::State;

// Runs one viewer whose record and HMI record are PLC variables. Events go through the event
// service into its buffer, and a call of the viewer draws them into the list, newest first.
// Starting and searching need the worker, which is why the helpers below call the viewer more than
// once.
class ComLogViewer : public ComLibraryTest
{
protected:
    using Block = struct VtComLoggerUI;

    // The clock starts at 07:08:07.600 on 6 May 2024, which the test of the event times counts on.
    ComLogViewer() : ComLibraryTest({"VtCom"}, {.start = {2024, 5, 6, 1, 7, 8, 7, 600, 0}})
    {
        viewer.UIConnect = &hmi;
        // Twenty rows, and no rows that two neighbouring pages share.
        viewer.UISetup = {20, 0};
    }

    void enable()
    {
        viewer.Enable = true;
        // The first call gives the start to the worker and the second finds it done. The wait
        // fails if the worker is held or refuses the job.
        call(viewer, 2);
        ASSERT_TRUE(viewer.Active);
    }
    void disable()
    {
        viewer.Enable = false;
        // One call is enough only while no job or event delivery still uses the viewer; otherwise
        // it would be stopping instead of idle.
        call(viewer);
        ASSERT_EQ(viewer.Internal.state, JobState::idle);
    }
    /// Lets the events be delivered and the list be drawn.
    void show()
    {
        // The order matters: the event task has to fill the buffer before the viewer is called to
        // draw it.
        plc.cycles(1);
        call(viewer);
    }
    /// Sends errors with these numbers.
    void send_numbers(int first, int last)
    {
        // The error number is the low 16 bits of the status, so 0xC0920000 + 7 shows up as error
        // 7.
        for (int number = first; number <= last; ++number)
            send_event(0xC0920000 + number);
        show();
    }
    void search(const std::string& text)
    {
        set_text(hmi.SearchFilter, text);
        // A search takes three calls with a free worker: two show REFRESH and the third shows the
        // result.
        call(viewer, 3);
    }
    void press(std::initializer_list<uint8_t*> buttons)
    {
        // Sets all given buttons before a single call, so that their effects are combined. The
        // viewer itself must take the buttons back, which the check after the call makes sure of.
        for (uint8_t* button : buttons)
            *button = true;
        call(viewer);
        EXPECT_FALSE(list.PageUp || list.PageDown || list.StepUp || list.StepDown);
    }
    /// Returns the error numbers of all rows that are not empty.
    Numbers rows() const
    {
        // The list keeps its unused rows at the end of fixed arrays, so a row counts as used as
        // soon as its status, message or component is set.
        Numbers numbers;
        for (int row = 0; row < com_logger_rows; ++row)
            if (list.StatusID[row] || list.Message[row][0] || list.Component[row][0])
                numbers.push_back(list.ErrorNumber[row]);
        return numbers;
    }
    std::string query(const char* text) { return framework.faceplates().query("Task_Viewer", text); }

    // The name of this variable decides the name of the component: Task:Viewer registers as
    // Task_Viewer.
    Block& viewer = plc.variable<Block>("Task:Viewer");
    VtComLoggerUIConnectType& hmi = plc.variable<VtComLoggerUIConnectType>("Task:Hmi");
    VtComLoggerUILoggerListType& list = hmi.List;
};

// ---- life

TEST_F(ComLogViewer, RegistersUnderItsNameAndLeavesNothingBehind)
{
    VtComIdentType machine = link_to(component("Machine"));
    // Counted after Machine exists, so that only what the viewer itself takes is measured in each
    // round.
    const size_t blocks = platform::live_memory_blocks().size();
    // Goes from a link to none and back, to show that each start reads VtLink anew and that the
    // name is free again after each stop.
    for (VtComIdentType* link : {&machine, static_cast<VtComIdentType*>(nullptr), &machine}) {
        viewer.VtLink = link;
        enable();
        EXPECT_EQ(parent_of("Task_Viewer"), link ? "Machine" : "vorta.Com.Main");
        EXPECT_TRUE(framework.faceplates().has_connection("Task_Viewer"));
        send_numbers(1, 3);
        disable();
        EXPECT_EQ(parent_of("Task_Viewer"), "no component");
        EXPECT_FALSE(framework.faceplates().has_connection("Task_Viewer"));
        EXPECT_FALSE(viewer.Active || viewer.Info.CurrentBufferEntries || list.StatusID[0] || list.RangeEnd);
        EXPECT_EQ(platform::live_memory_blocks().size(), blocks);
    }
    // Machine has outlived the viewers that were linked to it.
    EXPECT_EQ(parent_of("Machine"), "no parent");
}

TEST_F(ComLogViewer, WaitsForGoodInputs)
{
    // Both inputs are bad at first. The missing UIConnect is reported before the link, whose check
    // does not match its address.
    VtComIdentType link{5000, 5000};
    viewer.VtLink = &link;
    viewer.UIConnect = nullptr;
    viewer.Enable = true;
    call(viewer);
    EXPECT_EQ(viewer.StatusID, vtCOM_ERR_MISSING_UICONNECT);
    viewer.UIConnect = &hmi;
    call(viewer);
    EXPECT_EQ(viewer.Info.Diag.StatusID.ID, vtCOM_ERR_VTLINK_CORRUPT);
    EXPECT_EQ(viewer.Internal.state, JobState::idle);

    viewer.VtLink = nullptr;
    viewer.BufferSize = 1000;
#ifndef __SANITIZE_ADDRESS__ // the sanitizer gives objects their memory
    // Each failed start leaves the viewer idle, so with Enable still TRUE the next call tries
    // again from the beginning.
    platform::limit_memory(0);
    call(viewer);
    platform::limit_memory(UINT64_MAX);
    EXPECT_EQ(viewer.StatusID, vtCOM_ERR_ACTIVATION);
#endif
    plc.fail("RtkCreateCriticalSection", platform::status::out_of_memory);
    call(viewer);
    EXPECT_EQ(viewer.StatusID, vtCOM_ERR_ACTIVATION);
    EXPECT_EQ(viewer.Internal.state, JobState::idle);

    // A refused job is no error: the viewer asks again, and so becomes active one call later than
    // usual.
    framework.worker().refuses_next_job = true;
    call(viewer, 2);
    EXPECT_FALSE(viewer.Active || viewer.Error);
    call(viewer);
    EXPECT_TRUE(viewer.Active);
}

TEST_F(ComLogViewer, ReportsChangedInputsAndGoesOn)
{
    enable();
    VtComIdentType other = link_to(component("Other"));
    viewer.VtLink = &other;
    // The changed link is reported, but the viewer goes on with the one it started with and still
    // shows events.
    send_numbers(1, 1);
    EXPECT_TRUE(viewer.Active && viewer.Error);
    EXPECT_EQ(rows(), Numbers{1});
    // The reset clears the error for one call only, since the cause is still there and the next
    // call finds it again.
    viewer.ErrorReset = true;
    call(viewer);
    EXPECT_FALSE(viewer.Error);
    call(viewer);
    EXPECT_EQ(viewer.StatusID, vtCOM_ERR_VTLINK_CHANGED);

    viewer.UIConnect = nullptr;
    // Clearing at the same time shows that a call without the HMI record works and reports the
    // missing pointer.
    viewer.Clear = true;
    call(viewer);
    EXPECT_EQ(viewer.StatusID, vtCOM_ERR_MISSING_UICONNECT);
    disable();
}

TEST_F(ComLogViewer, NeverStartsWithAFaultyEntryFilter)
{
    VtComIdentType machine = link_to(component("Machine"));
    viewer.VtLink = &machine;
    set_text(viewer.EntryFilter, "123");
    viewer.Enable = true;
    call(viewer, 2);
    // Resetting the error does not let the viewer start, because the text is still wrong. The
    // message is logged once, not again in each call.
    viewer.ErrorReset = true;
    call(viewer);
    EXPECT_EQ(viewer.StatusID, vtCOM_ERR_WRONG_FILTER_STRING);
    EXPECT_FALSE(viewer.Active);
    EXPECT_EQ(occurrences(take_log(), "C0910107"), 1u);
    disable();
    EXPECT_EQ(parent_of("Machine"), "no parent"); // the linked component is not the viewer's to delete
}

TEST_F(ComLogViewer, WorksAlsoWhenItCannotRegister)
{
    VtComIdentType deleted = link_to_deleted_component();
    const auto log_of_a_start = [&] {
        // The log is taken right after the start, so that it holds only what the start has
        // written; what the stop adds is thrown away below.
        enable();
        const std::string log = take_log();
        send_numbers(1, 1);
        EXPECT_EQ(rows(), Numbers{1}) << log;
        disable();
        take_log();
        return log;
    };
    const auto log_without = [&](const char* service) {
        framework.remove(service);
        const std::string log = log_of_a_start();
        framework.restore(service);
        return log;
    };
    // Without one of these services the viewer still starts and shows events. The first three cost
    // it a log line, the missing faceplate service does not.
    EXPECT_EQ(log_without("vorta.Com.PVName"), "C09003E9 by vorta.LoggerUI: -, vorta.Com.PVName\n");
    EXPECT_EQ(log_without("vorta.Com.Factory"),
              "C09003E9 by vorta.Component.Activate: -, vorta.Com.Factory\n");
    EXPECT_EQ(log_without("vorta.Com.Main"), "C09003E9 by vorta.Component.Activate: -, vorta.Com.Main\n");
    EXPECT_EQ(log_without("vorta.Faceplate"), "");

    // The number in the log is C09003F3 as a signed value. With the attachment refused, no
    // component may be left behind.
    framework.factory().refuse_next().attach = true;
    EXPECT_EQ(log_of_a_start(),
              "C09003F3 by vorta.Component.Activate: -1064303629, Task_Viewer, vorta.Com.Main\n");
    EXPECT_EQ(parent_of("Task_Viewer"), "no component");

    // Two failures in a row: the link is bad, so the viewer turns to the main component, where its
    // name is already taken by another one.
    viewer.VtLink = &deleted;
    component("Task_Viewer", "vorta.Com.Main");
    EXPECT_EQ(log_of_a_start(), "C0910005 by vorta.Component.Activate: -\n"
                                "C09003F7 by vorta.Com.Main: -, Task_Viewer, vorta.Com.Main\n");
    // The component of the same name was not made by the viewer, so the stop must leave it in the
    // tree.
    EXPECT_EQ(parent_of("Task_Viewer"), "vorta.Com.Main");
}

TEST_F(ComLogViewer, StaysEmptyWithoutTheEventService)
{
    framework.remove("vorta.Com.Event");
    enable();
    send_numbers(1, 1);
    EXPECT_EQ(rows(), Numbers{});
    EXPECT_FALSE(viewer.Error);
    disable();
}

TEST_F(ComLogViewer, TellsTheElementsOfAnArrayApart)
{
    Block* const viewers = plc.array<Block>("Viewers", 2);
    // This one lies on the test's stack, outside any PLC variable, so no variable name can be
    // found for it.
    Block no_variable{};
    for (Block* block : {&viewers[0], &viewers[1], &no_variable}) {
        *block = {.UIConnect = &hmi, .Enable = true};
        call(*block, 2);
    }
    // The second element gets an offset after the name of the array. The block outside any
    // variable falls back to the name of its type, which is logged.
    for (const char* name : {"Viewers", "Viewers+316", "VtComLoggerUI"})
        EXPECT_EQ(parent_of(name), "vorta.Com.Main") << name;
    EXPECT_EQ(take_log().substr(0, 26), "C0900641 by vorta.LoggerUI");
}

TEST_F(ComLogViewer, StopsOnlyWhenTheWorkerIsDoneWithIt)
{
    // In both cases the worker has a job of the viewer when Enable is taken away: once the start,
    // once a search.
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"start", [&] { viewer.Enable = true; }},
        {"search", [&] { enable(), set_text(hmi.SearchFilter, "Axis1"); }},
    };
    for (const auto& [name, prepare] : cases) {
        prepare();
        hold_worker();
        call(viewer);
        viewer.Enable = false;
        call(viewer, 2);
        // A stop that has begun is carried through. The viewer does not go back to active, and
        // only after it is idle can Enable start it again.
        viewer.Enable = true; // too late
        call(viewer);
        EXPECT_EQ(viewer.Internal.state, JobState::stopping) << name;
        release_worker();
        call(viewer);
        EXPECT_EQ(viewer.Internal.state, JobState::idle) << name;
        // The stop also empties the search text, so the next start does not begin with an old
        // search.
        EXPECT_EQ(hmi.SearchFilter[0], 0) << name;
        EXPECT_EQ(parent_of("Task_Viewer"), "no component") << name;
        EXPECT_FALSE(framework.faceplates().has_connection("Task_Viewer")) << name;
    }

    enable();
    // The factory cannot delete the component yet, so the viewer stays in stopping and tries again
    // in the next call.
    framework.factory().refuse_next().deletion_is_pending = true;
    viewer.Enable = false;
    call(viewer);
    EXPECT_EQ(viewer.Internal.state, JobState::stopping);
    disable();
    EXPECT_EQ(parent_of("Task_Viewer"), "no component");
}

TEST_F(ComLogViewer, EndsWhatARecordThatWasOverwrittenHasLeft)
{
    const size_t blocks = platform::live_memory_blocks().size();
    enable();
    hold_worker();
    search("Axis1");
    // Overwrites the record in the middle of a search, so it forgets the object that the held
    // worker is still using.
    viewer = {.UIConnect = &hmi, .Enable = true}; // the program starts anew
    call(viewer, 2);
    // While the old object is in use the new start has to wait, and that is not an error.
    EXPECT_FALSE(viewer.Active || viewer.Error);
    release_worker();
    enable();
    EXPECT_EQ(take_log(), ""); // its name is free again
    send_numbers(1, 30);
    EXPECT_EQ(rows().size(), 20u); // the default of the set-up

    // A state that does not exist is treated like a record with nothing in it: the viewer drops
    // its object and can be enabled again.
    viewer.Internal.state = JobState{9};
    call(viewer);
    EXPECT_FALSE(viewer.Active || viewer.Internal.object);
    enable();
    disable();
    EXPECT_EQ(parent_of("Task_Viewer"), "no component");
    // Neither the overwritten record nor the broken state may have cost a memory block.
    EXPECT_EQ(platform::live_memory_blocks().size(), blocks);
}

TEST_F(ComLogViewer, MayBeDisabledInTheMiddleOfADelivery)
{
    enable();
    // The hook runs while the event task is turning an event into text, so the viewer is disabled
    // when its buffer is in use.
    plc.before("evdescGetFromEventId", 1, [&] {
        viewer.Enable = false;
        // The program goes on calling the viewer after the hook, which is how it gets from
        // stopping to idle without a call in the test.
        plc.program(1, [&] { plc.call(viewer); });
        plc.run(std::chrono::milliseconds(5));
        EXPECT_EQ(viewer.Internal.state, JobState::stopping); // the ring is still there for this event
    });
    send_event(1);
    plc.run(std::chrono::milliseconds(10));
    EXPECT_EQ(viewer.Internal.state, JobState::idle);
}

// ---- the list

TEST_F(ComLogViewer, KeepsTheLatestEvents)
{
    viewer.BufferSize = 3;
    viewer.UISetup = {2, 0};
    enable();
    show();
    // An empty buffer shows as the full range, not as a division by zero entries.
    EXPECT_EQ(std::pair(list.RangeStart, list.RangeEnd), std::pair(0.f, 100.f));
    // Four events in a buffer of three: 1 is lost, and the rows show 4 and 3. One of the three
    // entries lies below the view, so the range starts at 33.33.
    send_numbers(1, 4);
    EXPECT_EQ(rows(), (Numbers{4, 3}));
    EXPECT_EQ(viewer.Info.CurrentBufferEntries, 3);
    EXPECT_NEAR(list.RangeStart, 33.33, 0.01);
    EXPECT_EQ(list.RangeEnd, 100);
    // A page would be two rows, but the view stops at the end of the buffer and moves only from 4
    // to 3.
    press({&list.PageDown});
    EXPECT_EQ(rows(), (Numbers{3, 2}));
    EXPECT_EQ(list.RangeStart, 0);
    EXPECT_NEAR(list.RangeEnd, 66.67, 0.01);

    hmi.Clear = true;
    call(viewer, 2);
    EXPECT_EQ(rows(), Numbers{});
    EXPECT_EQ(viewer.Info.CurrentBufferEntries, 0);
    // The two clear inputs count as one signal. It was already TRUE, so event 5 stays until both
    // have been FALSE.
    viewer.Clear = true; // no edge while the other one is TRUE
    send_numbers(5, 5);
    EXPECT_EQ(rows(), Numbers{5});
    viewer.Clear = hmi.Clear = false;
    call(viewer);
    viewer.Clear = true;
    call(viewer);
    EXPECT_EQ(rows(), Numbers{});
}

TEST_F(ComLogViewer, OnlyCountsWhenItHasNoRows)
{
    // With no rows and an overlap of five, the size of a page would be negative; the buttons must
    // still do no harm.
    viewer.UISetup = {0, 5};
    enable();
    send_numbers(1, 10);
    for (uint8_t* button : {&list.StepDown, &list.PageUp, &list.PageDown, &list.StepUp}) {
        press({button});
        EXPECT_EQ(rows(), Numbers{});
    }
    EXPECT_EQ(viewer.Info.CurrentBufferEntries, 10);
}

TEST_F(ComLogViewer, NeedsNoMoreMemoryInAFloodOfEvents)
{
    // Asks for more rows than the list has; 20 are drawn.
    viewer.UISetup = {50, 0};
    enable();
    const size_t blocks = platform::live_memory_blocks().size();
    // With the event task held the queue can only fill up. One event more than it can take is
    // sent, and the oldest is the one that is dropped.
    plc.hold(platform::EventService::task_name);
    const auto first = make_event(1);
    diagnostics().sendEvent(first);
    send_numbers(1, platform::EventService::queue_size);
    // The count is 2 only if the test's own reference and the one just taken are left, so the
    // queue has given up its reference.
    EXPECT_EQ(first->acquire(), 2); // the queue has dropped it
    first->release();
    plc.release(platform::EventService::task_name);
    show();
    EXPECT_EQ(viewer.Info.CurrentBufferEntries, 100);
    EXPECT_EQ(rows().size(), 20u);
    EXPECT_EQ(rows().front(), 1000);
    // Taken before the flood and again after it: the buffer reuses its entries instead of asking
    // for more memory.
    EXPECT_EQ(platform::live_memory_blocks().size(), blocks);
}

TEST_F(ComLogViewer, ShowsAnEventWithTheTimeAtWhichItWasMade)
{
    using namespace std::chrono_literals;
    enable();
    // Brings the clock to exactly 100 ms after its start, so the event is made at 07:08:07.700.
    plc.run(100ms - plc.clock().now());
    const auto event = make_event(0xC0910101, "Axis1");
    event->attach(7201L);
    event->attach("cfg.xml");
    plc.run(1500ms); // the clock shows 07:08:09.200
    diagnostics().sendEvent(event);
    show();
    // This is 07:08:07 of that day in seconds since 1970. The time of sending, 1.5 s later, would
    // give 1714979289.
    EXPECT_EQ(list.Time[0].DateTime, 1714979287u);
    EXPECT_NEAR(list.Time[0].Microseconds, 700'000, 999);
    EXPECT_EQ(list.StatusID[0], vtCOM_ERR_FILE_SYSTEM);
    // The parts of 0xC0910101: the low word 0x0101 is 257, the 12 bits above it, 0x091, are 145,
    // and the top two bits are 3.
    EXPECT_EQ(list.ErrorNumber[0], 257);
    EXPECT_EQ(list.Facility[0], 145);
    EXPECT_EQ(list.Severity[0], 3);
    EXPECT_STREQ(list.Component[0], "Axis1");
    EXPECT_EQ(occurrences(list.Message[0], "cfg.xml"), 1u);
}

TEST_F(ComLogViewer, CutsTextsToTheRoomThatThereIs)
{
    // One entry only, so each event overwrites the last and a remainder of a longer text would
    // show.
    viewer.BufferSize = 1;
    enable();
    // Origin and message share 248 characters: 5 + 243, then 247 + 1, then nothing is left for the
    // message. The list shows at most 50 characters of the origin.
    for (const auto& [origin, message] :
         {std::pair{5u, 243u}, {247u, 1u}, {248u, 0u}, {249u, 0u}, {300u, 0u}}) {
        const auto event = make_event(0x409003E7, std::string(origin, 'o'));
        event->attach(std::string(400, 'm').c_str());
        diagnostics().sendEvent(event);
        show();
        EXPECT_EQ(list.Component[0], std::string(std::min(origin, 50u), 'o'));
        EXPECT_EQ(list.Message[0], std::string(message, 'm')) << origin;
    }
    send_numbers(1, 1);
    // When the description cannot be fetched, the event still gets its row, and the text of the
    // event before must not appear in it.
    plc.fail("evdescGetFromEventId", 1);
    send_numbers(2, 2);
    EXPECT_EQ(rows(), Numbers{2});
    EXPECT_STREQ(list.Message[0], "");
}

TEST_F(ComLogViewer, PagesThroughTheBuffer)
{
    // Twenty rows with five of them shared, so a page moves the view by 15.
    viewer.UISetup = {20, 5};
    enable();
    send_numbers(1, 50);
    // Presses the buttons and returns how many entries lie above the view: entry 50 is the newest,
    // so a first row of 35 means 15.
    const auto offset_after = [&](std::initializer_list<uint8_t*> buttons, int times = 1) {
        for (; times > 0; --times)
            press(buttons);
        return 50 - list.ErrorNumber[0];
    };
    EXPECT_EQ(offset_after({&list.StepUp}), 0);
    EXPECT_EQ(offset_after({&list.PageDown}), 15);
    // Entries 35 to 16 are in view. 15 of 50 lie below them and 15 above, which gives 30 and 70
    // percent.
    EXPECT_EQ(std::pair(list.RangeStart, list.RangeEnd), std::pair(30.f, 70.f));
    // The last possible offset is 50 - 20 = 30, so that the view stays full; further steps down
    // change nothing.
    EXPECT_EQ(offset_after({&list.PageDown}), 30);
    EXPECT_EQ(offset_after({&list.PageDown, &list.StepDown}), 30);
    EXPECT_EQ(std::pair(list.RangeStart, list.RangeEnd), std::pair(0.f, 40.f));
    EXPECT_EQ(offset_after({&list.PageUp}), 15);
    // Buttons pressed together are added up: 15 - 15 + 1 = 1.
    EXPECT_EQ(offset_after({&list.PageUp, &list.StepDown}), 1);
    EXPECT_EQ(offset_after({&list.StepDown}, 9), 10);
    // The sum is limited, not each step: 10 - 15 + 1 = -4 becomes 0. Limiting after the page would
    // give 1.
    EXPECT_EQ(offset_after({&list.PageUp, &list.StepDown}), 0);

    EXPECT_EQ(offset_after({&list.StepDown}, 10), 10);
    // The offset grows with the new entries, from 10 to 13, so the view does not slide while
    // someone is reading.
    send_numbers(51, 53); // the same entries stay in view
    EXPECT_EQ(list.ErrorNumber[0], 40);
    press({&list.StepUp});
    EXPECT_EQ(list.ErrorNumber[0], 41);

    disable();
    // An overlap larger than the list would leave a page of less than one row.
    viewer.UISetup = {5, 9}; // a page is then one row
    enable();
    send_numbers(1, 50);
    EXPECT_EQ(offset_after({&list.PageDown}), 1);
}

TEST_F(ComLogViewer, MovesOnWhenItsEntriesLeaveTheBuffer)
{
    viewer.BufferSize = 10;
    viewer.UISetup = {3, 0};
    enable();
    send_numbers(1, 10);
    press({&list.StepDown});
    const auto range = [&] { return std::pair(list.RangeStart, list.RangeEnd); };
    // The view holds 9, 8 and 7 of ten entries: six lie below it and one above.
    EXPECT_EQ(range(), std::pair(60.f, 90.f));
    // The three new entries push the view back to offset 4. The same rows stay, with three entries
    // below them.
    send_numbers(11, 13);
    EXPECT_EQ(rows(), (Numbers{9, 8, 7}));
    EXPECT_EQ(range(), std::pair(30.f, 60.f));
    // The buffer now holds 30 to 21, so the old rows are gone. The view stops at the last possible
    // offset, 7, with nothing below it.
    send_numbers(14, 30);
    EXPECT_EQ(rows(), (Numbers{23, 22, 21}));
    EXPECT_EQ(range(), std::pair(0.f, 30.f));

    // A search reaches further back than the window.
    press({&list.PageUp});
    press({&list.PageUp});
    search("ErrorNumber=21");
    EXPECT_EQ(rows(), Numbers{21});
    // Event 31 pushes 21 out of the buffer, and with it the only hit.
    send_numbers(31, 31);
    EXPECT_EQ(rows(), Numbers{});
}

// ---- filters

TEST_F(ComLogViewer, FiltersEventsAndRowsAlike)
{
    // Sent in this order and shown in reverse, which gives 150, 15, 1, 2, 257 when everything
    // passes.
    const std::pair<uint32_t, const char*> events[] = {
        {0xC0910101, "Axis1"}, {0x80920002, "Axis2"}, {0x40000001, "Axis1"},
        {0x0062000F, "Axis2"}, {0xC0910096, "Axis1"},
    };
    // Single values of one tag add up, while a second range replaces the first: of 1-5 and 10-20
    // only the latter counts. A range and single values must both hold, as must different tags, so
    // 1-15 with 15 and 150 leaves 15.
    const std::pair<const char*, Numbers> cases[] = {
        {"", {150, 15, 1, 2, 257}},
        {",,", {150, 15, 1, 2, 257}},
        {"Axis2", {15, 2}},
        {"Component=Axis2,Axis1,", {150, 15, 1, 2, 257}},
        {"Component=", {}},
        {"axis2", {}},
        {"ErrorNumber=1,ErrorNumber=2", {1, 2}},
        {"ErrorNumber=1-5,ErrorNumber=10-20", {15}},
        {"ErrorNumber=1-15,ErrorNumber=15,ErrorNumber=150", {15}},
        {"ErrorNumber=-5-10", {1, 2}},
        {"ErrorNumber=-5", {}},
        {"StatusID=-1064238847", {257}},
        {"StatusID=-2147483648--1", {150, 2, 257}},
        {"Severity=WARNING,Severity=SUCCESS", {15, 2}},
        {"Severity=INFORMATIONAL", {1}},
        {"Severity=Error", {}},
        {"Facility=VORTA_CORE,Facility=UNKNOWN", {150, 15, 257}},
        {"ErrorNumber=100-200,Severity=ERROR,Axis1", {150}},
    };
    for (const auto& [text, passing] : cases)
        for (const bool on_arrival : {true, false}) {
            set_text(viewer.EntryFilter, on_arrival ? text : "");
            enable();
            for (const auto& [id, from] : events)
                send_event(id, from);
            plc.cycles(1);
            search(on_arrival ? "" : text);
            EXPECT_EQ(rows(), passing) << text;
            // The entry filter keeps events out of the buffer, whereas a search only hides rows
            // and leaves all five entries counted.
            EXPECT_EQ(viewer.Info.CurrentBufferEntries, on_arrival ? passing.size() : 5) << text;
            disable();
        }
}

TEST_F(ComLogViewer, NamesTheErrorInAFilterText)
{
    // In the last case 99 commas make 99 empty items. The item after them is not split any more,
    // so its value is "1,2" and not a number.
    const std::pair<std::string, std::string> cases[] = {
        {"ErrorNumber=5=6", "expected (,) or (-) after value, found (=)"},
        {"Axis1,123", "single string without tag should be a component name and not a number"},
        {"errornumber=5", "tag name not valid"},
        {"ErrorNumber =5", "tag name not valid"},
        {"ErrorNumber=10-", "invalid range, missing max value"},
        {"ErrorNumber=-", "invalid range, missing max value"},
        {"ErrorNumber=20-10", "invalid range, min is grater than max"},
        {"ErrorNumber=a-b", "invalid range, min or max is not a numbe"},
        {"ErrorNumber=abc,123", "invalid value (not a number)"},
        {"ErrorNumber=", "invalid value (not a number)"},
        {"StatusID=0xC0910107", "invalid value (not a number)"},
        {std::string(99, ',') + "StatusID=1,2",
         "invalid value (not a number)"}, // the last item keeps the rest
    };
    enable();
    for (const auto& [text, error] : cases) {
        search(text);
        EXPECT_EQ(hmi.Status, vtCOM_LOGGERUI_ERROR) << text;
        EXPECT_EQ(take_log(), "C0910107 by VtComLoggerUI: -, " + error + "\n") << text;
        EXPECT_EQ(rows(), Numbers{}) << text;
    }
    // A faulty search is shown in the HMI status and the log, not as an error of the block.
    EXPECT_FALSE(viewer.Error);
}

TEST_F(ComLogViewer, TakesTheEventsOfItsScope)
{
    component("Spindle", "Axis1");
    component("Axis1", "Machine");
    Component machine = component("Machine");
    VtComIdentType link = link_to(machine);
    viewer.VtLink = &link;
    const auto rows_after_events = [&] {
        send_event(1, "Machine");
        send_event(2, "Spindle");
        send_event(3, "Stranger");
        send_event(4);
        show();
        return rows();
    };
    // The text names all three origins, so what is missing from the rows was kept out by the scope
    // and not by the filter.
    set_text(viewer.EntryFilter, "Machine,Spindle,Stranger");
    enable();
    // Without a branch scope only Machine's own events count. Event 4, sent without naming an
    // origin, passes in both scopes.
    EXPECT_EQ(rows_after_events(), (Numbers{4, 1}));
    disable();
    viewer.Scope = vtCOM_CONFIG_SCOPE_BRANCH;
    enable();
    // Spindle is below Axis1, which is below Machine, so the branch reaches over more than one
    // level.
    EXPECT_EQ(rows_after_events(), (Numbers{4, 2, 1}));

    // With the linked component gone there is no scope left to check, and the event of Stranger is
    // taken too.
    framework.factory().deleteRegistry(machine);
    send_event(5, "Stranger");
    show();
    EXPECT_EQ(rows().front(), 5);
}

TEST_F(ComLogViewer, SearchesOnTheWorker)
{
    viewer.UISetup = {3, 0};
    enable();
    send_numbers(1, 6);
    set_text(hmi.SearchFilter, "ErrorNumber=3-5");
    for (int i = 0; i < 2; ++i) {
        call(viewer);
        EXPECT_EQ(hmi.Status, vtCOM_LOGGERUI_REFRESH);
    }
    call(viewer);
    EXPECT_EQ(hmi.Status, vtCOM_LOGGERUI_IDLE);
    // The rows are filled with hits from further back: 6 is skipped, and 5, 4 and 3 take its
    // place.
    EXPECT_EQ(rows(), (Numbers{5, 4, 3}));
    // Paging counts all entries, not just the hits. The view starts at offset 3 with entries 3, 2
    // and 1, of which only 3 passes.
    press({&list.PageDown});
    EXPECT_EQ(rows(), Numbers{3}); // nothing is left of the page before
    press({&list.PageUp});

    // Until the worker has finished, the rows of the old search stay, and a new text waits for the
    // running one to end.
    hold_worker();
    search("ErrorNumber=1");
    search("ErrorNumber=2"); // is taken when the first has ended
    EXPECT_EQ(rows(), (Numbers{5, 4, 3}));
    release_worker();
    call(viewer, 4);
    EXPECT_EQ(rows(), Numbers{2});

    set_text(hmi.SearchFilter, "errornumber=6");
    call(viewer, 2);
    // The wrong text is already on its way, but its error must not remain once the corrected text
    // has been searched.
    search("ErrorNumber=6"); // corrected before the error was shown
    EXPECT_EQ(hmi.Status, vtCOM_LOGGERUI_IDLE);
    EXPECT_EQ(rows(), Numbers{6});

    // The refused search is tried again, so it needs one call more than the three in search.
    framework.worker().refuses_next_job = true;
    search("ErrorNumber=5");
    call(viewer);
    EXPECT_EQ(rows(), Numbers{5});

    framework.worker().aborts_next_job = true;
    search("");
    EXPECT_EQ(hmi.Status, vtCOM_LOGGERUI_ERROR);
}

TEST_F(ComLogViewer, ShowsNothingAfterARejectedSearchUntilItIsReset)
{
    enable();
    // The range is valid and the 7 after it is not. Event 4 would match the range, yet it stays
    // hidden until the reset.
    search("ErrorNumber=1-5,7");
    send_numbers(4, 4);
    EXPECT_EQ(rows(), Numbers{});
    viewer.ErrorReset = true;
    call(viewer);
    send_numbers(5, 6);
    // After the reset the range 1-5 is in force, which hides 6, but the status still shows that
    // the text is wrong.
    EXPECT_EQ(rows(), (Numbers{5, 4})); // the items before the error count
    EXPECT_EQ(hmi.Status, vtCOM_LOGGERUI_ERROR);
}

TEST_F(ComLogViewer, SurvivesMutatedFilterTexts)
{
    const std::string original =
        "ErrorNumber=-5-200,StatusID=-1064238847,Severity=ERROR,Facility=VORTA_CORE,Axis1";
    // A fixed seed gives the same damaged texts in each run, so a failure can be repeated.
    std::mt19937 random(1);
    int rejected = 0;
    for (int round = 0; round < 200; ++round) {
        std::string text = damaged(original, random);
        // Every tenth round the text is made long enough to fill the whole search field.
        while (round % 10 == 0 && text.size() < sizeof hmi.SearchFilter) // so that the field has no NUL
            text += "," + damaged(original, random);
        set_text(viewer.EntryFilter, text);
        viewer.Enable = true;
        call(viewer, 2);
        // What the entry filter decides is the measure for the search below: both must accept or
        // reject the same text.
        const bool accepted = viewer.Active;
        rejected += !accepted;
        disable();

        set_text(viewer.EntryFilter, "");
        enable();
        send_event(0xC0910001, "Axis1");
        search(text);
        ASSERT_EQ(hmi.Status, accepted ? vtCOM_LOGGERUI_IDLE : vtCOM_LOGGERUI_ERROR) << text;
        disable();
        take_log();
    }
    // Guards the test itself: if nearly all texts were accepted or rejected, it would no longer
    // try both ways.
    EXPECT_GT(rejected, 20);
    EXPECT_LT(rejected, 180);
}

// ---- the faceplate

TEST_F(ComLogViewer, TellsItsFaceplateItsTypes)
{
    enable();
    const std::string types = query("FBinit");
    // These counts change with each field or enumerator that is added to the types, and the
    // faceplate's description has to change with them.
    EXPECT_EQ(occurrences(types, "<Element "), 14u);
    EXPECT_EQ(occurrences(types, "<Variable "), 13u);
    EXPECT_EQ(occurrences(types, "<Member "), 29u);
    EXPECT_EQ(occurrences(types, "<Enumerator "), 39u);
    for (
        const char* part :
        {R"(<Element ID="VtComLoggerUI" DT="FB"><Group ID="In"><Variable ID="VtLink" DT="VtComIdentType" Use="par"/>)",
         R"(<Element ID="VtComLoggerUISetupType" DT="struc"><Member ID="LoggerListSize" DT="UINT" Default="20"/>)",
         R"(<Element ID="VtComFacilitiesEnum" DT="enum"><Enumerator ID="vtCOM_FAC_UNDEFINED" Number="-1"/>)",
         R"(<Enumerator ID="vtCOM_ERR_COMPONENT_NOT_FOUND" Number="-1064238840"/></Element>)"})
        EXPECT_EQ(occurrences(types, part), 1u) << part;
    // The query is compared with regard to case, and the unknown text is returned as the detail.
    EXPECT_EQ(query("fbinit"), R"(<Error Text="Unknown Query" Detail="fbinit"/>)");
    EXPECT_EQ(query(nullptr), R"(<Error Text="Query missing" Detail="n/a"/>)");
}

TEST_F(ComLogViewer, TellsItsFaceplateItsValues)
{
    VtComIdentType machine = link_to(component("Machine"));
    viewer.VtLink = &machine;
    enable();
    send_event(0xC0910101, "Machine");
    show();
    // Fills the field to its last byte, with no NUL. The next row has a text too, so reading past
    // the end would show up in the value.
    set_text(list.Component[1], std::string(51, 'c'));
    set_text(list.Component[2], "next");
    std::string values = query("FBcyclic");
    EXPECT_EQ(occurrences(values, "<Element "), 5u);
    EXPECT_EQ(occurrences(values, "<Group "), 33u);
    EXPECT_EQ(occurrences(values, "<Value "), 191u);
    for (
        const std::string& part : Texts{
            R"(<Group ID="Out"><Value Text="TRUE"/><Value Text="FALSE"/><Value Text="0"/><Value Text=""/></Group>)",
            R"(List.StatusID"><Value Text="-1064238847"/>)", R"(List.Time[19]"><Value Text="0"/>)",
            R"(List.Component"><Value Text="Machine"/><Value Text=")" + std::string(51, 'c') + "\"/>",
            R"(<Value Text="0"/><Value Text="100"/></Group>)"})
        EXPECT_EQ(occurrences(values, part), 1u) << part;

    // The query reads the record as it is at that moment, so no call is needed. The two values of
    // the link give way to an error element: 191 - 2 = 189.
    viewer.VtLink = nullptr;
    values = query("FBcyclic");
    EXPECT_EQ(occurrences(values, "<Value "), 189u);
    EXPECT_EQ(
        occurrences(
            values,
            R"(DT="VtComIdentType"><Error Text="Invalid Pointer" Detail="pFB-&#62;VtLink Pointer is 0"/>)"),
        1u);
    viewer.UIConnect = nullptr;
    // Without the HMI record only the 20 values remain that do not depend on it.
    EXPECT_EQ(occurrences(query("FBcyclic"), "<Value "), 20u);

    // A connection whose instance is 0 must be answered with an error text, not followed.
    framework.faceplates().addConnection("Nobody", vorta::webServiceFBVtComLoggerUI, 0);
    EXPECT_EQ(framework.faceplates().query("Nobody", "FBcyclic"),
              R"(<Error Text="Invalid Pointer" Detail="Functionblock Instance Pointer is 0"/>)");
}

} // namespace
