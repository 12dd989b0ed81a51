// What clients get of published values from pass to pass.

#include "json_output.h"
#include "publishing/diff_writer.h"

#include <cmath>
#include <functional>
#include <gtest/gtest.h>
#include <malloc.h>

using namespace vorta::View;
using test_support::JsonOutput;

namespace
{

using Write = std::function<void(IDataSet&)>;

/// The "data" of the update that one pass brings; "" = no update.
std::string pass(PublishedValue& last, const Write& write)
{
    JsonOutput output;
    RequestResult result(output.writer);
    const ParameterList none;
    // Compares with what the previous pass left in last and keeps the new state there, so
    // successive calls with the same object act like passes for one client.
    DiffWriter changes(last, result, none, "O", "M");
    write(changes);
    // Returns the raw output instead of a fixed "", so that anything written without a change
    // would show up.
    if (!changes.finish())
        return output.text();
    const std::string text = output.text();
    const std::string head = R"("methodID":"M","data":)", tail = R"(,"response":"Diff"}},"id":)";
    const size_t start = text.find(head) + head.size();
    const size_t end = text.find(tail);
    // If the expected end is missing, the whole update is returned, and the failed comparison
    // shows it.
    return end == std::string::npos ? text : text.substr(start, end - start);
}

/// Writes the first value, which the client gets whole, and then the others.
void expect_passes(std::initializer_list<std::pair<Write, std::string>> passes)
{
    // Shared by all passes, so each expected text is the difference to the entry before it, and
    // the order of the entries matters.
    PublishedValue last;
    int number = 0;
    for (const auto& [write, data] : passes) {
        EXPECT_EQ(pass(last, write), data) << "pass " << ++number;
        // Repeating a pass unchanged must stay silent, whatever kind of value it was.
        EXPECT_EQ(pass(last, write), "") << "again";
    }
}

Write value(Value value)
{
    return [=](IDataSet& out) { out.value(value); };
}
Write array(std::vector<Value> values)
{
    // Captures by copy, because the returned function runs after the parameters are gone.
    return [=](IDataSet& out) {
        out.array();
        for (const Value& value : values)
            out.value(value);
        out.endArray();
    };
}
/// An object with one member.
Write in(const char* name, Write write)
{
    return [=](IDataSet& out) {
        out.node().key(name);
        write(out);
        out.endNode();
    };
}
// An object with several members, written in the given order. The members are writers themselves,
// so objects can be nested to any depth.
Write all(std::vector<std::pair<const char*, Write>> members)
{
    return [=](IDataSet& out) {
        out.node();
        for (const auto& [name, write] : members) {
            out.key(name);
            write(out);
        }
        out.endNode();
    };
}
// Like array(), but the elements are writers, which allows objects and arrays as elements.
Write elements(std::vector<Write> writes)
{
    return [=](IDataSet& out) {
        out.array();
        for (const Write& write : writes)
            write(out);
        out.endArray();
    };
}

} // namespace

// Each entry changes type or value. 0.1 arrives as the nearest float, while 1e300 is beyond the
// range of float and stays as it is; NaN has no form in JSON and becomes null.
TEST(DiffWriter, TellsWhichScalarHasChanged)
{
    expect_passes({
        {value(7), "7"},
        {value(8), "8"},
        {value(nullptr), "null"},
        {value("a"), R"("a")"},
        {value(true), "true"},
        {value(false), "false"},
        {value(3000000000u), "3000000000"},
        {value(0.1), "0.10000000149011612"},
        {value(1e300), "1e300"},
        {value(NAN), "null"},
        {in("a", value(1)), R"({"a":1})"},
        {value(1), "1"},
    });
    PublishedValue last;
    pass(last, value(5));
    // The number type differs, but the value written would not, so no update is due.
    EXPECT_EQ(pass(last, value(5.0)), "") << "the client sees the same";
}

// An update holds only changed members and the keys that lead to them: c going from 2 to 3 gives
// {"b":{"c":3}}, without a and e. A member that is no longer written is not mentioned, as with b
// in the sixth pass.
TEST(DiffWriter, WritesTheWayToAChange)
{
    const auto tree = [](int a, int c, int d) {
        return all({{"a", value(a)}, {"b", all({{"c", value(c)}, {"e", in("d", value(d))}})}});
    };
    expect_passes({
        {tree(1, 2, 3), R"({"a":1,"b":{"c":2,"e":{"d":3}}})"},
        {tree(1, 3, 3), R"({"b":{"c":3}})"},
        {tree(1, 3, 4), R"({"b":{"e":{"d":4}}})"},
        {tree(5, 5, 5), R"({"a":5,"b":{"c":5,"e":{"d":5}}})"},
        {all({{"b", in("c", value(6))}, {"a", value(6)}}), R"({"b":{"c":6},"a":6})"},
        {all({{"a", value(6)}, {"new", in("#p", array({}))}}), R"({"new":{"#p":[]}})"},
        {all({{"a", in("x", value(1))}}), R"({"a":{"x":1}})"},
        {all({{"a", value(1)}}), R"({"a":1})"},
    });
}

// There is no way to address a single element, so one change sends the array from its start:
// pair(3, 2) after pair(1, 2) repeats the unchanged {"v":2}. The object around the array is still
// reduced to the path.
TEST(DiffWriter, SendsArraysWhole)
{
    const auto pair = [](int a, int b) { return elements({in("v", value(a)), in("v", value(b))}); };
    expect_passes({
        {in("l", array({1, 2})), R"({"l":[1,2]})"},
        {in("l", array({1, 2, 3})), R"({"l":[1,2,3]})"},
        {in("l", array({1})), R"({"l":[1]})"},
        {in("l", array({})), R"({"l":[]})"},
        {in("l", array({0.1, "a", nullptr})), R"({"l":[0.1,"a",null]})"},
        {in("l", pair(1, 2)), R"({"l":[{"v":1},{"v":2}]})"},
        {in("l", pair(3, 2)), R"({"l":[{"v":3},{"v":2}]})"},
        {in("l", elements({array({1, 2}), array({3})})), R"({"l":[[1,2],[3]]})"},
        {in("l", elements({array({1}), array({3})})), R"({"l":[[1],[3]]})"},
        {elements({in("l", array({1}))}), R"([{"l":[1]}])"},
        {elements({in("l", array({2}))}), R"([{"l":[2]}])"},
    });
}

// Within an array a vanished member does count as a change, because the client gets the array
// whole. When the second element moves to the front, nothing of the old first one, such as
// "acknowledged", may stay with it.
TEST(DiffWriter, ForgetsMembersThatAnElementNoLongerHas)
{
    const Write first = all({{"id", value(1)}, {"acknowledged", value(true)}}), second = in("id", value(2));
    expect_passes({
        {elements({first, second}), R"([{"id":1,"acknowledged":true},{"id":2}])"},
        {elements({second}), R"([{"id":2}])"},
        {elements({all({{"new", first}, {"id", value(2)}})}),
         R"([{"new":{"id":1,"acknowledged":true},"id":2}])"},
        {elements({all({{"id", value(2)}, {"new", first}})}), ""}, // the order is no change
        {elements({all({{"id", value(2)}, {"new", in("id", value(1))}})}), R"([{"id":2,"new":{"id":1}}])"},
        {elements({all({})}), "[{}]"},
    });
}

// Dates count by their written form: the suffix is +00:00, Z or none depending on the call and
// type, and type 4 yields null.
TEST(DiffWriter, ComparesDatesAsTheyAreGiven)
{
    using Type = IDataSet::DateTimeType;
    const auto utc = [](unsigned long seconds) {
        return [=](IDataSet& out) { out.utcDateTime(seconds, 0, 0); };
    };
    const auto date = [](Type type) { return [=](IDataSet& out) { out.dateTime(0, 0, type); }; };
    expect_passes({
        {utc(0), R"("1970-01-01T00:00:00.000+00:00")"},
        {utc(1), R"("1970-01-01T00:00:01.000+00:00")"},
        {date(Type::Utc), R"("1970-01-01T00:00:00.000Z")"},
        {date(static_cast<Type>(4)), "null"},
        {elements({date(Type::Unzoned), date(static_cast<Type>(4))}), R"(["1970-01-01T00:00:00.000",null])"},
    });
}

/// A display may stay subscribed for months.
TEST(DiffWriter, KeepsNothingOfEarlierValues)
{
    PublishedValue last;
    // The number i makes each pass an update, and texts of 20 to 69 characters are too long for
    // the string's internal buffer, so they need heap memory.
    const auto change = [&](int from, int to) {
        for (int i = from; i < to; ++i)
            pass(last,
                 all({{"text", value(std::string(20 + i % 50, 'x'))}, {"l", array({i, i % 7, "abc"})}}));
    };
    // Goes through all 50 text lengths twice, so that buffers have grown to their size before
    // memory is measured.
    change(0, 100);
    const auto used = mallinfo2().uordblks;
    change(100, 3000);
    // Keeping just one text of 20 characters from each of the 2900 passes would take at least
    // 58000 bytes, far above the 5000 allowed.
    EXPECT_LT(mallinfo2().uordblks, used + 5000);
}
