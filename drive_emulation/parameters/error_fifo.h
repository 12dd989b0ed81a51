#pragma once
// Errors and warnings that an axis reports on its own account. The manager reads them one by one
// (parameter 183, for the virtual axis 632); the status word shows that there are some.

#include <cstdint>

#include "parameters/parameter_message.h"
#include "state/parameters.h"

namespace drive_emulation
{

void write_error_fifo(pxc_axis& axis, uint16_t number);
void write_error_fifo_ui4(pxc_axis& axis, uint16_t number, uint32_t value);
void write_error_fifo_r4(pxc_axis& axis, uint16_t number, float value);
void write_error_fifo_enc(pxc_axis& axis, uint16_t number, uint32_t encoder);
void write_error_fifo_enc_ui4(pxc_axis& axis, uint16_t number, uint32_t encoder, uint32_t value);
/// Takes back what an encoder has reported and nobody has read yet.
void withdraw_encoder_errors(pxc_axis& axis, uint32_t encoder);
void write_error_fifo_ui4_vax1(pxc_axis& axis, uint16_t number, uint32_t value);

void internal_write_error_fifo(pxc_axis& axis, pxc_error_fifo& fifo, uint16_t number, uint32_t value,
                               uint8_t info);
/// Takes the oldest entry into the last_... fields; an empty FIFO gives zeros and clears the status bits.
void read_error_fifo(pxc_axis& axis, pxc_error_fifo& fifo);

} // namespace drive_emulation
