#include "parameters/function_blocks.h"

#include "error_numbers.h"
#include "state/axis_state.h"
#include "state/module_heap.h"

namespace drive_emulation
{

/// A block type fills its row when it exists; all others are absent.
fctblk_info fctblk_info_tab[function_block_types];

namespace
{

/// type, instance and parameter index that a number names
struct block_address
{
    uint32_t type;
    uint32_t instance;
    uint16_t parameter;
};

block_address decode(uint16_t par_id)
{
    constexpr uint32_t second_half = 0x8400; // instances 8 to 15
    constexpr uint32_t second_half_offset = 0x7800;
    const bool second = par_id >= second_half;
    const uint32_t id = second ? par_id - second_half_offset : par_id;
    return {id >> 9, (id & 7) + (second ? 8 : 0), static_cast<uint16_t>(id >> 3 & 63)};
}

parid_type type_of(const fctblk_parinfo& info)
{
    return static_cast<parid_type>(info.flags >> parid_flag::type_shift & 0x3F);
}

} // namespace

int fctblk_check_parid_axis(pxc_axis& axis, uint16_t par_id, function_block_parameter& result)
{
    const block_address id = decode(par_id);
    if (id.type >= function_block_types || fctblk_info_tab[id.type].parameters == nullptr)
        return 1;
    void* instance = axis.blocks.instance[id.type][id.instance];
    if (instance == nullptr)
        return 2;
    if (id.parameter >= fctblk_info_tab[id.type].parameter_count)
        return 3;
    result = {static_cast<uint32_t*>(instance) + id.parameter,
              &fctblk_info_tab[id.type].parameters[id.parameter], id.parameter, instance};
    return 0;
}

void* fctblk_create(pxc_axis& axis, uint16_t par_id)
{
    const block_address id = decode(par_id);
    if (id.type >= function_block_types || fctblk_info_tab[id.type].parameters == nullptr) {
        write_error_resp(error::value_not_allowed);
        return nullptr;
    }
    void*& instance = axis.blocks.instance[id.type][id.instance];
    if (instance != nullptr)
        return instance;
    const fctblk_info& info = fctblk_info_tab[id.type];
    instance = safe_calloc(1, info.instance_size);
    if (instance == nullptr)
        write_error_resp(error::out_of_drive_memory);
    else
        info.init(axis, instance, {pxc.tc_cycle_time, pxc.inv_tc_cycle_time});
    return instance;
}

void fctblk_para_rd_msg(pxc_axis& axis, uint16_t par_id)
{
    function_block_parameter parameter;
    if (fctblk_check_parid_axis(axis, par_id, parameter) != 0)
        write_error_resp(error::parameter_unknown);
    else if (!(parameter.info->flags & parid_flag::readable))
        write_error_resp(error::parameter_write_only);
    else
        message.cob_wr_dat_ptr =
            msg_write_para(type_of(*parameter.info), parameter.variable, message.cob_wr_dat_ptr);
}

void fctblk_para_wr_msg(pxc_axis& axis, uint16_t par_id)
{
    function_block_parameter parameter;
    if (fctblk_check_parid_axis(axis, par_id, parameter) != 0) {
        write_error_resp(error::parameter_unknown);
        return;
    }
    if (!(parameter.info->flags & parid_flag::writable)) {
        write_error_resp(error::parameter_read_only);
        return;
    }
    parid_frame frame{.par_id = par_id, .parameter_index = parameter.index, .instance = parameter.instance};
    message.cob_rd_dat_ptr = msg_read_para(type_of(*parameter.info), message.cob_rd_dat_ptr, frame.value[0]);
    parameter.info->function(axis, &frame);
}

void msg_wr_function_block_create(pxc_axis& axis, const parid_frame* frame)
{
    fctblk_create(axis, static_cast<uint16_t>(frame->u4()));
}

} // namespace drive_emulation
