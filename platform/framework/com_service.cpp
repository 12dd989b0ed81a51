#include "framework/com_service.h"

#include "framework/component_tree.h"
#include "framework/documents.h"
#include "framework/framework_status.h"
#include "framework/module_code.h"
#include "framework/worker.h"

namespace platform
{
namespace
{

XpIfl::Pointer<KQ::IAbstractService> find(const ServiceTable& services, const char* name,
                                          unsigned long classification)
{
    return XpIfl::Pointer<KQ::IAbstractService>(name ? services.find(name, classification) : nullptr);
}

long write_dump(const ServiceTable& services, const std::string& file, const std::string& device)
{
    XmlNode dump{"Dump"};
    for (const auto& service : services.all()) {
        const bool is_component = service->getClassification() == vorta::classification::registry;
        DataCursor writer(dump.children.emplace_back(XmlNode{is_component ? "Component" : "Service"}));
        service->dumpInfo(writer);
    }
    return save_xml(dump, file.c_str(), device.c_str());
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

ComService::ComService(ServiceTable& services, Worker& worker)
    : FrameworkService(vorta::instance_name::com), services_(services), worker_(worker)
{}

long ComService::executeAsync(vorta::IFunction* function, vorta::IAsyncResult* result, unsigned long,
                              unsigned long)
{
    if (!function)
        return framework_status::not_served;
    return worker_.add({[function] { return function->execute(); }, result, code_of(function)});
}

long ComService::createDump(const char* file, const char* device, vorta::IAsyncResult& result)
{
    if (!file || !device)
        return framework_status::not_served;
    const auto work = [this, file = std::string(file), device = std::string(device)] {
        return write_dump(services_, file, device);
    };
    return worker_.add({work, &result, code_of(&result)});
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
