/*
 * Turns trigger edges, grid points and parameter changes into bits of the event status, and keeps
 * the positions at which they happened. The masks of a state are derived first;
 * start_watching_events then takes the present inputs as seen, and watch_events looks at triggers
 * and grid in each cycle. Parameters have cyclic functions of their own. All of them report
 * through raise_events, which adds the conjunction. The functions at the end read the latched
 * positions back. Watching needs an actual state and a source for the slave latch.
 */
#include "cam/automat_events.h"

#include <cmath>
#include <optional>

#include "state/emulation.h"

namespace drive_emulation
{

namespace
{

constexpr uint32_t both_triggers = event_bit(event_type::trigger1) | event_bit(event_type::trigger2);

const master_slot& grid_master(const camaut_rec& automat)
{
    return automat.masters[automat.states[automat_state::base].master_slot];
}

/// Returns which of the `count` types from `first` on a type is.
std::optional<uint32_t> index_among(event_type type, event_type first, uint32_t count)
{
    // A type before `first` wraps round to a huge unsigned number, so one comparison refuses both
    // sides.
    const uint32_t index = static_cast<uint32_t>(type) - static_cast<uint32_t>(first);
    return index < count ? std::optional(index) : std::nullopt;
}

/// Master and slave are taken back to the time of the edge, at the speeds of the last cycle.
inline void watch_trigger(camaut_rec& automat, uint32_t index)
{
    trigger_latch& latch = automat.triggers[index];
    const uint32_t stamp = *automat.state->trigger_stamp[index];
    if (stamp == latch.last_stamp)
        return;
    latch.last_stamp = stamp;
    raise_events(automat, event_bit(nth(event_type::trigger1, index)));

    // The cast makes the difference signed, so an edge before the system time counts back. With a
    // cycle of 1000 us, a time of -250 and a travel of 400, the master is latched 100 units behind
    // its position.
    const double time = static_cast<int32_t>(stamp - pxc.pctrl_sys_time) + latch.delay;
    const int32_t slave = *automat.slave_latch;
    latch.master = static_cast<int32_t>(automat.master().position.units) +
                   truncate(automat.master().travel * time / pxc.tc_cycle_time_us);
    // The slave's speed is its way since the last cycle. That is why watch_events renews
    // last_slave_latch only after both triggers.
    latch.slave = slave + truncate((slave - automat.last_slave_latch) * time / pxc.tc_cycle_time_us);
}

/// Returns the point of the grid that the master will reach next. A master may pass many in a cycle: those that it
/// had passed at the last test are left out.
long_position next_grid_point(const interval_grid& grid)
{
    const long_position way = grid.last_tested - grid.start;
    // A negative fraction means that the last whole unit is not complete, hence one less. With an
    // interval of 1000, a start of 0 and a last test at 2500, two points are passed and the next
    // is 3000.
    const int64_t passed = way.units - (way.fraction < 0);
    const int64_t intervals = grid.is_new || passed < grid.interval() ? 1 : passed / grid.interval() + 1;
    return {grid.start.units + intervals * grid.interval(), grid.start.fraction};
}

// Waits for one record at a time: record 0 is the next grid point, the others are distances from
// the point reached last. A call raises at most one event; the next record has its turn in the
// next cycle.
void watch_grid(camaut_rec& automat)
{
    interval_grid& grid = automat.grid;
    const long_position master = grid_master(automat).position;
    const interval_grid::record& record = grid.records[grid.current];
    if (grid.current > 0) {
        if (as_double(master - grid.start) < record.threshold)
            return;
        raise_events(automat, event_bit(nth(event_type::interval_start1, grid.current - 1U)));
    } else {
        const long_position point = next_grid_point(grid);
        grid.last_tested = master;
        if (master < point)
            return;
        grid.start = point;
        grid.is_new = false;
        raise_events(automat, event_bit(event_type::interval_start));
    }
    grid.current = record.next;
}

// The index is a template argument because a cyclic function is handed only the automat. The
// values 0, 5, 7 raise the event once, at the 5.
template <uint32_t index>
void event_id_fct(pxc_axis&, void* argument)
{
    auto& automat = *static_cast<camaut_rec*>(argument);
    parameter_event& input = automat.parameter_inputs[index];
    const int32_t value = *input.source;
    if (value != 0 && input.last_value == 0) {
        raise_events(automat, event_bit(nth(event_type::parameter1, index)));
        input.master = automat.master().position;
    }
    input.last_value = value;
}

/// Returns what the trigger of an event has latched, and for a conjunction of both the middle.
std::optional<int32_t> latched_by_trigger(const camaut_rec& automat, event_type type,
                                          int32_t trigger_latch::*value)
{
    if (const auto index = index_among(type, event_type::trigger1, 2))
        return automat.triggers[*index].*value;
    if (type != event_type::conjunction || automat.state->conjunction_mask != both_triggers)
        return std::nullopt;
    const int32_t first = automat.triggers[0].*value;
    // Latches of 1000 and 1300 give 1150.
    return first + (automat.triggers[1].*value - first) / 2;
}

} // namespace

// Events that wait for the end of the state stay out of the transition mask. The end itself and
// running backwards are in it even without an event.
void init_events_of_st(camaut_state& state)
{
    state.event_mask = state.conjunction_mask = 0;
    state.transition_mask = event_bit(event_type::state_end) | event_bit(event_type::backwards);
    for (uint32_t k = 0; k < events_per_state; k++) {
        const camaut_event& event = state.events[k];
        if (event.type == event_type::none)
            continue;
        state.event_mask |= event_bit(event.type);
        if (!event.waits_for_state_end)
            state.transition_mask |= event_bit(event.type);
        if (event.type == event_type::conjunction && k + 2 < events_per_state)
            state.conjunction_mask |=
                event_bit(state.events[k + 1].type) | event_bit(state.events[k + 2].type);
    }
    // An empty slot behind a conjunction is no operand. With both empty the mask is 0, and
    // raise_events forms no conjunction.
    state.conjunction_mask &= ~event_bit(event_type::none);
}

void raise_events(camaut_rec& automat, uint32_t bits)
{
    automat.event_status |= bits;
    // Signals can be written before there is a state, hence the test for null.
    const uint32_t operands = automat.state != nullptr ? automat.state->conjunction_mask : 0;
    if (operands != 0 && (automat.event_status & operands) == operands)
        automat.event_status |= event_bit(event_type::conjunction);
}

void reset_signals(camaut_rec& automat, uint32_t bits)
{
    automat.event_status &= ~bits;
    if (automat.state == nullptr || (automat.event_status & automat.state->conjunction_mask) == 0)
        automat.event_status &= ~event_bit(event_type::conjunction);
}

// Edges from before the start do not count, and a parameter that is already set must go to 0
// first.
void start_watching_events(camaut_rec& automat)
{
    for (uint32_t k = 0; k < std::size(automat.triggers); k++)
        automat.triggers[k].last_stamp = *automat.state->trigger_stamp[k];
    automat.last_slave_latch = *automat.slave_latch;
    for (parameter_event& input : automat.parameter_inputs)
        input.last_value = *input.source;
    automat.event_status &= signal_bits;
    raise_events(automat, 0); // two signals can be the pair that the first state waits for
}

void watch_events(camaut_rec& automat)
{
    watch_trigger(automat, 0);
    watch_trigger(automat, 1);
    automat.last_slave_latch = *automat.slave_latch;
    // The first cycle has no transition, and a later point must not take the place of the first one.
    if (!automat.first_cycle)
        watch_grid(automat);
}

void watch_parameter(pxc_axis& axis, camaut_rec& automat, uint32_t index, const int32_t* source)
{
    static constexpr cyclic_function watchers[parameter_events] = {event_id_fct<0>, event_id_fct<1>,
                                                                   event_id_fct<2>, event_id_fct<3>};
    parameter_event& input = automat.parameter_inputs[index];
    input.source = source;
    enter_cycsysfct(axis, input.node, watchers[index], &automat);
}

void calc_x_offs(camaut_rec& automat)
{
    interval_grid& grid = automat.grid;
    const master_slot& master = grid_master(automat);
    // The start position is one of the master itself, without what is added to it.
    const axis_position own = master.input.last;
    const long_position beyond{own.units - grid.start_position, own.fraction};
    // Example: start position 100, interval 1000 and a master at 2350 give 2250 beyond and 3
    // intervals. The grid then starts at 2100, and its next point is 3100. Before the start
    // position the count is 0, so that position itself is the next point.
    const auto intervals =
        static_cast<int64_t>(std::max(std::ceil(as_double(beyond) / grid.interval()), 0.0));
    grid.start = master.position - beyond + long_position{(intervals - 1) * grid.interval(), 0};
    grid.last_tested = master.position;
    grid.current = 0;
    // Makes next_grid_point take the first point after the start. A master standing exactly on
    // that point would otherwise count as past it.
    grid.is_new = true;
}

long_position get_ma_latchpos(const camaut_rec& automat, event_type type)
{
    const long_position& present = automat.master().position;
    // The latch holds only 32 bits; the full position is the one nearest to the present.
    if (const auto latched = latched_by_trigger(automat, type, &trigger_latch::master))
        return nearest_to(present, {*latched, 0});
    // The grid says nothing about another master.
    if (&automat.master() != &grid_master(automat))
        return present;
    const interval_grid& grid = automat.grid;
    if (const auto index = index_among(type, event_type::interval_start1, relative_starts))
        return grid.start + long_position{grid.records[*index + 1].threshold, 0};
    const uint32_t causes =
        type == event_type::conjunction ? automat.state->conjunction_mask : event_bit(type);
    return causes & event_bit(event_type::interval_start) ? grid.start : present;
}

long_position latched_master(const camaut_rec& automat, event_type type)
{
    if (const auto index = index_among(type, event_type::parameter1, parameter_events))
        return automat.parameter_inputs[*index].master;
    return get_ma_latchpos(automat, type);
}

int32_t latched_slave(const camaut_rec& automat, event_type type)
{
    return latched_by_trigger(automat, type, &trigger_latch::slave).value_or(*automat.slave_latch);
}

} // namespace drive_emulation
