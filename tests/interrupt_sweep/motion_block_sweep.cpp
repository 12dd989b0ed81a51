// Two task classes command the same axis, and the more urgent one comes in between any two steps of the other's call.

#include "homed_axis.h"

#include "actions.h"
#include "nc_object.h"
#include "steps.h"

using namespace bench;

namespace
{

/// The parameter: how many calls of the slow block have passed before the one that is interrupted.
class InterruptSweep : public HomedAxis, public testing::WithParamInterface<int>
{
protected:
    void SetUp() override
    {
        // The base goes first, since the next line asks the controller for a function of the
        // loaded library.
        HomedAxis::SetUp();
        const void* module = plc.function<void>("DRX40_MC", MC_Power_typ::exported_name);
        library.emplace("Test", std::vector{module});
    }

    // Optional, because the address it is built from can be asked for only after the base has been
    // set up.
    std::optional<sweep::Steps> library;
};

// The slow move goes to the full target and the urgent one to half of it, so the place where the
// axis comes to rest tells which of them has moved it. Either may win, depending on the step at
// which the urgent call comes in; the outputs of both blocks and the axis have to agree on the
// winner.
TEST_P(InterruptSweep, TwoMovesOfOneAxisNeverMixUp)
{
    MC_MoveAbsolute_typ slow{.Axis = &axis, .Velocity = 1000, .Acceleration = 50'000, .Deceleration = 50'000};
    MC_MoveAbsolute_typ urgent = slow;
    float target = 100;
    int urgent_won = 0;
    const auto call_both = [&] {
        plc.call(urgent);
        plc.call(slow);
    };
    const auto ended = [](const MC_MoveAbsolute_typ& move) {
        return move.Done || move.CommandAborted || move.Error;
    };
    const int steps = library->interrupt(
        [&] {
            // Both blocks have to see Execute low in a call, or setting it again would be no
            // rising edge.
            slow.Execute = urgent.Execute = false;
            call_both();
            // The sign changes with each trial, so neither target is where the axis already
            // stands: after -100 or -50 come 100 and 50. The longest way is 200, which takes about
            // 0.22 s and fits well into the 2 s below.
            target = -target;
            slow.Position = target;
            urgent.Position = target / 2;
            slow.Execute = urgent.Execute = true;
            // The urgent block is left out here, so its first call with the new Execute is the one
            // that interrupts. With 0 the slow block is interrupted in the call that sees the
            // rising edge, with 3 in the fourth call.
            for (int i = 0; i < GetParam(); ++i) {
                plc.call(slow);
                plc.run(1ms);
            }
        },
        [&] { plc.call(slow); }, [&] { plc.call(urgent); },
        [&] {
            const bool both_ended = plc.run_until(
                [&] {
                    call_both();
                    return ended(slow) && ended(urgent);
                },
                2s);
            urgent_won += urgent.Done;
            // One of the two reaches its own target; the other one knows that it was replaced.
            ASSERT_TRUE(both_ended);
            ASSERT_FALSE(slow.Error || urgent.Error) << slow.ErrorID << ", " << urgent.ErrorID;
            // Two Done would mean that a replaced move has not noticed it, and none that neither
            // has carried out its command.
            ASSERT_NE(slow.Done, urgent.Done);
            const MC_MoveAbsolute_typ& winner = slow.Done ? slow : urgent;
            // The targets are 50 apart, so a tolerance of 1 cannot take one for the other.
            ASSERT_NEAR(axis.status.position, winner.Position, 1);
        });
    std::printf("%d steps, the urgent move won %d times\n", steps, urgent_won);
}

TEST_P(InterruptSweep, JoggedAxisHasOneMaster)
{
    MC_KQ_JogVelocity_typ jog{
        .Axis = &axis, .Velocity = 1000, .Acceleration = 50'000, .Deceleration = 50'000};
    MC_MoveAbsolute_typ move{
        .Axis = &axis, .Position = 50, .Velocity = 1000, .Acceleration = 50'000, .Deceleration = 50'000};
    const auto run = [&](auto condition) {
        return plc.run_until(
            [&] {
                plc.call(move);
                plc.call(jog);
                return condition();
            },
            2s);
    };
    int jog_won = 0;
    const int steps = library->interrupt(
        [&] {
            jog.Enable = jog.JogPositive = move.Execute = false;
            ASSERT_TRUE(run([&] { return axis.status.speed == 0 && !jog.Busy && !move.Busy; }));
            // The jog block gets a call with Enable alone, so JogPositive rises on a block that is
            // already enabled.
            jog.Enable = true;
            plc.call(jog);
            jog.JogPositive = move.Execute = true;
            for (int i = 0; i < GetParam(); ++i) {
                plc.call(jog);
                plc.run(1ms);
            }
        },
        [&] { plc.call(jog); }, [&] { plc.call(move); },
        [&] {
            // The loser's CommandAborted decides what to wait for. As long as neither block shows
            // it, the condition stays false; if both did, the move would never get to Done and the
            // time would run out.
            const bool settled = run([&] { return jog.CommandAborted ? move.Done : move.CommandAborted; });
            jog_won += move.CommandAborted;
            ASSERT_TRUE(settled) << jog.ErrorID << " " << move.ErrorID;
            ASSERT_FALSE(jog.Error || move.Error);
            if (jog.CommandAborted) {
                ASSERT_NEAR(axis.status.position, move.Position, 1);
            }
            // A jog block that has won would go on moving the axis, so the button is released and
            // the axis comes to rest before the next trial.
            jog.JogPositive = false;
            ASSERT_TRUE(run([&] { return axis.status.speed == 0 && !jog.Jogging; }));
        });
    std::printf("%d steps, the jog block won %d times\n", steps, jog_won);
}

/// A stop may come at any moment of a movement's start: nothing moves from then on.
TEST_P(InterruptSweep, StoppedAxisStaysWhereItIs)
{
    MC_MoveAbsolute_typ move{.Axis = &axis, .Velocity = 1000, .Acceleration = 50'000, .Deceleration = 50'000};
    MC_Stop_typ stop{.Axis = &axis, .Deceleration = 50'000};
    // Far enough that the move cannot end by itself: 3000 at a velocity of 1000 takes 3 s, while a
    // trial watches for little more than 1 s. The changing sign keeps the axis from creeping away
    // over many trials.
    float target = 3000;
    const auto run = [&](auto condition, Usec limit) {
        return plc.run_until(
            [&] {
                plc.call(stop);
                plc.call(move);
                return condition();
            },
            limit);
    };
    library->interrupt(
        [&] {
            stop.Execute = move.Execute = false;
            ASSERT_TRUE(run([&] { return !stop.Busy && !move.Busy; }, 1s));
            move.Position = target = -target;
            move.Execute = true;
            for (int i = 0; i < GetParam(); ++i) {
                plc.call(move);
                plc.run(1ms);
            }
            // Only the input is set here; the stop block sees it in its first call within the
            // interruption.
            stop.Execute = true;
        },
        [&] { plc.call(move); },
        [&] {
            plc.hold("Test"); // the slow task has to wait until the axis is stopped
            // Enough to brake: after at most 7 cycles the axis has reached a speed of 350 at the
            // most, which is gone in 7 ms.
            for (int i = 0; i < 20; ++i) {
                plc.call(stop);
                plc.run(1ms);
            }
            plc.release("Test");
        },
        [&] {
            ASSERT_TRUE(run([&] { return stop.Done; }, 1s));
            const int position = axis.status.position;
            // The run ends early as soon as the position changes, so here running out of time is
            // the good result. The move is still called with Execute set, and must not start the
            // axis again.
            EXPECT_FALSE(run([&] { return axis.status.position != position; }, 100ms));
            ASSERT_TRUE(stop.Done);
            ASSERT_TRUE(move.CommandAborted || move.ErrorID == 29207) << move.ErrorID;
            // Execute of the stop is still set, and for that long the axis has to remain in this
            // state.
            ASSERT_EQ(axis.plcopen_state, plcopen_state::stopping);
        });
}

/// The controller falls while `MC_Power` is about to switch it off.
TEST_P(InterruptSweep, AnErrorOutlastsBeingSwitchedOff)
{
    power.Enable = false; // the axis is left to the other one
    ASSERT_TRUE(plc.run_until([&] { return !power.Busy; }, 5s));
    MC_Power_typ slow{.Axis = &axis};
    nc_object* const object = axis.head.nc_object;
    int errors = 0;
    bool error_shown = false;
    const auto run = [&](auto condition) {
        return plc.run_until(
            [&] {
                plc.call(slow);
                return condition();
            },
            5s);
    };
    const int steps = library->interrupt(
        [&] {
            slow.Enable = false;
            // The last trial may have left an error in the block and on the axis. Both have to be
            // gone before the axis can be switched on again.
            ASSERT_TRUE(run([&] { return !slow.Busy && !slow.Error; }));
            acknowledge_errors();
            slow.Enable = true;
            ASSERT_TRUE(run([&] { return slow.Status; })) << slow.ErrorID;
            slow.Enable = error_shown = false;
            for (int i = 0; i < GetParam(); ++i) {
                plc.call(slow);
                plc.run(1ms);
            }
        },
        [&] { plc.call(slow); },
        [&] {
            plc.hold("Test");
            // This goes past the block straight to the NC object, so the axis loses its controller
            // without an MC_Power having asked for it.
            object->action_table->ncaction_hw(object, ncCONTROLLER, ncSWITCH_OFF);
            plc.run(10ms);
            // Whether this is an error depends on how far the block has come with switching off,
            // so the trial notes what the axis shows instead of expecting one result.
            error_shown = axis.plcopen_state == plcopen_state::error_stop;
            plc.release("Test");
        },
        [&] {
            errors += error_shown;
            ASSERT_TRUE(run([&] { return !slow.Busy; }));
            plc.run(5ms);
            // Compared in both directions: the block must not overwrite an error that was shown,
            // and none may turn up afterwards when there was none.
            ASSERT_EQ(axis.plcopen_state == plcopen_state::error_stop, error_shown);
        });
    std::printf("%d steps, an error in %d of them\n", steps, errors);
}

INSTANTIATE_TEST_SUITE_P(AfterCalls, InterruptSweep, testing::Range(0, 8));

} // namespace
