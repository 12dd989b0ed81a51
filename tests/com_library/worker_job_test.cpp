// How the communication service reports on a job, and who frees a job that its block has given up.

#include "bench/controller.h"
#include "frame/async_result.h"

#include <gtest/gtest.h>

namespace
{

using ReportState = vorta::AsyncResultSource::State;

// A token reports to its source in a fixed order, start first and then one end, and a report out
// of turn is refused and leaves the state as it was. A job has two parties, its owner and the
// worker, and the second test ends them in both orders to see that the later one frees it.
TEST(AsyncResult, TakesEachReportOnlyInItsTurn)
{
    vorta::AsyncResultToken unbound(nullptr);
    EXPECT_FALSE(unbound.started());

    vorta::AsyncResultSource source;
    vorta::AsyncResultToken token(&source);
    EXPECT_FALSE(token.completed() || token.failed(-1) || token.aborted());
    EXPECT_EQ(source.state, ReportState::idle);
    EXPECT_TRUE(token.started());
    EXPECT_FALSE(token.started());
    EXPECT_TRUE(token.aborted());
    EXPECT_FALSE(token.completed());
    EXPECT_EQ(source.state, ReportState::aborted);
    // The refused failure with -1 left no trace; the status comes from the abort.
    EXPECT_EQ(uint32_t(source.status), 0x80000007);
}

TEST(WorkerJob, IsFreedByWhoeverEndsLast)
{
    struct Job final : vorta::WorkerJob
    {
        explicit Job(bool& freed) : freed_(freed) {}
        ~Job() override { freed_ = true; }
        bool& freed_;
    };
    bench::Controller plc;
    for (const bool worker_ends_first : {true, false}) {
        bool freed = false;
        vorta::JobPointer<Job> owner(new Job(freed));
        Job& job = *owner;
        job.start(&plc.framework().com(), [](vorta::IComService&) { return 0L; });
        // If the owner goes first, it merely gives the job up and the job counts as outstanding
        // until finish deletes it. The reference is needed because the owner is empty by then, and
        // it dangles after the second step.
        worker_ends_first ? job.finish(0) : owner.reset();
        EXPECT_FALSE(freed);
        EXPECT_EQ(vorta::WorkerJob::anyOutstanding(), !worker_ends_first);
        worker_ends_first ? owner.reset() : job.finish(0);
        EXPECT_TRUE(freed);
        EXPECT_FALSE(vorta::WorkerJob::anyOutstanding());
    }
}

} // namespace
