/// How the communication service reports on work that it does: it calls a token, and the token writes into a source.
#pragma once

#include "frame/worker_job.h"
#include "service_base.h"

namespace vorta
{

inline constexpr long aborted_status = static_cast<long>(0x80000007);

/// How far a piece of work has come, and the status with which it has ended.
struct AsyncResultSource
{
    enum class State : uint32_t
    {
        idle = 0,
        completed = 1,
        failed = 2,
        aborted = 3,
        started = 4,
    };

    bool hasEnded() const { return state != State::idle && state != State::started; }

    State state = State::idle;
    long status = 0;
};

/// Writes the reports of the service into a source. A report in the wrong state, or without a source, returns false and
/// changes nothing.
class AsyncResultToken : public IAsyncResult
{
public:
    using State = AsyncResultSource::State;

    explicit AsyncResultToken(AsyncResultSource* source) : source_(source) {}

    bool started() override { return advance(State::idle, {State::started, 0}); }
    bool failed(long status) override { return advance(State::started, {State::failed, status}); }
    bool completed() override { return advance(State::started, {State::completed, 0}); }
    bool aborted() override { return advance(State::started, {State::aborted, aborted_status}); }

protected:
    /// This is called after each change of the source. It may free the token.
    virtual void onChange() {}

private:
    bool advance(State from, AsyncResultSource to)
    {
        if (!source_ || source_->state != from)
            return false;
        *source_ = to;
        onChange();
        return true;
    }

    AsyncResultSource* source_;
};

/// A job that is finished when the service reports its end. Its result is the status of that report.
class ReportedJob : public WorkerJob, public AsyncResultToken
{
public:
    ReportedJob() : AsyncResultToken(&progress_) {}

    /// Starts the job as `WorkerJob::start` does; `handOver` gives this job to the service as the result object.
    template <class HandOver>
    long start(IComService* com, HandOver handOver)
    {
        progress_ = {};
        return WorkerJob::start(com, handOver);
    }

protected:
    /// This is called in the service's task with each report.
    virtual void onProgress(const AsyncResultSource&) {}

private:
    void onChange() final
    {
        onProgress(progress_);
        if (progress_.hasEnded())
            finish(progress_.status);
    }

    AsyncResultSource progress_;
};

} // namespace vorta
