#include "bench/controller.h"
#include "json_output.h"
#include "replies/request_result.h"
#include "json/time_printer.h"

#include <cmath>
#include <functional>
#include <gtest/gtest.h>

using namespace std::string_literals;
using namespace vorta::View;
using test_support::JsonOutput;

namespace
{

std::string written(const std::function<void(IDataSet&)>& write)
{
    JsonOutput output;
    write(output.writer);
    output.writer.newStream(false);
    return output.text();
}

} // namespace

TEST(JsonWriter, WritesNumbersAndOtherScalars)
{
    const std::pair<Value, const char*> cases[] = {
        {{}, "null"},
        {true, "true"},
        {-2147483647 - 1, "-2147483648"},
        {4294967295u, "4294967295"},
        {0.1f, "0.10000000149011612"},
        {0.1, "0.1"},
        {1.0, "1.0"},
        {-0.0, "-0.0"},
        {1e-6, "0.000001"},
        {1e-7, "1e-7"},
        {1e20, "100000000000000000000.0"},
        {1e21, "1e21"},
        {-1.7976931348623157e308, "-1.7976931348623157e308"},
        {NAN, "null"},
        {-INFINITY, "null"},
        {"", "\"\""},
    };
    for (const auto& [value, text] : cases)
        EXPECT_EQ(written([&](IDataSet& out) { out.value(value); }), text + "~"s);
}

TEST(JsonWriter, EscapesTextsAndReplacesWhatIsNoUtf8)
{
    const std::string bad = "\xEF\xBF\xBD";
    const std::pair<std::string, std::string> cases[] = {
        {"\b\t\n\f\r\x01\x1F\"\\/\x7F"s, R"(\b\t\n\f\r\u0001\u001F\"\\/)"
                                         "\x7F"},
        {"a\0b"s, "a\\u0000b"},
        {"\xC3\xA9", "\xC3\xA9"},
        {"\xF0\x9F\x98\x80", "\xF0\x9F\x98\x80"},
        {"\xE9", bad},
        {"\xE2\x82x", bad + "x"},
        {"\xED\xA0\x80", bad + bad + bad},
        {"\xC0\xAF\xF5", bad + bad + bad},
        {"\xF4\x90\x80\x80", bad + bad + bad + bad},
        {"\xF0\x9F\x98", bad},
        {std::string(3000, 'x'), std::string(3000, 'x')},
    };
    for (const auto& [text, escaped] : cases)
        EXPECT_EQ(written([&](IDataSet& out) { out.value(text); }), '"' + escaped + "\"~");
}

TEST(JsonWriter, SeparatesMembersAndElements)
{
    EXPECT_EQ(written([](IDataSet& out) {
                  out.node().key("a").value(1).key("b").array().value(1).node().endNode().array().endArray();
                  out.endArray().key("c").node().key("d").value("x").endNode().endNode();
              }),
              R"({"a":1,"b":[1,{},[]],"c":{"d":"x"}}~)");
    Value unknown;
    unknown.kind = static_cast<Value::Kind>(7);
    EXPECT_EQ(
        written([&](IDataSet& out) { out.array().value(1).value(unknown).value(2).endArray().endNode(); }),
        "[1,2]~");
}

TEST(JsonWriter, DropsAnUnfinishedTextOnly)
{
    JsonOutput output;
    output.writer.newStream(false);
    output.writer.value(5);
    output.writer.newStream(false);
    output.writer.newStream(false);
    output.writer.node().key("long").value(std::string(5000, 'x'));
    output.writer.newStream(true);
    EXPECT_EQ(output.text(), "5~");
    output.writer.value(6);
    output.writer.newStream(false);
    EXPECT_EQ(output.text(), "5~6~");
}

TEST(RequestResult, CountsUpdatesUpTo9999)
{
    std::string last, text;
    do {
        last = std::exchange(text, "");
        JsonOutput output;
        RequestResult result(output.writer);
        result.setUpdate("O", "M", {});
        result.endUpdate("OK");
        text = output.text();
    } while (!text.ends_with("\"id\":0}"));
    EXPECT_TRUE(last.ends_with("\"id\":9999}")) << last;
}

TEST(JsonWriter, ShowsTextsInTheLanguageOfTheClient)
{
    bench::Controller plc;
    plc.framework().text("Press", "Title", "en", "Press \"1\"");
    struct Validator final : IDataSet::IValidate
    {
        std::string heard;
        void invalidText(long kind, llvm::StringRef text) override
        {
            heard += std::to_string(kind) + text.str() + ' ';
        }
    } validator;
    EXPECT_EQ(written([&](IDataSet& out) {
                  out.setValidator(validator).array();
                  out.text("Press", "Title").formattedText("Press", "Title").formatText("x");
                  out.text("Press", "None").formattedText("None", "Title").endArray();
              }),
              R"(["Press \"1\"","Press \"1\"","x",null,null]~)");
    EXPECT_EQ(validator.heard, "2None 2Title ");

    plc.framework().remove("vorta.Com.Text");
    EXPECT_EQ(written([&](IDataSet& out) { out.setValidator(validator).formatText("x"); }), "null~");
    EXPECT_EQ(validator.heard, "2None 2Title 3x ");

    JsonOutput output;
    output.writer.setValidator(validator).value(1);
    output.writer.forgetValidator();
    output.writer.formatText("of the next getter");
    EXPECT_EQ(validator.heard, "2None 2Title 3x ");
}

TEST(JsonWriter, ShowsDatesWithTheirZone)
{
    bench::Controller plc;
    using Type = IDataSet::DateTimeType;
    const short offset = GetTimeOffset();
    char zone[10], local[40];
    vorta::TimePrinter(0, 0, offset).print("%z", zone, sizeof zone);
    vorta::TimePrinter(86400, 0, offset).print("%Y-%m-%dT%H:%M:%S.%L%z", local, sizeof local);
    const int asked = plc.calls_of("GetTimeOffset");
    EXPECT_EQ(
        written([](IDataSet& out) {
            out.array().utcDateTime(0, 0, 0).utcDateTime(86400, 0, -90).dateTime(0, 999999999, Type::Unzoned);
            out.dateTime(0, 0, Type::Utc).dateTime(0, 0, static_cast<Type>(4)).dateTime(0, 0, Type::Local);
            out.dateTime(86400, 0, Type::UtcToLocal).endArray();
        }),
        R"(["1970-01-01T00:00:00.000+00:00","1970-01-01T22:30:00.000-01:30","1970-01-01T00:00:00.999",)"
        R"("1970-01-01T00:00:00.000Z","1970-01-01T00:00:00.000)" +
            std::string(zone) + "\",\"" + local + "\"]~");
    EXPECT_LE(plc.calls_of("GetTimeOffset"), asked + 1);
}

TEST(TimePrinter, KnowsItsDirectives)
{
    struct
    {
        unsigned long seconds;
        short milliseconds, offset;
        const char *format, *text;
    } const cases[] = {
        {0, 0, 0, "%Y-%m-%dT%H:%M:%S.%L%z", "1970-01-01T00:00:00.000+00:00"},
        {0, 0, 60, "%c%z %u%H%z", "1970-01-01 01:00:00.000+01:00 00+01:00"},
        {10, -1, 0, "%S.%L", "09.999"},
        {10, 1500, 0, "%S.%L", "10.500"},
        {10, -2000, 0, "%S.%L", "10.000"},
        {1800, 0, 0, "%I %k %e %s", "12 0 1 1800"},
        {47100, 0, 0, "%I %R %T", "01 13:05 13:05:00"},
        {1714979287, 7, 0, "%F %D %C %y %L", "2024-05-06 05/06/24 20 24 007"},
        {0, 0, -1, "%s", "4294967236"},
        {0, 0, 0, "%s%%%q%5 100%", "0%q5 100"},
    };
    for (const auto& [seconds, milliseconds, offset, format, text] : cases) {
        char printed[60];
        const int length =
            vorta::TimePrinter(seconds, milliseconds, offset).print(format, printed, sizeof printed);
        EXPECT_STREQ(printed, text);
        EXPECT_EQ(length, int(std::strlen(text)));
    }
}

TEST(TimePrinter, KeepsToItsBufferAndMasksDigits)
{
    vorta::TimePrinter time(0);
    char text[30] = "..............";
    EXPECT_EQ(time.print("%Y-%m", text, 5), 4);
    EXPECT_STREQ(text, "1970");
    EXPECT_EQ(text[5], '.');
    EXPECT_EQ(time.printWildcards("at %F %%%T%u", text, sizeof text), 23);
    EXPECT_STREQ(text, R"(at ????-??-?? %??:??:??)");
}
