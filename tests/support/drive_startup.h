/// Drives on a simulated POWERLINK bus and a manager that brings them into operation.
#pragma once

#include "actions.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "configuration_module.h"
#include "data_module.h"
#include "manager_object.h"
#include "nc_object.h"
#include "runtime/module_image.h"

#include <gtest/gtest.h>

#include <span>
#include <string>
#include <vector>

namespace test_support
{

using namespace bench;

class DriveStartup : public testing::Test
{
protected:
    explicit DriveStartup(Usec nc_cycle = 2ms, Usec network_cycle = 2ms)
        : plc({.cycles = {{1, nc_cycle}, {2, nc_cycle}, {3, 10ms}, {4, 100ms}}}),
          bus(plc.bus("IF1", network_cycle))
    {}

    /// Type of all drives, with two channels.
    static constexpr uint8_t type = 8;

    SimulatedDrive& add_drive(uint16_t node, const std::string& attributes = "")
    {
        SimulatedDrive& added = bus.drive(node);
        added.type = type;
        axes.push_back(&powerlink_axis(plc, "gAxis" + std::to_string(node), bus, node,
                                       {.simulation = "OFF", .attributes = attributes}));
        return added;
    }

    /// The data of a module that is installed already.
    std::span<char> data_of(const char* module)
    {
        void* const image = plc.modules().find(module)->image;
        uint32_t start = 0, length = 0;
        platform::ImageReader(image).section(2, start, length);
        return {static_cast<char*>(image) + start, length};
    }
    nc_cfg_header& configuration() { return *reinterpret_cast<nc_cfg_header*>(data_of("drx40cfg").data()); }

    /// The common start of all drives has ended, well or not.
    bool start(Usec limit = 60s)
    {
        plc.load(modules);
        plc.start();
        const auto* global = plc.nc<ncNET_GLOBAL>(0x8000, 1, 12, 1);
        const bool ended = plc.run_until([&] { return global->startup_done != 0; }, limit);
        plc.cycles(2); // the axes show it from the next cycle on
        return ended;
    }

    uint16_t act(nc_user_head& structure, uint16_t subject, uint16_t action)
    {
        uint16_t result = 0xFFFF;
        nc_object* const object = structure.nc_object;
        plc.in_cycle(2, [&] { result = object->action_table->ncaction_hw(object, subject, action); });
        return result;
    }

    /// All drives once more, as the network action on the manager starts them.
    bool restart(uint16_t action)
    {
        auto* global = plc.nc<ncNET_GLOBAL>(0x8000, 1, 12, 1);
        EXPECT_EQ(act(global->head, ncNETWORK, action), action_status::accepted);
        plc.cycles(2);
        const bool ended = plc.run_until([&] { return global->startup_done != 0; }, 60s);
        plc.cycles(2);
        return ended;
    }

    Controller plc;
    std::vector<std::string> modules = {"DRX40MAN"};
    PlkBus& bus;
    SimulatedDrive& drive = bus.drive(3);
    std::vector<DRX40AXIS_typ*> axes;
};

} // namespace test_support
