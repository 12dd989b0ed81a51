// The touch probes on an emulated axis.

#include "triggered_axes.h"

#include "parameter_ids.h"
#include "touch_probes.h"

namespace touch_probes_test
{

// The last field is the slot. Probes with the same slot compete for it, while slots 1 and 2 serve
// side by side further down.
constexpr TouchProbeInput_typ first_input = {trigger_source::trigger1, trigger_edge::rising,
                                             probe_position::actual, 1};

struct Probed : TriggeredMachine
{
    using TriggeredMachine::TriggeredMachine;

    void start_probe(MC_TouchProbe_typ& probe)
    {
        raise(probe.Execute);
        // Gives the probe time to be armed in the drive; a trigger that came earlier could be
        // missed. Errors are left for the caller to check.
        plc.cycles(80);
    }

    /// Gives a mark with the axis standing at a position of the drive.
    void mark_at(int32_t position, int trigger = 1)
    {
        // Left unsigned, the period would turn a negative axis position into a huge number in the
        // remainder below.
        const auto period = static_cast<int32_t>(period_);
        // Start of the period in which the axis stands, for negative positions too: at -30 with a
        // period of 360 the remainder is 330 and the base -360. The target counts from this base,
        // so 715 with the axis at 180 lies in the next period.
        const int32_t base = period == 0 ? 0 : axis.position() - (axis.position() % period + period) % period;
        move_to(axis, static_cast<float>(position - base) / static_cast<float>(units_), 2000,
                move_direction::beyond_period);
        pulse_trigger(trigger);
        plc.cycles(10);
    }

    Probed(uint32_t period, uint32_t units)
        : TriggeredMachine({.period = period, .units = units}), period_(period), units_(units)
    {}

private:
    // These initialisers serve machines made by an inherited constructor, which bypasses the one
    // above. units_ must not be 0, since mark_at() divides by it.
    uint32_t period_ = 0;
    uint32_t units_ = 1;
};

TEST(TouchProbe, RecordsOnePositionForEachActivation)
{
    Probed machine(0, 10);
    MC_TouchProbe_typ probe{.Axis = machine.axis, .TriggerInput = first_input};
    machine.use(probe);
    // The repeated 1005 shows that a mark at an unchanged position is recorded anew. With 10 units
    // it reads 100.5, and the tolerance of 0.11 allows for one drive unit.
    for (const int position : {1005, 1005, -30}) {
        machine.start_probe(probe);
        EXPECT_TRUE(probe.Busy) << probe.ErrorID;
        machine.mark_at(position);
        EXPECT_TRUE(probe.Done);
        EXPECT_NEAR(probe.RecordedPosition, position / 10.0, 0.11);
    }

    probe.TriggerInput = {trigger_source::trigger2, trigger_edge::falling, probe_position::set, 1};
    machine.start_probe(probe);
    // The probe stays armed without Execute, but its result will then be shown for one call.
    probe.Execute = false;
    // Neither the other trigger nor the rising edge of the right one may complete a probe that
    // waits for a falling edge.
    machine.pulse_trigger(1);
    machine.set_trigger(2, true);
    machine.move_to(machine.axis, 20);
    EXPECT_TRUE(probe.Busy);
    float shown = 0;
    // Adds up what each cycle shows: one call gives 20, and a result that stayed for two would
    // give 40.
    machine.plc.program(1, [&] { shown += probe.RecordedPosition; });
    machine.set_trigger(2, false);
    machine.plc.cycles(10);
    EXPECT_FLOAT_EQ(shown, 20) << "for exactly one call";
}

TEST(TouchProbe, TakesEveryMarkOnceFromASlowerTaskClassWhileTheAxisRuns)
{
    Probed machine(360, 1);
    MC_TouchProbe_typ probe{.Axis = machine.axis, .TriggerInput = first_input};
    machine.use(probe, 2);
    machine.run_at(machine.axis, 500);
    for (int round = 0; round < 20; ++round) {
        SCOPED_TRACE(round);
        // Both levels have to last for a call in the slower task class 2, or the block would miss
        // the edge.
        probe.Execute = false;
        machine.plc.cycles(1, 2);
        probe.Execute = true;
        machine.plc.cycles(20, 2);
        ASSERT_TRUE(probe.Busy) << probe.ErrorID;
        const int32_t before = machine.axis.position();
        machine.pulse_trigger();
        ASSERT_TRUE(machine.until([&] { return probe.Done; }, std::chrono::seconds(1)));
        // The remainder takes the shorter way round the period: 2 recorded after 358 counts as 4
        // and not as -356. The axis runs on between the reading and the mark, hence the tolerance.
        EXPECT_NEAR(std::remainder(probe.RecordedPosition - static_cast<float>(before), 360.F), 0, 8);
    }
}

TEST(TouchProbe, WindowMayReachOverThePeriodsEnd)
{
    Probed machine(360, 1);
    MC_TouchProbe_typ probe{.Axis = machine.axis,
                            .TriggerInput = first_input,
                            .FirstPosition = 350,
                            .LastPosition = 10,
                            .WindowOnly = true};
    machine.use(probe);
    machine.start_probe(probe);
    machine.mark_at(180);
    EXPECT_TRUE(probe.Busy);
    // This is 355 in the next period. The window runs from 350 over the end of the period to 10,
    // so 180 was outside it.
    machine.mark_at(360 + 355);
    EXPECT_TRUE(probe.Done);
    EXPECT_NEAR(probe.RecordedPosition, 355, 1);

    // A window position has to lie below the period, and 360 is already its 0 again.
    probe.FirstPosition = 360;
    machine.start_probe(probe);
    EXPECT_EQ(probe.ErrorID, 29246);
}

TEST(TouchProbe, SlotGoesToTheNextProbeOrIsFreed)
{
    Probed machine;
    MC_TouchProbe_typ first{.Axis = machine.axis, .TriggerInput = first_input};
    MC_TouchProbe_typ second = first;
    MC_AbortTrigger_typ abort{.Axis = machine.axis, .TriggerInput = first_input};
    machine.use(first);
    machine.use(second);
    machine.use(abort);
    machine.start_probe(first);
    machine.start_probe(second);
    EXPECT_TRUE(first.CommandAborted && second.Busy);
    machine.raise(abort.Execute);
    machine.plc.cycles(1);
    EXPECT_TRUE(abort.Done && second.CommandAborted);
    // With no probe left in the slot, the same abort is an error, which later serves to tell
    // whether the slot is free.
    machine.raise(abort.Execute);
    EXPECT_EQ(abort.ErrorID, 29271);

    machine.start_probe(first);
    // Changing the axis of a waiting probe ends it with an error. The abort still looks at the old
    // axis and finds nothing there.
    first.Axis = machine.master;
    machine.raise(abort.Execute);
    EXPECT_EQ(first.ErrorID, 29208);
    EXPECT_EQ(abort.ErrorID, 29271) << "an error frees the slot";
}

TEST(TouchProbe, OneThatServesTwoDrivesInTurnKeepsALatchOfItsOwnOnEach)
{
    TriggeredMachine machine({}, MasterOn::other_drive);
    MC_TouchProbe_typ resident{.Axis = machine.axis, .TriggerInput = first_input};
    MC_TouchProbe_typ visitor{
        .TriggerInput = {trigger_source::trigger2, trigger_edge::rising, probe_position::actual, 2}};
    MC_AbortTrigger_typ abort{.Axis = machine.master, .TriggerInput = visitor.TriggerInput};
    machine.use(resident);
    machine.use(visitor);
    machine.use(abort);
    for (int round = 0; round < 10; ++round) { // more than a drive has latches
        // A latch that stayed taken whenever visitor leaves a drive would use up the supply in the
        // course of the rounds.
        visitor.Axis = machine.master;
        machine.raise(visitor.Execute);
        machine.raise(abort.Execute);
        ASSERT_TRUE(machine.until([&] { return visitor.CommandAborted; }, std::chrono::seconds(1)));

        visitor.Axis = machine.axis;
        machine.raise(resident.Execute);
        machine.raise(visitor.Execute);
        machine.plc.cycles(80);
        machine.pulse_trigger(1);
        // The first trigger must complete resident alone; with a shared latch visitor would end
        // here too or lose its own mark.
        ASSERT_TRUE(resident.Done && visitor.Busy) << round;
        machine.pulse_trigger(2);
        ASSERT_TRUE(visitor.Done) << round;
    }
}

TEST(TouchProbe, RefusesWrongTriggerInputs)
{
    Probed machine;
    MC_TouchProbe_typ probe{.Axis = machine.axis, .TriggerInput = first_input};
    machine.use(probe);
    // The probe runs on slot 1 first. Slot 2 is valid in itself, as the test above uses it, and is
    // refused below as a change of slot.
    machine.start_probe(probe);
    machine.pulse_trigger();
    // Each row departs from 20, 0, 11, 1 in a single field, so the error can be put down to that
    // field.
    const std::pair<const char*, TouchProbeInput_typ> cases[] = {
        {"another slot", {20, 0, 11, 2}}, {"source", {21, 0, 11, 1}}, {"edge", {20, 2, 11, 1}},
        {"position", {20, 0, 12, 1}},     {"slot 0", {20, 0, 11, 0}}, {"slot 9", {20, 0, 11, 9}}};
    for (const auto& [name, input] : cases) {
        probe.TriggerInput = input;
        machine.raise(probe.Execute);
        EXPECT_EQ(probe.ErrorID, 29237) << name;
    }
}

MC_KQ_TouchProbe_typ marks_of(DRX40AXIS_typ* axis, uint16_t flags)
{
    // Marks are expected at 200, 1200, 2200 and so on, with 50 to either side, so the second
    // window reaches from 1150 to 1250.
    return {.Axis = axis,
            .TriggerParID = parid::digital_inputs_status_trigger1,
            .PositionParID = parid::position_controller_set_position,
            .Period = 1000,
            .ReferencePosition = 200,
            .Limit1 = 50,
            .Limit2 = 50,
            .Flags = flags};
}

TEST(ContinuousTouchProbe, FollowsTheMarksAndCountsThoseThatAreMissed)
{
    Probed machine;
    machine.move_to(machine.axis, 1100);
    auto probe = marks_of(machine.axis, probe_flag::window_from_expected | probe_flag::miss_gives_no_result |
                                            probe_flag::follow_period);
    machine.use(probe);
    probe.Enable = true;
    ASSERT_TRUE(machine.until([&] { return probe.Valid || probe.Error; }) && probe.Valid) << probe.ErrorID;
    machine.mark_at(1120);
    EXPECT_EQ(probe.RecordedCount, 0u) << "outside the window";
    machine.mark_at(1210);
    EXPECT_EQ(probe.RecordedCount, 1u);
    EXPECT_EQ(probe.RecordedValue, 1210);
    EXPECT_EQ(probe.RecordedPosition, 210);
    // The expected 1200 less the recorded 1210.
    EXPECT_EQ(probe.SecondValue, -10);

    probe.Period = 500; // from the step behind the mark that is expected at 2200
    // No signal comes at 2200, which counts as one miss. The next mark is due at 2200 + 500 =
    // 2700, and 2690 lies 10 before it, hence 200 - 10 = 190. Counted from the recorded 1210 it
    // would be 180.
    machine.mark_at(2690);
    EXPECT_EQ(probe.TriggerCount, 1u);
    EXPECT_EQ(probe.RecordedCount, 2u);
    EXPECT_EQ(probe.RecordedPosition, 190);

    // A new edge of Enable sets both counts back to 0.
    machine.raise(probe.Enable);
    ASSERT_TRUE(machine.until([&] { return probe.Valid; }));
    machine.plc.cycles(30);
    EXPECT_EQ(probe.RecordedCount + probe.TriggerCount, 0u);
}

TEST(ContinuousTouchProbe, SeesItsMarksAlsoAfterAHoming)
{
    Probed machine(1000, 1);
    auto probe = marks_of(machine.axis, probe_flag::window_from_expected | probe_flag::axis_period);
    machine.make_ready(machine.axis, 20'000); // as after twenty turns
    machine.use(probe);
    probe.Enable = true;
    ASSERT_TRUE(machine.until([&] { return probe.Valid || probe.Error; }) && probe.Valid) << probe.ErrorID;
    // Homing shifts the position under a running probe. Windows left where marks were expected
    // beyond 20'000 would not contain the mark at 210, and the pause gives the probe time to
    // follow.
    machine.make_ready(machine.axis);
    machine.plc.run(std::chrono::milliseconds(300));
    machine.mark_at(210);
    EXPECT_EQ(probe.RecordedCount, 1u);
    EXPECT_EQ(probe.RecordedPosition, 210);
}

TEST(ContinuousTouchProbe, TakesTheMiddleOfSignalsOfTheRightWidthInTheAxisPeriod)
{
    Probed machine(360, 1);
    auto probe = marks_of(machine.axis, probe_flag::without_window | probe_flag::axis_period);
    probe.Mode = probe_mode::middle;
    // In this mode the two values bound the width of a signal. The pulse at 350 comes while the
    // axis stands, so its width is about 0 and it is not counted.
    probe.WindowStart = 20;
    probe.WindowEnd = 60;
    machine.use(probe);
    probe.Enable = true;
    ASSERT_TRUE(machine.until([&] { return probe.Valid || probe.Error; }) && probe.Valid) << probe.ErrorID;
    machine.mark_at(350);
    EXPECT_EQ(probe.RecordedCount, 0u);
    machine.set_trigger(1, true);
    // Goes forward over the end of the period, from 350 to 390. The width of 40 is accepted, and
    // the middle at 370 is 10 in the axis period of 360; the Period of 1000 from marks_of() is not
    // used.
    machine.move_to(machine.axis, 30);
    machine.set_trigger(1, false);
    machine.plc.cycles(20);
    EXPECT_EQ(probe.RecordedValue, 370);
    EXPECT_EQ(probe.RecordedPosition, 10);
}

TEST(ContinuousTouchProbe, AMarkTooFarFromThePeriodsBaseIsAnError)
{
    TriggeredMachine machine;
    machine.write(parid::function_block_create, drive_variable::whole);
    auto probe = marks_of(machine.axis, probe_flag::without_window);
    // The position comes from a variable that the test writes, so it can jump without a movement
    // of the axis.
    probe.PositionParID = drive_variable::whole;
    machine.use(probe);
    probe.Enable = true;
    ASSERT_TRUE(machine.until([&] { return probe.Valid || probe.Error; }) && probe.Valid) << probe.ErrorID;
    // About 1.3 billion still fits an int32_t but lies more than a million periods of 1000 away.
    machine.write(drive_variable::whole, 0x5000'0000);
    machine.pulse_trigger();
    machine.plc.cycles(30);
    EXPECT_EQ(probe.ErrorID, 29279);
}

TEST(ContinuousTouchProbe, RefusesWrongInputs)
{
    using Block = MC_KQ_TouchProbe_typ;
    const struct
    {
        const char* name;
        void (*change)(Block&);
        int error;
    } cases[] = {
        {"mode", [](Block& b) { b.Mode = 2; }, 29237},
        {"widths", [](Block& b) { b.Mode = 1, b.WindowStart = 10, b.WindowEnd = 5; }, 29237},
        {"middle without widths", [](Block& b) { b.Mode = 5; }, 29237},
        {"no period", [](Block& b) { b.Period = 0; }, 29278},
        {"no number", [](Block& b) { b.Limit1 = NAN; }, 29217},
        {"no position of the axis",
         [](Block& b) { b.Flags |= probe_flag::axis_period, b.PositionParID = 91; }, 29217},
        {"mode that the drive lacks", [](Block& b) { b.Flags = 3; }, 29217},
    };
    Probed machine;
    Block probe = {};
    machine.use(probe);
    for (const auto& row : cases) {
        // Replacing the whole block also clears its memory of Enable, so setting it to true is a
        // new edge in each row.
        probe = marks_of(machine.axis, probe_flag::window_from_result);
        row.change(probe);
        probe.Enable = true;
        // Valid ends the wait as well, so a row that is wrongly accepted fails on its ErrorID
        // without using up the time.
        EXPECT_TRUE(machine.until([&] { return probe.Error || probe.Valid; }));
        EXPECT_EQ(probe.ErrorID, row.error) << row.name;
    }
}

TEST(TouchProbe, BothKindsNoticeARestartOfTheDriveWhileTheyWereNotCalled)
{
    Probed machine;
    MC_TouchProbe_typ single{.Axis = machine.axis, .TriggerInput = first_input, .Execute = true};
    auto continuous = marks_of(machine.axis, probe_flag::without_window);
    continuous.Enable = true;
    // Lets the test suspend both blocks while their program goes on.
    bool called = true;
    machine.plc.program(1, [&] {
        if (called) {
            machine.plc.call(single);
            machine.plc.call(continuous);
        }
    });
    machine.plc.cycles(200);
    ASSERT_TRUE(single.Busy && continuous.Valid);
    called = false;
    machine.restart_slave_drive();
    called = true;
    // The first call after the gap has to give the error, although the drive is back by then and
    // the blocks were not called during the restart.
    machine.plc.cycles(1);
    EXPECT_EQ(single.ErrorID, 29265);
    EXPECT_EQ(continuous.ErrorID, 29265);

    // New edges set both probes up again on the restarted drive.
    machine.raise(continuous.Enable);
    machine.start_probe(single);
    machine.plc.cycles(120);
    EXPECT_TRUE(single.Busy && continuous.Valid);
}

} // namespace touch_probes_test
