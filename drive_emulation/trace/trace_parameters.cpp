#include "error_numbers.h"
#include "parameter_ids.h"
#include "parameters/block_transfer.h"
#include "parameters/parameter_sources.h"
#include "state/axis_state.h"
#include "trace/status_trace.h"
#include "trace_records.h"

namespace drive_emulation
{

namespace
{

constexpr uint16_t first_address_channel = 0xFFDC; ///< stands for the parameter number of an address
constexpr uint32_t last_data_type = 8;

struct trigger_code
{
    uint32_t code;
    trace_condition condition;
};
constexpr trigger_code trigger_codes[] = {
    {trace_trigger::off, {trace_condition::kind::never, false}},
    {trace_trigger::in_window, {trace_condition::kind::in_window, false}},
    {trace_trigger::in_window + trace_trigger::at_entry, {trace_condition::kind::in_window, true}},
    {trace_trigger::out_of_window, {trace_condition::kind::out_of_window, false}},
    {trace_trigger::out_of_window + trace_trigger::at_entry, {trace_condition::kind::out_of_window, true}},
    {trace_trigger::above_window, {trace_condition::kind::above_window, false}},
    {trace_trigger::above_window + trace_trigger::at_entry, {trace_condition::kind::above_window, true}},
    {trace_trigger::below_window, {trace_condition::kind::below_window, false}},
    {trace_trigger::below_window + trace_trigger::at_entry, {trace_condition::kind::below_window, true}},
};

bool check_trace_idle(const pxc_axis& axis)
{
    return axis.trace.status != trace_status::idle && refuse(error::trace_setup_while_recording);
}

/// The variable of a parameter, or null with parameter 0. True when it has none to read.
bool find_source(pxc_axis& axis, uint32_t par_id, const uint32_t*& source, uint32_t& type)
{
    source = nullptr;
    type = 0;
    if (par_id == 0)
        return false;
    const resolved_variable found = get_id_ptr_rd(axis, static_cast<uint16_t>(par_id));
    source = static_cast<const uint32_t*>(found.address);
    type = static_cast<uint32_t>(found.type());
    return source == nullptr;
}

/// An address in the axis or the module's own data; 0 is none.
Failed find_address(const pxc_axis& axis, uint32_t address, const uint32_t*& source)
{
    const bool readable =
        address % sizeof(uint32_t) == 0 && is_traceable_memory(axis, address, sizeof(uint32_t));
    if (address != 0 && !readable)
        return refuse(error::value_not_allowed);
    source = reinterpret_cast<const uint32_t*>(address);
    return false;
}

void set_trigger(status_trace& trace, uint32_t par_id, const uint32_t* source, uint32_t type)
{
    trace.trigger_par_id = par_id;
    trace.trigger_source = source != nullptr ? source : reinterpret_cast<const uint32_t*>(&zero_i4);
    trace.trigger_type = type;
    trace.trace_bit = 0;
}

void trac_wr_trigger_parid(pxc_axis& axis, const parid_frame* frame)
{
    const uint32_t* source;
    uint32_t type;
    if (!check_trace_idle(axis) && !find_source(axis, frame->u4(), source, type))
        set_trigger(axis.trace, frame->u4(), source, type);
}

void trac_wr_trigger_addr(pxc_axis& axis, const parid_frame* frame)
{
    const uint32_t* source;
    if (check_trace_idle(axis) || find_address(axis, frame->u4(), source))
        return;
    // An address is read as it is declared, anything but u32 and f32 with its sign.
    const uint32_t type = axis.trace.data_type;
    const bool unsigned_or_float =
        type == static_cast<uint32_t>(parid_type::u32) || type == static_cast<uint32_t>(parid_type::f32);
    set_trigger(axis.trace, source != nullptr ? first_address_channel : 0, source,
                unsigned_or_float ? type : static_cast<uint32_t>(parid_type::i32));
}

void trac_wr_trigger_event(pxc_axis& axis, const parid_frame* frame)
{
    if (check_trace_idle(axis))
        return;
    status_trace& trace = axis.trace;
    trace.trace_bit = 0;
    for (const trigger_code& known : trigger_codes)
        if (known.code == frame->u4()) {
            trace.trigger_event = known.code;
            trace.configured = known.condition;
            return;
        }
    trace.trigger_event = trace_trigger::off;
    trace.configured = {};
    write_error_resp(error::value_not_allowed);
}

void trac_wr_trigger_threshold(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_trace_idle(axis) && !check_finite(frame->r4()))
        store(axis, frame);
}

void trac_wr_trigger_window(pxc_axis& axis, const parid_frame* frame)
{
    if (check_trace_idle(axis) || check_finite(frame->r4()))
        return;
    if (frame->r4() < 0)
        write_error_resp(error::value_not_allowed);
    else
        store(axis, frame);
}

void trac_wr_test_index(pxc_axis& axis, const parid_frame* frame)
{
    if (check_trace_idle(axis))
        return;
    if (frame->u4() >= trace_channels)
        write_error_resp(error::value_not_allowed);
    else
        store(axis, frame);
}

void set_channel(status_trace& trace, const uint32_t* source, uint16_t par_id, uint32_t type)
{
    trace.sources[trace.channel_index] = source;
    trace.header.channels[trace.channel_index] =
        source != nullptr ? trace_header::channel{par_id, static_cast<uint8_t>(type), 0}
                          : trace_header::channel{};
}

void trac_wr_test_parid(pxc_axis& axis, const parid_frame* frame)
{
    const uint32_t* source;
    uint32_t type;
    if (!check_trace_idle(axis) && !find_source(axis, frame->u4(), source, type))
        set_channel(axis.trace, source, static_cast<uint16_t>(frame->u4()), type);
}

void trac_wr_test_addr(pxc_axis& axis, const parid_frame* frame)
{
    status_trace& trace = axis.trace;
    const uint32_t* source;
    if (!check_trace_idle(axis) && !find_address(axis, frame->u4(), source))
        set_channel(trace, source, static_cast<uint16_t>(first_address_channel + trace.channel_index),
                    trace.data_type);
}

void trac_wr_test_type(pxc_axis& axis, const parid_frame* frame)
{
    if (check_trace_idle(axis))
        return;
    if (frame->u4() > last_data_type)
        write_error_resp(error::value_not_allowed);
    else
        axis.trace.data_type = frame->u4();
}

/// Recording time and sampling time.
void trac_wr_time(pxc_axis& axis, const parid_frame* frame)
{
    if (check_trace_idle(axis) || check_finite(frame->r4()))
        return;
    if (frame->r4() <= epsilon)
        write_error_resp(error::value_not_allowed);
    else
        store(axis, frame);
}

void trac_wr_t_delay(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_trace_idle(axis) && !check_finite(frame->r4()))
        store(axis, frame);
}

void trac_wr_max_datlen(pxc_axis&, const parid_frame*) { write_error_resp(error::parameter_read_only); }

void trac_wr_cmd(pxc_axis& axis, const parid_frame* frame)
{
    switch (frame->u4()) {
    case recorder_command::stop: stop_trace(axis); return;
    case recorder_command::start:
    case recorder_command::start_with_frame:
    case recorder_command::start_and_trigger_with_frame: break;
    default: write_error_resp(error::value_not_allowed); return;
    }
    if (axis.trace.status != trace_status::idle)
        write_error_resp(error::trace_start_while_recording);
    else
        start_trace(axis, frame->u4() != recorder_command::start,
                    frame->u4() == recorder_command::start_and_trigger_with_frame);
}

// --- Upload ---

/// Header, then the ring from its oldest sample to the end, then from its beginning.
void upload_fct(pxc_axis& axis)
{
    status_trace& trace = axis.trace;
    const uint32_t* from = trace.uploads_end ? trace.buffer : trace.buffer + trace.start_word;
    const uint32_t* to =
        trace.uploads_end ? trace.buffer + trace.start_word : trace.buffer + trace.ring_words;
    trace.uploads_end = true;
    axis.transfer.upload_data = reinterpret_cast<const uint8_t*>(from);
    axis.transfer.upload_end = reinterpret_cast<const uint8_t*>(to);
}

void trac_rd_data(pxc_axis& axis, const parid_frame*)
{
    status_trace& trace = axis.trace;
    if (trace.status != trace_status::idle) {
        write_error_resp(error::trace_upload_while_recording);
        return;
    }
    trace.uploads_end = false;
    const uint32_t bytes = trace.header.samples * trace.channels * static_cast<uint32_t>(sizeof(uint32_t));
    init_upload_parid(axis, upload_fct, static_cast<uint32_t>(sizeof(trace_header)) + bytes, &trace.header);
    axis.transfer.upload_end = axis.transfer.upload_data + sizeof(trace_header);
}

} // namespace

std::span<const parameter_binding> trace_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::trace_status, AXIS(trace.status), nullptr},
        {parid::trace_trigger_parid, AXIS(trace.trigger_par_id), trac_wr_trigger_parid},
        {parid::trace_trigger_address, no_variable, trac_wr_trigger_addr},
        {parid::trace_trigger_event, AXIS(trace.trigger_event), trac_wr_trigger_event},
        {parid::trace_trigger_threshold, AXIS(trace.threshold), trac_wr_trigger_threshold},
        {parid::trace_trigger_window, AXIS(trace.window), trac_wr_trigger_window},
        {parid::trace_trigger_delay, AXIS(trace.delay), trac_wr_t_delay},
        {parid::trace_data_index, AXIS(trace.channel_index), trac_wr_test_index},
        {parid::trace_data_parid, no_variable, trac_wr_test_parid},
        {parid::trace_data_address, no_variable, trac_wr_test_addr},
        {parid::trace_data_type, no_variable, trac_wr_test_type},
        {parid::trace_recording_time, AXIS(trace.recording_time), trac_wr_time},
        {parid::trace_sampling_time, AXIS(trace.sampling_time), trac_wr_time},
        {parid::trace_max_length, AXIS(trace.max_length), trac_wr_max_datlen},
        {parid::trace_command, no_variable, trac_wr_cmd},
        {parid::trace_data, no_variable, trac_rd_data},
    };
    return rows;
}

} // namespace drive_emulation
