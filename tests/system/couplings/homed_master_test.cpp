// A master is homed while a slave follows it, or is about to.

#include "cam_in_out.h"
#include "cams.h"
#include "coupled_axes.h"
#include "cross_cutter.h"
#include "gears.h"
#include "jog.h"
#include "parid_access.h"

#include "error_numbers.h"
#include "parameter_ids.h"

using namespace bench;

namespace
{

// Homes a master axis at many moments around the start of a gear, a cross cutter or a cam, and
// checks that the slave does not jump with the master's position. The fixture gives both axes a
// period of 3600 and has the gear called in the cycle, while the cam is only a template that tests
// register or copy. A test triggers a coupling, homes the master, and then reads the slave's
// position, longest step, error or state. Where a test drives the homing's Execute itself, it
// first clears it for a cycle, so that the block gets a new rising edge.
struct HomedMaster : CoupledMachine
{
    explicit HomedMaster(MasterOn where)
        : CoupledMachine({.master = where, .master_axis = {.period = 3600}, .slave_axis = {.period = 3600}})
    {
        start();
        use(gear);
    }
    // Stops the plc while gear and cam still exist, because they are destroyed before the base
    // class that holds the plc.
    ~HomedMaster() { plc.stop(); }

    void couple()
    {
        // A failed ASSERT_TRUE leaves only this method; the test that called it goes on.
        raise(gear.Execute);
        ASSERT_TRUE(until([&] { return gear.InGear; })) << gear.ErrorID;
    }
    /// Returns the error of the homing, or 0.
    int home_master(float position, uint8_t mode = home_mode::direct)
    {
        // Position and mode have to be in place before the rising edge that starts the homing.
        master.home.Position = position;
        master.home.HomingMode = mode;
        raise(master.home.Execute);
        EXPECT_TRUE(until([&] { return !master.home.Busy; }));
        // Gives the slave time to show a late reaction before the caller compares its place.
        plc.cycles(20);
        return master.home.ErrorID;
    }

    MC_GearIn_typ gear{.Master = master, .Slave = slave, .RatioNumerator = 3, .RatioDenominator = 2};
    /// The slave first moves to where the cam begins.
    MC_CamIn_typ cam{.Master = master,
                     .Slave = slave,
                     .SlaveOffset = 40,
                     .MasterScaling = 1,
                     .SlaveScaling = 1,
                     .StartMode = cam_in_start::relative,
                     .CamTableID = 1};
};

// Homes a standing master with its slave in gear, then without a follower, then in gear through an
// explicit master parameter.
TEST(HomedMaster, ThrowsNoSlaveThatFollowsIt)
{
    for (const MasterOn where : {MasterOn::same_drive, MasterOn::other_drive}) {
        HomedMaster machine(where);
        MachineAxis& slave = machine.slave;
        machine.couple();
        machine.move_to(machine.master, 2000);
        // The master stands from here on, so this place has to hold to the end of the pass,
        // through the stop and the second coupling too.
        const int32_t place = slave.position();
        // Passed on through the gear of 3 to 2, a step from 2000 to 0 would be 3000 units at the
        // slave.
        EXPECT_EQ(machine.home_master(0), error::movement_not_allowed);
        EXPECT_EQ(machine.home_master(2000), 0) << "its own position";
        EXPECT_EQ(machine.home_master(500, home_mode::set_position), 0);
        EXPECT_EQ(slave.position(), place);
        EXPECT_TRUE(machine.gear.InGear);

        machine.stop(slave);
        EXPECT_EQ(machine.home_master(100), 0) << "nobody follows it any more";
        machine.gear.MasterParID =
            where == MasterOn::same_drive ? parid::vax_position : parid::position_controller_set_position;
        machine.gear.MasterMaxVelocity = 50'000;
        machine.couple();
        // The master has been at 100 since the homing before the coupling, so this asks for the
        // place it already has, as the homing to 2000 did.
        EXPECT_EQ(machine.home_master(100.0F), 0);
        EXPECT_EQ(slave.position(), place);
    }
}

/// Either the coupling waits for the homing, or the homing is refused.
TEST(HomedMaster, NeverCrossesWithTheStartOfACoupling)
{
    for (const MasterOn where : {MasterOn::same_drive, MasterOn::other_drive}) {
        HomedMaster machine(where);
        MC_KQ_CrossCutterControl_typ cutter{.Master = machine.master,
                                            .Slave = machine.slave,
                                            .SyncMasterDistance = 400,
                                            .SyncSlaveDistance = 360,
                                            .ProductLength = 2000,
                                            .MasterMaxVelocity = 5000,
                                            .Signal = true};
        machine.use(cutter);
        for (const bool cuts : {false, true}) {
            // A reference, so the loop below sets the input of whichever block this round is
            // about.
            bool& trigger = cuts ? cutter.Enable : machine.gear.Execute;
            for (int delay = -12; delay < 90; delay += 3) {
                SCOPED_TRACE(testing::Message() << "homed after " << delay << " cycles, cutter " << cuts);
                // Puts the master back to 0, so that the homing to 1500 is a real step in each
                // pass: 2250 units at the slave if the gear followed it.
                machine.home_master(0);
                machine.master.home.Position = 1500;
                machine.master.home.Execute = false;
                machine.plc.cycles(1);
                // Reset only now, so that the stop and the homing of the preparation do not count.
                machine.slave.longest_step = 0;
                // Cycle 0 triggers the coupling and cycle `delay` the homing. With -12 the loop
                // runs from -12 to 0 and the homing comes first; with 30 it runs from 0 to 30 and
                // the coupling does; with 0 both rise in the same cycle. The |= keeps an input set
                // once it has risen.
                for (int cycle = std::min(delay, 0); cycle <= std::max(delay, 0); ++cycle) {
                    trigger |= cycle == 0;
                    machine.master.home.Execute |= cycle == delay;
                    machine.plc.cycles(1);
                }
                EXPECT_TRUE(machine.until([&] { return cuts ? cutter.InCut : machine.gear.InGear; }, 1s));
                machine.plc.run(50ms);
                // The master never travels here, so any step of the slave would come from the
                // homing.
                EXPECT_EQ(machine.slave.longest_step, 0);
                // Both outcomes are allowed, but the homing has to have ended with one of them.
                EXPECT_TRUE(machine.master.home.Done ||
                            machine.master.home.ErrorID == error::movement_not_allowed);
                trigger = false;
                EXPECT_TRUE(machine.until([&] { return !cutter.Busy; }));
                machine.stop(machine.slave);
            }
        }
    }
}

/// The slave first moves to where its cam begins. The drive may run the cam before the block has seen its answer.
TEST(HomedMaster, NeverCrossesWithTheStartOfACam)
{
    HomedMaster machine(MasterOn::other_drive);
    ASSERT_EQ(download_cam(machine.plc, *machine.slave.axis, 1, line_cam(1000, 3000), true), 0);
    MC_CamIn_typ& cam = machine.cam;
    machine.use(cam);
    for (int delay = 0; delay < 130; ++delay) {
        machine.home_master(0);
        machine.master.home.Position = 700;
        machine.master.home.Execute = false;
        machine.plc.cycles(1);
        machine.slave.longest_step = 0;
        cam.Execute = true;
        // With a delay of 0 no cycle runs here, and the block and the homing see their edges
        // together.
        machine.plc.cycles(delay);
        machine.master.home.Execute = true;
        EXPECT_TRUE(machine.until([&] { return cam.InSync; }, 2s))
            << "homed after " << delay << " cycles, error " << cam.ErrorID;
        machine.plc.run(50ms);
        // The slave does travel to its offset of 40, so the limit cannot be 0 as with the gear. It
        // is still far below the 700 by which the master's position changes.
        EXPECT_LT(machine.slave.longest_step, 60) << "homed after " << delay << " cycles";
        cam.Execute = false;
        machine.stop(machine.slave);
    }
}

/// The drive takes the slave to where its cam begins and then runs the cam, but the block is no longer called, and another one
/// has got its lock.
TEST(HomedMaster, StopsNoSlaveWhoseBlockHasNotSeenItsCam)
{
    HomedMaster machine(MasterOn::same_drive);
    ASSERT_EQ(download_cam(machine.plc, *machine.slave.axis, 1, line_cam(1000, 3000), true), 0);
    for (const int calls : {5, 20, 40, 60, 80}) {
        SCOPED_TRACE(testing::Message() << "left after " << calls << " calls");
        ASSERT_EQ(machine.home_master(0), 0);
        // A fresh copy in each pass, so no state of an earlier start is left in the block.
        MC_CamIn_typ cam = machine.cam;
        cam.Execute = true;
        // Calls the block once in each of these cycles and then never again, so its Execute stays
        // true without the block seeing a falling edge.
        for (int call = 0; call < calls; ++call)
            machine.plc.in_cycle(1, [&] { machine.plc.call(cam); });
        machine.plc.run(6s);
        int32_t value = 0;
        MC_KQ_ReadParID_typ reader{.Axis = machine.slave,
                                   .ParID = parid::position_controller_set_position,
                                   .DataAddress = &value,
                                   .DataType = any_data_type};
        // The value read does not matter. The read has to succeed although the block left behind
        // never finished its own work on this axis.
        EXPECT_EQ(execute_to_result(machine.plc, reader), 0);
        machine.master.home.Execute = false;
        machine.plc.cycles(1);
        // The result is left open, since it depends on how far the start had come; only the slave
        // must show no error.
        machine.home_master(700);
        EXPECT_EQ(machine.slave.first_error(), 0);
        machine.master.home.Execute = false;
        machine.stop(machine.slave);
    }
}

/// A search without a switch runs on until it is stopped. The coupling waits for that, and keeps its place meanwhile.
TEST(HomedMaster, MayBeSearchedForLongerThanABlockIsWaitedFor)
{
    for (const bool left : {false, true}) {
        HomedMaster machine(MasterOn::other_drive);
        MachineAxis& slave = machine.slave;
        MC_KQ_JogVelocity_typ jog{
            .Axis = slave, .Velocity = 500, .Acceleration = 5000, .Deceleration = 5000, .Enable = true};
        // Only in the round where the gear's block stays does the slave really jog; in the other
        // one the jog is enabled without a direction.
        jog.JogPositive = !left;
        const int jogging = machine.use(jog);
        MC_GearIn_typ gear = machine.gear;
        const int coupling = machine.use(gear, 4);
        machine.plc.run(300ms);
        EXPECT_EQ(jog.Jogging, !left);

        for (const uint16_t parameter :
             {parid::homing_search_speed, parid::homing_trigger_speed, parid::homing_acceleration}) {
            float value = 500;
            MC_KQ_WriteParID_typ write{
                .Axis = machine.master, .ParID = parameter, .DataAddress = &value, .DataType = any_data_type};
            EXPECT_EQ(execute_to_result(machine.plc, write), 0);
        }
        machine.master.home.HomingMode = home_mode::switch_gate;
        machine.raise(machine.master.home.Execute);
        machine.plc.run(200ms);
        ASSERT_TRUE(machine.master.home.Busy) << machine.master.home.ErrorID;
        // The coupling is asked for in the middle of the search, and 6 s later it must still be
        // Busy without an error.
        gear.Execute = true;
        machine.plc.run(6s);
        machine.plc.end_program(jogging);
        machine.plc.run(2s); // the axis is halted for the jog
        EXPECT_EQ(slave.speed(), 0);
        EXPECT_TRUE(gear.Busy && !gear.InGear) << gear.ErrorID;

        machine.stop(machine.master);
        // Waits until the slave's movement is on its way, so that the block is taken away after
        // the order has been given and not before.
        ASSERT_TRUE(machine.until([&] { return slave.axis->movement.subject != movement::none; }, 2s));
        if (left)
            machine.plc.end_program(coupling);
        machine.plc.run(2s);
        // A block that is no longer called cannot report InGear, yet the slave has to be coupled
        // in both rounds, as the state below shows.
        EXPECT_EQ(gear.InGear, !left) << "error " << gear.ErrorID << ", aborted " << gear.CommandAborted;
        EXPECT_EQ(machine.state_of(slave), plcopen_state::synchronized_motion);
    }
}

} // namespace
