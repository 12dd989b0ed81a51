/// An axis on a simulated servo drive, switched on and homed, and what its drive is told.
#pragma once

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "cyclic_data.h"
#include "homing.h"
#include "moves.h"
#include "parid_access.h"
#include "power_and_status.h"

#include "actions.h"
#include "error_numbers.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

#include <bit>
#include <limits>
#include <vector>

namespace torque_and_brake
{

using namespace std::chrono_literals;
namespace powerlink = platform::powerlink;

inline constexpr float not_a_number = std::numeric_limits<float>::quiet_NaN();
inline constexpr uint16_t value_refused = 1002;

/// A value that was written to a parameter.
struct Entry
{
    Entry(int number, int value) : par_id(number), bits(static_cast<uint32_t>(value)) {}
    Entry(int number, float value) : par_id(number), bits(std::bit_cast<uint32_t>(value)) {}

    bool operator==(const Entry&) const = default;
    friend void PrintTo(const Entry& entry, std::ostream* out)
    {
        *out << entry.par_id << " = ";
        if (entry.bits > 0xFFFFFF)
            *out << std::bit_cast<float>(entry.bits);
        else
            *out << entry.bits;
    }

    int par_id;
    uint32_t bits;
};
using Entries = std::vector<Entry>;

/// One user unit is 1000 drive units, which are one revolution of the motor.
class ServoAxis : public testing::Test
{
protected:
    ServoAxis()
        : bus(plc.bus("IF1", 1ms)), drive(bus.drive(1)),
          axis(bench::powerlink_axis(plc, "gAxis", bus, 1,
                                     {.simulation = "OFF",
                                      .attributes = R"(PLCopen_ModPos="0,1000")",
                                      .parameters = [](DRX40AXIS_typ& start) {
                                          start.limits.speed_pos = start.limits.speed_neg = 50'000;
                                          start.limits.accel_pos = 200'000;
                                          start.limits.decel_pos = 300'000;
                                          start.limits.decel_neg = 250'000;
                                      }}))
    {}

    void SetUp() override
    {
        drive.start_time = drive.system_time = drive.ready_time = 2000;
        drive.movement_times.to_target = 10'000;
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.start();
        use(power);
        switch_on();
    }
    void TearDown() override { plc.stop(); }

    template <class... Blocks>
    int use(Blocks&... blocks)
    {
        return plc.program(2, [&] { (plc.call(blocks), ...); });
    }
    template <class Condition>
    bool until(Condition condition)
    {
        for (int call = 0; call < 5000 && !condition(); ++call)
            calls(1);
        return condition();
    }
    void calls(int count) { plc.cycles(count, 2); }

    /// Runs a block with `Execute` to its end. Returns its error, 0 for `Done`, or -1.
    template <class Block>
    int execute(Block block)
    {
        block.Axis = &axis;
        block.Execute = true;
        const int program = use(block);
        calls(1);
        until([&] { return !block.Busy || block.Done; });
        const int result = block.Done ? 0 : block.Error ? block.ErrorID : -1;
        block.Execute = false;
        calls(2);
        plc.end_program(program);
        return result;
    }

    /// Enables a block that is in use. Returns its error, 0 for `Active`, or -1.
    template <class Block>
    int enable(Block& block)
    {
        block.Enable = true;
        return until([&] { return block.Active || block.Error; }) ? block.ErrorID : -1;
    }
    template <class Block>
    void disable(Block& block)
    {
        block.Enable = false;
        EXPECT_TRUE(until([&] { return !block.Busy && !block.Error; }));
        calls(1);
    }
    void pulse(bool& input)
    {
        input = true;
        calls(1);
        input = false;
    }

    /// Gives a second edge of `update`, with a change, while the list of the first is on its way, and waits for `done`.
    template <class Change>
    void update_twice(bool& update, const bool& done, Change change)
    {
        pulse(update);
        calls(1);
        change();
        update = true;
        ASSERT_FALSE(done);
        ASSERT_TRUE(until([&] { return done; }));
    }

    /// Makes the drive send so many values that each comes only in every few cycles.
    void fill_cyclic_records()
    {
        for (uint16_t i = 0; i < std::size(other_values_); ++i) {
            ASSERT_EQ(execute(MC_KQ_InitCyclicRead_typ{.ParID = static_cast<uint16_t>(4128 + i),
                                                       .DataAddress = &other_values_[i],
                                                       .DataType = any_data_type}),
                      0);
        }
    }

    void switch_on()
    {
        power.Enable = true;
        ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 60s)) << "error " << power.ErrorID;
        ASSERT_EQ(execute(MC_Home_typ{.HomingMode = home_mode::direct}), 0);
        written();
    }
    void switch_off()
    {
        disable(power);
        written();
    }
    bool takes_a_move()
    {
        return execute(MC_MoveAdditive_typ{
                   .Distance = 1, .Velocity = 1, .Acceleration = 1, .Deceleration = 1}) == 0;
    }

    /// The drive is away for a while; it restarts, or keeps all its values.
    void lose_drive(bool restart)
    {
        if (restart)
            drive.power_off();
        else
            drive.force_state(powerlink::node_state::absent);
        ASSERT_TRUE(until([&] { return axis.network.initialised == 0; }));
        calls(3);
        power.Enable = false;
        if (restart)
            drive.power_on(powerlink::boot_state::boot_loader);
        else
            drive.release_state();
        ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 1; }, 60s));
        ASSERT_EQ(execute(MC_Reset_typ{}), 0);
        calls(30);
        switch_on();
    }

    /// The manager shows the state one cycle later.
    int state()
    {
        calls(2);
        return axis.plcopen_state;
    }
    bool moves() const { return axis.movement.subject != movement::none; }

    /// Returns what has been written since the last call, without the set-up of cyclic data.
    Entries written()
    {
        constexpr uint16_t cyclic_setup[] = {parid::cyclic_to_drive_index, parid::cyclic_to_drive_parid,
                                             parid::cyclic_from_drive_index, parid::cyclic_from_drive_parid,
                                             parid::cyclic_from_drive_record_index};
        Entries entries;
        for (; seen_ < drive.requests().size(); ++seen_) {
            const powerlink::Request& request = drive.requests()[seen_];
            if (request.write && std::ranges::count(cyclic_setup, request.par_id) == 0)
                entries.emplace_back(request.par_id, request.value<int>());
        }
        return entries;
    }

    bench::Controller plc;
    bench::PlkBus& bus;
    bench::SimulatedDrive& drive;
    DRX40AXIS_typ& axis;
    MC_Power_typ power{.Axis = &axis};

private:
    size_t seen_ = 0;
    float other_values_[24] = {};
};

} // namespace torque_and_brake
