/*
 * Enters a viewer in the framework under one name and takes it out again. createRegParName makes
 * that name, getParentRegistry chooses the parent, and addInstanceRegistry finds or creates the
 * component and attaches it there. The faceplate connection uses the same name, so its removal
 * needs the string unchanged. Services are looked up anew in each call, and failures end in an
 * empty pointer or a status that the caller has to test.
 */
#include "log_viewer/viewer_registration.h"

#include "log_viewer/faceplate.h"
#include "logging/log.h"
#include "services/service_cast.h"

#include <algorithm>

namespace vorta
{
namespace
{

// These literals exceed a signed 32-bit long. Where long has that size, the casts make them
// negative.
constexpr long service_missing_event = static_cast<long>(0xC09003E9);
constexpr long not_created_event = static_cast<long>(0xC09003F1);
constexpr long not_attached_event = static_cast<long>(0xC09003F3);
constexpr long connection_not_removed_event = static_cast<long>(0xC09003F5);
constexpr long name_taken_event = static_cast<long>(0xC09003F7);
constexpr long no_variable_name_event = static_cast<long>(0xC0900641);
// This is a status that deleteRegistry returns, not an event to be logged.
constexpr long deletion_pending = static_cast<long>(0x9000FFFF);

constexpr char viewer_source[] = "vorta.LoggerUI";
constexpr char activation_source[] = "vorta.Component.Activate";

// Returns an empty pointer after logging the name of the missing service, so callers test the
// result but need not log it again.
template <class Service>
XpIfl::Pointer<Service> findOrLog(IComService* com, const char* name, const char* source)
{
    const auto service = findService<Service>(com, name);
    if (!service)
        Log::event(service_missing_event, source).attach(name).send();
    return service;
}

bool attachOrLog(const Component& parent, Component& child)
{
    // Only a negative status is a failure; a positive one still counts as attached.
    const long status = parent->attachChild(child, nullptr);
    if (status < 0)
        Log::event(status, not_attached_event, activation_source)
            .attach(child->getInstanceName())
            .attach(parent->getInstanceName())
            .send();
    return status >= 0;
}

XpIfl::Pointer<IFaceplateService> faceplateService()
{
    return findService<IFaceplateService>(vortaCom::tryGet(), instance_name::faceplates);
}

} // namespace

long createRegParName(IComService* com, std::string& name, unsigned long address)
{
    // The default is set before the first check, so each early return leaves a usable name behind.
    name = "VtComLoggerUI";
    if (address == 0)
        return vtCOM_ERR_ACTIVATION;
    const auto variables = findOrLog<IPVNameService>(com, instance_name::variable_names, viewer_source);
    if (!variables)
        return vtCOM_ERR_ACTIVATION;
    char variable[256] = "";
    if (const long status = variables->getPVName(variable, sizeof variable, address, 0, 1); status < 0) {
        Log::event(status, no_variable_name_event, viewer_source).send();
        return vtCOM_ERR_ACTIVATION;
    }
    name = variable;
    // A variable "Main:viewer" gives the name "Main_viewer".
    std::ranges::replace(name, ':', '_');
    return vtCOM_NO_ERROR;
}

Component getOptionalVtLink(const VtComIdentType* link)
{
    Component component;
    if (link)
        followLink(*link, component);
    return component;
}

long ensureVtLinkIsValid(IComService* com, const VtComIdentType* link, Component& out)
{
    if (!link)
        return vtCOM_ERR_VTLINK_NULL;
    if (link->address == 0 && com)
        com->slot18(0);
    // A link that fails this check is reported only through the status. The log entry below is for
    // a link that passes it and still cannot be followed.
    if (const long status = linkStatus(*link))
        return status;
    const long status = followLink(*link, out);
    if (status < 0)
        Log::event(vtCOM_ERR_VTLINK_CORRUPT, activation_source).send();
    return status;
}

Component getParentRegistry(IComService* com, const VtComIdentType* link)
{
    // A NULL link is an ordinary case here: it gives an error status without a log entry, and the
    // main registry becomes the parent. Only a status of exactly 0 accepts the linked component.
    if (Component linked; ensureVtLinkIsValid(com, link, linked) == vtCOM_NO_ERROR)
        return linked;
    return findOrLog<IRegistry>(com, instance_name::main_registry, activation_source);
}

Component addInstanceRegistry(IComService* com, const Component& parent, const std::string& name)
{
    const auto factory = findOrLog<IRegistryFactory>(com, instance_name::factory, activation_source);
    if (!factory || !parent)
        return {};
    // The parent is asked before the factory. Otherwise a component that is already its child
    // would be found below and attached a second time.
    if (parent->findChild(name.c_str())) {
        Log::event(name_taken_event, parent).attach(name.c_str()).attach(parent->getInstanceName()).send();
        return {};
    }
    if (Component known = factory->findRegistry(name.c_str()))
        return attachOrLog(parent, known) ? known : Component();

    // Only a component created here is deleted when attaching fails. A known one was there before,
    // so it is left to the factory.
    Component created = factory->createRegistry(name.c_str(), 1);
    if (!created)
        Log::event(not_created_event, parent).attach(name.c_str()).send();
    else if (attachOrLog(parent, created))
        return created;
    else
        factory->deleteRegistry(created);
    return {};
}

bool deleteInstanceRegistry(Component registry)
{
    const auto factory = findService<IRegistryFactory>(VtComHandle(), instance_name::factory);
    // Without a factory there is nothing to wait for, so the answer is true. Any status but the
    // pending one also ends the wait, which keeps a failed deletion from holding up the block's
    // stop.
    return !factory || factory->deleteRegistry(registry) != deletion_pending;
}

void addFaceplateConnection(const std::string& name, const struct VtComLoggerUI* inst)
{
    // The service receives the block's address as a plain number, which keeps nothing alive. The
    // connection therefore has to be removed before the block's record goes away.
    if (const auto faceplates = faceplateService())
        faceplates->addConnection(name.c_str(), webServiceFBVtComLoggerUI, reinterpret_cast<uintptr_t>(inst));
}

void removeFaceplateConnection(const std::string& name)
{
    if (const auto faceplates = faceplateService())
        if (const long status = faceplates->removeConnection(name.c_str()); status < 0)
            Log::event(status, connection_not_removed_event, "vorta.Component.Disable").send();
}

} // namespace vorta
