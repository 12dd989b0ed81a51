/// Finds the handler for a request.
#pragma once

#include "replies/request_result.h"
#include "json/json_value.h"

#include <llvm/ADT/SmallVector.h>
#include <memory>

namespace vorta::View
{

class IMethodHandler
{
public:
    virtual ~IMethodHandler() = default;
    /// `params` is a null value when the request has none.
    virtual void handle(const JsonValue& params, RequestResult& result) = 0;
};

class BaseRequestHandler
{
public:
    void add(llvm::StringLiteral name, std::unique_ptr<IMethodHandler> handler)
    {
        methods_.push_back({name, std::move(handler)});
    }

    /// Writes at most one reply, besides what the method sends.
    void handle(const JsonValue& request, RequestResult& result);

private:
    struct MethodInfo
    {
        llvm::StringRef name;
        std::unique_ptr<IMethodHandler> handler;
    };
    IMethodHandler* getMethod_(llvm::StringRef name) const;

    llvm::SmallVector<MethodInfo, 7> methods_;
};

/// For the updates of "write" requests.
llvm::StringRef getErrorText(long status);

} // namespace vorta::View
