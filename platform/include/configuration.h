/// The configuration that components keep in the controller: sections and groups of typed properties.
#pragma once

#include "service_base.h"

namespace vorta
{

/// A cursor in the configuration of one component.
class IConfigAccessor
{
public:
    virtual void reserved0() {}
    virtual void reserved1() {}
    virtual void reserved2() {}
    virtual void reserved3() {}
    virtual long endGroup() = 0;
    virtual long eraseGroup(const char* name) = 0;
    virtual void reserved6() {}
    virtual void reserved7() {}
    virtual void reserved8() {}
    virtual void reserved9() {}
    virtual long beginGroup(const char* name) = 0; ///< opens the group, or creates it
    virtual void reserved11() {}
    virtual long setBool(const char* name, unsigned long one, bool value) = 0;
    virtual long setInt(const char* name, unsigned long type, long value) = 0;
    virtual long setUInt(const char* name, unsigned long type, unsigned long value) = 0;
    virtual void reserved15() {}
    virtual long setString(const char* name, unsigned long type, const char* text) = 0;

protected:
    ~IConfigAccessor() = default;
};

/// The service that holds the configuration of all components.
class IConfigService : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0x76370528};
    static constexpr KQ::IfIdentifierType earlier_id_{classification::service, 0x25F8657A};

    virtual void reserved11() {}
    virtual void reserved12() {}
    virtual void reserved13() {}
    virtual void reserved14() {}
    virtual void reserved15() {}
    virtual void reserved16() {}
    virtual void reserved17() {}
    virtual IConfigAccessor* openAccessor(const char* component, unsigned long, unsigned long) = 0;
    virtual void reserved19() {}
    virtual long closeAccessor(IConfigAccessor* accessor) = 0;
    virtual void reserved21() {}
    virtual long registerPattern(const char* pattern, const char* star, const char* empty,
                                 const char* name) = 0;
    virtual void reserved23() {}
    virtual long exportConfig(const char* component, IDataWriter& writer) = 0; ///< NULL = all components
};

} // namespace vorta
