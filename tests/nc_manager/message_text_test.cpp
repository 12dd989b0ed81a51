/*
 * Checks the text that message_text_export makes of an error record: its lines, where they break,
 * and the reason given when there is no text. text_of fills in the shared request, marks the
 * buffer and makes the call; answer() turns the raw buffer back into lines. The request keeps
 * whatever a test changes in it, such as the text module or the buffer length, so the order of the
 * steps within a test matters.
 */
#include "core/state/idle_task.h"
#include "core/texts/message_text.h"
#include "core/texts/text_element.h"
#include "error_numbers.h"
#include "managed_drive.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

using namespace nc_manager;

namespace
{

struct Answer
{
    uint16_t status;
    std::vector<std::string> lines;

    bool operator==(const Answer&) const = default;
};

// GoogleTest prints a failed comparison with this operator; the quotes make blanks at the ends of
// a line visible.
std::ostream& operator<<(std::ostream& out, const Answer& answer)
{
    out << "status " << answer.status;
    for (const std::string& line : answer.lines)
        out << "\n\"" << line << '"';
    return out;
}

struct MessageText : testing::Test
{
    ManagedDrive drive;
    char buffer[400];
    nc_err_rec record{};
    // The request points at the buffer and the record of this same fixture. The call overwrites
    // lines with the number of lines that it wrote, which answer() relies on.
    nc_msg_text_req request{
        .lines = 1, .columns = 80, .buffer_length = sizeof buffer, .buffer = buffer, .record = &record};

    MessageText() { add_built_in_texts(drive.manager); }

    Answer text_of(const nc_err_rec& error, uint16_t columns = 80, uint16_t format = 0, uint16_t mode = 0)
    {
        record = error;
        request.columns = columns;
        request.format = format;
        // The marks show afterwards which bytes the call has left alone.
        std::memset(buffer, '#', sizeof buffer);
        message_text_export(&drive.manager, &request, mode);
        // With all 400 bytes in use there is no byte behind the buffer to look at. With a shorter
        // length, say 50, the mark at index 50 must have survived.
        EXPECT_TRUE(request.buffer_length == sizeof buffer || buffer[request.buffer_length] == '#');
        return answer();
    }

    /// The lines without the blanks that fill them up.
    Answer answer() const
    {
        Answer result{request.status, {}};
        // A reason is one terminated string and is not counted in lines.
        if (request.status == text_status::reason_in_buffer && request.lines == 0)
            result.lines.push_back(buffer);
        for (unsigned i = 0; i < request.lines; ++i) {
            // Lines lie at a fixed distance: with 48 columns the second begins at byte 48. A full
            // line has no terminator, hence strnlen.
            const char* line = buffer + i * request.columns;
            std::string text(line, strnlen(line, request.columns));
            // For a line of blanks the search gives npos, and npos + 1 is 0, so the whole text is
            // erased.
            text.erase(text.find_last_not_of(' ') + 1);
            result.lines.push_back(text);
        }
        return result;
    }
};

TEST_F(MessageText, TellsParameterErrorAndInformation)
{
    const struct
    {
        nc_err_rec error;
        std::vector<std::string> lines;
    } cases[] = {
        {{0, 32185, 5},
         {"Data of a parameter in a parameter list longer than 6 bytes",
          "Index of this parameter in the parameter list: 5"}},
        {{1100, 4, 0}, {"Trace: Data", "Read access for a write-only parameter"}},
        {{0x9000, 4, 0}, {"Request-Parameter: 36864", "Read access for a write-only parameter"}},
    };
    for (const auto& [error, lines] : cases)
        EXPECT_EQ(text_of(error), (Answer{text_status::done, lines})) << error.number;
    EXPECT_EQ(text_of({0, 29210, 32}).lines.back(), "PLCopen_FB: FB_MC_MoveAbsolute");
}

TEST_F(MessageText, WritesValuesInTheirType)
{
    const float half = 0.5f;
    nc_err_rec real{};
    // The info field carries the bit pattern of the float, not its value converted to an integer.
    std::memcpy(&real.info, &half, sizeof half);
    // Both have info 32, but only number 29210 gives it a meaning with a name; for 29700 the plain
    // number is written.
    nc_err_rec block{0, 29210, 32}, other{0, 29700, 32};
    // One value read in several widths: the low byte is 254, the low 16 bits are 65534, and as a
    // signed number it is -2.
    const nc_err_rec negative{0, 1, 0xFFFFFFFE};
    const struct
    {
        nc_err_rec error;
        uint8_t type;
        const char* text;
    } cases[] = {{negative, 0, ""},
                 {negative, 2, "-2"},
                 {negative, 3, "-2"},
                 {negative, 4, "-2"},
                 {negative, 5, "254"},
                 {negative, 6, "65534"},
                 {negative, 7, "4294967294"},
                 {real, 8, "0.5"},
                 {negative, 16, "65534"},
                 {block, 6, "FB_MC_MoveAbsolute"},
                 {other, 6, "32"}};
    char text[parameter_text_size];
    for (const auto& [error, type, expected] : cases) {
        EXPECT_FALSE(info_value_to_text(error, parid_type{type}, true, text)) << int(type);
        EXPECT_STREQ(text, expected) << int(type);
    }
    // A true result tells that the type cannot be written as text.
    for (const uint8_t invalid : {1, 9, 13, 15, 17})
        EXPECT_TRUE(info_value_to_text(negative, parid_type{invalid}, true, text)) << int(invalid);
}

TEST_F(MessageText, BreaksLines)
{
    const nc_err_rec error{0, 32185, 12345};
    // Without a format the text is cut at exactly 48 characters, even within a word or a number.
    EXPECT_EQ(text_of(error, 48).lines,
              (std::vector<std::string>{"Data of a parameter in a parameter list longer t", "han 6 bytes",
                                        "Index of this parameter in the parameter list: 1", "2345"}));
    // The terminator takes one column, so 47 characters remain. The cut then falls just behind the
    // blank after "longer", and answer() removes that blank.
    EXPECT_EQ(text_of(error, 48, text_format::terminated_lines).lines,
              (std::vector<std::string>{"Data of a parameter in a parameter list longer", "than 6 bytes",
                                        "Index of this parameter in the parameter list:", "12345"}));
    EXPECT_EQ(text_of(error, 48, text_format::wrap_at_blanks).lines,
              (std::vector<std::string>{"Data of a parameter in a parameter list longer", "than 6 bytes",
                                        "Index of this parameter in the parameter list:", "12345"}));
    // Nine characters and a terminator fit into ten columns, and "Data of a" has exactly nine.
    const Answer narrow = text_of(error, 10, text_format::terminated_lines | text_format::wrap_at_blanks);
    for (size_t i = 0; i < narrow.lines.size(); ++i)
        EXPECT_LT(strnlen(buffer + 10 * i, 10), 10u) << "line " << i << " is not terminated";
    EXPECT_EQ(narrow.lines.front(), "Data of a");
}

TEST_F(MessageText, TellsWhyThereIsNoText)
{
    const auto reason = [](const char* text) { return Answer{text_status::reason_in_buffer, {text}}; };
    EXPECT_EQ(text_of({0, 65000, 0}), reason("Message number 65000 not found"));
    EXPECT_EQ(text_of({0, 35272, 5}), reason("Message number 35272 not found")); // of the safety controller
    EXPECT_EQ(text_of({0, 4, 0}, 3), reason("columns < 4"));
    EXPECT_EQ(text_of({0, 4, 0}, 500), reason("data_len < columns"));
    EXPECT_EQ(text_of({0, 4, 0}, 80, 4), reason("format is invalid"));
    EXPECT_EQ(text_of({0, 4, 0}, 80, 0, 5), reason("Invalid mode: 5"));
    std::strcpy(request.text_module, "french");
    EXPECT_EQ(text_of({0, 4, 0}), reason("The Error Text table does not exist"));
    // The unknown module name would otherwise decide the answers of the cases below as well.
    request.text_module[0] = '\0';
    // In ten columns the three texts need 2, 6 and 5 lines, thus 130 bytes. The reason itself
    // still fits into 50.
    request.buffer_length = 50;
    EXPECT_EQ(text_of({1100, 32185, 5}, 10), reason("Data buffer too small"));
    request.buffer_length = 30;
    // Here not even a reason is written: the status alone tells it, and the first byte keeps its
    // mark.
    EXPECT_EQ(text_of({0, 4, 0}).status, text_status::buffer_too_short);
    EXPECT_EQ(buffer[0], '#');
    request.buffer = nullptr;
    message_text_export(&drive.manager, &request, 0);
    EXPECT_EQ(request.status, text_status::no_buffer);
}

TEST_F(MessageText, WithoutTextsTheValueRemains)
{
    drive.manager.text_elements = nullptr;
    EXPECT_EQ(text_of({0, 32185, 5}), (Answer{text_status::done, {"Info: 5"}}));
    // Whether a number has an info at all is known even without the texts.
    EXPECT_EQ(text_of({0, 4, 0}), (Answer{text_status::done, {"Info: Not existing for this number"}}));
}

/// Texts of another language: a pool of its own, found by the same numbers.
TEST_F(MessageText, ComesInTheLanguageThatIsAskedFor)
{
    // "Fehler" and its terminator take the seven bytes that the record gives as length, so
    // "Hinweis" begins at byte 7.
    static constexpr char pool[] = "Fehler\0Hinweis";
    const text_index_record records[] = {{.length = 7}};
    etx_ele german{.name = "german",
                   .error_count = 1,
                   .error_index = records,
                   .error_texts = pool,
                   .parameter_index = records,
                   .parameter_names = pool,
                   .parameter_count = 1};
    drive.manager.text_elements->next = &german;
    std::strcpy(request.text_module, "german");
    EXPECT_EQ(text_of({1100, 32185, 5}), (Answer{text_status::done, {"Fehler", "Fehler", "Hinweis: 5"}}));
    // A text module that failed to initialise answers with its own error in place of the texts.
    german.init_error = 32102;
    EXPECT_EQ(text_of({0, 32185, 5}),
              (Answer{text_status::reason_in_buffer, {"Error Text init error: 32102 (Info: 0)"}}));
    // The element is a local variable, so it must leave the manager's list before it goes out of
    // scope.
    drive.manager.text_elements->next = nullptr;
}

TEST_F(MessageText, IsComposedLaterByTheIdleTask)
{
    // In mode 1 the call only queues a job: it reports done with no lines.
    EXPECT_EQ(text_of({0, 4, 0}, 80, 0, 1), (Answer{text_status::done, {}}));
    nc_idle_msg message{};
    ASSERT_EQ(RtkReadFifo(drive.manager.message_fifo, &message, sizeof message, 0), 0u);
    EXPECT_EQ(message.code, idle_job::message_text);
    // The job carries the address of the request, not a copy, so the request has to stay valid
    // until the job has run.
    EXPECT_EQ(message.a.value, idle_argument(&request).value);

    // If the job cannot be queued, the caller learns it at once from the buffer.
    drive.plc.fail("RtkWriteFifo", 20901);
    EXPECT_EQ(text_of({0, 4, 0}, 80, 0, 1),
              (Answer{text_status::reason_in_buffer, {"NcIdleTask message error: 20901"}}));
}

} // namespace
