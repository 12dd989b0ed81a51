/// Installed packages with their versions, names of process variables, and the pages on which components show
/// themselves in a browser.
#pragma once

#include "service_base.h"

namespace vorta
{

/// The service at which packages and their libraries register with their versions.
class ITechnologyPackageService : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0x77E7B3BD};
    static constexpr KQ::IfIdentifierType earlier_id_{classification::service, 0x77E7B3BC};

    virtual long registerPackage(const char* package, const char* version, long event_id,
                                 const char* origin) = 0;
    virtual long registerLibrary(const char* package, const char* library, const char* version) = 0;
    virtual void reserved13() {}
    virtual void reserved14() {}
    virtual long unregisterLibrary(const char* library) = 0;
};

/// The service that knows the names of process variables.
class IPVNameService : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0x0A848BAC};
    static constexpr KQ::IfIdentifierType earlier_id_{classification::service, 0x1A527475};

    /// Writes the name of the variable at an address. Returns a negative status when there is none.
    virtual long getPVName(char* buffer, unsigned long size, unsigned long address, unsigned long,
                           unsigned long) = 0;
};

/// A faceplate's function is called with a reader that is not used, the reply, the request and the context given with
/// the connection.
using FaceplateCallback = void (*)(IDataReader* unused, IDataWriter* reply, IDataReader* request,
                                   unsigned long context);

/// The service that shows the pages of components in a browser.
class IFaceplateService : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0x27A81A74};

    virtual long registerFaceplate(const char* name, const char* text) = 0;
    virtual void reserved12() {}
    virtual void reserved13() {}
    virtual void reserved14() {}
    virtual void reserved15() {}
    virtual void reserved16() {}
    virtual long addConnection(const char* name, FaceplateCallback callback, unsigned long context) = 0;
    virtual long removeConnection(const char* name) = 0; ///< negative = there is none

    // Parts of a reply.
    virtual void writeError(IDataWriter* reply, const char* text, const char* detail) = 0;
    virtual void writeVariable(IDataWriter* reply, const char* name, const char* type, const char* use,
                               unsigned long, const char* text) = 0; ///< `use` is "par" or "cmd"
    virtual void writeMember(IDataWriter* reply, const char* name, const char* type,
                             const char* default_value, const char* text) = 0;
    virtual void writeEnumValue(IDataWriter* reply, const char* name, const char* value,
                                const char* text) = 0;
    virtual void writeString(IDataWriter* reply, const char* value) = 0;
    virtual void writeLong(IDataWriter* reply, long value) = 0;
    virtual void writeULong(IDataWriter* reply, unsigned long value) = 0;
    virtual void writeReal(IDataWriter* reply, double value) = 0;
    virtual void writeBool(IDataWriter* reply, bool value) = 0;
};

} // namespace vorta
