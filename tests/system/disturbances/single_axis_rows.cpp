// Moves, stop, homing, jog and cyclic data under disturbances.

#include "disturbances.h"

#include "cyclic_data.h"
#include "gears.h"
#include "homing.h"
#include "jog.h"
#include "moves.h"
#include "power_and_status.h"

#include "block_parameter.h"
#include "parameter_ids.h"

namespace disturbances::single_axis_rows
{

// Runs the blocks that move, stop, home or jog a single axis, and those for its cyclic data,
// through disturb. Small templates fill in what a family of blocks has in common, such as speed,
// ramps and the behaviour after an error, so a test names only what is particular to its block.
// The homing tests need more: one couples and releases a slave beforehand, another makes the drive
// report homed encoders.
constexpr float fast = 10'000;
constexpr float hard = 500'000;
// For the blocks that go to an absolute target on a periodic axis: the absolute move and the jog
// to a target position.
const bench::AxisOptions periodic = {.attributes = R"(PLCopen_ModPos="3600,1")"};

/// After an error of a move, its movement goes on.
template <class Block>
void disturb_move(Block inputs, const bench::AxisOptions& axis = {}, Drives drives = Drives::both)
{
    // Overwrites what the caller has put in these members. The inputs come by value, so the
    // caller's block stays as it is.
    inputs.Velocity = fast;
    inputs.Acceleration = inputs.Deceleration = hard;
    disturb<Block>({.inputs = inputs, .drives = drives, .axis = axis, .after_error = AfterError::goes_on});
}

template <class Block>
void disturb_jog(Block inputs, const bench::AxisOptions& axis = {})
{
    inputs.Velocity = fast;
    inputs.Acceleration = inputs.Deceleration = hard;
    inputs.JogPositive = true;
    // Unlike the moves, a jog row leaves after_error at its default and says that the block
    // resumes.
    disturb<Block>({.inputs = inputs, .axis = axis, .resumes = true});
}

constexpr TriggerInput_typ trigger = {.EventSource = trigger_source::trigger1};

TEST(Disturbed, MC_MoveAbsolute) { disturb_move(MC_MoveAbsolute_typ{.Position = 3000}, periodic); }
TEST(Disturbed, MC_MoveAdditive) { disturb_move(MC_MoveAdditive_typ{.Distance = 3000}); }
TEST(Disturbed, MC_MoveVelocity) { disturb_move(MC_MoveVelocity_typ{}); }

TEST(Disturbed, MovesThatStopAfterATrigger)
{
    // The empty braces keep the default axis options. They are needed to reach the argument for
    // the drives behind them.
    disturb_move(MC_KQ_MoveAbsoluteTriggStop_typ{.TriggerInput = trigger, .Position = 3000}, {},
                 Drives::emulated);
    disturb_move(MC_KQ_MoveAdditiveTriggStop_typ{.TriggerInput = trigger, .Distance = 3000}, {},
                 Drives::emulated);
    disturb_move(MC_KQ_MoveVelocityTriggStop_typ{.TriggerInput = trigger}, {}, Drives::emulated);
}

TEST(Disturbed, MC_Halt)
{
    // The axis has to move beforehand, or the halt would have nothing to slow down.
    disturb<MC_Halt_typ>(
        {.inputs = {.Deceleration = 50'000}, .moving = true, .after_error = AfterError::goes_on});
}

/// A drive does not refuse a stop.
TEST(Disturbed, MC_Stop)
{
    disturb<MC_Stop_typ>({.inputs = {.Deceleration = 50'000}, .drives = Drives::emulated, .moving = true});
}

TEST(Disturbed, MC_Home) { disturb<MC_Home_typ>({.inputs = {.HomingMode = home_mode::direct}}); }

/// The slave of the axis has left its gear.
TEST(Disturbed, MC_HomeOfAnEarlierMaster)
{
    // Makes the axis a slave of the master, takes it out again with a halt, and then turns the
    // tested block to the master. The master is thus homed when it has had a slave but has none
    // any more.
    const auto couple_once = [](Machine& machine, MC_Home_typ& block) {
        MC_GearIn_typ gear = {.Master = &machine.master,
                              .Slave = &machine.axis,
                              .RatioNumerator = 1,
                              .RatioDenominator = 1,
                              .Execute = true};
        // Gives up after 1000 calls or at an error, so a gear that never engages fails the check
        // below and does not hang the test.
        for (int call = 0; call < 1000 && !gear.InGear && !gear.Error; ++call)
            machine.plc.in_cycle(2, [&] { machine.plc.call(gear); });
        EXPECT_TRUE(gear.InGear) << "error " << gear.ErrorID;
        // The halt takes the slave out of the gear. It has to be finished before the master is
        // homed.
        machine.execute(MC_Halt_typ{.Axis = &machine.axis, .Deceleration = hard});
        block.Axis = &machine.master;
        // The block is passed by reference, so each further preparation of the same block adds
        // another 10 and asks for a position that differs from the last.
        block.Position += 10;
    };
    disturb<MC_Home_typ>(
        {.inputs = {.HomingMode = home_mode::direct}, .drives = Drives::emulated, .prepare = couple_once});
}

TEST(Disturbed, MC_KQ_HomeDrxEncoder)
{
    // The simulated drive does not home an encoder by itself here, so the result byte that the
    // block reads is set beforehand, with all eight bits on.
    const auto encoders_are_homed = [](Machine& machine) {
        machine.drive->set<uint8_t>(
            block_parameter(drive_block::Type::bit, drive_block::bit::result_value1_ui1, 15), 0xFF);
    };
    disturb<MC_KQ_HomeDrxEncoder_typ>(
        {.inputs = {.Encoder = 1, .HomingMode = home_mode::direct, .ReadHomingOffset = 1},
         .drives = Drives::simulated,
         .set_up = encoders_are_homed});
}

TEST(Disturbed, MC_KQ_JogVelocity) { disturb_jog(MC_KQ_JogVelocity_typ{}); }
TEST(Disturbed, MC_KQ_JogLimitPosition) { disturb_jog(MC_KQ_JogLimitPosition_typ{.LastPosition = 100'000}); }

TEST(Disturbed, MC_KQ_JogTargetPosition)
{
    disturb_jog(MC_KQ_JogTargetPosition_typ{.TargetPosition = 3000, .GoToTarget = true}, periodic);
}

template <class Block>
void disturb_cyclic_data(uint16_t par_id)
{
    // Static, so the address in the row stays valid after this function has returned. Each block
    // type has its own, as each is another instance of the template.
    static int32_t value;
    disturb<Block>({.inputs = {.ParID = par_id, .DataAddress = &value, .DataType = any_data_type},
                    .drives = Drives::simulated,
                    .fresh_drive = true});
}

// The reading blocks get the motor torque, the writing ones the speed gain, a parameter that can
// be set.
TEST(Disturbed, MC_KQ_InitCyclicRead) { disturb_cyclic_data<MC_KQ_InitCyclicRead_typ>(parid::motor_torque); }
TEST(Disturbed, MC_KQ_CyclicRead) { disturb_cyclic_data<MC_KQ_CyclicRead_typ>(parid::motor_torque); }
TEST(Disturbed, MC_KQ_InitCyclicWrite) { disturb_cyclic_data<MC_KQ_InitCyclicWrite_typ>(parid::speed_gain); }
TEST(Disturbed, MC_KQ_CyclicWrite) { disturb_cyclic_data<MC_KQ_CyclicWrite_typ>(parid::speed_gain); }
TEST(Disturbed, MC_ReadActualTorque) { disturb<MC_ReadActualTorque_typ>({.drives = Drives::simulated}); }

} // namespace disturbances::single_axis_rows
