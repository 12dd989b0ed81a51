// Data that are written over earlier ones: the automat runs what the last record says, and a refused one is not started.

#include "own_automat.h"

#include "gears.h"

#include "error_numbers.h"
#include "parameter_ids.h"

using namespace std::chrono_literals;

namespace
{

/// Writes and starts the automat with either block. `MC_KQ_AutControl` begins anew each time, which halts the slave.
class RewrittenAutomat : public OwnAutomat
{
protected:
    using OwnAutomat::OwnAutomat;

    void SetUp() override
    {
        OwnAutomat::SetUp();
        // Both blocks are called along from here on, and the tests just set inputs. That is why
        // they use enable and not enable_command, which would hand over the command block a second
        // time.
        use(command);
        use(control);
    }

    template <class Block>
    void enable(Block& block)
    {
        // Enable falls first and the block has to come to rest without an error. This gives a new
        // edge and clears what an earlier refusal left.
        block.Enable = false;
        EXPECT_TRUE(until([&] { return !block.Busy && !block.Error; }));
        block.Enable = true;
        EXPECT_TRUE(until([&] { return block.Valid; }));
    }

    uint16_t write_by_control()
    {
        enable(control);
        pulse(control.InitAutData);
        EXPECT_TRUE(until([&] { return control.DataInitialized || control.Error; }));
        return control.ErrorID;
    }
    /// The record takes effect at an action, which the usual ones do not have.
    uint16_t write_locked()
    {
        // A result of 0 says that the record was accepted, not that it is in force.
        return execute(MC_KQ_InitAutData_typ{.Slave = slave,
                                             .StateSelect = automat_select::all,
                                             .EventSelect = automat_select::all,
                                             .LockMode = automat_lock::until_action,
                                             .AutData = &data});
    }
    uint16_t write_by(bool with_control) { return with_control ? write_by_control() : write_data(); }

    uint16_t start_by(bool with_control)
    {
        // A block that is still valid is not enabled again, which would halt the slave in the case
        // of the control block. The lambda waits a fixed 50 cycles instead of waiting for the
        // running state, because some tests expect the start to be refused and want the error
        // number.
        const auto start = [&](auto& block) {
            if (!block.Valid)
                enable(block);
            pulse(block.Start);
            plc.cycles(50);
            return block.ErrorID;
        };
        return with_control ? start(control) : start(command);
    }

    void halt()
    {
        stop(slave);
        // With both blocks disabled for some cycles the next start_by finds them not valid and
        // enables them anew.
        command.Enable = control.Enable = false;
        plc.cycles(20);
    }

    // Points to the member, so each request writes the record as it stands then.
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data};
};

struct RewrittenAutomatOfRotaryMaster : RewrittenAutomat
{
    RewrittenAutomatOfRotaryMaster() : RewrittenAutomat({.master_axis = {.period = 3600}}) {}
};

} // namespace

TEST_F(RewrittenAutomat, AnEntryDistanceEndsWithItsCompensation)
{
    CamAutState_typ& state = data.State[1];
    // State 1 now runs once and hands over to state 2, so the way after it shows whether anything
    // of the compensation is left.
    state.Event[1].NextState = 2;
    state.CompMode = compensation_mode::distances;
    state.CompMasterDistance = 100;
    state.CompSlaveDistance = 200;
    state.MasterEntryDistance = 300;
    ASSERT_EQ(write_data(), 0);
    state.CompMode = compensation_mode::none;
    state.MasterEntryDistance = 0;
    ASSERT_EQ(write_data(), 0);
    ASSERT_EQ(start_by(false), 0);
    // 1000 of the master in state 1 give 2000, and 1000 more in state 2 give 1000. A compensation
    // or an entry distance that was left over would shift the sum.
    move_to(master, 2100);
    EXPECT_EQ(slave.position(), 3000);
}

TEST_F(RewrittenAutomat, TheLimitsOfACompensationEndWithTheirRecord)
{
    CamAutState_typ& state = data.State[1];
    state.SlaveFactor = 1000;
    state.CompMode = compensation_mode::distances;
    state.CompMasterDistance = 1000;
    state.CompSlaveDistance = 900;
    // The slave distance of 900 lies far outside the limits of -100 to 100, so it can be reached
    // only if they no longer count.
    state.CompLimits = 1;
    state.CompMinSlaveDistance = -100;
    state.CompMaxSlaveDistance = 100;
    state.CompMaxSlaveVelocity = 50'000;
    state.CompMaxAccel1 = state.CompMaxAccel2 = 100'000;
    for (const bool with_control : {false, true}) {
        SCOPED_TRACE(with_control);
        state.CompLimits = 1;
        ASSERT_EQ(write_by(with_control), 0);
        // Just the switch changes. The limits themselves stay in the record and must have no
        // effect.
        state.CompLimits = 0;
        ASSERT_EQ(write_by(with_control), 0);
        make_ready(slave);
        make_ready(master);
        ASSERT_EQ(start_by(with_control), 0);
        // From the start at 100 the compensation takes 1000 of the master and gives 900. The
        // remaining 500 run on the line at 1 to 1.
        move_to(master, 1600);
        EXPECT_EQ(slave.position(), 900 + 500);
        halt();
    }
}

TEST_F(RewrittenAutomat, ASmallerRecordIsTakenAtOnce)
{
    // Fills all states up to 14, so that the second record has to clear twelve of them again.
    for (int index = 3; index < 15; ++index)
        data.State[index] = data.State[1];
    ASSERT_EQ(write_data(), 0);
    data = two_gears(master);
    data.State[1].SlaveFactor = 500;
    EXPECT_EQ(write_data(), 0);
    ASSERT_EQ(start_by(false), 0);
    // One pass from 100 to 1100 with the new factor gives 500. The old one would give 2000.
    move_to(master, 1100);
    EXPECT_EQ(slave.position(), 500);
}

TEST_F(RewrittenAutomat, TheStartIntervalMayShrinkBelowTheOldPlaces)
{
    CamAutCommon_typ& common = data.Common;
    const auto write_places = [&](float step, bool with_control) {
        for (int place = 1; place < 5; ++place)
            common.RelStartPosition[place] = static_cast<float>(place) * step;
        common.StartInterval = 5 * step;
        return write_by(with_control);
    };
    for (const bool with_control : {false, true})
        for (const float step : {200, 100, 300, 10}) {
            EXPECT_EQ(write_places(step, with_control), 0) << step;
        }
    ASSERT_EQ(write_places(200, false), 0);
    // This block changes the interval without naming places. Those at 600 and 800 are still there
    // from the line above and lie beyond 500, yet it must succeed.
    EXPECT_EQ(execute(MC_KQ_InitAutPar_typ{.Master = master, .Slave = slave, .StartInterval = 500}), 0);
}

TEST_F(RewrittenAutomatOfRotaryMaster, ControlWaitsForTheStartPositionOfThePresentPeriod)
{
    data.Common.StartPosition = 600;
    for (const float interval : {0, 1000}) {
        data.Common.StartInterval = interval;
        make_ready(slave);
        make_ready(master);
        ASSERT_EQ(write_by(true), 0);
        // The master has already passed the start position of 600 when the automat is started, and
        // that must not count as a start, neither with an interval nor without.
        move_to(master, 2000);
        ASSERT_EQ(start_by(true), 0);
        move_to(master, 600);
        EXPECT_EQ(slave.position(), 0);
        // The coupling begins at 600, and 500 of the master at twice the speed give 1000.
        move_to(master, 1100);
        EXPECT_EQ(slave.position(), 1000);
        halt();
    }
}

TEST_F(RewrittenAutomat, HalfOfAFirstRecordIsNotStarted)
{
    const CamAutData_typ right = data;
    for (int index = 3; index < 15; ++index)
        data.State[index] = data.State[1];
    CamAutData_typ wrong = data;
    // The bad target sits in the last state, so that most of the record may be written before it
    // is found.
    wrong.State[14].Event[0].NextState = 77;

    for (const bool with_control : {true, false}) {
        SCOPED_TRACE(with_control);
        data = wrong;
        EXPECT_EQ(write_by(with_control), error::input_parameter_invalid);
        // No complete record has ever been accepted at this point, so neither block may start,
        // whichever of them did the writing.
        for (const bool start_with_control : {true, false}) {
            EXPECT_EQ(start_by(start_with_control), error::automat_data_not_initialized);
            halt();
        }

        data = right;
        ASSERT_EQ(write_by(with_control), 0);
        // Now a good record came before the bad one. The refusal is the same, but the start must
        // succeed and run the good one: 2000 at a master of 1100.
        data = wrong;
        EXPECT_EQ(write_by(with_control), error::input_parameter_invalid);
        make_ready(master);
        make_ready(slave);
        EXPECT_EQ(start_by(false), 0) << "the user's own data stay in use";
        move_to(master, 1100);
        EXPECT_EQ(slave.position(), 2000);
        halt();
        // Without the reset the second pass would find the good record of the first, and its first
        // half would test nothing.
        ASSERT_EQ(execute(MC_KQ_ResetAutPar_typ{.Axis = slave, .ResetSelect = 0xFF00}), 0);
    }
}

TEST_F(RewrittenAutomat, AStartTakesAllThatWasWrittenUnderALock)
{
    // Grows by 100 before each write, so each record differs from all before it and an old factor
    // shows. It stays even, which keeps the halves exact.
    int factor = 500;
    for (const uint8_t start_state : {0, 1})
        for (const bool with_control : {false, true}) {
            SCOPED_TRACE(testing::Message() << "start state " << int{start_state} << ", " << with_control);
            const auto expect_factor_at_start = [&] {
                // From state 0 the automat waits for the start position of 100, from state 1 it
                // runs at once. The master is therefore put at 0 or 100, and the coupling begins
                // at 100 either way. At 600 half a pass is done, at 1600 one and a half: a factor
                // of 600 gives 300 and 900.
                make_ready(master, start_state == 0 ? 0 : 100);
                make_ready(slave);
                ASSERT_EQ(start_by(with_control), 0);
                move_to(master, 600);
                EXPECT_EQ(slave.position(), factor / 2);
                move_to(master, 1600);
                EXPECT_EQ(slave.position(), factor / 2 * 3);
            };
            data.Common.StartState = start_state;
            data.State[1].SlaveFactor = factor += 100;
            ASSERT_EQ(write_locked(), 0);
            expect_factor_at_start();

            data.State[1].SlaveFactor = factor += 100;
            ASSERT_EQ(write_locked(), 0) << "while it runs, and the action never comes";
            halt();
            // The same record again without a lock. It must replace what still waits from the
            // locked write.
            ASSERT_EQ(write_data(), 0);
            expect_factor_at_start();
            halt();
        }
}

TEST_F(RewrittenAutomat, ARecordBehindTheStartTakesNothingBackThatWasWrittenBeforeIt)
{
    ASSERT_EQ(write_data(), 0);
    data.State[1].SlaveFactor = 700;
    ASSERT_EQ(write_locked(), 0);
    // The start puts the 700 in force, although they were written under a lock.
    ASSERT_EQ(start_by(false), 0);
    data.State[1].SlaveFactor = 900;
    // Written after the start, so it has to wait for an action, which does not come. The pass runs
    // with 700 and not with 900.
    ASSERT_EQ(write_locked(), 0) << "the automat still waits for its start position";
    move_to(master, 1100);
    EXPECT_EQ(slave.position(), 700);
}

TEST_F(RewrittenAutomat, ALockCountsForTheRecordThatComesWithIt)
{
    ASSERT_EQ(write_by_control(), 0);
    ASSERT_EQ(start_by(true), 0);
    // The signal is taken at the end of state 1, at a master of 1100. Until then the record for
    // state 2 can still be changed.
    control.Signal2 = true;
    move_to(master, 600);
    data.State[2].SlaveFactor = 300;
    // Lock mode and request change in the same cycle. The lock must already count for this record.
    control.LockMode = automat_lock::until_action;
    control.InitAutData = true;
    plc.cycles(1);
    EXPECT_FALSE(control.DataInitialized) << "that was the record before";
    ASSERT_TRUE(until([&] { return control.DataInitialized; }));
    // State 1 gives 2000 up to 1100, then 500 of the master in state 2 give 500 with the old
    // factor. The new one would give 150.
    move_to(master, 1600);
    EXPECT_EQ(slave.position(), 2000 + 500);
}

/// In each pass the slave is twice or three times as fast as its master. A mixture of both would be slower or faster.
TEST_F(RewrittenAutomat, AStateThatIsWrittenWhileItRunsChangesFromPassToPass)
{
    ASSERT_EQ(write_data(), 0);
    ASSERT_EQ(start_by(false), 0);
    run_at(master, 1000);
    plc.cycles(100);
    MC_KQ_InitAutState_typ state = {
        .Master = master, .Slave = slave, .StateIndex = 1, .CamDataIndex = cam_index::line};
    use(state);
    for (int round = 0; round < 40; ++round) {
        // Passes of 500 and of 1000 both end at a multiple of 500, so this picks a cycle shortly
        // before an end. Two rounds, one short and one long, share each distance from 499 down to
        // 480. The comparison is exact and relies on the master moving about one unit a cycle.
        ASSERT_TRUE(until([&] { return (master.position() - 100) % 500 == 499 - round / 2; }));
        const bool short_pass = round % 2 == 0;
        state.MasterFactor = short_pass ? 500 : 1000;
        state.SlaveFactor = short_pass ? 1500 : 2000;
        raise(state.Execute);
        for (int part = 0; part < 20; ++part) {
            const int from = slave.position();
            plc.cycles(100);
            // In 100 cycles the master moves about 100, so the slave moves 200 or 300, and 190 to
            // 310 is allowed. A mixture would give 150 (1500 to 1000) or 400 (2000 to 500).
            ASSERT_NEAR(slave.position() - from, 250, 60) << "round " << round;
        }
        ASSERT_TRUE(state.Done) << state.ErrorID;
    }
}

TEST_F(RewrittenAutomat, WhatWaitsForAnActionIsInForceWhenItIsWrittenAgainWithoutALock)
{
    ASSERT_EQ(write_data(), 0);
    ASSERT_EQ(start_by(false), 0);
    move_to(master, 600);
    data.State[1].SlaveFactor = 500;
    ASSERT_EQ(write_locked(), 0);
    move_to(master, 1600);
    // The second pass began at 1100 with the old factor, because the new one waits: 2000 and half
    // of 2000.
    EXPECT_EQ(slave.position(), 3000);
    ASSERT_EQ(write_data(), 0);
    // The running pass still ends with the old factor, at 4000 for a master of 2100. The next one
    // takes the 500.
    move_to(master, 3100);
    EXPECT_EQ(slave.position(), 4000 + 500);
}

TEST_F(RewrittenAutomat, ALockEndsWithAWriterThatIsNoLongerCalled)
{
    ASSERT_EQ(write_data(), 0);
    ASSERT_EQ(start_by(false), 0);
    halt();
    // Kept so that the large record can be replaced by one that is written quickly.
    const CamAutData_typ small = data;
    for (int index = 3; index < 15; ++index) { // too much for one list
        data.State[index] = data.State[1];
        for (int event = 2; event < 5; ++event)
            data.State[index].Event[event] = data.State[1].Event[0];
    }
    MC_KQ_InitAutData_typ left{.Slave = slave,
                               .StateSelect = automat_select::all,
                               .EventSelect = automat_select::all,
                               .LockMode = automat_lock::until_next_state,
                               .AutData = &data};
    left.Execute = true;
    // The block is called in a single cycle and then left while busy, with its lock set and its
    // record unfinished.
    plc.in_cycle(1, [&] { plc.call(left); });
    ASSERT_TRUE(left.Busy);
    // The block is not called in all this time, so it cannot release the lock itself. The write
    // below must succeed nonetheless.
    plc.run(6s);

    data = small;
    data.State[1].SlaveFactor = 500;
    ASSERT_EQ(write_data(), 0);
    ASSERT_EQ(start_by(false), 0);
    move_to(master, 1100);
    EXPECT_EQ(slave.position(), 500);
}

TEST_F(RewrittenAutomat, WhileALockIsSetAStartReleasesNothing)
{
    ASSERT_EQ(write_data(), 0);
    enable(command);
    command.LockMode = automat_lock::until_action;
    raise(command.SetLock);
    ASSERT_TRUE(until([&] { return command.LockDone; }));
    data.State[1].SlaveFactor = 500;
    // Written without a lock mode of its own. It is the lock set by the command block that holds
    // it back, even over the start, so the old factor gives 2000.
    ASSERT_EQ(write_data(), 0);
    ASSERT_EQ(start_by(false), 0);
    move_to(master, 1100);
    EXPECT_EQ(slave.position(), 2000);

    halt();
    make_ready(slave);
    make_ready(master);
    enable(command);
    command.LockMode = automat_lock::none;
    // Both inputs have to be low for a cycle, so that they rise together below. Unlocking and
    // starting in the same cycle must bring the held record into force for this very start.
    command.SetLock = command.Start = false;
    plc.cycles(1);
    command.SetLock = command.Start = true;
    ASSERT_TRUE(until([&] { return command.AutStatus3; }));
    move_to(master, 1100);
    EXPECT_EQ(slave.position(), 500);
}

TEST_F(RewrittenAutomat, ALockHoldsNothingBackThatWasWrittenBeforeIt)
{
    for (const bool with_control : {false, true}) {
        SCOPED_TRACE(with_control);
        // Nothing of the pass before may be left, or the slave could run on an old record and hide
        // that the new one is held back.
        ASSERT_EQ(execute(MC_KQ_ResetAutPar_typ{.Axis = slave, .ResetSelect = 0xFF00}), 0);
        make_ready(slave);
        make_ready(master);
        ASSERT_EQ(write_locked(), 0);
        if (with_control) {
            enable(control);
            // The control block gets its lock by the input alone, whereas the command block needs
            // an edge and reports when it is done.
            control.LockMode = automat_lock::until_action;
            plc.cycles(100);
        } else {
            enable(command);
            command.LockMode = automat_lock::until_action;
            raise(command.SetLock);
            ASSERT_TRUE(until([&] { return command.LockDone; }));
        }
        ASSERT_EQ(start_by(with_control), 0);
        move_to(master, 1100);
        EXPECT_EQ(slave.position(), 2000);
        halt();
    }
}

/// A halted automat goes on with its master, and may begin a pass in the very cycle in which the drive takes one of two factors.
TEST_F(RewrittenAutomat, ARestartedPassHasFactorsThatBelongTogether)
{
    // Without the signal the state just repeats itself, and each pass ends at a multiple of its
    // length from 100.
    data.State[1].Event[0] = {};
    ASSERT_EQ(write_data(), 0);
    ASSERT_EQ(start_by(false), 0);
    run_at(master, 1000);
    for (int ahead = 0; ahead < 12; ++ahead) // of the end of a pass, in cycles
        for (const bool is_short : {true, false}) {
            SCOPED_TRACE(testing::Message() << ahead << (is_short ? ", short" : ", long"));
            pulse(command.Halt);
            ASSERT_TRUE(until([&] { return command.AutStatus1; }));
            // Both pass lengths fit into 1000, so a pass ends here whichever of them is running.
            ASSERT_TRUE(until([&] { return (master.position() - 100) % 1000 == 999 - ahead; }));
            data.State[1].MasterFactor = is_short ? 500 : 1000;
            data.State[1].SlaveFactor = is_short ? 1500 : 2000;
            ASSERT_EQ(execute(MC_KQ_InitAutData_typ{.Slave = slave,
                                                    .StateSelect = automat_select::all,
                                                    .EventSelect = automat_select::all,
                                                    .LockMode = automat_lock::until_next_state,
                                                    .AutData = &data}),
                      0);
            pulse(command.Restart);
            ASSERT_TRUE(until([&] { return command.AutStatus3; }));
            plc.cycles(40);
            const int32_t from = slave.position();
            const int32_t master_from = master.position();
            plc.cycles(100);
            const double ratio = 1.0 * (slave.position() - from) / (master.position() - master_from);
            // The restart may still meet the old pass or already the new one, so both 2 and 3 are
            // right. Mixed factors give 1.5, which is compared with 2, or 4, which is compared
            // with 3, and both fail.
            EXPECT_NEAR(ratio, ratio < 2.5 ? 2 : 3, 0.1);
            plc.cycles(1000); // the new factors count from here on
        }
}

/// The slave lacks what it has missed of its master's way.
TEST_F(RewrittenAutomat, ALockThatEndsWithTheHaltDelaysNoRestart)
{
    for (int index = 3; index < 15; ++index)
        data.State[index] = data.State[1];
    ASSERT_EQ(write_data(), 0);
    ASSERT_EQ(start_by(false), 0);
    // Counts the cycles from the restart until the automat runs again. A lock is set during the
    // halt, and the parameter decides whether it is released in the same cycle as the restart.
    const auto time_of_restart = [&](bool unlocks) {
        pulse(command.Halt);
        EXPECT_TRUE(until([&] { return command.AutStatus1; }));
        command.LockMode = automat_lock::until_next_state;
        raise(command.SetLock);
        EXPECT_TRUE(until([&] { return command.LockDone; }));
        command.LockMode = automat_lock::none;
        command.SetLock = false;
        // Gives the release a new edge, as the input was still high from setting the lock.
        plc.cycles(1);
        command.SetLock = unlocks;
        command.Restart = true;
        int cycles = 0;
        EXPECT_TRUE(until([&] { return ++cycles, command.AutStatus3; }));
        command.SetLock = command.Restart = false;
        return cycles;
    };
    const int alone = time_of_restart(false);
    // The first call measures a restart with the lock left in place. Releasing it may cost two
    // cycles more at most.
    EXPECT_LE(time_of_restart(true), alone + 2);
}

TEST_F(RewrittenAutomat, OtherStatesMayGetMastersOfTheirOwn)
{
    // The drive follows three such masters at a time.
    constexpr uint16_t a = parid::encoder1_actual_position;
    constexpr uint16_t b = parid::position_controller_actual_position;
    constexpr uint16_t c = parid::position_controller_set_position;
    constexpr uint16_t d = parid::position_controller_input_set_position;
    constexpr uint16_t e = parid::basis_movements_target_position;
    // No record names more than three different masters, but neighbours together name up to five.
    // Each must therefore let go of those before it. A 0 leaves the state without a master of its
    // own, which also moves the others to later states.
    const std::vector<uint16_t> records[] = {
        {a, a, b, c}, {d, e}, {0, 0, 0, a, b, c}, {d, d, 0, 0, 0, e}, {}};
    for (const bool with_control : {false, true})
        for (const auto& masters : records) {
            data = two_gears(master);
            for (size_t i = 0; i < masters.size(); ++i) {
                // State 0 is the one that waits for the start, so the list begins at state 1. Its
                // other values are copied along, and the master is then set for each state.
                data.State[i + 1] = data.State[1];
                data.State[i + 1].MasterParID = masters[i];
            }
            EXPECT_EQ(write_by(with_control), 0) << &masters - records << ", " << with_control;
        }
}
