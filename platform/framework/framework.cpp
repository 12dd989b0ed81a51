#include "framework/framework.h"

#include "framework/data_writer.h"
#include "runtime/platform_call.h"

#include <stdexcept>

namespace platform
{

Framework::Framework()
    : main_(vorta::instance_name::main_registry), default_(vorta::instance_name::default_registry),
      services_(main_), registry_(services_), com_(services_)
{
    renew();
}

XpIfl::Pointer<vorta::IRegistry> Framework::component(const std::string& name)
{
    for (ComponentNode& component : components_)
        if (name == component.getInstanceName())
            return XpIfl::Pointer<vorta::IRegistry>(&component);
    return XpIfl::Pointer<vorta::IRegistry>(&components_.emplace_back(name));
}

vorta::IService* Framework::own_service(const std::string& name)
{
    for (vorta::IService* service : own_services_)
        if (name == service->getInstanceName())
            return service;
    throw std::invalid_argument("the framework has no service \"" + name + "\"");
}

void Framework::remove(const std::string& service) { services_.remove(*own_service(service)); }
void Framework::restore(const std::string& service) { services_.add(*own_service(service)); }

std::string Framework::dump(const std::string& name)
{
    DataWriter writer;
    if (vorta::IService* service = services_.find(name, vorta::classification::service))
        service->dumpInfo(writer);
    return writer.text();
}

void Framework::renew()
{
    components_.clear();
    texts_.clear();
    display_.clear();
    packages_.clear();
    services_.forget_services();
    for (vorta::IService* service : own_services_)
        services_.add(*service);
}

Framework& framework()
{
    static Framework& instance =
        *new Framework; // never ends: static objects of others still call it at the very end
    return instance;
}

} // namespace platform

vorta::IServiceRegistry* GetServiceRegistry()
{
    PLATFORM_CALL(GetServiceRegistry);
    return &platform::framework().registry();
}

vorta::IComService* VtComHandle()
{
    PLATFORM_CALL(VtComHandle);
    return &platform::framework().com();
}
