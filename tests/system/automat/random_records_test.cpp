// Records of every size are written over each other at random, on one slave. Its twin gets each of them after a reset. Both follow
// the same master, and must run alike.

#include "own_automat.h"

#include "gears.h"

#include <random>

using namespace std::chrono_literals;

namespace
{

/// What the headers let stand of an earlier record does not appear: `Skip`, and initial repetitions of 0.
class RandomRecords
{
public:
    // The cams 1 and 2, which SetUp loads into both drives. A higher count needs more downloads
    // there.
    static constexpr int loaded_cams = 2;

    explicit RandomRecords(DRX40AXIS_typ* master) : master_(master) {}

    // Gives 0 to limit - 1. The limit must be above 0, as it is the divisor.
    int below(int limit) { return static_cast<int>(random_() % static_cast<uint32_t>(limit)); }
    bool one_in(int count) { return below(count) == 0; }
    template <class Value>
    Value of(std::initializer_list<Value> values)
    {
        // A value that is listed twice is drawn twice as often.
        return values.begin()[below(static_cast<int>(values.size()))];
    }

    // The states in use are drawn first, because the start state and the events pick their targets
    // from them. So no event leads into a state without a meaning.
    CamAutData_typ record()
    {
        used_.clear();
        // With a density of 1 all 14 states are used, with 8 fewer than two on average. Records of
        // very different size thus follow each other.
        const int density = 1 + below(8);
        for (uint8_t index = 1; index < 15; ++index)
            if (one_in(density))
                used_.push_back(index);
        // any_state would divide by 0 if the list stayed empty.
        if (used_.empty())
            used_.push_back(static_cast<uint8_t>(1 + below(14)));

        CamAutData_typ data = {.Common = common_part()};
        // State 0 waits for the start position. Its event may stand in any of the five places, and
        // the other four stay empty.
        data.State[0].Event[below(5)] = {automat_event::start_position, event_attribute::at_once, 0,
                                         any_state()};
        for (uint8_t index = 1; index < 15; ++index)
            data.State[index] = std::ranges::count(used_, index) != 0 ? state() : unused_state();
        return data;
    }

private:
    float distance(int limit) { return static_cast<float>(below(limit)); }
    uint8_t any_state() { return used_[below(static_cast<int>(used_.size()))]; }

    CamAutCommon_typ common_part()
    {
        // The four places are multiples of one step and the interval is five steps, so they rise
        // and stay inside it. A step of 100 gives 100, 200, 300 and 400 in an interval of 500.
        const float step = 50 + distance(200);
        CamAutCommon_typ common = {.Master = master_,
                                   .StartPosition = distance(500),
                                   .StartInterval = 5 * step,
                                   .StartState = one_in(3) ? any_state() : uint8_t{0},
                                   .StartDistance = distance(100),
                                   .StartMode = static_cast<uint8_t>(below(2)),
                                   .MaxMasterSpeed = 3000 + distance(3000)};
        for (int place = 1; place < 5; ++place)
            common.RelStartPosition[place] = static_cast<float>(place) * step;
        return common;
    }

    /// Its parameters mean nothing, and the drive would refuse some of them.
    CamAutState_typ unused_state()
    {
        return one_in(2) ? CamAutState_typ{}
                         : CamAutState_typ{.MasterFactor = -1, .CompMode = 99, .MasterEntryDistance = 300};
    }

    CamAutState_typ state()
    {
        using namespace compensation_mode;
        // The ranges keep a used state acceptable: the master factor is at least 1, the
        // compensation takes at least 400 of the master, and the lower slave limit is at most 0
        // while the upper one is at least 10.
        CamAutState_typ state = {
            .CamDataIndex = one_in(2) ? cam_index::line : static_cast<uint16_t>(1 + below(loaded_cams)),
            .MasterFactor = 1 + below(4),
            .SlaveFactor = below(9) - 4,
            .CompMode = of({none, none, distances, with_cams, slave_absolute, distances_direct,
                            speed_by_master_distance, speed_by_slave_distance}),
            .CompMasterDistance = 400 + distance(600),
            .CompSlaveDistance = distance(1000) - 300,
            .InitialRepetitions = static_cast<uint16_t>(1 + below(4)),
            .Repetitions = static_cast<uint16_t>(below(4)),
            .MasterEntryDistance = one_in(2) ? distance(90) : 0,
            .CompLimits = static_cast<uint16_t>(below(2)),
            .CompMinMasterDistance = distance(100),
            .CompMinSlaveDistance = -distance(1000),
            .CompMaxSlaveDistance = 10 + distance(1000),
            .CompMaxSlaveVelocity = 20'000 + distance(30'000),
            .CompMaxAccel1 = 50'000 + distance(50'000),
            .CompMaxAccel2 = 50'000 + distance(50'000),
            .CompJoltTime = of({0.F, 0.002F})};
        // A pass of the line is as long as the master factor itself, so factors of 1 to 4 would
        // give passes of a few units. The line gets 100 to 699 instead, and a slave factor of -300
        // to 699.
        if (state.CamDataIndex == cam_index::line) {
            state.MasterFactor = 100 + below(600);
            state.SlaveFactor = below(1000) - 300;
        }
        // About a third of the events stay empty. One in twenty of the others ends the automat,
        // which is rare enough for most records to keep running.
        for (CamAutEvent_typ& event : state.Event)
            if (!one_in(3))
                event = {event_type(), of({event_attribute::at_once, event_attribute::at_state_end}),
                         static_cast<uint32_t>(below(2)), one_in(20) ? automat_state::end : any_state()};
        return state;
    }

    uint8_t event_type()
    {
        using namespace automat_event;
        return of({start_position, repetitions_done, state_end, state_end, before_state, relative_start_1,
                   relative_start_2, relative_start_3, relative_start_4, signal_1, signal_2, signal_3,
                   signal_4});
    }

    DRX40AXIS_typ* master_;
    // The fixed seed gives the same records in each run, so a failing round can be repeated. One
    // more draw anywhere changes all that follow.
    std::mt19937 random_{1};
    std::vector<uint8_t> used_;
};

/// One of the two slaves, with its blocks.
struct Twin
{
    // Must stay the first member: the blocks below are initialised from it.
    MachineAxis& axis;
    MC_KQ_InitAutData_typ init = {
        .Slave = axis, .StateSelect = automat_select::all, .EventSelect = automat_select::all};
    MC_KQ_AutControl_typ control = {.Slave = axis};
    MC_KQ_AutCommand_typ command = {.Slave = axis};
};

class TwinAutomats : public CoupledAxes
{
protected:
    TwinAutomats() : CoupledAxes({.master = MasterOn::other_drive}) {}

    void SetUp() override
    {
        CoupledAxes::SetUp();
        const CamProfile_typ hill = cam_of(100, 0, {{{0, 2}, 50}, {{100, 2, -0.08F}, 100}});
        for (Twin* twin : {&rewritten, &reset}) {
            // The indices 1 and 2 are those that the random states name. Both drives need the same
            // cams, or the twins would differ for a reason that has nothing to do with the
            // records.
            ASSERT_EQ(download_cam(plc, *twin->axis.axis, 1, hill), 0);
            ASSERT_EQ(download_cam(plc, *twin->axis.axis, 2, line_cam(300, 200)), 0);
            use(twin->init);
            use(twin->control);
            use(twin->command);
        }
    }

    // Writes the record with one of the two blocks and returns its error number. The control block
    // has to be valid before it is asked to write, while the other one just needs an edge.
    uint16_t write(Twin& twin, const CamAutData_typ& data, bool with_control)
    {
        twin.init.AutData = twin.control.AutData = &data;
        if (!with_control) {
            raise(twin.init.Execute);
            EXPECT_TRUE(until([&] { return twin.init.Done || twin.init.Error; }));
            return twin.init.ErrorID;
        }
        raise(twin.control.Enable);
        EXPECT_TRUE(until([&] { return twin.control.Valid; }));
        pulse(twin.control.InitAutData);
        EXPECT_TRUE(until([&] { return twin.control.DataInitialized || twin.control.Error; }));
        return twin.control.ErrorID;
    }

    /// Both stand at 0 and are written anew.
    void begin(const CamAutData_typ& data, bool with_control)
    {
        for (Twin* twin : {&rewritten, &reset}) {
            twin->control.Enable = twin->command.Enable = false;
            stop(twin->axis);
            make_ready(twin->axis);
            raise(twin->axis.reset.Execute);
            ASSERT_TRUE(until([&] { return !twin->axis.reset.Busy; }));
        }
        make_ready(master);
        // This is the one difference between the twins: the second slave forgets its automat
        // parameters, the first keeps whatever earlier rounds and disturb have left.
        MC_KQ_ResetAutPar_typ forget = {.Axis = reset.axis, .ResetSelect = 0xFF00};
        ASSERT_EQ(execute_to_result(plc, forget), 0);
        for (Twin* twin : {&rewritten, &reset})
            ASSERT_EQ(write(*twin, data, with_control), 0);
        // The command block is enabled even if the other one starts the automat, since the signals
        // are given and the present state is read through it.
        for (Twin* twin : {&rewritten, &reset}) {
            raise(twin->command.Enable);
            ASSERT_TRUE(until([&] { return twin->command.Valid; }));
        }
        press(reset_signals, automat_signal::all); // no record says anything of them
        // The twins are started one after the other, which does not part them while the master
        // stands still.
        for (Twin* twin : {&rewritten, &reset})
            pulse(with_control ? twin->control.Start : twin->command.Start);
        plc.cycles(50);
    }

    using Button = bool MC_KQ_AutCommand_typ::*;
    // The place in the table is the bit number that press looks at.
    static constexpr Button set_signals[] = {
        &MC_KQ_AutCommand_typ::SetSignal1, &MC_KQ_AutCommand_typ::SetSignal2,
        &MC_KQ_AutCommand_typ::SetSignal3, &MC_KQ_AutCommand_typ::SetSignal4};
    static constexpr Button reset_signals[] = {
        &MC_KQ_AutCommand_typ::ResetSignal1, &MC_KQ_AutCommand_typ::ResetSignal2,
        &MC_KQ_AutCommand_typ::ResetSignal3, &MC_KQ_AutCommand_typ::ResetSignal4};

    // Bit i stands for button i: 5 presses the first and the third. The second pass with 0
    // releases them all, so that the next press is an edge again. Both twins are set before a
    // cycle passes and see the change together.
    void press(const Button (&buttons)[4], int signals)
    {
        for (const int pressed : {signals, 0}) {
            for (Twin* twin : {&rewritten, &reset})
                for (int i = 0; i < 4; ++i)
                    twin->command.*buttons[i] = (pressed >> i & 1) != 0;
            plc.cycles(10);
        }
    }

    /// Leaves something in the automat of the one that is not reset: another block's program, values that wait for a lock, or
    /// half a record.
    void disturb()
    {
        // The record is drawn in each case, even where it is not needed.
        CamAutData_typ next = random.record();
        switch (random.below(5)) {
        case 0: couple_and_stop(); break;
        case 1:
            // The lock mode is taken back afterwards, because begin writes with the same block and
            // expects its record to be in force.
            rewritten.init.LockMode = static_cast<uint8_t>(random.below(3));
            write(rewritten, next, false);
            rewritten.init.LockMode = automat_lock::none;
            break;
        case 2:
            // A master factor of 0 spoils one state, which may or may not be in use. The result is
            // therefore not looked at.
            next.State[1 + random.below(14)].MasterFactor = 0;
            write(rewritten, next, random.one_in(2));
            break;
        case 3:
            rewritten.control.AutData = &next;
            // The request is already set when the block is enabled. Both inputs drop after 0 to
            // 399 cycles, so the writing may break off anywhere in the record.
            rewritten.control.InitAutData = true;
            raise(rewritten.control.Enable);
            plc.cycles(random.below(400));
            rewritten.control.InitAutData = rewritten.control.Enable = false;
            // The record is a local variable, so the block has to be done with it before this
            // function returns.
            ASSERT_TRUE(until([&] { return !rewritten.control.Busy; }));
            break;
        default: break;
        }
    }

    void couple_and_stop()
    {
        rewritten.control.Enable = rewritten.command.Enable = false;
        stop(slave);
        make_ready(slave);
        MC_GearIn_typ gear = {.Master = master,
                              .Slave = slave,
                              .RatioNumerator = 1,
                              .RatioDenominator = 2,
                              .MasterMaxVelocity = 5000,
                              .Execute = true};
        const int program = use(gear);
        // A mere expectation, so that the function goes on after a failure and ends the program,
        // which must not outlive the local gear block.
        EXPECT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
        stop(slave);
        plc.end_program(program);
    }

    Twin rewritten{slave};
    Twin reset{add_axis("gTwin", slave_node + 2, ncAXIS)};
    RandomRecords random{master};
};

} // namespace

TEST_F(TwinAutomats, RunAsAfterAResetWhateverWasWrittenBefore)
{
    // Two slaves that both stay at 0 would agree as well. Of the 150 legs more than 100 must end
    // away from 0, or the comparison proves little.
    int travelled = 0;
    for (int round = 0; round < 30 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        const CamAutData_typ data = random.record();
        begin(data, random.one_in(2));
        for (int leg = 0; leg < 5 && !HasFailure(); ++leg) {
            press(set_signals, random.below(16));
            // The way is -300 to 1699 from the present position, so the master mostly goes
            // forwards but sometimes turns back.
            const auto way = static_cast<float>(random.below(2000) - 300);
            move_to(master, static_cast<float>(master.position()) + way, 3000);
            EXPECT_EQ(rewritten.axis.position(), reset.axis.position());
            EXPECT_EQ(rewritten.command.ActualStateIndex, reset.command.ActualStateIndex);
            EXPECT_EQ(rewritten.axis.first_error(), reset.axis.first_error());
            travelled += reset.axis.position() != 0;
        }
        // Stands at the end, so that the next round writes over what this leaves behind.
        disturb();
    }
    EXPECT_GT(travelled, 100);
}
