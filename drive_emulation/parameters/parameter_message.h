#pragma once
// One parameter request while it is served: the decoded value that a write function gets, the response
// that it may refuse with an error, and the range checks that produce most refusals.

#include <bit>
#include <cstdint>

#include "failed.h"
#include "state/parameters.h"

namespace drive_emulation
{

struct pxc_axis;

/// The request being served. Cyclic writes and events call the same write functions without a request:
/// write_resp_error is 0 then, and an error is only recorded.
struct message_context
{
    uint8_t write_resp_error;
    uint16_t resp_error_no;        ///< 0 = accepted
    uint32_t resp_error_add_info;  ///< its meaning depends on the number
    const uint8_t* request_data;   ///< first byte
    const uint8_t* cob_rd_dat_ptr; ///< next byte of the request's data
    uint8_t* response;             ///< the response's parameter number, followed by its data
    uint8_t* cob_wr_dat_ptr;       ///< next byte of the response's data
    uint32_t response_length;      ///< of a mailbox frame: four bytes in front of the data, then the data
};
extern message_context message;

/// Notes where a request's data stand and where its response goes: the parameter number with the data behind it.
void begin_request(uint16_t par_id, const uint8_t* request_data, uint8_t* response);

void write_error_resp(uint16_t number);
void write_error_resp_ui4(uint16_t number, uint32_t info);
void write_error_resp_r4(uint16_t number, float info);
/// Writes the error response and returns true, for checks that return true when they refuse.
Failed refuse(uint16_t number, uint32_t info = 0);

/// The range checks return true and write the error response when the value is refused.
/// Floats that are no ordinary numbers are refused before anything is compared.
Failed check_finite(float value);
Failed check_range_ui4(uint32_t value, uint32_t min, uint32_t max);
Failed check_range_i4(int32_t value, int32_t min, int32_t max);
Failed check_range_fl(float value, float min, float max);
Failed check_min_fl(float value, float min);
/// These give the number of the parameter that sets the limit as information.
Failed check_range_ui4_par(uint16_t limiting_parameter, uint32_t value, uint32_t min, uint32_t max);
Failed check_range_fl_par(uint16_t limiting_parameter, float value, float min, float max);

} // namespace drive_emulation
