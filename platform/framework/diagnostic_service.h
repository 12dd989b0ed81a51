/// "vorta.Com.Diag": makes log events and writes them into the controller's system log; the event service
/// hands them on.
#pragma once

#include "diagnostics.h"
#include "framework/framework_service.h"

namespace platform
{

class EventService;

class DiagnosticService final : public FrameworkService<vorta::IDiagnosticService>
{
public:
    explicit DiagnosticService(EventService& events)
        : FrameworkService(vorta::instance_name::diagnostics), events_(events)
    {}

    XpIfl::Pointer<LogEvent> createEvent(long event_id, XpIfl::Pointer<vorta::IRegistry> origin,
                                         const char* source) override;
    void sendEvent(XpIfl::Pointer<LogEvent> event) override;

private:
    EventService& events_;
};

} // namespace platform
