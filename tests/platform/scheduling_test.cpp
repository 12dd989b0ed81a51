// Who runs when, and how the virtual clock moves.

#include "bench/controller.h"
#include "clock_and_text.h"
#include "kernel.h"
#include "runtime/watchdog.h"
#include "task_classes.h"

#include <gtest/gtest.h>

#include <thread>

using namespace bench;

namespace
{

/// Tasks from lambdas, and a line of what happened.
class Scheduling : public testing::Test
{
protected:
    // The kernel gets a plain function and a pointer, so the lambda is kept in bodies_. Each
    // stands in a block of its own, and its address stays valid when the vector grows. A task more
    // urgent than the test runs before this returns, up to its first wait.
    uint32_t task(const char* name, uint32_t priority, std::function<void()> body, bool suspended = false)
    {
        bodies_.push_back(std::make_unique<std::function<void()>>(std::move(body)));
        uint32_t id = 0;
        EXPECT_EQ(RtkCreateTask(
                      name, priority, 0, 0, suspended,
                      [](void* own) { (*static_cast<std::function<void()>*>(own))(); }, bodies_.back().get(),
                      &id),
                  0u);
        return id;
    }
    static uint64_t now() { return platform::run_time_usec(); }

    // Stands before the controller and so outlives it, since tasks write to it.
    std::string log;
    Controller plc;

private:
    std::vector<std::unique_ptr<std::function<void()>>> bodies_;
};

TEST_F(Scheduling, RunsTheMostUrgentThenWhoWasReadyFirst)
{
    uint32_t fifo = 0;
    RtkCreateFifo("f", 16, 0, &fifo);
    const auto reader = [&](char name) {
        // Takes the name by value: the parameter is gone by the time the task wakes.
        return [this, name, fifo] {
            char byte;
            RtkReadFifo(fifo, &byte, 1, -1);
            log += name;
        };
    };
    task("a", 10, reader('a'));
    task("b", 20, reader('b'));
    task("c", 10, reader('c'));
    EXPECT_EQ(log, "");                             // each ran until it waited
    EXPECT_EQ(RtkWriteFifo(fifo, "123", 3, 0), 0u); // more urgent tasks run before the call returns
    // A higher number is more urgent, so b comes first; a and c are equal, and a waited first.
    EXPECT_EQ(log, "bac");

    const uint32_t late = task(
        "late", 5, [&] { log += '5'; }, true);
    EXPECT_EQ(log, "bac");
    RtkResumeTask(late);
    EXPECT_EQ(log, "bac5");
}

TEST_F(Scheduling, ASleepOfZeroLetsAllOthersRunAndTimePass)
{
    // Each sleep of zero by the test lets this task look once and moves the clock by 1000
    // microseconds. After the third 't' it finds three characters and ends, at 3000.
    task("polls", 100, [&] {
        while (log.size() < 3)
            RtkSleepTaskUsec(0);
        log += '!';
    });
    for (int i = 0; i < 3; ++i) {
        log += 't';
        RtkSleepTaskUsec(0);
    }
    EXPECT_EQ(log, "ttt!");
    EXPECT_EQ(now(), 3000u);

    // The clock goes to 3010 and "soon" sleeps until 3060. The sleep of zero then ends at 3060
    // instead of taking a full 1000 microseconds.
    RtkSleepTaskUsec(10); // something due earlier shortens the turn
    task("soon", 100, [&] { RtkSleepTaskUsec(50); });
    RtkSleepTaskUsec(0);
    EXPECT_EQ(now(), 3060u);
}

TEST_F(Scheduling, ReadingTheClockMovesItAndStartsWhatIsDue)
{
    // Due at 3 microseconds. Each reading adds one, so the first two reach 2 and leave it asleep,
    // and the third starts it.
    task("due", 100, [&] {
        RtkSleepTaskUsec(3);
        log += 'd';
    });
    const uint32_t start = RtkReadUsecCounter();
    EXPECT_EQ(RtkReadUsecCounter() - start, 1u);
    EXPECT_EQ(log, "");
    RtkReadUsecCounter();
    EXPECT_EQ(log, "d");

    // A loop that only reads the clock ends as well: its readings become sleeps.
    while (RtkReadUsecCounter() - start < 5'000'000) {}
    EXPECT_GE(now(), 5'000'000u);
    // Five seconds at one microsecond a reading would take 5,000,000 calls; the limit asks for an
    // average of more than 312 microseconds each.
    EXPECT_LT(plc.calls_of("RtkReadUsecCounter"), 16'000);
}

TEST_F(Scheduling, TheClockStandsStillWhileACycleWaitsForASection)
{
    uint32_t section = 0;
    RtkCreateCriticalSection("s", &section);
    std::vector<uint32_t> stamps;
    plc.program(1, [&] {
        stamps.push_back(siosGetTimeUsec());
        RtkEnterCriticalSection(section);
        RtkLeaveCriticalSection(section);
        stamps.push_back(siosGetTimeUsec());
    });
    plc.start();
    task("between", 100, [&] {
        RtkSleepTaskUsec(1000);
        log += 'b'; // more urgent than the owner, but not than who waits for it
    });
    // Owns the section when the cycle begins at 1000 and asks for it. It entered twice, so the
    // section becomes free at the second leave.
    task("owner", 10, [&] {
        RtkEnterCriticalSection(section);
        RtkEnterCriticalSection(section);
        while (now() < 1000)
            RtkReadUsecCounter();
        // Outside such a wait these readings would move the clock by 100 microseconds, and the
        // second stamp would differ from the first.
        for (int i = 0; i < 100; ++i)
            RtkReadUsecCounter();
        log += 'o';
        RtkLeaveCriticalSection(section);
        RtkLeaveCriticalSection(section);
    });
    EXPECT_EQ(log, "ob");
    EXPECT_EQ(stamps, (std::vector<uint32_t>{4'292'001'000, 4'292'001'000}));
}

TEST_F(Scheduling, KernelTasksRunInStepWithTheirClass)
{
    task("hook", 9, [&] {
        uint32_t self = 0, priority = 0, got = 0;
        RtkGetIdent("hook", &self);
        // The subscription returns the priority the task must take to run in step with class 1;
        // the task then sets it on itself.
        ASSERT_NE(SubscribeTaskclassHxEvent(1, 1, self, 4, &priority), 0u);
        EXPECT_EQ(priority, 251u);
        RtkSetTaskPriority(self, priority);
        while (RtkReceiveTaskEvent(self, 4, 0, -1, &got) == 0) {
            // The hook runs in cyclic context but belongs to no program, and it sees the start
            // time of the cycle, a whole millisecond.
            EXPECT_EQ(TcGetCurrentProgramId(), 0u);
            EXPECT_TRUE(TcIsCyclicContext(0));
            EXPECT_EQ(siosGetTimeUsec() % 1000, 0u);
            log += 'k';
        }
    });
    const uint32_t dynamic = cypCreateDynamicProg(
        [](void* log) {
            EXPECT_EQ(cypGetTcNo(TcGetCurrentProgramId()), 1u);
            *static_cast<std::string*>(log) += 'd';
        },
        &log, 1, 0);
    plc.program(1, [&] { log += 'u'; });
    plc.start();
    plc.run(2ms);
    // In each of the two cycles the dynamic program comes first, then the hook, then the program
    // of the class. Once the dynamic one is deleted, "ku" remains.
    EXPECT_EQ(log, "dkudku");
    EXPECT_EQ(cypDeleteDynamicProg(dynamic), 0u);
    plc.run(1ms);
    EXPECT_EQ(log, "dkudkuku");
}

TEST_F(Scheduling, ALateClassLeavesOutTheStartsItMissed)
{
    std::vector<uint64_t> starts;
    // The cycle begun at 1000 is busy until 3500, so the starts at 2000 and 3000 are dropped and
    // the next is at 4000. That one lasts until 6500 and is followed by 7000; from there the
    // readings cost nothing and each millisecond has its start.
    plc.clock().set_reading_cost("Cyclic #1", 2500us);
    plc.program(1, [&] {
        starts.push_back(now());
        const uint32_t begin = siosGetTimeStamp();
        EXPECT_EQ(siosGetTimeStamp() - begin, starts.size() < 3 ? 2500u : 0u);
        if (starts.size() == 2)
            plc.clock().set_reading_cost("Cyclic #1", 0us);
    });
    plc.start();
    plc.run(9ms);
    EXPECT_EQ(starts, (std::vector<uint64_t>{1000, 4000, 7000, 8000, 9000}));
}

TEST_F(Scheduling, ComplainsAboutWhatWouldHarmAMachine)
{
    uint32_t section = 0, semaphore = 0;
    RtkCreateCriticalSection(nullptr, &section);
    EXPECT_EQ(RtkLeaveCriticalSection(section), 7006u);
    // A complaint can be expected after it was made, as here, or announced beforehand, as for the
    // waiting cycle below, which runs after start().
    plc.expect_complaint("does not own");

    plc.program(2, [&] {
        // The log lets the first cycle alone sleep, so the complaint comes from one cycle.
        if (log.empty()) {
            log += 'x';
            RtkSleepTaskUsec(10);
        }
    });
    plc.expect_complaint("Cyclic #2: waits in a cycle");

    // More urgent than the test, so it already holds the section and sleeps when it is deleted.
    const uint32_t holder = task("holder", 10, [&] {
        RtkEnterCriticalSection(section);
        RtkSleepTaskUsec(1'000'000);
    });
    EXPECT_EQ(RtkDeleteTask(holder), 0u);
    plc.expect_complaint("\"holder\" is deleted while it holds");
    EXPECT_EQ(RtkDeleteTask(holder), 7001u);
    plc.expect_complaint("no longer, a task");

    RtkCreateSemaphoreEx("sem", 1, 1, 0, &semaphore);
    EXPECT_EQ(RtkAcquireSemaphore(semaphore, 0), 0u);
    // The first acquire took the one unit, and nobody gives it back within the 500 microseconds.
    EXPECT_EQ(RtkAcquireSemaphore(semaphore, 500), 7003u);
    EXPECT_EQ(RtkAcquireSemaphore(0, 0), 7001u); // not an error of the caller
    plc.start();
    plc.run(3ms);
}

TEST_F(Scheduling, ATestHoldsTasksByName)
{
    // The hold is set before the task exists and applies to it by name once it is created.
    plc.hold("idle");
    task("idle", 100, [&] { log += 'i'; });
    plc.run(1ms);
    EXPECT_EQ(log, "");
    EXPECT_EQ(plc.tasks().back().state, "held");
    plc.release("idle");
    EXPECT_EQ(log, "i");
}

TEST_F(Scheduling, OnlyATaskThatKeepsTheProcessorIsTakenForAnEndlessLoop)
{
    const auto begin = [] { platform::start_watchdog(40ms); };
    // Five times the watchdog's limit in real time, but spent asleep, so it does not count as
    // keeping the processor.
    const auto wait_for_processor = [] { std::this_thread::sleep_for(200ms); };
    // Volatile, so that the compiler must keep the empty loop that waits for it. Both cases run in
    // a child process, which the watchdog can end without ending the test program.
    volatile bool ends = false;
    EXPECT_EXIT((begin(), wait_for_processor(), std::_Exit(0)), testing::ExitedWithCode(0), "");
    EXPECT_DEATH(
        {
            begin();
            while (!ends)
                ;
        },
        "task \"Test\" runs on and on");
}

TEST_F(Scheduling, TheClocksShowTheirBases)
{
    // The counter starts one second before it wraps. Both clocks show the same virtual time, so
    // this reading gives 1 and the next, on the other clock, its base plus 2.
    EXPECT_EQ(RtkReadUsecCounter(), uint32_t(-1'000'000 + 1));
    EXPECT_EQ(siosGetTimeStamp(), 4'292'000'002u);
    plc.run(2500ms);
    // This clock passes zero 2000 ms after the start, so 2500 ms show as 500.
    EXPECT_EQ(clock_ms(), 500u);
    CalendarTime time{};
    RtkGetRealTimeClock(&time);
    EXPECT_EQ(time.weekday, 7);
    EXPECT_EQ(time.second, 32);
    // The calendar starts at 30.070 seconds; 2.500 more make 32.570.
    EXPECT_EQ(time.millisecond, 570);
    uint32_t clock[2];
    siosClockGetTime(clock);
    DT_TO_DTStructure(clock[0], &time);
    EXPECT_EQ(DTStructure_TO_DT(&time), clock[0]);
    EXPECT_EQ(time.year * 10000 + time.month * 100 + time.day, 20260301);
    // 29 February 2000: a year divisible by 400 keeps its leap day.
    DT_TO_DTStructure(951'782'400, &time); // a leap day
    EXPECT_EQ(time.month * 100 + time.day, 229);

    uint8_t packed[8];
    char name[12];
    // Ten characters fit into the 8 packed bytes and come back unchanged. Eleven are refused, and
    // so is a space.
    EXPECT_EQ(conv_asc2kqstr("$h0a_Z.-#9", packed), 0u);
    EXPECT_EQ(conv_kqstr2asc(packed, name), 0u);
    EXPECT_STREQ(name, "$h0a_Z.-#9");
    EXPECT_EQ(conv_asc2kqstr("12345678901", packed), 7103u);
    EXPECT_EQ(conv_asc2kqstr("a b", packed), 7103u);
}

} // namespace
