// Sequences that a badly treated machine has shown to be dangerous.

#include "automat_control.h"
#include "cam_in_out.h"
#include "cams.h"
#include "cyclic_data.h"
#include "cyclic_moves.h"
#include "event_moves.h"
#include "gears.h"
#include "shifts.h"
#include "touch_probes.h"
#include "triggered_axes.h"

#include "error_numbers.h"
#include "parameter_ids.h"

namespace badly_treated
{

// The master is not moved here, so the gear adds 0 and the whole position of the slave is the
// shift of 500. It has to hold with the event move armed, and again after a second edge of the
// gear. A shift counted twice would show as 1000.
TEST(FoundFaults, AShiftedSlaveDoesNotJumpWhileAnEventMoveWaits)
{
    MC_GearIn_typ gear = {.RatioNumerator = 1, .RatioDenominator = 1, .MasterMaxVelocity = 5000};
    MC_KQ_Offset_typ offset = {
        .Shift = 500, .Velocity = 5000, .Acceleration = 50'000, .Mode = shift_mode::in_time, .Enable = true};
    MC_KQ_EventMoveAdditive_typ event_move = {
        .EventInput = {.SourceParID = parid::digital_inputs_status_trigger1},
        .Distance = 100,
        .Velocity = 1000,
        .Acceleration = 50'000,
        .Deceleration = 50'000,
        .Mode = event_move_mode::always};
    TriggeredMachine machine;
    gear.Master = machine.master;
    gear.Slave = offset.Axis = event_move.Axis = machine.slave;
    machine.use(gear);
    machine.use(offset);
    machine.use(event_move);

    machine.raise(gear.Execute);
    ASSERT_TRUE(machine.until([&] { return offset.Valid; }));
    machine.raise(offset.StartShift);
    ASSERT_TRUE(machine.until([&] { return offset.ShiftDone; }));
    machine.raise(event_move.Execute);
    ASSERT_TRUE(machine.until([&] { return event_move.Active; }));
    machine.plc.cycles(50);
    EXPECT_EQ(machine.slave.position(), 500);

    machine.raise(gear.Execute);
    machine.plc.cycles(200);
    EXPECT_EQ(machine.slave.position(), 500);
}

// Homing the master to 700 would drag a coupled slave along. So the homing has to end with
// `movement_not_allowed` while the gear is engaged, and with error 0 when the event move alone is
// waiting. The slave stays at 0 in both passes.
TEST(FoundFaults, AMasterIsNotHomedWhileItsSlaveFollowsItAndWaitsForAnEvent)
{
    MC_GearIn_typ gear = {.RatioNumerator = 1, .RatioDenominator = 1, .MasterMaxVelocity = 5000};
    MC_KQ_EventMoveAdditive_typ event_move = {
        .EventInput = {.SourceParID = parid::digital_inputs_status_trigger1},
        .Distance = 100,
        .Velocity = 1000,
        .Acceleration = 50'000,
        .Deceleration = 50'000,
        .Mode = event_move_mode::always};
    TriggeredMachine machine;
    gear.Master = machine.master;
    gear.Slave = event_move.Axis = machine.slave;
    machine.use(gear);
    machine.use(event_move);
    MC_Home_typ& home = machine.master.home;
    home.Position = 700;

    // The gear gets no edge in the second pass, so that pass relies on the stop at the end of the
    // loop body to have parted the two axes.
    for (const bool follows : {true, false}) {
        if (follows) {
            machine.raise(gear.Execute);
            ASSERT_TRUE(machine.until([&] { return gear.InGear; }));
        }
        machine.raise(event_move.Execute);
        ASSERT_TRUE(machine.until([&] { return event_move.Active; }));
        machine.raise(home.Execute);
        ASSERT_TRUE(machine.until([&] { return !home.Busy; }));
        machine.plc.cycles(50);
        EXPECT_EQ(home.ErrorID, follows ? error::movement_not_allowed : 0);
        EXPECT_EQ(machine.slave.position(), 0);
        machine.stop(machine.slave);
    }
    machine.plc.stop();
}

namespace
{

/// A gear of 1 to 1 that waits for the master at 1000, or at a whole number of intervals behind that.
CamAutData_typ waiting_gear(DRX40AXIS_typ* master, float interval)
{
    CamAutData_typ data = {
        .Common = {
            .Master = master, .StartPosition = 1000, .StartInterval = interval, .MaxMasterSpeed = 5000}};
    data.State[0].Event[0] = {.Type = automat_event::start_position, .NextState = 1};
    data.State[1] = {.CamDataIndex = cam_index::line, .MasterFactor = 1000, .SlaveFactor = 1000};
    data.State[1].Event[0] = {.Type = automat_event::state_end, .NextState = 1};
    return data;
}

// A machine whose automat is started and waits for the master at 1000. The order of the members
// matters: the base supplies `master` and `slave` for `data`, and `control` takes the address of
// `data`.
struct StartedAutomat : TriggeredMachine
{
    StartedAutomat()
    {
        use(control);
        EXPECT_TRUE(until([&] { return control.DataInitialized; }));
        raise(control.Start);
        plc.cycles(20);
    }
    // The members of this struct are destroyed before the base that runs the controller. Without
    // this stop, the controller could still use `control` or `data` after their end.
    ~StartedAutomat() { plc.stop(); }

    CamAutData_typ data = waiting_gear(master, 500);
    MC_KQ_AutControl_typ control = {.Slave = slave, .AutData = &data, .Enable = true, .InitAutData = true};
};

} // namespace

// With its start at 1000 and the master at 1200, the slave has followed for 200 units, and the
// shift adds 500, hence 700. A second start of the running automat has to leave both parts as they
// are.
TEST(FoundFaults, AShiftedSlaveDoesNotJumpWhenItsRunningAutomatIsStartedAgain)
{
    MC_KQ_Offset_typ offset = {
        .Shift = 500, .Velocity = 5000, .Acceleration = 50'000, .Mode = shift_mode::in_time, .Enable = true};
    StartedAutomat machine;
    machine.move_to(machine.master, 1200);
    offset.Axis = machine.slave;
    machine.use(offset);
    ASSERT_TRUE(machine.until([&] { return offset.Valid; }));
    machine.raise(offset.StartShift);
    ASSERT_TRUE(machine.until([&] { return offset.ShiftDone; }));
    ASSERT_EQ(machine.slave.position(), 700);

    machine.raise(machine.control.Start);
    machine.plc.cycles(100);
    EXPECT_EQ(machine.slave.position(), 700);
    EXPECT_EQ(offset.ActualShift, 500);
}

// The automat waits for 1000 with an interval of 500 while the master stands at 900. With an
// interval of 100, 900 would fit the grid as well, being 1000 - 100, but the start has to stay at
// 1000. So the slave is at 50 when the master is at 1050; a start at 900 would give 150.
TEST(FoundFaults, AShorterStartIntervalDoesNotMoveTheStartOfAWaitingAutomat)
{
    StartedAutomat machine;
    machine.move_to(machine.master, 900);
    MC_KQ_InitAutPar_typ common = {.Master = machine.master,
                                   .Slave = machine.slave,
                                   .StartPosition = 1000,
                                   .StartInterval = 100,
                                   .MaxMasterSpeed = 5000};
    ASSERT_EQ(execute_to_result(machine.plc, common), 0);
    EXPECT_EQ(machine.slave.position(), 0);
    machine.move_to(machine.master, 1050);
    EXPECT_EQ(machine.slave.position(), 50);
}

// The cyclic move, with velocity 0, is enabled for 4 cycles only, on an axis whose event move is
// already armed. At 1000 units per second and 1 ms per cycle, the event move covers 1 unit per
// cycle, so a longest step of 1 shows that it ran at its own speed.
TEST(FoundFaults, ACyclicMoveThatGivesUpLeavesAnArmedEventMoveItsSpeed)
{
    MC_KQ_EventMoveAdditive_typ event_move = {
        .EventInput = {.SourceParID = parid::digital_inputs_status_trigger1},
        .Distance = 1000,
        .Velocity = 1000,
        .Acceleration = 50'000,
        .Deceleration = 50'000,
        .Mode = event_move_mode::once,
        .Execute = true};
    MC_KQ_MoveCyclicVelocity_typ cyclic = {};
    TriggeredMachine machine;
    event_move.Axis = cyclic.Axis = machine.slave;
    machine.use(event_move);
    machine.use(cyclic);
    ASSERT_TRUE(machine.until([&] { return event_move.Active; }));

    cyclic.Enable = true;
    machine.plc.cycles(4); // its first list is on its way
    cyclic.Enable = false;
    ASSERT_TRUE(machine.until([&] { return !cyclic.Busy; }));
    machine.pulse_trigger();
    ASSERT_TRUE(machine.until([&] { return event_move.Done; }));
    EXPECT_EQ(machine.slave.longest_step, 1);
}

// From 1000 the halt at 10'000 takes 0.1 s, about 100 cycles, so `Enable` returns while the axis
// still slows down. From then on `Busy` must not drop before `Active` is back.
TEST(FoundFaults, ACyclicMoveIsBusyThroughoutWhenEnableReturnsDuringItsHalt)
{
    MC_KQ_MoveCyclicVelocity_typ cyclic = {.Velocity = 1000, .Deceleration = 10'000, .Enable = true};
    TriggeredMachine machine;
    cyclic.Axis = machine.slave;
    machine.use(cyclic);
    ASSERT_TRUE(machine.until([&] { return machine.slave.speed() > 999; }));
    cyclic.Enable = false;
    ASSERT_TRUE(machine.until([&] { return !cyclic.Active; }));
    cyclic.Enable = true;
    // The wait ends on either outcome. If `Busy` falls first, `Active` is still false and the
    // check below fails.
    ASSERT_TRUE(machine.until([&] { return cyclic.Active || !cyclic.Busy; }));
    EXPECT_TRUE(cyclic.Active);
}

/// Were the slot of a block that has ended left in the record, its second set-up would cut off the slots behind it.
TEST(FoundFaults, ABlockThatEndsWhileItsCyclicValueIsSetUpSpoilsNoOtherValue)
{
    // The read block gets this address, so the variable is declared ahead of the machine and
    // outlives it. It starts at 0, so the 5 at the end has to come through the cyclic read.
    int32_t position = 0;
    MC_KQ_TouchProbe_typ probe = {.TriggerParID = parid::digital_inputs_status_trigger1,
                                  .PositionParID = parid::position_controller_set_position,
                                  .Flags = probe_flag::without_window,
                                  .Enable = true};
    MC_KQ_CyclicRead_typ read = {
        .ParID = parid::vax_position, .DataAddress = &position, .DataType = any_data_type};
    TriggeredMachine machine;
    probe.Axis = read.Axis = machine.slave;
    machine.use(probe);
    machine.use(read);
    constexpr uint8_t slot_on_its_way = 7;
    // The probe is cut short in exactly this state and the read is enabled in the same step, so
    // the end of one block meets the set-up of the other.
    ASSERT_TRUE(machine.until([&] { return probe.State == slot_on_its_way; }));
    probe.Enable = false;
    read.Enable = true;
    ASSERT_TRUE(machine.until([&] { return read.Valid && !probe.Busy; }));
    probe.Enable = true;
    ASSERT_TRUE(machine.until([&] { return probe.Valid; }));
    machine.move_to(machine.master, 5);
    EXPECT_EQ(position, 5);
}

// The second edge comes while the slave still speeds up for ratio 1: it needs 0.1 s to reach 2000
// and is caught just above 500. `InGear` must then wait for 2 * 2000 = 4000; if it still meant the
// old ratio, the speed would be about 2000.
TEST(FoundFaults, InGearBehindANewEdgeMeansTheNewRatio)
{
    MC_GearIn_typ gear = {.RatioNumerator = 1, .RatioDenominator = 1, .Acceleration = 20'000};
    TriggeredMachine machine;
    gear.Master = machine.master;
    gear.Slave = machine.slave;
    machine.use(gear);
    machine.run_at(machine.master, 2000);
    machine.raise(gear.Execute);
    ASSERT_TRUE(machine.until([&] { return machine.slave.speed() > 500; }));
    gear.RatioNumerator = 2;
    machine.raise(gear.Execute);
    ASSERT_TRUE(machine.until([&] { return gear.InGear; }));
    EXPECT_NEAR(machine.slave.speed(), 4000, 1);
}

/// The edges come one cycle later in each period, so that the list of one of them is on its way when the period ends.
TEST(FoundFaults, AGearRefusesAMasterThatHasSetOffBackwardsSinceTheEdge)
{
    MC_GearIn_typ gear = {.RatioNumerator = 1, .RatioDenominator = 1, .MasterMaxVelocity = 5000};
    TriggeredMachine machine;
    gear.Master = machine.master;
    gear.Slave = machine.slave;
    gear.Execute = true;
    // This call takes the edge while the master rests. The block is not called again until `use`
    // below, and the master sets off backwards in between.
    machine.plc.in_cycle(2, [&] { machine.plc.call(gear); });
    machine.plc.cycles(20); // as in a slow task class
    machine.run_at(machine.master, -3000);

    machine.use(gear);
    machine.plc.cycles(100);
    // The speed of 3000 is within the `MasterMaxVelocity` of 5000, so it is the direction that has
    // to be refused, before the slave has moved at all.
    EXPECT_EQ(gear.ErrorID, error::master_velocity_invalid);
    EXPECT_EQ(machine.slave.position(), 0);
    EXPECT_EQ(machine.state_of(machine.slave), plcopen_state::standstill);
}

// A pass of 100 units at 2000 units per second lasts 50 cycles. Edges 40 to 51 cycles behind an
// end of the profile therefore sweep across the next end, one cycle further each time, while the
// scaling switches between 200 and 100.
TEST(FoundFaults, InSyncBehindANewEdgeMeansTheNewScaling)
{
    MC_CamIn_typ cam = {.MasterScaling = 100,
                        .SlaveScaling = 100,
                        .StartMode = cam_in_start::within_cam,
                        .CamTableID = cam_in_table::line_periodic,
                        .Execute = true};
    TriggeredMachine machine;
    cam.Master = machine.master;
    cam.Slave = machine.slave;
    machine.run_at(machine.master, 2000);
    machine.use(cam);
    for (int cycles = 40; cycles < 52; ++cycles) { // a period lasts 50
        ASSERT_TRUE(machine.until([&] { return cam.InSync && cam.EndOfProfile; }));
        machine.plc.cycles(cycles);
        cam.SlaveScaling = 300 - cam.SlaveScaling;
        machine.raise(cam.Execute);
        ASSERT_TRUE(machine.until([&] { return cam.InSync; }));
        machine.plc.cycles(2);
        // The slave runs at 2000 * scaling / 100, which is 4000 for 200 and 2000 for 100. An
        // `InSync` that still meant the old scaling would be off by 2000.
        EXPECT_NEAR(machine.slave.speed(), 20 * cam.SlaveScaling, 1) << "after " << cycles << " cycles";
    }
}

// A pass of 1000 units lasts 500 cycles, and the second edge comes about 50 cycles after the
// first, well before the pass ends. The second block asks for a scaling that is already requested
// but not yet in force, so its `InSync` must wait until the slave runs at 4000.
TEST(FoundFaults, ASecondInstanceThatRepeatsANewScalingWaitsForItToo)
{
    MC_CamIn_typ first = {.MasterScaling = 1000,
                          .SlaveScaling = 1000,
                          .StartMode = cam_in_start::within_cam,
                          .CamTableID = cam_in_table::line_periodic,
                          .Execute = true};
    MC_CamIn_typ second = {};
    TriggeredMachine machine;
    first.Master = machine.master;
    first.Slave = machine.slave;
    second = first;
    second.Execute = false;
    machine.run_at(machine.master, 2000);
    machine.use(first);
    machine.use(second);
    ASSERT_TRUE(machine.until([&] { return first.InSync && first.EndOfProfile; }));
    first.SlaveScaling = second.SlaveScaling = 2000;
    machine.raise(first.Execute);
    machine.plc.cycles(50);
    machine.raise(second.Execute);
    ASSERT_TRUE(machine.until([&] { return second.InSync; }));
    machine.plc.cycles(2);
    EXPECT_NEAR(machine.slave.speed(), 4000, 1);
}

// At 5000 the phase shift of 10'000 takes over 2000 cycles, so it still runs when the slave is
// stopped after 200 and coupled again. The master stands still, so the slave moves by the phase
// alone, 5 units per cycle. The limit of 6 leaves a little room, while a jump to the shift
// gathered so far would be hundreds of units.
TEST(FoundFaults, AGearDoesNotJumpIntoAPhaseShiftThatRunsOnFromTheLastOne)
{
    MC_GearIn_typ gear = {.RatioNumerator = 1, .RatioDenominator = 1};
    MC_Phasing_typ phasing = {.PhaseShift = 10'000, .Velocity = 5000, .Acceleration = 50'000};
    TriggeredMachine machine;
    gear.Master = phasing.Master = machine.master;
    gear.Slave = phasing.Slave = machine.slave;
    machine.use(gear);
    machine.use(phasing);
    machine.raise(gear.Execute);
    ASSERT_TRUE(machine.until([&] { return gear.InGear; }));
    machine.raise(phasing.Execute);
    machine.plc.cycles(200);
    machine.stop(machine.slave);

    ASSERT_TRUE(phasing.Busy);
    machine.raise(gear.Execute);
    ASSERT_TRUE(machine.until([&] { return gear.InGear && phasing.Done; }));
    EXPECT_LE(machine.slave.longest_step, 6);
}

/// The lock would hold back the new scalings of a later edge, and `InSync` would show all the same.
TEST(FoundFaults, TheAutomatOfACamCouplingIsNotLockedFromOutside)
{
    MC_CamIn_typ cam = {.MasterScaling = 100,
                        .SlaveScaling = 100,
                        .StartMode = cam_in_start::within_cam,
                        .CamTableID = cam_in_table::line_periodic,
                        .Execute = true};
    MC_KQ_AutCommand_typ command = {.LockMode = automat_lock::until_next_state, .Enable = true};
    TriggeredMachine machine;
    cam.Master = machine.master;
    cam.Slave = command.Slave = machine.slave;
    machine.use(cam);
    machine.use(command);
    ASSERT_TRUE(machine.until([&] { return cam.InSync && command.Valid; }));
    machine.raise(command.SetLock);
    ASSERT_TRUE(machine.until([&] { return command.Error || command.LockDone; }));
    EXPECT_EQ(command.ErrorID, error::axis_state_not_allowed);
    EXPECT_TRUE(cam.InSync);
}

/// Behind that end, the periods that a drive lays from 0 on are not those of the axis.
TEST(FoundFaults, AnAxisBeyondTheEndOfItsCounterFindsItsTargetAlsoAfterARestartOfItsDrive)
{
    CoupledMachine machine({.slave_axis = {.period = 1000}});
    machine.start();
    MachineAxis& axis = machine.slave;
    // Beyond 2^31 the signed position is negative, and its signed remainder would be negative too.
    // The unsigned view counts on: -2147483396 becomes 2147483900, whose remainder is 900.
    const auto place = [&] { return static_cast<uint32_t>(axis.position()) % 1000; };
    // The axis starts 256 units before the end, at 2147483392, which is place 392. The way on to
    // 900 is 508 units and so crosses the end.
    machine.make_ready(axis, 0x1p31F - 256);
    machine.move_to(axis, 900);
    ASSERT_LT(axis.position(), 0);
    machine.interrupt_slave_drive();
    machine.raise(axis.reset.Execute);
    machine.raise(machine.master.reset.Execute);
    machine.plc.cycles(200);
    machine.raise(axis.power.Enable);
    ASSERT_TRUE(machine.until([&] { return axis.power.Status; })) << axis.power.ErrorID;
    EXPECT_EQ(place(), 900);
    machine.move_to(axis, 171);
    EXPECT_EQ(place(), 171);
    machine.plc.stop();
}

// The frames are lost at the drive of the slave, yet it is the master whose power block must
// report the error and whose stop is tried at the end.
TEST(FoundFaults, AVirtualAxisTakesAStopAfterALostConnection)
{
    bench::PlkBus* bus = nullptr;
    const auto deploy = [&](bench::Controller& plc, const std::string& name,
                            bench::AxisOptions options) -> DRX40AXIS_typ& {
        // The first call creates the bus and later calls find it again, so the axes share it and
        // the test can reach the slave's drive through `bus` afterwards.
        bus = bus != nullptr ? bus : &plc.bus("IF1", std::chrono::milliseconds(1));
        bus->drive(options.node);
        options.simulation = "OFF";
        return bench::powerlink_axis(plc, name, *bus, options.node, options);
    };
    CoupledMachine machine({.deploy = deploy});
    machine.start();
    bus->drive(CoupledMachine::slave_node).faults.lost_frames = 50;
    ASSERT_TRUE(machine.until([&] { return machine.master.power.Error; }));
    // The resets wait until the network is initialised again, as the error alone does not mean
    // that the connection is back.
    ASSERT_TRUE(machine.until([&] { return machine.master.axis->network.initialised != 0; }));
    machine.raise(machine.slave.reset.Execute);
    machine.raise(machine.master.reset.Execute);
    machine.plc.cycles(200);
    machine.stop(machine.master);
    machine.plc.stop();
}

} // namespace badly_treated
