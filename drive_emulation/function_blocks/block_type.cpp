/*
 * Holds the table that leads from a type number to the description of that block type, and the
 * checked writes from which the types build their writers. A write goes from an accept function
 * through a check into store_unless, and reaches the record only when the check has not failed.
 * The functions for sources also hand the block's pointer to the lookup, so that the cycle can
 * read the variable without searching for its number again.
 */
#include "function_blocks/block_type.h"

#include <cstring>

namespace drive_emulation
{

// Entries are placed by type number, so their order in the list does not matter. A number that is
// not listed keeps a null pointer.
constinit const std::array<const fctblk_info*, function_block_types> fctblk_info_tab = [] {
    using drive_block::Type;
    const std::pair<Type, const fctblk_info*> types[] = {
        {Type::logic, &logic_type}, {Type::arith, &arith_type}, {Type::var, &var_type},
        {Type::evwr, &evwr_type},   {Type::cmp, &cmp_type},     {Type::delay, &delay_type},
        {Type::pid, &pid_type},     {Type::ipl, &ipl_type},     {Type::varith, &varith_type},
        {Type::latch, &latch_type}, {Type::eprom, &eprom_type}, {Type::camcon, &camcon_type},
        {Type::mux, &mux_type},     {Type::fifo, &fifo_type},   {Type::minmax, &minmax_type},
        {Type::bit, &bit_type},     {Type::count, &count_type}, {Type::filter, &filter_type},
        {Type::mpgen, &mpgen_type}, {Type::curve, &curve_type},
    };
    std::array<const fctblk_info*, function_block_types> table{};
    for (const auto& [type, info] : types)
        table[static_cast<uint8_t>(type)] = info;
    return table;
}();

void parameter_write::store() const
{
    // The record starts with one word per parameter, so the index counts words: index 3 lands at
    // byte 12. The bits are copied as they came, which serves integers and f32 alike.
    std::memcpy(static_cast<uint32_t*>(frame_.instance) + index(), frame_.value, sizeof(uint32_t));
}

bool parameter_write::store_unless(Failed refused) const
{
    if (!refused)
        store();
    return !refused;
}

bool parameter_write::accept_u4(uint32_t min, uint32_t max) const
{
    return store_unless(check_range_ui4(u4(), min, max));
}

bool parameter_write::accept_i4(int32_t min, int32_t max) const
{
    return store_unless(check_range_i4(i4(), min, max));
}

bool parameter_write::accept_r4(float min, float max) const
{
    return store_unless(check_range_fl(r4(), min, max));
}

bool parameter_write::accept_finite() const { return store_unless(check_finite(r4())); }

bool parameter_write::accept_if(bool allowed) const
{
    // The && keeps refuse from running, and from writing an error response, when the value is
    // allowed.
    return store_unless(!allowed && refuse(error::value_not_allowed));
}

bool parameter_write::accept_one_of(std::initializer_list<uint32_t> values) const
{
    return accept_if(std::ranges::find(values, u4()) != values.end());
}

bool parameter_write::accept_pair_source(position_source& input) const
{
    return store_unless(get_intflo_ptr_noencerr(axis, input, source()));
}

bool parameter_write::accept_integer_source(const int32_t*& input) const
{
    return store_unless(get_i4_ptr_rd(axis, input, source()));
}

bool parameter_write::accept_r4_source(const float*& input) const
{
    return store_unless(get_r4_ptr_rd(axis, input, source()));
}

bool parameter_write::accept_any_source(const int32_t*& input, uint32_t* flags) const
{
    return store_unless(check_set_id_ptr_rd(axis, parid_type::none, source(), input, flags));
}

} // namespace drive_emulation
