// A test tool beside the user program: it finds the objects in the controller's memory and writes its commands into their
// structures.

#include "actions.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "data_module.h"
#include "nc_interface_calls.h"
#include "nc_object.h"
#include "network_trace_reader.h"
#include "parameter_ids.h"
#include "trace_records.h"

#include <cstring>

#include <gtest/gtest.h>

using namespace bench;

namespace
{

// The tool writes these into test_link.command.
constexpr int16_t take = 1, give_back = 2;
// Values of test_link.exclusive_state. The same field holds an error number when a command fails.
constexpr uint16_t taken = 1, given_back = 2, switching = 3;

/// Record of an object as the tool reads it.
struct ToolRecord
{
    // The fields must match the controller's memory byte for byte, because records are copied out
    // of it as they lie there.
    uint16_t type;
    uint8_t node;
    uint8_t channel;
    uint8_t interface_index;
    uint8_t spare;
    uint16_t network_kind;
    uint16_t init_error;
    // The address is split into two halves: a 32-bit field at offset 10 would be moved to 12 by
    // the compiler and shift the rest.
    uint16_t structure[2];
    char module[10];
};
// 14 bytes before the name and 10 of the name; any padding would break the walk through the table.
static_assert(sizeof(ToolRecord) == 24);

struct TestLink : testing::Test
{
    Controller plc;
    std::vector<DRX40AXIS_typ*> axes;

    // Creates gAxis1 and so on before the controller starts, and returns once the last of them is
    // initialised.
    void start(int count)
    {
        for (int i = 1; i <= count; ++i)
            axes.push_back(&emulated_axis(plc, "gAxis" + std::to_string(i)));
        plc.load({"DRX40MAN", "DRX40PXC"});
        plc.start();
        ASSERT_TRUE(plc.run_until([&] { return axes.back()->network.initialised != 0; }, 30s));
    }

    // Returns true once the command is answered, which does not mean that it succeeded: the field
    // ends at 0 or, after a refusal, at -1. Callers look at exclusive_state for the outcome.
    bool command(DRX40AXIS_typ& axis, int16_t command)
    {
        axis.test_link.command = command;
        return plc.run_until([&] { return axis.test_link.command <= 0; }, 10s);
    }

    /// Answer of the action that the tool has written into the structure.
    uint16_t act(DRX40AXIS_typ& axis, uint16_t subject, uint16_t action)
    {
        axis.test_link.subject = subject;
        axis.test_link.action = action;
        // The mark 0xFFFF shows whether an answer has come. The request is set last, when the
        // other fields are complete.
        axis.test_link.result = 0xFFFF;
        axis.test_link.request = 1;
        plc.run(50ms);
        return axis.test_link.result;
    }
};

TEST_F(TestLink, ShowsTheObjectsOfTheManager)
{
    start(2);
    const nc_man_info& info = *test_support::manager_info();
    EXPECT_EQ(info.link_marker1, 0xBA98);
    EXPECT_EQ(info.link_marker2, 0xFEDC);
    const uint8_t* const area = test_support::address_of_halves(info.link_area);
    // Five words precede the records, and the last of them is the number of records. The first
    // record thus begins at byte 10, which is why it is copied and not read through a pointer.
    uint16_t head[5];
    std::memcpy(head, area, sizeof head);
    // Nine records for each of the two axes and one more.
    EXPECT_EQ(head[4], 2 * 9 + 1);
    int found = 0;
    // A record counts only if address, type, node and kind of network all fit the same axis, so
    // each axis has to turn up once.
    for (unsigned i = 0; i < head[4]; ++i) {
        ToolRecord record;
        std::memcpy(&record, area + sizeof head + i * sizeof record, sizeof record);
        for (const DRX40AXIS_typ* axis : axes)
            found +=
                test_support::address_of_halves(record.structure) == reinterpret_cast<const uint8_t*>(axis) &&
                record.type == ncAXIS && record.node == axis->head.node && record.network_kind == 0x8081;
    }
    EXPECT_EQ(found, 2);
}

TEST_F(TestLink, TakesAnAxisOverAndGivesItBack)
{
    start(2);
    DRX40AXIS_typ& axis = *axes[0];
    // Without a take-over the action is refused, and the request stays set.
    EXPECT_EQ(act(axis, ncDIG_IN, ncINIT), 10910);
    EXPECT_NE(axis.test_link.request, 0);
    // Cleared by hand, so that the refused request is not still standing when the axis is taken
    // over.
    axis.test_link.request = 0;

    ASSERT_TRUE(command(axis, take));
    EXPECT_EQ(axis.test_link.exclusive_state, taken);
    // From here on the tool has to write into the structure that this address names.
    auto& copy = *reinterpret_cast<DRX40AXIS_typ*>(axis.test_link.structure_in_use);
    ASSERT_NE(&copy, &axis);
    EXPECT_EQ(copy.test_link.exclusive_state, taken);

    // The copy drives the axis now, the user's variable doesn't.
    copy.limits.speed_pos = 4321;
    // The two structures get different limits, so the value read back from the drive tells which
    // one was used.
    axis.limits.speed_pos = 1;
    ASSERT_EQ(act(copy, ncLIMITS, ncINIT), action_status::accepted);
    ASSERT_TRUE(plc.run_until([&] { return copy.limits.init_done != 0; }, 1s));
    // This value must outlast the time of the tool: giving back may not overwrite it with the 4321
    // of the copy.
    axis.limits.speed_pos = 2000;
    // The limit is read from the drive and not from a structure.
    copy.service.par_id = parid::max_speed_positive;
    float speed = 0;
    copy.service.data_address = &speed;
    ASSERT_EQ(act(copy, ncSERVICE, ncREAD), action_status::accepted);
    EXPECT_EQ(speed, 4321);

    ASSERT_EQ(act(copy, ncSERVICE, 0x1234), action_status::action_invalid);
    // The command goes into the copy, but its effect is awaited in the structure of the user.
    copy.test_link.command = give_back;
    ASSERT_TRUE(plc.run_until([&] { return axis.test_link.exclusive_state == given_back; }, 10s));
    EXPECT_EQ(axis.test_link.command, 0);
    EXPECT_EQ(axis.limits.speed_pos, 2000);
    EXPECT_EQ(axis.limits.init_done, 1);
    EXPECT_TRUE(plc.logbook().has(10561, 0, "gAxis1: NC Test Exclusive Mode ON"));
    EXPECT_TRUE(plc.logbook().has(10561, 0, "gAxis1: NC Test Exclusive Mode OFF"));
}

/// The copy will belong to another axis one day: nobody else may keep its address.
TEST_F(TestLink, KeepsItsCopyToItself)
{
    // The recording names its axis by text, so the manager has to look up the address while it
    // loads the configuration.
    plc.add({.name = "recording",
             .nc_type = data_module_type::multi_axis_trace_config,
             .sections = {
                 {2, R"(<Trace><Configuration Type="PARID" Active="true"><Sampling></Sampling><Channels>)"
                     R"(<Channel Traced="True" NcObject="gAxis1" ID="251" /></Channels></Configuration>)"
                     R"(</Trace>)"}}});
    start(1);
    DRX40AXIS_typ& axis = *axes[0];
    // Asks for the axis in three ways, by its node, by its name and through a trace. It runs once
    // while the copy is in use and once after it was given back.
    const auto expect_the_users_structure = [&] {
        EXPECT_EQ(plc.nc(0x8081, axis.head.interface_index << 8 | axis.head.node, ncAXIS, 1), &axis);
        void* found = nullptr;
        EXPECT_EQ(ncaccess(0, "gAxis1", &found), action_status::accepted);
        EXPECT_EQ(found, &axis);

        auto& trace = *plc.nc<MultiAxTrace>(0x8000, 1, nc_object_type::multi_axis_trace, 1);
        std::strcpy(trace.save.name, "recording");
        trace.save.storage_kind = storage_kind::data_module;
        nc_object* const object = trace.head.nc_object;
        EXPECT_EQ(object->action_table->ncaction_hw(object, ncTRACE_CONFIG, ncLOAD), action_status::accepted);
        EXPECT_TRUE(plc.run_until([&] { return trace.save.done != 0; }, 1s));
        EXPECT_EQ(trace.config.channel[0].user_structure, &axis.head);
    };
    ASSERT_TRUE(command(axis, take));
    expect_the_users_structure();
    reinterpret_cast<DRX40AXIS_typ*>(axis.test_link.structure_in_use)->test_link.command = give_back;
    ASSERT_TRUE(plc.run_until([&] { return axis.test_link.exclusive_state == given_back; }, 10s));
    expect_the_users_structure();
}

TEST_F(TestLink, HasCopiesForTenAxes)
{
    // One axis more than there are copies.
    start(11);
    for (unsigned i = 0; i < 10; ++i) {
        ASSERT_TRUE(command(*axes[i], take));
        EXPECT_EQ(axes[i]->test_link.exclusive_state, taken) << i;
    }
    ASSERT_TRUE(command(*axes[10], take));
    // The refused command still counts as answered: the state holds the error number and the
    // command is -1.
    EXPECT_EQ(axes[10]->test_link.exclusive_state, 10911);
    EXPECT_EQ(axes[10]->test_link.command, -1);

    // Any copy that is given back can serve the axis that was refused, here that of the fifth
    // axis.
    reinterpret_cast<DRX40AXIS_typ*>(axes[4]->test_link.structure_in_use)->test_link.command = give_back;
    ASSERT_TRUE(plc.run_until([&] { return axes[4]->test_link.exclusive_state == given_back; }, 10s));
    ASSERT_TRUE(command(*axes[10], take));
    EXPECT_EQ(axes[10]->test_link.exclusive_state, taken);
}

TEST_F(TestLink, WorksOnTheStructureItselfInDirectMode)
{
    start(1);
    DRX40AXIS_typ& axis = *axes[0];
    axis.test_link.direct_mode = 1;
    // The command is written directly, since the helper would wait past the state in between that
    // is checked here.
    axis.test_link.command = take;
    // The change takes more than 3 s and at most 5 s in this mode.
    plc.run(3s);
    EXPECT_EQ(axis.test_link.exclusive_state, switching);
    plc.run(2s);
    EXPECT_EQ(axis.test_link.exclusive_state, taken);
    // No copy is made, so the tool and the user program share one structure.
    EXPECT_EQ(axis.test_link.structure_in_use, &axis.head);
    EXPECT_EQ(act(axis, ncDIG_IN, ncINIT), action_status::accepted);
    axis.test_link.command = give_back;
    plc.run(5s);
    EXPECT_EQ(axis.test_link.exclusive_state, given_back);
}

} // namespace
