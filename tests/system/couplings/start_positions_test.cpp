// Slaves that wait for a position in their master's period, while the master is given another position.

#include "cam_dwell.h"
#include "cam_in_out.h"
#include "cam_transition.h"
#include "cams.h"
#include "coupled_axes.h"
#include "cross_cutter.h"
#include "extended_cam_in.h"
#include "gears.h"
#include "shifts.h"

namespace start_positions
{

using namespace bench;

/// The master has turned some times and stands at 500.
struct Machine : CoupledMachine
{
    // The order matters: the cam is downloaded only after start(), and the master's moves come
    // last, so that a block under test finds the cam in place and the master at 500.
    explicit Machine(MasterOn where)
        : CoupledMachine({.master = where,
                          .master_axis = {.period = 3600},
                          .slave_axis = {.period = 3600, .acceleration_limit = 1e6F}})
    {
        start();
        EXPECT_EQ(download_cam(plc, *slave.axis, 1, line_cam(1000, 500), true), 0);
        for (const float position : {1800, 0, 1800, 500})
            move_to(master, position);
    }
    ~Machine() { plc.stop(); }

    // Homing in the mode set_position gives the master a new position; the test relies on this
    // while a slave is waiting. The fatal assertion leaves only this method, so a caller goes on
    // after a failure here. The 50 cycles let the change reach the waiting block before the master
    // moves again.
    void set_master_position(float position)
    {
        master.home.HomingMode = home_mode::set_position;
        master.home.Position = position;
        raise(master.home.Execute);
        ASSERT_TRUE(until([&] { return master.home.Done; })) << master.home.ErrorID;
        plc.cycles(50);
    }
};

/// The block waits for its start when the master gets the position 1000. Its slave sets off when the master is at 1500 then.
template <class Block>
void expect_start_at_1500(const Block& inputs, bool Block::*trigger, bool Block::*request = nullptr)
{
    // Both arrangements are tried, with a new machine for either, so that nothing is left over
    // from the first round.
    for (const MasterOn where : {MasterOn::same_drive, MasterOn::other_drive}) {
        SCOPED_TRACE(testing::Message() << Block::exported_name << ", master on the other drive: "
                                        << (where == MasterOn::other_drive));
        Machine machine(where);
        // The inputs stay as they are and a copy is used, because the axes belong to the machine
        // of this round and can be filled in only here.
        Block block = inputs;
        block.Master = machine.master;
        block.Slave = machine.slave;
        machine.use(block);
        machine.raise(block.*trigger);
        // The block gets time to become ready before the second request. Blocks that start with
        // their trigger alone pass no request and simply wait longer.
        machine.plc.run(500ms);
        if (request != nullptr)
            machine.raise(block.*request);
        machine.plc.run(100ms);
        machine.set_master_position(1000);
        // 1450 is 50 short of the start, so the slave must not have moved at all. 1700 is 200
        // beyond it, so a slave still at 0 would have missed its start or be waiting for another
        // period.
        machine.move_to(machine.master, 1450, 1000);
        EXPECT_EQ(machine.slave.position(), 0);
        machine.move_to(machine.master, 1700, 1000);
        EXPECT_GT(machine.slave.position(), 0);
        EXPECT_EQ(block.ErrorID, 0);
    }
}

TEST(StartPosition, StaysInThePeriodOfAMasterThatIsGivenAnotherPosition)
{
    // The start is not an input here but follows from two of them: MasterSyncPosition 2000 less
    // MasterStartDistance 500 gives 1500.
    expect_start_at_1500(MC_GearInPos_typ{.RatioNumerator = 1,
                                          .RatioDenominator = 1,
                                          .MasterSyncPosition = 2000,
                                          .SlaveSyncPosition = 300,
                                          .SyncMode = sync_mode::positive,
                                          .MasterStartDistance = 500,
                                          .Velocity = 20'000,
                                          .Acceleration = 500'000,
                                          .MasterMaxVelocity = 1000},
                         &MC_GearInPos_typ::Execute);
    expect_start_at_1500(
        MC_CamIn_typ{.MasterOffset = 1500, .MasterScaling = 1, .SlaveScaling = 1, .CamTableID = 1},
        &MC_CamIn_typ::Execute);
    expect_start_at_1500(
        MC_KQ_CamIn_typ{.CamTableID = 1, .MasterStartPosition = 1500, .MasterFactor = 1, .SlaveFactor = 1},
        &MC_KQ_CamIn_typ::Enable, &MC_KQ_CamIn_typ::StartCoupling);
    // The lead-in comes before the start position, so the slave sets off at 1600 - 100 = 1500. The
    // transition block below has the same two values and the same sum.
    expect_start_at_1500(MC_KQ_CamDwell_typ{.LeadInMasterDistance = 100,
                                            .LeadOutMasterDistance = 100,
                                            .MasterStartPosition = 1600,
                                            .MasterFactor = 1,
                                            .SlaveFactor = 1,
                                            .CamTableID = 1,
                                            .MaxMasterSpeed = 1000},
                         &MC_KQ_CamDwell_typ::Enable, &MC_KQ_CamDwell_typ::StartCoupling);
    expect_start_at_1500(
        MC_KQ_CamTransition_typ{.LeadInMasterDistance = 100,
                                .MasterInterval = 3600,
                                .SlaveInterval = 500,
                                .MasterStartPosition = 1600,
                                .MasterFactor = 1,
                                .SlaveFactor = 1,
                                .CamTableID = 1,
                                .MaxMasterSpeed = 1000,
                                .CouplingOptions = coupling_option::lead_in | coupling_option::transitions},
        &MC_KQ_CamTransition_typ::Enable, &MC_KQ_CamTransition_typ::EnterCam);
    // The slave has to set off well ahead of the cut: the expected 1500 is 1000 before
    // StartPosition, which is half of ProductLength.
    expect_start_at_1500(MC_KQ_CrossCutterControl_typ{.SyncMasterDistance = 400,
                                                      .SyncSlaveDistance = 360,
                                                      .ProductLength = 2000,
                                                      .CutMode = cut_mode::at_start_position,
                                                      .StartPosition = 2500,
                                                      .MasterMaxVelocity = 1000},
                         &MC_KQ_CrossCutterControl_typ::Enable, &MC_KQ_CrossCutterControl_typ::Signal);
}

/// The zone reaches from 1500 to 2000, and the shift waits for it.
TEST(StartPosition, OfAShiftInAZoneIsInTheNewPeriodToo)
{
    Machine machine(MasterOn::same_drive);
    MC_GearIn_typ gear{.Master = machine.master,
                       .Slave = machine.slave,
                       .RatioNumerator = 1,
                       .RatioDenominator = 1,
                       .MasterMaxVelocity = 1000};
    MC_KQ_OffsetZone_typ zone{.Axis = machine.slave,
                              .Shift = 100,
                              .Velocity = 1000,
                              .Acceleration = 100'000,
                              .ZoneStart = 1500,
                              .ZoneEnd = 2000,
                              .MasterMaxVelocity = 1000,
                              .Mode = shift_mode::by_coupling_master};
    machine.use(gear);
    machine.use(zone);
    machine.raise(gear.Execute);
    // The shift goes by the coupling's master, so the gear has to be engaged before the zone is
    // enabled.
    ASSERT_TRUE(machine.until([&] { return gear.InGear; })) << gear.ErrorID;
    machine.raise(zone.Enable);
    ASSERT_TRUE(machine.until([&] { return zone.Valid; })) << zone.ErrorID;
    // The master is at 500 now, outside the zone, so the request stays pending while the position
    // is changed to 1000.
    machine.raise(zone.StartShift);
    machine.plc.run(100ms);
    machine.set_master_position(1000);
    machine.move_to(machine.master, 1450, 1000);
    EXPECT_EQ(zone.ActualShift, 0);
    // 2100 is beyond the end of the zone at 2000, so the whole shift of 100 must be done by then,
    // not just a part of it.
    machine.move_to(machine.master, 2100, 1000);
    EXPECT_EQ(zone.ActualShift, 100);
    EXPECT_TRUE(zone.ShiftDone);
}

} // namespace start_positions
