// The logbook and the event logs of the stand-in.

#include "bench/controller.h"

#include <gtest/gtest.h>

namespace
{

TEST(Logs, KeepOnlyTheirNewestEntries)
{
    bench::Controller plc;
    bench::EventLog& events = plc.event_log("$hxlogconn");
    // Five more than the logs keep, so 1 to 5 are dropped and 6 becomes the oldest.
    for (uint32_t number = 1; number <= 1005; ++number) {
        events.enter({.event_id = number});
        plc.logbook().enter(number, 0, 0, "");
    }
    EXPECT_EQ(events.records().size(), 1000u);
    // The id is not set by the test: the log numbers its records itself and goes on counting when
    // old ones go.
    EXPECT_EQ(events.records().front().id, 6);
    EXPECT_EQ(events.records().back().event_id, 1005u);
    EXPECT_EQ(plc.logbook().entries().size(), 1000u);
    EXPECT_EQ(plc.logbook().entries().front().number, 6u);
}

} // namespace
