// The four cam couplings with `Enable`, used a thousand times, from a slow task class, and with inputs that are no numbers.

#include "cam_machine.h"

#include "cam_dwell.h"
#include "cam_transition.h"
#include "cyclic_moves.h"
#include "extended_cam_in.h"

#include <random>

namespace cam_couplings::endurance
{

/// Each of them takes the slave 5 on in its lead-in, 10 in each pass and 5 in its lead-out.
template <class Block>
Block short_coupling()
{
    Block block = {};
    block.LeadInMasterDistance = block.LeadOutMasterDistance = 10;
    block.LeadInSlaveDistance = block.LeadOutSlaveDistance = 5;
    // The members that a block type has decide which inputs are set. Those with a cam table get a
    // line of 10 by 10, the others a cam of 20 by 10.
    if constexpr (requires { block.CamTableID; }) {
        block.CamTableID = cam_table_id::line;
        block.MasterFactor = block.SlaveFactor = 10;
    } else {
        block.CamMasterDistance = 20;
        block.CamSlaveDistance = 10;
    }
    if constexpr (requires { block.DwellMasterDistance; })
        block.DwellMasterDistance = 10;
    if constexpr (requires { block.CouplingMode; })
        block.CouplingMode = cam_coupling_mode::lead_in_and_out;
    if constexpr (requires { block.CouplingOptions; }) {
        block.CouplingOptions = coupling_option::all;
        block.MasterInterval = 20;
        block.SlaveInterval = 20;
    }
    return block;
}

// The master runs at 1000 from the constructor on and is not stopped between couplings, so that
// each request meets it at another place of the interval.
template <class Block>
struct Machine : CamMachine<Block>
{
    using CamMachine<Block>::block, CamMachine<Block>::slave, CamMachine<Block>::plc;

    explicit Machine(int task_class)
        : CamMachine<Block>(
              short_coupling<Block>(),
              {.master_axis = {.acceleration_limit = 1e8F}, .slave_axis = {.acceleration_limit = 1e7F}},
              task_class),
          task_class(task_class)
    {
        this->run_at(this->master, 1000);
    }

    // A reference is returned because the tests write to the input, whichever name the block has
    // for it.
    bool& start_input()
    {
        if constexpr (requires { block.EnterCam; })
            return block.EnterCam;
        else
            return block.StartCoupling;
    }

    bool& end_input()
    {
        if constexpr (requires { block.LeaveCam; })
            return block.LeaveCam;
        else
            return block.EndCoupling;
    }

    // The input stays up for a whole cycle of the block's own task class. One cycle of a faster
    // class could pass between two calls of the block.
    void give(bool& input)
    {
        input = true;
        plc.cycles(1, task_class);
        input = false;
    }

    /// From `Enable` through some passes and the lead-out back to idle.
    void couple_once()
    {
        const int32_t from = slave.position();
        block.Enable = true;
        ASSERT_TRUE(this->until([&] { return block.Active || block.Error; }) && block.Active)
            << block.ErrorID;
        give(start_input());
        ASSERT_TRUE(this->until([&] { return block.InSync || block.Error; }) && block.InSync)
            << block.ErrorID;
        give(end_input());
        // The slave can stand for a moment between two passes, as in a dwell of 10, which is 10 ms
        // at this speed. Only 15 cycles of rest in a row without `InSync` count as the end.
        for (int resting = 0, cycles = 0; resting < 15; plc.cycles(1)) {
            resting = slave.speed() == 0 && !block.InSync ? resting + 1 : 0;
            ASSERT_LT(++cycles, 2000) << "it does not end";
        }
        const int32_t way = slave.position() - from;
        ASSERT_GE(way, 19);
        // The way must be a multiple of 10, give or take one for the fraction that is cut off: 19,
        // 20 and 21 leave 0, 1 and 2, while 22 leaves 3.
        ASSERT_LE((way + 1) % 10, 2) << way;
        block.Enable = false;
        // `Busy` has to be gone before the next round, which raises `Enable` again.
        ASSERT_TRUE(this->until([&] { return !block.Busy; }));
        ASSERT_EQ(block.ErrorID + slave.first_error(), 0);
    }

    const int task_class;
};

template <class Block>
struct CamCouplingEndurance : testing::Test
{};
using Blocks =
    testing::Types<MC_KQ_CamDwell_typ, MC_KQ_AutoCamDwell_typ, MC_KQ_CamTransition_typ, MC_KQ_CamIn_typ>;
TYPED_TEST_SUITE(CamCouplingEndurance, Blocks);

// All rounds use the same machine, so whatever a coupling leaves behind reaches the next one.
TYPED_TEST(CamCouplingEndurance, CouplesAThousandTimes)
{
    Machine<TypeParam> machine(1);
    for (int round = 0; round < 1000; ++round)
        ASSERT_NO_FATAL_FAILURE(machine.couple_once()) << round;
    machine.expect_no_trouble();
}

/// A slow encoder trembles: its machine crosses each boundary of the coupling several times, either way.
TYPED_TEST(CamCouplingEndurance, LosesNoWayByAMasterThatTrembles)
{
    // The generator has its default seed, so each run trembles alike. These locals stand before
    // `machine` because its destructor stops the programs that use them.
    std::minstd_rand random;
    double position = 0;
    MC_KQ_MoveCyclicPosition_typ encoder{.Enable = true};
    Machine<TypeParam> machine(1);
    position = machine.master.position();
    encoder.Axis = machine.master;
    machine.use(encoder);
    machine.plc.program(1, [&] {
        // The master gains 0.5 in a cycle, but up to 6 are added at random, so it often steps
        // back.
        position += 0.5;
        encoder.CyclicPosition.Integer = static_cast<int>(position) + static_cast<int>(random() % 7);
    });
    for (int round = 0; round < 50; ++round)
        ASSERT_NO_FATAL_FAILURE(machine.couple_once()) << round;
}

TYPED_TEST(CamCouplingEndurance, WorksFromATaskThatMissesWholePasses)
{
    for (const int task_class : {3, 4}) {
        Machine<TypeParam> machine(task_class);
        for (int round = 0; round < 5; ++round)
            ASSERT_NO_FATAL_FAILURE(machine.couple_once()) << "class " << task_class << ", " << round;
        machine.expect_no_trouble();
    }
}

TYPED_TEST(CamCouplingEndurance, AnInputThatIsNoNumberIsRefusedAtEnableAndHaltsAtAnUpdate)
{
    Machine<TypeParam> machine(1);
    TypeParam& block = machine.block;
    // The pointers lead into the block of `machine`, so that each input can be spoilt in turn.
    // Inputs that only some block types have are added below.
    std::vector<float*> inputs = {&block.LeadInMasterDistance,  &block.LeadInSlaveDistance,
                                  &block.LeadOutMasterDistance, &block.LeadOutSlaveDistance,
                                  &block.MasterStartPosition,   &block.MaxMasterSpeed};
    if constexpr (requires { block.CamTableID; })
        inputs.insert(inputs.end(), {&block.LeadInEntryDistance, &block.LeadOutMasterPosition});
    if constexpr (requires { block.DwellMasterDistance; })
        inputs.push_back(&block.DwellMasterDistance);
    if constexpr (requires { block.CamMasterDistance; })
        inputs.insert(inputs.end(), {&block.CamMasterDistance, &block.CamSlaveDistance});
    if constexpr (requires { block.MasterInterval; })
        inputs.insert(inputs.end(),
                      {&block.MasterInterval, &block.SlaveInterval, &block.MasterFactor, &block.SlaveFactor});
    for (size_t index = 0; index < inputs.size(); ++index) {
        for (const float wrong : {NAN, -INFINITY}) {
            SCOPED_TRACE(testing::Message() << "input " << index << " = " << wrong);
            machine.enable();
            machine.give(machine.start_input());
            ASSERT_TRUE(machine.until([&] { return block.InSync; }));
            // The right value is kept and put back at the end of the round. Otherwise the next
            // `enable` would fail.
            const float right = std::exchange(*inputs[index], wrong);
            machine.give(block.UpdateParameters);
            EXPECT_EQ(machine.error_shown(), error::input_parameter_invalid);
            EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::standstill);
            // The block was halted with `Enable` still set, so it takes a new edge to see the
            // refusal at the start.
            machine.raise(block.Enable);
            EXPECT_EQ(machine.error_shown(), error::input_parameter_invalid);
            *inputs[index] = right;
        }
    }
}

// The coupling is broken off after 0 to 119 cycles, so that this falls into its start, its passes,
// the update at 50 and the lead-out requested at 80. A full coupling must then work as on the
// first day.
TYPED_TEST(CamCouplingEndurance, CouplesAgainAfterAStopOrALossOfPowerAtAnyMoment)
{
    Machine<TypeParam> machine(1);
    TypeParam& block = machine.block;
    machine.couple_once();
    for (int delay = 0; delay < 120; ++delay) {
        SCOPED_TRACE(delay);
        block.Enable = machine.start_input() = true;
        for (int cycle = 0; cycle < delay; ++cycle) {
            block.UpdateParameters = cycle == 50;
            machine.end_input() = cycle == 80;
            // Only the master's part of the lead-out changes. The slave's stays 5, so
            // `couple_once` can still expect multiples of 10.
            block.LeadOutMasterDistance = cycle < 50 ? 10 : 12;
            machine.plc.cycles(1);
        }
        if (delay % 3 == 0) {
            machine.slave.power.Enable = false;
            machine.plc.cycles(30);
        } else {
            machine.stop(machine.slave);
        }
        const int32_t stopped_at = machine.slave.position();
        // The master travels 40 in this time, two intervals of 20, in which a coupling that still
        // ran without `Active` would move the slave.
        machine.plc.cycles(40);
        ASSERT_TRUE(block.Active || machine.slave.position() == stopped_at);
        // All inputs go back before the outputs are awaited, so that `couple_once` finds an idle
        // block and gives new edges.
        block.Enable = machine.start_input() = machine.end_input() = block.UpdateParameters = false;
        ASSERT_TRUE(machine.until([&] { return !block.Busy && !block.Error && !block.CommandAborted; }));
        machine.raise(machine.slave.reset.Execute);
        ASSERT_TRUE(machine.until([&] { return machine.slave.reset.Done; }));
        machine.make_ready(machine.slave);
        ASSERT_NO_FATAL_FAILURE(machine.couple_once());
    }
}

} // namespace cam_couplings::endurance
