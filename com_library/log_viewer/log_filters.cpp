/*
 * Applies parsed filter text at two points: to an event before it is stored, and to a stored entry
 * before it is listed. The first filter parses its text during construction, the second only when
 * execute runs, so until then accepts still judges by the text parsed before.
 */
#include "log_viewer/log_filters.h"

#include "frame/guarded.h"

namespace vorta
{

// elements_ is declared before parseStatus_, so it already exists when parse fills it. Swapping
// the two members would break that.
LogEventFilter::LogEventFilter(const Component& registry, bool branch, llvm::StringRef text)
    : branch_(branch), parseStatus_(elements_.parse(text))
{
    registry_.assign(registry.get());
}

bool LogEventFilter::checkEvent(Logg::LogEvent& event)
{
    return elements_.acceptsStatus(event.eventId()) &&
           (!event.origin || acceptsOrigin_(event.origin->getInstanceName()));
}

bool LogEventFilter::acceptsOrigin_(const char* name) const
{
    const Component registry = registry_.get();
    return elements_.acceptsComponent(name) && (!registry || isInScope(name, *registry, branch_));
}

void LogEntryFilter::setFilterText(llvm::StringRef text)
{
    filterText_.reserve(text.size()); // without memory the old text stays
    filterText_ = text;
}

long LogEntryFilter::execute()
{
    return guarded([this] { return elements_.parse(filterText_); });
}

bool LogEntryFilter::accepts(const Logg::ILogEntry& entry) const
{
    return elements_.acceptsStatus(entry.errorCode()) && elements_.acceptsComponent(entry.origin());
}

} // namespace vorta
