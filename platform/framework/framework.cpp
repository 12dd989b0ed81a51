/*
 * Holds the one set of framework services and lets tests and modules reach them. The services are
 * made once and stay at their addresses; renew() empties them and registers them again for each
 * new controller, and the constructor takes the same path. Lookups by modules go through the
 * service table, while remove() and restore() start from the fixed list of the framework's own
 * services. The C functions at the end hand out the registry and the Com service of the single
 * instance.
 */
#include "framework/framework.h"

#include "framework/com_service.h"
#include "framework/component_tree.h"
#include "framework/configuration_store.h"
#include "framework/diagnostic_service.h"
#include "framework/documents.h"
#include "framework/event_service.h"
#include "framework/faceplate_service.h"
#include "framework/variable_names.h"
#include "framework/worker.h"
#include "runtime/platform_call.h"

#include <stdexcept>

namespace platform
{

// The order of the members matters: the table is built on main, and the registry, the factory and
// others take references to members above them. A member has to stay below those it is given.
struct Framework::Services
{
    // Searches the fixed list and not the table, so that restore() still finds a service that has
    // been removed.
    vorta::IService& named(const std::string& name)
    {
        for (vorta::IService* service : all)
            if (name == service->getInstanceName())
                return *service;
        throw std::invalid_argument("the framework has no service \"" + name + "\"");
    }

    TreeRefusals refusals;
    ComponentNode main{vorta::instance_name::main_registry, refusals};
    ComponentNode default_node{vorta::instance_name::default_registry, refusals};
    ServiceTable table{main};
    Worker worker;
    ServiceRegistry registry{table};
    ComService com{table, worker};
    ComponentFactory factory{table, worker, refusals};
    EventService events;
    DiagnosticService diagnostics{events};
    ConfigurationStore configuration;
    DocumentService documents;
    VariableNameService variable_names;
    FaceplateService faceplates;
    TextService texts;
    DisplayService display;
    PackageService packages;
    // Just these can be removed and restored by name, and renew() registers them in this order. A
    // new service has to be added here to be found by modules.
    const std::vector<vorta::IService*> all = {
        &main,      &default_node,   &com,        &factory, &diagnostics, &events,  &configuration,
        &documents, &variable_names, &faceplates, &texts,   &display,     &packages};
};

Framework::Framework() : own_(std::make_unique<Services>()) { renew(); }
Framework::~Framework() = default;

XpIfl::Pointer<vorta::IRegistry> Framework::component(const std::string& name)
{
    const auto known = own_->factory.findRegistry(name.c_str());
    // The second call with the same name finds the component of the first, unless it has been
    // removed meanwhile.
    return known ? known : own_->factory.createRegistry(name.c_str(), 1);
}

// Removing a service twice or restoring one that is there changes nothing, as the table refuses it
// and its status is dropped. A name that isn't in the list throws.
void Framework::remove(const std::string& service) { own_->table.remove(own_->named(service)); }
void Framework::restore(const std::string& service) { own_->table.add(own_->named(service)); }

void Framework::text(const std::string& name_space, const std::string& id, const std::string& language,
                     std::string text)
{
    own_->texts.set(name_space, id, language, std::move(text));
}

void Framework::unit(const std::string& id, std::vector<Unit> by_system)
{
    own_->display.set(id, std::move(by_system));
}

std::string Framework::dump(const std::string& name)
{
    XmlNode description;
    DataCursor writer(description);
    // Looks in the table, so a service that was taken away gives an empty text, as does a name
    // registered under another classification.
    if (vorta::IService* service = own_->table.find(name, vorta::classification::service))
        service->dumpInfo(writer);
    return xml_line(description.children);
}

vorta::IServiceRegistry& Framework::registry() { return own_->registry; }
vorta::IComService& Framework::com() { return own_->com; }
PackageService& Framework::packages() { return own_->packages; }
ComponentFactory& Framework::factory() { return own_->factory; }
ConfigurationStore& Framework::configuration() { return own_->configuration; }
FaceplateService& Framework::faceplates() { return own_->faceplates; }
Worker& Framework::worker() { return own_->worker; }

void Framework::drop_orphans()
{
    own_->worker.drop_orphans();
    own_->events.drop_orphans();
    own_->faceplates.drop_orphans();
    own_->table.drop_orphans();
}

// Empties the services in place, because plain pointers to them are kept outside and must stay
// valid.
void Framework::renew()
{
    own_->worker.clear(); // jobs and events hold components, so they go first
    own_->events.clear();
    own_->table.forget_services();
    own_->main.leave_tree();
    own_->default_node.leave_tree();
    own_->factory.clear();
    own_->configuration.clear();
    own_->faceplates.clear();
    own_->texts.clear();
    own_->display.clear();
    own_->packages.clear();
    // The table is empty by now, so the framework's own services have to be entered again,
    // including those that a test had removed.
    for (vorta::IService* service : own_->all)
        own_->table.add(*service);
}

Framework& framework()
{
    static Framework& instance =
        *new Framework; // never ends: static objects of others still call it at the very end
    return instance;
}

} // namespace platform

vorta::IServiceRegistry* GetServiceRegistry()
{
    PLATFORM_CALL(GetServiceRegistry);
    // The pointer stays good for the whole process, as the instance is never deleted.
    return &platform::framework().registry();
}

vorta::IComService* VtComHandle()
{
    PLATFORM_CALL(VtComHandle);
    return &platform::framework().com();
}
