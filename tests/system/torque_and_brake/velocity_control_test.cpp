/*
 * Checks the cyclic speed control, which rewires the drive's controllers while it runs and has to
 * put them back at its end. The fixture gives the drive settings that differ from the block's, and
 * expect_restored() looks for them afterwards. Ending the block's program with Enable still set
 * makes the block vanish, and running it again brings it back; many tests do so at varying
 * moments. Whether a stop or another movement is then accepted shows if the axis has been
 * released.
 */
#include "servo_axis.h"

#include "cyclic_moves.h"
#include "velocity_control.h"

namespace torque_and_brake::velocity
{

// Speeds that change while the block runs do not appear in written(), so tests read these
// parameters straight from the drive.
constexpr uint16_t set_speed = 0x8827, additive_speed = 0x882F, coefficient = 0x8837;
constexpr uint16_t encoder = 91;

struct VelocityControl : ServoAxis
{
    void SetUp() override
    {
        ServoAxis::SetUp();
        // These differ from the block's gains of 4 and 0.5, so a setting that the block left
        // behind cannot pass for a restored one.
        drive.set(parid::speed_gain, 1.5F);
        drive.set(parid::speed_integral_time, 0.25F);
        drive.set(parid::position_prediction_time, 0.125F);
        drive.set(parid::position_controller_encoder_position_parid, encoder);
        // The number is kept because ending this program is how the tests stop calling the block.
        program = use(block);
    }
    void expect_restored()
    {
        EXPECT_EQ(drive.get<float>(parid::speed_gain), 1.5F);
        EXPECT_EQ(drive.get<uint16_t>(parid::position_controller_encoder_position_parid), encoder);
        EXPECT_EQ(drive.get<uint16_t>(parid::cyclic_monitor_parid), 114);
        EXPECT_EQ(drive.get<uint16_t>(parid::current_filter3_type), 0);
        EXPECT_EQ(drive.get<float>(set_speed), 0);
        EXPECT_EQ(drive.get<float>(additive_speed), 0);
        EXPECT_FALSE(moves());
    }

    int program = 0;
    // Both gains travel as the bits of a float inside a uint32_t. A plain integer 4 would reach
    // the drive as a number close to 0.
    MC_KQ_VelocityControl_typ block{.Axis = &axis,
                                    .Velocity = 2,
                                    .AdditiveSpeed = 3,
                                    .FilterCoefficient = 0.5F,
                                    .Mode = velocity_control_mode::coefficient_c0,
                                    .Acceleration = 10,
                                    .Deceleration = 20,
                                    .ProportionalGain = std::bit_cast<uint32_t>(4.F),
                                    .IntegralTime = std::bit_cast<uint32_t>(0.5F),
                                    .SetGains = true};
};

TEST_F(VelocityControl, RewiresTheDriveFeedsItAndPutsItBack)
{
    ASSERT_EQ(enable(block), 0);
    // In the list below, the speed of 2 arrives as 2000 and the deceleration of 20 as 20'000,
    // while the additive speed stays 3. The start command 260 comes last, behind wiring, gains and
    // first set speed, as the axis would otherwise run with a half-changed controller.
    EXPECT_TRUE(block.GainsWritten);
    // clang-format off
    EXPECT_EQ(written(), (Entries{
        {777, 0x8827}, {777, 0x8607}, {0x8607, 0}, {0x860F, 251}, {0x8617, 292}, {0x8607, 4}, {0x8637, 1000.F},
        {787, 0}, {788, encoder}, {787, 1}, {788, 0x862F},
        {643, set_speed}, {288, additive_speed}, {1035, 0}, {1038, 0}, {1032, 0}, {829, 54}, {826, coefficient},
        {102, 0}, {230, 113}, {253, 4.F}, {255, 0.5F},
        {161, 50'000.F}, {162, 50'000.F}, {163, 10'000.F}, {164, 20'000.F}, {165, 10'000.F}, {166, 20'000.F},
        {set_speed, 2000.F}, {1032, 8}, {641, 260}}));
    // clang-format on
    EXPECT_EQ(state(), plcopen_state::continuous_motion);

    block.Velocity = -5;
    // Speeds follow their inputs without an edge. Gains need one on SetGains, and GainsWritten
    // falls with it.
    block.SetGains = false;
    calls(3);
    EXPECT_EQ(drive.get<float>(set_speed), -5000);
    EXPECT_EQ(drive.get<float>(additive_speed), 3);
    EXPECT_EQ(drive.get<float>(coefficient), 0.5F);
    EXPECT_FALSE(block.GainsWritten);
    // One gain changes, yet the edge sends both.
    block.ProportionalGain = std::bit_cast<uint32_t>(6.F);
    pulse(block.SetGains);
    ASSERT_TRUE(until([&] { return block.GainsWritten; }));
    EXPECT_EQ(written(), (Entries{{253, 6.F}, {255, 0.5F}}));

    MC_KQ_VelocityControl_typ second{.Axis = &axis};
    use(second);
    EXPECT_EQ(enable(second), error::block_already_active);
    EXPECT_EQ(execute(MC_Stop_typ{}), error::movement_not_allowed);
    EXPECT_FALSE(takes_a_move());

    disable(block);
    // The stop goes first, at 20 times 1000. Filter, gains and position encoder are put back
    // behind it, since a change of them would disturb an axis that still moves.
    EXPECT_EQ(written(), (Entries{{parid::stop_with_deceleration, 20'000.F},
                                  {1032, 0},
                                  {826, 0},
                                  {829, 0},
                                  {253, 1.5F},
                                  {255, 0.25F},
                                  {102, 0.125F},
                                  {230, encoder},
                                  {787, 0},
                                  {788, 113},
                                  {787, 1},
                                  {788, 114}}));
    expect_restored();
    EXPECT_EQ(execute(MC_Stop_typ{}), 0);
    EXPECT_TRUE(takes_a_move());
}

/// As in IF run THEN control(Enable := TRUE) END_IF.
TEST_F(VelocityControl, LetsTheAxisComeToRestWhenItIsNoLongerCalled)
{
    ASSERT_EQ(enable(block), 0);
    calls(3);
    ASSERT_EQ(drive.get<float>(set_speed), 2000);
    // Enable is still set, so the block gets no call in which it could stop the axis; the speeds
    // have to fall to 0 without it.
    plc.end_program(program);
    plc.run(1200ms);
    EXPECT_EQ(drive.get<float>(set_speed), 0);
    EXPECT_EQ(drive.get<float>(additive_speed), 0);

    program = use(block);
    // The speed returns without a new edge of Enable, because the axis had come to rest but was
    // still held by the block.
    calls(3);
    EXPECT_EQ(drive.get<float>(set_speed), 2000) << "error " << block.ErrorID;
    disable(block);
    expect_restored();
}

/// Its program has been loaded anew, at any moment of the set-up.
TEST_F(VelocityControl, LeavesTheAxisToAStopWhenItIsGoneBeforeTheStart)
{
    const MC_KQ_VelocityControl_typ begun = block;
    plc.end_program(program);
    int last_call = 0;
    // Each round gives the block one call more before it vanishes, and a stop has to succeed after
    // it. The loop ends once the set-up gets far enough to leave standstill.
    while (state() == plcopen_state::standstill) {
        EXPECT_EQ(execute(MC_Stop_typ{}), 0) << "gone after " << last_call << " calls";
        // Also resets the block's inner state, as a newly loaded program would; it would otherwise
        // go on with the set-up of the round before.
        block = begun;
        program = use(block);
        block.Enable = true;
        calls(++last_call);
        plc.end_program(program);
        plc.run(5100ms);
        const auto position = drive.get<uint16_t>(parid::position_controller_encoder_position_parid);
        // While the axis counts as standing, other movements may start, so the position controller
        // must have its own encoder by then.
        EXPECT_TRUE(position == encoder || state() != plcopen_state::standstill) << last_call;
    }
    // Guards against a loop that ends after a few calls and so has hardly tried the set-up.
    EXPECT_GT(last_call, 10);
}

/// Its program has been loaded anew. The position controller has had nothing to do, and the next program moves the axis.
TEST_F(VelocityControl, LeavesNoBentDriveToTheNextProgram)
{
    ASSERT_EQ(enable(block), 0);
    plc.end_program(program);
    plc.run(1100ms);
    // The block is gone, so the drive has to be put back without its help.
    switch_off();
    switch_on();
    expect_restored();
    EXPECT_TRUE(takes_a_move());
}

/// Its program has been loaded anew, and the new one asks for the axis until it gets it: just when the drive gets its position
/// controller back.
TEST_F(VelocityControl, LeavesTheAxisToItsNextInstanceAtOnce)
{
    const MC_KQ_VelocityControl_typ begun = block;
    block.Enable = true;
    calls(8);
    plc.end_program(program);
    MC_KQ_VelocityControl_typ next = begun;
    plc.program(2, [&] {
        // An error lowers Enable for the next call, and the call after that gives a new edge, so
        // next keeps asking until it is let in.
        next.Enable = !next.Error;
        plc.call(next);
    });
    EXPECT_TRUE(plc.run_until([&] { return next.Active; }, 5200ms)) << next.ErrorID;
}

/// Its block is called again at any moment while the drive gets its position controller back.
TEST_F(VelocityControl, BarsNobodyWhenItComesBackDuringItsRestoration)
{
    for (int pause = 0; pause < 10; ++pause) {
        SCOPED_TRACE(pause);
        ASSERT_EQ(enable(block), 0);
        plc.end_program(program);
        plc.run(1100ms);
        power.Enable = false;
        // Switching off begins the restoration, and pause sets how far it has got when the block
        // returns with Enable still set.
        calls(pause);
        program = use(block);
        calls(20);
        // A block and a power block that waited for each other would both still be busy after 20
        // calls.
        EXPECT_FALSE(block.Busy || power.Busy);
        disable(block);
        switch_on();
        expect_restored();
    }
}

/// The drive is away for a while at any moment while it gets its position controller back.
TEST_F(VelocityControl, IsRestoredThoughTheDriveIsLostMeanwhile)
{
    for (int pause = 0; pause < 8; ++pause) {
        SCOPED_TRACE(pause);
        ASSERT_EQ(enable(block), 0);
        const MC_KQ_VelocityControl_typ left = block;
        plc.end_program(program);
        plc.run(1100ms);
        power.Enable = false;
        calls(pause);
        // The connection fails in the midst of the restoration, which has to be completed once the
        // drive is back.
        lose_drive(false);
        expect_restored();
        // Stands for a newly loaded block with empty state. SetGains is left out, so the later
        // rounds run with the drive's own gains.
        block = {.Axis = left.Axis, .Velocity = 2, .Mode = left.Mode, .Acceleration = 10, .Deceleration = 20};
        program = use(block);
    }
}

/// The drive has its position controller back, and gets other gains, before the block is called again.
TEST_F(VelocityControl, LeavesGainsAloneThatHaveBeenSetSinceItsRestoration)
{
    ASSERT_EQ(enable(block), 0);
    plc.end_program(program);
    plc.run(1100ms);
    switch_off();
    calls(20);
    expect_restored();
    // Neither the saved 1.5 nor the block's 4, so a second restoration by the returning block
    // would show.
    float gain = 2.5F;
    ASSERT_EQ(execute(MC_KQ_WriteParID_typ{
                  .ParID = parid::speed_gain, .DataAddress = &gain, .DataType = any_data_type}),
              0);
    program = use(block);
    calls(20);
    EXPECT_TRUE(block.CommandAborted);
    EXPECT_EQ(drive.get<float>(parid::speed_gain), gain);
}

/// The next instance has got the speed controller, and has ended with an error before it has claimed the axis.
TEST_F(VelocityControl, LeavesTheAxisToAStopWhenItsNextInstanceHasFailed)
{
    MC_KQ_VelocityControl_typ next = block;
    block.Enable = true;
    calls(12);
    plc.end_program(program);
    plc.run(5100ms);
    // Makes next fail by its inputs after it has been given what the vanished block left. Its
    // error has to free the axis, or the stop below would be refused.
    next.Acceleration = 0;
    use(next);
    EXPECT_EQ(enable(next), error::input_parameter_invalid);
    EXPECT_EQ(execute(MC_Stop_typ{}), 0);
}

/// Its block is in a branch that has not been run for a while, and comes back when another instance has the axis.
TEST_F(VelocityControl, LeavesTheDriveToTheInstanceThatHasTakenOver)
{
    ASSERT_EQ(enable(block), 0);
    plc.end_program(program);
    plc.run(6s);
    MC_KQ_VelocityControl_typ other{.Axis = &axis,
                                    .Velocity = 5,
                                    .Mode = velocity_control_mode::coefficient_c0,
                                    .Acceleration = 10,
                                    .Deceleration = 20};
    use(other);
    // Six seconds without a call do not hand the axis over while it is switched on; switching it
    // off and on does.
    EXPECT_EQ(enable(other), error::block_already_active);
    disable(other);
    switch_off();
    switch_on();
    ASSERT_EQ(enable(other), 0);
    calls(20);
    written();

    // This block still has Enable set from its old start. It has to report the loss and write
    // nothing, neither speeds nor saved settings, as the drive now works for other.
    use(block);
    ASSERT_TRUE(until([&] { return block.Error; }));
    EXPECT_EQ(block.ErrorID, error::aborted_by_other_block);
    calls(200);
    EXPECT_EQ(written(), Entries{});
    EXPECT_TRUE(other.Active);
    EXPECT_EQ(drive.get<float>(set_speed), 5000);
}

TEST_F(VelocityControl, EveryEndPutsTheDriveBackAndFreesTheAxis)
{
    const MC_KQ_VelocityControl_typ valid = block;
    const struct
    {
        const char* name;
        // These events use the fixture and therefore capture, which a plain function pointer could
        // not hold.
        std::function<void()> event;
        uint16_t error;
    } cases[] = {
        {"mode changed", [&] { block.Mode = velocity_control_mode::coefficient_c1; },
         error::input_changed_while_enabled},
        {"speed no number", [&] { block.AdditiveSpeed = not_a_number; }, error::input_parameter_invalid},
        {"gain no number",
         [&] {
             // SetGains is high from the start, so it has to be low for one call before the wrong
             // gain can get an edge.
             block.SetGains = false;
             calls(1);
             block.IntegralTime = std::bit_cast<uint32_t>(not_a_number);
             block.SetGains = true;
         },
         error::input_parameter_invalid},
        {"drive error", [&] { drive.raise_error(4007); }, error::continuous_movement_not_possible},
        {"switched off", [&] { switch_off(); }, 0},
        {"connection lost", [&] { lose_drive(false); }, error::connection_lost},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        block = valid;
        ASSERT_EQ(enable(block), 0);
        row.event();
        ASSERT_TRUE(until([&] { return !block.Busy; }));
        EXPECT_EQ(block.ErrorID, row.error);
        // Switching off is not an error: that row expects ErrorID 0 with CommandAborted, the
        // others an error without it.
        EXPECT_EQ(block.CommandAborted, row.error == 0);
        EXPECT_FALSE(block.Active || block.GainsWritten);
        expect_restored();
        disable(block);
        execute(MC_Reset_typ{});
        switch_on();
        EXPECT_TRUE(takes_a_move());
    }
}

TEST_F(VelocityControl, ARefusedStartPutsTheDriveBack)
{
    // The start command is the last step, so the drive is already rewired when the refusal comes,
    // and the set-up has to be undone.
    drive.refuse(parid::basis_movements_start_cyclic_speed, value_refused, 0, 1);
    EXPECT_EQ(enable(block), error::input_parameter_invalid);
    expect_restored();
    EXPECT_EQ(execute(MC_Stop_typ{}), 0);
}

TEST_F(VelocityControl, AnAxisWhoseStopIsRefusedIsSwitchedOff)
{
    ASSERT_EQ(enable(block), 0);
    // Without its stop the block cannot bring the axis to rest by itself, and the position
    // controller must not return under a moving axis.
    drive.refuse(parid::stop_with_deceleration, value_refused, 0, 1);
    block.Enable = false;
    ASSERT_TRUE(until([&] { return !block.Busy; }));
    EXPECT_EQ(block.ErrorID, error::drive_error);
    EXPECT_FALSE(moves());
    expect_restored();
}

TEST_F(VelocityControl, EnabledAgainDuringItsStopItStartsWithoutSavingItsOwnValues)
{
    axis.encoder.count_direction = 255;
    // Makes the stop last long enough for Enable to rise again before the axis rests.
    drive.movement_times.to_rest = 100'000;
    ASSERT_EQ(enable(block), 0);
    // The inversion turns the scale into -1000 and the coefficient into -0.5, while the additive
    // speed stays 3.
    EXPECT_EQ(drive.get<float>(0x8637), -1000);
    EXPECT_EQ(drive.get<float>(coefficient), -0.5F);
    block.Enable = false;
    calls(3);
    block.Enable = true;
    ASSERT_TRUE(until([&] { return drive.written(parid::basis_movements_start_cyclic_speed) == 2; }));
    calls(5);
    // It runs again without a second wiring. Had it saved the settings anew, it would have kept
    // its own gain of 4, and expect_restored() would not find 1.5.
    EXPECT_TRUE(block.Active && moves());
    EXPECT_EQ(drive.written(parid::position_controller_encoder_position_parid), 1)
        << "wired once, and so left";
    EXPECT_EQ(drive.get<float>(additive_speed), 3);
    disable(block);
    expect_restored();
}

TEST_F(VelocityControl, RefusesAnUnknownModeAndAnAxisThatDoesNotStand)
{
    block.Mode = 33;
    EXPECT_EQ(enable(block), error::input_parameter_invalid);
    disable(block);
    block.Mode = velocity_control_mode::coefficient_c1;
    ASSERT_EQ(enable(block), 0);
    // In this mode 829 refers to the coefficient; in the other one it gets 54, and 826 refers to
    // the coefficient instead.
    EXPECT_EQ(drive.get<uint16_t>(829), coefficient);
    disable(block);
    switch_off();
    EXPECT_EQ(enable(block), error::axis_state_not_allowed);
}

TEST_F(VelocityControl, NoSpeedOutlivesALostConnectionOfABlockThatIsNotCalled)
{
    ASSERT_EQ(enable(block), 0);
    calls(3);
    plc.end_program(program);
    lose_drive(false);
    expect_restored();
}

TEST_F(VelocityControl, GainsWrittenTellsOfTheLastGains)
{
    block.SetGains = false;
    ASSERT_EQ(enable(block), 0);
    // The second edge rises while the first gains are still on their way, so GainsWritten has to
    // wait until the 7 has arrived.
    drive.faults.answer_cycles = 20;
    update_twice(block.SetGains, block.GainsWritten,
                 [&] { block.ProportionalGain = std::bit_cast<uint32_t>(7.F); });
    EXPECT_EQ(drive.get<float>(parid::speed_gain), 7);
}

TEST_F(VelocityControl, IsNotForTheCanBus)
{
    MC_KQ_MoveCyclicPosition_typ cyclic{.Axis = &axis, .Enable = true};
    plc.end_program(program);
    block.Enable = true;
    plc.in_cycle(2, [&] {
        // The bus type is changed for these two calls alone and put back within the cycle, because
        // the axis itself goes on running on its real bus.
        const auto bus_type = std::exchange(axis.head.interface_type, interface_type::can);
        plc.call(block), plc.call(cyclic);
        axis.head.interface_type = bus_type;
    });
    EXPECT_EQ(block.ErrorID, error::not_available_on_can);
    EXPECT_EQ(cyclic.ErrorID, error::not_available_on_can);
}

} // namespace torque_and_brake::velocity
