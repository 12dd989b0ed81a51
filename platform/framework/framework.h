/// The component framework of the controller, and what tests and sample machines put into it.
///
///     auto press = plc.framework().component("Press1");
///     plc.framework().unit("Length", {{.code = "MMT", .text = "mm"}, {.code = "INH", .text = "in", .factor = 1 / 25.4}});
///     plc.framework().remove("vorta.Com.Display");
#pragma once

#include "diagnostics.h"
#include "framework/package_service.h"
#include "framework/text_and_display.h"

#include <memory>

namespace platform
{

// Each has a header of its own, for the few who use it.
class ComponentFactory;
class ConfigurationStore;
class FaceplateService;
class Worker;

/// There is one in the process, since modules and tests keep plain pointers to its services. Each controller finds it
/// as new.
class Framework
{
public:
    Framework();
    ~Framework();

    /// Returns a component of that name, made when it is first asked for.
    XpIfl::Pointer<vorta::IRegistry> component(const std::string& name);
    /// Takes one of the framework's own services away, and brings it back.
    void remove(const std::string& service);
    void restore(const std::string& service);

    void text(const std::string& name_space, const std::string& id, const std::string& language,
              std::string text);
    void unit(const std::string& id, std::vector<Unit> by_system);
    /// Returns what a service tells about itself, as XML; "" = there is none of that name.
    std::string dump(const std::string& service);

    vorta::IServiceRegistry& registry();
    vorta::IComService& com();
    PackageService& packages();
    ComponentFactory& factory();
    ConfigurationStore& configuration();
    FaceplateService& faceplates();
    Worker& worker();

    /// Complains about all that unloaded modules have left in the framework, and forgets it.
    void drop_orphans();
    /// For a new controller.
    void renew();

private:
    struct Services;
    std::unique_ptr<Services> own_;
};

Framework& framework();

} // namespace platform
