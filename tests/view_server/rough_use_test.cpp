// A component that makes every mistake there is, while clients come, ask and go: each text that a client gets is JSON, and
// the server goes on.

#include "data_server.h"
#include "kernel.h"
#include "json/json_value.h"

#include <random>

/// Not without a name: the names that it uses are ambiguous for the other tests of this program.
namespace rough_use
{

using namespace bench;
using namespace test_support;

/// Does the same in every run with the same seed.
class ClumsyComponent
{
public:
    ClumsyComponent(Controller& plc, std::mt19937& random) : plc_(plc), random_(random) { enter(); }

    // Calls that an earlier object left in waiting_ stay there, so report() may end them after a
    // new Press1 has taken its place.
    void enter()
    {
        object_.emplace(plc_, "Press1");
        for (const char* name : {"A", "B"})
            object_->full_getter(
                name, [this](Parameters, ISession&, IDataSet& out) { return get(out); }, *name == 'A');
        // Leaves the call open: report() writes to the same out later and ends it. The throw comes
        // before the pointers are stored, so report() never touches a call that has failed here.
        object_->async_getter("Later", [this](IDataSet& out, IResult& result) {
            write(out);
            if (one_in(2))
                result.started();
            if (one_in(10))
                throw 1;
            waiting_.push_back({&out, &result});
        });
        for (const char* name : {"A", "__CONNECT", "__DISCONNECT", "__INIT_A", "__EXIT_A", "__EXIT_B"})
            object_->setter(name, [this, name](Parameters, ISession&, IDataGet&, IResult& result) {
                // Only A is answered through result, and only if mishap() doesn't throw first; the
                // other names just return or throw.
                mishap();
                if (*name == 'A')
                    one_in(2) ? result.completed() : result.failed({-1});
            });
    }
    void leave() { object_.reset(); }
    bool is_there() const { return object_.has_value(); }
    /// Ends a call that was made before; the client may have gone.
    void report()
    {
        if (waiting_.empty())
            return;
        const auto [out, result] = waiting_.back();
        waiting_.pop_back();
        write(*out);
        switch (random_() % 3) {
        case 0: result->completed(); break;
        case 1: result->failed({-1}); break;
        case 2: result->aborted(); break;
        }
    }
    void report_all()
    {
        while (!waiting_.empty())
            report();
    }

private:
    bool one_in(unsigned times) { return random_() % times == 0; }
    // The draws follow one another: bad_alloc needs the first throw to have missed, so it comes in
    // 7/8 of 1/20, about 4 calls in 100.
    void mishap()
    {
        if (one_in(4))
            RtkSleepTaskUsec(random_() % 4000);
        if (one_in(8))
            throw std::runtime_error("clumsy");
        if (one_in(20))
            throw std::bad_alloc();
    }
    // Makes 0 to 11 calls that needn't fit together: ends without a beginning, keys without a
    // value. Numbers 5 and 6 share the default, so key() is twice as likely as each other call.
    void write(IDataSet& out)
    {
        for (auto calls = random_() % 12; calls > 0; --calls)
            switch (random_() % 7) {
            case 0: out.node(); break;
            case 1: out.array(); break;
            case 2: out.endNode(); break;
            case 3: out.endArray(); break;
            case 4: out.value(int(random_() % 3)); break;
            default: out.key(one_in(2) ? "a" : "b"); break;
            }
    }
    // A throw between the two writes leaves a half-made value in out. Without one, a call in six
    // still returns -1 after both.
    long get(IDataSet& out)
    {
        write(out);
        mishap();
        write(out);
        return one_in(6) ? -1 : 0;
    }

    Controller& plc_;
    std::mt19937& random_;
    std::optional<ViewObject> object_;
    std::vector<std::pair<IDataSet*, IResult*>> waiting_;
};

// Cuts at each '~': in {"a":1}~{}~ the first text ends at 7 and the next begins at 8. An empty
// string passes, a text without its end fails. A failed assertion leaves this function only, so
// the caller has to ask for it.
void expect_json(const std::string& texts)
{
    for (size_t begin = 0; begin < texts.size();) {
        const size_t end = texts.find('~', begin);
        ASSERT_NE(end, texts.npos) << texts.substr(begin);
        JsonDocument text;
        text.Parse(texts.data() + begin, end - begin);
        ASSERT_TRUE(!text.HasParseError() && text.IsObject()) << texts.substr(begin, end - begin);
        begin = end + 1;
    }
}

TEST(DataServerInRoughUse, SendsOnlyJsonAndGoesOn)
{
    Controller plc;
    plc.load({"VtServer"});
    plc.start();
    std::mt19937 random(29);
    ClumsyComponent component(plc, random);
    std::vector<ViewClient> clients;
    for (int i = 0; i < 5; ++i)
        clients.emplace_back(plc);

    const char* const kinds[] = {"Get", "Set", "Subscribe", "Unsubscribe"};
    const char* const methods[] = {"A", "B", "Later"};
    for (int round = 0; round < 4000; ++round) {
        ViewClient& client = clients[random() % clients.size()];
        // Numbers 5 to 11 all send a write. The component comes or goes in about one round in 120,
        // and a client is replaced in one in 240.
        switch (random() % 12) {
        case 0: client.send(subscribe("Press1")); break;
        case 1: client.send(request(4, "unsubscribe", R"({"objectId":"Press1"})")); break;
        case 2: component.report(); break;
        case 3:
            if (random() % 10 == 0)
                component.is_there() ? component.leave() : component.enter();
            break;
        case 4:
            if (random() % 20 == 0) {
                // The new client takes the old one's place in the vector, while calls of the old
                // one may still wait in the component.
                client->close();
                client = ViewClient(plc);
            }
            break;
        default: client.send(write("Press1", kinds[random() % 4], methods[random() % 3])); break;
        }
        plc.run(std::chrono::milliseconds(random() % 15));
        // All clients are read, as report() may end a call of another client than the one chosen
        // in this round.
        for (ViewClient& each : clients)
            expect_json(each.received());
        if (testing::Test::HasFatalFailure())
            return;
    }
    component.report_all();
    component.leave();
    ViewObject sound(plc, "Press2");
    sound.getter("Val", [](IDataSet& out) { out.value(5); });
    plc.run(1s);
    for (ViewClient& client : clients) {
        EXPECT_TRUE(client->open());
        // Drops what is left from the rounds, so that the answers below belong to the new
        // requests.
        client.received();
        client.ask(subscribe("Press2"));
        EXPECT_NE(client.ask(write("Press2", "Get", "Val")).find(R"("data":5)"), std::string::npos);
    }
}

} // namespace rough_use
