#pragma once
// The homing of an axis: its parameters and the running procedure.

#include <cstdint>

#include "state/parameters.h"
#include "state/position.h"

namespace drive_emulation
{

/// Bits of parameter 157.
namespace homing_control
{
inline constexpr uint32_t edge_on_negative_side = 1;
inline constexpr uint32_t start_negative = 2;
inline constexpr uint32_t reference_negative = 4;
inline constexpr uint32_t reference_pulse = 8;
inline constexpr uint32_t no_direction_change = 0x10;
inline constexpr uint32_t all = 0x1F;
} // namespace homing_control

enum class homing_phase : uint8_t
{
    idle = 0,
    approach = 1,    ///< towards the switch in the reference direction; after a block: away from it
    back = 2,        ///< over the edge again, or towards the block
    edge = 3,        ///< the edge that counts
    pulse = 4,       ///< the reference pulse that counts
    stopping = 5,    ///< then the position is set
    block_found = 6, ///< stopping at the block
};

struct homing_state
{
    // Parameters
    float reference_pulse_distance; ///< encoder revolutions
    int32_t reference_position;
    float search_speed;
    float trigger_speed;
    float acceleration;
    uint32_t mode;           ///< homing_mode
    uint32_t control;        ///< homing_control
    float blocking_distance; ///< encoder revolutions
    float block_lag_error;
    float stop_lag_error;

    // The running procedure
    homing_phase phase;
    bool moves;            ///< the controller is on, so the axis can be moved
    bool position_pending; ///< the position is set in the next run
    bool end_switch_met;
    bool leaves_switch; ///< the search has begun on the reference switch and not yet met an edge
    bool watches_pulse;
    uint32_t watched_switches; ///< input_bit
    uint32_t switches_seen;
    uint32_t reference_input; ///< the switch whose edges are searched
    int32_t edge_side;        ///< 1 or -1
    int32_t reference_direction;
    float speed;
    axis_position latched;    ///< at the start of the pulse search or at the block
    axis_position correction; ///< shift that sets the position
    float saved_lag_error_stop;
    cycfct_el node;

    bool has(uint32_t control_bit) const { return (control & control_bit) != 0; }
};

} // namespace drive_emulation
