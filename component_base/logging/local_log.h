/// A log of the module's own, for modules that must not depend on the diagnostic service: events are built here and go
/// straight into a named logbook of the controller.
#pragma once

#include "diagnostics.h"

namespace vorta
{

class LocalLog
{
public:
    using LogEvent = IDiagnosticService::LogEvent;

    /// The name is not copied. `preallocate` events can then be in use without an allocation.
    LocalLog(const char* logbook, unsigned long preallocate);
    ~LocalLog();
    LocalLog(const LocalLog&) = delete;
    LocalLog& operator=(const LocalLog&) = delete;

    XpIfl::Pointer<LogEvent> create(long eventId, const XpIfl::Pointer<IRegistry>& origin,
                                    const char* source);
    /// Returns an event that stands for a record which is already in the logbook, so that it can be a parent.
    XpIfl::Pointer<LogEvent> createReference(unsigned long recordId);
    /// Writes an event that a local log has made, once.
    void send(const XpIfl::Pointer<LogEvent>& event);

private:
    uint32_t handle();

    const char* logbook_;
    uint32_t handle_ = 0; ///< 0 = the logbook was not there yet
};

} // namespace vorta
