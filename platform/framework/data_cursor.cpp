#include "framework/data_cursor.h"

#include "framework/framework_status.h"

#include <algorithm>
#include <cstdlib>

namespace platform
{
namespace
{

class AttributeValue final : public vorta::IDataValue
{
public:
    explicit AttributeValue(const std::string& text) : text_(text) {}
    const char* getString(const char*) override { return text_.c_str(); }

private:
    const std::string& text_;
};

/// Returns false when the visitor has ended the walk.
bool walk(const std::list<XmlNode>& nodes, vorta::IDataVisitor& visitor)
{
    for (const XmlNode& node : nodes) {
        if (visitor.enterNode(node.name.c_str())) {
            for (const XmlNode::Attribute& attribute : node.attributes)
                if (AttributeValue value(attribute.text); !visitor.value(attribute.name.c_str(), value))
                    return false;
            if (!walk(node.children, visitor))
                return false;
        }
        if (!visitor.leaveNode())
            return false;
    }
    return true;
}

template <class Named>
Named* find_named(std::list<Named>& list, const char* name)
{
    const auto found = std::ranges::find_if(list, [&](const Named& each) { return each.name == name; });
    return found == list.end() ? nullptr : &*found;
}

} // namespace

long DataCursor::beginNode(const char* name)
{
    path_.push_back(exists() ? &path_.back()->children.emplace_back(XmlNode{name}) : nullptr);
    return exists() ? 0 : framework_status::not_found;
}

vorta::IDataNode& DataCursor::enterChild(const char* name)
{
    path_.push_back(exists() ? find_named(path_.back()->children, name) : nullptr);
    return *this;
}

long DataCursor::endNode()
{
    if (path_.size() == 1)
        return framework_status::not_served;
    path_.pop_back();
    return 0;
}

long DataCursor::attribute(const char* name, const char* value)
{
    if (!exists())
        return framework_status::not_found;
    XmlNode::Attribute* attribute = find_attribute(name);
    if (!attribute)
        attribute = &path_.back()->attributes.emplace_back(XmlNode::Attribute{name});
    attribute->text = value ? value : "";
    return 0;
}

long DataCursor::attribute(const char* name, long value)
{
    return attribute(name, std::to_string(value).c_str());
}

long DataCursor::attribute(const char* name, unsigned long value)
{
    return attribute(name, std::to_string(value).c_str());
}

bool DataCursor::hasData()
{
    return exists() && !(path_.back()->attributes.empty() && path_.back()->children.empty());
}

const char* DataCursor::getString(const char* name, const char* default_text)
{
    const XmlNode::Attribute* attribute = find_attribute(name);
    return attribute ? attribute->text.c_str() : default_text;
}

long DataCursor::intAttribute(const char* name, long default_value)
{
    const char* const text = getString(name, "");
    char* end = nullptr;
    const long value = std::strtol(text, &end, 10);
    return end == text ? default_value : value;
}

long DataCursor::accept(vorta::IDataVisitor& visitor)
{
    return !exists() || walk(path_.back()->children, visitor) ? 0 : framework_status::walk_stopped;
}

XmlNode::Attribute* DataCursor::find_attribute(const char* name)
{
    return exists() ? find_named(path_.back()->attributes, name) : nullptr;
}

} // namespace platform
