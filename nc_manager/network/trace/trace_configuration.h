/// The configuration of a multi-axis trace as XML text (".mtc"), which the engineering tool and the web diagnostics write
/// and read too.
#pragma once

#include "core/configuration/xml_scanner.h"
#include "network/trace/multi_axis_trace.h"

#include <cstdint>

namespace nc_manager
{

/// User structure of the object with this name in the deployment, or 0.
nc_user_head* NcObject_for_NcObjectName(const global_block& manager, const char* name);

/// "ncIN_WINDOW + ncENTRY" = 24; -1 = no condition.
int ParIDTraceTrigger_EventValue_for_ConditionText(const char* text);
/// The other way round; false = there is no such event.
bool condition_text(uint16_t event, char (&text)[32]);

/// Opens a text and checks its root. True = error.
bool init_xml_mtc(const char* text, uint32_t length, nc_err_rec& error, nc_xml_scan& scan);

/// Reads the active configuration of a text. True = error.
bool read_xml_mtc_mutrc(const global_block& manager, const char* text, uint32_t length,
                        mutrc_config& configuration, nc_err_rec& error);

/// Writes a configuration as text; answers its length, 0 = error. A data module describes itself in the text.
uint32_t write_mutrc_cfg_to_mtc(const global_block& manager, const mutrc_config& configuration,
                                bool for_module, char* text, uint32_t size, nc_err_rec& error);

/// Commands of a trace object: its configuration comes from a module or file, or goes there.
void rzt_cmd_mutrc_mtc_load(global_block& manager, multi_axis_trace& trace);
void rzt_cmd_mutrc_mtc_save(global_block& manager, multi_axis_trace& trace);

} // namespace nc_manager
