/// The component framework of the controller, and what tests and sample machines put into it.
///
///     auto press = plc.framework().component("Press1");
///     plc.framework().unit("Length", {{.code = "MMT", .text = "mm"}, {.code = "INH", .text = "in", .factor = 1 / 25.4}});
///     plc.framework().remove("vorta.Com.Display");
#pragma once

#include "framework/com_service.h"
#include "framework/component_node.h"
#include "framework/diagnostic_service.h"
#include "framework/package_service.h"
#include "framework/text_and_display.h"

#include <deque>

namespace platform
{

/// There is one in the process, since modules and tests keep plain pointers to its services. Each controller finds it
/// as new.
class Framework
{
public:
    Framework();

    /// A component of that name, made when it is first asked for.
    XpIfl::Pointer<vorta::IRegistry> component(const std::string& name);
    /// Takes one of the framework's own services away, and brings it back.
    void remove(const std::string& service);
    void restore(const std::string& service);

    void text(const std::string& name_space, const std::string& id, const std::string& language,
              std::string text)
    {
        texts_.set(name_space, id, language, std::move(text));
    }
    void unit(const std::string& id, std::vector<Unit> by_system) { display_.set(id, std::move(by_system)); }
    PackageService& packages() { return packages_; }
    /// What a service tells about itself, as XML; "" = there is none of that name.
    std::string dump(const std::string& service);

    vorta::IServiceRegistry& registry() { return registry_; }
    vorta::IComService& com() { return com_; }
    ServiceTable& services() { return services_; }

    /// For a new controller.
    void renew();

private:
    vorta::IService* own_service(const std::string& name);

    ComponentNode main_;
    ComponentNode default_;
    ServiceTable services_;
    ServiceRegistry registry_;
    ComService com_;
    DiagnosticService diagnostics_;
    TextService texts_;
    DisplayService display_;
    PackageService packages_;
    std::deque<ComponentNode> components_;
    vorta::IService* const own_services_[7] = {&main_,  &default_, &com_,     &diagnostics_,
                                               &texts_, &display_, &packages_};
};

Framework& framework();

} // namespace platform
