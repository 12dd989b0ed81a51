/// The two services behind export and import: the store that holds the configuration, and XML documents.
#pragma once

#include "configuration.h"
#include "data_document.h"

#include <memory>

namespace vorta::ConfigManager
{

/// Returns the store, or nothing while it is absent. Once found it is kept until the module ends.
XpIfl::Pointer<IConfigService> getConfigService();

struct ReleaseDocument
{
    void operator()(IDataDocument* document) const { document->release(); }
};
using Document = std::unique_ptr<IDataDocument, ReleaseDocument>;

/// Returns a new document with the root "Configuration", or nothing when the service is absent.
Document getXmlData();

/// Documents of a lower version, or without one, have the older layout.
inline constexpr long document_version = 1;

} // namespace vorta::ConfigManager
