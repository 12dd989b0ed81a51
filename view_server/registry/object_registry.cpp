/*
 * Keeps components' getters and setters by object and method name and runs them for client
 * sessions. Each call locks the one mutex, looks the method up and goes through runMethod_, which
 * turns exceptions into a status. A getter answers at once through ComponentOutput, or later
 * through the client's asynchronous result. Client arrivals and departures go to the objects
 * through notifySetter, which locks the mutex again, so the same task must be able to take it
 * twice. A component may change the maps while it runs, so pointers into them must not be used
 * after a call.
 */
#include "registry/object_registry.h"

#include "registry/stub_data_get.h"
#include "replies/component_output.h"

#include <algorithm>
#include <llvm/ADT/SmallString.h>
#include <mutex>
#include <new>

namespace vorta::View
{
namespace
{

// Gives null for a missing name. The pointer refers to the map's own entry and holds until that
// entry is erased.
template <class Map>
auto* findIn(Map& map, llvm::StringRef name)
{
    const auto found = map.find(name);
    return found == map.end() ? nullptr : &found->second;
}

} // namespace

/// An object begins with its first method.
template <class Method>
long ServerImpl::addMethod_(IRegistry& component, Methods<Method> Object::*methods, llvm::StringRef name,
                            const Method& method)
{
    const std::lock_guard lock(mutex_);
    try {
        const auto object =
            objects_.try_emplace(component.getInstanceName(), Object{XpIfl::Pointer<IRegistry>(&component)});
        // A name that is already taken keeps its first method, and the caller gets method_exists.
        // An object that exists already keeps its component too.
        const bool isNew = (object.first->second.*methods).try_emplace(name.str(), method).second;
        return isNew ? 0 : view_status::method_exists;
    } catch (const std::bad_alloc&) {
        return view_status::no_room;
    }
}

long ServerImpl::addGetMethod(XpIfl::Pointer<IRegistry>& component, llvm::StringRef method,
                              IGetMethod& getter, bool autoPublish)
{
    // Exactly one of the two getter pointers is set; callGetter relies on this when it chooses
    // between them.
    return addMethod_(*component, &Object::getters, method, {&getter, nullptr, autoPublish});
}

long ServerImpl::addAsyncGetMethod(XpIfl::Pointer<IRegistry>& component, llvm::StringRef method,
                                   IGetMethodAsync& getter)
{
    return addMethod_(*component, &Object::getters, method, {nullptr, &getter, false});
}

long ServerImpl::addSetMethod(XpIfl::Pointer<IRegistry>& component, llvm::StringRef method,
                              ISetMethod& setter)
{
    return addMethod_(*component, &Object::setters, method, {&setter});
}

long ServerImpl::removeComponent(XpIfl::Pointer<IRegistry>& component)
{
    const std::lock_guard lock(mutex_);
    const llvm::StringRef name = component->getInstanceName();
    // The object goes first, so that a lookup made while the sessions stop no longer finds it. The
    // sessions are told even if the name was unknown.
    if (const auto object = objects_.find(name); object != objects_.end())
        objects_.erase(object);
    for (const auto& session : sessions_)
        session->stop(name);
    return 0;
}

// The member pointer selects getters or setters, so one lookup serves both. Null means that either
// the object or the method is missing.
template <class Method>
Method* ServerImpl::getMethod_(Methods<Method> Object::*methods, llvm::StringRef object, llvm::StringRef name)
{
    Object* const found = findIn(objects_, object);
    return found ? findIn(found->*methods, name) : nullptr;
}

/// Lets a component run. What it throws fails this call, and nothing else.
template <class Method, class Call>
long ServerImpl::runMethod_(Methods<Method> Object::*methods, llvm::StringRef object, llvm::StringRef name,
                            Call&& call)
{
    llvm::SmallString<100> thrown;
    try {
        return call();
    } catch (const std::exception& exception) {
        // Cut to the inline capacity: of a text of 300 characters, the first 100 are kept.
        thrown = llvm::StringRef(exception.what()).take_front(thrown.capacity());
    } catch (...) {
        thrown = "unknown exception";
    }
    Method* const method = getMethod_(methods, object, name); // it may have gone meanwhile
    // The exchange sets the flag and gives its old value, so the first throw is logged and later
    // ones are not. If the method has gone there is no flag to ask, and the throw is logged.
    if (!method || !std::exchange(method->hasThrown, true))
        Log::event(view_status::method_has_thrown, instance_name::view_server)
            .attach(object.str().c_str())
            .attach(name.str().c_str())
            .attach(thrown.c_str())
            .send();
    return view_status::method_has_thrown;
}

long ServerImpl::callGetter(llvm::StringRef object, llvm::StringRef method, Parameters parameters,
                            IDataSet& out, IClientListener& client)
{
    const std::lock_guard lock(mutex_);
    const GetterInfo* const info = getMethod_(&Object::getters, object, method);
    if (!info)
        return view_status::method_missing;
    // The pointer is copied out of the entry, because the getter may remove its own object and
    // with it `info`.
    if (IGetMethod* const getter = info->getter) {
        ComponentOutput value(out);
        value.begin();
        const long status = runMethod_(&Object::getters, object, method, [&] {
            return getter->call(parameters, client.session(), value).code;
        });
        if (status >= 0)
            value.finish();
        // ComponentOutput holds back a bad_alloc so that it doesn't cross the component's code.
        // Here, back in the server, it is thrown again.
        if (value.hasFailed())
            throw std::bad_alloc();
        return status;
    }

    IGetMethodAsync& getter = *info->asyncGetter;
    const auto [result, value] = client.getAsyncResult(object, method, parameters);
    if (!result)
        return view_status::no_room;
    const long status = runMethod_(&Object::getters, object, method, [&] {
        getter.call(parameters, client.session(), *value, *result);
        return view_status::pending;
    });
    // The lambda itself returns pending, so another status means that the getter has thrown. The
    // client hears of it through the result, and the caller sees pending in both cases.
    if (status != view_status::pending)
        result->failed({status});
    return view_status::pending;
}

long ServerImpl::callSetter(llvm::StringRef object, llvm::StringRef method, Parameters parameters,
                            IDataGet& in, IResult& result, ISession& session)
{
    const std::lock_guard lock(mutex_);
    const SetterInfo* const info = getMethod_(&Object::setters, object, method);
    if (!info)
        return view_status::method_missing;
    // `setter` is captured by value, since the call may erase the entry behind `info`. The 0 says
    // only that the setter ran; its outcome goes to `result`.
    return runMethod_(&Object::setters, object, method, [&, setter = info->setter] {
        setter->call(parameters, session, in, result);
        return 0l;
    });
}

void ServerImpl::notifySetter(llvm::StringRef object, llvm::StringRef method, Parameters parameters,
                              ISession& session) noexcept
{
    StubDataGet nothing;
    try {
        // `ignored_` is a member because a setter may report long after this call, whereas
        // `nothing` lives only until it returns. The status is dropped, so a missing setter passes
        // silently.
        callSetter(object, method, parameters, nothing, ignored_, session);
    } catch (const std::bad_alloc&) {
        // Not even the log had memory for it.
    }
}

bool ServerImpl::objectActive(llvm::StringRef object)
{
    const std::lock_guard lock(mutex_);
    return findIn(objects_, object);
}

bool ServerImpl::connectObject(llvm::StringRef object, std::string& autoGetter)
{
    const std::lock_guard lock(mutex_);
    const Object* const found = findIn(objects_, object);
    if (!found)
        return false;
    // Goes on to the end in name order, so with automatic getters "A" and "B" the result is "B".
    // Without one, `autoGetter` stays as it was.
    for (const auto& [name, getter] : found->getters)
        if (getter.autoPublish)
            autoGetter = name;
    return true;
}

IClientListener* ServerImpl::onClientConnect()
{
    const std::lock_guard lock(mutex_);
    auto session = makeSession_(*this);
    // If memory is short, this throws while no component knows the session. The push_back after
    // the setters then has its room already.
    sessions_.reserve(sessions_.size() + 1); // before components hear of it
    callSettersForEachObject_("__CONNECT", session->session());
    sessions_.push_back(std::move(session));
    return sessions_.back().get();
}

void ServerImpl::onClientDisconnect(IClientListener* listener)
{
    const std::lock_guard lock(mutex_);
    const auto place = std::find_if(sessions_.begin(), sessions_.end(),
                                    [&](const auto& session) { return session.get() == listener; });
    if (place == sessions_.end())
        return;
    // Taken out of the list but kept alive, because the setters still get its session. It is
    // destroyed at the end of the function, before the lock is released.
    const std::unique_ptr<IClientListener> session = std::move(*place);
    sessions_.erase(place);
    callSettersForEachObject_("__DISCONNECT", session->session());
}

/// Setters may register and remove objects, so the next one is found by its name. No memory is needed: clients also leave
/// when there is none.
void ServerImpl::callSettersForEachObject_(const char* method, ISession& session)
{
    llvm::SmallString<100> name;
    // With objects "A", "B" and "C", if the setter of "A" removes "B", upper_bound("A") finds "C".
    // The name is copied because its entry may be erased during the call.
    for (auto next = objects_.begin(); next != objects_.end(); next = objects_.upper_bound(name.str())) {
        name = next->first;
        notifySetter(name, method, {}, session);
    }
}

} // namespace vorta::View
