// Components that call the writer in any order: the value is JSON, and a publication begins with the same one.

#include "json_output.h"
#include "publishing/diff_writer.h"
#include "replies/component_output.h"

#include <functional>
#include <gtest/gtest.h>
#include <random>

using namespace vorta::View;
using test_support::JsonOutput;

namespace
{

using Calls = std::vector<std::function<void(IDataSet&)>>;

// Makes 0 to 29 calls without regard to nesting, so ends without a beginning, values without a key
// and keys without a value all occur. Keys have two chances in eight. The running number makes the
// keys distinct and tells the values apart.
Calls random_calls(std::mt19937& random)
{
    Calls calls(random() % 30);
    int number = 0;
    for (auto& call : calls) {
        ++number;
        switch (random() % 8) {
        case 0: call = [](IDataSet& out) { out.node(); }; break;
        case 1: call = [](IDataSet& out) { out.array(); }; break;
        case 2: call = [](IDataSet& out) { out.endNode(); }; break;
        case 3: call = [](IDataSet& out) { out.endArray(); }; break;
        case 4: call = [](IDataSet& out) { out.text("Press", "Title"); }; break;
        case 5: call = [number](IDataSet& out) { out.value(number); }; break;
        default: call = [number](IDataSet& out) { out.key(std::to_string(number)); }; break;
        }
    }
    return calls;
}

// Replays a recorded sequence, so that different outputs can be given exactly the same calls.
void make(const Calls& calls, IDataSet& out)
{
    ComponentOutput value(out);
    value.begin();
    for (const auto& call : calls)
        call(value);
    value.finish();
}

/// Reads the value out of an update.
JsonDocument value_in(const std::string& update)
{
    JsonDocument text;
    // Only the part before the first '~' is JSON.
    text.Parse(update.substr(0, update.find('~')).c_str());
    EXPECT_FALSE(text.HasParseError()) << update;
    JsonDocument value;
    // Copied with the allocator of the result, since the parsed text is destroyed on return.
    value.CopyFrom(member(member(member(text, "params"), "data"), "data"), value.GetAllocator());
    return value;
}

} // namespace

TEST(ComponentOutput, IsOneValueWhateverIsWritten)
{
    // The fixed seed repeats the same 3000 sequences in every run, so a failure can be reproduced.
    std::mt19937 random(1);
    const ParameterList none;
    for (int round = 0; round < 3000; ++round) {
        const Calls calls = random_calls(random);
        JsonOutput got;
        RequestResult result(got.writer);
        make(calls, result.setUpdate("O", "M", none));
        result.endUpdate("Data");

        // New in each round, so the first publication brings the whole value and can be compared
        // with the direct reply.
        PublishedValue last;
        const auto publish = [&] {
            JsonOutput published;
            RequestResult update(published.writer);
            DiffWriter changes(last, update, none, "O", "M");
            make(calls, changes);
            changes.finish();
            return published.text();
        };
        const std::string first = publish();
        const JsonDocument value = value_in(got.text());
        // With nothing written there is no publication at all, whereas the reply still has to hold
        // a value and gets null.
        if (first.empty())
            EXPECT_TRUE(value.IsNull()) << "nothing was written";
        else
            EXPECT_EQ(value_in(first), value) << first << '\n' << got.text();
        // The same calls once more change nothing and must not cause an update.
        EXPECT_EQ(publish(), "") << first;
    }
}
