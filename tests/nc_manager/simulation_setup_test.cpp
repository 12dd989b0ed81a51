// Simulated channels of real drives: which there are, and how they are described to the simulation.

#include "entrances/startup/simulation_setup.h"

#include "entrances/startup/block_layout.h"
#include "managed_drive.h"

#include <gtest/gtest.h>

using namespace nc_manager;

namespace
{

struct Simulation : testing::Test
{
    Simulation()
    {
        interface.node_count = 1;
        drive.manager.interfaces.powerlink_count = 1;
        drive.manager.interface_records = &interface;
        for (nc_depl_rec& record : deployed)
            record.simulation_source = simulation_source::attribute;
    }

    /// What the deployment says of an object; "OFF" is 0.
    void deploy(nc_object& object, uint8_t mode)
    {
        nc_depl_rec& record = deployed[next++];
        record.simulation_mode = mode;
        object.depl_rec = &record;
        object.deployed = 1;
        drive.node.channel_state[object.channel].deployed = 1;
        Init_SIM_NcObjDepl(drive.manager, drive.node, object, record);
    }

    ManagedDrive drive{ManagedDrive::powerlink_kind};
    drive_node& node = drive.node;
    PXC_NcCfg& described = drive.manager.simulation;
    interface_record interface {};
    nc_depl_rec deployed[4]{};
    int next = 0;
};

TEST_F(Simulation, DescribesTheSimulatedChannels)
{
    deploy(axis_of(node, 0), simulation_mode::standard);
    deploy(virtual_axis_of(node, 0), simulation_mode::standard);
    deploy(axis_of(node, 1), simulation_mode::complete);
    ASSERT_FALSE(Init_SIM_NcCfg(drive.manager));
    EXPECT_EQ(node.init_error.number, 0);
    EXPECT_EQ(node.virtual_kind, virtual_drive::simulated);
    ASSERT_EQ(described.interface_count, 1);
    EXPECT_EQ(described.axis_count, 2);
    const PXC_NcCfg_If& first = described.interfaces[0];
    EXPECT_EQ(first.axis_count, 2);
    EXPECT_EQ(first.receive_length, 1488);
    EXPECT_EQ(first.axes[1].sim.module, &node);
    EXPECT_EQ(first.axes[1].sim.channel, 1);
    EXPECT_EQ(first.axes[1].node, 0x103);
    for (int channel = 0; channel < 2; ++channel) {
        EXPECT_EQ(node.channel_state[channel].emulated_axis, &first.axes[channel]);
        EXPECT_NE(node.channel_state[channel].mailbox, nullptr);
    }
}

TEST_F(Simulation, TakesTheFirstChannelAlongWithAnother)
{
    deploy(axis_of(node, 1), simulation_mode::standard);
    ASSERT_FALSE(Init_SIM_NcCfg(drive.manager));
    EXPECT_EQ(described.axis_count, 2);
    EXPECT_EQ(drive.axis().simulation.mode, simulation_mode::standard);
}

TEST_F(Simulation, RefusesContradictions)
{
    deploy(axis_of(node, 0), simulation_mode::standard);
    deploy(virtual_axis_of(node, 0), simulation_mode::complete);
    Init_SIM_NcCfg(drive.manager);
    EXPECT_EQ(node.init_error.number, 32495);
    EXPECT_EQ(node.init_error.info, 1);

    deploy(axis_of(node, 1), simulation_mode::off);
    deployed[1].simulation_mode = deployed[0].simulation_mode = node.channel_state[0].simulation_mode;
    node.init_error = {};
    Init_SIM_NcCfg(drive.manager);
    EXPECT_EQ(node.init_error.number, 32494);
    EXPECT_EQ(node.init_error.info, 2);
}

TEST_F(Simulation, WithoutAnySettingNeedsNothing)
{
    ASSERT_FALSE(Init_SIM_NcCfg(drive.manager));
    EXPECT_EQ(described.interfaces, nullptr);
    EXPECT_EQ(node.virtual_kind, virtual_drive::none);
}

} // namespace
