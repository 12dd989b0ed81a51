/// What the controller keeps for its modules, in one place: it outlives a restart of the modules and begins empty with
/// each new controller.
#pragma once

#include "runtime/event_records.h"
#include "runtime/file_devices.h"
#include "runtime/logbook_entries.h"
#include "runtime/module_table.h"
#include "runtime/process_variables.h"

namespace platform
{

struct Stores
{
    ModuleTable modules;
    ProcessVariables variables;
    Logbook logbook;
    EventLogs event_logs;
    FileDevices files;

    /// Complains about what modules have damaged or left attached. To be called when they have ended.
    void check();
};

Stores& stores();

/// For a new controller. Addresses in the old stores end.
void renew_stores();

} // namespace platform
