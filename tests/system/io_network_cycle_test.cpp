// The network cycle in step with an I/O system. Present controllers offer none: the test brings a small one, which calls the
// manager at the start of each cycle and when the outputs are released.

#include "actions.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "drive_network.h"
#include "network_trace_reader.h"
#include "parameter_ids.h"
#include "requests.h"

#include <gtest/gtest.h>
#include <numeric>

using namespace bench;
using namespace test_support;

namespace
{

// Plays the I/O system for the manager, so that the network cycle can run in step with it. The
// constructor of the fixture puts the functions below in place by name; the manager then hands its
// callbacks to subscribe() and switches them on through activate(). From then on a cyclic program
// calls run_cycle(), which calls the manager back. The functions are free ones without an object
// of their own, so they share the one global io. Requests of the tests go through act() and are
// carried out in these cycles.
struct IoSystem
{
    using Notification = uint32_t(void* argument);

    Notification* start = nullptr;
    // Not part of run_cycle(); a test calls it by hand and expects 1.
    Notification* ready = nullptr;
    Notification* release = nullptr;
    void* manager = nullptr;
    SimulatedDrive* drive = nullptr;
    bool active = false;
    // Counts the calls of use_image(), by which a test sees that cycles are really running.
    int image_used = 0;

    void run_cycle() const
    {
        // The callbacks are null until subscribe() has stored them, so nothing is called before
        // activate().
        if (!active)
            return;
        start(manager);
        if (release(manager) != 1)
            ADD_FAILURE() << "the outputs were released twice";
    }
} io;

uint32_t tick() { return 1000; }
Status done() { return 0; }
Status activate(uint32_t)
{
    io.active = true;
    return 0;
}
Status subscribe(void*, IoSystem::Notification* start, IoSystem::Notification* ready,
                 IoSystem::Notification* release, void* manager, uint32_t* subscription)
{
    // The last argument belongs to the manager and is handed back with each callback. The
    // subscription number is arbitrary here, as unsubscribe() does not look at it.
    io.start = start;
    io.ready = ready;
    io.release = release;
    io.manager = manager;
    *subscription = 5;
    return 0;
}
Status unsubscribe(uint32_t)
{
    io.active = false;
    return 0;
}
void* allocate_consumer(const char*) { return &io; }
Status use_image(void*)
{
    ++io.image_used;
    return 0;
}

/// State, output frame and input frame of the node.
Status node_information(const char*, void* buffer, uint32_t)
{
    // The bytes are copied as they lie, so order and types of the members must match what the
    // caller reads. Both pointers lead to the frames of the simulated drive itself, so manager and
    // drive work on the same memory.
    const struct
    {
        uint32_t state;
        void* output;
        void* input;
    } information{5, io.drive->output_frame().data(), io.drive->input_frame().data()};
    std::memcpy(buffer, &information, sizeof information);
    return 0;
}

struct IoNetworkCycle : testing::Test
{
    Controller plc;
    PlkBus& bus = plc.bus("IF1", 2ms);
    DRX40AXIS_typ& axis = powerlink_axis(plc, "gAxis1", bus, 3);

    IoNetworkCycle()
    {
        // The global outlives each test; without the reset it would keep callbacks into a
        // controller that no longer exists.
        io = {};
        io.drive = &bus.drive(3);
        const std::pair<const char*, void*> functions[] = {
            {"_siosGetTickUsec", reinterpret_cast<void*>(tick)},
            {"_siosTakeDataTypeMutex", reinterpret_cast<void*>(done)},
            {"_siosReleaseDataTypeMutex", reinterpret_cast<void*>(done)},
            {"_siosCheckCycleTimeOn", reinterpret_cast<void*>(done)},
            {"_siosActivateNotification", reinterpret_cast<void*>(activate)},
            {"_siosSubscribeNotification", reinterpret_cast<void*>(subscribe)},
            {"_siosUnsubscribeNotification", reinterpret_cast<void*>(unsubscribe)},
            {"_imgConsumerAlloc", reinterpret_cast<void*>(allocate_consumer)},
            {"_imgConsumerAct", reinterpret_cast<void*>(use_image)},
            {"plGetNodeInfo", reinterpret_cast<void*>(node_information)},
        };
        for (const auto& [name, function] : functions)
            plc.replace(name, function);
        NetworkConfiguration network;
        // Asks for cam data to be sent by a task of its own, which two of the tests look for in
        // the logbook.
        network.header.parallel_cam_transfer = 1;
        network.powerlink = {named_interface<nc_cfg_plk_if>("IF1")};
        plc.add(network.module());
    }

    void start()
    {
        plc.program(
            1, [] { io.run_cycle(); }, true);
        plc.load({"DRX40MAN", "DRX40_MC"});
        plc.start();
        ASSERT_TRUE(plc.run_until([this] { return axis.network.initialised != 0; }, 60s))
            << plc.logbook().text();
    }
    // The caller sets service.data_address first, as the action finds its data there. The result
    // says whether the request was accepted; its outcome appears later in the data.
    uint16_t act(uint16_t subject, uint16_t action)
    {
        nc_object* object = axis.head.nc_object;
        return object->action_table->ncaction_hw(object, subject, action);
    }
};

TEST_F(IoNetworkCycle, CarriesParameterListsInItsOwnTask)
{
    start();
    EXPECT_TRUE(plc.logbook().has(10561, 1000, "Drx40NetCycSIOS: Install OK")) << plc.logbook().text();
    EXPECT_GT(io.image_used, 10);
    EXPECT_TRUE(plc.logbook().has(10561, 0, "IF1: NetCyc handled by 'Drx40NetCycSIOS'"));
    EXPECT_EQ(io.ready(io.manager), 1u);

    par_entry_value entry[5] = {};
    for (unsigned i = 0; i < 5; ++i) {
        const auto value = static_cast<float>(100 + i);
        // Five parameters with consecutive numbers get the values 100 to 104. Each float is copied
        // byte by byte into the value field.
        entry[i].par_id = parid::move_speed_positive + i;
        std::memcpy(entry[i].value, &value, sizeof value);
    }
    // The length is in bytes, while processed counts entries. List and entries are used after
    // act() has returned and must live until the wait is over.
    McObjParArray list{.length = sizeof entry, .entries = entry, .mode = par_list_mode::value};
    axis.service.data_address = &list;
    ASSERT_EQ(act(ncPAR_LIST, ncINIT), action_status::accepted);
    ASSERT_TRUE(plc.run_until([&] { return list.processed != 0 || list.error; }, 1s));
    EXPECT_EQ(list.processed, 5u) << axis.message.shown.number;
    for (unsigned i = 0; i < 5; ++i)
        EXPECT_EQ(bus.drive(3).get<float>(static_cast<uint16_t>(parid::move_speed_positive + i)), 100 + i);
}

TEST_F(IoNetworkCycle, SendsCamDataInATaskOfItsOwn)
{
    start();
    EXPECT_TRUE(plc.logbook().has(10561, 0, "Drx40CamTrfTsk: Install OK")) << plc.logbook().text();
    std::vector<uint8_t> profile(1000);
    // The bytes count 1 to 255, then go on with 0, so the pattern repeats after 256.
    std::iota(profile.begin(), profile.end(), 1);
    ParDataObjRequest request{.length = 1000, .data = profile.data(), .index = 2};
    axis.service.data_address = &request;
    ASSERT_EQ(act(ncCAM_DATA, ncDOWNLOAD), action_status::accepted);
    ASSERT_TRUE(plc.run_until([&] { return request.done || request.error; }, 5s));
    EXPECT_EQ(request.done, 1) << axis.message.shown.number;
    EXPECT_EQ(request.result, 1000u);
}

TEST_F(IoNetworkCycle, StaysOffWithoutTheIoSystem)
{
    // One function that cannot be found is enough: the I/O system is not activated and cam data
    // get no parallel transfer, but the axis still starts.
    plc.hide("_imgConsumerAct");
    start();
    EXPECT_FALSE(io.active);
    EXPECT_TRUE(plc.logbook().has(10561, 0, "Parallel transfer of CAM data not possible"));
}

} // namespace
