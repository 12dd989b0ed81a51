#include "cam/automat_record.h"

#include "cam/automat_cycle.h"
#include "cam/automat_events.h"
#include "cam/automat_transitions.h"
#include "profile/profile_generator.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr int32_t default_interval = 16777216;
const uint32_t always_zero = 0;

/// A virtual axis has limits only once it is configured.
const move_para& limiting_set(const camaut_rec& automat)
{
    return automat.owner->limits_apply ? automat.owner->limits : automat.owner->basis;
}

void take_limits(camaut_state& state, const move_para& set)
{
    state.limits.max_speed = set.v_pos;
    state.limits.acceleration1 = state.limits.acceleration2 = set.a1_pos;
}

void set_factors(camaut_rec& automat, uint32_t index, const camaut_factors& factors)
{
    automat.active.states[index] = automat.inactive.states[index] = factors;
}

void reset_inputs(pxc_axis& axis, camaut_rec& automat)
{
    automat.masters[0] = {.input = {no_position}};
    automat.additive_master = automat.additive_slave = automat.slave_scale = {no_position};
    automat.has_slave_scale = false;
    automat.grid = {.records = {{default_interval}}, .edited = 1};
    automat.triggers[0] = automat.triggers[1] = {};
    automat.slave_latch = &zero_i4;
    for (parameter_event& input : automat.parameter_inputs) {
        input.source = &zero_i4;
        delete_cycfct_el(axis, input.node);
    }
}

} // namespace

long_position followed_source::read()
{
    last = sound_position(source, last);
    return widened(last);
}

void init_camaut_first(pxc_axis& axis, camaut_rec& automat, const spf_rec& owner,
                       void (*abort)(pxc_axis&, abort_reason))
{
    automat.owner = &owner;
    automat.abort = abort;
    reset_automat(axis, automat);
}

void reset_automat(pxc_axis& axis, camaut_rec& automat)
{
    for (master_slot& slot : automat.masters)
        slot = {.input = {no_position}};
    std::ranges::fill(automat.cams, nullptr);
    init_glob_para(axis, automat);
    for (uint32_t index = 0; index < automat_state::count; index++)
        init_state_para(automat, index);

    // A long gear on which the slave stands, whatever the master does in the last cycle.
    camaut_state& last = automat.states[automat_state::terminate];
    last.cam_index = one_mod_index;
    last.change = change_state_to_terminate;
    set_factors(automat, automat_state::terminate, {.master_factor = standstill_length});
}

void init_glob_para(pxc_axis& axis, camaut_rec& automat)
{
    stop_automat(automat);
    reset_inputs(axis, automat);
    automat.active.max_master_speed = 1;
    automat.inactive = automat.active;
    automat.lock = automat.pending_switch = 0;
    automat.edited_state = automat.edited_event = automat.start_state = 0;
    automat.start_distance = 0;
    automat.keeps_grid = automat.function_mode = 0;

    automat.slot = 0;
    automat.cam_type = automat.cam_index = automat.event_status = automat.transition_count = 0;
    automat.master_offset = automat.slave_offset = automat.start_shift = 0;
    automat.relative_master = 0;
    automat.slave_position = {};
}

void init_state_para(camaut_rec& automat, uint32_t index)
{
    const bool base = index == automat_state::base;
    camaut_state& state = automat.states[index];
    state = {.master = no_position,
             .cam_index = base ? zero_mod_index : uint16_t{0},
             .data_index = base ? zero_mod_index : one_mod_index,
             .change = base ? change_state_to_base : change_state_to_cam,
             .min_master_compensation = 1,
             .min_slave_compensation = -INT32_MAX,
             .max_slave_compensation = INT32_MAX,
             .trigger_stamp = {&always_zero, &always_zero}};
    take_limits(state, limiting_set(automat));
    for (camaut_event& event : state.events)
        event.type = event_type::none;
    init_events_of_st(state);
    set_factors(automat, index, {.master_factor = 1, .slave_factor = 1, .master_compensation = 1});
}

void init_camaut_axlim(camaut_rec& automat)
{
    if (automat.function_mode & function_mode::keeps_own_limits)
        return;
    for (camaut_state& state : automat.states)
        take_limits(state, limiting_set(automat));
}

void store_limit(pxc_axis& axis, const parid_frame* frame)
{
    store(axis, frame);
    const void* written = find_parameter(frame->par_id)->variable(axis);
    for (camaut_rec* automat : {&axis.generator.cam, &axis.virtual_axis.cam}) {
        const move_para& set = limiting_set(*automat);
        if (written == &set.v_pos || written == &set.a1_pos)
            init_camaut_axlim(*automat);
    }
}

} // namespace drive_emulation
