// Function blocks on emulated axes: who commands an axis, what happens when its drive goes, and several blocks at once.

#include "homed_axis.h"

#include "actions.h"
#include "error_numbers.h"
#include "nc_object.h"

#include <gtest/gtest.h>

using namespace bench;

namespace
{

// Checks the motion blocks on emulated axes that are homed before a test begins. A test hands its
// blocks to use(), which has the controller call them, then changes inputs and lets time pass, and
// compares block outputs, the PLCopen state and the axis structure. Since a block starts on a
// rising Execute, tests that use one twice hold the input low for some cycles in between. The
// fixtures differ in what they give the axis at its start: limits, inputs, a period or a virtual
// type.
class MotionBlocks : public HomedAxis
{
protected:
    using HomedAxis::HomedAxis;

    MC_Halt_typ halt{.Axis = &axis, .Deceleration = 5000};
    MC_Stop_typ stop{.Axis = &axis, .Deceleration = 5000};
};

TEST_F(MotionBlocks, HaltTakesOverAndStopHolds)
{
    use(move);
    use(halt);
    use(stop);
    move.Execute = true;
    plc.run(1s);
    EXPECT_TRUE(move.Busy);
    halt.Execute = true;
    EXPECT_TRUE(done(halt));
    EXPECT_TRUE(move.CommandAborted);
    EXPECT_EQ(state(), plcopen_state::standstill);
    // To be taken over by another block is no error: the move reports CommandAborted and nothing
    // is counted.
    EXPECT_EQ(axis.message.fb_errors, 0);

    move.Execute = false;
    // The block has to be called with Execute low, otherwise setting it again would be no new edge
    // and no second movement would start.
    plc.cycles(2, 2);
    move.Execute = true;
    plc.run(1s);
    stop.Execute = true;
    EXPECT_TRUE(done(stop));
    move.Execute = false;
    plc.run(100ms);
    // The stop is done, but the axis stays in this state as long as stop.Execute is set. A move
    // that is started meanwhile gets 29207, and only taking Execute back leads to standstill.
    EXPECT_EQ(state(), plcopen_state::stopping);
    move.Execute = true;
    plc.run(10ms);
    EXPECT_EQ(move.ErrorID, 29207);
    stop.Execute = false;
    plc.run(10ms);
    EXPECT_EQ(state(), plcopen_state::standstill);
}

TEST_F(MotionBlocks, SpeedAndOverrideAreKept)
{
    MC_MoveVelocity_typ run{
        .Axis = &axis, .Velocity = 800, .Acceleration = 4000, .Deceleration = 4000, .Direction = 1};
    MC_ReadActualVelocity_typ velocity{.Axis = &axis, .Enable = true};
    MC_SetOverride_typ override{.Axis = &axis, .VelFactor = 1, .AccFactor = 1};
    use(run);
    use(velocity);
    use(override);
    run.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return run.InVelocity; }, 5s)) << run.ErrorID;
    // Velocity is given without a sign and Direction 1 makes it negative.
    EXPECT_NEAR(velocity.Velocity, -800, 1);
    override.VelFactor = 0.5F;
    override.Enable = true;
    // The override works on the movement that runs: 800 * 0.5 leaves 400, so the speed rises from
    // -800 to about -400.
    EXPECT_TRUE(plc.run_until([&] { return velocity.Velocity > -401; }, 5s)) << velocity.Velocity;

    run.Execute = false;
    plc.cycles(2, 2);
    // The override stays enabled at 0.5, so the new movement must also end at 400, now forwards.
    run.Direction = 0;
    run.Execute = true;
    EXPECT_TRUE(plc.run_until([&] { return velocity.Velocity > 399; }, 5s)) << velocity.Velocity;
}

/// The drive compares the last speeds of both directions with their limits.
TEST_F(MotionBlocks, AnOverrideAboveOneKnowsNothingOfEarlierMoves)
{
    MC_MoveVelocity_typ run{.Axis = &axis, .Acceleration = 4000, .Deceleration = 4000};
    MC_ReadActualVelocity_typ velocity{.Axis = &axis, .Enable = true};
    MC_SetOverride_typ override{.Axis = &axis, .VelFactor = 1, .AccFactor = 1, .Enable = true};
    use(run);
    use(velocity);
    use(override);
    for (const uint8_t direction : {move_direction::positive, move_direction::negative}) {
        // The first movement goes at the limit itself, the second at 600, which leaves room for
        // the override that follows.
        for (const float speed : {axis.limits.speed_pos, 600.0F}) {
            // The factor goes back to 1 before the movement at the limit, which a factor of 1.5
            // would carry beyond it.
            override.VelFactor = 1;
            run.Velocity = speed;
            run.Direction = direction;
            run.Execute = false;
            plc.cycles(2, 2);
            run.Execute = true;
            plc.run(200ms);
            run.Direction = 1 - direction;
        }
        // 600 * 1.5 = 900 is allowed. If the earlier speed at the limit still counted, the same
        // factor would be refused and leave an error in axis.message.
        override.VelFactor = 1.5F;
        EXPECT_TRUE(plc.run_until([&] { return std::abs(velocity.Velocity) > 899; }, 5s))
            << velocity.Velocity;
        EXPECT_EQ(axis.message.errors, 0);
    }
}

/// Its speed limits are 1000 forwards and 600 backwards.
class SlowBackwards : public HomedAxis
{
protected:
    // The speeds of the basis movement are lowered together with the limits, so neither direction
    // starts with a speed above its limit.
    SlowBackwards()
        : HomedAxis({.parameters = [](DRX40AXIS_typ& start) {
              start.limits.speed_pos = start.basis_move.speed_pos = 1000;
              start.limits.speed_neg = start.basis_move.speed_neg = 600;
          }})
    {}
};

/// The drive refuses it for the sake of the movement that runs. The next one may be slower.
TEST_F(SlowBackwards, AnOverrideThatWasRefusedHoldsForTheNextMovement)
{
    // At this acceleration 800 is reached in 16 ms, so the runs of 100 ms below are long enough
    // for each change of speed.
    MC_MoveVelocity_typ run{.Axis = &axis, .Velocity = 800, .Acceleration = 50'000, .Deceleration = 50'000};
    MC_SetOverride_typ override{.Axis = &axis, .VelFactor = 1, .AccFactor = 1, .Enable = true};
    use(run);
    use(override);
    run.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return run.InVelocity; }, 5s)) << run.ErrorID;
    // 800 * 2 = 1600 is beyond the limit of 1000, so the drive refuses the factor and the movement
    // goes on at 800.
    override.VelFactor = 2;
    plc.run(100ms);
    EXPECT_EQ(axis.message.shown.number, error::move_exceeds_speed_limit);
    EXPECT_NEAR(axis.status.speed, 800, 1);

    run.Execute = false;
    plc.cycles(2, 2);
    run.Velocity = 300;
    run.Execute = true;
    plc.run(100ms);
    // The factor of 2 was not given again, yet it holds here: 300 * 2 = 600. The one error counted
    // below is still that of the refusal.
    EXPECT_NEAR(axis.status.speed, 600, 1);
    EXPECT_EQ(axis.message.errors, 1);
}

TEST_F(SlowBackwards, AJogForwardsHasRoomForAnOverride)
{
    MC_KQ_JogVelocity_typ jog{.Axis = &axis,
                              .Velocity = 400,
                              .Acceleration = 50'000,
                              .Deceleration = 50'000,
                              .Enable = true,
                              .JogPositive = true};
    MC_SetOverride_typ override{.Axis = &axis, .VelFactor = 2, .AccFactor = 1, .Enable = true};
    use(jog);
    use(override);
    // 400 * 2 = 800 fits the forward limit of 1000 but not the backward one of 600, so the factor
    // passes only if the unused direction does not count.
    EXPECT_TRUE(plc.run_until([&] { return std::abs(axis.status.speed - 800) < 1; }, 1s))
        << axis.status.speed;
    EXPECT_EQ(axis.message.errors, 0);
}

TEST_F(MotionBlocks, AxisStopsWhenSwitchedOffInAMovement)
{
    use(move);
    move.Execute = true;
    plc.run(1s);
    power.Enable = false;
    // The power block is busy until the axis is off, so the checks after it see the final state.
    EXPECT_TRUE(plc.run_until([&] { return !power.Busy; }, 5s));
    EXPECT_EQ(state(), plcopen_state::disabled);
    EXPECT_TRUE(move.CommandAborted);
    EXPECT_EQ(axis.controller.on, 0);
}

/// Two programs of different task classes, the more urgent one in the middle of the other's work.
TEST_F(MotionBlocks, TwoTasksShareAnAxis)
{
    // The copy is made before either block has run, so it takes over the inputs of move but no
    // work in progress.
    MC_MoveAbsolute_typ other = move;
    other.Position = -3000;
    use(move, 3);
    use(other, 1);
    for (int i = 0; i < 10; ++i) {
        move.Execute = other.Execute = true;
        plc.run(60ms);
        EXPECT_FALSE(move.Error || other.Error) << move.ErrorID << " " << other.ErrorID;
        // Both start in the same 60 ms. The later one takes the axis over, so exactly one is
        // aborted, and which one is left open.
        EXPECT_EQ(move.CommandAborted + other.CommandAborted, 1);
        move.Execute = other.Execute = false;
        // Both blocks must see Execute low in their own task class before the next round.
        plc.run(60ms);
    }
    EXPECT_TRUE(plc.run_until([&] { return axis.movement.subject == 0; }, 20s));
    plc.run(30ms);
    EXPECT_EQ(state(), plcopen_state::standstill);
    // Either target is right, since the order in which the two tasks took the axis is not fixed.
    EXPECT_TRUE(axis.status.position == 5000 || axis.status.position == -3000) << axis.status.position;
}

TEST_F(MotionBlocks, CyclicReadFollowsThePosition)
{
    int32_t position = 0;
    MC_KQ_CyclicRead_typ read{
        .Axis = &axis, .ParID = 111, .DataAddress = &position, .DataType = any_data_type, .Enable = true};
    use(read);
    use(move);
    ASSERT_TRUE(plc.run_until([&] { return read.Valid; }, 2s)) << read.ErrorID;
    move.Position = 300;
    move.Execute = true;
    ASSERT_TRUE(done(move));
    // The value is read cyclically and may lag behind the block that reports the end of the
    // movement.
    plc.run(10ms);
    EXPECT_EQ(position, 300);
    MC_KQ_CyclicRead_typ unknown{.Axis = &axis,
                                 .ParID = 277, // the emulated drive has no torque
                                 .DataAddress = &position,
                                 .DataType = any_data_type,
                                 .Enable = true};
    use(unknown);
    EXPECT_TRUE(plc.run_until([&] { return unknown.Error; }, 2s));
    EXPECT_EQ(unknown.ErrorID, 29217);
}

class AxisWithInputs : public MotionBlocks
{
protected:
    AxisWithInputs()
        : MotionBlocks({.parameters = [](DRX40AXIS_typ& start) {
              // Between the targets of the tests: 5000 can be reached, 7000 is refused. The inputs
              // must allow forcing, or the trigger test could not set one by hand.
              start.limits.sw_end_pos = 6000;
              for (uint16_t& setting : start.digital_inputs.setting)
                  setting = input_setting::force_allowed;
          }})
    {}
};

TEST_F(AxisWithInputs, RefusedTargetEndsWithAReset)
{
    MC_Reset_typ reset{.Axis = &axis};
    use(move);
    use(reset);
    move.Position = 7000;
    move.Execute = true;
    EXPECT_FALSE(done(move));
    // The block gives the same 29217 as for a parameter that cannot be read; the reason itself is
    // in axis.message.shown.
    EXPECT_EQ(move.ErrorID, 29217);
    EXPECT_EQ(axis.message.shown.number, error::target_beyond_positive_sw_end);
    EXPECT_EQ(axis.message.fb_errors, 1);
    reset.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return reset.Done; }, 5s));
    // One reset clears both counts, the errors of the drive and those of the function blocks.
    EXPECT_EQ(axis.message.errors + axis.message.fb_errors, 0);

    move_to(500);
}

TEST_F(AxisWithInputs, TriggerEndsAMovement)
{
    // Braking from 1000 at 20'000 takes 1000 * 1000 / (2 * 20'000) = 25 units, so the axis can
    // stop well within the 200 units after the trigger.
    MC_KQ_MoveAbsoluteTriggStop_typ to_trigger{
        .Axis = &axis,
        .TriggerInput = {.EventSource = trigger_source::trigger1, .Edge = 0},
        .Position = 5000,
        .Velocity = 1000,
        .Acceleration = 20'000,
        .Deceleration = 20'000,
        .TriggerDistance = 200,
        .Execute = true};
    use(to_trigger);
    plc.run(1s);
    ASSERT_TRUE(to_trigger.Busy) << to_trigger.ErrorID;
    // The value alone does nothing; the force action below passes it on.
    axis.digital_inputs.force[3] = 1;
    nc_object* object = axis.head.nc_object;
    EXPECT_EQ(object->action_table->ncaction_hw(object, ncDIG_IN, ncFORCE), 0);
    const int at_trigger = axis.status.position;
    ASSERT_TRUE(done(to_trigger)) << to_trigger.ErrorID;
    // The position was read close to the trigger and not exactly at it; at a speed of 1000 the
    // tolerance of 20 units is 20 ms of travel.
    EXPECT_NEAR(axis.status.position, at_trigger + 200, 20);
}

class PeriodicAxis : public MotionBlocks
{
protected:
    PeriodicAxis() : MotionBlocks({.attributes = R"(PLCopen_ModPos="3600,10")"}) {}
};

TEST_F(PeriodicAxis, TakesTheWayThatIsAskedFor)
{
    // With a factor of 10 and a period of 3600, each target is the position times 10, give or take
    // whole periods. From 100, position 300 could be 3000 or -600, and direction 3 takes the
    // nearer -600. Asking for it again with direction 0 adds no turn. Then 299 is only 10 units
    // back, but direction 0 must go forwards to 2990.
    struct
    {
        float position;
        uint8_t direction;
        int target;
    } const moves[] = {{350, 1, -100}, {10, 0, 100}, {300, 3, -600}, {300, 0, -600}, {299, 0, 2990}};
    MC_ReadActualPosition_typ actual{.Axis = &axis, .Enable = true};
    use(move);
    use(actual);
    for (const auto& m : moves) {
        SCOPED_TRACE(m.target);
        move.Direction = m.direction;
        // A failed assertion inside move_to() leaves only that method; the macro ends the test as
        // well, because each target depends on the one before.
        ASSERT_NO_FATAL_FAILURE(move_to(m.position));
        plc.run(10ms);
        EXPECT_EQ(axis.status.position, m.target);
        // The block folds the position back into the period: -100 units read as 350, not as -10.
        EXPECT_FLOAT_EQ(actual.Position, m.position);
        EXPECT_TRUE(actual.Valid);
    }
}

class VirtualAxis : public MotionBlocks
{
protected:
    VirtualAxis() : MotionBlocks({.type = ncV_AXIS}) {}
};

TEST_F(VirtualAxis, MovesLikeARealOne)
{
    MC_MoveAdditive_typ further{
        .Axis = &axis, .Distance = 250, .Velocity = 1000, .Acceleration = 2000, .Deceleration = 2000};
    use(move);
    use(further);
    use(stop);
    move.Position = 1000;
    move.Execute = true;
    plc.run(500ms);
    further.Execute = true; // counts from the target
    EXPECT_TRUE(done(further)) << further.ErrorID;
    EXPECT_TRUE(move.CommandAborted);
    plc.run(5ms);
    // 1000 + 250: the distance is added to the target of the aborted move, not to the position at
    // which it was taken over.
    EXPECT_EQ(axis.status.position, 1250);

    move.Execute = false;
    plc.cycles(2, 2);
    move.Position = 9000;
    move.Execute = true;
    plc.run(1s);
    stop.Execute = true;
    EXPECT_TRUE(done(stop)) << stop.ErrorID;
    stop.Execute = false;
    plc.run(10ms);
    EXPECT_EQ(state(), plcopen_state::standstill);
    power.Enable = false;
    EXPECT_TRUE(plc.run_until([&] { return axis.controller.on == 0; }, 5s));
}

} // namespace
