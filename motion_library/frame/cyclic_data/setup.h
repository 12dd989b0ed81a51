/// Sets up cyclic data for a block: books the slots and tells the drive. The block fills a request and calls the machine
/// in each of its calls until the result is no longer `busy`. What must last between the calls are members of the
/// block's record, which the request refers to:
///
///     CyclicReadRequest request = {.axis = block.AxisLatch, .state = block.State, .listKey = block.ListLockKey,
///                                  .cyclicKey = block.CyclicLockKey, .triggerHeld = block.Enable};
///     request.entry[0] = {.parId = parid::motor_torque, .size = 4, .valueOffset = &block.ValueOffset};
///     switch (CyclicReadInit(request, fb_id::MC_ReadActualTorque)) ...
#pragma once

#include "state/list_line.h"

#include "error_numbers.h"

#include <cstdint>
#include <optional>

struct DRX40AXIS_typ;

namespace motion_library
{

class ParameterList;

/// How a step of a set-up has ended.
enum class SetupResult : uint16_t
{
    done = 0,
    restart = 1,  ///< a new rising edge of the block's trigger
    aborted = 3,  ///< another block has taken the axis
    released = 4, ///< the block's trigger is gone, the slots are taken back
    busy = 0xFFFE,
    error = 0xFFFF ///< the number stands in the request
};

/// States of the machines, kept in the block's `State`.
namespace cyclic_setup
{
inline constexpr uint8_t read = 6; ///< a set-up for reading begins here
inline constexpr uint8_t read_list = 7;
inline constexpr uint8_t read_confirmation = 8;
inline constexpr uint8_t write = 9; ///< a set-up for writing begins here
inline constexpr uint8_t write_list = 10;
} // namespace cyclic_setup

inline constexpr int setup_entries = 9;

/// One parameter that the drive is to send.
struct CyclicReadEntry
{
    uint16_t parId; ///< 0 ends the entries
    uint8_t size;
    void* destination;     ///< gets the newest value before the set-up is done, and then every one; 0 = none
    uint16_t* valueOffset; ///< out
};

/// The parameters that a block wants to read, and what the set-up has to know of the block.
struct CyclicReadRequest
{
    DRX40AXIS_typ* axis;
    uint8_t& state;
    uint8_t& listKey;
    uint8_t& cyclicKey;
    uint16_t errorId; ///< out
    /// The `DataType` that the first entry must have when the user program names the parameter. Its length is then
    /// asked from the drive's tables.
    std::optional<uint16_t> expectedType;
    uint16_t refusal = error::parameter_list_failed; ///< the error of a list that the drive has not taken
    /// The token of a block that commands the axis: it loses the set-up with the axis.
    std::optional<uint8_t> token;
    uint16_t mode;           ///< `cyclic_read_mode`
    bool newEdge;            ///< the block begins anew
    bool triggerHeld = true; ///< false ends the set-up and takes the slots back
    bool asMovement;         ///< the list starts a movement
    Line line;               ///< in which the block waits for the list lock
    CyclicReadEntry entry[setup_entries];
};

/// Does the next step of a set-up for reading.
SetupResult CyclicReadInit(CyclicReadRequest&, uint16_t fb_id);

/// Adds the entries that tell the drive of one read slot.
void add_read_entry(ParameterList& list, uint8_t record, uint8_t place, uint16_t par_id);

/// One parameter that the drive is to take.
struct CyclicWriteEntry
{
    uint16_t parId;
    uint8_t size;
    const void* source; ///< variable from which every value is taken; 0 = the value in the slot
    /// Variable that feeds the slot during the set-up, for the drive takes it before the block can. 0 = none.
    const void* initial;
    uint8_t* slotIndex; ///< out; needed with `initial`, else 0 = not wanted
};

/// The parameters that a block wants to write. The members are those of `CyclicReadRequest`.
struct CyclicWriteRequest
{
    DRX40AXIS_typ* axis;
    uint8_t& state;
    uint8_t& listKey;
    uint8_t& cyclicKey;
    uint16_t errorId;
    std::optional<uint16_t> expectedType;
    uint16_t refusal = error::parameter_list_failed;
    bool asMovement;
    Line line;
    CyclicWriteEntry entry[setup_entries];
};

/// Does the next step of a set-up for writing.
SetupResult CyclicWriteInit(CyclicWriteRequest&, uint16_t fb_id);

} // namespace motion_library
