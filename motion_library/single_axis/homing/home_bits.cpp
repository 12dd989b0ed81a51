/*
 * Wires a BIT block in the drive so that the homed bits of the encoders end up in one value, and
 * tells which bit of it belongs to which encoder, which works only while both follow the same
 * order of sources.
 */
#include "single_axis/homing/home_bits.h"

#include "parameter_ids.h"
#include "user_structure.h"

namespace motion_library
{

namespace
{

constexpr uint8_t drive_with_two_encoders = 12;
constexpr uint16_t gather_bits = 4; ///< mode of the block

struct Sources
{
    uint8_t count;
    uint16_t par_id[4];
};

/// The emulated drive has only its second encoder to tell of.
Sources sources_of(uint8_t drive_type)
{
    if (drive_type == drive_type::emulated)
        return {2, {parid::function_block_constant_zero, parid::encoder2_status_homed}};
    Sources sources = {2,
                       {parid::virtual_encoder_status_home_position_valid,
                        parid::encoder1_status_home_position_valid, parid::encoder2_status_homed,
                        parid::encoder3_status_home_position_valid}};
    // The count cuts the list from its end, so the remaining sources keep their places.
    if (drive_type == drive_with_two_encoders)
        sources.count = 3;
    else if (drive_type <= 1 || drive_type == drive_type::simulated)
        sources.count = 4;
    return sources;
}

} // namespace

void wire_home_bits(ParameterList& list, const DriveBlocks& blocks, uint8_t drive_type)
{
    const Sources sources = sources_of(drive_type);
    for (uint8_t i = 0; i < sources.count; ++i) {
        // One bit of each input goes to this place.
        blocks.set(list, dfx::bit::operand_a1 + i, 1);
        // Input i goes to place i: encoder 2 lands in bit 2, matching the mask 1 << 2 = 4 from
        // home_bit.
        blocks.set(list, dfx::bit::operand_b1 + i, i);
        blocks.set(list, dfx::bit::parid_input1 + i, sources.par_id[i]);
    }
    blocks.set(list, dfx::bit::mode, gather_bits);
}

uint16_t home_bits_parameter(uint16_t instance)
{
    return pool_parameter(dfx::bit::result_value1_ui1, instance);
}

uint8_t home_bit(uint8_t drive_type, uint8_t encoder)
{
    // The emulated drive has encoder 2 as its second source, hence the mask 2 whatever the index.
    return static_cast<uint8_t>(1 << (drive_type == drive_type::emulated ? 1 : encoder));
}

} // namespace motion_library
