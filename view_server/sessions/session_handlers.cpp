/*
 * Checks the types of the parameters and hands the texts to the Session, which stores them or, for
 * a subscription, writes the reply itself.
 */
#include "sessions/session_handlers.h"

#include "sessions/session.h"

namespace vorta::View
{

using ErrorCodes = RequestResult::ErrorCodes;

/// What was set before an error stays.
void SetupSessionHandler::handle(const JsonValue& params, RequestResult& result)
{
    // Tested first, so that a client of another version changes nothing. Only the exact text "1.0"
    // passes.
    const JsonValue& version = member(params, "clientVersion");
    if (!version.IsString() || textOf(version) != "1.0")
        return result.setError(ErrorCodes::unsupported_version);

    const JsonValue& user = member(params, "userId");
    if (!user.IsString())
        return result.setError(ErrorCodes::invalid_parameters);
    session_.setUser(textOf(user));

    const std::pair<llvm::StringLiteral, void (Session::*)(llvm::StringRef)> optional[] = {
        {"measurementSystem", &Session::setUnitsystem},
        {"language", &Session::setLanguage},
    };
    // Null counts as not given and keeps the session's value. With "imperial" and a language of 5,
    // the units are already changed when invalid_parameters is returned.
    for (const auto& [name, set] : optional) {
        const JsonValue& text = member(params, name);
        if (text.IsNull())
            continue;
        if (!text.IsString())
            return result.setError(ErrorCodes::invalid_parameters);
        (session_.*set)(textOf(text));
    }
    result.writeSuccess();
}

void SubscribeHandler::handle(const JsonValue& params, RequestResult& result)
{
    const JsonValue& object = member(params, "objectId");
    if (!object.IsString())
        return result.setError(ErrorCodes::invalid_parameters);
    const llvm::StringRef name = object.GetString(); // up to a NUL in it
    // subscribe writes its own reply, because the state of the object has to follow it;
    // unsubscribe only tells whether there was a subscription.
    if (!unsubscribe_)
        session_.subscribe(name, result);
    else if (session_.unsubscribe(name))
        result.writeSuccess();
    else
        result.setError(ErrorCodes::invalid_parameters);
}

void TextChangedHandler::handle(const JsonValue& params, RequestResult& result)
{
    // An empty string is a text too and replaces the old one.
    const JsonValue& text = member(params, parameter_);
    if (!text.IsString())
        return result.setError(ErrorCodes::invalid_parameters);
    (session_.*setter_)(textOf(text));
}

} // namespace vorta::View
