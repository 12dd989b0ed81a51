/// The cursor with which modules write and read a tree of nodes. It begins at the root and never goes above it.
#pragma once

#include "data_document.h"
#include "framework/xml.h"

#include <vector>

namespace platform
{

class DataCursor final : public vorta::IDataNode
{
public:
    explicit DataCursor(XmlNode& root) : path_{&root} {}

    void back_to_root() { path_.resize(1); }

    long beginNode(const char* name) override;
    vorta::IDataNode& enterChild(const char* name) override;
    /// Leaves the node that was begun or entered last.
    long endNode() override;

    long attribute(const char* name, const char* value) override;
    long attribute(const char* name, long value) override;
    long attribute(const char* name, unsigned long value) override;

    bool exists() override { return path_.back() != nullptr; }
    bool hasData() override;
    const char* getString(const char* name, const char* default_text) override;
    long intAttribute(const char* name, long default_value) override;
    long accept(vorta::IDataVisitor& visitor) override;

private:
    XmlNode::Attribute* find_attribute(const char* name);

    std::vector<XmlNode*> path_; ///< from the root down; NULL = a child that was entered and is missing
};

} // namespace platform
