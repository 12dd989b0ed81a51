/*
 * Checks how a client's JSON turns into values, read as one or by a walk, and how lists of
 * parameters are copied and compared. The fixture parses a message, puts a reader on one of its
 * members and lets a Listener write down the walk. Values are compared as text, which shown()
 * makes with the JSON writer. The later tests use the parser and the parameter list directly.
 */
#include "bench/controller.h"
#include "json_output.h"
#include "services/service_object.h"
#include "values/json_data_reader.h"
#include "values/parameter_list.h"
#include "json/json_parser.h"

#include <cmath>
#include <ctime>
#include <gtest/gtest.h>

using namespace vorta::View;
using test_support::JsonOutput;

namespace
{

// The added u tells unsigned integers from other numbers, which look the same in JSON. Without
// newStream() the text has no '~' at its end.
std::string shown(const Value& value)
{
    JsonOutput output;
    output.writer.value(value);
    const bool is_unsigned = value.kind == Value::Kind::unsigned_integer;
    return output.text() + (is_unsigned ? "u" : "");
}

/// Writes down what it hears; says no when that has the given length.
struct Listener final : IDataVisitor
{
    std::string heard;
    size_t limit = 1000;
    bool add(const std::string& text)
    {
        heard += text + ' ';
        return heard.size() < limit;
    }
    bool node() override { return add("{"); }
    bool endNode() override { return add("}"); }
    bool array() override { return add("["); }
    bool endArray() override { return add("]"); }
    bool key(llvm::StringRef name) override { return add(name.str() + ":"); }
    bool value(Value value) override { return add(shown(value)); }
};

class DataReader : public testing::Test
{
protected:
    DataReader()
    {
        // With the factor 1000, a 2 in MMT reads as 0.002; None has an empty code and the factor
        // 10.
        plc.framework().unit("Len", {{.code = "MMT", .text = "mm", .factor = 1000}});
        plc.framework().unit("None", {{.code = "", .factor = 10}});
        display.open();
    }
    ~DataReader() override { display.close(); }

    /// The value read as one, and what a visitor hears.
    std::pair<std::string, std::string> read(std::string text, size_t limit = 1000)
    {
        ParserRoom room;
        // ParsedMessage takes only an object, so the value is wrapped in one. The message and the
        // reader work on text and room, which stay in place until both are gone.
        text = "{\"data\":" + text + "}";
        const ParsedMessage message(text.data(), room);
        if (!message.object())
            return {"not parsed", ""};
        JsonDataGet reader(member(*message.object(), "data"), display);
        Listener listener;
        listener.limit = limit;
        const bool done = reader.accept(listener, nullptr);
        return {shown(reader.value(reader.getRoot())), listener.heard + (done ? "" : "no")};
    }

    bench::Controller plc;
    DisplayRef display{vorta::instance_name::display};
};

} // namespace

TEST_F(DataReader, ReadsAValueAsOneAndWalksThroughIt)
{
    using Result = std::pair<std::string, std::string>;
    // Each case gives the value read as one, then the walk. The two can differ: with minValue and
    // maxValue beside it, 1.5 is no single value, yet the walk hears 0.0015. Integers that fit
    // neither 32-bit kind, such as -3000000000, read as null and end the walk at once.
    const std::pair<const char*, Result> cases[] = {
        {"5", {"5", "5 "}},
        {"5.0", {"5.0", "5.0 "}},
        {"3000000000", {"3000000000u", "3000000000u "}},
        {"-3000000000", {"null", "no"}},
        {"10000000000", {"null", "no"}},
        {R"([1,"a",null])", {"null", R"([ 1 "a" null ] )"}},
        {"{}", {"0.0", "{ } "}},
        // Values with a unit.
        {R"({"id":"Len","unit":"mm|MMT","value":2})", {"0.002", "0.002 "}},
        {R"({"value":2,"unit":"MMT","id":"Len"})", {"0.002", "0.002 "}},
        {R"({"id":"None","value":2})", {"2.0", "0.2 "}},
        {R"({"id":"Len","unit":"mm|MMT","value":1.5,"minValue":0,"maxValue":10})", {"null", "0.0015 "}},
        {R"({"id":"Strange","unit":"mm|MMT","value":2})", {"null", "null "}},
        // Other objects that look like them.
        {R"({"value":2})", {"2.0", "{ value: 2 } "}},
        {R"({"value":2,"decimalPlaces":1})", {"null", "{ value: 2 decimalPlaces: 1 } "}},
        {R"({"value":2,"name":"x"})", {"2.0", R"({ value: 2 name: "x" } )"}},
        {R"({"value":"y","id":"x"})", {"null", R"({ value: "y" id: "x" } )"}},
        {R"({"id":"x","value":"y"})", {"null", R"({ id: "x" value: "y" } )"}},
        {R"({"maxValue":1,"id":"x","a":{"value":1,"id":"Len","unit":null}})",
         {"null", R"({ id: "x" maxValue: 1 a: null } )"}},
    };
    for (const auto& [text, result] : cases)
        EXPECT_EQ(read(text), result) << text;
    // "{ " and "a: " make five characters, which is the limit, so the 1 is never shown to the
    // visitor.
    EXPECT_EQ(read(R"({"a":1})", 5).second, "{ a: no") << "the visitor has ended the walk";
}

TEST_F(DataReader, GivesNoNumberWithoutTheDisplayService)
{
    plc.framework().remove("vorta.Com.Display");
    EXPECT_EQ(read(R"({"id":"Len","unit":"mm|MMT","value":2})").first, "null");
}

/// The service gets the unit as the client has named it.
TEST_F(DataReader, AsksTheDisplayServiceForTheBaseUnit)
{
    // Writes down each conversion that it is asked for and answers 7, a number that the factor of
    // Len would not give for 2.
    struct Display final : vorta::ServiceBase<vorta::IDisplayService>
    {
        Display() : ServiceBase(vorta::instance_name::display) {}
        long formatDatapoint(double, llvm::StringRef, unsigned long, unsigned long,
                             vorta::DisplayRecord*) override
        {
            return -1;
        }
        long convertDatapoint(double value, llvm::StringRef id, const char* code, const char* name,
                              unsigned long one, double* out) override
        {
            asked +=
                shown(value) + " " + id.str() + " " + code + " " + name + " " + std::to_string(one) + ";";
            *out = 7;
            return 0;
        }
        std::string asked;
    } service;
    // The fixture opened display while this service was there; a 7.0 below shows that display
    // reaches the new one.
    plc.framework().remove(vorta::instance_name::display);
    XpIfl::Pointer<vorta::IService> pointer(&service);
    ASSERT_EQ(GetServiceRegistry()->registerService(pointer, nullptr), 0);
    EXPECT_EQ(read(R"({"id":"Len","unit":"mm|MMT","value":2})").first, "7.0");
    EXPECT_EQ(read(R"({"id":"Len","unit":"MMT","value":2})").first, "7.0");
    // Each read asks twice, once for the walk and once for value(). The unit mm|MMT is split into
    // the name mm and the code MMT; without a bar the name is empty, hence the two spaces.
    EXPECT_EQ(service.asked, "2.0 Len MMT mm 1;2.0 Len MMT mm 1;2.0 Len MMT  1;2.0 Len MMT  1;");
    // The service is a local object and has to leave the registry before the test ends.
    EXPECT_EQ(GetServiceRegistry()->unregisterService(pointer), 0);
}

TEST_F(DataReader, FindsMembersAndElements)
{
    ParserRoom room;
    std::string text = R"({"a":{"b":[1,2]}})";
    const ParsedMessage message(text.data(), room);
    JsonDataGet reader(*message.object(), display);
    void* const a = reader.get(reader.getRoot(), "a");
    void* const b = reader.get(a, "b");
    EXPECT_EQ(reader.nrElements(a), 1u);
    EXPECT_EQ(reader.type(a), IDataGet::type_node);
    EXPECT_EQ(reader.type(b), IDataGet::type_array);
    EXPECT_EQ(shown(reader.value(reader.getArrayElement(b, 1))), "2");
    // An index past the end, an element of an object and a member of an array: each reads as a
    // null value.
    for (void* nothing : {reader.getArrayElement(b, 2), reader.getArrayElement(a, 0), reader.get(b, "a")}) {
        EXPECT_EQ(reader.type(nothing), IDataGet::type_value);
        EXPECT_EQ(reader.value(nothing).kind, Value::Kind::null);
    }
}

TEST(ParsedMessage, IsExactlyOneObjectOfLimitedDepth)
{
    // The outer object counts as a level: nested(63) is 64 deep and accepted, nested(64) is 65
    // deep and refused.
    const auto nested = [](int depth) {
        return "{\"a\":" + std::string(depth, '[') + std::string(depth, ']') + "}";
    };
    const std::pair<std::string, bool> cases[] = {
        {" {} \r\n", true},
        {"{}x", false},
        {"", false},
        {"[]", false},
        {"{\"a\":}", false},
        {nested(63), true},
        {nested(64), false},
        {nested(100'000), false},
        {"{\"a\":[" + std::string(10'000, '1') + "]}", false},
        {"{\"a\":\"" + std::string(100'000, 'x') + "\"}", true},
    };
    // One room serves all cases, so a refused text must leave it fit for the next.
    ParserRoom room;
    for (auto [text, is_object] : cases) {
        const std::string start = text.substr(0, 20);
        EXPECT_EQ(ParsedMessage(text.data(), room).object() != nullptr, is_object) << start;
    }
}

TEST(ParsedMessage, ReadsNumbersOfAnyFormExactly)
{
    // Integers beyond 32 bits are no scalars, but one that is too large even for 64 bits becomes a
    // double, as 100000000000000000000 does. A number too small for a double reads as 0.0; one too
    // large makes the whole message refused.
    const std::pair<std::string, std::string> cases[] = {
        {"-2147483648", "-2147483648"},
        {"4294967295", "4294967295u"},
        {"-0", "0"},
        {"4294967296", "no scalar"},
        {"18446744073709551615", "no scalar"},
        {"100000000000000000000", "100000000000000000000.0"},
        {"5.0", "5.0"},
        {"0.1", "0.1"},
        {"1E2", "100.0"},
        {"1.7976931348623157e308", "1.7976931348623157e308"},
        {"5e-324", "5e-324"},
        {"0e38", "0.0"},
        {"1e-324", "0.0"},
        {"1e-99999999999", "0.0"},
        {"0." + std::string(348, '0') + "1", "0.0"},
        {"1.8e308", "refused"},
        {"-1e999", "refused"},
        {"0x10", "refused"},
    };
    ParserRoom room;
    for (const auto& [number, expected] : cases) {
        std::string text = "{\"a\":" + number + ",\"b\":1}";
        const ParsedMessage message(text.data(), room);
        const auto value = message.object() ? scalarOf(member(*message.object(), "a")) : std::nullopt;
        EXPECT_EQ(!message.object() ? "refused" : value ? shown(*value) : "no scalar", expected) << number;
    }
}

TEST(ParameterList, KeepsItsTexts)
{
    ParameterList copy;
    {
        ParameterList list;
        // The strings given to push() are temporaries, list ends with its block and copy is
        // cleared later, so second can only show texts of its own. The values have 0 to 70
        // characters; for i = 3 it is 30 times d.
        for (int i = 0; i < 8; ++i)
            list.push("name" + std::to_string(i), std::string(i * 10, char('a' + i)));
        copy = list;
        copy = copy;
    }
    const ParameterList second(copy);
    copy.clear();
    const Parameters entries = second;
    ASSERT_EQ(entries.size(), 8u);
    for (int i = 0; i < 8; ++i) {
        EXPECT_EQ(entries[i].name, "name" + std::to_string(i));
        EXPECT_EQ(entries[i].value.asText(), std::string(i * 10, char('a' + i)));
    }
}

TEST(ParameterList, IsEqualInAnyOrder)
{
    const auto list = [](std::initializer_list<NamedValue> values) {
        return ParameterList(Parameters(values));
    };
    EXPECT_EQ(list({{"a", 1}, {"b", "x"}}), list({{"b", "x"}, {"a", 1}}));
    EXPECT_EQ(list({{"a", ""}}), list({{"a", ""}}));
    EXPECT_EQ(list({}), list({}));
    EXPECT_FALSE(list({{"a", 1}}) == list({{"a", 1.0}}));
    EXPECT_FALSE(list({{"a", 1}}) == list({{"a", true}}));
    EXPECT_FALSE(list({{"a", 1}}) == list({{"b", 1}}));
    EXPECT_FALSE(list({{"a", 1}}) == list({{"a", 1}, {"b", 1}}));
    // NaN equals nothing, itself included, so a list that holds it doesn't equal its like.
    EXPECT_FALSE(list({{"a", NAN}}) == list({{"a", NAN}}));
    EXPECT_EQ(list({{"a", 1}, {"a", 2}}), list({{"a", 1}, {"a", 2}}));
    EXPECT_EQ(list({{"a", 1}, {"b", 2}, {"a", 1}}), list({{"b", 2}, {"a", 1}, {"a", 1}}));
    EXPECT_FALSE(list({{"a", 1}, {"a", 2}}) == list({{"a", 1}, {"a", 3}}));
    // Entries with the same name have to come in the same order; only between different names is
    // the order free.
    EXPECT_FALSE(list({{"a", 1}, {"a", 2}}) == list({{"a", 2}, {"a", 1}}));
    EXPECT_EQ(list({{"a", 1}, {"a", 1}}), list({{"b", 2}, {"a", 1}}));
    EXPECT_EQ(list({{"a", 0.0}, {"b", 0.f}}), list({{"a", -0.0}, {"b", -0.f}}));
}

TEST(ParameterList, IsComparedAsItIsNow)
{
    const ParameterList one(Parameters({{"a", 1}}));
    const ParameterList two(Parameters({{"a", 1}, {"b", 2}}));
    ParameterList list = one;
    EXPECT_EQ(one, list);
    // Each change follows a comparison, so anything kept from the older contents would show up in
    // the next one. Push, copy and assignment from a temporary are covered in turn.
    list.push("b", 2);
    EXPECT_EQ(two, list);
    list = one;
    EXPECT_EQ(list, one);
    list = ParameterList(two);
    EXPECT_EQ(two, list);
}

TEST(ParameterList, IsToldFromHundredsOfSimilarOnesAtOnce)
{
    const auto ending_with = [](int last) {
        ParameterList list;
        // The names run from 0 to 198 and then 0 comes again, so each list has a duplicate name.
        // The lists differ only in the value of last.
        for (int i = 0; i < 200; ++i)
            list.push(std::to_string(i % 199), 0);
        list.push("last", last);
        return list;
    };
    std::vector<ParameterList> kept;
    for (int i = 0; i < 300; ++i)
        kept.push_back(ending_with(i));
    const std::clock_t start = std::clock();
    // Makes 300 times 300, or 90,000, comparisons of lists with 201 entries; each list must equal
    // itself alone.
    for (const ParameterList& wanted : kept)
        ASSERT_EQ(std::count(kept.begin(), kept.end(), wanted), 1);
    EXPECT_LT(std::clock() - start, 3 * CLOCKS_PER_SEC) << "a search for each entry takes many times as long";
}

TEST(ParameterList, ComparesThousandsOfEntriesAtOnce)
{
    constexpr int count = 50'000;
    ParameterList rising, falling;
    for (int i = 0; i < count; ++i) {
        rising.push(std::to_string(i), i);
        falling.push(std::to_string(count - 1 - i), count - 1 - i);
    }
    // A search from the front for each entry would take 1 + 2 + ... + 50,000, about 1.25 billion
    // steps.
    const std::clock_t start = std::clock();
    EXPECT_TRUE(rising == falling);
    EXPECT_LT(std::clock() - start, 3 * CLOCKS_PER_SEC) << "a search for each entry takes many times as long";
}
