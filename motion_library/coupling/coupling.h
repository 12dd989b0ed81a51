/// The frame of all blocks that couple a slave to a master through the cam automat of its drive. It has the states, the
/// checks, the tokens, every list and its answer, the abort and the halt; a block is its record and the hooks of
/// `coupling_kind.h`:
///
///     struct GearIn : CouplingHooks<MC_GearIn_typ> { static constexpr CouplingKind kind = {...}; ... };
///
///     void MC_GearIn(MC_GearIn_typ* block) { run_coupling<GearIn>(*block); }
///
/// The coupling of a block with `Execute` outlives the trigger. One with `Enable` halts its slave when that falls. Both
/// halt a slave that they command before they show an error.
#pragma once

#include "coupling/coupling_setup.h"
#include "coupling/coupling_stop.h"
#include "frame/axis_rest.h"

namespace motion_library
{

namespace coupling
{

constexpr Phase phase_of(uint8_t state)
{
    if (state < first_values || state > halt_answer)
        return Phase::off;
    if (state >= running_out)
        return Phase::ending;
    return state == first_values ? Phase::starting : Phase::coupled;
}

template <class Hooks>
Step leave_slave_at_rest(Call<Hooks>& call, uint8_t next_state)
{
    const AxisLock lock(&call.axis());
    if (!lock)
        return Step::wait;
    release_slave(call, lock);
    return call.go(next_state, Step::wait);
}

template <class Hooks>
Step serve(Call<Hooks>& call, const Wish& wish)
{
    switch (wish.what) {
    case Wish::For::nothing: return Step::wait;
    case Wish::For::list:
        if (!call.ready(can_move))
            return Step::wait;
        return send_list<Hooks>(call, wish, wish.claims ? claiming_change_answer : change_answer, coupled);
    case Wish::For::master_value: return call.go(asking_master_again);
    case Wish::For::rest:
    case Wish::For::end:
        // The list of another block may be what has ended the coupling. Its answer decides whether this is an abort.
        if (!call.claimed() && begins_movement(call.object()))
            return Step::wait;
        if (wish.error != 0)
            return release_and_fail(call, wish.error);
        return leave_slave_at_rest<Hooks>(call, wish.what == Wish::For::rest ? uint8_t{coupled} : idle_state);
    default: return end_with_error<Hooks>(call, wish);
    }
}

/// Returns whether the master's drive sends its value, or is the slave's own. If not, the general check tells the reason.
template <class Hooks>
bool gets_master_value(const Call<Hooks>& call)
{
    const McMod& drive = *object_of(&call.master()).mcMod;
    return &drive == call.object().mcMod || drive.sendChannel[call.kept.SendChannel].active != 0;
}

/// Runs the states from `first_values` on, in which the drive has the block's program.
template <class Hooks>
Step stay_coupled(Call<Hooks>& call)
{
    auto& kept = call.kept;
    switch (kept.State) {
    case change_answer: return take_plain_answer<Hooks>(call, next_values);
    case claiming_change_answer: return take_claiming_answer<Hooks>(call, next_values);
    case master_answer_again: return take_master_answer<Hooks>(call);
    case claiming_change: return claim_change<Hooks>(call);
    default: break;
    }

    if (!gets_master_value<Hooks>(call) &&
        !call.ready(check::send_channel_active, {.send_channel = kept.SendChannel}))
        return Step::wait;
    const bool takes_over_soon = kept.State == values_before_take_over || kept.State == taking_over;
    if (kept.Token != 0) {
        if (!(takes_over_soon ? call.owns_axis() : call.commands()))
            return call.aborted();
        if (call.object().axisState == state_error_stop)
            return release_and_fail(call, Hooks::kind.errors.error_stop);
    } else if (is_coupled_by(Hooks::kind, call.object())) { // another instance has started the program
        return call.aborted();
    }

    switch (kept.State) {
    case coupled:
        if (Hooks::awaits_start(call.block) && start_position_is_lost(master_of(call.block)))
            return serve<Hooks>(call, Wish::list(list_id::new_start));
        return serve<Hooks>(call, Hooks::watch(call.block));
    case taking_over:
        if (!takes_over(Hooks::kind, call.object())) // the other instance has ended it meanwhile
            return begin<Hooks>(call);
        if (!call.claimed() || !Hooks::is_ready_for_take_over(call.block))
            return Step::wait;
        return serve<Hooks>(
            call, {.what = Wish::For::list, .id = list_id::take_over, .action = ncINIT, .claims = true});
    case asking_master_again: return ask_master<Hooks>(call, master_answer_again);
    default:
        if (!every_record_served(&call.axis(), kept.CyclicMark))
            return Step::wait;
        return call.go(takes_over_soon ? taking_over : coupled);
    }
}

/// Returns whether a coupled block takes a new edge now. One whose change waits for the end of a later command does too: that
/// command may come to nothing.
template <class Hooks>
bool may_change(const Call<Hooks>& call)
{
    return call.kept.State == coupled ? Hooks::takes_edge(call.block)
                                      : call.kept.State == taking_over && !call.claimed();
}

/// Returns whether the block holds nothing in this state that a change of its trigger would have to take back.
constexpr bool may_be_left(uint8_t state)
{
    return state != cyclic_setup::read_confirmation && state != start_failed;
}

template <class Hooks>
Step step(Call<Hooks>& call)
{
    const uint8_t state = call.kept.State;
    if (state == idle_state)
        return begin<Hooks>(call);
    if (state >= running_out)
        return StopCoupling<Hooks>(call);

    if constexpr (HasExecute<typename Hooks::Block>) {
        const bool between_steps = state < first_values
                                       ? may_be_left(state) && !channel_setup::contains(state)
                                       : may_change<Hooks>(call);
        if (call.new_edge() && between_steps)
            return call.go(idle_state);
    } else if (!call.enabled() && may_be_left(state)) {
        if (state >= first_values && !call.commands())
            call.report(MC_TRC_FB_INFO, call.object().command.fb_id);
        return call.go(call.commands() ? uint8_t{running_out} : idle_state);
    }
    if (Hooks::kind.always_checked != 0 && !call.ready(Hooks::kind.always_checked))
        return Step::wait;
    return state < first_values ? set_up<Hooks>(call) : stay_coupled<Hooks>(call);
}

template <class Hooks>
bool commands_slave(const typename Hooks::Block& block)
{
    const auto& kept = kept_of(block);
    return is_commanded(object_of(kept.SlaveLatch), Hooks::kind.fb_id, kept.Token);
}

} // namespace coupling

/// Does one call of a coupling block.
template <class Hooks>
void run_coupling(typename Hooks::Block& block)
{
    unless_idle(block, [&] {
        coupling::Call<Hooks> call(block, {.fb_id = Hooks::kind.fb_id,
                                           .on_edge = OnEdge::wait,
                                           .on_disable = OnDisable::own_way,
                                           .halt_state = coupling::running_out,
                                           .must_halt = coupling::commands_slave<Hooks>});
        call.begin_call();
        Hooks::notice(block);
        call.run_states([&] { return coupling::step<Hooks>(call); });
        call.end_call();
        Hooks::show(block, coupling::phase_of(call.kept.State));
    });
}

} // namespace motion_library
