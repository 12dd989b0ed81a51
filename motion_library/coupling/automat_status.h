/// Cam type, status and state of a slave's automat in one word. A BIT block of the drive packs them, so that they take one
/// cyclic slot and always belong to the same cycle.
#pragma once

#include "coupling/automat_list.h"
#include "frame/drive_block_modes.h"
#include "frame/drive_blocks.h"

namespace motion_library
{

struct AutomatStatus
{
    bool compensates = false;
    uint8_t status = automat_status::stopped;
    uint8_t state = automat_state::end;

    bool runs() const { return status == automat_status::running; }
};

namespace packed_status
{

inline constexpr uint32_t cam_type_mask = 0x01, status_mask = 0x03, state_mask = 0xFF;
inline constexpr uint32_t cam_type_shift = 0, status_shift = 6, state_shift = 8;

// clang-format off
inline constexpr Wire wires[] = {
    {dfx::bit::parid_input1, Slot::automat_actual_cam_type}, {dfx::bit::operand_a1, cam_type_mask}, {dfx::bit::operand_b1, cam_type_shift},
    {dfx::bit::parid_input2, Slot::automat_status},          {dfx::bit::operand_a2, status_mask},   {dfx::bit::operand_b2, status_shift},
    {dfx::bit::parid_input3, Slot::automat_actual_state},    {dfx::bit::operand_a3, state_mask},    {dfx::bit::operand_b3, state_shift},
    {dfx::bit::mode, wiring::pack_inputs}};
// clang-format on

inline constexpr auto word = dfx::bit::result_value1_ui2;

constexpr AutomatStatus unpack(uint16_t packed)
{
    return {.compensates = (packed >> cam_type_shift & cam_type_mask) != 0,
            .status = static_cast<uint8_t>(packed >> status_shift & status_mask),
            .state = static_cast<uint8_t>(packed >> state_shift & state_mask)};
}

} // namespace packed_status
} // namespace motion_library
