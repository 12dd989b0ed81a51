/// All services and components by name, and the references that follow them as they come and go. The service registry
/// and the communication service are two faces of this table.
#pragma once

#include "registry.h"

#include <string>
#include <string_view>
#include <vector>

namespace platform
{

class ServiceTable
{
public:
    explicit ServiceTable(vorta::IRegistry& owner) : owner_(owner) {}

    /// Holds one reference until the service is taken out. Negative = the name is taken.
    long add(vorta::IService& service);
    long remove(vorta::IService& service);
    /// Allocates nothing: blocks look services up in every cycle.
    vorta::IService* find(std::string_view name, unsigned long classification) const;
    /// Returns all services and components in the order of their registration.
    std::vector<XpIfl::Pointer<vorta::IService>> all() const;

    /// Fills the reference now and whenever a service of that name comes back.
    long bind(const std::string& name, unsigned long classification, vorta::IServiceRef& reference);
    void add_reference(vorta::IServiceRef& reference);
    void remove_reference(vorta::IServiceRef& reference);

    /// Complains about services and references whose module is gone, and forgets them.
    void drop_orphans();
    /// Without a word to them: whoever has left them may be gone.
    void forget_services() { entries_.clear(); }

private:
    /// What is known without calling the object: its module may have been unloaded.
    struct Entry
    {
        vorta::IService* service;
        std::string name;
        unsigned long classification;
        const void* code;
    };
    struct Reference
    {
        vorta::IServiceRef* reference;
        std::string name; ///< of the service that it was bound to, "" = none
        unsigned long classification;
        const void* code;
    };
    Reference* find_reference(vorta::IServiceRef& reference);
    template <class Tell>
    void for_each_reference(Tell tell);

    vorta::IRegistry& owner_; ///< the services are told that they belong to this one
    std::vector<Entry> entries_;
    std::vector<Reference> references_;
};

} // namespace platform
