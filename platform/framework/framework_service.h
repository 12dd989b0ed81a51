/// Base of the framework's own services. They live as long as the process: modules keep plain pointers to them.
#pragma once

#include "data_document.h"
#include "service_base.h"

#include <string>
#include <utility>

namespace platform
{

// Implements what the framework's own services have in common, with the identity and
// classification taken from the interface I. References are counted for display but own nothing: a
// release down to 0 deletes nothing, so a service can be a plain member of a larger object.
template <class I>
class FrameworkService : public I
{
public:
    explicit FrameworkService(std::string name) : name_(std::move(name)) {}

    long acquire() override { return ++references_; }
    long release() override { return --references_; }
    unsigned long getClassification() override { return I::id_.classification; }
    const char* getInstanceName() override { return name_.c_str(); }

    bool hasInterface(const KQ::IfIdentifierType& id) override
    {
        // Compiled in just for interfaces that declare an earlier id, so callers asking for that
        // one are served too.
        if constexpr (requires { I::earlier_id_; })
            if (id == I::earlier_id_)
                return true;
        return id == I::id_ || id == vorta::IService::id_;
    }

    long dumpInfo(vorta::IDataWriter& writer) override
    {
        writer.beginNode("BaseInfo");
        writer.attribute("Name", getInstanceName());
        writer.attribute("Classification", getClassification());
        writer.attribute("RefCount", references_);
        return writer.endNode();
    }

    // Reports the count and leaves the service registered; taking it out is up to the table.
    long remove() override { return references_; }
    void onRegistration(vorta::IRegistry*) override {}
    void onUnregistration(vorta::IRegistry*) override {}

private:
    std::string name_;
    long references_ = 0;
};

} // namespace platform
