/// Base of every service that a module offers: its name, its count and the registry that holds it.
#pragma once

#include "data_document.h"
#include "registry.h"

#include <atomic>
#include <string>

namespace vorta
{

/// A service with no references left goes on living until its owner calls `remove`.
template <class I>
class ServiceBase : public I
{
public:
    explicit ServiceBase(const char* instanceName) : name_(instanceName) {}
    ServiceBase(const ServiceBase&) = delete;
    ServiceBase& operator=(const ServiceBase&) = delete;
    ~ServiceBase() override { setOwner(nullptr); }

    long acquire() override { return count_.fetch_add(1) + 1; }
    long release() override { return count_.fetch_sub(1) - 1; }
    unsigned long getClassification() override { return classification::service; }
    const char* getInstanceName() override { return name_.c_str(); }
    bool hasInterface(const KQ::IfIdentifierType& id) override { return id == I::id_ || id == IService::id_; }

    long dumpInfo(IDataWriter& writer) override
    {
        beginBaseInfo(writer, "RefCount");
        return writer.endNode();
    }

    long remove() override
    {
        const long references = referenceCount();
        if (references <= 0)
            delete this;
        return references;
    }

    void onRegistration(IRegistry* registry) override
    {
        if (registry != owner_)
            setOwner(registry);
    }
    void onUnregistration(IRegistry*) override { setOwner(nullptr); }

protected:
    long referenceCount() const { return count_.load(); }

    /// Opens the node that describes this service; the caller ends it.
    void beginBaseInfo(IDataWriter& writer, const char* countName)
    {
        writer.beginNode("BaseInfo");
        writer.attribute("Name", getInstanceName());
        writer.attribute("Classification", getClassification());
        writer.attribute("UID", static_cast<unsigned long>(reinterpret_cast<uintptr_t>(this)));
        writer.attribute(countName, referenceCount());
    }

private:
    void setOwner(IRegistry* registry)
    {
        if (registry)
            registry->acquire();
        if (IRegistry* before = std::exchange(owner_, registry))
            before->release();
    }

    IRegistry* owner_ = nullptr; ///< holds one reference
    std::string name_;
    std::atomic<long> count_ = 0;
};

} // namespace vorta
