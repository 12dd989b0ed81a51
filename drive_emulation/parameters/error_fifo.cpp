#include "parameters/error_fifo.h"

#include <bit>

#include "error_numbers.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr uint16_t warning_bit = 0x8000;
constexpr uint16_t fifo_size = 16;
constexpr uint32_t first_encoder_info = 16; ///< an entry's info names the encoder

uint16_t next(uint16_t index) { return (index + 1) % fifo_size; }

void clear_error_fifo(pxc_axis& axis, pxc_error_fifo& fifo)
{
    fifo.read_index = fifo.write_index;
    fifo.overflow = false;
    fifo.errors = fifo.warnings = 0;
    fifo.error_status = fifo.warning_status = 0;
    fifo.last_info = fifo.last_number = fifo.last_value = 0;
    axis.status_bits &= ~(fifo.error_mask | fifo.warning_mask);
}

} // namespace

void internal_write_error_fifo(pxc_axis& axis, pxc_error_fifo& fifo, uint16_t number, uint32_t value,
                               uint8_t info)
{
    if (fifo.overflow)
        return;
    if (next(fifo.write_index) == fifo.read_index) {
        fifo.overflow = true;
        number = error::error_fifo_overflow;
    }
    fifo.entries[fifo.write_index] = {number, info, value};
    fifo.write_index = next(fifo.write_index);

    // Counted by what is stored: the overflow entry counts as an error even when a warning caused it.
    if (number & warning_bit) {
        fifo.warnings++;
        fifo.warning_status = fifo.warning_mask;
        axis.status_bits |= fifo.warning_mask;
    } else {
        fifo.errors++;
        fifo.error_status = fifo.error_mask;
        axis.status_bits |= fifo.error_mask;
    }
}

void read_error_fifo(pxc_axis& axis, pxc_error_fifo& fifo)
{
    if (fifo.read_index == fifo.write_index && !fifo.overflow) {
        clear_error_fifo(axis, fifo);
        return;
    }
    const pxc_error_fifo::entry& entry = fifo.entries[fifo.read_index];
    fifo.last_info = entry.info;
    fifo.last_number = entry.number;
    fifo.last_value = entry.value;
    fifo.read_index = next(fifo.read_index);
    fifo.overflow = false;

    const bool warning = entry.number & warning_bit;
    int16_t& count = warning ? fifo.warnings : fifo.errors;
    if (count > 1) {
        count--;
        return;
    }
    count = 0;
    (warning ? fifo.warning_status : fifo.error_status) = 0;
    axis.status_bits &= ~(warning ? fifo.warning_mask : fifo.error_mask);
}

void write_error_fifo(pxc_axis& axis, uint16_t number)
{
    internal_write_error_fifo(axis, axis.errors, number, 0, 0);
}

void write_error_fifo_ui4(pxc_axis& axis, uint16_t number, uint32_t value)
{
    internal_write_error_fifo(axis, axis.errors, number, value, 0);
}

void write_error_fifo_r4(pxc_axis& axis, uint16_t number, float value)
{
    internal_write_error_fifo(axis, axis.errors, number, std::bit_cast<uint32_t>(value), 0);
}

void write_error_fifo_enc(pxc_axis& axis, uint16_t number, uint32_t encoder)
{
    write_error_fifo_enc_ui4(axis, number, encoder, encoder & 0xFF);
}

void write_error_fifo_enc_ui4(pxc_axis& axis, uint16_t number, uint32_t encoder, uint32_t value)
{
    internal_write_error_fifo(axis, axis.errors, number, value,
                              static_cast<uint8_t>(encoder + first_encoder_info));
}

void withdraw_encoder_errors(pxc_axis& axis, uint32_t encoder)
{
    const pxc_error_fifo before = axis.errors;
    clear_error_fifo(axis, axis.errors);
    uint16_t index = before.read_index;
    for (int left = before.errors + before.warnings; left > 0; left--, index = next(index)) {
        const pxc_error_fifo::entry& entry = before.entries[index];
        if (entry.info != encoder + first_encoder_info)
            internal_write_error_fifo(axis, axis.errors, entry.number, entry.value, entry.info);
    }
}

void write_error_fifo_ui4_vax1(pxc_axis& axis, uint16_t number, uint32_t value)
{
    internal_write_error_fifo(axis, axis.virtual_errors, number, value, 0);
}

} // namespace drive_emulation
