// Reading, explaining and acknowledging errors in a whole controller.

#include "../transfers/two_drives.h"

#include "axis_errors.h"

#include "error_numbers.h"
#include "function_block_ids.h"
#include "nc_interface_calls.h"
#include "selectors.h"

#include <cstring>

namespace services::errors
{

// Lets the blocks that read, explain and collect errors work against emulated drives, from the
// entry of an error until it is acknowledged. Many tests put records straight into the manager's
// list with enter(), then call the blocks again and again until an output appears, since a record
// or text may take several calls. The blocks write texts into buffers owned by the test, often the
// fixture's, so the buffers are checked along with the outputs. Blocks on one axis share its list,
// so an acknowledgement by one shows in the others.
constexpr auto axis_changed_text = "The axis object was changed since last function block call";

class AxisErrors : public transfers::EmulatedDrives
{
protected:
    // Both the entry function and the manager it needs are fetched through ncalloc, so no block
    // has to fail first to produce a record. A failed assertion leaves only this helper; the
    // calling test goes on.
    void enter(DRX40AXIS_typ& axis, nc_err_rec record)
    {
        enter_error_function* enter_record = nullptr;
        MC_NC_LIST* manager = nullptr;
        ncalloc(0x8000, 0xFFFF, 0xFFFF, NCALLOC_ENTER_ERROR_RECORD_FN,
                reinterpret_cast<void**>(&enter_record));
        ncalloc(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST, reinterpret_cast<void**>(&manager));
        ASSERT_EQ(enter_record(manager, &axis, &record), 0);
    }

    // The order matters to the tests: 29208 comes first and is the one with a function block to
    // name, then the axis error 33000, then the warning 1018.
    void enter_one_of_each_kind()
    {
        enter(a, {0, error::axis_changed, fb_id::MC_MoveAbsolute});
        enter(a, {0, 33000, 0});
        enter(a, {0, 1018, 0});
    }

    // Gives one call with the input high and lowers it without a further call. The block sees the
    // low level only when it is called next, so two pulses in a row need a call between them.
    template <class Reader>
    void acknowledge(Reader& reader)
    {
        reader.Acknowledge = true;
        call(reader);
        reader.Acknowledge = false;
    }

    // Rows are 60 columns wide, so the second line of a text starts at text + 60 and the 240 bytes
    // hold four rows. Blocks given this configuration unchanged write to the same buffer.
    ErrorTextConfig into_text()
    {
        return {text_format::terminated_lines, 60, sizeof(text), 0, text, BUILT_IN_ERROR_TEXTS};
    }

    char text[240] = {};
};

TEST_F(AxisErrors, RecordsAreShownOneByOneWithTheirKind)
{
    enter_one_of_each_kind();
    MC_KQ_ReadAxisError_typ reader{.Axis = &a, .Enable = true};
    call(reader);
    // The counters are separate for each kind, so three pending records show as 1, 1, 1 and not as
    // a total of 3.
    EXPECT_EQ(std::tie(reader.FunctionErrorCount, reader.AxisErrorCount, reader.AxisWarningCount),
              std::tuple(1, 1, 1));
    for (const auto& [number, type] : {std::pair{29208, 2}, {33000, 1}, {1018, 0}}) {
        ASSERT_TRUE(call_until([&] { return reader.ErrorRecordValid; }, reader));
        EXPECT_EQ(reader.ErrorRecord.Number, number);
        EXPECT_EQ(reader.ErrorRecord.Type, type);
        // Were the level counted instead of the edge, these five calls would remove the following
        // records too, and the next round would find the wrong number.
        reader.Acknowledge = true; // held: it still counts once
        for (int calls = 0; calls < 5; ++calls)
            call(reader);
        reader.Acknowledge = false;
    }
    // An empty list is a valid result: Valid stays while ErrorRecordValid falls and the record is
    // cleared.
    EXPECT_TRUE(reader.Valid);
    EXPECT_FALSE(reader.ErrorRecordValid);
    EXPECT_EQ(reader.ErrorRecord.Number, 0);
}

TEST(ErrorRecords, HaveTheKindOfTheirNumber)
{
    // Values on both sides of each border: 29200 to 29699 give kind 2, 32768 gives kind 1, and the
    // neighbours 29199, 29700 and 32767 give 0.
    const std::pair<uint16_t, int> borders[] = {{29199, 0}, {29200, 2}, {29699, 2},
                                                {29700, 0}, {32767, 0}, {32768, 1}};
    for (const auto& [number, type] : borders)
        EXPECT_EQ(error_record_of({.number = number}).Type, type) << number;
}

TEST_F(AxisErrors, OnePulseAcknowledgesAllThatArePendingAndNoLaterOne)
{
    enter_one_of_each_kind();
    MC_KQ_ReadAxisError_typ reader{.Axis = &a, .Mode = error_reading::acknowledge_all, .Enable = true};
    call(reader);
    acknowledge(reader);
    // Waits on the axis itself, not on the reader's outputs, so that the list is known to be empty
    // before the next record is entered.
    ASSERT_TRUE(call_until([&] { return a.message.shown.number == 0; }, reader));
    enter(a, {0, 1018, 0});
    // Gives an acknowledgement left over from the pulse several calls in which it could wrongly
    // remove the new warning.
    for (int calls = 0; calls < 5; ++calls)
        call(reader);
    EXPECT_EQ(reader.ErrorRecord.Number, 1018);
}

TEST_F(AxisErrors, TwoReadersOfOneAxisEachGetTheirOwnText)
{
    // The guard bytes lie directly behind the text in one struct, so a write past its 160 bytes
    // changes an 'x'.
    struct
    {
        char text[160];
        char behind[80];
    } other = {};
    std::memset(other.behind, 'x', sizeof(other.behind));
    enter_one_of_each_kind();
    MC_KQ_ReadAxisError_typ records{
        .Axis = &a, .Mode = error_reading::with_text, .Configuration = into_text(), .Enable = true};
    MC_ReadAxisError_typ numbers{&a, other.text, sizeof(other.text), BUILT_IN_ERROR_TEXTS};
    numbers.Enable = true;
    ASSERT_TRUE(call_until([&] { return records.ErrorRecordValid && numbers.Valid; }, records, numbers));
    EXPECT_STREQ(text, axis_changed_text);
    EXPECT_STREQ(text + 60, "PLCopen_FB: FB_MC_MoveAbsolute");
    // This block has no column setting and uses rows of 80, so the second line starts at 80 and
    // just two rows fit. Exactly 30 characters are compared, the length of the expected line.
    EXPECT_EQ(std::string(other.text + 80, 30), "PLCopen_FB: FB_MC_MoveAbsolute");
    EXPECT_EQ(std::string(other.behind, 80), std::string(80, 'x'));
    EXPECT_EQ(numbers.AxisErrorID, 29208);
    // One counter covers all kinds here, unlike the three counters of the other reader.
    EXPECT_EQ(numbers.AxisErrorCount, 3);

    // What one acknowledges, the other no longer shows.
    acknowledge(numbers);
    // acknowledge() makes a single call, so the output and the text must be cleared within that
    // same call.
    EXPECT_FALSE(numbers.Valid);
    EXPECT_STREQ(other.text, "");
    call(records);
    EXPECT_FALSE(records.ErrorRecordValid);
    EXPECT_STREQ(text, "");
}

TEST_F(AxisErrors, TheTextFollowsWhenAnotherBlockAcknowledgesAnErrorOfTheSameNumber)
{
    // The two records differ only in the function block they name. A reader that compared just the
    // error number would keep the text of the first.
    enter(a, {0, error::axis_changed, fb_id::MC_MoveAbsolute});
    enter(a, {0, error::axis_changed, fb_id::MC_MoveVelocity});
    MC_ReadAxisError_typ reader{&a, text, sizeof(text), BUILT_IN_ERROR_TEXTS};
    MC_ReadAxisError_typ other{.Axis = &a, .Enable = true};
    reader.Enable = true;
    ASSERT_TRUE(call_until([&] { return reader.Valid; }, reader, other));
    acknowledge(other);
    ASSERT_TRUE(call_until([&] { return reader.Valid; }, reader));
    EXPECT_EQ(std::string(text + 80, 30), "PLCopen_FB: FB_MC_MoveVelocity");
}

TEST_F(AxisErrors, APulseThatFindsNoErrorDoesNotAcknowledgeTheNext)
{
    MC_ReadAxisError_typ reader{.Axis = &a, .Enable = true};
    acknowledge(reader);
    // This call shows the block a low input, so that the later acknowledge() is a new edge.
    call(reader);
    EXPECT_TRUE(reader.Valid);
    enter(a, {0, 1018, 0});
    for (int calls = 0; calls < 5; ++calls)
        call(reader);
    EXPECT_EQ(reader.AxisErrorID, 1018);
    acknowledge(reader);
    call(reader);
    // With the list empty again the reader is valid with number 0 and count 0.
    EXPECT_EQ(std::tie(reader.Valid, reader.AxisErrorID, reader.AxisErrorCount), std::tuple(true, 0, 0));
}

TEST_F(AxisErrors, ADisabledReaderStaysBusyWhileTheManagerMayWriteItsBuffer)
{
    enter_one_of_each_kind();
    MC_KQ_ReadAxisError_typ reader{
        .Axis = &a, .Mode = error_reading::with_text, .Configuration = into_text(), .Enable = true};
    // Enable falls right after the first call, while the request for the text may still be under
    // way.
    plc.in_cycle(2, [&] {
        plc.call(reader);
        reader.Enable = false;
        plc.call(reader);
    });
    // Busy tells the caller that the buffer must stay in place and the block must still be called,
    // though Enable is low.
    EXPECT_TRUE(reader.Busy);
    ASSERT_TRUE(call_until([&] { return !reader.Busy; }, reader));
    // The reader is no longer called here, so a text that arrived late would remain visible in the
    // buffer.
    plc.run(std::chrono::milliseconds(20));
    EXPECT_STREQ(text, "");
}

TEST_F(AxisErrors, WrongTextInputsAreRefused)
{
    const struct
    {
        const char* name;
        char* address;
        uint16_t length;
        const char* module;
        // The error expected from each of the three blocks. Without a module the record reader
        // reports 0, because it still shows the record, only without a text.
        int numbers, records, any_text;
    } rows[] = {
        {"no buffer", nullptr, 100, BUILT_IN_ERROR_TEXTS, 29257, 29257, 29257},
        {"length without buffer", nullptr, 100, "", 29217, 29257, 29257},
        {"no length", text, 0, BUILT_IN_ERROR_TEXTS, 29217, 29293, 29293},
        {"no module", text, 240, "", 29260, 0, 29260},
        {"short buffer", text, 39, BUILT_IN_ERROR_TEXTS, 29293, 29293, 29293},
        {"name that is cut", text, 240, "$$HvcEtxEn12", 29294, 29294, 29294},
    };
    enter_one_of_each_kind();
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        ErrorTextConfig config = {.Columns = 30, .DataLength = row.length, .DataAddress = row.address};
        // strcpy checks no length, so a name added to the rows must fit the field with its
        // terminating zero.
        std::strcpy(config.DataObjectName, row.module);
        MC_ReadAxisError_typ numbers{
            .Axis = &a, .DataAddress = row.address, .DataLength = row.length, .Enable = true};
        std::strcpy(numbers.DataObjectName, row.module);
        MC_KQ_ReadAxisError_typ records{
            .Axis = &a, .Mode = error_reading::with_text, .Configuration = config, .Enable = true};
        // The record reader may end with an error or with a record, so both count as an end of the
        // wait.
        call_until([&] { return numbers.Error && (records.Error || records.ErrorRecordValid); }, numbers,
                   records);
        EXPECT_EQ(numbers.ErrorID, row.numbers);
        EXPECT_EQ(records.ErrorID, row.records);
        MC_KQ_GetErrorText_typ any_text{config, {.Number = 1018}};
        EXPECT_EQ(execute(any_text), row.any_text);
        // One call with the inputs low must clear all three errors. The axis errors are not
        // acknowledged, so the next row finds them pending again.
        numbers.Enable = records.Enable = any_text.Execute = false;
        call(numbers, records, any_text);
        EXPECT_FALSE(numbers.Error || records.Error || any_text.Error);
    }
}

TEST_F(AxisErrors, AnyErrorIdBecomesATextThatShowsWithDoneAlsoAfterAPulse)
{
    char second_text[120] = {};
    MC_KQ_GetErrorText_typ first{into_text(), {.Number = error::axis_changed}};
    MC_KQ_GetErrorText_typ second{into_text(), {.Number = error::input_parameter_invalid}};
    // Both configurations start with the fixture's buffer; the second gets its own so that the two
    // texts can be told apart.
    second.Configuration.DataAddress = second_text;
    second.Configuration.DataLength = sizeof(second_text);
    first.Execute = second.Execute = true;
    call(first, second);
    // Only the first block gets a short pulse. It must still show Done together with its text, and
    // further calls then empty its buffer, while the second keeps its text because Execute stays
    // high.
    first.Execute = false;
    ASSERT_TRUE(call_until([&] { return first.Done; }, first, second));
    EXPECT_STREQ(text, axis_changed_text);
    ASSERT_TRUE(call_until([&] { return second.Done; }, first, second));
    EXPECT_STREQ(text, "");
    EXPECT_STREQ(second_text, "Invalid input parameter");
}

TEST_F(AxisErrors, TheNetworkHasAListOfItsOwn)
{
    // This block has no axis, so its own failure is entered in the list of the network. That is
    // the record the reader below shows.
    EXPECT_EQ(execute(MC_KQ_GetErrorText_typ{}), error::data_address_invalid);
    MC_KQ_ReadAxisError_typ reader{
        .Axis = all_axes(), .Mode = error_reading::with_text, .Configuration = into_text(), .Enable = true};
    MC_KQ_AxisErrorCollector_typ all{.Axis = all_axes(), .Enable = true};
    ASSERT_TRUE(call_until([&] { return reader.ErrorRecordValid; }, reader, all));
    EXPECT_STREQ(text, "The specified data address is invalid");
    EXPECT_TRUE(all.FunctionError);
    acknowledge(reader);
    call(all);
    EXPECT_FALSE(all.FunctionError);
}

TEST_F(AxisErrors, CommandedErrorsReachTheCollectorOfTheirAxisAndThatOfAll)
{
    MC_Power_typ power{.Axis = &b, .Enable = true};
    MC_KQ_AxisErrorCollector_typ of_a{.Axis = &a, .Enable = true}, of_b{.Axis = &b, .Enable = true},
        all{.Axis = all_axes(), .Enable = true};
    ASSERT_TRUE(call_until([&] { return power.Status; }, power));

    // The warning is on the virtual axis, so later of_b must show its error without a warning
    // while the collector of all axes sees both.
    EXPECT_EQ(execute(MC_KQ_CommandError_typ{&virtual_a, error_command::warning}), 0);
    ASSERT_TRUE(call_until([&] { return all.AxisWarning; }, all));
    EXPECT_FALSE(all.AxisError || all.ErrorStop || all.FunctionError);

    EXPECT_EQ(execute(MC_KQ_CommandError_typ{&b, error_command::stop_and_switch_off}), 0);
    ASSERT_TRUE(call_until([&] { return all.AxisError && all.ErrorStop; }, all, of_a, of_b));
    EXPECT_TRUE(of_b.AxisError && of_b.ErrorStop && !of_b.AxisWarning);
    EXPECT_TRUE(of_a.Valid && !of_a.AxisError && !of_a.ErrorStop);
    EXPECT_EQ(execute(MC_KQ_CommandError_typ{&a, 99}), error::input_parameter_invalid);
}

using AxisErrorsOnTheBus = transfers::BusDrives;

TEST_F(AxisErrorsOnTheBus, ALostDriveIsReportedAndDoesNotEndTheReaders)
{
    char text[320];
    MC_ReadAxisError_typ reader{&a, text, sizeof(text), BUILT_IN_ERROR_TEXTS};
    MC_KQ_AxisErrorCollector_typ all{.Axis = all_axes(), .Enable = true};
    reader.Enable = true;
    call(reader, all);
    drive_a.power_off();
    // Asking for Valid along with the number makes the wait fail if the reader itself stops when
    // its drive is lost.
    ASSERT_TRUE(
        call_until([&] { return all.ErrorStop && reader.Valid && reader.AxisErrorID != 0; }, reader, all));
    EXPECT_TRUE(all.AxisError);
    EXPECT_STRNE(text, "");
}

} // namespace services::errors
