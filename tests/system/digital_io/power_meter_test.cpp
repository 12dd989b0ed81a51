// The power meter on a drive of the simulated bus.

#include "bus_drive.h"

#include "digital_io.h"
#include "power_meter.h"

namespace digital_io
{

// Runs the power meter on a simulated drive and compares the parameter writes that reach it, in
// order, with those that a start, a trigger or an end should cause. The measured figures are set
// in the drive by parameter number and looked for in the block's outputs. Each call of writes()
// gives the writes since the last one, so a bare call drops those that do not matter.
struct PowerMeter : testing::Test, BusDrive
{
    MC_KQ_PowerMeter_typ meter{.Mode = 1, .IntervalTime = 1000};
};

TEST_F(PowerMeter, PlacesItsFiguresOnceAndShowsThoseOfOnePeriod)
{
    enable(meter);
    Writes expected;
    const std::vector<uint32_t> records[] = {
        {1143, 1142, 1144, 1145}, {1143, 1146, 1147, 1148}, {1143, 1149}};
    // Each entry takes three writes: its record, its place in it and the parameter. The ten
    // entries thus make 30 writes. Each record begins with the counter 1143, which shows the
    // period that its figures belong to.
    for (uint32_t record = 0; record < 3; ++record) {
        for (uint32_t entry = 0; entry < records[record].size(); ++entry)
            expected.insert(expected.end(), {{234, record}, {235, entry}, {236, records[record][entry]}});
    }
    expected.insert(expected.end(), {{777, 0x8807}, {1141, 0x8847}, {1140, 1'000'000}, {1139, 1}});
    EXPECT_EQ(writes(), expected);
    EXPECT_TRUE(meter.Busy && !meter.Valid);

    drive.set<uint16_t>(1143, 1);
    run(meter);
    drive.set<uint32_t>(1142, 1'000'500);
    for (const int32_t id : {1144, 1145, 1146, 1147})
        drive.set(id, -id);
    drive.set(1148, 7.5F);
    drive.set(1149, 2.0F);
    drive.set<uint16_t>(1143, 4);
    for (int cycle = 0; cycle < 20; ++cycle) { // the records come in one by one
        plc.in_cycle(1, [&] { plc.call(meter); });
        // Figures of two periods must not mix: the energy is 7.5 - 2.0 = 5.5 once the counter
        // shows 4, and 0 in each cycle before.
        EXPECT_EQ(meter.NetEnergy, meter.CycleCounter == 4 ? 5.5F : 0.0F);
    }
    EXPECT_TRUE(meter.Valid);
    // From 1 to 4 the counter has passed over 2 and 3, so two intervals are lost. The time of
    // 1'000'500 comes out as 1000.
    EXPECT_EQ(std::tuple(meter.CycleCounter, meter.CycleTime, meter.LostIntervals), std::tuple(4U, 1000U, 2));
    EXPECT_EQ(std::tuple(meter.MeanActivePower, meter.MinActivePower, meter.MaxActivePower,
                         meter.MeanReactivePower),
              std::tuple(-1144, -1145, -1146, -1147));

    meter.Trigger = true;
    run(meter);
    enable(meter, false);
    EXPECT_EQ(writes(), (Writes{{0x8847, 1}, {1139, 0}}));
    EXPECT_FALSE(meter.Busy || meter.Valid || meter.NetEnergy != 0);

    meter.Trigger = false;
    enable(meter);
    // The slots are still in place, so their 30 writes are not repeated. The trigger was last
    // written as 1, so a 0 follows the start.
    EXPECT_EQ(writes(), (Writes{{777, 0x8807}, {1141, 0x8847}, {1140, 1'000'000}, {1139, 1}, {0x8847, 0}}));
}

TEST_F(PowerMeter, AStartThatFailsLeavesNoSlotsBehind)
{
    MC_KQ_PowerMeter_typ other{.Mode = 13, .TriggerParID = 463};
    enable(other);
    EXPECT_EQ(
        writes(),
        (Writes{{777, 0x9227}, {0x9227, 4}, {0x9207, 463}, {1141, 0x922F}, {1140, 600'000'000}, {1139, 2}}));
    enable(meter);
    EXPECT_EQ(meter.ErrorID, 29302);
    enable(meter, false);
    enable(other, false);

    drive.refuse(1140, 1002, 0, 1);
    enable(meter);
    EXPECT_EQ(meter.ErrorID, 29217);
    enable(meter, false);
    writes();
    enable(meter);
    EXPECT_EQ(meter.ErrorID, 0);
    // 30 writes for the slots and 4 for the start: after the refusal the slots must not count as
    // placed.
    EXPECT_EQ(writes().size(), 34U);
}

/// It has not been called for a while.
TEST_F(PowerMeter, LeavesTheDriveToTheInstanceThatHasTakenOver)
{
    MC_KQ_PowerMeter_typ other = meter;
    enable(meter);
    plc.run(6s);
    enable(other);
    ASSERT_EQ(other.ErrorID, 0);
    writes();
    // The old instance ends without a write, since a 0 in 1139 would switch off the measurement of
    // the new one.
    run(meter, other);
    EXPECT_EQ(meter.ErrorID, 29268);
    EXPECT_EQ(writes(), Writes{});
}

TEST_F(PowerMeter, APulseOfTheTriggerWaitsForAnotherBlocksList)
{
    enable(meter);
    writes();
    MC_WriteDigitalOutput_typ rival{.Axis = axis, .Slot = 2, .OutputNumber = 3, .Execute = true};
    meter.Trigger = true;
    // The meter sees the trigger in this one call, after the rival has begun its list. Both edges
    // must still reach the drive.
    plc.in_cycle(2, [&] {
        plc.call(rival);
        plc.call(meter);
    });
    meter.Trigger = false;
    run(rival, meter);
    EXPECT_EQ(writes(), (Writes{{6010, 12}, {5914, 4}, {0x8847, 1}, {0x8847, 0}}));
}

TEST_F(PowerMeter, TakesOverTheSlotsOfAStartThatLostItsDrive)
{
    MC_KQ_PowerMeter_typ forgotten{.Axis = axis, .Mode = 1, .IntervalTime = 1000, .Enable = true};
    plc.in_cycle(2, [&] { plc.call(forgotten); });
    interrupt(false);
    drive.set<uint16_t>(1143, 1);
    enable(meter);
    EXPECT_EQ(meter.ErrorID, 0);
    EXPECT_TRUE(meter.Valid);
}

TEST(PowerMeterOnSlowBus, IsSwitchedOffWhenAPassOverTheRecordsTakesAWholeInterval)
{
    BusDrive machine(8, "", 10ms);
    // Three records at 10 ms each make a pass of 30 ms, so an interval of 30 is too short and 31
    // is enough.
    MC_KQ_PowerMeter_typ meter{.Mode = 1, .IntervalTime = 30};
    machine.enable(meter);
    EXPECT_EQ(meter.ErrorID, 29303);
    EXPECT_EQ(machine.writes().back(), (Writes::value_type{1139, 0}));

    machine.enable(meter, false);
    meter.IntervalTime = 31;
    machine.enable(meter);
    EXPECT_TRUE(meter.Busy);
}

TEST_F(PowerMeter, RefusesWrongInputsAndEndsAfterARestart)
{
    for (MC_KQ_PowerMeter_typ wrong : {MC_KQ_PowerMeter_typ{.Mode = 3, .IntervalTime = 100},
                                       MC_KQ_PowerMeter_typ{.Mode = 4, .IntervalTime = 19}}) {
        enable(wrong);
        EXPECT_EQ(wrong.ErrorID, 29217);
    }
    enable(meter);
    interrupt(true);
    run(meter);
    EXPECT_EQ(meter.ErrorID, 29265);
}

} // namespace digital_io
