#include "configuration/file_import.h"

#include "configuration/config_services.h"
#include "configuration/import_visitor.h"
#include "configuration/older_sections.h"
#include "frame/file_failure.h"

namespace vorta::ConfigManager
{
namespace
{

constexpr long walk_stopped = 0x4090060D;

long versionOf(IDataReader& root)
{
    IDataReader& node = root.enterChild("Version");
    const long version = node.exists() ? node.intAttribute("ID", 0) : 0;
    node.endNode();
    return version;
}

} // namespace

bool FileVisitor::onFile(const char* path)
{
    const long result = loadConfig_(path);
    if (result >= 0 || result == vtCOM_ERR_NO_CONFIG_IMPORT)
        return true;
    status_ = result;
    return false;
}

long FileVisitor::loadConfig_(const char* path)
{
    const Document document = getXmlData();
    if (!document)
        return vtCOM_ERR_ACTIVATION;
    if (const long status = document->load(path, device_); status < 0)
        return reportFileFailure(status, "vorta.Com.Config.Import", path, device_);

    IDataReader& root = document->root(0);
    AlarmPlugin alarms;
    UserPlugin users;
    ConfigImportVisitor visitor(store_, registry_, branch_);
    if (versionOf(root) < document_version) {
        visitor.addPlugin(alarms);
        visitor.addPlugin(users);
    }
    if (root.accept(visitor) == walk_stopped)
        return vtCOM_ERR_CONFIG_IMPORT_ERR;
    return visitor.hasImported() ? vtCOM_NO_ERROR : vtCOM_ERR_NO_CONFIG_IMPORT;
}

} // namespace vorta::ConfigManager
