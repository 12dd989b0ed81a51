/// A request of the web diagnostics to the manager, and its answer. The caller owns the record and its request text; the
/// answers stay with the manager until the caller releases them or asks the same again.
#pragma once

#include <cstdint>

/// The values of `web_request::code`.
namespace web_code
{
inline constexpr int32_t busy = 1;
inline constexpr int32_t done = 0;
inline constexpr int32_t failed = -1;
} // namespace web_code

/// One request with the places for its answers.
struct web_request
{
    int32_t code; ///< one of `web_code`
    uint8_t of_caller[16];
    const char* text; ///< XML, NULL for actions without data
    uint32_t length;
    const char* answer;
    uint32_t answer_length;
    const char* error_answer;
    uint32_t error_answer_length;
};

/// `HvcMotionAction_Frame`, found with the selector NCALLOC_HVC_ACTION_FN. It returns 0 when the request was taken.
using web_action_function = uint32_t(uint32_t object_ident, uint32_t action, web_request* request);
