/// XML as the framework's documents use it: elements with attributes, in UTF-8. Text between elements is passed over.
#pragma once

#include <list>
#include <optional>
#include <string>
#include <string_view>

namespace platform
{

/// Lists, so that nodes and texts stay where they are while the tree grows.
struct XmlNode
{
    struct Attribute
    {
        std::string name;
        std::string text;
    };

    std::string name;
    std::list<Attribute> attributes = {};
    std::list<XmlNode> children = {};
};

inline constexpr size_t deepest_xml_level = 64; ///< so whoever walks a tree may recurse
inline constexpr size_t largest_xml_text = 8 * 1024 * 1024;

/// Returns the root, or nothing for a text that is not well-formed, has a DOCTYPE, or is too deep or too large.
std::optional<XmlNode> parse_xml(std::string_view text);

/// Returns the nodes one behind the other in a single line.
std::string xml_line(const std::list<XmlNode>& nodes);
/// Returns the content of a file: a declaration, then one indented line for each element.
std::string xml_file(const XmlNode& root);

} // namespace platform
