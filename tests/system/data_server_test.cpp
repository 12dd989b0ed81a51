// The data server as display clients and components see it: requests, publications, and calls that answer later.

#include "data_server.h"

#include <limits>

using namespace bench;
using namespace test_support;

namespace
{

// The tail of an update that reports success without data. Besides GetActiveState it also answers
// a completed Set and an Unsubscribe.
constexpr const char* active = R"(,"data":null,"response":"OK")";

class DataServer : public DataServerTest
{};

/// A value that a test changes between two passes.
struct Tree
{
    int a = 1, c = 2;
    std::vector<int> l = {1, 2};

    void operator()(IDataSet& out) const
    {
        out.node().key("a").value(a).key("b").node().key("c").value(c).endNode().key("l").array();
        for (int element : l)
            out.value(element);
        out.endArray().endNode();
    }
};

} // namespace

TEST_F(DataServer, RoadOfARequest)
{
    press->getter("Pos", [](IDataSet& out) { out.node().key("x").value(1.5).key("n").value(7).endNode(); });
    ViewClient client(plc);
    // Three requests in one text are answered in order. An acknowledgement repeats the id of its
    // request (1, 2, 3), while updates have a count of their own (1, 2).
    EXPECT_EQ(client.ask(request(1, "setupSession", R"({"clientVersion":"1.0","userId":"op"})") +
                         subscribe("Press1") + write("Press1", "Get", "Pos")),
              success(1) + success(2) + update(1, "Press1", "GetActiveState", active) + success(3) +
                  update(2, "Press1", "Pos", R"(,"data":{"x":1.5,"n":7},"response":"Data")"));
    ViewClient stranger(plc);
    // A subscription belongs to its connection: for a client without one the object counts as
    // inactive, although it exists. Number 4 shows that the count runs on across clients and that
    // 3 went to the value begun for the getter.
    EXPECT_EQ(stranger.ask(write("Press1", "Get", "Pos")),
              success(3) + update(4, "Press1", "Pos", error("GetError", -1064236540, "Object is inactive")));
}

TEST_F(DataServer, FailedCallsLeaveNoHalfWrittenValue)
{
    press->full_getter("Bad", [](Parameters, ISession&, IDataSet& out) {
        // The object is left open, and the error status below has to discard it: no data may
        // appear beside the error.
        out.node().key("a").value(1);
        // The client sees this status as a signed 32-bit number: 0xC0910003 becomes -1064239101.
        return static_cast<long>(0xC0910003);
    });
    press->getter("Nothing", [](IDataSet&) {});
    ViewClient client = subscriber();
    EXPECT_EQ(client.ask(write("Press1", "Get", "Bad")),
              success(3) +
                  update(3, "Press1", "Bad", error("GetError", -1064239101, "Method returned error")));
    EXPECT_EQ(client.ask(write("Press1", "Set", "None")),
              success(3) +
                  update(4, "Press1", "None", error("SetError", -1064236541, "Method not available")));
    EXPECT_EQ(client.ask(write("Press1", "Get", "Nothing")),
              success(3) + update(5, "Press1", "Nothing", R"(,"data":null,"response":"Data")"));
}

TEST_F(DataServer, GettersSeeTheParametersAndTheClient)
{
    std::string seen;
    plc.network().roles("op", "Service");
    press->full_getter("Get", [&](Parameters parameters, ISession& session, IDataSet& out) {
        seen.clear();
        for (const NamedValue& parameter : parameters)
            seen += parameter.name.str() + std::to_string(int(parameter.value.kind)) + ' ';
        seen += session.user().str() + ' ' + session.language().str() + std::to_string(session.unitSystem());
        out.value(session.inRole("Service") && !session.inRole("Nobody"));
        return 0l;
    });
    ViewClient client = subscriber();
    client.ask(
        request(1, "setupSession",
                R"({"clientVersion":"1.0","userId":"op","language":"de","measurementSystem":"imperial"})"));
    // Nested parameters are flattened: r keeps its place with null, and its members p and q follow
    // as parameters of their own. The reply repeats this flat form.
    const std::string parameters = R"("parameter":{"r":null,"p":1,"q":5.0,"u":3000000000})";
    EXPECT_EQ(
        client.ask(write("Press1", "Get", "Get", R"(,"parameter":{"r":{"p":1,"q":5.0},"u":3000000000})")),
        success(3) + update(2, "Press1", "Get", ',' + parameters + R"(,"data":true,"response":"Data")"));
    // The digit after each name is the kind. 3000000000 does not fit into a signed 32-bit integer
    // and so differs in kind from 1, and 5.0 stays real although it is whole. The final 1 is the
    // imperial unit system.
    EXPECT_EQ(seen, "r0 p2 q5 u3 op de1");

    seen.clear();
    // A null sent by the client is refused as a parameter. The echo stops after b, and the getter
    // is not called, which the empty string shows.
    EXPECT_EQ(client.ask(write("Press1", "Get", "Get", R"(,"parameter":{"a":1,"b":null,"c":2})")),
              success(3) +
                  update(3, "Press1", "Get",
                         R"(,"parameter":{"a":1,"b":null})" + error("Error", 0, "Invalid parameters")));
    EXPECT_EQ(seen, "");
}

TEST_F(DataServer, PublishesChangesOnly)
{
    Tree tree;
    int calls = 0;
    press->getter("Tree", [&](IDataSet& out) {
        ++calls;
        tree(out);
    });
    ViewClient client = subscriber();
    EXPECT_EQ(client.ask(write("Press1", "Subscribe", "Tree")),
              success(3) +
                  update(2, "Press1", "Tree", R"(,"data":{"a":1,"b":{"c":2},"l":[1,2]},"response":"Diff")"));
    EXPECT_EQ(calls, 2) << "the first pass follows in the same step";

    // Two changes at different depths. The update holds the path to c without the unchanged a, but
    // an array that differs is sent whole, not by element.
    tree.c = 3;
    tree.l = {1};
    // 480 ms stay short of the 500 ms interval, and the next 30 ms cross it.
    plc.run(480ms);
    EXPECT_EQ(client.received(), "");
    plc.run(30ms);
    EXPECT_EQ(client.received(),
              update(3, "Press1", "Tree", R"(,"data":{"b":{"c":3},"l":[1]},"response":"Diff")"));
    plc.run(2s);
    EXPECT_EQ(client.received(), "");
    EXPECT_EQ(client.ask(write("Press1", "Subscribe", "Tree")),
              success(3) +
                  update(4, "Press1", "Tree", R"(,"data":{"a":1,"b":{"c":3},"l":[1]},"response":"Diff")"))
        << "subscribed again, the client gets everything again";

    // A parameter makes this another subscription, one that does not exist. The error must leave
    // the one without parameters in place for the next request to end.
    EXPECT_EQ(client.ask(write("Press1", "Unsubscribe", "Tree", R"(,"parameter":{"a":1})")),
              success(3) + update(5, "Press1", "Tree",
                                  R"(,"parameter":{"a":1})" +
                                      error("GetError", -1064236541, "Unsubscribe not possible")));
    EXPECT_EQ(client.ask(write("Press1", "Unsubscribe", "Tree")),
              success(3) + update(6, "Press1", "Tree", active));
    tree.c = 4;
    plc.run(1s);
    EXPECT_EQ(client.received(), "");
}

TEST_F(DataServer, ClientsGetTheWholeValueAfterAnError)
{
    Tree tree;
    long status = 0;
    press->full_getter("Tree", [&](Parameters, ISession&, IDataSet& out) {
        tree(out);
        return status;
    });
    ViewClient client = subscriber();
    client.ask(write("Press1", "Subscribe", "Tree"));
    tree.c = 3;
    status = view_status::object_inactive;
    plc.run(600ms);
    EXPECT_EQ(client.received(),
              update(4, "Press1", "Tree", error("GetError", -1064236540, "Method returned error")));
    status = 0;
    // Only c differs from what the client had before the error, yet a and l are sent too: after a
    // failed status the next value is not reduced to its differences.
    plc.run(500ms);
    EXPECT_EQ(client.received(),
              update(5, "Press1", "Tree", R"(,"data":{"a":1,"b":{"c":3},"l":[1,2]},"response":"Diff")"));
}

TEST_F(DataServer, OnePassSendsOnlyWhatHasChanged)
{
    int values[] = {1, 2, 3};
    // i is copied because the loop variable is gone when the getter runs. values is captured by
    // reference so that later changes are seen.
    for (int i = 0; i < 3; ++i)
        press->getter(("V" + std::to_string(i)).c_str(),
                      [&values, i](IDataSet& out) { out.value(values[i]); });
    ViewClient client = subscriber();
    client.ask(write("Press1", "Subscribe", "V0") + write("Press1", "Subscribe", "V1") +
               write("Press1", "Subscribe", "V2"));
    // The subscriptions took the numbers 2 to 4. The pass reads three values but sends one, so its
    // update is number 5.
    values[1] = 20;
    plc.run(510ms);
    EXPECT_EQ(client.received(), update(5, "Press1", "V1", R"(,"data":20,"response":"Diff")"));
    plc.run(480ms);
    EXPECT_EQ(client.received(), "");
}

TEST_F(DataServer, WaitsForComponentsAndServesThemAgain)
{
    // No object named Late exists yet. The subscription is acknowledged, reported as inactive and
    // kept, so it takes effect once the object appears.
    ViewClient client(plc);
    EXPECT_EQ(client.ask(subscribe("Late")),
              success(2) +
                  update(1, "Late", "GetActiveState", error("GetError", -1064236540, "Component Inactive")));
    const auto& event = plc.event_log("$hxlogconn").records().back();
    EXPECT_EQ(event.event_id, 0xC0910A04);
    EXPECT_EQ(event.values, (std::vector<std::string>{"-", "Late"}));
    EXPECT_STREQ(event.binary.c_str(), "Object 'Late' is not active");

    int value = 5;
    ViewObject late(plc, "Late");
    const auto show = [&](IDataSet& out) { out.value(value); };
    late.getter("Val", show, true);
    EXPECT_EQ(client.next(), update(2, "Late", "GetActiveState", active) +
                                 update(3, "Late", "Val", R"(,"data":5,"response":"Diff")"));
    // Removal sends nothing to the client. The subscription goes back to waiting, and the changed
    // value stays unseen.
    late.remove();
    value = 6;
    plc.run(1s);
    EXPECT_EQ(client.received(), "");

    // The same ViewObject can register again after remove(). The client gets the active state anew
    // and then the current value, 6.
    late.getter("Val", show, true);
    EXPECT_EQ(client.next(), update(4, "Late", "GetActiveState", active) +
                                 update(5, "Late", "Val", R"(,"data":6,"response":"Diff")"));
    value = 7;
    plc.run(1s);
    EXPECT_EQ(client.received(), update(6, "Late", "Val", R"(,"data":7,"response":"Diff")"));
}

TEST_F(DataServer, SettersMayAnswerLater)
{
    std::vector<IResult*> results;
    press->setter("Later",
                  [&](Parameters, ISession&, IDataGet&, IResult& result) { results.push_back(&result); });
    press->setter("Never", [](Parameters, ISession&, IDataGet&, IResult& result) { result.aborted(); });
    long code = static_cast<long>(0xC0910003);
    press->setter("Fails", [&](Parameters, ISession&, IDataGet&, IResult& result) { result.failed({code}); });
    ViewClient client = subscriber();
    // The acknowledgements do not wait for the setters; the updates follow when the results are
    // ended.
    EXPECT_EQ(client.ask(write("Press1", "Set", "Later") + write("Press1", "Set", "Later")),
              success(3) + success(3));
    // Ended in reverse order, yet the updates come in the order of the requests: the completed
    // first call as 2, the aborted second as 3.
    results[1]->aborted();
    results[0]->completed();
    const std::string aborted = error("SetError", 99, "Method returned error");
    EXPECT_EQ(client.next(), update(2, "Press1", "Later", active) + update(3, "Press1", "Later", aborted));
    EXPECT_EQ(client.ask(write("Press1", "Set", "Never")),
              success(3) + update(4, "Press1", "Never", aborted));
    EXPECT_EQ(client.ask(write("Press1", "Set", "Fails")),
              success(3) +
                  update(5, "Press1", "Fails", error("SetError", -1064239101, "Method returned error")));
    // Differs from the status before in the top bit alone. 0xC0910003 has it set and is an error;
    // 0x40910003 has not and is answered with OK.
    code = 0x40910003;
    EXPECT_EQ(client.ask(write("Press1", "Set", "Fails")), success(3) + update(6, "Press1", "Fails", active))
        << "a status that only informs is no error";
}

TEST_F(DataServer, GettersMayAnswerLater)
{
    IDataSet* out = nullptr;
    IResult* result = nullptr;
    std::string setters;
    // Keeps the stream and the result instead of answering. Both are used after the getter has
    // returned, so the server must keep them alive until the end is reported.
    press->async_getter("Slow", [&](IDataSet& value, IResult& end) {
        out = &value;
        result = &end;
    });
    for (const char* name : {"__INIT_Slow", "__EXIT_Slow"})
        press->setter(name,
                      [&setters, name](Parameters, ISession&, IDataGet&, IResult&) { setters += name; });
    ViewClient client = subscriber();

    EXPECT_EQ(client.ask(write("Press1", "Get", "Slow")), success(3));
    result->started();
    // The object is half written when the call fails. The error must go out without it, and the
    // next Get must start with an empty value.
    out->node().key("half").value(1);
    result->failed({5});
    EXPECT_EQ(client.next(), update(4, "Press1", "Slow", error("GetError", 5, "Method returned error")));

    client.ask(write("Press1", "Get", "Slow"));
    result->started();
    out->value("done");
    result->completed();
    EXPECT_EQ(client.next(), update(6, "Press1", "Slow", R"(,"data":"done","response":"Data")"));

    // A getter that has not answered by the time it returns cannot be subscribed to, though it can
    // serve a Get.
    EXPECT_EQ(client.ask(write("Press1", "Subscribe", "Slow")),
              success(3) +
                  update(7, "Press1", "Slow", error("GetError", -1878982657, "Subscribe not possible")));
    // __INIT_Slow had already run when the subscription was refused, so __EXIT_Slow is called to
    // balance it.
    EXPECT_EQ(setters, "__INIT_Slow__EXIT_Slow");
    result->aborted();
    EXPECT_EQ(client.next(), "");
}

TEST_F(DataServer, ComponentsHearWhichTextsAreMissing)
{
    struct Listener final : IDataSet::IValidate
    {
        std::string heard;
        void invalidText(long, llvm::StringRef text) override { heard += text.str() + ' '; }
    } listener;
    press->getter("Now", [&](IDataSet& out) { out.setValidator(listener).text("Press", "Now"); });
    // Sets no validator. The listener of the call before must not stay in effect, so "Other" is
    // missing from what is heard.
    press->getter("Other", [](IDataSet& out) { out.text("Press", "Other"); });
    press->async_getter("Later", [&](IDataSet& out, IResult& result) {
        // Set before started(), and still in effect for the text written after it.
        out.setValidator(listener);
        result.started();
        out.text("Press", "Later");
        result.completed();
    });
    subscriber().ask(write("Press1", "Get", "Now") + write("Press1", "Get", "Other") +
                     write("Press1", "Get", "Later"));
    EXPECT_EQ(listener.heard, "Now Later ");
}

TEST_F(DataServer, ComponentsMayAnswerWhenTheClientHasGone)
{
    std::vector<IResult*> results;
    IDataSet* out = nullptr;
    press->setter("Later",
                  [&](Parameters, ISession&, IDataGet&, IResult& result) { results.push_back(&result); });
    press->async_getter("Slow", [&](IDataSet& value, IResult& result) {
        out = &value;
        results.push_back(&result);
    });
    ViewClient client = subscriber();
    client.ask(write("Press1", "Set", "Later") + write("Press1", "Get", "Slow"));
    client->close();
    client.step();
    // The test passes if these calls do no harm: the results and the stream must stay usable
    // though nobody is left to send to.
    results[0]->completed();
    results[1]->started();
    out->text("Press", "Title");
    results[1]->completed();
}

TEST_F(DataServer, ShowsAndReadsValuesInTheUnitsOfTheClient)
{
    // The factors lead from the component's value to the display: 0.0025 * 1000 = 2.5 mm and
    // 0.0025 * 40 = 0.1 in. INH has no minimum or decimal places, so these members are missing
    // from the imperial answer.
    plc.framework().unit("Len",
                         {{.code = "MMT", .text = "mm", .factor = 1000, .minimum = 0, .decimal_places = 2},
                          {.code = "INH", .text = "in", .factor = 40}});
    std::vector<Value> values;
    press->getter("Len", [](IDataSet& out) { out.unitDatapoint(0.0025, "Len"); });
    press->setter("Len", [&](Parameters, ISession&, IDataGet& in, IResult& result) {
        values.push_back(in.value(in.getRoot()));
        result.completed();
    });
    ViewClient client = subscriber();
    EXPECT_EQ(
        client.ask(write("Press1", "Get", "Len")),
        success(3) +
            update(
                2, "Press1", "Len",
                R"(,"data":{"id":"Len","minValue":0.0,"unit":"mm|MMT","decimalPlaces":2,"value":2.5},"response":"Data")"));
    // The change of the system gets no acknowledgement of its own, and the Get in the same text
    // already uses it.
    EXPECT_EQ(client.ask(request(4, "measurementSystemChanged", R"({"measurementSystem":"imperial"})") +
                         write("Press1", "Get", "Len")),
              success(3) + update(3, "Press1", "Len",
                                  R"(,"data":{"id":"Len","unit":"in|INH","value":0.1},"response":"Data")"));

    // Converted back through the factor: 2 / 1000 = 0.002. The unit named in the data decides, so
    // millimetres are accepted although the client now sees inches.
    client.ask(write("Press1", "Set", "Len", R"(,"data":{"id":"Len","unit":"mm|MMT","value":2})"));
    // The additional minValue is enough for the setter to see null instead of a number.
    client.ask(
        write("Press1", "Set", "Len", R"(,"data":{"id":"Len","unit":"mm|MMT","minValue":0,"value":2})"));
    client.ask(write("Press1", "Set", "Len", R"(,"data":{"id":"Other","unit":"mm|MMT","value":2})"));
    ASSERT_EQ(values.size(), 3u);
    EXPECT_EQ(values[0].kind, Value::Kind::real);
    EXPECT_EQ(values[0].real, 0.002);
    EXPECT_EQ(values[1].kind, Value::Kind::null);
    EXPECT_EQ(values[2].kind, Value::Kind::null)
        << "a number that nobody has converted must not reach a machine";
}

TEST_F(DataServer, PublishesUnitsAndTextsWhenTheyChange)
{
    plc.framework().unit("Len", {{.code = "MMT", .text = "mm", .factor = 1}});
    // Without a text the unit is shown as its bare code, MMT instead of mm|MMT.
    plc.framework().unit("Gap", {{.code = "MMT"}});
    plc.framework().text("A", "Title", "", "first");
    plc.framework().text("B", "Title", "", "second");
    double value = 1;
    std::string unit = "Len", name_space = "A";
    press->getter("Val", [&](IDataSet& out) {
        out.node().key("v").unitDatapoint(value, unit).key("t").text(name_space, "Title").endNode();
    });
    press->getter("Alone", [&](IDataSet& out) { out.unitDatapoint(value, unit); });
    ViewClient client = subscriber();
    client.ask(write("Press1", "Subscribe", "Val"));
    // Runs past one interval and cuts the inner data out of the update; 25 is the length of the
    // text searched for. An empty text is returned before the offsets matter.
    const auto next_pass = [&] {
        plc.run(510ms);
        const std::string text = client.received();
        const size_t data = text.find("\"data\":{\"methodID\":\"Val\",") + 25;
        return text.empty() ? text : text.substr(data, text.find(",\"response\"") - data);
    };
    constexpr double step = std::numeric_limits<double>::epsilon();
    // One epsilon above 1 still counts as equal, so rounding noise is not published. Five count as
    // a change, and then the whole datapoint is sent, not the number alone.
    value = 1 + step;
    EXPECT_EQ(next_pass(), "");
    value = 1 + 5 * step;
    EXPECT_EQ(next_pass(), R"("data":{"v":{"id":"Len","unit":"mm|MMT","value":1.000000000000001}})");
    unit = "Gap";
    EXPECT_EQ(next_pass(), R"("data":{"v":{"id":"Gap","unit":"MMT","value":1.000000000000001}})");
    name_space = "B";
    EXPECT_EQ(next_pass(), R"("data":{"t":"second"})");

    // Number 6 follows two updates from the subscriptions and one from each of the three passes
    // that sent something. The silent pass took none.
    EXPECT_EQ(client.ask(write("Press1", "Subscribe", "Alone")),
              success(3) +
                  update(6, "Press1", "Alone",
                         R"(,"data":{"id":"Gap","unit":"MMT","value":1.000000000000001},"response":"Diff")"));
}

struct DataServerInAnotherZone : DataServerTest
{
    DataServerInAnotherZone() : DataServerTest({.time_offset = -90}) {}
};

TEST_F(DataServerInAnotherZone, ShowsLocalTimes)
{
    // 86400 s is the start of 2 January 1970 in UTC. The offset of -90 minutes turns it into 22:30
    // on 1 January, shown with -01:30.
    press->getter("Since", [](IDataSet& out) { out.dateTime(86400, 0, IDataSet::DateTimeType::UtcToLocal); });
    const std::string answer = subscriber().ask(write("Press1", "Get", "Since"));
    EXPECT_NE(answer.find("1970-01-01T22:30:00.000-01:30"), answer.npos) << answer;
}

TEST_F(DataServer, NeedsTheDisplayServiceForEveryRequest)
{
    int value = 1;
    press->getter(
        "Val", [&](IDataSet& out) { out.value(value); }, true);
    ViewClient client = subscriber();
    plc.framework().remove("vorta.Com.Display");
    value = 2;
    plc.run(1s);
    EXPECT_EQ(client.received(), "");
    EXPECT_EQ(client.ask(subscribe("Press1") + subscribe("Press1")), failure(-32601));
    plc.framework().restore("vorta.Com.Display");
    // The subscription has outlived the gap, and the value that changed meanwhile is sent once the
    // service is back.
    EXPECT_EQ(client.next(), update(3, "Press1", "Val", R"(,"data":2,"response":"Diff")"));
}

TEST_F(DataServer, TellsComponentsWhoComesAndGoes)
{
    std::string heard;
    for (const char* name : {"__CONNECT", "__DISCONNECT", "__EXIT_Val"})
        press->setter(name, [&heard, name](Parameters, ISession& session, IDataGet&, IResult&) {
            heard += std::string(name) + session.user().str() + ' ';
        });
    press->getter(
        "Val", [](IDataSet& out) { out.value(1); }, true);
    ViewClient client = subscriber();
    // The user changes after __CONNECT, so that call saw an empty name and the later ones must see
    // op.
    client.ask(request(1, "userChanged", R"({"userId":"op"})"));
    client->close();
    client.step();
    // A close without Unsubscribe still calls __EXIT_Val, after __DISCONNECT, and the session
    // knows its user in both.
    EXPECT_EQ(heard, "__CONNECT __DISCONNECTop __EXIT_Valop ");
}

TEST_F(DataServer, ComponentsMayGoWhileTheyAreCalled)
{
    press->getter(
        "Val", [](IDataSet& out) { out.value(1); }, true);
    // The object disappears during a call of its own setter, so the server must not go on using
    // it. No update for Val is sent.
    press->setter("__INIT_Val", [&](Parameters, ISession&, IDataGet&, IResult&) { press->remove(); });
    // Creating and removing another object here changes the set of objects while the server is in
    // the middle of a subscription.
    press->setter("__CONNECT",
                  [&](Parameters, ISession&, IDataGet&, IResult&) { ViewObject(plc, "Another").remove(); });
    ViewClient client(plc);
    EXPECT_EQ(client.ask(subscribe("Press1")), success(2) + update(1, "Press1", "GetActiveState", active));
    EXPECT_EQ(client.ask(write("Press1", "Get", "Val")),
              success(3) + update(3, "Press1", "Val", error("GetError", -1064236540, "Object is inactive")));
}

TEST_F(DataServer, RefusesASecondMethodOfTheSameName)
{
    const auto five = [](IDataSet& out) { out.value(5); };
    EXPECT_EQ(press->getter("Val", five), 0);
    EXPECT_EQ(press->getter("Val", [](IDataSet& out) { out.value(6); }), view_status::method_exists);
    // Getters and setters do not compete for names, so a setter Val is accepted beside the getter
    // Val.
    EXPECT_EQ(press->setter("Val", [](Parameters, ISession&, IDataGet&, IResult&) {}), 0);
    // A second ViewObject with this name meets the methods of the first, so even an identical
    // getter is refused.
    ViewObject twin(plc, "Press1");
    EXPECT_EQ(twin.getter("Val", five), view_status::method_exists);
    ViewClient client = subscriber();
    EXPECT_EQ(client.ask(write("Press1", "Get", "Val")),
              success(3) + update(2, "Press1", "Val", R"(,"data":5,"response":"Data")"));
}

TEST_F(DataServer, AnswersRequestsThatItCannotServe)
{
    ViewClient client = subscriber();
    // Pairs of a text and its answer. An id that cannot be used is answered with 0 ("7",
    // 4294967295), a negative one is repeated (-3). The jsonrpc text must match exactly, so a
    // trailing space is an error. A null language counts as not given, a number is refused.
    // languageChanged is answered when it is wrong and stays silent when it is valid.
    const std::pair<std::string, std::string> cases[] = {
        {R"({"jsonrpc":"2.0","id":"7","method":"Write"}~)", failure(-32601, "0")},
        {R"({"jsonrpc":"2.0 ","id":-3,"method":"write"}~)", failure(-32600, "-3")},
        {R"({"id":4294967295}~)", failure(-32600, "0")},
        {R"({"jsonrpc":"2.0","id":1,"method":"setupSession"}~)", failure(-32000, "1")},
        {request(1, "setupSession", R"({"clientVersion":"1.0"})"), failure(-32602, "1")},
        {request(1, "setupSession", R"({"clientVersion":"1.0","userId":"a","language":5})"),
         failure(-32602, "1")},
        {request(1, "setupSession", R"({"clientVersion":"1.0","userId":"a","language":null})"), success(1)},
        {request(1, "subscribe", "[]"), failure(-32602, "1")},
        {request(5, "x", "{}") + request(1, "languageChanged", "{}"),
         failure(-32601, "5") + failure(-32602, "1")},
        {request(1, "unsubscribe", R"({"objectId":"Other"})"), failure(-32602, "1")},
        {request(1, "languageChanged", "{}"), failure(-32602, "1")},
        {request(1, "languageChanged", R"({"language":"de"})"), ""},
        {request(1, "write", R"({"objectId":"Press1","data":"x"})"), failure(-32602, "1")},
        {"[]~", failure(-32700)},
        {"{} {}~", failure(-32700)},
        {"~", failure(-32700)},
        {"{}\n{}\n", failure(-32700)},
        {R"({"jsonrpc":"2.0","id":1,"result":null}~)", ""},
        {R"({"jsonrpc":"2.0","error":{"code":-32000,"message":"x"}}~)", ""},
    };
    // All cases use the same client, so none of the failures may close its connection.
    for (const auto& [sent, answer] : cases)
        EXPECT_EQ(client.ask(sent), answer) << sent;
    // The last case was an error response from the client. It gets no answer, but its code and
    // message go into the log.
    const auto& event = plc.event_log("$hxlogconn").records().back();
    EXPECT_EQ(event.event_id, 0xC0910A00);
    EXPECT_EQ(event.values, (std::vector<std::string>{"-", "-32000", "x"}));

    // The type of request is case-sensitive: "get" is acknowledged and then refused in the update.
    // Number 2 shows that the cases above took no update numbers.
    EXPECT_EQ(client.ask(write("Press1", "get", "Pos")),
              success(3) + update(2, "Press1", "Pos", error("Error", 0, "Unknown type of request")));
    // Without a method in the data, the update carries "_" in its place.
    EXPECT_EQ(client.ask(request(3, "write", R"({"objectId":"Press1","data":{"request":"Get"}})")),
              success(3) + update(3, "Press1", "_", error("Error", 0, "Unknown type of request")));
}
