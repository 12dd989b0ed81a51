// The blocks that command the two traces, and those that show their state.

#include "traces.h"

#include "data_services/errors_and_traces/trace_access.h"
#include "frame/block_frame.h"

#include "function_block_ids.h"

#include <cstring>

namespace motion_library
{

namespace
{

// These steps are kept in State between calls. The status readers use the first, the command
// blocks the others.
constexpr uint8_t showing_status = 10;
constexpr uint8_t starting_job = 20;
constexpr uint8_t waiting_for_job = 30;
// Has no branch of its own in run_trace_command: the block rests there until it is disabled or a
// new edge comes.
constexpr uint8_t ended_without_saving = 40;

MultiAxTrace& parameter_trace() { return *p_mc_list->multiAxTrace; }
// Relies on the order of the status values: whatever lies above finished is work. That includes
// blocked, which the configuration block exempts when it loads.
bool parameter_trace_is_at_work() { return parameter_trace().status > par_trace_status::finished; }

/// These blocks have no axis: their errors go into the list of their trace.
template <class Block>
Step fail(BlockCall<Block>& call, uint16_t error)
{
    const Step step = call.fail(error);
    // Without the trace there is no list to write to, and GetTracePointers must not be called. The
    // block still shows its error.
    if (trace_is_available(call.fb_id())) {
        call.report(0);
        // The trace's head goes in under the type of an axis, because the error is written through
        // the same function as for axes.
        auto* object = reinterpret_cast<DRX40AXIS_typ*>(&GetTracePointers(call.fb_id()).object);
        // The block's id goes into the upper 16 bits: id 5 gives 0x50000, combined with the
        // event's code.
        writeNetTraceInfo(call.fb_id() << 16 | MC_TRC_FB_ERROR, object, error);
    }
    return step;
}

template <class Block>
Step after_request(BlockCall<Block>& call, uint16_t status)
{
    switch (status) {
    case action_status::accepted: return call.go(waiting_for_job, Step::wait);
    // State stays as it is, so the next call runs start again with the same latched inputs.
    case action_status::busy: return Step::wait;
    default: return fail(call, error::input_parameter_invalid);
    }
}

template <class Block>
Step after_saving(BlockCall<Block>& call, uint8_t& key)
{
    switch (GetTraceDatObjStatus(call.block.ErrorRecord, key, call.fb_id())) {
    case ServiceAnswer::pending: return Step::wait;
    case ServiceAnswer::done: return call.go(done_state);
    // The manager's own record has been written to ErrorRecord by now, so the error only points
    // there.
    default: return fail(call, error::see_error_record);
    }
}

/// Takes the lock of the parameter trace with an empty error list, so that a record found later belongs to this job. Returns
/// false, with nothing held, when that has to be tried again.
bool begin_parameter_job(uint8_t& key, uint16_t fb_id)
{
    KeyedLock& lock = GetTracePointers(fb_id).lock;
    if (!lockTrcObj(lock, key))
        return false;
    // One old error goes in each call. With several of them the lock is given back and taken again
    // in between, which lets other blocks have their turn.
    if (AckTraceErrors(fb_id))
        return true;
    unlockTrcObj(lock, key);
    return false;
}

/// `take_inputs` returns 0 or an error.
template <class Block>
void run_trace_command(Block& record, uint16_t fb_id, uint16_t (*take_inputs)(Block&),
                       Step (*start)(BlockCall<Block>&, Block&), Step (*watch)(BlockCall<Block>&, Block&))
{
    // One job passes through three functions: take_inputs once at the edge, start until the
    // manager has accepted the job, watch until its end is known. Each returns a step or an error
    // and leaves the changes of state to this frame or to the call.
    run_block(record, {.fb_id = fb_id, .on_edge = OnEdge::wait}, [&](BlockCall<Block>& call, Block& block) {
        switch (block.State) {
        case idle_state: {
            block.ErrorRecord = {};
            // From here on the job uses the latched values, so the user may change the inputs
            // while it runs.
            block.CommandLatch = block.Command;
            block.ConfigurationLatch = block.Configuration;
            // The trace is tested first because take_inputs may read its status.
            const uint16_t error =
                trace_is_available(fb_id) ? take_inputs(block) : error::initialization_failed;
            return error == 0 ? call.go(starting_job) : fail(call, error);
        }
        // Nothing is held or running between two attempts, so a new edge can simply start over
        // with fresh inputs. Once the job is accepted, the edge has to wait for watch.
        case starting_job: return call.new_edge() ? call.go(idle_state) : start(call, block);
        case waiting_for_job: return watch(call, block);
        default: return call.enabled() && !call.new_edge() ? Step::wait : call.go(idle_state);
        }
    });
    // Runs after the frame in every call, so ErrorRecord never outlasts Error.
    if (!record.Error)
        record.ErrorRecord = {};
}

namespace network // MC_KQ_NetTrace
{

using Block = MC_KQ_NetTrace_typ;
using Call = BlockCall<Block>;

uint16_t take_inputs(Block& block)
{
    // Address is not used for this trace. A configuration that sets it is refused, not silently
    // ignored.
    return block.ConfigurationLatch.Address == nullptr ? 0 : error::input_parameter_invalid;
}

Step start(Call& call, Block& block)
{
    uint8_t& key = block.NetTraceLockKey;
    // SaveTrace takes the lock itself, so saving branches off before the lock is taken below.
    if (block.CommandLatch == net_trace_command::save) {
        const bool accepted = SaveTrace(storage_of(block.ConfigurationLatch), key, call.fb_id());
        return accepted ? call.go(waiting_for_job, Step::wait) : Step::wait;
    }
    if (!lockTrcObj(GetTracePointers(call.fb_id()).lock, key))
        return Step::wait;
    // The command goes to the manager unchanged and take_inputs has not checked it. If the manager
    // refuses it, after_request turns that into input_parameter_invalid.
    return after_request(call, start_trace_job(ncNET_TRACE, block.CommandLatch, key, call.fb_id()));
}

bool has_taken_effect(uint16_t command)
{
    // These commands leave no answer in the save record. Their end is seen only from the manager's
    // fields showing the wanted state.
    const ncNET_GLOBAL& network = *p_mc_list->netGlobal;
    switch (command) {
    case net_trace_command::switch_on: return network.trace_on != 0;
    case net_trace_command::switch_off: return network.trace_on == 0;
    case net_trace_command::reset: return network.trace_reset_pending == 0;
    case net_trace_command::keep_entries: return network.trace_keep_command != 0;
    default: return network.trace_keep_command == 0;
    }
}

Step watch(Call& call, Block& block)
{
    if (block.CommandLatch == net_trace_command::save)
        return after_saving(call, block.NetTraceLockKey);
    return has_taken_effect(block.CommandLatch) ? call.go(done_state) : Step::wait;
}

} // namespace network

namespace recording // MC_KQ_ParTrace
{

using Block = MC_KQ_ParTrace_typ;
using Call = BlockCall<Block>;

uint16_t take_inputs(Block& block)
{
    switch (block.CommandLatch) {
    case par_trace_command::start:
    case par_trace_command::start_and_save:
        // Only the two start commands are refused while the trace is at work; stop and save go
        // through. start asks again under the lock, since another block may have been faster.
        if (parameter_trace_is_at_work())
            return error::command_not_executable_now;
        break;
    case par_trace_command::stop:
    case par_trace_command::save: break;
    default: return error::input_parameter_invalid;
    }
    block.HasRecorded = false;
    return block.ConfigurationLatch.Save.Address == nullptr ? 0 : error::input_parameter_invalid;
}

Step start(Call& call, Block& block)
{
    uint8_t& key = block.ParTraceLockKey;
    const uint16_t command = block.CommandLatch;
    if (command == par_trace_command::stop) // the errors in the list may be those of the lock's holder
        return after_request(call, McNcaction(parameter_trace().head, ncTRACE, ncSTOP, call.fb_id()));
    if (!begin_parameter_job(key, call.fb_id()))
        return Step::wait;

    const TraceStorage storage = storage_of(block.ConfigurationLatch.Save);
    // The lock is already held here, and SaveTrace asks for it again with the same key.
    if (command == par_trace_command::save)
        return SaveTrace(storage, key, call.fb_id()) ? call.go(waiting_for_job, Step::wait) : Step::wait;
    if (parameter_trace_is_at_work()) // by the block that had the lock before
        return fail(call, error::command_not_executable_now);
    // The manager will save on its own when the recording ends, so the target has to be there
    // before the start. Entering it also clears done and error, which watch_start_and_save reads
    // later.
    if (command == par_trace_command::start_and_save)
        enter_storage(storage, call.fb_id());
    parameter_trace().config = block.ConfigurationLatch.Trace;
    return after_request(call, start_trace_job(ncTRACE, command, key, call.fb_id()));
}

Step start_has_failed(Call& call, Block& block)
{
    // Read before fail, which enters a record of this block in the same list.
    block.ErrorRecord = reason_of_failure(call.fb_id());
    return fail(call, error::input_parameter_invalid);
}

/// When only some drives have taken the start, the manager stops them again and the status is whatever they show.
bool shows_recording(uint8_t status)
{
    // A recording that is already finished counts too, so a very short one is not taken for a
    // failed start.
    return status != par_trace_status::idle && status < par_trace_status::starting &&
           parameter_trace().message.errors == 0;
}

/// Returns whether an edge waits that asks for the same recording once more, as from a button that bounces.
bool is_repeated(const Block& block)
{
    // A second edge with equal inputs is a repetition. One that comes with Command changed to stop
    // is not, and is served after the start.
    return edge::waits(block.ExecuteLatch) && block.Command == block.CommandLatch &&
           std::memcmp(&block.Configuration, &block.ConfigurationLatch, sizeof(block.Configuration)) == 0;
}

Step watch_start(Call& call, Block& block)
{
    // If it stayed, the repeated edge would begin a new job once this one is done, and that would
    // fail with command_not_executable_now because the trace is at work.
    if (is_repeated(block))
        call.drop_edge();
    // Read once, so that both tests below judge the same value even if the manager changes it
    // meanwhile.
    const uint8_t status = parameter_trace().status;
    if (shows_recording(status))
        return call.go(done_state);
    // As long as the manager serves the command, its errors may not be entered yet, and a failure
    // reported now would have no reason to show.
    const bool decided = status < par_trace_status::starting && !parameter_trace_is_served();
    return decided ? start_has_failed(call, block) : Step::wait;
}

Step give_up_saving(Call& call, Block& block, uint8_t next_state)
{
    // No answer is awaited any more, so the lock has to be given back by hand.
    unlockTrcObj(GetTracePointers(call.fb_id()).lock, block.ParTraceLockKey);
    return call.go(next_state);
}

/// The manager saves within the command in which it finds the recording ended. Without an answer by then, none comes.
Step watch_start_and_save(Call& call, Block& block)
{
    const MultiAxTrace& trace = parameter_trace();
    const uint8_t status = trace.status;
    // Remembered across calls, because the status may no longer show the recording when the
    // command has ended.
    block.HasRecorded |= shows_recording(status);
    // A recording can last long, so a new edge ends the wait at once. Otherwise this block could
    // not be used to stop what it has started.
    if (status > par_trace_status::finished)
        return call.new_edge() ? give_up_saving(call, block, idle_state) : Step::wait;
    if (parameter_trace_is_served())
        return Step::wait;
    if (trace.save.done != 0 || trace.save.error != 0)
        return after_saving(call, block.ParTraceLockKey);
    // No answer and no more service: if a recording was seen, it ended without being saved, which
    // is no error. If none was seen, the start itself has failed.
    return block.HasRecorded ? give_up_saving(call, block, ended_without_saving)
                             : start_has_failed(call, block);
}

Step watch(Call& call, Block& block)
{
    switch (block.CommandLatch) {
    case par_trace_command::start: return watch_start(call, block);
    case par_trace_command::start_and_save: return watch_start_and_save(call, block);
    case par_trace_command::save: return after_saving(call, block.ParTraceLockKey);
    // What is left is stop, which is over when the status has dropped to finished or below.
    default: return parameter_trace_is_at_work() ? Step::wait : call.go(done_state);
    }
}

} // namespace recording

namespace configuration // MC_KQ_ParTraceConfig
{

using Block = MC_KQ_ParTraceConfig_typ;
using Call = BlockCall<Block>;

bool loads(const Block& block) { return block.CommandLatch == trace_config_command::load; }

uint16_t take_inputs(Block& block)
{
    if (!loads(block) && block.CommandLatch != trace_config_command::save)
        return error::input_parameter_invalid;
    block.DataAddressLatch = block.DataAddress;
    if (block.DataAddressLatch == nullptr)
        return error::data_address_invalid;
    // A copy is taken at the edge, so a save that has to wait for the lock still writes the data
    // as it was then.
    block.DataLatch = *block.DataAddressLatch;
    return 0;
}

Step start(Call& call, Block& block)
{
    // Loading replaces the configuration that the trace works with. This is asked before the lock
    // is taken, so a refusal leaves nothing to give back.
    if (loads(block) && parameter_trace_is_at_work() && parameter_trace().status != par_trace_status::blocked)
        return fail(call, error::command_not_executable_now);
    if (!begin_parameter_job(block.ParTraceLockKey, call.fb_id()))
        return Step::wait;
    enter_storage(block.ConfigurationLatch, call.fb_id());
    // The manager saves from its own configuration, so the user's data has to be put there first.
    // For a load it is the target and stays untouched until the manager fills it.
    if (!loads(block))
        parameter_trace().config = block.DataLatch.Trace;
    return after_request(
        call, start_trace_job(ncTRACE_CONFIG, block.CommandLatch, block.ParTraceLockKey, call.fb_id()));
}

Step watch(Call& call, Block& block)
{
    const Step step = after_saving(call, block.ParTraceLockKey);
    // after_saving has changed State only if the load is done; while it is pending or failed, the
    // user's data stays as it was. The result goes to the address latched at the edge, so that
    // memory must stay valid until then.
    if (block.State == done_state && loads(block)) {
        block.DataAddressLatch->Trace = parameter_trace().config;
        block.DataAddressLatch->Status = 0;
    }
    return step;
}

} // namespace configuration

/// `status` is asked only when the trace is there.
template <class Block>
void run_status_reader(Block& record, uint16_t fb_id, const TraceSaveConfig& inputs, uint8_t (*status)())
{
    run_block(record, {.fb_id = fb_id}, [&](BlockCall<Block>& call, Block& block) {
        if (block.State == idle_state) {
            // Asked only on the way out of idle; a later change of Address has no effect until the
            // block starts again.
            if (inputs.Address != nullptr)
                return fail(call, error::input_parameter_invalid);
            call.report(MC_TRC_FB_DONE);
            return call.go(showing_status);
        }
        // Asked in each call, so that status never reads from a trace that is not there.
        if (!trace_is_available(fb_id))
            return fail(call, error::initialization_failed);
        block.TraceStatus = status();
        block.Valid = true;
        return Step::wait;
    });
    // Outside the frame, so that an old status is also wiped when the block is disabled or has
    // failed.
    if (!record.Valid)
        record.TraceStatus = 0;
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_NetTrace(MC_KQ_NetTrace_typ* block)
{
    run_trace_command(*block, fb_id::MC_KQ_NetTrace, network::take_inputs, network::start, network::watch);
}

void MC_KQ_ParTrace(MC_KQ_ParTrace_typ* block)
{
    run_trace_command(*block, fb_id::MC_KQ_ParTrace, recording::take_inputs, recording::start,
                      recording::watch);
}

void MC_KQ_ParTraceConfig(MC_KQ_ParTraceConfig_typ* block)
{
    run_trace_command(*block, fb_id::MC_KQ_ParTraceConfig, configuration::take_inputs, configuration::start,
                      configuration::watch);
}

void MC_KQ_ReadNetTraceStatus(MC_KQ_ReadNetTraceStatus_typ* block)
{
    run_status_reader(*block, fb_id::MC_KQ_ReadNetTraceStatus, block->Configuration,
                      [] { return p_mc_list->netGlobal->trace_on; });
}

void MC_KQ_ReadParTraceStatus(MC_KQ_ReadParTraceStatus_typ* block)
{
    // Only the Save part is passed on: it has the type that both readers share, and its Address is
    // all that is looked at.
    run_status_reader(*block, fb_id::MC_KQ_ReadParTraceStatus, block->Configuration.Save,
                      [] { return parameter_trace().status; });
}
