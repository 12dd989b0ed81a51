// What the data server costs: a request beside the JSON library alone, the publications of many clients, and memory in the
// long run.

#include "bench/controller.h"
#include "registry/object_registry.h"
#include "sessions/session.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>
#include <malloc.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

using namespace bench;
using namespace vorta::View;

namespace
{

constexpr int rounds = 3; ///< the best one counts: others had to share the host

double seconds(const std::function<void()>& work)
{
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double best_microseconds(int repetitions, const std::function<void()>& work)
{
    double best = 1e9;
    for (int i = 0; i < rounds; ++i)
        best = std::min(best, seconds([&] {
                            for (int j = 0; j < repetitions; ++j)
                                work();
                        }));
    return best * 1e6 / repetitions;
}

/// What a display shows of an axis.
struct AxisValue final : IGetMethod
{
    int count = 0;
    vorta::Log::Result call(Parameters, ISession&, IDataSet& out) override
    {
        out.node().key("position").value(1234.5 + count).key("speed").value(count);
        out.key("state").value(count % 2 ? "moving" : "standstill").key("homed").value(true);
        out.key("errors").array().value(count % 10).value(1002).endArray().endNode();
        return {};
    }
};

constexpr int publications = 10; ///< of each client

struct DataServer
{
    DataServer()
    {
        display.open();
        for (int i = 0; i < publications; ++i)
            registry.addGetMethod(component, "Axis" + std::to_string(i), axis, false);
    }
    ~DataServer()
    {
        registry.removeComponent(component);
        display.close();
    }

    Controller plc; ///< is not started: there are no task classes
    DisplayRef display{vorta::instance_name::display};
    ServerImpl registry{[&](ServerImpl& server) { return std::make_unique<Session>(server, display); }};
    XpIfl::Pointer<vorta::IRegistry> component = plc.framework().component("Press1");
    AxisValue axis;
};

/// A connection without its socket.
struct Client
{
    explicit Client(DataServer& server) : session(server.registry.onClientConnect())
    {
        ask(R"({"jsonrpc":"2.0","id":1,"method":"subscribe","params":{"objectId":"Press1"}})");
    }

    /// The message is changed by it.
    BufferRef answer(std::string& message)
    {
        buffer.clear();
        BufferRef received{message.data(), message.size() + 1};
        return session->onData(received, buffer, {});
    }
    std::string ask(std::string message)
    {
        const BufferRef text = answer(message);
        return {text.data, text.length};
    }
    /// Everything that the client gets unasked in one step. Returns the number of texts.
    int step()
    {
        int texts = 0;
        for (;; ++texts) {
            buffer.clear();
            if (session->onCyclic(buffer, {}).empty())
                return texts;
        }
    }

    IClientListener* session;
    SendBuffer buffer{5000};
};

std::string write_request(const char* kind, int axis)
{
    return std::string(
               R"({"jsonrpc":"2.0","id":7,"method":"write","params":{"objectId":"Press1","data":{"request":")") +
           kind + R"(","methodID":"Axis)" + std::to_string(axis) + "\"}}}";
}

/// From the complete message in the receive buffer to the text in the send buffer.
void one_request()
{
    DataServer server;
    Client client(server);
    const std::string request = write_request("Get", 0);
    std::string message;
    const double served = best_microseconds(20'000, [&] {
        message.assign(request);
        client.answer(message);
    });

    // The same texts by the library alone: the request is parsed, the two answers are written.
    const std::string answers = client.ask(request);
    rapidjson::Document texts[2];
    texts[0].Parse(answers.c_str());
    texts[1].Parse(answers.c_str() + answers.find('\0') + 1);
    rapidjson::StringBuffer out;
    const double alone = best_microseconds(20'000, [&] {
        message.assign(request);
        rapidjson::Document parsed;
        parsed.ParseInsitu(message.data());
        out.Clear();
        for (const rapidjson::Document& text : texts) {
            rapidjson::Writer writer(out);
            text.Accept(writer);
        }
    });
    std::printf("%-28s %8.1f us   JSON library alone %.1f us\n", "one Get request", served, alone);
}

/// Returns false when the memory in use has grown.
bool many_publications()
{
    constexpr int clients = 100, passes = 200;
    DataServer server;
    std::deque<Client> all;
    for (int i = 0; i < clients; ++i) {
        Client& client = all.emplace_back(server);
        for (int axis = 0; axis < publications; ++axis)
            client.ask(write_request("Subscribe", axis));
    }
    int changes = 0;
    const auto pass = [&] {
        server.plc.run(500ms);
        return seconds([&] {
            for (Client& client : all)
                changes += client.step();
        });
    };
    const double unchanged = std::min({(pass(), pass()), pass(), pass()});
    constexpr double each = 1e6 / (clients * publications);
    std::printf("%-28s %8.1f us each, without a change\n", "100 clients, 10 publications", unchanged * each);

    size_t used = 0;
    changes = 0;
    double total = 0;
    for (int i = 0; i < passes; ++i) {
        ++server.axis.count;
        total += pass();
        if (i == 10)
            used = mallinfo2().uordblks;
    }
    const auto grown = static_cast<long>(mallinfo2().uordblks - used);
    std::printf("%-28s %8.1f us each, %ld bytes more memory\n",
                (std::to_string(changes) + " changed publications").c_str(), total * each / passes, grown);
    for (Client& client : all)
        server.registry.onClientDisconnect(client.session);
    return grown < 10'000;
}

} // namespace

int main()
{
    one_request();
    return many_publications() ? 0 : 1;
}
