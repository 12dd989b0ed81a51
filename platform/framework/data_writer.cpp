#include "framework/data_writer.h"

#include "framework/framework_status.h"

namespace platform
{
namespace
{

std::string escaped(const char* value)
{
    std::string text;
    for (; *value; ++value) {
        if (*value == '&' || *value == '<' || *value == '>' || *value == '"' || (*value >= 0 && *value < ' '))
            text += "&#" + std::to_string(*value) + ";";
        else
            text += *value;
    }
    return text;
}

} // namespace

long DataWriter::beginNode(const char* name)
{
    end_tag();
    text_ += std::string("<") + name;
    open_nodes_.push_back(name);
    in_tag_ = true;
    return 0;
}

long DataWriter::endNode()
{
    if (open_nodes_.empty())
        return framework_status::not_served;
    text_ += in_tag_ ? "/>" : "</" + open_nodes_.back() + ">";
    in_tag_ = false;
    open_nodes_.pop_back();
    return 0;
}

long DataWriter::attribute(const char* name, const char* value)
{
    if (!in_tag_)
        return framework_status::not_served;
    text_ += std::string(" ") + name + "=\"" + escaped(value ? value : "") + "\"";
    return 0;
}

long DataWriter::attribute(const char* name, long value)
{
    return attribute(name, std::to_string(value).c_str());
}

long DataWriter::attribute(const char* name, unsigned long value)
{
    return attribute(name, std::to_string(value).c_str());
}

void DataWriter::end_tag()
{
    if (in_tag_)
        text_ += ">";
    in_tag_ = false;
}

} // namespace platform
