// Clients of the data server that are slow, many, broken or hostile, and the server's end.

#include "data_server.h"
#include "kernel.h"
#include "runtime/memory_blocks.h"
#include "sockets.h"

#include <random>

using namespace bench;
using namespace test_support;

namespace
{

// The controller runs the server with the component `press`, which these tests give getters and
// setters, while clients of many kinds talk to it. One well-behaved client is connected in each
// test, to show that the others do not hold up the server. Memory is measured over the platform's
// live blocks.
class DataServerClients : public DataServerTest
{
protected:
    DataServerClients()
    {
        press->getter("Val", [](IDataSet& out) { out.value(5); });
        press->setter("Val", [](Parameters, ISession&, IDataGet& in, IResult& result) {
            in.value(in.getRoot());
            result.completed();
        });
    }

    /// Another client is answered in the next step, whatever this one does.
    bool is_served() { return is_answered(good_.ask(get)); }

    const std::string get = write("Press1", "Get", "Val");
    /// What `get` brings, without the update's id.
    static bool is_answered(const std::string& text)
    {
        return text.find(R"("data":5,"response":"Data")") != text.npos;
    }

    /// A long value, as the trace of a movement is one.
    void add_curve()
    {
        press->getter("Curve", [this](IDataSet& out) {
            out.array();
            // All numbers have five digits, so with its commas the curve is about 60'000 bytes
            // long. The shift changes each of them but not the length.
            for (int i = 0; i < 10'000; ++i)
                out.value(10'000 + i + shift_);
            out.endArray();
        });
    }
    void change_curve() { ++shift_; }

    // Meant for comparing two moments of a test: a difference that grows with the number of
    // requests or connections is memory that does not come back.
    static uint64_t used_memory()
    {
        uint64_t used = 0;
        for (const platform::MemoryBlock& block : platform::live_memory_blocks())
            used += block.size;
        return used;
    }

    /// Walks through a value and looks at everything in it.
    static bool visit(IDataGet& in)
    {
        // The visitor reads the length of names and texts, so that the walk really touches what
        // the server has parsed instead of just passing over it.
        struct Visitor final : View::IDataVisitor
        {
            bool node() override { return true; }
            bool endNode() override { return true; }
            bool array() override { return true; }
            bool endArray() override { return true; }
            bool key(llvm::StringRef name) override { return name.size() < 1000; }
            bool value(Value value) override
            {
                return value.kind != Value::Kind::text || value.text.length < 1000;
            }
        } visitor;
        return in.accept(visitor, nullptr);
    }

private:
    // This client is connected before the body of the constructor runs and stays until the end.
    // Tests that count disconnections when the server stops have to count it too.
    ViewClient good_ = subscriber();
    int shift_ = 0;
};

} // namespace

TEST_F(DataServerClients, MessagesEndWithTheirLastSegment)
{
    ViewClient client = subscriber();
    // A part of a message brings no answer. The rest, sent in the next step, has to be joined to
    // it.
    EXPECT_EQ(client.ask(get.substr(0, 50)), "");
    EXPECT_TRUE(is_answered(client.ask(get.substr(50))));
    // Here the closing character is cut off and a line break put in its place, which must end the
    // message as well.
    EXPECT_TRUE(is_answered(client.ask(get.substr(0, get.size() - 1) + "\r\n")));

    std::string exact = get;
    // The spaces go in before the closing character and fill the message up to exactly 5000 bytes.
    exact.insert(exact.size() - 1, 5000 - exact.size(), ' ');
    EXPECT_TRUE(is_answered(client.ask(exact)));
}

TEST_F(DataServerClients, SlowReadersGetEverythingInOrder)
{
    ViewClient client = subscriber();
    // The client takes only 20 bytes, so the first answer gets stuck halfway. The second request
    // must then wait without its answer getting mixed into the first.
    client->take(20);
    EXPECT_EQ(client.ask(get).size(), 20u);
    EXPECT_EQ(client.ask(get), "") << "no new answer while an earlier one waits";
    client->take(100'000);
    const std::string rest = client.next() + client.next();
    // Only the end is compared, because the beginning is what is left of the first answer, whose
    // first 20 bytes are already gone.
    EXPECT_TRUE(rest.ends_with(success(3) + update(5, "Press1", "Val", R"(,"data":5,"response":"Data")")))
        << rest;
}

TEST_F(DataServerClients, LeaveOneByOne)
{
    std::string left;
    press->setter("__DISCONNECT",
                  [&](Parameters, ISession& session, IDataGet&, IResult&) { left += session.user(); });
    std::vector<ViewClient> clients;
    for (const char* user : {"a", "b", "c"}) {
        clients.emplace_back(plc);
        clients.back().ask(request(1, "userChanged", std::string(R"({"userId":")") + user + "\"}"));
    }
    for (ViewClient& client : clients)
        client->close();
    // All three have closed at once, but the server sees off one in each step, in the order in
    // which they came. The last "abc" is a further step in which nobody may be reported again.
    for (const char* all : {"a", "ab", "abc", "abc"}) {
        clients[0].step();
        EXPECT_EQ(left, all);
    }
}

/// Some libraries open a connection for each request, and a display that asks again at once connects in every step.
TEST_F(DataServerClients, AreServedWhileOthersConnect)
{
    int answered = 0;
    for (int step = 0; step < 100; ++step) {
        Client brief = plc.network().connect(4213);
        answered += is_served();
        brief.close();
    }
    EXPECT_EQ(answered, 100);
}

/// A step has no time for all clients then.
TEST_F(DataServerClients, GoAsTheyComeWhileAComponentIsSlow)
{
    press->getter("Slow", [](IDataSet& out) {
        // Three clients ask for this value in each round, which makes 21 ms of waiting, while a
        // round lasts only 10 ms. The server therefore falls behind.
        RtkSleepTaskUsec(7000);
        out.value(1);
    });
    std::vector<ViewClient> patient;
    for (int i = 0; i < 3; ++i)
        patient.push_back(subscriber());
    const auto connect_often = [&] {
        for (int step = 0; step < 200; ++step) {
            for (ViewClient& client : patient)
                client.send(write("Press1", "Get", "Slow"));
            Client brief = plc.network().connect(4213);
            plc.run(10ms);
            brief.close();
        }
    };
    // The first run brings the memory up to its usual level. The second opens another 200 short
    // connections, and if these piled up, the memory would go on growing beyond the margin.
    connect_often();
    const uint64_t used_before = used_memory();
    connect_often();
    EXPECT_LT(used_memory(), used_before + 100'000);
}

TEST_F(DataServerClients, MayNestAsDeeplyAsTheyLike)
{
    ViewClient nested(plc);
    // The text is 100'000 open brackets and the closing character. A parser that calls itself for
    // each level could run out of stack here, but the answer must be an ordinary parse error.
    nested.send(std::string(100'000, '[') + '~');
    EXPECT_TRUE(is_served());
    EXPECT_EQ(nested.received(), failure(-32700));
}

TEST_F(DataServerClients, AreDroppedWhenTheirMessageNeverEnds)
{
    ViewClient endless(plc);
    // Neither a closing character nor a line break ever comes, so the server can only go on
    // collecting or give the client up. The other client must be answered in all the steps until
    // then.
    endless.send(std::string(2'000'000, '{'));
    for (int step = 0; step < 20; ++step)
        EXPECT_TRUE(is_served());
    EXPECT_FALSE(endless->open());
}

TEST_F(DataServerClients, AreDroppedWhenTheyGoWithAnAnswerAndAMessageWaiting)
{
    ViewClient client = subscriber();
    client->take(20);
    client.ask(get);
    client.ask(get);
    // At this point one answer is half sent and a second request is waiting. The setter is added
    // only now, but before the next step, in which the server notices the loss, and it must be
    // called just once.
    client->reset();
    int gone = 0;
    press->setter("__DISCONNECT", [&](Parameters, ISession&, IDataGet&, IResult&) { ++gone; });
    EXPECT_TRUE(is_served());
    EXPECT_EQ(gone, 1);
}

/// They may ask for an end of just what they cannot read.
TEST_F(DataServerClients, AreAnsweredWhenMoreIsPublishedThanTheyCanRead)
{
    add_curve();
    ViewClient slow = subscriber();
    slow.ask(write("Press1", "Subscribe", "Curve"));
    // The end of the subscription and a simple request go out together. The answer to the latter
    // shows that the server still reads from a client that has fallen behind.
    const std::string message = write("Press1", "Unsubscribe", "Curve") + get;
    std::string received;
    for (int step = 0; step < 1000 && !is_answered(received); ++step) {
        if (step == 100)
            slow.send(message);
        // The curve changes in every step, so something new is always due. At 500 bytes in a step
        // the client needs about 120 steps for a single curve and can never keep up.
        change_curve();
        slow->take(500);
        received += slow.next();
    }
    EXPECT_TRUE(is_answered(received));
}

TEST_F(DataServerClients, GetThousandsOfAnswersInManySteps)
{
    ViewClient greedy = subscriber();
    std::string many;
    for (int i = 0; i < 3000; ++i)
        many += get;
    // All requests arrive together, yet the other client is answered in the very next step.
    greedy.send(many);
    EXPECT_TRUE(is_served());
    ptrdiff_t answers = 0;
    for (int step = 0; step < 40; ++step) {
        const std::string received = greedy.next();
        // The limit for one step shows that the answers are spread out. A server that wrote them
        // all at once would make everybody else wait.
        EXPECT_LT(received.size(), 100'000u);
        answers += std::count(received.begin(), received.end(), '~');
    }
    // Each request brings two messages, the acknowledgement and the value, so 3000 requests make
    // 6000.
    EXPECT_EQ(answers, 6000);
}

TEST_F(DataServerClients, GetLongAnswersInManySteps)
{
    add_curve();
    ViewClient greedy = subscriber();
    std::string many;
    for (int i = 0; i < 20; ++i)
        many += write("Press1", "Get", "Curve");
    greedy.send(many);
    ptrdiff_t answers = 0;
    for (int step = 0; step < 15; ++step) {
        // Twenty curves are about 1.2 million bytes, far above the limit for one step, so they
        // must be spread over several of the 15 steps.
        const std::string received = greedy.next();
        EXPECT_LT(received.size(), 200'000u);
        answers += std::count(received.begin(), received.end(), '~');
    }
    EXPECT_EQ(answers, 40);
}

TEST_F(DataServerClients, MaySendMoreInARowThanOneMessageMayHave)
{
    // 320 messages of more than 7000 bytes are over 2.2 million bytes. A single message of 2
    // million gets its client dropped, so the limit must apply to each message and not to what
    // arrives in a row. The line break after the brace must not end a message that is still
    // incomplete.
    for (const auto& [name, opening] : {std::pair{"in one line", "{"}, {"in several lines", "{\n"}}) {
        ViewClient greedy = subscriber();
        // The opening already has the brace, so the request follows without its first character.
        const std::string padded = opening + std::string(7001, ' ') + get.substr(1);
        std::string many;
        for (int i = 0; i < 320; ++i)
            many += padded;
        greedy.send(many);
        plc.run(3s);
        const std::string received = greedy.received();
        EXPECT_EQ(std::count(received.begin(), received.end(), '~'), 2 * 320) << name;
        EXPECT_EQ(received.find("error"), received.npos) << name;
        EXPECT_TRUE(greedy->open()) << name;
    }
}

TEST_F(DataServerClients, LoseAllThatFollowsAnErrorHoweverMuchItIs)
{
    ViewClient client = subscriber();
    std::string many = "{]~";
    for (int i = 0; i < 1000; ++i)
        many += get;
    client.send(many);
    plc.run(200ms);
    // The thousand good requests behind the broken one get neither answers nor errors of their
    // own: a single failure is all that comes back.
    EXPECT_EQ(client.received(), failure(-32700));
}

/// Values and parameters as large and as deeply nested as any that a display sends.
TEST_F(DataServerClients, MaySendLongParametersAndDeepValues)
{
    IResult* later = nullptr;
    press->setter("Later", [&](Parameters parameters, ISession&, IDataGet& in, IResult& result) {
        EXPECT_EQ(parameters[0].value.text.length, 100'000u);
        EXPECT_TRUE(visit(in));
        // The result is kept beyond the call of the setter and completed from the test, so the
        // long parameter has to stay valid until then.
        later = &result;
    });
    ViewClient client = subscriber();
    const std::string text(100'000, 'x');
    const std::string deep = std::string(60, '[') + std::string(60, ']');
    client.ask(write("Press1", "Set", "Later", R"(,"parameter":{"text":")" + text + R"("},"data":)" + deep));
    // Without this check a setter that was never called would lead to a null pointer in the next
    // line.
    ASSERT_TRUE(later);
    later->completed();
    // The answer repeats the parameter in full, so the 100'000 characters also have to find their
    // way back out.
    EXPECT_TRUE(client.next().ends_with(update(
        4, "Press1", "Later", R"(,"parameter":{"text":")" + text + R"("},"data":null,"response":"OK")")));
    EXPECT_TRUE(
        is_answered(client.ask(write("Press1", "Get", "Val", R"(,"parameter":{"text":")" + text + "\"}"))));
}

TEST_F(DataServerClients, CannotMakeTheServerKeepWithoutEnd)
{
    ViewClient greedy(plc);
    std::string many;
    // The loop sends 1001 subscriptions, one more than a thousand, and the last answer has to be
    // the refusal.
    for (int i = 0; i <= 1000; ++i)
        many += subscribe("Object" + std::to_string(i));
    greedy.send(many);
    plc.run(1s);
    EXPECT_TRUE(greedy.received().ends_with(failure(-32602, "2")));
}

/// Each of these requests makes the server keep 0.9 MB, and four of them are all that one client gets.
TEST_F(DataServerClients, CannotMakeTheServerKeepLongTextsWithoutEnd)
{
    const std::string text(900'000, 'x');
    const auto is_refused = [&](ViewClient& client, const std::string& message) {
        client.send(message);
        plc.run(100ms);
        return client.received().find(std::to_string(view_status::no_room)) != std::string::npos;
    };
    const auto publication = [](int number, const std::string& more) {
        return write("Press1", "Subscribe", "Val",
                     R"(,"parameter":{"a":)" + std::to_string(number) + "," + more + "}");
    };
    ViewClient grower = subscriber();
    for (int number = 1; number <= 5; ++number) {
        // A list that repeats its entry is equal to any other that has this entry, and is replaced by it.
        EXPECT_FALSE(is_refused(grower, publication(number, R"("a":)" + std::to_string(number))));
        // Up to the fourth long text the subscription is accepted, and only the fifth is refused.
        // That puts the limit between 3.6 and 4.5 million bytes.
        EXPECT_EQ(is_refused(grower, publication(number, R"("b":")" + text + '"')), number == 5);
    }

    std::vector<IResult*> calls;
    press->async_getter("Later", [&](IDataSet&, IResult& result) { calls.push_back(&result); });
    ViewClient linguist = subscriber();
    EXPECT_FALSE(is_refused(linguist, request(1, "languageChanged", R"({"language":")" + text + "\"}")));
    for (int number = 1; number <= 5; ++number) // each call has a copy of the language
        EXPECT_EQ(is_refused(linguist, write("Press1", "Get", "Later")), number == 5);
    // The collected calls are still open because the getter only stored their results. They are
    // ended here, while the list and the controller still exist.
    for (IResult* call : calls)
        call->aborted();
}

/// The server keeps what it has published, to find out what changes.
TEST_F(DataServerClients, CannotMakeTheServerKeepLongValuesWithoutEnd)
{
    add_curve();
    ViewClient greedy = subscriber();
    const auto ask = [&](const char* kind, int number) {
        // The number in the parameter makes each subscription a different one, although all of
        // them are for the same curve.
        const std::string answer = greedy.ask(
            write("Press1", kind, "Curve", R"(,"parameter":{"n":)" + std::to_string(number) + "}"));
        return answer.find(std::to_string(view_status::no_room)) == answer.npos;
    };
    int accepted = 0;
    // The bound of 100 ends the loop even if the server never refuses. The count it leaves behind
    // is also the number of the first subscription that was refused, which is used again below.
    while (accepted < 100 && ask("Subscribe", accepted))
        ++accepted;
    EXPECT_GE(accepted, 10);
    EXPECT_LE(accepted, 12);

    change_curve();
    plc.run(600ms);
    const std::string changes = greedy.received();
    EXPECT_EQ(std::count(changes.begin(), changes.end(), '~'), accepted) << "those that run go on";
    // A repeated subscription takes the place of its own old one and needs no further room,
    // whereas a new one is still refused.
    EXPECT_TRUE(ask("Subscribe", 0)) << "again";
    EXPECT_FALSE(ask("Subscribe", accepted));
    // Two subscriptions are given up, and then the one that was refused twice must be accepted.
    // The room has therefore really come back.
    EXPECT_TRUE(ask("Unsubscribe", 0) && ask("Unsubscribe", 1));
    EXPECT_TRUE(ask("Subscribe", accepted));
}

TEST_F(DataServerClients, AreDroppedWhenThereIsNoMemoryForThem)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the address checks have a heap of their own, which has no limit";
#endif
    // 2000 texts of 1000 characters are 2 million bytes, twice what the limit below leaves free.
    const auto write_much = [](IDataSet& out) {
        out.array();
        for (int i = 0; i < 2000; ++i)
            out.value(std::string(1000, 'x'));
        out.endArray();
    };
    press->getter("Huge", write_much);
    press->async_getter("Later", [&](IDataSet& out, IResult& result) {
        result.started();
        write_much(out);
        result.completed();
    });
    ViewClient client = subscriber();
    platform::limit_memory(used_memory() + 1'000'000);
    // In the asynchronous case only the short acknowledgement comes and the connection stays open.
    // The same value from the plain getter further down costs the client its connection.
    EXPECT_LT(client.ask(write("Press1", "Get", "Later")).size(), 100u);
    EXPECT_TRUE(client->open());
    client.ask(write("Press1", "Get", "Huge"));
    EXPECT_FALSE(client->open());

    // The message itself still finds room, but not what the session keeps of it.
    ViewClient talker(plc);
    const std::string text(300'000, 'x');
    // The text appears twice, so the message has 600'000 bytes and fits into the million that is
    // free. The session's copies on top of it do not.
    talker.ask(request(1, "setupSession",
                       R"({"clientVersion":"1.0","userId":")" + text + R"(","language":")" + text + "\"}"));
    plc.run(100ms);
    EXPECT_FALSE(talker->open());
    // The limit is lifted before the last check, which is to show that the server has come through
    // the shortage and still serves others.
    platform::limit_memory(UINT64_MAX);
    EXPECT_TRUE(is_served());
}

/// Damaged in ways that are the same in every run. Whatever the server makes of them, it serves others as before.
TEST_F(DataServerClients, SurvivesDamagedRequests)
{
    press->async_getter("Slow", [](IDataSet& out, IResult& result) {
        result.started();
        out.value(1);
        result.completed();
    });
    press->setter("Walk", [](Parameters, ISession&, IDataGet& in, IResult& result) {
        visit(in);
        result.completed();
    });
    const std::string samples[] = {
        request(1, "setupSession", R"({"clientVersion":"1.0","userId":"op","measurementSystem":"metric"})"),
        subscribe("Press1"),
        write("Press1", "Get", "Val", R"(,"parameter":{"r":{"p":1,"q":5.0},"u":3000000000})"),
        write("Press1", "Get", "Slow"),
        write("Press1", "Set", "Walk",
              R"(,"data":{"id":"Len","unit":"mm|MMT","value":2,"a":[1,2.5e3,"\u00e9"]})"),
        write("Press1", "Subscribe", "Val", R"(,"parameter":{"text":"abc"})"),
        write("Press1", "Unsubscribe", "Val"),
        request(9, "unsubscribe", R"({"objectId":"Press1"})"),
    };
    // The seed is fixed, so the damage is the same in each run and a failure can be repeated.
    std::mt19937 random(4213);
    const auto below = [&](size_t limit) { return random() % limit; };
    // The good client is served once before the memory is measured, so that what the server keeps
    // for it is not counted as a loss later.
    EXPECT_TRUE(is_served());
    const uint64_t used_before = used_memory();
    ViewClient bad(plc);
    for (int i = 0; i < 4000; ++i) {
        std::string text = samples[below(std::size(samples))];
        // There are zero to three changes, so about a quarter of the requests go out undamaged and
        // keep the session moving on. Without them the damaged ones would hardly get beyond the
        // first checks.
        for (size_t changes = below(4); changes > 0; --changes)
            switch (below(4)) {
            case 0: text[below(text.size())] = static_cast<char>(random()); break;
            case 1: text.erase(below(text.size()), below(30)); break;
            case 2:
                text.insert(below(text.size()),
                            samples[below(std::size(samples))].substr(below(60), below(60)));
                break;
            // This puts in up to two copies of one of 14 characters that mean something in the
            // messages, which hits the parser harder than arbitrary bytes would.
            case 3: text.insert(below(text.size()), below(3), "{}[]\",:|0.-eE\\"[below(14)]); break;
            }
        if (text.empty())
            text = "~";
        bad.send(text);
        if (below(8) > 0)
            bad.step(); // an error in one message would hide those behind it
        // About once in 500 requests a new connection takes over, so that damage also meets
        // sessions that have only just begun.
        if (below(500) == 0) {
            bad->close();
            bad = ViewClient(plc);
        }
    }
    EXPECT_TRUE(is_served());
    bad->close();
    plc.run(100ms);
    // The last connection is closed and the server has had time to clear up, so whatever remains
    // beyond the small margin was left behind by the 4000 requests.
    EXPECT_LT(used_memory(), used_before + 5'000) << "the memory comes back";
}

TEST_F(DataServerClients, TheServerEndsWhenNobodyHoldsItsService)
{
    const auto service = [&] {
        return plc.framework().registry().findService(instance_name::view_server, classification::service);
    };
    EXPECT_TRUE(service()->hasInterface(IViewServiceV1::id_));
    // The same number under another classification must not be found: the two together make up an
    // interface's identity.
    EXPECT_FALSE(service()->hasInterface({classification::registry, IViewService::id_.id}));
    ViewClient client = subscriber();
    int gone = 0;
    press->setter("__DISCONNECT", [&](Parameters, ISession&, IDataGet&, IResult&) { ++gone; });

    bool released = false;
    // The checks run in the middle of stop(), just before the controller sleeps for the third
    // time. By then the server no longer listens, has withdrawn its service and has seen off its
    // clients, but it still waits for `press`, which is released only here.
    plc.before("RtkSleepTaskUsec", 3, [&] {
        EXPECT_TRUE(plc.network().listening().empty());
        EXPECT_FALSE(service());
        // The two are this test's client and the one that the fixture keeps connected.
        EXPECT_EQ(gone, 2);
        press->release();
        released = true;
    });
    const Usec start = plc.clock().now();
    plc.stop();
    // The checks inside the callback count only if it was called at all, and this makes sure of
    // it.
    EXPECT_TRUE(released);
    EXPECT_FALSE(client->open());
    EXPECT_LT(plc.clock().now() - start, 100ms);
}

TEST_F(DataServerClients, MayStillBeThereWhenTheServerEndsWithoutMemory)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the address checks have a heap of their own, which has no limit";
#endif
    int gone = 0;
    press->setter("__DISCONNECT", [&](Parameters, ISession&, IDataGet&, IResult&) { ++gone; });
    // The component is released beforehand, since nothing would do so during stop(), and the
    // server waits for it.
    press->release();
    // From here on no further memory can be had, so the server has to see off the remaining client
    // and end with what it already holds. The limit is lifted right after stop(), before anything
    // else needs memory.
    platform::limit_memory(0);
    plc.stop();
    platform::limit_memory(UINT64_MAX);
    EXPECT_EQ(gone, 1);
}

TEST(DataServerAddress, IsThatOfTheControllerItselfOrOfASimulatedInterface)
{
    // For target kind 1 and for IF5 the given address does not matter, and the server listens on
    // the controller itself. Otherwise it takes the interface's address: missing parts become 0,
    // and a text that is no address gives 0.0.0.0. 4294967297 is 2^32 + 1 and would turn into 1 in
    // 32 bits, so that row shows whether large numbers are noticed.
    const struct
    {
        uint16_t target_kind;
        const char *interface, *text, *listening;
    } cases[] = {
        {1, "IF3", "10.1.2.3", "127.0.0.1:4213"},  {3, "IF5", "10.1.2.3", "127.0.0.1:4213"},
        {3, "IF3", "10.1.2.3", "10.1.2.3:4213"},   {3, "IF103", "10.1", "10.1.0.0:4213"},
        {3, "IF103", "256.1.1.1", "0.0.0.0:4213"}, {3, "IF3", "4294967297.2.3.4.5", "0.0.0.0:4213"},
    };
    for (const auto& [target_kind, interface, text, listening] : cases) {
        Controller plc({.target_kind = target_kind});
        plc.network().address(interface, text);
        plc.load({"VtServer"});
        plc.start();
        EXPECT_EQ(plc.network().listening(), std::vector<std::string>{listening}) << text;
    }
}

TEST(DataServerSetUp, LogsOnceThatItCannotServe)
{
    Controller plc;
    // Listening fails from the start and goes on failing for a whole second, in which the log may
    // get only a single entry.
    plc.fail("hxlisten", 7204);
    plc.load({"VtServer"});
    plc.start();
    plc.run(1s);
    const auto& records = plc.event_log("$hxlogconn").records();
    ASSERT_EQ(records.size(), 1u);
    EXPECT_EQ(records[0].event_id, 0xC09003F2);
    EXPECT_EQ(records[0].entered_by, "vortaServer");
}

TEST(DataServerSetUp, DoesNotListenWhenItsPortIsTaken)
{
    Controller plc;
    // The port is written with its high byte first: 4213 is 16 * 256 + 117. It is taken before the
    // server is loaded, so the server finds it in use.
    const uint8_t address[16] = {0, 2, 4213 >> 8, 4213 & 0xFF, 127, 0, 0, 1};
    const int other = hxsocket(2, 1, 6);
    ASSERT_EQ(hxbind(other, address, sizeof address), 0);
    plc.load({"VtServer"});
    plc.start();
    plc.run(1s);
    // The server has to stop at the failed bind and must not try to listen on a socket without its
    // port.
    EXPECT_EQ(plc.calls_of("hxlisten"), 0);
    EXPECT_EQ(plc.event_log("$hxlogconn").text(), "C09003F2 by vortaServer: -\n");
    hxclose(other);
}

TEST(DataServerInServiceMode, DoesNothing)
{
    Controller plc({.service_mode = true});
    plc.load({"VtServer"});
    plc.start();
    // In service mode the module is loaded as usual, but it must neither open its port nor offer
    // its service to other components.
    EXPECT_TRUE(plc.network().listening().empty());
    EXPECT_FALSE(plc.framework().registry().findService(instance_name::view_server, classification::service));
}
