/// Work that a block hands to the worker of the communication service. Block and worker meet in one atomic state: the
/// block polls it, and when the block gives a job up, whichever of the two ends last frees it.
#pragma once

#include "frame/guarded.h"

#include <atomic>
#include <memory>

namespace vorta
{

class WorkerJob
{
public:
    WorkerJob() = default;
    WorkerJob(const WorkerJob&) = delete;
    WorkerJob& operator=(const WorkerJob&) = delete;
    virtual ~WorkerJob() = default;

    /// Starts the job and returns the status of `handOver`, which gets the communication service; a negative status
    /// means that no job runs.
    template <class HandOver>
    long start(IComService* com, HandOver handOver)
    {
        if (!com)
            return vtCOM_ERR_ACTIVATION;
        state_ = State::running;
        ++outstanding_;
        const long status = guarded([&] { return handOver(*com); });
        if (status < 0) {
            state_ = State::idle;
            --outstanding_;
        }
        return status;
    }

    /// Ends the job with its result. This is the worker's last step: afterwards the job may be gone.
    void finish(long result);

    /// Returns true from the hand-over until the worker has finished.
    bool isRunning() const { return state_ == State::running; }
    bool isDone() const { return state_ == State::done; }
    /// Returns the result of the job; it is valid while `isDone`.
    long result() const { return result_; }

    /// Returns true while the worker still has to run code of this module.
    static bool anyOutstanding() { return outstanding_ != 0; }

    /// Frees a job at once, or leaves that to the worker.
    struct Abandon
    {
        void operator()(WorkerJob* job) const;
    };

private:
    enum class State
    {
        idle,
        running,
        done,
        abandoned,
    };

    static inline std::atomic<unsigned> outstanding_ = 0;
    std::atomic<State> state_ = State::idle;
    long result_ = 0;
};

/// Owns a job and may end while it runs.
template <class Job>
using JobPointer = std::unique_ptr<Job, WorkerJob::Abandon>;

} // namespace vorta
