/// How a block uses the cyclic data that it has set up. A drive that restarts while the block is not called forgets its
/// slots, and other blocks take their places; so a block asks in every call whether a slot is still its own.
///
///     const std::optional<float> torque = cyclic_value<float>(axis, parid::motor_torque, block.ValueOffset);
///     if (!torque) ...                                  // set up again, or end with `error::connection_lost`
///
/// The parameter of a drive block can come back to the same place for another owner: ask `DriveBlocks::created` as well.
#pragma once

#include <cstdint>
#include <cstring>
#include <optional>

struct DRX40AXIS_typ;

namespace motion_library
{

struct CyclicReadSlot;
struct CyclicWriteSlot;

/// Returns the confirmed slot of the parameter at the place that the set-up gave, or 0 when it is no longer there.
const CyclicReadSlot* own_read_slot(const DRX40AXIS_typ* axis, uint16_t par_id, uint16_t value_offset);
/// Returns the newest slot of a parameter that was set up for every record, or 0 when it no longer is.
const CyclicReadSlot* own_slot_of_every_record(const DRX40AXIS_typ* axis, uint16_t par_id);
/// Does the one or the other, as the `cyclic_read_mode` of the set-up was.
const CyclicReadSlot* own_slot(const DRX40AXIS_typ* axis, uint16_t par_id, uint16_t value_offset,
                               uint16_t mode);
/// Returns the confirmed write slot of the parameter at the index that the set-up gave, or 0 when it is no longer there.
CyclicWriteSlot* own_write_slot(const DRX40AXIS_typ* axis, uint16_t par_id, uint8_t slot_index);
/// Gives a write slot the value that the drive gets from now on. With `at_once` it also goes into the frame that is to leave
/// next, else the next packing brings it there.
void put_value(const DRX40AXIS_typ* axis, CyclicWriteSlot&, const void* value, bool at_once);
/// Puts a value into the confirmed write slot of the parameter. Returns false when the parameter has none.
bool put_cyclic_value(const DRX40AXIS_typ* axis, uint16_t par_id, float value);

/// Returns where the last value of a slot lies.
const void* value_of(const DRX40AXIS_typ* axis, const CyclicReadSlot& slot);

/// Returns the last value that the drive sent, or nothing when the slot is no longer the block's own.
template <class Value>
std::optional<Value> cyclic_value(const DRX40AXIS_typ* axis, uint16_t par_id, uint16_t value_offset)
{
    static_assert(sizeof(Value) <= sizeof(uint32_t));
    const CyclicReadSlot* slot = own_read_slot(axis, par_id, value_offset);
    if (slot == nullptr)
        return std::nullopt;
    Value value;
    std::memcpy(&value, value_of(axis, *slot), sizeof(value));
    return value;
}

/// Returns a mark of this moment for `every_record_served`. A block takes it when its list is done.
uint8_t cyclic_mark(const DRX40AXIS_typ* axis);
/// Returns whether the drive has sent every record since the mark was taken: no cyclic value is older than the mark.
/// The marks come round after `cyclic_marks` cycles, so a block goes on to its next state at the first yes.
/// With `frames_later` it counts from so many frames behind the mark.
bool every_record_served(const DRX40AXIS_typ* axis, uint8_t mark, int frames_later = 0);

} // namespace motion_library
