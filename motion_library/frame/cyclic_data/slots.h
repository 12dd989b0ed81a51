/// Books places in the cyclic data of a drive channel. A slot that the drive has confirmed (valid) stays for good and is
/// shared by all blocks that ask for the same parameter.
///
/// Blocks hold `lockCyclData` around all of these, and take it with `begin_booking`. The others return 0 or an error.
#pragma once

#include "state/library_records.h"

#include "parameter_ids.h"

#include <cstdint>
#include <span>

namespace motion_library
{

/// Takes `lockCyclData`, and drops the read slots that an earlier holder has left unconfirmed because its block or its
/// connection ended. A drive keeps its entries in a row and cuts a record off behind one that is written again, so no slot
/// may be placed behind such a one. A write slot stays: the drive may take its parameter from there already, and would give it
/// the value of the next owner. Returns false when the lock is taken.
bool begin_booking(const DRX40AXIS_typ* axis, uint8_t& key);

/// Where a parameter is read.
struct ReadPlace
{
    uint16_t valueOffset; ///< in the value area
    uint8_t record;
    uint8_t entry; ///< its place in the record
    uint8_t valid;
};

/// Books a read slot for a parameter, or finds the one that it has. `cyclic_read_mode::every_cycle` places the
/// parameter in every record; find its slots by number then, for only `valid` of `place` counts. A `destination`
/// replaces the one that the slot has.
uint16_t CyclicReadAlloc(const DRX40AXIS_typ* axis, uint16_t par_id, uint8_t size, void* destination,
                         ReadPlace& place, uint16_t mode);
/// Marks the read slots of a parameter as confirmed by the drive.
uint16_t CyclicReadValid(const DRX40AXIS_typ* axis, uint16_t par_id, uint16_t mode);
/// Takes back a read slot that is not valid yet. It has to be the last of its record.
uint16_t CyclicReadDealloc(const DRX40AXIS_typ* axis, uint16_t par_id, uint16_t mode);

/// Places a parameter in a given record, whether it stands in another one or not: the power meter has its counter in several.
uint16_t CycReadPMAlloc(const DRX40AXIS_typ* axis, uint16_t par_id, uint8_t size, uint8_t record,
                        uint16_t& value_offset, uint8_t& entry_index);
/// Takes back the slot of a parameter, valid or not. It has to be the last of its record.
uint16_t CycReadPMDeAlloc(const DRX40AXIS_typ* axis, uint8_t record, uint16_t par_id);

/// Books a write slot for a parameter, or finds the one that it has. A `source` replaces the one that the slot has.
uint16_t CyclicWriteAlloc(const DRX40AXIS_typ* axis, uint16_t par_id, uint8_t size, const void* source,
                          uint8_t& slot, uint8_t& valid);
/// Calls `visit` with each write slot that the drive has not confirmed, but not with that of the record selector, which the begin
/// hook sees to. They stand behind all others.
template <class Visit>
void for_each_open_write(const DRX40AXIS_typ* axis, Visit visit)
{
    CyclicDataArea& data = object_of(axis).mcMod->cyclic;
    for (CyclicWriteSlot& slot : std::span(data.writeSlot, data.writeSlotsInUse)) {
        if (slot.valid == 0 && slot.parId != parid::cyclic_from_drive_record_index)
            visit(slot);
    }
}

/// Marks the write slot of a parameter as confirmed by the drive.
uint16_t CyclicWriteValid(const DRX40AXIS_typ* axis, uint16_t par_id);
/// Takes back a write slot that is not valid yet. It has to be the last one.
uint16_t CyclicWriteDealloc(const DRX40AXIS_typ* axis, uint16_t par_id);

} // namespace motion_library
