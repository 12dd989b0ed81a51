// Starts a dump of the communication service and follows it. All instances follow one source, which belongs to the
// latest request that the service has accepted.

#include "com_dump.h"
#include "frame/async_result.h"
#include "frame/block_object.h"
#include "frame/field_text.h"
#include "frame/file_failure.h"

namespace vorta
{
namespace
{

using DumpBlock = struct VtComDump;
using DumpState = AsyncResultSource::State;

class DumpRequest;

// Both are guarded by the module's mutex.
constinit AsyncResultSource resultSource;
constinit const DumpRequest* latestRequest = nullptr;

/// Each request is a token of its own, so that the end of an earlier dump doesn't pass for that of the latest one.
class DumpRequest final : public ReportedJob
{
public:
    ~DumpRequest() override
    {
        const std::lock_guard lock(moduleMutex());
        if (latestRequest == this)
            latestRequest = nullptr;
    }

    /// Returns a negative status when the service refuses; the source then stays with the request before.
    long send(const char* file, const char* device)
    {
        const long status =
            start(VtComHandle(), [&](IComService& com) { return com.createDump(file, device, *this); });
        if (status >= 0) {
            const std::lock_guard lock(moduleMutex());
            latestRequest = this;
            resultSource = reported_; // the service may have begun already
        }
        return status;
    }

private:
    void onProgress(const AsyncResultSource& progress) override
    {
        const std::lock_guard lock(moduleMutex());
        reported_ = progress;
        if (latestRequest == this)
            resultSource = progress;
    }

    AsyncResultSource reported_;
};

/// Lives while its instance is busy.
struct RunningDump final : BlockObject
{
    explicit RunningDump(const DumpBlock& block) : BlockObject(&block) {}

    const JobPointer<DumpRequest> request{new DumpRequest};
};

long requestDump(const DumpBlock& block)
{
    if (!block.DeviceName[0])
        return vtCOM_ERR_INVALID_FILE_DEV;
    if (!block.FileName[0])
        return vtCOM_ERR_INVALID_FILE_NAME;
    delete BlockObject::of<RunningDump>(&block);
    auto dump = std::make_unique<RunningDump>(block);
    const long status =
        dump->request->send(TerminatedText(block.FileName).c_str(), TerminatedText(block.DeviceName).c_str());
    if (status < 0)
        return status;
    dump.release(); // `follow` finds it by the instance
    return vtCOM_NO_ERROR;
}

void start(DumpBlock& block)
{
    block.CommandDone = false;
    showStatus(block, requestDump(block));
    block.CommandBusy = !block.Error;
}

/// A dump that the module doesn't know was started before a restart of the modules, and counts as aborted.
AsyncResultSource progressOf(const RunningDump* dump)
{
    const std::lock_guard lock(moduleMutex());
    return dump ? resultSource : AsyncResultSource{DumpState::aborted, aborted_status};
}

void follow(DumpBlock& block)
{
    const RunningDump* const dump = BlockObject::of<RunningDump>(&block);
    const AsyncResultSource progress = progressOf(dump);
    if (!progress.hasEnded())
        return;
    delete dump;
    block.CommandBusy = false;
    block.CommandDone = progress.state == DumpState::completed;
    block.Error = !block.CommandDone;
    block.StatusID = vtCOM_NO_ERROR;
    if (progress.status < 0)
        block.StatusID =
            reportFileFailure(progress.status, "vorta.Com.Dump", TerminatedText(block.FileName).c_str(),
                              TerminatedText(block.DeviceName).c_str());
}

void step(DumpBlock& block)
{
    const bool commanded = block.Enable && block.Dump;
    const bool rising = commanded && !block.DumpLatch;
    block.DumpLatch = bool(block.Dump);
    block.Active = block.Enable || block.CommandBusy;

    if (rising && !block.CommandBusy)
        start(block);
    if (block.CommandBusy) {
        follow(block);
    } else if (!commanded) {
        block.CommandDone = false;
        clearStatus(block);
    }
}

} // namespace
} // namespace vorta

void VtComDump(struct VtComDump* block) { vorta::callGuarded(*block, vorta::step); }
