/// A controller with two drives, emulated or on the simulated bus, whose blocks a test calls one by one.
#pragma once

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "power_and_status.h"

#include <gtest/gtest.h>

namespace transfers
{

using namespace std::chrono_literals;

class TwoDrives : public testing::Test
{
protected:
    explicit TwoDrives(bool simulated)
        : bus(simulated ? &plc.bus("IF1", 1ms) : nullptr), a(add_axis("gA", 1, ncAXIS)),
          virtual_a(add_axis("gVirtualA", 1, ncV_AXIS)), b(add_axis("gB", 2, ncAXIS))
    {}

    void start()
    {
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.start();
        ASSERT_TRUE(plc.run_until([&] { return a.plcopen_state != 0 && b.plcopen_state != 0; }, 60s));
    }
    void SetUp() override { start(); }
    void TearDown() override { plc.stop(); }

    template <class... Blocks>
    void call(Blocks&... blocks)
    {
        plc.in_cycle(2, [&] { (plc.call(blocks), ...); });
    }

    template <class Condition, class... Blocks>
    bool call_until(Condition condition, Blocks&... blocks)
    {
        for (int calls = 0; calls < 2000; ++calls) {
            call(blocks...);
            if (condition())
                return true;
        }
        return false;
    }

    /// Gives the block a new rising edge and runs it to its end. Returns its error, 0 for `Done`, or -1 when it hangs.
    template <class Block>
    int execute(Block& block)
    {
        block.Execute = false;
        call(block);
        block.Execute = true;
        return call_until([&] { return block.Done || block.Error; }, block) ? block.ErrorID : -1;
    }
    template <class Block>
    int execute(Block&& block)
    {
        return execute(block);
    }

    /// Switches a simulated drive off and on, and acknowledges what its axes have to say about it.
    void restart(uint16_t node, std::initializer_list<DRX40AXIS_typ*> axes)
    {
        const DRX40AXIS_typ& axis = **axes.begin();
        bus->drive(node).power_off();
        ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 0; }, 5s));
        plc.run(10ms);
        bus->drive(node).power_on(platform::powerlink::boot_state::boot_loader);
        ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 1; }, 60s));
        for (DRX40AXIS_typ* each : axes)
            ASSERT_EQ(execute(MC_Reset_typ{.Axis = each}), 0);
    }

    bench::Controller plc;
    bench::PlkBus* bus;
    DRX40AXIS_typ& a;
    DRX40AXIS_typ& virtual_a;
    DRX40AXIS_typ& b;

private:
    DRX40AXIS_typ& add_axis(const char* name, uint16_t node, uint16_t type)
    {
        return bus != nullptr
                   ? bench::powerlink_axis(plc, name, *bus, node, {.type = type, .simulation = "OFF"})
                   : bench::emulated_axis(plc, name, {.node = node, .type = type});
    }
};

class EmulatedDrives : public TwoDrives
{
protected:
    EmulatedDrives() : TwoDrives(false) {}
};

class BusDrives : public TwoDrives
{
protected:
    BusDrives() : TwoDrives(true) {}

    bench::SimulatedDrive& drive_a = bus->drive(1);
    bench::SimulatedDrive& drive_b = bus->drive(2);
};

} // namespace transfers
