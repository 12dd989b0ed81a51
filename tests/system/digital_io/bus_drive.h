/// A controller with one drive on the simulated bus, whose blocks a test calls one by one.
#pragma once

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "power_and_status.h"

#include <gtest/gtest.h>

#include <bit>
#include <utility>
#include <vector>

namespace digital_io
{

using namespace std::chrono_literals;

/// Parameters with the bits of their values.
using Writes = std::vector<std::pair<int, uint32_t>>;

inline uint32_t bits(float value) { return std::bit_cast<uint32_t>(value); }

struct BusDrive
{
    explicit BusDrive(uint8_t type = 8, const char* attributes = "", bench::Usec cycle = 1ms)
        : plc({.cycles = {{1, cycle}, {2, 2 * cycle}, {3, 10 * cycle}, {4, 100 * cycle}}}),
          bus(plc.bus("IF1", cycle)), drive(bus.drive(1))
    {
        drive.type = type;
        drive.layout.told = drive.channels() == 3; // such a drive does not start without telling its mapping
        axis = &bench::powerlink_axis(plc, "gAxis", bus, 1, {.simulation = "OFF", .attributes = attributes});
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.start();
        EXPECT_TRUE(plc.run_until([&] { return axis->plcopen_state != 0; }, 60s));
        plc.run(100ms);
        writes();
    }
    ~BusDrive() { plc.stop(); }

    /// Calls the blocks for long enough to finish what they are doing.
    template <class... Blocks>
    void run(Blocks&... blocks)
    {
        for (int call = 0, quiet = 0; call < 5000 && quiet < 25; ++call, ++quiet) {
            const size_t requests = drive.requests().size();
            plc.in_cycle(2, [&] { (plc.call(blocks), ...); });
            if (drive.requests().size() != requests)
                quiet = 0;
        }
    }

    template <class Block>
    void enable(Block& block, bool level = true)
    {
        block.Axis = axis;
        block.Enable = level;
        run(block);
    }

    /// Returns what has been written to the drive since the last time.
    Writes writes()
    {
        Writes found;
        for (; seen < drive.requests().size(); ++seen) {
            if (const auto& request = drive.requests()[seen]; request.write)
                found.emplace_back(request.par_id, request.value<uint32_t>());
        }
        return found;
    }

    /// Takes the drive from the network and brings it back; `meanwhile` runs while it is away.
    void interrupt(
        bool restart, const std::function<void()>& meanwhile = [] {})
    {
        restart ? drive.power_off() : drive.force_state(platform::powerlink::node_state::absent);
        ASSERT_TRUE(plc.run_until([&] { return axis->network.initialised == 0; }, 5s));
        plc.run(10ms);
        meanwhile();
        restart ? drive.power_on(platform::powerlink::boot_state::boot_loader) : drive.release_state();
        ASSERT_TRUE(plc.run_until([&] { return axis->network.initialised == 1; }, 60s));
        MC_Reset_typ reset{.Axis = axis, .Execute = true};
        run(reset);
        writes();
    }

    bench::Controller plc;
    bench::PlkBus& bus;
    bench::SimulatedDrive& drive;
    DRX40AXIS_typ* axis;
    size_t seen = 0;
};

} // namespace digital_io
