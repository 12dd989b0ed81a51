/*
 * Keeps named callbacks and runs them to answer queries as XML. query() gives the callback a
 * request to read and an empty reply to fill; the callback fills it by way of the write methods,
 * and the finished nodes come back as one line. Each write method adds one closed node, so calls
 * can follow one another under the same parent. Parameters without a name are left out of the
 * reply.
 */
#include "framework/faceplate_service.h"

#include "framework/data_cursor.h"
#include "framework/framework_status.h"
#include "framework/module_code.h"
#include "runtime/complaints.h"

#include <cstdio>

namespace platform
{
namespace
{

using vorta::IDataWriter;

void write_node(IDataWriter* reply, const char* node,
                std::initializer_list<std::pair<const char*, const char*>> attributes)
{
    reply->beginNode(node);
    for (const auto& [name, text] : attributes)
        reply->attribute(name, text);
    reply->endNode();
}

} // namespace

std::string FaceplateService::query(const std::string& connection, const char* text)
{
    // A copy, so the callback may remove its own connection while it runs. An unknown name throws
    // here, before anything is built.
    const Connection asked = connections_.at(connection);
    XmlNode request;
    XmlNode reply;
    DataCursor reader(request);
    DataCursor writer(reply);
    // The cursor that the callback reads from is used to fill in the request first. Without text
    // the attribute is absent, which differs from an empty one.
    if (text)
        reader.attribute("Value", text);
    asked.callback(nullptr, &writer, &reader, asked.context);
    return xml_line(reply.children);
}

long FaceplateService::addConnection(const char* name, vorta::FaceplateCallback callback,
                                     unsigned long context)
{
    // try_emplace leaves an existing connection as it is, so the first owner of a name keeps it
    // until it is removed.
    return connections_.try_emplace(name, Connection{callback, context}).second
               ? 0
               : framework_status::name_taken;
}

long FaceplateService::removeConnection(const char* name)
{
    return connections_.erase(name) ? 0 : framework_status::not_found;
}

void FaceplateService::writeError(IDataWriter* reply, const char* text, const char* detail)
{
    write_node(reply, "Error", {{"Text", text}, {"Detail", detail}});
}

void FaceplateService::writeVariable(IDataWriter* reply, const char* name, const char* type, const char* use,
                                     unsigned long, const char*)
{
    write_node(reply, "Variable", {{"ID", name}, {"DT", type}, {"Use", use}});
}

void FaceplateService::writeMember(IDataWriter* reply, const char* name, const char* type,
                                   const char* default_value, const char*)
{
    write_node(reply, "Member", {{"ID", name}, {"DT", type}, {"Default", default_value}});
}

void FaceplateService::writeEnumValue(IDataWriter* reply, const char* name, const char* value, const char*)
{
    write_node(reply, "Enumerator", {{"ID", name}, {"Number", value}});
}

void FaceplateService::writeString(IDataWriter* reply, const char* value)
{
    write_node(reply, "Value", {{"Text", value}});
}

// Numbers go through writeString, so 42 becomes a Value node whose Text is "42", with nothing in
// it to tell its type.
void FaceplateService::writeLong(IDataWriter* reply, long value)
{
    writeString(reply, std::to_string(value).c_str());
}

void FaceplateService::writeULong(IDataWriter* reply, unsigned long value)
{
    writeString(reply, std::to_string(value).c_str());
}

void FaceplateService::writeReal(IDataWriter* reply, double value)
{
    char text[32];
    // Nine significant digits bring a 32-bit float back unchanged, while a double may lose digits:
    // 1234567890 becomes "1.23456789e+09". The longest results, such as "-1.23456789e-308", take
    // 16 characters and fit easily.
    std::snprintf(text, sizeof text, "%.9g", value);
    writeString(reply, text);
}

void FaceplateService::writeBool(IDataWriter* reply, bool value)
{
    writeString(reply, value ? "TRUE" : "FALSE");
}

void FaceplateService::drop_orphans()
{
    std::erase_if(connections_, [](const auto& connection) {
        // The callback is itself an address in the module's code, so none has to be noted at the
        // hand-over. It is only looked up here, not called.
        if (is_loaded(reinterpret_cast<const void*>(connection.second.callback)))
            return false;
        complain("faceplate connection \"%s\" is still there after its module has gone",
                 connection.first.c_str());
        return true;
    });
}

} // namespace platform
