// A component module in the controller: its life, its memory and its end.

#include "bench/controller.h"
#include "kernel.h"
#include "runtime/memory_blocks.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace bench;

namespace
{

// The tests load one module into a simulated controller, call its functions by name and judge it
// by what the controller sees: log records, package lists, live memory blocks and complaints. The
// first fixture loads the module and leaves the start to the test, because some tests change the
// controller in between. Its start() also connects an observer that collects the module's events.
// The memory fixture builds on it, starts at once and fetches the three functions that its tests
// share.
constexpr char module_file[] = "sample_component";
constexpr char module_name[] = "Sample";
constexpr uint32_t out_of_memory_event = 0xC0900414;

// Global because the observer is a plain function pointer and can capture nothing. It outlasts a
// test, so start() empties it.
std::vector<std::string> told; ///< by the module, in order

class ComponentModule : public testing::Test
{
protected:
    ComponentModule() { plc.load({module_file}); }

    void start()
    {
        plc.start();
        told.clear();
        function<void(void (*)(const char*))>("sample_observe")(
            [](const char* event) { told.emplace_back(event); });
    }
    template <class Function>
    Function* function(const char* name)
    {
        return plc.function<Function>(module_file, name);
    }
    void call(const char* name) { function<void()>(name)(); }
    std::string system_log() { return plc.event_log("$hxlogsys").text(); }

    Controller plc;
};

using PackageService = platform::PackageService;

TEST_F(ComponentModule, AnnouncesItselfWorksAndLeavesNothingBehind)
{
    PackageService& packages = plc.framework().packages();
    for (int round = 0; round < 2; ++round) { // as new the second time
        // The lists are compared whole, so entries of the first round would spoil the second.
        packages.clear();
        plc.event_log("$hxlogsys").clear();
        // Counted before the start, so that whatever the module takes during its life shows up in
        // the comparison after the stop.
        const size_t blocks_before = platform::live_memory_blocks().size();
        start();
        EXPECT_EQ(packages.packages,
                  (std::vector<PackageService::Package>{{"vorta", "5.24.3.10", 0x40900407, "$vorta"}}));
        EXPECT_EQ(packages.libraries,
                  (std::vector<PackageService::Library>{{"vorta", module_name, "5.24.3"}}));
        const std::string description = plc.framework().dump(module_name);
        EXPECT_NE(description.find("<LibraryInfo Name=\"Sample\" Version=\"5.24.3\"><Properties>"
                                   "<Property Name=\"Shared\" Value=\"base_1\"/>"),
                  std::string::npos)
            << description;
        call("sample_work");
        EXPECT_EQ(system_log(), "409003E7 by Sample: started with services\n"
                                "409003E7 by worker: 690 characters\n");

        plc.stop();
        EXPECT_TRUE(packages.libraries.empty());
        EXPECT_EQ(plc.framework().dump(module_name), "");
        // Its C++ library keeps a reserve for exceptions, which must be there when there is no memory.
        EXPECT_EQ(platform::live_memory_blocks().size(), blocks_before + 1);
    }
}

TEST_F(ComponentModule, DescribesItselfInTheLogWhenItsPackageIsRefused)
{
    plc.framework().packages().refuses_libraries = true;
    start();
    // Compares the first line alone. If the log had no line break, find would give npos and the
    // whole text would be compared.
    EXPECT_EQ(system_log().substr(0, system_log().find('\n')),
              "409003E7 by Sample: <Version:5.24.3><Shared:base_1><Library:sample_2>");
}

TEST_F(ComponentModule, RunsItsExitHandlersOnceTheNewestFirst)
{
    start();
    call("sample_add_exit_handlers"); // more than the first block holds
    // Made after the eight handlers, so its destructor has to run before them.
    call("sample_make_static_object");
    const auto exit = function<int32_t(int32_t)>("sample_call_exit");
    exit(2);
    // A call with 2 leaves the handlers alone; the call with 1 runs them.
    EXPECT_TRUE(told.empty());
    exit(1);
    EXPECT_EQ(told, (std::vector<std::string>{"exit asked", "static object destroyed", "8", "7", "6", "5",
                                              "4", "3", "2", "1"}));
    told.clear();
    exit(1);
    // The handlers were used up by the first call, so a second one finds none left to run.
    EXPECT_EQ(told, std::vector<std::string>{"exit asked"});
}

TEST_F(ComponentModule, WaitsFiveSecondsForItsExit)
{
    start();
    call("sample_refuse_exit");
    const Usec begin = plc.clock().now();
    plc.stop();
    // The controller's own clock is measured. The stop may give up after five seconds, not before,
    // and has 10 ms to notice.
    EXPECT_GE(plc.clock().now() - begin, 5s);
    EXPECT_LE(plc.clock().now() - begin, 5010ms);
    // More than 100 events in about five seconds is one every 50 ms or less, so the stop keeps
    // asking instead of asking once and waiting.
    EXPECT_GT(told.size(), 100u);
}

TEST_F(ComponentModule, TellsTheControllerWhatEndsIt)
{
    start();
    // Static, so that the task functions below can reach them without a capture; a lambda with a
    // capture would not convert to a function pointer.
    static void (*throw_out)();
    static void (*check)(int);
    throw_out = function<void()>("sample_throw_out");
    check = function<void(int)>("sample_assert");

    uint32_t task = 0;
    // Announced before the task runs, since the complaint comes during plc.run.
    plc.expect_complaint("St13runtime_error");
    RtkCreateTask(
        "thrower", 50, 0, 0, 0, [](void*) { throw_out(); }, nullptr, &task);
    plc.run(1ms);
    EXPECT_TRUE(plc.logbook().has(9130, 0, "Sample: St13runtime_error"));

    // The condition holds for 5 and the call returns here. With 4 it fails, which is why that call
    // gets a task of its own.
    check(5);
    plc.expect_complaint("value == 5");
    RtkCreateTask(
        "checker", 50, 0, 0, 0, [](void*) { check(4); }, nullptr, &task);
    plc.run(1ms);
    const auto& last = plc.event_log("$hxlogsys").records().back();
    EXPECT_EQ(last.event_id, 0x80900415);
    EXPECT_EQ(last.entered_by, "VtBase");
}

// Does without the fixture, whose controller is built with the default options.
TEST(ComponentModuleInServiceMode, StartsNothing)
{
    Controller plc({.service_mode = true});
    plc.load({module_file});
    plc.start();
    EXPECT_EQ(plc.framework().dump(module_name), "");
    EXPECT_TRUE(plc.event_log("$hxlogsys").records().empty());
}

// ---- memory

class ModuleMemory : public ComponentModule
{
protected:
    // The functions are looked up once the module runs. The log is emptied after the start, so
    // that each record counted later comes from the test itself.
    ModuleMemory()
    {
        start();
        plc.event_log("$hxlogsys").clear();
        allocate = function<void*(uint32_t)>("sample_malloc");
        reallocate = function<void*(void*, uint32_t)>("sample_realloc");
        release = function<void(void*)>("sample_free");
    }
    // The word just before the block, which belongs to the allocator. Its top bit tells the two
    // origins of a block apart.
    static uint32_t size_word(const void* block) { return static_cast<const uint32_t*>(block)[-1]; }
    size_t failures_reported() { return plc.event_log("$hxlogsys").records().size(); }

    void* (*allocate)(uint32_t);
    void* (*reallocate)(void*, uint32_t);
    void (*release)(void*);
};

TEST_F(ModuleMemory, ComesFromTheHeapOrFromTheKernel)
{
    struct Case
    {
        const char* function;
        uint32_t size;
        uint32_t block; ///< as the controller sees it
    };
    // The limit lies at 100,000. Below it the controller sees the size as asked. From there on the
    // size is rounded up to a multiple of 4 and grows by 8: 100,001 becomes 100,004 and then
    // 100,012.
    for (const Case& tried :
         {Case{"sample_malloc", 99'999, 99'999}, Case{"sample_malloc", 100'000, 100'008},
          Case{"sample_malloc", 100'001, 100'012}, Case{"sample_heap_malloc", 99'999, 99'999},
          Case{"sample_heap_malloc", 100'000, 100'008}}) {
        void* block = function<void*(uint32_t)>(tried.function)(tried.size);
        EXPECT_EQ(platform::live_memory_blocks().back().size, tried.block)
            << tried.function << " " << tried.size;
        EXPECT_EQ(size_word(block) >> 31, tried.block > 100'000) << tried.function << " " << tried.size;
        release(block); // a wrong size is a complaint
    }
    release(nullptr);

    // 1000 times 200 is 200,000 bytes, above the limit, so this checks that large blocks are
    // cleared too.
    auto* cleared = static_cast<uint8_t*>(function<void*(uint32_t, uint32_t)>("sample_calloc")(1000, 200));
    EXPECT_EQ(std::count(cleared, cleared + 200'000, 0), 200'000);
    release(cleared);
    EXPECT_EQ(failures_reported(), 0u);
}

TEST_F(ModuleMemory, KeepsItsContentWhenItMoves)
{
    // The pairs cross the limit of 100,000 upwards and downwards, and also grow and shrink on one
    // side of it, because a block may have to change its origin when it moves.
    for (const auto& [before, after] : {std::pair{500u, 200'000u},
                                        {200'000u, 500u},
                                        {200'000u, 300'000u},
                                        {500u, 800u},
                                        {300'000u, 200'000u}}) {
        auto* block = static_cast<uint8_t*>(allocate(before));
        // 7 is odd, so the pattern repeats after 256 bytes and a shifted copy would show. Byte 37,
        // for example, holds 259 cut to 3.
        for (uint32_t i = 0; i < before; ++i)
            block[i] = uint8_t(i * 7);
        block = static_cast<uint8_t*>(reallocate(block, after));
        // Only the bytes that fit both sizes have to survive.
        for (uint32_t i = 0; i < std::min(before, after); ++i)
            ASSERT_EQ(block[i], uint8_t(i * 7)) << before << " to " << after << " at " << i;
        release(block);
    }
}

TEST_F(ModuleMemory, ReportsEachFailureOnceAndKeepsTheOldBlock)
{
    // The product is 2 to the power of 32, which is 0 in 32 bits. Unchecked, it would look like a
    // request for nothing and succeed.
    EXPECT_EQ(function<void*(uint32_t, uint32_t)>("sample_calloc")(0x10000, 0x10000), nullptr);
    // Here the product is not the trouble but the extra bytes of a large block, which would wrap
    // the size round to a few bytes.
    EXPECT_EQ(allocate(0xFFFFFFFE), nullptr);
    EXPECT_EQ(failures_reported(), 2u);

    auto* block = static_cast<char*>(allocate(100));
    std::strcpy(block, "still here");
    platform::limit_memory(0);
    // A failed move answers null but leaves the old block with the caller, who still has to
    // release it.
    EXPECT_EQ(reallocate(block, 200'000), nullptr);
    EXPECT_EQ(allocate(10), nullptr);
    platform::limit_memory(UINT64_MAX);
    EXPECT_STREQ(block, "still here");
    release(block);
    // Two from the sizes that overflow, one from the failed move and one from the failed
    // allocation.
    EXPECT_EQ(failures_reported(), 4u);
    EXPECT_EQ(plc.event_log("$hxlogsys").records().back().event_id, out_of_memory_event);
}

TEST_F(ModuleMemory, ServesObjectsToo)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer gives objects their memory, to watch them more closely";
#endif
    EXPECT_STREQ(function<const char*(uint32_t)>("sample_new")(0), "done");
    // Operator new has to throw where malloc answers null, and the failure is still reported once.
    // A size of 0 is a valid request and succeeds.
    EXPECT_STREQ(function<const char*(uint32_t)>("sample_new")(0x7FFFFFFF), "bad_alloc");
    EXPECT_EQ(failures_reported(), 1u);
}

} // namespace
