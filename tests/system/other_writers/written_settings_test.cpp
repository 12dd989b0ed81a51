// Settings behind which a block does not look again: those of the cam automat, of an event move and of drive blocks.

#include "system/automat/own_automat.h"
#include "system/cam_couplings/cam_machine.h"
#include "test_tool.h"
#include "triggered_axes.h"

#include "block_parameter.h"
#include "cam_in_out.h"
#include "event_moves.h"
#include "extended_cam_in.h"
#include "gears.h"
#include "parameter_lists.h"
#include "parid_access.h"

namespace other_writers_test
{

/// Writes numbers of any size, one after the other.
uint16_t write_numbers(bench::Controller& plc, DRX40AXIS_typ* axis,
                       std::vector<std::pair<uint16_t, int32_t>> numbers)
{
    // The entries point into numbers, which lives until this function returns and so outlasts the
    // block's work over several cycles. The loop has to bind by reference, since the address of a
    // copy would dangle after its turn. The order is kept, because an index entry selects what the
    // entries behind it are written to.
    std::vector<par_entry_address> entries;
    for (auto& [par_id, value] : numbers)
        entries.push_back({par_id, 0, &value});
    // The length counts bytes, not entries: two numbers give twice the size of one entry.
    const ParList list = {.length = entries.size() * sizeof(entries[0]), .entries = entries.data()};
    MC_KQ_InitParList_typ block{.Axis = axis, .ParList = &list};
    return execute_to_result(plc, block);
}

// The tests share one pattern: bring a coupling or the user's record into the drive, change
// numbers there with write_numbers, start again and measure how far the slave goes. A number that
// the block has failed to replace shows up as a wrong way.
class WrittenAutomat : public OwnAutomat
{
protected:
    /// Has the slave no longer follow in the state in which a gear runs.
    void cut_gear()
    {
        constexpr int in_gear = 2;
        // The state index comes first, as the factor goes to the state that it selects. With a
        // factor of 0 the slave would stand, so way_of_slave would give 0 instead of 1000 if the
        // gear did not send its ratio again.
        ASSERT_EQ(write_numbers(plc, slave,
                                {{parid::automat_state_index, in_gear}, {parid::automat_slave_factor, 0}}),
                  0);
    }

    void couple()
    {
        // A failed assertion below leaves only this helper. The test then goes on, and its later
        // checks run without a coupling.
        raise(gear.Execute);
        ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    }

    void end_command()
    {
        // The slave is stopped before Enable is taken away, and the wait for Busy leaves the block
        // idle, so that the next row can enable it afresh.
        stop(slave);
        command.Enable = false;
        ASSERT_TRUE(until([&] { return !command.Busy; }));
    }

    int way_of_slave()
    {
        // Both ways are relative, so the result does not depend on where earlier couplings have
        // left the axes. At a ratio of 1 to 1, 1000 units of the master give 1000.
        const int32_t before = slave.position();
        move_to(master, static_cast<float>(master.position() + 1000), 2000);
        return slave.position() - before;
    }

    // The maximum velocity of 5000 lies above the 2000 with which way_of_slave moves the master.
    MC_GearIn_typ gear{.Master = master,
                       .Slave = slave,
                       .RatioNumerator = 1,
                       .RatioDenominator = 1,
                       .MasterMaxVelocity = 5000};
};

TEST_F(WrittenAutomat, AGearRunsAtItsRatio)
{
    use(gear);
    couple();
    EXPECT_EQ(way_of_slave(), 1000);
    stop(slave);
    cut_gear();
    couple();
    EXPECT_EQ(way_of_slave(), 1000) << "written before the coupling";

    // There is no stop this time: the gear is still coupled when its factor becomes 0, and the new
    // edge at Execute has to bring the ratio back.
    cut_gear();
    couple();
    EXPECT_EQ(way_of_slave(), 1000) << "written during the coupling";
}

/// What no coupling has in its program is as after a reset.
TEST_F(WrittenAutomat, AGearHasNothingOfAnotherProgram)
{
    using Numbers = std::vector<std::pair<uint16_t, int32_t>>;
    constexpr int in_gear = 2;
    // None of these is an input of the gear block, so it has to clear them without being told.
    // Within a row the order counts: the event row selects state 2, then event 4, and only then
    // gives the type and the next state.
    const std::pair<const char*, Numbers> rows[] = {
        {"an event",
         {{parid::automat_state_index, in_gear},
          {parid::automat_event_index, 4},
          {parid::automat_event_type, automat_event::state_end},
          {parid::automat_next_state, automat_state::end}}},
        {"a compensation",
         {{parid::automat_state_index, in_gear},
          {parid::automat_compensation_mode, compensation_mode::distances},
          {parid::automat_master_compensation, 300},
          {parid::automat_slave_compensation, 900}}},
        {"a master",
         {{parid::automat_state_index, in_gear},
          {parid::automat_parid_master, parid::function_block_constant_zero}}},
        {"a ratio", {{parid::automat_parid_slave_factor, parid::function_block_constant_zero}}}};
    use(gear);
    couple();
    for (const auto& [name, numbers] : rows) {
        SCOPED_TRACE(name);
        // The gear is coupled whenever a row begins, by the call before the loop or by the row
        // before. Nothing is reset in between, so what one row leaves behind would also spoil the
        // way measured in the next.
        stop(slave);
        ASSERT_EQ(write_numbers(plc, slave, numbers), 0);
        couple();
        EXPECT_EQ(way_of_slave(), 1000);
    }
}

/// No block has an input for it, so the user wires it by numbers, and once.
TEST_F(WrittenAutomat, ACorrectionStaysWiredToAGear)
{
    // The number is made of the type of the drive block, its parameter and its instance, here
    // instance 0. The list below first creates the variable by this number and then names the same
    // number as the additive input of the slave.
    constexpr uint16_t correction =
        block_parameter(drive_block::Type::var, drive_block::var::variable0_i4, 0);
    use(gear);
    couple();
    ASSERT_EQ(write_numbers(
                  plc, slave,
                  {{parid::function_block_create, correction}, {parid::automat_additive_slave, correction}}),
              0);
    stop(slave);
    // This is not couple(), which would wait for InGear. The start is broken off at once, and the
    // wiring has to outlast a program that was sent in part as well as a complete one.
    raise(gear.Execute);
    stop(slave); // before the drive has the whole program
    couple();
    const int before = slave.position();
    ASSERT_EQ(write_numbers(plc, slave, {{correction, 70}}), 0);
    // The master stands meanwhile, so the 70 units of the correction are the whole way of the
    // slave.
    plc.cycles(50);
    EXPECT_EQ(slave.position(), before + 70);
}

/// A start position beyond the interval of a coupling has the drive refuse its program.
TEST_F(WrittenAutomat, WhatBarsACouplingIsGoneAtTheNextStart)
{
    MC_CamIn_typ cam{.Master = master,
                     .Slave = slave,
                     .MasterScaling = 1000,
                     .SlaveScaling = 1000,
                     .StartMode = cam_in_start::within_cam,
                     .CamTableID = cam_in_table::line_periodic};
    use(cam);
    // Gives true only for a coupling in sync. An error ends the wait early and gives false, as
    // does a wait that runs out.
    const auto starts = [&] {
        raise(cam.Execute);
        return until([&] { return cam.InSync || cam.Error; }) && cam.InSync;
    };
    ASSERT_TRUE(starts()) << cam.ErrorID;
    stop(slave);
    ASSERT_EQ(write_numbers(plc, slave,
                            {{parid::automat_master_start_interval, 1000},
                             {parid::automat_master_interval_start_index, 1},
                             {parid::automat_master_interval_start, 800}}),
              0);
    // One refused start is allowed. The second call runs only if the first has failed, and it has
    // to succeed.
    EXPECT_TRUE(starts() || starts()) << cam.ErrorID;
}

TEST_F(WrittenAutomat, TheUsersRecordIsWholeAgain)
{
    ASSERT_EQ(write_data(), 0);
    ASSERT_EQ(write_numbers(plc, slave,
                            {{parid::automat_state_index, 1},
                             {parid::automat_slave_factor, 0},
                             {parid::automat_master_start_interval, 500},
                             {parid::automat_master_interval_start_index, 1},
                             {parid::automat_master_interval_start, 400}}),
              0);
    // Only the interval changes in the record, yet the whole of it has to be sent. The start
    // position of 400 written above would lie beyond the new interval of 300, and the factor of
    // state 1 would still be 0.
    data.Common.StartInterval = 300;
    ASSERT_EQ(write_data(), 0);
    start_by_command();
    move_to(master, 1100);
    // One pass of state 1 moves the slave by 2000; with the written factor of 0 it would not have
    // moved.
    EXPECT_EQ(slave.position(), 2000);
}

/// The automat runs on as it was told. What somebody has written meanwhile is known to nobody when it stands again.
TEST_F(WrittenAutomat, TheUsersRecordIsWholeAgainAfterARun)
{
    ASSERT_EQ(write_data(), 0);
    start_by_command();
    // The number goes in through the master's structure while the automat of the slave runs, so
    // nothing that passes through the slave's own structure tells of it.
    ASSERT_EQ(write_numbers(plc, master, {{parid::automat_state_index, 2}, {parid::automat_slave_factor, 0}}),
              0);
    pulse(command.SetSignal1);
    stop(slave);
    ASSERT_EQ(write_data(), 0);
    raise(command.Enable);
    ASSERT_TRUE(until([&] { return command.Valid; })) << command.ErrorID;
    pulse(command.Start);
    ASSERT_TRUE(until([&] { return command.AutStatus3; })) << command.ErrorID;
    pulse(command.SetSignal2);
    move_to(master, 2100);
    // The sum is one pass of state 1 with 2000 and one of state 2 with 1000. Had the factor of
    // state 2 stayed at 0, the slave would stand at 2000.
    EXPECT_EQ(slave.position(), 3000);
}

/// What has not changed is no command to an automat that runs, although nobody knows what others have written before its start.
TEST_F(WrittenAutomat, TheSameRecordLeavesThePassesAlone)
{
    // State 1 runs four times, and the event at its end then leads to state 2.
    data.State[1].InitialRepetitions = 4;
    data.State[1].Event[0] = {automat_event::repetitions_done, event_attribute::at_state_end, 0, 2};
    ASSERT_EQ(write_data(), 0);
    ASSERT_EQ(write_numbers(plc, master, {{parid::automat_start_state, 0}}), 0);
    start_by_command();
    move_to(master, 2600);
    // At 2600 the automat is in its third pass. A repetition count sent again here would begin the
    // counting anew and add passes of state 1.
    ASSERT_EQ(write_data(), 0);
    move_to(master, 7100);
    // Seven passes are done at 7100: four of 2000 and three of 1000, 11000 in all.
    EXPECT_EQ(slave.position(), 4 * 2000 + 3 * 1000);
}

/// A start puts in force what a lock may still hold back, but nothing that somebody else may have written since.
TEST_F(WrittenAutomat, AStartBehindALockLeavesOthersValuesAlone)
{
    data.State[1].InitialRepetitions = 2;
    data.State[1].Event[0] = {automat_event::repetitions_done, event_attribute::at_state_end, 0, 2};
    // At 4100 four passes are done, two of state 1 with 2000 each and two of state 2. A factor of
    // 500 gives 4000 + 1000 = 5000; the other two numbers leave state 2 at 1000 a pass, so the
    // slave comes to 6000.
    const struct
    {
        const char* name;
        std::pair<uint16_t, int32_t> number; ///< for state 2
        int way;                             ///< of the slave
    } rows[] = {
        {"a ratio", {parid::automat_slave_factor, 500}, 2 * 2000 + 2 * 500},
        {"a number of passes", {parid::automat_initial_repetition_count, 7}, 2 * 2000 + 2 * 1000},
        {"a speed", {parid::automat_master_max_speed, std::bit_cast<int32_t>(6000.F)}, 2 * 2000 + 2 * 1000}};
    for (const auto& [name, number, way] : rows) {
        SCOPED_TRACE(name);
        // The way is compared with the absolute position of the slave, so each row needs both axes
        // made ready again.
        make_ready(slave);
        make_ready(master);
        ASSERT_EQ(execute(MC_KQ_InitAutData_typ{.Slave = slave,
                                                .StateSelect = automat_select::all,
                                                .EventSelect = automat_select::all,
                                                .LockMode = automat_lock::until_next_state,
                                                .Force = 1,
                                                .AutData = &data}),
                  0);
        // This comes after the record and before the start. If the start sent the record once
        // more, the ratio row would give 6000 instead of 5000.
        ASSERT_EQ(write_numbers(plc, slave, {{parid::automat_state_index, 2}, number}), 0);
        start_by_command();
        move_to(master, 4100);
        EXPECT_EQ(slave.position(), way);
        end_command();
    }
}

/// The values of a lock would have to be put in force for the state that the start begins with, but by then nobody knows them.
TEST_F(WrittenAutomat, TheFirstPassHasWhatWasWrittenUnderALock)
{
    // SetLock is false for one cycle, so that setting it is a new edge even if an earlier call has
    // left it true. The mode is set before that edge.
    const auto set_lock = [&](uint8_t mode) {
        command.LockMode = mode;
        command.SetLock = false;
        plc.cycles(1);
        command.SetLock = true;
        ASSERT_TRUE(until([&] { return command.LockDone; }));
    };
    data.Common.StartState = 1;
    for (const bool by_user : {false, true})
        for (const int factor : {500, 1500}) {
            SCOPED_TRACE(testing::Message()
                         << (by_user ? "a lock of the user, " : "a lock of the block, ") << factor);
            make_ready(slave);
            make_ready(master);
            enable_command();
            data.State[1].SlaveFactor = factor;
            if (by_user)
                set_lock(automat_lock::until_next_state);
            // The lock comes from one side at a time. If the user's lock is already in force, the
            // block writes without one, and the lock is lifted afterwards by setting the mode
            // none; otherwise the block brings its own.
            ASSERT_EQ(execute(MC_KQ_InitAutData_typ{.Slave = slave,
                                                    .StateSelect = automat_select::all,
                                                    .EventSelect = automat_select::all,
                                                    .LockMode = by_user ? automat_lock::none
                                                                        : automat_lock::until_next_state,
                                                    .AutData = &data}),
                      0);
            if (by_user)
                set_lock(automat_lock::none);
            // The number is the one that the record already holds. What counts is that somebody
            // else has written, through the master's structure, between the lock and the start.
            ASSERT_EQ(write_numbers(plc, master, {{parid::automat_start_state, 1}}), 0);
            pulse(command.Start);
            ASSERT_TRUE(until([&] { return command.AutStatus3; })) << command.ErrorID;
            move_to(master, 2000);
            // The master makes two passes of 1000 in the start state, so the slave has to be at
            // 1000 for a factor of 500 and at 3000 for 1500. A first pass with an older factor
            // would spoil the sum.
            EXPECT_EQ(slave.position(), 2 * factor);
            end_command();
        }
}

/// What has never been started has no pass that could go on with the old values. Behind a reset, the drive would have 1 for each
/// factor that still waits: with another slave factor, the slave would jump.
TEST_F(WrittenAutomat, NothingWaitsForAnActionBeforeTheFirstStart)
{
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data};
    use(control);
    const auto write = [&](uint8_t state, uint8_t common_part) {
        ASSERT_EQ(execute(MC_KQ_InitAutData_typ{.Slave = slave,
                                                .CommonSelect = common_part,
                                                .StateSelect = state,
                                                .EventSelect = automat_select::all,
                                                .LockMode = automat_lock::until_action,
                                                .AutData = &data}),
                  0);
    };
    // Writes the record under the same lock as write(), but by an input of the control block. The
    // block is disabled and no longer busy before the function ends, since the start that follows
    // is given by another block.
    const auto write_by_control = [&] {
        control.LockMode = automat_lock::until_action;
        raise(control.Enable);
        pulse(control.InitAutData);
        ASSERT_TRUE(until([&] { return control.DataInitialized; })) << control.ErrorID;
        control.LockMode = automat_lock::none;
        plc.cycles(100);
        control.Enable = false;
        ASSERT_TRUE(until([&] { return !control.Busy; }));
    };
    const struct
    {
        const char* name;
        std::function<void()> write_record;
    } rows[] = {{"at once", [&] { write(automat_select::all, automat_select::common_part); }},
                {"state by state",
                 [&] {
                     // The common part goes along with state 0 and is left out with state 1, so
                     // the record arrives in two commands, each under the lock.
                     write(0, automat_select::common_part);
                     write(1, automat_select::none);
                 }},
                {"by MC_KQ_AutControl", write_by_control}};

    data.Common.StartState = 1;
    for (const auto& [name, write_record] : rows) {
        SCOPED_TRACE(name);
        make_ready(slave);
        make_ready(master);
        // Without the reset, values of the row before could stand in for those of the record that
        // still wait.
        ASSERT_EQ(execute(MC_KQ_ResetAutPar_typ{
                      .Axis = slave,
                      .ResetSelect = reset_select(automat_select::all, automat_select::common_part)}),
                  0);
        write_record();
        // The factor of state 1 is replaced after the record was written. Were the record still
        // waiting, its own factor could come into force later and displace the 500.
        ASSERT_EQ(
            write_numbers(plc, slave, {{parid::automat_state_index, 1}, {parid::automat_slave_factor, 500}}),
            0);
        start_by_command();
        move_to(master, 1000);
        // A factor of 500 gives 500 units of the slave for 1000 of the master.
        EXPECT_EQ(slave.position(), 500);
        end_command();
    }
}

/// A halted pass waits in the drive.
TEST(WrittenCamCoupling, AHaltedOneGoesOnWithItsOwnProgram)
{
    using namespace cam_couplings;
    constexpr int in_cam = 1;
    for (const uint16_t mode : {cam_coupling_mode::plain, cam_coupling_mode::lead_in_and_out}) {
        SCOPED_TRACE(mode);
        CamMachine<MC_KQ_CamIn_typ> m({.CamTableID = slope,
                                       .MasterStartPosition = 1000,
                                       .MasterFactor = 1,
                                       .SlaveFactor = 1,
                                       .CouplingMode = mode,
                                       .LeadInMasterDistance = 400,
                                       .LeadInSlaveDistance = 100,
                                       .LeadOutMasterDistance = 400,
                                       .LeadOutSlaveDistance = 100});
        m.enable();
        m.command(m.block.StartCoupling);
        m.slave_at(1200);
        // The second turn writes through the master's structure, so the block has to notice a
        // change that did not pass through the axis it commands.
        for (MachineAxis* through : {&m.slave, &m.master}) {
            const int before = m.slave.position();
            m.disable();
            EXPECT_EQ(write_numbers(m.plc, *through,
                                    {{parid::automat_state_index, in_cam}, {parid::automat_slave_factor, 3}}),
                      0);
            m.enable();
            m.command(m.block.RestartCoupling);
            // The master goes on from where it stands, 1000 units further in either turn. At the
            // slave factor of 1 that is worth 500 units; the written factor of 3 would give
            // another way.
            EXPECT_EQ(m.slave_at(static_cast<float>(m.master.position() + 1000)), before + 500);
        }
        m.expect_no_trouble();
    }
}

TEST(WrittenEventSource, AnEventMoveWaitsForItsOwnEvent)
{
    TriggeredMachine machine;
    MC_KQ_EventMoveAdditive_typ move{.Axis = machine.axis,
                                     .EventInput = {.SourceParID = parid::digital_inputs_status_trigger1},
                                     .Distance = 100,
                                     .Velocity = 5000,
                                     .Acceleration = 100'000,
                                     .Deceleration = 100'000,
                                     .Mode = event_move_mode::once};
    machine.use(move);
    // The write at the end of the first turn sets the source of the event to a constant zero,
    // which never changes. The second turn gets from 100 to 200, another additive distance of 100,
    // only if the block has sent its own source again.
    for (const int target : {100, 200}) {
        machine.raise(move.Execute);
        ASSERT_TRUE(machine.until([&] { return move.Active; })) << move.ErrorID;
        machine.plc.cycles(10);
        machine.pulse_trigger();
        ASSERT_TRUE(machine.until([&] { return move.Done; }, std::chrono::seconds(3))) << target;
        EXPECT_EQ(machine.axis.position(), target);
        EXPECT_EQ(write_numbers(machine.plc, machine.axis,
                                {{parid::basis_movements_event_start_parid_event,
                                  parid::function_block_constant_zero}}),
                  0);
    }
    machine.plc.stop();
}

/// Only the tool may write the settings of drive blocks that belong to the library.
TEST(WrittenDriveBlock, ACouplingLeavesItsCamWhereItIsTold)
{
    using namespace cam_couplings;
    CamMachine<MC_KQ_CamIn_typ> m({.CamTableID = slope,
                                   .MasterStartPosition = 1000,
                                   .MasterFactor = 1,
                                   .SlaveFactor = 1,
                                   .CouplingMode = cam_coupling_mode::lead_out,
                                   .LeadOutMasterDistance = 400,
                                   .LeadOutSlaveDistance = 100});
    m.block.LeadOutMasterPosition = 600;
    // Enabling and disabling once lets the block send its settings before the tool changes one of
    // them. Otherwise the later enabling would be the first and would send them in any case.
    m.enable();
    m.disable();
    test_support::TestTool tool{m.plc, *m.slave.axis};
    ASSERT_NO_FATAL_FAILURE(tool.take());
    // Instances count from 0, so the last one is the number of instances less one.
    constexpr uint8_t last_instance = drive_block::instances - 1;
    float threshold = 200;
    tool.copy().service.par_id =
        block_parameter(drive_block::Type::cmp, drive_block::cmp::threshold, last_instance);
    // The service holds the address of a local variable, which has to live until the drive has
    // answered.
    tool.copy().service.data_address = &threshold;
    ASSERT_EQ(tool.act(ncSERVICE, ncWRITE | action_flag::library), action_status::accepted);
    m.plc.cycles(10);
    ASSERT_EQ(tool.copy().service.answer, tool.copy().service.par_id);
    // The tool gives the axis back before the block is enabled again.
    ASSERT_NO_FATAL_FAILURE(tool.give_back());

    m.enable();
    m.command(m.block.StartCoupling);
    m.slave_at(1100);
    m.command(m.block.EndCoupling);
    // The end was commanded at 1100, but at 1550 the slave still follows the cam: 550 units past
    // the start at 1000 give 275.
    EXPECT_EQ(m.slave_at(1550), 275);
    // The cam ends at 2000 with 500 units, and the lead-out adds 100 over the next 400 units of
    // the master, so all is done at 2400.
    EXPECT_EQ(m.slave_at(2500), 500 + 100);
}

} // namespace other_writers_test
