/// What the blocks of both traces share: the way to the manager's records, and saving. A trace's lock guards its save
/// record, its configuration and its error list, from the first field that a block writes until it has seen the answer.
#pragma once

#include "traces.h"

#include "frame/service_request.h"
#include "state/try_locks.h"

namespace motion_library
{

struct TracePointers
{
    nc_user_head& object;
    uint16_t subject;
    TraceSaveRecord& save;
    const nc_err_summary& pending;
    const nc_err_rec& save_error;
    KeyedLock& lock;
};

/// Returns whether the manager has the trace that a block works on.
bool trace_is_available(uint16_t fb_id);

/// Returns the trace that a block works on. It must be available.
TracePointers GetTracePointers(uint16_t fb_id);

/// Acknowledges one error of the trace. Returns true when none is left.
bool AckTraceErrors(uint16_t fb_id);

/// Returns the part of a configuration that names a data object or a file.
TraceStorage storage_of(const TraceSaveConfig&);

/// Writes into the save record where the next job is to save or load. The caller holds the lock.
void enter_storage(const TraceStorage&, uint16_t fb_id);

/// Hands a job to the manager and returns its `action_status`. The caller has taken the lock; it is given back unless the
/// job is accepted. A save or load has to be seen to its answer then.
uint16_t start_trace_job(uint16_t subject, uint16_t action, uint8_t& key, uint16_t fb_id);

/// Starts saving what the trace has recorded. Returns false when it is to be tried again; nothing is held then.
bool SaveTrace(const TraceStorage&, uint8_t& key, uint16_t fb_id);

/// Returns how the save or load has ended. After an error, `reason` is the manager's record and the lock is given back.
ServiceAnswer GetTraceDatObjStatus(ErrorRecord_typ& reason, uint8_t& key, uint16_t fb_id);

/// Returns whether the manager works on a command of the parameter trace. Its errors are entered when that ends.
bool parameter_trace_is_served();

/// Returns why the last job has failed. The caller holds the lock.
ErrorRecord_typ reason_of_failure(uint16_t fb_id);

} // namespace motion_library
