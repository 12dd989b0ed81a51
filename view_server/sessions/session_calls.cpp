// What a session does for "write" requests, at once and later: calls of getters and setters, and publications.

#include "clock_and_text.h"
#include "sessions/session.h"

#include <algorithm>
#include <mutex>

namespace vorta::View
{
namespace
{

// What one client can make the server keep: publications, and calls that answer later.
constexpr size_t most_kept = 1000;                  ///< of each kind
constexpr size_t most_kept_bytes = 4 * 1024 * 1024; ///< of the client's texts and parameters, in all together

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

bool Session::hasRoomFor_(size_t bytes) const
{
    for (const ResultInfo& call : pendingSetters_)
        bytes += call.parameters.size();
    for (const GetterCall& call : asyncGetters_)
        bytes += call.result->keptSize();
    for (const auto& publisher : publishers_)
        bytes += publisher->parameters().size();
    return bytes <= most_kept_bytes;
}

bool Session::mayKeep_(size_t ofThisKind, size_t bytes) const
{
    return ofThisKind < most_kept && hasRoomFor_(bytes);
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
    if (!mayKeep_(pendingSetters_.size(), parameters.size()))
        return view_status::no_room;
    if (!spareResult_)
        spareResult_ = std::make_unique<SetterResult>();
    spareResult_->outcome().reopen();
    // Kept before the call: afterwards the component may hold the result, so nothing must fail any more.
    pendingSetters_.push_back({std::move(spareResult_), parameters, object, method});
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
    if (!mayKeep_(asyncGetters_.size(), result->keptSize()))
        return {};
    asyncGetters_.push_back({std::move(result), false});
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

long Session::publishGetter(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters,
                            RequestResult& result)
{
    return isActive_(object) ? publish_(object, method, parameters, result) : view_status::object_inactive;
}

/// Begins a publication, or begins it anew.
long Session::publish_(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters,
                       RequestResult& result)
{
    for (const auto& publisher : publishers_) {
        if (!publisher->isFor(object, method, parameters))
            continue;
        // With repeated names, lists of very different sizes are equal.
        const size_t kept = publisher->parameters().size();
        if (parameters.size() > kept && !hasRoomFor_(parameters.size() - kept))
            return view_status::no_room;
        return publisher->initialize(parameters, result);
    }
    if (!mayKeep_(publishers_.size(), parameters.size()))
        return view_status::no_room;
    auto publisher = std::make_unique<Publisher>(registry_, *this, object, method);
    const long status = publisher->initialize(parameters, result);
    if (status >= 0)
        publishers_.push_back(std::move(publisher));
    return status;
}

bool Session::unpublishGetter(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters)
{
    return removePublishers_(
        [&](const Publisher& publisher) { return publisher.isFor(object, method, parameters); });
}

bool Session::removePublishers_(llvm::function_ref<bool(const Publisher&)> condition)
{
    return std::erase_if(publishers_, [&](const auto& publisher) { return condition(*publisher); }) > 0;
}

bool Session::isPassDue_()
{
    // Getters that take long would otherwise keep the server with this client for ever.
    if (std::exchange(passHasEnded_, false))
        return false;
    if (publishers_.empty())
        publishIndex_ = 0;
    return !publishers_.empty() && (publishIndex_ > 0 || clock_ms() - passStart_ >= publishInterval);
}

/// Goes on with the pass up to the next publication that has something to tell.
BufferRef Session::doPublish_(ISendBuffer& out)
{
    const auto service = display_.bind();
    if (!service)
        return {};
    if (publishIndex_ == 0)
        passStart_ = clock_ms();
    JsonWriter writer(out, presentation_(), display_);
    RequestResult result(writer);
    const std::lock_guard lock(registry_.mutex());
    while (publishIndex_ < publishers_.size()) {
        Publisher& publisher = *publishers_[publishIndex_++];
        if (!isActive_(publisher.object()) || !publisher.check(result))
            continue;
        writer.newStream(false);
        passHasEnded_ = publishIndex_ == publishers_.size();
        if (passHasEnded_)
            publishIndex_ = 0;
        return out.data();
    }
    publishIndex_ = 0;
    return {};
}

} // namespace vorta::View
