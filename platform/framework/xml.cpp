#include "framework/xml.h"

#include <expat.h>
#include <memory>
#include <vector>

namespace platform
{
namespace
{

/// Builds the tree from what expat tells.
class TreeBuilder
{
public:
    std::optional<XmlNode> parse(std::string_view text)
    {
        if (!parser_)
            return std::nullopt;
        XML_SetUserData(parser_.get(), this);
        XML_SetElementHandler(parser_.get(), begin_element, end_element);
        XML_SetStartDoctypeDeclHandler(parser_.get(), refuse_doctype);
        if (XML_Parse(parser_.get(), text.data(), int(text.size()), XML_TRUE) != XML_STATUS_OK)
            return std::nullopt;
        return std::move(document_.children.front());
    }

private:
    static TreeBuilder& of(void* builder) { return *static_cast<TreeBuilder*>(builder); }

    static void begin_element(void* builder, const char* name, const char** attributes)
    {
        std::vector<XmlNode*>& open = of(builder).open_;
        XmlNode& node = open.back()->children.emplace_back(XmlNode{name});
        for (; *attributes; attributes += 2)
            node.attributes.push_back({attributes[0], attributes[1]});
        open.push_back(&node);
        if (const size_t level = open.size() - 1; level > deepest_xml_level)
            of(builder).refuse();
    }
    static void end_element(void* builder, const char*) { of(builder).open_.pop_back(); }
    static void refuse_doctype(void* builder, const char*, const char*, const char*, int)
    {
        of(builder).refuse();
    }
    void refuse() { XML_StopParser(parser_.get(), XML_FALSE); }

    std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser_{XML_ParserCreate("UTF-8"),
                                                                         XML_ParserFree};
    XmlNode document_; ///< its only child is the root
    std::vector<XmlNode*> open_ = {&document_};
};

void append_escaped(std::string& text, const std::string& value)
{
    for (const char character : value) {
        if (character == '&' || character == '<' || character == '>' || character == '"' ||
            (character >= 0 && character < ' '))
            text += "&#" + std::to_string(character) + ";";
        else
            text += character;
    }
}

/// `line_break` stands before each tag of this node; when it is not empty, children are indented further.
void append_node(std::string& text, const XmlNode& node, const std::string& line_break)
{
    text += line_break + "<" + node.name;
    for (const XmlNode::Attribute& attribute : node.attributes) {
        text += " " + attribute.name + "=\"";
        append_escaped(text, attribute.text);
        text += '"';
    }
    if (node.children.empty()) {
        text += "/>";
        return;
    }
    text += '>';
    const std::string inner_break = line_break.empty() ? "" : line_break + "  ";
    for (const XmlNode& child : node.children)
        append_node(text, child, inner_break);
    text += line_break + "</" + node.name + ">";
}

} // namespace

std::optional<XmlNode> parse_xml(std::string_view text)
{
    return text.size() > largest_xml_text ? std::nullopt : TreeBuilder().parse(text);
}

std::string xml_line(const std::list<XmlNode>& nodes)
{
    std::string text;
    for (const XmlNode& node : nodes)
        append_node(text, node, "");
    return text;
}

std::string xml_file(const XmlNode& root)
{
    std::string text = R"(<?xml version="1.0" encoding="UTF-8"?>)";
    append_node(text, root, "\n");
    return text + "\n";
}

} // namespace platform
