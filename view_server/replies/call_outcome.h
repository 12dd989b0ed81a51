/// How a component's call has ended, told from any task, and who frees the object that was told: the client for whom the
/// call was made may have gone meanwhile.
#pragma once

#include "view_service.h"

#include <atomic>

namespace vorta::View
{

class CallOutcome
{
public:
    /// `view_status::pending` until the component has reported.
    long status() const { return status_.load(std::memory_order_acquire); }
    void reopen() { status_.store(view_status::pending, std::memory_order_relaxed); }

    // Each side calls one of these last. Returns true when the other side has gone, so the caller frees the object.
    bool report(long status) { return status_.exchange(status, std::memory_order_acq_rel) == abandoned; }
    bool abandon() { return status_.exchange(abandoned, std::memory_order_acq_rel) != view_status::pending; }

private:
    static constexpr long abandoned = 0x4000FFFE;
    std::atomic<long> status_ = view_status::pending;
};

/// For setters.
class SetterResult final : public IResult
{
public:
    CallOutcome& outcome() { return outcome_; }

    bool started() override { return true; }
    bool failed(Log::Result reason) override { return report_(reason.code); }
    bool completed() override { return report_(0); }
    bool aborted() override { return report_(view_status::aborted); }

private:
    bool report_(long status)
    {
        if (outcome_.report(status))
            delete this;
        return true;
    }

    CallOutcome outcome_;
};

/// For setters whose outcome doesn't matter. A component may report it at any time, often, or never.
class IgnoredResult final : public IResult
{
public:
    bool started() override { return true; }
    bool failed(Log::Result) override { return true; }
    bool completed() override { return true; }
    bool aborted() override { return true; }
};

} // namespace vorta::View
