// The manager's start in a whole controller: what it lays out and publishes, when it refuses, and what clients then get.

#include "actions.h"
#include "axis_structure.h"
#include "bench/controller.h"
#include "configuration_module.h"
#include "manager_lists.h"
#include "manager_object.h"
#include "nc_interface_calls.h"
#include "runtime/memory_blocks.h"
#include "selectors.h"
#include "support/drive_network.h"
#include "support/network_trace_reader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

using namespace bench;
using namespace test_support;
using testing::ElementsAre;

namespace
{

const nc_list_ele& chain_element()
{
    const auto* globals = reinterpret_cast<const SystemGlobals*>(*GetRpsAnchorAddress(0));
    return *reinterpret_cast<const nc_list_ele*>(globals->ncElements);
}

template <class Record>
std::vector<uint8_t> first_bytes(const Record& record, size_t count)
{
    const auto* bytes = reinterpret_cast<const uint8_t*>(&record);
    return {bytes, bytes + count};
}

template <class T>
T at(const void* record, size_t offset)
{
    T value;
    std::memcpy(&value, static_cast<const uint8_t*>(record) + offset, sizeof value);
    return value;
}

struct Entry
{
    uint32_t number;
    uint32_t info;
    uint16_t severity;
    std::string text;

    bool operator==(const Entry&) const = default;
};

std::ostream& operator<<(std::ostream& out, const Entry& entry)
{
    return out << entry.number << " info " << entry.info << " severity " << entry.severity << " \""
               << entry.text << '"';
}

/// A controller with one POWERLINK interface that lists no drive, and one deployed axis on node 3.
struct Machine
{
    explicit Machine(Settings settings = {.version = "V282"}) : plc(std::move(settings))
    {
        plc.bus("IF1", 1ms).drive(3);
        network.powerlink = {named_interface<nc_cfg_plk_if>("IF1")};
    }

    void start()
    {
        plc.add(network.module());
        if (!deployed.empty())
            plc.add(deployment_table("NCMAP", deployed));
        plc.load({"DRX40MAN"});
        plc.start();
    }

    std::vector<Entry> log()
    {
        std::vector<Entry> entries;
        for (const auto& entry : plc.logbook().entries())
            entries.push_back({entry.number, entry.info, entry.severity, entry.text});
        return entries;
    }

    uint16_t allocate(uint16_t kind, uint16_t node, uint16_t type, uint16_t channel)
    {
        return ncalloc(kind, node, type, channel, &found);
    }

    Controller plc;
    NetworkConfiguration network;
    std::vector<std::string> deployed = {axis_attributes("gAxis1", 3)};
    void* found = nullptr; ///< by the last `allocate`
};

TEST(ManagerStart, PublishesTheStateThatClientsRead)
{
    Machine machine;
    auto& axis = machine.plc.variable<DRX40AXIS_typ>("gAxis1");
    machine.start();

    const nc_list_ele& element = chain_element();
    EXPECT_THAT(first_bytes(element, 2), ElementsAre(2, 128));
    const auto* list = machine.plc.nc<MC_NC_LIST>(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST);
    EXPECT_EQ(element.mc_nc_list, list);
    EXPECT_THAT(first_bytes(*list, 9), ElementsAre(2, 0, 0x40, 0x52, 1, 0, 10, 0, 1));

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
    const uint8_t* image = trace_image();
    std::vector<uint32_t> codes;
    for (unsigned i = 0; i < at<uint16_t>(image, 4); ++i)
        codes.push_back(at<uint32_t>(image, 24 + 12 * i));
    return codes;
}

TEST(ManagerStart, DescribesTheEntriesOfTheNetworkTrace)
{
    Machine machine;
    machine.start();
    EXPECT_THAT(trace_descriptors(),
                ElementsAre(6000, 1000180, 1006000, 1001294, 1001295, 1001296, 1001297, 1002422, 1002423,
                            1002424, 1002425, 1000256, 1006003, 1006257, 1006511));
}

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
        uint32_t size = 0;
        for (const platform::MemoryBlock& block : platform::live_memory_blocks()) {
            if (block.address == list)
                size = block.size;
        }
        EXPECT_EQ(size, test.size);
    }
}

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
        machine.deployed.push_back(std::string(R"(Type="ncMANAGER" AccessName="gManager" )") +
                                   test.attribute);
        machine.start();
        const auto tasks = machine.plc.tasks();
        const auto idle = std::find_if(tasks.begin(), tasks.end(),
                                       [](const TaskInfo& task) { return task.name == "Drx40NcIdleTask"; });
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
        const char* version = "A460";
    } cases[] = {
        {"digits too low", [](Machine&) {}, {too_old, given_up}, "V281"},
        {"letter too low", [](Machine&) {}, {too_old, given_up}, "a282"},
        {"no drive",
         [](Machine& machine) { machine.deployed.clear(); },
         {{10560, 0, 2, "DRX40MAN: No axis configured"}, given_up_warning}},
        {"no interface",
         [](Machine& machine) {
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
        test.change(machine);
        machine.start();
        EXPECT_EQ(machine.log(), test.log);
        EXPECT_EQ(machine.allocate(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST), action_status::no_manager);
        EXPECT_EQ(machine.found, nullptr);
    }
}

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

TEST(ManagerStart, AcceptsAllRuntimesFromTheOldestOn)
{
    for (const char* version : {"V282", "v282", "W282", "A460"}) {
        Machine machine({.version = version});
        machine.start();
        EXPECT_EQ(machine.allocate(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST), 0) << version;
    }
}

TEST(ManagerStart, StaysDormantInServiceMode)
{
    Machine machine({.service_mode = true});
    machine.start();
    machine.plc.run(10ms);
    EXPECT_EQ(machine.log(), std::vector<Entry>());
    EXPECT_EQ(machine.allocate(0x8000, 0xFFFF, 0xFFFF, NCALLOC_NC_LIST), action_status::no_manager);
}

} // namespace
