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
/// - A block with a `halt_state` goes there before it shows an error.
#pragma once

#include "frame/axis_checks.h"
#include "frame/block_events.h"
#include "frame/block_members.h"
#include "frame/drive_blocks.h"
#include "frame/hand_over.h"
#include "frame/held_keys.h"
#include "frame/parameter_list.h"

#include "error_numbers.h"

#include <cstdint>
#include <type_traits>

namespace motion_library
{

enum class Step : uint8_t
{
    next, ///< run the new state at once
    wait  ///< go on in the next call
};

/// The frame's states, with `error_state`. Those between the first two are the block's own: its working states.
inline constexpr uint8_t idle_state = 0;
inline constexpr uint8_t done_state = 253;
inline constexpr uint8_t aborted_state = 254;

template <class... Outputs>
constexpr bool any(const Outputs&... outputs)
{
    return (outputs || ...);
}

/// What a rising edge of `Execute` does while the block is Busy.
enum class OnEdge : uint8_t
{
    restart, ///< the block begins again in `idle_state`, with its token
    wait,    ///< it begins again instead of showing `Done` or `CommandAborted`; or sooner, see `new_edge`
    ignore
};

/// What a block does when `Enable` falls.
enum class OnDisable : uint8_t
{
    end,    ///< it is idle at once
    own_way ///< its states ask `enabled` and go to `idle_state` themselves; they are not checked meanwhile
};

/// What a lost drive means for a working block.
enum class LostDrive : uint8_t
{
    ends_block,
    ignored
};

/// What the inputs may name.
enum class AxisInput : uint8_t
{
    required,       ///< `Master` may be 0 only with a `MasterParID`; the slave is then latched as the master
    or_all_axes,    ///< also `all_axes()`; see `has_axis`
    optional,       ///< also 0; see `has_axis`
    master_optional ///< `Master` may always be 0
};

/// What tells a block from the others for the frame.
template <class Block>
struct BlockRules
{
    uint16_t fb_id;
    OnEdge on_edge = OnEdge::restart;
    OnDisable on_disable = OnDisable::end;
    LostDrive lost_drive = LostDrive::ends_block;
    AxisInput axis_input = AxisInput::required;
    /// Conditions of `check` that are tested before every working state.
    uint32_t always_checked = check::axis_unchanged;
    /// State in which the block begins to undo what it has started, and when there is something to undo. The record needs
    /// `DeferredError`, and the last state of the halt ends with `halted`.
    uint8_t halt_state = idle_state;
    bool (*must_halt)(const Block&) = nullptr;
    /// The halt also puts settings of the drive back: it is passed even when the axis is stopped or another block's.
    bool halt_restores = false;
};

/// Inputs that must not change while a block works, and the channel of `check::send_channel_active`.
struct CheckedInputs
{
    struct Pair
    {
        uint16_t now, latched;
    };
    Pair input1, input2, input3;
    uint8_t send_channel;
};

/// How the list that starts a command has ended.
enum class StartAnswer : uint8_t
{
    pending,
    confirmed,  ///< the block commands the axis
    list_error, ///< the drive has refused an entry
    taken_over, ///< by a stop, a homing or another block
    error_stop
};

/// Returns whether a call has nothing to do.
template <class Block>
bool is_idle(const Block& block)
{
    if constexpr (HasEdgeLatch<Block>) {
        if (kept_of(block).ExecuteLatch != 0)
            return false;
    } else if constexpr (HasExecute<Block>) {
        if (block.Done || block.Error)
            return false;
    }
    return !trigger_of(block) && kept_of(block).State == idle_state && !block.Busy;
}

template <class Block>
class BlockCall
{
public:
    BlockCall(Block& block, const BlockRules<Block>& rules)
        : block(block), kept(kept_of(block)), rules_(rules), trigger_(trigger_of(block))
    {}

    Block& block;
    decltype(kept_of(block)) kept; ///< the record again, or its `Internal`

    uint16_t fb_id() const { return rules_.fb_id; }
    /// The latched axis; of a coupling, the slave.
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
        if (halts_for_error() || !requires { block.CommandAborted; })
            return fail_at_once(error::aborted_by_other_block);
        report(MC_TRC_FB_INFO, has_axis() ? object().cmdFbId : 0);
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

    /// Reported at the end of the call, with the error number. `info` is shown with MC_TRC_FB_INFO.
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

    /// The whole first state of a block that only needs an initialised axis.
    Step begin_when_initialised(uint8_t running_state)
    {
        if (!axis_initialised())
            return Step::wait;
        report(MC_TRC_FB_DONE);
        return go(running_state);
    }

    /// Tests conditions of `check`. With a master, `axis_unchanged` and `initialised` mean both axes.
    bool ready(uint32_t conditions, const CheckedInputs& inputs = {})
    {
        if (awaits_answer() || halts_for_error())
            return true;
        uint16_t error = 0;
        if (!test_master(conditions, inputs, error) || (error == 0 && !test_axis(conditions, inputs, error)))
            return false;
        if (error != 0)
            fail(error);
        return error == 0;
    }

    // ---- Lists

    /// Begins a list for the axis, also when the block holds the list lock already.
    ParameterList list() { return ParameterList(latched_axis(), kept.ListLockKey); }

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
    /// lock asks `list_answer(axis)`. Drive blocks that the list has created are marked.
    ListAnswer take_answer()
    {
        const ListAnswer answer = list_answer(latched_axis());
        if (answer == ListAnswer::done)
            note_created_blocks(latched_axis());
        if (answer != ListAnswer::pending)
            release_list();
        return answer;
    }

    /// The whole state that waits for a list.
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

    /// Claims the axis along with a list, usually one that has just been accepted.
    void claim(const ParameterList&, uint16_t state) { claim_axis(object(), fb_id(), kept.Token, state); }

    /// Claims the axis ahead of the list. Returns false when it has to wait, or has ended because the axis is stopped.
    bool try_claim(uint16_t state)
    {
        const ParameterList locks = list();
        if (!locks)
            return false;
        if (is_stopped(object())) {
            object().axisState == state_error_stop ? fail(error::drive_error) : aborted();
            return false;
        }
        claim(locks, state);
        return true;
    }

    bool claimed() const { return is_claimed(object(), fb_id(), kept.Token); }
    bool commands() const { return is_commanded(object(), fb_id(), kept.Token); }
    bool owns_axis() const { return commands() || claimed(); }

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
        if (answer == ListAnswer::done)
            note_created_blocks(latched_axis());
        const bool confirmed = answer == ListAnswer::done && confirm(lock, state);
        if (!confirmed || !keep_list_lock)
            release_list();
        if (confirmed)
            return StartAnswer::confirmed;
        if (answer == ListAnswer::error)
            return StartAnswer::list_error;
        const bool error_stop =
            answer == ListAnswer::done && claimed() && object().axisState == state_error_stop;
        return error_stop ? StartAnswer::error_stop : StartAnswer::taken_over;
    }

    /// Ends the block's command. An axis that it still commands is at rest then, unless it has been stopped.
    void release(const AxisLock&)
    {
        McObj& own = object();
        if (commands() && own.axisState != state_error_stop && own.axisState != state_stopping)
            own.axisState = state_at_rest(axis());
        release_command(own, fb_id(), kept.Token);
    }

    // ---- The parts of `run`, for a block that does something between them

    /// Checks and latches the axes that the inputs name now. Returns 0 or an error.
    uint16_t take_axes()
    {
        uint16_t error = 0;
        if constexpr (HasAxis<Block>) {
            DRX40AXIS_typ* const axis = axis_input_of(block);
            DRX40AXIS_typ* master = nullptr;
            if constexpr (HasMaster<Block>) {
                master = block.Master == nullptr && master_may_be_missing() ? axis : block.Master;
                if (!axisValid(master, kept.MasterLatch, error))
                    return error;
            }
            const bool all = axis == all_axes() && rules_.axis_input == AxisInput::or_all_axes;
            const bool none = axis == nullptr && rules_.axis_input == AxisInput::optional;
            if (!all && !none && !axisValid(axis, latched_axis(), error))
                return error;
            if (axis != latched_axis() || master != latched_master())
                give_back_keys();
            if (axis != latched_axis())
                forget_token();
            axis_latch_of(block) = axis;
            if constexpr (HasMaster<Block>)
                kept.MasterLatch = master;
            if constexpr (HasMasterParId<Block>)
                kept.MasterParIDLatch = block.MasterParID;
        }
        return error;
    }

    void begin_call()
    {
        if constexpr (HasEdgeLatch<Block>) {
            static_assert(std::is_same_v<decltype(kept.ExecuteLatch), uint8_t>, "see `edge`");
            edge::note(kept.ExecuteLatch, trigger_);
            if (working() && rules_.on_edge == OnEdge::ignore)
                drop_edge();
        }
        result_shown_ = has_result() && !block.Busy;
        if (!bound())
            lose_library();
        else if (working())
            find_lost_drive();
    }

    template <class StepFunction>
    void run_states(StepFunction step)
    {
        while (run_state(step) == Step::next) {}
    }

    void end_call()
    {
        if (event_ != 0)
            writeNetTraceInfo(fb_id() << 16 | event_, latched_axis(), info_ << 16 | kept.ErrorNumber);
        if (working() || (kept.State == idle_state && starting_) || manager_reads())
            show_work();
        else
            end();
    }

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

    bool master_may_be_missing() const
    {
        if constexpr (requires { block.MasterParID; }) {
            if (block.MasterParID != 0)
                return true;
        }
        return rules_.axis_input == AxisInput::master_optional;
    }

    bool working() const { return kept.State != idle_state && !has_result(); }
    bool has_result() const { return kept.State >= done_state; }

    bool edge_waits() const
    {
        if constexpr (HasEdgeLatch<Block>)
            return edge::waits(kept.ExecuteLatch);
        return false;
    }

    // ---- One state

    template <class StepFunction>
    Step run_state(StepFunction& step)
    {
        if (working())
            return interrupted() ? Step::next : run_step(step);
        if (manager_reads())
            return Step::wait;
        if (has_result())
            return hold_result();

        // A block that has come back to idle with `Execute` still set waits for the next edge.
        if (!(HasEdgeLatch<Block> ? edge_waits() : trigger_) || starts_++ == most_starts)
            return Step::wait;
        starting_ = true;
        clear_outputs();
        if (const uint16_t error = take_axes())
            return fail(error);
        const Step result = run_step(step);
        if (kept.State != idle_state) {
            starting_ = false;
            drop_edge();
        }
        return result;
    }

    /// Returns true when the trigger or a check has put the block into another state.
    bool interrupted()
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
            if (rules_.on_disable == OnDisable::end && !halts_for_error())
                go(idle_state);
            return kept.State != state;
        }
        if (has_axis() && (rules_.always_checked != check::axis_unchanged || !axes_unchanged()))
            held_back_ = !ready(rules_.always_checked) && kept.State == state;
        return kept.State != state;
    }

    template <class StepFunction>
    Step run_step(StepFunction& step)
    {
        if (held_back_)
            return Step::wait;
        const auto state = kept.State;
        for_each_key([](const HeldKey& held) { look_for_answer(held.lock, held.key); });
        const Step result = step();
        if (kept.State == state)
            return result;
        for_each_key([](const HeldKey& held) { drop_seen_answer(held.lock, held.key); });
        const bool begins_halt = halts_for_error() && kept.State == rules_.halt_state;
        return begins_halt ? Step::next : result;
    }

    Step hold_result()
    {
        // Without an edge latch, a trigger that is set is taken for the one that started the block.
        const bool replaced = edge_waits() && rules_.on_edge != OnEdge::ignore;
        const bool released = result_shown_ && (!trigger_ || edge_waits());
        if (!released && !(replaced && kept.State != error_state))
            return Step::wait;
        if (!result_shown_)
            report(0);
        result_shown_ = false;
        let_go();
        kept.ErrorNumber = 0;
        return go(idle_state);
    }

    // ---- Checks

    bool axes_unchanged() const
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

    /// These two return false for "not yet". This one takes the conditions that it has tested out of `conditions`.
    bool test_master([[maybe_unused]] uint32_t& conditions, [[maybe_unused]] const CheckedInputs& inputs,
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
            conditions &= ~(check::ready | check::send_channel_active);
            if (!CheckFunctMulti(request))
                return false;
            error = request.errorId;
        }
        return true;
    }

    bool test_axis([[maybe_unused]] uint32_t conditions, [[maybe_unused]] const CheckedInputs& inputs,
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

    bool needs_halt() const
    {
        if (rules_.must_halt == nullptr || !has_axis() || !rules_.must_halt(block) || is_lost(latched_axis()))
            return false;
        if constexpr (HasToken<Block>)
            return rules_.halt_restores || (owns_axis() && !is_stopped(object()));
        return true;
    }

    /// Returns whether the latched axes still belong to the running library.
    bool bound() const
    {
        const auto gone = [](const DRX40AXIS_typ* axis) {
            return axis != nullptr && axis != all_axes() &&
                   (axis->head.nc_object == nullptr || axis->head.nc_object->mc_obj == nullptr);
        };
        return p_mc_list != nullptr && !gone(latched_axis()) && !gone(latched_master());
    }

    void lose_library()
    {
        forget_keys(block);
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

    /// A key that no longer holds its lock tells of a drive that was away while the block was not called.
    void find_lost_drive()
    {
        bool own_lost = false;
        bool master_lost = false;
        if (has_axis() && !checkNWStatus(latched_axis(), latched_master()))
            (is_lost(latched_axis()) ? own_lost : master_lost) = true;
        for_each_key([&](const HeldKey& held) {
            if (holds(held.lock, held.key))
                return;
            held.key = 0;
            (held.axis == latched_axis() ? own_lost : master_lost) = true;
        });
        if (rules_.lost_drive == LostDrive::ignored)
            return;
        if (own_lost)
            fail_at_once(error::connection_lost);
        else if (master_lost && !halts_for_error() && !awaits_answer())
            fail(error::connection_lost);
    }

    // ---- What the block holds

    template <class Visit>
    void for_each_key(Visit visit) const
    {
        for_each_held_key(block, latched_axis(), latched_master(), fb_id(), visit);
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

    /// The begin hook sets the state of an axis whose movement nobody watches any more when that movement ends.
    void forget_token()
    {
        if constexpr (HasToken<Block>) {
            if (kept.Token != 0 && has_axis() && commands())
                object().commandFailed = kept.Token;
            kept.Token = 0;
        }
    }

    void let_go()
    {
        give_back_keys();
        forget_token();
        if constexpr (HasDeferredError<Block>)
            kept.DeferredError = 0;
    }

    // ---- Outputs

    void clear_outputs(bool beside_done = false)
    {
        clear_status_outputs(block);
        for (size_t i = 0; i < output_count_ && !beside_done; ++i)
            *outputs_[i] = false;
        if constexpr (requires { block.Done; })
            block.Done = beside_done;
        if constexpr (requires { block.CommandAborted; })
            block.CommandAborted = false;
    }

    /// A working block may show an error for as long as its cause lasts, by setting `ErrorNumber`.
    void show_work()
    {
        block.ErrorID = working() ? kept.ErrorNumber : 0;
        block.Error = block.ErrorID != 0;
        block.Busy = !block.Error;
        if (block.Error)
            clear_outputs();
    }

    void end()
    {
        let_go();
        if (kept.State != error_state)
            kept.ErrorNumber = 0;
        clear_outputs(kept.State == done_state);
        if constexpr (requires { block.CommandAborted; })
            block.CommandAborted = kept.State == aborted_state;
        block.Busy = false;
        block.ErrorID = kept.ErrorNumber;
        block.Error = kept.State == error_state;
        if constexpr (HasExecute<Block> && !HasEdgeLatch<Block>) {
            // The result of a pulse stays in the outputs alone, so that an `Execute` in the next call counts as a new one.
            if (!trigger_) {
                kept.State = idle_state;
                kept.ErrorNumber = 0;
            }
        }
    }

    /// A block that comes back to idle again and again goes on in its next call.
    static constexpr uint8_t most_starts = 2;

    const BlockRules<Block> rules_;
    const bool trigger_; ///< read once: a more urgent task may change the input during the call
    bool result_shown_ = false;
    bool starting_ = false;  ///< triggered, and still in `idle_state`
    bool held_back_ = false; ///< a check has said "not yet"
    uint8_t starts_ = 0;
    uint8_t output_count_ = 0;
    uint16_t event_ = 0;
    uint16_t info_ = 0;
    bool* outputs_[most_outputs];
};

/// One call of a block. `step` is called with the `BlockCall` and the record; `outputs` are those of `shows`.
template <class Block, class StepFunction, class... Outputs>
void run_block(Block& block, const std::type_identity_t<BlockRules<Block>>& rules, StepFunction step,
               Outputs&... outputs)
{
    if (is_idle(block))
        return;
    BlockCall<Block> call(block, rules);
    call.shows(outputs...);
    call.run([&] { return step(call, block); });
}

} // namespace motion_library
