/// Writes nodes and attributes as one line of XML. There is nothing to read in it.
#pragma once

#include "data_document.h"

#include <string>
#include <vector>

namespace platform
{

class DataWriter final : public vorta::IDataNode
{
public:
    const std::string& text() const { return text_; }

    long beginNode(const char* name) override;
    long endNode() override;
    long attribute(const char* name, const char* value) override;
    long attribute(const char* name, long value) override;
    long attribute(const char* name, unsigned long value) override;

    vorta::IDataNode& enterChild(const char*) override { return *this; }
    bool hasData() override { return false; }
    long accept(vorta::IDataVisitor&) override { return 0; }
    bool exists() override { return false; }
    const char* getString(const char*, const char* default_text) override { return default_text; }
    long intAttribute(const char*, long default_value) override { return default_value; }

private:
    void end_tag();

    std::string text_;
    std::vector<std::string> open_nodes_;
    bool in_tag_ = false; ///< attributes may still follow
};

} // namespace platform
