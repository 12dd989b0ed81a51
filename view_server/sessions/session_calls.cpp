// The calls of getters and setters that a client has asked for, at once and later.

#include "sessions/session.h"

#include <algorithm>

namespace vorta::View
{
namespace
{

/// The component frees what it has not reported yet.
template <class Result>
void leaveToComponent(std::unique_ptr<Result>& result)
{
    if (!result->outcome().abandon())
        result.release();
}

} // namespace

Session::~Session()
{
    for (ResultInfo& call : pendingSetters_)
        leaveToComponent(call.result);
    for (GetterCall& call : asyncGetters_)
        leaveToComponent(call.result);
}

long Session::callGetter(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters,
                         IDataSet& out)
{
    return isActive_(object) ? registry_.callGetter(object, method, parameters, out, *this)
                             : view_status::object_inactive;
}

long Session::callSetter(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters,
                         IDataGet& data)
{
    if (!isActive_(object))
        return view_status::object_inactive;
    if (!quota_.hasRoomFor(parameters.size(), pendingSetters_.size()))
        return view_status::no_room;
    if (!spareResult_)
        spareResult_ = std::make_unique<SetterResult>();
    spareResult_->outcome().reopen();
    // Kept before the call: afterwards the component may hold the result, so nothing must fail any more.
    pendingSetters_.push_back(
        {std::move(spareResult_), parameters, {quota_, parameters.size()}, object, method});
    SetterResult& result = *pendingSetters_.back().result;

    const long called = registry_.callSetter(object, method, parameters, data, result, *this);
    const long status = called < 0 ? called : result.outcome().status();
    if (status != view_status::pending) {
        spareResult_ = std::move(pendingSetters_.back().result);
        pendingSetters_.pop_back();
    }
    return status;
}

std::pair<IResult*, IDataSet*> Session::getAsyncResult(llvm::StringRef object, llvm::StringRef method,
                                                       Parameters parameters)
{
    auto result = std::make_unique<GetterResult>(presentation_(), display_, object, method, parameters);
    const size_t size = result->keptSize();
    if (!quota_.hasRoomFor(size, asyncGetters_.size()))
        return {};
    asyncGetters_.push_back({std::move(result), {quota_, size}, false});
    GetterResult& kept = *asyncGetters_.back().result;
    return {&kept, &kept.value()};
}

/// Sends one outcome of a setter. Returns false when there is none.
bool Session::handleAsyncResults_(ISendBuffer& out)
{
    auto* const ended =
        std::find_if(pendingSetters_.begin(), pendingSetters_.end(), [](const ResultInfo& call) {
            return call.result->outcome().status() != view_status::pending;
        });
    if (ended == pendingSetters_.end())
        return false;
    const bool isSubscribed = getActiveObject_(ended->object);
    if (isSubscribed)
        sendAsyncResult_(out, *ended);
    spareResult_ = std::move(ended->result);
    pendingSetters_.erase(ended);
    return isSubscribed;
}

void Session::sendAsyncResult_(ISendBuffer& out, const ResultInfo& call)
{
    JsonWriter writer(out, presentation_(), display_);
    RequestResult result(writer);
    result.setUpdate(call.object, call.method, call.parameters);
    if (const long status = call.result->outcome().status())
        result.writeVortaError("SetError", status, RequestResult::method_failed);
    else
        result.endUpdate("OK");
    writer.newStream(false);
}

/// The update lies in the call's own buffer, which goes when the server asks again: then it is sent.
BufferRef Session::handleAsyncGetters_()
{
    const auto find = [this](auto&& condition) {
        return std::find_if(asyncGetters_.begin(), asyncGetters_.end(), condition);
    };
    if (auto* const sent = find([](const GetterCall& call) { return call.sent; });
        sent != asyncGetters_.end())
        asyncGetters_.erase(sent);
    auto* const ended =
        find([](const GetterCall& call) { return call.result->outcome().status() != view_status::pending; });
    if (ended == asyncGetters_.end())
        return {};
    ended->sent = true;
    return ended->result->update();
}

} // namespace vorta::View
