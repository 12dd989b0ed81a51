// The small blocks around errors: which kinds are pending, the text of a given one, and an error on command.

#include "axis_errors.h"

#include "data_services/errors_and_traces/error_texts.h"
#include "frame/axis_request.h"
#include "frame/axis_rest.h"
#include "frame/block_frame.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

// Reports which kinds of errors are pending, fetches the text of a given error record, and makes a
// drive carry out an error reaction. The collector has no end of its own and renews its flags at
// each call. The other two latch their inputs, repeat a request until it is accepted, and then
// wait for the answer. Between calls, the progress of each block is kept in its `State` and
// latches.
constexpr uint8_t collecting = 10;
// Equal to `collecting` without harm, as the two belong to different blocks; the numbers need to
// differ only within one block.
constexpr uint8_t requesting = 10;
constexpr uint8_t waiting_for_answer = 20;

// ---- MC_KQ_AxisErrorCollector

struct PendingKinds
{
    // `add` can set these flags but not clear them, so a collection must start from an empty
    // value.
    bool function_error, axis_error, warning, error_stop;

    void add(const nc_err_summary& summary)
    {
        function_error |= summary.fb_errors != 0;
        axis_error |= summary.errors != 0;
        warning |= summary.warnings != 0;
    }

    void add(const McObj& object)
    {
        add(axis_of(object).message);
        // The high byte of the axis state holds the PLCopen state and the low byte a finer one,
        // which is dropped here: 0x0A03 would be compared as 0x0A.
        error_stop |= object.axisState >> 8 == plcopen_state::error_stop;
    }
};

/// Axes whose drive is lost count too: theirs are the errors that matter most.
PendingKinds pending_anywhere()
{
    PendingKinds kinds = {};
    // The manager's own messages count as well. It is no axis, so it adds nothing to `error_stop`.
    kinds.add(p_mc_list->netGlobal->message);
    for (const McObj& object : all_objects(*p_mc_list)) {
        const nc_object* nc = object.ncObject;
        // The null test has to come first because the others read through `nc`. Objects that are
        // not deployed, are disabled for PLCopen or have no user structure are left out.
        if (nc != nullptr && nc->deployed != 0 && nc->plcopen_disabled == 0 && nc->user_structure != nullptr)
            kinds.add(object);
    }
    return kinds;
}

Step collect(BlockCall<MC_KQ_AxisErrorCollector_typ>& call, MC_KQ_AxisErrorCollector_typ& block)
{
    // This is tested at each call and not just at the start, because `pending_anywhere` goes
    // through the manager's list every time.
    if (!call.has_axis() && !IsGlobalPointerAvailable(nc_object_type::manager))
        return call.fail(error::initialization_failed);
    if (block.State == idle_state) {
        call.report(MC_TRC_FB_DONE);
        return call.go(collecting);
    }
    // The flags are gathered afresh and then replace all four outputs, so an output falls as soon
    // as nothing of its kind is pending.
    PendingKinds kinds = {};
    if (call.has_axis())
        kinds.add(call.object());
    else
        kinds = pending_anywhere();
    block.FunctionError = kinds.function_error;
    block.AxisError = kinds.axis_error;
    block.AxisWarning = kinds.warning;
    block.ErrorStop = kinds.error_stop;
    block.Valid = true;
    return Step::wait;
}

// ---- MC_KQ_GetErrorText

Step take_text_inputs(BlockCall<MC_KQ_GetErrorText_typ>& call, MC_KQ_GetErrorText_typ& block)
{
    // The latch may still hold the buffer of an earlier run. It has to be given back before the
    // new configuration overwrites it.
    give_back_buffer(block.ConfigurationLatch);
    // One copy serves the checks and the latch, so what was checked is what will be used.
    const ErrorTextConfig text = block.Configuration;
    if (!IsGlobalPointerAvailable(message_text_service))
        return call.fail(error::initialization_failed);
    if (text.DataAddress == nullptr)
        return call.fail(error::data_address_invalid);
    if (text.DataLength == 0)
        return call.fail(error::data_length_too_low);
    if (text.DataObjectName[0] == 0)
        return call.fail(error::data_object_name_missing);
    block.ConfigurationLatch = text;
    block.RecordLatch = {block.ErrorRecord.ParID, block.ErrorRecord.Number, block.ErrorRecord.Info};
    return call.go(requesting);
}

Step get_text(BlockCall<MC_KQ_GetErrorText_typ>& call, MC_KQ_GetErrorText_typ& block)
{
    switch (block.State) {
    case idle_state: return take_text_inputs(call, block);
    case requesting:
        // A request that does not get through leaves the state as it is, and the next call repeats
        // it with the same latched values.
        return request_text_of(block.RecordLatch, block.ConfigurationLatch, block.MessageLockKey)
                   ? call.go(waiting_for_answer, Step::wait)
                   : Step::wait;
    default:
        // An empty result means that no answer has come yet, 0 that the text is there, and another
        // value is the error to report.
        if (const auto error = take_text_answer(p_mc_list->msgRecord->request, block.MessageLockKey))
            return *error == 0 ? call.done() : call.fail(*error);
        return Step::wait;
    }
}

// ---- MC_KQ_CommandError

/// Like a stop, it does not wait for the list lock.
Step send_reaction(BlockCall<MC_KQ_CommandError_typ>& call, MC_KQ_CommandError_typ& block)
{
    if (!call.ready(check::initialised))
        return Step::wait;
    // The lock covers both writing the command and handing it over. Without it, another caller
    // could replace the command in between.
    const AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    call.axis().error_reaction.command = block.CommandLatch;
    // If the manager does not accept, the block stays in `requesting`, and the next call takes the
    // lock and writes the command again.
    const uint16_t status =
        act_in_turn(lock, block.AxisLatch, block.ListLockKey, ncMESSAGE, ncERROR_REACTION, call.fb_id());
    return status == action_status::accepted ? call.go(waiting_for_answer, Step::wait) : Step::wait;
}

Step command_error(BlockCall<MC_KQ_CommandError_typ>& call, MC_KQ_CommandError_typ& block)
{
    const axis_error_reaction& reaction = call.axis().error_reaction;
    switch (block.State) {
    case idle_state: block.CommandLatch = block.Command; return call.go(requesting);
    case requesting: return send_reaction(call, block);
    default:
        // `done` is looked at first, so it decides if both flags are set. With neither set the
        // block goes on waiting.
        if (reaction.done != 0)
            return call.go(done_state);
        return reaction.error != 0 ? call.fail(error::input_parameter_invalid) : Step::wait;
    }
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_AxisErrorCollector(MC_KQ_AxisErrorCollector_typ* block)
{
    run_block(*block,
              {.fb_id = fb_id::MC_KQ_AxisErrorCollector,
               .lost_drive = LostDrive::ignored,
               .axis_input = AxisInput::or_all_axes},
              collect, block->FunctionError, block->AxisError, block->AxisWarning, block->ErrorStop);
}

void MC_KQ_GetErrorText(MC_KQ_GetErrorText_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_GetErrorText}, get_text);
    // The buffer is kept until the block is idle again, so that the program can read the text of a
    // finished request.
    if (block->State == idle_state)
        give_back_buffer(block->ConfigurationLatch);
}

void MC_KQ_CommandError(MC_KQ_CommandError_typ* block)
{
    // The command goes to the axis of the edge, whatever the input says afterwards.
    run_block(*block, {.fb_id = fb_id::MC_KQ_CommandError, .always_checked = 0}, command_error);
}
