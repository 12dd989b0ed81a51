/*
 * Checks a link's form before it is cast to a component, and compares a name with a component's
 * own and, on request, with those below it.
 */
#include "frame/components.h"

#include <cstring>

namespace vorta
{
namespace
{

// The comparison is exact, including upper and lower case.
bool hasName(KQ::IAbstractService& service, const char* name)
{
    return std::strcmp(service.getInstanceName(), name) == 0;
}

/// Looks for a name among the components that it is shown.
class CallbackScan final : public IServiceCallback
{
public:
    explicit CallbackScan(const char* wanted) : wanted_(wanted) {}

    long onService(KQ::IAbstractService* service) override
    {
        // A match sticks: later components are no longer compared.
        found_ = found_ || hasName(*service, wanted_);
        return 0;
    }
    bool found() const { return found_; }

private:
    const char* wanted_;
    bool found_ = false;
};

} // namespace

long followLink(VtComIdentType link, Component& component)
{
    if (const long status = linkStatus(link))
        return status;
    component = vtLinkCast(link);
    return component ? vtCOM_NO_ERROR : vtCOM_ERR_ACTIVATION;
}

bool isInScope(const char* name, IRegistry& component, bool branch)
{
    if (hasName(component, name))
        return true;
    // Without `branch` the scan is shown nothing, so `found` stays false.
    CallbackScan scan(name);
    if (branch)
        component.forEachService(IRegistry::id_, scan, true);
    return scan.found();
}

} // namespace vorta
