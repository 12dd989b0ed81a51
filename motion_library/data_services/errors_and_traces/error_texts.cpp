/*
 * Two functions ask the manager for an error text, one through the object that shows the error and
 * one through the library's own message record. Both take the message lock with the caller's key
 * before they write the request, and then hand the answer fields to the wait on that lock. The
 * caller goes on with take_text_answer, using the same request and key, until it returns a value
 * and gives up the lock. The two buffer functions work on the user's memory alone and need no
 * lock.
 */
#include "data_services/errors_and_traces/error_texts.h"

#include "frame/parameter_list.h"
#include "frame/text_fields.h"
#include "state/library_records.h"
#include "state/library_state.h"

#include "error_numbers.h"

#include <cstring>

namespace motion_library
{

namespace
{

constexpr uint16_t in_idle_task = 1; ///< mode of the manager's text function

void fill(nc_msg_text_req& request, const ErrorTextConfig& text, const nc_err_rec* record)
{
    request.format = text.Format;
    request.columns = text.Columns;
    copy_name(request.text_module, text.DataObjectName);
    request.buffer_length = text.DataLength;
    request.buffer = text.DataAddress;
    request.record = record;
}

void await_text(const nc_msg_text_req& request)
{
    // The wait looks at single bytes, so the line count goes in as two: a count of 256 has one
    // byte that is 0 and would be missed by that byte alone.
    const auto* lines = reinterpret_cast<const uint8_t*>(&request.lines);
    const auto* status = reinterpret_cast<const uint8_t*>(&request.status);
    await_answer(p_mc_list->msgRecord->lock, lines[0], lines[1], status[0]);
}

uint16_t error_of(uint16_t status)
{
    // A status without a case of its own ends as an error, so an unknown one cannot pass for
    // success.
    switch (status) {
    case text_status::done: return 0;
    case text_status::no_buffer: return error::data_address_invalid;
    case text_status::buffer_too_short: return error::data_length_too_low;
    default: return error::error_text_not_available;
    }
}

} // namespace

uint16_t request_text_of_shown(const nc_user_head& object, const ErrorTextConfig& text, uint8_t& key,
                               uint16_t fb_id)
{
    if (!lockMcObjMsgRecord(key))
        return action_status::busy;
    nc_msg_text_req& request = *object.nc_object->message_part;
    const uint16_t format = request.format;
    const uint16_t columns = request.columns;
    fill(request, text, nullptr);
    const uint16_t status = McNcaction(object, ncMESSAGE, ncMESSAGE_TEXT, fb_id);
    // The manager works on a copy. What the user has set in the structure holds for the next `MC_ReadAxisError`.
    request.format = format;
    request.columns = columns;

    // With any other status no answer will come, so the lock goes back at once and the caller
    // holds nothing.
    if (status == action_status::accepted)
        await_text(request);
    else
        unlockMcObjMsgRecord(key);
    return status;
}

bool request_text_of(const nc_err_rec& record, const ErrorTextConfig& text, uint8_t& key)
{
    if (!lockMcObjMsgRecord(key))
        return false;
    McMsgRecord& service = *p_mc_list->msgRecord;
    fill(service.request, text, &record);
    service.textFunction(p_nc_list, &service.request, in_idle_task);
    await_text(service.request);
    return true;
}

std::optional<uint16_t> take_text_answer(const nc_msg_text_req& request, uint8_t& key)
{
    // The status alone does not decide: done with 0 lines means wait, done with 3 lines returns 0,
    // and an error status ends the wait even with 0 lines.
    if (request.status == text_status::done && request.lines == 0)
        return std::nullopt;
    const uint16_t error = error_of(request.status);
    unlockMcObjMsgRecord(key);
    return error;
}

void clear_text(char* buffer, uint16_t length)
{
    if (buffer != nullptr)
        std::memset(buffer, 0, length);
}

void give_back_buffer(ErrorTextConfig& latched)
{
    if (latched.DataAddress == nullptr)
        return;
    // This comes before the reset, which forgets both address and length.
    clear_text(latched.DataAddress, latched.DataLength);
    latched = {};
}

} // namespace motion_library
