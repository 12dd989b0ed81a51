// Emulated drives in several task classes: those outside the NC task class run in an instance of the emulation of their own.

#include "axis_structure.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "emulation_config.h"
#include "manager_lists.h"
#include "motion_blocks.h"
#include "selectors.h"
#include "support/drive_network.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace bench;
using namespace test_support;

namespace
{

// Runs emulated drives in more than one task class and checks which instance of the emulation
// serves them. A list of task classes becomes a machine with one interface and one axis per entry,
// joined by name: the attributes built here name both the interface in the network module and the
// PLC variable of the axis. Modules, variables and cyclic programs have to be in place before the
// controller starts. One test then compares the axis count and task class of two instances; the
// other moves two axes at once and switches one off on the way.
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
            // The axis is appended last, so numbers start at 1: {2, 1, 1} gives gAxis1 to gAxis3
            // on EMU1 to EMU3.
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

    // True as soon as the network of every axis reports itself initialised, false if that takes
    // longer than 10 s.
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
    // Drives with class 0 or 2 belong to the NC task class, which is 2 here. {2, 1, 1} therefore
    // puts one axis into the first instance and two into the second. {1} leaves nothing for class
    // 2, and the first instance itself runs in class 1.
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
            // Instances count from 1, the expected values from 0. The second one is read even when
            // it has no axes; its count and class must then be 0.
            const auto* emulation = machine.plc.nc<PXC_NcCfg>(0x8000, 0xFFFF, NCALLOC_PXC_CFG, instance + 1);
            EXPECT_EQ(emulation->axis_count, test.axes[instance]);
            EXPECT_EQ(emulation->task_class, test.classes[instance]);
        }
    }
}

/// An axis with its blocks, called in the task class that moves it.
struct MovingAxis
{
    MovingAxis(Controller& plc, const std::string& name, int task_class)
        : structure(emulated_axis(plc, name)), task_class(task_class)
    {}
    // The program keeps `this` and a reference to the controller, so both have to stay where they
    // are while it runs.
    void start(Controller& plc)
    {
        plc.program(task_class, [this, &plc] {
            plc.call(power);
            plc.call(home);
            plc.call(move);
        });
    }

    // Declared ahead of the blocks, because their initialisers take its address.
    DRX40AXIS_typ& structure;
    int task_class;
    MC_Power_typ power{.Axis = &structure, .Enable = true};
    MC_Home_typ home{.Axis = &structure};
    MC_MoveAbsolute_typ move{
        .Axis = &structure, .Velocity = 1000, .Acceleration = 2000, .Deceleration = 2000};
};

TEST(EmulationInstances, MoveTheirDrivesIndependently)
{
    Controller plc;
    MovingAxis first(plc, "gAxis1", 2), second(plc, "gAxis2", 1);
    NetworkConfiguration network;
    network.header.nc_task_class = 2;
    network.header.automatic_startup = 1;
    for (const char* name : {"EMU1", "EMU2"}) {
        network.emulated.push_back(named_interface<nc_cfg_pxc_if>(name));
        network.emulated.back().data_size = 128;
    }
    // Only the second interface is moved to class 1, the class in which the blocks of gAxis2 are
    // called.
    network.emulated[1].task_class = 1;
    plc.add(network.module());
    plc.add(deployment_table(
        "map2", {emulated_axis_attributes("gAxis2", "EMU2") + " InitParameterModule=\"start2\""}));
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    first.start(plc);
    second.start(plc);
    plc.start();

    // Both axes have to meet the condition at the same check, within 20 s.
    const auto both = [&](auto condition) {
        return plc.run_until([&] { return condition(first) && condition(second); }, 20s);
    };
    ASSERT_TRUE(both([](const MovingAxis& axis) { return axis.power.Status; })) << plc.logbook().text();
    const auto* original = plc.nc<PXC_NcCfg>(0x8000, 0xFFFF, NCALLOC_PXC_CFG, 1);
    const auto* copy = plc.nc<PXC_NcCfg>(0x8000, 0xFFFF, NCALLOC_PXC_CFG, 2);
    EXPECT_NE(original->cyclic, copy->cyclic); // each runs code and data of its own
    EXPECT_EQ(original->cycle_us, 2000U);
    EXPECT_EQ(copy->cycle_us, 1000U);

    first.home.Execute = second.home.Execute = true;
    ASSERT_TRUE(both([](const MovingAxis& axis) { return axis.home.Done; }));
    first.move.Position = 3000;
    second.move.Position = -1500;
    // With ramps of 0.5 s the first move takes about 3.5 s and the second 2 s. Execute stays set,
    // so the earlier Done is still there when the later one comes.
    first.move.Execute = second.move.Execute = true;
    ASSERT_TRUE(both([](const MovingAxis& axis) { return axis.move.Done; }));
    EXPECT_EQ(first.structure.status.position, 3000);
    EXPECT_EQ(second.structure.status.position, -1500);
    for (const MovingAxis* axis : {&first, &second})
        EXPECT_EQ(axis->structure.message.errors + axis->structure.message.warnings, 0);

    // One of them stops; the other does not notice.
    first.move.Execute = second.move.Execute = false;
    // A block starts on a rising edge of Execute, so it has to be called with false before the
    // next start.
    plc.cycles(2, 2);
    first.move.Position = second.move.Position = 0;
    first.move.Execute = second.move.Execute = true;
    // After 200 ms at 2000 units/s² the axes have covered only some 40 units, so the second loses
    // its power in mid-movement.
    plc.run(200ms);
    second.power.Enable = false;
    EXPECT_TRUE(plc.run_until([&] { return first.move.Done; }, 20s));
    EXPECT_FALSE(second.power.Status);
    EXPECT_TRUE(first.power.Status);
}

} // namespace
