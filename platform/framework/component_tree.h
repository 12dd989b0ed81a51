/// The tree of components, and "vorta.Com.Factory", which makes and deletes them. Links to components hold no
/// reference, so a node stays in memory until the next controller, also when it has been deleted.
#pragma once

#include "framework/framework_service.h"
#include "registry.h"

#include <map>
#include <vector>

namespace platform
{

class ServiceTable;
class Worker;

/// What a test wants to go wrong, each once.
struct TreeRefusals
{
    bool attach = false;
    bool detach = false;
    bool deletion_is_pending = false; ///< the worker then ends the deletion
};

/// A component as modules see it: a registry with a name, a parent and children.
class ComponentNode final : public FrameworkService<vorta::IRegistry>
{
public:
    ComponentNode(std::string name, TreeRefusals& refusals)
        : FrameworkService(std::move(name)), refusals_(refusals)
    {}

    bool hasInterface(const KQ::IfIdentifierType& id) override;
    long attachChild(XpIfl::Pointer<vorta::IRegistry>& child, vorta::IComService*) override;
    long detachChild(XpIfl::Pointer<vorta::IRegistry>& child) override;
    /// Goes in the order of attachment. The callback may change the tree.
    void forEachService(const KQ::IfIdentifierType& id, vorta::IServiceCallback& callback,
                        bool recursive) override;
    XpIfl::Pointer<vorta::IRegistry> getParent() override;
    XpIfl::Pointer<vorta::IRegistry> findChild(const char* name) override;

    /// Parts the node from its parent and from its children.
    void leave_tree();

private:
    friend class ComponentFactory;
    bool is_within(const ComponentNode& branch) const;

    TreeRefusals& refusals_;
    ComponentNode* parent_ = nullptr;
    std::vector<ComponentNode*> children_;
    bool deleted_ = false;
};

class ComponentFactory final : public FrameworkService<vorta::IRegistryFactory>
{
public:
    ComponentFactory(ServiceTable& services, Worker& worker, TreeRefusals& refusals)
        : FrameworkService(vorta::instance_name::factory), services_(services), worker_(worker),
          refusals_(refusals)
    {}

    XpIfl::Pointer<vorta::IRegistry> findRegistry(const char* name) override;
    /// Returns no component when the name is taken. The name of a deleted one brings that node back.
    XpIfl::Pointer<vorta::IRegistry> createRegistry(const char* name, unsigned long) override;
    long deleteRegistry(XpIfl::Pointer<vorta::IRegistry>& registry) override;
    long createLinkedRegistry(VtComIdentType& link, const XpIfl::Pointer<vorta::IRegistry>& parent) override;

    TreeRefusals& refuse_next() { return refusals_; }
    void clear();

private:
    void end(ComponentNode& node);

    ServiceTable& services_;
    Worker& worker_;
    TreeRefusals& refusals_;
    std::map<std::string, ComponentNode> nodes_;
    unsigned linked_count_ = 0; ///< numbers the names of components that were made for a link
};

/// The second word of a link is its first XOR this.
inline constexpr uint32_t link_mask = 0x5A5A5A5A;

inline VtComIdentType link_to(const XpIfl::Pointer<vorta::IRegistry>& component)
{
    const auto address = uint32_t(reinterpret_cast<uintptr_t>(component.get()));
    return {address, address ^ link_mask};
}

} // namespace platform
