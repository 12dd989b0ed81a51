/// A machine with a master and a slave, switched on and homed at 0, for tests of couplings. Its axes have a speed limit of
/// 50000, acceleration limits of 100000 and no software ends; the cycle is 1 ms. `MachineSetup` changes all of that.
///
///     struct Gear : CoupledAxes { Gear() : CoupledAxes({.master = MasterOn::other_drive}) {} };
///     use(gear);                                  // called in every cycle from now on
///     move_to(master, 2000);
///     EXPECT_EQ(slave.position(), 3000);
#pragma once

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "homing.h"
#include "moves.h"
#include "power_and_status.h"

#include "actions.h"
#include "nc_object.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <functional>

/// An axis with the blocks that every test needs. They are called in every cycle.
struct MachineAxis
{
    DRX40AXIS_typ* axis;
    /// The acceleration of the test's movements, in user units: a quarter of the limit leaves slaves room to follow.
    float acceleration;
    MC_Power_typ power{.Axis = axis, .Enable = true};
    MC_Home_typ home{.Axis = axis, .HomingMode = 1};
    MC_MoveAbsolute_typ move{.Axis = axis};
    MC_MoveVelocity_typ run{.Axis = axis};
    MC_Stop_typ stop{.Axis = axis};
    MC_Reset_typ reset{.Axis = axis};

    /// The longest way in one cycle, in drive units, since a test has set it to 0.
    int32_t longest_step = 0;
    int32_t last_position = 0;

    operator DRX40AXIS_typ*() const { return axis; }
    /// In drive units, without a period.
    int32_t position() const { return axis->status.position; }
    float speed() const { return axis->status.speed; }
    /// Returns the number of the oldest error or warning, or 0.
    int first_error() const { return axis->message.shown.number; }
    bool has_errors() const { return axis->message.errors + axis->message.warnings != 0; }
};

enum class MasterOn
{
    same_drive, ///< the virtual axis of the slave's channel
    other_drive ///< a real axis
};

struct AxisSetup
{
    uint32_t period = 0; ///< drive units
    uint32_t units = 1;  ///< drive units for each user unit
    float speed_limit = 50'000;
    /// Of the basis movements. A virtual axis runs faster than that when it is told to.
    float basis_speed = speed_limit;
    float acceleration_limit = 100'000;
    float jolt_time = 0;
};

struct MachineSetup
{
    MasterOn master = MasterOn::same_drive;
    AxisSetup master_axis = {};
    AxisSetup slave_axis = {};
    bench::Usec cycle = std::chrono::milliseconds(1); ///< of task class 1, which is that of the manager
    /// Deploys each axis; for a machine with other drives than plain emulated ones.
    std::function<DRX40AXIS_typ&(bench::Controller&, const std::string& name, const bench::AxisOptions&)>
        deploy = bench::emulated_axis;
};

/// The machine by itself, for a test that needs several one after the other.
class CoupledMachine
{
public:
    static constexpr uint16_t slave_node = 1;

    explicit CoupledMachine(const MachineSetup& setup = {})
        : plc({.cycles =
                   {{1, setup.cycle}, {2, 2 * setup.cycle}, {3, 10 * setup.cycle}, {4, 100 * setup.cycle}}}),
          deploy_(setup.deploy), slave(add_axis("gSlave", slave_node, ncAXIS, setup.slave_axis)),
          master(setup.master == MasterOn::same_drive
                     ? add_axis("gMaster", slave_node, ncV_AXIS, setup.master_axis)
                     : add_axis("gMaster", slave_node + 1, ncAXIS, setup.master_axis))
    {}

    /// Adds a further axis, before the start.
    MachineAxis& add_axis(const std::string& name, uint16_t node, uint16_t type, const AxisSetup& setup = {})
    {
        const auto parameters = [setup](DRX40AXIS_typ& axis) {
            axis_limits& limits = axis.limits;
            axis_basis_move& move = axis.basis_move;
            limits.speed_pos = limits.speed_neg = setup.speed_limit;
            move.speed_pos = move.speed_neg = setup.basis_speed;
            limits.accel_pos = limits.accel_neg = limits.decel_pos = limits.decel_neg =
                setup.acceleration_limit;
            move.accel_pos = move.accel_neg = move.decel_pos = move.decel_neg = setup.acceleration_limit;
            limits.jolt_time = setup.jolt_time;
            limits.stop_accel = std::max(limits.stop_accel, 10 * setup.acceleration_limit);
            limits.lag_warning = limits.lag_stop = 1e9F;
            limits.sw_end_pos = INT32_MAX;
            limits.sw_end_neg = INT32_MIN;
            std::ranges::fill(axis.digital_inputs.setting, input_setting::force_allowed);
        };
        const std::string period =
            "PLCopen_ModPos=\"" + std::to_string(setup.period) + "," + std::to_string(setup.units) + "\"";
        return axes_.emplace_back(
            &deploy_(plc, name,
                     bench::AxisOptions{
                         .node = node, .type = type, .attributes = period, .parameters = parameters}),
            setup.acceleration_limit / 4 / static_cast<float>(setup.units));
    }

    void start()
    {
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.start();
        plc.program(1, [this] {
            for (MachineAxis& axis : axes_)
                serve(axis);
        });
        for (MachineAxis& axis : axes_)
            make_ready(axis);
    }

    /// Has a block called in every cycle from now on. Returns the id of its program.
    template <class Block>
    int use(Block& block, int task_class = 1)
    {
        return plc.program(task_class, [this, &block] { plc.call(block); });
    }

    template <class Condition>
    [[nodiscard]] bool until(Condition condition, bench::Usec limit = std::chrono::seconds(20))
    {
        return plc.run_until(condition, limit);
    }

    /// Gives an input a rising edge and leaves it set.
    void raise(bool& input)
    {
        input = false;
        plc.cycles(1);
        input = true;
        plc.cycles(1);
    }

    /// Sets an input for one call.
    void pulse(bool& input)
    {
        raise(input);
        input = false;
    }

    /// Returns the PLCopen state, which the manager shows a cycle late.
    int state_of(const MachineAxis& axis)
    {
        plc.cycles(2);
        return axis.axis->plcopen_state;
    }

    /// Returns when the axis stands at the position, and those that follow it have settled. In user units.
    void move_to(MachineAxis& axis, float position, float speed = 5000,
                 uint8_t direction = move_direction::positive)
    {
        MC_MoveAbsolute_typ& move = axis.move;
        move.Position = position;
        move.Velocity = speed;
        move.Acceleration = move.Deceleration = axis.acceleration;
        move.Direction = direction;
        raise(move.Execute);
        ASSERT_TRUE(until([&] { return !move.Busy; }) && move.Done) << "error " << move.ErrorID;
        plc.cycles(settling_cycles);
    }

    /// Returns when the axis runs at the speed, which may be negative.
    void run_at(MachineAxis& axis, float speed)
    {
        MC_MoveVelocity_typ& run = axis.run;
        run.Velocity = std::abs(speed);
        run.Direction = speed < 0 ? move_direction::negative : move_direction::positive;
        run.Acceleration = run.Deceleration = axis.acceleration;
        raise(run.Execute);
        ASSERT_TRUE(until([&] { return run.InVelocity || !run.Busy; }) && run.InVelocity)
            << "error " << run.ErrorID;
        plc.cycles(settling_cycles);
    }

    /// Stops the axis and lets it go again.
    void stop(MachineAxis& axis)
    {
        axis.stop.Deceleration = axis.acceleration;
        raise(axis.stop.Execute);
        ASSERT_TRUE(until([&] { return !axis.stop.Busy; }) && axis.stop.Done)
            << "error " << axis.stop.ErrorID;
        axis.stop.Execute = false;
        plc.cycles(settling_cycles);
    }

    /// Acknowledges the axis's errors, switches it on and homes it at `position`.
    void make_ready(MachineAxis& axis, float position = 0)
    {
        if (axis.axis->plcopen_state == plcopen_state::error_stop) {
            axis.power.Enable = false;
            raise(axis.reset.Execute);
            ASSERT_TRUE(until([&] { return axis.reset.Done; })) << "error " << axis.reset.ErrorID;
        }
        axis.power.Enable = true;
        ASSERT_TRUE(until([&] { return axis.power.Status; })) << "error " << axis.power.ErrorID << "\n"
                                                              << plc.logbook().text();
        axis.home.Position = position;
        raise(axis.home.Execute);
        ASSERT_TRUE(until([&] { return axis.home.Done; })) << "error " << axis.home.ErrorID;
        plc.cycles(settling_cycles);
        axis.longest_step = 0;
    }

    /// Restarts the slave's drive, and makes master and slave ready again at 0.
    void restart_slave_drive()
    {
        interrupt_slave_drive();
        plc.cycles(100);
        make_ready(slave);
        make_ready(master);
    }

    /// Restarts the slave's drive, up to the moment when it is on the network again.
    void interrupt_slave_drive()
    {
        nc_object* const object = slave.axis->head.nc_object;
        plc.in_cycle(1,
                     [&] { object->action_table->ncaction_hw(object, ncNETWORK, ncINIT_WITHOUT_DOWNLOAD); });
        ASSERT_TRUE(until([&] { return slave.axis->network.initialised == 0; }));
        slave.power.Enable = master.power.Enable = false;
        ASSERT_TRUE(until([&] { return slave.axis->network.initialised != 0; }));
    }

    bench::Controller plc;

private:
    static constexpr int settling_cycles = 20;

    void serve(MachineAxis& axis)
    {
        plc.call(axis.power);
        plc.call(axis.home);
        plc.call(axis.move);
        plc.call(axis.run);
        plc.call(axis.stop);
        plc.call(axis.reset);
        axis.longest_step = std::max(axis.longest_step, std::abs(axis.position() - axis.last_position));
        axis.last_position = axis.position();
    }

    const decltype(MachineSetup::deploy) deploy_;
    std::deque<MachineAxis> axes_;

public:
    MachineAxis& slave;
    MachineAxis& master;
};

class CoupledAxes : public testing::Test, public CoupledMachine
{
protected:
    explicit CoupledAxes(const MachineSetup& setup = {}) : CoupledMachine(setup) {}

    void SetUp() override { start(); }
    void TearDown() override { plc.stop(); } // the programs use variables of the test
};
