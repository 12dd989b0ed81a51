// Emulated drives in several task classes: those outside the NC task class run in an instance of the emulation of their own.

#include "axis_structure.h"
#include "bench/controller.h"
#include "emulation_config.h"
#include "manager_lists.h"
#include "selectors.h"
#include "support/drive_network.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace bench;
using namespace test_support;

namespace
{

std::string emulated_axis_attributes(const std::string& name, const std::string& interface)
{
    return R"(Type="ncAXIS" InterfaceType="PXC" NodeNumber="1" Channel="1" DraxisSimulation="STANDARD" InterfaceName=")" +
           interface + "\" AccessName=\"" + name + "\"";
}

struct Machine
{
    explicit Machine(const std::vector<uint8_t>& task_classes)
    {
        network.header.nc_task_class = 2;
        std::vector<std::string> deployed;
        for (const uint8_t task_class : task_classes) {
            const std::string number = std::to_string(axes.size() + 1);
            network.emulated.push_back(named_interface<nc_cfg_pxc_if>("EMU" + number));
            network.emulated.back().task_class = task_class;
            network.emulated.back().data_size = 64;
            deployed.push_back(emulated_axis_attributes("gAxis" + number, "EMU" + number));
            axes.push_back(&plc.variable<DRX40AXIS_typ>("gAxis" + number));
        }
        plc.add(network.module());
        plc.add(deployment_table("map", deployed));
        plc.load({"DRX40MAN", "DRX40PXC"});
        plc.start();
    }

    bool run_to_operation()
    {
        return plc.run_until(
            [&] {
                return std::all_of(axes.begin(), axes.end(),
                                   [](const DRX40AXIS_typ* axis) { return axis->network.initialised != 0; });
            },
            10s);
    }

    Controller plc;
    NetworkConfiguration network;
    std::vector<DRX40AXIS_typ*> axes;
};

TEST(EmulationInstances, RunTheirDrivesInTheirOwnTaskClass)
{
    const struct
    {
        std::vector<uint8_t> task_classes;
        uint16_t axes[2]; ///< of the first and of the second instance
        uint8_t classes[2];
    } cases[] = {
        {{0}, {1, 0}, {2, 0}},
        {{1}, {1, 0}, {1, 0}},
        {{1, 0}, {1, 1}, {2, 1}},
        {{2, 1, 1}, {1, 2}, {2, 1}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::PrintToString(test.task_classes));
        Machine machine(test.task_classes);
        EXPECT_TRUE(machine.run_to_operation()) << machine.plc.logbook().text();
        for (const DRX40AXIS_typ* axis : machine.axes)
            EXPECT_EQ(axis->message.errors, 0) << axis->message.shown.number;
        for (uint16_t instance = 0; instance < 2; ++instance) {
            const auto* emulation = machine.plc.nc<PXC_NcCfg>(0x8000, 0xFFFF, NCALLOC_PXC_CFG, instance + 1);
            EXPECT_EQ(emulation->axis_count, test.axes[instance]);
            EXPECT_EQ(emulation->task_class, test.classes[instance]);
        }
    }
}

} // namespace
