// Emulated axes that are moved with two buttons.

#include "homed_axis.h"
#include "parameter_lists.h"
#include "parid_access.h"

#include "parameter_ids.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <gtest/gtest.h>
#include <utility>

using namespace bench;

namespace
{

// Presses and releases the buttons of the jog blocks and checks how the axis moves and what the
// blocks report. jog_block() prepares a block; use() has it called regularly from then on, so a
// test just changes its inputs. Where a test is about a block that is no longer called, it uses
// plc.program() and end_program(), or single calls with in_cycle(). The derived fixtures run the
// same blocks on a virtual axis and on one with a period.
class JogTest : public HomedAxis
{
protected:
    using HomedAxis::HomedAxis;

    // The sign counts: a negative jog needs a negative speed. It returns as soon as the speed is
    // within 1, so a test that waits for 0 lets some more time pass before it looks at the state.
    bool reaches_speed(float speed)
    {
        return plc.run_until([&] { return std::fabs(axis.status.speed - speed) < 1; }, 10s);
    }
    /// The jog waits for the answer to another block's request while `change` runs.
    void behind_a_request(const std::function<void()>& change)
    {
        int32_t position = 0;
        MC_KQ_ReadParID_typ reader{.Axis = &axis,
                                   .ParID = parid::position_controller_set_position,
                                   .DataAddress = &position,
                                   .DataType = any_data_type,
                                   .Execute = true};
        // The first call sends the request, and the reader is not called again until the change
        // has been made. The loop must run until Busy falls, because the answer is written to a
        // local variable.
        plc.in_cycle(2, [&] { plc.call(reader); });
        change();
        plc.cycles(1, 2);
        while (reader.Busy)
            plc.in_cycle(2, [&] { plc.call(reader); });
    }
    template <class Block>
    static Block jog_block(DRX40AXIS_typ& axis)
    {
        // All other inputs begin at zero: no button is pressed and both limits and the target are
        // 0, so a test has to set the ones it needs. From 0 to 500 at 5000 takes 0.1 s.
        Block block = {};
        block.Axis = &axis;
        block.Velocity = 500;
        block.Acceleration = block.Deceleration = 5000;
        block.Enable = true;
        return block;
    }

    MC_Halt_typ halt{.Axis = &axis, .Deceleration = 5000};
};

TEST_F(JogTest, RunsWhileAButtonIsHeld)
{
    auto jog = jog_block<MC_KQ_JogVelocity_typ>(axis);
    use(jog);
    plc.run(20ms);
    EXPECT_TRUE(jog.Ready && jog.Busy && !jog.Jogging);

    jog.JogNegative = true;
    EXPECT_TRUE(reaches_speed(-500));
    EXPECT_TRUE(jog.Jogging);
    EXPECT_EQ(state(), plcopen_state::continuous_motion);
    // A new velocity counts at once, without the button being released.
    jog.Velocity = 300;
    EXPECT_TRUE(reaches_speed(-300));
    jog.JogPositive = true; // both
    EXPECT_TRUE(reaches_speed(0));
    plc.run(20ms);
    EXPECT_FALSE(jog.Jogging);
    EXPECT_EQ(state(), plcopen_state::standstill);
    // Two buttons cancel each other; with one released, the other takes effect although it was not
    // pressed again.
    jog.JogNegative = false;
    EXPECT_TRUE(reaches_speed(300));
    jog.JogPositive = false;
    // From 300 at 5000 the axis needs 60 ms to stop, so after 30 ms it still has about half its
    // speed when the button returns.
    plc.run(30ms); // still running out
    jog.JogPositive = true;
    EXPECT_TRUE(reaches_speed(300));
    jog.Enable = false;
    EXPECT_TRUE(reaches_speed(0));
    plc.run(20ms);
    EXPECT_FALSE(jog.Ready || jog.Busy || jog.Error);
}

/// As in IF manual_mode THEN jog(JogPositive := button) END_IF: the mode is left while the button is held.
TEST_F(JogTest, HaltsWhenItIsNoLongerCalled)
{
    // Takes the block by value, so each kind of jog block brings its own state.
    const auto leave = [&](auto jog) {
        jog.JogPositive = true;
        jog.Deceleration = 1000;
        for (int call = 0; call < 10; ++call) { // as seldom as in the slowest task class
            plc.in_cycle(2, [&] { plc.call(jog); });
            plc.run(900ms);
        }
        EXPECT_NEAR(axis.status.speed, 500, 1);
        // The last call is 900 ms old here and the block is given up after about 1 s. At 1200 ms
        // the axis has thus braked for 200 ms at 1000, which takes it from 500 to 300.
        plc.run(300ms);
        EXPECT_NEAR(axis.status.speed, 300, 20) << "it halts with the ramp of the jog";
        plc.run(1500ms);
        EXPECT_EQ(axis.status.speed, 0);
        EXPECT_EQ(state(), plcopen_state::standstill);

        plc.in_cycle(2, [&] { plc.call(jog); });
        // The next call tells that the jog was ended from outside. A button that is still held
        // does not start it again.
        EXPECT_TRUE(jog.CommandAborted) << "error " << jog.ErrorID;
        for (int call = 0; call < 10; ++call) // the button is still held
            plc.in_cycle(2, [&] { plc.call(jog); });
        EXPECT_EQ(axis.status.speed, 0);
    };
    leave(jog_block<MC_KQ_JogVelocity_typ>(axis));
    auto limited = jog_block<MC_KQ_JogLimitPosition_typ>(axis);
    limited.LastPosition = 1'000'000;
    leave(limited);

    auto braking = jog_block<MC_KQ_JogVelocity_typ>(axis);
    braking.Deceleration = 1000;
    const int program = plc.program(2, [&] { plc.call(braking); });
    braking.JogPositive = true;
    ASSERT_TRUE(reaches_speed(500));
    braking.JogPositive = false;
    plc.run(100ms);
    // Here the block is abandoned while it brakes: 100 ms after the release the speed is about
    // 400, and the axis must still reach standstill.
    plc.end_program(program);
    plc.run(2500ms);
    EXPECT_EQ(axis.status.speed, 0);
    EXPECT_EQ(state(), plcopen_state::standstill);

    auto once = jog_block<MC_KQ_JogVelocity_typ>(axis); // a tap on the button; the block keeps the list lock
    once.JogPositive = true;
    plc.in_cycle(2, [&] { plc.call(once); });
    ASSERT_TRUE(reaches_speed(500));
    plc.run(1200ms);
    EXPECT_EQ(axis.status.speed, 0);
    plc.run(1500ms);
    EXPECT_EQ(state(), plcopen_state::standstill);
}

/// The second one has claimed the axis for a moment.
TEST_F(JogTest, HaltsWhenItIsNoLongerCalledAlsoBehindAnotherOneThatHasBeenRefused)
{
    auto jog = jog_block<MC_KQ_JogVelocity_typ>(axis);
    const int program = plc.program(2, [&] { plc.call(jog); });
    jog.JogPositive = true;
    ASSERT_TRUE(reaches_speed(500));
    // From here on the running jog is no longer called, but the second block arrives before it is
    // halted for that.
    plc.end_program(program);

    auto refused = jog_block<MC_KQ_JogLimitPosition_typ>(axis);
    // Out of reach, so the command is refused. The refusal alone must not change the speed, nor
    // may it keep the first jog from being halted when its time is over.
    refused.LastPosition = 1e9F;
    refused.JogPositive = true;
    use(refused);
    EXPECT_TRUE(plc.run_until([&] { return refused.Error; }, 100ms));
    EXPECT_EQ(refused.ErrorID, 29217);
    EXPECT_NEAR(axis.status.speed, 500, 1);
    plc.run(1500ms);
    EXPECT_EQ(axis.status.speed, 0);
}

/// A program may well wait for a second, too, before it starts its movement.
TEST_F(JogTest, GivesWayToACommandThatComesWhenItIsHaltedForItsProgram)
{
    move.Velocity = 1000;
    use(move);
    // The halt comes about a second after the last call. Steps of 2 ms from 990 to 1028 let the
    // new command arrive before, during and after it.
    for (int delay = 990; delay < 1030; delay += 2) {
        auto jog = jog_block<MC_KQ_JogVelocity_typ>(axis);
        const int program = plc.program(2, [&] { plc.call(jog); });
        jog.JogPositive = true;
        ASSERT_TRUE(reaches_speed(500));
        plc.end_program(program);
        plc.run(Usec(delay * 1000));
        // The later command must win in each case, so the axis ends at 0 and is not stopped on its
        // way there.
        move_to(0);
        plc.run(20ms);
        EXPECT_EQ(axis.status.position, 0) << delay;
    }
}

TEST_F(JogTest, FollowsItsButtonsAfterAnotherCommandHasBeenRefused)
{
    auto jog = jog_block<MC_KQ_JogVelocity_typ>(axis);
    use(jog);
    use(move);
    jog.JogPositive = true;
    ASSERT_TRUE(reaches_speed(500));
    // The target is refused, so the jog keeps the axis and has to obey the buttons as before.
    move.Position = 1e9F;
    move.Execute = true;
    EXPECT_FALSE(done(move));
    EXPECT_EQ(move.ErrorID, 29217);
    EXPECT_TRUE(jog.Jogging);
    std::swap(jog.JogPositive, jog.JogNegative);
    EXPECT_TRUE(reaches_speed(-500));
}

/// As when its program has left a step of its sequence. Its list keeps the others waiting for 5 s.
TEST_F(JogTest, FollowsItsButtonsAfterAnotherCommandHasBeenGivenUp)
{
    auto jog = jog_block<MC_KQ_JogVelocity_typ>(axis);
    use(jog);
    for (const float target : {1e9F, 5000.0F}) { // the drive refuses the first one
        jog.JogPositive = true;
        ASSERT_TRUE(reaches_speed(500));
        // A copy that is called just once: it gives its command and then never looks at the
        // answer.
        MC_MoveAbsolute_typ left = move;
        left.Position = target;
        left.Execute = true;
        plc.in_cycle(2, [&] { plc.call(left); });
        std::swap(jog.JogPositive, jog.JogNegative);
        plc.run(6s);
        // After 6 s the lock of the abandoned list is over. If the drive refused the target, the
        // jog follows the reversed buttons with -500; if it took it, the jog was aborted and the
        // axis stands.
        EXPECT_NEAR(axis.status.speed, target == 1e9F ? -500 : 0, 0.1);
        EXPECT_EQ(jog.CommandAborted, target != 1e9F);
        // Both buttons are released and the axis comes to rest, so the next pass begins like the
        // first.
        jog.JogPositive = jog.JogNegative = false;
        plc.run(1s);
    }
}

/// The speed changes again while the jog waits for its turn, and once more while its list is on its way.
TEST_F(JogTest, RunsAtTheSpeedThatWasGivenLast)
{
    auto jog = jog_block<MC_KQ_JogVelocity_typ>(axis);
    use(jog);
    jog.JogPositive = true;
    // Each pass moves the last change by one more cycle, so that it meets the list of the jog at
    // different stages of its way.
    for (int pause = 0; pause < 8; ++pause) {
        jog.Velocity = 500;
        ASSERT_TRUE(reaches_speed(500));
        plc.run(20ms);
        // While the jog waits, its velocity goes to 300 and back to 500. The 300 that follows must
        // not be lost against the value that was put into the list before.
        behind_a_request([&] {
            jog.Velocity = 300;
            plc.cycles(1, 2);
            jog.Velocity = 500;
        });
        plc.cycles(pause, 2);
        jog.Velocity = 300;
        plc.run(100ms);
        EXPECT_NEAR(axis.status.speed, 300, 1) << pause;
    }
}

TEST_F(JogTest, SetsOffTowardsTheButtonThatIsHeldWhenItsTurnComes)
{
    auto jog = jog_block<MC_KQ_JogVelocity_typ>(axis);
    float slowest = 0;
    use(jog);
    // Keeps the lowest speed of all cycles. A start in the wrong direction would leave a negative
    // value here even if the axis turned round at once.
    plc.program(1, [&] { slowest = std::min(slowest, axis.status.speed); });
    behind_a_request([&] {
        // The negative button is held for a cycle while the jog cannot send anything yet, so by
        // its turn just the positive one counts.
        jog.JogNegative = true;
        plc.cycles(1, 2);
        jog.JogNegative = false;
        jog.JogPositive = true;
    });
    EXPECT_TRUE(reaches_speed(500));
    EXPECT_EQ(slowest, 0);
}

TEST_F(JogTest, AnotherBlockTakesTheAxis)
{
    auto jog = jog_block<MC_KQ_JogVelocity_typ>(axis);
    use(jog);
    use(halt);
    jog.JogPositive = true;
    ASSERT_TRUE(reaches_speed(500));
    halt.Execute = true;
    EXPECT_TRUE(plc.run_until([&] { return halt.Done; }, 5s));
    EXPECT_TRUE(jog.CommandAborted);
    EXPECT_FALSE(jog.Jogging || jog.Ready || jog.Busy);
    plc.run(50ms);
    EXPECT_EQ(axis.status.speed, 0); // though the button is still held
    // After another block has taken the axis, Enable has to fall and rise again before the held
    // button moves it.
    jog.Enable = false;
    plc.run(20ms);
    EXPECT_FALSE(jog.CommandAborted);
    jog.Enable = true;
    EXPECT_TRUE(reaches_speed(500));
}

TEST_F(JogTest, AnAxisInMotionIsHaltedBeforeTheBlockFails)
{
    auto jog = jog_block<MC_KQ_JogVelocity_typ>(axis);
    use(jog);
    jog.JogPositive = true;
    ASSERT_TRUE(reaches_speed(500));
    // Not a number, given while the axis moves. The block may report the error just when the axis
    // stands, so the speed is 0 at the moment Error is seen.
    jog.Velocity = std::nanf("");
    EXPECT_TRUE(plc.run_until([&] { return jog.Error; }, 5s));
    EXPECT_EQ(jog.ErrorID, 29217);
    EXPECT_EQ(axis.status.speed, 0);
    EXPECT_EQ(state(), plcopen_state::standstill);
}

TEST_F(JogTest, NeedsAnAxisThatIsSwitchedOn)
{
    power.Enable = false;
    plc.run(1s);
    auto jog = jog_block<MC_KQ_JogVelocity_typ>(axis);
    use(jog);
    plc.run(20ms);
    // A missing power supply is no error as long as no button is pressed; the block is merely not
    // ready.
    EXPECT_FALSE(jog.Ready || jog.Error);
    jog.JogPositive = true;
    plc.run(20ms);
    EXPECT_EQ(jog.ErrorID, 29238);
}

TEST_F(JogTest, StopsAtItsLimits)
{
    auto jog = jog_block<MC_KQ_JogLimitPosition_typ>(axis);
    // The axis begins below both limits. The negative button would lead further away and is
    // refused, while the positive one leads into the range and is allowed.
    jog.FirstPosition = 200;
    jog.LastPosition = 400;
    use(jog);
    jog.JogNegative = true; // away from both
    plc.run(50ms);
    EXPECT_EQ(jog.ErrorID, 29217);
    jog.Enable = jog.JogNegative = false;
    plc.run(20ms);

    jog.Enable = jog.JogPositive = true;
    EXPECT_TRUE(plc.run_until([&] { return jog.LimitReached; }, 5s)) << jog.ErrorID;
    EXPECT_EQ(axis.status.position, 400);
    EXPECT_FALSE(jog.Jogging);
    EXPECT_EQ(state(), plcopen_state::standstill);
    // LimitReached belongs to the button that is held and falls with it.
    jog.JogPositive = false;
    plc.run(20ms);
    EXPECT_FALSE(jog.LimitReached);
    jog.JogNegative = true;
    EXPECT_TRUE(plc.run_until([&] { return jog.LimitReached; }, 5s)) << jog.ErrorID;
    EXPECT_EQ(axis.status.position, 200);

    // Now the first limit is 400 and the last 200. The block finds this when Enable rises, even
    // without a button.
    std::swap(jog.FirstPosition, jog.LastPosition);
    jog.Enable = false;
    plc.run(20ms);
    jog.Enable = true;
    plc.run(20ms);
    EXPECT_EQ(jog.ErrorID, 29217);
    // This axis has no period; the same block works in PeriodicJogTest.
    auto to_target = jog_block<MC_KQ_JogTargetPosition_typ>(axis);
    use(to_target);
    plc.run(20ms);
    EXPECT_EQ(to_target.ErrorID, 29278);
}

TEST_F(JogTest, TakesItsPositionsAlsoWhenEnableComesBackWhileTheAxisBrakes)
{
    auto jog = jog_block<MC_KQ_JogLimitPosition_typ>(axis);
    jog.LastPosition = 3000;
    jog.Deceleration = 1000;
    use(jog);
    jog.JogPositive = true;
    ASSERT_TRUE(reaches_speed(500));
    jog.Enable = false;
    // The ramp from 500 at 1000 takes 0.5 s, so the axis still has a speed of about 400 when
    // Enable comes back. The new limit must be taken all the same.
    plc.run(100ms);
    jog.LastPosition = 1000;
    jog.Enable = true;
    EXPECT_TRUE(plc.run_until([&] { return jog.LimitReached; }, 10s)) << jog.ErrorID;
    EXPECT_EQ(axis.status.position, 1000);
}

class VirtualJogTest : public JogTest
{
protected:
    VirtualJogTest() : JogTest({.type = ncV_AXIS}) {}
};

TEST_F(VirtualJogTest, RunsAndStopsLikeARealOne)
{
    auto jog = jog_block<MC_KQ_JogLimitPosition_typ>(axis);
    jog.FirstPosition = -1000;
    jog.LastPosition = 1000;
    use(jog);
    jog.JogNegative = true;
    EXPECT_TRUE(reaches_speed(-500)) << jog.ErrorID;
    jog.JogNegative = false;
    EXPECT_TRUE(reaches_speed(0));
    // The button is released before the limit, so the axis stops short of it and can then go the
    // other way.
    EXPECT_GT(axis.status.position, -1000);
    jog.JogPositive = true;
    EXPECT_TRUE(plc.run_until([&] { return jog.LimitReached; }, 10s)) << jog.ErrorID;
    EXPECT_EQ(axis.status.position, 1000);
}

class PeriodicJogTest : public JogTest
{
protected:
    PeriodicJogTest() : JogTest({.attributes = R"(PLCopen_ModPos="1000,1")"}) {}
};

TEST_F(PeriodicJogTest, LimitsHoldInEveryPeriod)
{
    auto jog = jog_block<MC_KQ_JogLimitPosition_typ>(axis);
    jog.FirstPosition = -100;
    jog.LastPosition = 2300;
    jog.Acceleration = jog.Deceleration = 1000; // slow enough to stop in the period behind
    use(jog);
    jog.JogPositive = true;
    // At 900, 1350, 1800 and 2250 the velocity is raised by 100, so the way to the limit is worked
    // out anew in different periods. At 800 the axis needs 320 to stop, so it is already braking
    // when the last change comes.
    for (int position = 900; position < 2300; position += 450) {
        ASSERT_TRUE(plc.run_until([&] { return axis.status.position > position; }, 10s)) << jog.ErrorID;
        jog.Velocity += 100;
    }
    EXPECT_TRUE(plc.run_until([&] { return jog.LimitReached; }, 10s)) << jog.ErrorID;
    EXPECT_EQ(axis.status.position, 2300);
    jog.JogPositive = false;
    jog.JogNegative = true;
    // Gives LimitReached time to fall, otherwise the wait would end with the result of the other
    // direction.
    plc.run(100ms);
    EXPECT_TRUE(plc.run_until([&] { return jog.LimitReached; }, 10s)) << jog.ErrorID;
    EXPECT_EQ(axis.status.position, -100);
}

TEST_F(PeriodicJogTest, LimitsFollowTheAxisToANewPositionAndToNewUnits)
{
    auto jog = jog_block<MC_KQ_JogLimitPosition_typ>(axis);
    jog.FirstPosition = 100;
    jog.LastPosition = 400;
    // Execute is taken back for some cycles first, as the block needs a rising edge for each new
    // position.
    const auto home_at = [&](float position) {
        home.Execute = false;
        plc.run(10ms);
        home.Position = position;
        home.Execute = true;
        ASSERT_TRUE(done(home)) << home.ErrorID;
        plc.run(20ms);
    };
    home_at(3200); // as after three turns
    use(jog);
    plc.run(20ms);
    // 3200 and 200 are the same place within a period of 1000, but the running position is now
    // 200. The limit must follow and lie at 400, not three periods further on.
    home_at(200);
    jog.JogPositive = true;
    EXPECT_TRUE(plc.run_until([&] { return jog.LimitReached; }, 10s)) << jog.ErrorID;
    EXPECT_EQ(axis.status.position, 400);
    jog.JogPositive = false;

    // With factor 2 the same place has twice the number, so the limit of 400 is found at 800.
    MC_KQ_InitModPos_typ units{.Axis = &axis, .Period = 2000, .Factor = 2};
    use(units);
    plc.run(20ms);
    units.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return units.Done; }, 1s)) << units.ErrorID;
    jog.JogPositive = true;
    plc.run(20ms);
    EXPECT_TRUE(plc.run_until([&] { return jog.LimitReached; }, 10s)) << jog.ErrorID;
    EXPECT_EQ(axis.status.position, 800);
}

/// The position is set a few cycles behind the button, so that both blocks have seen an axis that stands.
TEST_F(PeriodicJogTest, AnAxisThatSetsOffIsGivenNoOtherPosition)
{
    auto jog = jog_block<MC_KQ_JogLimitPosition_typ>(axis);
    jog.FirstPosition = 100;
    jog.LastPosition = 400;
    MC_ReadActualPosition_typ actual{.Axis = &axis, .Enable = true};
    use(jog);
    use(actual);
    home.HomingMode = home_mode::set_position;
    // Setting the position may come just before the axis starts or be too late, depending on the
    // delay. In both cases the position shown at the limit must be 400; one that changed during
    // the movement would give another value.
    for (int delay = 0; delay < 4; ++delay) {
        SCOPED_TRACE(delay);
        home.Execute = false;
        home.Position = 250;
        plc.run(20ms);
        jog.JogPositive = true;
        plc.cycles(delay, 2);
        home.Execute = true;
        EXPECT_TRUE(plc.run_until([&] { return jog.LimitReached; }, 10s)) << jog.ErrorID;
        plc.run(20ms);
        EXPECT_EQ(actual.Position, 400) << "the position was set: " << home.Done;
        // Goes back to the other limit, so the next pass again begins with an axis that stands.
        std::swap(jog.JogPositive, jog.JogNegative);
        plc.run(20ms);
        EXPECT_TRUE(plc.run_until([&] { return jog.LimitReached; }, 10s)) << jog.ErrorID;
        jog.JogNegative = false;
    }
}

TEST_F(PeriodicJogTest, GoesToATargetInTheDirectionOfTheButton)
{
    auto jog = jog_block<MC_KQ_JogTargetPosition_typ>(axis);
    MC_ReadActualPosition_typ actual{.Axis = &axis, .Enable = true};
    jog.TargetPosition = 300;
    use(jog);
    use(actual);
    jog.JogNegative = true;
    EXPECT_TRUE(reaches_speed(-500));
    EXPECT_FALSE(jog.MovingToTarget);
    // The axis keeps its direction and meets 300 from above, in a period below zero. There the
    // running position is negative, such as -700, while the block for the actual position shows
    // 300.
    jog.GoToTarget = true;
    EXPECT_TRUE(plc.run_until([&] { return jog.MovingToTarget; }, 1s));
    EXPECT_TRUE(plc.run_until([&] { return jog.TargetReached; }, 10s)) << jog.ErrorID;
    EXPECT_FALSE(jog.MovingToTarget || jog.Jogging);
    plc.run(10ms);
    EXPECT_EQ(actual.Position, 300);
    EXPECT_LT(axis.status.position, 0);
    jog.GoToTarget = false; // runs on
    // The negative button is still held, so the jog resumes once the target is withdrawn.
    EXPECT_TRUE(reaches_speed(-500));
    EXPECT_FALSE(jog.TargetReached);

    jog.Enable = false;
    EXPECT_TRUE(reaches_speed(0));
    plc.run(20ms);
    // Positions in a period of 1000 stay below 1000, so this target is refused when Enable rises.
    jog.TargetPosition = 1000;
    jog.Enable = true;
    plc.run(20ms);
    EXPECT_EQ(jog.ErrorID, 29225);
}

TEST_F(PeriodicJogTest, PositionIsSetWithoutAHoming)
{
    MC_ReadActualPosition_typ actual{.Axis = &axis, .Enable = true};
    auto jog = jog_block<MC_KQ_JogTargetPosition_typ>(axis);
    jog.TargetPosition = 50;
    use(actual);
    use(jog);
    home.Execute = false;
    plc.run(20ms);
    home.HomingMode = home_mode::set_position;
    home.Position = 900;
    home.Execute = true;
    EXPECT_TRUE(plc.run_until([&] { return home.Done; }, 1s)) << home.ErrorID;
    plc.run(20ms);
    EXPECT_EQ(actual.Position, 900);
    // The running position stays at 0; setting the position moves just the place within the
    // period.
    EXPECT_EQ(axis.status.position, 0);
    jog.GoToTarget = jog.JogPositive = true; // the drive knows it too
    EXPECT_TRUE(plc.run_until([&] { return jog.TargetReached; }, 5s)) << jog.ErrorID;
    // From 900 forwards to 50 the way is 100 to the end of the period and 50 beyond it, so the
    // running position goes from 0 to 150.
    EXPECT_EQ(axis.status.position, 150);
}

} // namespace
