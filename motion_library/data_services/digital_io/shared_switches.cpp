/*
 * Gives a cam switch block its slot and the drive blocks behind it, and records for the whole
 * channel what has been handed out. take_slot works under a lock and enters the owner in the slot
 * only after book has succeeded. input tells which router input a slot will use, and note_inputs
 * makes that choice final, so it has to follow with the same slot.
 */
#include "data_services/digital_io/shared_switches.h"

#include "error_numbers.h"
#include "function_block_ids.h"
#include "parameter_ids.h"

#include <algorithm>

namespace motion_library::cam_switch
{

uint16_t SharedSwitches::book(uint8_t& owner, uint8_t routers, uint8_t slot)
{
    uint16_t index = 0;
    const auto allocate = [&](uint8_t* for_owner, DriveBlockKind kind, uint8_t count) {
        return DfxAlloc(for_owner, axis_, fb_id::MC_KQ_DigitalCamSwitch, static_cast<uint16_t>(kind), count,
                        index);
    };
    // Booking no instance still gives the block its owner id.
    const bool empty = shared_.instanceOfSlot[slot] == 0;
    if (const uint16_t error = allocate(&owner, DriveBlockKind::camcon, empty ? 1 : 0))
        return error;
    // Stored plus one, so that 0 can mean none: instance 0 is kept as 1. If the routers below
    // cannot be booked, the CAMCON stays recorded and a later attempt books no second one.
    if (empty)
        shared_.instanceOfSlot[slot] = index + 1;
    if (shared_.routers >= routers)
        return 0;
    if (const uint16_t error = allocate(nullptr, DriveBlockKind::bit, routers - shared_.routers))
        return error;
    while (shared_.routers < routers)
        shared_.routerInstance[shared_.routers++] = index++;
    return 0;
}

Booking SharedSwitches::take_slot(uint8_t& owner, uint8_t routers, uint8_t& slot, bool has_slot)
{
    if (!lockMcModDfx(axis_))
        return {.booked = false, .error = 0};
    // With all slots taken, find returns the end, slot becomes the size of the array, and the
    // range check below turns that into dfx_not_available.
    if (!has_slot)
        slot = static_cast<uint8_t>(std::ranges::find(shared_.slotInUse, 0) - shared_.slotInUse);
    const uint16_t error =
        slot < std::size(shared_.slotInUse) ? book(owner, routers, slot) : error::dfx_not_available;
    if (error == 0)
        shared_.slotInUse[slot] = owner;
    unlockMcModDfx(axis_);
    return {.booked = error == 0, .error = error};
}

void SharedSwitches::free_slot(uint8_t slot, uint8_t owner)
{
    if (holds(slot, owner))
        shared_.slotInUse[slot] = 0;
}

void SharedSwitches::create(ParameterList& list, DriveBlockKind kind, BlockParameter creator,
                            uint16_t index) const
{
    DfxResource* pool = nullptr;
    SelectDfxResource(axis_, static_cast<uint16_t>(kind), pool);
    if (pool->created[index] == 0)
        list.set(parid::function_block_create, pool_parameter(creator, index));
}

uint8_t SharedSwitches::input(uint8_t router, uint8_t slot) const
{
    // If two inputs of the router are given out, a new slot sees index 2 here. note_inputs then
    // stores 3 for it, which gives 2 again.
    const uint8_t own = shared_.input[router][camcon(slot)];
    return own != 0 ? own - 1 : shared_.lastInput[router];
}

void SharedSwitches::note_inputs(uint8_t routers, uint8_t slot)
{
    for (uint8_t router = 0; router < routers; ++router) {
        uint8_t& own = shared_.input[router][camcon(slot)];
        if (own == 0)
            own = ++shared_.lastInput[router];
    }
}

} // namespace motion_library::cam_switch
