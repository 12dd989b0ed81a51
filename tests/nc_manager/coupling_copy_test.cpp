/*
 * Runs the copying of coupled values for one task class and checks what arrives at the
 * destination. The fixture links two interfaces to the manager and offers one copy entry, which a
 * test connects to a task class before it calls the copy function. Source, extra value and counter
 * are fixture members that the entry points to, so plain assignments between cycles act as new
 * input.
 */
#include "network/interfaces/coupling_copy.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>

using namespace nc_manager;

namespace
{

struct CouplingCopy : testing::Test
{
    std::unique_ptr<global_block> manager{new global_block{}};
    nc_bcast_if powerlink{};
    nc_bcast_if emulated{};
    uint64_t source = 1;
    uint32_t extra = 10;
    uint32_t counter = 0;
    struct
    {
        uint64_t value;
        uint32_t extra;
    } destination{};
    copy_entry entry{&source, &destination, &extra, &counter, 0};

    CouplingCopy()
    {
        manager->network_coupling.powerlink = &powerlink;
        manager->network_coupling.powerlink_count = 1;
        manager->network_coupling.emulated = &emulated;
        manager->network_coupling.emulated_count = 1;
    }

    static void connect(nc_bcast_tc& part, uint8_t task_class, copy_entry& entry)
    {
        part.task_class = task_class;
        part.copy_count = 1;
        part.copies = &entry;
    }
};

TEST_F(CouplingCopy, TakesTheExtraValueOnlyWithANewCounter)
{
    connect(powerlink.task_class[0], 1, entry);
    const auto cycle = [&] {
        nw_coupling_copy_function(*manager, 1, network_coupling_block::copy_powerlink);
    };
    cycle();
    EXPECT_EQ(destination.value, 1u);
    // The counter still equals the 0 that the entry starts with, so the extra value 10 stays
    // behind while the value 1 goes over.
    EXPECT_EQ(destination.extra, 0u);
    source = 2;
    counter = 1;
    cycle();
    EXPECT_EQ(destination.extra, 10u);
    source = 3;
    extra = 11;
    cycle();
    EXPECT_EQ(destination.value, 3u);
    EXPECT_EQ(destination.extra, 10u);
    // Without a counter the extra value is copied unconditionally: 11 arrives now, although the
    // cycle before left 10.
    entry.counter = nullptr;
    cycle();
    EXPECT_EQ(destination.extra, 11u);
}

TEST_F(CouplingCopy, WorksForOneTaskClassAndTheChosenInterfaces)
{
    connect(emulated.task_class[1], 2, entry);
    // The first call has the wrong task class and the second the wrong interfaces, so both leave
    // the destination at 0.
    nw_coupling_copy_function(*manager, 1, network_coupling_block::copy_emulated);
    nw_coupling_copy_function(*manager, 2, network_coupling_block::copy_powerlink);
    EXPECT_EQ(destination.value, 0u);
    nw_coupling_copy_function(*manager, 2, network_coupling_block::copy_emulated);
    EXPECT_EQ(destination.value, 1u);
}

TEST_F(CouplingCopy, StampsTheTimeAtWhichValuesGoOut)
{
    powerlink.task_class[0].task_class = 1;
    powerlink.task_class[0].timing.max_out_time = 800;
    powerlink.task_class[1].task_class = 2;
    nw_coupling_timestamp_function(*manager, 1, 5000);
    // 5000 + 800 = 5800; the part for task class 2 keeps its 0.
    EXPECT_EQ(powerlink.task_class[0].time_stamp, 5800u);
    EXPECT_EQ(powerlink.task_class[1].time_stamp, 0u);
}

} // namespace
