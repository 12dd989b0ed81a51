/// The two filters of a log viewer: one decides which events enter its ring, the other which entries become rows.
#pragma once

#include "frame/components.h"
#include "log_viewer/event_logger.h"
#include "log_viewer/filter_elements.h"
#include "services/weak_service_ref.h"

#include <llvm/ADT/SmallString.h>

namespace vorta
{

/// The filter in front of the ring. It never changes after its construction, so the task that delivers events needs no
/// lock for it.
class LogEventFilter final : public Logg::IEventFilter
{
public:
    /// Without a registry, and when the registry has gone, the events of all components are in scope.
    LogEventFilter(const Component& registry, bool branch, llvm::StringRef text);

    long parseStatus() const { return parseStatus_; }
    /// An event that comes from no component passes the tests of scope and component.
    bool checkEvent(Logg::LogEvent& event) override;

private:
    bool acceptsOrigin_(const char* name) const;

    WeakServiceRef<IRegistry, Internal::StdUnregister> registry_;
    bool branch_;
    FilterElements elements_;
    long parseStatus_;
};

/// The search of the HMI. The worker parses its text; meanwhile nobody else may use the filter.
class LogEntryFilter final : public IFunction
{
public:
    llvm::StringRef filterText() const { return filterText_; }
    void setFilterText(llvm::StringRef text);
    /// Parses the text.
    long execute() override;

    bool accepts(const Logg::ILogEntry& entry) const;

private:
    llvm::SmallString<32> filterText_;
    FilterElements elements_;
};

} // namespace vorta
