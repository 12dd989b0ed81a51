/// How a coupling ends by its own block, when `Enable` falls or before an error shows: the slave is halted, and released
/// when it stands. Each way of ending that the drive refuses is followed by the next: the block's own, the halt, a stop.
#pragma once

#include "coupling/coupling_states.h"
#include "frame/drive_stop.h"

namespace motion_library::coupling
{

/// Ends a halt that another block, a stop or an error of the drive has taken out of the block's hands.
template <class Hooks>
Step halt_lost(Call<Hooks>& call)
{
    const AxisLock lock(&call.axis());
    if (!lock)
        return Step::wait;
    const bool error_stop = call.commands() && call.object().axisState == state_error_stop;
    release_slave(call, lock);
    if (!Hooks::kind.shows_lost_halt)
        return call.halted();
    return error_stop ? call.fail_at_once(Hooks::kind.errors.error_stop) : call.aborted();
}

template <class Hooks>
Step send_end(Call<Hooks>& call)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    const bool own_end = call.kept.State == running_out;
    AutomatList automat(list, call.axis());
    if (own_end)
        Hooks::run_out(call.block, automat);
    else
        Hooks::halt(call.block, automat);
    if (list.count() == 0)
        return call.go(own_end ? halting : coming_to_rest);
    const uint16_t action = HasExecute<typename Hooks::Block> ? ncINIT : with_drive_blocks;
    return call.send(list, ListKind::movement_no_shadows, own_end ? run_out_answer : halt_answer, action);
}

template <class Hooks>
Step take_end_answer(Call<Hooks>& call)
{
    const bool own_end = call.kept.State == run_out_answer;
    switch (call.take_answer()) {
    case ListAnswer::pending: return Step::wait;
    case ListAnswer::done:
        call.kept.CyclicMark = cyclic_mark(&call.axis());
        return call.go(own_end ? running_to_rest : coming_to_rest);
    case ListAnswer::refused:
        if (!call.commands() || is_stopped(call.object()))
            return call.aborted();
        break;
    default:
        // A block with `Execute` halts only for an error: this one would never show behind it.
        if (!call.halts_for_error() || HasExecute<typename Hooks::Block>)
            call.kept.DeferredError = Hooks::kind.errors.halt;
        break;
    }
    return call.go(own_end ? halting : stopping);
}

template <class Hooks>
Step send_stop(Call<Hooks>& call)
{
    const AxisLock lock(&call.axis());
    if (!lock || !call.commands())
        return Step::wait;
    const bool stops = call.axis().movement.subject == ncMOVE_STOP; // the frame may have seen to that
    if (!stops &&
        !stop_axis(call.axis(), {.deceleration = Hooks::stop_deceleration(call.block)}, call.fb_id()))
        return Step::wait;
    return call.go(coming_to_rest, Step::wait);
}

template <class Hooks>
Step wait_for_rest(Call<Hooks>& call)
{
    const bool has_run_out = call.kept.State == running_to_rest &&
                             every_record_served(&call.axis(), call.kept.CyclicMark) &&
                             Hooks::has_run_out(call.block);
    if (moves(call.axis()) && !has_run_out)
        return Step::wait;
    const AxisLock lock(&call.axis());
    if (!lock)
        return Step::wait;
    release_slave(call, lock);
    return call.halted();
}

/// Runs the states from `running_out` on.
template <class Hooks>
Step StopCoupling(Call<Hooks>& call)
{
    const uint8_t state = call.kept.State;
    if (state == run_out_answer || state == halt_answer)
        return take_end_answer<Hooks>(call);
    if (!call.commands() || is_stopped(call.object()))
        return halt_lost<Hooks>(call);
    switch (state) {
    case running_out:
    case halting: return send_end<Hooks>(call);
    case stopping: return send_stop<Hooks>(call);
    default: return wait_for_rest<Hooks>(call);
    }
}

} // namespace motion_library::coupling
