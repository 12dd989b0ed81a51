/// An axis that is switched on and homed at 0, for tests of what a user program does with it next.
#pragma once

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "homing.h"
#include "jog.h"
#include "moves.h"
#include "power_and_status.h"

#include <gtest/gtest.h>

/// A test adds its blocks with `use`.
class HomedAxis : public testing::Test
{
protected:
    explicit HomedAxis(const bench::AxisOptions& options = {})
        : axis(bench::emulated_axis(plc, "gAxis1", options))
    {}

    void SetUp() override
    {
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.start();
        use(power);
        use(home);
        switch_on_and_home();
    }
    void TearDown() override { plc.stop(); } // the programs use variables of the test

    template <class Block>
    void use(Block& block, int task_class = 2)
    {
        plc.program(task_class, [&] { plc.call(block); });
    }
    template <class Block>
    bool done(Block& block, bench::Usec limit = std::chrono::seconds(20))
    {
        return plc.run_until([&] { return block.Done || block.Error || block.CommandAborted; }, limit) &&
               block.Done;
    }
    /// The manager shows the state one cycle later.
    int state()
    {
        plc.cycles(2);
        return axis.plcopen_state;
    }

    void switch_on_and_home()
    {
        using namespace std::chrono_literals;
        power.Enable = true;
        ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 10s)) << "error " << power.ErrorID << "\n"
                                                                      << plc.logbook().text();
        home.Execute = true;
        ASSERT_TRUE(plc.run_until([&] { return home.Done; }, 10s)) << "error " << home.ErrorID;
    }
    void acknowledge_errors()
    {
        MC_Reset_typ reset{.Axis = &axis, .Execute = true};
        const int program = plc.program(2, [&] { plc.call(reset); });
        const bool acknowledged = plc.run_until([&] { return reset.Done; }, std::chrono::seconds(10));
        plc.end_program(program);
        ASSERT_TRUE(acknowledged) << "error " << reset.ErrorID;
    }
    /// Needs `use(move)`.
    void move_to(float position)
    {
        move.Execute = false;
        plc.cycles(1, 2);
        move.Position = position;
        move.Execute = true;
        ASSERT_TRUE(done(move)) << "error " << move.ErrorID;
    }

    bench::Controller plc;
    DRX40AXIS_typ& axis;
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    MC_Home_typ home{.Axis = &axis, .HomingMode = home_mode::direct};
    MC_MoveAbsolute_typ move{
        .Axis = &axis, .Position = 5000, .Velocity = 1000, .Acceleration = 2000, .Deceleration = 2000};
};
