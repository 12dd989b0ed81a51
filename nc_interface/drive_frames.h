#pragma once

// Frames between the manager and a drive channel, real or emulated.

#include <cstdint>

/// Answers of a drive that report an error have this parameter number.
inline constexpr uint16_t par_id_of_error_answer = 0xFFFF;

/// The codes and bits of cyc_par_chan.command; a response repeats them.
namespace cyclic_command
{
inline constexpr uint8_t read = 0;
inline constexpr uint8_t write = 1;
inline constexpr uint8_t code_mask = 0x3F;
inline constexpr uint8_t trace_start = 0x40;
inline constexpr uint8_t trace_trigger = 0x80;
} // namespace cyclic_command

/// Cyclic parameter channel: request in the output image, response in the input image.
struct cyc_par_chan
{
    uint16_t par_id; ///< in a response 0xFFFF = error answer
    uint8_t data[8]; ///< value; error answer: u16 number at 0, u32 info at 2, not aligned
    /// Bits 0 to 5: 0 read, 1 write; bit 6 trace start, bit 7 trace trigger. A response repeats it.
    uint8_t command;
    uint8_t sequence; ///< written last; equal in request and response = answered
};
static_assert(sizeof(cyc_par_chan) == 12);

/// A position with its fraction, or a position with its speed.
struct position_pair
{
    int32_t position; ///< du
    float fraction;   ///< fraction of the position, du; in monitor data the speed in du/s
};
static_assert(sizeof(position_pair) == 8);

/// Cyclic frame from the manager to one drive channel.
struct output_image
{
    cyc_par_chan request;
    uint8_t user_data[20]; ///< cyclic data of the library: u8 counter, u8 spare, values
};
static_assert(sizeof(output_image) == 32);

/// Cyclic frame from one drive channel to the manager.
struct input_image
{
    cyc_par_chan response;
    uint32_t status_word;            ///< see drive_status
    position_pair monitor[2];        ///< axis, virtual axis
    uint8_t user_data[20];           ///< cyclic data for the library: u8 answered counter, u8 spare, values
    position_pair drive_to_drive[3]; ///< values for other drives, send channels 1 to 3 (P484, P485, P494)
};
static_assert(sizeof(input_image) == 76);

/// Acyclic parameter frame; its length is that of the data + 4.
struct acyc_par_frame
{
    uint8_t sequence;  ///< one counter per node
    uint8_t command;   ///< 0 read, 1 write, + 16 x channel
    uint16_t par_id;   ///< in a response 0xFFFF = error answer
    uint8_t data[252]; ///< value; error answer: u16 number at 0, u32 info at 2, not aligned
};
static_assert(sizeof(acyc_par_frame) == 256);

/// The values of acyc_par_frame.command; 16 x channel is added.
namespace acyclic_command
{
inline constexpr uint8_t read = 0;
inline constexpr uint8_t write = 1;
inline constexpr uint8_t per_channel = 16;
} // namespace acyclic_command

/// First half of the mailbox: from the manager to the emulation.
struct acyc_request_part
{
    uint32_t pending;        ///< the manager sets it, the emulation clears it
    uint32_t request_length; ///< bytes of the frame
    acyc_par_frame request;
};
static_assert(sizeof(acyc_request_part) == 264);

/// Second half of the mailbox: from the emulation to the manager.
struct acyc_response_part
{
    uint32_t ready; ///< the emulation sets it last, the manager clears it when it has read the frame
    uint32_t response_length; ///< bytes of the frame
    acyc_par_frame response;
};
static_assert(sizeof(acyc_response_part) == 264);

/// Stands in for the acyclic channel of an emulated drive. The emulation gets the address of each half.
struct PXC_AcycMailbox : acyc_request_part, acyc_response_part
{};
static_assert(sizeof(PXC_AcycMailbox) == 528);
