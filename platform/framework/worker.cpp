#include "framework/worker.h"

#include "framework/framework_status.h"
#include "framework/module_code.h"
#include "runtime/complaints.h"

namespace platform
{

long Worker::add(Job job)
{
    if (std::exchange(refuses_next_job, false) || !task_.wake())
        return framework_status::not_served;
    jobs_.push_back(std::move(job));
    return 0;
}

bool Worker::do_next_job()
{
    if (jobs_.empty())
        return false;
    const Job job = std::move(jobs_.front());
    jobs_.pop_front();
    running_code_ = job.code;
    perform(job);
    running_code_ = nullptr;
    return true;
}

/// The owner may free function and result in the last call that either gets.
void Worker::perform(const Job& job)
{
    if (!job.result) {
        job.work();
        return;
    }
    job.result->started();
    if (std::exchange(aborts_next_job, false))
        job.result->aborted();
    else if (const long status = job.work(); status < 0)
        job.result->failed(status);
    else
        job.result->completed();
}

void Worker::drop_orphans()
{
    const auto is_orphan = [](const void* code) { return code && !is_loaded(code); };
    if (std::erase_if(jobs_, [&](const Job& job) { return is_orphan(job.code); }))
        complain("a job still waits for the worker after its module has gone");
    if (is_orphan(running_code_)) {
        complain("a job still runs on the worker after its module has gone");
        running_code_ = nullptr;
        task_.end();
        task_.wake();
    }
}

void Worker::clear()
{
    jobs_.clear();
    running_code_ = nullptr;
    refuses_next_job = aborts_next_job = false;
    task_.forget();
}

} // namespace platform
