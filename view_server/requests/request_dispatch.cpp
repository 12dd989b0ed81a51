/*
 * Checks one parsed JSON-RPC message and passes its parameters to the handler registered for its
 * method. The id is set before any check, so that error replies carry it too. A message with an
 * error in place of a method is only logged.
 */
#include "requests/request_dispatch.h"

#include "view_service.h"

#include <algorithm>

namespace vorta::View
{
namespace
{

constexpr long client_error_event = static_cast<long>(0xC0910A00);

long getMessageId(const JsonValue& request)
{
    const JsonValue& id = member(request, "id");
    // A missing id, a string such as "7" or a number that doesn't fit an int gives 0.
    return id.IsInt() ? id.GetInt() : 0;
}

bool isVersion2(const JsonValue& request)
{
    const JsonValue& version = member(request, "jsonrpc");
    return version.IsString() && textOf(version) == "2.0";
}

/// A client could not do with what it got.
void logClientError(const JsonValue& error)
{
    const JsonValue& code = member(error, "code");
    const JsonValue& message = member(error, "message");
    Log::event(client_error_event, instance_name::view_server)
        .attach(code.IsInt() ? static_cast<long>(code.GetInt()) : 0l)
        .attach(message.IsString() ? message.GetString() : "")
        .send();
}

} // namespace

void BaseRequestHandler::handle(const JsonValue& request, RequestResult& result)
{
    result.setRequestId(getMessageId(request));
    if (!isVersion2(request))
        return result.setError(RequestResult::ErrorCodes::invalid_request);

    // A method that isn't a string counts as none. With neither method nor error, nothing is
    // written.
    if (const JsonValue& method = member(request, "method"); method.IsString()) {
        if (IMethodHandler* const handler = getMethod_(textOf(method)))
            handler->handle(member(request, "params"), result);
        else
            result.setError(RequestResult::ErrorCodes::unknown_method);
    } else if (const JsonValue* const error = findMember(request, "error")) {
        logClientError(*error);
    }
}

IMethodHandler* BaseRequestHandler::getMethod_(llvm::StringRef name) const
{
    // Names must match exactly; if one was added twice, the first handler is found.
    const auto* const found = std::find_if(methods_.begin(), methods_.end(),
                                           [&](const MethodInfo& method) { return method.name == name; });
    return found == methods_.end() ? nullptr : found->handler.get();
}

llvm::StringRef getErrorText(long status)
{
    switch (status) {
    case view_status::method_missing: return "Method not available";
    case view_status::object_inactive: return "Object is inactive";
    default: return RequestResult::method_failed;
    }
}

} // namespace vorta::View
