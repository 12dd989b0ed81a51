// What becomes of send and receive channels that several requests use, that a drive gives up, or that lead from one
// network to another.

#include "drive_startup.h"
#include "two_drives.h"

#include "gears.h"
#include "homing.h"
#include "moves.h"
#include "parid_access.h"
#include "parid_transfer.h"

#include "error_numbers.h"
#include "parameter_ids.h"

namespace transfers::channel_life
{

using Send = MC_KQ_InitSendParID_typ;
using Receive = MC_KQ_InitReceiveParID_typ;
using Transfer = MC_KQ_InitMasterParIDTransfer_typ;
using Info = MC_KQ_GetParIDTransferInfo_typ;

// The position of the real axis, in contrast to the position of the virtual axis that the gear and
// the user's channel carry at first.
constexpr uint16_t actual_position = parid::position_controller_actual_position;

using SharedChannels = EmulatedDrives;

// The gear occupies the first receive channel of b. A user's request for the same value must get a
// channel of its own, or a later change of the user's send channel would take the gear's master
// position away.
TEST_F(SharedChannels, NoReceiverTurnsTheChannelOfAGearToAnotherSender)
{
    MC_Power_typ power{.Axis = &b, .Enable = true};
    ASSERT_TRUE(call_until([&] { return power.Status; }, power));
    // A 1:1 gear passes on distance, so b ends at 300 with its master only if both start from the
    // same position. The home position is left at its default of 0.
    ASSERT_EQ(execute(MC_Home_typ{.Axis = &b, .HomingMode = home_mode::direct}), 0);
    MC_GearIn_typ gear{.Master = &virtual_a,
                       .Slave = &b,
                       .RatioNumerator = 1,
                       .RatioDenominator = 1,
                       .Acceleration = 10'000,
                       .Deceleration = 10'000,
                       .Execute = true};
    ASSERT_TRUE(call_until([&] { return gear.InGear; }, gear)) << gear.ErrorID;

    // The user's own channel carries the same value at first, and another one later.
    Send own{.Axis = &virtual_a, .ParID = parid::vax_position, .Channel = 3};
    ASSERT_EQ(execute(own), 0);
    Receive receive{.Master = &virtual_a, .Axis = &b, .ParID = parid::vax_position, .SendChannel = 3};
    for (int again = 0; again < 2; ++again) {
        ASSERT_EQ(execute(receive), 0);
        EXPECT_EQ(receive.ReceiveParID, 543);
    }
    // Channel 1 belongs to the gear and is refused by number, although it carries the same value.
    receive.ReceiveChannel = 1;
    EXPECT_EQ(execute(receive), 29263);
    // Send channel 3 now carries another value. A gear that had been turned to it would no longer
    // follow the virtual axis.
    own.ParID = actual_position;
    ASSERT_EQ(execute(own), 0);

    ASSERT_EQ(execute(MC_MoveAbsolute_typ{.Axis = &virtual_a,
                                          .Position = 300,
                                          .Velocity = 1000,
                                          .Acceleration = 5000,
                                          .Deceleration = 5000}),
              0);
    plc.run(20ms);
    EXPECT_EQ(b.status.position, 300);
}

TEST_F(SharedChannels, AReceiverThatNamesOnlyTheSendChannelKeepsItsReceiveChannel)
{
    Receive receive{.Master = &a, .Axis = &b};
    // Twelve requests that each took a new channel would use up the five of the drive, so each
    // send channel has to find its earlier receive channel again.
    for (int again = 0; again < 6; ++again) {
        for (const auto& [send_channel, received] : {std::pair{2, 542}, {3, 543}}) {
            receive.SendChannel = send_channel;
            ASSERT_EQ(execute(receive), 0);
            ASSERT_EQ(receive.ReceiveParID, received);
        }
    }
}

/// A drive stops sending a position whose encoder has failed, and says so with an error.
class DroppedSendChannel : public BusDrives
{
protected:
    void drop_channel() { drive_a.raise_error(error::coupling_master_lost, 1); }

    void SetUp() override
    {
        // While the flag is set, a request for the parameter of the first send channel raises the
        // error at once, so a renewed set-up is lost as well.
        drive_a.script(parid::send_data_master1, [this](auto&, auto&) {
            if (encoder_fails)
                drop_channel();
            return false;
        });
        start();
    }

    bool encoder_fails = false;
};

TEST_F(DroppedSendChannel, ReadersShowNoFrozenPositionAndDoNotAskAgainAndAgain)
{
    MC_KQ_ReadCyclicPosition_typ position{.Axis = &a, .Enable = true};
    MC_KQ_ReceiveParIDOnPLC_typ raw{.Axis = &a, .Channel = 1, .Enable = true};
    ASSERT_TRUE(call_until([&] { return position.Valid && raw.Valid; }, position, raw));
    // The flag comes first, so that an attempt to set the channel up again fails too.
    encoder_fails = true;
    drop_channel();
    ASSERT_TRUE(call_until([&] { return position.Error; }, position, raw));
    EXPECT_EQ(position.ErrorID, 29315);
    EXPECT_FALSE(raw.Valid);
    EXPECT_EQ(drive_a.written(parid::send_data_master1), 1);

    encoder_fails = false;
    // The position block needs a call with Enable off before a new edge starts it again. The raw
    // block keeps its Enable and becomes valid once the channel is back.
    position.Enable = false;
    call(position);
    position.Enable = true;
    EXPECT_TRUE(call_until([&] { return position.Valid && raw.Valid; }, position, raw));
}

TEST_F(DroppedSendChannel, ItIsSetUpAgainAlsoWhenTheDriveDroppedItBeforeTheBlockSawTheAnswer)
{
    Transfer transfer{.Master = &a, .Slave = &b, .Execute = true};
    encoder_fails = true;
    do
        plc.in_cycle(4, [&] { plc.call(transfer); });
    while (transfer.Busy);
    plc.cycles(1);
    Info info{.Axis = &a};
    ASSERT_EQ(execute(info), 0);
    EXPECT_FALSE(info.SendChannel[0].Active);

    encoder_fails = false;
    ASSERT_EQ(execute(transfer), 0);
    EXPECT_EQ(transfer.ReceiveParID, 542);
    // One write for the set-up that was lost, one for the new one. If the lost channel still
    // counted as set up, the second write would not come.
    EXPECT_EQ(drive_a.written(parid::send_data_master1), 2);
    plc.cycles(5);
    ASSERT_EQ(execute(info), 0);
    EXPECT_TRUE(info.SendChannel[0].Active);
}

/// The manager passes values between a drive on the bus and an emulated one, here with time stamps.
class AcrossNetworks : public test_support::DriveStartup
{
protected:
    void SetUp() override
    {
        // The settings of the emulated interface are the last bytes of the configuration data.
        // They have to be changed before start().
        const std::span<char> emulated_interface = data_of("drx40cfg").last(sizeof(nc_cfg_pxc_if));
        emulated_interface[offsetof(nc_cfg_pxc_if, extended_coupling)] = 1;
        modules = {"DRX40MAN", "DRX40PXC", "DRX40_MC"};
        ASSERT_TRUE(start());
    }

    // Works on a copy of the block, so the caller gets the error number but no other output, and
    // -1 if the block does not end within 5 s. The program refers to this copy and has to end
    // before the function returns.
    template <class Block>
    int execute(Block block)
    {
        block.Execute = true;
        const int program = plc.program(1, [&] { plc.call(block); });
        const bool ended = plc.run_until([&] { return block.Done || block.Error; }, 5s);
        plc.end_program(program);
        return ended ? block.ErrorID : -1;
    }

    DRX40AXIS_typ& on_bus = bench::powerlink_axis(plc, "gOnBus", bus, drive.node());
    DRX40AXIS_typ& emulated = bench::emulated_axis(plc, "gEmulated", {.node = 1});
};

TEST_F(AcrossNetworks, AStampedTransferArrivesAndLeavesTheDriveReadyForPlainData)
{
    ASSERT_EQ(execute(Transfer{.Master = &on_bus, .Slave = &emulated}), 0);
    EXPECT_EQ(execute(MC_KQ_InitReceiveNetworkData_typ{.Axis = &emulated, .StationNumber = 1, .DataType = 4}),
              0);

    // The 20 ms give the manager time to carry the value to the emulated drive, whose first
    // receive channel shows it as parameter 542.
    drive.input().drive_to_drive[0] = {4711, 0};
    plc.run(20ms);
    int32_t received = 0;
    ASSERT_EQ(execute(MC_KQ_ReadParID_typ{&emulated, 542, &received, parameter_type_code::dint}), 0);
    EXPECT_EQ(received, 4711);
}

} // namespace transfers::channel_life
