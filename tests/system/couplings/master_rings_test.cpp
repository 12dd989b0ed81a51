// Axes that are each other's masters would outrun each other, faster and faster.

#include "automat_control.h"
#include "cam_in_out.h"
#include "cams.h"
#include "coupled_axes.h"
#include "event_moves.h"
#include "extended_cam_in.h"
#include "gears.h"
#include "parid_access.h"

#include "error_numbers.h"
#include "parameter_ids.h"

using namespace std::chrono_literals;

namespace
{

/// The axes have drives of their own. The master runs at 100 units/s, and a gear makes the slave twice as fast.
class MasterRing : public testing::Test, public CoupledMachine
{
protected:
    MasterRing() : CoupledMachine({.master = MasterOn::other_drive}) {}

    // The gear is only registered here. Each test raises its Execute itself, at the moment that
    // matters to it.
    void SetUp() override
    {
        start();
        use(gear);
        run_at(master, 100);
    }
    void TearDown() override { plc.stop(); }

    /// Has the slave lead its master. The rest is called before each call of the block.
    template <class Block>
    uint16_t lead_back(
        Block block, const std::function<void(Block&)>& each_call = [](Block&) {})
    {
        // A block without a Master input, such as MC_KQ_AutControl, gets its master through its
        // own data instead.
        if constexpr (requires { block.Master; })
            block.Master = slave;
        block.Slave = master;
        // The program refers to the local block and to each_call, so it has to be ended before
        // this method returns.
        const int program = plc.program(1, [&] {
            each_call(block);
            plc.call(block);
        });
        trigger_of(block) = true;
        plc.run(500ms);
        // Read while the trigger is still set, because a block may clear its outputs once the
        // trigger falls.
        const uint16_t error = block.ErrorID;
        trigger_of(block) = false;
        // Lets the block see the fallen trigger before it is no longer called.
        plc.run(20ms);
        plc.end_program(program);
        return error;
    }

    // Enable goes first: a block that has it is started by it, and the others by Execute.
    template <class Block>
    static bool& trigger_of(Block& block)
    {
        if constexpr (requires { block.Enable; })
            return block.Enable;
        else
            return block.Execute;
    }

    MC_GearIn_typ gear{.Master = master, .Slave = slave, .RatioNumerator = 2, .RatioDenominator = 1};
};

// Tries to lead the master back from its slave with each kind of block while the gear is in. With
// 2 to 1 in both directions, 100 units/s would become 200 at the slave, 400 at the master, and so
// on.
TEST_F(MasterRing, IsClosedByNoCoupling)
{
    // The cam goes to the master's axis, because that is the one that would follow in the ring.
    ASSERT_EQ(download_cam(plc, *master.axis, 1, line_cam(1000, 2000), true), 0);
    CamAutData_typ data = {.Common = {.Master = slave, .StartState = 1, .MaxMasterSpeed = 5000}};
    data.State[1] = {.CamDataIndex = cam_index::line, .MasterFactor = 100, .SlaveFactor = 200};
    // The state leads back to itself, so the automat would go on for as long as its master runs.
    data.State[1].Event[0] = {.Type = automat_event::state_end, .NextState = 1};
    uint16_t common_master = 0; // a recipe writes it again
    MC_KQ_WriteParID_typ write{master, parid::automat_parid_master, &common_master, any_data_type};
    // Runs before each call of the block and takes the start one step further: initialize once the
    // data is valid, write the parameter once it is initialized, start once the write is done. The
    // write is called here because lead_back calls only the block itself.
    const auto control = [&](MC_KQ_AutControl_typ& block) {
        block.AutData = &data;
        block.InitAutData = block.Valid;
        write.Execute = block.DataInitialized;
        plc.call(write);
        block.Start = write.Done;
    };

    raise(gear.Execute);
    ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    // Lambdas, so that each attempt runs in the loop below and under its own trace. The last row
    // names its block type, which could not be deduced from {} and a lambda.
    const std::pair<const char*, std::function<uint16_t()>> rows[] = {
        {"MC_GearIn", [&] { return lead_back(MC_GearIn_typ{.RatioNumerator = 2, .RatioDenominator = 1}); }},
        {"MC_KQ_GearIn",
         [&] { return lead_back(MC_KQ_GearIn_typ{.RatioNumerator = 2, .RatioDenominator = 1}); }},
        {"MC_CamIn",
         [&] { return lead_back(MC_CamIn_typ{.MasterScaling = 1, .SlaveScaling = 1, .CamTableID = 1}); }},
        {"MC_KQ_AutControl", [&] { return lead_back<MC_KQ_AutControl_typ>({}, control); }},
    };
    for (const auto& [name, error] : rows) {
        SCOPED_TRACE(name);
        // The name before :: is looked up among namespaces and types only, so the function called
        // error does not hide the namespace.
        EXPECT_EQ(error(), error::master_axis_missing);
        EXPECT_NEAR(master.speed(), 100, 1);
        EXPECT_NEAR(slave.speed(), 200, 1);
    }
}

/// One start signal is enough for both. The first block has its list on the way when the second one asks.
TEST_F(MasterRing, IsNotClosedByTwoThatStartAtOnce)
{
    MC_GearIn_typ back{.Master = slave, .Slave = master, .RatioNumerator = 2, .RatioDenominator = 1};
    use(back);
    // Both inputs are set with no cycle between them, so neither gear is in when the other is
    // asked for.
    gear.Execute = back.Execute = true;
    plc.run(1s);
    EXPECT_EQ(back.ErrorID, error::master_axis_missing);
    EXPECT_TRUE(gear.InGear) << gear.ErrorID;
    // The refused block must not have touched the master, which keeps its own speed.
    EXPECT_NEAR(master.speed(), 100, 1);
}

/// The block writes its automat before the gear, and starts it behind that.
TEST_F(MasterRing, IsNotClosedByAStartThatComesLater)
{
    MC_KQ_CamIn_typ cam{.Master = slave,
                        .Slave = master,
                        .CamTableID = cam_table_id::line,
                        .MasterFactor = 100,
                        .SlaveFactor = 200,
                        .CouplingMode = cam_coupling_mode::direct,
                        .MaxMasterSpeed = 1000,
                        .Enable = true};
    use(cam);
    // The cam is enabled while there is no other coupling, so nothing can be refused yet.
    ASSERT_TRUE(until([&] { return cam.Active; })) << cam.ErrorID;
    raise(gear.Execute);
    ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    stop(master);
    // Only this start would close the ring, so the check at the time of enabling is not enough and
    // the error has to come now.
    cam.StartCoupling = true;
    plc.run(1s);
    EXPECT_EQ(cam.ErrorID, error::master_axis_missing);
}

// Ends the coupling in three ways and then turns it round at once. The new one has to be accepted,
// because the slave no longer follows.
TEST_F(MasterRing, IsNoneWhenTheFormerMasterFollowsItsFormerSlave)
{
    MC_GearIn_typ back{.Master = slave, .Slave = master, .RatioNumerator = 2, .RatioDenominator = 1};
    MC_GearOut_typ out{.Slave = slave};
    use(back);
    use(out);
    const std::pair<const char*, std::function<void()>> ends[] = {
        {"MC_GearOut", [&] { raise(out.Execute); }},
        {"MC_Stop", [&] { stop(slave); }},
        {"another movement", [&] { run_at(slave, 150); }},
    };
    for (const auto& [name, end] : ends) {
        SCOPED_TRACE(name);
        raise(gear.Execute);
        ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
        end();
        raise(back.Execute);
        // Waiting for either output ends the wait early on a refusal; the second half then decides
        // whether the test passes.
        EXPECT_TRUE(until([&] { return back.InGear || back.Error; }) && back.InGear) << back.ErrorID;
        // Takes the master out of the reversed gear for the next pass. After the row with another
        // movement, for instance, it was geared to 300, twice the slave's 150.
        run_at(master, 100);
    }
}

/// An automat of the user's that has ended leaves its axis in SynchronizedMotion.
TEST_F(MasterRing, IsNoneBehindAnAutomatThatHasEnded)
{
    stop(master);
    CamAutData_typ stroke = {.Common = {.Master = slave, .StartState = 1, .MaxMasterSpeed = 5000}};
    stroke.State[1] = {.CamDataIndex = cam_index::line, .MasterFactor = 100, .SlaveFactor = 200};
    // Unlike an automat that returns to its own state, this one is over after a single pass.
    stroke.State[1].Event[0] = {.Type = automat_event::state_end,
                                .Attribute = event_attribute::at_state_end,
                                .NextState = automat_state::end};
    MC_KQ_AutControl_typ control{.Slave = master, .AutData = &stroke, .Enable = true, .InitAutData = true};
    use(control);
    ASSERT_TRUE(until([&] { return control.DataInitialized; })) << control.ErrorID;
    raise(control.Start);
    ASSERT_TRUE(until([&] { return control.ActualStateIndex == 1; })) << control.ErrorID;
    // The slave is the automat's master here, so it has to travel for state 1 to come to its end.
    move_to(slave, 500);
    raise(gear.Execute);
    EXPECT_TRUE(until([&] { return gear.InGear || gear.Error; }) && gear.InGear) << gear.ErrorID;
}

/// One start signal turns the coupling round, whichever block is called first. A display may be asking the slave's drive.
TEST_F(MasterRing, IsNoneWhenBothChangePlacesInOneCycle)
{
    float value = 0;
    MC_KQ_ReadParID_typ display{
        .Axis = slave, .ParID = parid::lag_error_warning, .DataAddress = &value, .DataType = any_data_type};
    bool polls = false;
    plc.program(1, [&] {
        // Execute falls for one call after each Done and then rises again, so the display reads
        // over and over while polls is set.
        display.Execute = polls && !display.Done;
        plc.call(display);
    });
    for (const bool polled : {false, true}) {
        for (const bool out_first : {false, true}) {
            SCOPED_TRACE(testing::Message() << polled << out_first);
            polls = polled;
            raise(gear.Execute);
            ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
            // New blocks in each pass with Execute already true: their first call is the start,
            // and both get it in the same cycle.
            MC_GearOut_typ out{.Slave = slave, .Execute = true};
            MC_GearIn_typ back{.Master = slave,
                               .Slave = master,
                               .RatioNumerator = 2,
                               .RatioDenominator = 1,
                               .Execute = true};
            const int program = plc.program(1, [&] {
                if (out_first)
                    plc.call(out);
                plc.call(back);
                if (!out_first)
                    plc.call(out);
            });
            EXPECT_TRUE(until([&] { return back.InGear || back.Error; }) && back.InGear) << back.ErrorID;
            // The program refers to out and back, so it has to end before they go out of scope.
            plc.end_program(program);
            run_at(master, 100);
        }
    }
}

/// Its block is gone at any moment of the start, also before it has seen the drive's answer.
TEST_F(MasterRing, IsNotAwaitedFromASlaveWhoseProgramIsGone)
{
    // Each pass takes the block away one cycle later, after 8 to 15 calls.
    for (int last_call = 8; last_call < 16; ++last_call) {
        SCOPED_TRACE(last_call);
        MC_GearIn_typ left{
            .Master = master, .Slave = slave, .RatioNumerator = 2, .RatioDenominator = 1, .Execute = true};
        int program = use(left);
        plc.cycles(last_call);
        plc.end_program(program);
        MC_GearIn_typ back{
            .Master = slave, .Slave = master, .RatioNumerator = 2, .RatioDenominator = 1, .Execute = true};
        program = use(back);
        plc.run(6s);
        // Both results are right, depending on whether the abandoned start still coupled the
        // slave. What must not happen is that the block goes on waiting.
        EXPECT_TRUE(back.InGear || back.ErrorID == error::master_axis_missing) << back.ErrorID;
        // In gear, the master follows twice the speed of a slave that stands, which is 0. Refused,
        // it keeps its own 100.
        EXPECT_NEAR(master.speed(), back.InGear ? 0 : 100, 1);
        plc.end_program(program);
        run_at(master, 100);
        stop(slave);
    }
}

/// The slave has left its master, and its next program went while its movement was on the way.
TEST_F(MasterRing, KeepsNoHomingWaitingWhenTheSlavesProgramIsGone)
{
    raise(gear.Execute);
    ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    stop(slave);
    stop(master);
    MC_MoveAdditive_typ left{
        .Axis = slave, .Distance = 10, .Velocity = 1000, .Acceleration = 10'000, .Deceleration = 10'000};
    const int program = use(left);
    left.Execute = true;
    // The program ends as soon as the movement is known to the axis, before the block can follow
    // it to its end.
    ASSERT_TRUE(until([&] { return slave.axis->movement.subject != movement::none; }));
    plc.end_program(program);
    master.home.Execute = false;
    plc.cycles(1);
    master.home.Execute = true;
    plc.run(2s);
    // The homing has to finish within the 2 s although no block is left to report the end of the
    // slave's movement.
    EXPECT_TRUE(master.home.Done) << master.home.ErrorID;
}

// The event movement is active but still waits for its input, so the slave goes on following the
// master and leading back would still close a ring.
TEST_F(MasterRing, IsClosedByNoCouplingBehindASlaveThatFollowsUntilAnEvent)
{
    raise(gear.Execute);
    ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    MC_KQ_EventMoveVelocity_typ event{.Axis = slave,
                                      .EventInput = {.SourceParID = parid::digital_inputs_status_trigger1},
                                      .Velocity = 50,
                                      .Acceleration = 1000,
                                      .Deceleration = 1000,
                                      .Mode = event_move_mode::once,
                                      .Execute = true};
    use(event);
    // Active alone does not mean that the slave has left the gear; nothing in this test sets off
    // the event.
    ASSERT_TRUE(until([&] { return event.Active; })) << event.ErrorID;
    EXPECT_EQ(lead_back(MC_GearIn_typ{.RatioNumerator = 2, .RatioDenominator = 1}),
              error::master_axis_missing);
    EXPECT_NEAR(master.speed(), 100, 1);
}

} // namespace
