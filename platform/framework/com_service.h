/// The two ways by which modules reach the framework's services: the registry and the communication service.
#pragma once

#include "framework/framework_service.h"
#include "framework/service_table.h"

namespace platform
{

class Worker;

class ServiceRegistry final : public vorta::IServiceRegistry
{
public:
    explicit ServiceRegistry(ServiceTable& services) : services_(services) {}

    long registerService(XpIfl::Pointer<vorta::IService>& service, vorta::IService* parent) override;
    long unregisterService(XpIfl::Pointer<vorta::IService>& service) override;
    XpIfl::Pointer<KQ::IAbstractService> findService(const char* name, unsigned long classification) override;

private:
    ServiceTable& services_;
};

class ComService final : public FrameworkService<vorta::IComService>
{
public:
    ComService(ServiceTable& services, Worker& worker);

    long executeAsync(vorta::IFunction* function, vorta::IAsyncResult* result, unsigned long,
                      unsigned long) override;
    long createDump(const char* file, const char* device, vorta::IAsyncResult& result) override;

    long registerService(XpIfl::Pointer<vorta::IService>& service, vorta::IService* parent) override;
    long unregisterService(XpIfl::Pointer<vorta::IService>& service) override;
    XpIfl::Pointer<KQ::IAbstractService> getService(const char* name, unsigned long classification) override;
    long bindService(const char* name, unsigned long classification, vorta::IServiceRef& reference) override;
    void slot18(unsigned long) override {}
    void addServiceRef(vorta::IServiceRef& reference) override { services_.add_reference(reference); }
    void removeServiceRef(vorta::IServiceRef& reference) override { services_.remove_reference(reference); }
    unsigned long linkMask() override;

private:
    ServiceTable& services_;
    Worker& worker_;
};

} // namespace platform
