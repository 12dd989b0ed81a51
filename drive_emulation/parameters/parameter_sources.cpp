#include "parameters/parameter_sources.h"

#include "error_numbers.h"
#include "parameter_ids.h"
#include "parameters/function_blocks.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr uint16_t first_block_parameter = 3072;
constexpr uint16_t last_block_parameter = 63487;

resolved_variable no_source(uint16_t par_id)
{
    write_error_resp_ui4(error::source_invalid, par_id);
    return {};
}

/// What a source stands for: some numbers show a parameter of another axis.
struct source_origin
{
    pxc_axis* axis;
    uint16_t par_id;
};

source_origin origin_of(pxc_axis& axis, uint16_t par_id)
{
    switch (par_id) {
    case parid::axis_crosslink_parid:
        return {crosslink_axis(axis), static_cast<uint16_t>(axis.network.crosslink_par_id)};
    case parid::axis_crosslink_encoder1_actual_position:
        return {crosslink_axis(axis), parid::encoder1_actual_position};
    case parid::axis_crosslink_encoder2_actual_position:
        return {crosslink_axis(axis), parid::encoder2_actual_position};
    default: return {&axis, par_id};
    }
}

const int32_t* receive_status(pxc_axis& axis, uint16_t par_id)
{
    static constexpr uint16_t positions[receive_channels] = {
        parid::received_position_master1, parid::received_position_master2, parid::received_position_master3,
        parid::received_position_master4, parid::received_position_master5};
    for (uint32_t k = 0; k < receive_channels; k++)
        if (positions[k] == par_id)
            return &axis.network.receive[k].status;
    return nullptr;
}

/// The error flag behind a position. An encoder's flag starts anew for its user.
const int32_t* error_flag(pxc_axis& axis, uint16_t par_id)
{
    if (encod_rec* encoder = get_encoder_ptr(axis, par_id)) {
        reset_ax_pos_enc_error(axis, par_id);
        return &encoder->error;
    }
    if (par_id == parid::position_controller_actual_position)
        return &axis.encoder[0].error;
    const int32_t* status = receive_status(axis, par_id);
    return status != nullptr ? status : &zero_i4;
}

resolved_variable get_id_ptr_rd_local(pxc_axis& axis, uint16_t par_id)
{
    const source_origin origin = origin_of(axis, par_id);
    if (origin.axis == nullptr || origin.par_id == 0)
        return no_source(par_id);
    const resolved_variable found = get_id_ptr(*origin.axis, origin.par_id);
    const bool usable = found.address != nullptr && (found.flags & parid_flag::readable) &&
                        !(found.flags & parid_flag::read_callback) && value_length(found.type()) != 0;
    return usable ? found : no_source(par_id);
}

/// Returns true when it is refused.
Failed resolve_position(pxc_axis& axis, position_source& source, uint16_t par_id)
{
    if (par_id == 0) {
        source = no_position;
        return false;
    }
    const resolved_variable found = get_id_ptr_rd_local(axis, par_id);
    if (found.address == nullptr)
        return true;
    const auto* units = static_cast<const int32_t*>(found.address);
    if (found.flags & parid_flag::pair) {
        source = {units, &static_cast<const axis_position*>(found.address)->fraction, &zero_i4};
    } else if (found.type() == parid_type::f32) {
        source = {&zero_i4, static_cast<const float*>(found.address), &zero_i4};
    } else if (found.type() == parid_type::byte) {
        return refuse(error::value_not_allowed);
    } else {
        source = {units, &zero_r4, &zero_i4};
    }
    return false;
}

bool inside(uint32_t address, uint32_t bytes, const void* area, uint32_t length)
{
    const uint32_t offset = address - static_cast<uint32_t>(reinterpret_cast<uintptr_t>(area));
    return offset < length && bytes <= length - offset;
}

/// The axis whose record holds the address, or null.
pxc_axis* axis_at(uint32_t address)
{
    for (uint32_t g = 0; g < pxc.group_count; g++)
        for (uint32_t k = 0; k < pxc.groups[g].axis_count; k++)
            if (inside(address, 1, &pxc.groups[g].axes[k], sizeof(pxc_axis)))
                return &pxc.groups[g].axes[k];
    return nullptr;
}

} // namespace

resolved_variable get_id_ptr(pxc_axis& axis, uint16_t par_id)
{
    if (par_id < first_function_block_parid) {
        const parid_entry& row = *find_parameter(par_id);
        if (!row.exists())
            return {};
        return {row.variable(axis), row.flags, row.function, 0, nullptr};
    }
    function_block_parameter parameter;
    if (par_id < first_block_parameter || par_id > last_block_parameter ||
        fctblk_check_parid_axis(axis, par_id, parameter) != 0)
        return {};
    return {parameter.variable, parameter.info->flags, parameter.info->function, parameter.index,
            parameter.instance};
}

resolved_variable get_id_ptr_rd(pxc_axis& axis, uint16_t par_id) { return get_id_ptr_rd_local(axis, par_id); }

resolved_variable get_id_ptr_wr(pxc_axis& axis, uint16_t par_id)
{
    constexpr uint32_t needed = parid_flag::writable | parid_flag::while_on | parid_flag::target;
    const resolved_variable found = get_id_ptr(axis, par_id);
    return (found.flags & needed) == needed ? found : resolved_variable{};
}

Failed get_ax_pos_ptr(pxc_axis& axis, position_source& source, uint16_t par_id)
{
    if (resolve_position(axis, source, par_id))
        return true;
    source.encoder_error = error_flag(axis, par_id);
    return false;
}

Failed get_intflo_ptr(pxc_axis& axis, position_source& source, uint16_t par_id)
{
    if (resolve_position(axis, source, par_id))
        return true;
    reset_ax_pos_enc_error(axis, par_id);
    return false;
}

Failed get_intflo_ptr_noencerr(pxc_axis& axis, position_source& source, uint16_t par_id)
{
    return resolve_position(axis, source, par_id);
}

Failed get_r4_ptr_rd(pxc_axis& axis, const float*& source, uint16_t par_id)
{
    if (par_id == 0) {
        source = &zero_r4;
        return false;
    }
    const resolved_variable found = get_id_ptr_rd_local(axis, par_id);
    if (found.address == nullptr || found.type() != parid_type::f32)
        return refuse(error::source_invalid, par_id);
    source = static_cast<const float*>(found.address);
    return false;
}

Failed get_i4_ptr_rd(pxc_axis& axis, const int32_t*& source, uint16_t par_id)
{
    return check_set_id_ptr_rd(axis, parid_type::f32, par_id, source);
}

Failed check_set_id_ptr_rd(pxc_axis& axis, parid_type refused_type, uint16_t par_id, const int32_t*& source,
                           uint32_t* flags)
{
    resolved_variable found{};
    if (par_id != 0) {
        found = get_id_ptr_rd_local(axis, par_id);
        if (found.address == nullptr || found.type() == refused_type)
            return refuse(error::source_invalid, par_id);
    }
    source = par_id != 0 ? static_cast<const int32_t*>(found.address) : &zero_i4;
    if (flags != nullptr)
        *flags = found.flags;
    return false;
}

encod_rec* get_encoder_ptr(pxc_axis& axis, uint16_t par_id)
{
    switch (par_id) {
    case parid::encoder1_actual_position:
    case parid::encoder1_filtered_actual_position: return &axis.encoder[0];
    case parid::encoder2_actual_position:
    case parid::encoder2_filtered_actual_position: return &axis.encoder[1];
    default: return nullptr;
    }
}

void reset_ax_pos_enc_error(pxc_axis& axis, uint16_t par_id)
{
    // The flag also tells the controller that the encoder is ready, so one that is still failing keeps it.
    encod_rec* encoder = get_encoder_ptr(axis, par_id);
    if (encoder != nullptr && !interface_shows_error(*encoder))
        encoder->error = 0;
}

Failed set_parid_varadr(uint16_t par_id, void* address)
{
    if (address == nullptr || par_id == 0 || par_id >= first_function_block_parid)
        return refuse(error::value_not_allowed);
    parid_entry& row = *find_parameter(par_id);
    if (!row.has(parid_flag::readable) || row.has(parid_flag::of_axis) || value_length(row.type()) == 0)
        return refuse(error::source_invalid, par_id);
    row.address = address;
    return false;
}

bool is_parameter_memory(uint32_t address, uint32_t bytes)
{
    pxc_axis* axis = axis_at(address);
    for (uint16_t par_id = 1; par_id < first_function_block_parid; par_id++) {
        const parid_entry& row = *find_parameter(par_id);
        const bool elsewhere = row.has(parid_flag::of_axis) && axis == nullptr;
        if (elsewhere || row.has(parid_flag::constant) || value_length(row.type()) == 0)
            continue;
        const void* start = row.has(parid_flag::of_axis) ? row.variable(*axis) : row.address;
        const uint32_t width = row.has(parid_flag::pair) ? sizeof(axis_position) : 4;
        if (start != nullptr && inside(address, bytes, start, width))
            return true;
    }
    return false;
}

bool is_traceable_memory(const pxc_axis& axis, uint32_t address, uint32_t bytes)
{
    return inside(address, bytes, &axis, sizeof(axis)) || inside(address, bytes, &pxc, sizeof(pxc));
}

} // namespace drive_emulation
