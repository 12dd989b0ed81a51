#include "channels/cyclic_data_lists.h"

#include "channels/frame_exchange.h"
#include "controller/stops.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "parameters/error_fifo.h"
#include "parameters/parameter_sources.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr int32_t longest_life_sign_limit = 100000;
constexpr uint32_t life_sign_reported = 0x80000001; // out of reach of the limit: fires once

uint32_t room(uint32_t data_length)
{
    return data_length > user_data_header ? data_length - user_data_header : 0;
}

void no_write(pxc_axis&, const parid_frame*) {}

// --- Data to the drive ---

/// Parameter 234 in the list chooses the record that is sent; written as a parameter it chooses the one to edit.
void online_cyc_frdrv_rec_index(pxc_axis& axis, const parid_frame* frame)
{
    if (frame->u4() < frdrv_records)
        axis.cyclic.frdrv_online = frame->u4();
}

uint32_t todrv_length(const cyclic_data& cyclic)
{
    uint32_t bytes = 0;
    for (const todrv_entry& entry : cyclic.todrv) {
        if (entry.frame.par_id == 0)
            break;
        bytes += value_length(entry.type);
    }
    return bytes;
}

void msg_wr_cyclic_todrv_par_index(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_range_ui4(frame->u4(), 0, todrv_entries - 1))
        axis.cyclic.todrv_index = frame->u4();
}

void msg_wr_cyclic_todrv_parid(pxc_axis& axis, const parid_frame* frame)
{
    cyclic_data& cyclic = axis.cyclic;
    todrv_entry& entry = cyclic.todrv[cyclic.todrv_index];
    const auto par_id = static_cast<uint16_t>(frame->u4());
    if (par_id == 0) {
        entry = {parid_type::none, no_write, {}};
        cyclic.todrv_bytes = todrv_length(cyclic);
        return;
    }
    const resolved_variable target = get_id_ptr_wr(axis, par_id);
    if (target.function == nullptr || value_length(target.type()) == 0) {
        write_error_resp_ui4(error::target_invalid, par_id);
        return;
    }
    const bool selects_record = par_id == parid::cyclic_from_drive_record_index;
    entry.type = target.type();
    entry.function = selects_record ? online_cyc_frdrv_rec_index : target.function;
    entry.frame = {.par_id = par_id, .parameter_index = target.parameter_index, .instance = target.instance};

    const uint32_t bytes = todrv_length(cyclic);
    if (bytes > room(axis.frames.todrv_length)) {
        entry.frame.par_id = 0;
        write_error_resp(error::cyclic_data_too_long);
        return;
    }
    cyclic.todrv_bytes = bytes;
}

// --- Data from the drive ---

void msg_wr_cyc_frdrv_rec_index(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_range_ui4(frame->u4(), 0, frdrv_records - 1))
        axis.cyclic.frdrv_record = frame->u4();
}

void msg_wr_cyclic_frdrv_par_index(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_range_ui4(frame->u4(), 0, frdrv_entries - 1))
        axis.cyclic.frdrv_index = frame->u4();
}

/// System variables change their place at run time, so only record 0 may show them.
bool is_system_variable(uint16_t par_id)
{
    return par_id >= parid::system_variable0 && par_id <= parid::system_variable9;
}

void msg_wr_cyclic_frdrv_parid(pxc_axis& axis, const parid_frame* frame)
{
    cyclic_data& cyclic = axis.cyclic;
    frdrv_entry* record = cyclic.frdrv[cyclic.frdrv_record];
    const uint32_t index = cyclic.frdrv_index;
    const auto par_id = static_cast<uint16_t>(frame->u4());
    if (par_id == 0) {
        record[index] = {&zero_i4, parid_type::none};
        return;
    }
    const resolved_variable source = get_id_ptr_rd(axis, par_id);
    if (source.address == nullptr)
        return;
    if (is_system_variable(par_id) && cyclic.frdrv_record != 0) {
        write_error_resp_ui4(error::source_invalid, par_id);
        return;
    }
    uint32_t bytes = value_length(source.type());
    for (uint32_t k = 0; k < index; k++)
        bytes += value_length(record[k].type);
    if (bytes > room(axis.frames.frdrv_length)) {
        write_error_resp(error::cyclic_data_too_long);
        return;
    }
    record[index] = {source.address, source.type()};
    record[index + 1] = {&zero_i4, parid_type::none};
}

// --- Monitor values ---

void msg_wr_cyclic_mon_par_index(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_range_ui4(frame->u4(), 0, monitor_values - 1))
        axis.cyclic.monitor_index = frame->u4();
}

void msg_wr_cyclic_mon_parid(pxc_axis& axis, const parid_frame* frame)
{
    const auto par_id = static_cast<uint16_t>(frame->u4());
    const resolved_variable source = get_id_ptr_rd(axis, par_id);
    if (source.address == nullptr)
        return;
    if (value_length(source.type()) != 4)
        write_error_resp_ui4(error::source_invalid, par_id);
    else
        axis.cyclic.monitor[axis.cyclic.monitor_index] = static_cast<const uint32_t*>(source.address);
}

// --- Life sign of the data to the drive ---

void todrv_t_ctrl_cyc_fct(pxc_axis& axis, void*)
{
    cyclic_data& cyclic = axis.cyclic;
    if (cyclic.life_sign_counter != axis.frames.todrv_counter) {
        cyclic.life_sign_counter = axis.frames.todrv_counter;
        cyclic.life_sign_elapsed = 0;
    } else if (axis.controller.status == 0) {
        cyclic.life_sign_elapsed = 0;
    } else if (cyclic.life_sign_elapsed != life_sign_reported) {
        cyclic.life_sign_elapsed += pxc.tc_cycle_time_us;
        if (cyclic.life_sign_elapsed >= static_cast<uint32_t>(cyclic.life_sign_limit)) {
            cyclic.life_sign_elapsed = life_sign_reported;
            write_error_fifo(axis, error::cyclic_life_sign_lost);
            init_emergency_reaction(axis, axis.controller.stop.error_ramp);
        }
    }
}

void msg_wr_cyclic_todrv_t_ctrl(pxc_axis& axis, const parid_frame* frame)
{
    cyclic_data& cyclic = axis.cyclic;
    const int32_t limit = frame->i4();
    if (limit == 0) {
        delete_cycfct_el(axis, cyclic.life_sign_node);
    } else {
        if (check_range_i4(limit, static_cast<int32_t>(pxc.tc_cycle_time_us), longest_life_sign_limit))
            return;
        cyclic.life_sign_elapsed = 0;
        enter_cycsysfct(axis, cyclic.life_sign_node, todrv_t_ctrl_cyc_fct, nullptr);
    }
    cyclic.life_sign_limit = limit;
}

} // namespace

void init_cyclic_data(pxc_axis& axis)
{
    cyclic_data& cyclic = axis.cyclic;
    delete_cycfct_el(axis, cyclic.life_sign_node);
    cyclic = {};
    for (todrv_entry& entry : cyclic.todrv)
        entry.function = no_write;
    for (frdrv_entry& entry : cyclic.frdrv[0])
        entry.source = &zero_i4;

    const void* monitored[monitor_values] = {&axis.loop.set_position, &axis.loop.set_speed,
                                             &axis.virtual_axis.profile.output, &axis.virtual_axis.speed};
    for (uint32_t k = 0; k < monitor_values; k++)
        cyclic.monitor[k] = static_cast<const uint32_t*>(monitored[k]);
}

void msg_cyclic_data_todrv(pxc_axis& axis, const uint8_t* values)
{
    for (todrv_entry& entry : axis.cyclic.todrv) {
        if (entry.frame.par_id == 0)
            break;
        values = msg_read_para(entry.type, values, entry.frame.value[0]);
        entry.function(axis, &entry.frame);
    }
}

void msg_cyclic_data_frdrv(pxc_axis& axis, uint8_t* values)
{
    for (const frdrv_entry* entry = axis.cyclic.frdrv[axis.cyclic.frdrv_online];
         entry->type != parid_type::none; entry++)
        values = msg_write_para(entry->type, entry->source, values);
}

std::span<const parameter_binding> cyclic_data_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::cyclic_to_drive_index, AXIS(cyclic.todrv_index), msg_wr_cyclic_todrv_par_index},
        {parid::cyclic_to_drive_parid, no_variable, msg_wr_cyclic_todrv_parid},
        {parid::cyclic_to_drive_life_sign_time, AXIS(cyclic.life_sign_limit), msg_wr_cyclic_todrv_t_ctrl},
        {parid::cyclic_to_drive_count, AXIS(frames.todrv_counter), nullptr},
        {parid::cyclic_from_drive_record_index, AXIS(cyclic.frdrv_record), msg_wr_cyc_frdrv_rec_index},
        {parid::cyclic_from_drive_index, AXIS(cyclic.frdrv_index), msg_wr_cyclic_frdrv_par_index},
        {parid::cyclic_from_drive_parid, no_variable, msg_wr_cyclic_frdrv_parid},
        {parid::cyclic_monitor_index, AXIS(cyclic.monitor_index), msg_wr_cyclic_mon_par_index},
        {parid::cyclic_monitor_parid, no_variable, msg_wr_cyclic_mon_parid},
    };
    return rows;
}

} // namespace drive_emulation
