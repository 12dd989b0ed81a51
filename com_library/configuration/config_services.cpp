#include "configuration/config_services.h"

#include "frame/block_object.h"
#include "services/service_cast.h"

namespace vorta::ConfigManager
{

XpIfl::Pointer<IConfigService> getConfigService()
{
    static XpIfl::Pointer<IConfigService> store;
    const std::lock_guard lock(moduleMutex());
    if (!store)
        store = findService<IConfigService>(VtComHandle(), instance_name::configuration);
    return store;
}

Document getXmlData()
{
    const auto documents = findService<IDataService>(VtComHandle(), instance_name::data_documents);
    return Document(documents ? documents->createDocument("Configuration") : nullptr);
}

} // namespace vorta::ConfigManager
