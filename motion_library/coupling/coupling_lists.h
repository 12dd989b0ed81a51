/// The lists by which a coupling writes its slave's automat: the program, and later each change. How they are built and sent, and
/// what their answers lead to.
#pragma once

#include "coupling/coupling_states.h"
#include "coupling/shift_reset.h"

#include <optional>

namespace motion_library::coupling
{

/// Enters what stands in front of a program.
void begin_program(AutomatList&, const CouplingKind&, const DRX40AXIS_typ& slave);

/// Enters the program or what a `Wish` has asked for. Returns 0 or an error.
template <class Hooks>
uint16_t fill(Call<Hooks>& call, AutomatList& automat, uint8_t id)
{
    switch (id) {
    case list_id::program:
        begin_program(automat, Hooks::kind, call.axis());
        return Hooks::program(call.block, automat);
    case list_id::new_start:
        // The program stays. Without a stop, so do the requests that wait in the drive.
        Hooks::place_start(call.block, automat);
        automat.command(ncSTART);
        return 0;
    default: return Hooks::change(call.block, automat, id);
    }
}

/// Halts or stops the slave, as the wish says, before its error shows.
template <class Hooks>
Step end_with_error(Call<Hooks>& call, const Wish& wish)
{
    if (wish.what != Wish::For::stop)
        return call.fail(wish.error);
    call.kept.DeferredError = wish.error;
    return call.go(stopping);
}

/// The drive has the list `ListId`, or there was nothing to send.
template <class Hooks>
Step list_taken(Call<Hooks>& call, uint8_t next_state)
{
    if (call.kept.ListId == list_id::program) {
        call.object().autParFbId = call.fb_id();
        call.object().coupling.programInDoubt = false;
    }
    call.kept.CyclicMark = cyclic_mark(&call.axis());
    const Wish wish = Hooks::taken(call.block, call.kept.ListId);
    return wish.what == Wish::For::nothing ? call.go(next_state, Step::wait)
                                           : end_with_error<Hooks>(call, wish);
}

/// Builds and sends the program or a change. An empty list needs no answer, and goes on in `empty_state`.
template <class Hooks>
Step send_list(Call<Hooks>& call, const Wish& wish, uint8_t answer_state, uint8_t empty_state)
{
    if (master_of(call.block).is_being_homed())
        return Step::wait;
    if (wish.claims) {
        if (const auto step = hindrance_by_ring(call, master_of(call.block)))
            return *step;
    }
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    std::optional<ShiftReset> shifts;
    if (wish.resets_shifts && !(shifts = ResetPhaseAndOffsetShift(&call.axis(), list)))
        return Step::wait;

    AutomatList automat(list, call.axis());
    if (const uint16_t error = fill<Hooks>(call, automat, wish.id))
        return wish.id == list_id::take_over ? call.fail_at_once(error) : call.fail(error);

    const bool program = wish.id == list_id::program;
    const bool empty = list.count() == 0;
    if (!empty) {
        const Step step = call.send(list, wish.list_kind, answer_state, wish.action);
        if (call.kept.State != answer_state)
            return step;
    }
    if (program)
        call.object().automatOfCoupling = true;
    if (wish.claims)
        call.claim(list, Hooks::kind.axis_state);
    if (shifts)
        note_shift_reset(&call.axis(), *shifts);
    master_of(call.block).publish(Hooks::max_master_speed(call.block));
    call.kept.ListId = wish.id;
    Hooks::sent(call.block, wish.id);
    if (!empty)
        return Step::wait;

    // The list holds the object lock.
    const bool confirms = wish.claims || (program && call.kept.Token != 0);
    if (confirms && !confirm_command(call.object(), call.fb_id(), call.kept.Token, Hooks::kind.axis_state))
        return call.aborted();
    return list_taken<Hooks>(call, empty_state);
}

// ---- The answers

/// Returns how the answer to a list that starts a movement ends the state, or nothing when the block commands the slave now.
template <class Hooks>
std::optional<Step> unconfirmed(Call<Hooks>& call, uint16_t axis_state)
{
    const CouplingErrors& errors = Hooks::kind.errors;
    const bool approach = call.kept.ListId == list_id::approach;
    switch (call.take_start_answer(axis_state)) {
    case StartAnswer::pending: return Step::wait;
    case StartAnswer::confirmed: return std::nullopt;
    case StartAnswer::error_stop:
        return call.fail_at_once(approach ? errors.error_stop_at_approach : errors.error_stop_at_answer);
    case StartAnswer::taken_over:
        if (!call.commands() || is_stopped(call.object()))
            return call.aborted();
        [[fallthrough]]; // nobody else looks after the slave
    default:
        // What others have left there may be the reason, so the next program begins with a whole reset.
        if (call.kept.ListId == list_id::program && call.object().coupling.programInDoubt)
            call.object().autParFbId = unfinished_writer;
        call.kept.CyclicMark = cyclic_mark(&call.axis());
        return call.go(start_failed, Step::wait);
    }
}

/// The entries in front of the refused one may have changed the slave's movement, so one that moves is halted.
template <class Hooks>
Step end_failed_start(Call<Hooks>& call)
{
    const CouplingKind& kind = Hooks::kind;
    if (!every_record_served(&call.axis(), call.kept.CyclicMark))
        return Step::wait;
    if (!moves(call.axis()))
        return release_and_fail(call, call.kept.ListId == list_id::approach ? kind.errors.approach_at_rest
                                                                            : kind.errors.start_at_rest);
    if (call.kept.ListId == list_id::take_over)
        return call.fail_at_once(kind.errors.list);
    const AxisLock lock(&call.axis());
    if (!lock)
        return Step::wait;
    call.confirm(lock, kind.axis_state);
    return call.fail(kind.errors.list);
}

/// Takes the answer to a list that claims nothing. A slave that the block commands is not left to itself.
template <class Hooks>
Step take_plain_answer(Call<Hooks>& call, uint8_t next_state)
{
    const ListAnswer answer = call.take_answer();
    if (answer == ListAnswer::pending)
        return Step::wait;
    if (call.commands() && call.object().axisState == state_error_stop)
        return call.fail_at_once(Hooks::kind.errors.error_stop_at_answer);
    if (answer == ListAnswer::done)
        return list_taken<Hooks>(call, next_state);
    if (answer == ListAnswer::refused && (!call.commands() || is_stopped(call.object())))
        return call.aborted();
    return call.fail(Hooks::kind.errors.list);
}

template <class Hooks>
Step take_claiming_answer(Call<Hooks>& call, uint8_t next_state)
{
    const auto step = unconfirmed<Hooks>(call, Hooks::kind.axis_state);
    return step ? *step : list_taken<Hooks>(call, next_state);
}

} // namespace motion_library::coupling
