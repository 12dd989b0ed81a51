/// "vorta.Faceplate": the connections through which function blocks show themselves in a browser. The stand-in has no
/// web page: a test sends the queries and reads the replies as XML.
#pragma once

#include "framework/framework_service.h"
#include "registry.h"
#include "small_services.h"

#include <map>

namespace platform
{

class FaceplateService final : public FrameworkService<vorta::IFaceplateService>
{
public:
    FaceplateService() : FrameworkService(vorta::instance_name::faceplates) {}

    bool has_connection(const std::string& name) const { return connections_.contains(name); }
    /// Returns the reply to the query; NULL sends a request without data. Throws when there is no such connection.
    std::string query(const std::string& connection, const char* text);

    long registerFaceplate(const char*, const char*) override { return 0; }
    long addConnection(const char* name, vorta::FaceplateCallback callback, unsigned long context) override;
    long removeConnection(const char* name) override;

    void writeError(vorta::IDataWriter* reply, const char* text, const char* detail) override;
    void writeVariable(vorta::IDataWriter* reply, const char* name, const char* type, const char* use,
                       unsigned long, const char*) override;
    void writeMember(vorta::IDataWriter* reply, const char* name, const char* type, const char* default_value,
                     const char*) override;
    void writeEnumValue(vorta::IDataWriter* reply, const char* name, const char* value, const char*) override;
    void writeString(vorta::IDataWriter* reply, const char* value) override;
    void writeLong(vorta::IDataWriter* reply, long value) override;
    void writeULong(vorta::IDataWriter* reply, unsigned long value) override;
    void writeReal(vorta::IDataWriter* reply, double value) override;
    void writeBool(vorta::IDataWriter* reply, bool value) override;

    void drop_orphans();
    void clear() { connections_.clear(); }

private:
    struct Connection
    {
        vorta::FaceplateCallback callback;
        unsigned long context;
    };
    std::map<std::string, Connection> connections_;
};

} // namespace platform
