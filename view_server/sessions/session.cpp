/*
 * Runs both directions of a client's connection. onData passes the received messages one by one to
 * the handlers that the constructor enters in requests_, and these call back into the Session.
 * onCyclic sends what comes without a request: news of objects, outcomes of late calls and
 * publications. Both meet in subscribedObjects_: a getter is called or published only for an
 * object that is active there. inactiveCount_ has to match the inactive entries of that list,
 * since at zero the cyclic search for them is skipped.
 */
#include "sessions/session.h"

#include "sessions/session_handlers.h"
#include "sessions/write_handler.h"
#include "user_roles.h"

#include <algorithm>
#include <mutex>

namespace vorta::View
{
namespace
{

constexpr unsigned long shortest_message = 3; ///< with its NUL
// Bytes. A client with many requests, or with short ones for long values, leaves time and memory for others.
constexpr unsigned long handled_in_a_step = 16 * 1024;
constexpr unsigned long answered_in_a_step = 128 * 1024;
// With the next limit this bounds the names kept for a client: 1000 names of 1000 bytes are
// 1,000,000 bytes.
constexpr size_t most_objects = 1000;
constexpr size_t longest_object_name = 1000;

void writeActiveState(llvm::StringRef object, bool active, RequestResult& result)
{
    result.setUpdate(object, "GetActiveState", {});
    if (active)
        result.endUpdate("OK");
    else
        result.writeVortaError("GetError", view_status::object_inactive, "Component Inactive");
}

// Writes no NUL, so `to` must be zeroed beforehand. The last byte is left alone: a char[8] takes
// at most 7 characters.
template <size_t size>
void copyText(llvm::StringRef text, char (&to)[size])
{
    const llvm::StringRef fitting = text.take_front(size - 1);
    std::copy(fitting.begin(), fitting.end(), to);
}

} // namespace

// The handlers keep a reference to this session, so it must stay where it is.
Session::Session(ServerImpl& registry, DisplayRef& display) : registry_(registry), display_(display)
{
    const auto changed = [this](llvm::StringLiteral parameter, TextChangedHandler::Setter setter) {
        return std::make_unique<TextChangedHandler>(*this, parameter, setter);
    };
    requests_.add("setupSession", std::make_unique<SetupSessionHandler>(*this));
    requests_.add("subscribe", std::make_unique<SubscribeHandler>(*this, false));
    requests_.add("unsubscribe", std::make_unique<SubscribeHandler>(*this, true));
    requests_.add("measurementSystemChanged", changed("measurementSystem", &Session::setUnitsystem));
    requests_.add("languageChanged", changed("language", &Session::setLanguage));
    requests_.add("userChanged", changed("userId", &Session::setUser));
    requests_.add("write", std::make_unique<WriteHandler>(*this, display_));
}

void Session::setUnitsystem(llvm::StringRef name)
{
    const unsigned long system = name == "imperial"      ? unit_system::imperial
                                 : name == "imperial-us" ? unit_system::imperial_us
                                                         : unit_system::metric;
    unitSystem_ = static_cast<int>(system);
}

bool Session::inRole(llvm::StringRef role)
{
    // Fields not named here start as zero. The two texts rely on it for their NUL.
    UserRoleRequest request = {.one = 1};
    copyText(user_, request.user);
    copyText(role, request.role);
    HxUserHasRole(&request);
    return request.answer;
}

/// The last message may end with a new line, all others end with NUL.
BufferRef Session::onData(BufferRef& received, ISendBuffer& out, const StepTime& step)
{
    JsonWriter writer(out, presentation_(), display_);
    RequestResult result(writer);
    // ParsedMessage gets no length, so the text itself has to end with NUL. `received` must not be
    // empty, as the index is its length less one.
    received.data[received.length - 1] = '\0';
    const unsigned long all = received.length;
    // One message is handled even when the step is already over, so each call gets on. The limits
    // are tested between messages: after one of 10,000 bytes and one of 8,000, 18,000 exceeds
    // 16,384, and the rest stays in `received` for the caller.
    do {
        received = handleMessage_(received, result);
        writer.newStream(false);
        // The message just handled may have changed the language or the units, and the next answer
        // must use the new ones.
        writer.setPresentation(presentation_());
    } while (!received.empty() && all - received.length < handled_in_a_step &&
             out.data().length < answered_in_a_step && !step.isOver());
    return result.hasOutput() ? out.data() : BufferRef();
}

/// Answers the first message. What is left are those behind it, unless it can't be handled: then all are dropped.
BufferRef Session::handleMessage_(BufferRef messages, RequestResult& result)
{
    // A message that can't be parsed has no id to give; its error must not carry the id of the
    // message before.
    result.clearRequestId();
    const ParsedMessage message(messages.data, parserRoom_);
    if (!message.object()) {
        result.setError(RequestResult::ErrorCodes::invalid_json);
        return {};
    }
    const auto service = display_.bind(); // held until the request is done
    if (!service) {
        result.setError(RequestResult::ErrorCodes::unknown_method);
        return {};
    }
    requests_.handle(*message.object(), result);
    // Steps over the NUL. With 20 bytes and an end at offset 11, the next message begins at 12 and
    // 8 bytes are left. One or two bytes can't hold even "{}" and its NUL, so such a rest is
    // dropped.
    char* const next = message.end() + 1;
    const BufferRef left{next, messages.length - static_cast<unsigned long>(next - messages.data)};
    return left.length >= shortest_message ? left : BufferRef();
}

/// Components are called only while there is time.
BufferRef Session::onCyclic(ISendBuffer& out, const StepTime& step)
{
    // The first source that has output ends the call, and the others wait for a later one. Late
    // getters answer from their own buffer and not from `out`, so that update is returned as it
    // is.
    if (checkInactiveObjects_(out, step) || handleAsyncResults_(out))
        return out.data();
    if (const BufferRef update = handleAsyncGetters_(); !update.empty())
        return update;
    return publish_(out, step) ? out.data() : BufferRef();
}

bool Session::publish_(ISendBuffer& out, const StepTime& step)
{
    if (!publications_.areDue() || step.isOver())
        return false;
    // Held until the getters have run, as in handleMessage_.
    const auto service = display_.bind();
    if (!service)
        return false;
    JsonWriter writer(out, presentation_(), display_);
    RequestResult result(writer);
    // The state is passed as a question, not as a value taken beforehand, because a component may
    // go between two getters.
    return publications_.publish(result, step, [this](llvm::StringRef object) { return isActive_(object); });
}

// Finds inactive objects too; null means not subscribed. The pointer is good only until an entry
// is added to the list or erased.
Session::ObjectInfo* Session::getActiveObject_(llvm::StringRef object)
{
    auto* const found = std::find_if(subscribedObjects_.begin(), subscribedObjects_.end(),
                                     [&](const ObjectInfo& info) { return object == info.name; });
    return found == subscribedObjects_.end() ? nullptr : found;
}

bool Session::isActive_(llvm::StringRef object)
{
    const std::lock_guard lock(registry_.mutex());
    const ObjectInfo* const info = getActiveObject_(object);
    return info && info->active;
}

// Takes no lock, so the caller must hold the registry's mutex. Only the change from active to
// inactive is counted; a second stop would otherwise raise inactiveCount_ twice. The entry stays,
// so that checkInactiveObjects_ can bring the object back.
void Session::stop(llvm::StringRef object)
{
    if (ObjectInfo* const info = getActiveObject_(object); info && info->active) {
        info->active = false;
        ++inactiveCount_;
    }
}

void Session::subscribe(llvm::StringRef object, RequestResult& result)
{
    const std::lock_guard lock(registry_.mutex());
    // Subscribing again adds no entry and only repeats the state. This comes before the limits, so
    // it also works when the list is full.
    if (const ObjectInfo* const known = getActiveObject_(object)) {
        result.writeSuccess();
        return writeActiveState(object, known->active, result);
    }
    if (subscribedObjects_.size() >= most_objects || object.size() > longest_object_name)
        return result.setError(RequestResult::ErrorCodes::invalid_parameters);
    // The reply has to come before the updates that initObject_ writes.
    result.writeSuccess();
    // Entered and counted as inactive first; initObject_ takes it off the count if the object is
    // there. Otherwise the entry waits for it.
    subscribedObjects_.push_back({object.str(), false});
    ++inactiveCount_;
    initObject_(subscribedObjects_.back(), result);
}

/// Tells the client whether the object is there, and begins with what every subscriber of it gets.
void Session::initObject_(ObjectInfo& object, RequestResult& result)
{
    std::string autoGetter;
    const bool registered = registry_.connectObject(object.name, autoGetter);
    writeActiveState(object.name, registered, result);
    if (!registered) {
        Log::event(view_status::object_inactive, instance_name::view_server)
            .attach(object.name.c_str())
            .send();
        return;
    }
    const long status = autoGetter.empty() ? 0 : publications_.begin(object.name, autoGetter, {}, result);
    // `active` is still false while the publication begins, so a stop in that time leaves the
    // count alone. After this return the object still counts as inactive and is tried again.
    if (!registry_.objectActive(object.name))
        return; // the component has used the chance to go
    object.active = true;
    --inactiveCount_;
    // A failed first getter is reported, but the object stays active.
    if (status < 0) {
        result.setUpdate(object.name, autoGetter, {});
        result.writeVortaError("GetError", status, RequestResult::not_published);
    }
}

/// Objects that the client waits for may have come. Returns true when it gets something.
bool Session::checkInactiveObjects_(ISendBuffer& out, const StepTime& step)
{
    // Spares the lock in the usual cycle. A stop that comes just after this test is noticed in the
    // next one.
    if (inactiveCount_ == 0)
        return false;
    const std::lock_guard lock(registry_.mutex());
    JsonWriter writer(out, presentation_(), display_);
    RequestResult result(writer);
    for (ObjectInfo& object : subscribedObjects_) {
        if (object.active || !registry_.objectActive(object.name))
            continue;
        // Objects not reached stay inactive and counted. If three have come and the time ends
        // after the first, the other two are begun in later calls.
        if (step.isOver() || out.data().length >= answered_in_a_step)
            break;
        initObject_(object, result);
    }
    writer.newStream(false);
    return result.hasOutput();
}

long Session::publishGetter(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters,
                            RequestResult& result)
{
    return isActive_(object) ? publications_.begin(object, method, parameters, result)
                             : view_status::object_inactive;
}

bool Session::unpublishGetter(llvm::StringRef object, llvm::StringRef method, const ParameterList& parameters)
{
    return publications_.end(object, method, parameters);
}

bool Session::unsubscribe(llvm::StringRef object)
{
    const std::lock_guard lock(registry_.mutex());
    ObjectInfo* const info = getActiveObject_(object);
    if (!info)
        return false;
    publications_.endAll(object);
    // Must be read before the erase, which makes `info` invalid. An active object was not in the
    // count.
    if (!info->active)
        --inactiveCount_;
    subscribedObjects_.erase(info);
    return true;
}

} // namespace vorta::View
