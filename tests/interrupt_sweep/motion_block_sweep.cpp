// Two task classes command the same axis, and the more urgent one comes in between any two steps of the other's call.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "motion_blocks.h"

#include <gtest/gtest.h>

using namespace bench;

namespace
{

TEST(InterruptSweep, TwoMovesOfOneAxisNeverMixUp)
{
    Controller plc;
    DRX40AXIS_typ& axis = emulated_axis(plc, "gAxis1");
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC_steps"});
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    MC_Home_typ home{.Axis = &axis, .HomingMode = 1};
    plc.program(2, [&] {
        home.Execute = power.Status;
        plc.call(power);
        plc.call(home);
    });
    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return home.Done; }, 20s)) << plc.logbook().text();

    MC_MoveAbsolute_typ slow{.Axis = &axis, .Velocity = 1000, .Acceleration = 50'000, .Deceleration = 50'000};
    MC_MoveAbsolute_typ urgent = slow;
    float target = 100;
    const auto call_both = [&] {
        plc.call(urgent);
        plc.call(slow);
    };
    const auto ended = [](const MC_MoveAbsolute_typ& move) {
        return move.Done || move.CommandAborted || move.Error;
    };
    plc.interrupt_sweep(
        [&] {
            slow.Execute = urgent.Execute = false;
            call_both();
            target = -target;
            slow.Position = target;
            urgent.Position = target / 2;
            slow.Execute = urgent.Execute = true;
        },
        [&] { plc.call(slow); }, [&] { plc.call(urgent); },
        [&](int step) {
            const bool both_ended = plc.run_until(
                [&] {
                    call_both();
                    return ended(slow) && ended(urgent);
                },
                2s);
            // One of the two reaches its own target; the other one knows that it was replaced.
            ASSERT_TRUE(both_ended) << "step " << step;
            ASSERT_FALSE(slow.Error || urgent.Error)
                << "step " << step << ": " << slow.ErrorID << ", " << urgent.ErrorID;
            ASSERT_NE(slow.Done, urgent.Done) << "step " << step;
            const MC_MoveAbsolute_typ& winner = slow.Done ? slow : urgent;
            ASSERT_NEAR(axis.status.position, winner.Position, 1) << "step " << step;
        });
}

} // namespace
