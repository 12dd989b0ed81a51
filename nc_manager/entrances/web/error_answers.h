/// Errors as the web diagnostics tell them: number, texts and time of each.
#pragma once

#include "core/state/manager_records.h"
#include "entrances/web/web_state.h"

#include <cstdint>

namespace nc_manager
{

/// Returns the texts of an error. They stay until the next call.
const error_texts& HvcMotion_CreateErrorText(global_block& manager, const nc_err_rec& record);

/// `acknowledged` may be empty; without a time stamp the time is empty.
void HvcMotion_CreateXmlErrorRecord(XmlText& xml, const global_block& manager, const nc_err_entry& entry,
                                    const error_texts& texts, const char* acknowledged);

/// Writes the errors of one object, the newest first.
void HvcMotion_CreateXmlErrorList(XmlText& xml, global_block& manager, const nc_depl_rec& deployed);

/// Writes the answer to a request that has failed. It stays until the same action fails again.
void create_error_answer(global_block& manager, web_state& web, const nc_err_rec& error, uint32_t action,
                         answer_text& answer);

} // namespace nc_manager
