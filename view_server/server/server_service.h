/// The service "vorta.Server", by which components reach the registry of objects.
#pragma once

#include "registry/object_registry.h"
#include "services/service_object.h"
#include "sessions/session.h"

namespace vorta::View
{

// The registry is a member, so it ends with the service. Calls of components are passed on to it
// as they are, and its status is returned unchanged.
class ServerService final : public ServiceBase<IViewService>
{
public:
    // The factory refers to `display`, and so does each Session that it makes: `display` must
    // outlive them.
    explicit ServerService(DisplayRef& display)
        : ServiceBase(instance_name::view_server),
          server_([&](ServerImpl& server) { return std::make_unique<Session>(server, display); })
    {}

    ServerImpl& server() { return server_; }

    bool hasInterface(const KQ::IfIdentifierType& id) override
    {
        // The id of IViewServiceV1 is accepted here, before the base class is asked, so this
        // object also answers for that interface. Other ids are left to ServiceBase.
        return id == IViewServiceV1::id_ || ServiceBase::hasInterface(id);
    }
    long addSetMethod(XpIfl::Pointer<IRegistry>& component, llvm::StringRef method,
                      ISetMethod& setter) override
    {
        return server_.addSetMethod(component, method, setter);
    }
    long addGetMethod(XpIfl::Pointer<IRegistry>& component, llvm::StringRef method, IGetMethod& getter,
                      bool autoPublish) override
    {
        return server_.addGetMethod(component, method, getter, autoPublish);
    }
    long removeComponent(XpIfl::Pointer<IRegistry>& component) override
    {
        return server_.removeComponent(component);
    }
    long addAsyncGetMethod(XpIfl::Pointer<IRegistry>& component, llvm::StringRef method,
                           IGetMethodAsync& getter) override
    {
        return server_.addAsyncGetMethod(component, method, getter);
    }

private:
    ServerImpl server_;
};

} // namespace vorta::View
