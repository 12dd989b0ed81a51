/// The worker of the communication service: it does what must not be done in a cycle, one job after the other.
#pragma once

#include "framework/service_task.h"
#include "service_base.h"

#include <deque>

namespace platform
{

class Worker
{
public:
    static constexpr char task_name[] = "Com worker";

    struct Job
    {
        std::function<long()> work;
        vorta::IAsyncResult* result = nullptr;
        const void* code = nullptr; ///< of the module that the job belongs to; NULL = the framework's own
    };

    /// Returns a negative status when the job is refused.
    long add(Job job);

    bool refuses_next_job = false;
    bool aborts_next_job = false; ///< the next one with a result object: others couldn't tell anybody

    void drop_orphans();
    void clear();

private:
    static constexpr uint32_t priority = 40;

    bool do_next_job();
    void perform(const Job& job);

    std::deque<Job> jobs_;
    const void* running_code_ = nullptr;
    ServiceTask task_{task_name, priority, [this] { return do_next_job(); }};
};

} // namespace platform
