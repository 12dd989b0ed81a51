// VAR: sixteen variables, four of each type. They do nothing in the cycle.

#include "function_blocks/block_type.h"

namespace drive_emulation
{

namespace
{

struct var_block
{
    int32_t i4[4];
    float r4[4];
    int32_t i2[4];
    uint32_t ui1[4];
};
BLOCK_PARAMETER_AT(var_block, ui1, var::variable0_ui1);

// A value frame holds its value extended to a word already.
constexpr write_function var_wr4_fct = stored, var_wr2_fct = stored, var_wrui1_fct = stored;

constexpr auto var_parinfo = []() consteval
{
    namespace place = drive_block::var;
    write_function writers[place::variable3_ui1 + 1] = {};
    std::fill(writers, writers + place::variable0_i2, var_wr4_fct);
    std::fill(writers + place::variable0_i2, writers + place::variable0_ui1, var_wr2_fct);
    std::fill(writers + place::variable0_ui1, std::end(writers), var_wrui1_fct);
    return parinfo(drive_block::Type::var, writers);
}
();

} // namespace

constinit const fctblk_info var_type = block_type<var_block, nullptr, nullptr>(var_parinfo);

} // namespace drive_emulation
