// The block that exports and imports configurations. It checks its inputs, starts the job and polls it.

#include "com_config_manager.h"
#include "configuration/config_job.h"
#include "frame/block_object.h"

namespace vorta::ConfigManager
{
namespace
{

using ManagerBlock = struct VtComConfigManager;
using State = VtComJobRecord::State;

/// Lives while the block is enabled.
struct JobHolder final : BlockObject
{
    explicit JobHolder(const ManagerBlock& block) : BlockObject(&block) {}

    const JobPointer<ConfigMgmtFunc> job{new ConfigMgmtFunc};
    bool exportLatch = false;
    bool importLatch = false;
    bool running = false; ///< the block has not yet seen the job's end
};

/// Returns a negative status when no job was started.
long startJob(const ManagerBlock& block, ConfigMgmtFunc& job, bool isExport)
{
    if (!block.FileName)
        return vtCOM_ERR_INVALID_FILE_NAME;
    if (!block.DeviceName)
        return vtCOM_ERR_INVALID_FILE_DEV;
    Component component;
    if (block.VtLink)
        if (const long status = followLink(*block.VtLink, component))
            return status;
    job.init(component, block.Scope == vtCOM_CONFIG_SCOPE_BRANCH, isExport, block.FileName, block.DeviceName);
    return job.queue();
}

void startCommand(ManagerBlock& block, JobHolder& holder, bool isExport)
{
    if (const long status = guarded([&] { return startJob(block, *holder.job, isExport); }); status < 0)
        return showStatus(block, status);
    holder.running = true;
    block.CommandBusy = true;
    block.CommandDone = false;
    block.Error = false;
    block.StatusID = vtCOM_NO_ERROR; // `Info` tells of the last error until this job has ended
}

void awaitCommand(ManagerBlock& block, JobHolder& holder)
{
    if (block.Export && !holder.exportLatch)
        startCommand(block, holder, true);
    else if (block.Import && !holder.importLatch)
        startCommand(block, holder, false);
    if (block.ErrorReset)
        clearStatus(block);
    if (!block.Export && !block.Import)
        block.CommandDone = false;
}

void awaitResult(ManagerBlock& block, JobHolder& holder)
{
    if (!holder.job->isDone())
        return;
    holder.running = false;
    block.CommandBusy = false;
    block.CommandDone = true;
    showStatus(block, holder.job->result());
}

void work(ManagerBlock& block, JobHolder& holder)
{
    if (holder.running)
        awaitResult(block, holder);
    else
        awaitCommand(block, holder);
    holder.exportLatch = block.Export;
    holder.importLatch = block.Import;
}

void becomeIdle(ManagerBlock& block)
{
    block.Internal = {nullptr, State::idle};
    block.Active = false;
    clearStatus(block);
}

void activate(ManagerBlock& block)
{
    block.CommandBusy = false; // a job of the activation before is not followed
    delete BlockObject::of<JobHolder>(&block);
    auto* const holder = new JobHolder(block);
    block.Internal = {holder, State::running};
    block.Active = true;
    work(block, *holder);
}

void run(ManagerBlock& block)
{
    JobHolder* const holder = BlockObject::inRecordOf<JobHolder>(block);
    if (holder && block.Enable)
        return work(block, *holder);
    delete holder;
    becomeIdle(block);
}

void step(ManagerBlock& block)
{
    switch (block.Internal.state) {
    case State::idle:
        becomeIdle(block);
        if (block.Enable)
            activate(block);
        return;
    case State::running: return run(block);
    default: return becomeIdle(block);
    }
}

} // namespace
} // namespace vorta::ConfigManager

void VtComConfigManager(struct VtComConfigManager* block)
{
    vorta::callGuarded(*block, vorta::ConfigManager::step);
}
