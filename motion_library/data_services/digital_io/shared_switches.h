/// The drive blocks that all `MC_KQ_DigitalCamSwitch` of a drive channel share. A block holds one of eight slots while it
/// works, marked with its owner id; the slot's CAMCON passes to the next holder. Up to three routers (BIT) hand the signals
/// on, each CAMCON through an input of its own. The drive ignores all inputs behind an unused one, so they are given out
/// without a gap and never taken back.
#pragma once

#include "frame/drive_blocks.h"
#include "state/library_records.h"

namespace motion_library::cam_switch
{

class SharedSwitches
{
public:
    explicit SharedSwitches(const DRX40AXIS_typ* axis)
        : axis_(axis), shared_(object_of(axis).mcMod->camSwitch)
    {}

    /// Takes the first free slot unless the block has one, and books what is missing of its CAMCON and of `routers` routers.
    Booking take_slot(uint8_t& owner, uint8_t routers, uint8_t& slot, bool has_slot);
    /// Returns false after a restart of the drive.
    bool holds(uint8_t slot, uint8_t owner) const { return shared_.slotInUse[slot] == owner; }
    void free_slot(uint8_t slot, uint8_t owner);

    /// These two return indices in the pool.
    uint16_t camcon(uint8_t slot) const { return shared_.instanceOfSlot[slot] - 1; }
    uint16_t router(uint8_t number) const { return shared_.routerInstance[number]; }
    /// Adds the creation of an instance, unless the drive has it.
    void create(ParameterList& list, DriveBlockKind kind, BlockParameter creator, uint16_t index) const;

    /// Returns the slot's input of a router, counted from 0: the one that it has, or else the next.
    uint8_t input(uint8_t router, uint8_t slot) const;
    /// Counts the slot's inputs as given out. The channel's cyclic lock is held from the list that wires them until now.
    void note_inputs(uint8_t routers, uint8_t slot);

private:
    uint16_t book(uint8_t& owner, uint8_t routers, uint8_t slot);

    const DRX40AXIS_typ* axis_;
    CamSwitchSharing& shared_;
};

} // namespace motion_library::cam_switch
