#include "framework/com_service.h"

#include "framework/framework_status.h"

namespace platform
{
namespace
{

constexpr unsigned long link_mask = 0x5A5A5A5A;

XpIfl::Pointer<KQ::IAbstractService> find(const ServiceTable& services, const char* name,
                                          unsigned long classification)
{
    return XpIfl::Pointer<KQ::IAbstractService>(name ? services.find(name, classification) : nullptr);
}

} // namespace

long ServiceRegistry::registerService(XpIfl::Pointer<vorta::IService>& service, vorta::IService*)
{
    return services_.add(*service);
}

long ServiceRegistry::unregisterService(XpIfl::Pointer<vorta::IService>& service)
{
    return services_.remove(*service);
}

XpIfl::Pointer<KQ::IAbstractService> ServiceRegistry::findService(const char* name,
                                                                  unsigned long classification)
{
    return find(services_, name, classification);
}

ComService::ComService(ServiceTable& services)
    : FrameworkService(vorta::instance_name::com), services_(services)
{}

long ComService::executeAsync(vorta::IFunction*, vorta::IAsyncResult*, unsigned long, unsigned long)
{
    return framework_status::not_served;
}

long ComService::createDump(const char*, const char*, vorta::IAsyncResult&)
{
    return framework_status::not_served;
}

long ComService::registerService(XpIfl::Pointer<vorta::IService>& service, vorta::IService*)
{
    return services_.add(*service);
}

long ComService::unregisterService(XpIfl::Pointer<vorta::IService>& service)
{
    return services_.remove(*service);
}

XpIfl::Pointer<KQ::IAbstractService> ComService::getService(const char* name, unsigned long classification)
{
    return find(services_, name, classification);
}

long ComService::bindService(const char* name, unsigned long classification, vorta::IServiceRef& reference)
{
    return services_.bind(name, classification, reference);
}

unsigned long ComService::linkMask() { return link_mask; }

} // namespace platform
