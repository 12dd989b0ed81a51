// What the reading blocks show of an emulated axis and its drive.

#include "coupled_axes.h"

#include "axis_errors.h"
#include "drive_state.h"
#include "event_moves.h"
#include "gears.h"
#include "parameter_ids.h"
#include "position_records.h"

#include <array>
#include <functional>
#include <string>
#include <utility>

namespace basic_blocks
{

using ShownAxis = CoupledAxes;

/// Returns the names of all state outputs that are set, one behind the other.
std::string states_of(const MC_ReadStatus_typ& status)
{
    // The names are joined without a separator, so two outputs at once give a text such as
    // "StandStillHoming" and none gives "". Neither equals a single state's name, which is how a
    // list of expected names also proves that one output is set at a time.
    const std::pair<bool, const char*> outputs[] = {{status.Disabled, "Disabled"},
                                                    {status.StandStill, "StandStill"},
                                                    {status.Homing, "Homing"},
                                                    {status.ErrorStop, "ErrorStop"},
                                                    {status.Stopping, "Stopping"},
                                                    {status.DiscreteMotion, "Discrete"},
                                                    {status.ContinuousMotion, "Continuous"},
                                                    {status.SynchronizedMotion, "Synchronized"}};
    std::string names;
    for (const auto& [set, name] : outputs)
        names += set ? name : "";
    return names;
}

TEST_F(ShownAxis, GoesThroughAllStatesWithOneOutputAtATime)
{
    MC_ReadStatus_typ status{.Axis = slave, .Enable = true};
    MC_GearIn_typ gear{.Master = master, .Slave = slave, .RatioNumerator = 1, .RatioDenominator = 1};
    MC_KQ_CommandError_typ fault{.Axis = slave, .Command = error_command::stop_and_switch_off};
    use(gear);
    use(fault);
    std::vector<std::string> seen;
    // The status block is called here and not through `use`, so that its outputs are looked at
    // right after each call. A state that lasts one cycle is still seen, and one that lasts longer
    // is listed once.
    plc.program(1, [&] {
        plc.call(status);
        EXPECT_TRUE(status.Valid);
        if (seen.empty() || seen.back() != states_of(status))
            seen.push_back(states_of(status));
    });

    move_to(slave, 500);
    run_at(slave, 1000);
    stop(slave);
    raise(gear.Execute);
    ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    stop(slave);
    raise(fault.Execute);
    ASSERT_TRUE(until([&] { return slave.power.Error; }));
    make_ready(slave);

    // The first entry is the state before any command. `move_to` adds Discrete and StandStill,
    // `run_at` Continuous, the stop Stopping and StandStill, the gear Synchronized, and the second
    // stop the same two again. The fault and `make_ready` account for the rest, including a new
    // homing.
    const std::vector<std::string> expected = {
        "StandStill", "Discrete",   "StandStill", "Continuous", "Stopping",   "StandStill", "Synchronized",
        "Stopping",   "StandStill", "ErrorStop",  "Disabled",   "StandStill", "Homing",     "StandStill"};
    EXPECT_EQ(seen, expected);
}

TEST_F(ShownAxis, ItsRecordHoldsAPositionFromTheHomingOnAndUntilBothCopiesAreDamaged)
{
    EndlessPosition_typ record{};
    MC_KQ_InitEndlessPosition_typ init{.Axis = slave, .DataAddress = &record};
    MC_KQ_CheckEndlessPosition_typ check{.Axis = slave};
    use(init);
    use(check);
    // Returns whether the axis knows the record at this address and whether its content is usable.
    // The two are independent, as the cases below show.
    const auto registered_and_valid = [&](EndlessPosition_typ* address) {
        check.DataAddress = address;
        raise(check.Execute);
        EXPECT_TRUE(check.Done) << check.ErrorID;
        return std::pair(check.Registered, check.DataValid);
    };
    EXPECT_EQ(registered_and_valid(&record), std::pair(false, false));

    raise(init.Execute);
    ASSERT_TRUE(until([&] { return init.Done; })) << init.ErrorID;
    // Registering alone gives the record no valid data; that comes with the homing in
    // `make_ready`.
    EXPECT_EQ(registered_and_valid(&record), std::pair(true, false));

    make_ready(slave, 100);
    // Without an address the check answers for the record that `init` has registered.
    EXPECT_EQ(registered_and_valid(nullptr), std::pair(true, true));

    // The copy lies at another address, so it is not registered, yet its content is as good as the
    // original's. One damaged half leaves it valid through the other. The second damage comes on
    // top of the first, and only then is nothing usable left.
    EndlessPosition_typ backup = record;
    ++backup.copy[0].data.endlessPosition;
    EXPECT_EQ(registered_and_valid(&backup), std::pair(false, true));
    ++backup.copy[1].data.refOffset;
    EXPECT_EQ(registered_and_valid(&backup), std::pair(false, false));
}

TEST_F(ShownAxis, ItsDriveTellsItsStateAndIsStartedAgain)
{
    DriveStatusData status{};
    MC_KQ_ReadDriveStatus_typ read{.Axis = slave, .DataAddress = &status, .Enable = true};
    MC_KQ_GetHardwareInfo_typ hardware{.Axis = slave, .Execute = true};
    MC_KQ_NetworkInit_typ restart{.Axis = slave, .Command = network_command::start};
    use(read);
    use(hardware);
    use(restart);
    ASSERT_TRUE(until([&] { return hardware.Done; })) << hardware.ErrorID;
    EXPECT_STRNE(hardware.HardwareInfo.Drive.order_number, "");
    EXPECT_TRUE(read.Valid);
    EXPECT_EQ(std::tie(status.NetworkInitialised, status.ControllerOn, status.Homed),
              std::tuple(true, true, true));

    // Both axes are switched off, and the restart waits until the drive itself shows that its
    // controller is off.
    slave.power.Enable = master.power.Enable = false;
    ASSERT_TRUE(until([&] { return !status.ControllerOn; }));
    raise(restart.Execute);
    // The loss of the connection has to be seen first. A block that reported `Done` without
    // restarting anything would fail here.
    ASSERT_TRUE(until([&] { return !status.NetworkInitialised; })) << restart.ErrorID;
    ASSERT_TRUE(until([&] { return restart.Done; })) << restart.ErrorID;
    ASSERT_TRUE(until([&] { return read.Valid; }));
    // No homing has been commanded since the restart, so this is how the drive itself comes back.
    // `make_ready` follows only afterwards.
    EXPECT_EQ(std::tie(status.NetworkInitialised, status.Homed), std::tuple(true, true));

    make_ready(slave);
    move_to(slave, 100);
    EXPECT_EQ(slave.position(), 100);
}

/// Its button bounces, too.
TEST(DriveStart, ABlockStartsOneDriveRightAfterTheOther)
{
    // The two axes need a drive each, so the test builds its own machine instead of using the
    // fixture's.
    CoupledMachine machine({.master = MasterOn::other_drive});
    machine.start();
    MC_KQ_NetworkInit_typ restart{.Command = network_command::start};
    int losses[2] = {};
    machine.use(restart);
    // Counts only the change from connected to not connected, because `exchange` returns the state
    // of the cycle before. The sequence there, gone, gone, there makes one loss.
    machine.plc.program(1, [&, was_there = std::array{true, true}]() mutable {
        for (const int i : {0, 1}) {
            const bool there = (i == 0 ? machine.slave : machine.master).axis->network.initialised != 0;
            losses[i] += std::exchange(was_there[i], there) && !there;
        }
    });
    // One block serves both drives, and its axis changes without a wait for the first restart. The
    // second pulse for each axis is the bounce.
    for (DRX40AXIS_typ* axis : {machine.slave.axis, machine.master.axis}) {
        restart.Axis = axis;
        machine.pulse(restart.Execute);
        machine.pulse(restart.Execute);
    }
    EXPECT_TRUE(machine.until([&] { return !restart.Busy; }) && restart.Done) << restart.ErrorID;
    // One loss each: the bounce has not restarted a drive twice, and the change of axis has not
    // swallowed the first start.
    EXPECT_EQ(std::tie(losses[0], losses[1]), std::tuple(1, 1));
    // The machine was declared first and so is destroyed last. Its programs refer to the block and
    // the counters, so they have to stop before those go.
    machine.plc.stop();
}

TEST_F(ShownAxis, NoDriveIsStartedAgainWhileSomethingGoesOnInIt)
{
    MC_KQ_NetworkInit_typ one{.Axis = slave, .Command = network_command::start};
    MC_KQ_NetworkInit_typ all{.Axis = all_axes(), .Command = network_command::start};
    MC_GearIn_typ gear{.Master = master, .Slave = slave, .RatioNumerator = 1, .RatioDenominator = 1};
    MC_KQ_EventMoveVelocity_typ event_move{
        .Axis = slave,
        .EventInput = {.SourceParID = parid::digital_inputs_status_trigger1},
        .Velocity = 100,
        .Acceleration = 1000,
        .Deceleration = 1000,
        .Mode = event_move_mode::once};
    use(one);
    use(all);
    use(gear);
    use(event_move);
    // Waits until the block is no longer busy, so a result of 0 stands for a completed start and
    // the next start meets no unfinished one.
    const auto start = [&](MC_KQ_NetworkInit_typ& block) {
        raise(block.Execute);
        EXPECT_TRUE(until([&] { return !block.Busy; }));
        return block.ErrorID;
    };
    const struct
    {
        const char* name;
        std::function<void()> begin, end;
    } cases[] = {{"its axis moves", [&] { run_at(slave, 1000); }, [&] { stop(slave); }},
                 {"its virtual axis moves", [&] { run_at(master, 1000); }, [&] { stop(master); }},
                 {"it is coupled to a master that stands",
                  [&] {
                      raise(gear.Execute);
                      ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
                  },
                  [&] { stop(slave); }},
                 {"it waits for an event",
                  [&] {
                      raise(event_move.Execute);
                      ASSERT_TRUE(until([&] { return event_move.Active; })) << event_move.ErrorID;
                  },
                  [&] { stop(slave); }}};
    // Both blocks have to refuse in each case, the one for the single axis and the one for all
    // axes. `end` takes the cause away again, so that the next case is refused for its own reason
    // only.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        c.begin();
        EXPECT_EQ(start(one), error::command_not_executable_now);
        EXPECT_EQ(start(all), error::command_not_executable_now);
        c.end();
    }
    // `Execute` stays set, so the stop keeps hold of the axis after it has come to rest. That is
    // no reason to refuse, unlike the coupling to a standing master above.
    slave.stop.Execute = true;
    ASSERT_TRUE(until([&] { return slave.stop.Done; }));
    EXPECT_EQ(start(one), 0) << "a stop holds it at rest";
    EXPECT_EQ(start(all), 0);
}

} // namespace basic_blocks
