/// What all function blocks have in common, laid over a block's instance record for one call.
///
/// A block is its record (in include/), its states, and these few lines:
///
///     void MC_SetOverride(MC_SetOverride_typ* block)
///     {
///         if (!any(block->Enable, block->Enabled, block->Busy, block->Error))
///             return;                                             // idle: costs next to nothing
///         BlockCall call(*block, fb_id::MC_SetOverride);
///         call.run([&] { return step(call, *block); });
///     }
///
/// `step` does the work of the state that the block is in and says whether the next one runs in the same call. At the
/// end of the call the frame reports what happened and writes the error outputs.
///
/// The record has `Axis`, `ErrorID`, `Busy`, `Error` and, for the block's own use, `AxisLatch`, `ErrorNumber`, `State`
/// and `ErrorLatch`.
#pragma once

#include "frame/axis_checks.h"
#include "frame/block_events.h"
#include "state/library_records.h"
#include "state/library_state.h"

#include "error_numbers.h"

#include <cstdint>

namespace motion_library
{

enum class Step : uint8_t
{
    next, ///< run the new state at once
    wait  ///< go on in the next call
};

/// First state of all blocks; the last one is `error_state`.
inline constexpr uint8_t idle_state = 0;

template <class... Outputs>
constexpr bool any(const Outputs&... outputs)
{
    return (outputs || ...);
}

template <class Block>
class BlockCall
{
public:
    BlockCall(Block& block, uint16_t fb_id) : block_(block), fb_id_(fb_id)
    {
        if (bound())
            return;
        block.AxisLatch = nullptr;
        if (block.State != idle_state) {
            block.ErrorNumber = error::initialization_failed;
            block.State = error_state;
        }
    }

    uint16_t fb_id() const { return fb_id_; }
    McObj& object() const { return object_of(block_.AxisLatch); }
    DRX40AXIS_typ& axis() const { return *block_.AxisLatch; }

    /// Runs the block's states, then writes the error outputs.
    template <class StepFunction>
    void run(StepFunction step)
    {
        run_states(step);
        finish();
    }

    template <class StepFunction>
    void run_states(StepFunction step)
    {
        while (step() == Step::next) {}
    }

    Step go(uint8_t state, Step step = Step::next)
    {
        block_.State = state;
        return step;
    }

    /// Ends the block's work with an error.
    Step fail(uint16_t number)
    {
        block_.ErrorNumber = number;
        event_ = MC_TRC_FB_ERROR;
        return go(error_state, Step::wait);
    }

    /// The error state lasts as long as the trigger.
    Step hold_error(bool trigger)
    {
        block_.Busy = false;
        if (!trigger) {
            clear_error();
            block_.State = idle_state;
        }
        return Step::wait;
    }

    void clear_error()
    {
        block_.ErrorNumber = 0;
        block_.ErrorLatch = false;
    }

    /// Begins with the axis that the user program names now. False: it is none, the block has failed.
    bool take_axis()
    {
        uint16_t error = 0;
        if (!axisValid(block_.Axis, block_.AxisLatch, error)) {
            fail(error);
            return false;
        }
        block_.AxisLatch = block_.Axis;
        clear_error();
        return true;
    }

    /// False: the axis has not got its parameters yet, or can't get them; the call ends.
    bool axis_initialised()
    {
        const uint16_t result = initDone(block_.AxisLatch);
        if (result == init_finished)
            return true;
        block_.Busy = result == init_not_yet;
        if (result != init_not_yet) {
            block_.ErrorNumber = result;
            block_.State = error_state;
        }
        return false;
    }

    /// First state of a block that works while `Enable` is set.
    Step begin_when_enabled(uint8_t running_state)
    {
        if (!block_.Enable || !take_axis() || !axis_initialised())
            return Step::wait;
        report(MC_TRC_FB_DONE);
        return go(running_state);
    }

    /// For its running state. False: `Enable` has fallen or names another axis; the call ends.
    bool still_enabled()
    {
        if (!block_.Enable) {
            clear_error();
            block_.State = idle_state;
            return false;
        }
        block_.Busy = true;
        return ready(check::axis_unchanged);
    }

    /// Conditions of `check`. False: not yet, or the block has failed; the call ends.
    bool ready(uint32_t conditions)
    {
        CheckFunctRequest request = {
            .axis = block_.Axis, .latchedAxis = block_.AxisLatch, .flags = conditions};
        if (!CheckFunctSingle(request))
            return false;
        if (request.errorId != 0)
            fail(request.errorId);
        return request.errorId == 0;
    }

    /// False: the drive was lost while the block was active; the block has failed.
    bool connected(bool& active)
    {
        if (block_.ErrorNumber == error::connection_lost)
            return true; // reported before
        uint8_t state = error_state;
        if (checkNWStatus(block_.AxisLatch, block_.AxisLatch, block_.Busy, block_.ErrorLatch,
                          block_.ErrorNumber, state, active))
            return true;
        fail(block_.ErrorNumber);
        return false;
    }

    /// Reported at the end of the call, with the error number. `info` is shown with MC_TRC_FB_INFO.
    void report(uint16_t event, uint16_t info = 0)
    {
        event_ = event;
        info_ = info;
    }

    void finish()
    {
        if (event_ != 0)
            writeNetTraceInfo(fb_id_ << 16 | event_, block_.AxisLatch, info_ << 16 | block_.ErrorNumber);
        block_.ErrorID = block_.ErrorNumber;
        if (block_.ErrorNumber != 0) {
            block_.ErrorLatch = true;
            clear_outputs();
        }
        block_.Error = block_.ErrorLatch;
    }

private:
    /// The latched axis still belongs to the running library.
    bool bound() const
    {
        const DRX40AXIS_typ* axis = block_.AxisLatch;
        return p_mc_list != nullptr && (axis == nullptr || (axis->head.nc_object != nullptr &&
                                                            axis->head.nc_object->mc_obj != nullptr));
    }

    void clear_outputs()
    {
        block_.Busy = false;
        if constexpr (requires { block_.Done; })
            block_.Done = false;
        if constexpr (requires { block_.Valid; })
            block_.Valid = false;
        if constexpr (requires { block_.Status; })
            block_.Status = false;
        if constexpr (requires { block_.Enabled; })
            block_.Enabled = false;
        if constexpr (requires { block_.InVelocity; })
            block_.InVelocity = false;
        if constexpr (requires { block_.CommandAborted; })
            block_.CommandAborted = false;
    }

    Block& block_;
    uint16_t fb_id_;
    uint16_t event_ = 0;
    uint16_t info_ = 0;
};

} // namespace motion_library
