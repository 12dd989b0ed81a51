/// "vorta.Com.XML": documents that are loaded from the controller's file devices and saved on them.
#pragma once

#include "framework/data_cursor.h"
#include "framework/framework_service.h"
#include "registry.h"

namespace platform
{

/// Writes the whole file, or returns a negative status and leaves the old one. It writes nothing that couldn't be
/// loaded again, such as control characters or bytes that are not UTF-8.
long save_xml(const XmlNode& root, const char* file, const char* device);

class DocumentService final : public FrameworkService<vorta::IDataService>
{
public:
    DocumentService() : FrameworkService(vorta::instance_name::data_documents) {}

    vorta::IDataDocument* createDocument(const char* root) override;
};

} // namespace platform
