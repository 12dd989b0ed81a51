#include "parameters/parameter_sequences.h"

#include <algorithm>
#include <cstring>

#include "error_numbers.h"
#include "parameter_ids.h"
#include "parameters/block_transfer.h"
#include "parameters/error_fifo.h"
#include "state/axis_state.h"
#include "state/module_heap.h"

namespace drive_emulation
{

namespace
{

constexpr uint32_t sequence_count = 10;

// An item is a parameter number and two data words. When a 0 follows where the next number would stand, a third
// data word comes behind it and the item fills twelve bytes.
constexpr int32_t short_item = 6;
constexpr int32_t long_item = 12;

struct sequence_item
{
    uint16_t par_id;
    uint8_t data[8];
    int32_t length;
};

sequence_item next_item(const sequence_runner& runner)
{
    sequence_item item{.length = short_item};
    std::memcpy(&item.par_id, runner.next, 2);
    std::memcpy(item.data, runner.next + 2, static_cast<size_t>(std::clamp(runner.remaining - 2, 0, 4)));
    uint16_t following = 0xFFFF;
    if (runner.remaining > short_item + 1)
        std::memcpy(&following, runner.next + short_item, 2);
    if (following == 0) {
        const int32_t third_word = short_item + 2;
        if (runner.remaining >= third_word + 2)
            std::memcpy(item.data + 4, runner.next + third_word, 2);
        item.length = long_item;
    }
    return item;
}

void stop(pxc_axis& axis, sequence_runner& runner)
{
    runner.running = 0;
    delete_cycfct_el(axis, runner.node);
}

/// One item in each cycle. The write must not touch the answer that the manager waits for, so it has a response
/// of its own.
void wr_para_record_sequ_obj(pxc_axis& axis, void* argument)
{
    auto& runner = *static_cast<sequence_runner*>(argument);
    const sequence_item item = next_item(runner);

    const message_context interrupted = message;
    uint8_t response[mailbox_segment + 2];
    begin_request(item.par_id, item.data, response);
    axis.transfer.segment_length = cyclic_segment;
    msg_wr(axis, item.par_id);
    const uint16_t refused = message.resp_error_no;
    const uint32_t info = message.resp_error_add_info;
    message = interrupted;

    if (refused != 0) {
        internal_write_error_fifo(axis, *runner.errors, error::sequence_write_failed, runner.items, 0);
        internal_write_error_fifo(axis, *runner.errors, refused, info, 0);
        stop(axis, runner);
        axis.status_bits &= ~runner.done_bit;
        return;
    }
    runner.items++;
    runner.next += item.length;
    runner.remaining -= item.length;
    if (runner.remaining <= 0) {
        stop(axis, runner);
        axis.status_bits |= runner.done_bit;
    }
}

void start_par_sequ_obj(pxc_axis& axis, sequence_runner& runner, uint32_t number)
{
    axis.status_bits &= ~runner.done_bit;
    if (check_range_ui4(number, 1, sequence_count))
        return;
    if (runner.running != 0) {
        write_error_resp(error::sequence_running);
        return;
    }
    const parameter_sequence& sequence = axis.sequences.stored[number - 1];
    if (sequence.data == nullptr) {
        write_error_resp(error::sequence_missing);
        return;
    }
    runner.running = number;
    runner.items = 0;
    runner.next = sequence.data;
    runner.remaining = static_cast<int32_t>(sequence.length);
    enter_cycsysfct(axis, runner.node, wr_para_record_sequ_obj, &runner);
}

void msg_wr_cmd_par_sequ_init(pxc_axis& axis, const parid_frame* frame)
{
    start_par_sequ_obj(axis, axis.sequences.axis, frame->u4());
}

void msg_wr_cmd_par_sequ_init_vax1(pxc_axis& axis, const parid_frame* frame)
{
    start_par_sequ_obj(axis, axis.sequences.virtual_axis, frame->u4());
}

void msg_wr_par_sequ_index(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_range_ui4(frame->u4(), 1, sequence_count))
        axis.sequences.index = frame->u4();
}

/// The completed block becomes the stored sequence of the current index; its buffer is taken over.
void download_par_sequ_data(pxc_axis& axis)
{
    parameter_sequences& sequences = axis.sequences;
    block_transfer& transfer = axis.transfer;
    if (sequences.index == sequences.axis.running || sequences.index == sequences.virtual_axis.running) {
        write_error_resp(error::sequence_running);
        return;
    }
    end_upload_of(axis, parid::sequence_data);
    parameter_sequence& sequence = sequences.stored[sequences.index - 1];
    drx_free(sequence.data);
    const auto length = static_cast<uint32_t>(transfer.download_write - transfer.download_buffer);
    sequence = {transfer.download_buffer, length};
    transfer.download_buffer = nullptr;
}

bool is_completion(const pxc_axis& axis) { return axis.transfer.download_par_id != 0; }

void msg_rdwr_par_sequ(pxc_axis& axis, const parid_frame* frame)
{
    if (frame != nullptr) {
        if (is_completion(axis))
            download_par_sequ_data(axis);
        return;
    }
    const parameter_sequence& sequence = axis.sequences.stored[axis.sequences.index - 1];
    if (sequence.data == nullptr)
        write_error_resp(error::upload_data_missing);
    else
        init_upload_parid(axis, nullptr, sequence.length, sequence.data);
}

/// Index and data in one download; index 0 keeps the current one.
void msg_wr_par_sequ_index_data(pxc_axis& axis, const parid_frame* frame)
{
    if (is_completion(axis)) {
        download_par_sequ_data(axis);
        return;
    }
    const uint32_t index = frame->u4();
    if (!check_range_ui4(index, 0, sequence_count) && index != 0)
        axis.sequences.index = index;
}

} // namespace

void init_parseq_first(pxc_axis& axis)
{
    parameter_sequences& sequences = axis.sequences;
    sequences.index = 1;
    sequences.axis.errors = &axis.errors;
    sequences.axis.done_bit = drive_status::SEQUENCE_DONE;
    sequences.virtual_axis.errors = &axis.virtual_errors;
    sequences.virtual_axis.done_bit = drive_status::VAX_SEQUENCE_DONE;
}

std::span<const parameter_binding> sequence_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::sequence_data_index, AXIS(sequences.index), msg_wr_par_sequ_index},
        {parid::sequence_data, no_variable, msg_rdwr_par_sequ},
        {parid::sequence_index_and_data, no_variable, msg_wr_par_sequ_index_data},
        {parid::sequence_init, no_variable, msg_wr_cmd_par_sequ_init},
        {parid::vax_sequence_init, no_variable, msg_wr_cmd_par_sequ_init_vax1},
    };
    return rows;
}

} // namespace drive_emulation
