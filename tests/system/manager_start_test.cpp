// The manager's start in a whole controller: what it lays out and publishes, when it refuses, and what clients then get.

#include "actions.h"
#include "axis_structure.h"
#include "bench/controller.h"
#include "configuration_module.h"
#include "kernel.h"
#include "manager_lists.h"
#include "manager_object.h"
#include "nc_interface_calls.h"
#include "nc_object.h"
#include "requests.h"
#include "runtime/memory_blocks.h"
#include "selectors.h"
#include "support/drive_network.h"
#include "support/network_trace_reader.h"
#include "task_classes/cycles.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <regex>
#include <utility>

using namespace bench;
using namespace test_support;
using testing::ElementsAre;

namespace
{

// Follows the anchor to the system globals and reads their first list element anew on each call,
// so a call after a restart of the modules sees the head of the chain as it is then. There is no
// null check: the system globals must already exist.
const nc_list_ele& chain_element()
{
    const auto* globals = reinterpret_cast<const SystemGlobals*>(*GetRpsAnchorAddress(0));
    return *reinterpret_cast<const nc_list_ele*>(globals->ncElements);
}

// Copies the object representation, padding included, so that a test can compare the raw layout
// with a list of byte values. `count` must not exceed the size of the record, since nothing checks
// it.
template <class Record>
std::vector<uint8_t> first_bytes(const Record& record, size_t count)
{
    const auto* bytes = reinterpret_cast<const uint8_t*>(&record);
    return {bytes, bytes + count};
}

// Reads a value at a byte offset, not an element index. The copy through `memcpy` keeps the read
// valid where the offset is not aligned for `T` or the memory holds another type. The caller has
// to keep offset plus size inside the record.
template <class T>
T at(const void* record, size_t offset)
{
    T value;
    std::memcpy(&value, static_cast<const uint8_t*>(record) + offset, sizeof value);
    return value;
}

// One logbook line reduced to the parts that the tests compare. Equality covers all four fields,
// so an expected entry must match in its info and severity too, not just in number and text.
struct Entry
{
    uint32_t number;
    uint32_t info;
    uint16_t severity;
    std::string text;

    bool operator==(const Entry&) const = default;
};

// Found by googletest through argument-dependent lookup; without it a failed comparison of logs
// would print entries as raw bytes.
std::ostream& operator<<(std::ostream& out, const Entry& entry)
{
    return out << entry.number << " info " << entry.info << " severity " << entry.severity << " \""
               << entry.text << '"';
}

/// A controller with one POWERLINK interface that lists no drive, and one deployed axis on node 3.
struct Machine
{
    // Gives the bus a drive at node 3, the node that the default `deployed` entry names. A test
    // that changes `network` or `deployed` has to do so before `start`, which builds the modules
    // from them.
    explicit Machine(Settings settings = {.version = "V282"}) : plc(std::move(settings))
    {
        plc.bus("IF1", 1ms).drive(3);
        network.powerlink = {named_interface<nc_cfg_plk_if>("IF1")};
    }

    // The configuration and the deployment table must be on the controller before the manager is
    // loaded and started. With `deployed` empty no table is added at all, which is how tests get a
    // machine without axes.
    void start()
    {
        plc.add(network.module());
        if (!deployed.empty())
            plc.add(deployment_table("NCMAP", deployed));
        plc.load({"DRX40MAN"});
        plc.start();
    }

    // Returns a copy of the logbook as it stands now, in its order. Entries that are written later
    // need another call.
    std::vector<Entry> log()
    {
        std::vector<Entry> entries;
        for (const auto& entry : plc.logbook().entries())
            entries.push_back({entry.number, entry.info, entry.severity, entry.text});
        return entries;
    }

    // Hands `found` to `ncalloc` without resetting it first, so what it holds after a refusal is
    // the work of the call itself, or the value from before if the call leaves it alone.
    uint16_t allocate(uint16_t kind, uint16_t node, uint16_t type, uint16_t channel)
    {
        return ncalloc(kind, node, type, channel, &found);
    }

    Controller plc;
    NetworkConfiguration network;
    std::vector<std::string> deployed = {axis_attributes("gAxis1", 3)};
    void* found = nullptr; ///< by the last `allocate`
};

// Clients read these structures by their layout, so the test checks raw bytes and offsets instead
// of member names: a member that moved would still compile but fail here. The axis variable is
// created before the start so that the manager can bind to it by its name.
TEST(ManagerStart, PublishesTheStateThatClientsRead)
{
    Machine machine;
    auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
    machine.start();

    const nc_list_ele& element = chain_element();
    EXPECT_THAT(first_bytes(element, 2), ElementsAre(2, 128));
    const auto* list = machine.plc.nc<MC_NC_LIST>(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST);
    // The manager's list must be the same object whether a client walks the system's chain or asks
    // `ncalloc` for it.
    EXPECT_EQ(element.mc_nc_list, list);
    EXPECT_THAT(first_bytes(*list, 9), ElementsAre(2, 0, 0x40, 0x52, 1, 0, 10, 0, 1));

    // Fatal, because the next line dereferences the pointer. Together the two lines check that
    // axis and object point at each other.
    ASSERT_NE(axis.head.nc_object, nullptr);
    EXPECT_EQ(axis.head.nc_object->user_structure, &axis.head);
    EXPECT_EQ(at<uint16_t>(&axis, 4), 1228);
    EXPECT_EQ(at<uint16_t>(&axis, 16), 1);
    EXPECT_EQ(at<uint16_t>(&axis, 20), 3);
    EXPECT_EQ(at<uint16_t>(&axis, 22), 1);
    EXPECT_STREQ(axis.head.name, "gAxis1");
    EXPECT_EQ(at<int16_t>(&axis, 220), -2);
    EXPECT_EQ(at<uint8_t>(&axis, 443), 1);
    EXPECT_EQ(at<uint8_t>(&axis, 660), 20);
    EXPECT_EQ(at<uint8_t>(&axis, 661), 1);
    EXPECT_EQ(at<uint16_t>(&axis, 752), 10000);
    EXPECT_EQ(at<float>(&axis, 1024), 25.0f);
    EXPECT_EQ(at<uint16_t>(&axis, 1128), 1);
}

/// The codes that the network trace explains to its readers.
std::vector<uint32_t> trace_descriptors()
{
    // In this image the number of descriptors is a 16-bit value at offset 4 and the table begins
    // at offset 24, with 12 bytes for each descriptor and its code in the first four. The third
    // code, for example, is read at 24 + 12 * 2 = 48.
    const uint8_t* image = trace_image();
    std::vector<uint32_t> codes;
    for (unsigned i = 0; i < at<uint16_t>(image, 4); ++i)
        codes.push_back(at<uint32_t>(image, 24 + 12 * i));
    return codes;
}

// `ElementsAre` fixes the order and the number of the codes as well as their values, so a
// descriptor that is added, dropped or moved makes this test fail.
TEST(ManagerStart, DescribesTheEntriesOfTheNetworkTrace)
{
    Machine machine;
    machine.start();
    EXPECT_THAT(trace_descriptors(),
                ElementsAre(6000, 1000180, 1006000, 1001294, 1001295, 1001296, 1001297, 1002422, 1002423,
                            1002424, 1002425, 1000256, 1006003, 1006257, 1006511));
}

// The manager's list has to lie at the very start of a live memory block, and that block's size is
// compared to the byte. Anything that changes the size of what the manager lays out changes these
// numbers. The two cases differ by 44324 - 43096 = 1228 bytes, the same number that the first test
// reads at offset 4 of an axis.
TEST(ManagerStart, TakesOneBlockOfMemoryForEverything)
{
    const struct
    {
        uint8_t bind_axes;
        uint32_t size;
    } cases[] = {{1, 43096}, {0, 44324}};
    for (const auto& test : cases) {
        Machine machine;
        machine.plc.variable<DRX40AXIS_typ>("gAxis1");
        machine.network.header.bind_axes = test.bind_axes;
        machine.start();
        const void* const list = machine.plc.nc(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST);
        // Stays 0 if no live block begins at the list, so a list placed elsewhere in a block fails
        // the comparison below.
        uint32_t size = 0;
        for (const platform::MemoryBlock& block : platform::live_memory_blocks()) {
            if (block.address == list)
                size = block.size;
        }
        EXPECT_EQ(size, test.size);
    }
}

// Priorities from 10 to 220 are accepted, and anything outside falls back to 10 rather than to the
// nearer limit: 221 gives 10, not 220. The value as read is logged whenever the attribute is
// present. A second line tells of the correction, except for 0, which gives 10 without one.
TEST(ManagerStart, RunsItsIdleTaskAtTheConfiguredPriority)
{
    const struct
    {
        const char* attribute;
        uint32_t priority;
        std::vector<std::string> log;
    } cases[] = {
        {"", 10, {}},
        {R"(PrioNcIdleTask="0")", 10, {"PrioNcIdleTask: 0"}},
        {R"(PrioNcIdleTask="9")", 10, {"PrioNcIdleTask: 9", "PrioNcIdleTask < 10 => 10"}},
        {R"(PrioNcIdleTask="220")", 220, {"PrioNcIdleTask: 220"}},
        {R"(PrioNcIdleTask="221")", 10, {"PrioNcIdleTask: 221", "PrioNcIdleTask > 220 => 10"}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.attribute);
        Machine machine;
        // The manager's entry is added after the default axis, so the machine still has a drive to
        // manage and the start does not end for want of one.
        machine.deployed.push_back(std::string(R"(Type="ncMANAGER" AccessName="gManager" )") +
                                   test.attribute);
        machine.start();
        const auto tasks = machine.plc.tasks();
        const auto idle = std::find_if(tasks.begin(), tasks.end(),
                                       [](const TaskInfo& task) { return task.name == "Drx40NcIdleTask"; });
        // Must be fatal, since `idle` is dereferenced next.
        ASSERT_NE(idle, tasks.end());
        EXPECT_EQ(idle->priority, test.priority);
        std::vector<std::string> texts;
        for (const Entry& entry : machine.log()) {
            EXPECT_EQ(entry.severity, 2);
            texts.push_back(entry.text);
        }
        EXPECT_EQ(texts, test.log);
    }
}

// Each row spoils one condition of the start and gives the whole log expected from it. The last
// entry is always 10530 with info 128; it is a warning where merely no axis is configured and an
// error otherwise. In each case clients must then be told that there is no manager.
TEST(ManagerStart, RefusesWhatItCannotWorkWith)
{
    const Entry given_up{10530, 128, 1, "DRX40MAN"};
    const Entry given_up_warning{10530, 128, 2, "DRX40MAN"};
    const Entry too_old{10560, 0, 1, "DRX40MAN: QG7 HX < V2.82"};
    const struct
    {
        const char* what;
        std::function<void(Machine&)> change;
        std::vector<Entry> log;
        // Comes last in the struct so that rows can leave it out. The default is a runtime recent
        // enough that only the row's own change can stop the start.
        const char* version = "A460";
    } cases[] = {
        {"digits too low", [](Machine&) {}, {too_old, given_up}, "V281"},
        {"letter too low", [](Machine&) {}, {too_old, given_up}, "a282"},
        {"no drive",
         [](Machine& machine) { machine.deployed.clear(); },
         {{10560, 0, 2, "DRX40MAN: No axis configured"}, given_up_warning}},
        {"no interface",
         [](Machine& machine) {
             // A CAN interface takes the place of the POWERLINK one, so the configuration is not
             // empty; it just has no interface that the manager can use.
             machine.network.powerlink.clear();
             machine.network.can = {named_interface<nc_cfg_can_if>("CAN1", {4})};
             machine.deployed.clear();
         },
         {{10550, 32086, 1, "DRX40MAN"}, given_up}},
        {"no POWERLINK driver",
         [](Machine& machine) { machine.plc.hide("plAcycInvite"); },
         {{10560, 7007, 1, "\"plAcycInvite\" (see info)"}, given_up}},
        {"second manager",
         [](Machine& machine) { machine.plc.add({.name = "TmkDrxDrv"}); },
         {{10560, 128, 1, "\"drx40man\" and \"TmkDrxDrv\" exist on target"}, given_up}},
        {"no program ids",
         [](Machine& machine) { machine.plc.hide("_cypGetTcNo"); },
         {{10560, 0, 1, "_cypGetTcNo"}, {10560, 0, 1, "HX functions not available"}, given_up}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        Machine machine({.version = test.version});
        // Has to come between construction and `start`: the modules are built and the manager is
        // loaded only in `start`.
        test.change(machine);
        machine.start();
        EXPECT_EQ(machine.log(), test.log);
        EXPECT_EQ(machine.allocate(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST), action_status::no_manager);
        EXPECT_EQ(machine.found, nullptr);
    }
}

// Does the steps of `Machine::start` by hand, because that function would add the configuration
// module with its proper type. The log shows the failure passed upwards, from the module's type to
// the configuration to the start as a whole.
TEST(ManagerStart, RefusesAConfigurationOfTheWrongType)
{
    Machine machine;
    platform::ModuleImage module = machine.network.module();
    module.nc_type = data_module_type::init_parameters;
    machine.plc.add(module);
    machine.plc.load({"DRX40MAN"});
    machine.plc.start();
    EXPECT_EQ(machine.log(),
              (std::vector<Entry>{
                  {10551, 2828, 1, "DRX40MAN"}, {10550, 32043, 1, "DRX40MAN"}, {10530, 128, 1, "DRX40MAN"}}));
}

// Complements the two version rows of the refusals: with digits of 282, `V` passes in either case
// and so does the higher letter `W`, whereas `a282` is refused. With 460 even `A` passes.
TEST(ManagerStart, AcceptsAllRuntimesFromTheOldestOn)
{
    for (const char* version : {"V282", "v282", "W282", "A460"}) {
        Machine machine({.version = version});
        machine.start();
        EXPECT_EQ(machine.allocate(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST), 0) << version;
    }
}

// Unlike a refused start, this one leaves no entry in the logbook. The 10 ms of running give
// cyclic code a chance to log something before the log is checked.
TEST(ManagerStart, StaysDormantInServiceMode)
{
    Machine machine({.service_mode = true});
    machine.start();
    machine.plc.run(10ms);
    EXPECT_EQ(machine.log(), std::vector<Entry>());
    EXPECT_EQ(machine.allocate(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST), action_status::no_manager);
}

TEST(ManagerStart, FindsItsFifoInUse)
{
    Machine machine;
    auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
    uint32_t fifo = 0;
    // Takes the name of the manager's own FIFO before the manager starts, so that its attempt to
    // create one fails.
    RtkCreateFifo("Drx40MsgFifo", 160, 0, &fifo);
    machine.start();

    // Clients can bind, but get no work done; the axis and the logbook tell why.
    EXPECT_EQ(machine.log(), (std::vector<Entry>{{10560, 32500, 1, "DRX40MAN: no drive starts (see info)"}}));
    EXPECT_EQ(machine.allocate(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST), 0);
    // `init_error` is not a refusal: the object is handed out all the same, as the next line
    // checks, so that a client can read the error from it. A caller that takes any status but 0
    // for a null pointer would misread this case.
    EXPECT_EQ(machine.allocate(0x8000, 1, 12, 1), action_status::init_error);
    EXPECT_NE(machine.found, nullptr);
    EXPECT_EQ(machine.allocate(0x8001, 3, 1, 1), action_status::init_error);
    EXPECT_EQ(axis.message.shown.number, 32500);
    EXPECT_EQ(axis.message.errors, 1);
    EXPECT_TRUE(machine.plc.programs().empty());

    nc_object* const object = axis.head.nc_object;
    const auto act = object->action_table->ncaction_hw;
    // The second round shows that a refused action leaves nothing behind that would change the
    // answer to the next one.
    for (int attempt = 0; attempt < 2; ++attempt) {
        EXPECT_EQ(act(object, ncCONTROLLER, ncSWITCH_ON), action_status::not_ready);
        EXPECT_EQ(act(object, ncMOVE, ncSTOP), action_status::not_ready);
    }
    // Acknowledging has to work even though no drive can start, or the error could never be
    // cleared from the axis.
    EXPECT_EQ(act(object, ncMESSAGE, ncACKNOWLEDGE), action_status::accepted);
    EXPECT_EQ(axis.message.errors, 0);

    // Fatal because `found` is dereferenced next. The action function taken from the axis is then
    // called for the trace object, so one function has to serve both kinds of object.
    ASSERT_EQ(machine.allocate(0x8000, 1, nc_object_type::multi_axis_trace, 1), action_status::init_error);
    nc_object* const trace = static_cast<nc_user_head*>(machine.found)->nc_object;
    EXPECT_EQ(act(trace, ncTRACE, ncSTART), action_status::not_ready);
}

/// The start of the manager has ended and the drives have had time to start.
void run_to_operation(Machine& machine, DRX40AXIS_typ& axis)
{
    // `ASSERT_TRUE` returns only from this helper. If the drive does not come up within 60 s, the
    // calling test is marked as failed but runs on, and its later checks may fail as a
    // consequence.
    machine.start();
    ASSERT_TRUE(machine.plc.run_until([&] { return axis.network.initialised != 0; }, 60s));
}

// The first row finds the axis and the second expects null, so a failed call must clear the
// pointer and not leave the old one. The other rows vary the selector in one place at a time or
// name an object that does not exist. Node 0x103, for instance, would be taken for node 3 if only
// its low byte were compared.
TEST(ManagerClients, GetWhatTheirSelectorNames)
{
    Machine machine;
    auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
    machine.start();
    const struct
    {
        uint16_t kind, node, type, channel, status;
        const void* found;
    } cases[] = {
        {0x8001, 3, 1, 1, 0, &axis},
        {0x8001, 3, 1, 4, 10703, nullptr},
        {0x8001, 4, 1, 1, 10703, nullptr},
        {0x8001, 0x103, 1, 1, 10703, nullptr},
        {0x8081, 3, 1, 1, 10703, nullptr},
        {0x8000, 0xFFFF, 0xFFFF, 0xFFF2, 10703, nullptr},
        {0x8000, 0xFFFF, 0xFFF0, 3, 10703, nullptr},
        {0x8000, 1, 12, 2, 10703, nullptr},
        {0x8000, 1, 11, 3, 10703, nullptr},
        {0x8000, 2, 12, 1, 10703, nullptr},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(machine.allocate(test.kind, test.node, test.type, test.channel), test.status)
            << std::hex << test.kind << ' ' << test.node << ' ' << test.type << ' ' << test.channel;
        EXPECT_EQ(machine.found, test.found);
    }

    // An object that nobody has deployed belongs to the manager.
    EXPECT_EQ(machine.allocate(0x8001, 3, 1, 2), 0);
    // Channels count from 1 in the selector but from 0 in the structure, so channel 2 is stored as
    // 1.
    EXPECT_EQ(static_cast<DRX40AXIS_typ*>(machine.found)->head.channel, 1);
    // An axis brings the module object of its channel with it.
    const nc_object* const object = axis.head.nc_object;
    // Channels 1 and 2 have been asked for above and channel 3 has not, which is why bit 0 is set
    // in the objects at 6 and 7 but clear at 8.
    EXPECT_EQ(object[6].flags & 1, 1);
    EXPECT_EQ(object[7].flags & 1, 1);
    EXPECT_EQ(object[8].flags & 1, 0);
}

// Names must match in full: neither the shorter `gAxis` nor the longer `gAxis11` finds `gAxis1`.
// For the axis with an error, mode 0 returns the pointer together with status 10600, while mode 64
// returns the same pointer with status 0.
TEST(ManagerClients, FindObjectsByTheirAccessName)
{
    Machine machine;
    // The two axes are channels of the same node, 4, and contradict each other about its basis
    // start. This is what gives the node its error.
    machine.deployed.push_back(axis_attributes("gAxis2", 4, 1, R"(NetworkInit="basisinitoff")"));
    machine.deployed.push_back(axis_attributes("gAxis3", 4, 2, R"(NetworkInit="BasisInitOn")"));
    auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
    auto& broken = machine.plc.variable<DRX40AXIS_typ>("gAxis2");
    machine.start();
    const struct
    {
        uint8_t mode;
        const char* name;
        uint16_t status;
        const void* found;
    } cases[] = {
        {0, "gAxis1", 0, &axis},    {0, "gAxis", 10703, nullptr},  {0, "gAxis11", 10703, nullptr},
        {0, "", 10703, nullptr},    {0, "gAxis2", 10600, &broken}, // its node has an init error
        {64, "gAxis2", 0, &broken},
    };
    for (const auto& test : cases) {
        void* found = nullptr;
        EXPECT_EQ(ncaccess(test.mode, test.name, &found), test.status) << test.name;
        EXPECT_EQ(found, test.found);
    }
    // The message reaches the axis only while the controller runs. The result of the wait is not
    // checked, since a timeout shows up in the comparison that follows.
    machine.plc.run_until([&] { return broken.message.errors != 0; }, 60s);
    EXPECT_EQ(broken.message.shown.number, 32167);
}

// In the last argument the low byte is the length and the next digit the task class: 0x0108 asks
// for 8 bytes in class 1. The lengths 0 and 21 (0x15) and the class 4 (0x0408) are refused.
TEST(ManagerClients, ExchangeTheirOwnCyclicDataWithADrive)
{
    constexpr uint16_t create_to_drive = 256;
    constexpr uint16_t attach_to_drive = 258;
    Machine machine;
    auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
    machine.start();
    EXPECT_EQ(machine.allocate(0x8001, 3, create_to_drive, 0x0008), action_status::node_not_initialised);
    uint8_t& taken_by_library = axis.head.nc_object->module->cyclic[0].plcopen;
    // Sets the library's mark by hand. The status changes from `node_not_initialised` to
    // `used_by_library`, so this check comes before the one for the state of the node. The mark is
    // taken back so that it does not decide the calls that follow.
    taken_by_library = 1;
    EXPECT_EQ(machine.allocate(0x8001, 3, create_to_drive, 0x0008), action_status::used_by_library);
    taken_by_library = 0;
    EXPECT_EQ(machine.allocate(0x8001, 3, attach_to_drive, 0x4008), action_status::nothing_matches);
    EXPECT_EQ(machine.allocate(0x8001, 3, attach_to_drive, 0x0408), action_status::task_class_invalid);
    EXPECT_EQ(machine.allocate(0x8001, 3, attach_to_drive, 0x0000), action_status::length_invalid);
    EXPECT_EQ(machine.allocate(0x8001, 3, attach_to_drive, 0x0015), action_status::length_invalid);

    // What is asked for before the drive runs is created by its start.
    EXPECT_EQ(machine.allocate(0x8001, 3, attach_to_drive, 0x0108), 0);
    // Kept to check at the end that later calls still lead to the same data, even though their
    // status is `busy`.
    auto* const data = static_cast<uint8_t*>(machine.found);
    ASSERT_TRUE(machine.plc.run_until([&] { return axis.network.initialised != 0; }, 60s));
    EXPECT_EQ(machine.allocate(0x8001, 3, attach_to_drive, 0x0108), action_status::busy);
    // The data already exists with 8 bytes, so asking for 9 is a conflict of parameters and not a
    // second allocation.
    EXPECT_EQ(machine.allocate(0x8001, 3, attach_to_drive, 0x0109), action_status::other_parameters);
    EXPECT_EQ(machine.allocate(0x8001, 3, create_to_drive, 0x0108), action_status::busy);
    EXPECT_EQ(machine.found, data);
}

// Fills the idle task's FIFO while that task is held, so that the start cannot hand over its work.
// The start has to wait at its first stage and carry on once there is room, without losing its
// place or stopping the cycle.
TEST(ManagerCycle, TriesAgainWhenTheIdleTaskIsFull)
{
    Machine machine;
    machine.start();
    Controller& plc = machine.plc;
    auto* const list = plc.nc<MC_NC_LIST>(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST);
    auto* const global = plc.nc<ncNET_GLOBAL>(0x8000, 1, 12, 1);
    // Static because the hook is a plain function pointer, so its lambda cannot capture anything.
    // A static also outlives the test, hence the reset before use in case the test is repeated in
    // the same process.
    static int hook_calls;
    hook_calls = 0;
    list->begin_hook = [](void*) { ++hook_calls; };

    uint32_t fifo = 0;
    ASSERT_EQ(RtkGetIdent("Drx40MsgFifo", &fifo), 0u);
    plc.hold("Drx40NcIdleTask");
    const uint32_t unknown_job[4] = {99};
    // Writes without waiting until the FIFO refuses, which happens at 160 entries. The job number
    // is one that the idle task does not know; it has to discard these entries to get to the real
    // work.
    while (RtkWriteFifo(fifo, unknown_job, sizeof unknown_job, 0) == 0) {}
    plc.cycles(5);
    EXPECT_EQ(plc.fifo_filling("Drx40MsgFifo"), 160u);
    EXPECT_EQ(global->startup_progress, 1);

    plc.release("Drx40NcIdleTask");
    // Taken before the controller runs on: five cycles with a blocked idle task must still have
    // called the hook five times.
    const int before = hook_calls;
    ASSERT_TRUE(plc.run_until([&] { return global->startup_done != 0; }, 60s));
    EXPECT_EQ(global->startup_progress, 90);
    EXPECT_EQ(before, 5);
    // The hook was installed before the first cycle ran, so with a cycle of 1 ms the calls must
    // equal the elapsed milliseconds. A cycle that was skipped or ran twice would show here.
    EXPECT_EQ(static_cast<uint32_t>(hook_calls), plc.clock().now() / 1ms);
    // The manager's list outlives this block of checks, so the hook is removed before the machine
    // is torn down.
    list->begin_hook = nullptr;
}

bool has_task(Machine& machine, const std::string& name)
{
    const auto tasks = machine.plc.tasks();
    return std::any_of(tasks.begin(), tasks.end(), [&](const TaskInfo& task) { return task.name == name; });
}

// Hides the system's functions for creating programs one by one. With either of them left, both
// cyclic parts run as programs; with neither, they run as kernel tasks under their own names. Only
// the creation without the `Ex` function is logged.
TEST(ManagerTasks, RunAsProgramsOrAsKernelTasks)
{
    const struct
    {
        std::vector<const char*> hidden;
        size_t programs;
        bool logged;
    } cases[] = {
        {{"_cypCreateDynamicProg"}, 2, false},
        {{"_cypCreateDynamicProgEx"}, 2, true},
        {{"_cypCreateDynamicProg", "_cypCreateDynamicProgEx"}, 0, false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.hidden.front());
        Machine machine;
        auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
        for (const char* name : test.hidden)
            machine.plc.hide(name);
        run_to_operation(machine, axis);
        EXPECT_EQ(machine.plc.programs().size(), test.programs);
        const auto tasks = machine.plc.tasks();
        const auto cyclic = std::ranges::find(tasks, "Drx40CyclicTC1", &TaskInfo::name);
        EXPECT_EQ(cyclic != tasks.end(), test.programs == 0);
        if (cyclic != tasks.end()) {
            // As a kernel task the cycle must run one priority level above the task class whose
            // work it does.
            EXPECT_EQ(cyclic->priority, platform::TaskClasses::priority_of(1) + 1);
        }
        EXPECT_EQ(has_task(machine, "Drx40NcLinkTask"), test.programs == 0);
        const std::regex created(
            R"(NC task "Drx40CyclicTC1" created \(Cyclic_[0-9a-f]{8} in task class 'Cyclic #1'\))");
        const auto log = machine.log();
        // The count is compared with a bool, so a logged case needs exactly one such entry and the
        // others none. `regex_match` must fit the whole text, while the eight hexadecimal digits
        // may have any value.
        EXPECT_EQ(std::ranges::count_if(log,
                                        [&](const Entry& entry) {
                                            return entry.number == 10561 &&
                                                   std::regex_match(entry.text, created);
                                        }),
                  test.logged);
    }
}

// Class 5 has a cycle on this controller, so it is the manager that refuses it, not the system for
// lack of such a class. By then one program has been created and goes on running after the failed
// start, until the controller stops. The stop must leave neither programs nor tasks of the manager
// behind.
TEST(ManagerTasks, EndWithTheManagerAlsoAfterAFailedStart)
{
    Machine machine({.cycles = {{1, 1ms}, {3, 10ms}, {5, 100ms}}});
    auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
    machine.network.header.nc_task_class = 5;
    machine.start();
    EXPECT_EQ(machine.log(), (std::vector<Entry>{{10560, 0, 1, "Invalid task class number: 5"},
                                                 {10530, 128, 1, "DRX40MAN"}}));
    EXPECT_EQ(machine.plc.programs().size(), 1u);
    EXPECT_EQ(machine.allocate(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST), action_status::no_manager);

    // The cycle that runs on leaves the drives alone.
    machine.plc.run(1s);
    EXPECT_EQ(axis.network.phase, 0);
    machine.plc.stop();
    EXPECT_TRUE(machine.plc.programs().empty());
    for (const TaskInfo& task : machine.plc.tasks())
        EXPECT_FALSE(task.name.starts_with("Drx40")) << task.name;
}

// Action 2 installs a function in a task class. The bad calls come first, each with a single thing
// wrong, and the request is put right again after each, so that every error code can be traced to
// its cause.
TEST(ManagerClients, HaveAFunctionOfTheirOwnCalledInATaskClass)
{
    Machine machine;
    auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
    run_to_operation(machine, axis);
    Controller& plc = machine.plc;
    auto* const list = plc.nc<MC_NC_LIST>(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST);
    auto* const service = reinterpret_cast<parstruct_action_function*>(
        plc.nc(0x8000, 0xFFFF, 0xFFFF, NCALLOC_PARSTRUCT_ACTION_FN));

    // Static for the same reason as the hook counter: the installed function is a plain pointer
    // and its lambda cannot capture. It is cleared because it outlives the test.
    static std::vector<std::pair<uint8_t, void*>> calls;
    calls.clear();
    nc_err_rec error{};
    mc_install_function_req request{
        .task_class = 2,
        .function = [](uint8_t task_class, void* argument) { calls.emplace_back(task_class, argument); },
        .argument = &axis};
    const auto install = [&](uint16_t action) {
        return service(list, &request, &error, ncTASK_CLASS_SERVICE, action, 0);
    };

    EXPECT_EQ(service(list, nullptr, &error, ncTASK_CLASS_SERVICE, 2, 0), 10729);
    EXPECT_EQ(service(list, &request, nullptr, ncTASK_CLASS_SERVICE, 2, 0), 10729);
    EXPECT_EQ(service(list, &request, &error, 5, 2, 0), 10722);
    EXPECT_EQ(install(3), 10723);
    request.task_class = 9;
    EXPECT_EQ(install(2), 10728);
    request.task_class = 2;
    // Sets the pointer to null and keeps the old value, which is put back after the check.
    const auto function = std::exchange(request.function, nullptr);
    EXPECT_EQ(install(2), 10730);
    request.function = function;

    // The call returns 0 as soon as the request is accepted, while its status stays at 0xFFFF
    // until the installation is done. The manager writes to the request after the call has
    // returned, so the request must live until the status has changed.
    plc.in_cycle(2, [&] {
        EXPECT_EQ(install(2), 0);
        EXPECT_EQ(request.status, 0xFFFF);
    });
    plc.run(10ms);
    EXPECT_EQ(request.status, 0);
    EXPECT_EQ(list->task_class[1].cycle_us, 2000u);
    // Class 2 runs every 2000 µs, so 10 ms give 10 / 2 = 5 calls. Its entry in the list is at
    // index 1, as the classes count from 1.
    EXPECT_EQ(calls.size(), 5u);
    EXPECT_EQ(calls.front(), (std::pair<uint8_t, void*>(2, &axis)));
}

TEST(ManagerStart, SendsADriveItsDataBlocks)
{
    constexpr uint16_t target = 500;
    std::string block;
    // The values wrap after 255, so the data contains zero bytes. A transfer that took the block
    // for a terminated string would end at its very first byte.
    for (int i = 0; i < 600; ++i)
        block += static_cast<char>(i);
    Machine machine;
    auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
    const auto add = [&](const std::string& name, char node, const std::string& data) {
        // The module's info names the target with its high byte first, then the node: 500 becomes
        // 1 and 244, since 1 * 256 + 244 = 500. The braces make a string of exactly these three
        // characters, zero bytes included.
        const std::string info{static_cast<char>(target >> 8), static_cast<char>(target & 255), node};
        machine.plc.add({.name = name, .nc_type = 15, .sections = {{2, data}}, .info = info});
    };
    // Of the three modules only `block2` may lead to a transfer: this one is for node 4 and
    // `block3` is empty. Either of them being sent would add to the segments counted below.
    add("block1", 4, "for another drive");
    add("block2", 3, block);
    add("block3", 3, "");
    run_to_operation(machine, axis);

    SimulatedDrive& drive = machine.plc.bus("IF1", 1ms).drive(3);
    // Compares only as many bytes as were sent, so the drive's block may be longer than the data.
    EXPECT_EQ(drive.block(target).substr(0, block.size()), block);
    std::vector<uint16_t> segments;
    for (const auto& request : drive.requests()) {
        if (request.par_id == 1070 || request.par_id == 1071)
            segments.push_back(request.par_id);
    }
    // The 600 bytes take three segments, and only the last one uses 1071. The loop above drops the
    // drive's other requests, so this checks the order of the segments among themselves.
    EXPECT_THAT(segments, ElementsAre(1070, 1070, 1071));
}

std::string manager_attributes(const std::string& name, const std::string& more)
{
    return "Type=\"ncMANAGER\" AccessName=\"" + name + "\" " + more;
}

// Later sources override earlier ones, and the result carries the mark of the last one that spoke:
// 64 for the manager, 128 for the axis, none for the configuration. The manager's
// `AutomaticInitOff` leaves the configured basis start alone, giving 64 + 1 = 65. The axis's
// `BasisInitOff` gives 128 alone, so the configured automatic start does not carry over there.
TEST(StartSettings, ComeFromConfigurationManagerAndAxis)
{
    constexpr uint16_t basis = 1, automatic = 2, manager = 64, axis = 128;
    const struct
    {
        uint8_t network_startup, automatic_startup;
        const char* manager;
        const char* axis;
        uint16_t settings;
    } cases[] = {
        {0, 0, "", "", 0},
        {1, 0, "", "", basis},
        {1, 1, "", "", basis | automatic},
        {1, 1, R"(NetworkInit="AutomaticInitOff")", "", manager | basis},
        {1, 0, R"(NetworkInit="BasisInitOff,AutomaticInitOn")", "", manager | automatic},
        {0, 1, R"(NetworkInit="BasisInitOff")", R"(NetworkInit="BasisInitOn,AutomaticInitOff")",
         axis | basis},
        {1, 1, "", R"(NetworkInit="BasisInitOff")", axis},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(std::string(test.manager) + " / " + test.axis);
        Machine machine;
        machine.network.header.network_startup = test.network_startup;
        machine.network.header.automatic_startup = test.automatic_startup;
        auto& structure = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
        machine.deployed = {axis_attributes("gAxis1", 3, 1, test.axis),
                            manager_attributes("manager", test.manager)};
        machine.start();
        EXPECT_EQ(structure.network.startup_settings, test.settings);
        // A drive that is left out of the common start comes up only where that is automatic.
        machine.plc.run(5s);
        EXPECT_EQ(structure.network.initialised, (test.settings & (basis | automatic)) != 0);
    }
}

// Two manager entries may repeat a setting but not differ in it. Values are compared as numbers,
// so `0x20000` and `20000` agree. In the fourth row both switch the basis start on, yet only one
// mentions the automatic start, and that already counts as a contradiction.
TEST(StartSettings, OfTheManagerMustNotContradictEachOther)
{
    const struct
    {
        const char* first;
        const char* second;
        uint16_t error;
    } cases[] = {
        {R"(NcManCtrl="0x20000")", R"(NcManCtrl="20000")", 0},
        {R"(NcManCtrl="0x20000")", R"(NcManCtrl="0x20001")", 32093},
        {R"(NetworkInit="BasisInitOn")", R"(NetworkInit="BasisInitOn")", 0},
        {R"(NetworkInit="BasisInitOn")", R"(NetworkInit="BasisInitOn,AutomaticInitOff")", 32094},
        {R"(NetworkInit="on")", "", 32164},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.second);
        Machine machine;
        auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
        machine.deployed.push_back(manager_attributes("one", test.first));
        machine.deployed.push_back(manager_attributes("two", test.second));
        machine.start();
        EXPECT_EQ(axis.message.shown.number, test.error);
        EXPECT_EQ(machine.allocate(0x8001, 3, 1, 1), test.error == 0 ? 0 : 10600);
        // Direct mode is expected in both rows with `NcManCtrl`, even in the one whose entries
        // contradict each other: the setting takes effect although the start reports an error.
        EXPECT_EQ(axis.test_link.direct_mode, std::string(test.first).starts_with("NcManCtrl"));
    }
}

TEST(ManagerStart, LaysOutALargeTrace)
{
    Machine machine;
    machine.network.header.trace_entries = 40000;
    machine.network.header.large_trace = 1;
    machine.deployed.push_back(axis_attributes("gAxis2", 4));
    machine.start();
    const auto* info = machine.plc.nc<nc_man_info>(0x8000, 0xFFFF, 0xFFFF, NCALLOC_MAN_INFO);
    EXPECT_EQ(info->trace_small[1], 0);
    // The address is stored as two 16-bit halves, the low one first. The upper half is widened
    // before the shift, because shifting it as an `int` could overflow. The cast back to a pointer
    // relies on 32-bit addresses.
    const auto* image =
        reinterpret_cast<const uint8_t*>(info->trace_large[0] | uint32_t(info->trace_large[1]) << 16);
    EXPECT_EQ(at<uint32_t>(image, 0), 0u);
    EXPECT_EQ(at<uint32_t>(image, 8), 0x358637BDu);
    EXPECT_EQ(at<uint32_t>(image, 16), 27u);
    const auto* ring = reinterpret_cast<const uint8_t*>(at<uint32_t>(image, 12));
    // 80000 does not fit in 16 bits, so the ring has to keep this value in 32.
    EXPECT_EQ(at<uint32_t>(ring, 20), 80000u);
    EXPECT_GT(at<uint32_t>(ring, 16), 0u); // the start has left its marks
}

TEST(ManagerStart, ReportsVariablesThatAreInitialisedAfterIt)
{
    Machine machine;
    auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
    machine.start();
    // Stands for a variable that is initialised after the manager has bound to it, which destroys
    // the pointer to its object. The manager must notice this by the end of its startup and report
    // it on the axis, where the client looks.
    axis.head.nc_object = reinterpret_cast<nc_object*>(0x12345678);
    const auto* global = machine.plc.nc<ncNET_GLOBAL>(0x8000, 1, 12, 1);
    ASSERT_TRUE(machine.plc.run_until([&] { return global->startup_done != 0; }, 60s));
    EXPECT_EQ(axis.message.shown.number, 32240);
}

// The restart brings the manager up again while things from its first run still exist. It ends
// with the same 32500 on the axis as in the test where the FIFO's name was already taken, and the
// manager's element is now second in the chain, behind one of kind `none`.
TEST(ManagerStart, AfterARestartOfTheModulesFindsWhatItHasLeft)
{
    Machine machine;
    auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
    run_to_operation(machine, axis);
    machine.plc.restart_modules();
    EXPECT_EQ(chain_element().kind, nc_list_kind::none);
    ASSERT_NE(chain_element().next, nullptr);
    EXPECT_EQ(chain_element().next->kind, nc_list_kind::nc_manager);
    EXPECT_EQ(machine.allocate(0x8000, 1, 12, 1), action_status::init_error);
    EXPECT_EQ(axis.message.shown.number, 32500);
}

// The start itself goes through and hands out objects; the missing simulation is reported only in
// the course of the startup, so the test waits for its end before it looks at the axis.
TEST(ManagerStart, NeedsTheSimulationForSimulatedDrives)
{
    Machine machine;
    auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
    machine.deployed = {axis_attributes("gAxis1", 3, 1, R"(DraxisSimulation="STANDARD")")};
    machine.start();
    const auto* global = machine.plc.nc<ncNET_GLOBAL>(0x8000, 1, 12, 1);
    ASSERT_TRUE(machine.plc.run_until([&] { return global->startup_done != 0; }, 60s));
    EXPECT_EQ(axis.message.shown.number, 32232);
    EXPECT_TRUE(machine.plc.logbook().has(10560, 0, "SIM object 'drx40sim' does not exist"));
}

TEST(ManagerStart, HandsOnWhatTheDeploymentSaysOfAnAxis)
{
    Machine machine;
    auto& first = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
    auto& second = machine.plc.variable<DRX40AXIS_typ>("gAxis2");
    // Node 4 is deliberately deployed before node 3, so that the order of the CNC axes checked
    // below can tell deployment order from node order.
    machine.deployed = {axis_attributes("gAxis2", 4, 1, R"(CNC_Enabled="1" PLCopen_ModPos="3600,10")"),
                        axis_attributes("gAxis1", 3, 1, R"(PLCopen_Disabled="1")"),
                        axis_attributes("gAxis3", 3, 2, R"(CNC_Enabled="1")")};
    machine.start();

    const nc_object& modulo_axis = *second.head.nc_object;
    EXPECT_EQ(modulo_axis.axis_record->period, 3600u);
    EXPECT_EQ(modulo_axis.axis_record->units_factor, 10u);
    EXPECT_EQ(modulo_axis.plcopen_disabled, 0);
    EXPECT_EQ(first.head.nc_object->plcopen_disabled, 1);

    const auto* cnc_axes = machine.plc.nc<uint32_t>(0x8000, 0xFFFF, 0xFFFF, NCALLOC_CNC_AXES);
    // No variable is created for `gAxis3`, so the manager has to supply the structure itself. As
    // channel 2 of node 3 its object directly follows that of `gAxis1`.
    const nc_object& own_copy = first.head.nc_object[1];
    // The first element is the number of axes and the addresses follow. `gAxis1` is not enabled
    // for CNC and must not appear.
    EXPECT_EQ(cnc_axes[0], 2u);
    EXPECT_EQ(cnc_axes[1], reinterpret_cast<uintptr_t>(&second));
    EXPECT_EQ(cnc_axes[2], reinterpret_cast<uintptr_t>(own_copy.user_structure));
}

// Whatever can be read is used even when the text is noted as faulty. `3600.0,10` is read up to
// the point, giving a period of 3600 and a factor of 0. `3600,10 mm` gives both numbers but is
// noted for the rest. 8388608 is one above the limit; it is kept and noted. Spaces around the
// numbers, or in place of the comma, are accepted.
TEST(ManagerStart, ReadsPeriodsAndNotesThoseThatItCannotRead)
{
    const struct
    {
        std::string text;
        uint32_t period, units_factor;
        bool noted;
    } rows[] = {
        {"3600,10", 3600, 10, false}, {" 3600 , 10 ", 3600, 10, false}, {"3600 10", 3600, 10, false},
        {"3600.0,10", 3600, 0, true}, {"3600", 3600, 0, true},          {"3600,10 mm", 3600, 10, true},
        {"3600,ten", 3600, 0, true},  {"8388608,1", 8388608, 1, true},
    };
    Machine machine;
    machine.deployed.clear();
    std::vector<const DRX40AXIS_typ*> axes;
    for (const auto& row : rows) {
        const std::string name = "gAxis" + std::to_string(axes.size());
        axes.push_back(&machine.plc.variable<DRX40AXIS_typ>(name));
        // The axis has just been added to `axes`, so the first row gets node 2 + 1 = 3, while its
        // name, formed before that, ends in 0. Each axis thus has a node of its own.
        machine.deployed.push_back(axis_attributes(name, 2 + static_cast<int>(axes.size()), 1,
                                                   "PLCopen_ModPos=\"" + row.text + '"'));
    }
    machine.start();
    for (size_t i = 0; i < axes.size(); ++i) {
        const auto& [text, period, units_factor, noted] = rows[i];
        const nc_axis_record& record = *axes[i]->head.nc_object->axis_record;
        EXPECT_EQ(record.period, period) << text;
        EXPECT_EQ(record.units_factor, units_factor) << text;
        const std::string note = "gAxis" + std::to_string(i) + ": PLCopen_ModPos=\"" + text +
                                 "\" is not two whole numbers up to 8388607";
        // Compares in both directions: a readable period must not be noted, and an unreadable one
        // must be noted with its text exactly as deployed.
        EXPECT_EQ(machine.plc.logbook().has(10561, 0, note), noted) << text;
    }
}

} // namespace
