#pragma once
// What an emulated axis exchanges with the NC manager in each cycle: parameter requests and answers, status
// word, monitor values and user data, through the same images as a drive on the network.

#include <cstdint>
#include <span>

#include "emulation_config.h"
#include "parameters/parameter_table.h"

namespace drive_emulation
{

/// Bytes of counter and spare byte in front of the user data's values.
inline constexpr uint32_t user_data_header = 2;

struct frame_images
{
    const output_image* output;
    input_image* input;
    acyc_request_part* mailbox_request;
    acyc_response_part* mailbox_response;
    const uint8_t* todrv_data; ///< u8 counter, u8 spare, values
    uint8_t* frdrv_data;
    uint32_t todrv_length; ///< with its two-byte header
    uint32_t frdrv_length;
    uint32_t todrv_counter; ///< parameter 909: last counter of the data to the drive
    uint32_t command;       ///< parameter 1069: command byte of the request, also starts and triggers traces
};

void pxc_init_com(pxc_axis& axis, const PXC_NcCfg_Axis& configuration);
void pxc_com_cycle_start(pxc_axis& axis);
void pxc_com_cycle_end(pxc_axis& axis);

std::span<const parameter_binding> frame_parameters();

} // namespace drive_emulation
