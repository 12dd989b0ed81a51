// The parameters of the cam automats. Each exists twice, for the axis and for its virtual axis. Those of a state
// or an event go to the one that the two index parameters have chosen.

#include <algorithm>
#include <cmath>

#include "cam/automat_cycle.h"
#include "cam/automat_events.h"
#include "cam/compensation_modes.h"
#include "error_numbers.h"
#include "inputs/digital_inputs.h"
#include "parameter_ids.h"
#include "profile/profile_generator.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr int32_t longest_distance = INT32_MAX - 1;
constexpr int32_t longest_trigger_delay = 20000; // us
constexpr float longest_jolt_time = 10;          // s
constexpr uint32_t at_state_end = 12;            // the attribute of an event; 0 = at once

/// One write to one of the two automats.
struct automat_write
{
    pxc_axis& axis;
    camaut_rec& automat;
    const parid_frame& value;

    // Keeps the low 16 bits: 65537 gives 1.
    uint16_t u2() const { return static_cast<uint16_t>(value.u4()); }
    // Goes by the index at the time of the write, so the index parameters must be written before
    // the values of a state or an event.
    camaut_state& state() const { return automat.states[automat.edited_state]; }
    camaut_event& event() const { return state().events[automat.edited_event]; }
    bool edits_base_state() const { return automat.edited_state == automat_state::base; }
};

using automat_writer = void (*)(const automat_write& write);

// Gives a writer the signature that the table needs and binds it to the automat of the axis.
// of_virtual_axis does the same for the other automat, so one writer serves both.
template <automat_writer writer>
void of_axis(pxc_axis& axis, const parid_frame* frame)
{
    writer({axis, axis.generator.cam, *frame});
}

template <automat_writer writer>
void of_virtual_axis(pxc_axis& axis, const parid_frame* frame)
{
    writer({axis, axis.virtual_axis.cam, *frame});
}

// --- Checks: they return true and write the response error when the value is refused ---

bool check_inactive(const automat_write& write)
{
    // The error is written only for an active automat, as the right side is not evaluated
    // otherwise.
    return (write.automat.status & automat_status::active) && refuse(error::automat_is_active);
}

// Mind the direction: the argument is true when the value is good, the result is true when it is
// refused.
bool check_allowed(bool allowed) { return !allowed && refuse(error::value_not_allowed); }

// The comparison is unsigned, so a negative number is refused as well: -1 reads as 4294967295.
bool check_code(const automat_write& write, uint32_t last) { return check_allowed(write.value.u4() <= last); }

// The lower end differs between the callers, from -1 up to a relative start of the grid; the upper
// end is the same for all.
Failed check_distance(const automat_write& write, int32_t shortest)
{
    return check_range_i4(write.value.i4(), shortest, longest_distance);
}

bool check_positive(const automat_write& write)
{
    // NaN fails the comparison and infinity fails isfinite, so neither gets through.
    return check_allowed(write.value.r4() >= epsilon && std::isfinite(write.value.r4()));
}

// --- The automat as a whole ---

void aut_wr_par_reset(const automat_write& write)
{
    if (check_inactive(write))
        return;
    // `none` is tested before the range because it is a code of its own: it resets the whole
    // automat's parameters, while a number picks one state.
    if (write.value.u4() == automat_state::none)
        init_glob_para(write.axis, write.automat);
    else if (!check_code(write, automat_state::last))
        init_state_para(write.automat, write.value.u4());
}

void aut_wr_start_st_index(const automat_write& write)
{
    if (!check_code(write, automat_state::last))
        write.automat.start_state = static_cast<uint8_t>(write.value.u4());
}

// Takes -1 too, which the other distances refuse.
void aut_wr_cam_ma_s_rel(const automat_write& write)
{
    if (!check_distance(write, -1))
        write.automat.start_distance = write.value.i4();
}

void aut_wr_msg_mode_bits(const automat_write& write)
{
    if (!check_code(write, message_mode::all))
        write.automat.message_mode = write.value.u4();
}

// Unlike the message mode, this one cannot be written while the automat is active.
void aut_wr_mode_bits(const automat_write& write)
{
    if (!check_inactive(write) && !check_code(write, function_mode::all))
        write.automat.function_mode = write.value.u4();
}

// Allowed at any time, even before a start: start_watching_events keeps the signals and forms the
// conjunction from them.
void aut_wr_signal_set(const automat_write& write)
{
    if (!check_code(write, signal_bits))
        raise_events(write.automat, write.value.u4());
}

void aut_wr_signal_reset(const automat_write& write)
{
    if (!check_code(write, signal_bits))
        reset_signals(write.automat, write.value.u4());
}

// --- Sources ---

void aut_wr_ma_axis(const automat_write& write)
{
    // The source is looked up into a local first, so a refused number leaves the automat as it
    // was. The two writers below do the same.
    position_source source;
    if (!get_ax_pos_ptr(write.axis, source, write.u2()))
        replace_master(write.automat, write.u2(), source);
}

void aut_wr_ma_add_axis(const automat_write& write)
{
    position_source source;
    if (!get_intflo_ptr(write.axis, source, write.u2()))
        replace_additive_master(write.automat, source);
}

void aut_wr_sl_add_axis(const automat_write& write)
{
    position_source source;
    if (!get_intflo_ptr(write.axis, source, write.u2()))
        replace_additive_slave(write.automat, source);
}

void aut_wr_sl_factor_id(const automat_write& write)
{
    // Here the lookup writes straight into the automat. Number 0 turns the scale off, and after a
    // refusal the flag keeps its value.
    if (!get_intflo_ptr(write.axis, write.automat.slave_scale.source, write.u2()))
        write.automat.has_slave_scale = write.u2() != 0;
}

void aut_wr_sl_latch_id(const automat_write& write)
{
    get_i4_ptr_rd(write.axis, write.automat.slave_latch, write.u2());
}

// `number` counts from 1 as the parameters do, the inputs count from 0. When the new source is
// refused, the input keeps its old one.
template <uint32_t number>
void aut_wr_event_id(const automat_write& write)
{
    const int32_t* source;
    if (!get_i4_ptr_rd(write.axis, source, write.u2()))
        watch_parameter(write.axis, write.automat, number - 1, source);
}

// watch_trigger adds the delay to the time of the edge: in a cycle of 1000 us, a delay of 500
// moves the latched master on by half its travel.
template <uint32_t number>
void aut_wr_trig_t_delay(const automat_write& write)
{
    if (!check_range_i4(write.value.i4(), -longest_trigger_delay, longest_trigger_delay))
        write.automat.triggers[number - 1].delay = write.value.i4();
}

/// States with the same master share a slot. The slots are dealt out anew, and only taken when there are enough.
void aut_wr_ma_id(const automat_write& write)
{
    position_source source;
    // All refusals come before the first change to the automat, including the one for too few
    // slots further down.
    if (check_inactive(write) || get_ax_pos_ptr(write.axis, source, write.u2()))
        return;
    camaut_rec& automat = write.automat;
    uint16_t par_ids[master_slots] = {}; // the first stays 0, for the common master
    // Gives master_slots when the number has no slot yet. 0 is always found in the first slot.
    const auto slot_of = [&](uint16_t par_id) {
        return static_cast<size_t>(std::ranges::find(par_ids, par_id) - par_ids);
    };
    size_t used = 1;
    for (const camaut_state& state : automat.states) {
        // The edited state counts with its new number, so a slot that only its old master used
        // becomes free. States with the masters 0, 500, 500 and 600 need three slots.
        const uint16_t par_id = &state == &write.state() ? write.u2() : state.master_par_id;
        if (slot_of(par_id) < master_slots)
            continue;
        if (check_allowed(used < master_slots))
            return;
        par_ids[used++] = par_id;
    }

    // deal_masters finds the states by their numbers, so the new number has to be stored before
    // the call.
    write.state().master_par_id = write.u2();
    write.state().master = source;
    deal_masters(automat, par_ids);
}

// --- The grid of start positions ---

void aut_wr_ma_s_start(const automat_write& write) { write.automat.grid.start_position = write.value.i4(); }

void aut_wr_ma_ivstart(const automat_write& write)
{
    auto& records = write.automat.grid.records;
    // At least 1, since next_grid_point and calc_x_offs divide by the interval.
    if (check_distance(write, 1))
        return;
    // No relative start may lie beyond the interval: with one at 300, an interval of 200 is
    // refused.
    for (const interval_grid::record& relative : std::span(records).subspan(1))
        if (check_distance(write, relative.threshold))
            return;
    // A new grid begins an interval before its first point. That point stays: the master may be past an earlier one.
    interval_grid& grid = write.automat.grid;
    // Example: a start of 2000 and an interval of 1000 put the first point at 3000. With a new
    // interval of 600 the start moves to 2400, and the point is still 3000. This needs the old
    // interval, so the new one is stored last.
    if (grid.is_new)
        grid.start.units += grid.interval() - write.value.i4();
    records[0].threshold = write.value.i4();
}

void aut_wr_s_start_mode(const automat_write& write)
{
    if (!check_inactive(write) && !check_code(write, 1))
        write.automat.keeps_grid = write.value.u4();
}

void aut_wr_ma_s_start_idx(const automat_write& write)
{
    // Record 0 is the interval itself and cannot be chosen here.
    if (!check_range_ui4(write.value.u4(), 1, relative_starts))
        write.automat.grid.edited = static_cast<uint8_t>(write.value.u4());
}

void aut_wr_ma_s_start_iv(const automat_write& write)
{
    interval_grid& grid = write.automat.grid;
    interval_grid::record& before = grid.records[grid.edited - 1];
    // The starts must not descend and must stay within the interval. Before the first one stands
    // record 0, whose threshold is the interval, hence the lower end of 0. With an interval of
    // 1000 and a first start of 300, the second may be 300 to 1000.
    if (check_range_i4(write.value.i4(), grid.edited > 1 ? before.threshold : 0, grid.interval()))
        return;
    grid.records[grid.edited].threshold = write.value.i4();
    // Links the record in, so that watch_grid goes on to it after the one before.
    before.next = grid.edited;
}

// --- Values that can be changed consistently ---

void aut_wr_aut_onl_par_lock(const automat_write& write)
{
    if (check_range_ui4(write.value.u4(), 0, parameter_lock::until_action))
        return;
    write.automat.lock = write.value.u4();
    // While the lock is not 0, new factors go to the inactive set only. Its value is also left in
    // pending_switch, and writing 0 later does not clear that.
    if (write.automat.lock != 0)
        write.automat.pending_switch = write.automat.lock;
}

// The inactive set gets the value in any case, the active one only without a lock. So a value
// written unlocked is the same in both sets, and a switch between them would not bring back an old
// one.
template <class Value>
void set_factor(const automat_write& write, Value camaut_factors::*member, Value value)
{
    camaut_rec& automat = write.automat;
    automat.inactive.states[automat.edited_state].*member = value;
    if (automat.lock == 0)
        automat.active.states[automat.edited_state].*member = value;
}

// The speed belongs to the whole automat and not to a state, so set_factor does not fit and its
// rule for the lock is repeated here.
void aut_wr_ma_v_max(const automat_write& write)
{
    if (check_positive(write))
        return;
    write.automat.inactive.max_master_speed = write.value.r4();
    if (write.automat.lock == 0)
        write.automat.active.max_master_speed = write.value.r4();
}

// At least 1, while the factor of the slave may also be 0 or negative.
void aut_wr_ma_factor(const automat_write& write)
{
    if (!check_distance(write, 1))
        set_factor(write, &camaut_factors::master_factor, write.value.i4());
}

void aut_wr_sl_factor(const automat_write& write)
{
    set_factor(write, &camaut_factors::slave_factor, write.value.i4());
}

void aut_wr_comp_ma_s(const automat_write& write)
{
    set_factor(write, &camaut_factors::master_compensation, write.value.i4());
}

void aut_wr_comp_sl_s(const automat_write& write)
{
    set_factor(write, &camaut_factors::slave_compensation, write.value.i4());
}

void aut_wr_st_count_init(const automat_write& write)
{
    // Tests what will be stored: the low 16 bits of 65536 are 0, so it is refused like 0.
    if (!check_allowed(write.u2() != 0))
        set_factor(write, &camaut_factors::initial_count, write.u2());
}

// --- A state ---

void aut_wr_st_index(const automat_write& write)
{
    // edited_event stays as it is, so the event of the same index is edited in the new state.
    if (!check_code(write, automat_state::last))
        write.automat.edited_state = static_cast<uint8_t>(write.value.u4());
}

/// Returns true when there is no downloaded cam of that index; else the automat holds one from now on.
Failed take_cam(const automat_write& write, uint16_t index)
{
    // The range comes first because the index is used in two tables.
    if (check_range_ui4(index, 1, last_automat_cam_index))
        return true;
    const CamProfileData* cam = write.axis.cams.cam_data_tab[index];
    if (cam == nullptr)
        return refuse(error::cam_data_not_available);
    // A cam that the automat already holds under this index is kept, even if the table has another
    // one by now.
    if (write.automat.cams[index] == nullptr)
        write.automat.cams[index] = cam;
    return false;
}

void aut_wr_st_data_index(const automat_write& write)
{
    const uint16_t index = write.u2();
    // The base state takes no cam. Writing 0 is accepted there and changes nothing.
    if (write.edits_base_state()) {
        if (index != 0)
            write_error_resp(error::cam_data_not_allowed_in_state_0);
    } else if (index == 0) {
        // data_index keeps the last cam. Only cam_index is cleared, which aut_wr_aut_st_check
        // takes for a state without a cam.
        write.state().cam_index = 0;
    } else if (index == one_mod_index || index == zero_mod_index || !take_cam(write, index)) {
        // one_mod_index and zero_mod_index need no downloaded cam, so take_cam is not called for
        // them. A refused index leaves both fields as they were.
        write.state().cam_index = write.state().data_index = index;
    }
}

void aut_wr_ma_cam_leadin(const automat_write& write)
{
    if (!check_distance(write, 0))
        write.state().lead_in = write.value.i4();
}

// The parameter lock does not matter here, unlike for the initial count, and 0 is accepted.
void aut_wr_st_count_set(const automat_write& write) { write.state().repetitions_left = write.u2(); }

// Changes nothing. The value names the state to check, whatever state is being edited, and the
// check ends at the first error.
void aut_wr_aut_st_check(const automat_write& write)
{
    if (check_range_ui4(write.value.u4(), 0, automat_state::last))
        return;
    const camaut_state& state = write.automat.states[write.value.u4()];
    if (state.cam_index == 0)
        return write_error_resp(error::cam_data_not_valid);
    for (const camaut_event& event : state.events) {
        if (event.type == event_type::none)
            continue;
        const camaut_state& next = write.automat.states[event.next_state];
        // A state is entered through a compensation unless its change function is
        // change_state_to_cam. The base state and the terminate state do not count as
        // compensating, so a backwards event may lead to them.
        const bool compensates = next.change != change_state_to_cam &&
                                 event.next_state != automat_state::base &&
                                 event.next_state != automat_state::terminate;
        if (next.cam_index == 0)
            return write_error_resp(error::automat_next_state_not_initialized);
        if (event.type == event_type::backwards && compensates)
            return write_error_resp(error::automat_event_not_possible_in_compensation);
    }
}

// --- The compensation of a state ---

void aut_wr_comp_mode(const automat_write& write)
{
    const change_function change = change_function_of(write.value.u4());
    // An unknown mode gives no function, so the test for null takes the place of a range check.
    if (check_inactive(write) || check_allowed(change != nullptr))
        return;
    // For the base state the one allowed mode is accepted but not stored; it has no other choice.
    if (write.edits_base_state())
        check_allowed(change == change_state_to_cam);
    else
        write.state().change = change;
}

// The distance of the master cannot be negative, while the two limits of the slave below may be.
void aut_wr_comp_ma_s_min(const automat_write& write)
{
    if (!check_distance(write, 0))
        write.state().min_master_compensation = write.value.i4();
}

void aut_wr_comp_sl_s_min(const automat_write& write)
{
    write.state().min_slave_compensation = write.value.i4();
}

void aut_wr_comp_sl_s_max(const automat_write& write)
{
    write.state().max_slave_compensation = write.value.i4();
}

void aut_wr_comp_sl_v_min(const automat_write& write)
{
    // Negative speeds are accepted too, down to the highest speed in the other direction.
    if (!check_range_fl(write.value.r4(), -highest_speed(), highest_speed()))
        write.state().limits.min_speed = write.value.r4();
}

void aut_wr_comp_sl_v_max(const automat_write& write)
{
    if (!check_speed(write.value.r4()))
        write.state().limits.max_speed = write.value.r4();
}

void aut_wr_comp_sl_a1_max(const automat_write& write)
{
    if (!check_positive(write))
        write.state().limits.acceleration1 = write.value.r4();
}

void aut_wr_comp_sl_a2_max(const automat_write& write)
{
    if (!check_positive(write))
        write.state().limits.acceleration2 = write.value.r4();
}

void aut_wr_comp_sl_t_jolt(const automat_write& write)
{
    // 0 is accepted, unlike for the accelerations.
    if (!check_range_fl(write.value.r4(), 0, longest_jolt_time))
        write.state().limits.jolt_time = write.value.r4();
}

// --- An event ---

void aut_wr_ev_index(const automat_write& write)
{
    // Counts from 0, and applies to whichever state is being edited when an event value is
    // written.
    if (!check_code(write, events_per_state - 1))
        write.automat.edited_event = static_cast<uint8_t>(write.value.u4());
}

/// The codes from `first` to `last` stand for the types from `type` on.
struct event_codes
{
    uint32_t first;
    uint32_t last;
    event_type type;
};

// Codes in the gaps, such as 14, are refused. 20 and 21 give the same type, as do 22 and 23; the
// code itself goes on to set_trig_ts_ptr.
constexpr event_codes known_events[] = {
    {0, 0, event_type::none},         {10, 10, event_type::interval_start},
    {11, 11, event_type::count},      {12, 12, event_type::state_end},
    {13, 13, event_type::backwards},  {15, 15, event_type::conjunction},
    {16, 19, event_type::parameter1}, {20, 20, event_type::trigger1},
    {21, 21, event_type::trigger1},   {22, 22, event_type::trigger2},
    {23, 23, event_type::trigger2},   {41, 44, event_type::interval_start1},
    {91, 94, event_type::signal1},
};

void aut_wr_event_type(const automat_write& write)
{
    const uint32_t code = write.value.u4();
    // Without a match this is the end of the table, so it must not be read before the check below.
    const event_codes* codes = std::ranges::find_if(
        known_events, [&](const event_codes& known) { return code >= known.first && code <= known.last; });
    if (check_inactive(write) || check_allowed(codes != std::end(known_events)))
        return;
    // Example: 18 lies in the range that begins at 16 with parameter1, so it becomes parameter3.
    const event_type type = nth(codes->type, code - codes->first);
    // The operands of a conjunction are the two events behind it.
    if (type == event_type::conjunction && check_allowed(write.automat.edited_event + 2U < events_per_state))
        return;
    // The comparison gives index 0 for trigger1 and 1 for trigger2. A state has one stamp source
    // for each trigger, so among its events of the same trigger the code written last decides.
    if (type == event_type::trigger1 || type == event_type::trigger2)
        set_trig_ts_ptr(write.axis, &write.state().trigger_stamp[type == event_type::trigger2], code);
    write.event().type = type;
    // The masks are derived from the events and have to follow each change of a type or an
    // attribute; otherwise the state would go on with the old ones.
    init_events_of_st(write.state());
}

void aut_wr_event_attr(const automat_write& write)
{
    if (check_inactive(write) || check_allowed(write.value.u4() == 0 || write.value.u4() == at_state_end))
        return;
    write.event().waits_for_state_end = write.value.u4() == at_state_end;
    init_events_of_st(write.state());
}

void aut_wr_event_st_index(const automat_write& write)
{
    // `none` leads to the terminate state. The target may be changed while the automat is active,
    // as the masks do not depend on it.
    if (write.value.u4() == automat_state::none)
        write.event().next_state = automat_state::terminate;
    else if (!check_code(write, automat_state::last))
        write.event().next_state = static_cast<uint8_t>(write.value.u4());
}

void aut_wr_event_action(const automat_write& write)
{
    if (!check_code(write, 1))
        write.event().action = write.value.u4() != 0;
}

} // namespace

std::span<const parameter_binding> cam_automat_parameters()
{
// One line for both numbers.
#define WRITE_ONLY(name, writer)                                                                             \
    {parid::name, no_variable, of_axis<writer>}, { parid::vax_##name, no_variable, of_virtual_axis<writer> }
// Reading takes the field directly, while writing goes through the writer and its checks.
#define READ_WRITE(name, field, writer)                                                                      \
    {parid::name, AXIS(generator.cam.field), of_axis<writer>},                                               \
    {                                                                                                        \
        parid::vax_##name, AXIS(virtual_axis.cam.field), of_virtual_axis<writer>                             \
    }
#define READ_ONLY(name, field)                                                                               \
    {parid::name, AXIS(generator.cam.field), nullptr},                                                       \
    {                                                                                                        \
        parid::vax_##name, AXIS(virtual_axis.cam.field), nullptr                                             \
    }

    // The table is static, so the returned span stays valid. automat_parid_event and
    // automat_event_parid1 are two numbers for the same input. The last two rows exist for the
    // axis only.
    static constexpr parameter_binding rows[] = {
        WRITE_ONLY(automat_reset_parameter, aut_wr_par_reset),
        WRITE_ONLY(automat_start_state, aut_wr_start_st_index),
        WRITE_ONLY(automat_relative_start_distance, aut_wr_cam_ma_s_rel),
        READ_WRITE(automat_message_mode, message_mode, aut_wr_msg_mode_bits),
        READ_WRITE(automat_function_mode, function_mode, aut_wr_mode_bits),
        WRITE_ONLY(automat_set_signal, aut_wr_signal_set),
        WRITE_ONLY(automat_reset_signal, aut_wr_signal_reset),

        WRITE_ONLY(automat_master, aut_wr_ma_axis),
        WRITE_ONLY(automat_additive_master, aut_wr_ma_add_axis),
        WRITE_ONLY(automat_additive_slave, aut_wr_sl_add_axis),
        WRITE_ONLY(automat_parid_slave_factor, aut_wr_sl_factor_id),
        WRITE_ONLY(automat_slave_latch_parid, aut_wr_sl_latch_id),
        WRITE_ONLY(automat_parid_event, aut_wr_event_id<1>),
        WRITE_ONLY(automat_event_parid1, aut_wr_event_id<1>),
        WRITE_ONLY(automat_event_parid2, aut_wr_event_id<2>),
        WRITE_ONLY(automat_event_parid3, aut_wr_event_id<3>),
        WRITE_ONLY(automat_event_parid4, aut_wr_event_id<4>),
        READ_WRITE(automat_trigger1_delay_time, triggers[0].delay, aut_wr_trig_t_delay<1>),
        READ_WRITE(automat_trigger2_delay_time, triggers[1].delay, aut_wr_trig_t_delay<2>),
        WRITE_ONLY(automat_parid_master, aut_wr_ma_id),

        WRITE_ONLY(automat_master_start_position, aut_wr_ma_s_start),
        WRITE_ONLY(automat_master_start_interval, aut_wr_ma_ivstart),
        READ_WRITE(automat_start_event_mode, keeps_grid, aut_wr_s_start_mode),
        WRITE_ONLY(automat_master_interval_start_index, aut_wr_ma_s_start_idx),
        WRITE_ONLY(automat_master_interval_start, aut_wr_ma_s_start_iv),

        READ_WRITE(automat_parameter_lock, lock, aut_wr_aut_onl_par_lock),
        WRITE_ONLY(automat_master_max_speed, aut_wr_ma_v_max),
        WRITE_ONLY(automat_master_factor, aut_wr_ma_factor),
        WRITE_ONLY(automat_slave_factor, aut_wr_sl_factor),
        WRITE_ONLY(automat_master_compensation, aut_wr_comp_ma_s),
        WRITE_ONLY(automat_slave_compensation, aut_wr_comp_sl_s),
        WRITE_ONLY(automat_initial_repetition_count, aut_wr_st_count_init),

        WRITE_ONLY(automat_state_index, aut_wr_st_index),
        WRITE_ONLY(automat_state_cam_index, aut_wr_st_data_index),
        WRITE_ONLY(automat_relative_entry_distance, aut_wr_ma_cam_leadin),
        WRITE_ONLY(automat_repetition_count, aut_wr_st_count_set),
        WRITE_ONLY(automat_check_state, aut_wr_aut_st_check),

        WRITE_ONLY(automat_compensation_mode, aut_wr_comp_mode),
        WRITE_ONLY(automat_min_master_compensation, aut_wr_comp_ma_s_min),
        WRITE_ONLY(automat_min_slave_compensation, aut_wr_comp_sl_s_min),
        WRITE_ONLY(automat_max_slave_compensation, aut_wr_comp_sl_s_max),
        WRITE_ONLY(automat_compensation_min_speed, aut_wr_comp_sl_v_min),
        WRITE_ONLY(automat_compensation_max_speed, aut_wr_comp_sl_v_max),
        WRITE_ONLY(automat_compensation_max_acceleration1, aut_wr_comp_sl_a1_max),
        WRITE_ONLY(automat_compensation_max_acceleration2, aut_wr_comp_sl_a2_max),
        WRITE_ONLY(automat_compensation_jolt_time, aut_wr_comp_sl_t_jolt),

        WRITE_ONLY(automat_event_index, aut_wr_ev_index),
        WRITE_ONLY(automat_event_type, aut_wr_event_type),
        WRITE_ONLY(automat_event_attribute, aut_wr_event_attr),
        WRITE_ONLY(automat_next_state, aut_wr_event_st_index),
        WRITE_ONLY(automat_transition_action, aut_wr_event_action),

        READ_ONLY(automat_status, status),
        READ_ONLY(automat_actual_state, state_index),
        READ_ONLY(automat_actual_state_cam_type, cam_type),
        READ_ONLY(automat_actual_state_cam_index, cam_index),
        READ_ONLY(automat_event_status_bits, event_status),
        READ_ONLY(automat_transition_count, transition_count),
        READ_ONLY(automat_cam_offset_master, master_offset),
        READ_ONLY(automat_cam_offset_slave, slave_offset),
        READ_ONLY(automat_relative_distance, relative_master),
        READ_ONLY(automat_position_slave, slave_position),
        {parid::automat_set_position, AXIS(generator.cam.set_position), nullptr},
        {parid::automat_position_shift_start, AXIS(generator.cam.start_shift), nullptr},
    };
#undef WRITE_ONLY
#undef READ_WRITE
#undef READ_ONLY
    return rows;
}

} // namespace drive_emulation
