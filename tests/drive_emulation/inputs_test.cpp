/*
 * Checks how digital inputs become status bits, time stamps of their edges and a quickstop. Two
 * tests force inputs by parameter: input_force_enable selects them, then input_force sets their
 * levels. The others call the time stamping directly or switch a bench module and let cycles carry
 * the edge to the axis.
 */
#include "hardware_bench.h"

#include "inputs/digital_inputs.h"

using namespace drive_emulation;

namespace
{

TEST(ForcedInputs, ShowTheirStateAndStampTheirEdgesOnce)
{
    EmulatedDriveBench drive;
    // Forcing all five inputs also sets trigger 2, which is the quickstop input unless this is
    // switched off.
    drive.write(parid::input_quickstop_enable, 0);
    EXPECT_EQ(drive.write(parid::input_force, 32).error(), error::value_not_allowed);
    drive.write(parid::input_force_enable, 31);
    drive.write(parid::input_force, 31);
    EXPECT_EQ(drive.status() & 0x1F, 0x1FU);
    const uint32_t rising = drive.read(parid::digital_inputs_time_rising_edge_trigger1).u4();
    EXPECT_NE(rising, 0U);
    // The same state again is no edge, so the stamp must stay.
    drive.write(parid::input_force, 31);
    EXPECT_EQ(drive.read(parid::digital_inputs_time_rising_edge_trigger1).u4(), rising);
    drive.write(parid::input_force, 2);
    EXPECT_EQ(drive.status() & 0x1F, 2U);
    EXPECT_EQ(drive.read(parid::digital_inputs_status_positive_end_switch).u4(), 2U);
    // No cycle runs between the two edges, yet their stamps must differ.
    EXPECT_GT(drive.read(parid::digital_inputs_time_falling_edge_trigger1).u4(), rising);
}

TEST(TriggerTimes, DependOnTheActiveLevelAndAlwaysChange)
{
    EmulatedDriveBench drive;
    edge_times& edges = drive.axis().inputs.trigger1_edges;
    get_trigger_time(drive.axis(), 1, 0, 5000);
    // A repeated time is moved on by one, to 5001, so that a reader who compares stamps notices
    // the second edge.
    get_trigger_time(drive.axis(), 1, 0, 5000);
    get_trigger_time(drive.axis(), 1, 1, 7000);
    get_trigger_time(drive.axis(), 1, 2, 9000); // no such edge
    EXPECT_EQ(edges.rising, 5001U);
    EXPECT_EQ(edges.falling, 7000U);
    // With active level 0 the meaning turns round: edge 0 gave a rising stamp before and now gives
    // a falling one.
    drive.write(parid::input_active_level, 0);
    get_trigger_time(drive.axis(), 1, 0, 8000);
    EXPECT_EQ(edges.falling, 8000U);
}

TEST(ReferenceSwitch, StampsTheEdgesThatItsModuleShows)
{
    HardwareBench drive(servo);
    drive.inputs.reference_switch = 1;
    drive.cycle();
    EXPECT_EQ(drive.axis().inputs.reference_edges.rising, drive.system_time);
    drive.inputs.reference_switch = 0;
    drive.cycle(2);
    // Two cycles have run, so the stamp is one cycle old: the first cycle set it and the second,
    // without an edge, left it alone.
    EXPECT_EQ(drive.axis().inputs.reference_edges.falling, drive.system_time - drive.configuration.cycle_us);
}

TEST(Quickstop, StopsTheAxisWhileItsInputIsActive)
{
    constexpr int trigger2 = 16;
    EmulatedDriveBench drive;
    EXPECT_EQ(drive.write(parid::input_quickstop_enable, 3).error(), error::value_not_allowed);
    // The refused write leaves trigger 2 in place, on which the rest of the test relies.
    EXPECT_EQ(drive.read(parid::input_quickstop_enable).u1(), trigger2);
    drive.write(parid::input_force_enable, trigger2);
    drive.switch_on();
    drive.write(parid::start_homing, {0, 0, 0});
    drive.write(parid::start_positive_move, {1000, 0});
    drive.cycle(5);
    drive.write(parid::input_force, trigger2);
    drive.cycle(50);
    EXPECT_FALSE(drive.status() &
                 (drive_status::MOVING | drive_status::CONTROLLER_ON | drive_status::DRIVE_READY));
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::quickstop_active);
    EXPECT_EQ(drive.write(parid::controller_command, 258).error(), error::drive_not_ready_for_on);
    // Releasing the input makes the drive ready again but does not switch the controller on; that
    // takes a new command.
    drive.write(parid::input_force, 0);
    EXPECT_TRUE(drive.status() & drive_status::DRIVE_READY);
    EXPECT_EQ(drive.write(parid::controller_command, 258).error(), 0);
}

} // namespace
