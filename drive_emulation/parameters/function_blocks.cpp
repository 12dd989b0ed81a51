#include "parameters/function_blocks.h"

#include <cstring>
#include <memory>

#include "error_numbers.h"
#include "parameters/block_transfer.h"
#include "state/axis_state.h"
#include "state/module_heap.h"

namespace drive_emulation
{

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

parid_type type_of(const fctblk_parinfo& info) { return type_in(info.flags); }

/// A data block of a function block is transferred like one of the axis.
parid_entry row_of(const fctblk_parinfo& info) { return {.function = info.function, .flags = info.flags}; }

const fctblk_info* info_of(const block_address& id)
{
    return id.type < function_block_types ? fctblk_info_tab[id.type] : nullptr;
}

/// The heap aligns to words, and blocks hold doubles.
function_block* allocate_block(uint32_t instance_size)
{
    const size_t needed = sizeof(function_block) + instance_size;
    size_t size = needed + alignof(function_block);
    void* memory = safe_calloc(1, size);
    if (memory == nullptr)
        return nullptr;
    return static_cast<function_block*>(std::align(alignof(function_block), needed, memory, size));
}

void start_block(pxc_axis& axis, function_block& block, const fctblk_info& info)
{
    std::memset(block.data(), 0, info.instance_size);
    block.exists = true;
    if (info.init != nullptr)
        info.init(axis, block.data());
    if (info.cycle != nullptr)
        enter_cycfbfct(axis, block.node, info.cycle, block.data());
}

void end_block(pxc_axis& axis, function_block& block, const fctblk_info& info)
{
    delete_cycfct_el(axis, block.node);
    if (info.release != nullptr)
        info.release(axis, block.data());
    block.exists = false;
}

} // namespace

int fctblk_check_parid_axis(pxc_axis& axis, uint16_t par_id, function_block_parameter& result)
{
    const block_address id = decode(par_id);
    const fctblk_info* info = info_of(id);
    if (info == nullptr)
        return 1;
    function_block* block = axis.blocks.instance[id.type][id.instance];
    if (block == nullptr || !block->exists)
        return 2;
    if (id.parameter >= info->parameter_count)
        return 3;
    result = {static_cast<uint32_t*>(block->data()) + id.parameter, &info->parameters[id.parameter],
              id.parameter, block->data()};
    return 0;
}

void* fctblk_create(pxc_axis& axis, uint16_t par_id)
{
    const block_address id = decode(par_id);
    const fctblk_info* info = info_of(id);
    if (info == nullptr) {
        write_error_resp(error::value_not_allowed);
        return nullptr;
    }
    function_block*& block = axis.blocks.instance[id.type][id.instance];
    if (block == nullptr)
        block = allocate_block(info->instance_size);
    if (block == nullptr) {
        write_error_resp(error::out_of_drive_memory);
        return nullptr;
    }
    if (!block->exists)
        start_block(axis, *block, *info);
    return block->data();
}

void end_function_blocks(pxc_axis& axis)
{
    for (uint32_t type = 0; type < function_block_types; type++)
        for (function_block* block : axis.blocks.instance[type])
            if (block != nullptr && block->exists)
                end_block(axis, *block, *fctblk_info_tab[type]);
}

void fctblk_para_rd_msg(pxc_axis& axis, uint16_t par_id)
{
    function_block_parameter parameter;
    if (fctblk_check_parid_axis(axis, par_id, parameter) != 0)
        write_error_resp(error::parameter_unknown);
    else if (!(parameter.info->flags & parid_flag::readable))
        write_error_resp(error::parameter_write_only);
    else if (type_of(*parameter.info) == parid_type::block)
        start_upload(axis, row_of(*parameter.info), par_id);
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
    if (axis.transfer.final_write) { // the request holds the last segment, not a value
        parameter.info->function(axis, &frame);
        return;
    }
    message.cob_rd_dat_ptr = msg_read_para(type_of(*parameter.info), message.cob_rd_dat_ptr, frame.value[0]);
    if (type_of(*parameter.info) == parid_type::block)
        init_dat_block_download(axis, row_of(*parameter.info), frame.value[0], frame);
    else
        parameter.info->function(axis, &frame);
}

void msg_wr_function_block_create(pxc_axis& axis, const parid_frame* frame)
{
    fctblk_create(axis, static_cast<uint16_t>(frame->u4()));
}

} // namespace drive_emulation
