/*
 * Checks how failures come out when a background task works, or when a task or a mutex is made: as
 * an entry in the logbook, as a result of start() or as an exception. Each test creates a
 * Controller first, which can make a named system call fail and whose logbook is read afterwards.
 */
#include "bench/controller.h"
#include "tasks/background_task.h"
#include "tasks/exceptions.h"
#include "tasks/mutex.h"

#include <functional>
#include <gtest/gtest.h>

using namespace bench;
using namespace KQ::Core;

namespace
{

struct Work final : Runnable
{
    std::function<void()> function;
    explicit Work(std::function<void()> body) : function(std::move(body)) {}
    void run() override { function(); }
};

} // namespace

TEST(BackgroundTask, ReportsWhatItsWorkThrows)
{
    Controller plc;
    // An empty message shows up as a name in angle brackets. The last case formats a number of 300
    // digits and checks only that its entry stays below 200 characters.
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[] { KQ::ThrowRuntimeException(5, "%s %d", "broken", 7); }, "broken 7"},
        {[] { KQ::ThrowArgumentException(5, "%s", ""); }, "<KQ::ArgumentError>"},
        {[] { throw 5; }, "unknown exception!"},
        {[] { KQ::ThrowRuntimeException(5, "%0300d", 7); }, nullptr},
    };
    for (const auto& [body, text] : cases) {
        plc.logbook().clear();
        // Declared before the task that points to it, and so destroyed after it.
        Work work(body);
        BackgroundTask task("Work", 55, &work);
        EXPECT_EQ(task.start(), 0);
        plc.run(10ms);
        ASSERT_EQ(plc.logbook().entries().size(), 1u);
        const platform::LogEntry& entry = plc.logbook().entries()[0];
        EXPECT_EQ(entry.number, 25206);
        if (text)
            EXPECT_EQ(entry.text, text);
        else
            EXPECT_LT(entry.text.size(), 200u);
        EXPECT_EQ(task.start(), static_cast<long>(0x80000006)) << "the task has ended";
    }
}

TEST(BackgroundTask, CannotStartWithoutATask)
{
    Controller plc;
    // Has to come before the constructor, which already asks for the task and logs the failure;
    // start() then returns an error without a second entry.
    plc.fail("RtkCreateTask", 7005);
    BackgroundTask task("Work", 55, nullptr);
    EXPECT_TRUE(plc.logbook().has(7005, 0, "RtkCreateTask() failed (Error 7005)")) << plc.logbook().text();
    EXPECT_EQ(task.start(), static_cast<long>(0x80000006));
    EXPECT_EQ(plc.logbook().entries().size(), 1u);
}

TEST(Mutex, ThrowsWhenThereIsNone)
{
    Controller plc;
    plc.fail("RtkCreateCriticalSection", 7005);
    try {
        Mutex mutex("Mine");
        FAIL();
    } catch (const KQ::RuntimeException& exception) {
        // The low 16 bits hold the system's error: 0x1B5D is 7005.
        EXPECT_EQ(exception.code(), static_cast<long>(0xD0001B5D));
        EXPECT_STREQ(exception.what(), "RtkCreateCriticalSection() <Mine> failed (Error 7005)");
    }
}
