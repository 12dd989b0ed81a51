/// The requests by which a client introduces itself and chooses objects.
#pragma once

#include "requests/request_dispatch.h"

namespace vorta::View
{

class Session;

class SetupSessionHandler final : public IMethodHandler
{
public:
    explicit SetupSessionHandler(Session& session) : session_(session) {}
    void handle(const JsonValue& params, RequestResult& result) override;

private:
    Session& session_;
};

/// "subscribe" and "unsubscribe".
class SubscribeHandler final : public IMethodHandler
{
public:
    SubscribeHandler(Session& session, bool unsubscribe) : session_(session), unsubscribe_(unsubscribe) {}
    void handle(const JsonValue& params, RequestResult& result) override;

private:
    Session& session_;
    bool unsubscribe_;
};

/// A notification that one text of the session has changed: it is answered only when the text is missing.
class TextChangedHandler final : public IMethodHandler
{
public:
    using Setter = void (Session::*)(llvm::StringRef text);
    TextChangedHandler(Session& session, llvm::StringLiteral parameter, Setter setter)
        : session_(session), parameter_(parameter), setter_(setter)
    {}
    void handle(const JsonValue& params, RequestResult& result) override;

private:
    Session& session_;
    llvm::StringRef parameter_;
    Setter setter_;
};

} // namespace vorta::View
