/*
 * Keeps the registered services and the references that modules hold to them, and brings the two
 * together. bind() assigns a service to a reference and notes the name asked for; when a service
 * of that name and classification is added later, the reference gets it without asking again. When
 * a service is removed, the references are told before it is released. Services and references may
 * call back into the table meanwhile, so each change to the lists is complete before others are
 * told.
 */
#include "framework/service_table.h"

#include "framework/framework_status.h"
#include "framework/module_code.h"
#include "runtime/complaints.h"

#include <algorithm>

namespace platform
{

/// A reference that is told of a service may add and remove others meanwhile.
template <class Tell>
void ServiceTable::for_each_reference(Tell tell)
{
    // Walks a copy and skips those that have been removed since. References added during the walk
    // are not told.
    for (const Reference& known : std::vector<Reference>(references_))
        if (find_reference(*known.reference))
            tell(known);
}

long ServiceTable::add(vorta::IService& service)
{
    const Entry entry{&service, service.getInstanceName(), service.getClassification(), code_of(&service)};
    // Name and classification together form the key, so one name may occur once in each
    // classification.
    if (find(entry.name, entry.classification))
        return framework_status::name_taken;
    service.acquire();
    // Entered before anyone is told, so a lookup from within onRegistration or assign already
    // finds it.
    entries_.push_back(entry);
    service.onRegistration(&owner_);
    for_each_reference([&](const Reference& known) {
        if (known.name == entry.name && known.classification == entry.classification)
            known.reference->assign(&service);
    });
    return 0;
}

long ServiceTable::remove(vorta::IService& service)
{
    const auto entry = std::find_if(entries_.begin(), entries_.end(),
                                    [&](const Entry& candidate) { return candidate.service == &service; });
    if (entry == entries_.end())
        return framework_status::service_missing;
    // Taken out first, so that a reference looking for a replacement in onService can't get the
    // leaving service again.
    entries_.erase(entry);
    for_each_reference([&](const Reference& known) { known.reference->onService(&service); });
    service.onUnregistration(&owner_);
    // Comes last, as this may be the final reference and the service is still used above.
    service.release();
    return 0;
}

vorta::IService* ServiceTable::find(std::string_view name, unsigned long classification) const
{
    for (const Entry& entry : entries_)
        if (entry.classification == classification && entry.name == name)
            return entry.service;
    return nullptr;
}

std::vector<XpIfl::Pointer<vorta::IService>> ServiceTable::all() const
{
    std::vector<XpIfl::Pointer<vorta::IService>> services;
    for (const Entry& entry : entries_)
        services.emplace_back(entry.service);
    return services;
}

long ServiceTable::bind(const std::string& name, unsigned long classification, vorta::IServiceRef& reference)
{
    vorta::IService* service = find(name, classification);
    if (!service)
        return framework_status::service_missing;
    reference.assign(service);
    // Looked up after assign, which may change the list and so invalidate a pointer into it. A
    // reference that was not added before gets the service but isn't followed later on.
    if (Reference* known = find_reference(reference)) {
        known->name = name;
        known->classification = classification;
    }
    return 0;
}

void ServiceTable::add_reference(vorta::IServiceRef& reference)
{
    if (!find_reference(reference))
        references_.push_back({&reference, "", 0, code_of(&reference)});
}

void ServiceTable::remove_reference(vorta::IServiceRef& reference)
{
    std::erase_if(references_, [&](const Reference& known) { return known.reference == &reference; });
}

ServiceTable::Reference* ServiceTable::find_reference(vorta::IServiceRef& reference)
{
    const auto known = std::find_if(references_.begin(), references_.end(), [&](const Reference& candidate) {
        return candidate.reference == &reference;
    });
    return known == references_.end() ? nullptr : &*known;
}

// Neither release nor any other method is called on what is dropped, because its code has gone
// with the module. The complaint uses the name that the table has kept.
void ServiceTable::drop_orphans()
{
    std::erase_if(entries_, [](const Entry& entry) {
        if (is_loaded(entry.code))
            return false;
        complain("service \"%s\" is still registered after its module has gone", entry.name.c_str());
        return true;
    });
    std::erase_if(references_, [](const Reference& known) {
        if (is_loaded(known.code))
            return false;
        complain("a reference to service \"%s\" is still there after its module has gone",
                 known.name.c_str());
        return true;
    });
}

} // namespace platform
