/// "write" requests: they read a getter, call a setter, or begin and end a publication. Each is answered at once with a
/// plain success, and then with an update that tells the outcome.
#pragma once

#include "requests/request_dispatch.h"

namespace vorta::View
{

class Session;

class WriteHandler final : public IMethodHandler
{
public:
    WriteHandler(Session& session, DisplayRef& display) : session_(session), display_(display) {}
    void handle(const JsonValue& params, RequestResult& result) override;

private:
    bool readArguments_(const JsonValue& parameter, RequestResult& result);
    void callMethod_(llvm::StringRef request, const JsonValue& data, RequestResult& result);
    void callGetter_(RequestResult& result);
    void callSetter_(const JsonValue& value, RequestResult& result);
    void subscribeGetter_(RequestResult& result);
    void unsubscribeGetter_(RequestResult& result);
    void sendDone_(RequestResult& result);
    void sendError_(RequestResult& result, llvm::StringRef response, long code, llvm::StringRef message);

    Session& session_;
    DisplayRef& display_;
    // Of the request that is being handled.
    llvm::StringRef object_;
    llvm::StringRef method_;
    ParameterList parameters_;
};

} // namespace vorta::View
