// Moves components in the tree and finds them by name. All of it is done within the call.

#include "com_links.h"
#include "frame/components.h"
#include "frame/guarded.h"
#include "logging/log.h"
#include "services/service_cast.h"

namespace vorta
{
namespace
{

constexpr long no_parent_link = static_cast<long>(0xC09005E0);

// Addresses 1 and 2 name registries, and their check word is not read; any other value must be a
// well-formed link. The caller has already turned 0 away.
long findParent(IComService* com, const VtComIdentType& link, Component& parent)
{
    switch (link.address) {
    case com_parent::main_registry: parent = findService<IRegistry>(com, instance_name::main_registry); break;
    case com_parent::default_registry:
        parent = findService<IRegistry>(com, instance_name::default_registry);
        break;
    default: return followLink(link, parent);
    }
    return parent ? vtCOM_NO_ERROR : vtCOM_ERR_ACTIVATION;
}

long findOrMakeChild(IComService* com, VtComIdentType& link, const Component& parent, Component& child)
{
    // The filled link stays in the caller's record, so the next call finds an address and makes no
    // second component.
    if (link.address == 0) {
        const auto factory = findService<IRegistryFactory>(com, instance_name::factory);
        if (!factory)
            return vtCOM_ERR_ACTIVATION;
        if (const long status = factory->createLinkedRegistry(link, parent); status < 0)
            return status;
    }
    return followLink(link, child);
}

long moveBelow(IComService& com, const Component& parent, Component& child)
{
    const Component oldParent = child->getParent();
    // Ends the cyclic call of `VtComLinkToParent` early; without it the child would be detached
    // and attached again in each cycle.
    if (oldParent == parent)
        return vtCOM_NO_ERROR;
    // A child without a parent counts as detached. A failed detach skips the attach.
    long status = oldParent ? oldParent->detachChild(child) : 0;
    if (status >= 0)
        status = parent->attachChild(child, &com);
    if (status >= 0)
        return vtCOM_NO_ERROR;
    // The event keeps the status of the failed step, which the caller doesn't get.
    Log::event(status, vtCOM_ERR_LINK_NOT_POSSIBLE, com.getInstanceName())
        .attach(child->getInstanceName())
        .attach(parent->getInstanceName())
        .send();
    return vtCOM_ERR_LINK_NOT_POSSIBLE;
}

long linkComponents(const VtComIdentType* parentLink, VtComIdentType* childLink)
{
    if (!parentLink || parentLink->address == com_parent::none)
        return no_parent_link;
    IComService* const com = VtComHandle();
    if (!com)
        return vtCOM_ERR_ACTIVATION;
    Component parent;
    // The parent is resolved before the child is touched, so a faulty parent never leaves a newly
    // made component behind.
    if (const long status = findParent(com, *parentLink, parent))
        return status;
    if (!childLink)
        return vtCOM_ERR_VTLINK_NULL;
    Component child;
    if (const long status = findOrMakeChild(com, *childLink, parent, child))
        return status;
    return moveBelow(*com, parent, child);
}

long makeLinkTo(const char* name, VtComIdentType& link)
{
    IComService* const com = vortaCom::tryGet();
    const auto factory = findService<IRegistryFactory>(com, instance_name::factory);
    if (!factory)
        return vtCOM_ERR_ACTIVATION;
    // A NULL name ends like an unknown one.
    const Component component = name ? factory->findRegistry(name) : Component();
    if (!component)
        return vtCOM_ERR_COMPONENT_NOT_FOUND;
    const auto address = uint32_t(reinterpret_cast<uintptr_t>(component.get()));
    // The second word is the address XOR the service's mask: address 0x1000 and mask 0x00FF would
    // give 0x10FF.
    link = {address, uint32_t(address ^ com->linkMask())};
    return vtCOM_NO_ERROR;
}

} // namespace
} // namespace vorta

int32_t VtComLink(VtComIdentType* parent, VtComIdentType* child)
{
    return vorta::guarded([&] { return vorta::linkComponents(parent, child); });
}

void VtComLinkToParent(struct VtComLinkToParent* block)
{
    block->StatusID = VtComLink(&block->Parent, block->VtLink);
    // Copied after the call, which may have filled the child's link.
    block->VtLinkOut = block->VtLink ? *block->VtLink : VtComIdentType{};
}

// Acts on both edges of `Execute`: the rise searches, the fall clears the outputs. Between edges
// it returns early and leaves them.
void VtComGetLink(struct VtComGetLink* block)
{
    const bool execute = block->Execute;
    if (execute == bool(block->ExecuteLatch))
        return;
    block->ExecuteLatch = execute;
    block->Done = execute;
    block->VtLink = {};
    const auto lookUp = [&] { return vorta::makeLinkTo(block->ComponentName, block->VtLink); };
    vorta::showStatus(*block, execute ? vorta::guarded(lookUp) : 0);
}
