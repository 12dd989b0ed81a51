/// The life of the six set-up blocks: start a function of the drive and watch it, stop one, or save its results. The manager
/// does the work and shows its course in the axis structure. A block brings only a `Function`, which has
///
/// - `fb_id` and `kind`, one of `setup_kind`,
/// - `parameters(block)`, the inputs to latch, and `enter(parameters, axis)`, which puts them into the axis structure,
/// - `course(axis)`, the part of the axis structure with its bytes `done` and `error`,
/// - `show(block, axis)`, which takes the results.
#pragma once

#include "drive_setup.h"

#include "frame/axis_request.h"
#include "frame/block_frame.h"
#include "frame/other_writers.h"
#include "frame/text_fields.h"

namespace motion_library::setup
{

enum : uint8_t
{
    starting = 1, ///< or saving
    stopping = 2,
    running = 3,
    waiting_for_save = 4,
    waiting_for_stop = 5,
    stopping_controller = 6,
    waiting_for_controller = 7
};

/// What has become of the block's set-up function.
enum class Course : uint8_t
{
    runs, ///< or that of another block does
    stopping,
    stopped, ///< or never begun
    failed,
    done
};

constexpr bool inputs_are_valid(const auto&) { return true; }
constexpr bool inputs_are_valid(const SetupControllerParameters& inputs)
{
    return inputs.Option0 <= 1 && inputs.Option1 <= 1;
}

constexpr bool keeps_controller_on(const auto&) { return false; }
constexpr bool keeps_controller_on(const SetupControllerParameters& inputs)
{
    return inputs.Mode >= first_mode_with_controller_on && inputs.Mode <= last_mode_with_controller_on;
}

template <class Function, class Block>
class SetupCall : public BlockCall<Block>
{
public:
    explicit SetupCall(Block& block)
        : BlockCall<Block>(block, {.fb_id = Function::fb_id, .on_edge = OnEdge::wait, .always_checked = 0})
    {}

    Step step()
    {
        switch (kept.State) {
        case idle_state: return take_inputs();
        case starting: return start_or_save();
        case running: return watch();
        case waiting_for_save: return wait_for_save();
        case stopping: return stop();
        case waiting_for_stop: return wait_for_stop();
        case stopping_controller: return stop_controller();
        default: return wait_for_controller();
        }
    }

private:
    using Call = BlockCall<Block>;
    using Call::axis, Call::block, Call::fail, Call::go, Call::kept, Call::object;

    static constexpr uint16_t subject =
        Function::kind == setup_kind::table ? ncSETUP : ncSETUP + Function::kind;

    /// Returns whether the command takes the axis for itself.
    bool needs_axis() const
    {
        return kept.CommandLatch == setup_command::start && !keeps_controller_on(kept.ParametersLatch);
    }

    Course course() const
    {
        const axis_setup shown = axis().setup; // before the result: the function may end in between
        const auto& result = Function::course(axis());
        if (shown.kind == ncSTOP)
            return Course::stopping;
        if (shown.kind != 0 && shown.kind != Function::kind)
            return Course::runs;
        if (result.error != 0)
            return Course::failed;
        const bool begun = kept.CommandLatch == setup_command::start &&
                           keeps_controller_on(kept.ParametersLatch) && shown.accepted != 0;
        if (result.done != 0 || begun)
            return Course::done;
        return shown.active != 0 || shown.kind != 0 ? Course::runs : Course::stopped;
    }

    Step take_inputs()
    {
        kept.CommandLatch = block.Command;
        kept.ParametersLatch = Function::parameters(block);
        if (!inputs_are_valid(kept.ParametersLatch))
            return fail(error::input_parameter_invalid);
        if (needs_axis() && object().axisState != state_disabled)
            return fail(error::axis_state_not_allowed);
        switch (kept.CommandLatch) {
        case setup_command::start:
        case setup_command::save: return go(starting);
        case setup_command::stop: return go(stopping);
        case setup_command::stop_controller_function:
            if (Function::kind == setup_kind::controller)
                return go(stopping_controller);
        }
        return fail(error::input_parameter_invalid);
    }

    Step start_or_save()
    {
        if (this->new_edge())
            return go(idle_state);
        if (!this->axis_initialised())
            return Step::wait;
        if (!is_real(axis()))
            return fail(error::axis_type_not_supported);
        ScopedKey setup_lock(&axis(), object().setupLock, kept.SetupLockKey);
        if (!setup_lock)
            return Step::wait;
        const AxisLock lock(&axis());
        if (!lock ||
            course() == Course::stopping) // the end of the stopped function would pass for this one's
            return Step::wait;
        if (needs_axis() && object().axisState != state_disabled) // switched on while the block waited
            return fail(error::axis_state_not_allowed);
        // The manager refuses every second function, but sets no error byte for one of the same kind.
        if (kept.CommandLatch == setup_command::start && axis().setup.kind == Function::kind)
            return fail(error::setup_failed);

        Function::enter(kept.ParametersLatch, axis());
        copy_name(axis().setup.name, kept.ParametersLatch.DataObjectName);
        note_unknown_writes(object()); // the function may begin with a table
        if (McNcaction(&axis(), subject, kept.CommandLatch, Function::fb_id) != action_status::accepted) {
            setup_lock.ask_after_list();
            return Step::wait;
        }
        setup_lock.keep();
        object().setupStopped = 0;
        if (needs_axis())
            take_axis(lock);
        return go(kept.CommandLatch == setup_command::start ? running : waiting_for_save, Step::wait);
    }

    Step watch()
    {
        if (this->new_edge() && block.Command == setup_command::stop && block.Axis == &axis()) {
            UnlockSemaphore(object().setupLock, kept.SetupLockKey);
            return go(idle_state);
        }
        if (block.Command == setup_command::start)
            this->drop_edge(); // it must not set the motor going again when the function has ended
        const AxisLock lock(&axis());
        if (!lock)
            return Step::wait;
        Course now = course();
        if (now == Course::runs || now == Course::stopping) {
            if (needs_axis())
                take_axis(lock);
            return Step::wait;
        }
        if (object().setupStopped != 0) // the drive may call it done or failed all the same
            now = Course::stopped;

        if (needs_axis())
            leave_axis(lock);
        switch (now) {
        case Course::failed: return fail(error::setup_failed);
        case Course::done: Function::show(block, axis()); return this->done();
        default:
            this->drop_edge(); // it came before the stop
            return this->aborted();
        }
    }

    /// Takes the axis for the function, and again after `MC_Stop` or `MC_Reset` has let go of it.
    void take_axis(const AxisLock& lock)
    {
        McObj& own = object();
        if (own.axisState == state_homing_by_drive || own.axisState == state_error_stop ||
            own.axisState == state_stopping)
            return;
        kept.Token = seize_axis(own, Function::fb_id);
        enter_state(lock, own, state_homing_by_drive);
        own.axisStateRequest = state_homing_by_drive;
    }

    /// Leaves the axis Disabled, also after the function of another block, which may no longer be called.
    void leave_axis(const AxisLock& lock)
    {
        if (object().axisState == state_homing_by_drive)
            enter_state(lock, object(), state_disabled);
        if (object().axisStateRequest == state_homing_by_drive)
            object().axisStateRequest = state_disabled;
        release_command(object(), Function::fb_id, kept.Token);
    }

    Step wait_for_save()
    {
        const axis_setup& setup = axis().setup;
        if (setup.error != 0)
            return fail(error::setup_failed);
        if (setup.done == 0 || setup.kind != 0)
            return Step::wait;
        block.DataObjectIdent = setup.ident;
        return this->done();
    }

    Step stop()
    {
        if (course() != Course::runs)
            return go(waiting_for_stop);
        const AxisLock lock(&axis());
        if (!lock || McNcaction(&axis(), ncSETUP, ncSTOP, Function::fb_id) != action_status::accepted)
            return Step::wait;
        object().setupStopped = 1;
        return go(waiting_for_stop, Step::wait);
    }

    /// Waits for the end of the stopped function. One that somebody has started since the stop is not this block's business.
    Step wait_for_stop()
    {
        const AxisLock lock(&axis());
        const Course now = course();
        if (!lock || now == Course::stopping)
            return Step::wait;
        if (now != Course::runs)
            leave_axis(lock);
        return now == Course::failed ? fail(error::setup_failed) : this->done();
    }

    Step stop_controller()
    {
        if (!is_real(axis()))
            return fail(error::axis_type_not_supported);
        const AxisLock lock(&axis());
        if (!lock)
            return Step::wait;
        switch (act_in_turn(lock, &axis(), kept.SetupLockKey, subject, ncCONTROLLER_SETUP_STOP,
                            Function::fb_id)) {
        case action_status::accepted: return go(waiting_for_controller, Step::wait);
        case action_status::setup_mode_invalid: return fail(error::input_parameter_invalid);
        default: return Step::wait;
        }
    }

    Step wait_for_controller()
    {
        if (axis().head.nc_object->axis_record->command_error != 0)
            return fail(error::setup_failed); // the function goes on
        switch (course()) {
        case Course::runs:
        case Course::stopping: return Step::wait;
        case Course::done: return this->done();
        case Course::failed: return fail(error::setup_failed);
        default: return this->aborted();
        }
    }
};

/// Does one call of a set-up block. Results show only beside `Done`.
template <class Function, class Block>
void SetupFun(Block& block)
{
    unless_idle(block, [&] {
        SetupCall<Function, Block> call(block);
        const auto clear_results = [&] {
            block.SetupResult = block.DataObjectIdent = 0;
            if constexpr (requires { block.PhasingResult; })
                block.PhasingResult = block.PhasingResultByte = 0;
        };
        call.run([&] {
            if (block.Internal.State == idle_state)
                clear_results();
            return call.step();
        });
        if (!block.Done)
            clear_results();
    });
}

} // namespace motion_library::setup
