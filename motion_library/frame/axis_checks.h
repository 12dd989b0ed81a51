/// What a function block asks before it touches an axis. Nothing here waits: "not yet" means the next call.
#pragma once

#include "motion_block.h"

#include <cstdint>

namespace motion_library
{

/// Returns whether the library can use `axis`, and else sets `error`. An axis that the block has latched before is not
/// looked at again.
bool axisValid(const DRX40AXIS_typ* axis, const DRX40AXIS_typ* latched_axis, uint16_t& error);

/// Returns whether values can go from one axis to the other over the network.
bool axesLinkable(const DRX40AXIS_typ* a, const DRX40AXIS_typ* b);

/// Returns whether two axes are the real and the virtual axis of one drive channel, or the same axis.
bool on_one_drive_channel(const DRX40AXIS_typ* a, const DRX40AXIS_typ* b);

inline constexpr uint16_t init_not_yet = 0;
inline constexpr uint16_t init_finished = 1;
/// Returns `init_finished` when the axis has got its parameters, `init_not_yet` before, or the error at which that has
/// failed.
uint16_t initDone(const DRX40AXIS_typ* axis);

/// Which conditions `CheckFunctSingle` tests, in this order.
namespace check
{
inline constexpr uint32_t axis_unchanged = 0x1;
inline constexpr uint32_t initialised = 0x2;
inline constexpr uint32_t controller_on = 0x4;
inline constexpr uint32_t homed = 0x8;
inline constexpr uint32_t not_switched_on = 0x800000; ///< Disabled; a virtual axis may stand still
inline constexpr uint32_t not_virtual = 0x4000000;
inline constexpr uint32_t controller_off = 0x1000000;
inline constexpr uint32_t no_movement = 0x2000000;
inline constexpr uint32_t no_homing = 0x8000000;
inline constexpr uint32_t input1_unchanged = 0x20;
inline constexpr uint32_t input2_unchanged = 0x40;
inline constexpr uint32_t input3_unchanged = 0x80;
inline constexpr uint32_t send_channel_active = 0x100;

inline constexpr uint32_t ready = axis_unchanged | initialised;
inline constexpr uint32_t ready_to_move = ready | controller_on | homed;

// `CheckFunctMulti` tests these, in this order; then `send_channel_active`, when the master sits on another drive.
inline constexpr uint32_t master_unchanged = 0x10000;
inline constexpr uint32_t slave_unchanged = 0x20000;
inline constexpr uint32_t master_initialised = 0x40000;
inline constexpr uint32_t slave_initialised = 0x80000;
inline constexpr uint32_t slave_controller_on = 0x100000;
inline constexpr uint32_t slave_homed = 0x200000;
} // namespace check

/// What `CheckFunctSingle` is to test of a block with one axis.
struct CheckFunctRequest
{
    const DRX40AXIS_typ* axis;
    const DRX40AXIS_typ* latchedAxis;
    uint16_t newValue1, oldValue1; ///< inputs that must not change while the block is active
    uint16_t newValue2, oldValue2;
    uint16_t newValue3, oldValue3;
    uint32_t flags;
    uint16_t errorId;     ///< out
    uint8_t channelIndex; ///< the send channel for `check::send_channel_active`
};

/// Tests the conditions in `flags`. Returns false while the axis is not initialised yet; otherwise `errorId` is 0 or
/// the error of the first condition that fails.
bool CheckFunctSingle(CheckFunctRequest&);

/// What `CheckFunctMulti` is to test of a block with a master and a slave.
struct CheckFunctMultiRequest
{
    const DRX40AXIS_typ* slave;
    const DRX40AXIS_typ* latchedSlave;
    const DRX40AXIS_typ* master;
    const DRX40AXIS_typ* latchedMaster; ///< the slave itself when only a master parameter is given
    uint16_t masterParId;
    uint16_t latchedMasterParId;
    uint32_t flags;
    uint16_t errorId; ///< out
    uint8_t channelIndex;
};

/// Tests the conditions in `flags` for a master and a slave, and returns as `CheckFunctSingle` does.
bool CheckFunctMulti(CheckFunctMultiRequest&);

/// Every block that has ended with an error is in this state.
inline constexpr uint8_t error_state = 255;

/// Returns whether an axis that has been up has lost its drive. Returns false for no axis.
bool is_lost(const DRX40AXIS_typ* axis);

/// Returns false when one of the two axes has lost its drive. Either may be 0.
inline bool checkNWStatus(const DRX40AXIS_typ* a, const DRX40AXIS_typ* b)
{
    const auto connected = [](const DRX40AXIS_typ* axis) {
        return axis == nullptr || axis->network.initialised != 0 || !is_lost(axis);
    };
    return connected(a) && connected(b);
}

} // namespace motion_library
