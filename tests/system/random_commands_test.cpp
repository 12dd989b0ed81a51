// Programs of two task classes command an axis at random, its drive starts again now and then: afterwards the axis can
// be used as if nothing had happened. For a longer search, raise the number of programs.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "motion_blocks.h"

#include "actions.h"
#include "nc_object.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

#include <random>

using namespace bench;

namespace
{

// Draws commands for one axis from a seeded generator and then checks that the axis can still be
// powered, homed and moved. The number of a test selects both the seed and one of these kinds: a
// real axis, a real one with a period of 3600, or a virtual one. After 300 random commands
// everything is released, and only then are the blocks used in order, because an input still set
// would give no new edge.
const AxisOptions kinds_of_axes[] = {{}, {.attributes = R"(PLCopen_ModPos="3600,1")"}, {.type = ncV_AXIS}};

class RandomCommands : public testing::TestWithParam<int>
{
protected:
    // Gives 0 to count - 1, so count has to be above 0.
    int any(int count) { return static_cast<int>(random() % count); }

    template <class Block>
    bool ends(Block& block)
    {
        return plc.run_until([&] { return block.Done || block.Error || block.CommandAborted; }, 10s);
    }

    /// One more thing that a program may do, and some time until the next.
    void command()
    {
        // With 13 triggers the number runs from 0 to 17. Thirteen of the 18 cases toggle an input;
        // of the other five, one in eight starts the network again, about ten times in 300
        // commands.
        const int number = any(static_cast<int>(std::size(triggers)) + 5);
        if (number < static_cast<int>(std::size(triggers))) {
            *triggers[number] = !*triggers[number];
        } else if (any(8) == 0) {
            nc_object* object = axis.head.nc_object;
            object->action_table->ncaction_hw(object, ncNETWORK, ncINIT_WITHOUT_DOWNLOAD);
        }
        // These inputs change even while a block is busy, so a later edge finds other values than
        // the one before.
        to.Position = static_cast<float>(any(3000));
        other.Position = static_cast<float>(any(3000));
        by.Distance = static_cast<float>(any(400) - 200);
        to.Direction = static_cast<uint8_t>(any(4));
        run.Direction = static_cast<uint8_t>(any(3));
        home.HomingMode = any(2) == 0 ? home_mode::direct : home_mode::set_position;
        // The pause is 1 to 30 ms, or, one time in ten, 1 to 300 ms.
        plc.run(Usec(1000 * (1 + any(any(10) == 0 ? 300 : 30))));
    }

    void release_everything()
    {
        for (bool* trigger : triggers)
            *trigger = false;
        // The last command may have restarted the drive, so the wait comes before the stop, which
        // needs a network that is up.
        ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 1; }, 60s));
        plc.run(500ms);
        stop.Execute = true; // a virtual axis runs without `MC_Power`, too
        plc.run(500ms);
        stop.Execute = false;
        plc.run(500ms);
    }

    // The seed is the number of the test, so a failing program can be repeated.
    std::mt19937 random{static_cast<uint32_t>(GetParam())};
    Controller plc;
    const AxisOptions& kind = kinds_of_axes[GetParam() % std::size(kinds_of_axes)];
    DRX40AXIS_typ& axis = emulated_axis(plc, "gAxis1", kind);
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    MC_Home_typ home{.Axis = &axis, .HomingMode = home_mode::direct};
    MC_MoveAbsolute_typ to{.Axis = &axis, .Velocity = 2000, .Acceleration = 50'000, .Deceleration = 50'000};
    MC_MoveAbsolute_typ other = to;
    MC_MoveAdditive_typ by{.Axis = &axis, .Velocity = 2000, .Acceleration = 50'000, .Deceleration = 50'000};
    MC_MoveVelocity_typ run{.Axis = &axis, .Velocity = 500, .Acceleration = 50'000, .Deceleration = 50'000};
    MC_Halt_typ halt{.Axis = &axis, .Deceleration = 50'000};
    MC_Stop_typ stop{.Axis = &axis, .Deceleration = 50'000};
    MC_Reset_typ reset{.Axis = &axis};
    MC_KQ_JogVelocity_typ jog{.Axis = &axis, .Velocity = 300, .Acceleration = 50'000, .Deceleration = 50'000};
    int32_t position = 0;
    MC_KQ_CyclicRead_typ read{.Axis = &axis,
                              .ParID = kind.type == ncV_AXIS ? parid::vax_position
                                                             : parid::position_controller_actual_position,
                              .DataAddress = &position,
                              .DataType = any_data_type};
    // These point to members declared above, and command() relies on the whole array being filled.
    bool* const triggers[13] = {&power.Enable,  &home.Execute, &to.Execute,      &other.Execute,
                                &by.Execute,    &run.Execute,  &halt.Execute,    &stop.Execute,
                                &reset.Execute, &jog.Enable,   &jog.JogPositive, &jog.JogNegative,
                                &read.Enable};
};

TEST_P(RandomCommands, LeaveAnAxisThatWorks)
{
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    const auto call = [&](auto&... blocks) { (plc.call(blocks), ...); };
    // The blocks are split between two task classes, so that movements of one can interrupt those
    // of the other, such as the two absolute ones.
    plc.program(2, [&] { call(power, home, to, stop, run, read); });
    plc.program(3, [&] { call(other, by, halt, reset, jog); });
    plc.start();
    for (int i = 0; i < 300; ++i)
        command();
    ASSERT_NO_FATAL_FAILURE(release_everything());

    reset.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return reset.Done; }, 10s)) << reset.ErrorID;
    plc.run(20ms);
    // Power was released with the other triggers, so a real axis is disabled, while a virtual one
    // stands still without it.
    EXPECT_EQ(axis.plcopen_state,
              kind.type == ncV_AXIS ? plcopen_state::standstill : plcopen_state::disabled);
    power.Enable = true;
    ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 10s)) << power.ErrorID;
    // The random commands may have left the other homing mode behind.
    home.HomingMode = home_mode::direct;
    home.Execute = true;
    ASSERT_TRUE(ends(home) && home.Done) << home.ErrorID;
    plc.run(20ms);
    const int32_t from = axis.status.position;
    by.Distance = 100;
    by.Execute = read.Enable = true;
    ASSERT_TRUE(ends(by) && by.Done) << by.ErrorID;
    plc.run(20ms);
    EXPECT_EQ(axis.status.position, from + 100);
    // The cyclic read has to have followed the movement, too.
    EXPECT_EQ(position, from + 100);
}

// Six programs give each of the three kinds of axes two seeds.
INSTANTIATE_TEST_SUITE_P(Programs, RandomCommands, testing::Range(0, 6));

} // namespace
