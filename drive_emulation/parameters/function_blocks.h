#pragma once
// Function blocks that run inside the drive: up to 16 instances of each type, created by a command and wired
// by parameter numbers. This is their frame: creation, end and parameter access. The types are in function_blocks/.

#include <array>
#include <cstdint>

#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_table.h"
#include "state/parameters.h"

namespace drive_emulation
{

/// One parameter of a type; the value is the 32-bit word at instance data + 4 x index.
struct fctblk_parinfo
{
    write_function function;
    uint32_t flags; ///< parid_flag
};

/// One type of block. Its functions get the data of an instance; each may be null.
struct fctblk_info
{
    const fctblk_parinfo* parameters;
    uint32_t parameter_count;
    uint32_t instance_size;  ///< bytes
    cyclic_function init;    ///< sets what does not start at zero
    cyclic_function cycle;   ///< runs in every cycle, in the order in which the blocks were created
    cyclic_function release; ///< gives back what the instance has taken
};

/// The types by their numbers; null = no such type.
extern const std::array<const fctblk_info*, function_block_types> fctblk_info_tab;

/// What the frame keeps of an instance; the instance's data follow directly. The memory is never given back,
/// because sources may point into it.
struct alignas(8) function_block
{
    cycfct_el node;
    bool exists; ///< false after a reset of the drive, until the block is created again

    void* data() { return this + 1; }
    static function_block& of(void* data) { return static_cast<function_block*>(data)[-1]; }
};

struct function_block_parameter
{
    uint32_t* variable;
    const fctblk_parinfo* info;
    uint16_t index;
    void* instance;
};

/// Looks a parameter up. Returns 0 when it is found, else 1 for no such type, 2 for no such instance, 3 for no such
/// parameter.
int fctblk_check_parid_axis(pxc_axis& axis, uint16_t par_id, function_block_parameter& result);
/// Returns the instance that the number names, and creates it when it is missing. Returns null and writes a response
/// error when refused.
void* fctblk_create(pxc_axis& axis, uint16_t par_id);
/// Ends all blocks of the axis. Their results keep their last values for those who still read them.
void end_function_blocks(pxc_axis& axis);
void fctblk_para_rd_msg(pxc_axis& axis, uint16_t par_id);
void fctblk_para_wr_msg(pxc_axis& axis, uint16_t par_id);

void msg_wr_function_block_create(pxc_axis& axis, const parid_frame* frame);

} // namespace drive_emulation
