/// Every error can be told in words: the name of its parameter, its text, and its additional information with a value.
#pragma once

#include "core/channels/parameter_types.h"
#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Composes the lines of a request at once. Whatever goes wrong is told in the request's buffer.
void message_text(global_block& manager, nc_msg_text_req& request);

/// Clears the answer and checks the buffer. Returns true when the request has ended with a status and no text.
Failed refuse_text_request(nc_msg_text_req& request);

/// Lets the idle task compose the text, in `copy` if there is one: the caller may change its request meanwhile.
void post_message_text(const global_block& manager, nc_msg_text_req& request, nc_msg_text_req* copy);

/// Service for clients: `mode` 0 composes at once, 1 in the idle task.
void message_text_export(MC_NC_LIST* manager, nc_msg_text_req* request, uint16_t mode);

/// Writes the value of an error's information as text. Returns true when the type has no text form.
Failed info_value_to_text(const nc_err_rec& record, parid_type type, bool block_names,
                          char (&text)[parameter_text_size]);

} // namespace nc_manager
