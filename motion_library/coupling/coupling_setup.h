/// The stages of a coupling, from its trigger to the drive's answer to its program.
#pragma once

#include "coupling/coupling_lists.h"
#include "frame/network_channels/link_step.h"
#include "frame/service_request.h"

#include <algorithm>
#include <optional>

namespace motion_library::coupling
{

// Passed to `ready` ahead of anything that moves or links the slave. A slave that lacks one of the
// two makes the block wait, not fail.
inline constexpr uint32_t can_move = check::slave_controller_on | check::slave_homed;

constexpr bool starts_from(const CouplingKind& kind, uint16_t axis_state)
{
    // An empty list allows every state but those of synchronized motion. Their group stands in the
    // high byte, so the shift drops the particular state in the low one.
    if (kind.start_states.empty())
        return axis_state >> 8 != plcopen_state::synchronized_motion;
    return std::ranges::find(kind.start_states, axis_state) != kind.start_states.end();
}

constexpr uint8_t first_state_of(Stage stage)
{
    switch (stage) {
    case Stage::claim: return claiming;
    case Stage::link: return channel_setup::sender;
    case Stage::application: return sending_application;
    case Stage::reads: return cyclic_setup::read;
    case Stage::writes: return cyclic_setup::write;
    case Stage::approach: return sending_approach;
    case Stage::master_value: return asking_master;
    default: return sending_program;
    }
}

/// Returns whether a block of this kind has the slave coupled.
constexpr bool is_coupled_by(const CouplingKind& kind, const McObj& slave)
{
    // The kind is compared, not the instance, so a slave coupled by another instance of the same
    // block counts as well.
    return slave.command.fb_id == kind.fb_id && slave.axisState == kind.axis_state;
}

/// Returns whether the slave is in a coupling that a new edge changes instead of starting one.
constexpr bool takes_over(const CouplingKind& kind, const McObj& slave)
{
    return kind.takes_over && is_coupled_by(kind, slave);
}

/// Goes to the first of the stages that is needed. A running coupling is neither approached nor started.
template <class Hooks>
Step enter_stages(Call<Hooks>& call, std::span<const Stage> stages)
{
    const bool running = takes_over(Hooks::kind, call.object());
    for (const Stage stage : stages) {
        // Relies on the order in `Stage`: the approach and whatever is declared after it belong to
        // a start only. Earlier stages are still gone through for a running coupling when the hook
        // needs them.
        if (running && stage >= Stage::approach) {
            // Another instance may have sent the last list, so the mark is taken afresh here and
            // not left from a list of this block.
            call.kept.CyclicMark = cyclic_mark(&call.axis());
            return call.go(values_before_take_over);
        }
        if (Hooks::needs(call.block, stage))
            return call.go(first_state_of(stage));
    }
    return call.go(sending_program);
}

template <class Hooks>
Step leave_stage(Call<Hooks>& call, Stage done)
{
    // Searches on behind `done` in the kind's own list: with claim, link and reads, leaving link
    // looks at reads only. `done` must be in that list, since the search would otherwise give the
    // end, and one past it is no valid start.
    const auto stages = Hooks::kind.stages;
    return enter_stages<Hooks>(call, {std::ranges::find(stages, done) + 1, stages.end()});
}

/// Returns how a stage ends that must not go on, or nothing.
template <class Hooks>
std::optional<Step> hindrance(Call<Hooks>& call)
{
    // Runs before each list of the setup and before the master is asked, because the slave may
    // have changed hands or state since the last stage. Waiting comes first, so a slave that is
    // switched off keeps the block waiting whatever its state.
    if (!call.ready(can_move))
        return Step::wait;
    // Comes before the look at the claim, so the block shows the slave's error and not merely that
    // it was aborted.
    if (call.object().axisState == state_error_stop)
        return release_and_fail(call, Hooks::kind.errors.error_stop_before);
    if (has_stage(Hooks::kind, Stage::claim) && !call.claimed())
        return call.aborted();
    // Without a claim, another coupling may have started meanwhile: its automat must not be touched.
    if (!has_stage(Hooks::kind, Stage::claim) && !starts_from(Hooks::kind, call.object().axisState))
        return call.fail(Hooks::kind.errors.wrong_state);
    return hindrance_by_ring(call, master_of(call.block));
}

// ---- The trigger and the claim

/// A refused edge leaves a coupling alone that it was meant to change.
template <class Hooks>
Step refuse(Call<Hooks>& call, uint16_t error)
{
    return takes_over(Hooks::kind, call.object()) ? call.fail_at_once(error) : call.fail(error);
}

// Judges an edge before anything is claimed, then picks the way. A change to a coupling that this
// instance commands goes to `claiming_change`. A start, and a change to another instance's
// coupling, go through the stages.
template <class Hooks>
Step begin(Call<Hooks>& call)
{
    // The controller and the homing are not asked for yet, so wrong inputs are refused even while
    // the slave is switched off.
    if (!call.ready(check::initialised))
        return Step::wait;
    if (!axesLinkable(&call.master(), &call.axis()))
        return refuse<Hooks>(call, error::axis_invalid);
    if (const uint16_t error = Hooks::take_inputs(call.block))
        return refuse<Hooks>(call, error);
    Hooks::notice(call.block);

    const CouplingKind& kind = Hooks::kind;
    if (takes_over(kind, call.object())) {
        // A change cannot exchange the master. If the running coupling follows parameter 0 of an
        // axis, which is the axis itself, an edge that names parameter 500 of the same axis is
        // refused. So is an edge for a slave that stands.
        const MasterLink running = published_master(&call.axis());
        if (running.master != &call.master() || running.parId != call.kept.MasterParIDLatch ||
            !moves(call.axis()))
            return refuse<Hooks>(call, kind.errors.wrong_state);
        if (call.commands())
            return call.go(claiming_change);
    } else if (!starts_from(kind, call.object().axisState)) {
        return refuse<Hooks>(call, kind.errors.wrong_state);
    } else if (&call.master() == &call.axis() && call.kept.MasterParIDLatch == 0) {
        // An axis cannot follow its own position. It may be named as its own master only when a
        // parameter is the source, as `choose_master` does when no master is connected.
        return call.fail(error::master_axis_missing);
    }
    return enter_stages<Hooks>(call, kind.stages);
}

template <class Hooks>
Step claim_slave(Call<Hooks>& call)
{
    const CouplingKind& kind = Hooks::kind;
    // Nothing is entered in this list. It is taken for the lock that it holds, which `claim`
    // needs.
    const ParameterList locks = call.list();
    if (!locks)
        return Step::wait;
    // Checked again although `begin` has done so: the state may have changed before the lock was
    // obtained.
    if (!starts_from(kind, call.object().axisState) && !takes_over(kind, call.object()))
        return call.fail(kind.errors.wrong_state);
    if (call.stopped())
        return call.aborted();
    call.claim(locks, kind.axis_state);
    return leave_stage<Hooks>(call, Stage::claim);
}

/// A block that changes its own coupling claims the slave once more, so that the change has its place among the commands of
/// others. Whoever came before it may have got the slave meanwhile. Whoever has come later and claimed it keeps his claim.
template <class Hooks>
Step claim_change(Call<Hooks>& call)
{
    const ParameterList locks = call.list();
    if (!locks)
        return Step::wait;
    if (!call.commands()) {
        // The slave is lost, so the change becomes a start. The old token goes, and `claim_slave`
        // checks the slave's state anew.
        call.kept.Token = 0;
        return call.stopped() ? call.aborted() : call.go(claiming);
    }
    if (!call.stopped() && !call.overtaken())
        call.claim(locks, Hooks::kind.axis_state);
    return call.go(taking_over);
}

// ---- The master's transfer and the cyclic data

template <class Hooks>
Step link_master(Call<Hooks>& call)
{
    // Called again for each state of the transfer machine, because `set_up` sends every state here
    // that it does not name. The stage is left only through the function passed along.
    if (!call.ready(can_move))
        return Step::wait;
    return transfer_master(call, call.kept.MasterParIDLatch,
                           [&] { return leave_stage<Hooks>(call, Stage::link); });
}

template <class Hooks>
Step after_setup(Call<Hooks>& call, Stage stage, SetupResult result, uint16_t error)
{
    switch (result) {
    case SetupResult::done: return leave_stage<Hooks>(call, stage);
    case SetupResult::aborted: return call.aborted();
    // Ends without an error and without showing the command as aborted.
    case SetupResult::released: return call.go(idle_state);
    case SetupResult::error: return call.fail(error);
    default: return Step::wait;
    }
}

template <class Hooks>
Step set_up_reads(Call<Hooks>& call)
{
    auto& kept = call.kept;
    // Built anew on each call. What has to last from one call to the next, the state and both lock
    // keys, stands in `kept`.
    CyclicReadRequest request = {.axis = &call.axis(),
                                 .state = kept.State,
                                 .listKey = kept.ListLockKey,
                                 .cyclicKey = kept.CyclicLockKey,
                                 .line = call.line};
    if (has_stage(Hooks::kind, Stage::claim)) {
        request.token = kept.Token;
        // For a block with `Execute` the trigger counts as held throughout, since a falling
        // `Execute` does not end its command. A block with `Enable` must still be enabled.
        request.triggerHeld = HasExecute<typename Hooks::Block> || call.enabled();
        request.asMovement = true;
    }
    Hooks::reads(call.block, request);
    const SetupResult result = CyclicReadInit(request, call.fb_id());
    return after_setup<Hooks>(call, Stage::reads, result, request.errorId);
}

template <class Hooks>
Step set_up_writes(Call<Hooks>& call)
{
    auto& kept = call.kept;
    // Unlike for the reads, no token is filled in here. A lost claim shows in `hindrance` at the
    // latest, before the next list is sent.
    CyclicWriteRequest request = {.axis = &call.axis(),
                                  .state = kept.State,
                                  .listKey = kept.ListLockKey,
                                  .cyclicKey = kept.CyclicLockKey,
                                  .line = call.line};
    Hooks::writes(call.block, request);
    const SetupResult result = CyclicWriteInit(request, call.fb_id());
    return after_setup<Hooks>(call, Stage::writes, result, request.errorId);
}

// ---- The drive blocks

template <class Hooks>
Step send_application(Call<Hooks>& call)
{
    if (const auto step = hindrance<Hooks>(call))
        return *step;
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    DriveBlocks blocks = Hooks::drive_blocks(call.block);
    // A booking that fails without an error number is only not possible yet, and is tried again on
    // the next call.
    if (const Booking booking = blocks.book(); !booking)
        return booking.error != 0 ? call.fail(booking.error) : Step::wait;
    Hooks::application(call.block, blocks, list);
    // With nothing to send there will be no answer, so waiting in `application_answer` would never
    // end.
    if (list.count() == 0)
        return leave_stage<Hooks>(call, Stage::application);
    return call.send(list, ListKind::movement, application_answer, with_drive_blocks);
}

template <class Hooks>
Step take_application_answer(Call<Hooks>& call)
{
    switch (call.take_answer()) {
    case ListAnswer::pending: return Step::wait;
    case ListAnswer::done: return leave_stage<Hooks>(call, Stage::application);
    case ListAnswer::refused: return call.aborted();
    default: return call.fail(Hooks::kind.errors.list);
    }
}

// ---- The approach

template <class Hooks>
Step send_approach(Call<Hooks>& call)
{
    if (const auto step = hindrance<Hooks>(call))
        return *step;
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    if (const uint16_t error = Hooks::approach(call.block, list))
        return call.fail(error);
    // `unconfirmed` and `end_failed_start` read this to choose the error numbers of the approach
    // instead of those of the program.
    call.kept.ListId = list_id::approach;
    return call.send(list, ListKind::movement, approach_answer);
}

template <class Hooks>
Step wait_for_approach(Call<Hooks>& call)
{
    // Whoever has taken the slave also owns its movement, so its standstill would say nothing
    // about this approach.
    if (!call.commands())
        return call.aborted();
    if (call.object().axisState == state_error_stop)
        return release_and_fail(call, Hooks::kind.errors.error_stop);
    if (moves(call.axis()))
        return Step::wait;
    // The approach is over. `commanded_speed` would otherwise go on counting its velocity for a
    // slave that stands.
    call.object().plcopen.CommandedVelocity = 0;
    return leave_stage<Hooks>(call, Stage::approach);
}

// ---- The master's position. A coupled block may ask for it too.

template <class Hooks>
Step give_master_value(Call<Hooks>& call, int32_t position)
{
    if (const uint16_t error = Hooks::master_value(call.block, position))
        return call.fail(error);
    // Serves the setup and the running coupling, told apart by the state's number: `asking_master`
    // is 16 and goes on with the stages, `asking_master_again` is 37, above `coupled` with 31, and
    // returns there.
    return call.kept.State >= coupled ? call.go(coupled) : leave_stage<Hooks>(call, Stage::master_value);
}

template <class Hooks>
Step ask_master(Call<Hooks>& call, uint8_t answer_state)
{
    const uint16_t parameter = call.kept.MasterParIDLatch;
    // Without a parameter the axis itself is the master. Its position is at hand, so no request is
    // made and `answer_state` is skipped.
    if (parameter == 0)
        return give_master_value<Hooks>(call, call.master().status.position);
    switch (request_number(&call.master(), call.kept.MasterListLockKey, parameter, call.fb_id())) {
    case ServiceStart::accepted: return call.go(answer_state, Step::wait);
    // The state stays, so the request is repeated on the next call.
    case ServiceStart::later: return Step::wait;
    default: return call.fail(error::input_parameter_invalid);
    }
}

template <class Hooks>
Step take_master_answer(Call<Hooks>& call)
{
    const NumberAnswer number =
        take_number(&call.master(), call.kept.MasterListLockKey, call.kept.MasterParIDLatch);
    switch (number.answer) {
    case ServiceAnswer::pending: return Step::wait;
    case ServiceAnswer::done: return give_master_value<Hooks>(call, number.position);
    default: return call.fail(error::input_parameter_invalid);
    }
}

// ---- The program

template <class Hooks>
Step send_program(Call<Hooks>& call)
{
    if (const auto step = hindrance<Hooks>(call))
        return *step;
    // Asked after `hindrance`, so a block whose hook holds the program back still notices an error
    // or the loss of the slave.
    if (!Hooks::is_ready_for_program(call.block))
        return Step::wait;
    // The program makes no claim of its own: where one is needed, the claim stage has made it. An
    // empty program skips `program_answer` and goes on in `first_values`.
    constexpr Wish program = {.what = Wish::For::list, .id = list_id::program, .resets_shifts = true};
    return send_list<Hooks>(call, program, program_answer, first_values);
}

/// Runs the states below `first_values`.
template <class Hooks>
Step set_up(Call<Hooks>& call)
{
    switch (call.kept.State) {
    case claiming: return claim_slave<Hooks>(call);
    case cyclic_setup::read:
    case cyclic_setup::read_list:
    case cyclic_setup::read_confirmation: return set_up_reads<Hooks>(call);
    case cyclic_setup::write:
    case cyclic_setup::write_list: return set_up_writes<Hooks>(call);
    case sending_application: return send_application<Hooks>(call);
    case application_answer: return take_application_answer<Hooks>(call);
    case sending_approach: return send_approach<Hooks>(call);
    case approach_answer: {
        // The approach is confirmed with an axis state of its own. The slave takes the coupled
        // state of the kind only with the program.
        const auto step = unconfirmed<Hooks>(call, state_cam_approach);
        return step ? *step : call.go(approaching, Step::wait);
    }
    case approaching: return wait_for_approach<Hooks>(call);
    case asking_master: {
        const auto step = hindrance<Hooks>(call);
        return step ? *step : ask_master<Hooks>(call, master_answer);
    }
    case master_answer: return take_master_answer<Hooks>(call);
    case sending_program: return send_program<Hooks>(call);
    case program_answer:
        // After a claim the answer must also make the block the slave's commander. Without one
        // only the list itself is answered.
        return has_stage(Hooks::kind, Stage::claim) ? take_claiming_answer<Hooks>(call, first_values)
                                                    : take_plain_answer<Hooks>(call, first_values);
    case start_failed: return end_failed_start<Hooks>(call);
    default: return link_master<Hooks>(call);
    }
}

} // namespace motion_library::coupling
