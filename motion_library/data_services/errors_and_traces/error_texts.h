/// Asks the manager for the text of an error. A request is answered in the record that carried it, which several blocks
/// share: so each holds the message lock from its request until it has seen the answer.
#pragma once

#include "axis_errors.h"

#include <cstdint>
#include <optional>

namespace motion_library
{

/// Asks for the text of the error that an object shows. Returns an `action_status`; the lock is kept with `accepted`.
uint16_t request_text_of_shown(const nc_user_head& object, const ErrorTextConfig&, uint8_t& key,
                               uint16_t fb_id);

/// Asks for the text of any record, which must stay until the answer. The answer comes in the library's message record.
/// Returns false when the lock was refused.
bool request_text_of(const nc_err_rec& record, const ErrorTextConfig&, uint8_t& key);

/// Returns nothing while the text is being written; then 0 or the block's error, and gives the lock back.
std::optional<uint16_t> take_text_answer(const nc_msg_text_req& request, uint8_t& key);

/// Empties a user's buffer, if there is one.
void clear_text(char* buffer, uint16_t length);

/// Empties the buffer of a latched configuration and forgets it: it is the user's again.
void give_back_buffer(ErrorTextConfig& latched);

} // namespace motion_library
