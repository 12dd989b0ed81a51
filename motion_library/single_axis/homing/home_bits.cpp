#include "single_axis/homing/home_bits.h"

#include "frame/parameter_list.h"
#include "state/drive_block_pool.h"

#include "block_parameter.h"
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
    if (drive_type == drive_with_two_encoders)
        sources.count = 3;
    else if (drive_type <= 1 || drive_type == drive_type::simulated)
        sources.count = 4;
    return sources;
}

/// The pool has the upper eight of the drive's instances.
uint16_t bit_parameter(uint8_t parameter, uint16_t instance)
{
    return block_parameter(drive_block::Type::bit, parameter,
                           static_cast<uint8_t>(pool_instances + instance));
}

} // namespace

void add_home_bits(ParameterList& list, uint8_t drive_type, uint16_t instance)
{
    const Sources sources = sources_of(drive_type);
    list.set(parid::function_block_create, bit_parameter(drive_block::bit::mode, instance));
    for (uint8_t i = 0; i < sources.count; ++i) {
        // One bit of each input goes to this place.
        list.set(bit_parameter(drive_block::bit::operand_a1 + i, instance), uint32_t{1});
        list.set(bit_parameter(drive_block::bit::operand_b1 + i, instance), uint32_t{i});
        list.set(bit_parameter(drive_block::bit::parid_input1 + i, instance), sources.par_id[i]);
    }
    list.set(bit_parameter(drive_block::bit::mode, instance), gather_bits);
}

uint16_t home_bits_parameter(uint16_t instance)
{
    return bit_parameter(drive_block::bit::result_value1_ui1, instance);
}

uint8_t home_bit(uint8_t drive_type, uint8_t encoder)
{
    return static_cast<uint8_t>(1 << (drive_type == drive_type::emulated ? 1 : encoder));
}

} // namespace motion_library
