#include "parameters/parameter_message.h"

#include <cfloat>
#include <cstring>

#include "error_numbers.h"

namespace drive_emulation
{

message_context message;

namespace
{

constexpr uint16_t error_response = 0xFFFF; // in place of the parameter number
constexpr uint32_t short_response = 10;     // frame with up to six bytes of data

void msg_write_err_resp_record(uint16_t number, uint32_t info)
{
    std::memcpy(message.response, &error_response, 2);
    std::memcpy(message.response + 2, &number, 2);
    std::memcpy(message.response + 4, &info, 4);
    message.cob_wr_dat_ptr = message.response + 8;
    message.response_length = short_response;
}

bool refuse_r4(uint16_t number, float info)
{
    write_error_resp_r4(number, info);
    return true;
}

} // namespace

void begin_request(uint16_t par_id, const uint8_t* request_data, uint8_t* response)
{
    std::memcpy(response, &par_id, 2);
    message.response = response;
    message.request_data = message.cob_rd_dat_ptr = request_data;
    message.cob_wr_dat_ptr = response + 2;
    message.response_length = short_response;
}

void write_error_resp(uint16_t number) { write_error_resp_ui4(number, 0); }

void write_error_resp_r4(uint16_t number, float info)
{
    write_error_resp_ui4(number, std::bit_cast<uint32_t>(info));
}

void write_error_resp_ui4(uint16_t number, uint32_t info)
{
    message.resp_error_no = number;
    message.resp_error_add_info = info;
    if (message.write_resp_error)
        msg_write_err_resp_record(number, info);
}

Failed refuse(uint16_t number, uint32_t info)
{
    write_error_resp_ui4(number, info);
    return true;
}

Failed check_finite(float value)
{
    const uint32_t bits = std::bit_cast<uint32_t>(value) & 0x7FFFFFFFU;
    const bool denormal = bits != 0 && bits < 0x00800000U;
    return (bits >= 0x7F800000U || denormal) && refuse(error::float_invalid);
}

Failed check_range_ui4(uint32_t value, uint32_t min, uint32_t max)
{
    if (value > max)
        return refuse(error::u4_above_max, max);
    return value < min && refuse(error::u4_below_min, min);
}

Failed check_range_i4(int32_t value, int32_t min, int32_t max)
{
    if (value > max)
        return refuse(error::i4_above_max, static_cast<uint32_t>(max));
    return value < min && refuse(error::i4_below_min, static_cast<uint32_t>(min));
}

Failed check_range_fl(float value, float min, float max)
{
    if (check_finite(value))
        return true;
    if (value > max)
        return refuse_r4(error::r4_above_max, max);
    return value < min && refuse_r4(error::r4_below_min, min);
}

Failed check_min_fl(float value, float min) { return check_range_fl(value, min, FLT_MAX); }

Failed check_range_ui4_par(uint16_t limiting_parameter, uint32_t value, uint32_t min, uint32_t max)
{
    if (value > max)
        return refuse(error::limiting_parameter_exceeded, limiting_parameter);
    return value < min && refuse(error::limiting_parameter_undercut, limiting_parameter);
}

Failed check_range_fl_par(uint16_t limiting_parameter, float value, float min, float max)
{
    if (check_finite(value))
        return true;
    if (value > max)
        return refuse(error::limiting_parameter_exceeded, limiting_parameter);
    return value < min && refuse(error::limiting_parameter_undercut, limiting_parameter);
}

} // namespace drive_emulation
