// Cam switches whose master is on another drive of the simulated bus.

#include "../transfers/two_drives.h"

#include "cam_switches.h"

namespace digital_io
{

using DistantMaster = transfers::BusDrives;

// The master `a` is on one drive and the outputs are on `b`, which stays connected throughout.
// Losing `a` must therefore end both blocks with an error and still free their outputs on `b`.
TEST_F(DistantMaster, ItsLossStopsTheSwitchesAndUsesNoChannelUp)
{
    MC_DigitalCamSwitch_typ single{
        .Axis = &a, .Switches = {.LastOnPosition = {20}}, .Outputs = {&b, 2, 1}, .EnableMask = 1};
    MC_KQ_DigitalCamSwitch_typ multi{.Axis = &a, .OutputAxis = &b, .Slot = 2, .OutputNumber = 3};
    multi.Tracks[0].LastOnPosition[0] = 20;
    const auto output_sources = [&] {
        return std::pair<int, int>(drive_b.get<uint16_t>(5778), drive_b.get<uint16_t>(5794));
    };

    for (int round = 0; round < 7; ++round) {
        SCOPED_TRACE(round);
        single.Enable = multi.Enable = true;
        ASSERT_TRUE(call_until([&] { return single.InOperation && multi.InOperation; }, single, multi))
            << single.ErrorID << ", " << multi.ErrorID;
        // Both cam switches read the master through the same channel. A channel lost in any round
        // would give a different number in the next.
        EXPECT_EQ(drive_b.get<uint16_t>(0xA20F), 542) << "the first receive channel";
        EXPECT_EQ(drive_b.get<uint16_t>(0xA20E), 542);
        EXPECT_EQ(output_sources(), std::pair(0x841F, 0xAADF));

        // Rounds 2 and 5 restart the drive; the others only take it off the network.
        const bool restarts = round % 3 == 2;
        restarts ? drive_a.power_off() : drive_a.force_state(platform::powerlink::node_state::absent);
        ASSERT_TRUE(call_until([&] { return single.Error && multi.Error; }, single, multi));
        EXPECT_EQ(multi.ErrorID, 29265);
        EXPECT_EQ(output_sources(), std::pair(292, 292));

        // The blocks have to see `Enable` off once, so that the next round starts them anew.
        single.Enable = multi.Enable = false;
        call(single, multi);
        restarts ? drive_a.power_on(platform::powerlink::boot_state::boot_loader) : drive_a.release_state();
        ASSERT_TRUE(plc.run_until([&] { return a.network.initialised == 1; }, std::chrono::seconds(60)));
        ASSERT_EQ(execute(MC_Reset_typ{.Axis = &a}), 0);
    }
}

} // namespace digital_io
