/*
 * Runs one published getter through a DiffWriter: initialize sends the whole value as the base for
 * comparing, and check sends what has changed since.
 */
#include "publishing/publisher.h"

namespace vorta::View
{

long Publisher::initialize(const ParameterList& parameters, RequestResult& result)
{
    parameters_ = parameters;
    share_ = {quota_, parameters.size()};
    llvm::SmallString<47> initSetter("__INIT_");
    initSetter += method_;
    callSetter_(initSetter);
    // Emptied, so that the whole value counts as new even when the publication ran before.
    last_ = {};
    DiffWriter value(last_, result, parameters_, object_, method_);
    long status = server_.callGetter(object_, method_, parameters_, value, client_);
    if (status == view_status::pending)
        status = view_status::not_publishable;
    if (status < 0) {
        value.drop();
        return status;
    }
    value.finish();
    return 0;
}

bool Publisher::check(RequestResult& result)
{
    DiffWriter changes(last_, result, parameters_, object_, method_);
    const long status = server_.callGetter(object_, method_, parameters_, changes, client_);
    if (status >= 0)
        return changes.finish();
    // Comes before the error, which then gets an update of its own instead of following a partly
    // written value.
    changes.drop();
    result.setUpdate(object_, method_, parameters_);
    result.writeVortaError("GetError", status, RequestResult::method_failed);
    return true;
}

} // namespace vorta::View
