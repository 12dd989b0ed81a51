/*
 * One atomic exchange on each side decides who frees the job.
 */
#include "frame/worker_job.h"

namespace vorta
{

void WorkerJob::finish(long result)
{
    result_ = result;
    if (state_.exchange(State::done) == State::abandoned)
        delete this;
    // The counter is static, hence usable after `delete this`; it falls last because the
    // destructor is module code.
    --outstanding_;
}

void WorkerJob::Abandon::operator()(WorkerJob* job) const
{
    if (job->state_.exchange(State::abandoned) != State::running)
        delete job;
}

} // namespace vorta
