/*
 * The block's id selects one of the two traces, and the rest works on the references found for it,
 * so saving, loading and acknowledging are written once for both. A job runs in a fixed order:
 * take the lock, enter the storage, which also wipes the old answer, hand the job to the manager,
 * then poll the save record in later calls. The key that took the lock must be passed to each of
 * these steps. A failed job is explained from the trace's error list, which other blocks write to
 * as well.
 */
#include "data_services/errors_and_traces/trace_access.h"

#include "data_services/errors_and_traces/pending_records.h"
#include "frame/block_events.h"
#include "frame/parameter_list.h"
#include "frame/text_fields.h"
#include "state/library_records.h"
#include "state/library_state.h"

#include "function_block_ids.h"

#include <cstring>

namespace motion_library
{

namespace
{

bool uses_network_trace(uint16_t fb_id)
{
    // Any other id counts as the parameter trace, so a further block for the network trace has to
    // be added here.
    return fb_id == fb_id::MC_KQ_NetTrace || fb_id == fb_id::MC_KQ_ReadNetTraceStatus;
}

void acknowledge_one(const TracePointers& trace) { McNcaction(trace.object, ncMESSAGE, ncACKNOWLEDGE, 0); }

} // namespace

bool trace_is_available(uint16_t fb_id)
{
    return IsGlobalPointerAvailable(uses_network_trace(fb_id) ? nc_object_type::manager
                                                              : nc_object_type::multi_axis_trace);
}

TracePointers GetTracePointers(uint16_t fb_id)
{
    McTraceLockArea& locks = *p_mc_list->traceLocks;
    if (uses_network_trace(fb_id)) {
        ncNET_GLOBAL& network = *p_mc_list->netGlobal;
        return {network.head,    ncNET_TRACE,        network.save,
                network.message, network.save_error, locks.networkTrace};
    }
    MultiAxTrace& trace = *p_mc_list->multiAxTrace;
    // The error shown by the list also serves as the save error here. That is why
    // reason_of_failure has to clear other blocks' records out of the way.
    return {trace.head, ncTRACE, trace.save, trace.message, trace.message.shown, locks.parameterTrace};
}

bool AckTraceErrors(uint16_t fb_id)
{
    const TracePointers trace = GetTracePointers(fb_id);
    if (pending_records(trace.pending) != 0)
        acknowledge_one(trace);
    // Counted afresh, so the call that acknowledges the last record can already return true.
    return pending_records(trace.pending) == 0;
}

TraceStorage storage_of(const TraceSaveConfig& configuration)
{
    // The copy needs both records to begin alike. The size is checked here, the single offsets in
    // layout.cpp.
    static_assert(sizeof(TraceStorage) == offsetof(TraceSaveConfig, Address));
    TraceStorage storage;
    std::memcpy(&storage, &configuration, sizeof(storage));
    return storage;
}

void enter_storage(const TraceStorage& storage, uint16_t fb_id)
{
    TraceSaveRecord& save = GetTracePointers(fb_id).save;
    copy_name(save.name, storage.DataObjectName);
    copy_name(save.device, storage.DeviceName);
    save.storage_kind = storage.StorageKind;
    save.format = storage.Reserved;
    save.done = save.error = 0; // the manager leaves an old answer when it refuses the job
}

uint16_t start_trace_job(uint16_t subject, uint16_t action, uint8_t& key, uint16_t fb_id)
{
    const TracePointers trace = GetTracePointers(fb_id);
    const uint16_t status = McNcaction(trace.object, subject, action, fb_id);
    if (status != action_status::accepted)
        unlockTrcObj(trace.lock, key);
    else if (action == ncSAVE || action == ncLOAD)
        await_answer(trace.lock, trace.save.done, trace.save.error);
    return status;
}

bool SaveTrace(const TraceStorage& storage, uint8_t& key, uint16_t fb_id)
{
    const TracePointers trace = GetTracePointers(fb_id);
    if (!lockTrcObj(trace.lock, key))
        return false;
    enter_storage(storage, fb_id);
    return start_trace_job(trace.subject, ncSAVE, key, fb_id) == action_status::accepted;
}

ServiceAnswer GetTraceDatObjStatus(ErrorRecord_typ& reason, uint8_t& key, uint16_t fb_id)
{
    const TracePointers trace = GetTracePointers(fb_id);
    // Read before the answer fields. In the other order the manager could finish in between, and a
    // job just done would look like one that ended without an answer.
    const bool may_still_answer = uses_network_trace(fb_id) || parameter_trace_is_served();
    if (trace.save.done != 0)
        return ServiceAnswer::done;
    if (may_still_answer && trace.save.error == 0)
        return ServiceAnswer::pending;
    const ErrorRecord_typ record = reason_of_failure(fb_id);
    // The error flag can show before its record is entered. As long as an answer may still come, a
    // record with number 0 means wait.
    if (may_still_answer && record.Number == 0)
        return ServiceAnswer::pending;
    reason = record;
    unlockTrcObj(trace.lock, key);
    return ServiceAnswer::error;
}

bool parameter_trace_is_served()
{
    return (p_mc_list->multiAxTrace->head.nc_object->command_flags & command_flag::requested) != 0;
}

ErrorRecord_typ reason_of_failure(uint16_t fb_id)
{
    // Other blocks may have failed since the job began; their records stand in the same list, ahead of the job's.
    const TracePointers trace = GetTracePointers(fb_id);
    // The count is taken once, so records that arrive meanwhile cannot prolong the loop. With two
    // block records ahead of the job's own, two passes remove them and the third is returned.
    for (int left = trace.pending.fb_errors; left > 0; --left) {
        if (error_record_of(trace.save_error).Type == error_type::function_block)
            acknowledge_one(trace);
    }
    return error_record_of(trace.save_error);
}

} // namespace motion_library
