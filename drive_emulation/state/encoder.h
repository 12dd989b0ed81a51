#pragma once
// The two encoders of an axis: counter, scaling, home position, filter.

#include <cstdint>

#include "state/parameters.h"
#include "state/position.h"

namespace drive_emulation
{

struct encod_pll
{
    axis_position output;     ///< parameters 756 and 578
    axis_position input;      ///< of the last cycle
    float extrapolation_time; ///< s
    float time_constant;      ///< s
    bool active;

    // Way within the extrapolation time, estimated from the input's steps
    float way;
    float previous_way;
    float k;
    float c;

    // Smoothing
    float w1;
    float w2;
    float g1;
    float g2;
    float d;
};

struct encod_rec;

using encoder_function = void (*)(pxc_axis& axis, encod_rec& encoder);

/// Bits of encod_rec::interface_status.
namespace encoder_status
{
inline constexpr uint32_t life_sign = 1;
inline constexpr uint32_t not_ok = 2;
inline constexpr uint32_t counter_jump = 4;
inline constexpr uint32_t all = 7;
inline constexpr uint32_t filter_active = 0x8000000; ///< the encoder's own error filter is at work
} // namespace encoder_status

struct encod_rec
{
    uint32_t number;           ///< 1 or 2
    uint32_t interface_status; ///< encoder_status bits of this cycle
    uint32_t status_copy;
    uint32_t error_mask; ///< status bits that are errors: all for an interface, none simulated
    int32_t error;       ///< in error, or its units must be computed again
    int32_t not_ready;   ///< 0 once the encoder's check has passed
    bool present;        ///< has an interface, real or simulated
    bool error_reported;

    // Increments
    int32_t increments;            ///< per revolution (109, 289)
    int32_t half_increments;       ///< also the most that a cycle may move
    uint32_t counter_range;        ///< parameters 64225 and 64237; 0 = 2^32
    int32_t revolutions_per_range; ///< of the counter, at least 1
    bool range_has_remainder;
    int32_t absolute_range;         ///< revolutions (887, 888)
    int32_t revolutions;            ///< revolution count
    int32_t position_in_revolution; ///< increments (245, 246)
    int32_t last_position_in_revolution;
    int32_t increments_moved; ///< since the position was computed last
    float carried_increments; ///< fraction of the simulated encoder

    // Reference pulse
    uint32_t mark_counter; ///< counts the reference marks
    uint32_t mark_acknowledged;
    bool mark_seen;        ///< a new mark in this cycle
    int32_t mark_position; ///< in the revolution
    int32_t mark_state;    ///< parameters 369 and 370

    // Units
    int32_t load_units;           ///< units per load revolution (673, 420)
    int32_t load_revolutions;     ///< encoder revolutions per load revolution (674, 421)
    int32_t units_per_revolution; ///< whole units
    int32_t units_remainder;      ///< and the rest, in 1/load_revolutions
    int32_t revolution_units;     ///< units of the revolutions made
    int32_t revolution_remainder;
    int32_t count_direction;      ///< 1 or -1
    int32_t count_direction_code; ///< 0 or 255 (672, 422)
    float units_per_increment;    ///< signed
    float inverse_load_revolutions;
    float units_per_encoder_revolution;
    float increments_per_unit;  ///< signed
    float revolutions_per_unit; ///< signed
    uint16_t scaling_changes;

    axis_position position; ///< parameters 91 and 423
    axis_position offset;   ///< homing offset
    int32_t reference_position;
    int32_t home_valid;   ///< 0 or 1
    uint32_t home_status; ///< 0 or 0x200
    uint16_t homings;
    cycfct_el homing_node; ///< encoder 2 waits for its reference pulse

    encod_pll filter;
    bool simulation;
    encoder_function error_info; ///< enters the encoder's errors into the error list
    encoder_function reload;     ///< takes the position from the interface again
};

/// Returns whether the encoder delivers positions: it has no error, and its units are computed.
inline bool encoder_ready(const encod_rec& encoder) { return encoder.error == 0; }

/// Returns whether the status that was read last from the interface is that of a failed encoder.
inline bool interface_shows_error(const encod_rec& encoder)
{
    return !encoder.simulation && (encoder.status_copy & encoder.error_mask) != 0;
}

} // namespace drive_emulation
