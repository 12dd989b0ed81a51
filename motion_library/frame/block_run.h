/// How the frame runs one call of a block: the bodies of `BlockCall` that no block has to know. Include `block_frame.h`.
/// They are `inline` because the compiler then joins them, which saves a working block a third of its time. What few calls need
/// stays apart: a start, a check that does not pass at first sight, a block that holds a lock or waits for one.
#pragma once

#include "frame/block_frame.h"

namespace motion_library
{

// ---- One call

template <class Block>
inline uint16_t BlockCall<Block>::take_axes()
{
    uint16_t error = 0;
    if constexpr (HasAxis<Block>) {
        DRX40AXIS_typ* const axis = axis_input_of(block);
        DRX40AXIS_typ* master = nullptr;
        if constexpr (HasMaster<Block>) {
            // With a `MasterParID` set, a `Master` of 0 is replaced by the slave, which is then
            // checked and latched in its place. `axes_unchanged` makes the same replacement; if
            // the two differed, a running block would seem to have changed its master.
            master = block.Master == nullptr && master_may_be_missing() ? axis : block.Master;
            if (!axisValid(master, kept.MasterLatch, error))
                return error;
        }
        const bool all = axis == all_axes() && rules_.axis_input == AxisInput::or_all_axes;
        const bool none = axis == nullptr && rules_.axis_input == AxisInput::optional;
        if (!all && !none && !axisValid(axis, latched_axis(), error))
            return error;
        // The keys, the place in line and the token belong to the axes latched so far, so they
        // have to go before the latches below are overwritten. Another master costs only the keys
        // and the place; another axis also costs the token and the mark.
        if (axis != latched_axis() || master != latched_master()) {
            give_back_keys();
            leave_kept_place();
        }
        if (axis != latched_axis()) {
            forget_token();
            forget_stops(block);
        }
        axis_latch_of(block) = axis;
        mark_trigger();
        if constexpr (HasMaster<Block>)
            kept.MasterLatch = master;
        if constexpr (HasMasterParId<Block>)
            kept.MasterParIDLatch = block.MasterParID;
    }
    return error;
}

template <class Block>
inline void BlockCall<Block>::begin_call()
{
    static_assert(!HasExecute<Block> || !HasKeys<Block> || HasEdgeLatch<Block>,
                  "a command that comes while the block is Busy would be lost");
    bool rose = false;
    if constexpr (HasEdgeLatch<Block>) {
        static_assert(std::is_same_v<decltype(kept.ExecuteLatch), uint8_t>, "see `edge`");
        // A short pulse is not lost: from 0, a rise gives 1 | 2 = 3, and the fall leaves 2, which
        // still waits. Once an edge is served, 3 becomes 1, and the same level asks for nothing
        // more.
        rose = edge::note(kept.ExecuteLatch, trigger_);
        if (working() && rules_.on_edge == OnEdge::ignore)
            drop_edge();
        else if (rose)
            forget_stops(block);
    }
    if constexpr (HasEnableLatch<Block>)
        kept.EnableFell = working() ? !trigger_ : fall_waits(block);
    // Has to be read before a state runs, while `Busy` still has the value that the last call gave
    // the caller. Only a result that was shown then may be released by a falling trigger.
    result_shown_ = has_result() && !block.Busy;
    if (!bound())
        return lose_library();
    mark_trigger();
    if (!working())
        return;
    if (holds_key() || !connected())
        find_losses();
    // A restart gives the list key back in `interrupted`, so the place for the new command is kept
    // now, while the block still holds the lock.
    if constexpr (RepeatsCommands<Block>) {
        if (rose && rules_.on_edge == OnEdge::restart && has_axis() &&
            holds(object().parArrayLock, kept.ListLockKey))
            keep_place_for_next(object().parArrayLock, kept.ListLockKey, line);
    }
}

template <class Block>
template <class StepFunction>
inline void BlockCall<Block>::run_states(StepFunction step)
{
    // One call can pass through a result, a new start and the first working state. `run_state`
    // counts the starts, which stops a block that would end and start over and over.
    while (run_state(step) == Step::next) {}
}

template <class Block>
inline void BlockCall<Block>::end_call()
{
    if (event_ != 0)
        writeNetTraceInfo(fb_id() << 16 | event_, latched_axis(), info_ << 16 | kept.ErrorNumber);
    // A step may leave the block in `idle_state` although it has started. `starting_` keeps such a
    // block Busy, where `end` would take away its keys and its token.
    if (working() || (kept.State == idle_state && starting_) || manager_reads())
        show_work();
    else
        end();
    // The mark lasts as long as the command it belongs to. If it went while an edge still waits, a
    // later one would be taken, and a stop in between would go unnoticed.
    if (HasExecute<Block> ? !block.Busy && !edge_waits() : !wants_to_move(block))
        forget_stops(block);
    else if constexpr (requires { kept.RestartLatch; })
        mark_trigger(); // such a block takes an input that is still set for a new edge when it begins
}

template <class Block>
inline bool BlockCall<Block>::master_may_be_missing() const
{
    if constexpr (requires { block.MasterParID; }) {
        if (block.MasterParID != 0)
            return true;
    }
    return rules_.axis_input == AxisInput::master_optional;
}

template <class Block>
inline void BlockCall<Block>::mark_trigger()
{
    if constexpr (HasAbortLatch<Block>) {
        if (kept.AbortLatch == 0 && (HasEdgeLatch<Block> ? edge_waits() : wants_to_move(block)) && has_axis())
            kept.AbortLatch = trigger_has_to_wait() ? mark_of_own_moment(object()) : mark_of_now(object());
    }
}

// Tells whether the trigger has come before its command can begin: the axis is not initialised, a
// block with `OnEdge::wait` still works, or a block with `Enable` has yet to end or still works
// with a token. `mark_trigger` chooses the kind of mark by this.
template <class Block>
inline bool BlockCall<Block>::trigger_has_to_wait() const
{
    if (object().initDone == 0) // the axis still gets its parameters
        return true;
    // Where there is a `RestartLatch`, `Enable` does not start the movement.
    if constexpr (HasExecute<Block>)
        return working() && rules_.on_edge == OnEdge::wait;
    else if constexpr (!HasToken<Block> || requires { kept.RestartLatch; })
        return false;
    else
        return fall_waits(block) || (working() && kept.Token != 0);
}

template <class Block>
[[gnu::noinline]] bool BlockCall<Block>::may_begin()
{
    if constexpr (HasAbortLatch<Block> && HasToken<Block>) {
        if (has_axis() && overtaken() && !owns_axis() && object().axisState != state_error_stop) {
            aborted();
            // An edge that still waited would count as a replacement in `hold_result`, and the
            // block could start again instead of showing the abort.
            drop_edge();
            return false;
        }
    }
    return true;
}

// ---- One state

template <class Block>
template <class StepFunction>
inline Step BlockCall<Block>::run_state(StepFunction& step)
{
    if (working()) {
        if (interrupted())
            return Step::next;
    } else {
        if (manager_reads())
            return Step::wait;
        if (has_result())
            return hold_result();

        // A block that has come back to idle with `Execute` still set waits for the next edge.
        if (!(HasEdgeLatch<Block> ? edge_waits() : trigger_) || starts_++ == most_starts)
            return Step::wait;
        clear_outputs();
        if (const uint16_t error = take_axes())
            return fail(error);
        if (!may_begin())
            return Step::next;
        starting_ = true;
    }
    const Step result = run_step(step);
    // The edge is served only when the block has left `idle_state`. If the first step has to wait
    // there, the next call runs the whole start again and checks the axes anew.
    if (starting_ && kept.State != idle_state) {
        starting_ = false;
        drop_edge();
    }
    return result;
}

template <class Block>
[[gnu::always_inline]] inline bool BlockCall<Block>::interrupted()
{
    const auto state = kept.State;
    if constexpr (HasExecute<Block>) {
        // An axis that has to be halted is not dropped for another one.
        if (rules_.on_edge == OnEdge::restart && new_edge() && (axes_unchanged() || !needs_halt())) {
            give_back_keys();
            go(idle_state);
            return true;
        }
    } else if (!enabled()) {
        // A block that halts for an error goes on with its halt although `Enable` has fallen. The
        // state is then unchanged, so the result is false and the step still runs.
        if (rules_.on_disable == OnDisable::end && !halts_for_error())
            go(idle_state);
        return kept.State != state;
    }
    if (!has_axis() || ready(rules_.always_checked))
        return false;
    // A check that does not pass has either failed the block, which changed its state, or given no
    // verdict yet. In the second case the state is the same, and `run_step` leaves the step out.
    held_back_ = kept.State == state;
    return !held_back_;
}

template <class Block>
template <class StepFunction>
inline Step BlockCall<Block>::run_step(StepFunction& step)
{
    if (held_back_)
        return Step::wait;
    const auto state = kept.State;
    bool in_line = false;
    for_each_key([&](const HeldKey& held) {
        if (waits(held.key)) {
            expect_request(*held.list, held.key);
            in_line = true;
        }
        look_for_answer(held.lock, held.key);
    });
    if constexpr (SendsRequests<Block>) {
        if (has_axis())
            hand_over_mark_ = hand_over_mark(object());
    }
    const Step result = step();
    // A step keeps its place in line by asking for the lock again each time it runs. A key that
    // was waiting before the step and was not asked for leaves the line.
    if (in_line)
        for_each_key([](const HeldKey& held) {
            if (waits(held.key))
                leave_line_unless_asked(*held.list, held.key);
        });
    // An answer stays for a step that keeps its state. After a change it is dropped, or the new
    // state could take it for the answer to a request of its own.
    if (kept.State == state)
        return result;
    for_each_key([](const HeldKey& held) { drop_seen_answer(held.lock, held.key); });
    // The halt begins in this same call, even if the step that failed answered `wait`.
    const bool begins_halt = halts_for_error() && kept.State == rules_.halt_state;
    return begins_halt ? Step::next : result;
}

template <class Block>
inline Step BlockCall<Block>::hold_result()
{
    // Without an edge latch, a trigger that is set is taken for the one that started the block.
    const bool replaced = edge_waits() && rules_.on_edge != OnEdge::ignore;
    // A result that has been shown goes when the trigger falls or a new edge waits. One not yet
    // shown gives way only to an edge that the block does not ignore: a `Done` is then skipped,
    // but an error stays until a call has shown it.
    const bool released = result_shown_ && (!trigger_ || edge_waits());
    if (!released && !(replaced && kept.State != error_state))
        return Step::wait;
    if (!result_shown_)
        report(0);
    // The block may reach another result within this call, and that one has not been shown yet.
    result_shown_ = false;
    let_go();
    kept.ErrorNumber = 0;
    return go(idle_state);
}

// ---- Checks

template <class Block>
inline bool BlockCall<Block>::axes_unchanged() const
{
    bool unchanged = true;
    if constexpr (HasAxis<Block>)
        unchanged = axis_input_of(block) == latched_axis();
    if constexpr (HasMaster<Block>)
        unchanged &= (block.Master != nullptr ? block.Master : latched_axis()) == kept.MasterLatch;
    if constexpr (HasMasterParId<Block>)
        unchanged &= block.MasterParID == kept.MasterParIDLatch;
    return unchanged;
}

template <class Block>
[[gnu::noinline]] bool BlockCall<Block>::test(uint32_t conditions, const CheckedInputs& inputs)
{
    if (awaits_answer() || halts_for_error())
        return true;
    uint16_t error = 0;
    // False from either test means that there is no verdict yet, so the state stays as it is. An
    // error is a verdict and goes to `fail`. This function returns false for both; `interrupted`
    // tells them apart by the state.
    if (!test_master(conditions, inputs, error) ||
        (error == 0 && conditions != 0 && !test_axis(conditions, inputs, error)))
        return false;
    if (error != 0)
        fail(error);
    return error == 0;
}

template <class Block>
inline bool BlockCall<Block>::test_master([[maybe_unused]] uint32_t& conditions,
                                          [[maybe_unused]] const CheckedInputs& inputs,
                                          [[maybe_unused]] uint16_t& error) const
{
    if constexpr (HasMaster<Block>) {
        CheckFunctMultiRequest request = {.slave = axis_input_of(block),
                                          .latchedSlave = latched_axis(),
                                          .master = block.Master,
                                          .latchedMaster = kept.MasterLatch,
                                          .flags = conditions,
                                          .channelIndex = inputs.send_channel};
        if constexpr (HasMasterParId<Block>) {
            request.masterParId = block.MasterParID;
            request.latchedMasterParId = kept.MasterParIDLatch;
        }
        if ((conditions & check::axis_unchanged) != 0)
            request.flags |= check::master_unchanged | check::slave_unchanged;
        if ((conditions & check::initialised) != 0)
            request.flags |= check::master_initialised | check::slave_initialised;
        // The request already has its own copy of the flags, so these two are left to it and
        // `test_axis` gets the rest. With `check::ready` as the only condition nothing remains,
        // and `test_axis` is not called.
        conditions &= ~(check::ready | check::send_channel_active);
        if (!CheckFunctMulti(request))
            return false;
        error = request.errorId;
    }
    return true;
}

template <class Block>
inline bool BlockCall<Block>::test_axis([[maybe_unused]] uint32_t conditions,
                                        [[maybe_unused]] const CheckedInputs& inputs,
                                        [[maybe_unused]] uint16_t& error) const
{
    if constexpr (HasAxis<Block>) {
        CheckFunctRequest request = {axis_input_of(block), latched_axis(),
                                     inputs.input1.now,    inputs.input1.latched,
                                     inputs.input2.now,    inputs.input2.latched,
                                     inputs.input3.now,    inputs.input3.latched,
                                     conditions,           0,
                                     inputs.send_channel};
        if (!CheckFunctSingle(request))
            return false;
        error = request.errorId;
    }
    return true;
}

template <class Block>
inline bool BlockCall<Block>::needs_halt() const
{
    if (rules_.must_halt == nullptr || !has_axis() || !rules_.must_halt(block) || is_lost(latched_axis()))
        return false;
    if constexpr (HasToken<Block>)
        return rules_.halt_restores || (owns_axis() && !is_stopped(object()));
    return true;
}

template <class Block>
inline bool BlockCall<Block>::bound() const
{
    const auto gone = [](const DRX40AXIS_typ* axis) {
        // The order matters: 0 and `all_axes()` are sorted out before `head` is read, and
        // `nc_object` has to be there before its `mc_obj` is.
        return axis != nullptr && axis != all_axes() &&
               (axis->head.nc_object == nullptr || axis->head.nc_object->mc_obj == nullptr);
    };
    return p_mc_list != nullptr && !gone(latched_axis()) && !gone(latched_master());
}

template <class Block>
inline void BlockCall<Block>::lose_library()
{
    // Keys and token are only forgotten here. `give_back_keys` and `forget_token` are for axes
    // that still have their objects.
    forget_keys(block);
    forget_stops(block);
    if constexpr (HasToken<Block>)
        kept.Token = 0;
    if constexpr (HasMasterLatch<Block>)
        kept.MasterLatch = nullptr;
    if constexpr (HasAxis<Block>)
        axis_latch_of(block) = nullptr;
    if (working()) {
        fail_at_once(error::initialization_failed);
        report(0);
    }
}

template <class Block>
[[gnu::noinline]] void BlockCall<Block>::find_losses()
{
    bool own_lost = false;
    bool master_lost = false;
    bool lock_lost = false;
    bool place_lost = false;
    if (!connected())
        (is_lost(latched_axis()) ? own_lost : master_lost) = true;
    // A key that holds its lock is in order, and one that waits needs its place in line. Any other
    // names a lock that the block no longer has, and becomes 0: if the lock was passed on, the
    // lock is lost, otherwise the drive of the key's axis.
    for_each_key([&](const HeldKey& held) {
        if (holds(held.lock, held.key))
            return note_call(held.lock);
        if (waits(held.key)) {
            place_lost |= !has_place(*held.list, held.key);
            return;
        }
        held.key = 0;
        if (held.lock.passed_on)
            lock_lost = true;
        else
            (held.axis == latched_axis() ? own_lost : master_lost) = true;
    });
    if (rules_.lost_drive == LostDrive::ignored)
        return;
    if (own_lost)
        fail_at_once(error::connection_lost);
    else if (lock_lost)
        lose_lock();
    else if (master_lost && !halts_for_error() && !awaits_answer())
        fail(error::connection_lost);
    if constexpr (HasAbortLatch<Block> && HasToken<Block>) {
        if (place_lost && working() && !commands())
            aborted(); // no command starts long after its edge
    }
}

template <class Block>
inline void BlockCall<Block>::lose_lock()
{
    if (halts_for_error() && needs_halt())
        go(rules_.halt_state); // nobody knows whether the drive has taken the last list of the halt
    else
        fail(error::aborted_by_other_block);
}

// ---- What the block holds

template <class Block>
inline void BlockCall<Block>::forget_token()
{
    // While the block commands the axis, the axis keeps the token as `unwatched`; otherwise the
    // claim is ended. The record's own token becomes 0 in both cases. The old axis must still be
    // latched here.
    if constexpr (HasToken<Block>) {
        if (has_axis() && commands())
            object().command.unwatched = kept.Token;
        else if (has_axis())
            end_claim(object(), kept.Token);
        kept.Token = 0;
    }
}

template <class Block>
inline void BlockCall<Block>::leave_kept_place()
{
    // A key that is not 0 holds the lock or waits for it, and is not dealt with here. The callers
    // therefore call `give_back_keys` first.
    if constexpr (RepeatsCommands<Block>) {
        if (has_axis() && kept.ListLockKey == 0)
            leave_line(object().parArrayLock, kept.ListLockKey, line);
    }
}

template <class Block>
inline void BlockCall<Block>::let_go()
{
    give_back_keys();
    if (!edge_waits())
        leave_kept_place();
    forget_token();
    if constexpr (HasDeferredError<Block>)
        kept.DeferredError = 0;
}

// ---- Outputs

template <class Block>
inline void BlockCall<Block>::clear_outputs(bool beside_done)
{
    clear_status_outputs(block);
    // The block's own outputs survive only next to `Done`. As `beside_done` is also the new value
    // of `Done`, one argument settles both.
    for (size_t i = 0; i < output_count_ && !beside_done; ++i)
        *outputs_[i] = false;
    if constexpr (requires { block.Done; })
        block.Done = beside_done;
    if constexpr (requires { block.CommandAborted; })
        block.CommandAborted = false;
}

template <class Block>
inline void BlockCall<Block>::show_work()
{
    block.ErrorID = working() ? kept.ErrorNumber : 0;
    block.Error = block.ErrorID != 0;
    block.Busy = !block.Error;
    if (block.Error)
        clear_outputs();
}

/// An `Enable` that has come back is a new command. It takes the place of a result, but not of an error, and counts also when it
/// comes in the very next call.
template <class Block>
inline void BlockCall<Block>::replace_result()
{
    if constexpr (HasEnableLatch<Block>) {
        const bool set = trigger_of(block);
        if (set && kept.EnableFell && kept.State != error_state)
            kept.State = idle_state;
        // With `Enable` set, the mark is true in `idle_state`: the block begins anew, and `end`
        // shows it as Busy. With `Enable` reset, it is true in a result state: the fall is
        // remembered, so the next `Enable` replaces the result. In the other two cases it is
        // false.
        kept.EnableFell = set == (kept.State == idle_state);
    }
}

template <class Block>
inline void BlockCall<Block>::end()
{
    replace_result();
    let_go();
    if (kept.State != error_state)
        kept.ErrorNumber = 0;
    clear_outputs(kept.State == done_state);
    if constexpr (requires { block.CommandAborted; })
        block.CommandAborted = kept.State == aborted_state;
    block.Busy = false;
    if constexpr (HasEnableLatch<Block>) // see `has_ended`
        block.Busy = kept.State == idle_state && kept.EnableFell;
    block.ErrorID = kept.ErrorNumber;
    block.Error = kept.State == error_state;
    // `Done` or `Error` may then be set although the state is idle. `is_idle` asks for both
    // outputs, so the next call still runs and clears them.
    if constexpr (HasExecute<Block> && !HasEdgeLatch<Block>) {
        // The result of a pulse stays in the outputs alone, so that an `Execute` in the next call counts as a new one.
        if (!trigger_) {
            kept.State = idle_state;
            kept.ErrorNumber = 0;
        }
    }
}

} // namespace motion_library
