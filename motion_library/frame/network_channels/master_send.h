/// Brings a parameter of a master axis onto the drive of a slave in every network cycle: the master's drive sends it on
/// one of three send channels, the slave's drive takes it on one of five receive channels. Channels stay configured and
/// are shared by all who ask for the same parameter of the same master.
///
/// A block sets its state to `channel_setup::sender` and calls the machine in each of its calls until the result is no
/// longer `busy`. What must last between the calls are members of the block's record, which the request refers to. At
/// every other result no lock is held and no request is on its way.
#pragma once

#include "state/list_line.h"

#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

/// How a step of setting up a transfer has ended.
enum class TransferResult : uint16_t
{
    done = 0,
    same_drive = 2, ///< master and slave are axes of one drive channel: nothing is to be transferred
    aborted = 3,    ///< another block has taken the slave
    busy = 0xFFFE,
    error = 0xFFFF ///< the number stands in the request
};

/// States of the machines, kept in the block's `State`.
namespace channel_setup
{
inline constexpr uint8_t sender = 2;   ///< a block begins here
inline constexpr uint8_t receiver = 3; ///< a block that only receives begins here
inline constexpr uint8_t sender_answer = 4;
inline constexpr uint8_t receiver_answer = 5;

constexpr bool contains(uint8_t state) { return state >= sender && state <= receiver_answer; }
} // namespace channel_setup

/// `MasterSendRequest::option` that keeps the interpolation mode which the receive channel has.
inline constexpr uint8_t keep_interpolation = 0xFF;

/// Which value is to go from which master to which slave, and what the set-up has to know of the block.
struct MasterSendRequest
{
    DRX40AXIS_typ* master;
    DRX40AXIS_typ* slave; ///< 0 = sender only
    uint16_t parId;       ///< 0 = the master's set position

    uint8_t& state;
    uint8_t& masterListKey;
    uint8_t& slaveListKey;
    uint8_t& sendKey;
    uint8_t& receiveKey;
    uint8_t& sendChannel;    ///< out: index 0 to 2
    uint8_t& receiveChannel; ///< out: index 0 to 4

    /// The token of a block that has claimed the slave: it goes on only while the claim holds. 0 = no claim.
    uint8_t token = 0;
    Line line = Line::services; ///< in which the block waits for the list locks

    uint8_t requestedSendChannel = 0; ///< 1 to 3, 0 = any; nobody else shares a channel asked for by number
    uint8_t requestedReceiveChannel = 0; ///< 1 to 5, 0 = any
    uint8_t option = keep_interpolation;
    bool receiverOnly = false; ///< the master sends already, on `requestedSendChannel`

    uint16_t errorId = 0; ///< out
};

/// Does the next step of setting up a transfer.
TransferResult MasterSendInit(MasterSendRequest&, uint16_t fb_id);

/// These give back the locks that guard the send channels and the receive channels of the axis's drive channel, from their
/// choice to the drive's answer.
bool unlockPositionSend(const DRX40AXIS_typ* axis, uint8_t& key);
bool unlockPositionReceive(const DRX40AXIS_typ* axis, uint8_t& key);

/// Returns the number (1 to 3) of the channel on which the axis's drive sends the parameter, or 0.
uint8_t FindMasterSendChannel(const DRX40AXIS_typ* axis, uint16_t par_id);

/// Returns the parameter under which the slave's drive has the master's value once `MasterSendInit` has ended well.
uint16_t master_source(const DRX40AXIS_typ* master, const DRX40AXIS_typ* slave, uint16_t master_par_id,
                       uint8_t receive_channel);

} // namespace motion_library
