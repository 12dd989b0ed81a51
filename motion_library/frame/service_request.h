/// Reads or writes one parameter of a drive through the service fields of the axis structure. The list lock guards
/// these fields too: it is taken with the request and held until the answer.
///
///     switch (send_service_request(axis, block.ListLockKey, {.action = ncREAD, .par_id = id, .value = &x}, fb_id)) ...
///     switch (take_service_answer(axis, block.ListLockKey, id)) ...                        // in later calls
///
/// A block that needs a parameter of any type as a number uses `request_number` and `take_number` in the same way.
#pragma once

#include <cstdint>
#include <optional>

struct DRX40AXIS_typ;

namespace motion_library
{

/// What the manager knows of a parameter.
struct ParameterType
{
    uint16_t code; ///< 0xFFFF = there is no such parameter
    uint16_t length;

    /// Returns whether a `DataType` input of a user program accepts the parameter.
    bool matches(uint16_t expected) const;
};

class AxisRequest;

/// Returns the type of a parameter at once, or nothing when the manager is busy. Needs the list lock.
std::optional<ParameterType> parameter_type(AxisRequest&, uint16_t par_id);

/// Which parameter is to be read or written, and how.
struct ServiceRequest
{
    uint16_t action; ///< ncREAD or ncWRITE, with any `action_flag`
    uint16_t par_id;
    void* value = nullptr;                      ///< the manager uses it until the answer
    const char* text = nullptr;                 ///< 32 bytes, for writing with `action_flag::as_text`
    std::optional<uint16_t> expected_type = {}; ///< a `DataType` input that the parameter must match
    bool during_setup = false;                  ///< also while the drive sets itself up
};

/// What has become of the attempt to send a request.
enum class ServiceStart : uint8_t
{
    accepted,
    later,     ///< gate, locks or manager are busy: nothing is held, try again in the next call
    wrong_type ///< nothing is sent or held
};

/// Takes the list lock and sends the request. The lock stays held when the request is accepted.
ServiceStart send_service_request(DRX40AXIS_typ* axis, uint8_t& list_key, const ServiceRequest& request,
                                  uint16_t fb_id);

/// What the drive or the manager has answered so far.
enum class ServiceAnswer : uint8_t
{
    pending,
    done,
    error ///< the reason stands in the axis's error list
};

/// Returns the answer and keeps the lock. A text that was read stands in the axis structure while the lock is held.
ServiceAnswer service_answer_of(const DRX40AXIS_typ* axis, uint16_t par_id);
/// Returns the answer, and gives the list lock back unless it is `pending`.
ServiceAnswer take_service_answer(const DRX40AXIS_typ* axis, uint8_t& list_key, uint16_t par_id);

/// Starts reading a parameter of any integer type or a REAL; every other one is `wrong_type`.
ServiceStart request_number(DRX40AXIS_typ* axis, uint8_t& list_key, uint16_t par_id, uint16_t fb_id);

/// The answer to `request_number`, with the value once it is `done`.
struct NumberAnswer
{
    ServiceAnswer answer;
    double value; ///< exact for every type

    /// The value as a position of 32 bits: an integer wraps, a REAL is cut off and limited, NaN is 0.
    int32_t position;
};

/// Returns the answer to `request_number`, and gives the list lock back unless it is `pending`.
NumberAnswer take_number(const DRX40AXIS_typ* axis, uint8_t& list_key, uint16_t par_id);

} // namespace motion_library
