// EVWR: writes the value of its input to a parameter, or gives a command with it, when an event occurs.

#include "function_blocks/block_type.h"

namespace drive_emulation
{

namespace
{

enum class evwr_mode : uint32_t
{
    off,
    on_reaching_level,
    while_at_level,
    on_every_change,
};

struct evwr_block
{
    uint32_t event_par_id;
    uint32_t input_par_id;
    int32_t event_level;
    uint32_t output_par_id;
    evwr_mode mode;

    const int32_t* event;
    int32_t last_event;
    const int32_t* input;
    uint32_t input_flags;
    resolved_variable output;
    parid_type value_type; ///< of the output, or of its first member when it is a record
};
BLOCK_PARAMETER_AT(evwr_block, mode, evwr::mode);
using evwr_write = block_write<evwr_block>;

void evwr_init_fct(evwr_block& block)
{
    block.event = block.input = &zero_i4;
    block.event_level = 1;
    block.mode = evwr_mode::on_reaching_level;
}

/// Returns the input as a request to the output would carry it. A record takes the input's word as it is.
uint32_t converted_input(const evwr_block& block)
{
    const parid_type from = type_in(block.input_flags);
    const parid_type to = block.output.type();
    int32_t word = *block.input;
    if (to == parid_type::f32 && from != parid_type::f32)
        word =
            std::bit_cast<int32_t>(from == parid_type::u32 ? static_cast<float>(static_cast<uint32_t>(word))
                                                           : static_cast<float>(word));
    else if (from == parid_type::f32 && to != parid_type::f32 && to != parid_type::record)
        word = truncate(std::bit_cast<float>(word));

    uint32_t value = 0; // writers rely on values that fit their type
    msg_read_para(block.value_type, reinterpret_cast<const uint8_t*>(&word), value);
    return value;
}

/// Nobody hears of a refusal.
void write_output(pxc_axis& axis, const evwr_block& block)
{
    const parid_frame frame{.par_id = static_cast<uint16_t>(block.output_par_id),
                            .parameter_index = block.output.parameter_index,
                            .value = {converted_input(block)},
                            .instance = block.output.instance};
    block.output.function(axis, &frame);
}

bool is_event(evwr_mode mode, bool changed, bool at_level)
{
    switch (mode) {
    case evwr_mode::on_reaching_level: return changed && at_level;
    case evwr_mode::while_at_level: return at_level;
    default: return changed;
    }
}

void evwr_cycl_fct(pxc_axis& axis, evwr_block& block)
{
    if (block.mode == evwr_mode::off || block.output_par_id == 0)
        return;
    const int32_t event = *block.event;
    const bool changed = event != block.last_event;
    block.last_event = event;
    if (is_event(block.mode, changed, event == block.event_level))
        write_output(axis, block);
}

/// Returns the type of the value that a target takes from the block, or none when it cannot be written this way.
/// A record that announces a data block would interfere with the download that is under way.
parid_type value_type_of(const resolved_variable& target, uint16_t par_id)
{
    if (target.function == nullptr)
        return parid_type::none;
    if (target.type() != parid_type::record)
        return value_length(target.type()) != 0 ? target.type() : parid_type::none;
    const uint16_t* members = record_members(par_id);
    for (int k = 0; k < 4 && members[k] != 0; k++)
        if (find_parameter(members[k])->type() == parid_type::block)
            return parid_type::none;
    return find_parameter(members[0])->type();
}

void evwr_wr_event_parid(evwr_write write) { write.accept_integer_source(write.block.event); }
void evwr_wr_in_parid(evwr_write write)
{
    write.accept_any_source(write.block.input, &write.block.input_flags);
}

void evwr_wr_wr_parid(evwr_write write)
{
    const uint16_t par_id = write.source();
    if (par_id != 0) {
        const resolved_variable target = get_id_ptr_wr(write.axis, par_id);
        const parid_type type = value_type_of(target, par_id);
        if (type == parid_type::none) {
            write_error_resp_ui4(error::target_invalid, par_id);
            return;
        }
        write.block.output = target;
        write.block.value_type = type;
    }
    write.store();
}

void evwr_wr_mode(evwr_write write)
{
    if (write.accept_u4(0, static_cast<uint32_t>(evwr_mode::on_every_change)))
        write.block.last_event = *write.block.event;
}

constexpr write_function evwr_wr_event_level = stored;

constexpr auto evwr_parinfo =
    parinfo(drive_block::Type::evwr, {writer<evwr_wr_event_parid>, writer<evwr_wr_in_parid>,
                                      evwr_wr_event_level, writer<evwr_wr_wr_parid>, writer<evwr_wr_mode>});

} // namespace

constinit const fctblk_info evwr_type = block_type<evwr_block, evwr_init_fct, evwr_cycl_fct>(evwr_parinfo);

} // namespace drive_emulation
