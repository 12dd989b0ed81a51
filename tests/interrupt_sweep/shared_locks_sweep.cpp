// Blocks of two task classes that share the list of an axis, its automat or the drive blocks of its channel. The more
// urgent one comes in between any two steps of the other's call.

#include "homed_axis.h"

#include "gears.h"
#include "parid_access.h"
#include "shifts.h"

#include "parameter_ids.h"

using namespace bench;

namespace
{

/// The parameter: how many calls of the slow block have passed before the one that is interrupted.
class SharedLocksSweep : public HomedAxis, public testing::WithParamInterface<int>
{
protected:
    SharedLocksSweep()
        : HomedAxis({}, "DRX40_MC_steps"), master(emulated_axis(plc, "gMaster", {.type = ncV_AXIS}))
    {}

    void SetUp() override
    {
        HomedAxis::SetUp();
        use(master_home);
        ASSERT_TRUE(plc.run_until([&] { return master_home.Done; }, 10s)) << master_home.ErrorID;
    }

    /// Calls the blocks in every cycle until the condition holds.
    template <class Condition, class... Blocks>
    bool call_until(Condition condition, Blocks&... blocks)
    {
        return plc.run_until(
            [&] {
                (plc.call(blocks), ...);
                return condition();
            },
            2s);
    }

    template <class Block>
    void lead_by_parameter(Block& slow)
    {
        for (int i = 0; i < GetParam(); ++i) {
            plc.call(slow);
            plc.run(1ms);
        }
    }

    /// Has both blocks work in every interleaving; `results_hold` looks at them when both have ended.
    template <class Slow, class Urgent, class Prepare, class Ended, class Check>
    void sweep(Slow& slow, Urgent& urgent, Prepare prepare, Ended ended, Check results_hold)
    {
        int steps = 0;
        plc.interrupt_sweep(
            [&] {
                prepare();
                lead_by_parameter(slow);
            },
            [&] { plc.call(slow); }, [&] { plc.call(urgent); },
            [&](int step) {
                SCOPED_TRACE("step " + std::to_string(step));
                steps = step;
                ASSERT_TRUE(call_until(ended, urgent, slow)) << slow.ErrorID << ", " << urgent.ErrorID;
                results_hold();
            });
        EXPECT_GT(steps, 0) << "the library was not built for this";
    }

    DRX40AXIS_typ& master;
    MC_Home_typ master_home{.Axis = &master, .HomingMode = home_mode::direct, .Execute = true};
    MC_GearIn_typ gear{.Master = &master, .Slave = &axis, .RatioNumerator = 1, .RatioDenominator = 1};
};

TEST_P(SharedLocksSweep, AGearAndAMoveNeverBothHaveTheAxis)
{
    move.Velocity = 1000;
    move.Acceleration = move.Deceleration = 50'000;
    move.Position = 20;
    MC_Stop_typ stop{.Axis = &axis};
    sweep(
        gear, move,
        [&] {
            gear.Execute = move.Execute = false;
            stop.Execute = true;
            ASSERT_TRUE(call_until([&] { return stop.Done; }, stop, gear, move));
            stop.Execute = false;
            ASSERT_TRUE(call_until([&] { return !stop.Done && !gear.Busy && !move.Busy; }, stop, gear, move));
            call_until([] { return true; }, gear, move);
            move.Position = -move.Position;
            gear.Execute = move.Execute = true;
        },
        [&] { return gear.InGear ? move.CommandAborted : gear.CommandAborted && move.Done; },
        [&] {
            EXPECT_EQ(state(), gear.InGear ? plcopen_state::synchronized_motion : plcopen_state::standstill);
            if (move.Done) {
                EXPECT_EQ(axis.status.position, move.Position);
            }
        });
}

TEST_P(SharedLocksSweep, ReadersOfParametersGetTheirOwnValues)
{
    int32_t ends[2];
    MC_KQ_ReadParID_typ slow{.Axis = &axis,
                             .ParID = parid::software_end_positive,
                             .DataAddress = &ends[0],
                             .DataType = any_data_type};
    MC_KQ_ReadParID_typ urgent{.Axis = &axis,
                               .ParID = parid::software_end_negative,
                               .DataAddress = &ends[1],
                               .DataType = any_data_type};
    sweep(
        slow, urgent,
        [&] {
            slow.Execute = urgent.Execute = false;
            call_until([] { return true; }, slow, urgent);
            ends[0] = ends[1] = 0;
            slow.Execute = urgent.Execute = true;
        },
        [&] { return slow.Done && urgent.Done; },
        [&] {
            EXPECT_EQ(std::tie(ends[0], ends[1]), std::tie(axis.limits.sw_end_pos, axis.limits.sw_end_neg));
        });
}

TEST_P(SharedLocksSweep, AnOffsetHasOneBlock)
{
    use(gear);
    gear.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return gear.InGear; }, 2s)) << gear.ErrorID;
    MC_KQ_Offset_typ slow{
        .Axis = &axis, .Velocity = 1000, .Acceleration = 50'000, .Mode = shift_mode::in_time};
    MC_KQ_Offset_typ urgent = slow;
    sweep(
        slow, urgent,
        [&] {
            slow.Enable = urgent.Enable = false;
            ASSERT_TRUE(call_until([&] { return !slow.Busy && !urgent.Busy; }, slow, urgent));
            slow.Enable = urgent.Enable = true;
        },
        [&] { return slow.Valid ? urgent.Error : urgent.Valid && slow.Error; },
        [&] { EXPECT_EQ(slow.ErrorID + urgent.ErrorID, 29277); });
}

INSTANTIATE_TEST_SUITE_P(AfterCalls, SharedLocksSweep, testing::Range(0, 6));

} // namespace
