#pragma once
// The profile generator: turns a movement command into one set position a cycle. Speeds are kept in units
// per cycle, accelerations in units per cycle squared; parameters carry units/s and units/s^2.
// The axis and its virtual axis own one record each and call the same profile step.

#include <cstdint>

#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_message.h"
#include "position.h"

namespace drive_emulation
{

struct pxc_error_fifo;

/// Speeds in units/s, accelerations in units/s^2.
struct move_para
{
    float v_pos;
    float v_neg;
    float a1_pos; ///< acceleration
    float a2_pos; ///< deceleration
    float a1_neg;
    float a2_neg;
};

/// A delay line of positions.
struct spf_filter
{
    bool active;
    bool filling;
    int16_t length;
    float extrapolation_speed;
    axis_position extrapolated;
    axis_position* current;
    axis_position* end;
    axis_position* buffer; ///< from the module's heap
};

/// Who owns a profile record: which status bits, which error list.
struct profile_owner
{
    pxc_error_fifo* errors;
    uint32_t moving; ///< bits of the status word
    uint32_t target_reached;
    uint32_t event_stop;
    bool virtual_axis;
};

namespace profile_state
{
inline constexpr int32_t stopped = 0;
inline constexpr int32_t moving = 1;
inline constexpr int32_t waiting_for_position = 2;
} // namespace profile_state

/// Bits of the mode in which software end positions are handled.
namespace sw_end_mode
{
inline constexpr int32_t passes_ends = 1;
inline constexpr int32_t stays_at_end = 2;
} // namespace sw_end_mode

struct spf_rec
{
    profile_owner owner;
    const int32_t* target_units; ///< read in each cycle of a positioning or cyclic movement
    const float* target_fraction;
    const float* speed_source; ///< cyclic set speed in units/s
    axis_position output;      ///< the set position, behind the filters
    axis_position absolute_target;
    int32_t state;                 ///< profile_state
    uint16_t move_type;            ///< parameter number of the command
    int32_t speed_override;        ///< 0 to 20000 = 0 to 200 %
    int32_t acceleration_override; ///< 1 to 20000
    int32_t positive_sw_end;
    int32_t negative_sw_end;
    int32_t sw_end_mode;
    float jolt_time; ///< s
    move_para limits;
    move_para basis;
    int32_t basis_target;
    int32_t basis_distance;
    int32_t end_countdown; ///< cycles that the filters still need
    uint8_t target_acceleration_hold;
    bool follow;
    int32_t move_sw_end_mode; ///< in force for the running movement
    move_para current;        ///< parameters of the running movement; v_neg is negative
    float speed_factor;
    float acceleration_factor;
    axis_position internal_target;
    float target_speed;    ///< of the last cycle
    axis_position profile; ///< in front of the filters
    float profile_speed;
    float cycle_a1_pos; ///< per cycle squared, with override
    float cycle_a1_neg;
    float cycle_a2_pos;
    float cycle_a2_neg;
    float cycle_sw_end_a_pos;
    float cycle_sw_end_a_neg;
    float commanded_speed; ///< signed, per cycle
    float commanded_speed_override;
    float output_speed;        ///< per cycle
    float output_acceleration; ///< per cycle squared
    float max_speed;           ///< bounds per cycle
    float min_speed;
    spf_filter jerk_filter;
    axis_position jerk_output;
    double jerk_fraction;
    spf_filter zero_vibration_filter;
    float zero_vibration_time; ///< T2, s
    float zero_vibration_a2;
    int32_t modulo_period;
    int32_t modulo_offset;
    int32_t modulo_direction;
    cycfct_el modulo_node;
    uint32_t movement_active; ///< 0 or 2048, virtual axis 0 or 0x800000
    uint32_t event_start_status;
    const int32_t* event_source;
    const int32_t* event_position_source;
    const float* event_speed_source;
    int32_t event_last_value;
    cycfct_el event_start_node;
    write_function event_command;
    parid_frame event_request;
    uint16_t event_mode;
    bool event_needs_speed;
    bool event_fired;
    cycfct_el stop_event_node;
    int32_t stop_event_time; ///< us left
    uint32_t stop_event_mask;
    const int32_t* cyclic_position_units;
    const float* cyclic_position_fraction;
    const float* cyclic_speed;
};

void init_spf_first(spf_rec& record);
/// One cycle; 1 when the movement has ended in it.
int32_t spf_cycle(pxc_axis& axis, spf_rec& record);
/// Limits a position that bypasses the profile at the software ends; 1 when the end is reached.
int32_t spf_sw_end(pxc_axis& axis, spf_rec& record);

/// The highest speed from which a profile that loses `a` in each cycle stops within `s`.
float spf_vta(float s, float a);
float spf_a_ta2_jolt(float s, float a);
/// The distance still covered when a speed falls by `a` in each cycle.
float invspf_delta_x(float v, float a);
/// The deceleration that stops from `v` exactly within `s`.
float invspf_b_ta(float s, float v);

void init_spf_filter(spf_rec& record, bool with_filters);
void inv_spf_filter_x(axis_position& position, const spf_rec& record, float& speed);
uint16_t init_axlim_t_jolt(pxc_axis& axis, spf_rec& record, float jolt_time);
uint16_t wr_zv_filter_t2(pxc_axis& axis, spf_rec& record, float time);

} // namespace drive_emulation
