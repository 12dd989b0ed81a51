/// The configuration of a multi-axis trace as XML text (".mtc"), which the engineering tool and the web diagnostics write
/// and read too.
#pragma once

#include "core/xml/xml_scanner.h"
#include "failed.h"
#include "network/trace/multi_axis_trace.h"

#include <cstdint>

namespace nc_manager
{

/// Returns the user structure of the object with this name in the deployment, or 0.
nc_user_head* NcObject_for_NcObjectName(const global_block& manager, const char* name);

/// Returns the event that a text names, 24 for "ncIN_WINDOW + ncENTRY", or -1 when it is no condition.
int ParIDTraceTrigger_EventValue_for_ConditionText(const char* text);
/// Writes the text of an event. Returns false when there is no such event.
bool condition_text(uint16_t event, char (&text)[32]);

/// Opens a text and checks its root. Returns true after an error.
Failed init_xml_mtc(const char* text, uint32_t length, nc_err_rec& error, nc_xml_scan& scan);

/// Reads the active configuration of a text. Returns true after an error.
Failed read_xml_mtc_mutrc(const global_block& manager, const char* text, uint32_t length,
                          mutrc_config& configuration, nc_err_rec& error);

/// Writes a configuration as text. Returns its length, or 0 after an error. A data module describes itself in the text.
uint32_t write_mutrc_cfg_to_mtc(const global_block& manager, const mutrc_config& configuration,
                                bool for_module, char* text, uint32_t size, nc_err_rec& error);

/// Commands of a trace object: its configuration comes from a module or file, or goes there.
void rzt_cmd_mutrc_mtc_load(global_block& manager, multi_axis_trace& trace);
void rzt_cmd_mutrc_mtc_save(global_block& manager, multi_axis_trace& trace);

} // namespace nc_manager
