/*
 * Runs homings and the records of endless positions against the emulated drive and checks what is
 * sent to it, what the blocks report and which state the axis is left in. A homing block is built
 * with Execute already set and called once in each cycle until it reports an end. Between the
 * calls the tests play the part of the drive by writing to the axis and the manager. The record
 * tests keep a record of two copies in the fixture. It has to be registered before a homing can
 * restore from it, and once it is in use the cycles of the manager keep it up to date.
 */
#include "library_test.h"

#include "actions.h"
#include "axis_parameters.h"
#include "parameter_ids.h"
#include "parameter_lists.h"

using namespace motion_library;

namespace
{

class HomingTest : public LibraryTest
{
protected:
    MC_Home_typ homing(uint8_t mode, float position = 0)
    {
        return {.Axis = &axis, .Position = position, .HomingMode = mode, .Execute = true};
    }
    // True for any end, also for an error, so the callers check Done or ErrorID as well. False
    // means that there was no end within 50 cycles.
    bool ends(MC_Home_typ& block)
    {
        return call_until(
            MC_Home, block, [&] { return block.Done || block.Error || block.CommandAborted; }, 50);
    }
    int homings_sent() const
    {
        return static_cast<int>(std::ranges::count(manager.commands, ncHOMING, &SentCommand::subject));
    }
    /// The drive searches: the axis moves, the homing command has no end yet.
    void keep_searching(MC_Home_typ& block)
    {
        call_until(MC_Home, block, [&] { return object.axisState == state_homing; });
        // The cycle comes first and the answers of the drive are overwritten after it, so the
        // block finds a search under way in its next call.
        manager.cycle();
        axis.homing.homed = 0;
        axis.movement = {ncHOMING, 0};
    }
};

TEST_F(HomingTest, EachModeIsAMethodOfTheDrive)
{
    // With 100 units to one of the axis, 12.345 becomes 1234.5, which is rounded to the 1235
    // below. The two defaults belong to mode 0, whose row repeats them as 4 and 1.
    set_period_and_units(object.modulo, 0, 100);
    object.endless.homingModeDefault = 4;
    object.endless.homingFlagDefault = 1;
    struct
    {
        uint8_t mode, code, flag;
    } const modes[] = {{0, 4, 1},   {1, 0, 0}, {2, 2, 0}, {3, 4, 0},    {4, 5, 0},  {5, 0, 1},
                       {6, 133, 0}, {8, 1, 0}, {9, 7, 1}, {10, 135, 1}, {13, 9, 1}, {14, 10, 1}};
    for (const auto& m : modes) {
        SCOPED_TRACE(int(m.mode));
        MC_Home_typ home = homing(m.mode, 12.345F);
        ASSERT_TRUE(ends(home) && home.Done) << home.ErrorID;
        EXPECT_EQ(axis.homing.position, 1235);
        EXPECT_EQ(axis.homing.mode, m.code);
        EXPECT_EQ(axis.homing.mode_flag[3], m.flag);
        EXPECT_EQ(object.axisState, state_standstill);
        EXPECT_EQ(object.command.fb_id, 0);
    }
    MC_Home_typ unknown = homing(15);
    ASSERT_TRUE(ends(unknown));
    EXPECT_EQ(unknown.ErrorID, 29217);
}

TEST_F(HomingTest, SetsThePositionOfAPeriodicAxisWithoutHoming)
{
    set_period_and_units(object.modulo, 3600, 1);
    ModuloInit(object.modulo, 5000);
    axis.status.position = 5000;
    MC_Home_typ home = homing(7, 100);
    ASSERT_TRUE(ends(home) && home.Done) << home.ErrorID;
    // The 5000 of the drive is to count as 100, so the offset is 5000 - 100 = 4900. It goes out in
    // a list; no homing command is needed.
    EXPECT_EQ(manager.lists.back().value<int32_t>(929), 4900);
    EXPECT_EQ(object.modulo.inside, 100);
    EXPECT_EQ(homings_sent(), 0);
    EXPECT_EQ(object.axisState, state_standstill);
}

/// There is no other position to set: the next distance counts from where the axis is.
TEST_F(HomingTest, SettingThePositionOfALinearAxisChangesNothing)
{
    axis.status.position = 5000;
    manager.cycle();
    MC_Home_typ home = homing(7, 100);
    ASSERT_TRUE(ends(home) && home.Done) << home.ErrorID;
    manager.cycle(2);
    // Takes away what was sent before, so that the next list is the one of the move. Its target is
    // 5000 + 10; with a position of 100 it would be 110.
    manager.lists.clear();
    MC_MoveAdditive_typ move = {.Axis = &axis, .Distance = 10, .Velocity = 1000, .Execute = true};
    ASSERT_TRUE(call_until(MC_MoveAdditive, move, [&] { return !manager.lists.empty(); })) << move.ErrorID;
    EXPECT_EQ(manager.lists.back().value<int32_t>(115), 5010);
}

TEST_F(HomingTest, OnlyOneBlockHomesAnAxis)
{
    MC_Home_typ first = homing(2);
    keep_searching(first);
    MC_Home_typ second = homing(1);
    for (int i = 0; i < 5; ++i) {
        // The second block is called first in each cycle: being earlier must not help it while the
        // other one has the axis.
        MC_Home(&second);
        MC_Home(&first);
        manager.cycle();
    }
    EXPECT_EQ(second.ErrorID, 29207);
    EXPECT_EQ(object.axisState, state_homing);
    EXPECT_TRUE(first.Busy);
    axis.homing.homed = 1;
    axis.movement = {};
    EXPECT_TRUE(ends(first) && first.Done) << first.ErrorID;
}

/// The drive has homed the axis, the block still asks it about that.
TEST_F(HomingTest, NewEdgeNeverShowsTheEndOfTheOldHoming)
{
    // An inner step of the block, between the homing by the drive and Done. If the steps are
    // renumbered, this has to follow.
    constexpr uint8_t waiting_for_status = 15;
    MC_Home_typ home = homing(1, 100);
    ASSERT_TRUE(call_until(MC_Home, home, [&] { return home.State == waiting_for_status; }));
    // The block stays busy with the old homing when Execute is taken away. A Done after the new
    // edge must come from a second command, with the position 200.
    home.Execute = false;
    MC_Home(&home);
    ASSERT_TRUE(home.Busy);
    home.Position = 200;
    home.Execute = true;
    ASSERT_TRUE(ends(home) && home.Done) << home.ErrorID;
    EXPECT_EQ(axis.homing.position, 200);
    EXPECT_EQ(homings_sent(), 2);
}

TEST_F(HomingTest, EndsWhenTheDriveGivesUp)
{
    MC_Home_typ home = homing(2);
    keep_searching(home);
    // The movement is over while homed is still 0 from keep_searching: the drive has stopped
    // without a result.
    axis.movement = {};
    manager.object(axis).module->channel[0].status_block->status_word = 0;
    ASSERT_TRUE(ends(home));
    EXPECT_EQ(home.ErrorID, 29214);
    EXPECT_EQ(object.axisState, state_error_stop);
}

TEST_F(HomingTest, RefusesWhatIsNotPossible)
{
    struct
    {
        const char* what;
        DRX40AXIS_typ& axis;
        uint8_t mode;
        uint8_t controller_on;
        uint16_t axis_state;
        uint16_t error;
    } const cases[] = {
        {"virtual axes have no switches", vax, 2, 1, state_standstill, 29217},
        {"a search needs the controller", axis, 2, 0, state_disabled, 29206},
        {"moving", axis, 1, 1, state_discrete_motion, 29207},
        {"no record", axis, 11, 1, state_standstill, 29297},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // State and controller are written anew for each row, so no row depends on what the one
        // before has left.
        manager.library_object(c.axis).axisState = c.axis_state;
        c.axis.controller.on = c.controller_on;
        MC_Home_typ home = {.Axis = &c.axis, .HomingMode = c.mode, .Execute = true};
        // No cycle runs between the calls, so the refusal has to come without any answer of the
        // drive.
        for (int i = 0; i < 5 && !home.Error; ++i)
            MC_Home(&home);
        EXPECT_EQ(home.ErrorID, c.error);
    }
    EXPECT_EQ(homings_sent(), 0);
}

// ---- Records of endless positions

class RecordTest : public HomingTest
{
protected:
    RecordTest() { axis.simulation.mode = 0; }

    static constexpr EncoderData encoder = {.fine = 500,
                                            .count = 3,
                                            .position = 3500,
                                            .countingRange = 64,
                                            .divisor = 1,
                                            .multiplier = 1000,
                                            .fineRange = 1000};

    void register_record()
    {
        MC_KQ_InitEndlessPosition_typ init = {.Axis = &axis, .DataAddress = &record, .Execute = true};
        ASSERT_TRUE(call_until(MC_KQ_InitEndlessPosition, init, [&] { return init.Done; })) << init.ErrorID;
    }
    MC_KQ_CheckEndlessPosition_typ check(EndlessPosition_typ* address)
    {
        // A null address asks about the record that is registered for the axis. EXPECT is used
        // because ASSERT can't return from a function that has a result.
        MC_KQ_CheckEndlessPosition_typ block = {.Axis = &axis, .DataAddress = address, .Execute = true};
        EXPECT_TRUE(call_until(MC_KQ_CheckEndlessPosition, block, [&] { return block.Done; }));
        return block;
    }

    /// {12345, 0, 0, 0} with its checksum, twice.
    EndlessPosition_typ record = {{{{12345, 0, 0, 0}, 0x0C7FA1B9}, {{12345, 0, 0, 0}, 0x0C7FA1B9}}};
};

TEST_F(RecordTest, RepairsOneCopyWithTheOther)
{
    // The checksum of this copy no longer fits, but the other copy is whole. That is enough for
    // valid data, and registering writes the good copy over the bad one.
    record.copy[0].data.phaseInt = 7;
    EXPECT_TRUE(check(&record).DataValid);
    EXPECT_FALSE(check(&record).Registered);
    EXPECT_EQ(record.copy[0].data.phaseInt, 7); // checking mends nothing
    register_record();
    EXPECT_EQ(record.copy[0].data.phaseInt, 0);
    const auto registered = check(nullptr);
    EXPECT_TRUE(registered.Registered && registered.DataValid);

    // With both copies emptied there is nothing to repair from. The record can be registered all
    // the same, but restoring from it is refused.
    record = {};
    register_record();
    const auto empty = check(&record);
    EXPECT_TRUE(empty.Registered && !empty.DataValid);
    MC_Home_typ home = homing(11);
    ASSERT_TRUE(ends(home));
    EXPECT_EQ(home.ErrorID, 29297);
}

TEST_F(RecordTest, AnOverwrittenRecordIsReportedOnceAndWrittenAnew)
{
    register_record();
    manager.position_data = encoder;
    MC_Home_typ home = homing(1);
    ASSERT_TRUE(ends(home) && home.Done) << home.ErrorID;
    manager.cycle(3);
    const EndlessPosition_typ kept = record;
    manager.errors.clear();
    // Changes one copy without its checksum. Three cycles follow, yet there must be a single
    // error, and both copies must be back as they were.
    record.copy[0].data.refOffset += 1000;
    manager.cycle(3);
    ASSERT_EQ(manager.errors.size(), 1U);
    EXPECT_EQ(manager.errors[0].number, 29488);
    EXPECT_EQ(manager.errors[0].info, 1U);
    EXPECT_EQ(std::memcmp(&kept, &record, sizeof(record)), 0);
}

/// The position in the record counts until the encoder is homed again, or the record gives the position back.
TEST_F(RecordTest, AHomingWithoutRecordLeavesALaterOneAlone)
{
    // This homing is over before the record is registered, so its position must not get into the
    // record in the cycles after that.
    MC_Home_typ home = homing(1);
    ASSERT_TRUE(ends(home) && home.Done) << home.ErrorID;
    const EndlessPosition_typ before = record;
    register_record();
    manager.cycle(3);
    EXPECT_EQ(std::memcmp(&before, &record, sizeof(record)), 0);
}

TEST_F(RecordTest, TheRangeOfTheEncoderIsShownInTheUnitsOfTheAxis)
{
    register_record();
    manager.position_data = encoder; // 64 revolutions of 1000 drive units
    MC_Home_typ home = homing(home_mode::direct);
    ASSERT_TRUE(ends(home) && home.Done) << home.ErrorID;
    manager.cycle(3);
    MC_ReadParameter_typ half{
        .Axis = &axis, .ParameterNumber = plcopen_parameter::half_encoder_range, .Enable = true};
    // The encoder counts 64 * 1000 = 64'000 units, and half of that is 32'000. With a factor of 10
    // the axis shows 3200, which the check multiplies by the factor again.
    for (const uint32_t factor : {1, 10}) {
        MC_KQ_InitModPos_typ units{.Axis = &axis, .Factor = factor, .Execute = true};
        ASSERT_TRUE(call_until(MC_KQ_InitModPos, units, [&] { return units.Done; })) << units.ErrorID;
        ASSERT_TRUE(call_until(MC_ReadParameter, half, [&] { return half.Valid; })) << half.ErrorID;
        EXPECT_EQ(half.Value * float(factor), 32'000);
    }
}

TEST_F(RecordTest, EncoderDataThatMakeNoSenseAreRefused)
{
    register_record();
    struct
    {
        const char* what;
        // 0 stands for an axis without a period. In the last row 3'000'000 * 1000 makes
        // 3'000'000'000 units, which is no multiple of 3600: 1200 are left over.
        uint32_t period;
        void (*change)(EncoderData&);
    } const cases[] = {
        {"divisor", 0, [](EncoderData& data) { data.divisor = 0; }},
        {"fine range", 0, [](EncoderData& data) { data.fineRange = 0; }},
        {"counting range", 3600, [](EncoderData& data) { data.countingRange = 0; }},
        {"large range that can't be divided", 3600,
         [](EncoderData& data) { data.countingRange = 3'000'000; }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        set_period_and_units(object.modulo, c.period, 1);
        manager.position_data = encoder;
        c.change(manager.position_data);
        MC_Home_typ home = homing(1);
        ASSERT_TRUE(ends(home));
        EXPECT_EQ(home.ErrorID, 29214);
        manager.cycle(3);
        // Once the block is taken back, the axis must stand still and have a position, unlike
        // after a search that the drive gives up, which has the same error number but ends in the
        // error state.
        home.Execute = false;
        MC_Home(&home);
        MC_Home(&home);
        manager.cycle(3);
        EXPECT_EQ(object.axisState, state_standstill);
        EXPECT_TRUE(has_position(object));
    }
}

TEST_F(RecordTest, SimulatedAxesGetTheirPositionBackToo)
{
    axis.simulation.mode = 1;
    // The fake drive takes over the position it is sent. Restoring relies on that: the 12345 of
    // the record goes out as a homing with code 0, the one that mode 1 uses.
    manager.home = [](DRX40AXIS_typ& homed) { homed.status.position = homed.homing.position; };
    register_record();
    MC_Home_typ home = homing(11);
    ASSERT_TRUE(ends(home) && home.Done) << home.ErrorID;
    EXPECT_EQ(axis.status.position, 12345);
    EXPECT_EQ(axis.homing.mode, 0);
    // From here on the record follows the axis: a single cycle has to bring the 777 into it.
    axis.status.position = 777;
    manager.cycle();
    EXPECT_EQ(record.copy[1].data.endlessPosition, 777);
}

TEST_F(RecordTest, ThePositionOfASimulationIsNotThatOfTheEncoder)
{
    register_record();
    manager.position_data = encoder;
    // The simulated homing comes first and leaves a record that the real encoder can't be restored
    // from. The second round homes with the encoder itself, after which the same record must be
    // usable again.
    for (const bool simulated : {true, false}) {
        axis.simulation.mode = simulated;
        MC_Home_typ home = homing(home_mode::direct);
        ASSERT_TRUE(ends(home) && home.Done) << home.ErrorID;
        manager.cycle(3);
        axis.simulation.mode = 0;
        MC_Home_typ restore = homing(home_mode::restore);
        ASSERT_TRUE(ends(restore));
        EXPECT_EQ(restore.ErrorID, simulated ? 29297 : 0);
    }
}

} // namespace
