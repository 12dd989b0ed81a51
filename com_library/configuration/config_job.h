/// One export or import, as the worker does it. The job has its own copy of all that it needs, so the block's inputs
/// may change and the block may be disabled meanwhile.
#pragma once

#include "frame/components.h"
#include "frame/worker_job.h"

#include <llvm/ADT/SmallString.h>

namespace vorta::ConfigManager
{

class ConfigMgmtFunc final : public WorkerJob, public IFunction
{
public:
    /// Takes a copy of the block's inputs. An empty registry stands for all components.
    void init(const Component& registry, bool branch, bool isExport, const char* fileName,
              const char* deviceName);
    /// Hands the job to the worker; returns a negative status when it is refused.
    long queue();

    long execute() override;

private:
    long exportConfig_();
    long importConfig_();

    Component registry_;
    bool branch_ = false;
    bool isExport_ = false;
    llvm::SmallString<50> fileName_;
    llvm::SmallString<50> deviceName_;
};

} // namespace vorta::ConfigManager
