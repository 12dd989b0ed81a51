/// What all function blocks have in common, laid over a block's record for one call. A block is its record (in include/,
/// with the member names of `block_members.h`), its working states, and one line:
///
///     Step step(BlockCall<MC_Example_typ>& call, MC_Example_typ& block)
///     {
///         switch (block.State) {
///         case idle_state: return call.axis_initialised() ? call.go(sending) : Step::wait;
///         case sending: {
///             ParameterList list = call.list();
///             if (!list)
///                 return Step::wait;
///             list.set(parid::example, block.Value);
///             return call.send(list, ListKind::setup, waiting);
///         }
///         default: return call.after_list(done_state, error::parameter_list_failed);
///         }
///     }
///
///     void MC_Example(MC_Example_typ* block) { run_block(*block, {.fb_id = fb_id::MC_Example}, step); }
///
/// The frame sees to the rest:
/// - `step` runs in `idle_state` only when the block is triggered and its axes are checked and latched, and never in the
///   three states of a result. A result shows for at least one call, and then as long as the trigger.
/// - It writes `Busy`, `Done`, `CommandAborted`, `Error` and `ErrorID`. Other outputs keep what the block wrote until
///   it ends; then those of `clear_status_outputs` and of `shows` are cleared.
/// - A block that ends gives back its keys and forgets its token.
/// - From the moment the manager accepts a request until the block has left the state in which the answer came, nothing
///   disturbs it but a lost drive: checks pass, and a new edge or a fallen `Enable` waits.
/// - A fall of `Enable` ends the block, also when it is set again before the block could follow; it then begins anew.
/// - What a state has found of the axis's state and command before it begins a list still holds while it has the list.
/// - A block with a `halt_state` goes there before it shows an error.
/// - A command that a stop has met starts no movement afterwards, also when the stop was over before the block's next call. Nor
///   does one that waited until a later one was served.
#pragma once

#include "frame/axis_checks.h"
#include "frame/block_events.h"
#include "frame/block_members.h"
#include "frame/block_rules.h"
#include "frame/drive_blocks.h"
#include "frame/drive_stop.h"
#include "frame/hand_over.h"
#include "frame/held_keys.h"
#include "frame/parameter_list.h"

#include "error_numbers.h"

#include <cstdint>
#include <optional>
#include <type_traits>

namespace motion_library
{

/// How the list that starts a command has ended.
enum class StartAnswer : uint8_t
{
    pending,
    confirmed,  ///< the block commands the axis
    list_error, ///< the drive has refused an entry
    taken_over, ///< by a stop, a homing or another block
    error_stop
};

/// One call of a block: its record, and all that the frame does for it.
template <class Block>
class BlockCall
{
public:
    BlockCall(Block& block, const BlockRules<Block>& rules)
        : block(block), kept(kept_of(block)), rules_(rules), trigger_(trigger_of(block) && !fall_waits(block))
    {}

    Block& block;
    decltype(kept_of(block)) kept; ///< the record again, or its `Internal`

    uint16_t fb_id() const { return rules_.fb_id; }
    /// Returns the latched axis, which is the slave of a coupling.
    DRX40AXIS_typ& axis() const { return *latched_axis(); }
    McObj& object() const { return object_of(latched_axis()); }
    DRX40AXIS_typ& master() const { return *latched_master(); }
    bool has_axis() const { return latched_axis() != nullptr && latched_axis() != all_axes(); }

    /// Names further outputs, before `run`. They may stand beside `Done`, and are cleared in every other end.
    template <class... Outputs>
    void shows(Outputs&... outputs)
    {
        static_assert(sizeof...(outputs) <= most_outputs);
        output_count_ = 0;
        ((outputs_[output_count_++] = &outputs), ...);
    }

    /// Does the whole call. `step` does the work of the state that the block is in.
    template <class StepFunction>
    void run(StepFunction step)
    {
        begin_call();
        run_states(step);
        end_call();
    }

    // ---- From state to state

    Step go(uint8_t state, Step step = Step::next)
    {
        kept.State = state;
        return step;
    }

    /// Ends with `Done` and reports it; `go(done_state)` does so without a report.
    Step done()
    {
        report(MC_TRC_FB_DONE);
        return go(done_state);
    }

    /// Ends because another block has taken the axis. A block without `CommandAborted` shows that as an error.
    Step aborted()
    {
        if (halts_for_error() || rules_.abort_is_error || !requires { block.CommandAborted; })
            return fail_at_once(error::aborted_by_other_block);
        report(MC_TRC_FB_INFO, has_axis() ? object().command.fb_id : 0);
        return go(aborted_state);
    }

    /// Ends with an error, after the block's halt if it has one and there is something to halt.
    Step fail(uint16_t number)
    {
        if constexpr (HasDeferredError<Block>) {
            if (kept.DeferredError == 0 && needs_halt()) {
                kept.DeferredError = number;
                return go(rules_.halt_state);
            }
        }
        return fail_at_once(number);
    }

    /// Ends with an error and leaves the axis as it is. During the halt for an error, that first error is shown.
    Step fail_at_once(uint16_t number)
    {
        if constexpr (HasDeferredError<Block>) {
            if (kept.DeferredError != 0)
                number = kept.DeferredError;
        }
        kept.ErrorNumber = number;
        report(MC_TRC_FB_ERROR);
        drop_edge(); // it came before the error, and must not start anything later
        return go(error_state, Step::wait);
    }

    /// Ends the halt: with the error that was the reason for it, else in `state`.
    Step halted(uint8_t state = idle_state) { return halts_for_error() ? fail_at_once(0) : go(state); }

    bool halts_for_error() const
    {
        if constexpr (HasDeferredError<Block>)
            return kept.DeferredError != 0;
        return false;
    }

    /// Notes an event for the network trace. It is written at the end of the call, with the error number. `info` is
    /// shown with MC_TRC_FB_INFO.
    void report(uint16_t event, uint16_t info = 0)
    {
        event_ = event;
        info_ = info;
    }

    // ---- The trigger

    /// Returns `Enable`, whose fall waits for an answer.
    bool enabled() const { return trigger_ || awaits_answer(); }

    /// Returns whether an edge of `Execute` can be served now: with `go(idle_state)`, or in place after `drop_edge`.
    bool new_edge() const { return edge_waits() && !awaits_answer() && !halts_for_error(); }

    void drop_edge()
    {
        if constexpr (HasEdgeLatch<Block>)
            edge::take(kept.ExecuteLatch);
    }

    // ---- Checks. Those that return false have dealt with it: the state returns `Step::wait`.

    /// Returns false when the axis has not got its parameters yet, or can't get them.
    bool axis_initialised()
    {
        const uint16_t result = initDone(latched_axis());
        if (result != init_finished && result != init_not_yet) {
            fail_at_once(result);
            report(0);
        }
        return result == init_finished;
    }

    /// Does the whole first state of a block that only needs an initialised axis.
    Step begin_when_initialised(uint8_t running_state)
    {
        if (!axis_initialised())
            return Step::wait;
        report(MC_TRC_FB_DONE);
        return go(running_state);
    }

    /// Returns whether the conditions of `check` hold. With a master, `axis_unchanged` and `initialised` mean both axes.
    bool ready(uint32_t conditions, const CheckedInputs& inputs = {})
    {
        if (axes_unchanged())
            conditions &= ~check::axis_unchanged;
        return conditions == 0 || test(conditions, inputs);
    }

    // ---- Lists

    static constexpr Line line = HasAbortLatch<Block> ? Line::movements : Line::services;

    /// Begins a list for the axis, also when the block holds the list lock already. It fails when a more urgent task has
    /// taken or stopped the axis since the state began, so that the state makes its checks again.
    ParameterList list()
    {
        return ParameterList(latched_axis(), kept.ListLockKey, line, trigger_mark(), hand_over_mark_);
    }

    /// Sends a list and goes to the state that waits for its answer. See `ParameterList::send`.
    Step send(ParameterList& list, ListKind kind, uint8_t waiting_state, uint16_t action = ncINIT,
              uint16_t tail = 0)
    {
        switch (list.send(kind, fb_id(), action, tail)) {
        case Sent::accepted: return go(waiting_state, Step::wait);
        case Sent::later: return Step::wait;
        case Sent::axis_stopped:
            return object().axisState == state_error_stop ? fail(error::drive_error) : aborted();
        default: return fail(list.error());
        }
    }

    /// Returns the answer to the block's list, and gives back the list lock once it is there. A block that wants to keep the
    /// lock asks `list_answer(axis)`. Drive blocks that the list has created are marked. An axis that the drive has refused to
    /// halt is stopped.
    ListAnswer take_answer()
    {
        const ListAnswer answer = list_answer(latched_axis());
        if (answer == ListAnswer::error) {
            const std::optional<DriveStop> stop = stop_for_refused_halt(axis());
            if (stop && !stop_axis(axis(), *stop, fb_id()))
                return ListAnswer::pending;
        }
        if (answer == ListAnswer::done)
            note_created_blocks(latched_axis());
        if (answer != ListAnswer::pending)
            release_list();
        return answer;
    }

    /// Does the whole state that waits for a list.
    Step after_list(uint8_t next_state, uint16_t error)
    {
        switch (take_answer()) {
        case ListAnswer::pending: return Step::wait;
        case ListAnswer::done: return go(next_state);
        case ListAnswer::refused: return aborted();
        default: return fail(error);
        }
    }

    void release_list() { unlockMcObjParArray(latched_axis(), kept.ListLockKey); }

    // ---- The command of the axis, see `hand_over.h`. Lists and locks that are passed prove that they are held.

    /// Returns whether the block must not start a movement: the axis is stopped, or has been since the trigger came, or it has
    /// gone to a later command.
    bool stopped() const { return is_stopped(object(), trigger_mark()) || (overtaken() && !owns_axis()); }
    /// Returns whether a command or a stop has been served that is later than the block's trigger. As long as the block has the
    /// axis, that command may yet come to nothing.
    bool overtaken() const { return is_overtaken(object(), trigger_mark()); }
    /// Returns whether the trigger had to wait, and no other command or stop has been served since it came.
    bool comes_last() const { return is_later(moment_of(object(), trigger_mark()), object().lastServed); }
    /// Returns the mark of the moment when the trigger came, or 0.
    uint8_t trigger_mark() const
    {
        if constexpr (HasAbortLatch<Block>)
            return kept.AbortLatch;
        return 0;
    }

    /// Claims the axis along with a list, usually one that has just been accepted.
    void claim(const ParameterList&, uint16_t state)
    {
        static_assert(HasAbortLatch<Block>, "a block that moves the axis has to notice every stop");
        claim_axis(object(), fb_id(), kept.Token, state, kept.AbortLatch);
    }

    /// Claims the axis ahead of the list. Returns false when it has to wait, or has ended because the axis is stopped.
    bool try_claim(uint16_t state)
    {
        const ParameterList locks = list();
        if (!locks)
            return false;
        if (stopped()) {
            object().axisState == state_error_stop ? fail(error::drive_error) : aborted();
            return false;
        }
        claim(locks, state);
        return true;
    }

    bool claimed() const { return is_claimed(object(), fb_id(), kept.Token); }
    bool commands() const { return is_commanded(object(), fb_id(), kept.Token); }
    bool owns_axis() const { return commands() || claimed(); }

    /// Ends a call of a block whose axis must not run on when nobody calls it any more: a second later the begin hook halts it.
    void attend()
    {
        if (kept.Token == 0 || !owns_axis())
            return;
        object().holderCalled = p_nc_list->cycle_time_stamp;
        (commands() ? object().command : object().claim).attended = kept.Token;
    }

    bool confirm(const AxisLock&, uint16_t state)
    {
        return confirm_command(object(), fb_id(), kept.Token, state);
    }

    /// Takes the answer to the list that starts a command, and confirms the claim if all went well. The list lock is given
    /// back, unless the command is confirmed and the block wants to keep it.
    StartAnswer take_start_answer(uint16_t state, bool keep_list_lock = false)
    {
        const ListAnswer answer = list_answer(latched_axis());
        if (answer == ListAnswer::pending)
            return StartAnswer::pending;
        const AxisLock lock(latched_axis());
        if (!lock)
            return StartAnswer::pending;
        if (answer == ListAnswer::error)
            return take_refusal(lock);
        if (answer == ListAnswer::done)
            note_created_blocks(latched_axis());
        const bool confirmed = answer == ListAnswer::done && confirm(lock, state);
        if (!confirmed || !keep_list_lock)
            release_list();
        if (confirmed)
            return StartAnswer::confirmed;
        const bool error_stop =
            answer == ListAnswer::done && claimed() && object().axisState == state_error_stop;
        return error_stop ? StartAnswer::error_stop : StartAnswer::taken_over;
    }

    /// Ends the block's command. An axis that it still commands is at rest then, unless it has been stopped.
    void release(const AxisLock& lock)
    {
        McObj& own = object();
        if (commands() && own.axisState != state_stopping)
            enter_state(lock, own, state_at_rest(axis()));
        release_command(own, fb_id(), kept.Token);
    }

    // ---- The parts of `run`, for a block that does something between them

    /// Checks and latches the axes that the inputs name now. Returns 0 or an error.
    uint16_t take_axes();
    void begin_call();
    template <class StepFunction>
    void run_states(StepFunction step);
    void end_call();

private:
    static constexpr size_t most_outputs = 16;

    DRX40AXIS_typ* latched_axis() const
    {
        if constexpr (HasAxis<Block>)
            return axis_latch_of(block);
        return nullptr;
    }

    DRX40AXIS_typ* latched_master() const
    {
        if constexpr (HasMasterLatch<Block>)
            return kept.MasterLatch;
        return nullptr;
    }

    bool master_may_be_missing() const;

    bool working() const { return kept.State != idle_state && !has_result(); }
    bool has_result() const { return kept.State >= done_state; }

    bool edge_waits() const
    {
        if constexpr (HasEdgeLatch<Block>)
            return edge::waits(kept.ExecuteLatch);
        return false;
    }

    void mark_trigger();
    /// Returns whether the trigger has come while the block still ends or changes its last command.
    bool trigger_has_to_wait() const;
    /// Returns false when a later command or a stop was served before the block could begin. The block has ended then.
    bool may_begin();

    // ---- One state

    template <class StepFunction>
    Step run_state(StepFunction& step);
    /// Returns true when the trigger or a check has put the block into another state.
    bool interrupted();
    template <class StepFunction>
    Step run_step(StepFunction& step);
    Step hold_result();

    // ---- Checks

    bool axes_unchanged() const;
    bool test(uint32_t conditions, const CheckedInputs& inputs);
    /// `test_master` and `test_axis` return false for "not yet". The first takes the conditions that it has tested out
    /// of `conditions`.
    bool test_master(uint32_t& conditions, const CheckedInputs& inputs, uint16_t& error) const;
    bool test_axis(uint32_t conditions, const CheckedInputs& inputs, uint16_t& error) const;
    bool needs_halt() const;
    /// Returns whether the latched axes still belong to the running library.
    bool bound() const;
    void lose_library();
    /// Ends the block when one of its drives is lost. A key that no longer holds its lock tells what has happened while the
    /// block was not called: another block has taken the lock, or the drive was away.
    void find_losses();
    /// Ends the block because another one has taken a lock from it. The drive is there, so the axis is halted first.
    void lose_lock();
    bool connected() const { return !has_axis() || checkNWStatus(latched_axis(), latched_master()); }

    /// With a stop in place of a halt, the block takes the axis from whoever has lost his movement.
    StartAnswer take_refusal(const AxisLock& lock)
    {
        if (const std::optional<DriveStop> stop = stop_for_refused_halt(axis())) {
            if (!stop_axis(axis(), *stop, fb_id()))
                return StartAnswer::pending;
            confirm(lock, state_discrete_by_drive);
        }
        release_list();
        return StartAnswer::list_error;
    }

    // ---- What the block holds

    template <class Visit>
    void for_each_key(Visit visit) const
    {
        for_each_held_key(block, latched_axis(), latched_master(), fb_id(), visit);
    }

    bool holds_key() const
    {
        bool found = false;
        for_each_key([&](const HeldKey&) { found = true; });
        return found;
    }

    template <class Condition>
    bool holds_lock_that(Condition condition) const
    {
        bool found = false;
        for_each_key([&](const HeldKey& held) {
            found |= holds(held.lock, held.key) && condition(held.lock) && !is_lost(held.axis);
        });
        return found;
    }

    /// Returns whether the block has an answer to wait for, or to deal with.
    bool awaits_answer() const { return holds_lock_that(answer_is_awaited); }
    bool manager_reads() const { return holds_lock_that(request_is_open); }

    void give_back_keys() { for_each_key(give_back); }
    /// Leaves the place in line that was kept for a command that does not come any more.
    void leave_kept_place();

    /// Leaves the block's movement unwatched. The begin hook then sets the state of the axis when that movement ends.
    void forget_token();
    void let_go();

    // ---- Outputs

    void clear_outputs(bool beside_done = false);
    /// Writes the outputs of a working block. It may show an error for as long as its cause lasts, by setting `ErrorNumber`.
    void show_work();
    void replace_result();
    void end();

    /// A block that comes back to idle again and again goes on in its next call.
    static constexpr uint8_t most_starts = 2;

    const BlockRules<Block> rules_;
    const bool trigger_; ///< read once: a more urgent task may change the input during the call
    bool result_shown_ = false;
    bool starting_ = false;                  ///< triggered, and still in `idle_state`
    bool held_back_ = false;                 ///< a check has said "not yet"
    std::optional<uint32_t> hand_over_mark_; ///< taken when the running state began
    uint8_t starts_ = 0;
    uint8_t output_count_ = 0;
    uint16_t event_ = 0;
    uint16_t info_ = 0;
    bool* outputs_[most_outputs];
};

/// The part of `run_block` that is compiled as a function of its own, for the reason that `unless_idle` gives.
template <class Block, class StepFunction, class... Outputs>
[[gnu::noinline]] static void run_busy_block(Block& block, StepFunction step,
                                             std::type_identity_t<Outputs>&... outputs, auto... rules)
{
    BlockCall<Block> call(block, {rules...});
    call.shows(outputs...);
    call.run([&] { return step(call, block); });
}

/// Does one call of a block. `step` is called with the `BlockCall` and the record; `outputs` are those of `shows`.
template <class Block, class StepFunction, class... Outputs>
[[gnu::always_inline]] inline void run_block(Block& block,
                                             const std::type_identity_t<BlockRules<Block>>& rules,
                                             StepFunction step, Outputs&... outputs)
{
    if (is_idle(block))
        return;
    // Handed over one by one, the rules stay constants for the compiler, and an idle call does not set them up.
    const auto& [fb, edge, disable, lost, input, checked, halt, must_halt, restores, abort] = rules;
    run_busy_block<Block, StepFunction, Outputs...>(block, step, outputs..., fb, edge, disable, lost, input,
                                                    checked, halt, must_halt, restores, abort);
}

} // namespace motion_library

#include "frame/block_run.h"
