/*
 * Runs the library against a simulated manager and checks how axes come up, how they survive the
 * loss of their drive, and how the cyclic channel is set up. Most cases change network flags,
 * errors or locks, let the manager run some cycles, and then read `initDone`, `axisState` or the
 * written parameters. Cases that have to change the setup before `start_library` build their own
 * `FakeManager`; those on the fixture start from its axes. The period arithmetic and the table of
 * axis states are tested by direct calls, without cycles.
 */
#include "actions.h"
#include "frame/axis_checks.h"
#include "library_test.h"
#include "module/begin_hook/begin_hook.h"

#include "parameter_ids.h"

using namespace motion_library;

namespace
{

// The default comparison lets a whole vector be compared, so a wrong order or a surplus parameter
// fails as well as a wrong value.
struct Written
{
    uint16_t par_id;
    int32_t value;
    bool operator==(const Written&) const = default;
};

std::vector<Written> written(const FakeManager& manager)
{
    std::vector<Written> result;
    for (const SentEntry& entry : manager.written)
        result.push_back({entry.par_id, entry.as<int32_t>()});
    return result;
}

/// Brings up one of the two axes of a channel.
std::vector<Written> initialise(uint32_t period, bool virtual_axis, bool restarted = true)
{
    FakeManager manager;
    DRX40AXIS_typ& axis = virtual_axis ? manager.virtual_axis() : manager.axis();
    DRX40AXIS_typ& other = virtual_axis ? manager.axis() : manager.virtual_axis();
    // Decides which parameters are written: 0 writes no period, while 3600 adds an entry with 3600
    // for either kind of axis.
    manager.object(axis).axis_record->period = period;
    manager.start_library();
    // Takes the other axis out of play. It then reports 29490 and adds nothing to the written
    // parameters, so the result belongs to one axis.
    manager.object(other).deployed = 0;
    manager.axis().network = manager.virtual_axis().network = {.initialised = 1, .os_started = restarted};
    manager.cycle(30);

    EXPECT_EQ(initDone(&axis), 1);
    EXPECT_EQ(manager.library_object(axis).axisState, virtual_axis ? state_standstill : state_disabled);
    EXPECT_EQ(initDone(&other), 29490);
    EXPECT_EQ(manager.lists.size(), 1U);
    EXPECT_EQ(manager.lists[0].value<uint8_t>(parid::cyclic_to_drive_index), 0);
    EXPECT_EQ(manager.lists[0].value<uint16_t>(parid::cyclic_to_drive_parid), 234);
    return written(manager);
}

TEST(AxisInitialisation, WritesWhatTheKindOfAxisNeeds)
{
    EXPECT_EQ(initialise(0, false), (std::vector<Written>{{798, 2}}));
    EXPECT_EQ(initialise(3600, false), (std::vector<Written>{{798, 2}, {928, 3600}, {128, 1}}));
    EXPECT_EQ(initialise(0, true), (std::vector<Written>{{1079, 2}, {799, 1}}));
    EXPECT_EQ(initialise(3600, true), (std::vector<Written>{{1079, 2}, {932, 3600}, {799, 1}}));
    // Without the restart flag the drive may have kept settings from an earlier run, so one more
    // parameter is written, ahead of the usual ones.
    EXPECT_EQ(initialise(0, false, false), (std::vector<Written>{{1015, 0}, {798, 2}})) << "it may be armed";
}

class AxisInitialisationTest : public LibraryTest
{};

TEST_F(AxisInitialisationTest, TakesOverrideAndLimitsFromTheAxisStructure)
{
    EXPECT_FLOAT_EQ(object.velocityOverride, 1.0F);
    EXPECT_FLOAT_EQ(object.speedLimitPos, 100000.0F);
    EXPECT_FLOAT_EQ(manager.library_object(vax).speedLimitNeg, 4294967296.0F);
    EXPECT_FLOAT_EQ(object.shadow.shadowDecelPos, 100000.0F);
    // The limit is divided by 0.001, which makes 1000000 about 1e9.
    EXPECT_FLOAT_EQ(object.plcopen.MaxJerk, 1000000.0F / 0.001F);
}

TEST_F(AxisInitialisationTest, LostDriveStopsWithAnErrorAndComesBackWithAReset)
{
    // A known value, so that 0xFF further down proves that the library has forgotten it.
    object.startShadow.periodDirection = 1;
    axis.network.initialised = vax.network.initialised = 0;
    manager.cycle();
    EXPECT_EQ(object.axisState, state_error_stop);
    EXPECT_EQ(object.poweredByLibrary, 0);

    MC_Reset_typ early = {.Axis = &axis, .Execute = true};
    // Waits for the end of `Busy` rather than for `Done`, because a reset without a drive ends in
    // an error.
    ASSERT_TRUE(call_until(MC_Reset, early, [&] { return !early.Busy; }));
    EXPECT_EQ(early.ErrorID, 29265);
    EXPECT_EQ(object.axisState, state_error_stop);

    // The drive starts again: it has forgotten everything.
    axis.network = {.initialised = 1, .os_started = 1};
    vax.network = axis.network;
    // Cleared along with the restart, so the library has to wait for the parameters again before
    // the axis is ready.
    axis.global_init_done = vax.global_init_done = 0;
    axis.controller.on = 0;
    manager.cycle(30);
    // The library has cleared the flag itself, which is how it acknowledges the restart.
    EXPECT_EQ(axis.network.os_started, 0);
    EXPECT_EQ(initDone(&axis), 1);
    // The return of the drive does not end the error stop; that takes the reset below.
    EXPECT_EQ(object.axisState, state_error_stop);
    // What was remembered is back at its start value: 0xFF for the direction, 1 << 24 for the
    // interval, and the axis limit in the last state.
    EXPECT_EQ(object.startShadow.periodDirection, 0xFF);
    EXPECT_EQ(object.automat.startInterval, 1 << 24);
    EXPECT_FLOAT_EQ(object.automat.state[14].compMaxSlaveVelocity, 100000.0F);

    MC_Reset_typ reset = {.Axis = &axis, .Execute = true};
    EXPECT_TRUE(call_until(MC_Reset, reset, [&] { return reset.Done; }));
    // Disabled and not standstill, because the controller was switched off above.
    EXPECT_EQ(object.axisState, state_disabled);
}

/// The first axis that is ready acknowledges the start for the whole drive; after a short loss the flag is gone.
TEST_F(AxisInitialisationTest, RestartIsSeenByAnAxisThatIsNotReadyYet)
{
    McObj& slow = manager.library_object(vax);
    slow.startShadow.periodDirection = 1;
    axis.network.initialised = vax.network.initialised = 0;
    manager.cycle();
    // Keeps the virtual axis from getting ready, while the real one comes up and clears its flag.
    vax.message.errors = 1;
    axis.network = vax.network = {.initialised = 1, .os_started = 1};
    manager.cycle(30);
    ASSERT_EQ(axis.network.os_started, 0);
    // From here on the restart cannot be read from the flag. The 0xFF at the end shows that the
    // slow axis noted it while it was waiting.
    vax.network.os_started = 0;
    manager.cycle();
    vax.message.errors = 0;
    manager.cycle(30);
    EXPECT_EQ(initDone(&vax), 1);
    EXPECT_EQ(slow.startShadow.periodDirection, 0xFF);
}

TEST_F(AxisInitialisationTest, ErrorStopOutlastsABlockThatHadTheAxisLocked)
{
    {
        // Held over two cycles in which the stop appears and goes away again, so the library has
        // to remember it until the lock is free.
        const AxisLock lock(&axis);
        axis.movement = {ncMOVE_STOP, movement::stopped_by_event};
        manager.cycle();
        axis.movement = {};
        manager.cycle();
        object.axisState = state_continuous_motion; // the block has looked at the state before
    }
    // The movement no longer shows a stop, and the block has overwritten the state; the error stop
    // must come from what was remembered.
    manager.cycle();
    EXPECT_EQ(object.axisState, state_error_stop);

    MC_Reset_typ reset = {.Axis = &axis, .Execute = true};
    EXPECT_TRUE(call_until(MC_Reset, reset, [&] { return reset.Done; }));
    // One more cycle shows that the remembered stop is used up and does not return after the
    // reset.
    manager.cycle();
    EXPECT_NE(object.axisState, state_error_stop);
}

TEST(AxisInitialisation, NothingIsKnownOfADriveThatHasRunBeforeTheController)
{
    FakeManager manager;
    manager.start_library();
    // Sets `initialised` without `os_started`: the drive is there, but no restart is reported. The
    // library must then treat its memory as unknown, as after a restart.
    manager.axis().network.initialised = manager.virtual_axis().network.initialised = 1;
    manager.cycle(30);
    const McObj& object = manager.library_object(manager.axis());
    EXPECT_EQ(object.startShadow.periodDirection, 0xFF);
    EXPECT_EQ(object.mcMod->trigger[0].owner, free_trigger_slot);
}

TEST_F(AxisInitialisationTest, RefusedInitialisationHoldsErrorStopUntilAReset)
{
    axis.global_init_done = 0;
    // Puts the axis back to waiting for its parameters; the error that is set next then counts as
    // a refusal.
    object.initState = init_wait_for_parameters;
    axis.message.errors = 1;
    manager.cycle();
    EXPECT_EQ(initDone(&axis), 29490);
    // `initDone` reports the refusal at once, the axis state one cycle later.
    manager.cycle();
    EXPECT_EQ(object.axisState, state_error_stop);

    axis.controller.on = 0;
    MC_Reset_typ reset = {.Axis = &axis, .Execute = true};
    EXPECT_TRUE(call_until(MC_Reset, reset, [&] { return reset.Done; }));
    // The reset has removed the error, so the initialisation can run through now.
    manager.cycle(30);
    EXPECT_EQ(initDone(&axis), 1);
}

/// When the errors of a full list are acknowledged, one more says that there were others.
TEST_F(AxisInitialisationTest, AnErrorThatComesMeanwhileDoesNotEndTheInitialisation)
{
    axis.global_init_done = 0;
    object.initState = init_wait_for_parameters;
    // The lock makes the difference to the refused initialisation above: while it is held, an
    // error says nothing about the parameters yet.
    object.ncObject->command_lock = 1; // the manager still sends the parameters
    axis.message.errors = 1;
    manager.cycle();
    axis.global_init_done = 1;
    object.ncObject->command_lock = 0;
    manager.cycle(30);
    EXPECT_EQ(initDone(&axis), 1);
}

TEST_F(AxisInitialisationTest, OddCycleModeOfADriveFailsBothAxesWhileTheDriveIsThere)
{
    // The drive goes away first, so that the changed cycle mode is met when it comes back.
    axis.network.initialised = vax.network.initialised = 0;
    manager.cycle(2);
    manager.node().drive_cycle_mode = 2;
    axis.network.initialised = vax.network.initialised = 1;
    manager.cycle(3);
    EXPECT_EQ(initDone(&axis), 29490);
    EXPECT_EQ(initDone(&vax), 29490);
}

TEST(ChannelSetup, ReportsFramesThatAreTooSmall)
{
    FakeManager manager;
    manager.node().cyclic[0].to_drive.length = 3;
    manager.start_library();
    manager.axis().network.initialised = 1;
    manager.cycle(10);
    auto& log = manager.controller.logbook();
    EXPECT_TRUE(log.has(29499, 0, "Cyc. data to drive < 4Byte?"));
    EXPECT_EQ(log.entries().size(), 3U);
    EXPECT_EQ(initDone(&manager.axis()), 29490);
}

TEST(ChannelSetup, BeginsAgainWhenTheDriveGoesInTheMiddle)
{
    FakeManager manager;
    // No list ends, so the setup stays in the middle, and the loss below hits it there.
    manager.list_end = FakeManager::ListEnd::none;
    manager.start_library();
    manager.power_up();
    const CyclicDataArea& cyclic = manager.library_object(manager.axis()).mcMod->cyclic;
    ASSERT_EQ(cyclic.cyclicConfigured, CyclicSetup::running);
    manager.axis().network.initialised = 0;
    manager.cycle();
    manager.list_end = FakeManager::ListEnd::done;
    manager.axis().network.initialised = 1; // the drive was there all the time
    manager.cycle(10);
    EXPECT_EQ(cyclic.cyclicConfigured, CyclicSetup::done);
    // One slot and not two: the second attempt does not add to what the broken one had taken.
    EXPECT_EQ(cyclic.writeSlotsInUse, 1);
}

TEST(ChannelSetup, PacksAsOftenAsTheDriveSends)
{
    for (const auto& [prescale, divider] : {std::pair{1, 1}, {2, 2}, {5, 5}}) {
        // A new manager for each pair, because the prescale has to be set before the library
        // starts.
        FakeManager manager;
        manager.node().multiplex_prescale = prescale;
        manager.start_library();
        manager.power_up();
        EXPECT_EQ(manager.library_object(manager.axis()).mcMod->cyclic.cycleDivider, divider);
    }
}

TEST(ChannelSetup, RestartedSenderMakesItsReceiversSetThemselvesUpAgain)
{
    FakeManager manager({FakeNode{}, FakeNode{}});
    manager.start_library();
    manager.power_up();
    McMod& sender = *manager.library_object(manager.axis(0)).mcMod;
    NetReceiveChannel* receiver = manager.library_object(manager.axis(1)).mcMod->receiveChannel;
    // Its source is the virtual axis of the sender, so this shows that the whole channel counts
    // and not just the real axis.
    receiver[0] = {.source = &manager.virtual_axis(0), .configured = 1, .reserved = 1};
    // Gets its data from the second node, so clearing the first must leave it alone.
    receiver[1] = {.source = &manager.axis(1), .configured = 1};
    ClearMasterInInformation(sender);
    EXPECT_EQ(receiver[0].configured + receiver[0].reserved, 0);
    EXPECT_EQ(receiver[1].configured, 1);
}

TEST(PeriodicPosition, FollowsTheDriveByOnePeriodAtMost)
{
    ModuloRecord record = {};
    set_period_and_units(record, 1000, 10);
    struct
    {
        // The base is rounded down and not towards zero: with a period of 1000, -1 gives base
        // -1000 and 999 inside.
        int32_t drive, base, inside;
    } const starts[] = {{-1000, -1000, 0}, {-1, -1000, 999}, {2500, 2000, 500}};
    for (const auto& start : starts) {
        ModuloInit(record, start.drive);
        EXPECT_EQ(record.base, start.base);
        EXPECT_EQ(record.inside, start.inside);
    }
    // Goes on from the last start, 2500 with base 2000. One period further the base is 3000, and
    // the 100 inside make 10.0 at 10 increments per unit.
    Modulo(record, 3100);
    EXPECT_EQ(record.base, 3000);
    EXPECT_FLOAT_EQ(record.position, 10.0F);
    // The base moves by one period for each call, from 3000 to 4000, although 6000 would fit.
    Modulo(record, 6100); // three periods at once
    EXPECT_EQ(record.base, 4000);
    Modulo(record, 3999);
    EXPECT_EQ(record.base, 3000);

    // A block that comes in while the next period begins: the place inside is still the old one.
    ModuloInit(record, 3999);
    // The record still has base 3000 and 999 inside. `position_of` has to work from the actual
    // value: 4001 is 1 inside the period from 4000.
    record.actual = 4001;
    EXPECT_EQ(position_of(record).base, 4000);
    EXPECT_EQ(position_of(record).inside, 1);
    // Now the base has moved but the stored place is still 999, the other half of an update; the
    // answer must stay 1.
    record.base = 4000;
    EXPECT_EQ(position_of(record).inside, 1);

    // Position 5000 is to lie 100 inside, so the base becomes 5000 - 100 = 4900, which need not be
    // a multiple of the period.
    ModuloSetOffset(record, 5000, 100);
    EXPECT_EQ(record.base, 4900);
    EXPECT_EQ(record.inside, 100);
}

TEST_F(AxisInitialisationTest, AxisStateFollowsADriveThatSomebodyElseCommands)
{
    axis.test_link.exclusive_state = 1;
    struct
    {
        uint16_t subject, detail, owner, state;
    } const cases[] = {
        {ncBASIS_MOVE, 131, 0, state_discrete_motion},
        {ncBASIS_MOVE, 8326, 0, state_continuous_motion},
        {ncBASIS_MOVE, 219, 0, state_discrete_by_drive},
        {ncMOVE_STOP, ncSTOP, 32, state_stopping},
        {ncHOMING, 0, 0, state_homing},
        {1, 0, 0, state_other},
        {0, 0, 0, state_standstill},
    };
    for (const auto& c : cases) {
        // Every case starts from the same state, so none can pass with the result of the one
        // before.
        object.axisState = state_standstill;
        object.command.fb_id = c.owner;
        axis.movement = {c.subject, c.detail};
        setAxisState(object);
        EXPECT_EQ(object.axisState, c.state) << c.subject << " " << c.detail;
        EXPECT_EQ(object.command.fb_id, 0);
    }
    // The movement is still that of the last case, which gave standstill; with the controller off
    // the same movement gives disabled.
    axis.controller.on = 0;
    setAxisState(object);
    EXPECT_EQ(object.axisState, state_disabled);
}

} // namespace
