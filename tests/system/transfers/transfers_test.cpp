// Values between drives, from other stations, and to the controller.

#include "two_drives.h"

#include "cyclic_data.h"
#include "homing.h"
#include "moves.h"
#include "parameter_lists.h"
#include "parid_access.h"
#include "parid_transfer.h"

#include "parameter_ids.h"

#include <cmath>

namespace transfers
{

using Send = MC_KQ_InitSendParID_typ;
using Receive = MC_KQ_InitReceiveParID_typ;
using Transfer = MC_KQ_InitMasterParIDTransfer_typ;
using NetworkData = MC_KQ_InitReceiveNetworkData_typ;
using Info = MC_KQ_GetParIDTransferInfo_typ;

constexpr uint16_t actual_position = 111;
constexpr uint16_t set_position = 113;

class TransfersOnEmulatedDrives : public EmulatedDrives
{
protected:
    // An ASSERT that fails in here leaves this helper but not the test that called it.
    void move_virtual_axis(float position)
    {
        ASSERT_EQ(execute(MC_MoveAbsolute_typ{.Axis = &virtual_a,
                                              .Position = position,
                                              .Velocity = 10'000,
                                              .Acceleration = 100'000,
                                              .Deceleration = 100'000}),
                  0);
    }
};
using TransfersOnTheBus = BusDrives;

TEST_F(TransfersOnEmulatedDrives, SlaveDriveAndControllerFollowTheMastersPosition)
{
    // No parameter is named, so the transfer takes the default of its master. For a virtual axis
    // that is 412, as the receiver's info shows below.
    Transfer transfer{.Master = &virtual_a, .Slave = &b};
    ASSERT_EQ(execute(transfer), 0);
    EXPECT_EQ(transfer.ReceiveParID, 542);
    move_virtual_axis(-700);

    int32_t received = 0;
    ASSERT_EQ(execute(MC_KQ_ReadParID_typ{.Axis = &b, .ParID = 542, .DataAddress = &received, .DataType = 4}),
              0);
    EXPECT_EQ(received, -700);

    // Three ways to the same value: by the axis, by the number of the channel, and by a search for
    // the parameter. The virtual axis shares the send channels of its drive, so channel 1 can be
    // read through a as well.
    MC_KQ_ReadCyclicPosition_typ position{.Axis = &virtual_a, .Enable = true};
    MC_KQ_ReceiveParIDOnPLC_typ raw{.Axis = &a, .Channel = 1, .Enable = true};
    MC_KQ_ReceiveParIDOnPLC_typ found{.Axis = &virtual_a, .ParID = 412, .Mode = 1, .Enable = true};
    ASSERT_TRUE(call_until([&] { return position.Valid; }, position, raw, found)) << position.ErrorID;
    EXPECT_EQ(position.Position, -700);
    EXPECT_EQ(found.Position, -700);
    // The raw data begin with the position as a 32-bit integer, byte for byte what the slave drive
    // received.
    EXPECT_EQ(std::memcmp(raw.Data, &received, sizeof(received)), 0);

    Info sender{.Axis = &a};
    ASSERT_EQ(execute(sender), 0);
    // A drive has three send channels. The transfer and the three readers together take one of
    // them.
    EXPECT_EQ(sender.FreeSendChannels, 2) << "all of them share one channel";
    Info receiver{.Axis = &b};
    ASSERT_EQ(execute(receiver), 0);
    EXPECT_EQ(receiver.FreeReceiveChannels, 4);
    EXPECT_STREQ(receiver.ReceiveChannel[0].Source.Name, "gVirtualA");
    EXPECT_EQ(receiver.ReceiveChannel[0].Source.ParID, 412);
    EXPECT_EQ(receiver.ReceiveChannel[0].Option, 1);
}

TEST_F(TransfersOnEmulatedDrives, TwoDrivesThatSendEachOtherValuesDoNotBlockEachOther)
{
    Transfer there{.Master = &a, .Slave = &b, .Execute = true};
    Transfer back{.Master = &b, .Slave = &a, .Execute = true};
    // Each transfer needs both drives. If each kept its own master and waited for the other one,
    // neither would ever be done.
    EXPECT_TRUE(call_until([&] { return there.Done && back.Done; }, there, back));
}

TEST_F(TransfersOnEmulatedDrives, PositionStaysInsideANewPeriodAndIsRightFromItsFirstValidCall)
{
    move_virtual_axis(3500);
    ASSERT_EQ(execute(MC_KQ_InitModPos_typ{.Axis = &virtual_a, .Period = 3600, .Factor = 10}), 0);
    MC_KQ_ReadCyclicPosition_typ position{.Axis = &virtual_a, .Enable = true};
    ASSERT_TRUE(call_until([&] { return position.Valid; }, position));
    // 3500 in the drive's units is 350 with the factor 10, inside the new period of 360.
    EXPECT_EQ(position.Position, 350);

    MC_MoveAdditive_typ move{.Axis = &virtual_a,
                             .Distance = 30.5F,
                             .Velocity = 300,
                             .Acceleration = 9000,
                             .Deceleration = 9000,
                             .Execute = true};
    // The check runs in each cycle, so a single value outside 0 to 360 while the axis passes the
    // end of the period is noticed. The position block is called after the movement and thus shows
    // the final place in the cycle of Done.
    ASSERT_TRUE(call_until(
        [&] {
            EXPECT_TRUE(position.Valid && position.Position >= 0 && position.Position < 360)
                << position.Position;
            return move.Done;
        },
        move, position));
    // 350 + 30.5 is 380.5, and 380.5 - 360 leaves 20 whole units and 0.5.
    EXPECT_EQ(position.Position, 20);
    EXPECT_FLOAT_EQ(position.PositionFraction, 0.5F);

    ASSERT_EQ(
        execute(MC_Home_typ{.Axis = &virtual_a, .Position = 100, .HomingMode = home_mode::set_position}), 0);
    // One call is enough: the new home position must show at once, not after some cycles with the
    // old one.
    call(position);
    EXPECT_EQ(position.Position, 100);
}

TEST_F(TransfersOnEmulatedDrives, WrongInputsAreRefused)
{
    // The rows below build on this: send channel 1 of a is taken by the actual position and is the
    // one channel that a receiver can find.
    ASSERT_EQ(execute(Send{.Axis = &a, .ParID = actual_position}), 0);
    // The requests run while the table is filled. Most wrong inputs end with 29217. Option 5 is
    // such a case, while option 3 is within the range and fails later, with 29226, because the
    // drive does not know it.
    const struct
    {
        const char* name;
        int error;
        int expected;
    } cases[] = {
        {"no parameter to send", execute(Send{.Axis = &a}), 29217},
        {"fourth send channel", execute(Send{.Axis = &a, .ParID = set_position, .Channel = 4}), 29217},
        {"channel of another request", execute(Send{.Axis = &a, .ParID = set_position, .Channel = 1}), 29262},
        {"unknown parameter", execute(Send{.Axis = &a, .ParID = 9}), 29226},
        {"no master", execute(Receive{.Axis = &b, .ParID = actual_position}), 29200},
        {"nothing named", execute(Receive{.Master = &a, .Axis = &b}), 29217},
        {"not sent", execute(Receive{.Master = &a, .Axis = &b, .ParID = set_position}), 29217},
        {"option out of range", execute(Receive{.Master = &a, .Axis = &b, .Option = 5, .SendChannel = 1}),
         29217},
        {"option that the drive lacks",
         execute(Receive{.Master = &a, .Axis = &b, .Option = 3, .SendChannel = 1}), 29226},
        {"send channel 4", execute(Receive{.Master = &a, .Axis = &b, .SendChannel = 4}), 29217},
        {"receiver on the sender's drive",
         execute(Receive{.Master = &a, .Axis = &virtual_a, .SendChannel = 1}), 29217},
        {"transfer inside a drive", execute(Transfer{.Master = &virtual_a, .Slave = &a}), 29217},
        {"receive channel 6", execute(Transfer{.Master = &a, .Slave = &b, .ReceiveChannel = 6}), 29217},
        {"transfer of an unknown parameter", execute(Transfer{.Master = &a, .Slave = &b, .ParID = 9}), 29226},
        {"network data on channel 6", execute(NetworkData{.Axis = &b, .Channel = 6}), 29217},
        {"encoder of a virtual axis", execute(MC_KQ_InitReceiveNetworkEnc_typ{.Axis = &virtual_a, .Mode = 1}),
         29235},
    };
    for (const auto& row : cases)
        EXPECT_EQ(row.error, row.expected) << row.name;

    // In turn: neither channel nor parameter, a parameter without a channel in mode 0, a channel
    // number above 3, and an unknown mode.
    for (MC_KQ_ReceiveParIDOnPLC_typ block : {MC_KQ_ReceiveParIDOnPLC_typ{},
                                              {.ParID = set_position},
                                              {.Channel = 4},
                                              {.Channel = 1, .Mode = 2}}) {
        block.Axis = &a;
        block.Enable = true;
        // The error has to show after a single call, so these inputs are checked at once.
        call(block);
        EXPECT_EQ(block.ErrorID, 29217);
    }

    Info sender{.Axis = &a}, receiver{.Axis = &b};
    ASSERT_EQ(execute(sender) + execute(receiver), 0);
    // Apart from the channel taken at the start, no refused request has kept one: two of three
    // send channels and all five receive channels are free.
    EXPECT_EQ(sender.FreeSendChannels, 2);
    EXPECT_EQ(receiver.FreeReceiveChannels, 5);
}

TEST_F(TransfersOnTheBus, ChannelsAskedForByNumberAreConfiguredAndKeptFromOthers)
{
    Send send{.Axis = &a, .ParID = actual_position, .Channel = 1};
    ASSERT_EQ(execute(send), 0);
    EXPECT_EQ(send.SendChannel, 1);
    // Parameter 484 selects what the first send channel carries; 485 does the same for the second.
    EXPECT_EQ(drive_a.get<uint16_t>(484), actual_position);

    Receive receive{.Master = &a, .Axis = &b, .ParID = actual_position, .Option = 2, .ReceiveChannel = 2};
    ASSERT_EQ(execute(receive), 0);
    EXPECT_EQ(receive.ReceiveParID, 543);
    EXPECT_EQ(drive_b.get<uint8_t>(603), 2);
    // The source of a receive channel is one number: the upper 16 bits name the parameter of the
    // send channel, the lower 16 bits the station of the sender, here 484 and 1.
    EXPECT_EQ(drive_b.get<uint32_t>(594), 484U << 16 | 1);

    // The channel has the value already, but a refused option must not pass for done.
    drive_b.refuse(603, 1002, 0, 1);
    EXPECT_EQ(execute(receive), 29226);
    // After the error the block must not go on showing the 543 of its earlier success.
    EXPECT_EQ(receive.ReceiveParID, 0);

    Transfer other{.Master = &a, .Slave = &b, .ParID = actual_position};
    ASSERT_EQ(execute(other), 0);
    EXPECT_EQ(other.ReceiveParID, 542);
    // The value is already on send channel 1, but that one was asked for by number and stays with
    // its request. The transfer therefore takes the second send channel, hence 485, and the first
    // receive channel.
    EXPECT_EQ(drive_b.get<uint32_t>(593), 485U << 16 | 1);
    EXPECT_EQ(execute(Transfer{.Master = &a, .Slave = &b, .ParID = set_position, .ReceiveChannel = 1}),
              29263);

    // The request that owns channel 1 may change its value there; no other channel is used for it.
    send.ParID = set_position;
    EXPECT_EQ(execute(send), 0);
    EXPECT_EQ(drive_a.get<uint16_t>(484), set_position);
    EXPECT_EQ(execute(Send{.Axis = &a, .ParID = 112}), 0)
        << "the transfer that failed has left its channel free";
    // The three send channels now carry the set position, the actual position for the transfer,
    // and parameter 112. A fourth value finds no room.
    EXPECT_EQ(execute(Send{.Axis = &a, .ParID = 114}), 29227);
}

TEST_F(TransfersOnTheBus, ASharedReceiveChannelStaysSharedAndKeepsItsOption)
{
    Transfer shared{.Master = &a, .Slave = &b, .ParID = actual_position};
    ASSERT_EQ(execute(shared), 0);
    // The transfer has already set up channel 1 for this value, so a request by number joins it
    // and may set the option.
    Receive by_number{.Master = &a, .Axis = &b, .ParID = actual_position, .Option = 2, .ReceiveChannel = 1};
    ASSERT_EQ(execute(by_number), 0);
    // The channel is still in use by the first transfer, so another value is refused.
    EXPECT_EQ(execute(Transfer{.Master = &a, .Slave = &b, .ParID = set_position, .ReceiveChannel = 1}),
              29263);

    // This transfer names no option. It must find its channel again and leave the 2 that the
    // request by number has set, in the drive as well as in the info.
    ASSERT_EQ(execute(shared), 0);
    EXPECT_EQ(shared.ReceiveParID, 542);
    Info info{.Axis = &b};
    ASSERT_EQ(execute(info), 0);
    EXPECT_EQ(drive_b.get<uint8_t>(602), 2);
    EXPECT_EQ(info.ReceiveChannel[0].Option, 2);
}

TEST_F(TransfersOnTheBus, NetworkDataTakeOneChannelForEachDataPoint)
{
    NetworkData data{.Axis = &b, .StationNumber = 7, .DataType = 4, .InterpolationMode = 1};
    // The parameters of the five receive channels, in the order in which they are taken. They are
    // not consecutive, so a channel cannot be found by adding to the first number.
    for (const uint16_t expected : {542, 543, 548, 902, 903}) {
        data.BitOffset += 32;
        // The second round asks for the same data point and has to get the same channel.
        for (int again = 0; again < 2; ++again) {
            ASSERT_EQ(execute(data), 0);
            EXPECT_EQ(data.ReceiveParID, expected);
        }
    }
    EXPECT_EQ(drive_b.get<uint8_t>(907), 1);
    // The fifth data point: 5 * 32 = 160 bits. Parameter 922 holds the offset, and the source in
    // 905 refers to 922 together with station 7.
    EXPECT_EQ(drive_b.get<uint16_t>(922), 160);
    EXPECT_EQ(drive_b.get<uint16_t>(923), 4);
    EXPECT_EQ(drive_b.get<uint32_t>(905), 922U << 16 | 7);
    Info info{.Axis = &b};
    ASSERT_EQ(execute(info), 0);
    EXPECT_EQ(info.ReceiveChannel[4].NetworkData.BitOffset, 160);
    EXPECT_EQ(info.ReceiveChannel[4].NetworkData.StationNumber, 7);

    // Offset 0 has not been asked for before, so this is a sixth data point, and the five channels
    // are taken. Naming channel 3 does not help, as it belongs to another data point; the error
    // then differs.
    data.BitOffset = 0;
    EXPECT_EQ(execute(data), 29228);
    data.Channel = 3;
    EXPECT_EQ(execute(data), 29263);

    // A send channel that others share outlives a transfer that finds no receive channel.
    ASSERT_EQ(execute(Send{.Axis = &a, .ParID = actual_position}), 0);
    // The five receive channels of b are still taken by the network data.
    EXPECT_EQ(execute(Transfer{.Master = &a, .Slave = &b, .ParID = actual_position}), 29228);
    info.Axis = &a;
    ASSERT_EQ(execute(info), 0);
    EXPECT_EQ(info.SendChannel[0].ParID, actual_position);

    // The restart has emptied the channels of b, so the request for channel 3 that was refused
    // above is now accepted. It fails if the old entries are still kept.
    restart(2, {&b});
    EXPECT_EQ(execute(data), 0);
    EXPECT_EQ(data.ReceiveParID, 548);
}

TEST_F(TransfersOnTheBus, RepeatedTransfersUseUpNothingAlsoWhenTheMasterRestarts)
{
    // Three hundred transfers are made in six rounds. That is more rounds than the master has send
    // channels or the slave receive channels, so a channel lost in each round would show.
    Transfer transfer{.Master = &a, .Slave = &b};
    for (int round = 0; round < 6; ++round) {
        for (int again = 0; again < 50; ++again) // the keys of the locks come round
            ASSERT_EQ(execute(transfer), 0);
        ASSERT_EQ(transfer.ReceiveParID, 542);
        // The fifty repeats of a round write the send channel once. After the restart the drive
        // has lost it, and the next round has to write it again.
        ASSERT_EQ(drive_a.written(484), round + 1);
        restart(1, {&a, &virtual_a});
    }
    // The second send channel was not touched: after each restart the transfer came back to the
    // first.
    EXPECT_EQ(drive_a.written(485), 0);
}

TEST_F(TransfersOnTheBus, NewEdgeBeginsAgainAndAPulseShowsItsResult)
{
    Send send{.Axis = &a, .ParID = actual_position, .Execute = true};
    call(send);
    // Execute falls and rises again before the first request has ended. The second edge must count
    // with its new parameter, and the result must still come after Execute has gone off for good.
    send.Execute = false;
    call(send);
    send.ParID = set_position;
    send.Execute = true;
    call(send);
    send.Execute = false;
    ASSERT_TRUE(call_until([&] { return send.Done; }, send));
    // Which channel the second request gets depends on how far the first one came, so the test
    // looks where the block says.
    EXPECT_EQ(drive_a.get<uint16_t>(send.SendChannel == 1 ? 484 : 485), set_position);
    // Done lasts for one call when Execute is already off.
    call(send);
    EXPECT_FALSE(send.Done || send.Busy);
}

TEST_F(TransfersOnTheBus, PositionIsSplitIntoWholeUnitsAndARest)
{
    // Period and sent value are in the drive's units, which the factor divides. 36005.5 is 5.5
    // into the next period and gives 0 and 0.55. -360001 is one unit short of ten whole periods
    // back, so it gives 35999, or 3599 and 0.9. A linear axis is cut towards 0 and the rest keeps
    // the sign: -14.5 gives -1 and -0.45. A fraction that is no number counts as 0.
    const struct
    {
        const char* name;
        uint32_t period, factor;
        position_pair sent;
        int32_t whole;
        float rest;
    } cases[] = {
        {"end of the period", 36000, 10, {35995, 0.5F}, 3599, 0.55F},
        {"next period", 36000, 10, {36005, 0.5F}, 0, 0.55F},
        {"a rest that would round up", 36000, 10, {35999, 0.99999994F}, 3599, 1},
        {"many periods back", 36000, 10, {-360'001, 0}, 3599, 0.9F},
        {"fraction below 0", 36000, 10, {0, -0.5F}, 3599, 0.95F},
        {"fraction that is no number", 36000, 10, {20, NAN}, 2, 0},
        {"linear, negative", 0, 10, {-15, 0.5F}, -1, -0.45F},
        {"linear, largest", 0, 1, {INT32_MAX, 0.75F}, INT32_MAX, 0.75F},
    };
    MC_KQ_ReadCyclicPosition_typ position{.Axis = &a, .Enable = true};
    // Valid may still stand from the value before, so the 5 ms make sure that the new one has
    // arrived when the block is called.
    const auto show = [&](position_pair sent) {
        drive_a.input().drive_to_drive[0] = sent;
        plc.run(5ms);
        return call_until([&] { return position.Valid; }, position);
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        // The units come before the value, as the block computes the position with them.
        ASSERT_EQ(execute(MC_KQ_InitModPos_typ{.Axis = &a, .Period = row.period, .Factor = row.factor}), 0);
        ASSERT_TRUE(show(row.sent));
        EXPECT_EQ(position.Position, row.whole);
        EXPECT_NEAR(position.PositionFraction, row.rest, 1e-6);
        // Near 1 alone is not enough: 0.999999994 becomes exactly 1 when it is rounded to a float,
        // and a rest of 1 would be a whole unit that Position does not count.
        EXPECT_LT(position.PositionFraction, 1);
    }

    // The drive's counter wraps, and the position goes on: 2^31 - 1 is 647 in its period.
    ASSERT_EQ(execute(MC_KQ_InitModPos_typ{.Axis = &a, .Period = 1000}), 0);
    // The first value has to be seen before the second, as the wrap shows only in the difference.
    // INT32_MIN + 9 is ten steps after INT32_MAX, and 647 + 10 is 657. Taken by itself, the second
    // value would give 361.
    ASSERT_TRUE(show({INT32_MAX, 0}));
    ASSERT_TRUE(show({INT32_MIN + 9, 0}));
    EXPECT_EQ(position.Position, 657);
}

TEST_F(TransfersOnTheBus, BlocksThatSleptThroughARestartSetUpAgain)
{
    drive_a.set(parid::motor_torque, 1.5F);
    drive_a.set<int32_t>(actual_position, 7);
    int32_t value = 0, other = 0;
    MC_KQ_ReadCyclicPosition_typ position{.Axis = &a, .Enable = true};
    MC_ReadActualTorque_typ torque{.Axis = &a, .Enable = true};
    MC_KQ_CyclicRead_typ read{.Axis = &a,
                              .ParID = actual_position,
                              .DataAddress = &value,
                              .DataType = any_data_type,
                              .Mode = cyclic_read_mode::every_cycle,
                              .Enable = true};
    const auto all_valid = [&] { return position.Valid && torque.Valid && read.Valid; };
    ASSERT_TRUE(call_until(all_valid, position, torque, read));

    // The blocks are not called during the restart and the requests after it, so they still hold
    // what they set up before.
    restart(1, {&a, &virtual_a});
    // These two requests come first after the restart and take the places that the sleeping blocks
    // had. A block that went on reading its old place would get a value that belongs to another
    // request.
    ASSERT_EQ(execute(Send{.Axis = &a, .ParID = set_position}), 0);
    ASSERT_EQ(execute(MC_KQ_InitCyclicRead_typ{
                  .Axis = &a, .ParID = set_position, .DataAddress = &other, .DataType = any_data_type}),
              0);
    drive_a.set(parid::motor_torque, 2.5F);
    drive_a.set<int32_t>(actual_position, 8);
    // Different values on the two channels show which one the position block reads: 111 is the set
    // position of the request above, 222 its own.
    drive_a.input().drive_to_drive[0] = {111, 0};
    drive_a.input().drive_to_drive[1] = {222, 0};

    call(position, torque, read);
    // The very first call has to notice the restart. Showing the old value as valid even once
    // would be wrong.
    EXPECT_FALSE(position.Valid || torque.Valid || read.Valid);
    ASSERT_TRUE(call_until(all_valid, position, torque, read));
    EXPECT_EQ(position.Position, 222);
    EXPECT_EQ(torque.Torque, 2.5F);
    EXPECT_EQ(value, 8);
}

class NetworkEncoderOnTheBus : public BusDrives
{
protected:
    // Three data points of one device on the bus of the axis, and a device on a second bus that
    // the axis cannot receive from.
    NetworkEncoderOnTheBus()
    {
        bus->channels[{"Encoder", "Low"}] = {.bit_offset = 16, .node = 9, .data_type = 3};
        bus->channels[{"Encoder", "High"}] = {.bit_offset = 32, .node = 9, .data_type = 3};
        bus->channels[{"Encoder", "Time"}] = {.bit_offset = 64, .node = 9, .data_type = 15};
        plc.bus("IF2", 1ms).channels[{"Elsewhere", "Low"}] = {.node = 9};
    }

    // A complete request that succeeds as it stands. The parameters differ from one another, so
    // two that were swapped on their way to the drive would show.
    MC_KQ_InitReceiveNetworkEnc_typ encoder{.Axis = &b,
                                            .Mode = network_encoder_mode::second_type_in_two_parts,
                                            .DeviceName = "Encoder",
                                            .DataPoint = {"Low", "High", "Time"},
                                            .Parameters = {4096, 1000, 3, 255, 5, 6, 0.0012F, 0.002F, 0.001F},
                                            .Option2 = true};
};

TEST_F(NetworkEncoderOnTheBus, DataPointsFeedTheVirtualEncoder)
{
    // Repeats must reuse the three receive channels; without that the second request would need
    // six of five.
    for (int again = 0; again < 3; ++again)
        ASSERT_EQ(execute(encoder), 0);
    EXPECT_EQ(encoder.PositionParID, 1379);
    // MaxCycleTime is the one value that is converted: 0.0012 arrives as the whole number 1200, a
    // million times as much. The source in 595 names station 9, the node of the device.
    const std::pair<uint16_t, uint32_t> expected[] = {{1330, 4096},    {1323, 1000},        {1324, 3},
                                                      {1308, 5},       {1309, 6},           {1311, 1200},
                                                      {1320, 0x2181E}, {595, 922 << 16 | 9}};
    for (const auto& [par_id, value] : expected)
        EXPECT_EQ(drive_b.get<uint32_t>(par_id), value) << par_id;
    EXPECT_EQ(drive_b.get<uint8_t>(1325), 255);
    EXPECT_EQ(drive_b.get<float>(1315), 0.002F);
    EXPECT_EQ(drive_b.get<float>(1316), 0.001F);
    // The encoder is told from which receive parameters it takes the two parts of the position and
    // the time.
    EXPECT_EQ(drive_b.get<uint16_t>(1312), 542);
    EXPECT_EQ(drive_b.get<uint16_t>(1313), 543);
    EXPECT_EQ(drive_b.get<uint16_t>(1314), 548);
    EXPECT_EQ(drive_b.written(1327) + drive_b.written(1328), 0);

    Info info{.Axis = &b};
    ASSERT_EQ(execute(info), 0);
    EXPECT_EQ(info.FreeReceiveChannels, 2);
    EXPECT_EQ(info.ReceiveChannel[1].NetworkData.BitOffset, 32);
    // The types of the bus are translated for the drive: 3 becomes 6 and 15 becomes 4.
    EXPECT_EQ(info.ReceiveChannel[1].NetworkData.DataType, 6);
    EXPECT_EQ(info.ReceiveChannel[2].NetworkData.DataType, 4);

    drive_b.refuse(1320, 1002);
    // The refusal of the drive is reported with the number for a wrong input, as this parameter is
    // put together from the inputs of the block.
    EXPECT_EQ(execute(encoder), 29217);
}

TEST_F(NetworkEncoderOnTheBus, WrongInputsReachNoDrive)
{
    using Encoder = MC_KQ_InitReceiveNetworkEnc_typ;
    // Each case spoils one thing in a copy of the request that works in the test before, so the
    // error has a single cause. Lambdas without a capture turn into plain function pointers, which
    // keeps the table simple.
    const std::pair<const char*, void (*)(Encoder&)> cases[] = {
        {"mode 0", [](Encoder& e) { e.Mode = 0; }},
        {"mode 5", [](Encoder& e) { e.Mode = 5; }},
        {"no device", [](Encoder& e) { e.DeviceName = nullptr; }},
        {"device on another bus",
         [](Encoder& e) {
             // Replaces the whole request by one in mode 1 with a single data point. That point
             // does exist, but on the second bus.
             e = {e.Axis, 1, "Elsewhere", {"Low"}};
         }},
        {"no first position", [](Encoder& e) { e.DataPoint[0] = nullptr; }},
        {"no second position", [](Encoder& e) { e.DataPoint[1] = ""; }},
        {"positions of two types", [](Encoder& e) { e.DataPoint[1] = "Time"; }},
        {"unknown data point", [](Encoder& e) { e.DataPoint[4] = "Status"; }},
        {"cycle time that is no number", [](Encoder& e) { e.Parameters.MaxCycleTime = NAN; }},
    };
    for (const auto& [name, spoil] : cases) {
        Encoder wrong = encoder;
        spoil(wrong);
        EXPECT_EQ(execute(wrong), 29217) << name;
    }
    // The first receive channel was not written even once, so the inputs are checked before the
    // first channel is set up.
    EXPECT_EQ(drive_b.written(593), 0);
}

} // namespace transfers
