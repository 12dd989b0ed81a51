/*
 * Keeps the states of five digital inputs and the times of their edges, and lets parameters force
 * them. Forced changes update the state, the status bits and the edge times together, while
 * measured edges arrive through get_trigger_time and stamp_reference_switch. Other code waits for
 * an edge through a pointer to its time word, which set_trig_ts_ptr hands out. From such a time
 * get_trig_latch_pos works out where the axis was.
 */
#include "inputs/digital_inputs.h"

#include "error_numbers.h"
#include "parameter_ids.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

// One bit for each of the five inputs.
constexpr uint32_t all_inputs = 0x1F;

/// Edges of digital inputs that movements and cams can wait for.
namespace trigger_event
{
constexpr uint32_t none = 0;
constexpr uint32_t trigger1_rising = 20;
constexpr uint32_t trigger1_falling = 21;
constexpr uint32_t trigger2_rising = 22;
constexpr uint32_t trigger2_falling = 23;
constexpr uint32_t reference_rising = 106;
constexpr uint32_t reference_falling = 107;
} // namespace trigger_event

// The word must change with every edge, or code that compares it with an earlier copy would miss
// one. A second edge at time 500 is therefore stamped 501.
void stamp(uint32_t& word, uint32_t time) { word = time != word ? time : time + 1; }

void stamp_edge(edge_times& edges, bool rising, uint32_t time)
{
    stamp(rising ? edges.rising : edges.falling, time);
}

// --- Forcing ---

/// A forced input with its edge times; end switches have none.
void force(pxc_axis& axis, uint32_t bit, uint32_t& state, edge_times* edges)
{
    const digital_inputs& inputs = axis.inputs;
    const uint32_t forced = inputs.forced_values & bit;
    // A state holds the input's own bit or 0, not 1 or 0, so it can be compared with the masked
    // value directly. An unchanged state gets no new edge time.
    if (!(inputs.force_enable & bit) || forced == state)
        return;
    state = forced;
    // The inputs have the same bit positions in the status word, so the forced bit can be copied
    // as it is.
    axis.status_bits = (axis.status_bits & ~bit) | forced;
    if (edges != nullptr)
        stamp_edge(*edges, forced != 0, pxc.pctrl_sys_time);
}

// Inputs without their enable bit keep their present state.
void update_forced_dig_input(pxc_axis& axis)
{
    digital_inputs& inputs = axis.inputs;
    force(axis, input_bit::reference_switch, inputs.reference_switch, &inputs.reference_edges);
    force(axis, input_bit::positive_end, inputs.positive_end, nullptr);
    force(axis, input_bit::negative_end, inputs.negative_end, nullptr);
    force(axis, input_bit::trigger1, inputs.trigger1, &inputs.trigger1_edges);
    force(axis, input_bit::trigger2, inputs.trigger2, &inputs.trigger2_edges);
}

// --- Parameters ---

/// Stores a value with one bit for each input; true when it has others.
Failed refuse_or_store_bits(pxc_axis& axis, const parid_frame* frame)
{
    // Any value above 0x1F has a bit that belongs to no input; 0x20 is the first one refused.
    if (frame->u4() > all_inputs)
        return refuse(error::value_not_allowed);
    store(axis, frame);
    return false;
}

void pmod_wr_dig_in_force_enable(pxc_axis& axis, const parid_frame* frame)
{
    // The value must be stored first, because forcing reads both words from the axis.
    if (!refuse_or_store_bits(axis, frame))
        update_forced_dig_input(axis);
}

// Values for inputs that are not enabled are only kept; they take effect when the enable bits are
// written.
void pmod_wr_cmd_dig_in_force(pxc_axis& axis, const parid_frame* frame)
{
    if (!refuse_or_store_bits(axis, frame))
        update_forced_dig_input(axis);
}

void pmod_wr_dig_in_active_level(pxc_axis& axis, const parid_frame* frame)
{
    refuse_or_store_bits(axis, frame);
}

} // namespace

// Each input starts as active high.
void init_pmod_digio_first(pxc_axis& axis) { axis.inputs.active_level = all_inputs; }

void get_trigger_time(pxc_axis& axis, int trigger, int edge, uint32_t time)
{
    digital_inputs& inputs = axis.inputs;
    // Every trigger number other than 1 is taken as trigger 2.
    const uint32_t bit = trigger == 1 ? input_bit::trigger1 : input_bit::trigger2;
    // A forced input ignores its real edges, since force stamps its changes itself.
    if ((inputs.force_enable & bit) || (edge != 0 && edge != 1))
        return;
    const bool active_high = (inputs.active_level & bit) != 0;
    // Edge 0 is the rising one for an active high input. For an active low input the meaning turns
    // round, so edge 1 counts as rising.
    stamp_edge(trigger == 1 ? inputs.trigger1_edges : inputs.trigger2_edges, (edge == 0) == active_high,
               time);
}

// The caller passes the state from before its update; without a change no time is stamped.
void stamp_reference_switch(pxc_axis& axis, uint32_t before)
{
    digital_inputs& inputs = axis.inputs;
    if (inputs.reference_switch != before)
        stamp_edge(inputs.reference_edges, inputs.reference_switch != 0, pxc.pctrl_sys_time);
}

Failed set_trig_ts_ptr(pxc_axis& axis, const uint32_t** stamp, uint32_t event)
{
    const digital_inputs& inputs = axis.inputs;
    const uint32_t* word = nullptr;
    switch (event) {
    case trigger_event::none: break;
    case trigger_event::trigger1_rising: word = &inputs.trigger1_edges.rising; break;
    case trigger_event::trigger1_falling: word = &inputs.trigger1_edges.falling; break;
    case trigger_event::trigger2_rising: word = &inputs.trigger2_edges.rising; break;
    case trigger_event::trigger2_falling: word = &inputs.trigger2_edges.falling; break;
    case trigger_event::reference_rising: word = &inputs.reference_edges.rising; break;
    case trigger_event::reference_falling: word = &inputs.reference_edges.falling; break;
    default: return refuse(error::trigger_event_invalid);
    }
    // A caller may pass null just to check the event. Event 0 yields a null pointer, and a refused
    // event leaves the caller's pointer as it was.
    if (stamp != nullptr)
        *stamp = word;
    return false;
}

int32_t get_trig_latch_pos(const pxc_axis& axis, uint32_t time)
{
    constexpr float us_per_s = 1e6F;
    const position_loop& loop = axis.loop;
    // The signed difference is negative for an edge in the past and stays right when the counter
    // wraps: time 0xFFFFFFF6 seen at 10 gives -20.
    const auto since = static_cast<float>(static_cast<int32_t>(time - pxc.pctrl_sys_time));
    // Assumes constant speed since the edge. At 20000 units per second, an edge 250 microseconds
    // ago lies 5 units back. The fraction is added before truncating so that it can still carry
    // into a whole unit.
    return loop.actual_position.units +
           truncate(loop.actual_position.fraction + loop.actual_speed * since / us_per_s);
}

std::span<const parameter_binding> digital_input_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::input_force_enable, AXIS(inputs.force_enable), pmod_wr_dig_in_force_enable},
        {parid::input_force, AXIS(inputs.forced_values), pmod_wr_cmd_dig_in_force},
        {parid::input_active_level, AXIS(inputs.active_level), pmod_wr_dig_in_active_level},
        {parid::digital_inputs_status_reference_switch, AXIS(inputs.reference_switch), nullptr},
        {parid::digital_inputs_status_positive_end_switch, AXIS(inputs.positive_end), nullptr},
        {parid::digital_inputs_status_negative_end_switch, AXIS(inputs.negative_end), nullptr},
        {parid::digital_inputs_status_trigger1, AXIS(inputs.trigger1), nullptr},
        {parid::digital_inputs_status_trigger2, AXIS(inputs.trigger2), nullptr},
        {parid::digital_inputs_time_rising_edge_trigger1, AXIS(inputs.trigger1_edges.rising), nullptr},
        {parid::digital_inputs_time_falling_edge_trigger1, AXIS(inputs.trigger1_edges.falling), nullptr},
        {parid::digital_inputs_time_rising_edge_trigger2, AXIS(inputs.trigger2_edges.rising), nullptr},
        {parid::digital_inputs_time_falling_edge_trigger2, AXIS(inputs.trigger2_edges.falling), nullptr},
    };
    return rows;
}

} // namespace drive_emulation
