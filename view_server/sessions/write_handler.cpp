/*
 * Carries out a "write" request, which calls a getter or setter of an object or begins or ends a
 * publication. The request itself is confirmed first, and the outcome follows as an update. handle
 * puts object, method and parameters into members that the other methods read, so they must be set
 * before an update is written. A call that is still pending sends no outcome here; the Session
 * does so in a later cycle.
 */
#include "sessions/write_handler.h"

#include "sessions/session.h"
#include "values/json_data_reader.h"

namespace vorta::View
{

void WriteHandler::handle(const JsonValue& params, RequestResult& result)
{
    const JsonValue& object = member(params, "objectId");
    const JsonValue& data = member(params, "data");
    if (!object.IsString() || !data.IsObject())
        return result.setError(RequestResult::ErrorCodes::invalid_parameters);
    // From here on errors go out as updates through sendError_, no longer as the reply.
    result.writeSuccess();

    const JsonValue& request = member(data, "request");
    const JsonValue& method = member(data, "methodID");
    object_ = textOf(object);
    // An error update names a method even if the client gave none.
    method_ = method.IsString() ? textOf(method) : "_";
    // The handler serves many requests; without this, one that has no parameters would use those
    // of the last.
    parameters_.clear();
    if (!request.IsString() || !method.IsString())
        sendError_(result, "Error", 0, "Unknown type of request");
    else if (readArguments_(member(data, "parameter"), result))
        callMethod_(textOf(request), data, result);
}

bool WriteHandler::readArguments_(const JsonValue& parameter, RequestResult& result)
{
    // Anything but an object, a missing value included, means no parameters. Only an object that
    // can't be read is an error.
    if (!parameter.IsObject() || parameters_.read(parameter))
        return true;
    sendError_(result, "Error", 0, "Invalid parameters");
    return false;
}

void WriteHandler::callMethod_(llvm::StringRef request, const JsonValue& data, RequestResult& result)
{
    if (request == "Set")
        callSetter_(member(data, "data"), result);
    else if (request == "Get")
        callGetter_(result);
    else if (request == "Subscribe")
        subscribeGetter_(result);
    else if (request == "Unsubscribe")
        unsubscribeGetter_(result);
    else
        sendError_(result, "Error", 0, "Unknown type of request");
}

/// The getter writes straight into the update, which is dropped when it fails or answers later.
void WriteHandler::callGetter_(RequestResult& result)
{
    IDataSet& value = result.setUpdate(object_, method_, parameters_);
    const long status = session_.callGetter(object_, method_, parameters_, value);
    result.writer().forgetValidator();
    // Pending is no error code and needs its own test.
    if (status >= 0 && status != view_status::pending)
        return result.endUpdate("Data");
    // Drops what the getter has written, before the error is added, so that no partial value
    // reaches the client.
    result.writer().newStream(true);
    if (status < 0)
        sendError_(result, "GetError", status, getErrorText(status));
}

void WriteHandler::callSetter_(const JsonValue& value, RequestResult& result)
{
    JsonDataGet reader(value, display_);
    const long status = session_.callSetter(object_, method_, parameters_, reader);
    // An abort is tested by name, or it would be reported as done.
    if (status < 0 || status == view_status::aborted)
        sendError_(result, "SetError", status, getErrorText(status));
    else if (status != view_status::pending)
        sendDone_(result);
}

void WriteHandler::subscribeGetter_(RequestResult& result)
{
    const long status = session_.publishGetter(object_, method_, parameters_, result);
    if (status < 0)
        sendError_(result, "GetError", status, RequestResult::not_published);
}

void WriteHandler::unsubscribeGetter_(RequestResult& result)
{
    // Object, method and parameters together pick the publication, so they must be those it was
    // begun with.
    if (session_.unpublishGetter(object_, method_, parameters_))
        sendDone_(result);
    else
        sendError_(result, "GetError", view_status::method_missing, "Unsubscribe not possible");
}

void WriteHandler::sendDone_(RequestResult& result)
{
    result.setUpdate(object_, method_, parameters_);
    result.endUpdate("OK");
}

void WriteHandler::sendError_(RequestResult& result, llvm::StringRef response, long code,
                              llvm::StringRef message)
{
    result.setUpdate(object_, method_, parameters_);
    result.writeVortaError(response, code, message);
}

} // namespace vorta::View
