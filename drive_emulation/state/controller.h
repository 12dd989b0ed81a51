#pragma once
// The controller of an axis, its stops and its holding brake.

#include <cstdint>

#include "state/parameters.h"

namespace drive_emulation
{

/// Which deceleration a stop takes (174, 197, 1193).
namespace stop_ramp
{
inline constexpr uint32_t given = 0;       // by the stop command itself
inline constexpr uint32_t basis = 10;      // of the basis movements, at full rate at once
inline constexpr uint32_t basis_jolt = 11; // the same with jolt time
inline constexpr uint32_t limit = 20;      // limit value, at full rate at once
inline constexpr uint32_t limit_jolt = 21;
inline constexpr uint32_t quickstop_jolt = 22;
inline constexpr uint32_t power_off = 50; // the controller goes off at once
} // namespace stop_ramp

/// A stop that nobody has asked for shows in the status word as a drive event.
enum class stop_cause : uint8_t
{
    drive_event,
    command,
};

struct stop_configuration
{
    uint32_t ramp;
    uint32_t controller_stays_on;
};

struct stop_state
{
    // Parameters
    stop_configuration configurations[4];
    uint32_t edited; ///< 173: index of the configuration that 174 and 175 show
    stop_configuration shown;
    uint32_t command_index;    ///< 171
    uint32_t error_ramp;       ///< 197
    uint32_t quickstop_ramp;   ///< 1193
    float quickstop_jolt_time; ///< 1618, s
    uint32_t quickstop_input;  ///< 583: its input_bit, or 0
    float end_time;            ///< 800, s

    uint32_t quickstop_last; ///< the state of that input
    cycfct_el quickstop_node;

    // The stop in progress
    uint32_t ramp;
    bool off_afterwards;
    bool output_ramp; ///< the output stage's ramp runs
    bool decelerated;
    bool settled;
    bool positive; ///< direction
    bool finished;
    float given_deceleration; ///< of a stop with ramp 0, per cycle squared
    float max_deceleration;   ///< per cycle squared
    float deceleration_rate;  ///< per cycle cubed
    int32_t settle_cycles;
    int32_t end_cycles;
    float previous_speed; ///< actual speed, units/s
    float filtered_acceleration;
};

enum class controller_phase : uint32_t
{
    off = 0,
    switching_off = 1, ///< waits for the brake to engage
    stopping = 2,
    switching_on = 3,
    on = 5,
};

enum class switch_on_step : uint8_t
{
    power_stage = 1,
    brake_release = 2,
};

struct controller
{
    controller_phase phase; ///< 1413
    uint32_t status;        ///< 465: 256 while on
    uint32_t drive_ready;   ///< 471: 0x80000 while no error flag is set
    uint32_t errors;        ///< controller_error
    bool encoder_supervision;
    switch_on_step on_step;
    int32_t switch_on_cycles; ///< left until the power stage must be ready
    void (*cycle)(pxc_axis& axis);
    stop_state stop;
};

struct holding_brake
{
    uint32_t mode;
    uint32_t output;      ///< 1 = released
    uint32_t state;       ///< 0 engaged, 4 released
    uint32_t status;      ///< output | state
    float engaging_delay; ///< s
    float release_delay;  ///< s
    uint32_t engage_cycles;
    uint32_t release_cycles;
    cycfct_el node;
};

} // namespace drive_emulation
