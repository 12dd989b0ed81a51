// A whole controller without deliverables: life of a module, user programs, steering, complaints.

#include "bench/controller.h"
#include "kernel.h"
#include "modules.h"
#include "symbols.h"

#include <gtest/gtest.h>

using namespace bench;

namespace
{

TEST(Controller, LoadsAModuleRunsItsCyclesAndEndsIt)
{
    Controller plc;
    plc.load({"sample_module"});
    for (int round = 0; round < 2; ++round) { // the second time its globals are fresh again
        plc.start();
        // The pointer is fetched anew in each round and not used after stop(), since the globals
        // belong to the module as loaded in this round.
        const int& cycles = *plc.function<int>("sample_module", "sample_cycles");
        EXPECT_EQ(*plc.function<int>("sample_module", "sample_phases"), 12);
        EXPECT_EQ(cycles, 0);
        plc.run(5ms);
        // start() runs no cycle itself. After that the module counts one cycle per millisecond.
        EXPECT_EQ(cycles, 5);

        uint32_t handle = 0;
        moFindByName("sample", 1, 0, &handle);
        ASSERT_NE(handle, 0u);
        // The version is the upper byte and the revision the lower one, 0x12 and 0x34.
        EXPECT_EQ(moGetVersion(handle) << 8 | moGetRevision(handle), 0x1234);
        plc.stop();
        // handle still holds the value found before, so this also shows that a failed search sets
        // it to 0.
        moFindByName("sample", 1, 0, &handle);
        EXPECT_EQ(handle, 0u);
    }
}

TEST(Controller, NamesWhatAModuleLacks)
{
    const std::pair<const char*, const char*> modules[] = {
        {"no_such_module", "no_such_module.so"},
        {"module_without_entries", "does not export platform_module_description"},
        {"module_with_missing_symbol", "misspelt_platform_function"},
    };
    for (const auto& [file, lacking] : modules) {
        Controller plc;
        // load() accepts the name without complaint, and the failure comes with start(). That is
        // why load() stands outside the try block.
        plc.load({file});
        try {
            plc.start();
            ADD_FAILURE() << file << " has started";
        } catch (const std::exception& failure) {
            const std::string message = failure.what();
            // The message has to begin with the module, so that the reader knows which one failed
            // before reading what it lacks.
            EXPECT_EQ(message.find(std::string("module ") + file), 0u) << message;
            EXPECT_NE(message.find(lacking), std::string::npos) << message;
        }
    }
}

TEST(Controller, KeepsTheExceptionsOfEachTaskApart)
{
    Controller plc;
    plc.load({"sample_module"});
    plc.start();
    // Static, because the task takes a plain function pointer and its lambda can therefore capture
    // nothing.
    static bool (*rethrows)(const char*);
    static bool other_ok;
    rethrows = plc.function<bool(const char*)>("sample_module", "sample_rethrows");
    other_ok = false;
    uint32_t task = 0;
    RtkCreateTask(
        "other", 50, 0, 0, 0, [](void*) { other_ok = rethrows("other"); }, nullptr, &task);
    try {
        try {
            throw std::runtime_error("of the test");
        } catch (...) {
            // The module handles an exception of its own while that of the test is still being
            // handled. The bare throw afterwards has to pass on the one of the test.
            EXPECT_TRUE(rethrows("test"));
            throw;
        }
    } catch (const std::exception& caught) {
        EXPECT_STREQ(caught.what(), "of the test");
    }
    plc.run(1ms);
    EXPECT_TRUE(other_ok);
}

TEST(Controller, CallsProgramsInTheirOrderAndRethrowsOnce)
{
    Controller plc;
    std::string order;
    plc.program(2, [&] { order += '2'; });
    plc.program(1, [&] { order += '1'; });
    plc.program(
        1, [&] { order += 'e'; }, true);
    plc.start();
    plc.run(2ms);
    // Two milliseconds give two rounds, "e1" and "e12". The program added with true goes ahead of
    // the one added before it, and program 2 has its turn in the second round.
    EXPECT_EQ(order, "e1e12");
    EXPECT_THROW(plc.in_cycle(1, [] { throw std::runtime_error("once"); }), std::runtime_error);
    // The exception has been delivered above and must not come again here. The condition stays
    // false, so the full 10 ms pass.
    EXPECT_FALSE(plc.run_until([] { return false; }, 10ms));
    // 2 ms of run, 1 ms of in_cycle and 10 ms of run_until.
    EXPECT_EQ(plc.clock().now(), 13ms);
}

TEST(Controller, SteersPlatformCalls)
{
    Controller plc;
    uint32_t id = 0;
    EXPECT_EQ(RtkCreateFifo("f", 16, 0, &id), 0u);
    // Fails two calls beginning with the second one, so the first, fourth and fifth get through.
    plc.fail("RtkWriteFifo", 7004, 2, 2);
    std::string answers;
    plc.before("RtkWriteFifo", 4, [&] { answers += "before "; });
    // The right side is evaluated first, so "before " is already in answers when the result of the
    // fourth call is appended.
    for (int i = 0; i < 5; ++i)
        answers += std::to_string(RtkWriteFifo(id, "x", 1, 0)) + " ";
    EXPECT_EQ(answers, "0 7004 7004 before 0 0 ");
    EXPECT_EQ(plc.calls_of("RtkWriteFifo"), 5);
    // Failed calls are counted as calls but put nothing into the fifo, which leaves 5 - 2 = 3.
    EXPECT_EQ(plc.fifo_filling("f"), 3u);
    EXPECT_THROW(plc.fail("RtkWriteFifos", 7004), std::invalid_argument);

    // Filled with a known address to show that a failed search leaves it untouched.
    void* slot = &plc;
    plc.hide("ncalloc");
    EXPECT_EQ(SystemGotSearch("ncalloc", &slot, nullptr), 7007u);
    EXPECT_EQ(slot, &plc);
    EXPECT_EQ(SystemGotSearch("plAction", &slot, nullptr), 0u);
    EXPECT_EQ(sysSymFindByName("_moFindByName"), reinterpret_cast<void*>(&moFindByName));
    // This search wants the name with its leading underscore.
    EXPECT_EQ(sysSymFindByName("moFindByName"), nullptr);
}

} // namespace
