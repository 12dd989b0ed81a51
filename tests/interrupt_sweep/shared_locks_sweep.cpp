// Every lock, pool and table of the library is met by two blocks that share it. The real and the virtual axis of a channel
// have a list each, so nothing but the channel's locks stands between their blocks.

#include "contest.h"

#include "automat_control.h"
#include "axis_errors.h"
#include "axis_parameters.h"
#include "cam_calculation.h"
#include "cam_switches.h"
#include "cams.h"
#include "cyclic_data.h"
#include "cyclic_moves.h"
#include "digital_io.h"
#include "drive_setup.h"
#include "drive_state.h"
#include "gears.h"
#include "homing.h"
#include "jog.h"
#include "load_limits.h"
#include "parameter_lists.h"
#include "parid_access.h"
#include "parid_transfer.h"
#include "position_compensation.h"
#include "power_meter.h"
#include "shifts.h"
#include "touch_probes.h"
#include "traces.h"
#include "velocity_control.h"

#include "block_parameter.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "state/library_records.h"

#include <cstring>

namespace sweep
{
namespace
{

// The movement of 50 at a speed of 5000 needs 5000² / (2 · 1'000'000) = 12.5 to speed up and as
// much to brake, so it still runs half its way at full speed.
constexpr float steep = 1'000'000;

/// Returns the value that a parameter of the axis's drive has now.
template <class Value>
Value value_in_drive(Machine& machine, DRX40AXIS_typ& axis, uint16_t par_id)
{
    // Starts at zero, so a read that brings nothing shows up as 0 and not as whatever was on the
    // stack.
    Value value{};
    // The block gets an address and `any_data_type` but no size, so the caller has to choose a
    // `Value` as wide as the parameter.
    machine.execute(MC_KQ_ReadParID_typ{
        .Axis = &axis, .ParID = par_id, .DataAddress = &value, .DataType = any_data_type});
    return value;
}

/// The simulated drive has been asked for so many function blocks in this trial, and for none of them twice.
void expect_created(const Machine& machine, size_t count)
{
    const std::vector<uint32_t> created = machine.written(parid::function_block_create);
    // Both counts are needed. With four expected, the writes a, b, b, c have the right number but
    // only three different values, and a, b, c, d, d have four different values but one write too
    // many.
    EXPECT_EQ(std::set(created.begin(), created.end()).size(), count);
    EXPECT_EQ(created.size(), count);
}

// ---- The list lock and the service fields of an axis

TEST(SharedLocks, ReadersOfParametersGetTheirOwnValues)
{
    Machine machine(Drive::emulated);
    int32_t end = 0;
    MC_KQ_ReadParID_typ number{.Axis = &machine.axis,
                               .ParID = parid::software_end_positive,
                               .DataAddress = &end,
                               .DataType = any_data_type};
    // This text and the one of `other_text` differ in their sign, so an answer that reaches the
    // wrong block cannot pass for the right one.
    MC_KQ_ReadParIDText_typ text{.Axis = &machine.axis, .ParID = parid::software_end_negative};
    MC_KQ_ReadParIDText_typ other_text{.Axis = &machine.axis, .ParID = parid::software_end_positive};
    const Contender reads_text = {text, {.check = [&] { EXPECT_STREQ(text.DataText, "-8000000"); }}};
    // `std::exchange` sets `end` back to 0 after the comparison. Otherwise a trial in which
    // nothing arrives would pass with the value of the trial before.
    machine.sweep({.one = {number, {.check = [&] { EXPECT_EQ(std::exchange(end, 0), 8'000'000); }}},
                   .other = reads_text});
    machine.sweep({.one = reads_text,
                   .other = {other_text, {.check = [&] { EXPECT_STREQ(other_text.DataText, "8000000"); }}},
                   .alike = true});
}

// A list that the user hands over and a single parameter written by number meet on one axis. Each
// has to reach the drive exactly once, neither dropped nor sent a second time.
TEST(SharedLocks, AUsersListAndAWrittenParameterBothArrive)
{
    Machine machine(Drive::simulated);
    par_entry_text9 entries[] = {{parid::lag_error_warning, "100"}};
    // `length` counts bytes and not entries. The list only points to `entries`, and the block only
    // to the list, so both have to stay alive until the sweep is over.
    const ParList list = {.length = sizeof(entries), .entries = entries, .mode = par_list_mode::text9};
    MC_KQ_InitParList_typ send_list{.Axis = &machine.axis, .ParList = &list};
    MC_WriteParameter_typ write{
        .Axis = &machine.axis, .ParameterNumber = plcopen_parameter::sw_limit_pos, .Value = 5000};
    // The drive records raw 32-bit values: the text "100" arrives as the bits of the float 100.0,
    // while the limit of 5000 is an integer and is compared as it is. Vectors with one element
    // demand one write each.
    machine.sweep({.one = send_list, .other = write, .check = [&] {
                       EXPECT_EQ(machine.written(parid::lag_error_warning),
                                 std::vector{std::bit_cast<uint32_t>(100.0F)});
                       EXPECT_EQ(machine.written(parid::software_end_positive), std::vector{5000U});
                   }});
}

/// One of the two always waits in line for the other, and neither loses its place.
TEST(SharedLocks, AMovementAndAReaderBothHaveTheirTurn)
{
    Machine machine(Drive::emulated);
    MC_MoveAdditive_typ move{.Axis = &machine.axis,
                             .Distance = 50,
                             .Velocity = 5000,
                             .Acceleration = steep,
                             .Deceleration = steep};
    int32_t end = 0;
    MC_KQ_ReadParID_typ read{.Axis = &machine.axis,
                             .ParID = parid::software_end_positive,
                             .DataAddress = &end,
                             .DataType = any_data_type};
    // Neither value is looked at here; what counts is that both blocks come to their end, wherever
    // one breaks into the other. `end` is there because the reader needs an address.
    machine.sweep({.one = move, .other = read});
}

/// Whoever writes may come in between a look at what the drive has and the list that relies on it, or the other way round.
TEST(SharedLocks, TheNextMovementHasItsOwnSpeedBehindAWrittenOne)
{
    Machine machine(Drive::emulated);
    // An untouched copy of the inputs. The sweep works on `move` itself, so the check needs a
    // block of its own that starts afresh.
    const MC_MoveAdditive_typ next{.Axis = &machine.axis,
                                   .Distance = 50,
                                   .Velocity = 5000,
                                   .Acceleration = steep,
                                   .Deceleration = steep};
    MC_MoveAdditive_typ move = next;
    float speed = 0;
    const MC_KQ_ReadParID_typ read{.Axis = &machine.axis,
                                   .ParID = parid::move_speed_positive,
                                   .DataAddress = &speed,
                                   .DataType = any_data_type};
    // The writer goes once through the same axis as the movement and once through the twin, which
    // has another list but reaches the same drive.
    for (DRX40AXIS_typ* through : {&machine.axis, &machine.twin}) {
        // 7 is far from the 5000 of the movement. If the library went on believing that the drive
        // still has 5000, it would leave the speed out of the next movement, and the check would
        // read 7.
        MC_KQ_WriteParIDText_typ write{.Axis = through, .ParID = parid::move_speed_positive, .DataText = "7"};
        machine.sweep({.one = move, .other = write, .check = [&] {
                           machine.execute(next);
                           machine.execute(read);
                           EXPECT_EQ(speed, next.Velocity);
                       }});
    }
}

// Puts the answers of a homing into the simulated drive before any block asks for them, and
// returns the inputs of a block that will find them. It needs a machine with `Drive::simulated`,
// since it writes to `machine.drive`. The values are set once and serve all trials.
MC_KQ_HomeDrxEncoder_typ homing_of_encoder(Machine& machine)
{
    const uint16_t homed = block_parameter(drive_block::Type::bit, drive_block::bit::result_value1_ui1, 15);
    // All bits are set, so whichever of them the block looks at says yes.
    machine.drive->set<uint8_t>(homed, 0xFF);
    machine.drive->set<int32_t>(parid::encoder1_homing_offset, 123);
    return {.Axis = &machine.axis, .Encoder = 1, .HomingMode = home_mode::direct, .ReadHomingOffset = 1};
}

// A homing changes the position while a reader uses the same axis. The movement that follows shows
// whether the library starts from the new position or from one it remembered.
TEST(SharedLocks, TheNextMovementBeginsAtThePositionOfAHoming)
{
    Machine machine(Drive::emulated);
    MC_Home_typ home{.Axis = &machine.axis, .Position = 1234, .HomingMode = home_mode::direct};
    uint32_t value = 0;
    MC_KQ_ReadParID_typ reader{.Axis = &machine.axis,
                               .ParID = parid::basis_movements_position_period,
                               .DataAddress = &value,
                               .DataType = any_data_type};
    // From the second trial on, the axis stands at 1244 when it is homed to 1234 again. A movement
    // by 10 then has to end at 1244; one that began at the remembered place would end at 1254.
    const auto moves_on = [&] {
        EXPECT_EQ(machine.axis.status.position, 1234);
        machine.execute(MC_MoveAdditive_typ{.Axis = &machine.axis,
                                            .Distance = 10,
                                            .Velocity = 10000,
                                            .Acceleration = steep,
                                            .Deceleration = steep});
        EXPECT_EQ(machine.axis.status.position, 1244);
    };
    machine.sweep({.one = {home, {.check = moves_on}}, .other = reader});
}

/// The axis may get new units between any two steps in which a jog begins.
TEST(SharedLocks, AJogHasTheUnitsOfItsAxis)
{
    Machine machine(Drive::emulated);
    MC_KQ_JogVelocity_typ jog{.Axis = &machine.axis,
                              .Velocity = 500,
                              .Acceleration = 100'000,
                              .Deceleration = 100'000,
                              .JogPositive = true};
    MC_KQ_InitModPos_typ units{.Axis = &machine.axis};
    const auto runs_in_present_units = [&] {
        // The units are read from the axis and not from `units.Factor`, because the change of
        // units may have been refused, and then the old factor still holds.
        const uint32_t present = motion_library::object_of(&machine.axis).modulo.units;
        // `status.speed` is in units of the drive: 500 with a factor of 2 is 1000, and with 3 it
        // is 1500. The check waits for the speed instead of looking once, since 500 at an
        // acceleration of 100'000 takes 5 ms to build up.
        EXPECT_TRUE(machine.until([&] { return std::abs(machine.axis.status.speed - 500.F * present) < 1; }))
            << machine.axis.status.speed << " units/s of the drive, " << present << " make one";
    };
    // Once the jog has the axis, new units may be refused for its state, and the other way round.
    // One winner is therefore enough, but a jog that runs must fit the units that are in force.
    machine.sweep({.one = {jog, {.arrived = [&] { return jog.Jogging; }, .check = runs_in_present_units}},
                   .other = units,
                   .winners = Winners::one_or_both,
                   .refusals = {error::axis_state_not_allowed},
                   .prepare = [&] { units.Factor = units.Factor == 2 ? 3 : 2; }});
}

// A reader that is called while the position is being set may see the position before or after,
// but nothing in between, such as a new offset applied to half of the calculation.
TEST(SharedLocks, APositionThatIsSetIsSeenWhole)
{
    Machine machine(Drive::emulated, {.attributes = R"(PLCopen_ModPos="3600,1")"});
    // With `set_position` the position in the drive stays at 0, as the check of this block
    // demands, and only the position that the reader gets becomes 1234.
    MC_Home_typ home{.Axis = &machine.axis, .Position = 1234, .HomingMode = home_mode::set_position};
    MC_ReadActualPosition_typ reader{.Axis = &machine.axis};
    // This runs at each call of the reader and not only at its end, because a mixed value could be
    // there for one cycle only.
    const auto sees_old_or_new = [&](int) {
        EXPECT_TRUE(reader.Position == 0 || reader.Position == home.Position) << reader.Position;
    };
    machine.sweep({.one = {home, {.check = [&] { EXPECT_EQ(machine.axis.status.position, 0); }}},
                   .other = {reader, {.each_call = sees_old_or_new}},
                   .prepare = [&] {
                       // The output still has the value of the last trial, and the axis would
                       // still be at 1234. Both go back to 0, or old and new could not be told
                       // apart.
                       reader.Position = 0;
                       machine.execute(MC_Home_typ{.Axis = &machine.axis, .HomingMode = home_mode::direct});
                   }});
}

TEST(SharedLocks, TheHomingOfAnEncoderGetsItsOwnAnswers)
{
    Machine machine(Drive::simulated);
    MC_KQ_HomeDrxEncoder_typ home = homing_of_encoder(machine);
    // It reads through the same axis while the homing waits for its offset. If the homing took the
    // answer meant for this reader, its `HomingOffset` would not be the 123 that was put into the
    // drive.
    MC_ReadParameter_typ reads_on{.Axis = &machine.axis,
                                  .ParameterNumber = plcopen_parameter::max_acceleration_torque};
    machine.sweep({.one = {home, {.check = [&] { EXPECT_EQ(home.HomingOffset, 123); }}}, .other = reads_on});
}

TEST(SharedLocks, AnEncoderIsHomedByOneBlockAtATime)
{
    Machine machine(Drive::simulated);
    MC_KQ_HomeDrxEncoder_typ one = homing_of_encoder(machine);
    // A copy is enough, as the answers in the drive are already prepared and are the same for
    // both.
    MC_KQ_HomeDrxEncoder_typ other = one;
    // The number tells the homings of an encoder apart. Two blocks with the same number would both
    // take one homing for their own.
    machine.sweep({.one = one, .other = other, .winners = Winners::one_or_both, .alike = true, .check = [&] {
                       EXPECT_NE(one.HomingNumber, other.HomingNumber);
                   }});
}

// ---- The stop settings

TEST(SharedLocks, TheFirstStopKeepsTheAxis)
{
    Machine machine(Drive::emulated);
    MC_Stop_typ one{.Axis = &machine.axis};
    MC_Stop_typ other = one;
    const Habits holds_axis = {
        .check = [&] { EXPECT_EQ(machine.axis.plcopen_state, plcopen_state::stopping); }};
    // Takes the habits by value and adds to the copy, so `holds_axis` stays as it is for the
    // second block. The stop is captured by reference and has to be a variable that outlives the
    // sweep, as `one` and `other` do.
    const auto never_aborted = [](const MC_Stop_typ& stop, Habits habits) {
        habits.each_call = [&stop](int) { EXPECT_FALSE(stop.CommandAborted); };
        return habits;
    };
    // The later stop has to be refused with an error. It must not take the axis over, which the
    // first would show as `CommandAborted`; this is looked at in each call, since such an output
    // may be set briefly.
    machine.sweep({.one = {one, never_aborted(one, holds_axis)},
                   .other = {other, never_aborted(other, holds_axis)},
                   .winners = Winners::one,
                   .refusals = {error::movement_not_allowed},
                   .alike = true});
}

// ---- Cyclic data

/// A block that reads a parameter of the simulated drive in every cycle, and finds its value.
struct CyclicReader
{
    // Each parameter gets its own number as its value. Two readers with different parameters thus
    // expect different values, and one that is served from the slot of the other is noticed.
    CyclicReader(Machine& machine, DRX40AXIS_typ& axis, uint16_t par_id,
                 uint16_t mode = cyclic_read_mode::in_turn)
        : block{
              .Axis = &axis, .ParID = par_id, .DataAddress = &value, .DataType = any_data_type, .Mode = mode}
    {
        machine.drive->set<uint32_t>(par_id, par_id);
    }

    // The value is cleared once it has been compared, so the next trial has to read it anew. The
    // contender refers to this reader, which has to live as long as the sweep.
    Contender contender()
    {
        return {block, {.check = [this] { EXPECT_EQ(std::exchange(value, 0), block.ParID); }}};
    }

    // `block` keeps the address of this field. A copied or moved reader would still write into the
    // old one, so readers are built in place and stay there.
    uint32_t value = 0;
    MC_KQ_CyclicRead_typ block;
};

TEST(SharedLocks, ReadSlotsAreGivenOnce)
{
    Machine machine(Drive::simulated);
    CyclicReader one(machine, machine.axis, parid::motor_torque);
    // The second reader belongs to the other axis of the drive and wants its value in every cycle,
    // while the first takes its turn. The slots they book come from the same drive.
    CyclicReader other(machine, machine.twin, parid::speed_gain, cyclic_read_mode::every_cycle);
    machine.sweep({.one = one.contender(), .other = other.contender(), .books_anew = true});
}

TEST(SharedLocks, WriteSlotsAreGivenOnce)
{
    Machine machine(Drive::simulated);
    uint32_t values[2] = {};
    MC_KQ_CyclicWrite_typ one{.Axis = &machine.axis,
                              .ParID = parid::speed_gain,
                              .DataAddress = &values[0],
                              .DataType = any_data_type};
    MC_KQ_CyclicWrite_typ other{.Axis = &machine.twin,
                                .ParID = parid::lag_error_warning,
                                .DataAddress = &values[1],
                                .DataType = any_data_type};
    // Both parameters are references, and have to be: the check runs long after this lambda has
    // returned and looks at the value that `prepare` has set for the present trial.
    const auto writes = [&](MC_KQ_CyclicWrite_typ& block, const uint32_t& value) {
        return Contender(block,
                         {.check = [&] { EXPECT_EQ(machine.drive->get<uint32_t>(block.ParID), value); }});
    };
    // The first trial writes 1 and 1'000'001, the second 2 and 1'000'002. The two values of a
    // trial differ from each other and from those of the trial before, so neither a leftover nor
    // an exchanged one passes.
    machine.sweep({.one = writes(one, values[0]),
                   .other = writes(other, values[1]),
                   .alike = true,
                   .books_anew = true,
                   .prepare = [&] { values[1] = ++values[0] + 1'000'000; }});
}

/// The simulated drive ends an interval in every tenth cycle.
MC_KQ_PowerMeter_typ counting_meter(Machine& machine)
{
    // The count lives in the lambda and starts anew with each call of this function. Call it once
    // for a machine: a second program would write its own count over that of the first. After
    // 65535 the count goes on at 0.
    machine.plc.program(3, [&machine, intervals = uint16_t{0}]() mutable {
        machine.drive->set(parid::powermeter_cycle_counter, ++intervals);
    });
    return {.Axis = &machine.axis, .Mode = power_meter_mode::drive_mode_1, .IntervalTime = 1000};
}

// The meter is only the rival here. What is checked is the reader on the twin, which has to find
// its own value although the meter books cyclic data of the same drive.
TEST(SharedLocks, APowerMeterLeavesOthersTheirSlots)
{
    Machine machine(Drive::simulated);
    MC_KQ_PowerMeter_typ meter = counting_meter(machine);
    CyclicReader reader(machine, machine.twin, parid::motor_torque);
    machine.sweep({.one = meter, .other = reader.contender(), .books_anew = true});
}

// ---- Drive blocks

TEST(SharedLocks, DriveBlocksAreGivenOnce)
{
    Machine machine(Drive::simulated);
    MC_KQ_TouchProbe_typ one{.Axis = &machine.axis,
                             .TriggerParID = parid::digital_inputs_status_trigger1,
                             .PositionParID = parid::position_controller_actual_position,
                             .Flags = probe_flag::without_window};
    MC_KQ_TouchProbe_typ other = one;
    other.Axis = &machine.twin;
    // Both probes are alike except for their axis, so the four blocks in the drive are two for
    // each. A number given to both would make the set in `expect_created` smaller than four.
    machine.sweep({.one = one, .other = other, .alike = true, .books_anew = true, .check = [&] {
                       expect_created(machine, 4);
                   }});
}

TEST(SharedLocks, ATouchProbeSlotHasOneBlock)
{
    Machine machine(Drive::emulated);
    // Both blocks name the same trigger input, through different axes of one drive, so only one of
    // them may get it.
    MC_TouchProbe_typ one{
        .Axis = &machine.axis,
        .TriggerInput = {trigger_source::trigger1, trigger_edge::rising, probe_position::actual, 1}};
    MC_TouchProbe_typ other = one;
    other.Axis = &machine.twin;
    // No trigger comes, and a probe outlives `Execute`.
    MC_AbortTrigger_typ abort{.Axis = &machine.axis, .TriggerInput = one.TriggerInput};
    const auto waits = [&](MC_TouchProbe_typ& probe) {
        const auto end_without_execute = [&](int) {
            // This makes pulses: a call that finds `Execute` set clears it, so the next one gives
            // a new rising edge. It begins only when neither probe has `Execute` any more, because
            // an earlier abort would end a probe that the trial still needs.
            abort.Execute = !abort.Execute && probe.Busy && !one.Execute && !other.Execute;
            machine.plc.call(abort);
        };
        return Contender(probe,
                         {.arrived = [&probe] { return probe.Busy && probe.ConfiguredAxis != nullptr; },
                          .each_call = end_without_execute});
    };
    machine.sweep({.one = waits(one), .other = waits(other), .winners = Winners::one, .alike = true});
}

TEST(SharedLocks, CamSwitchesHaveASlotAndARouterInputEach)
{
    Machine machine(Drive::simulated);
    MC_KQ_DigitalCamSwitch_typ one{.Axis = &machine.axis, .Tracks = {{.LastOnPosition = {20}}}};
    MC_KQ_DigitalCamSwitch_typ other = one;
    other.Axis = &machine.twin;
    // The router has one input for each switch. If both switches took the first input, `first`
    // would have two entries and `second` none.
    const auto have_their_own = [&] {
        expect_created(machine, 3); // two switches and their router
        using namespace drive_block;
        const auto first = machine.written(block_parameter(Type::bit, bit::parid_input1, 15));
        const auto second = machine.written(block_parameter(Type::bit, bit::parid_input2, 15));
        // The sizes come first, because two vectors of different length are unequal as well, and
        // the last comparison would then pass with both switches on one input.
        ASSERT_EQ(first.size(), 1U);
        ASSERT_EQ(second.size(), 1U);
        EXPECT_NE(first, second);
    };
    machine.sweep({.one = one, .other = other, .alike = true, .books_anew = true, .check = have_their_own});
}

// ---- Send and receive channels

TEST(SharedLocks, SendChannelsAreGivenOnce)
{
    Machine machine(Drive::emulated);
    MC_KQ_InitSendParID_typ one{.Axis = &machine.axis, .ParID = parid::position_controller_actual_position};
    MC_KQ_InitSendParID_typ other{.Axis = &machine.twin, .ParID = parid::vax_position};
    // The channels are numbered from 1 and the array from 0. If both blocks were given the same
    // channel, it could name only one of the two parameters, and one of the comparisons would
    // fail.
    const auto have_their_own = [&] {
        const auto info = machine.execute(MC_KQ_GetParIDTransferInfo_typ{.Axis = &machine.axis});
        EXPECT_EQ(info.SendChannel[one.SendChannel - 1].ParID, one.ParID);
        EXPECT_EQ(info.SendChannel[other.SendChannel - 1].ParID, other.ParID);
    };
    machine.sweep({.one = one, .other = other, .alike = true, .books_anew = true, .check = have_their_own});
}

/// The master runs and the real axes stand, so the values that arrive tell whose they are.
Contender transferring(Machine& machine, MC_KQ_InitMasterParIDTransfer_typ& block)
{
    // `ReceiveParID` is an output of the block and known only after the trial, so it is read in
    // here. The tolerance of 10 leaves room for the way the master goes between sending and
    // reading.
    const auto arrives = [&] {
        EXPECT_NEAR(value_in_drive<int32_t>(machine, *block.Slave, block.ReceiveParID),
                    block.Master->status.position, 10);
    };
    return {block, {.check = arrives}};
}

TEST(SharedLocks, ReceiveChannelsAreGivenOnce)
{
    Machine machine(Drive::emulated);
    MC_KQ_InitMasterParIDTransfer_typ one{.Master = &machine.master, .Slave = &machine.axis};
    // The slaves are two axes of one drive, which share its receive channels, and each has a
    // master of its own whose position differs from that of the other.
    MC_KQ_InitMasterParIDTransfer_typ other{.Master = &machine.other_axis, .Slave = &machine.twin};
    machine.sweep({.one = transferring(machine, one),
                   .other = transferring(machine, other),
                   .alike = true,
                   .books_anew = true,
                   .check = [&] { EXPECT_NE(one.ReceiveParID, other.ReceiveParID); }});
}

TEST(SharedLocks, TwoDrivesSendEachOtherValues)
{
    Machine machine(Drive::emulated);
    // The roles are crossed: the master of one block is the slave of the other. Blocks that held
    // one drive while waiting for the second would wait for each other here and not come to an
    // end.
    MC_KQ_InitMasterParIDTransfer_typ one{.Master = &machine.master, .Slave = &machine.axis};
    MC_KQ_InitMasterParIDTransfer_typ other{.Master = &machine.axis, .Slave = &machine.master};
    machine.sweep({.one = transferring(machine, one),
                   .other = transferring(machine, other),
                   .alike = true,
                   .books_anew = true});
}

TEST(SharedLocks, CyclicSetValuesHaveAReceiveChannelOfTheirOwn)
{
    Machine machine(Drive::emulated);
    MC_KQ_MoveCyclicVelocity_typ move{
        .Axis = &machine.twin, .Velocity = 500, .Acceleration = steep, .Deceleration = steep};
    MC_KQ_InitMasterParIDTransfer_typ transfer{.Master = &machine.master, .Slave = &machine.axis};
    // Set values and the transferred position come into the same drive. On a common channel the
    // twin would take the position of the master for its speed and miss the 500.
    machine.sweep(
        {.one = {move, {.check = [&] { EXPECT_NEAR(machine.twin.status.speed, move.Velocity, 1); }}},
         .other = transferring(machine, transfer),
         .books_anew = true});
}

// ---- Cam profiles and data objects

const CamProfile_typ flat_cam = line_cam(1000, 500);
// Same length of the master as `flat_cam`, but another height of the slave.
const CamProfile_typ steep_cam = line_cam(1000, 2000);

/// Returns where the cam of a data object ends.
float end_of_cam(Machine& machine, const char (&name)[13])
{
    // The position asked for is the full master length of 1000, and both factors are 1, so the
    // answer is the unscaled height: 7 for `line_cam(1000, 7)`. Cams of another length need
    // another position.
    MC_KQ_GetCamSlavePosition_typ ask{.Master = &machine.twin,
                                      .Slave = &machine.axis,
                                      .MasterPosition = 1000,
                                      .MasterFactor = 1,
                                      .SlaveFactor = 1};
    // Copies the whole array with its terminating zero. The parameter is a reference to an array
    // of 13, so a name in a buffer of another size does not compile.
    std::memcpy(ask.DataObjectName, name, sizeof(name));
    return machine.execute(ask).SlavePosition;
}

TEST(SharedLocks, PlacesInTheCamTableAreGivenOnce)
{
    Machine machine(Drive::emulated);
    add_cam_object(machine.plc, "FLAT", flat_cam);
    add_cam_object(machine.plc, "STEEP", steep_cam);
    MC_CamTableSelect_typ one{.Slave = &machine.axis, .CamTable = "FLAT"};
    MC_CamTableSelect_typ other{.Slave = &machine.twin, .CamTable = "STEEP"};
    // A reference into the table of the library itself, so the checks see what stands there after
    // each trial. `CamTableID` counts from 1.
    const auto& table = motion_library::object_of(&machine.axis).mcMod->camProfile;
    const auto is_listed = [&](MC_CamTableSelect_typ& block) {
        return Contender(block,
                         {.check = [&] { EXPECT_STREQ(table[block.CamTableID - 1].name, block.CamTable); }});
    };
    machine.sweep({.one = is_listed(one), .other = is_listed(other), .alike = true, .books_anew = true});
}

TEST(SharedLocks, DownloadsOfOneAxisBringTheirOwnData)
{
    Machine machine(Drive::simulated);
    MC_KQ_DownloadCamProfileData_typ cam{.Axis = &machine.axis, .DataAddress = &flat_cam.head, .Index = 3};
    par_entry_text9 entries[] = {{parid::lag_error_warning, "100"}};
    const ParSequ sequence = {
        .length = sizeof(entries), .entries = entries, .index = 1, .format = par_list_mode::text9};
    MC_KQ_DownloadParSequ_typ parameters{.Axis = &machine.axis, .ParSequ = &sequence};
    std::string& cam_in_drive = machine.drive->block(parid::cam_data, cam.Index);
    std::string& sequence_in_drive = machine.drive->block(parid::sequence_data, sequence.index);
    // Each download runs alone first. What it leaves in the drive is the measure for the sweep, so
    // this has to come before `brings` takes its copy.
    machine.execute(cam);
    machine.execute(parameters);
    // `alone` is a copy of the undisturbed result, and `data` refers to the living block in the
    // drive. It is emptied after each comparison, so each trial has to bring the data again. The
    // first line makes sure that there is something to compare.
    const auto brings = [](std::string& data) {
        EXPECT_NE(data, "");
        return Habits{.check = [&data, alone = data] { EXPECT_EQ(std::exchange(data, ""), alone); }};
    };
    machine.sweep({.one = {cam, brings(cam_in_drive)}, .other = {parameters, brings(sequence_in_drive)}});
}

TEST(SharedLocks, SavedCamsGetTheirOwnNames)
{
    Machine machine(Drive::emulated);
    CamProfile_typ cams[2];
    MC_KQ_SaveCamProfileObj_typ one{.DataObjectName = "ONE", .DataAddress = &cams[0].head};
    MC_KQ_SaveCamProfileObj_typ other{.DataObjectName = "OTHER", .DataAddress = &cams[1].head};
    const auto saves = [&](MC_KQ_SaveCamProfileObj_typ& block) {
        return Contender(block, {.check = [&] {
                             EXPECT_NEAR(end_of_cam(machine, block.DataObjectName),
                                         block.DataAddress->slave_period, 0.1);
                         }});
    };
    int height = 0;
    machine.sweep({.one = saves(one),
                   .other = saves(other),
                   .alike = true,
                   .prepare =
                       [&] {
                           // The heights are 1 and 2 in the first trial and 3 and 4 in the next.
                           // No height comes twice, and the tolerance of 0.1 keeps neighbours
                           // apart, so a cam of the rival or of an earlier trial is noticed.
                           for (CamProfile_typ& cam : cams)
                               cam = line_cam(1000, ++height);
                       },
                   .check = [&] { EXPECT_NE(one.Ident, other.Ident); }});
}

TEST(SharedLocks, TheEquationsServeOneCamAtATime)
{
    Machine machine(Drive::none);
    // The block points to `slave` and `cam` of the same object, so a calculation must not be moved
    // once its block is filled in.
    struct Calculation
    {
        float slave[4];
        CamProfile_typ cam;
        MC_KQ_CalcCamFromPoints_typ block;
    } one = {{0, 10, 50, 60}}, other = {{0, -40, 20, 5}};
    const auto computes = [&](Calculation& own) {
        // Static, because the block keeps the address and the sweep calls it after this lambda has
        // returned.
        static constexpr float master[] = {0, 100, 200, 300};
        own.block = {
            master,
            own.slave,
            std::size(master),
            &own.cam.head,
            {.mode = cam_interpolation::best_fit_degree_5, .numberOfPolynomials = 1, .masterPeriod = 300}};
        // The cam is computed without a rival first, and its bytes are what each trial has to give
        // again. Workspace shared by both calculations would mix the two curves and change them.
        machine.execute(own.block);
        return Contender(own.block, {.check = [&own, alone = bytes_of_cam(own.cam)] {
                             EXPECT_EQ(bytes_of_cam(std::exchange(own.cam, {})), alone);
                         }});
    };
    machine.sweep({.one = computes(one), .other = computes(other), .alike = true});
}

// ---- Error texts and traces

TEST(SharedLocks, ErrorTextsGoToTheirOwnReaders)
{
    Machine machine(Drive::emulated);
    char texts[2][240];
    // The parameter is a reference to the array, so `sizeof(text)` is 240 and not the size of a
    // pointer.
    const auto into = [](char(&text)[240]) {
        return ErrorTextConfig{text_format::terminated_lines, 80, sizeof(text), 0, text,
                               BUILT_IN_ERROR_TEXTS};
    };
    MC_KQ_GetErrorText_typ any{into(texts[0]), {.Number = error::axis_changed}};
    MC_KQ_ReadAxisError_typ reader{
        .Axis = &machine.axis, .Mode = error_reading::with_text, .Configuration = into(texts[1])};
    // A read without `DataAddress` fails, and the sweep waits here for its `Error` instead of
    // success. This gives the axis an error to be read, with a text other than the one that `any`
    // asks for.
    const auto enter_error = [&] {
        MC_KQ_ReadParID_typ without_address{.Axis = &machine.axis, .ParID = parid::speed_gain};
        machine.execute(without_address, without_address.Error);
    };
    machine.sweep(
        {.one = {any,
                 {.check =
                      [&] {
                          EXPECT_STREQ(texts[0],
                                       "The axis object was changed since last function block call");
                      }}},
         .other = {reader,
                   {.arrived = [&] { return reader.ErrorRecordValid; },
                    .check = [&] { EXPECT_STREQ(texts[1], "The specified data address is invalid"); }}},
         .prepare = enter_error});
}

TEST(SharedLocks, SavesOfTheNetworkTraceGetTheirOwnAnswers)
{
    Machine machine(Drive::emulated);
    MC_KQ_NetTrace_typ saves{net_trace_command::save, {"trace", storage_kind::file, 0, "USER"}};
    MC_KQ_NetTrace_typ fails{net_trace_command::save, {"trace", storage_kind::file, 0, "NO DEVICE"}};
    machine.execute(MC_KQ_NetTrace_typ{net_trace_command::switch_off});
    machine.execute(MC_KQ_NetTrace_typ{net_trace_command::reset});
    // One save has a device it can write to and the other has not. If the answers were exchanged,
    // the good one would report an error and the bad one would succeed.
    machine.sweep({.one = saves, .other = {fails, {.fails_with = error::see_error_record}}});
}

TEST(SharedLocks, SettingsOfTheParameterTraceGoToTheirOwnBlocks)
{
    Machine machine(Drive::emulated);
    // `load` points to `data` in the same object, which therefore has to stay where it is.
    struct Settings
    {
        TraceStorage file;
        ParTraceConfigData data;
        MC_KQ_ParTraceConfig_typ load;
    } one = {{"one", storage_kind::file, 0, "USER"}}, other = {{"other", storage_kind::file, 0, "USER"}};
    // Saves a configuration with the given time first and then returns a block that loads it. The
    // time is set to 0 after each comparison, so only a new load can bring it back. 0.25 and 0.5
    // are exact in binary and can be compared with `EXPECT_EQ`.
    const auto loads = [&](Settings& own, float time) {
        own.data.Trace = {.tracing_time = time,
                          .sampling_time = 0.001F,
                          .channel = {{&machine.axis.head, parid::position_controller_set_position}}};
        machine.execute(MC_KQ_ParTraceConfig_typ{trace_config_command::save, &own.data, own.file});
        own.load = {trace_config_command::load, &own.data, own.file};
        return Contender(own.load, {.check = [&own, time] {
                             EXPECT_EQ(std::exchange(own.data.Trace.tracing_time, 0), time);
                         }});
    };
    machine.sweep({.one = loads(one, 0.25F), .other = loads(other, 0.5F), .alike = true});
}

// ---- What a drive has only once

template <class Block>
void sweep_two_of(Machine& machine, const Block& inputs, std::set<uint16_t> refusals,
                  std::function<void()> prepare = {})
{
    // Each contender needs a block of its own, since a block keeps its state between calls. The
    // inputs are copied twice and stay as they were.
    Block one = inputs;
    Block other = inputs;
    machine.sweep({.one = one,
                   .other = other,
                   .winners = Winners::one,
                   .refusals = refusals,
                   .alike = true,
                   .prepare = prepare});
}

TEST(SharedLocks, AChannelHasOnePowerMeter)
{
    Machine machine(Drive::simulated);
    sweep_two_of(machine, counting_meter(machine), {error::block_already_active});
}

TEST(SharedLocks, AChannelHasOneVelocityControl)
{
    Machine machine(Drive::simulated);
    // Which of the two errors the loser gets depends on how far the winner has come, so both are
    // accepted.
    sweep_two_of(machine,
                 MC_KQ_VelocityControl_typ{.Axis = &machine.axis,
                                           .Mode = velocity_control_mode::coefficient_c0,
                                           .Acceleration = 1000,
                                           .Deceleration = 1000},
                 {error::block_already_active, error::axis_state_not_allowed});
}

TEST(SharedLocks, AChannelHasOneCompensation)
{
    Machine machine(Drive::simulated);
    // Plays the part of the drive: as soon as a mode other than 0 is written, the status says 6,
    // and with mode 0 it goes back to 0. Without it the status would not follow the mode.
    machine.plc.program(1, [drive = machine.drive] {
        constexpr uint16_t running = 6;
        drive->set<uint16_t>(parid::backlash_status,
                             drive->get<uint32_t>(parid::backlash_mode) != 0 ? running : 0);
    });
    sweep_two_of(machine,
                 MC_KQ_MechPosDeviationComp_typ{.Axis = &machine.axis,
                                                .Parameters = {.Mode = deviation_mode::backlash_by_speed,
                                                               .MaxFlangeChangeSpeed = 100,
                                                               .Backlash = 1}},
                 {error::block_already_active});
}

TEST(SharedLocks, ADirectionHasOneLoadLimit)
{
    Machine machine(Drive::simulated);
    MC_LimitLoad_typ forwards{.Axis = &machine.axis, .Load = 1, .Direction = load_direction::positive};
    MC_LimitLoad_typ backwards{.Axis = &machine.axis, .Load = 2, .Direction = load_direction::negative};
    MC_KQ_LimitLoad_typ whole{.Axis = &machine.axis};
    constexpr uint32_t limits_by_parameter = 2;
    const auto is_on = [&] {
        EXPECT_EQ(machine.drive->get<uint32_t>(parid::torque_limiter_mode), limits_by_parameter);
    };
    // `source` is captured by value, because it is gone when the check runs; `block` is a
    // reference to a variable of the test and remains.
    const auto limits = [&](MC_LimitLoad_typ& block, uint16_t source) {
        return Contender(block, {.check = [&, source] {
                             is_on();
                             // The limit is found in two steps: the source parameter has the
                             // number of another parameter, and that one has the load. A direction
                             // that points to the wrong place gives 1 instead of 2, or the other
                             // way round.
                             EXPECT_EQ(machine.drive->get<float>(machine.drive->get<uint16_t>(source)),
                                       block.Load);
                         }});
    };
    // Opposite directions do not exclude each other, so both blocks have to succeed and find their
    // own load.
    machine.sweep({.one = limits(forwards, parid::torque_limiter_parid_lim_t1_pos),
                   .other = limits(backwards, parid::torque_limiter_parid_lim_t1_neg),
                   .alike = true});
    // `whole` claims the positive direction as well, so it cannot go together with `forwards`, and
    // one of them is refused.
    machine.sweep({.one = limits(forwards, parid::torque_limiter_parid_lim_t1_pos),
                   .other = {whole, {.check = is_on}},
                   .winners = Winners::one,
                   .refusals = {error::block_already_active}});
}

TEST(SharedLocks, ADriveIsStartedByOneBlockAtATime)
{
    Machine machine(Drive::simulated);
    MC_KQ_NetworkInit_typ one{.Axis = &machine.axis, .Command = network_command::start};
    MC_KQ_NetworkInit_typ other = one;
    // Two starts may both succeed if one comes after the other has ended. Either way, a block that
    // says it is done must not say so on the strength of a start that is still under way.
    const Habits ends_with_start = {.check = [&] {
        machine.run(2);
        EXPECT_EQ(machine.axis.network.initialised, 1) << "done before the drive has started";
    }};
    machine.sweep({.one = {one, ends_with_start},
                   .other = {other, ends_with_start},
                   .winners = Winners::one_or_both,
                   .refusals = {error::input_parameter_invalid},
                   .alike = true,
                   .switched_off = true});
}

TEST(SharedLocks, ADriveSetsItselfUpForOneBlockAtATime)
{
    Machine machine(Drive::simulated);
    machine.drive->set(parid::identification_quality, 90.0F);
    MC_KQ_SetupInductionMotor_typ one{
        .Axis = &machine.axis, .Command = setup_command::start, .Parameters = {.Mode = 1}};
    MC_KQ_SetupInductionMotor_typ other = one;
    // The setup has to give the axis back when it ends, also where the rival was refused
    // meanwhile. A state left behind would keep the axis from the next block.
    const Habits leaves_axis = {
        .check = [&] { EXPECT_EQ(machine.axis.plcopen_state, plcopen_state::disabled); }};
    machine.sweep({.one = {one, leaves_axis},
                   .other = {other, leaves_axis},
                   .winners = Winners::one_or_both,
                   .refusals = {error::axis_state_not_allowed},
                   .alike = true,
                   .switched_off = true});

    float gain = 5;
    MC_KQ_WriteParID_typ write{
        .Axis = &machine.axis, .ParID = parid::speed_gain, .DataAddress = &gain, .DataType = any_data_type};
    // A plain write is no rival for the axis, only for the way to its parameters, so here both
    // have to come through.
    machine.sweep({.one = {one, leaves_axis}, .other = write, .switched_off = true});
}

// ---- Shifts

class Shifts : public testing::Test
{
protected:
    // Declared first, since the blocks below take the address of its axis. Each test gets a
    // fixture, and so a machine, of its own.
    Machine machine{Drive::emulated};

    /// The gear is left to itself.
    const std::function<void()> couple = [this] {
        MC_GearIn_typ gear{
            .Master = &machine.twin, .Slave = &machine.axis, .RatioNumerator = 1, .RatioDenominator = 1};
        // A gear has no end to wait for, so `InGear` is what this waits for.
        machine.execute(gear, gear.InGear);
        // Taken only when the gear is in, so a way made while coupling does not count as part of a
        // shift.
        start = machine.axis.status.position;
    };
    int32_t start = 0;

    MC_KQ_Offset_typ offset{.Axis = &machine.axis,
                            .Shift = 10,
                            .Velocity = 5000,
                            .Acceleration = steep,
                            .Mode = shift_mode::in_time};
    // Its shift of 3 differs from the 10 of the offset, so the sum tells which of them is missing.
    MC_KQ_Phasing_typ phase{.Axis = &machine.axis,
                            .Shift = 3,
                            .Velocity = 5000,
                            .Acceleration = steep,
                            .Mode = shift_mode::in_time};
};

TEST_F(Shifts, AnOffsetHasOneBlock)
{
    sweep_two_of(machine, offset, {error::offset_shift_active}, couple);
    // Another kind of block, but it works on the same offset, so it is kept out just like a second
    // `MC_KQ_Offset`.
    MC_KQ_OffsetVelocity_typ speed{.Axis = &machine.axis, .Acceleration = steep};
    machine.sweep({.one = offset,
                   .other = speed,
                   .winners = Winners::one,
                   .refusals = {error::offset_shift_active},
                   .prepare = couple});
}

TEST_F(Shifts, APhaseHasOneBlock)
{
    MC_Phasing_typ standard{.Master = &machine.twin,
                            .Slave = &machine.axis,
                            .PhaseShift = 5,
                            .Velocity = 5000,
                            .Acceleration = steep};
    // Unlike with two offsets, both may succeed here; a refusal is allowed but not demanded.
    machine.sweep({.one = phase,
                   .other = standard,
                   .winners = Winners::one_or_both,
                   .refusals = {error::phase_shift_active},
                   .prepare = couple});
}

TEST_F(Shifts, AnOffsetAndAPhaseAddUp)
{
    // `StartShift` follows `Valid`, so the shift is asked for only when the block is ready, and
    // the input drops again when `Valid` does. That gives the next trial a new rising edge.
    const auto shifts = [](auto& block) {
        return Contender(block, {.arrived = [&block] { return block.ShiftDone; },
                                 .each_call = [&block](int) { block.StartShift = block.Valid; }});
    };
    machine.sweep(
        {.one = shifts(offset), .other = shifts(phase), .alike = true, .prepare = couple, .check = [&] {
             // The twin does not move in this test and the ratio is 1:1, so the axis goes by 10 +
             // 3 = 13. A result of 10 or 3 would mean that one shift has overwritten the other.
             EXPECT_EQ(machine.axis.status.position - start, offset.Shift + phase.Shift);
         }});
}

} // namespace
} // namespace sweep
