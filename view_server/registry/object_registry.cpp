#include "registry/object_registry.h"

#include "registry/stub_data_get.h"
#include "replies/call_outcome.h"
#include "replies/component_output.h"
#include "sessions/session.h"

#include <algorithm>
#include <mutex>
#include <new>
#include <vector>

namespace vorta::View
{
namespace
{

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
        const bool isNew = (object.first->second.*methods).try_emplace(name.str(), method).second;
        return isNew ? 0 : view_status::method_exists;
    } catch (const std::bad_alloc&) {
        return view_status::no_room;
    }
}

long ServerImpl::addGetMethod(XpIfl::Pointer<IRegistry>& component, llvm::StringRef method,
                              IGetMethod& getter, bool autoPublish)
{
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
    return addMethod_(*component, &Object::setters, method, &setter);
}

long ServerImpl::removeComponent(XpIfl::Pointer<IRegistry>& component)
{
    const std::lock_guard lock(mutex_);
    const llvm::StringRef name = component->getInstanceName();
    if (const auto object = objects_.find(name); object != objects_.end())
        objects_.erase(object);
    for (const auto& session : sessions_)
        session->stop(name);
    return 0;
}

const ServerImpl::GetterInfo* ServerImpl::getGetter_(llvm::StringRef object, llvm::StringRef method) const
{
    const Object* const found = findIn(objects_, object);
    return found ? findIn(found->getters, method) : nullptr;
}

ISetMethod* ServerImpl::getSetter_(llvm::StringRef object, llvm::StringRef method) const
{
    const Object* const found = findIn(objects_, object);
    ISetMethod* const* const setter = found ? findIn(found->setters, method) : nullptr;
    return setter ? *setter : nullptr;
}

long ServerImpl::callGetter(llvm::StringRef object, llvm::StringRef method, Parameters parameters,
                            IDataSet& out, IClientListener& client)
{
    const std::lock_guard lock(mutex_);
    const GetterInfo* const info = getGetter_(object, method);
    if (!info)
        return view_status::method_missing;
    if (info->getter) {
        ComponentOutput value(out);
        const long status = info->getter->call(parameters, client.session(), value).code;
        if (value.hasFailed())
            throw std::bad_alloc();
        return status;
    }

    IGetMethodAsync& getter = *info->asyncGetter;
    const auto [result, value] = client.getAsyncResult(object, method, parameters);
    if (!result)
        return view_status::no_room;
    getter.call(parameters, client.session(), *value, *result);
    return view_status::pending;
}

long ServerImpl::callSetter(llvm::StringRef object, llvm::StringRef method, Parameters parameters,
                            IDataGet& in, IResult& result, ISession& session)
{
    const std::lock_guard lock(mutex_);
    ISetMethod* const setter = getSetter_(object, method);
    if (!setter)
        return view_status::method_missing;
    setter->call(parameters, session, in, result);
    return 0;
}

void ServerImpl::notifySetter(llvm::StringRef object, llvm::StringRef method, Parameters parameters,
                              ISession& session)
{
    StubDataGet nothing;
    SetterResult ignored;
    callSetter(object, method, parameters, nothing, ignored, session);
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
    for (const auto& [name, getter] : found->getters)
        if (getter.autoPublish)
            autoGetter = name;
    return true;
}

IClientListener* ServerImpl::onClientConnect()
{
    const std::lock_guard lock(mutex_);
    auto session = std::make_unique<Session>(*this, display_);
    sessions_.reserve(sessions_.size() + 1); // before components hear of it
    callSettersForEachObject_("__CONNECT", *session);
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
    const std::unique_ptr<IClientListener> session = std::move(*place);
    sessions_.erase(place);
    callSettersForEachObject_("__DISCONNECT", session->session());
}

/// Setters may register and remove objects, so the names are taken first.
void ServerImpl::callSettersForEachObject_(const char* method, ISession& session)
{
    std::vector<std::string> names;
    for (const auto& [name, object] : objects_)
        names.push_back(name);
    for (const std::string& name : names)
        notifySetter(name, method, {}, session);
}

} // namespace vorta::View
