/// "vorta.Com.Diag": makes log events and writes them into the controller's system log.
#pragma once

#include "diagnostics.h"
#include "framework/framework_service.h"

namespace platform
{

class DiagnosticService final : public FrameworkService<vorta::IDiagnosticService>
{
public:
    DiagnosticService() : FrameworkService(vorta::instance_name::diagnostics) {}

    XpIfl::Pointer<LogEvent> createEvent(long event_id, XpIfl::Pointer<vorta::IRegistry> origin,
                                         const char* source) override;
    void sendEvent(XpIfl::Pointer<LogEvent> event) override;
};

} // namespace platform
