/// Documents of nested nodes with attributes, as files of configurations and dumps hold them. One cursor both writes
/// and reads.
#pragma once

#include "service_base.h"

namespace vorta
{

/// The value of an attribute, as a visitor is shown it.
class IDataValue
{
public:
    virtual const char* getString(const char* default_text) = 0;

protected:
    ~IDataValue() = default;
};

/// Is shown the nodes and attributes of a document in their order.
class IDataVisitor
{
public:
    virtual ~IDataVisitor() = default;
    virtual bool enterNode(const char* name) = 0; ///< false = skip what is inside
    virtual bool leaveNode() = 0;                 ///< also after a refused `enterNode`; false = end
    virtual bool value(const char* name, IDataValue& value) = 0;
};

/// The cursor in a document. It stands on one node at a time.
class IDataNode
{
public:
    virtual void reserved0() {}
    virtual void reserved1() {}
    virtual void reserved2() {}
    virtual void reserved3() {}
    virtual IDataNode& enterChild(const char* name) = 0; ///< goes down a level also to a missing child
    virtual long endNode() = 0;
    virtual bool hasData() = 0;
    virtual void reserved7() {}
    virtual long accept(IDataVisitor& visitor) = 0; ///< begins with the children
    virtual void reserved9() {}
    virtual bool exists() = 0;
    virtual void reserved11() {}
    virtual const char* getString(const char* name, const char* default_text) = 0;
    virtual long intAttribute(const char* name, long default_value) = 0;
    virtual void reserved14() {}
    virtual void reserved15() {}
    virtual void reserved16() {}
    virtual void reserved17() {}
    virtual void reserved18() {}
    virtual long attribute(const char* name, const char* value) = 0;
    virtual long attribute(const char* name, long value) = 0;
    virtual long attribute(const char* name, unsigned long value) = 0;
    virtual void reserved22() {}
    virtual void reserved23() {}
    virtual void reserved24() {}
    virtual long beginNode(const char* name) = 0;

protected:
    ~IDataNode() = default;
};

/// A whole document, which is loaded from a file or saved to one.
class IDataDocument
{
public:
    virtual void reserved0() {}
    virtual long release() = 0;
    virtual long reset() = 0;
    virtual long load(const char* file, const char* device) = 0;
    virtual void reserved4() {}
    virtual void reserved5() {}
    virtual long save(const char* file, const char* device) = 0;
    virtual void reserved7() {}
    virtual void reserved8() {}
    virtual void reserved9() {}
    virtual void reserved10() {}
    virtual IDataNode& root(unsigned long) = 0;

protected:
    ~IDataDocument() = default;
};

/// The service that makes documents.
class IDataService : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0xA086CCE6};
    static constexpr KQ::IfIdentifierType earlier_id_{classification::service, 0x8D5BA6CD};

    virtual void reserved11() {}
    virtual IDataDocument* createDocument(const char* root) = 0; ///< with one reference for the caller
};

} // namespace vorta
