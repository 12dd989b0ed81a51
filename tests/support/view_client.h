/// A display client of the data server, and the texts that it sends and gets. A NUL at the end of a text is written '~'.
#pragma once

#include "bench/controller.h"

#include <algorithm>
#include <string>

namespace test_support
{

inline std::string request(int id, const std::string& method, const std::string& params)
{
    return R"({"jsonrpc":"2.0","id":)" + std::to_string(id) + R"(,"method":")" + method + R"(","params":)" +
           params + "}~";
}

inline std::string subscribe(const std::string& object)
{
    return request(2, "subscribe", R"({"objectId":")" + object + "\"}");
}

/// `more`: further members of "data", each with a comma in front.
inline std::string write(const std::string& object, const std::string& kind, const std::string& method,
                         const std::string& more = "")
{
    return request(3, "write",
                   R"({"objectId":")" + object + R"(","data":{"request":")" + kind + R"(","methodID":")" +
                       method + "\"" + more + "}}");
}

inline std::string success(int id)
{
    return R"({"jsonrpc":"2.0","result":null,"id":)" + std::to_string(id) + "}~";
}

inline std::string failure(int code, const std::string& id = "")
{
    return R"({"jsonrpc":"2.0","error":{"code":)" + std::to_string(code) + R"(,"message":""})" +
           (id.empty() ? "" : ",\"id\":" + id) + "}~";
}

/// `data` is what follows the method's name.
inline std::string update(int id, const std::string& object, const std::string& method,
                          const std::string& data)
{
    return R"({"jsonrpc":"2.0","method":"update","params":{"objectId":")" + object +
           R"(","data":{"methodID":")" + method + "\"" + data + "}},\"id\":" + std::to_string(id) + "}~";
}

/// The end of an update that carries an error.
inline std::string error(const std::string& response, int code, const std::string& message)
{
    return R"(,"data":null,"response":")" + response + R"(","error":{"code":)" + std::to_string(code) +
           R"(,"message":")" + message + "\"}";
}

class ViewClient
{
public:
    explicit ViewClient(bench::Controller& plc) : plc_(&plc), client_(plc.network().connect(4213)) { step(); }

    /// One step of the server.
    void step() { plc_->run(std::chrono::milliseconds(10)); }
    void send(std::string text)
    {
        std::replace(text.begin(), text.end(), '~', '\0');
        client_.send(text);
    }
    std::string received()
    {
        std::string text = client_.received();
        std::replace(text.begin(), text.end(), '\0', '~');
        return text;
    }
    /// What one step brings.
    std::string ask(const std::string& text)
    {
        send(text);
        step();
        return received();
    }
    std::string next()
    {
        step();
        return received();
    }
    bench::Client* operator->() { return &client_; }

private:
    bench::Controller* plc_;
    bench::Client client_;
};

} // namespace test_support
