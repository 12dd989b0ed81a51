/// Values that travel over the network in every cycle: from one drive to another, from any station to a drive, and from a
/// drive to the controller.
///
/// A drive channel has three send channels and five receive channels, which its real and its virtual axis share, and the
/// couplings use them too. A channel stays configured until the connection to its drive is lost. A request for a value that
/// is transferred already shares its channel, unless that channel was asked for by its number.
///
/// The blocks need only initialised axes.
#pragma once

#include "kept_period.h"
#include "motion_block.h"

/// A drive channel has so many send channels and receive channels.
inline constexpr int drive_send_channels = 3;
inline constexpr int drive_receive_channels = 5;
/// A channel input that leaves the choice to the library.
inline constexpr uint8_t any_channel = 0;

/// How a drive fills the time between two values that it receives.
namespace receive_interpolation
{
inline constexpr uint8_t off = 0;
inline constexpr uint8_t linear = 1;
inline constexpr uint8_t quadratic = 2;
inline constexpr uint8_t quadratic_damped = 4; ///< overshoots less
inline constexpr uint8_t highest = 4;          ///< the drive decides which of the modes up to here it has
} // namespace receive_interpolation

/// Makes a drive send one of its parameters. A channel that another request uses gives 29262, no free one 29227. One that was
/// asked for by its number, though, can be asked for again in that way: whoever receives it already gets the new parameter then.
struct MC_KQ_InitSendParID_typ
{
    static constexpr auto exported_name = "MC_KQ_InitSendParID";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ParID;      ///< in, not 0
    uint8_t Channel;     ///< in, 1 to 3 or `any_channel`
    uint16_t ErrorID;    ///< out
    uint8_t SendChannel; ///< out, 1 to 3 with `Done`
    DRX40AXIS_typ* AxisLatch;
    uint16_t ParIDLatch;
    uint16_t ErrorNumber;
    uint8_t ChannelLatch;
    uint8_t SendIndex;
    uint8_t State;
    uint8_t ListLockKey;
    uint8_t SendLockKey;
    uint8_t ExecuteLatch;
    uint8_t reserved_26[4];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_InitSendParID);

/// Makes a drive receive a parameter that another drive sends already. `ParID` or `SendChannel` names it; a master that is
/// disabled in the deployment needs `SendChannel`. Two axes of one drive channel give 29217. A receive channel is shared
/// only with those who listen to the same send channel.
struct MC_KQ_InitReceiveParID_typ
{
    static constexpr auto exported_name = "MC_KQ_InitReceiveParID";

    DRX40AXIS_typ* Master;  ///< in, the sender
    DRX40AXIS_typ* Axis;    ///< in, the receiver
    uint16_t ParID;         ///< in
    uint8_t Option;         ///< in, one of `receive_interpolation`
    uint8_t SendChannel;    ///< in, 1 to 3; `any_channel` = the one on which the master sends `ParID`
    uint8_t ReceiveChannel; ///< in, 1 to 5 or `any_channel`
    uint16_t ErrorID;       ///< out
    uint16_t ReceiveParID;  ///< out, with `Done`: the receiver's parameter that holds the value
    DRX40AXIS_typ* AxisLatch;
    DRX40AXIS_typ* SenderLatch;
    uint16_t ParIDLatch;
    uint16_t ErrorNumber;
    uint8_t OptionLatch;
    uint8_t SendChannelLatch;
    uint8_t ReceiveChannelLatch;
    uint8_t SendIndex;
    uint8_t ReceiveIndex;
    uint8_t State;
    uint8_t ListLockKey;
    uint8_t ReceiveLockKey;
    uint8_t ExecuteLatch;
    uint8_t reserved_41[5];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_InitReceiveParID);

/// Sets up both ends of a transfer from one drive to another. Two axes of one drive channel give 29217.
struct MC_KQ_InitMasterParIDTransfer_typ
{
    static constexpr auto exported_name = "MC_KQ_InitMasterParIDTransfer";

    DRX40AXIS_typ* Master;  ///< in
    DRX40AXIS_typ* Slave;   ///< in
    uint16_t ParID;         ///< in, 0 = the master's set position
    uint8_t SendChannel;    ///< in, has no effect: the library chooses the send channel
    uint8_t ReceiveChannel; ///< in, 1 to 5 or `any_channel`
    uint16_t ErrorID;       ///< out
    uint16_t ReceiveParID;  ///< out, with `Done`: the slave's parameter that holds the value
    DRX40AXIS_typ* MasterLatch;
    DRX40AXIS_typ* SlaveLatch;
    uint16_t ParIDLatch;
    uint16_t ErrorNumber;
    uint8_t ReceiveChannelLatch;
    uint8_t SendIndex;
    uint8_t ReceiveIndex;
    uint8_t State;
    uint8_t MasterListLockKey;
    uint8_t MasterSendLockKey;
    uint8_t ListLockKey;
    uint8_t ReceiveLockKey;
    uint8_t ExecuteLatch;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_InitMasterParIDTransfer);

/// A value in the frames of a station.
struct NetworkDataPoint
{
    uint8_t station;
    uint8_t interpolationMode;
    uint16_t bitOffset;
    uint16_t dataType;
};

/// Makes a drive receive a value from the frames of any station of its network.
struct MC_KQ_InitReceiveNetworkData_typ
{
    static constexpr auto exported_name = "MC_KQ_InitReceiveNetworkData";

    DRX40AXIS_typ* Axis;       ///< in
    uint8_t StationNumber;     ///< in
    uint16_t BitOffset;        ///< in, place of the value in the station's frame
    uint16_t DataType;         ///< in, the drive's code for the type of a data point
    uint8_t InterpolationMode; ///< in, one of `receive_interpolation`
    uint8_t Channel;           ///< in, 1 to 5 or `any_channel`
    uint16_t ErrorID;          ///< out
    uint16_t ReceiveParID;     ///< out, with `Done`: the drive's parameter that holds the value
    DRX40AXIS_typ* AxisLatch;
    NetworkDataPoint PointLatch;
    uint16_t ErrorNumber;
    uint8_t ChannelLatch;
    uint8_t ReceiveIndex;
    uint8_t State;
    uint8_t ListLockKey;
    uint8_t ReceiveLockKey;
    uint8_t ExecuteLatch;
    uint8_t reserved_34[6];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_InitReceiveNetworkData);

/// `Mode` of `MC_KQ_InitReceiveNetworkEnc`: which of its three encoder types the drive makes of the data points.
namespace network_encoder_mode
{
inline constexpr uint8_t first_type = 1;
inline constexpr uint8_t second_type = 2;
inline constexpr uint8_t second_type_in_two_parts = 3; ///< needs both positions, and they have one data type
inline constexpr uint8_t third_type = 4;
} // namespace network_encoder_mode

/// Places in `MC_KQ_InitReceiveNetworkEnc::DataPoint`.
namespace network_encoder_input
{
inline constexpr int position1 = 0; ///< must be given
inline constexpr int position2 = 1;
inline constexpr int time = 2;
inline constexpr int value = 3;
inline constexpr int status = 4;
inline constexpr int count = 5;
} // namespace network_encoder_input

/// `NetworkEncoder::CountDirection`.
namespace encoder_direction
{
inline constexpr uint8_t standard = 0;
inline constexpr uint8_t inverse = 255;
} // namespace encoder_direction

/// What the drive has to know of an encoder in the network.
struct NetworkEncoder
{
    uint32_t IncrementsPerRevolution;
    uint32_t Units; ///< so many units make `Revolutions` revolutions
    uint32_t Revolutions;
    uint8_t CountDirection; ///< one of `encoder_direction`
    uint32_t RangeLow;      ///< this and the next: the range of the position, 64 bits
    uint32_t RangeHigh;
    float MaxCycleTime;      ///< s
    float FilterTime;        ///< s
    float ExtrapolationTime; ///< s
};

/// Makes the position that another POWERLINK station sends the drive's virtual encoder. It needs a real axis on POWERLINK
/// without simulation, and a station on the same interface. Each data point takes one receive channel.
struct MC_KQ_InitReceiveNetworkEnc_typ
{
    static constexpr auto exported_name = "MC_KQ_InitReceiveNetworkEnc";

    DRX40AXIS_typ* Axis;    ///< in
    uint8_t Mode;           ///< in, one of `network_encoder_mode`
    const char* DeviceName; ///< in, the station as the network's configuration names it
    const char* DataPoint[network_encoder_input::count]; ///< in, names of its data points; 0 or empty = none
    NetworkEncoder Parameters;                           ///< in
    uint16_t ErrorID;                                    ///< out
    uint16_t PositionParID; ///< out, with `Done`: the drive's parameter that holds the filtered position
    DRX40AXIS_typ* AxisLatch;
    NetworkEncoder ParametersLatch;
    uint32_t ModeWord;
    NetworkDataPoint Point[network_encoder_input::count];
    uint16_t ErrorNumber;
    uint8_t ReceiveIndex[network_encoder_input::count];
    uint8_t GivenInputs; ///< one bit for each
    uint8_t NextInput;
    uint8_t State;
    uint8_t ListLockKey;
    uint8_t ReceiveLockKey;
    uint8_t ExecuteLatch;
    bool Option1; ///< in, sets bit 8 of the virtual encoder's mode
    bool Option2; ///< in, sets bit 11 of that mode
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_InitReceiveNetworkEnc);

/// Shows a position of the drive in every network cycle, finer than a drive unit, inside the axis's period. It takes one
/// send channel. `Valid` is not set while the axis is being homed or has lost its home position. When the drive stops
/// sending the position because its encoder has failed, the block ends with 29315.
struct MC_KQ_ReadCyclicPosition_typ
{
    static constexpr auto exported_name = "MC_KQ_ReadCyclicPosition";

    DRX40AXIS_typ* Axis;    ///< in
    uint16_t ParID;         ///< in, 0 = the axis's set position
    uint16_t ErrorID;       ///< out
    int32_t Position;       ///< out, whole user units, cut off towards 0
    float PositionFraction; ///< out, the rest, with the sign of the position
    DRX40AXIS_typ* AxisLatch;
    KeptPeriod Period;
    uint16_t ParIDLatch;
    uint16_t ErrorNumber;
    uint8_t SendIndex;
    uint8_t State;
    uint8_t ListLockKey;
    uint8_t SendLockKey;
    uint8_t CyclicMark;
    bool EnableFell;
    uint8_t reserved_38[10];
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
};
MOTION_BLOCK(MC_KQ_ReadCyclicPosition);

/// `Mode` of `MC_KQ_ReceiveParIDOnPLC`.
namespace receive_mode
{
inline constexpr uint8_t raw = 0;
inline constexpr uint8_t position = 1; ///< also as `MC_KQ_ReadCyclicPosition` shows it
} // namespace receive_mode

/// Shows what a drive sends on one of its send channels, and configures nothing. With `any_channel`, a parameter that the
/// drive does not send, or no longer sends, gives 29217. A channel named by number is not `Valid` after the drive has
/// stopped sending on it.
struct MC_KQ_ReceiveParIDOnPLC_typ
{
    static constexpr auto exported_name = "MC_KQ_ReceiveParIDOnPLC";

    DRX40AXIS_typ* Axis;    ///< in
    uint16_t ParID;         ///< in
    uint8_t Channel;        ///< in, 1 to 3; `any_channel` = the one on which the drive sends `ParID`
    uint8_t Mode;           ///< in, one of `receive_mode`
    uint16_t ErrorID;       ///< out
    uint8_t Data[8];        ///< out, the bytes as the drive sends them
    int32_t Position;       ///< out, with `receive_mode::position`
    float PositionFraction; ///< out, with `receive_mode::position`
    DRX40AXIS_typ* AxisLatch;
    KeptPeriod Period;
    uint16_t ParIDLatch;
    uint16_t ErrorNumber;
    uint8_t ChannelLatch;
    uint8_t ModeLatch;
    uint8_t State;
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
};
MOTION_BLOCK(MC_KQ_ReceiveParIDOnPLC);

/// How one send channel of a drive is used.
struct SendChannelInfo
{
    bool Active;
    uint16_t ParID;
    bool Assigned; ///< the channel was asked for by its number
};

/// How one receive channel of a drive is used. All is 0 for a free channel.
struct ReceiveChannelInfo
{
    bool Configured;
    uint16_t ParID; ///< 0 for data of another station
    bool Reserved;  ///< the channel was asked for by its number
    uint8_t Option; ///< one of `receive_interpolation`
    struct
    {
        char Name[48];
        uint16_t Node;
        uint16_t Channel; ///< as its axis structure has it
        uint16_t ParID;
    } Source; ///< the sender, when it is an axis
    struct
    {
        uint8_t StationNumber;
        uint16_t BitOffset;
        uint16_t DataType;
    } NetworkData; ///< the sender, when it is any other station
};

/// Shows how the send and receive channels of an axis's drive channel are used. The outputs are those of the last `Done`.
struct MC_KQ_GetParIDTransferInfo_typ
{
    static constexpr auto exported_name = "MC_KQ_GetParIDTransferInfo";

    DRX40AXIS_typ* Axis;                                       ///< in
    uint16_t ErrorID;                                          ///< out
    uint8_t FreeSendChannels;                                  ///< out
    uint8_t FreeReceiveChannels;                               ///< out
    SendChannelInfo SendChannel[drive_send_channels];          ///< out
    ReceiveChannelInfo ReceiveChannel[drive_receive_channels]; ///< out
    DRX40AXIS_typ* AxisLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t ExecuteLatch;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_GetParIDTransferInfo);
