#include "framework/component_tree.h"

#include "framework/framework_status.h"
#include "framework/service_table.h"
#include "framework/worker.h"

#include <cstring>

namespace platform
{

using Component = XpIfl::Pointer<vorta::IRegistry>;

bool ComponentNode::hasInterface(const KQ::IfIdentifierType& id)
{
    return !deleted_ && FrameworkService::hasInterface(id);
}

long ComponentNode::attachChild(Component& child, vorta::IComService*)
{
    auto* const node = dynamic_cast<ComponentNode*>(child.get());
    if (std::exchange(refusals_.attach, false) || deleted_ || !node || node->deleted_ || node->parent_ ||
        is_within(*node))
        return framework_status::not_attached;
    if (findChild(node->getInstanceName()))
        return framework_status::name_taken;
    children_.push_back(node);
    node->parent_ = this;
    return 0;
}

long ComponentNode::detachChild(Component& child)
{
    auto* const node = dynamic_cast<ComponentNode*>(child.get());
    if (std::exchange(refusals_.detach, false) || !node || node->parent_ != this)
        return framework_status::not_attached;
    std::erase(children_, node);
    node->parent_ = nullptr;
    return 0;
}

void ComponentNode::forEachService(const KQ::IfIdentifierType& id, vorta::IServiceCallback& callback,
                                   bool recursive)
{
    for (ComponentNode* child : std::vector(children_)) {
        if (child->hasInterface(id))
            callback.onService(child);
        if (recursive)
            child->forEachService(id, callback, true);
    }
}

Component ComponentNode::getParent() { return Component(parent_); }

Component ComponentNode::findChild(const char* name)
{
    for (ComponentNode* child : children_)
        if (name && std::strcmp(name, child->getInstanceName()) == 0)
            return Component(child);
    return {};
}

void ComponentNode::leave_tree()
{
    if (ComponentNode* parent = std::exchange(parent_, nullptr))
        std::erase(parent->children_, this);
    for (ComponentNode* child : std::exchange(children_, {}))
        child->parent_ = nullptr;
}

bool ComponentNode::is_within(const ComponentNode& branch) const
{
    return this == &branch || (parent_ && parent_->is_within(branch));
}

Component ComponentFactory::findRegistry(const char* name)
{
    return Component(
        name ? dynamic_cast<ComponentNode*>(services_.find(name, vorta::classification::registry)) : nullptr);
}

Component ComponentFactory::createRegistry(const char* name, unsigned long)
{
    if (!name || services_.find(name, vorta::classification::registry))
        return {};
    ComponentNode& node = nodes_.try_emplace(name, name, refusals_).first->second;
    node.deleted_ = false;
    services_.add(node);
    return Component(&node);
}

long ComponentFactory::deleteRegistry(Component& registry)
{
    const auto found = registry ? nodes_.find(registry->getInstanceName()) : nodes_.end();
    if (found == nodes_.end() || found->second.deleted_)
        return framework_status::not_found;
    ComponentNode& node = found->second;
    const auto end_node = [this, &node] {
        end(node);
        return 0L;
    };
    if (std::exchange(refusals_.deletion_is_pending, false) && worker_.add({end_node}) >= 0)
        return framework_status::pending;
    return end_node();
}

long ComponentFactory::createLinkedRegistry(VtComIdentType& link, const Component& parent)
{
    if (!parent)
        return framework_status::not_attached;
    std::string name;
    do
        name = "Component#" + std::to_string(++linked_count_);
    while (nodes_.contains(name));

    Component child = createRegistry(name.c_str(), 1);
    if (const long status = parent->attachChild(child, nullptr); status < 0) {
        child = nullptr;
        end(nodes_.at(name));
        nodes_.erase(name); // no link to it has left this function
        return status;
    }
    link = link_to(child);
    return 0;
}

void ComponentFactory::end(ComponentNode& node)
{
    node.leave_tree();
    node.deleted_ = true;
    services_.remove(node);
}

void ComponentFactory::clear()
{
    nodes_.clear();
    linked_count_ = 0;
    refusals_ = {};
}

} // namespace platform
