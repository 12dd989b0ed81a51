#pragma once
// Function blocks that run inside the drive: up to 16 instances of each type, created by a command and wired
// by parameter numbers. The block types themselves enter themselves into fctblk_info_tab.

#include <cstdint>

#include "parameters/parameter_table.h"

namespace drive_emulation
{

inline constexpr uint32_t function_block_types = 30;
inline constexpr uint32_t function_block_instances = 16;

/// One parameter of a type; the value is the 32-bit word at instance data + 4 x index.
struct fctblk_parinfo
{
    write_function function;
    uint32_t flags; ///< parid_flag
};

struct cycle_times
{
    float cycle_time; ///< s
    float inverse;
};

struct fctblk_info
{
    const fctblk_parinfo* parameters; ///< null = no such type
    void (*init)(pxc_axis& axis, void* instance, const cycle_times& times);
    uint32_t parameter_count;
    uint32_t instance_size; ///< bytes
};
extern fctblk_info fctblk_info_tab[function_block_types];

struct function_block_table
{
    void* instance[function_block_types][function_block_instances];
};

struct function_block_parameter
{
    uint32_t* variable;
    const fctblk_parinfo* info;
    uint16_t index;
    void* instance;
};

/// 0 found, 1 no such type, 2 no such instance, 3 no such parameter.
int fctblk_check_parid_axis(pxc_axis& axis, uint16_t par_id, function_block_parameter& result);
/// The instance that the number names, created when it is missing; null and a response error when refused.
void* fctblk_create(pxc_axis& axis, uint16_t par_id);
void fctblk_para_rd_msg(pxc_axis& axis, uint16_t par_id);
void fctblk_para_wr_msg(pxc_axis& axis, uint16_t par_id);

void msg_wr_function_block_create(pxc_axis& axis, const parid_frame* frame);

} // namespace drive_emulation
