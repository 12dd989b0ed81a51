/*
 * Passes single parameters between function blocks and a drive through the one service record of
 * the axis. A request has two halves that share the caller's list key: the first call takes the
 * lock, checks the type where wanted and sends, and later calls poll the answer field until it
 * shows success or an error. The record and the value buffer stay in use between the halves, so a
 * block must go on polling until the answer is no longer pending, or the lock stays held. Numbers
 * go through a buffer in the axis object, with their type noted beside it.
 */
#include "frame/service_request.h"

#include "frame/axis_request.h"
#include "frame/parameter_list.h"
#include "state/library_records.h"

#include "parameter_types.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

namespace motion_library
{

namespace
{

/// Until the axis is initialised, the begin hook writes to the drive through the same record.
bool belongs_to_blocks(const DRX40AXIS_typ* axis) { return object_of(axis).initDone != 0; }

ServiceStart send(AxisRequest& access, DRX40AXIS_typ* axis, const ServiceRequest& request, uint16_t fb_id)
{
    nc_service_req& service = axis->service;
    if (request.text != nullptr)
        std::memcpy(service.text, request.text, sizeof(service.text));
    service.par_id = request.par_id;
    // The field may still hold an earlier answer, or the type code that `parameter_type` has just
    // read from it. It must be overwritten before the send, or a poll could take that for the new
    // answer.
    service.answer = service_answer::pending;
    const bool accepted = access.send(ncSERVICE, request.action, request.value, fb_id, service.answer);
    return accepted ? ServiceStart::accepted : ServiceStart::later;
}

template <class Integer>
NumberAnswer integer_at(const uint8_t* bytes)
{
    Integer value;
    std::memcpy(&value, bytes, sizeof(value));
    return {ServiceAnswer::done, static_cast<double>(value), static_cast<int32_t>(value)};
}

NumberAnswer real_at(const uint8_t* bytes)
{
    using limits = std::numeric_limits<int32_t>;
    float value;
    std::memcpy(&value, bytes, sizeof(value));
    // Converting NaN or a float beyond 32 bits to an integer is undefined, so both are dealt with
    // first: 3e9 gives 2147483647, and -2.7 gives -2.
    const double limited = std::isnan(value) ? 0 : std::clamp<double>(value, limits::min(), limits::max());
    return {ServiceAnswer::done, value, static_cast<int32_t>(limited)};
}

} // namespace

bool ParameterType::matches(uint16_t expected) const
{
    if (expected == any_data_type)
        return true;
    // The high byte counts for texts only: 0x20 there demands a length of 32. The code 0xFFFF of a
    // missing parameter can't equal a single byte, so it is refused here.
    return code == (expected & 0xFF) && (code != parameter_type_code::text || length == expected >> 8);
}

std::optional<ParameterType> parameter_type(AxisRequest& access, uint16_t par_id)
{
    nc_service_req& service = access.axis().service;
    service.par_id = par_id;
    service.info_length = 0;
    // This query is answered within the call, and the answer field then carries the type code
    // instead of a parameter number.
    const uint16_t status = McNcaction(&access.axis(), ncSERVICE, ncINFO, 0);
    if (status == action_status::accepted)
        return ParameterType{service.answer, service.info_length};
    if (status == action_status::busy)
        access.ask_again();
    return std::nullopt;
}

ServiceStart send_service_request(DRX40AXIS_typ* axis, uint8_t& list_key, const ServiceRequest& request,
                                  uint16_t fb_id)
{
    if (!belongs_to_blocks(axis))
        return ServiceStart::later;
    AxisRequest access(axis, list_key, Line::services, request.during_setup);
    if (!access)
        return ServiceStart::later;
    if (request.expected_type) {
        const std::optional<ParameterType> type = parameter_type(access, request.par_id);
        if (!type)
            return ServiceStart::later;
        if (!type->matches(*request.expected_type))
            return ServiceStart::wrong_type;
    }
    return send(access, axis, request, fb_id);
}

ServiceAnswer service_answer_of(const DRX40AXIS_typ* axis, uint16_t par_id)
{
    const uint16_t answer = axis->service.answer;
    if (answer == service_answer::error)
        return ServiceAnswer::error;
    // Success shows as the parameter's own number. The number of another parameter counts as still
    // pending.
    return answer == par_id && answer != service_answer::pending ? ServiceAnswer::done
                                                                 : ServiceAnswer::pending;
}

ServiceAnswer take_service_answer(const DRX40AXIS_typ* axis, uint8_t& list_key, uint16_t par_id)
{
    const ServiceAnswer answer = service_answer_of(axis, par_id);
    if (answer != ServiceAnswer::pending)
        unlockMcObjParArray(axis, list_key);
    return answer;
}

ServiceStart request_number(DRX40AXIS_typ* axis, uint8_t& list_key, uint16_t par_id, uint16_t fb_id)
{
    if (!belongs_to_blocks(axis))
        return ServiceStart::later;
    AxisRequest access(axis, list_key);
    const std::optional<ParameterType> type = access ? parameter_type(access, par_id) : std::nullopt;
    if (!type)
        return ServiceStart::later;
    // The code 0xFFFF of a missing parameter lies above this range and is refused too.
    if (type->code < parameter_type_code::boolean || type->code > parameter_type_code::real)
        return ServiceStart::wrong_type;
    McObj& object = object_of(axis);
    object.singleParType = static_cast<uint8_t>(type->code);
    return send(access, axis, {.action = ncREAD, .par_id = par_id, .value = object.singleParValue}, fb_id);
}

NumberAnswer take_number(const DRX40AXIS_typ* axis, uint8_t& list_key, uint16_t par_id)
{
    NumberAnswer number = {.answer = service_answer_of(axis, par_id)};
    if (number.answer == ServiceAnswer::pending)
        return number;
    if (number.answer == ServiceAnswer::done) {
        const McObj& object = object_of(axis);
        const uint8_t* bytes = object.singleParValue;
        switch (object.singleParType) {
        case parameter_type_code::sint: number = integer_at<int8_t>(bytes); break;
        case parameter_type_code::int16: number = integer_at<int16_t>(bytes); break;
        case parameter_type_code::dint: number = integer_at<int32_t>(bytes); break;
        case parameter_type_code::uint16: number = integer_at<uint16_t>(bytes); break;
        case parameter_type_code::udint: number = integer_at<uint32_t>(bytes); break;
        case parameter_type_code::real: number = real_at(bytes); break;
        default: number = integer_at<uint8_t>(bytes); break;
        }
    }
    // The bytes are decoded before this, since another block may reuse the buffer once the lock is
    // free.
    unlockMcObjParArray(axis, list_key);
    return number;
}

} // namespace motion_library
