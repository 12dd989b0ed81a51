/// A component as modules see it: a registry with a name. Links to components hold no reference, so nodes stay in
/// memory until the next controller.
#pragma once

#include "framework/framework_service.h"
#include "framework/framework_status.h"
#include "registry.h"

namespace platform
{

/// The tree of components is not served: each node stands alone.
class ComponentNode final : public FrameworkService<vorta::IRegistry>
{
public:
    using FrameworkService::FrameworkService;

    long attachChild(XpIfl::Pointer<vorta::IRegistry>&, vorta::IComService*) override
    {
        return framework_status::not_attached;
    }
    long detachChild(XpIfl::Pointer<vorta::IRegistry>&) override { return framework_status::not_attached; }
    void forEachService(const KQ::IfIdentifierType&, vorta::IServiceCallback&, bool) override {}
    XpIfl::Pointer<vorta::IRegistry> getParent() override { return {}; }
    XpIfl::Pointer<vorta::IRegistry> findChild(const char*) override { return {}; }
};

} // namespace platform
