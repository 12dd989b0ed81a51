// Shifts that move with the slave's own position, with a master that is a parameter, or at the speed of a parameter.

#include "shifted_gear.h"

#include "drive_setup.h"

#include "parameter_ids.h"

using namespace bench;

namespace
{

/// The slave has 10 drive units for each of its units. A shift of 20 at 100 units/s takes 0.2 s, and 0.1 s more for its
/// ramps: that is 300 units of a slave at 1000 units/s, or 2000 of the master.
TEST(ShiftSources, AnOffsetMovesWithTheSlavesOwnPosition)
{
    const struct
    {
        const char* name;
        uint16_t mode;
        float master_distance;
        bool virtual_slave;
    } rows[] = {
        {"with the slave", shift_mode::with_master},
        {"over a distance of the slave", shift_mode::over_master_distance, 300},
        {"of a virtual slave", shift_mode::over_master_distance, 300, true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        constexpr AxisSetup fine = {.units = 10};
        ShiftedGear machine(row.virtual_slave ? MachineSetup{.master_axis = fine}
                                              : MachineSetup{.slave_axis = fine});
        MachineAxis& master = row.virtual_slave ? machine.slave : machine.master;
        MachineAxis& slave = row.virtual_slave ? machine.master : machine.slave;
        MC_KQ_Offset_typ& offset = machine.offset;
        machine.gear.Master = master;
        machine.gear.Slave = slave;
        offset = {.Axis = slave,
                  .Velocity = 100,
                  .Acceleration = 1000,
                  .MasterDistance = row.master_distance,
                  .Mode = row.mode,
                  .MasterMaxVelocity = 1000};
        const auto lead_at = [&](int position) {
            machine.move_to(master, static_cast<float>(position));
            return slave.position() - position * 3 / 2;
        };
        machine.couple();
        machine.enable(offset);
        machine.start_shift(offset, 20);
        machine.plc.run(100ms);
        EXPECT_EQ(slave.position(), 0) << "the shift does not drive itself";
        EXPECT_NEAR(lead_at(1000), 100, 1);
        EXPECT_FALSE(offset.ShiftDone);
        EXPECT_EQ(lead_at(2010), 200);
        EXPECT_TRUE(offset.ShiftDone);
        EXPECT_EQ(offset.ActualShift, 20);
    }
}

/// The zone lies from 350 to 10 in a period of 360, where the slave would be without its offset.
TEST(ShiftSources, AZoneLiesInTheSlavesOwnPeriod)
{
    ShiftedGear machine({.slave_axis = {.period = 3600, .units = 10}});
    MC_KQ_OffsetZone_typ zone{.Axis = machine.slave,
                              .Velocity = 500,
                              .Acceleration = 5000,
                              .ZoneStart = 350,
                              .ZoneEnd = 10,
                              .MasterMaxVelocity = 100,
                              .Mode = shift_mode::by_slave};
    machine.use(zone);
    const auto lead_at = [&](int slave_position) {
        machine.move_to(machine.master, static_cast<float>(slave_position / 3 * 2));
        return machine.lead();
    };
    machine.couple();
    lead_at(3900); // in the second period
    machine.enable(zone);
    machine.start_shift(zone, 50); // just what a pass of 0.2 s makes
    EXPECT_EQ(lead_at(7098), 0);
    EXPECT_NEAR(lead_at(7200), 250, 1);
    EXPECT_EQ(lead_at(7305), 500);
    EXPECT_TRUE(zone.ShiftDone);
    EXPECT_EQ(zone.ActualShift, 50);

    machine.start_shift(zone, 0);
    EXPECT_EQ(lead_at(10'698), 500) << "the slave itself is far beyond the zone";
    EXPECT_EQ(lead_at(10'905), 0);
    machine.plc.stop();
}

/// The master is a parameter, so its values are drive units although its axis has 10 for each unit.
TEST(ShiftSources, AZoneAndAPhaseOfAMasterThatIsAParameter)
{
    ShiftedGear machine({.master = MasterOn::other_drive, .master_axis = {.units = 10}});
    MC_KQ_OffsetZone_typ zone{.Axis = machine.slave,
                              .Velocity = 1000,
                              .Acceleration = 20'000,
                              .ZoneStart = 600,
                              .ZoneEnd = 800,
                              .MasterInterval = 1000,
                              .Mode = shift_mode::by_coupling_master};
    machine.use(zone);
    machine.gear.MasterParID = parid::position_controller_set_position;
    machine.gear.MasterMaxVelocity = 1000; // also that of the zone, which names none
    machine.couple();
    machine.enable(zone);
    machine.start_shift(zone, 200); // a pass of 0.2 s makes 150
    for (const auto& [position, lead] : {std::pair{59.0F, 0}, {100.0F, 150}, {159.0F, 150}, {200.0F, 200}}) {
        machine.move_to(machine.master, position, 100);
        EXPECT_NEAR(machine.lead(), lead, 1) << position;
    }
    EXPECT_TRUE(zone.ShiftDone);

    machine.enable(machine.phase);
    machine.shift_by(machine.phase, 40);
    EXPECT_EQ(machine.lead(), 200 + 60);
    machine.plc.stop();
}

/// The speed is that of the virtual axis, and the gear's master stands.
TEST(ShiftSources, AnOffsetRunsAtTheSpeedOfAParameter)
{
    CoupledMachine machine({.master = MasterOn::other_drive, .slave_axis = {.units = 10}});
    MachineAxis& source = machine.add_axis("gSource", machine.slave_node, ncV_AXIS);
    machine.start();
    MC_GearIn_typ gear{.Master = machine.master,
                       .Slave = machine.slave,
                       .RatioNumerator = 1,
                       .RatioDenominator = 1,
                       .Execute = true};
    MC_KQ_OffsetVelocity_typ creep{.Axis = machine.slave,
                                   .Velocity = NAN,
                                   .Acceleration = 5000,
                                   .VelocityParID = parid::vax_speed,
                                   .Enable = true};
    MC_KQ_Offset_typ offset{.Axis = machine.slave,
                            .Velocity = 400,
                            .Acceleration = 50'000,
                            .Mode = shift_mode::at_velocity,
                            .ShiftParID = parid::vax_speed};
    MC_KQ_SetHardwareInputs_typ inputs{.Axis = machine.slave, .Enable = true};
    machine.use(gear), machine.use(creep), machine.use(offset), machine.use(inputs);
    const auto settled_speed = [&] {
        machine.plc.run(150ms);
        return machine.slave.speed();
    };
    const auto enable_again = [&] {
        creep.Enable = false;
        machine.plc.run(50ms);
        creep.Enable = true;
    };

    for (const float speed : {300.0F, -700.0F}) {
        machine.run_at(source, speed);
        EXPECT_NEAR(settled_speed(), speed, 1);
        EXPECT_TRUE(creep.InVelocity) << creep.ErrorID;
    }
    EXPECT_NEAR(creep.ActualOffset, machine.slave.position() / 10.0, 0.5);

    creep.NegativeParID = parid::digital_inputs_status_trigger2;
    enable_again();
    EXPECT_EQ(settled_speed(), 0);
    inputs.Trigger2 = true;
    EXPECT_NEAR(settled_speed(), 700, 1);

    creep.VelocityParID = 0;
    ASSERT_TRUE(machine.until([&] { return creep.Error; }));
    EXPECT_EQ(creep.ErrorID, 29275);
    EXPECT_EQ(settled_speed(), 0);

    creep.Velocity = 20; // the switch that exists is wired anew
    std::swap(creep.PositiveParID, creep.NegativeParID);
    enable_again();
    EXPECT_NEAR(settled_speed(), 200, 1) << creep.ErrorID;

    creep.Enable = false;
    machine.plc.run(50ms);
    offset.Enable = true;
    EXPECT_NEAR(settled_speed(), -400, 1) << "`Velocity` is its limit";
    machine.stop(source);
    EXPECT_EQ(settled_speed(), 0);
    EXPECT_TRUE(offset.ShiftDone);
    EXPECT_FALSE(machine.slave.has_errors());
    machine.plc.stop();
}

} // namespace
