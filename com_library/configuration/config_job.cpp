#include "configuration/config_job.h"

#include "configuration/config_services.h"
#include "configuration/dir_reader.h"
#include "configuration/file_import.h"
#include "frame/file_failure.h"

namespace vorta::ConfigManager
{
namespace
{

constexpr long directory_failed_event = static_cast<long>(0xC09005E6);

/// Lets the store write the element of each component that it is shown.
class ConfigMgmtExportCB final : public IServiceCallback
{
public:
    ConfigMgmtExportCB(IConfigService& store, IDataWriter& node) : store_(store), node_(node) {}

    long onService(KQ::IAbstractService* registry) override
    {
        return store_.exportConfig(registry->getInstanceName(), node_);
    }

private:
    IConfigService& store_;
    IDataWriter& node_;
};

void writeVersion(IDataWriter& root)
{
    root.beginNode("Version");
    root.attribute("ID", static_cast<unsigned long>(document_version));
    root.endNode();
}

} // namespace

void ConfigMgmtFunc::init(const Component& registry, bool branch, bool isExport, const char* fileName,
                          const char* deviceName)
{
    fileName_ = fileName;
    deviceName_ = deviceName;
    registry_ = registry;
    branch_ = branch;
    isExport_ = isExport;
}

long ConfigMgmtFunc::queue()
{
    const long status =
        start(VtComHandle(), [this](IComService& com) { return com.executeAsync(this, nullptr, 0, 0); });
    if (status < 0)
        registry_ = nullptr;
    return status;
}

long ConfigMgmtFunc::execute()
{
    const long result = guarded([this] { return isExport_ ? exportConfig_() : importConfig_(); });
    registry_ = nullptr;
    finish(result);
    return 0;
}

long ConfigMgmtFunc::exportConfig_()
{
    const auto store = getConfigService();
    const Document document = getXmlData();
    if (!store || !document)
        return vtCOM_ERR_ACTIVATION;
    document->reset();
    IDataWriter& root = document->root(0);
    writeVersion(root);

    if (registry_) {
        ConfigMgmtExportCB exportOne(*store, root);
        exportOne.onService(registry_.get());
        if (branch_)
            registry_->forEachService(IRegistry::id_, exportOne, true);
    } else {
        store->exportConfig(nullptr, root);
    }

    const long status = document->save(fileName_.c_str(), deviceName_.c_str());
    if (status < 0)
        return reportFileFailure(status, "vorta.Com.Config.Export", fileName_.c_str(), deviceName_.c_str());
    return status;
}

long ConfigMgmtFunc::importConfig_()
{
    const auto store = getConfigService();
    if (!store)
        return vtCOM_ERR_ACTIVATION;
    const char* const device = deviceName_.c_str();
    FileVisitor files(store, registry_, device, branch_);

    if (!fileName_.str().contains('*')) {
        files.onFile(fileName_.c_str());
    } else if (const long status = DirReader(device, fileName_.c_str(), files).read(); status < 0) {
        Log::event(status, directory_failed_event, store->getInstanceName()).attach(device).send();
        return vtCOM_ERR_FILE_SYSTEM;
    }
    return files.status();
}

} // namespace vorta::ConfigManager
