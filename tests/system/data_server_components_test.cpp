// Components that make mistakes: what they throw, what they write wrongly, and calls that take long. One client at most
// is hurt by it.

#include "data_server.h"
#include "kernel.h"

#include <stdexcept>

using namespace bench;
using namespace test_support;

namespace
{

// This is 0xC0910A05 read as a signed 32-bit number, the same status that logged() expects in
// hexadecimal.
constexpr int has_thrown = -1064236539;

class DataServerComponents : public DataServerTest
{
protected:
    /// What the server has logged since it was asked last.
    std::string take_log()
    {
        // std::exchange yields the old offset while it stores the new end, so a second call
        // without new entries returns an empty string.
        const std::string all = plc.event_log("$hxlogconn").text();
        return all.substr(std::exchange(log_read_, all.size()));
    }

private:
    size_t log_read_ = 0;
};

std::string failed(const char* response) { return error(response, has_thrown, "Method returned error"); }

std::string answer(int id, const char* method, const std::string& data)
{
    // The reply to write() carries the id 3, while id is the number that the server gives its
    // updates. That count runs on across clients: the display below gets 2, and the next client's
    // subscription takes 3.
    return success(3) + update(id, "Press1", method, data);
}

std::string logged(const std::string& method, const std::string& thrown)
{
    return "C0910A05 by vorta.Server: -, Press1, " + method + ", " + thrown + "\n";
}

} // namespace

TEST_F(DataServerComponents, ThrowWithoutHurtingOthers)
{
    int value = 1;
    press->getter("Val", [&](IDataSet& out) { out.value(value); });
    press->full_getter("Nth", [](Parameters parameters, ISession&, IDataSet& out) {
        out.array();
        // The array is already open when std::stoi("first") throws, so the half-written value has
        // to be dropped before the error goes out.
        out.value(std::stoi(parameters[0].value.asText().str()));
        return 0l;
    });
    press->getter("Number", [](IDataSet&) { throw 5; });
    press->getter("Memory", [](IDataSet&) { throw std::bad_alloc(); });
    press->setter("Val", [](Parameters, ISession&, IDataGet&, IResult&) { throw std::logic_error("no"); });
    press->async_getter("Later", [](IDataSet&, IResult&) { throw std::logic_error("never"); });
    // The answer is complete before the throw, so the client gets its data and the exception shows
    // up in the log alone.
    press->async_getter("Done", [](IDataSet& out, IResult& result) {
        result.started();
        out.value(7);
        result.completed();
        throw std::logic_error("too late");
    });
    ViewClient display = subscriber();
    EXPECT_EQ(display.ask(write("Press1", "Subscribe", "Val")),
              answer(2, "Val", R"(,"data":1,"response":"Diff")"));

    ViewClient client = subscriber();
    const std::string first = R"(,"parameter":{"n":"first"})";
    // Both calls are answered with an error, yet the log gets one line. Numbers 4 and 6 are begun
    // and dropped, 5 and 7 are sent.
    for (int id : {4, 6}) // the getter's update was begun before
        EXPECT_EQ(client.ask(write("Press1", "Get", "Nth", first)),
                  answer(id + 1, "Nth", first + failed("GetError")));
    EXPECT_EQ(take_log(), logged("Nth", "stoi")) << "once for each method";
    EXPECT_EQ(client.ask(write("Press1", "Get", "Number")), answer(9, "Number", failed("GetError")));
    EXPECT_EQ(take_log(), logged("Number", "unknown exception"));
    EXPECT_EQ(client.ask(write("Press1", "Get", "Memory")), answer(11, "Memory", failed("GetError")));
    EXPECT_EQ(take_log(), logged("Memory", "std::bad_alloc"));
    EXPECT_EQ(client.ask(write("Press1", "Set", "Val")), answer(12, "Val", failed("SetError")));
    EXPECT_EQ(take_log(), logged("Val", "no")) << "the getter is another method";
    EXPECT_EQ(client.ask(write("Press1", "Get", "Later")), answer(14, "Later", failed("GetError")));
    EXPECT_EQ(take_log(), logged("Later", "never"));
    EXPECT_EQ(client.ask(write("Press1", "Get", "Done")),
              answer(16, "Done", R"(,"data":7,"response":"Data")"));
    EXPECT_EQ(take_log(), logged("Done", "too late"));

    value = 2;
    plc.run(500ms);
    EXPECT_EQ(display.received(), update(17, "Press1", "Val", R"(,"data":2,"response":"Diff")"));
}

TEST_F(DataServerComponents, MayThrowInPublications)
{
    bool fails = false;
    press->getter("Val", [&](IDataSet& out) {
        out.node().key("a").value(1);
        // Throws with the object still open, so the pass has to discard a partial value without
        // losing the one it compares with.
        if (fails)
            throw std::runtime_error("lost");
        out.endNode();
    });
    ViewClient client = subscriber();
    client.ask(write("Press1", "Subscribe", "Val"));
    fails = true;
    // One second covers two passes. Each sends an error, numbers 3 and 4, but the method is logged
    // once.
    plc.run(1s);
    EXPECT_EQ(client.received(), update(3, "Press1", "Val", failed("GetError")) +
                                     update(4, "Press1", "Val", failed("GetError")));
    EXPECT_EQ(take_log(), logged("Val", "lost"));
    fails = false;
    plc.run(500ms);
    EXPECT_EQ(client.received(), "") << "the value is still the one that the client has";
}

TEST_F(DataServerComponents, TellSubscribersWhenTheyFail)
{
    // The last argument makes the value come with the subscription to the object, so this getter
    // is called although the client sends no Subscribe for it.
    press->getter(
        "Val", [](IDataSet&) { throw 5; }, true);
    ViewClient client(plc);
    EXPECT_EQ(client.ask(subscribe("Press1")),
              success(2) + update(1, "Press1", "GetActiveState", R"(,"data":null,"response":"OK")") +
                  update(2, "Press1", "Val", error("GetError", has_thrown, "Subscribe not possible")));
}

/// The end of a publication runs in a destructor.
TEST_F(DataServerComponents, MayThrowWhenClientsComeAndGo)
{
    const char* const setters[] = {"__CONNECT", "__INIT_Val", "__EXIT_Val", "__DISCONNECT"};
    press->getter(
        "Val", [](IDataSet& out) { out.value(1); }, true);
    std::string log;
    for (const char* name : setters) {
        press->setter(name, [](Parameters, ISession&, IDataGet&, IResult&) { throw std::bad_alloc(); });
        log += logged(name, "std::bad_alloc");
    }
    // The second round must add nothing to the log, because these methods have already been logged
    // in the first.
    for (int round = 0; round < 2; ++round) {
        ViewClient client = subscriber();
        EXPECT_TRUE(client->open());
        // Unsubscribing first puts __EXIT_Val before __DISCONNECT, as in the expected log. On a
        // bare close the server calls them the other way round.
        client.ask(write("Press1", "Unsubscribe", "Val"));
        client->close();
        client.step();
    }
    EXPECT_EQ(take_log(), log);
}

/// Nobody waits for what such a setter reports.
TEST_F(DataServerComponents, MayReportLaterThatClientsHaveComeAndGone)
{
    // These pointers are used after the setters have returned and the connection has closed, so
    // the server must keep the results alive until they are ended.
    std::vector<IResult*> results;
    press->getter(
        "Val", [](IDataSet& out) { out.value(1); }, true);
    for (const char* name : {"__CONNECT", "__INIT_Val", "__EXIT_Val", "__DISCONNECT"})
        press->setter(name,
                      [&](Parameters, ISession&, IDataGet&, IResult& result) { results.push_back(&result); });
    ViewClient client = subscriber();
    client->close();
    client.step();
    ASSERT_EQ(results.size(), 4u);
    plc.run(1s);
    for (IResult* result : results) {
        result->started();
        result->completed();
    }
    // A new client is served as usual. Number 5 follows two updates for each of the two
    // subscriptions; the late reports took none.
    EXPECT_EQ(subscriber().ask(write("Press1", "Get", "Val")),
              answer(5, "Val", R"(,"data":1,"response":"Data")"));
}

TEST_F(DataServerComponents, GiveEachClientOneValueWhateverTheyWrite)
{
    using Out = IDataSet&;
    // Each row pairs a writer with the JSON that must result. Together they fix the rules: a
    // complete value takes nothing more, open containers get closed, a key without a value becomes
    // null, and ends that match nothing are ignored.
    const struct
    {
        const char* name;
        void (*write)(Out);
        const char* data;
    } cases[] = {
        {"as it should be", [](Out o) { o.node().key("a").array().value(1).endArray().endNode(); },
         R"({"a":[1]})"},
        {"left open", [](Out o) { o.node().key("a").value(1).key("b").array().node().key("c").value(2); },
         R"({"a":1,"b":[{"c":2}]})"},
        {"key without a value", [](Out o) { o.node().key("a").key("b").value(1).key("c").endNode(); },
         R"({"a":null,"b":1,"c":null})"},
        {"one end too many", [](Out o) { o.node().key("a").value(1).endNode().endNode().endArray(); },
         R"({"a":1})"},
        {"only ends", [](Out o) { o.endNode().endArray().value(1); }, "1"},
        {"two scalars", [](Out o) { o.value(1).value(2); }, "1"},
        {"two objects",
         [](Out o) {
             o.node().key("a").value(1).endNode();
             o.node().key("a").node().key("b").value(2).endNode().endNode();
         },
         R"({"a":1})"},
        {"no key",
         [](Out o) {
             // Values in an object need a key. The scalar, the inner object and the array are
             // skipped, but their ends are still matched, so the outer object stays open for the
             // key a.
             o.node().value(1).node().key("b").value(2).endNode().array().value(3).endArray();
             o.key("a").value(4).endNode();
         },
         R"({"a":4})"},
        {"key outside an object", [](Out o) { o.key("a").array().key("b").value(1).endArray(); }, "[1]"},
        {"end of the wrong kind", [](Out o) { o.array().value(1).endNode().value(2).endArray(); }, "[1,2]"},
        {"forgotten end inside",
         [](Out o) {
             // The first endNode meets an open array: it closes l and then the object around it,
             // so b lands in the outer object. In the row above no object is open, and endNode is
             // ignored.
             o.node().key("a").node().key("l").array().value(1).endNode().key("b").value(2).endNode();
         },
         R"({"a":{"l":[1]},"b":2})"},
        {"values of no kind",
         [](Out o) {
             Value unknown(1);
             unknown.kind = static_cast<Value::Kind>(7);
             o.node().key("a").value(unknown);
             o.key("b").dateTime(0, 0, static_cast<IDataSet::DateTimeType>(4)).endNode();
         },
         R"({"a":null,"b":null})"},
    };
    press->getter("Val", [](IDataSet& out) { out.value(1); });
    ViewClient client = subscriber();
    const auto ask = [&](const char* request, const char* method) {
        std::string text = client.ask(write("Press1", request, method));
        const std::string head = R"("data":{"methodID":")" + std::string(method) + R"(","data":)";
        // Messages end in '~', so this demands one acknowledgement and one update whatever the
        // writer did.
        EXPECT_EQ(std::count(text.begin(), text.end(), '~'), 2) << text;
        text.erase(0, text.find(head) + head.size());
        // Cut before the response, which is Data for Get and Diff for Subscribe, so that one
        // expected text fits both.
        return text.substr(0, text.find(",\"response\""));
    };
    int number = 0;
    for (const auto& [name, write_value, data] : cases) {
        const std::string method = "Get" + std::to_string(++number), later = method + "Later";
        press->getter(method.c_str(), write_value);
        // The reference binds to the row in cases, which lives until the test ends, so the lambda
        // stays valid after this iteration.
        press->async_getter(later.c_str(), [&write = write_value](IDataSet& out, IResult& result) {
            out.value("too early");
            result.started();
            write(out);
            result.started();
            result.completed();
            // After completed() the answer is closed: neither this text nor the calls below may
            // change it or send another message.
            out.value("too late");
            result.completed();
            result.failed({1});
        });
        EXPECT_EQ(ask("Get", method.c_str()), data) << name;
        EXPECT_EQ(ask("Get", later.c_str()), data) << name;
        EXPECT_EQ(ask("Subscribe", method.c_str()), data) << name;
    }
    // Two passes call the twelve subscribed writers again. Their repaired values must compare as
    // equal, even where the writing was malformed.
    plc.run(1s);
    EXPECT_EQ(client.received(), "") << "nothing has changed";
}

/// A loop that opens an array for each element and closes none. The server's task has a small stack.
TEST_F(DataServerComponents, CannotNestTheirValuesWithoutEnd)
{
    press->getter("Deep", [](IDataSet& out) {
        for (int i = 0; i < 100'000; ++i)
            out.array().value(i);
    });
    ViewClient client = subscriber();
    for (const char* kind : {"Get", "Subscribe"}) {
        const std::string text = client.ask(write("Press1", kind, "Deep"));
        // Levels beyond 64 are dropped, while those that were kept are closed, so the brackets
        // still balance.
        EXPECT_EQ(std::count(text.begin(), text.end(), '['), 64);
        EXPECT_EQ(std::count(text.begin(), text.end(), ']'), 64);
    }
}

// ---- calls that take long

class SlowComponent : public DataServerComponents
{
protected:
    // Slow takes 2 ms for each call and keeps its value. Count differs on each call, so a pass
    // that reads it has a change to send.
    SlowComponent()
    {
        press->getter("Slow", [](IDataSet& out) {
            RtkSleepTaskUsec(2000);
            out.value(1);
        });
        press->getter("Count", [this](IDataSet& out) { out.value(++count_); });
    }
    /// The longest time between two steps of the server, within a second.
    Usec longest_step()
    {
        Usec longest{}, last = plc.clock().now();
        int seen = steps();
        for (int i = 0; i < 1000; ++i) {
            plc.run(1ms);
            const Usec now = plc.clock().now();
            // Measured before last moves on, so a gap that has just ended counts in full, and so
            // does one still running when the second is over.
            longest = std::max(longest, now - last);
            if (std::exchange(seen, steps()) != steps())
                last = now;
        }
        return longest;
    }

private:
    // Relies on the server calling hxaccept in its steps; that call is the sign of life that
    // longest_step() watches.
    int steps() const { return plc.calls_of("hxaccept"); }

    int count_ = 0;
};

TEST_F(SlowComponent, LeavesTimeBetweenTheSteps)
{
    std::vector<ViewClient> clients;
    for (int i = 0; i < 20; ++i)
        clients.push_back(subscriber());
    // These 400 requests of 2 ms need 800 ms of getter time, far more than one step of 25 ms may
    // hold.
    for (ViewClient& client : clients)
        for (int i = 0; i < 20; ++i)
            client.send(write("Press1", "Get", "Slow"));
    EXPECT_LT(longest_step(), 25ms);
    plc.run(2s);
    for (ViewClient& client : clients) {
        const std::string received = client.received();
        EXPECT_EQ(std::count(received.begin(), received.end(), '~'), 40);
    }
}

TEST_F(SlowComponent, LeavesTimeBetweenPublications)
{
    ViewClient client = subscriber(), other = subscriber();
    // Different parameters make these 100 separate subscriptions. Reading all of them takes about
    // 200 ms, so a pass has to be split over steps.
    for (int i = 0; i < 100; ++i)
        client.send(write("Press1", "Subscribe", "Slow", R"(,"parameter":{"n":)" + std::to_string(i) + "}"));
    EXPECT_LT(longest_step(), 25ms);
    EXPECT_NE(other.ask(write("Press1", "Get", "Count")), "");
}

/// A display polls a slow getter without a pause, beside others that do the same.
TEST_F(SlowComponent, DoesNotKeepPublicationsFromThoseWhoPoll)
{
    std::vector<ViewClient> clients;
    for (int i = 0; i < 3; ++i) {
        clients.push_back(subscriber());
        clients[i].ask(write("Press1", "Subscribe", "Count"));
    }
    std::vector<ptrdiff_t> updates(clients.size());
    // In each round 3 clients ask for 5 slow values, which is 30 ms of work. 300 rounds make 9 s,
    // or about 18 publication intervals of 500 ms, of which more than 10 must reach each client.
    for (int i = 0; i < 300; ++i)
        for (size_t number = 0; number < clients.size(); ++number) {
            for (int request = 0; request < 5; ++request)
                clients[number].send(write("Press1", "Get", "Slow"));
            updates[number] += clients[number].next().find(R"("response":"Diff")") != std::string::npos;
        }
    for (ptrdiff_t count : updates)
        EXPECT_GT(count, 10);
}
