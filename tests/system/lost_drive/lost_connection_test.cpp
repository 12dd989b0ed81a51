// A connection that breaks while a command is on its way to the drive, which keeps running and comes back.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "error_numbers.h"
#include "gears.h"
#include "homing.h"
#include "moves.h"
#include "parameter_ids.h"
#include "power_and_status.h"

#include <gtest/gtest.h>

using namespace bench;

namespace
{

/// The parameter is the number of cycles between the command and the loss.
class LostConnection : public testing::TestWithParam<int>
{};

// The real axis is reset and switched on after the failure, which sends new requests to the drive
// that both axes share. A start of the absolute move among them could only come from the command
// that has already failed.
TEST_P(LostConnection, AMoveThatHasFailedDoesNotStartLater)
{
    Controller plc;
    PlkBus& bus = plc.bus("IF1", 1ms);
    SimulatedDrive& drive = bus.drive(3);
    auto& axis = powerlink_axis(plc, "gAxis1", bus, 3);
    // Both axes are on node 3, so one lost connection hits them together.
    auto& virtual_axis = powerlink_axis(plc, "gVirtual", bus, 3, {.type = ncV_AXIS, .simulation = "OFF"});
    MC_Power_typ power{.Axis = &axis}, virtual_power{.Axis = &virtual_axis, .Enable = true};
    MC_Reset_typ reset{.Axis = &axis};
    MC_Home_typ home{.Axis = &virtual_axis};
    MC_MoveAbsolute_typ move{.Axis = &virtual_axis,
                             .Position = 5000,
                             .Velocity = 1000,
                             .Acceleration = 2000,
                             .Deceleration = 2000};
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    plc.program(2, [&] {
        // Homing begins by itself as soon as the virtual axis has power.
        home.Execute = virtual_power.Status;
        plc.call(power);
        plc.call(virtual_power);
        plc.call(reset);
        plc.call(home);
        plc.call(move);
    });
    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return home.Done; }, 60s)) << home.ErrorID;
    plc.run(50ms);

    move.Execute = true;
    // With 2, 4 or 6 cycles, the loss meets the command at different points of its way to the
    // drive.
    plc.cycles(GetParam());
    drive.faults.lost_frames = 50;
    ASSERT_TRUE(plc.run_until([&] { return move.Error; }, 1s));
    EXPECT_EQ(move.ErrorID, error::connection_lost);
    // move.Execute stays set, so the block sees no new rising edge and the test gives no second
    // order to move.
    virtual_power.Enable = false;
    // Counted only after the error is reported. Requests sent before that are allowed to hold the
    // start.
    const size_t requests_before = drive.requests().size();

    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised; }, 10s));
    reset.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return reset.Done; }, 5s)) << reset.ErrorID;
    power.Enable = true;
    EXPECT_TRUE(plc.run_until([&] { return power.Status; }, 5s)) << power.ErrorID;
    for (size_t i = requests_before; i < drive.requests().size(); ++i)
        EXPECT_NE(drive.requests()[i].par_id, parid::vax_start_absolute_move);
    // The target was 5000, so 0 also rules out a movement begun by a request from before the
    // count.
    EXPECT_EQ(virtual_axis.status.position, 0);
}

INSTANTIATE_TEST_SUITE_P(DuringTheList, LostConnection, testing::Values(2, 4, 6));

// After the loss the drive holds the factor for 5, so gearing in with 2 again must write the
// factor once more.
TEST(LostAnswer, ARatioThatTheDriveHasStillTakenIsNotTheNextGears)
{
    Controller plc;
    PlkBus& bus = plc.bus("IF1", 1ms);
    SimulatedDrive& drive = bus.drive(3);
    auto& slave = powerlink_axis(plc, "gAxis1", bus, 3);
    auto& master = powerlink_axis(plc, "gVirtual", bus, 3, {.type = ncV_AXIS, .simulation = "OFF"});
    MC_Power_typ power{.Axis = &slave, .Enable = true};
    MC_Reset_typ reset{.Axis = &slave}, master_reset{.Axis = &master};
    MC_Home_typ home{.Axis = &slave};
    MC_Stop_typ stop{.Axis = &slave};
    MC_GearIn_typ gear{.Master = &master, .Slave = &slave, .RatioDenominator = 1, .MasterMaxVelocity = 1000};
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    plc.program(2, [&] {
        home.Execute = power.Status;
        plc.call(reset);
        plc.call(master_reset);
        plc.call(power);
        plc.call(home);
        plc.call(stop);
        plc.call(gear);
    });
    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return home.Done; }, 60s)) << home.ErrorID;

    int32_t factor = 0;
    bool breaks = false;
    // The handler only watches: returning false leaves the request to the drive's usual handling.
    drive.script(parid::automat_slave_factor, [&](const platform::powerlink::Request& request, auto&) {
        factor = request.value<int32_t>();
        // The exchange clears the flag, so a single request triggers the loss and later ones pass.
        if (std::exchange(breaks, false))
            drive.faults.lost_frames = 50;
        return false;
    });
    // The stop ends the previous coupling, and clearing Execute first gives the gear block a new
    // rising edge.
    const auto couple = [&](int16_t numerator) {
        gear.Execute = false;
        stop.Execute = true;
        plc.run(200ms);
        stop.Execute = false;
        plc.run(50ms);
        gear.RatioNumerator = numerator;
        gear.Execute = true;
        // A fixed time, because the coupling with 5 ends in an error.
        plc.run(300ms);
    };
    couple(2);
    const int32_t first_factor = factor;
    breaks = true;
    couple(5);
    ASSERT_EQ(gear.ErrorID, error::connection_lost);
    // Shows that the drive did receive the factor for 5. Otherwise the last comparison would prove
    // nothing.
    ASSERT_NE(factor, first_factor);

    // Without power home.Execute falls too, so the axis is homed anew after switching on.
    power.Enable = false;
    ASSERT_TRUE(plc.run_until([&] { return slave.network.initialised; }, 10s));
    reset.Execute = master_reset.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return reset.Done && master_reset.Done; }, 5s)) << reset.ErrorID;
    power.Enable = true;
    ASSERT_TRUE(plc.run_until([&] { return home.Done; }, 5s)) << power.ErrorID;
    couple(2);
    EXPECT_EQ(gear.ErrorID, 0);
    // Had the write been left out, factor would still hold the value for 5.
    EXPECT_EQ(factor, first_factor);
    plc.stop();
}

} // namespace
