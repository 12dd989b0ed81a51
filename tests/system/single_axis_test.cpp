// One emulated axis from power-on to its target, through the manager, the emulated drive and the motion library.

#include "actions.h"
#include "axis_parameters.h"
#include "cams.h"
#include "homed_axis.h"
#include "nc_object.h"

#include <bit>

using namespace bench;

namespace
{

class SingleAxis : public HomedAxis
{
protected:
    void SetUp() override
    {
        HomedAxis::SetUp();
        use(move);
    }
};

TEST_F(SingleAxis, MovesToItsTargets)
{
    move_to(5000);
    EXPECT_EQ(axis.status.position, 5000);
    move_to(-120);
    EXPECT_EQ(axis.status.position, -120);
    plc.run(10ms);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::standstill);
    EXPECT_EQ(axis.message.errors + axis.message.warnings, 0);
    // Emulated drives need no software of their own: the controller only notes that it has none for real ones.
    EXPECT_EQ(plc.logbook().text(), "10561 (0) warning: 'drx40sys' does not exist on the target system\n");
}

/// Times and positions are worked out by hand: 0.5 s up to 1000/s over 250, then evenly, then 0.5 s down.
TEST_F(SingleAxis, KeepsItsProfile)
{
    int highest = 0, previous = axis.status.position;
    const Usec start = plc.clock().now();
    const int watcher = plc.program(1, [&] {
        highest = std::max(highest, axis.status.position - previous);
        previous = axis.status.position;
    });
    move_to(2250);
    plc.end_program(watcher);
    EXPECT_EQ(highest, 1) << "1000 units/s in a cycle of 1 ms";
    EXPECT_NEAR(double((plc.clock().now() - start).count()), 2'750'000, 50'000);
}

/// These are the only ways in which the motion modules get memory.
TEST_F(SingleAxis, MovesWithoutAllocatingMemory)
{
    const auto allocations = [&] {
        return plc.calls_of("RtkAllocateMemory") + plc.calls_of("TMP_alloc") +
               plc.calls_of("KqmAllocModuleMemory");
    };
    ASSERT_GT(allocations(), 0) << "the start needs memory";
    const int before = allocations();
    move_to(5000);
    EXPECT_EQ(allocations(), before);
}

/// The sum over every cycle stands for one recorded run; it changes only when the axis moves differently.
TEST_F(SingleAxis, MovesTheSameToTheBitOnEveryTarget)
{
    uint32_t sum = 2166136261U;
    const auto add = [&](uint32_t word) { sum = (sum ^ word) * 16777619U; };
    const int watcher = plc.program(1, [&] {
        add(uint32_t(axis.status.position));
        add(std::bit_cast<uint32_t>(axis.status.speed));
    });
    move.Velocity = 1234.567f;
    move.Acceleration = 4321.9f;
    move_to(1777);
    plc.end_program(watcher);
    EXPECT_EQ(sum, 1259041592U);
}

/// The values of the basis movements stand in for the inputs that are 0, and are above the new limits.
TEST_F(SingleAxis, MovesWithoutInputsWhenItsLimitsHaveBeenLowered)
{
    using namespace plcopen_parameter;
    const auto set = [&](int16_t number, float value) {
        MC_WriteParameter_typ write{.Axis = &axis, .ParameterNumber = number, .Value = value};
        ASSERT_EQ(execute_to_result(plc, write), 0);
    };
    set(stop_config_mode, limit_set::basis_movements);
    move.Velocity = move.Acceleration = move.Deceleration = 0;
    for (const int16_t limit : {max_velocity_appl, max_acceleration_appl, max_deceleration_appl}) {
        SCOPED_TRACE(limit);
        set(limit, 500);
        move_to(limit);
    }
}

/// As in IF button THEN move(Execute := TRUE) END_IF.
TEST_F(SingleAxis, IsFreeWhenItHasArrivedForABlockThatIsNoLongerCalled)
{
    MC_MoveAbsolute_typ left = move;
    left.Position = 500;
    left.Execute = true;
    const int program = plc.program(2, [&] { plc.call(left); });
    plc.run(100ms);
    plc.end_program(program);
    plc.run(1s);
    EXPECT_EQ(state(), plcopen_state::discrete_motion) << "it may have been called in a slow task class";
    plc.run(2s);
    EXPECT_EQ(state(), plcopen_state::standstill);
    MC_ReadParameter_typ speed{
        .Axis = &axis, .ParameterNumber = plcopen_parameter::commanded_velocity, .Enable = true};
    plc.in_cycle(2, [&] { plc.call(speed); });
    EXPECT_TRUE(speed.Valid);
    EXPECT_EQ(speed.Value, 0);

    plc.in_cycle(2, [&] { plc.call(left); });
    EXPECT_TRUE(left.Done) << "error " << left.ErrorID;
    home.Execute = false;
    plc.cycles(1, 2);
    home.Execute = true;
    EXPECT_TRUE(done(home)) << "error " << home.ErrorID;
}

TEST_F(SingleAxis, IsFreeWhenItIsHomedForABlockThatIsNoLongerCalled)
{
    move_to(500);
    MC_Home_typ left = {.Axis = &axis, .Position = 200, .HomingMode = home_mode::direct, .Execute = true};
    plc.in_cycle(2, [&] { plc.call(left); });
    plc.run(500ms);
    EXPECT_EQ(state(), plcopen_state::homing) << "it may have been called in a slow task class";
    plc.run(1s);
    EXPECT_EQ(state(), plcopen_state::standstill);
    EXPECT_EQ(axis.status.position, 200);
    move_to(300);
    EXPECT_EQ(axis.status.position, 300);
}

/// A reset takes the drive out of any movement: it must stand before it can be started again.
TEST_F(SingleAxis, ComesBackAfterARestartOfItsDrive)
{
    move.Position = 5000;
    move.Execute = true;
    plc.run(1s);
    ASSERT_TRUE(move.Busy);
    nc_object* const object = axis.head.nc_object;
    uint16_t result = 0xFFFF;
    plc.in_cycle(
        2, [&] { result = object->action_table->ncaction_hw(object, ncNETWORK, ncINIT_WITHOUT_DOWNLOAD); });
    EXPECT_EQ(result, 0);
    power.Enable = home.Execute = move.Execute = false;
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 0; }, 1s));
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 10s));
    const int stands_at = axis.status.position;
    EXPECT_LT(stands_at, 2000);
    plc.run(100ms);
    EXPECT_EQ(axis.status.position, stands_at);

    acknowledge_errors();
    switch_on_and_home();
    move_to(700);
    EXPECT_EQ(axis.status.position, 700);
}

} // namespace
