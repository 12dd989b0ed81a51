// The manager's work at the start of every NC cycle, as a whole.

#include "core/state/idle_task.h"
#include "entrances/cyclic/cycle_hook.h"
#include "managed_drive.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

static int allocations = 0;

// Replacing the global operator new makes allocations inside the manager count too, not just those
// of the test. Memory comes from malloc because the replaced operator delete hands it to free; the
// two sides must change together.
void* operator new(size_t size)
{
    ++allocations;
    if (void* const memory = std::malloc(size))
        return memory;
    throw std::bad_alloc();
}
void* operator new(size_t size, const std::nothrow_t&) noexcept
{
    ++allocations;
    return std::malloc(size);
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace nc_manager
{
namespace
{

struct CycleHook : testing::Test
{
    ManagedDrive drive;
    global_block& manager = drive.manager;
    int library_calls = 0;

    CycleHook()
    {
        manager.begin_hook = [](void* calls) { ++*static_cast<int*>(calls); };
        manager.begin_argument = &library_calls;
        manager.trace_object = nullptr;
        drive.node.task_class = 1;
    }

    void cycle(int count = 1)
    {
        for (int i = 0; i < count; ++i)
            nc_appl_task_TK_begin_funct(&manager);
    }
};

TEST_F(CycleHook, AsksForTheStartUntilTheIdleTaskHearsIt)
{
    const nc_idle_msg other{.code = idle_job{99}};
    // Fills the queue until a write is refused, so that the request for the start finds no room.
    // The state then has to stay at first_start, and the request is tried again in a later cycle.
    while (RtkWriteFifo(manager.message_fifo, &other, sizeof other, 0) == 0) {}
    manager.state = startup_state::first_start;
    cycle(5);
    EXPECT_EQ(manager.state, startup_state::first_start);

    nc_idle_msg message{};
    ASSERT_EQ(RtkReadFifo(manager.message_fifo, &message, sizeof message, 0), 0u);
    cycle(3);
    EXPECT_EQ(manager.state, startup_state::posted);
    int messages = 0;
    while (RtkReadFifo(manager.message_fifo, &message, sizeof message, 0) == 0)
        ++messages;
    // The full queue lost one message to the read above and gained the request, so it holds 10
    // again. A request repeated in each of the three cycles would have found no room, but the
    // state posted shows that asking has ended. The request was queued last, so it is what remains
    // in message.
    EXPECT_EQ(messages, 10) << "one request only";
    EXPECT_EQ(message.code, idle_job::basis_init);
    EXPECT_EQ(message.a.value, 10u);
    EXPECT_EQ(message.b.value + message.c.value, 0u);

    manager.state = startup_state::finished_by_idle_task;
    cycle();
    EXPECT_EQ(manager.state, startup_state::last_checks);
    EXPECT_EQ(manager.net_global->startup_done, 0);
    cycle();
    EXPECT_EQ(manager.state, startup_state::running);
    EXPECT_EQ(manager.net_global->startup_progress, 90);
    EXPECT_EQ(manager.net_global->startup_done, 1);
    // 5 + 3 + 1 + 1 cycles.
    EXPECT_EQ(library_calls, 10) << "the library works in every cycle of the start, too";
}

TEST_F(CycleHook, AllocatesNothing)
{
    // Plays the drive's part before a cycle: the request comes back as the response, and the frame
    // counter moves on.
    const auto answer = [this] {
        drive.node.slot[0].input.response = drive.node.slot[0].output.request;
        drive.node.slot[0].input.status_word = drive.status_word;
        ++drive.node.frame_counter;
    };
    cycle(); // the platform remembers for each task the critical sections that it enters
    const int before = allocations;
    for (int i = 0; i < 100; ++i) {
        answer();
        cycle();
    }
    drive.act(ncGLOBAL, ncINIT);
    for (int i = 0; i < 100; ++i) {
        answer();
        cycle();
    }
    EXPECT_EQ(allocations, before);
    // Shows that the second hundred cycles really carried the initialisation to its end, so the
    // count covers that work and not just idle cycles.
    EXPECT_EQ(drive.axis().global_init_done, 1);
}

} // namespace
} // namespace nc_manager
