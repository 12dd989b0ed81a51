/// What `MC_KQ_AutControl` and `MC_KQ_AutCommand` share: the start of the automat and its halt. Both halt an automat whoever has
/// started it, so their token is no `Token` of the frame, which would halt only a block's own movement.
#pragma once

#include "automat_control.h"

#include "coupling/automat_list.h"
#include "coupling/coupling_kind.h"
#include "coupling/coupling_stop.h"
#include "coupling/shift_reset.h"
#include "frame/block_frame.h"
#include "frame/cyclic_data/setup_step.h"

#include "function_block_ids.h"

#include <algorithm>
#include <utility>

namespace motion_library::automat
{

/// 2 to 10 belong to the machines that set up the master's transfer and the cyclic data, the numbers from 30 to 199 to each block.
enum RunState : uint8_t
{
    watching = 20,
    command_answer,
    start_answer,
    fresh_values, ///< the cyclic values are older than the last list
    halting = 200,
    halt_answer,
    coming_to_rest
};

inline bool automat_has_axis(const McObj& slave) { return slave.axisState == state_cam_automat; }

inline bool may_start(const McObj& slave)
{
    constexpr uint16_t states[] = {state_standstill,
                                   state_discrete_motion,
                                   state_discrete_by_drive,
                                   state_discrete_update_error,
                                   state_continuous_motion,
                                   state_event_move,
                                   state_torque_control,
                                   state_cam_automat,
                                   state_cyclic_without_override};
    return std::ranges::find(states, slave.axisState) != std::end(states);
}

/// Returns how a start ends or waits because of the master, or nothing.
template <class Block>
std::optional<Step> hindrance_by_master(BlockCall<Block>& call)
{
    if (call.object().coupling.autMasterAxis == nullptr) // the source of the master was written by its number
        return std::nullopt;
    const MasterLink master = published_master(&call.axis());
    if (master.is_being_homed())
        return Step::wait;
    return uses_common_master(call.object().automat) ? coupling::hindrance_by_ring(call, master)
                                                     : std::nullopt;
}

/// Has the values of the start state take effect that wait for the next state. Those of state 0 do not: it has none.
void put_start_state_in_force(AutomatList&, const CamAutParShadow& drive);

/// Enters a lock, or its end. What has been written before takes effect, at once unless the automat runs: somebody else may write
/// before the next start, and then nobody knows it any more. `starts` tells that a start or restart follows in the same list.
void add_lock(AutomatList&, const DRX40AXIS_typ& slave, uint8_t mode, bool starts);

/// Enters the command, `ncSTART` or `automat_restart`, with all that goes before it but the `ShiftReset`. The automat starts with
/// the values that were written last, unless a lock is set.
void add_start(AutomatList&, DRX40AXIS_typ& slave, uint16_t command, float deceleration);

template <class Block>
constexpr BlockRules<Block> run_rules(uint16_t fb_id)
{
    return {.fb_id = fb_id,
            .on_disable = OnDisable::own_way,
            .halt_state = halting,
            .must_halt = [](const Block& block) {
                return block.State != idle_state && automat_has_axis(object_of(block.SlaveLatch));
            }};
}

template <class Block>
Step await_fresh_values(BlockCall<Block>& call)
{
    call.block.CyclicMark = cyclic_mark(&call.axis());
    return call.go(fresh_values, Step::wait);
}

/// Sends a list of commands. One that starts the automat claims the slave.
template <class Block>
Step send_commands(BlockCall<Block>& call, ParameterList& list, ListKind kind, bool starts)
{
    const Step step = call.send(list, kind, starts ? start_answer : command_answer, with_drive_blocks);
    if (call.block.State == start_answer) {
        claim_axis(call.object(), call.fb_id(), call.block.StartToken, state_cam_automat,
                   call.trigger_mark());
        call.object().automat.wasStarted = true;
    }
    return step;
}

template <class Block>
bool was_sent(const Block& block)
{
    return block.State == start_answer || block.State == command_answer;
}

template <class Block>
Step take_command_answer(BlockCall<Block>& call)
{
    const AxisLock lock(&call.axis());
    if (!lock)
        return Step::wait;
    McObj& slave = call.object();
    switch (call.take_answer()) {
    case ListAnswer::pending: return Step::wait;
    case ListAnswer::error: end_claim(slave, call.block.StartToken); return call.fail(error::drive_error);
    case ListAnswer::refused: return call.aborted();
    default: break;
    }
    if (call.block.State == start_answer &&
        !confirm_command(slave, call.fb_id(), call.block.StartToken, state_cam_automat))
        return slave.axisState == state_error_stop ? call.fail(error::drive_error) : call.aborted();
    if (call.block.State == start_answer)
        slave.automatOfCoupling = false;
    return await_fresh_values(call);
}

/// Ends the halt: with its error, idle when `Enable` has fallen, and else the block goes on.
template <class Block>
Step end_halt(BlockCall<Block>& call)
{
    call.block.StartToken = 0;
    return call.halts_for_error() || !call.enabled() ? call.halted() : await_fresh_values(call);
}

/// Ends a halt that another block, a stop or an error of the drive has taken out of the block's hands.
template <class Block>
Step lose_halt(BlockCall<Block>& call)
{
    if (call.enabled() && call.object().axisState == state_error_stop)
        return call.fail_at_once(error::drive_error);
    constexpr bool shows_abort = requires { call.block.CommandAborted; };
    return shows_abort && call.enabled() ? call.aborted() : end_halt(call);
}

/// Ends the block after `Enable` has fallen.
template <class Block>
Step shut_down(BlockCall<Block>& call)
{
    return call.go(automat_has_axis(call.object()) ? uint8_t{halting} : idle_state);
}

/// Sends the halt, whose entries `enter` adds. From here on `StartToken` is that of the start that is being halted.
template <class Block, class Enter>
Step send_halt(BlockCall<Block>& call, Enter enter)
{
    if (!automat_has_axis(call.object()))
        return lose_halt(call);
    ParameterList list = call.list();
    if (!list || !automat_has_axis(call.object()))
        return Step::wait;
    enter(list);
    call.block.StartToken = call.object().command.token;
    return call.send(list, ListKind::movement_no_shadows, halt_answer, with_drive_blocks);
}

template <class Block>
Step take_halt_answer(BlockCall<Block>& call)
{
    const ListAnswer answer = call.take_answer();
    if (answer == ListAnswer::pending)
        return Step::wait;
    if (answer == ListAnswer::error && automat_has_axis(call.object()) && !call.halts_for_error())
        call.block.DeferredError = error::drive_error;
    return call.go(coming_to_rest, Step::wait);
}

template <class Block>
Step come_to_rest(BlockCall<Block>& call)
{
    McObj& slave = call.object();
    const AxisLock lock(&call.axis());
    if (!lock)
        return Step::wait;
    if (!automat_has_axis(slave) || slave.command.token != call.block.StartToken)
        return lose_halt(call);
    if (coupling::moves(call.axis()))
        return Step::wait;
    enter_state(lock, slave, state_at_rest(call.axis()));
    release_command(slave, slave.command.fb_id, call.block.StartToken);
    return end_halt(call);
}

} // namespace motion_library::automat
