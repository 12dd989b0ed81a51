/// All function blocks of the component library. A record and its function have the same name, so a program says
/// `struct` before the record:
///
///     struct VtComDump dump{.DeviceName = "USER", .FileName = "dump.xml", .Enable = true, .Dump = true};
///     VtComDump(&dump);   // once in every cycle
#pragma once

#include "com_config_manager.h"
#include "com_dump.h"
#include "com_links.h"
#include "com_logger_ui.h"
